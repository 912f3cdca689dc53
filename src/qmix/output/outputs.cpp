// Outputs without a device: silence and WAV files. Also the lists of all outputs, codecs and effects.
#include "host/system/clock.h"
#include "host/system/file.h"
#include "qmix/effect/effect.h"
#include "qmix/system.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

namespace qmix {

constexpr u32 ALL_FORMATS =
    AUDIO_CAPS_PCM8 | AUDIO_CAPS_PCM16 | AUDIO_CAPS_PCM24 | AUDIO_CAPS_PCM32 | AUDIO_CAPS_FLOAT;

// Mixes one block per system update, for tests and for writing files.
class OutputStepped : public Output {
public:
    using Output::Output;
    AudioResult GetDriverCount(u32 * count) override { return *count = 1, RESULT_OK; }
    AudioResult GetDriverInfo(u32, char * name, u32 nameBytes, AudioGuid * guid) override {
        if (name && nameBytes) std::snprintf(name, nameBytes, "NoSound Driver");
        if (guid) *guid = {};
        return RESULT_OK;
    }
    AudioResult GetDriverCaps(u32, OutputCaps * caps) override {
        caps->flags = ALL_FORMATS | AUDIO_CAPS_MULTICHANNEL;
        return RESULT_OK;
    }
    AudioResult Init(u32, u32, OutputFormat *, void *) override { return RESULT_OK; }
    AudioResult Start() override {
        m_block.resize(usize{system->settings.blockSamples} * system->settings.FrameBytes());
        return RESULT_OK;
    }
    AudioResult Update() override { return system->graph.Mix(m_block.data(), system->settings.blockSamples); }

protected:
    std::vector<u8> m_block;
};

// Mixes in real time and discards the result, so that sounds end on time.
class OutputNoSound : public OutputStepped {
public:
    using OutputStepped::OutputStepped;
    ~OutputNoSound() override { m_thread.Stop(); }
    AudioResult Start() override {
        constexpr u32 MIX_INTERVAL_MS = 10;
        OutputStepped::Start();
        m_startTicks = HostCounter();
        m_mixedFrames = 0;
        return m_thread.Start("QMIX mixer thread", MixDueBlocks, this, MIX_INTERVAL_MS, THREAD_NORMAL)
                   ? RESULT_OK
                   : RESULT_OUTPUT_START_FAILED;
    }
    AudioResult Stop() override {
        m_thread.Stop();
        return RESULT_OK;
    }
    AudioResult Update() override { return RESULT_OK; }

private:
    static void MixDueBlocks(void * param) {
        OutputNoSound & self = *static_cast<OutputNoSound *>(param);
        const u64 elapsedMs = (HostCounter() - self.m_startTicks) / (HOST_COUNTER_FREQUENCY / 1000);
        const u64 dueFrames = elapsedMs * self.system->settings.rate / 1000;
        for (; self.m_mixedFrames + self.system->settings.blockSamples <= dueFrames;
             self.m_mixedFrames += self.system->settings.blockSamples)
            self.OutputStepped::Update();  // mixes one block
    }

    u64 m_startTicks = 0;
    u64 m_mixedFrames = 0;
    ThreadObj m_thread;
};

struct WavHeader {
    char riff[4] = {'R', 'I', 'F', 'F'};
    u32 riffBytes = 60;
    char wave[8] = {'W', 'A', 'V', 'E', 'f', 'm', 't', ' '};
    u32 formatBytes = 40;
    u16 tag = 1;
    u16 channels = 0;
    u32 rate = 0;
    u32 bytesPerSecond = 0;
    u16 blockAlign = 0;
    u16 bits = 0;
    u16 extraBytes = 0;
    u16 validBits = 0;
    u32 speakerMask = 0;
    u8 subFormat[16] = {};
    char data[4] = {'d', 'a', 't', 'a'};
    u32 dataBytes = 0;
};
static_assert(sizeof(WavHeader) == 68);

class OutputWavWriter : public OutputStepped {
public:
    using OutputStepped::OutputStepped;
    ~OutputWavWriter() override { Stop(); }
    AudioResult GetDriverInfo(u32, char * name, u32 nameBytes, AudioGuid * guid) override {
        if (name && nameBytes) std::snprintf(name, nameBytes, "qmixoutput.wav");
        if (guid) *guid = {};
        return RESULT_OK;
    }
    AudioResult Init(u32, u32, OutputFormat *, void * driverData) override {
        m_path = driverData ? static_cast<const char16_t *>(driverData) : u"qmixoutput.wav";
        return RESULT_OK;
    }
    AudioResult Start() override {
        OutputStepped::Start();
        m_writtenBytes = 0;
        m_file = HostFileOpen(m_path.c_str(), HOST_FILE_WRITE | HOST_FILE_CREATE | HOST_FILE_TRUNCATE);
        return m_file && WriteHeader() ? RESULT_OK : RESULT_FILE_NOT_FOUND;
    }
    AudioResult Update() override {
        const AudioResult result = OutputStepped::Update();
        if (result) return result;
        if (!HostFileWrite(m_file, sizeof(WavHeader) + m_writtenBytes, m_block.data(), m_block.size()))
            return RESULT_FILE_ERROR;
        m_writtenBytes += static_cast<u32>(m_block.size());
        return RESULT_OK;
    }
    AudioResult Stop() override {
        if (!m_file) return RESULT_OK;
        const bool isWritten = WriteHeader();  // updates the length
        HostFileClose(std::exchange(m_file, nullptr));
        return isWritten ? RESULT_OK : RESULT_FILE_ERROR;
    }
    void * GetHandle() override { return m_file; }

private:
    bool WriteHeader() {
        static constexpr u8 FLOAT_SUB_FORMAT[16] = {3,    0, 0, 0,    0, 0,    0x10, 0,
                                                    0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71};
        const SystemSettings & settings = system->settings;
        const bool isFloat = settings.format == AUDIO_FORMAT_FLOAT;
        constexpr u16 PCM = 1, FLOAT = 3, EXTENSIBLE = 0xFFFE, EXTENSIBLE_EXTRA_BYTES = 22;
        WavHeader header;
        header.channels = static_cast<u16>(settings.outputChannels);
        header.rate = settings.rate;
        header.bits = static_cast<u16>(FormatBits(settings.format));
        header.blockAlign = static_cast<u16>(settings.FrameBytes());
        header.bytesPerSecond = settings.rate * settings.FrameBytes();
        header.tag = isFloat ? settings.outputChannels > 2 ? EXTENSIBLE : FLOAT : PCM;
        if (header.tag == EXTENSIBLE) {
            header.extraBytes = EXTENSIBLE_EXTRA_BYTES;
            header.validBits = header.bits;
            std::memcpy(header.subFormat, FLOAT_SUB_FORMAT, sizeof(FLOAT_SUB_FORMAT));
        }
        header.dataBytes = m_writtenBytes;
        header.riffBytes = m_writtenBytes + 60;  // without the first two header fields
        return HostFileWrite(m_file, HOST_FILE_START, &header, sizeof(header));
    }

    std::u16string m_path;
    HostFile * m_file = nullptr;
    u32 m_writtenBytes = 0;
};

template <class OUTPUT, const OutputDescription & DESCRIPTION>
static Output * Create() {
    return new OUTPUT(&DESCRIPTION);
}

extern const OutputDescription OUTPUT_DSOUND, OUTPUT_WINMM, OUTPUT_WASAPI, OUTPUT_ASIO, OUTPUT_OPENAL;
extern const OutputDescription OUTPUT_WAV_WRITER, OUTPUT_NO_SOUND_STEPPED, OUTPUT_NO_SOUND;
// clang-format off
const OutputDescription OUTPUT_WAV_WRITER = {
    .name = "QMIX WavWriter Output - Non real-time", .type = AUDIO_OUTPUT_WAV_WRITER_STEPPED, .polled = false,
    .mixesInUpdate = true, .create = Create<OutputWavWriter, OUTPUT_WAV_WRITER>};
const OutputDescription OUTPUT_NO_SOUND_STEPPED = {
    .name = "QMIX NoSound Output - Non real-time", .type = AUDIO_OUTPUT_NO_SOUND_STEPPED, .polled = false,
    .mixesInUpdate = true, .create = Create<OutputStepped, OUTPUT_NO_SOUND_STEPPED>};
const OutputDescription OUTPUT_NO_SOUND = {
    .name = "QMIX NoSound Output", .type = AUDIO_OUTPUT_NO_SOUND, .polled = false, .mixesInUpdate = false,
    .create = Create<OutputNoSound, OUTPUT_NO_SOUND>};
// clang-format on

const OutputDescription * const OUTPUTS[] = {
    &OUTPUT_DSOUND, &OUTPUT_WINMM,      &OUTPUT_WASAPI,           &OUTPUT_ASIO,
    &OUTPUT_OPENAL, &OUTPUT_WAV_WRITER, &OUTPUT_NO_SOUND_STEPPED, &OUTPUT_NO_SOUND,
    nullptr};
const CodecDescription * const CODECS[] = {&CODEC_DESCRIPTION_TAGS, &CODEC_DESCRIPTION_WAV,
                                           &CODEC_DESCRIPTION_RAW, &CODEC_DESCRIPTION_USER, nullptr};
const DSPDescription * const EFFECTS[] = {
    &EFFECT_OSCILLATOR,    &EFFECT_LOWPASS, &EFFECT_IT_LOWPASS, &EFFECT_LOWPASS_SIMPLE, &EFFECT_HIGHPASS,
    &EFFECT_ECHO,          &EFFECT_FLANGE,  &EFFECT_DISTORTION, &EFFECT_NORMALIZE,      &EFFECT_PARAM_EQ,
    &EFFECT_PITCH_SHIFTER, &EFFECT_CHORUS,  &EFFECT_REVERB,     &EFFECT_IT_ECHO,        &EFFECT_COMPRESSOR,
    &EFFECT_SFX_REVERB,    nullptr};

}  // namespace qmix
