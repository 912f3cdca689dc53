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

static std::string ToText(u32 number) { return std::to_string(number); }

static std::string ToText(const char16_t * text) {
    const std::u16string wide = text;
    return {wide.begin(), wide.end()};
}

template <class... Args>
static bool RecordCall(const std::string & name, Args... args) {
    g_fakes.calls.push_back((name + ... + (" " + ToText(args))));
    const bool isRefused = g_fakes.failingCall == name;
    if (isRefused || name == "DnCloseSplash") g_fakes.isReady = true;
    return !isRefused;
}

// --- Content and installation

const char16_t * NetDiagGetLogName() { return u"NetworkDiag.log"; }

void NetDiagRun(const char16_t * logPath, const char16_t *) {
    RecordCall(__func__, PathGetFileName(logPath));
}
void DnSetEnabled(bool enable) { RecordCall(__func__, enable); }
void DnCloseSplash() { RecordCall(__func__); }

bool DnOpen() {
    if (!g_fakes.archivePath.empty()) {
        s_archive = FileOpenArchive(g_fakes.archivePath.c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);
        FileSetDefaultArchive(s_archive);
    }
    return RecordCall(__func__);
}

bool DnStart(bool needsInstall, bool downloadsAll, bool repair, bool fqdn) {
    return RecordCall(__func__, needsInstall, downloadsAll, repair, fqdn);
}

void DnShutdown() {
    if (s_archive) HandleClose(s_archive);
    RecordCall(__func__);
}

DnInstallAnswer DnInstallDialog(const char16_t * installPath, bool uninstall, bool downloadsAll) {
    RecordCall(__func__, PathGetFileName(installPath), uninstall, downloadsAll);
    return g_fakes.installAnswer;
}

// --- Sound, models, servers

void SndSetDeviceType(SndDeviceType type) { RecordCall(__func__, type); }
i32 SndSetGlobalVar(u32 key, i32 value) {
    RecordCall(__func__, key, static_cast<u32>(value));
    return value;
}
void SndLoadCategories(const char16_t * path) { RecordCall(__func__, ExtractArchiveFileId(path)); }
void SndLoadEnvironments(const char16_t * path) { RecordCall(__func__, ExtractArchiveFileId(path)); }
void SndInit(u32 seed) { RecordCall(__func__, seed); }
void SndSetAppActive(bool active) { RecordCall(__func__, active); }
void SndDestroy() { RecordCall(__func__); }
void ModelSetCacheRetain(bool retain) { RecordCall(__func__, retain); }
void ModelSuppressAnimLod(bool suppress) { RecordCall(__func__, suppress); }
void ModelSuppressImpostors(bool suppress) { RecordCall(__func__, suppress); }
void ModelShutdown() { RecordCall(__func__); }
void CpsInitialize() { RecordCall(__func__); }
void CpsShutdown() { RecordCall(__func__); }
void AgentRemoveAll() { RecordCall(__func__); }
bool GcSetAuthServer(const char16_t * address) { return RecordCall(__func__, address); }
bool GcInitialize(u16 clientPort) { return RecordCall(__func__, clientPort); }
void TopicsRegister() { RecordCall(__func__); }
void GcShutdown() { RecordCall(__func__); }
u16 FcGetClientPort() { return 6112; }

// --- Texts and screens

const char * ConstTextEmbGet(u32) { return "text"; }

void UiCreateRoot() { RecordCall(__func__); }
void UiShutdown() { RecordCall(__func__); }

void UiSetFrameRateLimit(u32 framesPerSecond) {  // called in every frame: only changes are recorded
    static u32 s_limit = 60;
    if (std::exchange(s_limit, framesPerSecond) != framesPerSecond) RecordCall(__func__, framesPerSecond);
}

bool UiInitialize(const StartRecord & record) {
    g_fakes.record = record;
    if (g_fakes.onUiInitialized) g_fakes.onUiInitialized();
    return RecordCall(__func__);
}

// --- Services of the preferences

void FrameBroadcastRaw(u32, void *, const void *) {}
void FrameSetKeyRemap(u32, const u32 *) {}
i32 GcGetAccountTerritory() { return 0; }
bool GcSendAccountPrefs(u32, const void *) { return RecordCall(__func__); }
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
