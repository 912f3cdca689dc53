#include "qv/friend/friend.h"
#include "qv/state/topic.h"

const TopicMessages FRIEND_MESSAGES = {};

const FriendRecord * FriendEnum(u32 *) { return nullptr; }

void FriendListStart() {}
void FriendListStop() {}
void FriendClearAll() {}
void FriendSetStatus(FriendStatus) {}
void FriendAddRecent(const char16_t *, const char16_t *, FriendCategory) {}
