// openaloutput.h - the library on an OpenAL device: what the mixer makes goes through one source, and each other one
// can play a sound in a place that the device knows.
//
// Sources play queues of short buffers. The mixer's thread fills the one of the mix; a voice fills its own with every
// update of the system, from samples as the mixer reads them.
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

class OpenAlSample : public SampleSoftware {  // lies in memory, and is heard through the device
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
    AudioResult Stop(bool free) override;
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
    const OpenAlApi & Api() const;
    AudioResult Render(u32 block);
    void Place(const Voice3DPosition & place);
    void PlaceInCorners();

    OutputOpenAl * m_output = nullptr;
    std::vector<OpenAlSource *> m_sources;  // one for each channel of the sound
    std::vector<u32> m_names;
    ReverbChannelProperties m_reverb;  // that the device was told
    bool m_isFirst = false;            // nothing is queued yet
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

    OpenAlSource * TakeSource();  // null: all play
    const OpenAlApi & GetApi() const { return m_api; }
    const OpenAlEax & GetEax() const { return m_eax; }
    u32 GetBlockSamples() const { return m_blockSamples; }

private:
    bool Enumerate();
    bool Open(const char * name);
    void CloseDevice();
    void CreateSources(u32 count);

    OpenAlApi m_api = {};
    OpenAlEax m_eax;
    std::vector<std::string> m_drivers;
    bool m_isListed = false;
    void * m_device = nullptr;
    void * m_context = nullptr;
    u32 m_blockSamples = 0;
    u32 m_blocks = 0;
    i32 m_mixFormat = 0;
    std::vector<u8> m_ring;
    u32 m_position = 0;  // frames whose buffers the device has given back
    OpenAlSource m_mix;
    std::vector<OpenAlSource> m_sources;
    std::vector<OpenAlVoice> m_voices;
    ChannelPool m_pool;
};

}  // namespace qmix
