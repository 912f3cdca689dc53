// mapint.h - what the layers of a map share: its parts, how they are loaded, and what they may see.
//
// A map is a chunk file. Each layer (the ground, things, paths, the weather...) has two chunks of it: its data, and the
// list of other files that it needs. A row of the table of layers (MapLayer) tells how a layer is made, loaded,
// prepared and freed; the layer's own header has the calls behind it. Layers never call one another's update: the map
// does, in its order, and hands one layer to another where it needs it.
//
// Three stages of the same data exist. Authors have it raw. What is downloaded is stripped: small, and without
// whatever can be computed. The client prepares ("bloats") that once, stores the result beside it, and loads that
// one from then on. A layer may see those prepared before it: paths need the ground and the things on it.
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

// --- A map's file -----------------------------------------------------------------------------------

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

// The flags of a map's parameters. Terrain, zones and paths get them as they are.
constexpr u32 MAP_FLAG_FLOODED = 0x1;          // one walks on the water, never below it
constexpr u32 MAP_FLAG_SHINE = 0x8;            // the ground's first file is what makes it shine
constexpr u32 MAP_FLAG_RICH_MATERIALS = 0x20;  // set by the loader from level 3 on
constexpr u32 MAP_MATERIAL_LEVEL_SHIFT = 24;   // the level of materials, and of slopes that one can climb

struct MapParams {
    Rect2f rect;  // 1 to 127 whole chunks a side
    u32 flags;
    u32 checkWords[4];  // who the map is; paths and sight say it in the log
};

// --- The other files that a layer needs -------------------------------------------------------------
//
// Files of the archive, and nothing else: a map is downloaded, and names no path on this machine. Layers count them
// from 0. What has none gets an empty list.

struct MapFileName {
    char16_t path[FILE_ID_MAX_PATH];  // FileIdToPath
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
// Loading takes a while, and somebody shows how far it is. A piece of work says which share of the one around it is
// its own, and reports within that:
//
//     MapProgressScope half(progress, 0.5f);
//     progress->Set(0.2f);                    // a tenth of the work around

class MapProgress {
public:
    explicit MapProgress(MapProgressProc proc = nullptr, uptr user = 0);
    void Begin(f32 share);  // of the innermost piece; at most 1
    void End();
    void Set(f32 fraction);  // of the innermost piece
    f32 Get() const { return m_reported; }

private:
    struct Task {
        f32 start;
        f32 end;
    };
    void Report(f32 fraction);

    MapProgressProc m_proc;
    uptr m_user;
    f32 m_next = 0;  // where the next piece starts
    f32 m_reported = 0;
    TArray<Task> m_tasks;
};
class MapProgressScope {
public:
    MapProgressScope(MapProgress * progress, f32 share) : m_progress(progress) { progress->Begin(share); }
    ~MapProgressScope() { m_progress->End(); }
    MapProgressScope(const MapProgressScope &) = delete;

private:
    MapProgress * m_progress;
};

// --- The record -------------------------------------------------------------------------------------

struct MapMission {
    TArray<MapStart> starts[MAP_MISSION_START_TYPES];
    Coord3f cameraPosition = {0, 0, -7000};
    Coord3f cameraDirection = {0, 1, 0};
};

struct MapOverlayList;

// Each layer is made by its row of the table, and stays until its row frees it.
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
    MapVisData * visData = nullptr;  // may be null
    MapOverlayList * overlays = nullptr;

    u32 mapId = 0;
    u32 frameCount = 0;
    Coord3f lastEye = {};  // of the last update
    Coord3f lastTarget = {};
    Coord3f lastUp = {};
    bool isUpdated = false;    // with that camera
    bool isPresented = false;  // the device has shown a picture since the map is there
    bool isCinematic = false;
    bool isPathShown = false;
    bool drawsOverlays = true;
    bool isWaterVisible = false;

    TArray<HGrModel> renderModels;  // scratch, empty between calls
};

MapRecord * MapGetRecord();  // the thread's current map, or null
bool MapIsPlayback();        // a recorded session is played back: what failed was told when it was recorded

// --- The table of layers ----------------------------------------------------------------------------

struct MapChunk {              // what a layer is made of
    const char16_t * mapName;  // for the log
    MapType type;
    MsReader data;
    const MapFileNames & names;
    MapProgress * progress;
};

// What is there of a map while it is prepared. Nothing of it draws or has textures, so that any thread can do it,
// without a device and beside a running map.
struct MapBloatState {
    MapParams params = {};
    PropsLayer * props = nullptr;  // null while they are not prepared, like the rest
    ZonesLayer * zones = nullptr;
    TerrainRecord * terrain = nullptr;
    CollisionLayer * collision = nullptr;
};

struct MapLayer {
    const char16_t * name;  // for the log

    void (*create)(MapRecord * map, const Coord2f & dims);  // an empty one, where the file has none
    void (*free)(MapRecord * map);
    bool (*load)(MapRecord * map, const MapChunk & chunk);
    // Appends the prepared body. True without any: the body goes over as it is.
    bool (*bloat)(MapBloatState * state, const MapChunk & chunk, TArray<u8> * output);
};
extern const MapLayer s_mapLayers[MAP_CHUNK_KINDS];

// --- What is visible --------------------------------------------------------------------------------
//
// A window of cells around the camera, in both views, a bit each. Each further level halves it: a cell of level 0 is
// two tiles wide, one of level 4 a chunk. Rows of a level are MapVisWordsPerRow() words long.

constexpr u32 MAP_VIS_LEVELS = 5;
constexpr u32 MAP_VIS_CELLS = 400;  // of level 0, on each side
constexpr u32 MAP_VIS_CELL_TILES = 2;
constexpr u32 MAP_VIS_CHUNKS = MAP_VIS_CELLS * MAP_VIS_CELL_TILES / MAP_CHUNK_TILES;
constexpr f32 MAP_VIS_MARGIN = 240;  // how high things stand on the ground, where nothing else is said
constexpr u32 MapVisWordsPerRow(u32 level) { return ((MAP_VIS_CELLS >> level) + 31) / 32; }

struct MapVisChange {
    bool isComputed;  // other cells than before; else only the camera turned
    bool isWaterVisible;
};
MapVisChange MapVisUpdate(const Coord3f & eye, f32 waterZ);
void MapVisSetAllVisible();
void MapVisReset();  // the ground is another one
void MapVisSetMargin(f32 margin);

class MapVisCells {  // those of one level that a view sees
public:
    MapVisCells(MapView view, u32 level)
        : m_bits(MapVisGetBits(view, level)), m_words(MapVisWordsPerRow(level)),
          m_side(MAP_VIS_CELLS >> level) {
        const i32 cellsPerChunk = MAP_CHUNK_TILES / MAP_VIS_CELL_TILES >> level;
        const Coord2i chunk = MapVisGetFirstChunk();
        m_first = {chunk.x * cellsPerChunk, chunk.y * cellsPerChunk};
    }
    // Counted from the map's corner (x0, y1). Outside the window nothing is visible.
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
