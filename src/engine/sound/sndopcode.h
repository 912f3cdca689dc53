// sndopcode.h - bytecode of sound scripts, for the engine's interpreter and the assembler in tools/compile.
//
// A script file is a chunk file with two chunks: the null-terminated names of sound files, and bytecode for a stack
// machine. Most instructions pop their operands from the stack. Some have a little-endian operand after the opcode.
#pragma once
#include "host/types.h"

// Packs the name of a category or variable into its id. Uses the first seven characters, and of those only a to z.
// Different names can have the same id: j and k, q and v, x and z share a digit.
template <class Char>
constexpr u32 SndNameToId(const Char * name) {
    constexpr u8 DIGITS[] = {0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  9,  10, 11,
                             12, 13, 14, 15, 16, 17, 18, 19, 15, 20, 21, 22, 21};
    constexpr u32 RADIX = 23, MAX_CHARS = 7;
    u32 packed = 0, chars = 0;
    while (chars < MAX_CHARS && name[chars]) ++chars;
    while (chars--)
        if (name[chars] >= 'a' && name[chars] <= 'z') packed = DIGITS[name[chars] - 'a'] + RADIX * packed;
    return 0x30000000 + packed;
}

constexpr u32 SND_SCRIPT_STRINGS = 1, SND_SCRIPT_CODE = 2;  // chunk ids

// The comments list the operands on the stack, the top one first.
enum SndOpcode : u8 {
    SND_OP_PUSH_VAR,
    SND_OP_STORE_VAR,  // value; it stays on the stack
    SND_OP_PUSH,
    SND_OP_DROP,
    SND_OP_ADD,
    SND_OP_SUB,
    SND_OP_LESS,
    SND_OP_JUMP_IF_ZERO,
    SND_OP_JUMP_IF_NOT_ZERO,
    SND_OP_JUMP,
    SND_OP_END,
    SND_OP_WAIT,          // time in ms
    SND_OP_RANDOM,        // two bounds, both included
    SND_OP_PLAY,          // index of the file name; resets the flags and envelopes for the next sound
    SND_OP_PAN,           // percent, -100 to 100
    SND_OP_VOLUME,        // percent
    SND_OP_PITCH,         // percent, 20 to 200
    SND_OP_MODE_3D,       // 1: fixed position, 2: moving
    SND_OP_TYPE,          // sound type; ignored, because SND_OP_CATEGORY sets it
    SND_OP_LOOP,          // duration in ms; 0: until stopped
    SND_OP_VOLUME_KEY,    // level in hundredths of a decibel, time in ms
    SND_OP_PAN_KEY,       // percent, time in ms
    SND_OP_PITCH_KEY,     // percent, time in ms
    SND_OP_VOLUME_LEVEL,  // hundredths of a decibel
    SND_OP_CATEGORY,      // packed name
    SND_OP_PUSH_MUSIC_MODE,
    SND_OP_MUSIC,  // index of the file name, three values for the music plug-in
    SND_OP_WAIT_SOUNDS,
    SND_OP_EQUAL,
    SND_OP_ROOM,  // index of the reverb preset
    SND_OP_PUSH_MUSIC_ALIVE,
    SND_OP_MUSIC_STOP_ALL,
    SND_OP_SET_MUSIC_MODE,
    SND_OP_PUSH_IMPORTANT,
    SND_OP_PUSH_MUSIC_TRACK,
    SND_OP_TEST_MUSIC_TRACK,  // bit index
    SND_OP_AMPLITUDE,
    SND_OP_CALLBACK,        // id
    SND_OP_MUSIC_FADE_ALL,  // duration in ms
    SND_OP_RANDOM_OTHER,    // two bounds, value to exclude
    SND_OP_NOT_EQUAL,
    SND_OP_FADE_TYPE,       // sound type, volume in percent, duration in ms
    SND_OP_FADE_OCCLUSION,  // gain in percent, duration in ms
    SND_OP_SCALE,           // distance scale in feet
    SND_OP_SET_VAR,         // key, value
    SND_OP_GET_VAR,
    SND_OP_SET_GLOBAL,  // key, value
    SND_OP_GET_GLOBAL,
    SND_NUM_OPS,
};

constexpr u8 SND_OPERAND_BYTES[SND_NUM_OPS] = {1, 1, 4, 0, 0,
                                               0, 0, 2, 2, 2};  // size of the operand after the opcode
