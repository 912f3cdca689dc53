// The list of tournaments, sorted by start, and the details of the selected one.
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

const CodedChar * FormatDate(u32 seconds, ConstDateFormat format) {
    return ConstTimeFormatDate(TimeSecondsToRealTime(seconds), format);
}
const CodedChar * FormatClock(u32 seconds) {
    return ConstTimeFormatClock(TimeSecondsToRealTime(seconds), TIME_FORMAT_AM_PM);
}
const CodedChar * FormatNameAndDate(const Tournament & tournament) {
    constexpr TextId TEXT_NAME_AND_DATE{61756};
    return TextEncode(TEXT_NAME_AND_DATE, {{TEXT_CODED1, TextEncode(tournament.name)},
                                           {TEXT_CODED2, FormatDate(tournament.startTime, CONST_DATE_LONG)}});
}

// --- details

class CTournamentDetails final : public GmDockPanel {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

private:
    enum ChildCode : u32 {  // from top to bottom
        CHILD_NAME,
        CHILD_DESCRIPTION,
        CHILD_TIMES,
        CHILD_PARTY_SIZE,
        CHILD_PRIZE,
        CHILD_FEE,
        CHILD_COUNT,
    };

    void OnCreate(FrameParam) override {
        for (u32 code = 0; code < CHILD_COUNT; ++code) {
            const FrameId text = FrameCreate(Id(), FRAME_STYLE_SIZED, code, CtlTextMlProc);
            FrameIgnoreMouse(text);
        }
        FrameSetTextStyle(Child(CHILD_NAME), CONST_STYLE_HEADER_2);
        Handle<AtnSetTournament>(&CTournamentDetails::OnSetTournament);
        Handle<AtnRefresh>(&CTournamentDetails::Refresh);
    }
    void OnSetTournament(const AtnSetTournament & msg) {
        m_tournament = msg.tournament;
        Refresh();
    }
    void Refresh();
    void ShowText(u32 code, const CodedChar * text) {
        FrameShow(Child(code), text != nullptr);
        CtlTextMlSetCodedText(Child(code), text);
    }
    void OnLayout(GmDockLayout & layout) override {
        constexpr f32 SPACING = 2;
        for (u32 code = 0; code < CHILD_COUNT; ++code) {
            if (!FrameIsShown(Child(code))) continue;
            layout.Add(Child(code), GM_DOCK_TOP_ROW);
            layout.AddSpace(code == CHILD_DESCRIPTION ? FrameGetFontHeight(Id()) : SPACING, FRAME_MARGIN_TOP);
        }
    }

    u32 m_tournament = 0;
};

// Describes a tournament, with its maps. Those of guild tournaments change every month.
const CodedChar * FormatDescription(const Tournament & tournament) {
    struct Maps {
        u32 fifth, second, third, first, fourth;
    };
    static constexpr Maps MAPS_BY_MONTH[] = {
        {10666, 10690, 10696, 41160, 39732}, {10696, 22078, 22072, 39738, 22084},
        {10690, 39732, 41564, 10660, 10666}, {39738, 22084, 22078, 10702, 41564},
        {10666, 10690, 22072, 39738, 22078}, {39732, 22078, 10690, 22066, 22084},
        {39738, 41564, 39732, 10660, 22078}, {41160, 10666, 22072, 10702, 10690},
        {39732, 22066, 41160, 41564, 10696}, {41564, 10702, 22084, 22072, 39732},
        {22084, 22072, 10678, 41160, 22078}, {39732, 10666, 10690, 10660, 10696}};
    constexpr TextId TEXT_LIST_OF_THREE{88057};
    constexpr u32 TEXT_PART_1 = 76871, TEXT_PART_2 = 76873, TEXT_PART_3 = 76875;
    const auto encodeText = [](u32 id) { return TextEncode(TextId{id}); };
    if (tournament.description == TEXT_NONE) return nullptr;
    if (!tournament.isForGuilds)
        return TextEncode(tournament.description, {{TEXT_CODED1, encodeText(TEXT_PART_1)},
                                                   {TEXT_CODED2, encodeText(TEXT_PART_2)},
                                                   {TEXT_CODED3, encodeText(TEXT_PART_3)}});
    TimeDesc desc;
    TimeToDesc(TimeSecondsToRealTime(tournament.endTime), &desc);
    const u32 month = static_cast<u32>(desc.month);
    const Maps & maps = MAPS_BY_MONTH[month - 1 < ArrayLength(MAPS_BY_MONTH) ? month - 1 : 0];
    return TextEncode(
        tournament.description,
        {{TEXT_CODED1, encodeText(maps.first)},
         {TEXT_CODED2, TextEncode(TEXT_LIST_OF_THREE, {{TEXT_CODED1, encodeText(maps.fourth)},
                                                       {TEXT_CODED2, encodeText(maps.third)},
                                                       {TEXT_CODED3, encodeText(maps.second)}})},
         {TEXT_CODED3, encodeText(maps.fifth)}});
}

const CodedChar * FormatTimes(const Tournament & tournament) {
    constexpr TextId TEXT_STARTS{59861}, TEXT_REGISTRATION{59862}, TEXT_IN_PROGRESS{73510},
        TEXT_ENDING{73511}, TEXT_CANCELED{59879}, TEXT_TIMES{62465};
    const CodedChar * const round =
        TextEncode(ConstTournamentFormatRound(tournament.roundKind),
                   {{TEXT_NUM1, tournament.roundCount}, {TEXT_NUM2, tournament.currentRound}});
    const CodedChar * times = nullptr;
    switch (tournament.period) {
    case TOURNAMENT_UPCOMING:
        times = TextEncode(TEXT_STARTS, {{TEXT_CODED1, FormatClock(tournament.startTime)},
                                         {TEXT_CODED2, FormatDate(tournament.startTime, CONST_DATE_SHORT)},
                                         {TEXT_CODED3, FormatClock(tournament.endTime)}});
        break;
    case TOURNAMENT_REGISTRATION:
        times = TextEncode(TEXT_REGISTRATION,
                           {{TEXT_CODED1, FormatClock(tournament.registrationEnd)},
                            {TEXT_CODED2, FormatDate(tournament.registrationEnd, CONST_DATE_SHORT)}});
        break;
    case TOURNAMENT_RUNNING:
    case TOURNAMENT_PAUSED: times = TextEncode(TEXT_IN_PROGRESS, {{TEXT_CODED1, round}}); break;
    case TOURNAMENT_ENDED: times = TextEncode(TEXT_ENDING, {{TEXT_CODED1, round}}); break;
    default: times = TextEncode(TEXT_CANCELED);
    }
    return TextEncode(TEXT_TIMES, {{TEXT_CODED1, times}});
}

void CTournamentDetails::Refresh() {
    constexpr TextId TEXT_PARTY_SIZE{59856}, TEXT_GUILD_PARTY_SIZE{61748}, TEXT_PRIZE{63452}, TEXT_FEE{69946};
    const Tournament * const tournament = MissionCliGetTournament(m_tournament);
    if (!tournament) return;
    ShowText(CHILD_NAME, FormatNameAndDate(*tournament));
    ShowText(CHILD_DESCRIPTION, FormatDescription(*tournament));
    ShowText(CHILD_TIMES, FormatTimes(*tournament));
    ShowText(CHILD_PARTY_SIZE,
             TextEncode(tournament->isForGuilds ? TEXT_GUILD_PARTY_SIZE : TEXT_PARTY_SIZE,
                        {{TEXT_NUM1, tournament->minPartySize}, {TEXT_NUM2, tournament->maxPartySize}}));
    ShowText(CHILD_PRIZE,
             tournament->prize ? TextEncode(TEXT_PRIZE, {{TEXT_NUM1, tournament->prize}}) : nullptr);
    const CodedChar * const ticket = TextEncode(ConstTournamentGetTicketName(tournament->ticketKind));
    ShowText(CHILD_FEE, TextEncode(TEXT_FEE, {{TEXT_NUM1, tournament->ticketFee}, {TEXT_CODED1, ticket}}));
    FrameRelayout(Id());
}

// --- row of the list

class CTournamentRow final : public GmRow {
    enum ChildCode : u32 {
        CHILD_NAME,
        CHILD_REGISTERED,  // shown if the player's party takes part
    };

    void OnCreate(FrameParam param) override {
        GmRow::OnCreate(param);
        if (VERIFY(param.Is<u32>())) m_tournament = *param.As<u32>();
        FrameCreate(Id(), CTLTEXT_STYLE_MIDDLE, CHILD_NAME, CtlTextProc);
        FrameIgnoreMouse(Child(CHILD_NAME));
        Handle<AtnRefresh>(&CTournamentRow::Refresh);
        OnSelected(false);
        Refresh();
    }
    void OnSelected(bool isSelected) override {
        CtlTextSetColor(Child(CHILD_NAME), isSelected ? UI_CREAM : UI_OFF_WHITE);
    }
    void Refresh();
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {msg.limit.x, 32}; }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 PADDING = 4;
        GmDockLayout layout(msg);
        layout.AddSpace(PADDING, FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT);
        layout.Add(Child(CHILD_REGISTERED), GM_DOCK_RIGHT);
        layout.Add(Child(CHILD_NAME), GM_DOCK_FILL);
    }

    u32 m_tournament = 0;
};

void CTournamentRow::Refresh() {
    constexpr TextId TEXT_REGISTERED{65453};
    const Tournament * const tournament = MissionCliGetTournament(m_tournament);
    const bool isRegistered = MissionCliTournamentGetOwnInstance(m_tournament);
    if (tournament) CtlTextSetCodedText(Child(CHILD_NAME), FormatNameAndDate(*tournament));
    if (!isRegistered) return DestroyChild(CHILD_REGISTERED);
    if (Child(CHILD_REGISTERED)) return;
    const FrameId label = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | CTLTEXT_STYLE_MIDDLE,
                                      CHILD_REGISTERED, CtlTextProc, TextEncode(TEXT_REGISTERED));
    FrameSetTextStyle(label, CONST_STYLE_DEEMPHASIS);
    FrameIgnoreMouse(label);
}

// --- the list

class CTournamentList final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_CLOSE,
        CHILD_VIEW_BUTTON,
        CHILD_HEADING,
        CHILD_TOURNAMENTS,
        CHILD_DETAIL,
    };

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void Refresh();
    void SelectTournament(u32 tournament);
    void OnSelected(const ListSelected & selected) { SelectTournament(selected.item); }
    void OnDeselected() { SelectTournament(0); }
    void RequestClose() { Notify(AtnCloseRequested{}); }
    void ViewParties() {
        if (m_selectedTournament) Notify(AtnViewRequested{m_selectedTournament});
    }

    u32 m_selectedTournament = 0;
};

void CTournamentList::OnCreate(FrameParam) {
    constexpr TextId TEXT_HEADING{59773}, TEXT_VIEW_PARTIES{59774}, TEXT_CLOSE{40};
    static const CtlViewPage PAGE = {.styles = CTLFRAMELIST_STYLE_KEEP_SELECTION,
                                     .proc = CtlFrameListSelProc};
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_CLOSE, UiCtlBtnProc, TextEncode(TEXT_CLOSE));
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_VIEW_BUTTON, UiCtlBtnProc, TextEncode(TEXT_VIEW_PARTIES));
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_HEADING, CtlTextProc, TextEncode(TEXT_HEADING));
    const FrameId list =
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_TOURNAMENTS, UiCtlViewProc, &PAGE);
    FrameSubclass(list, UiCtlPanelSkinProc);
    FrameCreate(Id(), FRAME_STYLE_HIDDEN, CHILD_DETAIL, AtnDetailProc);
    FrameEnable(Child(CHILD_VIEW_BUTTON), false);
    CtlFrameListSetSortHandler(list, [](FrameId a, FrameId b) {
        // The rows' child codes are tournament ids.
        const Tournament *const first = MissionCliGetTournament(FrameGetChildId(a)),
                                *const second = MissionCliGetTournament(FrameGetChildId(b));
        if (!first || !second) return false;
        return first->startTime != second->startTime ? first->startTime > second->startTime
                                                     : first->id > second->id;
    });
    HandleChild(CHILD_CLOSE, &CTournamentList::RequestClose);
    HandleChild(CHILD_VIEW_BUTTON, &CTournamentList::ViewParties);
    HandleChild(CHILD_TOURNAMENTS, &CTournamentList::OnSelected);
    HandleChild<ListDeselected>(CHILD_TOURNAMENTS, &CTournamentList::OnDeselected);
    HandleChild<ListActivated>(CHILD_TOURNAMENTS, &CTournamentList::ViewParties);
    Handle<AtnRefresh>(&CTournamentList::Refresh);
    Refresh();
}

// Updates existing rows instead of recreating them, to keep the selection and the scroll position.
void CTournamentList::Refresh() {
    const FrameId list = Child(CHILD_TOURNAMENTS);
    const std::vector<u32> tournaments = MissionCliGetTournaments();
    const bool wasEmpty = CtlFrameListIsEmpty(list);
    std::vector<u32> removedTournaments;
    for (CtlFrameListItem row = CtlFrameListGetItem(list, CTLFRAMELIST_FIRST); row.frame;
         row = CtlFrameListGetItem(list, CTLFRAMELIST_AFTER, row.code))
        if (!std::ranges::count(tournaments, row.code)) removedTournaments.push_back(row.code);
    for (const u32 tournament : removedTournaments) CtlFrameListRemoveItem(list, tournament);
    for (const u32 & tournament : tournaments)
        if (const FrameId row = CtlFrameListGetItemFrameId(list, tournament))
            FrameSend(row, AtnRefresh{});
        else
            CtlFrameListAddItem(list, FRAME_STYLE_NONE, tournament, UiCtlInstanceProc<CTournamentRow>,
                                &tournament);
    CtlFrameListSort(list);
    const CtlFrameListItem first = CtlFrameListGetItem(list, CTLFRAMELIST_FIRST);
    if (wasEmpty && first.frame) CtlFrameListSetSelection(list, first.code);
    u32 selected = 0;
    SelectTournament(CtlFrameListGetSelection(list, &selected) ? selected : 0);
}

void CTournamentList::SelectTournament(u32 tournament) {
    m_selectedTournament = MissionCliGetTournament(tournament) ? tournament : 0;
    FrameEnable(Child(CHILD_VIEW_BUTTON), m_selectedTournament != 0);
    if (m_selectedTournament) FrameSend(Child(CHILD_DETAIL), AtnSetTournament{m_selectedTournament});
    FrameInvalidateLayout(Id());
}

// The details are below the list, and hidden if they would need more than half of the height.
void CTournamentList::OnSize(const FrameMsgSize & msg) {
    constexpr GmDockLayout::Params BUTTON_SIZE = GmDockLayout::MinWidth(120);
    constexpr f32 MAX_DETAIL_FRACTION = 0.5f;  // of the free height
    const f32 lineHeight = FrameGetFontHeight(Id()), buttonHeight = FrameCalcSize(Child(CHILD_CLOSE)).y;
    GmDockLayout buttons(FrameMsgSize{{msg.size.x, buttonHeight}});
    buttons.Add(Child(CHILD_CLOSE), GM_DOCK_RIGHT, BUTTON_SIZE);
    buttons.Add(Child(CHILD_VIEW_BUTTON), GM_DOCK_RIGHT, BUTTON_SIZE);
    GmDockLayout layout(msg);
    layout.Add(Child(CHILD_HEADING), GM_DOCK_TOP_ROW);
    layout.AddSpace(lineHeight, FRAME_MARGIN_TOP);
    layout.AddSpace(buttonHeight + lineHeight, FRAME_MARGIN_BOTTOM);
    const Rect2f freeArea = layout.FreeArea();
    const FrameId detail = Child(CHILD_DETAIL);
    const f32 detailHeight = FrameCalcSize(detail, {freeArea.x1 - freeArea.x0, 0}).y;
    const bool showsDetail =
        m_selectedTournament && detailHeight <= (freeArea.y1 - freeArea.y0) * MAX_DETAIL_FRACTION;
    FrameShow(detail, showsDetail);
    if (showsDetail) {
        FrameSetRect(detail, {freeArea.x0, freeArea.y0}, {freeArea.x1 - freeArea.x0, detailHeight});
        layout.AddSpace(detailHeight + lineHeight, FRAME_MARGIN_BOTTOM);
    }
    layout.Add(Child(CHILD_TOURNAMENTS), GM_DOCK_FILL);
}

}  // namespace

void AtnDetailProc(const FrameMsg & msg) { UiCtlInstanceProc<CTournamentDetails>(msg); }
void AtnListProc(const FrameMsg & msg) { UiCtlInstanceProc<CTournamentList>(msg); }
