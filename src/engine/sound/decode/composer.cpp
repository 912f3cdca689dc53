#include "engine/sound/decode/composer.h"
#include "base/os/system/path.h"
#include "base/os/system/registry.h"
#include "base/rtl/owner.h"
#include "base/rtl/product.h"
#include "host/system/library.h"
#include <algorithm>
#include <atomic>
#include <bit>

struct PluginFunctions {
    i32 (*initialize)();
    void (*destroy)();
    void (*setLogging)(i32 isOn);
    i32 (*start)(const MusicPluginParams * params);
    void (*stop)();
    i32 (*getFormat)(SndWaveFormat * format);
    u32 (*getData)(void * data, u32 bytes);
    i32 (*getVolume)(u32 instance);
};
static constexpr const char * EXPORT_NAMES[] = {
    "ComposerInitialize", "ComposerDestroy",   "ComposerSetLogging", "ComposerStart",
    "ComposerStop",       "ComposerGetFormat", "ComposerGetData",    "ComposerGetVolume"};
static_assert(sizeof(PluginFunctions) == sizeof(void *) * std::size(EXPORT_NAMES));

static HostLibrary * s_library;
static PluginFunctions s_plugin;
static SndPluginState s_state;
static std::atomic<u32> s_instance;  // id of the playing instance; 0: none
static u32 s_lastInstance;

static bool ResolveFunctions() {
    void * functions[std::size(EXPORT_NAMES)];
    for (usize i = 0; i < std::size(EXPORT_NAMES); ++i)
        if (!(functions[i] = HostLibraryFindFunction(s_library, EXPORT_NAMES[i]))) return false;
    s_plugin = std::bit_cast<PluginFunctions>(functions);
    return true;
}

bool SndPluginLoad() {
    char16_t folder[MAX_PATH], path[MAX_PATH];
    SndPluginUnload();
    s_state = SND_PLUGIN_NONE;
    OsRegGetProgramString(u"LiveScore", u"MusicPath", folder, MAX_PATH);
    if (!folder[0]) return false;
    s_state = SND_PLUGIN_FAILED;
    PathCombine(path, folder, u"ls_" PRODUCT_NAME ".dll", MAX_PATH);
    if (PathIsRelative(path) || !(s_library = HostLibraryOpen(path))) return false;
    if (ResolveFunctions() && s_plugin.initialize()) {
        s_state = SND_PLUGIN_READY;
        return true;
    }
    SndPluginUnload();
    return false;
}

void SndPluginUnload() {
    if (s_plugin.destroy) s_plugin.destroy();
    if (s_library) HostLibraryClose(s_library);
    s_library = nullptr;
    s_plugin = {};
    s_instance = 0;
    if (s_state != SND_PLUGIN_FAILED) s_state = SND_PLUGIN_NONE;
}

SndPluginState SndPluginGetState() { return s_state; }

u32 SndPluginStart(const MusicPluginParams * params) {
    if (!s_plugin.start || !s_plugin.start(params)) return 0;
    s_state = SND_PLUGIN_PLAYING;
    if (!++s_lastInstance) ++s_lastInstance;
    return s_instance = s_lastInstance;
}

void SndPluginStop(u32 instance) {
    if (!instance || !s_instance.compare_exchange_strong(instance, 0)) return;
    s_plugin.stop();
    s_state = SND_PLUGIN_READY;
}

static bool IsCurrentInstance(u32 instance) { return instance && instance == s_instance; }

// The device plays the plug-in's samples like those of MP3 files, so only the same formats are supported.
static bool IsSupportedFormat(const SndWaveFormat & format) {
    return format.formatTag == SND_FORMAT_PCM && format.bitsPerSample == 16 &&
           (format.channels == 1 || format.channels == 2) && format.samplesPerSecond >= 8000 &&
           format.samplesPerSecond <= 48000;
}

bool SndPluginGetFormat(u32 instance, SndWaveFormat * format) {
    *format = {};
    if (!IsCurrentInstance(instance) || !s_plugin.getFormat(format) || !IsSupportedFormat(*format))
        return false;
    format->blockAlign = static_cast<u16>(format->channels * 2);
    format->bytesPerSecond = format->samplesPerSecond * format->blockAlign;
    return true;
}

u32 SndPluginGetData(u32 instance, void * data, u32 bytes) {
    u32 writtenBytes = 0;
    while (writtenBytes < bytes && IsCurrentInstance(instance)) {
        const u32 newBytes =
            std::min(s_plugin.getData(static_cast<u8 *>(data) + writtenBytes, bytes - writtenBytes),
                     bytes - writtenBytes);
        if (!newBytes) break;
        writtenBytes += newBytes;
    }
    return writtenBytes;
}

i32 SndPluginGetVolume(u32 instance) {
    return IsCurrentInstance(instance) ? s_plugin.getVolume(instance) : 0;
}
