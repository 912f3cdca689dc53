#include "engine/sound/mp3/mp3api.h"
#include "sandbox/builder/sound/wave.h"
#include "tools/compile/soundscript.h"
#include <cstring>
#include <lame/lame.h>
#include <memory>

static std::vector<u8> Encode(const Wave & left, const Wave & right, u32 channels, u32 kbits) {
    const lame_t lame = lame_init();
    lame_set_in_samplerate(lame, static_cast<int>(WAVE_RATE));
    lame_set_out_samplerate(lame, static_cast<int>(WAVE_RATE));
    lame_set_num_channels(lame, static_cast<int>(channels));
    lame_set_mode(lame, channels == 1 ? MONO : JOINT_STEREO);
    lame_set_brate(lame, static_cast<int>(kbits));
    lame_set_quality(lame, 5);
    lame_set_bWriteVbrTag(lame, 0);
    lame_set_write_id3tag_automatic(lame, 0);
    lame_init_params(lame);
    std::vector<u8> data(left.size() * 2 + 16384);
    const int room = static_cast<int>(data.size()), samples = static_cast<int>(left.size());
    int bytes = lame_encode_buffer_ieee_float(lame, left.data(), right.data(), samples, data.data(), room);
    bytes += lame_encode_flush(lame, data.data() + bytes, room - bytes);
    data.resize(static_cast<usize>(bytes));
    lame_close(lame);
    return data;
}

void SoundWrite(u32 fileId, const Wave & wave, const SourceLocation & place) {
    ContentWrite(fileId, Encode(wave, wave, 1, SOUND_KBITS), place);
}
void SoundWrite(u32 fileId, const Mix & mix, const SourceLocation & place) {
    ContentWrite(fileId, Encode(mix.left, mix.right, 2, SOUND_MUSIC_KBITS), place);
}

static u32 CountSamples(const std::vector<u8> & data) {  // of both channels
    const auto stream = std::make_unique<Mp3Stream>();
    u32 count = 0;
    Mp3Startup();
    Mp3Open(stream.get(), data.data(), static_cast<u32>(data.size()), nullptr);
    for (;;) {
        u8 frame[MP3_MAX_FRAME_BYTES], *end = frame;
        u32 room = sizeof(frame);
        if (Mp3Decode(stream.get(), &end, &room) != MP3_DECODED) return count;
        count += static_cast<u32>(end - frame) / 2;
    }
}

// The loop is encoded with a piece of itself before and behind it, so that nothing begins or ends at its seam.
void SoundWriteLoop(u32 fileId, const Mix & mix, const SourceLocation & place) {
    constexpr u32 AROUND = 2304, CODING_DELAY = 1105;
    const auto surround = [](const Wave & wave) {
        Wave whole(wave.end() - AROUND, wave.end());
        whole.insert(whole.end(), wave.begin(), wave.end());
        whole.insert(whole.end(), wave.begin(), wave.begin() + AROUND);
        return whole;
    };
    const std::vector<u8> data = Encode(surround(mix.left), surround(mix.right), 2, SOUND_MUSIC_KBITS);
    const u32 lead = 2 * (AROUND + CODING_DELAY), kept = 2 * static_cast<u32>(mix.left.size());
    const u32 counts[2] = {lead, CountSamples(data) - lead - kept};
    std::vector<u8> file = {'A', 'M', 'P'};
    file.resize(3 + sizeof(counts));
    std::memcpy(file.data() + 3, counts, sizeof(counts));
    file.insert(file.end(), data.begin(), data.end());
    ContentWrite(fileId, file, place);
}

void SoundWriteScript(u32 fileId, const std::string & text, const SourceLocation & place) {
    const SoundScript script = SoundScriptCompile(text);
    if (!script.error.empty())
        ContentFail(place.file, place.line, "sound script, line %s", script.error.c_str());
    ContentWrite(fileId, script.image, place);
}
