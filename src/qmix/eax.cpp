#include "qmix/eax.h"
#include <algorithm>

namespace qmix {

constexpr u32 DEVICE_FLAGS = 0xFF;

static u32 GetEnvironment(const ReverbProperties & p) { return static_cast<u32>(std::max(p.environment, 0)); }

Eax2Listener EaxToListener2(const ReverbProperties & properties) {
    return {properties.room,
            properties.roomHf,
            properties.roomRolloffFactor,
            properties.decayTime,
            properties.decayHfRatio,
            properties.reflections,
            properties.reflectionsDelay,
            properties.reverb,
            properties.reverbDelay,
            GetEnvironment(properties),
            properties.environmentSize,
            properties.environmentDiffusion,
            properties.airAbsorptionHf,
            properties.flags & DEVICE_FLAGS};
}

EaxReverb EaxToReverb(const ReverbProperties & properties) {
    return {GetEnvironment(properties),
            properties.environmentSize,
            properties.environmentDiffusion,
            properties.room,
            properties.roomHf,
            properties.roomLf,
            properties.decayTime,
            properties.decayHfRatio,
            properties.decayLfRatio,
            properties.reflections,
            properties.reflectionsDelay,
            properties.reflectionsPan,
            properties.reverb,
            properties.reverbDelay,
            properties.reverbPan,
            properties.echoTime,
            properties.echoDepth,
            properties.modulationTime,
            properties.modulationDepth,
            properties.airAbsorptionHf,
            properties.hfReference,
            properties.lfReference,
            properties.roomRolloffFactor,
            properties.flags & DEVICE_FLAGS};
}

Eax2Buffer EaxToBuffer2(const ReverbChannelProperties & properties) {
    return {properties.direct,
            properties.directHf,
            properties.room,
            properties.roomHf,
            properties.roomRolloffFactor,
            properties.obstruction,
            properties.obstructionLfRatio,
            properties.occlusion,
            properties.occlusionLfRatio,
            properties.occlusionRoomRatio,
            properties.outsideVolumeHf,
            properties.airAbsorptionFactor,
            properties.flags};
}

}  // namespace qmix
