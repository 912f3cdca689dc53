// The reverbs of a system: a global one, and zones around points, which are blended where they overlap.
#include "qmix/system.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace qmix {

// Creates the reverb's unit; playing channels then send to it.
AudioResult SystemI::ActivateReverb(ReverbI * target, u32 instance) {
    if (instance >= MAX_REVERB_INSTANCES) return RESULT_BAD_REVERB_INSTANCE;
    // Lets callers ask for the unit before each change: if it exists, nothing is connected twice.
    if (target->GetUnit(instance)) return RESULT_OK;
    if (!graph.IsOpen()) return RESULT_NOT_INITIALISED;
    const AudioResult result = target->CreateUnit(instance);
    if (result) return result;
    target->GetUnit(instance)->SetActive(true);
    graph.groups->AddInput(target->GetUnit(instance));
    // The unit must exist and be connected by now, as the channels connect their sends to it here.
    for (ChannelSlot & channel : channels)
        if (channel.voiceCount) channel.SetVolume(channel.volume);  // also updates its reverb sends
    return RESULT_OK;
}

AudioResult SystemI::SetReverbProperties(const ReverbProperties & properties) {
    // A negative instance becomes a huge unsigned number, -1 for example 4294967295, so the single
    // comparison below rejects it too.
    const u32 instance = static_cast<u32>(properties.instance);
    if (instance >= MAX_REVERB_INSTANCES) return RESULT_BAD_REVERB_INSTANCE;
    // Turning off a reverb that was never used needs no unit; the properties are then only stored.
    if (properties.environment != REVERB_NO_ENVIRONMENT)
        if (const AudioResult result = ActivateReverb(&reverb, instance)) return result;
    return reverb.SetProperties(properties);
}

// While there is an ambient reverb or a zone to blend, 3D sounds send to the blend instead of the global reverb.
void SystemI::UpdateZonesActive() {
    bool isActive = ambient.environment != REVERB_NO_ENVIRONMENT;
    for (const ReverbI * const zone : zones) isActive |= zone->GetKind() == REVERB_ZONE_BLEND;
    // The new state is stored in any case, even before initialisation, but the channels are
    // updated only when it changes.
    if (std::exchange(zonesActive, isActive) == isActive || !initialised) return;
    // UpdateZones no longer writes to reverb3d while the zones are inactive, so the last blend has
    // to be replaced here.
    if (!isActive) reverb3d.SetProperties({});
    for (ChannelSlot & channel : channels)
        if (channel.voiceCount) channel.SetVolume(channel.volume);  // also updates its reverb sends
}

AudioResult SystemI::Set3DAmbientProperties(const ReverbProperties & properties) {
    // Only stored here; UpdateZones mixes it into the blend.
    ambient = properties;
    UpdateZonesActive();
    return RESULT_OK;
}

AudioResult SystemI::CreateReverbZone(ReverbZoneKind kind, ReverbI ** zone) {
    if (!initialised) return RESULT_NOT_INITIALISED;
    // REVERB_NO_ZONE is the kind of a reverb without a position, for which GetGainAt returns full
    // strength everywhere.
    if (!zone || kind == REVERB_NO_ZONE) return RESULT_BAD_ARGUMENT;
    *zone = new ReverbI;
    (*zone)->Init(this, kind);
    zones.LinkTail(*zone);
    // A separate zone has its own unit and does not count in UpdateZonesActive, so that call is
    // not needed.
    if (kind == REVERB_ZONE_SEPARATE) return ActivateReverb(*zone, ZONE_INSTANCE);
    UpdateZonesActive();
    return RESULT_OK;
}

void SystemI::ReleaseReverbZone(ReverbI * zone) {
    // Also unlinks the zone, so that UpdateZonesActive no longer finds it in the list after the
    // delete.
    zone->Release();
    delete zone;
    UpdateZonesActive();
}

void SystemI::GetOcclusion(const Coord3f & listener, const Coord3f & source, f32 * direct,
                           f32 * reverbOcclusion) {
    geometry.GetOcclusion(listener, source, direct, reverbOcclusion);
}

// Levels are averaged as gains, frequencies logarithmically, all other values linearly.
namespace {
// Collects weighted sums of several reverbs and turns them into one average. ToProperties divides
// by the total weight, so something with a positive weight must have been added first.
struct ReverbBlend {
    static constexpr i32 ReverbProperties::* LEVEL_FIELDS[] = {
        &ReverbProperties::room, &ReverbProperties::roomHf, &ReverbProperties::roomLf,
        &ReverbProperties::reflections, &ReverbProperties::reverb};
    static constexpr f32 ReverbProperties::* LINEAR_FIELDS[] = {&ReverbProperties::decayTime,
                                                                &ReverbProperties::decayHfRatio,
                                                                &ReverbProperties::reflectionsDelay,
                                                                &ReverbProperties::reverbDelay,
                                                                &ReverbProperties::roomRolloffFactor,
                                                                &ReverbProperties::diffusion,
                                                                &ReverbProperties::density};
    static constexpr f32 ReverbProperties::* FREQUENCY_FIELDS[] = {&ReverbProperties::hfReference,
                                                                   &ReverbProperties::lfReference};

    f32 levels[std::size(LEVEL_FIELDS)] = {};
    f32 values[std::size(LINEAR_FIELDS)] = {};
    f32 frequencies[std::size(FREQUENCY_FIELDS)] = {};
    f32 totalWeight = 0;

    void AddWeighted(const ReverbProperties & properties, f32 weight) {
        // Equal weights of 0 and -1000 give (1 + 0.135) / 2 = 0.568, which ToProperties turns back
        // into about -283 instead of the linear -500.
        for (usize i = 0; i < std::size(LEVEL_FIELDS); ++i)
            // Louder levels count more.
            levels[i] += weight * std::exp(static_cast<f32>(properties.*LEVEL_FIELDS[i]) * 0.002f);
        for (usize i = 0; i < std::size(LINEAR_FIELDS); ++i)
            values[i] += weight * properties.*LINEAR_FIELDS[i];
        // In logarithms the middle of 1000 and 4000 Hz is 2000 Hz, not 2500. The lower limit of 1
        // keeps the logarithm defined.
        for (usize i = 0; i < std::size(FREQUENCY_FIELDS); ++i)
            frequencies[i] += weight * std::log(std::max(properties.*FREQUENCY_FIELDS[i], 1.0f));
        totalWeight += weight;
    }
    ReverbProperties ToProperties() const {
        // The inverse of the functions in AddWeighted.
        ReverbProperties properties;
        // Fields that are in none of the three tables keep their defaults in the blend.
        properties.environment = 0;
        // The factor 500 is the inverse of 0.002. A sum of 0 has no logarithm and becomes the
        // lowest level.
        for (usize i = 0; i < std::size(LEVEL_FIELDS); ++i)
            properties.*LEVEL_FIELDS[i] =
                levels[i] > 0 ? static_cast<i32>(std::lround(500 * std::log(levels[i] / totalWeight)))
                              : -10000;
        for (usize i = 0; i < std::size(LINEAR_FIELDS); ++i)
            properties.*LINEAR_FIELDS[i] = values[i] / totalWeight;
        for (usize i = 0; i < std::size(FREQUENCY_FIELDS); ++i)
            properties.*FREQUENCY_FIELDS[i] = std::exp(frequencies[i] / totalWeight);
        return properties;
    }
};
}  // namespace

// Computes what the first listener hears of each zone. Separate zones get a new gain for their
// sends, while blended zones are averaged with the ambient reverb into reverb3d.
void SystemI::UpdateZones() {
    ReverbBlend blend;
    const Coord3f & listener = listeners[0].position;
    for (ReverbI * const zone : zones) {
        f32 gain = 0, weight = 0, directOcclusion = 0, reverbOcclusion = 0;
        zone->GetGainAt(listener, &gain, &weight);
        // Out of range, both occlusions stay 0 and the geometry is not queried.
        if (gain > 0) GetOcclusion(listener, zone->GetPosition(), &directOcclusion, &reverbOcclusion);
        gain *= 1 - reverbOcclusion;
        weight *= 1 - reverbOcclusion;
        // Updating all 3D channels is only worthwhile when the gain has changed.
        if (zone->GetKind() == REVERB_ZONE_SEPARATE && zone->listenerGain != gain) {
            zone->listenerGain = gain;
            for (ChannelSlot & channel : channels)
                if (channel.voiceCount && channel.Is3D()) channel.SetVolume(channel.volume);
        }
        ReverbProperties properties;
        zone->GetProperties(&properties);
        if (zone->GetKind() == REVERB_ZONE_BLEND && weight >= 0.001f) blend.AddWeighted(properties, weight);
    }
    // Separate zones work without a blend, so this test has to follow the loop.
    if (!zonesActive) return;
    // The ambient reverb fills the weight that the zones leave: zones with 0.3 in total leave it
    // 0.7. From a total of 1 it drops out, and two zones with 0.8 each count half.
    if (blend.totalWeight < 1) {
        ReverbProperties remainder = ambient;
        // Without an ambient reverb the rest is silence, so the blend gets quieter as the listener
        // leaves a zone. A zone with room level 0 and weight 0.5 yields about -347.
        if (ambient.environment == REVERB_NO_ENVIRONMENT) remainder.room = -10000;
        blend.AddWeighted(remainder, 1 - blend.totalWeight);
    }
    // SetProperties stores clamped values, so the blend has to be clamped before the comparison,
    // or an out-of-range value would look like a change each time.
    const ReverbProperties blended = ClampReverb(blend.ToProperties());
    ReverbProperties current;
    reverb3d.GetProperties(&current);
    if (reverb3d.GetUnit(0) && !std::memcmp(&current, &blended, sizeof(current))) return;
    // The unit must exist first, because only SetProperties hands it the parameters.
    if (!ActivateReverb(&reverb3d, ZONE_INSTANCE)) reverb3d.SetProperties(blended);
}

}  // namespace qmix
