#include "qv/main/neighbours.h"
#include "base/os/sysinfo.h"

void FrameBroadcastMsg(u32, const void *, u32) {}
void FrameSetKeyRemap(u32, const u32 *) {}

void UiPrefGetMapping(u32, const PrefMapping ** table, u32 * count) {
    static constexpr PrefMapping SAME[] = {{0, 0}};
    *table = SAME;
    *count = ArrayLength(SAME);
}

u32  GcGetAccountTerritory() { return 0; }
bool GcSendAccountPrefs(u32, const void *) { return false; }
void CharSendPrefs(u32, const void *) {}

const u32 * ConstKeyGetDefaultMap() {
    static constexpr u32 UNBOUND[KEYS] = {};
    return UNBOUND;
}

bool LangIsTextLanguage(u32 language) { return language != 7; }
bool LangIsAudioLanguage(u32 language) { return language <= 5 || language == 7; }
u32  LangDefaultAudioLanguage(u32 language) {
     if (!LangIsAudioLanguage(language)) language = OsGetUserLanguage();
    return LangIsAudioLanguage(language) ? language : 0;
}
