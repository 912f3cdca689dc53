// asiodriver.h - interface of sound card drivers that request each buffer by a callback, and their list.
//
// The first driver is built in, and uses the host's devices. Others are listed in the registry below
// "Software\\ASIO", each with its class; one can be opened if a factory is registered for that class. The values of
// the results and sample types are part of the driver standard.
#pragma once
#include "qmix/qmix.h"
#include <memory>
#include <string>
#include <vector>

namespace qmix {

enum AsioResult : i32 {
    ASIO_OK = 0,
    ASIO_BAD_ARGUMENT = -5001,
    ASIO_ALREADY_OPEN = -5002,
    ASIO_NO_SUCH_DRIVER = -5003,
    ASIO_NO_DRIVER = -1000,
};

enum AsioSampleType : i32 {  // the first five are big-endian
    ASIO_PCM16_BIG,
    ASIO_PCM24_BIG,
    ASIO_PCM32_BIG,
    ASIO_FLOAT32_BIG,
    ASIO_FLOAT64_BIG,
    ASIO_PCM16 = 16,
    ASIO_PCM24,
    ASIO_PCM32,
    ASIO_FLOAT32,
    ASIO_FLOAT64,
};

struct AsioBufferInfo {
    bool isInput;
    u32 channel;
    void * buffers[2];  // provided by the driver, which plays one of them while the other is written
};
struct AsioChannelInfo {
    u32 channel;
    bool isInput;
    AsioSampleType type;
    char name[32];
};

class AsioDriver {
public:
    using BufferSwitch = void (*)(void * param, u32 buffer);

    virtual ~AsioDriver() {}
    virtual bool Init(void * window) = 0;
    virtual AsioResult Start() = 0;
    virtual AsioResult Stop() = 0;
    virtual AsioResult GetChannels(u32 * inputs, u32 * outputs) = 0;
    virtual AsioResult GetBufferSize(u32 * preferred) = 0;
    virtual AsioResult GetSampleRate(f64 * rate) = 0;
    // info->channel and isInput select the channel
    virtual AsioResult GetChannelInfo(AsioChannelInfo * info) = 0;
    virtual AsioResult CreateBuffers(AsioBufferInfo * infos, u32 count, u32 frames, BufferSwitch proc,
                                     void * param) = 0;
    virtual AsioResult DisposeBuffers() = 0;
    virtual void OutputReady() {}
    virtual bool IsLost() const { return false; }  // the sound card was removed
};

using AsioFactory = AsioDriver * (*)();
void AsioRegisterFactory(const char16_t * classId, AsioFactory factory);  // null: removes it

class AsioDriverList {
public:
    AsioDriverList();
    u32 GetCount() const { return static_cast<u32>(m_entries.size()); }
    // Names that are too long end in "...".
    AsioResult GetName(u32 index, char * name, u32 bytes) const;
    AsioResult Open(u32 index, std::unique_ptr<AsioDriver> * driver) const;

private:
    struct Entry {
        std::string name;
        AsioFactory factory;
    };
    std::vector<Entry> m_entries;
};

}  // namespace qmix
