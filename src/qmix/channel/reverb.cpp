/*
 * Holds the settings of a reverb for several instances, passes them to the DSP units that produce
 * the sound, and computes how strongly a zone is heard at a point. Init must come first, since it
 * sets the system and sizes the sends for its channels. CreateUnit sets only the dry level of a
 * new unit; the other parameters reach it through a later SetProperties, which also works without
 * a unit and then just stores the values.
 */
#include "qmix/effect/roomreverb.h"
#include "qmix/system.h"
#include <algorithm>
#include <cmath>

namespace qmix {

AudioResult ReverbI::Init(SystemI * system, ReverbZoneKind kind) {
    // Makes a repeated Init possible: old units are deleted before the instances are set up again.
    // It also takes the reverb out of its list.
    Release();
    m_system = system;
    m_kind = kind;
    for (u32 i = 0; i < MAX_REVERB_INSTANCES; ++i) {
        m_instances[i].properties = {};
        m_instances[i].properties.instance = static_cast<i32>(i);
        m_instances[i].sends.resize(system->channelCount);
    }
    return RESULT_OK;
}

void ReverbI::Release() {
    for (Instance & instance : m_instances) {
        if (instance.unit) {
            instance.unit->Detach();
            delete instance.unit;
            instance.unit = nullptr;
        }
        instance.sends.clear();
    }
    link.Unlink();
}

ReverbProperties ClampReverb(ReverbProperties properties) {
    const auto clamp = [](auto & value, auto min, auto max) {
        // NaN is the only value that differs from itself. std::clamp would let it through, because
        // all its comparisons are false.
        value = value == value ? std::clamp(value, min, max) : min;  // min for NaN
    };
    clamp(properties.environment, -1, 25);
    clamp(properties.environmentSize, 1.0f, 100.0f);
    clamp(properties.environmentDiffusion, 0.0f, 1.0f);
    for (i32 * const level : {&properties.room, &properties.roomHf, &properties.roomLf})
        clamp(*level, -10000, 0);
    clamp(properties.decayTime, 0.1f, 20.0f);
    clamp(properties.decayHfRatio, 0.1f, 2.0f);
    clamp(properties.decayLfRatio, 0.1f, 2.0f);
    clamp(properties.reflections, -10000, 1000);
    clamp(properties.reflectionsDelay, 0.0f, 0.3f);
    clamp(properties.reverb, -10000, 2000);
    clamp(properties.reverbDelay, 0.0f, 0.1f);
    clamp(properties.echoTime, 0.075f, 0.25f);
    clamp(properties.echoDepth, 0.0f, 1.0f);
    clamp(properties.modulationTime, 0.04f, 4.0f);
    clamp(properties.modulationDepth, 0.0f, 1.0f);
    clamp(properties.airAbsorptionHf, -100.0f, 0.0f);
    clamp(properties.hfReference, 1000.0f, 20000.0f);
    clamp(properties.lfReference, 20.0f, 1000.0f);
    clamp(properties.roomRolloffFactor, 0.0f, 10.0f);
    clamp(properties.diffusion, 0.0f, 100.0f);
    clamp(properties.density, 0.0f, 100.0f);
    return properties;
}

AudioResult ReverbI::SetProperties(const ReverbProperties & properties) {
    // The index comes from the caller's record and is signed, so both ends are checked before it
    // selects an instance.
    if (properties.instance < 0 || properties.instance >= static_cast<i32>(MAX_REVERB_INSTANCES))
        return RESULT_BAD_REVERB_INSTANCE;
    Instance & instance = m_instances[properties.instance];
    instance.properties = ClampReverb(properties);
    const ReverbProperties & clamped = instance.properties;
    if (instance.unit) {
        // All parameters after the dry level.
        f32 values[ROOM_VALUE_COUNT];
        ToRoomValues(clamped, values);
        // Starting at ROOM_LEVEL keeps the dry level that CreateUnit has set.
        for (u32 i = ROOM_LEVEL; i < ROOM_VALUE_COUNT; ++i) instance.unit->SetParameter(i, values[i]);
        // A zone stays audible without an environment; for a reverb that is no zone,
        // REVERB_NO_ENVIRONMENT means off.
        const bool isAudible = m_kind != REVERB_NO_ZONE || clamped.environment != REVERB_NO_ENVIRONMENT;
        instance.unit->SetActive(isAudible);
        // Discards old echoes, which would be audible when the unit is activated again.
        if (!isAudible) instance.unit->Reset();
    }
    // Only the system's global reverb is passed on to the output; zones and the 3D blend exist in
    // the mixer alone.
    if (this == &m_system->reverb && m_system->output) return m_system->output->SetReverb(clamped);
    return RESULT_OK;
}

AudioResult ReverbI::GetProperties(ReverbProperties * properties) const {
    // The record is input and output: its instance field selects what is read, so the caller must
    // set it first.
    if (properties->instance < 0 || properties->instance >= static_cast<i32>(MAX_REVERB_INSTANCES))
        return RESULT_BAD_REVERB_INSTANCE;
    *properties = m_instances[properties->instance].properties;
    return RESULT_OK;
}

AudioResult ReverbI::CreateUnit(u32 instance) {
    if (instance >= MAX_REVERB_INSTANCES) return RESULT_BAD_REVERB_INSTANCE;
    if (!m_system) return RESULT_NOT_CREATED;
    if (m_instances[instance].unit) return RESULT_OK;
    const AudioResult result = m_system->CreateDsp(DSP_SFX_REVERB, &m_instances[instance].unit);
    if (!result) m_instances[instance].unit->SetParameter(ROOM_DRY, -10000);  // no dry signal
    return result;
}

ReverbI::Send * ReverbI::GetSend(u32 instance, u32 channel) {
    // After Release the sends are empty, so this check also gives null for a reverb that is not
    // initialised.
    if (instance >= MAX_REVERB_INSTANCES || channel >= m_instances[instance].sends.size()) return nullptr;
    return &m_instances[instance].sends[channel];
}

void ReverbI::SetZoneArea(const Coord3f & position, f32 minDistance, f32 maxDistance, f32 fadeRange) {
    m_position = position;
    m_minDistance = minDistance;
    m_maxDistance = maxDistance;
    m_fadeRange = fadeRange;
}

// Full strength up to the minimum distance, nothing from the maximum on, and a fade between them.
// With distances 10 and 40 and a fade range of 20, a listener at 20 has the fraction 0.5: the gain
// is 10^-1.5, about 0.032, and the blend weight 0.5. Without a fade range the strength stays full
// until the maximum distance.
void ReverbI::GetGainAt(const Coord3f & listener, f32 * gain, f32 * blendWeight) const {
    *gain = *blendWeight = 1;
    if (m_kind == REVERB_NO_ZONE) return;
    const f32 x = listener.x - m_position.x, y = listener.y - m_position.y, z = listener.z - m_position.z;
    const f32 distance = std::sqrt(x * x + y * y + z * z);
    if (distance <= m_minDistance) return;
    if (distance >= m_maxDistance)
        *gain = *blendWeight = 0;
    else if (m_fadeRange > 0) {
        const f32 fraction = (distance - m_minDistance) / m_fadeRange;
        *gain = std::pow(10.0f, -3 * fraction);  // up to -60 dB
        *blendWeight = std::max(1 - fraction, 0.0f);
    }
}

}  // namespace qmix
