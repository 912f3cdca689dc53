// Output for drivers that request each buffer: the mixer runs in the driver's callback, and converts the samples of
// each channel to the driver's format.
#include "qmix/output/asiodriver.h"
#include "qmix/output/hostoutput.h"
#include <algorithm>
#include <cstdio>
#include <cstring>

namespace qmix {

struct AsioSampleFormat {
    u32 bytes;
    AudioFormat format;  // none: 64-bit floats (8 bytes), or not supported
};

static AsioSampleFormat GetSampleFormat(AsioSampleType type) {
    switch (type) {
    case ASIO_PCM16_BIG:
    case ASIO_PCM16: return {2, AUDIO_FORMAT_PCM16};
    case ASIO_PCM24_BIG:
    case ASIO_PCM24: return {3, AUDIO_FORMAT_PCM24};
    case ASIO_PCM32_BIG:
    case ASIO_PCM32: return {4, AUDIO_FORMAT_PCM32};
    case ASIO_FLOAT32_BIG:
    case ASIO_FLOAT32: return {4, AUDIO_FORMAT_FLOAT};
    case ASIO_FLOAT64_BIG:
    case ASIO_FLOAT64: return {8, AUDIO_FORMAT_NONE};
    }
    return {4, AUDIO_FORMAT_NONE};  // unsupported: fewer bits in 32-bit words
}

static void ReverseBytes(void * samples, const AsioSampleFormat & sampleFormat, u32 count) {
    u8 * sampleStart = static_cast<u8 *>(samples);
    for (u32 i = 0; i < count; ++i, sampleStart += sampleFormat.bytes)
        std::reverse(sampleStart, sampleStart + sampleFormat.bytes);
}

class OutputAsio : public Output {
public:
    using Output::Output;
    ~OutputAsio() override { Close(); }

    AudioResult GetDriverCount(u32 * count) override { return *count = GetList().GetCount(), RESULT_OK; }
    AudioResult GetDriverInfo(u32 driver, char * name, u32 nameBytes, AudioGuid * guid) override {
        char fullName[256];
        if (GetList().GetName(driver, fullName, sizeof(fullName))) return RESULT_BAD_ARGUMENT;
        if (name && nameBytes) std::snprintf(name, nameBytes, "%s", fullName);
        if (guid) *guid = GuidFromName(fullName);
        return RESULT_OK;
    }
    AudioResult GetDriverCaps(u32, OutputCaps *) override {
        return GetList().GetCount() ? RESULT_OK : RESULT_NO_DRIVER;
    }

    AudioResult Init(u32 driver, u32 flags, OutputFormat * format, void * driverData) override;
    AudioResult Close() override;
    AudioResult Start() override;
    AudioResult Stop() override {
        return m_driver && !m_driver->Stop() ? RESULT_OK : RESULT_DRIVER_CALL_FAILED;
    }
    AudioResult Update() override {
        return m_driver && m_driver->IsLost() ? RESULT_DRIVER_CALL_FAILED : RESULT_OK;
    }
    void * GetHandle() override { return m_driver.get(); }

    // All inputs of the card form one device.
    AudioResult RecordGetDriverCount(u32 * count) override {
        return *count = m_inputCount ? 1 : 0, RESULT_OK;
    }
    AudioResult RecordGetDriverInfo(u32 driver, char * name, u32 nameBytes, AudioGuid * guid) override {
        return driver ? RESULT_BAD_ARGUMENT : GetDriverInfo(0, name, nameBytes, guid);
    }
    AudioResult RecordStart(u32, SoundI * sound, bool) override {
        if (!sound || !m_inputCount) return RESULT_BAD_ARGUMENT;
        const CritSectGuard guard(&system->graph.lock);
        recordRate = system->settings.rate;
        m_ring.Create(std::max(recordRate / 2, m_frames * 2), sound->channels);
        recordFrames = m_ring.GetFrames();
        return RESULT_OK;
    }
    AudioResult RecordGetPosition(u32 * position) override {
        return *position = m_ring.GetPosition(), RESULT_OK;
    }
    AudioResult RecordLock(u32 offset, u32 length, RingPieces * pieces) override {
        return m_ring.Lock(offset, length, pieces);
    }

private:
    const AsioDriverList & GetList() {
        if (!m_list) m_list = std::make_unique<AsioDriverList>();
        return *m_list;
    }
    void RecordBuffer(u32 buffer);
    void PlayBuffer(u32 buffer);

    std::unique_ptr<AsioDriverList> m_list;
    std::unique_ptr<AsioDriver> m_driver;
    u32 m_inputCount = 0;
    u32 m_frames = 0;                       // per buffer
    std::vector<AsioBufferInfo> m_buffers;  // inputs first
    std::vector<AsioChannelInfo> m_channels;
    std::vector<f32> m_mixBuffer;
    std::vector<f32> m_recorded;
    RecordRing m_ring;
};

AudioResult OutputAsio::Init(u32 driver, u32, OutputFormat * format, void * driverData) {
    f64 rate = 0;
    u32 outputCount = 0;
    if (GetList().Open(driver, &m_driver) || !m_driver->Init(driverData) ||
        m_driver->GetBufferSize(&m_frames) || m_driver->GetSampleRate(&rate) ||
        m_driver->GetChannels(&m_inputCount, &outputCount) || rate < 1 || !m_frames)
        return RESULT_OUTPUT_START_FAILED;
    format->format = AUDIO_FORMAT_FLOAT;
    format->rate = static_cast<u32>(rate);
    for (u32 i = 0; i < m_inputCount + outputCount; ++i) {
        const bool isInput = i < m_inputCount;
        const u32 channel = isInput ? i : i - m_inputCount;
        m_buffers.push_back({isInput, channel, {}});
        m_channels.push_back({channel, isInput, ASIO_FLOAT32, {}});
        if (m_driver->GetChannelInfo(&m_channels.back())) return RESULT_OUTPUT_START_FAILED;
    }
    return RESULT_OK;
}

AudioResult OutputAsio::Start() {
    m_mixBuffer.resize(usize{m_frames} * system->settings.outputChannels);
    const auto onSwitch = [](void * param, u32 bufferIndex) {
        OutputAsio & output = *static_cast<OutputAsio *>(param);
        output.RecordBuffer(bufferIndex);
        output.PlayBuffer(bufferIndex);
        output.m_driver->OutputReady();
    };
    if (m_driver->CreateBuffers(m_buffers.data(), static_cast<u32>(m_buffers.size()), m_frames, onSwitch,
                                this))
        return RESULT_DEVICE_BUSY;
    return m_driver->Start() ? RESULT_DRIVER_CALL_FAILED : RESULT_OK;
}

AudioResult OutputAsio::Close() {
    if (m_driver) m_driver->DisposeBuffers();
    m_driver.reset();
    m_list.reset();
    m_buffers.clear();
    m_channels.clear();
    m_inputCount = 0;
    return RESULT_OK;
}

void OutputAsio::RecordBuffer(u32 bufferIndex) {
    const CritSectGuard guard(&system->graph.lock);
    if (!recordedSound || !m_inputCount) return;
    m_recorded.assign(usize{m_frames} * m_inputCount, 0);
    for (u32 i = 0; i < m_inputCount; ++i) {
        const AsioSampleType type = m_channels[i].type;
        const AsioSampleFormat sampleFormat = GetSampleFormat(type);
        void * const source = m_buffers[i].buffers[bufferIndex];
        f32 * const dest = m_recorded.data() + m_channels[i].channel;
        const bool isBigEndian = type <= ASIO_FLOAT64_BIG;
        if (isBigEndian) ReverseBytes(source, sampleFormat, m_frames);
        if (sampleFormat.format)
            FormatConvert(dest, AUDIO_FORMAT_FLOAT, m_inputCount, source, sampleFormat.format, CONTIGUOUS,
                          m_frames);
        else if (sampleFormat.bytes == 8)
            for (u32 frame = 0; frame < m_frames; ++frame)
                dest[usize{frame} * m_inputCount] = static_cast<f32>(static_cast<const f64 *>(source)[frame]);
    }
    m_ring.Write(m_recorded.data(), m_frames, m_inputCount);
}

void OutputAsio::PlayBuffer(u32 bufferIndex) {
    const u32 channels = system->settings.outputChannels;
    const bool isMixed = !system->graph.Mix(m_mixBuffer.data(), m_frames);
    for (u32 i = m_inputCount; i < m_buffers.size(); ++i) {
        const AsioSampleFormat sampleFormat = GetSampleFormat(m_channels[i].type);
        void * const dest = m_buffers[i].buffers[bufferIndex];
        const u32 channel = m_buffers[i].channel;
        const f32 * source = m_mixBuffer.data() + channel;
        if (!isMixed || channel >= channels || (!sampleFormat.format && sampleFormat.bytes != 8)) {
            std::memset(dest, 0, usize{m_frames} * sampleFormat.bytes);
            continue;
        }
        if (sampleFormat.format)
            FormatConvert(dest, sampleFormat.format, CONTIGUOUS, source, AUDIO_FORMAT_FLOAT, channels,
                          m_frames);
        else
            for (u32 frame = 0; frame < m_frames; ++frame)
                static_cast<f64 *>(dest)[frame] = f64{source[usize{frame} * channels]};
        const bool isBigEndian = m_channels[i].type <= ASIO_FLOAT64_BIG;
        if (isBigEndian) ReverseBytes(dest, sampleFormat, m_frames);
    }
}

extern const OutputDescription OUTPUT_ASIO = {
    .name = "QMIX ASIO Output",
    .type = AUDIO_OUTPUT_ASIO,
    .polled = false,
    .mixesInUpdate = false,
    .create = []() -> Output * { return new OutputAsio(&OUTPUT_ASIO); }};

}  // namespace qmix
