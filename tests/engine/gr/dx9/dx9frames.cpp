// Tests of complete frames on the recording device, also with failing calls.
#include "engine/gr/dx9/dx9context.h"
#include "fakecore.h"
#include "testlib/devicerecord.h"
#include "testlib/test.h"
#include "tools/compile/dx9writer.h"
#include "tools/compile/shadertext.h"

// Draws whole frames through the back end on a recording device and checks draw counts, images and
// leftover objects. BuildScene fills the fake core and must run before the first frame, because
// AddFrame uses the ids it stores. AddFrame only queues commands; DrawFrame executes them, and
// GetDrawHashes reduces the recorded calls to hashes that can be compared. The recorder starts
// before the core and stops after it.
class Dx9FrameTest : public ::testing::Test {
protected:
    Dx9FrameTest() { DeviceRecordStart(); }
    ~Dx9FrameTest() override {
        core.Stop();
        DeviceRecordStop();
    }

    // A scene that uses every part of the back end.
    void BuildScene() {
        big = core.AddTexture({8, 8}, GR_FORMAT_ARGB8888, 4);
        const u32 cube = core.AddTexture({2, 2}, GR_FORMAT_ARGB8888);
        core.textures[cube].type = DDI_TEXTURE_CUBE;
        copy = core.AddTexture({32, 32}, GR_FORMAT_ARGB8888, 1, DDI_TEXTURE_RENDER_TARGET);
        target = core.AddTexture({32, 32}, GR_FORMAT_ARGB8888, 1, DDI_TEXTURE_RENDER_TARGET);
        both = core.AddCollage({big, cube});
        // A collage of the render target, so drawing with it reads what an earlier batch drew
        // there.
        mirror = core.AddCollage({target});
        plain = core.AddShader({FakePlainPass()});
        twice = core.AddShader({FakePlainPass(), FakePlainPass(GR_TEXOP_LOAD, GR_TEXOP_ADD)},
                               GR_SHADER_CULL_CCW | GR_SHADER_LIT);
        quad = core.AddQuad(-1, -1, 0, 0, 0.5f);
        litQuad = core.AddQuad(0, 0, 1, 1, 0.25f, GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(2));
        colorQuad = core.AddQuad(0, -1, 1, 0, 0.25f, GR_FVF_POSITION | GR_FVF_DIFFUSE | GR_FVF_TEXCOORDS(1));
        skinnedQuad = core.AddSkinnedQuad(-1, 0, 0, 1, 0.25f, {0, 0, 0, 0});
        AddMaterialWithPrograms();
    }

    void AddMaterialWithPrograms() {
        Dx9sSource source;
        source.samplers = {{1, {}}};
        source.programs = {{ShaderAssemble("ps_2_0\n mov oC0, c0").tokens, {{"grModelColor", 1 << 16}}},
                           {ShaderAssemble("vs_1_1\n mov oPos, c0").tokens, {}}};
        // The indices refer to the lists above: sampler 0, and program 1, which is the vs_1_1 one.
        // 0x200 and 0x101 are the shader models ps_2_0 and vs_1_1.
        source.techniques = {{"high", 0x200, 0x101, {{.samplers = {0}, .vertexProgram = 1}}}};
        const std::vector<u32> words = Dx9sWrite(source);
        const u8 * bytes = reinterpret_cast<const u8 *>(words.data());
        programs = core.AddShader({FakePlainPass()});
        core.shaders[programs].dx9s.assign(bytes, bytes + words.size() * sizeof(u32));
    }

    // The order matters: the first batch draws into target, and the second draws mirror, which
    // shows that target, on the back buffer.
    void AddFrame(Commands * commands) {
        DdiCmdLight * light = commands->Add<DdiCmdLight>();
        light->slot = 3, light->light = GR_LIGHT_DIRECTIONAL, light->color = {1, 1, 1},
        light->positionOrDirection = {0, 0, 1}, light->farDistance = 10;
        DdiCmdFog * fog = commands->Add<DdiCmdFog>();
        fog->color = 0xFF336699, fog->start = 0.1f, fog->end = 2;

        SetTarget(commands, target);
        AddBatch(commands, both, false);
        SetTarget(commands, DDI_INVALID_ID);
        commands->Add<DdiCmdClear>()->flags = DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH;
        AddBatch(commands, mirror, true);
        // Reports a change to a texture that the first batch has already used, so the update falls
        // between two frames' draws.
        DdiCmdTextureRect * changed = commands->Add<DdiCmdTextureRect>();
        changed->texture = big, changed->rect = {0, 0, 4, 4};
        commands->Add<DdiCmdCopyBackBuffer>()->texture = copy;
        commands->Add<DdiCmdCaptureFrame>()->proc = [](void *, GrFormat, const Coord2u &, const void *,
                                                       GrFormat, const Coord2u &, u32) {};
        commands->Add<DdiCmdEndFrame>();
    }

    // DDI_INVALID_ID selects the back buffer, the only target here that is used with a depth
    // buffer.
    void SetTarget(Commands * commands, u32 texture) {
        DdiCmdRenderTarget * record = commands->Add<DdiCmdRenderTarget>();
        record->texture = texture;
        record->useDepthBuffer = texture == DDI_INVALID_ID;
        DdiCmdViewport * viewport = commands->Add<DdiCmdViewport>();
        viewport->rect = {0, 0, 1, 1};
        viewport->inFrame = 1;
    }

    void AddBatch(Commands * commands, u32 collage, bool isComplete) {
        FakeBatch batch(commands);
        batch.Collage(collage);
        batch.Shader(plain, GR_SHADER_CULL_NONE);
        batch.Draw(quad);
        if (isComplete) {
            batch.Draw(quad, 0, 0, 1)->flags = 0x20000;
            batch.Draw(colorQuad, 0, 0, 2)->type = DDI_CMD_DRAW_DYNASET;
            batch.Shader(twice, GR_SHADER_CULL_CCW | GR_SHADER_LIT);
            // Bit 3 selects the light that AddFrame puts in slot 3.
            batch.Draw(litQuad, 0, 0, 3)->lightMask = 1 << 3;
            batch.Draw(quad, 0, 0, 3)->lightMask = 1 << 3;
        } else {
            batch.Shader(programs, GR_SHADER_TANGENT_FRAME);
            batch.Draw(skinnedQuad, 0, 0, 1);
        }
        batch.Finish();
    }

    u32 DrawFrame() {
        AddFrame(&records);
        return core.Execute(&records);
    }

    bool ResetDevice() {
        records.Add<DdiCmdApplyParameters>()->dirty = DDI_DIRTY_ALL;
        return core.Execute(&records) == DDI_OK;
    }

    // Returns a hash per draw and capture of a frame. Frames with equal hashes have the same image.
    std::vector<u64> GetDrawHashes() {
        std::vector<u64> hashes;
        // Drops the calls of earlier frames, so that the hashes describe this frame alone.
        DeviceRecordClear();
        EXPECT_EQ(DrawFrame(), DDI_OK);
        // Calls with a zero hash are skipped. The others keep their order, so equal vectors also
        // mean the same number of draws in the same order.
        for (const DeviceCall & call : DeviceRecordCalls())
            if (call.stateHash) hashes.push_back(call.stateHash);
        return hashes;
    }

    FakeCore core;
    Commands records;
    u32 big = 0, target = 0, copy = 0;       // textures
    u32 both = 0, mirror = 0;                // collages
    u32 plain = 0, twice = 0, programs = 0;  // materials
    u32 quad = 0, litQuad = 0, colorQuad = 0, skinnedQuad = 0;
};

TEST_F(Dx9FrameTest, FrameIsDrawnWithoutLeaks) {
    BuildScene();
    ASSERT_TRUE(core.Start(640, 480));
    ASSERT_EQ(DrawFrame(), DDI_OK);
    // The target batch has 2 draws and the complete batch 3 with the plain shader. Its last 2
    // draws use the shader with two passes, which makes 4 more.
    EXPECT_EQ(core.counters[GR_COUNTER_DRAW_CALLS], 2u + 3u + 4u);
    EXPECT_EQ(DeviceRecordPresents(), 1u);
    EXPECT_EQ(DeviceRecordGetPresentation().BackBufferWidth, 640u);
    // Objects can only be counted as leaked once the core has let go of them. The destructor calls
    // Stop again.
    core.Stop();
    EXPECT_EQ(DeviceRecordObjects(), 0u);
}

class Dx9FailureTest : public Dx9FrameTest, public ::testing::WithParamInterface<HRESULT> {};
INSTANTIATE_TEST_SUITE_P(Codes, Dx9FailureTest,
                         ::testing::Values(D3DERR_DEVICELOST, D3DERR_DRIVERINTERNALERROR,
                                           D3DERR_OUTOFVIDEOMEMORY, D3DERR_INVALIDCALL));

// After a failure of any single call and a reset, the image must be the same as without it, and nothing may leak.
TEST_P(Dx9FailureTest, AnyCallMayFailOnce) {
    const HRESULT code = GetParam();
    BuildScene();
    ASSERT_TRUE(core.Start(64, 64));
    // The first frame is dropped. The frames compared in the loop also follow earlier ones, so the
    // reference must not be a first frame.
    GetDrawHashes();
    const std::vector<u64> undisturbed = GetDrawHashes();
    u32 failures = 0;
    // Call numbers start at 1. A failed EXPECT inside a helper does not leave the test, so the
    // condition ends the loop at the first bad call.
    for (u32 n = 1; !HasFailure(); n++) {
        SCOPED_TRACE(::testing::Message()
                     << "call " << n << " fails with 0x" << std::hex << static_cast<u32>(code));
        core.Stop();
        DeviceRecordStart();
        TestVerifyScope expected;  // failures are reported, but do not stop the back end
        // Armed before Start, so that calls made while the device is created are covered too. The
        // results of Start and of both frames are ignored, as the failing call may be in any of
        // them.
        DeviceRecordFail(n, code);
        core.Start(64, 64);
        DrawFrame();
        DrawFrame();
        // Start and two frames made fewer than n calls, so each call of the sequence has had its
        // turn.
        if (!DeviceRecordFailed()) break;
        const char * name = "";
        // Finds the name for the trace now, because GetDrawHashes clears the recorded calls.
        for (const DeviceCall & call : DeviceRecordCalls())
            if (call.result == code) name = call.name;
        SCOPED_TRACE(name);
        failures++;
        // Two failed resets are accepted; the third fails the test.
        u32 tries = 0;
        while (!ResetDevice()) ASSERT_LT(++tries, 3u);  // a lost device may need several attempts
        DrawFrame();
        ASSERT_EQ(GetDrawHashes(), undisturbed);
        core.Stop();
        ASSERT_EQ(DeviceRecordObjects(), 0u);
    }
    // If no call ever failed, the loop would end at n = 1 and the test would pass without checking
    // anything.
    EXPECT_GT(failures, 300u);
}
