// The default output: a thread mixes into a queue, from which the device reads. If the mixer is late, the device
// plays silence instead of repeating old samples. If the device is lost, time continues to pass, and the new default
// device is opened.
#include "host/system/clock.h"
#include "qmix/output/hostoutput.h"
#include <algorithm>
#include <utility>

namespace qmix {

class OutputWasapi : public OutputOnHost {
public:
    using OutputOnHost::OutputOnHost;
    ~OutputWasapi() override { Stop(); }

    AudioResult Init(u32 driver, u32, OutputFormat * format, void *) override {
        HostAudioDevice device;
        if (!m_playback.Find(driver, &m_device, &device)) return RESULT_OUTPUT_START_FAILED;
        const bool hasFewerChannels = device.format.channels > 1 && device.format.channels < format->channels;
        // Only reduces the number of speakers. If the device has more, the host converts.
        if (format->speakers != AUDIO_SPEAKERS_RAW && hasFewerChannels)
            format->speakers = SpeakersFromChannels(device.format.channels, format->speakers);
        format->format = AUDIO_FORMAT_FLOAT;
        return RESULT_OK;
    }

    AudioResult Start() override {
        const SystemSettings & settings = system->settings;
        m_channels = settings.outputChannels;
        m_capacity = settings.blockSamples * settings.blocks;
        m_queue.assign(usize{m_capacity} * m_channels, 0);
        m_block.assign(usize{settings.blockSamples} * m_channels, 0);
        m_writtenFrames = m_consumedFrames = 0;
        if (!Open()) return RESULT_OUTPUT_START_FAILED;
        // Once per block, but at least four times per queue length, for short queues.
        const u32 queueMs = m_capacity * 1000 / settings.rate;
        const u32 periodMs = queueMs / std::max(settings.blocks, 4u);
        return m_thread.Start("QMIX mixer thread", MixAhead, this, std::max(periodMs, 1u), THREAD_URGENT)
                   ? RESULT_OK
                   : RESULT_OUTPUT_START_FAILED;
    }

    AudioResult Stop() override {
        HostAudioClose(std::exchange(m_stream, nullptr));
        m_thread.Stop();
        return RESULT_OK;
    }

    AudioResult Update() override {
        constexpr u64 RETRY_INTERVAL = HOST_COUNTER_FREQUENCY;  // one second
        m_lost = !m_stream || HostAudioIsLost(m_stream);
        if (!m_lost || HostCounter() - m_lastOpenAttempt < RETRY_INTERVAL) return RESULT_OK;
        HostAudioClose(std::exchange(m_stream, nullptr));
        m_device = 0;  // the user's default device
        m_lost = !Open();
        return RESULT_OK;
    }

private:
    bool Open() {
        m_lastOpenAttempt = HostCounter();
        m_stream = HostAudioOpen(HOST_AUDIO_PLAYBACK, m_device, {system->settings.rate, m_channels},
                                 OnAudioCallback, this);
        if (m_stream) HostAudioSetPaused(m_stream, false);
        return m_stream;
    }

    // Without a device, discards mixed samples in real time.
    void DiscardPlayed() {
        const u64 now = HostCounter();
        if (!std::exchange(m_isDiscarding, true)) m_lastDiscard = now;
        const u64 frames = (now - m_lastDiscard) * system->settings.rate / HOST_COUNTER_FREQUENCY;
        m_consumedFrames += std::min(frames, m_writtenFrames - m_consumedFrames);
        m_lastDiscard = now;
    }

    static void MixAhead(void * param) {
        OutputWasapi & self = *static_cast<OutputWasapi *>(param);
        const u32 frames = self.system->settings.blockSamples;
        if (self.m_lost)
            self.DiscardPlayed();
        else
            self.m_isDiscarding = false;
        while (self.m_capacity - (self.m_writtenFrames - self.m_consumedFrames) >= frames) {
            self.system->graph.Mix(self.m_block.data(), frames);
            // The capacity is a multiple of the block size, so no block wraps.
            const u64 queueFrame = self.m_writtenFrames % self.m_capacity;
            std::copy(self.m_block.begin(), self.m_block.end(),
                      self.m_queue.begin() + static_cast<iptr>(queueFrame * self.m_channels));
            self.m_writtenFrames += frames;
        }
    }

    static void OnAudioCallback(void * param, f32 * frames, u32 count) {
        OutputWasapi & self = *static_cast<OutputWasapi *>(param);
        const u32 readyFrames =
            static_cast<u32>(std::min<u64>(self.m_writtenFrames - self.m_consumedFrames, count));
        for (u32 i = 0; i < readyFrames; ++i)
            std::copy_n(self.m_queue.data() + (self.m_consumedFrames + i) % self.m_capacity * self.m_channels,
                        self.m_channels, frames + i * self.m_channels);
        std::fill_n(frames + readyFrames * self.m_channels, (count - readyFrames) * self.m_channels, 0.0f);
        self.m_consumedFrames += readyFrames;
    }

    u32 m_device = 0;  // host index
    u32 m_channels = 2;
    u32 m_capacity = 0;
    std::vector<f32> m_queue;
    std::vector<f32> m_block;
    std::atomic<u64> m_writtenFrames{0};   // frames written by the mixer
    std::atomic<u64> m_consumedFrames{0};  // frames read by the device
    std::atomic<bool> m_lost{false};
    bool m_isDiscarding = false;  // only used by the mixer thread
    u64 m_lastDiscard = 0;
    u64 m_lastOpenAttempt = 0;
    HostAudioStream * m_stream = nullptr;
    ThreadObj m_thread;
};

extern const OutputDescription OUTPUT_WASAPI = {
    .name = "QMIX WASAPI Output",
    .type = AUDIO_OUTPUT_WASAPI,
    .polled = false,
    .mixesInUpdate = false,
    .create = []() -> Output * { return new OutputWasapi(&OUTPUT_WASAPI); }};

}  // namespace qmix
