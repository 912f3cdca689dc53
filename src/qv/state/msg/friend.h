// The friends list, on the login connection: requests in the style of loginmsg.h, and messages about each friend.
#pragma once
#include "net/const/loginmsg.h"

constexpr u32 FRIEND_NAME_CHARS = 20;  // including the terminator

struct FriendListRequest {  // the server answers with all friends
    MSG_ID(64);
    MSG_U32(transactionId);
};
struct FriendSetStatusRequest {  // the player's own status, as others see it
    MSG_ID(65);
    MSG_U32(transactionId);
    MSG_U8(status);  // FriendStatus
};
struct FriendAddRequest {
    MSG_ID(66);
    MSG_U32(transactionId);
    MSG_U8(category);  // FriendCategory
    MSG_TEXT(characterName, FRIEND_NAME_CHARS);
    MSG_TEXT(friendName, FRIEND_NAME_CHARS);  // the name to show in the list
};
struct FriendMoveRequest {
    MSG_ID(67);
    MSG_U32(transactionId);
    MSG_U8(category);
    MSG_STRUCT(NetKey, account);
};
struct FriendRemoveRequest {
    MSG_ID(68);
    MSG_U32(transactionId);
    MSG_STRUCT(NetKey, account);
};
struct FriendRenameRequest {
    MSG_ID(69);
    MSG_U32(transactionId);
    MSG_STRUCT(NetKey, account);
    MSG_TEXT(name, FRIEND_NAME_CHARS);
};

struct FriendMsg {  // a new or changed friend
    MSG_ID(96);
    MSG_U8(category);
    MSG_U8(status);
    MSG_STRUCT(NetKey, account);
    MSG_TEXT(name, FRIEND_NAME_CHARS);
    // Empty if the friend plays no character. Also sent for friends who appear offline, so that the client can filter
    // their chat messages; it must not be displayed then.
    MSG_TEXT(characterName, FRIEND_NAME_CHARS);
    MSG_U32(map);  // of the character; 0: unknown
};
struct FriendRemovedMsg {
    MSG_ID(97);
    MSG_STRUCT(NetKey, account);
};
