#include "base/rtl/rtlmath.h"
#include "qmix/openal/openaloutput.h"
#include <algorithm>
#include <cmath>

namespace qmix {

AudioResult OpenAlVoice::Init(u32 newIndex, SystemI * newSystem, Output * output) {
    m_output = static_cast<OutputOpenAl *>(output);
    return VoiceSoftware::Init(newIndex, newSystem, output);
}
const OpenAlApi & OpenAlVoice::Api() const { return m_output->GetApi(); }

// What the mixer would read is read here, and goes to sources of the device.
AudioResult OpenAlVoice::AllocSound(SoundI * newSound) {
    const AudioResult result = VoiceSoftware::AllocSound(newSound);
    if (result) return result;
    GetDspHead()->DisconnectAll(false, true);
    while (m_sources.size() < newSound->channels) {
        OpenAlSource * const source = m_output->TakeSource();
        if (!source) break;  // the other channels are not heard
        m_sources.push_back(source);
        m_names.push_back(source->name);
    }
    if (m_sources.empty()) return RESULT_DEVICE_BUSY;
    for (const u32 source : m_names) m_reverb = m_output->GetEax().Reset(source);
    return RESULT_OK;
}

// Around the axis through the listener's head.
static Coord3f Turn(const Coord3f & place, const Listener & listener, f32 degrees) {
    const Coord3f & head = listener.position;
    if (degrees == 0) return place;
    const Coord3f turned =
        MathRotateAxis(MathSub3(place, head), MathNormalizeCopy(listener.up), degrees / 57.29578f);
    return {head.x + turned.x, head.y + turned.y, head.z + turned.z};
}

void OpenAlVoice::Place(const Voice3DPosition & place) {
    const u32 count = static_cast<u32>(m_names.size());
    const f32 half = channel->spread / (system->flags & AUDIO_INIT_RIGHT_HANDED ? -2 : 2);
    for (u32 i = 0; i < count; ++i) {
        const u32 source = m_names[i];
        const Coord3f at =
            Turn(place.position, system->listeners[0], count > 1 ? VoiceSpreadPosition(i, count) * half : 0);
        const f32 position[3] = {at.x, at.y, system->flags & AUDIO_INIT_RIGHT_HANDED ? at.z : -at.z};
        Api().sourcefv(source, AL_POSITION, position);
        Api().sourcef(source, AL_REFERENCE_DISTANCE, place.minDistance);
        Api().sourcef(source, AL_MAX_DISTANCE, place.maxDistance);
    }
}

// Sounds without a place stand around the listener like loudspeakers.
void OpenAlVoice::PlaceInCorners() {
    constexpr f32 NEAR = 0.5f, FAR = 0.866f;
    static constexpr f32 CORNERS[8][3] = {{-NEAR, 0, -FAR}, {NEAR, 0, -FAR}, {0, 0, -1}, {0, 0, 0},
                                          {-NEAR, 0, FAR},  {NEAR, 0, FAR},  {-1, 0, 0}, {1, 0, 0}};
    static constexpr u8 OF_FOUR[] = {0, 1, 4, 5};
    for (u32 i = 0; i < m_names.size(); ++i) {
        constexpr f32 MIDDLE[3] = {};
        const f32 * corner = MIDDLE;
        if (sound->channels == 4)
            corner = CORNERS[OF_FOUR[i % 4]];
        else if (sound->channels > 1)
            corner = CORNERS[i % 8];
        Api().sourcefv(m_names[i], AL_POSITION, corner);
        Api().sourcef(m_names[i], AL_REFERENCE_DISTANCE, 1);
        Api().sourcef(m_names[i], AL_MAX_DISTANCE, 1);
    }
}

AudioResult OpenAlVoice::Start() {
    const bool is3d = mode & AUDIO_3D;
    for (const u32 source : m_names) {
        Api().sourcei(source, AL_SOURCE_RELATIVE, !is3d);
        Api().sourcei(source, AL_LOOPING, 0);
        Api().sourcef(source, AL_PITCH, 1);
    }
    if (!is3d) {
        PlaceInCorners();
        SetPan(channel->pan);
    }
    m_isFirst = true;
    return VoiceSoftware::Start();
}

AudioResult OpenAlVoice::Stop(bool free) {
    for (OpenAlSource * const source : m_sources) {
        Api().sourceStop(source->name);
        Api().sourcei(source->name, AL_BUFFER, 0);
        source->isUsed = false;
    }
    m_sources.clear();
    m_names.clear();
    return VoiceSoftware::Stop(free);
}

// One block of each channel, in the place of one that has been played.
AudioResult OpenAlVoice::Render(u32 block) {
    const u32 frames = m_output->GetBlockSamples(), channels = static_cast<u32>(m_names.size());
    std::vector<f32> mixed(usize{frames} * MAX_CHANNELS);
    std::vector<i16> samples(frames);
    DSPBlock read = {mixed.data(), frames, sound->channels};
    {
        const CritSectGuard guard(&system->graph.lock);
        system->graph.ApplyChanges();
        if (const AudioResult result = GetDspHead()->Read(&read, sound->channels, AUDIO_SPEAKERS_RAW))
            return result;
        if (read.samples)
            FormatConvert(mixed.data(), AUDIO_FORMAT_FLOAT, 1, read.samples, AUDIO_FORMAT_FLOAT, 1,
                          frames * read.channels);
    }
    for (u32 channel = 0; channel < channels; ++channel) {
        std::fill(samples.begin(), samples.end(), i16{0});
        if (read.samples && channel < read.channels)
            FormatConvert(samples.data(), AUDIO_FORMAT_PCM16, 1, mixed.data() + channel, AUDIO_FORMAT_FLOAT,
                          read.channels, frames);
        u32 buffer = m_sources[channel]->buffers[block];
        if (!m_isFirst) Api().sourceUnqueueBuffers(m_names[channel], 1, &buffer);
        Api().bufferData(buffer, AL_FORMAT_MONO16, samples.data(), static_cast<i32>(frames * 2), OPENAL_RATE);
        Api().sourceQueueBuffers(m_names[channel], 1, &buffer);
    }
    return RESULT_OK;
}

AudioResult OpenAlVoice::Update(u32) {
    if (m_names.empty() || flags & VOICE_PAUSED || !(flags & VOICE_STARTED)) return RESULT_OK;
    const i32 all = static_cast<i32>(m_sources[0]->buffers.size());
    i32 wanted = all;
    for (const u32 source : m_names) {
        i32 processed = 0;
        if (!m_isFirst) Api().getSourcei(source, AL_BUFFERS_PROCESSED, &processed);
        wanted = std::min(wanted, m_isFirst ? all : processed);
    }
    for (i32 block = 0; block < wanted; ++block)
        if (const AudioResult result = Render(static_cast<u32>(block))) return result;
    if (wanted == all) Api().sourcePlayv(static_cast<i32>(m_names.size()), m_names.data());
    m_isFirst = false;
    return RESULT_OK;
}

AudioResult OpenAlVoice::SetPaused(bool paused) {
    const bool wasPaused = flags & VOICE_PAUSED;
    const i32 count = static_cast<i32>(m_names.size());
    if (paused && !wasPaused) Api().sourcePausev(count, m_names.data());
    if (!paused && wasPaused && !m_isFirst) Api().sourcePlayv(count, m_names.data());
    return VoiceSoftware::SetPaused(paused);
}

AudioResult OpenAlVoice::SetVolume(f32 volume) {
    if (!channel) return RESULT_OK;
    const f32 gain =
        VoiceGetGain(*channel, volume, !m_output->GetEax().level, VoiceHasSoftwareRolloff(*this));
    for (const u32 source : m_names) Api().sourcef(source, AL_GAIN, gain);
    return RESULT_OK;
}

AudioResult OpenAlVoice::SetPan(f32 pan) {
    constexpr f32 WIDEST = 0.5235988f;  // thirty degrees
    if (mode & AUDIO_3D) return RESULT_BAD_ARGUMENT;
    if (pan == 0) return PlaceInCorners(), RESULT_OK;
    const f32 place[3] = {std::sin(pan * WIDEST), 0, -std::cos(pan * WIDEST)};
    for (const u32 source : m_names) Api().sourcefv(source, AL_POSITION, place);
    return RESULT_OK;
}

// Devices of the newest kind know loudspeakers; for others it is a volume and a pan.
AudioResult OpenAlVoice::SetSpeakerMix(const SpeakerLevels & levels) {
    const OpenAlEax & eax = m_output->GetEax();
    if (eax.level != EAX_5 || !channel) return Voice::SetSpeakerMix(levels);
    const auto level = [](f32 gain) { return static_cast<i32>(GainToMillibels(gain)); };
    const EaxSpeakerLevel record[] = {{1, level(levels.frontLeft)},  {2, level(levels.centre)},
                                      {3, level(levels.frontRight)}, {4, level(levels.sideRight)},
                                      {5, level(levels.backRight)},  {7, level(levels.backLeft)},
                                      {8, level(levels.sideLeft)},   {9, level(levels.lowFrequency)}};
    for (const u32 source : m_names)
        if (const AudioResult result =
                eax.SetSpeakers(source, channel->level3D >= 0.5f, record, std::size(record)))
            return result;
    return RESULT_OK;
}

AudioResult OpenAlVoice::SetSpeakerLevels(u32 speaker, const f32 * levels, u32 count) {
    static constexpr u32 SPEAKERS_OF_EAX[] = {1, 3, 2, 9, 7, 5, 8, 4, 1, 1, 6};
    const OpenAlEax & eax = m_output->GetEax();
    if (eax.level != EAX_5 || !channel) return RESULT_OK;
    if (speaker >= std::size(SPEAKERS_OF_EAX)) return RESULT_BAD_ARGUMENT;
    for (u32 i = 0; i < std::min<usize>(count, m_names.size()); ++i) {
        const EaxSpeakerLevel level = {SPEAKERS_OF_EAX[speaker],
                                       static_cast<i32>(GainToMillibels(levels[i]))};
        if (const AudioResult result = eax.SetSpeakers(m_names[i], channel->level3D >= 0.5f, &level, 1))
            return result;
    }
    return RESULT_OK;
}

AudioResult OpenAlVoice::Apply3DAttributes() {
    if (!(mode & AUDIO_3D) || !channel) return RESULT_OK;
    Place(VoiceGet3DPosition(*this));
    SetFrequency(channel->frequency);
    return SetVolume(channel->muted ? 0 : channel->volume);
}

AudioResult OpenAlVoice::SetOcclusion(f32 direct, f32 reverb) {
    if (!channel || !m_output->GetEax().level) return Voice::SetOcclusion(direct, reverb);
    return SetReverbProperties(VoiceApplyOcclusion(*channel, direct, reverb, m_reverb));
}

AudioResult OpenAlVoice::SetReverbProperties(const ReverbChannelProperties & properties) {
    m_reverb = properties;
    const OpenAlEax & eax = m_output->GetEax();
    if (!(mode & AUDIO_3D) || !eax.level) return Voice::SetReverbProperties(properties);
    for (const u32 source : m_names)
        if (const AudioResult result = eax.SetSource(source, properties)) return result;
    return RESULT_OK;
}

}  // namespace qmix
