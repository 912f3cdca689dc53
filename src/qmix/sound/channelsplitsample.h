// channelsplitsample.h - a multichannel sound for devices whose samples have only one channel.
//
// It has a sample per channel, which separate voices play. Callers of Lock still see interleaved channels.
#pragma once
#include "qmix/sound.h"

namespace qmix {

class ChannelSplitSample : public SampleSound {
public:
    AudioResult Init(SystemI * newSystem, const WaveFormat & wave, u32 newMode, void * inPlace) override;
    AudioResult Lock(u32 offset, u32 lockLength, void ** data1, void ** data2, u32 * length1,
                     u32 * length2) override;
    AudioResult Unlock(void * data1, void * data2, u32 length1, u32 length2) override;

    u32 GetChannelSampleCount() const override { return static_cast<u32>(m_channelSamples.size()); }
    SampleSound * GetChannelSample(u32 channel) override;

protected:
    AudioResult OnSentenceChanged(u32) override { return RESULT_NO_SOFTWARE_MIXER; }

private:
    struct LockedRange {
        u32 offset;
        std::vector<u8> bytes;
    };
    enum CopyDirection : bool {
        READ_CHANNEL,
        WRITE_CHANNEL
    };
    AudioResult CopyChannel(u32 channel, LockedRange * locked, CopyDirection direction);

    std::vector<std::unique_ptr<SampleSound>> m_channelSamples;
    std::vector<LockedRange> m_locked;
};

}  // namespace qmix
