#include "qv/party/pycli.h"
#include "base/os/system/exetime.h"
#include "base/rtl/str.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/comm/comm.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/pycli.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <map>
#include <vector>

namespace {

constexpr usize MOST_PARTIES = 256, MOST_MEMBERS = 256;

struct Party {
    std::vector<PartyPlayer> players;
    std::vector<PartyHenchman> henchmen;
    std::vector<PartyHero> heroes;
    std::vector<u32> teamAgents;
    u32 extra = 0;
};
struct Parties {
    static constexpr Topic TOPIC = TOPIC_PYCLI;

    std::map<u32, Party> parties;
    std::vector<u32> invites[PARTY_INVITES];
    u32 own = 0;
    u32 state = 0;  // PartyState
    PlayerId caller = {};
    bool hasAsked = false;  // to go somewhere: the server has not answered yet
    u32 askedMs = 0;
};

}  // namespace

static Parties & State() { return TopicState<Parties>(); }

static Party * Find(u32 party) {  // 0: the own one
    Parties & state = State();
    const auto found = state.parties.find(party ? party : state.own);
    return found == state.parties.end() ? nullptr : &found->second;
}
static u32 NameInEvents(u32 party) { return party == State().own ? 0 : party; }

template <class Member>
static u32 KeyOf(const Member & member) {
    if constexpr (std::is_same_v<Member, PartyPlayer>)
        return member.player;
    else if constexpr (std::is_same_v<Member, u32>)
        return member;
    else
        return member.agent;
}
template <class Member>
static Member * FindIn(std::vector<Member> & members, u32 key) {
    for (Member & member : members)
        if (KeyOf(member) == key) return &member;
    return nullptr;
}
template <class Member>
static u32 Count(std::vector<Member> Party::* members, u32 party) {
    const Party * const found = Find(party);
    return found ? static_cast<u32>((found->*members).size()) : 0;
}
template <class Member>
static const Member * Get(std::vector<Member> Party::* members, u32 party, u32 index) {
    const Party * const found = Find(party);
    return found && index < (found->*members).size() ? &(found->*members)[index] : nullptr;
}
template <class Member>
static bool Has(std::vector<Member> Party::* members, u32 party, u32 key, u32 * index) {
    Party * const found = Find(party);
    const Member * const member = found ? FindIn(found->*members, key) : nullptr;
    if (member && index) *index = static_cast<u32>(member - (found->*members).data());
    return member != nullptr;
}

// --- what the server tells ------------------------------------------------------------------------------

static bool IsId(u32 id) { return id && id < AGENT_IDS; }

static PlayerId Leader() {
    const PartyPlayer * const first = PartyCliGetPlayer(0, 0);
    return first ? first->player : PlayerId{};
}

static void OnBegin(const PartyAddedMsg & message) {
    auto & parties = State().parties;
    if (TOPIC_CHECK(message.party && TopicHasSpace(parties, message.party, MOST_PARTIES)))
        parties[message.party] = {};
}
static void OnEnd(const PartyRemovedMsg & message) {
    if (TOPIC_CHECK(message.party != State().own)) State().parties.erase(message.party);
}
static void OnOwn(const OwnPartyMsg & message) {
    Parties & state = State();
    if (!TOPIC_CHECK(state.parties.contains(message.party))) return;
    state.own = message.party;
    state.caller = {};
    FrameBroadcast(OwnPartyChanged{0, Leader()});
    FrameBroadcast(PartyLeaderChanged{});
    AvPartyRefreshAll();
}

static void OnPlayer(const PartyPlayerMsg & message) {
    Party * const party = Find(message.party);
    if (!TOPIC_CHECK(party && message.party && IsId(message.player))) return;
    const u32 name = NameInEvents(message.party);
    PartyPlayer * known = FindIn(party->players, message.player);
    if (!known) {
        if (!TOPIC_CHECK(party->players.size() < MOST_MEMBERS)) return;
        const PartyPlayer added = party->players.emplace_back(PartyPlayer{message.player, message.flags, 0});
        const bool leads = party->players.size() == 1;
        FrameBroadcast(PartyPlayerAdded{name, &added});
        if (leads && !name) FrameBroadcast(PartyLeaderChanged{});
        AvPartyRefresh(CharCliPlayerGetAgent(message.player));
        return;
    }
    const u32 changed = std::exchange(known->flags, message.flags) ^ message.flags;
    const PartyPlayer now = *known;
    if (changed & PARTY_PLAYER_PRESENT) {
        if (now.flags & PARTY_PLAYER_PRESENT)
            FrameBroadcast(PartyPlayerPresent{name, &now});
        else
            FrameBroadcast(PartyPlayerAbsent{name, &now});
    }
    if (changed & PARTY_PLAYER_READY) FrameBroadcast(PartyPlayerReady{name, &now});
}

// Whom the party has already is only brought up to date.
template <class Event, class Member>
static void Add(std::vector<Member> Party::* members, u32 party, const Member & member) {
    Party * const found = Find(party);
    if (!TOPIC_CHECK(found && party && IsId(KeyOf(member)))) return;
    if (Member * known = FindIn(found->*members, KeyOf(member))) {
        *known = member;
        return;
    }
    if (!TOPIC_CHECK((found->*members).size() < MOST_MEMBERS)) return;
    (found->*members).push_back(member);
    if constexpr (std::is_same_v<Member, u32>)
        FrameBroadcast(Event{NameInEvents(party), member});
    else
        FrameBroadcast(Event{NameInEvents(party), &member});
    AvPartyRefresh(KeyOf(member));
}
static void OnHenchman(const PartyHenchmanMsg & message) {
    if (!TOPIC_CHECK(message.profession < CHAR_PROFESSIONS)) return;
    PartyHenchman henchman = {message.agent, {}, message.profession, message.level};
    StrCopy(henchman.name, message.name, ArrayLength(henchman.name));
    Add<HenchmanAdded>(&Party::henchmen, message.party, henchman);
}
static void OnHero(const PartyHeroMsg & message) {
    if (TOPIC_CHECK(IsId(message.owner) && message.hero < HEROES))
        Add<PartyHeroAdded>(&Party::heroes, message.party,
                            PartyHero{message.agent, message.owner, message.hero, message.level});
}
static void OnTeamAgent(const PartyTeamAgentMsg & message) {
    Add<TeamAgentAdded>(&Party::teamAgents, message.party, message.agent);
}
static void OnExtra(const PartyExtraCountMsg & message) {
    Party * const party = Find(message.party);
    if (!TOPIC_CHECK(party && message.party)) return;
    party->extra = message.count;
    FrameBroadcast(PartyExtraCountChanged{NameInEvents(message.party)});
}

template <class Member, class Tell>
static void Remove(std::vector<Member> & members, u32 key, Tell tell) {
    Member * const known = FindIn(members, key);
    if (!known) return;
    const Member gone = *known;
    members.erase(members.begin() + (known - members.data()));
    tell(gone);
}
static PlayerId NextCaller() {  // whose call still stands
    const Party * const own = Find(0);
    for (const PartyPlayer & player : own ? own->players : std::vector<PartyPlayer>())
        if (player.called) return player.player;
    return {};
}
static void RemovePlayer(Party & party, PlayerId player, u32 name) {
    const PlayerId leader = Leader();
    Remove(party.players, player, [=](const PartyPlayer & gone) {
        if (State().caller == gone.player) State().caller = NextCaller();
        FrameBroadcast(PartyPlayerRemoved{name, gone.player});
        if (!name && leader != Leader()) FrameBroadcast(PartyLeaderChanged{});
        AvPartyRefresh(CharCliPlayerGetAgent(gone.player));
    });
}
static void OnGone(const PartyMemberRemovedMsg & message) {
    Party * const party = Find(message.party);
    if (!TOPIC_CHECK(party && message.party && message.member < PARTY_MEMBERS)) return;
    const u32 name = NameInEvents(message.party), which = message.which;
    switch (message.member) {
    case PARTY_MEMBER_PLAYER: RemovePlayer(*party, PlayerId{which}, name); break;
    case PARTY_MEMBER_HENCHMAN:
        Remove(party->henchmen, which,
               [=](const PartyHenchman & gone) { FrameBroadcast(HenchmanRemoved{name, gone.agent}); });
        break;
    case PARTY_MEMBER_HERO:
        Remove(party->heroes, which, [=](const PartyHero & gone) {
            FrameBroadcast(PartyHeroRemoved{name, gone.agent, gone.owner, gone.hero});
        });
        break;
    case PARTY_MEMBER_TEAM_AGENT:
        Remove(party->teamAgents, which, [=](u32 gone) { FrameBroadcast(TeamAgentRemoved{name, gone}); });
        break;
    case PARTY_MEMBER_HENCHMEN:
        party->henchmen.clear();
        FrameBroadcast(HenchmenCleared{name});
        break;
    }
    if (message.member != PARTY_MEMBER_PLAYER) AvPartyRefresh(which);
}

static void OnInvite(const PartyInviteMsg & message) {
    if (!TOPIC_CHECK(message.party && message.invite < PARTY_INVITES)) return;
    std::vector<u32> & invites = State().invites[message.invite];
    const auto known = std::find(invites.begin(), invites.end(), message.party);
    const bool isKnown = known != invites.end();
    if (isKnown != (message.isGone != 0)) return;
    if (message.isGone) {
        invites.erase(known);
        FrameBroadcast(PartyInviteRemoved{message.party, message.invite});
        return;
    }
    if (!TOPIC_CHECK(invites.size() < MOST_PARTIES && Find(message.party))) return;
    const PartyPlayer * const leader = PartyCliGetPlayer(message.party, 0);
    if (message.invite == PARTY_INVITE_IN && leader &&
        CommIsIgnored(CharCliPlayerGetCharName(leader->player)))
        return;
    invites.push_back(message.party);
    if (message.invite == PARTY_INVITE_IN)
        FrameBroadcast(PartyInvited{message.party});
    else
        FrameBroadcast(PartyInviteSent{message.party});
}

static void OnState(const PartyStateMsg & message) {
    const u32 now = message.state, changed = std::exchange(State().state, now) ^ now;
    const auto Is = [=](u32 bit) { return (now & bit) != 0; };
    State().hasAsked = false;
    if (changed & PARTY_MEMBERS_ARE_LOCKED) FrameBroadcast(PartyMembersLocked{Is(PARTY_MEMBERS_ARE_LOCKED)});
    if (changed & PARTY_IS_LOCKED) FrameBroadcast(PartyLocked{Is(PARTY_IS_LOCKED)});
    if (changed & PARTY_HAS_MODE) FrameBroadcast(PartyModeChanged{Is(PARTY_HAS_MODE)});
    if (changed & PARTY_HAS_REDIRECT) FrameBroadcast(RedirectChanged{});
    if (changed & now & PARTY_IS_OBSERVED) FrameBroadcast(ObservedPartiesReady{});
}

static void OnCalled(const PartyCalledTargetMsg & message) {
    Party * const own = Find(0);
    PartyPlayer * player = own ? FindIn(own->players, message.player) : nullptr;
    if (!TOPIC_CHECK(player && message.agent < AGENT_IDS)) return;
    player->called = message.agent;
    if (message.agent)
        State().caller = message.player;
    else if (State().caller == message.player)
        State().caller = NextCaller();
    FrameBroadcast(CalledTargetChanged{message.player, message.agent});
}

static void OnRefused(const PartyRefusedMsg & message) {
    State().hasAsked = false;
    if (TOPIC_CHECK(TopicIsValidText(message.text)))
        FrameBroadcast(PartyRefused{message.code, TopicCodedText(message.text)});
}
static void OnNotFormed(const PartyFormationRefusedMsg & message) {
    State().hasAsked = false;
    if (TOPIC_CHECK(TopicIsValidText(message.text)))
        FrameBroadcast(FormationRefused{message.code, message.reason, TopicCodedText(message.text)});
}

static void OnMissions(const PartyMissionsMsg & message) {
    const u32 foes = message.foes.count;
    if (!TOPIC_CHECK(message.missions.count && foes && message.foeNames.count == foes &&
                     message.foeDescriptions.count == foes &&
                     std::ranges::all_of(message.missions, [](u32 map) { return map < MISSIONS; })))
        return;
    MissionFoe offered[PartyMissionsMsg::MOST];
    for (u32 i = 0; i < foes; ++i)
        offered[i] = {message.foes.items[i], TextId{message.foeNames.items[i]},
                      TextId{message.foeDescriptions.items[i]}};
    const MissionChoice choice = {message.missions.count, message.missions.items, foes, offered};
    State().hasAsked = false;
    FrameBroadcast(MissionsOffered{&choice});
}

static void OnRedirectNotice(const PartyRedirectNoticeMsg & message) {
    if (TOPIC_CHECK(TopicIsValidText(message.text)))
        FrameBroadcast(RedirectNotice{TopicCodedText(message.text), message.hasStart != 0, message.seconds});
}
static void OnPartyWaiting(const PartyWaitingMsg & message) {
    FrameBroadcast(PartyWaitingChanged{message.isWaiting != 0});
}
static void OnMessage(const PartyTextMsg & message) {
    if (TOPIC_CHECK(TopicIsValidText(message.text) && *message.text))
        FrameBroadcast(PartyMessage{TopicCodedText(message.text)});
}

// --- what is known --------------------------------------------------------------------------------------

static bool Is(PartyState bit) { return (State().state & bit) != 0; }

u32 PartyCliGetPartyId() { return State().own; }
bool PartyCliIsLeader() { return Leader() && Leader() == MissionCliGetPlayerId(); }
bool PartyCliIsLocked() { return Is(PARTY_IS_LOCKED); }
bool PartyCliIsMembershipLocked() { return Is(PARTY_MEMBERS_ARE_LOCKED); }
bool PartyCliIsRedirectPending() { return Is(PARTY_HAS_REDIRECT); }
bool PartyCliGetModeFlag() { return Is(PARTY_HAS_MODE); }
bool PartyCliHasState() { return Is(PARTY_HAS_STATE); }
bool PartyCliIsObservedParty() { return Is(PARTY_IS_OBSERVED); }
PlayerId PartyCliGetCaller() { return State().caller; }
u32 PartyCliGetCalledTarget() {
    u32 index = 0;
    return State().caller && PartyCliFindPlayer(0, State().caller, &index)
               ? PartyCliGetPlayer(0, index)->called
               : 0;
}

u32 PartyCliGetPlayerCount(u32 party) { return Count(&Party::players, party); }
const PartyPlayer * PartyCliGetPlayer(u32 party, u32 index) { return Get(&Party::players, party, index); }
bool PartyCliGetPlayerFlag(u32 party, PlayerId player) {
    Party * const found = Find(party);
    const PartyPlayer * known = found ? FindIn(found->players, player) : nullptr;
    return known && known->flags & PARTY_PLAYER_READY;
}
u32 PartyCliGetHenchmanCount(u32 party) { return Count(&Party::henchmen, party); }
const PartyHenchman * PartyCliGetHenchman(u32 party, u32 index) {
    return Get(&Party::henchmen, party, index);
}
u32 PartyCliGetHeroCount(u32 party) { return Count(&Party::heroes, party); }
const PartyHero * PartyCliGetHero(u32 party, u32 index) { return Get(&Party::heroes, party, index); }
u32 PartyCliGetTeamAgentCount(u32 party) { return Count(&Party::teamAgents, party); }
u32 PartyCliGetTeamAgent(u32 party, u32 index) {
    const u32 * const agent = Get(&Party::teamAgents, party, index);
    return agent ? *agent : 0;
}
u32 PartyCliGetExtraCount(u32 party) {
    const Party * const found = Find(party);
    return found ? found->extra : 0;
}
bool PartyCliFindPlayer(u32 party, PlayerId player, u32 * index) {
    return Has(&Party::players, party, player, index);
}
bool PartyCliFindHenchman(u32 party, u32 agent, u32 * index) {
    return Has(&Party::henchmen, party, agent, index);
}
bool PartyCliFindHero(u32 party, u32 agent, u32 * index) { return Has(&Party::heroes, party, agent, index); }

// As its window lists them: each player with his heroes behind him, then the henchmen.
static std::vector<PartySlot> Slots(u32 party) {
    std::vector<PartySlot> slots;
    const Party * const found = Find(party);
    if (!found) return slots;
    for (const PartyPlayer & player : found->players) {
        slots.push_back({true, player.player});
        for (const PartyHero & hero : found->heroes)
            if (hero.owner == player.player) slots.push_back({false, hero.agent});
    }
    for (const PartyHenchman & henchman : found->henchmen) slots.push_back({false, henchman.agent});
    return slots;
}
bool PartyCliGetSlot(u32 party, u32 index, PartySlot * slot) {
    const std::vector<PartySlot> slots = Slots(party);
    if (index >= slots.size()) return false;
    *slot = slots[index];
    return true;
}
static bool FindSlot(bool isPlayer, u32 id, u32 * slot) {
    const std::vector<PartySlot> slots = Slots(0);
    for (u32 i = 0; i < slots.size(); ++i) {
        if (slots[i].isPlayer != isPlayer || slots[i].id != id) continue;
        if (slot) *slot = i;
        return true;
    }
    return false;
}
bool PartyCliFindSlotOfAgent(u32 agent, u32 * slot) { return FindSlot(false, agent, slot); }
bool PartyCliFindSlotOfPlayer(PlayerId player, u32 * slot) { return FindSlot(true, player, slot); }

static const u32 * Invites(PartyInvite invite, u32 * count) {
    const std::vector<u32> & invites = State().invites[invite];
    *count = static_cast<u32>(invites.size());
    return invites.data();
}
const u32 * PartyCliGetInvitesIn(u32 * count) { return Invites(PARTY_INVITE_IN, count); }
const u32 * PartyCliGetInvitesOut(u32 * count) { return Invites(PARTY_INVITE_OUT, count); }
bool PartyCliIsPlayerInvited(PlayerId player) {
    return std::ranges::any_of(State().invites[PARTY_INVITE_OUT],
                               [=](u32 party) { return PartyCliFindPlayer(party, player, nullptr); });
}

// --- requests -------------------------------------------------------------------------------------------

template <class Record>
static bool SendAsLeader(const Record & record) {
    return PartyCliIsLeader() && TopicSend(record);
}
// One way out at a time. A server that has forgotten it keeps nobody here.
static bool IsUnderWay() {
    return State().hasAsked && ExeTimeDiff(ExeTimeGetMs(), State().askedMs) < PARTY_TIMEOUT_MS;
}
template <class Record>
static bool SendToGo(const Record & record, ChatChannel refusal = CHAT_ERROR) {
    constexpr TextId TEXT_UNDER_WAY{26900};
    if (IsUnderWay()) {
        CommPostCodedText(refusal, TextEncode(TEXT_UNDER_WAY));
        FrameBroadcast(PartyRefused{0, nullptr});
        return false;
    }
    State().hasAsked = SendAsLeader(record);
    State().askedMs = ExeTimeGetMs();
    return State().hasAsked;
}

bool PartyCliLock() { return SendAsLeader(PartyLock{}); }
bool PartyCliUnlock() { return SendAsLeader(PartyUnlock{}); }
bool PartyCliRequestParty() { return SendAsLeader(PartyRequestParty{}); }
bool PartyCliSetMode(bool isOn) { return SendAsLeader(PartySetMode{.isOn = isOn}); }
bool PartyCliAcceptInvite(u32 party) { return SendAsLeader(PartyAcceptInvite{.party = party}); }
bool PartyCliCancelInvite(u32 party) { return SendAsLeader(PartyCancelInvite{.party = party}); }
bool PartyCliDeclineInvite(u32 party) { return SendAsLeader(PartyDeclineInvite{.party = party}); }
bool PartyCliInviteAgent(u32 agent) { return SendAsLeader(PartyInviteAgent{.agent = agent}); }
bool PartyCliInvitePlayer(PlayerId player) { return SendAsLeader(PartyInvitePlayer{.player = player}); }
bool PartyCliInviteByName(const char16_t * name) {
    PartyInviteByName ask = {};
    StrCopy(ask.name, name, ArrayLength(ask.name));
    return SendAsLeader(ask);
}
bool PartyCliLeave() {
    const bool hasOthers = PartyCliGetPlayerCount() + PartyCliGetHenchmanCount() + PartyCliGetHeroCount() > 1;
    return hasOthers && TopicSend(PartyLeave{});
}
bool PartyCliSendStateRequest() { return SendToGo(PartyBeginState{}, CHAT_NOTICE); }
bool PartyCliEnterMap(bool asksFirst) { return SendToGo(PartyEnterMap{.asksFirst = asksFirst}); }
bool PartyCliEnterMission(u32 mission, u32 foe) {
    return VERIFY(mission < MISSIONS) && SendToGo(PartyEnterMission{.mission = mission, .foe = foe});
}
bool PartyCliFollowRedirect() {
    if (!PartyCliIsRedirectPending() || PartyCliHasState() || IsUnderWay()) return false;
    return SendToGo(PartyFollowRedirect{});
}
bool PartyCliKickHenchman(u32 agent) { return SendAsLeader(PartyKickHenchman{.agent = agent}); }
bool PartyCliKickPlayer(PlayerId player) { return SendAsLeader(PartyKickPlayer{.player = player}); }
bool PartyCliSetReady(bool isReady) { return TopicSend(PartySetReady{.isReady = isReady}); }

bool PartyTravelToMap(u32 map, i32 territory, u32 data, u32 value, u32 flags) {
    return TopicSend(PartyTravelRequest{
        .map = map, .territory = static_cast<u32>(territory), .data = data, .value = value, .flags = flags});
}
bool PartyTravelByKey(const NetKey & key, u32 flags) {
    return TopicSend(PartyTravelByKeyRequest{.key = key, .flags = flags});
}
bool PartyTravelBack(u32 flags) { return TopicSend(PartyTravelBackRequest{.flags = flags}); }

static constexpr MsgDef SENT[] = {
    MsgSent<PartyLock>(),
    MsgSent<PartyUnlock>(),
    MsgSent<PartyRequestParty>(),
    MsgSent<PartySetMode>(),
    MsgSent<PartyAcceptInvite>(),
    MsgSent<PartyCancelInvite>(),
    MsgSent<PartyDeclineInvite>(),
    MsgSent<PartyInviteAgent>(),
    MsgSent<PartyInvitePlayer>(),
    MsgSent<PartyInviteByName>(),
    MsgSent<PartyLeave>(),
    MsgSent<PartyBeginState>(),
    MsgSent<PartyEnterMap>(),
    MsgSent<PartyEnterMission>(),
    MsgSent<PartyFollowRedirect>(),
    MsgSent<PartyKickHenchman>(),
    MsgSent<PartyKickPlayer>(),
    MsgSent<PartySetReady>(),
    MsgSent<PartyTravelRequest>(),
    MsgSent<PartyTravelByKeyRequest>(),
    MsgSent<PartyTravelBackRequest>(),
};
static constexpr MsgDef RECEIVED[] = {
    MsgReceived<OnBegin>(),          MsgReceived<OnEnd>(),          MsgReceived<OnOwn>(),
    MsgReceived<OnPlayer>(),         MsgReceived<OnHenchman>(),     MsgReceived<OnHero>(),
    MsgReceived<OnTeamAgent>(),      MsgReceived<OnExtra>(),        MsgReceived<OnGone>(),
    MsgReceived<OnInvite>(),         MsgReceived<OnState>(),        MsgReceived<OnCalled>(),
    MsgReceived<OnRefused>(),        MsgReceived<OnNotFormed>(),    MsgReceived<OnMissions>(),
    MsgReceived<OnRedirectNotice>(), MsgReceived<OnPartyWaiting>(), MsgReceived<OnMessage>(),
};
const TopicMessages PYCLI_MESSAGES = {SENT, RECEIVED};
