/*
 * Offers the files copied at this end to the other one, and fetches those offered there once the
 * user wants them. A copied list of URIs becomes paths under a random number, and only that number
 * is sent; the names and contents follow when a taker at the other end asks a giver here. The
 * line, offers, givers and takers belong to the strand, while the current offer and the list of
 * transfers belong to the windows' thread, so each side reaches the other by posting. Finished
 * files are put on the desktop's clipboard if nothing was copied there meanwhile.
 */
#include "channels/clipboard_files.h"

#include <glib.h>

#include <algorithm>
#include <cstring>

#include "base/crypto/secrets.h"
#include "base/system/clocks.h"
#include "channels/clipboard.h"
#include "desktop/open.h"

namespace app {

using peer::copied_file_t;
using peer::copied_files_t;

namespace {

constexpr ptrdiff_t enough_givers = 32; // each has a list: then the oldest goes that isn't in use

uint64_t random_number() {
    uint64_t number = 0;
    std::memcpy(&number, random_blob(sizeof(number)).data(), sizeof(number));
    return number;
}

// The paths in a "text/uri-list" that are files of this computer.
std::vector<std::string> local_paths(char_view_t uris) {
    std::vector<std::string> paths;
    while (!uris.empty()) {
        // Without a line break find() gives npos, so the rest counts as one line. For "a\nb" the
        // first round takes "a" and removes 2, the second has end 1 and removes min(2, 1), which
        // ends the loop.
        const size_t end = std::min(uris.find('\n'), uris.size());
        std::string line(uris.substr(0, end));
        uris.remove_prefix(std::min(end + 1, uris.size()));
        while (!line.empty() && (line.back() == '\r' || line.back() == '\0'))
            line.pop_back();
        gchar* host = nullptr;
        gchar* const name =
            line.starts_with("file://") ? g_filename_from_uri(line.c_str(), &host, nullptr) : nullptr;
        const bool is_here =
            !host || !std::strcmp(host, "localhost") || !std::strcmp(host, g_get_host_name());
        std::string path = name && is_here ? name : "";
        g_free(name);
        g_free(host);
        // "/home/a/" becomes "/home/a". The root alone becomes empty and so is never offered.
        while (path.ends_with('/'))
            path.pop_back();
        if (!path.empty())
            paths.push_back(std::move(path));
    }
    return paths;
}

} // namespace

// The strand's port is shared because the callback of each taker keeps a copy, so it lives as long
// as the last of them.
clipboard_files_t::clipboard_files_t(feature_session_t& session, local_clipboard_t& desktop)
    : session_(session), desktop_(desktop), ui_(session.process().ui),
      strand_(std::make_shared<msg_port_t>(session.strand())) {
    ui_.open();
    strand_->open();
}

clipboard_files_t::~clipboard_files_t() {
    ui_.close();
    strand_->close();
    set_on(false);
    take_back();
}

// line_ doubles as the switch: clipboard_t::update() calls this often, and an unchanged state does
// nothing. Switching off forgets all offers, so files copied before must be copied again to be
// offered.
void clipboard_files_t::set_on(bool on) {
    if (on == (line_ != nullptr))
        return;
    if (on) {
        line_ = std::make_shared<file_line_t>(session_);
        return;
    }
    // The disks may take their time: it is over now.
    for (const auto& taker : takers_)
        taker->stop();
    line_->close();
    line_ = nullptr;
    takers_.clear();
    givers_.clear();
    offers_.clear();
    // The transfers stay in the list, as their ids are indexes into it; those under way only
    // become failed. Without last_, the same files copied again at once aren't mistaken for a
    // takeover.
    ui_.post([this] {
        offered_.reset();
        last_ = {};
        for (transfer_t& transfer : transfers_) {
            if (!transfer.is_over()) {
                transfer.state = transfer_t::state_t::failed;
                transfer.error = io_unknown_error;
            }
        }
        session_.update_windows();
    });
}

void clipboard_files_t::on_line_changed() {
    if (line_)
        line_->wake();
    for (const auto& giver : givers_)
        giver->go_on();
}

// --- From here

bool clipboard_files_t::is_from_there(const copied_t& copied) const {
    // Without an origin or a route a copy counts as made here.
    const ref_ptr<local::route_t> route = session_.route();
    return !copied.origin.is_empty() && route && copied.origin == route->fingerprint;
}

void clipboard_files_t::on_copied(const copied_t& copied) {
    const uint64_t now = monotonic_ms();
    // The same content again within takeover_ms is a clipboard manager's doing. Each repeat starts
    // the time anew, and anything else copied in between ends it, so the files can then be offered
    // again.
    const bool is_taken_over = copied.id == last_ && now - last_ms_ < takeover_ms;
    last_ = copied.id;
    last_ms_ = now;
    if (copied.kind == copied_t::files && !is_taken_over && !is_from_there(copied))
        strand_->post([this, uris = copied.bytes] { offer(uris); });
}

void clipboard_files_t::offer(const blob_t& uris) {
    std::vector<std::string> paths = local_paths(text_of(uris));
    // The right may have gone since on_copied() posted this.
    if (!line_ || paths.empty())
        return;
    const uint64_t number = random_number();
    log_write_l6(log_, "offers %u files or folders", static_cast<uint32_t>(paths.size()));
    // Earlier offers stay until set_on(false), so a fetch of an older one can still be answered.
    offers_[number] = std::move(paths);
    line_->send_unnumbered(copied_files_t(copied_files_t::offer, number));
}

void clipboard_files_t::take(const ref_ptr<peer::copied_file_request_t>& request) {
    session_.note_activity();
    // A giver exists only once its list has been asked for. A request without one gets an error
    // with its own key.
    const auto giver = std::ranges::find(givers_, request->number, &clipboard_giver_t::number);
    if (giver != givers_.end())
        return (*giver)->take(*request);
    log_write_l4(log_, "a file is wanted that isn't offered");
    if (line_)
        line_->send_unnumbered(copied_file_t(copied_file_t::error, request->number, request->key));
}

// --- From there

void clipboard_files_t::take(const ref_ptr<copied_files_t>& record) {
    const uint64_t number = record->number;
    if (!line_)
        return log_write_l6(log_, "files come without the right to it");
    switch (record->op) {
    case copied_files_t::offer:
        return ui_.post([this, number] {
            offered_ = number;
            session_.update_windows();
        });
    case copied_files_t::ask: {
        const auto offer = offers_.find(number);
        if (offer == offers_.end())
            return void(line_->send_unnumbered(copied_files_t(copied_files_t::list, number)));
        auto giver = std::ranges::find(givers_, number, &clipboard_giver_t::number);
        if (giver == givers_.end()) {
            const auto idle = std::ranges::find_if(givers_, &clipboard_giver_t::is_idle);
            // The first idle giver is the oldest idle one, as new ones go to the end. With 33
            // givers and the first idle, 33 > 32 and it goes; with 40 of which the first 8 are
            // busy, 40 - 8 = 32 and none goes. If none is idle the difference is 0 and the list
            // grows.
            if (givers_.end() - idle > enough_givers) // the newest will soon be asked for files
                givers_.erase(idle);
            giver = givers_.insert(givers_.end(),
                                   std::make_shared<clipboard_giver_t>(line_, number, offer->second));
        }
        return (*giver)->list(record->in_parts);
    }
    case copied_files_t::list:
        for (const auto& taker : takers_) {
            if (taker->number() == number)
                taker->take(record);
        }
    }
}

void clipboard_files_t::take(const ref_ptr<copied_file_t>& record) {
    session_.note_activity();
    const auto pass = [&](const auto& all) {
        const auto found =
            std::ranges::find_if(all, [&](const auto& each) { return each->number() == record->number; });
        return found == all.end() ? nullptr : *found;
    };
    // Both ends may give and take at once, so the op decides: data and errors come from a giver,
    // the rest from a taker. What finds no match is dropped.
    if (record->op == copied_file_t::data || record->op == copied_file_t::error) {
        if (const auto taker = pass(takers_))
            taker->take(record);
    } else if (const auto giver = pass(givers_)) {
        giver->take(*record);
    }
}

void clipboard_files_t::on_other_content() {
    if (offered_.has_value()) {
        offered_.reset();
        session_.update_windows();
    }
}

const peer::transfer_t* clipboard_files_t::last_transfer() const {
    // An offer may have been fetched more than once after failures, and the newest attempt counts.
    // fetched_ and transfers_ grow together, so one index fits both.
    for (size_t i = fetched_.size(); i > 0; --i) {
        if (fetched_[i - 1].number == offered_)
            return &transfers_[i - 1];
    }
    return nullptr;
}

offered_files_t clipboard_files_t::state() const {
    if (!offered_)
        return {};
    const transfer_t* const transfer = last_transfer();
    // A transfer that failed or brought nothing shows as offered again, so fetch() can retry it.
    if (!transfer || (transfer->is_over() && (transfer->error != io_ok || transfer->done_items == 0)))
        return {offered_files_t::offered};
    if (transfer->is_over())
        return {offered_files_t::there, 100};
    return {offered_files_t::coming, static_cast<uint32_t>(transfer->progress() * 100)};
}

void clipboard_files_t::fetch() {
    switch (state().kind) {
    case offered_files_t::there:
        return void(open_path(last_transfer()->destination));
    case offered_files_t::offered: {
        // The entry is made before begin() runs, so state() says coming at once and a second
        // fetch() does nothing.
        transfer_t transfer;
        transfer.id = static_cast<uint32_t>(transfers_.size());
        transfer.kind = transfer_t::kind_t::clipboard;
        transfer.state = transfer_t::state_t::walking;
        transfers_.push_back(transfer);
        fetched_.push_back({*offered_, desktop_.changes()});
        strand_->post([this, id = transfer.id, number = *offered_] { begin(id, number); });
        return session_.update_windows();
    }
    default:
        return;
    }
}

void clipboard_files_t::begin(uint32_t id, uint64_t number) {
    // If the line has gone, set_on(false) has also posted what marks this transfer as failed.
    if (!line_)
        return;
    const auto taker = std::make_shared<clipboard_taker_t>(
        id, line_, number, [this, port = strand_](const transfer_t& transfer) {
            port->post([this, transfer] { on_taker(transfer); });
        });
    takers_.push_back(taker);
    taker->start();
}

void clipboard_files_t::on_taker(const transfer_t& transfer) {
    const auto taker = std::ranges::find(takers_, transfer.id, &clipboard_taker_t::id);
    if (taker == takers_.end())
        return; // it is over for everybody, but not for a slow disk
    session_.note_activity();
    std::string uris;
    if (transfer.is_over()) {
        // The URIs must be read before the taker is erased.
        uris = (*taker)->uris();
        takers_.erase(taker);
    }
    ui_.post([this, transfer, uris] { on_transfer(transfer, uris); });
}

void clipboard_files_t::on_transfer(const transfer_t& transfer, const std::string& uris) {
    transfers_.at(transfer.id) = transfer;
    if (transfer.state == transfer_t::state_t::failed) // the viewer has no list in which it would stand
        session_.show_notice({.drawing = "warning",
                              .title = "kl.accept.file_from_clipboard",
                              .text = transfer.error == io_disk_full ? io_result_key(io_disk_full)
                                                                     : "kl.accept.file_transfer.incomplete"});
    if (transfer.is_over() && transfer.error == io_ok && !uris.empty()) {
        // Say changes() was 7 at fetch() and text copied since made it 8: the text stays on the
        // clipboard, and the files are only shown by open_path().
        if (desktop_.changes() == fetched_.at(transfer.id).changes) {
            const ref_ptr<local::route_t> route = session_.route();
            const copied_t copied(
                copied_t::files, blob_t(bytes_of(uris)), route ? route->fingerprint : string_t());
            // Set before put(), so that a clipboard manager taking these files over doesn't get
            // them offered back.
            last_ = copied.id;
            last_ms_ = monotonic_ms();
            brought_ = copied.id;
            desktop_.put(copied);
        }
        open_path(transfer.destination);
    }
    session_.update_windows();
}

void clipboard_files_t::take_back() {
    // The exchange empties brought_, so a second call, as from the destructor after the session's
    // end, clears nothing.
    if (const auto brought = std::exchange(brought_, std::nullopt);
        brought && session_.side() == session_side_t::host)
        desktop_.clear(*brought);
}

} // namespace app
