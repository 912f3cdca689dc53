// Reads ID3 tags before and after the samples of a file, such as title and artist. No sound keeps this codec: it
// hides the tags from the next one.
#include "qmix/codec.h"
#include <algorithm>
#include <cstdio>
#include <cstring>

namespace qmix {

// Open does all the work and returns a failure even when tags were found, so that the search for a
// codec goes on. The tags remain in this codec's metadata, and the file's start is moved past
// those at the front.
class CodecTags : public Codec {
public:
    CodecTags() : Codec(&CODEC_DESCRIPTION_TAGS) {}
    AudioResult Open(u32 mode, const AudioExtraInfo * info) override;

protected:
    AudioResult OnRead(void *, u32, u32 *) override { return RESULT_OK; }
    AudioResult OnSetPosition(u32) override { return RESULT_OK; }

private:
    // The frame limit bounds the memory that a size field in the file can request.
    static constexpr u32 HEADER_BYTES = 10, ID3V1_BYTES = 128, MAX_FRAME_BYTES = 1048575;

    bool ReadAll(void * buffer, u32 bytes);
    void ReadTagsAtEnd();
    u32 ReadTagsAtStart();  // returns the start of the samples
    void ReadId3v1();
    void ReadId3v2(u32 start, const u8 * header);
    void AddFrame(const char * name, const std::vector<u8> & frame);
};

bool CodecTags::ReadAll(void * buffer, u32 bytes) {
    // The byte count alone decides, so a read that fails or ends early gives false.
    u32 bytesRead = 0;
    file->Read(buffer, bytes, &bytesRead);
    return bytesRead == bytes;
}

static u32 ReadSynchsafe(const u8 * from) {  // a big-endian number with seven bits per byte
    // The bytes 0, 0, 2, 1 give 2 * 128 + 1 = 257.
    return (from[0] & 127u) << 21 | (from[1] & 127u) << 14 | (from[2] & 127u) << 7 | (from[3] & 127u);
}

// Call after "TAG" has been read.
void CodecTags::ReadId3v1() {
    // Offsets count from the byte after "TAG", so they are three less than those from the start of
    // the tag.
    static constexpr u32 COMMENT_OFFSET = 94, GENRE_OFFSET = 124;
    static constexpr struct {
        const char * name;
        u32 offset, bytes;
    } FIELDS[] = {{"TITLE", 0, 30},
                  {"ARTIST", 30, 30},
                  {"ALBUM", 60, 30},
                  {"YEAR", 90, 4},
                  {"COMMENT", COMMENT_OFFSET, 30}};
    u8 fields[ID3V1_BYTES - 3];
    if (!ReadAll(fields, sizeof(fields))) return;
    for (const auto & [name, offset, bytes] : FIELDS) {
        // A text that fills its field has no terminator, so the search stops at the field's width.
        // Empty fields add no tag.
        const u32 length = static_cast<u32>(strnlen(reinterpret_cast<const char *>(fields) + offset, bytes));
        if (length) GetTags()->Add(TAG_ID3V1, name, fields + offset, length, TAG_TEXT);
    }
    const auto addNumber = [&](const char * name, u32 value) {
        char text[8];
        // The values come from single bytes, so three digits and the terminator fit.
        const int length = std::snprintf(text, sizeof(text), "%u", value);
        GetTags()->Add(TAG_ID3V1, name, text, static_cast<u32>(length), TAG_TEXT);
    };
    // A comment that ends early can be followed by the track number, in its last byte.
    if (!fields[COMMENT_OFFSET + 28] && fields[COMMENT_OFFSET + 29])
        addNumber("TRACK", fields[COMMENT_OFFSET + 29]);
    addNumber("GENRE", fields[GENRE_OFFSET]);
}

void CodecTags::AddFrame(const char * name, const std::vector<u8> & frame) {
    static constexpr TagDataType ENCODINGS[] = {TAG_TEXT, TAG_UTF16, TAG_UTF16_BIG_ENDIAN, TAG_UTF8};
    const u32 bytes = static_cast<u32>(frame.size());
    // The first byte exists because ReadId3v2 drops empty frames. It is removed from texts, while
    // other frames keep all their bytes.
    if (name[0] == 'T' && frame[0] < std::size(ENCODINGS))  // texts begin with their encoding
        GetTags()->Add(TAG_ID3V2, name, frame.data() + 1, bytes - 1, ENCODINGS[frame[0]]);
    else
        GetTags()->Add(TAG_ID3V2, name, frame.data(), bytes, TAG_BINARY);
}

// Reads the frames of a tag, and skips padding and frames that are too large.
void CodecTags::ReadId3v2(u32 start, const u8 * header) {
    const u32 version = header[3], idBytes = version <= 2 ? 3 : 4, frameHeaderBytes = version <= 2 ? 6 : 10;
    // The size in the header does not count the header itself. The file's length limits a tag that
    // claims more.
    const u32 end = std::min(start + HEADER_BYTES + ReadSynchsafe(header + 6), file->GetLength());
    for (u32 position = start + HEADER_BYTES; position < end && end - position > frameHeaderBytes;) {
        u8 frameHeader[10] = {};
        if (file->Seek(position) || !ReadAll(frameHeader, frameHeaderBytes)) return;
        const u8 * const size = frameHeader + idBytes;
        // Version 2 has sizes of three bytes, version 3 of four full bytes, and later ones use
        // seven bits per byte. The bytes 0, 0, 2, 1 mean 513 in version 3 but 257 in version 4.
        const u32 bytes = version <= 2 ? u32{size[0]} << 16 | u32{size[1]} << 8 | size[2]
                          : version == 3
                              ? u32{size[0]} << 24 | u32{size[1]} << 16 | u32{size[2]} << 8 | size[3]
                              : ReadSynchsafe(size);
        position += frameHeaderBytes;
        // The loop condition left room for the header, so the subtraction cannot wrap. A frame
        // that passes the end of the tag ends the reading.
        if (bytes > end - position) return;
        char name[5] = {};
        std::memcpy(name, frameHeader, idBytes);
        // Zero bytes are accepted in a name. Padding therefore passes this test, but its size of 0
        // adds no tag, and the loop moves on by one frame header.
        const bool hasValidName = std::all_of(name, name + idBytes, [](char c) { return c >= 32 || !c; });
        if (hasValidName && bytes && bytes <= MAX_FRAME_BYTES) {
            std::vector<u8> frame(bytes);
            if (!ReadAll(frame.data(), bytes)) return;
            AddFrame(name, frame);
        }
        position += bytes;
    }
}

void CodecTags::ReadTagsAtEnd() {
    u32 end = file->GetLength();
    // Finding the tags takes a known length and jumps backwards, so other files are left alone.
    if (end == FILE_LENGTH_UNKNOWN || !file->IsSeekable()) return;
    // Works backwards, since several tags can follow each other: end is where the part not yet
    // examined stops, and it shrinks with each tag found.
    for (;;) {
        u8 tagHeader[HEADER_BYTES];
        if (end >= ID3V1_BYTES && !file->Seek(end - ID3V1_BYTES) && ReadAll(tagHeader, 3) &&
            !std::memcmp(tagHeader, "TAG", 3)) {
            ReadId3v1();
            end -= ID3V1_BYTES;
            continue;
        }
        // An ID3v2 tag at the end of a file has a footer, a copy of its header with another name.
        if (end < 2 * HEADER_BYTES || file->Seek(end - HEADER_BYTES) || !ReadAll(tagHeader, HEADER_BYTES) ||
            std::memcmp(tagHeader, "3DI", 3))
            return;
        // The stored size leaves out both header and footer. With a size of 100 and an end of
        // 1000, the tag takes 120 bytes and starts at 880; its frames run from 890 to 990, where
        // the footer begins. The footer can stand in for the header, as version and size have the
        // same places.
        const u32 bytes = ReadSynchsafe(tagHeader + 6) + 2 * HEADER_BYTES;
        if (bytes > end) return;
        end -= bytes;
        ReadId3v2(end, tagHeader);
    }
}

u32 CodecTags::ReadTagsAtStart() {
    constexpr u8 HAS_FOOTER = 0x10;
    u32 tagsEnd = 0;
    for (;;) {
        u8 tagHeader[16];
        if (file->Seek(tagsEnd) || !ReadAll(tagHeader, sizeof(tagHeader))) return tagsEnd;
        u32 bytes = 0;
        if (!std::memcmp(tagHeader, "TAG", 3)) {
            // The probe has read past the name, while ReadId3v1 expects the position right after
            // it.
            file->Seek(tagsEnd + 3);
            ReadId3v1();
            bytes = ID3V1_BYTES;
        } else if (!std::memcmp(tagHeader, "ID3", 3)) {
            ReadId3v2(tagsEnd, tagHeader);
            bytes =
                HEADER_BYTES + ReadSynchsafe(tagHeader + 6) + (tagHeader[5] & HAS_FOOTER ? HEADER_BYTES : 0);
        } else
            return tagsEnd;
        // A tag that claims more than the rest of the file does not move the start. The others
        // advance by at least ten bytes, so the loop ends.
        if (bytes > file->GetLength() - tagsEnd) return tagsEnd;
        tagsEnd += bytes;
    }
}

AudioResult CodecTags::Open(u32 mode, const AudioExtraInfo *) {
    if (mode & AUDIO_NO_TAGS) return RESULT_BAD_FORMAT;
    // Both searches use offsets from the current start of the file, so they must run before
    // SetStart moves it.
    ReadTagsAtEnd();
    const u32 audioStart = ReadTagsAtStart();
    if (audioStart) file->SetStart(audioStart);
    const AudioResult result = file->Seek(0);
    // An error of the seek is passed on; success still becomes a bad format, which rejects this
    // codec.
    return result ? result : RESULT_BAD_FORMAT;
}

const CodecDescription CODEC_DESCRIPTION_TAGS = {"QMIX Tag Reader Codec", CODEC_TAGS,
                                                 []() -> Codec * { return new CodecTags; }};

}  // namespace qmix
