#include "qmix/output/asiodriver.h"
#include "base/os/system/lock.h"
#include "base/os/system/registry.h"
#include "base/rtl/str.h"
#include "host/audio/audio.h"
#include "host/system/text.h"
#include <algorithm>
#include <cstdio>
#include <utility>

namespace qmix {

// --- built-in driver --------------------------------------------------------------------------------------

// The callback of the host's device switches the buffers: samples written during one switch are played after the
// next.
class AsioHostDriver : public AsioDriver {
public:
    ~AsioHostDriver() override { DisposeBuffers(); }
    bool Init(void *) override { return HostAudioGetDevice(HOST_AUDIO_PLAYBACK, 0, &m_device); }

    AsioResult Start() override {
        for (HostAudioStream * const stream : {m_input, m_output})
            if (stream) HostAudioSetPaused(stream, false);
        return m_output ? ASIO_OK : ASIO_NO_DRIVER;
    }
    AsioResult Stop() override {
        for (HostAudioStream * const stream : {m_input, m_output})
            if (stream) HostAudioSetPaused(stream, true);
        return ASIO_OK;
    }
    AsioResult GetChannels(u32 * inputs, u32 * outputs) override {
        *inputs = HostAudioGetDeviceCount(HOST_AUDIO_CAPTURE) ? CHANNELS : 0;
        *outputs = CHANNELS;
        return ASIO_OK;
    }
    AsioResult GetBufferSize(u32 * preferred) override {
        return *preferred = HOST_AUDIO_BUFFER_FRAMES, ASIO_OK;
    }
    AsioResult GetSampleRate(f64 * rate) override { return *rate = m_device.format.rate, ASIO_OK; }
    AsioResult GetChannelInfo(AsioChannelInfo * info) override {
        info->type = ASIO_FLOAT32;
        std::snprintf(info->name, sizeof(info->name), "%s %u", info->isInput ? "Input" : "Output",
                      info->channel + 1);
        return ASIO_OK;
    }
    AsioResult CreateBuffers(AsioBufferInfo * bufferInfos, u32 count, u32 frames, BufferSwitch proc,
                             void * param) override;
    AsioResult DisposeBuffers() override {
        HostAudioClose(std::exchange(m_output, nullptr));
        HostAudioClose(std::exchange(m_input, nullptr));
        m_bufferInfos.clear();
        return ASIO_OK;
    }

    bool IsLost() const override { return m_output && HostAudioIsLost(m_output); }

private:
    static constexpr u32 CHANNELS = 2;

    static void OnInput(void * param, f32 * values, u32 count) {
        AsioHostDriver & driver = *static_cast<AsioHostDriver *>(param);
        const CritSectGuard guard(&driver.m_lock);
        // Limited, as the samples are not read while the output is paused.
        const usize maxValues = usize{driver.m_frames} * CHANNELS * 4;
        if (driver.m_recorded.size() < maxValues)
            driver.m_recorded.insert(driver.m_recorded.end(), values, values + count * CHANNELS);
    }
    static void OnOutput(void * param, f32 * values, u32 count) {
        AsioHostDriver & driver = *static_cast<AsioHostDriver *>(param);
        for (u32 i = 0; i < count; ++i) {
            if (driver.m_playFrame == driver.m_frames) driver.SwitchBuffers();
            for (u32 channel = 0; channel < CHANNELS; ++channel)
                values[i * CHANNELS + channel] =
                    driver.m_outputs[channel]
                        ? driver.m_outputs[channel][driver.m_bufferIndex][driver.m_playFrame]
                        : 0;
            ++driver.m_playFrame;
        }
    }
    void SwitchBuffers();

    HostAudioDevice m_device = {};
    HostAudioStream * m_output = nullptr;
    HostAudioStream * m_input = nullptr;
    BufferSwitch m_onBufferSwitch = nullptr;
    void * m_param = nullptr;
    u32 m_frames = 0;
    u32 m_bufferIndex = 1;
    u32 m_playFrame = 0;
    std::vector<AsioBufferInfo> m_bufferInfos;
    std::vector<f32> m_samples;
    f32 ** m_outputs[CHANNELS] = {};
    std::vector<f32 *> m_bufferPointers;
    CritSect m_lock;
    std::vector<f32> m_recorded;  // waiting for the next switch
};

AsioResult AsioHostDriver::CreateBuffers(AsioBufferInfo * bufferInfos, u32 count, u32 frames,
                                         BufferSwitch proc, void * param) {
    DisposeBuffers();
    m_frames = m_playFrame = frames;
    m_onBufferSwitch = proc;
    m_param = param;
    m_samples.assign(usize{frames} * count * 2, 0);
    m_bufferPointers.resize(usize{count} * 2);
    for (u32 i = 0; i < count; ++i) {
        for (u32 bufferIndex = 0; bufferIndex < 2; ++bufferIndex)
            bufferInfos[i].buffers[bufferIndex] = m_bufferPointers[i * 2 + bufferIndex] =
                m_samples.data() + usize{i * 2 + bufferIndex} * frames;
        if (!bufferInfos[i].isInput && bufferInfos[i].channel < CHANNELS)
            m_outputs[bufferInfos[i].channel] = &m_bufferPointers[i * 2];
    }
    m_bufferInfos.assign(bufferInfos, bufferInfos + count);
    const HostAudioFormat format = {m_device.format.rate, CHANNELS};
    const bool hasInputs = std::any_of(bufferInfos, bufferInfos + count,
                                       [](const AsioBufferInfo & info) { return info.isInput; });
    m_output = HostAudioOpen(HOST_AUDIO_PLAYBACK, 0, format, OnOutput, this);
    if (hasInputs) m_input = HostAudioOpen(HOST_AUDIO_CAPTURE, 0, format, OnInput, this);
    return m_output ? ASIO_OK : ASIO_NO_DRIVER;
}

void AsioHostDriver::SwitchBuffers() {
    m_bufferIndex ^= 1;
    m_playFrame = 0;
    {
        const CritSectGuard guard(&m_lock);
        const usize bufferValues = usize{m_frames} * CHANNELS;
        // Silence until a complete buffer was recorded.
        const usize availableFrames = m_recorded.size() < bufferValues ? 0 : m_frames;
        for (const AsioBufferInfo & info : m_bufferInfos) {
            if (!info.isInput) continue;
            f32 * const dest = static_cast<f32 *>(info.buffers[m_bufferIndex]);
            for (usize i = 0; i < m_frames; ++i)
                dest[i] = i < availableFrames ? m_recorded[i * CHANNELS + info.channel] : 0;
        }
        m_recorded.erase(m_recorded.begin(),
                         m_recorded.begin() + static_cast<iptr>(availableFrames * CHANNELS));
    }
    m_onBufferSwitch(m_param, m_bufferIndex);
}

// --- list of drivers --------------------------------------------------------------------------------------

struct Factory {
    std::u16string classId;
    AsioFactory create;
};
static CritSect s_lock;
static std::vector<Factory> s_factories;

void AsioRegisterFactory(const char16_t * classId, AsioFactory factory) {
    const CritSectGuard guard(&s_lock);
    std::erase_if(s_factories,
                  [&](const Factory & existing) { return !StrCmpI(existing.classId.c_str(), classId); });
    if (factory) s_factories.push_back({classId, factory});
}

static AsioFactory FindFactory(const char16_t * classId) {
    const CritSectGuard guard(&s_lock);
    for (const Factory & existing : s_factories)
        if (!StrCmpI(existing.classId.c_str(), classId)) return existing.create;
    return nullptr;
}

AsioDriverList::AsioDriverList() {
    constexpr u32 MAX_CHARS = 256;
    if (HostAudioGetDeviceCount(HOST_AUDIO_PLAYBACK))
        m_entries.push_back({"Host Sound", []() -> AsioDriver * { return new AsioHostDriver; }});
    const HRegKey drivers = OsRegOpenKey(REG_LOCAL_MACHINE, u"Software\\ASIO", REG_READ);
    for (const std::u16string & name : OsRegEnumKeys(drivers)) {
        const HRegKey key = OsRegOpenKey(drivers, name.c_str(), REG_READ);
        char16_t classId[MAX_CHARS], description[MAX_CHARS];
        OsRegGetString(key, u"clsid", MAX_CHARS, classId);
        OsRegGetString(key, u"description", MAX_CHARS, description);
        OsRegCloseKey(key);
        const AsioFactory factory = FindFactory(classId);
        if (!factory) continue;  // no factory for this class
        char text[MAX_CHARS * 3];
        TextToUtf8(text, sizeof(text), description[0] ? description : name.c_str());
        m_entries.push_back({text, factory});
    }
    OsRegCloseKey(drivers);
}

AsioResult AsioDriverList::GetName(u32 index, char * name, u32 bytes) const {
    if (!name || bytes < 4) return ASIO_BAD_ARGUMENT;
    if (index >= m_entries.size()) return ASIO_NO_SUCH_DRIVER;
    const std::string & fullName = m_entries[index].name;
    const bool fitsBuffer = fullName.size() < bytes;
    std::snprintf(name, bytes, "%.*s%s", static_cast<int>(fitsBuffer ? fullName.size() : bytes - 4),
                  fullName.c_str(), fitsBuffer ? "" : "...");
    return ASIO_OK;
}

AsioResult AsioDriverList::Open(u32 index, std::unique_ptr<AsioDriver> * driver) const {
    if (index >= m_entries.size()) return ASIO_NO_SUCH_DRIVER;
    driver->reset(m_entries[index].factory());
    return *driver ? ASIO_OK : ASIO_NO_DRIVER;
}

}  // namespace qmix
