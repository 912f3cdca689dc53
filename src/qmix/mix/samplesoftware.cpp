#include "qmix/mix/samplesoftware.h"
#include "qmix/system.h"
#include <algorithm>
#include <cstring>
#include <numeric>

namespace qmix {

constexpr i64 ONE = static_cast<i64>(RESAMPLE_ONE);
constexpr u32 MAX_FRAMES = 0x7FFFFFFF;  // that a position can count

AudioResult SampleSoftware::Init(SystemI * newSystem, const WaveFormat & wave, u32 newMode, void * inPlace) {
    const bool isPacked = newMode & AUDIO_COMPRESSED;
    if (!(isPacked || FormatBits(wave.format)) || !wave.channels || !wave.frequency) return RESULT_BAD_FORMAT;
    if (wave.channels > newSystem->settings.maxInputChannels) return RESULT_TOO_MANY_CHANNELS;
    if (!wave.length || wave.length > MAX_FRAMES) return RESULT_BAD_ARGUMENT;
    system = newSystem;
    format = wave.format;
    channels = wave.channels;
    mode = newMode;
    length = loopLength = wave.length;
    defaults.frequency = static_cast<f32>(wave.frequency);
    speakerMask = wave.speakerMask;
    if (isPacked) {
        lengthBytes = wave.lengthBytes;
        m_packed = {{std::make_shared<SampleMemory>(), codec->GetDescription(), length}};
        if (inPlace) return RESULT_NOT_IN_PLACE;
        if (!m_packed[0].file->Create(lengthBytes)) return RESULT_OUT_OF_MEMORY;
        m_data = m_packed[0].file->Get();
        return RESULT_OK;
    }
    m_frameBytes = FormatBits(format) / 8 * channels;
    lengthBytes = length * m_frameBytes;
    if (lengthBytes / m_frameBytes != length) return RESULT_OUT_OF_MEMORY;
    if (!inPlace && !m_own.Create(lengthBytes)) return RESULT_OUT_OF_MEMORY;
    m_data = inPlace ? static_cast<u8 *>(inPlace) : m_own.Get();
    return RESULT_OK;
}

AudioResult SampleSoftware::Lock(u32 offset, u32 lockLength, void ** data1, void ** data2, u32 * length1,
                                 u32 * length2) {
    *data1 = *data2 = nullptr;
    *length1 = *length2 = 0;
    if (!system) return RESULT_NOT_INITIALISED;  // it has outlived it
    if (!lockLength || lockLength > lengthBytes || offset >= lengthBytes) return RESULT_BAD_ARGUMENT;
    Locked & part = m_locked.emplace_back(Locked{offset, std::vector<u8>(lockLength)});
    *length1 = std::min(lockLength, lengthBytes - offset);
    *length2 = lockLength - *length1;
    std::copy_n(m_data + offset, *length1, part.bytes.data());
    std::copy_n(m_data, *length2, part.bytes.data() + *length1);
    *data1 = part.bytes.data();
    if (*length2) *data2 = part.bytes.data() + *length1;
    return RESULT_OK;
}

AudioResult SampleSoftware::Unlock(void * data1, void *, u32 length1, u32 length2) {
    if (!system) return RESULT_NOT_INITIALISED;
    const auto part = std::ranges::find(m_locked, data1, [](Locked & locked) { return locked.bytes.data(); });
    if (part == m_locked.end()) return RESULT_BAD_ARGUMENT;
    const u32 bytes = static_cast<u32>(part->bytes.size()),
              first = std::min(bytes, lengthBytes - part->offset);
    {
        const CritSectGuard guard(&system->graph.lock);
        std::copy_n(part->bytes.data(), std::min(length1, first), m_data + part->offset);
        std::copy_n(part->bytes.data() + first, std::min(length2, bytes - first), m_data);
    }
    m_locked.erase(part);
    return parent ? parent->Refresh() : RESULT_OK;
}

// The mixer may be playing it: whoever does goes on in the same part.
AudioResult SampleSoftware::OnSentenceChanged(u32 newLength) {
    struct Listener {
        ChannelSlot * channel;
        u32 entry;
        u32 offset;
    };
    std::vector<Listener> listeners;
    for (ChannelSlot & channel : system->channels) {
        u32 at = 0, entry = 0;
        if (!channel.voiceCount || channel.voices[0]->sound != this ||
            channel.GetPosition(&at, AUDIO_UNIT_PCM))
            continue;
        for (; entry < m_heard.size() && at >= m_heard[entry]; ++entry) at -= m_heard[entry];
        listeners.push_back({&channel, entry, at});
    }
    m_heard.clear();
    SampleMemory together;
    std::vector<PackedPart> packed;
    if (!together.Create(newLength * m_frameBytes)) return RESULT_OUT_OF_MEMORY;
    u8 * to = together.Get();
    for (const SentenceEntry & entry : sentence) {
        const auto * const part = static_cast<const SampleSoftware *>(subsounds[entry.subsound]);
        if (part && !m_frameBytes)
            packed.insert(packed.end(), part->m_packed.begin(), part->m_packed.end());
        else if (part)
            std::copy_n(part->m_data, entry.length * m_frameBytes, to);
        to += entry.length * m_frameBytes;
        m_heard.push_back(entry.length);
    }
    {
        const CritSectGuard guard(&system->graph.lock);
        length = loopLength = newLength;
        loopStart = 0;
        std::swap(m_own, together);
        m_packed.swap(packed);
        m_data = m_own.Get();
        lengthBytes = m_own.bytes;
        for (const Listener & listener : listeners) {
            const u32 start = std::accumulate(
                m_heard.begin(), m_heard.begin() + std::min<iptr>(listener.entry, std::ssize(m_heard)), 0u);
            listener.channel->voices[0]->SetLoopPoints(0, length);
            listener.channel->SetPosition(std::min(start + listener.offset, length), AUDIO_UNIT_PCM);
        }
    }
    return RESULT_OK;
}

bool DSPWaveTable::IsLooping() const {
    return play.mode & (AUDIO_LOOP_NORMAL | AUDIO_LOOP_PING_PONG) && play.loopCount && play.loopLength &&
           play.position >> 32 < i64{play.loopStart} + play.loopLength;
}

void DSPWaveTable::OnSetPosition(u32 position) {
    play.position = play.sample ? i64{std::min(position, play.sample->length)} << 32 : 0;
    play.ready = std::min<i64>(play.ready, 0);
}

// One frame beside an end: its neighbours are looked up, those of a loop on its other side.
void DSPWaveTable::RenderEdge(f32 * to) {
    constexpr u32 NEIGHBOURS = RESAMPLE_BEFORE + 1 + RESAMPLE_AFTER;
    const SampleSoftware & sample = *play.sample;
    const u32 frameBytes = sample.GetFrameBytes();
    const i64 loopEnd = i64{play.loopStart} + play.loopLength;
    const bool loops = IsLooping();
    u8 window[(NEIGHBOURS + 1) * MAX_CHANNELS * sizeof(f32)] = {};  // the vector form reads on
    for (u32 i = 0; i < NEIGHBOURS; ++i) {
        i64 frame = (play.position >> 32) - RESAMPLE_BEFORE + i;
        if (loops && frame >= loopEnd)
            frame = play.mode & AUDIO_LOOP_NORMAL ? play.loopStart + (frame - loopEnd) % play.loopLength
                                                  : std::max<i64>(2 * loopEnd - 1 - frame, play.loopStart);
        if (frame >= 0 && frame < sample.length)
            std::memcpy(window + i * frameBytes, sample.GetData() + frame * frameBytes, frameBytes);
    }
    u64 position = (u64{RESAMPLE_BEFORE} << 32) | static_cast<u32>(play.position);
    Resample(play.step == ONE ? RESAMPLE_NONE : m_system->settings.resample, to, 1, window, sample.format,
             sample.channels, &position, 0);
}

// All frames lie before the next boundary.
void DSPWaveTable::Render(f32 * to, u32 frames) {
    const SampleSoftware & sample = *play.sample;
    const ResampleMethod method = play.step == ONE ? RESAMPLE_NONE : m_system->settings.resample;
    const i64 step = play.backwards ? -play.step : play.step;
    const i64 end = IsLooping() ? i64{play.loopStart} + play.loopLength : sample.length;
    const i64 first = i64{RESAMPLE_BEFORE} << 32, last = ((end - RESAMPLE_AFTER) << 32) - 1;
    while (frames) {
        u32 count = 1;
        if (play.position >= first && play.position <= last) {  // so many stay away from the ends
            const i64 distance = play.backwards ? play.position - first : last - play.position;
            count = play.step ? static_cast<u32>(std::min<i64>(distance / play.step + 1, frames)) : frames;
            u64 position = static_cast<u64>(play.position);
            Resample(method, to, count, sample.GetData(), sample.format, sample.channels, &position, step);
            play.position = static_cast<i64>(position);
        } else {
            RenderEdge(to);
            play.position += step;
        }
        to += count * sample.channels;
        frames -= count;
    }
}

void DSPWaveTable::PassBoundary() {
    const i64 start = i64{play.loopStart} << 32, length = i64{play.loopLength} << 32, end = start + length;
    const bool loops =
        play.mode & (AUDIO_LOOP_NORMAL | AUDIO_LOOP_PING_PONG) && play.loopCount && play.loopLength;
    if (!loops) {
        play.position = play.backwards ? 0 : i64{play.sample->length} << 32;
        SetIdle(true);
        return;
    }
    if (play.loopCount > 0) --play.loopCount;
    if (play.mode & AUDIO_LOOP_NORMAL) {
        const i64 over = (play.position - start) % length;
        play.position = start + (over < 0 ? over + length : over);
        return;
    }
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
    u32 done = play.GetStart(clock, block->frames), wanted = play.GetEnd(clock, block->frames);
    if (wanted < block->frames) SetIdle(true);
    wanted = std::max(done, wanted);
    block->channels = channels;
    if (play.ready >= 0 && play.step) {
        wanted = done + static_cast<u32>(std::min<i64>(play.ready / play.step, wanted - done));
        play.ready -= play.step * (wanted - done);
    }
    std::fill_n(block->samples, done * channels, 0.0f);
    const bool ends = IsIdle();
    while (done < wanted && (ends || !IsIdle())) {
        const bool loops = IsLooping();
        const i64 upper = (loops ? i64{play.loopStart} + play.loopLength : play.sample->length) << 32;
        const i64 lower = loops && play.position >> 32 >= play.loopStart ? i64{play.loopStart} << 32 : 0;
        const i64 distance = play.backwards ? play.position - lower + 1 : upper - play.position;
        if (distance <= 0) {
            PassBoundary();
            if (ends) break;
            continue;
        }
        const i64 until = play.step ? (distance + play.step - 1) / play.step : wanted;
        const u32 frames = static_cast<u32>(std::min<i64>(until, wanted - done));
        Render(block->samples + done * channels, frames);
        done += frames;
        if (frames == until && play.step) PassBoundary();
    }
    std::fill_n(block->samples + done * channels, (block->frames - done) * channels, 0.0f);
    return RESULT_OK;
}

}  // namespace qmix
