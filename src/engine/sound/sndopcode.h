// sndopcode.h - the instructions of sound scripts: what the engine runs, and the sandbox's assembler writes.
//
// A script file is a chunk file with two chunks: names of sounds, each behind the other with its terminator, and
// instructions. Most take their numbers from a stack, the last pushed first; some have one behind the opcode, with
// the lowest byte first.
#pragma once
#include "host/types.h"

// Categories and variables are numbers made of their names; the first seven letters count. Letters that one hardly
// hears apart count the same, and all that are no small letters count nothing.
template <class Char>
constexpr u32 SndPackName(const Char * name) {
    constexpr u8 DIGITS[] = {0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  9,  10, 11,
                             12, 13, 14, 15, 16, 17, 18, 19, 15, 20, 21, 22, 21};
    constexpr u32 LETTERS = 23, MOST = 7;
    u32 packed = 0, chars = 0;
    while (chars < MOST && name[chars]) ++chars;
    while (chars--)
        if (name[chars] >= 'a' && name[chars] <= 'z') packed = DIGITS[name[chars] - 'a'] + LETTERS * packed;
    return 0x30000000 + packed;
}

constexpr u32 SND_SCRIPT_STRINGS = 1, SND_SCRIPT_CODE = 2;  // the chunks

enum SndOpcode : u8 {
    SND_OP_PUSH_VAR,
    SND_OP_STORE_VAR,  // leaves the number there
    SND_OP_PUSH,
    SND_OP_DROP,
    SND_OP_ADD,
    SND_OP_SUB,
    SND_OP_LESS,
    SND_OP_JUMP_IF_ZERO,
    SND_OP_JUMP_IF_NOT_ZERO,
    SND_OP_JUMP,
    SND_OP_END,
    SND_OP_WAIT,    // ms
    SND_OP_RANDOM,  // highest, lowest
    SND_OP_PLAY,    // number of the name; then all that was set for the sound is forgotten
    SND_OP_PAN,     // hundredths, as all shares
    SND_OP_VOLUME,
    SND_OP_PITCH,
    SND_OP_MODE_3D,     // 1 stands, 2 moves
    SND_OP_TYPE,        // is ignored: the category has one
    SND_OP_LOOP,        // ms; 0 until it is stopped
    SND_OP_VOLUME_KEY,  // hundredths of a decibel, ms
    SND_OP_PAN_KEY,
    SND_OP_PITCH_KEY,
    SND_OP_VOLUME_LEVEL,
    SND_OP_CATEGORY,
    SND_OP_PUSH_MUSIC_MODE,
    SND_OP_MUSIC,  // number of the name, three numbers for the plug-in
    SND_OP_WAIT_SOUNDS,
    SND_OP_EQUAL,
    SND_OP_ROOM,
    SND_OP_PUSH_MUSIC_ALIVE,
    SND_OP_MUSIC_STOP_ALL,
    SND_OP_SET_MUSIC_MODE,
    SND_OP_PUSH_IMPORTANT,
    SND_OP_PUSH_MUSIC_TRACK,
    SND_OP_TEST_MUSIC_TRACK,  // the number of a bit
    SND_OP_AMPLITUDE,
    SND_OP_CALLBACK,
    SND_OP_MUSIC_FADE_ALL,  // ms
    SND_OP_RANDOM_OTHER,    // two ends, and what it must not be
    SND_OP_NOT_EQUAL,
    SND_OP_FADE_TYPE,       // type, share, ms
    SND_OP_FADE_OCCLUSION,  // share, ms
    SND_OP_SCALE,           // feet
    SND_OP_SET_VAR,         // key, value
    SND_OP_GET_VAR,
    SND_OP_SET_GLOBAL,  // key, value
    SND_OP_GET_GLOBAL,
    SND_OPS,
};

constexpr u8 SND_OP_BYTES[SND_OPS] = {1, 1, 4, 0, 0, 0, 0, 2, 2, 2};  // behind the opcode
