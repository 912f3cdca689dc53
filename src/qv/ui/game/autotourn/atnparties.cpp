// Who takes part in one instance of a tournament. While it is played, those who fight each other stand together.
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

constexpr u32 PART = FRAME_STYLE_RELAYOUT_PARENT;

enum Stage : u32 {
    STAGE_REGISTERS,
    STAGE_ROUNDS,  // in which all play
    STAGE_FINALS,
    STAGE_OVER,
};
Stage StageOf(const Tournament & it) {
    if (it.period == TOURNAMENT_REGISTRATION) return STAGE_REGISTERS;
    return !it.round ? STAGE_ROUNDS : it.round < it.roundCount ? STAGE_FINALS : STAGE_OVER;
}

enum Group : u32 {
    GROUP_ALL,  // without a heading
    GROUP_ACTIVE,
    GROUP_FINAL,
};

// --- the columns, from the left. The name has the rest

enum Column : u32 {
    COLUMN_RANK,
    COLUMN_NAME,
    COLUMN_RATING,
    COLUMN_RECORD,
    COLUMN_STATUS,
    COLUMNS,
};
constexpr f32 WIDTHS[COLUMNS] = {40, 0, 80, 80, 100};

void PlaceColumns(FrameId row, const Coord2f & size) {
    constexpr f32 ENDS = 4, GAP = 2;
    GmDockLayout place(FrameMsgSize{{size.x, size.y}});
    place.AddSpace(ENDS, FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT);
    for (const Column column : {COLUMN_RANK, COLUMN_STATUS, COLUMN_RECORD, COLUMN_RATING}) {
        const FrameId cell = FrameGetChild(row, column);
        if (!cell || !FrameIsShown(cell)) continue;
        place.Add(cell, column == COLUMN_RANK ? GM_DOCK_LEFT : GM_DOCK_RIGHT,
                  Coord2f{WIDTHS[column], size.y});
        place.AddSpace(GAP, column == COLUMN_RANK ? FRAME_MARGIN_LEFT : FRAME_MARGIN_RIGHT);
    }
    place.Add(FrameGetChild(row, COLUMN_NAME), GM_DOCK_FILL);
}

class CHeader final : public UiCtlInstance {
    static constexpr u32 CHILD_LINE = COLUMNS;

    void OnCreate(FrameParam param) override {
        constexpr struct {
            u32 text, tip;
        } TEXTS[COLUMNS] = {{59851, 61752}, {59850, 61750}, {59853, 61751}, {59852, 61753}, {61754, 61755}},
          GUILDS = {59849, 61749};
        const bool isForGuilds = param.Or(0u);
        for (u32 column = 0; column < COLUMNS; ++column) {
            const auto & it = isForGuilds && column == COLUMN_NAME ? GUILDS : TEXTS[column];
            const FrameId cell = FrameCreate(
                Id(), CTLTEXT_STYLE_SINGLE_LINE | (column == COLUMN_NAME ? 0 : CTLTEXT_STYLE_CENTRE), column,
                CtlTextProc, TextEncode(TextId{it.text}));
            const CodedChar * const tip = TextEncode(TextId{it.tip});
            FrameSetTextStyle(cell, CONST_STYLE_LABEL);
            FrameSetMouseFlags(cell, FRAME_MOUSE_HOVER, FRAME_MOUSE_NONE);
            UiTipSet(cell, tip, UI_TIP_NARROW);
        }
        FrameCreate(Id(), 0, CHILD_LINE, UiCtlSeparatorProc);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 AIR = 6;
        msg.size = {msg.limit.x, FrameGetFontHeight(Id()) + AIR};
    }
    void OnSize(const FrameMsgSize & msg) override {
        const f32 line = FrameCalcSize(Child(CHILD_LINE), {msg.size.x, 0}).y;
        PlaceColumns(Id(), msg.size);
        FrameSetRect(Child(CHILD_LINE), {0, 0}, {msg.size.x, line});
    }
};

// --- a party

struct Row {  // createParam
    enum Pair : u8 {
        FIRST,  // of two that fight each other,
        SECOND,
        ALONE,
    };
    const TournamentParty * party;
    Group group;
    Stage stage;
    Pair pair;
    bool isPale;  // every other pair is
};

const CodedChar * StatusOf(u32 status) {
    static constexpr u32 TEXTS[] = {100298, 61760, 61761, 61762, 61763,  63121, 63126,
                                    61764,  61765, 63123, 63122, 100298, 63125, 63247};
    return TextEncode(TextId{status < ArrayLength(TEXTS) ? TEXTS[status] : TEXTS[0]});
}

class CParty final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

private:
    static constexpr f32 HEIGHT = 32;

    void OnCreate(FrameParam param) override;
    void AddCell(Column column, const CodedChar * text, u32 color) {
        const u32 centre = column == COLUMN_NAME ? 0 : CTLTEXT_STYLE_CENTRE;
        const FrameId cell = FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE | CTLTEXT_STYLE_MIDDLE | centre,
                                         column, CtlTextProc, text);
        CtlTextSetColor(cell, color);
    }
    void OnInsets(FrameMsgInsets & msg) override {
        constexpr f32 LEFT = 11, APART = 4;
        if (m_pair == Row::ALONE) return;
        msg.insets = {LEFT, m_pair == Row::SECOND ? APART : 0, 0, m_pair == Row::FIRST ? APART : 0};
    }
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {msg.limit.x, HEIGHT}; }
    void OnSize(const FrameMsgSize & msg) override { PlaceColumns(Id(), msg.size); }

    Row::Pair m_pair = Row::ALONE;
    bool m_isPale = false;
};

void CParty::OnCreate(FrameParam param) {
    constexpr TextId TEXT_TAGGED{2654}, TEXT_SEEDED{61757}, TEXT_UNSEEDED{64873}, TEXT_NO_RANK{63455},
        TEXT_RECORD{59857}, TEXT_RATING{59855};
    if (!VERIFY(param.Is<Row>())) return;
    const Row & row = *param.As<Row>();
    const TournamentParty & party = *row.party;
    const u32 color = row.group == GROUP_FINAL && row.stage == STAGE_FINALS ? UI_GREY : UI_OFF_WHITE;
    m_pair = row.pair;
    m_isPale = row.isPale;
    FrameIgnoreMouse(Id());
    const CodedChar * name =
        party.tag.empty()
            ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, party.name.c_str()}})
            : TextEncode(TEXT_TAGGED, {{TEXT_STR1, party.name.c_str()}, {TEXT_STR2, party.tag.c_str()}});
    if (party.seed)
        name = TextEncode(TEXT_SEEDED, {{TEXT_CODED1, name}, {TEXT_NUM1, party.seed}});
    else if (row.stage != STAGE_REGISTERS)
        name = TextEncode(TEXT_UNSEEDED, {{TEXT_CODED1, name}});
    AddCell(COLUMN_NAME, name, color);
    if (row.stage == STAGE_REGISTERS) return;
    const TournamentScore & score = row.group == GROUP_ACTIVE ? party.rounds : party.final;
    char16_t points[12];
    StrPrintf(points, ArrayLength(points), u"%03u", score.points);
    AddCell(COLUMN_RANK,
            party.rank ? TextEncode(TEXT_NUMBER, {{TEXT_NUM1, party.rank}}) : TextEncode(TEXT_NO_RANK),
            color);
    AddCell(
        COLUMN_RECORD,
        TextEncode(TEXT_RECORD,
                   {{TEXT_NUM1, score.won + score.byes}, {TEXT_NUM2, score.lost}, {TEXT_NUM3, score.drawn}}),
        color);
    AddCell(COLUMN_RATING, TextEncode(TEXT_RATING, {{TEXT_NUM1, score.rating}, {TEXT_STR1, points}}), color);
    AddCell(COLUMN_STATUS, StatusOf(party.status), color);
}

// Each of a pair draws its half of what joins them.
void CParty::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 STRONG = 0x40FFFFFF, PALE = 0x20FFFFFF;
    constexpr f32 BRACKET = 48, RIM = 3, ENDS = 4;
    if (m_pair == Row::ALONE) return;
    const Rect2f & rect = draw.outer;
    const bool isFirst = m_pair == Row::FIRST;
    if (draw.Has(FRAME_LAYER_BACKGROUND))
        FrameContentAddColor(Id(), {rect.x0 + ENDS, rect.y0, rect.x1 - ENDS, rect.y1},
                             m_isPale ? PALE : STRONG, FRAME_LAYER_BACKGROUND);
    if (!draw.Has(FRAME_LAYER_BACKGROUND_3)) return;
    const u32 half = ATN_ART_PAIR.dims.y / 2;
    UiArtDrawPart(
        Id(),
        {rect.x0, isFirst ? rect.y0 : rect.y0 + RIM, rect.x0 + BRACKET, isFirst ? rect.y1 - RIM : rect.y1},
        ATN_ART_PAIR, {{0, isFirst ? 0 : half}, {ATN_ART_PAIR.dims.x, half}}, FRAME_LAYER_BACKGROUND_3);
}

// --- the button by which they are sorted

UiArtList s_sorts(ATN_ART_SORTS), s_sortGrounds(GM_ART_MENU_BACKGROUND);

void SortIconProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = UiCtlDropMenuBtnProc; return;
    case FrameMsgClassInit::ID: s_sorts.Open(), s_sortGrounds.Open(); return;
    case FrameMsgClassShutdown::ID: s_sorts.Close(), s_sortGrounds.Close(); return;
    case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = {24, 24}; return;
    case FrameMsgContentRequest::ID: {
        const auto & part = msg.Data<FrameMsgContentRequest>();
        const u32 icon = part.value == ATN_SORT_BY_RANK ? 0 : 2;
        switch (part.kind) {
        case UI_DROP_MENU_PART_BACKGROUND_OPEN:
            s_sortGrounds.Draw(msg.frame, part.rect, 2, part.layer, part.model);
            return;
        case UI_DROP_MENU_PART_BACKGROUND:
            s_sortGrounds.Draw(msg.frame, part.rect, 1, part.layer, part.model);
            return;
        case UI_DROP_MENU_PART_HOVERED:
            UiArtDraw(msg.frame, part.rect, SKIN_HOVER, part.layer, UI_ART_MODULATE, part.model);
            return;
        case UI_DROP_MENU_PART_ICON_OPEN:
            s_sorts.Draw(msg.frame, part.rect, icon + 1, part.layer, part.model);
            return;
        case UI_DROP_MENU_PART_ICON: s_sorts.Draw(msg.frame, part.rect, icon, part.layer, part.model); return;
        }
        break;
    }
    }
    FrameCallBaseProc(msg);
}

// --- the page

class CParties final : public UiCtlInstance {
public:
    void HideBack() {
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
        CHILD_NOBODY,
    };

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnSet(const AtnSet & set);
    void Refresh();
    void ShowState(const Tournament & it);
    void ShowInstances(const Tournament & it);
    void ShowParties(const Tournament & it);

    void AddFlat(Group group, Stage stage);
    void AddPairs(Group group, Stage stage);
    void Add(const Row & row);
    FrameId ListOf(Group group, Stage stage);

    void OnBack() { Notify(AtnView{0}); }
    void OnCloseBtn() { Notify(AtnClose{}); }
    void OnInstance(const ListSelected & selected) { Notify(AtnView{m_tournament, selected.item + 1}); }
    void FillSorts();
    void OnSort(const MenuChosen & chosen) {
        PrefSetValue(PREF_VALUE_AUTO_TOURN_PARTY_SORT, static_cast<u32>(chosen.value));
        ShowSort();
        Refresh();
    }
    void ShowSort() {
        constexpr TextId TEXT_BY_RANK{64054}, TEXT_BY_MATCH{64052};
        UiCtlDropMenuSetValue(Child(CHILD_SORT), IsFlat() ? ATN_SORT_BY_RANK : ATN_SORT_BY_MATCH);
        UiTipSet(UiCtlDropMenuGetBtn(Child(CHILD_SORT)), TextEncode(IsFlat() ? TEXT_BY_RANK : TEXT_BY_MATCH));
    }
    void OnGroup(const ItemNotified & notify);
    bool IsFlat() const { return PrefGetValue(PREF_VALUE_AUTO_TOURN_PARTY_SORT) != ATN_SORT_BY_MATCH; }

    u32 m_tournament = 0, m_instance = 0;
};

void CParties::OnCreate(FrameParam) {
    constexpr TextId TEXT_BACK{27}, TEXT_CLOSE{40};
    static const CtlViewPage PARTIES = {0, CtlFrameListProc}, NOBODY = {0, CtlTextProc};
    static const UiDropMenuIcon ICON = {SortIconProc, ATN_SORT_BY_MATCH};
    FrameCreate(Id(), PART, CHILD_DETAIL, AtnDetailProc);
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_BACK, UiCtlBtnProc, TextEncode(TEXT_BACK));
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_CLOSE, UiCtlBtnProc, TextEncode(TEXT_CLOSE));
    FrameSetTextStyle(FrameCreate(Id(), PART | CTLTEXT_STYLE_SINGLE_LINE, CHILD_STATE, CtlTextProc),
                      CONST_STYLE_HEADER_2);
    FrameCreate(Id(), PART, CHILD_INSTANCES, UiCtlDropListProc);
    FrameCreate(Id(), PART, CHILD_SORT, UiCtlDropMenuProc, &ICON);
    FrameSubclass(FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_PARTIES, UiCtlViewProc, &PARTIES),
                  UiCtlPanelSkinProc);
    FrameSubclass(FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_NOBODY, UiCtlViewProc, &NOBODY),
                  UiCtlPanelSkinProc);
    HandleChild(CHILD_BACK, &CParties::OnBack);
    HandleChild(CHILD_CLOSE, &CParties::OnCloseBtn);
    HandleChild(CHILD_INSTANCES, &CParties::OnInstance);
    HandleChild<MenuOpened>(CHILD_SORT, &CParties::FillSorts);
    HandleChild(CHILD_SORT, &CParties::OnSort);
    HandleChild(CHILD_PARTIES, &CParties::OnGroup);
    Handle<AtnSet>(&CParties::OnSet);
    Handle<AtnRefresh>(&CParties::Refresh);
    ShowSort();
}

void CParties::OnSet(const AtnSet & set) {
    m_tournament = set.tournament;
    m_instance = set.instance;
    FrameSend(Child(CHILD_DETAIL), AtnSet{m_tournament});
    Refresh();
}

void CParties::Refresh() {
    if (!m_tournament) return;
    const Tournament * const it = MissionCliGetTournament(m_tournament);
    if (!it) {  // it is over, and forgotten
        const bool hasList = FrameIsShown(Child(CHILD_BACK));
        return hasList ? OnBack() : OnCloseBtn();
    }
    const Tournament now = *it;
    FrameSend(Child(CHILD_DETAIL), AtnRefresh{});
    ShowState(now);
    ShowInstances(now);
    ShowParties(now);
    FrameInvalidateLayout(Id());
}

void CParties::ShowState(const Tournament & it) {
    constexpr TextId TEXT_WAITS{59860}, TEXT_REGISTERS{59858}, TEXT_ROUND{73505};
    const CodedChar * const round = TextEncode(ConstTournamentFormatRound(it.roundKind),
                                               {{TEXT_NUM1, it.roundCount}, {TEXT_NUM2, it.round}});
    const bool waits = it.period == TOURNAMENT_UPCOMING || it.period == TOURNAMENT_CANCELED;
    CtlTextSetCodedText(Child(CHILD_STATE), waits ? TextEncode(TEXT_WAITS)
                                            : it.period == TOURNAMENT_REGISTRATION
                                                ? TextEncode(TEXT_REGISTERS)
                                                : TextEncode(TEXT_ROUND, {{TEXT_CODED1, round}}));
}

void CParties::ShowInstances(const Tournament & it) {
    constexpr TextId TEXT_OWN{63060}, TEXT_OTHER{63059}, TEXT_REGISTERS{63454};
    const FrameId instances = Child(CHILD_INSTANCES);
    const bool registers = StageOf(it) == STAGE_REGISTERS;
    const u32 own = MissionCliTournamentGetOwnInstance(it.id);
    FrameShow(instances, it.instanceCount != 0);
    FrameShow(Child(CHILD_SORT), !registers && it.instanceCount);
    if (CtlDropListIsOpen(instances)) return;  // the player chooses just now
    CtlDropListClear(instances);
    for (u32 i = 1; i <= it.instanceCount; ++i)
        CtlDropListAddItem(instances, TextEncode(registers  ? TEXT_REGISTERS
                                                 : i == own ? TEXT_OWN
                                                            : TEXT_OTHER,
                                                 {{TEXT_NUM1, i}}));
    if (m_instance && m_instance <= it.instanceCount) CtlDropListSetSelection(instances, m_instance - 1);
}

void CParties::FillSorts() {
    constexpr TextId TEXT_BY_RANK{64053}, TEXT_BY_MATCH{64051};
    const FrameId menu = Child(CHILD_SORT);
    UiCtlDropMenuAddEntry(menu,
                          {ATN_SORT_BY_RANK, {SortIconProc, ATN_SORT_BY_RANK}, TextEncode(TEXT_BY_RANK)});
    UiCtlDropMenuAddEntry(menu,
                          {ATN_SORT_BY_MATCH, {SortIconProc, ATN_SORT_BY_MATCH}, TextEncode(TEXT_BY_MATCH)});
}

// --- the parties

void CParties::ShowParties(const Tournament & it) {
    constexpr TextId TEXT_NOBODY_YET{61758}, TEXT_NOBODY{61759};
    const Stage stage = StageOf(it);
    const bool hasParties = MissionCliGetTournamentPartyCount(m_tournament, m_instance) != 0;
    CtlFrameListClear(Child(CHILD_PARTIES));
    FrameShow(Child(CHILD_PARTIES), hasParties);
    FrameShow(Child(CHILD_NOBODY), !hasParties);
    CtlTextSetCodedText(CtlViewGetPage(Child(CHILD_NOBODY)),
                        TextEncode(stage == STAGE_REGISTERS ? TEXT_NOBODY_YET : TEXT_NOBODY));
    if (!hasParties) return;
    CtlViewSetHeader(Child(CHILD_PARTIES), 0, UiCtlInstanceProc<CHeader>, &it.isForGuilds);
    CtlViewShowHeader(Child(CHILD_PARTIES), stage != STAGE_REGISTERS);
    if (stage == STAGE_REGISTERS) return AddFlat(GROUP_ALL, stage);
    const Group group = stage == STAGE_OVER ? GROUP_FINAL : GROUP_ACTIVE;
    if (IsFlat())
        AddFlat(group, stage);
    else
        AddPairs(group, stage);
    if (stage == STAGE_FINALS) AddFlat(GROUP_FINAL, stage);
}

void CParties::AddFlat(Group group, Stage stage) {
    for (u32 i = 0; const TournamentParty * party = MissionCliGetTournamentParty(m_tournament, m_instance, i);
         ++i)
        if (group != GROUP_ACTIVE || party->isActive) Add({party, group, stage, Row::ALONE, false});
}

// Two that name each other stand together; all others follow alone.
void CParties::AddPairs(Group group, Stage stage) {
    constexpr u32 STATUS_BYE = 5;
    const auto get = [&](u32 index) { return MissionCliGetTournamentParty(m_tournament, m_instance, index); };
    std::vector<bool> isPlaced(MissionCliGetTournamentPartyCount(m_tournament, m_instance));
    std::vector<u32> alone;
    bool isPale = false;
    for (u32 i = 0; i < isPlaced.size(); ++i) {
        const TournamentParty * const party = get(i);
        if (isPlaced[i] || (group == GROUP_ACTIVE && !party->isActive)) continue;
        const u32 other = static_cast<u32>(party->opponent);
        const TournamentParty * const opponent = party->opponent >= 0 && other != i ? get(other) : nullptr;
        const bool rests = opponent && party->status == STATUS_BYE && opponent->status == STATUS_BYE;
        if (!opponent || opponent->opponent != static_cast<i32>(i) || rests) {
            alone.push_back(i);
            continue;
        }
        Add({party, group, stage, Row::FIRST, isPale});
        Add({opponent, group, stage, Row::SECOND, isPale});
        isPlaced[i] = isPlaced[other] = true;
        isPale = !isPale;
    }
    for (const u32 i : alone) Add({get(i), group, stage, Row::ALONE, false});
}

void CParties::Add(const Row & row) {
    const FrameId list = ListOf(row.group, row.stage);
    CtlFrameListAddItem(
        list, 0, static_cast<u32>(row.party - MissionCliGetTournamentParty(m_tournament, m_instance, 0)),
        UiCtlInstanceProc<CParty>, &row);
}

// The preferences remember which groups the player has closed.
PrefFlag FlagOf(u32 group) {
    return group == GROUP_ACTIVE ? PREF_FLAG_TOURNAMENT_ACTIVE_CLOSED : PREF_FLAG_TOURNAMENT_FINAL_CLOSED;
}

FrameId CParties::ListOf(Group group, Stage stage) {
    constexpr TextId TEXT_ACTIVE{73507}, TEXT_SO_FAR{73509}, TEXT_FINAL{73508};
    const FrameId all = Child(CHILD_PARTIES);
    if (const FrameId made = CtlFrameListGetItemFrameId(all, group))
        return group == GROUP_ALL ? made : GmGroupGetList(made);
    if (group == GROUP_ALL) return CtlFrameListAddItem(all, 0, group, CtlFrameListProc);
    const GmGroup it = {TextEncode(group == GROUP_ACTIVE   ? TEXT_ACTIVE
                                   : stage == STAGE_FINALS ? TEXT_SO_FAR
                                                           : TEXT_FINAL),
                        !PrefGetFlag(FlagOf(group))};
    return GmGroupGetList(CtlFrameListAddItem(all, GM_GROUP_FLUSH, group, GmGroupProc, &it));
}

void CParties::OnGroup(const ItemNotified & notify) {
    if (const auto * opened = notify.what.As<GroupOpened>())
        PrefSetFlag(FlagOf(notify.item), !opened->isOpen);
}

void CParties::OnSize(const FrameMsgSize & msg) {
    constexpr GmDockLayout::Params BUTTON = GmDockLayout::MinWidth(120);
    const f32 font = FrameGetFontHeight(Id()), half = font / 2;
    const f32 foot = FrameCalcSize(Child(CHILD_CLOSE), {0, 0}).y;
    GmDockLayout buttons(FrameMsgSize{{msg.size.x, foot}});
    buttons.Add(Child(CHILD_CLOSE), GM_DOCK_RIGHT, BUTTON);
    buttons.Add(Child(CHILD_BACK), GM_DOCK_RIGHT, BUTTON);
    GmDockLayout place(msg);
    place.Add(Child(CHILD_DETAIL), GM_DOCK_TOP_ROW);
    place.AddSpace(font, FRAME_MARGIN_TOP);
    const f32 top = place.Free().y1;
    f32 height = 0;
    for (const u32 code : {CHILD_STATE, CHILD_INSTANCES, CHILD_SORT})
        if (FrameIsShown(Child(code))) height = std::max(height, FrameCalcSize(Child(code), {0, 0}).y);
    f32 right = msg.size.x;
    for (const u32 code : {CHILD_SORT, CHILD_INSTANCES, CHILD_STATE}) {
        if (!FrameIsShown(Child(code))) continue;
        const Coord2f size = FrameCalcSize(Child(code), {0, 0});
        const f32 x = code == CHILD_STATE ? 0 : right - size.x;
        FrameSetRect(Child(code), {x, top - (height + size.y) / 2}, size);
        right = x - half;
    }
    place.AddSpace(height + half, FRAME_MARGIN_TOP);
    place.AddSpace(foot + font, FRAME_MARGIN_BOTTOM);
    for (const u32 code : {CHILD_PARTIES, CHILD_NOBODY}) place.Add(Child(code), GM_DOCK_FILL);
}

}  // namespace

void AtnPartiesProc(const FrameMsg & msg) { UiCtlInstanceProc<CParties>(msg); }
void AtnPartiesHideBack(FrameId parties) { CtlCall(parties, &CParties::HideBack); }
