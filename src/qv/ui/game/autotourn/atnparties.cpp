// The parties in one instance of a tournament. During the tournament, opponents can be shown next to each other.
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/const/consttext.h"
#include "qv/const/consttime.h"
#include "qv/mission/msclitourn.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/menu/uictldropmenu.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/autotourn/atnart.h"
#include "qv/ui/game/autotourn/atnint.h"
#include "qv/ui/game/controls/gmart.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmgroup.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include <algorithm>
#include <vector>

namespace {

// Derived from the tournament on each update, not stored. It decides which groups the page lists,
// whether the column headers and the sort menu are shown, and which cells a row gets.
enum Stage : u32 {
    STAGE_REGISTRATION,
    STAGE_PRELIMINARIES,  // rounds in which all parties play
    STAGE_FINALS,
    STAGE_ENDED,
};
// The registration period is tested first, since the round counter alone can't tell it from the
// preliminaries. After that only the counter matters: with a roundCount of 3, currentRound 0 gives
// the preliminaries, 1 and 2 the finals, and 3 the end.
Stage GetStage(const Tournament & tournament) {
    if (tournament.period == TOURNAMENT_REGISTRATION) return STAGE_REGISTRATION;
    return !tournament.currentRound                          ? STAGE_PRELIMINARIES
           : tournament.currentRound < tournament.roundCount ? STAGE_FINALS
                                                             : STAGE_ENDED;
}

// The value doubles as the item code of the group in the outer list, which is how GetOrCreateList
// finds a group again. GROUP_ACTIVE holds only parties whose isActive is set and shows their
// roundsScore; the other groups hold every party and show finalScore.
enum Group : u32 {
    GROUP_ALL,  // during the registration; has no heading
    GROUP_ACTIVE,
    GROUP_FINAL,
};

// --- columns, from left to right

enum Column : u32 {
    // These values are also the child codes of the cells, both in the headers and in the party
    // rows, so LayOutColumns can place either kind of row. COLUMN_WIDTHS and the header texts are
    // indexed by them and must keep the same order.
    COLUMN_RANK,
    COLUMN_NAME,
    COLUMN_RATING,
    COLUMN_RECORD,
    COLUMN_STATUS,
    COLUMNS,
};
constexpr f32 COLUMN_WIDTHS[COLUMNS] = {40, 0, 80, 80, 100};  // the name fills the remaining space

// Shared by the headers and the party rows so that their columns line up. The fixed columns and
// their spacing take 40 + 100 + 80 + 80 + 4 * 2 = 308 of the width, and the name gets the rest,
// less the padding at the edges.
void LayOutColumns(FrameId row, const Coord2f & size) {
    constexpr f32 PADDING = 4, SPACING = 2;
    GmDockLayout layout(FrameMsgSize{{size.x, size.y}});
    layout.AddSpace(PADDING, FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT);
    // Cells docked to the right are placed from the edge inwards, so the status comes first and
    // the rating last, the reverse of their order on screen.
    for (const Column column : {COLUMN_RANK, COLUMN_STATUS, COLUMN_RECORD, COLUMN_RATING}) {
        const FrameId cell = FrameGetChild(row, column);
        // During the registration a party row has only a name cell, so the other columns may be
        // missing. They then take no space and the name widens.
        if (!cell || !FrameIsShown(cell)) continue;
        layout.Add(cell, column == COLUMN_RANK ? GM_DOCK_LEFT : GM_DOCK_RIGHT,
                   Coord2f{COLUMN_WIDTHS[column], size.y});
        layout.AddSpace(SPACING, column == COLUMN_RANK ? FRAME_MARGIN_LEFT : FRAME_MARGIN_RIGHT);
    }
    // The name has to be docked last, because it fills whatever the other cells have left over.
    layout.Add(FrameGetChild(row, COLUMN_NAME), GM_DOCK_FILL);
}

class CColumnHeaders final : public UiCtlInstance {
    // The first code after those of the cells, so the separator can't collide with a column.
    static constexpr u32 CHILD_SEPARATOR = COLUMNS;

    void OnCreate(FrameParam param) override {
        constexpr struct {
            u32 text, tip;
        } TEXTS[COLUMNS] = {{59851, 61752}, {59850, 61750}, {59853, 61751}, {59852, 61753}, {61754, 61755}},
          GUILD_NAME_TEXTS = {59849, 61749};
        // Only the heading and the tip of the name column differ for guild tournaments; all other
        // columns use the same texts in both cases.
        const bool isForGuilds = param.ValueOr(0u);
        for (u32 column = 0; column < COLUMNS; ++column) {
            const auto & texts = isForGuilds && column == COLUMN_NAME ? GUILD_NAME_TEXTS : TEXTS[column];
            const FrameId cell = FrameCreate(
                Id(), CTLTEXT_STYLE_SINGLE_LINE | (column == COLUMN_NAME ? 0 : CTLTEXT_STYLE_CENTRE), column,
                CtlTextProc, TextEncode(TextId{texts.text}));
            const CodedChar * const tip = TextEncode(TextId{texts.tip});
            FrameSetTextStyle(cell, CONST_STYLE_LABEL);
            FrameSetMouseFlags(cell, FRAME_MOUSE_HOVER);
            UiTipSet(cell, tip, UI_TIP_NARROW);
        }
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_SEPARATOR, UiCtlSeparatorProc);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 PADDING = 6;
        msg.size = {msg.limit.x, FrameGetFontHeight(Id()) + PADDING};
    }
    // The separator is measured first and then set along the bottom edge, as y grows upwards here.
    // The cells use the full height, so the separator lies within their area and not below it.
    void OnSize(const FrameMsgSize & msg) override {
        const f32 separatorHeight = FrameCalcSize(Child(CHILD_SEPARATOR), {msg.size.x, 0}).y;
        LayOutColumns(Id(), msg.size);
        FrameSetRect(Child(CHILD_SEPARATOR), {0, 0}, {msg.size.x, separatorHeight});
    }
};

// --- row of a party

struct PartyRow {  // createParam
    enum PairPosition : u8 {
        FIRST_OF_PAIR,   // upper one of two opponents
        SECOND_OF_PAIR,  // lower one
        UNPAIRED,
    };
    const TournamentParty * party;
    Group group;
    Stage stage;
    PairPosition pair;
    bool isDimmed = false;  // every other pair has a darker background
};

// Turns a party's status into text by using it as an index. The table has 14 entries, so a status
// of 14 or more falls back to the text of status 0 and never reads past the end.
const CodedChar * GetStatusText(u32 status) {
    static constexpr u32 TEXTS[] = {100298, 61760, 61761, 61762, 61763,  63121, 63126,
                                    61764,  61765, 63123, 63122, 100298, 63125, 63247};
    return TextEncode(TextId{status < ArrayLength(TEXTS) ? TEXTS[status] : TEXTS[0]});
}

class CPartyRow final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

private:
    static constexpr f32 HEIGHT = 32;

    void OnCreate(FrameParam param) override;
    // The column serves as the child code, by which LayOutColumns later finds the cell. The name
    // is the one column without the centre style, as in the headers.
    void AddCell(Column column, const CodedChar * text, u32 color) {
        const u32 centreStyle = column == COLUMN_NAME ? 0 : CTLTEXT_STYLE_CENTRE;
        const FrameId cell = FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE | CTLTEXT_STYLE_MIDDLE | centreStyle,
                                         column, CtlTextProc, text);
        CtlTextSetColor(cell, color);
    }
    // Makes room on the left for the bracket and puts the 4 units of spacing only on the outer
    // side of a pair: above the first row and below the second. The two rows thus touch, and
    // neighbouring pairs are set apart. Unpaired rows keep the insets they were given.
    void OnInsets(FrameMsgInsets & msg) override {
        constexpr f32 BRACKET_WIDTH = 11, PAIR_SPACING = 4;
        if (m_pairPosition == PartyRow::UNPAIRED) return;
        msg.insets = {.left = BRACKET_WIDTH,
                      .bottom = m_pairPosition == PartyRow::SECOND_OF_PAIR ? PAIR_SPACING : 0,
                      .right = 0,
                      .top = m_pairPosition == PartyRow::FIRST_OF_PAIR ? PAIR_SPACING : 0};
    }
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {msg.limit.x, HEIGHT}; }
    void OnSize(const FrameMsgSize & msg) override { LayOutColumns(Id(), msg.size); }

    PartyRow::PairPosition m_pairPosition = PartyRow::UNPAIRED;
    bool m_isDimmed = false;
};

// Builds the cells once from the party's current data. A row has no way to update itself; the page
// clears the list and creates new rows on each refresh.
void CPartyRow::OnCreate(FrameParam param) {
    constexpr TextId TEXT_TAGGED{2654}, TEXT_SEEDED{61757}, TEXT_UNSEEDED{64873}, TEXT_NO_RANK{63455},
        TEXT_RECORD{59857}, TEXT_RATING{59855};
    if (!VERIFY(param.Is<PartyRow>())) return;
    const PartyRow & row = *param.As<PartyRow>();
    const TournamentParty & party = *row.party;
    // In the finals the active parties have a group of their own, so the group of all ranks below
    // it is greyed to stand back. Once the tournament has ended, that group is the only one and
    // gets the normal colour.
    const u32 color = row.group == GROUP_FINAL && row.stage == STAGE_FINALS ? UI_GREY : UI_OFF_WHITE;
    m_pairPosition = row.pair;
    m_isDimmed = row.isDimmed;
    FrameIgnoreMouse(Id());
    // The name is built in layers: first the name with or without the tag, then that coded text is
    // placed into the seeded or unseeded text. During the registration a party without a seed
    // keeps the plain form.
    const CodedChar * name =
        party.tag.empty()
            ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, party.name.c_str()}})
            : TextEncode(TEXT_TAGGED, {{TEXT_STR1, party.name.c_str()}, {TEXT_STR2, party.tag.c_str()}});
    if (party.seed)
        name = TextEncode(TEXT_SEEDED, {{TEXT_CODED1, name}, {TEXT_NUM1, party.seed}});
    else if (row.stage != STAGE_REGISTRATION)
        name = TextEncode(TEXT_UNSEEDED, {{TEXT_CODED1, name}});
    AddCell(COLUMN_NAME, name, color);
    // Before the first round there is no score to show, so the name remains the only cell.
    if (row.stage == STAGE_REGISTRATION) return;
    const TournamentScore & score = row.group == GROUP_ACTIVE ? party.roundsScore : party.finalScore;
    char16_t points[12];
    // Padded with zeros to at least three digits, so 7 becomes 007. The buffer also holds the
    // longest 32-bit value, ten digits and the terminator.
    StrPrintf(points, ArrayLength(points), u"%03u", score.points);
    // Rank 0 means that the party has no rank yet and shows a substitute text in place of the
    // number.
    AddCell(COLUMN_RANK,
            party.rank ? TextEncode(TEXT_NUMBER, {{TEXT_NUM1, party.rank}}) : TextEncode(TEXT_NO_RANK),
            color);
    // Byes count as wins in the record: 3 wins and 1 bye are shown as 4 won.
    AddCell(
        COLUMN_RECORD,
        TextEncode(TEXT_RECORD,
                   {{TEXT_NUM1, score.won + score.byes}, {TEXT_NUM2, score.lost}, {TEXT_NUM3, score.drawn}}),
        color);
    AddCell(COLUMN_RATING, TextEncode(TEXT_RATING, {{TEXT_NUM1, score.rating}, {TEXT_STR1, points}}), color);
    AddCell(COLUMN_STATUS, GetStatusText(party.status), color);
}

// Draws the background and the bracket of paired rows, each only when its layer is requested. It
// works on the outer rectangle because the bracket lies in the area that OnInsets keeps free of
// cells.
void CPartyRow::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 NORMAL_COLOR = 0x40FFFFFF, DIMMED_COLOR = 0x20FFFFFF;
    constexpr f32 BRACKET_SIZE = 48, BORDER = 3, PADDING = 4;
    if (m_pairPosition == PartyRow::UNPAIRED) return;
    const Rect2f & rect = draw.outerRect;
    const bool isFirst = m_pairPosition == PartyRow::FIRST_OF_PAIR;
    if (draw.Has(FRAME_LAYER_BACKGROUND))
        FrameContentAddColor(Id(), {rect.x0 + PADDING, rect.y0, rect.x1 - PADDING, rect.y1},
                             m_isDimmed ? DIMMED_COLOR : NORMAL_COLOR, FRAME_LAYER_BACKGROUND);
    if (!draw.Has(FRAME_LAYER_BACKGROUND_3)) return;
    // Each of two opponents draws its half of the bracket that connects them.
    const u32 halfHeight = ATN_ART_PAIR.dims.y / 2;
    // The first row takes the upper half of the image and stops 3 units below its top edge; the
    // second takes the lower half and starts 3 units above its bottom edge. On the side where the
    // rows meet, both halves reach the edge, so they join into one bracket.
    UiArtDrawPart(Id(),
                  {rect.x0, isFirst ? rect.y0 : rect.y0 + BORDER, rect.x0 + BRACKET_SIZE,
                   isFirst ? rect.y1 - BORDER : rect.y1},
                  ATN_ART_PAIR, {{0, isFirst ? 0 : halfHeight}, {ATN_ART_PAIR.dims.x, halfHeight}},
                  FRAME_LAYER_BACKGROUND_3);
}

// --- sort menu

UiArtList s_sortIcons(ATN_ART_SORTS), s_menuBackgrounds(GM_ART_MENU_BACKGROUND);

// Draws the sort menu's button and also the icons of its entries. It handles only the parts listed
// here; other parts and messages go on to the drop menu button, which the class query names as the
// base.
void SortIconProc(const FrameMsg & msg) {
    constexpr Coord2f ICON_SIZE = {24, 24};
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = UiCtlDropMenuBtnProc; return;
    // The art lists are opened and closed with the frame class, not with each frame, so all frames
    // of the class share them.
    case FrameMsgClassInit::ID: s_sortIcons.Open(), s_menuBackgrounds.Open(); return;
    case FrameMsgClassShutdown::ID: s_sortIcons.Close(), s_menuBackgrounds.Close(); return;
    case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = ICON_SIZE; return;
    case FrameMsgContentRequest::ID: {
        const auto & part = msg.Data<FrameMsgContentRequest>();
        // The icons are stored in pairs, closed and then open: sorting by rank uses 0 and 1,
        // sorting by match 2 and 3. The open part below therefore adds 1.
        const u32 icon = part.value == ATN_SORT_BY_RANK ? 0 : 2;
        switch (part.part) {
        case UI_DROP_MENU_PART_BACKGROUND_OPEN:
            s_menuBackgrounds.Draw(msg.frame, part.rect, GM_MENU_BACKGROUND_OPEN, part.layer, part.model);
            return;
        case UI_DROP_MENU_PART_BACKGROUND:
            s_menuBackgrounds.Draw(msg.frame, part.rect, GM_MENU_BACKGROUND, part.layer, part.model);
            return;
        case UI_DROP_MENU_PART_HOVERED:
            UiArtDraw(msg.frame, part.rect, SKIN_HOVER, part.layer, UI_ART_MODULATE, part.model);
            return;
        case UI_DROP_MENU_PART_ICON_OPEN:
            s_sortIcons.Draw(msg.frame, part.rect, icon + 1, part.layer, part.model);
            return;
        case UI_DROP_MENU_PART_ICON:
            s_sortIcons.Draw(msg.frame, part.rect, icon, part.layer, part.model);
            return;
        }
        break;
    }
    }
    FrameCallBaseProc(msg);
}

// --- page

class CPartiesPage final : public UiCtlInstance {
public:
    // The button's visibility also tells Refresh where to go if the tournament disappears: with
    // the button hidden there is no list to return to, and the page asks to be closed.
    void HideBackButton() {
        FrameShow(Child(CHILD_BACK), false);
        FrameInvalidateLayout(Id());
    }

private:
    enum ChildCode : u32 {
        CHILD_DETAIL,
        CHILD_BACK,
        CHILD_CLOSE,
        CHILD_STATE,
        CHILD_INSTANCES,
        CHILD_SORT,
        CHILD_PARTIES,
        CHILD_NO_PARTIES,
    };

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnSetTournament(const AtnSetTournament & msg);
    void Refresh();
    void UpdateStateText(const Tournament & tournament);
    void UpdateInstances(const Tournament & tournament);
    void UpdateParties(const Tournament & tournament);

    void AddPartiesByRank(Group group, Stage stage);
    void AddPartiesByMatch(Group group, Stage stage);
    void AddParty(const PartyRow & row);
    FrameId GetOrCreateList(Group group, Stage stage);

    // Tournament 0 stands for the list. The page doesn't switch by itself; it notifies its parent,
    // which decides what is shown.
    void ReturnToList() { Notify(AtnViewRequested{0}); }
    void RequestClose() { Notify(AtnCloseRequested{}); }
    // List items count from 0 and instances from 1, so item 2 requests instance 3. The parent
    // answers with AtnSetTournament, and only then does m_instance change.
    void OnInstanceSelected(const ListSelected & selected) {
        Notify(AtnViewRequested{m_tournament, selected.item + 1});
    }
    void FillSortMenu();
    // The preference is the only place where the order is kept, so it has to be written before the
    // menu and the list are updated from it.
    void OnSortChosen(const MenuChosen & chosen) {
        PrefSetValue(PREF_VALUE_AUTO_TOURN_PARTY_SORT, static_cast<u32>(chosen.value));
        UpdateSortMenu();
        Refresh();
    }
    void UpdateSortMenu() {
        constexpr TextId TEXT_BY_RANK{64054}, TEXT_BY_MATCH{64052};
        UiCtlDropMenuSetValue(Child(CHILD_SORT), IsSortedByRank() ? ATN_SORT_BY_RANK : ATN_SORT_BY_MATCH);
        UiTipSet(UiCtlDropMenuGetBtn(Child(CHILD_SORT)),
                 TextEncode(IsSortedByRank() ? TEXT_BY_RANK : TEXT_BY_MATCH));
    }
    void OnGroupNotify(const ItemNotified & notify);
    // Any stored value other than ATN_SORT_BY_MATCH counts as sorting by rank, so an unexpected
    // value still gives a valid order.
    bool IsSortedByRank() const {
        return PrefGetValue(PREF_VALUE_AUTO_TOURN_PARTY_SORT) != ATN_SORT_BY_MATCH;
    }

    // Both are 0 until the first AtnSetTournament, and Refresh does nothing while m_tournament is
    // 0. Instances count from 1.
    u32 m_tournament = 0, m_instance = 0;
};

void CPartiesPage::OnCreate(FrameParam) {
    constexpr TextId TEXT_BACK{27}, TEXT_CLOSE{40};
    // These are static because the child frames are given their addresses, which then stay valid
    // after this method returns.
    static const CtlViewPage PARTIES_PAGE = {.styles = FRAME_STYLE_NONE, .proc = CtlFrameListProc},
                             NO_PARTIES_PAGE = {.styles = FRAME_STYLE_NONE, .proc = CtlTextProc};
    static const UiDropMenuIcon MENU_ICON = {SortIconProc, ATN_SORT_BY_MATCH};
    FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_DETAIL, AtnDetailProc);
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_BACK, UiCtlBtnProc, TextEncode(TEXT_BACK));
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_CLOSE, UiCtlBtnProc, TextEncode(TEXT_CLOSE));
    FrameSetTextStyle(
        FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | CTLTEXT_STYLE_SINGLE_LINE, CHILD_STATE, CtlTextProc),
        CONST_STYLE_HEADER_2);
    FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_INSTANCES, UiCtlDropListProc);
    FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_SORT, UiCtlDropMenuProc, &MENU_ICON);
    FrameSubclass(FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_PARTIES, UiCtlViewProc, &PARTIES_PAGE),
                  UiCtlPanelSkinProc);
    FrameSubclass(
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_NO_PARTIES, UiCtlViewProc, &NO_PARTIES_PAGE),
        UiCtlPanelSkinProc);
    HandleChild(CHILD_BACK, &CPartiesPage::ReturnToList);
    HandleChild(CHILD_CLOSE, &CPartiesPage::RequestClose);
    HandleChild(CHILD_INSTANCES, &CPartiesPage::OnInstanceSelected);
    // The sort menu has two handlers: its entries are added when it opens, and a choice is stored
    // when one is made.
    HandleChild<MenuOpened>(CHILD_SORT, &CPartiesPage::FillSortMenu);
    HandleChild(CHILD_SORT, &CPartiesPage::OnSortChosen);
    HandleChild(CHILD_PARTIES, &CPartiesPage::OnGroupNotify);
    Handle<AtnSetTournament>(&CPartiesPage::OnSetTournament);
    Handle<AtnRefresh>(&CPartiesPage::Refresh);
    // Needs the sort menu created above, since it sets the menu's value and the tip of its button.
    UpdateSortMenu();
}

void CPartiesPage::OnSetTournament(const AtnSetTournament & msg) {
    m_tournament = msg.tournament;
    m_instance = msg.instance;
    FrameSend(Child(CHILD_DETAIL), AtnSetTournament{m_tournament});
    Refresh();
}

// Brings the whole page up to date with the client's data. It runs for a new tournament or
// instance, a new sort order and each AtnRefresh, so everything it calls must cope with being
// repeated.
void CPartiesPage::Refresh() {
    if (!m_tournament) return;
    const Tournament * const tournament = MissionCliGetTournament(m_tournament);
    if (!tournament) {  // the server has removed the tournament
        const bool hasList = FrameIsShown(Child(CHILD_BACK));
        return hasList ? ReturnToList() : RequestClose();
    }
    // Working on a copy gives all the updates below the same values, even if the client's record
    // changes or goes away in the meantime.
    const Tournament tournamentCopy = *tournament;
    FrameSend(Child(CHILD_DETAIL), AtnRefresh{});
    UpdateStateText(tournamentCopy);
    UpdateInstances(tournamentCopy);
    UpdateParties(tournamentCopy);
    FrameInvalidateLayout(Id());
}

// Upcoming and cancelled tournaments both read as closed, and the registration period as open. In
// any other period the round text, whose form depends on roundKind, is placed into the surrounding
// text.
void CPartiesPage::UpdateStateText(const Tournament & tournament) {
    constexpr TextId TEXT_REGISTRATION_CLOSED{59860}, TEXT_REGISTRATION_OPEN{59858}, TEXT_ROUND{73505};
    const CodedChar * const round =
        TextEncode(ConstTournamentFormatRound(tournament.roundKind),
                   {{TEXT_NUM1, tournament.roundCount}, {TEXT_NUM2, tournament.currentRound}});
    const bool isClosed =
        tournament.period == TOURNAMENT_UPCOMING || tournament.period == TOURNAMENT_CANCELED;
    CtlTextSetCodedText(Child(CHILD_STATE), isClosed ? TextEncode(TEXT_REGISTRATION_CLOSED)
                                            : tournament.period == TOURNAMENT_REGISTRATION
                                                ? TextEncode(TEXT_REGISTRATION_OPEN)
                                                : TextEncode(TEXT_ROUND, {{TEXT_CODED1, round}}));
}

void CPartiesPage::UpdateInstances(const Tournament & tournament) {
    constexpr TextId TEXT_OWN_HALL{63060}, TEXT_HALL{63059}, TEXT_HALL_REGISTRATION{63454};
    const FrameId instances = Child(CHILD_INSTANCES);
    const bool isRegistration = GetStage(tournament) == STAGE_REGISTRATION;
    const u32 ownInstance = MissionCliTournamentGetOwnInstance(tournament.id);
    // Visibility is set before the early return below, so it stays right even while the player has
    // the list open.
    FrameShow(instances, tournament.instanceCount != 0);
    FrameShow(Child(CHILD_SORT), !isRegistration && tournament.instanceCount);
    if (CtlDropListIsOpen(instances)) return;  // do not change the list while the player selects an instance
    CtlDropListClear(instances);
    // Instance i becomes item i - 1. During the registration even the player's own hall gets the
    // neutral text. An own instance of 0 matches no item, as the loop starts at 1.
    for (u32 i = 1; i <= tournament.instanceCount; ++i)
        CtlDropListAddItem(instances, TextEncode(isRegistration     ? TEXT_HALL_REGISTRATION
                                                 : i == ownInstance ? TEXT_OWN_HALL
                                                                    : TEXT_HALL,
                                                 {{TEXT_NUM1, i}}));
    // Clearing the list has dropped the selection, so it's set again here. An instance beyond the
    // current count selects nothing.
    if (m_instance && m_instance <= tournament.instanceCount)
        CtlDropListSetSelection(instances, m_instance - 1);
}

void CPartiesPage::FillSortMenu() {
    constexpr TextId TEXT_BY_RANK{64053}, TEXT_BY_MATCH{64051};
    const FrameId menu = Child(CHILD_SORT);
    // The icon's value reaches SortIconProc as part.value and picks the image there, so it has to
    // match the entry's own value.
    UiCtlDropMenuAddEntry(menu, {.value = ATN_SORT_BY_RANK,
                                 .icon = {SortIconProc, ATN_SORT_BY_RANK},
                                 .text = TextEncode(TEXT_BY_RANK)});
    UiCtlDropMenuAddEntry(menu, {.value = ATN_SORT_BY_MATCH,
                                 .icon = {SortIconProc, ATN_SORT_BY_MATCH},
                                 .text = TextEncode(TEXT_BY_MATCH)});
}

// --- list of parties

void CPartiesPage::UpdateParties(const Tournament & tournament) {
    constexpr TextId TEXT_NO_PARTIES_YET{61758}, TEXT_NO_PARTIES{61759};
    const Stage stage = GetStage(tournament);
    const bool hasParties = MissionCliGetTournamentPartyCount(m_tournament, m_instance) != 0;
    // The groups are found by their code and reused, so without clearing them first each refresh
    // would append the parties again below the old rows.
    CtlFrameListClear(Child(CHILD_PARTIES));
    FrameShow(Child(CHILD_PARTIES), hasParties);
    FrameShow(Child(CHILD_NO_PARTIES), !hasParties);
    CtlTextSetCodedText(CtlViewGetPage(Child(CHILD_NO_PARTIES)),
                        TextEncode(stage == STAGE_REGISTRATION ? TEXT_NO_PARTIES_YET : TEXT_NO_PARTIES));
    if (!hasParties) return;
    CtlViewSetHeader(Child(CHILD_PARTIES), FRAME_STYLE_NONE, UiCtlInstanceProc<CColumnHeaders>,
                     &tournament.isForGuilds);
    CtlViewShowHeader(Child(CHILD_PARTIES), stage != STAGE_REGISTRATION);
    // The registration has one list without a heading and ignores the sort preference, whose menu
    // is hidden then.
    if (stage == STAGE_REGISTRATION) return AddPartiesByRank(GROUP_ALL, stage);
    const Group group = stage == STAGE_ENDED ? GROUP_FINAL : GROUP_ACTIVE;
    if (IsSortedByRank())
        AddPartiesByRank(group, stage);
    else
        AddPartiesByMatch(group, stage);
    // The finals show two groups: the active parties in the chosen order, then all parties by
    // rank. An active party thus appears in both, with a different score in each.
    if (stage == STAGE_FINALS) AddPartiesByRank(GROUP_FINAL, stage);
}

// Nothing is sorted here: the parties are listed in the order in which the client returns them,
// until it returns null. Inactive parties are left out of the active group only.
void CPartiesPage::AddPartiesByRank(Group group, Stage stage) {
    for (u32 i = 0; const TournamentParty * party = MissionCliGetTournamentParty(m_tournament, m_instance, i);
         ++i)
        if (group != GROUP_ACTIVE || party->isActive) AddParty({party, group, stage, PartyRow::UNPAIRED});
}

// Parties that are each other's opponents are shown as a pair, all others after them.
void CPartiesPage::AddPartiesByMatch(Group group, Stage stage) {
    constexpr u32 STATUS_BYE = 5;
    const auto getParty = [&](u32 index) {
        return MissionCliGetTournamentParty(m_tournament, m_instance, index);
    };
    std::vector<bool> isAdded(MissionCliGetTournamentPartyCount(m_tournament, m_instance));
    std::vector<u32> unpairedIndices;
    bool isDimmed = false;
    for (u32 i = 0; i < isAdded.size(); ++i) {
        const TournamentParty * const party = getParty(i);
        if (isAdded[i] || (group == GROUP_ACTIVE && !party->isActive)) continue;
        const u32 opponentIndex = static_cast<u32>(party->opponent);
        // A negative opponent means none. The signed value is tested because the cast above would
        // turn -1 into a huge index. A party that names itself is treated as having no opponent.
        const TournamentParty * const opponent =
            party->opponent >= 0 && opponentIndex != i ? getParty(opponentIndex) : nullptr;
        const bool bothHaveBye = opponent && party->status == STATUS_BYE && opponent->status == STATUS_BYE;
        // Both sides must name each other, otherwise a party could end up in two pairs. Two
        // parties that both have a bye aren't playing each other, even if their entries match.
        if (!opponent || opponent->opponent != static_cast<i32>(i) || bothHaveBye) {
            unpairedIndices.push_back(i);
            continue;
        }
        AddParty({party, group, stage, PartyRow::FIRST_OF_PAIR, isDimmed});
        AddParty({opponent, group, stage, PartyRow::SECOND_OF_PAIR, isDimmed});
        isAdded[i] = isAdded[opponentIndex] = true;
        // Flipped once per pair and not per row, so both opponents share a shade and the next pair
        // gets the other one.
        isDimmed = !isDimmed;
    }
    for (const u32 i : unpairedIndices) AddParty({getParty(i), group, stage, PartyRow::UNPAIRED});
}

// The item code is the party's index, found by its distance from the first party. This relies on
// the client keeping the parties of an instance in one contiguous array.
void CPartiesPage::AddParty(const PartyRow & row) {
    constexpr u32 FIRST_PARTY = 0;
    const FrameId list = GetOrCreateList(row.group, row.stage);
    CtlFrameListAddItem(
        list, FRAME_STYLE_NONE,
        static_cast<u32>(row.party - MissionCliGetTournamentParty(m_tournament, m_instance, FIRST_PARTY)),
        UiCtlInstanceProc<CPartyRow>, &row);
}

// Returns the preference that stores whether the player has closed the group.
PrefFlag GetGroupClosedPref(u32 group) {
    return group == GROUP_ACTIVE ? PREF_FLAG_TOURNAMENT_ACTIVE_CLOSED : PREF_FLAG_TOURNAMENT_FINAL_CLOSED;
}

// Returns the list that takes the rows of a group. GROUP_ALL is itself a frame list in the outer
// list, while the others are groups with a heading that contain one, hence the extra step through
// GmGroupGetList.
FrameId CPartiesPage::GetOrCreateList(Group group, Stage stage) {
    constexpr TextId TEXT_ACTIVE{73507}, TEXT_CURRENT_RANKS{73509}, TEXT_FINAL_RANKS{73508};
    const FrameId groupList = Child(CHILD_PARTIES);
    if (const FrameId existingGroup = CtlFrameListGetItemFrameId(groupList, group))
        return group == GROUP_ALL ? existingGroup : GmGroupGetList(existingGroup);
    if (group == GROUP_ALL) return CtlFrameListAddItem(groupList, FRAME_STYLE_NONE, group, CtlFrameListProc);
    const GmGroup groupParam = {.name = TextEncode(group == GROUP_ACTIVE   ? TEXT_ACTIVE
                                                   : stage == STAGE_FINALS ? TEXT_CURRENT_RANKS
                                                                           : TEXT_FINAL_RANKS),
                                .isOpen = !PrefGetFlag(GetGroupClosedPref(group))};
    return GmGroupGetList(
        CtlFrameListAddItem(groupList, GM_GROUP_NO_INDENT, group, GmGroupProc, &groupParam));
}

// Saves the state under the inverse meaning, closed instead of open. As each refresh creates the
// groups anew, the flag is what keeps a closed group closed.
void CPartiesPage::OnGroupNotify(const ItemNotified & notify) {
    if (const auto * opened = notify.notification.As<GroupOpened>())
        PrefSetFlag(GetGroupClosedPref(notify.item), !opened->isOpen);
}

void CPartiesPage::OnSize(const FrameMsgSize & msg) {
    constexpr GmDockLayout::Params BUTTON_SIZE = GmDockLayout::MinWidth(120);
    const f32 lineHeight = FrameGetFontHeight(Id()), spacing = lineHeight / 2;
    const f32 buttonHeight = FrameCalcSize(Child(CHILD_CLOSE)).y;
    GmDockLayout buttons(FrameMsgSize{{msg.size.x, buttonHeight}});
    // Docked first and so outermost; the back button goes to its left.
    buttons.Add(Child(CHILD_CLOSE), GM_DOCK_RIGHT, BUTTON_SIZE);
    buttons.Add(Child(CHILD_BACK), GM_DOCK_RIGHT, BUTTON_SIZE);
    GmDockLayout layout(msg);
    layout.Add(Child(CHILD_DETAIL), GM_DOCK_TOP_ROW);
    layout.AddSpace(lineHeight, FRAME_MARGIN_TOP);
    // y grows upwards, so y1 is the upper edge of the space left below the details.
    const f32 top = layout.FreeArea().y1;
    f32 toolbarHeight = 0;
    for (const u32 code : {CHILD_STATE, CHILD_INSTANCES, CHILD_SORT})
        if (FrameIsShown(Child(code))) toolbarHeight = std::max(toolbarHeight, FrameCalcSize(Child(code)).y);
    f32 right = msg.size.x;
    // Goes from right to left. A hidden control leaves the right edge as it was, so the instance
    // list moves to the border when the sort menu is hidden. The state text always starts at the
    // left.
    for (const u32 code : {CHILD_SORT, CHILD_INSTANCES, CHILD_STATE}) {
        if (!FrameIsShown(Child(code))) continue;
        const Coord2f size = FrameCalcSize(Child(code));
        const f32 x = code == CHILD_STATE ? 0 : right - size.x;
        // Centres each control in the toolbar's height: with top 400, a toolbar of 30 and a
        // control of 20, y is 375, which leaves 5 free above and below.
        FrameSetRect(Child(code), {x, top - (toolbarHeight + size.y) / 2}, size);
        right = x - spacing;
    }
    layout.AddSpace(toolbarHeight + spacing, FRAME_MARGIN_TOP);
    layout.AddSpace(buttonHeight + lineHeight, FRAME_MARGIN_BOTTOM);
    // Both views get the same area, since UpdateParties shows only one of them at a time.
    for (const u32 code : {CHILD_PARTIES, CHILD_NO_PARTIES}) layout.Add(Child(code), GM_DOCK_FILL);
}

}  // namespace

void AtnPartiesProc(const FrameMsg & msg) { UiCtlInstanceProc<CPartiesPage>(msg); }
void AtnPartiesHideBackButton(FrameId parties) { CtlCall(parties, &CPartiesPage::HideBackButton); }
