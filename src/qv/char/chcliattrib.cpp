#include "qv/char/chcliattrib.h"
#include "qv/state/topic.h"

const TopicMessages CHCLIATTRIB_MESSAGES = {};

const AttribRecord * CharCliAttribGet(u32, u32) { return nullptr; }
u32                  CharCliAttribGetPointsAvail(u32) { return 0; }
u32                  CharCliAttribGetTotal(u32) { return 0; }
