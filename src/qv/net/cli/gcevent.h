// gcevent.h - the application events of the servers' client (gc.h).
//
// Each event is posted with its code and one record; frames that listen receive both (EventApp in
// engine/event/event.h). Records contain no pointers, because recorded sessions store them. Texts are terminated, and
// contain no control characters.
#pragma once
#include "net/const/loginmsg.h"
#include "net/const/netresult.h"

enum GcEvent : u32 {
    GC_EVENT_TERRITORY = 10,          // GcTerritory
    GC_EVENT_ACCOUNT_CREATED = 13,    // GcAccountCreated
    GC_EVENT_LOGIN = 14,              // LoginReply
    GC_EVENT_EMAIL_STATUS = 15,       // GcEmailStatus, before LoginReply
    GC_EVENT_EMAIL_CHANGED = 16,      // GcEmailChanged
    GC_EVENT_MAIL_SENT = 17,          // GcResult: the validation mail was sent
    GC_EVENT_PASSWORD_RESET = 18,     // GcPasswordReset
    GC_EVENT_FEATURE = 20,            // GcFeature: a feature was granted
    GC_EVENT_ADDRESS_SET = 23,        // GcResult
    GC_EVENT_ACCESS = 26,             // GcResult: access masks and features have changed
    GC_EVENT_DISTRICT_COUNTS = 27,    // GcDistrictCounts
    GC_EVENT_TRAVEL = 29,             // GcTravelReply; continue with GcEnterGame
    GC_EVENT_GAME_CONNECTED = 30,     // GcGameConnection
    GC_EVENT_GAME_ENDED = 31,         // GcGameConnection: ended, or could not connect
    GC_EVENT_DELETE = 33,             // GcCharacterResult
    GC_EVENT_PLAY = 35,               // GcPlayReply
    GC_EVENT_CHARACTER_CREATED = 36,  // GcCharacterCreated, before the reply to its first play
    GC_EVENT_RENAME = 37,             // GcRenameReply
    GC_EVENT_FRIENDS = 43,            // GcFriends
    GC_EVENT_FRIEND_RESULT = 44,      // GcFriendResult
    GC_EVENT_NEWS = 51,               // GcNews: the message of the day has changed
    GC_EVENT_PHONE_QUOTE = 190,       // the records of store events are in gcshop.h
    GC_EVENT_MATRIX_CARD = 191,       // GcResult
    GC_EVENT_OFFER = 193,             //
    GC_EVENT_PHONE_PURCHASE = 201,    //
    GC_EVENT_PAID_RENAME = 203,       // GcRenameReply
    GC_EVENT_GAME_ACCOUNTS = 204,     // GcGameAccounts: the player must select one
    GC_EVENT_SECURITY_CODE = 205,     // GcSecurityCode: the player must enter one
    // GcCharacterChanged, before the event of the request, or after the player has cancelled it.
    GC_EVENT_CHARACTER_CHANGED = 206,
    // GcResult: the player is logged in, also again after a lost connection. Modules that must inform the server do
    // so now.
    GC_EVENT_SESSION_ACTIVE = 207,
    GC_EVENT_STORE_OPENED = 55,    // also after creating or linking a payment account
    GC_EVENT_STORE_CATALOG = 56,   //
    GC_EVENT_STORE_PURCHASE = 59,  //
    GC_EVENT_STORE_SUBTOTAL = 60,  //
    GC_EVENT_STORE_CLOSED = 62,    //
};

struct GcResult {
    u32 result;  // NetResult; first member of every record with a result
};

struct GcTerritory {
    i32 territory;  // suggested by the login server; -1: no connection
};

constexpr u32 MATRIX_CELLS = 81;  // cells of the code card that some accounts use as a second factor

struct LoginReply {
    u32 result;
    char16_t accountName[ACCOUNT_NAME_CHARS];
    char16_t character[CHARACTER_NAME_CHARS];  // name of the current character
    char16_t securityCharacter[CHARACTER_NAME_CHARS];
    NetKey account;
    NetAddr server;  // the login server
    i32 territory;
    u32 suspendedMinutes;  // with NET_SUSPENDED; 0: unknown
    u32 suspensionKind;
    NetReport report;
    u32 eulaVersion;  // licence version that was accepted last
    u32 hasMatrixCard;
    u32 matrixCells[3];  // the requested cells, 0 to 80
};

struct GcEmailStatus {
    u32 status;  // NetMailStatus
};

struct GcAccountCreated {
    u32 result;
    char16_t accountName[ACCOUNT_NAME_CHARS];
    NetAddr server;
};
struct GcEmailChanged {
    u32 result;
    char16_t oldAddress[ACCOUNT_NAME_CHARS];
    char16_t newAddress[ACCOUNT_NAME_CHARS];
};
struct GcPasswordReset {
    u32 result;
    char16_t address[ACCOUNT_NAME_CHARS];
};
struct GcFeature {
    u32 result;
    u32 feature;
    u32 count;  // new total
};

struct GcDistrictCounts {
    u32 result;
    u32 map;
    u32 territory;
    u32 counts[DISTRICT_LANGUAGES];  // districts per language
};
struct GcTravelReply {
    u32 result;
    u32 map;
    NetAddr server;
    u32 tokenA;  // needed with `server` to reconnect
    u32 tokenB;
};
struct GcGameConnection {
    u32 result;  // why the connection ended; NET_SUCCESS: closed by the client
    NetAddr server;
};

struct GcCharacterResult {
    u32 result;
    char16_t name[CHARACTER_NAME_CHARS];
};
struct GcPlayReply {
    u32 result;
    char16_t name[CHARACTER_NAME_CHARS];
    NetAddr server;
    NetKey key;
};
struct GcCharacterCreated {
    u32 result;
    char16_t name[CHARACTER_NAME_CHARS];
    NetKey key;
};
struct GcRenameReply {
    u32 result;
    char16_t newName[CHARACTER_NAME_CHARS];
    char16_t oldName[CHARACTER_NAME_CHARS];
};

struct GcCharacterChanged {
    u32 result;
    char16_t oldName[CHARACTER_NAME_CHARS];
    char16_t newName[CHARACTER_NAME_CHARS];  // empty: the character was deleted
};

struct GcFriends {
    u32 isAvailable;
};
struct GcFriendResult {  // result of any request about a friend
    u32 result;
    u32 isRename;
    char16_t name[CHARACTER_NAME_CHARS];
};
struct GcNews {
    u32 reserved;
};
struct GcGameAccounts {
    u32 count;
};
struct GcSecurityCode {
    u32 kind;
};
