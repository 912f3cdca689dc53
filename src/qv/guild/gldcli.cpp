/*
 * Holds the client's copy of guild data: the player's own guild, its members, invitations, motd
 * and history, and the records of other guilds. Handlers change the shared state first and then
 * broadcast events, so that listeners which call the getters see the new data. A guild's record
 * has to arrive before OnOwnGuild names it as the player's own. Requests go the other way:
 * GuildCliSendRequest refuses what it can judge locally, sends the rest, and leaves the state
 * alone until messages from the server change it.
 */
#include "qv/guild/gldcli.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "qv/agentview/avapi.h"
#include "qv/comm/comm.h"
#include "qv/const/constguild.h"
#include "qv/const/constmission.h"
#include "qv/friend/friend.h"
#include "qv/state/msg/gldcli.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <map>
#include <string>
#include <vector>

namespace {

struct HistoryEntry {
    u64 time;
    std::u16string text;  // coded
};
struct Guilds {
    static constexpr Topic TOPIC = TOPIC_GLDCLI;

    // Separates having no guild from not having been told yet; ownGuild is 0 in both cases.
    bool hasData = false;
    u32 ownGuild = 0, rank = 0;
    GuildSummary summary = {};
    // These maps are ordered because the cursor functions continue from the last key. Key 0 is
    // never stored, since it starts a cursor and also stands for the player's own guild.
    std::map<u32, GuildRecord> guilds;
    std::map<u32, GuildMember> members;
    std::map<u32, GuildInvitation> invitations;
    std::vector<HistoryEntry> history;
    std::u16string motd, motdAuthor;
};

constexpr usize MAX_GUILDS = 2048, MAX_MEMBERS = 1024, MAX_INVITATIONS = 256, MAX_HISTORY = 1024;

Guilds & State() { return TopicState<Guilds>(); }

template <class Map>
auto * FindInMap(Map & map, u32 key) {
    const auto found = map.find(key);
    return found == map.end() ? nullptr : &found->second;
}
// The cursor holds the last key returned, so entries may be added or removed between calls. With
// keys 3 and 8, cursor 0 gives 3, then 8, then null, and the cursor stays at 8.
template <class Map>
auto * FindNextInMap(Map & map, u32 * cursor) {
    const auto found = map.upper_bound(*cursor);
    if (found == map.end()) return decltype(&found->second)(nullptr);
    *cursor = found->first;
    return &found->second;
}
template <class Map>
bool HasSpace(const Map & map, u32 key, usize maxSize) {
    // Excludes 0 and the top 16 ids, 4294967280 and up. Members and invitations follow the same
    // limits as guilds.
    return key && key < GUILD_FIRST_RESERVED_ID && TopicHasSpace(map, key, maxSize);
}

template <usize N>
void CopyCleanName(char16_t (&dest)[N], const char16_t * source) {
    StrCopy(dest, TopicCleanName(source).c_str(), N);
}

}  // namespace

bool GuildTabardIsValid(const GuildTabard & tabard) {
    return ConstGuildIsDesignValid(tabard.pattern, tabard.variant, tabard.emblem);
}

// --- messages ---------------------------------------------------------------------------------------

// Names above players include the guild tag, whose colour depends on the guild's relation to the player's.
static void RefreshPlayerNames() {
    TArray<u32> agents;
    AvEnumAgents(AV_MASK_PLAYERS, &agents);
    for (const u32 agent : agents) AvUpdateName(agent);
}

// The server sends the guild and its allies before this message, and the members after it.
static void OnOwnGuild(const OwnGuildMsg & message) {
    Guilds & state = State();
    const GuildRecord * record = FindInMap(state.guilds, message.guild);
    // A guild other than 0 must already have a record, because its name and tag are broadcast
    // below. Rank 0 is allowed here, unlike in OnMember.
    if (!TOPIC_CHECK(!message.guild || record) || !TOPIC_CHECK(message.rank < GUILD_RANKS) ||
        !TOPIC_CHECK(message.faction <= GUILD_NO_FACTION && message.hallMap <= MAP_COUNT))
        return;
    // GuildCliGetHallMap depends on ownGuild, the guild's status and the summary, so the old hall
    // has to be read before any of them changes.
    const u32 previousHall = GuildCliGetHallMap();
    const u32 previousGuild = std::exchange(state.ownGuild, message.guild),
              previousRank = std::exchange(state.rank, message.rank);
    // The exchange stands first because || could otherwise skip it, and hasData has to be set
    // every time. On the first message the result is true even if the guild is 0 as before, so
    // GuildCleared tells listeners that there is none.
    const bool isNewGuild = !std::exchange(state.hasData, true) || previousGuild != message.guild;
    const GuildSummary previousSummary = state.summary;
    state.summary = {.wins = message.wins,
                     .rating = message.rating,
                     .ladderRank = message.ladderRank,
                     .territory = static_cast<i32>(message.territory),
                     .faction = message.faction,
                     .factionPoints = message.factionPoints,
                     .hallMap = message.hallMap};
    // Going from guild 5 to 9, or from 5 to 0, drops the old guild's lists. Going from 0 to 5, or
    // from 5 to 5, keeps them.
    if (!message.guild || (previousGuild && previousGuild != message.guild))
        state.members.clear(), state.history.clear(), state.motd.clear(), state.motdAuthor.clear();
    // Without a guild there are no allies. With their roles gone, these guilds also become
    // candidates for EvictForeignGuild.
    if (!message.guild)
        for (auto & [id, guild] : state.guilds) guild.role = GUILD_NOT_ALLIED;
    if (isNewGuild) RefreshPlayerNames();
    if (!message.guild) {
        if (isNewGuild) FrameBroadcast(GuildCleared{});
    } else if (isNewGuild) {
        FrameBroadcast(GuildLoaded{record->name, record->tag, GuildCliGetTabard(message.guild)});
    } else {
        // The same guild again: each event is sent only for a real change, except for the rating,
        // which is always reported.
        if (previousRank != message.rank) FrameBroadcast(GuildRankChanged{message.rank});
        FrameBroadcast(GuildRatingChanged{});
        if (previousSummary.faction != message.faction ||
            previousSummary.factionPoints != message.factionPoints)
            FrameBroadcast(GuildFactionChanged{message.faction, message.factionPoints});
        if (previousHall != GuildCliGetHallMap()) FrameBroadcast(GuildHallChanged{});
    }
}

// The server does not report when the guilds of other players are no longer visible. So one of them is removed when
// space is needed.
static void EvictForeignGuild(u32 newGuild) {
    auto & guilds = State().guilds;
    if (TopicHasSpace(guilds, newGuild, MAX_GUILDS)) return;
    const auto isForeign = [](const auto & entry) {
        // Any role protects a guild, even that of a guild which is only invited. The first match
        // has the lowest id, which need not be the oldest entry.
        return entry.first != State().ownGuild && !entry.second.role;
    };
    if (const auto found = std::ranges::find_if(guilds, isForeign); found != guilds.end())
        guilds.erase(found);
}

static void OnGuild(const GuildMsg & message) {
    Guilds & state = State();
    EvictForeignGuild(message.guild);
    if (!TOPIC_CHECK(HasSpace(state.guilds, message.guild, MAX_GUILDS)) ||
        !TOPIC_CHECK(message.name[0] && message.role <= GUILD_ALLY_LEADER &&
                     GuildTabardIsValid(message.tabard)))
        return;
    const u32 previousHall = GuildCliGetHallMap();
    GuildRecord & guild = state.guilds[message.guild];
    // operator[] creates a zeroed record for a new id, so a previous.guildId of 0 means that the
    // guild was not known.
    const GuildRecord previous = guild;
    // name and tag are left out here and become zero, so that no rest of a longer old name stays
    // behind for the comparison of whole arrays below.
    guild = {.guildId = message.guild,
             .status = message.status,
             .factionPoints = message.factionPoints,
             .flags = message.flags,
             .role = message.role,
             .allianceTime = message.allianceTime,
             .hallKey = message.hallKey,
             .tabard = message.tabard};
    CopyCleanName(guild.name, message.name);
    CopyCleanName(guild.tag, message.tag);
    // Events carry a pointer to this local copy. It ends with the function, so listeners have to
    // copy what they keep.
    const GuildRecord updated = guild;
    if (previous.role != updated.role) RefreshPlayerNames();
    // A new guild sends no change events, since there is nothing to compare with. The player's own
    // guild is announced by OnOwnGuild.
    if (!previous.guildId) {
        if (updated.role) FrameBroadcast(AllyChanged{&updated});
        return;
    }
    // A role going from 2 to 0 sends AllyRemoved. As long as the new role is not 0, AllyChanged is
    // sent for every update, even if the role itself stayed the same.
    if (previous.role && !updated.role) FrameBroadcast(AllyRemoved{updated.guildId});
    if (updated.role) FrameBroadcast(AllyChanged{&updated});
    if (previous.status != updated.status)
        FrameBroadcast(GuildStatusChanged{updated.guildId, updated.status});
    // Comparing bytes works because the tabard is seven u32 fields, 28 bytes without padding.
    if (std::memcmp(&previous.tabard, &updated.tabard, sizeof updated.tabard))
        FrameBroadcast(GuildTabardChanged{updated.guildId});
    const bool isRenamed =
        !std::ranges::equal(previous.name, updated.name) || !std::ranges::equal(previous.tag, updated.tag);
    if (updated.guildId == State().ownGuild && isRenamed) FrameBroadcast(GuildNameChanged{});
    // A status that goes from 39 to 40 turns the hall of the player's guild from NO_MAP into the
    // summary's map.
    if (previousHall != GuildCliGetHallMap()) FrameBroadcast(GuildHallChanged{});
    FrameBroadcast(GuildDataChanged{updated.guildId});
}

static void OnMember(const GuildMemberMsg & message) {
    Guilds & state = State();
    if (!TOPIC_CHECK(HasSpace(state.members, message.member, MAX_MEMBERS)) ||
        !TOPIC_CHECK(message.rank && message.rank < GUILD_RANKS && message.status < FRIEND_UNKNOWN))
        return;
    const GuildMember * existingMember = FindInMap(state.members, message.member);
    // The old status has to be copied now, because the assignment to the map below overwrites the
    // record that existingMember points to. Afterwards the pointer only tells whether the member
    // is new.
    const u32 previousStatus = existingMember ? existingMember->status : u32{FRIEND_OFFLINE};
    // receivedMs dates minutesSinceLogin: 30 minutes received 120000 ms ago now mean 32.
    GuildMember member = {.memberId = message.member,
                          .rank = message.rank,
                          .status = message.status,
                          .joinTime = message.joinTime,
                          .minutesSinceLogin = message.minutesSinceLogin,
                          .receivedMs = TimeGetMs()};
    CopyCleanName(member.accountName, message.accountName);
    CopyCleanName(member.characterName, message.characterName);
    CopyCleanName(member.inviter, message.inviter);
    StrCopy(member.note, message.note, ArrayLength(member.note));
    state.members[message.member] = member;
    if (existingMember)
        FrameBroadcast(GuildMemberChanged{&member, previousStatus});
    else
        FrameBroadcast(GuildMemberAdded{&member});
}
static void OnMemberRemoved(const GuildMemberRemovedMsg & message) {
    if (State().members.erase(message.member)) FrameBroadcast(GuildMemberRemoved{message.member});
}

static void OnInvitation(const GuildInvitationMsg & message) {
    Guilds & state = State();
    if (!TOPIC_CHECK(HasSpace(state.invitations, message.index, MAX_INVITATIONS)) ||
        !TOPIC_CHECK(message.guildName[0] && message.kind < GUILD_INVITE_KINDS))
        return;
    // An ignored invitation is not stored, so a later message that removes it causes no event
    // either.
    if (CommIsIgnored(message.inviter)) return;
    GuildInvitation invitation = {.index = message.index,
                                  .kind = message.kind,
                                  .hallKey = message.hallKey,
                                  .isForGuest = message.isForGuest != 0,
                                  .sentTime = message.sentTime,
                                  .ageMinutes = message.ageMinutes,
                                  .receivedMs = TimeGetMs()};
    CopyCleanName(invitation.guildName, message.guildName);
    CopyCleanName(invitation.guildTag, message.guildTag);
    CopyCleanName(invitation.inviter, message.inviter);
    state.invitations[message.index] = invitation;
    FrameBroadcast(GuildInvited{&invitation});
}
static void OnInvitationRemoved(const GuildInvitationRemovedMsg & message) {
    if (State().invitations.erase(message.index)) FrameBroadcast(GuildInviteRemoved{message.index});
}

static void OnMotd(const GuildMotdMsg & message) {
    State().motd = message.text, State().motdAuthor = TopicCleanName(message.author);
    FrameBroadcast(GuildMotdChanged{message.text, State().motdAuthor.c_str()});
}
static void OnHistory(const GuildHistoryMsg & message) {
    std::vector<HistoryEntry> & history = State().history;
    if (!TOPIC_CHECK(message.text[0] && TopicIsValidText(message.text))) return;
    // Index 0 is the oldest entry, so dropping it moves all others down by one: index 5 becomes 4.
    // An index is therefore not a lasting name for an entry.
    if (history.size() == MAX_HISTORY) history.erase(history.begin());
    history.push_back({message.time, message.text});
    FrameBroadcast(GuildHistoryAdded{message.time, TopicCodedText(message.text)});
}
static void OnResult(const GuildResultMsg & message) {
    FrameBroadcast(GuildRequestCompleted{message.transaction, message.result});
}

static constexpr MsgDef SENT[] = {
    MsgSent<GuildDemoteRequest>(),      MsgSent<GuildSetLeaderRequest>(),
    MsgSent<GuildInviteRequest>(),      MsgSent<GuildAcceptRequest>(),
    MsgSent<GuildDeclineRequest>(),     MsgSent<GuildCancelMemberInviteRequest>(),
    MsgSent<GuildRemoveGuildRequest>(), MsgSent<GuildKickRequest>(),
    MsgSent<GuildLeaveRequest>(),       MsgSent<GuildLeaveAllianceRequest>(),
    MsgSent<GuildPromoteRequest>(),     MsgSent<GuildSetMotdRequest>(),
    MsgSent<GuildCancelInviteRequest>()};
static constexpr MsgDef RECEIVED[] = {
    MsgReceived<OnOwnGuild>(),      MsgReceived<OnGuild>(),      MsgReceived<OnMember>(),
    MsgReceived<OnMemberRemoved>(), MsgReceived<OnInvitation>(), MsgReceived<OnInvitationRemoved>(),
    MsgReceived<OnMotd>(),          MsgReceived<OnHistory>(),    MsgReceived<OnResult>()};
const TopicMessages GLDCLI_MESSAGES = {SENT, RECEIVED};

// --- guilds -----------------------------------------------------------------------------------------

bool GuildCliHasData() { return State().hasData; }
u32 GuildCliGetPlayerGuildId() { return State().ownGuild; }
const GuildRecord * GuildCliGet(u32 guild) {
    // Without a guild, ownGuild is 0 too, and as key 0 is never stored, the result is null.
    return FindInMap(State().guilds, guild ? guild : State().ownGuild);
}
bool GuildCliIsKnown(u32 guild) { return GuildCliGet(guild) != nullptr; }
const char16_t * GuildCliGetName(u32 guild) {
    const GuildRecord * record = GuildCliGet(guild);
    return record ? record->name : nullptr;
}
const char16_t * GuildCliGetTag(u32 guild) {
    const GuildRecord * record = GuildCliGet(guild);
    return record ? record->tag : nullptr;
}
u32 GuildCliGetStatus(u32 guild) {
    const GuildRecord * record = GuildCliGet(guild);
    return record ? record->status : 0;
}
const GuildTabard * GuildCliGetTabard(u32 guild) {
    const GuildRecord * record = GuildCliGet(guild);
    return record && record->status >= GUILD_STATUS_TABARD ? &record->tabard : nullptr;
}
bool GuildCliGetHallKey(u8 (*key)[16]) {
    const GuildRecord * ownGuild = GuildCliGet(OWN_GUILD);
    if (!ownGuild || ownGuild->status < GUILD_STATUS_HALL) return false;
    std::ranges::copy(ownGuild->hallKey.bytes, *key);
    return true;
}
u32 GuildCliGetHallMap() {
    return GuildCliGetStatus(OWN_GUILD) >= GUILD_STATUS_HALL ? State().summary.hallMap : NO_MAP;
}
GuildSummary GuildCliGetSummary() { return State().summary; }

const GuildRecord * GuildCliNextAllianceGuild(u32 * cursor) {
    // The cursor also moves past guilds without a role. Guilds that are only invited are returned,
    // although GuildCliIsAlly is false for them.
    while (const GuildRecord * guild = FindNextInMap(State().guilds, cursor))
        if (guild->role) return guild;
    return nullptr;
}
const GuildRecord * GuildCliGetAllianceLeader() {
    for (const auto & [id, guild] : State().guilds)
        if (guild.role == GUILD_ALLY_LEADER) return &guild;
    return nullptr;
}
bool GuildCliIsAlly(u32 guild) {
    const GuildRecord * record = GuildCliGet(guild);
    return record && record->role >= GUILD_ALLY;
}
bool GuildCliIsAllianceLeader() {
    const GuildRecord * ownGuild = GuildCliGet(OWN_GUILD);
    return ownGuild && ownGuild->role == GUILD_ALLY_LEADER && State().rank == GUILD_LEADER;
}

// --- members and invitations ------------------------------------------------------------------------

u32 GuildCliGetPlayerRank() { return State().ownGuild ? State().rank : 0; }
const GuildMember * GuildCliGetMember(u32 member) { return FindInMap(State().members, member); }
const GuildMember * GuildCliNextMember(u32 * cursor) { return FindNextInMap(State().members, cursor); }
// Guests and invited members rank lower and are left out: four members of ranks 1, 2, 3 and 5
// count as 2.
u32 GuildCliCountFullMembers() {
    return static_cast<u32>(std::ranges::count_if(
        State().members, [](const auto & member) { return member.second.rank >= GUILD_MEMBER; }));
}

GuildMotd GuildCliGetMotd() { return {State().motd.c_str(), State().motdAuthor.c_str()}; }
const CodedChar * GuildCliGetHistoryEntry(u32 index, u64 * time) {
    const std::vector<HistoryEntry> & history = State().history;
    if (index >= history.size()) return nullptr;
    *time = history[index].time;
    return TopicCodedText(history[index].text.c_str());
}

const GuildInvitation * GuildCliGetInvitation(u32 index) { return FindInMap(State().invitations, index); }
const GuildInvitation * GuildCliNextInvitation(u32 * cursor) {
    return FindNextInMap(State().invitations, cursor);
}

// --- requests ---------------------------------------------------------------------------------------

static u32 GetRequiredRank(GuildRequest request) {
    switch (request) {
    case GUILD_DEMOTE:
    case GUILD_SET_LEADER:
    case GUILD_INVITE_GUILD:
    case GUILD_REMOVE_GUILD: return GUILD_LEADER;
    case GUILD_INVITE_AS_MEMBER:
    case GUILD_INVITE_AS_GUEST:
    case GUILD_CANCEL_INVITE:
    case GUILD_KICK:
    case GUILD_PROMOTE:
    case GUILD_CANCEL_GUILD_INVITE:
    case GUILD_CANCEL_GUEST: return GUILD_OFFICER;
    // 0 admits everyone, also a player without a guild, whose rank is 0 and who has to be able to
    // accept a membership.
    default: return 0;
    }
}

template <class Message>
static bool SendRequestWithName(Message message, const char16_t * name) {
    if (!VERIFY(name)) return false;
    // Longer names are cut to leave room for the terminator, which is already there because the
    // callers' initializers zero the array. An array of 20 takes at most 19 characters.
    u32 length = 0;
    while (length + 1 < ArrayLength(message.name) && name[length]) ++length;
    std::copy_n(name, length, message.name);
    return TopicSend(message);
}

bool GuildCliSendRequest(GuildRequest request, u32 transaction, const char16_t * name, u32 number) {
    // Values for sent messages. They differ from GuildInviteKind, where a guest is 1 and a member
    // 2; here a member is 1 and a guest 2.
    enum Invitee : u32 {
        GUILD,
        MEMBER,
        GUEST
    };
    if (!VERIFY(request && request < GUILD_REQUESTS)) return false;
    const bool isAnswer = request == GUILD_ACCEPT_ALLIANCE || request == GUILD_ACCEPT_MEMBERSHIP ||
                          request == GUILD_DECLINE_ALLIANCE || request == GUILD_DECLINE_MEMBERSHIP;
    // The refusal comes as the same event that a server's result causes, so listeners need no
    // second path. For example, an officer of rank 4 cannot demote, which needs 5.
    if (GuildCliGetPlayerRank() < GetRequiredRank(request)) {
        FrameBroadcast(GuildRequestCompleted{transaction, GUILD_RESULT_RANK_TOO_LOW});
        return false;
    }
    // For the four answers, number is the index of an invitation, which may have been removed
    // since the player saw it.
    if (isAnswer && !GuildCliGetInvitation(number)) {
        FrameBroadcast(GuildRequestCompleted{transaction, GUILD_RESULT_NO_INVITATION});
        return false;
    }
    switch (request) {
    case GUILD_DEMOTE: return SendRequestWithName(GuildDemoteRequest{.transaction = transaction}, name);
    case GUILD_SET_LEADER:
        return SendRequestWithName(GuildSetLeaderRequest{.transaction = transaction}, name);
    case GUILD_DISBAND:
    case GUILD_LEAVE: return TopicSend(GuildLeaveRequest{.transaction = transaction});
    case GUILD_ACCEPT_ALLIANCE:
    case GUILD_ACCEPT_MEMBERSHIP:
        return TopicSend(GuildAcceptRequest{.transaction = transaction, .index = number});
    case GUILD_DECLINE_ALLIANCE:
    case GUILD_DECLINE_MEMBERSHIP:
        return TopicSend(GuildDeclineRequest{.transaction = transaction, .index = number});
    case GUILD_INVITE_GUILD:
        return SendRequestWithName(GuildInviteRequest{.transaction = transaction, .kind = GUILD}, name);
    case GUILD_INVITE_AS_MEMBER:
        return SendRequestWithName(GuildInviteRequest{.transaction = transaction, .kind = MEMBER}, name);
    case GUILD_INVITE_AS_GUEST:
        return SendRequestWithName(GuildInviteRequest{.transaction = transaction, .kind = GUEST}, name);
    case GUILD_CANCEL_INVITE:
        return SendRequestWithName(GuildCancelMemberInviteRequest{.transaction = transaction}, name);
    case GUILD_REMOVE_GUILD:
        return TopicSend(GuildRemoveGuildRequest{.transaction = transaction, .guild = number});
    case GUILD_KICK: return SendRequestWithName(GuildKickRequest{.transaction = transaction}, name);
    case GUILD_LEAVE_ALLIANCE: return TopicSend(GuildLeaveAllianceRequest{.transaction = transaction});
    case GUILD_PROMOTE: return SendRequestWithName(GuildPromoteRequest{.transaction = transaction}, name);
    case GUILD_CANCEL_GUILD_INVITE:
        return SendRequestWithName(GuildCancelInviteRequest{.transaction = transaction, .kind = GUILD}, name);
    case GUILD_CANCEL_GUEST:
        return SendRequestWithName(GuildCancelInviteRequest{.transaction = transaction, .kind = GUEST}, name);
    case GUILD_REQUESTS: break;
    }
    return false;
}

bool GuildCliSetMotd(const char16_t * text) {
    // The zeroed request supplies the terminator behind at most 255 characters. The rank is not
    // checked here, so a refusal can only come from the server. The text must not be null.
    GuildSetMotdRequest request = {};
    u32 length = 0;
    while (length + 1 < GUILD_MOTD_CHARS && text[length]) ++length;
    std::copy_n(text, length, request.text);
    return TopicSend(request);
}
