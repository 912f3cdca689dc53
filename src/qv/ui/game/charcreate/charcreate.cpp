#include "qv/ui/game/charcreate/charcreate.h"
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/dlgmsg.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/text/text.h"
#include "qv/char/chcli.h"
#include "qv/composite/cps.h"
#include "qv/const/constuisound.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/msclicreate.h"
#include "qv/net/cli/gc.h"
#include "qv/pref/prapi.h"
#include "qv/ui/char/uichslots.h"
#include "qv/ui/char/uipregame.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/game/charcreate/crpages.h"
#include "qv/ui/shared/uiicon.h"
#include "qv/ui/shared/uirequestwindow.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uierror.h"
#include "qv/ui/uievents.h"
#include <memory>

namespace {

constexpr u32 StepBit(CrStep step) { return 1u << step; }
constexpr u32 ALL_STEP_MASK = (1u << CR_STEPS) - 1;
constexpr u32 CHARACTER_STEP_MASK =
    StepBit(CR_STEP_APPEARANCE) | StepBit(CR_STEP_BODY) | StepBit(CR_STEP_NAME);

class CCharCreate final : public UiRequestWindow {
public:
    static void OnClass(FrameMsgClassQuery &) {}  // Keyboard input belongs to the scene.

private:
    enum ChildCode : u32 {
        CHILD_APPEARANCE,
        CHILD_HEIGHT,
        CHILD_CAMERA_HELP,
        CHILD_CHAPTER,
        CHILD_COLORS = 5,
        CHILD_NAME,
        CHILD_PROFESSION,
        CHILD_SEX,
        CHILD_CANCEL = 10,
        CHILD_CREATE,
        CHILD_NEXT,
        CHILD_BACK,
        CHILD_TITLE,
        CHILD_DOWNLOAD,
        CHILD_ERROR,
        CHILD_STEPS,
    };
    struct StepChild {
        UiChild child;
        u32 stepMask;  // bit flags: steps in which the child is visible
    };
    static const StepChild CHILDREN[];

    void OnCreate(FrameParam createParam) override;
    void OnDestroy() override;
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND)) UiArtDrawBottomBar(Id(), draw.size.x, FRAME_LAYER_BACKGROUND);
    }
    void OnTime(const FrameMsgTime &) override { m_context->SendDueRequest(); }
    void OnEnable(const FrameMsgEnable &) override { RefreshButtons(); }

    // --- steps
    void RefreshStep();
    void ChangeStep(i32 delta) {
        const i32 step = static_cast<i32>(m_context->Step()) + delta;
        UiPlaySound(UI_SOUND_PAGE_CHANGE);
        if (step >= 0 && step < static_cast<i32>(CR_STEPS)) m_context->SetStep(static_cast<CrStep>(step));
    }
    void GoToNextStep() { ChangeStep(1); }
    void GoToPreviousStep() { ChangeStep(-1); }
    void OnCancel();
    void RefreshButtons();

    // --- the character in the scene
    void RefreshAppearance() {
        UiPregameSetAppearance(m_context->Scene(), m_context->GetCurrentAppearance());
    }
    void RefreshItem(const CrItemChanged & changed);
    void RefreshCharacter();

    // --- creation
    void OnProfessionsChanged(const ProfessionsChanged & changed) {
        if (changed.agent == CharCliGetCreationAgent()) m_context->OnProfessionConfirmed(changed.primary);
    }
    void OnItemChanged(const ItemChanged & changed) {
        // The item's appearance has changed, or its id was reused for another item.
        UiIconForgetItem(changed.item);
        m_context->OnItemConfirmed(changed.item);
    }
    void CreateCharacter();
    void SendCreateRequest();
    void OnCreationRefused(const CreationRefused & refused);
    void OnCreated(const CharCreated & created);
    void EnterWorld();
    void OnGranted(const FrameMsgAppEvent & answer) override;
    void OnResume() override;
    void OnRetry() override { EnterWorld(); }

    std::unique_ptr<CrContext> m_context;
    UiPlayerCharacter m_character = {};
    u32 m_map = 0;
    bool m_hasShownCloseUp = false;  // the camera has been close to the character
    bool m_isCreated = false;
};

constexpr u32 BUTTON_STYLES = CTLBTN_STYLE_PLAIN;
const CCharCreate::StepChild CCharCreate::CHILDREN[] = {
    {{CHILD_CHAPTER, u"Chapter", CrChapterProc, {}, FRAME_STYLE_FILL_PARENT}, StepBit(CR_STEP_CHAPTER)},
    {{CHILD_PROFESSION, u"Profession", CrProfessionProc, {}, FRAME_STYLE_FILL_PARENT},
     StepBit(CR_STEP_PROFESSION)},
    {{CHILD_SEX, u"Sex", CrSexProc, {}, FRAME_STYLE_FILL_PARENT}, StepBit(CR_STEP_SEX)},
    {{CHILD_APPEARANCE, u"Appearance", CrAppearanceProc, {}, FRAME_STYLE_FILL_PARENT},
     StepBit(CR_STEP_APPEARANCE)},
    {{CHILD_HEIGHT, u"BodyScale", CrHeightProc, {}, FRAME_STYLE_FILL_PARENT}, StepBit(CR_STEP_BODY)},
    {{CHILD_COLORS, u"ItemColor", CrColorsProc}, StepBit(CR_STEP_BODY)},
    {{CHILD_NAME, u"Name", CrNameProc}, StepBit(CR_STEP_NAME)},
    {{CHILD_CAMERA_HELP, u"CameraHelp", CrCameraHelpProc}, StepBit(CR_STEP_NAME)},
    {{CHILD_DOWNLOAD, u"Download", CrDownloadProc}, CHARACTER_STEP_MASK},
    {{CHILD_STEPS, u"State", CrStepsProc, {}, FRAME_STYLE_FILL_PARENT}, ALL_STEP_MASK},
    {{CHILD_TITLE, u"StateTitle", UiCtlTitleProc, TextId{362}, CTLTEXT_STYLE_CENTRE}, ALL_STEP_MASK},
    {{CHILD_CANCEL, u"StateCancel", UiCtlBtnProc, TextId{27}, BUTTON_STYLES | CTLBTN_STYLE_CANCEL},
     StepBit(CR_STEP_CHAPTER)},
    {{CHILD_BACK, u"StatePrev", UiCtlBtnProc, TextId{27}, BUTTON_STYLES | CTLBTN_STYLE_CANCEL},
     ALL_STEP_MASK & ~StepBit(CR_STEP_CHAPTER)},
    {{CHILD_NEXT, u"StateNext", UiCtlBtnProc, TextId{28}, BUTTON_STYLES | CTLBTN_STYLE_DEFAULT_LAST},
     ALL_STEP_MASK & ~StepBit(CR_STEP_NAME)},
    {{CHILD_CREATE, u"StateCreate", UiCtlBtnProc, TextId{447}, BUTTON_STYLES | CTLBTN_STYLE_DEFAULT},
     StepBit(CR_STEP_NAME)},
};

void CCharCreate::OnCreate(FrameParam createParam) {
    if (!VERIFY(createParam.Is<CharCreateParam>())) return;
    const auto & params = *createParam.As<CharCreateParam>();
    m_context = std::make_unique<CrContext>(params.scene, params.isPvp);
    FrameIgnoreMouse(Id());              // The scene below handles the mouse.
    GrTextureLimitModifications(false);  // Colour changes must be visible immediately.

    Listen<CrStepChanged>(&CCharCreate::RefreshStep);
    Listen<CrReadyChanged>(&CCharCreate::RefreshButtons);
    Listen<CrAppearanceChanged>(&CCharCreate::RefreshAppearance);
    Listen<CrSexChanged>(&CCharCreate::RefreshCharacter);
    Listen<CrItemChanged>(&CCharCreate::RefreshItem);
    Listen<ProfessionsChanged>(&CCharCreate::OnProfessionsChanged);
    Listen<ItemChanged>(&CCharCreate::OnItemChanged);
    Listen<CharCreated>(&CCharCreate::OnCreated);
    Listen<CreationRefused>(&CCharCreate::OnCreationRefused);
    FrameSubscribe<FrameMsgTime>(Id());
    HandleChild(CHILD_NEXT, &CCharCreate::GoToNextStep);
    HandleChild(CHILD_BACK, &CCharCreate::GoToPreviousStep);
    HandleChild(CHILD_CANCEL, &CCharCreate::OnCancel);
    HandleChild(CHILD_CREATE, &CCharCreate::CreateCharacter);
    HandleChild<ErrorRetry>(CHILD_ERROR, &CCharCreate::SendCreateRequest);
    for (const u32 page : {CHILD_CHAPTER, CHILD_PROFESSION, CHILD_SEX})
        HandleChild<PageDone>(page, &CCharCreate::GoToNextStep);
    m_context->SetStep(CR_STEP_CHAPTER);
}

void CCharCreate::OnDestroy() {
    GrTextureLimitModifications(true);
    UiIconClearAll();  // The next session reuses item ids.
    CpsReleaseCaches();
}

// --- steps ----------------------------------------------------------------------------------------------------

void CCharCreate::RefreshStep() {
    constexpr u32 TITLE_TEXTS[CR_STEPS] = {362, 364, 366, 360, 361, 365};
    constexpr UiPregameView CAMERA_VIEWS[CR_STEPS] = {UI_PREGAME_VIEW_FAR,        UI_PREGAME_VIEW_FAR,
                                                      UI_PREGAME_VIEW_FAR,        UI_PREGAME_VIEW_UPPER_BODY,
                                                      UI_PREGAME_VIEW_MAX_HEIGHT, UI_PREGAME_VIEW_FULL_BODY};
    const CrStep step = m_context->Step();
    for (const StepChild & stepChild : CHILDREN) {
        const UiChild & child = stepChild.child;
        const bool isVisible = (stepChild.stepMask & StepBit(step)) != 0;
        if (isVisible && !Child(child.code)) {
            const FrameParam childParam =
                child.text != TEXT_EMPTY ? FrameParam(TextEncode(child.text)) : m_context.get();
            FrameCreate(Id(), child.styles, child.code, child.proc, childParam, child.name);
            if (child.code >= CHILD_CANCEL) FrameSetDepth(Child(child.code), 2);
        }
        if (Child(child.code)) FrameShow(Child(child.code), isVisible);
    }
    FrameShow(Child(CHILD_TITLE), true);
    CtlTextSetCodedText(Child(CHILD_TITLE), TextEncode(TextId{TITLE_TEXTS[step]}));
    FrameSetForm(Id(), u"CharCreate");

    const bool isCloseUp = step >= CR_STEP_APPEARANCE;
    m_hasShownCloseUp |= isCloseUp;
    UiPregameSetCamera(m_context->Scene(),
                       isCloseUp || !m_hasShownCloseUp ? CAMERA_VIEWS[step] : UI_PREGAME_VIEW_FULL_BODY);
    UiPregameShowCreation(m_context->Scene(), isCloseUp);
    RefreshCharacter();
    RefreshButtons();
}

void CCharCreate::RefreshButtons() {
    const bool isEnabled = FrameIsEnabled(Id());
    for (const u32 child : {CHILD_NEXT, CHILD_BACK, CHILD_CANCEL, CHILD_NAME, CHILD_APPEARANCE, CHILD_COLORS,
                            CHILD_HEIGHT, CHILD_STEPS})
        if (Child(child)) FrameEnable(Child(child), isEnabled);
    if (Child(CHILD_CREATE)) FrameEnable(Child(CHILD_CREATE), isEnabled && m_context->IsReady());
}

void CCharCreate::OnCancel() {
    UiPlaySound(UI_SOUND_PAGE_CHANGE);
    Notify(DlgCancel{});
}

// --- the character in the scene

void CCharCreate::RefreshItem(const CrItemChanged & changed) {
    if (m_context->IsColorPending(changed.slot))
        return;  // keeps the old colour until the server has answered
    // Weapons and headgear are only shown in the step for the clothes' colours.
    const bool isHeadgear = changed.slot == EQUIP_HEAD,
               isOptional = isHeadgear || changed.slot <= EQUIP_OFF_HAND;
    const bool isVisible =
        !isOptional || (m_context->Step() == CR_STEP_BODY && (!isHeadgear || m_context->ShowsHeadgear()));
    const u32 item = isVisible ? m_context->GetEquippedItem(changed.slot) : 0;
    UiPregameSetItem(m_context->Scene(), item, changed.slot);
}

void CCharCreate::RefreshCharacter() {
    RefreshAppearance();
    for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) RefreshItem({slot});
}

// --- creation

void CCharCreate::CreateCharacter() {
    CrNameGet(Child(CHILD_NAME), m_character.name, CHARACTER_NAME_CHARS);
    SendCreateRequest();
}

void CCharCreate::SendCreateRequest() {
    UiPlaySound(UI_SOUND_PAGE_CHANGE);
    if (MissionCliCreateCharacter(m_character.name, m_context->GetCurrentAppearance())) WaitForGameServer();
}

void CCharCreate::OnCreationRefused(const CreationRefused & refused) {
    EndWaiting();
    FrameEnable(Id(), true);
    UiErrorShowName(Id(), CHILD_ERROR, refused.error, m_character.name);
}

void CCharCreate::OnCreated(const CharCreated & created) {
    m_context->MarkAsCreated();
    m_isCreated = true;
    UiCharSlotsAdd(created.name, UiPregameGetCreationSlot(m_context->Scene()));
    if (PrefGetFlag(PREF_FLAG_EMAIL_ADDRESS))  // The security question of the next login needs the name.
        PrefSetString(PREF_STRING_SECURITY_CHARACTER_NAME, created.name);
    StrCopy(m_character.name, created.name, CHARACTER_NAME_CHARS);
    MemCopy(&m_character.key, created.key, sizeof m_character.key);
    m_character.summaryBytes = std::min(created.summaryBytes, CHARACTER_SUMMARY_BYTES);
    MemCopy(m_character.summary, created.summary, m_character.summaryBytes);
    m_character.friendStatus = FRIEND_STATUS_UNSET;
    m_map = created.map;
    FrameBroadcast(PlayStateChanged{.isPlaying = false});
    EnterWorld();
}

void CCharCreate::EnterWorld() {
    WaitForAnswer(GC_EVENT_PLAY, GC_REQUEST_PLAY);
    GcPlayCharacter(m_character.name);
}

void CCharCreate::OnGranted(const FrameMsgAppEvent &) { Notify(CharCreateFinished{m_character, m_map}); }

// The player has stopped waiting for the server. The request cannot be withdrawn: a character that was created after
// all appears in the character selection.
void CCharCreate::OnResume() {
    if (m_isCreated)
        Notify(CharSelectRequested{});
    else
        Notify(DlgCancel{});
}

}  // namespace

void CharCreateProc(const FrameMsg & msg) { UiCtlInstanceProc<CCharCreate>(msg); }
