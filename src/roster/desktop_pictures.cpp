#include "roster/desktop_pictures.h"

#include "base/bytes/encodings.h"
#include "base/crypto/digest.h"
#include "base/files/directories.h"
#include "base/files/file.h"
#include "base/files/file_system.h"
#include "base/text/format.h"
#include "desktop/picture.h"
#include "desktop/wallpaper.h"

namespace peer {

void desktop_picture_t::fields(record_io_t& io) {
    io.u8(kind);
    if (kind == kind_t::question)
        io.u32(width, height);
    else if (kind == kind_t::picture)
        io.blob(picture);
    io.optional_blob(digest);
}

} // namespace peer

namespace app {

using kind_t = peer::desktop_picture_t::kind_t;

namespace {

constexpr uint32_t max_bytes = 1 << 20;
constexpr int32_t max_side = 511; // that anybody may ask for

string_t file_named(char_view_t name) {
    return user_config_path("thumbnails", name + string_t(".png"));
}

string_t file_for(char_view_t address) {
    constexpr int32_t digits = 16;
    return file_named(blob_to_hex(sha256_blob(bytes_of(address))).substr(0, digits));
}

string_t file_for(uint32_t id) {
    return file_named(string_format("%u", id));
}

} // namespace

string_t picture_file(const roster_item_t& item) {
    const string_t by_address = file_for(address_text(item));
    if (path_exists(by_address))
        return by_address;
    const string_t by_id = file_for(item.cid);
    return item.cid != 0 && path_exists(by_id) ? by_id : string_t();
}

// The viewer's part

desktop_pictures_t::desktop_pictures_t(feature_session_t& session)
    : session_(session), workers_(session.process().pool.workers()), strand_(session.strand()),
      next_look_([this] { strand_.post([this] { take_from_screen(); }); }) {
    workers_.open();
    strand_.open();
}

std::vector<record_handler_t> desktop_pictures_t::peer_handlers() {
    return {record_handler<peer::desktop_picture_t>(this, &desktop_pictures_t::on_answer)};
}

void desktop_pictures_t::set_active(bool on) {
    is_waiting_ = on;
    if (!on)
        return next_look_.stop();
    workers_.post([this] {
        const string_t known = file();
        peer::desktop_picture_t question;
        question.width = static_cast<uint32_t>(size.width);
        question.height = static_cast<uint32_t>(size.height);
        if (path_exists(known))
            question.digest = file_digest(known, hash_algorithm_t::sha256);
        session_.send(question);
    });
}

void desktop_pictures_t::on_answer(const ref_ptr<peer::desktop_picture_t>& answer) {
    constexpr uint64_t pause_us = 2'000'000;
    if (!std::exchange(is_waiting_, false)) // a host could fill all workers
        return;
    if (answer->kind == kind_t::picture)
        workers_.post([this, answer] { keep(answer->picture); });
    else if (answer->kind == kind_t::from_screen)
        next_look_.start(pause_us);
}

void desktop_pictures_t::take_from_screen() {
    const ref_ptr<remote_picture_t> seen = session_.seen_picture();
    if (!seen)
        return;
    std::vector<uint8_t> rgba;
    rgba.reserve(size_t{4} * static_cast<size_t>(size.width * size.height));
    seen->read_anew(); // all of it, as the window does after this
    seen->read([&rgba](const surface_t& screen, const block_map_t&) {
        for (int32_t y = 0; y < size.height; ++y) { // a few pixels tell enough
            for (int32_t x = 0; x < size.width; ++x) {
                const uint8_t* const pixel =
                    screen.pixel(x * screen.width() / size.width, y * screen.height() / size.height);
                rgba.insert(rgba.end(), {pixel[2], pixel[1], pixel[0], 255});
            }
        }
    });
    seen->read_anew();
    if (rgba.empty()) // the window was quicker
        return;
    next_look_.stop();
    workers_.post([this, rgba] { keep(picture_t(size, rgba.data(), 4 * size.width).to_png()); });
}

// Whoever reads it again trusts that it is a picture.
void desktop_pictures_t::keep(const blob_t& picture) const {
    const string_t path = file();
    if (picture.size() > max_bytes || !decode_picture(picture, max_side).is_set())
        return log_write_l5(log_, "what the other computer sends is no picture");
    const string_t fresh = path + ".new";
    file_t file(fresh, file_access_t::read_write, file_creation_t::truncate, 0600);
    const bool is_whole = file.is_open() && file.write(picture) == picture.size();
    file.close();
    if (!is_whole || rename(fresh.c_str(), path.c_str()) != 0)
        log_write_l4(log_, "%S can't be written", path);
}

// The one that is there, or else that of the ID, if the relay vouches for it.
string_t desktop_pictures_t::file() const {
    const local::person_t host = session_.peer_identity();
    const vorlix::endpoint_t called(session_.called());
    roster_item_t item = item_for(called);
    if (host.is_verified)
        item.cid = host.id;
    const string_t known = picture_file(item);
    if (!known.is_empty())
        return known;
    return item.cid != 0 ? file_for(item.cid) : file_for(address_text(item));
}

// The host's

desktop_picture_source_t::desktop_picture_source_t(feature_session_t& session)
    : session_(session), workers_(session.process().pool.workers()) {
    workers_.open();
}

std::vector<record_handler_t> desktop_picture_source_t::peer_handlers() {
    return {record_handler<peer::desktop_picture_t>([this](const ref_ptr<peer::desktop_picture_t>& question) {
        if (question->kind != kind_t::question || is_busy_.exchange(true))
            return;
        workers_.post([this, question] {
            answer(*question);
            is_busy_ = false;
        });
    })};
}

void desktop_picture_source_t::answer(const peer::desktop_picture_t& question) const {
    enum : uint32_t { screen, wallpaper }; // what the user has chosen; all else is nothing
    const uint32_t choice =
        session_.process().settings.read_uint32("kl.privacy.bkgnd.show").value_or(UINT32_MAX);
    const bool is_possible = question.width > 0 && question.height > 0 &&
                             question.width <= uint32_t{max_side} && question.height <= uint32_t{max_side};
    peer::desktop_picture_t answer;
    answer.kind = kind_t::none;
    if (is_possible && choice == screen) {
        answer.kind = kind_t::from_screen;
    } else if (is_possible && choice == wallpaper) {
        const string_t path = current_wallpaper_path();
        const picture_t picture = path.is_empty() ? picture_t() : load_picture(path);
        const extent_t size{static_cast<int32_t>(question.width), static_cast<int32_t>(question.height)};
        if (picture.is_set()) {
            answer.kind = kind_t::picture;
            answer.picture = picture.scaled(size).to_png();
        }
    }
    if (answer.kind != kind_t::picture || sha256_blob(answer.picture) != question.digest)
        session_.send(answer);
}

} // namespace app
