/*
 * Shows the time in a text child that fills the frame. UpdateClock does all the work: it runs on
 * creation, on each timer message and when the clock preference changes, and it reads the mode
 * afresh every time. So no state is kept between updates, and a change of mode takes effect at
 * once instead of at the next tick.
 */
#include "qv/ui/uiclock.h"
#include "base/rtl/time.h"
#include "engine/controls/ctltext.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/const/consttext.h"
#include "qv/const/consttime.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlinstance.h"

namespace {

class CClock : public UiCtlInstance {
public:
    void OnCreate(FrameParam) override {
        constexpr u32 STYLES =
            FRAME_STYLE_FILL_PARENT | CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE | CTLTEXT_STYLE_SINGLE_LINE;
        const FrameId text = FrameCreate(Id(), STYLES, CHILD_TEXT, CtlTextProc);
        FrameSetTextStyle(text, CONST_STYLE_CINEMATIC);
        CtlTextSetTextFlags(text, GR_FONT_OUTLINE);
        FrameIgnoreMouse(Id());
        Listen<PrefMsgValue>(&CClock::OnPref);
        UpdateClock();
    }
    void OnTimer(const FrameMsgTimer &) override { UpdateClock(); }

private:
    static constexpr u32 CHILD_TEXT = 0, TIMER_UPDATE = 0;

    void OnPref(const PrefMsgValue & change) {
        if (change.pref == PREF_VALUE_CLOCK_MODE) UpdateClock();
    }
    void UpdateClock() {
        enum Mode : u32 {
            HIDDEN,
            LOCAL,
            SERVER,
        };
        constexpr f32 UPDATE_SECONDS = 1;
        const u32 mode = PrefGetValue(PREF_VALUE_CLOCK_MODE);
        const u32 formatFlags = OsGetTimeFormatFlags();
        // Set before the return for HIDDEN, so the updates go on in that mode too.
        FrameSetTimer(Id(), TIMER_UPDATE, UPDATE_SECONDS);
        FrameShow(Child(CHILD_TEXT), mode != HIDDEN);
        if (mode == HIDDEN) return;
        // Only the server's time carries CONST_TIME_ALREADY_LOCAL; the machine's real time goes in
        // without it, so the two calls cannot share their flags.
        CtlTextSetCodedText(Child(CHILD_TEXT),
                            mode == SERVER ? ConstTimeFormatClock(MissionCliGetServerTime(),
                                                                  formatFlags | CONST_TIME_ALREADY_LOCAL)
                                           : ConstTimeFormatClock(TimeGetRealTime(), formatFlags));
    }
};

}  // namespace

void StClockProc(const FrameMsg & msg) { UiCtlInstanceProc<CClock>(msg); }
