/*
 * Draws one world as a stack of models that are built once and then only tinted, moved or
 * refilled. The setters store the view, the detail amount and the opacity, Update advances the
 * animations, and Draw paints terrain, frontier, grain, clouds, trail and edge fade from bottom to
 * top. DrawMarker is separate, but uses the marker choice and opacity that DrawTerrain stored, so
 * Draw has to run first. Map points have y pointing up; the models lie in a plane where y is
 * negated, which is why rectangles swap their y edges on conversion.
 */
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

constexpr f32 TWO_PI = 6.2831853f;

// --- Layers over the whole world --------------------------------------------------------------------

static MapTexture LoadArtTexture(const SkinArt & art) {
    return GrTextureCreateFromFile(FilePath(art.file), GR_TEXTURE_NO_DETAIL_REDUCTION);
}

constexpr u32 OVERLAY_TEXFLAGS = FRAME_TEXFLAGS_TINTED | GR_TEXFLAG_TRANSFORM;

// The strength of such a layer is set in Draw through a grey level, not through alpha as for the
// other layers.
static HGrModel BuildDarkeningLayer(const ConstWorld & world, const SkinArt & art) {
    const MapTexture texture = LoadArtTexture(art);
    const MapMaterial material = FrameMaterialCreate(texture, GR_TEXOP_MODULATE_INV, OVERLAY_TEXFLAGS);
    return GmMapBuildQuad(world.chunks, material);
}

// Two cloud textures that drift in different directions.
static HGrModel BuildCloudLayer(const ConstWorld & world) {
    constexpr GrTexOp OPS[] = {GR_TEXOP_BLEND_ALPHA, GR_TEXOP_BLEND_ALPHA};
    constexpr u32 FLAGS[] = {OVERLAY_TEXFLAGS, OVERLAY_TEXFLAGS};
    // Gives each texture its own transform, so that Update can scale and shift the two separately
    // although they share the quad's coordinates.
    constexpr i32 TRANSFORMS[] = {0, 1};
    const MapTexture firstClouds = LoadArtTexture(MAP_ART_CLOUDS),
                     secondClouds = LoadArtTexture(MAP_ART_CLOUDS_2);
    const HGrTexture textures[] = {firstClouds, secondClouds};
    const MapMaterial material = GrMaterialCreate(ArrayLength(OPS), textures, OPS, FLAGS, GR_SAME_TEX_COORDS,
                                                  TRANSFORMS, FRAME_MATERIAL_FLAGS, GR_SORT_DEFAULT);
    return GmMapBuildQuad(world.chunks, material);
}

enum TextureSlot : u32 {
    FIRST_TEXTURE,
    SECOND_TEXTURE,
};
// Replaces the whole texture transform of one slot, so callers pass the total offset since the
// start and not a step.
static void SetTextureRepeat(HGrModel model, TextureSlot textureSlot, f32 repeats, const Coord2f & offset) {
    const GrTransformScope<GR_TRANSFORM_TEXTURE> scope;
    GrTransformTranslate(GR_TRANSFORM_TEXTURE, {offset.x, offset.y, 0});
    GrTransformScaleUniform(GR_TRANSFORM_TEXTURE, repeats);
    GrModelSetTexTransform(model, textureSlot);
}

// Scales are derived from the shorter side, so patterns keep their size in map pixels on worlds of
// any size. With a side of 6144 pixels the grain gets 6144 / 192 = 32 repeats and the first clouds
// get 1.
static f32 GetShorterSide(const ConstWorld & world) {
    return static_cast<f32>(std::min(world.chunks.x, world.chunks.y) * MAP_CHUNK_PIXELS);
}

// --- Creation and updates ---------------------------------------------------------------------------

static HGrModel BuildMarker(bool isArrow) {
    // One unit wide and centred on the origin, so that the scale in DrawMarker is directly the
    // marker's size, and it turns around its middle.
    constexpr Rect2f UNIT = {-0.5f, -0.5f, 0.5f, 0.5f};
    const MapTexture texture = LoadArtTexture(COMPASS_ART_QUEST);
    const MapMaterial material = FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, MAP_TEXFLAGS);
    MapQuads quad;
    // The texture has the star on the left, and the arrow on the right.
    quad.Add(UNIT, {isArrow ? 0.5f : 0, 0, isArrow ? 1 : 0.5f, 1});
    const HandleOwner<HGrGeoset> geoset = quad.CreateGeoset();
    return MapCreateModel(geoset, material);
}

CGmMapView::CGmMapView(u32 world, Clouds clouds)
    : m_world(ConstWorldGet(world)), m_ground(world), m_chunks(world), m_frontier(world) {
    constexpr f32 GRAIN_REPEAT = 192;  // map pixels
    const auto & bounds = m_world.bounds;
    // Without a call to SetBounds the fade starts at the edge of the world. Both rectangles must
    // be set before BuildEdgeFade reads them.
    m_bounds = m_fadedRect = {static_cast<f32>(bounds.x0), -static_cast<f32>(bounds.y1),
                              static_cast<f32>(bounds.x1), -static_cast<f32>(bounds.y0)};
    if (clouds == WITH_CLOUDS) {
        m_clouds = BuildCloudLayer(m_world);
        m_cloudShadows = BuildDarkeningLayer(m_world, MAP_ART_SHADOWS);
    }
    m_grain = BuildDarkeningLayer(m_world, MAP_ART_GRAIN);
    SetTextureRepeat(m_grain, FIRST_TEXTURE, GetShorterSide(m_world) / GRAIN_REPEAT, {0, 0});
    BuildEdgeFade();

    // The geometry must exist before the model that uses it. It stays empty until BuildTrail fills
    // it.
    m_trailGeometry = GrDynasetCreate(MAP_FVF);
    const MapTexture footprint = LoadArtTexture(MAP_ART_STEP);
    const MapMaterial material = FrameMaterialCreate(footprint, GR_TEXOP_BLEND_ALPHA, MAP_TEXFLAGS);
    m_trail = MapCreateModel(m_trailGeometry.Get(), material);
    // Star and arrow have separate models, because they show different halves of the texture.
    for (u32 marker = 0; marker < MARKERS; ++marker) m_markers[marker].model = BuildMarker(marker == ARROW);
    // Sets the scale of the cloud textures, which otherwise would be missing until the first real
    // update.
    Update(0);
}

void CGmMapView::Update(f32 seconds) {
    constexpr f32 CLOUD_REPEAT = 6144;  // map pixels
    constexpr f32 CLOUD_REPEATS_PER_SECOND = 0.01f, STAR_ROTATION_SECONDS = 16;
    m_clockSeconds += seconds;
    m_chunks.Update(seconds);
    // Clouds and shadows are created together, so one test covers both.
    if (m_clouds) {
        // The offset comes from the total time, so it doesn't depend on the frame rate: after 100
        // seconds the drift is 1. The second texture is scaled by 1.5 and shifted half as far, so
        // the two slide over each other and their pattern keeps changing.
        const f32 repeats = GetShorterSide(m_world) / CLOUD_REPEAT,
                  drift = CLOUD_REPEATS_PER_SECOND * m_clockSeconds;
        SetTextureRepeat(m_clouds, FIRST_TEXTURE, repeats, {-drift, drift});
        SetTextureRepeat(m_clouds, SECOND_TEXTURE, 1.5f * repeats, {-drift / 2, drift / 2});
        SetTextureRepeat(m_cloudShadows, FIRST_TEXTURE, 3 * repeats, {-drift, drift});
    }
    f32 & angle = m_markers[STAR].angle;
    // One turn takes 16 seconds, so 4 seconds change the angle by a quarter turn. The remainder
    // keeps the angle within one turn, so that it doesn't lose precision over time. A hidden star
    // stands still.
    if (GmMapIsValidPoint(m_markers[STAR].point))
        angle = std::fmod(angle - seconds * TWO_PI / STAR_ROTATION_SECONDS, TWO_PI);
}

void CGmMapView::UpdateExplored(const Coord2f & point) {
    // Dividing by the size of a map pixel turns the margin into map pixels, the unit of point.
    constexpr f32 MARGIN = 5000 / GM_MAP_PIXEL_SIZE;
    if (!GmMapIsValidPoint(point)) return;
    const Rect2f rect = {point.x - MARGIN, point.y - MARGIN, point.x + MARGIN, point.y + MARGIN};
    // Ground and chunks get the same rectangle, so that both levels of detail show the same
    // explored area.
    m_ground.UpdateExplored(rect);
    m_chunks.UpdateExplored(rect);
}

void CGmMapView::SetOpacity(f32 opacity) { m_opacity = std::clamp(opacity, 0.0f, 1.0f); }
// DrawTerrain relies on this range: it takes a root of the amount, and uses 1 minus the amount as
// an opacity.
void CGmMapView::SetDetailAmount(f32 amount) { m_detailAmount = std::clamp(amount, 0.0f, 1.0f); }

// --- Edges ------------------------------------------------------------------------------------------

void CGmMapView::BuildEdgeFade() {
    constexpr f32 WIDE_FADE = 85, NARROW_FADE = 16, OVERLAP_PER_TILE = 4;
    const auto & worldBounds = m_world.bounds;
    // The parchment's tiles overlap, so that it ends before the bounds.
    const f32 edgeInset =
        OVERLAP_PER_TILE * (static_cast<f32>(std::max({m_world.parchments.x, m_world.parchments.y, 1u})) - 1);
    const Rect2f rect = {m_bounds.x0 + edgeInset, m_bounds.y0 + edgeInset, m_bounds.x1 - edgeInset,
                         m_bounds.y1 - edgeInset};
    // m_bounds is in the plane and worldBounds in map points, so y is negated back before
    // comparing. Bounds that merely touch the world don't count as overlapping and get the narrow
    // fade.
    const bool overlapsWorld =
        m_bounds.x0 < static_cast<f32>(worldBounds.x1) && m_bounds.x1 > static_cast<f32>(worldBounds.x0) &&
        -m_bounds.y1 < static_cast<f32>(worldBounds.y1) && -m_bounds.y0 > static_cast<f32>(worldBounds.y0);
    m_edgeFade.Build(rect, overlapsWorld ? WIDE_FADE : NARROW_FADE, m_fadedRect);
}

// The faded area only grows here, to the union of the old area and the view. Panning or zooming
// inside it therefore needs no new geometry; SetBounds shrinks it again.
void CGmMapView::SetViewRect(const Rect2f & rect) {
    const Rect2f planeRect = MapRectToPlane(rect);
    const Rect2f coveredRect = {
        std::min(m_fadedRect.x0, planeRect.x0), std::min(m_fadedRect.y0, planeRect.y0),
        std::max(m_fadedRect.x1, planeRect.x1), std::max(m_fadedRect.y1, planeRect.y1)};
    // Stored before the early return, because Draw and DrawMarker need the current view even if
    // the fade stays as it is.
    m_viewRect = rect;
    if (coveredRect == m_fadedRect) return;
    m_fadedRect = coveredRect;
    BuildEdgeFade();
}

void CGmMapView::SetBounds(const ConstRect & bounds) {
    const Rect2f planeRect = {static_cast<f32>(bounds.x0), -static_cast<f32>(bounds.y1),
                              static_cast<f32>(bounds.x1), -static_cast<f32>(bounds.y0)};
    if (planeRect == m_bounds) return;
    // Drops the area gathered for the old bounds. The next SetViewRect extends it to the view
    // again.
    m_bounds = m_fadedRect = planeRect;
    BuildEdgeFade();
}

// --- Quest marker -----------------------------------------------------------------------------------

void CGmMapView::SetMarkers(u32 quest, const Coord2f & arrow, const Coord2f & star) {
    m_quest = quest;
    // Either point may be GM_MAP_NOWHERE, which hides that marker. The star's angle is left alone,
    // so it keeps turning smoothly when the quest changes.
    m_markers[ARROW].point = arrow, m_markers[STAR].point = star;
    m_markers[ARROW].angle = 0;
    // Without a valid map rectangle there is no centre to point away from, so SetMapRect has to
    // come before an arrow is set.
    if (!GmMapIsValidPoint(arrow) || !GmMapIsValidRect(m_mapRect)) return;
    // The arrow points away from the map's centre, or, if the player is beyond the arrow, away from the player.
    const Coord2f centre = GmMapRectCentre(m_mapRect);
    const Coord2f awayFromCentre = {arrow.x - centre.x, arrow.y - centre.y};
    const Coord2f awayFromPlayer = {arrow.x - m_playerPoint.x, arrow.y - m_playerPoint.y};
    // A negative dot product means that the two directions oppose each other. With the centre at
    // (0, 0) and the arrow at (10, 0), a player at (4, 0) gives 60 and the direction from the
    // centre; a player at (15, 0) gives -50 and the direction from the player.
    const Coord2f direction = awayFromCentre.x * awayFromPlayer.x + awayFromCentre.y * awayFromPlayer.y < 0
                                  ? awayFromPlayer
                                  : awayFromCentre;
    m_markers[ARROW].angle = std::atan2(-direction.y, direction.x);
}

void CGmMapView::SetPlayerPoint(const Coord2f & point) {
    // The point (0, 0) stands for a position that isn't known yet. The arrow's direction is worked
    // out again once, when the first real position arrives; later moves don't turn it.
    const bool wasUnknown = m_playerPoint.x == 0 && m_playerPoint.y == 0;
    m_playerPoint = point;
    if (wasUnknown) SetMarkers(m_quest, m_markers[ARROW].point, m_markers[STAR].point);
}

void CGmMapView::DrawMarker() {
    constexpr f32 SIZE = 24, FADE_DISTANCE = 36;
    const auto & marker = m_markers[m_visibleMarker];
    if (!GmMapIsValidPoint(marker.point)) return;
    const f32 distance = std::hypot(marker.point.x - m_playerPoint.x, marker.point.y - m_playerPoint.y);
    // At full detail the marker fades as the player comes near, so that it doesn't cover the goal:
    // at distance 9 it has a quarter of its opacity. While the satellite image is visible the
    // distance has no effect.
    const f32 distanceOpacity = m_detailAmount >= 1 ? std::min(distance / FADE_DISTANCE, 1.0f) : 1;
    MapSetModelTransform(marker.model, marker.point, SIZE * m_markerScale, marker.angle);
    GrModelSetColor(marker.model, MapWhiteWithAlpha(MapOpacityToByte(m_markerOpacity * distanceOpacity)));
    MapScene(m_viewRect).Draw(marker.model);
}

// --- Trail ------------------------------------------------------------------------------------------

void CGmMapView::BuildTrail() {
    constexpr f32 CELL_SIZE = 1152 / GM_MAP_PIXEL_SIZE, STEPS_PER_CELL = 63, FOOTPRINT_RADIUS = 4;
    constexpr u32 MAX_FOOTPRINTS = 16384;
    u32 columns = 0, rows = 0;
    const u16 * grid = AvGetExploredGrid(&columns, &rows);
    // Also ensures that count - 1 below can't wrap.
    if (!grid || !columns || !rows) return;
    // The grid starts at the top left corner of the map, and its rows run downwards, so y is
    // subtracted from the corner.
    const Coord2f corner = {static_cast<f32>(m_mapRect.x0), static_cast<f32>(m_mapRect.y1)};
    const auto getCell = [](f32 distance, u32 count) {
        return std::min(MathFloorToUnsigned(distance / CELL_SIZE), count - 1);
    };
    const Coord2u cell = {getCell(m_playerPoint.x - corner.x, columns),
                          getCell(corner.y - m_playerPoint.y, rows)};
    // The trail is rebuilt only when the player enters another cell. The initial m_trailCell
    // matches no cell, so the first call gets past this.
    if (cell.x == m_trailCell.x && cell.y == m_trailCell.y) return;
    m_trailCell = cell;

    TArray<MapVertex> vertices;
    TArray<u16> indices;
    // The limit leaves at most 16383 footprints or 65532 vertices, so that the largest index,
    // 65531, still fits into 16 bits.
    for (u32 i = 0; i < columns * rows && vertices.Count() < 4 * MAX_FOOTPRINTS - 4; ++i) {
        const u32 cellBits = grid[i];
        // Zero marks a cell without a footprint.
        if (!cellBits) continue;
        // The low six bits are the x position inside the cell and the next six the y position, in
        // 63rds. With 10 columns, entry 25 is column 5 of row 2; the value 2709 = 42 * 64 + 21
        // puts its footprint 21 / 63 into the cell from the left and 42 / 63 from the top.
        const f32 x = corner.x + CELL_SIZE * (static_cast<f32>(cellBits & 63) / STEPS_PER_CELL +
                                              static_cast<f32>(i % columns));
        const f32 y = corner.y - CELL_SIZE * (static_cast<f32>(cellBits >> 6 & 63) / STEPS_PER_CELL +
                                              static_cast<f32>(i / columns));
        const u32 firstVertex = vertices.Count();
        vertices.Add({{x - FOOTPRINT_RADIUS, -y - FOOTPRINT_RADIUS, 0}, {0, 0}}),
            vertices.Add({{x + FOOTPRINT_RADIUS, -y - FOOTPRINT_RADIUS, 0}, {1, 0}});
        vertices.Add({{x - FOOTPRINT_RADIUS, FOOTPRINT_RADIUS - y, 0}, {0, 1}}),
            vertices.Add({{x + FOOTPRINT_RADIUS, FOOTPRINT_RADIUS - y, 0}, {1, 1}});
        // Two triangles that share the diagonal from corner 0 to corner 3, both with the same
        // winding.
        for (const u32 index : {0u, 3u, 2u, 0u, 1u, 3u}) indices.Add(static_cast<u16>(firstVertex + index));
    }
    void * const lockedVertices = GrDynasetLockVertices(m_trailGeometry, vertices.Count());
    if (lockedVertices) MemCopy(lockedVertices, vertices.Data(), usize{vertices.Count()} * sizeof(MapVertex));
    // Passes the extent of the whole world, which saves measuring the footprints.
    GrDynasetUnlockVertices(m_trailGeometry, {0, -static_cast<f32>(m_world.chunks.y * MAP_CHUNK_PIXELS), 0},
                            {static_cast<f32>(m_world.chunks.x * MAP_CHUNK_PIXELS), 0, 0});
    GrDynasetSetIndices(m_trailGeometry, indices.Count(), indices.Data());
}

// --- Drawing ----------------------------------------------------------------------------------------

// Blends from the satellite image to the detailed images.
void CGmMapView::DrawTerrain(TArray<HGrModel> * modelBuffer, const MapScene & scene) {
    // The fourth root makes the detailed images appear early, while the satellite image above them
    // fades evenly. At amount 0.5 they have opacities of about 0.84 and 0.5, so the parchment
    // hardly shows through.
    const f32 detailOpacity = std::sqrt(std::sqrt(m_detailAmount)), satelliteOpacity = 1 - m_detailAmount;
    if (const HGrModel parchment = m_ground.Parchment()) {
        GrModelSetColor(parchment, MapWhiteWithAlpha(MapOpacityToByte(m_opacity)));
        scene.Draw(parchment);
    }
    if (m_detailAmount > 0) {
        m_chunks.CollectModels(detailOpacity * m_opacity, modelBuffer);
        scene.Draw(modelBuffer->Count(), modelBuffer->Data());
        // Draw reuses the buffer for the frontier, so the chunks must not remain in it.
        modelBuffer->Clear();
        m_visibleMarker = GmMapIsValidPoint(m_markers[ARROW].point) ? ARROW : STAR;
        m_markerOpacity = detailOpacity * m_opacity;
    }
    if (m_detailAmount >= 1) return;
    if (const HGrModel satellite = m_ground.Satellite()) {
        GrModelSetColor(satellite, MapWhiteWithAlpha(MapOpacityToByte(satelliteOpacity * m_opacity)));
        scene.Draw(satellite);
    }
    // Below full detail this replaces the choice made above, so the arrow appears only when the
    // satellite image is gone completely.
    m_visibleMarker = STAR;
    m_markerOpacity = satelliteOpacity * m_opacity;
}

void CGmMapView::Draw() {
    constexpr f32 CLOUDS_FADE_START = 0.75f, CLOUDS_FADE_END = 0.95f;
    const MapScene scene(m_viewRect);
    TArray<HGrModel> models;
    // Refills the geometry before m_trail is drawn further down.
    if (m_isTrailVisible) BuildTrail();
    DrawTerrain(&models, scene);
    m_frontier.CollectModels(&models);
    for (const HGrModel frontierBand : models)
        GrModelSetColor(frontierBand, MapWhiteWithAlpha(MapOpacityToByte(m_opacity)));
    scene.Draw(models.Count(), models.Data());

    const auto drawLayer = [&](HGrModel model, u32 color) {
        // Worlds created without clouds have no models for the clouds and their shadows.
        if (!model) return;
        GrModelSetColor(model, color);
        scene.Draw(model);
    };
    // Clouds are fully visible up to amount 0.75 and gone from 0.95; at 0.85 they have half their
    // opacity.
    const f32 cloudOpacity = std::clamp(
        1 - (m_detailAmount - CLOUDS_FADE_START) / (CLOUDS_FADE_END - CLOUDS_FADE_START), 0.0f, 1.0f);
    // Grain, shadows and trail belong to the detailed images and vanish with them. The edge fade
    // must come last, so that it also hides what the other layers draw outside the bounds.
    drawLayer(m_grain, MapGreyColor(MapOpacityToByte(m_detailAmount * m_opacity)));
    drawLayer(m_cloudShadows, MapGreyColor(MapOpacityToByte(m_detailAmount * m_opacity)));
    drawLayer(m_clouds, MapWhiteWithAlpha(MapOpacityToByte(cloudOpacity * m_opacity)));
    if (m_isTrailVisible) drawLayer(m_trail, MapWhiteWithAlpha(MapOpacityToByte(m_detailAmount * m_opacity)));
    drawLayer(m_edgeFade.Model(), MapGreyColor(MapOpacityToByte(m_opacity)));
}
