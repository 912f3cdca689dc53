#include "qv/account/acctcliunlock.h"
#include "qv/const/constitem.h"
#include "qv/state/topic.h"

const TopicMessages ACCTCLIUNLOCK_MESSAGES = {};

bool AcctCliIsSkillUnlocked(u32) { return false; }
bool AcctCliGetUnlockDescription(u32 unlock, u32, const CodedChar ** title, const CodedChar ** text) {
    const ConstPvpUnlock & row = ConstItemPvpGetUnlock(unlock);
    if (row.nameText == TEXT_UNKNOWN) return false;
    *title = TextEncode(row.nameText);
    if (text) *text = row.descriptionText == TEXT_EMPTY ? nullptr : TextEncode(row.descriptionText);
    return true;
}
