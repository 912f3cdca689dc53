// mp3reference.h - MP3 files from LAME, and mpg123 as reference decoder, for tests and benchmarks of our decoder. Their
// programs need:
//
//     target_link_libraries(... mp3lame mpg123)
#pragma once
#include "host/types.h"
#include <lame/lame.h>
#include <mpg123.h>
#include <vector>

struct Mp3EncodeOptions {
    i32 rate = 44100;
    u32 channels = 2;
    MPEG_mode mode = JOINT_STEREO;
    i32 kbits = 128;
    vbr_mode vbr = vbr_off;
    bool crc = false;
};

// left and right have the same length. There is no tag before the first audio frame.
inline std::vector<u8> Mp3Encode(const Mp3EncodeOptions & options, std::vector<f32> left,
                                 std::vector<f32> right) {
    lame_t lame = lame_init();
    lame_set_in_samplerate(lame, options.rate);
    lame_set_out_samplerate(lame, options.rate);
    lame_set_num_channels(lame, static_cast<i32>(options.channels));
    lame_set_mode(lame, options.channels == 1 ? MONO : options.mode);
    lame_set_VBR(lame, options.vbr);
    lame_set_brate(lame, options.kbits);
    lame_set_error_protection(lame, options.crc);
    lame_set_bWriteVbrTag(lame, 0);
    lame_set_write_id3tag_automatic(lame, 0);
    std::vector<u8> data;
    if (lame_init_params(lame) >= 0) {
        data.resize(left.size() * 2 + 16384);
        const i32 capacity = static_cast<i32>(data.size()), samples = static_cast<i32>(left.size());
        const i32 bytes =
            lame_encode_buffer_ieee_float(lame, left.data(), right.data(), samples, data.data(), capacity);
        data.resize(
            static_cast<usize>(bytes + lame_encode_flush(lame, data.data() + bytes, capacity - bytes)));
    }
    lame_close(lame);
    return data;
}

// Returns interleaved samples, -1 to 1. cpu: a decoder of mpg123, for a class of CPUs.
inline std::vector<f32> Mp3ReferenceDecode(const std::vector<u8> & data, const char * cpu = "generic") {
    mpg123_init();
    mpg123_handle * decoder = mpg123_new(cpu, nullptr);
    mpg123_param(decoder, MPG123_REMOVE_FLAGS, MPG123_GAPLESS, 0);
    mpg123_param(decoder, MPG123_ADD_FLAGS, MPG123_FORCE_FLOAT | MPG123_QUIET, 0);
    mpg123_open_feed(decoder);
    mpg123_feed(decoder, data.data(), data.size());
    std::vector<f32> samples;
    f32 buffer[4608];
    for (i32 result = MPG123_OK; result == MPG123_OK || result == MPG123_NEW_FORMAT;) {
        size_t bytes = 0;
        result = mpg123_read(decoder, reinterpret_cast<u8 *>(buffer), sizeof(buffer), &bytes);
        samples.insert(samples.end(), buffer, buffer + bytes / sizeof(f32));
    }
    mpg123_delete(decoder);
    return samples;
}
