// mp3judge.h - the encoder and the decoder of others, for whoever tests or measures ours. He links both:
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

// left and right have the same length. No tag in front: the first frame is sound.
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
        const i32 room = static_cast<i32>(data.size()), samples = static_cast<i32>(left.size());
        const i32 bytes =
            lame_encode_buffer_ieee_float(lame, left.data(), right.data(), samples, data.data(), room);
        data.resize(static_cast<usize>(bytes + lame_encode_flush(lame, data.data() + bytes, room - bytes)));
    }
    lame_close(lame);
    return data;
}

// All samples, -1 to 1, the channels side by side.
inline std::vector<f32> Mp3ReferenceDecode(const std::vector<u8> & data, const char * processor = "generic") {
    mpg123_init();
    mpg123_handle * judge = mpg123_new(processor, nullptr);
    mpg123_param(judge, MPG123_REMOVE_FLAGS, MPG123_GAPLESS, 0);
    mpg123_param(judge, MPG123_ADD_FLAGS, MPG123_FORCE_FLOAT | MPG123_QUIET, 0);
    mpg123_open_feed(judge);
    mpg123_feed(judge, data.data(), data.size());
    std::vector<f32> samples;
    f32 part[4608];
    for (i32 result = MPG123_OK; result == MPG123_OK || result == MPG123_NEW_FORMAT;) {
        size_t bytes = 0;
        result = mpg123_read(judge, reinterpret_cast<u8 *>(part), sizeof(part), &bytes);
        samples.insert(samples.end(), part, part + bytes / sizeof(f32));
    }
    mpg123_delete(judge);
    return samples;
}
