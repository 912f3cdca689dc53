// mapint.h - the map record, and the interface of its layers.
//
// A map is a chunk file. Each layer (terrain, props, paths, environment...) has two chunks: its data, and a list of
// other files that it needs. MapLayer defines how a layer is created, loaded, converted and destroyed; the layer's
// own header declares its functions. Layers do not update each other: the map updates them in a fixed order, and
// passes other layers as arguments.
//
// Map data has three stages. Map authors use raw data. Players download stripped data, without anything that can be
// computed. The client converts ("bloats") it once, stores the result in the same file, and loads that from then on.
// A layer can use layers that were converted before it: paths need terrain and props.
#pragma once
#include "base/archive/file.h"
#include "engine/map/map.h"
#include "engine/map/services/mschunk.h"

struct CollisionLayer;
struct CubeMapLayer;
struct Environment;
struct LocationLayer;
struct MapLightLayer;
struct MapSoundLayer;
struct MapVisData;
struct MapWater;
struct OccluderLayer;
struct PathState;
struct PeObject;
struct PropsLayer;
struct ShoreLayer;
struct StSight;
struct TerrainRecord;
struct ZonesLayer;

// --- File format ------------------------------------------------------------------------------------

enum MapStage : u32 {
    MAP_STAGE_RAW,
    MAP_STAGE_STRIP,
    MAP_STAGE_BLOAT,
    MAP_STAGES,
};
enum MapType : u32 {
    MAP_TYPE_CLIENT,
    MAP_TYPE_EDIT,
    MAP_TYPE_SERVER,
    MAP_TYPE_EDIT_BLOATED,
    MAP_TYPES,
};
enum MapChunkKind : u32 {
    MAP_CHUNK_HEADER = 0,
    MAP_CHUNK_TERRAIN = 2,
    MAP_CHUNK_ZONES = 3,
    MAP_CHUNK_PROPS = 4,
    MAP_CHUNK_WATER = 6,
    MAP_CHUNK_MISSION = 7,
    MAP_CHUNK_PATH = 8,
    MAP_CHUNK_ENVIRONMENT = 9,
    MAP_CHUNK_LOCATIONS = 10,
    MAP_CHUNK_PARAMETERS = 12,
    MAP_CHUNK_COLLISION = 14,
    MAP_CHUNK_LIGHT = 15,
    MAP_CHUNK_SHORE = 16,
    MAP_CHUNK_SIGHT = 17,
    MAP_CHUNK_SOUND = 18,
    MAP_CHUNK_CUBEMAP = 19,
    MAP_CHUNK_VISDATA = 20,
    MAP_CHUNK_OCCLUDERS = 21,
    MAP_CHUNK_POLYEDGE = 22,
    MAP_CHUNK_KINDS = 23,
};
enum MapChunkType : u32 {
    MAP_CHUNK_DATA,
    MAP_CHUNK_FILE_NAMES,
    MAP_CHUNK_TYPES,
};
constexpr u32 MapChunkId(MapStage stage, MapChunkType type, u32 kind) {
    return stage << 28 | type << 24 | kind;
}

// Flags in MapParams, also passed to terrain, zones and paths.
constexpr u32 MAP_FLAG_FLOODED = 0x1;          // agents walk on the water surface, never below it
constexpr u32 MAP_FLAG_SHINE = 0x8;            // the terrain's first file is the normal map of wet ground
constexpr u32 MAP_FLAG_RICH_MATERIALS = 0x20;  // set while loading, for material levels from 3 on
// The upper bits are the material level, which also defines the climbable slopes.
constexpr u32 MAP_MATERIAL_LEVEL_SHIFT = 24;

struct MapParams {
    Rect2f rect;  // 1 to 127 chunks per side
    u32 flags;
    u32 checkWords[4];  // unique id of the map, for log messages
};

// --- File lists -------------------------------------------------------------------------------------
//
// Files that a layer needs, such as models and textures. Only archive files are allowed, because maps are downloaded:
// they must not access other files of the player. Layers refer to them by index.

struct MapFileName {
    char16_t path[FILE_ID_MAX_PATH];  // from FileIdToPath
};
class MapFileNames {
public:
    u32 Count() const { return m_names.Count(); }
    const char16_t * operator[](u32 index) const { return m_names[index].path; }
    void Clear() { m_names.Clear(); }
    void Add(u32 fileId) { FileIdToPath(fileId, m_names.AddUninit()->path); }

private:
    TArray<MapFileName> m_names;
};

// --- Progress ---------------------------------------------------------------------------------------
//
// Reports the loading progress. Tasks can be nested: each one covers a fraction of its parent, and reports its
// own progress from 0 to 1:
//
//     MapProgressScope half(progress, 0.5f);
//     progress->Set(0.2f);                    // a tenth of the parent task

class MapProgress {
public:
    explicit MapProgress(MapProgressProc proc = nullptr, uptr user = 0);
    void BeginTask(f32 fraction);  // starts a task within the current one; at most 1
    void EndTask();
    void Set(f32 fraction);  // of the current task
    f32 Get() const { return m_reported; }

private:
    struct Task {
        f32 start;
        f32 end;
    };
    void Report(f32 fraction);

    MapProgressProc m_proc;
    uptr m_user;
    f32 m_completedFraction = 0;  // start of the next task
    f32 m_reported = 0;
    TArray<Task> m_tasks;
};
class MapProgressScope {
public:
    MapProgressScope(MapProgress * progress, f32 fraction) : m_progress(progress) {
        progress->BeginTask(fraction);
    }
    ~MapProgressScope() { m_progress->EndTask(); }
    MapProgressScope(const MapProgressScope &) = delete;

private:
    MapProgress * m_progress;
};

// --- Map record -------------------------------------------------------------------------------------

struct MapMission {
    TArray<MapStartPoint> starts[MAP_MISSION_START_TYPES];
    Coord3f cameraPosition = {0, 0, -7000};
    Coord3f cameraDirection = {0, 1, 0};
};

struct MapOverlayList;

// Layers are created and destroyed by s_mapLayers.
struct MapRecord {
    MapType type = MAP_TYPE_CLIENT;
    MapParams params = {};
    MapMission mission;
    TerrainRecord * terrain = nullptr;
    PropsLayer * props = nullptr;
    ZonesLayer * zones = nullptr;
    PathState * path = nullptr;
    PeObject * polyEdge = nullptr;
    StSight * sight = nullptr;
    CollisionLayer * collision = nullptr;
    LocationLayer * locations = nullptr;
    Environment * environment = nullptr;
    MapWater * water = nullptr;
    ShoreLayer * shore = nullptr;
    MapLightLayer * light = nullptr;
    MapSoundLayer * sound = nullptr;
    CubeMapLayer * cubeMap = nullptr;
    OccluderLayer * occluders = nullptr;
    MapVisData * visData = nullptr;  // optional
    MapOverlayList * overlays = nullptr;

    u32 mapId = 0;
    u32 frameCount = 0;
    Coord3f lastEye = {};  // camera of the last update
    Coord3f lastTarget = {};
    Coord3f lastUp = {};
    bool isUpdated = false;    // false: the next update assumes that everything is visible
    bool isPresented = false;  // the device has presented a frame since the map was created
    bool isCinematic = false;
    bool isPathShown = false;
    bool drawsOverlays = true;
    bool isWaterVisible = false;

    TArray<HGrModel> renderModels;  // temporary list, empty between calls
};

MapRecord * MapGetRecord();  // current map of the thread, or null
bool MapIsPlayback();        // during playback of a recorded session, errors are not logged again

// --- Layers -----------------------------------------------------------------------------------------

struct MapChunk {              // input of a layer
    const char16_t * mapName;  // for log messages
    MapType type;
    MsReader data;
    const MapFileNames & names;
    MapProgress * progress;
};

enum MapPurpose : u32 {
    MAP_FOR_VIEW,
    MAP_FOR_BLOAT,  // for the conversion of a map: needs no graphics device
};
// Layers of a map during its conversion. They have no textures or models, so that the conversion can run on any
// thread, without a graphics device, and in parallel to a loaded map.
struct MapBloatState {
    MapParams params = {};
    PropsLayer * props = nullptr;  // all layers are null until converted
    ZonesLayer * zones = nullptr;
    TerrainRecord * terrain = nullptr;
    CollisionLayer * collision = nullptr;
};

struct MapLayer {
    const char16_t * name;  // for log messages

    void (*create)(MapRecord * map, const Coord2f & dims);  // creates a default layer if the file has none
    void (*free)(MapRecord * map);
    bool (*load)(MapRecord * map, const MapChunk & chunk);
    // Appends the converted data. If it appends nothing and returns true, the data is copied unchanged.
    bool (*bloat)(MapBloatState * state, const MapChunk & chunk, TArray<u8> * output);
};
extern const MapLayer s_mapLayers[MAP_CHUNK_KINDS];

// --- Visibility grid --------------------------------------------------------------------------------
//
// A window of cells around the camera, with a bit per cell for each view. Cells of level 0 are two tiles wide. Each
// further level doubles their size, up to a chunk at level 4. A row has MapVisWordsPerRow(level) words.

constexpr u32 MAP_VIS_LEVELS = 5;
constexpr u32 MAP_VIS_CELLS = 400;  // per side, at level 0
constexpr u32 MAP_VIS_CELL_TILES = 2;
constexpr u32 MAP_VIS_CHUNKS = MAP_VIS_CELLS * MAP_VIS_CELL_TILES / MAP_CHUNK_TILES;
constexpr f32 MAP_VIS_MARGIN = 240;  // default height of objects on the ground
constexpr u32 MapVisWordsPerRow(u32 level) { return ((MAP_VIS_CELLS >> level) + 31) / 32; }

struct MapVisChange {
    bool isComputed;  // false: only the camera's direction changed
    bool isWaterVisible;
};
MapVisChange MapVisUpdate(const Coord3f & eye, f32 waterZ);
void MapVisSetAllVisible();
void MapVisReset();  // call it after a change of the terrain
void MapVisSetMargin(f32 margin);

class MapVisCells {  // visible cells of one level
public:
    MapVisCells(MapView view, u32 level)
        : m_bits(MapVisGetBits(view, level)), m_words(MapVisWordsPerRow(level)),
          m_side(MAP_VIS_CELLS >> level) {
        const i32 cellsPerChunk = MAP_CHUNK_TILES / MAP_VIS_CELL_TILES >> level;
        const Coord2i chunk = MapVisGetFirstChunk();
        m_first = {chunk.x * cellsPerChunk, chunk.y * cellsPerChunk};
    }
    // Column and row are relative to the map's corner (x0, y1). Cells outside the window are not visible.
    bool Has(i32 x, i32 y) const {
        const u32 column = static_cast<u32>(x - m_first.x), row = static_cast<u32>(y - m_first.y);
        return column < m_side && row < m_side && m_bits[row * m_words + column / 32] >> column % 32 & 1;
    }

private:
    const u32 * m_bits;
    u32 m_words;
    u32 m_side;
    Coord2i m_first;
};
