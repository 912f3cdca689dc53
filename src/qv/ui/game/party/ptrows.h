// ptrows.h - rows of a party's roster: one per member, and one per invitation.
//
// A row updates itself. When the player clicks on it, it notifies with a PtMemberSelection. PtSelect (ptutil.h)
// highlights it or removes the highlight.
#pragma once
#include "qv/ui/game/party/ptutil.h"

struct PtRow {  // createParam
    u32 party;
    u32 id;  // a player, an agent, or a party
};
void PtPlayerProc(const FrameMsg & msg);  // including the player's heroes
void PtHeroProc(const FrameMsg & msg);
void PtHenchmanProc(const FrameMsg & msg);
void PtTeamAgentProc(const FrameMsg & msg);  // a pet or a minion
void PtPartyEntryProc(const FrameMsg & msg);

// Mask of the styles that rows have in common with the roster (ptroster.h).
constexpr u32 PT_ROW_STYLES = 0x7000;
constexpr u32 PT_ENTRY_INVITES = 0x8000;  // the party wants to join; without this style, it was invited

struct PtPetFound {};  // notification of PtTeamAgentProc: the agent is the player's pet

// A toggle button with a number, for the command window of a hero or a pet.
void PtAgentCommanderBtnProc(const FrameMsg & msg);
void PtAgentCommanderBtnSetNumber(FrameId btn, u32 number);

u32 PtGetStatusStyles(FrameId row);
void PtStatusBarProc(const FrameMsg & msg);  // based on gmagentstatus.h

// "W/M12 Name", for tips and lists. The caller must escape names of players (GmEscapeMarkup).
const CodedChar * PtFormatMember(const CodedChar * professions, const CodedChar * name);
const CodedChar * PtFormatHero(const CodedChar * professions, const CodedChar * name);
