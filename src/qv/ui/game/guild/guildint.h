// guildint.h - the pages of the guild window, and what they share.
//
// Without a guild the window tells of invitations; with one it has a page each for its members, what is said in it,
// invitations, and allies. The pages read the guild's state and follow its events.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"
#include "qv/guild/gldcli.h"
#include "qv/ui/game/controls/gmgrouplist.h"

void GuildRosterProc(const FrameMsg & msg);
void GuildStatusProc(const FrameMsg & msg);   // today's message, and the history
void GuildInvitesProc(const FrameMsg & msg);  // to the player
void GuildAllianceProc(const FrameMsg & msg);

// All invitations of one kind, with what one can answer. createParam: a const GuildInviteKind *
void GuildInviteListProc(const FrameMsg & msg);

// A name, and a button that invites whoever is called that. createParam: a const GuildRequest *, one of the three
void GuildInviteEditProc(const FrameMsg & msg);

// --- What the window remembers while the account plays

struct GuildContext {
    i32 page = 0;
    u32 closedRanks = 0;  // a bit each
    u32 closedRoles = 0;
};
GuildContext & GuildContextGet();

// --- Lists

// Behind the rows of a group stands a hint, and then perhaps a field to invite others.
struct GuildOffer {
    u32 hint;                      // a text, or 0: there is nothing to say
    bool canInvite;                // else the hint goes with the last row
    const GuildRequest * request;  // what the field asks for; null: not now
};
void GuildListOffer(FrameId list, const GmGroupDesc & group, const GuildOffer & offer);

// --- Texts

// As it was typed, in a marked-up text.
const CodedChar * GuildNameText(const char16_t * name, const char16_t * tag);

// --- Halls

constexpr u32 HOMELESS_WORLD = 1;  // who is there cannot leave for one yet
bool GuildIsInHall();              // the player, in that of his guild
void GuildTravelToHall(const u8 (&key)[16]);
