#include "qv/item/itcli.h"
#include "qv/state/topic.h"

const TopicMessages ITCLI_MESSAGES = {};

bool              ItemCliValidate(u32) { return false; }
ItemData          ItemCliGetData(u32) { return {}; }
u32               ItemCliGetQuantity(u32) { return 0; }
u32               ItemCliGetProfession(u32) { return 11; }
u32               ItemCliGetFormula(u32) { return ITEM_NO_FORMULA; }
u32               ItemCliGetGrip(u32) { return 0; }
u32               ItemCliGetDamageKind(u32) { return 14; }
const CodedChar * ItemCliGetName(u32, u32) { return nullptr; }
bool ItemCliGetDescription(u32, u32, u32, u32, const CodedChar **, const CodedChar **) { return false; }
const CodedChar * ItemCliGetElementName(u32) { return nullptr; }
bool              CharCliDropGold(u32) { return false; }
bool              CharCliDropItem(u32, u32) { return false; }
bool              CharCliDropOnAgent(u32, u32) { return false; }
