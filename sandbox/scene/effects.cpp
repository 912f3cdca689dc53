/*
 * Builds the moving things and the lights once, in the constructor, and drives them in Update.
 * m_handles owns what is created; m_models lists the models in the order they were added. Update
 * first moves m_time on, because the noise curves and the wisp's path are functions of it, while
 * clouds, bolt, streak and cloth carry their own state and are fed the seconds of the frame. The
 * flash light takes its strength from what the bolt's update returns.
 */
#include "sandbox/scene/effects.h"
#include "engine/gr/fx/grcloth.h"
#include "engine/gr/fx/grcloud.h"
#include "engine/gr/fx/grlightning.h"
#include "engine/gr/fx/grstreak.h"
#include "engine/gr/model/grlight.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "sandbox/builder/paint.h"
#include "sandbox/scene/island.h"
#include "sandbox/scene/mesh.h"

static constexpr Coord2f FIRE = {-9.4f, 5.6f};
static constexpr Coord2f POLE = {-2.2f, 10.1f};
static constexpr Coord2f TOWERS[2] = {{-13.9f, -8.2f}, {-3.6f, -14.1f}};
static constexpr f32     FACING = 0.65f;  // of the banner: to the visitor
static constexpr f32     TOWER_HEIGHT = 4.6f;

static constexpr u32 LIT = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_VERTEX_COLOR;
static constexpr u32 TINTED = LIT | GR_TEXFLAG_VERTEX_ALPHA;

static Coord3f OnGround(const Coord2f & at, f32 above = 0) {
    return {at.x, at.y, IslandHeight(at.x, at.y) + above};
}

// Works through the engine's transform stack and pops what it pushed. The angle is negated so that
// a positive one turns counter-clockwise, seen from above.
static void Place(HGrModel model, const Coord3f & at, f32 angle = 0) {
    GrTransformPush(GR_TRANSFORM_MODEL);
    GrTransformTranslate(GR_TRANSFORM_MODEL, at);
    GrTransformRotate(GR_TRANSFORM_MODEL, -angle, {0, 0, 1});
    GrModelSetTransform(model, 0);
    GrTransformPop(GR_TRANSFORM_MODEL);
}

HGrModel Effects::AddModel(HGrGeoset geoset, HGrMaterial material, const Coord3f & at, f32 angle) {
    m_models.push_back(m_handles.Keep(GrModelCreate(1, &geoset, &material, nullptr, nullptr)));
    Place(m_models.back(), at, angle);
    return m_models.back();
}

// --- lights

void Effects::AddLights() {
    const HGrLight sun = m_handles.Keep(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFFFFB070, 0.85f));
    const HGrLight moon = m_handles.Keep(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFF90A8E0, 0.5f));
    // Both directions point downwards: the way the light goes, not where it comes from. Across the
    // ground the sun's way is about 2.19 radians, near the 2.23 where the camera starts, so the
    // first view looks against the sun.
    GrLightSetDirection(sun, Unit({-0.58f, 0.81f, -0.35f}), false);
    GrLightSetDirection(moon, Unit({0.5f, -0.3f, -0.8f}), false);
    GrLightSetColorSecondary(sun, 0xFF706C90, 0.55f);
    // The strength of 3 is a start value for fire and flash, which Update sets anew in each frame;
    // the wisp's light keeps it.
    const auto lamp = [this](u32 color, f32 nearDistance, f32 farDistance) {
        const HGrLight light = m_handles.Keep(GrLightCreate(GR_LIGHT_OMNI, color, 3));
        GrLightSetRange(light, nearDistance, farDistance);
        GrLightEnable(light);
        return light;
    };
    GrLightEnable(sun);
    GrLightEnable(moon);
    m_fireLight = lamp(0xFFFF8030, 2, 34);
    m_flashLight = lamp(0xFF80B0FF, 3, 44);
    m_wispLight = lamp(0xFF60FFB0, 1, 11);
    GrLightSetPosition(m_fireLight, OnGround(FIRE, 1.9f), false);
    GrLightSetPosition(m_flashLight,
                       (OnGround(TOWERS[0], TOWER_HEIGHT) + OnGround(TOWERS[1], TOWER_HEIGHT)) * 0.5f, false);
}

// --- the camp fire

void Effects::AddFire() {
    const HGrTexture glow = AssetTexture(&m_handles, FILE_GLOW), smoke = AssetTexture(&m_handles, FILE_SMOKE);
    constexpr u32    SOFT = GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_SORT_MASK;
    const HGrMaterial shine = AssetLayer(&m_handles, glow, GR_TEXOP_ADD_BY_ALPHA, TINTED, SOFT);
    const HGrMaterial veil = AssetLayer(&m_handles, smoke, GR_TEXOP_BLEND_ALPHA, TINTED, SOFT);
    const u32         quads = GR_CLOUD_QUAD_GEOMETRY;

    Mesh log;
    log.Turned({{0, -0.02f}, {0.1f, 0}, {0.08f, 1.15f}, {0, 1.17f}}, 7, {1, 1});
    const HGrGeoset          geoset = m_handles.Keep(log.Build());
    std::vector<GrModelPart> logs;
    for (u32 i = 0; i < 6; ++i) {  // they lean on each other
        // lean and up are sine and cosine of one tilt (0.78 and 0.62, whose squares add up to
        // about 1). The third column of the matrix is the log's own axis, (-c * lean, -s * lean,
        // up), so a log with its foot 0.85 out leans to the middle: 1.17 * 0.78 = 0.91 inwards
        // brings its top just past it. Six steps of 1.05 go once round.
        const f32 angle = static_cast<f32>(i) * 1.05f, c = std::cos(angle), s = std::sin(angle), lean = 0.78f,
                  up = 0.62f;
        logs.push_back(
            {geoset,
             {{c * up, -s, -c * lean, c * 0.85f}, {s * up, c, -s * lean, s * 0.85f}, {lean, 0, up, 0}},
             {1, 0, 0},
             {0, 1, 0}});
    }
    const HGrMaterial wood = AssetLayer(&m_handles, AssetTexture(&m_handles, FILE_WOOD), GR_TEXOP_LOAD, LIT);
    const HGrModel    pile =
        m_handles.Keep(GrModelCreateCombined(static_cast<u32>(logs.size()), logs.data(), wood, 0));
    Place(pile, OnGround(FIRE));
    m_models.push_back(pile);

    m_fire = m_handles.Keep(GrCloudCreate({0, 0.85f, {}, {0, 0, 1.2f}, 0.3f, {0.5f, 1.1f}, quads}));
    GrCloudAddEmitter(
        m_fire,
        {GR_CLOUD_SHAPE_DISC, 0.012f, {0, 0.35f}, {0, 0, 1.1f}, {0, 0}, {-0.5f, -0.2f}, {0, 0.25f}, {1, 1}});
    // Times and values belong together by index. The last time, 1.1, is the longest life given to
    // GrCloudCreate above, and its alpha is 0, so the oldest flames fade out instead of vanishing;
    // change both together.
    const f32 fireTimes[] = {0, 0.15f, 0.5f, 1.1f}, fireSizes[] = {0.6f, 1.1f, 0.8f, 0.15f};
    const u32 fireColors[] = {0x00FFE090, 0x90FFB040, 0x70F05010, 0x00801008};
    GrCloudSetColorRamp(m_fire, 4, fireTimes, fireColors);
    GrCloudSetScaleRamp(m_fire, 4, fireTimes, fireSizes);

    m_smoke = m_handles.Keep(GrCloudCreate({0, 1, {0.5f, -0.2f, 0}, {}, 0.1f, {5, 7}, quads}));
    GrCloudAddEmitter(
        m_smoke,
        {GR_CLOUD_SHAPE_DISC, 0.16f, {0, 0.3f}, {0.15f, 0, 1.1f}, {0, 0}, {0, 0}, {0, 0.15f}, {0.9f, 1.4f}});
    const f32 smokeTimes[] = {0, 1, 3, 7}, smokeSizes[] = {0.5f, 1.2f, 2.4f, 4.2f};
    const u32 smokeColors[] = {0x00504048, 0x40605058, 0x28807080, 0x00807088};
    GrCloudSetColorRamp(m_smoke, 4, smokeTimes, smokeColors);
    GrCloudSetScaleRamp(m_smoke, 4, smokeTimes, smokeSizes);

    m_sparks = m_handles.Keep(GrCloudCreate({0, 0.07f, {}, {0, 0, -0.6f}, 0.2f, {1.2f, 2.6f}, quads}));
    GrCloudAddEmitter(
        m_sparks, {GR_CLOUD_SHAPE_DISC, 0.05f, {0, 0.3f}, {0, 0, 2.6f}, {0, 0}, {0, 0}, {0, 1.0f}, {1, 1}});
    const f32 sparkTimes[] = {0, 1.5f, 2.6f};
    const u32 sparkColors[] = {0xFFFFE0A0, 0xFFFF8020, 0x00FF3000};
    GrCloudSetColorRamp(m_sparks, 3, sparkTimes, sparkColors);
    const GrCloudObstacle ground = {{{0, 0, 1}, 0}, GR_CLOUD_OBSTACLE_BOUNCE, 0.4f};
    GrCloudSetObstacles(m_sparks, 1, &ground);

    AddModel(m_smoke, veil, OnGround(FIRE, 1.2f));
    AddModel(m_fire, shine, OnGround(FIRE, 0.35f));
    AddModel(m_sparks, shine, OnGround(FIRE, 0.4f));
}

// --- lightning between two towers

void Effects::AddLightning() {
    Mesh tower;
    // The foot goes 1 below the ground, so that a slope leaves no gap under it. The box ends at
    // 3.9 and its cap at 4.9; the ends of the bolt, at 4.6, lie inside the cap.
    tower.Box({-0.7f, -0.7f, -1}, {0.7f, 0.7f, TOWER_HEIGHT - 0.7f}, 0.55f);
    tower.Turned({{0, TOWER_HEIGHT - 0.7f}, {0.34f, TOWER_HEIGHT - 0.3f}, {0, TOWER_HEIGHT + 0.3f}}, 6,
                 {1, 1});
    const HGrGeoset   geoset = m_handles.Keep(tower.Build());
    const HGrMaterial stone =
        AssetLayer(&m_handles, AssetTexture(&m_handles, FILE_STONE), GR_TEXOP_LOAD, LIT);
    for (const Coord2f & at : TOWERS) AddModel(geoset, stone, OnGround(at));

    m_lightning = m_handles.Keep(
        GrLightningCreate({0, {0.12f, 0.3f}, 24, 26, 0, 4, 0.09f, 0.11f, GR_LIGHTNING_RANDOM_PHASE}));
    // The ends are places in the world, so the model of the bolt is added at the origin further
    // down.
    GrLightningAddSource(m_lightning, {GR_LIGHTNING_EP_BALL, {0, 0.1f}, OnGround(TOWERS[0], TOWER_HEIGHT)},
                         0.09f, 1);
    GrLightningAddTarget(m_lightning, {GR_LIGHTNING_EP_BALL, {0, 0.1f}, OnGround(TOWERS[1], TOWER_HEIGHT)});
    const f32 times[] = {0, 0.1f, 0.3f};
    const u32 colors[] = {0xFFF0F4FF, 0xFF90B0FF, 0x004060FF};
    GrLightningSetColorRamp(m_lightning, 3, times, colors);
    const HGrMaterial bolt =
        AssetLayer(&m_handles, AssetTexture(&m_handles, FILE_RIBBON), GR_TEXOP_ADD_BY_ALPHA, TINTED,
                   GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_FOG);
    AddModel(m_lightning, bolt, {});
}

// --- the wisp

static Coord3f WispPlace(f32 time) {
    // Depends on time and the ground alone, so AddWisp and MoveWisp agree. A round takes about 7
    // s; the distance swings between 8.3 and 10.9, outside the ring of stones at 7, and the height
    // between 1.3 and 3.1 over the ground.
    const f32 angle = time * 0.9f, away = 9.6f + 1.3f * std::sin(time * 0.7f);
    const f32 x = std::cos(angle) * away, y = std::sin(angle) * away;
    return {x, y, IslandHeight(x, y) + 2.2f + 0.9f * std::sin(time * 1.9f)};
}

void Effects::AddWisp() {
    const HGrTexture ribbon = AssetTexture(&m_handles, FILE_RIBBON),
                     glow = AssetTexture(&m_handles, FILE_GLOW);
    const HGrMaterial trail =
        AssetLayer(&m_handles, ribbon, GR_TEXOP_ADD_BY_ALPHA, TINTED, GR_MATERIAL_DISABLE_CULLING);
    m_streak = m_handles.Keep(GrStreakCreate(0));
    GrStreakAddEmitter(m_streak, 1.6f, 0.03f, 1, 0);
    GrStreakSetEmitterColor(m_streak, 0, 0xFF50E0A0);
    AddModel(m_streak, trail, {});

    const HGrCloud halo =
        m_handles.Keep(GrCloudCreate({0, 0.9f, {}, {}, 0, {100000, 100000}, GR_CLOUD_QUAD_GEOMETRY}));
    GrCloudAddEmitter(halo, {GR_CLOUD_SHAPE_DISC, 0.02f, {0, 0}, {}, {0, 0}, {0, 0}, {0, 0}, {1, 1}});
    const f32 time = 0;
    const u32 color = 0xFFA0FFD0;
    GrCloudSetColorRamp(halo, 1, &time, &color);
    const u32 on = 1;
    // This one step gives off the lights. Update leaves the cloud alone afterwards, and with a
    // life of 100000 they do not run out; moving the model moves them.
    GrCloudUpdate(halo, 0.05f, 1, &on);  // two or three lights that stay where they are
    m_wisp = AddModel(halo,
                      AssetLayer(&m_handles, glow, GR_TEXOP_ADD_BY_ALPHA, TINTED,
                                 GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_SORT_MASK),
                      {});
    // Without this the first MoveWisp would measure a speed from the origin.
    m_wispAt = WispPlace(0);
}

void Effects::MoveWisp(f32 seconds) {
    // Speed is way over time: 0.1 in 0.01 s gives 10. A frame of no length gets no speed, as it
    // cannot be divided by.
    const Coord3f at = WispPlace(m_time), speed = seconds > 0 ? (at - m_wispAt) * (1 / seconds) : Coord3f{};
    const Coord3f half = {0, 0, 0.16f};
    GrStreakUpdateEmitter(m_streak, 0, seconds, {at - half, speed, at + half, speed});
    GrStreakUpdateBounds(m_streak);
    Place(m_wisp, at);
    GrLightSetPosition(m_wispLight, at, false);
    m_wispAt = at;
}

// --- the banner

void Effects::AddBanner() {
    constexpr f32 HEIGHT = 5.2f, WIDTH = 1.6f, LENGTH = 2.9f;
    constexpr u32 COLUMNS = 11, ROWS = 17;
    Mesh          pole;
    pole.Turned({{0.09f, -0.5f}, {0.06f, HEIGHT + 0.3f}, {0.14f, HEIGHT + 0.4f}, {0, HEIGHT + 0.75f}}, 8,
                {1, 4});
    // The bar is 0.05 thick to each side and the cloth starts at y = 0.08, so they do not cut into
    // each other.
    pole.Box({-WIDTH / 2 - 0.1f, -0.05f, HEIGHT - 0.05f}, {WIDTH / 2 + 0.1f, 0.05f, HEIGHT + 0.05f}, 1);
    AddModel(m_handles.Keep(pole.Build()),
             AssetLayer(&m_handles, AssetTexture(&m_handles, FILE_WOOD), GR_TEXOP_LOAD, LIT), OnGround(POLE),
             FACING);

    struct Point {
        Coord3f at;
        Coord2f art;
    };
    std::vector<Point>             points;
    std::vector<u16>               indices;
    std::vector<GrClothConstraint> constraints;
    const auto                     join = [&](u32 a, u32 b) {
        // The length at rest is the distance at the start, so the cloth begins without a pull.
        // Both points must exist by then, hence the second loop.
        constraints.push_back({a, b, std::sqrt(MathLengthSq3(points[a].at - points[b].at))});
    };
    for (u32 i = 0; i < COLUMNS * ROWS; ++i) {  // the row at the top comes first, and is held
        const u32 column = i % COLUMNS, row = i / COLUMNS;
        const f32 u = static_cast<f32>(column) / (COLUMNS - 1), v = static_cast<f32>(row) / (ROWS - 1);
        points.push_back({{(u - 0.5f) * WIDTH, 0.08f, HEIGHT - v * LENGTH}, {1 - u, v}});
    }
    for (u32 i = 0; i < COLUMNS * ROWS; ++i) {
        // Point 10 ends the first row: 10 % 11 + 1 is not below 11, so it is not tied to point 11,
        // which begins the next.
        const bool hasRight = i % COLUMNS + 1 < COLUMNS, hasBelow = i / COLUMNS + 1 < ROWS;
        if (hasRight) join(i, i + 1);
        if (hasBelow) join(i, i + COLUMNS);
        if (!hasRight || !hasBelow) continue;
        // Keeps a cell from shearing. It crosses the edge that the cell's two triangles share: in
        // cell 0 it joins 0 and 12, while the triangles (0, 1, 11) and (1, 12, 11) meet along 1
        // and 11.
        join(i, i + COLUMNS + 1);
        for (const u32 corner : {i, i + 1, i + COLUMNS, i + 1, i + COLUMNS + 1, i + COLUMNS})
            indices.push_back(static_cast<u16>(corner));
    }
    GrClothDef def = {};
    def.texSets = 1;
    def.vertexCount = COLUMNS * ROWS;
    def.vertices = points.data();
    def.indexCount = static_cast<u32>(indices.size());
    def.indices = indices.data();
    def.numLocked = COLUMNS;
    def.groupCount = 1;
    def.flags = GR_CLOTH_TWO_SIDED | GR_CLOTH_UNIT_NORMALS;
    m_cloth = m_handles.Keep(GrClothCreate(def));
    GrClothSetConstraints(m_cloth, 0, static_cast<u32>(constraints.size()), constraints.data());
    m_banner =
        AddModel(m_cloth, AssetLayer(&m_handles, AssetTexture(&m_handles, FILE_BANNER), GR_TEXOP_LOAD, LIT),
                 OnGround(POLE), FACING);
}

// --- all of it

Effects::Effects() {
    AddLights();
    AddFire();
    AddLightning();
    AddWisp();
    AddBanner();
}

void Effects::Update(f32 seconds) {
    m_time += seconds;
    const u32 on = 1;
    for (const HGrCloud cloud : {m_fire, m_smoke, m_sparks}) GrCloudUpdate(cloud, seconds, 1, &on);
    GrLightSetColor(m_fireLight, 0xFFFF8030, 2.4f + 0.9f * Noise(m_time * 9, 0, 4096, 231));

    const bool strikes = Noise(m_time * 1.7f, 0.5f, 4096, 232) > 0.62f;
    const bool flashes = GrLightningUpdate(m_lightning, seconds, strikes, 1);
    // Follows what the bolt reports, not strikes; a strength of 0 darkens the lamp between bolts.
    GrLightSetColor(m_flashLight, 0xFF80B0FF, flashes ? 1.2f + 2 * Noise(m_time * 25, 0, 4096, 233) : 0.0f);

    MoveWisp(seconds);
    // In the sum below (-0.6, 0.8) has length 1, so wind is the strength along it, while turn
    // swings it sideways. Noise of 0.5 in both gives wind 2.05 and a pull of (-1.23, 1.64, -9.8).
    const f32 wind = 0.3f + 3.5f * Noise(m_time * 0.8f, 0, 4096, 234),
              turn = Noise(m_time * 1.4f, 0, 4096, 235) - 0.5f;
    GrClothSimulate(m_cloth, seconds, 12, m_banner, 0, {turn * 4 - wind * 0.6f, wind * 0.8f, -9.8f}, 1);
}
