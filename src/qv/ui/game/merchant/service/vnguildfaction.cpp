// Gives the player's points with a faction to his guild's alliance, if it stands by the same one.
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
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/merchant/service/vnservices.h"
#include "qv/ui/game/merchant/vntab.h"

namespace {

constexpr u32 GIFT = 5000, HALF = 2500;

struct Faction {
    CharStat stat;
    TextId title, canGive, otherSide, tooFew, otherAlliance, almost, noGuild, confirm, prompt;
};
constexpr Faction FACTIONS[] = {{CHAR_STAT_FACTION_A, TextId{1012}, TextId{1011}, TextId{1013}, TextId{1014},
                                 TextId{1015}, TextId{1016}, TextId{1017}, TextId{1021}, TextId{1020}},
                                {CHAR_STAT_FACTION_B, TextId{1018}, TextId{31190}, TextId{31191},
                                 TextId{31192}, TextId{31193}, TextId{31194}, TextId{31195}, TextId{1022},
                                 TextId{1019}}};

// --- the player confirms with the character's name

class CConfirm final : public GmDockPanel {  // createParam: the coded title
public:
    enum : u32 {
        CHILD_TITLE,
        CHILD_PROMPT,
        CHILD_NAME,
    };

private:
    void OnCreate(FrameParam title) override;
    void OnNotify(const FrameNotifyMsg & notify) override { Forward(notify); }
    void Place(GmDockLayout & place) override {
        constexpr f32 SPACING = 10;
        place.Add(Child(CHILD_TITLE), GM_DOCK_TOP_ROW);
        place.AddSpace(SPACING, FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_PROMPT), GM_DOCK_TOP_ROW);
        place.AddSpace(SPACING, FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
    }
};

void CConfirm::OnCreate(FrameParam title) {
    constexpr TextId TEXT_HINT{1009};
    constexpr u32 EDIT = CTL_EDIT_STYLE_ALPHA | CTL_EDIT_STYLE_NUMERIC | CTL_EDIT_STYLE_MULTIWORD |
                         CTL_EDIT_STYLE_LOWER_CASE | CTL_EDIT_STYLE_UPPER_CASE | CTL_EDIT_STYLE_ENABLE_IME;
    FrameSetTextStyle(FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TITLE, CtlTextMlProc, title.As<CodedChar>()),
                      CONST_STYLE_HEADER_2);
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_PROMPT, CtlTextMlProc);
    FrameCreate(Id(), FRAME_STYLE_SIZED | EDIT, CHILD_NAME, GmEditProc);
    CtlEditSetMaxChars(Child(CHILD_NAME), PUBLIC_NAME_CHARS);
    CtlEditSetHintText(Child(CHILD_NAME), TextEncode(TEXT_HINT));
}

// --- the tab

class CGuildFaction final : public GmDockPanelOn<VnTab> {
    enum : u32 {
        CHILD_STATUS,
        CHILD_TITLE,
        CHILD_GIVE,
        CHILD_EXIT,
        CHILD_CONFIRM,
    };

public:
    CGuildFaction() : GmDockPanelOn(SERVICE_GUILD_FACTION) {}

private:
    void OnCreate(FrameParam param) override;
    void Show();
    void OnGive() {
        if (!IsNameTyped()) return;
        Ask(CharCliGuildDonateFaction(m_faction, GIFT));
        Show();
    }
    void OnAnswer() override { Show(); }

    u32 Points() const { return CharCliStatGet(FACTIONS[m_faction].stat); }
    bool IsOfOtherSide() const {
        const u32 lean = CharCliGetFactionLean();
        return lean != CHAR_FACTION_LEAN_NONE && lean != m_faction;
    }
    bool StandsWithUs() const {
        return GuildCliGetPlayerGuildId() && !IsOfOtherSide() && GuildCliGetSummary().faction == m_faction;
    }
    TextId StatusText() const;
    FrameId Prompt() const { return FrameGetChild(Child(CHILD_CONFIRM), CConfirm::CHILD_PROMPT); }
    FrameId NameField() const { return FrameGetChild(Child(CHILD_CONFIRM), CConfirm::CHILD_NAME); }
    bool IsNameTyped() const {
        char16_t text[PUBLIC_NAME_CHARS];
        CtlEditGetText(NameField(), text, ArrayLength(text));
        return *m_name && !StrCmp(text, m_name);
    }

    void Place(GmDockLayout & place) override;

    u32 m_faction = 0;
    char16_t m_name[PUBLIC_NAME_CHARS] = {};  // the player's character
};

void CGuildFaction::OnCreate(FrameParam param) {
    constexpr TextId TEXT_GIVE{1010}, TEXT_EXIT{967};
    if (!VERIFY(param.Is<ServiceOffer>())) return;
    m_faction = param.As<ServiceOffer>()->faction;
    if (!VERIFY(m_faction < ArrayLength(FACTIONS))) return;
    VnTab::OnCreate(param);
    if (const char16_t * name = CharCliPlayerGetCharName(MissionCliGetPlayerId()))
        ChatCopyWithoutSuffix(m_name, name, ArrayLength(m_name));
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_STATUS, CtlTextMlProc);
    FrameSetTextStyle(
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_RIGHT, CHILD_TITLE, CtlTextProc,
                    TextEncode(FACTIONS[m_faction].title, {{TEXT_NUM1, GIFT}, {TEXT_NUM2, GIFT}})),
        CONST_STYLE_LABEL);
    FrameSubclass(FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_CONFIRM, UiCtlInstanceProc<CConfirm>,
                              TextEncode(FACTIONS[m_faction].confirm)),
                  UiCtlPanelSkinProc, UI_PANEL_INPUT);
    FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN, CHILD_GIVE, UiCtlBtnProc,
                TextEncode(TEXT_GIVE));
    FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN, CHILD_EXIT, UiCtlBtnProc,
                TextEncode(TEXT_EXIT));
    HandleChild<EditChanged>(CHILD_CONFIRM, &CGuildFaction::Show);
    HandleChild<EditEnter>(CHILD_CONFIRM, &CGuildFaction::OnGive);
    HandleChild(CHILD_GIVE, &CGuildFaction::OnGive);
    HandleChild(CHILD_EXIT, &CGuildFaction::Exit);
    Listen<StatChanged>(&CGuildFaction::Show);
    Listen<GuildLoaded>(&CGuildFaction::Show);
    Listen<GuildCleared>(&CGuildFaction::Show);
    Listen<GuildFactionChanged>(&CGuildFaction::Show);
    Show();
}

TextId CGuildFaction::StatusText() const {
    const Faction & row = FACTIONS[m_faction];
    if (IsOfOtherSide()) return row.otherSide;
    if (!GuildCliGetPlayerGuildId()) return row.noGuild;
    if (!StandsWithUs()) return row.otherAlliance;
    return Points() >= GIFT ? row.canGive : Points() >= HALF ? row.almost : row.tooFew;
}

void CGuildFaction::Show() {
    const GuildRecord * leader = GuildCliGetAllianceLeader();
    const CodedChar * alliance = GmEscapeMarkup(leader ? leader->name : GuildCliGetName(0));
    const bool canGive = StandsWithUs() && Points() >= GIFT;
    CtlTextMlSetCodedText(Child(CHILD_STATUS),
                          TextEncode(StatusText(), {{TEXT_NUM1, GuildCliGetSummary().factionAmount},
                                                    {TEXT_NUM2, Points()},
                                                    {TEXT_NUM3, GIFT},
                                                    {TEXT_STR1, m_name},
                                                    {TEXT_CODED2, alliance}}));
    CtlTextMlSetCodedText(
        Prompt(), TextEncode(FACTIONS[m_faction].prompt, {{TEXT_STR1, m_name}, {TEXT_CODED2, alliance}}));
    FrameShow(Child(CHILD_TITLE), StandsWithUs());
    for (const u32 child : {CHILD_CONFIRM, CHILD_GIVE}) FrameShow(Child(child), canGive);
    FrameEnable(NameField(), !IsWaiting());
    FrameEnable(Child(CHILD_GIVE), !IsWaiting() && IsNameTyped());
    FrameInvalidateLayout(Id());
}

void CGuildFaction::Place(GmDockLayout & place) {
    constexpr f32 GAP = 10;
    for (const u32 child : {CHILD_STATUS, CHILD_TITLE, CHILD_CONFIRM}) {
        if (!FrameIsShown(Child(child))) continue;
        place.Add(Child(child), GM_DOCK_TOP_ROW);
        place.AddSpace(GAP, FRAME_MARGIN_TOP);
    }
    place.Add(Child(CHILD_EXIT), GM_DOCK_RIGHT_TOP);
    place.Add(Child(CHILD_GIVE), GM_DOCK_RIGHT_TOP);
}

}  // namespace

void VnGuildFactionProc(const FrameMsg & msg) { UiCtlInstanceProc<CGuildFaction>(msg); }
