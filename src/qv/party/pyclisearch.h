// pyclisearch.h - parties that look for others, henchmen on offer, and battles that a party can start.
#pragma once
#include "qv/state/gameevents.h"

const PartyListing * PartyCliGetSearchParty(u32 listing);
