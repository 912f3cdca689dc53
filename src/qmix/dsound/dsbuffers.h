// dsbuffers.h - what a device of the old kind and its buffers know of each other.
//
// All of it is guarded by the device's lock. Buffers keep the device's state alive: one that is left when the
// device closes stays silent, and can be released later.
#pragma once
#include "base/os/system/lock.h"
#include "qmix/dsound/dsmodel.h"
#include "qmix/effect/roomreverb.h"
#include "qmix/format.h"
#include "qmix/mix/resample.h"
#include <memory>
#include <vector>

struct HostAudioStream;

namespace qmix {

constexpr u32 DS_MIN_RATE = 100, DS_MAX_RATE = 200000;

struct DsSamples {   // may belong to several buffers
    struct Locked {  // its owner writes here, and nobody hears it before Unlock
        u32 offset;
        std::vector<u8> bytes;
    };
    std::vector<u8> bytes;
    std::vector<Locked> locked;
};

constexpr u32 DS_MAX_SPEAKERS = 8;

struct DsLevels {  // of a buffer, as it is heard now
    f32 speakers[DS_MAX_SPEAKERS] = {};
    f32 room = 0;  // what the reverb gets
    f32 pitch = 1;
};

struct DsRoomLevels {  // of one buffer
    f32 direct = 1;
    f32 send = 1;
    f32 pole = 0;  // of the lowpass that walls are
};

struct DsProperty {  // as it was set last
    AudioGuid set;
    u32 property;
    std::vector<u8> data;
};

struct DsDeviceState;

struct DsBufferState {
    std::shared_ptr<DsDeviceState> device;
    std::shared_ptr<DsSamples> samples;
    DsBufferDescription description = {};
    u32 references = 1;
    bool playing = false;
    bool lost = false;
    u32 flags = 0;     // of Play
    i64 position = 0;  // frames, and parts of one in the lower half
    i32 volume = 0;
    i32 pan = 0;
    u32 rate = 0;  // 0: its own
    DsBuffer3D now3d;
    DsBuffer3D next3d;  // from the next commit on
    DsRoomLevels room;
    std::vector<DsProperty> properties;
    DsLevels levels;  // as the last block ended
    f32 lowpass = 0;
    bool heard = false;

    u32 GetFrameBytes() const {
        return FormatBits(description.format.format) / 8 * description.format.channels;
    }
    u32 GetFrames() const { return static_cast<u32>(samples->bytes.size()) / GetFrameBytes(); }
};

struct DsDeviceState {
    ~DsDeviceState();
    static void OnAudioCallback(void * param, f32 * to, u32 frames);
    bool IsLost() const;
    void SetRoom(const ReverbProperties & properties);

    CritSect lock;
    HostAudioStream * stream = nullptr;
    u32 rate = 48000;
    u32 channels = 2;                                   // of the stream
    AudioSpeakerMode speakers = AUDIO_SPEAKERS_STEREO;  // that are used
    DsSimulation simulation;
    u32 used2d = 0;  // of what the device mixes itself
    u32 used3d = 0;
    std::vector<DsBufferState *> buffers;
    std::vector<DsBufferState *> playing;
    DsListener listener;
    DsListener nextListener;
    std::vector<DsProperty> properties;

private:
    void Mix(DsBufferState & buffer, u32 frames);
    void MixRoom(u32 frames);
    u32 FitSource(const DsBufferState & buffer, u32 frames);
    DsLevels FindLevels(const DsBufferState & buffer) const;

    std::unique_ptr<RoomReverb> m_room;
    bool m_roomHeard = false;
    std::vector<f32> m_mixBuffer[DS_MAX_SPEAKERS];  // of the block
    std::vector<f32> m_roomInput;
    std::vector<f32> m_roomSides[2];  // into the reverb, and out of it
    std::vector<f32> m_source;
};

bool DsFindDevice(bool capture, const AudioGuid * guid, u32 * index);  // null: the default one

}  // namespace qmix
