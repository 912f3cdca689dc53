// Hit sounds: one for the weapon, one for the material. Each has three variants; a script chooses one, and plays it
// lower for heavy hits.
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/sound/wave.h"
#include "sandbox/content/sounds/sounds.h"
#include <algorithm>

// Builds hit sounds out of short synthesised parts and writes them along with the scripts that
// choose among their variants. Each kind has a function that returns its parts; MakeHitSound finds
// it in a table, mixes the parts and sets the final level. WriteHitSounds stores the results under
// ids that FormatScriptFileList computes again for the scripts, so both formulas have to stay the
// same. WriteHitScripts combines a material's sound with a weapon's, while the ids listed in
// WriteHitSounds get scripts of their own.
static Wave MakeNoiseBurst(f32 centreHertz, f32 relativeWidth, f32 seconds, u32 seed) {
    Wave burst = WaveNoise(seconds, seed);
    WaveBandPass(&burst, centreHertz, relativeWidth);
    WaveDecay(&burst, seconds);
    WaveFadeInOut(&burst, 0.002f, seconds / 3);
    // Comes last because filter, decay and fade all change the level. Each burst then starts from
    // 1, and the volume in its SoundPart sets its share of the mix.
    WaveNormalize(&burst, 1);
    return burst;
}
// Falls by an octave to the given pitch: MakeThud(62, 0.14f) starts at 124 and ends at 62.
static Wave MakeThud(f32 hertz, f32 seconds) { return WaveSweep(hertz * 2, hertz, seconds); }

// Noise that sweeps in pitch, for something that passes by.
static Wave MakeNoiseSweep(f32 fromHertz, f32 toHertz, f32 seconds, u32 seed) {
    constexpr u32 SEGMENTS = 12;
    Wave sweep(WaveSamples(seconds));
    for (u32 i = 0; i < SEGMENTS; ++i) {
        // Taken at the middle of a segment's step, so it runs from 0.04 to 0.96 and the level
        // below never reaches 0. Segments last 2.5 steps and so overlap.
        const f32 progress = (static_cast<f32>(i) + 0.5f) / SEGMENTS,
                  segmentSeconds = seconds * 2.5f / SEGMENTS;
        Wave segment = WaveNoise(segmentSeconds, seed + i);
        // Each segment has a fixed band, and the sweep comes from moving it step by step: from 300
        // to 900 Hz, the first segment sits at 325 and the last at 875.
        WaveBandPass(&segment, fromHertz + (toHertz - fromHertz) * progress, 0.5f);
        WaveNormalize(&segment, 4 * progress * (1 - progress));
        // Fading in over one half and out over the other lets overlapping segments blend, so the
        // steps between bands are not heard as cuts.
        WaveFadeInOut(&segment, segmentSeconds / 2, segmentSeconds / 2);
        // The last two segments would run past the end, so they start as late as still fits: for
        // 0.12 s, a segment lasts 0.025 s and starts at 0.095 s at the latest.
        WaveAdd(&sweep, segment, std::min(seconds * progress, seconds - segmentSeconds));
    }
    return sweep;
}

struct SoundPart {
    Wave wave;
    // Relative to the other parts of the same sound only, because MakeHitSound normalizes the
    // finished mix.
    f32 volume;
    // The default lets parts that start at once be written with two values.
    f32 startSeconds = 0;
};
using SoundParts = std::vector<SoundPart>;

static SoundParts MakeFleshSound(f32 pitch, u32 seed) {
    return {{MakeThud(62 * pitch, 0.14f), 1}, {MakeNoiseBurst(480 * pitch, 1.5f, 0.10f, seed), 0.55f}};
}
static SoundParts MakeLeatherSound(f32 pitch, u32 seed) {
    return {{MakeThud(78 * pitch, 0.12f), 0.9f}, {MakeNoiseBurst(950 * pitch, 1.2f, 0.07f, seed), 0.6f}};
}
static SoundParts MakeMetalSound(f32 pitch, u32 seed) {
    return {{WaveImpact({710 * pitch, 1660 * pitch, 2480 * pitch, 3910 * pitch}, 0.45f), 0.45f},
            {MakeThud(90 * pitch, 0.10f), 0.6f},
            {MakeNoiseBurst(3200, 0.9f, 0.04f, seed), 0.4f}};
}
static SoundParts MakeWoodSound(f32 pitch, u32 seed) {
    return {{WaveImpact({240 * pitch, 610 * pitch}, 0.12f), 0.9f},
            {MakeNoiseBurst(1200, 1, 0.04f, seed), 0.5f}};
}
static SoundParts MakeStoneSound(f32 pitch, u32 seed) {
    return {{WaveImpact({1150 * pitch, 2730 * pitch}, 0.06f), 0.4f},
            {MakeNoiseBurst(1700 * pitch, 1.2f, 0.10f, seed), 0.8f},
            {MakeThud(85, 0.1f), 0.6f}};
}
static SoundParts MakeBladeSound(f32 pitch, u32 seed) {
    return {{WaveImpact({2350 * pitch, 3810 * pitch, 5230 * pitch}, 0.30f), 0.25f},
            {MakeNoiseBurst(4200, 0.8f, 0.08f, seed), 0.5f}};
}
static SoundParts MakeSwingSound(f32 pitch, u32 seed) {
    return {{MakeNoiseSweep(500 * pitch, 1500 * pitch, 0.26f, seed), 1}};
}
static SoundParts MakeArrowSound(f32 pitch, u32 seed) {
    // The sweep lasts 0.12 s and the other two parts start at 0.09 s, so the impact comes in while
    // the flight is dying away.
    return {{MakeNoiseSweep(2400, 1300, 0.12f, seed), 0.35f},
            {MakeThud(120 * pitch, 0.08f), 0.9f, 0.09f},
            {WaveImpact({330 * pitch, 470 * pitch}, 0.18f), 0.3f, 0.09f}};
}
static SoundParts MakeFireSound(f32 pitch, u32 seed) {
    return {{MakeNoiseSweep(300, 900 * pitch, 0.5f, seed), 0.9f},
            {MakeNoiseBurst(220, 1.6f, 0.6f, seed + 9), 0.8f, 0.06f}};
}
static SoundParts MakeColdSound(f32 pitch, u32 seed) {
    SoundParts parts;
    // Multiplying by 3 modulo 7 reorders the steps to 0, 3, 6, 2, 5, 1, 4: the pitches begin 2100,
    // 3210, 4320, 2840, and none comes twice.
    for (u32 i = 0; i < 7; ++i)
        parts.push_back({WaveImpact({(2100 + 370 * static_cast<f32>((i * 3) % 7)) * pitch}, 0.22f), 0.22f,
                         0.035f * static_cast<f32>(i)});
    parts.push_back({MakeNoiseBurst(3600, 1, 0.25f, seed), 0.3f});
    return parts;
}
// Leaves the pitch unnamed because it does not use it, but needs the parameter to fit the table in
// MakeHitSound. Its variants differ only by seed.
static SoundParts MakeLightningSound(f32, u32 seed) {
    SoundParts parts;
    for (u32 i = 0; i < 6; ++i)
        parts.push_back({MakeNoiseBurst(1500 + 500 * static_cast<f32>(i % 3), 1.4f, 0.06f, seed + i),
                         0.8f - 0.1f * static_cast<f32>(i), 0.045f * static_cast<f32>(i)});
    parts.push_back({MakeNoiseBurst(120, 1.5f, 0.5f, seed + 20), 0.9f, 0.02f});
    return parts;
}
static SoundParts MakeEarthSound(f32 pitch, u32 seed) {
    return {{MakeThud(44 * pitch, 0.4f), 1}, {MakeNoiseBurst(300 * pitch, 1.6f, 0.4f, seed), 0.7f}};
}
static SoundParts MakeLightSound(f32 pitch, u32 seed) {
    return {{WaveBell(660 * pitch, 0.9f), 0.4f},
            {WaveBell(990 * pitch, 0.8f), 0.3f, 0.05f},
            {MakeNoiseSweep(1200, 3000, 0.4f, seed), 0.2f}};
}
static SoundParts MakeDarkSound(f32 pitch, u32 seed) {
    return {{WaveSweep(210 * pitch, 70, 0.6f), 0.8f}, {MakeNoiseSweep(900, 250, 0.5f, seed), 0.5f}};
}
static SoundParts MakeCrowdSound(f32, u32 seed) {
    SoundParts parts;
    for (u32 i = 0; i < 9; ++i) {
        // Nine different pitches from 100 to 236 Hz, in mixed order: 100, 185, 117, 202 and so on.
        // Each voice glides or holds from its own base, with 1.3 times that as the second value.
        const f32 pitchHertz = 100 + 17 * static_cast<f32>((i * 5) % 9);
        parts.push_back({WaveVoice(pitchHertz, pitchHertz * 1.3f, 0.7f,
                                   {620, 1150 + 40 * static_cast<f32>(i), 2500}, 0.12f, seed + i),
                         0.25f, 0.03f * static_cast<f32>(i)});
    }
    return parts;
}

static Wave MakeHitSound(HitSound hitSound, f32 variant, u32 seed) {
    // Indexed by HitSound, so the rows have to follow the order of that enum. A new kind without a
    // row would leave makeParts null, and the call below would crash.
    static constexpr struct {
        SoundParts (*makeParts)(f32 pitch, u32 seed);
        f32 volume;  // lower for long sounds, because they seem louder
    } HIT_SOUNDS[HIT_SOUND_COUNT] = {
        {MakeFleshSound, 0.48f}, {MakeLeatherSound, 0.48f},   {MakeMetalSound, 0.48f},
        {MakeWoodSound, 0.48f},  {MakeStoneSound, 0.48f},     {MakeBladeSound, 0.48f},
        {MakeSwingSound, 0.22f}, {MakeArrowSound, 0.48f},     {MakeFireSound, 0.2f},
        {MakeColdSound, 0.2f},   {MakeLightningSound, 0.48f}, {MakeEarthSound, 0.48f},
        {MakeLightSound, 0.2f},  {MakeDarkSound, 0.2f},       {MakeCrowdSound, 0.22f},
    };
    Wave sound;
    // Variants 0, 1 and 2 get the pitches 0.94, 1 and 1.06, so a thud of 62 Hz becomes about 58,
    // 62 or 66.
    for (const SoundPart & part : HIT_SOUNDS[hitSound].makeParts(0.94f + 0.06f * variant, seed))
        WaveAdd(&sound, part.wave, part.startSeconds, part.volume);
    // Has to run on the whole mix and before the level is set, since filtering takes some of the
    // level away.
    if (hitSound == HIT_CROWD) WaveLowPass(&sound, 1800);
    WaveNormalize(&sound, HIT_SOUNDS[hitSound].volume);
    // Brief fades at both ends, after the level is set, so that the sound neither starts nor stops
    // with a click.
    WaveFadeInOut(&sound, 0.001f, 0.04f);
    return sound;
}

// For hit sound 2 and variant 1, the name "struck" gives the line "file struck1 3901521".
static std::string FormatScriptFileList(const char * name, HitSound hitSound) {
    std::string files;
    for (u32 variant = 0; variant < HIT_VARIANTS; ++variant)
        files += "file " + (name + std::to_string(variant)) + " " +
                 std::to_string(SOUND_HITS + hitSound * HIT_ID_STRIDE + variant) + "\n";
    return files;
}

static void WriteHitScripts() {
    // Follows the order of the second index of AV_HIT_SOUNDS, as WEAPON_SOUNDS follows the first;
    // a changed order would pair ids with the wrong sounds.
    static constexpr HitSound MATERIAL_SOUNDS[AV_HIT_MATERIALS] = {
        HIT_STONE, HIT_LEATHER, HIT_WOOD,  HIT_FLESH, HIT_EARTH,
        HIT_METAL, HIT_METAL,   HIT_FLESH, HIT_WOOD,  HIT_LEATHER};
    static constexpr HitSound WEAPON_SOUNDS[AV_HIT_WEAPONS] = {HIT_ARROW, HIT_BLADE, HIT_WOOD, HIT_BLADE,
                                                               HIT_BLADE, HIT_BLADE, HIT_METAL};
    std::vector<u32> written;
    for (u32 weapon = 0; weapon < AV_HIT_WEAPONS; ++weapon)
        for (u32 material = 0; material < AV_HIT_MATERIALS; ++material) {
            const u32 fileId = AV_HIT_SOUNDS[weapon][material];
            // An id can stand in several places of the table. Its first place, going through the
            // materials of one weapon after another, decides what the script plays.
            if (std::find(written.begin(), written.end(), fileId) != written.end()) continue;
            written.push_back(fileId);
            SoundWriteScript(fileId, FormatScriptFileList("struck", MATERIAL_SOUNDS[material]) +
                                         FormatScriptFileList("strikes", WEAPON_SOUNDS[weapon]) +
                                         ContentReadSource("hit.script"));
        }
}

void WriteHitSounds() {
    for (u32 hitSound = 0; hitSound < HIT_SOUND_COUNT; ++hitSound)
        for (u32 variant = 0; variant < HIT_VARIANTS; ++variant) {
            // The stride leaves room for ten variants; with more, the ids would run into those of
            // the next hit sound.
            const u32 id = SOUND_HITS + hitSound * HIT_ID_STRIDE + variant;
            // Spaces the seeds of different files 40 apart. The functions above add 20 at most, so
            // no two files share a seed.
            SoundWrite(id, MakeHitSound(static_cast<HitSound>(hitSound), static_cast<f32>(variant), id * 40));
        }
    WriteHitScripts();
    static constexpr struct {
        u32 file;
        HitSound hitSound;
    } SINGLE_SOUNDS[] = {{111858, HIT_LIGHT},
                         {SOUND_COLD, HIT_COLD},
                         {SOUND_EARTH, HIT_EARTH},
                         {SOUND_FIRE, HIT_FIRE},
                         {SOUND_LIGHT, HIT_LIGHT},
                         {SOUND_DARK, HIT_DARK},
                         {SOUND_LIGHTNING, HIT_LIGHTNING},
                         {AV_FILE_FIST_SOUND, HIT_FLESH},
                         {AV_FILE_IMPACT_SOUND, HIT_ARROW},
                         {78952, HIT_CROWD},
                         {78953, HIT_CROWD},
                         {175227, HIT_CROWD},
                         {205545, HIT_CROWD},
                         {35027, HIT_CROWD}};
    for (const auto & [file, hitSound] : SINGLE_SOUNDS)
        SoundWriteScript(file, FormatScriptFileList("one", hitSound) + ContentReadSource("one.script"));
    SoundWriteScript(301114, FormatScriptFileList("swing", HIT_SWING) + ContentReadSource("incoming.script"));
    // Two lists with different names, so that the script text after them can tell the blade's
    // variants from the swing's.
    SoundWriteScript(276806, FormatScriptFileList("blade", HIT_BLADE) +
                                 FormatScriptFileList("swing", HIT_SWING) +
                                 ContentReadSource("impact.script"));
    SoundWriteScript(SOUND_FIREWORKS, FormatScriptFileList("swing", HIT_SWING) +
                                          FormatScriptFileList("thunder", HIT_EARTH) +
                                          FormatScriptFileList("crackle", HIT_LIGHTNING) +
                                          ContentReadSource("fireworks.script"));
}
