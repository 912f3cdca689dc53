#include "qv/char/chclicall.h"
#include "qv/state/topic.h"

const TopicMessages CHCLICALL_MESSAGES = {};

bool CharCliCallTarget(CharCall, u32) { return false; }
