// Without a server: each request ends unheard, and there is no account.
#include "qv/net/cli/gc.h"

void GcSetAuthServer(const char16_t *) {}
bool GcInitialize(u16) { return true; }
void GcShutdown() {}

void GcLoginPortal(const char16_t *, const char16_t *, const char16_t *, const char16_t *) {}
void GcSetPasswordLength(u32) {}
bool GcGetGameAccounts(u32, char16_t (&)[ACCOUNT_NAME_CHARS]) { return false; }
void GcChooseGameAccount(const char16_t *) {}
void GcSendSecurityCode(const char16_t *, bool) {}
void GcSendMatrixAnswer(const char16_t *) {}
void GcAcceptEula(u32) {}
void GcLogout() {}
void GcCancel(u32) {}
bool GcIsLoginConnected() { return false; }
void GcSetLanguage(u32) {}

i32 GcGetAuthTerritory(i32 * territory) {
    *territory = -1;
    return 1;
}

void GcCreateAccount(const char16_t *, const char16_t *) {}
void GcSetAccountAddress(const GcAddress &) {}
void GcChangeEmail(const char16_t *, const char16_t *) {}
void GcResendValidationMail() {}
void GcRequestPasswordReset(const char16_t *) {}

void GcGetAccountName(char16_t * name, u32 chars) {
    if (chars) name[0] = 0;
}
u32  GcGetAccountType() { return 0; }
i32  GcGetAccountTerritory() { return 0; }
i32  GcGetTerritory() { return 0; }
void GcSetTerritory(i32) {}
u64  GcGetAccessMask(u32) { return 0; }
u64  GcGetAccessMask2(u32) { return 0; }
u32  GcGetAccountFeatureCount(u32) { return 0; }
void GcGetAccountPrefBlob(TArray<u8> *) {}
bool GcSendAccountPrefs(u32, const void *) { return false; }

bool GcGetCharacter(u32, CharacterSummary * summary) {
    *summary = {};
    return false;
}
bool GcGetCharacterByName(const char16_t *, CharacterSummary * summary) { return GcGetCharacter(0, summary); }
void GcPlayCharacter(const char16_t *) {}
void GcDeleteCharacter(const char16_t *) {}
void GcRenameCharacter(const char16_t *, const char16_t *) {}
void GcPaidRenameCharacter(const char16_t *, const char16_t *) {}
void GcCountRenameUsed() {}
u32  GcGetRenamesUsed() { return 0; }
void GcSendCharacterSummary(const char16_t *, const NetKey &, u32, const void *) {}
bool GcFriendsAvailable() { return false; }

void      GcTravel(const GcTravelTarget &) {}
void      GcEnterGame(const NetAddr &, u32, u32) {}
void      GcDisconnect() {}
MsgConn * GcGetGameConnection() { return nullptr; }
void      GcMsgQueueFlush(u32) {}
void      GcGetPingStats(u32 * last, u32 * average) { *last = *average = 0; }
void      GcGetServerCpu(f32 * load) { *load = 0; }
void      GcQueueDistrictCounts(u32, u32, u32) {}
