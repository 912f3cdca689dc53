/*
 * Stores the samples of sounds and plays them into the blocks of the mixer. SampleSoftware owns or
 * borrows the memory; callers write to copies from Lock, which Unlock transfers, and
 * OnSentenceChanged joins subsounds into new memory. DSPWaveTable::Read cuts a block into runs
 * that end at the next loop or sound edge, Render resamples them, and LoopOrEnd wraps, turns round
 * or stops. DspGraph::lock guards the play state and the exchange of samples; Read does not take
 * it itself, so it must be held by then.
 */
#include "qmix/mix/samplesoftware.h"
#include "qmix/system.h"
#include <algorithm>
#include <cstring>
#include <numeric>

namespace qmix {

constexpr i64 UNCHANGED_STEP = static_cast<i64>(RESAMPLE_ONE);
// Shifted left by 32 bits, a longer length would no longer fit a signed 64-bit position.
constexpr u32 MAX_FRAMES = 0x7FFFFFFF;  // limit of the positions

AudioResult SampleSoftware::Init(SystemI * newSystem, const WaveFormat & wave, u32 newMode, void * inPlace) {
    const bool isCompressed = newMode & AUDIO_COMPRESSED;
    if (!(isCompressed || FormatBits(wave.format)) || !wave.channels || !wave.frequency)
        return RESULT_BAD_FORMAT;
    if (wave.channels > newSystem->settings.maxInputChannels) return RESULT_TOO_MANY_CHANNELS;
    if (!wave.length || wave.length > MAX_FRAMES) return RESULT_BAD_ARGUMENT;
    system = newSystem;
    format = wave.format;
    channels = wave.channels;
    mode = newMode;
    length = loopLength = wave.length;
    defaults.frequency = static_cast<f32>(wave.frequency);
    speakerMask = wave.speakerMask;
    // The codec must be set by now. m_frameBytes is not set for compressed sounds, and
    // OnSentenceChanged recognises them by its 0.
    if (isCompressed) {
        lengthBytes = wave.lengthBytes;
        m_compressedSubsounds = {{std::make_shared<SampleMemory>(), codec->GetDescription(), length}};
        if (inPlace) return RESULT_NOT_IN_PLACE;
        if (!m_compressedSubsounds[0].file->Create(lengthBytes)) return RESULT_OUT_OF_MEMORY;
        m_data = m_compressedSubsounds[0].file->Get();
        return RESULT_OK;
    }
    m_frameBytes = FormatBits(format) / 8 * channels;
    lengthBytes = length * m_frameBytes;
    // Detects a product beyond 32 bits: 0x40000000 frames of 4 bytes wrap to 0, and 0 / 4 is not
    // the length.
    if (lengthBytes / m_frameBytes != length) return RESULT_OUT_OF_MEMORY;
    if (!inPlace && !m_ownMemory.Create(lengthBytes)) return RESULT_OUT_OF_MEMORY;
    m_data = inPlace ? static_cast<u8 *>(inPlace) : m_ownMemory.Get();
    return RESULT_OK;
}

// The range may run past the end and go on at the start: with 1000 bytes, offset 900 and length
// 300 give parts of 100 and 200 bytes. Without such a wrap, data2 stays null.
AudioResult SampleSoftware::Lock(u32 offset, u32 lockLength, void ** data1, void ** data2, u32 * length1,
                                 u32 * length2) {
    *data1 = *data2 = nullptr;
    *length1 = *length2 = 0;
    if (!system) return RESULT_NOT_INITIALISED;  // the sound has outlived its system
    if (!lockLength || lockLength > lengthBytes || offset >= lengthBytes) return RESULT_BAD_ARGUMENT;
    // The caller gets pointers into this buffer. They survive further locks, because a growing
    // m_locked moves the vectors but not their contents.
    LockedRange & locked = m_locked.emplace_back(LockedRange{offset, std::vector<u8>(lockLength)});
    *length1 = std::min(lockLength, lengthBytes - offset);
    *length2 = lockLength - *length1;
    std::copy_n(m_data + offset, *length1, locked.bytes.data());
    std::copy_n(m_data, *length2, locked.bytes.data() + *length1);
    *data1 = locked.bytes.data();
    if (*length2) *data2 = locked.bytes.data() + *length1;
    return RESULT_OK;
}

AudioResult SampleSoftware::Unlock(void * data1, void *, u32 length1, u32 length2) {
    if (!system) return RESULT_NOT_INITIALISED;
    const auto locked =
        std::ranges::find(m_locked, data1, [](LockedRange & entry) { return entry.bytes.data(); });
    if (locked == m_locked.end()) return RESULT_BAD_ARGUMENT;
    const u32 bytes = static_cast<u32>(locked->bytes.size()),
              firstBytes = std::min(bytes, lengthBytes - locked->offset);
    {
        const CritSectGuard guard(&system->graph.lock);
        // The caller may return less than was locked; more is cut off. The lock keeps the mixer
        // from reading half-written samples.
        std::copy_n(locked->bytes.data(), std::min(length1, firstBytes), m_data + locked->offset);
        std::copy_n(locked->bytes.data() + firstBytes, std::min(length2, bytes - firstBytes), m_data);
    }
    m_locked.erase(locked);
    // A sentence has its own copy of the samples, so the parent must hear of the change.
    return parent ? parent->UpdateSentenceLength() : RESULT_OK;
}

// Channels that play the sentence continue in the same entry, at the same offset.
AudioResult SampleSoftware::OnSentenceChanged(u32 newLength) {
    struct PlayingChannel {
        ChannelSlot * channel;
        u32 entry;
        u32 offset;
    };
    // Positions are taken down before the old entry lengths are cleared. With entries of 100 and
    // 50 frames, offset 120 is entry 1, offset 20; if the first entry shrinks to 80, playback goes
    // on at 100.
    std::vector<PlayingChannel> playingChannels;
    for (ChannelSlot & channel : system->channels) {
        u32 offset = 0, entry = 0;
        if (!channel.voiceCount || channel.voices[0]->sound != this ||
            channel.GetPosition(&offset, AUDIO_UNIT_PCM))
            continue;
        for (; entry < m_entryLengths.size() && offset >= m_entryLengths[entry]; ++entry)
            offset -= m_entryLengths[entry];
        playingChannels.push_back({&channel, entry, offset});
    }
    m_entryLengths.clear();
    // The new samples are put together outside the lock, so that the mixer waits just for the
    // swap.
    SampleMemory samples;
    std::vector<CompressedSubsound> compressed;
    if (!samples.Create(newLength * m_frameBytes)) return RESULT_OUT_OF_MEMORY;
    u8 * dest = samples.Get();
    for (const SentenceEntry & entry : sentence) {
        // A missing subsound leaves a silent gap, as the new memory starts zeroed. Otherwise the
        // entry must not be longer than its subsound.
        const auto * const subsound = static_cast<const SampleSoftware *>(subsounds[entry.subsound]);
        if (subsound && !m_frameBytes)
            compressed.insert(compressed.end(), subsound->m_compressedSubsounds.begin(),
                              subsound->m_compressedSubsounds.end());
        else if (subsound)
            std::copy_n(subsound->m_data, entry.length * m_frameBytes, dest);
        dest += entry.length * m_frameBytes;
        m_entryLengths.push_back(entry.length);
    }
    {
        const CritSectGuard guard(&system->graph.lock);
        length = loopLength = newLength;
        loopStart = 0;
        // The old memory is now in the local variable and is freed after the lock is released.
        std::swap(m_ownMemory, samples);
        m_compressedSubsounds.swap(compressed);
        m_data = m_ownMemory.Get();
        lengthBytes = m_ownMemory.bytes;
        for (const PlayingChannel & playing : playingChannels) {
            const u32 start = std::accumulate(
                m_entryLengths.begin(),
                m_entryLengths.begin() + std::min<iptr>(playing.entry, std::ssize(m_entryLengths)), 0u);
            playing.channel->voices[0]->SetLoopPoints(0, length);
            playing.channel->SetPosition(std::min(start + playing.offset, length), AUDIO_UNIT_PCM);
        }
    }
    return RESULT_OK;
}

// A position behind the loop does not count as looping: the sound first plays to its end, where
// LoopOrEnd takes it into the loop.
bool DSPWaveTable::IsLooping() const {
    return play.mode & (AUDIO_LOOP_NORMAL | AUDIO_LOOP_PING_PONG) && play.loopCount && play.loopLength &&
           play.position >> FRACTION_BITS < i64{play.loopStart} + play.loopLength;
}

void DSPWaveTable::OnSetPosition(u32 position) {
    // The cap on available turns a remaining length into 0, but keeps -1 for unlimited.
    play.position = play.sample ? i64{std::min(position, play.sample->length)} << FRACTION_BITS : 0;
    play.available = std::min<i64>(play.available, 0);
}

// Renders one frame near an edge: copies its neighbours first, beyond a loop's edge those from its other side.
void DSPWaveTable::RenderFrameAtEdge(f32 * dest) {
    constexpr u32 NEIGHBOURS = RESAMPLE_FRAMES_BEFORE + 1 + RESAMPLE_FRAMES_AFTER;
    const SampleSoftware & sample = *play.sample;
    const u32 frameBytes = sample.GetFrameBytes();
    const i64 loopEnd = i64{play.loopStart} + play.loopLength;
    const bool isLooping = IsLooping();
    u8 window[(NEIGHBOURS + 1) * MAX_BLOCK_CHANNELS * sizeof(f32)] = {};  // the SIMD code reads one more
    for (u32 i = 0; i < NEIGHBOURS; ++i) {
        // With a loop from 100 to 150, frame 151 is read from 101, or from 148 in ping-pong mode,
        // where the last frame sounds twice. Frames outside the sound stay zero.
        i64 frame = (play.position >> FRACTION_BITS) - RESAMPLE_FRAMES_BEFORE + i;
        if (isLooping && frame >= loopEnd)
            frame = play.mode & AUDIO_LOOP_NORMAL ? play.loopStart + (frame - loopEnd) % play.loopLength
                                                  : std::max<i64>(2 * loopEnd - 1 - frame, play.loopStart);
        if (frame >= 0 && frame < sample.length)
            std::memcpy(window + i * frameBytes, sample.GetData() + frame * frameBytes, frameBytes);
    }
    // The same fraction, but counted from the start of the window, where the current frame has
    // index 2.
    u64 position = (u64{RESAMPLE_FRAMES_BEFORE} << FRACTION_BITS) | static_cast<u32>(play.position);
    Resample(play.step == UNCHANGED_STEP ? RESAMPLE_NONE : m_system->settings.resample, dest, 1, window,
             sample.format, sample.channels, &position);
}

// The frames must not cross the end of the sound or loop.
void DSPWaveTable::Render(f32 * dest, u32 frames) {
    const SampleSoftware & sample = *play.sample;
    const ResampleMethod method = play.step == UNCHANGED_STEP ? RESAMPLE_NONE : m_system->settings.resample;
    const i64 step = play.backwards ? -play.step : play.step;
    const i64 end = IsLooping() ? i64{play.loopStart} + play.loopLength : sample.length;
    // With end 100, the last whole frame in range is 96, whose third neighbour is 99. Below six
    // frames the range is empty, and RenderFrameAtEdge does the work.
    const i64 firstPosition = i64{RESAMPLE_FRAMES_BEFORE} << FRACTION_BITS,
              lastPosition = ((end - RESAMPLE_FRAMES_AFTER) << FRACTION_BITS) - 1;
    while (frames) {
        u32 count = 1;
        // These frames have all neighbours that the interpolation needs.
        if (play.position >= firstPosition && play.position <= lastPosition) {
            const i64 distance =
                play.backwards ? play.position - firstPosition : lastPosition - play.position;
            // The + 1 counts the current position: a distance of 10 and a step of 4 allow three
            // frames, at 0, 4 and 8.
            count = play.step ? static_cast<u32>(std::min<i64>(distance / play.step + 1, frames)) : frames;
            u64 position = static_cast<u64>(play.position);
            Resample(method, dest, count, sample.GetData(), sample.format, sample.channels, &position, step);
            play.position = static_cast<i64>(position);
        } else {
            RenderFrameAtEdge(dest);
            play.position += step;
        }
        dest += count * sample.channels;
        frames -= count;
    }
}

void DSPWaveTable::LoopOrEnd() {
    const i64 start = i64{play.loopStart} << FRACTION_BITS, length = i64{play.loopLength} << FRACTION_BITS,
              end = start + length;
    // Unlike IsLooping, this ignores the position, which has already passed the edge.
    const bool isLooping =
        play.mode & (AUDIO_LOOP_NORMAL | AUDIO_LOOP_PING_PONG) && play.loopCount && play.loopLength;
    if (!isLooping) {
        play.position = play.backwards ? 0 : i64{play.sample->length} << FRACTION_BITS;
        SetIdle(true);
        return;
    }
    // A negative count is not changed and so loops forever.
    if (play.loopCount > 0) --play.loopCount;
    if (play.mode & AUDIO_LOOP_NORMAL) {
        // Keeps the overshoot, so that the pitch stays even: in a loop from 100 to 150, 151.5
        // becomes 101.5, and backwards 99.5 becomes 149.5.
        const i64 offset = (play.position - start) % length;
        play.position = start + (offset < 0 ? offset + length : offset);
        return;
    }
    // Mirrors the position at the edge: 151.5 becomes just under 148.5. The clamp is for steps
    // longer than the loop.
    play.position =
        std::clamp(play.backwards ? 2 * start - play.position : 2 * end - 1 - play.position, start, end - 1);
    play.backwards = !play.backwards;
}

AudioResult DSPWaveTable::Read(DSPBlock * block, u32, AudioSpeakerMode) {
    if (!play.sample) {
        block->samples = nullptr;
        return RESULT_OK;
    }
    const u32 channels = play.sample->channels;
    const u64 clock = m_system->graph.GetClock();
    u32 frame = play.GetFirstFrame(clock, block->frames), end = play.GetEndFrame(clock, block->frames);
    // The end lies in this block, which must still be rendered up to there; isLastBlock lets the
    // loop below run although the unit is idle.
    if (end < block->frames) SetIdle(true);
    end = std::max(frame, end);
    block->channels = channels;
    // Frames that are not available yet become silence, without ending the sound: 100 available
    // frames at step 2 last for 50.
    if (play.available >= 0 && play.step) {
        end = frame + static_cast<u32>(std::min<i64>(play.available / play.step, end - frame));
        play.available -= play.step * (end - frame);
    }
    std::fill_n(block->samples, frame * channels, 0.0f);
    const bool isLastBlock = IsIdle();
    while (frame < end && (isLastBlock || !IsIdle())) {
        const bool isLooping = IsLooping();
        const i64 upper = (isLooping ? i64{play.loopStart} + play.loopLength : play.sample->length)
                          << FRACTION_BITS;
        const i64 lower = isLooping && play.position >> FRACTION_BITS >= play.loopStart
                              ? i64{play.loopStart} << FRACTION_BITS
                              : 0;
        // The lower edge itself still plays, the upper one does not, hence the + 1.
        const i64 distance = play.backwards ? play.position - lower + 1 : upper - play.position;
        if (distance <= 0) {
            LoopOrEnd();
            if (isLastBlock) break;
            continue;
        }
        // Rounded up: from a distance of 10, a step of 4 takes three frames to pass the edge. With
        // step 0 the edge is not reached, and the block is the limit.
        const i64 framesToBoundary = play.step ? (distance + play.step - 1) / play.step : end;
        const u32 frames = static_cast<u32>(std::min<i64>(framesToBoundary, end - frame));
        Render(block->samples + frame * channels, frames);
        frame += frames;
        if (frames == framesToBoundary && play.step) LoopOrEnd();
    }
    std::fill_n(block->samples + frame * channels, (block->frames - frame) * channels, 0.0f);
    return RESULT_OK;
}

}  // namespace qmix
