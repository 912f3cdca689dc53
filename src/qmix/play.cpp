// Sounds from memory, and who gets a channel and its voices.
#include "qmix/mix/voicesoftware.h"
#include <algorithm>

namespace qmix {

// The caller owns the result. On failure the sample is freed here and *sample is left as it was.
AudioResult SystemI::CreateSample(u32 mode, const WaveFormat & format, SampleSound ** sample) {
    auto              made = std::make_unique<SampleSoftware>();
    const AudioResult result = made->Init(this, format, mode, nullptr);
    if (!result) *sample = made.release();
    return result;
}

// Accepts only raw samples in memory, described by info. The sound is linked into the list and
// handed to the caller only after all its fields are set; a failure before that frees it and
// leaves *sound null.
AudioResult SystemI::CreateSound(const void * nameOrData, u32 mode, const AudioExtraInfo * info,
                                 SoundI ** sound) {
    if (!initialised) return RESULT_NOT_INITIALISED;
    if (!sound || !nameOrData) return RESULT_BAD_ARGUMENT;
    *sound = nullptr;
    if (!software) return RESULT_NO_SOFTWARE_MIXER;
    // Files and other formats come with their codecs.
    if (!(mode & AUDIO_RAW) || !(mode & (AUDIO_MEMORY | AUDIO_MEMORY_IN_PLACE))) return RESULT_BAD_FORMAT;
    if (!info || info->size != sizeof(*info) || !info->length || !info->channels || !info->frequency)
        return RESULT_BAD_ARGUMENT;
    WaveFormat format;
    format.format = info->format;
    format.channels = info->channels;
    format.frequency = info->frequency;
    const AudioResult lengthResult =
        BytesToSamples(info->length, info->channels, info->format, &format.length);
    if (lengthResult) return lengthResult;
    const u32         kinds = AUDIO_SOFTWARE | AUDIO_2D | AUDIO_LOOP_OFF;
    const bool        inPlace = mode & AUDIO_MEMORY_IN_PLACE;
    auto              made = std::make_unique<SampleSoftware>();
    // The hardware flag is removed, as these samples are always software ones. For in-place memory
    // the caller's own buffer goes to Init and no copy is made below.
    const AudioResult result = made->Init(this, format, ModeMerge(kinds, mode & ~AUDIO_HARDWARE),
                                          inPlace ? const_cast<void *>(nameOrData) : nullptr);
    if (result) return result;
    if (!inPlace)
        std::copy_n(static_cast<const u8 *>(nameOrData), made->lengthBytes,
                    const_cast<u8 *>(made->GetData()));
    // Distances are stored in the units of the application, so these defaults are 1 and 10000
    // metres at any scale.
    made->minDistance = unitsPerMetre;
    made->maxDistance = 10000 * unitsPerMetre;
    made->channelOrder = info->channelOrder;
    made->userData = info->userData;
    const CritSectGuard guard(&soundListLock);
    sounds.LinkTail(made.get());
    *sound = made.release();
    return RESULT_OK;
}

AudioResult SystemI::StopSound(SoundI * sound) {
    // voices[0] is looked at only if the channel has voices.
    for (ChannelSlot & channel : channels)
        if (channel.voiceCount && channel.voices[0]->sound == sound) channel.Stop();
    return RESULT_OK;
}

// The mixer's, or silent ones when all are taken.
AudioResult SystemI::AllocateVoices(SoundI *, u32 mode, Voice ** voices, u32 * count, bool reservedToo) {
    // Silent voices are the fallback only without reservedToo. UpdateVirtual passes true because
    // it wants an audible voice, and another silent one would gain it nothing.
    AudioResult result = RESULT_NO_FREE_CHANNEL;
    if (software) result = software->GetPool(mode)->Allocate(voices, 1, reservedToo, count);
    return result && !reservedToo ? emulated->GetPool(mode)->Allocate(voices, 1, false, count) : result;
}

// For any channel, a free one is preferred; otherwise the least important one, at the tail of
// byImportance, is stopped and reused. On success the channel is in usedChannels but has no voices
// yet, so the caller must give it some or put it back.
AudioResult SystemI::AllocateChannel(i32 channelIndex, ChannelSlot ** channel) {
    if (channelIndex == AUDIO_ANY_CHANNEL) {
        *channel = freeChannels.Head();
        if (!*channel) *channel = byImportance.Tail();
        if (!*channel) return RESULT_NO_FREE_CHANNEL;
    } else {
        if (channelIndex < 0 || static_cast<u32>(channelIndex) >= channelCount) return RESULT_BAD_ARGUMENT;
        *channel = &channels[static_cast<u32>(channelIndex)];
    }
    if ((*channel)->voiceCount) (*channel)->Stop();
    usedChannels.LinkTail(*channel);
    return RESULT_OK;
}

// AUDIO_SAME_CHANNEL reuses the channel of *handle if that handle is still valid, and otherwise
// means any channel.
AudioResult SystemI::PlaySound(i32 channelIndex, SoundI * sound, bool paused, AudioChannel * handle) {
    ChannelSlot * channel = nullptr;
    const bool same = channelIndex == AUDIO_SAME_CHANNEL && handle && !ChannelFromHandle(*handle, &channel);
    if (same)
        channelIndex = static_cast<i32>(channel->index);
    else if (channelIndex == AUDIO_SAME_CHANNEL)
        channelIndex = AUDIO_ANY_CHANNEL;
    // The old handle is saved before *handle is cleared, so every later error leaves the caller
    // with AUDIO_NO_CHANNEL.
    const AudioChannel kept = same ? *handle : AUDIO_NO_CHANNEL;
    if (handle) *handle = AUDIO_NO_CHANNEL;
    if (!initialised) return RESULT_NOT_INITIALISED;
    if (!sound) return RESULT_BAD_ARGUMENT;
    if (sound->openState != SOUND_READY) return RESULT_STILL_OPENING;
    AudioResult result = AllocateChannel(channelIndex, &channel);
    if (result) return result;
    Voice * voices[MAX_VOICES];
    u32     count = 0;
    result = AllocateVoices(sound, sound->mode, voices, &count, false);
    // AllocateChannel has already taken the channel, so both failures must undo that: by Stop if
    // it has voices, or by returning it to the free list if it got none.
    if (!result) {
        channel->SetVoices(voices, count);
        result = channel->PlaySound(sound, paused, true, false);
        if (result) channel->Stop();
    } else
        freeChannels.LinkHead(channel);
    if (result) return result;
    channel->UpdateAudibility();
    // The low 16 bits count the uses of the channel, so that handles of earlier sounds no longer
    // match. Zero is skipped: after 0xFFFF comes 1. With index 0, channel 5 and count 1 the handle
    // is 0x00050001. A replay on the same channel keeps its old handle.
    const u32 generation = (static_cast<u32>(channel->handle) + 1) & 0xFFFF;
    const u32 next = generation ? generation : 1;
    channel->playHandle = same ? kept : static_cast<AudioChannel>(index << 28 | channel->index << 16 | next);
    channel->handle = channel->playHandle;
    if (handle) *handle = channel->handle;
    return RESULT_OK;
}

// The most important channels have voices: those that have none take them from the least important.
void SystemI::UpdateVirtual() {
    // Without a silent voice in use, no channel is waiting for an audible one.
    if (!emulated || !emulated->pool2d->playing || !software) return;
    for (ChannelSlot * channel = byImportance.Head(); channel; channel = byImportance.Next(channel)) {
        if (!channel->IsVirtual()) continue;
        Voice * voices[MAX_VOICES];
        u32     count = 0;
        if (AllocateVoices(nullptr, channel->voices[0]->mode, voices, &count, true)) {
            // Searches upwards from the least important channel for one with audible voices.
            // Reaching the channel itself means that nothing below it has any, so the less
            // important channels need not be tried either.
            ChannelSlot * least = byImportance.Tail();
            while (least != channel && least->IsVirtual()) least = byImportance.Prev(least);
            if (least == channel) return;
            Voice * silent[1];
            // The silent voice is taken first, so that the channel losing its voices always has a
            // replacement. Only after it has moved can the second AllocateVoices get what it gave
            // up. If no silent voice is free, nothing has changed yet.
            if (emulated->pool2d->Allocate(silent, 1, false, &count)) return;
            least->MoveToVoices(silent, 1);
            if (AllocateVoices(nullptr, channel->voices[0]->mode, voices, &count, true)) return;
        }
        channel->MoveToVoices(voices, count);
    }
}

}  // namespace qmix
