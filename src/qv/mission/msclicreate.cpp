#include "qv/mission/msclicreate.h"
#include "qv/state/topic.h"

const TopicMessages MSCLICREATE_MESSAGES = {};

bool MissionCliRequestCharCreate(const bool *) { return false; }
bool MissionCliCreateCharacter(const char16_t *, u32) { return false; }
u32  CharCliGetCreationAgent() { return 0; }
bool CharCliRequestProfession(u32, u32) { return false; }
bool ItemCliRequestColor(u32, u32) { return false; }
