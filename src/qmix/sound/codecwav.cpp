// WAV files with integers of 8 to 32 bits, floats, or a compressed format of packed.h. The loop of a sampler chunk
// becomes the loop of the sound, and cues become its sync points.
#include "qmix/format.h"
#include "qmix/sound.h"
#include "qmix/sound/packed.h"
#include <algorithm>
#include <cstring>

namespace qmix {

// Puts the first character in the lowest byte, as ReadU32 does on a little-endian machine, so the
// names can serve as case labels.
constexpr u32 ChunkId(const char (&text)[5]) {
    return static_cast<u32>(text[0]) | static_cast<u32>(text[1]) << 8 | static_cast<u32>(text[2]) << 16 |
           static_cast<u32>(text[3]) << 24;
}
static u32 ReadU32(const u8 * from) {
    u32 value;
    // Copied because fields in a chunk need not be aligned. The bytes are taken in the machine's
    // own order.
    std::memcpy(&value, from, 4);
    return value;
}
static u32 ReadU16(const u8 * from) { return from[0] | u32{from[1]} << 8; }

// Open first walks the chunks and just records what they hold, then ParseFormatChunk interprets it
// once the size of the data is known. After that, OnRead either copies bytes of the data chunk or
// decodes it block by block into m_decoded, and OnSetPosition resets the state of both ways.
class CodecWav : public Codec {
public:
    CodecWav() : Codec(&CODEC_DESCRIPTION_WAV) {}
    AudioResult Open(u32 mode, const AudioExtraInfo * info) override;
    void OnSoundCreated(SoundI * sound) override;
    const void * GetInPlaceData() const override {
        // Compressed data must be decoded and 8-bit samples need their sign changed, so neither
        // can be played from the file's memory.
        return m_isCompressed || m_format.format == AUDIO_FORMAT_PCM8 ? nullptr
                                                                      : file->GetInMemory(m_dataStart);
    }

protected:
    AudioResult OnRead(void * buffer, u32 bytes, u32 * bytesRead) override;
    AudioResult OnSetPosition(u32 samples) override;

private:
    struct Cue {
        u32 id;
        u32 position;
        std::string name;
    };
    // The depth bounds the recursion through nested lists, and the cue limit the memory they take.
    static constexpr u32 MAX_DEPTH = 8, MAX_CUES = 65536;

    bool ReadAll(void * buffer, u32 bytes);
    AudioResult ReadFileHeader();
    AudioResult SeekForward(u32 position);
    AudioResult ReadChunks(u32 end, u32 depth);
    AudioResult ReadChunk(u32 id, u32 bytes, u32 depth);
    void ReadCues(u32 bytes);
    void ReadLabel(u32 bytes);
    void ReadLoopPoints(u32 bytes);
    AudioResult ParseFormatChunk();
    AudioResult DecodeBlock();

    AudioResult m_failure = RESULT_OK;  // error of the file while its chunks were read
    std::vector<u8> m_formatChunk;
    std::vector<Cue> m_cues;
    u32 m_dataStart = 0;
    u32 m_dataBytes = 0;
    // Counts bytes as stored in the file, so compressed ones for a packed format.
    u32 m_dataOffset = 0;  // read so far
    u32 m_frameBytes = 0;
    u32 m_factLength = 0;  // samples per channel, as stated by the file
    PackedFormat m_packed = {};
    bool m_isCompressed = false;
    std::vector<u8> m_block;
    std::vector<i16> m_decoded;
    u32 m_bytesLeft = 0;  // decoded bytes after the current position
    // The decoded bytes from this offset up to m_decodedBytes are still to be delivered; when both
    // are equal, the next block is needed.
    u32 m_decodedOffset = 0;
    u32 m_decodedBytes = 0;
};

bool CodecWav::ReadAll(void * buffer, u32 bytes) {
    u32 bytesRead = 0;
    const AudioResult result = file->Read(buffer, bytes, &bytesRead);
    // The chunk readers treat a short read as a missing chunk, so a real error is kept here for
    // Open to return. The end of the file is not such an error.
    if (result && result != RESULT_FILE_END) m_failure = result;
    return bytesRead == bytes;
}

// Seeks, or reads on to a later position if the file is not seekable.
AudioResult CodecWav::SeekForward(u32 position) {
    // A position behind the current one cannot be reached by reading, so it goes to Seek even if
    // the file is not seekable, and the caller gets that result.
    if (file->IsSeekable() || position < file->Tell()) return file->Seek(position);
    u8 discarded[256];
    while (file->Tell() < position) {
        u32 bytesRead = 0;
        const AudioResult result =
            file->Read(discarded, std::min<u32>(position - file->Tell(), sizeof(discarded)), &bytesRead);
        // Without this exit, a file that ends early would keep the loop running forever.
        if (!bytesRead) return result ? result : RESULT_FILE_END;
    }
    return RESULT_OK;
}

void CodecWav::ReadCues(u32 bytes) {
    constexpr u32 CUE_BYTES = 24, SAMPLE_OFFSET = 20;
    u8 cuePoint[CUE_BYTES];
    if (bytes < 4 || !ReadAll(cuePoint, 4)) return;
    // The stated count is limited by what fits: a chunk of 52 bytes has room for (52 - 4) / 24 = 2
    // cues, even if it claims 100.
    const u32 count = std::min({ReadU32(cuePoint), (bytes - 4) / CUE_BYTES, MAX_CUES});
    m_cues.clear();
    // A short read ends the list but keeps the cues already read.
    for (u32 i = 0; i < count && ReadAll(cuePoint, sizeof(cuePoint)); ++i)
        m_cues.push_back({ReadU32(cuePoint), ReadU32(cuePoint + SAMPLE_OFFSET), {}});
}

void CodecWav::ReadLabel(u32 bytes) {
    u8 text[4 + 255] = {};
    if (bytes < 4 || !ReadAll(text, std::min<u32>(bytes, sizeof(text)))) return;
    // The text starts with the id of its cue. Only cues that have been read can match, so a label
    // that comes before the cue chunk is dropped.
    const auto cue = std::ranges::find(m_cues, ReadU32(text), &Cue::id);
    if (cue == m_cues.end()) return;
    const char * const name = reinterpret_cast<const char *>(text) + 4;
    // The text may fill the buffer without a terminator, so its length is bounded.
    cue->name.assign(name, strnlen(name, sizeof(text) - 4));
}

void CodecWav::ReadLoopPoints(u32 bytes) {
    constexpr u32 LOOP_COUNT_OFFSET = 28, LOOP_START_OFFSET = 44, LOOP_END_OFFSET = 48;
    u8 samplerChunk[60];
    // The 60 bytes are a header of 36 and the first loop of 24; further loops are ignored. A chunk
    // without a loop leaves the loop points as they are.
    if (bytes < sizeof(samplerChunk) || !ReadAll(samplerChunk, sizeof(samplerChunk)) ||
        !ReadU32(samplerChunk + LOOP_COUNT_OFFSET))
        return;
    m_format.loopStart = ReadU32(samplerChunk + LOOP_START_OFFSET);
    m_format.loopEnd = ReadU32(samplerChunk + LOOP_END_OFFSET);
}

// Need not consume the whole chunk, because ReadChunks seeks to the next one from the chunk's
// start. RESULT_FILE_END asks it to stop without an error.
AudioResult CodecWav::ReadChunk(u32 id, u32 bytes, u32 depth) {
    constexpr u32 MAX_FORMAT_BYTES = 512;
    u8 word[4];
    switch (id) {
    case ChunkId("fmt "):
        // Only the stored part is capped; a longer chunk is still skipped in full.
        m_formatChunk.resize(std::min(bytes, MAX_FORMAT_BYTES));
        return ReadAll(m_formatChunk.data(), static_cast<u32>(m_formatChunk.size())) ? RESULT_OK
                                                                                     : RESULT_FILE_END;
    case ChunkId("cue "): ReadCues(bytes); return RESULT_OK;
    case ChunkId("labl"): ReadLabel(bytes); return RESULT_OK;
    case ChunkId("smpl"): ReadLoopPoints(bytes); return RESULT_OK;
    case ChunkId("fact"):
        if (bytes >= 4 && ReadAll(word, 4)) m_factLength = ReadU32(word);
        return RESULT_OK;
    case ChunkId("LIST"): {
        // Taken before the list's type is read, since the chunk's size includes those four bytes.
        const u32 end = file->Tell() + bytes;
        return bytes < 4 || depth >= MAX_DEPTH || !ReadAll(word, 4) ? RESULT_OK : ReadChunks(end, depth + 1);
    }
    case ChunkId("data"):
        // The first data chunk counts. Zero can mean that none was found, because the file header
        // comes before it.
        if (m_dataStart) return RESULT_OK;
        m_dataStart = file->Tell();
        m_dataBytes = bytes;
        return file->IsSeekable() ? RESULT_OK : RESULT_FILE_END;  // chunks after the data cannot be read
    default: return RESULT_OK;
    }
}

// Reads up to the end of the range, or of the file, which is not an error.
AudioResult CodecWav::ReadChunks(u32 end, u32 depth) {
    while (file->Tell() < end && end - file->Tell() >= 8) {
        u8 chunkHeader[8];
        if (!ReadAll(chunkHeader, sizeof(chunkHeader))) return RESULT_OK;
        const u32 start = file->Tell();
        // The limit keeps start + bytes, plus a padding byte, below FILE_LENGTH_UNKNOWN, so
        // neither the seek below nor the end of a list can wrap around.
        const u32 bytes = std::min(ReadU32(chunkHeader + 4), FILE_LENGTH_UNKNOWN - 2 - start);
        const AudioResult result = ReadChunk(ReadU32(chunkHeader), bytes, depth);
        if (result) return result == RESULT_FILE_END ? RESULT_OK : result;
        // Chunks start at even distances: after one of 5 bytes, 6 are skipped.
        const AudioResult skipResult = SeekForward(start + bytes + (bytes & 1));
        if (skipResult) return skipResult == RESULT_FILE_END ? RESULT_OK : skipResult;
    }
    return RESULT_OK;
}

// Derives the sound's format from the header.
AudioResult CodecWav::ParseFormatChunk() {
    constexpr u16 INTEGERS = 1, FLOATS = 3, EXTENSIBLE = 0xFFFE;
    static constexpr u8 SUB_FORMAT[] = {0, 0, 0x10, 0, 0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71};
    // The fields read below reach up to byte 16.
    if (m_formatChunk.size() < 16 || !m_dataStart) return RESULT_BAD_FORMAT;
    const u8 * const header = m_formatChunk.data();
    u32 tag = ReadU16(header);
    const u32 bits = ReadU16(header + 14);
    m_format.channels = ReadU16(header + 2);
    m_format.frequency = ReadU32(header + 4);
    if (!m_format.channels || !m_format.frequency || !ReadU16(header + 12)) return RESULT_BAD_FORMAT;
    if (tag == EXTENSIBLE) {
        // The real tag is in the four bytes at 24, and the twelve after it must match for that tag
        // to have its usual meaning.
        if (m_formatChunk.size() < 40 || std::memcmp(header + 28, SUB_FORMAT, sizeof(SUB_FORMAT)))
            return RESULT_BAD_FORMAT;
        tag = ReadU32(header + 24);
        m_format.speakerMask = ReadU32(header + 20);
        if (tag != INTEGERS && tag != FLOATS) return RESULT_BAD_FORMAT;
    }
    // Other tags are left to PackedInit, which decides whether it knows the format.
    m_isCompressed = tag != INTEGERS && tag != FLOATS;
    if (m_isCompressed) {
        if (!PackedInit(&m_packed, header, static_cast<u32>(m_formatChunk.size()))) return RESULT_BAD_FORMAT;
        m_format.format = AUDIO_FORMAT_PCM16;
        // If the blocks hold 1010 samples and the fact chunk states 1000, the length becomes 1000.
        m_format.length = PackedGetSamples(m_packed, m_dataBytes);
        // The last block is padded.
        if (m_factLength) m_format.length = std::min(m_format.length, m_factLength);
        m_format.blockSamples = m_packed.blockSamples;
        m_block.resize(m_packed.blockBytes);
        m_decoded.resize(usize{m_packed.blockSamples} * m_packed.channels);
    } else {
        // Floats must have 32 bits; integers need whole bytes, so 12 bits are refused.
        if (tag == FLOATS ? bits != 32 : bits % 8 || !bits || bits > 32) return RESULT_BAD_FORMAT;
        // The cast needs the integer formats to be numbered by their bytes per sample: 24 bits
        // give 3.
        m_format.format = tag == FLOATS ? AUDIO_FORMAT_FLOAT : static_cast<AudioFormat>(bits / 8);
        // The division drops an incomplete last frame: 4003 bytes at four per frame give 1000
        // samples.
        m_format.length = m_dataBytes / (bits / 8 * m_format.channels);
    }
    m_frameBytes = FormatBits(m_format.format) / 8 * m_format.channels;
    // Refusing an empty sound also keeps length - 1 in ReadFileHeader from wrapping.
    return m_format.length ? RESULT_OK : RESULT_BAD_FORMAT;
}

AudioResult CodecWav::Open(u32, const AudioExtraInfo *) {
    const AudioResult result = ReadFileHeader();
    // A read error comes first, since the header's own result would report it as a bad format.
    return m_failure ? m_failure : result;
}

AudioResult CodecWav::ReadFileHeader() {
    u8 riffHeader[12];
    if (file->Seek(0) || !ReadAll(riffHeader, sizeof(riffHeader))) return RESULT_BAD_FORMAT;
    if (ReadU32(riffHeader) != ChunkId("RIFF") || ReadU32(riffHeader + 8) != ChunkId("WAVE"))
        return RESULT_BAD_FORMAT;
    // The stated size leaves out the first eight bytes: 36 means an end at 44. The limit prevents
    // an overflow.
    const u32 end = std::min(ReadU32(riffHeader + 4), FILE_LENGTH_UNKNOWN - 8) + 8;
    AudioResult result = ReadChunks(std::max(end, 12u), 0);
    if (result) return result;
    // A truncated file can state more data than it has: with data at 44 in a file of 1044 bytes,
    // 5000 become 1000. This must precede ParseFormatChunk, which derives the length from it.
    const u32 length = file->GetLength();
    if (length != FILE_LENGTH_UNKNOWN && m_dataStart)
        m_dataBytes = std::min(m_dataBytes, length - std::min(m_dataStart, length));
    result = ParseFormatChunk();
    if (result) return result;
    m_format.lengthBytes = m_dataBytes;
    // The loop's end is its last sample, so it is at most length - 1. A loop that is then empty or
    // reversed is cleared to 0, which means no loop.
    m_format.loopEnd = std::min(m_format.loopEnd, m_format.length - 1);
    if (m_format.loopStart >= m_format.loopEnd) m_format.loopStart = m_format.loopEnd = 0;
    m_bytesLeft = m_isCompressed ? m_format.length * m_frameBytes : 0;
    // Chunks after the data have moved the position, so it returns to the first sample.
    return file->Seek(m_dataStart);
}

void CodecWav::OnSoundCreated(SoundI * sound) {
    // The cues wait here because sync points need a finished sound. Those at or past its end are
    // dropped.
    for (const Cue & cue : m_cues)
        if (cue.position < sound->length)
            sound->AddSyncPoint(cue.position, AUDIO_UNIT_PCM, cue.name.c_str(), nullptr);
}

AudioResult CodecWav::DecodeBlock() {
    const u32 blockBytes = std::min(m_dataBytes - m_dataOffset, m_packed.blockBytes);
    u32 bytesRead = 0;
    // Cleared before the read, so that a failure leaves no old samples to deliver.
    m_decodedOffset = m_decodedBytes = 0;
    const AudioResult result =
        blockBytes ? file->Read(m_block.data(), blockBytes, &bytesRead) : RESULT_FILE_END;
    m_dataOffset += bytesRead;
    m_decodedBytes = PackedDecode(m_packed, m_block.data(), bytesRead, m_decoded.data()) * m_frameBytes;
    // Samples that were decoded count as success even if the read reported the end or an error.
    return m_decodedBytes ? RESULT_OK : result ? result : RESULT_FILE_END;
}

AudioResult CodecWav::OnRead(void * buffer, u32 bytes, u32 * bytesRead) {
    u8 * const dest = static_cast<u8 *>(buffer);
    if (m_isCompressed) {
        // The bytes left come from the sound's length, so the padding of the last block is not
        // delivered.
        const u32 available = std::min(bytes, m_bytesLeft);
        while (*bytesRead < available) {
            // What remains of a block is kept for the next call. With blocks of 2000 decoded bytes
            // and reads of 1500, the second read takes the last 500 and then 1000 of the next
            // block.
            if (m_decodedOffset == m_decodedBytes)
                if (const AudioResult result = DecodeBlock()) return result;
            const u32 chunkBytes = std::min(available - *bytesRead, m_decodedBytes - m_decodedOffset);
            std::memcpy(dest + *bytesRead, reinterpret_cast<const u8 *>(m_decoded.data()) + m_decodedOffset,
                        chunkBytes);
            m_decodedOffset += chunkBytes;
            *bytesRead += chunkBytes;
            m_bytesLeft -= chunkBytes;
        }
        return available < bytes ? RESULT_FILE_END : RESULT_OK;
    }
    // Stops at the end of the data chunk, so that chunks after it are not played as samples.
    const u32 available = std::min(bytes, m_dataBytes - m_dataOffset);
    const AudioResult result = file->Read(buffer, available, bytesRead);
    m_dataOffset += *bytesRead;
    if (m_format.format == AUDIO_FORMAT_PCM8)
        for (u32 i = 0; i < *bytesRead; ++i) dest[i] ^= 0x80;  // 8-bit samples are unsigned in WAV files
    return result ? result : available < bytes ? RESULT_FILE_END : RESULT_OK;
}

AudioResult CodecWav::OnSetPosition(u32 samples) {
    samples = std::min(samples, m_format.length);
    // A packed format can only be entered at the start of a block. With 500 samples per block,
    // sample 1234 is in block 2, and 234 samples of it are skipped after decoding.
    const u32 block = m_isCompressed ? samples / m_packed.blockSamples : samples;
    // Widened because the product can exceed 32 bits before it is limited to the data.
    const u64 offset = u64{block} * (m_isCompressed ? m_packed.blockBytes : m_frameBytes);
    m_dataOffset = static_cast<u32>(std::min<u64>(offset, m_dataBytes));
    m_decodedOffset = m_decodedBytes = 0;
    // Counted from the wanted sample, not from the start of its block. The clamp above keeps the
    // difference from wrapping.
    m_bytesLeft = (m_format.length - samples) * m_frameBytes;
    const AudioResult result = file->Seek(i64{m_dataStart} + m_dataOffset);
    const u32 samplesToSkip = m_isCompressed ? samples % m_packed.blockSamples : 0;
    if (result || !samplesToSkip) return result;
    const AudioResult decodeResult = DecodeBlock();
    // A short last block may hold fewer samples than are to be skipped; the offset then stops at
    // its end, and the next read decodes on.
    m_decodedOffset = std::min(samplesToSkip * m_frameBytes, m_decodedBytes);
    return decodeResult;
}

const CodecDescription CODEC_DESCRIPTION_WAV = {"QMIX Wav Codec", CODEC_WAV,
                                                []() -> Codec * { return new CodecWav; }};

}  // namespace qmix
