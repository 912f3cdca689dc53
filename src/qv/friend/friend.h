// friend.h - friends, people to ignore, and who was met of late.
//
// The login server keeps the first two lists, and tells how those on them fare. The others are kept here until the program
// ends. What the player asks of the server ends in one event: the friend has come, gone or changed, or FriendFailed.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/state/topictypes.h"

enum FriendCategory : u32 {
    FRIEND_NONE,
    FRIEND_FRIEND,
    FRIEND_IGNORED,
    FRIEND_MET,  // from here on kept by the client
    FRIEND_TRADED,
    FRIEND_CATEGORIES,
};
enum FriendStatus : u32 {
    FRIEND_OFFLINE,
    FRIEND_ONLINE,
    FRIEND_BUSY,
    FRIEND_AWAY,
    FRIEND_UNKNOWN,
    FRIEND_STATUSES = FRIEND_UNKNOWN,  // that a player can choose
};
struct FriendRecord {
    FriendCategory category;
    FriendStatus status;
    NetKey account;
    char16_t accountName[20];
    char16_t characterName[20];  // may be empty
    char16_t hiddenName[20];     // of his character while he wants to be seen as offline: nobody is shown it
    u32 friendId;
    u32 map;  // where the character is; 0: nobody knows
};

// Records hold until the friend changes or goes.
const FriendRecord * FriendEnum(u32 * cursor);                 // from 0; null: no more
const FriendRecord * FriendGet(u32 friendId);                  // these three: null: there is none
const FriendRecord * FriendFindByName(const char16_t * name);  // of the account or the character, in any case
const FriendRecord * FriendFindByAccount(const NetKey & account);
u32 FriendCountInCategory(FriendCategory category);

void FriendAdd(const char16_t * characterName, const char16_t * friendName, FriendCategory category);
void FriendMove(u32 friendId, FriendCategory category);
void FriendRemove(u32 friendId);
void FriendRename(u32 friendId, const char16_t * name);  // FriendRenamed
void FriendAddRecent(const char16_t * characterName, const char16_t * friendName, FriendCategory category);

FriendStatus FriendGetStatus();  // these two: the player's own
void FriendSetStatus(FriendStatus status);

void FriendListStart();  // from the first screen to the last: hears of logins
void FriendListStop();
void FriendClearAll();  // before another account logs in

// --- Events

struct FriendAdded {
    const FriendRecord * friendRecord;
};
struct FriendFailed {
    u32 error;
};
struct FriendRemoved {
    u32 friendId;
};
struct FriendRenamed {
    const char16_t * name;
    u32 error;
};
struct FriendChanged {
    const FriendRecord * friendRecord;
    u32 previousCategory, previousStatus;
};
