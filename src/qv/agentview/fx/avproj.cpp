#include "qv/agentview/fx/avproj.h"
#include "base/archive/filepath.h"
#include "base/rtl/list.h"
#include "engine/gr/math/grvec.h"
#include "engine/map/map.h"
#include "qv/agentview/avkeys.h"
#include "qv/agentview/fx/avsound.h"
#include "qv/agentview/fx/avstreak.h"
#include "qv/const/consteffect.h"
#include <algorithm>
#include <cmath>

// z grows downward: a projectile rises while its speed along z is negative.
struct AvProjectile {
    HModel model = nullptr;
    Coord3f start;
    f32 flightSeconds;
    Coord2f velocity = {};
    f32 initialSpeedZ = 0;
    f32 gravity = 0;  // half of the acceleration; z points down
    f32 elapsedSeconds = 0;
    u32 streakClass = 0;
    bool isBackwards;
    TLink link = {};

    Coord3f PositionAt(f32 seconds) const {
        return {start.x + velocity.x * seconds, start.y + velocity.y * seconds,
                start.z + seconds * (initialSpeedZ + gravity * seconds)};
    }
};

static TList<AvProjectile, &AvProjectile::link> s_projectiles;
static u32 s_projectileCount;

// --- Arc ----------------------------------------------------------------------------------------------

static bool PlanArc(AvProjectile * projectile, const Coord3f & end) {
    constexpr f32 DEFAULT_GRAVITY = 720, MAX_GRAVITY = 7200, MAX_SPEED_Z = 5000,
                  MIN_DURATION_TO_CLEAR_TERRAIN = 0.25f;
    const Coord3f & start = projectile->start;
    TArray<Coord3f> ground;
    const Coord2f offset = {end.x - start.x, end.y - start.y};
    const f32 distance = std::hypot(offset.x, offset.y), duration = projectile->flightSeconds;
    if (!MapQueryTerrainLine({start.x, start.y}, {end.x, end.y}, &ground) || ground.IsEmpty()) return false;
    const f32 speed = distance / duration, targetDrop = std::min(ground.Top().z - start.z, end.z - start.z);
    projectile->gravity = DEFAULT_GRAVITY;  // half of the acceleration; z points down
    projectile->initialSpeedZ = targetDrop / duration - duration * projectile->gravity;
    // Raises the arc over each point of the terrain that it would cross.
    for (u32 i = 1; duration > MIN_DURATION_TO_CLEAR_TERRAIN && i + 1 < ground.Count(); ++i) {
        const f32 pointDistance = std::hypot(ground[i].x - start.x, ground[i].y - start.y),
                  pointDrop = ground[i].z - start.z;
        const f32 pointSeconds = pointDistance / speed,
                  divisor = (pointDistance - distance) * (pointDistance * duration);
        if (pointSeconds * (pointSeconds * projectile->gravity + projectile->initialSpeedZ) <= pointDrop ||
            divisor == 0)
            continue;  // The arc is above the terrain here.
        projectile->gravity = std::min(
            speed * (duration * (speed * pointDrop) - pointDistance * targetDrop) / divisor, MAX_GRAVITY);
        projectile->initialSpeedZ = targetDrop / duration - duration * projectile->gravity;
    }
    projectile->velocity = {offset.x / duration, offset.y / duration};
    return std::fabs(projectile->gravity) <= MAX_GRAVITY &&
           std::fabs(projectile->initialSpeedZ) <= MAX_SPEED_Z;
}

AvProjectile * AvProjCreate(u32 fileId, const Coord3f & start, const Coord3f & end, f32 flightSeconds,
                            bool isBackwards) {
    constexpr f32 MIN_DISTANCE = 12, MAX_DISTANCE = 5000;
    constexpr u32 MAX_PROJECTILES = 256;  // a minimised window draws no frames, so its projectiles never end
    const f32 distance = std::hypot(end.x - start.x, end.y - start.y);
    const FilePath path(fileId);
    // The negated conditions also reject NaN
    if (!(flightSeconds > 0 && distance >= MIN_DISTANCE && distance <= MAX_DISTANCE) ||
        !std::isfinite(start.z + end.z) || s_projectileCount >= MAX_PROJECTILES || !ModelPreload(path))
        return nullptr;
    AvProjectile trajectory = {.start = start, .flightSeconds = flightSeconds, .isBackwards = isBackwards};
    if (!PlanArc(&trajectory, end)) return nullptr;
    auto * projectile = new AvProjectile{.model = ModelLoad(path, start),
                                         .start = start,
                                         .flightSeconds = flightSeconds,
                                         .velocity = trajectory.velocity,
                                         .initialSpeedZ = trajectory.initialSpeedZ,
                                         .gravity = trajectory.gravity,
                                         .isBackwards = isBackwards};
    ModelSeqPlay(projectile->model, AV_SEQ_PROJECTILE, MODEL_PLAY_NO_BLEND | MODEL_PLAY_ONCE);
    s_projectiles.LinkTail(projectile);
    ++s_projectileCount;
    return projectile;
}

void AvProjSetStreak(AvProjectile * projectile, u32 streakClass) {
    if (VERIFY(streakClass < STREAK_CLASSES)) projectile->streakClass = streakClass;
}

// --- Flight -------------------------------------------------------------------------------------------

static void DestroyProjectile(AvProjectile * projectile) {
    HandleClose(projectile->model);
    delete projectile;
    --s_projectileCount;
}

static void UpdateTransform(const AvProjectile & projectile) {
    const f32 direction = projectile.isBackwards ? -1.0f : 1.0f;
    // Along the velocity. The factor 2 belongs to the derivative: the height changes by gravity * t * t.
    const Coord3f forward = MathNormalizeCopy(
        Coord3f{projectile.velocity.x, projectile.velocity.y,
                projectile.initialSpeedZ + 2 * projectile.gravity * projectile.elapsedSeconds} *
        direction);
    const Coord3f up = MathNormalizeCopy(Coord3f{forward.x * forward.z, forward.y * forward.z,
                                                 -(forward.x * forward.x + forward.y * forward.y)});
    const ModelOrientation orientation = ModelOrientationFromAxes(forward, up);
    ModelSetPosition(projectile.model, projectile.PositionAt(projectile.elapsedSeconds), orientation.forward,
                     orientation.up);
}

void AvProjAnimateAll(f32 seconds, TArray<HGrModel> * renderables) {
    constexpr f32 MAX_SOUND_DELAY = 1;  // seconds; after a long frame, a late sound would only confuse
    for (AvProjectile * projectile : s_projectiles) {
        const bool isFirstFrame = projectile->elapsedSeconds == 0;
        projectile->elapsedSeconds += seconds;
        if (projectile->elapsedSeconds > projectile->flightSeconds) {
            if (projectile->elapsedSeconds - projectile->flightSeconds < MAX_SOUND_DELAY)
                AvSoundPlayModelKey(projectile->model, AV_SOUND_IMPACT,
                                    projectile->PositionAt(projectile->flightSeconds));
            DestroyProjectile(projectile);
            continue;
        }
        UpdateTransform(*projectile);
        ModelAnimate(projectile->model, seconds, renderables);
        if (isFirstFrame && projectile->streakClass)
            AvStreakCreate(projectile->streakClass, projectile->model,
                           projectile->flightSeconds - projectile->elapsedSeconds);
    }
}

void AvProjShutdown() {
    while (AvProjectile * projectile = s_projectiles.Head()) DestroyProjectile(projectile);
}
