#include "qmix/sound.h"
#include "host/system/thread.h"
#include "qmix/system.h"
#include <algorithm>
#include <cstdio>
#include <unordered_set>

namespace qmix {

// All existing sounds: a released one is recognised without accessing it.
static CritSect s_lock;
static std::unordered_set<const SoundI *> s_sounds;

SoundI::SoundI() {
    const CritSectGuard guard(&s_lock);
    s_sounds.insert(this);
}

SoundI::~SoundI() {
    const CritSectGuard guard(&s_lock);
    s_sounds.erase(this);
}

bool SoundIsAlive(const SoundI * sound) {
    const CritSectGuard guard(&s_lock);
    return s_sounds.contains(sound);
}

AudioResult SoundI::Release() {
    if (system) {
        system->StopLoading(this);
        if (codec && codec->file) codec->file->Cancel();
        system->StopSound(this);
        if (system->output && system->output->recordedSound == this) system->StopRecording();
        while (activeReads) HostSleep(2);
        const CritSectGuard guard(&system->soundListLock);
        link.Unlink();
    }
    if (parent) parent->SetSubsound(subsoundIndex, nullptr);
    for (SoundI * const subsound : subsounds)
        if (subsound) subsound->parent = nullptr;
    while (SyncPoint * const point = syncPoints.PopHead()) delete point;
    delete this;
    return RESULT_OK;
}

AudioResult SoundI::SetDefaults(const SoundDefaults & newDefaults) {
    defaults = {newDefaults.frequency, std::clamp(newDefaults.volume, 0.0f, 1.0f),
                std::clamp(newDefaults.pan, -1.0f, 1.0f),
                std::min(newDefaults.priority, CHANNEL_PRIORITY_LOWEST)};
    return RESULT_OK;
}

AudioResult SoundI::SetVariation(const SoundVariation & newVariation) {
    if (newVariation.frequency >= 0) variation.frequency = newVariation.frequency;
    if (newVariation.volume >= 0) variation.volume = newVariation.volume;
    if (newVariation.pan >= 0) variation.pan = newVariation.pan;
    return RESULT_OK;
}

AudioResult SoundI::Set3DMinMaxDistance(f32 min, f32 max) {
    if (!(min >= 0 && min <= max)) return RESULT_BAD_ARGUMENT;
    minDistance = min;
    maxDistance = max;
    return RESULT_OK;
}

AudioResult SoundI::SetCone(const SoundCone & newCone) {
    cone = {std::clamp(newCone.insideAngle, 0.0f, 360.0f), std::clamp(newCone.outsideAngle, 0.0f, 360.0f),
            std::clamp(newCone.outsideVolume, 0.0f, 1.0f)};
    return RESULT_OK;
}

AudioResult SoundI::SetRolloff(const RolloffPoint * points, u32 count) {
    for (u32 i = 1; points && i < count; ++i)
        if (!(points[i].distance > points[i - 1].distance && points[i].volume >= 0 && points[i].volume <= 1))
            return RESULT_BAD_ARGUMENT;
    rolloff = points;
    rolloffCount = points ? count : 0;
    return RESULT_OK;
}

AudioResult SoundI::SetMode(u32 newMode) {
    mode = ModeMerge(mode, newMode);
    return RESULT_OK;
}

AudioResult SoundI::SetLoopCount(i32 count) {
    const AudioResult result = SetMode(count ? AUDIO_LOOP_NORMAL : AUDIO_LOOP_OFF);
    if (!result) loopCount = count;
    return result;
}

AudioResult SoundI::SetLoopPoints(u32 start, AudioUnit startUnit, u32 end, AudioUnit endUnit) {
    u32 firstSample = 0, lastSample = 0;
    AudioResult result = UnitToSamples(start, startUnit, defaults.frequency, channels, format, &firstSample);
    if (!result) result = UnitToSamples(end, endUnit, defaults.frequency, channels, format, &lastSample);
    if (result) return result;
    if (firstSample >= length) firstSample = 0;
    if (lastSample >= length || !lastSample) lastSample = length - 1;
    if (firstSample >= lastSample) return RESULT_BAD_ARGUMENT;
    loopStart = firstSample;
    loopLength = lastSample - firstSample + 1;
    return RESULT_OK;
}

AudioResult SoundI::GetLength(u32 * out, AudioUnit unit) const {
    if (!out) return RESULT_BAD_ARGUMENT;
    if (unit == AUDIO_UNIT_SENTENCE_ENTRY) {
        *out = static_cast<u32>(sentence.size());
        return RESULT_OK;
    }
    if (unit == AUDIO_UNIT_RAW_BYTES) {
        *out = codec ? codec->GetWaveFormat().lengthBytes : lengthBytes;
        return RESULT_OK;
    }
    if (length == FILE_LENGTH_UNKNOWN) {
        *out = FILE_LENGTH_UNKNOWN;
        return RESULT_OK;
    }
    const AudioFormat decodedFormat = mode & AUDIO_COMPRESSED ? AUDIO_FORMAT_PCM16 : format;
    return SamplesToUnit(length, unit, defaults.frequency, channels, decodedFormat, out);
}

AudioResult SoundI::GetName(char * text, u32 bytes) const {
    if (!text || !bytes) return RESULT_BAD_ARGUMENT;
    std::snprintf(text, std::min(bytes, 256u), "%s", name.empty() ? "(null)" : name.c_str());
    return RESULT_OK;
}

AudioResult SoundI::GetTag(const char * tagName, i32 index, Tag * tag) {
    return codec ? codec->GetTags()->Get(tagName, index, tag) : RESULT_UNSUPPORTED;
}

// --- subsounds --------------------------------------------------------------------------------------------

static u32 GetSentenceLength(const SoundI & sound) {
    u64 length = 0;
    for (const SentenceEntry & entry : sound.sentence) length += entry.length;
    return static_cast<u32>(std::min<u64>(length, 0x7FFFFFFF));
}

// All subsounds of a sentence must have the same format.
static AudioResult CheckSubsound(const SoundI & parent, const SoundI & subsound) {
    if (parent.IsStream() != subsound.IsStream() || (parent.mode ^ subsound.mode) & AUDIO_COMPRESSED)
        return RESULT_SUBSOUND_MISMATCH;
    return parent.format == subsound.format && parent.channels == subsound.channels ? RESULT_OK
                                                                                    : RESULT_BAD_FORMAT;
}

AudioResult SoundI::SetSubsound(u32 index, SoundI * sound) {
    if (index >= subsounds.size() || sound == this) return RESULT_BAD_ARGUMENT;
    if (sound == subsounds[index]) return RESULT_OK;
    if (sound && sound->parent) return RESULT_SUBSOUND_TAKEN;
    if (sound && !sentence.empty())
        if (const AudioResult result = CheckSubsound(*this, *sound)) return result;
    if (subsounds[index]) subsounds[index]->parent = nullptr;
    subsounds[index] = sound;
    if (sound) {
        sound->parent = this;
        sound->subsoundIndex = index;
    }
    if (sentence.empty() || !system) return RESULT_OK;  // no sentence to update, or no system to play it
    for (SentenceEntry & entry : sentence)
        if (entry.subsound == index) entry.length = sound ? sound->length : 0;
    return OnSentenceChanged(GetSentenceLength(*this));
}

AudioResult SoundI::GetSubsound(u32 index, SoundI ** sound) {
    if (index >= subsounds.size() || !sound) return RESULT_BAD_ARGUMENT;
    *sound = subsounds[index];
    return RESULT_OK;
}

AudioResult SoundI::SetSentence(const u32 * indices, u32 count) {
    if (subsounds.empty() || (indices && !count)) return RESULT_BAD_ARGUMENT;
    std::vector<SentenceEntry> newSentence;
    for (u32 i = 0; i < count; ++i) {
        const u32 index = indices ? indices[i] : i;
        if (index >= subsounds.size()) return RESULT_BAD_ARGUMENT;
        const SoundI * const subsound = subsounds[index];
        if (subsound)
            if (const AudioResult result = CheckSubsound(*this, *subsound)) return result;
        newSentence.push_back({index, subsound ? subsound->length : 0});
    }
    sentence.swap(newSentence);
    return OnSentenceChanged(GetSentenceLength(*this));
}

AudioResult SoundI::UpdateSentenceLength() {
    return sentence.empty() ? RESULT_OK : OnSentenceChanged(GetSentenceLength(*this));
}

SoundI * SoundI::FindSubsoundAt(u32 position, u32 * offset, u32 * remaining) {
    if (subsounds.empty()) {
        *offset = position;
        *remaining = length - std::min(position, length);
        return this;
    }
    for (const SentenceEntry & entry : sentence) {
        if (position < entry.length) {
            *offset = position;
            *remaining = entry.length - position;
            return subsounds[entry.subsound];
        }
        position -= entry.length;
    }
    return nullptr;
}

// --- sync points ------------------------------------------------------------------------------------------

AudioResult SoundI::AddSyncPoint(u32 offset, AudioUnit unit, const char * pointName, SyncPoint ** point) {
    u32 samplePosition = 0;
    if (unit != AUDIO_UNIT_MS && unit != AUDIO_UNIT_PCM && unit != AUDIO_UNIT_PCM_BYTES)
        return RESULT_BAD_ARGUMENT;
    if (const AudioResult result =
            UnitToSamples(offset, unit, defaults.frequency, channels, format, &samplePosition))
        return result;
    SyncPoint * const newPoint = new SyncPoint;
    newPoint->position = samplePosition;
    newPoint->name = pointName ? pointName : "";
    SyncPoint * next = syncPoints.Head();
    while (next && next->position <= samplePosition) next = syncPoints.Next(next);
    syncPoints.Link(newPoint, LIST_LINK_BEFORE, next);
    if (point) *point = newPoint;
    return RESULT_OK;
}

AudioResult SoundI::DeleteSyncPoint(SyncPoint * point) {
    if (!point) return RESULT_BAD_ARGUMENT;
    delete point;
    return RESULT_OK;
}

// --- reading data -----------------------------------------------------------------------------------------

u32 SoundI::GetFrameBytes() const {
    return mode & AUDIO_COMPRESSED ? 1 : std::max(FormatBits(format) / 8 * channels, 1u);
}

u32 SoundI::GetChunkBytes() const {
    constexpr u32 TARGET_BYTES = 16384;
    const u32 frameBytes = GetFrameBytes();
    return std::max(TARGET_BYTES / frameBytes, 1u) * frameBytes;
}

AudioResult SoundI::ReadData(void * buffer, u32 bytes, u32 * bytesRead) {
    u32 chunkRead = 0, unused = 0;
    if (!bytesRead) bytesRead = &unused;
    *bytesRead = 0;
    if (!codec) return RESULT_NO_PLUGIN;
    if (!buffer) return RESULT_BAD_ARGUMENT;
    if (!codec->file && !readCallback) return RESULT_NO_CALLBACK;
    ++activeReads;
    AudioResult result = RESULT_OK;
    {
        const CritSectGuard guard(&codecLock);
        do {
            u8 * const to = static_cast<u8 *>(buffer) + *bytesRead;
            const u32 chunkBytes = std::min(bytes - *bytesRead, GetChunkBytes());
            result = mode & AUDIO_COMPRESSED ? codec->file->Read(to, chunkBytes, &chunkRead)
                                             : codec->Read(to, chunkBytes, &chunkRead);
            if (readCallback && chunkRead) readCallback(this, to, chunkRead);
            *bytesRead += chunkRead;
        } while (!result && chunkRead && *bytesRead < bytes);
    }
    --activeReads;
    return result;
}

AudioResult SoundI::SeekData(u32 position) {
    if (!codec) return RESULT_NO_PLUGIN;
    if (!codec->file && !readCallback) return RESULT_FILE_NO_SEEK;
    const CritSectGuard guard(&codecLock);
    const AudioResult result = codec->SetPosition(position);
    if (!result && seekCallback)
        seekCallback(this, static_cast<i32>(subsoundIndex), position, AUDIO_UNIT_PCM);
    return result;
}

AudioResult SoundI::GetOpenState(SoundOpenState * state, u32 * percentBuffered, bool * starving) const {
    const SoundOpenState currentState = openState;
    const File * const file = currentState == SOUND_READY && codec ? codec->file.get() : nullptr;
    if (state)
        *state = currentState != SOUND_READY  ? currentState
                 : activeReads                ? SOUND_BUFFERING
                 : IsStream() && playingCount ? SOUND_PLAYING
                                              : currentState;
    if (percentBuffered) *percentBuffered = file ? file->GetPercentBuffered() : 0;
    if (starving) *starving = file && file->IsStarving();
    return currentState == SOUND_LOADING || currentState == SOUND_CONNECTING ||
                   currentState == SOUND_BUFFERING
               ? RESULT_OK
               : openResult;
}

}  // namespace qmix
