#include "display/picture_coder.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <optional>
#include <utility>

#include "base/bytes/compression.h"
#include "base/bytes/writer.h"
#include "base/system/memory.h"
#include "display/parallel_loop.h"
#include "display/tile_cache.h"
#include "display/vp8_tile.h"

namespace app {

namespace {

// A tile is a video's when it changes as often as this, and nothing has scrolled for a while.
constexpr float video_rate = 20; // changes a second
constexpr uint64_t after_scroll_ms = 1250;
// It gets sharp once it has stood still for so long: five changes a second are no video.
constexpr uint64_t still_after_ms = 200;
// The VP8 encoders of a video that fills the screen take 250 MB. The next ones begin with a key frame.
constexpr uint64_t encoders_kept_ms = 10'000;

// A viewer remembers each tile that has a number. At 4:4:4 a tile is three times as large, and no video is
// VP8: in a minute it would take him 1.3 GB. With these it is 440 MB, as at 4:2:0.
constexpr uint32_t most_tiles_at_444 = spare_id / 3;

// A typed letter is worth zlib's best effort: it takes a tenth of a millisecond, and saves a tenth of the
// bytes.
constexpr size_t few_tiles = 8;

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

    // How good the pixels are that he sees.
    bool is_still = false; // none of them is from a video
    bool is_grey = false;
    uint8_t ybits = 0;
    uint8_t cbits = 0;

    bool is_video = false;
    uint64_t changed_ms = 0;
    bool is_stale = true; // when it changes next, all of it is sent
    bool is_due = true;   // it is sent though it doesn't change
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
};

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

    uint64_t blocks = 0;
    std::atomic<uint64_t> luma_blocks = 0; // that were sent
    std::atomic<uint64_t> chroma_blocks = 0;

    void start_over(const surface_t& frame) {
        size = frame.size();
        format = frame.format();
        columns = static_cast<uint32_t>(size.width + tile_size - 1) / tile_size;
        rows = static_cast<uint32_t>(size.height + tile_size - 1) / tile_size;
        tiles.assign(size_t{columns} * rows, {});
        vp8.clear();
        vp8.resize(tiles.size());
        for (auto& pair : streams)
            pair = nullptr;
        scrolled_ms = {};
        is_new = false;
    }

    // Whether the viewer sees there what he would see if the tile were sent now, or better.
    bool is_sharp(const tile_memory_t& tile) const {
        return tile.is_still && tile.is_grey == settings.is_grey && tile.ybits >= settings.mode.ybits() &&
               tile.cbits >= settings.mode.cbits();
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

    std::vector<work_t> find_work(const news_t& news, uint64_t now_ms);
    bool is_video(uint32_t index, const news_t& news, uint64_t now_ms) const;
    ref_ptr<peer::batch_t> code_batch(uint8_t index, std::span<const work_t> works, const news_t& news);
    bool code_still(const work_t& work, const surface_t& frame, planes_t& planes, streams_t& to,
                    peer::tile_t& tile);
    void code_vp8(const work_t& work, const surface_t& frame, planes_t& planes, byte_fifo_t& out);
};

picture_coder_t::picture_coder_t(worker_pool_t* pool) : state_(new state_t(pool)) {}
picture_coder_t::~picture_coder_t() = default;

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
    if (old.is_grey != settings.is_grey)
        refresh(true);
    if (old.vp8_quality != settings.vp8_quality) {
        for (const auto& encoder : state.vp8) {
            if (encoder)
                encoder->set_quality(settings.vp8_quality);
        }
    }
    return false;
}

bool picture_coder_t::has_more() const {
    return std::any_of(state_->tiles.begin(), state_->tiles.end(), [](const tile_memory_t& tile) {
        return tile.is_due || tile.is_video;
    });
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

picture_coder_t::statistics_t picture_coder_t::statistics() const {
    const auto saved = [&](uint64_t sent) {
        return state_->blocks == 0
                   ? 0.0F
                   : 100.0F - 100.0F * static_cast<float>(sent) / static_cast<float>(state_->blocks);
    };
    return {saved(state_->luma_blocks),
            saved(state_->chroma_blocks),
            100 * state_->luma.used(),
            100 * state_->chroma.used()};
}

bool picture_coder_t::state_t::is_video(uint32_t index, const news_t& news, uint64_t now_ms) const {
    if (!settings.uses_vp8 || settings.mode.subsampling() != subsampling_t::yuv420)
        return false;
    if (tiles[index].is_video)
        return true;
    return (!scrolled_ms || now_ms > *scrolled_ms + after_scroll_ms) && columns == news.rates.columns() &&
           index / columns < news.rates.rows() &&
           news.rates.value(index % columns, index / columns) >= video_rate;
}

// Which tiles are sent, and which of their blocks: row after row.
std::vector<work_t> picture_coder_t::state_t::find_work(const news_t& news, uint64_t now_ms) {
    struct masks_t {
        uint16_t moved = 0;
        uint16_t changed = 0;
    };
    std::vector<masks_t> masks(tiles.size());
    const bool has_moves = settings.uses_moves && news.displacement != point_t();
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

    std::vector<work_t> works;
    for (uint32_t index = 0; index < tiles.size(); ++index) {
        tile_memory_t& tile = tiles[index];
        const masks_t mask = masks[index];
        const bool has_changed = mask.moved | mask.changed;
        if (has_changed)
            tile.changed_ms = now_ms;

        if (mask.moved) {
            tile.is_video = false;
            scrolled_ms = now_ms;
        } else if (has_changed) {
            tile.is_video = is_video(index, news, now_ms);
        } else if (tile.is_video && now_ms >= tile.changed_ms + still_after_ms) {
            tile.is_video = false;
            tile.is_due = true;
        }
        if (tile.is_video)
            video_ms = now_ms;
        if (!has_changed && (!tile.is_due || tile.is_video))
            continue;
        const bool is_whole = tile.is_stale || tile.is_due || !tile.is_still;
        works.push_back({index, mask.moved, is_whole ? static_cast<uint16_t>(~mask.moved) : mask.changed});
    }
    return works;
}

picture_coder_t::batches_t picture_coder_t::code(const news_t& news, uint64_t now_ms) {
    state_t& state = *state_;
    const std::vector<work_t> works = state.find_work(news, now_ms);
    if (works.empty())
        return {};
    state.blocks += works.size() * 16;

    const auto cost_of = [&](const work_t& work) {
        return state.tiles[work.index].is_video ? vp8_cost : still_cost;
    };
    uint32_t cost = 0;
    for (const work_t& work : works)
        cost += cost_of(work);
    const uint32_t workers = state.pool ? std::min(state.pool->worker_count(), max_batches) : 1;
    const uint32_t count = std::clamp(cost / smallest_batch_cost, 1u, std::max(workers, 1u));
    std::vector<std::span<const work_t>> shares;
    const uint32_t share = (cost + count - 1) / count;
    for (size_t first = 0; first < works.size();) {
        size_t end = first;
        for (uint32_t taken = 0; end < works.size() && taken < share; ++end)
            taken += cost_of(works[end]);
        shares.emplace_back(works.begin() + static_cast<std::ptrdiff_t>(first), end - first);
        first = end;
    }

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

ref_ptr<peer::batch_t> picture_coder_t::state_t::code_batch(uint8_t index, std::span<const work_t> works,
                                                            const news_t& news) {
    auto& pair = streams[index];
    if (!pair)
        pair = std::make_unique<streams_t>();
    const int level = works.size() <= few_tiles ? Z_BEST_COMPRESSION : settings.compression_level;
    pair->luma.set_level(level);
    pair->chroma.set_level(level);

    const auto batch = make_ref<peer::batch_t>();
    batch->index = index;
    batch->mode = settings.mode;
    byte_fifo_t vp8_frames(0);
    const auto planes = std::make_unique<planes_t>();
    for (const work_t& work : works) {
        tile_memory_t& memory = tiles[work.index];
        peer::tile_t tile;
        tile.column = static_cast<uint16_t>(work.index % columns);
        tile.row = static_cast<uint16_t>(work.index / columns);
        if (memory.is_video) {
            tile.flags = peer::tile_t::is_vp8;
            code_vp8(work, news.frame, *planes, vp8_frames);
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

void picture_coder_t::state_t::code_vp8(const work_t& work, const surface_t& frame, planes_t& planes,
                                        byte_fifo_t& out) {
    auto& encoder = vp8[work.index];
    if (!encoder)
        encoder = std::make_unique<vp8_tile_encoder_t>(settings.vp8_quality);
    pixels_to_planes(frame,
                     work.index % columns,
                     work.index / columns,
                     pixel_mode_t(9),
                     planes.luma.data(),
                     planes.chroma.data());

    byte_writer_be_t writer(out);
    const uint32_t start = writer.size();
    writer.write_u32(0); // stays when the encoder has no frame, so that the next tiles keep their places
    encoder->encode(planes.luma.data(), planes.chroma.data(), out);
    const uint32_t end = writer.set_size(start);
    writer.write_u32(end - start - sizeof(uint32_t));
    writer.set_size(end);

    tile_memory_t& memory = tiles[work.index];
    memory.has_planes = memory.is_still = memory.is_due = false;
    luma_blocks += 16;
    chroma_blocks += 16;
}

// False when the viewer has it all.
bool picture_coder_t::state_t::code_still(const work_t& work, const surface_t& frame, planes_t& planes,
                                          streams_t& to, peer::tile_t& tile) {
    tile_memory_t& memory = tiles[work.index];
    const pixel_mode_t& mode = settings.mode;
    const auto subsampling = mode.subsampling();
    tile.moved = work.moved;
    tile.changed = work.changed;
    memory.is_stale = memory.is_due = false;

    uint64_t luma_hash = 0;
    uint64_t chroma_hash = 0;
    if (tile.changed != 0) {
        pixels_to_planes(frame, tile.column, tile.row, mode, planes.luma.data(), planes.chroma.data());
        if (settings.is_grey) {
            if (subsampling == subsampling_t::yuv444)
                std::fill_n(reinterpret_cast<uint16_t*>(planes.chroma.data()),
                            chroma_size(subsampling) / sizeof(uint16_t),
                            mode.neutral_chroma());
            else
                std::fill_n(planes.chroma.data(),
                            chroma_size(subsampling),
                            static_cast<uint8_t>(mode.neutral_chroma()));
        }
        planes.sign(mode, {size.width - tile.column * tile_size, size.height - tile.row * tile_size});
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
        const bool has_base = memory.has_planes && luma.find(memory.luma_hash) == memory.luma_id &&
                              chroma.find(memory.chroma_hash) == memory.chroma_id;
        if (has_base && memory.luma_hash == luma_hash && memory.chroma_hash == chroma_hash)
            return false;
        if (!has_base)
            tile.changed = 0xFFFF;
    }

    const bool is_whole = (tile.moved | tile.changed) == 0xFFFF;
    memory.ybits = is_whole ? mode.ybits() : std::min(memory.ybits, mode.ybits());
    memory.cbits = is_whole ? mode.cbits() : std::min(memory.cbits, mode.cbits());
    memory.is_grey = settings.is_grey;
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
        memory.luma_hash = luma_hash;
        memory.chroma_hash = chroma_hash;
        memory.luma_id = luma_place.id;
        memory.chroma_id = chroma_place.id;
    }
    if (!tile.has_masks()) // it is drawn whole from what he knows
        tile.moved = 0;

    const uint16_t carried = tile.carried();
    const auto count = static_cast<uint32_t>(std::popcount(carried));
    if (!(tile.flags & peer::tile_t::luma_is_known) && carried) {
        to.luma.write(planes.luma.data(), luma_shape, carried);
        luma_blocks += count;
    }
    if (!(tile.flags & peer::tile_t::chroma_is_known) && carried) {
        const plane_shape_t shape = chroma_shape(subsampling);
        to.chroma.write(planes.chroma.data(), shape, carried);
        to.chroma.write(planes.chroma.data() + shape.size(), shape, carried);
        chroma_blocks += count;
    }
    return true;
}

} // namespace app
