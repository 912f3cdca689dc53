// Distance attenuation, sound cones and Doppler shift.
#include "base/rtl/rtlmath.h"
#include "qmix/system.h"
#include <algorithm>
#include <cmath>

namespace qmix {

constexpr f32 SOUND_SPEED = 340;  // metres per second

// Steps back along a constant velocity, so callers need only the current state and no stored
// history.
static Coord3f GetPreviousPosition(const Coord3f & position, const Coord3f & velocity, f32 seconds) {
    return {position.x - velocity.x * seconds, position.y - velocity.y * seconds,
            position.z - velocity.z * seconds};
}

// Interpolates linearly between neighbouring points, which must be in ascending order of distance.
// With points (10, 1) and (20, 0.5), distance 15 gives fraction 0.5 and gain 0.75. Past the last
// point its volume holds.
static f32 GetCustomGain(const RolloffPoint * points, u32 count, f32 distance) {
    if (!count) return 1;
    for (u32 i = 1; i < count; ++i) {
        if (distance >= points[i].distance) continue;
        const f32 fraction =
            (distance - points[i - 1].distance) / (points[i].distance - points[i - 1].distance);
        // Before the first point the fraction is negative; raising it to 0 holds the first volume.
        return points[i - 1].volume + std::max(fraction, 0.0f) * (points[i].volume - points[i - 1].volume);
    }
    return points[count - 1].volume;
}

static f32 GetDistanceGain(const ChannelSlot & channel, u32 mode, f32 distance) {
    const SoundI * const sound = channel.sound;
    if (mode & AUDIO_ROLLOFF_CUSTOM)
        return sound ? GetCustomGain(sound->rolloff, sound->rolloffCount, distance) : 1;
    const f32 min = channel.minDistance, max = channel.maxDistance;
    // std::clamp needs low <= high, so a maximum below the minimum is raised to it.
    f32 clampedDistance = std::clamp(distance, min, std::max(min, max));
    if (mode & AUDIO_ROLLOFF_LINEAR) return max > min ? (max - clampedDistance) / (max - min) : 1;
    // Rolloff scales only the part beyond the minimum: minimum 1, rolloff 2 and distance 3 give 1
    // + 2 * 2 = 5, so a gain of 0.2.
    if (clampedDistance > min) clampedDistance = min + channel.system->rolloff * (clampedDistance - min);
    return clampedDistance > min ? min / std::max(clampedDistance, 1e-6f) : 1;
}

static f32 GetConeGain(const ChannelSlot & channel, const Coord3f & toChannel, f32 distance,
                       bool rightHanded) {
    const SoundCone & cone = channel.cone;
    if ((cone.insideAngle >= 360 && cone.outsideAngle >= 360) || distance <= 0) return 1;
    Coord3f direction = channel.coneDirection;
    if (rightHanded) direction.z = -direction.z;
    // toChannel points from the listener to the channel, hence the minus. Only distance is divided
    // out, so the cone direction has to be a unit vector.
    const f32 cosine = std::clamp(-MathDot3(direction, toChannel) / distance, -1.0f, 1.0f);
    const f32 angle = (1 - cosine) * 180;  // roughly the full angle of a cone through the listener
    if (angle < cone.insideAngle) return 1;
    if (angle >= cone.outsideAngle) return cone.outsideVolume;
    // The two returns above leave only insideAngle <= angle < outsideAngle, so the divisor is
    // positive.
    const f32 fraction = (angle - cone.insideAngle) / (cone.outsideAngle - cone.insideAngle);
    return fraction * cone.outsideVolume + 1 - fraction;
}

// The nearest listener decides distance and gains. Without listeners the gains keep their earlier
// values, as does the pitch unless there is exactly one listener and Doppler is on.
void ChannelSlot::Update3D(u32 elapsedMs) {
    if (!Is3D()) return;
    const u32 mode = voices[0]->mode;
    const bool isRelative = mode & AUDIO_HEAD_RELATIVE,
               isRightHanded = system->flags & AUDIO_INIT_RIGHT_HANDED;
    listenerDistance = 1e9f;
    for (u32 i = 0; i < system->listenerCount; ++i) {
        const Listener & listener = system->listeners[i];
        Coord3f toChannel = isRelative ? position : MathSub3(position, listener.position);
        if (isRightHanded) toChannel.z = -toChannel.z;
        const f32 distance = std::sqrt(MathDot3(toChannel, toChannel));
        if (!(distance < listenerDistance)) continue;
        listenerDistance = distance;
        distanceGain = std::clamp(GetDistanceGain(*this, mode, distance), 0.0f, 1.0f);
        coneGain = GetConeGain(*this, toChannel, distance, isRightHanded);
        if (system->doppler <= 0 || system->listenerCount != 1) continue;
        // Zero or overlong intervals count as one second, which also keeps the division below
        // valid.
        const f32 seconds = elapsedMs >= 1 && elapsedMs <= 1000 ? static_cast<f32>(elapsedMs) / 1000 : 1;
        const Coord3f previousPosition = GetPreviousPosition(position, velocity, seconds);
        const Coord3f previousToChannel =
            isRelative ? previousPosition
                       : MathSub3(previousPosition,
                                  GetPreviousPosition(listener.position, listener.velocity, seconds));
        // Only lengths matter here, so the previous vector needs no z flip. Receding at 34 m/s
        // with a factor of 1 and one unit per metre gives pitch (340 - 34) / 340 = 0.9.
        const f32 recedingSpeed = (distance - std::sqrt(MathDot3(previousToChannel, previousToChannel))) /
                                  seconds * system->doppler;
        const f32 soundSpeed = SOUND_SPEED * system->unitsPerMetre;
        dopplerPitch = std::max((soundSpeed - recedingSpeed) / soundSpeed, 1e-6f);
    }
}

}  // namespace qmix
