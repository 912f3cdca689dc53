#include "base/rtl/random.h"
#include "base/rtl/prop.h"

static RandomState * GetThreadState() {
    auto * context = PropGetPtr<RandomState>(PROP_RANDOM);
    ASSERT(context);
    return context;
}

void RandomSeed(u32 z, u32 w) {
    RandomState * state = GetThreadState();
    // The state of the generator has two halves, z and w. A seed of 0 selects the default.
    state->z = state->seedZ = z ? z : RANDOM_SEED_Z;
    state->w = state->seedW = w ? w : RANDOM_SEED_W;
}

// The low half of the word is the value, the high half the carry. `restart` replaces 0, from which the sequence would
// never leave.
static u32 MultiplyWithCarry(u32 word, u32 multiplier, u32 restart) {
    const u32 next = multiplier * (word & 0xFFFF) + (word >> 16);
    return next ? next : restart;
}

u32 RandomUnsigned() {
    constexpr u32 MULTIPLIER_W = 36969, MULTIPLIER_Z = 18000;
    RandomState * state = GetThreadState();
    state->w = MultiplyWithCarry(state->w, MULTIPLIER_W, RANDOM_SEED_W);
    state->z = MultiplyWithCarry(state->z, MULTIPLIER_Z, RANDOM_SEED_Z);
    return (state->w << 16) + state->z;
}

u32 RandomRange(u32 min, u32 max) { return max == min ? min : min + RandomUnsigned() % (max - min); }

f32 RandomFloat() {
    // Just below 2^-32: RandomUnsigned() may round up to 2^32 as a float, and the result must stay below 1.
    constexpr f64 SCALE = 2.3283062977608182e-10;
    return static_cast<f32>(static_cast<f64>(static_cast<f32>(RandomUnsigned())) * SCALE);
}

f32 RandomFloatRange(f32 min, f32 max) { return min + RandomFloat() * (max - min); }

static constexpr u32 DEFAULT_STREAM_SEED = 123459876;

void RandomStreamInit(RandomStream * stream, u32 seed) {
    stream->seed = stream->state = seed ? seed : DEFAULT_STREAM_SEED;
}

// Not exactly modulo 2^31 - 1: keep it as it is, since map scenery depends on the sequence.
u32 RandomStreamNext(RandomStream * stream) {
    constexpr u32 MULTIPLIER = 48271, MODULUS = 0x7FFFFFFF, QUOTIENT = MODULUS / MULTIPLIER;
    // Schrage's method: the difference fits into 32 bits. A negative one wraps by 2^31, not by MODULUS.
    const u32 next = (MULTIPLIER * stream->state - stream->state / QUOTIENT * MODULUS) & MODULUS;
    return stream->state = next ? next : DEFAULT_STREAM_SEED;
}

f32 RandomStreamFloat(RandomStream * stream) { return static_cast<f32>(RandomStreamNext(stream)) * 0x1p-31f; }

u32 RandomStreamRange(RandomStream * stream, u32 min, u32 max) {
    const u32 count = max - min + 1;  // 0: the range covers all 32-bit numbers
    return count ? min + RandomStreamNext(stream) % count : RandomStreamNext(stream);
}
