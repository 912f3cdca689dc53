// files.h - sounds that other topics name. The program names all others itself.
#pragma once
#include "host/types.h"

enum SoundFileId : u32 {  // scripts that play as long as somebody hears them
    SOUND_TOWN = 3901000,
    SOUND_WILDS,
    SOUND_SHORE,   // near the water
    SOUND_FORGE,   // near the smith
    SOUND_MARKET,  // near the stalls
    SOUND_WORLD_MUSIC,
    SOUND_FIREWORKS,

    SOUND_LINES = 3901010,  // spoken, in the tongue of the land
};
enum SoundOfDeed : u32 {  // by the program's own numbers: it plays most of them, too
    SOUND_FIRE = 107738,
    SOUND_DARK = 107742,
    SOUND_COLD = 107746,
    SOUND_EARTH = 111859,
    SOUND_LIGHTNING = 111860,
    SOUND_LIGHT = 111861,
    SOUND_KNOCK = 91626,  // something heavy is put down,
    SOUND_THUD = 91612,   // or something heavier
    SOUND_RISES = 265626,
};
// Only scripts play these.
constexpr u32 SOUND_MUSIC = 3901100;
constexpr u32 SOUND_NATURE = 3901200;
constexpr u32 SOUND_STEPS = 3901300;  // four of each ground
constexpr u32 SOUND_BLOWS = 3901500;  // three of each kind, ten apart
