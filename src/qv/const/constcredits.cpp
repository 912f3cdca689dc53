#include "qv/const/constcredits.h"

static constexpr ConstCredits ROWS[CONST_CREDITS] = {
// sorted by chapter
#include <table/credits.inc>
};

const ConstCredits * ConstCreditsNext(u32 chapter, u32 * cursor) {
    u32 at = *cursor;
    if (!at)
        while (at < CONST_CREDITS && ROWS[at].chapter != chapter) ++at;
    if (at >= CONST_CREDITS || ROWS[at].chapter != chapter) return nullptr;
    *cursor = at + 1;
    return &ROWS[at];
}
