// sndformat.h - describes PCM samples for sound devices, decoders and the music plug-in.
#pragma once
#include "host/types.h"

constexpr u16 SND_FORMAT_PCM = 1;

struct SndWaveFormat {
    u16 formatTag;  // SND_FORMAT_PCM, the only supported format
    u16 channels;
    u32 samplesPerSecond;
    u32 bytesPerSecond;
    u16 blockAlign;  // bytes per sample frame, which holds one sample of every channel
    u16 bitsPerSample;
    u16 extraBytes;
};
