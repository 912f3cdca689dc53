// Branches, loops and subroutines of vertex shaders.
#include "host/gl/glsl.h"
#include "scene.h"
#include "testlib/vsinterpreter.h"
#include "tools/compile/shadertext.h"
#include <cstdlib>
#include <cstring>

namespace {

// A random shader whose values stay between 0 and 1, so that its result can be read as a colour.
class RandomShader {
public:
    explicit RandomShader(u64 seed) : m_random(seed) {}

    std::string Text() {
        m_text = "vs_2_0\ndcl_position v0\nmov oPos, v0\n"
                 "def c4, 0.5, 0.125, 0.25, 0.75\ndef c20, 1, 2, 3, 0\ndefb b1, true\ndefi i1, 3, 1, 2, 0\n";
        for (u32 i = 0; i < 4; ++i) Add("mov r" + std::to_string(i) + ", c" + std::to_string(i));
        Block({3, true, true, false});
        Add("mov oD0, r0\nret\nlabel l0");
        Block({1, false, false, false});
        Add("ret\nlabel l1");
        Block({2, false, true, false});
        Add("ret");
        return std::move(m_text);
    }

private:
    struct BlockContext {
        u32 depth;  // remaining levels of nesting
        bool isMain;
        bool mayLoop;
        bool hasCounter;
    };

    void Add(const std::string & line) { m_text += line + "\n"; }
    std::string Pick(const char * file, u32 count) { return file + std::to_string(m_random.Below(count)); }
    std::string Flag() { return (m_random.OneIn(2) ? "!" : "") + Pick("b", 3); }

    void Block(BlockContext context) {
        for (u32 i = 0; i < 3; ++i) {
            if (context.depth && m_random.OneIn(2)) {
                Nested(context);
            } else {
                Compute(context);
            }
        }
    }

    void Compute(const BlockContext & context) {
        const std::string target = Pick("r", 4);
        switch (m_random.Below(context.hasCounter ? 5 : 4)) {
        case 0: Add("add " + target + ", " + Pick("r", 4) + ", " + Pick("c", 8)); break;
        case 1: Add("mul " + target + ", " + Pick("r", 4) + ", " + Pick("c", 8) + ".wzyx"); break;
        case 2: Add("slt " + target + ".y, " + Pick("r", 4) + ", " + Pick("c", 8)); break;
        case 3:
            Add("mova a0.yz, c20.xxyz\nmov " + target + ".xz, c[a0." + (m_random.OneIn(2) ? "y" : "z") +
                " + 2]");
            break;
        case 4: Add("mad " + target + ", " + target + ", c4, c[aL + 1]"); break;
        }
        Add("min " + target + ", " + target + ", c20.x");
    }

    void Nested(BlockContext context) {
        --context.depth;
        switch (m_random.Below(context.isMain ? 4 : 2)) {
        case 0:
            Add("if " + Flag());
            Block(context);
            if (m_random.OneIn(2)) {
                Add("else");
                Block(context);
            }
            Add("endif");
            break;
        case 1: {
            if (!context.mayLoop) return;
            const bool counts = m_random.OneIn(2);
            Add((counts ? "loop aL, " : "rep ") + Pick("i", 3));
            Block({context.depth, context.isMain, false, counts});
            Add(counts ? "endloop" : "endrep");
            break;
        }
        case 2: Add("call " + Pick("l", context.mayLoop ? 2 : 1)); break;
        case 3: Add("callnz " + Pick("l", context.mayLoop ? 2 : 1) + ", " + Flag()); break;
        }
    }

    TestRandom m_random;
    std::string m_text;
};

// Shaders with random control flow draw the colour that the interpreter computes.
TEST(Flow, FlowControlExecutesCorrectly) {
    setenv("GALLIUM_DRIVER", "softpipe", 1);  // faster here: it does not compile shaders
    Scene scene(1, 1);
    TestRandom random;
    scene->SetTextureStageState(0, D3DTSS_ALPHAOP, D3DTOP_SELECTARG2);
    u32 testedCount = 0;
    for (u32 round = 0; round < 60; ++round) {
        const std::string text = RandomShader(TestSeed() + round).Text();
        if (!ShaderAssemble(text.c_str()).error.empty()) continue;  // exceeds the instruction limit
        ++testedCount;
        VsMachine machine;
        for (u32 i = 0; i < 16; ++i) {
            for (f32 & value : machine.constants[i].v) value = static_cast<f32>(random.Below(17)) / 16;
        }
        i32 flags[3];
        for (u32 i = 0; i < 3; ++i) {
            const i32 counts[4] = {i32(random.Below(6)) - 1, i32(random.Below(4)), i32(random.Below(3)), 0};
            std::memcpy(machine.counts[i], counts, sizeof counts);
            machine.flags[i] = flags[i] = random.OneIn(2);
        }
        scene->SetVertexShaderConstantF(0, machine.constants[0].v, 16);
        scene->SetVertexShaderConstantI(0, machine.counts[0], 3);
        scene->SetVertexShaderConstantB(0, flags, 3);
        machine.Run(AssembleShader(text));
        ASSERT_EQ(machine.error, "") << text;

        IDirect3DVertexShader9 * shader = MakeVertexShader(scene, text);
        ASSERT_TRUE(shader);
        scene->SetVertexShader(shader);
        DrawTriangles(scene, FULL_TARGET);
        const u32 drawn = scene.Read()[0];
        for (u32 i = 0; i < 4; ++i) {
            const u32 shifts[4] = {16, 8, 0, 24};
            ASSERT_NEAR((drawn >> shifts[i] & 0xFF) / 255.0f, machine.colors[0].v[i], 0.004f)
                << "round " << round << ", component " << i << "\n"
                << text;
        }
        scene->SetVertexShader(nullptr);
        shader->Release();
    }
    EXPECT_GT(testedCount, 50u);
}

TEST(Flow, InvalidFlowControlIsRejected) {
    const auto isValid = [](const std::string & text) {
        return ShaderAssemble(("vs_2_0\n" + text).c_str()).error.empty();
    };
    const auto repeat = [](const char * text, u32 count) {
        std::string all;
        while (count--) all += text;
        return all;
    };
    constexpr const char * INVALID[] = {
        "if b0",
        "endif",
        "else\nendif",
        "if b0\nelse\nelse\nendif",
        "rep i0\nendloop",
        "if b0\nrep i0\nendif\nendrep",                                 // overlapping blocks
        "rep i0\nrep i1\nendrep\nendrep",                               // nested too deeply
        "rep i0\ncall l0\nendrep\nret\nlabel l0\nrep i1\nendrep\nret",  // also by a call
        "call l0",                                                      // label is missing
        "call l0\nret\nlabel l0\ncall l0\nret",                         // recursion
        "call l0\nret\nlabel l0\ncall l1\nret\nlabel l1\nret",          // nested too deeply
        "call l0\nret\nlabel l0\nret\nlabel l0\nret",                   // duplicate label
        "call l0\nlabel l0\nret",                                       // enters a subroutine without a call
        "call l0\nret\nlabel l0\nnop",
        "if b0\nret\nlabel l0\nendif\nret",  // label within a block
        "ret\nnop",
        "mov r0, c[aL]",  // no loop counter
        "mov r0, i0",
        "if b16\nendif",
        "loop aL, i16\nendloop",
    };
    for (const char * text : INVALID) EXPECT_FALSE(isValid(text)) << text;
    EXPECT_TRUE(isValid(repeat("if b0\n", 16) + repeat("endif\n", 16)));
    EXPECT_FALSE(isValid(repeat("if b0\n", 17) + repeat("endif\n", 17)));

    // Calls in loops multiply: shaders that would keep the GPU busy for seconds are rejected.
    const std::string subroutine = "ret\nlabel l0\n" + repeat("nop\n", 100) + "ret";
    const std::string calls = "rep i0\n" + repeat("call l0\n", 8) + "endrep\n" + subroutine;
    EXPECT_FALSE(isValid(calls));
    EXPECT_FALSE(isValid("defi i0, 255, 0, 0, 0\n" + calls));
    EXPECT_TRUE(isValid("defi i0, 5, 0, 0, 0\n" + calls));
    EXPECT_TRUE(isValid("rep i0\n" + repeat("nop\n", 250) + "endrep"));
    EXPECT_FALSE(isValid("rep i0\n" + repeat("m4x4 r0, r1, c0\n", 250) + "endrep"));

    // Drivers inline every call, also one that never runs: that could take minutes.
    EXPECT_FALSE(isValid(repeat("call l0\n", 16) + subroutine));
    EXPECT_TRUE(isValid(repeat("rep i0\nnop\nendrep\n", 16)));
    EXPECT_FALSE(isValid(repeat("rep i0\nnop\nendrep\n", 50)));
    EXPECT_FALSE(isValid(repeat("m4x4 r0, r1, c[a0.x]\n", 100)));
    EXPECT_FALSE(
        isValid("defi i0, 0, 0, 0, 0\nrep i0\n" + repeat("call l0\n", 16) + "endrep\n" + subroutine));
}

// A short shader can keep the device busy for a second per model, and a driver that unrolls its loops for minutes.
TEST(Flow, ExpensiveLoopsAreRejected) {
    std::string text = "vs_2_0\ndefi i0, 255, 0, 0, 0\ndcl_position v0\nmov r0, v0\nrep i0\n";
    for (u32 i = 0; i < 250; ++i) text += "nop\n";
    text += "add r0, r0, c0\nendrep\nmov oPos, r0";
    const std::vector<u32> tokens = AssembleShader(text);
    ShaderProgram program;
    ASSERT_TRUE(ShaderDecode(tokens.data(), static_cast<u32>(tokens.size()), &program));
    EXPECT_NE(GlslVertexShader(program).find("n = clamp(counts[0].x"), std::string::npos)
        << "the turns are hidden";

    Scene scene(1, 1);
    IDirect3DVertexShader9 * shader = MakeVertexShader(scene, text);
    const std::vector<f32> corners(60000 * 3);
    scene->SetVertexShader(shader);
    scene->SetFVF(D3DFVF_XYZ);
    EXPECT_EQ(scene->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 100, corners.data(), 12), D3D_OK);
    EXPECT_EQ(scene->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 20000, corners.data(), 12), D3DERR_INVALIDCALL);
    shader->Release();
}

}  // namespace
