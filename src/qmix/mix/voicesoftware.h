// voicesoftware.h - the voices of the mixer, and silent ones for channels that have none.
#pragma once
#include "qmix/mix/samplesoftware.h"
#include "qmix/system.h"
#include <memory>

namespace qmix {

// Plays a unit at another speed: reads it as often as that needs. The voice's record has the speed and the delays.
class DSPResampler : public DSPFilter {
public:
    DSPResampler(SystemI * system, DSPWaveTable::Play * play) : DSPFilter(system, nullptr), m_play(*play) {
        SetName("QMIX Resampler Unit");
    }
    AudioResult Read(DSPBlock * block, u32 wantedChannels, AudioSpeakerMode speakers) override;
    void OnSetPosition(u32) override {  // what was read before belongs to another place
        m_read.clear();
        m_channels = 0;
        m_at = START;
    }

protected:
    virtual AudioResult Pull(DSPBlock * block, u32 wantedChannels, AudioSpeakerMode speakers) {
        return DSPFilter::Read(block, wantedChannels, speakers);
    }

    DSPWaveTable::Play & m_play;  // under the lock of the graph

private:
    static constexpr u64 START = u64{RESAMPLE_BEFORE} << 32;

    std::vector<f32> m_read;  // and not yet used up, with the neighbours that lie before
    std::vector<f32> m_place;
    u32 m_channels = 0;  // 0: nothing was read yet
    u64 m_at = START;    // in what was read
};

class VoiceSoftware : public Voice {
public:
    ~VoiceSoftware() override { Close(); }
    AudioResult Init(u32 newIndex, SystemI * newSystem, Output * output) override;
    void Close() override;
    AudioResult AllocSound(SoundI * newSound) override;
    AudioResult AllocDsp(DSPI * unit) override;
    AudioResult Start() override;
    AudioResult Stop(bool free) override;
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
    AudioResult SetMode(u32 wanted) override;
    AudioResult Feed(u32 samples) override;
    AudioResult SetChannelGroup(ChannelGroupI * from, ChannelGroupI * to) override;
    AudioResult SetReverbProperties(const ReverbChannelProperties & properties) override;
    DSPI * GetDspHead() override { return m_head.get(); }
    AudioResult AddDsp(DSPI * unit) override;
    AudioResult RemoveDsp(DSPI * unit) override;
    AudioResult GetWaveData(f32 * values, u32 count, u32 soundChannelIndex) override;
    AudioResult GetSpectrum(f32 * values, u32 count, u32 soundChannelIndex, u32 window) override;

private:
    void SetLowpass(f32 through);
    void UpdateSends(f32 volume);
    DSPI * GetSendUnit();
    DSPI * GetEffectInput();  // what the first effect reads
    template <class Call>
    void ForSends(const Call & call);  // of every room that is heard
    u32 GetSourceChannels() const {
        if (sound) return sound->channels;
        const u32 own = dsp && dsp->GetDescription() ? dsp->GetDescription()->channels : 0;
        return own ? own : system->settings.outputChannels;
    }

    std::unique_ptr<DSPFilter> m_head;
    std::unique_ptr<DSPFilter> m_source;  // what rooms hear, too
    std::unique_ptr<DSPWaveTable> m_wave;
    std::unique_ptr<DSPResampler> m_resampler;  // of a unit that plays in place of a sound, or a codec
    std::vector<DSPI *> m_effects;
    std::unique_ptr<DSPI> m_lowpass;         // for what is hidden or behind, where the system wants that
    f32 m_directLevel = 1;                   // of what rooms do not change
    f32 m_angle = 0;                         // from the listener's front
    DSPConnection * m_connection = nullptr;  // to the channel's group: volume and loudspeakers
};

// Keeps the time, so that the channel goes on where it would be.
class VoiceEmulated : public Voice {
public:
    AudioResult AllocSound(SoundI * newSound) override;
    AudioResult AllocDsp(DSPI * unit) override;
    AudioResult Update(u32 elapsedMs) override;
    bool IsEmulated() const override { return true; }
    AudioResult AddDsp(DSPI *) override { return RESULT_OK; }  // the channel gives them to its next voice
    AudioResult RemoveDsp(DSPI *) override { return RESULT_OK; }

private:
    bool m_backwards = false;
};

// How loud each channel of the source is in each loudspeaker, for the place that it has around the listener. The
// channel's own pan has its part, too. Gives no rows where loudspeakers have no place. angle: from the listener's front, in degrees.
AudioResult VoicePan3D(const Voice & voice, u32 sourceChannels, f32 * levels, u32 * rows, f32 * angle);

// Where a channel of a source lies in its spread, from -1 on the left to 1 on the right. channels: 2 at least.
f32 VoiceSpreadPosition(u32 channel, u32 channels);

Output * OutputCreateSoftware(SystemI * system, u32 voices);
Output * OutputCreateEmulated(SystemI * system, u32 voices);

}  // namespace qmix
