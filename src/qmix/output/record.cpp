// Recording: copies samples from the device's ring buffer into a sound, before each block is mixed.
#include "qmix/system.h"
#include <algorithm>
#include <cstring>

namespace qmix {

// Any earlier recording ends first, and recordedSound is set last, under the same lock that
// PullRecordedSamples runs under. The mixer therefore sees either no recording or one whose state
// is fully reset. If the device fails to start, recordedSound stays null and nothing is pulled.
AudioResult SystemI::StartRecording(u32 driver, SoundI * sound, bool loop) {
    if (!initialised) return RESULT_NOT_INITIALISED;
    if (!sound || !sound->length || sound->IsStream()) return RESULT_BAD_ARGUMENT;
    StopRecording();
    const AudioResult result = output->RecordStart(driver, sound, loop);
    if (result) return result;
    const CritSectGuard guard(&graph.lock);
    m_recording = {};
    m_recording.loops = loop;
    // Device frames per sound frame: a 48000 Hz device and a 24000 Hz sound give 2.0, so every
    // second device frame's position is sampled.
    m_recording.step = static_cast<i64>(static_cast<f64>(output->recordRate) /
                                        f64{sound->defaults.frequency} * static_cast<f64>(RESAMPLE_ONE));
    m_recording.lastFrame.assign(sound->channels, 0);
    output->recordedSound = sound;
    return RESULT_OK;
}

AudioResult SystemI::StopRecording() {
    if (!initialised) return RESULT_NOT_INITIALISED;
    {
        // Clearing the pointer under the lock waits for a running pull to end. Later pulls return
        // at once, before the device itself is stopped.
        const CritSectGuard guard(&graph.lock);
        output->recordedSound = nullptr;
    }
    return output->RecordStop();
}

// Resamples floats from the device's rate to that of the sound. The first frame is the last one of the previous call.
void SystemI::WriteRecordedSamples(const std::vector<f32> & samples) {
    SoundI & sound = *output->recordedSound;
    const u32 channels = sound.channels, frames = static_cast<u32>(samples.size()) / channels;
    const u32 frameBytes = FormatBits(sound.format) / 8 * channels;
    // Positions and steps are in frames, 32.32 fixed point.
    const u64 endPosition = u64{frames - 1} << FRACTION_BITS, step = static_cast<u64>(m_recording.step);
    // Rounds up, to count the positions before the last frame; interpolation also needs the frame
    // that follows each one. With 5 frames, position 0.5 and step 1.5, the positions are 0.5, 2.0
    // and 3.5, so the result is 3.
    const u32 resampledFrames = m_recording.position < endPosition
                                    ? static_cast<u32>((endPosition - m_recording.position + step - 1) / step)
                                    : 0;
    std::vector<f32> resampled(usize{resampledFrames} * channels);
    Resample(RESAMPLE_LINEAR, resampled.data(), resampledFrames, samples.data(), AUDIO_FORMAT_FLOAT, channels,
             &m_recording.position, m_recording.step);
    // The last frame of this call is frame 0 of the next, so the position is rebased to it: 5.0 in
    // the example above becomes 1.0.
    m_recording.position -= endPosition;
    for (u32 frame = 0; frame < resampledFrames && output->recordedSound;) {
        // A chunk stops at the end of the sound. With 1000 frames, 25 new ones at frame 990 are
        // written as 10 and, if looping, 15 from frame 0.
        const u32 chunkFrames = std::min(resampledFrames - frame, sound.length - m_recording.soundFrame);
        void * data[2];
        u32 bytes[2];
        if (sound.Lock(m_recording.soundFrame * frameBytes, chunkFrames * frameBytes, &data[0], &data[1],
                       &bytes[0], &bytes[1]))
            return;
        FormatConvert(data[0], sound.format, CONTIGUOUS, resampled.data() + usize{frame} * channels,
                      AUDIO_FORMAT_FLOAT, CONTIGUOUS, chunkFrames * channels);
        sound.Unlock(data[0], data[1], bytes[0], bytes[1]);
        frame += chunkFrames;
        m_recording.soundFrame += chunkFrames;
        if (m_recording.soundFrame < sound.length) continue;
        m_recording.soundFrame = 0;
        if (!m_recording.loops) output->recordedSound = nullptr;  // the sound is full
    }
}

// Called before each block, under DspGraph::lock.
void SystemI::PullRecordedSamples() {
    if (!output || !output->recordedSound) return;
    const u32 ringFrames = output->recordFrames, channels = output->recordedSound->channels;
    u32 position = 0;
    if (!ringFrames || output->RecordGetPosition(&position)) return;
    // Adding the ring length keeps the unsigned difference from going below zero: in a ring of
    // 1000, from 990 to 15 is 25 new frames.
    const u32 newFrames = (position % ringFrames + ringFrames - m_recording.nextRingFrame) % ringFrames;
    if (!newFrames) return;
    RingPieces pieces;
    const u32 frameBytes = channels * sizeof(f32);
    // On failure nextRingFrame has not moved, so the next call asks for these frames again.
    if (output->RecordLock(m_recording.nextRingFrame * frameBytes, newFrames * frameBytes, &pieces)) return;
    std::vector<f32> samples = m_recording.lastFrame;
    const f32 * const first = static_cast<const f32 *>(pieces.data1);
    const f32 * const second = static_cast<const f32 *>(pieces.data2);
    samples.insert(samples.end(), first, first + pieces.length1 / sizeof(f32));
    if (second) samples.insert(samples.end(), second, second + pieces.length2 / sizeof(f32));
    output->RecordUnlock(pieces);
    m_recording.nextRingFrame = position % ringFrames;
    // The zeros that StartRecording put into lastFrame are only a placeholder. If kept, the
    // recording would begin with a ramp up from silence.
    if (!m_recording.hasStarted) {  // there is no previous frame yet
        samples.erase(samples.begin(), samples.begin() + channels);
        m_recording.hasStarted = true;
    }
    m_recording.lastFrame.assign(samples.end() - channels, samples.end());
    WriteRecordedSamples(samples);
}

}  // namespace qmix
