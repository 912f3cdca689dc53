// Assigns channels and voices to sounds.
#include "qmix/mix/voicesoftware.h"
#include "qmix/sound/stream.h"
#include <algorithm>

namespace qmix {

AudioResult SystemI::StopSound(SoundI * sound) {
    for (ChannelSlot & channel : channels)
        if (channel.voiceCount && channel.sound == sound) channel.Stop();
    return RESULT_OK;
}

static SampleSound * GetSample(SoundI * sound) {  // the samples that voices play; null for a unit
    return sound && sound->IsStream() ? static_cast<StreamSound *>(sound)->ring.get()
                                      : dynamic_cast<SampleSound *>(sound);
}

// Hardware sounds play on the device's voices, all others on the mixer's.
ChannelPool * SystemI::GetVoicePool(SoundI * sound, u32 mode) {
    const SampleSound * const sample = GetSample(sound);
    if (sample && sample->mode & AUDIO_HARDWARE) return output->GetPool(mode);
    return software ? software->GetPool(mode) : nullptr;
}

// Allocates an emulated voice if all others are in use. With INCLUDE_RESERVED it fails instead.
AudioResult SystemI::AllocateVoices(SoundI * sound, u32 mode, Voice ** voices, u32 * count,
                                    ReservedVoices reserved) {
    const SampleSound * const sample = GetSample(sound);
    ChannelPool * const pool = GetVoicePool(sound, mode);
    const u32 voicesNeeded = sample ? sample->GetChannelSampleCount() : 1;
    AudioResult result =
        pool ? pool->Allocate(voices, voicesNeeded, reserved, count) : RESULT_NO_FREE_CHANNEL;
    if (!result && sound && sound->IsStream()) {
        StreamVoice & stream = *static_cast<StreamSound *>(sound)->voice;
        stream.SetRingVoices(voices, *count);
        voices[0] = &stream;
        *count = 1;
    }
    // If no voice is free, an emulated one keeps the position of the inaudible sound.
    return result && reserved == SKIP_RESERVED
               ? emulated->GetPool(mode)->Allocate(voices, 1, SKIP_RESERVED, count)
               : result;
}

AudioResult SystemI::AllocateChannel(i32 channelIndex, ChannelSlot ** channel) {
    if (channelIndex == AUDIO_ANY_CHANNEL) {
        *channel = freeChannels.Head();
        if (!*channel) *channel = channelsByImportance.Tail();  // replaces the least important sound
        if (!*channel) return RESULT_NO_FREE_CHANNEL;
    } else {
        if (channelIndex < 0 || static_cast<u32>(channelIndex) >= channelCount) return RESULT_BAD_ARGUMENT;
        *channel = &channels[static_cast<u32>(channelIndex)];
    }
    if ((*channel)->voiceCount) (*channel)->Stop();
    (*channel)->link.Unlink();
    return RESULT_OK;
}

// Plays a sound or a unit: finds a channel and voices for it, and gives the channel a new handle.
template <class Start>
AudioResult SystemI::Play(i32 channelIndex, SoundI * sound, u32 mode, AudioChannel * handle,
                          const Start & start) {
    ChannelSlot * channel = nullptr;
    const bool isSameChannel =
        channelIndex == AUDIO_SAME_CHANNEL && handle && !ChannelFromHandle(*handle, &channel);
    if (isSameChannel)
        channelIndex = static_cast<i32>(channel->index);
    else if (channelIndex == AUDIO_SAME_CHANNEL)
        channelIndex = AUDIO_ANY_CHANNEL;
    const AudioChannel oldHandle = isSameChannel ? *handle : AUDIO_NO_CHANNEL;
    if (handle) *handle = AUDIO_NO_CHANNEL;
    if (sound && sound->IsStream()) StopSound(sound);  // a stream plays on one channel at a time
    AudioResult result = AllocateChannel(channelIndex, &channel);
    if (result) return result;
    Voice * voices[MAX_CHANNEL_VOICES];
    u32 count = 0;
    result = AllocateVoices(sound, mode, voices, &count, SKIP_RESERVED);
    if (!result) {
        channel->SetVoices(voices, count);
        result = start(channel);
        if (result) channel->Stop();
    } else
        freeChannels.LinkHead(channel);
    if (result) return result;
    channel->UpdateAudibility();
    const u32 playCount = (static_cast<u32>(channel->handle) + 1) & CHANNEL_PLAY_MASK;
    const u32 nextPlayCount = playCount ? playCount : 1;
    channel->playHandle =
        isSameChannel ? oldHandle
                      : static_cast<AudioChannel>(index << CHANNEL_SYSTEM_SHIFT |
                                                  channel->index << CHANNEL_INDEX_SHIFT | nextPlayCount);
    channel->handle = channel->playHandle;
    if (handle) *handle = channel->handle;
    return RESULT_OK;
}

AudioResult SystemI::PlaySound(i32 channelIndex, SoundI * sound, bool paused, AudioChannel * handle) {
    bool isSilent = false;
    AudioResult result = !initialised                      ? RESULT_NOT_INITIALISED
                         : !sound                          ? RESULT_BAD_ARGUMENT
                         : sound->openState != SOUND_READY ? RESULT_STILL_OPENING
                                                           : RESULT_OK;
    if (!result) result = ApplySoundGroupLimit(sound->group, &isSilent, &channelIndex);
    if (result) {
        if (handle) *handle = AUDIO_NO_CHANNEL;
        return result;
    }
    return Play(channelIndex, sound, sound->mode, handle, [&](ChannelSlot * channel) {
        return channel->PlaySound(sound, {.isPaused = paused, .isSilent = isSilent});
    });
}

AudioResult SystemI::PlayDsp(i32 channelIndex, DSPI * unit, bool paused, AudioChannel * handle) {
    if (!initialised) return RESULT_NOT_INITIALISED;
    if (!unit) return RESULT_BAD_ARGUMENT;
    const auto isPlayingUnit = [&](const ChannelSlot & channel) {
        return channel.voiceCount && channel.voices[0]->dsp == unit;
    };
    return Play(channelIndex, nullptr, AUDIO_2D | AUDIO_SOFTWARE, handle, [&](ChannelSlot * channel) {
        // Channels have different speeds, but a unit has only one.
        return std::ranges::any_of(channels, isPlayingUnit) ? RESULT_BAD_CONNECTION
                                                            : channel->PlayDsp(unit, {.isPaused = paused});
    });
}

AudioResult SystemI::StopDsp(DSPI * unit) {
    for (ChannelSlot & channel : channels) {
        if (channel.voiceCount && channel.voices[0]->dsp == unit) channel.Stop();
        channel.RemoveDsp(unit);
    }
    return RESULT_OK;
}

// Gives voices to the most important virtual channels, if necessary from the least important channels in the same
// pool.
void SystemI::UpdateVirtualChannels() {
    if (!emulated || !emulated->pool2d->playingCount) return;
    for (ChannelSlot * channel = channelsByImportance.Head(); channel;
         channel = channelsByImportance.Next(channel)) {
        if (!channel->IsVirtual() || channel->silentVirtual) continue;
        bool isPlaying = false;
        channel->voices[0]->IsPlaying(&isPlaying);
        if (!isPlaying) continue;  // finished: only its effects still ring out
        SoundI * const sound = channel->voices[0]->sound;
        const u32 mode = channel->voices[0]->mode;
        Voice * voices[MAX_CHANNEL_VOICES];
        u32 count = 0;
        if (AllocateVoices(sound, mode, voices, &count, INCLUDE_RESERVED)) {
            const ChannelPool * const pool = GetVoicePool(sound, mode);
            // The least important audible channel gives up its voices.
            ChannelSlot * leastImportant = channelsByImportance.Tail();
            while (leastImportant != channel && !leastImportant->IsFromPool(pool))
                leastImportant = channelsByImportance.Prev(leastImportant);
            if (leastImportant == channel) continue;
            Voice * emulatedVoice[1];
            if (emulated->pool2d->Allocate(emulatedVoice, 1, SKIP_RESERVED, &count)) return;
            leastImportant->MoveToVoices(emulatedVoice, 1);
            if (AllocateVoices(sound, mode, voices, &count, INCLUDE_RESERVED)) return;
        }
        channel->MoveToVoices(voices, count);
    }
}

}  // namespace qmix
