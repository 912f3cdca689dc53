/*
 * Collects weighted settings, merging repeated pointers, then keeps the heaviest ENV_MAX_LAYERS
 * and scales their weights to a sum of 1.
 */
#include "engine/map/environment/envint.h"
#include <algorithm>

void EnvSelection::Add(const EnvSettings * settings, f32 weight) {
    for (EnvLayer & layer : m_layers) {
        if (layer.settings != settings) continue;
        layer.weight += weight;
        return;
    }
    m_layers.Add({settings, weight});
}

bool EnvSelection::KeepHeaviestLayers() {
    // Stable, so layers of equal weight keep the order in which they were added and don't swap
    // places between frames.
    std::stable_sort(m_layers.begin(), m_layers.end(),
                     [](const EnvLayer & a, const EnvLayer & b) { return a.weight > b.weight; });
    if (m_layers.Count() > ENV_MAX_LAYERS) m_layers.SetCount(ENV_MAX_LAYERS);
    f32 total = 0;
    for (const EnvLayer & layer : m_layers) total += layer.weight;
    for (EnvLayer & layer : m_layers) layer.weight = total > 0 ? layer.weight / total : 1;

    // Compare with the previous selection, and remember the new one.
    const u32 count = m_layers.Count();
    bool isSame = count == m_previousCount;
    // Compares pointers only, so changed weights don't count; it never stops early because it also
    // stores them.
    for (u32 i = 0; i < count; ++i)
        isSame &= std::exchange(m_previousSettings[i], m_layers[i].settings) == m_layers[i].settings;
    m_previousCount = count;
    return !isSame;  // whether the selection has changed
}
