#include "qmix/voice.h"
#include "base/rtl/rtlmath.h"
#include "qmix/system.h"
#include <algorithm>
#include <cmath>

namespace qmix {

f32 GainFromMillibels(f32 millibels) { return std::pow(10.0f, millibels / 2000); }
f32 GainToMillibels(f32 level) { return std::log10(std::max(level, 0.00001f)) * 2000; }

u32 ModeMerge(u32 mode, u32 newFlags) {
    static constexpr u32 EXCLUSIVE_MODES[][3] = {
        {AUDIO_LOOP_OFF, AUDIO_LOOP_NORMAL, AUDIO_LOOP_PING_PONG},
        {AUDIO_HEAD_RELATIVE, AUDIO_WORLD_RELATIVE, 0},
        {AUDIO_ROLLOFF_INVERSE, AUDIO_ROLLOFF_LINEAR, AUDIO_ROLLOFF_CUSTOM},
        {AUDIO_2D, AUDIO_3D, 0},
    };
    for (const auto & exclusiveModes : EXCLUSIVE_MODES) {
        if (exclusiveModes[0] == AUDIO_2D && mode & AUDIO_HARDWARE)
            continue;  // a hardware voice is either 2D or 3D
        for (const u32 bit : exclusiveModes)
            if (newFlags & bit) {
                mode = (mode & ~(exclusiveModes[0] | exclusiveModes[1] | exclusiveModes[2])) | bit;
                break;
            }
    }
    constexpr u32 INDEPENDENT_MODES = AUDIO_IGNORE_GEOMETRY | AUDIO_PAUSE_WHEN_VIRTUAL;
    return (mode & ~INDEPENDENT_MODES) | (newFlags & INDEPENDENT_MODES);
}

AudioResult Voice::Init(u32 newIndex, SystemI * newSystem, Output *) {
    index = newIndex;
    system = newSystem;
    loopCount = AUDIO_LOOP_FOREVER;
    return RESULT_OK;
}

void Voice::BeginPlay() {
    position = 0;
    if (!m_isCountedAsPlaying && pool) ++pool->playingCount;
    m_isCountedAsPlaying = true;
}

AudioResult Voice::Stop() {
    if (m_isCountedAsPlaying && pool) --pool->playingCount;
    m_isCountedAsPlaying = false;
    flags = (flags & ~(VOICE_ALLOCATED | VOICE_NOT_STARTED | VOICE_PAUSED | VOICE_STARTED)) | VOICE_IDLE;
    return RESULT_OK;
}

AudioResult Voice::IsPlaying(bool * playing) {
    *playing = flags & (VOICE_ALLOCATED | VOICE_STARTED);
    return RESULT_OK;
}

AudioResult Voice::SetPaused(bool paused) {
    flags = paused ? flags | VOICE_PAUSED : flags & ~VOICE_PAUSED;
    return RESULT_OK;
}

// For voices without a speaker matrix: approximates it by a volume and a pan.
AudioResult Voice::SetSpeakerMix(const SpeakerLevels & levels) {
    if (!channel) return RESULT_BAD_HANDLE;
    if (channel->voiceCount > 1) {
        const f32 speakerLevels[] = {levels.frontLeft,    levels.frontRight, levels.centre,
                                     levels.lowFrequency, levels.backLeft,   levels.backRight,
                                     levels.sideLeft,     levels.sideRight};
        if (soundChannel >= MAX_SPEAKERS) return RESULT_OK;
        SetPan(soundChannel & 1 ? 1 : -1);
        return SetVolume(speakerLevels[soundChannel]);
    }
    const f32 left = levels.frontLeft + levels.backLeft + levels.sideLeft,
              right = levels.frontRight + levels.backRight + levels.sideRight;
    SetPan(std::clamp(right - left, -1.0f, 1.0f));
    return SetVolume(channel->volume * std::min(left + right + levels.centre + levels.lowFrequency, 1.0f));
}

AudioResult Voice::SetSpeakerLevels(u32, const f32 *, u32) {
    if (!channel || !channel->speakerLevels) return RESULT_BAD_HANDLE;
    f32 volume = 0, pan = 0;
    for (u32 speaker = 0; speaker < std::min(system->settings.outputChannels, MAX_SPEAKERS); ++speaker) {
        const f32 level = channel->speakerLevels[speaker * system->settings.maxInputChannels + soundChannel];
        volume += std::abs(level);
        if (speaker == 0 || speaker == 4 || speaker == 6)  // on the left
            pan -= level;
        else if (speaker & 1 && speaker != SUBWOOFER)  // on the right
            pan += level;
    }
    SetPan(std::clamp(pan, -1.0f, 1.0f));
    return SetVolume(std::min(volume, 1.0f) * channel->volume);
}

AudioResult Voice::SetPosition(u32 newPosition, AudioUnit unit) {
    if (!sound) return RESULT_BAD_HANDLE;
    const AudioResult result = UnitToSamples(newPosition, unit, sound->defaults.frequency, sound->channels,
                                             sound->format, &position);
    position = std::min(position, length);
    return result;
}

AudioResult Voice::GetPosition(u32 * out, AudioUnit unit) {
    if (!out) return RESULT_BAD_ARGUMENT;
    if (!sound) return RESULT_BAD_HANDLE;
    return SamplesToUnit(position, unit, sound->defaults.frequency, sound->channels, sound->format, out);
}

AudioResult Voice::SetLoopPoints(u32 start, u32 newLength) {
    if (!sound || u64{start} + newLength > sound->length) return RESULT_BAD_ARGUMENT;
    loopStart = start;
    loopLength = newLength;
    return RESULT_OK;
}

AudioResult Voice::SetLoopCount(i32 count) {
    loopCount = count;
    return RESULT_OK;
}

AudioResult Voice::SetMode(u32 newMode) {
    mode = ModeMerge(mode, newMode);
    if (channel && mode & AUDIO_2D) {  // 2D: no distance, cone, occlusion or Doppler shift
        channel->distanceGain = channel->coneGain = channel->level3D = channel->dopplerPitch = 1;
        channel->directOcclusion = 0;
    }
    return RESULT_OK;
}

AudioResult Voice::SetOcclusion(f32, f32) { return channel ? SetVolume(channel->volume) : RESULT_BAD_HANDLE; }

static u32 GetReverbInstance(u32 flags) {
    for (u32 instance = 1; instance < MAX_REVERB_INSTANCES; ++instance)
        if (flags & REVERB_CHANNEL_INSTANCE0 << instance) return instance;
    return 0;
}

AudioResult Voice::SetReverbProperties(const ReverbChannelProperties & properties) {
    ReverbI::Send * const send =
        channel ? system->reverb.GetSend(GetReverbInstance(properties.flags), channel->index) : nullptr;
    if (!send) return RESULT_BAD_REVERB_INSTANCE;
    send->properties = properties;
    return RESULT_OK;
}

AudioResult Voice::GetReverbProperties(ReverbChannelProperties * properties) {
    ReverbI::Send * const send =
        channel ? system->reverb.GetSend(GetReverbInstance(properties->flags), channel->index) : nullptr;
    if (!send) return RESULT_BAD_REVERB_INSTANCE;
    *properties = send->properties;
    return RESULT_OK;
}

f32 VoiceGetGain(const ChannelSlot & channel, f32 volume, bool includeOcclusion, bool includeDistance) {
    const auto blend3D = [&](f32 gain) { return 1 - channel.level3D + channel.level3D * gain; };
    f32 gain = volume * channel.groupFade * blend3D(channel.coneGain);
    if (includeDistance) gain *= blend3D(channel.distanceGain);
    if (channel.group) gain *= channel.group->effectiveVolume;
    if (channel.sound && channel.sound->group) gain *= channel.sound->group->volume;
    if (includeOcclusion) gain *= channel.GetDirectGain();
    return gain;
}

bool VoiceHasSoftwareRolloff(const Voice & voice) {
    return voice.mode & (AUDIO_ROLLOFF_LINEAR | AUDIO_ROLLOFF_CUSTOM);
}

Voice3DPosition VoiceGet3DPosition(const Voice & voice) {
    const ChannelSlot & channel = *voice.channel;
    const SystemI & system = *voice.system;
    if (system.listenerCount != 1)
        return {{0, 0, channel.listenerDistance}, channel.minDistance, channel.maxDistance};
    if (!VoiceHasSoftwareRolloff(voice)) return {channel.position, channel.minDistance, channel.maxDistance};
    const Coord3f listenerPosition =
        voice.mode & AUDIO_HEAD_RELATIVE ? Coord3f() : system.listeners[0].position;
    // The volume already includes the rolloff: at the minimum distance, the device does not reduce it again.
    const Coord3f direction = MathNormalizeCopy(MathSub3(channel.position, listenerPosition));
    return {{listenerPosition.x + direction.x, listenerPosition.y + direction.y,
             listenerPosition.z + direction.z},
            1,
            1};
}

ReverbChannelProperties VoiceApplyOcclusion(const ChannelSlot & channel, f32 directOcclusion,
                                            f32 reverbOcclusion, ReverbChannelProperties properties) {
    const ChannelGroupI * const group = channel.group;
    const f32 directMillibels = GainToMillibels((1 - directOcclusion) * (group ? group->directGain : 1));
    properties.direct = static_cast<i32>(directMillibels) / 4;
    properties.directHf = static_cast<i32>(directMillibels);
    properties.room =
        static_cast<i32>(GainToMillibels((1 - reverbOcclusion) * (group ? group->reverbGain : 1)));
    return properties;
}

AudioResult ChannelPool::Init(SystemI * system, Output * output, u32 count) {
    m_system = system;
    m_output = output;
    m_voices.assign(count, nullptr);
    return RESULT_OK;
}

AudioResult ChannelPool::SetVoice(u32 index, Voice * voice) {
    if (index >= GetCount() || !voice) return RESULT_BAD_ARGUMENT;
    m_voices[index] = voice;
    voice->pool = this;
    return voice->Init(index, m_system, m_output);
}

AudioResult ChannelPool::Allocate(Voice ** voices, u32 count, ReservedVoices reserved, u32 * allocated) {
    *allocated = 0;
    for (Voice * const voice : m_voices) {
        if (*allocated == count) break;
        // A voice that has finished belongs to its channel until that stops: the owner may still use the channel.
        if (!voice || voice->channel || voice->flags & (VOICE_ALLOCATED | VOICE_NOT_STARTED)) continue;
        if (voice->flags & VOICE_RESERVED && reserved == SKIP_RESERVED) continue;
        voice->flags = (voice->flags | VOICE_ALLOCATED | VOICE_NOT_STARTED) & ~(VOICE_IDLE | VOICE_RESERVED);
        voices[(*allocated)++] = voice;
    }
    if (*allocated == count) return RESULT_OK;
    for (u32 i = 0; i < *allocated; ++i)
        voices[i]->flags = (voices[i]->flags & ~(VOICE_ALLOCATED | VOICE_NOT_STARTED)) | VOICE_IDLE;
    return RESULT_NO_FREE_CHANNEL;
}

void ChannelPool::Release() {
    for (Voice * const voice : m_voices)
        if (voice) voice->Close();
    m_voices.clear();
}

}  // namespace qmix
