/*
 * Mirrors the server's view of the parties on the client, answers questions about it, and sends
 * the player's requests. Handlers check each incoming message, change the shared Parties state and
 * then broadcast an event, so listeners that query from an event see the new state. Requests don't
 * change the party data themselves: the change comes back later as a message. A party must be
 * added before it can become the player's own, get members or appear in an invitation. Travel
 * requests also share a pending flag that holds back a second one until the server answers or the
 * time runs out.
 */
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

// MAX_MEMBERS limits each member list of a party separately. MAX_PARTIES also limits the
// invitations in each direction.
constexpr usize MAX_PARTIES = 256, MAX_MEMBERS = 256;

// The lists keep the order of arrival. For players this matters, because the first one is the
// leader. Heroes of all players share one list and are tied to their player by the owner's id.
struct Party {
    std::vector<PartyPlayer> players;
    std::vector<PartyHenchman> henchmen;
    std::vector<PartyHero> heroes;
    std::vector<u32> teamAgents;
    u32 extraCount = 0;
};
struct Parties {
    static constexpr Topic TOPIC = TOPIC_PYCLI;

    // By the server's party id. 0 is never a key, because OnPartyAdded refuses it.
    std::map<u32, Party> parties;
    // Party ids, one list for each direction. Removing a party doesn't touch them, so an id here
    // may have no entry in parties.
    std::vector<u32> invites[PARTY_INVITES];
    // 0 until the server names a party. FindParty then looks for key 0, finds nothing and returns
    // null.
    u32 ownPartyId = 0;
    u32 stateFlags = 0;  // PartyState
    // The player whose called target counts for the party, or 0. The target itself is in that
    // player's PartyPlayer.
    PlayerId caller = {};
    bool isAwaitingReply = false;  // a travel request was sent
    // When the last travel request was made. It has a meaning only while isAwaitingReply is set.
    u32 requestMs = 0;
};

}  // namespace

static Parties & State() { return TopicState<Parties>(); }

// Returns null for an unknown party. The pointer stays good while other parties come and go, since
// map entries don't move, but not after its own party is erased.
static Party * FindParty(u32 partyId) {
    Parties & state = State();
    const auto found = state.parties.find(partyId ? partyId : state.ownPartyId);  // 0: OWN_PARTY
    return found == state.parties.end() ? nullptr : &found->second;
}
// The reverse of the lookup in FindParty: if party 5 is the player's own, events about it carry 0,
// while party 6 stays 6.
static u32 ToEventPartyId(u32 partyId) { return partyId == State().ownPartyId ? OWN_PARTY : partyId; }

template <class Member>
static u32 GetMemberId(const Member & member) {
    // Players are known by their player id, the other kinds by their agent id. A team agent is
    // stored as the bare id.
    if constexpr (std::is_same_v<Member, PartyPlayer>)
        return member.player;
    else if constexpr (std::is_same_v<Member, u32>)
        return member;
    else
        return member.agent;
}
// The result points into the vector, so it must not be used after a member is added or removed.
template <class Member>
static Member * FindMember(std::vector<Member> & members, u32 memberId) {
    for (Member & member : members)
        if (GetMemberId(member) == memberId) return &member;
    return nullptr;
}
// The pointer to member selects the list, so one function serves all kinds. An unknown party
// counts as empty.
template <class Member>
static u32 CountMembers(std::vector<Member> Party::* members, u32 partyId) {
    const Party * const party = FindParty(partyId);
    return party ? static_cast<u32>((party->*members).size()) : 0;
}
template <class Member>
static const Member * GetMember(std::vector<Member> Party::* members, u32 partyId, u32 index) {
    const Party * const party = FindParty(partyId);
    // An index past the end gives null, which lets callers loop until there are no more members.
    return party && index < (party->*members).size() ? &(party->*members)[index] : nullptr;
}
template <class Member>
static bool FindMemberIndex(std::vector<Member> Party::* members, u32 partyId, u32 memberId, u32 * index) {
    Party * const party = FindParty(partyId);
    const Member * const member = party ? FindMember(party->*members, memberId) : nullptr;
    // The distance from the start of the vector is the index. When the member isn't found, *index
    // keeps its old value.
    if (member && index) *index = static_cast<u32>(member - (party->*members).data());
    return member != nullptr;
}

// --- messages -----------------------------------------------------------------------------------------------

static bool IsAgentId(u32 id) { return id && id < AGENT_IDS; }

// Returns an empty id if there is no own party or its players haven't arrived yet.
static PlayerId GetLeader() {
    const PartyPlayer * const first = PartyCliGetPlayer(OWN_PARTY, 0);
    return first ? first->player : PlayerId{};
}

static void OnPartyAdded(const PartyAddedMsg & message) {
    auto & parties = State().parties;
    if (TOPIC_CHECK(message.party && TopicHasSpace(parties, message.party, MAX_PARTIES)))
        parties[message.party] = {};
}
static void OnPartyRemoved(const PartyRemovedMsg & message) {
    // The own party can't be removed while ownPartyId names it: the server has to name another one
    // first. Erasing an unknown id does nothing.
    if (TOPIC_CHECK(message.party != State().ownPartyId)) State().parties.erase(message.party);
}
static void OnOwnParty(const OwnPartyMsg & message) {
    Parties & state = State();
    if (!TOPIC_CHECK(state.parties.contains(message.party))) return;
    // Must be set before the broadcasts, because GetLeader finds the party through it.
    state.ownPartyId = message.party;
    // A call belongs to the party it was made in, so it doesn't carry over to the new one.
    state.caller = {};
    FrameBroadcast(OwnPartyChanged{OWN_PARTY, GetLeader()});
    FrameBroadcast(PartyLeaderChanged{});
    AvPartyRefreshAll();
}

static void OnPlayer(const PartyPlayerMsg & message) {
    Party * const party = FindParty(message.party);
    // FindParty would take 0 for the player's own party, so a message with party 0 has to be
    // refused explicitly. The same test is in the other handlers that change a party.
    if (!TOPIC_CHECK(party && message.party && IsAgentId(message.player))) return;
    const u32 eventPartyId = ToEventPartyId(message.party);
    PartyPlayer * player = FindMember(party->players, message.player);
    if (!player) {
        if (!TOPIC_CHECK(party->players.size() < MAX_MEMBERS)) return;
        // A copy, not a reference, so the pointer in the event stays good even if the vector
        // changes during the broadcast.
        const PartyPlayer newPlayer = party->players.emplace_back(
            PartyPlayer{.player = message.player, .flags = message.flags, .calledTarget = 0});
        // Tested after the insertion: a size of 1 means that the party was empty and this player
        // now leads it.
        const bool isLeader = party->players.size() == 1;
        FrameBroadcast(PartyPlayerAdded{eventPartyId, &newPlayer});
        if (isLeader && !eventPartyId) FrameBroadcast(PartyLeaderChanged{});  // 0: OWN_PARTY
        AvPartyRefresh(CharCliPlayerGetAgent(message.player));
        return;
    }
    // Stores the new flags and keeps the bits that differ. Going from 0x1 to 0x3 gives 0x2, so
    // only the ready event is sent; equal flags give 0 and no event. The called target isn't
    // touched.
    const u32 changedFlags = std::exchange(player->flags, message.flags) ^ message.flags;
    const PartyPlayer updatedPlayer = *player;
    if (changedFlags & PARTY_PLAYER_PRESENT) {
        if (updatedPlayer.flags & PARTY_PLAYER_PRESENT)
            FrameBroadcast(PartyPlayerPresent{eventPartyId, &updatedPlayer});
        else
            FrameBroadcast(PartyPlayerAbsent{eventPartyId, &updatedPlayer});
    }
    if (changedFlags & PARTY_PLAYER_READY) FrameBroadcast(PartyPlayerReady{eventPartyId, &updatedPlayer});
}

// Updates the member if the party already has it.
template <class Event, class Member>
static void AddMember(std::vector<Member> Party::* members, u32 partyId, const Member & member) {
    Party * const party = FindParty(partyId);
    if (!TOPIC_CHECK(party && partyId && IsAgentId(GetMemberId(member)))) return;
    // An update replaces the record without an event or a refresh. It comes before the size check,
    // so it also works when the list is full.
    if (Member * existingMember = FindMember(party->*members, GetMemberId(member))) {
        *existingMember = member;
        return;
    }
    if (!TOPIC_CHECK((party->*members).size() < MAX_MEMBERS)) return;
    (party->*members).push_back(member);
    // A team agent's event carries the id itself. The others point to the record of the calling
    // handler, which is gone once that handler returns, so listeners must copy what they want to
    // keep.
    if constexpr (std::is_same_v<Member, u32>)
        FrameBroadcast(Event{ToEventPartyId(partyId), member});
    else
        FrameBroadcast(Event{ToEventPartyId(partyId), &member});
    AvPartyRefresh(GetMemberId(member));
}
static void OnHenchman(const PartyHenchmanMsg & message) {
    if (!TOPIC_CHECK(message.profession < CHAR_PROFESSIONS)) return;
    PartyHenchman henchman = {
        .agent = message.agent, .name = {}, .profession = message.profession, .level = message.level};
    StrCopy(henchman.name, message.name, ArrayLength(henchman.name));
    AddMember<HenchmanAdded>(&Party::henchmen, message.party, henchman);
}
static void OnHero(const PartyHeroMsg & message) {
    // The owner doesn't have to be in the party yet. Until then the hero is stored and counted,
    // but ListSlots gives it no slot.
    if (TOPIC_CHECK(IsAgentId(message.owner) && message.hero < HEROES))
        AddMember<PartyHeroAdded>(&Party::heroes, message.party,
                                  PartyHero{message.agent, message.owner, message.hero, message.level});
}
static void OnTeamAgent(const PartyTeamAgentMsg & message) {
    AddMember<TeamAgentAdded>(&Party::teamAgents, message.party, message.agent);
}
static void OnExtraCount(const PartyExtraCountMsg & message) {
    Party * const party = FindParty(message.party);
    if (!TOPIC_CHECK(party && message.party)) return;
    party->extraCount = message.count;
    FrameBroadcast(PartyExtraCountChanged{ToEventPartyId(message.party)});
}

template <class Member, class Notify>
static void RemoveMember(std::vector<Member> & members, u32 memberId, Notify notify) {
    // An unknown id is ignored without an event, so a repeated removal does no harm.
    Member * const member = FindMember(members, memberId);
    if (!member) return;
    // Copied first, because after the erase the pointer refers to the next member or to the end of
    // the list.
    const Member removedMember = *member;
    // Erasing keeps the order of the rest, so when the leader goes, the second player moves up to
    // lead.
    members.erase(members.begin() + (member - members.data()));
    notify(removedMember);
}
// Takes the first in list order, not the one who called most recently, as the times of the calls
// aren't kept.
static PlayerId FindNextCaller() {  // the first player with a called target
    const Party * const ownParty = FindParty(OWN_PARTY);
    for (const PartyPlayer & player : ownParty ? ownParty->players : std::vector<PartyPlayer>())
        if (player.calledTarget) return player.player;
    return {};
}
static void RemovePlayer(Party & party, PlayerId player, u32 eventPartyId) {
    // Read before the removal, to compare with the leader afterwards. With players 7, 9 and 12,
    // removing 7 makes 9 the leader and sends PartyLeaderChanged; removing 9 leaves 7 in the lead
    // and doesn't.
    const PlayerId previousLeader = GetLeader();
    RemoveMember(party.players, player, [=](const PartyPlayer & removed) {
        // The player is already out of the list here, so the search can't choose them again.
        if (State().caller == removed.player) State().caller = FindNextCaller();
        FrameBroadcast(PartyPlayerRemoved{eventPartyId, removed.player});
        // Party 0 is the player's own.
        if (!eventPartyId && previousLeader != GetLeader()) FrameBroadcast(PartyLeaderChanged{});
        AvPartyRefresh(CharCliPlayerGetAgent(removed.player));
    });
}
static void OnMemberRemoved(const PartyMemberRemovedMsg & message) {
    Party * const party = FindParty(message.party);
    if (!TOPIC_CHECK(party && message.party && message.memberKind < PARTY_MEMBERS)) return;
    const u32 eventPartyId = ToEventPartyId(message.party), memberId = message.memberId;
    switch (message.memberKind) {
    case PARTY_MEMBER_PLAYER: RemovePlayer(*party, PlayerId{memberId}, eventPartyId); break;
    case PARTY_MEMBER_HENCHMAN:
        RemoveMember(party->henchmen, memberId, [=](const PartyHenchman & removed) {
            FrameBroadcast(HenchmanRemoved{eventPartyId, removed.agent});
        });
        break;
    case PARTY_MEMBER_HERO:
        RemoveMember(party->heroes, memberId, [=](const PartyHero & removed) {
            FrameBroadcast(PartyHeroRemoved{eventPartyId, removed.agent, removed.owner, removed.heroId});
        });
        break;
    case PARTY_MEMBER_TEAM_AGENT:
        RemoveMember(party->teamAgents, memberId,
                     [=](u32 removed) { FrameBroadcast(TeamAgentRemoved{eventPartyId, removed}); });
        break;
    // Empties the whole list with a single event, instead of a HenchmanRemoved for each.
    case PARTY_MEMBER_HENCHMEN:
        party->henchmen.clear();
        FrameBroadcast(HenchmenCleared{eventPartyId});
        break;
    }
    // A player's memberId is not an agent id, so RemovePlayer looks up the agent and refreshes it
    // itself.
    if (message.memberKind != PARTY_MEMBER_PLAYER) AvPartyRefresh(memberId);
}

static void OnInvite(const PartyInviteMsg & message) {
    if (!TOPIC_CHECK(message.party && message.direction < PARTY_INVITES)) return;
    std::vector<u32> & invites = State().invites[message.direction];
    const auto existingInvite = std::find(invites.begin(), invites.end(), message.party);
    const bool isInvited = existingInvite != invites.end();
    // Adding needs an invitation that isn't listed yet, removing needs one that is. A repeated
    // invitation, or the removal of an unlisted one, ends here without an event. Past this line
    // existingInvite is valid if isRemoved is set.
    if (isInvited != (message.isRemoved != 0)) return;
    if (message.isRemoved) {
        invites.erase(existingInvite);
        FrameBroadcast(PartyInviteRemoved{message.party, message.direction});
        return;
    }
    if (!TOPIC_CHECK(invites.size() < MAX_PARTIES && FindParty(message.party))) return;
    constexpr u32 LEADER_INDEX = 0;
    const PartyPlayer * const leader = PartyCliGetPlayer(message.party, LEADER_INDEX);
    // An invitation from an ignored leader is dropped and not stored, so its later removal is
    // dropped above as well. If the party has no players yet, there is no name to test and the
    // invitation is accepted.
    if (message.direction == PARTY_INVITE_IN && leader &&
        CommIsIgnored(CharCliPlayerGetCharName(leader->player)))
        return;
    invites.push_back(message.party);
    if (message.direction == PARTY_INVITE_IN)
        FrameBroadcast(PartyInvited{message.party});
    else
        FrameBroadcast(PartyInviteSent{message.party});
}

static void OnState(const PartyStateMsg & message) {
    // The message holds the full set of flags, not a change. The new set is stored before the
    // broadcasts, and the XOR leaves the bits that differ.
    const u32 newFlags = message.state, changedFlags = std::exchange(State().stateFlags, newFlags) ^ newFlags;
    const auto isSet = [=](u32 bit) { return (newFlags & bit) != 0; };
    // Any state message counts as the answer to a travel request, even if no flag has changed.
    State().isAwaitingReply = false;
    if (changedFlags & PARTY_MEMBERS_ARE_LOCKED)
        FrameBroadcast(PartyMembersLocked{isSet(PARTY_MEMBERS_ARE_LOCKED)});
    if (changedFlags & PARTY_IS_LOCKED) FrameBroadcast(PartyLocked{isSet(PARTY_IS_LOCKED)});
    if (changedFlags & PARTY_IS_HARD_MODE) FrameBroadcast(PartyModeChanged{isSet(PARTY_IS_HARD_MODE)});
    if (changedFlags & PARTY_HAS_REDIRECT) FrameBroadcast(RedirectChanged{});
    // The extra newFlags makes this event fire only when the bit becomes set. The events above
    // also report when theirs is cleared.
    if (changedFlags & newFlags & PARTY_IS_OBSERVED) FrameBroadcast(ObservedPartiesReady{});
}

static void OnCalledTarget(const PartyCalledTargetMsg & message) {
    Party * const ownParty = FindParty(OWN_PARTY);
    PartyPlayer * player = ownParty ? FindMember(ownParty->players, message.player) : nullptr;
    if (!TOPIC_CHECK(player && message.agent < AGENT_IDS)) return;
    // Must come before FindNextCaller, which would otherwise find the target that is being
    // withdrawn.
    player->calledTarget = message.agent;
    // The latest call wins. If player 7 calls agent 50 and then player 9 calls agent 60, the
    // caller is 9. When 9 withdraws with agent 0, it goes back to 7, whose target 50 is still
    // stored. A withdrawal by anyone but the caller leaves the caller as it is.
    if (message.agent)
        State().caller = message.player;
    else if (State().caller == message.player)
        State().caller = FindNextCaller();
    FrameBroadcast(CalledTargetChanged{message.player, message.agent});
}

static void OnRefused(const PartyRefusedMsg & message) {
    // Cleared before the text is checked, so that a refusal with a bad text still allows the next
    // travel request.
    State().isAwaitingReply = false;
    if (TOPIC_CHECK(TopicIsValidText(message.text)))
        FrameBroadcast(PartyRefused{message.code, TopicCodedText(message.text)});
}
static void OnFormationRefused(const PartyFormationRefusedMsg & message) {
    State().isAwaitingReply = false;
    if (TOPIC_CHECK(TopicIsValidText(message.text)))
        FrameBroadcast(FormationRefused{message.code, message.reason, TopicCodedText(message.text)});
}

static void OnMissions(const PartyMissionsMsg & message) {
    const u32 foeCount = message.foes.count;
    // Foes, names and descriptions are parallel arrays, so their counts must agree before the loop
    // reads them by one index.
    if (!TOPIC_CHECK(message.missions.count && foeCount && message.foeNames.count == foeCount &&
                     message.foeDescriptions.count == foeCount &&
                     std::ranges::all_of(message.missions, [](u32 map) { return map < MAP_COUNT; })))
        return;
    MissionOpponent offeredFoes[PartyMissionsMsg::MAX_MISSIONS];
    for (u32 i = 0; i < foeCount; ++i)
        offeredFoes[i] = {message.foes.items[i], TextId{message.foeNames.items[i]},
                          TextId{message.foeDescriptions.items[i]}};
    // The choice points into the message and a local array, so listeners may use it only during
    // the broadcast.
    const MissionChoice choice = {message.missions.count, message.missions.items, foeCount, offeredFoes};
    State().isAwaitingReply = false;
    FrameBroadcast(MissionsOffered{&choice});
}

static void OnRedirectNotice(const PartyRedirectNoticeMsg & message) {
    if (TOPIC_CHECK(TopicIsValidText(message.text)))
        FrameBroadcast(
            RedirectNotice{TopicCodedText(message.text), message.hasCancelButton != 0, message.seconds});
}
static void OnPartyWaiting(const PartyWaitingMsg & message) {
    FrameBroadcast(PartyWaitingChanged{message.isWaiting != 0});
}
static void OnText(const PartyTextMsg & message) {
    // An empty text is refused here, as there would be nothing to show.
    if (TOPIC_CHECK(TopicIsValidText(message.text) && *message.text))
        FrameBroadcast(PartyMessage{TopicCodedText(message.text)});
}

// --- queries ------------------------------------------------------------------------------------------------

static bool HasStateFlag(PartyState bit) { return (State().stateFlags & bit) != 0; }

u32 PartyCliGetPartyId() { return State().ownPartyId; }
// The first test matters when there is no leader: an empty id could otherwise equal a player id
// that isn't set yet.
bool PartyCliIsLeader() { return GetLeader() && GetLeader() == MissionCliGetPlayerId(); }
bool PartyCliIsLocked() { return HasStateFlag(PARTY_IS_LOCKED); }
bool PartyCliIsMembershipLocked() { return HasStateFlag(PARTY_MEMBERS_ARE_LOCKED); }
bool PartyCliIsRedirectPending() { return HasStateFlag(PARTY_HAS_REDIRECT); }
bool PartyCliGetModeFlag() { return HasStateFlag(PARTY_IS_HARD_MODE); }
bool PartyCliHasState() { return HasStateFlag(PARTY_HAS_STATE); }
bool PartyCliIsObservedParty() { return HasStateFlag(PARTY_IS_OBSERVED); }
PlayerId PartyCliGetCaller() { return State().caller; }
// The caller is looked up again in the own party, so the result is 0 if there is no caller or they
// aren't among its players.
u32 PartyCliGetCalledTarget() {
    u32 index = 0;
    return State().caller && PartyCliFindPlayer(OWN_PARTY, State().caller, &index)
               ? PartyCliGetPlayer(OWN_PARTY, index)->calledTarget
               : 0;
}

u32 PartyCliGetPlayerCount(u32 partyId) { return CountMembers(&Party::players, partyId); }
const PartyPlayer * PartyCliGetPlayer(u32 partyId, u32 index) {
    return GetMember(&Party::players, partyId, index);
}
bool PartyCliGetPlayerFlag(u32 partyId, PlayerId player) {
    Party * const party = FindParty(partyId);
    const PartyPlayer * member = party ? FindMember(party->players, player) : nullptr;
    return member && member->flags & PARTY_PLAYER_READY;
}
u32 PartyCliGetHenchmanCount(u32 partyId) { return CountMembers(&Party::henchmen, partyId); }
const PartyHenchman * PartyCliGetHenchman(u32 partyId, u32 index) {
    return GetMember(&Party::henchmen, partyId, index);
}
u32 PartyCliGetHeroCount(u32 partyId) { return CountMembers(&Party::heroes, partyId); }
const PartyHero * PartyCliGetHero(u32 partyId, u32 index) {
    return GetMember(&Party::heroes, partyId, index);
}
u32 PartyCliGetTeamAgentCount(u32 partyId) { return CountMembers(&Party::teamAgents, partyId); }
u32 PartyCliGetTeamAgent(u32 partyId, u32 index) {
    const u32 * const agent = GetMember(&Party::teamAgents, partyId, index);
    // 0 can stand for "none" because AddMember refuses it as an agent id.
    return agent ? *agent : 0;
}
u32 PartyCliGetExtraCount(u32 partyId) {
    const Party * const party = FindParty(partyId);
    return party ? party->extraCount : 0;
}
bool PartyCliFindPlayer(u32 partyId, PlayerId player, u32 * index) {
    return FindMemberIndex(&Party::players, partyId, player, index);
}
bool PartyCliFindHenchman(u32 partyId, u32 agent, u32 * index) {
    return FindMemberIndex(&Party::henchmen, partyId, agent, index);
}
bool PartyCliFindHero(u32 partyId, u32 agent, u32 * index) {
    return FindMemberIndex(&Party::heroes, partyId, agent, index);
}

// In the order of the party window: each player, followed by their heroes, then the henchmen.
static std::vector<PartySlot> ListSlots(u32 partyId) {
    std::vector<PartySlot> slots;
    const Party * const party = FindParty(partyId);
    if (!party) return slots;
    // With players 7 and 9, hero 30 of player 9, hero 31 of player 7 and henchman 40, the slots
    // are 7, 31, 9, 30, 40.
    for (const PartyPlayer & player : party->players) {
        slots.push_back({.isPlayer = true, .id = player.player});
        for (const PartyHero & hero : party->heroes)
            if (hero.owner == player.player) slots.push_back({.isPlayer = false, .id = hero.agent});
    }
    for (const PartyHenchman & henchman : party->henchmen)
        slots.push_back({.isPlayer = false, .id = henchman.agent});
    return slots;
}
bool PartyCliGetSlot(u32 partyId, u32 index, PartySlot * slot) {
    // The list is built anew on each call, so a slot number holds only until the members change.
    // On failure *slot is left alone.
    const std::vector<PartySlot> slots = ListSlots(partyId);
    if (index >= slots.size()) return false;
    *slot = slots[index];
    return true;
}
static bool FindSlot(bool isPlayer, u32 id, u32 * slot) {
    const std::vector<PartySlot> slots = ListSlots(OWN_PARTY);
    for (u32 i = 0; i < slots.size(); ++i) {
        // Both parts must match, since a player id and an agent id can be the same number.
        if (slots[i].isPlayer != isPlayer || slots[i].id != id) continue;
        if (slot) *slot = i;
        return true;
    }
    return false;
}
// Finds heroes and henchmen only. A player's slot holds the player id, so a player's own agent
// isn't found here.
bool PartyCliFindSlotOfAgent(u32 agent, u32 * slot) { return FindSlot(false, agent, slot); }
bool PartyCliFindSlotOfPlayer(PlayerId player, u32 * slot) { return FindSlot(true, player, slot); }

static const u32 * GetInvites(PartyInvite invite, u32 * count) {
    const std::vector<u32> & invites = State().invites[invite];
    *count = static_cast<u32>(invites.size());
    // Points into the live list: it is good only until the next invitation is added or removed,
    // and must not be read when the count is 0.
    return invites.data();
}
const u32 * PartyCliGetInvitesIn(u32 * count) { return GetInvites(PARTY_INVITE_IN, count); }
const u32 * PartyCliGetInvitesOut(u32 * count) { return GetInvites(PARTY_INVITE_OUT, count); }
bool PartyCliIsPlayerInvited(PlayerId player) {
    // Sent invitations are stored as party ids, so this looks for the player among the members of
    // each invited party.
    return std::ranges::any_of(State().invites[PARTY_INVITE_OUT],
                               [=](u32 party) { return PartyCliFindPlayer(party, player, nullptr); });
}

// --- requests -----------------------------------------------------------------------------------------------

template <class Record>
static bool SendAsLeader(const Record & record) {
    // The leader test comes first, so nothing is sent for other players. True means only that the
    // request went out, not that the server agreed.
    return PartyCliIsLeader() && TopicSend(record);
}
// One travel request at a time. It expires, in case the server never answers.
static bool IsTravelPending() {
    // With a request made at 100000 ms, another is held back at 129999 and possible at 130000. The
    // flag itself stays set after that, until an answer or the next request changes it.
    return State().isAwaitingReply && ExeTimeDiff(ExeTimeGetMs(), State().requestMs) < PARTY_TIMEOUT_MS;
}
template <class Record>
static bool SendTravelRequest(const Record & record, ChatChannel errorChannel = CHAT_ERROR) {
    constexpr TextId TEXT_TRAVEL_PENDING{26900};
    if (IsTravelPending()) {
        CommPostCodedText(errorChannel, TextEncode(TEXT_TRAVEL_PENDING));
        // Code 0 and a null text mark a refusal made on the client, so listeners must cope with
        // the missing text.
        FrameBroadcast(PartyRefused{0, nullptr});
        return false;
    }
    // Takes the result of the send, so a request that never went out, for example from a player
    // who isn't the leader, doesn't block the next one.
    State().isAwaitingReply = SendAsLeader(record);
    State().requestMs = ExeTimeGetMs();
    return State().isAwaitingReply;
}

bool PartyCliLock() { return SendAsLeader(PartyLock{}); }
bool PartyCliUnlock() { return SendAsLeader(PartyUnlock{}); }
bool PartyCliRequestParty() { return SendAsLeader(PartyRequestParty{}); }
bool PartyCliSetMode(bool isOn) { return SendAsLeader(PartySetMode{.isOn = isOn}); }
bool PartyCliAcceptInvite(u32 partyId) { return SendAsLeader(PartyAcceptInvite{.party = partyId}); }
bool PartyCliCancelInvite(u32 partyId) { return SendAsLeader(PartyCancelInvite{.party = partyId}); }
bool PartyCliDeclineInvite(u32 partyId) { return SendAsLeader(PartyDeclineInvite{.party = partyId}); }
bool PartyCliInviteAgent(u32 agent) { return SendAsLeader(PartyInviteAgent{.agent = agent}); }
bool PartyCliInvitePlayer(PlayerId player) { return SendAsLeader(PartyInvitePlayer{.player = player}); }
bool PartyCliInviteByName(const char16_t * name) {
    // Starts as all zeros, so the array behind a short name holds no leftover stack data.
    PartyInviteByName request = {};
    StrCopy(request.name, name, ArrayLength(request.name));
    return SendAsLeader(request);
}
bool PartyCliLeave() {
    // The counts include the player, so a sum of 1 means alone: one player with two heroes gives 3
    // and may leave. Any member may do this, not just the leader.
    const bool hasOthers = PartyCliGetPlayerCount() + PartyCliGetHenchmanCount() + PartyCliGetHeroCount() > 1;
    return hasOthers && TopicSend(PartyLeave{});
}
bool PartyCliSendStateRequest() { return SendTravelRequest(PartyBeginState{}, CHAT_NOTICE); }
bool PartyCliEnterMap(bool needsConfirmation) {
    return SendTravelRequest(PartyEnterMap{.needsConfirmation = needsConfirmation});
}
bool PartyCliEnterMission(u32 mission, u32 foe) {
    // A mission out of range stops here, before the pending flag or the time is touched.
    return VERIFY(mission < MAP_COUNT) &&
           SendTravelRequest(PartyEnterMission{.mission = mission, .foe = foe});
}
bool PartyCliFollowRedirect() {
    // Tests for a pending request itself, although SendTravelRequest does so too, in order to
    // return quietly without the chat text and the PartyRefused event.
    if (!PartyCliIsRedirectPending() || PartyCliHasState() || IsTravelPending()) return false;
    return SendTravelRequest(PartyFollowRedirect{});
}
bool PartyCliKickHenchman(u32 agent) { return SendAsLeader(PartyKickHenchman{.agent = agent}); }
bool PartyCliKickPlayer(PlayerId player) { return SendAsLeader(PartyKickPlayer{.player = player}); }
bool PartyCliSetReady(bool isReady) { return TopicSend(PartySetReady{.isReady = isReady}); }

// This and the next two requests go straight to TopicSend, with no leader test and without the
// pending flag. A negative territory keeps its bits in the cast: -1 is sent as 0xFFFFFFFF.
bool PartyTravelToMap(u32 map, i32 territory, u32 district, u32 language, u32 flags) {
    return TopicSend(PartyTravelRequest{.map = map,
                                        .territory = static_cast<u32>(territory),
                                        .district = district,
                                        .language = language,
                                        .flags = flags});
}
bool PartyTravelByKey(const NetKey & key, u32 flags) {
    return TopicSend(PartyTravelByKeyRequest{.key = key, .flags = flags});
}
bool PartyTravelBack(u32 flags) { return TopicSend(PartyTravelBackRequest{.flags = flags}); }

// The message types that the requests above send. A new kind of request needs an entry here.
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
// Each handler is given as a template argument, so the entry ties the handler to its message. A
// new handler needs an entry to be reached.
static constexpr MsgDef RECEIVED[] = {
    MsgReceived<OnPartyAdded>(),    MsgReceived<OnPartyRemoved>(),
    MsgReceived<OnOwnParty>(),      MsgReceived<OnPlayer>(),
    MsgReceived<OnHenchman>(),      MsgReceived<OnHero>(),
    MsgReceived<OnTeamAgent>(),     MsgReceived<OnExtraCount>(),
    MsgReceived<OnMemberRemoved>(), MsgReceived<OnInvite>(),
    MsgReceived<OnState>(),         MsgReceived<OnCalledTarget>(),
    MsgReceived<OnRefused>(),       MsgReceived<OnFormationRefused>(),
    MsgReceived<OnMissions>(),      MsgReceived<OnRedirectNotice>(),
    MsgReceived<OnPartyWaiting>(),  MsgReceived<OnText>(),
};
const TopicMessages PYCLI_MESSAGES = {SENT, RECEIVED};
