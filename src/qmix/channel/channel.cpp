/*
 * Carries out what an owner asks of a channel by passing it to the voices that make the sound.
 * SetVoices comes first; a play then loads the voices, and StartPlaying sends them the stored
 * settings while they are paused. Because the settings live in the channel, MoveToVoices can set
 * up the same play again on other voices. Update moves occlusion, refreshes the 3D values and
 * sorts the channel by importance again. Stop puts the channel back on the free list and changes
 * its handle.
 */
#include "qmix/system.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

namespace qmix {

// At this rate a full change from 0 to 1 takes 500 ms.
constexpr f32 MAX_OCCLUSION_CHANGE_PER_MS = 0.002f;

// Continues after a failure, so that the remaining voices still get the same change. Without
// voices it returns RESULT_BAD_HANDLE, which is how methods that have no check of their own reject
// a stopped channel.
template <class Call>
AudioResult ChannelSlot::ForEachVoice(const Call & call) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    AudioResult firstFailure = RESULT_OK;
    for (u32 i = 0; i < voiceCount; ++i) {
        const AudioResult result = call(voices[i]);
        if (!firstFailure) firstFailure = result;
    }
    return firstFailure;
}

// Only replaces the pointers: voices that are still in use must be stopped before, as MoveToVoices
// does. The count must not exceed MAX_CHANNEL_VOICES.
void ChannelSlot::SetVoices(Voice * const * newVoices, u32 count) {
    std::copy_n(newVoices, count, voices);
    voiceCount = count;
}

// A random value from -variation to +variation.
static f32 GetRandomDeviation(f32 variation) {
    // The random factor runs from -1 to just below 1: a remainder of 8192 gives 0.5 - 1 = -0.5,
    // and 32767 gives about 0.99994.
    return variation * (static_cast<f32>(std::rand() % 32768) / 16384 - 1);
}

AudioResult ChannelSlot::PlaySound(SoundI * newSound, const ChannelStart & start) {
    // A sound with subsounds can only be played as a sentence, and only if that has a length.
    if (!newSound->subsounds.empty() && (newSound->sentence.empty() || !newSound->length))
        return RESULT_ONLY_SUBSOUNDS;
    if (!start.keepsSettings) {
        SetChannelGroup(nullptr);
        minDistance = newSound->minDistance;
        maxDistance = newSound->maxDistance;
        cone = newSound->cone;
        coneDirection = {0, 0, 1};
        priority = newSound->defaults.priority;
        frequency = newSound->defaults.frequency + GetRandomDeviation(newSound->variation.frequency);
        volume = std::clamp(newSound->defaults.volume + GetRandomDeviation(newSound->variation.volume), 0.0f,
                            1.0f);
        // Pan covers a range of 2, from -1 to 1, while volume covers 1. The factor 2 makes a
        // variation of 0.5 reach both sides from the centre.
        pan =
            std::clamp(newSound->defaults.pan + 2 * GetRandomDeviation(newSound->variation.pan), -1.0f, 1.0f);
    }
    const AudioResult result = ForEachVoice([&](Voice * voice) {
        // The position in the voices array also selects the channel of the sample that this voice
        // plays.
        const u32 voiceIndex = static_cast<u32>(std::find(voices, voices + voiceCount, voice) - voices);
        SampleSound * const sample = dynamic_cast<SampleSound *>(newSound);
        // A real voice gets the sample of its own channel. An emulated voice gets the whole sound,
        // as do sounds that are not a SampleSound.
        SoundI * const voiceSound =
            sample && !voice->IsEmulated() ? sample->GetChannelSample(voiceIndex) : newSound;
        voice->channel = this;
        voice->soundChannel = voiceIndex;
        voice->mode = newSound->mode;
        voice->loopStart = newSound->loopStart;
        voice->loopLength = newSound->loopLength;
        voice->loopCount = newSound->loopCount;
        voice->length = newSound->length;
        voice->dsp = nullptr;
        return voice->AllocSound(voiceSound);
    });
    // Returns before the sound is counted, so a failed first play leaves nothing for Stop to
    // subtract.
    if (result) return result;
    if (!sound) {  // otherwise, the channel continues on other voices
        sound = newSound;
        ++sound->playingCount;
    }
    return StartPlaying(start);
}

AudioResult ChannelSlot::PlayDsp(DSPI * unit, const ChannelStart & start) {
    if (!start.keepsSettings) {
        SetChannelGroup(nullptr);
        frequency = static_cast<f32>(system->settings.rate);  // no resampling
        volume = 1;
        pan = 0;
        priority = SoundDefaults().priority;
    }
    const AudioResult result = ForEachVoice([&](Voice * voice) {
        voice->channel = this;
        // A null sound marks a channel that plays a unit; the methods for sentences and loop
        // points test for it.
        voice->sound = nullptr;
        voice->mode = AUDIO_2D | AUDIO_SOFTWARE | AUDIO_LOOP_OFF;
        return voice->AllocDsp(unit);
    });
    return result ? result : StartPlaying(start);
}

AudioResult ChannelSlot::StartPlaying(const ChannelStart & start) {
    if (!start.keepsSettings) {
        ownMute = false;
        groupFade = start.isSilent ? 0 : 1;
        level3D = distanceGain = coneGain = dopplerPitch = 1;
        directOcclusion = reverbOcclusion = targetDirectOcclusion = targetReverbOcclusion = 0;
        speakerControl = CHANNEL_PAN;
        position = velocity = {};
        startClock = endClock = 0;
        spread = 0;
        attributesChanged = true;
    }
    paused = start.isPaused;
    startPending = true;
    // The voices stay paused until all settings have reached them, so that nothing is heard with
    // the values of an earlier play.
    ForEachVoice([](Voice * voice) { return voice->SetPaused(true); });
    ApplySettings();
    ForEachVoice([](Voice * voice) {
        voice->flags = (voice->flags & ~(VOICE_ALLOCATED | VOICE_IDLE | VOICE_NOT_STARTED)) | VOICE_STARTED;
        return voice->Start();
    });
    // The final SetPaused does more than unpause: it clears startPending and puts the channel in
    // the order of importance. A channel that starts paused gets both when it is first unpaused.
    return start.isPaused ? RESULT_OK : SetPaused(false);
}

void ChannelSlot::ApplySettings() {
    // Computed again here because the group may have changed. Mute is sent to the voices as volume
    // 0, while the volume field keeps its value for unmuting.
    muted = ownMute || (group && group->IsMuted());
    ForEachVoice([&](Voice * voice) {
        voice->SetDelay(startClock, endClock);
        voice->SetFrequency(frequency);
        return voice->SetVolume(muted ? 0 : volume);
    });
    if (!Is3D()) return ApplySpeakers();
    Update3D();
    ForEachVoice([](Voice * voice) {
        voice->Apply3DMinMaxDistance();
        return voice->Apply3DAttributes();
    });
}

// Sends only the speaker setting chosen last, since the three kinds exclude each other. With
// several voices the pan value has no effect: voices with an even index go fully left and those
// with an odd index fully right.
void ChannelSlot::ApplySpeakers() {
    if (Is3D()) return;
    const u32 rowLength = system->settings.maxInputChannels;
    if (speakerControl == CHANNEL_SPEAKER_MIX)
        ForEachVoice([&](Voice * voice) { return voice->SetSpeakerMix(speakerMix); });
    else if (speakerControl == CHANNEL_SPEAKER_LEVELS)
        for (u32 row = 0; row < std::min(system->settings.outputChannels, MAX_SPEAKERS); ++row)
            ForEachVoice([&](Voice * voice) {
                return voice->SetSpeakerLevels(row, speakerLevels + row * rowLength, rowLength);
            });
    else if (voiceCount == 1)
        voices[0]->SetPan(pan);
    else
        for (u32 i = 0; i < voiceCount; ++i) voices[i]->SetPan(i & 1 ? 1 : -1);
}

AudioResult ChannelSlot::Stop() {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    if (sound) --sound->playingCount;
    sound = nullptr;
    // Must run before voiceCount is cleared, or no voice would be reached.
    ForEachVoice([](Voice * voice) {
        const AudioResult result = voice->Stop();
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
    // Derives the next handle from the last play, so handles given out for that play no longer
    // match. With playHandle 0x10050007 the system is 1, the channel 5 and the play 7, and the new
    // handle is 0x10050008. After 0xFFFF the counter continues at 1 and skips 0.
    const u32 playCount = static_cast<u32>(playHandle) & CHANNEL_PLAY_MASK;
    handle = static_cast<AudioChannel>((playHandle & ~CHANNEL_PLAY_MASK) |
                                       (playCount == CHANNEL_PLAY_MASK ? 1 : playCount + 1));
    system->freeChannels.LinkHead(this);
    return RESULT_OK;
}

// A remaining end delay counts as playing, so a channel whose effects ring out is not reported as
// finished. One playing voice is enough.
AudioResult ChannelSlot::IsPlaying(bool * playing) {
    *playing = endDelayMs;
    return ForEachVoice([&](Voice * voice) {
        bool isVoicePlaying = false;
        const AudioResult result = voice->IsPlaying(&isVoicePlaying);
        *playing |= isVoicePlaying;
        return result;
    });
}

AudioResult ChannelSlot::MoveToVoices(Voice * const * newVoices, u32 count) {
    // All of this must be read before the old voices are stopped, since Stop and the new play
    // overwrite it.
    DSPI * const unit = voices[0]->dsp;
    const u32 mode = voices[0]->mode, loopStart = voices[0]->loopStart, loopLength = voices[0]->loopLength;
    u32 offset = 0;
    GetPosition(&offset, AUDIO_UNIT_PCM);
    const i32 loops = voices[0]->loopCount;  // GetPosition has updated it
    // Stops only the voices. Stop of the channel would also drop the group, the effects and the
    // handle, which have to survive the move.
    ForEachVoice([](Voice * voice) {
        const AudioResult result = voice->Stop();
        voice->sound = nullptr;
        voice->dsp = nullptr;
        voice->channel = nullptr;
        return result;
    });
    SetVoices(newVoices, count);
    // StartPlaying overwrites both flags, so they are saved here and restored at the end. The play
    // starts paused, so that nothing is heard before the position is set.
    const bool wasPaused = paused, wasPending = startPending;
    const ChannelStart start = {.isPaused = true, .keepsSettings = true};
    const AudioResult result = sound ? PlaySound(sound, start) : PlayDsp(unit, start);
    if (result) return result;
    ForEachVoice([&](Voice * voice) {
        voice->SetMode(mode);
        voice->SetLoopPoints(loopStart, loopLength);
        voice->SetLoopCount(loops);
        // A unit keeps its position itself.
        return unit ? RESULT_OK : voice->SetPosition(offset, AUDIO_UNIT_PCM);
    });
    // Adds the effects to the voice directly, because the channel's AddDsp would append to
    // m_effects during this loop.
    for (DSPI * const effect : m_effects) voices[0]->AddDsp(effect);
    SetPaused(wasPaused);
    // StartPlaying has set the flag. For a paused channel SetPaused leaves it set, and without
    // this line a channel that had already started would count as new.
    startPending = wasPending;
    return RESULT_OK;
}

AudioResult ChannelSlot::SetPaused(bool newPaused) {
    paused = newPaused;
    // The voices also pause for the group, but the paused field keeps only the channel's own
    // state. So the channel can follow its group again when that is unpaused.
    const bool mustPauseVoices = paused || (group && group->IsPaused());
    if (!paused && startPending) {
        // Cleared before UpdateAudibility, which ignores a channel whose start is pending.
        startPending = false;
        Update3D();
        // The mixer may read the next block immediately.
        if (Is3D()) ForEachVoice([](Voice * voice) { return voice->Update3D(); });
        UpdateAudibility();
    }
    return ForEachVoice([&](Voice * voice) { return voice->SetPaused(mustPauseVoices); });
}

AudioResult ChannelSlot::SetMute(bool mute) {
    ownMute = mute;
    // Setting the same volume again makes SetVolume work out the mute state and send it. The order
    // of importance stays as it is, because GetAudibility does not consider mute.
    return SetVolume(volume);
}

AudioResult ChannelSlot::SetVolume(f32 newVolume) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    const f32 oldVolume = volume;
    volume = newVolume == newVolume ? std::clamp(newVolume, 0.0f, 1.0f) : 0;  // 0 for NaN
    muted = ownMute || (group && group->IsMuted());
    const AudioResult result =
        ForEachVoice([&](Voice * voice) { return voice->SetVolume(muted ? 0 : volume); });
    if (volume != oldVolume) UpdateAudibility();
    return result;
}

AudioResult ChannelSlot::SetFrequency(f32 hertz) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    if (hertz != hertz) return RESULT_BAD_ARGUMENT;  // NaN
    // The limits come from the first voice and apply to all. NaN is rejected above because it
    // would pass through the clamp unchanged.
    frequency = std::clamp(hertz, voices[0]->minFrequency, voices[0]->maxFrequency);
    return ForEachVoice([&](Voice * voice) { return voice->SetFrequency(frequency); });
}

AudioResult ChannelSlot::SetPan(f32 newPan) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    pan = newPan == newPan ? std::clamp(newPan, -1.0f, 1.0f) : 0;  // 0 for NaN
    speakerControl = CHANNEL_PAN;
    ApplySpeakers();
    return RESULT_OK;
}

AudioResult ChannelSlot::SetSpeakerMix(const SpeakerLevels & levels) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    // Levels above 1 amplify, unlike those in SetSpeakerLevels.
    constexpr f32 MAX_LEVEL = 5;
    speakerMix = levels;
    for (f32 * const level :
         {&speakerMix.frontLeft, &speakerMix.frontRight, &speakerMix.centre, &speakerMix.lowFrequency,
          &speakerMix.backLeft, &speakerMix.backRight, &speakerMix.sideLeft, &speakerMix.sideRight})
        *level = std::clamp(*level, 0.0f, MAX_LEVEL);
    speakerControl = CHANNEL_SPEAKER_MIX;
    ApplySpeakers();
    return RESULT_OK;
}

AudioResult ChannelSlot::SetSpeakerLevels(u32 speaker, const f32 * levels, u32 count) {
    // One bit per speaker.
    static constexpr u32 SPEAKER_MASKS[] = {0xFF, 0x01, 0x03, 0x33, 0x37, 0x3F, 0xFF, 0x3F};
    const SystemSettings & settings = system->settings;
    if (!voiceCount) return RESULT_BAD_HANDLE;
    if (count > settings.maxInputChannels) return RESULT_TOO_MANY_CHANNELS;
    if (speaker >= MAX_SPEAKERS || !levels) return RESULT_BAD_ARGUMENT;
    const u32 speakerMask = SPEAKER_MASKS[settings.speakers];
    if (!(speakerMask >> speaker & 1)) return RESULT_BAD_SPEAKER;
    // Rows exist only for the speakers in the mask, without gaps. For mask 0x33 and speaker 4, the
    // bits below are 0x33 & 0x0F = 0x03, so its row is 2.
    speaker = static_cast<u32>(std::popcount(speakerMask & ((1u << speaker) - 1)));  // index of its row
    // Stop clears the pointer, so the first call of a play starts with silent rows. Later calls
    // keep the rows of other speakers, and the columns from count on.
    if (!speakerLevels) m_speakerLevels.assign(MAX_SPEAKERS * settings.maxInputChannels, 0);
    speakerLevels = m_speakerLevels.data();
    for (u32 i = 0; i < count; ++i)
        speakerLevels[speaker * settings.maxInputChannels + i] = std::clamp(levels[i], 0.0f, 1.0f);
    speakerControl = CHANNEL_SPEAKER_LEVELS;
    ApplySpeakers();
    return RESULT_OK;
}

constexpr u32 SENTENCE_LENGTH_UNITS =
    AUDIO_UNIT_SENTENCE_MS | AUDIO_UNIT_SENTENCE_PCM | AUDIO_UNIT_SENTENCE_PCM_BYTES;
constexpr u32 SENTENCE_UNIT_SHIFT = 16;  // from the unit in a sentence to the plain unit

// Sentence units count from the start of the sentence, or by its entries.
AudioResult ChannelSlot::SetPosition(u32 newPosition, AudioUnit unit) {
    // Hides the member of the same name: the sentence is looked up in the sound that the first
    // voice plays.
    const SoundI * const sound = voiceCount ? voices[0]->sound : nullptr;
    if (unit >= AUDIO_UNIT_SENTENCE_MS && (!sound || sound->sentence.empty())) return RESULT_BAD_ARGUMENT;
    if (unit == AUDIO_UNIT_SENTENCE_ENTRY || unit == AUDIO_UNIT_SENTENCE_SUBSOUND) {
        if (newPosition >= sound->sentence.size()) return RESULT_BAD_ARGUMENT;
        u32 start = 0;
        // An entry starts where the ones before it end. With lengths of 1000, 500 and 700 samples,
        // entry 2 starts at 1500.
        for (u32 i = 0; i < newPosition; ++i) start += sound->sentence[i].length;
        newPosition = start;
        unit = AUDIO_UNIT_PCM;
    } else if (unit & SENTENCE_LENGTH_UNITS)
        unit = static_cast<AudioUnit>(unit >> SENTENCE_UNIT_SHIFT);
    // Each voice has the bytes of one channel.
    if (unit == AUDIO_UNIT_PCM_BYTES) newPosition /= std::max(voiceCount, 1u);
    // A position in bytes has been divided by the number of voices: with two voices, byte 4000
    // becomes 2000 in each. GetPosition multiplies by the same number.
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
    u32 offset = 0, entry = 0;
    if (const AudioResult result = voices[0]->GetPosition(&offset, AUDIO_UNIT_PCM)) return result;
    // Walks through the entries until the offset lies in one. With lengths of 1000, 500 and 700,
    // sample 1600 leaves 600, then 100, in entry 2. The walk stops at the last entry even if the
    // offset is beyond its end.
    while (entry + 1 < sound->sentence.size() && offset >= sound->sentence[entry].length)
        offset -= sound->sentence[entry++].length;
    if (unit == AUDIO_UNIT_SENTENCE_ENTRY) {
        *out = entry;
        return RESULT_OK;
    }
    if (unit == AUDIO_UNIT_SENTENCE_SUBSOUND) {
        *out = sound->sentence[entry].subsound;
        return RESULT_OK;
    }
    return SamplesToUnit(offset, static_cast<AudioUnit>(unit >> SENTENCE_UNIT_SHIFT),
                         sound->defaults.frequency, sound->channels, sound->format, out);
}

AudioResult ChannelSlot::AddDsp(DSPI * unit) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    const AudioResult result = unit ? voices[0]->AddDsp(unit) : RESULT_BAD_ARGUMENT;
    // Remembered only after the voice has accepted it, because MoveToVoices adds everything in
    // this list to the new voice.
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
    // A voice takes both clocks together, so changing one sends the other again with its stored
    // value.
    return ForEachVoice([&](Voice * voice) { return voice->SetDelay(startClock, endClock); });
}

// Counts endDelayMs down after the sound has finished. True: the channel can stop.
bool ChannelSlot::CountDownEndDelay(u32 elapsedMs) {
    // Taken out for the moment, because IsPlaying reports true while endDelayMs is not 0 and the
    // countdown would never begin.
    const u32 delay = std::exchange(endDelayMs, 0);
    bool isPlaying = false;
    IsPlaying(&isPlaying);
    // The delay stays whole while the sound plays or has not started. After that, 100 ms less an
    // update of 30 ms leaves 70; the minimum keeps a longer update from wrapping below 0.
    endDelayMs = isPlaying || startPending ? delay : delay - std::min(delay, elapsedMs);
    return !isPlaying && !startPending && !endDelayMs;
}

AudioResult ChannelSlot::SetLoopCount(i32 count) {
    return ForEachVoice([&](Voice * voice) { return voice->SetLoopCount(count); });
}

AudioResult ChannelSlot::SetLoopPoints(u32 start, AudioUnit startUnit, u32 end, AudioUnit endUnit) {
    if (!voiceCount || !voices[0]->sound) return RESULT_BAD_HANDLE;
    const SoundI & sound = *voices[0]->sound;
    u32 firstSample = 0, lastSample = 0;
    const f32 rate = sound.defaults.frequency;
    AudioResult result = UnitToSamples(start, startUnit, rate, sound.channels, sound.format, &firstSample);
    if (!result) result = UnitToSamples(end, endUnit, rate, sound.channels, sound.format, &lastSample);
    if (result) return result;
    if (firstSample >= lastSample) return RESULT_BAD_ARGUMENT;
    // The end is the last sample of the loop, not the one after it: 0 to 99 gives a length of 100.
    return ForEachVoice(
        [&](Voice * voice) { return voice->SetLoopPoints(firstSample, lastSample - firstSample + 1); });
}

AudioResult ChannelSlot::SetMode(u32 mode) {
    const AudioResult result = ForEachVoice([&](Voice * voice) { return voice->SetMode(mode); });
    // The mode may switch between 2D and 3D, so the settings are sent again, and the next Update
    // refreshes the 3D values even if nothing has moved.
    attributesChanged = true;
    if (!result) ApplySettings();
    return result;
}

AudioResult ChannelSlot::SetChannelGroup(ChannelGroupI * newGroup) {
    if (!newGroup) newGroup = system->masterGroup;
    ChannelGroupI * const oldGroup = group;
    if (newGroup == oldGroup) return RESULT_OK;
    group = newGroup;
    newGroup->channels.LinkTail(this);
    // PlaySound and PlayDsp come through here to join the master group. Their voices are not
    // loaded yet, so there is nothing to reconnect.
    if (!oldGroup || !voiceCount) return RESULT_OK;  // not playing yet
    ForEachVoice([&](Voice * voice) { return voice->SetChannelGroup(oldGroup, newGroup); });
    // The new group may be muted or paused differently: ApplySettings sends the mute state, and
    // SetPaused combines the channel's own pause with that of the group.
    ApplySettings();
    return SetPaused(paused);
}

AudioResult ChannelSlot::Set3DAttributes(const Coord3f * newPosition, const Coord3f * newVelocity) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    if (!Is3D()) return RESULT_NOT_3D;
    // A null pointer leaves the stored value as it is. The flag is set only on a real change, so
    // repeated calls with equal values do not make Update recalculate.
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
    // Written as a negation so that NaN, for which comparisons are false, is rejected too.
    if (!(min >= 0 && min <= max)) return RESULT_BAD_ARGUMENT;
    if (min == minDistance && max == maxDistance) return RESULT_OK;
    minDistance = min;
    maxDistance = max;
    attributesChanged = true;
    Update3D();
    ForEachVoice([&](Voice * voice) { return voice->Apply3DMinMaxDistance(); });
    // Sends the unchanged volume to the voices again. The order of importance follows in the next
    // Update, because attributesChanged is set.
    return SetVolume(volume);
}

AudioResult ChannelSlot::Set3DOcclusion(f32 direct, f32 reverb, bool immediately) {
    if (!voiceCount) return RESULT_BAD_HANDLE;
    if (!Is3D()) return RESULT_NOT_3D;
    targetDirectOcclusion = std::clamp(direct, 0.0f, 1.0f);
    targetReverbOcclusion = std::clamp(reverb, 0.0f, 1.0f);
    // Only the targets have changed so far; UpdateOcclusion approaches them in the following
    // updates.
    if (!immediately) return RESULT_OK;
    directOcclusion = targetDirectOcclusion;
    reverbOcclusion = targetReverbOcclusion;
    const AudioResult result = ForEachVoice(
        [&](Voice * voice) { return voice->SetOcclusion(targetDirectOcclusion, targetReverbOcclusion); });
    UpdateAudibility();
    return result;
}

AudioResult ChannelSlot::SetReverbProperties(const ReverbChannelProperties & properties) {
    return ForEachVoice([&](Voice * voice) { return voice->SetReverbProperties(properties); });
}

f32 ChannelSlot::GetDirectGain() const { return (1 - directOcclusion) * (group ? group->directGain : 1); }

f32 ChannelSlot::GetAudibility(GroupFade fade) const {
    // Mute is left out on purpose of the two callers' results: neither the choice of virtual
    // channels nor the order of importance depends on it.
    f32 gain = volume * (group ? group->effectiveVolume : 1) * (fade == WITH_GROUP_FADE ? groupFade : 1);
    if (Is3D()) gain *= GetDirectGain() * coneGain * distanceGain;
    return gain;
}

// With AUDIO_INIT_SILENT_IS_VIRTUAL, an inaudible channel gives its voice up.
void ChannelSlot::MakeVirtualIfSilent() {
    if (!(system->flags & AUDIO_INIT_SILENT_IS_VIRTUAL)) return;
    const f32 reverbGain = (1 - reverbOcclusion) * (group ? group->reverbGain : 1);
    // A source whose direct path is fully blocked can still be heard through the reverb, so it
    // keeps its voice although its audibility is 0.
    const bool isOnlyReverbAudible = GetDirectGain() == 0 && reverbGain > 0;
    silentVirtual =
        GetAudibility(WITH_GROUP_FADE) <= system->settings.silenceThreshold && !isOnlyReverbAudible;
    // Also ends the recursion: MoveToVoices can come back here through SetPaused and
    // UpdateAudibility, and by then the channel is virtual.
    if (!silentVirtual || IsVirtual()) return;
    Voice * emulatedVoice[1];
    u32 count = 0;
    // If no emulated voice can be allocated, the channel simply keeps its present voices.
    if (!system->emulated->pool2d->Allocate(emulatedVoice, 1, SKIP_RESERVED, &count))
        MoveToVoices(emulatedVoice, 1);
}

void ChannelSlot::UpdateAudibility() {
    if (startPending || !voiceCount) return;
    MakeVirtualIfSilent();
    constexpr i32 AUDIBILITY_STEPS = 1000;
    // Priority decides first, and audibility orders channels of equal priority. Priority 128 gives
    // 128128 at audibility 1, 128628 at 0.5 and 129128 at 0. Priority 129 begins at 129129, so the
    // ranges do not overlap while audibility is between 0 and 1.
    const i32 newSortKey = static_cast<i32>(priority) * (AUDIBILITY_STEPS + 1) -
                           static_cast<i32>(GetAudibility(WITHOUT_GROUP_FADE) * AUDIBILITY_STEPS) +
                           AUDIBILITY_STEPS;
    if (sortLink.IsLinked() && newSortKey == sortKey) return;
    sortKey = newSortKey;
    // Leaves the list before the search, so that the channel cannot find itself as its neighbour.
    // It is then placed after channels with an equal key.
    sortLink.Unlink();
    ChannelSlot * next = system->channelsByImportance.Head();
    while (next && next->sortKey <= newSortKey) next = system->channelsByImportance.Next(next);
    if (next)
        system->channelsByImportance.Link(this, LIST_LINK_BEFORE, next);
    else
        system->channelsByImportance.LinkTail(this);
}

// Moves the occlusion gradually to its target; if the channel is paused, immediately.
void ChannelSlot::UpdateOcclusion(u32 elapsedMs) {
    if (!Is3D() || voices[0]->mode & AUDIO_IGNORE_GEOMETRY) return;
    if (directOcclusion == targetDirectOcclusion && reverbOcclusion == targetReverbOcclusion) return;
    // For an update of 20 ms the limit is 0.04, so a value of 0.1 with target 0.5 becomes 0.14.
    // The limit of 1 for a paused channel spans the whole range.
    const f32 maxChange = paused ? 1 : MAX_OCCLUSION_CHANGE_PER_MS * static_cast<f32>(elapsedMs);
    for (const auto & [current, target] : {std::pair(&directOcclusion, targetDirectOcclusion),
                                           std::pair(&reverbOcclusion, targetReverbOcclusion)})
        *current = std::abs(target - *current) <= maxChange
                       ? target
                       : *current + std::copysign(maxChange, target - *current);
    ForEachVoice([&](Voice * voice) { return voice->SetOcclusion(directOcclusion, reverbOcclusion); });
    // Makes Update, which calls this first, recalculate the 3D values and the audibility in the
    // same pass.
    attributesChanged = true;
}

void ChannelSlot::Update(u32 elapsedMs) {
    if (startPending || !voiceCount) return;
    UpdateOcclusion(elapsedMs);
    const bool hasMoved = attributesChanged || system->listeners[0].moved || system->listeners[0].turned;
    if (Is3D() && hasMoved) {
        Update3D(elapsedMs);
        ForEachVoice([](Voice * voice) { return voice->Update3D(); });
        // This may move the channel to an emulated voice, so the loop below reads the voices anew.
        UpdateAudibility();
        attributesChanged = false;
    }
    ForEachVoice([&](Voice * voice) { return voice->Update(elapsedMs); });
}

}  // namespace qmix
