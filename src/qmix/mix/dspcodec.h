// dspcodec.h - plays a sample that stays compressed in memory: each voice decodes its own copy, one block ahead.
//
// The codec reads the encoded file from memory, so any codec will do. The voice's PlayState controls the playback, as
// for other samples, but it cannot play backwards.
#pragma once
#include "qmix/mix/voicesoftware.h"

namespace qmix {

class DSPCodec : public DSPResampler {
public:
    using DSPResampler::DSPResampler;
    AudioResult Read(DSPBlock * block, u32 requestedChannels, AudioSpeakerMode speakers) override;
    void OnSetPosition(u32 position) override;

protected:
    AudioResult ReadSource(DSPBlock * block, u32 requestedChannels, AudioSpeakerMode speakers) override;

private:
    bool IsLooping(u32 loopsAhead = 0) const;
    u32 GetPlaybackEnd(u32 loopsAhead = 0) const;
    bool OpenSubsound();

    // The data that m_codec reads, kept alive in case the sentence changes.
    std::shared_ptr<const SampleMemory> m_subsoundData;
    std::unique_ptr<Codec> m_codec;  // null: open the next subsound first
    u32 m_nextSample = 0;            // next sample to be decoded
    u32 m_subsoundSamplesLeft = 0;
    u32 m_decodedLoopsAhead = 0;  // loops that are decoded, but not played yet
    std::vector<i16> m_decoded;
};

}  // namespace qmix
