#include "qmix/eax.h"
#include <algorithm>

namespace qmix {

constexpr u32 DEVICE_FLAGS = 0xFF;

static u32 GetEnvironment(const ReverbProperties & p) { return static_cast<u32>(std::max(p.environment, 0)); }

Eax2Listener EaxToListener2(const ReverbProperties & p) {
    return {p.room,
            p.roomHf,
            p.roomRolloffFactor,
            p.decayTime,
            p.decayHfRatio,
            p.reflections,
            p.reflectionsDelay,
            p.reverb,
            p.reverbDelay,
            GetEnvironment(p),
            p.environmentSize,
            p.environmentDiffusion,
            p.airAbsorptionHf,
            p.flags & DEVICE_FLAGS};
}

EaxReverb EaxToReverb(const ReverbProperties & p) {
    return {GetEnvironment(p),
            p.environmentSize,
            p.environmentDiffusion,
            p.room,
            p.roomHf,
            p.roomLf,
            p.decayTime,
            p.decayHfRatio,
            p.decayLfRatio,
            p.reflections,
            p.reflectionsDelay,
            p.reflectionsPan,
            p.reverb,
            p.reverbDelay,
            p.reverbPan,
            p.echoTime,
            p.echoDepth,
            p.modulationTime,
            p.modulationDepth,
            p.airAbsorptionHf,
            p.hfReference,
            p.lfReference,
            p.roomRolloffFactor,
            p.flags & DEVICE_FLAGS};
}

Eax2Buffer EaxToBuffer2(const ReverbChannelProperties & p) {
    return {p.direct,
            p.directHf,
            p.room,
            p.roomHf,
            p.roomRolloffFactor,
            p.obstruction,
            p.obstructionLfRatio,
            p.occlusion,
            p.occlusionLfRatio,
            p.occlusionRoomRatio,
            p.outsideVolumeHf,
            p.airAbsorptionFactor,
            p.flags};
}

}  // namespace qmix
