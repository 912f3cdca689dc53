// files.h - sounds that other topics refer to. Most other sounds have ids that are built into the client.
#pragma once
#include "host/types.h"

enum SoundFileId : u32 {  // scripts that play while they are audible
    SOUND_TOWN = 3901000,
    SOUND_WILDS,
    SOUND_SHORE,   // near water
    SOUND_FORGE,   // near the smithy
    SOUND_MARKET,  // near the market stalls
    SOUND_WORLD_MUSIC,
    SOUND_FIREWORKS,

    SOUND_LINES = 3901010,  // spoken dialogue, in an invented language
};
enum SoundOfDeed : u32 {  // ids that are built into the client, which plays most of these sounds itself
    SOUND_FIRE = 107738,
    SOUND_DARK = 107742,
    SOUND_COLD = 107746,
    SOUND_EARTH = 111859,
    SOUND_LIGHTNING = 111860,
    SOUND_LIGHT = 111861,
    SOUND_KNOCK = 91626,  // a heavy object is put down
    SOUND_THUD = 91612,   // a very heavy object is put down
    SOUND_RISES = 265626,
};
// Sound files that only scripts play.
constexpr u32 SOUND_MUSIC = 3901100;
constexpr u32 SOUND_NATURE = 3901200;
constexpr u32 SOUND_STEPS = 3901300;                     // four variants per type of ground
constexpr u32 SOUND_HITS = 3901500, HIT_ID_STRIDE = 10;  // three variants per kind
