// Sound groups limit how many of their sounds are audible at once.
#include "qmix/system.h"
#include <algorithm>
#include <cstdio>

namespace qmix {

AudioResult SystemI::CreateSoundGroup(const char * name, SoundGroupI ** group) {
    if (!group) return RESULT_BAD_ARGUMENT;
    *group = new SoundGroupI;
    (*group)->system = this;
    std::snprintf((*group)->name, sizeof((*group)->name), "%s", name ? name : "");
    const CritSectGuard guard(&soundListLock);
    soundGroups.LinkHead(*group);
    return RESULT_OK;
}

void SystemI::ReleaseSoundGroup(SoundGroupI * group) {
    {
        const CritSectGuard guard(&soundListLock);
        for (SoundI * const sound : sounds)
            if (sound->group == group) sound->group = nullptr;
    }
    delete group;
}

u32 SoundGroupI::GetPlayingCount() const {
    const CritSectGuard guard(&system->soundListLock);
    u32 count = 0;
    for (const SoundI * const sound : system->sounds)
        if (sound->group == this) count += sound->playingCount;
    return count;
}

// Applies the limit of a group to a new sound: it fails, starts silently, or replaces the least important one on its
// channel.
AudioResult SystemI::ApplySoundGroupLimit(const SoundGroupI * group, bool * silent, i32 * channelIndex) {
    *silent = false;
    if (!group || group->maxAudible < 0 || group->GetPlayingCount() < static_cast<u32>(group->maxAudible))
        return RESULT_OK;
    if (group->limitAction == SOUND_GROUP_FAIL) return RESULT_GROUP_FULL;
    *silent = group->limitAction == SOUND_GROUP_MUTE;
    if (*silent) return RESULT_OK;
    for (const ChannelSlot * channel = channelsByImportance.Tail(); channel;
         channel = channelsByImportance.Prev(channel))
        if (channel->voiceCount && channel->voices[0]->sound && channel->voices[0]->sound->group == group) {
            *channelIndex = static_cast<i32>(channel->index);  // replaces the least important sound
            break;
        }
    return RESULT_OK;
}

// The most important sounds of a group are audible; the others fade out, and can fade in again.
void SystemI::UpdateSoundGroups(u32 elapsedMs) {
    for (SoundGroupI * const group : soundGroups) {
        if (group->limitAction != SOUND_GROUP_MUTE || group->maxAudible < 0) continue;
        i32 rank = 0;
        for (ChannelSlot * channel = channelsByImportance.Head(); channel;
             channel = channelsByImportance.Next(channel)) {
            if (!channel->voiceCount || !channel->voices[0]->sound ||
                channel->voices[0]->sound->group != group)
                continue;
            const f32 target = ++rank > group->maxAudible ? 0 : 1;
            if (channel->groupFade == target) continue;
            const f32 maxChange =
                group->fadeSeconds >= 0.001f ? static_cast<f32>(elapsedMs) / (group->fadeSeconds * 1000) : 1;
            channel->groupFade += std::clamp(target - channel->groupFade, -maxChange, maxChange);
            channel->SetVolume(channel->volume);  // applies the fade
        }
    }
}

}  // namespace qmix
