#include "qv/item/itclistorage.h"
#include "qv/state/topic.h"

const TopicMessages ITCLISTORAGE_MESSAGES = {};

u32 ItemCliGetStorageGold() { return 0; }
