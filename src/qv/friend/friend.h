// friend.h - lists of friends, ignored players, and players met recently.
//
// The login server stores the first two lists, and sends the status of everyone on them. The other lists only exist
// until the program ends. Each request to the server results in one event: FriendAdded, FriendRemoved, FriendChanged,
// or FriendFailed.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/state/topictypes.h"

enum FriendCategory : u32 {
    FRIEND_NONE,
    FRIEND_FRIEND,
    FRIEND_IGNORED,
    FRIEND_MET,  // this and the following lists only exist in the client
    FRIEND_TRADED,
    FRIEND_CATEGORIES,
};
enum FriendStatus : u32 {
    FRIEND_OFFLINE,
    FRIEND_ONLINE,
    FRIEND_BUSY,
    FRIEND_AWAY,
    FRIEND_UNKNOWN,
    FRIEND_STATUSES = FRIEND_UNKNOWN,  // the number of statuses that a player can choose
};
struct FriendRecord {
    FriendCategory category;
    FriendStatus status;
    NetKey account;
    char16_t accountName[20];
    char16_t characterName[20];  // may be empty
    char16_t hiddenName[20];     // the character of a friend who appears offline; must not be displayed
    u32 friendId;
    u32 map;  // of the character; 0: unknown
};

// Records are valid until the friend changes or is removed.
const FriendRecord * FriendEnum(u32 * cursor);  // start with cursor 0; null: no more
const FriendRecord * FriendGet(u32 friendId);   // null: unknown
// An account's or a character's name, ignoring case; null: unknown.
const FriendRecord * FriendFindByName(const char16_t * name);
const FriendRecord * FriendFindByAccount(const NetKey & account);
u32 FriendCountInCategory(FriendCategory category);

void FriendAdd(const char16_t * characterName, const char16_t * friendName, FriendCategory category);
void FriendMove(u32 friendId, FriendCategory category);
void FriendRemove(u32 friendId);
void FriendRename(u32 friendId, const char16_t * name);  // FriendRenamed follows
void FriendAddRecent(const char16_t * characterName, const char16_t * friendName, FriendCategory category);

FriendStatus FriendGetStatus();  // the player's own status
void FriendSetStatus(FriendStatus status);

void FriendListStart();  // at start-up and exit: handles logins
void FriendListStop();
void FriendClearAll();  // before the login of another account

// --- events ---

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
