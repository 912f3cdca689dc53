#include "host/gl/glsl.h"
#include "scene.h"
#include "testlib/fuzz.h"
#include "tools/compile/shadertext.h"
#include <bit>
#include <cmath>
#include <cstdlib>
#include <cstring>

namespace {

struct Sample {
    const char * code;  // writes its result to r0
    f32 color[4];       // the expected r0
};

// c0 = (0.5, 0.25, -0.75, 1), c1 = (0.2, 0.4, 0.6, 0.8), c2 = 0; c10 to c13 are a matrix
constexpr Sample VERTEX_AND_PIXEL[] = {
    {"mov r0, c1", {0.2f, 0.4f, 0.6f, 0.8f}},
    {"mov r0, c1.wzyx", {0.8f, 0.6f, 0.4f, 0.2f}},
    {"mov r0, c1\n mov r0.yw, c0.x", {0.2f, 0.5f, 0.6f, 0.5f}},
    {"add r0, c0, c1", {0.7f, 0.65f, 0, 1}},
    {"sub r0, c1, c0", {0, 0.15f, 1, 0}},
    {"mul r0, c0, -c1.z", {0, 0, 0.45f, 0}},
    {"mad r0, c0, c1, c1.x", {0.3f, 0.3f, 0, 1}},
    {"mov r1, c1\n rcp r0, r1.w\n mul r0, r0, c0.y", {0.3125f, 0.3125f, 0.3125f, 0.3125f}},
    {"mov r1, c0\n rsq r0, r1.y\n mul r0, r0, c1.x", {0.4f, 0.4f, 0.4f, 0.4f}},
    {"mov r1, c2\n rsq r0, r1.x\n mul r0, r0, c2\n add r0, r0, c1", {0.2f, 0.4f, 0.6f, 0.8f}},  // finite
    {"mov r1, c2\n rcp r0, r1.x\n mul r0, r0, c2\n add r0, r0, c1", {0.2f, 0.4f, 0.6f, 0.8f}},
    {"rcp r0, c1\n mul r0, r0, c0.y", {0.3125f, 0.3125f, 0.3125f, 0.3125f}},  // uses the last component
    {"dp3 r0, c1, c1", {0.56f, 0.56f, 0.56f, 0.56f}},
    {"dp4 r0, c0, c1", {0.55f, 0.55f, 0.55f, 0.55f}},
    {"min r0, c0, c1", {0.2f, 0.25f, 0, 0.8f}},
    {"max r0, c0, c1", {0.5f, 0.4f, 0.6f, 1}},
    {"frc r0, -c1", {0.8f, 0.6f, 0.4f, 0.2f}},
    {"mov r1, -c0\n exp r0, r1.w", {0.5f, 0.5f, 0.5f, 0.5f}},
    {"mov r1, c0\n log r0, r1.x\n mul r0, r0, -c1.x", {0.2f, 0.2f, 0.2f, 0.2f}},
    {"mov r1, c0\n m4x4 r0, r1, c10", {0.5f, 0.55f, 0.6f, 0.65f}},
    {"mov r0, c1\n mov r1, c0\n m3x3 r0.xyz, r1, c10", {0.5f, 0.55f, 0.6f, 0.8f}},
};
constexpr Sample VERTEX[] = {
    {"slt r0, c0, c1", {0, 1, 1, 0}},
    {"sge r0, c0, c1", {1, 0, 0, 1}},
    {"lit r0, c0", {1, 0.5f, 0.25f, 1}},
    {"dst r0, c0, c1", {1, 0.1f, 0, 0.8f}},
    {"mov r1, c3\n mov a0.x, r1.x\n mov r0, c[a0.x + 13]", {0.6f, 0.6f, 0.6f, 0.6f}},  // 1.99 is rounded down
    {"dcl_position v3\n sub r0, v3, v0\n add r0, r0, c1", {0.2f, 0.4f, 0.6f, 0.8f}},   // same vertex element
    {"def c5, 0.5, 0.5, 0.5, 0.5\n def c5, 1, 1, 1, 1\n mov r0, c[a0.x + 5]\n mul r0, r0, c5",
     {0.25f, 0.25f, 0.25f, 0.25f}},
};
constexpr Sample PIXEL[] = {
    {"lrp r0, c0.x, c1, c0", {0.35f, 0.325f, 0, 0.9f}},
    {"cmp r0, c0, c1, c0.y", {0.2f, 0.4f, 0.25f, 0.8f}},
    {"mov r1, c0\n pow r0, r1.x, r1.w", {0.5f, 0.5f, 0.5f, 0.5f}},
    {"mov r1, c2\n pow r0, r1.x, r1.y", {1, 1, 1, 1}},
    {"abs r0, c0", {0.5f, 0.25f, 0.75f, 1}},
    {"mov r1, c1\n nrm r0, r1\n mul r0, r0, r0", {0.0714f, 0.2857f, 0.6429f, 1}},
    {"mov r0, c1\n mov r1, c1\n crs r0.xyz, r1.zxyw, c0", {0, 0.65f, 0.05f, 0.8f}},
    {"mov r0, c1\n sincos r0.xy, c2.x, c2, c2", {1, 0, 0.6f, 0.8f}},
    {"dp2add r0, c0, c1, c0.y", {0.45f, 0.45f, 0.45f, 0.45f}},
    {"mul_sat r0, c0, c1.w\n add r0, r0, c0.y", {0.65f, 0.45f, 0.25f, 1}},
};

constexpr Sample PIXEL_VERSION_1[] = {
    {"mul r0, c3.x, c1", {0.2f, 0.4f, 0.6f, 0.8f}},  // constants are clamped to 1
    {"mov r0, c1_bx2", {0, 0, 0.2f, 0.6f}},
    {"mov r0, 1-c1", {0.8f, 0.6f, 0.4f, 0.2f}},
    {"mov r0, -c1_bias", {0.3f, 0.1f, 0, 0}},
    {"mul_x2 r0, c1, c0.y", {0.1f, 0.2f, 0.3f, 0.4f}},
    {"add_d2_sat r0, c1, c1", {0.2f, 0.4f, 0.6f, 0.8f}},
    {"mov r0, c1\n cnd r0, r0.a, c0.a, c1", {1, 1, 1, 1}},
    {"mov r0, c1\n mov r0.rgb, c0.a\n + mov r0.a, r0.b", {1, 1, 1, 0.6f}},  // reads the old blue
    {"mov r0.rgb, c1\n + mov r0.a, c0.a\n mul r0.rgb, r0, c0.x\n + mov r0.a, r0.b", {0.1f, 0.2f, 0.3f, 0.6f}},
};

void ExpectColor(u32 argb, const Sample & sample, const char * version) {
    const u32 shifts[4] = {16, 8, 0, 24};
    for (u32 i = 0; i < 4; ++i) {
        EXPECT_NEAR((argb >> shifts[i] & 0xFF) / 255.0f, sample.color[i], 0.004f)
            << version << ": " << sample.code << ", component " << i;
    }
}

void SetConstants(Scene & scene) {
    f32 values[24][4] = {{0.5f, 0.25f, -0.75f, 1}, {0.2f, 0.4f, 0.6f, 0.8f}, {}, {1.99f, 0, 0, 0}};
    for (u32 i = 0; i < 4; ++i) values[10 + i][0] = 1 + 0.1f * static_cast<f32>(i);  // c0 becomes 0.5 to 0.65
    for (f32 & value : values[14]) value = 0.6f;
    scene->SetVertexShaderConstantF(0, values[0], 24);
    scene->SetPixelShaderConstantF(0, values[0], 24);
}

// Tests each instruction in a separate shader, in every version that supports it.
TEST(DeviceShaders, InstructionsComputeCorrectResults) {
    setenv("GALLIUM_DRIVER", "softpipe", 1);  // faster here: it does not compile shaders
    Scene scene(4, 4);
    SetConstants(scene);
    scene->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG2);
    scene->SetTextureStageState(0, D3DTSS_ALPHAOP, D3DTOP_SELECTARG2);
    const auto run = [&](const Sample & sample, const char * version) {
        const bool isPixel = version[0] == 'p';
        const std::string code = std::string(sample.code) + "\n";
        const std::string writePosition = "dcl_position v0\n mov oPos, v0\n";
        IDirect3DVertexShader9 * vertex = nullptr;
        IDirect3DPixelShader9 * pixel = nullptr;
        if (isPixel)
            pixel = MakePixelShader(scene, std::string(version) + "\n" + code +
                                               (version[3] == '1' ? "" : "mov oC0, r0"));
        vertex = MakeVertexShader(scene, isPixel ? "vs_1_1\n" + writePosition
                                                 : version + ("\n" + writePosition) + code + "mov oD0, r0");
        scene->SetVertexShader(vertex);
        scene->SetPixelShader(pixel);
        DrawTriangles(scene, FULL_TARGET);
        ExpectColor(scene.Read()[5], sample, version);
        scene->SetVertexShader(nullptr);
        scene->SetPixelShader(nullptr);
        vertex->Release();
        if (pixel) pixel->Release();
    };
    for (const Sample & sample : VERTEX_AND_PIXEL) {
        for (const char * version : {"vs_1_1", "vs_2_0", "ps_2_0"}) run(sample, version);
    }
    for (const Sample & sample : VERTEX) run(sample, "vs_1_1");
    for (const Sample & sample : PIXEL) run(sample, "ps_2_0");
    for (const Sample & sample : PIXEL_VERSION_1) run(sample, "ps_1_3");
}

// Later passes of a material use other shaders, and only draw where the depth is equal.
TEST(DeviceShaders, EqualPositionsHaveEqualDepth) {
    Scene scene(256, 256);
    TestRandom random;
    const f32 projection[4][4] = {
        {1.3f, 0.1f, 0, 0}, {0, 1.7f, -0.2f, 0}, {0.01f, 0, 1.001f, -0.1f}, {0, 0.02f, 1, 0.3f}};
    scene->SetVertexShaderConstantF(0, projection[0], 4);
    scene->SetVertexShaderConstantF(20, projection[0], 4);
    std::vector<f32> corners;
    for (u32 i = 0; i < 3 * 60; ++i) {
        corners.insert(corners.end(), {random.Unit() * 6 - 3, random.Unit() * 6 - 3, random.Unit() * 5});
    }
    IDirect3DVertexShader9 * plain =
        MakeVertexShader(scene, "vs_1_1\n dcl_position v0\n m4x4 oPos, v0, c0\n mov oD0, c4");
    IDirect3DVertexShader9 * lit = MakeVertexShader(
        scene, "vs_1_1\n def c9, 0.5, 1, 0.25, 0\n dcl_position v0\n m4x4 r1, v0, c20\n mov oPos, r1\n"
               "dp3 r0.w, v0, v0\n rsq r0.w, r0.w\n mul r0.xyz, v0, r0.w\n mad oD0, r0, c9.x, c9.x");
    scene->SetVertexShader(lit);
    DrawTriangles(scene, corners);
    const std::vector<u32> expected = scene.Read();

    scene->Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0xFF000000, 1, 0);
    scene->SetRenderState(D3DRS_COLORWRITEENABLE, 0);
    scene->SetVertexShader(plain);
    DrawTriangles(scene, corners);
    scene->SetRenderState(D3DRS_COLORWRITEENABLE, 15);
    scene->SetRenderState(D3DRS_ZFUNC, D3DCMP_EQUAL);
    scene->SetVertexShader(lit);
    DrawTriangles(scene, corners);
    const std::vector<u32> drawn = scene.Read();
    TestWriteImage("device_equal_depth", drawn.data(), 256, 256);
    EXPECT_EQ(drawn, expected);
    scene->SetVertexShader(nullptr);
    plain->Release();
    lit->Release();
}

// 2D and cube textures. Alpha test and fog also apply to the results of pixel shaders.
TEST(DeviceShaders, PixelShadersSampleAndApplyFog) {
    Scene scene(2, 1);
    IDirect3DTexture9 * flat = scene.Texture(2, 1, {0xFF200000, 0xFF400000});
    IDirect3DCubeTexture9 * cube = nullptr;
    ASSERT_EQ(scene->CreateCubeTexture(1, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, &cube), D3D_OK);
    for (u32 face = 0; face < 6; ++face) {
        D3DLOCKED_RECT locked;
        ASSERT_EQ(cube->LockRect(face, 0, &locked, nullptr, 0), D3D_OK);
        *static_cast<u32 *>(locked.pBits) = 0xFF000000 | face * 0x10;
        cube->UnlockRect(face, 0);
    }
    IDirect3DVertexShader9 * vertex = MakeVertexShader(
        scene,
        "vs_1_1\n def c0, 0.5, 0, 0.25, 1\n dcl_position v0\n mov oPos, v0\n mad oT0.xy, v0, c0.x, c0.x\n"
        "mov oT1, c1\n mov oFog, c0.x");
    IDirect3DPixelShader9 * pixel = MakePixelShader(
        scene,
        "ps_2_0\n dcl t0.xy\n dcl t1.xyz\n dcl_2d s0\n dcl_cube s1\n texld r0, t0, s0\n texld r1, t1, s1\n"
        "add r0, r0, r1\n mov oC0, r0");
    scene->SetTexture(0, flat);
    scene->SetTexture(1, cube);
    scene->SetVertexShader(vertex);
    scene->SetPixelShader(pixel);
    const f32 directions[6][4] = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
    for (u32 face = 0; face < 6; ++face) {
        scene->SetVertexShaderConstantF(1, directions[face], 1);
        DrawTriangles(scene, FULL_TARGET);
        EXPECT_EQ(scene.Read(), (std::vector<u32>{0xFF200000 | face * 0x10, 0xFF400000 | face * 0x10}))
            << face;
    }
    scene->SetRenderState(D3DRS_FOGENABLE, 1);
    scene->SetRenderState(D3DRS_FOGCOLOR, 0xFF00FF00);
    DrawTriangles(scene, FULL_TARGET);
    EXPECT_EQ(scene.Read()[0] & 0xFFFEFE00, 0xFF108000 & 0xFFFEFE00);
    scene->SetRenderState(D3DRS_ALPHATESTENABLE, 1);
    scene->SetRenderState(D3DRS_ALPHAFUNC, D3DCMP_LESS);
    scene->SetRenderState(D3DRS_ALPHAREF, 255);
    scene->Clear(D3DCLEAR_TARGET, 0x12345678, 1, 0);
    DrawTriangles(scene, FULL_TARGET);
    EXPECT_EQ(scene.Read()[0], 0x12345678u);
    scene->SetVertexShader(nullptr);
    scene->SetPixelShader(nullptr);
    for (u32 i = 0; i < 2; ++i) scene->SetTexture(i, nullptr);
    vertex->Release();
    pixel->Release();
    flat->Release();
    cube->Release();
}

// In version 1 the register selects the texture, and the result of one read can be the coordinates of the next.
TEST(DeviceShaders, Version1PixelShadersReadTextures) {
    struct Case {
        const char * code;
        u32 expected;
    };
    // Texels of the second texture contain their column in red, and their row in green.
    constexpr Case CASES[] = {
        {"ps_1_1\n tex t1\n mov r0, t1", 0xFF201000},
        {"ps_1_1\n texcoord t0\n mov r0, t0", 0xFFFF0000},             // clamped
        {"ps_1_1\n tex t0\n texbem t1, t0\n mov r0, t1", 0xFF301000},  // one to the right
        {"ps_1_1\n tex t0\n texbeml t1, t0\n mov r0, t1", 0x80180800},
        {"ps_1_1\n tex t0\n texreg2gb t1, t0\n mov r0, t1", 0xFF103000},
        {"ps_1_1\n tex t0\n texm3x2pad t1, t0\n texm3x2tex t2, t0\n mov r0, t2", 0xFF202000},
        {"ps_1_4\n texcrd r0.xyz, t1\n phase\n texld r1, r0\n mov r0, r1", 0xFF201000},
        {"ps_1_4\n texld r1, t3_dw.xyw\n mov r0, r1", 0xFF201000},
    };
    setenv("GALLIUM_DRIVER", "softpipe", 1);
    Scene scene(1, 1);
    std::vector<u32> texels;
    for (u32 i = 0; i < 16; ++i) texels.push_back(0xFF000000 | i % 4 << 20 | i / 4 << 12);
    IDirect3DTexture9 * first = scene.Texture(1, 1, {0xFFFF40E0});  // (1, 0.25, 0.88)
    IDirect3DTexture9 * second = scene.Texture(4, 4, texels);
    scene->SetTexture(0, first);
    scene->SetTexture(1, second);
    scene->SetTexture(2, second);
    const f32 quarter = 0.25f;
    scene->SetTextureStageState(1, D3DTSS_BUMPENVMAT00, std::bit_cast<u32>(quarter));
    scene->SetTextureStageState(1, D3DTSS_BUMPENVLSCALE, std::bit_cast<u32>(0.5f));
    scene->SetTextureStageState(1, D3DTSS_BUMPENVLOFFSET,
                                std::bit_cast<u32>(0.061f));  // dimmed to 50 %
    IDirect3DVertexShader9 * vertex = MakeVertexShader(
        scene, "vs_1_1\n def c0, 2, -1, 0, 1\n def c1, 0.6, 0.3, 0, 1\n def c2, 0, 0, 0.7, 1\n def c3, 1.2, "
               "0.6, 0, 2\n"
               "dcl_position v0\n mov oPos, v0\n mov oT0, c0\n mov oT1, c1\n mov oT2, c2\n mov oT3, c3");
    scene->SetVertexShader(vertex);
    for (const Case & test : CASES) {
        IDirect3DPixelShader9 * pixel = MakePixelShader(scene, test.code);
        scene->SetPixelShader(pixel);
        DrawTriangles(scene, FULL_TARGET);
        EXPECT_EQ(scene.Read()[0], test.expected) << test.code << std::hex << " gives " << scene.Read()[0];
        scene->SetPixelShader(nullptr);
        pixel->Release();
    }
    scene->SetVertexShader(nullptr);
    for (u32 i = 0; i < 3; ++i) scene->SetTexture(i, nullptr);
    vertex->Release();
    first->Release();
    second->Release();
}

TEST(DeviceShaders, PixelShadersWriteDepth) {
    constexpr const char * QUARTER[] = {
        "ps_1_3\n tex t0\n texm3x2pad t1, t0\n texm3x2depth t2, t0\n mov r0, t0",  // 0.25 / 1
        "ps_1_4\n def c0, 0.2, 0.8, 0, 0\n mov r5, c0\n texdepth r5\n mov r0, c0",
        "ps_2_0\n def c0, 0.25, 0, 0, 0\n mov oC0, c0\n mov oC1, c0\n mov oDepth, c0.x",
    };
    Scene scene(1, 1);
    IDirect3DVertexShader9 * vertex =
        MakeVertexShader(scene, "vs_1_1\n def c0, 0.25, 0, 0, 1\n dcl_position v0\n"
                                "mov oPos, v0\n mov oT1, c0\n mov oT2, c0.wyyy");
    for (const char * code : QUARTER) {
        IDirect3DPixelShader9 * pixel = MakePixelShader(scene, code);
        scene->Clear(D3DCLEAR_ZBUFFER, 0, 1, 0);
        scene->SetVertexShader(vertex);
        scene->SetPixelShader(pixel);
        DrawTriangles(scene, FULL_TARGET);
        scene->SetVertexShader(nullptr);
        scene->SetPixelShader(nullptr);
        scene.Quad(-0.5f, -0.5f, 0.5f, 0.5f, 0xFF0000FF, 0.24f);
        scene.Quad(-0.5f, -0.5f, 0.5f, 0.5f, 0xFFFF0000, 0.26f);
        EXPECT_EQ(scene.Read()[0], 0xFF0000FFu) << code;
        pixel->Release();
    }
    vertex->Release();
}

TEST(DeviceShaders, KilledPixelsStayUnchanged) {
    Scene scene(2, 1);
    IDirect3DVertexShader9 * vertex = MakeVertexShader(
        scene, "vs_1_1\n def c0, 0.5, 9, 0, 0\n dcl_position v0\n mov oPos, v0\n add oT0, v0, c0");
    scene->SetVertexShader(vertex);
    for (const char * code : {"ps_1_1\n texkill t0\n mov r0, v0", "ps_1_4\n texkill t0\n mov r0, v0",
                              "ps_2_0\n texkill t0\n texkill r0\n mov oC0, v0"}) {
        IDirect3DPixelShader9 * pixel = MakePixelShader(scene, code);
        scene->Clear(D3DCLEAR_TARGET, 0x12345678, 1, 0);
        scene->SetPixelShader(pixel);
        DrawTriangles(scene, FULL_TARGET);
        EXPECT_EQ(scene.Read(), (std::vector<u32>{0x12345678, 0xFFFFFFFF})) << code;
        pixel->Release();
    }
    vertex->Release();
}

TEST(DeviceShaders, SyntaxErrorsReportTheirLine) {
    constexpr const char * INVALID[] = {
        "vs_1_1\nmov r0",            // an operand is missing
        "vs_1_1\nmov v0, r0",        // read-only register
        "vs_1_1\nmov r0, c256",      // no such register
        "vs_1_1\ntexld r0, t0, s0",  // not in this version
        "ps_2_0\ntexld r0, t0, s0",  // the sampler is not declared
        "ps_2_0\ndcl_2d s0\ndcl_cube s0",
        "vs_1_1\nm4x4 oPos, v0, c254",  // the matrix exceeds the registers
        "ps_3_0\n",
    };
    for (const char * text : INVALID) EXPECT_NE(ShaderAssemble(text).error, "") << text;
    EXPECT_EQ(ShaderAssemble("vs_1_1\n\nmov r0").error, "line 3: mov r0");
    const ShaderAssembled program = ShaderAssemble("vs_1_1\nuse grWorldViewProj, c4, 4\nmov oPos, c4");
    ASSERT_EQ(program.uses.size(), 1u);
    EXPECT_EQ(program.uses[0].name, "grWorldViewProj");
    EXPECT_EQ(program.uses[0].first, 4u);
    EXPECT_EQ(program.uses[0].count, 4u);
}

// Random instructions with random operands: OpenGL must compile all shaders that the decoder accepts.
TEST(DeviceShaders, DecodedShadersCanBeDrawn) {
    setenv("GALLIUM_DRIVER", "softpipe", 1);
    Scene scene(4, 4);
    TestRandom random;
    constexpr u32 VERSIONS[] = {SHADER_VS_1_1, SHADER_VS_2_0, SHADER_PS_2_0, SHADER_PS_1_1, SHADER_PS_1_4};
    for (u32 round = 0; round < 200; ++round) {
        const u32 version = round % ArrayLength(VERSIONS);
        std::vector<u32> tokens = {VERSIONS[version]};
        if (version == 2)
            tokens.insert(tokens.end(), {SHADER_DCL | 2 << 24, SHADER_OPERAND_BIT | 2 << 27,
                                         ShaderRegister(SHADER_SAMPLER, 0) | 15 << 16});
        for (u32 i = 0; i < 12;) {
            const ShaderOpInfo * info =
                ShaderOpFindByCode(random.Below(100), ShaderVersionBit(VERSIONS[version]));
            if (!info || info->op == SHADER_RET) continue;  // must be the last instruction
            std::vector<u32> instruction = {info->op};
            const auto operand = [&](u32 extra) {
                constexpr u8 FILES[] = {SHADER_TEMP,      SHADER_TEMP,         SHADER_CONST,
                                        SHADER_INPUT,     SHADER_ADDRESS,      SHADER_SAMPLER,
                                        SHADER_COLOR_OUT, SHADER_TEXCOORD_OUT, SHADER_PIXEL_OUT};
                instruction.push_back(
                    ShaderRegister(FILES[random.Below(ArrayLength(FILES))], random.Below(4)) | extra);
            };
            if (random.OneIn(3)) instruction[0] |= SHADER_COISSUE;
            if (info->op == SHADER_DCL) instruction.push_back(SHADER_OPERAND_BIT | random.Below(12));
            if (info->hasDest) operand((1 + random.Below(15)) << 16);
            for (u32 s = 0; s < info->sourceCount; ++s)
                operand(random.Below(256) << 16 | (random.OneIn(3) ? 1 << 24 : 0));
            if (info->op == SHADER_DEF)
                instruction.insert(instruction.end(), 4, 0x7F800000 + random.Below(2));
            if (version == 1 || version == 2)
                instruction[0] |= static_cast<u32>(instruction.size() - 1) << 24;
            // Skips invalid instructions, because a single one invalidates the shader.
            std::vector<u32> longer = tokens;
            longer.insert(longer.end(), instruction.begin(), instruction.end());
            longer.push_back(SHADER_END);
            ShaderProgram program;
            if (!ShaderDecode(longer.data(), static_cast<u32>(longer.size()), &program)) continue;
            tokens.insert(tokens.end(), instruction.begin(), instruction.end());
            ++i;
        }
        tokens.push_back(SHADER_END);
        const u32 count = static_cast<u32>(tokens.size());
        if (version >= 2) {
            IDirect3DPixelShader9 * shader = nullptr;
            ASSERT_EQ(scene->CreatePixelShader(tokens.data(), count, &shader), D3D_OK) << "round " << round;
            scene->SetPixelShader(shader);
            scene.Quad(0, 0, 1, 1);
            scene->SetPixelShader(nullptr);
            shader->Release();
        } else {
            IDirect3DVertexShader9 * shader = nullptr;
            ASSERT_EQ(scene->CreateVertexShader(tokens.data(), count, &shader), D3D_OK) << "round " << round;
            scene->SetVertexShader(shader);
            DrawTriangles(scene, FULL_TARGET);
            scene->SetVertexShader(nullptr);
            shader->Release();
        }
    }
}

// All shaders that the decoder accepts must be translatable to GLSL.
FUZZ_TARGET(ShaderDecode) {
    std::vector<u32> tokens(bytes / sizeof(u32));
    if (tokens.empty()) return;
    std::memcpy(tokens.data(), data, tokens.size() * sizeof(u32));
    ShaderProgram program;
    if (!ShaderDecode(tokens.data(), static_cast<u32>(tokens.size()), &program)) return;
    const std::string text =
        program.isPixelShader ? GlslPixelShader({.shaderId = 1}, &program) : GlslVertexShader(program);
    if (text.empty()) std::abort();
}

}  // namespace
