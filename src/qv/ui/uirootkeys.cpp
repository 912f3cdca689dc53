// The keys that open the options and lead out of the game, wherever the player is.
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
        Listen<TravelBegan>(&CRootKeys::CloseAll);
        Listen<QuitRequest>(&CRootKeys::AskToLeave);
        Listen<OptionsOpen>(&CRootKeys::ToggleOptions);
        When<ChildDestroying>(CHILD_OPTIONS, &CRootKeys::GiveFocusBack);
        When<DlgYes>(CHILD_LEAVE, &CRootKeys::LogOut);
        When<DlgNo>(CHILD_LEAVE, &CRootKeys::ChooseCharacter);
    }
    void OnKeyDown(const FrameMsgKeyDown & msg) override {
        switch (msg.key.key) {
        case CONST_KEY_CUSTOMIZE_LAYOUT:
            if (UiGetState() == UI_STATE_GAME) ToggleOptionsAt(DLG_OPTIONS_CUSTOMIZE);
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

    static bool IsWhereOneCanLeave() {
        constexpr UiState NOT_HERE[] = {UI_STATE_ACCOUNT_EDIT, UI_STATE_LOGIN, UI_STATE_LOADING,
                                        UI_STATE_GAME_LEAVING};
        return std::find(std::begin(NOT_HERE), std::end(NOT_HERE), UiGetState()) == std::end(NOT_HERE);
    }
    void CloseAll() {
        Drop(CHILD_LEAVE);
        Drop(CHILD_OPTIONS);
    }

    // Nobody comes back into a mission that he has left, and without him his friends go on.
    static const CodedChar * AskWhether() {
        constexpr TextId TEXT_LEAVE{1145};
        const CodedChar * const text = TextEncode(TEXT_LEAVE);
        if (UiGetState() != UI_STATE_GAME || MissionCliGetMap() != MISSION_MAP_GAME) return text;
        return UiPrependLossWarning(text,
                                    ConstMissionGet(MissionCliGetOwnMapId()).flags & MISSION_NOT_REMEMBERED);
    }

    // In the world he can also go back to his characters.
    void AskToLeave() {
        constexpr TextId TEXT_CHARACTERS{58772};
        if (!IsWhereOneCanLeave()) return;
        const bool isInGame = UiGetState() == UI_STATE_GAME;
        const FrameId box = UiMessageCreate(Id(), CHILD_LEAVE,
                                            DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION |
                                                (isInGame ? DLGMSG_STYLE_CANCEL : 0),
                                            AskWhether());
        if (!isInGame) return;
        DlgMsgSetBtnText(box, DLGMSG_BTN_NO, TextEncode(TEXT_CHARACTERS));
        DlgMsgSetBtnText(box, DLGMSG_BTN_CANCEL, TextEncode(TEXT_NO));
    }
    void LogOut() { Leave(false); }
    void ChooseCharacter() {
        if (UiGetState() == UI_STATE_GAME) Leave(true);
    }
    void Leave(bool toCharSelect) {
        if (!IsWhereOneCanLeave()) return;
        if (toCharSelect) MissionCliResetChapterMasks();
        Drop(CHILD_OPTIONS);
        FrameBroadcast(LeaveRequested{toCharSelect});
    }

    void ToggleOptions() { ToggleOptionsAt(0); }
    void ToggleOptionsAt(u32 styles) {
        const UiState state = UiGetState();
        if (state == UI_STATE_LOADING || state == UI_STATE_NONE) return;
        if (Child(CHILD_OPTIONS)) {
            FrameClose(Child(CHILD_OPTIONS));
            return;
        }
        if (state != UI_STATE_GAME) styles |= DLG_OPTIONS_PREGAME;
        m_focus = FrameGetFocus();
        m_state = state;
        DlgOptionsCreate(Id(), CHILD_OPTIONS, styles);
    }
    void GiveFocusBack() {
        const bool isThere = UiGetState() == m_state && FrameIsValid(m_focus);
        if (isThere && FrameIsDescendant(Child(CHILD_OPTIONS), FrameGetFocus())) FrameSetFocus(m_focus);
    }

    FrameId m_focus = FRAME_NONE;     // who had it before the options,
    UiState m_state = UI_STATE_NONE;  // and where that was
};

}  // namespace

void UiRootKeysProc(const FrameMsg & msg) { UiCtlInstanceProc<CRootKeys>(msg); }
