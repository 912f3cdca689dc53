// actform.h - the login form: account, password, and the name of one of the account's characters.
//
// Notifies: FormChanged after each change, EditEnter
#pragma once
#include "base/rtl/mem.h"
#include "engine/controls/edit/ctledit.h"
#include "net/const/loginmsg.h"

constexpr u32 ACT_FORM_FIXED_ACCOUNT = 0x1000;    // the player cannot change it
constexpr u32 ACT_FORM_FIXED_CHARACTER = 0x2000;  // likewise
constexpr u32 ACT_FORM_NO_REMEMBER = 0x4000;      // without the box that remembers the account's name

struct ActFormParam {  // createParam: the initial texts; may be null
    const char16_t * account;
    const char16_t * character;
};
void ActFormProc(const FrameMsg & msg);

constexpr u32 ACT_PASSWORD_CHARS = 101;  // with the terminator
struct ActCredentials {                  // wiped from memory by the destructor
    char16_t account[ACCOUNT_NAME_CHARS] = {};
    char16_t password[ACT_PASSWORD_CHARS] = {};
    char16_t character[CHARACTER_NAME_CHARS] = {};

    ActCredentials() = default;
    ActCredentials(const ActCredentials &) = delete;
    ~ActCredentials() { MemWipe(this, sizeof *this); }
};
void ActFormReadCredentials(FrameId form, ActCredentials * credentials);
void ActFormSetAccount(FrameId form, const char16_t * name);  // an account without characters
void ActFormForgetCharacter(FrameId form);  // deletes the remembered name, but none that the player has typed
bool ActFormIsComplete(FrameId form);
void ActFormSetPassword(FrameId form, const char16_t * password);  // empty: deletes it
void ActFormFocusMissingField(FrameId form);  // focuses the first field that is still empty
void ActFormFocusAccount(FrameId form);

enum ActLoginTerritory : u32 {
    ACT_LOGIN_WORLD,
    ACT_LOGIN_CHINA,
    ACT_LOGIN_CHINA_2,
    ACT_LOGIN_TERRITORIES,  // also: none chosen
};
// Determines the suffix of account names without "@".
void ActFormSetTerritory(FrameId form, ActLoginTerritory territory);
