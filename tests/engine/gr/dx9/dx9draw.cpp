// Tests of single draws, by the device's state at the time of the draw call.
#include "dx9fixture.h"
#include "tools/compile/dx9writer.h"
#include "tools/compile/shadertext.h"
#include <bit>

class Dx9DrawTest : public Dx9Device {
protected:
    void SetUp() override {
        Dx9Device::SetUp();
        for (u32 i = 0; i < 3; i++) core.AddTexture({4, 4}, GR_FORMAT_ARGB8888);
        collage = core.AddCollage({0, 1, 2});
        geoset = core.AddQuad(0, 0, 1, 1, 0);
    }

    // Returns the number of draw calls. `state` and `bound` are set for the last one.
    u32 Draw(u32 shader, u32 drawFlags = 0, const std::vector<DdiConstant> & constants = {}) {
        FakeBatch batch(&commands);
        batch.Collage(collage);
        batch.Shader(shader, core.shaders[shader].flags);
        auto * draw = commands.Add<DdiCmdDraw>(DDI_CMD_DRAW_GEOSET, constants.size() * sizeof(DdiConstant));
        draw->geometry = geoset;
        draw->flags = drawFlags;
        draw->constantCount = static_cast<u32>(constants.size());
        std::copy(constants.begin(), constants.end(), draw->Constants());
        batch.Finish();
        u32 draws = 0;
        DeviceRecordOnDraw([&](const DeviceCall &) {
            state = DeviceRecordGetState();
            bound = DeviceRecordGetBound();
            draws++;
        });
        EXPECT_EQ(core.Execute(&commands), DDI_OK);
        DeviceRecordOnDraw(nullptr);
        return draws;
    }

    u32 AddPrecompiled(const Dx9sSource & source) {
        const std::vector<u32> words = Dx9sWrite(source);
        const u8 * bytes = reinterpret_cast<const u8 *>(words.data());
        const u32 id = core.AddShader({FakePlainPass()});
        core.shaders[id].dx9s.assign(bytes, bytes + words.size() * sizeof(u32));
        return id;
    }

    static Dx9sSource::Program Program(const char * text) {
        const ShaderAssembled assembled = ShaderAssemble(text);
        Dx9sSource::Program program = {assembled.tokens, {}};
        EXPECT_EQ(assembled.error, "");
        for (const ShaderUse & use : assembled.uses)
            program.constants.emplace_back(use.name, use.count << 16 | use.first);
        return program;
    }

    u32 collage = 0, geoset = 0;
    DeviceState state = {};
    DeviceRecordBound bound = {};
};

TEST_F(Dx9DrawTest, DepthStatesFollowMaterialAndDraw) {
    const u32 ordered = GR_SHADER_TRANSLUCENT | GR_SHADER_ORDERED;
    const struct {
        u32 passes, shaderFlags, drawFlags;
        u32 func;
        bool write, test;
        u32 colors;
    } CASES[] = {
        {1, 0, 0, D3DCMP_LESSEQUAL, true, true, 15},
        {1, 0, GR_MATERIAL_DEPTH_EQUAL, D3DCMP_EQUAL, true, true, 15},
        {2, 0, 0, D3DCMP_EQUAL, true, true, 15},
        {2, 0, GR_MATERIAL_NO_DEPTH_WRITE, D3DCMP_LESSEQUAL, true, true, 15},
        {2, GR_SHADER_TRANSLUCENT, 0, D3DCMP_LESSEQUAL, false, true, 15},
        {1, ordered, 0, D3DCMP_LESSEQUAL, true, true, 15},
        {1, ordered, GR_MATERIAL_SORT_CENTER, D3DCMP_LESSEQUAL, false, true, 15},
        {1, GR_SHADER_NO_DEPTH_WRITE | GR_SHADER_ALPHA_ONLY, 0, D3DCMP_LESSEQUAL, false, true, 8},
        {1, GR_SHADER_NO_DEPTH_TEST, 0, D3DCMP_LESSEQUAL, true, false, 15},
        {1, GR_SHADER_STENCIL_INCR, 0, D3DCMP_LESSEQUAL, false, true, 0},
    };
    for (const auto & row : CASES) {
        SCOPED_TRACE(&row - CASES);
        const u32 shader = core.AddShader(std::vector(row.passes, FakePlainPass()), row.shaderFlags);
        ASSERT_EQ(Draw(shader, row.drawFlags), row.passes);
        EXPECT_EQ(state.renderStates[D3DRS_ZFUNC], row.func);
        EXPECT_EQ(state.renderStates[D3DRS_ZWRITEENABLE], row.write);
        EXPECT_EQ(state.renderStates[D3DRS_ZENABLE], row.test);
        EXPECT_EQ(state.renderStates[D3DRS_COLORWRITEENABLE], row.colors);
    }
}

TEST_F(Dx9DrawTest, DrawsAreIndependentOfPreviousOnes) {
    const u32 flags[] = {GR_MATERIAL_DEPTH_EQUAL, GR_MATERIAL_NO_DIRECTIONAL_LIGHT};
    const u32 geosets[] = {geoset, core.AddQuad(0, 0, 1, 1, 0, GR_FVF_POSITION | GR_FVF_DIFFUSE)};
    FakePass pass = FakePlainPass();
    pass.stages[0].flags = GR_TEXFLAG_VERTEX_COLOR;
    const u32 lit = core.AddShader({pass}, GR_SHADER_LIT);
    core.models.resize(2);
    core.states.resize(2);
    core.models[1].groups[0].m[0][3] = core.states[1].view.m[3][1] = 1;
    const auto drawHashes = [&](u32 batches, u32 drawsEach) {
        TestRandom random;
        for (u32 i = 0; i < batches; i++) {
            FakeBatch batch(&commands);
            batch.Collage(collage);
            batch.Shader(lit, GR_SHADER_LIT | GR_SHADER_USES_CONSTANT);
            for (u32 sequence = 0; sequence < drawsEach; sequence++) {
                DdiCmdDraw * draw = batch.Draw(geosets[random.OneIn(6)], 0, 0, sequence);
                draw->flags = random.OneIn(6) ? flags[random.Below(2)] : 0;
                for (u32 * field : {&draw->lightMask, &draw->model, &draw->transformId, &draw->color})
                    *field = random.OneIn(6);
            }
            batch.Finish();
        }
        DeviceRecordClear();
        EXPECT_EQ(core.Execute(&commands), DDI_OK);
        std::vector<u64> hashes;
        for (const DeviceCall & call : DeviceRecordCalls())
            if (call.stateHash) hashes.push_back(call.stateHash);
        return hashes;
    };
    drawHashes(1, 100);  // fills unused registers, which otherwise depend on previous draws
    const std::vector<u64> together = drawHashes(1, 100);
    EXPECT_EQ(together.size(), 100u);
    EXPECT_EQ(together, drawHashes(100, 1));
}

// Fog must apply from the first draw on, and have the colour that does not affect the blend.
TEST_F(Dx9DrawTest, BlendSelectsFogColorAndAlphaTest) {
    const u32 scene = 0xFF336699;
    const struct {
        GrTexOp blend;
        u32 textureFlags;
        u32 fog, func, reference;
    } CASES[] = {
        {GR_TEXOP_LOAD, 0, scene, D3DCMP_ALWAYS, 0},
        {GR_TEXOP_MODULATE, 0, 0xFFFFFFFF, D3DCMP_ALWAYS, 0},
        {GR_TEXOP_ADD, 0, 0, D3DCMP_ALWAYS, 0},
        {GR_TEXOP_MODULATE_2X, 0, 0xFF7F7F7F, D3DCMP_ALWAYS, 0},
        {GR_TEXOP_LOAD_IF_ALPHA, 0, scene, D3DCMP_GREATEREQUAL, 0x80},
        {GR_TEXOP_LOAD_IF_NOT_ALPHA, GR_TEXFLAG_HARD_ALPHA, scene, D3DCMP_LESSEQUAL, 63},
        {GR_TEXOP_BLEND_ALPHA, 0, scene, D3DCMP_GREATEREQUAL, 1},
        {GR_TEXOP_BLEND_INV_ALPHA, 0, scene, D3DCMP_LESSEQUAL, 254},
        {GR_TEXOP_ADD_CURRENT_BY_ALPHA, GR_TEXFLAG_HARD_ALPHA, 0, D3DCMP_GREATEREQUAL, 0},
    };
    DdiCmdFog * fog = commands.Add<DdiCmdFog>();
    fog->color = scene;
    fog->end = 10;
    for (const auto & row : CASES) {
        SCOPED_TRACE(&row - CASES);
        FakePass pass = FakePlainPass(GR_TEXOP_LOAD, row.blend);
        pass.stages[0].flags = row.textureFlags;
        ASSERT_EQ(Draw(core.AddShader({pass})), 1u);
        EXPECT_TRUE(state.renderStates[D3DRS_FOGENABLE]);
        EXPECT_EQ(state.renderStates[D3DRS_FOGCOLOR], row.fog);
        EXPECT_EQ(state.renderStates[D3DRS_ALPHATESTENABLE], row.func != D3DCMP_ALWAYS);
        EXPECT_EQ(state.renderStates[D3DRS_ALPHAFUNC], row.func);
        EXPECT_EQ(state.renderStates[D3DRS_ALPHAREF], row.reference);
    }
    Draw(0, GR_MATERIAL_NO_FOG);
    EXPECT_FALSE(state.renderStates[D3DRS_FOGENABLE]);
}

TEST_F(Dx9DrawTest, StagesSetDeviceStates) {
    FakePass pass = FakePlainPass(GR_TEXOP_BUMP_ENV);
    pass.stages.insert(pass.stages.begin() + 1, 2, pass.stages[0]);
    GrStageDef * stages = pass.stages.data();
    stages[0].flags = GR_TEXFLAG_BUMP_ENV | GR_TEXFLAG_ANISOTROPIC;
    stages[0].texTransform = 0;
    stages[1].colorOp = GR_TEXOP_MODULATE_INV;
    stages[1].flags = GR_TEXFLAG_ANISOTROPIC | GR_TEXFLAG_CLAMP_V;
    stages[1].slot = 2;
    stages[2].colorOp = GR_TEXOP_BLEND_ALPHA_REV;
    stages[2].args = GR_STAGE_CONSTANT_COLOR | GR_STAGE_TEXTURE_ALPHA;
    stages[2].slot = 3;  // the collage has no such texture
    ASSERT_EQ(Draw(core.AddShader({pass})), 1u);
    EXPECT_EQ(std::bit_cast<f32>(state.stageStates[0][D3DTSS_BUMPENVMAT11]), 0.5f);
    EXPECT_EQ(state.samplerStates[0][D3DSAMP_MINFILTER], D3DTEXF_LINEAR) << "a bump map is never anisotropic";
    EXPECT_EQ(state.samplerStates[1][D3DSAMP_MAXANISOTROPY], 16u);
    EXPECT_EQ(state.samplerStates[1][D3DSAMP_ADDRESSU], D3DTADDRESS_WRAP);
    EXPECT_EQ(state.samplerStates[1][D3DSAMP_ADDRESSV], D3DTADDRESS_CLAMP);
    EXPECT_EQ(state.stageStates[1][D3DTSS_COLORARG1], D3DTA_TEXTURE | D3DTA_COMPLEMENT);
    EXPECT_EQ(state.stageStates[2][D3DTSS_COLORARG1], D3DTA_CURRENT);
    EXPECT_EQ(state.stageStates[2][D3DTSS_COLORARG2], D3DTA_TFACTOR);
    EXPECT_EQ(bound.textures[1], TextureGetOrCreate(context, 2)->deviceTexture);
    EXPECT_FALSE(bound.textures[2]);

    ASSERT_EQ(Draw(core.AddShader({FakePlainPass()})), 1u);
    EXPECT_EQ(state.stageStates[1][D3DTSS_COLOROP], D3DTOP_DISABLE)
        << "the shorter cascade ends in its own place";

    FakePass withProgram = FakePlainPass();
    withProgram.stages[1].pixelProgram = 0;
    for (const FakePass & impossible : {withProgram, FakePlainPass(GR_TEXOP_BLEND_COLOR)}) {
        const u32 shader = core.AddShader({FakePlainPass(), impossible});
        EXPECT_EQ(ShaderValidate(context, shader), DDI_NOT_POSSIBLE);
        EXPECT_EQ(Draw(shader), 0u);
    }
}

// The device has registers for 67 groups. Any vertex may use the highest group, and models may have unused ones.
TEST_F(Dx9DrawTest, LargeModelsAreSkinnedOnTheCpu) {
    const u32 plain = core.AddShader({FakePlainPass()});
    core.models[0].groups.resize(100, core.models[0].groups[0]);
    core.models[0].groups[66].m[2][3] = 66;
    geoset = core.AddSkinnedQuad(0, 0, 1, 1, 0, {0, 66, 0, 1});
    ASSERT_EQ(Draw(plain), 1u);
    EXPECT_TRUE(bound.fvf & D3DFVF_LASTBETA_D3DCOLOR);
    EXPECT_EQ(state.vertexConstants[SHADER_MAX_VS_CONST + 66 * 3 + 2][3], 66);

    core.models[0].groups[0].m[0][3] = 5;
    geoset = core.AddSkinnedQuad(0, 0, 1, 1, 0, {0, 67, 0, 1});
    ASSERT_EQ(Draw(plain), 1u);
    EXPECT_FALSE(bound.fvf & D3DFVF_LASTBETA_D3DCOLOR);
    EXPECT_EQ(state.vertexConstants[0][3], 0) << "its vertices are in the world: they are not moved again";
    EXPECT_EQ(core.counters[GR_COUNTER_VERTICES_SOFTWARE_TRANSFORM], 4u);
}

// With a wrong vertex format, triangles would be distorted across the screen.
TEST_F(Dx9DrawTest, DrawIsSkippedWithoutItsVertexFormat) {
    const u32 plain = core.AddShader({FakePlainPass()});
    ASSERT_EQ(Draw(plain), 1u);
    geoset = core.AddQuad(0, 0, 1, 1, 0, GR_FVF_POSITION | GR_FVF_TEXCOORDS(2));
    Draw(plain);
    DeviceRecordClear();
    Draw(plain);
    const std::vector<DeviceCall> & calls = DeviceRecordCalls();
    const auto format =
        std::find_if(calls.begin(), calls.end(), [](auto & c) { return !strcmp(c.name, "SetFVF"); });
    DeviceRecordFail(static_cast<u32>(format - calls.begin()) + 1, D3DERR_INVALIDCALL);
    EXPECT_VERIFY(EXPECT_EQ(Draw(plain), 0u));
    EXPECT_EQ(Draw(plain), 1u);
}

TEST_F(Dx9DrawTest, RejectedShaderLosesLightsThenHaze) {
    const u32 format = D3DFVF_XYZ | D3DFVF_NORMAL;
    DxShaderCache * cache = context->shaders.cache;
    const u32 order[][3] = {{2, 3, VS_HAZE_HEIGHT}, {2, 2, VS_HAZE_HEIGHT}, {2, 1, VS_HAZE_HEIGHT},
                            {2, 0, VS_HAZE_HEIGHT}, {1, 0, VS_HAZE_HEIGHT}, {0, 0, VS_HAZE_HEIGHT},
                            {0, 0, VS_HAZE_NONE}};
    std::vector<i64> expectedLengths, triedLengths;
    for (const auto & [dir, omni, haze] : order) {
        TArray<u32> tokens;
        DxConstantTable constants;
        VsGenerate(&tokens, &constants, VsKeyWord(dir, omni, haze, VS_FEATURE_COLOR), format, 0, nullptr, 67);
        expectedLengths.push_back(tokens.Count());
    }
    DxVertexKey key = {.coords = cache->InternCoords(0, nullptr),
                       .keyWord = VsKeyWord(2, 3, VS_HAZE_HEIGHT, VS_FEATURE_COLOR),
                       .format = format};
    DeviceRecordGetAdapter().maxVertexInstructions = 0;
    DeviceRecordClear();
    for (u32 i = 0; i < 2; i++) EXPECT_FALSE(cache->GetVertexShader(key, 67)->shader);
    for (const DeviceCall & call : DeviceRecordCalls()) triedLengths.push_back(call.arguments[0]);
    EXPECT_EQ(triedLengths, expectedLengths) << "each once, by its length";

    DeviceRecordGetAdapter().maxVertexInstructions = 50;
    key.keyWord = VsKeyWord(2, 7, VS_HAZE_HEIGHT, VS_FEATURE_COLOR);
    EXPECT_TRUE(cache->GetVertexShader(key, 67)->shader);
}

TEST_F(Dx9DrawTest, DrawConstantsOverrideDeviceConstants) {
    Dx9sSource source;
    source.programs = {
        Program("ps_2_0\n use wind, c0\n use tide, c9\n use unset, c2\n mov oC0, c0"),
        Program("vs_1_1\n use wind, c60\n use tide, c4\n use grTexTrans1, c8, 2\n mov oPos, c4")};
    source.techniques = {
        {"high", 0x200, 0x101, {{.vertexProgram = 1, .coords = {0, 0}, .transforms = {~0u, 0}}}}};
    const u32 material = AddPrecompiled(source);
    core.shaders[material].texTransforms = {0};
    core.models[0].texTransform.m[3][1] = 7;
    core.constantNames = {{"wind", 0}, {"tide", 1}};
    core.constants = {{{1, 1, 1, 1}}, {{2, 2, 2, 2}}};
    const f32 stale[4] = {9, 9, 9, 9};
    SetPsConstant(context, 2, stale);

    ASSERT_EQ(Draw(material, 0, {{1, {3, 3, 3, 3}}}), 1u);
    EXPECT_EQ(state.pixelConstants[0][0], 1);
    EXPECT_EQ(state.pixelConstants[9][0], 3);
    EXPECT_EQ(state.pixelConstants[2][0], 0);
    EXPECT_EQ(state.vertexConstants[60][0], 1);
    EXPECT_EQ(state.vertexConstants[4][0], 3);
    EXPECT_EQ(state.vertexConstants[9][3], 7) << "a register holds a column";
    ASSERT_EQ(Draw(material), 1u);
    EXPECT_EQ(state.pixelConstants[9][0], 2);
    EXPECT_EQ(state.vertexConstants[4][0], 2);
}

TEST_F(Dx9DrawTest, AnisotropyEndsAtTheFirstCoarseSampler) {
    Dx9sSource source;
    source.samplers = {{0, {{D3DSAMP_MINFILTER, D3DTEXF_LINEAR}}}, {1, {{D3DSAMP_MINFILTER, D3DTEXF_POINT}}}};
    source.programs = {Program("ps_2_0\n mov oC0, c0")};
    source.techniques = {{"high", 0x200, 0x101, {{.samplers = {0, 1, 0}}}}};
    core.metrics[{core.mode, GR_METRIC_ANISOTROPIC}] = 1;
    ASSERT_EQ(Draw(AddPrecompiled(source)), 1u);
    EXPECT_EQ(state.samplerStates[0][D3DSAMP_MINFILTER], D3DTEXF_ANISOTROPIC);
    EXPECT_EQ(state.samplerStates[0][D3DSAMP_MAXANISOTROPY], 16u);
    EXPECT_EQ(state.samplerStates[1][D3DSAMP_MINFILTER], D3DTEXF_POINT);
    EXPECT_EQ(state.samplerStates[2][D3DSAMP_MINFILTER], D3DTEXF_LINEAR);
}

// After a change of any word, materials that the parser accepts must still be drawn safely.
TEST_F(Dx9DrawTest, DamagedMaterialsAreHarmless) {
    Dx9sSource source;
    source.samplers = {{0, {{D3DSAMP_MINFILTER, D3DTEXF_LINEAR}}}};
    source.programs = {Program("ps_2_0\n use grModelColor, c0\n use wind, c1\n mov oC0, c0"),
                       Program("vs_1_1\n use grWorldViewProj, c0, 4\n use grBones, c53, 9\n mov oPos, c0")};
    const Dx9sSource::Pass generated = {.states = {{D3DRS_SRCBLEND, 2}},
                                        .samplers = {0},
                                        .coords = {0, VS_VECTOR_EYE | VS_SPACE_VIEW << 4},
                                        .transforms = {0, ~0u}};
    source.techniques = {{"high", 0x200, 0x101, {generated, {.vertexProgram = 1}}}};
    const u32 material = AddPrecompiled(source);
    const std::vector<u8> valid = core.shaders[material].dx9s;
    core.shaders[material].texTransforms = {0};
    TestRandom random;
    for (usize offset = 0; offset < valid.size(); offset += sizeof(u32)) {
        for (u32 round = 0; round < 24; round++) {
            const u32 word = MemLoad<u32>(&valid[offset]);
            const u32 changed = round % 2 ? word ^ 1u << random.Below(32) : static_cast<u32>(random.Next());
            core.shaders[material].dx9s = valid;
            memcpy(&core.shaders[material].dx9s[offset], &changed, sizeof changed);
            ShaderFree(context, material);
            Draw(material);
        }
    }
    core.Stop();
    EXPECT_EQ(DeviceRecordObjects(), 0u);
}
