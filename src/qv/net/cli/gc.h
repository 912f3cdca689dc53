// gc.h - the client of the login server and the game server.
//
// Each request is one function call. Its result is reported by one event (gcevent.h), always later and exactly once,
// even without a server. The data of the account, its characters and its preferences are stored here from login to
// log-out, and can be queried at any time.
//
// The login connection exists from the start of the program. When it is lost, the next request opens a new one and
// resumes the session. The game connection follows a successful travel; the messages of the game use it
// (net/msg/msg.h).
//
// Passwords are encrypted with the server's public key as soon as the connection is ready, and are not stored longer.
//
// All functions belong to the thread of the interactive event context. While a recorded session is played back, no
// server is contacted: the replies come from the recording.
#pragma once
#include "base/rtl/array.h"
#include "qv/net/cli/gcevent.h"

struct MsgConn;

// --- start and end ---

bool GcGetAuthServer(NetAddr * addr);  // false: the built-in server names are used
// "10.1.2.3[:6112]", replaces the built-in server; false: invalid address.
bool GcSetAuthServer(const char16_t * address);
bool GcInitialize(u16 clientPort);  // false: the program must end
void GcShutdown();                  // sends waiting requests first; harmless without GcInitialize

// --- login: ends in LoginReply ---

// account: null or empty to resume the last session. character: the character to select, or null.
void GcLoginPortal(const char16_t * account, const char16_t * password, const char16_t * character,
                   const char16_t * securityCharacter);
void GcSetPasswordLength(u32 chars);  // length of the password that the player has typed
// Sorted by name; false after the last.
bool GcGetGameAccounts(u32 index, char16_t (&name)[ACCOUNT_NAME_CHARS]);
void GcChooseGameAccount(const char16_t * name);
void GcSendSecurityCode(const char16_t * code, bool remember);
void GcSendMatrixAnswer(const char16_t * answer);  // GC_EVENT_MATRIX_CARD
void GcAcceptEula(u32 version);
void GcLogout();               // sends waiting requests first
bool GcIsSwitchingAccounts();  // a login is pending, or data of the previous account is still being saved

enum GcRequest : u32 {  // requests that the player can cancel, which ends them with NET_CANCELLED
    GC_REQUEST_CREATE_ACCOUNT = 0,
    GC_REQUEST_LOGIN = 1,
    GC_REQUEST_CHANGE_EMAIL = 2,
    GC_REQUEST_MAIL = 4,  // validation mail or password reset
    GC_REQUEST_DELETE = 12,
    GC_REQUEST_PLAY = 17,
    GC_REQUEST_RENAME = 19,
    GC_REQUEST_TRAVEL = 64,
    GC_REQUEST_NONE = 255,  // requests that cannot be cancelled
};
bool GcCancel(u32 request);  // false: there is no such request, and no event follows

bool GcIsLoginConnected();  // logged in
// Returns -1 while connecting, 0 when connected, and 1 if the connection failed. territory: -1 unless connected.
i32 GcGetAuthTerritory(i32 * territory);
void GcSetLanguage(u32 language);  // 0 to 10; also the language of the server's texts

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

void GcCreateAccount(const char16_t * address, const char16_t * password);  // logs in to the new account
void GcSetAccountAddress(const GcAddress & address);
void GcChangeEmail(const char16_t * address, const char16_t * password);
void GcResendValidationMail();
void GcRequestPasswordReset(const char16_t * address);

void GcGetAccountName(char16_t * name, u32 chars);
void GcGetLoginName(char16_t * name,
                    u32 chars);  // the name typed at login; it may belong to several game accounts
// Types of accounts that differ from normal ones.
enum GcAccountType : u32 {
    GC_ACCOUNT_COIN = 4,
    GC_ACCOUNT_PARTNER = 8,
    GC_ACCOUNT_COIN_2,
    GC_ACCOUNT_BILLED_BY_HOUR,
    GC_ACCOUNT_BILLED_BY_HOUR_2 = 12,
    GC_ACCOUNT_COIN_3,
};
u32 GcGetAccountType();
inline bool GcIsBilledByHour() {
    const u32 type = GcGetAccountType();
    return type == GC_ACCOUNT_BILLED_BY_HOUR || type == GC_ACCOUNT_BILLED_BY_HOUR_2;
}
i32 GcGetAccountTerritory();         // 0 to 6, -1 when the account has none
i32 GcGetTerritory();                // of the current map: the account's, or TERRITORY_INTERNATIONAL
void GcSetTerritory(i32 territory);  // set by the map instance that the player enters
// Products that the account owns: bits of const/conststore.h
u64 GcGetAccessMask();
u64 GcGetAccessMask2();
u32 GcGetCampaignMask();       // owned campaigns: bit n for the n-th
u32 GcGetMatchCampaignMask();  // campaigns available in PvP: the owned ones, and those unlocked for PvP only
u32 GcGetAccountFeatureCount(u32 feature);
void GcGetAccountPrefBlob(TArray<u8> * record);  // the record received at login
// bytes: at most ACCOUNT_PREFS_BYTES; false: not logged in.
bool GcSendAccountPrefs(u32 bytes, const void * record);

// --- characters ---

struct CharacterSummary {
    u32 deletion;  // not 0: scheduled for deletion
    NetKey key;
    u32 summaryBytes;
    char16_t name[CHARACTER_NAME_CHARS];
    u8 summary[CHARACTER_SUMMARY_BYTES];
    u32 restriction;  // 0, or the NetResult of an attempt to play the character
};
static_assert(sizeof(CharacterSummary) == 132 && offsetof(CharacterSummary, name) == 24);

bool GcGetCharacter(u32 index, CharacterSummary * summary);  // false after the last; summary is zero then
// Name null: the current character.
bool GcGetCharacterByName(const char16_t * name, CharacterSummary * summary);
inline bool GcGetCurrentCharacter(CharacterSummary * summary) {
    return GcGetCharacterByName(nullptr, summary);
}
void GcPlayCharacter(const char16_t * name);
void GcDeleteCharacter(const char16_t * name);
void GcRenameCharacter(const char16_t * oldName, const char16_t * newName);
void GcPaidRenameCharacter(const char16_t * oldName, const char16_t * newName);
void GcCountRenameUsed();
u32 GcGetRenamesUsed();  // paid renames since the login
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
void GcTravel(const GcTravelTarget & target);  // finds a game server; ends in GC_EVENT_TRAVEL
// Connects to the game server that expects these tokens, and leaves the previous one. Posts GC_EVENT_GAME_CONNECTED,
// and GC_EVENT_GAME_ENDED when the connection ends.
void GcEnterGame(const NetAddr & server, u32 tokenA, u32 tokenB);
void GcDisconnect();              // leaves the game server
MsgConn * GcGetGameConnection();  // null if messages cannot be sent
void GcMsgQueueFlush(u32 ms);     // called every frame; sends messages that are at least this old
void GcGetPingStats(u32 * lastMs, u32 * averageMs);  // round-trip times in milliseconds
u32 GcGetUnansweredPingMs();                         // time since the first ping without an answer; 0: none
void GcGetServerCpu(f32 * load);                     // CPU load, 0 to 1
void GcQueueDistrictCounts(u32 gameType, u32 map, u32 key);
