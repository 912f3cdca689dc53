// dspcodec.h - plays a sample that is kept as its file has it: each voice decodes its own, a block ahead.
//
// The codec opens the file anew in memory, so any that knows a packed format will do. The voice's record says what
// plays and how, as for other samples; only backwards it cannot.
#pragma once
#include "qmix/mix/voicesoftware.h"

namespace qmix {

class DSPCodec : public DSPResampler {
public:
    using DSPResampler::DSPResampler;
    AudioResult Read(DSPBlock * block, u32 wantedChannels, AudioSpeakerMode speakers) override;
    void OnSetPosition(u32 position) override;

protected:
    AudioResult Pull(DSPBlock * block, u32 wantedChannels, AudioSpeakerMode speakers) override;

private:
    bool IsLooping(u32 ahead) const;
    u32 GetEnd(u32 ahead) const;
    bool OpenPart();

    std::shared_ptr<const SampleMemory> m_file;  // that the codec reads; a sentence may have lost it
    std::unique_ptr<Codec> m_codec;              // null: the next part is to be opened
    u32 m_next = 0;                              // that is decoded
    u32 m_left = 0;                              // of the part
    u32 m_ahead = 0;                             // loops that are decoded, and not yet heard
    std::vector<i16> m_decoded;
};

}  // namespace qmix
