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

constexpr u32 On(CrStep step) { return 1u << step; }
constexpr u32 ALWAYS = (1u << CR_STEPS) - 1;
constexpr u32 WITH_FIGURE = On(CR_STEP_APPEARANCE) | On(CR_STEP_BODY) | On(CR_STEP_NAME);

class CCharCreate final : public UiRequestWindow {
public:
    static void OnClass(FrameMsgClassQuery &) {}  // keys are the scene's

private:
    enum ChildCode : u32 {
        CHILD_LOOK,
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
        CHILD_REFUSED,
        CHILD_STEPS,
    };
    struct Part {
        UiChild child;
        u32 steps;  // in which it is seen
    };
    static const Part PARTS[];

    void OnCreate(FrameParam createParam) override;
    void OnDestroy() override;
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND)) UiArtDrawBottomBar(Id(), draw.size.x, FRAME_LAYER_BACKGROUND);
    }
    void OnTime(const FrameMsgTime &) override { m_context->Update(); }
    void OnEnable(const FrameMsgEnable &) override { Refresh(); }

    // --- steps
    void ShowStep();
    void Go(i32 by) {
        const i32 step = static_cast<i32>(m_context->Step()) + by;
        UiPlaySound(UI_SOUND_PAGE_CHANGE);
        if (step >= 0 && step < static_cast<i32>(CR_STEPS)) m_context->SetStep(static_cast<CrStep>(step));
    }
    void GoOn() { Go(1); }
    void GoBack() { Go(-1); }
    void OnCancel();
    void Refresh();

    // --- the figure in the scene
    void ShowLook() { UiPregameSetAppearance(m_context->Scene(), m_context->Look()); }
    void ShowItem(const CrItemChanged & changed);
    void ShowFigure();

    // --- the end
    void OnProfession(const ProfessionsChanged & changed) {
        if (changed.agent == CharCliGetCreationAgent()) m_context->OnProfession(changed.primary);
    }
    void OnItem(const ItemChanged & changed) {
        UiIconForgetItem(changed.item);  // in other colours, or another one with its number
        m_context->OnItem(changed.item);
    }
    void Create();
    void Make();
    void OnNotMade(const CreationRefused & refused);
    void OnMade(const CharCreated & made);
    void Play();
    void OnGranted(const FrameMsgAppEvent & answer) override;
    void OnBack() override;
    void OnRetry() override { Play(); }

    std::unique_ptr<CrContext> m_context;
    UiPlayerCharacter m_record = {};
    u32 m_map = 0;
    bool m_wasNear = false;  // the camera
    bool m_isMade = false;
};

constexpr u32 BTN = CTLBTN_STYLE_PLAIN;
const CCharCreate::Part CCharCreate::PARTS[] = {
    {{CHILD_CHAPTER, u"Chapter", CrChapterProc, {}, FRAME_STYLE_FILL_PARENT}, On(CR_STEP_CHAPTER)},
    {{CHILD_PROFESSION, u"Profession", CrProfessionProc, {}, FRAME_STYLE_FILL_PARENT},
     On(CR_STEP_PROFESSION)},
    {{CHILD_SEX, u"Sex", CrSexProc, {}, FRAME_STYLE_FILL_PARENT}, On(CR_STEP_SEX)},
    {{CHILD_LOOK, u"Appearance", CrLookProc, {}, FRAME_STYLE_FILL_PARENT}, On(CR_STEP_APPEARANCE)},
    {{CHILD_HEIGHT, u"BodyScale", CrHeightProc, {}, FRAME_STYLE_FILL_PARENT}, On(CR_STEP_BODY)},
    {{CHILD_COLORS, u"ItemColor", CrColorsProc}, On(CR_STEP_BODY)},
    {{CHILD_NAME, u"Name", CrNameProc}, On(CR_STEP_NAME)},
    {{CHILD_CAMERA_HELP, u"CameraHelp", CrCameraHelpProc}, On(CR_STEP_NAME)},
    {{CHILD_DOWNLOAD, u"Download", CrDownloadProc}, WITH_FIGURE},
    {{CHILD_STEPS, u"State", CrStepsProc, {}, FRAME_STYLE_FILL_PARENT}, ALWAYS},
    {{CHILD_TITLE, u"StateTitle", UiCtlTitleProc, TextId{362}, CTLTEXT_STYLE_CENTRE}, ALWAYS},
    {{CHILD_CANCEL, u"StateCancel", UiCtlBtnProc, TextId{27}, BTN | CTLBTN_STYLE_CANCEL},
     On(CR_STEP_CHAPTER)},
    {{CHILD_BACK, u"StatePrev", UiCtlBtnProc, TextId{27}, BTN | CTLBTN_STYLE_CANCEL},
     ALWAYS & ~On(CR_STEP_CHAPTER)},
    {{CHILD_NEXT, u"StateNext", UiCtlBtnProc, TextId{28}, BTN | CTLBTN_STYLE_DEFAULT_LAST},
     ALWAYS & ~On(CR_STEP_NAME)},
    {{CHILD_CREATE, u"StateCreate", UiCtlBtnProc, TextId{447}, BTN | CTLBTN_STYLE_DEFAULT}, On(CR_STEP_NAME)},
};

void CCharCreate::OnCreate(FrameParam createParam) {
    if (!VERIFY(createParam.Is<CharCreateParam>())) return;
    const auto & param = *createParam.As<CharCreateParam>();
    m_context = std::make_unique<CrContext>(param.scene, param.isPvp);
    FrameIgnoreMouse(Id());                 // the scene below gets them
    GrTextureSetModificationBudget(false);  // he sees each colour at once

    Listen<CrStepChanged>(&CCharCreate::ShowStep);
    Listen<CrReadyChanged>(&CCharCreate::Refresh);
    Listen<CrAppearanceChanged>(&CCharCreate::ShowLook);
    Listen<CrSexChanged>(&CCharCreate::ShowFigure);
    Listen<CrItemChanged>(&CCharCreate::ShowItem);
    Listen<ProfessionsChanged>(&CCharCreate::OnProfession);
    Listen<ItemChanged>(&CCharCreate::OnItem);
    Listen<CharCreated>(&CCharCreate::OnMade);
    Listen<CreationRefused>(&CCharCreate::OnNotMade);
    FrameSubscribe<FrameMsgTime>(Id());
    HandleChild(CHILD_NEXT, &CCharCreate::GoOn);
    HandleChild(CHILD_BACK, &CCharCreate::GoBack);
    HandleChild(CHILD_CANCEL, &CCharCreate::OnCancel);
    HandleChild(CHILD_CREATE, &CCharCreate::Create);
    HandleChild<ErrorRetry>(CHILD_REFUSED, &CCharCreate::Make);
    for (const u32 page : {CHILD_CHAPTER, CHILD_PROFESSION, CHILD_SEX})
        HandleChild<PageDone>(page, &CCharCreate::GoOn);
    m_context->SetStep(CR_STEP_CHAPTER);
}

void CCharCreate::OnDestroy() {
    GrTextureSetModificationBudget(true);
    UiIconClearAll();  // the things of the next game have these numbers again
    CpsReleaseCaches();
}

// --- steps ----------------------------------------------------------------------------------------------------

void CCharCreate::ShowStep() {
    constexpr u32 TITLES[CR_STEPS] = {362, 364, 366, 360, 361, 365};
    constexpr UiPregameView VIEWS[CR_STEPS] = {UI_PREGAME_VIEW_FAR,        UI_PREGAME_VIEW_FAR,
                                               UI_PREGAME_VIEW_FAR,        UI_PREGAME_VIEW_UPPER_BODY,
                                               UI_PREGAME_VIEW_MAX_HEIGHT, UI_PREGAME_VIEW_FULL_BODY};
    const CrStep step = m_context->Step();
    for (const Part & part : PARTS) {
        const UiChild & child = part.child;
        const bool isSeen = (part.steps & On(step)) != 0;
        if (isSeen && !Child(child.code)) {
            const FrameParam param =
                child.text != TEXT_EMPTY ? FrameParam(TextEncode(child.text)) : m_context.get();
            FrameCreate(Id(), child.styles, child.code, child.proc, param, child.name);
            if (child.code >= CHILD_CANCEL) FrameSetDepth(Child(child.code), 2);
        }
        if (Child(child.code)) FrameShow(Child(child.code), isSeen);
    }
    FrameShow(Child(CHILD_TITLE), true);
    CtlTextSetCodedText(Child(CHILD_TITLE), TextEncode(TextId{TITLES[step]}));
    FrameSetForm(Id(), u"CharCreate");

    const bool isNear = step >= CR_STEP_APPEARANCE;
    m_wasNear |= isNear;
    UiPregameSetCamera(m_context->Scene(), isNear || !m_wasNear ? VIEWS[step] : UI_PREGAME_VIEW_FULL_BODY);
    UiPregameShowCreation(m_context->Scene(), isNear);
    ShowFigure();
    Refresh();
}

void CCharCreate::Refresh() {
    const bool isEnabled = FrameIsEnabled(Id());
    for (const u32 child : {CHILD_NEXT, CHILD_BACK, CHILD_CANCEL, CHILD_NAME, CHILD_LOOK, CHILD_COLORS,
                            CHILD_HEIGHT, CHILD_STEPS})
        if (Child(child)) FrameEnable(Child(child), isEnabled);
    if (Child(CHILD_CREATE)) FrameEnable(Child(CHILD_CREATE), isEnabled && m_context->IsReady());
}

void CCharCreate::OnCancel() {
    UiPlaySound(UI_SOUND_PAGE_CHANGE);
    Notify(DlgCancel{});
}

// --- the figure -----------------------------------------------------------------------------------------------

// Weapons and hats are seen on the step that is about clothes: elsewhere they are in the way.
void CCharCreate::ShowItem(const CrItemChanged & changed) {
    if (m_context->IsWaiting(changed.slot)) return;  // until the new colour has come
    const bool isHead = changed.slot == EQUIP_HEAD, isInTheWay = isHead || changed.slot <= EQUIP_OFF_HAND;
    const bool isSeen =
        !isInTheWay || (m_context->Step() == CR_STEP_BODY && (!isHead || m_context->ShowsHead()));
    const u32 item = isSeen ? m_context->Item(changed.slot) : 0;
    UiPregameSetItem(m_context->Scene(), item, changed.slot);
}

void CCharCreate::ShowFigure() {
    ShowLook();
    for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) ShowItem({slot});
}

// --- the end ----------------------------------------------------------------------------------------------------

void CCharCreate::Create() {
    CrNameGet(Child(CHILD_NAME), m_record.name, CHARACTER_NAME_CHARS);
    Make();
}

void CCharCreate::Make() {
    UiPlaySound(UI_SOUND_PAGE_CHANGE);
    if (MissionCliCreateCharacter(m_record.name, m_context->Look())) WaitForGameServer();
}

void CCharCreate::OnNotMade(const CreationRefused & refused) {
    EndWaiting();
    FrameEnable(Id(), true);
    UiErrorShowName(Id(), CHILD_REFUSED, refused.error, m_record.name);
}

void CCharCreate::OnMade(const CharCreated & made) {
    m_context->SetMade();
    m_isMade = true;
    UiCharSlotsAdd(made.name, UiPregameGetCreationSlot(m_context->Scene()));
    if (PrefGetFlag(PREF_FLAG_EMAIL_ADDRESS))  // the next login asks for it
        PrefSetString(PREF_STRING_SECURITY_CHARACTER_NAME, made.name);
    StrCopy(m_record.name, made.name, CHARACTER_NAME_CHARS);
    MemCopy(&m_record.key, made.key, sizeof m_record.key);
    m_record.summaryBytes = std::min(made.summaryBytes, CHARACTER_SUMMARY_BYTES);
    MemCopy(m_record.summary, made.summary, m_record.summaryBytes);
    m_record.friendStatus = 4;  // as he usually is
    m_map = made.map;
    FrameBroadcast(PlayStateChanged{false, 0});
    Play();
}

void CCharCreate::Play() {
    WaitForAnswer(GC_EVENT_PLAY, GC_REQUEST_PLAY);
    GcPlayCharacter(m_record.name);
}

void CCharCreate::OnGranted(const FrameMsgAppEvent &) { Notify(CharCreateFinished{m_record, m_map}); }

// What is asked of the server cannot be taken back: who gives up waiting leaves, and finds his character in the list if
// there is one after all.
void CCharCreate::OnBack() {
    if (m_isMade)
        Notify(CharSelectRequested{});
    else
        Notify(DlgCancel{});
}

}  // namespace

void CharCreateProc(const FrameMsg & msg) { UiCtlInstanceProc<CCharCreate>(msg); }
