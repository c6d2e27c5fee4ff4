/*
 * Rebuilds pictures from batches of coded tiles. A frame is first checked as a whole on the
 * calling thread, which also makes VP8 decoders and marks the drawn blocks; then its batches are
 * decoded side by side, each with its own compressed streams. A tile's pixels come from moved
 * blocks of the previous picture, from luma and chroma samples, or from a VP8 frame. The tables of
 * known samples are shared by the jobs, which just read them; new samples wait in the jobs until
 * all have ended. Streams, tile memory and VP8 decoders go on from frame to frame, so frames must
 * come in the order of their coding.
 */
#include "display/picture_decoder.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <utility>
#include <vector>

#include "base/bytes/compression.h"
#include "base/bytes/reader.h"
#include "base/system/memory.h"
#include "display/parallel_loop.h"
#include "display/vp8_tile.h"

namespace app {

namespace {

// The luma samples of a tile, or its chroma samples, and their precision.
struct samples_t {
    // Kept with the samples, as a tile may refer to known ones that came in a batch of another
    // precision.
    uint8_t bits = 0;
    std::vector<uint8_t> bytes;
};
constexpr uint64_t memory_of_samples(uint64_t bytes) { // with what else each of them takes
    return bytes + 128;
}
constexpr uint64_t vp8_decoder_memory = 160'000; // as libvpx allocates for a tile
using samples_ptr_t = std::shared_ptr<const samples_t>;

// The table grows to the highest number set so far, and numbers that were skipped hold null. The
// byte count is kept up to date by set() and clear(), so memory() needs no walk.
class known_samples_t { // by number
public:
    // Null for a number past the end as well as for a gap. The caller shares ownership, so the
    // samples outlive a later set() of the same number.
    samples_ptr_t find(uint16_t id) const { return id < samples_.size() ? samples_[id] : nullptr; }
    void set(uint16_t id, samples_ptr_t samples) {
        if (id >= samples_.size())
            samples_.resize(id + size_t{1});
        // What is replaced is taken off before the new samples are added. Replacing 100 bytes by
        // 300 turns a count of 228 into 428.
        if (samples_[id])
            memory_ -= memory_of_samples(samples_[id]->bytes.size());
        memory_ += memory_of_samples(samples->bytes.size());
        samples_[id] = std::move(samples);
    }
    uint64_t memory() const { return memory_; }
    void clear() {
        samples_.clear();
        memory_ = 0;
    }

private:
    std::vector<samples_ptr_t> samples_;
    uint64_t memory_ = 0;
};

struct new_samples_t {
    uint16_t id;
    samples_ptr_t samples;
};

// The kernels take what the bits allow. Two bytes can hold more.
void cut_samples(uint8_t* planes, uint32_t bits) {
    // Goes over both chroma planes in steps of one two-byte sample. With 9 bits the mask is 511,
    // so 0xFFFF becomes 511 and 300 stays. memcpy spares the bytes any need of alignment.
    for (uint32_t i = 0; i < chroma_size(subsampling_t::yuv444); i += 2) {
        uint16_t sample;
        std::memcpy(&sample, planes + i, sizeof(sample));
        sample &= static_cast<uint16_t>((1u << bits) - 1);
        std::memcpy(planes + i, &sample, sizeof(sample));
    }
}

// Successive reads go on where the last one stopped, so tiles must be read in the order in which
// they were written.
class block_reader_t { // one compressed stream of a batch, which goes on from frame to frame
public:
    void add(const blob_t& bytes) { input_.append(bytes); }
    bool read(plane_shape_t shape, uint16_t blocks, uint8_t* plane) {
        std::array<uint8_t, chroma_shape(subsampling_t::yuv444).size()> bytes;
        // The stream holds just the blocks whose bit is set, a sixteenth of the plane for each:
        // with blocks = 0b0111 it gives 3/16 of the plane. Fewer bytes than that are an error, and
        // then the plane isn't touched.
        const auto size = static_cast<uint32_t>(std::popcount(blocks)) * (shape.size() / 16);
        if (inflate_.read({bytes.data(), size}) != size)
            return false;
        put_blocks(bytes.data(), shape, blocks, plane);
        return true;
    }
    // Whether the samples were all that came. Takes what the flush has left behind them, too.
    bool end_batch() {
        // The extra read comes before the question whether input is left, as it may still take
        // bytes that yield no samples. What remains is dropped, so that the next batch begins with
        // its own bytes.
        uint8_t more;
        const bool is_used_up = inflate_.read({&more, 1}) == 0 && input_.is_empty();
        input_.consume(input_.size());
        return is_used_up;
    }

private:
    // Must be declared before inflate_, which is built from it: members are initialised in the
    // order of their declaration.
    byte_fifo_t input_;
    inflate_stream_t inflate_{input_};
};

struct streams_t {
    block_reader_t luma;
    block_reader_t chroma;
};

// What a later tile at the same place builds on when it sends just some of its blocks. The ids
// count only while is_known is set.
struct tile_memory_t {
    bool is_known = false; // else VP8 has drawn it, or nothing yet
    uint16_t luma_id = 0;
    uint16_t chroma_id = 0;
};

} // namespace

struct picture_decoder_t::state_t {
    explicit state_t(worker_pool_t* p) : pool(p) {}

    worker_pool_t* const pool;
    extent_t size;
    uint32_t columns = 0;
    uint32_t rows = 0;
    // That of the last sound frame. A frame with another one causes a reset.
    subsampling_t subsampling = subsampling_t::yuv420;

    known_samples_t luma;
    known_samples_t chroma;
    // Row by row, at row * columns + column; vp8 has the same order and length.
    std::vector<tile_memory_t> tiles;
    std::vector<std::unique_ptr<vp8_tile_decoder_t>> vp8;
    // The number of entries in vp8 that aren't null. It stays within most_vp8, as decode() makes
    // no decoder beyond that.
    uint64_t vp8_count = 0;
    uint64_t most_vp8 = 0;
    uint64_t room = UINT64_MAX;
    // By the index of the batch, not by its position in the frame. Two batches with one index
    // would use the same streams from two threads, so is_sound() refuses them.
    std::array<std::unique_ptr<streams_t>, max_batches> streams;

    // One batch and what comes of it. A single thread works on a job, so its lists need no lock.
    struct job_t {
        const peer::batch_t* batch;
        std::vector<new_samples_t> luma;
        std::vector<new_samples_t> chroma;
        // Our own coder gives spare_id to all samples that nobody needs again. The last ones hold: converting
        // the others would take most of the time when a page is scrolled.
        const peer::tile_t* last_spare_luma = nullptr;
        // These point into the batch's own list of tiles and are compared by address, so that list
        // must stay in place while the job runs.
        const peer::tile_t* last_spare_chroma = nullptr;
    };
    // Shared by all jobs of a frame. They draw into `next` without a lock, which works because no
    // tile occurs twice in a sound frame.
    struct target_t {
        const surface_t& previous;
        surface_t& next;
        bool is_lenient;
    };

    bool is_sound(std::span<const ref_ptr<peer::batch_t>> batches) const;
    bool decode(job_t& job, target_t& target);
    bool decode_tile(const peer::tile_t& tile, job_t& job, streams_t& from, target_t& target);
};

picture_decoder_t::picture_decoder_t(worker_pool_t* pool) : state_(new state_t(pool)) {
    reset();
}

// The members would be freed without this, but reset() also hands the memory of the samples back
// through return_freed_memory().
picture_decoder_t::~picture_decoder_t() {
    reset();
}

void picture_decoder_t::reset() {
    // Size and room are passed back in, so a reset keeps both.
    restart(state_->size, state_->room);
    forget_samples(); // last: then the memory of the streams is given back, too
}

void picture_decoder_t::forget_samples() {
    // Asked before clear(), which sets the count to 0.
    const bool has_known = state_->luma.memory() > 0;
    state_->luma.clear();
    state_->chroma.clear();
    if (has_known) // up to 440 MB, in small pieces
        return_freed_memory();
}

// Tile memory, VP8 decoders and streams start anew, while the tables of samples stay. The next
// tile at a place must therefore bring all its blocks, move some, or name known samples.
void picture_decoder_t::restart(extent_t size, uint64_t room) {
    state_t& state = *state_;
    state.size = size;
    state.room = room;
    // Rounded up, so that a partly covered tile at the edge counts: a width of tile_size + 1 gives
    // 2 columns, a width of 0 none.
    state.columns = static_cast<uint32_t>(size.width + tile_size - 1) / tile_size;
    state.rows = static_cast<uint32_t>(size.height + tile_size - 1) / tile_size;
    state.tiles.assign(size_t{state.columns} * state.rows, {});
    // Cleared first, as resize() alone would keep the decoders of the former picture at the front.
    state.vp8.clear();
    state.vp8.resize(state.tiles.size());
    state.vp8_count = 0;
    const uint64_t samples = state.tiles.size() * (memory_of_samples(luma_shape.size()) +
                                                   memory_of_samples(chroma_size(subsampling_t::yuv420)));
    // One set of 4:2:0 samples for each tile is set aside, and VP8 gets the rest: 1,000,000 bytes
    // left over allow 6 decoders. The min keeps the subtraction from wrapping, so a room smaller
    // than the samples allows none.
    state.most_vp8 = (room - std::min(room, samples)) / vp8_decoder_memory;
    for (auto& pair : state.streams)
        pair = nullptr;
}

// Changes nothing, and may come out too high: sent samples count in full, even where they would
// replace others or have a spare id and be dropped.
uint64_t picture_decoder_t::memory_with(std::span<const ref_ptr<peer::batch_t>> batches) const {
    const state_t& state = *state_;
    // Samples of another kind make it forget everything first.
    const bool is_reset = !batches.empty() && batches.front()->mode.subsampling() != state.subsampling;
    uint64_t samples = is_reset ? 0 : state.luma.memory() + state.chroma.memory();
    uint64_t streams = is_reset ? 0 : state.vp8_count;
    for (const auto& batch : batches) {
        for (const peer::tile_t& tile : batch->tiles) {
            const size_t place = size_t{tile.row} * state.columns + tile.column;
            if (tile.flags & peer::tile_t::is_vp8) {
                // Adds 1 for a tile that would need a new decoder, else 0. These batches haven't
                // been through is_sound(), so the range of the place is tested before it is used
                // as an index.
                streams += is_reset || place >= state.vp8.size() || !state.vp8[place];
                continue;
            }
            if (!(tile.flags & peer::tile_t::luma_is_known))
                samples += memory_of_samples(luma_shape.size());
            if (!(tile.flags & peer::tile_t::chroma_is_known))
                samples += memory_of_samples(chroma_size(batch->mode.subsampling()));
        }
    }
    // The same limit as in decode(): tiles beyond it get no decoder and so take no memory.
    return samples + std::min(streams, state.most_vp8) * vp8_decoder_memory;
}

// Whether the batches belong together, and all that they speak of lies in the picture. After this they can be
// decoded side by side.
bool picture_decoder_t::state_t::is_sound(std::span<const ref_ptr<peer::batch_t>> batches) const {
    uint32_t indices = 0;
    std::vector<bool> seen(tiles.size());
    for (const auto& batch : batches) {
        // The range test must come first, as the index is then used as a shift: index 3 has the
        // bit 8 in `indices`.
        if (batch->index >= max_batches || indices & 1u << batch->index || !batch->mode.is_valid() ||
            batch->mode.subsampling() != batches.front()->mode.subsampling())
            return false;
        indices |= 1u << batch->index;
        // decode_tile() subtracts these from the corners of blocks, so they are held to the
        // largest picture's side in each direction.
        for (const point_t displacement : batch->displacements) {
            if (!rect_t(-max_picture_side, -max_picture_side, max_picture_side, max_picture_side)
                     .contains_point(displacement))
                return false;
        }
        for (const peer::tile_t& tile : batch->tiles) {
            const size_t place = size_t{tile.row} * columns + tile.column;
            // In a moved block the `changed` bit picks the displacement. With moved = 0b0011 and
            // changed = 0b0010, block 0 takes the first and block 1 the second, so two are needed;
            // without such an overlap one is enough.
            const size_t displacements = (tile.moved & tile.changed) ? 2 : tile.moved ? 1 : 0;
            // Column and row are tested before seen[place] is read. A column that is too large
            // could otherwise fall on a tile of the next row.
            if (tile.column >= columns || tile.row >= rows || seen[place] ||
                displacements > batch->displacements.size())
                return false;
            seen[place] = true;
        }
    }
    return true;
}

bool picture_decoder_t::decode(std::span<const ref_ptr<peer::batch_t>> batches, const surface_t& previous,
                               surface_t& target, block_map_t& drawn, bool is_lenient) {
    state_t& state = *state_;
    // A frame refused here has changed neither the state nor the target.
    if (batches.empty() || !state.is_sound(batches))
        return false;
    if (state.subsampling != batches.front()->mode.subsampling()) {
        // Chroma of the other subsampling has another size, so nothing kept may serve as a base or
        // be drawn any more.
        state.subsampling = batches.front()->mode.subsampling();
        reset();
    }

    std::vector<state_t::job_t> jobs(batches.size());
    for (size_t i = 0; i < jobs.size(); ++i) {
        jobs[i].batch = batches[i].get();
        for (const peer::tile_t& tile : batches[i]->tiles) {
            // Later tiles overwrite this, so the last spare one of the batch remains. It has to be
            // known before the job starts, as decode_tile() can't look ahead.
            if (!(tile.flags & peer::tile_t::luma_is_known) && tile.luma_id == spare_id)
                jobs[i].last_spare_luma = &tile;
            if (!(tile.flags & peer::tile_t::chroma_is_known) && tile.chroma_id == spare_id)
                jobs[i].last_spare_chroma = &tile;
            auto& vp8 = state.vp8[size_t{tile.row} * state.columns + tile.column];
            // Done here and not in the jobs, since vp8_count is a plain number that they would all
            // have to change.
            if (tile.flags & peer::tile_t::is_vp8 && !vp8 && state.vp8_count < state.most_vp8) {
                vp8 = std::make_unique<vp8_tile_decoder_t>();
                ++state.vp8_count;
            }
            const uint16_t blocks = tile.moved | tile.changed;
            for (uint32_t block = 0; block < 16; ++block) {
                // A tile has 4 by 4 blocks: block 6 of tile column 2 is at x = 2 * 4 + 2 = 10, in
                // the tile's second row. Tiles at the edge can reach beyond the map, hence the
                // test. Blocks are marked before decoding, so those of a tile that fails are
                // marked, too.
                const uint32_t x = tile.column * 4u + block % 4;
                const uint32_t y = tile.row * 4u + block / 4;
                if (blocks & 1u << block && x < drawn.columns() && y < drawn.rows())
                    drawn.row(y)[x] = 1;
            }
        }
    }
    // Several jobs may write it, but they just set it to false, so their order doesn't matter.
    std::atomic<bool> is_right = true;
    state_t::target_t drawing{previous, target, is_lenient};
    // All jobs must have ended when this returns: they hold references to locals, and the tables
    // are changed next.
    parallel_loop(state.pool, static_cast<uint32_t>(jobs.size()), [&](uint32_t index) {
        if (!state.decode(jobs[index], drawing))
            is_right = false;
    });
    if (!is_right && !is_lenient)
        return false;

    // The jobs read the tables without a lock, so these change only now. A tile can thus refer to
    // samples of earlier frames, not to those of its own. Where an id comes twice, the later one
    // stays.
    for (state_t::job_t& job : jobs) {
        for (new_samples_t& known : job.luma)
            state.luma.set(known.id, std::move(known.samples));
        for (new_samples_t& known : job.chroma)
            state.chroma.set(known.id, std::move(known.samples));
    }
    return true;
}

bool picture_decoder_t::state_t::decode(job_t& job, target_t& target) {
    const peer::batch_t& batch = *job.batch;
    // No other job has this index, so the pair can be made here without a lock.
    auto& pair = streams[batch.index];
    if (!pair)
        pair = std::make_unique<streams_t>();
    pair->luma.add(batch.luma);
    pair->chroma.add(batch.chroma);

    byte_reader_be_t vp8_frames(batch.vp8);
    std::array<uint8_t, luma_shape.size()> luma_samples;
    std::array<uint8_t, chroma_size(subsampling_t::yuv420)> chroma_samples;
    bool is_right = true;
    for (const peer::tile_t& tile : batch.tiles) {
        if (!(tile.flags & peer::tile_t::is_vp8)) {
            // With &= the tile is decoded even if an earlier one was wrong. In lenient drawing
            // this keeps the streams in step.
            is_right &= decode_tile(tile, job, *pair, target);
        } else {
            const size_t place = size_t{tile.row} * columns + tile.column;
            // Read before it is known whether there is a decoder; otherwise the next VP8 tile
            // would get this one's frame.
            const auto frame = vp8_frames.read_counted();
            // The tile no longer shows known samples, so a later tile can't build on the ids that
            // were here.
            tiles[place] = {};
            if (frame.empty()) { // the encoder had none: the tile stays as it is
                is_right &= !vp8_frames.failed();
                continue;
            }
            if (!vp8[place]) // there was no room for it
                continue;
            // Samples are drawn only after success, so a frame that fails leaves the pixels alone.
            // The mask 0xFFFF stands for all 16 blocks.
            if (vp8[place]->decode(frame, luma_samples.data(), chroma_samples.data()))
                planes_to_pixels(luma_samples.data(),
                                 chroma_samples.data(),
                                 pixel_mode_t(9),
                                 0xFFFF,
                                 target.next,
                                 tile.column,
                                 tile.row);
            else
                is_right = false;
        }
        if (!is_right && !target.is_lenient)
            return false;
    }
    // Two statements, since end_batch() also empties the input: within one && expression the
    // chroma stream could be left out.
    const bool luma_is_used_up = pair->luma.end_batch();
    const bool chroma_is_used_up = pair->chroma.end_batch();
    return is_right && luma_is_used_up && chroma_is_used_up;
}

bool picture_decoder_t::state_t::decode_tile(const peer::tile_t& tile, job_t& job, streams_t& from,
                                             target_t& target) {
    tile_memory_t& memory = tiles[size_t{tile.row} * columns + tile.column];
    const peer::batch_t& batch = *job.batch;
    // One bit for each block whose samples are in the streams. At 0xFFFF the whole tile is sent
    // and no base is needed.
    const uint16_t carried = tile.carried();
    // What isn't sent of a tile is as it was; where blocks have moved, all of it is found in the end.
    const bool needs_base = tile.moved == 0 && carried != 0xFFFF;
    bool is_right = true;

    // The samples that the other end means by `id`: known ones, or what it sends on top of the old ones.
    const auto take = [&](const known_samples_t& known,
                          bool is_known,
                          uint16_t id,
                          uint16_t old_id,
                          uint8_t bits,
                          uint32_t byte_count,
                          auto&& read) -> samples_ptr_t {
        // Nothing is read from the stream for known samples. An id that isn't in the table gives
        // null, and the tile then fails as a whole.
        if (is_known) {
            samples_ptr_t samples = known.find(id);
            is_right &= samples != nullptr;
            return samples;
        }
        // A missing base is an error, but the samples are still made, from zeros, and read, so
        // that the stream goes on to the next tile's data.
        const samples_ptr_t base = needs_base && memory.is_known ? known.find(old_id) : nullptr;
        is_right &= !needs_base || base;
        // Always a new object: the base may be shared with the table and with other tiles, so it
        // is copied and not changed.
        const auto samples = std::make_shared<samples_t>();
        samples->bits = bits;
        if (base)
            samples->bytes = base->bytes;
        else
            samples->bytes.resize(byte_count);
        if (carried && !read(samples->bytes.data())) {
            is_right = false;
            return nullptr;
        }
        // The lambda serves luma and chroma, and the address of the table tells which it is. The
        // cut works on two-byte samples, which only 4:4:4 chroma has here.
        if (&known == &chroma && subsampling == subsampling_t::yuv444)
            cut_samples(samples->bytes.data(), bits);
        return samples;
    };
    const bool luma_is_known = tile.flags & peer::tile_t::luma_is_known;
    const bool chroma_is_known = tile.flags & peer::tile_t::chroma_is_known;
    const plane_shape_t shape = chroma_shape(subsampling);
    samples_ptr_t new_luma = take(luma,
                                  luma_is_known,
                                  tile.luma_id,
                                  memory.luma_id,
                                  batch.mode.ybits(),
                                  luma_shape.size(),
                                  [&](uint8_t* plane) { return from.luma.read(luma_shape, carried, plane); });
    samples_ptr_t new_chroma = take(chroma,
                                    chroma_is_known,
                                    tile.chroma_id,
                                    memory.chroma_id,
                                    batch.mode.cbits(),
                                    chroma_size(subsampling),
                                    [&](uint8_t* planes) {
                                        // The two chroma planes follow each other, in the stream
                                        // as in memory, each with the same blocks.
                                        return from.chroma.read(shape, carried, planes) &&
                                               from.chroma.read(shape, carried, planes + shape.size());
                                    });
    // Set after both calls of take(), which still need the old ids, and also when the tile fails.
    memory = {true, tile.luma_id, tile.chroma_id};
    // Nothing has been drawn so far, so the tile's pixels stay as they were.
    if (!new_luma || !new_chroma)
        return false;

    for (uint32_t block = 0; block < 16; ++block) {
        if (!(tile.moved & 1u << block))
            continue;
        const point_t corner(static_cast<int32_t>(tile.column * 4u + block % 4) * block_size,
                             static_cast<int32_t>(tile.row * 4u + block / 4) * block_size);
        const point_t displacement = batch.displacements[tile.changed >> block & 1];
        // Copied from `previous`, as this job or another may already have drawn over the source in
        // `next`.
        target.next.copy_rect(
            target.previous, rect_t(corner - displacement, {block_size, block_size}), corner);
    }
    const pixel_mode_t mode(subsampling, new_luma->bits, new_chroma->bits);
    planes_to_pixels(
        new_luma->bytes.data(), new_chroma->bytes.data(), mode, carried, target.next, tile.column, tile.row);

    const bool keeps_luma = !luma_is_known && (tile.luma_id != spare_id || job.last_spare_luma == &tile);
    const bool keeps_chroma =
        !chroma_is_known && (tile.chroma_id != spare_id || job.last_spare_chroma == &tile);
    // Where blocks have moved, the picture tells the samples.
    if (tile.moved && (keeps_luma || keeps_chroma)) {
        // The samples are const, so copies are filled; these have the right size and precision
        // already. This must follow the drawing above, as it reads the finished tile.
        const auto luma_samples = std::make_shared<samples_t>(*new_luma);
        const auto chroma_samples = std::make_shared<samples_t>(*new_chroma);
        pixels_to_planes(target.next,
                         tile.column,
                         tile.row,
                         mode,
                         luma_samples->bytes.data(),
                         chroma_samples->bytes.data());
        new_luma = luma_samples;
        new_chroma = chroma_samples;
    }
    if (keeps_luma)
        job.luma.push_back({tile.luma_id, std::move(new_luma)});
    if (keeps_chroma)
        job.chroma.push_back({tile.chroma_id, std::move(new_chroma)});
    // False at this point means that a base was missing: the tile was drawn all the same, over
    // zeros.
    return is_right;
}

} // namespace app
