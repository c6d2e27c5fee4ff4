#include "ui/session/comment_box.h"

#include "config/setting.h"
#include "roster/session_comments.h"
#include "ui/toolkit/text_area.h"
#include "ui/toolkit/toggle.h"

namespace app {

namespace {

class comment_box_t final : public column_t {
public:
    comment_box_t(application_t& application, uint64_t session)
        : column_t({.spacing = 10}), application_(application), session_(session),
          is_wanted_(application.surroundings().settings, layer_id_t::user, "kl.ui.comment_session") {
        is_asked_.set_on(true);
        is_asked_.set_visible(!is_wanted_.is_fixed());
        add(label(tr("kl.dlg.closed.comment.hint"), wrapped), text_, is_asked_);
    }
    ~comment_box_t() override {
        if (!is_asked_.is_on()) // else he may have switched it off elsewhere meanwhile
            is_wanted_.set_if_new(false);
        ipc::session_comment_t comment;
        comment.session = session_;
        comment.text = text_.text();
        if (!view_trim(comment.text).empty())
            application_.service().send(comment);
    }

private:
    application_t& application_;
    const uint64_t session_;
    setting_t<bool> is_wanted_;
    text_area_t text_;
    check_box_t is_asked_{tr("kl.cfg.ui.comment_session")};
};

} // namespace

std::unique_ptr<widget_t> comment_box(session_view_t& view) {
    auto* const number = view.session().find<session_number_t>();
    const uint64_t session = number ? number->take() : 0;
    return session != 0 ? std::make_unique<comment_box_t>(view.application(), session) : nullptr;
}

} // namespace app
