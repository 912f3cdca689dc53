// What the player reads in the chat of what goes on: what his heroes lack, who invites him, what the account has unlocked.
// A frame without a picture listens for it.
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

static constexpr TextId TEXT_SAYS{1643};  // who, and what

static const CodedChar * NameOf(u32 agent) {
    const CodedChar * name = AvValidate(agent) ? CharCliAgentGetName(agent) : nullptr;
    return name ? name : TextEncode(TEXT_UNKNOWN);
}

static void PostAs(const CodedChar * name, const CodedChar * text) {  // a hero's advice
    CommPostCodedText(CHAT_TEAM, TextEncode(TEXT_SAYS, {{TEXT_CODED1, name}, {TEXT_CODED2, text}}));
}

static const CodedChar * KeyName(u32 action) {
    const u32 key = GmGetActionKey(action);
    return ConstKeyGetName(key < OS_KEYS ? key : action);
}

static const CodedChar * HeroName(const ActiveHero & hero) {
    const HeroData * data = CharCliHeroDataGet(hero.hero);
    return data && data->hasName ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, data->name}}) : NameOf(hero.agent);
}

static bool HasSkills(u32 agent) {
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        u32 skill = 0, copy = 0;
        CharCliSkillGetHotKey(agent, slot, &skill, &copy);
        if (skill) return true;
    }
    return false;
}

static void RemindOfPoints(const ActiveHero & hero) {
    constexpr TextId TEXT_POINTS{56362};
    constexpr u32 MANY = 10;
    const u32 points = CharCliAttribGetPointsAvail(hero.agent);
    if (points >= MANY && points > CharCliAttribGetTotal(hero.agent) / 2)
        PostAs(HeroName(hero),
               TextEncode(TEXT_POINTS, {{TEXT_NUM1, points}, {TEXT_CODED1, KeyName(CONST_KEY_OPEN_SKILLS)}}));
}

static void WarnOfMercenary(u32 hero) {
    constexpr u32 MERCENARY = 16;
    constexpr TextId TEXT_CANNOT{82876}, TEXT_HE{82779};
    if (hero == MERCENARY && MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP)
        CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_CANNOT, {{TEXT_CODED1, TextEncode(TEXT_HE)}}));
}

template <class... Events>
static void Subscribe(FrameId frame, bool listens) {
    ((listens ? FrameSubscribe<Events>(frame) : FrameUnsubscribe<Events>(frame)), ...);
}

namespace {

class CGmNews final : public UiCtlInstance {
public:
    void EchoSkills(bool isOn) {
        Subscribe<SkillCanceled, SkillExecuted, SkillUsed, SkillInterrupted, SkillActivating>(Id(), isOn);
    }

private:
    void OnCreate(FrameParam) override;

    void TellOfHero(const ActiveHero & hero);
    void OnHeroActivated(const HeroActivated & activated);
    void OnHeroMode(const HeroModeChanged & mode);
    void TellOfInvitations();
    void OnGuildInvited(const GuildInvited & invited);
    void OnListingAsked(const ListingRequestedUs & asked);
    void OnPartyRefused(const PartyRefused & refused);
    void OnFeature(const AccountFeatureChanged & changed);
    void OnQuest(const QuestAdded & added);
    void OnNoticeWanted() { FrameBroadcast(AccountNoticeSet{1}); }

    template <class M>
    void OnSkill(const M & event);
};

}  // namespace

void CGmNews::OnCreate(FrameParam) {
    Listen<HeroActivated>(&CGmNews::OnHeroActivated);
    Listen<HeroModeChanged>(&CGmNews::OnHeroMode);
    Listen<GuildInvited>(&CGmNews::OnGuildInvited);
    Listen<ListingRequestedUs>(&CGmNews::OnListingAsked);
    Listen<PartyRefused>(&CGmNews::OnPartyRefused);
    Listen<AccountFeatureChanged>(&CGmNews::OnFeature);
    Listen<QuestAdded>(&CGmNews::OnQuest);
    Listen<NoticeRequested>(&CGmNews::OnNoticeWanted);

    Handle<SkillCanceled>(&CGmNews::OnSkill<SkillCanceled>);
    Handle<SkillExecuted>(&CGmNews::OnSkill<SkillExecuted>);
    Handle<SkillUsed>(&CGmNews::OnSkill<SkillUsed>);
    Handle<SkillInterrupted>(&CGmNews::OnSkill<SkillInterrupted>);
    Handle<SkillActivating>(&CGmNews::OnSkill<SkillActivating>);

    if (MissionCliGetMap() != MISSION_MAP_GAME) TellOfInvitations();
    u32 cursor = 0;
    while (const ActiveHero * hero = CharCliHeroEnum(&cursor)) TellOfHero(*hero);
}

static constexpr TextId TEXT_MODES[] = {TextId{56359}, TextId{56360}, TextId{56361}};  // by ActiveHero's mode

void CGmNews::TellOfHero(const ActiveHero & hero) {
    constexpr TextId TEXT_NO_SKILLS{56560}, TEXT_NO_WEAPON{56561};
    RemindOfPoints(hero);
    if (MissionCliGetMap() == MISSION_MAP_GAME) {
        bool isShown;
        if (!HasSkills(hero.agent))
            PostAs(HeroName(hero),
                   TextEncode(TEXT_NO_SKILLS, {{TEXT_CODED1, KeyName(CONST_KEY_OPEN_SKILLS)}}));
        if (hero.inventory && !ItemCliInventoryGetEquipped(hero.inventory, 0, &isShown))
            PostAs(HeroName(hero),
                   TextEncode(TEXT_NO_WEAPON, {{TEXT_CODED1, KeyName(CONST_KEY_OPEN_INVENTORY)}}));
    }
    WarnOfMercenary(hero.hero);
}

void CGmNews::OnHeroActivated(const HeroActivated & activated) {
    if (VERIFY(activated.hero)) TellOfHero(*activated.hero);
}

void CGmNews::OnHeroMode(const HeroModeChanged & mode) {
    if (mode.mode < ArrayLength(TEXT_MODES)) PostAs(NameOf(mode.agent), TextEncode(TEXT_MODES[mode.mode]));
}

void CGmNews::OnGuildInvited(const GuildInvited & invited) {
    constexpr TextId TEXTS[] = {TextId{32919}, TextId{1844}, TextId{32920}};
    const GuildInvitation * invitation = invited.invitation;
    if (!invitation || invitation->kind >= ArrayLength(TEXTS)) return;
    const bool isToPlayer = invitation->kind == 0;
    const char16_t * const guild = invitation->guildName;
    CommPostCodedText(
        CHAT_NOTICE, TextEncode(TEXTS[invitation->kind],
                                {{TEXT_STR1, isToPlayer ? guild : invitation->inviter}, {TEXT_STR2, guild}}));
}

// Who comes to a town reads how many invitations there are, to him and to his guild.
void CGmNews::TellOfInvitations() {
    constexpr struct {
        GuildInviteKind kind;
        TextId text;  // %num1%
    } ROWS[] = {{GUILD_INVITE_MEMBER, TextId{32923}},
                {GUILD_INVITE_ALLIANCE, TextId{32921}},
                {GUILD_INVITE_GUEST, TextId{32922}}};
    u32 counts[GUILD_INVITE_KINDS] = {}, cursor = 0;
    while (const GuildInvitation * invitation = GuildCliNextInvitation(&cursor)) ++counts[invitation->kind];
    for (const auto & row : ROWS)
        if (const u32 count = counts[row.kind])
            CommPostCodedText(CHAT_NOTICE, TextEncode(row.text, {{TEXT_NUM1, count}}));
}

void CGmNews::OnListingAsked(const ListingRequestedUs & asked) {
    // %str1%: quoted, since a player wrote it; %str2% who leads them
    constexpr TextId TEXT_WANTS_TO_JOIN{57793}, TEXT_WANTS_TO_JOIN_SILENTLY{57794};
    const PartyListing * listing = PartyCliGetSearchParty(asked.listing);
    if (!listing) return;
    const TextId text = *listing->description ? TEXT_WANTS_TO_JOIN : TEXT_WANTS_TO_JOIN_SILENTLY;
    CommPostCodedText(CHAT_NOTICE,
                      TextEncode(text, {{TEXT_STR1, listing->description}, {TEXT_STR2, listing->leader}}));
}

void CGmNews::OnFeature(const AccountFeatureChanged & changed) {
    constexpr TextId TEXT_YOU_HAVE{1728};
    const UiUnlockType type = UiAccountFeatureToUnlockType(changed.feature);
    const u32 count = type < UI_UNLOCK_TYPES ? UiAccountFeatureGetCount(type) : 0;
    if (count)
        CommPostCodedText(
            CHAT_NOTICE,
            TextEncode(TEXT_YOU_HAVE,
                       {{TEXT_NUM1, count}, {TEXT_CODED1, TextEncode(UiAccountFeatureGetText(type))}}));
}

void CGmNews::OnPartyRefused(const PartyRefused & refused) {
    if (refused.text) CommPostCodedText(CHAT_ERROR, refused.text);
}

void CGmNews::OnQuest(const QuestAdded & added) {
    constexpr TextId TEXT_NEW_QUEST{1735};
    QuestInfo quest = {};
    if (added.isNew && CharCliQuestGetInfo(added.marker.quest, &quest) && TextCodedLen(quest.name))
        FrameBroadcast(NotifyText{TextEncode(TEXT_NEW_QUEST, {{TEXT_CODED1, quest.name}})});
}

template <class M>
void CGmNews::OnSkill(const M & event) {
    const auto What = []() -> const char16_t * {
        if constexpr (std::is_same_v<M, SkillCanceled>) return u" canceled ";
        if constexpr (std::is_same_v<M, SkillExecuted>) return u" executed ";
        if constexpr (std::is_same_v<M, SkillUsed>) return u" used ";
        if constexpr (std::is_same_v<M, SkillInterrupted>) return u" was interrupted while using ";
        return u" is warming up ";
    };
    const CodedChar * line = TextConcat(NameOf(event.agent), TextEncode(TEXT_PLAIN, {{TEXT_STR1, What()}}));
    CommPostCodedText(CHAT_WARNING, TextConcat(line, TextEncode(ConstSkillGet(event.skill).nameText)));
}

void GmNewsProc(const FrameMsg & msg) { UiCtlInstanceProc<CGmNews>(msg); }
void GmNewsEchoSkills(FrameId news, bool isOn) { CtlCall(news, &CGmNews::EchoSkills, isOn); }
