// stage.h - one screen of the account by itself, in the place of all that the client shows.
//
//     Player player;
//     Stage  stage(ActFrLoginProc);
//     player.Click("Create account");
//     EXPECT_TRUE(stage.Heard<AccountCreateRequested>());
#pragma once
#include "testlib/player/player.h"

class Stage {
public:
    static constexpr u32 OWN_SIZE = 0x80000000;  // a dialog, in place of a whole screen

    explicit Stage(FrameProc proc, FrameParam param = nullptr, u32 styles = 0) {
        s_stage = this;
        const FrameId shown = FrameGetRelative(FRAME_ROOT, FRAME_FIRST);
        for (const FrameId child : FrameGetChildren(shown)) FrameDestroyChildren(child);
        frame = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 99, Proc);
        Show(proc, param, styles);
    }
    void Show(FrameProc proc, FrameParam param = nullptr, u32 styles = 0) {  // in the place of the last one
        FrameDestroyChildren(frame);
        Forget();
        screen = FrameCreate(frame, styles & OWN_SIZE ? 0 : FRAME_STYLE_FILL_PARENT | styles, 0, proc, param);
    }

    template <class N>
    bool Heard() const {  // the screen told this last
        return m_heard == &FRAME_MSG_TYPE<N>;
    }
    void Forget() { m_heard = nullptr; }

    FrameId frame;
    FrameId screen;

private:
    static void Proc(const FrameMsg & msg) {
        if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
            FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().client, 0xFF34404C,
                                 FRAME_LAYER_BACKGROUND);
        if (msg.id == FrameMsgChildNotify::ID) {
            const FrameNotifyMsg & notify = msg.Data<FrameMsgChildNotify>().notify;
            if (!notify.isFromSystem) s_stage->m_heard = notify.type;
        }
        FrameCallBaseProc(msg);
    }
    static inline Stage * s_stage;
    const void * m_heard = nullptr;
};
