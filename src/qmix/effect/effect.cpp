#include "qmix/effect/effect.h"
#include "qmix/system.h"
#include <cmath>
#include <cstdio>
#include <numbers>

namespace qmix {

Effect::Effect(SystemI * system, const DSPDescription * description) : DSPFilter(system, description) {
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
    constexpr u32 TURN = 32768, QUARTER = TURN / 4;
    struct Table {
        f32 values[QUARTER];
        Table() {
            for (u32 i = 0; i < QUARTER; ++i)
                values[i] = static_cast<f32>(std::cos(2 * std::numbers::pi * i / TURN));
        }
    };
    static const Table table;
    const u32          step = static_cast<u32>(std::abs(static_cast<i32>(turns * TURN))) % TURN;
    switch (step / QUARTER) {
    case 0: return table.values[step];
    case 1: return -table.values[2 * QUARTER - 1 - step];
    case 2: return -table.values[step - 2 * QUARTER];
    default: return table.values[TURN - 1 - step];
    }
}

}  // namespace qmix
