// Notices in the chat: problems of the player's heroes, invitations, unlocked account features, new quests. An
// invisible frame that handles the events.
#include "qv/account/acctcli.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcliattrib.h"
#include "qv/char/chclihero.h"
#include "qv/char/chcliquest.h"
#include "qv/char/chcliskill.h"
#include "qv/comm/comm.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/guild/gldcli.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/party/pyclisearch.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/view/gmviewint.h"
#include "qv/ui/uiaccountfeature.h"

static constexpr TextId TEXT_SAYS{1643};  // %str1%: speaker, %str2%: text

// An agent that is not valid, or has no name, gets the unknown text, so callers can put the result
// into a message without a test.
static const CodedChar * GetAgentName(u32 agent) {
    const CodedChar * name = AvValidate(agent) ? CharCliAgentGetName(agent) : nullptr;
    return name ? name : TextEncode(TEXT_UNKNOWN);
}

// Goes to the team chat in the form of a line spoken by the hero.
static void PostHeroSpeech(const CodedChar * name, const CodedChar * text) {
    CommPostCodedText(CHAT_TEAM, TextEncode(TEXT_SAYS, {{TEXT_CODED1, name}, {TEXT_CODED2, text}}));
}

static const CodedChar * GetActionKeyName(u32 action) {
    const u32 key = GmGetActionKey(action);
    // If the lookup gives no key in range, the action's own number is named instead.
    return ConstKeyGetName(key < OS_KEYS ? key : action);
}

// A name stored with the hero's data comes before the name of the agent.
static const CodedChar * GetHeroName(const ActiveHero & hero) {
    const HeroData * heroData = CharCliHeroDataGet(hero.heroId);
    return heroData && heroData->hasName ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, heroData->name}})
                                         : GetAgentName(hero.agent);
}

// True as soon as one slot of the skill bar is filled.
static bool HasSkills(u32 agent) {
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        u32 skill = 0, copyIndex = 0;
        CharCliSkillGetHotKey(agent, slot, &skill, &copyIndex);
        if (skill) return true;
    }
    return false;
}

static void RemindOfUnusedPoints(const ActiveHero & hero) {
    constexpr TextId TEXT_UNUSED_POINTS{56362};
    constexpr u32 MIN_UNUSED_POINTS = 10;
    const u32 unusedPoints = CharCliAttribGetPointsAvail(hero.agent);
    // Both limits must be met. With a total of 60, 30 unused points are not more than half, but 31
    // are. With a total of 15, 9 points are more than half but fewer than 10, so the hero keeps
    // quiet.
    if (unusedPoints >= MIN_UNUSED_POINTS && unusedPoints > CharCliAttribGetTotal(hero.agent) / 2)
        PostHeroSpeech(
            GetHeroName(hero),
            TextEncode(TEXT_UNUSED_POINTS,
                       {{TEXT_NUM1, unusedPoints}, {TEXT_CODED1, GetActionKeyName(CONST_KEY_OPEN_SKILLS)}}));
}

// Speaks up only if this hero is in use on a map with the team flag; it is a notice, not a line
// spoken by the hero.
static void WarnIfMercenaryExcluded(u32 hero) {
    constexpr u32 MERCENARY_HERO = 16;
    constexpr TextId TEXT_CANNOT_JOIN{82876}, TEXT_MERCENARY_NAME{82779};
    if (hero == MERCENARY_HERO && MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP)
        CommPostCodedText(CHAT_NOTICE,
                          TextEncode(TEXT_CANNOT_JOIN, {{TEXT_CODED1, TextEncode(TEXT_MERCENARY_NAME)}}));
}

// Applies the same switch to each event type in the list, in order.
template <class... Events>
static void SetSubscribed(FrameId frame, bool isSubscribed) {
    ((isSubscribed ? FrameSubscribe<Events>(frame) : FrameUnsubscribe<Events>(frame)), ...);
}

namespace {

class CGmChatNotices final : public UiCtlInstance {
public:
    // The handlers are set once in OnCreate; this only switches the subscriptions, so it can be
    // turned on and off repeatedly.
    void EchoSkills(bool isOn) {
        SetSubscribed<SkillCanceled, SkillExecuted, SkillUsed, SkillInterrupted, SkillActivating>(Id(), isOn);
    }

private:
    void OnCreate(FrameParam) override;

    void ReportHeroProblems(const ActiveHero & hero);
    void OnHeroActivated(const HeroActivated & activated);
    void OnHeroModeChanged(const HeroModeChanged & mode);
    void PostInvitationCounts();
    void OnGuildInvited(const GuildInvited & invited);
    void OnListingRequested(const ListingRequestedUs & request);
    void OnPartyRefused(const PartyRefused & refused);
    void OnAccountFeatureChanged(const AccountFeatureChanged & changed);
    void OnQuestAdded(const QuestAdded & added);
    void OnNoticeRequested() { FrameBroadcast(AccountNoticeSet{1}); }

    template <class Event>
    void PostSkillEvent(const Event & event);
};

}  // namespace

void CGmChatNotices::OnCreate(FrameParam) {
    Listen<HeroActivated>(&CGmChatNotices::OnHeroActivated);
    Listen<HeroModeChanged>(&CGmChatNotices::OnHeroModeChanged);
    Listen<GuildInvited>(&CGmChatNotices::OnGuildInvited);
    Listen<ListingRequestedUs>(&CGmChatNotices::OnListingRequested);
    Listen<PartyRefused>(&CGmChatNotices::OnPartyRefused);
    Listen<AccountFeatureChanged>(&CGmChatNotices::OnAccountFeatureChanged);
    Listen<QuestAdded>(&CGmChatNotices::OnQuestAdded);
    Listen<NoticeRequested>(&CGmChatNotices::OnNoticeRequested);

    // These use Handle rather than Listen, as EchoSkills manages their subscriptions.
    Handle<SkillCanceled>(&CGmChatNotices::PostSkillEvent<SkillCanceled>);
    Handle<SkillExecuted>(&CGmChatNotices::PostSkillEvent<SkillExecuted>);
    Handle<SkillUsed>(&CGmChatNotices::PostSkillEvent<SkillUsed>);
    Handle<SkillInterrupted>(&CGmChatNotices::PostSkillEvent<SkillInterrupted>);
    Handle<SkillActivating>(&CGmChatNotices::PostSkillEvent<SkillActivating>);

    const bool isInOutpost = MissionCliGetMap() != MISSION_MAP_GAME;
    // Invitations are summed up only outside missions; one that arrives later is announced by
    // OnGuildInvited.
    if (isInOutpost) PostInvitationCounts();
    // Heroes who are active already are reported here, and those who join later through
    // OnHeroActivated.
    u32 cursor = 0;
    while (const ActiveHero * hero = CharCliHeroEnum(&cursor)) ReportHeroProblems(*hero);
}

// by ActiveHero::mode
static constexpr TextId TEXT_HERO_MODES[] = {TextId{56359}, TextId{56360}, TextId{56361}};

// Unused points and the excluded mercenary are reported on any map, missing skills and weapons
// only in a mission.
void CGmChatNotices::ReportHeroProblems(const ActiveHero & hero) {
    constexpr TextId TEXT_NO_SKILLS{56560}, TEXT_NO_WEAPON{56561};
    RemindOfUnusedPoints(hero);
    const bool isInMission = MissionCliGetMap() == MISSION_MAP_GAME;
    if (isInMission) {
        bool isActive;
        if (!HasSkills(hero.agent))
            PostHeroSpeech(
                GetHeroName(hero),
                TextEncode(TEXT_NO_SKILLS, {{TEXT_CODED1, GetActionKeyName(CONST_KEY_OPEN_SKILLS)}}));
        // A hero without an inventory is passed over, since there is nothing to look for a weapon
        // in. The call needs isActive as an output, but only its result matters here.
        if (hero.inventory && !ItemCliInventoryGetEquipped(hero.inventory, EQUIP_MAIN_HAND, &isActive))
            PostHeroSpeech(
                GetHeroName(hero),
                TextEncode(TEXT_NO_WEAPON, {{TEXT_CODED1, GetActionKeyName(CONST_KEY_OPEN_INVENTORY)}}));
    }
    WarnIfMercenaryExcluded(hero.heroId);
}

void CGmChatNotices::OnHeroActivated(const HeroActivated & activated) {
    if (VERIFY(activated.hero)) ReportHeroProblems(*activated.hero);
}

void CGmChatNotices::OnHeroModeChanged(const HeroModeChanged & modeChanged) {
    // Modes past the end of the table are ignored.
    if (modeChanged.aiMode < ArrayLength(TEXT_HERO_MODES))
        PostHeroSpeech(GetAgentName(modeChanged.agent), TextEncode(TEXT_HERO_MODES[modeChanged.aiMode]));
}

void CGmChatNotices::OnGuildInvited(const GuildInvited & invited) {
    constexpr TextId TEXT_INVITATIONS[GUILD_INVITE_KINDS] = {TextId{32919}, TextId{1844}, TextId{32920}};
    const GuildInvitation * invitation = invited.invitation;
    // The kind serves as an index below, so one without a text is dropped first.
    if (!invitation || invitation->kind >= ArrayLength(TEXT_INVITATIONS)) return;
    const bool isAllianceOffer = invitation->kind == GUILD_INVITE_ALLIANCE;
    const char16_t * const guildName = invitation->guildName;
    // An alliance offer comes from a guild, so the guild's name takes the inviter's place as the
    // first string.
    CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_INVITATIONS[invitation->kind],
                                              {{TEXT_STR1, isAllianceOffer ? guildName : invitation->inviter},
                                               {TEXT_STR2, guildName}}));
}

// Posts the number of invitations to the player and to the guild.
void CGmChatNotices::PostInvitationCounts() {
    // The order of these rows is the order of the messages: membership, alliance, guest.
    constexpr struct {
        GuildInviteKind kind;
        TextId text;  // %num1%
    } INVITATION_TEXTS[] = {{GUILD_INVITE_MEMBER, TextId{32923}},
                            {GUILD_INVITE_ALLIANCE, TextId{32921}},
                            {GUILD_INVITE_GUEST, TextId{32922}}};
    // One pass counts all kinds; the loop after it posts a line only for those that occur. Three
    // guest invitations alone give a single line with the number 3.
    u32 invitationCounts[GUILD_INVITE_KINDS] = {}, cursor = 0;
    while (const GuildInvitation * invitation = GuildCliNextInvitation(&cursor))
        ++invitationCounts[invitation->kind];
    for (const auto & row : INVITATION_TEXTS)
        if (const u32 count = invitationCounts[row.kind])
            CommPostCodedText(CHAT_NOTICE, TextEncode(row.text, {{TEXT_NUM1, count}}));
}

void CGmChatNotices::OnListingRequested(const ListingRequestedUs & request) {
    // %str1%: the listing's description, %str2%: its leader
    constexpr TextId TEXT_WANTS_TO_JOIN{57793}, TEXT_WANTS_TO_JOIN_NO_DESCRIPTION{57794};
    const PartyListing * listing = PartyCliGetSearchParty(request.listing);
    // If the listing can no longer be found, there is nothing to name, so no notice is posted.
    if (!listing) return;
    // An empty description would leave a hole in the sentence, so another text is used that does
    // without it. Both strings are passed either way.
    const TextId text = *listing->description ? TEXT_WANTS_TO_JOIN : TEXT_WANTS_TO_JOIN_NO_DESCRIPTION;
    CommPostCodedText(CHAT_NOTICE,
                      TextEncode(text, {{TEXT_STR1, listing->description}, {TEXT_STR2, listing->leader}}));
}

void CGmChatNotices::OnAccountFeatureChanged(const AccountFeatureChanged & changed) {
    constexpr TextId TEXT_UNLOCK_COUNT{1728};
    const UiUnlockType unlockType = UiAccountFeatureToUnlockType(changed.feature);
    // Features that belong to no unlock type count as 0 and pass without a notice, as do types
    // whose count is 0.
    const u32 unlockCount = unlockType < UI_UNLOCK_TYPES ? UiAccountFeatureGetCount(unlockType) : 0;
    if (unlockCount)
        CommPostCodedText(
            CHAT_NOTICE,
            TextEncode(TEXT_UNLOCK_COUNT, {{TEXT_NUM1, unlockCount},
                                           {TEXT_CODED1, TextEncode(UiAccountFeatureGetText(unlockType))}}));
}

void CGmChatNotices::OnPartyRefused(const PartyRefused & refused) {
    // A refusal may come without a text, and then nothing is posted.
    if (refused.text) CommPostCodedText(CHAT_ERROR, refused.text);
}

void CGmChatNotices::OnQuestAdded(const QuestAdded & added) {
    constexpr TextId TEXT_NEW_QUEST{1735};
    QuestInfo quest = {};
    // The tests run from left to right: quest data is fetched only for new quests, and the name is
    // looked at only once it has been filled in. The result is broadcast as a NotifyText instead
    // of being posted to the chat directly.
    if (added.isNew && CharCliQuestGetInfo(added.marker.quest, &quest) && TextCodedLen(quest.name))
        FrameBroadcast(NotifyText{TextEncode(TEXT_NEW_QUEST, {{TEXT_CODED1, quest.name}})});
}

// One body for all five skill events, which need only an agent and a skill. The line is joined
// from the agent's name, the verb and the skill's name.
template <class Event>
void CGmChatNotices::PostSkillEvent(const Event & event) {
    const auto getVerb = []() -> const char16_t * {
        // The verb is picked at compile time from the event's type. SkillActivating has no test of
        // its own and reaches the last return. The spaces on both sides are part of each verb,
        // because the pieces are joined without any.
        if constexpr (std::is_same_v<Event, SkillCanceled>) return u" canceled ";
        if constexpr (std::is_same_v<Event, SkillExecuted>) return u" executed ";
        if constexpr (std::is_same_v<Event, SkillUsed>) return u" used ";
        if constexpr (std::is_same_v<Event, SkillInterrupted>) return u" was interrupted while using ";
        return u" is warming up ";
    };
    const CodedChar * line =
        TextConcat(GetAgentName(event.agent), TextEncode(TEXT_PLAIN, {{TEXT_STR1, getVerb()}}));
    // Skill lines go out on the warning channel, apart from the notices above.
    CommPostCodedText(CHAT_WARNING, TextConcat(line, TextEncode(ConstSkillGet(event.skill).nameText)));
}

void GmChatNoticesProc(const FrameMsg & msg) { UiCtlInstanceProc<CGmChatNotices>(msg); }
void GmChatNoticesEchoSkills(FrameId chatNotices, bool isOn) {
    CtlCall(chatNotices, &CGmChatNotices::EchoSkills, isOn);
}
