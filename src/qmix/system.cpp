/*
 * Runs the life cycle of the sound system around one output. Speaker mode, output type and driver
 * are chosen first; Init then builds the graph, channels, voice pools and threads on them, and
 * Close takes these down in a fixed order. While running, Update moves channels, groups and zones
 * forward by the elapsed time, and FillRing carries blocks from the graph into the ring of a
 * polled output. Streams are decoded by their own thread, or by Update if that thread is not
 * running. The `initialised` flag separates the phases: some settings are refused once it is set,
 * and Close does nothing before.
 */
#include "qmix/system.h"
#include "base/os/system/exetime.h"
#include "qmix/mix/voicesoftware.h"
#include "qmix/sound/loader.h"
#include <algorithm>
#include <cmath>

namespace qmix {

constexpr u32 MAX_SYSTEM_CHANNELS = 4095;

namespace {
struct SpeakerPosition {
    f32 x, y;
};
}  // namespace
// Indexed by speaker, with x to the right and y to the front. The subwoofer at index 3 sits at the
// origin as it has no direction.
static constexpr SpeakerPosition SPEAKER_POSITIONS[MAX_SPEAKERS] = {{-1, 1},  {1, 1},  {0, 1},  {0, 0},
                                                                    {-1, -1}, {1, -1}, {-1, 0}, {1, 0}};

struct SpeakerSet {
    u32 channels;
    u32 activeMask;  // one bit per speaker
};
// Indexed by AudioSpeakerMode. Bit 3, the subwoofer, is clear in every mask, so 5 and 6 channels
// share 0x37: bits 0, 1, 2, 4 and 5. The last entry has five active speakers but puts out only 2
// channels.
static constexpr SpeakerSet SPEAKER_SETS[] = {{0, 0},    {1, 0},    {2, 0x03}, {4, 0x33},
                                              {5, 0x37}, {6, 0x37}, {8, 0xF7}, {2, 0x37}};

SystemI::SystemI() : outputs(OUTPUTS), codecs(CODECS), effects(EFFECTS) {
    SetSpeakerMode(AUDIO_SPEAKERS_STEREO);
}

SystemI::~SystemI() {
    Close();
    while (!soundGroups.IsEmpty()) ReleaseSoundGroup(soundGroups.Head());
    for (SoundI * const sound : sounds) sound->system = nullptr;  // their owners release them later
    delete output;
}

// The ring holds pointers into `speakers`, ordered clockwise from the front. It must be rebuilt
// after each change of an angle or active flag.
void SystemI::SortSpeakers() {
    speakerRingCount = 0;
    for (const Speaker & speaker : speakers)
        if (speaker.active && speaker.index != SUBWOOFER) speakerRing[speakerRingCount++] = &speaker;
    std::stable_sort(speakerRing, speakerRing + speakerRingCount,
                     [](const Speaker * a, const Speaker * b) { return a->angle < b->angle; });
}

AudioResult SystemI::SetSpeakerPosition(u32 speaker, f32 x, f32 y, bool active) {
    if (speaker >= MAX_SPEAKERS) return RESULT_BAD_ARGUMENT;
    constexpr f32 DEGREES_PER_RADIAN = 57.29578f;
    // Passing x before y measures the angle clockwise from the front: (1, 1) gives 45, and (-1, 1)
    // gives -45, which is stored as 315.
    const i32 angle =
        x == 0 && y == 0 ? 0 : static_cast<i32>(std::lround(std::atan2(x, y) * DEGREES_PER_RADIAN));
    speakers[speaker] = {speaker, x, y, active, static_cast<u32>((angle + 360) % 360)};
    SortSpeakers();
    return RESULT_OK;
}

AudioResult SystemI::SetSpeakerMode(AudioSpeakerMode mode) {
    if (initialised) return RESULT_ALREADY_STARTED;
    if (mode > AUDIO_SPEAKERS_ENCODED) return RESULT_BAD_ARGUMENT;
    settings.speakers = mode;
    // Raw mode keeps the channel count and speaker positions that are already set.
    if (mode == AUDIO_SPEAKERS_RAW) return RESULT_OK;
    settings.outputChannels = SPEAKER_SETS[mode].channels;
    for (u32 i = 0; i < MAX_SPEAKERS; ++i)
        SetSpeakerPosition(i, SPEAKER_POSITIONS[i].x, SPEAKER_POSITIONS[i].y,
                           SPEAKER_SETS[mode].activeMask >> i & 1);
    if (mode == AUDIO_SPEAKERS_STEREO) {  // beside the listener
        // The angles become 270 and 90 instead of 315 and 45, so speaker 1 comes first in the
        // ring.
        SetSpeakerPosition(0, -1, 0);
        SetSpeakerPosition(1, 1, 0);
    }
    return RESULT_OK;
}

// The old output is deleted only once a plug-in of the wanted type is found, so a failed call
// leaves it in place.
AudioResult SystemI::SelectOutput(AudioOutputType type) {
    if (initialised) return RESULT_ALREADY_STARTED;
    if (type == AUDIO_OUTPUT_AUTO) type = AUDIO_OUTPUT_WASAPI;
    if (output && output->GetDescription()->type == type) return RESULT_OK;
    for (const OutputDescription * const description : outputs)
        if (description->type == type) {
            delete output;
            output = description->create();
            output->system = this;
            settings.outputType = type;
            return RESULT_OK;
        }
    return RESULT_NO_PLUGIN;
}

AudioResult SystemI::GetDriverCount(u32 * count) {
    // Creates the output on demand, so that drivers can be listed before Init.
    const AudioResult result = output ? RESULT_OK : SelectOutput(settings.outputType);
    return result ? result : output->GetDriverCount(count);
}

AudioResult SystemI::GetDriverInfo(u32 driver, char * name, u32 nameBytes, AudioGuid * guid) {
    u32 count = 0;
    const AudioResult result = GetDriverCount(&count);
    if (result) return result;
    return driver < count ? output->GetDriverInfo(driver, name, nameBytes, guid) : RESULT_BAD_ARGUMENT;
}

AudioResult SystemI::GetDriverCaps(u32 driver, OutputCaps * caps) {
    if (initialised) return RESULT_ALREADY_STARTED;
    u32 count = 0;
    const AudioResult result = GetDriverCount(&count);
    if (result) return result;
    return driver < count ? output->GetDriverCaps(driver, caps) : RESULT_BAD_ARGUMENT;
}

AudioResult SystemI::Init(u32 maxChannels, u32 newFlags, void * driverData) {
    if (maxChannels > MAX_SYSTEM_CHANNELS) return RESULT_BAD_ARGUMENT;
    if (initialised) Close();
    AudioResult result = output ? RESULT_OK : SelectOutput(settings.outputType);
    if (result) return result;
    flags = newFlags;
    // The output may change this format to what the device supports. The rate, sample format and
    // speaker mode are copied back below, because mixing and timing work from `settings`.
    m_format = {settings.rate,     settings.format,       settings.outputChannels,
                settings.speakers, settings.blockSamples, settings.blocks};
    result = output->Init(settings.driver, flags, &m_format, driverData);
    if (result) {
        // SystemI::Close would return at once here, as `initialised` is still false, so the output
        // is closed directly.
        output->Close();
        return result;
    }
    // Has to happen before `initialised` is set, since SetSpeakerMode refuses to work after that.
    if (m_format.speakers != settings.speakers) SetSpeakerMode(m_format.speakers);
    settings.rate = m_format.rate;
    settings.format = m_format.format;
    // Inputs may have at least as many channels as the output: 8 output channels raise the default
    // of 6 to 8.
    settings.maxInputChannels = std::max(settings.maxInputChannels, settings.outputChannels);

    graph.Init(this);
    CreateChannelGroup("QMIX master group", &masterGroup);
    // Sized once for the whole run: the free list links the slots by address, so the vector must
    // not be resized while the system is running.
    channels = std::vector<ChannelSlot>(maxChannels);
    for (u32 i = 0; i < maxChannels; ++i) {
        channels[i].index = i;
        channels[i].system = this;
        channels[i].handle = channels[i].playHandle =
            static_cast<AudioChannel>(index << CHANNEL_SYSTEM_SHIFT | i << CHANNEL_INDEX_SHIFT);
        freeChannels.LinkHead(&channels[i]);
    }
    channelCount = maxChannels;
    if (!(flags & AUDIO_INIT_NO_SOFTWARE)) software = OutputCreateSoftware(this, settings.softwareVoices);
    if (maxChannels) emulated = OutputCreateEmulated(this, maxChannels);
    reverb.Init(this, REVERB_NO_ZONE);
    reverb3d.Init(this, REVERB_NO_ZONE);
    // Without this thread, Update decodes the streams itself.
    if (!(flags & AUDIO_INIT_STREAMS_BY_UPDATE) && !output->GetDescription()->mixesInUpdate)
        m_streamThread.Start(
            "QMIX stream thread", [](void * param) { static_cast<SystemI *>(param)->UpdateStreams(); }, this,
            10, THREAD_URGENT);
    m_lastUpdateMs = GetTimeMs();
    m_nextBlock = 0;
    // Set before the output starts, so that Close does the full clean-up if one of the next steps
    // fails.
    initialised = true;
    result = output->Start();
    if (!result && output->GetDescription()->polled) {
        // The thread wakes several times per block where it can: 1024 samples at 48000 Hz last 21
        // ms and give a period of 10 ms, 480 samples last 10 ms and give 3 ms. With
        // AUDIO_INIT_MIX_BY_UPDATE the period is 0 and Update wakes the thread.
        const u32 blockMs = settings.blockSamples * 1000 / settings.rate;
        const u32 periodMs = blockMs >= 20 ? 10 : std::max(blockMs / 3, 1u);
        m_mixerThread.Start("QMIX mixer thread", FillRing, this,
                            flags & AUDIO_INIT_MIX_BY_UPDATE ? 0 : periodMs, THREAD_URGENT);
    }
    if (!result && flags & AUDIO_INIT_PROFILER)
        result = Profiler::GetOrCreate(static_cast<u16>(settings.profilerPort), &profiler);
    if (result) Close();
    return result;
}

AudioResult SystemI::Close() {
    if (!initialised) return RESULT_OK;
    StopRecording();  // its sound may have been released when the system starts again
    loader.reset();
    profiler.reset();
    m_mixerThread.Stop();
    output->Stop();  // no thread mixes after this
    m_streamThread.Stop();
    // Channels are stopped while the voice outputs deleted below still exist.
    for (ChannelSlot & channel : channels)
        if (channel.voiceCount) channel.Stop();
    while (!zones.IsEmpty()) ReleaseReverbZone(zones.Head());
    reverb.Release();
    reverb3d.Release();
    delete software;
    delete emulated;
    software = emulated = nullptr;
    initialised = false;
    while (!groups.IsEmpty()) groups.Head()->Release();
    while (!masterGroup->children.IsEmpty()) masterGroup->children.Head()->Release();
    masterGroup->Release();
    masterGroup = nullptr;
    channels.clear();
    channelCount = 0;
    // A failure here is returned only after the graph has been closed too, so the clean-up is
    // always completed.
    const AudioResult result = output->Close();  // its voices may have units in the graph
    graph.Close();
    return result;
}

// Mixes all blocks between the last one that was filled and the one that the device is playing.
void SystemI::FillRing(void * param) {
    SystemI & system = *static_cast<SystemI *>(param);
    const u32 blocks = system.settings.blocks + system.output->extraBlocks,
              blockSamples = system.settings.blockSamples;
    const u32 blockBytes = blockSamples * system.settings.FrameBytes();
    u32 position = 0;
    if (system.output->GetPosition(&position)) return;
    // The position counts samples: 2500 with blocks of 1024 is in block 2. If m_nextBlock is 0,
    // blocks 0 and 1 are filled and the loop stops before block 2.
    const u32 playingBlock = position / blockSamples % blocks;
    while (system.m_nextBlock != playingBlock) {
        // Writes extraBlocks behind the counter. Adding `blocks` first keeps the unsigned
        // difference from wrapping: with 6 blocks, 2 of them extra, counter 1 gives block 5.
        const u32 targetBlock = (system.m_nextBlock + blocks - system.output->extraBlocks) % blocks;
        RingPieces pieces = {};
        // m_nextBlock has not moved yet, so a block that could not be locked is tried again on the
        // next call.
        if (system.output->Lock(targetBlock * blockBytes, blockBytes, &pieces)) return;
        if (pieces.data1) system.graph.Mix(pieces.data1, pieces.length1 / system.settings.FrameBytes());
        system.output->Unlock(pieces);
        system.m_nextBlock = (system.m_nextBlock + 1) % blocks;
    }
}

// An output that mixes in Update has its own clock.
u32 SystemI::GetTimeMs() const {
    // Time then follows the mixed samples: a clock of 96000 at 48000 Hz is 2000 ms, however long
    // the mixing took.
    return output->GetDescription()->mixesInUpdate ? static_cast<u32>(graph.GetClock() * 1000 / settings.rate)
                                                   : ExeTimeGetMs();
}

AudioResult SystemI::Update() {
    if (!initialised) return RESULT_NOT_INITIALISED;
    // If the clock steps back, the elapsed time is 0 instead of a huge unsigned number.
    const u32 nowMs = GetTimeMs(),
              elapsedMs = static_cast<u32>(std::max(ExeTimeDiff(nowMs, m_lastUpdateMs), 0));
    m_lastUpdateMs = nowMs;
    updateTimer.Start();
    UpdateZones();
    for (ChannelSlot & channel : channels) {
        if (!channel.voiceCount) continue;
        channel.Update(elapsedMs);
        if (channel.CountDownEndDelay(elapsedMs)) channel.Stop();
    }
    UpdateVirtualChannels();
    UpdateSoundGroups(elapsedMs);
    if (!m_streamThread.IsRunning()) UpdateStreams();
    // The output may mix in its Update, and that time must not count as update time.
    updateTimer.Pause();
    const AudioResult result = output->Update();
    if (flags & AUDIO_INIT_MIX_BY_UPDATE) m_mixerThread.Wake();
    updateTimer.Resume();
    // Cleared at the end, so that the steps above can still see what Set3DListener changed since
    // the last update.
    for (Listener & listener : listeners) listener.moved = listener.turned = false;
    updateTimer.Stop();
    if (profiler) profiler->Update(this, elapsedMs);
    return result;
}

AudioResult SystemI::Set3DSettings(f32 newDoppler, f32 newUnitsPerMetre, f32 newRolloff) {
    // Negating the whole condition also refuses NaN, for which each comparison is false.
    if (!(newDoppler >= 0 && newUnitsPerMetre > 0 && newRolloff >= 0)) return RESULT_BAD_ARGUMENT;
    doppler = newDoppler;
    unitsPerMetre = newUnitsPerMetre;
    rolloff = newRolloff;
    listeners[0].moved = true;
    return RESULT_OK;
}

AudioResult SystemI::Set3DListener(u32 index, const Coord3f * position, const Coord3f * velocity,
                                   const Coord3f * forward, const Coord3f * up) {
    if (index >= MAX_LISTENERS) return RESULT_BAD_ARGUMENT;
    Listener & listener = listeners[index];
    // A null pointer leaves the value as it is, and an equal value does not raise the flag.
    const auto setIfChanged = [](Coord3f * value, const Coord3f * newValue, bool * changed) {
        if (!newValue || *newValue == *value) return;
        *value = *newValue;
        *changed = true;
    };
    setIfChanged(&listener.position, position, &listener.moved);
    setIfChanged(&listener.velocity, velocity, &listener.moved);
    setIfChanged(&listener.forward, forward, &listener.turned);
    setIfChanged(&listener.up, up, &listener.turned);
    const f32 sign = flags & AUDIO_INIT_RIGHT_HANDED ? -1.0f : 1.0f;
    const Coord3f upAxis = {listener.up.x, listener.up.y, listener.up.z * sign},
                  forwardAxis = {listener.forward.x, listener.forward.y, listener.forward.z * sign};
    // Cross product of up and forward: up (0, 1, 0) and forward (0, 0, 1) give right (1, 0, 0).
    // For right-handed coordinates z is negated first, so that forward (0, 0, -1) gives the same
    // right. The result is not normalised.
    listener.right = {upAxis.y * forwardAxis.z - upAxis.z * forwardAxis.y,
                      upAxis.z * forwardAxis.x - upAxis.x * forwardAxis.z,
                      upAxis.x * forwardAxis.y - upAxis.y * forwardAxis.x};
    return RESULT_OK;
}

AudioResult SystemI::CreateDsp(DSPType type, DSPI ** unit) {
    // The mixer is no plug-in in `effects`: it is a plain DSPFilter without a description.
    if (type == DSP_MIXER) {
        *unit = new DSPFilter(this, nullptr);
        return RESULT_OK;
    }
    for (const DSPDescription * const effect : effects)
        if (effect->type == type) {
            *unit = effect->create(this);
            return RESULT_OK;
        }
    return RESULT_NO_PLUGIN;
}

AudioResult SystemI::CreateDspByDescription(const DSPDescription * description, DSPI ** unit) {
    if (!description || !description->create || !unit) return RESULT_BAD_ARGUMENT;
    if (flags & AUDIO_INIT_NO_SOFTWARE) return RESULT_NO_SOFTWARE_MIXER;
    // The limit is the one that Init may have raised to the number of output channels.
    if (description->channels > settings.maxInputChannels) return RESULT_TOO_MANY_CHANNELS;
    *unit = description->create(this);
    return RESULT_OK;
}

}  // namespace qmix
