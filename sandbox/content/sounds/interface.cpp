// Interface sounds. Short, warm and quiet, since players hear them very often.
#include "qv/const/constuisound.h"
#include "sandbox/builder/sound/wave.h"
#include "sandbox/content/sounds/sounds.h"

// Plays bells one after the other. All chimes use notes of one scale, so that simultaneous ones are in harmony.
static Wave MakeChime(std::initializer_list<f32> noteHertz, f32 intervalSeconds, f32 seconds) {
    Wave chime;
    f32 startSeconds = 0;
    for (const f32 frequency : noteHertz) {
        WaveAdd(&chime, WaveBell(frequency, seconds), startSeconds);
        startSeconds += intervalSeconds;
    }
    WaveLowPass(&chime, 5000);
    return chime;
}
static Wave MakePlucks(std::initializer_list<f32> noteHertz, f32 intervalSeconds) {
    Wave plucks;
    f32 startSeconds = 0;
    for (const f32 frequency : noteHertz) {
        WaveAdd(&plucks, WavePluck(frequency, 0.9f, 0.2f, static_cast<u32>(frequency)), startSeconds);
        startSeconds += intervalSeconds;
    }
    return plucks;
}
static Wave MakeTick(f32 hertz) {  // a fingertip on wood
    Wave tick = WaveImpact({hertz, hertz * 2.7f}, 0.05f), touch = WaveNoise(0.015f, 3);
    WaveBandPass(&touch, hertz * 3, 0.8f);
    WaveDecay(&touch, 0.015f);
    WaveAdd(&tick, touch, 0, 0.35f);
    return tick;
}
static Wave MakeRustle(f32 hertz, f32 seconds, u32 strokes) {  // cloth or paper
    Wave rustle;
    for (u32 i = 0; i < strokes; ++i) {
        Wave stroke = WaveNoise(seconds, i + 77);
        WaveBandPass(&stroke, hertz * (1 + 0.15f * static_cast<f32>(i)), 1);
        WaveFadeInOut(&stroke, seconds * 0.3f, seconds * 0.6f);
        WaveNormalize(&stroke, 1);
        WaveAdd(&rustle, stroke, seconds * 0.6f * static_cast<f32>(i));
    }
    return rustle;
}
static Wave MakeClink(f32 hertz, u32 pieces) {  // coins, buckles or glass
    Wave clink;
    for (u32 i = 0; i < pieces; ++i) {
        const f32 toneHertz = hertz * (1 + 0.17f * static_cast<f32>((i * 2) % 3));
        WaveAdd(&clink, WaveImpact({toneHertz, toneHertz * 1.48f, toneHertz * 2.31f}, 0.16f),
                0.055f * static_cast<f32>(i), 1 - 0.12f * static_cast<f32>(i));
    }
    return clink;
}
static Wave MakeKnock(f32 hertz) {  // a heavy object is put down
    Wave knock = WaveSweep(hertz * 1.8f, hertz, 0.12f);
    WaveAdd(&knock, MakeRustle(900, 0.07f, 1), 0.01f, 0.4f);
    return knock;
}

static void WriteSoundAndLinks(f32 loudness, std::initializer_list<u32> fileIds, Wave wave) {
    WaveNormalize(&wave, loudness);
    WaveFadeInOut(&wave, 0.001f, 0.03f);
    SoundWrite(*fileIds.begin(), wave);
    for (const u32 fileId : fileIds)
        if (fileId != *fileIds.begin()) ContentLink(fileId, *fileIds.begin());
}

void WriteInterfaceSounds() {
    constexpr f32 D5 = 587.3f, E5 = 659.3f, F5 = 698.5f, A5 = 880, C6 = 1046.5f, D6 = 1174.7f, A4 = 440,
                  D4 = 293.7f;
    // Buttons and cards.
    WriteSoundAndLinks(0.22f, {UI_SOUND_PRESS, 175330, 175322}, MakeTick(620));
    WriteSoundAndLinks(0.20f, {UI_SOUND_PAGE_CHANGE}, MakePlucks({A4, D5}, 0.06f));
    WriteSoundAndLinks(0.18f, {UI_SOUND_SELECT}, MakeTick(840));
    WriteSoundAndLinks(0.08f, {UI_SOUND_CARD_HOVER}, MakeTick(1100));
    WriteSoundAndLinks(0.14f, {UI_SOUND_CARD_APPEARS}, MakeRustle(1800, 0.13f, 1));
    // Events in the world.
    WriteSoundAndLinks(0.24f, {96693}, MakeChime({D5, A5, D6}, 0.14f, 1.8f));  // the world is entered
    WriteSoundAndLinks(0.22f, {63533}, MakeChime({A5, A5}, 0.12f, 0.5f));      // a ping on the compass
    WriteSoundAndLinks(0.22f, {50467}, MakePlucks({D4, A4}, 0.05f));           // a flag is placed
    WriteSoundAndLinks(0.24f, {122702},
                       MakeChime({A5, C6, E5 * 2}, 0.10f, 1.1f));  // a quest objective has a new location
    WriteSoundAndLinks(0.30f, {265625},
                       MakePlucks({D4, D4 * 0.8909f, D4 * 0.749f}, 0.35f));  // a character dies
    WriteSoundAndLinks(0.24f, {SOUND_RISES},
                       MakeChime({D5, F5, A5, D6}, 0.09f, 1.2f));               // a character is resurrected
    WriteSoundAndLinks(0.20f, {134899}, MakeChime({D5, A5}, 0.15f, 0.7f));      // trade request
    WriteSoundAndLinks(0.20f, {134907}, MakePlucks({D5, A4}, 0.12f));           // trade cancelled
    WriteSoundAndLinks(0.20f, {134909}, MakeChime({D5, F5, C6}, 0.08f, 0.7f));  // trade completed
    WriteSoundAndLinks(0.24f, {122703}, MakeChime({D4, A4, D5, A5}, 0.11f, 1.2f));  // guild joined
    WriteSoundAndLinks(0.16f, {175323}, MakeChime({A5, D6}, 0.10f, 0.6f));          // notification
    WriteSoundAndLinks(0.16f, {230194}, MakePlucks({D4 * 1.06f, D4}, 0.07f));       // action not possible
    // Items that are dropped, picked up, equipped or used.
    WriteSoundAndLinks(0.26f, {91602, 91603, 91608, 91625}, MakeClink(1900, 2));
    WriteSoundAndLinks(0.24f, {SOUND_THUD, 91613}, MakeKnock(140));
    WriteSoundAndLinks(0.22f, {91617, 91618}, MakeRustle(1300, 0.12f, 2));
    WriteSoundAndLinks(0.24f, {SOUND_KNOCK, 91627}, MakeKnock(210));
    WriteSoundAndLinks(0.18f, {91604, 91605}, MakeRustle(2400, 0.10f, 2));
    WriteSoundAndLinks(0.20f, {91619, 91620, 91614, 91632}, MakeClink(2900, 2));
    WriteSoundAndLinks(0.22f, {91606, 91611}, MakeClink(3400, 5));  // gold
    WriteSoundAndLinks(0.22f, {91607, 91616}, MakeKnock(260));
    // Upgrades attached to weapons: the blade, head or string, and the handle.
    WriteSoundAndLinks(0.24f, {3105030}, MakeClink(900, 2));  // axes and hammers
    WriteSoundAndLinks(0.24f, {3105031}, MakeKnock(170));
    WriteSoundAndLinks(0.20f, {3105032}, MakePlucks({A4, D4}, 0.07f));  // bows and staves
    WriteSoundAndLinks(0.20f, {3105033}, MakeRustle(1100, 0.10f, 3));
    WriteSoundAndLinks(0.22f, {3105034}, MakeClink(2300, 3));  // swords and daggers
    WriteSoundAndLinks(0.22f, {3105035}, MakeClink(1600, 2));
    WriteSoundAndLinks(0.22f, {3105036}, MakeClink(1300, 1));  // scythes and spears
    WriteSoundAndLinks(0.22f, {3105037}, MakeKnock(320));
    // Merchants: bought, crafted, sold, customised.
    WriteSoundAndLinks(0.22f, {144759, 144761}, MakeClink(3100, 6));
    WriteSoundAndLinks(0.24f, {144760}, MakeClink(1500, 3));
    WriteSoundAndLinks(0.20f, {144762}, MakeChime({F5, C6}, 0.08f, 0.6f));
    // Books.
    WriteSoundAndLinks(0.18f, {332789}, MakeRustle(2600, 0.22f, 1));
    WriteSoundAndLinks(0.14f, {332785}, MakeRustle(1500, 0.16f, 1));
    WriteSoundAndLinks(0.18f, {332791}, MakeRustle(2300, 0.09f, 6));
}
