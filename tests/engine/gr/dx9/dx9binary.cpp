// Tests of materials with their own programs: parsing, selection of a technique, hostile data.
#include "engine/gr/dx9/dx9binary.h"
#include "dx9fixture.h"
#include "host/device/shader.h"
#include "testlib/fuzz.h"
#include "tools/compile/dx9writer.h"

// texld r0, t0, s0; mul r0, r0, c0; mov oC0, r0
static std::vector<u32> MakeTintProgram() {
    auto op = [](u32 code, u32 words) { return code | words << SHADER_LENGTH_SHIFT; };
    auto to = [](u32 file, u32 number) { return ShaderRegister(file, number) | 15 << SHADER_MASK_SHIFT; };
    auto from = [](u32 file, u32 number) {
        return ShaderRegister(file, number) | SHADER_SWIZZLE_NONE << SHADER_SWIZZLE_SHIFT;
    };
    return {SHADER_PS_2_0,
            op(SHADER_DCL, 2),
            SHADER_OPERAND_BIT,
            ShaderRegister(SHADER_TEXCOORD, 0) | 3 << SHADER_MASK_SHIFT,
            op(SHADER_DCL, 2),
            SHADER_OPERAND_BIT | u32{SHADER_SAMPLER_2D} << 27,
            to(SHADER_SAMPLER, 0),
            op(SHADER_TEXLD, 3),
            to(SHADER_TEMP, 0),
            from(SHADER_TEXCOORD, 0),
            from(SHADER_SAMPLER, 0),
            op(SHADER_MUL, 3),
            to(SHADER_TEMP, 0),
            from(SHADER_TEMP, 0),
            from(SHADER_CONST, 0),
            op(SHADER_MOV, 2),
            to(SHADER_PIXEL_OUT, 0),
            from(SHADER_TEMP, 0),
            SHADER_END};
}

static Dx9sSource::Pass MakeTintPass() {
    Dx9sSource::Pass pass;
    pass.states = {{D3DRS_ALPHABLENDENABLE, 1},
                   {D3DRS_SRCBLEND, D3DBLEND_SRCALPHA},
                   {D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA}};
    pass.samplers = {0};
    pass.coords = {0};
    pass.transforms = {DDI_INVALID_ID};
    return pass;
}

static std::vector<u8> ToBytes(const Dx9sSource & source) {
    const std::vector<u32> words = Dx9sWrite(source);
    const u8 * bytes = reinterpret_cast<const u8 *>(words.data());
    return {bytes, bytes + words.size() * 4};
}

static std::vector<u8> MakeTintFile(const std::vector<Dx9sSource::Technique> & techniques) {
    const Dx9sStates linear = {{D3DSAMP_MINFILTER, D3DTEXF_LINEAR}, {D3DSAMP_MAGFILTER, D3DTEXF_LINEAR}};
    return ToBytes({{{0, linear}}, {{MakeTintProgram(), {{"grModelColor", 0x10000}}}}, techniques});
}

// Reads all data of a parsed file, to detect accesses out of bounds.
static u64 ReadAll(const Dx9sFile & file) {
    u64 sum = 0;
    auto add = [&](const u32 * words, u32 count) {
        for (u32 i = 0; i < count; i++) sum += words[i];
    };
    for (const Dx9sSampler & sampler : file.samplers) add(sampler.states.words, sampler.states.count);
    for (const DxProgramSource & program : file.programs) {
        add(program.tokens, program.tokenCount);
        add(program.registers, static_cast<u32>(program.names.size()));
        for (const char * name : program.names) sum += strlen(name);
    }
    for (const Dx9sTechnique & technique : file.techniques) {
        sum += strlen(technique.name);
        for (const Dx9sPass & pass : technique.passes) {
            add(pass.states.words, pass.states.count);
            add(pass.coords, pass.coordCount);
            add(pass.transforms, pass.coordCount);
            for (u32 i = 0; i < pass.samplerCount; i++) sum += file.samplers[pass.samplers[i]].layer;
            sum += file.programs[pass.pixelProgram].tokenCount;
            if (pass.vertexProgram != DX_NO_PROGRAM) sum += file.programs[pass.vertexProgram].tokenCount;
        }
    }
    return sum;
}

FUZZ_TARGET(Dx9sParse) {
    static const std::vector<u8> valid = MakeTintFile(
        {{"high", 0x200, 0x101, {MakeTintPass(), MakeTintPass()}}, {"low", 0x200, 0x101, {MakeTintPass()}}});
    std::vector<u8> block = valid;  // the fuzzer's input selects the words to change, and their values
    for (usize i = 0; i + 4 < bytes && i < 40; i += 5) {
        const usize word = data[i] % (block.size() / 4);
        memcpy(&block[word * 4], data + i + 1, 4);
    }
    for (const auto & input : {block, std::vector<u8>(data, data + bytes)}) {
        Dx9sFile file;
        if (Dx9sParse(input.data(), static_cast<u32>(input.size()), &file)) EXPECT_GE(ReadAll(file), 0u);
    }
}

TEST(Dx9Binary, DamagedChunksAreRejectedOrHarmless) {
    const std::vector<u8> valid = MakeTintFile({{"high", 0x200, 0x101, {MakeTintPass()}}});
    Dx9sFile file;
    ASSERT_TRUE(Dx9sParse(valid.data(), static_cast<u32>(valid.size()), &file));
    ASSERT_EQ(file.techniques.size(), 1u);
    EXPECT_STREQ(file.programs[0].names[0], "grModelColor");
    EXPECT_EQ(file.techniques[0].passes[0].states.count, 5u);
    for (u32 length = 0; length < valid.size(); length++) {
        Dx9sFile cut;
        EXPECT_FALSE(Dx9sParse(std::vector<u8>(valid.begin(), valid.begin() + length).data(), length, &cut));
    }
    for (usize word = 0; word < valid.size() / 4; word++) {
        for (const u32 value : {0u, 1u, 0x7FFFFFFFu, 0x80000000u, 0xFFFFFFFCu, 0xFFFFFFFFu}) {
            std::vector<u8> changed = valid;
            memcpy(&changed[word * 4], &value, 4);
            Dx9sFile other;
            if (Dx9sParse(changed.data(), static_cast<u32>(changed.size()), &other)) ReadAll(other);
        }
    }
}

class Dx9TechniqueTest : public Dx9Device {
protected:
    u32 AddMaterial(const std::vector<Dx9sSource::Technique> & techniques) {
        const u32 id = core.AddShader({FakePlainPass()});
        core.shaders[id].dx9s = MakeTintFile(techniques);
        return id;
    }
    // Returns the number of passes, which identifies the technique. 0: a stage shader is used instead.
    u32 CountChosenPasses(u32 id, u32 level) {
        context->shaderLevel = level;
        ShaderFree(context, id);
        DxShader * shader = ShaderGet(context, id);
        return shader->Pass(0)->pixelConstants || IsProgramBound(shader) ? shader->PassCount() : 0;
    }
    bool IsProgramBound(DxShader * shader) {
        shader->SetPassStates(0);
        return DeviceRecordGetBound().pixelShader;
    }
};

TEST_F(Dx9TechniqueTest, TechniqueMatchesQualityAndDevice) {
    const Dx9sSource::Pass pass = MakeTintPass();
    const u32 allQualities = AddMaterial({{"high", 0x200, 0x101, {pass, pass, pass}},
                                          {"medium", 0x200, 0x101, {pass, pass}},
                                          {"low", 0x200, 0x101, {pass}}});
    const u32 onlyFirst = AddMaterial({{"high", 0x200, 0x101, {pass, pass, pass}},
                                       {"low", 0x300, 0x101, {pass}},
                                       {"medium", 0x200, 0x300, {pass}}});
    const u32 unknownName = AddMaterial({{"x", 0x200, 0x101, {pass, pass}}, {"low", 0x200, 0x101, {pass}}});
    const struct {
        u32 material, level, passes;
    } CASES[] = {{allQualities, 3, 3}, {allQualities, 2, 2}, {allQualities, 1, 1}, {allQualities, 0, 0},
                 {onlyFirst, 3, 3},    {onlyFirst, 1, 3},    {onlyFirst, 0, 0},    {unknownName, 1, 2}};
    for (const auto & row : CASES)
        EXPECT_EQ(CountChosenPasses(row.material, row.level), row.passes) << "level " << row.level;
    EXPECT_EQ(ShaderValidate(context, allQualities), DDI_OK);
}

TEST_F(Dx9TechniqueTest, InvalidChunkFallsBackToStages) {
    const u32 material = AddMaterial({{"low", 0x200, 0x101, {MakeTintPass()}}});
    core.shaders[material].dx9s[20] = 0x7F;  // invalid link to the table of programs
    EXPECT_EQ(CountChosenPasses(material, 3), 0u);
    EXPECT_EQ(ShaderValidate(context, material), DDI_OK);
}

TEST_F(Dx9TechniqueTest, RejectedShaderInvalidatesMaterial) {
    const u32 material = core.AddShader({FakePlainPass()});
    core.shaders[material].dx9s = ToBytes(
        {{{0, {}}}, {{{SHADER_PS_2_0, 0x12345, SHADER_END}, {}}}, {{"low", 0x200, 0x101, {MakeTintPass()}}}});
    EXPECT_EQ(ShaderValidate(context, material), DDI_NOT_POSSIBLE);
}

// Programs with the same content share an id, in any order of adding and releasing.
TEST_F(Dx9TechniqueTest, EqualShadersAreShared) {
    DxShaderCache * cache = context->shaders.cache;
    std::vector<u32> tokens[3] = {MakeTintProgram(), MakeTintProgram(), MakeTintProgram()};
    tokens[1][2] |= 1, tokens[2][2] |= 2;
    auto add = [&](u32 i) {
        DxProgramSource source;
        source.tokens = tokens[i].data(), source.tokenCount = static_cast<u32>(tokens[i].size());
        return cache->AddProgram(source);
    };
    TestRandom random;
    std::vector<std::pair<u32, u32>> held;  // program, id
    for (u32 round = 0; round < 2000; round++) {
        if (random.OneIn(2) && !held.empty()) {
            const u32 index = random.Below(static_cast<u32>(held.size()));
            cache->ReleaseProgram(held[index].second);
            held.erase(held.begin() + index);
            continue;
        }
        const u32 program = random.Below(3), id = add(program);
        for (const auto & [other, otherId] : held) ASSERT_EQ(program == other, id == otherId);
        ASSERT_LT(id, 3u) << "ids are used again";
        held.emplace_back(program, id);
    }
    for (const auto & [program, id] : held) cache->ReleaseProgram(id);
    const u32 a = add(0), b = add(1);
    cache->ReleaseProgram(a);
    cache->ReleaseProgram(b);
    EXPECT_EQ(add(2), b) << "the last freed id is the next used";
}
