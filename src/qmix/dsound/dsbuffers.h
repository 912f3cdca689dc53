// dsbuffers.h - the state that a dsmodel.h device shares with its buffers.
//
// All of it is guarded by the device's lock. Buffers keep the state alive: a buffer that outlives its device is
// silent, and can still be released.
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

struct DsSamples {        // may be shared by several buffers
    struct LockedRange {  // written by the caller, and copied to `bytes` by Unlock
        u32 offset;
        std::vector<u8> bytes;
    };
    std::vector<u8> bytes;
    std::vector<LockedRange> locked;
};

constexpr u32 DS_MAX_SPEAKERS = 8;

struct DsLevels {  // current gains and pitch of a buffer
    f32 speakers[DS_MAX_SPEAKERS] = {};
    f32 reverb = 0;  // input of the reverb
    f32 pitch = 1;
};

struct DsReverbLevels {  // gains of a buffer by its reverb properties
    f32 direct = 1;
    f32 send = 1;
    f32 pole = 0;  // coefficient of the occlusion's lowpass; 0: off
};

struct DsProperty {  // the last value that was set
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
    u32 flags = 0;     // DS_PLAY_...
    i64 position = 0;  // in frames, 32.32 fixed point
    i32 volume = 0;
    i32 pan = 0;
    u32 rate = 0;  // 0: the rate of the format
    DsBuffer3D current3d;
    DsBuffer3D deferred3d;  // applied by the next commit
    DsReverbLevels reverbLevels;
    std::vector<DsProperty> properties;
    DsLevels levels;  // at the end of the last block
    f32 lowpassState = 0;
    bool hasLevels = false;

    u32 GetFrameBytes() const {
        return FormatBits(description.format.format) / 8 * description.format.channels;
    }
    u32 GetFrames() const { return static_cast<u32>(samples->bytes.size()) / GetFrameBytes(); }
};

struct DsDeviceState {
    ~DsDeviceState();
    static void OnAudioCallback(void * param, f32 * output, u32 frames);
    bool IsLost() const;
    void SetReverb(const ReverbProperties & properties);

    CritSect lock;
    HostAudioStream * stream = nullptr;
    u32 rate = 48000;
    u32 channels = 2;                                   // channels of the stream
    AudioSpeakerMode speakers = AUDIO_SPEAKERS_STEREO;  // the ones in use
    DsSimulation simulation;
    u32 usedBuffers2d = 0;  // hardware buffers in use
    u32 usedBuffers3d = 0;
    std::vector<DsBufferState *> buffers;
    std::vector<DsBufferState *> playingBuffers;
    DsListener listener;
    DsListener nextListener;
    std::vector<DsProperty> properties;

private:
    void Mix(DsBufferState & buffer, u32 frames);
    void MixReverb(u32 frames);
    // Returns the number of channels that remain in m_source.
    u32 ReduceChannels(const DsBufferState & buffer, u32 frames);
    DsLevels ComputeLevels(const DsBufferState & buffer) const;

    std::unique_ptr<RoomReverb> m_reverb;
    bool m_isReverbAudible = false;
    std::vector<f32> m_mixBuffer[DS_MAX_SPEAKERS];  // one per speaker, for the current block
    std::vector<f32> m_reverbInput;
    std::vector<f32> m_reverbStereo[2];  // input and output of the reverb
    std::vector<f32> m_source;
};

// A null guid finds the first device, which is the default one. Returns false if there is no such device.
bool DsFindDevice(HostAudioDirection direction, const AudioGuid * guid, u32 * index);

}  // namespace qmix
