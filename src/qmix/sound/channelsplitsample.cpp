/*
 * Presents several mono samples as one interleaved sound. Init creates a mono sample per channel
 * and takes over the properties of the first. Lock gathers the channels into a temporary
 * interleaved copy, which stays in m_locked until Unlock finds it by its address, spreads it over
 * the channels again and drops it. With a single channel, both calls go straight to that sample.
 */
#include "qmix/sound/channelsplitsample.h"
#include "qmix/system.h"
#include <algorithm>
#include <cstring>

namespace qmix {

AudioResult ChannelSplitSample::Init(SystemI * newSystem, const WaveFormat & wave, u32 newMode,
                                     void * inPlace) {
    if (!wave.channels || wave.channels > MAX_CHANNEL_VOICES) return RESULT_TOO_MANY_CHANNELS;
    WaveFormat mono = wave;
    mono.channels = 1;
    for (u32 i = 0; i < wave.channels; ++i) {
        m_channelSamples.emplace_back(newSystem->output->NewSample(newMode));
        if (const AudioResult result = m_channelSamples[i]->Init(newSystem, mono, newMode, inPlace))
            return result;
    }
    // The format, mode and length are those that the first channel's sample has after its Init,
    // not those requested.
    const SampleSound & first = *m_channelSamples[0];
    system = newSystem;
    format = first.format;
    channels = wave.channels;
    mode = first.mode;
    length = loopLength = first.length;
    lengthBytes = first.lengthBytes * channels;
    defaults.frequency = first.defaults.frequency;
    speakerMask = wave.speakerMask;
    return RESULT_OK;
}

SampleSound * ChannelSplitSample::GetChannelSample(u32 channel) {
    m_channelSamples[channel]->defaults = defaults;  // needed to convert positions in ms
    return m_channelSamples[channel].get();
}

// Copies one channel between the interleaved data and its own sample.
AudioResult ChannelSplitSample::CopyChannel(u32 channel, LockedRange * locked, CopyDirection direction) {
    void * data[2];
    u32 bytes[2];
    const u32 valueBytes = FormatBits(format) / 8, count = static_cast<u32>(locked->bytes.size());
    // Positions shrink by the channel count: with two channels of 16 bits, 80 bytes at offset 400
    // become 40 bytes at offset 200 of the mono sample.
    const AudioResult result = m_channelSamples[channel]->Lock(locked->offset / channels, count / channels,
                                                               &data[0], &data[1], &bytes[0], &bytes[1]);
    if (result) return result;
    u8 * interleaved = locked->bytes.data() + channel * valueBytes;
    // The lock can return its range in two pieces; the interleaved pointer runs on across both,
    // one frame per value.
    for (u32 piece = 0; piece < 2; ++piece)
        for (u32 i = 0; i < bytes[piece]; i += valueBytes, interleaved += valueBytes * channels) {
            u8 * const channelValue = static_cast<u8 *>(data[piece]) + i;
            if (direction == WRITE_CHANNEL)
                std::memcpy(channelValue, interleaved, valueBytes);
            else
                std::memcpy(interleaved, channelValue, valueBytes);
        }
    return m_channelSamples[channel]->Unlock(data[0], data[1], bytes[0], bytes[1]);
}

AudioResult ChannelSplitSample::Lock(u32 offset, u32 lockLength, void ** data1, void ** data2, u32 * length1,
                                     u32 * length2) {
    *data1 = *data2 = nullptr;
    *length1 = *length2 = 0;
    if (m_channelSamples.size() == 1)
        return m_channelSamples[0]->Lock(offset, lockLength, data1, data2, length1, length2);
    const u32 frameBytes = FormatBits(format) / 8 * channels;
    if (m_channelSamples.empty() || offset % frameBytes || lockLength % frameBytes)
        return RESULT_BAD_ARGUMENT;
    LockedRange locked = {offset, std::vector<u8>(std::min(lockLength, lengthBytes))};
    if (locked.bytes.size() < lockLength) return RESULT_BAD_ARGUMENT;
    // The current samples are read even if the caller only wants to write: Unlock writes back the
    // whole range, and bytes left untouched would otherwise become zeros.
    for (u32 channel = 0; channel < channels; ++channel)
        if (const AudioResult result = CopyChannel(channel, &locked, READ_CHANNEL)) return result;
    // Moving the vector keeps its buffer, so pointers given out earlier stay valid when more
    // ranges are locked.
    m_locked.push_back(std::move(locked));
    *data1 = m_locked.back().bytes.data();
    *length1 = lockLength;
    return RESULT_OK;
}

AudioResult ChannelSplitSample::Unlock(void * data1, void * data2, u32 length1, u32 length2) {
    if (m_channelSamples.size() == 1) return m_channelSamples[0]->Unlock(data1, data2, length1, length2);
    const auto locked =
        std::ranges::find(m_locked, data1, [](LockedRange & entry) { return entry.bytes.data(); });
    if (locked == m_locked.end()) return RESULT_BAD_ARGUMENT;
    AudioResult firstFailure = RESULT_OK;
    // A failed channel does not stop the others from being written. The first error is returned,
    // and the range is dropped in either case.
    for (u32 channel = 0; channel < channels; ++channel) {
        const AudioResult result = CopyChannel(channel, &*locked, WRITE_CHANNEL);
        if (!firstFailure) firstFailure = result;
    }
    m_locked.erase(locked);
    return firstFailure;
}

}  // namespace qmix
