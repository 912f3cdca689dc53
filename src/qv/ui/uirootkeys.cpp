// The keys that open the options and the log-out dialog. They work on every screen.
#include "qv/const/constkey.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/dialog/dlgoptions.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uimessage.h"
#include "qv/ui/uiroot.h"
#include <algorithm>

namespace {

constexpr u32 KEYS[] = {CONST_KEY_CUSTOMIZE_LAYOUT, CONST_KEY_OPEN_OPTIONS, CONST_KEY_LOG_OUT};

class CRootKeys : public UiCtlInstance {
public:
    void OnCreate(FrameParam) override {
        for (const u32 key : KEYS) FrameRegisterKey(Id(), key, FRAME_KEY_ANY_MODIFIERS);
        Listen<TravelBegan>(&CRootKeys::CloseDialogs);
        Listen<QuitRequest>(&CRootKeys::AskToLeave);
        Listen<OptionsOpen>(&CRootKeys::ToggleOptions);
        HandleChild<ChildDestroying>(CHILD_OPTIONS, &CRootKeys::RestoreFocus);
        HandleChild<DlgYes>(CHILD_LEAVE, &CRootKeys::LogOut);
        HandleChild<DlgNo>(CHILD_LEAVE, &CRootKeys::LeaveToCharSelect);
    }
    void OnKeyDown(const FrameMsgKeyDown & msg) override {
        switch (msg.key.key) {
        case CONST_KEY_CUSTOMIZE_LAYOUT:
            if (UiGetState() == UI_STATE_GAME) ToggleOptionsDialog(DLG_OPTIONS_CUSTOMIZE);
            return;
        case CONST_KEY_OPEN_OPTIONS: return ToggleOptions();
        case CONST_KEY_LOG_OUT: return AskToLeave();
        }
    }

private:
    enum ChildCode : u32 {
        CHILD_OPTIONS,
        CHILD_LEAVE,
    };

    static bool CanLeave() {
        constexpr UiState LOCKED_STATES[] = {UI_STATE_ACCOUNT_EDIT, UI_STATE_LOGIN, UI_STATE_LOADING,
                                             UI_STATE_GAME_LEAVING};
        return std::ranges::find(LOCKED_STATES, UiGetState()) == std::end(LOCKED_STATES);
    }
    void CloseDialogs() {
        DestroyChild(CHILD_LEAVE);
        DestroyChild(CHILD_OPTIONS);
    }

    // Warns the player before they leave a party or a match that they cannot rejoin.
    static const CodedChar * EncodeLeaveQuestion() {
        constexpr TextId TEXT_LEAVE{1145};
        const CodedChar * const text = TextEncode(TEXT_LEAVE);
        if (UiGetState() != UI_STATE_GAME || MissionCliGetMap() != MISSION_MAP_GAME) return text;
        const bool wouldLeaveParty = ConstMissionGet(MissionCliGetOwnMapId()).flags & MISSION_NOT_REMEMBERED;
        return UiPrependLossWarning(text, wouldLeaveParty);
    }

    // In the world, the dialog also offers to return to the character selection.
    void AskToLeave() {
        constexpr TextId TEXT_CHARACTERS{58772};
        if (!CanLeave()) return;
        const bool isInGame = UiGetState() == UI_STATE_GAME;
        const FrameId box = UiMessageCreate(Id(), CHILD_LEAVE,
                                            DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION |
                                                (isInGame ? DLGMSG_STYLE_CANCEL : 0),
                                            EncodeLeaveQuestion());
        if (!isInGame) return;
        DlgMsgSetBtnText(box, DLGMSG_BTN_NO, TextEncode(TEXT_CHARACTERS));
        DlgMsgSetBtnText(box, DLGMSG_BTN_CANCEL, TextEncode(TEXT_NO));
    }
    void LogOut() { Leave(false); }
    void LeaveToCharSelect() {
        if (UiGetState() == UI_STATE_GAME) Leave(true);
    }
    void Leave(bool toCharSelect) {
        if (!CanLeave()) return;
        if (toCharSelect) MissionCliResetChapterMasks();
        DestroyChild(CHILD_OPTIONS);
        FrameBroadcast(LeaveRequested{toCharSelect});
    }

    void ToggleOptions() { ToggleOptionsDialog(0); }
    void ToggleOptionsDialog(u32 styles) {
        const UiState state = UiGetState();
        if (state == UI_STATE_LOADING || state == UI_STATE_NONE) return;
        if (Child(CHILD_OPTIONS)) {
            FrameClose(Child(CHILD_OPTIONS));
            return;
        }
        if (state != UI_STATE_GAME) styles |= DLG_OPTIONS_PREGAME;
        m_previousFocus = FrameGetFocus();
        m_previousState = state;
        DlgOptionsCreate(Id(), CHILD_OPTIONS, styles);
    }
    void RestoreFocus() {
        const bool canRestore = UiGetState() == m_previousState && FrameIsValid(m_previousFocus);
        if (canRestore && FrameIsDescendant(Child(CHILD_OPTIONS), FrameGetFocus()))
            FrameSetFocus(m_previousFocus);
    }

    // From before the options were opened
    FrameId m_previousFocus = FRAME_NONE;
    UiState m_previousState = UI_STATE_NONE;
};

}  // namespace

void UiRootKeysProc(const FrameMsg & msg) { UiCtlInstanceProc<CRootKeys>(msg); }
