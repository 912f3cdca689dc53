#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/comm/comm.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/const/consttime.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlhideui.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmgrouplist.h"
#include "qv/ui/game/observe/obpicker.h"
#include "qv/ui/game/observe/observe.h"
#include <algorithm>
#include <utility>
#include <vector>

namespace {

// --- groups

constexpr u32 GROUP_EVENT = 0, GROUP_OPEN = 10, GROUP_OTHER_EVENT = 12, GROUP_UNKNOWN = 13;
constexpr u32 REMEMBERED_GROUPS = 9;  // Lower groups remember whether they are open; others start open.

u32 GetListGroup(const ObserveGame & game) {
    constexpr u32 SPECIAL_EVENTS = 24, GROUPS_BY_TYPE[] = {GROUP_EVENT, 7, 3, 4, 5, 8, 9, 6, 2, 1};
    if (game.type >= ArrayLength(GROUPS_BY_TYPE)) return GROUP_UNKNOWN;
    if (game.type || game.event - 1 < SPECIAL_EVENTS) return GROUPS_BY_TYPE[game.type];
    return game.event ? GROUP_OTHER_EVENT : GROUP_OPEN;
}
const CodedChar * FormatGroupName(const ObserveGame & game) {
    constexpr TextId TEXT_UNNAMED_EVENT{2670}, TEXT_OTHER_MATCHES{26901};
    const u32 group = GetListGroup(game);
    if (group == GROUP_UNKNOWN) return TextEncode(TEXT_OTHER_MATCHES);
    if (group != GROUP_OPEN && group != GROUP_OTHER_EVENT)
        return TextEncode(ConstMissionGetCategoryName(game.type));
    const TextId text = ConstObserveGetEventText(game.event);
    return text != TEXT_NONE ? TextEncode(text) : TextEncode(TEXT_UNNAMED_EVENT, {{TEXT_NUM1, game.event}});
}
bool IsGroupAfter(FrameId a, FrameId b) { return FrameGetChildId(a) > FrameGetChildId(b); }
bool IsGameAfter(FrameId a, FrameId b) {  // latest matches first
    const ObserveGame * const gameA = MissionCliObserveFind(FrameGetChildId(a));
    const ObserveGame * const gameB = MissionCliObserveFind(FrameGetChildId(b));
    return gameA && gameB && gameA->elapsedMinutes > gameB->elapsedMinutes;
}

ObPicker s_picker;  // kept until the end of the session

// --- window

class CObSelect final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_INTRODUCTION,
        CHILD_LIST,
        CHILD_EMPTY_NOTE,
        CHILD_CLOSE,
        CHILD_WATCH,
        CHILD_AUTO_WATCH,
        CHILD_COUNTDOWN,
        CHILD_CARD,
    };
    enum Timer : u32 {
        TIMER_LIST,
        TIMER_COUNTDOWN,
    };

    void OnCreate(FrameParam) override;
    void RequestList() {
        constexpr f32 REFRESH_SECONDS = 15;
        FrameSetTimer(Id(), TIMER_LIST, REFRESH_SECONDS);
        MissionCliObserveRequestList();
    }
    void RefreshList();
    void RefreshPicker();

    void OnSelected(const ListSelected & selected) { SelectGame(selected.item); }
    void SelectGame(u32 gameKey) {
        m_selectedGame = gameKey;
        ObCardSetGame(Child(CHILD_CARD), gameKey);
        FrameEnable(Child(CHILD_WATCH), gameKey && !m_isRequestPending);
    }
    void OnGroupOpened(const ListGroupOpened & opened) {
        if (opened.group < REMEMBERED_GROUPS)
            PrefSetFlag(PrefFlagNth(PREF_FLAG_OBSERVE_CLOSED0, opened.group), !opened.isOpen);
        RefreshPicker();
    }
    void ClickWatch() {
        if (FrameIsEnabled(Child(CHILD_WATCH))) CtlBtnClick(Child(CHILD_WATCH));
    }
    void WatchSelectedGame() {
        if (!m_selectedGame || m_isRequestPending) return;
        m_isRequestPending = true;
        FrameEnable(Child(CHILD_WATCH), false);
        MissionCliObserveGame(m_selectedGame);
    }
    void OnWatchAnswered(const ObserveAnswered & answer) {
        constexpr TextId TEXT_MATCH_ENDED{1302};
        if (answer.error) CommPostCodedText(CHAT_ERROR, TextEncode(TEXT_MATCH_ENDED));
        m_isRequestPending = false;
        SelectGame(m_selectedGame);
        if (PrefGetFlag(PREF_FLAG_OBSERVE_AUTO))
            SetAutoWatch(true);  // the next match, if this one was refused
    }

    // --- automatic mode: watches one match after another
    void SetCountdown(u32 seconds) {
        constexpr TextId TEXT_NEXT_MATCH{50511};
        constexpr f32 STEP_SECONDS = 1;
        m_secondsLeft = seconds;
        CtlTextSetCodedText(Child(CHILD_COUNTDOWN), TextConcat(TextAppend(TextEncode(TEXT_NEXT_MATCH),
                                                                          TEXT_PLAIN, {{TEXT_STR1, u" "}}),
                                                               ConstTimeFormatDuration(seconds)));
        FrameSetTimer(Id(), TIMER_COUNTDOWN, STEP_SECONDS);
    }
    void SetAutoWatch(bool isEnabled) {
        constexpr u32 COUNTDOWN_SECONDS = 15;
        PrefSetFlag(PREF_FLAG_OBSERVE_AUTO, isEnabled);
        FrameShow(Child(CHILD_COUNTDOWN), isEnabled);
        FrameInvalidateLayout(Id());
        isEnabled ? SetCountdown(COUNTDOWN_SECONDS) : FrameKillTimer(Id(), TIMER_COUNTDOWN);
    }
    void OnAutoChecked(const BtnChecked & checked) { SetAutoWatch(checked.isChecked); }
    void WatchNextGame() {
        const u32 gameKey = s_picker.PickNext();
        if (!MissionCliObserveFind(gameKey)) return SetAutoWatch(true);  // restarts the countdown
        GmGroupListSelect(Child(CHILD_LIST), gameKey);
        SelectGame(gameKey);
        WatchSelectedGame();
    }
    void OnTimer(const FrameMsgTimer & timer) override {
        if (timer.code == TIMER_LIST) return RequestList();
        m_secondsLeft > 1 ? SetCountdown(m_secondsLeft - 1) : WatchNextGame();
    }

    void OnSize(const FrameMsgSize & msg) override;

    u32 m_selectedGame = 0;
    u32 m_secondsLeft = 0;
    bool m_isRequestPending = false;
};

// --- options while watching

class CObOptions final : public GmDockPanel {
    enum ChildCode : u32 {
        CHILD_DIRECTOR,
        CHILD_HIDE_UI,
    };

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_DIRECTOR{828};
        FrameCreate(Id(), CTLBTN_STYLE_TOGGLE, CHILD_DIRECTOR, UiCtlBtnProc, TextEncode(TEXT_DIRECTOR));
        FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_HIDE_UI, UiCtlHideUiProc);
        CtlBtnSetChecked(Child(CHILD_DIRECTOR),
                         CamGetMode(CAM_MODE_DIRECTOR) && PrefGetFlag(PREF_FLAG_OBSERVE_DIRECTOR));
        UiCtlHideUiSetActive(Child(CHILD_HIDE_UI), PrefGetFlag(PREF_FLAG_OBSERVE_HIDES_UI));
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        const auto * checked = notify.As<BtnChecked>();
        if (!checked) return;
        const bool isEnabled = checked->isChecked;
        if (notify.childCode == CHILD_HIDE_UI) return PrefSetFlag(PREF_FLAG_OBSERVE_HIDES_UI, isEnabled);
        CharCliSetObserveFollow(isEnabled);
        CamSetMode(CAM_MODE_DIRECTOR, isEnabled);
        PrefSetFlag(PREF_FLAG_OBSERVE_DIRECTOR, isEnabled);
    }
    void OnLayout(GmDockLayout & layout) override {
        for (const u32 child : {CHILD_DIRECTOR, CHILD_HIDE_UI}) layout.Add(Child(child), GM_DOCK_TOP_LEFT);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 WIDTH = 130;
        GmDockPanel::OnMeasure(msg);
        msg.size.x = std::max(msg.size.x, WIDTH);
    }
};

}  // namespace

void CObSelect::OnCreate(FrameParam) {
    constexpr UiChild CHILDREN[] = {
        // child, name in the form, proc, text, styles
        {CHILD_INTRODUCTION, u"TxtHead", CtlTextMlProc, TextId{831}},
        {CHILD_AUTO_WATCH, u"ChkAuto", UiCtlBtnProc, TextId{50512}, CTLBTN_STYLE_TOGGLE},
        {CHILD_COUNTDOWN, u"TxtNext", CtlTextProc, TEXT_EMPTY, FRAME_STYLE_HIDDEN | CTLTEXT_STYLE_CENTRE},
        {CHILD_EMPTY_NOTE, u"TxtEmpty", CtlTextMlProc, TextId{832}},
        {CHILD_CARD, u"Card", ObCardProc},
        {CHILD_CLOSE, u"BtnClose", UiCtlBtnProc, TextId{40}, CTLBTN_STYLE_PLAIN},
        {CHILD_WATCH, u"BtnWatch", UiCtlBtnProc, TextId{827}, CTLBTN_STYLE_PLAIN},
    };
    if (!CreateChildren(CHILDREN)) return;
    FrameSetTextStyle(Child(CHILD_COUNTDOWN), CONST_STYLE_HEADER_1);
    constexpr CtlFrameListSortProc SORT = IsGroupAfter;
    FrameCreate(Id(), FRAME_STYLE_HIDDEN, CHILD_LIST, GmGroupListProc, &SORT);
    FrameEnable(Child(CHILD_WATCH), false);

    HandleChild(CHILD_LIST, &CObSelect::OnSelected);
    HandleChild<ListActivated>(CHILD_LIST, &CObSelect::ClickWatch);
    HandleChild(CHILD_LIST, &CObSelect::OnGroupOpened);
    HandleChild(CHILD_CLOSE, &CObSelect::Close);
    HandleChild(CHILD_WATCH, &CObSelect::WatchSelectedGame);
    HandleChild(CHILD_AUTO_WATCH, &CObSelect::OnAutoChecked);
    Listen<ObserveAnswered>(&CObSelect::OnWatchAnswered);
    Listen<ObserveListChanged>(&CObSelect::RefreshList);

    if (PrefGetFlag(PREF_FLAG_OBSERVE_AUTO)) {
        CtlBtnSetChecked(Child(CHILD_AUTO_WATCH), true);
        SetAutoWatch(true);
    }
    RequestList();
}

void CObSelect::RefreshList() {
    const FrameId list = Child(CHILD_LIST);
    std::vector<u32> endedGames;
    GmGroupListForEach(
        list,
        [](u32, u32 gameKey, FrameId, void * param) {
            if (!MissionCliObserveFind(gameKey)) static_cast<std::vector<u32> *>(param)->push_back(gameKey);
        },
        &endedGames);
    for (const u32 gameKey : endedGames) GmGroupListRemoveItem(list, gameKey);
    for (u32 i = 0; const ObserveGame * const game = MissionCliObserveGetByIndex(i); ++i) {
        const u32 gameKey = game->key, group = GetListGroup(*game);
        const GmGroup groupParams = {.name = FormatGroupName(*game),
                                     .isOpen = group >= REMEMBERED_GROUPS ||
                                               !PrefGetFlag(PrefFlagNth(PREF_FLAG_OBSERVE_CLOSED0, group)),
                                     .sortProc = IsGameAfter};
        if (!GmGroupListGetItem(list, gameKey))
            GmGroupListAddItem(list, {group, groupParams}, gameKey, ObGameProc, &gameKey);
    }
    RefreshPicker();
    if (!GmGroupListGetSelection(list)) GmGroupListSelectFirst(list);
    if (const u32 gameKey = GmGroupListGetSelection(list); gameKey != m_selectedGame) SelectGame(gameKey);
    FrameShow(list, MissionCliObserveGetCount() != 0);
    FrameShow(Child(CHILD_EMPTY_NOTE), !MissionCliObserveGetCount());
    FrameInvalidateLayout(Id());
}

// Matches of closed groups are not picked.
void CObSelect::RefreshPicker() {
    struct ListedGames {
        FrameId list;
        std::vector<u32> listedGames, closedGroupGames;
    } games = {Child(CHILD_LIST), {}, {}};
    GmGroupListForEach(
        games.list,
        [](u32 group, u32 gameKey, FrameId, void * param) {
            auto & result = *static_cast<ListedGames *>(param);
            result.listedGames.push_back(gameKey);
            if (!GmGroupIsOpen(GmGroupListGetGroup(result.list, group)))
                result.closedGroupGames.push_back(gameKey);
        },
        &games);
    s_picker.UpdateListedGames(games.listedGames);
    s_picker.ExcludeGames(std::move(games.closedGroupGames));
}

void CObSelect::OnSize(const FrameMsgSize & msg) {
    const f32 lineHeight = FrameGetFontHeight(Id());
    const GmDockLayout::Params BUTTON_PARAMS = GmDockLayout::MinWidth(120);
    GmDockLayout buttons(msg), layout(msg);
    for (const u32 btn : {CHILD_WATCH, CHILD_CLOSE})
        buttons.Add(Child(btn), GM_DOCK_RIGHT_BOTTOM, BUTTON_PARAMS);
    layout.AddSpace(FrameCalcSize(Child(CHILD_WATCH)).y + lineHeight / 2, FRAME_MARGIN_BOTTOM);
    layout.Add(Child(CHILD_INTRODUCTION), GM_DOCK_TOP_ROW);
    layout.AddSpace(lineHeight, FRAME_MARGIN_TOP);
    layout.Add(Child(CHILD_AUTO_WATCH), GM_DOCK_TOP_LEFT);
    if (FrameIsShown(Child(CHILD_COUNTDOWN))) layout.AddSpace(lineHeight, FRAME_MARGIN_TOP);
    layout.Add(Child(CHILD_COUNTDOWN), GM_DOCK_TOP_ROW);
    layout.AddSpace(lineHeight, FRAME_MARGIN_TOP);
    layout.Add(Child(CHILD_EMPTY_NOTE), GM_DOCK_TOP_ROW);

    // The card is hidden if it would take more than half of the height.
    const f32 cardHeight = FrameCalcSize(Child(CHILD_CARD), msg.size).y,
              freeHeight = layout.FreeArea().y1 - layout.FreeArea().y0;
    const bool hasSpace = FrameIsShown(Child(CHILD_LIST)) && 2 * cardHeight <= freeHeight;
    FrameShow(Child(CHILD_CARD), hasSpace);
    if (hasSpace) layout.Add(Child(CHILD_CARD), GM_DOCK_BOTTOM_ROW);
    layout.Add(Child(CHILD_LIST), GM_DOCK_FILL);
}

void ObSelectProc(const FrameMsg & msg) { UiCtlInstanceProc<CObSelect>(msg); }
void ObOptionsProc(const FrameMsg & msg) { UiCtlInstanceProc<CObOptions>(msg); }

void ObForgetWatchedMatches() { s_picker = {}; }
