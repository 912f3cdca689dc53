#include "base/rtl/rtlmath.h"
#include "qmix/openal/openaloutput.h"
#include <algorithm>
#include <cmath>

namespace qmix {

AudioResult OpenAlVoice::Init(u32 newIndex, SystemI * newSystem, Output * output) {
    m_output = static_cast<OutputOpenAl *>(output);
    return VoiceSoftware::Init(newIndex, newSystem, output);
}
const OpenAlApi & OpenAlVoice::GetApi() const { return m_output->GetApi(); }

// Instead of the mixer, this voice reads its units, and queues the samples on sources of the device.
AudioResult OpenAlVoice::AllocSound(SoundI * newSound) {
    const AudioResult result = VoiceSoftware::AllocSound(newSound);
    if (result) return result;
    GetDspHead()->DisconnectOutputs();
    while (m_sources.size() < newSound->channels) {
        OpenAlSource * const source = m_output->AllocateSource();
        if (!source) break;  // further channels are silent
        m_sources.push_back(source);
        m_sourceNames.push_back(source->name);
    }
    if (m_sources.empty()) return RESULT_DEVICE_BUSY;
    for (const u32 source : m_sourceNames) m_reverb = m_output->GetEax().ResetSource(source);
    return RESULT_OK;
}

// Rotates a position around the listener's up axis.
static Coord3f RotateAroundListener(const Coord3f & position, const Listener & listener, f32 degrees) {
    constexpr f32 DEGREES_PER_RADIAN = 57.29578f;
    const Coord3f & head = listener.position;
    if (degrees == 0) return position;
    const Coord3f rotated = MathRotateAxis(MathSub3(position, head), MathNormalizeCopy(listener.up),
                                           degrees / DEGREES_PER_RADIAN);
    return {head.x + rotated.x, head.y + rotated.y, head.z + rotated.z};
}

void OpenAlVoice::SetSourcePositions(const Voice3DPosition & voicePosition) {
    const u32 count = static_cast<u32>(m_sourceNames.size());
    const f32 halfSpread = channel->spread / (system->flags & AUDIO_INIT_RIGHT_HANDED ? -2 : 2);
    for (u32 i = 0; i < count; ++i) {
        const u32 source = m_sourceNames[i];
        const Coord3f rotated =
            RotateAroundListener(voicePosition.position, system->listeners[0],
                                 count > 1 ? VoiceSpreadPosition(i, count) * halfSpread : 0);
        const f32 coordinates[3] = {rotated.x, rotated.y,
                                    system->flags & AUDIO_INIT_RIGHT_HANDED ? rotated.z : -rotated.z};
        GetApi().sourcefv(source, AL_POSITION, coordinates);
        GetApi().sourcef(source, AL_REFERENCE_DISTANCE, voicePosition.minDistance);
        GetApi().sourcef(source, AL_MAX_DISTANCE, voicePosition.maxDistance);
    }
}

// Sounds without a position: each channel is placed like a speaker around the listener.
void OpenAlVoice::SetSpeakerPositions() {
    constexpr f32 SIN_30 = 0.5f, COS_30 = 0.866f;
    static constexpr f32 SPEAKERS[8][3] = {
        {-SIN_30, 0, -COS_30}, {SIN_30, 0, -COS_30}, {0, 0, -1}, {0, 0, 0},
        {-SIN_30, 0, COS_30},  {SIN_30, 0, COS_30},  {-1, 0, 0}, {1, 0, 0}};
    static constexpr u8 QUAD_SPEAKERS[] = {0, 1, 4, 5};
    for (u32 i = 0; i < m_sourceNames.size(); ++i) {
        constexpr f32 CENTRE[3] = {};
        const f32 * speaker = CENTRE;
        if (sound->channels == 4)
            speaker = SPEAKERS[QUAD_SPEAKERS[i % 4]];
        else if (sound->channels > 1)
            speaker = SPEAKERS[i % 8];
        GetApi().sourcefv(m_sourceNames[i], AL_POSITION, speaker);
        GetApi().sourcef(m_sourceNames[i], AL_REFERENCE_DISTANCE, 1);
        GetApi().sourcef(m_sourceNames[i], AL_MAX_DISTANCE, 1);
    }
}

AudioResult OpenAlVoice::Start() {
    const bool is3d = mode & AUDIO_3D;
    for (const u32 source : m_sourceNames) {
        GetApi().sourcei(source, AL_SOURCE_RELATIVE, !is3d);
        GetApi().sourcei(source, AL_LOOPING, 0);
        GetApi().sourcef(source, AL_PITCH, 1);
    }
    if (!is3d) {
        SetSpeakerPositions();
        SetPan(channel->pan);
    }
    m_isQueueEmpty = true;
    return VoiceSoftware::Start();
}

AudioResult OpenAlVoice::Stop() {
    for (OpenAlSource * const source : m_sources) {
        GetApi().sourceStop(source->name);
        GetApi().sourcei(source->name, AL_BUFFER, 0);
        source->isUsed = false;
    }
    m_sources.clear();
    m_sourceNames.clear();
    return VoiceSoftware::Stop();
}

// Renders one block of each channel, and queues it in place of one that has been played.
AudioResult OpenAlVoice::QueueBlock(u32 block) {
    const u32 frames = m_output->GetBlockSamples(), channels = static_cast<u32>(m_sourceNames.size());
    std::vector<f32> mixed(usize{frames} * MAX_BLOCK_CHANNELS);
    std::vector<i16> samples(frames);
    DSPBlock source = {mixed.data(), frames, sound->channels};
    {
        const CritSectGuard guard(&system->graph.lock);
        system->graph.ApplyChanges();
        if (const AudioResult result = GetDspHead()->Read(&source, sound->channels, AUDIO_SPEAKERS_RAW))
            return result;
        if (source.samples)
            FormatConvert(mixed.data(), AUDIO_FORMAT_FLOAT, CONTIGUOUS, source.samples, AUDIO_FORMAT_FLOAT,
                          CONTIGUOUS, frames * source.channels);
    }
    for (u32 channel = 0; channel < channels; ++channel) {
        std::fill(samples.begin(), samples.end(), i16{0});
        if (source.samples && channel < source.channels)
            FormatConvert(samples.data(), AUDIO_FORMAT_PCM16, CONTIGUOUS, mixed.data() + channel,
                          AUDIO_FORMAT_FLOAT, source.channels, frames);
        u32 buffer = m_sources[channel]->buffers[block];
        if (!m_isQueueEmpty) GetApi().sourceUnqueueBuffers(m_sourceNames[channel], 1, &buffer);
        GetApi().bufferData(buffer, AL_FORMAT_MONO16, samples.data(), static_cast<i32>(frames * 2),
                            OPENAL_RATE);
        GetApi().sourceQueueBuffers(m_sourceNames[channel], 1, &buffer);
    }
    return RESULT_OK;
}

AudioResult OpenAlVoice::Update(u32) {
    if (m_sourceNames.empty() || flags & VOICE_PAUSED || !(flags & VOICE_STARTED)) return RESULT_OK;
    const i32 queueLength = static_cast<i32>(m_sources[0]->buffers.size());
    i32 freeBlocks = queueLength;
    for (const u32 source : m_sourceNames) {
        i32 processed = 0;
        if (!m_isQueueEmpty) GetApi().getSourcei(source, AL_BUFFERS_PROCESSED, &processed);
        freeBlocks = std::min(freeBlocks, m_isQueueEmpty ? queueLength : processed);
    }
    for (i32 block = 0; block < freeBlocks; ++block)
        if (const AudioResult result = QueueBlock(static_cast<u32>(block))) return result;
    if (freeBlocks == queueLength)
        GetApi().sourcePlayv(static_cast<i32>(m_sourceNames.size()), m_sourceNames.data());
    m_isQueueEmpty = false;
    return RESULT_OK;
}

AudioResult OpenAlVoice::SetPaused(bool paused) {
    const bool wasPaused = flags & VOICE_PAUSED;
    const i32 count = static_cast<i32>(m_sourceNames.size());
    if (paused && !wasPaused) GetApi().sourcePausev(count, m_sourceNames.data());
    if (!paused && wasPaused && !m_isQueueEmpty) GetApi().sourcePlayv(count, m_sourceNames.data());
    return VoiceSoftware::SetPaused(paused);
}

AudioResult OpenAlVoice::SetVolume(f32 volume) {
    if (!channel) return RESULT_OK;
    const f32 gain =
        VoiceGetGain(*channel, volume, !m_output->GetEax().version, VoiceHasSoftwareRolloff(*this));
    for (const u32 source : m_sourceNames) GetApi().sourcef(source, AL_GAIN, gain);
    return RESULT_OK;
}

AudioResult OpenAlVoice::SetPan(f32 pan) {
    constexpr f32 MAX_ANGLE = 0.5235988f;  // radians: 30 degrees
    if (mode & AUDIO_3D) return RESULT_BAD_ARGUMENT;
    if (pan == 0) {
        SetSpeakerPositions();
        return RESULT_OK;
    }
    const f32 position[3] = {std::sin(pan * MAX_ANGLE), 0, -std::cos(pan * MAX_ANGLE)};
    for (const u32 source : m_sourceNames) GetApi().sourcefv(source, AL_POSITION, position);
    return RESULT_OK;
}

// Only the fifth EAX generation supports speaker levels; the others get a volume and a pan.
AudioResult OpenAlVoice::SetSpeakerMix(const SpeakerLevels & levels) {
    const OpenAlEax & eax = m_output->GetEax();
    if (eax.version != EAX_5 || !channel) return Voice::SetSpeakerMix(levels);
    const auto toMillibels = [](f32 gain) { return static_cast<i32>(GainToMillibels(gain)); };
    // EAX numbers the speakers clockwise from the front left; the last one is the subwoofer.
    const EaxSpeakerLevel speakerLevels[] = {
        {1, toMillibels(levels.frontLeft)},  {2, toMillibels(levels.centre)},
        {3, toMillibels(levels.frontRight)}, {4, toMillibels(levels.sideRight)},
        {5, toMillibels(levels.backRight)},  {7, toMillibels(levels.backLeft)},
        {8, toMillibels(levels.sideLeft)},   {9, toMillibels(levels.lowFrequency)}};
    for (const u32 source : m_sourceNames)
        if (const AudioResult result =
                eax.SetSpeakers(source, channel->level3D >= 0.5f, speakerLevels, std::size(speakerLevels)))
            return result;
    return RESULT_OK;
}

AudioResult OpenAlVoice::SetSpeakerLevels(u32 speaker, const f32 * levels, u32 count) {
    static constexpr u32 EAX_SPEAKER_IDS[] = {1, 3, 2, 9, 7, 5, 8, 4, 1, 1, 6};  // by speaker
    const OpenAlEax & eax = m_output->GetEax();
    if (eax.version != EAX_5 || !channel) return RESULT_OK;
    if (speaker >= std::size(EAX_SPEAKER_IDS)) return RESULT_BAD_ARGUMENT;
    for (u32 i = 0; i < std::min<usize>(count, m_sourceNames.size()); ++i) {
        const EaxSpeakerLevel level = {EAX_SPEAKER_IDS[speaker],
                                       static_cast<i32>(GainToMillibels(levels[i]))};
        if (const AudioResult result = eax.SetSpeakers(m_sourceNames[i], channel->level3D >= 0.5f, &level, 1))
            return result;
    }
    return RESULT_OK;
}

AudioResult OpenAlVoice::Apply3DAttributes() {
    if (!(mode & AUDIO_3D) || !channel) return RESULT_OK;
    SetSourcePositions(VoiceGet3DPosition(*this));
    SetFrequency(channel->frequency);
    return SetVolume(channel->muted ? 0 : channel->volume);
}

AudioResult OpenAlVoice::SetOcclusion(f32 direct, f32 reverb) {
    if (!channel || !m_output->GetEax().version) return Voice::SetOcclusion(direct, reverb);
    return SetReverbProperties(VoiceApplyOcclusion(*channel, direct, reverb, m_reverb));
}

AudioResult OpenAlVoice::SetReverbProperties(const ReverbChannelProperties & properties) {
    m_reverb = properties;
    const OpenAlEax & eax = m_output->GetEax();
    if (!(mode & AUDIO_3D) || !eax.version) return Voice::SetReverbProperties(properties);
    for (const u32 source : m_sourceNames)
        if (const AudioResult result = eax.SetSourceProperties(source, properties)) return result;
    return RESULT_OK;
}

}  // namespace qmix
