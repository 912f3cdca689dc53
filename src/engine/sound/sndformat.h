// sndformat.h - how samples lie in memory: the record that devices, decoders and the music plug-in exchange.
#pragma once
#include "host/types.h"

constexpr u16 SND_FORMAT_PCM = 1;

struct SndWaveFormat {
    u16 formatTag;  // SND_FORMAT_PCM
    u16 channels;
    u32 samplesPerSecond;
    u32 bytesPerSecond;
    u16 blockAlign;  // bytes of one sample of all channels
    u16 bitsPerSample;
    u16 extraBytes;
};
