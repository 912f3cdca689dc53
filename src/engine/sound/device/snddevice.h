// snddevice.h - the devices that play the engine's sounds.
//
// A device creates its own sounds from samples, and plays them with a volume, a pan and a position. The base class is
// the null device: it creates no sounds, so callers must expect null. The sounds of the mute device advance in real
// time, but are not audible.
//
// Device sounds have a reference count: release each sound that a function returns once. The decode thread also calls
// the device, so these functions are thread-safe.
#pragma once
#include "engine/sound/sndformat.h"
#include "engine/sound/sound.h"
#include <atomic>

constexpr u32 SND_FLAG_PAN = 0x100;
constexpr u32 SND_FLAG_PITCH = 0x200;
constexpr u32 SND_FLAG_SCALE = 0x1000;          // has its own distance scale
constexpr u32 SND_FLAG_TIMED = 0x4000;          // repeats for a limited time
constexpr u32 SND_FLAG_STREAMING = 0x40000000;  // samples are written while it plays
constexpr u32 SND_LOOPING_MASK = SND_FLAG_LOOPING | SND_FLAG_TIMED | SND_FLAG_STREAMING;

constexpr i32 SND_SILENT = -10000;  // hundredths of a decibel, like all levels here; 0 is the maximum

struct SndPlayParams {
    u32 flags = 0;
    i32 effectiveVolume = 0;
    f32 pan = 0;  // -1 to 1
    f32 pitchScale = 1;
    f32 distanceScale = 0;
    Coord3f position = {};
};

enum SndRoomField : u32 {  // levels in hundredths of a decibel, times in seconds
    SND_ROOM_LEVEL,
    SND_ROOM_LEVEL_HIGH,
    SND_ROOM_LEVEL_LOW,
    SND_ROOM_ROLLOFF,
    SND_ROOM_DECAY_TIME,
    SND_ROOM_DECAY_HIGH,
    SND_ROOM_DECAY_LOW,
    SND_ROOM_REFLECTIONS,
    SND_ROOM_REFLECTIONS_DELAY,
    SND_ROOM_REFLECTIONS_PAN,  // x, y, z
    SND_ROOM_ECHO_TIME = SND_ROOM_REFLECTIONS_PAN + 3,
    SND_ROOM_ECHO_DEPTH,
    SND_ROOM_MODULATION_TIME,
    SND_ROOM_MODULATION_DEPTH,
    SND_ROOM_REVERB,
    SND_ROOM_REVERB_DELAY,
    SND_ROOM_REVERB_PAN,  // x, y, z
    SND_ROOM_DIFFUSION = SND_ROOM_REVERB_PAN + 3,
    SND_ROOM_AIR_ABSORPTION,
    SND_NUM_ROOM_FIELDS,
};
struct SndRoomEnvironment {  // reverb of the room around the listener
    f32 fields[SND_NUM_ROOM_FIELDS];
    bool operator==(const SndRoomEnvironment &) const = default;
};
struct SndSoundEnvironment {  // effect of the surroundings on one sound
    i32 reverbLevel = 0;
    i32 occlusionLevel = 0;  // attenuation by obstacles
};

class SndDeviceSound {
public:
    virtual ~SndDeviceSound() {}
    std::atomic<i32> references{1};
};

struct SndRegions {  // locked samples; if they wrap around, the second region is at the start of the sound
    void * data1;
    void * data2;
    u32 bytes1;
    u32 bytes2;
};

class SndDevice {
public:
    virtual ~SndDevice() {}
    virtual bool Init() { return false; }
    virtual void Shutdown() {}
    virtual void Update() {}  // call it once per frame
    virtual bool IsDeviceLost() { return false; }
    virtual void ClearDeviceLost() {}

    // data: null for silence. Returns null if the device cannot create the sound now.
    virtual SndDeviceSound * CreateSound(u32 flags, const SndWaveFormat & format, u32 bytes,
                                         const void * data) {
        return nullptr;
    }
    // The duplicate has the same samples, but plays independently.
    virtual SndDeviceSound * DuplicateSound(SndDeviceSound * sound) { return nullptr; }
    void AddRefSound(SndDeviceSound * sound) { ++sound->references; }
    virtual void ReleaseSound(SndDeviceSound * sound) {}
    virtual bool LockSound(SndDeviceSound * sound, u32 offset, u32 bytes, SndRegions * regions) {
        return false;
    }
    virtual void UnlockSound(SndDeviceSound * sound, const SndRegions & regions) {}

    virtual void PlaySound(const SndPlayParams & params, const SndWaveFormat & format,
                           SndDeviceSound * sound) {}
    virtual bool IsPlaying(SndDeviceSound * sound) { return false; }
    virtual bool GetPlayPosition(SndDeviceSound * sound, u32 * positionBytes) { return false; }
    virtual void StopLooping(SndDeviceSound * sound) {}  // the current repetition is the last one
    virtual void SetVolume(SndDeviceSound * sound, i32 volume) {}
    virtual void SetPan(SndDeviceSound * sound, f32 pan) {}
    virtual void SetFrequency(SndDeviceSound * sound, u32 hertz) {}
    virtual void SetPosition(SndDeviceSound * sound, const Coord3f & position) {}
    virtual void SetSoundEnvironment(SndDeviceSound * sound, const SndSoundEnvironment & environment) {}

    virtual void UpdateListener(const Coord3f & position, const Coord3f & forward) {}  // up is -z
    virtual void SetEnvironment(const SndRoomEnvironment & environment) {}
    virtual void Set3dSettings(f32 rolloff, f32 minDistanceFactor, f32 maxDistanceFactor, f32 defaultScale) {}

    virtual void SetForceStereo(bool isOn) {}  // takes effect at the next Init
    virtual u32 GetHardwareSoundCount() { return 0; }
    virtual u32 Get2dChannelCount() { return 0; }
    virtual u32 Get3dChannelCount() { return 0; }
    virtual u32 GetEaxVersion() { return 0; }
    virtual u32 GetSpeakerMode() { return 0; }
    virtual const char * GetDeviceName() { return "Unknown Device"; }
    virtual const char * GetVendorName() { return "Unknown Vendor"; }
};

SndDevice * SndNullDevice();
SndDevice * SndMuteDevice();
SndDevice * SndMixerDevice();
SndDevice * SndDirectSoundDevice();  // supports reverb and occlusion

// Adds information about the device to crash reports. description: may be null.
void SndDeviceReport(SndDevice & device, u32 deviceCount, const char * description);
