#include "qv/const/constcredits.h"

static constexpr ConstCredits ROWS[CONST_CREDITS] = {
// sorted by chapter
#include <table/credits.inc>
};

const ConstCredits * ConstCreditsNext(u32 chapter, u32 * cursor) {
    u32 index = *cursor;
    if (!index)  // 0: find the chapter's first row
        while (index < CONST_CREDITS && ROWS[index].chapter != chapter) ++index;
    if (index >= CONST_CREDITS || ROWS[index].chapter != chapter) return nullptr;
    *cursor = index + 1;
    return &ROWS[index];
}
