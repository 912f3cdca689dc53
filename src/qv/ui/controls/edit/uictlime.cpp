/*
 * Gives the engine's input method windows the game's look by extending their frame procedures.
 * Each procedure answers the class query with the procedure it builds on, handles the few messages
 * whose result must differ, and hands the rest on. The candidate window's procedure also fills in
 * a set of procedures for the parts of that window, which is how the static ones above it come
 * into use.
 */
#include "qv/ui/controls/edit/uictlime.h"
#include "engine/controls/ctltext.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/controls/uictltext.h"

// --- parts of the candidate window

static void HandlePageBtnMsg(const FrameMsg & msg, const char16_t * caption) {
    // The class query and the insets are answered here in full and return; the created message is
    // only extended, so it breaks out to the base procedure.
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = UiCtlFlatBtnProc; return;
    case FrameMsgCreated::ID: CtlBtnSetText(msg.frame, caption); break;
    case FrameMsgInsets::ID:
        // Both sets of insets add up to 8 per axis (6 + 2 and 4 + 4). A pushed button therefore
        // moves its caption by 2 to the right and down without changing the space for it.
        msg.Data<FrameMsgInsets>().insets = CtlBtnIsPushed(msg.frame)
                                                ? FrameInsets{.left = 6, .bottom = 2, .right = 2, .top = 6}
                                                : FrameInsets{4, 4, 4, 4};
        return;
    }
    FrameCallBaseProc(msg);
}
static void NextBtnProc(const FrameMsg & msg) { HandlePageBtnMsg(msg, u">"); }
static void BackBtnProc(const FrameMsg & msg) { HandlePageBtnMsg(msg, u"<"); }

static void CandidateEntryProc(const FrameMsg & msg) {
    // The class query makes selectable text the base, so the engine's entry procedure has to be
    // called directly for everything else.
    if (msg.id == FrameMsgClassQuery::ID)
        msg.Data<FrameMsgClassQuery>().baseProc = UiCtlTextSelectableProc;
    else
        CtlImeCandEntryProc(msg);
}

static void PageNumberProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID) {
        msg.Data<FrameMsgClassQuery>().baseProc = CtlTextProc;
        return;
    }
    // Not a return: the base still has to see the created message.
    if (msg.id == FrameMsgCreated::ID) CtlTextSetTextFlags(msg.frame, GR_FONT_SHADOW | GR_FONT_BOLD);
    FrameCallBaseProc(msg);
}

// --- the windows: a panel replaces the engine's background

void UiCtlImeCandProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlImeCandProc; return;
    case FrameMsgCreate::ID: FrameSubclass(msg.frame, UiCtlPanelSkinProc, UI_PANEL_INPUT); return;
    case FrameMsgDraw::ID: return;
    }
    if (auto * parts = msg.As<CtlImeCandMsgParts>()) {
        *parts = {.next = NextBtnProc,
                  .back = BackBtnProc,
                  .entry = CandidateEntryProc,
                  .scroll = UiCtlScrollProc,
                  .page = PageNumberProc};
        // Has to follow the assignment above, which resets each field that it doesn't name.
        parts->scrollGap = 3;
        return;
    }
    FrameCallBaseProc(msg);
}

void UiCtlImeReadingProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlImeReadingProc; return;
    case FrameMsgCreate::ID: FrameSubclass(msg.frame, UiCtlPanelSkinProc, UI_PANEL_INPUT); return;
    case FrameMsgContentRequest::ID:
        // Only the background is dropped; requests for other parts go on to the base procedure.
        if (msg.Data<FrameMsgContentRequest>().part == CTL_IME_READING_PART_BACKGROUND) return;
        break;
    }
    FrameCallBaseProc(msg);
}
