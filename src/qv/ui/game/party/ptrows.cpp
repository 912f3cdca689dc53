// Rows for henchmen, pets, minions and invitations. ptplayer.cpp has those for players and heroes.
#include "qv/ui/game/party/ptrows.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
#include "qv/const/constchar.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/agent/gmagentname.h"
#include "qv/ui/game/agent/gmagentstatus.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/party/ptart.h"
#include "qv/ui/game/party/ptroster.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uitip.h"

// Both slots of the format get a text: null professions become the empty text, and a name of coded
// length 0 is replaced by text 704.
static const CodedChar * FormatMember(TextId format, const CodedChar * professions, const CodedChar * name) {
    constexpr TextId TEXT_NO_NAME{704};
    return TextEncode(format, {{TEXT_CODED1, professions ? professions : TextEncode(TEXT_EMPTY)},
                               {TEXT_CODED2, TextCodedLen(name) ? name : TextEncode(TEXT_NO_NAME)}});
}

const CodedChar * PtFormatMember(const CodedChar * professions, const CodedChar * name) {
    return FormatMember(TextId{1222}, professions, name);
}
const CodedChar * PtFormatHero(const CodedChar * professions, const CodedChar * name) {
    return FormatMember(TextId{50540}, professions, name);
}

// --- status bars

u32 PtGetStatusStyles(FrameId rowFrame) {
    // The pairs are tested independently, so a row can collect several status styles. A row with
    // 0x5000 matches the first and third pairs and gets the bar without a dot as well as the
    // transparent bars.
    constexpr struct {
        u32 rowStyle, statusStyle;
    } STYLES[] = {{PT_ROSTER_FEWER_AGENTS, GM_AGENT_STATUS_NO_DOT},
                  {PT_ROSTER_OWN_COLORS, GM_AGENT_STATUS_TEAM_COLOR},
                  {PT_ROSTER_OTHER_BARS, GM_AGENT_STATUS_TRANSPARENT_BARS}};
    u32 styles = FRAME_STYLE_SIZED | GM_AGENT_STATUS_HIGHLIGHT | GM_AGENT_STATUS_HEALTH |
                 GM_AGENT_STATUS_DIM_IF_ABSENT | GM_AGENT_STATUS_FULL_IF_UNKNOWN;
    for (const auto & style : STYLES)
        if (FrameTestStyles(rowFrame, style.rowStyle)) styles |= style.statusStyle;
    return styles;
}

namespace {

class CStatusBar final : public UiCtlInstance {  // rounds the height to whole pixels
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = GmAgentStatusProc; }

private:
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 EXTRA_HEIGHT = 4;  // on screens where a pixel is larger than a unit
        // The base proc has to run first, because it fills in the size that the next line adjusts.
        // If it returns false, the message is left as it is.
        if (!CallBaseProc()) return;
        // The extra height is added before rounding, so the final sum lies on the pixel grid. With
        // a pixel size of 1 or less, the height is only rounded.
        msg.size.y = FrameRoundToPixel(msg.size.y + (FrameGetPixelSize() > 1 ? EXTRA_HEIGHT : 0));
    }
};

// --- button that opens the command window

class CCommanderBtn final : public UiCtlInstance {
public:
    // The toggle style is merged in here, so code that creates the button needs to pass only
    // layout styles, as CTeamAgent does.
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = CtlBtnProc;
        *query.styles |= CTLBTN_STYLE_TOGGLE;
    }
    // The icon list is static and shared by the buttons of this class, so it is opened and closed
    // with the class and not with a single button.
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

private:
    void OnInsets(FrameMsgInsets &) override { SkipBaseProc(); }
    // The size is fixed at 20 by 20 units and does not depend on the number shown.
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = {20, 20};
        SkipBaseProc();
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr u32 HOVERED_COLOR = 0xFFFFFF00, NORMAL_COLOR = 0xFFFFFFFF;
        constexpr Rect2f TEXT_INSETS = {0, 1, 0, -1};
        const bool isHovered = FrameHasMouseFocus(Id());
        // The base proc is skipped, so icon, hover effect and number are all drawn here. One call
        // may carry several layers, which is why each is tested separately.
        SkipBaseProc();
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            s_icons.Draw(Id(), draw.clientRect, CtlBtnIsChecked(Id()), FRAME_LAYER_BACKGROUND);
        if (draw.Has(FRAME_LAYER_BACKGROUND_3) && isHovered)
            GmIconDrawHovered(Id(), draw.clientRect, FRAME_LAYER_BACKGROUND_3);
        // Grey takes precedence over the hover colour, so a disabled button keeps grey text under
        // the mouse.
        if (draw.Has(FRAME_LAYER_TEXT))
            FrameContentAddText(Id(), {.text = CtlBtnGetText(Id()),
                                       .rect = MathRectAdd(draw.clientRect, TEXT_INSETS),
                                       .layout = FRAME_TEXT_CENTRE | FRAME_TEXT_MIDDLE,
                                       .color = !FrameIsEnabled(Id()) ? UI_GREY
                                                : isHovered           ? HOVERED_COLOR
                                                                      : NORMAL_COLOR});
    }

    static inline UiArtList s_icons{PT_ART_COMMANDER};
};

// --- henchman

class CHenchman final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_STATUS
    };

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<PtRow>())) return;
        m_agent = param.As<PtRow>()->id;
        // The address of m_agent is the bar's create parameter, so the member must be assigned
        // before this call.
        FrameCreate(Id(), PtGetStatusStyles(Id()), CHILD_STATUS, PtStatusBarProc, &m_agent);
        HandleChild<AgentPicked>(CHILD_STATUS, &CHenchman::OnAgentPicked);
        Handle<PtSelect>(&CHenchman::ShowSelection);
    }
    // A click only notifies. The highlight changes when a PtSelect comes back, which leaves the
    // decision about the selection to the receiver.
    void OnAgentPicked() {
        Notify(PtMemberSelection{.memberType = PT_MEMBER_HENCHMAN, .isSelected = true, .id = m_agent});
    }
    // The type is compared along with the id, because ids of different member types come from
    // different number ranges: agent 7 and party 7 must not light up together.
    void ShowSelection(const PtSelect & msg) {
        if (msg.selection.memberType == PT_MEMBER_HENCHMAN && msg.selection.id == m_agent)
            GmAgentStatusSetSelected(Child(CHILD_STATUS), msg.selection.isSelected);
    }
    void OnSize(const FrameMsgSize & msg) override { FrameSetRect(Child(CHILD_STATUS), {0, 0}, msg.size); }
    void OnMeasure(FrameMsgMeasure & msg) override {
        GmDockLayout(&msg).Add(Child(CHILD_STATUS), GM_DOCK_TOP_ROW);
    }

    u32 m_agent = 0;
};

// --- pet, minion or ally

class CTeamAgent final : public GmDockPanel {
    enum ChildCode : u32 {
        CHILD_STATUS,
        CHILD_COMMANDER,
    };

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<PtRow>())) return;
        m_agent = param.As<PtRow>()->id;
        FrameCreate(Id(), PtGetStatusStyles(Id()), CHILD_STATUS, PtStatusBarProc, &m_agent);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_COMMANDER, PtAgentCommanderBtnProc);
        HandleChild(CHILD_COMMANDER, &CTeamAgent::ToggleCommander);
        Listen<PetAgentChanged>(&CTeamAgent::OnPetChanged);
        Listen<HeroActivated>(&CTeamAgent::OnNumbersChanged);  // pets are numbered after the heroes
        Listen<HeroDeactivated>(&CTeamAgent::OnNumbersChanged);
        Listen<PetRemoved>(&CTeamAgent::OnNumbersChanged);
        Listen<PetCommanderClosed>(&CTeamAgent::OnCommanderClosed);
        Listen<PetCommanderOpened>(&CTeamAgent::OnCommanderOpened);
        Listen<PetNumberQuery>(&CTeamAgent::OnNumberQuery);
        // This comes last because it needs both m_agent and the button. It also decides whether
        // the button is visible at first.
        UpdateCommanderBtn();
    }
    // Counting starts at the number of heroes, and each enumerated pet adds one before it is
    // compared. With 3 heroes, the second pet gets 3 + 2 = 5. A minion matches no pet, so the loop
    // runs out and the result is 0.
    u32 GetCommanderNumber() const {  // of the command window; 0: not the player's pet
        u32 cursor = 0, number = CharCliHeroGetCount();
        while (const PetData * const pet = CharCliPetEnum(&cursor))
            if (++number; pet->agent == m_agent) return number;
        return 0;
    }
    bool UpdateCommanderBtn() {  // returns whether it is the player's pet
        const u32 number = GetCommanderNumber();
        FrameShow(Child(CHILD_COMMANDER), number != 0);
        if (!number) return false;
        PtAgentCommanderBtnSetNumber(Child(CHILD_COMMANDER), number);
        // The row stores no open state of its own. It asks the other frames, so the button is also
        // right when the command window was opened before this row existed.
        CtlBtnSetChecked(Child(CHILD_COMMANDER), FrameQueryAll(PetCommanderOpenQuery{m_agent}).isOpen);
        return true;
    }
    void OnNumbersChanged() { UpdateCommanderBtn(); }
    // The agent is compared first, so the button is updated only for this row's agent. PtPetFound
    // follows only if that agent turns out to be one of the player's pets.
    void OnPetChanged(const PetAgentChanged & changed) {
        if (changed.agent == m_agent && UpdateCommanderBtn()) Notify(PtPetFound{});
    }
    void OnCommanderClosed(const PetCommanderClosed & closed) {
        if (closed.pet == m_agent) CtlBtnSetChecked(Child(CHILD_COMMANDER), false);
    }
    void OnCommanderOpened(const PetCommanderOpened & opened) {
        if (opened.pet == m_agent) CtlBtnSetChecked(Child(CHILD_COMMANDER), true);
    }
    // Rows of other agents leave the query untouched, so they cannot overwrite the number given by
    // the matching row.
    void OnNumberQuery(PetNumberQuery & query) {
        if (query.pet == m_agent) query.number = GetCommanderNumber();
    }
    // The window is requested by broadcast, as the row has no handle to it. Changes made elsewhere
    // reach the button through the opened and closed events.
    void ToggleCommander(const BtnChecked & button) {
        button.isChecked ? FrameBroadcast(PetCommanderOpen{m_agent})
                         : FrameBroadcast(PetCommanderClose{m_agent});
    }

    // The button is added first and takes its place on the left before the bar gets the rest. When
    // measuring, the bar is docked as a top row instead, so that its own height counts; a fill has
    // no height to contribute.
    void OnLayout(GmDockLayout & layout) override {
        layout.Add(Child(CHILD_COMMANDER), GM_DOCK_LEFT);
        layout.Add(Child(CHILD_STATUS), layout.IsMeasuring() ? GM_DOCK_TOP_ROW : GM_DOCK_FILL);
    }

    u32 m_agent = 0;
};

// --- invited party

class CPartyTip final : public UiTipContent {  // lists the members
public:
    explicit CPartyTip(u32 party) : m_party(party) {}
    // The tip receives the party's id as a plain number and looks up the members when it builds
    // its text, so it holds no pointer into party data.
    static std::unique_ptr<UiTipContent> CreateContent(uptr party) {
        return std::make_unique<CPartyTip>(static_cast<u32>(party));
    }

private:
    void Subscribe(FrameId tip) override { PtSubscribePartyEvents(tip); }
    bool OnMsg(const FrameMsg & msg) override { return PtIsEventOfParty(msg, m_party); }
    // Each player is followed by their own heroes, and the henchmen come last. A party without
    // members gives null, not an empty text.
    const CodedChar * GetCodedText() override {
        const CodedChar * text = nullptr;
        // The break goes only between lines: the first call stores its line alone, the second
        // produces first line, break, second line.
        const auto addLine = [&](const CodedChar * line) {
            text = text ? TextConcat(TextAppend(text, TEXT_LINE_BREAK), line) : line;
        };
        for (u32 i = 0; const PartyPlayer * const player = PartyCliGetPlayer(m_party, i); ++i) {
            addLine(PtFormatMember(GmAgentGetProfessionText(CharCliPlayerGetAgent(player->player)),
                                   GmEscapeMarkup(CharCliPlayerGetName(player->player))));
            // Heroes are stored per party and not per player, so the whole list is scanned for
            // each player and filtered by owner.
            for (u32 heroIndex = 0; const PartyHero * const hero = PartyCliGetHero(m_party, heroIndex);
                 ++heroIndex)
                if (hero->owner == player->player)
                    addLine(PtFormatHero(GmAgentGetProfessionText(hero->agent),
                                         CharCliAgentGetName(hero->agent)));
        }
        for (u32 i = 0; const PartyHenchman * const henchman = PartyCliGetHenchman(m_party, i); ++i)
            addLine(PtFormatMember(
                GmAgentFormatProfessions(henchman->profession, PROFESSION_NONE, henchman->level),
                GmEscapeMarkup(henchman->name)));
        return text;
    }

    u32 m_party;
};

// One class serves both directions of invitation; the style PT_ENTRY_INVITES tells them apart. The
// row reads its party again on each size event and keeps only the id.
class CPartyEntry final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_NAME,
        CHILD_SELECTION,
        CHILD_COUNT,
    };
    static constexpr UiChild CHILDREN[] = {
        {CHILD_SELECTION, u"Selection", GmSelectionProc},
        {CHILD_NAME, u"NameProf", GmAgentNameProc, TEXT_EMPTY, GM_AGENT_NAME_CHARACTER},
        {CHILD_COUNT, u"TxtCount", CtlTextProc, TEXT_EMPTY,
         CTLTEXT_STYLE_SINGLE_LINE | CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_MIDDLE},
    };

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<PtRow>())) return;
        m_party = param.As<PtRow>()->id;
        FrameSetMouseFlags(Id(), FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER);
        // The children must exist before Refresh and ShowSelected, which write to the name and the
        // count.
        if (!CreateChildren(CHILDREN)) return;
        FrameSetDepth(Child(CHILD_SELECTION), FRAME_DEPTH_BELOW);
        Handle<PtSelect>(&CPartyEntry::ShowSelection);
        Listen<TargetChanged>(&CPartyEntry::OnTargetChanged);
        ListenToParty(PT_SIZE_EVENTS);
        Refresh();
        ShowSelected(false);
    }
    // The argument carries no data. It only lets the compiler deduce the event types, for each of
    // which one listener is registered.
    template <class... Events>
    void ListenToParty(UiEvents<Events...>) {
        (Listen<Events>(&CPartyEntry::OnPartyEvent<Events>), ...);
    }
    template <class Event>
    void OnPartyEvent(const Event & event) {
        if (event.party == m_party) Refresh();
    }

    // The player at index 0 counts as the leader. A party without players gives an empty PlayerId,
    // which tests as false.
    PlayerId GetLeader() const {
        const PartyPlayer * const leader = PartyCliGetPlayer(m_party, 0);
        return leader ? leader->player : PlayerId{};
    }
    void Refresh() {
        constexpr TextId TEXT_COUNT{1221};
        const u32 memberCount = PtGetMemberCount(m_party);
        GmAgentNameSetPlayer(Child(CHILD_NAME), GetLeader());
        FrameShow(Child(CHILD_COUNT), memberCount > 1);
        FrameSetForm(Id(), memberCount > 1 ? u"PartyEntry" : u"PartyEntry-NoCount");
        // A party that shrinks from 2 members to 1 must lose its old tip, so it is cleared here
        // and not merely left unset. The count is already hidden at this point.
        if (memberCount < 2) return FrameClearTip(Id());
        CtlTextSetCodedText(Child(CHILD_COUNT), TextEncode(TEXT_COUNT, {{TEXT_NUM1, memberCount}}));
        const UiTipSource source = {CPartyTip::CreateContent, m_party};
        FrameSetTip(Id(), FRAME_STYLE_NONE, UiTipFactoryProc, &source, sizeof source);
        GmTipPlaceBeside(Id());
    }
    // The tip is positioned relative to the row and has to be placed again when the row moves.
    // Rows of a single member have no tip.
    void OnMoved(const FrameMsgMoved &) override {
        if (FrameHasTip(Id())) GmTipPlaceBeside(Id());
    }

    PtMemberType GetType() const {
        return FrameTestStyles(Id(), PT_ENTRY_INVITES) ? PT_MEMBER_INCOMING_INVITE
                                                       : PT_MEMBER_OUTGOING_INVITE;
    }
    void NotifySelected() {
        Notify(PtMemberSelection{.memberType = GetType(), .isSelected = true, .id = m_party});
    }
    // PtIsMember recognises players only, so targeting a henchman or hero of this party does not
    // select the row.
    void OnTargetChanged(const TargetChanged & target) {
        if (PtIsMember(m_party, target.target)) NotifySelected();
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button != FRAME_BUTTON_LEFT) return;
        const u32 action = mouse.isDoubleClick ? SELECT_DOUBLE_CLICK : SELECT_NO_INTERACTION;
        if (GetLeader()) FrameBroadcast(PlayerSelect{SELECT_BY_CLICK | action, GetLeader()});
        // Handlers of the broadcast may destroy this row, so its members must not be used before
        // this check. Without a leader there is no broadcast, but the row is still selected.
        if (!IsDestroyed()) NotifySelected();
    }
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override {
        GmSelectionSetHovered(Child(CHILD_SELECTION), focus.hasFocus);
    }
    // Messages about other rows are ignored and do not clear the highlight; that takes a message
    // for this party with isSelected false.
    void ShowSelection(const PtSelect & msg) {
        if (msg.selection.memberType != GetType() || msg.selection.id != m_party) return;
        GmSelectionSetSelected(Child(CHILD_SELECTION), msg.selection.isSelected);
        ShowSelected(msg.selection.isSelected);
    }
    void ShowSelected(bool isSelected) {
        const u32 color = isSelected ? UI_CREAM : UI_OFF_WHITE;
        GmAgentNameSetColor(Child(CHILD_NAME), color);
        CtlTextSetColor(Child(CHILD_COUNT), color);
    }

    u32 m_party = 0;
};

}  // namespace

void PtStatusBarProc(const FrameMsg & msg) { UiCtlInstanceProc<CStatusBar>(msg); }
void PtAgentCommanderBtnProc(const FrameMsg & msg) { UiCtlInstanceProc<CCommanderBtn>(msg); }
// The number is stored as the button's text, which CCommanderBtn reads back when it draws.
void PtAgentCommanderBtnSetNumber(FrameId btn, u32 number) {
    CtlBtnSetCodedText(btn, TextEncode(TEXT_NUMBER, {{TEXT_NUM1, number}}));
}
void PtHenchmanProc(const FrameMsg & msg) { UiCtlInstanceProc<CHenchman>(msg); }
void PtTeamAgentProc(const FrameMsg & msg) { UiCtlInstanceProc<CTeamAgent>(msg); }
void PtPartyEntryProc(const FrameMsg & msg) { UiCtlInstanceProc<CPartyEntry>(msg); }
