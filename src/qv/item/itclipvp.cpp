#include "qv/item/itclipvp.h"
#include "qv/state/topic.h"

const TopicMessages ITCLIPVP_MESSAGES = {};

bool ItemCliGetPvpDescription(u32, u32, const CodedChar **, const CodedChar **) { return false; }
