// random.h - pseudo-random numbers: a generator per thread, and repeatable streams.
//
// The thread's generator is in its property context. A stream belongs to its user. Streams with the same seed yield
// the same numbers on every machine; the placement of map scenery relies on this. Not suitable for cryptography.
#pragma once
#include "host/types.h"

constexpr u32 RANDOM_SEED_Z = 0x1F123BB5;
constexpr u32 RANDOM_SEED_W = 0x159A55E5;

struct RandomState {
    u32 seedZ = RANDOM_SEED_Z;
    u32 seedW = RANDOM_SEED_W;
    u32 z = RANDOM_SEED_Z;
    u32 w = RANDOM_SEED_W;
};

void RandomSeed(u32 z, u32 w);  // 0: the default seed
u32 RandomUnsigned();
u32 RandomRange(u32 min, u32 max);  // [min, max)
f32 RandomFloat();                  // [0, 1)
f32 RandomFloatRange(f32 min, f32 max);

struct RandomStream {
    u32 seed;
    u32 state;
};

void RandomStreamInit(RandomStream * stream, u32 seed);
u32 RandomStreamNext(RandomStream * stream);                     // [1, 0x7FFFFFFF]
f32 RandomStreamFloat(RandomStream * stream);                    // (0, 1]
u32 RandomStreamRange(RandomStream * stream, u32 min, u32 max);  // [min, max]
