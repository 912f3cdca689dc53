#include "engine/map/environment/envmix.h"

namespace {

struct FloatMember {
    u32 group;
    f32 EnvSettings::* member;
};
constexpr FloatMember DIRECT_MEMBERS[] = {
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
constexpr f32 MapWaterParams::* WATER_MEMBERS[] = {
    &MapWaterParams::waveHeight,   &MapWaterParams::patternScale, &MapWaterParams::perturbStrength,
    &MapWaterParams::patternSpeed, &MapWaterParams::perturbScale, &MapWaterParams::perturbSpeed,
    &MapWaterParams::fresnel,      &MapWaterParams::specular,     &MapWaterParams::highlightSize};

// Calls f(group, a.value, b.value) for every number in the settings.
template <class A, class B, class F>
void ForEachValue(A & a, B & b, const F & visit) {
    for (const FloatMember & entry : DIRECT_MEMBERS) visit(entry.group, a.*entry.member, b.*entry.member);
    for (u32 i = 0; i < 2; ++i) visit(ENV_GROUP_SKY, a.cloudScroll[i], b.cloudScroll[i]);
    for (const auto member : WATER_MEMBERS) visit(ENV_GROUP_WATER, a.water.*member, b.water.*member);
}
template <class A, class B, class F>
void ForEachColor(A & a, B & b, const F & visit) {
    visit(ENV_GROUP_POST, a.tintColor, b.tintColor);
    visit(ENV_GROUP_FOG, a.fogColor, b.fogColor);
    visit(ENV_GROUP_LIGHT, a.ambientColor, b.ambientColor);
    visit(ENV_GROUP_LIGHT, a.sunColor, b.sunColor);
    visit(ENV_GROUP_WATER, a.water.absorptionColor, b.water.absorptionColor);
    visit(ENV_GROUP_WATER, a.water.surfaceColor, b.water.surfaceColor);
}

}  // namespace

void EnvMix::Add(const EnvSettings & settings, u32 overrides, f32 weight) {
    m_totalWeight += weight;
    f32 * valueSum = m_valueSums;
    ForEachValue(settings, m_global, [&](u32 group, f32 local, f32 global) {
        VERIFY(valueSum < m_valueSums + VALUE_COUNT);
        *valueSum++ += weight * (overrides & group ? local : global);
    });
    f32(*colorSum)[4] = m_colorSums;
    ForEachColor(settings, m_global, [&](u32 group, u32 local, u32 global) {
        const u32 color = overrides & group ? local : global;
        for (u32 i = 0; i < 4; ++i) (*colorSum)[i] += weight * static_cast<f32>(color >> 8 * i & 0xFF);
        ++colorSum;
    });
    const auto chooseHeaviest = [&](EnvGroup group, f32 * highestWeight, const EnvSettings ** source) {
        if (overrides & group && weight > *highestWeight) *highestWeight = weight, *source = &settings;
    };
    if (&settings == &m_global) return;
    chooseHeaviest(ENV_GROUP_WATER, &m_heaviestWaterWeight, &m_heaviestWater);
    chooseHeaviest(ENV_GROUP_SKY, &m_heaviestSkyWeight, &m_heaviestSky);
}

EnvSettings EnvMix::BuildResult() {
    if (m_totalWeight < 1) Add(m_global, ENV_GROUP_ALL, 1 - m_totalWeight);
    const f32 * valueSum = m_valueSums;
    ForEachValue(m_result, m_global, [&](u32, f32 & value, f32) { value = *valueSum++ / m_totalWeight; });
    const f32(*colorSum)[4] = m_colorSums;
    ForEachColor(m_result, m_global, [&](u32, u32 & color, u32) {
        color = 0;
        for (u32 i = 0; i < 4; ++i)
            color |= std::min(MathRoundToUnsigned((*colorSum)[i] / m_totalWeight), 255u) << 8 * i;
        ++colorSum;
    });
    m_result.sunTexture = m_heaviestSky->sunTexture;
    m_result.technique = m_heaviestWater->technique;
    m_result.waterFlags = m_heaviestWater->waterFlags;
    m_result.water.height = m_heaviestWater->water.height;
    if (m_heaviestWater->patternTexture) m_result.patternTexture = m_heaviestWater->patternTexture;
    if (m_heaviestWater->perturbTexture) m_result.perturbTexture = m_heaviestWater->perturbTexture;
    return m_result;
}
