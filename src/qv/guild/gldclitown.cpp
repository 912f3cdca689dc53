#include "qv/guild/gldclitown.h"
#include "qv/state/topic.h"

const TopicMessages GLDCLITOWN_MESSAGES = {};

const TownOwner * GuildCliGetMapOwner(u32) { return nullptr; }
