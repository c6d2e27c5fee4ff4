#pragma once

#include <vector>

#include "session/host/accept_session.h"
#include "ui/toolkit/hover_popup.h"
#include "ui/toolkit/icon_button.h"

namespace app {

// What a viewer may do, for the user to change: pictures of the most important rights, and all of them behind
// "more...". Only those are there that this computer can give.
class permission_panel_t : public column_t {
public:
    using changed_t = callable_t<void(permission_id_t permission, bool on)>;
    explicit permission_panel_t(changed_t changed);
    ~permission_panel_t() override;

    void show(const accept_status_t& status);

private:
    struct line_t;

    void arrange_toggles();

    const changed_t changed_;
    std::vector<std::unique_ptr<line_t>> lines_;
    std::vector<icon_button_t*> toggles_, shown_toggles_; // in the order of their places
    row_t first_toggles_{{.spacing = 6}}, last_toggles_{{.spacing = 6}};
    column_t list_{{.spacing = 4, .border = 10, .panel = framed}};
    hover_popup_t more_;
};

} // namespace app
