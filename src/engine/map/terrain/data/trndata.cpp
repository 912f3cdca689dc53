/*
 * Converts terrain between TrnData and two binary forms. The downloaded form is compact, with
 * packed parameters and compressed heights; TrnDataWrite produces it and TrnDataBloat expands it
 * into the prepared form, which also contains the vertex light and is what TrnDataRead loads. Both
 * start with the same magic number and version, so the caller must know which one it has. Sections
 * are read strictly in file order, and grids are stored chunk by chunk, row after row. After a
 * grid has been filled, its last row and column must be completed separately.
 */
#include "engine/map/terrain/data/trndata.h"
#include "engine/map/terrain/data/trnheight.h"
#include "engine/map/terrain/terrain.h"
#include <cmath>

constexpr u32 MAGIC = 0x87821134;
constexpr u32 VERSION = 17;
constexpr u32 BYTE_GRID_CHUNK_BYTES = TRN_CHUNK_VERTICES;  // of a grid with one byte per vertex

namespace {
// The readers expect each tag at a certain place, so the two that share a value are told apart by
// their position.
enum Tag : u32 {  // in file order; TAG_VARIANTS and TAG_SHINE are both 3
    TAG_PARAMETERS = 0,
    TAG_HEIGHTS = 1,
    TAG_TILE_TYPES = 2,
    TAG_PRIORITIES = 4,
    TAG_KINDS = 5,
    TAG_VARIANTS = 3,
    TAG_LIGHT = 9,  // only in the prepared form
    TAG_SHADOWS = 7,
    TAG_SHINE = 3,  // optional
};
}  // namespace

constexpr f32 MAX_HEIGHT = 0x1FFFFF;
constexpr f32 MAX_SUN_ANGLE = 1.5707964f;
constexpr f32 MAX_LIGHT_FACTOR = 2;
constexpr f32 MIN_LIGHT_FACTOR = 0.01f;  // 0 would make the terrain black
constexpr f32 MAX_VIEW_DISTANCE = 1000 * MAP_CHUNK_SIZE;
constexpr u32 VARIANT_ROW_BYTES = MAP_CHUNK_TILES / TRN_VARIANTS_PER_BYTE;

// Parameters of the downloaded form, packed into a u32 and five bytes.
constexpr u32 PACKED_TAG = 2 << 6;  // constant
constexpr u32 PACKED_TAG_MASK = 3 << 6;
// 254 steps give 1.5708, which is MAX_SUN_ANGLE. The byte value 255 would exceed it and is
// rejected when read.
constexpr f64 SUN_ANGLE_STEP = 282.74334716796875 / 45720;
constexpr u32 LIST_WIDTH_BITS = 3;  // width of the field with a list's value width

// Variants are kept in rows across the whole map, several to a byte, unlike the grids, which are
// divided into chunks.
void TrnData::Create(Coord2u tiles) {
    dims = tiles;
    heights.Create(tiles);
    tileTypes.Create(tiles);
    light.Create(tiles);
    variants.SetCountZero(tiles.x / TRN_VARIANTS_PER_BYTE * tiles.y);
}

// The sides are compared exactly, so the terrain must cover the map's area without any remainder.
static bool IsValidSize(u32 tiles, f32 side) {
    return tiles && tiles <= TRN_MAX_SIDE && tiles % MAP_CHUNK_TILES == 0 &&
           static_cast<f32>(tiles) * MAP_TILE_SIZE == side;
}
static bool AreValidDims(Coord2u dims, const Rect2f & mapRect) {
    return IsValidSize(dims.x, mapRect.x1 - mapRect.x0) && IsValidSize(dims.y, mapRect.y1 - mapRect.y0);
}

template <class F>
static void ForEachChunk(const TrnData & terrain, const F & visit) {
    // x changes fastest. Shadows are numbered in this order, and loops that compute a chunk's
    // position from i % chunks.x and i / chunks.x must agree with it.
    const Coord2u chunks = terrain.Chunks();
    for (u32 y = 0; y < chunks.y; ++y)
        for (u32 x = 0; x < chunks.x; ++x) visit(x, y);
}

// --- Prepared form ----------------------------------------------------------------------------------

namespace {
bool ReadParameters(MsReader data, const Rect2f & mapRect, TrnData * terrain) {
    Coord2u dims;
    dims.x = data.Get<u32>();
    dims.y = data.Get<u32>();
    // Checked before anything is allocated, as other sizes are derived from these dimensions.
    if (!AreValidDims(dims, mapRect)) return false;
    terrain->viewDistance = data.GetFloat(0, MAX_VIEW_DISTANCE);
    terrain->sunAngle = data.GetFloat(0, MAX_SUN_ANGLE);
    terrain->shadowColor = data.Get<u16>();
    // The lower limit is applied here and not in the file, so a stored 0 is accepted and raised.
    terrain->ambient = std::max(MIN_LIGHT_FACTOR, data.GetFloat(0, MAX_LIGHT_FACTOR));
    terrain->diffuse = std::max(MIN_LIGHT_FACTOR, data.GetFloat(0, MAX_LIGHT_FACTOR));
    terrain->dims = dims;
    return data.IsGood();
}

template <class T>
bool ReadGrid(MsReader data, const TrnData & terrain, TrnGrid<T> * grid) {
    // One check for the whole grid ensures that no read in the loop comes up short. The product is
    // computed in 64 bits so that it cannot overflow. The grid must have been created with the
    // terrain's dimensions before.
    if (data.RemainingBytes() < u64{terrain.dims.x} * terrain.dims.y * sizeof(T)) return false;
    ForEachChunk(terrain, [&](u32 x, u32 y) {
        MemCopy(grid->ChunkValues(x, y), data.ReadBytes(TRN_CHUNK_VERTICES * sizeof(T)),
                TRN_CHUNK_VERTICES * sizeof(T));
    });
    grid->FillLastRowAndColumn();
    return true;
}

// Each chunk has a byte count, that many compressed bytes, and a mask. Takes the reader by
// pointer, because TrnDataBloat finds the end of the section by how far this has read.
bool ReadShadows(MsReader * data, TrnData * terrain) {
    terrain->shadows.Clear();
    ForEachChunk(*terrain, [&](u32, u32) {
        const u32 bytes = data->Get<u32>();
        const u8 * compressed = data->ReadBytes(bytes);
        const auto mask = data->Get<TrnShadowMask>();
        // After a failed read the pointer may not be usable, so nothing more is added; the loop
        // runs on without effect and the result is false.
        if (data->IsGood()) terrain->shadows.Add(bytes, compressed, mask);
    });
    return data->IsGood();
}

TrnShine ReadShine(MsReader * data) {
    TrnShine shine;
    data->Get<u8>();  // unused
    for (f32 * value : {&shine.normalScale, &shine.height, &shine.scale, &shine.strength})
        *value = data->GetFloat(-MAX_HEIGHT, MAX_HEIGHT);
    return shine;
}

// A NaN fails the comparison and so makes the heights invalid, as does an infinite value.
bool AreHeightsValid(const TrnGrid<f32> & heights, Coord2u chunks) {
    for (u32 chunk = 0; chunk < chunks.x * chunks.y; ++chunk) {
        const f32 * z = heights.ChunkValues(chunk % chunks.x, chunk / chunks.x);
        bool isValid = true;
        for (u32 i = 0; i < TRN_CHUNK_VERTICES; ++i) isValid &= std::abs(z[i]) <= MAX_HEIGHT;
        if (!isValid) return false;
    }
    return true;
}
// Makes sure that every tile type has an entry in the lists of priorities and kinds, which both
// have typeCount entries.
bool AreTileTypesValid(const TrnGrid<u8> & tileTypes, Coord2u chunks, u32 typeCount) {
    for (u32 chunk = 0; chunk < chunks.x * chunks.y; ++chunk) {
        const u8 * types = tileTypes.ChunkValues(chunk % chunks.x, chunk / chunks.x);
        if (*std::max_element(types, types + TRN_CHUNK_VERTICES) >= typeCount) return false;
    }
    return true;
}
}  // namespace

// Expects a new TrnData, since kinds are appended to whatever is there. On failure the terrain may
// be partly filled and must not be used.
bool TrnDataRead(const Rect2f & mapRect, MsReader data, MapProgress * progress, TrnData * terrain) {
    if (data.Get<u32>() != MAGIC || data.Get<u32>() != VERSION) return false;
    MsReader body;
    if (!MsChunkRead(&data, TAG_PARAMETERS, &body) || !ReadParameters(body, mapRect, terrain)) return false;
    const Coord2u dims = terrain->dims;
    // Prevents a small file from allocating a huge map.
    if (data.RemainingBytes() / (sizeof(f32) + 1) < u64{dims.x} * dims.y) return false;
    terrain->Create(dims);
    progress->Set(0.1f);
    if (!MsChunkRead(&data, TAG_HEIGHTS, &body) || !ReadGrid(body, *terrain, &terrain->heights)) return false;
    progress->Set(0.5f);
    if (!MsChunkRead(&data, TAG_TILE_TYPES, &body) || !ReadGrid(body, *terrain, &terrain->tileTypes))
        return false;

    if (!MsChunkRead(&data, TAG_PRIORITIES, &body)) return false;
    const u32 typeCount = body.Get<u8>();
    if (!typeCount || !body.GetArray(&terrain->priorities, typeCount)) return false;
    // The kinds must have as many entries as the priorities, because both describe the same tile
    // types.
    if (!MsChunkRead(&data, TAG_KINDS, &body) || body.Get<u8>() != typeCount) return false;
    // Masking keeps each kind within its bit width, whatever the byte contains.
    for (u32 i = 0; i < typeCount; ++i) terrain->kinds.Add(body.Get<u8>() & ((1u << TRN_KIND_BITS) - 1));
    if (!body.IsGood()) return false;

    if (!MsChunkRead(&data, TAG_VARIANTS, &body) || body.RemainingBytes() < terrain->variants.Count())
        return false;
    // The file has the variants of one chunk after another, while memory has whole rows of the
    // map. Each row of a chunk is therefore copied to its own place: the row of the map times the
    // bytes per row, plus the chunk's offset within it.
    ForEachChunk(*terrain, [&](u32 x, u32 y) {
        for (u32 row = 0; row < MAP_CHUNK_TILES; ++row)
            MemCopy(
                &terrain->variants[(y * MAP_CHUNK_TILES + row) * (terrain->dims.x / TRN_VARIANTS_PER_BYTE) +
                                   x * VARIANT_ROW_BYTES],
                body.ReadBytes(VARIANT_ROW_BYTES), VARIANT_ROW_BYTES);
    });
    if (!MsChunkRead(&data, TAG_LIGHT, &body) || !ReadGrid(body, *terrain, &terrain->light)) return false;
    progress->Set(0.8f);
    if (!MsChunkRead(&data, TAG_SHADOWS, &body) || !ReadShadows(&body, terrain)) return false;

    // Without this chunk the end tag must come next, which is checked below.
    terrain->hasShine = MsChunkRead(&data, TAG_SHINE, &body);
    if (terrain->hasShine) terrain->shine = ReadShine(&body);
    // The tile types can only be checked now, as their number is stored after them.
    return (!terrain->hasShine || body.IsGood()) && MsChunkRead(&data, MS_TAG_END, &body) &&
           AreHeightsValid(terrain->heights, terrain->Chunks()) &&
           AreTileTypesValid(terrain->tileTypes, terrain->Chunks(), typeCount);
}

// --- Downloaded form --------------------------------------------------------------------------------

namespace {
void WriteFileHeader(TArray<u8> * output) {
    MsWrite(output, MAGIC);
    MsWrite(output, VERSION);
}

// Expands a list of values below 1 << TRN_KIND_BITS, stored as count, value width and packed values.
bool BloatList(MsReader * data, u32 tag, TArray<u8> * output) {
    // The count takes 8 bits and the width 3, so five values of 3 bits need 26 bits, or four bytes
    // with padding. The prepared form has the count and then a whole byte per value.
    if (!MsTagRead(data, tag)) return false;
    TrnBitReader bits(data->Data(), data->RemainingBytes());
    const u32 count = bits.Read(8), bitWidth = bits.Read(LIST_WIDTH_BITS);
    // A width of 0 is rejected, which is why WriteList stores at least one bit per value.
    if (!count || !bitWidth || bits.RemainingBits() < count * bitWidth) return false;
    TArray<u8> list;
    list.Add(static_cast<u8>(count));
    for (u32 i = 0; i < count; ++i) list.Add(static_cast<u8>(bits.Read(bitWidth)));
    MsChunkWrite(output, tag, list.Data(), list.Count());
    // The bit reader works on its own position, so the byte reader has to be moved past the list
    // here, including its padding.
    return data->ReadBytes(bits.BytesRead());
}
template <class T>
void WriteList(const TArray<T> & values, u32 tag, TArray<u8> * output) {
    // Starts at 1 so that a list of zeros still gets a width of 1. The values 0, 2 and 5 combine
    // to 7, whose highest bit is bit 2, so each is stored in 3 bits.
    u32 combinedBits = 1;
    for (const T value : values) combinedBits |= value;
    const u32 bitWidth = MathHighBitPos(combinedBits) + 1;
    // Values outside these limits could not be represented: the count has one byte and must not be
    // 0, and BloatList would reject an empty list.
    VERIFY(!values.IsEmpty() && values.Count() < 256 && bitWidth <= TRN_KIND_BITS);
    MsTagWrite(output, tag);
    TrnBitWriter bits(output);
    bits.Write(8, values.Count() & 0xFF);
    bits.Write(LIST_WIDTH_BITS, bitWidth);
    for (const T value : values) bits.Write(bitWidth, value);
    bits.Align();
}

bool BloatParameters(MsReader * data, const Rect2f & mapRect, TrnData * terrain, TArray<u8> * output) {
    if (!MsTagRead(data, TAG_PARAMETERS)) return false;
    // A byte each, from the lowest: the view distance in chunks, with a tag; the tile size; the chunks in y and x.
    const u32 packedParams = data->Get<u32>();
    const f64 sunAngle = data->Get<u8>() * SUN_ANGLE_STEP;
    if ((packedParams & PACKED_TAG_MASK) != PACKED_TAG ||
        (packedParams >> 8 & 0xFF) != static_cast<u32>(MAP_TILE_SIZE))
        return false;
    // The numbers of chunks are stored less one, so a byte covers 1 to 256 and no map can be
    // empty.
    terrain->dims = {((packedParams >> 24) + 1) * MAP_CHUNK_TILES,
                     ((packedParams >> 16 & 0xFF) + 1) * MAP_CHUNK_TILES};
    terrain->sunAngle = static_cast<f32>(sunAngle);
    // The dimensions have to match the map before BloatHeights allocates memory for them.
    if (!AreValidDims(terrain->dims, mapRect) || terrain->sunAngle > MAX_SUN_ANGLE) return false;

    const u32 chunkBegin = MsChunkWriteBegin(output, TAG_PARAMETERS);
    // The order and types from here on must match ReadParameters. The view distance changes from
    // chunks to world units, and the light factors from bytes to a range of 0 to 2.
    MsWrite(output, terrain->dims);
    MsWrite(output, static_cast<f32>(packedParams & 0x3F) * MAP_CHUNK_SIZE);
    MsWrite(output, terrain->sunAngle);
    MsWrite(output, data->Get<u16>());  // the shadow colour
    for (u32 i = 0; i < 2; ++i) MsWrite(output, static_cast<f32>(data->Get<u8>()) * MAX_LIGHT_FACTOR / 255);
    MsChunkWriteEnd(output, chunkBegin);
    return data->IsGood();
}

bool BloatHeights(MsReader * data, MapProgress * progress, TrnData * terrain, TArray<u8> * output) {
    if (!MsTagRead(data, TAG_HEIGHTS)) return false;
    // A compressed chunk is never smaller. Prevents a small file from allocating a huge map.
    constexpr u32 MIN_CHUNK_BYTES = 40;
    const Coord2u chunks = terrain->Chunks();
    if (data->RemainingBytes() / MIN_CHUNK_BYTES < chunks.x * chunks.y) return false;
    // The heights are kept in the terrain as well as written out, because BloatLight calculates
    // the light from them.
    terrain->heights.Create(terrain->dims);
    const u32 chunkBegin = MsChunkWriteBegin(output, TAG_HEIGHTS);
    // One bit reader runs through all chunks, as compressed chunks have no stored length and the
    // next begins where the last one ended.
    TrnBitReader bits(data->Data(), data->RemainingBytes());
    for (u32 i = 0; i < chunks.x * chunks.y; ++i) {
        f32 chunkHeights[TRN_CHUNK_VERTICES];
        if (!TrnHeightDecodeChunk(&bits, chunkHeights)) return false;
        MemCopy(terrain->heights.ChunkValues(i % chunks.x, i / chunks.x), chunkHeights, sizeof(chunkHeights));
        output->AddArray(reinterpret_cast<const u8 *>(chunkHeights), sizeof(chunkHeights));
        // Updates the progress once per row of chunks, approaching the 0.6 reserved for this step.
        if (i % chunks.x == 0)
            progress->Set(0.6f * static_cast<f32>(i) / static_cast<f32>(chunks.x * chunks.y));
    }
    MsChunkWriteEnd(output, chunkBegin);
    terrain->heights.FillLastRowAndColumn();
    // Moves the byte reader to the end of the compressed heights, where the next tag is.
    return data->ReadBytes(bits.BytesRead());
}

// The downloaded form has no light, so it is calculated from the heights and the sun angle.
// BloatParameters and BloatHeights must have run before.
void BloatLight(TrnData * terrain, TArray<u8> * output) {
    terrain->light.Create(terrain->dims);
    TrnCalcVertexLight(terrain->heights, terrain->sunAngle, {0, 0, terrain->dims.x, terrain->dims.y},
                       &terrain->light);
    const u32 chunkBegin = MsChunkWriteBegin(output, TAG_LIGHT);
    ForEachChunk(*terrain, [&](u32 x, u32 y) {
        output->AddArray(terrain->light.ChunkValues(x, y), BYTE_GRID_CHUNK_BYTES);
    });
    MsChunkWriteEnd(output, chunkBegin);
}

// In the downloaded form a tag is not followed by a length, so the caller has to know the size.
// The chunk written to the output does have one. Returns false if another tag follows or the data
// is too short.
bool CopyBody(MsReader * data, u32 tag, u64 bytes, TArray<u8> * output) {
    const u8 * body = MsTagRead(data, tag) ? data->ReadBytes(bytes) : nullptr;
    if (body) MsChunkWrite(output, tag, body, static_cast<u32>(bytes));
    return body;
}

// One unused byte and four floats, as read by ReadShine.
constexpr u32 SHINE_BYTES = 17;
}  // namespace

// Output is written along the way, so it is incomplete if this returns false.
bool TrnDataBloat(const Rect2f & mapRect, MsReader data, MapProgress * progress, TArray<u8> * output) {
    if (data.Get<u32>() != MAGIC || data.Get<u32>() != VERSION) return false;
    WriteFileHeader(output);
    TrnData terrain;
    if (!BloatParameters(&data, mapRect, &terrain, output)) return false;
    const u64 tiles = u64{terrain.dims.x} * terrain.dims.y;
    // The order of these calls is the order of the sections in the file.
    if (!BloatHeights(&data, progress, &terrain, output) || !CopyBody(&data, TAG_TILE_TYPES, tiles, output) ||
        !BloatList(&data, TAG_PRIORITIES, output) || !BloatList(&data, TAG_KINDS, output) ||
        !CopyBody(&data, TAG_VARIANTS, tiles / TRN_VARIANTS_PER_BYTE, output))
        return false;
    BloatLight(&terrain, output);
    progress->Set(0.9f);

    if (!MsTagRead(&data, TAG_SHADOWS)) return false;
    // Shadows have the same layout in both forms. They are read only to check them and to find
    // where they end, and then the bytes are copied unchanged.
    const u8 * shadows = data.Data();
    if (!ReadShadows(&data, &terrain)) return false;
    MsChunkWrite(output, TAG_SHADOWS, shadows, static_cast<u32>(data.Data() - shadows));
    // The result is ignored because the section is optional. If it is damaged, the check for the
    // end tag fails.
    CopyBody(&data, TAG_SHINE, SHINE_BYTES, output);
    if (!MsTagRead(&data, MS_TAG_END)) return false;
    MsChunkWrite(output, MS_TAG_END, nullptr, 0);
    return true;
}

void TrnDataWrite(const TrnData & terrain, TArray<u8> * output) {
    // The reverse of the conversion in BloatParameters: 0.5 of a maximum of 2 is 63.75, stored as
    // 64, and comes back as about 0.502.
    const auto toByte = [](f32 value, f32 max) {
        return static_cast<u8>(std::min(255u, MathRoundToUnsigned(value / max * 255)));
    };
    const Coord2u chunks = terrain.Chunks();
    WriteFileHeader(output);
    MsTagWrite(output, TAG_PARAMETERS);
    // The distance has only six bits, because the two above hold the constant tag. A larger value
    // would overwrite it.
    const u32 viewChunks = std::min(0x3Fu, MathRoundToUnsigned(terrain.viewDistance / MAP_CHUNK_SIZE));
    MsWrite(output, viewChunks | PACKED_TAG | static_cast<u32>(MAP_TILE_SIZE) << 8 | (chunks.y - 1) << 16 |
                        (chunks.x - 1) << 24);
    // Limited to 254, the highest step that BloatParameters accepts.
    MsWrite(output, static_cast<u8>(std::min(
                        254u, MathRoundToUnsigned(static_cast<f32>(terrain.sunAngle / SUN_ANGLE_STEP)))));
    MsWrite(output, terrain.shadowColor);
    MsWrite(output, toByte(terrain.ambient, MAX_LIGHT_FACTOR));
    MsWrite(output, toByte(terrain.diffuse, MAX_LIGHT_FACTOR));

    MsTagWrite(output, TAG_HEIGHTS);
    ForEachChunk(terrain, [&](u32 x, u32 y) {
        f32 chunkHeights[TRN_CHUNK_VERTICES];
        MemCopy(chunkHeights, terrain.heights.ChunkValues(x, y), sizeof(chunkHeights));
        TrnHeightEncodeChunk(chunkHeights, output);
    });
    MsTagWrite(output, TAG_TILE_TYPES);
    ForEachChunk(terrain, [&](u32 x, u32 y) {
        output->AddArray(terrain.tileTypes.ChunkValues(x, y), BYTE_GRID_CHUNK_BYTES);
    });
    WriteList(terrain.priorities, TAG_PRIORITIES, output);
    WriteList(terrain.kinds, TAG_KINDS, output);
    MsTagWrite(output, TAG_VARIANTS);
    ForEachChunk(terrain, [&](u32 x, u32 y) {
        // The counterpart of the loop in TrnDataRead: collects the rows of a chunk from the rows
        // of the map.
        for (u32 row = 0; row < MAP_CHUNK_TILES; ++row)
            output->AddArray(
                &terrain.variants[(y * MAP_CHUNK_TILES + row) * (terrain.dims.x / TRN_VARIANTS_PER_BYTE) +
                                  x * VARIANT_ROW_BYTES],
                VARIANT_ROW_BYTES);
    });

    MsTagWrite(output, TAG_SHADOWS);
    TrnShadows noShadows;
    // The file needs an entry for each chunk even if the terrain has no shadows. In that case a
    // single empty bitmap is compressed once and written for all chunks.
    if (!terrain.shadows.Count()) noShadows.Add(TrnShadowBitmap{});
    for (u32 i = 0; i < chunks.x * chunks.y; ++i) {
        const TrnShadows & shadows = terrain.shadows.Count() ? terrain.shadows : noShadows;
        const u32 chunk = terrain.shadows.Count() ? i : 0;
        u32 bytes;
        const u8 * compressed = shadows.GetCompressed(chunk, &bytes);
        MsWrite(output, bytes);
        output->AddArray(compressed, bytes);
        MsWrite(output, shadows.Mask(chunk));
    }
    // Leaving out the whole section, tag included, is what tells the reader that there is no
    // shine.
    if (terrain.hasShine) {
        MsTagWrite(output, TAG_SHINE);
        MsWrite(output, u8{0});
        for (const f32 value :
             {terrain.shine.normalScale, terrain.shine.height, terrain.shine.scale, terrain.shine.strength})
            MsWrite(output, value);
    }
    MsTagWrite(output, MS_TAG_END);
}

// Sends the heights through the codec and back, so that the terrain in memory has the same heights
// as one that has been written and loaded again.
void TrnDataRoundHeights(TrnData * terrain) {
    ForEachChunk(*terrain, [&](u32 x, u32 y) {
        f32 chunkHeights[TRN_CHUNK_VERTICES];
        TArray<u8> compressed;
        MemCopy(chunkHeights, terrain->heights.ChunkValues(x, y), sizeof(chunkHeights));
        TrnHeightEncodeChunk(chunkHeights, &compressed);
        TrnBitReader bits(compressed.Data(), compressed.Count());
        VERIFY(TrnHeightDecodeChunk(&bits, chunkHeights));
        MemCopy(terrain->heights.ChunkValues(x, y), chunkHeights, sizeof(chunkHeights));
    });
    // The chunks have changed, so the last row and column have to be brought up to date with them.
    terrain->heights.FillLastRowAndColumn();
}
