// ptrows.h - what the lists of a party are made of: a row for each member, and for each party that is invited or invites.
//
// A row is given the party and whom it shows, and follows him by itself. When the player picks it, it says so with
// a PtMemberSelection; whether it is the chosen one, it learns by PtSelect (ptutil.h).
#pragma once
#include "qv/ui/game/party/ptutil.h"

struct PtRow {  // createParam
    u32 party;
    u32 id;  // a player, an agent, or a party
};
void PtPlayerProc(const FrameMsg & msg);  // with his heroes below him
void PtHeroProc(const FrameMsg & msg);
void PtHenchmanProc(const FrameMsg & msg);
void PtTeamAgentProc(const FrameMsg & msg);  // a pet or a minion
void PtPartyEntryProc(const FrameMsg & msg);

// Styles of rows with bars: as those of a roster (ptroster.h).
constexpr u32 PT_ROW_STYLES = 0x7000;
constexpr u32 PT_ENTRY_INVITES = 0x8000;  // the party has invited the player's, and not the reverse

struct PtPetFound {};  // told by PtTeamAgentProc: it has turned out to be the player's own

// Opens and closes the window in which a hero or a pet is commanded. A toggle (ctlbtn.h) with a number.
void PtAgentCommanderBtnProc(const FrameMsg & msg);
void PtAgentCommanderBtnSetNumber(FrameId btn, u32 number);

u32 PtStatusStyles(FrameId row);
void PtStatusBarProc(const FrameMsg & msg);  // gmagentstatus.h, as high as rows are

// "W/M12 Name", a line of a tip or of a list. Names as people typed them go through GmEscapeMarkup first.
const CodedChar * PtMemberLine(const CodedChar * professions, const CodedChar * name, bool isHero = false);
