// Tests of the complete renderer on the real device, by the colours of rendered images.
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grdyn.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grlight.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/tex/grtexcube.h"
#include "engine/gr/view/grtrans.h"
#include "testlib/grrendertest.h"
#include "testlib/layermath.h"
#include "testlib/scenery.h"
#include <cmath>
#include <string>

// Draws small scenes into an image and compares single pixels with each other or with colours
// known beforehand. A test loads the shared transforms, builds geosets, textures and materials,
// joins them into models, draws these in one or two passes and reads the pixels after Capture. The
// transforms are global state that models take over when they are placed or captured, so they must
// be loaded before that. Except for the spheres, a scene is a grid or a row of tiles under an
// orthographic camera: one world unit is one tile, and the index of a case gives its place.
class GrMaterialRenderTest : public GrRenderTest {
protected:
    GrMaterialRenderTest() : GrRenderTest({512, 512}) {}
};

// Passed on as raw memory, so the order of the fields must match FVF.
struct Vertex {
    Coord3f position, normal;
    Coord2f texture;
};
static constexpr GrFvf FVF = GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(1);

static HGrGeoset CreateSphere() {
    // 24 steps give 25 x 25 = 625 vertices and 24 x 24 x 6 = 3456 indices. The vertex count must
    // stay within the range of the u16 indices.
    static constexpr u32 STEPS = 24;
    std::vector<Vertex> vertices;
    std::vector<u16> indices;
    for (u32 row = 0; row <= STEPS; ++row) {
        for (u32 column = 0; column <= STEPS; ++column) {
            // Column 24 repeats the positions of column 0, but with u = 2 instead of 0. With
            // shared vertices the texture would run backwards through the last column.
            const f32 polarAngle = static_cast<f32>(row) / STEPS * 3.14159265f,
                      azimuth = static_cast<f32>(column) / STEPS * 6.2831853f;
            // The radius is 1 and the middle is the origin, so a position is also its normal.
            const Coord3f n = {std::sin(polarAngle) * std::cos(azimuth), std::cos(polarAngle),
                               std::sin(polarAngle) * std::sin(azimuth)};
            vertices.push_back({n, n, {static_cast<f32>(column) / STEPS * 2, static_cast<f32>(row) / STEPS}});
            // The last row and column only supply corners; no cell starts there. This must follow
            // push_back, or the index arithmetic below would not match the vertices.
            if (row == STEPS || column == STEPS) continue;
            // A row has 25 vertices: the cell at row 1, column 2 has first = 27 and below = 52.
            const u16 first = static_cast<u16>(row * (STEPS + 1) + column), below = first + STEPS + 1;
            for (const u32 i : {first + 0, first + 1, below + 0, first + 1, below + 1, below + 0})
                indices.push_back(static_cast<u16>(i));
        }
    }
    return GrGeosetCreate({static_cast<u32>(vertices.size()), FVF, vertices.data(),
                           static_cast<u32>(indices.size()), indices.data()});
}

TEST_F(GrMaterialRenderTest, LitSpheres) {
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformPerspective(GR_TRANSFORM_CAMERA, 0.9f, 1000, 1, GR_PERSPECTIVE_VERTICAL);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, {0, 0, -10}, {0, 0, 0}, {0, 1, 0});
    const HGrLight lights[] = {GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFFFFFFFF, 0.7f),
                               GrLightCreate(GR_LIGHT_OMNI, 0xFFFF4020, 2)};
    GrLightSetDirection(lights[0], {-1, -1, 1}, GR_WORLD_SPACE);
    GrLightSetColorSecondary(lights[0], 0xFF303040, 1);
    // This is 3.6 from the middle of the lower right sphere and 7.6 from that of the upper left
    // one, on either side of the 6 given as range.
    GrLightSetPosition(lights[1], {4, -2, -3}, GR_WORLD_SPACE);
    GrLightSetRange(lights[1], 1, 6);

    const HGrGeoset sphere = CreateSphere();
    const HGrTexture texture = MakeCheckerTexture(0xFFFFFFFF, 0xFF80A0FF);
    const GrTexOp op = GR_TEXOP_LOAD;
    // The vertices have normals but no colour, so the vertex colour that tints the checker comes
    // from the lights.
    const u32 lit = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_VERTEX_COLOR;
    std::vector<HGrModel> models;
    // The first two are plain spheres in the upper row. Below them are the flagged ones, so that a
    // check can compare a sphere with the plain one above it.
    for (const u32 flags : {0u, 0u, GR_MATERIAL_WRAPPED_LIGHT, GR_MATERIAL_NO_DIRECTIONAL_LIGHT}) {
        const HGrMaterial material = GrMaterialCreate(1, &texture, &op, &lit, nullptr, nullptr, flags, 0);
        // Taken before push_back. Bit 0 chooses the side and bit 1 the row: index 2 is at (-2,
        // -1.5).
        const u32 index = static_cast<u32>(models.size());
        models.push_back(GrModelCreate(1, &sphere, &material, nullptr, nullptr));
        PlaceModel(models.back(), {index & 1 ? 2.0f : -2.0f, index & 2 ? -1.5f : 1.5f, 0}, 1.3f);
        HandleClose(material);
    }
    // Only the first frame is ended; the second is still open when Capture runs.
    for (u32 frame = 0; frame < 2; ++frame) {
        GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF203040);
        GrDeviceDrawModels(device, static_cast<u32>(models.size()), models.data(), 0);
        if (!frame) GrDeviceEndFrame(device);
    }
    Capture("spheres");
    EXPECT_EQ(PixelAt(0.02f, 0.02f), 0x203040u);
    // Green stands for brightness. The omni light has little of it, 0x40 against 0xFF of red, so
    // this channel mainly shows the directional light.
    const auto light = [&](f32 x, f32 y) { return PixelAt(x, y) >> 8 & 0xFF; };
    EXPECT_GT(light(0.35f, 0.3f), light(0.23f, 0.4f) + 40);   // light from the top right
    EXPECT_GT(light(0.23f, 0.72f), light(0.23f, 0.4f) + 10);  // half Lambert: wraps around the sphere
    EXPECT_LT(light(0.77f, 0.6f), light(0.77f, 0.28f) / 2);   // only lit by the omni light
    for (HGrModel model : models) HandleClose(model);
    for (HGrLight each : lights) HandleClose(each);
    HandleClose(texture);
    HandleClose(sphere);
}

// Two equal colours make the checker uniform, so the result does not depend on where it is
// sampled.
static HGrTexture Solid(u32 color) { return MakeCheckerTexture(color, color, 4); }

struct Tile {
    // Both have one entry per layer and must be equally long, at most as long as textures.
    std::vector<u32> ops, flags;
    u32 materialFlags = 0;
    // The alpha values lie on both sides of one half. Tiles with fewer layers leave the last
    // colours unused.
    std::vector<u32> textures = {0xC0906030, 0x40D080FF, 0xFF4060A0};
};

// One tile per way to combine textures with each other, with arguments and with the frame buffer. Each must have the
// colour computed from its layers.
TEST_F(GrMaterialRenderTest, TextureOperationsGiveExpectedColors) {
    // The grid has room for 8 x 8 = 64 tiles. The loops below make 2 * GR_TEXOP_FIRST_EFFECT + 28
    // of them, so with more than 18 operations the last tiles would be outside the camera.
    static constexpr u32 SIDE = 8, BACKGROUND = 0xFF6090C0, CONSTANT = 0xFFB0D070, VERTEX = 0xFF80FF40;
    std::vector<Tile> tiles;
    for (u32 op = 0; op < GR_TEXOP_FIRST_EFFECT; ++op) tiles.push_back({{op}, {0}});
    for (u32 op = 0; op < GR_TEXOP_FIRST_EFFECT; ++op)
        tiles.push_back({{op}, {0}, 0, {0x40906030}});  // alpha below one half
    // Here the operation meets the result of a first layer, op 0 in this loop and op 7 in the next
    // one, and not the background alone.
    for (const u32 op : {3u, 5u, 6u, 7u, 13u, 14u, 15u}) tiles.push_back({{0, op}, {0, 0}});
    for (const u32 op : {3u, 7u, 13u}) tiles.push_back({{7, op}, {0, 0}});
    for (const u32 op : {0u, 3u, 7u, 13u}) {
        for (const u32 flags : {0x9u, 0xAu, 0xCu, 0x22u}) tiles.push_back({{op}, {flags}});
    }
    // Only the middle layer has flags, so an effect on its neighbours would show in the colour.
    tiles.push_back({{0, 13, 3}, {0, 0xA, 0}});
    tiles.push_back({{0}, {0xA}, GR_MATERIAL_HALF_COLOR});

    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformOrtho(GR_TRANSFORM_CAMERA, {0, 0, SIDE, SIDE}, 10);
    struct Corner {
        Coord3f position;
        u32 color;
        Coord2f texture;
    };
    const auto quad = [](f32 x, f32 y, f32 size, f32 z) {
        // Equal colours at the four corners, so that interpolation cannot change them.
        const Corner corners[] = {{{x, y, z}, VERTEX, {0, 0}},
                                  {{x, y + size, z}, VERTEX, {0, 1}},
                                  {{x + size, y + size, z}, VERTEX, {1, 1}},
                                  {{x + size, y, z}, VERTEX, {1, 0}}};
        const u16 indices[] = {0, 1, 2, 0, 2, 3};
        return GrGeosetCreate(
            {4, GR_FVF_POSITION | GR_FVF_DIFFUSE | GR_FVF_TEXCOORDS(1), corners, 6, indices});
    };
    std::vector<HGrModel> models;
    // Takes over the geoset and closes it along with the material and the textures. The model has
    // to keep them alive until it is drawn.
    const auto add = [&](HGrGeoset geoset, const Tile & tile) {
        std::vector<HGrTexture> textures;
        for (u32 i = 0; i < tile.ops.size(); ++i) textures.push_back(Solid(tile.textures[i]));
        std::vector<GrTexOp> ops;
        for (const u32 op : tile.ops) ops.push_back(static_cast<GrTexOp>(op));
        const HGrMaterial material =
            GrMaterialCreate(static_cast<u32>(ops.size()), textures.data(), ops.data(), tile.flags.data(),
                             nullptr, nullptr, tile.materialFlags, 0);
        models.push_back(GrModelCreate(1, &geoset, &material, nullptr, &CONSTANT));
        // The quads already have their final coordinates, so the model must not be moved.
        GrModelResetTransform(models.back());
        GrModelCaptureTransform(models.back());
        HandleClose(material);
        HandleClose(geoset);
        for (HGrTexture texture : textures) HandleClose(texture);
    };
    // Added first and farther away, 8 against 5: tiles that blend with the frame buffer need this
    // colour in it.
    add(quad(0, 0, SIDE, 8), {{0}, {0}, 0, {BACKGROUND}});
    // Tile 10 is in column 2 of row 1 and covers x from 2.1 to 2.9 and y from 1.1 to 1.9.
    for (u32 i = 0; i < tiles.size(); ++i)
        add(quad(static_cast<f32>(i % SIDE) + 0.1f, static_cast<f32>(i / SIDE) + 0.1f, 0.8f, 5), tiles[i]);
    GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0);
    GrDeviceDrawModels(device, static_cast<u32>(models.size()), models.data(), 0);
    Capture("operations");

    for (u32 i = 0; i < tiles.size(); ++i) {
        const Tile & tile = tiles[i];
        // World y goes up but image y goes down, hence the 1 -. The middle of tile 10 is read at
        // (2.5 / 8, 1 - 1.5 / 8) = (0.3125, 0.8125).
        const u32 actual = PixelAt((static_cast<f32>(i % SIDE) + 0.5f) / SIDE,
                                   1 - (static_cast<f32>(i / SIDE) + 0.5f) / SIDE);
        for (u32 shift = 0; shift < 24; shift += 8) {
            // Pairs one channel with the alpha of its colour: 0xC0906030 at shift 8 gives 0x60 /
            // 255 = 0.376 and 0xC0 / 255 = 0.753.
            const auto channel = [=](u32 color) {
                return Color{(color >> shift & 0xFF) / 255.0, (color >> 24) / 255.0};
            };
            std::vector<Layer> layers;
            for (u32 layer = 0; layer < tile.ops.size(); ++layer)
                layers.push_back({tile.ops[layer], tile.flags[layer], channel(tile.textures[layer])});
            // Halves four channels in one shift; the mask removes the bit that each byte gets from
            // its upper neighbour. 0xFFB0D070 becomes 0x7FD86838 and then 0x7F586838, so alpha is
            // halved too.
            const u32 constant =
                tile.materialFlags & GR_MATERIAL_HALF_COLOR ? CONSTANT >> 1 & 0x7F7F7F7F : CONSTANT;
            const f64 expected =
                BlendLayers(layers, channel(BACKGROUND).c, {channel(constant), channel(VERTEX)}, 1);
            // 0.02 is about 5 of 255 steps, which leaves room for rounding in several layers.
            EXPECT_NEAR((actual >> shift & 0xFF) / 255.0, expected, 0.02)
                << "tile " << i << " op " << tile.ops[0] << '/' << tile.flags[0] << " channel " << shift;
        }
    }
    for (HGrModel model : models) HandleClose(model);
}

// A tile consists of several squares at different depths.
struct Square {
    u32 color;  // left half of the texture; the right half has the complement
    // Smaller is nearer: the backdrop is at 8, so a square at 9 is behind it.
    f32 z;
    u32 flags = 0;
    // Lower orders are drawn first. The backdrop has 1, and 3 makes a square follow those with the
    // default.
    u32 sortOrder = 2;
    u32 layerFlags = 0;
    GrTexOp op = GR_TEXOP_LOAD;
    f32 u = 0;  // texture coordinate, in the middle of one half
    bool isTurned = false;
    f32 behind = 0;  // distance at which the same draw also has the other half; 0: it has not
};

static HGrTexture CreateHalvesTexture(u32 color) {
    static constexpr u32 SIDE = 8;
    ImgBits image = ImgAlloc(GR_FORMAT_ARGB8888, {SIDE, SIDE}, 1, nullptr);
    // The exclusive or keeps alpha: the complement of 0xFFD02020 is 0xFF2FDFDF.
    for (u32 i = 0; i < SIDE * SIDE; ++i)
        reinterpret_cast<u32 *>(image[0])[i] = i % SIDE < SIDE / 2 ? color : color ^ 0xFFFFFF;
    return GrTextureCreate(image, GR_FORMAT_ARGB8888, {SIDE, SIDE}, 1, GR_TEXTURE_TRANSFER_OWNERSHIP);
}

// Each material and layer flag has a tile, next to the same tile without the flag.
TEST_F(GrMaterialRenderTest, FlagsHaveTheirEffect) {
    static constexpr u32 SIDE = 6, BACK = 0xFF404850, RED = 0xFFD02020, GREEN = 0xFF20B020,
                         CONSTANT = 0xFF80A0C0;
    // The squares of a case share one place, and expected is the colour left there. BACK means
    // that none of them is visible.
    struct Case {
        const char * what;
        std::vector<Square> squares;
        u32 expected;
    };
    // The texture counts as neutral in the product with the constant, which leaves the constant
    // itself.
    const u32 identity = GR_TEXFLAG_TEXTURE_IDENTITY | GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_CONSTANT_COLOR;
    // One draw with a near square at 4 and then, in the complementary colour, a far one at 5.
    // Unsorted, the near one writes its depth first and the far one is rejected: about half of
    // 0xD0 and half of 0x40 give a red of 0x88. Sorted, the far one is blended first, to about
    // 0x37, and the near one on top gives 0x84. Both squares face the camera, so the three ways to
    // sort must agree.
    const auto twoDeep = [](u32 flags) {
        return Square{0x80D02020, 4, flags, 5, 0, GR_TEXOP_BLEND_ALPHA, 0, false, 1};
    };
    // With u = 1 the coordinates are 1.1 to 1.4: repeated, they fall into the left half, clamped,
    // onto the right edge with the complement. The texture transform adds 0.5 and so also leads to
    // the right half. "over black" is 0xD0 at alpha 0x80, thus 0x68, without any share of the
    // backdrop.
    const Case cases[] = {
        {"its back", {{RED, 5, 0, 2, 0, GR_TEXOP_LOAD, 0, true}}, BACK},
        {"both sides", {{RED, 5, GR_MATERIAL_DISABLE_CULLING, 2, 0, GR_TEXOP_LOAD, 0, true}}, RED},
        {"hidden", {{RED, 9}}, BACK},
        {"no depth test", {{RED, 9, GR_MATERIAL_NO_DEPTH_TEST}}, RED},
        {"writes depth", {{RED, 5}, {GREEN, 6, 0, 3}}, RED},
        {"no depth write", {{RED, 5, GR_MATERIAL_NO_DEPTH_WRITE}, {GREEN, 6, 0, 3}}, GREEN},
        {"equal depth", {{RED, 5}, {GREEN, 5, GR_MATERIAL_DEPTH_EQUAL, 3}}, GREEN},
        {"unequal depth", {{RED, 5}, {GREEN, 4, GR_MATERIAL_DEPTH_EQUAL, 3}}, RED},
        {"nothing counted", {{GREEN, 4, GR_MATERIAL_STENCIL_TEST, 0}}, BACK},
        {"counted", {{RED, 5, GR_MATERIAL_STENCIL_INCR, 0}, {GREEN, 4, GR_MATERIAL_STENCIL_TEST, 0}}, GREEN},
        {"counted back",  // stencil counting writes no colour
         {{RED, 5, GR_MATERIAL_STENCIL_INCR, 0},
          {RED, 4, GR_MATERIAL_STENCIL_DECR, 0, 0, GR_TEXOP_LOAD, 0, true},
          {GREEN, 3, GR_MATERIAL_STENCIL_TEST, 0}},
         BACK},
        {"repeated", {{RED, 5, 0, 2, 0, GR_TEXOP_LOAD, 1}}, RED},
        {"clamped", {{RED, 5, 0, 2, GR_TEXFLAG_CLAMP_U, GR_TEXOP_LOAD, 1}}, RED ^ 0xFFFFFF},
        {"moved", {{RED, 5, 0, 2, GR_TEXFLAG_TRANSFORM}}, RED ^ 0xFFFFFF},
        {"lines", {{RED, 5, 0, 2, GR_TEXFLAG_WIREFRAME}}, BACK},
        {"over black", {{0x80D02020, 5, 0, 2, GR_TEXFLAG_DXTL}}, 0xFF681010},
        {"the constant alone", {{RED, 5, 0, 2, identity}}, CONSTANT},
        {"depth alone", {{RED, 5, GR_MATERIAL_NO_COLOR}, {GREEN, 6, 0, 3}}, BACK},
        {"alpha alone", {{RED, 5, GR_MATERIAL_ALPHA_ONLY}}, BACK},
        {"front to back", {twoDeep(0)}, 0xFF883438},
        {"by the nearest corner", {twoDeep(GR_MATERIAL_SORT_NEAREST)}, 0xFF845A5C},
        {"by the middle", {twoDeep(GR_MATERIAL_SORT_CENTER)}, 0xFF845A5C},
        {"by the farthest corner", {twoDeep(GR_MATERIAL_SORT_FARTHEST)}, 0xFF845A5C},
        {"fog", {{RED, 5}}, 0xFF808080},
        {"no fog", {{RED, 5, GR_MATERIAL_NO_FOG}}, RED},
    };
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformOrtho(GR_TRANSFORM_CAMERA, {0, 0, SIDE, SIDE}, 10);
    GrTransformIdentity(GR_TRANSFORM_TEXTURE);
    // All models below take this transform, but only a layer with GR_TEXFLAG_TRANSFORM uses it.
    GrTransformTranslate(GR_TRANSFORM_TEXTURE, {0.5f, 0, 0});
    std::vector<HGrModel> models;
    const auto add = [&](f32 x, f32 y, f32 size, const Square & square) {
        struct Corner {
            Coord3f position;
            Coord2f texture;
        };
        // Stays 0.1 away from the borders of a half, so filtering cannot mix the two colours. The
        // far square reads 0.5 further on, in the other half.
        const f32 u0 = square.u + 0.1f, u1 = square.u + 0.4f;
        const f32 z = square.z, far = z + square.behind, v0 = u0 + 0.5f, v1 = u1 + 0.5f;
        const Corner corners[] = {{{x, y, z}, {u0, 0}},
                                  {{x, y + size, z}, {u0, 1}},
                                  {{x + size, y + size, z}, {u1, 1}},
                                  {{x + size, y, z}, {u1, 0}},
                                  {{x, y, far}, {v0, 0}},
                                  {{x, y + size, far}, {v0, 1}},
                                  {{x + size, y + size, far}, {v1, 1}},
                                  {{x + size, y, far}, {v1, 0}}};
        // The second list has the opposite winding. It has only six indices, so a turned square
        // must have no square behind it.
        const u16 front[] = {0, 1, 2, 0, 2, 3, 4, 5, 6, 4, 6, 7}, back[] = {2, 1, 0, 3, 2, 0};
        const u32 indices = square.behind ? 12 : 6;
        HGrGeoset geoset = GrGeosetCreate(
            {8, GR_FVF_POSITION | GR_FVF_TEXCOORDS(1), corners, indices, square.isTurned ? back : front});
        HGrTexture texture = CreateHalvesTexture(square.color);
        HGrMaterial material = GrMaterialCreate(1, &texture, &square.op, &square.layerFlags, nullptr, nullptr,
                                                square.flags, square.sortOrder);
        models.push_back(GrModelCreate(1, &geoset, &material, nullptr, &CONSTANT));
        GrModelResetTransform(models.back(), 0);
        GrModelSetTexTransform(models.back());
        GrModelCaptureTransform(models.back());
        HandleClose(material);
        HandleClose(texture);
        HandleClose(geoset);
    };
    // Draws what has been added so far and empties the list. The image is not cleared, so a second
    // call adds to the first.
    const auto draw = [&] {
        GrDeviceDrawModels(device, static_cast<u32>(models.size()), models.data(), 0);
        GrDeviceEndSubFrame(device);
        for (HGrModel model : models) HandleClose(model);
        models.clear();
    };
    // The stencil cases count from zero, so the stencil buffer must be cleared too.
    GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH | DDI_CLEAR_STENCIL, 0);
    add(0, 0, SIDE, {BACK, 8, 0, 1});
    for (u32 i = 0; i < ArrayLength(cases); ++i) {
        // Fog applies to a whole draw, so the earlier cases are drawn before it is switched on.
        // Cases that need no fog must therefore stand before this one in the table.
        if (cases[i].what == std::string("fog")) {
            draw();
            // The fog is complete at a distance of 0.001, so a square at 5 has the pure fog
            // colour.
            GrDeviceSetFog(device, 0xFF808080, 0, 0.001f);
        }
        for (const Square & square : cases[i].squares)
            add(static_cast<f32>(i % SIDE) + 0.1f, static_cast<f32>(i / SIDE) + 0.1f, 0.8f, square);
    }
    draw();
    Capture("flags");
    for (u32 i = 0; i < ArrayLength(cases); ++i) {
        // The squares are split from the lower left to the upper right corner, through their
        // middle. Reading at (0.6, 0.4) of the tile avoids that edge, which a wireframe draws as a
        // line.
        const u32 actual =  // next to the diagonal
            PixelAt((static_cast<f32>(i % SIDE) + 0.6f) / SIDE,
                    1 - (static_cast<f32>(i / SIDE) + 0.4f) / SIDE);
        for (u32 shift = 0; shift < 24; shift += 8)
            EXPECT_NEAR(actual >> shift & 0xFF, cases[i].expected >> shift & 0xFF, 4) << cases[i].what;
    }
}

// A row of tiles with the same striped texture. The visible stripe identifies the coordinates that were used.
class GrCoordinateRenderTest : public GrMaterialRenderTest {
protected:
    // The camera shows exactly 16 tiles, so a test cannot add more. BACK has no alpha because
    // PixelAt gives none.
    static constexpr u32 TILES = 16, BACK = 0x404850;
    static constexpr u32 STRIPES[] = {0xD02020, 0x20B020, 0x2040E0, 0xE0D020};

    struct Corner {
        Coord3f position;
        u32 group;
        Coord3f normal;
        Coord2f first, second;
    };
    // Hides the FVF at the top of the file, which has no groups.
    static constexpr GrFvf FVF = GR_FVF_POSITION | GR_FVF_GROUP | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(2);

    // Two squares, each its own group: the first shows the first stripe, the second one, behind it, the last stripe.
    static std::vector<Corner> MakeCorners() {
        std::vector<Corner> corners;
        for (u32 i = 0; i < 8; ++i) {
            // Corners 0 to 3 are the square at depth 5, corners 4 to 7 the one at 6. Coordinates
            // are equal within a square and hit the middle of a stripe: 0.125 the first, 0.375 the
            // second, 0.875 the last. The normal has length 1 and an x of 0.375, so as a
            // coordinate it selects the second stripe.
            const u32 group = i / 4;
            corners.push_back({{i & 2 ? 0.9f : 0.1f, i & 1 ? 0.9f : 0.1f, group ? 6.0f : 5.0f},
                               group,
                               {0.375f, 0, -0.927f},
                               {group ? 0.875f : 0.125f, 0},
                               {0.375f, 0}});
        }
        return corners;
    }
    // The far square comes first. Without a depth test this order is right only while the second
    // square stays behind.
    static constexpr u16 INDICES[] = {4, 5, 6, 6, 5, 7, 0, 1, 2, 2, 1, 3};

    void SetUp() override {
        GrMaterialRenderTest::SetUp();
        static constexpr u32 WIDTH = 32;
        u32 texels[4 * WIDTH];
        // Eight columns per stripe: column 20 gives 20 * 4 / 32 = 2, the third colour.
        for (u32 i = 0; i < 4 * WIDTH; ++i) texels[i] = 0xFF000000 | STRIPES[i % WIDTH * 4 / WIDTH];
        u8 * levels[] = {reinterpret_cast<u8 *>(texels), nullptr};
        // At the middle of a stripe the neighbouring texels are equal, so filtering keeps the
        // colour exact and ExpectTiles can compare without tolerance.
        stripes = Keep(GrTextureCreate(levels, GR_FORMAT_ARGB8888, {WIDTH, 4}, 1, GR_TEXTURE_NO_MIPS));
        // Each group has one transform: the first square follows transform 0 and the second
        // transform 1.
        const u32 counts[] = {1, 1}, transforms[] = {0, 1};
        squares = Keep(GrGeosetCreate({8, FVF, MakeCorners().data(), 12, INDICES, 2, counts, 2, transforms}));
        GrTransformOrtho(GR_TRANSFORM_CAMERA, {0, 0, TILES, 1}, 10);
    }
    void TearDown() override {
        // Closed before the base class tears down what they were created with.
        for (HandleRec * handle : m_handles) HandleClose(handle);
        GrMaterialRenderTest::TearDown();
    }
    // Returns the handle, so that it can enclose a create call. A kept handle is closed by
    // TearDown and must not be closed by the test.
    template <class H>
    H Keep(H handle) {
        m_handles.push_back(handle);
        return handle;
    }

    HGrMaterial Layer(HGrTexture texture, u32 layerFlags, i32 coordinates, GrTexOp op = GR_TEXOP_LOAD,
                      u32 flags = 0) {
        return Keep(GrMaterialCreate(1, &texture, &op, &layerFlags, &coordinates, nullptr, flags, 0));
    }
    // secondZ only moves the second square.
    HGrModel AddTile(const char * what, u32 expectedColor, HGrGeoset geoset, HGrMaterial material,
                     f32 secondZ = 0) {
        const HGrModel model = Keep(GrModelCreate(1, &geoset, &material, nullptr, nullptr));
        // The number of models so far is the place of the new tile, so this must precede
        // push_back.
        PlaceModel(model, {static_cast<f32>(m_models.size()), 0, 0}, 1);
        GrTransformTranslate(GR_TRANSFORM_MODEL, {0, 0, secondZ});
        // Only this geoset has a second transform. It is the place of the tile plus secondZ: -3
        // moves the second square from 6 to 3, in front of the first one at 5.
        if (geoset == squares) GrModelSetTransform(model, 1);
        m_models.push_back(model);
        m_expected.push_back({what, expectedColor});
        return model;
    }
    void ExpectTiles(const char * name) {  // reads each tile at 5/8 of its width
        GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, BACK);
        GrDeviceDrawModels(device, static_cast<u32>(m_models.size()), m_models.data(), 0);
        GrDeviceEndSubFrame(device);
        Capture(name);
        // At 5/8 of a tile the position itself, taken as a coordinate, is in the middle of the
        // third stripe.
        for (u32 i = 0; i < m_expected.size(); ++i)
            EXPECT_EQ(PixelAt((static_cast<f32>(i) + 0.625f) / TILES, 0.5f), m_expected[i].second)
                << m_expected[i].first;
    }

    HGrTexture stripes;
    HGrGeoset squares;

private:
    std::vector<HandleRec *> m_handles;
    std::vector<HGrModel> m_models;
    std::vector<std::pair<const char *, u32>> m_expected;
};

TEST_F(GrCoordinateRenderTest, CoordinateSources) {
    const auto load = [](GrTransform transform, const f32(&rows)[3][4]) {
        GrTransformLoad(transform, GrMatrixFromRows(rows));
    };
    AddTile("the first set", STRIPES[0], squares, Layer(stripes, 0, 0));
    AddTile("the second set", STRIPES[1], squares, Layer(stripes, 0, 1));
    AddTile("the place", STRIPES[2], squares, Layer(stripes, 0, GR_COORDS_POSITION));
    AddTile("the normal", STRIPES[1], squares, Layer(stripes, 0, GR_COORDS_NORMAL));

    // The last column is the offset: 0.625 + 0.25 = 0.875, the last stripe. The model takes the
    // transform that is current, so it is loaded first.
    load(GR_TRANSFORM_TEXTURE, {{1, 0, 0, 0.25f}, {0, 1, 0, 0}, {0, 0, 1, 0}});
    GrModelSetTexTransform(AddTile("the place, moved", STRIPES[3], squares,
                                   Layer(stripes, GR_TEXFLAG_TRANSFORM, GR_COORDS_POSITION)));
    // The third row supplies the divisor: 3.5 / 4 = 0.875 is again the last stripe.
    load(GR_TRANSFORM_TEXTURE, {{0, 0, 0.5f, 1}, {0, 1, 0, 0}, {0, 0, 0.8f, 0}});  // 3.5 by 4 at a depth of 5
    const u32 projected = GR_TEXFLAG_TRANSFORM | GR_TEXFLAG_PROCEDURAL_3D_COORDS;
    GrModelSetTexTransform(
        AddTile("projected", STRIPES[3], squares, Layer(stripes, projected, GR_COORDS_POSITION)));

    std::vector<u32> dark(4 * 4, 0xFF101010), purple(4 * 4, 0xFFC060C0);
    u8 * others[] = {reinterpret_cast<u8 *>(dark.data()), nullptr};
    u8 * towardsEye[] = {reinterpret_cast<u8 *>(purple.data()), nullptr};
    // The normal is longest along -z, which selects the sixth face. The other five are dark, so a
    // wrong choice shows.
    u8 ** faces[] = {others, others, others, others, others, towardsEye};
    const HGrTextureCube cube =
        Keep(GrTextureCubeCreate(faces, GR_FORMAT_ARGB8888, {4, 4}, 1, GR_TEXTURE_NO_MIPS));
    AddTile("a cube by the normal", 0xC060C0, squares, Layer(cube, 0, GR_COORDS_NORMAL));

    // Shifts v by half a texture, which the second transform converts to u.
    std::vector<u16> bump(4 * 4, 64 << 8);
    u8 * bumpLevels[] = {reinterpret_cast<u8 *>(bump.data()), nullptr};
    const HGrTexture textures[] = {
        Keep(GrTextureCreate(bumpLevels, GR_FORMAT_VU88, {4, 4}, 1, GR_TEXTURE_NO_MIPS)), stripes};
    const GrTexOp bufferOp = GR_TEXOP_LOAD;
    // One pass with two stages; the arrays below have one entry per stage.
    const u32 stages = 2;
    const u32 args[] = {GR_STAGE_TEXTURE_COLOR, GR_STAGE_TEXTURE_COLOR}, flags[] = {GR_TEXFLAG_TRANSFORM, 0};
    const GrTexOp colorOps[] = {GR_TEXOP_BUMP_ENV, GR_TEXOP_LOAD},
                  alphaOps[] = {GR_TEXOP_KEEP, GR_TEXOP_KEEP};
    const HGrMaterial bumpy = Keep(GrMaterialCreateMultipass(
        {1, &bufferOp, &stages, stages, args, textures, colorOps, alphaOps, flags}, 0, 0));
    // Row 0 turns the v of the bump map into an offset of u: 0.125 + 0.5 = 0.625, the third
    // stripe.
    load(GR_TRANSFORM_TEXTURE2, {{0, 1, 0, 0}, {0, 0, 0, 0}, {0, 0, 1, 0}});
    GrModelSetTexTransform2(AddTile("bent by a bump map", STRIPES[2], squares, bumpy));
    ExpectTiles("coordinates");
}

TEST_F(GrCoordinateRenderTest, SubmodelKinds) {
    const HGrMaterial plain = Layer(stripes, 0, 0);
    // Without a depth test the square drawn last is visible, so the colour tells the order in
    // which they were sorted.
    const HGrMaterial sorted =
        Layer(stripes, 0, 0, GR_TEXOP_BLEND_ALPHA, GR_MATERIAL_NO_DEPTH_TEST | GR_MATERIAL_SORT_CENTER);
    AddTile("a bone brings the second forward", STRIPES[3], squares, plain, -3);
    AddTile("sorted", STRIPES[0], squares, sorted);
    AddTile("sorted as the bones stand", STRIPES[3], squares, sorted, -3);
    GrModelSetVisible(AddTile("hidden", BACK, squares, plain), false);
    const u32 tinted = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_CONSTANT_COLOR;
    // The tint removes green and multiplies red and blue by one, so the expected colour is exact.
    GrModelSetSubmodelColor(AddTile("tinted", STRIPES[0] & 0xFF00FF, squares, Layer(stripes, tinted, 0)), 0,
                            0xFFFF00FF);

    // The second round ignores the texture and leaves the white default colour. Alpha belongs to
    // the model, so both tiles of a round share a material.
    for (const u32 alone : {0u, GR_TEXFLAG_TEXTURE_IDENTITY}) {
        const HGrMaterial fading =
            Layer(stripes, tinted | GR_TEXFLAG_CONSTANT_ALPHA | alone, 0, GR_TEXOP_BLEND_ALPHA);
        AddTile("not faded", alone ? 0xFFFFFF : STRIPES[0], squares, fading);
        GrModelSetAlpha(AddTile("faded away", BACK, squares, fading), 0);
    }

    const HGrDynaset set = Keep(GrDynasetCreate(FVF));
    std::vector<Corner> corners = MakeCorners();
    // AddTile gives this set no second transform, so the vertices must all use the first.
    for (Corner & corner : corners) corner.group = 0;
    MemCopy(GrDynasetLockVertices(set, 8), corners.data(), 8 * sizeof(Corner));
    // The two corners of a box around the vertices, from depth 5 to 6.
    GrDynasetUnlockVertices(set, {0, 0, 5}, {1, 1, 6});
    // The first six indices name corners 4 to 7 only. The nearer square is in the vertices but
    // must not be drawn.
    MemCopy(GrDynasetLockIndices(set, 6), INDICES, 6 * sizeof(u16));
    GrDynasetUnlockIndices(set);
    AddTile("a dynamic set that names the second square alone", STRIPES[3], set, plain);

    const HGrGeoset centered = Keep(GrBuildQuadGeoset({0, 0, 1, 1}, 5, GR_BUILD_UV_CENTERED));
    // Minus an eighth repeats as 0.875, the last stripe.
    GrTransformScale(GR_TRANSFORM_TEXTURE, {-0.5f, 1, 1});  // from -1 to 1: a quarter, so minus an eighth
    GrModelSetTexTransform(
        AddTile("mirrored around its middle", STRIPES[3], centered, Layer(stripes, GR_TEXFLAG_TRANSFORM, 0)));
    ExpectTiles("parts");
}
