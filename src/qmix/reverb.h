// reverb.h - reverb settings, and the signal that each channel sends to a reverb.
//
// Levels are in millibels (0.01 dB), -10000 is silence. The library's own reverb and devices with one (eax.h) use the
// same records.
#pragma once
#include "base/rtl/list.h"
#include "qmix/qmix.h"
#include <vector>

namespace qmix {

class DSPI;
class DSPConnection;

constexpr u32 MAX_REVERB_INSTANCES = 4;
constexpr u32 ZONE_INSTANCE = 0;  // a zone has a single reverb
constexpr i32 REVERB_NO_ENVIRONMENT = -1;

struct ReverbProperties {  // the defaults are inaudible
    i32 instance = 0;
    i32 environment = REVERB_NO_ENVIRONMENT;
    f32 environmentSize = 7.5f;
    f32 environmentDiffusion = 1;
    i32 room = -10000;
    i32 roomHf = -10000;
    i32 roomLf = 0;
    f32 decayTime = 1;
    f32 decayHfRatio = 1;
    f32 decayLfRatio = 1;
    i32 reflections = -2602;
    f32 reflectionsDelay = 0.007f;
    Coord3f reflectionsPan = {};
    i32 reverb = 200;
    f32 reverbDelay = 0.011f;
    Coord3f reverbPan = {};
    f32 echoTime = 0.25f;
    f32 echoDepth = 0;
    f32 modulationTime = 0.25f;
    f32 modulationDepth = 0;
    f32 airAbsorptionHf = -5;
    f32 hfReference = 5000;
    f32 lfReference = 250;
    f32 roomRolloffFactor = 0;
    f32 diffusion = 0;
    f32 density = 0;
    u32 flags = 0x33F;
};

ReverbProperties ClampReverb(ReverbProperties properties);

// Flags of a channel: the reverb instances that it sends to; none: the first one. The lowest three bits are for
// devices.
constexpr u32 REVERB_CHANNEL_INSTANCE0 = 0x8;  // the following bits: the other instances

struct ReverbChannelProperties {
    i32 direct = 0;
    i32 directHf = 0;
    i32 room = 0;
    i32 roomHf = 0;
    i32 obstruction = 0;
    f32 obstructionLfRatio = 0;
    i32 occlusion = 0;
    f32 occlusionLfRatio = 0.25f;
    f32 occlusionRoomRatio = 1.5f;
    f32 occlusionDirectRatio = 1;
    i32 exclusion = 0;
    f32 exclusionLfRatio = 1;
    i32 outsideVolumeHf = 0;
    f32 dopplerFactor = 0;
    f32 rolloffFactor = 0;
    f32 roomRolloffFactor = 0;
    f32 airAbsorptionFactor = 1;
    u32 flags = 15;
};

enum ReverbZoneKind : u32 {
    REVERB_NO_ZONE,        // applies everywhere
    REVERB_ZONE_SEPARATE,  // has its own reverb
    REVERB_ZONE_BLEND,     // is blended with the other zones near the listener
};

// A reverb of the system: a global one, or a zone around a point.
class ReverbI {
public:
    AudioResult Init(SystemI * system, ReverbZoneKind kind);
    void Release();
    AudioResult SetProperties(const ReverbProperties & properties);  // clamps each value
    // properties->instance selects the instance
    AudioResult GetProperties(ReverbProperties * properties) const;
    AudioResult CreateUnit(u32 instance);  // the instance is inaudible without its unit

    // Input of one channel to an instance. The channel's voice creates the connection and sets the gain.
    struct Send {
        ReverbChannelProperties properties;
        DSPConnection * connection = nullptr;
        f32 gain = 0;
    };
    Send * GetSend(u32 instance, u32 channel);  // null: no such instance or channel
    DSPI * GetUnit(u32 instance) const {
        return instance < MAX_REVERB_INSTANCES ? m_instances[instance].unit : nullptr;
    }

    ReverbZoneKind GetKind() const { return m_kind; }
    const Coord3f & GetPosition() const { return m_position; }
    void SetZoneArea(const Coord3f & position, f32 minDistance, f32 maxDistance, f32 fadeRange);
    // gain: reverb level at the listener; weight: fraction in the blend of zones.
    void GetGainAt(const Coord3f & listener, f32 * gain, f32 * blendWeight) const;

    TLink link;            // in the system's list of zones
    f32 listenerGain = 1;  // reverb level at the listener, as of the last update

private:
    struct Instance {
        DSPI * unit = nullptr;
        std::vector<Send> sends;  // one per channel
        ReverbProperties properties;
    };
    SystemI * m_system = nullptr;
    Instance m_instances[MAX_REVERB_INSTANCES];
    ReverbZoneKind m_kind = REVERB_NO_ZONE;
    Coord3f m_position = {};
    f32 m_minDistance = 0;
    f32 m_maxDistance = 0;
    f32 m_fadeRange = 0;
};

}  // namespace qmix
