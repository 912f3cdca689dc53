// Whole frames on the recording device: what is drawn, what is saved, and what happens when calls fail.
#include "engine/gr/dx9/dx9context.h"
#include "fakecore.h"
#include "host/devicerecord.h"
#include "testlib/test.h"

class Dx9Frames : public ::testing::Test {
protected:
    Dx9Frames() { DeviceRecordStart(); }
    ~Dx9Frames() override {
        core.Stop();
        DeviceRecordStop();
    }

    // A scene that touches every part of the back end.
    void BuildScene() {
        const u32 big = core.AddTexture({64, 64}, GR_FORMAT_ARGB8888, 7);
        const u32 small = core.AddTexture({16, 16}, GR_FORMAT_ARGB8888);
        target = core.AddTexture({32, 32}, GR_FORMAT_ARGB8888, 1, DDI_TEXTURE_RENDER_TARGET);
        both = core.AddCollage({big, small});
        mirror = core.AddCollage({target});
        plain = core.AddShader({FakePlainPass()});
        twice = core.AddShader({FakePlainPass(), FakePlainPass(GR_TEXOP_LOAD, GR_TEXOP_ADD)},
                               GR_SHADER_CULL_CCW | GR_SHADER_LIT);
        quad = core.AddQuad(-1, -1, 0, 0, 0.5f);
        litQuad = core.AddQuad(0, 0, 1, 1, 0.25f, GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(2));
        colorQuad = core.AddQuad(0, -1, 1, 0, 0.25f, GR_FVF_POSITION | GR_FVF_DIFFUSE | GR_FVF_TEXCOORDS(1));
    }

    void AddFrame(Commands * commands) {
        DdiCmdLight * light = commands->Add<DdiCmdLight>();
        light->slot = 3, light->light = GR_LIGHT_DIRECTIONAL, light->color = {1, 1, 1},
        light->place = {0, 0, 1}, light->farDistance = 10;
        DdiCmdFog * fog = commands->Add<DdiCmdFog>();
        fog->color = 0xFF336699, fog->start = 0.1f, fog->end = 2;

        SetTarget(commands, target);
        AddBatch(commands, both, false);
        SetTarget(commands, DDI_INVALID_ID);
        commands->Add<DdiCmdClear>()->flags = DDI_CLEAR_COLOR | DDI_CLEAR_DEPTH;
        AddBatch(commands, mirror, true);
        commands->Add<DdiCmdEndFrame>();
    }

    void SetTarget(Commands * commands, u32 texture) {
        DdiCmdRenderTarget * record = commands->Add<DdiCmdRenderTarget>();
        record->texture = texture;
        record->useDepthBuffer = texture == DDI_INVALID_ID;
        DdiCmdViewport * viewport = commands->Add<DdiCmdViewport>();
        viewport->rect = {0, 0, 1, 1};
        viewport->inFrame = 1;
    }

    void AddBatch(Commands * commands, u32 collage, bool whole) {
        FakeBatch batch(commands);
        batch.Collage(collage);
        batch.Shader(plain, GR_SHADER_CULL_NONE);
        batch.Draw(quad);
        if (whole) {
            batch.Draw(quad, 0, 0, 1)->flags = 0x20000;
            batch.Draw(colorQuad, 0, 0, 2)->type = DDI_CMD_DRAW_DYNASET;
            batch.Shader(twice, GR_SHADER_CULL_CCW | GR_SHADER_LIT);
            batch.Draw(litQuad, 0, 0, 3)->lightMask = 1 << 3;
            batch.Draw(quad, 0, 0, 3)->lightMask = 1 << 3;
        }
        batch.Finish();
    }

    u32 Frame() {
        Commands commands;
        AddFrame(&commands);
        return core.Execute(&commands);
    }

    bool Reset() {
        Commands commands;
        commands.Add<DdiCmdApplyParameters>()->dirty = DDI_DIRTY_ALL;
        return core.Execute(&commands) == DDI_OK;
    }

    // One number for each draw and picture of a frame: two frames with the same numbers look alike.
    std::vector<u64> Pictures() {
        std::vector<u64> pictures;
        DeviceRecordClear();
        EXPECT_EQ(Frame(), DDI_OK);
        for (const DeviceCall & call : DeviceRecordCalls())
            if (call.picture) pictures.push_back(call.picture);
        return pictures;
    }

    FakeCore core;
    u32      target = 0, both = 0, mirror = 0, plain = 0, twice = 0, quad = 0, litQuad = 0, colorQuad = 0;
};

TEST_F(Dx9Frames, AFrameIsDrawnAndNothingIsLeft) {
    BuildScene();
    ASSERT_TRUE(core.Start(640, 480));
    ASSERT_EQ(Frame(), DDI_OK);
    EXPECT_EQ(core.counters[GR_COUNTER_DRAW_CALLS], 1u + 3u + 4u);
    EXPECT_EQ(DeviceRecordPresents(), 1u);
    EXPECT_EQ(DeviceRecordGetPresentation().BackBufferWidth, 640u);
    core.Stop();
    EXPECT_EQ(DeviceRecordObjects(), 0u);
}

// Whatever call fails, and however: after a reset the picture is the undisturbed one, and nothing is left.
TEST_F(Dx9Frames, EveryCallMayFailOnce) {
    static const HRESULT CODES[] = {D3DERR_DEVICELOST, D3DERR_DRIVERINTERNALERROR, D3DERR_OUTOFVIDEOMEMORY,
                                    D3DERR_INVALIDCALL};
    BuildScene();
    ASSERT_TRUE(core.Start(640, 480));
    Pictures();
    const std::vector<u64> undisturbed = Pictures();
    const u32              first = static_cast<u32>(TestSeed());
    u32                    failures = 0;
    for (u32 n = 1; !HasFailure(); n++) {
        const HRESULT code = CODES[(n + first) % ArrayLength(CODES)];
        SCOPED_TRACE(::testing::Message()
                     << "call " << n << " fails with 0x" << std::hex << static_cast<u32>(code));
        core.Stop();
        DeviceRecordStart();
        TestVerifyScope expected;  // failures are reported, and the work goes on
        DeviceRecordFail(n, code);
        core.Start(640, 480);
        Frame();
        Frame();
        if (!DeviceRecordFailed()) break;
        const char * name = "";
        for (const DeviceCall & call : DeviceRecordCalls())
            if (call.result == code) name = call.name;
        SCOPED_TRACE(name);
        failures++;
        u32 tries = 0;
        while (!Reset()) ASSERT_LT(++tries, 3u);  // a lost device takes its time
        Frame();
        ASSERT_EQ(Pictures(), undisturbed);
        core.Stop();
        ASSERT_EQ(DeviceRecordObjects(), 0u);
    }
    EXPECT_GT(failures, 300u);
}
