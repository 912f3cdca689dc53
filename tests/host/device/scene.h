// scene.h - a real device with a small window, and the functions with which tests draw on it.
#pragma once
#include "host/device/device.h"
#include "testlib/test.h"

struct ScreenVertex {  // D3DFVF_XYZRHW, D3DFVF_DIFFUSE, D3DFVF_TEX1
    f32 x, y, z, rhw;
    u32 color;
    f32 u, v;
};
constexpr u32 SCREEN_FVF = D3DFVF_XYZRHW | D3DFVF_DIFFUSE | D3DFVF_TEX1;

class Scene {
public:
    explicit Scene(u32 width = 64, u32 height = 64, u32 multiSample = 0);
    ~Scene();  // fails the test if objects were not released

    IDirect3DDevice9 * operator->() const { return device; }

    // Pixels as ARGB words, rows from the top.
    std::vector<u32> Read(IDirect3DSurface9 * surface = nullptr);  // null: the back buffer
    IDirect3DTexture9 * Texture(u32 width, u32 height, const std::vector<u32> & pixels,
                                D3DFORMAT format = D3DFMT_A8R8G8B8);
    void Quad(f32 left, f32 top, f32 right, f32 bottom, u32 color = 0xFFFFFFFF, f32 z = 0);

    IDirect3D9 * object = nullptr;
    IDirect3DDevice9 * device = nullptr;
    HWindow window = nullptr;
    D3DPRESENT_PARAMETERS parameters = {};
    u32 width;
    u32 height;
};

// Compile shaders from text (tools/compile/shadertext.h).
std::vector<u32> AssembleShader(const std::string & text);
IDirect3DVertexShader9 * MakeVertexShader(Scene & scene, const std::string & text);
IDirect3DPixelShader9 * MakePixelShader(Scene & scene, const std::string & text);

void DrawTriangles(Scene & scene, const std::vector<f32> & corners);          // x, y, z of each
inline const std::vector<f32> FULL_TARGET = {-1, -1, 0, 3, -1, 0, -1, 3, 0};  // one triangle
