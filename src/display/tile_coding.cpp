/*
 * Turns batches into bytes and back, and tiles of pixels into planes of samples and back. The
 * field functions serve both directions: a writer derives the header from the tile, a reader fills
 * the tile from the header, so the order of the calls is the wire format. pixels_to_planes() makes
 * the samples of a tile and take_blocks() packs the masked blocks of a plane; put_blocks() lays
 * such bytes back into a plane and planes_to_pixels() draws the masked blocks. Packing and
 * unpacking share one walk over the plane, which keeps their order the same.
 */
#include "display/tile_coding.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "display/pixel_kernels.h"

namespace peer {

namespace {

// The header byte of a tile on the wire: what kind of masks follow, the flags, and whether it lies right of
// the tile before.
constexpr uint8_t kind_bits = 7;
constexpr uint32_t flags_shift = 3;
constexpr uint8_t follows_bit = 64;

// What a kind stands for. A mask that is sent overwrites the constant in the reader's tile, and
// the other keeps it. Kinds 1, 3 and 4 thus need no bytes beyond the header, 0 and 5 need two, and
// 2 needs four. The index in the table is the code on the wire, so reordering the entries changes
// the format.
struct mask_kind_t {
    bool sends_moved;
    bool sends_changed;
    uint16_t moved;
    uint16_t changed;
};
constexpr std::array<mask_kind_t, 6> mask_kinds = {{{false, true, 0, 0},
                                                    {false, false, 0, 0xFFFF},
                                                    {true, true, 0, 0},
                                                    {false, false, 0xFFFF, 0},
                                                    {false, false, 0xFFFF, 0xFFFF},
                                                    {false, true, 0xFFFF, 0}}};

// The choice must agree with mask_kinds: a mask that isn't sent has to equal its constant there.
// For example, moved 0xFFFF with changed 0x0020 gives 5, which sends changed alone, while moved
// 0x0003 gives 2 whatever changed is.
uint8_t mask_kind_of(const tile_t& tile) {
    if (tile.moved == 0)
        return tile.changed == 0xFFFF ? 1 : 0;
    if (tile.moved == 0xFFFF)
        return tile.changed == 0 ? 3 : tile.changed == 0xFFFF ? 4 : 5;
    return 2;
}

void mode_fields(record_io_t& io, app::pixel_mode_t& mode) {
    auto subsampling = mode.subsampling();
    uint8_t ybits = mode.ybits();
    uint8_t cbits = mode.cbits();
    constexpr auto short_form = app::subsampling_t::yuv420;
    // A first byte of 0 announces the long form. So 4:2:0 with luma bits above 0 takes two bytes,
    // and other modes take five: the 0 and the four that follow.
    uint8_t first = subsampling == short_form ? ybits : 0;
    io.u8(first);
    if (first != 0) {
        io.u8(cbits);
        ybits = first;
        subsampling = short_form;
    } else {
        uint8_t revision = 1; // which nobody looks at
        auto code = static_cast<uint8_t>(subsampling);
        io.u8(revision, code, ybits, cbits);
        subsampling = static_cast<app::subsampling_t>(code);
    }
    if (io.reader())
        mode = app::pixel_mode_t(subsampling, ybits, cbits);
}

void tile_fields(record_io_t& io, tile_t& tile, const tile_t& last) {
    // The sum is cut to 16 bits, so the column UINT16_MAX with which a batch starts is followed by
    // 0, and a first tile at column 0, row 0 needs no position.
    const auto next_column = static_cast<uint16_t>(last.column + 1);
    const bool is_next = tile.column == next_column && tile.row == last.row;
    // A tile right of the last one, with luma_is_known, nothing moved and everything changed, gets
    // 64 | 2 << 3 | 1 = 81.
    auto header = static_cast<uint8_t>((is_next ? follows_bit : 0) | tile.flags << flags_shift |
                                       (tile.has_masks() ? mask_kind_of(tile) : 0));
    io.u8(header);
    if (io.reader()) {
        // The flags must be in place before has_masks() is asked below, as they decide which
        // fields follow. Column and row are a first assumption, overwritten when follows_bit is
        // missing.
        tile.flags = header >> flags_shift & 7;
        tile.column = next_column;
        tile.row = last.row;
    }
    if (!(header & follows_bit))
        io.u16(tile.column, tile.row);
    if (tile.has_masks()) {
        const size_t kind = header & kind_bits;
        // Three bits can also hold 6 and 7, which the table lacks. A writer's kind comes from
        // mask_kind_of() and is 5 at most, so this branch is taken with a reader alone.
        if (kind >= mask_kinds.size())
            return io.reader()->fail();
        if (io.reader()) {
            tile.moved = mask_kinds[kind].moved;
            tile.changed = mask_kinds[kind].changed;
        }
        if (mask_kinds[kind].sends_moved)
            io.u16(tile.moved);
        if (mask_kinds[kind].sends_changed)
            io.u16(tile.changed);
    }
    // The numbers travel even for samples that the other end knows, since they tell which ones are
    // meant.
    if (!(tile.flags & tile_t::is_vp8))
        io.u16(tile.luma_id, tile.chroma_id);
}

} // namespace

void batch_t::fields(record_io_t& io) {
    auto tile_count = static_cast<uint32_t>(tiles.size());
    auto displacement_count = static_cast<uint8_t>(displacements.size());
    io.u8(number, count, monitor).u32(tile_count).u8(index);
    mode_fields(io, mode);
    io.u8(displacement_count);
    if (io.reader()) {
        constexpr uint32_t most_tiles = 65536; // many more than the largest picture has
        // The counts are checked before the vectors grow. A tile takes at least its header byte,
        // so a count beyond the bytes that are left can't be true.
        if (displacement_count > 2 || tile_count > most_tiles || !io.reader()->can_hold(tile_count, 1))
            return io.reader()->fail();
        displacements.resize(displacement_count);
        tiles.resize(tile_count);
    }
    for (app::point_t& displacement : displacements)
        io.u32(displacement.x, displacement.y);

    tile_t last;
    last.column = UINT16_MAX; // so that the first column follows it
    for (tile_t& tile : tiles) {
        tile_fields(io, tile, last);
        if (io.reader() && io.reader()->failed())
            return;
        last = tile;
    }
    io.blob(luma, chroma, vp8);
}

} // namespace peer

namespace app {

namespace {

// Calls copy(offset in the plane, bytes) for each piece of the blocks, in the order in which they travel.
template <class Copy>
void for_each_piece(plane_shape_t shape, uint16_t blocks, Copy copy) {
    // For luma a piece is 16 bytes and a block has 16 rows. With blocks = 1 << 5, block row 1 has
    // in_row = 2, so the first piece is at 16 * 64 + 16 = 1040 and 15 more follow, 64 bytes apart.
    // At 4:2:0 a chroma block is 8 rows of 8 bytes.
    const uint32_t piece = shape.row_bytes / 4;
    const uint32_t rows = shape.rows / 4;
    for (uint32_t block_row = 0; block_row < 4; ++block_row) {
        const uint32_t in_row = blocks >> (4 * block_row) & 15u;
        if (in_row == 0)
            continue;
        for (uint32_t y = block_row * rows; y < (block_row + 1) * rows; ++y) {
            for (uint32_t x = 0; x < 4; ++x) {
                if (in_row & 1u << x)
                    copy(y * shape.row_bytes + x * piece, piece);
            }
        }
    }
}

constexpr uint32_t tile_side = tile_size;
constexpr uint32_t tile_groups = tile_side / 4; // of pixels, as the kernels count them

struct tile_pixels_t { // a tile of its own, for those at the picture's edge
    alignas(64) std::array<uint8_t, tile_side * tile_side * 4> bytes;
};

// Chroma samples at 4:2:0 travel in a byte, and the kernels have them in two.
using wide_row_t = std::array<uint16_t, tile_side / 2>;

} // namespace

// The output needs room for a sixteenth of the plane per set bit, 256 bytes for a luma block. An
// empty mask writes nothing and returns 0.
uint32_t take_blocks(const uint8_t* plane, plane_shape_t shape, uint16_t blocks, uint8_t* out) {
    uint8_t* to = out;
    for_each_piece(shape, blocks, [&](uint32_t offset, uint32_t bytes) {
        std::memcpy(to, plane + offset, bytes);
        to += bytes;
    });
    return static_cast<uint32_t>(to - out);
}

// Expects as many bytes as take_blocks() returns for the same shape and mask. Blocks outside the
// mask keep their samples, so changes can be laid over an older tile.
void put_blocks(const uint8_t* from, plane_shape_t shape, uint16_t blocks, uint8_t* plane) {
    for_each_piece(shape, blocks, [&](uint32_t offset, uint32_t bytes) {
        std::memcpy(plane + offset, from, bytes);
        from += bytes;
    });
}

// The tile must begin within the picture, so that there is at least one pixel in each direction to
// repeat at the edge.
void pixels_to_planes(const surface_t& picture, uint32_t column, uint32_t row, const pixel_mode_t& mode,
                      uint8_t* luma, uint8_t* chroma) {
    const auto left = static_cast<int32_t>(column * tile_side);
    const auto top = static_cast<int32_t>(row * tile_side);
    const uint32_t pixel_bytes = bytes_per_pixel(picture.format());
    const uint8_t* pixels = picture.pixel(left, top);
    int64_t stride = picture.stride();

    tile_pixels_t whole;
    const int32_t width = std::min(tile_size, picture.width() - left);
    const int32_t height = std::min(tile_size, picture.height() - top);
    if (width < tile_size || height < tile_size) {
        const uint32_t row_bytes = tile_side * pixel_bytes;
        const uint32_t used = static_cast<uint32_t>(width) * pixel_bytes;
        for (int32_t y = 0; y < tile_size; ++y) {
            uint8_t* const to = whole.bytes.data() + static_cast<uint32_t>(y) * row_bytes;
            // Rows below the picture take its last row again: with 20 rows left, rows 20 to 63 are
            // copies of row 19.
            std::memcpy(to, picture.pixel(left, top + std::min(y, height - 1)), used);
            // Each byte comes from the pixel just before, which may itself have been filled in, so
            // the last real pixel spreads to the end of the row.
            for (uint32_t x = used; x < row_bytes; ++x)
                to[x] = to[x - pixel_bytes];
        }
        pixels = whole.bytes.data();
        stride = row_bytes;
    }

    const plane_shape_t shape = chroma_shape(mode.subsampling());
    uint8_t* const cg = chroma;
    // Co follows Cg directly: 8192 bytes on at 4:4:4, 1024 at 4:2:0.
    uint8_t* const co = chroma + shape.size();
    if (mode.subsampling() == subsampling_t::yuv444) {
        const auto convert = pixel_kernels.to_ycocg444[picture.format()];
        for (uint32_t y = 0; y < tile_side; ++y)
            convert(pixels + y * stride,
                    luma + y * tile_side,
                    reinterpret_cast<uint16_t*>(cg + y * shape.row_bytes),
                    reinterpret_cast<uint16_t*>(co + y * shape.row_bytes),
                    mode.luma_shift(),
                    mode.chroma_shift(),
                    tile_groups);
        return;
    }
    const auto convert = pixel_kernels.to_ycocg420[picture.format()];
    wide_row_t wide_cg;
    wide_row_t wide_co;
    // Two rows of pixels share one row of 32 samples for each chroma plane, hence the step of 2
    // and the chroma row y / 2.
    for (uint32_t y = 0; y < tile_side; y += 2) {
        convert(pixels + y * stride,
                pixels + (y + 1) * stride,
                luma + y * tile_side,
                luma + (y + 1) * tile_side,
                wide_cg.data(),
                wide_co.data(),
                mode.luma_shift(),
                mode.chroma_shift(),
                tile_groups);
        const uint32_t offset = y / 2 * shape.row_bytes;
        for (uint32_t x = 0; x < shape.row_bytes; ++x) {
            cg[offset + x] = static_cast<uint8_t>(wide_cg[x]);
            co[offset + x] = static_cast<uint8_t>(wide_co[x]);
        }
    }
}

// Draws the masked blocks and leaves other pixels alone. The tile may reach beyond the picture,
// but nothing is written there.
void planes_to_pixels(const uint8_t* luma, const uint8_t* chroma, const pixel_mode_t& mode, uint16_t blocks,
                      surface_t& picture, uint32_t column, uint32_t row) {
    const auto left = static_cast<int32_t>(column * tile_side);
    const auto top = static_cast<int32_t>(row * tile_side);
    const uint32_t pixel_bytes = bytes_per_pixel(picture.format());
    const int32_t width = std::min(tile_size, picture.width() - left);
    const int32_t height = std::min(tile_size, picture.height() - top);
    const bool is_444 = mode.subsampling() == subsampling_t::yuv444;
    const plane_shape_t shape = chroma_shape(mode.subsampling());
    const uint8_t* const cg = chroma;
    const uint8_t* const co = chroma + shape.size();
    const auto from_444 = pixel_kernels.from_ycocg444[picture.format()];
    const auto from_420 = pixel_kernels.from_ycocg420[picture.format()];
    const sample_expansion_t luma_expansion = mode.luma_expansion();
    const sample_expansion_t chroma_expansion = mode.chroma_expansion();

    // Two rows of pixels from column x on, which are converted aside where the picture ends within them.
    alignas(64) std::array<uint8_t, tile_side * 4> aside[2];
    const auto convert = [&](int32_t y, int32_t x, int32_t count) {
        const int32_t visible = std::min(count, width - x);
        const bool is_cut = visible < count;
        // The kernels write whole groups of four pixels and two rows at once. A run cut at the
        // right edge goes aside in both rows; at an odd height, the row below the last one goes
        // aside too and is dropped.
        uint8_t* const rows[2] = {is_cut ? aside[0].data() : picture.pixel(left + x, top + y),
                                  is_cut || y + 1 >= height ? aside[1].data()
                                                            : picture.pixel(left + x, top + y + 1)};
        const auto groups = static_cast<uint32_t>(count) / 4;
        const auto sample = static_cast<uint32_t>(y) * tile_side + static_cast<uint32_t>(x);
        if (is_444) {
            for (uint32_t i = 0; i < 2; ++i) {
                // Samples at 4:4:4 take two bytes, so the byte offset is twice the index that luma
                // uses.
                const uint32_t offset = 2 * (sample + i * tile_side);
                from_444(luma + sample + i * tile_side,
                         reinterpret_cast<const uint16_t*>(cg + offset),
                         reinterpret_cast<const uint16_t*>(co + offset),
                         rows[i],
                         luma_expansion,
                         chroma_expansion,
                         groups);
            }
        } else {
            wide_row_t wide_cg;
            wide_row_t wide_co;
            // Runs start at multiples of 16 and y is even, so both halves are exact: y = 18, x =
            // 16 gives 9 * 32 + 8 = 296.
            const auto offset = static_cast<uint32_t>(y / 2) * shape.row_bytes + static_cast<uint32_t>(x / 2);
            std::copy_n(cg + offset, count / 2, wide_cg.data());
            std::copy_n(co + offset, count / 2, wide_co.data());
            from_420(luma + sample,
                     luma + sample + tile_side,
                     wide_cg.data(),
                     wide_co.data(),
                     rows[0],
                     rows[1],
                     luma_expansion,
                     chroma_expansion,
                     groups);
        }
        // Copies back just what is visible: with 50 pixels left and a run of 64, 50 of each row.
        // Rows beyond the height are skipped.
        for (int32_t i = 0; is_cut && i < 2 && y + i < height; ++i)
            std::memcpy(picture.pixel(left + x, top + y + i),
                        aside[i].data(),
                        static_cast<uint32_t>(visible) * pixel_bytes);
    };

    for (int32_t block_row = 0; block_row < 4; ++block_row) {
        const uint32_t in_row = blocks >> (4 * block_row) & 15u;
        // A block row that starts below the picture gets an end at or before its start, so the
        // loop over y doesn't run.
        const int32_t end = std::min((block_row + 1) * block_size, height);
        for (int32_t x = 0; x < 4;) {
            // Neighbouring blocks are converted in one go. For in_row = 0b1011 the first run is 2
            // blocks at x = 0, and the next is 1 block at x = 3.
            const int32_t run = std::countr_one(in_row >> x);
            if (run > 0 && x * block_size < width) {
                for (int32_t y = block_row * block_size; y < end; y += 2)
                    convert(y, x * block_size, run * block_size);
            }
            // The bit after a run is known to be 0 or past the fourth block, so it is skipped as
            // well. This also moves on when the run is empty.
            x += run + 1;
        }
    }
}

} // namespace app
