// Tests of command buffers: results, simple commands, and invalid records.
#include "base/os/input/osinput.h"
#include "dx9fixture.h"
#include <bit>
#include <cmath>
#include <thread>

using Dx9CommandTest = Dx9Device;

TEST_F(Dx9CommandTest, LastCommandsResultIsReturned) {
    commands.Add<DdiCmdCopyBackBuffer>()->texture = 500;
    EXPECT_EQ(core.Execute(&commands), DDI_NOT_POSSIBLE);
    commands.Add<DdiCmdCopyBackBuffer>()->texture = 500;
    commands.Add<DdiCmdFog>();
    EXPECT_EQ(core.Execute(&commands), DDI_OK);
    EXPECT_EQ(core.Execute(&commands), DDI_OK) << "an empty buffer";
    for (const u32 type : {19u, 31u, 35u, 99u}) {
        commands.Add<GrCommand>(type);
        EXPECT_EQ(core.Execute(&commands), DDI_UNKNOWN_COMMAND);
    }
    commands.Add<DdiCmdDraw>(DDI_CMD_DRAW_GEOSET);
    EXPECT_VERIFY(EXPECT_EQ(core.Execute(&commands), DDI_OK));
    context->devLost = true;
    commands.Add<DdiCmdCopyBackBuffer>();
    EXPECT_EQ(core.Execute(&commands), DDI_OK) << "a lost device is no answer";
    context->devLost = false;
}

// One buffer may query adapters, and create and destroy devices. A thread that only queries does not own the back
// end.
TEST(Dx9Entry, OneBufferCanCreateAndDestroyDevices) {
    DeviceRecordStart();
    FakeCore core;
    Commands commands;
    u32 width = 0;
    std::thread([&] {
        commands.Add<DdiCmdDisplayMode>()->width = &width;
        EXPECT_EQ(core.Execute(&commands), DDI_OK);
    }).join();
    commands.Add<DdiCmdAdapter>();
    for (u32 i = 0; i < 2; i++) {
        commands.Add<DdiCmdCreateDevice>()->callbacks = &core.Callbacks();
        commands.Add<DdiCmdDestroyDevice>();
    }
    EXPECT_EQ(core.Execute(&commands), DDI_OK);
    EXPECT_EQ(DeviceRecordObjects(), 0u);
    DeviceRecordStop();
}

TEST_F(Dx9CommandTest, FogAndHazeSetShaderConstants) {
    const struct {
        f32 start, end;
        bool enabled;
    } CASES[] = {{5, 0, false}, {2, 10, true}, {10, 2, false}, {4, 4, true}};
    for (const auto & row : CASES) {
        DdiCmdFog * fog = commands.Add<DdiCmdFog>();
        fog->color = 0xFF804020, fog->start = row.start, fog->end = row.end;
        core.Execute(&commands);
        EXPECT_EQ(context->fog.isEnabled, row.enabled) << row.start << " to " << row.end;
        EXPECT_TRUE(std::isfinite(context->fog.distanceParams[2]) &&
                    std::isfinite(context->fog.distanceParams[3]));
    }
    DdiCmdHaze * haze = commands.Add<DdiCmdHaze>();
    haze->start = 10, haze->end = 30;
    core.Execute(&commands);
    EXPECT_TRUE(context->fog.isHeightFogEnabled);
    EXPECT_FLOAT_EQ(context->fog.heightParams[3], 1.5f);
    commands.Add<DdiCmdHaze>()->start = 0;
    core.Execute(&commands);
    EXPECT_FALSE(context->fog.isHeightFogEnabled);
}

TEST_F(Dx9CommandTest, AdaptersAndModesAreDescribed) {
    char16_t name[8];
    u32 caps = 0, memory = 0, width = 0, bits = 0;
    DdiCmdAdapter * adapter = commands.Add<DdiCmdAdapter>();
    adapter->name = name, adapter->nameChars = ArrayLength(name), adapter->caps = &caps,
    adapter->videoMemory = &memory;
    EXPECT_EQ(core.Execute(&commands), DDI_OK);
    EXPECT_EQ(name[7], 0);
    EXPECT_EQ(memory >> 20, std::min(HostVideoMemoryMegabytes(), 4095u)) << "what does not fit does not wrap";
    EXPECT_EQ(caps & (GR_CAP_HARDWARE_CURSOR | GR_CAP_VERTEX_SHADERS),
              u32{GR_CAP_HARDWARE_CURSOR} | GR_CAP_VERTEX_SHADERS);
    commands.Add<DdiCmdAdapter>()->adapter = 9;
    EXPECT_EQ(core.Execute(&commands), DDI_NO_DEVICE);
    DdiCmdDisplayMode * mode = commands.Add<DdiCmdDisplayMode>();
    mode->width = &width, mode->colorBits = &bits;
    EXPECT_EQ(core.Execute(&commands), DDI_OK);
    EXPECT_GE(width, 640u);
    EXPECT_EQ(bits, 24u);
    commands.Add<DdiCmdDisplayMode>()->mode = 1000;
    EXPECT_EQ(core.Execute(&commands), DDI_NO_MODE);
}

// Draws with the same sequence number are grouped by format: three formats have their own group, the others share the
// last one. Sequences must stay in order.
TEST_F(Dx9CommandTest, DrawsOfOneSequenceAreGroupedByFormat) {
    const u32 plain = core.AddShader({FakePlainPass()});
    const u32 collage = core.AddCollage({core.AddTexture({4, 4}, GR_FORMAT_ARGB8888)});
    u32 quads[5];
    for (u32 i = 0; i < 5; i++)
        quads[i] = core.AddQuad(0, 0, 1, 1, 0, GR_FVF_POSITION | GR_FVF_TEXCOORDS(i + 1));
    TestRandom random;
    for (u32 round = 0; round < 40; round++) {
        struct Draw {
            u32 format, sequence, color;
        };
        std::vector<Draw> draws, expected;
        FakeBatch batch(&commands);
        batch.Collage(collage);
        batch.Shader(plain, GR_SHADER_USES_CONSTANT);
        u32 sequence = 0;
        for (u32 i = 0; i < 25; i++) {
            sequence += random.OneIn(6);
            draws.push_back({random.Below(5), sequence, i + 1});
            batch.Draw(quads[draws.back().format], 0, 0, sequence)->color = i + 1;
        }
        batch.Finish();
        for (u32 s = 0; s <= sequence; s++) {  // reference implementation
            std::vector<u32> bins;
            std::vector<Draw> grouped[4];
            for (const Draw & draw : draws) {
                if (draw.sequence != s) continue;
                const usize bin = std::find(bins.begin(), bins.end(), draw.format) - bins.begin();
                if (bin == bins.size() && bins.size() < 3) bins.push_back(draw.format);
                grouped[std::min<usize>(bin, 3)].push_back(draw);
            }
            for (const auto & group : grouped) expected.insert(expected.end(), group.begin(), group.end());
        }
        std::vector<u32> colors;
        DeviceRecordOnDraw([&](const DeviceCall &) {
            colors.push_back(DeviceRecordGetState().renderStates[D3DRS_TEXTUREFACTOR]);
        });
        ASSERT_EQ(core.Execute(&commands), DDI_OK);
        DeviceRecordOnDraw(nullptr);
        ASSERT_EQ(colors.size(), expected.size());
        for (u32 i = 0; i < colors.size(); i++) ASSERT_EQ(colors[i], expected[i].color) << "draw " << i;
    }
}

TEST_F(Dx9CommandTest, EachPassDrawsTheCompleteRun) {
    const u32 twoPassShader = core.AddShader({FakePlainPass(), FakePlainPass(GR_TEXOP_LOAD, GR_TEXOP_ADD)});
    const u32 quad = core.AddQuad(0, 0, 1, 1, 0);
    FakeBatch batch(&commands);
    batch.Collage(core.AddCollage({core.AddTexture({4, 4}, GR_FORMAT_ARGB8888)}));
    batch.Shader(twoPassShader, GR_SHADER_USES_CONSTANT | GR_SHADER_WIREFRAME);
    for (u32 i = 0; i < 3; i++) batch.Draw(quad, 0, 0, i)->color = i;
    batch.Finish();
    struct DrawState {
        u32 color, func, bias;
        bool operator==(const DrawState &) const = default;
    };
    std::vector<DrawState> drawStates;
    DeviceRecordOnDraw([&](const DeviceCall &) {
        const u32 * render = DeviceRecordGetState().renderStates;
        drawStates.push_back({render[D3DRS_TEXTUREFACTOR], render[D3DRS_ZFUNC], render[D3DRS_DEPTHBIAS]});
    });
    core.Execute(&commands);
    DeviceRecordOnDraw(nullptr);
    const u32 bias = std::bit_cast<u32>(-1.0f / 65535);
    const std::vector<DrawState> expected = {{0, D3DCMP_LESSEQUAL, 0}, {1, D3DCMP_LESSEQUAL, 0},
                                             {2, D3DCMP_LESSEQUAL, 0}, {0, D3DCMP_EQUAL, bias},
                                             {1, D3DCMP_EQUAL, bias},  {2, D3DCMP_EQUAL, bias}};
    EXPECT_TRUE(drawStates == expected);
}

// Of ten lights of one type, the eight in the highest slots are used, but all contribute ambient light.
TEST_F(Dx9CommandTest, HighestLightSlotsAreUsed) {
    const u32 lit = core.AddShader({FakePlainPass(GR_TEXOP_MODULATE)}, GR_SHADER_LIT);
    core.shaders[lit].passes[0].stages[0].args |= GR_STAGE_VERTEX_COLOR;
    for (u32 i = 0; i < 10; i++) {
        DdiCmdLight * light = commands.Add<DdiCmdLight>();
        light->slot = i, light->light = GR_LIGHT_DIRECTIONAL, light->ambient = {0.125f, 0.125f, 0.125f},
        light->color.r = static_cast<f32>(i);
        light->positionOrDirection = {0, 0, 1}, light->farDistance = 1;
    }
    FakeBatch batch(&commands);
    batch.Collage(core.AddCollage({core.AddTexture({4, 4}, GR_FORMAT_ARGB8888)}));
    batch.Shader(lit, GR_SHADER_LIT);
    batch.Draw(core.AddQuad(0, 0, 1, 1, 0, GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(1)))
        ->lightMask = 0x3FF;
    batch.Finish();
    f32 ambient = 0, brightest = 0;
    DeviceRecordOnDraw([&](const DeviceCall &) {
        for (const auto & registers : DeviceRecordGetState().vertexConstants) {
            if (registers[0] == 1.25f) ambient = registers[0];
            brightest = std::max(brightest, registers[0]);
        }
    });
    core.Execute(&commands);
    DeviceRecordOnDraw(nullptr);
    EXPECT_EQ(ambient, 1.25f);
    EXPECT_EQ(brightest, 9);
}

// Records with wrong sizes, types or contents must not cause accesses out of bounds.
TEST_F(Dx9CommandTest, InvalidRecordsAreHarmless) {
    core.AddShader({FakePlainPass()});
    core.AddQuad(0, 0, 1, 1, 0);
    core.AddCollage({core.AddTexture({4, 4}, GR_FORMAT_ARGB8888)});
    static const u32 WITHOUT_POINTERS[] = {DDI_CMD_CLEAR,
                                           DDI_CMD_CLIP_PLANES,
                                           DDI_CMD_COPY_BACK_BUFFER,
                                           DDI_CMD_FOG,
                                           DDI_CMD_HAZE,
                                           DDI_CMD_IME,
                                           DDI_CMD_RESET_DEVICE,
                                           DDI_CMD_END_FRAME,
                                           DDI_CMD_RENDER_TARGET,
                                           DDI_CMD_VIEWPORT,
                                           DDI_CMD_BATCH,
                                           DDI_CMD_COLLAGE,
                                           DDI_CMD_DRAW_GEOSET,
                                           DDI_CMD_SHADER,
                                           DDI_CMD_FREE,
                                           DDI_CMD_LIGHT,
                                           DDI_CMD_PERF_GRAPH_VALUES,
                                           DDI_CMD_VALIDATE_SHADER,
                                           DDI_CMD_TEXTURES_USED,
                                           DDI_CMD_TEXTURE_RECT};
    TestRandom random;
    TestVerifyScope expected;
    for (u32 round = 0; round < 20000; round++) {
        std::vector<u64> words(2 + random.Below(24));
        for (u64 & word : words)
            word = random.OneIn(3) ? random.Next() : random.Below(4) | u64{random.Below(70)} << 32;
        u32 * first = reinterpret_cast<u32 *>(words.data());
        first[0] = random.OneIn(4) ? random.Below(300) : static_cast<u32>(words.size() * 8);
        first[1] = WITHOUT_POINTERS[random.Below(ArrayLength(WITHOUT_POINTERS))];
        if (first[1] == DDI_CMD_BATCH) {  // contains random records
            first[3] = random.OneIn(4) ? first[3] : static_cast<u32>(words.size() * 8);
            first[0] = sizeof(DdiCmdBatch);
            for (usize offset = 4; offset + 4 < words.size() * 2; offset += 4)
                first[offset] = 16, first[offset + 1] = DDI_CMD_COLLAGE + random.Below(4);
        }
        Dx9DdiExecute(0, static_cast<u32>(words.size() * 8), words.data());
    }
    for (OsInputEvent event; OsInputGetEvent(&event);) {  // discards events from the input method
    }
}

// Splitting a batch between two sequences must not change any draw.
TEST_F(Dx9CommandTest, SplittingBatchesChangesNothing) {
    struct Draw {
        u32 shader, collage, quad, flags, lights, sequence;
    };
    const u32 shaderFlags[] = {GR_SHADER_CULL_NONE, GR_SHADER_LIT | GR_SHADER_CULL_CCW,
                               GR_SHADER_TRANSLUCENT | GR_SHADER_NO_DEPTH_TEST};
    core.AddShader({FakePlainPass()}, shaderFlags[0]);
    core.AddShader({FakePlainPass(GR_TEXOP_MODULATE), FakePlainPass(GR_TEXOP_LOAD, GR_TEXOP_ADD)},
                   shaderFlags[1]);
    core.AddShader({FakePlainPass(GR_TEXOP_LOAD, GR_TEXOP_BLEND_ALPHA)}, shaderFlags[2]);
    core.shaders[1].passes[0].stages[0].args |= GR_STAGE_VERTEX_COLOR;
    for (u32 i = 0; i < 3; i++) core.AddCollage({core.AddTexture({4, 4}, GR_FORMAT_ARGB8888)});
    core.AddQuad(0, 0, 1, 1, 0);
    core.AddQuad(0, 0, 1, 1, 0, GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(2));
    for (u32 i = 0; i < 3; i++) {
        DdiCmdLight * light = commands.Add<DdiCmdLight>();
        light->slot = i, light->light = i % 2 ? GR_LIGHT_OMNI : GR_LIGHT_DIRECTIONAL, light->color.g = 0.5f,
        light->positionOrDirection.z = 1, light->farDistance = 5;
    }
    DdiCmdFog * fog = commands.Add<DdiCmdFog>();
    fog->color = 0xFF123456, fog->end = 4;
    core.Execute(&commands);

    TestRandom random;
    for (u32 round = 0; round < 60; round++) {
        std::vector<Draw> draws;
        for (u32 i = 0; i < 12; i++)
            draws.push_back({i / 3 % 2 ? 1 : random.Below(2) * 2, random.Below(3), random.Below(2),
                             random.OneIn(4) ? GR_MATERIAL_NO_FOG : 0, random.Below(8), i / 3});
        auto drawHashes = [&](u32 cut) {  // begins a new batch at this sequence
            std::vector<u64> hashes;
            u32 next = 0;
            for (const u32 end : {cut, 4u}) {
                FakeBatch batch(&commands);
                for (; next < draws.size() && draws[next].sequence < end; next++) {
                    const Draw & draw = draws[next];
                    batch.Collage(draw.collage);
                    batch.Shader(draw.shader, shaderFlags[draw.shader]);
                    DdiCmdDraw * record = batch.Draw(draw.quad, 0, 0, draw.sequence);
                    record->flags = draw.flags, record->lightMask = draw.lights;
                }
                batch.Finish();
            }
            DeviceRecordClear();
            EXPECT_EQ(core.Execute(&commands), DDI_OK);
            for (const DeviceCall & call : DeviceRecordCalls())
                if (call.stateHash) hashes.push_back(call.stateHash);
            return hashes;
        };
        drawHashes(0);  // fills unused registers, which otherwise depend on previous draws
        const std::vector<u64> singleBatch = drawHashes(0);
        ASSERT_GE(singleBatch.size(), 12u);
        for (u32 cut = 1; cut < 4; cut++)
            ASSERT_EQ(drawHashes(cut), singleBatch) << "cut before sequence " << cut;
    }
}
