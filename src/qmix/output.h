// output.h - interface of the devices and files that play mixed sound.
//
// An output lists its devices, opens one, and then receives blocks of samples. Most have a ring buffer: the mixer
// thread queries the play position, and refills the blocks that have been played. Others call DspGraph::Mix from the
// device's own thread. An output may also provide hardware voices and samples, and record.
//
// The default implementations belong to an output without that feature. Lists and capabilities can be queried at any
// time. The other calls come in the order Init, Start, everything else, Stop, Close.
#pragma once
#include "qmix/reverb.h"
#include "qmix/voice.h"

namespace qmix {

class SampleSound;
struct WaveFormat;

struct OutputFormat {  // in: as requested; out: as opened
    u32 rate;
    AudioFormat format;
    u32 channels;
    AudioSpeakerMode speakers;  // if Init changes it, the system's number of channels follows
    u32 blockSamples;
    u32 blocks;
};

struct OutputCaps {
    u32 flags = 0;  // AUDIO_CAPS_...
    u32 minRate = 0;
    u32 maxRate = 0;
    AudioSpeakerMode speakers = AUDIO_SPEAKERS_STEREO;
    u32 voices2d = 0;
    u32 voices3d = 0;
};

// A range of a ring buffer, in two pieces if it wraps around.
struct RingPieces {
    void * data1;
    void * data2;
    u32 length1;
    u32 length2;
};

class Output;

struct OutputDescription {  // must outlive its outputs
    const char * name;
    AudioOutputType type;
    bool polled;         // the mixer thread fills its ring buffer: GetPosition, Lock, Unlock
    bool mixesInUpdate;  // mixes one block per system update, independent of real time
    Output * (*create)();
};

class Output {
public:
    explicit Output(const OutputDescription * description) : m_description(description) {}
    virtual ~Output() {}

    virtual AudioResult GetDriverCount(u32 * count) = 0;
    virtual AudioResult GetDriverInfo(u32 driver, char * name, u32 nameBytes, AudioGuid * guid) = 0;
    virtual AudioResult GetDriverCaps(u32 driver, OutputCaps * caps) = 0;

    virtual AudioResult Init(u32 driver, u32 flags, OutputFormat * format, void * driverData) = 0;
    virtual AudioResult Close() { return RESULT_OK; }  // also called after a failed Init
    virtual AudioResult Start() { return RESULT_OK; }
    virtual AudioResult Stop() { return RESULT_OK; }
    // Called by SystemI::Update; fails when the device is lost.
    virtual AudioResult Update() { return RESULT_OK; }
    virtual void * GetHandle() { return nullptr; }

    // Called by the mixer thread. Positions are in samples, offsets and lengths in bytes.
    virtual AudioResult GetPosition(u32 * position) { return RESULT_NO_CALLBACK; }
    virtual AudioResult Lock(u32 offset, u32 length, RingPieces * pieces) { return RESULT_NO_CALLBACK; }
    virtual AudioResult Unlock(const RingPieces & pieces) { return RESULT_OK; }
    virtual void OnBlockMixed() {}

    virtual bool HasHardwareSamples() const { return false; }
    virtual u32 GetMaxSampleChannels(u32 mode) { return 8; }
    virtual SampleSound * NewSample(u32 mode) { return nullptr; }
    virtual AudioResult SetReverb(const ReverbProperties & properties) { return RESULT_OK; }

    virtual AudioResult RecordGetDriverCount(u32 * count) { return RESULT_NO_CALLBACK; }
    virtual AudioResult RecordGetDriverInfo(u32 driver, char * name, u32 nameBytes, AudioGuid * guid) {
        return RESULT_NO_CALLBACK;
    }
    virtual AudioResult RecordStart(u32 driver, SoundI * sound, bool loop) { return RESULT_NO_CALLBACK; }
    virtual AudioResult RecordStop() { return RESULT_OK; }
    virtual AudioResult RecordGetPosition(u32 * position) { return RESULT_NO_CALLBACK; }
    virtual AudioResult RecordLock(u32 offset, u32 length, RingPieces * pieces) { return RESULT_NO_CALLBACK; }
    virtual AudioResult RecordUnlock(const RingPieces & pieces) { return RESULT_OK; }

    const OutputDescription * GetDescription() const { return m_description; }
    ChannelPool * GetPool(u32 mode) { return mode & AUDIO_3D ? pool3d : pool2d; }

    SystemI * system = nullptr;
    ChannelPool * pool2d = nullptr;
    ChannelPool * pool3d = nullptr;    // may equal pool2d
    u32 extraBlocks = 0;               // ring blocks in addition to the requested number
    SoundI * recordedSound = nullptr;  // recorded into; changed under DspGraph::lock
    u32 recordRate = 0;                // sample rate of the device's ring buffer, which contains floats
    u32 recordFrames = 0;              // length of that ring buffer

protected:
    const OutputDescription * m_description;
};

AudioGuid GuidFromName(const char * name);  // for devices without a GUID

// The pieces of a ring buffer, from an offset on. RESULT_BAD_ARGUMENT: the offset is beyond its end.
AudioResult RingLock(void * ring, u32 ringBytes, u32 offset, u32 length, RingPieces * pieces);

}  // namespace qmix
