// The functions of qmix.h: each validates its handle, and calls the method of the object.
#include "qmix/qmix.h"
#include "qmix/system.h"

namespace qmix {

// Turns the public C-style calls into calls on live objects, and returns a result code where a
// handle fails. The shared state is one table of systems: creating fills a slot, releasing empties
// it. System pointers are looked up in that table, channel handles are decoded into a slot of it
// and then a channel, and sounds are tested with SoundIsAlive. The table has no lock, so it relies
// on the rule in qmix.h that calls must not overlap. Sample voices and mix buffer sizes are stored
// directly in the system's settings, and are refused once it is initialised.
constexpr u32 MAX_SYSTEMS = 15;
static SystemI * s_systems[MAX_SYSTEMS + 1];  // by SystemI::index; 0 is unused

// A null argument also gives null, because empty slots are skipped before the comparison. Callers
// use the result as a yes or no, and must have it before they read any member through their own
// pointer.
static SystemI * FindSystem(SystemI * system) {  // null if it was released: the pointer is only compared
    for (SystemI * const candidate : s_systems)
        if (candidate && candidate == system) return candidate;
    return nullptr;
}

// Decodes a handle from the top down: system, channel index, then play counter. On failure
// *channel is null, so callers must test the result before they use the slot.
AudioResult ChannelFromHandle(AudioChannel handle, ChannelSlot ** channel) {
    *channel = nullptr;
    // AUDIO_NO_CHANNEL is 0 and therefore selects slot 0, which is never filled; it ends as
    // RESULT_BAD_HANDLE.
    SystemI * const system = s_systems[handle >> CHANNEL_SYSTEM_SHIFT];
    const u32 index = handle >> CHANNEL_INDEX_SHIFT & CHANNEL_INDEX_MASK;
    if (!system) return RESULT_BAD_HANDLE;
    if (!system->initialised) return RESULT_NOT_INITIALISED;
    if (index >= system->channelCount) return RESULT_BAD_HANDLE;
    ChannelSlot & slot = system->channels[index];
    // A play counter of 0 skips this comparison, which is how handles from AudioSystemGetChannel
    // keep working whatever the channel plays.
    if ((handle & CHANNEL_PLAY_MASK) && handle != slot.handle) {
        // Unsigned subtraction with the mask gives the distance between the counters even after
        // the counter has wrapped. With 5 in the handle, a slot at 6 gives 1 and
        // RESULT_BAD_HANDLE; a slot at 8 gives 3 and RESULT_CHANNEL_REUSED.
        const u32 laterPlays = (slot.handle - handle) & CHANNEL_PLAY_MASK;
        return laterPlays < 2 ? RESULT_BAD_HANDLE : RESULT_CHANNEL_REUSED;
    }
    *channel = &slot;
    return RESULT_OK;
}

}  // namespace qmix

using namespace qmix;

AudioResult AudioSystemCreate(AudioSystem ** system) {
    if (!system) return RESULT_BAD_ARGUMENT;
    *system = nullptr;
    // Takes the lowest free slot, so the index of a released system is used again. Starting at 1
    // keeps slot 0 empty, on which the rejection of AUDIO_NO_CHANNEL depends.
    for (u32 i = 1; i <= MAX_SYSTEMS; ++i)
        if (!s_systems[i]) {
            *system = s_systems[i] = new SystemI;
            // The index must match the slot: AudioSystemRelease clears the table by it, and
            // channel handles carry it.
            s_systems[i]->index = i;
            return RESULT_OK;
        }
    return RESULT_OUT_OF_MEMORY;
}

AudioResult AudioSystemRelease(AudioSystem * system) {
    if (!FindSystem(system)) return RESULT_BAD_HANDLE;
    // The slot is emptied while the index can still be read. During the destructor, channel
    // handles of this system already fail with RESULT_BAD_HANDLE.
    s_systems[system->index] = nullptr;
    delete system;
    return RESULT_OK;
}

AudioResult AudioSystemSelectOutput(AudioSystem * system, AudioOutputType type) {
    return FindSystem(system) ? system->SelectOutput(type) : RESULT_BAD_HANDLE;
}

AudioResult AudioSystemGetDriverCount(AudioSystem * system, u32 * count) {
    if (!FindSystem(system)) return RESULT_BAD_HANDLE;
    return count ? system->GetDriverCount(count) : RESULT_BAD_ARGUMENT;
}

AudioResult AudioSystemGetDriverInfo(AudioSystem * system, u32 driver, char * name, u32 nameBytes,
                                     AudioGuid * guid) {
    return FindSystem(system) ? system->GetDriverInfo(driver, name, nameBytes, guid) : RESULT_BAD_HANDLE;
}

AudioResult AudioSystemGetDriverCaps(AudioSystem * system, u32 driver, u32 * caps, u32 * minRate,
                                     u32 * maxRate, AudioSpeakerMode * speakers) {
    if (!FindSystem(system)) return RESULT_BAD_HANDLE;
    OutputCaps driverCaps;
    const AudioResult result = system->GetDriverCaps(driver, &driverCaps);
    // The outputs are optional, and are written even if the query failed; only the returned result
    // tells whether they describe the driver.
    if (caps) *caps = driverCaps.flags;
    if (minRate) *minRate = driverCaps.minRate;
    if (maxRate) *maxRate = driverCaps.maxRate;
    if (speakers) *speakers = driverCaps.speakers;
    return result;
}

AudioResult AudioSystemGetDriver(AudioSystem * system, u32 * driver) {
    if (!FindSystem(system)) return RESULT_BAD_HANDLE;
    if (!driver) return RESULT_BAD_ARGUMENT;
    *driver = system->settings.driver;
    return RESULT_OK;
}

AudioResult AudioSystemSetSoftwareChannels(AudioSystem * system, u32 voices) {
    if (!FindSystem(system)) return RESULT_BAD_HANDLE;
    if (system->initialised) return RESULT_ALREADY_STARTED;
    // 0 is accepted, and 4096 is the highest count allowed.
    if (voices > 4096) return RESULT_BAD_ARGUMENT;
    system->settings.softwareVoices = voices;
    return RESULT_OK;
}

AudioResult AudioSystemSetMixBuffer(AudioSystem * system, u32 blockSamples, u32 blocks) {
    if (!FindSystem(system)) return RESULT_BAD_HANDLE;
    if (system->initialised) return RESULT_ALREADY_STARTED;
    // Both values are checked before either is stored, so a refused call leaves the old pair
    // intact. The limits keep their product at or below 65536 * 1024 = 67,108,864, which fits in a
    // u32.
    if (!blockSamples || blockSamples > 65536 || blocks < 2 || blocks > 1024) return RESULT_BAD_ARGUMENT;
    system->settings.blockSamples = blockSamples;
    system->settings.blocks = blocks;
    return RESULT_OK;
}

AudioResult AudioSystemSetSpeakerMode(AudioSystem * system, AudioSpeakerMode mode) {
    return FindSystem(system) ? system->SetSpeakerMode(mode) : RESULT_BAD_HANDLE;
}

AudioResult AudioSystemInit(AudioSystem * system, u32 maxChannels, u32 flags, void * driverData) {
    return FindSystem(system) ? system->Init(maxChannels, flags, driverData) : RESULT_BAD_HANDLE;
}

AudioResult AudioSystemUpdate(AudioSystem * system) {
    return FindSystem(system) ? system->Update() : RESULT_BAD_HANDLE;
}

AudioResult AudioSystemSet3DSettings(AudioSystem * system, f32 doppler, f32 unitsPerMetre, f32 rolloff) {
    return FindSystem(system) ? system->Set3DSettings(doppler, unitsPerMetre, rolloff) : RESULT_BAD_HANDLE;
}

AudioResult AudioSystemSet3DListener(AudioSystem * system, u32 listener, const Coord3f * position,
                                     const Coord3f * velocity, const Coord3f * forward, const Coord3f * up) {
    return FindSystem(system) ? system->Set3DListener(listener, position, velocity, forward, up)
                              : RESULT_BAD_HANDLE;
}

AudioResult AudioSystemGetHardwareChannels(AudioSystem * system, u32 * count2d, u32 * count3d, u32 * total) {
    if (!FindSystem(system)) return RESULT_BAD_HANDLE;
    const Output * const output = system->output;
    OutputCaps caps;  // capabilities of the device, until the output has created its voices
    if (!system->initialised) system->GetDriverCaps(system->settings.driver, &caps);
    // The two kinds are decided separately: an existing pool gives its real count, otherwise the
    // value in caps counts. After initialisation caps is not queried, so a kind without a pool
    // reports the initial value of OutputCaps.
    const u32 voices2d = output && output->pool2d ? output->pool2d->GetCount() : caps.voices2d;
    const u32 voices3d = output && output->pool3d ? output->pool3d->GetCount() : caps.voices3d;
    if (count2d) *count2d = voices2d;
    if (count3d) *count3d = voices3d;
    if (total) *total = voices2d + voices3d;
    return RESULT_OK;
}

AudioResult AudioSystemCreateSound(AudioSystem * system, const void * nameOrData, u32 mode,
                                   const AudioExtraInfo * info, AudioSound ** sound) {
    return FindSystem(system) ? system->CreateSound(nameOrData, mode, info, sound) : RESULT_BAD_HANDLE;
}

AudioResult AudioSystemPlaySound(AudioSystem * system, i32 channelIndex, AudioSound * sound, bool paused,
                                 AudioChannel * channel) {
    return FindSystem(system) ? system->PlaySound(channelIndex, sound, paused, channel) : RESULT_BAD_HANDLE;
}

AudioResult AudioSystemGetChannel(AudioSystem * system, u32 index, AudioChannel * channel) {
    if (!FindSystem(system)) return RESULT_BAD_HANDLE;
    // ChannelFromHandle applies the same limit to the index, so a handle made here passes that
    // test while channelCount stays the same.
    if (!channel || index >= system->channelCount) return RESULT_BAD_ARGUMENT;
    // A handle without a play counter matches any sound on the channel.
    *channel =
        static_cast<AudioChannel>(system->index << CHANNEL_SYSTEM_SHIFT | index << CHANNEL_INDEX_SHIFT);
    return RESULT_OK;
}

AudioResult AudioSoundRelease(AudioSound * sound) {
    return SoundIsAlive(sound) ? sound->Release() : RESULT_BAD_HANDLE;
}

AudioResult AudioSoundLock(AudioSound * sound, u32 offset, u32 length, void ** data1, void ** data2,
                           u32 * length1, u32 * length2) {
    if (!SoundIsAlive(sound)) return RESULT_BAD_HANDLE;
    // The state is read only after the sound is known to be alive. Every state other than
    // SOUND_READY gives RESULT_STILL_OPENING.
    return sound->openState == SOUND_READY ? sound->Lock(offset, length, data1, data2, length1, length2)
                                           : RESULT_STILL_OPENING;
}

AudioResult AudioSoundUnlock(AudioSound * sound, void * data1, void * data2, u32 length1, u32 length2) {
    if (!SoundIsAlive(sound)) return RESULT_BAD_HANDLE;
    return sound->openState == SOUND_READY ? sound->Unlock(data1, data2, length1, length2)
                                           : RESULT_STILL_OPENING;
}

// Common path of the channel functions: the call runs only if the handle resolves, otherwise the
// error of ChannelFromHandle is returned unchanged. RESULT_OK is 0, so a nonzero result means
// failure. The call runs before this returns, which is why the lambdas may capture parameters by
// reference.
template <class Call>
static AudioResult CallWithChannel(AudioChannel handle, const Call & call) {
    ChannelSlot * channel;
    const AudioResult result = ChannelFromHandle(handle, &channel);
    return result ? result : call(*channel);
}

AudioResult AudioChannelStop(AudioChannel channel) {
    return CallWithChannel(channel, [](ChannelSlot & slot) { return slot.Stop(); });
}
AudioResult AudioChannelSetPaused(AudioChannel channel, bool paused) {
    return CallWithChannel(channel, [&](ChannelSlot & slot) { return slot.SetPaused(paused); });
}
// The value reaches the slot as it was passed; this layer does not enforce the range given in
// qmix.h. The same holds for frequency and pan.
AudioResult AudioChannelSetVolume(AudioChannel channel, f32 volume) {
    return CallWithChannel(channel, [&](ChannelSlot & slot) { return slot.SetVolume(volume); });
}
AudioResult AudioChannelSetFrequency(AudioChannel channel, f32 hertz) {
    return CallWithChannel(channel, [&](ChannelSlot & slot) { return slot.SetFrequency(hertz); });
}
AudioResult AudioChannelSetPan(AudioChannel channel, f32 pan) {
    return CallWithChannel(channel, [&](ChannelSlot & slot) { return slot.SetPan(pan); });
}
AudioResult AudioChannelGetPosition(AudioChannel channel, u32 * position, AudioUnit unit) {
    // The pointer is tested before the handle, because the position is set to 0 first. A caller
    // with an outdated handle thus reads 0 along with the error.
    if (!position) return RESULT_BAD_ARGUMENT;
    *position = 0;
    return CallWithChannel(channel, [&](ChannelSlot & slot) { return slot.GetPosition(position, unit); });
}
AudioResult AudioChannelSet3DAttributes(AudioChannel channel, const Coord3f * position,
                                        const Coord3f * velocity) {
    return CallWithChannel(channel,
                           [&](ChannelSlot & slot) { return slot.Set3DAttributes(position, velocity); });
}
AudioResult AudioChannelSet3DMinMaxDistance(AudioChannel channel, f32 min, f32 max) {
    return CallWithChannel(channel, [&](ChannelSlot & slot) { return slot.Set3DMinMaxDistance(min, max); });
}
AudioResult AudioChannelIsPlaying(AudioChannel channel, bool * playing) {
    // The answer is preset to false, so a handle whose channel has moved on to another sound reads
    // as not playing, although the result is an error.
    if (!playing) return RESULT_BAD_ARGUMENT;
    *playing = false;
    return CallWithChannel(channel, [&](ChannelSlot & slot) { return slot.IsPlaying(playing); });
}
AudioResult AudioChannelSetLoopCount(AudioChannel channel, i32 count) {
    return CallWithChannel(channel, [&](ChannelSlot & slot) { return slot.SetLoopCount(count); });
}
