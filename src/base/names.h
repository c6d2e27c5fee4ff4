#pragma once

// The layers above see the base library without a prefix.
namespace base {}
namespace fiber {
using namespace base;
}
namespace vorlix {
using namespace base;
}
namespace app {
using namespace base;
}
