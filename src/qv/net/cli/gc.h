// gc.h - the client's side of the login server and of the game server.
//
// Who asks for something calls one function and goes on; the answer comes as one event (gcevent.h), always
// later and exactly once, also when there is no server. What the account owns, its characters and its
// preferences are kept here from the login to the log-out, and can be asked for at any time.
//
// The login connection stands from the program's start. When it is lost, the next request makes a new one and
// resumes the session. The game connection follows a successful travel; the messages of the game go through it
// (net/msg/msg.h).
//
// A password is sealed to the server's key as soon as the connection stands, and kept no longer.
//
// All of this belongs to the thread of the interactive event context. In the playback of a recorded session no
// server is asked: the answers come out of the recording.
#pragma once
#include "base/rtl/array.h"
#include "qv/net/cli/gcevent.h"

struct MsgConn;

// --- start and end ---

bool GcGetAuthServer(NetAddr * addr);            // false: the built-in names count
bool GcSetAuthServer(const char16_t * address);  // "10.1.2.3[:6112]", for the built-in one; false: it is none
bool GcInitialize(u16 clientPort);               // false: the program shall end
void GcShutdown();                               // first sends what waits; also without GcInitialize

// --- login: ends in LoginReply ---

// Without an account the last session is resumed. character: the one wanted, or null.
void GcLoginPortal(const char16_t * account, const char16_t * password, const char16_t * character,
                   const char16_t * securityCharacter);
void GcSetPasswordLength(u32 chars);                                      // as typed
bool GcGetGameAccounts(u32 index, char16_t (&name)[ACCOUNT_NAME_CHARS]);  // by name; false behind the last
void GcChooseGameAccount(const char16_t * name);
void GcSendSecurityCode(const char16_t * code, bool remember);
void GcSendMatrixAnswer(const char16_t * answer);  // GC_EVENT_MATRIX_CARD
void GcAcceptEula(u32 version);
void GcLogout();               // first sends what waits
bool GcIsSwitchingAccounts();  // a login is on its way, or what the previous one must save

enum GcRequest : u32 {  // what the player can cancel: it ends with NET_CANCELLED
    GC_REQUEST_CREATE_ACCOUNT = 0,
    GC_REQUEST_LOGIN = 1,
    GC_REQUEST_CHANGE_EMAIL = 2,
    GC_REQUEST_MAIL = 4,  // the validation mail, or the reset of a password
    GC_REQUEST_DELETE = 12,
    GC_REQUEST_PLAY = 17,
    GC_REQUEST_RENAME = 19,
    GC_REQUEST_TRAVEL = 64,
    GC_REQUEST_NONE = 255,  // all others: they cannot be cancelled
};
bool GcCancel(u32 request);  // false: none is under way, and no event comes

bool GcIsLoginConnected();  // with an account
// -1 while connecting, 0 connected, else failed, and the territory is -1.
i32 GcGetAuthTerritory(i32 * territory);
void GcSetLanguage(u32 language);  // 0 to 10; the server's texts follow it

// --- the account ---

struct GcAddress {  // of the account's owner
    char16_t firstName[28];
    char16_t lastName[28];
    char16_t line1[32];
    char16_t line2[32];
    char16_t postalCode[12];
    char16_t city[28];
    char16_t country[28];
};

void GcCreateAccount(const char16_t * address, const char16_t * password);  // is logged in afterwards
void GcSetAccountAddress(const GcAddress & address);
void GcChangeEmail(const char16_t * address, const char16_t * password);
void GcResendValidationMail();
void GcRequestPasswordReset(const char16_t * address);

void GcGetAccountName(char16_t * name, u32 chars);
void GcGetLoginName(char16_t * name,
                    u32 chars);  // of the account with the password, which may have several games
u32 GcGetAccountType();
i32 GcGetAccountTerritory();         // 0 to 6, -1 when the account has none
i32 GcGetTerritory();                // where the player is now: the same, or TERRITORY_INTERNATIONAL
void GcSetTerritory(i32 territory);  // by the map instance that he enters
// What he may sell or be offered goes by these bits (const/conststore.h).
u64 GcGetAccessMask();
u64 GcGetAccessMask2();
u32 GcGetCampaigns();       // that he owns: bit n for the n-th
u32 GcGetMatchCampaigns();  // for fights between players: those, and what opens them there alone
u32 GcGetAccountFeatureCount(u32 feature);
void GcGetAccountPrefBlob(TArray<u8> * record);           // as it came with the login
bool GcSendAccountPrefs(u32 bytes, const void * record);  // at most ACCOUNT_PREFS_BYTES; false: not connected

// --- characters ---

struct CharacterSummary {
    u32 deletion;  // not 0: waits to be deleted
    NetKey key;
    u32 summaryBytes;
    char16_t name[CHARACTER_NAME_CHARS];
    u8 summary[CHARACTER_SUMMARY_BYTES];
    u32 restriction;  // 0, or the NetResult of a try to play it
};
static_assert(sizeof(CharacterSummary) == 132 && offsetof(CharacterSummary, name) == 24);

bool GcGetCharacter(u32 index, CharacterSummary * summary);  // false behind the last; the summary is zero
bool GcGetCharacterByName(const char16_t * name, CharacterSummary * summary);  // null: the current one
void GcPlayCharacter(const char16_t * name);
void GcDeleteCharacter(const char16_t * name);
void GcRenameCharacter(const char16_t * oldName, const char16_t * newName);
void GcPaidRenameCharacter(const char16_t * oldName, const char16_t * newName);
void GcCountRenameUsed();
u32 GcGetRenamesUsed();  // paid ones, since the login
void GcSendCharacterSummary(const char16_t * name, const NetKey & key, u32 bytes, const void * summary);
bool GcFriendsAvailable();

// --- the game server ---

struct GcTravelTarget {
    u32 gameType;
    u32 map;
    u32 territory;
    u32 district;
    u32 language;
    u32 data;
    NetKey key;  // of a guild hall or a district
};
void GcTravel(const GcTravelTarget & target);  // finds a game server: GC_EVENT_TRAVEL
// Enters the server that keeps a place for these tokens, and leaves the previous one: GC_EVENT_GAME_CONNECTED, and one
// day GC_EVENT_GAME_ENDED.
void GcEnterGame(const NetAddr & server, u32 tokenA, u32 tokenB);
void GcDisconnect();                             // leaves the game server
MsgConn * GcGetGameConnection();                 // null when there is none that takes messages
void GcMsgQueueFlush(u32 ms);                    // each frame: sends what waits for longer than that
void GcGetPingStats(u32 * last, u32 * average);  // milliseconds
void GcGetServerCpu(f32 * load);                 // 0 to 1
void GcQueueDistrictCounts(u32 gameType, u32 map, u32 key);
