#include "engine/map/zones/zones.h"
#include "engine/gr/model/grmodel.h"
#include "engine/map/terrain/terrain.h"
#include "engine/map/zones/zonefield.h"
#include "engine/map/zones/zonegrass.h"
#include <cmath>

static u32 s_detail = 1;  // multiplies the view distances

void ZonesSetDetail(u32 detail) { s_detail = std::max(1u, detail); }

// Per level; ground cover has its own in zonegrass.cpp.
static constexpr u32 VIEW_DISTANCES[ZONE_LEVEL_COUNT] = {0, 4416, 7296, 12288, 15360};

struct ZoneWindows {
    u32 cells[ZONE_LEVEL_COUNT];  // per side
};
static ZoneWindows GetWindowSides(u32 detail) {
    ZoneWindows windows = {};
    for (u32 level = 1; level < ZONE_LEVEL_COUNT; ++level)
        windows.cells[level] =
            2 * (detail * VIEW_DISTANCES[level] / static_cast<u32>(ZoneCellSize(level)) + 1);
    return windows;
}

struct ZonesLayer {
    ZonesLayer(const Rect2f & rect, u32 detailFactor)
        : mapRect(rect), detail(detailFactor), field(rect, data, GetWindowSides(detailFactor).cells) {}

    Rect2f mapRect;
    u32 detail;
    ZoneData data;
    ZoneField field;
    std::unique_ptr<ZoneGrass> grass;
    const TerrainRecord * terrain = nullptr;
    bool isFadingEnabled = true;
    ViewLine view;
};

// --- Creation ---------------------------------------------------------------------------------------

ZonesLayer * ZonesCreate(const Rect2f & mapRect, u32) { return new ZonesLayer(mapRect, s_detail); }

ZonesLayer * ZonesCreateFromData(const Rect2f & mapRect, u32 mapFlags, MsReader data,
                                 const MapFileNames & names) {
    ZonesLayer * zones = ZonesCreate(mapRect, mapFlags);
    if (ZoneDataRead(data, names, &zones->data)) {
        zones->grass = std::make_unique<ZoneGrass>(mapRect, zones->data, zones->detail);
        return zones;
    }
    delete zones;
    return nullptr;
}

void ZonesDestroy(ZonesLayer * zones) { delete zones; }

void ZonesGetModelFiles(const ZonesLayer * zones, TArray<u32> * files) {
    const ZoneData & data = zones->data;
    for (const ZoneLayer & layer : data.layers)
        for (u32 i = 0; layer.level && i < layer.entryCount; ++i)
            files->Add(data.models[data.entries[layer.firstEntry + i].model].fileId);
}

void ZonesSetTerrain(ZonesLayer * zones, TerrainRecord * terrain) {
    if (!VERIFY(zones)) return;
    zones->terrain = terrain;
    zones->field.SetTerrain(terrain);
    if (zones->grass) zones->grass->Clear();
}
void ZonesSetViewFade(ZonesLayer * zones, bool isOn) {
    if (VERIFY(zones)) zones->isFadingEnabled = isOn;
}

void ZonesUpdate(ZonesLayer * zones, const Coord3f & eye, const Coord3f & target) {
    if (!VERIFY(zones)) return;
    zones->view = ViewGetLine(eye, target);
}

// --- Plants -----------------------------------------------------------------------------------------

static void LoadModel(ZonesLayer * zones, ZonePlant * plant) {
    constexpr f32 MAX_SHADED_RADIUS = 76.8f;  // larger plants rise above the terrain's shadow
    const ZoneModel & model = zones->data.models[plant->entry->model];
    const bool isShaded = plant->layer->radius <= MAX_SHADED_RADIUS &&
                          TrnQueryTexelOpaque(zones->terrain, {plant->position.x, plant->position.y});
    plant->model = ModelLoad(model.name.path, plant->position, isShaded ? MODEL_LOAD_IN_SHADOW : 0);
    ModelSetCategory(plant->model, MODEL_CATEGORY_ZONE);
    ModelSetPosition(plant->model, plant->position, plant->orientation.forward, plant->orientation.up);
    if (plant->scale != 1) ModelSetScale(plant->model, plant->scale);
}

// Distance from which a plant starts to fade.
static f32 GetFadeStart(const ZoneLayer & layer, f32 maxDistance) {
    constexpr f32 FADE_DISTANCES[] = {500, 1000, 2000}, DEFAULT_FADE_DISTANCE = 1000;
    return std::max(maxDistance / 2,
                    maxDistance - (layer.band < ArrayLength(FADE_DISTANCES) ? FADE_DISTANCES[layer.band]
                                                                            : DEFAULT_FADE_DISTANCE));
}

// Far plants fade toward the view distance, near ones when they block the view of the camera's target.
static void UpdateFade(ZonesLayer * zones, ZonePlant * plant, f32 distance, f32 maxDistance, f32 seconds,
                       u32 modelCount, const HGrModel * models) {
    const f32 fadeStart = GetFadeStart(*plant->layer, maxDistance);
    u32 alpha = 255;
    if (distance > fadeStart) {
        alpha = MathRoundToUnsigned(
            255 * std::clamp((maxDistance - distance) / (maxDistance - fadeStart), 0.0f, 1.0f));
    } else if (plant->layer->level > 1) {
        ZoneModel & model = zones->data.models[plant->entry->model];
        ViewOccluderReadModel(plant->model, &model.occluder);
        plant->fade.Update(zones->isFadingEnabled
                               ? ViewGetObstruction(zones->view, model.occluder, plant->position,
                                                    plant->scale, modelCount, models)
                               : VIEW_FREE,
                           seconds);
        alpha = plant->fade.Alpha();
    }
    if (std::exchange(plant->alpha, alpha) != alpha) ModelSetAlpha(plant->model, alpha);
}

// --- Rendering --------------------------------------------------------------------------------------

static void AddPlantModels(ZonesLayer * zones, ZonePlant * plant, MapView view, f32 seconds, u32 frame,
                           TArray<HGrModel> * models) {
    const u32 level = plant->layer->level, firstModel = models->Count();
    const f32 maxDistance = static_cast<f32>(zones->detail * VIEW_DISTANCES[level]);
    const f32 x = plant->position.x - zones->view.eye.x, y = plant->position.y - zones->view.eye.y;
    const f32 distance = std::sqrt(x * x + y * y);
    if (distance >= maxDistance) return;
    if (!plant->model) LoadModel(zones, plant);
    // A plant can be visible in both views, but must only advance once per frame.
    const f32 elapsedSeconds = std::exchange(plant->lastAnimatedFrame, frame) == frame ? 0 : seconds;
    ModelAnimate(plant->model, elapsedSeconds, models,
                 view == MAP_VIEW_REFLECTION ? MODEL_ANIMATE_SECOND_VIEW : 0);
    if (view == MAP_VIEW_NORMAL)
        UpdateFade(zones, plant, distance, maxDistance, seconds, models->Count() - firstModel,
                   models->Data() + firstModel);
    if (plant->alpha == VIEW_HIDDEN_ALPHA) models->SetCount(firstModel);
}

namespace {
class VisibleCells {  // the visibility grid, with cells of the same size as those of a level
public:
    VisibleCells(const ZonesLayer & zones, MapView view, u32 level)
        : m_cells(view, level - 1), m_mapRect(zones.mapRect), m_size(ZoneCellSize(level)) {}
    Coord2i ToCell(const Coord2f & point) const {  // row 0 is at the top
        return {MathFloorToInt((point.x - m_mapRect.x0) / m_size),
                MathFloorToInt((m_mapRect.y1 - point.y) / m_size)};
    }
    bool Has(const Coord2i & cell) const { return m_cells.Has(cell.x, cell.y); }

private:
    MapVisCells m_cells;
    const Rect2f & m_mapRect;
    f32 m_size;
};
}  // namespace

static void AddLevelModels(ZonesLayer * zones, u32 level, MapView view, f32 seconds, u32 frame,
                           TArray<HGrModel> * models) {
    // Varies the speed, so that neighbouring trees do not sway in sync.
    static constexpr f32 SPEEDS[] = {1.0f, 1.01f, 0.99f, 1.005f};
    const f32 cellSize = ZoneCellSize(level);
    const i32 radius =
        static_cast<i32>(zones->detail * VIEW_DISTANCES[level] / static_cast<u32>(cellSize)) + 1;
    const Coord3f & eye = zones->view.eye;
    const Coord2i eyeCell = {MathFloorToInt(eye.x / cellSize), MathFloorToInt(eye.y / cellSize)};
    const VisibleCells visible(*zones, view, level);
    const Coord2i firstCell = {eyeCell.x - radius, eyeCell.y - radius};
    const Coord2i firstVisibilityCell = visible.ToCell({(static_cast<f32>(firstCell.x) + 0.5f) * cellSize,
                                                        (static_cast<f32>(firstCell.y) + 0.5f) * cellSize});
    for (i32 y = firstCell.y; y < eyeCell.y + radius; ++y)
        for (i32 x = firstCell.x; x < eyeCell.x + radius; ++x) {
            if (!visible.Has(
                    {firstVisibilityCell.x + x - firstCell.x, firstVisibilityCell.y - (y - firstCell.y)}))
                continue;
            const ZoneCell & zoneCell = zones->field.GetOrGenerateCell(level, {x, y});
            for (u32 i = 0; i < zoneCell.count; ++i)
                AddPlantModels(zones, &zoneCell.plants[i], view,
                               seconds * SPEEDS[(static_cast<u32>(x + y) + i) % 4], frame, models);
        }
}

void ZonesRender(ZonesLayer * zones, MapView view, f32 seconds, f32 wind, u32 frame,
                 TArray<HGrModel> * models) {
    constexpr f32 MAX_COORD = 1e6f;
    if (!VERIFY(zones && models) || zones->data.areas.IsEmpty() || !zones->terrain) return;
    const Coord3f & eye = zones->view.eye;
    if (!(std::abs(eye.x) < MAX_COORD && std::abs(eye.y) < MAX_COORD)) return;
    for (u32 level = ZONE_LEVEL_COUNT - 1; level; --level)
        AddLevelModels(zones, level, view, seconds, frame, models);

    constexpr u32 CLUSTER_LEVEL = 2;
    const VisibleCells visible(*zones, view, CLUSTER_LEVEL);
    zones->grass->AddModels(
        &zones->field, zones->terrain, eye,
        [&](const Rect2f & rect) {
            return visible.Has(visible.ToCell({(rect.x0 + rect.x1) / 2, (rect.y0 + rect.y1) / 2}));
        },
        models);
    if (view == MAP_VIEW_NORMAL) zones->grass->UpdateWind(seconds, wind);
}

// --- Whole map --------------------------------------------------------------------------------------

void ZonesGetPlacements(ZonesLayer * zones, u32 lowestLevel, ZonePlantFilter filter,
                        TArray<ZonePlacement> * placements) {
    // Cells per side that are processed together, so that cached cells of higher levels are reused.
    constexpr i32 BLOCK_SIDE = 16;
    if (!VERIFY(zones && placements && lowestLevel && lowestLevel < ZONE_LEVEL_COUNT)) return;
    if (zones->data.areas.IsEmpty()) return;
    const auto addPlacement = [&](const ZonePlant & plant) {
        ZoneModel & model = zones->data.models[plant.entry->model];
        ZoneModelRead(&model);
        const f32 radius = plant.scale * model.radius;
        if (plant.entry->flags & ZONE_NO_OBSTACLE || (filter == ZONES_ONLY_OBSTACLES && !radius)) return;
        placements->Add({.file = model.name.path,
                         .position = plant.position,
                         .forward = plant.orientation.forward,
                         .up = plant.orientation.up,
                         .radius = radius,
                         .scale = plant.scale});
    };
    for (u32 level = lowestLevel; level < ZONE_LEVEL_COUNT; ++level) {
        const f32 cellSize = ZoneCellSize(level);
        const Rect2f rect = zones->mapRect;
        const Coord2i firstCell = {MathFloorToInt(rect.x0 / cellSize), MathFloorToInt(rect.y0 / cellSize)};
        const Coord2i endCell = {MathCeilToInt(rect.x1 / cellSize), MathCeilToInt(rect.y1 / cellSize)};
        for (i32 y0 = firstCell.y; y0 < endCell.y; y0 += BLOCK_SIDE)
            for (i32 x0 = firstCell.x; x0 < endCell.x; x0 += BLOCK_SIDE)
                for (i32 y = y0; y < std::min(y0 + BLOCK_SIDE, endCell.y); ++y)
                    for (i32 x = x0; x < std::min(x0 + BLOCK_SIDE, endCell.x); ++x) {
                        const ZoneCell & cell = zones->field.GetOrGenerateCell(level, {x, y});
                        for (u32 i = 0; i < cell.count; ++i) addPlacement(cell.plants[i]);
                    }
    }
}
