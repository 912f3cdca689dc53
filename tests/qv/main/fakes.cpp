#include "fakes.h"
#include "base/archive/file.h"
#include "base/os/system/path.h"
#include "engine/agent/agent.h"
#include "engine/model/model.h"
#include "engine/sound/sound.h"
#include "qv/composite/cps.h"
#include "qv/net/cli/gc.h"
#include "qv/pref/prconst.h"
#include <utility>

MainFakes g_fakes;
static HArchive s_archive;

static std::string Text(u32 number) { return std::to_string(number); }

static std::string Text(const char16_t * text) {
    const std::u16string wide = text;
    return {wide.begin(), wide.end()};
}

template <class... Args>
static bool Call(const std::string & name, Args... args) {
    g_fakes.calls.push_back((name + ... + (" " + Text(args))));
    const bool isRefused = g_fakes.refuses == name;
    if (isRefused || name == "DnCloseSplash") g_fakes.isUp = true;
    return !isRefused;
}

// --- Content and installation

const char16_t * NetDiagGetLogName() { return u"NetworkDiag.log"; }

void NetDiagRun(const char16_t * logPath, const char16_t *) { Call(__func__, PathGetFileName(logPath)); }
void DnSetEnabled(bool enable) { Call(__func__, enable); }
void DnCloseSplash() { Call(__func__); }

bool DnOpen() {
    if (!g_fakes.archivePath.empty()) {
        s_archive = FileOpenArchive(g_fakes.archivePath.c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);
        FileSetDefaultArchive(s_archive);
    }
    return Call(__func__);
}

bool DnStart(bool needsInstall, bool imageFlag, bool repair, bool fqdn) {
    return Call(__func__, needsInstall, imageFlag, repair, fqdn);
}

void DnShutdown() {
    if (s_archive) HandleClose(s_archive);
    Call(__func__);
}

DnInstallAnswer DnInstallDialog(const char16_t * installPath, bool uninstall, bool imageFlag) {
    Call(__func__, PathGetFileName(installPath), uninstall, imageFlag);
    return g_fakes.installAnswer;
}

// --- Sound, models, servers

void SndSetDeviceType(SndDeviceType type) { Call(__func__, type); }
i32 SndSetGlobalVar(u32 key, i32 value) {
    Call(__func__, key, static_cast<u32>(value));
    return value;
}
void SndLoadCategories(const char16_t * path) { Call(__func__, ExtractArchiveFileId(path)); }
void SndLoadEnvironments(const char16_t * path) { Call(__func__, ExtractArchiveFileId(path)); }
void SndInit(u32 seed) { Call(__func__, seed); }
void SndSetAppActive(bool active) { Call(__func__, active); }
void SndDestroy() { Call(__func__); }
void ModelSetCacheRetain(bool retain) { Call(__func__, retain); }
void ModelSuppressAnimLod(bool suppress) { Call(__func__, suppress); }
void ModelSuppressImpostors(bool suppress) { Call(__func__, suppress); }
void ModelShutdown() { Call(__func__); }
void CpsInitialize() { Call(__func__); }
void CpsShutdown() { Call(__func__); }
void AgentRemoveAll() { Call(__func__); }
bool GcSetAuthServer(const char16_t * address) { return Call(__func__, address); }
bool GcInitialize(u16 clientPort) { return Call(__func__, clientPort); }
void TopicsRegister() { Call(__func__); }
void GcShutdown() { Call(__func__); }
u16 FcGetClientPort() { return 6112; }

// --- Texts and screens

const char * ConstTextEmbGet(u32) { return "text"; }

void UiCreateRoot() { Call(__func__); }
void UiShutdown() { Call(__func__); }

void UiSetFrameRateLimit(u32 framesPerSecond) {  // comes with every frame: only changes count
    static u32 s_limit = 60;
    if (std::exchange(s_limit, framesPerSecond) != framesPerSecond) Call(__func__, framesPerSecond);
}

bool UiInitialize(const StartRecord & record) {
    g_fakes.record = record;
    if (g_fakes.inUi) g_fakes.inUi();
    return Call(__func__);
}

// --- What the preferences ask

void FrameBroadcastRaw(u32, void *, const void *) {}
void FrameSetKeyRemap(u32, const u32 *) {}
i32 GcGetAccountTerritory() { return 0; }
bool GcSendAccountPrefs(u32, const void *) { return Call(__func__); }
bool CharSendPrefs(u32, const void *) { return true; }
bool LangIsTextLanguage(u32) { return true; }
bool LangIsAudioLanguage(u32) { return true; }
u32 LangDefaultAudioLanguage(u32 language) { return language; }

void UiPrefGetValueMap(PrefValue, const PrefMapping ** table, u32 * count) {
    static constexpr PrefMapping SAME[] = {{0, 0}};
    *table = SAME;
    *count = 1;
}

const u32 * ConstKeyGetDefaultMap() {
    static constexpr u32 UNBOUND[OS_KEYS] = {};
    return UNBOUND;
}
