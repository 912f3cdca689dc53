/*
 * Stores the parameter values that the effects work from, and provides a table-based cosine and a
 * Fourier transform built on it. A new value is stored first and then announced through OnChange,
 * where a derived effect can recompute what depends on it. The transform reorders its input and
 * then merges ever longer partial results in place.
 */
#include "qmix/effect/effect.h"
#include "qmix/system.h"
#include <cmath>
#include <cstdio>
#include <numbers>

namespace qmix {

Effect::Effect(SystemI * system, const DSPDescription * description) : DSPFilter(system, description) {
    // OnChange is not called, as a virtual call here would not reach the derived class. The
    // description may have at most 16 parameters, the size of m_values.
    for (u32 i = 0; i < description->parameterCount; ++i) m_values[i] = description->parameters[i].initial;
}

AudioResult Effect::OnSetParameter(u32 index, f32 value) {
    m_values[index] = value;
    OnChange(index);
    return RESULT_OK;
}

AudioResult Effect::OnGetParameter(u32 index, f32 * value, char text[32]) {
    *value = m_values[index];
    std::snprintf(text, 32, "%.02f", f64{*value});
    return RESULT_OK;
}

f32 Effect::GetRate() const { return static_cast<f32>(m_system->settings.rate); }

f32 CosineOfTurns(f32 turns) {
    constexpr u32 STEPS_PER_TURN = 32768, STEPS_PER_QUARTER = STEPS_PER_TURN / 4;
    struct Table {
        f32 values[STEPS_PER_QUARTER];
        Table() {
            for (u32 i = 0; i < STEPS_PER_QUARTER; ++i)
                values[i] = static_cast<f32>(std::cos(2 * std::numbers::pi * i / STEPS_PER_TURN));
        }
    };
    static const Table table;
    // The cosine is even, so dropping the sign is harmless.
    const u32 step = static_cast<u32>(std::abs(static_cast<i32>(turns * STEPS_PER_TURN))) % STEPS_PER_TURN;
    switch (step / STEPS_PER_QUARTER) {
    case 0: return table.values[step];
    // The mirrored index is one step off the exact one, which would be 8192 at a quarter turn,
    // just past the table.
    case 1: return -table.values[2 * STEPS_PER_QUARTER - 1 - step];
    case 2: return -table.values[step - 2 * STEPS_PER_QUARTER];
    default: return table.values[STEPS_PER_TURN - 1 - step];
    }
}

void FourierTransform(std::complex<f32> * values, u32 count, f32 sign) {
    // Bit-reversal permutation.
    for (u32 i = 1, j = 0; i < count; ++i) {
        // Adds 1 to j from the top bit down: for count 8, j runs 4, 2, 6.
        u32 bit = count / 2;
        for (; j & bit; bit /= 2) j ^= bit;
        j |= bit;
        // Without this test, each pair would be swapped twice and end up unchanged.
        if (i < j) std::swap(values[i], values[j]);
    }
    // Butterflies: combine pairs of shorter transforms.
    for (u32 size = 2; size <= count; size *= 2) {
        for (u32 k = 0; k < size / 2; ++k) {
            const f32 turns = static_cast<f32>(k) / static_cast<f32>(size);
            // A cosine a quarter turn back is the sine.
            const std::complex<f32> twiddle = {CosineOfTurns(turns), sign * CosineOfTurns(turns - 0.25f)};
            for (u32 i = k; i < count; i += size) {
                const std::complex<f32> a = values[i], b = values[i + size / 2];
                const std::complex<f32> rotated = {b.real() * twiddle.real() - b.imag() * twiddle.imag(),
                                                   b.real() * twiddle.imag() + b.imag() * twiddle.real()};
                values[i] = a + rotated;
                values[i + size / 2] = a - rotated;
            }
        }
    }
}

}  // namespace qmix
