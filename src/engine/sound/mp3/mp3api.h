// mp3api.h - decodes MPEG audio layer III: the sounds and the music of the data archive.
//
// A stream reads a whole file that lies in memory, and gives its samples a frame at a time, 16 bits, the
// channels side by side. The record holds all that a stream needs: its owner keeps it, drops it whenever he
// likes, and opens it again to play from the beginning. The data must stay where it is meanwhile.
//
//     Mp3Stream     stream;
//     SndWaveFormat format;
//     if (!Mp3Open(&stream, data, bytes, &format)) return false;
//     while (Mp3Decode(&stream, &output, &room) == MP3_DECODED) ...
//
// Read are layer III of MPEG-1, MPEG-2 and MPEG-2.5, from 8 to 48 kHz, with any bit rate but a free one.
// No data is too damaged: it ends the stream, or sounds wrong. Streams share nothing that changes, so each
// may have a thread of its own.
#pragma once
#include "engine/sound/sndformat.h"

constexpr u32 MP3_LINES = 576;             // of a spectrum, and samples of a granule
constexpr u32 MP3_SUBBANDS = 32;           // with 18 lines each
constexpr u32 MP3_MAX_FRAME_BYTES = 4608;  // of samples: two granules, two channels

enum Mp3Result : i32 {
    MP3_BUFFER_FULL = -2,  // the frame is lost; the next call goes on behind it
    MP3_END = 0,           // of the data, or a frame whose beginning is missing
    MP3_DECODED = 1,
};

struct Mp3Header {
    bool mpeg1;  // else the shorter frames of MPEG-2, with one granule
    bool mpeg25;
    bool crc;
    u32 bitrateIndex;
    u32 rateIndex;
    u32 padding;
    u32 mode;
    u32 modeExtension;
};

struct Mp3Granule {  // how the spectrum of one channel is stored
    u32 bits;        // scale factors and spectrum
    u32 pairs;
    u32 globalGain;
    u32 scaleCompress;
    bool windowSwitching;
    u32 blockType;
    bool mixed;
    u32 tables[3];
    u32 windowGain[3];
    u32 region0Count;
    u32 region1Count;
    bool preflag;
    u32 scaleShift;
    u32 quadrupleTable;
};

struct Mp3ScaleFactors {
    u8 longBand[22];
    u8 shortBand[13][3];  // for each of three windows
    u8 longNone[22];      // the value by which a band says that it has no intensity position
    u8 shortNone[13];
};

struct Mp3Stream {
    const u8 * source;
    u32 sourceBytes;
    u32 position;

    bool opened;
    Mp3Header first;  // later frames have the same version and rate
    Mp3Header header;
    u32 sampleRate;
    u32 channels;        // of this frame
    u32 outputChannels;  // of the first frame, and so of all samples
    u32 granules;
    u32 frameBytes;  // of main data that follow the header

    u32 mainDataBegin;
    bool sharedScales[2][4];
    Mp3Granule granule[2][2];
    Mp3ScaleFactors scales[2][2];
    bool wideIntensity;  // in MPEG-2: its positions lie twice as far apart

    // Main data of several frames: a frame's own may begin before its header. Zeros follow, for what reads on.
    u32 storedBytes;
    u8 store[8192 + 4096];

    f32 overlap[2][MP3_SUBBANDS][20];  // what the last granule adds to the next
    f32 history[2][15 + 20][64];  // what the synthesis window reaches back to, and the slots of a granule
};

void Mp3Startup();  // once, before the first stream

// format: may be null.
bool Mp3Open(Mp3Stream * stream, const void * data, u32 bytes, SndWaveFormat * format);
Mp3Result Mp3Decode(Mp3Stream * stream, u8 ** output, u32 * outputBytes);  // moves both behind what it wrote
u32 Mp3GetFrameBytes(u32 sampleRate, u32 channels, u32 bytesPerSample);
