// openalapi.h - the functions of an OpenAL library that may be installed, and its reverb properties.
//
// The library is loaded at run time. It is only used if it exports all functions.
#pragma once
#include "qmix/eax.h"

namespace qmix {

enum OpenAlName : i32 {
    AL_SOURCE_RELATIVE = 0x202,
    AL_PITCH = 0x1003,
    AL_POSITION = 0x1004,
    AL_VELOCITY = 0x1006,
    AL_LOOPING = 0x1007,
    AL_BUFFER = 0x1009,
    AL_GAIN = 0x100A,
    AL_ORIENTATION = 0x100F,
    AL_SOURCE_STATE = 0x1010,
    AL_PLAYING = 0x1012,
    AL_BUFFERS_PROCESSED = 0x1016,
    AL_REFERENCE_DISTANCE = 0x1020,
    AL_ROLLOFF_FACTOR = 0x1021,
    AL_MAX_DISTANCE = 0x1023,
    AL_FORMAT_MONO16 = 0x1101,
    ALC_MAJOR_VERSION = 0x1000,
    ALC_MINOR_VERSION = 0x1001,
    ALC_DEVICE_SPECIFIER = 0x1005,
};

struct OpenAlApi {  // in the order of NAMES in openalapi.cpp
    using Unused = void();

    Unused * unused1[11];  // states and single values
    const char * (*getString)(i32 name);
    i32 (*getError)();
    u8 (*isExtensionPresent)(const char * name);
    void * (*getProcAddress)(const char * name);
    i32 (*getEnumValue)(const char * name);

    Unused * unused2[3];
    void (*listenerfv)(i32 name, const f32 * values);
    Unused * unused3[4];

    void (*genSources)(i32 count, u32 * sources);
    void (*deleteSources)(i32 count, const u32 * sources);
    Unused * unused4;
    void (*sourcei)(u32 source, i32 name, i32 value);
    void (*sourcef)(u32 source, i32 name, f32 value);
    Unused * unused5;
    void (*sourcefv)(u32 source, i32 name, const f32 * values);
    void (*getSourcei)(u32 source, i32 name, i32 * value);
    Unused * unused6[2];
    void (*sourcePlayv)(i32 count, const u32 * sources);
    void (*sourcePausev)(i32 count, const u32 * sources);
    Unused * unused7;
    void (*sourcePlay)(u32 source);
    Unused * unused8;
    void (*sourceStop)(u32 source);
    void (*genBuffers)(i32 count, u32 * buffers);
    void (*deleteBuffers)(i32 count, const u32 * buffers);
    Unused * unused9;
    void (*bufferData)(u32 buffer, i32 format, const void * data, i32 bytes, i32 rate);
    Unused * unused10[2];
    void (*sourceQueueBuffers)(u32 source, i32 count, const u32 * buffers);
    void (*sourceUnqueueBuffers)(u32 source, i32 count, u32 * buffers);
    Unused * unused11;
    void (*dopplerFactor)(f32 factor);
    Unused * unused12;

    const char * (*contextGetString)(void * device, i32 name);
    void (*contextGetIntegerv)(void * device, i32 name, i32 count, i32 * values);
    void * (*openDevice)(const char * name);
    u8 (*closeDevice)(void * device);
    void * (*createContext)(void * device, const i32 * attributes);
    u8 (*makeContextCurrent)(void * context);
    Unused * unused13[4];
    void (*destroyContext)(void * context);
    i32 (*contextGetError)(void * device);
    Unused * unused14[3];
    void (*speedOfSound)(f32 speed);
};

bool OpenAlLoad(OpenAlApi * api);  // false: the library is missing or incomplete
void OpenAlOverrideApi(            // for tests: replaces the library; null: restores it
    const OpenAlApi * api);        // for tests: this one is loaded from now on; null: the system's

// Reverb properties, if the library supports them. SetProperty and GetProperty return false on errors.
struct OpenAlEax {
    using PropertyFunction = i32 (*)(const AudioGuid * set, u32 property, u32 source, void * data, u32 bytes);

    const OpenAlApi * api = nullptr;
    EaxVersion version = EAX_NONE;
    PropertyFunction setFunction = nullptr;
    PropertyFunction getFunction = nullptr;
    bool isSlotLoaded[4] = {};  // the slot has a reverb

    void Init(const OpenAlApi * newApi);
    bool SetProperty(const AudioGuid & propertySet, u32 property, u32 source, const void * data,
                     u32 bytes) const;
    bool GetProperty(const AudioGuid & propertySet, u32 property, u32 source, void * data, u32 bytes) const;
    AudioResult SetReverb(const ReverbProperties & properties);
    AudioResult SetSourceProperties(u32 source, const ReverbChannelProperties & properties) const;
    void MuteReverb(u32 source) const;  // no reverb input
    // Removes the settings of the previous voice. Returns the properties that the source has then.
    ReverbChannelProperties ResetSource(u32 source) const;
    // Only for the fifth generation. is3d: the source also has a position.
    AudioResult SetSpeakers(u32 source, bool is3d, const EaxSpeakerLevel * levels, u32 count) const;

private:
    bool LoadSlotReverb(const AudioGuid & slot, bool * isSlotLoaded) const;
};

}  // namespace qmix
