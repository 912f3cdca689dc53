// loginmsg.h - every message between client and login server, but for the store's and the friends'.
//
// A request (Ask...) begins with a transactionId, which its reply (Tell...) repeats; both have the same number. What
// the server tells unasked has a number of its own. The store has 29 to 54, friends 64 to 127.
//
// An account's texts are as people write them; who receives them checks them. Passwords travel only in sealed
// blocks (net/services/seal.h), one or two of 256 bytes.
#pragma once
#include "base/os/system/netaddr.h"
#include "base/os/system/sysinfo.h"
#include "net/msg/msgrecord.h"

constexpr u32 ACCOUNT_NAME_CHARS = 64;       // these with the terminator
constexpr u32 CHARACTER_NAME_CHARS = 20;     //
constexpr u32 CHARACTER_SUMMARY_BYTES = 64;  // how a character looks
constexpr u32 ACCOUNT_PREFS_BYTES = 2048;
constexpr u32 SEALED_BYTES = 512;
constexpr u32 DISTRICT_LANGUAGES = 11;

struct NetKey {  // of an account, a character, a guild hall or a district; all zero: none
    u8 bytes[16];
    bool operator==(const NetKey &) const = default;
};

struct NetReport {  // what the servers' operators want to hear from a player who asks for help
    u32 place;      // 0: nothing to say
    u32 values[3];
};

struct AccountFeature {
    u32 feature;
    u32 count;
};

// --- the session ---

// Without sealed credentials ("account:password") the token resumes the session that gave it.
struct LoginRequest {
    MSG_ID(1);
    MSG_U32(transactionId);
    MSG_BYTES(credentials, SEALED_BYTES);
    MSG_STRUCT(NetKey, token);
    MSG_TEXT(securityCharacter, CHARACTER_NAME_CHARS);
    MSG_TEXT(character, CHARACTER_NAME_CHARS);  // wanted as the current one; may be empty
    MSG_U16(passwordChars);                     // as typed; more than arrived: it was too long for its field
    MSG_U8(language);
    MSG_STRUCT(SystemInfoRecord, machine);  // that the player sits at
};
// Before this reply come the account's characters (CharacterMsg), its preferences and its e-mail status.
// While the server waits for a choice of account or a code, the request stays open.
struct LoginMsg {
    MSG_ID(1);
    MSG_U32(transactionId);
    MSG_U32(result);  // NetResult
    MSG_STRUCT(NetKey, token);
    MSG_STRUCT(NetKey, account);
    MSG_TEXT(accountName, ACCOUNT_NAME_CHARS);
    MSG_TEXT(character, CHARACTER_NAME_CHARS);  // the current one; empty: the first
    MSG_TEXT(securityCharacter, CHARACTER_NAME_CHARS);
    MSG_U8(accountType);
    MSG_U32(territory);  // 0 to 6, or -1
    MSG_U64(accessMask);
    MSG_U64(accessMask2);
    MSG_U8(eulaVersion);  // the accepted one
    MSG_U8(hasMatrixCard);
    MSG_U8(matrixCell0);  // these three: 0 to 80
    MSG_U8(matrixCell1);
    MSG_U8(matrixCell2);
    MSG_U32(suspendedMinutes);
    MSG_U8(suspensionKind);
    MSG_STRUCT(NetReport, report);
    MSG_ARRAY(AccountFeature, features, 256);
};

struct LogoutRequest {  // no reply
    MSG_ID(2);
};
struct SetLanguageRequest {  // for the texts that the server sends; no reply
    MSG_ID(3);
    MSG_U8(language);
};
struct AcceptEulaRequest {  // no reply
    MSG_ID(4);
    MSG_U8(version);
};
struct VerifySecurityCodeRequest {  // answers SecurityCodeNeededMsg; the login's reply follows
    MSG_ID(5);
    MSG_TEXT(code, 17);
    MSG_U8(remember);
};
struct SelectGameAccountRequest {  // answers GameAccountsMsg
    MSG_ID(6);
    MSG_TEXT(name, ACCOUNT_NAME_CHARS);
};
struct VerifyMatrixAnswerRequest {
    MSG_ID(7);
    MSG_U32(transactionId);
    MSG_TEXT(answer, 11);
};

// --- the account ---

struct CreateAccountRequest {
    MSG_ID(8);
    MSG_U32(transactionId);
    MSG_BYTES(credentials, SEALED_BYTES);
    MSG_U8(language);
};
struct CreateAccountMsg {  // the account is logged in
    MSG_ID(8);
    MSG_U32(transactionId);
    MSG_U32(result);
    MSG_STRUCT(NetKey, token);
};
struct SetAccountAddressRequest {
    MSG_ID(9);
    MSG_U32(transactionId);
    MSG_TEXT(firstName, 28);
    MSG_TEXT(lastName, 28);
    MSG_TEXT(line1, 32);
    MSG_TEXT(line2, 32);
    MSG_TEXT(postalCode, 12);
    MSG_TEXT(city, 28);
    MSG_TEXT(country, 28);
};
struct ChangeEmailRequest {
    MSG_ID(10);
    MSG_U32(transactionId);
    MSG_TEXT(address, ACCOUNT_NAME_CHARS);
    MSG_BYTES(password, SEALED_BYTES);
};
struct ValidationMailRequest {
    MSG_ID(11);
    MSG_U32(transactionId);
};
struct PasswordResetRequest {
    MSG_ID(12);
    MSG_U32(transactionId);
    MSG_TEXT(address, ACCOUNT_NAME_CHARS);
};
struct SavePrefsRequest {  // the account's record in four pieces, each full before the next begins
    MSG_ID(13);
    MSG_U32(transactionId);
    MSG_BYTES(part0, ACCOUNT_PREFS_BYTES / 4);
    MSG_BYTES(part1, ACCOUNT_PREFS_BYTES / 4);
    MSG_BYTES(part2, ACCOUNT_PREFS_BYTES / 4);
    MSG_BYTES(part3, ACCOUNT_PREFS_BYTES / 4);
};

// --- characters ---

struct DeleteCharacterRequest {
    MSG_ID(14);
    MSG_U32(transactionId);
    MSG_TEXT(name, CHARACTER_NAME_CHARS);
};
struct PlayCharacterRequest {
    MSG_ID(15);
    MSG_U32(transactionId);
    MSG_TEXT(name, CHARACTER_NAME_CHARS);
};
struct RenameCharacterRequest {
    MSG_ID(16);
    MSG_U32(transactionId);
    MSG_TEXT(oldName, CHARACTER_NAME_CHARS);
    MSG_TEXT(newName, CHARACTER_NAME_CHARS);
    MSG_U8(isPaid);
};
struct SaveSummaryRequest {
    MSG_ID(17);
    MSG_U32(transactionId);
    MSG_TEXT(name, CHARACTER_NAME_CHARS);
    MSG_STRUCT(NetKey, key);
    MSG_BYTES(summary, CHARACTER_SUMMARY_BYTES);
};

// --- the way into the game ---

struct GetDistrictCountsRequest {
    MSG_ID(18);
    MSG_U32(transactionId);
    MSG_U32(gameType);
    MSG_U32(map);
    MSG_U32(key);
};
struct DistrictCountsMsg {
    MSG_ID(18);
    MSG_U32(transactionId);
    MSG_U32(result);
    MSG_U32(map);
    MSG_U32(key);
    MSG_ARRAY(u32, players, DISTRICT_LANGUAGES);  // a count for each district language
};
struct TravelRequest {
    MSG_ID(19);
    MSG_U32(transactionId);
    MSG_U32(gameType);
    MSG_U32(map);
    MSG_U32(territory);
    MSG_U32(district);
    MSG_U32(language);
    MSG_U32(data);
    MSG_STRUCT(NetKey, key);  // of a guild hall or a district
};
struct TravelMsg {  // the game server that waits for these tokens
    MSG_ID(19);
    MSG_U32(transactionId);
    MSG_U32(result);
    MSG_STRUCT(NetAddr, server);
    MSG_U32(tokenA);
    MSG_U32(tokenB);
    MSG_U32(map);
};

// The reply of every request that has no other: under the number of the request.
template <u32 NUMBER>
struct ResultMsg {
    MSG_ID(NUMBER);
    MSG_U32(transactionId);
    MSG_U32(result);
};

// --- told unasked ---

struct TerritoryMsg {  // the first message of each connection: what the server suggests
    MSG_ID(20);
    MSG_U32(territory);
};
struct CharacterMsg {  // one of the account's; a name that is known already changes
    MSG_ID(21);
    MSG_STRUCT(NetKey, key);
    MSG_TEXT(name, CHARACTER_NAME_CHARS);
    MSG_U32(deletion);     // not 0: waits to be deleted
    MSG_U32(restriction);  // NetResult of a try to play it
    MSG_BYTES(summary, CHARACTER_SUMMARY_BYTES);
};
struct CharacterCreatedMsg {  // has just been made in the game; CharacterMsg came before
    MSG_ID(22);
    MSG_TEXT(name, CHARACTER_NAME_CHARS);
};
struct AccountPrefsMsg {
    MSG_ID(23);
    MSG_BYTES(record, ACCOUNT_PREFS_BYTES);
};
enum NetMailStatus : u32 {  // of the mail that asks whether an address is right
    NET_MAIL_VALIDATION_REJECTED = 2,
    NET_MAIL_VALIDATION_RETURNED = 3,
};
struct EmailStatusMsg {
    MSG_ID(24);
    MSG_U32(status);  // NetMailStatus; all others are no problem
};
struct AccountFeatureMsg {  // one more of this kind
    MSG_ID(25);
    MSG_U32(feature);
    MSG_U32(count);  // how many the account has now
};
struct AccountAccessMsg {  // in the place of what the login has said
    MSG_ID(26);
    MSG_U64(accessMask);
    MSG_U64(accessMask2);
    MSG_ARRAY(AccountFeature, features, 256);
};
struct NewsMsg {  // the message of the day has changed
    MSG_ID(27);
};
struct GameAccountName {
    char16_t text[ACCOUNT_NAME_CHARS];
};
struct GameAccountsMsg {  // the login goes on with one of them
    MSG_ID(28);
    MSG_ARRAY(GameAccountName, names, 24);
};
struct SecurityCodeNeededMsg {  // the login goes on with a code
    MSG_ID(55);
    MSG_U32(kind);
};
