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

// z grows downward: a missile climbs while its speed along z is below 0.
struct AvProjectile {
    HModel model = nullptr;
    Coord3f start;
    f32 seconds;
    Coord2f velocity = {};
    f32 climb = 0;  // speed along z at the start
    f32 gravity = 0;
    f32 age = 0;
    u32 streakClass = 0;
    bool isBackwards;
    TLink link = {};

    Coord3f At(f32 t) const {
        return {start.x + velocity.x * t, start.y + velocity.y * t, start.z + t * (climb + gravity * t)};
    }
};

static TList<AvProjectile, &AvProjectile::link> s_projectiles;
static u32 s_count;  // of them

// --- The arc ------------------------------------------------------------------------------------------

// Raises the arc over each point of the ground that it would run through. False: none is sensible.
static bool PlanArc(AvProjectile * missile, const Coord3f & end) {
    constexpr f32 USUAL_GRAVITY = 720, MOST_GRAVITY = 7200, MOST_CLIMB = 5000, SHORT_FLIGHT = 0.25f;
    const Coord3f & start = missile->start;
    TArray<Coord3f> ground;
    const Coord2f across = {end.x - start.x, end.y - start.y};
    const f32 distance = std::hypot(across.x, across.y), time = missile->seconds;
    if (!MapQueryTerrainLine({start.x, start.y}, {end.x, end.y}, &ground) || ground.IsEmpty()) return false;
    const f32 speed = distance / time, drop = std::min(ground.Top().z - start.z, end.z - start.z);
    missile->gravity = USUAL_GRAVITY;
    missile->climb = drop / time - time * missile->gravity;
    for (u32 i = 1; time > SHORT_FLIGHT && i + 1 < ground.Count(); ++i) {
        const f32 d = std::hypot(ground[i].x - start.x, ground[i].y - start.y), z = ground[i].z - start.z;
        const f32 t = d / speed, scale = (d - distance) * (d * time);
        if (t * (t * missile->gravity + missile->climb) <= z || scale == 0) continue;
        missile->gravity = std::min(speed * (time * (speed * z) - d * drop) / scale, MOST_GRAVITY);
        missile->climb = drop / time - time * missile->gravity;
    }
    missile->velocity = {across.x / time, across.y / time};
    return std::fabs(missile->gravity) <= MOST_GRAVITY && std::fabs(missile->climb) <= MOST_CLIMB;
}

AvProjectile * AvProjCreate(u32 fileId, const Coord3f & start, const Coord3f & end, f32 seconds,
                            bool isBackwards) {
    constexpr f32 NEAREST = 12, FARTHEST = 5000;
    constexpr u32 MOST = 256;  // they fly with the pictures: in a window that is minimised they would pile up
    const f32 distance = std::hypot(end.x - start.x, end.y - start.y);
    const FilePath path(fileId);
    // Written so that what is no number is refused
    if (!(seconds > 0 && distance >= NEAREST && distance <= FARTHEST) || !std::isfinite(start.z + end.z) ||
        s_count >= MOST || !ModelPreload(path))
        return nullptr;
    AvProjectile missile = {.start = start, .seconds = seconds, .isBackwards = isBackwards};
    if (!PlanArc(&missile, end)) return nullptr;
    auto * flying = new AvProjectile{.model = ModelLoad(path, start, 0),
                                     .start = start,
                                     .seconds = seconds,
                                     .velocity = missile.velocity,
                                     .climb = missile.climb,
                                     .gravity = missile.gravity,
                                     .isBackwards = isBackwards};
    ModelSeqPlay(flying->model, AV_SEQ_PROJECTILE, MODEL_PLAY_NO_BLEND | MODEL_PLAY_ONCE);
    s_projectiles.LinkTail(flying);
    ++s_count;
    return flying;
}

void AvProjSetStreak(AvProjectile * projectile, u32 streakClass) {
    if (VERIFY(streakClass < STREAK_CLASSES)) projectile->streakClass = streakClass;
}

// --- The flight ---------------------------------------------------------------------------------------

static void Remove(AvProjectile * missile) {
    HandleClose(missile->model);
    delete missile;
    --s_count;
}

static void Place(const AvProjectile & missile) {  // its nose along the way
    const f32 sign = missile.isBackwards ? -1.0f : 1.0f;
    const Coord3f nose = MathNormalizeCopy(
        Coord3f{missile.velocity.x, missile.velocity.y, missile.climb + 2 * missile.gravity * missile.age} *
        sign);
    const Coord3f up =
        MathNormalizeCopy(Coord3f{nose.x * nose.z, nose.y * nose.z, -(nose.x * nose.x + nose.y * nose.y)});
    const ModelRows rows = ModelRowsFromAxes(nose, up);
    ModelSetPosition(missile.model, missile.At(missile.age), rows.forward, rows.up);
}

void AvProjAnimateAll(f32 seconds, TArray<HGrModel> * renderables) {
    constexpr f32 LATE = 1;  // then nobody would understand the sound
    for (AvProjectile * missile : s_projectiles) {
        const bool isFirst = missile->age == 0;
        missile->age += seconds;
        if (missile->age > missile->seconds) {
            if (missile->age - missile->seconds < LATE)
                AvSoundPlayModelKey(missile->model, AV_SOUND_IMPACT, missile->At(missile->seconds), false);
            Remove(missile);
            continue;
        }
        Place(*missile);
        ModelAnimate(missile->model, seconds, renderables, 0);
        if (isFirst && missile->streakClass)
            AvStreakCreate(missile->streakClass, missile->model, missile->seconds - missile->age);
    }
}

void AvProjShutdown() {
    while (AvProjectile * missile = s_projectiles.Head()) Remove(missile);
}
