// Donates the player's faction points to the guild's alliance, if both support the same faction.
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliservice.h"
#include "qv/char/chclistat.h"
#include "qv/chat/chat.h"
#include "qv/const/consttext.h"
#include "qv/guild/gldcli.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/merchant/service/vnservices.h"
#include "qv/ui/game/merchant/vntab.h"

namespace {

// A donation is always 5000 points. From 2500 points on, the status says that the player almost
// has enough.
constexpr u32 DONATION_POINTS = 5000, ALMOST_ENOUGH_POINTS = 2500;

struct FactionTexts {
    CharStat stat;
    TextId title, canDonate, wrongFaction, notEnough, otherAlliance, almostEnough, noGuild, confirm, prompt;
};
// The index is the faction number from the ServiceOffer, so the rows must stay in that order. The
// texts follow the order of the members in FactionTexts. They all have the same type, so the
// compiler would not notice two that are swapped.
constexpr FactionTexts FACTION_TEXTS[] = {
    {CHAR_STAT_FACTION_A, TextId{1012}, TextId{1011}, TextId{1013}, TextId{1014}, TextId{1015}, TextId{1016},
     TextId{1017}, TextId{1021}, TextId{1020}},
    {CHAR_STAT_FACTION_B, TextId{1018}, TextId{31190}, TextId{31191}, TextId{31192}, TextId{31193},
     TextId{31194}, TextId{31195}, TextId{1022}, TextId{1019}}};

// --- the player confirms with the character's name

class CConfirm final : public GmDockPanel {  // createParam: the coded title
public:
    // Public because the tab reaches the prompt and the name field directly, through GetPrompt and
    // GetNameField.
    enum : u32 {
        CHILD_TITLE,
        CHILD_PROMPT,
        CHILD_NAME,
    };

private:
    void OnCreate(FrameParam title) override;
    // Passes the notifications of the name field on to the tab, which therefore handles
    // EditChanged and EditEnter under CHILD_CONFIRM.
    void OnNotify(const FrameNotifyMsg & notify) override { Forward(notify); }
    void OnLayout(GmDockLayout & layout) override {
        constexpr f32 SPACING = 10;
        layout.Add(Child(CHILD_TITLE), GM_DOCK_TOP_ROW);
        layout.AddSpace(SPACING, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_PROMPT), GM_DOCK_TOP_ROW);
        layout.AddSpace(SPACING, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
    }
};

void CConfirm::OnCreate(FrameParam title) {
    constexpr TextId TEXT_HINT{1009};
    constexpr u32 EDIT_STYLES = CTL_EDIT_STYLE_ALPHA | CTL_EDIT_STYLE_NUMERIC | CTL_EDIT_STYLE_MULTIWORD |
                                CTL_EDIT_STYLE_LOWER_CASE | CTL_EDIT_STYLE_UPPER_CASE |
                                CTL_EDIT_STYLE_ENABLE_IME;
    FrameSetTextStyle(FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TITLE, CtlTextMlProc, title.As<CodedChar>()),
                      CONST_STYLE_HEADER_2);
    // Created without text. Refresh fills it in, since it contains names that can change.
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_PROMPT, CtlTextMlProc);
    FrameCreate(Id(), FRAME_STYLE_SIZED | EDIT_STYLES, CHILD_NAME, GmEditProc);
    CtlEditSetMaxChars(Child(CHILD_NAME), PUBLIC_NAME_CHARS);
    CtlEditSetHintText(Child(CHILD_NAME), TextEncode(TEXT_HINT));
}

// --- the tab

class CGuildFaction final : public GmDockPanelOn<VnTab> {
    enum : u32 {
        CHILD_STATUS,
        CHILD_TITLE,
        CHILD_DONATE,
        CHILD_EXIT,
        CHILD_CONFIRM,
    };

public:
    CGuildFaction() : GmDockPanelOn(SERVICE_GUILD_FACTION) {}

private:
    void OnCreate(FrameParam param) override;
    void Refresh();
    // Runs for the button and for Enter in the name field. Enter does not go through the button
    // and its disabled state, so the name is tested here again.
    void OnDonateClicked() {
        if (!IsNameConfirmed()) return;
        TrackRequestIfSent(CharCliGuildDonateFaction(m_faction, DONATION_POINTS));
        // The request may now be pending, and Refresh then disables the name field and the button
        // until OnRequestAnswered.
        Refresh();
    }
    void OnRequestAnswered() override { Refresh(); }

    u32 GetFactionPoints() const { return CharCliStatGet(FACTION_TEXTS[m_faction].stat); }
    // A player who leans to no faction does not count as supporting the other one, and may donate.
    bool SupportsOtherFaction() const {
        const u32 supportedFaction = CharCliGetFactionLean();
        return supportedFaction != CHAR_FACTION_LEAN_NONE && supportedFaction != m_faction;
    }
    // Covers guild and faction only. Refresh tests the points separately, because the title is
    // shown even when they are too few.
    bool CanDonateToAlliance() const {
        return GuildCliGetPlayerGuildId() && !SupportsOtherFaction() &&
               GuildCliGetSummary().faction == m_faction;
    }
    TextId GetStatusText() const;
    FrameId GetPrompt() const { return FrameGetChild(Child(CHILD_CONFIRM), CConfirm::CHILD_PROMPT); }
    FrameId GetNameField() const { return FrameGetChild(Child(CHILD_CONFIRM), CConfirm::CHILD_NAME); }
    // Without a known character name nothing is confirmed. Otherwise an empty field would equal
    // the empty name and count as confirmed.
    bool IsNameConfirmed() const {
        char16_t text[PUBLIC_NAME_CHARS];
        CtlEditGetText(GetNameField(), text, ArrayLength(text));
        return *m_characterName && !StrCmp(text, m_characterName);
    }

    void OnLayout(GmDockLayout & layout) override;

    u32 m_faction = 0;
    char16_t m_characterName[PUBLIC_NAME_CHARS] = {};  // of the player's character
};

void CGuildFaction::OnCreate(FrameParam param) {
    constexpr TextId TEXT_DONATE{1010}, TEXT_EXIT{967};
    if (!VERIFY(param.Is<ServiceOffer>())) return;
    m_faction = param.As<ServiceOffer>()->faction;
    // The faction is used as an index into FACTION_TEXTS from here on, also by Refresh, so it must
    // be checked before any child or handler exists.
    if (!VERIFY(m_faction < ArrayLength(FACTION_TEXTS))) return;
    VnTab::OnCreate(param);
    if (const char16_t * name = CharCliPlayerGetCharName(MissionCliGetPlayerId()))
        ChatCopyWithoutSuffix(m_characterName, name, ArrayLength(m_characterName));
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_STATUS, CtlTextMlProc);
    FrameSetTextStyle(FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_RIGHT, CHILD_TITLE, CtlTextProc,
                                  TextEncode(FACTION_TEXTS[m_faction].title,
                                             {{TEXT_NUM1, DONATION_POINTS}, {TEXT_NUM2, DONATION_POINTS}})),
                      CONST_STYLE_LABEL);
    FrameSubclass(FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_CONFIRM, UiCtlInstanceProc<CConfirm>,
                              TextEncode(FACTION_TEXTS[m_faction].confirm)),
                  UiCtlPanelSkinProc, UI_PANEL_INPUT);
    FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN, CHILD_DONATE, UiCtlBtnProc,
                TextEncode(TEXT_DONATE));
    FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN, CHILD_EXIT, UiCtlBtnProc,
                TextEncode(TEXT_EXIT));
    // The confirmation forwards these from its name field: typing updates the button, and Enter
    // donates.
    HandleChild<EditChanged>(CHILD_CONFIRM, &CGuildFaction::Refresh);
    HandleChild<EditEnter>(CHILD_CONFIRM, &CGuildFaction::OnDonateClicked);
    HandleChild(CHILD_DONATE, &CGuildFaction::OnDonateClicked);
    HandleChild(CHILD_EXIT, &CGuildFaction::CloseVendor);
    // The status, the visible parts and the button all depend on points and guild data, so each of
    // these events runs the same full refresh.
    Listen<StatChanged>(&CGuildFaction::Refresh);
    Listen<GuildLoaded>(&CGuildFaction::Refresh);
    Listen<GuildCleared>(&CGuildFaction::Refresh);
    Listen<GuildFactionChanged>(&CGuildFaction::Refresh);
    Refresh();
}

TextId CGuildFaction::GetStatusText() const {
    const FactionTexts & texts = FACTION_TEXTS[m_faction];
    // The order matters, because CanDonateToAlliance fails for three reasons. The first two are
    // ruled out here, so otherAlliance is left to mean just that the guild's faction is a
    // different one.
    if (SupportsOtherFaction()) return texts.wrongFaction;
    if (!GuildCliGetPlayerGuildId()) return texts.noGuild;
    if (!CanDonateToAlliance()) return texts.otherAlliance;
    // With 5000 points the text is canDonate, from 2500 to 4999 almostEnough, and with 2499 or
    // less notEnough.
    return GetFactionPoints() >= DONATION_POINTS        ? texts.canDonate
           : GetFactionPoints() >= ALMOST_ENOUGH_POINTS ? texts.almostEnough
                                                        : texts.notEnough;
}

// Derives everything shown from the current state, so it can be called at any time after OnCreate
// has made the children, and repeated calls do no harm.
void CGuildFaction::Refresh() {
    const GuildRecord * leader = GuildCliGetAllianceLeader();
    // Without an alliance leader the player's own guild stands for the alliance. The name is
    // escaped because it goes into a text with markup, where its characters could be read as tags.
    const CodedChar * alliance = GmEscapeMarkup(leader ? leader->name : GuildCliGetName(OWN_GUILD));
    const bool canDonate = CanDonateToAlliance() && GetFactionPoints() >= DONATION_POINTS;
    CtlTextMlSetCodedText(Child(CHILD_STATUS),
                          TextEncode(GetStatusText(), {{TEXT_NUM1, GuildCliGetSummary().factionPoints},
                                                       {TEXT_NUM2, GetFactionPoints()},
                                                       {TEXT_NUM3, DONATION_POINTS},
                                                       {TEXT_STR1, m_characterName},
                                                       {TEXT_CODED2, alliance}}));
    CtlTextMlSetCodedText(GetPrompt(), TextEncode(FACTION_TEXTS[m_faction].prompt,
                                                  {{TEXT_STR1, m_characterName}, {TEXT_CODED2, alliance}}));
    // With a matching alliance but only 3000 points, the title is shown while the confirmation and
    // the button stay hidden.
    FrameShow(Child(CHILD_TITLE), CanDonateToAlliance());
    for (const u32 child : {CHILD_CONFIRM, CHILD_DONATE}) FrameShow(Child(child), canDonate);
    FrameEnable(GetNameField(), !IsWaiting());
    // Reads the name field again, which is why each edit has to lead to a refresh.
    FrameEnable(Child(CHILD_DONATE), !IsWaiting() && IsNameConfirmed());
    // The shown children and the length of their texts may have changed, and OnLayout places only
    // what is visible.
    FrameInvalidateLayout(Id());
}

void CGuildFaction::OnLayout(GmDockLayout & layout) {
    constexpr f32 GAP = 10;
    for (const u32 child : {CHILD_STATUS, CHILD_TITLE, CHILD_CONFIRM}) {
        // Hidden parts are skipped together with their gap, so the ones below move up.
        if (!FrameIsShown(Child(child))) continue;
        layout.Add(Child(child), GM_DOCK_TOP_ROW);
        layout.AddSpace(GAP, FRAME_MARGIN_TOP);
    }
    // Exit is added before Donate, so its place does not depend on whether Donate is shown.
    layout.Add(Child(CHILD_EXIT), GM_DOCK_RIGHT_TOP);
    layout.Add(Child(CHILD_DONATE), GM_DOCK_RIGHT_TOP);
}

}  // namespace

void VnGuildFactionProc(const FrameMsg & msg) { UiCtlInstanceProc<CGuildFaction>(msg); }
