// Whatever a host sends, and whenever: the window of its viewer goes on, and takes the next call.

#include <random>

#include "ui/main/test_main_window.h"

namespace app {
namespace {

class random_host_t {
public:
    random_host_t(test_other_host_t& host, uint32_t seed) : host_(host), random_(seed) {}

    uint32_t number(uint32_t limit) { return static_cast<uint32_t>(random_()) % limit; }
    // Half of them are well-formed, or the search would never leave the readers.
    void say_something() {
        switch (number(8)) {
        case 0:
            return host_.tell(local::notice_t(peer::notice_kind_t(number(21))));
        case 1:
            return number(10) == 0 ? say_who_is_here() : ask();
        case 2:
        case 3:
        case 4:
            return show_something();
        default:
            return forward(bytes());
        }
    }

private:
    int32_t value() {
        static constexpr int32_t edges[] = {0, 1, -1, 8, 640, 400, 65535, 65536, INT32_MAX, INT32_MIN};
        return number(3) == 0 ? static_cast<int32_t>(random_()) : edges[number(std::size(edges))];
    }
    blob_t bytes() {
        static constexpr uint8_t types[] = {6, 8, 10, 11, 12, 19, 20, 28, 29, 63, 67, 73};
        blob_t result = blob_alloc(1 + number(60));
        for (uint32_t i = 0; i < result.size(); ++i)
            result.writable()[i] = static_cast<uint8_t>(number(3) == 0 ? number(256) : number(3));
        result.writable()[0] = types[number(std::size(types))];
        return result;
    }
    string_t text() {
        static const char* const texts[] = {"", "-", "%s%n", "<b>&", "\xff\xfe", "a\nb", "../../x"};
        return number(5) == 0 ? string_t(std::string(5000, 'W')) : string_t(texts[number(std::size(texts))]);
    }

    void say_who_is_here() {
        local::host_t known;
        known.host = {.is_verified = number(2) == 0, .address = text(), .name = text(), .picture = bytes()};
        known.program.capabilities = peer::capability_flags_t(random_() * uint64_t{random_()});
        host_.tell(known);
        if (number(2) != 0)
            return;
        local::session_start_t start;
        start.program = known.program;
        start.channel_mask = number(256);
        host_.tell(start);
    }
    void ask() {
        local::login_question_t question;
        question.kind = local::login_question_t::kind_t(number(3));
        question.context = question.host_fingerprint = bytes();
        question.salts = number(2) == 0 ? bytes() : blob_t();
        question.flags = number(16);
        host_.tell(question);
        local::keep_token_t token;
        token.kind = peer::login_kind_t(number(4));
        token.token = bytes();
        host_.tell(token);
    }
    void show_something() {
        if (number(3) == 0) {
            peer::monitors_t monitors;
            for (uint32_t count = number(20); count > 0; --count)
                monitors.monitors.push({.x = value(), .y = value(), .width = value(), .height = value()});
            return forward(monitors);
        }
        if (number(2) == 0) {
            peer::format_t format;
            format.monitor = static_cast<uint8_t>(number(4));
            format.width = static_cast<uint32_t>(value());
            format.height = static_cast<uint32_t>(value());
            return forward(format);
        }
        if (number(2) == 0) {
            peer::pointer_place_t place;
            place.x = value();
            place.y = value();
            return forward(place);
        }
        host_.set_permission(all_permissions[number(16)], number(2) == 0);
    }
    void forward(const peer::record_t& record) {
        byte_fifo_t written;
        byte_writer_be_t writer(written);
        prot_write_typed(record, writer);
        forward(blob_t(written.unread()));
    }
    void forward(const blob_t& record) {
        local::session_forward_t forward;
        forward.record = record;
        forward.channel = static_cast<uint8_t>(number(9));
        host_.tell(forward);
    }

    test_other_host_t& host_;
    std::minstd_rand random_;
};

using random_hosts = main_window_test_t;

TEST_F(random_hosts, leave_the_window_in_order) {
    use_windows([&](test_desktop_t& desktop) {
        const char* const rounds = std::getenv("ROUNDS");
        for (uint32_t round = 1; round <= (rounds ? std::strtoul(rounds, nullptr, 10) : 4u); ++round) {
            SCOPED_TRACE(round);
            test_other_host_t& host = call();
            ASSERT_TRUE(eventually([&] { return host.heard() == "call\n"; }));
            random_host_t random(host, round);
            const uint32_t admission = random.number(100), end = random.number(600);
            for (uint32_t step = 0; step < end; ++step) {
                if (step == admission)
                    host.let_in(peer::own_version_record(), {permission_id_t::input});
                random.say_something();
            }
            EXPECT_LE(desktop.wait_for_window("Kelvane").width(), 1200) << "it grows with what hosts say";
        }
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
    });
}

} // namespace
} // namespace app
