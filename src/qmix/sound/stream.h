// stream.h - the voice of a stream: keeps a ring of samples filled ahead of other voices, which play it round and
// round.
//
// What it decodes may jump: back to a loop's start, on to the next part. It notes where, so that it can tell
// what is being heard. All of it is done under the system's streamUpdateLock, by the stream's thread and by
// whoever changes something.
#pragma once
#include "qmix/sound.h"
#include <deque>

namespace qmix {

class StreamVoice : public Voice {
public:
    explicit StreamVoice(StreamSound * stream) : m_stream(stream) {}

    void Take(Voice * const * voices, u32 count);  // which play the ring; before AllocSound
    AudioResult Fill();                            // as far as there is room
    AudioResult Prime(u32 from);                   // before it plays
    AudioResult Renew();  // what lies ahead has changed: decodes it anew, where that can be heard

    AudioResult AllocSound(SoundI * newSound) override;
    AudioResult AllocDsp(DSPI *) override { return RESULT_BAD_FORMAT; }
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

    bool loading = false;  // nobody else waits: it may take as long as a server does

private:
    struct Jump {
        u64 at;        // samples played since the start
        u32 position;  // of the stream, from there on
        bool end;
    };
    template <class Call>
    AudioResult ForEachVoice(const Call & call);
    AudioResult MoveTo(u32 target);
    void Restart(u32 from);
    void Advance();
    AudioResult DecodeBlock();

    StreamSound * m_stream;
    Voice * m_voices[16] = {};
    u32 m_voiceCount = 0;
    std::deque<Jump> m_jumps;
    u64 m_decoded = 0;  // samples since the start
    u64 m_played = 0;
    u32 m_ringPosition = 0;
    bool m_fresh = false;  // nothing of the ring has been heard
    bool m_finished = true;
    std::vector<u8> m_block;
};

}  // namespace qmix
