// gldcli.h - the player's guild, its members and allies, and what is known of other guilds. Guild 0 is the player's own.
//
// A guild grows: with its status it gets a tabard, then a hall. The leaders of allied guilds have a role among them.
// What the player asks for is a request with a number of his own; GuildRequestCompleted tells what became of it. What his rank
// does not allow is answered at once, and never sent.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/state/topictypes.h"

// Characters, with the terminator.
constexpr u32 GUILD_NAME_CHARS = 32, GUILD_TAG_CHARS = 8, GUILD_MEMBER_NAME_CHARS = 20,
              GUILD_MOTD_CHARS = 256;

struct GuildTabard {  // as it is stored and sent; colours are packed (constcolor.h)
    u32 background;
    u32 patternColor;
    u32 emblemColor;
    u32 pattern;  // below GUILD_PATTERNS
    u32 variant;  // below GUILD_PATTERN_VARIANTS
    u32 emblem;
    u32 flags;
};
static_assert(sizeof(GuildTabard) == 28);
bool GuildTabardIsSound(const GuildTabard & tabard);  // what a server sent

// --- Guilds

// No guild, member or invitation has a number from here on: lists use them.
constexpr u32 GUILD_FIRST_RESERVED_ID = ~0u - 15;
constexpr u32 GUILD_STATUS_TABARD = 20, GUILD_STATUS_HALL = 40;  // from this status on
constexpr u32 GUILD_NO_FACTION = 4;
constexpr u32 GUILD_SHARES_HALL = 0x1;  // a flag: its hall belongs to others as well

enum GuildRole : u32 {  // in an alliance
    GUILD_NOT_ALLIED,
    GUILD_ALLY_INVITED,
    GUILD_ALLY,
    GUILD_ALLY_LEADER,
};
struct GuildRecord {
    u32 guild;
    char16_t name[GUILD_NAME_CHARS];
    char16_t tag[GUILD_TAG_CHARS];
    u32 status;
    u32 faction;  // points that it has given
    u32 flags;    // GUILD_IS_...
    u32 role;     // a GuildRole
    u64 joined;   // the alliance; 0: nobody knows
    NetKey key;   // by which one travels to its hall
    GuildTabard tabard;
};
struct GuildSummary {  // of the player's own
    u32 wins;
    u32 rating;
    u32 place;  // among all guilds; 0: none
    i32 territory;
    u32 faction;        // whom the alliance stands by, or GUILD_NO_FACTION,
    u32 factionAmount;  // and how much it has done for it
    u32 hallMap;
};

bool GuildCliHasData();                      // something was told, if only that he has none
u32 GuildCliGetPlayerGuildId();              // 0: none
const GuildRecord * GuildCliGet(u32 guild);  // null: nobody knows it
bool GuildCliIsKnown(u32 guild);
const char16_t * GuildCliGetName(u32 guild);  // these two null when it is not known
const char16_t * GuildCliGetTag(u32 guild);
const GuildTabard * GuildCliGetTabard(u32 guild);  // null: it has none yet
u32 GuildCliGetStatus(u32 guild);
bool GuildCliGetHallKey(u8 (*key)[16]);  // false: the player's guild has no hall
u32 GuildCliGetHallMap();                // or MISSIONS
GuildSummary GuildCliGetSummary();

const GuildRecord * GuildCliNextAllianceGuild(u32 * cursor);  // from 0; null: no more
const GuildRecord * GuildCliGetAllianceLeader();              // or null
bool GuildCliIsAlly(u32 guild);                               // whoever was only invited is none yet
bool GuildCliIsAllianceLeader();                              // the player: leader of the guild that leads

// --- Members

enum GuildRank : u32 {
    GUILD_GUEST = 1,
    GUILD_INVITED,
    GUILD_MEMBER,
    GUILD_OFFICER,
    GUILD_LEADER,
    GUILD_RANKS,
};
struct GuildMember {
    u32 member;
    char16_t accountName[GUILD_MEMBER_NAME_CHARS];
    char16_t characterName[GUILD_MEMBER_NAME_CHARS];  // of late
    char16_t inviter[GUILD_MEMBER_NAME_CHARS];
    char16_t note[64];
    u32 rank;        // a GuildRank
    u32 status;      // a FriendStatus
    u64 since;       // he belongs to it, or was invited
    u32 minutes;     // he was away when this came,
    u32 receivedMs;  // by the process's clock
};
u32 GuildCliGetPlayerRank();  // 0: no guild
const GuildMember * GuildCliGetMember(u32 member);
const GuildMember * GuildCliNextMember(u32 * cursor);  // from 0; null: no more
u32 GuildCliCountFullMembers();                        // from GUILD_MEMBER on

// --- What is said in it

struct GuildMotd {
    const char16_t * text;  // both as they were typed
    const char16_t * author;
};
GuildMotd GuildCliGetMotd();
const CodedChar * GuildCliGetHistoryEntry(u32 index, u64 * time);  // from the oldest; null: no more

// --- Invitations

enum GuildInviteKind : u32 {
    GUILD_INVITE_ALLIANCE,
    GUILD_INVITE_GUEST,
    GUILD_INVITE_MEMBER,
    GUILD_INVITE_KINDS,
};
struct GuildInvitation {  // to the player, or to his guild
    u32 index;
    u32 kind;  // a GuildInviteKind
    char16_t guildName[GUILD_NAME_CHARS];
    char16_t guildTag[GUILD_TAG_CHARS];
    char16_t inviter[GUILD_MEMBER_NAME_CHARS];
    NetKey key;  // of the guild's hall
    bool isVisit;
    u64 sent;
    u32 minutes;  // it was old when it came,
    u32 receivedMs;
};
const GuildInvitation * GuildCliGetInvitation(u32 index);
const GuildInvitation * GuildCliNextInvitation(u32 * cursor);

// --- Requests

enum GuildRequest : u32 {
    GUILD_DEMOTE = 1,
    GUILD_SET_LEADER,
    GUILD_DISBAND,
    GUILD_ACCEPT_ALLIANCE,  // or to be a guest
    GUILD_ACCEPT_MEMBERSHIP,
    GUILD_INVITE_GUILD,
    GUILD_DECLINE_ALLIANCE,
    GUILD_DECLINE_MEMBERSHIP,
    GUILD_INVITE_AS_MEMBER,
    GUILD_INVITE_AS_GUEST,
    GUILD_CANCEL_INVITE,
    GUILD_REMOVE_GUILD,
    GUILD_KICK,
    GUILD_LEAVE_ALLIANCE,
    GUILD_LEAVE,
    GUILD_PROMOTE,
    GUILD_CANCEL_GUILD_INVITE,
    GUILD_CANCEL_GUEST,
    GUILD_REQUESTS,
};
enum GuildResult : u32 {  // what becomes of a request
    GUILD_RESULT_DONE,
    GUILD_RESULT_UNKNOWN_GUILD = 3,
    GUILD_RESULT_OTHER_FACTION,
    GUILD_RESULT_IN_OTHER_ALLIANCE,
    GUILD_RESULT_NO_LEADER,
    GUILD_RESULT_TOO_SMALL,  // for an alliance, or for guests
    GUILD_RESULT_HAS_ALLIES = 10,
    GUILD_RESULT_BUSY,
    GUILD_RESULT_UNKNOWN_PLAYER,  // has this name
    GUILD_RESULT_ALLIED,          // when a guild shall be removed: it is not
    GUILD_RESULT_ALREADY_MEMBER,
    GUILD_RESULT_IN_OTHER_GUILD,  // of a guild: it was invited already
    GUILD_RESULT_ALREADY_INVITED,
    GUILD_RESULT_NO_INVITATION,
    GUILD_RESULT_FULL,
    GUILD_RESULT_NOT_A_MEMBER,
    GUILD_RESULT_IS_LEADER,  // the guild, or its alliance: he cannot leave
    GUILD_RESULT_REFUSES_INVITES,
    GUILD_RESULT_ALLIANCE_FULL,
    GUILD_RESULT_NOT_ENOUGH_GOLD,
    GUILD_RESULT_RANK_TOO_LOW = 25,     // his own is too low
    GUILD_RESULT_TARGET_RANK_TOO_HIGH,  // the other one's
    GUILD_RESULT_RANK_LIMIT = 29,
};

// name: of the member or the guild; number: of the invitation, or of the guild that is removed. False: nothing was sent.
bool GuildCliSendRequest(GuildRequest request, u32 transaction, const char16_t * name, u32 number = 0);
bool GuildCliSetMotd(const char16_t * text);  // a refusal is GuildRequestCompleted{0, ...}

// --- Events

struct AllyChanged {  // or added
    const GuildRecord * guild;
};
struct AllyRemoved {
    u32 guild;
};
struct AlliesCleared {};
struct GuildLoaded {  // the player's own
    const char16_t * name;
    const char16_t * tag;
    const GuildTabard * tabard;
};
struct GuildCleared {};
struct GuildReplaced {};
struct GuildRankChanged {
    u32 rank;
};
struct GuildTabardChanged {
    u32 guild;
};
struct GuildDataChanged {
    u32 guild;
};
struct GuildRatingChanged {};
struct GuildHistoryAdded {
    u64 time;
    const CodedChar * text;
};
struct GuildFactionChanged {
    u32 faction, amount;
};
struct GuildInvited {
    const GuildInvitation * invitation;
};
struct GuildInviteRemoved {
    u32 index;
};
struct GuildStatusChanged {
    u32 guild, status;
};
struct GuildMemberAdded {
    const GuildMember * member;
};
struct GuildMemberRemoved {
    u32 member;
};
struct GuildMemberChanged {
    const GuildMember * member;
    u32 previousStatus;
};
struct GuildHallChanged {};
struct GuildMotdChanged {
    const char16_t * text;
    const char16_t * author;
};
struct GuildRequestCompleted {
    u32 transaction, result;
};
struct GuildNameChanged {};
