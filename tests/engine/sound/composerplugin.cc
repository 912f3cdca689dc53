// A music plugin for tests. It plays a single tone: lower in combat (mode 2), and only for a second in mode 3.
#include "engine/sound/sndformat.h"
#include <cstring>

struct MusicPluginParams {  // must match the layout that the game passes
    u32 version;
    i32 mode;
    i32 state;
    i32 values[3];
};

static constexpr u32 RATE = 22050;
static u32           s_period;  // in samples; 0: silent
static u32           s_at;
static u32           s_left;  // remaining bytes

extern "C" {
i32  ComposerInitialize() { return 1; }
void ComposerDestroy() {}
void ComposerSetLogging(i32) {}
i32  ComposerStart(const MusicPluginParams * params) {
     s_period = params->mode == 2 ? 100 : 50;
     s_left = params->mode == 3 ? RATE * 2 : ~0u;
     return 1;
}
void ComposerStop() { s_period = 0; }
i32  ComposerGetFormat(SndWaveFormat * format) {
     *format = {SND_FORMAT_PCM, 1, RATE, RATE * 2, 2, 16, 0};
     return 1;
}
u32 ComposerGetData(void * data, u32 bytes) {
    bytes = bytes < s_left ? bytes : s_left;
    s_left -= bytes;
    for (u32 i = 0; i + 2 <= bytes && s_period; i += 2) {
        const i16 sample = s_at++ % s_period < s_period / 2 ? 3000 : -3000;
        std::memcpy(static_cast<u8 *>(data) + i, &sample, sizeof(sample));
    }
    return s_period ? bytes / 2 * 2 : 0;
}
i32 ComposerGetVolume(u32) { return -100; }
}
