// screenharness.h - shows one account screen instead of the client's own screens, and records its notifications.
//
//     Player player;
//     ScreenHarness  harness(ActFrLoginProc);
//     player.Click("Create account");
//     EXPECT_TRUE(harness.HasReceived<AccountCreateRequested>());
#pragma once
#include "testlib/player/player.h"

class ScreenHarness {
public:
    static constexpr u32 OWN_SIZE = 0x80000000;  // a dialog with its own size instead of a full screen

    explicit ScreenHarness(FrameProc proc, FrameParam param = nullptr, u32 styles = 0) {
        s_harness = this;
        const FrameId clientFrame = FrameGetRelative(FRAME_ROOT, FRAME_FIRST);
        for (const FrameId child : FrameGetChildren(clientFrame)) FrameDestroyChildren(child);
        frame = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 99, Proc);
        Show(proc, param, styles);
    }
    void Show(FrameProc proc, FrameParam param = nullptr, u32 styles = 0) {  // replaces the current screen
        FrameDestroyChildren(frame);
        Reset();
        screen = FrameCreate(frame, styles & OWN_SIZE ? 0 : FRAME_STYLE_FILL_PARENT | styles, 0, proc, param);
    }

    template <class Notification>
    bool HasReceived() const {  // whether this was the last notification
        return m_lastNotification == &FRAME_MSG_TYPE<Notification>;
    }
    void Reset() { m_lastNotification = nullptr; }

    FrameId frame;
    FrameId screen;

private:
    static void Proc(const FrameMsg & msg) {
        if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
            FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().clientRect, 0xFF34404C,
                                 FRAME_LAYER_BACKGROUND);
        if (msg.id == FrameMsgChildNotify::ID) {
            const FrameNotifyMsg & notify = msg.Data<FrameMsgChildNotify>().notify;
            if (!notify.isFromSystem) s_harness->m_lastNotification = notify.type;
        }
        FrameCallBaseProc(msg);
    }
    static inline ScreenHarness * s_harness;
    const void * m_lastNotification = nullptr;
};
