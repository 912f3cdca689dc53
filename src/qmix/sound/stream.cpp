#include "qmix/sound/stream.h"
#include "qmix/system.h"
#include <algorithm>
#include <cstring>

namespace qmix {

// --- the sound: what comes next ---------------------------------------------------------------------------

StreamSound::StreamSound() : voice(std::make_unique<StreamVoice>(this)) {}

StreamSound::~StreamSound() {}

// The ring holds what a decoder needs time for, in whole blocks.
AudioResult StreamSound::Init(SystemI * newSystem, u32 newMode, const AudioExtraInfo * info) {
    constexpr u32 LEAST = 256, MOST = 1 << 20;
    system = newSystem;
    m_part = this;  // its codec is at the start
    const u32 frequency = static_cast<u32>(defaults.frequency);
    const u32 given = info ? info->decodeSamples : 0;
    const u32 ahead = std::clamp(given ? given : system->settings.decodeMs * frequency / 1000, LEAST, MOST);
    const u32 least = std::max(codec->GetWaveFormat().blockSamples, 1u);
    blockSamples = least < LEAST ? (least + LEAST - 1) / least * least : least;
    WaveFormat wave;
    wave.format = format;
    wave.channels = channels;
    wave.frequency = frequency;
    wave.speakerMask = speakerMask;
    wave.length = (std::max(ahead / blockSamples, 2u) + 1) * blockSamples;
    constexpr u32 OWN = AUDIO_LOOP_OFF | AUDIO_LOOP_PING_PONG | AUDIO_MEMORY_IN_PLACE;
    ring.reset(system->NewSample(newMode));
    if (!ring) return RESULT_NO_SOFTWARE_MIXER;
    ring->channelOrder = channelOrder;
    return ring->Init(system, wave, (newMode & ~OWN) | AUDIO_LOOP_NORMAL, nullptr);
}

bool StreamSound::IsLooping(i32 loops) const { return mode & AUDIO_LOOP_NORMAL && loops && loopLength; }

u32 StreamSound::GetEnd(i32 loops) const { return IsLooping(loops) ? loopStart + loopLength : length; }

AudioResult StreamSound::SetMode(u32 newMode) {
    const CritSectGuard guard(&system->streamUpdateLock);
    const AudioResult result = SoundI::SetMode(newMode);
    return result ? result : voice->Renew();
}

AudioResult StreamSound::SetLoopCount(i32 count) {
    if (openState != SOUND_READY) return RESULT_STILL_OPENING;
    const CritSectGuard guard(&system->streamUpdateLock);
    loopCount = m_loopsLeft = count;
    return voice->Renew();
}

AudioResult StreamSound::SetLoopPoints(u32 start, AudioUnit startUnit, u32 end, AudioUnit endUnit) {
    const CritSectGuard guard(&system->streamUpdateLock);
    const AudioResult result = SoundI::SetLoopPoints(start, startUnit, end, endUnit);
    return result ? result : voice->Renew();
}

AudioResult StreamSound::OnSentenceChanged(u32 newLength) {
    const CritSectGuard guard(&system->streamUpdateLock);
    length = loopLength = newLength;
    loopStart = 0;
    m_part = nullptr;
    return voice->Renew();
}

AudioResult StreamSound::Seek(u32 position) {
    if (length != FILE_LENGTH_UNKNOWN && position > length) return RESULT_BAD_ARGUMENT;
    const File * const file = codec ? codec->file.get() : nullptr;
    if (file && !file->IsSeekable() && (position || m_next)) return RESULT_FILE_NO_SEEK;
    if (position != m_next) m_part = nullptr;
    m_next = position;
    m_ended = false;
    m_loopsLeft = loopCount;
    if (seek) seek(this, static_cast<i32>(subsoundIndex), position, AUDIO_UNIT_PCM);
    return RESULT_OK;
}

AudioResult StreamSound::Decode(void * buffer, u32 samples, u32 * decoded, u32 * position) {
    *decoded = 0;
    while (!m_ended && samples) {
        const u32 end = GetEnd(m_loopsLeft);
        u32 offset = 0, left = 0;
        SoundI * part = m_next < end ? FindPart(m_next, &offset, &left) : nullptr;
        if (!part || !left) {
            if (!IsLooping(m_loopsLeft) || (m_next == loopStart && !part)) {
                m_ended = true;
                return RESULT_OK;
            }
            if (m_loopsLeft > 0) --m_loopsLeft;
            m_next = loopStart;
            m_part = nullptr;
            continue;
        }
        if (!part->codec) return RESULT_NO_PLUGIN;
        const CritSectGuard guard(&part->codecLock);
        if (m_part != part) {
            const AudioResult result = part->codec->SetPosition(offset);
            m_ended = result == RESULT_FILE_NO_SEEK;  // a server's file is heard once
            if (result) return m_ended ? RESULT_OK : result;
        }
        m_part = part;
        const u32 wanted = std::min({samples, left, end - m_next}), frame = FormatBits(format) / 8 * channels;
        u32 got = 0;
        const AudioResult result = part->codec->Read(buffer, wanted * frame, &got);
        if (result && result != RESULT_FILE_END) return result;
        *position = m_next;
        *decoded = got / frame;
        if (read && *decoded) read(this, buffer, got);
        if (!*decoded && part != this) {  // a part that is shorter than it said
            *decoded = wanted;
            std::memset(buffer, 0, usize{wanted} * frame);
        }
        m_next += *decoded;
        if (*decoded) return RESULT_OK;
        length = m_next;  // so long it really is
        if (u64{loopStart} + loopLength > length) loopLength = length - std::min(loopStart, length);
    }
    return RESULT_OK;
}

// --- its voice --------------------------------------------------------------------------------------------

template <class Call>
AudioResult StreamVoice::ForEachVoice(const Call & call) {
    AudioResult result = RESULT_OK;
    for (u32 i = 0; i < m_voiceCount; ++i) result = call(m_voices[i]);
    return result;
}

void StreamVoice::Take(Voice * const * voices, u32 count) {
    const CritSectGuard guard(&m_stream->system->streamUpdateLock);
    m_voiceCount = std::min<u32>(count, static_cast<u32>(std::size(m_voices)));
    std::copy_n(voices, m_voiceCount, m_voices);
    system = m_stream->system;
}

// The ring is empty, and begins with what lies at a position.
void StreamVoice::Restart(u32 from) {
    m_jumps.assign(1, {0, from, false});
    m_decoded = m_played = 0;
    m_ringPosition = 0;
    m_finished = false;
    m_fresh = true;
    position = from;
}

AudioResult StreamVoice::DecodeBlock() {
    SampleSound & ring = *m_stream->ring;
    const u32 frame = FormatBits(ring.format) / 8 * ring.channels, samples = m_stream->blockSamples;
    m_block.resize(usize{samples} * frame);
    for (u32 done = 0; done < samples;) {
        u32 got = 0, from = 0;
        const AudioResult result =
            m_stream->Decode(m_block.data() + done * frame, samples - done, &got, &from);
        if (result) return result;
        const Jump & last = m_jumps.back();
        const u64 at = m_decoded + done;
        if (!got) {  // silence from here on
            if (!last.end) m_jumps.push_back({at, m_stream->length, true});
            std::memset(m_block.data() + done * frame, 0, usize{samples - done} * frame);
            break;
        }
        if (last.end || last.position + (at - last.at) != from) m_jumps.push_back({at, from, false});
        done += got;
    }
    void * data[2];
    u32 bytes[2];
    const u32 at = static_cast<u32>(m_decoded % ring.length) * frame;
    const CritSectGuard guard(&system->graph.lock);  // the mixer reads elsewhere in it
    const AudioResult result =
        ring.Lock(at, static_cast<u32>(m_block.size()), &data[0], &data[1], &bytes[0], &bytes[1]);
    if (result) return result;
    std::memcpy(data[0], m_block.data(), bytes[0]);
    if (data[1]) std::memcpy(data[1], m_block.data() + bytes[0], bytes[1]);
    m_decoded += samples;
    return ring.Unlock(data[0], data[1], bytes[0], bytes[1]);
}

AudioResult StreamVoice::Fill() {
    if (m_finished) return RESULT_OK;
    Advance();
    const SampleSound & ring = *m_stream->ring;
    const u32 samples = m_stream->blockSamples, frame = FormatBits(ring.format) / 8 * ring.channels;
    while (!m_finished && m_decoded - m_played + samples + RESAMPLE_BEFORE <= ring.length) {
        // A server that is late keeps nobody waiting: what is missing is heard as a pause.
        File * const file = m_stream->codec ? m_stream->codec->file.get() : nullptr;
        const bool waits =
            !file || loading || (m_fresh && file->IsSeekable()) || system->output->GetDescription()->stepped;
        if (!waits && file->WouldBlock(samples * frame)) break;
        if (const AudioResult result = DecodeBlock()) {
            ForEachVoice([](Voice * voice) { return voice->SetPaused(true); });
            m_stream->openResult = result;
            m_stream->openState = SOUND_FAILED;
            m_finished = true;
            return result;
        }
        ForEachVoice([&](Voice * voice) { return voice->Feed(samples); });
    }
    return RESULT_OK;
}

// How far the ring has been heard, and where in the stream that is.
void StreamVoice::Advance() {
    u32 at = m_ringPosition;
    if (!m_voiceCount || m_voices[0]->GetPosition(&at, AUDIO_UNIT_PCM)) return;
    const u32 length = m_stream->ring->length;
    m_played += (at % length + length - m_ringPosition) % length;
    m_ringPosition = at % length;
    if (m_played) m_fresh = false;
    while (m_jumps.size() > 1 && m_jumps[1].at <= m_played) m_jumps.pop_front();
    const Jump & jump = m_jumps.front();
    position = jump.end ? jump.position : jump.position + static_cast<u32>(m_played - jump.at);
    m_finished = jump.end;  // the voices have silence: effects behind them may go on
}

AudioResult StreamVoice::Prime(u32 from) {
    system = m_stream->system;
    const AudioResult result = m_stream->Seek(from);
    if (result && result != RESULT_FILE_NO_SEEK) return result;
    Restart(result ? m_stream->GetNext() : from);  // a broadcast goes on where it is
    return Fill();
}

AudioResult StreamVoice::Renew() {
    if (!m_stream->ring || m_finished) return RESULT_OK;
    Advance();
    if (!m_fresh && !m_jumps.back().end) return RESULT_OK;  // it is decoded soon enough
    const AudioResult result = MoveTo(position);
    return result == RESULT_FILE_NO_SEEK ? RESULT_OK : result;  // applies to what a broadcast sends next
}

AudioResult StreamVoice::AllocSound(SoundI * newSound) {
    const CritSectGuard guard(&system->streamUpdateLock);
    SampleSound & ring = *m_stream->ring;
    sound = newSound;
    if (m_finished || !m_fresh)
        if (const AudioResult result = Prime(0)) return result;
    const AudioResult result = ForEachVoice([&](Voice * voice) {
        const u32 part = static_cast<u32>(std::find(m_voices, m_voices + m_voiceCount, voice) - m_voices);
        SoundI * heard = voice->IsEmulated() ? &ring : ring.GetChannelSample(part);
        voice->channel = channel;
        voice->soundChannel = part;
        voice->mode = heard->mode;
        voice->loopStart = 0;
        voice->loopLength = voice->length = ring.length;
        voice->loopCount = AUDIO_LOOP_FOREVER;
        voice->dsp = nullptr;
        const AudioResult allocated = voice->AllocSound(heard);
        if (!allocated) voice->Feed(static_cast<u32>(m_decoded));
        return allocated;
    });
    minFrequency = std::max(m_voices[0]->minFrequency, 100.0f);  // a stream knows no way back
    maxFrequency = m_voices[0]->maxFrequency;
    if (result) return result;
    system->streamVoices.push_back(this);
    return Fill();
}

AudioResult StreamVoice::Start() {
    return ForEachVoice([](Voice * voice) {
        voice->flags = (voice->flags & ~(VOICE_ALLOCATED | VOICE_IDLE | VOICE_NOT_STARTED)) | VOICE_STARTED;
        return voice->Start();
    });
}

AudioResult StreamVoice::Stop(bool free) {
    if (!system) return RESULT_OK;
    const CritSectGuard guard(&system->streamUpdateLock);
    std::erase(system->streamVoices, this);
    ForEachVoice([&](Voice * voice) {
        voice->Stop(free);
        voice->sound = nullptr;
        voice->channel = nullptr;
        return RESULT_OK;
    });
    m_voiceCount = 0;
    m_finished = true;
    return Voice::Stop(free);
}

AudioResult StreamVoice::IsPlaying(bool * playing) {
    const CritSectGuard guard(&system->streamUpdateLock);
    *playing = !m_finished;
    return RESULT_OK;
}

AudioResult StreamVoice::SetPosition(u32 newPosition, AudioUnit unit) {
    if (!sound) return RESULT_BAD_HANDLE;
    u32 target = 0;
    const CritSectGuard guard(&system->streamUpdateLock);
    if (unit == AUDIO_UNIT_SENTENCE_ENTRY) {
        if (newPosition >= sound->sentence.size()) return RESULT_BAD_ARGUMENT;
        for (u32 i = 0; i < newPosition; ++i) target += sound->sentence[i].length;
    } else if (const AudioResult result = UnitToSamples(newPosition, unit, sound->defaults.frequency,
                                                        sound->channels, sound->format, &target))
        return result;
    if (target && target >= m_stream->GetEnd(m_stream->loopCount)) return RESULT_BAD_ARGUMENT;
    Advance();
    if (m_fresh && target == m_jumps.front().position) return RESULT_OK;
    return MoveTo(target);
}

AudioResult StreamVoice::MoveTo(u32 target) {
    AudioResult result = m_stream->Seek(target);
    if (result) return result;
    ForEachVoice([](Voice * voice) {
        voice->SetPaused(true);
        return voice->SetPosition(0, AUDIO_UNIT_PCM);
    });
    Restart(target);
    result = Fill();
    const bool paused = flags & VOICE_PAUSED;
    ForEachVoice([&](Voice * voice) { return voice->SetPaused(paused); });
    return result;
}

AudioResult StreamVoice::GetPosition(u32 * out, AudioUnit unit) {
    const CritSectGuard guard(&system->streamUpdateLock);
    if (!sound) return RESULT_BAD_HANDLE;
    if (!m_finished) Advance();
    return Voice::GetPosition(out, unit);
}

AudioResult StreamVoice::SetLoopPoints(u32 start, u32 newLength) {
    const AudioResult result = Voice::SetLoopPoints(start, newLength);
    return result ? result
                  : m_stream->SetLoopPoints(start, AUDIO_UNIT_PCM, start + newLength - 1, AUDIO_UNIT_PCM);
}

AudioResult StreamVoice::SetLoopCount(i32 count) {
    loopCount = count;
    return m_stream->SetLoopCount(count);
}

AudioResult StreamVoice::SetMode(u32 wanted) {
    constexpr u32 LOOPS = AUDIO_LOOP_OFF | AUDIO_LOOP_NORMAL | AUDIO_LOOP_PING_PONG;  // the ring has its own
    Voice::SetMode(wanted);
    m_stream->SetMode(wanted);
    return ForEachVoice([&](Voice * voice) { return voice->SetMode(wanted & ~LOOPS); });
}

AudioResult StreamVoice::SetPaused(bool paused) {
    Voice::SetPaused(paused);
    return ForEachVoice([&](Voice * voice) { return voice->SetPaused(paused); });
}

AudioResult StreamVoice::SetPan(f32 pan) {
    if (m_voiceCount <= 1) return ForEachVoice([&](Voice * voice) { return voice->SetPan(pan); });
    return ForEachVoice([](Voice * voice) { return voice->SetPan(voice->soundChannel & 1 ? 1 : -1); });
}

// clang-format off
AudioResult StreamVoice::Update3D() { return ForEachVoice([](Voice * voice) { return voice->Update3D(); }); }
AudioResult StreamVoice::SetVolume(f32 volume) { return ForEachVoice([&](Voice * voice) { return voice->SetVolume(volume); }); }
AudioResult StreamVoice::SetFrequency(f32 hertz) { return ForEachVoice([&](Voice * voice) { return voice->SetFrequency(std::max(hertz, minFrequency)); }); }
AudioResult StreamVoice::SetDelay(u64 startClock, u64 endClock) { return ForEachVoice([&](Voice * voice) { return voice->SetDelay(startClock, endClock); }); }
AudioResult StreamVoice::SetSpeakerMix(const SpeakerLevels & levels) { return ForEachVoice([&](Voice * voice) { return voice->SetSpeakerMix(levels); }); }
AudioResult StreamVoice::SetSpeakerLevels(u32 speaker, const f32 * levels, u32 count) { return ForEachVoice([&](Voice * voice) { return voice->SetSpeakerLevels(speaker, levels, count); }); }
AudioResult StreamVoice::SetChannelGroup(ChannelGroupI * from, ChannelGroupI * to) { return ForEachVoice([&](Voice * voice) { return voice->SetChannelGroup(from, to); }); }
AudioResult StreamVoice::Apply3DAttributes() { return ForEachVoice([](Voice * voice) { return voice->Apply3DAttributes(); }); }
AudioResult StreamVoice::Apply3DMinMaxDistance() { return ForEachVoice([](Voice * voice) { return voice->Apply3DMinMaxDistance(); }); }
AudioResult StreamVoice::SetOcclusion(f32 direct, f32 reverb) { return ForEachVoice([&](Voice * voice) { return voice->SetOcclusion(direct, reverb); }); }
AudioResult StreamVoice::SetReverbProperties(const ReverbChannelProperties & properties) { return ForEachVoice([&](Voice * voice) { return voice->SetReverbProperties(properties); }); }
AudioResult StreamVoice::GetReverbProperties(ReverbChannelProperties * properties) { return m_voiceCount ? m_voices[0]->GetReverbProperties(properties) : RESULT_BAD_HANDLE; }
AudioResult StreamVoice::GetSpectrum(f32 * values, u32 count, u32 part, u32 window) { return m_voiceCount ? m_voices[0]->GetSpectrum(values, count, part, window) : RESULT_BAD_HANDLE; }
AudioResult StreamVoice::GetWaveData(f32 * values, u32 count, u32 part) { return m_voiceCount ? m_voices[0]->GetWaveData(values, count, part) : RESULT_BAD_HANDLE; }
// clang-format on

void SystemI::UpdateStreams() {
    const CritSectGuard guard(&streamUpdateLock);
    streamTimer.Start();
    for (usize i = 0; i < streamVoices.size(); ++i) streamVoices[i]->Fill();  // who is read to may stop some
    streamTimer.Stop();
}

}  // namespace qmix
