#include "qv/guild/gldcli.h"
#include "qv/state/topic.h"

const TopicMessages GLDCLI_MESSAGES = {};

u32                 GuildCliGetPlayerGuildId() { return 0; }
bool                GuildCliIsKnown(u32) { return false; }
const char16_t *    GuildCliGetName(u32) { return nullptr; }
const char16_t *    GuildCliGetTag(u32) { return nullptr; }
const GuildTabard * GuildCliGetTabard(u32) { return nullptr; }
bool                GuildCliGetKey(u32, NetKey *) { return false; }
u32                 GuildCliGetStatus(u32) { return 0; }
bool                GuildCliTestFlag(u32, u32) { return false; }
u32                 GuildCliGetCount(u32) { return 0; }
u32                 GuildCliGetValue(u32) { return 0; }
const GuildMember * GuildCliNextMember(u32 *) { return nullptr; }
const GuildRecord * GuildCliNextAllianceGuild(u32 *) { return nullptr; }
const char16_t *    GuildCliEnumNames(u32 *) { return nullptr; }
void                GuildCliRefresh() {}
