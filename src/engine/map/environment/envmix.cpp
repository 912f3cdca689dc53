#include "engine/map/environment/envmix.h"

namespace {

struct Value {
    u32 group;
    f32 EnvSettings::* value;
};
constexpr Value PLAIN_VALUES[] = {
    {ENV_GROUP_POST, &EnvSettings::bloom},         {ENV_GROUP_POST, &EnvSettings::saturation},
    {ENV_GROUP_POST, &EnvSettings::tintAmount},    {ENV_GROUP_FOG, &EnvSettings::fogStart},
    {ENV_GROUP_FOG, &EnvSettings::fogEnd},         {ENV_GROUP_FOG, &EnvSettings::hazeStart},
    {ENV_GROUP_FOG, &EnvSettings::hazeEnd},        {ENV_GROUP_LIGHT, &EnvSettings::ambientIntensity},
    {ENV_GROUP_LIGHT, &EnvSettings::sunIntensity}, {ENV_GROUP_SKY, &EnvSettings::cloudDomeScale},
    {ENV_GROUP_SKY, &EnvSettings::hazeOffset},     {ENV_GROUP_SKY, &EnvSettings::hazeDistance},
    {ENV_GROUP_SKY, &EnvSettings::sunSize},        {ENV_GROUP_WIND, &EnvSettings::windAzimuth},
    {ENV_GROUP_WIND, &EnvSettings::windElevation}, {ENV_GROUP_WIND, &EnvSettings::windGust},
    {ENV_GROUP_WIND, &EnvSettings::windStrength},
};
constexpr f32 MapWaterParams::* WATER_VALUES[] = {
    &MapWaterParams::waveHeight,   &MapWaterParams::patternScale, &MapWaterParams::perturbStrength,
    &MapWaterParams::patternSpeed, &MapWaterParams::perturbScale, &MapWaterParams::perturbSpeed,
    &MapWaterParams::fresnel,      &MapWaterParams::specular,     &MapWaterParams::highlightSize};

// Calls f(group, a.value, b.value) for every number in the settings.
template <class A, class B, class F>
void ForEachValue(A & a, B & b, const F & f) {
    for (const Value & entry : PLAIN_VALUES) f(entry.group, a.*entry.value, b.*entry.value);
    for (u32 i = 0; i < 2; ++i) f(ENV_GROUP_SKY, a.cloudScroll[i], b.cloudScroll[i]);
    for (const auto value : WATER_VALUES) f(ENV_GROUP_WATER, a.water.*value, b.water.*value);
}
template <class A, class B, class F>
void ForEachColor(A & a, B & b, const F & f) {
    f(ENV_GROUP_POST, a.tintColor, b.tintColor);
    f(ENV_GROUP_FOG, a.fogColor, b.fogColor);
    f(ENV_GROUP_LIGHT, a.ambientColor, b.ambientColor);
    f(ENV_GROUP_LIGHT, a.sunColor, b.sunColor);
    f(ENV_GROUP_WATER, a.water.absorptionColor, b.water.absorptionColor);
    f(ENV_GROUP_WATER, a.water.surfaceColor, b.water.surfaceColor);
}

}  // namespace

void EnvMix::Add(const EnvSettings & settings, u32 overrides, f32 weight) {
    m_weight += weight;
    f32 * sum = m_values;
    ForEachValue(settings, m_global, [&](u32 group, f32 local, f32 global) {
        VERIFY(sum < m_values + VALUE_COUNT);
        *sum++ += weight * (overrides & group ? local : global);
    });
    f32(*sums)[4] = m_colors;
    ForEachColor(settings, m_global, [&](u32 group, u32 local, u32 global) {
        const u32 color = overrides & group ? local : global;
        for (u32 i = 0; i < 4; ++i) (*sums)[i] += weight * static_cast<f32>(color >> 8 * i & 0xFF);
        ++sums;
    });
    const auto chooseHeaviest = [&](EnvGroup group, f32 * highestWeight, const EnvSettings ** source) {
        if (overrides & group && weight > *highestWeight) *highestWeight = weight, *source = &settings;
    };
    if (&settings == &m_global) return;
    chooseHeaviest(ENV_GROUP_WATER, &m_waterWeight, &m_water);
    chooseHeaviest(ENV_GROUP_SKY, &m_skyWeight, &m_sky);
}

EnvSettings EnvMix::BuildResult() {
    if (m_weight < 1) Add(m_global, ENV_GROUP_ALL, 1 - m_weight);
    const f32 * sum = m_values;
    ForEachValue(m_result, m_global, [&](u32, f32 & value, f32) { value = *sum++ / m_weight; });
    const f32(*sums)[4] = m_colors;
    ForEachColor(m_result, m_global, [&](u32, u32 & color, u32) {
        color = 0;
        for (u32 i = 0; i < 4; ++i)
            color |= std::min(MathRoundToUnsigned((*sums)[i] / m_weight), 255u) << 8 * i;
        ++sums;
    });
    m_result.sunTexture = m_sky->sunTexture;
    m_result.technique = m_water->technique;
    m_result.waterFlags = m_water->waterFlags;
    m_result.water.height = m_water->water.height;
    if (m_water->patternTexture) m_result.patternTexture = m_water->patternTexture;
    if (m_water->perturbTexture) m_result.perturbTexture = m_water->perturbTexture;
    return m_result;
}
