// What a device has recorded goes into a sound, a piece with each block that is mixed.
#include "qmix/system.h"
#include <algorithm>
#include <cstring>

namespace qmix {

AudioResult SystemI::StartRecording(u32 driver, SoundI * sound, bool loop) {
    if (!initialised) return RESULT_NOT_INITIALISED;
    if (!sound || !sound->length || sound->IsStream()) return RESULT_BAD_ARGUMENT;
    StopRecording();
    const AudioResult result = output->RecordStart(driver, sound, loop);
    if (result) return result;
    const CritSectGuard guard(&graph.lock);
    m_record = {};
    m_record.loops = loop;
    m_record.step = static_cast<i64>(f64{1} * output->recordRate / f64{sound->defaults.frequency} *
                                     static_cast<f64>(RESAMPLE_ONE));
    m_record.last.assign(sound->channels, 0);
    output->recording = sound;
    return RESULT_OK;
}

AudioResult SystemI::StopRecording() {
    if (!initialised) return RESULT_NOT_INITIALISED;
    {
        const CritSectGuard guard(&graph.lock);
        output->recording = nullptr;
    }
    return output->RecordStop();
}

// Floats, at the device's rate: from the last one of the piece before on.
void SystemI::WriteRecordedSamples(const std::vector<f32> & piece) {
    SoundI & sound = *output->recording;
    const u32 channels = sound.channels, frames = static_cast<u32>(piece.size()) / channels;
    const u32 frameBytes = FormatBits(sound.format) / 8 * channels;
    const u64 end = u64{frames - 1} << 32, step = static_cast<u64>(m_record.step);
    const u32 count = m_record.at < end ? static_cast<u32>((end - m_record.at + step - 1) / step) : 0;
    std::vector<f32> heard(usize{count} * channels);
    Resample(RESAMPLE_LINEAR, heard.data(), count, piece.data(), AUDIO_FORMAT_FLOAT, channels, &m_record.at,
             m_record.step);
    m_record.at -= end;
    for (u32 done = 0; done < count && output->recording;) {
        const u32 part = std::min(count - done, sound.length - m_record.written);
        void * data[2];
        u32 bytes[2];
        if (sound.Lock(m_record.written * frameBytes, part * frameBytes, &data[0], &data[1], &bytes[0],
                       &bytes[1]))
            return;
        FormatConvert(data[0], sound.format, 1, heard.data() + usize{done} * channels, AUDIO_FORMAT_FLOAT, 1,
                      part * channels);
        sound.Unlock(data[0], data[1], bytes[0], bytes[1]);
        done += part;
        m_record.written += part;
        if (m_record.written < sound.length) continue;
        m_record.written = 0;
        if (!m_record.loops) output->recording = nullptr;  // full
    }
}

// Under the lock of the graph, before each block.
void SystemI::PullRecordedSamples() {
    if (!output || !output->recording) return;
    const u32 length = output->recordFrames, channels = output->recording->channels;
    u32 position = 0;
    if (!length || output->RecordGetPosition(&position)) return;
    const u32 frames = (position % length + length - m_record.read) % length;
    if (!frames) return;
    RingPieces pieces;
    const u32 frameBytes = channels * sizeof(f32);
    if (output->RecordLock(m_record.read * frameBytes, frames * frameBytes, &pieces)) return;
    std::vector<f32> piece = m_record.last;
    const f32 * const first = static_cast<const f32 *>(pieces.data1);
    const f32 * const second = static_cast<const f32 *>(pieces.data2);
    piece.insert(piece.end(), first, first + pieces.length1 / sizeof(f32));
    if (second) piece.insert(piece.end(), second, second + pieces.length2 / sizeof(f32));
    output->RecordUnlock(pieces);
    m_record.read = position % length;
    if (!m_record.begun) {  // there is none before the first
        piece.erase(piece.begin(), piece.begin() + channels);
        m_record.begun = true;
    }
    m_record.last.assign(piece.end() - channels, piece.end());
    WriteRecordedSamples(piece);
}

}  // namespace qmix
