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

// The low half of the word is the value, the high half the carry. 0 would stay 0 for good.
static u32 MultiplyWithCarry(u32 word, u32 multiplier, u32 restart) {
    const u32 next = multiplier * (word & 0xFFFF) + (word >> 16);
    return next ? next : restart;
}

u32 RandomUnsigned() {
    constexpr u32 MULTIPLIER_W = 36969, MULTIPLIER_Z = 18000;
    RandomState * state = State();
    state->w = MultiplyWithCarry(state->w, MULTIPLIER_W, RANDOM_SEED_W);
    state->z = MultiplyWithCarry(state->z, MULTIPLIER_Z, RANDOM_SEED_Z);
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
    constexpr u32 MULTIPLIER = 48271, MODULUS = 0x7FFFFFFF, QUOTIENT = MODULUS / MULTIPLIER;
    const u32 next = (MULTIPLIER * stream->state - stream->state / QUOTIENT * MODULUS) & MODULUS;
    return stream->state = next ? next : STREAM_SEED;
}

f32 RandomStreamFloat(RandomStream * stream) { return static_cast<f32>(RandomStreamNext(stream)) * 0x1p-31f; }

u32 RandomStreamRange(RandomStream * stream, u32 min, u32 max) {
    const u32 count = max - min + 1;  // 0 when the range is every number
    return count ? min + RandomStreamNext(stream) % count : RandomStreamNext(stream);
}
