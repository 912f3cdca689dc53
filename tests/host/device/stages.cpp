// The texture stages against the published equations, computed here on the CPU.
#include "scene.h"
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdlib>

namespace {

using Color = std::array<f32, 4>;  // r, g, b, a

Color Unpack(u32 argb) {
    return {(argb >> 16 & 0xFF) / 255.0f, (argb >> 8 & 0xFF) / 255.0f, (argb & 0xFF) / 255.0f,
            (argb >> 24) / 255.0f};
}

struct Stage {
    u32 colorOp, colorArg1, colorArg2;
    u32 alphaOp, alphaArg1, alphaArg2;
    u32 texel;
};

struct Inputs {
    Color diffuse, factor, current, texel;
};

f32 Argument(u32 argument, const Inputs & inputs, u32 channel) {
    const Color * colors[] = {&inputs.diffuse, &inputs.current, &inputs.texel, &inputs.factor};
    const f32 value = (*colors[argument & D3DTA_SELECTMASK])[channel];
    return argument & D3DTA_COMPLEMENT ? 1 - value : value;
}

f32 Evaluate(u32 op, u32 arg1, u32 arg2, const Inputs & inputs, u32 channel) {
    const f32 a = Argument(arg1, inputs, channel);
    const f32 b = Argument(arg2, inputs, channel);
    const f32 texelAlpha = inputs.texel[3];
    switch (op) {
    case D3DTOP_SELECTARG1: return a;
    case D3DTOP_SELECTARG2: return b;
    case D3DTOP_MODULATE: return a * b;
    case D3DTOP_MODULATE2X: return 2 * a * b;
    case D3DTOP_ADD: return a + b;
    case D3DTOP_ADDSMOOTH: return a + b - a * b;
    case D3DTOP_BLENDTEXTUREALPHA: return a * texelAlpha + b * (1 - texelAlpha);
    case D3DTOP_BLENDTEXTUREALPHAPM: return a + b * (1 - texelAlpha);
    case D3DTOP_BLENDCURRENTALPHA: return a * inputs.current[3] + b * (1 - inputs.current[3]);
    case D3DTOP_MODULATEALPHA_ADDCOLOR: return a + Argument(arg1, inputs, 3) * b;
    default: ADD_FAILURE() << "op " << op; return 0;
    }
}

u32 Expected(const Stage * stages, u32 count, u32 diffuse, u32 factor) {
    Inputs inputs = {Unpack(diffuse), Unpack(factor), Unpack(diffuse), {}};
    for (u32 i = 0; i < count; ++i) {
        const Stage & s = stages[i];
        inputs.texel = Unpack(s.texel);
        Color nextColor;
        for (u32 c = 0; c < 3; ++c) nextColor[c] = Evaluate(s.colorOp, s.colorArg1, s.colorArg2, inputs, c);
        nextColor[3] = Evaluate(s.alphaOp, s.alphaArg1, s.alphaArg2, inputs, 3);
        for (f32 & value : nextColor) value = std::clamp(value, 0.0f, 1.0f);
        inputs.current = nextColor;
    }
    const auto byte = [](f32 value) { return static_cast<u32>(std::lround(value * 255)); };
    const Color & c = inputs.current;
    return byte(c[3]) << 24 | byte(c[0]) << 16 | byte(c[1]) << 8 | byte(c[2]);
}

u32 Distance(u32 a, u32 b) {
    u32 distance = 0;
    for (u32 shift = 0; shift < 32; shift += 8) {
        distance = std::max<u32>(distance, std::abs(i32(a >> shift & 0xFF) - i32(b >> shift & 0xFF)));
    }
    return distance;
}

constexpr u32 OPS[] = {
    D3DTOP_SELECTARG1,
    D3DTOP_SELECTARG2,
    D3DTOP_MODULATE,
    D3DTOP_MODULATE2X,
    D3DTOP_ADD,
    D3DTOP_ADDSMOOTH,
    D3DTOP_BLENDTEXTUREALPHA,
    D3DTOP_BLENDTEXTUREALPHAPM,
    D3DTOP_BLENDCURRENTALPHA,
    D3DTOP_MODULATEALPHA_ADDCOLOR,
};

void SetStage(Scene & scene, u32 index, const Stage & stage) {
    scene->SetTextureStageState(index, D3DTSS_COLOROP, stage.colorOp);
    scene->SetTextureStageState(index, D3DTSS_COLORARG1, stage.colorArg1);
    scene->SetTextureStageState(index, D3DTSS_COLORARG2, stage.colorArg2);
    scene->SetTextureStageState(index, D3DTSS_ALPHAOP, stage.alphaOp);
    scene->SetTextureStageState(index, D3DTSS_ALPHAARG1, stage.alphaArg1);
    scene->SetTextureStageState(index, D3DTSS_ALPHAARG2, stage.alphaArg2);
}

// Every operation with every pair of arguments, unchanged and complemented, for colour and alpha, in both stages.
TEST(Stages, MatchEquationsForAllOperations) {
    setenv("GALLIUM_DRIVER", "softpipe", 1);  // faster here: it does not compile shaders
    constexpr u32 ARGUMENTS = 8;
    constexpr u32 CASES = ArrayLength(OPS) * ARGUMENTS * ARGUMENTS;
    constexpr u32 WIDTH = 32;
    constexpr u32 DIFFUSE = 0x9040C0E0;
    constexpr u32 FACTOR = 0x60A02050;
    constexpr u32 TEXELS[2] = {0x70B0E030, 0xC0205090};
    Scene scene(WIDTH, CASES / WIDTH);

    IDirect3DTexture9 * textures[2] = {scene.Texture(1, 1, {TEXELS[0]}), scene.Texture(1, 1, {TEXELS[1]})};
    scene->SetTexture(0, textures[0]);
    scene->SetTexture(1, textures[1]);
    scene->SetRenderState(D3DRS_TEXTUREFACTOR, FACTOR);

    // The factors and CASES are coprime, so colour and alpha of both stages go through all cases.
    const auto pick = [](u32 number, u32 * op, u32 * arg1, u32 * arg2) {
        const auto argument = [](u32 n) { return n % 4 | (n / 4 ? D3DTA_COMPLEMENT : 0); };
        *op = OPS[number / (ARGUMENTS * ARGUMENTS)];
        *arg1 = argument(number / ARGUMENTS % ARGUMENTS);
        *arg2 = argument(number % ARGUMENTS);
    };
    std::vector<u32> expected;
    for (u32 i = 0; i < CASES; ++i) {
        Stage stages[2] = {{.texel = TEXELS[0]}, {.texel = TEXELS[1]}};
        pick(i, &stages[0].colorOp, &stages[0].colorArg1, &stages[0].colorArg2);
        pick((i * 7 + 3) % CASES, &stages[0].alphaOp, &stages[0].alphaArg1, &stages[0].alphaArg2);
        pick((i * 11 + 5) % CASES, &stages[1].colorOp, &stages[1].colorArg1, &stages[1].colorArg2);
        pick((i * 13 + 1) % CASES, &stages[1].alphaOp, &stages[1].alphaArg1, &stages[1].alphaArg2);
        SetStage(scene, 0, stages[0]);
        SetStage(scene, 1, stages[1]);
        const f32 x = static_cast<f32>(i % WIDTH), y = static_cast<f32>(i / WIDTH);
        scene.Quad(x - 0.5f, y - 0.5f, x + 0.5f, y + 0.5f, DIFFUSE);
        expected.push_back(Expected(stages, 2, DIFFUSE, FACTOR));
    }
    const std::vector<u32> drawn = scene.Read();
    for (u32 i = 0; i < CASES; ++i) {
        EXPECT_LE(Distance(drawn[i], expected[i]), 1u)
            << "case " << i << std::hex << " " << drawn[i] << " " << expected[i];
    }
    for (IDirect3DTexture9 * texture : textures) texture->Release();
}

// Defaults that the renderer relies on: unbound textures and unset colours are white, and CURRENT is the diffuse
// colour in the first stage.
TEST(Stages, DefaultToWhiteTextureAndDiffuse) {
    Scene scene(4, 1);
    scene->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_MODULATE);  // the default: texture times current
    scene.Quad(-0.5f, -0.5f, 0.5f, 0.5f, 0x80FF8040);
    scene->SetTextureStageState(0, D3DTSS_ALPHAOP, D3DTOP_SELECTARG2);
    scene.Quad(0.5f, -0.5f, 1.5f, 0.5f, 0x80FF8040);
    const std::vector<u32> drawn = scene.Read();
    EXPECT_EQ(drawn[0], 0xFFFF8040);
    EXPECT_EQ(drawn[1], 0x80FF8040);
}

// The texture of a bump stage, transformed by the stage's matrix, offsets the coordinates of the next texture.
TEST(Stages, BumpMapShiftsNextTexture) {
    Scene scene(1, 1);
    std::vector<u32> art(64);
    for (u32 i = 0; i < 64; ++i) art[i] = 0xFF000000 | i * 0x030201;
    IDirect3DTexture9 * texture = scene.Texture(8, 8, art);
    IDirect3DTexture9 * bump = nullptr;
    D3DLOCKED_RECT locked;
    ASSERT_EQ(scene->CreateTexture(1, 1, 1, 0, D3DFMT_V8U8, D3DPOOL_MANAGED, &bump), D3D_OK);
    bump->LockRect(0, &locked, nullptr, 0);
    static_cast<i8 *>(locked.pBits)[0] = 127;  // u
    static_cast<i8 *>(locked.pBits)[1] = -127;
    bump->UnlockRect(0);

    // u + 2/8 * 1 + 1/8 * -1 = one texel to the right; v + 0 * 1 - 3/8 * -1 = three texels down.
    const f32 matrix[4] = {2 / 8.0f, 0, 1 / 8.0f, -3 / 8.0f};  // 00, 01, 10, 11
    for (u32 i = 0; i < 4; ++i)
        scene->SetTextureStageState(0, D3DTSS_BUMPENVMAT00 + i, std::bit_cast<u32>(matrix[i]));
    scene->SetTexture(0, bump);
    scene->SetTexture(1, texture);
    SetStage(scene, 0,
             {D3DTOP_BUMPENVMAP, D3DTA_TEXTURE, D3DTA_CURRENT, D3DTOP_SELECTARG2, D3DTA_TEXTURE,
              D3DTA_CURRENT, 0});
    SetStage(scene, 1,
             {D3DTOP_SELECTARG1, D3DTA_TEXTURE, D3DTA_CURRENT, D3DTOP_SELECTARG1, D3DTA_TEXTURE,
              D3DTA_CURRENT, 0});
    const f32 texel = 2.5f / 8;  // the middle of (2, 2)
    const auto corner = [&](f32 x, f32 y) { return ScreenVertex{x, y, 0, 1, 0, texel, texel}; };
    struct TwoSets {
        ScreenVertex first;
        f32 u, v;
    };
    const TwoSets vertices[3] = {
        {corner(-1, -1), texel, texel}, {corner(3, -1), texel, texel}, {corner(-1, 3), texel, texel}};
    scene->SetFVF(D3DFVF_XYZRHW | D3DFVF_DIFFUSE | 2 << D3DFVF_TEXCOUNT_SHIFT);
    ASSERT_EQ(scene->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, vertices, sizeof(TwoSets)), D3D_OK);
    EXPECT_EQ(scene.Read()[0], art[5 * 8 + 3]);
    texture->Release();
    bump->Release();
}

}  // namespace
