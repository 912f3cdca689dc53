// sound.h - what can be played: samples in memory, or a stream that is decoded while it plays.
//
// Both may hold other sounds, and play some of them one after the other, which is a sentence. A sound keeps
// the values that a channel begins with.
#pragma once
#include "qmix/codec.h"
#include "qmix/format.h"
#include "qmix/voice.h"
#include <atomic>

namespace qmix {

struct SoundGroupI;

enum SoundOpenState : u32 {
    SOUND_READY,
    SOUND_LOADING,
    SOUND_FAILED,
    SOUND_CONNECTING,
    SOUND_BUFFERING,
    SOUND_SEEKING,
    SOUND_PLAYING,
};

struct SoundDefaults {
    f32 frequency = 44100;
    f32 volume = 1;
    f32 pan = 0;
    u32 priority = 128;
};
struct SoundVariation {  // how far a playing may differ from them
    f32 frequency = 0;
    f32 volume = 0;
    f32 pan = 0;
};
struct SoundCone {  // in which a sound goes out, in degrees
    f32 insideAngle = 360;
    f32 outsideAngle = 360;
    f32 outsideVolume = 1;
};
struct RolloffPoint {
    f32 distance;
    f32 volume;
    f32 unused;
};
struct SentenceEntry {
    u32 subsound;
    u32 length;
};
struct SyncPoint {  // a named place; channels tell when they pass it
    TLink link;
    u32   position = 0;
    i32   subsound = 0;
    u32   index = 0;
    char  name[256] = {};
};

class SoundI {
public:
    virtual ~SoundI() {}
    virtual bool IsStream() const { return false; }

    AudioResult         Release();  // stops what plays it, waits for who reads it, and deletes it
    virtual AudioResult Lock(u32 offset, u32 length, void ** data1, void ** data2, u32 * length1,
                             u32 * length2) {
        return RESULT_NO_SAMPLE_DATA;
    }
    virtual AudioResult Unlock(void * data1, void * data2, u32 length1, u32 length2) {
        return RESULT_NO_SAMPLE_DATA;
    }

    virtual AudioResult SetDefaults(const SoundDefaults & defaults);
    virtual AudioResult SetVariation(const SoundVariation & variation);  // below 0: as it is
    virtual AudioResult Set3DMinMaxDistance(f32 min, f32 max);
    virtual AudioResult SetCone(const SoundCone & cone);
    AudioResult         SetRolloff(const RolloffPoint * points, u32 count);  // which stay where they are
    virtual AudioResult SetMode(u32 newMode);
    virtual AudioResult SetLoopCount(i32 count);
    virtual AudioResult SetLoopPoints(u32 start, AudioUnit startUnit, u32 end, AudioUnit endUnit);
    AudioResult         GetLength(u32 * lengthOut, AudioUnit unit) const;
    AudioResult         GetName(char * text, u32 bytes) const;

    AudioResult SetSubsound(u32 index, SoundI * sound);
    AudioResult GetSubsound(u32 index, SoundI ** sound);
    AudioResult SetSentence(const u32 * subsounds, u32 count);  // null: all, in their order; 0: none

    AudioResult AddSyncPoint(u32 offset, AudioUnit unit, const char * pointName, SyncPoint ** point);
    AudioResult DeleteSyncPoint(SyncPoint * point);

    AudioResult ReadData(void * buffer, u32 bytes, u32 * bytesRead);  // decoded, from any thread
    AudioResult SeekData(u32 position);
    AudioResult GetOpenState(SoundOpenState * state, u32 * percentBuffered, bool * starving) const;

    SystemI *      system = nullptr;
    TLink          link;  // all sounds of the system
    Codec *        codec = nullptr;
    AudioFormat    format = AUDIO_FORMAT_NONE;
    u32            mode = 0;
    u32            channels = 1;
    u32            length = 0;  // samples of each channel
    u32            lengthBytes = 0;
    u32            loopStart = 0;
    u32            loopLength = 0;
    i32            loopCount = AUDIO_LOOP_FOREVER;
    u32            speakerMask = 0;
    u32            channelOrder = 0;
    SoundDefaults  defaults;
    SoundVariation variation;
    SoundCone      cone;
    f32            minDistance = 1;
    f32            maxDistance = 10000;

    const RolloffPoint *               rolloff = nullptr;
    u32                                rolloffCount = 0;
    SoundI **                          subsounds = nullptr;
    u32                                subsoundCount = 0;
    SoundI *                           parent = nullptr;
    i32                                subsoundIndex = 0;
    SentenceEntry *                    sentence = nullptr;
    u32                                sentenceCount = 0;
    TList<SyncPoint, &SyncPoint::link> syncPoints;  // by position
    SoundGroupI *                      group = nullptr;
    TLink                              groupLink;
    u32                                playing = 0;  // channels
    void *                             userData = nullptr;
    std::atomic<SoundOpenState>        openState{SOUND_READY};
    AudioResult                        openResult = RESULT_OK;
};

// Samples in memory: the mixer's, or a device's own kind.
class SampleSound : public SoundI {
public:
    // A sound of several channels, on a device that takes one: a sample for each.
    SampleSound ** channelSamples = nullptr;
    u32            channelSampleCount = 0;
};

class StreamVoice;

// Decoded into a short sample that plays round and round; the stream's thread keeps ahead of it.
class StreamSound : public SoundI {
public:
    bool        IsStream() const override { return true; }
    AudioResult SetLoopCount(i32 count) override;
    AudioResult Prime();                          // fills the whole ring
    AudioResult Fill(u32 position, u32 samples);  // of the ring, with what comes next
    AudioResult Seek(u32 position, AudioUnit unit);

    TLink         streamLink;
    StreamVoice * voice = nullptr;
    SampleSound * ring = nullptr;
    u32           blockSamples = 1;  // that are decoded at once
    u32           decoded = 0;
    i32           loopsLeft = AUDIO_LOOP_FOREVER;
    bool          ended = false;
};

}  // namespace qmix
