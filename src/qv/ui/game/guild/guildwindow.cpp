// The guild window: name and summary of the guild, travel to its hall, and the pages.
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

constexpr TextId TEXT_NAME_WITH_TAG{510}, TEXT_VISIT_HALL{511}, TEXT_LEAVE_HALL{512}, TEXT_SUMMARY{31242},
    TEXT_NONE_LOWERCASE{537};

// --- Common parts of the pages ----------------------------------------------------------------------

static GuildContext s_context;

GuildContext & GuildContextGet() { return s_context; }

void GuildListUpdateInviteRows(FrameId list, const GmGroupDesc & group, const GuildInviteRows & inviteRows) {
    const u32 hintId = GUILD_FIRST_RESERVED_ID + 2 * group.code, fieldId = hintId + 1;
    const FrameId hintFrame = GmGroupListGetItem(list, hintId),
                  groupFrame = GmGroupListGetGroup(list, group.code);
    const bool hasRows =
        groupFrame &&
        CtlFrameListGetItem(GmGroupGetList(groupFrame), CTLFRAMELIST_FIRST).code < GUILD_FIRST_RESERVED_ID;
    const u32 text = inviteRows.canInvite || hasRows ? inviteRows.hint : 0;
    if (text == (hintFrame ? FrameGetUserData(hintFrame) : 0))
        return;  // recreating the field would delete a typed name
    GmGroupListRemoveItem(list, fieldId), GmGroupListRemoveItem(list, hintId);
    if (!text) return;
    const FrameId newHint = GmGroupListAddItem(list, group, hintId, CtlTextMlProc, TextEncode(TextId{text}));
    FrameSetUserData(newHint, text);
    if (inviteRows.request) GmGroupListAddItem(list, group, fieldId, GuildInviteEditProc, inviteRows.request);
}

const CodedChar * GuildFormatName(const char16_t * name, const char16_t * tag) {
    return TextEncode(TEXT_NAME_WITH_TAG,
                      {{TEXT_CODED1, GmEscapeMarkup(name)}, {TEXT_CODED2, GmEscapeMarkup(tag)}});
}

bool GuildIsInHall() {
    const GuildRecord * ownGuild = GuildCliGet(OWN_GUILD);
    // A hall that other guilds share does not count as the own one.
    return MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL &&
           !(ownGuild && ownGuild->flags & GUILD_SHARES_HALL);
}

void GuildTravelToHall(const u8 (&key)[16]) {
    TravelToGuildHall travel = {};
    std::ranges::copy(key, travel.key);
    FrameBroadcast(travel);
}

// --- Pages ------------------------------------------------------------------------------------------

namespace {

class CGuildPages final : public UiCtlInstance {
private:
    enum ChildCode : u32 {
        CHILD_NAME,
        CHILD_SUMMARY,
        CHILD_TRAVEL,
        CHILD_PAGES
    };

    void OnCreate(FrameParam) override;
    void UpdateName();
    void UpdateSummary();
    void UpdateTravelButton();
    void TravelToOrFromHall();
    void OnPageSelected(const PageSelected & selected) { GuildContextGet().page = selected.page; }
    void OnGuildStatusChanged(const GuildStatusChanged & changed) {
        if (changed.guild == GuildCliGetPlayerGuildId()) UpdateTravelButton();
    }
    void OnGuildRenamed() { UpdateName(), UpdateTravelButton(), UpdateSummary(); }
    void OnTravelFailed() { FrameEnable(Child(CHILD_TRAVEL), true); }
    void OnPartyWaitingChanged(const PartyWaitingChanged & waiting) {
        if (!waiting.isWaiting) OnTravelFailed();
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
        {CHILD_TRAVEL, u"BtnTravel", UiCtlBtnProc, TEXT_VISIT_HALL, CTLBTN_STYLE_PLAIN},
        {CHILD_PAGES, u"Pages", UiCtlPageProc}};
    if (!CreateChildren(CHILDREN)) return;
    const FrameId pages = Child(CHILD_PAGES);
    for (i32 page = 0; const auto & row : PAGES)
        CtlPageAddPage(pages, TextEncode(TextId{row.text}), FRAME_STYLE_NONE, page++, row.proc);
    CtlPageSelectPage(pages, GuildContextGet().page);
    FrameSetTextStyle(Child(CHILD_NAME), CONST_STYLE_HEADER_2);
    FrameSetForm(Id(), u"GuildNav");
    HandleChild(CHILD_PAGES, &CGuildPages::OnPageSelected);
    HandleChild(CHILD_TRAVEL, &CGuildPages::TravelToOrFromHall);
    Listen<AllyChanged>(&CGuildPages::UpdateSummary);
    Listen<AllyRemoved>(&CGuildPages::UpdateSummary);
    Listen<GuildDataChanged>(&CGuildPages::UpdateSummary);
    Listen<GuildRatingChanged>(&CGuildPages::UpdateSummary);
    Listen<GuildFactionChanged>(&CGuildPages::UpdateSummary);
    Listen<GuildStatusChanged>(&CGuildPages::OnGuildStatusChanged);
    Listen<GuildNameChanged>(&CGuildPages::OnGuildRenamed);
    Listen<TravelFailed>(&CGuildPages::OnTravelFailed);
    Listen<TravelAborted>(&CGuildPages::OnTravelFailed);
    Listen<PartyRefused>(&CGuildPages::OnTravelFailed);
    Listen<PartyWaitingChanged>(&CGuildPages::OnPartyWaitingChanged);
    OnGuildRenamed();
}

void CGuildPages::UpdateName() {
    const GuildRecord * ownGuild = GuildCliGet(OWN_GUILD);
    if (ownGuild)
        CtlTextSetCodedText(Child(CHILD_NAME), TextEncode(TEXT_NAME_WITH_TAG, {{TEXT_STR1, ownGuild->name},
                                                                               {TEXT_STR2, ownGuild->tag}}));
}

void CGuildPages::UpdateSummary() {
    const GuildSummary summary = GuildCliGetSummary();
    const TextId territoryText = UiTerritoryGetTextId(summary.territory);
    const auto formatNumber = [](u32 value) {
        return value ? TextEncode(TEXT_NUMBER, {{TEXT_NUM1, value}}) : TextEncode(TEXT_NONE_LOWERCASE);
    };
    const CodedChar * faction = TextEncode(
        summary.faction < GUILD_NO_FACTION ? ConstCharGetFactionName(summary.faction) : TEXT_NONE_LOWERCASE);
    CtlTextMlSetCodedText(
        Child(CHILD_SUMMARY),
        TextEncode(TEXT_SUMMARY, {{TEXT_NUM1, summary.rating},
                                  {TEXT_NUM2, summary.factionPoints},
                                  {TEXT_NUM3, summary.wins},
                                  {TEXT_CODED1, TextEncode(territoryText == TEXT_NONE ? TEXT_NONE_LOWERCASE
                                                                                      : territoryText)},
                                  {TEXT_CODED2, formatNumber(summary.ladderRank)},
                                  {TEXT_CODED3, faction}}));
}

void CGuildPages::UpdateTravelButton() {
    const u32 world = ConstMissionGet(std::min(MissionCliGetOwnMapId(), MAP_COUNT - 1)).world;
    const FrameId button = Child(CHILD_TRAVEL);
    CtlBtnSetCodedText(button, TextEncode(GuildIsInHall() ? TEXT_LEAVE_HALL : TEXT_VISIT_HALL));
    FrameShow(button,
              world != WORLD_WITHOUT_HALL_TRAVEL && GuildCliGetStatus(OWN_GUILD) >= GUILD_STATUS_HALL);
}

void CGuildPages::TravelToOrFromHall() {
    u8 hallKey[16];
    FrameEnable(Child(CHILD_TRAVEL), false);  // before the broadcast, whose receivers may close this window
    if (GuildIsInHall()) return FrameBroadcast(TravelFromGuildHall{});
    if (GuildCliGetHallKey(&hallKey)) GuildTravelToHall(hallKey);
}

// --- Window -----------------------------------------------------------------------------------------

namespace {

class CGuildWindow final : public UiCtlInstance {
private:
    static constexpr u32 CHILD_CONTENT = 0;

    void OnCreate(FrameParam) override {
        GuildRequestsBegin(Id());
        Listen<GuildLoaded>(&CGuildWindow::CreateContent);
        Listen<GuildCleared>(&CGuildWindow::CreateContent);
        Listen<GuildReplaced>(&CGuildWindow::CreateContent);
        Listen<GuildRequestCompleted>(&CGuildWindow::OnRequestCompleted);
        CreateContent();
    }
    void OnDestroy() override { GuildRequestsEnd(); }
    void OnRequestCompleted(const GuildRequestCompleted & answer) { GuildFinishRequest(answer); }
    void CreateContent() {
        DestroyChild(CHILD_CONTENT);
        if (!GuildCliHasData()) return;
        const FrameProc proc = GuildCliGetPlayerGuildId() ? UiCtlInstanceProc<CGuildPages> : GuildInvitesProc;
        FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_CONTENT, proc);
    }
};

}  // namespace

void GuildWindowProc(const FrameMsg & msg) { UiCtlInstanceProc<CGuildWindow>(msg); }
