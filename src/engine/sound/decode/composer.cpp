#include "engine/sound/decode/composer.h"
#include "base/os/system/path.h"
#include "base/os/system/registry.h"
#include "base/rtl/owner.h"
#include "base/rtl/product.h"
#include "host/system/library.h"
#include <algorithm>
#include <atomic>
#include <bit>

struct Composer {
    i32 (*initialize)();
    void (*destroy)();
    void (*setLogging)(i32 isOn);
    i32 (*start)(const ComposerParams * params);
    void (*stop)();
    i32 (*getFormat)(SndWaveFormat * format);
    u32 (*getData)(void * data, u32 bytes);
    i32 (*getVolume)(u32 instance);
};
static constexpr const char * NAMES[] = {"ComposerInitialize", "ComposerDestroy",  "ComposerSetLogging",
                                         "ComposerStart",      "ComposerStop",     "ComposerGetFormat",
                                         "ComposerGetData",    "ComposerGetVolume"};
static_assert(sizeof(Composer) == sizeof(void *) * std::size(NAMES));

static HostLibrary * s_library;
static Composer s_composer;
static ComposerState s_state;
static std::atomic<u32> s_instance;  // that plays; 0: none
static u32 s_lastInstance;

static bool Resolve() {
    void * found[std::size(NAMES)];
    for (usize i = 0; i < std::size(NAMES); ++i)
        if (!(found[i] = HostLibraryFind(s_library, NAMES[i]))) return false;
    s_composer = std::bit_cast<Composer>(found);
    return true;
}

bool ComposerLoad() {
    char16_t folder[MAX_PATH], path[MAX_PATH];
    ComposerUnload();
    s_state = COMPOSER_NONE;
    OsRegGetProgramString(u"LiveScore", u"MusicPath", folder, MAX_PATH);
    if (!folder[0]) return false;
    s_state = COMPOSER_FAILED;
    PathCombine(path, folder, u"ls_" PRODUCT_NAME ".dll", MAX_PATH);
    if (PathIsRelative(path) || !(s_library = HostLibraryOpen(path))) return false;
    if (Resolve() && s_composer.initialize()) {
        s_state = COMPOSER_READY;
        return true;
    }
    ComposerUnload();
    return false;
}

void ComposerUnload() {
    if (s_composer.destroy) s_composer.destroy();
    if (s_library) HostLibraryClose(s_library);
    s_library = nullptr;
    s_composer = {};
    s_instance = 0;
    if (s_state != COMPOSER_FAILED) s_state = COMPOSER_NONE;
}

ComposerState ComposerGetState() { return s_state; }

u32 ComposerStart(const ComposerParams * params) {
    if (!s_composer.start || !s_composer.start(params)) return 0;
    s_state = COMPOSER_PLAYS;
    if (!++s_lastInstance) ++s_lastInstance;
    return s_instance = s_lastInstance;
}

void ComposerStop(u32 instance) {
    if (!instance || !s_instance.compare_exchange_strong(instance, 0)) return;
    s_composer.stop();
    s_state = COMPOSER_READY;
}

static bool IsCurrent(u32 instance) { return instance && instance == s_instance; }

// What comes from there is played by the same code as the game's own files: it keeps to what that can play.
static bool CanPlay(const SndWaveFormat & format) {
    return format.formatTag == SND_FORMAT_PCM && format.bitsPerSample == 16 &&
           (format.channels == 1 || format.channels == 2) && format.samplesPerSecond >= 8000 &&
           format.samplesPerSecond <= 48000;
}

bool ComposerGetFormat(u32 instance, SndWaveFormat * format) {
    *format = {};
    if (!IsCurrent(instance) || !s_composer.getFormat(format) || !CanPlay(*format)) return false;
    format->blockAlign = static_cast<u16>(format->channels * 2);
    format->bytesPerSecond = format->samplesPerSecond * format->blockAlign;
    return true;
}

u32 ComposerGetData(u32 instance, void * data, u32 bytes) {
    u32 done = 0;
    while (done < bytes && IsCurrent(instance)) {
        const u32 got =
            std::min(s_composer.getData(static_cast<u8 *>(data) + done, bytes - done), bytes - done);
        if (!got) break;
        done += got;
    }
    return done;
}

i32 ComposerGetVolume(u32 instance) { return IsCurrent(instance) ? s_composer.getVolume(instance) : 0; }
