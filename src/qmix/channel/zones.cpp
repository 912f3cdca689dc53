// The rooms of a system: one for all sounds, and zones around points, which blend where they meet.
#include "qmix/system.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace qmix {

// A room that is heard from now on: what plays sends to it.
AudioResult SystemI::ActivateReverb(ReverbI * room, u32 instance) {
    if (instance >= MAX_REVERB_INSTANCES) return RESULT_BAD_REVERB_INSTANCE;
    if (room->GetUnit(instance)) return RESULT_OK;
    if (!graph.IsOpen()) return RESULT_NOT_INITIALISED;
    const AudioResult result = room->CreateUnit(instance);
    if (result) return result;
    room->GetUnit(instance)->SetActive(true);
    graph.groups->AddInput(room->GetUnit(instance));
    for (ChannelSlot & channel : channels)
        if (channel.voiceCount) channel.SetVolume(channel.volume);
    return RESULT_OK;
}

AudioResult SystemI::SetReverbProperties(const ReverbProperties & properties) {
    const u32 instance = static_cast<u32>(properties.instance);
    if (instance >= MAX_REVERB_INSTANCES) return RESULT_BAD_REVERB_INSTANCE;
    if (properties.environment != REVERB_NO_ENVIRONMENT)
        if (const AudioResult result = ActivateReverb(&reverb, instance)) return result;
    return reverb.SetProperties(properties);
}

// As long as there is something to blend, sounds with a place are heard in the blend, and not in the room of all.
void SystemI::UpdateZonesActive() {
    bool isWanted = ambient.environment != REVERB_NO_ENVIRONMENT;
    for (const ReverbI * const zone : zones) isWanted |= zone->GetKind() == REVERB_ZONE_BLEND;
    if (std::exchange(zonesActive, isWanted) == isWanted || !initialised) return;
    if (!isWanted) reverb3d.SetProperties({});
    for (ChannelSlot & channel : channels)
        if (channel.voiceCount) channel.SetVolume(channel.volume);
}

AudioResult SystemI::Set3DAmbientProperties(const ReverbProperties & properties) {
    ambient = properties;
    UpdateZonesActive();
    return RESULT_OK;
}

AudioResult SystemI::CreateReverbZone(ReverbZoneKind kind, ReverbI ** zone) {
    if (!initialised) return RESULT_NOT_INITIALISED;
    if (!zone || kind == REVERB_NO_ZONE) return RESULT_BAD_ARGUMENT;
    *zone = new ReverbI;
    (*zone)->Init(this, kind);
    zones.LinkTail(*zone);
    if (kind == REVERB_ZONE_SEPARATE) return ActivateReverb(*zone, 0);
    UpdateZonesActive();
    return RESULT_OK;
}

void SystemI::ReleaseReverbZone(ReverbI * zone) {
    zone->Release();
    delete zone;
    UpdateZonesActive();
}

void SystemI::GetOcclusion(const Coord3f & listener, const Coord3f & source, f32 * direct, f32 * through) {
    geometry.GetOcclusion(listener, source, direct, through);
}

// Levels are added as they are heard, pitches by their ratio, all else as it is.
namespace {
struct Blend {
    static constexpr i32 ReverbProperties::* LEVELS[] = {
        &ReverbProperties::room, &ReverbProperties::roomHf, &ReverbProperties::roomLf,
        &ReverbProperties::reflections, &ReverbProperties::reverb};
    static constexpr f32 ReverbProperties::* VALUES[] = {&ReverbProperties::decayTime,
                                                         &ReverbProperties::decayHfRatio,
                                                         &ReverbProperties::reflectionsDelay,
                                                         &ReverbProperties::reverbDelay,
                                                         &ReverbProperties::roomRolloffFactor,
                                                         &ReverbProperties::diffusion,
                                                         &ReverbProperties::density};
    static constexpr f32 ReverbProperties::* PITCHES[] = {&ReverbProperties::hfReference,
                                                          &ReverbProperties::lfReference};

    f32 levels[std::size(LEVELS)] = {};
    f32 values[std::size(VALUES)] = {};
    f32 pitches[std::size(PITCHES)] = {};
    f32 total = 0;

    void Add(const ReverbProperties & p, f32 weight) {
        for (usize i = 0; i < std::size(LEVELS); ++i)
            levels[i] += weight * std::exp(static_cast<f32>(p.*LEVELS[i]) * 0.002f);
        for (usize i = 0; i < std::size(VALUES); ++i) values[i] += weight * p.*VALUES[i];
        for (usize i = 0; i < std::size(PITCHES); ++i)
            pitches[i] += weight * std::log(std::max(p.*PITCHES[i], 1.0f));
        total += weight;
    }
    ReverbProperties Finish() const {
        ReverbProperties p;
        p.environment = 0;
        for (usize i = 0; i < std::size(LEVELS); ++i)
            p.*LEVELS[i] =
                levels[i] > 0 ? static_cast<i32>(std::lround(500 * std::log(levels[i] / total))) : -10000;
        for (usize i = 0; i < std::size(VALUES); ++i) p.*VALUES[i] = values[i] / total;
        for (usize i = 0; i < std::size(PITCHES); ++i) p.*PITCHES[i] = std::exp(pitches[i] / total);
        return p;
    }
};
}  // namespace

void SystemI::UpdateZones() {
    Blend blend;
    const Coord3f & listener = listeners[0].position;
    for (ReverbI * const zone : zones) {
        f32 gain = 0, weight = 0, direct = 0, through = 0;
        zone->GetGainAt(listener, &gain, &weight);
        if (gain > 0) GetOcclusion(listener, zone->GetPosition(), &direct, &through);
        gain *= 1 - through;
        weight *= 1 - through;
        if (zone->GetKind() == REVERB_ZONE_SEPARATE && zone->listenerGain != gain) {
            zone->listenerGain = gain;
            for (ChannelSlot & channel : channels)
                if (channel.voiceCount && channel.Is3D()) channel.SetVolume(channel.volume);
        }
        ReverbProperties properties;
        zone->GetProperties(&properties);
        if (zone->GetKind() == REVERB_ZONE_BLEND && weight >= 0.001f) blend.Add(properties, weight);
    }
    if (!zonesActive) return;
    if (blend.total < 1) {
        ReverbProperties rest = ambient;
        if (ambient.environment == REVERB_NO_ENVIRONMENT) rest.room = -10000;
        blend.Add(rest, 1 - blend.total);
    }
    const ReverbProperties wanted = ClampReverb(blend.Finish());
    ReverbProperties now;
    reverb3d.GetProperties(&now);
    if (reverb3d.GetUnit(0) && !std::memcmp(&now, &wanted, sizeof(now))) return;
    if (!ActivateReverb(&reverb3d, 0)) reverb3d.SetProperties(wanted);
}

}  // namespace qmix
