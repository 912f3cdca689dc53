#include "qv/char/chclistat.h"
#include "qv/state/topic.h"

const TopicMessages CHCLISTAT_MESSAGES = {};

u32  CharCliStatGet(CharStat) { return 0; }
void CharCliGetLevelRange(u32, u32 * first, u32 * term) {
    *first = 0;
    *term = 0xFFFFFFFF;
}
