// sounds.h - what the pieces of this topic know of each other: a file for each family of sounds.
#pragma once
#include "sandbox/content/sounds/files.h"

enum MusicPiece : u32 {  // behind SOUND_MUSIC
    MUSIC_LOGIN,
    MUSIC_TOWN,
    MUSIC_WILDS,
    MUSIC_FIGHT,
    MUSIC_CREATION,
    CREATION_MOODS = 3,
};

enum NatureSound : u32 {  // behind SOUND_NATURE; the first ones play round and round
    NATURE_SEA,
    NATURE_WIND,
    NATURE_SURF,
    NATURE_FIRE,
    NATURE_CROWD,
    NATURE_CRICKETS,
    NATURE_GULL = 10,  // three of each
    NATURE_BIRD = 20,
    NATURE_CREAK = 30,
    NATURE_HAMMER = 40,
    NATURE_FROG = 50,
    NATURE_BELL = 60,
};

enum BlowKind : u32 {  // behind SOUND_BLOWS
    BLOW_FLESH,
    BLOW_LEATHER,
    BLOW_METAL,
    BLOW_WOOD,
    BLOW_STONE,
    BLOW_BLADE,  // what a blade adds to all of them
    BLOW_SWING,
    BLOW_ARROW,
    BLOW_FIRE,
    BLOW_COLD,
    BLOW_LIGHTNING,
    BLOW_EARTH,
    BLOW_LIGHT,
    BLOW_DARK,
    BLOW_CROWD,
    BLOWS,
};
constexpr u32 BLOW_FORMS = 3;  // of each

void WriteMusic();
void WriteNature();
void WriteSteps();
void WriteBlows();
void WriteVoices();
void WriteInterface();
