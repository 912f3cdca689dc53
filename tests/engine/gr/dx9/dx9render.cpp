// Tests of the back end on the real device, with OpenGL. Rendered images are checked at some points, and saved for
// visual inspection.
#include "engine/gr/dx9/dx9context.h"
#include "engine/gr/img/imgfmt.h"
#include "fakecore.h"
#include "host/media/builtinfont.h"
#include "testlib/test.h"
#include <cmath>
#include <epoxy/gl.h>

// Draws small scenes through the command interface of the back end and checks the picture that
// comes back, at some points or by counting pixels. A test registers textures, shaders, geosets
// and models in its FakeCore, appends records to its command buffer, and then calls Capture, which
// adds a capture record and executes the buffer. During that run StoreImage receives the pixels
// and leaves them in s_image, from where Capture saves and returns them. The occlusion test reads
// a flag in the core's texture table instead, and the test with fog also replaces some OpenGL
// entry points to watch what a repeated frame does.
const u32 SIZE = 256;

struct Image {
    std::vector<u32> pixels;
    Coord2u dims;
    u32 At(f32 x, f32 y) const {  // position from the top left corner, 0 to 1; returns RGB
        // Both coordinates must stay below 1. In a picture of 256 x 256, At(0.1, 0.9) truncates
        // 25.6 and 230.4 to column 25 and row 230, so it reads pixel 230 * 256 + 25 = 58905. An x
        // of 1 would already be the first pixel of the next row.
        return pixels[static_cast<u32>(y * static_cast<f32>(dims.y)) * dims.x +
                      static_cast<u32>(x * static_cast<f32>(dims.x))] &
               0xFFFFFF;
    }
};

// Carries the result from the callback to Capture, because StoreImage makes no use of its context
// pointer. The next capture overwrites it.
static Image s_image;

static void StoreImage(void *, GrFormat, const Coord2u &, const void * bits, GrFormat format,
                       const Coord2u & dims, u32 pitch) {
    // The dimensions are stored before the checks, so a frame without bits or in another format
    // leaves them set with no pixels. The comparison of sizes in Capture then reports it.
    s_image = {{}, dims};
    if (!bits || format != GR_FORMAT_ARGB8888) return;
    for (u32 y = 0; y < dims.y; y++) {
        // The pitch is in bytes and may be larger than the visible part of a row, so rows are
        // copied one at a time, which leaves out the padding. The result is tightly packed, as At
        // expects.
        const u32 * row = reinterpret_cast<const u32 *>(static_cast<const u8 *>(bits) + usize{y} * pitch);
        s_image.pixels.insert(s_image.pixels.end(), row, row + dims.x);
    }
}

class Dx9RenderTest : public ::testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(core.Start(SIZE, SIZE)); }

    // Executes everything recorded so far, with the capture as the last record. The image is
    // returned by value, so a later capture does not change one that a test still holds.
    Image Capture(const char * name) {
        commands.Add<DdiCmdCaptureFrame>()->proc = StoreImage;
        EXPECT_EQ(core.Execute(&commands), DDI_OK);
        // Fails if StoreImage got no usable bits, since the pixel vector is then empty while the
        // dimensions are not.
        EXPECT_EQ(s_image.pixels.size(), usize{s_image.dims.x} * s_image.dims.y);
        TestWriteImage(name, s_image.pixels.data(), s_image.dims.x, s_image.dims.y);
        return s_image;
    }
    // Opens and finishes a batch of its own, so a test can record a clear or a change of target
    // between two draws. Nothing is culled, so the winding of the geoset does not matter.
    void DrawOne(u32 geoset, u32 shader, u32 texture) {
        FakeBatch batch(&commands);
        batch.Collage(core.AddCollage({texture}));
        batch.Shader(shader, GR_SHADER_CULL_NONE);
        batch.Draw(geoset);
        batch.Finish();
    }
    // Depth is cleared together with the colour, so that what an earlier draw left in the depth
    // buffer cannot hide the next one. The stencil buffer is left alone; the stencil test records
    // its own clear.
    void Clear(u32 color) {
        DdiCmdClear * clear = commands.Add<DdiCmdClear>();
        clear->flags = DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH;
        clear->color = color;
    }
    // DDI_INVALID_ID selects the back buffer again. The viewport is recorded after the target and
    // given as fractions from 0 to 1, so the same record fits a target of 32 x 32 as well as the
    // back buffer.
    void SetTarget(u32 texture) {
        DdiCmdRenderTarget * record = commands.Add<DdiCmdRenderTarget>();
        record->texture = texture;
        DdiCmdViewport * viewport = commands.Add<DdiCmdViewport>();
        viewport->rect = {0, 0, 1, 1}, viewport->inFrame = 1;
    }

    FakeCore core;
    Commands commands;
};

// The two comparisons serve as row and column of the table. With a half of 128, the texel (200,
// 10) gives row 0 and column 1, which is green.
static u32 GetCornerColor(u32 x, u32 y, u32 half) {
    const u32 colors[2][2] = {{0xFFFF0000, 0xFF00FF00}, {0xFF0000FF, 0xFFFFFFFF}};
    return colors[y >= half][x >= half];
}

// The four colours differ, so the failed checks tell what went wrong: if the picture is upside
// down, the top left is blue, and if it is mirrored, green. The points lie far from the borders at
// one half, where filtering or scaling could mix colours.
static void ExpectFourCorners(const Image & image) {
    EXPECT_EQ(image.At(0.1f, 0.1f), 0xFF0000u) << "top left";
    EXPECT_EQ(image.At(0.9f, 0.1f), 0x00FF00u) << "top right";
    EXPECT_EQ(image.At(0.1f, 0.9f), 0x0000FFu) << "bottom left";
    EXPECT_EQ(image.At(0.9f, 0.9f), 0xFFFFFFu) << "bottom right";
}

// Textures, render targets and copies of the back buffer must have the same orientation, with and without
// multisampling, and if the saved setting has more samples than the driver supports.
class Dx9CornerRenderTest : public Dx9RenderTest, public ::testing::WithParamInterface<u32> {};
// The whole test runs once for each of these values, which GetParam returns as the multisample
// setting.
INSTANTIATE_TEST_SUITE_P(Antialiasing, Dx9CornerRenderTest, ::testing::Values(0u, 3u, 4u));

TEST_P(Dx9CornerRenderTest, CornersKeepTheirPosition) {
    // The setting is changed and applied in a run of its own, before the test adds any texture or
    // target, so that everything below is drawn with it.
    core.metrics[{GR_MODE_WINDOWED, GR_METRIC_MULTISAMPLE}] = GetParam();
    commands.Add<DdiCmdApplyParameters>()->dirty = DDI_DIRTY_MULTISAMPLE;
    ASSERT_EQ(core.Execute(&commands), DDI_OK);
    const u32 art = core.AddTexture({SIZE, SIZE}, GR_FORMAT_ARGB8888);
    core.textures[art].pixel = [](u32 x, u32 y, u32) { return GetCornerColor(x, y, SIZE / 2); };
    const u32 target = core.AddTexture({SIZE, SIZE}, GR_FORMAT_ARGB8888, 1, DDI_TEXTURE_RENDER_TARGET);
    const u32 copy = core.AddTexture({SIZE, SIZE}, GR_FORMAT_ARGB8888, 1, DDI_TEXTURE_RENDER_TARGET);
    const u32 plain = core.AddShader({FakePlainPass()});
    const u32 quad = core.AddQuad(-1, -1, 1, 1, 0.5f);
    auto draw = [&](u32 texture) { DrawOne(quad, plain, texture); };
    // Grey is none of the four corner colours, so a draw that leaves no trace fails at every
    // point.
    Clear(0xFF808080);
    draw(art);
    ExpectFourCorners(Capture("dx9_corners_texture"));
    SetTarget(target);
    draw(art);
    ExpectFourCorners(Capture("dx9_corners_target"));
    // The back buffer must be selected before the target is drawn as a texture, because a texture
    // cannot be read while it is being rendered to. Drawing it matters in addition to the capture
    // above: a target may be captured correctly and still be upside down when it is sampled.
    SetTarget(DDI_INVALID_ID);
    Clear(0xFF808080);
    draw(target);
    ExpectFourCorners(Capture("dx9_corners_through_target"));
    // The copy is taken while the back buffer still shows the corners. The clear after it removes
    // them, so that they can come back only through the copied texture.
    commands.Add<DdiCmdCopyBackBuffer>()->texture = copy;
    Clear(0xFF808080);
    draw(copy);
    ExpectFourCorners(Capture("dx9_corners_copied"));
}

// Render targets with an occlusion query need no update while the surfaces that show them are hidden.
TEST_F(Dx9RenderTest, OcclusionQueryReportsVisibility) {
    const u32 target = core.AddTexture({64, 64}, GR_FORMAT_XRGB8888, 1,
                                       DDI_TEXTURE_RENDER_TARGET | DDI_TEXTURE_OCCLUSION_QUERY);
    const u32 art = core.AddTexture({4, 4}, GR_FORMAT_ARGB8888);
    const u32 plain = core.AddShader({FakePlainPass()});
    // At depth 0.7 this quad lies behind the walls at 0.3, which are drawn first. Where a wall
    // stands, the depth test rejects its pixels.
    const u32 far = core.AddQuad(-1, -1, 1, 1, 0.7f);
    // Returns whether the flag of the target reaches the expected value before TestUntil gives up.
    // With left = -1 the wall covers the view, and with 0.9 it leaves (0.9 + 1) / 2 = 95 percent
    // of the width open.
    const auto becomesVisible = [&](f32 left, bool expected) {  // left: where the opaque wall begins
        const u32 wall = core.AddQuad(left, -1, 1, 1, 0.3f);
        const auto drawFrame = [&] {
            Clear(0xFF000000);
            DrawOne(wall, plain, art);
            DrawOne(far, plain, target);
            commands.Add<DdiCmdEndFrame>();
            EXPECT_EQ(core.Execute(&commands), DDI_OK);
        };
        for (u32 i = 0; i < 2; i++) drawFrame();  // the previous query may still be pending
        // A new frame is drawn for every poll, because the result of a query is known only some
        // time after the draw that it measures.
        return TestUntil([&] {
            drawFrame();
            return core.textures[target].isSeen == expected;
        });
    };
    // The order covers both changes, from hidden to visible and back. The last check would fail if
    // the flag stayed set once the target had been seen.
    EXPECT_TRUE(becomesVisible(-1, false));
    EXPECT_TRUE(becomesVisible(0.9f, true));
    EXPECT_TRUE(becomesVisible(-1, false));
}

// On a quad with an offset of half a pixel, each pixel must show exactly one texel.
TEST_F(Dx9RenderTest, TexelsMatchPixels) {
    const u32 art = core.AddTexture({SIZE, SIZE}, GR_FORMAT_ARGB8888);
    // Red and green hold the column and the row, which fit into a byte because SIZE is 256. Blue
    // alternates between 0 and 255 like a chessboard, so even a slight blend of neighbours changes
    // it. Texel (3, 2) becomes 0xFF0302FF.
    core.textures[art].pixel = [](u32 x, u32 y, u32) {
        return 0xFF000000 | x << 16 | y << 8 | ((x ^ y) & 1) * 255;
    };
    const u32 plain = core.AddShader({FakePlainPass()});
    // The view is 2 units wide, so a pixel measures 2 / 256 and half a pixel 1 / 256.
    const f32 half = 1.0f / SIZE;
    // Direct3D 9 has pixel centres at whole coordinates, but texel centres lie at halves. Moving
    // the quad half a pixel to the left and up puts the centre of pixel 0 on that of texel 0, and
    // so on for the rest; without it, samples would fall on the borders between texels.
    const u32 quad = core.AddQuad(-1 - half, -1 + half, 1 - half, 1 + half, 0.5f);
    Clear(0xFF808080);
    DrawOne(quad, plain, art);
    const Image image = Capture("dx9_texels");
    // Mismatches are counted and checked once, since a shift of the picture would otherwise report
    // up to 65536 failures. The alpha byte is left out of the comparison.
    u32 wrongPixels = 0;
    for (u32 y = 0; y < SIZE; y++)
        for (u32 x = 0; x < SIZE; x++)
            wrongPixels +=
                (image.pixels[y * SIZE + x] & 0xFFFFFF) != (core.textures[art].pixel(x, y, 0) & 0xFFFFFF);
    EXPECT_EQ(wrongPixels, 0u);
}

//===== Test scene =====

static GrMatrix4x4 MakePerspective(f32 nearPlane, f32 farPlane) {
    // For row vectors: z becomes z * q - q * nearPlane and w becomes z, so the depth after
    // division is q * (1 - nearPlane / z). That is 0 at the near plane and 1 at the far plane.
    // With planes at 0.5 and 50, q is about 1.0101, and a point at distance 4 gets a depth of
    // about 0.884.
    const f32 q = farPlane / (farPlane - nearPlane);
    return {{{1.5f, 0, 0, 0}, {0, 1.5f, 0, 0}, {0, 0, q, 1}, {0, 0, -q * nearPlane, 0}}};
}

// Turns about the y axis by angle, then about the x axis by tilt, both in radians, and then moves
// by (x, y, z). The offset stands in the last column, while MakePerspective keeps its own in the
// last row. With both angles 0 it is a plain translation.
static GrMatrix3x4 MakeRotatedMatrix(f32 x, f32 y, f32 z, f32 angle, f32 tilt) {
    const f32 c = std::cos(angle), s = std::sin(angle), ct = std::cos(tilt), st = std::sin(tilt);
    return {{{c, 0, s, x}, {st * s, ct, -st * c, y}, {-ct * s, st, ct * c, z}}};
}

// A sphere of many small triangles.
static u32 AddBall(FakeCore * core, f32 radius, u32 rings) {
    // The grid has (rings + 1) * (2 * rings + 1) vertices; 40 rings give 41 * 81 = 3321. Indices
    // have 16 bits, so rings must not exceed 180, where the count is 65341.
    FakeGeoset ball = {GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(1), {}, {}};
    const f32 pi = 3.14159265f;
    for (u32 i = 0; i <= rings; i++) {
        for (u32 j = 0; j <= rings * 2; j++) {
            const f32 a = pi * static_cast<f32>(i) / static_cast<f32>(rings),
                      b = pi * static_cast<f32>(j) / static_cast<f32>(rings);
            const f32 n[3] = {std::sin(a) * std::cos(b), std::cos(a), std::sin(a) * std::sin(b)};
            // Position, normal and texture coordinates, 8 floats, must stay in the order that the
            // vertex format above implies, because the bytes are appended as they are. The texture
            // repeats four times around the ball and twice from pole to pole.
            const f32 vertex[8] = {n[0] * radius,
                                   n[1] * radius,
                                   n[2] * radius,
                                   n[0],
                                   n[1],
                                   n[2],
                                   static_cast<f32>(j) / static_cast<f32>(rings) * 2,
                                   static_cast<f32>(i) / static_cast<f32>(rings) * 2};
            const u8 * bytes = reinterpret_cast<const u8 *>(vertex);
            ball.vertices.insert(ball.vertices.end(), bytes, bytes + sizeof(vertex));
            // The last row and the last column have vertices but begin no cell. The last column
            // lies on the same points as the first one, with other texture coordinates, so the
            // texture closes without a seam.
            if (i == rings || j == rings * 2) continue;
            // A row has rings * 2 + 1 vertices, so that is the distance to the vertex below. With
            // 40 rings, the cell at i = 1 and j = 0 has first = 81 and below = 162.
            const u16 first = static_cast<u16>(i * (rings * 2 + 1) + j),
                      below = static_cast<u16>(first + rings * 2 + 1);
            // Two triangles with the same winding share the diagonal from first + 1 to below. At
            // the poles one of the two has no area, which is harmless.
            for (const u16 index : {first, static_cast<u16>(first + 1), below, below,
                                    static_cast<u16>(first + 1), static_cast<u16>(below + 1)})
                ball.indices.push_back(index);
        }
    }
    core->geosets.push_back(std::move(ball));
    return static_cast<u32>(core->geosets.size() - 1);
}

static FakePass MakeLitPass(GrTexOp blend, i32 coords = 0) {
    FakePass pass = FakePlainPass(GR_TEXOP_MODULATE, blend);
    // The bit is added to the arguments that FakePlainPass has set; an assignment would lose them.
    pass.stages[0].args |= GR_STAGE_VERTEX_COLOR_2;
    pass.stages[0].texArray = coords;
    pass.stages[1].flags = GR_TEXFLAG_VERTEX_COLOR;
    return pass;
}

// The second pass has another vertex program, and draws only at equal depth. It must still draw every pixel.
TEST_F(Dx9RenderTest, LaterPassesDrawTheSamePixels) {
    const u32 red = core.AddTexture({4, 4}, GR_FORMAT_ARGB8888),
              green = core.AddTexture({4, 4}, GR_FORMAT_ARGB8888);
    core.textures[red].pixel = [](u32, u32, u32) { return 0xFFFF0000; };
    core.textures[green].pixel = [](u32, u32, u32) { return 0xFF00FF00; };
    // This pass adds green to the red of the first one, so a pixel that both have drawn is yellow,
    // 0xFFFF00. If the depths of the passes differ, the pixel stays red.
    FakePass second = FakePlainPass(GR_TEXOP_LOAD, GR_TEXOP_ADD);
    // Selects the second texture of the collage, green. The reflected coordinates make the vertex
    // program differ from that of the first pass; where they point does not matter, because the
    // texture has a single colour.
    second.stages[0].slot = 1;
    second.stages[0].texArray = GR_COORDS_REFLECT;
    const u32 twice = core.AddShader({FakePlainPass(), second});
    const u32 ball = AddBall(&core, 1, 40);
    core.states[0].projection = MakePerspective(0.5f, 50);
    // The loop below appends one model for each ball, so model i belongs to ball i only if the
    // list starts empty.
    core.models.clear();
    Clear(0xFF000000);
    FakeBatch batch(&commands);
    batch.Collage(core.AddCollage({red, green}));
    batch.Shader(twice, GR_SHADER_CULL_NONE);
    // Nine balls in a grid of 3 x 3, at distances from 4 to 6.96 and each turned differently, so
    // that the two programs compute their depths from many different values.
    for (u32 i = 0; i < 9; i++) {
        core.models.push_back(
            {{MakeRotatedMatrix(static_cast<f32>(i % 3) * 1.7f - 1.7f, static_cast<f32>(i / 3) * 1.7f - 1.7f,
                                4 + static_cast<f32>(i) * 0.37f, 0.3f * static_cast<f32>(i), 0.7f)},
             {}});
        batch.Draw(ball, i);
    }
    batch.Finish();
    const Image image = Capture("dx9_equal_depth");
    // Drawn counts pixels with any red or green, and missed those of them that are not full
    // yellow. A red pixel counts in both, a yellow one only as drawn, and the black background in
    // neither.
    u32 drawn = 0, missed = 0;
    for (const u32 pixel : image.pixels)
        drawn += pixel & 0xFFFF00 ? 1 : 0, missed += (pixel & 0xFFFF00) != 0xFFFF00 && pixel & 0xFFFF00;
    // Without this check, an empty picture would pass, because it has no missed pixels either.
    EXPECT_GT(drawn, SIZE * SIZE / 4);
    EXPECT_EQ(missed, 0u);
}

// For visual inspection: lit spheres in fog above a floor, a translucent pane, a material with its own program.
TEST_F(Dx9RenderTest, LitSceneWithFog) {
    const u32 checks = core.AddTexture({64, 64}, GR_FORMAT_ARGB8888, 7);
    // Shifting by the level turns the coordinates of a smaller level back into those of level 0,
    // so the squares of 16 texels stay in place. At level 2, texel (4, 0) stands for (16, 0) and
    // is white. From level 5 on, bit 4 is always clear and the level is plain blue.
    core.textures[checks].pixel = [](u32 x, u32 y, u32 level) {
        return (x << level ^ y << level) & 16 ? 0xFFFFFFFF : 0xFF6080C0;
    };
    const u32 glass = core.AddTexture({4, 4}, GR_FORMAT_ARGB8888);
    core.textures[glass].pixel = [](u32, u32, u32) { return 0x80FF4020; };
    const u32 both = core.AddCollage({checks}), pane = core.AddCollage({glass});
    const u32 lit = core.AddShader({MakeLitPass(GR_TEXOP_LOAD)}, GR_SHADER_CULL_NONE | GR_SHADER_LIT);
    const u32 blended = core.AddShader({FakePlainPass(GR_TEXOP_LOAD, GR_TEXOP_BLEND_ALPHA)});
    const u32 ball = AddBall(&core, 1, 24);
    const u32 quad = core.AddQuad(-1, -1, 1, 1, 0, GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(1));
    core.states[0].projection = MakePerspective(0.5f, 60);

    DdiCmdFog * fog = commands.Add<DdiCmdFog>();
    fog->color = 0xFF304050, fog->start = 4, fog->end = 16;
    DdiCmdLight * sun = commands.Add<DdiCmdLight>();
    sun->light = GR_LIGHT_DIRECTIONAL, sun->color = {0.7f, 0.8f, 0.9f}, sun->ambient = {0.2f, 0.15f, 0.15f},
    sun->positionOrDirection = {0.5f, -0.7f, 0.5f}, sun->farDistance = 100;
    DdiCmdLight * lamp = commands.Add<DdiCmdLight>();
    lamp->slot = 1, lamp->light = GR_LIGHT_OMNI, lamp->color = {0, 0.4f, 1},
    lamp->positionOrDirection = {-1.5f, 0.5f, 3}, lamp->farDistance = 20;
    // The same colour as the fog, so distant parts fade into the background. The check at the
    // centre relies on it: any other colour there means that something was drawn.
    Clear(0xFF304050);

    // Model 0 is the floor and model 1 the pane. A tilt of 1.5708, a quarter turn, lays the
    // upright quad flat at a height of -1.
    core.models = {{{MakeRotatedMatrix(0, -1, 8, 0, 1.5708f)}, {}}, {{MakeRotatedMatrix(0, 0, 3, 0, 0)}, {}}};
    // These two elements scale the width and the depth of the floor. It then reaches from -12 to
    // 12 in x and, around its centre at 8, from -4 to 20 in z, past the end of the fog.
    core.models[0].groups[0].m[0][0] = 12;
    core.models[0].groups[0].m[2][1] = 12;
    FakeBatch batch(&commands);
    batch.Collage(both);
    batch.Shader(lit, GR_SHADER_CULL_NONE | GR_SHADER_LIT);
    batch.Draw(quad, 0)->lightMask = 3;
    // The balls use the models from 2 on, after the floor and the pane. A light mask of 3 has bits
    // 0 and 1 set, for both lights.
    for (u32 i = 0; i < 6; i++) {
        core.models.push_back({{MakeRotatedMatrix(static_cast<f32>(i) * 1.4f - 3, 0,
                                                  4 + static_cast<f32>(i) * 1.8f, static_cast<f32>(i), 0.4f)},
                               {}});
        batch.Draw(ball, i + 2)->lightMask = 3;
    }
    batch.Collage(pane);
    batch.Shader(blended, GR_SHADER_CULL_NONE | GR_SHADER_TRANSLUCENT);
    // Narrows the pane to x from -0.5 to 0.5. At distance 3 the projection makes this 1.5 * 0.5 /
    // 3 = 0.25 to each side, so the pane covers the centre, where the test looks.
    core.models[1].groups[0].m[0][0] = 0.5f;
    batch.Draw(quad, 1, 0, 1)->flags = GR_MATERIAL_SORT_CENTER;  // needs new indices in every frame
    batch.Finish();
    // Copied before Capture adds its record, so the repeated frames below contain the scene
    // without reading the picture back.
    Commands again = commands;
    const Image image = Capture("dx9_world");
    EXPECT_NE(image.At(0.5f, 0.5f), 0x304050u);
    commands.Add<DdiCmdEndFrame>();
    EXPECT_EQ(core.Execute(&commands), DDI_OK);

    // After the first frames, no more programs may be created, and no lock may wait for the GPU.
    static u32 s_maps;
    // The replacement must convert to a plain function pointer, so it cannot capture anything and
    // reaches the counter and the real function through statics. The real one is saved before the
    // next statement replaces it.
    static const auto s_map = epoxy_glMapBufferRange;
    epoxy_glMapBufferRange = [](GLenum target, GLintptr offset, GLsizeiptr bytes, GLbitfield access) {
        EXPECT_TRUE(access & GL_MAP_UNSYNCHRONIZED_BIT);
        s_maps++;
        return s_map(target, offset, bytes, access);
    };
    // Neither this replacement nor the next one calls the real function; a single call already
    // fails the test.
    const auto link =
        std::exchange(epoxy_glLinkProgram, [](GLuint) { ADD_FAILURE() << "a program is linked"; });
    const auto write = std::exchange(epoxy_glBufferSubData, [](GLenum, GLintptr, GLsizeiptr, const void *) {
        ADD_FAILURE() << "a buffer is written";
    });
    for (u32 batches = 0; batches < 2; batches++)
        EXPECT_EQ(Dx9DdiExecute(0, again.Bytes(), again.Data()), DDI_OK);
    // The commands are executed twice, and the translucent pane with its sorted indices is drawn
    // once in each run, which makes two maps.
    EXPECT_EQ(s_maps, 2u) << "the sorted indices alone";
    // The function pointers belong to the whole process, so they must be put back before another
    // test draws.
    epoxy_glMapBufferRange = s_map;
    epoxy_glLinkProgram = link;
    epoxy_glBufferSubData = write;
}

// Each quad is outside the view until the matrix of its group moves it back. The highest groups are most prone to
// rounding errors.
TEST_F(Dx9RenderTest, GroupsMoveTheirOwnVertices) {
    // In a grid of 9 x 9 cells, 67 groups fill seven rows and four cells of the eighth. The other
    // 14 cells must stay black.
    const u32 groups = 67, columns = 9;
    const f32 side = 2.0f / columns;
    const u32 art = core.AddCollage({core.AddTexture({4, 4}, GR_FORMAT_ARGB8888)});
    core.textures[0].pixel = [](u32, u32, u32) { return 0xFFFFFFFF; };
    core.models[0].groups.clear();
    Clear(0xFF000000);
    FakeBatch batch(&commands);
    batch.Collage(art);
    batch.Shader(core.AddShader({FakePlainPass()}), GR_SHADER_CULL_NONE);
    for (u8 i = 0; i < groups; i++) {
        // Quad i is built at x = 10 * (i + 1), and its own matrix takes that offset away again.
        // Quad 10 starts at 110 and lands in column 1 of row 1, at about (-0.78, 0.56). With the
        // matrix of another group it would miss by about 10 units or more, far outside the view.
        const f32 offset = 10.0f * (i + 1), x = -1 + side * (i % columns), y = 1 - side * (i / columns + 1);
        core.models[0].groups.push_back(MakeRotatedMatrix(x - offset, y, 0, 0, 0));
        batch.Draw(core.AddSkinnedQuad(offset, 0, offset + side * 0.9f, side * 0.9f, 0.5f, {i, i, i, i}));
    }
    batch.Finish();
    const Image image = Capture("dx9_groups");
    // Looks at the centre of each of the 81 cells. A quad fills 90 percent of its cell from the
    // lower left corner, so the centre is covered even if rounding moves an edge slightly.
    for (u32 i = 0; i < columns * columns; i++) {
        const u32 pixel = image.At((i % columns + 0.5f) / columns, (i / columns + 0.5f) / columns);
        EXPECT_EQ(pixel, i < groups ? 0xFFFFFFu : 0) << "group " << i;
    }
}

// A reflection in water: geometry below the surface must be clipped, but not high geometry above it.
TEST_F(Dx9RenderTest, ClipPlaneOnlyRemovesItsNegativeSide) {
    const u32 art = core.AddCollage({core.AddTexture({4, 4}, GR_FORMAT_ARGB8888)});
    core.textures[0].pixel = [](u32, u32, u32) { return 0xFFFFFFFF; };
    core.states[0].projection = MakePerspective(0.5f, 50);
    core.states[0].projection.m[1][1] = 0.5f;  // wide field of view, where heights exceed distances
    // The planes follow the record, so room for one GrFloat4 is requested with it. The count must
    // agree with that room.
    auto * planes = commands.Add<DdiCmdClipPlanes>(DDI_CMD_CLIP_PLANES, sizeof(GrFloat4));
    planes->count = 1;
    planes->Planes()[0] = {{0, 1, 0, -1}};  // y above 1
    Clear(0xFF000000);
    FakeBatch batch(&commands);
    batch.Collage(art);
    batch.Shader(core.AddShader({FakePlainPass()}), GR_SHADER_CULL_NONE);
    // At distance 4 the view reaches 8 units up and down and less than 3 to the sides, so the quad
    // extends past it everywhere. Black can then only come from the clip plane.
    batch.Draw(core.AddQuad(-9, -9, 9, 9, 4));
    batch.Finish();
    const Image image = Capture("dx9_clip_plane");
    // Height 1 at distance 4 projects to 0.5 * 1 / 4 = 0.125, which is (1 - 0.125) / 2 = 0.4375
    // from the top, or 0.5 - 1 / 16. The point at 0.01 shows a height of 7.84, almost twice its
    // distance.
    const f32 edge = 0.5f - 1.0f / 16;
    EXPECT_EQ(image.At(0.5f, 0.01f), 0xFFFFFFu);
    EXPECT_EQ(image.At(0.5f, edge - 0.01f), 0xFFFFFFu);
    EXPECT_EQ(image.At(0.5f, edge + 0.01f), 0u);
}

// One material counts in the stencil buffer, and another one tests the result, as for shadows.
TEST_F(Dx9RenderTest, StencilMaterialsCountAndCompare) {
    const u32 art = core.AddCollage({core.AddTexture({4, 4}, GR_FORMAT_ARGB8888)});
    core.textures[0].pixel = [](u32, u32, u32) { return 0xFFFFFFFF; };
    const u32 left = core.AddQuad(-1, -1, 0, 1, 0.5f), all = core.AddQuad(-1, -1, 1, 1, 0.5f);
    const u32 flags[] = {GR_SHADER_STENCIL_INCR, GR_SHADER_STENCIL_TEST};
    const u32 count = core.AddShader({FakePlainPass()}, flags[0]),
              test = core.AddShader({FakePlainPass()}, flags[1]);
    // A record of its own, because the Clear of the fixture leaves the stencil buffer alone, and
    // the comparison needs a known value to start from.
    DdiCmdClear * clear = commands.Add<DdiCmdClear>();
    clear->flags = DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH | DDI_CLEAR_STENCIL;
    FakeBatch batch(&commands);
    batch.Collage(art);
    batch.Shader(count, flags[0]);
    batch.Draw(left);
    // Must follow the counting draw, whose result it compares. Both quads have the same depth, so
    // the second one must also pass the depth test where the first one was drawn.
    batch.Shader(test, flags[1]);
    batch.Draw(all, 0, 0, 1);
    batch.Finish();
    const Image image = Capture("dx9_stencil");
    // The counting quad has raised the stencil value in the left half, so the test lets white
    // through there. The right half still has the cleared value and is rejected.
    EXPECT_EQ(image.At(0.25f, 0.5f), 0xFFFFFFu);
    EXPECT_EQ(image.At(0.75f, 0.5f), 0u);
}

// Feeds a graph with 180 pairs of values, then looks for its first curve by colour and for its
// title by comparing it with text drawn by the host layer.
TEST_F(Dx9RenderTest, PerformanceDisplayIsDrawnOverTheFrame) {
    // The size is set for every mode, so it does not matter which one is active. The index
    // computation for the title below relies on the width of 640.
    for (u32 i = 0; i < GR_MODES; i++)
        core.metrics[{i, GR_METRIC_CX}] = 640, core.metrics[{i, GR_METRIC_CY}] = 360;
    commands.Add<DdiCmdApplyParameters>()->dirty = DDI_DIRTY_DIMS;
    core.graphs.push_back(
        {u"Frame time", {u"whole", u"drawing"}, {0xFFFFFF00, 0xFF00FFFF}, {u"Lights", u"Fog"}, 0, 50, 1});
    commands.Add<DdiCmdPerfDisplay>()->enable = 1;
    for (u32 i = 0; i < 180; i++) {
        // The values follow the record, so room for two floats is requested with it.
        DdiCmdPerfGraphValues * values =
            commands.Add<DdiCmdPerfGraphValues>(DDI_CMD_PERF_GRAPH_VALUES, 2 * sizeof(f32));
        values->count = 2;
        // The first curve swings between 10 and 40, and the second climbs from 0 to 39 and starts
        // again. The first one has the yellow that is counted below.
        values->Values()[0] = 25 + 15 * std::sin(static_cast<f32>(i) / 9),
        values->Values()[1] = static_cast<f32>(i % 40);
        if (!i) Clear(0xFF203040), commands.Add<DdiCmdEndFrame>();  // computes the layout of the graph
    }
    Clear(0xFF203040);
    const Image image = Capture("dx9_performance");
    u32 yellow = 0;
    for (const u32 pixel : image.pixels) yellow += (pixel & 0xFFFFFF) == 0xFFFF00;
    EXPECT_GT(yellow, 150u);

    // The title must be drawn without scaling, in white.
    constexpr u32 LEFT = 5, TOP = 56, WIDTH = 128, HEIGHT = 16, RED = 0x20;
    u8 coverage[WIDTH * HEIGHT] = {};
    // Draws the title once more into a plain buffer with one byte of coverage per pixel, as the
    // reference for the picture.
    HostTextDraw(u"Frame time", HEIGHT, coverage, WIDTH, WIDTH);
    // Entry 130 of the buffer is row 1 and column 2, so it is compared with the pixel (7, 57).
    // White text over the cleared red of 0x20 gives 32 + 223 * coverage / 255: 32 outside the
    // letters, 255 inside, and 143 for a coverage of 128. A difference of 2 allows for rounding.
    for (u32 i = 0; i < WIDTH * HEIGHT; i++)
        ASSERT_NEAR(image.pixels[(TOP + i / WIDTH) * 640 + LEFT + i % WIDTH] >> 16 & 0xFF,
                    RED + (255 - RED) * coverage[i] / 255, 2)
            << i;
}

// Every resize of the window resets the device. Textures and images must survive that.
TEST_F(Dx9RenderTest, ResetsKeepTheImage) {
    // The handle is written when the command executes, so the commands must run before the window
    // is used.
    HWindow window = nullptr;
    commands.Add<DdiCmdGetWindow>()->window = &window;
    core.Execute(&commands);
    const u32 art = core.AddTexture({64, 64}, GR_FORMAT_ARGB8888),
              target = core.AddTexture({32, 32}, GR_FORMAT_ARGB8888, 1, DDI_TEXTURE_RENDER_TARGET);
    core.textures[art].pixel = [](u32 x, u32 y, u32) { return GetCornerColor(x, y, 32); };
    const u32 plain = core.AddShader({FakePlainPass()}), quad = core.AddQuad(-1, -1, 1, 1, 0.5f);
    // Ends after the first round that fails, since later rounds would mostly repeat the same
    // failure.
    for (u32 round = 0; round < 6 && !HasFailure(); round++) {
        // Rounds 2 and 3 therefore run in full screen, and the others in a window.
        if (round == 2 || round == 4)
            HostMessageSend(window, WM_SYSCHAR, VK_RETURN, KEY_ALT_HELD);  // full screen and back
        // Each round has another size, from 200 x 300 in round 0 to 450 x 200 in round 5. Setting
        // it for every mode makes the expected size independent of the switch above.
        for (u32 i = 0; i < GR_MODES; i++)
            core.metrics[{i, GR_METRIC_CX}] = 200 + round * 50,
                             core.metrics[{i, GR_METRIC_CY}] = 300 - round * 20;
        commands.Add<DdiCmdApplyParameters>()->dirty = DDI_DIRTY_DIMS;
        // The order matters: first the art is drawn into the target, then the target into the back
        // buffer. The corners are right at the end only if both textures work after the reset.
        for (const u32 texture : {art, target}) {
            SetTarget(texture == art ? target : DDI_INVALID_ID);
            commands.Add<DdiCmdClear>()->flags = DDI_CLEAR_COLOR | (texture == target ? DDI_CLEAR_DEPTH : 0);
            DrawOne(quad, plain, texture);
        }
        const Image image = Capture("dx9_after_reset");
        EXPECT_EQ(image.dims, (Coord2u{200 + round * 50, 300 - round * 20}));
        ExpectFourCorners(image);
        commands.Add<DdiCmdEndFrame>();
        EXPECT_EQ(core.Execute(&commands), DDI_OK);
    }
}
