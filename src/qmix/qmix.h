// qmix.h - the audio library: mixes sounds, and plays them on a device.
//
// A system has a fixed number of channels. A sound consists of samples in memory, a file or a stream, and plays on a
// channel that the system selects. If more channels play than there are voices, the least important ones become
// virtual: they continue silently. Call AudioSystemUpdate once per frame.
//
//     AudioSystem * system;
//     AudioSystemCreate(&system);
//     AudioSystemInit(system, 128, 0, nullptr);
//     AudioSystemCreateSound(system, samples, AUDIO_RAW | AUDIO_MEMORY | AUDIO_SOFTWARE, &info, &sound);
//     AudioSystemPlaySound(system, AUDIO_ANY_CHANNEL, sound, false, &channel);
//
// The game's sound engine is the only caller. Every function returns a result; none logs an error or ends the
// program. Calls must not overlap. The library mixes, reads ahead and loads on its own threads.
//
// The implementation is in the namespace qmix. Start with system.h; each kind of object has its own header.
#pragma once
#include "host/types.h"

namespace qmix {
class SystemI;
class SoundI;
}  // namespace qmix
using AudioSystem = qmix::SystemI;
using AudioSound = qmix::SoundI;

// Handle of a channel: indices of the system and the channel, and a play counter. It becomes invalid when the channel
// plays another sound.
enum AudioChannel : u32 {
    AUDIO_NO_CHANNEL
};

enum AudioResult : i32 {
    RESULT_OK = 0,
    RESULT_NO_SAMPLE_DATA = 2,  // the sound has no samples to lock
    RESULT_NO_FREE_CHANNEL = 10,
    RESULT_CHANNEL_REUSED = 11,
    RESULT_NO_DEVICE_LIST = 12,
    RESULT_BAD_CONNECTION = 14,
    RESULT_NO_CONVERSION = 15,
    RESULT_CONNECTION_NOT_FOUND = 16,
    RESULT_TOO_MANY_INPUTS = 18,
    RESULT_FILE_ERROR = 19,
    RESULT_FILE_NO_SEEK = 20,
    RESULT_FILE_CANCELLED = 21,
    RESULT_FILE_END = 22,
    RESULT_FILE_NOT_FOUND = 23,
    RESULT_BAD_FORMAT = 25,
    RESULT_HTTP_TOO_MANY_REDIRECTS = 26,
    RESULT_HTTP_FORBIDDEN = 27,
    RESULT_HTTP_PROXY_REFUSED = 28,
    RESULT_HTTP_SERVER_FAILED = 29,
    RESULT_HTTP_TIMEOUT = 30,
    RESULT_NOT_CREATED = 31,
    RESULT_ALREADY_STARTED = 32,
    RESULT_MISSING_OBJECT = 33,
    RESULT_BAD_HANDLE = 36,
    RESULT_BAD_ARGUMENT = 37,
    RESULT_BAD_SPEAKER = 38,
    RESULT_BAD_LISTENER = 39,  // its directions are not unit vectors
    RESULT_GROUP_FULL = 41,
    RESULT_OUT_OF_MEMORY = 42,
    RESULT_NOT_IN_PLACE = 43,
    RESULT_NOT_3D = 47,
    RESULT_NO_SOFTWARE_MIXER = 49,
    RESULT_CONNECT_FAILED = 50,
    RESULT_SOCKET_FAILED = 51,
    RESULT_BAD_URL = 52,
    RESULT_WOULD_BLOCK = 53,
    RESULT_STILL_OPENING = 54,
    RESULT_DEVICE_TAKEN = 55,  // used by another program
    RESULT_DEVICE_BUSY = 56,
    RESULT_DRIVER_CALL_FAILED = 57,
    RESULT_DEVICE_FORMAT = 59,  // the device refuses the format of the mix
    RESULT_OUTPUT_START_FAILED = 60,
    RESULT_NO_OUTPUT = 61,
    RESULT_NOT_PASSTHROUGH = 63,
    RESULT_NO_PLUGIN = 66,
    RESULT_NO_DRIVER = 67,
    RESULT_RECORD_FAILED = 68,
    RESULT_BAD_REVERB_INSTANCE = 69,
    RESULT_SUBSOUND_TAKEN = 70,
    RESULT_SUBSOUND_FIXED = 71,
    RESULT_SUBSOUND_MISMATCH = 72,
    RESULT_ONLY_SUBSOUNDS = 73,
    RESULT_UNSUPPORTED = 74,
    RESULT_TOO_MANY_CHANNELS = 75,
    RESULT_NOT_INITIALISED = 77,
    RESULT_NO_CALLBACK = 78,
};

enum AudioFormat : u32 {
    AUDIO_FORMAT_NONE,
    AUDIO_FORMAT_PCM8,  // signed, as all formats
    AUDIO_FORMAT_PCM16,
    AUDIO_FORMAT_PCM24,
    AUDIO_FORMAT_PCM32,
    AUDIO_FORMAT_FLOAT,
    AUDIO_FORMAT_ADPCM14,  // 4-bit: 14 samples in 8 bytes
    AUDIO_FORMAT_ADPCM64,  // 64 samples in 36 bytes
    AUDIO_FORMAT_ADPCM28,  // 28 samples in 16 bytes
    AUDIO_FORMAT_STREAM1,  // compressed: one byte counts as one sample
    AUDIO_FORMAT_STREAM2,
    AUDIO_FORMATS,
};

enum AudioUnit : u32 {  // unit of positions and lengths
    AUDIO_UNIT_MS = 0x1,
    AUDIO_UNIT_PCM = 0x2,  // samples per channel
    AUDIO_UNIT_PCM_BYTES = 0x4,
    AUDIO_UNIT_RAW_BYTES = 0x8,  // encoded bytes of the file
    // Positions in a sentence, see SoundI::SetSentence.
    AUDIO_UNIT_SENTENCE_MS = 0x10000,
    AUDIO_UNIT_SENTENCE_PCM = 0x20000,
    AUDIO_UNIT_SENTENCE_PCM_BYTES = 0x40000,
    AUDIO_UNIT_SENTENCE_ENTRY = 0x80000,
    AUDIO_UNIT_SENTENCE_SUBSOUND = 0x100000,
};

enum AudioSpeakerMode : u32 {
    AUDIO_SPEAKERS_RAW,
    AUDIO_SPEAKERS_MONO,
    AUDIO_SPEAKERS_STEREO,
    AUDIO_SPEAKERS_QUAD,
    AUDIO_SPEAKERS_SURROUND,
    AUDIO_SPEAKERS_5POINT1,
    AUDIO_SPEAKERS_7POINT1,
    AUDIO_SPEAKERS_ENCODED,  // surround in two channels
};  // surround, matrix-encoded in two channels

enum AudioOutputType : i32 {
    AUDIO_OUTPUT_SOFTWARE = -2,  // voices of the software mixer
    AUDIO_OUTPUT_AUTO = 0,
    AUDIO_OUTPUT_NO_SOUND = 2,
    AUDIO_OUTPUT_NO_SOUND_STEPPED = 4,    // mixes one block per AudioSystemUpdate
    AUDIO_OUTPUT_WAV_WRITER_STEPPED = 5,  // driverData of AudioSystemInit: the path of the file
    AUDIO_OUTPUT_DSOUND = 6,
    AUDIO_OUTPUT_WINMM = 7,
    AUDIO_OUTPUT_OPENAL = 8,
    AUDIO_OUTPUT_WASAPI = 9,
    AUDIO_OUTPUT_ASIO = 10,
};

// --- Sound modes --------------------------------------------------------------------------------------

constexpr u32 AUDIO_LOOP_OFF = 0x1, AUDIO_LOOP_NORMAL = 0x2, AUDIO_LOOP_PING_PONG = 0x4;
constexpr u32 AUDIO_2D = 0x8, AUDIO_3D = 0x10;
constexpr u32 AUDIO_HARDWARE = 0x20, AUDIO_SOFTWARE = 0x40;  // mixed by the device or by the library
constexpr u32 AUDIO_STREAM = 0x80;                           // decoded while it plays
constexpr u32 AUDIO_SAMPLE = 0x100;                          // decoded completely when it is loaded
constexpr u32 AUDIO_COMPRESSED = 0x200;                      // compressed in memory, decoded while it plays
constexpr u32 AUDIO_USER_DATA = 0x400;                       // AudioExtraInfo::read writes the samples
constexpr u32 AUDIO_MEMORY = 0x800;  // nameOrData is the content of the file, which is copied
constexpr u32 AUDIO_RAW = 0x1000;    // samples without a header; AudioExtraInfo has their format
constexpr u32 AUDIO_OPEN_ONLY = 0x2000;
constexpr u32 AUDIO_NONBLOCKING = 0x10000;
constexpr u32 AUDIO_IS_STREAM = 0x20000;  // set by the library
constexpr u32 AUDIO_HEAD_RELATIVE = 0x40000, AUDIO_WORLD_RELATIVE = 0x80000;
constexpr u32 AUDIO_ROLLOFF_INVERSE = 0x100000, AUDIO_ROLLOFF_LINEAR = 0x200000,
              AUDIO_ROLLOFF_CUSTOM = 0x4000000;
constexpr u32 AUDIO_WIDE_NAME = 0x1000000;  // UTF-16
constexpr u32 AUDIO_NO_TAGS = 0x2000000;    // skips the search for tags: opens faster
constexpr u32 AUDIO_NO_NAME = 0x8000000;    // does not store the name of the sound
// nameOrData is the content of the file, and must remain valid
constexpr u32 AUDIO_MEMORY_IN_PLACE = 0x10000000;
constexpr u32 AUDIO_IGNORE_GEOMETRY = 0x40000000;
constexpr u32 AUDIO_PAUSE_WHEN_VIRTUAL = 0x80000000;  // its position does not advance while it is virtual

// --- Flags for AudioSystemInit ------------------------------------------------------------------------

constexpr u32 AUDIO_INIT_STREAMS_BY_UPDATE = 0x1;  // AudioSystemUpdate decodes streams, instead of a thread
constexpr u32 AUDIO_INIT_RIGHT_HANDED = 0x2;
constexpr u32 AUDIO_INIT_NO_SOFTWARE = 0x4;
constexpr u32 AUDIO_INIT_OCCLUSION_LOWPASS = 0x8;  // occluded sounds are muffled, too
constexpr u32 AUDIO_INIT_REAR_LOWPASS = 0x10;      // sounds behind the listener are muffled
constexpr u32 AUDIO_INIT_PROFILER = 0x20;
constexpr u32 AUDIO_INIT_REVERB_AFTER_EFFECTS = 0x40;
constexpr u32 AUDIO_INIT_SILENT_IS_VIRTUAL = 0x80;
constexpr u32 AUDIO_INIT_EXCLUSIVE = 0x100;
constexpr u32 AUDIO_INIT_MIX_BY_UPDATE = 0x400000;

// --- Capabilities of drivers --------------------------------------------------------------------------

constexpr u32 AUDIO_CAPS_HARDWARE_3D = 0x1, AUDIO_CAPS_EMULATED = 0x2, AUDIO_CAPS_MULTICHANNEL = 0x4;
constexpr u32 AUDIO_CAPS_PCM8 = 0x8, AUDIO_CAPS_PCM16 = 0x10, AUDIO_CAPS_PCM24 = 0x20,
              AUDIO_CAPS_PCM32 = 0x40;
constexpr u32 AUDIO_CAPS_FLOAT = 0x80;
constexpr u32 AUDIO_CAPS_EAX2 = 0x100, AUDIO_CAPS_EAX3 = 0x200, AUDIO_CAPS_EAX4 = 0x400,
              AUDIO_CAPS_EAX5 = 0x800;

struct AudioGuid {
    u32 data1;
    u16 data2;
    u16 data3;
    u8 data4[8];
    bool operator==(const AudioGuid &) const = default;
};

struct AudioFileCallbacks {  // replace disk access; all four, or none
    AudioResult (*open)(const void * name, bool wide, u32 * bytes, void ** handle, void ** userData);
    AudioResult (*close)(void * handle, void * userData);
    AudioResult (*read)(void * handle, void * buffer, u32 bytes, u32 * bytesRead, void * userData);
    AudioResult (*seek)(void * handle, u32 position, void * userData);
};

struct AudioExtraInfo {
    u32 size = sizeof(AudioExtraInfo);
    u32 length = 0;  // bytes: of data in memory, including fileOffset, or of the data that `read` writes
    u32 fileOffset = 0;
    u32 channels = 0;  // the next three are required for AUDIO_RAW and AUDIO_USER_DATA
    u32 frequency = 0;
    AudioFormat format = AUDIO_FORMAT_NONE;
    u32 decodeSamples = 0;  // size of a stream's decode buffer; 0: the system's default
    u32 subsounds = 0;      // 0: as many as the file has
    AudioResult (*read)(AudioSound * sound, void * buffer, u32 bytes) = nullptr;
    AudioResult (*seek)(AudioSound * sound, i32 subsound, u32 position, AudioUnit unit) = nullptr;
    // For AUDIO_NONBLOCKING: called by the loader thread when the sound is open, or has failed.
    AudioResult (*onOpened)(AudioSound * sound, AudioResult result) = nullptr;
    void * userData = nullptr;
    u32 codecType = 0;  // CodecType; 0: any
    AudioFileCallbacks file = {};
    u32 channelOrder = 0;  // 1: all channels to the centre; 2: alternately to left and right
    u32 initialPosition = 0;
    AudioUnit initialPositionUnit = {};
    const char * key = nullptr;  // the file's bytes are scrambled with it
};

// AUDIO_SAME_CHANNEL: the channel of the passed handle
constexpr i32 AUDIO_ANY_CHANNEL = -1, AUDIO_SAME_CHANNEL = -2;
constexpr i32 AUDIO_LOOP_FOREVER = -1;

// --- Systems. Select the device before AudioSystemInit ------------------------------------------------

AudioResult AudioSystemCreate(AudioSystem ** system);  // at most 15
AudioResult AudioSystemRelease(AudioSystem * system);
AudioResult AudioSystemSelectOutput(AudioSystem * system, AudioOutputType type);
AudioResult AudioSystemGetDriverCount(AudioSystem * system, u32 * count);
AudioResult AudioSystemGetDriverInfo(AudioSystem * system, u32 driver, char * name, u32 nameBytes,
                                     AudioGuid * guid);
AudioResult AudioSystemGetDriverCaps(AudioSystem * system, u32 driver, u32 * caps, u32 * minRate,
                                     u32 * maxRate, AudioSpeakerMode * speakers);
AudioResult AudioSystemGetDriver(AudioSystem * system, u32 * driver);
AudioResult AudioSystemSetSoftwareChannels(AudioSystem * system, u32 voices);
AudioResult AudioSystemSetMixBuffer(AudioSystem * system, u32 blockSamples, u32 blocks);
AudioResult AudioSystemSetSpeakerMode(AudioSystem * system, AudioSpeakerMode mode);
AudioResult AudioSystemInit(AudioSystem * system, u32 maxChannels, u32 flags, void * driverData);

AudioResult AudioSystemUpdate(AudioSystem * system);
AudioResult AudioSystemSet3DSettings(AudioSystem * system, f32 doppler, f32 unitsPerMetre, f32 rolloff);
AudioResult AudioSystemSet3DListener(AudioSystem * system, u32 listener, const Coord3f * position,
                                     const Coord3f * velocity, const Coord3f * forward, const Coord3f * up);
AudioResult AudioSystemGetHardwareChannels(AudioSystem * system, u32 * count2d, u32 * count3d, u32 * total);
AudioResult AudioSystemCreateSound(AudioSystem * system, const void * nameOrData, u32 mode,
                                   const AudioExtraInfo * info, AudioSound ** sound);
AudioResult AudioSystemPlaySound(AudioSystem * system, i32 channelIndex, AudioSound * sound, bool paused,
                                 AudioChannel * channel);
AudioResult AudioSystemGetChannel(AudioSystem * system, u32 index, AudioChannel * channel);

// --- Sounds -------------------------------------------------------------------------------------------

AudioResult AudioSoundRelease(AudioSound * sound);  // stops the sound first
// Returns two pieces if the range wraps around the end of the sound. Changes become audible with AudioSoundUnlock.
AudioResult AudioSoundLock(AudioSound * sound, u32 offset, u32 length, void ** data1, void ** data2,
                           u32 * length1, u32 * length2);
AudioResult AudioSoundUnlock(AudioSound * sound, void * data1, void * data2, u32 length1, u32 length2);

// --- Channels -----------------------------------------------------------------------------------------

AudioResult AudioChannelStop(AudioChannel channel);
AudioResult AudioChannelSetPaused(AudioChannel channel, bool paused);
AudioResult AudioChannelSetVolume(AudioChannel channel, f32 volume);    // 0 to 1
AudioResult AudioChannelSetFrequency(AudioChannel channel, f32 hertz);  // below 0: backwards
AudioResult AudioChannelSetPan(AudioChannel channel, f32 pan);          // -1 to 1
AudioResult AudioChannelGetPosition(AudioChannel channel, u32 * position, AudioUnit unit);
AudioResult AudioChannelSet3DAttributes(AudioChannel channel, const Coord3f * position,
                                        const Coord3f * velocity);
AudioResult AudioChannelSet3DMinMaxDistance(AudioChannel channel, f32 min, f32 max);
AudioResult AudioChannelIsPlaying(AudioChannel channel, bool * playing);
AudioResult AudioChannelSetLoopCount(AudioChannel channel, i32 count);
