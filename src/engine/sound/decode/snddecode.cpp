#include "engine/sound/decode/snddecode.h"
#include "base/os/exe/exethread.h"
#include "base/os/system/exetime.h"
#include "base/os/system/lock.h"
#include "base/rtl/array.h"
#include "base/rtl/owner.h"
#include "engine/sound/decode/composer.h"
#include "engine/sound/decode/sndfilter.h"
#include "engine/sound/mp3/mp3api.h"
#include "engine/sound/sndint.h"
#include <cstring>
#include <vector>

static std::atomic<u32> s_decodes;
static std::atomic<u32> s_steps = 8;

SndTask::~SndTask() noexcept(false) {
    if (sound) SndGetDevice()->ReleaseSound(sound);
}

// --- A file that is being read ------------------------------------------------------------------------

// Behind this mark stand two counts: samples that the encoder put before and behind the sound, so that a loop has no gap.
constexpr u32 AMP_BYTES = 11;

struct Amp {
    u32 lead = 0;
    u32 trail = 0;
};
static bool ReadAmp(const void * data, u32 bytes, Amp * amp) {
    if (bytes < AMP_BYTES || std::memcmp(data, "AMP", 3) != 0) return false;
    std::memcpy(amp, static_cast<const u8 *>(data) + 3, sizeof(*amp));
    return true;
}

bool SndShouldStream(const void * data, u32 bytes, u32 flags) {
    constexpr u32 SHORT_BYTES = 0x40000;
    Amp amp;
    if (bytes <= SHORT_BYTES) return false;
    const bool isExact = ReadAmp(data, bytes, &amp) && (amp.lead || amp.trail);
    return !(isExact && flags & (SND_FLAG_LOOPING | SND_FLAG_TIMED));
}

class Source {  // used by the decode thread alone
public:
    explicit Source(HFile file) : m_file(file) {}
    ~Source() {
        if (m_data) FileUnlock(m_file, m_data);
    }

    bool Open(SndWaveFormat * format) {  // again: from the beginning
        if (!m_data) m_data = FileLock(m_file, &m_bytes);
        const u32 skipped = ReadAmp(m_data, m_bytes, &m_amp) ? AMP_BYTES : 0;
        return Mp3Open(&m_stream, static_cast<const u8 *>(m_data) + skipped, m_bytes - skipped, format);
    }
    u32 Decode(u8 * dest) {  // a frame: its bytes, 0 at the end
        u8 * end = dest;
        u32 room = MP3_MAX_FRAME_BYTES;
        return Mp3Decode(&m_stream, &end, &room) == MP3_DECODED ? static_cast<u32>(end - dest) : 0;
    }
    const Amp & GetAmp() const { return m_amp; }

private:
    HandleOwner<HFile> m_file;
    const void * m_data = nullptr;
    u32 m_bytes = 0;
    Amp m_amp;
    Mp3Stream m_stream = {};
};

// --- Whole files --------------------------------------------------------------------------------------

class WholeTask : public SndTask {
public:
    WholeTask(HFile file, u32 flags, const std::shared_ptr<SndFilter> & filter)
        : m_source(file), m_flags(flags), m_filter(filter) {
        ++s_decodes;
    }
    ~WholeTask() override { --s_decodes; }

private:
    static constexpr u32 MOST_BYTES = 64 << 20;

    u32 GetIntervalMs() const override { return 1; }
    bool Run() override {
        if (!m_isOpen) {
            if (!m_source.Open(&format)) return Finish();
            m_isOpen = true;
        }
        for (u32 steps = s_steps; steps; --steps) {
            if (m_samples.Count() > MOST_BYTES - MP3_MAX_FRAME_BYTES) return Finish();
            const u32 former = m_samples.Count();
            const u32 got = m_source.Decode(m_samples.AddUninit(MP3_MAX_FRAME_BYTES));
            m_samples.SetCount(former + got);
            if (!got) return Finish();
        }
        return true;
    }

    bool Finish() {
        const Amp & amp = m_source.GetAmp();
        const u64 frame = std::max<u32>(format.blockAlign, 1);
        const u64 lead = u64{amp.lead} * 2 / frame * frame, trail = u64{amp.trail} * 2 / frame * frame;
        if (m_isOpen && lead + trail < m_samples.Count()) {
            u8 * const first = m_samples.Data() + lead;
            bytes = static_cast<u32>(m_samples.Count() - lead - trail);
            if (m_filter) {
                m_filter->Configure(format, bytes / 2 / std::max(format.samplesPerSecond / 1000, 1u) + 2);
                m_filter->Process(first, bytes);
            }
            // What has two channels stands nowhere.
            const u32 flags = format.channels > 1 ? m_flags & ~SND_FLAG_3D : m_flags;
            sound = SndGetDevice()->CreateSound(flags, format, bytes, first);
        }
        m_samples.SetAlloc(0);
        return false;
    }

    Source m_source;
    u32 m_flags;
    std::shared_ptr<SndFilter> m_filter;
    bool m_isOpen = false;
    TArray<u8> m_samples;
};

// --- Streams ------------------------------------------------------------------------------------------

// Writes samples into a device sound that plays round and round, always ahead of what is heard.
class StreamTask : public SndTask {
protected:
    static constexpr u32 INTERVAL_MS = 166, DISTANCE = 32;  // bytes that stay between writing and hearing

    StreamTask(u32 flags, const std::shared_ptr<SndFilter> & filter)
        : m_flags(flags | SND_FLAG_STREAMING), m_filter(filter) {}

    virtual bool Open() = 0;                         // sets format, bytes and m_step
    virtual u32 Fill(u8 * data, u32 dataBytes) = 0;  // less than that: it has no more

    u32 m_flags;
    u32 m_step = 0;  // no shorter piece is written

private:
    u32 GetIntervalMs() const override { return INTERVAL_MS; }
    bool Run() override {
        if (m_isReady) return Refill();
        if (!Open()) return false;
        const u32 flags = format.channels > 1 ? m_flags & ~SND_FLAG_3D : m_flags;
        sound = SndGetDevice()->CreateSound(flags, format, bytes, nullptr);
        if (!sound) return false;
        if (m_filter) m_filter->Configure(format, bytes);
        const bool isFilled = Write(bytes);
        if (!isFilled) SndGetDevice()->ReleaseSound(std::exchange(sound, nullptr));
        m_isReady = true;
        return isFilled;
    }

    bool Refill() {
        u32 play = 0;
        if (!SndGetDevice()->IsPlaying(sound))
            return !m_hasPlayed;  // its owner has not begun, or it was stopped
        m_hasPlayed = true;
        if (!SndGetDevice()->GetPlayPosition(sound, &play)) return true;
        const u32 cursor = static_cast<u32>(m_written % bytes);
        const u32 free = play < cursor ? play + bytes - cursor : play - cursor;
        if (free > m_step + DISTANCE && !Write((free - DISTANCE) / m_step * m_step)) return false;
        // Silence follows the last sample up to the end of this round, and is heard in the place of old sound.
        if (!m_isAtEnd || m_written < (m_lastSound + bytes - 1) / bytes * bytes) return true;
        SndGetDevice()->StopLooping(sound);
        return false;
    }

    bool Write(u32 count) {
        SndRegions regions;
        if (!SndGetDevice()->LockSound(sound, static_cast<u32>(m_written % bytes), count, &regions))
            return false;
        WriteRegion(static_cast<u8 *>(regions.data1), regions.bytes1);
        if (regions.data2) WriteRegion(static_cast<u8 *>(regions.data2), regions.bytes2);
        SndGetDevice()->UnlockSound(sound, regions);
        return true;
    }
    void WriteRegion(u8 * data, u32 count) {
        const u32 got = m_isAtEnd ? 0 : Fill(data, count);
        std::memset(data + got, 0, count - got);
        if (got) m_lastSound = m_written + got;
        m_written += count;
        const bool isRoundOver = m_written > bytes && m_written % bytes == 0;
        m_isAtEnd |= IsLive() ? !got && isRoundOver : got < count;
        if (m_filter) m_filter->Process(data, count);
    }
    virtual bool IsLive() const { return false; }  // a pause ends it with the round alone

    std::shared_ptr<SndFilter> m_filter;
    bool m_hasPlayed = false;
    bool m_isAtEnd = false;
    u64 m_written = 0;  // all in all
    u64 m_lastSound = 0;
};

class FileStreamTask : public StreamTask {
public:
    FileStreamTask(HFile file, u32 flags, const std::shared_ptr<SndFilter> & filter)
        : StreamTask(flags, filter), m_source(file) {}

private:
    bool Open() override {
        constexpr u32 FRAMES = 152;  // about four seconds
        if (!m_source.Open(&format)) return false;
        m_step = Mp3GetFrameBytes(format.samplesPerSecond, format.channels, 2);
        bytes = FRAMES * m_step;
        return m_step != 0;
    }

    u32 Fill(u8 * data, u32 dataBytes) override {
        u32 done = 0;
        while (done < dataBytes) {
            if (m_frameAt == m_frameBytes && !NextFrame()) break;
            const u32 count = std::min(dataBytes - done, m_frameBytes - m_frameAt);
            std::memcpy(data + done, m_frame + m_frameAt, count);
            done += count;
            m_frameAt += count;
        }
        return done;
    }
    bool NextFrame() {
        m_frameAt = 0;
        if ((m_frameBytes = m_source.Decode(m_frame))) return true;
        const bool loops = m_flags & (SND_FLAG_LOOPING | SND_FLAG_TIMED);
        return loops && m_source.Open(&format) && (m_frameBytes = m_source.Decode(m_frame));
    }

    Source m_source;
    u8 m_frame[MP3_MAX_FRAME_BYTES];
    u32 m_frameBytes = 0;
    u32 m_frameAt = 0;
};

class PluginStreamTask : public StreamTask {
public:
    explicit PluginStreamTask(u32 instance) : StreamTask(0, nullptr), m_instance(instance) {}

private:
    bool Open() override {
        constexpr u32 SECONDS = 4, STEPS = 100;
        if (!ComposerGetFormat(m_instance, &format)) return false;
        bytes = format.bytesPerSecond * SECONDS;
        m_step = bytes / STEPS / format.blockAlign * format.blockAlign;
        return true;
    }
    u32 Fill(u8 * data, u32 dataBytes) override { return ComposerGetData(m_instance, data, dataBytes); }
    bool IsLive() const override { return true; }

    u32 m_instance;
};

// --- Fades --------------------------------------------------------------------------------------------

class FadeTask : public SndTask {
public:
    FadeTask(SndDeviceSound * faded, u32 ms, i32 volume)
        : m_startMs(ExeTimeGetMs()), m_ms(ms), m_volume(volume) {
        SndGetDevice()->AddRefSound(faded);
        sound = faded;
    }

private:
    u32 GetIntervalMs() const override { return 50; }
    bool Run() override {
        const u32 passed = static_cast<u32>(std::max(ExeTimeDiff(ExeTimeGetMs(), m_startMs), 0));
        const f32 left = passed < m_ms ? 1 - static_cast<f32>(passed) / static_cast<f32>(m_ms) : 0;
        SndGetDevice()->SetVolume(sound, m_volume + SndToLevel(left));
        return left > 0;
    }

    u32 m_startMs;
    u32 m_ms;
    i32 m_volume;
};

// --- The thread ---------------------------------------------------------------------------------------

struct SndTaskQueue {
    CritSect lock;
    std::vector<SndTaskRef> tasks;
    HostEvent wake;
    HostThread * thread = nullptr;
    std::atomic<bool> isRunning = false;

    static u32 Thread(void * param) {
        SndTaskQueue * const queue = static_cast<SndTaskQueue *>(param);
        HostThreadRaise();
        for (u32 wait = HOST_FOREVER; queue->isRunning; wait = queue->RunAll()) queue->wake.Wait(wait);
        return 0;
    }

    // What its owner keeps: with the last copy the task is not wanted any more.
    static SndTaskRef MakeRef(const SndTaskRef & task) {
        return {task.get(), [task](SndTask *) { task->m_isWanted = false; }};
    }

    static bool RunOne(const SndTaskRef & task) {
        if (task->m_isWanted && task->Run()) return true;
        task->m_isReady = true;
        return false;
    }

    u32 RunAll() {
        u32 wait = HOST_FOREVER;
        std::vector<SndTaskRef> turn;
        {
            const CritSectGuard guard(&lock);
            turn = tasks;
        }
        for (SndTaskRef & task : turn) {
            if (!isRunning) break;
            if (RunOne(task)) {
                wait = std::min(wait, task->GetIntervalMs());
                continue;
            }
            const CritSectGuard guard(&lock);
            std::erase(tasks, task);
        }
        return wait;
    }

    void Add(SndTaskRef task) {
        {
            const CritSectGuard guard(&lock);
            tasks.push_back(std::move(task));
        }
        wake.Set();
    }
};
static SndTaskQueue s_queue;

void SndDecodeStart() {
    if (!VERIFY(!s_queue.thread)) return;
    Mp3Startup();
    ComposerLoad();
    s_queue.isRunning = true;
    s_queue.thread = ThreadCreate(SndTaskQueue::Thread, &s_queue, u"DsDecodeThread");
}

void SndDecodeStop() {
    if (s_queue.thread) {
        s_queue.isRunning = false;
        s_queue.wake.Set();
        ExeThreadWaitAndClose(std::exchange(s_queue.thread, nullptr));
    }
    s_queue.tasks.clear();
    ComposerUnload();
}

template <class T, class... Args>
static SndTaskRef Add(Args... args) {
    const SndTaskRef task = std::make_shared<T>(args...);
    s_queue.Add(task);
    return SndTaskQueue::MakeRef(task);
}
SndTaskRef SndDecodeWhole(HFile file, u32 flags, const std::shared_ptr<SndFilter> & filter) {
    return Add<WholeTask>(file, flags, filter);
}
SndTaskRef SndDecodeStream(HFile file, u32 flags, const std::shared_ptr<SndFilter> & filter) {
    return Add<FileStreamTask>(file, flags, filter);
}
SndTaskRef SndDecodePlugin(u32 instance) { return Add<PluginStreamTask>(instance); }
void SndFadeOut(SndDeviceSound * sound, u32 ms, i32 volume) {
    s_queue.Add(std::make_shared<FadeTask>(sound, ms, volume));
}

u32 SndDecodesRunning() { return s_decodes; }
void SndDecodeSetSteps(u32 frames) { s_steps = frames; }
