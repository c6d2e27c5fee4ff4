#include <gtest/gtest.h>

#include <cstring>

#include "display/test_line.h"

namespace app {
namespace {

// A screen with something on it that can be exact at 4:2:0, too: grey letters.
class desk_t {
public:
    explicit desk_t(extent_t size) : picture(size, pixel_format_t::x8r8g8b8) {
        fill(rect_t(size), 0xF0F0F0);
        for (int32_t y = 0; y < size.height; y += 12)
            write({0, y}, size.width / 8);
    }

    void fill(const rect_t& area, uint32_t color) {
        each_pixel(area, [&](int32_t, int32_t) { return color; });
    }
    void write(point_t at, int32_t letters) {
        for (int32_t i = 0; i < letters; ++i) {
            const uint32_t letter = random() % 26 + 1;
            each_pixel(rect_t({at.x + i * 8, at.y}, {8, 11}), [&](int32_t x, int32_t y) {
                const auto dot = static_cast<uint32_t>(x * 7 + y * 3);
                return letter * 0x9E3779B1u >> (dot % 29) & 1 ? 0x202020u : 0xF0F0F0u;
            });
        }
    }
    void scroll(const rect_t& area, point_t by) {
        const surface_t old = copy_of(picture);
        rect_t source;
        if (rect_intersect(area, rect_t(picture.size()), &source))
            picture.copy_rect(old, source, source.top_left() + by);
    }
    void play_video(const rect_t& area) { // smooth and coloured, other in each frame
        const auto phase = static_cast<int32_t>(random() % 256);
        each_pixel(area, [&](int32_t x, int32_t y) {
            return static_cast<uint32_t>((x + phase) & 255) << 16 |
                   static_cast<uint32_t>((y * 2 + phase) & 255) << 8 |
                   static_cast<uint32_t>((x + y + 2 * phase) & 255);
        });
    }

    surface_t picture;
    std::mt19937 random{1};

private:
    template <class Color>
    void each_pixel(const rect_t& area, Color color) {
        rect_t inside;
        if (!rect_intersect(area, rect_t(picture.size()), &inside))
            return;
        for (int32_t y = inside.top; y < inside.bottom; ++y) {
            for (int32_t x = inside.left; x < inside.right; ++x) {
                const uint32_t value = color(x - area.left, y - area.top);
                std::memcpy(picture.pixel(x, y), &value, sizeof(value));
            }
        }
    }
};

surface_t shown_afresh(const surface_t& picture, const coding_settings_t& settings) {
    test_line_t line;
    line.settings = settings;
    line.show(picture);
    return line.seen();
}

uint32_t wrong_pixels(const surface_t& a, const surface_t& b) {
    uint32_t wrong = 0;
    for (int32_t y = 0; y < a.height(); ++y) {
        for (int32_t x = 0; x < a.width(); ++x)
            wrong += std::memcmp(a.pixel(x, y), b.pixel(x, y), 3) != 0;
    }
    return wrong;
}

double mean_error(const surface_t& a, const surface_t& b) { // squared
    double sum = 0;
    for (int32_t y = 0; y < a.height(); ++y) {
        for (int32_t i = 0; i < a.width() * 4; ++i) {
            const double difference = i % 4 == 3 ? 0 : a.row(y)[i] - b.row(y)[i];
            sum += difference * difference;
        }
    }
    return sum / a.width() / a.height() / 3;
}

TEST(picture_coding, gives_each_pixel_at_the_best_quality) {
    for (const extent_t size : {extent_t{256, 128}, extent_t{1366, 77}, extent_t{1, 1}, extent_t{65, 63}}) {
        test_line_t line;
        line.settings.mode = pixel_mode_t(9, subsampling_t::yuv444);
        const surface_t noise = noise_surface(size);
        line.show(noise);
        EXPECT_EQ(wrong_pixels(line.seen(), noise), 0u) << size.width << "x" << size.height;

        line.settings.mode = pixel_mode_t(9);
        const desk_t desk(size);
        line.show(copy_of(desk.picture));
        EXPECT_TRUE(line.rest());
        EXPECT_EQ(wrong_pixels(line.seen(), desk.picture), 0u) << size.width << "x" << size.height;
    }
}

// A tile at the edge looks like one amid the picture, but nobody knows what lies behind the edge.
TEST(picture_coding, shows_what_was_first_seen_at_the_edge) {
    test_line_t line;
    line.settings.mode = pixel_mode_t(9);
    desk_t desk({96, 96});
    for (const rect_t& area : {rect_t(0, 0, 96, 96), rect_t(64, 0, 96, 96), rect_t(0, 64, 96, 96)}) {
        desk.fill(rect_t(0, 0, 96, 96), 0x404040);
        line.show(copy_of(desk.picture));
        const uint32_t color = 0x010101 * (desk.random() % 256);
        desk.fill(area, color);
        line.show(copy_of(desk.picture));
        desk.fill(rect_t(0, 0, 64, 64), color);
        line.show(copy_of(desk.picture));
        EXPECT_EQ(wrong_pixels(line.seen(), desk.picture), 0u);
    }
}

// What the viewer has got as a video is blurred. Where it moves to it must be sent, not copied.
TEST(picture_coding, gets_a_video_sharp_that_is_scrolled_away) {
    test_line_t line;
    desk_t desk({400, 500});
    for (int i = 0; i < 70; ++i) {
        desk.play_video({64, 200, 320, 400});
        line.show(copy_of(desk.picture));
    }
    const double blurred = mean_error(line.seen(), desk.picture);
    for (int i = 0; i < 3; ++i) {
        desk.scroll({0, 50, 400, 500}, {0, -32});
        line.show(copy_of(desk.picture));
    }
    EXPECT_TRUE(line.rest());
    const double sharp = mean_error(shown_afresh(desk.picture, line.settings), desk.picture);
    EXPECT_GT(blurred, sharp * 1.2);
    EXPECT_LE(mean_error(line.seen(), desk.picture), sharp * 1.01);
}

// What its coder has seen last isn't what the viewer sees by then.
TEST(picture_coding, shows_a_video_that_begins_again) {
    test_line_t line;
    desk_t desk({400, 300});
    const auto play = [&] {
        desk.play_video({64, 64, 320, 256});
        return copy_of(desk.picture);
    };
    for (int i = 0; i < 70; ++i)
        line.show(play());
    const surface_t last = copy_of(desk.picture);
    EXPECT_TRUE(line.rest());
    line.show(last, 2000);
    const surface_t other = play();
    for (int i = 0; i < 6; ++i) {
        const surface_t& frame = i % 2 == 0 ? other : last;
        line.show(copy_of(frame));
        EXPECT_LT(mean_error(line.seen(), frame), mean_error(other, last) / 2);
    }
}

// A part of a film that has been dark until now is blurred at once. Text beside it that flies past isn't.
TEST(picture_coding, tells_what_is_amid_a_video_from_what_is_beside_it) {
    test_line_t line;
    line.settings.mode = pixel_mode_t(9);
    desk_t desk({512, 320});
    const rect_t amid(128, 128, 256, 192);
    const rect_t beside(384, 128, 512, 192);
    const auto wrong_in = [&](const rect_t& area) {
        surface_t wanted(area.extent(), desk.picture.format());
        surface_t seen(area.extent(), desk.picture.format());
        wanted.copy_rect(desk.picture, area, {});
        seen.copy_rect(line.seen(), area, {});
        return wrong_pixels(wanted, seen);
    };
    for (int i = 0; i < 75; ++i) {
        desk.play_video({64, 64, 384, 128});
        desk.play_video({64, 192, 384, 256});
        desk.play_video({64, 128, 128, 192});
        desk.play_video({256, 128, 384, 192});
        for (int32_t y = 0; i >= 70 && y < 64; y += 12) {
            desk.write(amid.top_left() + point_t{0, y}, 16);
            desk.write(beside.top_left() + point_t{0, y}, 16);
        }
        line.show(copy_of(desk.picture));
        EXPECT_EQ(wrong_in(beside), 0u) << i;
    }
    EXPECT_GT(wrong_in(amid), 0u);
    EXPECT_TRUE(line.rest());
    EXPECT_EQ(wrong_in(amid), 0u);
}

// Where it changes a little, every second picture is enough. None waits for longer, and the last one comes.
TEST(picture_coding, is_never_two_pictures_behind_a_video) {
    test_line_t line;
    desk_t desk({400, 300});
    const rect_t area(64, 64, 320, 256);
    for (int i = 0; i < 70; ++i) {
        desk.play_video(area);
        line.show(copy_of(desk.picture));
    }
    uint32_t left_out = 0;
    surface_t last = copy_of(desk.picture);
    surface_t last_but_one = last;
    for (uint32_t light = 80; light < 140; light += 3) {
        desk.fill(area, 0x010101 * light);
        const surface_t frame = copy_of(desk.picture);
        const uint64_t bytes = line.bytes;
        line.show(frame);
        left_out += line.bytes == bytes;
        EXPECT_LT(mean_error(line.seen(), frame), mean_error(last_but_one, frame)) << light;
        last_but_one = std::exchange(last, frame);
    }
    EXPECT_GE(left_out, 8u);
    EXPECT_TRUE(line.rest());
    EXPECT_EQ(wrong_pixels(line.seen(), shown_afresh(desk.picture, line.settings)), 0u);
}

// A video that has filled the screen has taken 250 MB. Who then only looks at the screen needs them no more.
TEST(picture_coding, frees_what_a_video_has_needed) {
    test_line_t line;
    desk_t desk({400, 300});
    EXPECT_EQ(line.coder.tidy(line.now_ms), 0u);
    for (int video = 0; video < 2; ++video) {
        for (int i = 0; i < 70; ++i) {
            desk.play_video({64, 64, 320, 256});
            line.show(copy_of(desk.picture));
        }
        EXPECT_TRUE(line.rest());
        const uint64_t wait_ms = line.coder.tidy(line.now_ms);
        EXPECT_GT(wait_ms, 1000u);
        EXPECT_EQ(line.coder.tidy(line.now_ms + wait_ms - 1), 1u);
        line.now_ms += wait_ms;
        EXPECT_EQ(line.coder.tidy(line.now_ms), 0u);
    }
}

TEST(picture_coding, gets_text_exact_that_stands_still) {
    test_line_t line;
    line.settings.gets_sharp = true;
    desk_t desk({800, 600});
    line.show(copy_of(desk.picture));
    EXPECT_GT(wrong_pixels(line.seen(), desk.picture), 0u);
    const auto stand_still = [&] {
        for (int times = 0; times < 40; ++times)
            line.show(copy_of(desk.picture), 50);
    };
    const uint64_t bytes_before = line.bytes;
    stand_still();
    EXPECT_EQ(wrong_pixels(line.seen(), desk.picture), 0u);
    EXPECT_LT(line.bytes, 2.1 * static_cast<double>(bytes_before));
    EXPECT_EQ(line.coder.pause_ms(), 0u);

    const uint64_t bytes = line.bytes;
    desk.write({160, 96}, 1);
    line.show(copy_of(desk.picture));
    EXPECT_EQ(wrong_pixels(line.seen(), desk.picture), 0u) << "a letter is as exact as what it stands in";
    EXPECT_LT(line.bytes, bytes + 200);
}

// Such as a cursor, a clock, or the title of a window that calls its user.
TEST(picture_coding, gets_text_exact_beside_what_blinks) {
    test_line_t line;
    line.settings.gets_sharp = true;
    desk_t desk({800, 600});
    for (int blinks = 0; blinks < 4; ++blinks) {
        desk.fill({100, 100, 700, 120}, blinks % 2 ? 0x3060A0 : 0xD0D0D0);
        for (int times = 0; times < 12; ++times)
            line.show(copy_of(desk.picture), 50);
    }
    desk.fill({100, 100, 700, 120}, 0xF0F0F0);
    line.show(copy_of(desk.picture));
    EXPECT_EQ(wrong_pixels(line.seen(), desk.picture), 0u);
}

// A film that has just begun takes a thin line for itself. Letters go first.
TEST(picture_coding, sends_a_letter_at_once_beside_a_film) {
    test_line_t line;
    desk_t desk({800, 600});
    line.show(copy_of(desk.picture));
    line.room = 8000;
    uint64_t most_bytes = 0;
    for (int i = 0; i < 60; ++i) {
        draw_noise(desk.picture, {0, 0, 640, 448}, desk.random);
        const rect_t letter({i % 40 * 8, 500}, {8, 11});
        desk.write(letter.top_left(), 1);
        const uint64_t bytes = line.bytes;
        line.show(copy_of(desk.picture));
        most_bytes = std::max(most_bytes, line.bytes - bytes);
        surface_t wanted(letter.extent(), desk.picture.format());
        surface_t seen(letter.extent(), desk.picture.format());
        wanted.copy_rect(desk.picture, letter, {});
        seen.copy_rect(line.seen(), letter, {});
        ASSERT_LT(mean_error(wanted, seen), 10) << "letter " << i;
    }
    EXPECT_LT(most_bytes, 4 * line.room); // noise takes more than films
    EXPECT_TRUE(line.rest());
    EXPECT_LE(mean_error(line.seen(), desk.picture),
              mean_error(shown_afresh(desk.picture, line.settings), desk.picture) * 1.01);
}

// Whatever has happened, a screen at rest is as a fresh start would show it.
TEST(picture_coding, is_right_after_any_life) {
    for (uint32_t seed = 0; seed < 12; ++seed) {
        std::mt19937 random(seed);
        const auto below = [&](int32_t n) {
            return static_cast<int32_t>(random() % static_cast<uint32_t>(n));
        };
        const bool is_444 = seed % 2;
        test_line_t line;
        const auto mode = [&](int32_t level) {
            return pixel_mode_t(static_cast<uint32_t>(level),
                                is_444 ? subsampling_t::yuv444 : subsampling_t::yuv420);
        };
        line.settings.mode = mode(7);
        line.settings.gets_sharp = seed % 3 == 0;
        desk_t desk({200 + below(150), 130 + below(100)});
        const auto anywhere = [&] {
            return rect_t({below(desk.picture.width()), below(desk.picture.height())},
                          {1 + below(250), 1 + below(250)});
        };
        for (int step = 0; step < 12 && !testing::Test::HasFailure(); ++step) {
            switch (below(9)) {
            case 0: {
                const rect_t area(anywhere().top_left(), {100 + below(100), 100});
                for (int i = 0; i < 40; ++i) {
                    desk.play_video(area);
                    line.show(copy_of(desk.picture));
                }
                break;
            }
            case 1:
            case 2: {
                const rect_t area = anywhere();
                const point_t by(below(3) ? 0 : below(40) - 20, below(60) - 30);
                for (int i = 0; i < 5; ++i) {
                    desk.scroll(area, by);
                    line.show(copy_of(desk.picture));
                }
                break;
            }
            case 3:
                line.settings.mode = mode(below(10));
                line.coder.refresh(true);
                break;
            case 4:
                break; // the same picture once more
            case 5:
                desk = desk_t({200 + below(150), 130 + below(100)});
                break;
            case 6: // plain areas look alike in many tiles
                desk.fill(anywhere(), 0x404040 * static_cast<uint32_t>(below(4)));
                break;
            default:
                desk.write({below(desk.picture.width()), below(desk.picture.height())}, 1 + below(30));
            }
            line.room = below(2) ? UINT32_MAX : static_cast<uint32_t>(1000 + below(20'000));
            line.show(copy_of(desk.picture), below(4) ? 33 : 20'000);
        }
        EXPECT_TRUE(line.rest());
        const surface_t fresh = shown_afresh(desk.picture, line.settings);
        if (is_444 && !line.settings.gets_sharp)
            EXPECT_EQ(wrong_pixels(line.seen(), fresh), 0u) << "life " << seed;
        else // colours that have moved by an odd number of pixels were averaged with other neighbours
            EXPECT_LE(mean_error(line.seen(), desk.picture), mean_error(fresh, desk.picture) * 1.05 + 0.01)
                << "life " << seed;

        line.settings.gets_sharp = false;
        const uint64_t bytes = line.bytes;
        line.show(copy_of(desk.picture));
        EXPECT_TRUE(line.rest());
        EXPECT_EQ(line.bytes, bytes) << "a still screen costs nothing";
    }
}

// Films begin, fade and stop side by side, above a text that is scrolled, while the quality and the line
// change. Soon after, each part is as a fresh start would show it. LIVES=300 tries as many.
TEST(picture_coding, is_right_after_any_films) {
    const char* const lives = std::getenv("LIVES");
    for (uint32_t seed = 0; seed < (lives ? std::strtoul(lives, nullptr, 10) : 4u); ++seed) {
        std::mt19937 random(seed);
        const auto below = [&](int32_t n) {
            return static_cast<int32_t>(random() % static_cast<uint32_t>(n));
        };
        test_line_t line;
        desk_t desk({640, 384}); // whole tiles
        struct film_t {
            rect_t area;
            enum { stands, plays, fades, plays_in_a_part, kinds } kind = stands;
            uint32_t light = 0;
        };
        film_t films[] = {{{below(60), below(60), 280, 200}}, {{320 + below(40), below(60), 620, 200}}};
        bool scrolls = false;
        for (int frame = 0; frame < 150; ++frame) {
            for (film_t& film : films) {
                if (below(25) == 0)
                    film.kind = decltype(film.kind)(below(film_t::kinds));
                if (film.kind == film_t::fades)
                    desk.fill(film.area, 0x010101 * (film.light = (film.light + random() % 4) % 256));
                else if (film.kind != film_t::stands)
                    desk.play_video(film.kind == film_t::plays ? film.area
                                                               : rect_t(film.area.center(), {100, 60}));
            }
            scrolls ^= below(30) == 0;
            if (scrolls)
                desk.scroll({0, 210, 640, 384}, {0, -2 * (1 + below(8))});
            if (below(5) == 0)
                desk.write({below(600), 210 + below(170)}, 1 + below(10));
            if (below(40) == 0) {
                line.settings = {.mode = pixel_mode_t(5 + random() % 5),
                                 .vp8_quality = static_cast<uint32_t>(below(50))};
                line.coder.refresh(true);
            }
            if (below(40) == 0)
                line.room = below(2) ? UINT32_MAX : 2000 + random() % 30'000;
            line.show(copy_of(desk.picture));
        }
        EXPECT_TRUE(line.rest());
        const surface_t fresh = shown_afresh(desk.picture, line.settings);
        for (int32_t y = 0; y < desk.picture.height(); y += tile_size) {
            for (int32_t x = 0; x < desk.picture.width(); x += tile_size) {
                const auto error_of = [&](const surface_t& shown) {
                    surface_t wanted({tile_size, tile_size}, shown.format()), seen = copy_of(wanted);
                    wanted.copy_rect(desk.picture, {point_t{x, y}, wanted.size()}, {});
                    seen.copy_rect(shown, {point_t{x, y}, wanted.size()}, {});
                    return mean_error(seen, wanted);
                };
                EXPECT_LE(error_of(line.seen()), error_of(fresh) * 1.05 + 0.5)
                    << "life " << seed << ", at " << x << ", " << y;
            }
        }
    }
}

} // namespace
} // namespace app
