// guildint.h - the pages of the guild window, and their common parts.
//
// Players without a guild only see their invitations. The others have pages for members, messages and history,
// invitations, and the alliance. The pages read the state of the guild (qv/guild) and handle its events.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"
#include "qv/guild/gldcli.h"
#include "qv/ui/game/controls/gmgrouplist.h"

void GuildRosterProc(const FrameMsg & msg);
void GuildStatusProc(const FrameMsg & msg);   // message of the day, history
void GuildInvitesProc(const FrameMsg & msg);  // invitations to the player
void GuildAllianceProc(const FrameMsg & msg);

// A list of all received invitations of one kind, with buttons to answer them. createParam: const GuildInviteKind *
void GuildInviteListProc(const FrameMsg & msg);

// A text field and a button to invite a player or a guild by name. createParam: const GuildRequest *,
// GUILD_INVITE_...
void GuildInviteEditProc(const FrameMsg & msg);

// --- State that is kept until another account logs in

struct GuildContext {
    i32 page = 0;
    u32 closedRankMask = 0;  // closed groups of members; bit n = rank n
    u32 closedRoleMask = 0;  // closed groups of allied guilds; bit n = role n
};
GuildContext & GuildContextGet();

// --- Lists

// A group can end with a hint about inviting others, and a GuildInviteEditProc.
struct GuildInviteRows {
    u32 hint;                      // text ID; 0: no hint
    bool canInvite;                // false: an empty group shows no hint
    const GuildRequest * request;  // for GuildInviteEditProc; null: no text field
};
void GuildListUpdateInviteRows(FrameId list, const GmGroupDesc & group, const GuildInviteRows & inviteRows);

// --- Texts

const CodedChar * GuildFormatName(const char16_t * name, const char16_t * tag);  // for texts with markup

// --- Halls

constexpr u32 WORLD_WITHOUT_HALL_TRAVEL = 1;  // players there cannot travel to guild halls yet
bool GuildIsInHall();                         // the player is in the hall of their own guild
void GuildTravelToHall(const u8 (&key)[16]);
