// openaloutput.h - the output on an OpenAL device. One source plays the mixed sound. The others, except for those that
// are reserved for it, can play one 3D sound each.
//
// Sources play queues of short buffers. The mixer thread fills those of the mixed sound. A voice fills its own with
// each update of the system, with samples from the mixer's units.
#pragma once
#include "qmix/mix/voicesoftware.h"
#include "qmix/openal/openalapi.h"

namespace qmix {

extern const OutputDescription OUTPUT_OPENAL;

constexpr u32 OPENAL_RATE = 44100;

struct OpenAlSource {
    u32 name = 0;
    bool isUsed = false;
    std::vector<u32> buffers;
};

class OutputOpenAl;

class OpenAlSample : public SampleSoftware {  // is stored in memory, and plays on the device
public:
    AudioResult Init(SystemI * newSystem, const WaveFormat & wave, u32 newMode, void * inPlace) override {
        const AudioResult result = SampleSoftware::Init(newSystem, wave, newMode, inPlace);
        mode = (mode | AUDIO_HARDWARE) & ~AUDIO_SOFTWARE;
        return result;
    }
};

class OpenAlVoice : public VoiceSoftware {
public:
    AudioResult Init(u32 newIndex, SystemI * newSystem, Output * output) override;
    AudioResult AllocSound(SoundI * newSound) override;
    AudioResult AllocDsp(DSPI *) override { return RESULT_UNSUPPORTED; }
    AudioResult Start() override;
    AudioResult Stop() override;
    AudioResult Update(u32 elapsedMs) override;
    AudioResult SetPaused(bool paused) override;
    AudioResult SetVolume(f32 volume) override;
    AudioResult SetPan(f32 pan) override;
    AudioResult SetSpeakerMix(const SpeakerLevels & levels) override;
    AudioResult SetSpeakerLevels(u32 speaker, const f32 * levels, u32 count) override;
    AudioResult SetChannelGroup(ChannelGroupI *, ChannelGroupI *) override { return RESULT_OK; }
    AudioResult Update3D() override { return Apply3DAttributes(); }
    AudioResult Apply3DAttributes() override;
    AudioResult Apply3DMinMaxDistance() override { return Apply3DAttributes(); }
    AudioResult SetOcclusion(f32 direct, f32 reverb) override;
    AudioResult SetReverbProperties(const ReverbChannelProperties & properties) override;

private:
    const OpenAlApi & GetApi() const;
    AudioResult QueueBlock(u32 block);
    void SetSourcePositions(const Voice3DPosition & voicePosition);
    void SetSpeakerPositions();

    OutputOpenAl * m_output = nullptr;
    std::vector<OpenAlSource *> m_sources;  // one per channel of the sound
    std::vector<u32> m_sourceNames;
    ReverbChannelProperties m_reverb;  // as sent to the device
    bool m_isQueueEmpty = false;
};

class OutputOpenAl : public Output {
public:
    using Output::Output;
    ~OutputOpenAl() override { Close(); }

    AudioResult GetDriverCount(u32 * count) override;
    AudioResult GetDriverInfo(u32 driver, char * name, u32 nameBytes, AudioGuid * guid) override;
    AudioResult GetDriverCaps(u32 driver, OutputCaps * caps) override;
    AudioResult Init(u32 driver, u32 flags, OutputFormat * format, void * driverData) override;
    AudioResult Close() override;
    AudioResult Start() override;
    AudioResult Stop() override;
    AudioResult Update() override;
    void * GetHandle() override { return m_device; }

    AudioResult GetPosition(u32 * position) override;
    AudioResult Lock(u32 offset, u32 length, RingPieces * pieces) override;
    AudioResult Unlock(const RingPieces & pieces) override;
    AudioResult SetReverb(const ReverbProperties & properties) override {
        return m_eax.SetReverb(properties);
    }

    bool HasHardwareSamples() const override { return pool2d; }
    SampleSound * NewSample(u32) override { return new OpenAlSample; }

    OpenAlSource * AllocateSource();  // null: all are in use
    const OpenAlApi & GetApi() const { return m_api; }
    const OpenAlEax & GetEax() const { return m_eax; }
    u32 GetBlockSamples() const { return m_blockSamples; }

private:
    bool EnumerateDrivers();
    bool OpenDevice(const char * name);
    void CloseDevice();
    void CreateSources(u32 count);

    OpenAlApi m_api = {};
    OpenAlEax m_eax;
    std::vector<std::string> m_drivers;
    bool m_isEnumerated = false;
    void * m_device = nullptr;
    void * m_context = nullptr;
    u32 m_blockSamples = 0;
    u32 m_blocks = 0;
    i32 m_mixFormat = 0;
    std::vector<u8> m_ring;
    u32 m_returnedFrames = 0;  // in buffers that the device has returned, modulo the ring's length
    OpenAlSource m_mixSource;  // a copy of its element of m_sources
    std::vector<OpenAlSource> m_sources;
    std::vector<OpenAlVoice> m_voices;
    ChannelPool m_pool;
};

}  // namespace qmix
