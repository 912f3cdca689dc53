// actform.h - where the player types who he is: his account, his password, and the name of one of his characters.
//
// It tells FormChanged whenever it becomes complete or is not any more, and EditEnter.
#pragma once
#include "base/rtl/mem.h"
#include "engine/controls/edit/ctledit.h"
#include "net/const/loginmsg.h"

constexpr u32 ACT_FORM_FIXED_ACCOUNT = 0x1000;  // styles
constexpr u32 ACT_FORM_FIXED_CHARACTER = 0x2000;
constexpr u32 ACT_FORM_NO_REMEMBER = 0x4000;  // without the box that keeps the account's name

struct ActFormParam {  // createParam: what stands there at first, or null
    const char16_t * account;
    const char16_t * character;
};
void ActFormProc(const FrameMsg & msg);

constexpr u32 ACT_PASSWORD_CHARS = 101;  // with the terminator
struct ActCredentials {                  // nothing of it stays in memory
    char16_t account[ACCOUNT_NAME_CHARS] = {};
    char16_t password[ACT_PASSWORD_CHARS] = {};
    char16_t character[CHARACTER_NAME_CHARS] = {};

    ActCredentials() = default;
    ActCredentials(const ActCredentials &) = delete;
    ~ActCredentials() { MemWipe(this, sizeof *this); }
};
void ActFormRead(FrameId form, ActCredentials * credentials);
void ActFormSetAccount(FrameId form, const char16_t * name);  // which has no character yet
bool ActFormIsComplete(FrameId form);
void ActFormSetPassword(FrameId form, const char16_t * password);  // empty: forgets it
void ActFormFocus(FrameId form);                                   // what is still to be typed
void ActFormFocusAccount(FrameId form);

enum ActLoginTerritory : u32 {
    ACT_LOGIN_WORLD,
    ACT_LOGIN_CHINA,
    ACT_LOGIN_CHINA_2,
    ACT_LOGIN_TERRITORIES,  // none is chosen
};
// Decides what a name without "@" ends in.
void ActFormSetTerritory(FrameId form, ActLoginTerritory territory);
