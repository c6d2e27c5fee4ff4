/*
 * Carries a conversation over a session and keeps it as numbered entries for the windows. Own text
 * is cut into records, sent and added; text from the other end is cut, mended and added; changes
 * of stage add notices. All of them meet in add(), which stores the entry under the mutex, passes
 * what was said on to the log, and tells the windows once until entries() is next called. A reader
 * hands in the number it has got to and receives what is newer. The stage is kept without a lock,
 * so on_stage() must stay on the strand.
 */
#include "channels/chat.h"

#include <algorithm>
#include <iterator>

#include "base/system/clocks.h"
#include "base/system/user.h"
#include "base/text/display_text.h"
#include "base/text/utf8.h"
#include "channels/posing.h"

namespace app {

using enum chat_entry_t::kind_t;

namespace {

constexpr size_t most_kept = 8 << 20; // bytes of what has been said

size_t size_of(const chat_entry_t& entry) {
    constexpr size_t overhead = 64; // of its memory
    return sizeof(entry) + overhead + entry.author.length() + entry.text.length();
}

// Windows show nothing of a text that has one wrong byte.
string_t well_formed(char_view_t text) {
    std::string clean;
    clean.reserve(text.size());
    for (size_t at = 0; at < text.size();) {
        const char32_t c = utf8_decode(text, at);
        // A NUL decodes to zero and is replaced like a wrong byte. Each such byte grows to three,
        // so 65536 received bytes can become 196608.
        utf8_append(clean, c ? c : replacement_character);
    }
    return clean;
}

// Whether somebody has said no. Else the caller has given up, or one of the two has gone.
bool is_refusal(result_t reason) {
    constexpr result_t others[] = {
        tramix_user_close, tramix_quit, tramix_ipc_error, tramix_console_disconnected};
    return reason.category == result_category_t::tramix &&
           std::ranges::find(others, reason) == std::end(others);
}

} // namespace

void chat_history_t::add(entry_t entry) {
    size_ += size_of(*entry);
    entries_.push_back(std::move(entry));
    // begin_ moves with each entry dropped, so the others keep their numbers. With texts of 65536
    // bytes 127 fit: number 127 pushes out number 0, and begin_ is 1.
    for (; size_ > most_kept; ++begin_) {
        size_ -= size_of(*entries_.front());
        entries_.pop_front();
    }
}

chat_t::chat_t(feature_session_t& session, const translations_t& texts)
    : session_(session), texts_(texts), log_(session.process().settings) {}

bool chat_t::is_there() const {
    return session_.is_for(peer::session_channel_bit_t::chat);
}

// --- What is said

void chat_t::pause() {
    is_active_ = false;
    session_.update_windows();
}

bool chat_t::send(const string_t& text) {
    if (!can_send())
        return false;
    for (char_view_t rest = text; !rest.empty();) {
        peer::chat_t record;
        // Cut between characters; as longest_text exceeds any character, each round takes
        // something off. An empty text sends nothing and returns true.
        record.text = utf8_cut(rest, longest_text);
        rest.remove_prefix(record.text.length());
        session_.send(record);
        add(own, texts_.translate_key("kl.chat.myself"), record.text);
    }
    return true;
}

void chat_t::on_text(const ref_ptr<peer::chat_t>& record) {
    session_.note_activity();
    // Cut before it is mended, so a huge record costs no more here than one of 65536 bytes.
    if (is_there() && !record->text.is_empty())
        add(theirs, peer_name(), well_formed(utf8_cut(record->text, longest_text)));
}

void chat_t::add(chat_entry_t::kind_t kind, const string_t& author, string_t text) {
    const auto entry = std::make_shared<const chat_entry_t>(
        chat_entry_t{.kind = kind, .time = time(nullptr), .author = author, .text = std::move(text)});
    {
        const std::lock_guard guard(mutex_);
        history_.add(entry);
    }
    if (kind == own || kind == theirs)
        log_.add(log_name(), author, entry->text);
    if (!is_told_.exchange(true)) // however many come, the windows look when they get to it
        session_.update_windows();
}

std::vector<chat_history_t::entry_t> chat_t::entries(uint64_t& seen) {
    // Cleared before the copy: cleared after it, the flag would swallow an entry added in between,
    // which this reader hasn't got and no window is told of.
    is_told_ = false;
    const std::lock_guard guard(mutex_);
    std::vector<chat_history_t::entry_t> found;
    // Numbers below begin() are gone: with seen at 3 and begin() at 10, the reader goes on at 10.
    for (uint64_t number = std::max(seen, history_.begin()); number < history_.end(); ++number)
        found.push_back(history_.at(number));
    seen = history_.end();
    return found;
}

string_t chat_t::peer_name() const {
    const string_t& myself = texts_.translate_key("kl.chat.myself");
    // The user's own lines stand under "myself", so a name that reads like it gives way to the
    // address, and that to "-".
    for (const string_t& name : {session_.peer_identity().name, session_.address()}) {
        if (!name.is_empty() && name != "-" && !poses_as(name, myself))
            return name;
    }
    return "-";
}

// --- What happens

void chat_t::on_stage(stage_t stage, result_t reason) {
    // Who is there may be told again at any time.
    if (stage_ == stage || (stage_ == stage_t::running && stage == stage_t::asking) || !is_there())
        return;
    // The notice for an end depends on what it ends: a running session has a duration, a request
    // was rejected or canceled.
    const stage_t before = std::exchange(stage_, stage);
    switch (stage) {
    case stage_t::asking:
        return add_notice(session_.side() == session_side_t::viewer ? request_sent : request_received);
    case stage_t::running:
        start_ms_ = monotonic_ms();
        return add_notice(session_started);
    case stage_t::ended:
        if (before == stage_t::running)
            add_notice(session_closed, format_duration(monotonic_ms() - start_ms_));
        else if (before == stage_t::asking)
            add_notice(is_refusal(reason) ? request_rejected : request_canceled);
    }
}

void chat_t::add_notice(chat_entry_t::kind_t kind, const string_t& first, const string_t& second) {
    static constexpr const char* names[] = {"session.request.sent",
                                            "session.request.received",
                                            "session.request.canceled",
                                            "session.request.rejected",
                                            "session.started",
                                            "session.closed",
                                            "vpn.started",
                                            "vpn.stopped"};
    // The names follow the enum from request_sent on: session_closed is 7, less 2 gives 5,
    // "session.closed". own and theirs have no name here and must not be passed.
    const char* const name = names[static_cast<size_t>(kind) - static_cast<size_t>(request_sent)];
    const string_t& text = texts_.translate_key(string_format("kl.status.chat.%s", name));
    add(kind,
        {},
        kind == session_closed ? string_format("%S (%S)", text, first)
        : kind == vpn_started  ? string_format(runtime_format(text), first, second)
                               : text);
}

// --- The log

string_t chat_t::log_name() const {
    // Asked anew for each text, so the log follows a change of identity or route. An empty name
    // means no log.
    const auto route = session_.route();
    return local::storage_name(session_.peer_identity(), route ? route->fingerprint : string_t());
}

// At a login screen, an editor would let in whoever passes by.
bool chat_t::has_log() const {
    const bool is_locked_out = session_.side() == session_side_t::host && is_system_user();
    return !is_locked_out && log_.is_kept() && !log_name().is_empty();
}

void chat_t::open_log(callable_t<void(const string_t& path)> opener) {
    log_.open(log_name(), std::move(opener));
}

} // namespace app
