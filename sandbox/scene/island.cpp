/*
 * Builds ground, far hills, stones, trees, sky and water around one height function. IslandHeight
 * is the shape of the land: the ground meshes sample it, and stones and trees ask it for their
 * place, so a change there moves them along. m_handles owns what is made, and m_models lists it
 * for drawing, except for the water. After the constructor, Move sets two models anew: the sky and
 * the crystal.
 */
#include "sandbox/scene/island.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "sandbox/builder/paint.h"
#include "sandbox/scene/mesh.h"

static constexpr f32 TURN = 6.2831853f;
static constexpr u32 LIT = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_VERTEX_COLOR;

// --- the ground

static constexpr f32 SHORE = 36;  // how far the island reaches
static constexpr f32 CIRCLE = 7;  // radius of the ring of stones

// A sum of three parts. The dome falls from 5.2 - 1.6 = 3.6 within the ring of stones to -1.6 at a
// distance of 52, below the water at 0. Hills come in from 10 outwards and fade between 46 and 66.
// Mountains rise from 95 to 190, so between 66 and 95 there is just the floor of the lake.
f32 IslandHeight(f32 x, f32 y) {
    const f32 away = std::hypot(x, y), hills = Clouds(x / 96 + 0.5f, y / 96 + 0.5f, 6, 4, 201) - 0.5f;
    const f32 dome = 5.2f * (1 - Smooth(CIRCLE, SHORE + 16, away)) - 1.6f;
    const f32 flat = Smooth(CIRCLE + 3, CIRCLE + 10, away);  // nothing rises among the stones
    const f32 ridge = Clouds(x / 500 + 0.5f, y / 500 + 0.5f, 9, 4, 202);
    const f32 mountains = Smooth(95, 190, away) * (4 + 34 * ridge * ridge);
    return dome + hills * 6 * flat * (1 - Smooth(SHORE + 10, SHORE + 30, away)) + mountains;
}

static MeshVertex GroundVertex(f32 x, f32 y, f32 step) {
    const f32     z = IslandHeight(x, y);
    const f32     dx = IslandHeight(x + step, y) - IslandHeight(x - step, y);
    const f32     dy = IslandHeight(x, y + step) - IslandHeight(x, y - step);
    // The slope is taken over two steps, from the function and not from the mesh, so border points
    // need no neighbours. With step 1.5 and dx = 3 the normal is (-3, 0, 3) before Unit; its z of
    // 0.71 is then below 0.72, which is all rock.
    const Coord3f normal = Unit({-dx, -dy, 2 * step});
    const f32     rock = Smooth(0.86f, 0.72f, normal.z),
              sand = Smooth(0.9f, 0.25f, z + Noise(x, y, 64, 203) * 0.5f);
    return {{x, y, z}, normal, {x / 4, y / 4}, {rock, sand}};
}

void Island::AddGround() {
    constexpr u32    SIDE = 73;
    constexpr f32    STEP = 1.5f;
    const HGrTexture grass = AssetTexture(&m_handles, FILE_GRASS), rock = AssetTexture(&m_handles, FILE_ROCK),
                     sand = AssetTexture(&m_handles, FILE_SAND);
    const HGrMaterial ground = AssetMaterial(&m_handles, FILE_TERRAIN_MATERIAL, {grass, rock, sand});

    Mesh       island;
    const auto place = [](u32 index) { return (static_cast<f32>(index) - (SIDE - 1) / 2.0f) * STEP; };
    for (u32 row = 0; row < SIDE; ++row)
        for (u32 column = 0; column < SIDE; ++column)
            island.Add(GroundVertex(place(column), place(row), STEP));
    island.Grid(0, SIDE, SIDE);
    AddModel(m_handles.Keep(island.Build()), ground);

    constexpr u32 SIDES = 96, RINGS = 12;
    Mesh          hills;
    for (u32 ring = 0; ring < RINGS; ++ring) {
        // From 90 to 233. The gap to the square, whose corners are 76 away, lies under water.
        const f32 radius = 90 + static_cast<f32>(ring) * 13;
        for (u32 side = 0; side <= SIDES; ++side) {
            // The % gives the last column exactly the place of the first, so the ring closes
            // without a crack. The minus keeps the faces looking up like those of the square,
            // although the rows now go outwards.
            const f32 angle = -static_cast<f32>(side % SIDES) / SIDES * TURN;
            hills.Add(GroundVertex(std::cos(angle) * radius, std::sin(angle) * radius, 6));
        }
    }
    hills.Grid(0, SIDES + 1, RINGS);
    AddModel(m_handles.Keep(hills.Build()), ground);
}

// --- the ring of stones, with a crystal above the altar in its middle

void Island::AddStones() {
    const HGrTexture stone = AssetTexture(&m_handles, FILE_STONE),
                     runes = AssetTexture(&m_handles, FILE_RUNES);
    const HGrMaterial monolith = AssetMaterial(&m_handles, FILE_MONOLITH_MATERIAL, {stone, runes});
    Mesh              upright, lintel, altar, gem;
    upright.Box({-0.75f, -0.32f, -0.6f}, {0.75f, 0.32f, 3.3f}, 0.82f);
    lintel.Box({-2.9f, -0.4f, 0}, {2.9f, 0.4f, 0.6f}, 0.97f, false);
    altar.Turned(
        {{1.5f, -0.5f}, {1.5f, 0.25f}, {1.15f, 0.3f}, {0.95f, 0.9f}, {1.25f, 1.0f}, {1.25f, 1.2f}, {0, 1.2f}},
        8, {4, 2});
    const HGrGeoset uprightGeoset = m_handles.Keep(upright.Build()),
                    lintelGeoset = m_handles.Keep(lintel.Build());

    constexpr u32 STONES = 11;
    for (u32 i = 0; i < STONES; ++i) {
        const f32 angle = (static_cast<f32>(i) + 0.5f) / STONES * TURN, lean = HashShare(i, 0, 211) - 0.5f;
        const f32 x = std::cos(angle) * CIRCLE, y = std::sin(angle) * CIRCLE;
        // The signs look inwards.
        AddModel(uprightGeoset, monolith, {x, y, IslandHeight(x, y)}, angle - TURN / 4 + lean * 0.2f,
                 1 + lean * 0.24f);
        if (i % 4) continue;
        // The middle of the straight line between two stones is nearer than the ring: 7 *
        // cos(0.286) = 6.72. The stones stand 3.94 apart, so the lintel, 5.8 long, reaches past
        // both.
        const f32 between = angle + TURN / STONES / 2, reach = CIRCLE * std::cos(TURN / STONES / 2);
        const f32 lx = std::cos(between) * reach, ly = std::sin(between) * reach;
        if (i + 1 < STONES)
            AddModel(lintelGeoset, monolith, {lx, ly, IslandHeight(lx, ly) + 3.25f}, between - TURN / 4);
    }
    AddModel(m_handles.Keep(altar.Build()), monolith, {0, 0, IslandHeight(0, 0)});

    gem.Turned({{0, -0.75f}, {0.42f, 0}, {0.3f, 0.35f}, {0, 0.8f}}, 6, {2, 2});
    const HGrMaterial crystal =
        AssetMaterial(&m_handles, FILE_CRYSTAL_MATERIAL, {stone, AssetCube(&m_handles, FILE_SKY_CUBE)});
    m_crystal = AddModel(m_handles.Keep(gem.Build()), crystal);
}

// --- trees, behind the visitor's way around: many pieces, two models

void Island::AddTrees() {
    Mesh trunk, crown;
    trunk.Turned({{0.22f, -0.5f}, {0.12f, 2}}, 6, {1, 2});
    // x is the radius of a tier, y its foot, z its height: the first goes from 0.9 to 2.9, so the
    // next, from 1.9, starts inside it.
    for (const Coord3f tier :
         {Coord3f{1.7f, 0.9f, 2.0f}, {1.35f, 1.9f, 1.9f}, {1.0f, 2.9f, 1.7f}, {0.65f, 3.8f, 1.5f}})
        crown.Turned({{tier.x * 0.2f, tier.y + 0.25f}, {tier.x, tier.y}, {0, tier.y + tier.z}}, 9, {3, 1});
    const HGrGeoset trunkGeoset = m_handles.Keep(trunk.Build()), crownGeoset = m_handles.Keep(crown.Build());

    std::vector<GrModelPart> trunks, crowns;
    // Tries up to 2000 places and stops at 70 trees; if too many are refused, there are fewer
    // trees.
    for (u32 i = 0; crowns.size() < 70 && i < 2000; ++i) {
        const f32 angle = HashShare(i, 0, 221) * TURN, away = 26 + 11 * HashShare(i, 1, 221);
        const f32 x = std::cos(angle) * away, y = std::sin(angle) * away, z = IslandHeight(x, y);
        // Keeps trees off the shore and leaves clearings where the noise is low. x / 5 stays
        // within 7.4 of zero, so adding 50 keeps it positive.
        if (z < 0.8f || Noise(x / 5 + 50, y / 5 + 50, 128, 222) < 0.5f) continue;
        const f32 size = 0.7f + 0.9f * HashShare(i, 2, 221), c = std::cos(angle * 7) * size,
                  s = std::sin(angle * 7) * size;
        // Turn and size are in the matrix, the place in its last column. Trunk and crown share it,
        // as the part is pushed twice.
        GrModelPart part = {
            trunkGeoset, {{c, -s, 0, x}, {s, c, 0, y}, {0, 0, size, z}}, {1, 0, 0}, {0, 1, 0}};
        trunks.push_back(part);
        part.geoset = crownGeoset;
        crowns.push_back(part);
    }
    const HGrTexture wood = AssetTexture(&m_handles, FILE_WOOD),
                     needles = AssetTexture(&m_handles, FILE_NEEDLES);
    const auto add = [&](const std::vector<GrModelPart> & parts, HGrTexture texture) {
        m_models.push_back(
            m_handles.Keep(GrModelCreateCombined(static_cast<u32>(parts.size()), parts.data(),
                                                 AssetLayer(&m_handles, texture, GR_TEXOP_LOAD, LIT), 0)));
        // The parts hold places in the world already, so the model itself gets none.
        GrModelResetTransform(m_models.back(), 0);
    };
    add(trunks, wood);
    add(crowns, needles);
}

// --- sky and water

static constexpr u32 SORT_BACKGROUND = 3;  // behind all that is opaque, so that what hides it is spared

void Island::AddSky() {
    constexpr u32 SIDES = 48, RINGS = 13;
    constexpr f32 RADIUS = 330;
    Mesh          dome;
    for (u32 ring = 0; ring < RINGS; ++ring) {
        // Ring 0 is straight overhead, the last one level with the centre. A round has 49 points:
        // first and last share a place, but u is 0 at one and 1 at the other.
        const f32 v = static_cast<f32>(ring) / (RINGS - 1), up = (1 - v) * TURN / 4;
        for (u32 side = 0; side <= SIDES; ++side) {
            const f32 u = static_cast<f32>(side) / SIDES;
            const f32 x = std::cos(u * TURN) * std::cos(up), y = std::sin(u * TURN) * std::cos(up);
            dome.Add({{x * RADIUS, y * RADIUS, std::sin(up) * RADIUS}, {}, {u, v * 0.996f}, {}});
        }
    }
    dome.Grid(0, SIDES + 1, RINGS);
    m_sky = AddModel(m_handles.Keep(dome.Build()),
                     AssetLayer(&m_handles, AssetTexture(&m_handles, FILE_SKY), GR_TEXOP_LOAD, 0,
                                GR_MATERIAL_NO_FOG | GR_MATERIAL_DISABLE_CULLING, SORT_BACKGROUND));
}

void Island::AddWater() {
    constexpr f32 REACH = 190;
    Mesh          surface;
    surface.Face({{-REACH, -REACH, 0}, {REACH, -REACH, 0}, {REACH, REACH, 0}, {-REACH, REACH, 0}}, {1, 1});
    m_mirror = m_handles.Keep(GrTextureCreateRenderTarget({512, 256}, false));
    const HGrMaterial water =
        AssetMaterial(&m_handles, FILE_WATER_MATERIAL, {AssetTexture(&m_handles, FILE_WAVES), m_mirror});
    m_water = AddModel(m_handles.Keep(surface.Build()), water);
    // Works because AddModel has just put the water last; m_handles still owns it, and m_water
    // names it.
    m_models.pop_back();  // it is not part of its own mirror
}

// --- all of it

HGrModel Island::AddModel(HGrGeoset geoset, HGrMaterial material, const Coord3f & at, f32 angle, f32 size) {
    const HGrModel model = m_handles.Keep(GrModelCreate(1, &geoset, &material, nullptr, nullptr));
    GrTransformPush(GR_TRANSFORM_MODEL);
    // A point is scaled first, then turned, then moved. In another order the turn would swing the
    // place itself round the middle of the island.
    GrTransformTranslate(GR_TRANSFORM_MODEL, at);
    GrTransformRotate(GR_TRANSFORM_MODEL, -angle, {0, 0, 1});  // counter-clockwise, seen from above
    GrTransformScaleUniform(GR_TRANSFORM_MODEL, size);
    GrModelSetTransform(model, 0);
    GrTransformPop(GR_TRANSFORM_MODEL);
    m_models.push_back(model);
    return model;
}

Island::Island() {
    AddGround();
    AddStones();
    AddTrees();
    AddSky();
    AddWater();
}

void Island::Move(const Coord3f & eye, f32 seconds) {
    m_time += seconds;
    GrTransformPush(GR_TRANSFORM_MODEL);
    // The sky goes along with the eye, so its edge stays 330 away; set 4 below the water, it
    // leaves no gap at the horizon.
    GrTransformTranslate(GR_TRANSFORM_MODEL, {eye.x, eye.y, -4});
    GrModelSetTransform(m_sky, 0);
    GrTransformPopPush(GR_TRANSFORM_MODEL);
    // The lower tip, 0.75 under the centre, comes down to 2.5 - 0.15 - 0.75 = 1.6, clear of the
    // altar's top at 1.2.
    GrTransformTranslate(GR_TRANSFORM_MODEL,
                         {0, 0, IslandHeight(0, 0) + 2.5f + 0.15f * std::sin(m_time * 1.3f)});
    GrTransformRotate(GR_TRANSFORM_MODEL, std::fmod(m_time * 0.6f, TURN), {0, 0, 1});
    GrModelSetTransform(m_crystal, 0);
    GrTransformPop(GR_TRANSFORM_MODEL);
}
