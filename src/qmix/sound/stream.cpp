#include "qmix/sound/stream.h"
#include "qmix/system.h"
#include <algorithm>
#include <cstring>

namespace qmix {

// --- sound: the samples that follow -----------------------------------------------------------------------

StreamSound::StreamSound() : voice(std::make_unique<StreamVoice>(this)) {}

StreamSound::~StreamSound() {}

// The ring has complete blocks for the time that decoding may take.
AudioResult StreamSound::Init(SystemI * newSystem, u32 newMode, const AudioExtraInfo * info) {
    constexpr u32 MIN_SAMPLES = 256, MAX_SAMPLES = 1 << 20;
    system = newSystem;
    m_currentSubsound = this;  // its codec is at the start
    const u32 frequency = static_cast<u32>(defaults.frequency);
    const u32 requestedSamples = info ? info->decodeSamples : 0;
    const u32 samplesAhead =
        std::clamp(requestedSamples ? requestedSamples : system->settings.decodeMs * frequency / 1000,
                   MIN_SAMPLES, MAX_SAMPLES);
    const u32 codecBlock = std::max(codec->GetWaveFormat().blockSamples, 1u);
    blockSamples =
        codecBlock < MIN_SAMPLES ? (codecBlock + MIN_SAMPLES - 1) / codecBlock * codecBlock : codecBlock;
    WaveFormat wave;
    wave.format = format;
    wave.channels = channels;
    wave.frequency = frequency;
    wave.speakerMask = speakerMask;
    wave.length = (std::max(samplesAhead / blockSamples, 2u) + 1) * blockSamples;
    constexpr u32 EXCLUDED_MODES = AUDIO_LOOP_OFF | AUDIO_LOOP_PING_PONG | AUDIO_MEMORY_IN_PLACE;
    ring.reset(system->NewSample(newMode));
    if (!ring) return RESULT_NO_SOFTWARE_MIXER;
    ring->channelOrder = channelOrder;
    return ring->Init(system, wave, (newMode & ~EXCLUDED_MODES) | AUDIO_LOOP_NORMAL, nullptr);
}

bool StreamSound::IsLooping(i32 loops) const { return mode & AUDIO_LOOP_NORMAL && loops && loopLength; }

u32 StreamSound::GetPlaybackEnd(i32 loops) const {
    return IsLooping(loops) ? loopStart + loopLength : length;
}

AudioResult StreamSound::SetMode(u32 newMode) {
    const CritSectGuard guard(&system->streamUpdateLock);
    const AudioResult result = SoundI::SetMode(newMode);
    return result ? result : voice->RedecodeIfNeeded();
}

AudioResult StreamSound::SetLoopCount(i32 count) {
    if (openState != SOUND_READY) return RESULT_STILL_OPENING;
    const CritSectGuard guard(&system->streamUpdateLock);
    loopCount = m_loopsLeft = count;
    return voice->RedecodeIfNeeded();
}

AudioResult StreamSound::SetLoopPoints(u32 start, AudioUnit startUnit, u32 end, AudioUnit endUnit) {
    const CritSectGuard guard(&system->streamUpdateLock);
    const AudioResult result = SoundI::SetLoopPoints(start, startUnit, end, endUnit);
    return result ? result : voice->RedecodeIfNeeded();
}

AudioResult StreamSound::OnSentenceChanged(u32 newLength) {
    const CritSectGuard guard(&system->streamUpdateLock);
    length = loopLength = newLength;
    loopStart = 0;
    m_currentSubsound = nullptr;
    return voice->RedecodeIfNeeded();
}

AudioResult StreamSound::Seek(u32 position) {
    if (length != FILE_LENGTH_UNKNOWN && position > length) return RESULT_BAD_ARGUMENT;
    const File * const file = codec ? codec->file.get() : nullptr;
    if (file && !file->IsSeekable() && (position || m_nextPosition)) return RESULT_FILE_NO_SEEK;
    if (position != m_nextPosition) m_currentSubsound = nullptr;
    m_nextPosition = position;
    m_hasEnded = false;
    m_loopsLeft = loopCount;
    if (seekCallback) seekCallback(this, static_cast<i32>(subsoundIndex), position, AUDIO_UNIT_PCM);
    return RESULT_OK;
}

AudioResult StreamSound::Decode(void * buffer, u32 samples, u32 * decoded, u32 * position) {
    *decoded = 0;
    while (!m_hasEnded && samples) {
        const u32 end = GetPlaybackEnd(m_loopsLeft);
        u32 offset = 0, remaining = 0;
        SoundI * subsound =
            m_nextPosition < end ? FindSubsoundAt(m_nextPosition, &offset, &remaining) : nullptr;
        if (!subsound || !remaining) {
            if (!IsLooping(m_loopsLeft) || (m_nextPosition == loopStart && !subsound)) {
                m_hasEnded = true;
                return RESULT_OK;
            }
            if (m_loopsLeft > 0) --m_loopsLeft;
            m_nextPosition = loopStart;
            m_currentSubsound = nullptr;
            continue;
        }
        if (!subsound->codec) return RESULT_NO_PLUGIN;
        const CritSectGuard guard(&subsound->codecLock);
        if (m_currentSubsound != subsound) {
            const AudioResult result = subsound->codec->SetPosition(offset);
            m_hasEnded = result == RESULT_FILE_NO_SEEK;  // a file from a server plays only once
            if (result) return m_hasEnded ? RESULT_OK : result;
        }
        m_currentSubsound = subsound;
        const u32 samplesToRead = std::min({samples, remaining, end - m_nextPosition}),
                  frameBytes = FormatBits(format) / 8 * channels;
        u32 bytesRead = 0;
        const AudioResult result = subsound->codec->Read(buffer, samplesToRead * frameBytes, &bytesRead);
        if (result && result != RESULT_FILE_END) return result;
        *position = m_nextPosition;
        *decoded = bytesRead / frameBytes;
        if (readCallback && *decoded) readCallback(this, buffer, bytesRead);
        if (!*decoded && subsound != this) {  // shorter than its header says: fill with silence
            *decoded = samplesToRead;
            std::memset(buffer, 0, usize{samplesToRead} * frameBytes);
        }
        m_nextPosition += *decoded;
        if (*decoded) return RESULT_OK;
        length = m_nextPosition;  // the actual length
        if (u64{loopStart} + loopLength > length) loopLength = length - std::min(loopStart, length);
    }
    return RESULT_OK;
}

// --- voice: the ring --------------------------------------------------------------------------------------

template <class Call>
AudioResult StreamVoice::ForEachVoice(const Call & call) {
    AudioResult result = RESULT_OK;
    for (u32 i = 0; i < m_voiceCount; ++i) result = call(m_voices[i]);
    return result;
}

void StreamVoice::SetRingVoices(Voice * const * voices, u32 count) {
    const CritSectGuard guard(&m_stream->system->streamUpdateLock);
    m_voiceCount = std::min<u32>(count, static_cast<u32>(std::size(m_voices)));
    std::copy_n(voices, m_voiceCount, m_voices);
    system = m_stream->system;
}

// Clears the ring, which then starts at a position of the stream.
void StreamVoice::Restart(u32 startPosition) {
    m_jumps.assign(1, {0, startPosition, false});
    m_decodedSamples = m_playedSamples = 0;
    m_ringPosition = 0;
    m_isFinished = false;
    m_isUnplayed = true;
    position = startPosition;
}

AudioResult StreamVoice::DecodeBlock() {
    SampleSound & ring = *m_stream->ring;
    const u32 frameBytes = FormatBits(ring.format) / 8 * ring.channels, blockSamples = m_stream->blockSamples;
    m_block.resize(usize{blockSamples} * frameBytes);
    for (u32 filled = 0; filled < blockSamples;) {
        u32 decoded = 0, streamPosition = 0;
        const AudioResult result = m_stream->Decode(m_block.data() + filled * frameBytes,
                                                    blockSamples - filled, &decoded, &streamPosition);
        if (result) return result;
        const Jump & lastJump = m_jumps.back();
        const u64 atSample = m_decodedSamples + filled;
        if (!decoded) {  // silence until the end of the ring
            if (!lastJump.isEnd) m_jumps.push_back({atSample, m_stream->length, true});
            std::memset(m_block.data() + filled * frameBytes, 0, usize{blockSamples - filled} * frameBytes);
            break;
        }
        if (lastJump.isEnd || lastJump.position + (atSample - lastJump.atSample) != streamPosition)
            m_jumps.push_back({atSample, streamPosition, false});
        filled += decoded;
    }
    void * data[2];
    u32 bytes[2];
    const u32 ringOffset = static_cast<u32>(m_decodedSamples % ring.length) * frameBytes;
    const CritSectGuard guard(&system->graph.lock);  // the mixer is reading another part of the ring
    const AudioResult result =
        ring.Lock(ringOffset, static_cast<u32>(m_block.size()), &data[0], &data[1], &bytes[0], &bytes[1]);
    if (result) return result;
    std::memcpy(data[0], m_block.data(), bytes[0]);
    if (data[1]) std::memcpy(data[1], m_block.data() + bytes[0], bytes[1]);
    m_decodedSamples += blockSamples;
    return ring.Unlock(data[0], data[1], bytes[0], bytes[1]);
}

AudioResult StreamVoice::FillRing() {
    if (m_isFinished) return RESULT_OK;
    UpdatePosition();
    const SampleSound & ring = *m_stream->ring;
    const u32 samples = m_stream->blockSamples, frameBytes = FormatBits(ring.format) / 8 * ring.channels;
    while (!m_isFinished &&
           m_decodedSamples - m_playedSamples + samples + RESAMPLE_FRAMES_BEFORE <= ring.length) {
        // Does not wait for a slow server: missing data becomes a pause.
        File * const file = m_stream->codec ? m_stream->codec->file.get() : nullptr;
        const bool canWait = !file || loading || (m_isUnplayed && file->IsSeekable()) ||
                             system->output->GetDescription()->mixesInUpdate;
        if (!canWait && file->WouldBlock(samples * frameBytes)) break;
        if (const AudioResult result = DecodeBlock()) {
            ForEachVoice([](Voice * voice) { return voice->SetPaused(true); });
            m_stream->openResult = result;
            m_stream->openState = SOUND_FAILED;
            m_isFinished = true;
            return result;
        }
        ForEachVoice([&](Voice * voice) { return voice->AddAvailableSamples(samples); });
    }
    return RESULT_OK;
}

// Updates how much of the ring has been played, and the corresponding position in the stream.
void StreamVoice::UpdatePosition() {
    u32 ringPosition = m_ringPosition;
    if (!m_voiceCount || m_voices[0]->GetPosition(&ringPosition, AUDIO_UNIT_PCM)) return;
    const u32 length = m_stream->ring->length;
    m_playedSamples += (ringPosition % length + length - m_ringPosition) % length;
    m_ringPosition = ringPosition % length;
    if (m_playedSamples) m_isUnplayed = false;
    while (m_jumps.size() > 1 && m_jumps[1].atSample <= m_playedSamples) m_jumps.pop_front();
    const Jump & jump = m_jumps.front();
    position = jump.isEnd ? jump.position : jump.position + static_cast<u32>(m_playedSamples - jump.atSample);
    m_isFinished = jump.isEnd;  // the voices continue with silence: their effects may still ring out
}

AudioResult StreamVoice::PrepareRing(u32 startPosition) {
    system = m_stream->system;
    const AudioResult result = m_stream->Seek(startPosition);
    if (result && result != RESULT_FILE_NO_SEEK) return result;
    // A broadcast cannot seek, and continues at its current position.
    Restart(result ? m_stream->GetNextPosition() : startPosition);
    return FillRing();
}

AudioResult StreamVoice::RedecodeIfNeeded() {
    if (!m_stream->ring || m_isFinished) return RESULT_OK;
    UpdatePosition();
    if (!m_isUnplayed && !m_jumps.back().isEnd) return RESULT_OK;  // the change will be decoded in time
    const AudioResult result = SeekTo(position);
    // A broadcast applies the change to the following data.
    return result == RESULT_FILE_NO_SEEK ? RESULT_OK : result;
}

AudioResult StreamVoice::AllocSound(SoundI * newSound) {
    const CritSectGuard guard(&system->streamUpdateLock);
    SampleSound & ring = *m_stream->ring;
    sound = newSound;
    if (m_isFinished || !m_isUnplayed)
        if (const AudioResult result = PrepareRing(0)) return result;
    const AudioResult result = ForEachVoice([&](Voice * voice) {
        const u32 voiceIndex =
            static_cast<u32>(std::find(m_voices, m_voices + m_voiceCount, voice) - m_voices);
        SoundI * ringSound = voice->IsEmulated() ? &ring : ring.GetChannelSample(voiceIndex);
        voice->channel = channel;
        voice->soundChannel = voiceIndex;
        voice->mode = ringSound->mode;
        voice->loopStart = 0;
        voice->loopLength = voice->length = ring.length;
        voice->loopCount = AUDIO_LOOP_FOREVER;
        voice->dsp = nullptr;
        const AudioResult allocated = voice->AllocSound(ringSound);
        if (!allocated) voice->AddAvailableSamples(static_cast<u32>(m_decodedSamples));
        return allocated;
    });
    minFrequency = std::max(m_voices[0]->minFrequency, 100.0f);  // streams cannot play backwards
    maxFrequency = m_voices[0]->maxFrequency;
    if (result) return result;
    system->streamVoices.push_back(this);
    return FillRing();
}

AudioResult StreamVoice::Start() {
    return ForEachVoice([](Voice * voice) {
        voice->flags = (voice->flags & ~(VOICE_ALLOCATED | VOICE_IDLE | VOICE_NOT_STARTED)) | VOICE_STARTED;
        return voice->Start();
    });
}

AudioResult StreamVoice::Stop() {
    if (!system) return RESULT_OK;
    const CritSectGuard guard(&system->streamUpdateLock);
    std::erase(system->streamVoices, this);
    ForEachVoice([&](Voice * voice) {
        voice->Stop();
        voice->sound = nullptr;
        voice->channel = nullptr;
        return RESULT_OK;
    });
    m_voiceCount = 0;
    m_isFinished = true;
    return Voice::Stop();
}

AudioResult StreamVoice::IsPlaying(bool * playing) {
    const CritSectGuard guard(&system->streamUpdateLock);
    *playing = !m_isFinished;
    return RESULT_OK;
}

AudioResult StreamVoice::SetPosition(u32 newPosition, AudioUnit unit) {
    if (!sound) return RESULT_BAD_HANDLE;
    u32 targetPosition = 0;
    const CritSectGuard guard(&system->streamUpdateLock);
    if (unit == AUDIO_UNIT_SENTENCE_ENTRY) {
        if (newPosition >= sound->sentence.size()) return RESULT_BAD_ARGUMENT;
        for (u32 i = 0; i < newPosition; ++i) targetPosition += sound->sentence[i].length;
    } else if (const AudioResult result = UnitToSamples(newPosition, unit, sound->defaults.frequency,
                                                        sound->channels, sound->format, &targetPosition))
        return result;
    if (targetPosition && targetPosition >= m_stream->GetPlaybackEnd(m_stream->loopCount))
        return RESULT_BAD_ARGUMENT;
    UpdatePosition();
    if (m_isUnplayed && targetPosition == m_jumps.front().position) return RESULT_OK;
    return SeekTo(targetPosition);
}

AudioResult StreamVoice::SeekTo(u32 targetPosition) {
    AudioResult result = m_stream->Seek(targetPosition);
    if (result) return result;
    ForEachVoice([](Voice * voice) {
        voice->SetPaused(true);
        return voice->SetPosition(0, AUDIO_UNIT_PCM);
    });
    Restart(targetPosition);
    result = FillRing();
    const bool isPaused = flags & VOICE_PAUSED;
    ForEachVoice([&](Voice * voice) { return voice->SetPaused(isPaused); });
    return result;
}

AudioResult StreamVoice::GetPosition(u32 * out, AudioUnit unit) {
    const CritSectGuard guard(&system->streamUpdateLock);
    if (!sound) return RESULT_BAD_HANDLE;
    if (!m_isFinished) UpdatePosition();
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

AudioResult StreamVoice::SetMode(u32 newMode) {
    // The ring always loops.
    constexpr u32 LOOP_MODES = AUDIO_LOOP_OFF | AUDIO_LOOP_NORMAL | AUDIO_LOOP_PING_PONG;
    Voice::SetMode(newMode);
    m_stream->SetMode(newMode);
    return ForEachVoice([&](Voice * voice) { return voice->SetMode(newMode & ~LOOP_MODES); });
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
AudioResult StreamVoice::GetSpectrum(f32 * values, u32 count, u32 soundChannelIndex, u32 window) { return m_voiceCount ? m_voices[0]->GetSpectrum(values, count, soundChannelIndex, window) : RESULT_BAD_HANDLE; }
AudioResult StreamVoice::GetWaveData(f32 * values, u32 count, u32 soundChannelIndex) { return m_voiceCount ? m_voices[0]->GetWaveData(values, count, soundChannelIndex) : RESULT_BAD_HANDLE; }
// clang-format on

void SystemI::UpdateStreams() {
    const CritSectGuard guard(&streamUpdateLock);
    streamTimer.Start();
    // Not a range loop: a read callback may stop streams.
    for (usize i = 0; i < streamVoices.size(); ++i) streamVoices[i]->FillRing();
    streamTimer.Stop();
}

}  // namespace qmix
