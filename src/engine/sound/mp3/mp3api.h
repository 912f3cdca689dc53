// mp3api.h - decodes MPEG audio layer III (MP3), the format of the sounds and the music in the data archive.
//
// A stream decodes a complete file in memory, one frame at a time, to interleaved 16-bit samples. Mp3Stream is the
// complete state and needs no cleanup. To play from the beginning, open it again. The data must remain valid as long
// as the stream is used.
//
//     Mp3Stream     stream;
//     SndWaveFormat format;
//     if (!Mp3Open(&stream, data, bytes, &format)) return false;
//     while (Mp3Decode(&stream, &output, &room) == MP3_DECODED) ...
//
// It supports layer III of MPEG-1, MPEG-2 and MPEG-2.5, from 8 to 48 kHz, with all bit rates except the free format.
// Damaged data may end the stream or sound wrong, but is not dangerous. Streams share no mutable state, so each can
// run in its own thread.
#pragma once
#include "engine/sound/sndformat.h"

constexpr u32 MP3_LINES = 576;             // lines of a spectrum, and samples of a granule
constexpr u32 MP3_SUBBANDS = 32;           // each has 18 lines
constexpr u32 MP3_MAX_FRAME_BYTES = 4608;  // decoded samples: two granules, two channels

constexpr u32 MP3_LONG_BANDS = 22, MP3_SHORT_BANDS = 13;  // scale factor bands of a block

enum Mp3Result : i32 {
    MP3_BUFFER_FULL = -2,  // the frame is skipped; the next call continues after it
    MP3_END = 0,           // end of the data, or a frame whose beginning is missing
    MP3_DECODED = 1,
};

struct Mp3Header {
    bool isMpeg1;  // false: MPEG-2, whose frames have only one granule
    bool isMpeg25;
    bool hasCrc;
    u32 bitrateIndex;
    u32 rateIndex;
    u32 padding;
    u32 mode;
    u32 modeExtension;
};

struct Mp3Granule {  // how the spectrum of one channel is stored
    u32 bitCount;    // size of the scale factors and the spectrum
    u32 pairCount;
    u32 globalGain;
    u32 scaleCompress;
    bool hasWindowSwitching;
    u32 blockType;
    bool isMixed;
    u32 tables[3];
    u32 windowGain[3];
    u32 region0Count;
    u32 region1Count;
    bool hasPreemphasis;
    u32 scaleShift;
    u32 quadrupleTable;
};

struct Mp3ScaleFactors {
    u8 longBand[MP3_LONG_BANDS];
    u8 shortBand[MP3_SHORT_BANDS][3];        // for each of three windows
    u8 longInvalidPosition[MP3_LONG_BANDS];  // the scale factor that means: no intensity position
    u8 shortInvalidPosition[MP3_SHORT_BANDS];
};

struct Mp3Stream {
    const u8 * source;
    u32 sourceBytes;
    u32 position;

    bool isOpen;
    Mp3Header firstHeader;  // later frames have the same version and rate
    Mp3Header header;
    u32 sampleRate;
    u32 channels;        // in this frame
    u32 outputChannels;  // in the first frame, and so in all decoded samples
    u32 granules;
    u32 mainDataBytes;  // in this frame, after the header

    u32 mainDataBegin;  // bytes of this frame's data that are stored in earlier frames
    bool sharedScales[2][4];
    Mp3Granule granuleInfos[2][2];
    Mp3ScaleFactors scales[2][2];
    bool hasWideIntensity;  // MPEG-2: the steps between its positions are twice as large

    // Main data of several frames, because the data of a frame may begin before its header. Zeros follow, so that
    // reading past the end is harmless.
    u32 reservoirBytes;
    u8 reservoir[8192 + 4096];

    f32 overlap[2][MP3_SUBBANDS][20];  // the part of the last granule that is added to the next one
    f32 history[2][15 + 20][64];  // earlier slots that the synthesis window needs, and those of the granule
};

void Mp3Startup();  // call it before opening the first stream

// format: may be null.
bool Mp3Open(Mp3Stream * stream, const void * data, u32 bytes, SndWaveFormat * format);
Mp3Result Mp3Decode(Mp3Stream * stream, u8 ** output,
                    u32 * outputBytes);  // advances both past the written samples
u32 Mp3GetFrameBytes(u32 sampleRate, u32 channels, u32 bytesPerSample);
