// Decodes 10 s of stereo music at 128 kbit/s. Reference: mpg123.
#include "bench.h"
#include "engine/sound/mp3/mp3api.h"
#include "testlib/mp3reference.h"
#include <cmath>
#include <memory>

BENCH(Mp3Decode) {
    // Ten seconds at 44100 samples per second.
    std::vector<f32> left(441000), right(441000);
    for (u32 i = 0; i < left.size(); ++i) {
        const f32 time = static_cast<f32>(i) / 44100;
        for (const f32 pitch : {220.0f, 277.2f, 329.6f, 1318.5f, 5274.0f}) {
            // The left notes fade and are struck again four times a second, while the right ones
            // are steady and slightly higher, so the channels differ.
            left[i] += 0.1f * std::sin(time * 6.2832f * pitch) * std::exp(-3 * std::fmod(time, 0.25f));
            right[i] += 0.1f * std::sin(time * 6.29f * pitch);
        }
        // A little noise, at most about 0.05, on the left channel.
        left[i] += static_cast<f32>(i * 7919 % 1009) / 20000;
    }
    const std::vector<u8> data = Mp3Encode({}, left, right);
    const auto stream = std::make_unique<Mp3Stream>();
    Mp3Startup();
    BenchCompare(
        "Mp3Decode", 0.4,
        [&] {
            Mp3Open(stream.get(), data.data(), static_cast<u32>(data.size()), nullptr);
            // Decodes until the result is anything but MP3_DECODED. The output pointer and the
            // free size are passed by address, so both are set anew for each frame.
            for (;;) {
                u8 frame[MP3_MAX_FRAME_BYTES], *output = frame;
                u32 freeBytes = sizeof(frame);
                if (Mp3Decode(stream.get(), &output, &freeBytes) != MP3_DECODED) break;
                DoNotOptimize(frame[0]);
            }
        },
        [&] { DoNotOptimize(Mp3ReferenceDecode(data, nullptr).size()); });
}
