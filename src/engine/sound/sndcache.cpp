#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "base/services/riff.h"
#include "engine/sound/decode/sndfilter.h"
#include "engine/sound/sndint.h"
#include <utility>

// A file has an entry for each combination of these flags, because the device creates different sounds for them.
constexpr u32 VARIANT_MASK = SND_FLAG_PAN | SND_FLAG_PITCH | SND_FLAG_3D | SND_FLAG_AMPLITUDE;
constexpr f32 MIN_AUDIBLE_GAIN = 0.01f;

enum class CacheState : u8 {
    NOT_LOADED,  // not loaded; the next request tries again
    LOADING,
    DECODING,
    DECODED,
    STREAMED,  // each sound has its own decoder
    SCRIPT,
    INVALID,
};

struct SndCacheEntry {
    THashLink link;
    TLink pendingLink;  // while it loads or its sounds wait
    TLink unusedLink;   // while it has no sounds
    char16_t filename[MAX_PATH];
    u32 variantFlags = 0;
    CacheState state = CacheState::NOT_LOADED;
    bool isErrorLogged = false;
    HFile file = nullptr;       // only while it loads
    u32 lastOpenAttemptMs = 0;  // time of the last attempt to open the file
    DecodeTaskRef decodeTask;
    SndDeviceSound * masterSound = nullptr;  // voices are duplicates of it
    SndWaveFormat format = {};
    u32 bytes = 0;
    std::shared_ptr<const SndScriptCode> script;
    std::shared_ptr<SndFilter> levelFilter;
    f32 amplitude = 0;
    u32 soundCount = 0;
    TList<CSound, &CSound::entryLink> sounds;

    ~SndCacheEntry();
};

static THash<SndCacheEntry, &SndCacheEntry::link, &SndCacheEntry::filename> s_cacheEntries;
static TList<SndCacheEntry, &SndCacheEntry::pendingLink> s_pendingEntries;
static TList<SndCacheEntry, &SndCacheEntry::unusedLink> s_unusedEntries;  // least recently used first
static u32 s_cacheBytes, s_maxCacheBytes;

static void SetEntryBytes(SndCacheEntry * entry, u32 bytes) {
    s_cacheBytes += bytes - entry->bytes;
    entry->bytes = bytes;
}

SndCacheEntry::~SndCacheEntry() {
    VERIFY(!soundCount);
    if (masterSound) SndGetDevice()->ReleaseSound(masterSound);
    SetEntryBytes(this, 0);
    HandleCloseSafe(file);
    s_cacheEntries.Remove(this);
}

// --- Loading ------------------------------------------------------------------------------------------

static void LogErrorOnce(SndCacheEntry * entry, const char * problem) {
    char16_t name[MAX_PATH];
    if (std::exchange(entry->isErrorLogged, true)) return;
    FileRefGetName(entry->filename, name, MAX_PATH);
    LogMsg(LOG_ERROR, "Sound '%S' %s", name, problem);
}

static void OpenFile(SndCacheEntry * entry) {
    entry->lastOpenAttemptMs = SndGetNow();
    entry->file = FileOpen(entry->filename, FILE_OPEN_READ);
    if (entry->file)
        entry->state = CacheState::LOADING;
    else
        LogErrorOnce(entry, "not found");
}

static void MarkInvalid(SndCacheEntry * entry) {
    entry->state = CacheState::INVALID;
    LogErrorOnce(entry, "cannot be played");
}

// Loops, music and dialogue are always decoded. Other sounds are skipped if they are inaudible or too many files are
// being decoded.
static bool IsDecodeAllowed(u32 flags) {
    const SndType type = static_cast<SndType>(flags & SND_TYPE_MASK);
    if (flags & SND_FLAG_LOOPING || type == SND_TYPE_MUSIC || type == SND_TYPE_DIALOG) return true;
    return SndGetVolume(type) >= MIN_AUDIBLE_GAIN &&
           SndGetActiveDecodeCount() < SndGetQualitySettings().maxActiveDecodes;
}

static void StartDecoding(SndCacheEntry * entry, bool isStream) {
    if (entry->variantFlags & SND_FLAG_AMPLITUDE) entry->levelFilter = std::make_shared<SndFilter>();
    if (isStream) {
        entry->state = CacheState::STREAMED;
        return HandleClose(std::exchange(entry->file, nullptr));
    }
    entry->decodeTask =
        SndDecodeFile(std::exchange(entry->file, nullptr), entry->variantFlags, entry->levelFilter);
    entry->state = CacheState::DECODING;
}

static void UpdateLoading(SndCacheEntry * entry) {
    if (!FileIsLoaded(entry->file)) return;
    u32 bytes;
    const void * const data = FileLock(entry->file, &bytes);
    const bool isScript = RiffGetType(bytes, data) == RIFF_TYPE_SOUND_SCRIPT;
    const bool isStream = !isScript && SndShouldStream(data, bytes, entry->variantFlags);
    if (isScript) entry->script = SndScriptLoad(entry->filename, data, bytes);
    FileUnlock(entry->file, data);
    const CSound * const firstSound = entry->sounds.Head();
    if (!isScript && firstSound && IsDecodeAllowed(firstSound->request.flags))
        return StartDecoding(entry, isStream);
    HandleClose(std::exchange(entry->file, nullptr));
    entry->state = isScript ? CacheState::SCRIPT : CacheState::NOT_LOADED;
    if (isScript) SetEntryBytes(entry, bytes);
}

static void UpdateDecoding(SndCacheEntry * entry) {
    if (!entry->decodeTask->IsReady()) return;
    const DecodeTaskRef finishedTask = std::exchange(entry->decodeTask, nullptr);
    if (!finishedTask->sound) return MarkInvalid(entry);
    entry->masterSound = finishedTask->sound;
    SndGetDevice()->AddRefSound(entry->masterSound);
    entry->format = finishedTask->format;
    SetEntryBytes(entry, finishedTask->bytes);
    entry->state = CacheState::DECODED;
}

// --- Starting -----------------------------------------------------------------------------------------

static void SetPending(SndCacheEntry * entry, bool isPending) {
    if (!isPending)
        s_pendingEntries.Unlink(entry);
    else if (!s_pendingEntries.IsLinked(entry))
        s_pendingEntries.LinkTail(entry);
}

// A loop whose archive file is missing starts when the file has been downloaded. Other sounds are dropped.
static bool IsWaitingForDownload(const SndCacheEntry & entry, const CSound & sound) {
    return entry.state == CacheState::NOT_LOADED && sound.request.flags & SND_FLAG_LOOPING &&
           ExtractArchiveFileId(entry.filename);
}

// False: the sound still waits for its file. True: it has started, or was deleted because it cannot play.
static bool StartOrDeleteSound(SndCacheEntry * entry, CSound * sound) {
    if (IsWaitingForDownload(*entry, *sound)) return false;  // it remains pending
    if (entry->state == CacheState::SCRIPT) {
        if (sound->isHandleClosed)
            delete sound;
        else
            sound->RunScript(entry->script);
        return true;
    }
    if (entry->state == CacheState::STREAMED) {
        if (!sound->PrepareStream()) return false;
        if (!sound->voice) MarkInvalid(entry);
    }
    const bool hasData = entry->state == CacheState::DECODED || entry->state == CacheState::STREAMED;
    if (!hasData || !sound->Start()) delete sound;
    return true;
}

// Continues to load the entry, and starts its waiting sounds when it is ready.
static void UpdateEntry(SndCacheEntry * entry) {
    constexpr u32 RETRY_MS = 1000;  // for missing files
    if (entry->state == CacheState::NOT_LOADED && SndGetNow() - entry->lastOpenAttemptMs >= RETRY_MS)
        OpenFile(entry);
    if (entry->state == CacheState::LOADING) UpdateLoading(entry);
    if (entry->state == CacheState::DECODING) UpdateDecoding(entry);
    if (entry->state == CacheState::LOADING || entry->state == CacheState::DECODING)
        return SetPending(entry, true);
    bool isPending = false;
    TList<CSound, &CSound::entryLink> remainingSounds;  // starting a sound can delete others
    remainingSounds.Splice(entry->sounds);
    while (CSound * const sound = remainingSounds.Head()) {
        entry->sounds.LinkTail(sound);
        if (sound->IsWaiting()) isPending |= !StartOrDeleteSound(entry, sound);
    }
    SetPending(entry, isPending);
}

void SndCachePlay(const char16_t * filename, CSoundHandle * handle, const SndPlayRequest & request) {
    const bool isLooping = request.flags & (SND_FLAG_LOOPING | SND_FLAG_TIMED);
    const u32 variantFlags = (request.flags & VARIANT_MASK) | (isLooping ? SND_FLAG_LOOPING : 0);
    SndCacheEntry * entry = s_cacheEntries.Find(filename);
    while (entry && entry->variantFlags != variantFlags) entry = s_cacheEntries.FindNext(entry);
    if (entry && request.flags & SND_FLAG_UNIQUE && entry->soundCount) return;
    if (!entry) {
        entry = new SndCacheEntry;
        StrCopy(entry->filename, filename, MAX_PATH);
        entry->variantFlags = variantFlags;
        s_cacheEntries.Add(entry);
    }
    if (entry->state == CacheState::NOT_LOADED) OpenFile(entry);
    new CSound(entry, handle, request);  // adds itself to the entry
    UpdateEntry(entry);
}

void SndCacheUpdate() {
    for (SndCacheEntry * const entry : s_pendingEntries) UpdateEntry(entry);
}

// --- Memory -------------------------------------------------------------------------------------------

void SndCacheInit() {
    constexpr u32 MIB = 1 << 20, LOW_MEMORY_MIB = 272, MEDIUM_MEMORY_MIB = 400;
    MemSystemStatus memory;
    MemGetSystemStatus(&memory);
    s_maxCacheBytes = (memory.totalPhysical < LOW_MEMORY_MIB      ? 16
                       : memory.totalPhysical < MEDIUM_MEMORY_MIB ? 32
                                                                  : 64) *
                      MIB;
}

void SndCacheEvict() {
    while (s_cacheBytes >= s_maxCacheBytes && !s_unusedEntries.IsEmpty()) delete s_unusedEntries.Head();
}

void SndCacheFlush() {
    for (SndCacheEntry * const entry : s_cacheEntries)
        if (!entry->script) delete entry;
}

void SndCacheDestroy() {
    for (SndCacheEntry * const entry : s_cacheEntries) delete entry;
    VERIFY(!s_cacheBytes);
}
u32 SndCacheGetBytes() { return s_cacheBytes; }

// --- Functions for CSound -----------------------------------------------------------------------------

void SndCacheAddSound(SndCacheEntry * entry, CSound * sound) {
    entry->sounds.LinkTail(sound);
    ++entry->soundCount;
    s_unusedEntries.Unlink(entry);
}
void SndCacheRemoveSound(SndCacheEntry * entry, CSound * sound) {
    sound->entryLink.Unlink();
    if (!--entry->soundCount) s_unusedEntries.LinkTail(entry);
}

SndDeviceSound * SndCacheCreateVoice(SndCacheEntry * entry) {
    return entry->masterSound ? SndGetDevice()->DuplicateSound(entry->masterSound) : nullptr;
}

DecodeTaskRef SndCacheCreateStream(const SndCacheEntry * entry) {
    const HFile file = FileOpen(entry->filename, FILE_OPEN_READ);
    return file ? SndStreamFile(file, entry->variantFlags, entry->levelFilter) : nullptr;
}

void SndCacheSetFormat(SndCacheEntry * entry, const SndWaveFormat & format) { entry->format = format; }
const SndWaveFormat & SndCacheGetFormat(const SndCacheEntry * entry) { return entry->format; }

void SndCacheResetAmplitude(SndCacheEntry * entry) {
    if (entry->levelFilter) entry->levelFilter->Reset();
}
void SndCacheUpdateAmplitude(SndCacheEntry * entry, u32 ms) {
    if (entry->levelFilter) entry->amplitude = entry->levelFilter->ReadLevel(ms);
}
f32 SndCacheGetAmplitude(const SndCacheEntry * entry) { return entry->amplitude; }
