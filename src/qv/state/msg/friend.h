// Friends, on the login connection: requests as those of loginmsg.h, and what the server tells of each friend.
#pragma once
#include "net/const/loginmsg.h"

constexpr u32 FRIEND_NAME_CHARS = 20;  // with the terminator

struct FriendListRequest {  // all of them are told then
    MSG_ID(64);
    MSG_U32(transactionId);
};
struct FriendSetStatusRequest {  // how the player himself is seen
    MSG_ID(65);
    MSG_U32(transactionId);
    MSG_U8(status);  // FriendStatus
};
struct FriendAddRequest {
    MSG_ID(66);
    MSG_U32(transactionId);
    MSG_U8(category);  // FriendCategory
    MSG_TEXT(characterName, FRIEND_NAME_CHARS);
    MSG_TEXT(friendName, FRIEND_NAME_CHARS);  // as he shall stand in the list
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

struct FriendMsg {  // a new one, or he has changed
    MSG_ID(96);
    MSG_U8(category);
    MSG_U8(status);
    MSG_STRUCT(NetKey, account);
    MSG_TEXT(name, FRIEND_NAME_CHARS);
    MSG_TEXT(characterName,
             FRIEND_NAME_CHARS);  // empty: he plays none now. Also of who is seen as offline: by it a
                                  // client knows his lines, and shows it to nobody
    MSG_U32(map);                 // where that one is; 0: nobody knows
};
struct FriendRemovedMsg {
    MSG_ID(97);
    MSG_STRUCT(NetKey, account);
};
