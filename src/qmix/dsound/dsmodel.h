// dsmodel.h - a sound device whose buffers play independently, with 3D positions and reverb.
//
// It is implemented on the host's audio, with its own mixer and lock. The library's output and the game's own sound
// device use it. Buffers can share samples, are locked in up to two pieces, and report their play position. Levels
// are in millibels (0.01 dB), as such devices expect. The reverb properties (eax.h) of all buffers result in one
// reverb, and a gain and a lowpass for each buffer.
//
// All functions are thread-safe.
#pragma once
#include "host/audio/audio.h"
#include "qmix/eax.h"
#include <memory>

namespace qmix {

enum DsResult : u32 {  // the values appear in the log
    DS_OK = 0,
    DS_FAILED = 0x80004005,
    DS_OUT_OF_MEMORY = 0x8007000E,
    DS_INVALID = 0x80070057,
    DS_NO_DRIVER = 0x88780078,    // the device is lost: create it and its buffers again
    DS_BUFFER_LOST = 0x88780096,  // call Restore, and write the samples again
};

constexpr u32 DS_CAPS_PRIMARY = 0x1, DS_CAPS_HARDWARE = 0x4, DS_CAPS_SOFTWARE = 0x8;
constexpr u32 DS_CAPS_3D = 0x10, DS_CAPS_FREQUENCY = 0x20, DS_CAPS_PAN = 0x40, DS_CAPS_VOLUME = 0x80;
constexpr u32 DS_CAPS_GLOBAL_FOCUS = 0x8000, DS_CAPS_EXACT_POSITION = 0x10000;
constexpr u32 DS_CAPS_MUTE_BEYOND_MAX = 0x20000, DS_CAPS_DEFER_LOCATION = 0x40000;
constexpr u32 DS_PLAY_LOOPING = 0x1, DS_PLAY_HARDWARE = 0x2, DS_PLAY_SOFTWARE = 0x4;
constexpr u32 DS_STATUS_PLAYING = 0x1;
constexpr i32 DS_VOLUME_MIN = -10000, DS_PAN_LEFT = -10000, DS_PAN_RIGHT = 10000;

struct DsFormat {
    AudioFormat format;
    u32 channels;
    u32 rate;
    u32 speakerMask = 0;
};

struct DsBufferDescription {
    u32 caps;
    u32 bytes;
    DsFormat format;
};

struct DsDeviceCaps {
    u32 minRate;
    u32 maxRate;
    u32 freeBuffers2d;  // buffers that the device itself can mix
    u32 freeBuffers3d;
    u32 maxBuffers3d;
    bool emulated;
};

struct DsBuffer3D {
    Coord3f position = {};
    Coord3f velocity = {};
    u32 insideAngle = 360;
    u32 outsideAngle = 360;
    Coord3f coneOrientation = {0, 0, 1};
    i32 coneOutsideVolume = 0;
    f32 minDistance = 1;
    f32 maxDistance = 1000000000;
    bool headRelative = false;
};

struct DsListener {
    Coord3f position = {};
    Coord3f velocity = {};
    Coord3f forward = {0, 0, 1};
    Coord3f up = {0, 1, 0};
    f32 distanceFactor = 1;
    f32 rolloffFactor = 1;
    f32 dopplerFactor = 1;
};

// Deferred changes take effect together, with DsDevice::CommitDeferred.
enum DsApply : bool {
    DS_APPLY_NOW,
    DS_DEFERRED
};

class DsDevice;
struct DsDeviceState;

class DsBuffer {  // reference-counted
public:
    u32 AddRef();
    u32 Release();  // returns the remaining number of references

    const DsBufferDescription & GetDescription() const;
    DsResult Restore();
    DsResult Lock(u32 offset, u32 bytes, void ** data1, u32 * bytes1, void ** data2, u32 * bytes2);
    DsResult Unlock(void * data1, u32 bytes1, void * data2, u32 bytes2);
    DsResult Play(u32 flags);  // flags: DS_PLAY_...; replaces them if the buffer is playing
    DsResult Stop();
    DsResult GetStatus(u32 * status);
    // The device reads the range between the two positions. Either pointer may be null.
    DsResult GetPosition(u32 * playOffset, u32 * writeOffset);
    DsResult SetPosition(u32 playOffset);
    DsResult SetVolume(i32 volume);
    DsResult SetPan(i32 pan);
    DsResult SetFrequency(u32 rate);
    DsResult Get3DParameters(DsBuffer3D * settings);
    DsResult Set3DParameters(const DsBuffer3D & settings, DsApply apply = DS_APPLY_NOW);

    // A property is identified by the GUID of its set, and a number. DS_FAILED: not supported.
    bool HasProperty(const AudioGuid & set, u32 property);
    DsResult SetProperty(const AudioGuid & set, u32 property, const void * data, u32 bytes);
    DsResult GetProperty(const AudioGuid & set, u32 property, void * data, u32 bytes);

    // For DsDevice.
    static DsResult Create(const std::shared_ptr<DsDeviceState> & device, DsBufferDescription description,
                           DsBuffer * original, DsBuffer ** buffer);

private:
    DsBuffer() = default;
    ~DsBuffer();
    struct Data;
    Data * m_data = nullptr;
};

class DsCapture {  // records into a ring buffer
public:
    DsResult Start();
    DsResult Stop();
    DsResult GetPosition(u32 * readOffset);
    DsResult Lock(u32 offset, u32 bytes, void ** data1, u32 * bytes1, void ** data2, u32 * bytes2);
    void Close();

private:
    friend class DsDevice;
    DsCapture() = default;
    struct Data;
    Data * m_data = nullptr;
};

class DsDevice {
public:
    static u32 GetCount(HostAudioDirection direction);
    static bool GetName(HostAudioDirection direction, u32 index, char * name, u32 nameBytes,
                        AudioGuid * guid);

    static DsDevice * Open(const AudioGuid * guid);  // null: the default one
    static DsCapture * OpenCapture(const AudioGuid * guid, const DsFormat & format, u32 bytes);
    void Close();  // remaining buffers are silent, and can be released later

    DsResult GetCaps(DsDeviceCaps * caps);
    AudioSpeakerMode GetSpeakers();
    void SetSpeakers(AudioSpeakerMode speakers);  // at most as many as the device has
    DsResult CreateBuffer(const DsBufferDescription & description, DsBuffer ** buffer);
    DsResult DuplicateBuffer(DsBuffer * source, DsBuffer ** buffer);  // shares the samples
    DsResult GetListener(DsListener * listener);
    DsResult SetListener(const DsListener & listener, DsApply apply = DS_APPLY_NOW);
    DsResult CommitDeferred();

private:
    DsDevice() = default;
    struct Data;
    Data * m_data = nullptr;
};

// For tests: capabilities and failures of the next device that is opened.
struct DsSimulation {
    u32 buffers2d = 64;
    u32 buffers3d = 64;
    u32 eaxVersion = 3;  // 0 to 5
    bool loseDevice = false;
    bool loseBuffers = false;
};
void DsSimulate(const DsSimulation & simulation);

}  // namespace qmix
