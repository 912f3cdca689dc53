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

static std::atomic<u32> s_activeDecodes;
static std::atomic<u32> s_framesPerPass = 8;

DecodeTask::~DecodeTask() noexcept(false) {
    if (sound) SndGetDevice()->ReleaseSound(sound);
}

// --- MP3 files ----------------------------------------------------------------------------------------

constexpr u32 AMP_HEADER_BYTES = 11;  // "AMP" and an AmpHeader

struct AmpHeader {  // padding added by the encoder; it is cut off, so that loops have no gap
    u32 leadSamples = 0;
    u32 trailSamples = 0;
};
static bool ReadAmpHeader(const void * data, u32 bytes, AmpHeader * header) {
    if (bytes < AMP_HEADER_BYTES || std::memcmp(data, "AMP", 3) != 0) return false;
    std::memcpy(header, static_cast<const u8 *>(data) + 3, sizeof(*header));
    return true;
}

bool SndShouldStream(const void * data, u32 bytes, u32 flags) {
    constexpr u32 MAX_BUFFERED_BYTES = 0x40000;
    AmpHeader header;
    if (bytes <= MAX_BUFFERED_BYTES) return false;
    const bool needsTrimming =
        ReadAmpHeader(data, bytes, &header) && (header.leadSamples || header.trailSamples);
    return !(needsTrimming && flags & (SND_FLAG_LOOPING | SND_FLAG_TIMED));
}

class Mp3Source {  // only used on the decode thread
public:
    explicit Mp3Source(HFile file) : m_file(file) {}
    ~Mp3Source() {
        if (m_data) FileUnlock(m_file, m_data);
    }

    bool Open(SndWaveFormat * format) {  // can be called again to restart
        if (!m_data) m_data = FileLock(m_file, &m_bytes);
        const u32 headerBytes = ReadAmpHeader(m_data, m_bytes, &m_ampHeader) ? AMP_HEADER_BYTES : 0;
        return Mp3Open(&m_stream, static_cast<const u8 *>(m_data) + headerBytes, m_bytes - headerBytes,
                       format);
    }
    u32 DecodeFrame(u8 * dest) {  // returns the size of the samples in bytes; 0: end of file
        u8 * output = dest;
        u32 freeBytes = MP3_MAX_FRAME_BYTES;
        return Mp3Decode(&m_stream, &output, &freeBytes) == MP3_DECODED ? static_cast<u32>(output - dest) : 0;
    }
    const AmpHeader & GetAmpHeader() const { return m_ampHeader; }

private:
    HandleOwner<HFile> m_file;
    const void * m_data = nullptr;
    u32 m_bytes = 0;
    AmpHeader m_ampHeader;
    Mp3Stream m_stream = {};
};

// --- Whole files --------------------------------------------------------------------------------------

class Mp3BufferDecodeTask : public DecodeTask {
public:
    Mp3BufferDecodeTask(HFile file, u32 flags, const std::shared_ptr<SndFilter> & filter)
        : m_source(file), m_flags(flags), m_filter(filter) {
        ++s_activeDecodes;
    }
    ~Mp3BufferDecodeTask() override { --s_activeDecodes; }

private:
    static constexpr u32 MAX_SAMPLE_BYTES = 64 << 20;

    u32 GetIntervalMs() const override { return 1; }
    DecodeTaskResult Run() override {
        if (!m_isOpen) {
            if (!m_source.Open(&format)) return CreateDecodedSound();
            m_isOpen = true;
        }
        for (u32 remainingFrames = s_framesPerPass; remainingFrames; --remainingFrames) {
            if (m_samples.Count() > MAX_SAMPLE_BYTES - MP3_MAX_FRAME_BYTES) return CreateDecodedSound();
            const u32 oldBytes = m_samples.Count();
            const u32 frameBytes = m_source.DecodeFrame(m_samples.AddUninit(MP3_MAX_FRAME_BYTES));
            m_samples.SetCount(oldBytes + frameBytes);
            if (!frameBytes) return CreateDecodedSound();
        }
        return TASK_CONTINUES;
    }

    DecodeTaskResult CreateDecodedSound() {
        const AmpHeader & header = m_source.GetAmpHeader();
        const u64 blockBytes = std::max<u32>(format.blockAlign, 1);
        const u64 leadBytes = u64{header.leadSamples} * 2 / blockBytes * blockBytes,
                  trailBytes = u64{header.trailSamples} * 2 / blockBytes * blockBytes;
        if (m_isOpen && leadBytes + trailBytes < m_samples.Count()) {
            u8 * const samples = m_samples.Data() + leadBytes;
            bytes = static_cast<u32>(m_samples.Count() - leadBytes - trailBytes);
            if (m_filter) {
                m_filter->Configure(format, bytes / 2 / std::max(format.samplesPerSecond / 1000, 1u) + 2);
                m_filter->Process(samples, bytes);
            }
            // Stereo sounds have no position.
            const u32 flags = format.channels > 1 ? m_flags & ~SND_FLAG_3D : m_flags;
            sound = SndGetDevice()->CreateSound(flags, format, bytes, samples);
        }
        m_samples.SetCapacity(0);
        return TASK_ENDED;
    }

    Mp3Source m_source;
    u32 m_flags;
    std::shared_ptr<SndFilter> m_filter;
    bool m_isOpen = false;
    TArray<u8> m_samples;
};

// --- Streams ------------------------------------------------------------------------------------------

// Streams through a looping device sound, used as a ring buffer. New samples are written ahead of the play position.
class StreamTask : public DecodeTask {
protected:
    static constexpr u32 INTERVAL_MS = 166,
                         CURSOR_GAP_BYTES = 32;  // kept between the write and the play position

    StreamTask(u32 flags, const std::shared_ptr<SndFilter> & filter)
        : m_flags(flags | SND_FLAG_STREAMING), m_filter(filter) {}

    virtual bool Open() = 0;  // sets format, bytes and m_writeBlockBytes
    virtual u32 ReadSource(u8 * data,
                           u32 dataBytes) = 0;  // returns the bytes written; fewer: end of the source

    u32 m_flags;
    u32 m_writeBlockBytes = 0;  // bytes; writes are a multiple of it

private:
    u32 GetIntervalMs() const override { return INTERVAL_MS; }
    DecodeTaskResult Run() override {
        if (m_isReady) return RefillBuffer();
        if (!Open()) return TASK_ENDED;
        const u32 flags = format.channels > 1 ? m_flags & ~SND_FLAG_3D : m_flags;
        sound = SndGetDevice()->CreateSound(flags, format, bytes, nullptr);
        if (!sound) return TASK_ENDED;
        if (m_filter) m_filter->Configure(format, bytes);
        const bool isFilled = WriteSamples(bytes);
        if (!isFilled) SndGetDevice()->ReleaseSound(std::exchange(sound, nullptr));
        m_isReady = true;
        return isFilled ? TASK_CONTINUES : TASK_ENDED;
    }

    DecodeTaskResult RefillBuffer() {
        u32 playPosition = 0;
        if (!SndGetDevice()->IsPlaying(sound))
            return m_hasStartedPlaying ? TASK_ENDED
                                       : TASK_CONTINUES;  // the owner may not have started it yet
        m_hasStartedPlaying = true;
        if (!SndGetDevice()->GetPlayPosition(sound, &playPosition)) return TASK_CONTINUES;
        const u32 writePosition = static_cast<u32>(m_writtenBytes % bytes);
        const u32 freeBytes = playPosition < writePosition ? playPosition + bytes - writePosition
                                                           : playPosition - writePosition;
        if (freeBytes > m_writeBlockBytes + CURSOR_GAP_BYTES &&
            !WriteSamples((freeBytes - CURSOR_GAP_BYTES) / m_writeBlockBytes * m_writeBlockBytes))
            return TASK_ENDED;
        // Continue until the rest of the buffer is filled with silence, which overwrites samples already played.
        if (!m_hasSourceEnded || m_writtenBytes < (m_sourceEndBytes + bytes - 1) / bytes * bytes)
            return TASK_CONTINUES;
        SndGetDevice()->StopLooping(sound);
        return TASK_ENDED;
    }

    bool WriteSamples(u32 bytesToWrite) {
        SndRegions regions;
        if (!SndGetDevice()->LockSound(sound, static_cast<u32>(m_writtenBytes % bytes), bytesToWrite,
                                       &regions))
            return false;
        WriteRegion(static_cast<u8 *>(regions.data1), regions.bytes1);
        if (regions.data2) WriteRegion(static_cast<u8 *>(regions.data2), regions.bytes2);
        SndGetDevice()->UnlockSound(sound, regions);
        return true;
    }
    void WriteRegion(u8 * data, u32 bytesToWrite) {
        const u32 filledBytes = m_hasSourceEnded ? 0 : ReadSource(data, bytesToWrite);
        std::memset(data + filledBytes, 0, bytesToWrite - filledBytes);
        if (filledBytes) m_sourceEndBytes = m_writtenBytes + filledBytes;
        m_writtenBytes += bytesToWrite;
        const bool isBufferEnd = m_writtenBytes > bytes && m_writtenBytes % bytes == 0;
        m_hasSourceEnded |= IsLiveSource() ? !filledBytes && isBufferEnd : filledBytes < bytesToWrite;
        if (m_filter) m_filter->Process(data, bytesToWrite);
    }
    virtual bool IsLiveSource() const { return false; }  // may have no data for a while

    std::shared_ptr<SndFilter> m_filter;
    bool m_hasStartedPlaying = false;
    bool m_hasSourceEnded = false;
    u64 m_writtenBytes = 0;  // in total, not wrapped at the end of the buffer
    u64 m_sourceEndBytes = 0;
};

class Mp3StreamTask : public StreamTask {
public:
    Mp3StreamTask(HFile file, u32 flags, const std::shared_ptr<SndFilter> & filter)
        : StreamTask(flags, filter), m_source(file) {}

private:
    bool Open() override {
        constexpr u32 BUFFER_FRAMES = 152;  // about four seconds
        if (!m_source.Open(&format)) return false;
        m_writeBlockBytes = Mp3GetFrameBytes(format.samplesPerSecond, format.channels, 2);
        bytes = BUFFER_FRAMES * m_writeBlockBytes;
        return m_writeBlockBytes != 0;
    }

    u32 ReadSource(u8 * data, u32 dataBytes) override {
        u32 filledBytes = 0;
        while (filledBytes < dataBytes) {
            if (m_frameOffset == m_frameBytes && !DecodeNextFrame()) break;
            const u32 copiedBytes = std::min(dataBytes - filledBytes, m_frameBytes - m_frameOffset);
            std::memcpy(data + filledBytes, m_frame + m_frameOffset, copiedBytes);
            filledBytes += copiedBytes;
            m_frameOffset += copiedBytes;
        }
        return filledBytes;
    }
    bool DecodeNextFrame() {
        m_frameOffset = 0;
        if ((m_frameBytes = m_source.DecodeFrame(m_frame))) return true;
        const bool isLooping = m_flags & (SND_FLAG_LOOPING | SND_FLAG_TIMED);
        return isLooping && m_source.Open(&format) && (m_frameBytes = m_source.DecodeFrame(m_frame));
    }

    Mp3Source m_source;
    u8 m_frame[MP3_MAX_FRAME_BYTES];
    u32 m_frameBytes = 0;
    u32 m_frameOffset = 0;
};

class PluginStreamTask : public StreamTask {
public:
    explicit PluginStreamTask(u32 instance)
        : StreamTask(0, nullptr), m_instance(instance) {}  // neither flags nor a filter

private:
    bool Open() override {
        constexpr u32 BUFFER_SECONDS = 4, BLOCKS_PER_BUFFER = 100;
        if (!SndPluginGetFormat(m_instance, &format)) return false;
        bytes = format.bytesPerSecond * BUFFER_SECONDS;
        m_writeBlockBytes = bytes / BLOCKS_PER_BUFFER / format.blockAlign * format.blockAlign;
        return true;
    }
    u32 ReadSource(u8 * data, u32 dataBytes) override {
        return SndPluginGetData(m_instance, data, dataBytes);
    }
    bool IsLiveSource() const override { return true; }

    u32 m_instance;
};

// --- Fades --------------------------------------------------------------------------------------------

class FadeOutTask : public DecodeTask {
public:
    FadeOutTask(SndDeviceSound * fadedSound, u32 durationMs, i32 startVolume)
        : m_startMs(ExeTimeGetMs()), m_durationMs(durationMs), m_startVolume(startVolume) {
        SndGetDevice()->AddRefSound(fadedSound);
        sound = fadedSound;
    }

private:
    u32 GetIntervalMs() const override { return 50; }
    DecodeTaskResult Run() override {
        const u32 elapsedMs = static_cast<u32>(std::max(ExeTimeDiff(ExeTimeGetMs(), m_startMs), 0));
        const f32 gain =
            elapsedMs < m_durationMs ? 1 - static_cast<f32>(elapsedMs) / static_cast<f32>(m_durationMs) : 0;
        SndGetDevice()->SetVolume(sound, m_startVolume + SndGainToMillibels(gain));
        return gain > 0 ? TASK_CONTINUES : TASK_ENDED;
    }

    u32 m_startMs;
    u32 m_durationMs;
    i32 m_startVolume;
};

// --- The thread ---------------------------------------------------------------------------------------

struct DecodeTaskQueue {
    CritSect lock;
    std::vector<DecodeTaskRef> tasks;
    HostEvent wakeEvent;
    HostThread * thread = nullptr;
    std::atomic<bool> isRunning = false;

    static u32 ThreadMain(void * param) {
        DecodeTaskQueue * const queue = static_cast<DecodeTaskQueue *>(param);
        HostThreadRaisePriority();
        for (u32 timeoutMs = HOST_INFINITE; queue->isRunning; timeoutMs = queue->RunPass())
            queue->wakeEvent.Wait(timeoutMs);
        return 0;
    }

    // The reference for the task's owner. Releasing the last copy cancels the task.
    static DecodeTaskRef MakeOwnerRef(const DecodeTaskRef & task) {
        return {task.get(), [task](DecodeTask *) { task->m_isReferenced = false; }};
    }

    static DecodeTaskResult RunTask(const DecodeTaskRef & task) {
        if (task->m_isReferenced && task->Run() == TASK_CONTINUES) return TASK_CONTINUES;
        task->m_isReady = true;
        return TASK_ENDED;
    }

    u32 RunPass() {
        u32 timeoutMs = HOST_INFINITE;
        std::vector<DecodeTaskRef> currentTasks;
        {
            const CritSectGuard guard(&lock);
            currentTasks = tasks;
        }
        for (DecodeTaskRef & task : currentTasks) {
            if (!isRunning) break;
            if (RunTask(task) == TASK_CONTINUES) {
                timeoutMs = std::min(timeoutMs, task->GetIntervalMs());
                continue;
            }
            const CritSectGuard guard(&lock);
            std::erase(tasks, task);
        }
        return timeoutMs;
    }

    void Add(DecodeTaskRef task) {
        {
            const CritSectGuard guard(&lock);
            tasks.push_back(std::move(task));
        }
        wakeEvent.Set();
    }
};
static DecodeTaskQueue s_taskQueue;

void SndDecodeThreadStart() {
    if (!VERIFY(!s_taskQueue.thread)) return;
    Mp3Startup();
    SndPluginLoad();
    s_taskQueue.isRunning = true;
    s_taskQueue.thread = ThreadCreate(DecodeTaskQueue::ThreadMain, &s_taskQueue, u"DsDecodeThread");
}

void SndDecodeThreadStop() {
    if (s_taskQueue.thread) {
        s_taskQueue.isRunning = false;
        s_taskQueue.wakeEvent.Set();
        ExeThreadWaitAndClose(std::exchange(s_taskQueue.thread, nullptr));
    }
    s_taskQueue.tasks.clear();
    SndPluginUnload();
}

template <class T, class... Args>
static DecodeTaskRef AddTask(Args... args) {
    const DecodeTaskRef task = std::make_shared<T>(args...);
    s_taskQueue.Add(task);
    return DecodeTaskQueue::MakeOwnerRef(task);
}
DecodeTaskRef SndDecodeFile(HFile file, u32 flags, const std::shared_ptr<SndFilter> & filter) {
    return AddTask<Mp3BufferDecodeTask>(file, flags, filter);
}
DecodeTaskRef SndStreamFile(HFile file, u32 flags, const std::shared_ptr<SndFilter> & filter) {
    return AddTask<Mp3StreamTask>(file, flags, filter);
}
DecodeTaskRef SndStreamPlugin(u32 instance) { return AddTask<PluginStreamTask>(instance); }
void SndFadeOut(SndDeviceSound * sound, u32 durationMs, i32 startVolume) {
    s_taskQueue.Add(std::make_shared<FadeOutTask>(sound, durationMs, startVolume));
}

u32 SndGetActiveDecodeCount() { return s_activeDecodes; }
void SndDecodeSetFramesPerPass(u32 frames) { s_framesPerPass = frames; }
