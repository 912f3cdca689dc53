// gldcli.h - the player's guild, other visible guilds, invitations, and requests to the guild.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/guild/gldcli.h"
#include "qv/state/topics.h"

struct OwnGuildMsg {  // guild 0: the player has no guild
    MSG_ID(TopicMsgId(TOPIC_GLDCLI, 0));
    MSG_U32(guild);
    MSG_U8(rank);
    MSG_U32(wins);
    MSG_U32(rating);
    MSG_U32(ladderRank);
    MSG_U32(territory);
    MSG_U8(faction);
    MSG_U32(factionPoints);
    MSG_U16(hallMap);
};
struct GuildMsg {  // the guilds of all players in this instance, and all allied guilds
    MSG_ID(TopicMsgId(TOPIC_GLDCLI, 1));
    MSG_U32(guild);
    MSG_TEXT(name, GUILD_NAME_CHARS);
    MSG_TEXT(tag, GUILD_TAG_CHARS);
    MSG_U8(status);
    MSG_U32(factionPoints);
    MSG_U8(flags);
    MSG_U8(role);
    MSG_U64(allianceTime);
    MSG_STRUCT(NetKey, hallKey);
    MSG_STRUCT(GuildTabard, tabard);
};
struct GuildMemberMsg {
    MSG_ID(TopicMsgId(TOPIC_GLDCLI, 2));
    MSG_U32(member);
    MSG_TEXT(accountName, GUILD_MEMBER_NAME_CHARS);
    MSG_TEXT(characterName, GUILD_MEMBER_NAME_CHARS);
    MSG_TEXT(inviter, GUILD_MEMBER_NAME_CHARS);
    MSG_TEXT(note, 64);
    MSG_U8(rank);
    MSG_U8(status);
    MSG_U64(joinTime);
    MSG_U32(minutesSinceLogin);
};
struct GuildMemberRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_GLDCLI, 3));
    MSG_U32(member);
};
struct GuildInvitationMsg {
    MSG_ID(TopicMsgId(TOPIC_GLDCLI, 4));
    MSG_U32(index);
    MSG_U8(kind);
    MSG_TEXT(guildName, GUILD_NAME_CHARS);
    MSG_TEXT(guildTag, GUILD_TAG_CHARS);
    MSG_TEXT(inviter, GUILD_MEMBER_NAME_CHARS);
    MSG_STRUCT(NetKey, hallKey);
    MSG_U8(isForGuest);
    MSG_U64(sentTime);
    MSG_U32(ageMinutes);
};
struct GuildInvitationRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_GLDCLI, 5));
    MSG_U32(index);
};
struct GuildMotdMsg {
    MSG_ID(TopicMsgId(TOPIC_GLDCLI, 6));
    MSG_TEXT(text, GUILD_MOTD_CHARS);
    MSG_TEXT(author, GUILD_MEMBER_NAME_CHARS);
};
struct GuildHistoryMsg {
    MSG_ID(TopicMsgId(TOPIC_GLDCLI, 7));
    MSG_U64(time);
    MSG_TEXT(text, 128);  // coded
};
struct GuildResultMsg {
    MSG_ID(TopicMsgId(TOPIC_GLDCLI, 8));
    MSG_U32(transaction);
    MSG_U8(result);  // GuildResult
};

// --- requests ---

struct GuildDemoteRequest {
    MSG_ID(186);
    MSG_U32(transaction);
    MSG_TEXT(name, GUILD_MEMBER_NAME_CHARS);
};
struct GuildSetLeaderRequest {
    MSG_ID(187);
    MSG_U32(transaction);
    MSG_TEXT(name, GUILD_MEMBER_NAME_CHARS);
};
struct GuildInviteRequest {
    MSG_ID(188);
    MSG_U32(transaction);
    MSG_U8(kind);  // 0: guild as an ally, 1: member, 2: guest
    MSG_TEXT(name, GUILD_NAME_CHARS);
};
struct GuildAcceptRequest {
    MSG_ID(189);
    MSG_U32(transaction);
    MSG_U32(index);
};
struct GuildDeclineRequest {
    MSG_ID(190);
    MSG_U32(transaction);
    MSG_U32(index);
};
struct GuildCancelMemberInviteRequest {
    MSG_ID(191);
    MSG_U32(transaction);
    MSG_TEXT(name, GUILD_MEMBER_NAME_CHARS);
};
struct GuildRemoveGuildRequest {
    MSG_ID(192);
    MSG_U32(transaction);
    MSG_U32(guild);
};
struct GuildKickRequest {
    MSG_ID(193);
    MSG_U32(transaction);
    MSG_TEXT(name, GUILD_MEMBER_NAME_CHARS);
};
struct GuildLeaveRequest {
    MSG_ID(194);
    MSG_U32(transaction);
};
struct GuildLeaveAllianceRequest {
    MSG_ID(195);
    MSG_U32(transaction);
};
struct GuildPromoteRequest {
    MSG_ID(196);
    MSG_U32(transaction);
    MSG_TEXT(name, GUILD_MEMBER_NAME_CHARS);
};
struct GuildSetMotdRequest {
    MSG_ID(197);
    MSG_U32(transaction);
    MSG_TEXT(text, GUILD_MOTD_CHARS);
};
struct GuildCancelInviteRequest {  // an invitation of a guild or a guest
    MSG_ID(198);
    MSG_U32(transaction);
    MSG_U8(kind);
    MSG_TEXT(name, GUILD_NAME_CHARS);
};
