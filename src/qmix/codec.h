// codec.h - turns the bytes of a file into samples.
//
// When a sound is opened, each codec in turn looks at the file; the first that knows it stays with the sound.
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
    CODEC_TAGS = 1000,  // reads only the tags around a file, and never keeps it
};

struct WaveFormat {                          // of a sound in a file
    AudioFormat format = AUDIO_FORMAT_NONE;  // a packed one (AUDIO_COMPRESSED): the sound keeps the file,
    u32 channels = 0;                        // and Read gives samples of 16 bits
    u32 frequency = 0;
    u32 lengthBytes = 0;   // as they are in the file
    u32 length = 0;        // samples of each channel; FILE_LENGTH_UNKNOWN for a broadcast
    u32 blockSamples = 1;  // that can only be decoded together
    u32 loopStart = 0;
    u32 loopEnd = 0;  // its last sample; 0: no loop
    u32 speakerMask = 0;
};

enum TagDataType : u32 {
    TAG_BINARY,
    TAG_TEXT = 3,
    TAG_UTF16 = 4,
    TAG_UTF16_BIG_ENDIAN = 5,
    TAG_UTF8 = 6
};

enum TagKind : u32 {  // where it comes from
    TAG_ID3V1 = 1,
    TAG_ID3V2 = 2,
    TAG_ICY = 4,
    TAG_ICECAST = 5
};

struct Tag {
    TagKind kind;
    TagDataType type;
    const char * name;  // this and the data: until somebody asks for another
    const void * data;  // texts end with a zero that counts
    u32 bytes;
    bool updated;  // since it was last asked for
};

// Any thread may add, one asks.
class Metadata {
public:
    // unique: takes the place of an older one of that name and kind.
    void Add(TagKind kind, const char * name, const void * data, u32 bytes, TagDataType type, bool unique);
    void Merge(Metadata * from);  // which is empty then
    void GetCount(u32 * tags, u32 * updated) const;
    std::string GetText(const char * name) const;              // nobody has asked by that
    AudioResult Get(const char * name, i32 index, Tag * tag);  // null: any name; -1: the next updated one

private:
    struct Node {
        TagKind kind;
        TagDataType type;
        std::string name;
        std::vector<u8> data;
        bool updated;
        bool unique;
    };
    mutable CritSect m_lock;
    std::vector<Node> m_nodes;
    Node m_given = {};
};

class Codec;

struct CodecDescription {  // lives as long as the program
    const char * name;
    CodecType type;
    Codec * (*create)();
};

class Codec {
public:
    explicit Codec(const CodecDescription * description) : m_description(description) {}
    virtual ~Codec() {}

    // RESULT_BAD_FORMAT and RESULT_FILE_END: it is for another codec.
    virtual AudioResult Open(u32 mode, const AudioExtraInfo * info) = 0;
    virtual void OnSoundCreated(SoundI * sound) {}  // may add its marks
    virtual const void * GetInPlaceData() const {
        return nullptr;
    }  // the samples, where they can be played from there

    // Wishes that only some codec knows, from the sound's owner.
    virtual AudioResult Control(i32) { return RESULT_BAD_FORMAT; }
    virtual AudioResult Control(i32, f32) { return RESULT_BAD_FORMAT; }
    virtual AudioResult Control(i32, i32) { return RESULT_BAD_FORMAT; }

    AudioResult Read(void * buffer, u32 bytes, u32 * bytesRead);
    AudioResult SetPosition(u32 samples);
    const WaveFormat & GetWaveFormat() const { return m_format; }
    Metadata * GetTags() { return &m_tags; }

    const CodecDescription * GetDescription() const { return m_description; }

    std::unique_ptr<File> file;  // its own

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
