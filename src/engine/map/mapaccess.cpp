// Functions of map.h that only concern one layer.
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/map/cubemap/cubemap.h"
#include "engine/map/environment/env.h"
#include "engine/map/mapint.h"
#include "engine/map/path/path.h"
#include "engine/map/props/props.h"
#include "engine/map/sight/sight.h"
#include "engine/map/terrain/terrain.h"

// --- Terrain grid -----------------------------------------------------------------------------------

Coord2f MapGetElementSize(MapElement element) {
    switch (element) {
    case MAP_ELEMENT_CHUNK: return {MAP_CHUNK_SIZE, MAP_CHUNK_SIZE};
    case MAP_ELEMENT_TILE: return {MAP_TILE_SIZE, MAP_TILE_SIZE};
    }
    // Both valid elements return from the switch, so this runs for other values. The negated
    // string literal is false, which makes the check fail, and its text names the problem. A
    // caller that divides by the size must expect zero here.
    VERIFY(!"invalid terrain element");
    return {0, 0};
}

// Null means that there is no map or that its record has no terrain. The queries below turn that
// into an empty result, so they can be called before a map is loaded.
static const TerrainRecord * GetTerrain() { return MapGetRecord() ? MapGetRecord()->terrain : nullptr; }

GrRectu MapGetTerrainVertexRect() { return GetTerrain() ? TrnGetVertexRect(GetTerrain()) : GrRectu{}; }
bool MapQueryTerrainVertexRect(const Rect2f & rect, u32 alignment, GrRectu * vertexRect, Coord2u * centre,
                               Coord2u * size) {
    // The tests run from left to right: a null vertexRect or a missing terrain ends the query with
    // false before the outputs are touched. Neither centre nor size is tested here.
    return VERIFY(vertexRect) && GetTerrain() &&
           TrnQueryVertexRect(GetTerrain(), rect, alignment, vertexRect, centre, size);
}

// Without a map, the grid has a single cell.
template <class T>
static TTileGridIter<const T> MakeEmptyGrid() {
    // The cells and the page pointer are static because the returned iterator refers to them after
    // this function has ended. There is one zeroed page for each cell type, and the const type
    // keeps callers from writing to it.
    static const T s_cells[TILE_GRID_PAGE_SIDE * TILE_GRID_PAGE_SIDE] = {};
    static const T * const s_page = s_cells;
    return TTileGridIter<const T>({&s_page, 1, 1}, {0, 0}, {0, 0});
}
TTileGridIter<const f32> MapQueryTerrainGrid(const GrRectu & vertices) {
    return GetTerrain() ? TrnHeights(GetTerrain(), vertices) : MakeEmptyGrid<f32>();
}
TTileGridIter<const u8> MapQueryTerrainTileIds(const GrRectu & vertices) {
    return GetTerrain() ? TrnTileIds(GetTerrain(), vertices) : MakeEmptyGrid<u8>();
}
const u16 * MapGetTerrainTileColors(u32 * count) {
    *count = 0;
    // The count is cleared first, so a caller that loops up to it does nothing when the result is
    // null for lack of a terrain.
    return GetTerrain() ? TrnTexGetTileColors(GetTerrain(), count) : nullptr;
}
const u32 * MapGetTerrainTileKinds(u32 * count) {
    *count = 0;
    return GetTerrain() ? TrnGetTileKinds(GetTerrain(), count) : nullptr;
}

// --- Props ------------------------------------------------------------------------------------------

// Returns the layer with all props, or null if there is no such prop.
static PropsLayer * FindPropIndex(u32 id, u32 * propIndex) {
    PropsLayer * props = MapGetRecord() ? MapGetRecord()->props : nullptr;
    *propIndex = props ? PropsFindById(props, id) : PROP_NONE;
    // The returned layer doubles as the success flag. The setters below use propIndex when it is
    // not null; otherwise the index is PROP_NONE and they ignore the call.
    return *propIndex == PROP_NONE ? nullptr : props;
}

void MapSetPropAnimation(u32 id, u32 sequence, u32 flags) {
    // The id is what callers know a prop by, while the layer works with its own index. The index
    // is looked up again on each call and not kept.
    u32 prop;
    if (PropsLayer * props = FindPropIndex(id, &prop)) PropsPlayAnim(props, prop, sequence, flags);
}
void MapSetPropColor(u32 id, const GrColorAdjustment & color) {
    u32 prop;
    if (PropsLayer * props = FindPropIndex(id, &prop)) PropsSetColor(props, prop, color);
}
void MapSetPropTeamColor(u32 id, u32 team, MapTeamColorProc painter) {
    u32 prop;
    if (PropsLayer * props = FindPropIndex(id, &prop)) PropsSetTeamColor(props, prop, team, painter);
}
void MapPropRestoreBlit(u32 id, u32 blit) {
    u32 prop;
    if (PropsLayer * props = FindPropIndex(id, &prop)) PropsRestoreBlit(props, prop, blit);
}
void MapSetPropPlaneEnabled(u32 id, u32 layer, bool isEnabled) {
    u32 prop;
    // A prop can only be found through a map record, so the record is used below without another
    // test. The layer pointer itself is not needed, because the planes belong to the path data.
    if (!FindPropIndex(id, &prop)) return;
    PathState * path = MapGetRecord()->path;
    const u32 plane = PathFindPropMap(path, prop, layer);  // 0: the prop has no such plane
    if (plane) PathSetPlaneEnabled(path, plane, isEnabled);
}
void MapSetSightState(u32 id, u32 state) {
    // The id goes to the sight layer as it is, without the lookup in the props layer that the prop
    // setters make.
    if (MapGetRecord()) SightSetPlacementState(MapGetRecord()->sight, id, state);
}
const char16_t * MapGetPropFileName(u32 index) {
    // This takes an index of the props layer, not the id that the setters take, so there is no
    // lookup by id.
    return MapGetRecord() ? PropsGetModelName(MapGetRecord()->props, index) : nullptr;
}

// --- Environment ------------------------------------------------------------------------------------

static Environment * GetEnvironment() { return MapGetRecord() ? MapGetRecord()->environment : nullptr; }

MapEnvLight MapGetEnvLight(MapLightKind kind) {
    // Without an environment the caller gets a value-initialized light, not an error.
    return GetEnvironment() ? EnvGetLight(GetEnvironment(), kind) : MapEnvLight{};
}
void MapSelectEnvLightZone(u32 zone) {
    if (GetEnvironment()) EnvSelectLightZone(GetEnvironment(), zone);
}
void MapEnvFade(u32 fromTag, u32 toTag, f32 seconds) {
    if (GetEnvironment()) EnvFade(GetEnvironment(), fromTag, toTag, seconds);
}
void MapFireworksStart(const MapFireworks & show) {
    if (GetEnvironment()) EnvFireworksStart(GetEnvironment(), show);
}
void MapFireworksStop() {
    if (GetEnvironment()) EnvFireworksStop(GetEnvironment());
}
// The height comes from the water layer but the technique from the environment, so the two have
// separate null tests.
f32 MapGetWaterHeight() { return MapGetRecord() ? MapWaterGetSurface(MapGetRecord()->water) : 0; }
u32 MapGetWaterTechnique() { return GetEnvironment() ? EnvGetWaterTechnique(GetEnvironment()) : 0; }

HGrTexture MapCubeMapFind(const Coord3f & point) {
    return MapGetRecord() ? CubeMapsFind(MapGetRecord()->cubeMap, point) : nullptr;
}
HGrTexture MapCubeMapGet(u32 selector) {  // also called without a map, to render characters
    return MapGetRecord() ? CubeMapsGet(MapGetRecord()->cubeMap, selector) : nullptr;
}

// --- Start positions --------------------------------------------------------------------------------

u32 MapMissionGetStartCount(u32 type) {
    // The type is checked after the map, so an invalid type is not reported while no map is
    // loaded. In both cases the count is 0.
    return MapGetRecord() && VERIFY(type < MAP_MISSION_START_TYPES)
               ? MapGetRecord()->mission.starts[type].Count()
               : 0;
}
const MapStartPoint * MapMissionGetStart(u32 type, u32 index) {
    // The count is 0 without a map or with an invalid type, so no index passes the comparison and
    // the record is not touched. With 4 starts, index 3 is the last one that gives a pointer. The
    // pointer leads into the map record and must not be used after the map is freed.
    return index < MapMissionGetStartCount(type) ? &MapGetRecord()->mission.starts[type][index] : nullptr;
}
void MapMissionGetCamera(Coord3f * position, Coord3f * direction) {
    // One declaration makes both an empty mission and a reference to the mission in use. Without a
    // map, the outputs get the default camera of MapMission.
    const MapMission emptyMission, &mission = MapGetRecord() ? MapGetRecord()->mission : emptyMission;
    *position = mission.cameraPosition;
    *direction = mission.cameraDirection;
}

// --- Debugging --------------------------------------------------------------------------------------

void MapToggleTerrainDebug() {
    if (MapGetRecord()) TrnToggleDebugDisplay(MapGetRecord()->terrain);
}
void MapTogglePathModel(u32 color) {
    if (MapGetRecord()) PathToggleDebugModel(MapGetRecord()->path, color);
}
void MapCyclePropVisMode() {
    if (MapGetRecord()) PropsCycleVisMode(MapGetRecord()->props);
}
void MapReportOcclusionPlanes() {
    LogMsg(LOG_INFO, "Occlusion plane rendering is only enabled for Dev. build versions.");
}

static HGrTexture CreatePathTexture(PathState * path) {
    // 0x7800 sets the upper five bits to 01111, so red is 15 of 31, and green and blue are 0.
    constexpr u16 WALL = 0x7800;  // red, 5:6:5
    Coord2u tileCounts;
    const u8 * walkableTiles = PathQueryTileMap(path, &tileCounts);
    // A null texture tells the caller that there is no tile map to draw.
    if (!walkableTiles) return nullptr;
    // All devices support powers of two.
    const Coord2u dims = {std::bit_ceil(tileCounts.x), std::bit_ceil(tileCounts.y)};
    const ImgBits image = GrImageAlloc(GR_FORMAT_RGB565, dims, 1);
    // The loops fill the image through one advancing pointer, so the pixels must follow each other
    // row by row, without padding, in the order y, then x. Each pixel takes its nearest tile at or
    // below: with 96 tiles and 128 pixels, x = 127 reads tile 127 * 96 / 128 = 95, the last one.
    // Multiplying before dividing keeps the integer division from giving 0.
    u16 * pixel = reinterpret_cast<u16 *>(image[0]);
    for (u32 y = 0; y < dims.y; ++y)
        for (u32 x = 0; x < dims.x; ++x)
            *pixel++ = walkableTiles[y * tileCounts.y / dims.y * tileCounts.x + x * tileCounts.x / dims.x]
                           ? 0
                           : WALL;
    // The flag hands the image memory to the texture, which is why it is not freed here.
    return GrTextureCreate(image, GR_FORMAT_RGB565, dims, 1, GR_TEXTURE_TRANSFER_OWNERSHIP);
}

void MapTogglePathDebugTexture() {
    MapRecord * map = MapGetRecord();
    if (!map) return;
    // The flag is part of the map record, so the choice ends with the map.
    map->isPathShown = !map->isPathShown;
    if (map->isPathShown) {
        // The texture is built each time the display is switched on, so switching it off and on
        // again shows the current tile map. The local owner gives up its handle at the end of this
        // block.
        const HandleOwner<HGrTexture> texture = CreatePathTexture(map->path);
        TrnTexSetOverlay(map->terrain, texture);
    }
    // Switching off changes the display mode but leaves the overlay set. The mode comes after the
    // overlay, so the new texture is in place when it is shown.
    TrnTexSetDisplayMode(map->terrain, map->isPathShown ? TRN_DISPLAY_OVERLAY : TRN_DISPLAY_NORMAL);
}
