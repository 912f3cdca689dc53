/*
 * Encodes waves to MP3 with LAME and writes them as content: effects in mono, mixes in stereo. A
 * loop also gets a header that tells the player what to trim, for which the encoded data is
 * decoded again to count its samples. Sound scripts are compiled and written without passing
 * through the encoder.
 */
#include "engine/sound/mp3/mp3api.h"
#include "sandbox/builder/sound/wave.h"
#include "tools/compile/soundscript.h"
#include <cstring>
#include <lame/lame.h>
#include <memory>

// Both waves must have the same length, as only the left one is measured. For one channel, the
// caller passes the same wave twice.
static std::vector<u8> EncodeMp3(const Wave & left, const Wave & right, u32 channels, u32 kbps) {
    const lame_t lame = lame_init();
    lame_set_in_samplerate(lame, static_cast<int>(WAVE_RATE));
    lame_set_out_samplerate(lame, static_cast<int>(WAVE_RATE));
    lame_set_num_channels(lame, static_cast<int>(channels));
    lame_set_mode(lame, channels == 1 ? MONO : JOINT_STEREO);
    lame_set_brate(lame, static_cast<int>(kbps));
    lame_set_quality(lame, 5);
    // Without the info frame and ID3 tags, the data holds audio frames only. All settings must
    // precede lame_init_params.
    lame_set_bWriteVbrTag(lame, 0);
    lame_set_write_id3tag_automatic(lame, 0);
    lame_init_params(lame);
    // Two bytes per sample and a fixed reserve leave room for the encoded frames and for the
    // flush, which gets what the first call left over.
    std::vector<u8> data(left.size() * 2 + 16384);
    const int capacity = static_cast<int>(data.size()), samples = static_cast<int>(left.size());
    int bytes =
        lame_encode_buffer_ieee_float(lame, left.data(), right.data(), samples, data.data(), capacity);
    // LAME holds back the last samples until it is flushed; without this the end of the sound
    // would be missing.
    bytes += lame_encode_flush(lame, data.data() + bytes, capacity - bytes);
    data.resize(static_cast<usize>(bytes));
    lame_close(lame);
    return data;
}

void SoundWrite(u32 fileId, const Wave & wave, const SourceLocation & location) {
    ContentWrite(fileId, EncodeMp3(wave, wave, 1, SOUND_KBPS), location);
}
void SoundWrite(u32 fileId, const Mix & mix, const SourceLocation & location) {
    ContentWrite(fileId, EncodeMp3(mix.left, mix.right, 2, SOUND_MUSIC_KBPS), location);
}

static u32 CountSamples(const std::vector<u8> & data) {  // in both channels together
    const auto stream = std::make_unique<Mp3Stream>();
    u32 count = 0;
    Mp3Startup();
    Mp3Open(stream.get(), data.data(), static_cast<u32>(data.size()), nullptr);
    for (;;) {
        u8 frame[MP3_MAX_FRAME_BYTES], *end = frame;
        u32 capacity = sizeof(frame);
        if (Mp3Decode(stream.get(), &end, &capacity) != MP3_DECODED) return count;
        // The decoder moves `end` behind the bytes it wrote, and a sample takes two bytes.
        count += static_cast<u32>(end - frame) / 2;
    }
}

// Encodes the loop with parts of itself before and after it, so that the encoder adds no gap at the seam.
void SoundWriteLoop(u32 fileId, const Mix & mix, const SourceLocation & location) {
    constexpr u32 EXTENSION_SAMPLES = 2304, CODING_DELAY = 1105;
    const auto extend = [](const Wave & wave) {
        // The wave needs at least EXTENSION_SAMPLES samples, or these iterators would leave it.
        Wave extended(wave.end() - EXTENSION_SAMPLES, wave.end());
        extended.insert(extended.end(), wave.begin(), wave.end());
        extended.insert(extended.end(), wave.begin(), wave.begin() + EXTENSION_SAMPLES);
        return extended;
    };
    const std::vector<u8> data = EncodeMp3(extend(mix.left), extend(mix.right), 2, SOUND_MUSIC_KBPS);
    // Counts cover both channels: 2 * (2304 + 1105) = 6818 are skipped at the start. A loop of
    // 44100 samples per channel has 88200, so if decoding yields 101376, 6358 are trimmed at the
    // end.
    const u32 skippedSamples = 2 * (EXTENSION_SAMPLES + CODING_DELAY),
              loopSamples = 2 * static_cast<u32>(mix.left.size());
    // samples that the player omits at the start and at the end
    const u32 trimmedSamples[2] = {skippedSamples, CountSamples(data) - skippedSamples - loopSamples};
    // The header takes 11 bytes: three letters and two u32 in the machine's byte order. The MP3
    // data follows directly.
    std::vector<u8> file = {'A', 'M', 'P'};
    file.resize(3 + sizeof(trimmedSamples));
    std::memcpy(file.data() + 3, trimmedSamples, sizeof(trimmedSamples));
    file.insert(file.end(), data.begin(), data.end());
    ContentWrite(fileId, file, location);
}

void SoundWriteScript(u32 fileId, const std::string & text, const SourceLocation & location) {
    const SoundScript script = SoundScriptCompile(text);
    if (!script.error.empty())
        ContentFail(location.file, location.line, "sound script, line %s", script.error.c_str());
    ContentWrite(fileId, script.image, location);
}
