#include "qmix/system.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

namespace qmix {

constexpr f32 OCCLUSION_PER_MS = 0.002f;

template <class Call>
AudioResult ChannelSlot::ForEachVoice(const Call & call) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    AudioResult first = RESULT_OK;
    for (u32 i = 0; i < voiceCount; ++i) {
        const AudioResult result = call(voices[i]);
        if (!first) first = result;
    }
    return first;
}

void ChannelSlot::SetVoices(Voice * const * newVoices, u32 count) {
    std::copy_n(newVoices, count, voices);
    voiceCount = count;
}

// How far a playing lies from what the sound says, in each direction.
static f32 Vary(f32 variation) { return variation * (static_cast<f32>(std::rand() % 32768) / 16384 - 1); }

AudioResult ChannelSlot::PlaySound(SoundI * newSound, bool startPaused, bool reset, bool silent) {
    if (!newSound->subsounds.empty() && (newSound->sentence.empty() || !newSound->length))
        return RESULT_ONLY_SUBSOUNDS;
    if (reset) {
        SetChannelGroup(nullptr);
        minDistance = newSound->minDistance;
        maxDistance = newSound->maxDistance;
        cone = newSound->cone;
        coneDirection = {0, 0, 1};
        priority = newSound->defaults.priority;
        frequency = newSound->defaults.frequency + Vary(newSound->variation.frequency);
        volume = std::clamp(newSound->defaults.volume + Vary(newSound->variation.volume), 0.0f, 1.0f);
        pan = std::clamp(newSound->defaults.pan + 2 * Vary(newSound->variation.pan), -1.0f, 1.0f);
    }
    const AudioResult result = ForEachVoice([&](Voice * voice) {
        const u32 part = static_cast<u32>(std::find(voices, voices + voiceCount, voice) - voices);
        SampleSound * const sample = dynamic_cast<SampleSound *>(newSound);
        SoundI * const heard = sample && !voice->IsEmulated() ? sample->GetChannelSample(part) : newSound;
        voice->channel = this;
        voice->soundChannel = part;
        voice->mode = newSound->mode;
        voice->loopStart = newSound->loopStart;
        voice->loopLength = newSound->loopLength;
        voice->loopCount = newSound->loopCount;
        voice->length = newSound->length;
        voice->dsp = nullptr;
        return voice->AllocSound(heard);
    });
    if (result) return result;
    if (!sound) {  // else it goes on with other voices
        sound = newSound;
        ++sound->playing;
    }
    return Begin(startPaused, reset, silent);
}

AudioResult ChannelSlot::PlayDsp(DSPI * unit, bool startPaused, bool reset) {
    if (reset) {
        SetChannelGroup(nullptr);
        frequency = static_cast<f32>(system->settings.rate);  // as it is
        volume = 1;
        pan = 0;
        priority = SoundDefaults().priority;
    }
    const AudioResult result = ForEachVoice([&](Voice * voice) {
        voice->channel = this;
        voice->sound = nullptr;
        voice->mode = AUDIO_2D | AUDIO_SOFTWARE | AUDIO_LOOP_OFF;
        return voice->AllocDsp(unit);
    });
    return result ? result : Begin(startPaused, reset, false);
}

AudioResult ChannelSlot::Begin(bool startPaused, bool reset, bool silent) {
    if (reset) {
        ownMute = false;
        groupFade = silent ? 0 : 1;
        level3D = distanceGain = coneGain = dopplerPitch = 1;
        directOcclusion = reverbOcclusion = directTarget = reverbTarget = 0;
        speakers = CHANNEL_PAN;
        position = velocity = {};
        startClock = endClock = 0;
        spread = 0;
        attributesChanged = true;
    }
    paused = startPaused;
    startPending = true;
    ForEachVoice([](Voice * voice) { return voice->SetPaused(true); });
    ApplySettings();
    ForEachVoice([](Voice * voice) {
        voice->flags = (voice->flags & ~(VOICE_ALLOCATED | VOICE_IDLE | VOICE_NOT_STARTED)) | VOICE_STARTED;
        return voice->Start();
    });
    return startPaused ? RESULT_OK : SetPaused(false);
}

void ChannelSlot::ApplySettings() {
    muted = ownMute || (group && group->IsMuted());
    ForEachVoice([&](Voice * voice) {
        voice->SetDelay(startClock, endClock);
        voice->SetFrequency(frequency);
        return voice->SetVolume(muted ? 0 : volume);
    });
    if (!Is3D()) return ApplySpeakers();
    Update3D(0);
    ForEachVoice([](Voice * voice) {
        voice->Apply3DMinMaxDistance();
        return voice->Apply3DAttributes();
    });
}

void ChannelSlot::ApplySpeakers() {
    if (Is3D()) return;
    const u32 width = system->settings.maxInputChannels;
    if (speakers == CHANNEL_SPEAKER_MIX)
        ForEachVoice([&](Voice * voice) { return voice->SetSpeakerMix(speakerMix); });
    else if (speakers == CHANNEL_SPEAKER_LEVELS)
        for (u32 row = 0; row < std::min(system->settings.outputChannels, MAX_SPEAKERS); ++row)
            ForEachVoice([&](Voice * voice) {
                return voice->SetSpeakerLevels(row, speakerLevels + row * width, width);
            });
    else if (voiceCount == 1)
        voices[0]->SetPan(pan);
    else
        for (u32 i = 0; i < voiceCount; ++i) voices[i]->SetPan(i & 1 ? 1 : -1);
}

AudioResult ChannelSlot::Stop() {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    if (sound) --sound->playing;
    sound = nullptr;
    ForEachVoice([](Voice * voice) {
        const AudioResult result = voice->Stop(true);
        voice->sound = nullptr;
        voice->dsp = nullptr;
        voice->channel = nullptr;
        return result;
    });
    voiceCount = 0;
    startPending = silentVirtual = false;
    endDelayMs = 0;
    m_effects.clear();
    sortLink.Unlink();
    groupLink.Unlink();
    group = nullptr;
    speakerLevels = nullptr;
    const u32 generation = static_cast<u32>(playHandle) & 0xFFFF;
    handle = static_cast<AudioChannel>((playHandle & ~0xFFFFu) | (generation == 0xFFFF ? 1 : generation + 1));
    system->freeChannels.LinkHead(this);
    return RESULT_OK;
}

AudioResult ChannelSlot::IsPlaying(bool * playing) {
    *playing = endDelayMs;
    return ForEachVoice([&](Voice * voice) {
        bool one = false;
        const AudioResult result = voice->IsPlaying(&one);
        *playing |= one;
        return result;
    });
}

AudioResult ChannelSlot::MoveToVoices(Voice * const * newVoices, u32 count) {
    DSPI * const unit = voices[0]->dsp;
    const u32 mode = voices[0]->mode, start = voices[0]->loopStart, length = voices[0]->loopLength;
    u32 at = 0;
    GetPosition(&at, AUDIO_UNIT_PCM);
    const i32 loops = voices[0]->loopCount;  // GetPosition has updated it
    ForEachVoice([](Voice * voice) {
        const AudioResult result = voice->Stop(true);
        voice->sound = nullptr;
        voice->dsp = nullptr;
        voice->channel = nullptr;
        return result;
    });
    SetVoices(newVoices, count);
    const bool wasPaused = paused, wasPending = startPending;
    const AudioResult result = sound ? PlaySound(sound, true, false, false) : PlayDsp(unit, true, false);
    if (result) return result;
    ForEachVoice([&](Voice * voice) {
        voice->SetMode(mode);
        voice->SetLoopPoints(start, length);
        voice->SetLoopCount(loops);
        return unit ? RESULT_OK : voice->SetPosition(at, AUDIO_UNIT_PCM);  // a unit keeps its place itself
    });
    for (DSPI * const effect : m_effects) voices[0]->AddDsp(effect);
    SetPaused(wasPaused);
    startPending = wasPending;
    return RESULT_OK;
}

AudioResult ChannelSlot::SetPaused(bool newPaused) {
    paused = newPaused;
    const bool quiet = paused || (group && group->IsPaused());
    if (!paused && startPending) {
        startPending = false;
        Update3D(0);
        if (Is3D()) ForEachVoice([](Voice * voice) { return voice->Update3D(); });  // the mixer may be next
        UpdateAudibility();
    }
    return ForEachVoice([&](Voice * voice) { return voice->SetPaused(quiet); });
}

AudioResult ChannelSlot::SetMute(bool mute) {
    ownMute = mute;
    return SetVolume(volume);
}

AudioResult ChannelSlot::SetVolume(f32 newVolume) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    const f32 old = volume;
    volume = newVolume == newVolume ? std::clamp(newVolume, 0.0f, 1.0f) : 0;
    muted = ownMute || (group && group->IsMuted());
    const AudioResult result =
        ForEachVoice([&](Voice * voice) { return voice->SetVolume(muted ? 0 : volume); });
    if (volume != old) UpdateAudibility();
    return result;
}

AudioResult ChannelSlot::SetFrequency(f32 hertz) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    if (hertz != hertz) return RESULT_BAD_ARGUMENT;
    frequency = std::clamp(hertz, voices[0]->minFrequency, voices[0]->maxFrequency);
    return ForEachVoice([&](Voice * voice) { return voice->SetFrequency(frequency); });
}

AudioResult ChannelSlot::SetPan(f32 newPan) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    pan = newPan == newPan ? std::clamp(newPan, -1.0f, 1.0f) : 0;
    speakers = CHANNEL_PAN;
    ApplySpeakers();
    return RESULT_OK;
}

AudioResult ChannelSlot::SetSpeakerMix(const SpeakerLevels & levels) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    constexpr f32 MOST = 5;
    speakerMix = levels;
    for (f32 * const level :
         {&speakerMix.frontLeft, &speakerMix.frontRight, &speakerMix.centre, &speakerMix.lowFrequency,
          &speakerMix.backLeft, &speakerMix.backRight, &speakerMix.sideLeft, &speakerMix.sideRight})
        *level = std::clamp(*level, 0.0f, MOST);
    speakers = CHANNEL_SPEAKER_MIX;
    ApplySpeakers();
    return RESULT_OK;
}

AudioResult ChannelSlot::SetSpeakerLevels(u32 speaker, const f32 * levels, u32 count) {
    static constexpr u32 SETS[] = {0xFF, 0x01, 0x03, 0x33, 0x37, 0x3F, 0xFF, 0x3F};  // a bit for each speaker
    const SystemSettings & settings = system->settings;
    if (!voiceCount) return RESULT_BAD_HANDLE;
    if (count > settings.maxInputChannels) return RESULT_TOO_MANY_CHANNELS;
    if (speaker >= MAX_SPEAKERS || !levels) return RESULT_BAD_ARGUMENT;
    const u32 set = SETS[settings.speakers];
    if (!(set >> speaker & 1)) return RESULT_BAD_SPEAKER;
    speaker = static_cast<u32>(std::popcount(set & ((1u << speaker) - 1)));  // its row
    if (!speakerLevels) m_speakerLevels.assign(MAX_SPEAKERS * settings.maxInputChannels, 0);
    speakerLevels = m_speakerLevels.data();
    for (u32 i = 0; i < count; ++i)
        speakerLevels[speaker * settings.maxInputChannels + i] = std::clamp(levels[i], 0.0f, 1.0f);
    speakers = CHANNEL_SPEAKER_LEVELS;
    ApplySpeakers();
    return RESULT_OK;
}

constexpr u32 ALL_SENTENCE = AUDIO_UNIT_SENTENCE_MS | AUDIO_UNIT_SENTENCE_PCM | AUDIO_UNIT_SENTENCE_PCM_BYTES;
constexpr u32 SENTENCE_SHIFT = 16;  // from a unit of a sentence to the plain one

// In a sentence, units of its own count from its start, or its parts.
AudioResult ChannelSlot::SetPosition(u32 newPosition, AudioUnit unit) {
    const SoundI * const sound = voiceCount ? voices[0]->sound : nullptr;
    if (unit >= AUDIO_UNIT_SENTENCE_MS && (!sound || sound->sentence.empty())) return RESULT_BAD_ARGUMENT;
    if (unit == AUDIO_UNIT_SENTENCE_ENTRY || unit == AUDIO_UNIT_SENTENCE_SUBSOUND) {
        if (newPosition >= sound->sentence.size()) return RESULT_BAD_ARGUMENT;
        u32 start = 0;
        for (u32 i = 0; i < newPosition; ++i) start += sound->sentence[i].length;
        newPosition = start;
        unit = AUDIO_UNIT_PCM;
    } else if (unit & ALL_SENTENCE)
        unit = static_cast<AudioUnit>(unit >> SENTENCE_SHIFT);
    if (unit == AUDIO_UNIT_PCM_BYTES) newPosition /= std::max(voiceCount, 1u);  // each has its own bytes
    return ForEachVoice([&](Voice * voice) { return voice->SetPosition(newPosition, unit); });
}

AudioResult ChannelSlot::GetPosition(u32 * out, AudioUnit unit) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    if (unit < AUDIO_UNIT_SENTENCE_MS) {
        const AudioResult result = voices[0]->GetPosition(out, unit);
        if (unit == AUDIO_UNIT_PCM_BYTES) *out *= voiceCount;
        return result;
    }
    const SoundI * const sound = voices[0]->sound;
    if (!sound || sound->sentence.empty()) return RESULT_BAD_ARGUMENT;
    u32 at = 0, entry = 0;
    if (const AudioResult result = voices[0]->GetPosition(&at, AUDIO_UNIT_PCM)) return result;
    while (entry + 1 < sound->sentence.size() && at >= sound->sentence[entry].length)
        at -= sound->sentence[entry++].length;
    if (unit == AUDIO_UNIT_SENTENCE_ENTRY) return *out = entry, RESULT_OK;
    if (unit == AUDIO_UNIT_SENTENCE_SUBSOUND) return *out = sound->sentence[entry].subsound, RESULT_OK;
    return SamplesToUnit(at, static_cast<AudioUnit>(unit >> SENTENCE_SHIFT), sound->defaults.frequency,
                         sound->channels, sound->format, out);
}

AudioResult ChannelSlot::AddDsp(DSPI * unit) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    const AudioResult result = unit ? voices[0]->AddDsp(unit) : RESULT_BAD_ARGUMENT;
    if (!result) m_effects.push_back(unit);
    return result;
}

AudioResult ChannelSlot::RemoveDsp(DSPI * unit) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    if (!std::erase(m_effects, unit)) return RESULT_CONNECTION_NOT_FOUND;
    return voices[0]->RemoveDsp(unit);
}

AudioResult ChannelSlot::SetDelay(ChannelDelay kind, u64 value) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    switch (kind) {
    case CHANNEL_DELAY_END_MS:
        endDelayMs = static_cast<u32>(std::min<u64>(value, 0x7FFFFFFF));
        return RESULT_OK;
    case CHANNEL_DELAY_START: startClock = value; break;
    case CHANNEL_DELAY_END: endClock = value; break;
    default: return RESULT_BAD_ARGUMENT;
    }
    return ForEachVoice([&](Voice * voice) { return voice->SetDelay(startClock, endClock); });
}

// Its sound is over, and so is the silence that was asked for behind it.
bool ChannelSlot::HasEnded(u32 elapsedMs) {
    const u32 delay = std::exchange(endDelayMs, 0);
    bool playing = false;
    IsPlaying(&playing);
    endDelayMs = playing || startPending ? delay : delay - std::min(delay, elapsedMs);
    return !playing && !startPending && !endDelayMs;
}

AudioResult ChannelSlot::SetLoopCount(i32 count) {
    return ForEachVoice([&](Voice * voice) { return voice->SetLoopCount(count); });
}

AudioResult ChannelSlot::SetLoopPoints(u32 start, AudioUnit startUnit, u32 end, AudioUnit endUnit) {
    if (!voiceCount || !voices[0]->sound) return RESULT_BAD_HANDLE;
    const SoundI & sound = *voices[0]->sound;
    u32 first = 0, last = 0;
    const f32 rate = sound.defaults.frequency;
    AudioResult result = UnitToSamples(start, startUnit, rate, sound.channels, sound.format, &first);
    if (!result) result = UnitToSamples(end, endUnit, rate, sound.channels, sound.format, &last);
    if (result) return result;
    if (first >= last) return RESULT_BAD_ARGUMENT;
    return ForEachVoice([&](Voice * voice) { return voice->SetLoopPoints(first, last - first + 1); });
}

AudioResult ChannelSlot::SetMode(u32 mode) {
    const AudioResult result = ForEachVoice([&](Voice * voice) { return voice->SetMode(mode); });
    attributesChanged = true;
    if (!result) ApplySettings();
    return result;
}

AudioResult ChannelSlot::SetChannelGroup(ChannelGroupI * newGroup) {
    if (!newGroup) newGroup = system->masterGroup;
    ChannelGroupI * const old = group;
    if (newGroup == old) return RESULT_OK;
    group = newGroup;
    newGroup->channels.LinkTail(this);
    if (!old || !voiceCount) return RESULT_OK;  // not playing yet
    ForEachVoice([&](Voice * voice) { return voice->SetChannelGroup(old, newGroup); });
    ApplySettings();
    return SetPaused(paused);
}

AudioResult ChannelSlot::Set3DAttributes(const Coord3f * newPosition, const Coord3f * newVelocity) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    if (!Is3D()) return RESULT_NOT_3D;
    if (newPosition && !(*newPosition == position)) {
        position = *newPosition;
        attributesChanged = true;
    }
    if (newVelocity && !(*newVelocity == velocity)) {
        velocity = *newVelocity;
        attributesChanged = true;
    }
    return ForEachVoice([](Voice * voice) { return voice->Apply3DAttributes(); });
}

AudioResult ChannelSlot::Set3DMinMaxDistance(f32 min, f32 max) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    if (!Is3D()) return RESULT_NOT_3D;
    if (!(min >= 0 && min <= max)) return RESULT_BAD_ARGUMENT;
    if (min == minDistance && max == maxDistance) return RESULT_OK;
    minDistance = min;
    maxDistance = max;
    attributesChanged = true;
    Update3D(0);
    ForEachVoice([&](Voice * voice) { return voice->Apply3DMinMaxDistance(); });
    return SetVolume(volume);
}

AudioResult ChannelSlot::Set3DOcclusion(f32 direct, f32 reverb, bool atOnce) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    if (!Is3D()) return RESULT_NOT_3D;
    directTarget = std::clamp(direct, 0.0f, 1.0f);
    reverbTarget = std::clamp(reverb, 0.0f, 1.0f);
    if (!atOnce) return RESULT_OK;
    directOcclusion = directTarget;
    reverbOcclusion = reverbTarget;
    const AudioResult result =
        ForEachVoice([&](Voice * voice) { return voice->SetOcclusion(directTarget, reverbTarget); });
    UpdateAudibility();
    return result;
}

AudioResult ChannelSlot::SetReverbProperties(const ReverbChannelProperties & properties) {
    return ForEachVoice([&](Voice * voice) { return voice->SetReverbProperties(properties); });
}

f32 ChannelSlot::GetDirectGain() const { return (1 - directOcclusion) * (group ? group->directGain : 1); }

f32 ChannelSlot::GetAudibility(bool withStartGain) const {
    f32 heard = volume * (group ? group->effectiveVolume : 1) * (withStartGain ? groupFade : 1);
    if (Is3D()) heard *= GetDirectGain() * coneGain * distanceGain;
    return heard;
}

// Where the system wants that, a channel that nobody would hear gives its voice away.
void ChannelSlot::UpdateSilence() {
    if (!(system->flags & AUDIO_INIT_SILENT_IS_VIRTUAL)) return;
    const f32 inRoom = (1 - reverbOcclusion) * (group ? group->reverbGain : 1);
    const bool onlyInRoom = GetDirectGain() == 0 && inRoom > 0;
    silentVirtual = GetAudibility(true) <= system->settings.silence && !onlyInRoom;
    if (!silentVirtual || IsVirtual()) return;
    Voice * silent[1];
    u32 count = 0;
    if (!system->emulated->pool2d->Allocate(silent, 1, false, &count)) MoveToVoices(silent, 1);
}

void ChannelSlot::UpdateAudibility() {
    if (startPending || !voiceCount) return;
    UpdateSilence();
    const i32 key = static_cast<i32>(priority) * 1001 - static_cast<i32>(GetAudibility(false) * 1000) + 1000;
    if (sortLink.IsLinked() && key == sortKey) return;
    sortKey = key;
    sortLink.Unlink();
    ChannelSlot * behind = system->channelsByImportance.Head();
    while (behind && behind->sortKey <= key) behind = system->channelsByImportance.Next(behind);
    if (behind)
        system->channelsByImportance.Link(this, LIST_LINK_BEFORE, behind);
    else
        system->channelsByImportance.LinkTail(this);
}

// What is heard glides to what the walls keep back now; what is paused is there at once.
void ChannelSlot::UpdateOcclusion(u32 elapsedMs) {
    if (!Is3D() || voices[0]->mode & AUDIO_IGNORE_GEOMETRY) return;
    if (directOcclusion == directTarget && reverbOcclusion == reverbTarget) return;
    const f32 most = paused ? 1 : OCCLUSION_PER_MS * static_cast<f32>(elapsedMs);
    for (const auto & [now, target] :
         {std::pair(&directOcclusion, directTarget), std::pair(&reverbOcclusion, reverbTarget)})
        *now = std::abs(target - *now) <= most ? target : *now + std::copysign(most, target - *now);
    ForEachVoice([&](Voice * voice) { return voice->SetOcclusion(directOcclusion, reverbOcclusion); });
    attributesChanged = true;
}

void ChannelSlot::Update(u32 elapsedMs) {
    if (startPending || !voiceCount) return;
    UpdateOcclusion(elapsedMs);
    const bool moved = attributesChanged || system->listeners[0].moved || system->listeners[0].turned;
    if (Is3D() && moved) {
        Update3D(elapsedMs);
        ForEachVoice([](Voice * voice) { return voice->Update3D(); });
        UpdateAudibility();
        attributesChanged = false;
    }
    ForEachVoice([&](Voice * voice) { return voice->Update(elapsedMs); });
}

}  // namespace qmix
