#include "qmix/openal/openaloutput.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

namespace qmix {

constexpr u32 MAX_DRIVERS = 32;
constexpr f32 SOUND_SPEED = 340;

// --- devices ------------------------------------------------------------------------------------------

bool OutputOpenAl::OpenDevice(const char * name) {
    m_device = m_api.openDevice(name);
    m_context = m_device ? m_api.createContext(m_device, nullptr) : nullptr;
    if (m_context) {
        m_api.contextGetError(m_device);
        if (m_api.makeContextCurrent(m_context) && !m_api.contextGetError(m_device)) return true;
    }
    CloseDevice();
    return false;
}
void OutputOpenAl::CloseDevice() {
    if (m_context) {
        m_api.makeContextCurrent(nullptr);
        m_api.destroyContext(std::exchange(m_context, nullptr));
    }
    if (m_device) m_api.closeDevice(std::exchange(m_device, nullptr));
}

// Lists the devices that support version 1.1.
bool OutputOpenAl::EnumerateDrivers() {
    if (std::exchange(m_isEnumerated, true)) return !m_drivers.empty();
    if (!OpenAlLoad(&m_api)) return false;
    const char * name = m_api.contextGetString(nullptr, ALC_DEVICE_SPECIFIER);
    for (; name && *name && m_drivers.size() < MAX_DRIVERS; name += std::strlen(name) + 1) {
        if (!OpenDevice(name)) continue;
        i32 major = 0, minor = 0;
        m_api.contextGetIntegerv(m_device, ALC_MAJOR_VERSION, 1, &major);
        m_api.contextGetIntegerv(m_device, ALC_MINOR_VERSION, 1, &minor);
        const char * const fullName = m_api.contextGetString(m_device, ALC_DEVICE_SPECIFIER);
        if (major >= 1 && minor >= 1 && fullName && std::ranges::find(m_drivers, fullName) == m_drivers.end())
            m_drivers.push_back(fullName);
        CloseDevice();
    }
    return !m_drivers.empty();
}

AudioResult OutputOpenAl::GetDriverCount(u32 * count) {
    EnumerateDrivers();
    *count = static_cast<u32>(m_drivers.size());
    return RESULT_OK;
}
AudioResult OutputOpenAl::GetDriverInfo(u32 driver, char * name, u32 nameBytes, AudioGuid * guid) {
    EnumerateDrivers();
    if (driver >= m_drivers.size()) return RESULT_BAD_ARGUMENT;
    if (name && nameBytes) std::snprintf(name, nameBytes, "%s", m_drivers[driver].c_str());
    if (guid) *guid = GuidFromName(m_drivers[driver].c_str());
    return RESULT_OK;
}

AudioResult OutputOpenAl::GetDriverCaps(u32 driver, OutputCaps * caps) {
    static constexpr const char * EMULATED_DRIVERS[] = {"Generic Software", "DirectSound", "MMSYSTEM"};
    // Both by EaxVersion.
    static constexpr u32 EAX_CAPS[] = {0, AUDIO_CAPS_EAX5, AUDIO_CAPS_EAX4, AUDIO_CAPS_EAX3, AUDIO_CAPS_EAX2};
    static constexpr u32 VOICE_COUNTS[] = {8, 128, 64, 64, 32};
    if (!EnumerateDrivers() || driver >= m_drivers.size() || m_device ||
        !OpenDevice(m_drivers[driver].c_str()))
        return RESULT_OUTPUT_START_FAILED;
    OpenAlEax eax;
    eax.Init(&m_api);
    CloseDevice();
    const bool isEmulated =
        std::ranges::find(EMULATED_DRIVERS, m_drivers[driver]) != std::end(EMULATED_DRIVERS);
    caps->flags = (isEmulated ? AUDIO_CAPS_EMULATED : AUDIO_CAPS_HARDWARE_3D) | AUDIO_CAPS_PCM16 |
                  EAX_CAPS[eax.version];
    caps->minRate = caps->maxRate = OPENAL_RATE;
    caps->voices2d = caps->voices3d = VOICE_COUNTS[eax.version];
    return RESULT_OK;
}

// --- initialisation -----------------------------------------------------------------------------------

static const char * FormatName(u32 channels) {
    switch (channels) {
    case 1: return "AL_FORMAT_MONO16";
    case 2: return "AL_FORMAT_STEREO16";
    case 4: return "AL_FORMAT_QUAD16";
    case 6: return "AL_FORMAT_51CHN16";
    case 7: return "AL_FORMAT_61CHN16";
    case 8: return "AL_FORMAT_71CHN16";
    default: return nullptr;
    }
}

void OutputOpenAl::CreateSources(u32 maxCount) {
    m_api.getError();
    while (m_sources.size() < maxCount) {
        OpenAlSource source;
        m_api.genSources(1, &source.name);
        if (m_api.getError()) return;  // the device has no more sources
        source.buffers.resize(m_blocks);
        m_api.genBuffers(static_cast<i32>(m_blocks), source.buffers.data());
        m_sources.push_back(std::move(source));
    }
}

AudioResult OutputOpenAl::Init(u32 driver, u32, OutputFormat * format, void *) {
    static constexpr u32 SOURCE_COUNTS[] = {8, 128, 60, 60, 30};  // by EaxVersion
    const char * const formatName = FormatName(format->channels);
    if (!EnumerateDrivers() || driver >= m_drivers.size()) return RESULT_OUTPUT_START_FAILED;
    if (!formatName) return RESULT_DRIVER_CALL_FAILED;
    if (!OpenDevice(m_drivers[driver].c_str())) return RESULT_OUTPUT_START_FAILED;
    format->rate = OPENAL_RATE;
    format->format = AUDIO_FORMAT_PCM16;
    m_blockSamples = format->blockSamples;
    m_blocks = format->blocks;
    m_mixFormat = m_api.getEnumValue(formatName);
    m_ring.assign(usize{m_blocks} * m_blockSamples * format->channels * 2, 0);
    m_api.speedOfSound(SOUND_SPEED);
    m_eax.Init(&m_api);
    CreateSources(std::min(SOURCE_COUNTS[m_eax.version], system->settings.maxHardware3d));
    if (m_sources.size() < format->channels) return RESULT_OUTPUT_START_FAILED;
    // One source per output channel is reserved for the mixed sound. The first of them plays it.
    const u32 count = static_cast<u32>(m_sources.size()) - format->channels;
    for (u32 i = count; i < m_sources.size(); ++i) m_sources[i].isUsed = true;
    m_mixSource = m_sources[count];
    m_eax.MuteReverb(m_mixSource.name);  // the mixer has its own reverb

    m_voices = std::vector<OpenAlVoice>(count);
    m_pool.Init(system, this, count);
    for (u32 i = 0; i < count; ++i) m_pool.SetVoice(i, &m_voices[i]);
    pool2d = pool3d = count ? &m_pool : nullptr;
    return RESULT_OK;
}

AudioResult OutputOpenAl::Close() {
    m_pool.Release();
    m_voices.clear();
    pool2d = pool3d = nullptr;
    m_mixSource = {};
    for (const OpenAlSource & source : m_sources) {
        m_api.sourceStop(source.name);
        m_api.sourcei(source.name, AL_BUFFER, 0);
        m_api.deleteSources(1, &source.name);
        m_api.deleteBuffers(static_cast<i32>(source.buffers.size()), source.buffers.data());
    }
    m_sources.clear();
    CloseDevice();
    return RESULT_OK;
}

OpenAlSource * OutputOpenAl::AllocateSource() {
    for (OpenAlSource & source : m_sources)
        if (!std::exchange(source.isUsed, true)) return &source;
    return nullptr;
}

// --- mixed sound --------------------------------------------------------------------------------------

AudioResult OutputOpenAl::Start() {
    const u32 blockBytes = static_cast<u32>(m_ring.size()) / m_blocks;
    m_returnedFrames = 0;
    for (u32 i = 0; i < m_blocks; ++i)
        m_api.bufferData(m_mixSource.buffers[i], m_mixFormat, m_ring.data() + i * blockBytes,
                         static_cast<i32>(blockBytes), OPENAL_RATE);
    m_api.sourceQueueBuffers(m_mixSource.name, static_cast<i32>(m_blocks), m_mixSource.buffers.data());
    m_api.sourcef(m_mixSource.name, AL_GAIN, 1);
    m_api.sourcef(m_mixSource.name, AL_PITCH, 1);
    m_api.sourcei(m_mixSource.name, AL_LOOPING, 0);
    m_api.sourcePlay(m_mixSource.name);
    return RESULT_OK;
}
AudioResult OutputOpenAl::Stop() {
    if (!m_mixSource.name) return RESULT_NOT_INITIALISED;
    m_api.sourceStop(m_mixSource.name);
    m_api.sourcei(m_mixSource.name, AL_BUFFER, 0);
    return RESULT_OK;
}

AudioResult OutputOpenAl::GetPosition(u32 * position) {
    i32 processed = 0;
    m_api.getSourcei(m_mixSource.name, AL_BUFFERS_PROCESSED, &processed);
    if (processed >= static_cast<i32>(m_blocks)) {  // underrun: start again
        m_api.sourcePlay(m_mixSource.name);
        processed = 0;
    }
    *position =
        (static_cast<u32>(processed) * m_blockSamples + m_returnedFrames) % (m_blocks * m_blockSamples);
    return RESULT_OK;
}
AudioResult OutputOpenAl::Lock(u32 offset, u32 length, RingPieces * pieces) {
    return RingLock(m_ring.data(), static_cast<u32>(m_ring.size()), offset, length, pieces);
}
// Writes complete blocks, each to a buffer that the device has finished.
AudioResult OutputOpenAl::Unlock(const RingPieces & pieces) {
    const u32 blockBytes = static_cast<u32>(m_ring.size()) / m_blocks;
    const u8 * data = static_cast<const u8 *>(pieces.data1);
    for (u32 remaining = pieces.length1; remaining >= blockBytes;
         remaining -= blockBytes, data += blockBytes) {
        u32 buffer = 0;
        m_api.sourceUnqueueBuffers(m_mixSource.name, 1, &buffer);
        m_api.bufferData(buffer, m_mixFormat, data, static_cast<i32>(blockBytes), OPENAL_RATE);
        m_api.sourceQueueBuffers(m_mixSource.name, 1, &buffer);
        m_returnedFrames = (m_returnedFrames + m_blockSamples) % (m_blocks * m_blockSamples);
    }
    i32 state = 0;
    m_api.getSourcei(m_mixSource.name, AL_SOURCE_STATE, &state);
    if (state != AL_PLAYING) m_api.sourcePlay(m_mixSource.name);
    return RESULT_OK;
}

// OpenAL's forward axis is -z, the library's is z.
AudioResult OutputOpenAl::Update() {
    if (!m_device) return RESULT_OK;
    Listener listener;
    if (system->listenerCount == 1) listener = system->listeners[0];
    const f32 zSign = system->flags & AUDIO_INIT_RIGHT_HANDED ? 1.0f : -1.0f;
    const f32 position[3] = {listener.position.x, listener.position.y, listener.position.z * zSign};
    const f32 orientation[6] = {listener.forward.x, listener.forward.y, listener.forward.z * zSign,
                                listener.up.x,      listener.up.y,      listener.up.z * zSign};
    m_api.listenerfv(AL_POSITION, position);
    m_api.listenerfv(AL_ORIENTATION, orientation);
    m_api.dopplerFactor(0);  // voices include the Doppler shift in their pitch
    for (const OpenAlSource & source : m_sources)
        m_api.sourcef(source.name, AL_ROLLOFF_FACTOR, system->rolloff);
    return RESULT_OK;
}

const OutputDescription OUTPUT_OPENAL = {
    .name = "QMIX OpenAL Output",
    .type = AUDIO_OUTPUT_OPENAL,
    .polled = true,
    .mixesInUpdate = false,
    .create = []() -> Output * { return new OutputOpenAl(&OUTPUT_OPENAL); }};

}  // namespace qmix
