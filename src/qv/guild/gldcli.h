// gldcli.h - the player's guild, its members and allies, and data on other guilds. Guild 0 is the player's own.
//
// With a rising status, a guild receives a tabard, then a hall. Allied guilds have a role in their alliance. Each
// request has a transaction number; GuildRequestCompleted reports its result. Requests that the player's rank does
// not allow are refused immediately, without asking the server.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/state/topictypes.h"

constexpr u32 OWN_GUILD = 0;  // as a guild's id: the guild of the player

// Sizes in characters, including the terminator.
constexpr u32 GUILD_NAME_CHARS = 32, GUILD_TAG_CHARS = 8, GUILD_MEMBER_NAME_CHARS = 20,
              GUILD_MOTD_CHARS = 256;

struct GuildTabard {  // the stored and transmitted format; colours are packed (constcolor.h)
    u32 background;
    u32 patternColor;
    u32 emblemColor;
    u32 pattern;
    u32 variant;  // below GUILD_PATTERN_VARIANTS
    u32 emblem;
    u32 flags;
};
static_assert(sizeof(GuildTabard) == 28);
bool GuildTabardIsValid(const GuildTabard & tabard);  // for tabards that a server has sent

// --- guilds ---

// Ids from here on are used by lists for entries of their own.
constexpr u32 GUILD_FIRST_RESERVED_ID = ~0u - 15;
constexpr u32 GUILD_STATUS_TABARD = 20, GUILD_STATUS_HALL = 40;  // minimum status
constexpr u32 GUILD_NO_FACTION = 4;
constexpr u32 GUILD_SHARES_HALL = 0x1;  // a flag: other guilds use the same hall

enum GuildRole : u32 {  // in an alliance
    GUILD_NOT_ALLIED,
    GUILD_ALLY_INVITED,
    GUILD_ALLY,
    GUILD_ALLY_LEADER,
};
struct GuildRecord {
    u32 guildId;
    char16_t name[GUILD_NAME_CHARS];
    char16_t tag[GUILD_TAG_CHARS];
    u32 status;
    u32 factionPoints;  // donated points
    u32 flags;          // GUILD_SHARES_HALL
    u32 role;           // GuildRole
    u64 allianceTime;   // when the guild joined the alliance; 0: unknown
    NetKey hallKey;     // for travel to the guild's hall
    GuildTabard tabard;
};
struct GuildSummary {  // of the player's own guild
    u32 wins;
    u32 rating;
    u32 ladderRank;  // 0: none
    i32 territory;
    u32 faction;        // the faction that the alliance supports, or GUILD_NO_FACTION
    u32 factionPoints;  // points that the alliance has earned for it
    u32 hallMap;
};

bool GuildCliHasData();                      // true once the server has sent the guild, or that there is none
u32 GuildCliGetPlayerGuildId();              // 0: none
const GuildRecord * GuildCliGet(u32 guild);  // null: unknown
bool GuildCliIsKnown(u32 guild);
const char16_t * GuildCliGetName(u32 guild);       // null: unknown
const char16_t * GuildCliGetTag(u32 guild);        // null: unknown
const GuildTabard * GuildCliGetTabard(u32 guild);  // null: none yet
u32 GuildCliGetStatus(u32 guild);
bool GuildCliGetHallKey(u8 (*key)[16]);  // false: the player's guild has no hall
u32 GuildCliGetHallMap();                // NO_MAP: no hall
GuildSummary GuildCliGetSummary();

const GuildRecord * GuildCliNextAllianceGuild(u32 * cursor);  // start with cursor 0; null: no more
const GuildRecord * GuildCliGetAllianceLeader();              // null: none
bool GuildCliIsAlly(u32 guild);                               // false for guilds that are only invited
bool GuildCliIsAllianceLeader();  // the player leads the guild that leads the alliance

// --- members ---

enum GuildRank : u32 {
    GUILD_GUEST = 1,
    GUILD_INVITED,
    GUILD_MEMBER,
    GUILD_OFFICER,
    GUILD_LEADER,
    GUILD_RANKS,
};
struct GuildMember {
    u32 memberId;
    char16_t accountName[GUILD_MEMBER_NAME_CHARS];
    char16_t characterName[GUILD_MEMBER_NAME_CHARS];  // the last one
    char16_t inviter[GUILD_MEMBER_NAME_CHARS];
    char16_t note[64];
    u32 rank;               // GuildRank
    u32 status;             // FriendStatus
    u64 joinTime;           // date of joining, or of the invitation
    u32 minutesSinceLogin;  // since the last login, at the time of receivedMs
    u32 receivedMs;         // TimeGetMs
};
u32 GuildCliGetPlayerRank();  // 0: no guild
const GuildMember * GuildCliGetMember(u32 member);
const GuildMember * GuildCliNextMember(u32 * cursor);  // start with cursor 0; null: no more
u32 GuildCliCountFullMembers();                        // rank GUILD_MEMBER or higher

// --- messages within the guild ---

struct GuildMotd {
    const char16_t * text;    // plain text
    const char16_t * author;  // plain text
};
GuildMotd GuildCliGetMotd();
// Index 0 is the oldest entry; null: no more.
const CodedChar * GuildCliGetHistoryEntry(u32 index, u64 * time);

// --- invitations ---

enum GuildInviteKind : u32 {
    GUILD_INVITE_ALLIANCE,
    GUILD_INVITE_GUEST,
    GUILD_INVITE_MEMBER,
    GUILD_INVITE_KINDS,
};
struct GuildInvitation {  // for the player, or for the player's guild
    u32 index;
    u32 kind;  // GuildInviteKind
    char16_t guildName[GUILD_NAME_CHARS];
    char16_t guildTag[GUILD_TAG_CHARS];
    char16_t inviter[GUILD_MEMBER_NAME_CHARS];
    NetKey hallKey;  // for travel to the guild's hall
    bool isForGuest;
    u64 sentTime;
    u32 ageMinutes;  // age of the invitation at the time of receivedMs
    u32 receivedMs;
};
const GuildInvitation * GuildCliGetInvitation(u32 index);
const GuildInvitation * GuildCliNextInvitation(u32 * cursor);

// --- requests ---

enum GuildRequest : u32 {
    GUILD_DEMOTE = 1,
    GUILD_SET_LEADER,
    GUILD_DISBAND,
    GUILD_ACCEPT_ALLIANCE,  // also accepts guest invitations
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
enum GuildResult : u32 {
    GUILD_RESULT_DONE,
    GUILD_RESULT_UNKNOWN_GUILD = 3,
    GUILD_RESULT_OTHER_FACTION,
    GUILD_RESULT_IN_OTHER_ALLIANCE,
    GUILD_RESULT_NO_LEADER,
    GUILD_RESULT_TOO_SMALL,  // for an alliance, or for guests
    GUILD_RESULT_HAS_ALLIES = 10,
    GUILD_RESULT_BUSY,
    GUILD_RESULT_UNKNOWN_PLAYER,  // no player has this name
    GUILD_RESULT_ALLIED,          // the guild to remove is not an ally
    GUILD_RESULT_ALREADY_MEMBER,
    GUILD_RESULT_IN_OTHER_GUILD,  // for guilds: already invited
    GUILD_RESULT_ALREADY_INVITED,
    GUILD_RESULT_NO_INVITATION,
    GUILD_RESULT_FULL,
    GUILD_RESULT_NOT_A_MEMBER,
    GUILD_RESULT_IS_LEADER,  // of the guild or the alliance, and cannot leave
    GUILD_RESULT_REFUSES_INVITES,
    GUILD_RESULT_ALLIANCE_FULL,
    GUILD_RESULT_NOT_ENOUGH_GOLD,
    GUILD_RESULT_RANK_TOO_LOW = 25,     // the player's own rank
    GUILD_RESULT_TARGET_RANK_TOO_HIGH,  // the other member's rank
    GUILD_RESULT_RANK_LIMIT = 29,
};

// name: a member or a guild; number: an invitation, or the guild to remove. Returns false if nothing was sent.
bool GuildCliSendRequest(GuildRequest request, u32 transaction, const char16_t * name, u32 number = 0);
bool GuildCliSetMotd(const char16_t * text);  // a refusal is reported as GuildRequestCompleted{0, ...}

// --- events ---

struct AllyChanged {  // changed or added
    const GuildRecord * guild;
};
struct AllyRemoved {
    u32 guild;
};
struct AlliesCleared {};
struct GuildLoaded {  // the player's own guild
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
    u32 faction, factionPoints;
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
