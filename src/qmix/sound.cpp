/*
 * Checks or clamps the playback settings of a sound, stores them in its fields, and ends its life.
 * Loop points and lengths are converted with the sound's default frequency, channels and format,
 * so those must be set first. The setters take no lock here; Release takes the system's list lock
 * to unlink the sound.
 */
#include "qmix/sound.h"
#include "qmix/system.h"
#include <algorithm>
#include <cstdio>

namespace qmix {

// Playback stops before the lock is taken, and the guard ends with the inner block, so this lock
// is released before the destructor runs.
AudioResult SoundI::Release() {
    if (system) {
        system->StopSound(this);
        const CritSectGuard guard(&system->soundListLock);
        link.Unlink();
    }
    delete this;
    return RESULT_OK;
}

AudioResult SoundI::SetDefaults(const SoundDefaults & wanted) {
    defaults = {wanted.frequency, std::clamp(wanted.volume, 0.0f, 1.0f), std::clamp(wanted.pan, -1.0f, 1.0f),
                std::min(wanted.priority, CHANNEL_PRIORITY_LEAST)};
    return RESULT_OK;
}

AudioResult SoundI::SetVariation(const SoundVariation & wanted) {
    if (wanted.frequency >= 0) variation.frequency = wanted.frequency;
    if (wanted.volume >= 0) variation.volume = wanted.volume;
    if (wanted.pan >= 0) variation.pan = wanted.pan;
    return RESULT_OK;
}

AudioResult SoundI::Set3DMinMaxDistance(f32 min, f32 max) {
    // The negated test also rejects NaN, for which the comparisons are false.
    if (!(min >= 0 && min <= max)) return RESULT_BAD_ARGUMENT;
    minDistance = min;
    maxDistance = max;
    return RESULT_OK;
}

AudioResult SoundI::SetCone(const SoundCone & wanted) {
    cone = {std::clamp(wanted.insideAngle, 0.0f, 360.0f), std::clamp(wanted.outsideAngle, 0.0f, 360.0f),
            std::clamp(wanted.outsideVolume, 0.0f, 1.0f)};
    return RESULT_OK;
}

AudioResult SoundI::SetRolloff(const RolloffPoint * points, u32 count) {
    // Distances must rise strictly. A null pointer skips the loop and removes the curve, whatever
    // the count.
    for (u32 i = 1; points && i < count; ++i)
        if (!(points[i].distance > points[i - 1].distance && points[i].volume >= 0 && points[i].volume <= 1))
            return RESULT_BAD_ARGUMENT;
    rolloff = points;
    rolloffCount = points ? count : 0;
    return RESULT_OK;
}

AudioResult SoundI::SetMode(u32 wanted) {
    mode = ModeMerge(mode, wanted);
    return RESULT_OK;
}

AudioResult SoundI::SetLoopCount(i32 count) {
    // SetMode is virtual and can fail in a derived class; the old count then stays.
    const AudioResult result = SetMode(count ? AUDIO_LOOP_NORMAL : AUDIO_LOOP_OFF);
    if (!result) loopCount = count;
    return result;
}

AudioResult SoundI::SetLoopPoints(u32 start, AudioUnit startUnit, u32 end, AudioUnit endUnit) {
    u32         first = 0, last = 0;
    AudioResult result = UnitToSamples(start, startUnit, defaults.frequency, channels, format, &first);
    if (!result) result = UnitToSamples(end, endUnit, defaults.frequency, channels, format, &last);
    if (result) return result;
    // With a length of 1000, start 100 and end 0 give samples 100 to 999. The end is inclusive, so
    // the loop has 900 samples.
    if (first >= length) first = 0;
    if (last >= length || !last) last = length - 1;
    if (first >= last) return RESULT_BAD_ARGUMENT;
    loopStart = first;
    loopLength = last - first + 1;
    return RESULT_OK;
}

AudioResult SoundI::GetLength(u32 * out, AudioUnit unit) const {
    if (!out) return RESULT_BAD_ARGUMENT;
    if (unit == AUDIO_UNIT_SENTENCE_ENTRY) return *out = sentenceCount, RESULT_OK;
    if (unit == AUDIO_UNIT_RAW_BYTES) return *out = lengthBytes, RESULT_OK;
    if (length == FILE_LENGTH_UNKNOWN) return *out = FILE_LENGTH_UNKNOWN, RESULT_OK;
    return SamplesToUnit(length, unit, defaults.frequency, channels, format, out);
}

}  // namespace qmix
