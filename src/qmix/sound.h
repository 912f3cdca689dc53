// sound.h - what can be played: samples in memory, or a stream that is decoded while it plays.
//
// Both may hold other sounds, and play some of them one after the other, which is a sentence. A sound keeps
// the values that a channel begins with.
#pragma once
#include "base/rtl/list.h"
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
struct SyncPoint {  // a named place
    TLink link;
    u32 position = 0;
    std::string name;
};

class SoundI {
public:
    SoundI();
    virtual ~SoundI();
    virtual bool IsStream() const { return false; }

    AudioResult Release();  // stops what plays it, waits for who loads it, and deletes it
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
    AudioResult SetRolloff(const RolloffPoint * points, u32 count);  // which stay where they are
    virtual AudioResult SetMode(u32 newMode);
    virtual AudioResult SetLoopCount(i32 count);
    virtual AudioResult SetLoopPoints(u32 start, AudioUnit startUnit, u32 end, AudioUnit endUnit);
    AudioResult GetLength(u32 * lengthOut, AudioUnit unit) const;
    AudioResult GetName(char * text, u32 bytes) const;
    AudioResult GetTag(const char * tagName, i32 index, Tag * tag);

    // Sounds in others keep their owners. A sentence plays some of them, one after the other.
    AudioResult SetSubsound(u32 index, SoundI * sound);
    AudioResult GetSubsound(u32 index, SoundI ** sound);
    AudioResult SetSentence(const u32 * indices, u32 count);  // null: all, in their order; 0: none
    AudioResult Refresh();                                    // the samples of a part have changed
    // What is heard at a position, where in it that is, and how much of it follows.
    SoundI * FindPart(u32 position, u32 * offset, u32 * left);

    AudioResult AddSyncPoint(u32 offset, AudioUnit unit, const char * pointName, SyncPoint ** point);
    AudioResult DeleteSyncPoint(SyncPoint * point);

    AudioResult ReadData(void * buffer, u32 bytes, u32 * bytesRead);  // decoded, from any thread
    AudioResult SeekData(u32 position);
    u32 GetFrameBytes() const;  // a sample of each channel; of packed data any byte
    u32 GetChunkBytes() const;  // that are read at once: whole frames
    template <class... Values>
    AudioResult ControlCodec(Values... values) {  // as the codec has it
        const CritSectGuard guard(&codecLock);
        return codec ? codec->Control(values...) : RESULT_BAD_FORMAT;
    }
    AudioResult GetOpenState(SoundOpenState * state, u32 * percentBuffered, bool * starving) const;

    SystemI * system = nullptr;
    TLink link;  // all sounds of the system
    std::unique_ptr<Codec> codec;
    CritSect codecLock;  // whoever reads it
    std::string name;
    AudioFormat format = AUDIO_FORMAT_NONE;
    u32 mode = 0;
    u32 channels = 1;
    u32 length = 0;  // samples of each channel
    u32 lengthBytes = 0;
    u32 loopStart = 0;
    u32 loopLength = 0;
    i32 loopCount = AUDIO_LOOP_FOREVER;
    u32 speakerMask = 0;
    u32 channelOrder = 0;
    SoundDefaults defaults;
    SoundVariation variation;
    SoundCone cone;
    f32 minDistance = 1;
    f32 maxDistance = 10000;

    const RolloffPoint * rolloff = nullptr;
    u32 rolloffCount = 0;
    std::vector<SoundI *> subsounds;  // null where there is none yet
    SoundI * parent = nullptr;
    u32 subsoundIndex = 0;
    std::vector<SentenceEntry> sentence;
    TList<SyncPoint, &SyncPoint::link> syncPoints;  // by position
    SoundGroupI * group = nullptr;
    u32 playing = 0;  // channels
    void * userData = nullptr;
    AudioResult (*read)(AudioSound * sound, void * buffer, u32 bytes) = nullptr;
    AudioResult (*seek)(AudioSound * sound, i32 subsound, u32 position, AudioUnit unit) = nullptr;
    std::atomic<SoundOpenState> openState{SOUND_READY};
    std::atomic<u32> reading{0};  // who reads its data
    AudioResult openResult = RESULT_OK;

protected:
    // The sentence, or what is in it, has changed: takes the new length, and loops over all of it.
    virtual AudioResult OnSentenceChanged(u32 newLength) = 0;
};

bool SoundIsAlive(const SoundI * sound);

// Samples in memory: the mixer's, or a device's own kind.
class SampleSound : public SoundI {
public:
    // inPlace: null, or the caller's memory, which stays.
    virtual AudioResult Init(SystemI * newSystem, const WaveFormat & wave, u32 newMode, void * inPlace) = 0;

    // What each of its voices plays.
    virtual u32 GetChannelSampleCount() const { return 1; }
    virtual SampleSound * GetChannelSample(u32 part) { return this; }
};

class StreamVoice;

// Decoded into a short sample that plays round and round; the stream's thread keeps ahead of it (sound/stream.h).
class StreamSound : public SoundI {
public:
    StreamSound();
    ~StreamSound() override;
    bool IsStream() const override { return true; }
    AudioResult SetMode(u32 newMode) override;
    AudioResult SetLoopCount(i32 count) override;
    AudioResult SetLoopPoints(u32 start, AudioUnit startUnit, u32 end, AudioUnit endUnit) override;

    AudioResult Init(SystemI * newSystem, u32 newMode, const AudioExtraInfo * info);
    // What follows without a jump, and where it lies. Nothing: it has ended.
    AudioResult Decode(void * buffer, u32 samples, u32 * decoded, u32 * position);
    AudioResult Seek(u32 position);
    u32 GetNext() const { return m_next; }
    u32 GetEnd(i32 loops) const;  // of the loop while some are left, or of all

    std::unique_ptr<StreamVoice> voice;
    std::unique_ptr<SampleSound> ring;
    u32 blockSamples = 256;  // that are decoded at once

protected:
    AudioResult OnSentenceChanged(u32 newLength) override;

private:
    bool IsLooping(i32 loops) const;

    u32 m_next = 0;  // that is decoded
    i32 m_loopsLeft = AUDIO_LOOP_FOREVER;
    bool m_ended = false;
    const SoundI * m_part = nullptr;  // whose codec stands where it reads on
};

}  // namespace qmix
