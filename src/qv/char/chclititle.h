// chclititle.h - titles: what a character is known for, and which of them he shows.
//
// A title is a way of many tiers, each with a name; points lead from one to the next. What others see under a name is a
// tier.
#pragma once
#include "qv/state/topictypes.h"

enum TitleFlag : u32 {
    TITLE_IN_TENTHS = 0x1,   // points count tenths of a percent
    TITLE_SHOWS_NEXT = 0x2,  // with the points that the next tier takes; not together with the other
};
constexpr u32 TITLE_NO_POINTS = ~0u;

struct TitleRecord {
    u32 flags;
    u32 points;
    u32 tier;  // reached
    u32 tierPoints;
    u32 nextTier;
    u32 nextTierPoints;  // TITLE_NO_POINTS: there is none
    u32 maxRank;
    u32 firstShownTier;
    const CodedChar * label;  // both take the points as a text; the name a tier's before them
    const CodedChar * name;
};
struct TitleTier {
    u32 flags;  // TITLE_IN_TENTHS: its rank counts tenths
    u32 rank;   // 0: it is none yet
    const CodedChar * name;
};
const TitleRecord * CharCliTitleGet(u32 title);   // null: he has no points for it
const TitleTier * CharCliTitleTierGet(u32 tier);  // null: unknown
i32 CharCliTitleNext(u32 * cursor);               // those with points. Begins with 0; -1 ends it

// null: unknown
const CodedChar * CharCliTitleTierName(u32 tier, bool isWoman, bool hasRank = false);
const CodedChar * CharCliTitleFormatPoints(u32 flags, u32 points);

u32 CharCliPlayerGetDisplayedTitle(PlayerId player);  // a tier; 0: none
bool CharCliTitleSetDisplayed(u32 title);             // DisplayedTitleChanged tells when it is
bool CharCliTitleClearDisplayed();

void CharCliForgetTitle(PlayerId player);  // of chcli.cpp: he has gone

// --- Events

struct DisplayedTitleChanged {
    PlayerId player;
    u32 tier;
};
struct TitleChanged {
    u32 title;
};
