// constcredits.h - who made the game, by chapter.
#pragma once
#include "qv/const/const.h"

constexpr u32 CONST_CREDITS = 209;

struct ConstCredits {
    u32 chapter = ~0u;
    TextId headingText = TEXT_NONE;
    TextId subheadingText = TEXT_NONE;
    TextId centredText = TEXT_NONE;
    TextId pairedText = TEXT_NONE;
};

// The next row of a chapter, null behind the last. Start with a cursor of 0; then it is the row's number plus one.
const ConstCredits * ConstCreditsNext(u32 chapter, u32 * cursor);
