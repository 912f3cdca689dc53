// gldcli.h - the player's guild, its members and allies, and what is known of other guilds. Guild 0 is the
// player's own.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/state/gameevents.h"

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

struct GuildMember {
    u32      member;
    char16_t accountName[20];
    char16_t characterName[20];  // of late
    u32      rank;
    u32      status;  // a FriendStatus
    u32      map;
    u32      lastSeen;  // minutes since 2001
};

struct GuildInvitation {  // to the player, or to his guild
    char16_t guildName[32];
    u32      kind;  // 0 into a guild; 1 from, 2 to an alliance
    char16_t inviter[32];
};

struct GuildRecord {
    u32      guild;
    char16_t name[32];
    char16_t tag[8];
    u32      status;
    u32      faction;
};

u32                 GuildCliGetPlayerGuildId();  // 0: none
bool                GuildCliIsKnown(u32 guild);
const char16_t *    GuildCliGetName(u32 guild);
const char16_t *    GuildCliGetTag(u32 guild);
const GuildTabard * GuildCliGetTabard(u32 guild);
bool                GuildCliGetKey(u32 guild, NetKey * key);
u32                 GuildCliGetStatus(u32 guild);
bool                GuildCliTestFlag(u32 guild, u32 flag);
u32                 GuildCliGetCount(u32 guild);
u32                 GuildCliGetValue(u32 index);       // three of them
const GuildMember * GuildCliNextMember(u32 * cursor);  // from 0; null: no more
const GuildRecord * GuildCliNextAllianceGuild(u32 * cursor);
const char16_t *    GuildCliEnumNames(u32 * cursor);
void                GuildCliRefresh();
