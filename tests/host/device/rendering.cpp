#include "host/gl/gldevice.h"
#include "host/system/thread.h"
#include "scene.h"
#include "testlib/driverreset.h"
#include "testlib/screen.h"
#include <SDL2/SDL_video.h>
#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <epoxy/gl.h>

namespace {

std::vector<u32> Noise(u32 count) {
    TestRandom random;
    std::vector<u32> pixels(count);
    for (u32 & pixel : pixels) pixel = static_cast<u32>(random.Next()) | 0xFF000000;
    return pixels;
}

TEST(DeviceRendering, UnscaledTextureReadsBackExactly) {
    Scene scene(48, 32);
    const std::vector<u32> art = Noise(48 * 32);
    IDirect3DTexture9 * texture = scene.Texture(48, 32, art);
    scene->SetTexture(0, texture);
    for (u32 filter : {D3DTEXF_POINT, D3DTEXF_LINEAR}) {
        scene->SetSamplerState(0, D3DSAMP_MINFILTER, filter);
        scene->SetSamplerState(0, D3DSAMP_MAGFILTER, filter);
        scene->Clear(D3DCLEAR_TARGET, 0, 1, 0);
        // Pixel centres have integer coordinates, so the quad begins half a pixel before them.
        scene.Quad(-0.5f, -0.5f, 47.5f, 31.5f);
        const std::vector<u32> drawn = scene.Read();
        TestWriteImage("device_art", drawn.data(), 48, 32);
        EXPECT_EQ(drawn, art) << "filter " << filter;
    }
    texture->Release();
}

constexpr u32 RED = 0xFFFF0000, GREEN = 0xFF00FF00, BLUE = 0xFF0000FF, YELLOW = 0xFFFFFF00;

void DrawCorners(Scene & scene, f32 width, f32 height) {
    scene->SetTexture(0, nullptr);
    const f32 x = width / 2 - 0.5f, y = height / 2 - 0.5f;
    scene.Quad(-0.5f, -0.5f, x, y, RED);
    scene.Quad(x, -0.5f, width - 0.5f, y, GREEN);
    scene.Quad(-0.5f, y, x, height - 0.5f, BLUE);
    scene.Quad(x, y, width - 0.5f, height - 0.5f, YELLOW);
}

void ExpectCorners(const std::vector<u32> & pixels, u32 width, u32 height) {
    ASSERT_EQ(pixels.size(), width * height);
    EXPECT_EQ(pixels[0], RED);
    EXPECT_EQ(pixels[width - 1], GREEN);
    EXPECT_EQ(pixels[(height - 1) * width], BLUE);
    EXPECT_EQ(pixels[height * width - 1], YELLOW);
}

TEST(DeviceRendering, TextureCornersKeepTheirPositions) {
    for (u32 samples : {0, 4}) {
        Scene scene(64, 32, samples);
        IDirect3DTexture9 * target = nullptr;
        IDirect3DSurface9 * surface = nullptr;
        IDirect3DSurface9 * backBuffer = nullptr;
        IDirect3DSurface9 * depth = nullptr;
        ASSERT_EQ(
            scene->CreateTexture(64, 32, 1, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT, &target),
            D3D_OK);
        ASSERT_EQ(target->GetSurfaceLevel(0, &surface), D3D_OK);
        ASSERT_EQ(scene->GetBackBuffer(&backBuffer), D3D_OK);
        ASSERT_EQ(scene->GetDepthStencilSurface(&depth), D3D_OK);

        DrawCorners(scene, 64, 32);
        if (!samples) ExpectCorners(scene.Read(), 64, 32);
        EXPECT_EQ(scene->StretchRect(backBuffer, surface), D3D_OK);  // joins the samples
        ExpectCorners(scene.Read(surface), 64, 32);

        scene->SetRenderTarget(surface);
        scene->SetDepthStencilSurface(nullptr);
        scene->Clear(D3DCLEAR_TARGET, 0, 1, 0);
        DrawCorners(scene, 64, 32);
        ExpectCorners(scene.Read(surface), 64, 32);

        scene->SetRenderTarget(backBuffer);
        scene->SetDepthStencilSurface(depth);
        scene->Clear(D3DCLEAR_TARGET, 0, 1, 0);
        scene->SetTexture(0, target);  // the render target as a texture
        scene.Quad(-0.5f, -0.5f, 63.5f, 31.5f);
        scene->SetTexture(0, nullptr);
        EXPECT_EQ(scene->StretchRect(backBuffer, surface), D3D_OK);
        ExpectCorners(scene.Read(surface), 64, 32);
        for (IDirect3DObject9 * object :
             {static_cast<IDirect3DObject9 *>(surface), static_cast<IDirect3DObject9 *>(target),
              static_cast<IDirect3DObject9 *>(backBuffer), static_cast<IDirect3DObject9 *>(depth)}) {
            object->Release();
        }
    }
}

// Present must report the loss of the device. Reset recreates it.
void Recover(Scene & scene) {
    scene->EndScene();
    EXPECT_EQ(scene->Present(), D3DERR_DEVICELOST);
    EXPECT_EQ(scene->TestCooperativeLevel(), D3DERR_DEVICENOTRESET);
    EXPECT_EQ(scene->Reset(&scene.parameters), D3D_OK);
    scene->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    scene->BeginScene();
}

// The frame on the screen is upright, scaled to the window, and brightened by the gamma ramp.
TEST(DeviceRendering, IsPresentedOnScreen) {
    const TestScreen screen;
    Scene scene(64, 32);
    const auto present = [&] {
        scene->EndScene();
        EXPECT_EQ(scene->Present(), D3D_OK);
        scene->BeginScene();
    };
    // Retries, because the X server draws with a delay.
    const auto screenShows = [&](u32 topLeft, u32 bottomRight) {
        const auto isShown = [&] {
            const std::vector<u32> pixels = screen.Capture(HostWindowGetClient(scene.window));
            if (!pixels.empty() && pixels.front() == topLeft && pixels.back() == bottomRight) return true;
            present();
            return false;
        };
        if (TestUntil(isShown)) return true;
        const HostRect client = HostWindowGetClient(scene.window);
        const std::vector<u32> pixels = screen.Capture(client);
        TestWriteImage("device_screen", pixels.data(), static_cast<u32>(client.Width()),
                       static_cast<u32>(client.Height()));
        return false;
    };
    DrawCorners(scene, 64, 32);
    present();
    EXPECT_TRUE(screenShows(RED, YELLOW));
    scene->Clear(D3DCLEAR_TARGET, BLUE, 1, 0);
    present();
    HostSleep(1);  // the last frame remains visible
    EXPECT_TRUE(TestUntil([&] { return screen.Capture(HostWindowGetClient(scene.window)).front() == BLUE; }));
    DrawCorners(scene, 64, 32);
    HostWindowMove(scene.window, {30, 40, 230, 240});
    EXPECT_TRUE(screenShows(RED, YELLOW));
    scene->Clear(D3DCLEAR_TARGET, 0xFF404040, 1, 0);
    D3DGAMMARAMP ramp;
    for (u32 i = 0; i < 256; ++i) {
        ramp.red[i] = static_cast<u16>(std::min(i * 2, 255u) * 257);
        ramp.green[i] = ramp.blue[i] = static_cast<u16>(i * 257);
    }
    scene->SetGammaRamp(&ramp);
    EXPECT_TRUE(screenShows(0xFF804040, 0xFF804040));
    DrawCorners(scene, 64, 32);
    EXPECT_TRUE(screenShows(RED, YELLOW));

    TestSimulateDriverReset();
    Recover(scene);
    scene->Clear(D3DCLEAR_TARGET, 0xFF404040, 1, 0);
    EXPECT_TRUE(screenShows(0xFF804040, 0xFF804040));
}

// After the player has closed the window, the device works until its owner releases it.
TEST(DeviceRendering, DeviceSurvivesItsWindow) {
    Scene scene(8, 8);
    HostWindowDestroy(scene.window);
    scene.Quad(-0.5f, -0.5f, 7.5f, 7.5f, GREEN);
    EXPECT_EQ(scene.Read()[0], GREEN);
    scene->EndScene();
    EXPECT_EQ(scene->Present(), D3D_OK);
    scene->BeginScene();
}

TEST(DeviceRendering, TwoDevicesRenderIndependently) {
    Scene first(2, 2);
    IDirect3DTexture9 * red = first.Texture(1, 1, {RED});
    first->SetTexture(0, red);
    {
        Scene second(2, 2);
        IDirect3DTexture9 * green = second.Texture(1, 1, {GREEN});
        second->SetTexture(0, green);
        first.Quad(-0.5f, -0.5f, 1.5f, 1.5f);
        second.Quad(-0.5f, -0.5f, 1.5f, 1.5f);
        EXPECT_EQ(first.Read()[0], RED);
        EXPECT_EQ(second.Read()[0], GREEN);
        green->Release();
    }
    first->Clear(D3DCLEAR_TARGET, BLUE, 1, 0);
    EXPECT_EQ(first.Read()[0], BLUE);
    red->Release();
}

// Materials also leave the samplers of the sky's cube texture on wrapping.
TEST(DeviceRendering, CubeFacesDoNotWrap) {
    setenv("GALLIUM_DRIVER", "softpipe", 1);  // like GPUs, it would wrap within a face
    Scene scene(1, 1);
    IDirect3DCubeTexture9 * cube = nullptr;
    ASSERT_EQ(scene->CreateCubeTexture(2, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, &cube), D3D_OK);
    constexpr u32 PLUS_Z = 4;
    for (u32 face = 0; face < 6; ++face) {
        D3DLOCKED_RECT locked;
        ASSERT_EQ(cube->LockRect(face, 0, &locked, nullptr, 0), D3D_OK);
        const u32 left = face == PLUS_Z ? RED : GREEN;
        const u32 pixels[4] = {left, GREEN, left, GREEN};
        std::memcpy(locked.pBits, pixels, sizeof pixels);
        cube->UnlockRect(face, 0);
    }
    IDirect3DVertexShader9 * atTheRightEdge = MakeVertexShader(
        scene, "vs_1_1\n def c0, 0.99, 0, 1, 1\n dcl_position v0\n mov oPos, v0\n mov oT0, c0");
    scene->SetVertexShader(atTheRightEdge);
    scene->SetTexture(0, cube);
    scene->SetSamplerState(0, D3DSAMP_MAGFILTER, D3DTEXF_LINEAR);
    scene->SetSamplerState(0, D3DSAMP_MINFILTER, D3DTEXF_LINEAR);
    DrawTriangles(scene, FULL_TARGET);
    EXPECT_EQ(scene.Read()[0], GREEN);
    atTheRightEdge->Release();
    cube->Release();
}

TEST(DeviceRendering, ClearAndDrawAffectViewportOnly) {
    Scene scene(8, 8);
    const D3DVIEWPORT9 inner = {2, 1, 3, 4, 0, 1};
    scene->SetViewport(&inner);
    scene->Clear(D3DCLEAR_TARGET, RED, 1, 0);
    std::vector<u32> drawn = scene.Read();
    for (u32 y = 0; y < 8; ++y) {
        for (u32 x = 0; x < 8; ++x) {
            const bool inside = x >= 2 && x < 5 && y >= 1 && y < 5;
            EXPECT_EQ(drawn[y * 8 + x], inside ? RED : 0xFF000000) << x << " " << y;
        }
    }
    scene.Quad(-0.5f, -0.5f, 7.5f, 7.5f, GREEN);
    drawn = scene.Read();
    EXPECT_EQ(drawn[1 * 8 + 2], GREEN);
    EXPECT_EQ(drawn[0], 0xFF000000);
    EXPECT_EQ(drawn[5 * 8 + 2], 0xFF000000);
    const D3DVIEWPORT9 empty = {2, 1, 0, 4, 0, 1};
    EXPECT_EQ(scene->SetViewport(&empty), D3D_OK);
    scene.Quad(-0.5f, -0.5f, 7.5f, 7.5f, BLUE);
    scene->Clear(D3DCLEAR_TARGET, BLUE, 1, 0);
    EXPECT_EQ(scene.Read(), drawn);

    IDirect3DSurface9 * backBuffer = nullptr;
    scene->GetBackBuffer(&backBuffer);
    scene->SetRenderTarget(backBuffer);  // the viewport is the whole target again
    backBuffer->Release();
    scene->Clear(D3DCLEAR_TARGET, RED, 1, 0);
    EXPECT_EQ(scene.Read(), std::vector<u32>(64, RED));
}

struct StateCase {
    const char * description;
    std::initializer_list<std::pair<u32, u32>> states;
    u32 color;     // drawn onto 0x80402010
    u32 expected;  // in the centre
};

// Draws one quad onto a known colour, with the states that the renderer uses.
TEST(DeviceRendering, RenderStatesTakeEffect) {
    const StateCase cases[] = {
        {"plain", {}, 0x40FF8000, 0x40FF8000},
        {"blend",
         {{D3DRS_ALPHABLENDENABLE, 1},
          {D3DRS_SRCBLEND, D3DBLEND_SRCALPHA},
          {D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA}},
         0x80FF8000,
         0x80A05008},
        {"add",
         {{D3DRS_ALPHABLENDENABLE, 1}, {D3DRS_SRCBLEND, D3DBLEND_ONE}, {D3DRS_DESTBLEND, D3DBLEND_ONE}},
         0x00102030,
         0x80504040},
        {"multiply",
         {{D3DRS_ALPHABLENDENABLE, 1},
          {D3DRS_SRCBLEND, D3DBLEND_DESTCOLOR},
          {D3DRS_DESTBLEND, D3DBLEND_ZERO}},
         0xFF00FFFF,
         0x80002010},
        {"alpha test passes",
         {{D3DRS_ALPHATESTENABLE, 1}, {D3DRS_ALPHAFUNC, D3DCMP_GREATEREQUAL}, {D3DRS_ALPHAREF, 0x40}},
         0x40FFFFFF,
         0x40FFFFFF},
        {"alpha test fails",
         {{D3DRS_ALPHATESTENABLE, 1}, {D3DRS_ALPHAFUNC, D3DCMP_GREATEREQUAL}, {D3DRS_ALPHAREF, 0x41}},
         0x40FFFFFF,
         0x80402010},
        {"alpha at most",
         {{D3DRS_ALPHATESTENABLE, 1}, {D3DRS_ALPHAFUNC, D3DCMP_LESSEQUAL}, {D3DRS_ALPHAREF, 63}},
         0x40FFFFFF,
         0x80402010},
        {"write mask", {{D3DRS_COLORWRITEENABLE, 8}}, 0x11FFFFFF, 0x11402010},
        {"unknown values act as defaults",
         {{D3DRS_CULLMODE, 1},
          {D3DRS_ALPHABLENDENABLE, 1},
          {D3DRS_SRCBLEND, 77},
          {D3DRS_DESTBLEND, ~0u},
          {D3DRS_ZFUNC, 99}},
         0x12345678,
         0x12345678},
        {"culled", {{D3DRS_CULLMODE, D3DCULL_CW}}, 0xFFFFFFFF, 0x80402010},  // the quad is clockwise
        {"kept", {{D3DRS_CULLMODE, D3DCULL_CCW}}, 0xFFFFFFFF, 0xFFFFFFFF},
        {"unwritten fog is none",
         {{D3DRS_FOGENABLE, 1}, {D3DRS_FOGCOLOR, 0xFF00FF00}},
         0x40FF8000,
         0x40FF8000},
    };
    Scene scene(4, 4);
    for (const StateCase & test : cases) {
        ASSERT_EQ(scene->EndScene(), D3D_OK);
        ASSERT_EQ(scene->Reset(&scene.parameters), D3D_OK);  // resets all states
        ASSERT_EQ(scene->BeginScene(), D3D_OK);
        scene->Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0x80402010, 1, 0);
        scene->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
        scene->SetTextureStageState(0, D3DTSS_ALPHAOP, D3DTOP_SELECTARG2);
        for (const auto & [state, value] : test.states) scene->SetRenderState(state, value);
        scene.Quad(-0.5f, -0.5f, 3.5f, 3.5f, test.color);
        const u32 drawn = scene.Read()[5];
        for (u32 shift = 0; shift < 32; shift += 8) {
            EXPECT_NEAR(drawn >> shift & 0xFF, test.expected >> shift & 0xFF, 1)
                << test.description << std::hex << " " << drawn;
        }
    }
}

TEST(DeviceRendering, DepthAndStencilTestsApply) {
    Scene scene(4, 4);
    scene.Quad(-0.5f, -0.5f, 3.5f, 3.5f, RED, 0.5f);
    scene.Quad(-0.5f, -0.5f, 3.5f, 3.5f, GREEN, 0.6f);
    EXPECT_EQ(scene.Read()[0], RED);
    scene->SetRenderState(D3DRS_DEPTHBIAS, std::bit_cast<u32>(-0.2f));
    scene.Quad(-0.5f, -0.5f, 3.5f, 3.5f, GREEN, 0.6f);
    EXPECT_EQ(scene.Read()[0], GREEN);

    scene->SetRenderState(D3DRS_DEPTHBIAS, 0);
    scene->SetRenderState(D3DRS_ZENABLE, 0);
    scene->SetRenderState(D3DRS_STENCILENABLE, 1);
    scene->SetRenderState(D3DRS_STENCILPASS, D3DSTENCILOP_INCRSAT);
    scene.Quad(-0.5f, -0.5f, 1.5f, 3.5f, BLUE);  // the left half
    scene->SetRenderState(D3DRS_STENCILPASS, D3DSTENCILOP_KEEP);
    scene->SetRenderState(D3DRS_STENCILFUNC, D3DCMP_EQUAL);
    scene->SetRenderState(D3DRS_STENCILREF, 1);
    scene.Quad(-0.5f, -0.5f, 3.5f, 3.5f, YELLOW);
    EXPECT_EQ(scene.Read()[0], YELLOW);
    EXPECT_EQ(scene.Read()[3], GREEN);
}

struct FormatCase {
    D3DFORMAT format;
    u32 edge;  // of the smallest texture; texels
    u8 bytes[16];
    u32 expected;  // ARGB
};

TEST(DeviceRendering, AllFormatsSampleCorrectColors) {
    constexpr FormatCase CASES[] = {
        {D3DFMT_A8R8G8B8, 1, {0x10, 0x20, 0x30, 0x40}, 0x40302010},
        {D3DFMT_X8R8G8B8, 1, {0x10, 0x20, 0x30, 0x40}, 0xFF302010},
        {D3DFMT_R5G6B5, 1, {0x1F, 0xF8}, 0xFFFF00FF},
        {D3DFMT_X1R5G5B5, 1, {0xE0, 0x03}, 0xFF00FF00},
        {D3DFMT_A1R5G5B5, 1, {0x1F, 0x00}, 0x000000FF},
        {D3DFMT_A4R4G4B4, 1, {0x21, 0x43}, 0x44332211},
        {D3DFMT_X4R4G4B4, 1, {0x21, 0x43}, 0xFF332211},
        {D3DFMT_A8, 1, {0x55}, 0x55000000},
        {D3DFMT_L8, 1, {0x55}, 0xFF555555},
        {D3DFMT_A8L8, 1, {0x55, 0x66}, 0x66555555},
        {D3DFMT_R32F, 1, {0, 0, 0, 0x3F}, 0xFF80FFFF},
        {D3DFMT_DXT1, 4, {0, 0xF8, 0, 0, 0, 0, 0, 0}, 0xFFFF0000},
        {D3DFMT_DXT1, 4, {0, 0, 0, 0xF8, 0xFF, 0xFF, 0xFF, 0xFF}, 0x00000000},
        {D3DFMT_DXT3, 4, {0x77, 0x77, 0x77, 0x77, 0x77, 0x77, 0x77, 0x77, 0xE0, 0x07}, 0x7700FF00},
        {D3DFMT_DXT5, 4, {0x99, 0x99, 0, 0, 0, 0, 0, 0, 0x1F, 0}, 0x990000FF},
    };
    Scene scene(4, 4);
    scene->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    for (const FormatCase & test : CASES) {
        IDirect3DTexture9 * texture = nullptr;
        D3DLOCKED_RECT locked;
        ASSERT_EQ(scene->CreateTexture(test.edge, test.edge, 1, 0, test.format, D3DPOOL_MANAGED, &texture),
                  D3D_OK);
        ASSERT_EQ(texture->LockRect(0, &locked, nullptr, 0), D3D_OK);
        std::memcpy(locked.pBits, test.bytes, test.edge == 4 ? 16 - 8 * (test.format == D3DFMT_DXT1) : 4);
        texture->UnlockRect(0);
        scene->SetTexture(0, texture);
        scene.Quad(-0.5f, -0.5f, 3.5f, 3.5f);
        const u32 drawn = scene.Read()[0];
        EXPECT_EQ(drawn, test.expected)
            << "format " << test.format << std::hex << " " << drawn << " " << test.expected;
        scene->SetTexture(0, nullptr);
        texture->Release();
    }
}

// Pixels and rows of a size that is no multiple of 4 bytes.
TEST(DeviceRendering, SmallPixelFormatsKeepTheirLayout) {
    struct Case {
        D3DFORMAT format;
        u8 rows[2][9];
        u32 expected[6];
    };
    constexpr Case CASES[] = {
        {D3DFMT_R8G8B8,
         {{1, 2, 3, 4, 5, 6, 7, 8, 9}, {0x11, 0x12, 0x13, 0x14, 0x15, 0x16, 0x17, 0x18, 0x19}},
         {0xFF030201, 0xFF060504, 0xFF090807, 0xFF131211, 0xFF161514, 0xFF191817}},
        {D3DFMT_A4L4,
         {{0xF1, 0x72, 0x03}, {0x84, 0x95, 0xA6}},
         {0xFF111111, 0x77222222, 0x00333333, 0x88444444, 0x99555555, 0xAA666666}},
    };
    Scene scene(3, 2);
    scene->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    for (const Case & test : CASES) {
        IDirect3DTexture9 * texture = nullptr;
        D3DLOCKED_RECT locked;
        ASSERT_EQ(scene->CreateTexture(3, 2, 1, 0, test.format, D3DPOOL_MANAGED, &texture), D3D_OK);
        ASSERT_EQ(texture->LockRect(0, &locked, nullptr, 0), D3D_OK);
        const usize bytes = test.format == D3DFMT_R8G8B8 ? 9 : 3;
        for (i32 y = 0; y < 2; ++y)
            std::memcpy(static_cast<u8 *>(locked.pBits) + y * locked.Pitch, test.rows[y], bytes);
        texture->UnlockRect(0);
        scene->SetTexture(0, texture);
        scene.Quad(-0.5f, -0.5f, 2.5f, 1.5f);
        EXPECT_EQ(scene.Read(), std::vector<u32>(test.expected, test.expected + 6))
            << "format " << test.format;
        scene->SetTexture(0, nullptr);
        texture->Release();
    }
}

// Managed textures return the data written to them, but only upload the parts marked as dirty, on all levels.
TEST(DeviceRendering, ManagedTexturesUploadDirtyRectangles) {
    Scene scene(4, 4);
    IDirect3DTexture9 * texture = nullptr;
    ASSERT_EQ(scene->CreateTexture(4, 4, 2, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, &texture), D3D_OK);
    const auto fill = [&](u32 level, u32 color, u32 flags) {
        D3DLOCKED_RECT locked;
        ASSERT_EQ(texture->LockRect(level, &locked, nullptr, flags), D3D_OK);
        u32 * pixels = static_cast<u32 *>(locked.pBits);  // rows without padding
        std::fill(pixels, pixels + (level ? 4 : 16), color);
        texture->UnlockRect(level);
    };
    const auto draw = [&] {
        scene.Quad(-0.5f, -0.5f, 3.5f, 3.5f);
        return scene.Read();
    };
    fill(0, RED, 0);
    fill(1, RED, 0);
    scene->SetTexture(0, texture);
    EXPECT_EQ(draw(), std::vector<u32>(16, RED));

    fill(0, GREEN, D3DLOCK_NO_DIRTY_UPDATE);
    fill(1, GREEN, D3DLOCK_NO_DIRTY_UPDATE);
    EXPECT_EQ(draw(), std::vector<u32>(16, RED));
    const HostRect corner = {2, 2, 4, 4};
    texture->AddDirtyRect(&corner);
    std::vector<u32> drawn = draw();
    EXPECT_EQ(drawn[0], RED);
    EXPECT_EQ(drawn[15], GREEN);
    EXPECT_EQ(texture->SetLOD(1), 0u);  // uses the small level only
    drawn = draw();
    EXPECT_EQ(drawn[0], RED);
    EXPECT_EQ(drawn[15], GREEN);

    D3DLOCKED_RECT locked;
    ASSERT_EQ(texture->LockRect(0, &locked, nullptr, D3DLOCK_READONLY), D3D_OK);
    EXPECT_EQ(*static_cast<u32 *>(locked.pBits), GREEN);
    texture->UnlockRect(0);
    texture->Release();
}

// Vertices are appended while earlier ones are still being drawn. D3DLOCK_DISCARD replaces the buffer.
TEST(DeviceRendering, BuffersKeepDataInUse) {
    Scene scene(4, 1);
    IDirect3DVertexBuffer9 * vertices = nullptr;
    IDirect3DIndexBuffer9 * indices = nullptr;
    ASSERT_EQ(scene->CreateVertexBuffer(4 * 3 * sizeof(ScreenVertex), D3DUSAGE_DYNAMIC | D3DUSAGE_WRITEONLY,
                                        D3DPOOL_DEFAULT, &vertices),
              D3D_OK);
    ASSERT_EQ(scene->CreateIndexBuffer(6, D3DUSAGE_WRITEONLY, D3DFMT_INDEX16, D3DPOOL_DEFAULT, &indices),
              D3D_OK);
    void * memory = nullptr;
    ASSERT_EQ(indices->Lock(0, 0, &memory, 0), D3D_OK);
    const u16 order[3] = {2, 0, 1};
    std::memcpy(memory, order, sizeof order);
    indices->Unlock();
    scene->SetFVF(SCREEN_FVF);
    scene->SetStreamSource(vertices, 0, sizeof(ScreenVertex));
    scene->SetIndices(indices);
    const u32 colors[4] = {RED, GREEN, BLUE, YELLOW};
    for (u32 i = 0; i < 4; ++i) {
        const u32 bytes = 3 * sizeof(ScreenVertex);
        ASSERT_EQ(vertices->Lock(i * bytes, bytes, &memory, i ? D3DLOCK_NOOVERWRITE : D3DLOCK_DISCARD),
                  D3D_OK);
        const f32 x = static_cast<f32>(i) - 0.5f;
        const ScreenVertex corners[3] = {{x, -1, 0, 1, colors[i], 0, 0},
                                         {x + 9, -1, 0, 1, colors[i], 0, 0},
                                         {x, 9, 0, 1, colors[i], 0, 0}};
        std::memcpy(memory, corners, sizeof corners);
        vertices->Unlock();
        EXPECT_EQ(scene->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, static_cast<i32>(i * 3), 0, 3, 0, 1),
                  D3D_OK);
    }
    EXPECT_EQ(scene.Read(), (std::vector<u32>{RED, GREEN, BLUE, YELLOW}));
    EXPECT_EQ(scene->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 10, 0, 3, 0, 1), D3DERR_INVALIDCALL);
    scene->SetStreamSource(nullptr, 0, 0);
    scene->SetIndices(nullptr);
    vertices->Release();
    indices->Release();
}

std::vector<u32> DrawGpuDependentFrame() {
    Scene scene(48, 24);
    scene->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    f32 left = -0.5f;
    for (const D3DFORMAT format : {D3DFMT_DXT1, D3DFMT_DXT3, D3DFMT_DXT5}) {
        const u32 words = format == D3DFMT_DXT1 ? 2 : 4;  // per block
        IDirect3DTexture9 * texture = nullptr;
        D3DLOCKED_RECT locked;
        EXPECT_EQ(scene->CreateTexture(16, 16, 1, 0, format, D3DPOOL_MANAGED, &texture), D3D_OK);
        EXPECT_EQ(texture->LockRect(0, &locked, nullptr, 0), D3D_OK);
        TestRandom random;
        random.Fill(locked.pBits, 16 * words * sizeof(u32));
        texture->UnlockRect(0);
        scene->SetTexture(0, texture);
        scene.Quad(left, -0.5f, left + 16, 15.5f);
        scene->SetTexture(0, nullptr);
        texture->Release();
        left += 16;
    }
    // Green only appears where the stencil value was increased, which the yellow quad resets in the right half.
    const auto stencil = [&](u32 function, u32 pass) {
        scene->SetRenderState(D3DRS_STENCILFUNC, function);
        scene->SetRenderState(D3DRS_STENCILPASS, pass);
    };
    scene->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_MODULATE);
    scene->SetRenderState(D3DRS_STENCILENABLE, 1);
    stencil(D3DCMP_ALWAYS, D3DSTENCILOP_REPLACE);
    scene.Quad(-0.5f, 15.5f, 47.5f, 23.5f, BLUE);
    stencil(D3DCMP_ALWAYS, D3DSTENCILOP_INCRSAT);
    scene.Quad(3.5f, 17.5f, 43.5f, 21.5f, RED);
    stencil(D3DCMP_ALWAYS, D3DSTENCILOP_REPLACE);
    scene.Quad(23.5f, 15.5f, 47.5f, 23.5f, YELLOW);
    stencil(D3DCMP_LESS, D3DSTENCILOP_KEEP);
    scene.Quad(-0.5f, 15.5f, 47.5f, 23.5f, GREEN);
    const std::vector<ScreenVertex> manyVertices(90'000);
    scene->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 30'000, manyVertices.data(), sizeof(ScreenVertex));
    return scene.Read();
}

// GPUs receive compressed textures; software rendering receives decompressed ones, and is flushed early. Both must
// draw the same image.
TEST(DeviceRendering, HardwareAndSoftwareRenderingMatch) {
    static u32 s_uploads, s_flushes;
    const auto getGpuString = [](GLenum name) {
        static const auto s_getString =
            reinterpret_cast<decltype(epoxy_glGetString)>(SDL_GL_GetProcAddress("glGetString"));
        return name == GL_RENDERER ? reinterpret_cast<const GLubyte *>("A card") : s_getString(name);
    };
    const std::vector<u32> softwareFrame = DrawGpuDependentFrame();
    const auto getString = std::exchange(epoxy_glGetString, getGpuString);
    const std::vector<u32> gpuFrame = DrawGpuDependentFrame();

    // The function pointers are resolved by the first call. Only then can they be replaced.
    static const auto s_upload = epoxy_glCompressedTexSubImage2D;
    static const auto s_flush = epoxy_glFlush;
    epoxy_glCompressedTexSubImage2D = [](GLenum target, GLint level, GLint x, GLint y, GLsizei width,
                                         GLsizei height, GLenum format, GLsizei bytes, const void * data) {
        ++s_uploads;
        s_upload(target, level, x, y, width, height, format, bytes, data);
    };
    epoxy_glFlush = [] {
        ++s_flushes;
        s_flush();
    };
    DrawGpuDependentFrame();
    EXPECT_EQ(std::exchange(s_uploads, 0), 3u);
    EXPECT_EQ(std::exchange(s_flushes, 0), 0u);
    epoxy_glGetString = getString;
    DrawGpuDependentFrame();
    EXPECT_EQ(s_uploads, 0u);
    EXPECT_EQ(s_flushes, 1u);
    epoxy_glCompressedTexSubImage2D = s_upload;
    epoxy_glFlush = s_flush;

    TestWriteImage("device_without_card", softwareFrame.data(), 48, 24);
    TestWriteImage("device_with_card", gpuFrame.data(), 48, 24);
    EXPECT_EQ(softwareFrame[18 * 48 + 10], GREEN);
    EXPECT_EQ(softwareFrame[18 * 48 + 30], YELLOW);
    for (usize i = 0; i < gpuFrame.size(); ++i) {
        for (u32 shift = 0; shift < 32; shift += 8) {
            const i32 difference = static_cast<i32>(gpuFrame[i] >> shift & 0xFF) -
                                   static_cast<i32>(softwareFrame[i] >> shift & 0xFF);
            ASSERT_LE(std::abs(difference), 2) << i % 48 << ' ' << i / 48 << ' ' << shift;
        }
    }
}

// Drivers report different errors. They are logged, and rendering continues.
TEST(DeviceRendering, DriverErrorsAreReported) {
    Scene scene(2, 2);
    IDirect3DTexture9 * texture = nullptr;
    glDisable(GL_DEBUG_OUTPUT);  // with it, errors fail the test
    EXPECT_VERIFY(EXPECT_FALSE(GlCompileShader(GL_VERTEX_SHADER, "no program")));
    glEnable(GL_NONE);
    EXPECT_VERIFY(texture = scene.Texture(1, 1, {RED}));
    scene->SetTexture(0, texture);
    scene.Quad(-0.5f, -0.5f, 1.5f, 1.5f);
    EXPECT_EQ(scene.Read(), std::vector<u32>(4, RED));
    texture->Release();
}

// Managed objects survive a Reset, also those created between the loss of the device and its detection.
TEST(DeviceRendering, IsUnchangedAfterResetAndStandby) {
    Scene scene(4, 2);
    const auto makeTexture = [&](u32 fine, u32 coarse) {
        IDirect3DTexture9 * texture = nullptr;
        EXPECT_EQ(scene->CreateTexture(4, 4, 2, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, &texture), D3D_OK);
        for (u32 level = 0; level < 2; ++level) {
            D3DLOCKED_RECT locked;
            EXPECT_EQ(texture->LockRect(level, &locked, nullptr, 0), D3D_OK);
            u32 * pixels = static_cast<u32 *>(locked.pBits);
            std::fill(pixels, pixels + (level ? 4 : 16), level ? coarse : fine);
            texture->UnlockRect(level);
        }
        return texture;
    };
    const auto makeVertices = [&](u32 color) {
        IDirect3DVertexBuffer9 * vertices = nullptr;
        void * memory = nullptr;
        const ScreenVertex corners[3] = {
            {-1, -1, 0, 1, color, 0, 0}, {19, -1, 0, 1, color, 0, 0}, {-1, 9, 0, 1, color, 0, 0}};
        EXPECT_EQ(scene->CreateVertexBuffer(sizeof corners, 0, D3DPOOL_MANAGED, &vertices), D3D_OK);
        EXPECT_EQ(vertices->Lock(0, 0, &memory, 0), D3D_OK);
        std::memcpy(memory, corners, sizeof corners);
        vertices->Unlock();
        return vertices;
    };
    const auto makeShader = [&](const char * color) {
        return MakePixelShader(scene, std::string("ps_2_0\ndef c0, ") + color + "\nmov oC0, c0\n");
    };
    const auto draw = [&](IDirect3DTexture9 * texture, IDirect3DVertexBuffer9 * vertices,
                          IDirect3DPixelShader9 * shader) {
        scene->SetTexture(0, texture);
        scene->SetPixelShader(shader);
        scene->SetFVF(SCREEN_FVF);
        scene->SetStreamSource(vertices, 0, sizeof(ScreenVertex));
        scene->DrawPrimitive(D3DPT_TRIANGLELIST, 0, 1);
        scene->SetStreamSource(nullptr, 0, 0);
        scene->SetPixelShader(nullptr);
        scene->SetTexture(0, nullptr);
    };
    IDirect3DTexture9 * textures[2] = {makeTexture(RED, GREEN)};
    IDirect3DVertexBuffer9 * vertices[2] = {makeVertices(0xFFFFFFFF)};
    IDirect3DPixelShader9 * shaders[2] = {makeShader("0, 0, 1, 1")};
    textures[0]->SetLOD(1);
    const auto expectAll = [&](u32 createdCount) {
        draw(textures[0], vertices[0], nullptr);
        EXPECT_EQ(scene.Read(), std::vector<u32>(8, GREEN));
        draw(nullptr, vertices[0], shaders[0]);
        EXPECT_EQ(scene.Read(), std::vector<u32>(8, BLUE));
        if (createdCount < 2) return;
        draw(textures[1], vertices[1], nullptr);
        EXPECT_EQ(scene.Read(), std::vector<u32>(8, YELLOW));
        draw(nullptr, vertices[1], shaders[1]);
        EXPECT_EQ(scene.Read(), std::vector<u32>(8, RED));
    };
    expectAll(1);
    TestSimulateDriverReset();
    textures[1] = makeTexture(YELLOW, YELLOW);
    vertices[1] = makeVertices(0xFFFFFFFF);
    shaders[1] = makeShader("1, 0, 0, 1");
    draw(textures[1], vertices[1], shaders[1]);
    draw(textures[0], vertices[0], shaders[0]);
    Recover(scene);
    expectAll(2);
    for (const u32 seconds : {60u, 30u * 24 * 3600}) {
        TestSimulateSleep(seconds);
        Recover(scene);
        expectAll(2);
    }
    for (u32 i = 0; i < 2; ++i) {
        textures[i]->Release();
        vertices[i]->Release();
        shaders[i]->Release();
    }
}

}  // namespace
