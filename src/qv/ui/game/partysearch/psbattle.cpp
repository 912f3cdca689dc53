// The battle guide: the leader of a locked party selects a battle, in a guild hall or a battle outpost.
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
#include "qv/ui/game/controls/gmdocklayout.h"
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

bool IsInGuildHall() { return MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL; }

struct BattleInfo {
    struct Texts {
        TextId name = TEXT_NONE;
        TextId description = TEXT_EMPTY;
    };
    u32 sortOrder = 0;
    PsBattleCell icon = PS_BATTLE;
    TextId startText = TEXT_NONE;  // caption of the start button
    Texts texts[2];                // in a guild hall, in an outpost

    bool IsKnown() const { return startText != TEXT_NONE; }
};
constexpr TextId TEXT_SELECT{59780}, TEXT_FIGHT{59871}, TEXT_CHALLENGE{63140}, TEXT_ENTER{59783},
    TEXT_REGISTER{59784};

constexpr BattleInfo BATTLES[PARTY_BATTLE_TYPES] = {
    {2, PS_BATTLE_RANDOM, TEXT_FIGHT, {{TextId{59785}, TextId{59786}}, {TextId{59787}, TextId{59788}}}},
    {3, PS_BATTLE, TEXT_FIGHT, {{TextId{59892}, TextId{59893}}, {TextId{59892}, TextId{59893}}}},
    {5, PS_BATTLE, TEXT_FIGHT, {{TextId{59807}, TextId{59808}}, {TextId{59811}, TextId{59812}}}},
    {4, PS_BATTLE, TEXT_CHALLENGE, {{TextId{59805}, TextId{59806}}, {TextId{59809}, TextId{59810}}}},
    {7, PS_BATTLE, TEXT_FIGHT, {{TextId{59791}, TextId{59792}}, {TextId{59874}, TextId{59875}}}},
    {6, PS_BATTLE, TEXT_CHALLENGE, {{TextId{59789}, TextId{59790}}, {TextId{59872}, TextId{59873}}}},
    {0, PS_BATTLE_TOURNAMENT, TEXT_ENTER, {{TextId{59795}, TextId{59796}}, {TextId{59801}, TextId{59802}}}},
    {1, PS_BATTLE_JOIN, TEXT_REGISTER, {{TextId{59797}, TextId{59798}}, {TextId{59803}, TextId{59804}}}},
    {},  // not available to players
    {},  // not available to players
    {0, PS_BATTLE_TOURNAMENT, TEXT_ENTER, {{TextId{63135}, TextId{63136}}, {TextId{63137}, TextId{63138}}}},
};
const BattleInfo & GetBattleInfo(const PartyBattle & battle) {
    static constexpr BattleInfo UNKNOWN_BATTLE;
    return battle.type < PARTY_BATTLE_TYPES ? BATTLES[battle.type] : UNKNOWN_BATTLE;
}

const CodedChar * FormatBattleText(const PartyBattle & battle, TextId text) {
    const Tournament * const tournament = MissionCliGetTournament(battle.tournament);
    switch (battle.type) {
    case PARTY_BATTLE_NAMED_OPPONENT:
    case PARTY_BATTLE_CHAMPION:
        return TextEncode(text,
                          {{TEXT_CODED1, GmEscapeMarkup(battle.name)}, {TEXT_NUM1, battle.opponentWins}});
    case PARTY_BATTLE_TOURNAMENT:
    case PARTY_BATTLE_TOURNAMENT_JOIN:
        if (!tournament) return TextEncode(TEXT_EMPTY);
        return TextEncode(text,
                          {{TEXT_CODED1, TextEncode(tournament->name)},
                           {TEXT_CODED2, TextEncode(ConstTournamentGetTicketName(tournament->ticketKind))},
                           {TEXT_NUM1, tournament->ticketFee},
                           {TEXT_NUM2, tournament->minPartySize}});
    default: return TextEncode(text);
    }
}

// --- row of a battle: icon, name and description

class CBattleRow final : public GmRow {  // createParam: const u32 *
    enum ChildCode : u32 {
        CHILD_NAME,
        CHILD_TEXT,
    };
    static constexpr f32 ICON_SIZE = 64;

public:
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

private:
    void OnCreate(FrameParam param) override {
        GmRow::OnCreate(param);
        const PartyBattle * const battle =
            VERIFY(param.Is<u32>()) ? PartyCliGetBattle(*param.As<u32>()) : nullptr;
        if (!battle) return;
        const BattleInfo & battleInfo = GetBattleInfo(*battle);
        const bool isInOutpost = !IsInGuildHall();
        const BattleInfo::Texts & texts = battleInfo.texts[isInOutpost];
        m_icon = battleInfo.icon;
        FrameSetTextStyle(FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_NAME, CtlTextMlProc,
                                      FormatBattleText(*battle, texts.name)),
                          CONST_STYLE_HEADER_2);
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_TEXT, CtlTextMlProc,
                    FormatBattleText(*battle, texts.description));
        for (const u32 child : {CHILD_NAME, CHILD_TEXT}) FrameIgnoreMouse(Child(child));
    }
    f32 GetSpacing() const { return std::ceil(FrameGetFontHeight(Id()) / 2); }
    f32 GetTextHeight(u32 child, f32 width) const {
        return FrameCalcSize(Child(child), {std::max(width - ICON_SIZE - 3 * GetSpacing(), 1.0f), 0}).y;
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        const f32 width = msg.limit.x,
                  textHeight = GetTextHeight(CHILD_NAME, width) + GetTextHeight(CHILD_TEXT, width);
        msg.size = {width, 3 * GetSpacing() + std::max(ICON_SIZE, textHeight)};
    }
    void OnSize(const FrameMsgSize & msg) override {
        const f32 gap = GetSpacing(), x = 2 * gap + ICON_SIZE, width = std::max(msg.size.x - x - gap, 1.0f);
        f32 y = msg.size.y - gap;
        for (const u32 child : {CHILD_NAME, CHILD_TEXT}) {
            const f32 height = GetTextHeight(child, msg.size.x);
            FrameSetRect(Child(child), {x, y - height}, {width, height});
            y -= height + gap;
        }
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        const f32 gap = GetSpacing(), top = draw.size.y - gap;
        if (draw.Has(FRAME_LAYER_IMAGE))
            s_icons.Draw(Id(), {gap, top - ICON_SIZE, gap + ICON_SIZE, top}, m_icon, FRAME_LAYER_IMAGE);
    }

    static inline UiArtList s_icons{PS_ART_BATTLES};

    PsBattleCell m_icon = PS_BATTLE;
};

u32 GetSortOrder(FrameId item) {
    const PartyBattle * const battle = PartyCliGetBattle(FrameGetChildId(item));
    return battle ? GetBattleInfo(*battle).sortOrder : 0;
}
bool IsSortedAfter(FrameId a, FrameId b) { return GetSortOrder(a) > GetSortOrder(b); }

// --- window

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
    void FillList();
    void OnBattlesChanged();
    void OnBattleSelected() {
        Refresh();
        if (!m_isFillingList) FrameSetFocus(Child(CHILD_NAME));  // fails while the field is hidden
    }

    const PartyBattle * GetSelectedBattle() const {
        u32 battleId = 0;
        return CtlFrameListGetSelection(Child(CHILD_LIST), &battleId) ? PartyCliGetBattle(battleId) : nullptr;
    }
    static u32 FindTournamentBattle(u32 tournament) {  // 0: none
        u32 cursor = 0;
        while (const PartyBattle * const battle = PartyCliEnumBattles(&cursor))
            if (tournament && battle->tournament == tournament) return battle->id;
        return 0;
    }

    void Refresh();
    bool CanStart(const PartyBattle * battle) const;
    void ClickStart() {
        if (FrameIsEnabled(Child(CHILD_START))) CtlBtnClick(Child(CHILD_START));
    }
    void StartSelectedBattle();
    void ConfirmTournament(const PartyBattle & battle);
    void OnConfirmed() {
        if (const u32 battle = FindTournamentBattle(m_tournamentToConfirm)) StartBattleAndClose(battle);
    }
    // Does not unlock the party, unlike OnClose.
    void StartBattleAndClose(u32 battle, const char16_t * name = u"") {
        PartyCliStartBattle(battle, name);
        if (!IsDestroyed()) FrameDestroy(Id());
    }
    void ShowTournament() {
        if (const PartyBattle * const battle = GetSelectedBattle())
            FrameBroadcast(TournamentOpen{battle->tournament});
    }
    void UnlockPartyAndClose() {
        PartyCliUnlock();
        if (!IsDestroyed()) FrameDestroy(Id());
    }
    void OnClose(FrameMsgClose &) override { PartyCliUnlock(); }

    // Name and selection are kept in GmContext for the next time.
    static char16_t (&GetSavedName(GmContext & context))[128] {
        return IsInGuildHall() ? context.hallBattleName : context.outpostBattleName;
    }
    void SaveName() {
        if (GmContext * const context = GmContextGet())
            CtlEditGetText(Child(CHILD_NAME), GetSavedName(*context), ArrayLength(GetSavedName(*context)));
    }
    void SaveSelection() {
        const PartyBattle * const battle = GetSelectedBattle();
        if (GmContext * const context = GmContextGet())
            context->battle = battle ? battle->type : u32{PARTY_BATTLE_TYPES};
    }

    void OnSize(const FrameMsgSize & msg) override;

    u32 m_tournamentToConfirm = 0;  // awaits the player's confirmation
    bool m_isFillingList = false;
};

}  // namespace

void CBattleGuide::OnCreate(FrameParam) {
    constexpr TextId TEXT_TITLE_IN_HALL{61770}, TEXT_TITLE{61771};
    constexpr u32 HALL_NAME_CHARS = 32, NAME_CHARS = 20, BTN_STYLE = CTLBTN_STYLE_PLAIN;
    constexpr UiChild CHILDREN[] = {
        // child, name in the form, proc, text, styles
        {CHILD_START, u"BtnStart", UiCtlBtnProc, TEXT_SELECT, BTN_STYLE},
        {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, TEXT_CANCEL, BTN_STYLE},
        {CHILD_DETAILS, u"BtnDetails", UiCtlBtnProc, TextId{63141}, BTN_STYLE},
        {CHILD_NAME, u"EdtName", GmEditProc, TEXT_EMPTY,
         CTL_STYLE_TAB_STOP | CTL_EDIT_STYLE_ENABLE_IME | CTL_EDIT_STYLE_LOWER_CASE |
             CTL_EDIT_STYLE_UPPER_CASE},
        {CHILD_LABEL, u"TxtLabel", CtlTextMlProc},
    };
    if (!CreateChildren(CHILDREN)) return;
    constexpr CtlViewPage PAGE = {FRAME_STYLE_NONE, CtlFrameListSelProc};
    const FrameId list = FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LIST, UiCtlViewProc, &PAGE);
    FrameSubclass(list, UiCtlPanelSkinProc);
    CtlEditSetMaxChars(Child(CHILD_NAME), IsInGuildHall() ? HALL_NAME_CHARS : NAME_CHARS);
    FrameSetTitle(Id(), TextEncode(IsInGuildHall() ? TEXT_TITLE_IN_HALL : TEXT_TITLE));

    HandleChild(CHILD_START, &CBattleGuide::StartSelectedBattle);
    HandleChild(CHILD_CANCEL, &CBattleGuide::UnlockPartyAndClose);
    HandleChild(CHILD_DETAILS, &CBattleGuide::ShowTournament);
    HandleChild<DlgYes>(CHILD_CONFIRM, &CBattleGuide::OnConfirmed);
    HandleChild<EditChanged>(CHILD_NAME, &CBattleGuide::Refresh);
    HandleChild<EditEnter>(CHILD_NAME, &CBattleGuide::ClickStart);
    HandleChild<ChildDestroying>(CHILD_NAME, &CBattleGuide::SaveName);
    HandleChild<ChildDestroying>(CHILD_LIST, &CBattleGuide::SaveSelection);
    HandleChild<ListActivated>(CHILD_LIST, &CBattleGuide::ClickStart);
    HandleChild<ListSelected>(CHILD_LIST, &CBattleGuide::OnBattleSelected);
    HandleChild<ListDeselected>(CHILD_LIST, &CBattleGuide::Refresh);
    Listen<BattlesChanged>(&CBattleGuide::OnBattlesChanged);

    FillList();
    if (GmContext * const context = GmContextGet()) {
        CtlEditSetText(Child(CHILD_NAME), GetSavedName(*context));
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

void CBattleGuide::FillList() {
    const PartyBattle * const selectedBattle = GetSelectedBattle();
    const u32 previousId = selectedBattle ? selectedBattle->id : 0;
    const FrameId list = Child(CHILD_LIST);
    m_isFillingList = true;
    CtlFrameListClear(list);
    CtlFrameListSetSortHandler(list, nullptr);
    u32 cursor = 0;
    while (const PartyBattle * const battle = PartyCliEnumBattles(&cursor)) {
        const u32 id = battle->id;
        if (GetBattleInfo(*battle).IsKnown())
            CtlFrameListAddItem(list, FRAME_STYLE_NONE, id, UiCtlInstanceProc<CBattleRow>, &id);
    }
    // Sorting after the list was filled keeps the order of equal entries.
    CtlFrameListSetSortHandler(list, IsSortedAfter);
    if (CtlFrameListGetItemFrameId(list, previousId)) CtlFrameListSetSelection(list, previousId);
    m_isFillingList = false;
}
void CBattleGuide::OnBattlesChanged() {
    FillList();
    Refresh();
    if (!FindTournamentBattle(m_tournamentToConfirm)) DestroyChild(CHILD_CONFIRM);
}

bool CBattleGuide::CanStart(const PartyBattle * battle) const {
    constexpr u32 TICKET_NOT_AVAILABLE = 1;
    if (!battle || battle->type == PARTY_BATTLE_TOURNAMENT_OVER) return false;
    if (battle->type == PARTY_BATTLE_CHALLENGE) return CtlEditGetTextLength(Child(CHILD_NAME));
    const Tournament * const tournament = MissionCliGetTournament(battle->tournament);
    if (battle->type == PARTY_BATTLE_TOURNAMENT) return tournament;
    return battle->type != PARTY_BATTLE_TOURNAMENT_JOIN ||
           (tournament && tournament->ticketKind != TICKET_NOT_AVAILABLE);
}

void CBattleGuide::Refresh() {
    constexpr TextId TEXT_GUILD_NAME{59813}, TEXT_LEADER_NAME{59814};
    // While the list is empty, the field for the name stays: hiding it would take the focus from a player who types.
    if (m_isFillingList || FrameIsDestroying(Id())) return;
    const PartyBattle * const battle = GetSelectedBattle();
    const bool needsOpponentName = battle && battle->type == PARTY_BATTLE_CHALLENGE;
    CtlBtnSetCodedText(Child(CHILD_START),
                       TextEncode(battle ? GetBattleInfo(*battle).startText : TEXT_SELECT));
    FrameEnable(Child(CHILD_START), CanStart(battle));
    FrameShow(Child(CHILD_DETAILS), battle && battle->type >= PARTY_BATTLE_TOURNAMENT);
    CtlTextMlSetCodedText(Child(CHILD_LABEL), TextEncode(!needsOpponentName ? TEXT_EMPTY
                                                         : IsInGuildHall()  ? TEXT_GUILD_NAME
                                                                            : TEXT_LEADER_NAME));
    for (const u32 child : {CHILD_LABEL, CHILD_NAME}) FrameShow(Child(child), needsOpponentName);
    FrameInvalidateLayout(Id());
}

void CBattleGuide::StartSelectedBattle() {
    const PartyBattle * const battle = GetSelectedBattle();
    if (!CanStart(battle)) return;
    if (battle->type == PARTY_BATTLE_TOURNAMENT_JOIN) return ConfirmTournament(*battle);
    char16_t name[32];
    CtlEditGetText(Child(CHILD_NAME), name, ArrayLength(name));
    StartBattleAndClose(battle->id, battle->type == PARTY_BATTLE_CHALLENGE ? name : u"");
}

void CBattleGuide::ConfirmTournament(const PartyBattle & battle) {
    constexpr TextId TEXT_CONFIRM_IN_HALL{63142}, TEXT_CONFIRM{63143};
    m_tournamentToConfirm = battle.tournament;
    const TextId name = MissionCliGetTournament(m_tournamentToConfirm)->name;
    UiMessageCreate(
        Id(), CHILD_CONFIRM, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
        TextEncode(IsInGuildHall() ? TEXT_CONFIRM_IN_HALL : TEXT_CONFIRM, {{TEXT_CODED1, TextEncode(name)}}));
}

void CBattleGuide::OnSize(const FrameMsgSize & msg) {
    constexpr f32 GAP = 3, LABEL_GAP = 5;
    const GmDockLayout::Params BTN_WIDTH = GmDockLayout::MinWidth(100);
    GmDockLayout row(msg), layout(msg);
    for (const u32 btn : {CHILD_CANCEL, CHILD_START, CHILD_DETAILS})
        row.Add(Child(btn), GM_DOCK_RIGHT_BOTTOM, BTN_WIDTH);
    const f32 buttonsHeight = FrameCalcSize(Child(CHILD_START)).y + GAP;
    layout.AddSpace(buttonsHeight, FRAME_MARGIN_BOTTOM);
    if (FrameIsShown(Child(CHILD_NAME))) {
        const Coord2f labelSize = FrameCalcSize(Child(CHILD_LABEL));
        const f32 x = labelSize.x + LABEL_GAP, width = std::max(msg.size.x - x, 1.0f),
                  nameHeight = FrameCalcSize(Child(CHILD_NAME), {width, 0}).y,
                  height = std::max(labelSize.y, nameHeight);
        FrameSetRect(Child(CHILD_LABEL), {0, buttonsHeight + (height - labelSize.y) / 2}, labelSize);
        FrameSetRect(Child(CHILD_NAME), {x, buttonsHeight + (height - nameHeight) / 2}, {width, nameHeight});
        layout.AddSpace(height + GAP, FRAME_MARGIN_BOTTOM);
    }
    layout.Add(Child(CHILD_LIST), GM_DOCK_FILL);
}

void PsBattleGuideProc(const FrameMsg & msg) { UiCtlInstanceProc<CBattleGuide>(msg); }
