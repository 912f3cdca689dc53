#include "qv/ui/game/map/mapview.h"
#include "base/archive/filepath.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "qv/agentview/avapi.h"
#include "qv/ui/game/compass/compassart.h"
#include "qv/ui/game/map/mapart.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <cmath>

constexpr f32 TURN = 6.2831853f;

// --- What lies over the whole world -----------------------------------------------------------------

static MapTexture OpenTexture(const SkinArt & art) {
    return GrTextureCreateFromFile(FilePath(art.file), GR_TEXTURE_NO_DETAIL_REDUCTION);
}

constexpr u32 OVERLAY = FRAME_TEXFLAGS_TINTED | GR_TEXFLAG_TRANSFORM;

static HGrModel BuildDarkening(const ConstWorld & world, const SkinArt & art) {
    const MapTexture texture = OpenTexture(art);
    const MapMaterial material = FrameMaterialCreate(texture, GR_TEXOP_MODULATE_INV, OVERLAY);
    return GmMapBuildQuad(world.chunks, material);
}

static HGrModel BuildClouds(const ConstWorld & world) {  // two pictures that drift across each other
    constexpr GrTexOp OPS[] = {GR_TEXOP_BLEND_ALPHA, GR_TEXOP_BLEND_ALPHA};
    constexpr u32 FLAGS[] = {OVERLAY, OVERLAY};
    constexpr i32 TRANSFORMS[] = {0, 1};
    const MapTexture first = OpenTexture(MAP_ART_CLOUDS), second = OpenTexture(MAP_ART_CLOUDS_2);
    const HGrTexture textures[] = {first, second};
    const MapMaterial material = GrMaterialCreate(ArrayLength(OPS), textures, OPS, FLAGS, nullptr, TRANSFORMS,
                                                  FRAME_MATERIAL_FLAGS, GR_SORT_DEFAULT);
    return GmMapBuildQuad(world.chunks, material);
}

// Repeats the texture, and shifts it.
static void Drift(HGrModel model, u32 slot, f32 repeats, const Coord2f & shift) {
    const GrTransformScope<GR_TRANSFORM_TEXTURE> scope;
    GrTransformTranslate(GR_TRANSFORM_TEXTURE, {shift.x, shift.y, 0});
    GrTransformScaleUniform(GR_TRANSFORM_TEXTURE, repeats);
    GrModelSetTexTransform(model, slot);
}

static f32 SideOf(const ConstWorld & world) {
    return static_cast<f32>(std::min(world.chunks.x, world.chunks.y) * MAP_CHUNK_PIXELS);
}

// --- Life -------------------------------------------------------------------------------------------

static HGrModel BuildMark(bool isArrow) {
    constexpr Rect2f UNIT = {-0.5f, -0.5f, 0.5f, 0.5f};
    const MapTexture texture = OpenTexture(COMPASS_ART_QUEST);
    const MapMaterial material = FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, MAP_TEXFLAGS);
    MapQuads quad;
    quad.Add(UNIT, {isArrow ? 0.5f : 0, 0, isArrow ? 1 : 0.5f, 1});
    const HandleOwner<HGrGeoset> geoset = quad.Create();
    return MapCreateModel(geoset, material);
}

CGmMapView::CGmMapView(u32 world, Clouds clouds)
    : m_world(ConstWorldGet(world)), m_ground(world), m_chunks(world), m_frontier(world) {
    constexpr f32 GRAIN = 192;  // of the map, a repeat
    const auto & bounds = m_world.bounds;
    m_bounds = m_cover = {static_cast<f32>(bounds.x0), -static_cast<f32>(bounds.y1),
                          static_cast<f32>(bounds.x1), -static_cast<f32>(bounds.y0)};
    if (clouds == WITH_CLOUDS) {
        m_clouds = BuildClouds(m_world);
        m_shadows = BuildDarkening(m_world, MAP_ART_SHADOWS);
    }
    m_grain = BuildDarkening(m_world, MAP_ART_GRAIN);
    Drift(m_grain, 0, SideOf(m_world) / GRAIN, {0, 0});
    BuildFade();

    m_steps = GrDynasetCreate(MAP_FVF, 0);
    const MapTexture step = OpenTexture(MAP_ART_STEP);
    const MapMaterial material = FrameMaterialCreate(step, GR_TEXOP_BLEND_ALPHA, MAP_TEXFLAGS);
    m_trail = MapCreateModel(m_steps.Get(), material);
    for (u32 mark = 0; mark < MARKS; ++mark) m_marks[mark].model = BuildMark(mark == ARROW);
    Update(0);
}

void CGmMapView::Update(f32 seconds) {
    constexpr f32 A_REPEAT = 6144, SPEED = 0.01f, MARK_TURN = 16;  // seconds
    m_clock += seconds;
    m_chunks.Update(seconds);
    if (m_clouds) {
        const f32 repeats = SideOf(m_world) / A_REPEAT, way = SPEED * m_clock;
        Drift(m_clouds, 0, repeats, {-way, way});
        Drift(m_clouds, 1, 1.5f * repeats, {-way / 2, way / 2});
        Drift(m_shadows, 0, 3 * repeats, {-way, way});
    }
    f32 & angle = m_marks[STAR].angle;
    if (GmMapIsValidPoint(m_marks[STAR].point)) angle = std::fmod(angle - seconds * TURN / MARK_TURN, TURN);
}

void CGmMapView::UpdateExplored(const Coord2f & point) {
    constexpr f32 AROUND = 5000 / GM_MAP_UNITS;
    if (!GmMapIsValidPoint(point)) return;
    const Rect2f rect = {point.x - AROUND, point.y - AROUND, point.x + AROUND, point.y + AROUND};
    m_ground.UpdateExplored(rect);
    m_chunks.UpdateExplored(rect);
}

void CGmMapView::SetTransparency(f32 opacity) { m_opacity = std::clamp(opacity, 0.0f, 1.0f); }
void CGmMapView::SetDetailAmount(f32 amount) { m_detail = std::clamp(amount, 0.0f, 1.0f); }

// --- Edges ------------------------------------------------------------------------------------------

void CGmMapView::BuildFade() {
    constexpr f32 WIDE = 85, NARROW = 16;
    const auto & own = m_world.bounds;
    const f32 inset = 4 * (static_cast<f32>(std::max({m_world.parchments.x, m_world.parchments.y, 1u})) - 1);
    const Rect2f rect = {m_bounds.x0 + inset, m_bounds.y0 + inset, m_bounds.x1 - inset, m_bounds.y1 - inset};
    const bool isInWorld = m_bounds.x0 < static_cast<f32>(own.x1) && m_bounds.x1 > static_cast<f32>(own.x0) &&
                           -m_bounds.y1 < static_cast<f32>(own.y1) && -m_bounds.y0 > static_cast<f32>(own.y0);
    m_fade.Build(rect, isInWorld ? WIDE : NARROW, m_cover);
}

void CGmMapView::SetViewRect(const Rect2f & rect) {
    const Rect2f plane = MapPlaneRect(rect);
    const Rect2f cover = {std::min(m_cover.x0, plane.x0), std::min(m_cover.y0, plane.y0),
                          std::max(m_cover.x1, plane.x1), std::max(m_cover.y1, plane.y1)};
    m_view = rect;
    if (cover == m_cover) return;
    m_cover = cover;
    BuildFade();
}

void CGmMapView::SetBounds(const ConstRect & bounds) {
    const Rect2f plane = {static_cast<f32>(bounds.x0), -static_cast<f32>(bounds.y1),
                          static_cast<f32>(bounds.x1), -static_cast<f32>(bounds.y0)};
    if (plane == m_bounds) return;
    m_bounds = m_cover = plane;
    BuildFade();
}

// --- Marks ------------------------------------------------------------------------------------------

void CGmMapView::SetMarkers(u32 quest, const Coord2f & arrow, const Coord2f & mark) {
    m_quest = quest;
    m_marks[ARROW].point = arrow, m_marks[STAR].point = mark;
    m_marks[ARROW].angle = 0;
    if (!GmMapIsValidPoint(arrow) || !GmMapIsValidRect(m_mapRect)) return;
    // Out of the map; where the player stands between its middle and the arrow, away from him.
    const Coord2f middle = GmMapRectMiddle(m_mapRect);
    const Coord2f out = {arrow.x - middle.x, arrow.y - middle.y};
    const Coord2f away = {arrow.x - m_player.x, arrow.y - m_player.y};
    const Coord2f way = out.x * away.x + out.y * away.y < 0 ? away : out;
    m_marks[ARROW].angle = std::atan2(-way.y, way.x);
}

void CGmMapView::SetPlayerPos(const Coord2f & point) {
    const bool isFirst = m_player.x == 0 && m_player.y == 0;
    m_player = point;
    if (isFirst) SetMarkers(m_quest, m_marks[ARROW].point, m_marks[STAR].point);
}

void CGmMapView::DrawMarker() {
    constexpr f32 SIZE = 24, NEAR = 36;
    const auto & mark = m_marks[m_shownMark];
    if (!GmMapIsValidPoint(mark.point)) return;
    const f32 distance = std::hypot(mark.point.x - m_player.x, mark.point.y - m_player.y);
    const f32 nearness = m_detail >= 1 ? std::min(distance / NEAR, 1.0f) : 1;
    MapPlaceModel(mark.model, mark.point, SIZE * m_markScale, mark.angle);
    GrModelSetColor(mark.model, MapWhite(MapAlpha(m_markOpacity * nearness)));
    MapScene(m_view).Draw(mark.model);
}

// --- The player's steps -----------------------------------------------------------------------------

void CGmMapView::BuildTrail() {
    constexpr f32 CELL = 1152 / GM_MAP_UNITS, PARTS = 63, HALF = 4;
    constexpr u32 MOST = 16384;
    u32 columns = 0, rows = 0;
    const u16 * grid = AvGetExploredGrid(&columns, &rows);
    if (!grid || !columns || !rows) return;
    const Coord2f corner = {static_cast<f32>(m_mapRect.x0), static_cast<f32>(m_mapRect.y1)};
    const auto cellOf = [](f32 way, u32 count) {
        return std::min(MathFloorToUnsigned(way / CELL), count - 1);
    };
    const Coord2u cell = {cellOf(m_player.x - corner.x, columns), cellOf(corner.y - m_player.y, rows)};
    if (cell.x == m_trailCell.x && cell.y == m_trailCell.y) return;
    m_trailCell = cell;

    TArray<MapVertex> vertices;
    TArray<u16> indices;
    for (u32 i = 0; i < columns * rows && vertices.Count() < 4 * MOST - 4; ++i) {
        const u32 word = grid[i];
        if (!word) continue;
        const f32 x = corner.x + CELL * (static_cast<f32>(word & 63) / PARTS + static_cast<f32>(i % columns));
        const f32 y =
            corner.y - CELL * (static_cast<f32>(word >> 6 & 63) / PARTS + static_cast<f32>(i / columns));
        const u32 first = vertices.Count();
        vertices.Add({{x - HALF, -y - HALF, 0}, {0, 0}}), vertices.Add({{x + HALF, -y - HALF, 0}, {1, 0}});
        vertices.Add({{x - HALF, HALF - y, 0}, {0, 1}}), vertices.Add({{x + HALF, HALF - y, 0}, {1, 1}});
        for (const u32 each : {0u, 3u, 2u, 0u, 1u, 3u}) indices.Add(static_cast<u16>(first + each));
    }
    void * const locked = GrDynasetLockVertices(m_steps, vertices.Count());
    if (locked) MemCopy(locked, vertices.Data(), usize{vertices.Count()} * sizeof(MapVertex));
    GrDynasetUnlockVertices(m_steps, {0, -static_cast<f32>(m_world.chunks.y * MAP_CHUNK_PIXELS), 0},
                            {static_cast<f32>(m_world.chunks.x * MAP_CHUNK_PIXELS), 0, 0});
    GrDynasetSetIndices(m_steps, indices.Count(), indices.Data());
}

// --- A picture --------------------------------------------------------------------------------------

// From far above, what is known of the land; the nearer it comes, the more its details show through.
void CGmMapView::AddGround(TArray<HGrModel> * models, const MapScene & scene) {
    const f32 details = std::sqrt(std::sqrt(m_detail)), satellite = 1 - m_detail;
    if (const HGrModel parchment = m_ground.Parchment()) {
        GrModelSetColor(parchment, MapWhite(MapAlpha(m_opacity)));
        scene.Draw(parchment);
    }
    if (m_detail > 0) {
        m_chunks.Collect(details * m_opacity, models);
        scene.Draw(models->Count(), models->Data());
        models->Clear();
        m_shownMark = GmMapIsValidPoint(m_marks[ARROW].point) ? ARROW : STAR;
        m_markOpacity = details * m_opacity;
    }
    if (m_detail >= 1) return;
    if (const HGrModel land = m_ground.Satellite()) {
        GrModelSetColor(land, MapWhite(MapAlpha(satellite * m_opacity)));
        scene.Draw(land);
    }
    m_shownMark = STAR;
    m_markOpacity = satellite * m_opacity;
}

void CGmMapView::Draw() {
    constexpr f32 CLEAR_FROM = 0.75f, CLEAR_AT = 0.95f;
    const MapScene scene(m_view);
    TArray<HGrModel> models;
    if (m_hasTrail) BuildTrail();
    AddGround(&models, scene);
    m_frontier.Collect(&models);
    for (const HGrModel band : models) GrModelSetColor(band, MapWhite(MapAlpha(m_opacity)));
    scene.Draw(models.Count(), models.Data());

    const auto draw = [&](HGrModel model, u32 color) {
        if (!model) return;
        GrModelSetColor(model, color);
        scene.Draw(model);
    };
    const f32 clouds = std::clamp(1 - (m_detail - CLEAR_FROM) / (CLEAR_AT - CLEAR_FROM), 0.0f, 1.0f);
    draw(m_grain, MapGrey(MapAlpha(m_detail * m_opacity)));
    draw(m_shadows, MapGrey(MapAlpha(m_detail * m_opacity)));
    draw(m_clouds, MapWhite(MapAlpha(clouds * m_opacity)));
    if (m_hasTrail) draw(m_trail, MapWhite(MapAlpha(m_detail * m_opacity)));
    draw(m_fade.Model(), MapGrey(MapAlpha(m_opacity)));
}
