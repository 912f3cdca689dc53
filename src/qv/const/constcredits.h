// constcredits.h - the game's credits, by chapter.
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

// The next row of a chapter; null after the last one. Start with cursor 0; afterwards it is the index of the next
// row.
const ConstCredits * ConstCreditsNext(u32 chapter, u32 * cursor);
