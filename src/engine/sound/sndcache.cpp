#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "base/services/riff.h"
#include "engine/sound/decode/sndfilter.h"
#include "engine/sound/sndint.h"
#include <utility>

// What the same file is kept in more than one form for: the device makes different sounds of it.
constexpr u32 FORM_FLAGS = SND_FLAG_PAN | SND_FLAG_PITCH | SND_FLAG_3D | SND_FLAG_AMPLITUDE;
constexpr f32 HARDLY_AUDIBLE = 0.01f;

enum class EntryState : u8 {
    EMPTY,  // asked for again, it is read again
    LOADING,
    DECODING,
    SAMPLES,
    STREAM,  // each sound decodes for itself
    SCRIPT,
    BROKEN,
};

struct SndEntry {
    THashLink link;
    TLink inPending;  // while there is something to do
    TLink inUnused;   // while no sound is
    char16_t name[MAX_PATH];
    u32 form = 0;
    EntryState state = EntryState::EMPTY;
    bool isReported = false;
    HFile file = nullptr;  // while it loads
    u32 openedMs = 0;      // or tried to
    SndTaskRef task;
    SndDeviceSound * master = nullptr;  // voices are duplicates of it
    SndWaveFormat format = {};
    u32 bytes = 0;
    std::shared_ptr<const SndScriptCode> script;
    std::shared_ptr<SndFilter> filter;
    f32 amplitude = 0;
    u32 soundCount = 0;
    TList<CSound, &CSound::inEntry> sounds;

    ~SndEntry();
};

static THash<SndEntry, &SndEntry::link, &SndEntry::name> s_entries;
static TList<SndEntry, &SndEntry::inPending> s_pending;
static TList<SndEntry, &SndEntry::inUnused> s_unused;  // the longest unused first
static u32 s_bytes, s_limit;

static void SetBytes(SndEntry * entry, u32 bytes) {
    s_bytes += bytes - entry->bytes;
    entry->bytes = bytes;
}

SndEntry::~SndEntry() {
    VERIFY(!soundCount);
    if (master) SndGetDevice()->ReleaseSound(master);
    SetBytes(this, 0);
    HandleCloseSafe(file);
    s_entries.Remove(this);
}

// --- Loading ------------------------------------------------------------------------------------------

static void Report(SndEntry * entry, const char * what) {
    char16_t name[MAX_PATH];
    if (std::exchange(entry->isReported, true)) return;
    FileRefGetName(entry->name, name, MAX_PATH);
    LogMsg(LOG_ERROR, "Sound '%S' %s", name, what);
}

static void Open(SndEntry * entry) {
    entry->openedMs = SndGetNow();
    entry->file = FileOpen(entry->name, FILE_OPEN_READ);
    if (entry->file)
        entry->state = EntryState::LOADING;
    else
        Report(entry, "not found");
}

static void Break(SndEntry * entry) {
    entry->state = EntryState::BROKEN;
    Report(entry, "cannot be played");
}

// A busy thread serves what lasts and what is said first; of the rest nobody misses one.
static bool MayDecode(u32 flags) {
    const SndType type = static_cast<SndType>(flags & SND_FLAG_TYPE);
    if (flags & SND_FLAG_LOOPING || type == SND_TYPE_MUSIC || type == SND_TYPE_DIALOG) return true;
    return SndGetVolume(type) >= HARDLY_AUDIBLE && SndDecodesRunning() < SndGetQualityRow().decodes;
}

static void Decode(SndEntry * entry, bool isStream) {
    if (entry->form & SND_FLAG_AMPLITUDE) entry->filter = std::make_shared<SndFilter>();
    if (isStream) {
        entry->state = EntryState::STREAM;
        return HandleClose(std::exchange(entry->file, nullptr));
    }
    entry->task = SndDecodeWhole(std::exchange(entry->file, nullptr), entry->form, entry->filter);
    entry->state = EntryState::DECODING;
}

static void Load(SndEntry * entry) {
    if (!FileIsLoaded(entry->file)) return;
    u32 bytes;
    const void * const data = FileLock(entry->file, &bytes);
    const bool isScript = RiffGetType(bytes, data) == RIFF_TYPE_SOUND;
    const bool isStream = !isScript && SndShouldStream(data, bytes, entry->form);
    if (isScript) entry->script = SndScriptCompile(entry->name, data, bytes);
    FileUnlock(entry->file, data);
    const CSound * const first = entry->sounds.Head();
    if (!isScript && first && MayDecode(first->request.flags)) return Decode(entry, isStream);
    HandleClose(std::exchange(entry->file, nullptr));
    entry->state = isScript ? EntryState::SCRIPT : EntryState::EMPTY;
    if (isScript) SetBytes(entry, bytes);
}

static void TakeSamples(SndEntry * entry) {
    if (!entry->task->IsReady()) return;
    const SndTaskRef task = std::exchange(entry->task, nullptr);
    if (!task->sound) return Break(entry);
    entry->master = task->sound;
    SndGetDevice()->AddRefSound(entry->master);
    entry->format = task->format;
    SetBytes(entry, task->bytes);
    entry->state = EntryState::SAMPLES;
}

// --- Starting -----------------------------------------------------------------------------------------

static void SetPending(SndEntry * entry, bool isPending) {
    if (!isPending)
        s_pending.Unlink(entry);
    else if (!s_pending.IsLinked(entry))
        s_pending.LinkTail(entry);
}

// What plays until somebody ends it begins when its file has been downloaded.
static bool IsAwaited(const SndEntry & entry, const CSound & sound) {
    return entry.state == EntryState::EMPTY && sound.request.flags & SND_FLAG_LOOPING &&
           ExtractArchiveFileId(entry.name);
}

// False: it waits on.
static bool StartSound(SndEntry * entry, CSound * sound) {
    if (IsAwaited(*entry, *sound)) return false;
    if (entry->state == EntryState::SCRIPT) {
        if (sound->isDropped)
            delete sound;
        else
            sound->RunScript(entry->script);
        return true;
    }
    if (entry->state == EntryState::STREAM) {
        if (!sound->PrepareStream()) return false;
        if (!sound->voice) Break(entry);
    }
    const bool hasData = entry->state == EntryState::SAMPLES || entry->state == EntryState::STREAM;
    if (!hasData || !sound->Start()) delete sound;
    return true;
}

// Loads what the entry still lacks, and starts the sounds that wait for it.
static void Process(SndEntry * entry) {
    constexpr u32 PAUSE_MS = 1000;  // between looks for a file that is missing
    if (entry->state == EntryState::EMPTY && SndGetNow() - entry->openedMs >= PAUSE_MS) Open(entry);
    if (entry->state == EntryState::LOADING) Load(entry);
    if (entry->state == EntryState::DECODING) TakeSamples(entry);
    if (entry->state == EntryState::LOADING || entry->state == EntryState::DECODING)
        return SetPending(entry, true);
    bool isPending = false;
    TList<CSound, &CSound::inEntry> left;  // each may end while another starts
    left.Splice(entry->sounds);
    while (CSound * const sound = left.Head()) {
        entry->sounds.LinkTail(sound);
        if (sound->IsWaiting()) isPending |= !StartSound(entry, sound);
    }
    SetPending(entry, isPending);
}

void SndCachePlay(const char16_t * filename, CSoundHandle * handle, const SndRequest & request) {
    const bool loops = request.flags & (SND_FLAG_LOOPING | SND_FLAG_TIMED);
    const u32 form = (request.flags & FORM_FLAGS) | (loops ? SND_FLAG_LOOPING : 0);
    SndEntry * entry = s_entries.Find(filename);
    while (entry && entry->form != form) entry = s_entries.FindNext(entry);
    if (entry && request.flags & SND_FLAG_UNIQUE && entry->soundCount) return;
    if (!entry) {
        entry = new SndEntry;
        StrCopy(entry->name, filename, MAX_PATH);
        entry->form = form;
        s_entries.Add(entry);
    }
    if (entry->state == EntryState::EMPTY) Open(entry);
    new CSound(entry, handle, request);
    Process(entry);
}

void SndCacheUpdate() {
    for (SndEntry * const entry : s_pending) Process(entry);
}

// --- What is kept -------------------------------------------------------------------------------------

void SndCacheInit() {
    constexpr u32 MIB = 1 << 20, SMALL = 272, MEDIUM = 400;
    MemSystemStatus memory;
    MemGetSystemStatus(&memory);
    s_limit = (memory.totalPhysical < SMALL ? 16 : memory.totalPhysical < MEDIUM ? 32 : 64) * MIB;
}

void SndCacheEvict() {
    while (s_bytes >= s_limit && !s_unused.IsEmpty()) delete s_unused.Head();
}

void SndCacheFlush() {
    for (SndEntry * const entry : s_entries)
        if (!entry->script) delete entry;
}

void SndCacheDestroy() {
    for (SndEntry * const entry : s_entries) delete entry;
    VERIFY(!s_bytes);
}
u32 SndCacheGetBytes() { return s_bytes; }

// --- For its sounds -----------------------------------------------------------------------------------

void SndEntryAddSound(SndEntry * entry, CSound * sound) {
    entry->sounds.LinkTail(sound);
    ++entry->soundCount;
    s_unused.Unlink(entry);
}
void SndEntryRemoveSound(SndEntry * entry, CSound * sound) {
    sound->inEntry.Unlink();
    if (!--entry->soundCount) s_unused.LinkTail(entry);
}

SndDeviceSound * SndEntryCreateVoice(SndEntry * entry) {
    return entry->master ? SndGetDevice()->DuplicateSound(entry->master) : nullptr;
}

SndTaskRef SndEntryCreateStream(const SndEntry * entry) {
    const HFile file = FileOpen(entry->name, FILE_OPEN_READ);
    return file ? SndDecodeStream(file, entry->form, entry->filter) : nullptr;
}

void SndEntrySetFormat(SndEntry * entry, const SndWaveFormat & format) { entry->format = format; }
const SndWaveFormat & SndEntryGetFormat(const SndEntry * entry) { return entry->format; }

void SndEntryRewindFilter(SndEntry * entry) {
    if (entry->filter) entry->filter->Reset();
}
void SndEntryTickFilter(SndEntry * entry, u32 ms) {
    if (entry->filter) entry->amplitude = entry->filter->GetLevel(ms);
}
f32 SndEntryGetAmplitude(const SndEntry * entry) { return entry->amplitude; }
