// envmix.h - weighted average of environment settings.
#pragma once
#include "engine/map/environment/envint.h"

class EnvMix {
public:
    explicit EnvMix(const EnvSettings & global) : m_global(global), m_result(global) {}

    // overrides: ENV_GROUP_... to use from these settings. Others are taken from the global ones.
    void Add(const EnvSettings & settings, u32 overrides, f32 weight);
    EnvSettings BuildResult();  // fills a total weight below 1 with the global settings

    f32 Weight() const { return m_totalWeight; }

private:
    static constexpr u32 VALUE_COUNT = 28, COLORS = 6;
    const EnvSettings & m_global;
    EnvSettings m_result;
    f32 m_totalWeight = 0;
    f32 m_valueSums[VALUE_COUNT] = {};
    f32 m_colorSums[COLORS][4] = {};
    // Water height and textures cannot be averaged: the setting with the highest weight provides them.
    f32 m_heaviestWaterWeight = -1, m_heaviestSkyWeight = -1;
    const EnvSettings * m_heaviestWater = &m_global;
    const EnvSettings * m_heaviestSky = &m_global;
};
