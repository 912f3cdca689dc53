/*
 * Checks the graphics device layer against a fake back end that logs the commands it receives. The
 * first test feeds random calls to a real device and to a small model, then compares commands
 * sent, dirty bits and sub-frame state after each step. The remaining tests cover single rules
 * with fixed calls, often using a null handle for the default device. Settings and draws only wait
 * in a queue, so a test must end the sub-frame, flush or validate before it looks in the log. The
 * fake is created before the device, and each test closes its handles while the fake still exists.
 */
#include "engine/gr/core/grdev.h"
#include "engine/gr/core/grdevint.h"
#include "testlib/fakeddi.h"
#include "testlib/faketexture.h"

// Reference model of a device: when the queues are sent, what they contain, and which calls are rejected.
struct DeviceModel {
    bool inFrame = false;
    bool inSubFrame = false;
    // All bits start set, so the first Apply sends parameters even if no setting was changed.
    u32 dirty = DDI_DIRTY_ALL;
    // GR_MODES means that no mode is set. It matches none of the random modes, so the first mode
    // change always counts as one.
    GrMode mode = GR_MODES;
    std::vector<u32> queued;
    std::vector<u32> sent;

    void Flush() {
        sent.insert(sent.end(), queued.begin(), queued.end());
        queued.clear();
    }
    // The apply command joins the end of the queue, so waiting settings arrive before it: fog set
    // outside a frame is sent as FOG, APPLY_PARAMETERS. With no dirty bits nothing is flushed, and
    // queued commands keep waiting.
    void Apply() {
        if (!dirty) return;
        queued.push_back(DDI_CMD_APPLY_PARAMETERS);
        Flush();
        dirty = 0;
    }
    // Parameters are applied only when a sub-frame opens. Further calls in the same sub-frame
    // change nothing, so dirty bits set meanwhile wait for a later Apply.
    void Begin() {
        inFrame = true;
        if (!inSubFrame) Apply();
        inSubFrame = true;
    }
    // Only the sub-frame ends here. inFrame stays set until the end-frame operation clears it.
    void End() {
        Flush();
        inSubFrame = false;
    }
    // The command is queued in both cases, but the dirty bit is set only outside a frame. Within a
    // frame the setting simply travels with the draws around it.
    void ChangeSetting(u32 type, u32 bit) {
        queued.push_back(type);
        if (!inFrame) dirty |= bit;
    }
};

TEST(GrDevices, CommandsFollowFrameRules) {
    FakeDdi ddi;
    HGrDevice device = GrDeviceCreate(GR_INTERFACE_DX9);
    TestRandom random;
    DeviceModel model;
    // Creating the device may already have logged commands, while the model starts with an empty
    // list.
    ddi.log.clear();
    // Returns true when the call was allowed, so callers update the model only then. Within a
    // sub-frame the call must fail a verify and leave the state as it was.
    const auto refusedInSubFrame = [&](const std::function<void()> & call) {
        if (model.inSubFrame) {
            EXPECT_VERIFY(call());
        } else {
            call();
        }
        return !model.inSubFrame;
    };
    for (u32 step = 0; step < 20000; ++step) {
        const u32 operation = random.Below(14);
        switch (operation) {
        case 0:
            GrDeviceClear(device, DDI_CLEAR_COLOR, 0);
            model.Begin();
            model.queued.push_back(DDI_CMD_CLEAR);
            break;
        case 1:
            // Ending a sub-frame that was never begun opens one first, so pending parameters are
            // still applied.
            EXPECT_TRUE(GrDeviceEndSubFrame(device));
            model.Begin();
            model.End();
            break;
        case 2:
            GrDeviceEndFrame(device);
            model.Begin();
            model.queued.push_back(DDI_CMD_PERF_GRAPH_VALUES);
            model.queued.push_back(DDI_CMD_END_FRAME);
            model.End();
            model.inFrame = false;
            break;
        case 3:
            GrDeviceSetFog(device, 0, 0, 1);
            model.ChangeSetting(DDI_CMD_FOG, DDI_DIRTY_FOG);
            break;
        case 4:
            GrDeviceSetViewport(device, {0, 0, 1, 1});
            model.ChangeSetting(DDI_CMD_VIEWPORT, DDI_DIRTY_VIEWPORT);
            break;
        case 5:
            // The pop queues both fog and haze again although neither value changed. Both share
            // one dirty bit.
            GrDevicePushFog(device);
            GrDevicePopFog(device);
            model.ChangeSetting(DDI_CMD_FOG, DDI_DIRTY_FOG);
            model.ChangeSetting(DDI_CMD_HAZE, DDI_DIRTY_FOG);
            break;
        case 6: {
            const auto mode = static_cast<GrMode>(random.Below(GR_MODES));
            GrDeviceSetParam(device, mode, GR_METRIC_GAMMA, step);
            // Only the active mode's gamma matters. The bit is set even within a frame, and no
            // command is queued.
            if (mode == model.mode) model.dirty |= DDI_DIRTY_GAMMA;
            break;
        }
        case 7: {
            const auto mode = static_cast<GrMode>(random.Below(GR_MODES));
            GrDeviceSetMode(device, mode);
            // The exchange stores the new mode and returns the old one, so choosing the same mode
            // twice leaves the dirty bits alone.
            if (mode != std::exchange(model.mode, mode)) model.dirty = DDI_DIRTY_ALL;
            break;
        }
        case 8:
            if (refusedInSubFrame([&] { GrDeviceValidate(device); })) model.Apply();
            break;
        case 9:
            // This flushes without applying parameters, so dirty bits survive it.
            if (refusedInSubFrame([&] { GrDeviceImeCommand(device, GR_IME_ENABLE, 2, 3); })) {
                model.queued.push_back(DDI_CMD_IME);
                model.Flush();
            }
            break;
        case 10:
            if (refusedInSubFrame([&] { GrDeviceGetWindow(device); })) {
                model.Apply();
                model.queued.push_back(DDI_CMD_GET_WINDOW);
                model.Flush();
            }
            break;
        case 11:
            GrDeviceGetMetric(device, GR_METRIC_CX);
            // Within a frame the metric is read without applying, even if parameters are dirty.
            if (!model.inFrame) model.Apply();
            break;
        case 12:
            GrDeviceSetRenderTarget(device, nullptr);
            model.Apply();
            // Apply sends nothing when no bits are dirty, so this flush is needed to get earlier
            // draws out before the target changes.
            model.Flush();
            model.queued.push_back(DDI_CMD_RENDER_TARGET);
            model.Begin();
            model.End();
            break;
        case 13:
            EXPECT_EQ(GrDeviceReset(device), u32{DDI_OK});
            // Waiting commands go out before the reset, which itself bypasses the queue. Dirty
            // bits and frame state are kept.
            model.Flush();
            model.sent.push_back(DDI_CMD_RESET_DEVICE);
            break;
        }
        // The test stops at the first mismatch, because device and model would then disagree in
        // every later step too.
        ASSERT_EQ(ddi.Types(), model.sent) << "operation " << operation << " at " << step;
        ASSERT_EQ(GrIdDeref<GrDevice>(device)->m_dirty, model.dirty) << operation;
        ASSERT_EQ(GrIdDeref<GrDevice>(device)->m_inSubFrame, model.inSubFrame) << operation;
        ddi.log.clear();
        model.sent.clear();
    }
    HandleClose(device);
}

TEST(GrDevices, SettingsReachTheBackEnd) {
    FakeDdi ddi;
    // The stub interface fails, so interface 1 is selected.
    HGrDevice device = GrDeviceCreate(GR_INTERFACE_BEST);
    EXPECT_EQ(GrDeviceGetInterface(nullptr), u32{GR_INTERFACE_DX9});
    EXPECT_EQ(GrDeviceGetMode(nullptr), u32{GR_MODES});
    // This reads the current mode, while GetParam below names its mode and so works before one is
    // set.
    EXPECT_EQ(GrDeviceGetMetric(nullptr, GR_METRIC_SHADER_LEVEL), 0u);  // no mode has been set yet
    EXPECT_EQ(GrDeviceGetParam(nullptr, GR_MODE_HIDDEN, GR_METRIC_SHADER_LEVEL), 3u);

    GrDeviceSetMode(nullptr, GR_MODE_WINDOWED);
    GrDeviceSetParam(nullptr, GR_MODE_WINDOWED, GR_METRIC_CX, 800);
    EXPECT_VERIFY(GrDeviceSetParam(nullptr, GR_MODE_WINDOWED, GR_METRIC_TEXTURE_MAX_CX, 1));
    GrDeviceSetTitle(nullptr, u"Thalv\u00E9nar");
    const u32 id = GrDeviceGetDefaultId();
    EXPECT_STREQ(ddi.callbacks->deviceGetTitle(id), "Thalv\u00E9nar");
    u32 value = 0;
    EXPECT_TRUE(ddi.callbacks->deviceGetMetric(id, GR_METRIC_CX, &value));
    EXPECT_EQ(value, 800u);
    // The height was never set for this mode, so the callback reports failure instead of a value.
    EXPECT_FALSE(ddi.callbacks->deviceGetMetric(id, GR_METRIC_CY, &value));

    // Settings that the back end could not apply are sent again.
    ddi.results[DDI_CMD_APPLY_PARAMETERS] = DDI_NOT_APPLIED;
    EXPECT_FALSE(GrDeviceValidate(nullptr));
    ddi.results.clear();
    ddi.log.clear();
    // The failed attempt left the parameters dirty, so this call sends them once more. The next
    // call finds nothing dirty and succeeds without sending, hence one command in the log.
    EXPECT_TRUE(GrDeviceValidate(nullptr));
    EXPECT_TRUE(GrDeviceValidate(nullptr));
    EXPECT_EQ(ddi.All<DdiCmdApplyParameters>().size(), 1u);

    // A new device copies the settings of the source device.
    HGrDevice copy = GrDeviceCreate(GR_INTERFACE_DX9, 0, device);
    EXPECT_EQ(GrDeviceGetMetric(copy, GR_METRIC_CX), 800u);
    HandleClose(copy);

    // After a reset, the frame is not presented.
    ddi.callbacks->deviceNoteReset(id);
    EXPECT_EQ(GrDeviceGetResetCount(nullptr), 1u);
    // The first end of frame reports the reset and clears the flag, so the second reports 0.
    for (const u32 wasReset : {1u, 0u}) {
        GrDeviceEndFrame(nullptr);
        EXPECT_EQ(ddi.Last<DdiCmdEndFrame>()->wasReset, wasReset);
    }
    HandleClose(device);
    EXPECT_FALSE(GrDeviceIsCreated());

    ddi.results[DDI_CMD_CREATE_DEVICE] = DDI_NO_DEVICE;
    // A failed creation must leave no device behind, so the count is back at zero.
    EXPECT_EQ(GrDeviceCreate(GR_INTERFACE_DX9), nullptr);
    EXPECT_EQ(IGrDeviceGetCount(), 0u);
}

TEST(GrDevices, PopRestoresFog) {
    FakeDdi ddi;
    HGrDevice device = GrDeviceCreate(GR_INTERFACE_DX9);
    GrDeviceSetFog(nullptr, 0xFF112233, 10, 20);
    GrDevicePushFog(nullptr);
    GrDeviceSetFog(nullptr, 0xFF000000, 1, 2);
    GrDeviceSetHaze(nullptr, 5, 6);
    GrDevicePopFog(nullptr);
    // One push allows one pop; with the stack empty, another is refused.
    EXPECT_VERIFY(GrDevicePopFog(nullptr));
    GrDeviceEndSubFrame(nullptr);
    EXPECT_EQ(ddi.Last<DdiCmdFog>()->color, 0xFF112233u);
    EXPECT_EQ(ddi.Last<DdiCmdFog>()->end, 20.0f);
    // Haze was never set before the push, so the pop brings back 0 in place of 6.
    EXPECT_EQ(ddi.Last<DdiCmdHaze>()->end, 0.0f);
    HandleClose(device);
}

// The back end frees an object while a queue is being sent. The command must go into the next queue.
TEST(GrDevices, CommandsDuringFlushGoToTheNextQueue) {
    FakeDdi ddi;
    HGrDevice handle = GrDeviceCreate(GR_INTERFACE_DX9);
    GrDevice * device = GrIdDeref<GrDevice>(handle);
    ddi.log.clear();
    const auto causes = [&](u32 type, GrQueue queue) {
        ddi.onCommand = [=, &ddi](u32, const GrCommand * command) {
            if (command->type != type) return;
            ddi.onCommand = nullptr;
            GrDeviceAllocCommand<DdiCmdIme>(device, queue);
        };
    };
    causes(DDI_CMD_PERF_DISPLAY, GR_QUEUE_RESOURCES);
    GrDeviceAllocCommand<DdiCmdPerfDisplay>(device, GR_QUEUE_RESOURCES);
    EXPECT_TRUE(GrDeviceFlush(device));
    // The command added during sending goes out within the same GrDeviceFlush call, unlike the
    // frame queue below, which needs a second call.
    EXPECT_EQ(ddi.Types(), (std::vector<u32>{DDI_CMD_PERF_DISPLAY, DDI_CMD_IME}));
    causes(DDI_CMD_CLEAR, GR_QUEUE_FRAME);
    GrDeviceAllocCommand<DdiCmdClear>(device);
    GrDeviceFlush(device);
    EXPECT_EQ(ddi.log.size(), 3u);  // sent with the next flush
    GrDeviceFlush(device);
    EXPECT_EQ(ddi.log.size(), 4u);

    // A recursive flush would send the same queue again.
    ddi.onCommand = [=](u32, const GrCommand *) { EXPECT_VERIFY(EXPECT_FALSE(GrDeviceFlush(device))); };
    GrDeviceAllocCommand<DdiCmdClear>(device);
    EXPECT_TRUE(GrDeviceFlush(device));
    // Four commands were logged before, so exactly one clear was added: the refused inner flush
    // neither repeated it nor made the outer one fail.
    EXPECT_EQ(ddi.log.size(), 5u);
    ddi.onCommand = nullptr;
    HandleClose(handle);
}

TEST(GrDevices, RenderTargets) {
    FakeDdi ddi;
    HGrDevice device = GrDeviceCreate(GR_INTERFACE_DX9);
    const HGrTexture texture = FakeTextureCreate();
    const u32 id = GrTextureFromHandle(texture)->Id();
    // Passing false leaves the sub-frame open, which is why the next two calls are refused, even
    // the one with a null texture.
    GrDeviceSetRenderTarget(nullptr, texture, false);
    EXPECT_VERIFY(GrDeviceSetRenderTarget(nullptr, texture, false));  // not allowed within a sub-frame
    EXPECT_VERIFY(GrDeviceSetRenderTarget(nullptr, nullptr, false));
    HandleClose(texture);
    ASSERT_TRUE(GrDeviceGetRenderTarget(nullptr));  // the device owns a reference
    EXPECT_EQ(GrDeviceGetRenderTarget(nullptr)->Id(), id);
    // Without the false argument the call is accepted in an open sub-frame, as in the random test.
    // It also drops the device's reference, the last one to the texture.
    GrDeviceSetRenderTarget(nullptr, nullptr);
    EXPECT_FALSE(GrDeviceGetRenderTarget(nullptr));
    const auto targets = ddi.All<DdiCmdRenderTarget>();
    // The two refused calls sent nothing.
    ASSERT_EQ(targets.size(), 2u);
    EXPECT_EQ(targets[0]->texture, id);
    EXPECT_EQ(targets[1]->texture, DDI_INVALID_ID);
    EXPECT_EQ(IdMgrCountLive(DDI_ID_TEXTURE), 0u);
    HandleClose(device);
}

TEST(GrDevices, CaptureWithoutPixelsIsBlack) {
    FakeDdi ddi;
    HGrDevice device = GrDeviceCreate(GR_INTERFACE_DX9);
    // Without pixels, the capture is black, and nothing is written beyond the image's size.
    std::vector<u8> bits(4 * 3 * 2 + 1, 0xAA);
    ddi.onCommand = [](u32, const GrCommand * command) {
        if (command->type != DDI_CMD_CAPTURE_FRAME) return;
        const auto * capture = static_cast<const DdiCmdCaptureFrame *>(command);
        capture->proc(capture->destBits, capture->destFormat, capture->destDims, nullptr, GR_FORMATS, {}, 0);
    };
    EXPECT_TRUE(GrDeviceCaptureFrame(nullptr, GR_FORMAT_RGB565, {4, 3}, bits.data()));
    EXPECT_EQ(bits[23], 0);
    EXPECT_EQ(bits[24], 0xAA);
    ddi.onCommand = nullptr;
    // With no hook, nobody calls the capture procedure, and the capture reports failure.
    EXPECT_FALSE(GrDeviceCaptureFrame(nullptr, GR_FORMAT_RGB565, {4, 3}, bits.data())) << "by a lost device";
    EXPECT_VERIFY(GrDeviceCaptureFrame(nullptr, GR_FORMAT_DXT1, {4, 4}, bits.data()));
    HandleClose(device);
}

TEST(GrDevices, DebugModes) {
    FakeDdi ddi;
    HGrDevice device = GrDeviceCreate(GR_INTERFACE_DX9);
    struct Case {
        GrDebugMode mode;
        u32 display, flags, color;
    };
    // Only the second case alters the clear: it adds the colour flag and replaces the caller's 7
    // with 0x80. The later cases check that this does not linger.
    static constexpr Case cases[] = {{GR_DEBUG_PERFORMANCE, 1, DDI_CLEAR_DEPTH, 7},
                                     {GR_DEBUG_LIGHTS_CLEARED_1, 0, DDI_CLEAR_DEPTH | DDI_CLEAR_COLOR, 0x80},
                                     {GR_DEBUG_LIGHTS_2, 0, DDI_CLEAR_DEPTH, 7},
                                     {GR_DEBUG_NONE, 0, DDI_CLEAR_DEPTH, 7}};
    for (const Case & each : cases) {
        GrDeviceSetDebugMode(nullptr, each.mode);
        GrDeviceClear(nullptr, DDI_CLEAR_DEPTH, 7);
        // Sends the queued clear, so that the log holds this case's commands.
        GrDeviceEndSubFrame(nullptr);
        EXPECT_EQ(ddi.Last<DdiCmdPerfDisplay>()->enable, each.display);
        EXPECT_EQ(ddi.Last<DdiCmdClear>()->flags, each.flags);
        EXPECT_EQ(ddi.Last<DdiCmdClear>()->color, each.color);
    }
    EXPECT_VERIFY(GrDeviceSetDebugMode(nullptr, GR_DEBUGS));
    HandleClose(device);
}
