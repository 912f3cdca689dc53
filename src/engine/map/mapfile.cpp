/*
 * Turns the chunks of a RIFF map file into a map record, and converts stripped map files into the
 * bloated form that loading expects. Both jobs walk CLIENT_LAYERS in order, fetch the file names
 * and data of a layer through MapFileReader, and pass them to that layer's functions in
 * s_mapLayers. The first layer that fails ends the job: loading frees the layers before it, and
 * conversion drops its temporary state. A converted file also records the product build, converter
 * version and model checksum, which MapDataIsCurrent compares with the present ones to tell
 * whether the file can still be used.
 */
#include "engine/map/mapfile.h"
#include "base/rtl/crc.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "base/rtl/product.h"
#include "base/services/riff.h"
#include "engine/map/collision/collision.h"
#include "engine/map/props/props.h"
#include "engine/map/terrain/terrain.h"
#include "engine/map/zones/zones.h"
#include "engine/model/collide/mdlcollide.h"
#include "engine/model/model.h"
#include <algorithm>
#include <cstdlib>

// Order of loading: a layer can use those before it.
static constexpr MapChunkKind CLIENT_LAYERS[] = {
    MAP_CHUNK_HEADER,      MAP_CHUNK_PARAMETERS, MAP_CHUNK_PROPS,     MAP_CHUNK_ZONES,    MAP_CHUNK_COLLISION,
    MAP_CHUNK_CUBEMAP,     MAP_CHUNK_TERRAIN,    MAP_CHUNK_MISSION,   MAP_CHUNK_WATER,    MAP_CHUNK_PATH,
    MAP_CHUNK_ENVIRONMENT, MAP_CHUNK_LOCATIONS,  MAP_CHUNK_LIGHT,     MAP_CHUNK_SHORE,    MAP_CHUNK_SIGHT,
    MAP_CHUNK_SOUND,       MAP_CHUNK_VISDATA,    MAP_CHUNK_OCCLUDERS, MAP_CHUNK_POLYEDGE,
};
// Each layer gets the same share of the progress, whatever its size: with the 19 kinds above,
// about 0.053.
constexpr f32 LAYER_PROGRESS = 1.0f / ArrayLength(CLIENT_LAYERS);

// Destroys the first layers, in reverse order.
static void FreeLayers(MapRecord * map, u32 count) {
    // The test sees the old count and the body the reduced one, so a count of 3 frees layers 2, 1
    // and 0, and a count of 0 frees nothing. Reverse order keeps a layer alive until those that
    // may use it are gone.
    while (count--)
        if (const auto free = s_mapLayers[CLIENT_LAYERS[count]].free) free(map);
}

// --- Container --------------------------------------------------------------------------------------

namespace {
enum Problem : u32 {
    PROBLEM_NONE,
    PROBLEM_CORRUPT,
    PROBLEM_MISSING,
};
// The defaults give the short forms their meaning: {} is success, and {PROBLEM_CORRUPT} blames the
// data chunk. Only errors in the file names need to state a type.
struct ChunkError {
    Problem problem = PROBLEM_NONE;
    MapChunkType type = MAP_CHUNK_DATA;
};

// Opens the file without copying it, so the caller's data must stay in place as long as the reader
// and the bodies it hands out are used. Check IsOpen before looking for chunks.
class MapFileReader {
public:
    MapFileReader(const char16_t * name, u32 bytes, const void * data, MapStage stage) : m_stage(stage) {
        FileRefGetName(name, m_name, ArrayLength(m_name));
        const u32 type = RiffGetType(bytes, data);
        // Both container types are accepted at any stage. The stage only goes into the chunk ids
        // that FindChunk asks for.
        if (type == RIFF_TYPE_MAP || type == RIFF_TYPE_CLIENT_MAP)
            m_riff = RiffOpen(RIFF_OPEN_NO_COPY, bytes, data);
        if (!m_riff) LogMsgW(LOG_ERROR, u"Map '%s' is not a valid riff type", m_name);
    }
    ~MapFileReader() { HandleCloseSafe(m_riff); }
    // A copy would hold the same handle, and both destructors would close it.
    MapFileReader(const MapFileReader &) = delete;

    bool IsOpen() const { return m_riff; }
    // Returns false if the layer has no such chunk.
    bool FindChunk(MapChunkKind kind, MapChunkType type, MsReader * body) const {
        u32 bytes = 0;
        // The body is overwritten even if nothing is found, and is then an empty reader. Callers
        // can therefore use one reader for several chunks, but must be done with the first before
        // they look for the next.
        const void * data = RiffLockChunk(m_riff, MapChunkId(m_stage, type, kind), &bytes);
        *body = MsReader(data, data ? bytes : 0);
        return data;
    }
    void ReportError(MapChunkKind kind, const ChunkError & error) const {
        // Both tables are indexed by enum values, so their order must follow MapStage and
        // MapChunkType.
        static constexpr const char16_t * STAGES[MAP_STAGES] = {u"Raw", u"Stripped", u"Bloated"};
        static constexpr const char16_t * TYPES[MAP_CHUNK_TYPES] = {u"Data", u"Dependencies"};
        LogMsgW(LOG_ERROR, u"Map '%s' %s chunk '%s %s %s'", m_name,
                error.problem == PROBLEM_CORRUPT ? u"corrupt" : u"missing", s_mapLayers[kind].name,
                STAGES[m_stage], TYPES[error.type]);
    }

private:
    MapStage m_stage;
    HRiff m_riff = nullptr;
    char16_t m_name[HOST_PATH_CHARS];
};
}  // namespace

// Reads a 4-byte signature, a 1-byte version and then 16-bit names that each end with zero, up to
// the end of the data. Names are added as file ids as they are read, so after a failure the list
// can hold those before the bad one.
bool MapFileNamesRead(MsReader data, MapFileNames * names) {
    constexpr u32 SIGNATURE = 0x29939830, OLD_SIGNATURE = 0x76981124;
    // 5 bytes are the signature and the version; a chunk of just that size is a valid empty list.
    if (data.RemainingBytes() < 5) {
        LogMsg(LOG_ERROR, "MapPath: Invalid size");
        return false;
    }
    const u32 signature = data.Get<u32>(), version = data.Get<u8>();
    if (signature != SIGNATURE && signature != OLD_SIGNATURE) {
        LogMsg(LOG_ERROR, "MapPath: Invalid signature (expected %x, found %x)", SIGNATURE, signature);
        return false;
    }
    if (version != 1) {
        LogMsg(LOG_ERROR, "MapPath: Invalid version (found %u, expected %u)", version, 1);
        return false;
    }
    // A single byte left at the end cannot hold a character and is ignored.
    while (data.RemainingBytes() >= sizeof(char16_t)) {
        char16_t name[FILE_ID_MAX_PATH] = {};
        u32 chars = 0;
        // Characters that do not fit are still read but not stored, so an overlong name cannot
        // write past the array.
        while (const char16_t next = data.Get<char16_t>())
            if (chars < FILE_ID_MAX_PATH) name[chars++] = next;
        if (!data.IsGood()) return true;  // the last name is not terminated
        // A count of FILE_ID_MAX_PATH means that the array is full and has no terminator. Such a
        // name may have been cut, so it is refused without being parsed; the longest one accepted
        // has one character less.
        const u32 fileId = chars < FILE_ID_MAX_PATH ? ExtractArchiveFileId(name) : 0;
        if (!fileId) {
            // A full array has no terminator, which the %s below needs.
            name[FILE_ID_MAX_PATH - 1] = 0;
            LogMsgW(LOG_ERROR, u"MapPath: Invalid filename '%s'", name);
            return false;
        }
        names->Add(fileId);
    }
    return true;
}

void MapFileNamesWrite(const MapFileNames & names, TArray<u8> * output) {
    constexpr u32 SIGNATURE = 0x29939830;
    constexpr u8 VERSION = 1;
    MsWrite(output, SIGNATURE);
    MsWrite(output, VERSION);
    for (u32 i = 0; i < names.Count(); ++i) {
        const char16_t * name = names[i];
        // The zero is written before it is tested, so the terminator that MapFileNamesRead needs
        // is part of the output: "ab" gives a, b, 0.
        do MsWrite(output, *name);
        while (*name++);
    }
}

// --- Loading ----------------------------------------------------------------------------------------

// The parameters are required, because all other layers need the map's size.
static bool IsOptional(MapChunkKind kind) { return kind != MAP_CHUNK_PARAMETERS && s_mapLayers[kind].create; }

static ChunkError LoadLayer(const MapFileReader & file, const char16_t * name, MapChunkKind kind,
                            MapRecord * map, MapProgress * progress) {
    const MapLayer & layer = s_mapLayers[kind];
    MapFileNames names;
    MsReader body;
    // The names come first because the same reader is used for the data afterwards.
    const bool hasNames = file.FindChunk(kind, MAP_CHUNK_FILE_NAMES, &body);
    if (hasNames && !MapFileNamesRead(body, &names)) return {PROBLEM_CORRUPT, MAP_CHUNK_FILE_NAMES};
    // FindChunk stands before hasNames so that it runs in each case and replaces the names in
    // body. If a layer has names but no data, it is loaded with an empty body.
    if (file.FindChunk(kind, MAP_CHUNK_DATA, &body) || hasNames) {
        if (!layer.load(map, {name, map->type, body, names, progress})) return {PROBLEM_CORRUPT};
    } else if (IsOptional(kind)) {
        // An absent layer is created empty at the size of the map, so the parameters must be
        // loaded by then: x0 = -100 and x1 = 300 give a width of 400.
        layer.create(map,
                     {map->params.rect.x1 - map->params.rect.x0, map->params.rect.y1 - map->params.rect.y0});
    } else {
        return {PROBLEM_MISSING};
    }
    return {};
}

// The mode is not tied to a map but applies to the model code as a whole, so it is set once the
// layers are complete and reset by MapDataFree.
static void SetMaterialMode(const MapRecord & map) {
    ModelSetMaterialMode((map.params.flags & MAP_FLAG_RICH_MATERIALS) != 0);
}

// Returns a record that the caller releases with MapDataFree, or null after logging which chunk
// failed.
MapRecord * MapDataLoad(const char16_t * name, u32 bytes, const void * data, MapProgress * progress) {
    const MapFileReader file(name, bytes, data, MAP_STAGE_BLOAT);
    if (!file.IsOpen()) return nullptr;
    auto * map = new MapRecord;
    for (u32 i = 0; i < ArrayLength(CLIENT_LAYERS); ++i) {
        const MapProgressScope scope(progress, LAYER_PROGRESS);
        const ChunkError error = LoadLayer(file, name, CLIENT_LAYERS[i], map, progress);
        if (error.problem == PROBLEM_NONE) continue;
        file.ReportError(CLIENT_LAYERS[i], error);
        // Layer i itself is not freed, so a failing load function must clean up after itself. If i
        // is 2, the parameters are freed and then the header.
        FreeLayers(map, i);
        delete map;
        return nullptr;
    }
    SetMaterialMode(*map);
    return map;
}

MapRecord * MapDataCreate(const Coord2f & dims, MapProgress * progress) {
    auto * map = new MapRecord;
    for (const MapChunkKind kind : CLIENT_LAYERS) {
        const MapProgressScope scope(progress, LAYER_PROGRESS);
        // Layers without a create function are skipped, so their part of the record stays as
        // MapRecord initializes it.
        if (const auto create = s_mapLayers[kind].create) create(map, dims);
    }
    SetMaterialMode(*map);
    return map;
}

void MapDataFree(MapRecord * map) {
    if (!VERIFY(map)) return;
    ModelSetMaterialMode(false);
    FreeLayers(map, ArrayLength(CLIENT_LAYERS));
    delete map;
}

// --- Source of the conversion -----------------------------------------------------------------------

constexpr u32 CONVERTER_VERSION = 1;  // increase it if the conversion changes without a new product build
// Does not belong to a layer.
constexpr u32 SOURCE_INFO_CHUNK = MapChunkId(MAP_STAGE_BLOAT, MAP_CHUNK_TYPES, 0);

// Chains the checksums of the collision files into one, so the result depends on the order of the
// ids. A model that is not there yet counts as 0, and the result changes when it arrives, which
// makes the converted map outdated.
static u32 CalcModelsChecksum(const TArray<u32> & fileIds) {
    u32 checksum = 0;
    for (const u32 fileId : fileIds) {
        u32 modelChecksum = 0;  // 0: not downloaded yet
        if (FileExists(nullptr, fileId)) {
            char16_t path[FILE_ID_MAX_PATH];
            FileIdToPath(fileId, path);
            const HandleOwner<HFile> file(ModelOpenCollision(path));
            u32 bytes = 0;
            const void * data = file ? FileLock(file, &bytes) : nullptr;
            modelChecksum = Crc32(0, data, bytes);
            if (data) FileUnlock(file, data);
        }
        checksum = Crc32(checksum, &modelChecksum, sizeof(modelChecksum));
    }
    return checksum;
}

static void WriteChunk(HRiff output, u32 id, TArray<u8> * body) {
    // The swap moves the body into the chunk without a copy and leaves the caller with the chunk's
    // former buffer. Clear the array before filling it again.
    RiffWriteChunkBegin(output, id)->Swap(*body);
    RiffWriteChunkEnd(output, id);
}

static void WriteSourceInfo(const MapBloatState & state, HRiff output) {
    TArray<u32> fileIds;
    if (state.props) PropsGetModelFiles(state.props, &fileIds);
    if (state.zones) ZonesGetModelFiles(state.zones, &fileIds);
    // Sorting gives the same list in whatever order the layers report their models, and it puts
    // duplicates side by side, as std::unique needs. {7, 3, 7} becomes {3, 7}, so a model used by
    // both props and zones is read once.
    std::sort(fileIds.begin(), fileIds.end());
    fileIds.SetCount(static_cast<u32>(std::unique(fileIds.begin(), fileIds.end()) - fileIds.begin()));
    TArray<u8> body;
    // MapDataIsCurrent reads these values in the same order. The ids come last and have no count,
    // because they fill the rest of the chunk.
    MsWrite(&body, ProductGetBuild());
    MsWrite(&body, CONVERTER_VERSION);
    MsWrite(&body, CalcModelsChecksum(fileIds));
    for (const u32 fileId : fileIds) MsWrite(&body, fileId);
    WriteChunk(output, SOURCE_INFO_CHUNK, &body);
}

bool MapDataIsCurrent(u32 bytes, const void * data) {
    const HandleOwner<HRiff> file(RiffOpen(RIFF_OPEN_NO_COPY, bytes, data));
    u32 sourceInfoBytes = 0;
    const void * sourceInfoData = file ? RiffLockChunk(file, SOURCE_INFO_CHUNK, &sourceInfoBytes) : nullptr;
    MsReader sourceInfo(sourceInfoData, sourceInfoData ? sourceInfoBytes : 0);
    TArray<u32> fileIds;
    // The declarators are evaluated from left to right, so the three reads follow the order of
    // writing.
    const u32 build = sourceInfo.Get<u32>(), converterVersion = sourceInfo.Get<u32>(),
              checksum = sourceInfo.Get<u32>();
    // After the 12 bytes above, the rest is ids: a chunk of 20 bytes has 2. The checksum is
    // compared last, so the model files are not opened if the build or the converter version
    // already differs.
    return sourceInfo.GetArray(&fileIds, sourceInfo.RemainingBytes() / sizeof(u32)) &&
           build == ProductGetBuild() && converterVersion == CONVERTER_VERSION &&
           checksum == CalcModelsChecksum(fileIds);
}

// --- Conversion -------------------------------------------------------------------------------------

namespace {
// Being a local object, it also cleans up when the conversion returns early; layers not built by
// then are null and skipped.
struct BloatScope : MapBloatState {  // destroys the layers after the conversion
    ~BloatScope() {
        if (terrain) TrnDestroy(terrain);
        if (props) PropsDestroy(props);
        if (zones) ZonesDestroy(zones);
        if (collision) CollisionDestroy(collision);
    }
};
}  // namespace

static ChunkError BloatLayer(const MapFileReader & file, const char16_t * name, MapChunkKind kind,
                             MapBloatState * state, MapProgress * progress, HRiff output) {
    const MapLayer & layer = s_mapLayers[kind];
    MapFileNames names;
    MsReader body;
    TArray<u8> result;
    const bool hasNames = file.FindChunk(kind, MAP_CHUNK_FILE_NAMES, &body);
    if (hasNames && !MapFileNamesRead(body, &names)) return {PROBLEM_CORRUPT, MAP_CHUNK_FILE_NAMES};
    if (file.FindChunk(kind, MAP_CHUNK_DATA, &body) || hasNames) {
        // A layer without a bloat function, or one that leaves the result empty, has its data
        // copied unchanged below.
        if (layer.bloat && !layer.bloat(state, {name, MAP_TYPE_CLIENT, body, names, progress}, &result))
            return {PROBLEM_CORRUPT};
        if (result.IsEmpty()) result.AddArray(body.Data(), body.RemainingBytes());
        WriteChunk(output, MapChunkId(MAP_STAGE_BLOAT, MAP_CHUNK_DATA, kind), &result);
    } else if (!IsOptional(kind)) {
        return {PROBLEM_MISSING};
    }
    // The names are written again as a chunk of their own, since the loader looks for them under
    // the new stage. The result was swapped into the data chunk, so it is cleared first.
    if (names.Count()) {
        result.Clear();
        MapFileNamesWrite(names, &result);
        WriteChunk(output, MapChunkId(MAP_STAGE_BLOAT, MAP_CHUNK_FILE_NAMES, kind), &result);
    }
    return {};
}

bool MapDataBloat(const char16_t * name, u32 bytes, const void * data, MapProgress * progress,
                  TArray<u8> * output) {
    const MapFileReader file(name, bytes, data, MAP_STAGE_STRIP);
    if (!file.IsOpen()) return false;
    const HandleOwner<HRiff> bloated(RiffCreate(RIFF_TYPE_CLIENT_MAP));
    // The state lives across the loop so that a layer can use what earlier ones have built.
    BloatScope state;
    for (const MapChunkKind kind : CLIENT_LAYERS) {
        const MapProgressScope scope(progress, LAYER_PROGRESS);
        const ChunkError error = BloatLayer(file, name, kind, &state, progress, bloated);
        if (error.problem == PROBLEM_NONE) continue;
        file.ReportError(kind, error);
        return false;
    }
    // This must follow the loop, which fills in the props and zones whose models are listed, and
    // come before the state is destroyed.
    WriteSourceInfo(state, bloated);
    // The output is written here for the first time, so a failed conversion leaves it as it was.
    RiffSave(bloated, output);
    return true;
}
