// Titles, artists and the like, which stand around the samples of many kinds of files. This codec keeps no file: it
// leaves its tags, and the next one opens what lies between them.
#include "qmix/codec.h"
#include <algorithm>
#include <cstdio>
#include <cstring>

namespace qmix {

class CodecTags : public Codec {
public:
    CodecTags() : Codec(&CODEC_DESCRIPTION_TAGS) {}
    AudioResult Open(u32 mode, const AudioExtraInfo * info) override;

protected:
    AudioResult OnRead(void *, u32, u32 *) override { return RESULT_OK; }
    AudioResult OnSetPosition(u32) override { return RESULT_OK; }

private:
    static constexpr u32 HEADER = 10, V1_BYTES = 128, MAX_FRAME = 1048575;

    bool ReadAll(void * buffer, u32 bytes);
    void ReadBehind();
    u32 ReadInFront();  // gives where the samples begin
    void ReadV1();
    void ReadV2(u32 start, const u8 * header);
    void AddFrame(const char * name, const std::vector<u8> & frame);
};

bool CodecTags::ReadAll(void * buffer, u32 bytes) {
    u32 got = 0;
    file->Read(buffer, bytes, &got);
    return got == bytes;
}

static u32 ReadSevens(const u8 * from) {  // seven bits of each byte
    return (from[0] & 127u) << 21 | (from[1] & 127u) << 14 | (from[2] & 127u) << 7 | (from[3] & 127u);
}

// "TAG" has been read.
void CodecTags::ReadV1() {
    static constexpr struct {
        const char * name;
        u32 at, bytes;
    } FIELDS[] = {
        {"TITLE", 0, 30}, {"ARTIST", 30, 30}, {"ALBUM", 60, 30}, {"YEAR", 90, 4}, {"COMMENT", 94, 30}};
    u8 fields[V1_BYTES - 3];
    if (!ReadAll(fields, sizeof(fields))) return;
    for (const auto & [name, at, bytes] : FIELDS) {
        const u32 length = static_cast<u32>(strnlen(reinterpret_cast<const char *>(fields) + at, bytes));
        if (length) GetTags()->Add(TAG_ID3V1, name, fields + at, length, TAG_TEXT, false);
    }
    const auto addNumber = [&](const char * name, u32 value) {
        char text[8];
        const int length = std::snprintf(text, sizeof(text), "%u", value);
        GetTags()->Add(TAG_ID3V1, name, text, static_cast<u32>(length), TAG_TEXT, false);
    };
    if (!fields[94 + 28] && fields[94 + 29]) addNumber("TRACK", fields[94 + 29]);
    addNumber("GENRE", fields[124]);
}

void CodecTags::AddFrame(const char * name, const std::vector<u8> & frame) {
    static constexpr TagDataType ENCODINGS[] = {TAG_TEXT, TAG_UTF16, TAG_UTF16_BIG_ENDIAN, TAG_UTF8};
    const u32 bytes = static_cast<u32>(frame.size());
    if (name[0] == 'T' && frame[0] < std::size(ENCODINGS))
        GetTags()->Add(TAG_ID3V2, name, frame.data() + 1, bytes - 1, ENCODINGS[frame[0]], false);
    else
        GetTags()->Add(TAG_ID3V2, name, frame.data(), bytes, TAG_BINARY, false);
}

// Frame by frame; what is refused or filled up with zeros is passed over.
void CodecTags::ReadV2(u32 start, const u8 * header) {
    const u32 version = header[3], idBytes = version <= 2 ? 3 : 4, headBytes = version <= 2 ? 6 : 10;
    const u32 end = std::min(start + HEADER + ReadSevens(header + 6), file->GetLength());
    for (u32 at = start + HEADER; at < end && end - at > headBytes;) {
        u8 head[10] = {};
        if (file->Seek(at) || !ReadAll(head, headBytes)) return;
        const u8 * const size = head + idBytes;
        const u32 bytes = version <= 2 ? u32{size[0]} << 16 | u32{size[1]} << 8 | size[2]
                          : version == 3
                              ? u32{size[0]} << 24 | u32{size[1]} << 16 | u32{size[2]} << 8 | size[3]
                              : ReadSevens(size);
        at += headBytes;
        if (bytes > end - at) return;
        char name[5] = {};
        std::memcpy(name, head, idBytes);
        const bool named = std::all_of(name, name + idBytes, [](char c) { return c >= 32 || !c; });
        if (named && bytes && bytes <= MAX_FRAME) {
            std::vector<u8> frame(bytes);
            if (!ReadAll(frame.data(), bytes)) return;
            AddFrame(name, frame);
        }
        at += bytes;
    }
}

void CodecTags::ReadBehind() {
    u32 end = file->GetLength();
    if (end == FILE_LENGTH_UNKNOWN || !file->IsSeekable()) return;
    for (;;) {
        u8 mark[HEADER];
        if (end >= V1_BYTES && !file->Seek(end - V1_BYTES) && ReadAll(mark, 3) &&
            !std::memcmp(mark, "TAG", 3)) {
            ReadV1();
            end -= V1_BYTES;
            continue;
        }
        if (end < 2 * HEADER || file->Seek(end - HEADER) || !ReadAll(mark, HEADER) ||
            std::memcmp(mark, "3DI", 3))
            return;
        const u32 bytes = ReadSevens(mark + 6) + 2 * HEADER;
        if (bytes > end) return;
        end -= bytes;
        ReadV2(end, mark);
    }
}

u32 CodecTags::ReadInFront() {
    constexpr u8 HAS_FOOTER = 0x10;
    u32 start = 0;
    for (;;) {
        u8 mark[16];
        if (file->Seek(start) || !ReadAll(mark, sizeof(mark))) return start;
        u32 bytes = 0;
        if (!std::memcmp(mark, "TAG", 3)) {
            file->Seek(start + 3);
            ReadV1();
            bytes = V1_BYTES;
        } else if (!std::memcmp(mark, "ID3", 3)) {
            ReadV2(start, mark);
            bytes = HEADER + ReadSevens(mark + 6) + (mark[5] & HAS_FOOTER ? HEADER : 0);
        } else
            return start;
        if (bytes > file->GetLength() - start) return start;
        start += bytes;
    }
}

AudioResult CodecTags::Open(u32 mode, const AudioExtraInfo *) {
    if (mode & AUDIO_NO_TAGS) return RESULT_BAD_FORMAT;
    ReadBehind();
    const u32 start = ReadInFront();
    if (start) file->SetStart(start);
    const AudioResult result = file->Seek(0);
    return result ? result : RESULT_BAD_FORMAT;
}

const CodecDescription CODEC_DESCRIPTION_TAGS = {"QMIX Tag Reader Codec", CODEC_TAGS,
                                                 []() -> Codec * { return new CodecTags; }};

}  // namespace qmix
