// The battle guide: what a locked party plays, in its guild's hall or where parties come to fight.
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/const/consttime.h"
#include "qv/mission/mscli.h"
#include "qv/mission/msclitourn.h"
#include "qv/party/pycli.h"
#include "qv/party/pyclisearch.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/party/ptutil.h"
#include "qv/ui/game/partysearch/psart.h"
#include "qv/ui/game/partysearch/pssearch.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uimessage.h"
#include <algorithm>
#include <cmath>

namespace {

bool IsInHall() { return MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL; }

struct BattleRow {
    struct Texts {
        TextId name = TEXT_NONE;
        TextId description = TEXT_EMPTY;
    };
    u32 rank = 0;  // in the list
    PsBattleCell icon = PS_BATTLE;
    TextId start = TEXT_NONE;
    Texts texts[2];  // in a hall, in an outpost

    bool IsKnown() const { return start != TEXT_NONE; }
};
constexpr TextId START_NONE{59780}, START{59871}, START_NAMED{63140}, ENTER{59783}, JOIN{59784};

constexpr BattleRow BATTLES[PARTY_BATTLE_TYPES] = {
    {2, PS_BATTLE_RANDOM, START, {{TextId{59785}, TextId{59786}}, {TextId{59787}, TextId{59788}}}},
    {3, PS_BATTLE, START, {{TextId{59892}, TextId{59893}}, {TextId{59892}, TextId{59893}}}},
    {5, PS_BATTLE, START, {{TextId{59807}, TextId{59808}}, {TextId{59811}, TextId{59812}}}},
    {4, PS_BATTLE, START_NAMED, {{TextId{59805}, TextId{59806}}, {TextId{59809}, TextId{59810}}}},
    {7, PS_BATTLE, START, {{TextId{59791}, TextId{59792}}, {TextId{59874}, TextId{59875}}}},
    {6, PS_BATTLE, START_NAMED, {{TextId{59789}, TextId{59790}}, {TextId{59872}, TextId{59873}}}},
    {0, PS_BATTLE_TOURNAMENT, ENTER, {{TextId{59795}, TextId{59796}}, {TextId{59801}, TextId{59802}}}},
    {1, PS_BATTLE_JOIN, JOIN, {{TextId{59797}, TextId{59798}}, {TextId{59803}, TextId{59804}}}},
    {},  // these two the player is not offered
    {},
    {0, PS_BATTLE_TOURNAMENT, ENTER, {{TextId{63135}, TextId{63136}}, {TextId{63137}, TextId{63138}}}},
};
const BattleRow & RowOf(const PartyBattle & battle) {
    static constexpr BattleRow NONE;
    return battle.type < PARTY_BATTLE_TYPES ? BATTLES[battle.type] : NONE;
}

const CodedChar * Describe(const PartyBattle & battle, TextId text) {
    const Tournament * const tournament = MissionCliGetTournament(battle.tournament);
    switch (battle.type) {
    case PARTY_BATTLE_NAMED_OPPONENT:
    case PARTY_BATTLE_CHAMPION:
        return TextEncode(text, {{TEXT_CODED1, GmEscapeMarkup(battle.name)}, {TEXT_NUM1, battle.value}});
    case PARTY_BATTLE_TOURNAMENT:
    case PARTY_BATTLE_TOURNAMENT_JOIN:
        if (!tournament) return TextEncode(TEXT_EMPTY);
        return TextEncode(text, {{TEXT_CODED1, TextEncode(tournament->name)},
                                 {TEXT_CODED2, TextEncode(ConstTournamentGetTicketName(tournament->ticket))},
                                 {TEXT_NUM1, tournament->fee},
                                 {TEXT_NUM2, tournament->minPartySize}});
    default: return TextEncode(text);
    }
}

// --- one of them: a picture, its name, and what it is

class CBattle final : public GmRow {  // createParam: const u32 *
    enum ChildCode : u32 {
        CHILD_NAME,
        CHILD_TEXT,
    };
    static constexpr f32 ICON = 64;

public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

private:
    void OnCreate(FrameParam param) override {
        GmRow::OnCreate(param);
        const PartyBattle * const battle =
            VERIFY(param.Is<u32>()) ? PartyCliGetBattle(*param.As<u32>()) : nullptr;
        if (!battle) return;
        const BattleRow & row = RowOf(*battle);
        const BattleRow::Texts & texts = row.texts[!IsInHall()];
        m_icon = row.icon;
        FrameSetTextStyle(FrameCreate(Id(), 0, CHILD_NAME, CtlTextMlProc, Describe(*battle, texts.name)),
                          CONST_STYLE_HEADER_2);
        FrameCreate(Id(), 0, CHILD_TEXT, CtlTextMlProc, Describe(*battle, texts.description));
        for (const u32 child : {CHILD_NAME, CHILD_TEXT}) FrameIgnoreMouse(Child(child));
    }
    f32 Gap() const { return std::ceil(FrameGetFontHeight(Id()) / 2); }
    f32 Height(u32 child, f32 width) const {
        return FrameCalcSize(Child(child), {std::max(width - ICON - 3 * Gap(), 1.0f), 0}).y;
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        const f32 width = msg.limit.x, texts = Height(CHILD_NAME, width) + Height(CHILD_TEXT, width);
        msg.size = {width, 3 * Gap() + std::max(ICON, texts)};
    }
    void OnSize(const FrameMsgSize & msg) override {
        const f32 gap = Gap(), x = 2 * gap + ICON, width = std::max(msg.size.x - x - gap, 1.0f);
        f32 y = msg.size.y - gap;
        for (const u32 child : {CHILD_NAME, CHILD_TEXT}) {
            const f32 height = Height(child, msg.size.x);
            FrameSetRect(Child(child), {x, y - height}, {width, height});
            y -= height + gap;
        }
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        const f32 gap = Gap(), top = draw.size.y - gap;
        if (draw.Has(FRAME_LAYER_IMAGE))
            s_art.Draw(Id(), {gap, top - ICON, gap + ICON, top}, m_icon, FRAME_LAYER_IMAGE);
    }

    static inline UiArtList s_art{PS_ART_BATTLES};

    PsBattleCell m_icon = PS_BATTLE;
};

u32 RankOf(FrameId item) {
    const PartyBattle * const battle = PartyCliGetBattle(FrameGetChildId(item));
    return battle ? RowOf(*battle).rank : 0;
}
bool SortBattles(FrameId a, FrameId b) { return RankOf(a) > RankOf(b); }

// --- the window

class CBattleGuide final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_START,
        CHILD_CANCEL,
        CHILD_DETAILS,
        CHILD_CONFIRM,
        CHILD_NAME,
        CHILD_LIST,
        CHILD_LABEL,
    };

    void OnCreate(FrameParam) override;
    void Fill();
    void OnBattles();

    const PartyBattle * Selected() const {
        u32 code = 0;
        return CtlFrameListGetSelection(Child(CHILD_LIST), &code) ? PartyCliGetBattle(code) : nullptr;
    }
    static u32 FindOf(u32 tournament) {  // the battle with which one enters it; 0: none
        u32 cursor = 0;
        while (const PartyBattle * const battle = PartyCliEnumBattles(&cursor))
            if (tournament && battle->tournament == tournament) return battle->id;
        return 0;
    }

    void Refresh();
    bool CanStart(const PartyBattle * battle) const;
    void PressStart() {
        if (FrameIsEnabled(Child(CHILD_START))) CtlBtnClick(Child(CHILD_START));
    }
    void Start();
    void Confirm(const PartyBattle & battle);
    void OnConfirmed() {
        if (const u32 battle = FindOf(m_tournament)) Begin(battle);
    }
    void Begin(u32 battle, const char16_t * name = u"") {  // the party stays locked
        PartyCliStartBattle(battle, name);
        if (!IsDestroyed()) FrameDestroy(Id());
    }
    void ShowDetails() {
        if (const PartyBattle * const battle = Selected()) FrameBroadcast(TournamentOpen{battle->tournament});
    }
    void Cancel() {
        PartyCliUnlock();
        if (!IsDestroyed()) FrameDestroy(Id());
    }
    void OnClose(FrameMsgClose &) override { PartyCliUnlock(); }

    // What was typed and chosen is there the next time.
    static char16_t (&NameOf(GmContext & context))[128] {
        return IsInHall() ? context.hallBattleName : context.outpostBattleName;
    }
    void OnNameGoes() {
        if (GmContext * const context = GmContextGet())
            CtlEditGetText(Child(CHILD_NAME), NameOf(*context), ArrayLength(NameOf(*context)));
    }
    void OnListGoes() {
        const PartyBattle * const battle = Selected();
        if (GmContext * const context = GmContextGet())
            context->battle = battle ? battle->type : u32{PARTY_BATTLE_TYPES};
    }

    void OnSize(const FrameMsgSize & msg) override;

    u32 m_tournament = 0;  // that he is asked about
};

}  // namespace

void CBattleGuide::OnCreate(FrameParam) {
    constexpr TextId TITLE_HALL{61770}, TITLE{61771};
    constexpr u32 HALL_NAME_CHARS = 32, NAME_CHARS = 20, PLAIN = CTLBTN_STYLE_PLAIN;
    constexpr UiChild CHILDREN[] = {
        {CHILD_START, u"BtnStart", UiCtlBtnProc, START_NONE, PLAIN},
        {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, TEXT_CANCEL, PLAIN},
        {CHILD_DETAILS, u"BtnDetails", UiCtlBtnProc, TextId{63141}, PLAIN},
        {CHILD_NAME, u"EdtName", GmEditProc, TEXT_EMPTY,
         CTL_STYLE_TAB_STOP | CTL_EDIT_STYLE_ENABLE_IME | CTL_EDIT_STYLE_LOWER_CASE |
             CTL_EDIT_STYLE_UPPER_CASE},
        {CHILD_LABEL, u"TxtLabel", CtlTextMlProc},
    };
    if (!CreateChildren(CHILDREN)) return;
    constexpr CtlViewPage PAGE = {0, CtlFrameListSelProc};
    const FrameId list = FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LIST, UiCtlViewProc, &PAGE);
    FrameSubclass(list, UiCtlPanelSkinProc);
    CtlEditSetMaxChars(Child(CHILD_NAME), IsInHall() ? HALL_NAME_CHARS : NAME_CHARS);
    FrameSetTitle(Id(), TextEncode(IsInHall() ? TITLE_HALL : TITLE));

    HandleChild(CHILD_START, &CBattleGuide::Start);
    HandleChild(CHILD_CANCEL, &CBattleGuide::Cancel);
    HandleChild(CHILD_DETAILS, &CBattleGuide::ShowDetails);
    HandleChild<DlgYes>(CHILD_CONFIRM, &CBattleGuide::OnConfirmed);
    HandleChild<EditChanged>(CHILD_NAME, &CBattleGuide::Refresh);
    HandleChild<EditEnter>(CHILD_NAME, &CBattleGuide::PressStart);
    HandleChild<ChildDestroying>(CHILD_NAME, &CBattleGuide::OnNameGoes);
    HandleChild<ChildDestroying>(CHILD_LIST, &CBattleGuide::OnListGoes);
    HandleChild<ListActivated>(CHILD_LIST, &CBattleGuide::PressStart);
    HandleChild<ListSelected>(CHILD_LIST, &CBattleGuide::Refresh);
    HandleChild<ListDeselected>(CHILD_LIST, &CBattleGuide::Refresh);
    Listen<BattlesChanged>(&CBattleGuide::OnBattles);

    Fill();
    if (GmContext * const context = GmContextGet()) {
        CtlEditSetText(Child(CHILD_NAME), NameOf(*context));
        for (CtlFrameListItem item = CtlFrameListGetItem(list, CTLFRAMELIST_FIRST); item.frame;
             item = CtlFrameListGetItem(list, CTLFRAMELIST_AFTER, item.code))
            if (const PartyBattle * battle = PartyCliGetBattle(item.code);
                battle && battle->type == context->battle) {
                CtlFrameListSetSelection(list, item.code);
                break;
            }
    }
    Refresh();
}

void CBattleGuide::Fill() {
    const PartyBattle * const selected = Selected();
    const u32 previous = selected ? selected->id : 0;
    const FrameId list = Child(CHILD_LIST);
    CtlFrameListClear(list);
    CtlFrameListSetSortHandler(list, nullptr);
    u32 cursor = 0;
    while (const PartyBattle * const battle = PartyCliEnumBattles(&cursor)) {
        const u32 id = battle->id;
        if (RowOf(*battle).IsKnown()) CtlFrameListAddItem(list, 0, id, UiCtlInstanceProc<CBattle>, &id);
    }
    CtlFrameListSetSortHandler(list, SortBattles);  // those of one rank as they came
    if (CtlFrameListGetItemFrameId(list, previous)) CtlFrameListSetSelection(list, previous);
}
void CBattleGuide::OnBattles() {
    Fill();
    Refresh();
    if (!FindOf(m_tournament)) DestroyChild(CHILD_CONFIRM);
}

bool CBattleGuide::CanStart(const PartyBattle * battle) const {
    constexpr u32 NOT_FOR_SALE = 1;
    if (!battle || battle->type == PARTY_BATTLE_TOURNAMENT_OVER) return false;
    if (battle->type == PARTY_BATTLE_CHALLENGE) return CtlEditGetTextLength(Child(CHILD_NAME));
    const Tournament * const tournament = MissionCliGetTournament(battle->tournament);
    if (battle->type == PARTY_BATTLE_TOURNAMENT) return tournament;
    return battle->type != PARTY_BATTLE_TOURNAMENT_JOIN || (tournament && tournament->ticket != NOT_FOR_SALE);
}

void CBattleGuide::Refresh() {
    constexpr TextId NAME_IN_HALL{59813}, NAME{59814};
    if (FrameIsDestroying(Id())) return;
    const PartyBattle * const battle = Selected();
    const bool isNamed = battle && battle->type == PARTY_BATTLE_CHALLENGE;
    CtlBtnSetCodedText(Child(CHILD_START), TextEncode(battle ? RowOf(*battle).start : START_NONE));
    FrameEnable(Child(CHILD_START), CanStart(battle));
    FrameShow(Child(CHILD_DETAILS), battle && battle->type >= PARTY_BATTLE_TOURNAMENT);
    CtlTextMlSetCodedText(Child(CHILD_LABEL), TextEncode(!isNamed     ? TEXT_EMPTY
                                                         : IsInHall() ? NAME_IN_HALL
                                                                      : NAME));
    for (const u32 child : {CHILD_LABEL, CHILD_NAME}) FrameShow(Child(child), isNamed);
    FrameInvalidateLayout(Id());
}

void CBattleGuide::Start() {
    const PartyBattle * const battle = Selected();
    if (!CanStart(battle)) return;
    if (battle->type == PARTY_BATTLE_TOURNAMENT_JOIN) return Confirm(*battle);
    char16_t name[32];
    CtlEditGetText(Child(CHILD_NAME), name, ArrayLength(name));
    Begin(battle->id, battle->type == PARTY_BATTLE_CHALLENGE ? name : u"");
}

void CBattleGuide::Confirm(const PartyBattle & battle) {
    constexpr TextId ASK_IN_HALL{63142}, ASK{63143};
    m_tournament = battle.tournament;
    const TextId name = MissionCliGetTournament(m_tournament)->name;
    UiMessageCreate(Id(), CHILD_CONFIRM, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                    TextEncode(IsInHall() ? ASK_IN_HALL : ASK, {{TEXT_CODED1, TextEncode(name)}}));
}

void CBattleGuide::OnSize(const FrameMsgSize & msg) {
    constexpr f32 GAP = 3, LABEL_GAP = 5;
    const GmDockLayout::Params WIDE = GmDockLayout::MinWidth(100);
    GmDockLayout row(msg), place(msg);
    for (const u32 btn : {CHILD_CANCEL, CHILD_START, CHILD_DETAILS})
        row.Add(Child(btn), GM_DOCK_RIGHT_BOTTOM, WIDE);
    const f32 buttons = FrameCalcSize(Child(CHILD_START), {0, 0}).y + GAP;
    place.AddSpace(buttons, FRAME_MARGIN_BOTTOM);
    if (FrameIsShown(Child(CHILD_NAME))) {
        const Coord2f label = FrameCalcSize(Child(CHILD_LABEL), {0, 0});
        const f32 x = label.x + LABEL_GAP, width = std::max(msg.size.x - x, 1.0f),
                  name = FrameCalcSize(Child(CHILD_NAME), {width, 0}).y, height = std::max(label.y, name);
        FrameSetRect(Child(CHILD_LABEL), {0, buttons + (height - label.y) / 2}, label);
        FrameSetRect(Child(CHILD_NAME), {x, buttons + (height - name) / 2}, {width, name});
        place.AddSpace(height + GAP, FRAME_MARGIN_BOTTOM);
    }
    place.Add(Child(CHILD_LIST), GM_DOCK_FILL);
}

void PsBattleGuideProc(const FrameMsg & msg) { UiCtlInstanceProc<CBattleGuide>(msg); }
