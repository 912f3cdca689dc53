#include "engine/map/terrain/data/trndata.h"
#include "engine/map/terrain/data/trnheight.h"
#include "engine/map/terrain/terrain.h"
#include <cmath>

constexpr u32 MAGIC = 0x87821134;
constexpr u32 VERSION = 17;
constexpr u32 CHUNK_BYTES = TRN_CHUNK_VERTICES;  // of what has a byte a corner

namespace {
enum Tag : u32 {  // in the order of the file
    TAG_PARAMETERS = 0,
    TAG_HEIGHTS = 1,
    TAG_TILE_IDS = 2,
    TAG_PRIORITIES = 4,
    TAG_KINDS = 5,
    TAG_VARIANTS = 3,
    TAG_LIGHT = 9,  // prepared data alone
    TAG_SHADOWS = 7,
    TAG_SHINE = 3,  // may be missing
};
}  // namespace

constexpr f32 MAX_HEIGHT = 0x1FFFFF;
constexpr f32 MAX_SUN_ANGLE = 1.5707964f;
constexpr f32 MAX_FACTOR = 2;      // of light
constexpr f32 MIN_FACTOR = 0.01f;  // else the ground would be black for good
constexpr f32 MAX_DISTANCE = 1000 * MAP_CHUNK_SIZE;
constexpr u32 VARIANT_ROW_BYTES = MAP_CHUNK_TILES / 4;

// As downloaded: packed into a word and five bytes.
constexpr u32 PACKED_MARK = 2 << 6;  // always there
constexpr u32 PACKED_MARK_MASK = 3 << 6;
constexpr f64 SUN_STEP = 282.74334716796875 / 45720;
constexpr u32 SIZE_BITS = 3;  // of a list: how wide its values are

void TrnData::Create(Coord2u tiles) {
    dims = tiles;
    heights.Create(tiles);
    tileIds.Create(tiles);
    light.Create(tiles);
    variants.SetCountZero(tiles.x / 4 * tiles.y);
}

static bool IsSize(u32 tiles, f32 side) {
    return tiles && tiles <= TRN_MAX_SIDE && tiles % MAP_CHUNK_TILES == 0 &&
           static_cast<f32>(tiles) * MAP_TILE_SIZE == side;
}
static bool AreDims(Coord2u dims, const Rect2f & mapRect) {
    return IsSize(dims.x, mapRect.x1 - mapRect.x0) && IsSize(dims.y, mapRect.y1 - mapRect.y0);
}

template <class F>
static void ForEachChunk(const TrnData & ground, const F & visit) {
    const Coord2u chunks = ground.Chunks();
    for (u32 y = 0; y < chunks.y; ++y)
        for (u32 x = 0; x < chunks.x; ++x) visit(x, y);
}

// --- Prepared data ----------------------------------------------------------------------------------

namespace {
bool ReadParameters(MsReader data, const Rect2f & mapRect, TrnData * ground) {
    Coord2u dims;
    dims.x = data.Get<u32>();
    dims.y = data.Get<u32>();
    if (!AreDims(dims, mapRect)) return false;
    ground->viewDistance = data.GetFloat(0, MAX_DISTANCE);
    ground->sunAngle = data.GetFloat(0, MAX_SUN_ANGLE);
    ground->shadowColor = data.Get<u16>();
    ground->ambient = std::max(MIN_FACTOR, data.GetFloat(0, MAX_FACTOR));
    ground->diffuse = std::max(MIN_FACTOR, data.GetFloat(0, MAX_FACTOR));
    ground->dims = dims;
    return data.IsGood();
}

template <class T>
bool ReadGrid(MsReader data, const TrnData & ground, TrnGrid<T> * grid) {
    if (data.Left() < u64{ground.dims.x} * ground.dims.y * sizeof(T)) return false;
    ForEachChunk(ground, [&](u32 x, u32 y) {
        MemCopy(grid->Page(x, y), data.Take(TRN_CHUNK_VERTICES * sizeof(T)), TRN_CHUNK_VERTICES * sizeof(T));
    });
    grid->Close();
    return true;
}

bool ReadShadows(MsReader * data, TrnData * ground) {
    ground->shadows.Clear();
    ForEachChunk(*ground, [&](u32, u32) {
        const u32 bytes = data->Get<u32>();
        const u8 * coded = data->Take(bytes);
        const auto mask = data->Get<TrnShadowMask>();
        if (data->IsGood()) ground->shadows.Add(bytes, coded, mask);
    });
    return data->IsGood();
}

TrnShine ReadShine(MsReader * data) {
    TrnShine shine;
    data->Get<u8>();
    for (f32 * value : {&shine.normalScale, &shine.height, &shine.scale, &shine.strength})
        *value = data->GetFloat(-MAX_HEIGHT, MAX_HEIGHT);
    return shine;
}

bool AreHeightsSound(const TrnGrid<f32> & heights, Coord2u chunks) {
    for (u32 page = 0; page < chunks.x * chunks.y; ++page) {
        const f32 * z = heights.Page(page % chunks.x, page / chunks.x);
        bool isSound = true;
        for (u32 i = 0; i < TRN_CHUNK_VERTICES; ++i) isSound &= std::abs(z[i]) <= MAX_HEIGHT;
        if (!isSound) return false;
    }
    return true;
}
bool AreTileIdsSound(const TrnGrid<u8> & ids, Coord2u chunks, u32 typeCount) {
    for (u32 page = 0; page < chunks.x * chunks.y; ++page) {
        const u8 * id = ids.Page(page % chunks.x, page / chunks.x);
        if (*std::max_element(id, id + TRN_CHUNK_VERTICES) >= typeCount) return false;
    }
    return true;
}
}  // namespace

bool TrnDataRead(const Rect2f & mapRect, MsReader data, MapProgress * progress, TrnData * ground) {
    if (data.Get<u32>() != MAGIC || data.Get<u32>() != VERSION) return false;
    MsReader body;
    if (!MsChunkRead(&data, TAG_PARAMETERS, &body) || !ReadParameters(body, mapRect, ground)) return false;
    const Coord2u dims = ground->dims;
    if (data.Left() / (sizeof(f32) + 1) < u64{dims.x} * dims.y) return false;  // a small file, and a huge map
    ground->Create(dims);
    progress->Set(0.1f);
    if (!MsChunkRead(&data, TAG_HEIGHTS, &body) || !ReadGrid(body, *ground, &ground->heights)) return false;
    progress->Set(0.5f);
    if (!MsChunkRead(&data, TAG_TILE_IDS, &body) || !ReadGrid(body, *ground, &ground->tileIds)) return false;

    if (!MsChunkRead(&data, TAG_PRIORITIES, &body)) return false;
    const u32 typeCount = body.Get<u8>();
    if (!typeCount || !body.GetArray(&ground->priorities, typeCount)) return false;
    if (!MsChunkRead(&data, TAG_KINDS, &body) || body.Get<u8>() != typeCount) return false;
    for (u32 i = 0; i < typeCount; ++i) ground->kinds.Add(body.Get<u8>() & ((1u << TRN_KIND_BITS) - 1));
    if (!body.IsGood()) return false;

    if (!MsChunkRead(&data, TAG_VARIANTS, &body) || body.Left() < ground->variants.Count()) return false;
    ForEachChunk(*ground, [&](u32 x, u32 y) {
        for (u32 row = 0; row < MAP_CHUNK_TILES; ++row)
            MemCopy(
                &ground->variants[(y * MAP_CHUNK_TILES + row) * (ground->dims.x / 4) + x * VARIANT_ROW_BYTES],
                body.Take(VARIANT_ROW_BYTES), VARIANT_ROW_BYTES);
    });
    if (!MsChunkRead(&data, TAG_LIGHT, &body) || !ReadGrid(body, *ground, &ground->light)) return false;
    progress->Set(0.8f);
    if (!MsChunkRead(&data, TAG_SHADOWS, &body) || !ReadShadows(&body, ground)) return false;

    ground->hasShine = MsChunkRead(&data, TAG_SHINE, &body);
    if (ground->hasShine) ground->shine = ReadShine(&body);
    return (!ground->hasShine || body.IsGood()) && MsChunkRead(&data, MS_TAG_END, &body) &&
           AreHeightsSound(ground->heights, ground->Chunks()) &&
           AreTileIdsSound(ground->tileIds, ground->Chunks(), typeCount);
}

// --- As it is downloaded ----------------------------------------------------------------------------

namespace {
void BeginFile(TArray<u8> * output) {
    MsWrite(output, MAGIC);
    MsWrite(output, VERSION);
}

// Some numbers below 1 << TRN_KIND_BITS: their count, their width, and they themselves as bits.
bool BloatList(MsReader * data, u32 tag, TArray<u8> * output) {
    if (!MsTagRead(data, tag)) return false;
    TrnBitReader bits(data->Data(), data->Left());
    const u32 count = bits.Read(8), width = bits.Read(SIZE_BITS);
    if (!count || !width || bits.Left() < count * width) return false;
    TArray<u8> list;
    list.Add(static_cast<u8>(count));
    for (u32 i = 0; i < count; ++i) list.Add(static_cast<u8>(bits.Read(width)));
    MsChunkWrite(output, tag, list.Data(), list.Count());
    return data->Take(bits.BytesRead());
}
template <class T>
void WriteList(const TArray<T> & values, u32 tag, TArray<u8> * output) {
    u32 all = 1;
    for (const T value : values) all |= value;
    const u32 width = MathHighBitPos(all) + 1;
    VERIFY(!values.IsEmpty() && values.Count() < 256 && width <= TRN_KIND_BITS);
    MsTagWrite(output, tag);
    TrnBitWriter bits(output);
    bits.Write(8, values.Count() & 0xFF);
    bits.Write(SIZE_BITS, width);
    for (const T value : values) bits.Write(width, value);
    bits.Align();
}

bool BloatParameters(MsReader * data, const Rect2f & mapRect, TrnData * ground, TArray<u8> * output) {
    if (!MsTagRead(data, TAG_PARAMETERS)) return false;
    const u32 packed = data->Get<u32>();
    const f64 sun = data->Get<u8>() * SUN_STEP;
    if ((packed & PACKED_MARK_MASK) != PACKED_MARK || (packed >> 8 & 0xFF) != static_cast<u32>(MAP_TILE_SIZE))
        return false;
    ground->dims = {((packed >> 24) + 1) * MAP_CHUNK_TILES, ((packed >> 16 & 0xFF) + 1) * MAP_CHUNK_TILES};
    ground->sunAngle = static_cast<f32>(sun);
    if (!AreDims(ground->dims, mapRect) || ground->sunAngle > MAX_SUN_ANGLE) return false;

    const u32 place = MsChunkWriteBegin(output, TAG_PARAMETERS);
    MsWrite(output, ground->dims);
    MsWrite(output, static_cast<f32>(packed & 0x3F) * MAP_CHUNK_SIZE);
    MsWrite(output, ground->sunAngle);
    MsWrite(output, data->Get<u16>());  // the shadows' colour
    for (u32 i = 0; i < 2; ++i) MsWrite(output, static_cast<f32>(data->Get<u8>()) * MAX_FACTOR / 255);
    MsChunkWriteEnd(output, place);
    return data->IsGood();
}

bool BloatHeights(MsReader * data, MapProgress * progress, TrnData * ground, TArray<u8> * output) {
    if (!MsTagRead(data, TAG_HEIGHTS)) return false;
    // No chunk has less than this many bytes: a small file cannot ask for a huge map.
    constexpr u32 LEAST_BYTES = 40;
    const Coord2u chunks = ground->Chunks();
    if (data->Left() / LEAST_BYTES < chunks.x * chunks.y) return false;
    ground->heights.Create(ground->dims);
    const u32 place = MsChunkWriteBegin(output, TAG_HEIGHTS);
    TrnBitReader bits(data->Data(), data->Left());
    for (u32 i = 0; i < chunks.x * chunks.y; ++i) {
        f32 page[TRN_CHUNK_VERTICES];
        if (!TrnHeightDecodeChunk(&bits, page)) return false;
        MemCopy(ground->heights.Page(i % chunks.x, i / chunks.x), page, sizeof(page));
        output->AddArray(reinterpret_cast<const u8 *>(page), sizeof(page));
        if (i % chunks.x == 0)
            progress->Set(0.6f * static_cast<f32>(i) / static_cast<f32>(chunks.x * chunks.y));
    }
    MsChunkWriteEnd(output, place);
    ground->heights.Close();
    return data->Take(bits.BytesRead());
}

void BloatLight(TrnData * ground, TArray<u8> * output) {
    ground->light.Create(ground->dims);
    TrnCalcVertexLight(ground->heights, ground->sunAngle, {0, 0, ground->dims.x, ground->dims.y},
                       &ground->light);
    const u32 place = MsChunkWriteBegin(output, TAG_LIGHT);
    ForEachChunk(*ground, [&](u32 x, u32 y) { output->AddArray(ground->light.Page(x, y), CHUNK_BYTES); });
    MsChunkWriteEnd(output, place);
}

bool CopyBody(MsReader * data, u32 tag, u64 bytes, TArray<u8> * output) {
    const u8 * body = MsTagRead(data, tag) ? data->Take(bytes) : nullptr;
    if (body) MsChunkWrite(output, tag, body, static_cast<u32>(bytes));
    return body;
}

constexpr u32 SHINE_BYTES = 17;
}  // namespace

bool TrnDataBloat(const Rect2f & mapRect, MsReader data, MapProgress * progress, TArray<u8> * output) {
    if (data.Get<u32>() != MAGIC || data.Get<u32>() != VERSION) return false;
    BeginFile(output);
    TrnData ground;
    if (!BloatParameters(&data, mapRect, &ground, output)) return false;
    const u64 tiles = u64{ground.dims.x} * ground.dims.y;
    if (!BloatHeights(&data, progress, &ground, output) || !CopyBody(&data, TAG_TILE_IDS, tiles, output) ||
        !BloatList(&data, TAG_PRIORITIES, output) || !BloatList(&data, TAG_KINDS, output) ||
        !CopyBody(&data, TAG_VARIANTS, tiles / 4, output))
        return false;
    BloatLight(&ground, output);
    progress->Set(0.9f);

    if (!MsTagRead(&data, TAG_SHADOWS)) return false;
    const u8 * shadows = data.Data();
    if (!ReadShadows(&data, &ground)) return false;
    MsChunkWrite(output, TAG_SHADOWS, shadows, static_cast<u32>(data.Data() - shadows));
    CopyBody(&data, TAG_SHINE, SHINE_BYTES, output);
    if (!MsTagRead(&data, MS_TAG_END)) return false;
    MsChunkWrite(output, MS_TAG_END, nullptr, 0);
    return true;
}

void TrnDataWrite(const TrnData & ground, TArray<u8> * output) {
    const auto toByte = [](f32 value, f32 full) {
        return static_cast<u8>(std::min(255u, MathRoundToUnsigned(value / full * 255)));
    };
    const Coord2u chunks = ground.Chunks();
    BeginFile(output);
    MsTagWrite(output, TAG_PARAMETERS);
    const u32 view = std::min(0x3Fu, MathRoundToUnsigned(ground.viewDistance / MAP_CHUNK_SIZE));
    MsWrite(output, view | PACKED_MARK | static_cast<u32>(MAP_TILE_SIZE) << 8 | (chunks.y - 1) << 16 |
                        (chunks.x - 1) << 24);
    MsWrite(output, static_cast<u8>(
                        std::min(254u, MathRoundToUnsigned(static_cast<f32>(ground.sunAngle / SUN_STEP)))));
    MsWrite(output, ground.shadowColor);
    MsWrite(output, toByte(ground.ambient, MAX_FACTOR));
    MsWrite(output, toByte(ground.diffuse, MAX_FACTOR));

    MsTagWrite(output, TAG_HEIGHTS);
    ForEachChunk(ground, [&](u32 x, u32 y) {
        f32 page[TRN_CHUNK_VERTICES];
        MemCopy(page, ground.heights.Page(x, y), sizeof(page));
        TrnHeightEncodeChunk(page, output);
    });
    MsTagWrite(output, TAG_TILE_IDS);
    ForEachChunk(ground, [&](u32 x, u32 y) { output->AddArray(ground.tileIds.Page(x, y), CHUNK_BYTES); });
    WriteList(ground.priorities, TAG_PRIORITIES, output);
    WriteList(ground.kinds, TAG_KINDS, output);
    MsTagWrite(output, TAG_VARIANTS);
    ForEachChunk(ground, [&](u32 x, u32 y) {
        for (u32 row = 0; row < MAP_CHUNK_TILES; ++row)
            output->AddArray(
                &ground.variants[(y * MAP_CHUNK_TILES + row) * (ground.dims.x / 4) + x * VARIANT_ROW_BYTES],
                VARIANT_ROW_BYTES);
    });

    MsTagWrite(output, TAG_SHADOWS);
    TrnShadows light;
    if (!ground.shadows.Count()) light.Add(TrnShadowBitmap{});
    for (u32 i = 0; i < chunks.x * chunks.y; ++i) {
        const TrnShadows & shadows = ground.shadows.Count() ? ground.shadows : light;
        const u32 chunk = ground.shadows.Count() ? i : 0;
        u32 bytes;
        const u8 * coded = shadows.Coded(chunk, &bytes);
        MsWrite(output, bytes);
        output->AddArray(coded, bytes);
        MsWrite(output, shadows.Mask(chunk));
    }
    if (ground.hasShine) {
        MsTagWrite(output, TAG_SHINE);
        MsWrite(output, u8{0});
        for (const f32 value :
             {ground.shine.normalScale, ground.shine.height, ground.shine.scale, ground.shine.strength})
            MsWrite(output, value);
    }
    MsTagWrite(output, MS_TAG_END);
}

void TrnDataRoundHeights(TrnData * ground) {
    ForEachChunk(*ground, [&](u32 x, u32 y) {
        f32 page[TRN_CHUNK_VERTICES];
        TArray<u8> coded;
        MemCopy(page, ground->heights.Page(x, y), sizeof(page));
        TrnHeightEncodeChunk(page, &coded);
        TrnBitReader bits(coded.Data(), coded.Count());
        VERIFY(TrnHeightDecodeChunk(&bits, page));
        MemCopy(ground->heights.Page(x, y), page, sizeof(page));
    });
    ground->heights.Close();
}
