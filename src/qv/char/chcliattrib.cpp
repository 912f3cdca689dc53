#include "qv/char/chcliattrib.h"
#include "qv/state/topic.h"

const TopicMessages CHCLIATTRIB_MESSAGES = {};

u32 CharCliAttribGetPointsAvail(u32) { return 0; }
u32 CharCliAttribGetTotal(u32) { return 0; }
