#include "display/picture_coder.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>
#include <tuple>
#include <utility>

#include "base/bytes/compression.h"
#include "base/bytes/writer.h"
#include "base/system/memory.h"
#include "display/parallel_loop.h"
#include "display/tile_cache.h"
#include "display/vp8_tile.h"

namespace app {

namespace {

// A tile is a video's when it changes as often as this, or so many times in a row to something that is as
// costly as a photograph, or when so much of it goes on changing amid a video; and nothing has scrolled for a
// while.
constexpr float video_rate = 20; // changes a second
constexpr uint8_t video_changes = 4;
constexpr int video_blocks = 8;
constexpr uint64_t after_scroll_ms = 1250;
// It gets sharp once it has stood still for so long: five changes a second are no video.
constexpr uint64_t still_after_ms = 200;
// The VP8 encoders of a video that fills the screen take 250 MB. The next ones begin with a key frame.
constexpr uint64_t encoders_kept_ms = 10'000;

// Of the pixels that count_new() finds in a tile: a photograph has more, a page of text less.
constexpr uint32_t photo_content = 1024;

// What could be seen better for so long gets as exact as it can be once it stands still, so much at a time
// that a letter needn't wait. It needn't stand still all the while: a clock or a cursor there never does.
constexpr uint64_t sharp_after_ms = 1000;
constexpr uint32_t sharpened_at_once = 16 * 1024; // bytes, about

// When the line needs longer than for so many frames, what waits is coded as coarsely as VP8 can, until it
// needs less than for so few.
constexpr uint32_t coarse_frames = 20;
constexpr uint32_t fine_frames = 5;
constexpr uint32_t coarse_bytes = 50; // of a tile

// A viewer remembers each tile that has a number. At 4:4:4 a tile is three times as large, and no video is
// VP8: in a minute it would take him 1.3 GB. With these it is 440 MB, as at 4:2:0.
constexpr uint32_t most_tiles_at_444 = spare_id / 3;

// A typed letter is worth zlib's best effort: it takes a tenth of a millisecond, and saves a tenth of the
// bytes.
constexpr size_t few_tiles = 8;
constexpr int usual_level = 6; // of larger changes: zlib's own choice

// What changes again and again, and is no video for VP8, takes a third of the time with this effort, and no
// more bytes: in the grain of a film there is little to find.
constexpr int fleeting_level = 4;

// A batch shall be worth a worker's waking up. The costs are relative.
constexpr uint32_t smallest_batch_cost = 32;
constexpr uint32_t still_cost = 1;
constexpr uint32_t vp8_cost = 6;

// What the viewer has at a tile.
struct tile_memory_t {
    bool has_planes = false; // under these numbers, unless they have got other samples since
    uint64_t luma_hash = 0;
    uint64_t chroma_hash = 0;
    uint16_t luma_id = 0;
    uint16_t chroma_id = 0;

    pixel_mode_t mode; // of these planes

    // How good the pixels are that he sees.
    bool is_still = false; // none of them is from a video
    uint8_t ybits = 0;
    uint8_t cbits = 0;

    uint16_t unsent = 0xFFFF; // blocks of which he sees an older picture
    uint64_t unsent_ms = 0;   // since when

    bool is_video = false;
    uint8_t photos = 0;     // that it has shown in a row
    uint32_t vp8_bytes = 0; // of its last frame
    uint64_t changed_ms = 0;
    uint64_t rough_ms = 0; // since when it can get sharper
    bool is_stale = true;  // when it changes next, all of it is sent
    bool is_due = true;    // it is sent though it doesn't change
};

// The samples of a tile, and behind them what else tells them from others. Equal samples of another mode are
// others. So are those of a tile that the picture's edge cuts: blocks beyond the edge are never marked as
// changed, so the viewer has old samples there, which mustn't come to light in another tile.
struct planes_t {
    struct kind_t {
        uint8_t subsampling, ybits, cbits;
        uint8_t seen_blocks; // columns and rows
    };
    alignas(64) std::array<uint8_t, luma_shape.size() + sizeof(kind_t)> luma;
    alignas(64) std::array<uint8_t, chroma_size(subsampling_t::yuv444) + sizeof(kind_t)> chroma;

    void sign(const pixel_mode_t& mode, extent_t seen) { // in pixels
        const auto blocks = [](int32_t pixels) {
            return static_cast<uint32_t>((std::min(pixels, tile_size) + block_size - 1) / block_size);
        };
        const kind_t kind = {static_cast<uint8_t>(mode.subsampling()),
                             mode.ybits(),
                             mode.cbits(),
                             static_cast<uint8_t>(blocks(seen.width) << 4 | blocks(seen.height))};
        std::memcpy(luma.data() + luma_shape.size(), &kind, sizeof(kind));
        std::memcpy(chroma.data() + chroma_size(mode.subsampling()), &kind, sizeof(kind));
    }
    uint64_t luma_hash() const { return hash_bytes(luma.data(), luma.size()); }
    uint64_t chroma_hash(subsampling_t subsampling) const {
        return hash_bytes(chroma.data(), chroma_size(subsampling) + sizeof(kind_t));
    }
};

class block_stream_t { // one compressed stream of a batch, which goes on from frame to frame
public:
    void set_level(int level) {
        if (std::exchange(level_, level) != level)
            deflate_.set_level(level);
    }
    void write(const uint8_t* plane, plane_shape_t shape, uint16_t blocks) {
        std::array<uint8_t, chroma_shape(subsampling_t::yuv444).size()> bytes;
        deflate_.write({bytes.data(), take_blocks(plane, shape, blocks, bytes.data())});
        is_written_ = true;
    }
    blob_t take() {
        if (std::exchange(is_written_, false))
            deflate_.write_flush({}, Z_PARTIAL_FLUSH); // takes 10 bits, and a full flush 5 bytes
        const blob_t bytes(output_.unread());
        output_.consume(output_.size());
        return bytes;
    }

private:
    byte_fifo_t output_;
    deflate_stream_t deflate_{output_};
    int level_ = -1; // zlib's default
    bool is_written_ = false;
};

struct streams_t {
    block_stream_t luma;
    block_stream_t chroma;
};

struct work_t { // a tile that is sent with this frame
    uint32_t index;
    uint16_t moved;
    uint16_t changed;
    bool is_hot;          // it has changed a moment before, too
    uint32_t content = 0; // see count_new()
    uint32_t bytes = 0;   // that it will take, about
    bool is_coarse = false;
    pixel_mode_t mode = pixel_mode_t();
};

// How many pixels of the blocks are like neither their left nor their upper neighbour.
uint32_t count_new(const surface_t& frame, uint32_t column, uint32_t row, uint16_t blocks,
                   const pixel_mode_t& mode) {
    const uint32_t seen = color_bits & 0x010101 * (0xFFu << mode.luma_shift() & 0xFFu);
    uint32_t count = 0;
    for (uint32_t block = 0; block < 16; ++block) {
        const int32_t left = static_cast<int32_t>(column * 4 + block % 4) * block_size;
        const int32_t top = static_cast<int32_t>(row * 4 + block / 4) * block_size;
        if (!(blocks & 1u << block) || left + block_size > frame.width())
            continue; // the last columns cost too little
        for (int32_t y = top + 1; y < std::min(top + block_size, frame.height()); ++y) {
            std::array<uint32_t, block_size> pixels;
            std::array<uint32_t, block_size> above;
            std::memcpy(pixels.data(), frame.pixel(left, y), sizeof(pixels));
            std::memcpy(above.data(), frame.pixel(left, y - 1), sizeof(above));
            for (uint32_t x = 1; x < block_size; ++x)
                count += ((pixels[x] ^ pixels[x - 1]) & seen) != 0 && ((pixels[x] ^ above[x]) & seen) != 0;
        }
    }
    return count;
}

// A photograph takes about as many bytes as that, and letters a fraction, since they come again.
constexpr uint32_t still_bytes(uint32_t content) {
    return content < photo_content ? content / 4 : content;
}

} // namespace

struct picture_coder_t::state_t {
    explicit state_t(worker_pool_t* p) : pool(p) {}

    worker_pool_t* const pool;
    coding_settings_t settings;
    bool is_new = true; // the next frame needs a format

    extent_t size;
    pixel_format_t format = pixel_format_t::undefined;
    uint32_t columns = 0;
    uint32_t rows = 0;
    std::vector<tile_memory_t> tiles;
    std::vector<std::unique_ptr<vp8_tile_encoder_t>> vp8;
    std::array<std::unique_ptr<streams_t>, max_batches> streams;
    tile_cache_t luma;
    tile_cache_t chroma;
    std::optional<uint64_t> scrolled_ms;
    std::optional<uint64_t> video_ms; // when there was one last
    bool is_coarse = false;           // much more waits than the line carries soon
    bool is_sharpening = false;       // the last frame has, and left some

    void start_over(const surface_t& frame) {
        size = frame.size();
        format = frame.format();
        columns = static_cast<uint32_t>(size.width + tile_size - 1) / tile_size;
        rows = static_cast<uint32_t>(size.height + tile_size - 1) / tile_size;
        tiles.assign(size_t{columns} * rows, tile_memory_t());
        vp8.clear();
        vp8.resize(tiles.size());
        for (auto& pair : streams)
            pair = nullptr;
        scrolled_ms = {};
        is_new = false;
    }

    // Whether the viewer sees there what he would see if the tile were sent now, or better.
    bool is_sharp(const tile_memory_t& tile) const {
        return tile.is_still && !tile.unsent && tile.ybits >= settings.mode.ybits() &&
               tile.cbits >= settings.mode.cbits();
    }
    bool uses_vp8() const { return settings.mode.subsampling() == subsampling_t::yuv420; }
    bool can_start_video(uint64_t now_ms) const {
        return uses_vp8() && (!scrolled_ms || now_ms > *scrolled_ms + after_scroll_ms);
    }
    pixel_mode_t best_mode() const { return pixel_mode_t(9, settings.mode.subsampling()); }
    bool can_get_sharper(const tile_memory_t& tile) const {
        return tile.is_still && !tile.unsent && !tile.is_due &&
               (tile.ybits < best_mode().ybits() || tile.cbits < best_mode().cbits());
    }
    bool can_be_moved(uint32_t block_column, uint32_t block_row, point_t displacement) const {
        const auto left = static_cast<int32_t>(block_column) * block_size - displacement.x;
        const auto top = static_cast<int32_t>(block_row) * block_size - displacement.y;
        const auto sharp_at = [&](int32_t x, int32_t y) {
            return is_sharp(
                tiles[static_cast<uint32_t>(y / tile_size) * columns + static_cast<uint32_t>(x / tile_size)]);
        };
        const int32_t right = left + block_size - 1;
        const int32_t bottom = top + block_size - 1;
        return left >= 0 && top >= 0 && right < size.width && bottom < size.height && sharp_at(left, top) &&
               sharp_at(right, top) && sharp_at(left, bottom) && sharp_at(right, bottom);
    }

    // Two of its neighbours are a video's, as in the corner of one. What stands beside it has one.
    bool is_amid_video(uint32_t index) const {
        const uint32_t column = index % columns;
        const uint32_t row = index / columns;
        return (column > 0 && tiles[index - 1].is_video) +
                   (column + 1 < columns && tiles[index + 1].is_video) +
                   (row > 0 && tiles[index - columns].is_video) +
                   (row + 1 < rows && tiles[index + columns].is_video) >=
               2;
    }

    std::vector<work_t> find_work(const news_t& news, uint64_t now_ms);
    void weigh(std::vector<work_t>& works, const news_t& news, uint64_t now_ms);
    void leave_to_later(std::vector<work_t>& works, const news_t& news);
    void sharpen(std::vector<work_t>& works, const news_t& news, uint64_t now_ms);
    void fill_planes(const work_t& work, const surface_t& frame, planes_t& planes) const;
    bool is_known(const work_t& work, const surface_t& frame) const;
    int level_for(std::span<const work_t> works) const;
    std::vector<std::span<const work_t>> divide(std::span<const work_t> works) const;
    ref_ptr<peer::batch_t> code_batch(uint8_t index, std::span<const work_t> works, const news_t& news);
    bool code_still(const work_t& work, const surface_t& frame, planes_t& planes, streams_t& to,
                    peer::tile_t& tile);
    bool code_vp8(const work_t& work, const surface_t& frame, planes_t& planes, byte_fifo_t& out);
};

picture_coder_t::picture_coder_t(worker_pool_t* pool) : state_(new state_t(pool)) {}

picture_coder_t::~picture_coder_t() {
    tidy(UINT64_MAX);
}

void picture_coder_t::reset() {
    const bool is_444 = state_->settings.mode.subsampling() == subsampling_t::yuv444;
    const uint32_t capacity = is_444 ? most_tiles_at_444 : spare_id;
    state_->luma.clear(capacity);
    state_->chroma.clear(capacity);
    state_->is_new = true;
}

void picture_coder_t::restart() {
    state_->is_new = true;
}

void picture_coder_t::refresh(bool at_once) {
    for (tile_memory_t& tile : state_->tiles) {
        tile.is_stale = true;
        tile.is_due |= at_once;
    }
}

bool picture_coder_t::begin(const surface_t& frame, const coding_settings_t& settings) {
    state_t& state = *state_;
    const coding_settings_t old = std::exchange(state.settings, settings);
    if (old.mode.subsampling() != settings.mode.subsampling())
        reset();
    if (state.is_new || state.size != frame.size() || state.format != frame.format()) {
        state.start_over(frame);
        return true;
    }
    if (!(old.mode == settings.mode))
        refresh(false);
    return false;
}

bool picture_coder_t::has_more() const {
    return std::any_of(state_->tiles.begin(), state_->tiles.end(), [](const tile_memory_t& tile) {
        return tile.is_due || tile.is_video || tile.unsent;
    });
}

uint32_t picture_coder_t::pause_ms() const {
    constexpr uint32_t next_part = 4, // so that word from the line may come before it
        while_video = 50, until_sharp = 250;
    const auto has_any = [&](auto condition) { return std::ranges::any_of(state_->tiles, condition); };
    if (has_any([](const tile_memory_t& tile) { return tile.unsent || (tile.is_due && !tile.is_video); }))
        return next_part;
    if (has_any(&tile_memory_t::is_video))
        return while_video;
    const auto can_get_sharper = [&](const tile_memory_t& tile) { return state_->can_get_sharper(tile); };
    return !state_->settings.gets_sharp || !has_any(can_get_sharper) ? 0
           : state_->is_sharpening                                   ? next_part
                                                                     : until_sharp;
}

uint64_t picture_coder_t::tidy(uint64_t now_ms) {
    std::optional<uint64_t>& video_ms = state_->video_ms;
    if (!video_ms)
        return 0;
    const uint64_t due_ms = *video_ms + encoders_kept_ms;
    if (now_ms < due_ms)
        return due_ms - now_ms;
    video_ms = {};
    std::fill(state_->vp8.begin(), state_->vp8.end(), nullptr);
    return_freed_memory();
    return 0;
}

// Which tiles are sent, and which of their blocks: row after row.
std::vector<work_t> picture_coder_t::state_t::find_work(const news_t& news, uint64_t now_ms) {
    struct masks_t {
        uint16_t moved = 0;
        uint16_t changed = 0;
    };
    std::vector<masks_t> masks(tiles.size());
    const bool has_moves = news.displacement != point_t();
    for (uint32_t y = 0; y < news.changed.rows(); ++y) {
        if (!news.changed.is_row_marked(y))
            continue;
        const uint8_t* const changed = news.changed.row(y);
        const uint8_t* const moved = news.moved.row(y);
        for (uint32_t x = 0; x < news.changed.columns(); ++x) {
            if (!changed[x])
                continue;
            masks_t& tile = masks[y / 4 * columns + x / 4];
            const bool is_moved = has_moves && moved[x] && can_be_moved(x, y, news.displacement);
            (is_moved ? tile.moved : tile.changed) |= static_cast<uint16_t>(1u << (y % 4 * 4 + x % 4));
        }
    }

    const bool can_start =
        can_start_video(now_ms) && columns == news.rates.columns() && rows <= news.rates.rows();
    std::vector<work_t> works;
    for (uint32_t index = 0; index < tiles.size(); ++index) {
        tile_memory_t& tile = tiles[index];
        const masks_t mask = masks[index];
        const bool has_changed = mask.moved | mask.changed;
        const bool is_hot = has_changed && now_ms < tile.changed_ms + still_after_ms;
        if (has_changed && (mask.moved || !can_get_sharper(tile)))
            tile.rough_ms = now_ms;
        if (has_changed)
            tile.changed_ms = now_ms;
        if (has_changed && !tile.unsent)
            tile.unsent_ms = now_ms;
        tile.unsent = static_cast<uint16_t>((tile.unsent | mask.changed) & ~mask.moved);

        if (mask.moved) {
            tile.is_video = false;
            scrolled_ms = now_ms;
        } else if (has_changed) {
            tile.is_video = uses_vp8() &&
                            (tile.is_video ||
                             (can_start && news.rates.value(index % columns, index / columns) >= video_rate));
        } else if (tile.is_video && now_ms >= tile.changed_ms + still_after_ms) {
            tile.is_video = false;
            tile.is_due = true;
        }
        if (!mask.moved && !tile.unsent && (!tile.is_due || tile.is_video))
            continue;
        const bool is_whole = tile.is_stale || tile.is_due || !tile.is_still;
        works.push_back(
            {index, mask.moved, is_whole ? static_cast<uint16_t>(~mask.moved) : tile.unsent, is_hot});
    }
    return works;
}

// What each tile will take. Here it turns out whether it is a video's.
void picture_coder_t::state_t::weigh(std::vector<work_t>& works, const news_t& news, uint64_t now_ms) {
    constexpr uint32_t at_once = 64; // it takes some microseconds for each
    const auto groups = static_cast<uint32_t>(works.size() + at_once - 1) / at_once;
    parallel_loop(pool, groups, [&](uint32_t group) {
        for (size_t i = group * size_t{at_once}; i < std::min<size_t>(works.size(), (group + 1) * at_once);
             ++i) {
            work_t& work = works[i];
            if (!tiles[work.index].is_video)
                work.content = count_new(
                    news.frame, work.index % columns, work.index / columns, work.changed, settings.mode);
        }
    });
    const bool can_start = can_start_video(now_ms);
    for (work_t& work : works) {
        tile_memory_t& tile = tiles[work.index];
        if (tile.changed_ms == now_ms) {
            tile.photos = work.content < photo_content ? 0 : work.is_hot ? std::min(tile.photos + 1, 255) : 1;
            tile.is_video |=
                can_start && !work.moved &&
                (tile.photos >= video_changes ||
                 (work.is_hot && std::popcount(work.changed) >= video_blocks && is_amid_video(work.index)));
        }
        if (tile.is_video)
            video_ms = now_ms;
        // What has been sharpened stays so when a letter is typed there.
        const bool is_sharpened = tile.has_planes && tile.mode == best_mode() && !work.moved &&
                                  !tile.is_due && !tile.is_stale && work.content < photo_content;
        work.mode = is_sharpened ? tile.mode : settings.mode;
        work.bytes = !tile.is_video   ? still_bytes(work.content)
                     : tile.vp8_bytes ? tile.vp8_bytes
                                      : 2 * coarse_bytes;
    }
}

// Whether the viewer has these samples, so that the tile takes next to nothing.
bool picture_coder_t::state_t::is_known(const work_t& work, const surface_t& frame) const {
    const auto planes = std::make_unique<planes_t>();
    fill_planes(work, frame, *planes);
    return luma.find(planes->luma_hash()) && chroma.find(planes->chroma_hash(work.mode.subsampling()));
}

// Keeps what the line takes now: first what is small, as a typed letter, then what has waited for longest. A
// part is for what only gets better.
void picture_coder_t::state_t::leave_to_later(std::vector<work_t>& works, const news_t& news) {
    const auto sum = [&] {
        uint64_t bytes = 0;
        for (const work_t& work : works)
            bytes += work.bytes;
        return bytes;
    };
    if (sum() <= news.room) {
        is_coarse = false;
        return;
    }
    parallel_loop(pool, static_cast<uint32_t>(works.size()), [&](uint32_t i) {
        if (!tiles[works[i].index].is_video && !works[i].moved && is_known(works[i], news.frame))
            works[i].bytes = 0;
    });
    is_coarse = sum() > uint64_t{news.room} * (is_coarse ? fine_frames : coarse_frames);

    enum rank_t : uint8_t { small, large, better };
    constexpr uint32_t small_bytes = 256;
    const auto rank_of = [&](const work_t& work) {
        return !tiles[work.index].unsent && !work.moved                  ? better
               : work.bytes < small_bytes && !tiles[work.index].is_video ? small
                                                                         : large;
    };
    const auto order_of = [&](const work_t& work) {
        const tile_memory_t& tile = tiles[work.index];
        return std::tuple(!work.moved, rank_of(work), tile.unsent ? tile.unsent_ms : tile.changed_ms);
    };
    std::ranges::stable_sort(works, {}, order_of);
    constexpr uint32_t quarters[] = {2, 3, 4};
    uint64_t used = 0;
    std::erase_if(works, [&](work_t& work) {
        tile_memory_t& tile = tiles[work.index];
        const rank_t rank = rank_of(work);
        if (!work.moved && used >= uint64_t{news.room} * quarters[rank] / 4)
            return true;
        if (is_coarse && uses_vp8() && rank == large && !work.moved &&
            (tile.is_video || work.content >= photo_content)) {
            work.is_coarse = tile.is_video = true;
            work.bytes = std::min(work.bytes, coarse_bytes);
        }
        used += work.bytes;
        return false;
    });
    std::ranges::sort(works, {}, &work_t::index);
}

// What has stood still, as long as little else is sent.
void picture_coder_t::state_t::sharpen(std::vector<work_t>& works, const news_t& news, uint64_t now_ms) {
    uint64_t used = 0;
    for (const work_t& work : works)
        used += work.bytes;
    const uint32_t room = std::min(news.room / 2, sharpened_at_once);
    is_sharpening = false;
    for (uint32_t index = 0; index < tiles.size(); ++index) {
        const tile_memory_t& tile = tiles[index];
        if (!can_get_sharper(tile) || now_ms < tile.changed_ms + still_after_ms ||
            now_ms < tile.rough_ms + sharp_after_ms)
            continue;
        is_sharpening = used >= room;
        if (is_sharpening)
            return;
        work_t work{index, 0, 0xFFFF, false};
        work.mode = best_mode();
        work.content = count_new(news.frame, index % columns, index / columns, work.changed, work.mode);
        used += still_bytes(work.content);
        works.push_back(work);
    }
}

// Into batches, each of one mode, that take about the same time.
std::vector<std::span<const work_t>> picture_coder_t::state_t::divide(std::span<const work_t> works) const {
    const auto cost_of = [&](const work_t& work) {
        return tiles[work.index].is_video ? vp8_cost : still_cost + work.content / photo_content;
    };
    uint32_t cost = 0;
    for (const work_t& work : works)
        cost += cost_of(work);
    const uint32_t workers = pool ? std::min(pool->worker_count(), max_batches - 1) : 1;
    const uint32_t count = std::clamp(cost / smallest_batch_cost, 1u, std::max(workers, 1u));
    const uint32_t share = (cost + count - 1) / count;
    std::vector<std::span<const work_t>> shares;
    for (size_t first = 0; first < works.size();) {
        size_t end = first;
        for (uint32_t taken = 0; end < works.size() && taken < share && works[end].mode == works[first].mode;
             ++end)
            taken += cost_of(works[end]);
        shares.push_back(works.subspan(first, end - first));
        first = end;
    }
    return shares;
}

picture_coder_t::batches_t picture_coder_t::code(const news_t& news, uint64_t now_ms) {
    state_t& state = *state_;
    std::vector<work_t> works = state.find_work(news, now_ms);
    state.weigh(works, news, now_ms);
    state.leave_to_later(works, news);
    if (state.settings.gets_sharp)
        state.sharpen(works, news, now_ms);
    if (works.empty())
        return {};
    std::ranges::stable_partition(works,
                                  [&](const work_t& work) { return work.mode == state.settings.mode; });

    const auto shares = state.divide(works);
    batches_t batches(shares.size());
    parallel_loop(state.pool, static_cast<uint32_t>(shares.size()), [&](uint32_t index) {
        batches[index] = state.code_batch(static_cast<uint8_t>(index), shares[index], news);
    });
    state.luma.commit();
    state.chroma.commit();

    std::erase(batches, nullptr);
    for (const auto& batch : batches)
        batch->count = static_cast<uint8_t>(batches.size());
    return batches;
}

int picture_coder_t::state_t::level_for(std::span<const work_t> works) const {
    const auto is_fleeting = [](const work_t& work) { return work.is_hot && work.content >= photo_content; };
    if (std::ranges::count_if(works, is_fleeting) * 2 > std::ssize(works))
        return fleeting_level;
    return works.size() <= few_tiles ? Z_BEST_COMPRESSION : usual_level;
}

ref_ptr<peer::batch_t> picture_coder_t::state_t::code_batch(uint8_t index, std::span<const work_t> works,
                                                            const news_t& news) {
    auto& pair = streams[index];
    if (!pair)
        pair = std::make_unique<streams_t>();
    const int level = level_for(works);
    pair->luma.set_level(level);
    pair->chroma.set_level(level);

    const auto batch = make_ref<peer::batch_t>();
    batch->index = index;
    batch->mode = works.front().mode;
    byte_fifo_t vp8_frames(0);
    const auto planes = std::make_unique<planes_t>();
    for (const work_t& work : works) {
        tile_memory_t& memory = tiles[work.index];
        peer::tile_t tile;
        tile.column = static_cast<uint16_t>(work.index % columns);
        tile.row = static_cast<uint16_t>(work.index / columns);
        if (memory.is_video) {
            tile.flags = peer::tile_t::is_vp8;
            if (!code_vp8(work, news.frame, *planes, vp8_frames))
                continue;
        } else if (!code_still(work, news.frame, *planes, *pair, tile)) {
            continue;
        }
        if (tile.moved && batch->displacements.empty())
            batch->displacements.push_back(news.displacement);
        batch->tiles.push_back(tile);
    }
    batch->luma = pair->luma.take();
    batch->chroma = pair->chroma.take();
    batch->vp8 = blob_t(vp8_frames.unread());
    return batch->tiles.empty() ? nullptr : batch;
}

// False when the viewer sees nearly the same already.
bool picture_coder_t::state_t::code_vp8(const work_t& work, const surface_t& frame, planes_t& planes,
                                        byte_fifo_t& out) {
    auto& encoder = vp8[work.index];
    const uint32_t quality = work.is_coarse ? 0 : settings.vp8_quality;
    if (!encoder)
        encoder = std::make_unique<vp8_tile_encoder_t>(quality);
    encoder->set_quality(quality);
    pixels_to_planes(frame,
                     work.index % columns,
                     work.index / columns,
                     pixel_mode_t(9),
                     planes.luma.data(),
                     planes.chroma.data());

    byte_writer_be_t writer(out);
    const uint32_t start = writer.size();
    writer.write_u32(0);
    tile_memory_t& memory = tiles[work.index];
    encoder->encode(planes.luma.data(), planes.chroma.data(), out, !memory.is_still);
    const uint32_t end = writer.set_size(start);

    memory.has_planes = memory.is_still = memory.is_due = false;
    memory.unsent = 0;
    if (end - start == sizeof(uint32_t))
        return false;
    memory.vp8_bytes = end - start;
    writer.write_u32(end - start - sizeof(uint32_t));
    writer.set_size(end);
    return true;
}

void picture_coder_t::state_t::fill_planes(const work_t& work, const surface_t& frame,
                                           planes_t& planes) const {
    const pixel_mode_t& mode = work.mode;
    const auto column = static_cast<int32_t>(work.index % columns);
    const auto row = static_cast<int32_t>(work.index / columns);
    pixels_to_planes(
        frame, work.index % columns, work.index / columns, mode, planes.luma.data(), planes.chroma.data());
    planes.sign(mode, {size.width - column * tile_size, size.height - row * tile_size});
}

// False when the viewer has it all.
bool picture_coder_t::state_t::code_still(const work_t& work, const surface_t& frame, planes_t& planes,
                                          streams_t& to, peer::tile_t& tile) {
    tile_memory_t& memory = tiles[work.index];
    const pixel_mode_t& mode = work.mode;
    const auto subsampling = mode.subsampling();
    tile.moved = work.moved;
    tile.changed = work.changed;
    memory.is_stale = memory.is_due = false;
    memory.unsent = 0;

    uint64_t luma_hash = 0;
    uint64_t chroma_hash = 0;
    if (tile.changed != 0) {
        fill_planes(work, frame, planes);
        luma_hash = planes.luma_hash();
        chroma_hash = planes.chroma_hash(subsampling);
    }

    if (tile.moved != 0) {
        // The viewer's own pixels don't give the samples that stand here. So he can't keep them, unless he
        // has them from before.
        if (tile.changed == 0 || !luma.find(luma_hash) || !chroma.find(chroma_hash)) {
            memory.has_planes = false;
            tile.luma_id = tile.chroma_id = spare_id;
        }
    } else {
        const bool has_base = memory.has_planes && memory.mode == mode &&
                              luma.find(memory.luma_hash) == memory.luma_id &&
                              chroma.find(memory.chroma_hash) == memory.chroma_id;
        // He may know the samples, and see what was moved there before it had got so good.
        const bool is_as_good = memory.ybits >= mode.ybits() && memory.cbits >= mode.cbits();
        if (has_base && is_as_good && memory.luma_hash == luma_hash && memory.chroma_hash == chroma_hash)
            return false;
        if (!has_base)
            tile.changed = 0xFFFF;
    }

    const bool is_whole = (tile.moved | tile.changed) == 0xFFFF;
    memory.ybits = is_whole ? mode.ybits() : std::min(memory.ybits, mode.ybits());
    memory.cbits = is_whole ? mode.cbits() : std::min(memory.cbits, mode.cbits());
    memory.is_still = true;

    if (tile.luma_id != spare_id) {
        const auto luma_place = luma.place(luma_hash);
        const auto chroma_place = chroma.place(chroma_hash);
        tile.luma_id = luma_place.id;
        tile.chroma_id = chroma_place.id;
        if (luma_place.is_known)
            tile.flags |= peer::tile_t::luma_is_known;
        if (chroma_place.is_known)
            tile.flags |= peer::tile_t::chroma_is_known;
        memory.has_planes = luma_place.id != spare_id && chroma_place.id != spare_id;
        memory.mode = mode;
        memory.luma_hash = luma_hash;
        memory.chroma_hash = chroma_hash;
        memory.luma_id = luma_place.id;
        memory.chroma_id = chroma_place.id;
    }
    if (!tile.has_masks()) // it is drawn whole from what he knows
        tile.moved = 0;

    const uint16_t carried = tile.carried();
    if (!(tile.flags & peer::tile_t::luma_is_known) && carried)
        to.luma.write(planes.luma.data(), luma_shape, carried);
    if (!(tile.flags & peer::tile_t::chroma_is_known) && carried) {
        const plane_shape_t shape = chroma_shape(subsampling);
        to.chroma.write(planes.chroma.data(), shape, carried);
        to.chroma.write(planes.chroma.data() + shape.size(), shape, carried);
    }
    return true;
}

} // namespace app
