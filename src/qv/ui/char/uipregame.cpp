/*
 * Runs the stage with the character models behind the login, the character selection and the kind
 * choice, and switches between these screens. The selection screen announces its slots through
 * notifications; AddCharModel collects their models in slot order, and ShowCharModel hands one of
 * them, or none, to the stage. OpenKindChoice remembers the requested slot, BeginCharCreation puts
 * a new model into it or into an empty one, and EndCharCreation takes that model out again.
 * Equipment and music whose files are not there yet are requested and looked for again by timers.
 * The free functions at the end check the frame before they call the scene.
 */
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

// Larger than any index of m_charModels, so a test such as `slot < m_charModels.size()` rejects it
// without a separate check.
constexpr u32 NO_SLOT = ~0u;

class CPregame final : public UiCtlInstance {
public:
    ~CPregame() noexcept override = default;
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_VIEWPORT; }

    // --- control by the game frame and the character creation
    void BeginCharCreation();
    void EndCharCreation();
    void SetAppearance(u32 appearance);
    // Without a character in creation this does nothing, like SetAppearance.
    void SetItem(u32 item, u32 slot) {
        if (m_newCharModel) m_newCharModel->SetSlotItem(item, slot);
    }
    // Before BeginCharCreation m_newCharSlot is NO_SLOT, so that even `isShown` = true shows no
    // character.
    void ShowCreation(bool isShown) { ShowCharModel(isShown ? m_newCharSlot : NO_SLOT); }
    u32 GetCreationSlot() const { return m_newCharSlot; }
    // Without a new character the range keeps its defaults, 0 and 0, which callers read as "no
    // character".
    UiPregameHeadRange GetHeadRange() const {
        UiPregameHeadRange range;
        if (m_newCharModel)
            m_stage.camera.GetHeadRange(Id(), m_newCharModel->GetHeights(), &range.lower, &range.upper);
        return range;
    }
    UiState GetState() const;
    void SetCamera(UiPregameView view) { m_stage.SetView(view); }
    void SubmitLogin(const char16_t * password) {
        if (Child(UI_PREGAME_LOGIN)) ActFrLoginSubmit(Child(UI_PREGAME_LOGIN), password);
    }
    void OpenCharSelect();
    void ShowScreen(bool isShown);

private:
    enum Timer : u32 {
        TIMER_MUSIC,
        TIMER_FILES,
    };
    static constexpr f32 RETRY_SECONDS = 1;
    // Keeps its own copy of the summary, because AddCharModel has long returned when the timer
    // checks the files again. The model is shared with m_charModels, so equipping it here changes
    // the one on the stage.
    struct PendingCharModel {  // the files of its equipment are being downloaded
        UiCharModelRef charModel;
        CharSummary summary;
    };

    void OnCreate(FrameParam accountName) override;
    void OnDestroy() override;
    void OnEnable(const FrameMsgEnable & msg) override;
    void OnSize(const FrameMsgSize &) override { m_stage.AdjustCamera(); }
    void OnTimer(const FrameMsgTimer & timer) override {
        if (timer.code == TIMER_MUSIC) return PlayMusic();
        EquipLoadedCharModels();
    }
    // Updates the models of all slots, not just the shown one. The array has null entries for the
    // empty slots.
    void OnBeforeRender(const FrameMsgBeforeRender & msg) override {
        m_stage.Update(msg.seconds, static_cast<u32>(m_charModels.size()), m_charModels.data());
    }
    void OnRender(const FrameMsgRender & msg) override { m_stage.Render(msg.seconds); }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnDrag(const FrameMsgMouseDrag & mouse);
    void OnWheel(const FrameMsgMouseWheel & mouse);
    void OnNotify(const FrameNotifyMsg & notify) override;

    // --- screens
    FrameId GetCurrentScreen() const;
    void CreateLoginScreen();
    void ReturnToLogin();
    void CreateCharSelect();
    void ReturnToCharSelect();
    void OpenKindChoice(u32 slot);
    void OnCreateRequested(const UiCharCreateRequested & request) { OpenKindChoice(request.slot); }

    // --- characters
    void AddCharModel(const UiCharSlotListed & listed);
    void OnCharChosen(const UiCharSlotChosen & chosen) { ShowCharModel(chosen.slot); }
    void EquipLoadedCharModels();
    void ShowCharModel(u32 slot);
    void ClearCharModels();
    void PlaceOnStage(UiCharPreviewModel * charModel) const {
        charModel->SetPlacement(m_stage.Focus(), m_stage.Facing());
        charModel->StartAtRandomTime();
    }

    void OnTravelAborted() { FrameBroadcast(PlayEnded{}); }
    void PlayMusic();

    UiPregameStage m_stage;
    std::vector<UiCharModelRef> m_charModels;  // by slot; null: empty slot
    std::vector<PendingCharModel> m_pendingCharModels;
    // Set and reset together with m_newCharSlot: while this is not null, m_newCharSlot is a valid
    // index of m_charModels.
    UiCharModelRef m_newCharModel;  // of the character that is being created; also in m_charModels
    // Must match what the stage holds, since ShowCharModel skips a slot that is already shown.
    u32 m_shownSlot = NO_SLOT;
    u32 m_previousSlot = NO_SLOT;   // shown before the select screen was hidden
    u32 m_requestedSlot = NO_SLOT;  // selected by the player for a new character
    u32 m_newCharSlot = NO_SLOT;    // differs from m_requestedSlot if that is not empty
};

// --- scene --------------------------------------------------------------------------------------------

void CPregame::OnCreate(FrameParam accountName) {
    constexpr u32 OPENING_SOUND = 96693, FADE_MS = 500;
    SndStopAll(FADE_MS);
    SndSetMusic(0);  // a canceled character creation leaves the music of the profession
    FrameSetHideWithUi(Id(), false);
    FrameSetMouseFlags(Id(), FRAME_MOUSE_MIDDLE | FRAME_MOUSE_RIGHT | FRAME_MOUSE_WHEEL);
    ModelSetMaterialMode(true);  // rich materials
    m_stage.Open(Id());
    m_stage.SetView(UI_PREGAME_VIEW_FAR);

    // The handlers have to be in place before the first screen is created at the end of this
    // method, because CreateCharSelect relies on the slots that the selection screen lists.
    Handle<FrameMsgMouseDrag>(&CPregame::OnDrag);
    Handle<FrameMsgMouseWheel>(&CPregame::OnWheel);
    // The handlers without a parameter need the type of the notification spelled out; for the
    // three that take one, it follows from the parameter.
    HandleChild<LogOutRequested>(UI_PREGAME_CHAR_SELECT, &CPregame::ReturnToLogin);
    HandleChild<UiCharSlotsCleared>(UI_PREGAME_CHAR_SELECT, &CPregame::ClearCharModels);
    HandleChild(UI_PREGAME_CHAR_SELECT, &CPregame::AddCharModel);
    HandleChild(UI_PREGAME_CHAR_SELECT, &CPregame::OnCharChosen);
    HandleChild(UI_PREGAME_CHAR_SELECT, &CPregame::OnCreateRequested);
    HandleChild<DlgCancel>(UI_PREGAME_KIND_CHOICE, &CPregame::ReturnToCharSelect);
    Listen<TravelAborted>(&CPregame::OnTravelAborted);
    Listen<LeaveRequested>(&CPregame::ReturnToLogin);
    FrameSubscribe<FrameMsgBeforeRender>(Id());

    FrameCreate(Id(), FRAME_STYLE_NONE, UI_PREGAME_DOWNLOAD_STATUS, DnStatProc, nullptr, u"DnStat");
    FrameSetDepth(Child(UI_PREGAME_DOWNLOAD_STATUS), FRAME_DEPTH_ABOVE);
    FrameSetForm(Id(), u"UiPregame");
    SndPlay(FilePath(OPENING_SOUND), SND_TYPE_EFFECT | SND_FLAG_NO_HANDLE);
    PlayMusic();
    if (accountName)
        CreateLoginScreen();
    else
        CreateCharSelect();
}

// The models go first, so that the stage has let go of the shown one before it closes.
void CPregame::OnDestroy() {
    ClearCharModels();
    m_stage.Close();
    ModelSetMaterialMode(false);  // no rich materials
}

void CPregame::OnEnable(const FrameMsgEnable & msg) {
    for (const FrameId child : FrameGetChildren(Id())) FrameEnable(child, msg.isEnabled);
}

// Downloads the music if necessary, and tries again every second.
void CPregame::PlayMusic() {
    constexpr u32 MUSIC_FILE = 134812;
    if (FileExists(nullptr, MUSIC_FILE)) {
        SndPlay(FilePath(MUSIC_FILE), SND_TYPE_MUSIC | SND_FLAG_NO_HANDLE);
        return;
    }
    // Every retry comes through here again and repeats the request until the file exists. Then no
    // new timer is set.
    DnRequestFiles(1, &MUSIC_FILE, DN_REQUEST_HIGH_PRIORITY);
    FrameSetTimer(Id(), TIMER_MUSIC, RETRY_SECONDS);
}

// --- mouse: the right button rotates the camera, the middle one and the wheel zoom --------------------

void CPregame::OnMouseDown(const FrameMsgMouseDown & mouse) {
    // With the mouse captured, a drag goes on when the pointer leaves the frame. The left button
    // is not used for the camera, and in the store the camera is left alone.
    if (UiGetState() != UI_STATE_STORE && mouse.button != FRAME_BUTTON_LEFT) EventCaptureMouse(mouse.button);
}

// If both buttons are held, the right one wins and there is no zoom. Zooming is relative to the
// height of the frame, so it feels the same at any resolution: a motion of +0.1 heights in y gives
// Zoom(-75).
void CPregame::OnDrag(const FrameMsgMouseDrag & mouse) {
    constexpr f32 DISTANCE_PER_SCREEN_HEIGHT = 750;
    // The `point` of this message is the relative motion.
    if (mouse.buttons & FRAME_MOUSE_RIGHT) return m_stage.camera.Orbit(mouse.point);
    const f32 height = FrameGetGeometry(Id()).size.y;
    // A frame without height would make the quotient infinite or undefined.
    if (mouse.buttons & FRAME_MOUSE_MIDDLE && height > 0)
        m_stage.camera.Zoom(-mouse.point.y / height * DISTANCE_PER_SCREEN_HEIGHT);
}

// A full step of 120 units gives Zoom(-13.75). The division is done in floating point, so finer
// wheels work too: 60 units give -6.875 instead of 0.
void CPregame::OnWheel(const FrameMsgMouseWheel & mouse) {
    constexpr f32 DISTANCE_PER_STEP = 13.75f, WHEEL_UNITS_PER_STEP = 120;
    m_stage.camera.Zoom(-static_cast<f32>(mouse.wheel) / WHEEL_UNITS_PER_STEP * DISTANCE_PER_STEP);
}

// --- screens ------------------------------------------------------------------------------------------

UiState CPregame::GetState() const {
    // The order matters, since several screens can exist at once: the selection screen stays,
    // hidden, below the kind choice, and the login may still be fading out while the selection is
    // already open. The later screen has to be tested first.
    return LiveChild(UI_PREGAME_KIND_CHOICE)   ? UI_STATE_CHAR_CREATE_PREPARE
           : LiveChild(UI_PREGAME_CHAR_SELECT) ? UI_STATE_CHAR_SELECT
           : LiveChild(UI_PREGAME_LOGIN)       ? UI_STATE_LOGIN
                                               : UI_STATE_PREGAME;
}

FrameId CPregame::GetCurrentScreen() const {
    switch (GetState()) {
    case UI_STATE_LOGIN: return Child(UI_PREGAME_LOGIN);
    case UI_STATE_CHAR_SELECT: return Child(UI_PREGAME_CHAR_SELECT);
    case UI_STATE_CHAR_CREATE_PREPARE: return Child(UI_PREGAME_KIND_CHOICE);
    default: return FRAME_NONE;
    }
}

void CPregame::ShowScreen(bool isShown) {
    const FrameId screen = GetCurrentScreen();
    if (!screen) return;
    // The character belongs to the selection screen and has to vanish and return with it. With
    // slot 2 shown, hiding stores 2 in m_previousSlot and then shows none; showing passes 2 again.
    // The slot must be stored first, because ShowCharModel overwrites m_shownSlot.
    if (GetState() == UI_STATE_CHAR_SELECT) {
        if (!isShown) m_previousSlot = m_shownSlot;
        ShowCharModel(isShown ? m_previousSlot : NO_SLOT);
    }
    FrameShow(screen, isShown);
}

void CPregame::CreateLoginScreen() {
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, UI_PREGAME_LOGIN, ActFrLoginProc);
}

// Can start from any screen. The screens above the login go first, then the models they listed,
// and the logout follows once the preferences have been flushed.
void CPregame::ReturnToLogin() {
    DestroyChild(UI_PREGAME_KIND_CHOICE);
    DestroyChild(UI_PREGAME_CHAR_SELECT);
    ClearCharModels();
    PrefFlushNow();
    ChatLogClearAll();
    GcLogout();
    // OpenCharSelect disables the login when it starts the fade, so a disabled one is about to
    // destroy itself and cannot be used again. An enabled one is kept.
    if (const FrameId login = Child(UI_PREGAME_LOGIN); login && !FrameIsEnabled(login))
        DestroyChild(UI_PREGAME_LOGIN);  // it is still fading out after the last login
    if (!Child(UI_PREGAME_LOGIN)) CreateLoginScreen();
    m_stage.SetView(UI_PREGAME_VIEW_FAR);
    FrameBroadcast(LoginScreenEntered{});
}

void CPregame::OpenCharSelect() {
    constexpr f32 FADE_SECONDS = 0.25f;
    const FrameId login = Child(UI_PREGAME_LOGIN);
    // The new selection screen gets the same child code, so an old one has to be gone before.
    DestroyChild(UI_PREGAME_CHAR_SELECT);
    if (login) {
        // Disabled at once, so that it takes no input during the quarter of a second of fading;
        // ReturnToLogin also recognizes the fading login by this.
        FrameEnable(login, false);
        FrameFadeOpacity(login, 1, 0, FADE_SECONDS, FRAME_FADE_DESTROY);
    }
    CreateCharSelect();
}

void CPregame::CreateCharSelect() {
    FrameBroadcast(CharSelectEntered{});
    m_stage.SetView(UI_PREGAME_VIEW_ABOVE_CARDS);
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, UI_PREGAME_CHAR_SELECT, UiCharSelectProc);
    // An account without characters goes straight on to the creation in slot 0, provided that it
    // has chapters of at least one kind. Otherwise the selection stays open, even if it is empty.
    // OpenKindChoice refuses slot 0 unless the screen has listed a slot by now.
    const bool canCreate = MissionCliGetPvmChapters() || MissionCliGetPvpChapters();
    if (canCreate && !UiCharSlotsCountCharacters()) OpenKindChoice(0);
}

// Reuses the hidden selection screen if there is one, and creates it otherwise. The selected slot
// may be empty or outside the list; then no character is shown. The bounds are tested before the
// index is used.
void CPregame::ReturnToCharSelect() {
    const FrameId select = Child(UI_PREGAME_CHAR_SELECT);
    DestroyChild(UI_PREGAME_KIND_CHOICE);
    if (!select) return CreateCharSelect();
    FrameShow(select, true);
    FrameEnable(select, true);
    const u32 slot = UiCharSelectGetSlot(select);
    ShowCharModel(slot < m_charModels.size() && m_charModels[slot] ? slot : NO_SLOT);
    m_stage.SetView(UI_PREGAME_VIEW_ABOVE_CARDS);
}

// The selection screen is only hidden, not destroyed, so that ReturnToCharSelect can bring it back
// with its selection. The requested slot is kept for BeginCharCreation, which comes later and has
// no parameter for it.
void CPregame::OpenKindChoice(u32 slot) {
    if (!VERIFY(slot < m_charModels.size())) return;
    m_requestedSlot = slot;
    FrameEnable(Child(UI_PREGAME_CHAR_SELECT), false);
    FrameShow(Child(UI_PREGAME_CHAR_SELECT), false);
    ShowCharModel(NO_SLOT);
    m_stage.SetView(UI_PREGAME_VIEW_FAR);
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, UI_PREGAME_KIND_CHOICE, UiCharKindProc);
}

// The game frame handles all other notifications.
void CPregame::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.childCode != UI_PREGAME_DOWNLOAD_STATUS) Forward(notify);
}

// --- characters ---------------------------------------------------------------------------------------

void CPregame::ClearCharModels() {
    // Has to come before the list is cleared: the stage would keep the old model, and m_shownSlot
    // would point into a list that no longer has this entry.
    ShowCharModel(NO_SLOT);
    m_charModels.clear();
    m_pendingCharModels.clear();
    m_newCharModel = nullptr;
    m_newCharSlot = m_requestedSlot = NO_SLOT;
}

// Because a slot that is already shown is skipped, replacing the model of the shown slot would
// leave the old one on the stage. Code that changes m_charModels therefore calls this with NO_SLOT
// first.
void CPregame::ShowCharModel(u32 slot) {
    if (slot == m_shownSlot || !VERIFY(slot == NO_SLOT || slot < m_charModels.size())) return;
    m_shownSlot = slot;
    m_stage.SetCharModel(slot == NO_SLOT ? nullptr : m_charModels[slot]);
}

// The files are requested once, when a character is added; the timer's later checks just look.
enum MissingFiles {
    CHECK_ONLY,
    REQUEST_MISSING
};

// Tells whether the equipment can be displayed now. Items with an unknown composite are skipped;
// if none is left, there is nothing to wait for and the answer is true. A request names all files
// of the equipment, including those that exist already.
static bool AreFilesLoaded(const CharSummary & summary, MissingFiles missingFiles) {
    TArray<u32> compositeIds, files;
    for (u32 i = 0; i < summary.itemCount; ++i) {
        CpsCompositeInfo info;
        if (CpsCompositeId(summary.items[i].compositeId, &info))
            compositeIds.Add(summary.items[i].compositeId);
    }
    if (compositeIds.IsEmpty()) return true;
    CpsGetManifestFiles(compositeIds.Count(), compositeIds.Data(), &files);
    if (std::ranges::all_of(files, [](u32 file) { return FileExists(nullptr, file); })) return true;
    if (missingFiles == REQUEST_MISSING)
        DnRequestFiles(files.Count(), files.Data(), DN_REQUEST_HIGH_PRIORITY);
    return false;
}

// Leaves out headgear, which covers the face, unless the summary has isCostumeShown.
static void EquipFromSummary(UiCharPreviewModel * charModel, const CharSummary & summary) {
    // Adds to what the model already wears, so starter items have to be cleared before, as
    // EquipLoadedCharModels does.
    for (u32 i = 0; i < summary.itemCount; ++i) {
        CpsCompositeInfo info;
        if (!CpsCompositeId(summary.items[i].compositeId, &info)) continue;  // unknown item
        const bool isHeadgear = info.kind == COMPOSITE_HEADGEAR || info.kind == COMPOSITE_COSTUME_HEAD;
        if (!isHeadgear || summary.isCostumeShown) charModel->EquipItem(summary.items[i]);
    }
}

void CPregame::AddCharModel(const UiCharSlotListed & listed) {
    constexpr u32 RANDOM_COLOR = ITEM_COLORS;  // EquipStarterItems replaces an invalid colour
    // Empty slots are added too, as null, because the position in this list is the slot number.
    // The selection screen must therefore list its slots in order, starting after ClearCharModels.
    m_charModels.push_back(listed.charModel);
    if (!listed.charModel || !VERIFY(listed.character)) return;
    CharSummary summary;
    if (!CharSummaryRead(listed.character->summaryBytes, listed.character->summary, &summary))
        LogMsgW(
            LOG_ERROR,
            u"Character summary invalid for '%s'.  Please log in with this character to correct the problem.",
            listed.character->name);
    const u32 profession =
        static_cast<u32>(CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, summary.appearance));
    // The chapter of the summary comes first, then that of the profession. If the result is 0 or
    // not below CHAPTERS, chapter 1 is used: a summary with chapter 0 and a profession with
    // chapter 0 give 1.
    const u32 homeChapter = summary.chapter ? summary.chapter : ConstCharGetProfessionChapter(profession);
    const u32 starterChapter = homeChapter && homeChapter < CHAPTERS ? homeChapter : 1;
    UiCharPreviewModel & charModel = *listed.charModel;
    charModel.SetAppearance(summary.appearance);
    PlaceOnStage(&charModel);
    if (AreFilesLoaded(summary, REQUEST_MISSING)) {
        // Both conditions are needed: a character without items that has been on a map was
        // undressed by its player, and stays that way.
        if (!summary.itemCount && !summary.lastMap)
            charModel.EquipStarterItems(starterChapter, RANDOM_COLOR);  // the character was never played
        return EquipFromSummary(&charModel, summary);
    }
    charModel.EquipStarterItems(starterChapter, RANDOM_COLOR);  // until its own equipment has been downloaded
    // One timer serves all waiting models, so only the first one sets it. With three models
    // waiting, a single check goes through all three.
    if (m_pendingCharModels.empty()) FrameSetTimer(Id(), TIMER_FILES, RETRY_SECONDS);
    m_pendingCharModels.push_back({listed.charModel, summary});
}

// The condition passed to erase_if does the work as well: it equips a model whose files have
// arrived and returns true, which removes it from the list. The starter items have to go first. If
// ClearCharModels has emptied the list in the meantime, a late timer finds nothing to do and is
// not set again.
void CPregame::EquipLoadedCharModels() {
    std::erase_if(m_pendingCharModels, [](const PendingCharModel & pending) {
        if (!AreFilesLoaded(pending.summary, CHECK_ONLY)) return false;
        pending.charModel->ClearItems();
        EquipFromSummary(pending.charModel.get(), pending.summary);
        return true;
    });
    if (!m_pendingCharModels.empty()) FrameSetTimer(Id(), TIMER_FILES, RETRY_SECONDS);
}

// --- character creation -------------------------------------------------------------------------------

void CPregame::BeginCharCreation() {
    // Also covers NO_SLOT, when no slot has been requested.
    if (m_requestedSlot >= m_charModels.size()) return;
    // Hidden and disabled rather than destroyed, because EndCharCreation returns to one of them.
    for (const u32 child : {UI_PREGAME_KIND_CHOICE, UI_PREGAME_CHAR_SELECT}) {
        if (!Child(child)) continue;
        FrameEnable(Child(child), false);
        FrameShow(Child(child), false);
    }
    // A repeated call hides the screens again but keeps the model and its appearance.
    if (m_newCharModel) return;
    u32 slot = m_requestedSlot;
    // With the slots {A, empty, B} and slot 0 requested, the new character goes to slot 1. With
    // {A, B} the search ends at 2, the size of the list, and the next line appends an entry for
    // it.
    if (m_charModels[slot])  // not empty: use the first empty slot
        slot = static_cast<u32>(std::ranges::find(m_charModels, nullptr) - m_charModels.begin());
    if (slot == m_charModels.size()) m_charModels.emplace_back();
    m_newCharModel = std::make_shared<UiCharPreviewModel>();
    m_newCharModel->SetAppearance(0);
    m_newCharModel->MakeDefaultPlayer();
    PlaceOnStage(m_newCharModel.get());
    m_newCharSlot = slot;
    m_charModels[slot] = m_newCharModel;
    // The new model is not displayed until ShowCreation is called.
    ShowCharModel(NO_SLOT);
}

void CPregame::EndCharCreation() {
    SndSetMusic(0);  // ends the music of the profession
    // Must precede the next line, which empties the slot that may be on the stage.
    ShowCharModel(NO_SLOT);
    // Releases both references to the model. The entry stays in the list as an empty slot, and
    // m_requestedSlot is kept, so that another BeginCharCreation from the kind choice starts from
    // the same slot.
    if (m_newCharModel) m_charModels[m_newCharSlot] = m_newCharModel = nullptr;
    m_newCharSlot = NO_SLOT;
    if (!Child(UI_PREGAME_KIND_CHOICE)) return ReturnToCharSelect();
    m_stage.SetView(UI_PREGAME_VIEW_FAR);
    FrameShow(Child(UI_PREGAME_KIND_CHOICE), true);
    FrameEnable(Child(UI_PREGAME_KIND_CHOICE), true);
}

void CPregame::SetAppearance(u32 appearance) {
    if (!m_newCharModel) return;
    m_newCharModel->SetAppearance(appearance);
    m_newCharModel->Update(0);  // updates the height for the camera
    const UiPregameView view = m_stage.camera.GetView();
    // In these two views the camera stays where it is when the height changes. The pedestal is
    // scaled in either case.
    if (view != UI_PREGAME_VIEW_MAX_HEIGHT && view != UI_PREGAME_VIEW_UPPER_BODY) m_stage.AdjustCamera();
    m_stage.ScalePedestal();
}

}  // namespace

void UiPregameProc(const FrameMsg & msg) { UiCtlInstanceProc<CPregame>(msg); }

// The type of the default answer determines the return type. A scene that is gone answers like one
// that has nothing to report: UI_STATE_PREGAME, NO_SLOT or an empty head range.
template <class Answer, class Method, class... Args>
static Answer QueryScene(Answer defaultAnswer, FrameId scene, Method method, Args... args) {
    return scene && FrameIsValid(scene) ? CtlCallOr(defaultAnswer, scene, method, args...) : defaultAnswer;
}
template <class Method, class... Args>
static void CallScene(FrameId scene, Method method, Args... args) {
    if (scene && FrameIsValid(scene)) CtlCall(scene, method, args...);
}
void UiPregameSubmitLogin(FrameId scene, const char16_t * password) {
    CallScene(scene, &CPregame::SubmitLogin, password);
}
void UiPregameOpenCharSelect(FrameId scene) { CallScene(scene, &CPregame::OpenCharSelect); }
void UiPregameShowScreen(FrameId scene, bool isShown) { CallScene(scene, &CPregame::ShowScreen, isShown); }
UiState UiPregameGetState(FrameId scene) { return QueryScene(UI_STATE_PREGAME, scene, &CPregame::GetState); }
void UiPregameBeginCreation(FrameId scene) { CallScene(scene, &CPregame::BeginCharCreation); }
void UiPregameEndCreation(FrameId scene) { CallScene(scene, &CPregame::EndCharCreation); }
void UiPregameShowCreation(FrameId scene, bool isShown) {
    CallScene(scene, &CPregame::ShowCreation, isShown);
}
void UiPregameSetCamera(FrameId scene, UiPregameView view) { CallScene(scene, &CPregame::SetCamera, view); }
void UiPregameSetAppearance(FrameId scene, u32 appearance) {
    CallScene(scene, &CPregame::SetAppearance, appearance);
}
void UiPregameSetItem(FrameId scene, u32 item, u32 slot) { CallScene(scene, &CPregame::SetItem, item, slot); }
u32 UiPregameGetCreationSlot(FrameId scene) { return QueryScene(NO_SLOT, scene, &CPregame::GetCreationSlot); }
UiPregameHeadRange UiPregameGetHeadRange(FrameId scene) {
    return QueryScene(UiPregameHeadRange{}, scene, &CPregame::GetHeadRange);
}
