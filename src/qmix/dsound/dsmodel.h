// dsmodel.h - a sound device of the old kind: buffers that play by themselves, in the room around a listener.
//
// It is plain code over the host's audio, with a small mixer and a lock of its own; two kinds of callers write
// against it, the library's output and the game's own device. Buffers may share their samples, are locked in two
// pieces, and tell how far they have played. Levels are in hundredths of a decibel, as everything that such
// devices take. What the caller's buffers ask of the room (eax.h) becomes one reverb and, for each buffer, a
// gain and a lowpass.
//
// Any thread may call.
#pragma once
#include "qmix/eax.h"
#include <memory>

namespace qmix {

enum DsResult : u32 {  // these numbers reach the log
    DS_OK = 0,
    DS_FAILED = 0x80004005,
    DS_OUT_OF_MEMORY = 0x8007000E,
    DS_INVALID = 0x80070057,
    DS_NO_DRIVER = 0x88780078,    // the device is gone: make everything anew
    DS_BUFFER_LOST = 0x88780096,  // Restore, and write it anew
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
    u32 speakerMask;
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

class DsDevice;
struct DsDeviceState;

class DsBuffer {  // counted: the last Release ends it
public:
    u32 AddRef();
    u32 Release();  // gives the count that is left

    const DsBufferDescription & GetDescription() const;
    DsResult Restore();
    DsResult Lock(u32 offset, u32 bytes, void ** data1, u32 * bytes1, void ** data2, u32 * bytes2);
    DsResult Unlock(void * data1, u32 bytes1, void * data2, u32 bytes2);
    DsResult Play(u32 flags);  // DS_PLAY_...; while it plays, this changes them
    DsResult Stop();
    DsResult GetStatus(u32 * status);
    DsResult GetPosition(u32 * play, u32 * write);  // what lies between is the device's; either may be null
    DsResult SetPosition(u32 play);
    DsResult SetVolume(i32 volume);
    DsResult SetPan(i32 pan);
    DsResult SetFrequency(u32 rate);
    // Deferred changes are heard together, after DsDevice::CommitDeferred.
    DsResult Get3DParameters(DsBuffer3D * settings);
    DsResult Set3DParameters(const DsBuffer3D & settings, bool deferred);

    // A set of properties under its identifier. DS_FAILED: the device has no such.
    bool HasProperty(const AudioGuid & set, u32 property);
    DsResult SetProperty(const AudioGuid & set, u32 property, const void * data, u32 bytes);
    DsResult GetProperty(const AudioGuid & set, u32 property, void * data, u32 bytes);

    // What DsDevice does.
    static DsResult Create(const std::shared_ptr<DsDeviceState> & device, DsBufferDescription wanted,
                           DsBuffer * from, DsBuffer ** buffer);

private:
    DsBuffer() = default;
    ~DsBuffer();
    struct Data;
    Data * m_data = nullptr;
};

class DsCapture {  // a ring that is recorded into
public:
    DsResult Start(bool loop);
    DsResult Stop();
    DsResult GetPosition(u32 * read);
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
    static u32 GetCount(bool capture);
    static bool GetName(bool capture, u32 index, char * name, u32 nameBytes, AudioGuid * guid);

    static DsDevice * Open(const AudioGuid * guid);  // null: the default one
    static DsCapture * OpenCapture(const AudioGuid * guid, const DsFormat & format, u32 bytes);
    void Close();  // buffers that are left stay silent

    DsResult GetCaps(DsDeviceCaps * caps);
    AudioSpeakerMode GetSpeakers();
    void SetSpeakers(AudioSpeakerMode speakers);  // as many as there are: the others are silent
    DsResult CreateBuffer(const DsBufferDescription & description, DsBuffer ** buffer);
    DsResult DuplicateBuffer(DsBuffer * from, DsBuffer ** buffer);  // with the same samples
    DsResult GetListener(DsListener * listener);
    DsResult SetListener(const DsListener & listener, bool deferred);
    DsResult CommitDeferred();

private:
    DsDevice() = default;
    struct Data;
    Data * m_data = nullptr;
};

// For tests: what the next device that is opened can do, and what happens to it.
struct DsSimulation {
    u32 buffers2d = 64;
    u32 buffers3d = 64;
    u32 eaxVersion = 3;  // 0 to 5
    bool loseDevice = false;
    bool loseBuffers = false;
};
void DsSimulate(const DsSimulation & simulation);

}  // namespace qmix
