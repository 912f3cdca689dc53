#include "qv/char/chclititle.h"
#include "qv/state/topic.h"

const TopicMessages CHCLITITLE_MESSAGES = {};

const TitleRecord * CharCliTitleGet(u32) { return nullptr; }
const TitleTier *   CharCliTitleTierGet(u32) { return nullptr; }
const CodedChar *   CharCliTitleTierName(u32, bool) { return nullptr; }
u32                 CharCliPlayerGetDisplayedTitle(u32) { return 0; }
