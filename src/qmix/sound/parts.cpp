#include "qmix/sound/parts.h"
#include "qmix/system.h"
#include <algorithm>
#include <cstring>

namespace qmix {

AudioResult SampleParts::Init(SystemI * newSystem, const WaveFormat & wave, u32 newMode, void * inPlace) {
    if (!wave.channels || wave.channels > MAX_VOICES) return RESULT_TOO_MANY_CHANNELS;
    WaveFormat mono = wave;
    mono.channels = 1;
    for (u32 i = 0; i < wave.channels; ++i) {
        m_parts.emplace_back(newSystem->output->NewSample(newMode));
        if (const AudioResult result = m_parts[i]->Init(newSystem, mono, newMode, inPlace)) return result;
    }
    const SampleSound & part = *m_parts[0];
    system = newSystem;
    format = part.format;
    channels = wave.channels;
    mode = part.mode;
    length = loopLength = part.length;
    lengthBytes = part.lengthBytes * channels;
    defaults.frequency = part.defaults.frequency;
    speakerMask = wave.speakerMask;
    return RESULT_OK;
}

SampleSound * SampleParts::GetChannelSample(u32 part) {
    m_parts[part]->defaults = defaults;  // positions in time follow from its speed
    return m_parts[part].get();
}

// Every so many values of what was locked are this part's.
AudioResult SampleParts::Copy(u32 part, Locked * locked, bool isWriting) {
    void * data[2];
    u32 bytes[2];
    const u32 value = FormatBits(format) / 8, count = static_cast<u32>(locked->bytes.size());
    const AudioResult result = m_parts[part]->Lock(locked->offset / channels, count / channels, &data[0],
                                                   &data[1], &bytes[0], &bytes[1]);
    if (result) return result;
    u8 * at = locked->bytes.data() + part * value;
    for (u32 piece = 0; piece < 2; ++piece)
        for (u32 i = 0; i < bytes[piece]; i += value, at += value * channels) {
            u8 * const own = static_cast<u8 *>(data[piece]) + i;
            std::memcpy(isWriting ? own : at, isWriting ? at : own, value);
        }
    return m_parts[part]->Unlock(data[0], data[1], bytes[0], bytes[1]);
}

AudioResult SampleParts::Lock(u32 offset, u32 lockLength, void ** data1, void ** data2, u32 * length1,
                              u32 * length2) {
    *data1 = *data2 = nullptr;
    *length1 = *length2 = 0;
    if (m_parts.size() == 1) return m_parts[0]->Lock(offset, lockLength, data1, data2, length1, length2);
    const u32 frame = FormatBits(format) / 8 * channels;
    if (m_parts.empty() || offset % frame || lockLength % frame) return RESULT_BAD_ARGUMENT;
    Locked locked = {offset, std::vector<u8>(std::min(lockLength, lengthBytes))};
    if (locked.bytes.size() < lockLength) return RESULT_BAD_ARGUMENT;
    for (u32 part = 0; part < channels; ++part)
        if (const AudioResult result = Copy(part, &locked, false)) return result;
    m_locked.push_back(std::move(locked));
    *data1 = m_locked.back().bytes.data();
    *length1 = lockLength;
    return RESULT_OK;
}

AudioResult SampleParts::Unlock(void * data1, void * data2, u32 length1, u32 length2) {
    if (m_parts.size() == 1) return m_parts[0]->Unlock(data1, data2, length1, length2);
    const auto locked = std::ranges::find(m_locked, data1, [](Locked & each) { return each.bytes.data(); });
    if (locked == m_locked.end()) return RESULT_BAD_ARGUMENT;
    AudioResult first = RESULT_OK;
    for (u32 part = 0; part < channels; ++part) {
        const AudioResult result = Copy(part, &*locked, true);
        if (!first) first = result;
    }
    m_locked.erase(locked);
    return first;
}

}  // namespace qmix
