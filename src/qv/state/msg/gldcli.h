// gldcli.h - the player's guild and those that he sees, invitations, and what he asks of it.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/guild/gldcli.h"
#include "qv/state/topics.h"

struct GuildTellOwn {  // guild 0: he has none
    MSG_ID(TopicMsg(TOPIC_GLDCLI, 0));
    MSG_U32(guild);
    MSG_U8(rank);
    MSG_U32(wins);
    MSG_U32(rating);
    MSG_U32(place);
    MSG_U32(territory);
    MSG_U8(faction);
    MSG_U32(factionAmount);
    MSG_U16(hallMap);
};
struct GuildTellGuild {  // any that somebody here belongs to, and all allies
    MSG_ID(TopicMsg(TOPIC_GLDCLI, 1));
    MSG_U32(guild);
    MSG_TEXT(name, GUILD_NAME);
    MSG_TEXT(tag, GUILD_TAG);
    MSG_U8(status);
    MSG_U32(faction);
    MSG_U8(flags);
    MSG_U8(role);
    MSG_U64(joined);
    MSG_STRUCT(NetKey, key);
    MSG_STRUCT(GuildTabard, tabard);
};
struct GuildTellMember {
    MSG_ID(TopicMsg(TOPIC_GLDCLI, 2));
    MSG_U32(member);
    MSG_TEXT(accountName, GUILD_PERSON);
    MSG_TEXT(characterName, GUILD_PERSON);
    MSG_TEXT(inviter, GUILD_PERSON);
    MSG_TEXT(note, 64);
    MSG_U8(rank);
    MSG_U8(status);
    MSG_U64(since);
    MSG_U32(minutes);
};
struct GuildTellMemberGone {
    MSG_ID(TopicMsg(TOPIC_GLDCLI, 3));
    MSG_U32(member);
};
struct GuildTellInvitation {
    MSG_ID(TopicMsg(TOPIC_GLDCLI, 4));
    MSG_U32(index);
    MSG_U8(kind);
    MSG_TEXT(guildName, GUILD_NAME);
    MSG_TEXT(guildTag, GUILD_TAG);
    MSG_TEXT(inviter, GUILD_PERSON);
    MSG_STRUCT(NetKey, key);
    MSG_U8(isVisit);
    MSG_U64(sent);
    MSG_U32(minutes);
};
struct GuildTellInvitationGone {
    MSG_ID(TopicMsg(TOPIC_GLDCLI, 5));
    MSG_U32(index);
};
struct GuildTellMotd {
    MSG_ID(TopicMsg(TOPIC_GLDCLI, 6));
    MSG_TEXT(text, GUILD_MOTD);
    MSG_TEXT(author, GUILD_PERSON);
};
struct GuildTellHistory {
    MSG_ID(TopicMsg(TOPIC_GLDCLI, 7));
    MSG_U64(time);
    MSG_TEXT(text, 128);  // coded
};
struct GuildTellAnswer {
    MSG_ID(TopicMsg(TOPIC_GLDCLI, 8));
    MSG_U32(transaction);
    MSG_U8(result);  // GuildResult
};

// --- what he asks for

struct GuildAskDemote {
    MSG_ID(186);
    MSG_U32(transaction);
    MSG_TEXT(name, GUILD_PERSON);
};
struct GuildAskSetLeader {
    MSG_ID(187);
    MSG_U32(transaction);
    MSG_TEXT(name, GUILD_PERSON);
};
struct GuildAskInvite {
    MSG_ID(188);
    MSG_U32(transaction);
    MSG_U8(kind);  // 0 a guild, 1 a member, 2 a guest
    MSG_TEXT(name, GUILD_NAME);
};
struct GuildAskAccept {
    MSG_ID(189);
    MSG_U32(transaction);
    MSG_U32(index);
};
struct GuildAskDecline {
    MSG_ID(190);
    MSG_U32(transaction);
    MSG_U32(index);
};
struct GuildAskCancelInvite {
    MSG_ID(191);
    MSG_U32(transaction);
    MSG_TEXT(name, GUILD_PERSON);
};
struct GuildAskRemoveGuild {
    MSG_ID(192);
    MSG_U32(transaction);
    MSG_U32(guild);
};
struct GuildAskKick {
    MSG_ID(193);
    MSG_U32(transaction);
    MSG_TEXT(name, GUILD_PERSON);
};
struct GuildAskLeave {
    MSG_ID(194);
    MSG_U32(transaction);
};
struct GuildAskLeaveAlliance {
    MSG_ID(195);
    MSG_U32(transaction);
};
struct GuildAskPromote {
    MSG_ID(196);
    MSG_U32(transaction);
    MSG_TEXT(name, GUILD_PERSON);
};
struct GuildAskSetMotd {
    MSG_ID(197);
    MSG_U32(transaction);
    MSG_TEXT(text, GUILD_MOTD);
};
struct GuildAskCancel {  // an invitation of a guild, or of a guest
    MSG_ID(198);
    MSG_U32(transaction);
    MSG_U8(kind);
    MSG_TEXT(name, GUILD_NAME);
};
