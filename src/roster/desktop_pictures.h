#pragma once

#include <atomic>

#include "base/threads/timers.h"
#include "feature/session_feature.h"
#include "roster/items.h"

// The small picture by which one knows a computer again among those that one has called: its wallpaper.
namespace peer {

struct desktop_picture_t : record_class_t<desktop_picture_t, 21, 6> {
    enum class kind_t : uint8_t {
        question,    // the viewer's, with the size that he wants and the digest of what he has
        picture,     // the rest are answers; none comes where he has it already
        from_screen, // he may take it from the screen that he sees
        none,
    };

    kind_t kind = kind_t::question;
    uint32_t width = 0, height = 0;
    blob_t picture;
    blob_t digest; // SHA-256

    void fields(record_io_t& io) override;
};

} // namespace peer

namespace app {

// The file that holds a computer's picture; "" where there is none yet.
string_t picture_file(const roster_item_t& item);

// The viewer's part: keeps it.
class desktop_pictures_t final : public session_feature_t {
public:
    explicit desktop_pictures_t(feature_session_t& session);

private:
    std::vector<record_handler_t> peer_handlers() override;
    void set_active(bool on) override;
    void on_answer(const ref_ptr<peer::desktop_picture_t>& answer);
    void take_from_screen();
    void keep(const blob_t& picture) const;
    string_t file() const;

    static constexpr extent_t size{210, 150};

    const log_source_t log_{"desktop pictures"};
    feature_session_t& session_;
    msg_port_t workers_, strand_;
    bool is_waiting_ = false; // for the answer
    posix_timer_t next_look_; // at the screen, until something is there
};

// The host's: gives it, as its user allows.
class desktop_picture_source_t final : public session_feature_t {
public:
    explicit desktop_picture_source_t(feature_session_t& session);

private:
    std::vector<record_handler_t> peer_handlers() override;
    void answer(const peer::desktop_picture_t& question) const;

    feature_session_t& session_;
    std::atomic<bool> is_busy_ = false;
    msg_port_t workers_;
};

} // namespace app
