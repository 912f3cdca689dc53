// sound.h - sounds: samples in memory, or streams that are decoded while they play.
//
// Both can contain other sounds (subsounds), and play a sequence of them, called a sentence. A sound has the initial
// settings of the channels that play it.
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
struct SoundVariation {  // maximum random deviation from the defaults
    f32 frequency = 0;
    f32 volume = 0;
    f32 pan = 0;
};
struct SoundCone {  // angles of the sound's emission, in degrees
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
struct SyncPoint {  // a named position
    TLink link;
    u32 position = 0;
    std::string name;
};

class SoundI {
public:
    SoundI();
    virtual ~SoundI();
    virtual bool IsStream() const { return false; }

    // Stops it on all channels, waits for threads that load or read it, and deletes it.
    AudioResult Release();
    virtual AudioResult Lock(u32 offset, u32 length, void ** data1, void ** data2, u32 * length1,
                             u32 * length2) {
        return RESULT_NO_SAMPLE_DATA;
    }
    virtual AudioResult Unlock(void * data1, void * data2, u32 length1, u32 length2) {
        return RESULT_NO_SAMPLE_DATA;
    }

    virtual AudioResult SetDefaults(const SoundDefaults & defaults);
    virtual AudioResult SetVariation(const SoundVariation & variation);  // below 0: no change
    virtual AudioResult Set3DMinMaxDistance(f32 min, f32 max);
    virtual AudioResult SetCone(const SoundCone & cone);
    AudioResult SetRolloff(const RolloffPoint * points, u32 count);  // not copied
    virtual AudioResult SetMode(u32 newMode);
    virtual AudioResult SetLoopCount(i32 count);
    virtual AudioResult SetLoopPoints(u32 start, AudioUnit startUnit, u32 end, AudioUnit endUnit);
    AudioResult GetLength(u32 * lengthOut, AudioUnit unit) const;
    AudioResult GetName(char * text, u32 bytes) const;
    AudioResult GetTag(const char * tagName, i32 index, Tag * tag);

    // A subsound still belongs to its owner. A sentence plays some of the subsounds in sequence.
    AudioResult SetSubsound(u32 index, SoundI * sound);
    AudioResult GetSubsound(u32 index, SoundI ** sound);
    AudioResult SetSentence(const u32 * indices, u32 count);  // null: the first `count` subsounds; 0: none
    AudioResult UpdateSentenceLength();  // call after the samples of a subsound have changed
    // The subsound at a position of the sentence, the offset in it, and the length that remains.
    SoundI * FindSubsoundAt(u32 position, u32 * offset, u32 * remaining);

    AudioResult AddSyncPoint(u32 offset, AudioUnit unit, const char * pointName, SyncPoint ** point);
    AudioResult DeleteSyncPoint(SyncPoint * point);

    // Reads decoded samples; can be called from any thread.
    AudioResult ReadData(void * buffer, u32 bytes, u32 * bytesRead);
    AudioResult SeekData(u32 position);
    u32 GetFrameBytes() const;  // size of one sample of each channel; 1 for compressed data
    u32 GetChunkBytes() const;  // number of bytes to read at a time: whole frames
    template <class... Values>
    AudioResult ControlCodec(Values... values) {  // calls the overload of Codec::Control
        const CritSectGuard guard(&codecLock);
        return codec ? codec->Control(values...) : RESULT_BAD_FORMAT;
    }
    AudioResult GetOpenState(SoundOpenState * state, u32 * percentBuffered, bool * starving) const;

    SystemI * system = nullptr;
    TLink link;  // in the system's list of sounds
    std::unique_ptr<Codec> codec;
    CritSect codecLock;  // held by each reader of the codec
    std::string name;
    AudioFormat format = AUDIO_FORMAT_NONE;
    u32 mode = 0;
    u32 channels = 1;
    u32 length = 0;  // samples per channel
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
    std::vector<SoundI *> subsounds;  // null: not set yet
    SoundI * parent = nullptr;
    u32 subsoundIndex = 0;
    std::vector<SentenceEntry> sentence;
    TList<SyncPoint, &SyncPoint::link> syncPoints;  // sorted by position
    SoundGroupI * group = nullptr;
    u32 playingCount = 0;  // number of channels that play it
    void * userData = nullptr;
    AudioResult (*readCallback)(AudioSound * sound, void * buffer, u32 bytes) = nullptr;
    AudioResult (*seekCallback)(AudioSound * sound, i32 subsound, u32 position, AudioUnit unit) = nullptr;
    std::atomic<SoundOpenState> openState{SOUND_READY};
    std::atomic<u32> activeReads{0};  // number of threads in ReadData
    AudioResult openResult = RESULT_OK;

protected:
    // The sentence or its subsounds have changed: applies the new length, and loops over all of it.
    virtual AudioResult OnSentenceChanged(u32 newLength) = 0;
};

bool SoundIsAlive(const SoundI * sound);

// Samples in memory, for the mixer or for a device.
class SampleSound : public SoundI {
public:
    // inPlace: null, or the caller's memory, which must remain valid.
    virtual AudioResult Init(SystemI * newSystem, const WaveFormat & wave, u32 newMode, void * inPlace) = 0;

    // The samples of one channel, for devices that need a voice per channel.
    virtual u32 GetChannelSampleCount() const { return 1; }
    virtual SampleSound * GetChannelSample(u32 index) { return this; }
};

class StreamVoice;

// Decoded into a short ring buffer that plays in a loop; the stream thread keeps ahead of it (sound/stream.h).
class StreamSound : public SoundI {
public:
    StreamSound();
    ~StreamSound() override;
    bool IsStream() const override { return true; }
    AudioResult SetMode(u32 newMode) override;
    AudioResult SetLoopCount(i32 count) override;
    AudioResult SetLoopPoints(u32 start, AudioUnit startUnit, u32 end, AudioUnit endUnit) override;

    AudioResult Init(SystemI * newSystem, u32 newMode, const AudioExtraInfo * info);
    // Decodes the next continuous samples, and returns their position. No samples: the stream has ended.
    AudioResult Decode(void * buffer, u32 samples, u32 * decoded, u32 * position);
    AudioResult Seek(u32 position);
    u32 GetNextPosition() const { return m_nextPosition; }
    u32 GetPlaybackEnd(i32 loops) const;  // end of the loop if loops are left, else of the stream

    std::unique_ptr<StreamVoice> voice;
    std::unique_ptr<SampleSound> ring;
    u32 blockSamples = 256;  // samples per channel to decode at a time

protected:
    AudioResult OnSentenceChanged(u32 newLength) override;

private:
    bool IsLooping(i32 loops) const;

    u32 m_nextPosition = 0;
    i32 m_loopsLeft = AUDIO_LOOP_FOREVER;
    bool m_hasEnded = false;
    // The subsound whose codec is at m_nextPosition; null: seek first.
    const SoundI * m_currentSubsound = nullptr;
};

}  // namespace qmix
