// reverb.h - what a room does to sound, and how much of each channel it gets.
//
// Levels are in hundredths of a decibel, -10000 for silence. The same records go to the library's own reverb
// and to devices that have one (eax.h).
#pragma once
#include "base/rtl/list.h"
#include "qmix/qmix.h"
#include <vector>

namespace qmix {

class DSPI;
class DSPConnection;

constexpr u32 MAX_REVERB_INSTANCES = 4;  // rooms at once
constexpr i32 REVERB_NO_ENVIRONMENT = -1;

struct ReverbProperties {  // as it is when nothing echoes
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

ReverbProperties ClampReverb(ReverbProperties properties);  // each value between its ends

// Which instances a channel is heard in; without any, the first. The lowest three bits are the device's.
constexpr u32 REVERB_CHANNEL_INSTANCE0 = 0x8;  // and each next bit the next instance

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
    REVERB_NO_ZONE,        // heard everywhere
    REVERB_ZONE_SEPARATE,  // has a reverb of its own
    REVERB_ZONE_BLEND,     // is mixed with the others near the listener
};

// A reverb of the system: everywhere, or around a point.
class ReverbI {
public:
    AudioResult Init(SystemI * system, ReverbZoneKind kind);
    void Release();
    AudioResult SetProperties(const ReverbProperties & properties);  // clamps each value
    AudioResult GetProperties(ReverbProperties * properties) const;  // of the instance that it names
    AudioResult CreateUnit(u32 instance);                            // nothing is heard before

    // What one channel sends to an instance: its voice connects itself, and sets the gain.
    struct Send {
        ReverbChannelProperties properties;
        DSPConnection * connection = nullptr;
        f32 gain = 0;
    };
    Send * GetSend(u32 instance, u32 channel);  // null outside of both
    DSPI * GetUnit(u32 instance) const {
        return instance < MAX_REVERB_INSTANCES ? m_instances[instance].unit : nullptr;
    }

    ReverbZoneKind GetKind() const { return m_kind; }
    const Coord3f & GetPosition() const { return m_position; }
    void SetPlace(const Coord3f & position, f32 minDistance, f32 maxDistance, f32 fadeRange);
    // gain: of its sound at the listener; weight: among the zones that are blended.
    void GetGainAt(const Coord3f & listener, f32 * gain, f32 * weight) const;

    TLink link;            // the system's zones
    f32 listenerGain = 1;  // of its sound at the listener, since the last update

private:
    struct Instance {
        DSPI * unit = nullptr;
        std::vector<Send> sends;  // one a channel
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
