#include "scene.h"
#include "testlib/screen.h"
#include "tools/compile/shadertext.h"
#include <cstdlib>
#include <cstring>

static iptr Procedure(HWindow window, u32 message, uptr wparam, iptr lparam) {
    return HostWindowDefaultProc(window, message, wparam, lparam);
}

Scene::Scene(u32 sceneWidth, u32 sceneHeight, u32 multiSample) : width(sceneWidth), height(sceneHeight) {
    if (!std::getenv("SDL_VIDEODRIVER")) TestUseOffscreenDriver();
    setenv("MESA_GL_VERSION_OVERRIDE", "3.3", 0);  // the minimum for the device
    const HostRect frame = {0, 0, static_cast<i32>(width), static_cast<i32>(height)};
    window = HostWindowCreate({u"Scene", HOST_WINDOW_PLAIN, frame, true, true, Procedure, nullptr});
    object = Direct3DCreate9(D3D_SDK_VERSION);
    parameters.BackBufferWidth = width;
    parameters.BackBufferHeight = height;
    parameters.BackBufferFormat = D3DFMT_A8R8G8B8;
    parameters.MultiSampleType = multiSample;
    parameters.hDeviceWindow = window;
    parameters.Windowed = true;
    parameters.EnableAutoDepthStencil = true;
    parameters.AutoDepthStencilFormat = D3DFMT_D24S8;
    parameters.PresentationInterval = D3DPRESENT_INTERVAL_IMMEDIATE;
    if (!object || FAILED(object->CreateDevice(0, D3DDEVTYPE_HAL, window, 0, &parameters, &device)))
        std::abort();
    device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    device->Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, 0xFF000000, 1, 0);
    device->BeginScene();
}

Scene::~Scene() {
    device->EndScene();
    EXPECT_EQ(device->Reset(&parameters), D3D_OK);  // fails while objects of the default pool exist
    EXPECT_EQ(device->Release(), 0u);
    object->Release();
    HostWindowDestroy(window);
}

std::vector<u32> Scene::Read(IDirect3DSurface9 * surface) {
    IDirect3DSurface9 * source = surface;
    IDirect3DSurface9 * copy = nullptr;
    D3DSURFACE_DESC desc;
    D3DLOCKED_RECT locked;
    if (!source) EXPECT_EQ(device->GetBackBuffer(&source), D3D_OK);
    source->GetDesc(&desc);
    EXPECT_EQ(
        device->CreateOffscreenPlainSurface(desc.Width, desc.Height, desc.Format, D3DPOOL_SYSTEMMEM, &copy),
        D3D_OK);
    EXPECT_EQ(device->GetRenderTargetData(source, copy), D3D_OK);
    EXPECT_EQ(copy->LockRect(&locked, nullptr, D3DLOCK_READONLY), D3D_OK);
    std::vector<u32> pixels(desc.Width * desc.Height);
    for (u32 y = 0; y < desc.Height; ++y) {
        std::memcpy(&pixels[y * desc.Width],
                    static_cast<u8 *>(locked.pBits) + static_cast<i32>(y) * locked.Pitch,
                    desc.Width * sizeof(u32));
    }
    copy->UnlockRect();
    copy->Release();
    if (!surface) source->Release();
    return pixels;
}

IDirect3DTexture9 * Scene::Texture(u32 textureWidth, u32 textureHeight, const std::vector<u32> & pixels,
                                   D3DFORMAT format) {
    IDirect3DTexture9 * texture = nullptr;
    D3DLOCKED_RECT locked;
    EXPECT_EQ(device->CreateTexture(textureWidth, textureHeight, 1, 0, format, D3DPOOL_MANAGED, &texture),
              D3D_OK);
    EXPECT_EQ(texture->LockRect(0, &locked, nullptr, 0), D3D_OK);
    for (u32 y = 0; y < textureHeight; ++y) {
        std::memcpy(static_cast<u8 *>(locked.pBits) + static_cast<i32>(y) * locked.Pitch,
                    &pixels[y * textureWidth], textureWidth * sizeof(u32));
    }
    texture->UnlockRect(0);
    return texture;
}

void Scene::Quad(f32 left, f32 top, f32 right, f32 bottom, u32 color, f32 z) {
    const ScreenVertex a = {left, top, z, 1, color, 0, 0};
    const ScreenVertex b = {right, top, z, 1, color, 1, 0};
    const ScreenVertex c = {left, bottom, z, 1, color, 0, 1};
    const ScreenVertex d = {right, bottom, z, 1, color, 1, 1};
    const ScreenVertex corners[6] = {a, b, c, b, d, c};
    device->SetFVF(SCREEN_FVF);
    EXPECT_EQ(device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 2, corners, sizeof(ScreenVertex)), D3D_OK);
}

std::vector<u32> AssembleShader(const std::string & text) {
    ShaderAssembled program = ShaderAssemble(text.c_str());
    EXPECT_EQ(program.error, "") << text;
    return std::move(program.tokens);
}

IDirect3DVertexShader9 * MakeVertexShader(Scene & scene, const std::string & text) {
    const std::vector<u32> tokens = AssembleShader(text);
    IDirect3DVertexShader9 * shader = nullptr;
    EXPECT_EQ(scene->CreateVertexShader(tokens.data(), static_cast<u32>(tokens.size()), &shader), D3D_OK)
        << text;
    return shader;
}

IDirect3DPixelShader9 * MakePixelShader(Scene & scene, const std::string & text) {
    const std::vector<u32> tokens = AssembleShader(text);
    IDirect3DPixelShader9 * shader = nullptr;
    EXPECT_EQ(scene->CreatePixelShader(tokens.data(), static_cast<u32>(tokens.size()), &shader), D3D_OK)
        << text;
    return shader;
}

void DrawTriangles(Scene & scene, const std::vector<f32> & corners) {
    scene->SetFVF(D3DFVF_XYZ);
    const u32 triangles = static_cast<u32>(corners.size() / 9);
    EXPECT_EQ(scene->DrawPrimitiveUP(D3DPT_TRIANGLELIST, triangles, corners.data(), 12), D3D_OK);
}
