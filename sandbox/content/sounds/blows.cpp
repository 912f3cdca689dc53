// Blows: what strikes, and what is struck. Each has three forms; a script picks one and makes it heavier when it is told.
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/sound/wave.h"
#include "sandbox/content/sounds/sounds.h"
#include <algorithm>

// Synthesises the sounds of blows from filtered noise, gliding tones and struck tones, and writes
// them together with the scripts that play them. WriteBlows has MakeBlow mix each kind in each of
// its forms and stores the result under an id made of SOUND_BLOWS, kind and form. FilesOf builds
// the same ids again for the scripts, so the two formulas have to change together. WriteHits then
// covers the pairs of weapon and material, and the rest of WriteBlows the remaining ids.
static Wave Burst(f32 hertz, f32 width, f32 seconds, u32 seed) {
    Wave burst = WaveNoise(seconds, seed);
    WaveBandPass(&burst, hertz, width);
    WaveDecay(&burst, seconds);
    WaveFade(&burst, 0.002f, seconds / 3);
    WaveNormalize(&burst, 1);
    return burst;
}
static Wave Thud(f32 hertz, f32 seconds) { return WaveGlide(hertz * 2, hertz, seconds); }

// Noise that comes nearer and goes by.
static Wave Rush(f32 from, f32 to, f32 seconds, u32 seed) {
    constexpr u32 PIECES = 12;
    Wave rush(WaveSamples(seconds));
    for (u32 i = 0; i < PIECES; ++i) {
        // A step is a twelfth of the time but a piece lasts 2.5 steps, so neighbours overlap and
        // leave no gaps. share is the middle of a step: 0.04 for the first, 0.96 for the last.
        const f32 share = (static_cast<f32>(i) + 0.5f) / PIECES, length = seconds * 2.5f / PIECES;
        Wave piece = WaveNoise(length, seed + i);
        WaveBandPass(&piece, from + (to - from) * share, 0.5f);
        // A parabola that peaks at 1 halfway: about 0.16 for the first piece, 0.99 for the sixth.
        // This swell is what makes the noise approach and recede.
        WaveNormalize(&piece, 4 * share * (1 - share));
        WaveFade(&piece, length / 2, length / 2);
        // Keeps a piece from running past the end: the last two would start at 0.875 and 0.958 of
        // the time, and both are held at 0.792.
        WaveAdd(&rush, piece, std::min(seconds * share, seconds - length));
    }
    return rush;
}

static Wave MakeBlow(BlowKind kind, f32 way, u32 seed) {
    // Shifts the pitch by form: 0.94, 1 and 1.06 for forms 0, 1 and 2. Frequencies below without
    // tune stay the same in all forms.
    const f32 tune = 0.94f + 0.06f * way;
    Wave blow;
    // Takes loudness before start time, the other way round from WaveAdd, so that the start can be
    // left out. blow begins empty and relies on WaveAdd to make room for each part.
    const auto add = [&](const Wave & wave, f32 loudness, f32 at = 0) { WaveAdd(&blow, wave, at, loudness); };
    switch (kind) {
    case BLOW_FLESH: add(Thud(62 * tune, 0.14f), 1), add(Burst(480 * tune, 1.5f, 0.10f, seed), 0.55f); break;
    case BLOW_LEATHER:
        add(Thud(78 * tune, 0.12f), 0.9f), add(Burst(950 * tune, 1.2f, 0.07f, seed), 0.6f);
        break;
    case BLOW_METAL:
        add(WaveStruck({710 * tune, 1660 * tune, 2480 * tune, 3910 * tune}, 0.45f), 0.45f);
        add(Thud(90 * tune, 0.10f), 0.6f), add(Burst(3200, 0.9f, 0.04f, seed), 0.4f);
        break;
    case BLOW_WOOD:
        add(WaveStruck({240 * tune, 610 * tune}, 0.12f), 0.9f), add(Burst(1200, 1, 0.04f, seed), 0.5f);
        break;
    case BLOW_STONE:
        add(WaveStruck({1150 * tune, 2730 * tune}, 0.06f), 0.4f),
            add(Burst(1700 * tune, 1.2f, 0.10f, seed), 0.8f), add(Thud(85, 0.1f), 0.6f);
        break;
    case BLOW_BLADE:
        add(WaveStruck({2350 * tune, 3810 * tune, 5230 * tune}, 0.30f), 0.25f),
            add(Burst(4200, 0.8f, 0.08f, seed), 0.5f);
        break;
    case BLOW_SWING: add(Rush(500 * tune, 1500 * tune, 0.26f, seed), 1); break;
    case BLOW_ARROW:
        add(Rush(2400, 1300, 0.12f, seed), 0.35f), add(Thud(120 * tune, 0.08f), 0.9f, 0.09f),
            add(WaveStruck({330 * tune, 470 * tune}, 0.18f), 0.3f, 0.09f);
        break;
    case BLOW_FIRE:
        add(Rush(300, 900 * tune, 0.5f, seed), 0.9f), add(Burst(220, 1.6f, 0.6f, seed + 9), 0.8f, 0.06f);
        break;
    case BLOW_COLD:
        // (i * 3) % 7 runs through 0, 3, 6, 2, 5, 1, 4, so seven different pitches sound in
        // scattered order instead of as a rising scale.
        for (u32 i = 0; i < 7; ++i)
            add(WaveStruck({(2100 + 370 * static_cast<f32>((i * 3) % 7)) * tune}, 0.22f), 0.22f,
                0.035f * static_cast<f32>(i));
        add(Burst(3600, 1, 0.25f, seed), 0.3f);
        break;
    case BLOW_LIGHTNING:
        // Six bursts 45 ms apart that weaken from 0.8 to 0.3. tune is not used in this case, so
        // its forms differ only by the seed of their noise.
        for (u32 i = 0; i < 6; ++i)
            add(Burst(1500 + 500 * static_cast<f32>(i % 3), 1.4f, 0.06f, seed + i),
                0.8f - 0.1f * static_cast<f32>(i), 0.045f * static_cast<f32>(i));
        add(Burst(120, 1.5f, 0.5f, seed + 20), 0.9f, 0.02f);
        break;
    case BLOW_EARTH: add(Thud(44 * tune, 0.4f), 1), add(Burst(300 * tune, 1.6f, 0.4f, seed), 0.7f); break;
    case BLOW_LIGHT:
        add(WaveBell(660 * tune, 0.9f), 0.4f), add(WaveBell(990 * tune, 0.8f), 0.3f, 0.05f),
            add(Rush(1200, 3000, 0.4f, seed), 0.2f);
        break;
    case BLOW_DARK: add(WaveGlide(210 * tune, 70, 0.6f), 0.8f), add(Rush(900, 250, 0.5f, seed), 0.5f); break;
    case BLOW_CROWD:
        for (u32 i = 0; i < 9; ++i) {
            // (i * 5) % 9 gives each value from 0 to 8 once, so the nine voices get nine different
            // pitches from 100 to 236, out of order.
            const f32 low = 100 + 17 * static_cast<f32>((i * 5) % 9);
            add(WaveVoice(low, low * 1.3f, 0.7f, {620, 1150 + 40 * static_cast<f32>(i), 2500}, 0.12f,
                          seed + i),
                0.25f, 0.03f * static_cast<f32>(i));
        }
        WaveLowPass(&blow, 1800);
        break;
    case BLOWS: break;
    }
    static constexpr BlowKind LONG[] = {BLOW_FIRE, BLOW_COLD, BLOW_LIGHT, BLOW_DARK};  // and so the louder
    const bool isLong = std::find(std::begin(LONG), std::end(LONG), kind) != std::end(LONG);
    // Sets the level of the whole mix, so the loudness of the parts above counts only in relation
    // to each other.
    WaveNormalize(&blow, isLong ? 0.2f : kind == BLOW_SWING || kind == BLOW_CROWD ? 0.22f : 0.48f);
    WaveFade(&blow, 0.001f, 0.04f);
    return blow;
}

// Makes one line per form, with the name and the form's number joined: "struck" with kind value 2
// and form 1 gives "file struck1 " followed by SOUND_BLOWS + 21.
static std::string FilesOf(const char * name, BlowKind kind) {
    std::string files;
    for (u32 form = 0; form < BLOW_FORMS; ++form)
        files += "file " + (name + std::to_string(form)) + " " +
                 std::to_string(SOUND_BLOWS + kind * 10 + form) + "\n";
    return files;
}

static void WriteHits() {
    static constexpr BlowKind STRUCK[AV_HIT_MATERIALS] = {BLOW_STONE, BLOW_LEATHER, BLOW_WOOD,  BLOW_FLESH,
                                                          BLOW_EARTH, BLOW_METAL,   BLOW_METAL, BLOW_FLESH,
                                                          BLOW_WOOD,  BLOW_LEATHER};
    static constexpr BlowKind STRIKES[AV_HIT_WEAPONS] = {BLOW_ARROW, BLOW_BLADE, BLOW_WOOD, BLOW_BLADE,
                                                         BLOW_BLADE, BLOW_BLADE, BLOW_METAL};
    // Pairs may share a file id. The first pair met, by weapon and then by material, decides the
    // script, and later ones are skipped.
    std::vector<u32> written;
    for (u32 weapon = 0; weapon < AV_HIT_WEAPONS; ++weapon)
        for (u32 material = 0; material < AV_HIT_MATERIALS; ++material) {
            const u32 file = AV_HIT_SOUNDS[weapon][material];
            if (std::find(written.begin(), written.end(), file) != written.end()) continue;
            written.push_back(file);
            SoundWriteScript(file, FilesOf("struck", STRUCK[material]) + FilesOf("strikes", STRIKES[weapon]) +
                                       ContentReadSource("hit.script"));
        }
}

void WriteBlows() {
    for (u32 kind = 0; kind < BLOWS; ++kind)
        for (u32 form = 0; form < BLOW_FORMS; ++form) {
            // Each kind has ten ids, so BLOW_FORMS must not exceed 10, or form 10 of one kind
            // would take the id of form 0 of the next.
            const u32 id = SOUND_BLOWS + kind * 10 + form;
            SoundWrite(id, MakeBlow(static_cast<BlowKind>(kind), static_cast<f32>(form), id * 40));
        }
    WriteHits();
    static constexpr struct {
        u32 file;
        BlowKind kind;
    } SINGLE[] = {{111858, BLOW_LIGHT},
                  {SOUND_COLD, BLOW_COLD},
                  {SOUND_EARTH, BLOW_EARTH},
                  {SOUND_FIRE, BLOW_FIRE},
                  {SOUND_LIGHT, BLOW_LIGHT},
                  {SOUND_DARK, BLOW_DARK},
                  {SOUND_LIGHTNING, BLOW_LIGHTNING},
                  {AV_FILE_FIST_SOUND, BLOW_FLESH},
                  {AV_FILE_IMPACT_SOUND, BLOW_ARROW},
                  {78952, BLOW_CROWD},
                  {78953, BLOW_CROWD},
                  {175227, BLOW_CROWD},
                  {205545, BLOW_CROWD},
                  {35027, BLOW_CROWD}};
    for (const auto & [file, kind] : SINGLE)
        SoundWriteScript(file, FilesOf("one", kind) + ContentReadSource("one.script"));
    SoundWriteScript(301114, FilesOf("swing", BLOW_SWING) + ContentReadSource("incoming.script"));
    SoundWriteScript(276806, FilesOf("blade", BLOW_BLADE) + FilesOf("swing", BLOW_SWING) +
                                 ContentReadSource("impact.script"));
    SoundWriteScript(SOUND_FIREWORKS, FilesOf("swing", BLOW_SWING) + FilesOf("thunder", BLOW_EARTH) +
                                          FilesOf("crackle", BLOW_LIGHTNING) +
                                          ContentReadSource("fireworks.script"));
}
