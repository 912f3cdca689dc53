// stream.h - the voice of a stream: keeps a ring buffer filled, which other voices play in a loop.
//
// The decoded samples may jump, back to the start of a loop or to the next subsound. The voice records these jumps,
// to find the stream position that is playing. The stream thread and callers that change the stream both hold the
// system's streamUpdateLock.
#pragma once
#include "qmix/sound.h"
#include <deque>

namespace qmix {

class StreamVoice : public Voice {
public:
    explicit StreamVoice(StreamSound * stream) : m_stream(stream) {}

    // Sets the voices that play the ring; call before AllocSound.
    void SetRingVoices(Voice * const * voices, u32 count);
    AudioResult FillRing();                      // decodes as much as fits into the ring
    AudioResult PrepareRing(u32 startPosition);  // fills the ring before the voice starts
    // Call after a change of the following samples. Decodes them again if the change would be late otherwise.
    AudioResult RedecodeIfNeeded();

    AudioResult AllocSound(SoundI * newSound) override;
    AudioResult AllocDsp(DSPI *) override { return RESULT_BAD_FORMAT; }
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
    AudioResult SetChannelGroup(ChannelGroupI * from, ChannelGroupI * to) override;
    AudioResult Apply3DAttributes() override;
    AudioResult Apply3DMinMaxDistance() override;
    AudioResult SetOcclusion(f32 direct, f32 reverb) override;
    AudioResult SetReverbProperties(const ReverbChannelProperties & properties) override;
    AudioResult GetReverbProperties(ReverbChannelProperties * properties) override;
    DSPI * GetDspHead() override { return m_voiceCount ? m_voices[0]->GetDspHead() : nullptr; }
    AudioResult AddDsp(DSPI * unit) override {
        return m_voiceCount ? m_voices[0]->AddDsp(unit) : RESULT_BAD_HANDLE;
    }
    AudioResult RemoveDsp(DSPI * unit) override {
        return m_voiceCount ? m_voices[0]->RemoveDsp(unit) : RESULT_BAD_HANDLE;
    }
    const ChannelPool * GetPool() const override { return m_voiceCount ? m_voices[0]->GetPool() : nullptr; }
    AudioResult GetSpectrum(f32 * values, u32 count, u32 soundChannelIndex, u32 window) override;
    AudioResult GetWaveData(f32 * values, u32 count, u32 soundChannelIndex) override;

    bool loading = false;  // on the loader's or caller's thread, which may wait for a server

private:
    struct Jump {
        u64 atSample;  // since the start, when the jump is reached
        u32 position;  // position in the stream after the jump
        bool isEnd;    // the stream has ended
    };
    template <class Call>
    AudioResult ForEachVoice(const Call & call);
    AudioResult SeekTo(u32 targetPosition);
    void Restart(u32 startPosition);
    void UpdatePosition();
    AudioResult DecodeBlock();

    StreamSound * m_stream;
    Voice * m_voices[16] = {};
    u32 m_voiceCount = 0;
    std::deque<Jump> m_jumps;
    u64 m_decodedSamples = 0;  // since the start
    u64 m_playedSamples = 0;
    u32 m_ringPosition = 0;
    bool m_isUnplayed = false;  // no sample of the ring has been played
    bool m_isFinished = true;
    std::vector<u8> m_block;
};

}  // namespace qmix
