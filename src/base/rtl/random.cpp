#include "base/rtl/random.h"
#include "base/rtl/prop.h"

static RandomState * State() {
    auto * context = PropGetPtr<RandomState>(PROP_RANDOM);
    ASSERT(context);
    return context;
}

void RandomSeed(u32 z, u32 w) {
    RandomState * state = State();
    state->z = state->seedZ = z ? z : RANDOM_SEED_Z;
    state->w = state->seedW = w ? w : RANDOM_SEED_W;
}

u32 RandomUnsigned() {  // two 16-bit multiply-with-carry generators
    RandomState * state = State();
    state->w = 36969 * (state->w & 0xFFFF) + (state->w >> 16);
    if (!state->w) state->w = RANDOM_SEED_W;
    state->z = 18000 * (state->z & 0xFFFF) + (state->z >> 16);
    if (!state->z) state->z = RANDOM_SEED_Z;
    return (state->w << 16) + state->z;
}

u32 RandomRange(u32 min, u32 max) { return max == min ? min : min + RandomUnsigned() % (max - min); }

f32 RandomFloat() {
    // Just below 2^-32, so that a number that rounds up to 2^32 stays below 1.
    constexpr f64 SCALE = 2.3283062977608182e-10;
    return static_cast<f32>(static_cast<f64>(static_cast<f32>(RandomUnsigned())) * SCALE);
}

f32 RandomFloatRange(f32 min, f32 max) { return min + RandomFloat() * (max - min); }

static constexpr u32 STREAM_SEED = 123459876;

void RandomStreamInit(RandomStream * stream, u32 seed) {
    stream->seed = stream->state = seed ? seed : STREAM_SEED;
}

// Wrapping arithmetic that is not quite the modulo 2^31 - 1 it looks like: the sequence is a contract.
u32 RandomStreamNext(RandomStream * stream) {
    u32 next = 48271 * stream->state - stream->state / 44488 * 0x7FFFFFFFu;
    if (next > 0x7FFFFFFF) next += 0x80000000;
    if (!next) next = STREAM_SEED;
    return stream->state = next;
}

f32 RandomStreamFloat(RandomStream * stream) { return static_cast<f32>(RandomStreamNext(stream)) * 0x1p-31f; }

u32 RandomStreamRange(RandomStream * stream, u32 min, u32 max) {
    const u32 count = max - min + 1;  // 0 when the range is every number
    return count ? min + RandomStreamNext(stream) % count : RandomStreamNext(stream);
}
