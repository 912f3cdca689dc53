// loginmsg.h - the messages between client and login server, except those of the store (29 to 54) and of friends (64
// to 127).
//
// A request begins with a transaction id. Its reply repeats it, and has the same message number. Messages that the
// server sends without a request have numbers of their own.
//
// The texts of an account are what its player typed: the receiver checks them. Passwords are sent only in sealed
// blocks (net/services/seal.h), one or two of 256 bytes.
#pragma once
#include "base/os/system/netaddr.h"
#include "base/os/system/sysinfo.h"
#include "net/msg/msgrecord.h"

constexpr u32 ACCOUNT_NAME_CHARS = 64;       // with the terminator
constexpr u32 CHARACTER_NAME_CHARS = 20;     // with the terminator
constexpr u32 CHARACTER_SUMMARY_BYTES = 64;  // appearance, level and location of a character
constexpr u32 ACCOUNT_PREFS_BYTES = 2048;
constexpr u32 SEALED_BYTES = 512;
constexpr u32 DISTRICT_LANGUAGES = 11;

struct NetKey {  // id of an account, a character, a guild hall or a district; all zero: none
    u8 bytes[16];
    bool operator==(const NetKey &) const = default;
};

struct NetReport {  // error details for the support, shown to the player with the error
    u32 code;       // 0: no report
    u32 values[3];
};

struct AccountFeature {
    u32 feature;
    u32 count;
};

// --- the session ---

// Logs in with sealed credentials ("account:password"). Without them, resumes the session that the token belongs to.
struct LoginRequest {
    MSG_ID(1);
    MSG_U32(transactionId);
    MSG_BYTES(credentials, SEALED_BYTES);
    MSG_STRUCT(NetKey, token);
    MSG_TEXT(securityCharacter, CHARACTER_NAME_CHARS);
    MSG_TEXT(character, CHARACTER_NAME_CHARS);  // becomes the current character; may be empty
    // Length that the player typed; larger than the received password if that was cut.
    MSG_U16(passwordChars);
    MSG_U8(language);
    MSG_STRUCT(SystemInfoRecord, machine);  // the player's computer
};
// Follows the account's characters (CharacterMsg), preferences and e-mail status. While the server waits for the
// player to select an account or enter a code, the request stays open.
struct LoginMsg {
    MSG_ID(1);
    MSG_U32(transactionId);
    MSG_U32(result);  // NetResult
    MSG_STRUCT(NetKey, token);
    MSG_STRUCT(NetKey, account);
    MSG_TEXT(accountName, ACCOUNT_NAME_CHARS);
    MSG_TEXT(character, CHARACTER_NAME_CHARS);  // the current character; empty: the first
    MSG_TEXT(securityCharacter, CHARACTER_NAME_CHARS);
    MSG_U8(accountType);
    MSG_U32(territory);  // 0 to 6, or -1: none
    MSG_U64(accessMask);
    MSG_U64(accessMask2);
    MSG_U8(eulaVersion);  // the version that was accepted last
    MSG_U8(hasMatrixCard);
    MSG_U8(matrixCell0);  // requested cells of the card, 0 to 80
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
struct SetLanguageRequest {  // language of the texts that the server sends; no reply
    MSG_ID(3);
    MSG_U8(language);
};
struct AcceptEulaRequest {  // no reply
    MSG_ID(4);
    MSG_U8(version);
};
struct VerifySecurityCodeRequest {  // answers SecurityCodeNeededMsg; the reply to the login follows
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
struct CreateAccountMsg {  // on success, the new account is logged in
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
// The preferences record of the account, split into four parts; only the last used part may be shorter.
struct SavePrefsRequest {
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

// --- travel to a game server ---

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
    MSG_ARRAY(u32, counts, DISTRICT_LANGUAGES);  // districts per language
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
    MSG_STRUCT(NetKey, key);  // the guild hall or district
};
struct TravelMsg {  // the game server, which expects these tokens
    MSG_ID(19);
    MSG_U32(transactionId);
    MSG_U32(result);
    MSG_STRUCT(NetAddr, server);
    MSG_U32(tokenA);
    MSG_U32(tokenB);
    MSG_U32(map);
};

// The reply to requests without a reply of their own. NUMBER: the number of the request
template <u32 NUMBER>
struct ResultMsg {
    MSG_ID(NUMBER);
    MSG_U32(transactionId);
    MSG_U32(result);
};

// --- messages without a request ---

struct TerritoryMsg {  // the first message of each connection: the territory suggested by the server
    MSG_ID(20);
    MSG_U32(territory);
};
struct CharacterMsg {  // a character of the account, new or changed
    MSG_ID(21);
    MSG_STRUCT(NetKey, key);
    MSG_TEXT(name, CHARACTER_NAME_CHARS);
    MSG_U32(deletion);     // not 0: the character is scheduled for deletion
    MSG_U32(restriction);  // NetResult of an attempt to play this character
    MSG_BYTES(summary, CHARACTER_SUMMARY_BYTES);
};
struct CharacterCreatedMsg {  // a character was created in the game; follows its CharacterMsg
    MSG_ID(22);
    MSG_TEXT(name, CHARACTER_NAME_CHARS);
};
struct AccountPrefsMsg {
    MSG_ID(23);
    MSG_BYTES(record, ACCOUNT_PREFS_BYTES);
};
enum NetMailStatus : u32 {  // status of the mail that validates the account's e-mail address
    NET_MAIL_VALIDATION_REJECTED = 2,
    NET_MAIL_VALIDATION_RETURNED = 3,
};
struct EmailStatusMsg {
    MSG_ID(24);
    MSG_U32(status);  // NetMailStatus; other values mean no problem
};
struct AccountFeatureMsg {  // the account has received a feature
    MSG_ID(25);
    MSG_U32(feature);
    MSG_U32(count);  // new total
};
struct AccountAccessMsg {  // replaces the values of LoginMsg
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
struct GameAccountsMsg {  // the player must select one of them to log in
    MSG_ID(28);
    MSG_ARRAY(GameAccountName, names, 24);
};
struct SecurityCodeNeededMsg {  // the player must enter a code to log in
    MSG_ID(55);
    MSG_U32(kind);
};
