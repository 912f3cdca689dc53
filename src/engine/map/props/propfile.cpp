// Reads and converts the props of a map file. The downloaded form has three angles and a scale per prop, a byte each.
// The converted form has vectors and floats, followed by the outlines for path planes.
#include "base/rtl/str.h"
#include "engine/map/props/propint.h"
#include "engine/map/props/propoutline.h"
#include <cmath>

namespace {
constexpr u32 MAGIC = 0x39583392;
// ReadHeader accepts both numbers, but PropsBloat writes VERSION whichever one it has read.
constexpr u8 VERSION = 17, COMPATIBLE_VERSION = 18;  // same format

// Both readers expect the chunks in this order, followed by MS_TAG_END. The outlines, plane owners
// and portals are written by the conversion and are not expected in the downloaded form.
enum PropChunk : u32 {
    PROP_CHUNK_PROPS = 0,
    PROP_CHUNK_OUTLINES = 1,
    PROP_CHUNK_PLANE_OWNERS = 2,
    PROP_CHUNK_PORTALS = 3,
    PROP_CHUNK_IDS = 4,
    PROP_CHUNK_TEXTURES = 6,  // optional
};

// WriteProp writes the fields one by one, because the struct itself can have padding, such as
// after `file`. A change of the order must be made there and in ReadProp as well.
struct StoredProp {  // layout of the converted form
    u16 file;
    Coord3f position;
    Coord3f up;
    Coord3f forward;
    f32 scale;
    f32 radius;
    u8 flags;
    u8 cornerCount;  // number of footprint points, which follow
};
struct IdPair {
    u16 id;
    u16 prop;
};
// Must keep the size of IdPair, since CopyPropPairs copies both kinds of pairs with that size.
struct TexturePair {
    u16 prop;
    u16 fileIndex;
};
}  // namespace

static bool ReadHeader(MsReader * data) {
    if (data->Get<u32>() != MAGIC) return false;
    const u32 version = data->Get<u8>();
    return version == VERSION || version == COMPATIBLE_VERSION;
}

// --- Loading ----------------------------------------------------------------------------------------

static Coord3f ReadVector(MsReader * data, f32 limit) {
    const f32 x = data->GetFloat(-limit, limit), y = data->GetFloat(-limit, limit);
    return {x, y, data->GetFloat(-limit, limit)};
}

static void ReadProp(MsReader * data, PropsLayer * props, Prop * prop) {
    // Axis components may slightly exceed 1, which leaves room for rounding in unit vectors. The
    // lower limit for the scale is 1 / MAX_SCALE, or 0.0001, and so excludes zero.
    constexpr f32 MAX_COORD = 1e6f, MAX_AXIS_LENGTH = 1.01f, MAX_SCALE = 10000, DEFAULT_RADIUS = 200;
    const u32 file = data->GetBelow<u16>(props->files.Count());
    prop->position = ReadVector(data, MAX_COORD);
    prop->up = ReadVector(data, MAX_AXIS_LENGTH);
    prop->forward = ReadVector(data, MAX_AXIS_LENGTH);
    prop->scale = data->GetFloat(1 / MAX_SCALE, MAX_SCALE);
    const f32 radius = data->GetFloat(0, MAX_COORD);
    prop->flags = data->Get<u8>();
    data->ReadBytes(data->Get<u8>() *
                    sizeof(Coord2f));  // skips the footprint, which is part of the path planes
    // The prop is linked to its file and listed only after its whole record has been read.
    // Otherwise a failed read could supply the index and the position used below.
    if (!data->IsGood()) return;
    prop->file = &props->files[file];
    // A prop goes either into this list or into the partition. The stored radius matters just for
    // the partition, where 0 is replaced by 200.
    if (prop->flags & PROP_FLAG_ALWAYS_LISTED)
        props->alwaysListed.Add(prop);
    else
        PartitionUpdateCircle(&props->partition, &prop->entry, {prop->position.x, prop->position.y},
                              radius > 0 ? radius : DEFAULT_RADIUS);
}

template <class T, class C>
static bool ReadPathData(MsReader * data, u32 tag, MapPurpose purpose, TArray<T> * array) {
    MsReader body;
    if (!MsChunkRead(data, tag, &body)) return false;
    const u32 count = body.Get<C>();
    // Elements are kept for a conversion only. For other purposes the chunk must still be present
    // and long enough, but the array stays empty.
    if (purpose == MAP_FOR_BLOAT) return body.GetArray(array, count);
    // The size is computed in 64 bits, as 0x20000000 elements of 8 bytes would wrap to 0 in 32
    // bits. A count of zero succeeds whatever ReadBytes returns for no bytes.
    return body.ReadBytes(u64{count} * sizeof(T)) || !count;  // skips it
}

static bool ReadIds(MsReader * data, PropsLayer * props) {
    MsReader body;
    TArray<IdPair> pairs;
    if (!MsChunkRead(data, PROP_CHUNK_IDS, &body) || !body.GetArray(&pairs, body.Get<u16>())) return false;
    for (const IdPair & pair : pairs) {
        // One pair with an invalid prop index makes the whole import fail.
        if (pair.prop >= props->props.size()) return false;
        Prop & prop = props->props[pair.prop];
        prop.id = pair.id;
        // Having an id gives a prop full detail, unless its flags forbid that. The flags come from
        // the prop chunk, which must therefore be read first.
        if (!(prop.flags & PROP_FLAG_ID_NO_DETAIL)) prop.flags |= PROP_FLAG_FULL_DETAIL;
        props->ids.Add({pair.id, pair.prop});
    }
    // Stable, so that props with the same id keep their order in the file: the pairs (7, 2), (3,
    // 0), (7, 1) become (3, 0), (7, 2), (7, 1).
    std::stable_sort(props->ids.begin(), props->ids.end(),
                     [](const PropId & a, const PropId & b) { return a.id < b.id; });
    return true;
}

static bool ReadTextures(MsReader * data, PropsLayer * props) {
    MsReader body;
    TArray<TexturePair> pairs;
    if (!MsChunkRead(data, PROP_CHUNK_TEXTURES, &body)) return true;
    if (body.Get<u8>() != 0 || !body.GetArray(&pairs, body.Get<u16>())) return false;
    for (const TexturePair & pair : pairs) {
        if (pair.prop >= props->props.size()) return false;
        // Unlike an invalid prop index, an invalid file index is tolerated, and the prop keeps its
        // model's own texture.
        if (pair.fileIndex < props->files.Count())
            props->props[pair.prop].texture = &props->files[pair.fileIndex].name;
    }
    return true;
}

static bool ReadChunks(MsReader data, MapPurpose purpose, PropsLayer * props) {
    MsReader body;
    if (!ReadHeader(&data) || !MsChunkRead(&data, PROP_CHUNK_PROPS, &body)) return false;
    // Created at full size at once, because the partition and `alwaysListed` refer to the elements
    // or their entries. Resizing the vector later would leave them with invalid pointers.
    props->props = std::vector<Prop>(body.Get<u16>());
    for (Prop & prop : props->props) {
        ReadProp(&body, props, &prop);
        if (!body.IsGood()) return false;
    }
    // With a count of zero the loop checks nothing, so this test is the one that notices a count
    // that could not be read. The calls after it run from left to right, in file order.
    return body.IsGood() &&
           ReadPathData<PathPoint, u32>(&data, PROP_CHUNK_OUTLINES, purpose, &props->outlines) &&
           ReadPathData<u16, u32>(&data, PROP_CHUNK_PLANE_OWNERS, purpose, &props->planeOwners) &&
           ReadPathData<Coord2f, u32>(&data, PROP_CHUNK_PORTALS, purpose, &props->portalLines) &&
           ReadIds(&data, props) && ReadTextures(&data, props) && MsChunkRead(&data, MS_TAG_END, &body);
}

PropsLayer * PropsImport(const Rect2f & mapRect, MsReader data, const MapFileNames & names,
                         MapPurpose purpose) {
    PropsLayer * props = PropsCreate(mapRect);
    // The files must be complete before the chunks are read: their count limits the file indices,
    // and props keep pointers to the elements.
    for (u32 i = 0; i < names.Count(); ++i) {
        PropFile file = {};
        StrCopy(file.name.path, names[i], FILE_ID_MAX_PATH);
        props->files.Add(file);
    }
    if (ReadChunks(data, purpose, props)) return props;
    PropsDestroy(props);
    return nullptr;
}

// --- Conversion -------------------------------------------------------------------------------------

struct Axes {
    Coord3f forward;
    Coord3f up;
};
static Axes ToAxes(const u8 (&angles)[3]) {
    // Rotations about the x, y and z axes, in 256 steps.
    constexpr f64 ANGLE_STEP = 6.2831854820251465 / 256;
    f32 sines[3], cosines[3];
    for (u32 i = 0; i < 3; ++i) {
        const f64 angle = static_cast<f32>(angles[i] * ANGLE_STEP);
        sines[i] = static_cast<f32>(std::sin(angle));
        cosines[i] = static_cast<f32>(std::cos(angle));
    }
    // With all angles 0, forward is (0, 1, 0) and up is (0, 0, -1), as z counts downward. A third
    // angle of 64 is a quarter turn and makes forward (1, 0, 0), while up stays the same.
    return {{sines[2] * cosines[1] - cosines[2] * sines[0] * sines[1], cosines[2] * cosines[0],
             -sines[2] * sines[1] - cosines[2] * sines[0] * cosines[1]},
            {-sines[1] * cosines[0], -sines[0], -cosines[1] * cosines[0]}};
}

static void WriteProp(const StoredProp & record, const TArray<Coord2f> & corners, TArray<u8> * output) {
    MsWrite(output, record.file);
    for (const Coord3f * vector : {&record.position, &record.up, &record.forward}) MsWrite(output, *vector);
    MsWrite(output, record.scale);
    MsWrite(output, record.radius);
    MsWrite(output, record.flags);
    MsWrite(output, record.cornerCount);
    for (const Coord2f & corner : corners) MsWrite(output, corner);
}

static bool BloatProp(MsReader * data, u32 index, u32 nameCount, PropOutlines * outlines,
                      TArray<u8> * output) {
    constexpr f32 SCALE_STEP = 1.9921875f / 256, MIN_SCALE = 0.0078125f, MAX_COORD = 1e6f;
    StoredProp record;
    u8 angles[3];
    record.file = static_cast<u16>(data->GetBelow<u16>(nameCount));
    record.position = ReadVector(data, MAX_COORD);
    for (u8 & angle : angles) angle = data->Get<u8>();
    const Axes axes = ToAxes(angles);
    record.forward = axes.forward;
    record.up = axes.up;
    // Byte 0 gives 0.0078125, so no prop has a scale of zero. Byte 128 gives 0.99609375 +
    // 0.0078125 = 1.00390625, and byte 255 about 1.992.
    record.scale = static_cast<f32>(data->Get<u8>()) * SCALE_STEP + MIN_SCALE;
    record.flags = data->Get<u8>();
    record.cornerCount = data->Get<u8>();
    TArray<Coord2f> corners;
    for (u32 i = 0; i < record.cornerCount; ++i) {
        // Corners are stored as offsets from the prop, neither rotated nor scaled. At position
        // (1000, 500) the offset (-20, 30) becomes the map point (980, 530).
        const f32 x = data->Get<i16>(), y = data->Get<i16>();
        corners.Add({record.position.x + x, record.position.y + y});
    }
    // Must come before GetRadius, which uses the file index to select a model.
    if (!data->IsGood()) return false;
    record.radius = record.scale * outlines->GetRadius(record.file);
    outlines->AddFootprint(corners.Count(), corners.Data());
    WriteProp(record, corners, output);
    // A prop without collision adds no model outline, but its footprint has been added above. The
    // index becomes the owner of the planes that Add creates.
    return record.flags & PROP_FLAG_NO_COLLISION ||
           outlines->Add(index, {record.file, record.position, record.forward, record.scale});
}

template <class T>
static void WriteArray(TArray<u8> * output, const TArray<T> & array) {
    output->AddArray(reinterpret_cast<const u8 *>(array.Data()), static_cast<u32>(array.Count() * sizeof(T)));
}
static void WritePathData(const PropOutlines & outlines, TArray<u8> * output) {
    u32 chunkBegin = MsChunkWriteBegin(output, PROP_CHUNK_OUTLINES);
    // Both lists form one array under a common count, with the ground first. The count has 32
    // bits, as ReadPathData expects for this chunk.
    MsWrite(output, outlines.Ground().Count() + outlines.Floors().Count());
    WriteArray(output, outlines.Ground());
    WriteArray(output, outlines.Floors());
    MsChunkWriteEnd(output, chunkBegin);
    chunkBegin = MsChunkWriteBegin(output, PROP_CHUNK_PLANE_OWNERS);
    MsWrite(output, outlines.PlaneOwners().Count());
    WriteArray(output, outlines.PlaneOwners());
    MsChunkWriteEnd(output, chunkBegin);
    TArray<Coord2f> portalLines;
    outlines.AppendPortalLines(&portalLines);
    chunkBegin = MsChunkWriteBegin(output, PROP_CHUNK_PORTALS);
    MsWrite(output, portalLines.Count());
    WriteArray(output, portalLines);
    MsChunkWriteEnd(output, chunkBegin);
}

// Copies a count and its pairs of numbers unchanged.
static bool CopyPropPairs(MsReader * data, TArray<u8> * output) {
    const u16 count = data->Get<u16>();
    // The indices are copied unchecked. ReadIds and ReadTextures check them when the converted map
    // is loaded.
    const u8 * pairs = data->ReadBytes(count * sizeof(IdPair));
    if (!data->IsGood()) return false;
    MsWrite(output, count);
    output->AddArray(pairs, static_cast<u32>(count * sizeof(IdPair)));
    return true;
}

bool PropsBloat(MsReader data, const MapFileNames & names, MapProgress * progress, TArray<u8> * output) {
    if (!ReadHeader(&data) || !MsTagRead(&data, PROP_CHUNK_PROPS)) return false;
    MsWrite(output, MAGIC);
    MsWrite(output, VERSION);
    PropOutlines outlines(names);
    u32 chunkBegin = MsChunkWriteBegin(output, PROP_CHUNK_PROPS);
    const u32 count = data.Get<u16>();
    MsWrite(output, static_cast<u16>(count));
    for (u32 i = 0; i < count; ++i) {
        // On failure the output holds an unfinished chunk, so the caller must discard it.
        if (!BloatProp(&data, i, names.Count(), &outlines, output)) return false;
        progress->Set(static_cast<f32>(i + 1) / static_cast<f32>(count));
    }
    MsChunkWriteEnd(output, chunkBegin);
    // Has to wait for the last prop, since each one can add to the outlines, and for the end of
    // the prop chunk.
    WritePathData(outlines, output);

    if (!MsTagRead(&data, PROP_CHUNK_IDS)) return false;
    chunkBegin = MsChunkWriteBegin(output, PROP_CHUNK_IDS);
    if (!CopyPropPairs(&data, output)) return false;
    MsChunkWriteEnd(output, chunkBegin);
    if (MsTagRead(&data, PROP_CHUNK_TEXTURES)) {
        if (data.Get<u8>() != 0) return false;
        chunkBegin = MsChunkWriteBegin(output, PROP_CHUNK_TEXTURES);
        MsWrite(output, u8{0});
        if (!CopyPropPairs(&data, output)) return false;
        MsChunkWriteEnd(output, chunkBegin);
    }
    MsChunkWrite(output, MS_TAG_END, nullptr, 0);
    // The output is complete by now, but the result is still false if the source does not end
    // here.
    return MsTagRead(&data, MS_TAG_END);
}
