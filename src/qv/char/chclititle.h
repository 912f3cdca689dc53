// chclititle.h - titles: what a character is known for, and which of them he shows.
#pragma once
#include "qv/state/gameevents.h"

struct TitleRecord {
    u32               flags;
    u32               points;
    u32               tier;  // reached
    u32               tierPoints;
    u32               nextTier;
    u32               nextTierPoints;  // ~0: there is none
    u32               maxRank;
    u32               firstShownTier;
    const CodedChar * label;
    const CodedChar * name;
};
struct TitleTier {
    u32               flags;  // 1: it is none yet
    u32               rank;
    const CodedChar * name;
};
const TitleRecord * CharCliTitleGet(u32 title);     // null: he has no points for it
const TitleTier *   CharCliTitleTierGet(u32 tier);  // null: unknown

const CodedChar * CharCliTitleTierName(u32 tier, bool isWoman);
u32               CharCliPlayerGetDisplayedTitle(u32 player);  // a tier; 0: none
