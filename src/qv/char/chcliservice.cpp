#include "qv/char/chcliservice.h"
#include "qv/state/topic.h"

const TopicMessages CHCLISERVICE_MESSAGES = {};

const AccountName * CharCliGetAccountNameData() { return nullptr; }
