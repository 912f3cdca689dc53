// output.h - where mixed sound goes.
//
// An output lists its devices, opens one, and from then on gets blocks. Most have a ring of blocks: the mixer's
// thread asks how far the device has played, and fills what lies behind. Others mix from the device's own
// thread, by DspGraph::Mix. An output may also bring voices and samples of its own, and record.
//
// What an output cannot do, it answers as this class does. The order of calls: lists and capabilities at any
// time; Init, Start, everything else, Stop, Close.
#pragma once
#include "qmix/reverb.h"
#include "qmix/voice.h"

namespace qmix {

class SampleSound;
struct WaveFormat;

struct OutputFormat {  // asked for, and then what it has become
    u32 rate;
    AudioFormat format;
    u32 channels;
    AudioSpeakerMode speakers;  // a change tells the system the number of channels
    u32 blockSamples;
    u32 blocks;
};

struct OutputCaps {
    u32 caps = 0;  // AUDIO_CAPS_...
    u32 minRate = 0;
    u32 maxRate = 0;
    AudioSpeakerMode speakers = AUDIO_SPEAKERS_STEREO;
    u32 voices2d = 0;
    u32 voices3d = 0;
};

struct RingPieces {
    void * data1;
    void * data2;
    u32 length1;
    u32 length2;
};

class Output;

struct OutputDescription {  // lives as long as the program
    const char * name;
    AudioOutputType type;
    bool polled;   // by the mixer's thread: GetPosition, Lock, Unlock
    bool stepped;  // mixes with each update, and not as time goes by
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
    virtual AudioResult Close() { return RESULT_OK; }  // also after an Init that failed
    virtual AudioResult Start() { return RESULT_OK; }
    virtual AudioResult Stop() { return RESULT_OK; }
    virtual AudioResult Update() { return RESULT_OK; }  // with the system's; fails when the device has gone
    virtual void * GetHandle() { return nullptr; }

    // The mixer's thread. Positions in samples, offsets and lengths in bytes.
    virtual AudioResult GetPosition(u32 * position) { return RESULT_NO_CALLBACK; }
    virtual AudioResult Lock(u32 offset, u32 length, RingPieces * pieces) { return RESULT_NO_CALLBACK; }
    virtual AudioResult Unlock(const RingPieces & pieces) { return RESULT_OK; }
    virtual void AfterMix() {}  // of each block

    virtual bool HasHardwareSamples() const { return false; }  // of its own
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
    ChannelPool * pool3d = nullptr;  // may be the same
    u32 extraBlocks = 0;             // of the ring, beyond what the system asked for
    SoundI * recording = nullptr;    // changed under the lock of the mix
    u32 recordRate = 0;              // of the ring that it records into, which holds floats
    u32 recordFrames = 0;

protected:
    const OutputDescription * m_description;
};

AudioGuid GuidFromName(const char * name);  // devices have none of their own

// The pieces of a ring from an offset on; RESULT_BAD_ARGUMENT behind its end.
AudioResult RingLock(void * ring, u32 ringBytes, u32 offset, u32 length, RingPieces * pieces);

}  // namespace qmix
