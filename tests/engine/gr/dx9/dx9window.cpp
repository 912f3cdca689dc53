// The window and the device keep together, whatever the player does to the window.
#include "dx9fixture.h"

class Dx9Windows : public Dx9Device {
protected:
    // As the core does before a frame: what the player has changed is applied.
    void Apply(u32 dirty = 0) {
        dirty |= std::exchange(core.dirty, 0);
        if (!dirty) return;
        commands.Add<DdiCmdApplyParameters>()->dirty = dirty;
        ASSERT_EQ(core.Execute(&commands), DDI_OK);
    }
    void PressAltEnter() { HostMessageSend(context->devWindow, WM_SYSCHAR, VK_RETURN, KEY_ALT_HELD); }
    void ExpectSameSize(const char * what) {
        const D3DPRESENT_PARAMETERS & device = DeviceRecordGetPresentation();
        const HostRect                client = HostWindowGetClient(context->devWindow);
        ASSERT_EQ(device.Windowed, context->devMode == GR_MODE_WINDOWED) << what;
        if (!device.Windowed) return;  // the picture is scaled to the monitor
        ASSERT_EQ(device.BackBufferWidth, static_cast<u32>(client.Width())) << what;
        ASSERT_EQ(device.BackBufferHeight, static_cast<u32>(client.Height())) << what;
    }
};

TEST_F(Dx9Windows, TheBackBufferFollowsTheWindow) {
    TestRandom random;
    for (u32 round = 0; round < 200 && !HasFailure(); round++) {
        const i32 x = static_cast<i32>(random.Below(300)), y = static_cast<i32>(random.Below(200));
        switch (random.Below(41) / 10) {  // minimising is seldom: the windowing system takes its time
        case 0:
            if (context->devMode != GR_MODE_WINDOWED) break;
            HostWindowMove(context->devWindow, {x, y, x + 100 + static_cast<i32>(random.Below(500)),
                                                y + 100 + static_cast<i32>(random.Below(400))});
            Apply();
            ExpectSameSize("sized by the player");
            break;
        case 1:
            core.metrics[{core.mode, GR_METRIC_CX}] = 64 + random.Below(700);
            core.metrics[{core.mode, GR_METRIC_CY}] = 64 + random.Below(500);
            Apply(DDI_DIRTY_DIMS);
            ExpectSameSize("sized by the settings");
            break;
        case 2:
            PressAltEnter();
            Apply();
            ExpectSameSize("Alt+Enter");
            break;
        case 4:
            HostWindowMinimize(context->devWindow);
            Apply();
            HostWindowRestore(context->devWindow);
            Apply();
            ExpectSameSize("minimised and back");
            break;
        case 3:
            HostMessageSend(context->devWindow, WM_DISPLAYCHANGE, 32, MessagePoint(1024, 768));
            Apply();
            ExpectSameSize("the desktop has changed");
            break;
        }
        commands.Add<DdiCmdEndFrame>();
        ASSERT_EQ(core.Execute(&commands), DDI_OK);
    }
}

// When full screen is refused, the player keeps the window that he had.
TEST_F(Dx9Windows, ARefusedModeIsUndone) {
    core.metrics[{GR_MODE_FULL_SCREEN, GR_METRIC_COLOR_DEPTH}] = 16;
    core.metrics[{GR_MODE_FULL_SCREEN, GR_METRIC_REFRESH_RATE}] = 75;
    DeviceRecordGetAdapter().withoutTarget.push_back(D3DFMT_R5G6B5);
    PressAltEnter();
    EXPECT_EQ(context->devMode, u32{GR_MODE_WINDOWED});
    EXPECT_EQ(core.mode, u32{GR_MODE_WINDOWED});
    EXPECT_FALSE(context->devLost);
    EXPECT_EQ((core.metrics[{GR_MODE_FULL_SCREEN, GR_METRIC_REFRESH_RATE}]), 75u);
    ExpectSameSize("as before");
}

TEST_F(Dx9Windows, TheProgramEndsWithItsLastWindow) {
    HostMessage message;
    while (HostMessageTake(&message)) {
    }
    commands.Add<DdiCmdDestroyWindow>();
    core.Execute(&commands);
    EXPECT_FALSE(context->devWindow);
    u32 quits = 0;
    while (HostMessageTake(&message)) quits += message.message == WM_QUIT;
    EXPECT_EQ(quits, 1u);
    commands.Add<DdiCmdEndFrame>();
    EXPECT_EQ(core.Execute(&commands), DDI_OK) << "frames without a window are nothing";
}

TEST_F(Dx9Windows, PointerArtMayHaveAnySize) {
    const u32 art = core.AddTexture({48, 16}, GR_FORMAT_ARGB8888);  // any size
    core.textures[art].pixel = [](u32 x, u32, u32) { return x << 26 | 0x123456; };
    commands.Add<DdiCmdCursor>()->texture = art;
    EXPECT_EQ(core.Execute(&commands), DDI_OK);
    EXPECT_EQ(core.textures[art].uploads, 1u);
    core.textures[art].dims = {5000, 5000};
    commands.Add<DdiCmdCursor>()->texture = art;
    EXPECT_EQ(core.Execute(&commands), DDI_OK);
    EXPECT_EQ(core.textures[art].uploads, 1u) << "refused";
}
