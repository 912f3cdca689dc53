#include "engine/map/environment/envint.h"
#include <algorithm>

void EnvSelection::Add(const EnvSettings * settings, f32 weight) {
    for (EnvChoice & choice : m_choices) {
        if (choice.settings != settings) continue;
        choice.weight += weight;
        return;
    }
    m_choices.Add({settings, weight});
}

bool EnvSelection::Settle() {
    std::stable_sort(m_choices.begin(), m_choices.end(),
                     [](const EnvChoice & a, const EnvChoice & b) { return a.weight > b.weight; });
    if (m_choices.Count() > ENV_SHOWN) m_choices.SetCount(ENV_SHOWN);
    f32 total = 0;
    for (const EnvChoice & choice : m_choices) total += choice.weight;
    for (EnvChoice & choice : m_choices) choice.weight = total > 0 ? choice.weight / total : 1;

    const u32 count = m_choices.Count();
    bool isSame = count == m_formerCount;
    for (u32 i = 0; i < count; ++i)
        isSame &= std::exchange(m_previous[i], m_choices[i].settings) == m_choices[i].settings;
    m_formerCount = count;
    return !isSame;
}
