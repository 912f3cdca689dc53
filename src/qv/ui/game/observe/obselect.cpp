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
#include "qv/ui/game/controls/gmgrouplist.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/observe/obpicker.h"
#include "qv/ui/game/observe/observe.h"
#include <algorithm>
#include <utility>
#include <vector>

namespace {

// --- groups of matches

constexpr u32 EVENT = 0, OPEN = 10, OTHER_EVENT = 12, UNKNOWN = 13,
              REMEMBERED = 9;  // from here on they begin open

u32 GroupOf(const ObserveGame & game) {
    constexpr u32 SPECIAL_EVENTS = 24, GROUPS[] = {EVENT, 7, 3, 4, 5, 8, 9, 6, 2, 1};
    if (game.type >= ArrayLength(GROUPS)) return UNKNOWN;
    if (game.type || game.event - 1 < SPECIAL_EVENTS) return GROUPS[game.type];
    return game.event ? OTHER_EVENT : OPEN;
}
const CodedChar * GroupName(const ObserveGame & game) {
    constexpr TextId TEXT_EVENT{2670}, TEXT_OTHERS{26901};
    const u32 group = GroupOf(game);
    if (group == UNKNOWN) return TextEncode(TEXT_OTHERS);
    if (group != OPEN && group != OTHER_EVENT) return TextEncode(ConstMissionGetCategoryName(game.type));
    const TextId text = ConstObserveGetEventText(game.event);
    return text != TEXT_NONE ? TextEncode(text) : TextEncode(TEXT_EVENT, {{TEXT_NUM1, game.event}});
}
bool SortGroups(FrameId a, FrameId b) { return FrameGetChildId(a) > FrameGetChildId(b); }
bool SortGames(FrameId a, FrameId b) {  // the latest ones first
    const ObserveGame *const one = MissionCliObserveFind(FrameGetChildId(a)), *const other =
                                                                                  MissionCliObserveFind(
                                                                                      FrameGetChildId(b));
    return one && other && one->minutes > other->minutes;
}

ObPicker s_picker;  // it knows what he has seen until he leaves the game

// --- the window

class CObSelect final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_HEAD,
        CHILD_LIST,
        CHILD_EMPTY,
        CHILD_CLOSE,
        CHILD_WATCH,
        CHILD_AUTO,
        CHILD_COUNTDOWN,
        CHILD_CARD,
    };
    enum Timer : u32 {
        TIMER_LIST,
        TIMER_SECOND,
    };

    void OnCreate(FrameParam) override;
    void Ask() {
        constexpr f32 PAUSE = 15;
        FrameSetTimer(Id(), TIMER_LIST, PAUSE);
        MissionCliObserveRequestList();
    }
    void Sync();
    void RefreshPicker();

    void OnSelected(const ListSelected & selected) { ShowGame(selected.item); }
    void ShowGame(u32 key) {
        m_game = key;
        ObCardSetGame(Child(CHILD_CARD), key);
        FrameEnable(Child(CHILD_WATCH), key && !m_isAsking);
    }
    void OnOpened(const ListGroupOpened & opened) {
        if (opened.group < REMEMBERED)
            PrefSetFlag(PrefFlagNth(PREF_FLAG_OBSERVE_CLOSED0, opened.group), !opened.isOpen);
        RefreshPicker();
    }
    void PressWatch() {
        if (FrameIsEnabled(Child(CHILD_WATCH))) CtlBtnClick(Child(CHILD_WATCH));
    }
    void Watch() {
        if (!m_game || m_isAsking) return;
        m_isAsking = true;
        FrameEnable(Child(CHILD_WATCH), false);
        MissionCliObserveGame(m_game);
    }
    void OnAnswered(const ObserveAnswered & answer) {
        constexpr TextId TEXT_OVER{1302};
        if (answer.error) CommPostCodedText(CHAT_ERROR, TextEncode(TEXT_OVER));
        m_isAsking = false;
        ShowGame(m_game);
        if (PrefGetFlag(PREF_FLAG_OBSERVE_AUTO)) SetAuto(true);  // the next one, if this was refused
    }

    // --- one after the other, by itself
    void Count(u32 seconds) {
        constexpr TextId TEXT_NEXT{50511};
        m_secondsLeft = seconds;
        CtlTextSetCodedText(Child(CHILD_COUNTDOWN),
                            TextConcat(TextAppend(TextEncode(TEXT_NEXT), TEXT_PLAIN, {{TEXT_STR1, u" "}}),
                                       ConstTimeFormatDuration(seconds)));
        FrameSetTimer(Id(), TIMER_SECOND, 1);
    }
    void SetAuto(bool isOn) {
        constexpr u32 PAUSE = 15;
        PrefSetFlag(PREF_FLAG_OBSERVE_AUTO, isOn);
        FrameShow(Child(CHILD_COUNTDOWN), isOn);
        FrameInvalidateLayout(Id());
        isOn ? Count(PAUSE) : FrameKillTimer(Id(), TIMER_SECOND);
    }
    void OnAuto(const BtnChecked & set) { SetAuto(set.isChecked); }
    void WatchNext() {
        const u32 key = s_picker.PickNext();
        if (!MissionCliObserveFind(key)) return SetAuto(true);  // it counts again
        GmGroupListSelect(Child(CHILD_LIST), key);
        ShowGame(key);
        Watch();
    }
    void OnTimer(const FrameMsgTimer & timer) override {
        if (timer.code == TIMER_LIST) return Ask();
        m_secondsLeft > 1 ? Count(m_secondsLeft - 1) : WatchNext();
    }

    void OnSize(const FrameMsgSize & msg) override;

    u32 m_game = 0;
    u32 m_secondsLeft = 0;
    bool m_isAsking = false;
};

// --- while he watches

class CObOptions final : public GmDockPanel {
    enum ChildCode : u32 {
        CHILD_DIRECTOR,
        CHILD_HIDE_UI,
    };

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_DIRECTOR{828};
        FrameCreate(Id(), CTLBTN_STYLE_TOGGLE, CHILD_DIRECTOR, UiCtlBtnProc, TextEncode(TEXT_DIRECTOR));
        FrameCreate(Id(), 0, CHILD_HIDE_UI, UiCtlHideUiProc);
        CtlBtnSetChecked(Child(CHILD_DIRECTOR),
                         CamGetMode(CAM_MODE_DIRECTOR) && PrefGetFlag(PREF_FLAG_OBSERVE_DIRECTOR));
        UiCtlHideUiSetActive(Child(CHILD_HIDE_UI), PrefGetFlag(PREF_FLAG_OBSERVE_HIDES_UI));
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        const auto * set = notify.As<BtnChecked>();
        if (!set) return;
        const bool isOn = set->isChecked;
        if (notify.childCode == CHILD_HIDE_UI) return PrefSetFlag(PREF_FLAG_OBSERVE_HIDES_UI, isOn);
        CharCliSetObserveFollow(isOn);
        CamSetMode(CAM_MODE_DIRECTOR, isOn);
        PrefSetFlag(PREF_FLAG_OBSERVE_DIRECTOR, isOn);
    }
    void Place(GmDockLayout & place) override {
        for (const u32 child : {CHILD_DIRECTOR, CHILD_HIDE_UI}) place.Add(Child(child), GM_DOCK_TOP_LEFT);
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
        {CHILD_HEAD, u"TxtHead", CtlTextMlProc, TextId{831}},
        {CHILD_AUTO, u"ChkAuto", UiCtlBtnProc, TextId{50512}, CTLBTN_STYLE_TOGGLE},
        {CHILD_COUNTDOWN, u"TxtNext", CtlTextProc, TEXT_EMPTY, FRAME_STYLE_HIDDEN | CTLTEXT_STYLE_CENTRE},
        {CHILD_EMPTY, u"TxtEmpty", CtlTextMlProc, TextId{832}},
        {CHILD_CARD, u"Card", ObCardProc},
        {CHILD_CLOSE, u"BtnClose", UiCtlBtnProc, TextId{40}, CTLBTN_STYLE_PLAIN},
        {CHILD_WATCH, u"BtnWatch", UiCtlBtnProc, TextId{827}, CTLBTN_STYLE_PLAIN},
    };
    if (!CreateChildren(CHILDREN)) return;
    FrameSetTextStyle(Child(CHILD_COUNTDOWN), CONST_STYLE_HEADER_1);
    constexpr CtlFrameListSortProc SORT = SortGroups;
    FrameCreate(Id(), FRAME_STYLE_HIDDEN, CHILD_LIST, GmGroupListProc, &SORT);
    FrameEnable(Child(CHILD_WATCH), false);

    HandleChild(CHILD_LIST, &CObSelect::OnSelected);
    HandleChild<ListActivated>(CHILD_LIST, &CObSelect::PressWatch);
    HandleChild(CHILD_LIST, &CObSelect::OnOpened);
    HandleChild(CHILD_CLOSE, &CObSelect::Close);
    HandleChild(CHILD_WATCH, &CObSelect::Watch);
    HandleChild(CHILD_AUTO, &CObSelect::OnAuto);
    Listen<ObserveAnswered>(&CObSelect::OnAnswered);
    Listen<ObserveListChanged>(&CObSelect::Sync);

    if (PrefGetFlag(PREF_FLAG_OBSERVE_AUTO)) {
        CtlBtnSetChecked(Child(CHILD_AUTO), true);
        SetAuto(true);
    }
    Ask();
}

void CObSelect::Sync() {
    const FrameId list = Child(CHILD_LIST);
    std::vector<u32> gone;
    GmGroupListForEach(
        list,
        [](u32, u32 key, FrameId, void * param) {
            if (!MissionCliObserveFind(key)) static_cast<std::vector<u32> *>(param)->push_back(key);
        },
        &gone);
    for (const u32 key : gone) GmGroupListRemoveItem(list, key);
    for (u32 i = 0; const ObserveGame * const game = MissionCliObserveGetByIndex(i); ++i) {
        const u32 key = game->key, group = GroupOf(*game);
        const GmGroup made = {
            GroupName(*game),
            group >= REMEMBERED || !PrefGetFlag(PrefFlagNth(PREF_FLAG_OBSERVE_CLOSED0, group)), SortGames};
        if (!GmGroupListGetItem(list, key)) GmGroupListAddItem(list, {group, made}, key, ObGameProc, &key);
    }
    RefreshPicker();
    if (!GmGroupListGetSelection(list)) GmGroupListSelectFirst(list);
    if (const u32 key = GmGroupListGetSelection(list); key != m_game) ShowGame(key);
    FrameShow(list, MissionCliObserveGetCount() != 0);
    FrameShow(Child(CHILD_EMPTY), !MissionCliObserveGetCount());
    FrameInvalidateLayout(Id());
}

// Who has closed a group does not want to see its matches.
void CObSelect::RefreshPicker() {
    struct Keys {
        FrameId list;
        std::vector<u32> all, closed;
    } keys = {Child(CHILD_LIST), {}, {}};
    GmGroupListForEach(
        keys.list,
        [](u32 group, u32 key, FrameId, void * param) {
            auto & found = *static_cast<Keys *>(param);
            found.all.push_back(key);
            if (!GmGroupIsOpen(GmGroupListGetGroup(found.list, group))) found.closed.push_back(key);
        },
        &keys);
    s_picker.Update(keys.all);
    s_picker.Exclude(std::move(keys.closed));
}

void CObSelect::OnSize(const FrameMsgSize & msg) {
    const f32 line = FrameGetFontHeight(Id());
    const GmDockLayout::Params WIDE = GmDockLayout::MinWidth(120);
    GmDockLayout row(msg), place(msg);
    for (const u32 btn : {CHILD_WATCH, CHILD_CLOSE}) row.Add(Child(btn), GM_DOCK_RIGHT_BOTTOM, WIDE);
    place.AddSpace(FrameCalcSize(Child(CHILD_WATCH), {0, 0}).y + line / 2, FRAME_MARGIN_BOTTOM);
    place.Add(Child(CHILD_HEAD), GM_DOCK_TOP_ROW);
    place.AddSpace(line, FRAME_MARGIN_TOP);
    place.Add(Child(CHILD_AUTO), GM_DOCK_TOP_LEFT);
    if (FrameIsShown(Child(CHILD_COUNTDOWN))) place.AddSpace(line, FRAME_MARGIN_TOP);
    place.Add(Child(CHILD_COUNTDOWN), GM_DOCK_TOP_ROW);
    place.AddSpace(line, FRAME_MARGIN_TOP);
    place.Add(Child(CHILD_EMPTY), GM_DOCK_TOP_ROW);

    // The card has no more than half of it.
    const f32 card = FrameCalcSize(Child(CHILD_CARD), msg.size).y, free = place.Free().y1 - place.Free().y0;
    const bool hasRoom = FrameIsShown(Child(CHILD_LIST)) && 2 * card <= free;
    FrameShow(Child(CHILD_CARD), hasRoom);
    if (hasRoom) place.Add(Child(CHILD_CARD), GM_DOCK_BOTTOM_ROW);
    place.Add(Child(CHILD_LIST), GM_DOCK_FILL);
}

void ObSelectProc(const FrameMsg & msg) { UiCtlInstanceProc<CObSelect>(msg); }
void ObOptionsProc(const FrameMsg & msg) { UiCtlInstanceProc<CObOptions>(msg); }

void ObClearWatched() { s_picker = {}; }
