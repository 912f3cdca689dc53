// codec.h - turns the bytes of a file into samples.
//
// When a sound is opened, each codec in turn looks at the file; the first that knows it stays with the sound.
#pragma once
#include "qmix/file.h"

namespace qmix {

enum CodecType : u32 {
    CODEC_RAW = 16,
    CODEC_USER = 19,
    CODEC_WAV = 20,
    CODEC_TAGS = 1000,  // reads only the tags around a file, and never keeps it
};

struct WaveFormat {  // of a sound in a file, which may hold several
    char        name[256] = {};
    AudioFormat format = AUDIO_FORMAT_NONE;
    u32         channels = 0;
    u32         frequency = 0;
    u32         lengthBytes = 0;  // as they are in the file
    u32         length = 0;       // samples of each channel; FILE_LENGTH_UNKNOWN for a broadcast
    u32         blockAlign = 0;
    u32         loopStart = 0;
    u32         loopEnd = 0;
    u32         mode = 0;
    u32         speakerMask = 0;
};

enum TagData : u32 {
    TAG_BINARY,
    TAG_TEXT = 3,
    TAG_UTF16 = 4,
    TAG_UTF16_BIG_ENDIAN = 5
};

struct Tag {
    u32          kind;  // where it comes from
    TagData      type;
    const char * name;
    const void * data;
    u32          bytes;
    bool         updated;  // since it was last asked for
};

class Metadata {
public:
    ~Metadata();
    // unique: takes the place of an older one of that name and kind.
    AudioResult Add(u32 kind, const char * name, const void * data, u32 bytes, TagData type, bool unique);
    void        Merge(Metadata * from);  // which is empty then
    void        GetCount(u32 * tags, u32 * updated) const;
    AudioResult Get(const char * name, i32 index, Tag * tag);  // null: any name; -1: the next updated one

private:
    struct Node;
    Node * m_first = nullptr;
};

class Codec;

struct CodecDescription {  // lives as long as the program
    const char * name;
    CodecType    type;
    bool         streams;  // unless somebody asks for a sample
    u32          units;    // that it can seek by
    Codec * (*create)();
};

class Codec {
public:
    explicit Codec(const CodecDescription * description) : m_description(description) {}
    virtual ~Codec() {}  // closes the file

    // RESULT_BAD_FORMAT and RESULT_FILE_END: it is for another codec.
    virtual AudioResult Open(u32 mode, const AudioExtraInfo * info) = 0;
    virtual AudioResult GetWaveFormat(u32 entry, WaveFormat * format) = 0;
    virtual u32         GetEntryCount() const { return 0; }  // 0: one sound that is the file

    AudioResult Read(void * buffer, u32 bytes, u32 * bytesRead);
    AudioResult SetPosition(i32 entry, u32 position, AudioUnit unit);  // -1: the entry where it is
    AudioResult GetPosition(u32 * position, AudioUnit unit);
    AudioResult GetLength(u32 * length, AudioUnit unit);
    Metadata *  GetTags() { return &m_tags; }

    virtual void OnSoundCreated(u32 entry, SoundI * sound) {}  // may add its marks

    const CodecDescription * GetDescription() const { return m_description; }
    u32                      GetBlockAlign() const { return m_blockAlign; }

    File *    file = nullptr;  // its own
    SystemI * system = nullptr;

protected:
    virtual AudioResult OnRead(void * buffer, u32 bytes, u32 * bytesRead) = 0;
    virtual AudioResult OnSetPosition(u32 entry, u32 position, AudioUnit unit) { return RESULT_NO_CALLBACK; }
    virtual AudioResult OnGetPosition(u32 * position, AudioUnit unit) { return RESULT_NO_CALLBACK; }
    virtual AudioResult OnGetLength(u32 * length, AudioUnit unit) { return RESULT_NO_CALLBACK; }

    const CodecDescription * m_description;
    Metadata                 m_tags;
    u32                      m_blockAlign = 0;
    u32                      m_entry = 0;
    u32                      m_dataStart = 0;    // bytes before the samples
    u8 *                     m_ahead = nullptr;  // for whoever decodes whole blocks alone
    u32                      m_aheadSize = 0;
    u32                      m_aheadAt = 0;
    u32                      m_aheadFill = 0;
};

}  // namespace qmix
