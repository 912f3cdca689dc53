// Samples without a header, from a file or from the caller's callback. The caller specifies their format.
#include "qmix/format.h"
#include "qmix/sound.h"
#include <algorithm>

namespace qmix {

static AudioResult FormatFromInfo(const AudioExtraInfo & info, u32 bytes, WaveFormat * format) {
    // A format without a fixed sample size is refused, because bytes could not be converted to
    // samples.
    if (!FormatBits(info.format)) return RESULT_BAD_FORMAT;
    format->format = info.format;
    format->channels = info.channels;
    format->frequency = info.frequency;
    format->lengthBytes = bytes;
    // With two channels of 16 bits, 4000 bytes give 1000 samples. An unknown length is kept as the
    // marker instead of being converted.
    if (bytes != FILE_LENGTH_UNKNOWN)
        return BytesToSamples(bytes, info.channels, info.format, &format->length);
    format->length = FILE_LENGTH_UNKNOWN;
    return RESULT_OK;
}

class CodecRaw : public Codec {
public:
    CodecRaw() : Codec(&CODEC_DESCRIPTION_RAW) {}
    // The file needs no check of its contents: without a header, the caller's info is the only
    // source of the format, so info must not be null when the mode is accepted.
    AudioResult Open(u32 mode, const AudioExtraInfo * info) override {
        const AudioResult result = file->Seek(0);
        if (result) return result;
        return mode & AUDIO_COMPRESSED ? RESULT_BAD_FORMAT
                                       : FormatFromInfo(*info, file->GetLength(), &m_format);
    }
    const void * GetInPlaceData() const override { return file->GetInMemory(0); }

protected:
    AudioResult OnRead(void * buffer, u32 bytes, u32 * bytesRead) override {
        return file->Read(buffer, bytes, bytesRead);
    }
    AudioResult OnSetPosition(u32 samples) override {
        // The 64-bit product keeps large offsets exact: at four bytes per frame, sample 1073741824
        // lies at byte 4294967296, which 32 bits cannot hold.
        return file->Seek(i64{samples} * (FormatBits(m_format.format) / 8 * m_format.channels));
    }
};

// Produces silence: the sound's read callback then writes the samples.
class CodecUser : public Codec {
public:
    CodecUser() : Codec(&CODEC_DESCRIPTION_USER) {}
    AudioResult Open(u32, const AudioExtraInfo * info) override {
        // The length in the info is in bytes, as for a file, and becomes samples in
        // FormatFromInfo.
        return FormatFromInfo(*info, info->length, &m_format);
    }

protected:
    AudioResult OnRead(void * buffer, u32 bytes, u32 * bytesRead) override {
        std::fill_n(static_cast<u8 *>(buffer), bytes, u8{0});  // silence, for the read callback to replace
        *bytesRead = bytes;
        // Each request is filled completely, so this codec never reports an end; the length has to
        // limit the reading.
        return RESULT_OK;
    }
    AudioResult OnSetPosition(u32) override { return RESULT_OK; }
};

const CodecDescription CODEC_DESCRIPTION_RAW = {"QMIX Raw Codec", CODEC_RAW,
                                                []() -> Codec * { return new CodecRaw; }};
const CodecDescription CODEC_DESCRIPTION_USER = {"QMIX User Reader Codec", CODEC_USER,
                                                 []() -> Codec * { return new CodecUser; }};

}  // namespace qmix
