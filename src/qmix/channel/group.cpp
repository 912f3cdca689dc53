/*
 * Applies volume, pitch, pause and mute to trees of channel groups, and connects the groups' units
 * in the same tree shape. A setter stores the group's own value, then calls itself on the children
 * with their own values, so a change runs from the group down to its channels. Volume and pitch
 * are cached as products, while pause and mute are looked up through the parents on demand.
 */
#include "qmix/system.h"
#include <cstdio>

namespace qmix {

bool ChannelGroupI::IsPaused() const { return m_paused || (parent && parent->IsPaused()); }
bool ChannelGroupI::IsMuted() const { return m_muted || (parent && parent->IsMuted()); }

void ChannelGroupI::SetVolume(f32 volume) {
    m_volume = volume;
    // Must be set before the loops, because the children multiply by it: an effective 0.5 here and
    // 0.5 in a child give the child 0.25.
    effectiveVolume = volume * (parent ? parent->effectiveVolume : 1);
    for (ChannelGroupI * const child : children) child->SetVolume(child->m_volume);
    for (ChannelSlot * const channel : channels)
        channel->SetVolume(channel->volume);  // multiplied by effectiveVolume
}

void ChannelGroupI::SetPitch(f32 pitch) {
    m_pitch = pitch;
    effectivePitch = pitch * (parent ? parent->effectivePitch : 1);
    for (ChannelGroupI * const child : children) child->SetPitch(child->m_pitch);
    for (ChannelSlot * const channel : channels)
        channel->SetFrequency(channel->frequency);  // multiplied by effectivePitch
}

void ChannelGroupI::SetPaused(bool paused) {
    m_paused = paused;
    // The child keeps its own flag, so resuming the parent does not resume a child that was paused
    // itself.
    for (ChannelGroupI * const child : children) child->SetPaused(child->m_paused);
    for (ChannelSlot * const channel : channels) channel->SetPaused(channel->paused);
}

void ChannelGroupI::SetMute(bool mute) {
    m_muted = mute;
    for (ChannelGroupI * const child : children) child->SetMute(child->m_muted);
    for (ChannelSlot * const channel : channels) channel->SetVolume(channel->volume);  // applies the muting
}

AudioResult ChannelGroupI::AddGroup(ChannelGroupI * child) {
    if (!child) return RESULT_BAD_ARGUMENT;
    for (const ChannelGroupI * ancestor = this; ancestor; ancestor = ancestor->parent)
        if (ancestor == child) return RESULT_BAD_ARGUMENT;  // a group cannot contain itself
    children.LinkTail(child);
    child->parent = this;
    child->unit->DisconnectOutputs();
    const AudioResult result = unit->AddInput(child->unit);
    // The child's own values stay the same, but their products must be recomputed with the new
    // parent.
    child->SetVolume(child->m_volume);
    child->SetPitch(child->m_pitch);
    child->SetPaused(child->m_paused);
    return result;
}

AudioResult ChannelGroupI::Release() {
    ChannelGroupI * const master = system->masterGroup;
    if (this == master && system->initialised) return RESULT_BAD_HANDLE;
    // Each call must take the head out of this group's list, or the loops would not end.
    if (this != master) {
        while (!channels.IsEmpty()) channels.Head()->SetChannelGroup(master);
        while (!children.IsEmpty()) master->AddGroup(children.Head());
    }
    unit->Detach();
    delete unit;
    delete this;
    return RESULT_OK;
}

AudioResult SystemI::CreateChannelGroup(const char * name, ChannelGroupI ** group) {
    if (!group) return RESULT_BAD_ARGUMENT;
    *group = new ChannelGroupI;
    std::snprintf((*group)->name, sizeof((*group)->name), "%s", name ? name : "");
    (*group)->system = this;
    // Equal only if the caller passes masterGroup itself as the destination, so the master stays
    // out of the list.
    if (*group != masterGroup) groups.LinkTail(*group);
    (*group)->unit = new DSPFilter(this, nullptr);
    (*group)->unit->SetActive(true);
    std::snprintf((*group)->unitName, sizeof((*group)->unitName), "ChannelGroup:%.18s", (*group)->name);
    (*group)->unit->SetName((*group)->unitName);
    return graph.groups->AddInput((*group)->unit);
}

}  // namespace qmix
