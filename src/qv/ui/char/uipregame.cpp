#include "qv/ui/char/uipregame.h"
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/rtl/log.h"
#include "engine/sound/sound.h"
#include "net/gamelib/gmterritory.h"
#include "qv/agentview/avkeys.h"
#include "qv/char/chcli.h"
#include "qv/char/chsummary.h"
#include "qv/chat/chat.h"
#include "qv/composite/cps.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/const/constcomposite.h"
#include "qv/const/constmission.h"
#include "qv/download/dn.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/account/account.h"
#include "qv/ui/char/uichkind.h"
#include "qv/ui/char/uichselect.h"
#include "qv/ui/char/uichslots.h"
#include "qv/ui/char/uipgstage.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uidnstat.h"
#include "qv/ui/uievents.h"
#include <algorithm>
#include <utility>
#include <vector>

namespace {

constexpr u32 NONE = ~0u;

class CPregame final : public UiCtlInstance {
public:
    ~CPregame() noexcept override = default;
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_VIEWPORT; }

    // --- what the game frame and the screen of the new character want
    void BeginCreation();
    void EndCreation();
    void SetAppearance(u32 appearance);
    void SetItem(u32 item, u32 slot) {
        if (m_newcomer) m_newcomer->SetPart(item, slot);
    }
    void ShowCreation(bool isShown) { ShowFigure(isShown ? m_newcomerPlace : NONE); }
    u32 CreationSlot() const { return m_newcomerPlace; }
    UiPregameHeadRange Span() const {
        UiPregameHeadRange span;
        if (m_newcomer) m_stage.camera.GetSpan(Id(), m_newcomer->GetHeights(), &span.lower, &span.upper);
        return span;
    }
    UiState State() const;
    void SetCamera(UiPregameView view) { m_stage.SetView(view); }
    void LoginNow(const char16_t * password) {
        if (Child(UI_PREGAME_LOGIN)) ActFrLoginSubmit(Child(UI_PREGAME_LOGIN), password);
    }
    void EndLogin();
    void ShowScreen(bool isShown);

private:
    enum Timer : u32 {
        TIMER_MUSIC,
        TIMER_FILES,
    };
    struct Undressed {  // the files of his things are on their way
        UiCharModelRef figure;
        CharSummary summary;
    };

    void OnCreate(FrameParam accountName) override;
    void OnDestroy() override;
    void OnEnable(const FrameMsgEnable & msg) override;
    void OnSize(const FrameMsgSize &) override { m_stage.Reframe(); }
    void OnTimer(const FrameMsgTimer & timer) override {
        if (timer.code == TIMER_MUSIC) return PlayMusic();
        DressThoseWhoCanBe();
    }
    void OnBeforeRender(const FrameMsgBeforeRender & msg) override {
        m_stage.Update(msg.seconds, static_cast<u32>(m_figures.size()), m_figures.data());
    }
    void OnRender(const FrameMsgRender & msg) override { m_stage.Render(msg.seconds); }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnDrag(const FrameMsgMouseDrag & mouse);
    void OnWheel(const FrameMsgMouseWheel & mouse);
    void OnNotify(const FrameNotifyMsg & notify) override;

    // --- the screens
    FrameId Screen() const;  // that is there now
    void Login();
    void BackToLogin();
    void Select();
    void BackToSelect();
    void ChooseKind(u32 place);
    void OnWanted(const UiCharCreateRequested & wanted) { ChooseKind(wanted.place); }

    // --- the figures
    void AddFigure(const UiCharListed & listed);
    void OnChosen(const UiCharChosen & chosen) { ShowFigure(chosen.place); }
    void DressThoseWhoCanBe();
    void ShowFigure(u32 place);
    void DropFigures();
    void Place(UiCharPreviewModel * figure) const {
        figure->SetPlacement(m_stage.Focus(), m_stage.Facing());
        figure->StartAnywhere();
    }

    // --- what happens elsewhere
    void OnTravelEnded() { FrameBroadcast(PlayEnded{}); }
    void PlayMusic();

    UiPregameStage m_stage;
    std::vector<UiCharModelRef> m_figures;  // one for each place; null: nobody stands there
    std::vector<Undressed> m_undressed;     // of the figures
    UiCharModelRef m_newcomer;              // who is being made; also among the figures
    u32 m_shown = NONE;                     // a place
    u32 m_shownBefore = NONE;               // while the select screen is hidden
    u32 m_createPlace = NONE;
    u32 m_newcomerPlace = NONE;
};

// --- the scene ----------------------------------------------------------------------------------------

void CPregame::OnCreate(FrameParam accountName) {
    constexpr u32 SOUND_OF_ARRIVAL = 96693, FADE_MS = 500;
    SndStopAll(FADE_MS);
    SndSetMusic(0, 0);  // who leaves in the middle of making a character has his profession's
    FrameSetHideWithUi(Id(), false);
    FrameSetMouseFlags(Id(), FRAME_MOUSE_MIDDLE | FRAME_MOUSE_RIGHT | FRAME_MOUSE_WHEEL, FRAME_MOUSE_NONE);
    ModelSetMaterialMode(true);
    m_stage.Open(Id());
    m_stage.SetView(UI_PREGAME_VIEW_FAR);

    Handle<FrameMsgMouseDrag>(&CPregame::OnDrag);
    Handle<FrameMsgMouseWheel>(&CPregame::OnWheel);
    HandleChild<LogOutRequested>(UI_PREGAME_SELECT, &CPregame::BackToLogin);
    HandleChild<UiCharCleared>(UI_PREGAME_SELECT, &CPregame::DropFigures);
    HandleChild(UI_PREGAME_SELECT, &CPregame::AddFigure);
    HandleChild(UI_PREGAME_SELECT, &CPregame::OnChosen);
    HandleChild(UI_PREGAME_SELECT, &CPregame::OnWanted);
    HandleChild<DlgCancel>(UI_PREGAME_KIND, &CPregame::BackToSelect);
    Listen<TravelAborted>(&CPregame::OnTravelEnded);
    Listen<LeaveRequested>(&CPregame::BackToLogin);
    FrameSubscribe<FrameMsgBeforeRender>(Id());

    FrameCreate(Id(), 0, UI_PREGAME_STATUS, DnStatProc, nullptr, u"DnStat");
    FrameSetDepth(Child(UI_PREGAME_STATUS), 1);
    FrameSetForm(Id(), u"UiPregame");
    SndPlay(FilePath(SOUND_OF_ARRIVAL), SND_TYPE_EFFECT | SND_FLAG_NO_HANDLE);
    PlayMusic();
    if (accountName)
        Login();
    else
        Select();
}

void CPregame::OnDestroy() {
    DropFigures();
    m_stage.Close();
    ModelSetMaterialMode(false);
}

void CPregame::OnEnable(const FrameMsgEnable & msg) {
    for (const FrameId child : FrameGetChildren(Id())) FrameEnable(child, msg.isEnabled);
}

// It is downloaded first, and plays as soon as it is there.
void CPregame::PlayMusic() {
    constexpr u32 MUSIC = 134812;
    if (FileExists(nullptr, MUSIC)) {
        SndPlay(FilePath(MUSIC), SND_TYPE_MUSIC | SND_FLAG_NO_HANDLE);
        return;
    }
    DnRequestFiles(1, &MUSIC, DN_REQUEST_HIGH_PRIORITY);
    FrameSetTimer(Id(), TIMER_MUSIC, 1);
}

// --- the mouse: the right button turns the scene, the middle one and the wheel come nearer ------------

void CPregame::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (UiGetState() != UI_STATE_STORE && mouse.button != FRAME_BUTTON_LEFT) EventCaptureMouse(mouse.button);
}

void CPregame::OnDrag(const FrameMsgMouseDrag & mouse) {
    constexpr f32 WHOLE_HEIGHT = 750;  // so far by a drag from edge to edge
    if (mouse.buttons & FRAME_MOUSE_RIGHT) return m_stage.camera.Orbit(mouse.point);
    const f32 height = FrameGetGeometry(Id()).size.y;
    if (mouse.buttons & FRAME_MOUSE_MIDDLE && height > 0)
        m_stage.camera.Zoom(-mouse.point.y / height * WHOLE_HEIGHT);
}

void CPregame::OnWheel(const FrameMsgMouseWheel & mouse) {
    constexpr f32 A_STEP = 13.75f, WHEEL_STEP = 120;
    m_stage.camera.Zoom(-static_cast<f32>(mouse.wheel) / WHEEL_STEP * A_STEP);
}

// --- the screens --------------------------------------------------------------------------------------

UiState CPregame::State() const {
    return LiveChild(UI_PREGAME_KIND)     ? UI_STATE_CHAR_CREATE_PREPARE
           : LiveChild(UI_PREGAME_SELECT) ? UI_STATE_CHAR_SELECT
           : LiveChild(UI_PREGAME_LOGIN)  ? UI_STATE_LOGIN
                                          : UI_STATE_PREGAME;
}

FrameId CPregame::Screen() const {
    switch (State()) {
    case UI_STATE_LOGIN: return Child(UI_PREGAME_LOGIN);
    case UI_STATE_CHAR_SELECT: return Child(UI_PREGAME_SELECT);
    case UI_STATE_CHAR_CREATE_PREPARE: return Child(UI_PREGAME_KIND);
    default: return FRAME_NONE;
    }
}

void CPregame::ShowScreen(bool isShown) {
    const FrameId screen = Screen();
    if (!screen) return;
    if (State() == UI_STATE_CHAR_SELECT) {
        if (!isShown) m_shownBefore = m_shown;
        ShowFigure(isShown ? m_shownBefore : NONE);
    }
    FrameShow(screen, isShown);
}

void CPregame::Login() { FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, UI_PREGAME_LOGIN, ActFrLoginProc); }

void CPregame::BackToLogin() {
    DestroyChild(UI_PREGAME_KIND);
    DestroyChild(UI_PREGAME_SELECT);
    DropFigures();
    PrefFlushNow();
    ChatLogClearAll();
    GcLogout();
    if (const FrameId login = Child(UI_PREGAME_LOGIN); login && !FrameIsEnabled(login))
        DestroyChild(UI_PREGAME_LOGIN);  // he has left it, and it fades out
    if (!Child(UI_PREGAME_LOGIN)) Login();
    m_stage.SetView(UI_PREGAME_VIEW_FAR);
    FrameBroadcast(LoginScreenEntered{});
}

void CPregame::EndLogin() {
    constexpr f32 SECONDS = 0.25f;
    const FrameId login = Child(UI_PREGAME_LOGIN);
    DestroyChild(UI_PREGAME_SELECT);
    if (login) {
        FrameEnable(login, false);
        FrameFadeOpacity(login, 1, 0, SECONDS, FRAME_FADE_DESTROY);
    }
    Select();
}

void CPregame::Select() {
    FrameBroadcast(CharSelectEntered{});
    m_stage.SetView(UI_PREGAME_VIEW_ABOVE_CARDS);
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, UI_PREGAME_SELECT, UiCharSelectProc);
    const bool mayCreate = MissionCliGetPvmChapters() || MissionCliGetPvpChapters();
    if (mayCreate && !UiCharSlotsCountCharacters()) ChooseKind(0);
}

void CPregame::BackToSelect() {
    const FrameId select = Child(UI_PREGAME_SELECT);
    DestroyChild(UI_PREGAME_KIND);
    if (!select) return Select();
    FrameShow(select, true);
    FrameEnable(select, true);
    const u32 place = UiCharSelectGetPlace(select);
    ShowFigure(place < m_figures.size() && m_figures[place] ? place : NONE);
    m_stage.SetView(UI_PREGAME_VIEW_ABOVE_CARDS);
}

void CPregame::ChooseKind(u32 place) {
    if (!VERIFY(place < m_figures.size())) return;
    m_createPlace = place;
    FrameEnable(Child(UI_PREGAME_SELECT), false);
    FrameShow(Child(UI_PREGAME_SELECT), false);
    ShowFigure(NONE);
    m_stage.SetView(UI_PREGAME_VIEW_FAR);
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, UI_PREGAME_KIND, UiCharKindProc);
}

// What is not for the scene, the game frame decides.
void CPregame::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.childCode != UI_PREGAME_STATUS) Forward(notify);
}

// --- the figures --------------------------------------------------------------------------------------

void CPregame::DropFigures() {
    ShowFigure(NONE);
    m_figures.clear();
    m_undressed.clear();
    m_newcomer = nullptr;
    m_newcomerPlace = m_createPlace = NONE;
}

void CPregame::ShowFigure(u32 place) {
    if (place == m_shown || !VERIFY(place == NONE || place < m_figures.size())) return;
    m_shown = place;
    m_stage.SetShown(place == NONE ? nullptr : m_figures[place]);
}

static bool HasFilesOf(const CharSummary & summary, bool asksForThem) {
    TArray<u32> things, files;
    for (u32 i = 0; i < summary.itemCount; ++i) {
        CpsCompositeInfo info;
        if (CpsCompositeId(summary.items[i].compositeId, &info)) things.Add(summary.items[i].compositeId);
    }
    if (things.IsEmpty()) return true;
    CpsGetManifestFiles(things.Count(), things.Data(), &files);
    if (std::ranges::all_of(files, [](u32 file) { return FileExists(nullptr, file); })) return true;
    if (asksForThem) DnRequestFiles(files.Count(), files.Data(), DN_REQUEST_HIGH_PRIORITY);
    return false;
}

// Headgear covers the face by which he is known.
static void Dress(UiCharPreviewModel * figure, const CharSummary & summary) {
    for (u32 i = 0; i < summary.itemCount; ++i) {
        CpsCompositeInfo info;
        if (!CpsCompositeId(summary.items[i].compositeId, &info)) continue;
        const bool isHeadgear = info.kind == COMPOSITE_HEADGEAR || info.kind == COMPOSITE_COSTUME_HEAD;
        if (!isHeadgear || summary.isCostumeShown) figure->EquipItem(summary.items[i]);
    }
}

void CPregame::AddFigure(const UiCharListed & listed) {
    m_figures.push_back(listed.figure);
    if (!listed.figure || !VERIFY(listed.character)) return;
    CharSummary summary;
    if (!CharSummaryRead(listed.character->summaryBytes, listed.character->summary, &summary))
        LogMsgW(
            LOG_ERROR,
            u"Character summary invalid for '%s'.  Please log in with this character to correct the problem.",
            listed.character->name);
    const u32 profession =
        static_cast<u32>(CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, summary.appearance));
    const u32 home = summary.chapter ? summary.chapter : ConstCharGetProfessionChapter(profession);
    const u32 chapter = home && home < CHAPTERS ? home : 1;  // whose newcomers wear what he begins with
    UiCharPreviewModel & figure = *listed.figure;
    figure.SetAppearance(summary.appearance);
    Place(&figure);
    if (HasFilesOf(summary, true)) {
        if (!summary.itemCount && !summary.map)
            figure.EquipStarterItems(chapter, ITEM_COLORS);  // as he was made
        return Dress(&figure, summary);
    }
    figure.EquipStarterItems(chapter, ITEM_COLORS);  // until his own things are there
    if (m_undressed.empty()) FrameSetTimer(Id(), TIMER_FILES, 1);
    m_undressed.push_back({listed.figure, summary});
}

void CPregame::DressThoseWhoCanBe() {
    std::erase_if(m_undressed, [](const Undressed & one) {
        if (!HasFilesOf(one.summary, false)) return false;
        one.figure->ClearItems();
        Dress(one.figure.get(), one.summary);
        return true;
    });
    if (!m_undressed.empty()) FrameSetTimer(Id(), TIMER_FILES, 1);
}

// --- a new character ----------------------------------------------------------------------------------

void CPregame::BeginCreation() {
    if (m_createPlace >= m_figures.size()) return;
    for (const u32 child : {UI_PREGAME_KIND, UI_PREGAME_SELECT}) {
        if (!Child(child)) continue;
        FrameEnable(Child(child), false);
        FrameShow(Child(child), false);
    }
    if (m_newcomer) return;
    u32 place = m_createPlace;
    if (m_figures[place])  // somebody stands there: the first free one
        place = static_cast<u32>(std::ranges::find(m_figures, nullptr) - m_figures.begin());
    if (place == m_figures.size()) m_figures.emplace_back();
    m_newcomer = std::make_shared<UiCharPreviewModel>();
    m_newcomer->SetAppearance(0);
    m_newcomer->MakeDefaultPlayer();
    Place(m_newcomer.get());
    m_newcomerPlace = place;
    m_figures[place] = m_newcomer;
    ShowFigure(NONE);
}

void CPregame::EndCreation() {
    SndSetMusic(0, 0);  // each profession has its own
    ShowFigure(NONE);
    if (m_newcomer) m_figures[m_newcomerPlace] = m_newcomer = nullptr;
    m_newcomerPlace = NONE;
    if (!Child(UI_PREGAME_KIND)) return BackToSelect();
    m_stage.SetView(UI_PREGAME_VIEW_FAR);
    FrameShow(Child(UI_PREGAME_KIND), true);
    FrameEnable(Child(UI_PREGAME_KIND), true);
}

void CPregame::SetAppearance(u32 appearance) {
    if (!m_newcomer) return;
    m_newcomer->SetAppearance(appearance);
    m_newcomer->Update(0);  // so that the camera knows his height
    const UiPregameView view = m_stage.camera.View();
    if (view != UI_PREGAME_VIEW_MAX_HEIGHT && view != UI_PREGAME_VIEW_UPPER_BODY) m_stage.Reframe();
    m_stage.FitPedestal();
}

}  // namespace

void UiPregameProc(const FrameMsg & msg) { UiCtlInstanceProc<CPregame>(msg); }

template <class Answer, class Method, class... Args>
static Answer AskScene(Answer gone, FrameId scene, Method method, Args... args) {
    return scene && FrameIsValid(scene) ? CtlCallOr(gone, scene, method, args...) : gone;
}
template <class Method, class... Args>
static void TellScene(FrameId scene, Method method, Args... args) {
    if (scene && FrameIsValid(scene)) CtlCall(scene, method, args...);
}
void UiPregameLogin(FrameId scene, const char16_t * password) {
    TellScene(scene, &CPregame::LoginNow, password);
}
void UiPregameLoginDone(FrameId scene) { TellScene(scene, &CPregame::EndLogin); }
void UiPregameShowScreen(FrameId scene, bool isShown) { TellScene(scene, &CPregame::ShowScreen, isShown); }
UiState UiPregameGetState(FrameId scene) { return AskScene(UI_STATE_PREGAME, scene, &CPregame::State); }
void UiPregameBeginCreation(FrameId scene) { TellScene(scene, &CPregame::BeginCreation); }
void UiPregameEndCreation(FrameId scene) { TellScene(scene, &CPregame::EndCreation); }
void UiPregameShowCreation(FrameId scene, bool isShown) {
    TellScene(scene, &CPregame::ShowCreation, isShown);
}
void UiPregameSetCamera(FrameId scene, UiPregameView view) { TellScene(scene, &CPregame::SetCamera, view); }
void UiPregameSetAppearance(FrameId scene, u32 appearance) {
    TellScene(scene, &CPregame::SetAppearance, appearance);
}
void UiPregameSetItem(FrameId scene, u32 item, u32 slot) { TellScene(scene, &CPregame::SetItem, item, slot); }
u32 UiPregameGetCreationSlot(FrameId scene) { return AskScene(NONE, scene, &CPregame::CreationSlot); }
UiPregameHeadRange UiPregameGetHeadRange(FrameId scene) {
    return AskScene(UiPregameHeadRange{}, scene, &CPregame::Span);
}
