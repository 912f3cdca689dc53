#include "engine/sound/mp3/mp3api.h"
#include "engine/sound/mp3/mp3int.h"
#include <algorithm>

constexpr u32 MAX_SKIPPED_BYTES = 4096;  // maximum length of other data before a frame
constexpr u32 LAYER_3 = 1, MODE_MONO = 3;
constexpr u32 RESERVOIR_BYTES = 8192, RESERVOIR_SHIFT = 4096,
              RESERVOIR_PADDING = sizeof(Mp3Stream::reservoir) - RESERVOIR_BYTES;

static bool s_isStarted;

void Mp3Startup() {
    if (s_isStarted) return;
    Mp3SpectrumStartup();
    Mp3SynthStartup();
    s_isStarted = true;
}

// Returns false if the data is not a header.
static bool ReadHeader(const u8 * data, Mp3Header * header) {
    const u32 headerBits = static_cast<u32>(data[0]) << 24 | data[1] << 16 | data[2] << 8 | data[3];
    constexpr u32 SYNC_WORD = 0x7FF;
    if (headerBits >> 21 != SYNC_WORD) return false;
    header->isMpeg25 = !(headerBits >> 20 & 1);
    header->isMpeg1 = headerBits >> 19 & 1;
    header->hasCrc = !(headerBits >> 16 & 1);
    header->bitrateIndex = headerBits >> 12 & 15;
    header->rateIndex = headerBits >> 10 & 3;
    header->padding = headerBits >> 9 & 1;
    header->mode = headerBits >> 6 & 3;
    header->modeExtension = headerBits >> 4 & 3;
    return (headerBits >> 17 & 3) == LAYER_3 && header->bitrateIndex != 15 && header->rateIndex != 3;
}

static void ReadGranuleInfo(bool isMpeg1, Mp3Bits * bits, Mp3Granule * granule) {
    *granule = {};
    granule->bitCount = bits->Read(12);
    granule->pairCount = bits->Read(9);
    granule->globalGain = bits->Read(8);
    granule->scaleCompress = bits->Read(isMpeg1 ? 4 : 9);
    granule->hasWindowSwitching = bits->ReadFlag();
    if (granule->hasWindowSwitching) {
        granule->blockType = bits->Read(2);
        granule->isMixed = bits->ReadFlag();
        for (u32 i = 0; i < 2; ++i) granule->tables[i] = bits->Read(5);
        for (u32 & gain : granule->windowGain) gain = bits->Read(3);
    } else {
        for (u32 & table : granule->tables) table = bits->Read(5);
        granule->region0Count = bits->Read(4);
        granule->region1Count = bits->Read(3);
    }
    if (isMpeg1) granule->hasPreemphasis = bits->ReadFlag();
    granule->scaleShift = bits->Read(1);
    granule->quadrupleTable = bits->Read(1);
}

// Reads the data between the header and the main data.
static bool ReadSideInfo(Mp3Stream * stream) {
    const Mp3Header & header = stream->header;
    const bool isMono = header.mode == MODE_MONO, isMpeg1 = header.isMpeg1;
    const u32 infoBytes = isMpeg1 ? isMono ? 17 : 32 : isMono ? 9 : 17;
    if (stream->sourceBytes - stream->position < infoBytes) return false;
    u8 info[32 + 8] = {};
    std::memcpy(info, stream->source + stream->position, infoBytes);
    stream->position += infoBytes;

    stream->channels = isMono ? 1 : 2;
    stream->granules = isMpeg1 ? 2 : 1;
    Mp3Bits bits{info, 0};
    stream->mainDataBegin = bits.Read(isMpeg1 ? 9 : 8);
    bits.Read(isMpeg1 ? isMono ? 5 : 3 : isMono ? 1 : 2);  // private bits of the encoder
    for (u32 channel = 0; isMpeg1 && channel < stream->channels; ++channel)
        for (bool & shared : stream->sharedScales[channel]) shared = bits.ReadFlag();
    for (u32 granule = 0; granule < stream->granules; ++granule)
        for (u32 channel = 0; channel < stream->channels; ++channel)
            ReadGranuleInfo(isMpeg1, &bits, &stream->granuleInfos[granule][channel]);

    stream->sampleRate = MP3_RATES[Mp3Version(header)][header.rateIndex];
    const u32 frameBytes =
        MP3_BITRATES[isMpeg1][header.bitrateIndex] * 1000u * (isMpeg1 ? 144 : 72) / stream->sampleRate;
    const u32 headerBytes = 4 + (header.hasCrc ? 2 : 0) + infoBytes;
    stream->mainDataBytes = std::max(frameBytes + header.padding, headerBytes) - headerBytes;
    return true;
}

// Searches for the next frame of this stream, skipping other data, and moves to the frame's main data.
static bool ReadNextHeader(Mp3Stream * stream) {
    const u32 remaining = stream->sourceBytes - stream->position;
    const u32 end = stream->position + std::min(remaining, MAX_SKIPPED_BYTES + 1);
    for (u32 position = stream->position; position + 4 <= end; ++position) {
        Mp3Header header;
        if (!ReadHeader(stream->source + position, &header)) continue;
        const Mp3Header & firstHeader = stream->firstHeader;
        if (stream->isOpen &&
            (header.isMpeg1 != firstHeader.isMpeg1 || header.isMpeg25 != firstHeader.isMpeg25 ||
             header.rateIndex != firstHeader.rateIndex))
            continue;
        if (!stream->isOpen) stream->firstHeader = header;
        stream->isOpen = true;
        stream->header = header;
        stream->position = std::min(position + 4 + (header.hasCrc ? 2 : 0), stream->sourceBytes);
        return ReadSideInfo(stream);
    }
    return false;
}

// Adds the frame's main data to the stored data. Returns false if the frame begins in data that is missing.
static bool AppendToReservoir(Mp3Stream * stream, Mp3Bits * bits) {
    if (stream->reservoirBytes + stream->mainDataBytes >= RESERVOIR_BYTES - 4) {
        std::memmove(stream->reservoir, stream->reservoir + RESERVOIR_SHIFT,
                     RESERVOIR_BYTES - RESERVOIR_SHIFT);
        stream->reservoirBytes -= RESERVOIR_SHIFT;
    }
    const u32 previousBytes = stream->reservoirBytes;
    const u32 availableBytes = std::min(stream->mainDataBytes, stream->sourceBytes - stream->position);
    std::memcpy(stream->reservoir + previousBytes, stream->source + stream->position, availableBytes);
    std::memset(stream->reservoir + previousBytes + availableBytes, 0,
                stream->mainDataBytes - availableBytes + RESERVOIR_PADDING);
    stream->position += availableBytes;
    stream->reservoirBytes += stream->mainDataBytes;
    if (previousBytes < stream->mainDataBegin) return false;  // the beginning of its data is missing
    *bits = {stream->reservoir, (previousBytes - stream->mainDataBegin) * 8};
    return true;
}

static void DecodeGranule(Mp3Stream * stream, u32 granule, Mp3Bits * bits, i16 (*samples)[2 * MP3_LINES]) {
    f32 spectrum[2][MP3_LINES];
    u32 lines = 0;
    for (u32 channel = 0; channel < stream->channels; ++channel)
        lines = std::max(lines, Mp3ReadSpectrum(stream, granule, channel, bits, spectrum[channel]));
    if (stream->channels == 2) Mp3Stereo(*stream, granule, spectrum[0], spectrum[1]);
    for (u32 channel = 0; channel < stream->channels; ++channel)
        Mp3Synthesize(stream, granule, channel, spectrum[channel], lines,
                      samples[channel] + granule * MP3_LINES);
}

// Converts to the number of channels of the first frame, because later frames may have another one.
static void WriteSamples(const i16 (*samples)[2 * MP3_LINES], u32 samplesPerChannel, u32 channels,
                         u32 outputChannels, u8 * output) {
    i16 interleaved[2 * 2 * MP3_LINES];
    if (outputChannels == 2) {
        const i16 * const right = samples[channels - 1];
        for (u32 i = 0; i < samplesPerChannel; ++i) {
            interleaved[2 * i] = samples[0][i];
            interleaved[2 * i + 1] = right[i];
        }
    } else
        for (u32 i = 0; i < samplesPerChannel; ++i)
            interleaved[i] = static_cast<i16>((samples[0][i] + samples[channels - 1][i]) / 2);
    std::memcpy(output, interleaved, samplesPerChannel * outputChannels * sizeof(i16));
}

bool Mp3Open(Mp3Stream * stream, const void * data, u32 bytes, SndWaveFormat * format) {
    if (!VERIFY(s_isStarted) || !VERIFY(stream)) return false;
    std::memset(stream, 0, sizeof(*stream));
    stream->source = static_cast<const u8 *>(data);
    stream->sourceBytes = bytes;
    if (!ReadNextHeader(stream)) return false;
    stream->position = 0;
    stream->outputChannels = stream->channels;
    if (format) {
        const u16 blockAlign = static_cast<u16>(stream->channels * sizeof(i16));
        *format = {.formatTag = SND_FORMAT_PCM,
                   .channels = static_cast<u16>(stream->channels),
                   .samplesPerSecond = stream->sampleRate,
                   .bytesPerSecond = stream->sampleRate * blockAlign,
                   .blockAlign = blockAlign,
                   .bitsPerSample = 16,
                   .extraBytes = 0};
    }
    return true;
}

Mp3Result Mp3Decode(Mp3Stream * stream, u8 ** output, u32 * outputBytes) {
    if (!VERIFY(s_isStarted) || !VERIFY(stream) || !VERIFY(output) || !VERIFY(outputBytes)) return MP3_END;
    Mp3Bits bits;
    if (!ReadNextHeader(stream) || !AppendToReservoir(stream, &bits)) return MP3_END;
    i16 samples[2][2 * MP3_LINES];
    for (u32 granule = 0; granule < stream->granules; ++granule)
        DecodeGranule(stream, granule, &bits, samples);

    const u32 samplesPerChannel = stream->granules * MP3_LINES;
    const u32 bytes = samplesPerChannel * stream->outputChannels * static_cast<u32>(sizeof(i16));
    if (bytes > *outputBytes) return MP3_BUFFER_FULL;
    WriteSamples(samples, samplesPerChannel, stream->channels, stream->outputChannels, *output);
    *output += bytes;
    *outputBytes -= bytes;
    return MP3_DECODED;
}

u32 Mp3GetFrameBytes(u32 sampleRate, u32 channels, u32 bytesPerSample) {
    if (!VERIFY(channels == 1 || channels == 2) || !VERIFY(bytesPerSample == 2)) return 0;
    return (sampleRate < 32000 ? MP3_LINES : 2 * MP3_LINES) * channels * bytesPerSample;
}
