// sounds.h - shared by the source files of this topic, one per family of sounds.
#pragma once
#include "sandbox/content/sounds/files.h"

enum MusicPiece : u32 {  // offsets from SOUND_MUSIC
    MUSIC_LOGIN,
    MUSIC_TOWN,
    MUSIC_WILDS,
    MUSIC_FIGHT,
    MUSIC_CREATION,
    CREATION_MOODS = 3,
};

enum NatureSound : u32 {  // offsets from SOUND_NATURE; the first six are loops
    NATURE_SEA,
    NATURE_WIND,
    NATURE_SURF,
    NATURE_FIRE,
    NATURE_CROWD,
    NATURE_CRICKETS,
    NATURE_GULL = 10,  // from here on three variants each
    NATURE_BIRD = 20,
    NATURE_CREAK = 30,
    NATURE_HAMMER = 40,
    NATURE_FROG = 50,
    NATURE_BELL = 60,
};

enum HitSound : u32 {  // offsets from SOUND_HITS, times ten
    HIT_FLESH,
    HIT_LEATHER,
    HIT_METAL,
    HIT_WOOD,
    HIT_STONE,
    HIT_BLADE,  // added to the material's sound for bladed weapons
    HIT_SWING,
    HIT_ARROW,
    HIT_FIRE,
    HIT_COLD,
    HIT_LIGHTNING,
    HIT_EARTH,
    HIT_LIGHT,
    HIT_DARK,
    HIT_CROWD,
    HIT_SOUND_COUNT,
};
constexpr u32 HIT_VARIANTS = 3;  // per kind

void WriteMusic();
void WriteNatureSounds();
void WriteFootstepSounds();
void WriteHitSounds();
void WriteVoiceSounds();
void WriteInterfaceSounds();
