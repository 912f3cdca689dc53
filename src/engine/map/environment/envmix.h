// envmix.h - mixes weathers: every number and colour by weight, each group from whoever has one of its own.
#pragma once
#include "engine/map/environment/envint.h"

class EnvMix {
public:
    explicit EnvMix(const EnvSettings & global) : m_global(global), m_result(global) {}

    // groups: ENV_GROUP_...: what counts of these settings; the rest is as everywhere.
    void Add(const EnvSettings & settings, u32 groups, f32 weight);
    EnvSettings Finish();  // everywhere makes up what is missing to a weight of 1

    f32 Weight() const { return m_weight; }

private:
    static constexpr u32 VALUES = 28, COLORS = 6;
    const EnvSettings & m_global;
    EnvSettings m_result;
    f32 m_weight = 0;
    f32 m_values[VALUES] = {};
    f32 m_colors[COLORS][4] = {};
    // Water can't be in two places at a time: the heaviest has it, like the sun's picture.
    f32 m_waterWeight = -1, m_skyWeight = -1;
    const EnvSettings * m_water = &m_global;
    const EnvSettings * m_sky = &m_global;
};
