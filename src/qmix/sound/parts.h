// parts.h - a sound of several channels, on a device whose samples have one.
//
// It has a sample for each channel, and a voice plays each of them. Who locks it sees the channels side by side, as
// everywhere.
#pragma once
#include "qmix/sound.h"

namespace qmix {

class SampleParts : public SampleSound {
public:
    AudioResult Init(SystemI * newSystem, const WaveFormat & wave, u32 newMode, void * inPlace) override;
    AudioResult Lock(u32 offset, u32 lockLength, void ** data1, void ** data2, u32 * length1,
                     u32 * length2) override;
    AudioResult Unlock(void * data1, void * data2, u32 length1, u32 length2) override;

    u32 GetChannelSampleCount() const override { return static_cast<u32>(m_parts.size()); }
    SampleSound * GetChannelSample(u32 part) override;

protected:
    AudioResult OnSentenceChanged(u32) override { return RESULT_NO_SOFTWARE_MIXER; }

private:
    struct Locked {
        u32 offset;
        std::vector<u8> bytes;
    };
    AudioResult Copy(u32 part, Locked * locked, bool isWriting);

    std::vector<std::unique_ptr<SampleSound>> m_parts;
    std::vector<Locked> m_locked;
};

}  // namespace qmix
