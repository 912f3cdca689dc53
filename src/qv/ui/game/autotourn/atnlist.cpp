// All tournaments, the next one first, and what there is to know of the one that is chosen.
#include "base/rtl/time.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/const/consttext.h"
#include "qv/const/consttime.h"
#include "qv/mission/msclitourn.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/autotourn/atnint.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmselection.h"
#include <algorithm>

namespace {

const CodedChar * DateOf(u32 seconds, ConstDateFormat format) {
    return ConstTimeFormatDate(TimeSecondsToRealTime(seconds), format);
}
const CodedChar * ClockOf(u32 seconds) {
    return ConstTimeFormatClock(TimeSecondsToRealTime(seconds), TIME_FORMAT_AM_PM);
}
const CodedChar * NameOf(const Tournament & tournament) {
    constexpr TextId TEXT_NAME_AND_DATE{61756};
    return TextEncode(TEXT_NAME_AND_DATE, {{TEXT_CODED1, TextEncode(tournament.name)},
                                           {TEXT_CODED2, DateOf(tournament.startTime, CONST_DATE_LONG)}});
}

// --- what there is to know

class CDetail final : public GmDockPanel {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

private:
    enum ChildCode : u32 {  // from above
        CHILD_NAME,
        CHILD_ABOUT,
        CHILD_TIMES,
        CHILD_SIZE,
        CHILD_PRIZE,
        CHILD_FEE,
        CHILDREN,
    };

    void OnCreate(FrameParam) override {
        for (u32 code = 0; code < CHILDREN; ++code) {
            const FrameId text = FrameCreate(Id(), FRAME_STYLE_SIZED, code, CtlTextMlProc);
            FrameIgnoreMouse(text);
        }
        FrameSetTextStyle(Child(CHILD_NAME), CONST_STYLE_HEADER_2);
        Handle<AtnSet>(&CDetail::OnSet);
        Handle<AtnRefresh>(&CDetail::Refresh);
    }
    void OnSet(const AtnSet & set) {
        m_tournament = set.tournament;
        Refresh();
    }
    void Refresh();
    void Show(u32 code, const CodedChar * text) {
        FrameShow(Child(code), text != nullptr);
        CtlTextMlSetCodedText(Child(code), text);
    }
    void OnLayout(GmDockLayout & place) override {
        constexpr f32 GAP = 2;
        for (u32 code = 0; code < CHILDREN; ++code) {
            if (!FrameIsShown(Child(code))) continue;
            place.Add(Child(code), GM_DOCK_TOP_ROW);
            place.AddSpace(code == CHILD_ABOUT ? FrameGetFontHeight(Id()) : GAP, FRAME_MARGIN_TOP);
        }
    }

    u32 m_tournament = 0;
};

// Which maps of a guild tournament are played in which month.
const CodedChar * About(const Tournament & tournament) {
    struct Maps {
        u32 fifth, second, third, first, fourth;
    };
    static constexpr Maps MONTHS[] = {
        {10666, 10690, 10696, 41160, 39732}, {10696, 22078, 22072, 39738, 22084},
        {10690, 39732, 41564, 10660, 10666}, {39738, 22084, 22078, 10702, 41564},
        {10666, 10690, 22072, 39738, 22078}, {39732, 22078, 10690, 22066, 22084},
        {39738, 41564, 39732, 10660, 22078}, {41160, 10666, 22072, 10702, 10690},
        {39732, 22066, 41160, 41564, 10696}, {41564, 10702, 22084, 22072, 39732},
        {22084, 22072, 10678, 41160, 22078}, {39732, 10666, 10690, 10660, 10696}};
    constexpr TextId TEXT_THREE{88057};
    const auto text = [](u32 id) { return TextEncode(TextId{id}); };
    if (tournament.description == TEXT_NONE) return nullptr;
    if (!tournament.isForGuilds)
        return TextEncode(
            tournament.description,
            {{TEXT_CODED1, text(76871)}, {TEXT_CODED2, text(76873)}, {TEXT_CODED3, text(76875)}});
    TimeDesc desc;
    TimeToDesc(TimeSecondsToRealTime(tournament.endTime), &desc);
    const u32 month = static_cast<u32>(desc.month);
    const Maps & maps = MONTHS[month - 1 < ArrayLength(MONTHS) ? month - 1 : 0];
    return TextEncode(tournament.description,
                      {{TEXT_CODED1, text(maps.first)},
                       {TEXT_CODED2, TextEncode(TEXT_THREE, {{TEXT_CODED1, text(maps.fourth)},
                                                             {TEXT_CODED2, text(maps.third)},
                                                             {TEXT_CODED3, text(maps.second)}})},
                       {TEXT_CODED3, text(maps.fifth)}});
}

const CodedChar * Times(const Tournament & it) {
    constexpr TextId TEXT_COMES{59861}, TEXT_REGISTERS{59862}, TEXT_PLAYS{73510}, TEXT_ENDS{73511},
        TEXT_CANCELED{59879}, TEXT_ALL{62465};
    const CodedChar * const round = TextEncode(ConstTournamentFormatRound(it.roundKind),
                                               {{TEXT_NUM1, it.roundCount}, {TEXT_NUM2, it.round}});
    const CodedChar * times = nullptr;
    switch (it.period) {
    case TOURNAMENT_UPCOMING:
        times = TextEncode(TEXT_COMES, {{TEXT_CODED1, ClockOf(it.startTime)},
                                        {TEXT_CODED2, DateOf(it.startTime, CONST_DATE_SHORT)},
                                        {TEXT_CODED3, ClockOf(it.endTime)}});
        break;
    case TOURNAMENT_REGISTRATION:
        times = TextEncode(TEXT_REGISTERS, {{TEXT_CODED1, ClockOf(it.registrationEnd)},
                                            {TEXT_CODED2, DateOf(it.registrationEnd, CONST_DATE_SHORT)}});
        break;
    case TOURNAMENT_RUNNING:
    case TOURNAMENT_PAUSED: times = TextEncode(TEXT_PLAYS, {{TEXT_CODED1, round}}); break;
    case TOURNAMENT_ENDED: times = TextEncode(TEXT_ENDS, {{TEXT_CODED1, round}}); break;
    default: times = TextEncode(TEXT_CANCELED);
    }
    return TextEncode(TEXT_ALL, {{TEXT_CODED1, times}});
}

void CDetail::Refresh() {
    constexpr TextId TEXT_SIZE{59856}, TEXT_SIZE_OF_GUILDS{61748}, TEXT_PRIZE{63452}, TEXT_FEE{69946};
    const Tournament * const it = MissionCliGetTournament(m_tournament);
    if (!it) return;
    Show(CHILD_NAME, NameOf(*it));
    Show(CHILD_ABOUT, About(*it));
    Show(CHILD_TIMES, Times(*it));
    Show(CHILD_SIZE, TextEncode(it->isForGuilds ? TEXT_SIZE_OF_GUILDS : TEXT_SIZE,
                                {{TEXT_NUM1, it->minPartySize}, {TEXT_NUM2, it->maxPartySize}}));
    Show(CHILD_PRIZE, it->prize ? TextEncode(TEXT_PRIZE, {{TEXT_NUM1, it->prize}}) : nullptr);
    const CodedChar * const ticket = TextEncode(ConstTournamentGetTicketName(it->ticket));
    Show(CHILD_FEE, TextEncode(TEXT_FEE, {{TEXT_NUM1, it->fee}, {TEXT_CODED1, ticket}}));
    FrameRelayout(Id());
}

// --- a line of the list

class CLine final : public GmRow {
    enum ChildCode : u32 {
        CHILD_NAME,
        CHILD_IN_IT,  // the player's party takes part
    };

    void OnCreate(FrameParam param) override {
        GmRow::OnCreate(param);
        if (VERIFY(param.Is<u32>())) m_tournament = *param.As<u32>();
        FrameCreate(Id(), CTLTEXT_STYLE_MIDDLE, CHILD_NAME, CtlTextProc);
        FrameIgnoreMouse(Child(CHILD_NAME));
        Handle<AtnRefresh>(&CLine::Refresh);
        OnSelected(false);
        Refresh();
    }
    void OnSelected(bool isSelected) override {
        CtlTextSetColor(Child(CHILD_NAME), isSelected ? UI_CREAM : UI_OFF_WHITE);
    }
    void Refresh();
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {msg.limit.x, 32}; }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 ENDS = 4;
        GmDockLayout place(msg);
        place.AddSpace(ENDS, FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT);
        place.Add(Child(CHILD_IN_IT), GM_DOCK_RIGHT);
        place.Add(Child(CHILD_NAME), GM_DOCK_FILL);
    }

    u32 m_tournament = 0;
};

void CLine::Refresh() {
    constexpr TextId TEXT_IN_IT{65453};
    const Tournament * const it = MissionCliGetTournament(m_tournament);
    const bool isIn = MissionCliTournamentGetOwnInstance(m_tournament);
    if (it) CtlTextSetCodedText(Child(CHILD_NAME), NameOf(*it));
    if (!isIn) return DestroyChild(CHILD_IN_IT);
    if (Child(CHILD_IN_IT)) return;
    const FrameId mark = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | CTLTEXT_STYLE_MIDDLE, CHILD_IN_IT,
                                     CtlTextProc, TextEncode(TEXT_IN_IT));
    FrameSetTextStyle(mark, CONST_STYLE_DEEMPHASIS);
    FrameIgnoreMouse(mark);
}

// --- the list

class CList final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_CLOSE,
        CHILD_VIEW,
        CHILD_HEADING,
        CHILD_LINES,
        CHILD_DETAIL,
    };

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void Refresh();
    void Choose(u32 tournament);
    void OnSelected(const ListSelected & line) { Choose(line.item); }
    void OnDeselected() { Choose(0); }
    void OnCloseBtn() { Notify(AtnClose{}); }
    void View() {
        if (m_chosen) Notify(AtnView{m_chosen});
    }

    u32 m_chosen = 0;
};

void CList::OnCreate(FrameParam) {
    constexpr TextId TEXT_HEADING{59773}, TEXT_VIEW{59774}, TEXT_CLOSE{40};
    static const CtlViewPage PAGE = {CTLFRAMELIST_STYLE_KEEP_SELECTION, CtlFrameListSelProc};
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_CLOSE, UiCtlBtnProc, TextEncode(TEXT_CLOSE));
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_VIEW, UiCtlBtnProc, TextEncode(TEXT_VIEW));
    FrameCreate(Id(), 0, CHILD_HEADING, CtlTextProc, TextEncode(TEXT_HEADING));
    const FrameId lines = FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LINES, UiCtlViewProc, &PAGE);
    FrameSubclass(lines, UiCtlPanelSkinProc);
    FrameCreate(Id(), FRAME_STYLE_HIDDEN, CHILD_DETAIL, AtnDetailProc);
    FrameEnable(Child(CHILD_VIEW), false);
    CtlFrameListSetSortHandler(lines, [](FrameId a, FrameId b) {  // the next one first
        const Tournament *const first = MissionCliGetTournament(FrameGetChildId(a)),
                                *const second = MissionCliGetTournament(FrameGetChildId(b));
        if (!first || !second) return false;
        return first->startTime != second->startTime ? first->startTime > second->startTime
                                                     : first->id > second->id;
    });
    HandleChild(CHILD_CLOSE, &CList::OnCloseBtn);
    HandleChild(CHILD_VIEW, &CList::View);
    HandleChild(CHILD_LINES, &CList::OnSelected);
    HandleChild<ListDeselected>(CHILD_LINES, &CList::OnDeselected);
    HandleChild<ListActivated>(CHILD_LINES, &CList::View);
    Handle<AtnRefresh>(&CList::Refresh);
    Refresh();
}

// Lines stay where they are; what is new comes, what is over goes.
void CList::Refresh() {
    const FrameId lines = Child(CHILD_LINES);
    const std::vector<u32> all = MissionCliGetTournaments();
    const bool wasEmpty = CtlFrameListIsEmpty(lines);
    std::vector<u32> gone;
    for (CtlFrameListItem line = CtlFrameListGetItem(lines, CTLFRAMELIST_FIRST); line.frame;
         line = CtlFrameListGetItem(lines, CTLFRAMELIST_AFTER, line.code))
        if (!std::ranges::count(all, line.code)) gone.push_back(line.code);
    for (const u32 tournament : gone) CtlFrameListRemoveItem(lines, tournament);
    for (const u32 & tournament : all)
        if (const FrameId line = CtlFrameListGetItemFrameId(lines, tournament))
            FrameSend(line, AtnRefresh{});
        else
            CtlFrameListAddItem(lines, 0, tournament, UiCtlInstanceProc<CLine>, &tournament);
    CtlFrameListSort(lines);
    const CtlFrameListItem first = CtlFrameListGetItem(lines, CTLFRAMELIST_FIRST);
    if (wasEmpty && first.frame) CtlFrameListSetSelection(lines, first.code);
    u32 chosen = 0;
    Choose(CtlFrameListGetSelection(lines, &chosen) ? chosen : 0);
}

void CList::Choose(u32 tournament) {
    m_chosen = MissionCliGetTournament(tournament) ? tournament : 0;
    FrameEnable(Child(CHILD_VIEW), m_chosen != 0);
    if (m_chosen) FrameSend(Child(CHILD_DETAIL), AtnSet{m_chosen});
    FrameInvalidateLayout(Id());
}

// The detail stands below the list while there is room for both.
void CList::OnSize(const FrameMsgSize & msg) {
    constexpr GmDockLayout::Params BUTTON = GmDockLayout::MinWidth(120);
    const f32 font = FrameGetFontHeight(Id()), height = FrameCalcSize(Child(CHILD_CLOSE), {0, 0}).y;
    GmDockLayout buttons(FrameMsgSize{{msg.size.x, height}});
    buttons.Add(Child(CHILD_CLOSE), GM_DOCK_RIGHT, BUTTON);
    buttons.Add(Child(CHILD_VIEW), GM_DOCK_RIGHT, BUTTON);
    GmDockLayout place(msg);
    place.Add(Child(CHILD_HEADING), GM_DOCK_TOP_ROW);
    place.AddSpace(font, FRAME_MARGIN_TOP);
    place.AddSpace(height + font, FRAME_MARGIN_BOTTOM);
    const Rect2f room = place.Free();
    const FrameId detail = Child(CHILD_DETAIL);
    const f32 wanted = FrameCalcSize(detail, {room.x1 - room.x0, 0}).y;
    const bool fits = m_chosen && wanted <= (room.y1 - room.y0) * 0.6f;
    FrameShow(detail, fits);
    if (fits) {
        FrameSetRect(detail, {room.x0, room.y0}, {room.x1 - room.x0, wanted});
        place.AddSpace(wanted + font, FRAME_MARGIN_BOTTOM);
    }
    place.Add(Child(CHILD_LINES), GM_DOCK_FILL);
}

}  // namespace

void AtnDetailProc(const FrameMsg & msg) { UiCtlInstanceProc<CDetail>(msg); }
void AtnListProc(const FrameMsg & msg) { UiCtlInstanceProc<CList>(msg); }
