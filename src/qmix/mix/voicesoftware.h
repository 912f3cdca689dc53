// voicesoftware.h - the voices of the mixer, and emulated ones for virtual channels.
#pragma once
#include "qmix/mix/samplesoftware.h"
#include "qmix/system.h"
#include <memory>

namespace qmix {

// Plays a unit at another speed, by reading it more or less often. The voice's PlayState has the speed and the
// delays.
class DSPResampler : public DSPFilter {
public:
    DSPResampler(SystemI * system, DSPWaveTable::PlayState * play)
        : DSPFilter(system, nullptr), m_play(*play) {
        SetName("QMIX Resampler Unit");
    }
    AudioResult Read(DSPBlock * block, u32 requestedChannels, AudioSpeakerMode speakers) override;
    void OnSetPosition(u32) override {  // discards what was read at the old position
        m_input.clear();
        m_channels = 0;
        m_inputPosition = START;
    }

protected:
    virtual AudioResult ReadSource(DSPBlock * block, u32 requestedChannels, AudioSpeakerMode speakers) {
        return DSPFilter::Read(block, requestedChannels, speakers);
    }

    DSPWaveTable::PlayState & m_play;  // guarded by DspGraph::lock

private:
    static constexpr u64 START = u64{RESAMPLE_FRAMES_BEFORE} << FRACTION_BITS;

    // Samples that were read, but not played yet, and RESAMPLE_FRAMES_BEFORE frames before them.
    std::vector<f32> m_input;
    std::vector<f32> m_readBuffer;
    u32 m_channels = 0;           // 0: nothing has been read yet
    u64 m_inputPosition = START;  // in m_input, 32.32 fixed point
};

class VoiceSoftware : public Voice {
public:
    ~VoiceSoftware() override { Close(); }
    AudioResult Init(u32 newIndex, SystemI * newSystem, Output * output) override;
    void Close() override;
    AudioResult AllocSound(SoundI * newSound) override;
    AudioResult AllocDsp(DSPI * unit) override;
    AudioResult Start() override;
    AudioResult Stop() override;
    AudioResult IsPlaying(bool * playing) override;
    AudioResult Update3D() override;

    AudioResult SetPaused(bool paused) override;
    AudioResult SetVolume(f32 volume) override;
    AudioResult SetFrequency(f32 hertz) override;
    AudioResult SetPan(f32 pan) override;
    AudioResult SetDelay(u64 startClock, u64 endClock) override;
    AudioResult SetSpeakerMix(const SpeakerLevels & levels) override;
    AudioResult SetSpeakerLevels(u32 speaker, const f32 * levels, u32 count) override;
    AudioResult SetPosition(u32 newPosition, AudioUnit unit) override;
    AudioResult GetPosition(u32 * out, AudioUnit unit) override;
    AudioResult SetLoopPoints(u32 start, u32 newLength) override;
    AudioResult SetLoopCount(i32 count) override;
    AudioResult SetMode(u32 newMode) override;
    AudioResult AddAvailableSamples(u32 samples) override;
    AudioResult SetChannelGroup(ChannelGroupI * from, ChannelGroupI * to) override;
    AudioResult SetReverbProperties(const ReverbChannelProperties & properties) override;
    DSPI * GetDspHead() override { return m_head.get(); }
    AudioResult AddDsp(DSPI * unit) override;
    AudioResult RemoveDsp(DSPI * unit) override;
    AudioResult GetWaveData(f32 * values, u32 count, u32 soundChannelIndex) override;
    AudioResult GetSpectrum(f32 * values, u32 count, u32 soundChannelIndex, u32 window) override;

private:
    void SetLowpass(f32 directGain);
    void UpdateSends(f32 volume);
    DSPI * GetSendUnit();
    DSPI * GetFirstEffectSource();
    template <class Call>
    void ForEachSend(const Call & call);  // for each active reverb
    u32 GetSourceChannels() const {
        if (sound) return sound->channels;
        const u32 describedChannels = dsp && dsp->GetDescription() ? dsp->GetDescription()->channels : 0;
        return describedChannels ? describedChannels : system->settings.outputChannels;
    }

    std::unique_ptr<DSPFilter> m_head;
    std::unique_ptr<DSPFilter> m_source;  // also the input of reverbs
    std::unique_ptr<DSPWaveTable> m_wave;
    std::unique_ptr<DSPResampler> m_resampler;  // for a DSP unit or a compressed sample; else null
    std::vector<DSPI *> m_effects;
    std::unique_ptr<DSPI> m_lowpass;  // for occluded sounds and those behind the listener; null: disabled
    f32 m_directLevel = 1;            // gain of the direct path, from the reverb properties
    f32 m_angle = 0;                  // between the sound and the listener's forward axis, in degrees
    // Connects m_head to the channel's group, with the volume and the speaker levels.
    DSPConnection * m_connection = nullptr;
};

// Only tracks the position, so that a virtual channel can continue at the right place.
class VoiceEmulated : public Voice {
public:
    AudioResult AllocSound(SoundI * newSound) override;
    AudioResult AllocDsp(DSPI * unit) override;
    AudioResult Update(u32 elapsedMs) override;
    bool IsEmulated() const override { return true; }
    // The channel adds its effects to the next real voice.
    AudioResult AddDsp(DSPI *) override { return RESULT_OK; }
    AudioResult RemoveDsp(DSPI *) override { return RESULT_OK; }

private:
    bool m_backwards = false;
};

// Computes the speaker levels of each source channel from its direction, and from the channel's pan by level3D. rows:
// 0 for modes without speaker positions. angle: from the listener's forward axis, in degrees.
AudioResult VoicePan3D(const Voice & voice, u32 sourceChannels, f32 * levels, u32 * rows, f32 * angle);

// Position of a source channel within the sound's spread, from -1 (left) to 1 (right). channels: at least 2.
f32 VoiceSpreadPosition(u32 channel, u32 channels);

Output * OutputCreateSoftware(SystemI * system, u32 voices);
Output * OutputCreateEmulated(SystemI * system, u32 voices);

}  // namespace qmix
