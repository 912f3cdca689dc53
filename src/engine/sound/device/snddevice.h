// snddevice.h - what plays the engine's sounds: the mixer, or something that only behaves as if it did.
//
// A device makes sounds of its own from samples, and plays them with the volume, the pan and the place that it is
// given. What this class does itself is right where there is no device at all: it makes no sounds, and whoever
// asked for one goes on without. The mute device makes sounds that play in time and are never heard.
//
// Device sounds are counted: each that a call gives is released once. The decode thread calls, too, and a device
// lets one thread in at a time.
#pragma once
#include "engine/sound/sndformat.h"
#include "engine/sound/sound.h"
#include <atomic>

constexpr u32 SND_FLAG_PAN = 0x100;
constexpr u32 SND_FLAG_PITCH = 0x200;
constexpr u32 SND_FLAG_SCALE = 0x1000;          // has a distance scale of its own
constexpr u32 SND_FLAG_TIMED = 0x4000;          // plays round and round for a time
constexpr u32 SND_FLAG_STREAMING = 0x40000000;  // its samples are written while it plays
constexpr u32 SND_LOOPING_MASK = SND_FLAG_LOOPING | SND_FLAG_TIMED | SND_FLAG_STREAMING;

constexpr i32 SND_SILENT = -10000;  // hundredths of a decibel, as all levels here; 0 is the loudest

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
struct SndRoomEnvironment {  // how the room sounds around the listener
    f32 fields[SND_NUM_ROOM_FIELDS];
    bool operator==(const SndRoomEnvironment &) const = default;
};
struct SndSoundEnvironment {  // and what lies between him and a sound
    i32 reverbLevel = 0;      // how much of it the room gives back
    i32 occlusionLevel = 0;
};

class SndDeviceSound {
public:
    virtual ~SndDeviceSound() {}
    std::atomic<i32> references{1};
};

struct SndRegions {  // of a locked sound; the second begins at its start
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
    virtual void Update() {}  // once a frame
    virtual bool IsDeviceLost() { return false; }
    virtual void ClearDeviceLost() {}

    // data: null for silence. Null when the device cannot have it now.
    virtual SndDeviceSound * CreateSound(u32 flags, const SndWaveFormat & format, u32 bytes,
                                         const void * data) {
        return nullptr;
    }
    virtual SndDeviceSound * DuplicateSound(SndDeviceSound * sound) {
        return nullptr;
    }  // plays the same samples by itself
    void AddRefSound(SndDeviceSound * sound) { ++sound->references; }
    virtual void ReleaseSound(SndDeviceSound * sound) {}
    virtual bool LockSound(SndDeviceSound * sound, u32 offset, u32 bytes, SndRegions * regions) {
        return false;
    }
    virtual void UnlockSound(SndDeviceSound * sound, const SndRegions & regions) {}

    virtual void PlaySound(const SndPlayParams & params, const SndWaveFormat & format,
                           SndDeviceSound * sound) {}
    virtual bool IsPlaying(SndDeviceSound * sound) { return false; }
    virtual bool GetPlayPosition(SndDeviceSound * sound, u32 * bytes) { return false; }
    virtual void StopLooping(SndDeviceSound * sound) {}  // it ends when this pass does
    virtual void SetVolume(SndDeviceSound * sound, i32 volume) {}
    virtual void SetPan(SndDeviceSound * sound, f32 pan) {}
    virtual void SetFrequency(SndDeviceSound * sound, u32 hertz) {}
    virtual void SetPosition(SndDeviceSound * sound, const Coord3f & position) {}
    virtual void SetSoundEnvironment(SndDeviceSound * sound, const SndSoundEnvironment & environment) {}

    virtual void UpdateListener(const Coord3f & position, const Coord3f & forward) {}  // the world's up is -z
    virtual void SetEnvironment(const SndRoomEnvironment & environment) {}
    virtual void Set3dSettings(f32 rolloff, f32 minFactor, f32 maxFactor, f32 defaultScale) {}

    virtual void SetForceStereo(bool isOn) {}  // for the next Init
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
SndDevice * SndDirectSoundDevice();  // has rooms and walls

// For a crash report. description: of the device, or null.
void SndDeviceReport(SndDevice & device, u32 deviceCount, const char * description);
