// friend.h - friends, people to ignore, and who was met of late. The first three lists are kept by the login
// server.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/state/gameevents.h"

enum FriendCategory : u32 {
    FRIEND_FRIEND,
    FRIEND_IGNORED,
    FRIEND_PARTNER,
    FRIEND_MET,
    FRIEND_TRADED,
    FRIEND_CATEGORIES,
};
enum FriendStatus : u32 {
    FRIEND_OFFLINE,
    FRIEND_ONLINE,
    FRIEND_BUSY,
    FRIEND_AWAY,
    FRIEND_UNKNOWN,
};
struct FriendRecord {
    FriendCategory category;
    FriendStatus   status;
    NetKey         account;
    char16_t       accountName[20];
    char16_t       characterName[20];
    u32            friendId;
    u32            map;
};

const FriendRecord * FriendEnum(u32 * cursor);  // from 0; null: no more

void FriendListStart();
void FriendListStop();
void FriendClearAll();                      // before another account logs in
void FriendSetStatus(FriendStatus status);  // the player's own
void FriendAddRecent(const char16_t * characterName, const char16_t * friendName, FriendCategory category);
