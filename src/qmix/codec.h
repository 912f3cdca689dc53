// codec.h - decodes the bytes of a file into samples.
//
// When a sound is opened, each codec in turn examines the file. The sound keeps the first one that recognises it.
#pragma once
#include "qmix/file.h"
#include <memory>
#include <string>

namespace qmix {

class SoundI;
class SystemI;

enum CodecType : u32 {
    CODEC_RAW = 16,
    CODEC_USER = 19,
    CODEC_WAV = 20,
    CODEC_TAGS = 1000,  // only reads the tags around the samples; no sound keeps it
};

// Format and length of the sound in a file.
struct WaveFormat {
    // Formats above AUDIO_FORMAT_FLOAT are compressed: the sound keeps the encoded file, and Read returns 16-bit samples.
    AudioFormat format = AUDIO_FORMAT_NONE;
    u32 channels = 0;
    u32 frequency = 0;
    u32 lengthBytes = 0;   // in the file, as encoded
    u32 length = 0;        // samples per channel; FILE_LENGTH_UNKNOWN: a broadcast
    u32 blockSamples = 1;  // samples per channel that can only be decoded together
    u32 loopStart = 0;
    u32 loopEnd = 0;  // the last sample of the loop; 0: no loop
    u32 speakerMask = 0;
};

enum TagDataType : u32 {
    TAG_BINARY,
    TAG_TEXT = 3,
    TAG_UTF16 = 4,
    TAG_UTF16_BIG_ENDIAN = 5,
    TAG_UTF8 = 6
};

enum TagKind : u32 {  // source of the tag
    TAG_ID3V1 = 1,
    TAG_ID3V2 = 2,
    TAG_ICY = 4,
    TAG_ICECAST = 5
};

struct Tag {
    TagKind kind;
    TagDataType type;
    const char * name;  // name and data are valid until the next Metadata::Get
    const void * data;  // texts include their terminating zero
    u32 bytes;
    bool updated;  // changed since the previous Get
};

enum TagRepeat : bool {
    TAG_REPEATABLE,
    TAG_UNIQUE,  // replaces an existing tag with the same kind and name
};

// Tags of a sound. Any thread may add tags, one thread reads them.
class Metadata {
public:
    void Add(TagKind kind, const char * name, const void * data, u32 bytes, TagDataType type,
             TagRepeat repeat = TAG_REPEATABLE);
    void Merge(Metadata * from);  // leaves `from` empty
    void GetCount(u32 * tagCount, u32 * updatedCount) const;
    std::string GetText(const char * name) const;  // does not count as a read; empty: no such text
    AudioResult Get(const char * name, i32 index, Tag * tag);  // null: any name; -1: the next updated tag

private:
    struct Node {
        TagKind kind;
        TagDataType type;
        std::string name;
        std::vector<u8> data;
        TagRepeat repeat;
        bool updated = true;
    };
    mutable CritSect m_lock;
    std::vector<Node> m_nodes;
    Node m_lastRead = {};
};

class Codec;

// Must outlive the codecs that it creates.
struct CodecDescription {
    const char * name;
    CodecType type;
    Codec * (*create)();
};

class Codec {
public:
    explicit Codec(const CodecDescription * description) : m_description(description) {}
    virtual ~Codec() {}

    // RESULT_BAD_FORMAT and RESULT_FILE_END: the next codec is tried.
    virtual AudioResult Open(u32 mode, const AudioExtraInfo * info) = 0;
    virtual void OnSoundCreated(SoundI * sound) {}  // may add sync points
    // The samples, if they can be played in place.
    virtual const void * GetInPlaceData() const { return nullptr; }

    // Settings of a particular codec, passed on by SoundI::ControlCodec.
    virtual AudioResult Control(i32) { return RESULT_BAD_FORMAT; }
    virtual AudioResult Control(i32, f32) { return RESULT_BAD_FORMAT; }
    virtual AudioResult Control(i32, i32) { return RESULT_BAD_FORMAT; }

    AudioResult Read(void * buffer, u32 bytes, u32 * bytesRead);
    AudioResult SetPosition(u32 samples);
    const WaveFormat & GetWaveFormat() const { return m_format; }
    Metadata * GetTags() { return &m_tags; }

    const CodecDescription * GetDescription() const { return m_description; }

    std::unique_ptr<File> file;

protected:
    virtual AudioResult OnRead(void * buffer, u32 bytes, u32 * bytesRead) = 0;
    virtual AudioResult OnSetPosition(u32 samples) = 0;

    const CodecDescription * m_description;
    WaveFormat m_format;

private:
    Metadata m_tags;
};

extern const CodecDescription CODEC_DESCRIPTION_TAGS, CODEC_DESCRIPTION_WAV, CODEC_DESCRIPTION_RAW,
    CODEC_DESCRIPTION_USER;

}  // namespace qmix
