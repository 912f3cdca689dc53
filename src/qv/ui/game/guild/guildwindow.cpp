// The guild window: the guild's name, how it stands, the way to its hall, and its pages.
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/guild/guildint.h"
#include "qv/ui/game/guild/guildrequests.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uievents.h"
#include <algorithm>

constexpr TextId TEXT_NAME{510}, TEXT_VISIT{511}, TEXT_LEAVE{512}, TEXT_SUMMARY{31242}, TEXT_NONE_YET{537};

// --- What the pages share ---------------------------------------------------------------------------

static GuildContext s_context;

GuildContext & GuildContextGet() { return s_context; }

void GuildListOffer(FrameId list, const GmGroupDesc & group, const GuildOffer & offer) {
    const u32 hint = GUILD_FIRST_RESERVED_ID + 2 * group.code, field = hint + 1;
    const FrameId there = GmGroupListGetItem(list, hint), rows = GmGroupListGetGroup(list, group.code);
    const bool hasRows =
        rows && CtlFrameListGetItem(GmGroupGetList(rows), CTLFRAMELIST_FIRST).code < GUILD_FIRST_RESERVED_ID;
    const u32 text = offer.canInvite || hasRows ? offer.hint : 0;
    if (text == (there ? FrameGetUserData(there) : 0)) return;  // a name may be half typed
    GmGroupListRemoveItem(list, field), GmGroupListRemoveItem(list, hint);
    if (!text) return;
    const FrameId made = GmGroupListAddItem(list, group, hint, CtlTextMlProc, TextEncode(TextId{text}));
    FrameSetUserData(made, text);
    if (offer.request) GmGroupListAddItem(list, group, field, GuildInviteEditProc, offer.request);
}

const CodedChar * GuildNameText(const char16_t * name, const char16_t * tag) {
    return TextEncode(TEXT_NAME, {{TEXT_CODED1, GmEscapeMarkup(name)}, {TEXT_CODED2, GmEscapeMarkup(tag)}});
}

bool GuildIsInHall() {
    const GuildRecord * own = GuildCliGet(0);
    return MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL && !(own && own->flags & GUILD_SHARES_HALL);
}

void GuildTravelToHall(const u8 (&key)[16]) {
    TravelToGuildHall travel = {};
    std::ranges::copy(key, travel.key);
    FrameBroadcast(travel);
}

// --- With a guild -----------------------------------------------------------------------------------

namespace {

class CGuildPages final : public UiCtlInstance {
private:
    enum Part : u32 {
        CHILD_NAME,
        CHILD_SUMMARY,
        CHILD_TRAVEL,
        CHILD_PAGES
    };

    void OnCreate(FrameParam) override;
    void ShowName();
    void ShowSummary();
    void ShowTravel();
    void Travel();
    void OnPage(const PageSelected & selected) { GuildContextGet().page = selected.page; }
    void OnStatus(const GuildStatusChanged & changed) {
        if (changed.guild == GuildCliGetPlayerGuildId()) ShowTravel();
    }
    void OnRenamed() { ShowName(), ShowTravel(), ShowSummary(); }
    void OnStayed() { FrameEnable(Child(CHILD_TRAVEL), true); }
    void OnPartyWaits(const PartyWaitingChanged & waits) {
        if (!waits.isWaiting) OnStayed();
    }
};

}  // namespace

void CGuildPages::OnCreate(FrameParam) {
    static constexpr struct {
        u32 text;
        FrameProc proc;
    } PAGES[] = {
        {535, GuildRosterProc}, {536, GuildStatusProc}, {534, GuildInvitesProc}, {533, GuildAllianceProc}};
    static constexpr UiChild CHILDREN[] = {
        {CHILD_NAME, u"TxtGuild", CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_SINGLE_LINE | CTLTEXT_STYLE_CENTRE},
        {CHILD_SUMMARY, u"TxtStatus", CtlTextMlProc},
        {CHILD_TRAVEL, u"BtnTravel", UiCtlBtnProc, TEXT_VISIT, CTLBTN_STYLE_PLAIN},
        {CHILD_PAGES, u"Pages", UiCtlPageProc}};
    if (!CreateChildren(CHILDREN)) return;
    const FrameId pages = Child(CHILD_PAGES);
    for (i32 page = 0; const auto & row : PAGES)
        CtlPageAddPage(pages, TextEncode(TextId{row.text}), 0, page++, row.proc);
    CtlPageSelectPage(pages, GuildContextGet().page);
    FrameSetTextStyle(Child(CHILD_NAME), CONST_STYLE_HEADER_2);
    FrameSetForm(Id(), u"GuildNav");
    HandleChild(CHILD_PAGES, &CGuildPages::OnPage);
    HandleChild(CHILD_TRAVEL, &CGuildPages::Travel);
    Listen<AllyChanged>(&CGuildPages::ShowSummary);
    Listen<AllyRemoved>(&CGuildPages::ShowSummary);
    Listen<GuildDataChanged>(&CGuildPages::ShowSummary);
    Listen<GuildRatingChanged>(&CGuildPages::ShowSummary);
    Listen<GuildFactionChanged>(&CGuildPages::ShowSummary);
    Listen<GuildStatusChanged>(&CGuildPages::OnStatus);
    Listen<GuildNameChanged>(&CGuildPages::OnRenamed);
    Listen<TravelFailed>(&CGuildPages::OnStayed);
    Listen<TravelAborted>(&CGuildPages::OnStayed);
    Listen<PartyRefused>(&CGuildPages::OnStayed);
    Listen<PartyWaitingChanged>(&CGuildPages::OnPartyWaits);
    OnRenamed();
}

void CGuildPages::ShowName() {
    const GuildRecord * own = GuildCliGet(0);
    if (own)
        CtlTextSetCodedText(Child(CHILD_NAME),
                            TextEncode(TEXT_NAME, {{TEXT_STR1, own->name}, {TEXT_STR2, own->tag}}));
}

void CGuildPages::ShowSummary() {
    const GuildSummary summary = GuildCliGetSummary();
    const TextId place = UiTerritoryGetTextId(summary.territory);
    const auto number = [](u32 value) {
        return value ? TextEncode(TEXT_NUMBER, {{TEXT_NUM1, value}}) : TextEncode(TEXT_NONE_YET);
    };
    const CodedChar * faction = TextEncode(
        summary.faction < GUILD_NO_FACTION ? ConstCharGetFactionName(summary.faction) : TEXT_NONE_YET);
    CtlTextMlSetCodedText(
        Child(CHILD_SUMMARY),
        TextEncode(TEXT_SUMMARY, {{TEXT_NUM1, summary.rating},
                                  {TEXT_NUM2, summary.factionAmount},
                                  {TEXT_NUM3, summary.wins},
                                  {TEXT_CODED1, TextEncode(place == TEXT_NONE ? TEXT_NONE_YET : place)},
                                  {TEXT_CODED2, number(summary.ladderRank)},
                                  {TEXT_CODED3, faction}}));
}

void CGuildPages::ShowTravel() {
    const u32 world = ConstMissionGet(std::min(MissionCliGetOwnMapId(), MISSIONS - 1)).world;
    const FrameId button = Child(CHILD_TRAVEL);
    CtlBtnSetCodedText(button, TextEncode(GuildIsInHall() ? TEXT_LEAVE : TEXT_VISIT));
    FrameShow(button, world != HOMELESS_WORLD && GuildCliGetStatus(0) >= GUILD_STATUS_HALL);
}

void CGuildPages::Travel() {
    u8 key[16];
    FrameEnable(Child(CHILD_TRAVEL), false);  // whoever hears of the travel may close this
    if (GuildIsInHall()) return FrameBroadcast(TravelFromGuildHall{});
    if (GuildCliGetHallKey(&key)) GuildTravelToHall(key);
}

// --- The window -------------------------------------------------------------------------------------

namespace {

class CGuildWindow final : public UiCtlInstance {
private:
    static constexpr u32 CHILD_CONTENT = 0;

    void OnCreate(FrameParam) override {
        GuildRequestsBegin(Id());
        Listen<GuildLoaded>(&CGuildWindow::MakeContent);
        Listen<GuildCleared>(&CGuildWindow::MakeContent);
        Listen<GuildReplaced>(&CGuildWindow::MakeContent);
        Listen<GuildRequestCompleted>(&CGuildWindow::OnAnswer);
        MakeContent();
    }
    void OnDestroy() override { GuildRequestsEnd(); }
    void OnAnswer(const GuildRequestCompleted & answer) { GuildRequestAnswered(answer); }
    void MakeContent() {
        DestroyChild(CHILD_CONTENT);
        if (!GuildCliHasData()) return;
        const FrameProc proc = GuildCliGetPlayerGuildId() ? UiCtlInstanceProc<CGuildPages> : GuildInvitesProc;
        FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_CONTENT, proc);
    }
};

}  // namespace

void GuildWindowProc(const FrameMsg & msg) { UiCtlInstanceProc<CGuildWindow>(msg); }
