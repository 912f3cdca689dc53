// chclititle.h - titles that a character has earned, and the one that is displayed.
//
// A title has many tiers, each with a name; points lead from one to the next. Other players see a tier's name below
// the character's.
#pragma once
#include "qv/state/topictypes.h"

enum TitleFlag : u32 {
    TITLE_IN_PERMILLE = 0x1,  // points are tenths of a percent
    // Displayed with the points that the next tier needs; never combined with TITLE_IN_PERMILLE.
    TITLE_SHOWS_NEXT = 0x2,
};
constexpr u32 TITLE_NO_POINTS = ~0u;

struct TitleRecord {
    u32 flags;
    u32 points;
    u32 tier;  // the current tier
    u32 tierPoints;
    u32 nextTier;
    u32 nextTierPoints;  // TITLE_NO_POINTS: no further tier
    u32 maxRank;
    u32 firstShownTier;
    // Both texts take the points as a parameter; `name` also takes the tier's name, before the points.
    const CodedChar * label;
    const CodedChar * name;
};
struct TitleTier {
    u32 flags;  // TITLE_IN_PERMILLE: the rank is in tenths
    u32 rank;   // 0: no rank yet
    const CodedChar * name;
};
const TitleRecord * CharCliTitleGet(u32 title);   // null: no points for this title
const TitleTier * CharCliTitleTierGet(u32 tier);  // null: unknown
i32 CharCliTitleNext(u32 * cursor);  // only titles with points; start with cursor 0; -1 at the end

// Returns null if the tier is unknown.
enum TitleNameForm : u32 {
    TITLE_NAME,
    TITLE_NAME_AND_RANK
};
const CodedChar * CharCliTitleTierName(u32 tier, bool isWoman, TitleNameForm form = TITLE_NAME);
const CodedChar * CharCliTitleFormatPoints(u32 flags, u32 points);

u32 CharCliPlayerGetDisplayedTitle(PlayerId player);  // a tier; 0: none
bool CharCliTitleSetDisplayed(u32 title);             // DisplayedTitleChanged follows
bool CharCliTitleClearDisplayed();

void CharCliForgetTitle(PlayerId player);  // when a player leaves

// --- events ---

struct DisplayedTitleChanged {
    PlayerId player;
    u32 tier;
};
struct TitleChanged {
    u32 title;
};
