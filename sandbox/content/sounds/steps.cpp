// Footsteps: heel and toe on each type of ground, and the sounds of clothes and armour.
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/sound/wave.h"
#include "sandbox/content/sounds/sounds.h"
#include <algorithm>

constexpr u32 VARIANTS = 4;

struct Ground {
    f32 thudVolume;      // volume of the body's weight
    f32 resonanceHertz;  // resonance of hollow or stiff ground, hertz; 0: none
    f32 noiseVolume;     // volume of the sole's friction
    f32 noiseHertz;      // centre frequency of the friction noise
    f32 noiseWidth;      // relative bandwidth of the friction noise
    u32 grainCount;      // separate grains, such as gravel
    f32 noiseSeconds;
};
constexpr Ground STONE = {0.45f, 340, 0.34f, 1700, 1.0f, 0, 0.07f};
// By type of ground. Ids begin at 1, and grass is the default.
static constexpr Ground GROUNDS[AV_STEP_TILE_TYPES] = {
    {0.50f, 0, 0.30f, 2300, 1.4f, 9, 0.15f},  // grass
    STONE,
    {0.55f, 175, 0.16f, 900, 1.0f, 0, 0.10f},   // wood
    {0.65f, 0, 0.26f, 800, 1.5f, 4, 0.10f},     // earth
    {0.40f, 0, 0.55f, 2700, 1.1f, 16, 0.13f},   // gravel
    {0.45f, 0, 0.34f, 1500, 1.8f, 0, 0.16f},    // sand
    STONE,                                      // bridges and stairs
    {0.20f, 0, 0.55f, 1300, 1.3f, 22, 0.22f},   // shallow water
    {0.25f, 0, 0.50f, 620, 1.5f, 26, 0.32f},    // deep water
    {0.35f, 620, 0.22f, 2600, 0.7f, 0, 0.09f},  // metal
    {0.40f, 0, 0.42f, 1900, 1.5f, 14, 0.17f},   // snow
    {0.50f, 0, 0.30f, 1200, 1.8f, 3, 0.14f},    // ash
};

static Wave MakeContact(const Ground & ground, f32 weight, u32 seed) {
    const Wave randomness = WaveNoise(0.01f, seed + 90);
    const auto random = [&](u32 k) { return 0.5f + 0.5f * randomness[k]; };
    Wave contact = WaveSweep(95 + 20 * random(0), 48, 0.10f);
    WaveNormalize(&contact, ground.thudVolume * weight);
    if (ground.resonanceHertz > 0)
        WaveAdd(
            &contact,
            WaveImpact({ground.resonanceHertz * (0.92f + 0.16f * random(1)), ground.resonanceHertz * 2.3f},
                       0.09f),
            0, 0.20f * weight);
    Wave sole = WaveNoise(ground.noiseSeconds, seed);
    WaveBandPass(&sole, ground.noiseHertz * (0.85f + 0.3f * random(2)), ground.noiseWidth);
    WaveFadeInOut(&sole, 0.004f, ground.noiseSeconds * 0.9f);
    WaveNormalize(&sole, 1);
    WaveAdd(&contact, sole, 0, ground.noiseVolume * weight * (ground.grainCount ? 0.5f : 1));
    for (u32 i = 0; i < ground.grainCount; ++i) {
        Wave grain = WaveNoise(0.012f + 0.01f * random(i + 3), seed * 31 + i);
        WaveBandPass(&grain, ground.noiseHertz * (0.7f + 0.9f * random(i + 40)), 0.7f);
        WaveFadeInOut(&grain, 0.002f, 0.01f);
        WaveNormalize(&grain, 1);
        WaveAdd(&contact, grain, ground.noiseSeconds * random(i + 80),
                ground.noiseVolume * weight * 0.6f * random(i + 120));
    }
    return contact;
}

static Wave MakeFootstep(const Ground & ground, u32 seed) {
    Wave step = MakeContact(ground, 1, seed);  // the heel
    // the toes
    WaveAdd(&step, MakeContact(ground, 0.55f, seed + 500),
            0.075f + 0.004f * static_cast<f32>(seed % VARIANTS));
    WaveLowPass(&step, 5200);
    WaveNormalize(&step, 0.42f);
    WaveFadeInOut(&step, 0.001f, 0.05f);
    return step;
}

// Chain links, buckles or cloth: many small sounds.
static Wave MakeGearSound(f32 baseHertz, f32 relativeWidth, bool isMetal, u32 seed) {
    Wave gear(WaveSamples(0.2f));
    const Wave randomness = WaveNoise(0.01f, seed);
    for (u32 i = 0; i < (isMetal ? 7u : 3u); ++i) {
        const f32 random = 0.5f + 0.5f * randomness[i], pitchHertz = baseHertz * (0.8f + 0.5f * random);
        Wave contact = isMetal ? WaveImpact({pitchHertz, pitchHertz * 1.51f, pitchHertz * 2.27f}, 0.07f)
                               : WaveNoise(0.09f, seed + i);
        if (!isMetal) {
            WaveBandPass(&contact, pitchHertz, relativeWidth);
            WaveFadeInOut(&contact, 0.02f, 0.05f);
            WaveNormalize(&contact, 1);
        }
        WaveAdd(&gear, contact, 0.11f * (0.5f + 0.5f * randomness[i + 20]), 0.3f + 0.4f * random);
    }
    WaveNormalize(&gear, isMetal ? 0.10f : 0.13f);
    return gear;
}

void WriteFootstepSounds() {
    static constexpr struct {
        u32 files[2];  // for the left and the right foot
        f32 hertz, relativeWidth;
        bool isMetal;
    } GEAR[] = {{{230139, 230128}, 2300, 1, true},
                {{230040, 230029}, 700, 0.9f, false},
                {{230106, 230095}, 2600, 1.4f, false},
                {{230073, 230062}, 3600, 1, true}};
    for (u32 ground = 0; ground < AV_STEP_TILE_TYPES; ++ground) {
        std::string files;
        for (u32 variant = 0; variant < VARIANTS; ++variant) {
            const u32 id = SOUND_STEPS + ground * VARIANTS + variant;
            SoundWrite(id, MakeFootstep(GROUNDS[ground], id));
            files += "file step" + std::to_string(variant) + " " + std::to_string(id) + "\n";
        }
        SoundWriteScript(AV_FILE_STEP_SOUNDS + 1 + ground, files + ContentReadSource("step.script"));
    }
    u32 seed = 700;
    for (const auto & gear : GEAR)
        for (const u32 fileId : gear.files)
            SoundWrite(fileId, MakeGearSound(gear.hertz, gear.relativeWidth, gear.isMetal, ++seed));
}
