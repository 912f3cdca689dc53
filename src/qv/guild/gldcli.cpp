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

    bool hasData = false;
    u32 own = 0, rank = 0;
    GuildSummary summary = {};
    std::map<u32, GuildRecord> guilds;
    std::map<u32, GuildMember> members;
    std::map<u32, GuildInvitation> invitations;
    std::vector<HistoryEntry> history;
    std::u16string motd, motdAuthor;
};

constexpr usize MOST_GUILDS = 2048, MOST_MEMBERS = 1024, MOST_INVITATIONS = 256, MOST_HISTORY = 1024;

Guilds & State() { return TopicState<Guilds>(); }

template <class Map>
auto * Find(Map & map, u32 key) {
    const auto found = map.find(key);
    return found == map.end() ? nullptr : &found->second;
}
template <class Map>
auto * Next(Map & map, u32 * cursor) {
    const auto found = map.upper_bound(*cursor);
    if (found == map.end()) return decltype(&found->second)(nullptr);
    *cursor = found->first;
    return &found->second;
}
template <class Map>
bool HasPlace(const Map & map, u32 key, usize most) {
    return key && key < GUILD_FIRST_RESERVED_ID && TopicHasSpace(map, key, most);
}

template <usize N>
void CopyName(char16_t (&to)[N], const char16_t * from) {
    StrCopy(to, TopicCleanName(from).c_str(), N);
}

}  // namespace

bool GuildTabardIsSound(const GuildTabard & tabard) {
    return ConstGuildIsDesignValid(tabard.pattern, tabard.variant, tabard.emblem);
}

// --- What the server tells --------------------------------------------------------------------------

// Over each head the guild's tag is written as one's own, as an ally's or as a stranger's.
static void RenamePlayers() {
    TArray<u32> agents;
    AvEnumAgents(AV_MASK_PLAYERS, &agents);
    for (const u32 agent : agents) AvNameChanged(agent);
}

// The guild itself came before this, with its allies; who is in it comes after.
static void OnOwn(const OwnGuildMsg & message) {
    Guilds & state = State();
    const GuildRecord * record = Find(state.guilds, message.guild);
    if (!TOPIC_CHECK(!message.guild || record) || !TOPIC_CHECK(message.rank < GUILD_RANKS) ||
        !TOPIC_CHECK(message.faction <= GUILD_NO_FACTION && message.hallMap <= MISSIONS))
        return;
    const u32 hallBefore = GuildCliGetHallMap();
    const u32 before = std::exchange(state.own, message.guild),
              rankBefore = std::exchange(state.rank, message.rank);
    const bool isNews = !std::exchange(state.hasData, true) || before != message.guild;
    const GuildSummary previous = state.summary;
    state.summary = {
        message.wins,    message.rating,        message.place,  static_cast<i32>(message.territory),
        message.faction, message.factionAmount, message.hallMap};
    if (!message.guild || (before && before != message.guild))
        state.members.clear(), state.history.clear(), state.motd.clear(), state.motdAuthor.clear();
    if (!message.guild)
        for (auto & [id, guild] : state.guilds) guild.role = GUILD_NOT_ALLIED;
    if (isNews) RenamePlayers();
    if (!message.guild) {
        if (isNews) FrameBroadcast(GuildCleared{});
    } else if (isNews) {
        FrameBroadcast(GuildLoaded{record->name, record->tag, GuildCliGetTabard(message.guild)});
    } else {
        if (rankBefore != message.rank) FrameBroadcast(GuildRankChanged{message.rank});
        FrameBroadcast(GuildRatingChanged{});
        if (previous.faction != message.faction || previous.factionAmount != message.factionAmount)
            FrameBroadcast(GuildFactionChanged{message.faction, message.factionAmount});
        if (hallBefore != GuildCliGetHallMap()) FrameBroadcast(GuildHallChanged{});
    }
}

// Nobody says when a guild of passers-by is not seen any more.
static void MakePlace(u32 guild) {
    auto & guilds = State().guilds;
    if (TopicHasSpace(guilds, guild, MOST_GUILDS)) return;
    const auto isForeign = [](const auto & one) { return one.first != State().own && !one.second.role; };
    if (const auto found = std::ranges::find_if(guilds, isForeign); found != guilds.end())
        guilds.erase(found);
}

static void OnGuild(const GuildMsg & message) {
    Guilds & state = State();
    MakePlace(message.guild);
    if (!TOPIC_CHECK(HasPlace(state.guilds, message.guild, MOST_GUILDS)) ||
        !TOPIC_CHECK(message.name[0] && message.role <= GUILD_ALLY_LEADER &&
                     GuildTabardIsSound(message.tabard)))
        return;
    const u32 hallBefore = GuildCliGetHallMap();
    GuildRecord & guild = state.guilds[message.guild];
    const GuildRecord before = guild;
    guild = {.guild = message.guild,
             .status = message.status,
             .faction = message.faction,
             .flags = message.flags,
             .role = message.role,
             .joined = message.joined,
             .key = message.key,
             .tabard = message.tabard};
    CopyName(guild.name, message.name), CopyName(guild.tag, message.tag);
    const GuildRecord now = guild;
    if (before.role != now.role) RenamePlayers();
    if (!before.guild) {
        if (now.role) FrameBroadcast(AllyChanged{&now});
        return;
    }
    if (before.role && !now.role) FrameBroadcast(AllyRemoved{now.guild});
    if (now.role) FrameBroadcast(AllyChanged{&now});
    if (before.status != now.status) FrameBroadcast(GuildStatusChanged{now.guild, now.status});
    if (std::memcmp(&before.tabard, &now.tabard, sizeof now.tabard))
        FrameBroadcast(GuildTabardChanged{now.guild});
    const bool isRenamed =
        !std::ranges::equal(before.name, now.name) || !std::ranges::equal(before.tag, now.tag);
    if (now.guild == State().own && isRenamed) FrameBroadcast(GuildNameChanged{});
    if (hallBefore != GuildCliGetHallMap()) FrameBroadcast(GuildHallChanged{});
    FrameBroadcast(GuildDataChanged{now.guild});
}

static void OnMember(const GuildMemberMsg & message) {
    Guilds & state = State();
    if (!TOPIC_CHECK(HasPlace(state.members, message.member, MOST_MEMBERS)) ||
        !TOPIC_CHECK(message.rank && message.rank < GUILD_RANKS && message.status < FRIEND_UNKNOWN))
        return;
    const GuildMember * known = Find(state.members, message.member);
    const u32 previousStatus = known ? known->status : u32{FRIEND_OFFLINE};
    GuildMember member = {.member = message.member,
                          .rank = message.rank,
                          .status = message.status,
                          .since = message.since,
                          .minutes = message.minutes,
                          .receivedMs = TimeGetMs()};
    CopyName(member.accountName, message.accountName);
    CopyName(member.characterName, message.characterName);
    CopyName(member.inviter, message.inviter);
    StrCopy(member.note, message.note, ArrayLength(member.note));
    state.members[message.member] = member;
    if (known)
        FrameBroadcast(GuildMemberChanged{&member, previousStatus});
    else
        FrameBroadcast(GuildMemberAdded{&member});
}
static void OnMemberGone(const GuildMemberRemovedMsg & message) {
    if (State().members.erase(message.member)) FrameBroadcast(GuildMemberRemoved{message.member});
}

static void OnInvitation(const GuildInvitationMsg & message) {
    Guilds & state = State();
    if (!TOPIC_CHECK(HasPlace(state.invitations, message.index, MOST_INVITATIONS)) ||
        !TOPIC_CHECK(message.guildName[0] && message.kind < GUILD_INVITE_KINDS))
        return;
    if (CommIsIgnored(message.inviter)) return;
    GuildInvitation invitation = {.index = message.index,
                                  .kind = message.kind,
                                  .key = message.key,
                                  .isVisit = message.isVisit != 0,
                                  .sent = message.sent,
                                  .minutes = message.minutes,
                                  .receivedMs = TimeGetMs()};
    CopyName(invitation.guildName, message.guildName), CopyName(invitation.guildTag, message.guildTag);
    CopyName(invitation.inviter, message.inviter);
    state.invitations[message.index] = invitation;
    FrameBroadcast(GuildInvited{&invitation});
}
static void OnInvitationGone(const GuildInvitationRemovedMsg & message) {
    if (State().invitations.erase(message.index)) FrameBroadcast(GuildInviteRemoved{message.index});
}

static void OnMotd(const GuildMotdMsg & message) {
    State().motd = message.text, State().motdAuthor = TopicCleanName(message.author);
    FrameBroadcast(GuildMotdChanged{message.text, State().motdAuthor.c_str()});
}
static void OnHistory(const GuildHistoryMsg & message) {
    std::vector<HistoryEntry> & history = State().history;
    if (!TOPIC_CHECK(message.text[0] && TopicIsValidText(message.text))) return;
    if (history.size() == MOST_HISTORY) history.erase(history.begin());
    history.push_back({message.time, message.text});
    FrameBroadcast(GuildHistoryAdded{message.time, TopicCodedText(message.text)});
}
static void OnAnswer(const GuildResultMsg & message) {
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
    MsgReceived<OnOwn>(),        MsgReceived<OnGuild>(),      MsgReceived<OnMember>(),
    MsgReceived<OnMemberGone>(), MsgReceived<OnInvitation>(), MsgReceived<OnInvitationGone>(),
    MsgReceived<OnMotd>(),       MsgReceived<OnHistory>(),    MsgReceived<OnAnswer>()};
const TopicMessages GLDCLI_MESSAGES = {SENT, RECEIVED};

// --- Guilds -----------------------------------------------------------------------------------------

bool GuildCliHasData() { return State().hasData; }
u32 GuildCliGetPlayerGuildId() { return State().own; }
const GuildRecord * GuildCliGet(u32 guild) { return Find(State().guilds, guild ? guild : State().own); }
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
    const GuildRecord * own = GuildCliGet(0);
    if (!own || own->status < GUILD_STATUS_HALL) return false;
    std::ranges::copy(own->key.bytes, *key);
    return true;
}
u32 GuildCliGetHallMap() {
    return GuildCliGetStatus(0) >= GUILD_STATUS_HALL ? State().summary.hallMap : MISSIONS;
}
GuildSummary GuildCliGetSummary() { return State().summary; }

const GuildRecord * GuildCliNextAllianceGuild(u32 * cursor) {
    while (const GuildRecord * guild = Next(State().guilds, cursor))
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
    const GuildRecord * own = GuildCliGet(0);
    return own && own->role == GUILD_ALLY_LEADER && State().rank == GUILD_LEADER;
}

// --- Members and invitations ------------------------------------------------------------------------

u32 GuildCliGetPlayerRank() { return State().own ? State().rank : 0; }
const GuildMember * GuildCliGetMember(u32 member) { return Find(State().members, member); }
const GuildMember * GuildCliNextMember(u32 * cursor) { return Next(State().members, cursor); }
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

const GuildInvitation * GuildCliGetInvitation(u32 index) { return Find(State().invitations, index); }
const GuildInvitation * GuildCliNextInvitation(u32 * cursor) { return Next(State().invitations, cursor); }

// --- What the player asks for -----------------------------------------------------------------------

static u32 RankNeeded(GuildRequest request) {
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
    default: return 0;
    }
}

template <class Message>
static bool SendName(Message message, const char16_t * name) {
    if (!VERIFY(name)) return false;
    u32 length = 0;
    while (length + 1 < ArrayLength(message.name) && name[length]) ++length;
    std::copy_n(name, length, message.name);
    return TopicSend(message);
}

bool GuildCliSendRequest(GuildRequest request, u32 transaction, const char16_t * name, u32 number) {
    enum : u32 {
        GUILD,
        MEMBER,
        GUEST
    };  // kinds of invitations that are sent
    if (!VERIFY(request && request < GUILD_REQUESTS)) return false;
    const bool isAnswer = request == GUILD_ACCEPT_ALLIANCE || request == GUILD_ACCEPT_MEMBERSHIP ||
                          request == GUILD_DECLINE_ALLIANCE || request == GUILD_DECLINE_MEMBERSHIP;
    if (GuildCliGetPlayerRank() < RankNeeded(request)) {
        FrameBroadcast(GuildRequestCompleted{transaction, GUILD_RESULT_RANK_TOO_LOW});
        return false;
    }
    if (isAnswer && !GuildCliGetInvitation(number)) {
        FrameBroadcast(GuildRequestCompleted{transaction, GUILD_RESULT_NO_INVITATION});
        return false;
    }
    switch (request) {
    case GUILD_DEMOTE: return SendName(GuildDemoteRequest{.transaction = transaction}, name);
    case GUILD_SET_LEADER: return SendName(GuildSetLeaderRequest{.transaction = transaction}, name);
    case GUILD_DISBAND:
    case GUILD_LEAVE: return TopicSend(GuildLeaveRequest{.transaction = transaction});
    case GUILD_ACCEPT_ALLIANCE:
    case GUILD_ACCEPT_MEMBERSHIP:
        return TopicSend(GuildAcceptRequest{.transaction = transaction, .index = number});
    case GUILD_DECLINE_ALLIANCE:
    case GUILD_DECLINE_MEMBERSHIP:
        return TopicSend(GuildDeclineRequest{.transaction = transaction, .index = number});
    case GUILD_INVITE_GUILD:
        return SendName(GuildInviteRequest{.transaction = transaction, .kind = GUILD}, name);
    case GUILD_INVITE_AS_MEMBER:
        return SendName(GuildInviteRequest{.transaction = transaction, .kind = MEMBER}, name);
    case GUILD_INVITE_AS_GUEST:
        return SendName(GuildInviteRequest{.transaction = transaction, .kind = GUEST}, name);
    case GUILD_CANCEL_INVITE:
        return SendName(GuildCancelMemberInviteRequest{.transaction = transaction}, name);
    case GUILD_REMOVE_GUILD:
        return TopicSend(GuildRemoveGuildRequest{.transaction = transaction, .guild = number});
    case GUILD_KICK: return SendName(GuildKickRequest{.transaction = transaction}, name);
    case GUILD_LEAVE_ALLIANCE: return TopicSend(GuildLeaveAllianceRequest{.transaction = transaction});
    case GUILD_PROMOTE: return SendName(GuildPromoteRequest{.transaction = transaction}, name);
    case GUILD_CANCEL_GUILD_INVITE:
        return SendName(GuildCancelInviteRequest{.transaction = transaction, .kind = GUILD}, name);
    case GUILD_CANCEL_GUEST:
        return SendName(GuildCancelInviteRequest{.transaction = transaction, .kind = GUEST}, name);
    case GUILD_REQUESTS: break;
    }
    return false;
}

bool GuildCliSetMotd(const char16_t * text) {
    GuildSetMotdRequest ask = {};
    u32 length = 0;
    while (length + 1 < GUILD_MOTD_CHARS && text[length]) ++length;
    std::copy_n(text, length, ask.text);
    return TopicSend(ask);
}
