// Footsteps: a heel, then a toe, on each kind of ground; and what clothes and armour say to it.
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/sound/wave.h"
#include "sandbox/content/sounds/sounds.h"
#include <algorithm>

constexpr u32 FORMS = 4;

struct Ground {
    f32 thud;   // of the weight
    f32 tone;   // hertz; what is hollow or stiff answers, 0: nothing does
    f32 noise;  // how loud the sole grinds
    f32 hertz;  // and how bright
    f32 width;
    u32 grains;  // it is made of; they move one by one
    f32 length;
};
constexpr Ground STONE = {0.45f, 340, 0.34f, 1700, 1.0f, 0, 0.07f};
// In the order of the kinds of ground, counted from 1; grass is the usual one.
static constexpr Ground GROUNDS[AV_STEP_TILE_TYPES] = {
    {0.50f, 0, 0.30f, 2300, 1.4f, 9, 0.15f},  // grass
    STONE,
    {0.55f, 175, 0.16f, 900, 1.0f, 0, 0.10f},   // wood
    {0.65f, 0, 0.26f, 800, 1.5f, 4, 0.10f},     // earth
    {0.40f, 0, 0.55f, 2700, 1.1f, 16, 0.13f},   // gravel
    {0.45f, 0, 0.34f, 1500, 1.8f, 0, 0.16f},    // sand
    STONE,                                      // of bridges and stairs
    {0.20f, 0, 0.55f, 1300, 1.3f, 22, 0.22f},   // shallow water
    {0.25f, 0, 0.50f, 620, 1.5f, 26, 0.32f},    // deep water
    {0.35f, 620, 0.22f, 2600, 0.7f, 0, 0.09f},  // metal
    {0.40f, 0, 0.42f, 1900, 1.5f, 14, 0.17f},   // snow
    {0.50f, 0, 0.30f, 1200, 1.8f, 3, 0.14f},    // ash
};

static Wave Touch(const Ground & ground, f32 weight, u32 seed) {
    const Wave chance = WaveNoise(0.01f, seed + 90);
    const auto random = [&](u32 k) { return 0.5f + 0.5f * chance[k]; };
    Wave touch = WaveGlide(95 + 20 * random(0), 48, 0.10f);
    WaveNormalize(&touch, ground.thud * weight);
    if (ground.tone > 0)
        WaveAdd(&touch, WaveStruck({ground.tone * (0.92f + 0.16f * random(1)), ground.tone * 2.3f}, 0.09f), 0,
                0.20f * weight);
    Wave sole = WaveNoise(ground.length, seed);
    WaveBandPass(&sole, ground.hertz * (0.85f + 0.3f * random(2)), ground.width);
    WaveFade(&sole, 0.004f, ground.length * 0.9f);
    WaveNormalize(&sole, 1);
    WaveAdd(&touch, sole, 0, ground.noise * weight * (ground.grains ? 0.5f : 1));
    for (u32 i = 0; i < ground.grains; ++i) {
        Wave grain = WaveNoise(0.012f + 0.01f * random(i + 3), seed * 31 + i);
        WaveBandPass(&grain, ground.hertz * (0.7f + 0.9f * random(i + 40)), 0.7f);
        WaveFade(&grain, 0.002f, 0.01f);
        WaveNormalize(&grain, 1);
        WaveAdd(&touch, grain, ground.length * random(i + 80),
                ground.noise * weight * 0.6f * random(i + 120));
    }
    return touch;
}

static Wave Step(const Ground & ground, u32 seed) {
    Wave step = Touch(ground, 1, seed);
    WaveAdd(&step, Touch(ground, 0.55f, seed + 500), 0.075f + 0.004f * static_cast<f32>(seed % FORMS));
    WaveLowPass(&step, 5200);
    WaveNormalize(&step, 0.42f);
    WaveFade(&step, 0.001f, 0.05f);
    return step;
}

// Links of a chain, buckles, cloth: many small touches.
static Wave Gear(f32 hertz, f32 width, bool rings, u32 seed) {
    Wave gear(WaveSamples(0.2f));
    const Wave chance = WaveNoise(0.01f, seed);
    for (u32 i = 0; i < (rings ? 7u : 3u); ++i) {
        const f32 share = 0.5f + 0.5f * chance[i], pitch = hertz * (0.8f + 0.5f * share);
        Wave touch =
            rings ? WaveStruck({pitch, pitch * 1.51f, pitch * 2.27f}, 0.07f) : WaveNoise(0.09f, seed + i);
        if (!rings) {
            WaveBandPass(&touch, pitch, width);
            WaveFade(&touch, 0.02f, 0.05f);
            WaveNormalize(&touch, 1);
        }
        WaveAdd(&gear, touch, 0.11f * (0.5f + 0.5f * chance[i + 20]), 0.3f + 0.4f * share);
    }
    WaveNormalize(&gear, rings ? 0.10f : 0.13f);
    return gear;
}

void WriteSteps() {
    static constexpr struct {
        u32 files[2];  // of each foot
        f32 hertz, width;
        bool rings;
    } GEAR[] = {{{230139, 230128}, 2300, 1, true},
                {{230040, 230029}, 700, 0.9f, false},
                {{230106, 230095}, 2600, 1.4f, false},
                {{230073, 230062}, 3600, 1, true}};
    for (u32 ground = 0; ground < AV_STEP_TILE_TYPES; ++ground) {
        std::string files;
        for (u32 form = 0; form < FORMS; ++form) {
            const u32 id = SOUND_STEPS + ground * FORMS + form;
            SoundWrite(id, Step(GROUNDS[ground], id));
            files += "file step" + std::to_string(form) + " " + std::to_string(id) + "\n";
        }
        SoundWriteScript(AV_FILE_STEP_SOUNDS + 1 + ground, files + ContentReadSource("step.script"));
    }
    u32 seed = 700;
    for (const auto & gear : GEAR)
        for (const u32 file : gear.files) SoundWrite(file, Gear(gear.hertz, gear.width, gear.rings, ++seed));
}
