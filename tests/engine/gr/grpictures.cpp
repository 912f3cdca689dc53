// The whole renderer on the real device: what a person sees is looked at.
#include "base/rtl/prop.h"
#include "engine/gr/grdev.h"
#include "engine/gr/grgeo.h"
#include "engine/gr/grlight.h"
#include "engine/gr/grmat.h"
#include "engine/gr/grmodel.h"
#include "engine/gr/grqueue.h"
#include "engine/gr/grtex2d.h"
#include "engine/gr/grtrans.h"
#include "layermath.h"
#include "testlib/test.h"
#include <cmath>
#include <cstdlib>

// Weak, so a strong definition linked in from elsewhere takes its place without a clash.
__attribute__((weak)) void ErrorReportSection(const char *, const char *) {}

static constexpr u32 SIZE = 512;

class GrPictures : public ::testing::Test {
protected:
    // The context and the back end are in place before the device is created, and the size of the
    // hidden mode is set before that mode is entered. A failed assertion here skips the test body,
    // but TearDown() still runs.
    void SetUp() override {
        // A driver chosen by the caller wins. Otherwise SDL works without a window, so no display
        // is needed.
        if (!std::getenv("SDL_VIDEODRIVER")) setenv("SDL_VIDEODRIVER", "offscreen", 1);
        PropContextSet(m_context);
        m_formerBackEnd = DdiSetBackEnd(Dx9DdiExecute);
        device = GrDeviceCreate(GR_INTERFACE_DX9, 0, nullptr);
        ASSERT_NE(device, nullptr);
        GrDeviceSetParam(device, GR_MODE_HIDDEN, GR_METRIC_CX, SIZE);
        GrDeviceSetParam(device, GR_MODE_HIDDEN, GR_METRIC_CY, SIZE);
        GrDeviceSetMode(device, GR_MODE_HIDDEN);
        ASSERT_TRUE(GrDeviceValidate(device));
    }
    // The device is closed while its back end and context are still set. It is null here if its
    // creation failed.
    void TearDown() override {
        HandleCloseSafe(device);
        DdiSetBackEnd(m_formerBackEnd);
        PropContextSet(nullptr);
        PropContextDestroy(m_context);
    }

    // Fills `pixels`, so it has to run before the first call of At(). Alpha is forced to 0xFF to
    // make the written picture opaque; At() masks it off again.
    void Capture(const char * name) {
        pixels.resize(SIZE * SIZE);
        EXPECT_TRUE(GrDeviceCaptureFrame(device, GR_FORMAT_ARGB8888, {SIZE, SIZE}, pixels.data()));
        for (u32 & pixel : pixels) pixel |= 0xFF000000;
        TestWritePicture(name, pixels.data(), SIZE, SIZE);
    }
    // Both coordinates must stay below 1, which would already be past the last row or column.
    // At(0.02, 0.02) is pixel 10, 10, because 0.02 * 512 = 10.24 is cut to 10.
    u32 At(f32 x, f32 y) const {  // 0 to 1, from the top left
        return pixels[static_cast<u32>(y * SIZE) * SIZE + static_cast<u32>(x * SIZE)] & 0xFFFFFF;
    }

    HGrDevice        device = nullptr;
    std::vector<u32> pixels;

private:
    DdiExecuteProc m_formerBackEnd = nullptr;
    PropContext *  m_context = PropContextCreate(PROP_CONTEXT_INTERACTIVE);
};

// The squares are 8 texels wide and the one at the top left is `b`, so a texture of 8 texels or
// less is `b` throughout. The texture takes over the memory of `image`, which is why nothing is
// freed here.
static HGrTexture Checkers(u32 a, u32 b, u32 size = 64) {
    ImgBits image = ImgAlloc(GR_FORMAT_ARGB8888, {size, size}, 1, nullptr);
    u32 *   pixel = reinterpret_cast<u32 *>(image[0]);
    for (u32 y = 0; y < size; ++y) {
        for (u32 x = 0; x < size; ++x) *pixel++ = (x / 8 + y / 8) % 2 ? a : b;
    }
    return GrTextureCreate(image, GR_FORMAT_ARGB8888, {size, size}, 1, GR_TEXTURE_TRANSFER_OWNERSHIP);
}

// Passed on as raw memory, so the fields must keep the order that FVF describes.
struct Vertex {
    Coord3f at, normal;
    Coord2f texture;
};
static constexpr GrFvf FVF = GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(1);

// The radius is 1, so each position is also its normal. The 25 x 25 = 625 vertices fit 16-bit
// indices. The last column repeats the positions of the first, because its texture coordinate is 2
// and not 0.
static HGrGeoset Sphere() {
    static constexpr u32 STEPS = 24;
    std::vector<Vertex>  vertices;
    std::vector<u16>     indices;
    for (u32 row = 0; row <= STEPS; ++row) {
        for (u32 column = 0; column <= STEPS; ++column) {
            const f32 up = static_cast<f32>(row) / STEPS * 3.14159265f,
                      around = static_cast<f32>(column) / STEPS * 6.2831853f;
            const Coord3f n = {std::sin(up) * std::cos(around), std::cos(up),
                               std::sin(up) * std::sin(around)};
            vertices.push_back({n, n, {static_cast<f32>(column) / STEPS * 2, static_cast<f32>(row) / STEPS}});
            if (row == STEPS || column == STEPS) continue;
            const u16 at = static_cast<u16>(row * (STEPS + 1) + column), below = at + STEPS + 1;
            // Row 1, column 2 gives at = 27 and below = 52, hence the triangles 27, 28, 52 and 28,
            // 53, 52. Adding 0 turns the u16 values into int, since a braced list needs a single
            // type.
            for (const u32 i : {at + 0, at + 1, below + 0, at + 1, below + 1, below + 0})
                indices.push_back(static_cast<u16>(i));
        }
    }
    return GrGeosetCreate({static_cast<u32>(vertices.size()), FVF, vertices.data(),
                           static_cast<u32>(indices.size()), indices.data()},
                          0);
}

// Starts from identity, or the placement of the previous model would be carried into this one. The
// unit sphere gets `size` as its radius.
static void Place(HGrModel model, const Coord3f & at, f32 size) {
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    GrTransformTranslate(GR_TRANSFORM_MODEL, at);
    GrTransformScaleUniform(GR_TRANSFORM_MODEL, size);
    GrModelSetTransform(model, 0);
    GrModelCaptureTransform(model);
}

TEST_F(GrPictures, LitSpheres) {
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformPerspective(GR_TRANSFORM_CAMERA, 0.9f, 1000, 1, GR_PERSPECTIVE_VERTICAL);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, {0, 0, -10}, {0, 0, 0}, {0, 1, 0});
    const HGrLight lights[] = {GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFFFFFFFF, 0.7f),
                               GrLightCreate(GR_LIGHT_OMNI, 0xFFFF4020, 2)};
    GrLightSetDirection(lights[0], {-1, -1, 1}, false);
    GrLightSetColorSecondary(lights[0], 0xFF303040, 1);
    GrLightSetPosition(lights[1], {4, -2, -3}, false);
    GrLightSetRange(lights[1], 1, 6);

    const HGrGeoset       sphere = Sphere();
    const HGrTexture      texture = Checkers(0xFFFFFFFF, 0xFF80A0FF);
    const u32             op = GR_TEXOP_LOAD, lit = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_VERTEX_COLOR;
    const HGrMaterial     material = GrMaterialCreate(1, &texture, &op, &lit, nullptr, nullptr, 0, 0);
    std::vector<HGrModel> models;
    for (const Coord3f at : {Coord3f{-2, 1.5f, 0}, {2, 1.5f, 0}, {-2, -1.5f, 0}, {2, -1.5f, 0}}) {
        models.push_back(GrModelCreate(1, &sphere, &material, nullptr, nullptr));
        Place(models.back(), at, 1.3f);
    }
    // The first frame is ended, but the second stays open so that Capture() takes what was just
    // drawn.
    for (u32 frame = 0; frame < 2; ++frame) {
        GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0xFF203040);
        GrDeviceDrawModels(device, static_cast<u32>(models.size()), models.data(), 0);
        if (!frame) GrDeviceEndFrame(device);
    }
    Capture("spheres");
    EXPECT_EQ(At(0.02f, 0.02f), 0x203040u);
    EXPECT_NE(At(0.3f, 0.35f), 0x203040u);
    for (HGrModel model : models) HandleClose(model);
    for (HGrLight light : lights) HandleClose(light);
    HandleClose(material);
    HandleClose(texture);
    HandleClose(sphere);
}

static HGrTexture Solid(u32 color) { return Checkers(color, color, 4); }

// `ops` and `flags` run in parallel, one entry for each layer, and `textures` must have at least
// as many. With the default colours a tile can therefore have up to three layers.
struct Tile {
    std::vector<u32> ops, flags;
    u32              materialFlags = 0;
    std::vector<u32> textures = {0xC0906030, 0x40D080FF, 0xFF4060A0};
};

// A tile for each way to combine textures with each other, with arguments and with what is there already;
// each must have the colour that its layers say.
TEST_F(GrPictures, EveryOperation) {
    // The picture has room for SIDE * SIDE = 64 tiles; further ones would lie outside the view and
    // could not be sampled.
    static constexpr u32 SIDE = 8, BACKGROUND = 0xFF6090C0, CONSTANT = 0xFFB0D070, VERTEX = 0xFF80FF40;
    std::vector<Tile>    tiles;
    for (u32 op = 0; op < GR_TEXOP_FIRST_EFFECT; ++op) tiles.push_back({{op}, {0}});
    for (u32 op = 0; op < GR_TEXOP_FIRST_EFFECT; ++op)
        tiles.push_back({{op}, {0}, 0, {0x40906030}});  // below half
    for (const u32 op : {3u, 5u, 6u, 7u, 13u, 14u, 15u}) tiles.push_back({{0, op}, {0, 0}});
    for (const u32 op : {3u, 7u, 13u}) tiles.push_back({{7, op}, {0, 0}});
    for (const u32 op : {0u, 3u, 7u, 13u}) {
        for (const u32 flags : {0x9u, 0xAu, 0xCu, 0x22u}) tiles.push_back({{op}, {flags}});
    }
    tiles.push_back({{0, 13, 3}, {0, 0xA, 0}});
    tiles.push_back({{0}, {0xA}, GR_MATERIAL_HALF_COLOR});

    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformOrtho(GR_TRANSFORM_CAMERA, {0, 0, SIDE, SIDE}, 10);
    struct Corner {
        Coord3f at;
        u32     color;
        Coord2f texture;
    };
    const auto quad = [](f32 x, f32 y, f32 size, f32 z) {
        const Corner corners[] = {{{x, y, z}, VERTEX, {0, 0}},
                                  {{x, y + size, z}, VERTEX, {0, 1}},
                                  {{x + size, y + size, z}, VERTEX, {1, 1}},
                                  {{x + size, y, z}, VERTEX, {1, 0}}};
        const u16    indices[] = {0, 1, 2, 0, 2, 3};
        return GrGeosetCreate(
            {4, GR_FVF_POSITION | GR_FVF_DIFFUSE | GR_FVF_TEXCOORDS(1), corners, 6, indices}, 0);
    };
    std::vector<HGrModel> models;
    // Every handle except the model's is closed at once, so the models alone keep the resources
    // alive until the end of the test.
    const auto            add = [&](HGrGeoset geoset, const Tile & tile) {
        std::vector<HGrTexture> textures;
        for (u32 i = 0; i < tile.ops.size(); ++i) textures.push_back(Solid(tile.textures[i]));
        const HGrMaterial material =
            GrMaterialCreate(static_cast<u32>(tile.ops.size()), textures.data(), tile.ops.data(),
                                        tile.flags.data(), nullptr, nullptr, tile.materialFlags, 0);
        models.push_back(GrModelCreate(1, &geoset, &material, nullptr, &CONSTANT));
        GrModelResetTransform(models.back(), 0);
        GrModelCaptureTransform(models.back());
        HandleClose(material);
        HandleClose(geoset);
        for (HGrTexture texture : textures) HandleClose(texture);
    };
    // Covers the whole view behind the tiles. Its colour is the starting value given to
    // DrawLayers() below.
    add(quad(0, 0, SIDE, 8), {{0}, {0}, 0, {BACKGROUND}});
    // Tile 10 is in column 2 of row 1 and spans 2.1 to 2.9 and 1.1 to 1.9. Rows count upwards here
    // but downwards in the picture, so its centre is read at 2.5 / 8 and 1 - 1.5 / 8.
    for (u32 i = 0; i < tiles.size(); ++i)
        add(quad(static_cast<f32>(i % SIDE) + 0.1f, static_cast<f32>(i / SIDE) + 0.1f, 0.8f, 5), tiles[i]);
    GrDeviceClear(device, DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH, 0);
    GrDeviceDrawModels(device, static_cast<u32>(models.size()), models.data(), 0);
    Capture("operations");

    for (u32 i = 0; i < tiles.size(); ++i) {
        const Tile & tile = tiles[i];
        const u32    got =
            At((static_cast<f32>(i % SIDE) + 0.5f) / SIDE, 1 - (static_cast<f32>(i / SIDE) + 0.5f) / SIDE);
        // DrawLayers() computes a single channel, so blue, green and red are checked one after the
        // other, each together with the alpha of its colour.
        for (u32 shift = 0; shift < 24; shift += 8) {
            const auto channel = [=](u32 color) {
                return Color{(color >> shift & 0xFF) / 255.0, (color >> 24) / 255.0};
            };
            std::vector<Layer> layers;
            for (u32 layer = 0; layer < tile.ops.size(); ++layer)
                layers.push_back({tile.ops[layer], tile.flags[layer], channel(tile.textures[layer])});
            // Halves all four bytes at once. The mask drops the bit that each byte receives from
            // its neighbour: 0xFFB0D070 becomes 0x7F586838.
            const u32 constant =
                tile.materialFlags & GR_MATERIAL_HALF_COLOR ? CONSTANT >> 1 & 0x7F7F7F7F : CONSTANT;
            const f64 wanted =
                DrawLayers(layers, channel(BACKGROUND).c, {channel(constant), channel(VERTEX)}, 1);
            // The tolerance of 0.02 is about 5 steps of 255.
            EXPECT_NEAR((got >> shift & 0xFF) / 255.0, wanted, 0.02)
                << "tile " << i << " op " << tile.ops[0] << '/' << tile.flags[0] << " channel " << shift;
        }
    }
    for (HGrModel model : models) HandleClose(model);
}
