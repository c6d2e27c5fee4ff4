#include <gtest/gtest.h>

#include <algorithm>

#include "actor/test_run.h"
#include "channels/chat.h"
#include "channels/sound_record.h"
#include "display/cursor_shape.h"
#include "recordings/recording_reader.h"
#include "session/service/test_recorded_session.h"

namespace app {
namespace {

using fiber::run_in_fiber;
using local::recording_state_t;
using peer::stream_control_t;

// Films as texts.
struct films_t : recorded_session_t {
    // All films in the order of their names: "8:0 10:1", each record with its type and number.
    std::vector<std::string> films() const {
        std::vector<string_t> paths;
        for (const auto& entry : std::filesystem::directory_iterator(folder.path().c_str()))
            paths.emplace_back(entry.path().string());
        std::ranges::sort(paths);
        std::vector<std::string> films;
        for (const string_t& path : paths)
            films.push_back(read_film(path));
        return films;
    }
    static std::string read_film(const string_t& path) {
        recording_reader_t reader;
        if (!reader.open(path).is_success())
            return ""; // yet
        prot_registry_t records;
        records.set<peer::monitors_t>();
        records.set<peer::format_t>();
        records.set<peer::batch_t>();
        records.set<peer::sound_t>();
        records.set<stream_control_t>();
        std::string text;
        while (const auto record = reader.next()) {
            byte_reader_be_t bytes(record->bytes);
            const auto read = records.can_read(bytes) ? records.read(bytes) : nullptr;
            text += (text.empty() ? "" : " ") + std::to_string(record->bytes.data()[0]);
            const auto sound = packet_cast<peer::sound_t>(read);
            if (read)
                text += ":" + std::to_string(sound ? sound->number : read->sub_id());
            if (const auto control = packet_cast<stream_control_t>(read))
                text += control->stream == stream_control_t::sound ? "s" : "";
        }
        return text;
    }
    // The only one, once it is complete: then its header tells its size.
    std::string film() const {
        EXPECT_TRUE(vorlix::comes_true([&] {
            const std::filesystem::directory_iterator file(folder.path().c_str());
            recording_reader_t reader;
            return file != end(file) && reader.open(file->path().string()).is_success() &&
                   reader.header().bytes > 0;
        }));
        const std::vector<std::string> found = films();
        EXPECT_EQ(found.size(), 1u);
        return found.empty() ? "" : found.front();
    }
};

// --- What

TEST(recorder, keeps_screen_sound_and_pointer_and_no_secret) {
    run_in_fiber([] {
        films_t session;
        session.allow(true);
        session.order(*session.frontend, true);
        EXPECT_EQ(session.state(*session.frontend), recording_state_t::on);

        session.show(peer::monitors_t());
        session.show_control(1, stream_control_t::enable);
        peer::format_t format;
        format.number = 2;
        session.show(format);
        peer::sound_t sound;
        sound.number = 77;
        session.show(sound); // before the first picture it would have no time
        session.show_picture(3, 2, subsampling_t::yuv444);
        sound.number = 78;
        session.show(sound);
        session.show(peer::cursor_t());
        session.show(peer::pointer_place_t());

        const string_t secret = "open sesame";
        peer::chat_t chat;
        chat.text = secret;
        session.show(chat);
        session.do_there(chat);
        peer::text_t typed;
        typed.text = secret;
        session.do_there(typed);
        peer::key_t key;
        key.code_point = 'x';
        session.do_there(key);
        peer::pointer_t pointer;
        pointer.x = 300;
        pointer.buttons = peer::pointer_t::left_down;
        session.do_there(pointer);

        session.frontend->send(local::end_t(tramix_user_close));
        EXPECT_EQ(session.backend->result(), "tramix_user_close");
        EXPECT_EQ(session.film(), "8:0 67:1 10:2 11:3 11:3 18:0 12 19 16");
        for (const auto& entry : std::filesystem::directory_iterator(session.folder.path().c_str())) {
            const std::string name = entry.path().filename();
            EXPECT_TRUE(name.starts_with("outgoing 127.0.0.1-") && name.ends_with(" 0.kelvane")) << name;
            EXPECT_EQ(read_file(entry.path().string()).find(secret.c_str()), std::string::npos);
            EXPECT_TRUE(eventually([&] { // the header is completed last
                recording_reader_t reader;
                return reader.open(entry.path().c_str()).is_success() &&
                       reader.header().flags == recording_header_t::full_chroma;
            }));
        }
    });
}

// Nothing may follow for an hour, and then the service is killed.
TEST(recorder, writes_the_last_picture_of_a_still_screen) {
    run_in_fiber([] {
        films_t session;
        session.allow(true);
        session.order(*session.frontend, true);
        session.show_picture(0);
        EXPECT_TRUE(vorlix::comes_true([&] { return session.films() == std::vector<std::string>{"11:0"}; }));
        session.show_picture(1);
        EXPECT_TRUE(
            vorlix::comes_true([&] { return session.films() == std::vector<std::string>{"11:0 11:1"}; }));
    });
}

// --- When

TEST(recorder, begins_anywhere_behind_a_reset) {
    run_in_fiber([] {
        films_t session;
        session.allow(true);
        session.show_picture(0);
        for (const uint8_t number : {200, 255}) {
            session.order(*session.frontend, true);
            EXPECT_TRUE(session.is_asked_for_reset(*session.backend));
            session.show_picture(static_cast<uint8_t>(number - 1));
            session.show_control(number, stream_control_t::reset);
            session.show_picture(static_cast<uint8_t>(number + 1), 2);
            session.show_picture(static_cast<uint8_t>(number + 2));
            session.order(*session.frontend, false);
            EXPECT_EQ(session.state(*session.frontend), recording_state_t::on);
            EXPECT_EQ(session.state(*session.frontend), recording_state_t::off);
        }
        const std::vector<std::string> both(2, "11:0 11:0 11:1");
        EXPECT_TRUE(vorlix::comes_true([&] { return session.films() == both; }));
    });
}

TEST(recorder, goes_with_the_viewers_right) {
    run_in_fiber([] {
        films_t session;
        session.order(*session.frontend, true);
        session.show_picture(0);
        session.allow(true); // now it may begin by itself
        EXPECT_EQ(session.state(*session.frontend), recording_state_t::on);
        EXPECT_TRUE(session.is_asked_for_reset(*session.backend));
        session.show_control(1, stream_control_t::reset);
        session.show_picture(2);
        session.allow(false);
        EXPECT_EQ(session.state(*session.frontend), recording_state_t::off);
        session.show_picture(3);
        session.allow(true); // and not once more
        session.show_control(4, stream_control_t::reset);
        session.show_picture(5);
        EXPECT_EQ(session.film(), "11:0");
    });
}

// The user there would allow what nobody can do.
TEST(recorder, gives_no_right_where_it_is_switched_off) {
    run_in_fiber([] {
        test_service_t alice, bob("kl.features.sess_record=false");
        bob.feature_makers.push_back(recorder);
        const auto frontend = alice.call(bob);
        const auto backend = bob.next_process();
        const auto visitor = backend->receive<local::visitor_t>();
        ASSERT_TRUE(visitor);
        EXPECT_FALSE(visitor->service_rights >> static_cast<uint32_t>(permission_id_t::record_session) & 1);
    });
}

// Both ends may record. The host's needs no right, and lives longer than a backend.
TEST(recorder, goes_on_with_a_new_backend) {
    run_in_fiber([] {
        films_t session;
        session.order(*session.backend, true, true);
        EXPECT_EQ(session.state(*session.backend), recording_state_t::on);
        session.show_picture(0);
        session.show_picture(1);
        peer::sound_t sound;
        session.show(sound);
        session.order(*session.backend, true, true);
        session.show_picture(0);
        session.show_picture(1);
        session.show(sound);
        session.order(*session.backend, false, true);
        EXPECT_EQ(session.state(*session.backend), recording_state_t::off);
        EXPECT_EQ(session.film(), "11:0 11:1 18:0 67:2 67:1s 11:3 11:4 18:2");
    });
}

TEST(recorder, tells_when_it_fails_and_can_be_started_again) {
    run_in_fiber([] {
        films_t session;
        session.allow(true);
        const string_t lost = session.folder / "file/folder";
        write_file(session.folder / "file", "");
        local::recording_order_t order;
        order.is_on = true;
        order.folder = lost;
        session.frontend->send(order);
        EXPECT_EQ(session.state(*session.frontend), recording_state_t::on);
        session.show_picture(0);
        EXPECT_EQ(session.state(*session.frontend), recording_state_t::failed);
        std::filesystem::remove((session.folder / "file").c_str());
        session.order(*session.frontend, true);
        EXPECT_EQ(session.state(*session.frontend), recording_state_t::on);
        EXPECT_TRUE(session.is_asked_for_reset(*session.backend));
        session.show_control(1, stream_control_t::reset);
        session.show_picture(2);
        session.show_picture(3);
        session.order(*session.frontend, false);
        EXPECT_EQ(session.film(), "11:0 11:1");
    });
}

} // namespace
} // namespace app
