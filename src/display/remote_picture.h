#pragma once

#include <mutex>

#include "base/containers/callable.h"
#include "base/names.h"
#include "display/block_map.h"
#include "display/surface.h"

namespace app {

// A monitor of the other computer, as it is seen here. There are two surfaces: one has the last whole
// picture, in the other one the next is drawn.
//
//   the receiver's thread                           the thread that has GL
//   decode(shown(), hidden()), then show(drawn)     read([](surface, changed) { ...upload... })
class remote_picture_t : public ref_object_t {
public:
    explicit remote_picture_t(extent_t size); // black; raises out_of_memory_exception_t

    extent_t size() const { return size_; } // never changes: another size is another picture

    // On any thread: has the last whole picture looked at, and the blocks that have changed since the last
    // call; all of them in the first. The picture stays as it is until `look` returns; the next one may have
    // to wait for that. False, and no call, once it has been given up.
    bool read(const callable_t<void(const surface_t& picture, const block_map_t& changed)>& look);
    void read_anew(); // the next call gets all blocks again

    // These belong to who draws.
    const surface_t& shown() const { return surfaces_[shown_]; }
    surface_t& hidden(); // with the pixels of the one that is shown
    void show(const block_map_t& drawn);
    void discard(const block_map_t& drawn); // what was drawn in the hidden one shall not be seen
    void rest();    // until the next hidden(): half of the memory isn't needed meanwhile
    void give_up(); // frees the pixels, whoever still refers to the picture

private:
    const extent_t size_;
    surface_t surfaces_[2];
    block_map_t stale_; // where the hidden surface differs

    std::mutex mutex_; // held while somebody reads, and guards:
    int shown_ = 0;    // which only who draws changes
    block_map_t unread_;
};

} // namespace app
