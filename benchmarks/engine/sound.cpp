// The time per frame for the sounds of a busy square.
#include "engine/sound/sound.h"
#include "bench.h"
#include "host/system/file.h"
#include "testlib/mp3reference.h"
#include "tools/compile/soundscript.h"
#include <algorithm>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <thread>

// 60 sounds, 100 positional ones of which only the nearest play, and 20 scripts, in at most 1/50 of a frame.
BENCH(Sounds) {
    // 0.32 ms, or 3125 frames per second.
    constexpr f64 TARGET_SECONDS = 0.02 * 0.016;
    constexpr u32 SOUNDS = 60, POSITIONAL_SOUNDS = 100, SCRIPTS = 20;
    const auto folder = std::filesystem::temp_directory_path() / "thalvenar-bench-sound";
    std::filesystem::create_directories(folder);
    const auto write = [&](const char * name, const std::vector<u8> & data) {
        const std::string file = folder / name;
        char16_t path[HOST_PATH_CHARS] = {};
        // The stream is a temporary and closes at the end of this statement, so the file is
        // complete before its path is returned.
        std::ofstream(file, std::ios::binary)
            .write(reinterpret_cast<const char *>(data.data()), static_cast<std::streamsize>(data.size()));
        HostPathFromSystem(path, HOST_PATH_CHARS, file.c_str());
        return std::u16string(path);
    };
    std::vector<f32> samples(441000);
    for (u32 i = 0; i < samples.size(); ++i) samples[i] = 0.3f * std::sin(static_cast<f32>(i) * 0.06f);
    Mp3EncodeOptions options;
    options.channels = 1;
    const std::u16string tone = write("tone.mp3", Mp3Encode(options, samples, samples));
    // The script jumps back without end, so it is not finished when the measured frames begin.
    const std::u16string script = write(
        "script", SoundScriptCompile("again:\n push_mode\n equal 2\n drop\n wait 16\n jump again").image);

    // The mute device is chosen before SndInit, so that nothing is heard.
    SndSetDeviceType(SND_DEVICE_MUTE);
    SndInit(1);
    std::vector<HSound> sounds;
    for (u32 i = 0; i < SOUNDS; ++i)
        sounds.push_back(SndPlay(tone.c_str(), SND_TYPE_EFFECT | SND_FLAG_LOOPING));
    // The sounds stand in a row 50 units apart. The listener below moves one place per frame, so
    // which ones are nearest keeps changing.
    for (u32 i = 0; i < POSITIONAL_SOUNDS; ++i)
        sounds.push_back(SndPlay3d(tone.c_str(), SND_TYPE_EFFECT | SND_FLAG_LOOPING,
                                   {static_cast<f32>(i) * 50, 0, 0}, 20));
    for (u32 i = 0; i < SCRIPTS; ++i) sounds.push_back(SndPlay(script.c_str(), SND_TYPE_EFFECT));
    // Waits as between real frames: without that, the next frame would have nothing to do.
    std::vector<f64> frames;
    for (u32 i = 0; i < 100; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(16));
        const auto start = std::chrono::steady_clock::now();
        SndSetListener({static_cast<f32>(i) * 50, 0, 0}, {0, 1, 0});
        SndUpdate();
        frames.push_back(std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
    }
    // Brings the median to index 50, so that a few disturbed frames do not decide the result.
    std::nth_element(frames.begin(), frames.begin() + 50, frames.end());
    // Handles are closed before the sound system ends, and the folder goes last, when nothing
    // plays from its files.
    for (const HSound sound : sounds) HandleClose(sound);
    SndDestroy();
    std::filesystem::remove_all(folder);
    BenchReport("sounds_frames_per_s", 1 / frames[50], 1 / TARGET_SECONDS, 1);
}
