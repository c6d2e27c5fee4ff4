// What real programs on a full-HD screen cost at 30 frames a second: the bytes and the processor time of the
// picture's coding, beside two plain ways to send the same frames.
//
//   of_zlib:damage  The rectangles that the X server reports as changed (DAMAGE) in a single zlib stream, 24
//                   bits a pixel: the plainest remote desktop. Most programs redraw more than what changes: a
//                   line of text, or the whole window.
//   of_zlib:blocks  The same with the 16x16 blocks whose pixels really differ, as ours finds them.
//   of_VP8          Each changed frame in VP8, at the luma PSNR that ours has. Two things make it uneven:
//                   VP8 has to learn a movement. A scrolled frame costs it 200 KB at first, and 35 KB once it
//                   has found out: in an editor after 25 frames, on a page after 60. And it remembers one
//                   older picture: a window that comes back costs 7 KB if it is on that one, else 140.
//
// "limit" is what a figure may be at most, for damage and VP8. "KB:form" is the part of our bytes that the
// records' form takes: positions, numbers and lengths. The rest is compressed samples.
//
// Each program is recorded once, while it runs; then all code the same frames. The first frame doesn't count.
// It takes some minutes, and 2 GB of memory. With SCENES=<folder> there will be a screenshot of each. With
// RECORDINGS=<folder> they are kept there, so that two versions of the coder can be compared by the same
// frames.

#include <benchmark/benchmark.h>
#include <time.h>
#include <xcb/damage.h>
#include <xcb/xfixes.h>

#include <cmath>
#include <cstdio>
#include <functional>
#include <set>

#include "base/bytes/compression.h"
#include "base/system/platform.h"
#include "base/test_desktop.h"
#include "display/line_room.h"
#include "display/screen_sender.h"
#include "display/test_line.h"
#include "film.h"
#include "plain_vp8.h"

namespace {

using namespace app;

constexpr extent_t size = {1920, 1080};
// The pace of the recording, and also the step by which the clocks of the coding runs move on.
constexpr uint32_t frame_ms = 33;

// The clock of the calling thread alone: sleeping and the work of other threads aren't in it. Only
// the difference of two calls has a meaning.
double processor_seconds() {
    timespec now;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) * 1e-9;
}

struct frame_t {
    surface_t picture;          // when nothing has changed, that of the frame before
    std::vector<rect_t> damage; // what the X server reports since then
};
using recording_t = std::vector<frame_t>;

// Takes the reply function of any request together with its cookie, and blocks until the reply is
// there. The reply is memory from malloc, so the pointer frees it with free(). A missing reply
// ends the benchmark with an exception.
template <class Reply, class Cookie>
auto wait_for(Reply* (*reply)(xcb_connection_t*, Cookie, xcb_generic_error_t**), xcb_connection_t* server,
              Cookie cookie) {
    std::unique_ptr<Reply, decltype([](Reply* answer) { std::free(answer); })> answer(
        reply(server, cookie, nullptr));
    if (!answer)
        throw std::runtime_error("The X server doesn't answer");
    return answer;
}

// `act` does what the user does before each frame. Then the program has the time of a frame to draw, or more
// on a busy machine: the frames count as 30 a second in any case.
recording_t record(test_desktop_t& desktop, uint32_t frames,
                   const std::function<void(test_desktop_t&, uint32_t frame)>& act) {
    xcb_connection_t* const server = xcb_connect(desktop.display().c_str(), nullptr);
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(server)).data->root;
    const xcb_damage_damage_t damage = xcb_generate_id(server);
    const xcb_xfixes_region_t region = xcb_generate_id(server);
    wait_for(xcb_damage_query_version_reply, server, xcb_damage_query_version(server, 1, 1));
    wait_for(xcb_xfixes_query_version_reply, server, xcb_xfixes_query_version(server, 5, 0));
    // The events that this asks for aren't read. The loop below fetches the collected damage
    // itself, once a frame.
    xcb_damage_create(server, damage, root, XCB_DAMAGE_REPORT_LEVEL_NON_EMPTY);
    xcb_xfixes_create_region(server, region, 0, nullptr);

    recording_t recording;
    for (uint32_t i = 0; i < frames; ++i) {
        act(desktop, i);
        std::this_thread::sleep_for(std::chrono::milliseconds(frame_ms));

        // Moves the damage into the region and empties it, so that each frame has only what came
        // since the last one. It goes before the image: what is drawn between the two is in this
        // picture already and is reported with the next. The other way round, a change could be
        // reported before any picture shows it.
        xcb_damage_subtract(server, damage, XCB_NONE, region);
        const auto damaged =
            wait_for(xcb_xfixes_fetch_region_reply, server, xcb_xfixes_fetch_region(server, region));
        const auto image =
            wait_for(xcb_get_image_reply,
                     server,
                     xcb_get_image(
                         server, XCB_IMAGE_FORMAT_Z_PIXMAP, root, 0, 0, size.width, size.height, UINT32_MAX));
        // A view of the reply's memory, which is freed at the end of this turn. What the recording
        // keeps must therefore be a copy.
        const surface_t seen(
            size, pixel_format_t::x8r8g8b8, size.width * 4, xcb_get_image_data(image.get()), nullptr);
        // An unchanged frame shares the surface of the one before. That saves 8 MB each time, and
        // is_same() relies on it.
        const bool is_new = recording.empty() || !equal_pixels(seen, recording.back().picture);
        frame_t frame = {is_new ? copy_of(seen) : recording.back().picture, {}};
        const int count = xcb_xfixes_fetch_region_rectangles_length(damaged.get());
        for (const xcb_rectangle_t& rect :
             std::span(xcb_xfixes_fetch_region_rectangles(damaged.get()), static_cast<size_t>(count)))
            frame.damage.emplace_back(point_t{rect.x, rect.y}, extent_t{rect.width, rect.height});
        recording.push_back(std::move(frame));
    }
    xcb_disconnect(server);
    return recording;
}

// Compares where the pixels lie, not what they are. It holds because record() and read() give an
// unchanged frame the surface of its predecessor; a copy with equal pixels would count as a
// change.
bool is_same(const frame_t& a, const frame_t& b) {
    return a.picture.row(0) == b.picture.row(0);
}

// Reads or writes what has been recorded: each frame as its difference from the one before.
class recording_file_t {
public:
    // gzopen() gives null when there is no such file. read() then returns an empty recording, by
    // which recording_of() sees that it has to record.
    recording_file_t(const std::string& path, const char* mode) : file_(gzopen(path.c_str(), mode)) {}
    ~recording_file_t() { gzclose(file_); }
    recording_file_t(const recording_file_t&) = delete;
    recording_file_t& operator=(const recording_file_t&) = delete;

    void write(const recording_t& recording) {
        std::vector<uint8_t> row(row_bytes);
        for (size_t i = 0; i < recording.size(); ++i) {
            const frame_t& frame = recording[i];
            // A frame starts with two numbers: whether pixels follow, and how many rectangles do.
            // Then come the rectangles as they lie in memory, and the rows if the picture is new.
            // The first frame has its pixels in any case, so that read() has a picture to start
            // from.
            const uint32_t counts[] = {i == 0 || !is_same(frame, recording[i - 1]),
                                       static_cast<uint32_t>(frame.damage.size())};
            gzwrite(file_, counts, sizeof(counts));
            gzwrite(file_, frame.damage.data(), static_cast<unsigned>(counts[1] * sizeof(rect_t)));
            for (int32_t y = 0; counts[0] && y < size.height; ++y) {
                std::memcpy(row.data(), frame.picture.row(y), row_bytes);
                // XOR with the frame before turns all that stayed the same into zeros, which gzip
                // packs to almost nothing. It is done in a copy of the row, as the recording is
                // still needed. The first frame is written as it is.
                for (uint32_t x = 0; i > 0 && x < row_bytes; ++x)
                    row[x] ^= recording[i - 1].picture.row(y)[x];
                gzwrite(file_, row.data(), row_bytes);
            }
        }
    }
    recording_t read() {
        recording_t recording;
        // Ends at the first pair of numbers that isn't complete, which is also how the normal end
        // of the file shows.
        for (uint32_t counts[2]; file_ && gzread(file_, counts, sizeof(counts)) == sizeof(counts);) {
            frame_t frame;
            frame.damage.resize(counts[1]);
            gzread(file_, frame.damage.data(), static_cast<unsigned>(counts[1] * sizeof(rect_t)));
            // A frame without pixels takes the surface of the one before, which restores the
            // sharing that is_same() looks for.
            frame.picture = counts[0] ? surface_t(size, pixel_format_t::x8r8g8b8) : recording.back().picture;
            for (int32_t y = 0; counts[0] && y < size.height; ++y) {
                uint8_t* const row = frame.picture.row(y);
                gzread(file_, row, row_bytes);
                // The same XOR brings the pixels back: 0x46 after 0x40 was stored as 0x06, and
                // 0x06 ^ 0x40 is 0x46 again. It needs the frame before in its final form, so
                // frames can only be read in order.
                for (uint32_t x = 0; !recording.empty() && x < row_bytes; ++x)
                    row[x] ^= recording.back().picture.row(y)[x];
            }
            recording.push_back(std::move(frame));
        }
        return recording;
    }

private:
    static constexpr uint32_t row_bytes = size.width * 4;
    const gzFile file_;
};

// The mean over `count` samples, which mustn't be 0. The sum needs 64 bits: a full-HD plane that
// is wrong by 255 everywhere gives 1.3e11.
double squared_error(const uint8_t* a, const uint8_t* b, size_t count) {
    uint64_t sum = 0;
    for (size_t i = 0; i < count; ++i) {
        const int32_t difference = a[i] - b[i];
        sum += static_cast<uint64_t>(difference * difference);
    }
    return static_cast<double>(sum) / static_cast<double>(count);
}

// In decibels, for samples up to 255: a mean squared error of 1 gives 48.1. The lower bound for
// the error keeps an exact picture from dividing by zero; it gets about 108 instead of infinity.
double psnr(double error) {
    return 10 * std::log10(255.0 * 255.0 / std::max(error, 1e-6));
}

struct result_t {
    double bytes = 0;
    double samples = 0; // of these bytes
    double seconds = 0;
    double psnr = 0;
};

// The frames from `first` on count.
result_t run_ours(const recording_t& recording, size_t first) {
    // Two runs over the same frames. This one goes through the whole test line, for the bytes and
    // for what the other side sees. The second has only the coder, for its time and for the bytes
    // that are samples.
    test_line_t line;
    line.settings.mode = pixel_mode_t(); // the default
    result_t result;
    frame_planes_t wanted(size);
    frame_planes_t seen(size);
    double error = 0;
    uint64_t start = 0;
    for (size_t i = 0; i < recording.size(); ++i) {
        // Taken before the frame is shown, so that the bytes of frame `first` count and those of
        // the frames before it don't.
        if (i == first)
            start = line.bytes;
        line.show(recording[i].picture, frame_ms);
        if (i < first)
            continue;
        // Both pictures go through the same conversion, so the error is that of the luma which the
        // coder works with, not of the RGB pixels.
        wanted.take(recording[i].picture);
        seen.take(line.seen());
        error += squared_error(wanted.luma.data(), seen.luma.data(), wanted.luma.size());
    }
    result.bytes = static_cast<double>(line.bytes - start);
    // The errors are averaged first and the logarithm comes last. A mean of the frames' PSNRs
    // would let a few exact frames, at about 108 dB, hide the bad ones.
    result.psnr = psnr(error / static_cast<double>(recording.size() - first));

    // The time of the coder alone, in a second run.
    frame_producer_t producer("time");
    const auto consumer = producer.create_consumer();
    change_rate_map_t rates(size, 10000);
    picture_coder_t coder;
    // Starts where the map of rates starts, so the first frame comes at 10033.
    uint64_t now_ms = 10000;
    for (size_t i = 0; i < recording.size(); ++i) {
        producer.submit(recording[i].picture);
        // After submit(), so that the producer's work isn't in the coder's time. Fetching and
        // counting the changes are.
        const double before = processor_seconds();
        const bool is_new = consumer->fetch();
        now_ms += frame_ms;
        if (is_new)
            rates.count(consumer->changed(), now_ms);
        rates.end_period(now_ms);
        coder.begin(consumer->frame(), coding_settings_t());
        // For a turn without a new frame: the consumer's maps belong to the frame fetched last,
        // and passing them again would report its changes twice. With an empty map the coder only
        // goes on with what it still has to send.
        const block_map_t nothing(size);
        picture_coder_t::batches_t batches;
        if (is_new || coder.has_more())
            batches = coder.code({consumer->frame(),
                                  is_new ? consumer->changed() : nothing,
                                  is_new ? consumer->moved() : nothing,
                                  consumer->displacement(),
                                  rates},
                                 now_ms);
        // The early frames go through the coder all the same, since what it sends later depends on
        // what it has sent before.
        if (i < first)
            continue;
        result.seconds += processor_seconds() - before;
        for (const auto& batch : batches)
            result.samples += batch->luma.size() + batch->chroma.size() + batch->vp8.size();
    }
    return result;
}

// The changed blocks, joined where they touch in a row or stand above each other alike.
std::vector<rect_t> changed_rects(const block_map_t& changed) {
    std::vector<rect_t> rects;
    for (int32_t y = 0; y < static_cast<int32_t>(changed.rows()); ++y) {
        const uint8_t* const marks = changed.row(static_cast<uint32_t>(y));
        // The inner loop runs to the end of a row of marked blocks, and the ++x of the outer one
        // then skips the unmarked block that ended it. Marks of 0 1 1 0 1 give the runs 1 to 2 and
        // 4 to 4, the first from pixel 16 to 48.
        for (int32_t x = 0; x < static_cast<int32_t>(changed.columns()); ++x) {
            const int32_t first = x;
            while (x < static_cast<int32_t>(changed.columns()) && marks[x])
                ++x;
            if (first == x)
                continue;
            const int32_t left = first * block_size;
            const int32_t right = std::min(x * block_size, size.width);
            // 1080 isn't a multiple of 16: the 68th row of blocks would end at 1088, and reading
            // pixels there would leave the picture.
            const int32_t bottom = std::min((y + 1) * block_size, size.height);
            // Only a rectangle that ends exactly where this row starts, with the same sides, can
            // grow. Columns 2 to 4 marked in rows 5 and 6 become one rectangle from (32, 80) to
            // (80, 112). With another left or right side a new one begins.
            const auto above = std::find_if(rects.begin(), rects.end(), [&](const rect_t& rect) {
                return rect.left == left && rect.right == right && rect.bottom == y * block_size;
            });
            if (above != rects.end())
                above->bottom = bottom;
            else
                rects.emplace_back(left, y * block_size, right, bottom);
        }
    }
    return rects;
}

// Counts the compressed bytes of the rectangles that `rects_of` names. It is called once for each
// frame, in order and also before `first`, so it may remember the frame before.
double run_zlib(const recording_t& recording, size_t first,
                const std::function<std::vector<rect_t>(const frame_t&)>& rects_of) {
    double bytes = 0;
    byte_fifo_t output;
    // One stream for the whole recording: text that comes again soon is found in the window of
    // zlib, also across frames.
    deflate_stream_t stream(output);
    // Room for the widest rectangle, at three bytes a pixel. The rectangles must lie within the
    // screen.
    std::vector<uint8_t> row(size_t{3} * size.width);
    for (size_t i = 0; i < recording.size(); ++i) {
        const std::vector<rect_t> rects = rects_of(recording[i]);
        for (const rect_t& rect : rects) {
            for (int32_t y = rect.top; y < rect.bottom; ++y) {
                // Packs the row without the unused fourth byte of each pixel, since a byte without
                // content would speak against zlib in the comparison.
                for (int32_t x = rect.left; x < rect.right; ++x)
                    std::memcpy(
                        &row[3 * static_cast<size_t>(x - rect.left)], recording[i].picture.pixel(x, y), 3);
                stream.write({row.data(), 3 * static_cast<size_t>(rect.width())});
            }
        }
        // Pushes out all that the stream still holds, so that a reader could show this frame at
        // once and its bytes count for this frame. An unchanged frame costs nothing, not even the
        // mark of a flush.
        if (!rects.empty())
            stream.flush();
        if (i >= first)
            bytes += output.size();
        // Empties the output also before `first`, or the first counted frame would get the bytes
        // of all before it. What the stream remembers stays.
        output.consume(output.size());
    }
    return bytes;
}

result_t run_vp8(const recording_t& recording, size_t first, uint32_t quantizer) {
    result_t result;
    plain_vp8_t video(size, quantizer);
    double error = 0;
    double last_error = 0;
    for (size_t i = 0; i < recording.size(); ++i) {
        // An unchanged frame isn't coded and costs no bytes or time, but its error counts again
        // below. So the mean is over the same frames as in run_ours().
        if (i == 0 || !is_same(recording[i], recording[i - 1])) {
            const double before = processor_seconds();
            // The number of the frame is its time stamp, so the encoder sees a gap where frames
            // were left out.
            const size_t bytes = video.encode(recording[i].picture, static_cast<vpx_codec_pts_t>(i));
            if (i >= first) {
                result.seconds += processor_seconds() - before;
                result.bytes += static_cast<double>(bytes);
            }
            // The encoder keeps the picture as a decoder would have it, to predict the next one.
            // Reading that back saves a decoder, and happens outside the measured time.
            vpx_ref_frame_t shown = {};
            shown.frame_type = VP8_LAST_FRAME;
            // VP8 works in macroblocks of 16x16, so the height is rounded up: (1080 + 15) / 16 *
            // 16 = 1088. The 8 rows below the screen aren't compared.
            vpx_img_alloc(&shown.img, VPX_IMG_FMT_I420, size.width, (size.height + 15) / 16 * 16, 16);
            vpx_codec_control(&video.codec, VP8_COPY_REFERENCE, &shown);
            last_error = 0;
            // Row by row, because the rows of the VP8 image may be further apart than they are
            // wide. Each gives a mean over its width; the sum of these divided by the height is
            // the mean of the frame.
            for (int32_t y = 0; y < size.height; ++y)
                last_error += squared_error(&video.planes.luma[size_t{size.width} * y],
                                            shown.img.planes[0] + int64_t{y} * shown.img.stride[0],
                                            size.width) /
                              size.height;
            vpx_img_free(&shown.img);
        }
        if (i >= first)
            error += last_error;
    }
    result.psnr = psnr(error / static_cast<double>(recording.size() - first));
    return result;
}

// Bytes and time lie between those of the two quantizers around the quality.
result_t run_vp8_as_good_as(const recording_t& recording, size_t first, double wanted) {
    // The search starts with the ends of the encoder's range, 0 for the finest and 63 for the
    // coarsest, and takes for granted that the quality falls between them.
    uint32_t good = 0;
    uint32_t bad = 63;
    result_t better = run_vp8(recording, first, good);
    result_t worse = run_vp8(recording, first, bad);
    // `good` keeps a quantizer that reaches the quality and `bad` one that doesn't, unless the
    // wanted quality lies outside the range. The gap of 63 is halved down to 1 in five or six
    // steps, each of which codes the whole recording.
    while (bad - good > 1) {
        const uint32_t middle = (good + bad) / 2;
        const result_t result = run_vp8(recording, first, middle);
        (result.psnr >= wanted ? good : bad) = middle;
        (result.psnr >= wanted ? better : worse) = result;
    }
    // 0 is the better result and 1 the worse: with 42 and 41 dB, a wanted 41.75 gives 0.25. The
    // clamp is for a quality that even the ends of the range don't have on both sides.
    const double share = std::clamp((better.psnr - wanted) / (better.psnr - worse.psnr), 0.0, 1.0);
    result_t result = better;
    // Between the logarithms, as bytes grow by a factor for each decibel rather than by a sum:
    // halfway between 100 and 121 KB are 110.
    result.bytes = std::exp(std::lerp(std::log(better.bytes), std::log(worse.bytes), share));
    return result;
}

// The same seed gives the same text, so that recordings of different days show the same content. A
// line has 6 to 15 words of 2 to 9 letters.
std::string text(uint32_t lines, uint32_t seed = 1) { // that has no line twice
    std::string result;
    std::minstd_rand random(seed);
    for (uint32_t i = 0; i < lines; ++i) {
        for (uint32_t words = 6 + random() % 10; words > 0; --words) {
            // The smaller of two random numbers prefers the start of the string, where the
            // frequent letters are: the first one has a chance of 51 in 676, the last one of 1 in
            // 676.
            for (uint32_t letters = 2 + random() % 8; letters > 0; --letters)
                result += "etaoinshrdlucmfwypvbgkjqxz"[std::min(random() % 26, random() % 26)];
            result += ' ';
        }
        result += '\n';
    }
    return result;
}

void write_video(const test_desktop_t& desktop, uint32_t frames) {
    constexpr extent_t extent = {640, 360};
    film_t film;
    for (uint32_t i = 0; i < frames; ++i) {
        char name[32];
        // Three digits, as the shell sorts the names for the player: without the zeros, 10 would
        // come before 2.
        std::snprintf(name, sizeof(name), "video-%03u.ppm", i);
        std::FILE* const file = std::fopen(desktop.path(name).c_str(), "w");
        std::fprintf(file, "P6 %i %i 255\n", extent.width, extent.height);
        const surface_t picture = film.frame(extent, i);
        for (int32_t y = 0; y < extent.height; ++y) {
            for (int32_t x = 0; x < extent.width; ++x) {
                const uint8_t* const pixel = picture.pixel(x, y);
                // The surface has blue first in memory, while a PPM file wants red first.
                const uint8_t colors[] = {pixel[2], pixel[1], pixel[0]};
                std::fwrite(colors, 1, sizeof(colors), file);
            }
        }
        std::fclose(file);
    }
}

using programs_t = std::vector<child_process_t>;

// The name is also that of the benchmark, of the kept recording and of the screenshot. `open`
// starts the programs and waits for their windows; `act` is called by record(), once before each
// frame.
struct scene_t {
    const char* name;
    std::function<void(test_desktop_t&, programs_t&)> open;
    std::function<void(test_desktop_t&, uint32_t frame)> act; // before each frame
    // At least 1, because run_scene() compares each counted frame with the one before it.
    size_t first;                                             // the first frame that counts
    uint32_t frames;
    // What the benchmark prints may be this much at most.
    double of_zlib;
    double of_vp8;
};

std::string write_text(test_desktop_t& desktop, const char* name, uint32_t lines) {
    const std::string path = desktop.path(name);
    // The first letter of the name is the seed: "first" and "second" get different texts, while
    // two names with the same first letter would get the same.
    write_file(path, text(lines, static_cast<uint8_t>(name[0])));
    chmod(path.c_str(), 0666);
    return path;
}

// The process is kept in `programs`, which play() holds until the recording is over.
void open_terminal(test_desktop_t& desktop, programs_t& programs, const std::string& place,
                   const std::string& command) {
    programs.push_back(desktop.start(
        {"xterm", "-fa", "DejaVu Sans Mono", "-fs", "11", "-geometry", place, "-e", "sh", "-c", command}));
}

void open_desk(test_desktop_t& desktop, programs_t& programs) { // a terminal that somebody types into
    const std::string path = write_text(desktop, "text", 40);
    // After the text, cat takes what is typed and throws it away. The letters on the screen are
    // the echo of the terminal, with no prompt of a shell between them.
    open_terminal(desktop, programs, "190x50+100+60", "cat " + path + "; exec cat > /dev/null");
    desktop.wait_for_window("sh|xterm|.*text.*");
}

// The name is part of the window's title and there a pattern for the search, so it should be plain
// letters. The window must be there before it can be moved and resized.
void open_editor(test_desktop_t& desktop, programs_t& programs, const char* name, uint32_t lines) {
    const std::string path = write_text(desktop, name, lines);
    // An own process instead of a window in a running one, and settings that live only in memory,
    // so that the user's own don't change the picture.
    programs.push_back(desktop.start({"mousepad", "--disable-server", path}, {"GSETTINGS_BACKEND=memory"}));
    const std::string title = std::string(".*") + name + " - Mousepad";
    desktop.wait_for_window(title);
    desktop.run({"xdotool", "search", "--name", title, "windowmove", "200", "60"});
    desktop.resize_window(title, {1500, 950});
}

void open_page(test_desktop_t& desktop, programs_t& programs, const char* name, uint32_t lines,
               extent_t extent) {
    programs.push_back(desktop.start({"zenity",
                                      "--text-info",
                                      std::string("--title=") + name,
                                      "--width=" + std::to_string(extent.width),
                                      "--height=" + std::to_string(extent.height),
                                      "--filename=" + write_text(desktop, name, lines)}));
    desktop.wait_for_window(name);
}

void turn_wheel(test_desktop_t& desktop, uint32_t frame) {
    // Button 5 is the wheel turned down. It turns before frames 1, 3, 5 and so on, so frame 0
    // shows the page at rest.
    if (frame % 2 == 1)
        desktop.run({"xdotool", "click", "5"});
}

// A letter in every third frame, and a new line after each two words: it takes turns in how the letters lie
// in the blocks and tiles.
void type_words(test_desktop_t& desktop, uint32_t frame) {
    constexpr std::string_view words =
        "the quick\nbrown fox\njumps over\nthe lazy\ndog again\nand again\nuntil this\npage of\ntext ends\n";
    // Frames 1, 4 and 7 type the letters 0, 1 and 2: "t", "h", "e". The text has 89 characters, so
    // of the 270 frames of a scene only number 268 starts it over.
    if (frame % 3 != 1)
        return;
    const char letter = words[frame / 3 % words.size()];
    // The end of a line is a key with a name, not a character to type.
    letter == '\n' ? desktop.press("Return") : desktop.type({letter});
}

// Two of the names are looked up by the benchmarks further down, "a_video_in_a_window" and
// "scrolling_a_page". They can't be changed here alone, as the searches don't check whether they
// have found one.
const scene_t scenes[] = {
    {"typing_in_an_editor",
     [](test_desktop_t& desktop, programs_t& programs) {
         open_editor(desktop, programs, "letter", 35);
         // So that the letters come after the 35 lines and not before them, where each would move
         // text that follows it.
         desktop.press("ctrl+End");
     },
     type_words,
     1,
     270,
     0.4,
     0.12},
    {"typing_in_xterm", open_desk, type_words, 1, 270, 0.4, 0.12},
    {"scrolling_a_page",
     [](test_desktop_t& desktop, programs_t& programs) {
         open_page(desktop, programs, "page", 3000, {1500, 950});
         // The wheel goes to the window under the pointer, so this must be within the page.
         desktop.move({900, 500});
     },
     turn_wheel,
     1,
     150,
     0.12,
     0.1},
    {"scrolling_an_editor",
     [](test_desktop_t& desktop, programs_t& programs) {
         open_editor(desktop, programs, "page", 3000);
         desktop.move({900, 500});
     },
     turn_wheel,
     1,
     150,
     0.12,
     0.1},
    {"changing_windows",
     [](test_desktop_t& desktop, programs_t& programs) {
         open_desk(desktop, programs);
         open_page(desktop, programs, "first", 100, {1200, 800});
         // Opened last; the first switch therefore goes to the other window.
         open_page(desktop, programs, "second", 100, {1200, 800});
     },
     [](test_desktop_t& desktop, uint32_t frame) {
         // At frames 1, 16, 31 and so on, which are odd and even in turns: "first", "second",
         // "first". An even distance would ask for the same window each time.
         if (frame % 15 == 1)
             desktop.run(
                 {"xdotool", "search", "--name", frame % 2 ? "^first$" : "^second$", "windowactivate"});
     },
     1,
     150,
     0.15,
     0.1},
    {"only_a_clock",
     [](test_desktop_t& desktop, programs_t& programs) {
         open_desk(desktop, programs);
         // The return without a new line writes the time over the last one, so only a few digits
         // change, once a second. Nobody types in this scene, and most of its frames are like the
         // one before.
         open_terminal(desktop,
                       programs,
                       "10x1+1700+5",
                       "while true; do printf '\\r%s' \"$(date +%T)\"; sleep 1; done");
     },
     [](test_desktop_t&, uint32_t) {},
     1,
     240,
     0.9,
     0.1},
    {"a_video_in_a_window",
     [](test_desktop_t& desktop, programs_t& programs) {
         open_desk(desktop, programs);
         write_video(desktop, 90);
         // The delay is in hundredths of a second: 30 ms for each picture, so the 90 pictures take
         // 2.7 seconds. The shell is there to expand the file names.
         programs.push_back(desktop.start(
             {"sh", "-c", "exec animate -delay 3 -geometry +500+300 " + desktop.path("video-*.ppm")}));
         desktop.wait_for_window(".*video-.*"); // it reads all pictures first
     },
     [](test_desktop_t&, uint32_t) {},
     90, // after 3 seconds
     165,
     0.02,
     3},
};

// Each scene gets a desktop of its own, so no window of another one is in the picture. The
// programs are declared after the desktop and thus go before it.
recording_t play(const scene_t& scene) {
    test_desktop_t desktop(size);
    desktop.start_window_manager();
    desktop.run({"xsetroot", "-solid", "#406080"});
    programs_t programs;
    scene.open(desktop, programs);
    std::this_thread::sleep_for(std::chrono::seconds(2)); // until all is drawn
    recording_t recording = record(desktop, scene.frames, scene.act);
    // After the recording, so it shows how the scene ends.
    if (const char* const folder = std::getenv("SCENES"))
        desktop.save_screenshot(std::string(folder) + "/" + scene.name + ".png");
    return recording;
}

recording_t recording_of(const scene_t& scene) {
    const char* const folder = std::getenv("RECORDINGS");
    const std::string path = folder ? std::string(folder) + "/" + scene.name + ".gz" : std::string();
    recording_t recording;
    if (folder)
        recording = recording_file_t(path, "rb").read();
    // True without a folder, and also for a file that is missing or has no frame in it. A kept
    // recording is used as it is, even if the scene has changed since: its file has to be deleted
    // to record anew.
    if (recording.empty()) {
        recording = play(scene);
        // The fastest level of gzip: the differences are mostly zeros and pack well anyway.
        if (folder)
            recording_file_t(path, "wb1").write(recording);
    }
    return recording;
}

void run_scene(benchmark::State& state, const scene_t& scene) {
    // Outside the loop, since recording takes as long as the scene runs and isn't what is
    // measured.
    const recording_t recording = recording_of(scene);
    uint32_t changes = 0;
    for (size_t i = scene.first; i < recording.size(); ++i)
        changes += !is_same(recording[i], recording[i - 1]);

    for (auto _ : state) {
        const result_t ours = run_ours(recording, scene.first);
        const double damage =
            run_zlib(recording, scene.first, [](const frame_t& frame) { return frame.damage; });
        // Outside the function, which needs the picture of the call before. run_zlib() calls it
        // for all frames in order, so `last` is the frame before, also for those that don't count.
        surface_t last;
        const double blocks = run_zlib(recording, scene.first, [&last](const frame_t& frame) {
            const block_map_t changed = changed_blocks(last, frame.picture);
            last = frame.picture;
            return changed_rects(changed);
        });
        // Has to come after ours, whose PSNR is the quality to reach.
        const result_t vp8 = run_vp8_as_good_as(recording, scene.first, ours.psnr);
        state.counters["frames"] = changes;
        state.counters["KB"] = ours.bytes / 1000;
        state.counters["KB:form"] = (ours.bytes - ours.samples) / 1000;
        state.counters["PSNR"] = ours.psnr;
        // Ratios of our bytes to the other's: 0.1 means a tenth. The limits are only printed
        // beside them; nothing here fails when one is passed.
        state.counters["of_zlib:damage"] = ours.bytes / damage;
        state.counters["of_zlib:limit"] = scene.of_zlib;
        state.counters["of_zlib:blocks"] = ours.bytes / blocks;
        state.counters["of_VP8"] = ours.bytes / vp8.bytes;
        state.counters["of_VP8:limit"] = scene.of_vp8;
        state.counters["time_of_VP8"] = ours.seconds / vp8.seconds;
    }
}

// A line of so many bytes a millisecond, which is full from 20 ms of waiting bytes on, until half of them
// have left.
struct thin_line_t {
    double bytes_per_ms;
    double queued = 0;
    bool is_full = false;

    // Called once for each simulated millisecond, before anything new is queued. The queue can't
    // fall below empty, so an idle line saves nothing up for later.
    void pass_ms() {
        queued = std::max(queued - bytes_per_ms, 0.0);
        // Two thresholds, so that the line doesn't switch with each byte. At 250 bytes a
        // millisecond it gets full above 5000 waiting bytes and is free again at 2500.
        is_full = queued > (is_full ? 10 : 20) * bytes_per_ms;
    }
    // How long until the last byte queued so far has left: 5000 bytes at 250 a millisecond take
    // 20.
    double wait_ms() const { return queued / bytes_per_ms; }
};

// The coder behind a thin line, as a screen_sender_t has it.
class thin_sender_t {
public:
    thin_sender_t(double bytes_per_ms, extent_t extent)
        : line{bytes_per_ms}, consumer_(producer_.create_consumer()), rates_(extent, 0) {}

    // Only hands the frame over. It may come while the line is full; pass_ms() takes up what there
    // is once it can send. The changes are counted against the last frame shown, whether that was
    // sent or not.
    void show(const surface_t& frame, uint64_t now) {
        rates_.count(changed_blocks(last_, frame), now);
        last_ = frame;
        producer_.submit(frame);
    }
    // Passes a millisecond. True when a frame has been sent.
    bool pass_ms(uint64_t now) {
        // The line moves first, so that the room and the decision below go by its state in this
        // millisecond.
        line.pass_ms();
        room_.set_full(line.is_full, now);
        rates_.end_period(now);
        // Returns before the fetch: a frame taken now would be old by the time it can leave.
        if (line.is_full || now < next_ms_)
            return false;
        const bool is_new = consumer_->fetch();
        // Without a new frame there is still work while the coder asks for a pause, because then
        // it has something left to sharpen.
        if (!is_new && !coder_.pause_ms())
            return false;
        coding_settings_t settings;
        settings.gets_sharp = true;
        coder_.begin(consumer_->frame(), settings);
        const block_map_t nothing(consumer_->frame().size());
        const auto batches = coder_.code({.frame = consumer_->frame(),
                                          .changed = is_new ? consumer_->changed() : nothing,
                                          .moved = is_new ? consumer_->moved() : nothing,
                                          .displacement = consumer_->displacement(),
                                          .rates = rates_,
                                          .room = room_.bytes()},
                                         10000 + now);
        uint32_t sent = 0;
        // The samples, and an estimate for the form: 5 bytes a tile and 40 a batch. A batch of 12
        // tiles with 1000 bytes of luma and 400 of chroma counts as 1500.
        for (const auto& batch : batches)
            sent += batch->luma.size() + batch->chroma.size() + batch->vp8.size() +
                    static_cast<uint32_t>(batch->tiles.size()) * 5 + 40;
        room_.add_sent(sent, !coder_.has_more(), now);
        line.queued += sent;
        bytes += sent;
        // The set takes each place once and tells when the screen is complete. The sum also counts
        // tiles that come again, which gives the number of pictures afterwards.
        for (const auto& batch : batches) {
            for (const peer::tile_t& tile : batch->tiles)
                seen_.emplace(tile.column, tile.row);
            tiles_sent_ += static_cast<double>(batch->tiles.size());
        }
        const auto tiles = static_cast<double>(rates_.columns() * rates_.rows());
        // Complete when each tile has come at least once. The time is when the last of them has
        // left the line, not when it was coded. The sum starts again, as tiles that came twice
        // until then are no further picture.
        if (pictures == 0 && static_cast<double>(seen_.size()) == tiles) {
            first_picture_ms = static_cast<double>(now) + line.wait_ms();
            tiles_sent_ = 0;
        }
        // Stays 0 until the first picture is complete. With 100 tiles on the screen and 250 sent
        // since then it is 3.5.
        pictures = first_picture_ms > 0 ? 1 + tiles_sent_ / tiles : 0;
        // The coder says how long it wants to wait before it goes on. With 0 the next frame may go
        // in the next millisecond.
        next_ms_ = now + coder_.pause_ms();
        return !batches.empty();
    }

    bool is_exact() const { return coder_.pause_ms() == 0; } // what is shown, to the last grey

    thin_line_t line;
    double bytes = 0;
    double pictures = 0; // as many tiles as they have
    double first_picture_ms = 0;

private:
    std::set<std::pair<uint16_t, uint16_t>> seen_; // the tiles that have come
    double tiles_sent_ = 0;

    // The producer stands before the consumer that it creates, since members are initialized in
    // this order and destroyed in the reverse one.
    frame_producer_t producer_{"line"};
    const std::unique_ptr<frame_consumer_t> consumer_;
    picture_coder_t coder_;
    change_rate_map_t rates_;
    surface_t last_;
    line_room_t room_;
    uint64_t next_ms_ = 0;
};

// A video that starts over 2 Mbit/s, while somebody types beside it. A letter's time is that from its capture
// until its frame has left the line.
void type_beside_a_video(benchmark::State& state) {
    const recording_t recording =
        recording_of(*std::ranges::find(scenes, std::string_view("a_video_in_a_window"), &scene_t::name));
    constexpr uint64_t capture_ms = 16;
    constexpr uint64_t letter_every_ms = 130;
    // For so long the first picture stands still, to let it arrive and get sharp before anything
    // is counted.
    constexpr uint64_t start_ms = 3000;

    for (auto _ : state) {
        // 250 bytes a millisecond are 2 Mbit/s.
        thin_sender_t sender(250, size);
        std::vector<rect_t> letters;
        std::vector<double> waits;
        std::vector<uint64_t> waiting;
        uint32_t frames = 0;
        double bytes_before = 0;
        // A simulated clock: nothing sleeps, and the time that the coder itself takes isn't in the
        // results.
        for (uint64_t now = 0; now < start_ms + recording.size() * frame_ms; ++now) {
            if (now == start_ms)
                bytes_before = sender.bytes;
            if (now % capture_ms == 0) {
                // Taking the larger value first keeps the unsigned difference from wrapping before
                // the start. At 3100 ms, 100 / 33 gives frame 3.
                const uint64_t played_ms = std::max(now, start_ms) - start_ms;
                // A copy, because the letters are drawn into it and the recording is used again.
                const surface_t frame = copy_of(recording[played_ms / frame_ms].picture);
                // A letter appears with the first capture after it is due: that of 130 ms at 144,
                // that of 260 at 272. After 40 letters they start again at the left, over the old
                // ones.
                if (now / letter_every_ms > letters.size()) {
                    const auto column = static_cast<int32_t>(letters.size() % 40);
                    letters.emplace_back(point_t{200 + 9 * column, 1000}, extent_t{8, 12});
                    waiting.push_back(now);
                }
                for (size_t i = 0; i < letters.size(); ++i) {
                    // The number of the letter is its seed, so it looks the same in each frame.
                    // Otherwise all the old letters would change and be sent each time. `target`
                    // shares the pixels of `frame`, so the letter gets into it.
                    std::mt19937 shape(static_cast<uint32_t>(i));
                    surface_t target = frame;
                    draw_noise(target, letters[i], shape);
                }
                sender.show(frame, now);
            }
            if (!sender.pass_ms(now))
                continue;
            if (now >= start_ms) {
                ++frames;
                // From the capture until now, when the frame goes into the line, and then until
                // all that is queued there has left.
                for (const uint64_t since : waiting)
                    waits.push_back(static_cast<double>(now - since) + sender.line.wait_ms());
            }
            // Also before the start, where letters are typed but not counted.
            waiting.clear();
        }
        std::sort(waits.begin(), waits.end());
        const double seconds = static_cast<double>(recording.size() * frame_ms) / 1000;
        state.counters["thin_frames_a_second"] = frames / seconds;
        state.counters["thin_KB"] = (sender.bytes - bytes_before) / 1000;
        // Of 60 sorted times this is number 57, counted from 0; the index stays below the size. -1
        // means that no letter has been counted.
        state.counters["thin_letter_ms_95%"] = waits.empty() ? -1 : waits[waits.size() * 95 / 100];
        state.counters["thin_letter_ms_most"] = waits.empty() ? -1 : waits.back();
    }
}
BENCHMARK(type_beside_a_video)->Iterations(1);

// "Preserve details": each pixel of a small video as it is, with all processors.
void code_a_video_exactly(benchmark::State& state) {
    const recording_t recording =
        recording_of(*std::ranges::find(scenes, std::string_view("a_video_in_a_window"), &scene_t::name));
    worker_pool_t pool;
    pool.start();
    for (auto _ : state) {
        frame_producer_t producer("exact");
        const auto consumer = producer.create_consumer();
        picture_coder_t coder(&pool);
        coding_settings_t settings;
        settings.mode = pixel_mode_t(9, subsampling_t::yuv444);
        // Nothing is counted into this map, so the coder doesn't learn from it that the video
        // changes often.
        const change_rate_map_t rates(size, 0);
        double seconds = 0;
        double bytes = 0;
        uint32_t frames = 0;
        for (size_t i = 0; i < recording.size(); ++i) {
            producer.submit(recording[i].picture);
            // The player isn't in step with the recording, so some frames are like the one before.
            // They count neither as frames nor as time.
            if (!consumer->fetch())
                continue;
            // The elapsed time, as the work is spread over the pool: the clock of this thread
            // wouldn't have the part of the others.
            const auto before = std::chrono::steady_clock::now();
            coder.begin(consumer->frame(), settings);
            const auto batches = coder.code({.frame = consumer->frame(),
                                             .changed = consumer->changed(),
                                             .moved = consumer->moved(),
                                             .displacement = consumer->displacement(),
                                             .rates = rates},
                                            10000 + i * frame_ms);
            // The first frame is the whole desktop and not only the video. It is coded, because
            // the next ones build on it, but not counted.
            if (i == 0)
                continue;
            seconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - before).count();
            ++frames;
            for (const auto& batch : batches)
                bytes += batch->luma.size() + batch->chroma.size();
        }
        state.counters["frames_a_second"] = frames / seconds;
        state.counters["KB_a_frame"] = bytes / frames / 1000;
    }
    pool.stop();
}
BENCHMARK(code_a_video_exactly)->Iterations(1);

// When a screen full of text is as sharp as here, from the moment when it is opened.
void show_a_page(benchmark::State& state) {
    const recording_t recording =
        recording_of(*std::ranges::find(scenes, std::string_view("scrolling_a_page"), &scene_t::name));
    for (auto _ : state) {
        // From kbit a second to bytes a millisecond: 500 / 8 = 62.5, and 20000 / 8 = 2500.
        thin_sender_t sender(static_cast<double>(state.range(0)) / 8, size);
        uint64_t now = 0;
        sender.show(recording[0].picture, now);
        // At least one millisecond passes before the first question. The limit ends the run if the
        // page doesn't get exact, and the time is then 60 seconds or more.
        do
            sender.pass_ms(++now);
        while (!sender.is_exact() && now < 60'000);
        state.counters["exact_after_ms"] = static_cast<double>(now) + sender.line.wait_ms();
        state.counters["KB"] = sender.bytes / 1000;
    }
}
BENCHMARK(show_a_page)->ArgName("kbit")->Arg(500)->Arg(2000)->Arg(20'000)->Iterations(1);

// A film that fills a 4K screen, over 500 kbit/s: when each part of the picture has come, and how often it
// does from then on.
void show_4k_film(benchmark::State& state) {
    constexpr extent_t extent = {3840, 2160};
    constexpr uint64_t film_frame_ms = 40;
    constexpr uint64_t end_ms = 15'000;
    film_t film;
    std::vector<surface_t> frames;
    // Made once, before the loop. The 50 frames last 2 seconds at 40 ms each; then the film starts
    // over.
    for (uint32_t i = 0; i < 50; ++i)
        frames.push_back(film.frame(extent, i));
    for (auto _ : state) {
        thin_sender_t sender(62.5, extent);
        for (uint64_t now = 0; now < end_ms; ++now) {
            if (now % film_frame_ms == 0)
                sender.show(frames[now / film_frame_ms % frames.size()], now);
            sender.pass_ms(now);
        }
        // Both figures need the first picture to be complete within the 15 seconds. If that is so
        // after 5 seconds and there are 4 pictures in the end, the other 3 came in 10 seconds: 0.3
        // a second.
        state.counters["first_picture_s"] = sender.first_picture_ms / 1000;
        state.counters["pictures_a_second"] =
            (sender.pictures - 1) / (static_cast<double>(end_ms) - sender.first_picture_ms) * 1000;
    }
}
BENCHMARK(show_4k_film)->Iterations(1);

// From the capture of a typed letter until its record leaves, through the threads of a real sender.
void send_letter(benchmark::State& state) {
    struct output_t : screen_output_t {
        void send(const peer::record_t& record) override {
            // Only batches count, as they carry the picture; other records would end the wait too
            // early. The semaphore takes the news from the sender's thread to the one that
            // measures.
            if (record.type() == peer::batch_t::packet_info.type)
                sent.post();
        }
        // The output claims to be empty at all times, so the sender has no line to wait for.
        uint32_t pending_output() const override { return 0; }
        semaphore_t sent;
    };
    worker_pool_t pool;
    pool.start();
    {
        // A scope of its own: the sender must be gone before the pool stops. It is also declared
        // last, as it uses the output and the producer.
        output_t output;
        frame_producer_t producer("letters");
        screen_sender_t sender(pool, output, [&](const string_t&, callable_t<void()> notify) {
            return producer.create_consumer(std::move(notify));
        });
        surface_t frame = noise_surface(size);
        producer.submit(frame);
        sender.set_layout(screen_layout_t({{.name = "letters", .rect = rect_t(size)}}));
        sender.set_enabled(true);
        output.sent.wait();
        // Until 200 ms pass without a batch. One left over would let the first letter's wait
        // return at once.
        while (output.sent.timed_wait(200)) { // the other batches of the first frame
        }
        std::mt19937 random(1);
        for (auto _ : state) {
            state.PauseTiming();
            // The sender's threads may still read the surface submitted last, so the next letter
            // goes into a new one. The copy has the letters so far, and the frames differ only by
            // the new one.
            frame = copy_of(frame);
            // The left side is at most 1899, so the letter of 8 pixels ends at 1907, within the
            // screen.
            const rect_t letter({static_cast<int32_t>(random() % 1900), 500}, {8, 12});
            draw_noise(frame, letter, random);
            block_map_t damage(size);
            damage.mark_rect(letter);
            // Copying the screen and drawing are left out of the time; it starts with the submit.
            state.ResumeTiming();
            producer.submit(frame, &damage);
            output.sent.wait();
        }
    }
    pool.stop();
}
// The elapsed time, because this thread mostly sleeps while others do the work.
BENCHMARK(send_letter)->Unit(benchmark::kMillisecond)->UseRealTime();

// Runs before main(), while the globals are initialized, and after `scenes`, which stands above it
// in the same file. The preparations for the log and the pixel kernels therefore also hold for the
// benchmarks that the macros register.
const bool is_registered = [] {
    log_set_file_path("/dev/null");
    pixel_kernels_init();
    for (const scene_t& scene : scenes)
        benchmark::RegisterBenchmark(scene.name, run_scene, scene)->Iterations(1)->Repetitions(1);
    return true;
}();

} // namespace
