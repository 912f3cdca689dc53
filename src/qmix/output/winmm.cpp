// Output with a ring buffer: the device plays it in a loop, and the mixer thread refills the blocks that have been
// played. Played samples are cleared, so a late mixer causes silence.
#include "qmix/output/hostoutput.h"
#include <algorithm>
#include <utility>

namespace qmix {

// Mixed blocks go from Lock's scratch buffer through Unlock into m_ring, as floats, and
// OnAudioCallback takes them out. m_lock keeps these two from touching the ring at once.
// m_playedFrames only grows while playing; its remainder by m_frames is the place in the ring.
class OutputWinMm : public OutputOnHost {
public:
    using OutputOnHost::OutputOnHost;
    // The stream must be closed while the ring and the lock still exist, since the callback uses
    // both.
    ~OutputWinMm() override { Stop(); }

    AudioResult GetDriverCaps(u32 driver, OutputCaps * caps) override {
        const AudioResult result = OutputOnHost::GetDriverCaps(driver, caps);
        caps->speakers = AUDIO_SPEAKERS_STEREO;  // the number of speakers is unknown
        return result;
    }

    // Accepts each format for which FormatBits gives a size, because Unlock converts the blocks to
    // the float samples of the stream.
    AudioResult Init(u32 driver, u32, OutputFormat * format, void *) override {
        HostAudioDevice device;
        if (!m_playback.Find(driver, &m_device, &device)) return RESULT_OUTPUT_START_FAILED;
        return FormatBits(format->format) ? RESULT_OK : RESULT_BAD_FORMAT;
    }

    AudioResult Start() override {
        const SystemSettings & settings = system->settings;
        m_frames = settings.blockSamples * settings.blocks;
        // The ring and the counter are ready before the stream opens, as the callback may run as
        // soon as it is unpaused. Four blocks of 1024 samples make a ring of 4096 frames.
        m_ring.assign(usize{m_frames} * settings.outputChannels, 0);
        m_playedFrames = 0;
        m_stream = HostAudioOpen(HOST_AUDIO_PLAYBACK, m_device, {settings.rate, settings.outputChannels},
                                 OnAudioCallback, this);
        if (!m_stream) return RESULT_DRIVER_CALL_FAILED;
        HostAudioSetPaused(m_stream, false);
        return RESULT_OK;
    }

    AudioResult Stop() override {
        HostAudioClose(std::exchange(m_stream, nullptr));
        return RESULT_OK;
    }

    // A lost device is only reported here; this class does not reopen it.
    AudioResult Update() override {
        return m_stream && HostAudioIsLost(m_stream) ? RESULT_DRIVER_CALL_FAILED : RESULT_OK;
    }

    // The frame in the ring that is played next: after 5000 frames in a ring of 4096 it is 904.
    AudioResult GetPosition(u32 * position) override {
        *position = static_cast<u32>(m_playedFrames % m_frames);
        return RESULT_OK;
    }

    // The mixer writes to a separate block, as the device may be reading the ring.
    AudioResult Lock(u32 offset, u32 length, RingPieces * pieces) override {
        m_block.resize(length);
        // The byte offset becomes a frame in the ring and is kept for Unlock, so each Lock needs
        // its Unlock before the next Lock.
        m_blockFrame = offset / system->settings.FrameBytes() % m_frames;
        *pieces = {m_block.data(), nullptr, length, 0};
        return RESULT_OK;
    }

    AudioResult Unlock(const RingPieces & pieces) override {
        const SystemSettings & settings = system->settings;
        // Limits the copy to the frames left before the end of the ring.
        const u32 frames = std::min(pieces.length1 / settings.FrameBytes(), m_frames - m_blockFrame);
        const CritSectGuard guard(&m_lock);
        return FormatConvert(m_ring.data() + m_blockFrame * settings.outputChannels, AUDIO_FORMAT_FLOAT,
                             CONTIGUOUS, m_block.data(), settings.format, CONTIGUOUS,
                             frames * settings.outputChannels);
    }

private:
    static void OnAudioCallback(void * param, f32 * dest, u32 count) {
        OutputWinMm & self = *static_cast<OutputWinMm *>(param);
        const u32 channels = self.system->settings.outputChannels;
        const CritSectGuard guard(&self.m_lock);
        // One request may cross the end of the ring: at frame 4000 of 4096, a count of 200 is
        // copied as 96 and then 104 frames. A request longer than the ring comes back to frames it
        // has just cleared, and gets silence for them.
        while (count) {
            const u32 frame = static_cast<u32>(self.m_playedFrames % self.m_frames),
                      chunkFrames = std::min(count, self.m_frames - frame);
            f32 * const source = self.m_ring.data() + frame * channels;
            std::copy_n(source, chunkFrames * channels, dest);
            std::fill_n(source, chunkFrames * channels, 0.0f);  // each frame is played once
            dest += chunkFrames * channels;
            self.m_playedFrames += chunkFrames;
            count -= chunkFrames;
        }
    }

    u32 m_device = 0;
    HostAudioStream * m_stream = nullptr;
    CritSect m_lock;
    std::vector<f32> m_ring;
    u32 m_frames = 0;
    std::atomic<u64> m_playedFrames{0};
    std::vector<u8> m_block;
    u32 m_blockFrame = 0;
};

extern const OutputDescription OUTPUT_WINMM = {
    .name = "QMIX WinMM Output",
    .type = AUDIO_OUTPUT_WINMM,
    .polled = true,
    .mixesInUpdate = false,
    .create = []() -> Output * { return new OutputWinMm(&OUTPUT_WINMM); }};

}  // namespace qmix
