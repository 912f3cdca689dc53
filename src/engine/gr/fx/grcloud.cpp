#include "engine/gr/fx/grcloud.h"
#include "base/rtl/prop.h"
#include "engine/gr/core/grperf.h"
#include "engine/gr/fx/grcloudint.h"
#include "engine/gr/math/grfvf.h"
#include "engine/gr/view/grtrans.h"

static constexpr u32 MAX_PARTICLES = GR_MAX_VERTICES / 4;

// --- The way of an emitter between two frames -----------------------------------------------------------

struct GrHermite {  // from one point to another, with the velocities that it has there
    Coord3f c0, c1, c2, c3;

    GrHermite(const Coord3f & p0, const Coord3f & p1, const Coord3f & t0, const Coord3f & t1)
        : c0(p0), c1(t0), c2((p1 - p0) * 3 - t0 * 2 - t1), c3((p0 - p1) * 2 + t0 + t1) {}
    Coord3f At(f32 s) const { return ((c3 * s + c2) * s + c1) * s + c0; }
    Coord3f SpeedAt(f32 s) const { return (c3 * (3 * s) + c2 * 2) * s + c1; }
};

// --- Particles --------------------------------------------------------------------------------------

GrCloud::GrCloud(const GrCloudDef & def, GrCloud * rebirth)
    : GrDynamicGeometry(def.transform), m_force(def.force), m_acceleration(def.acceleration),
      m_drag(def.drag), m_lifetime(def.lifetime), m_flags(def.flags), m_size(def.size), m_rebirth(rebirth) {
    if (m_flags & GR_CLOUD_FLAT_QUADS) m_flags |= GR_CLOUD_QUAD_GEOMETRY;
    m_colors.Add(0xFFFFFFFF);
}

void GrCloud::Step(u32 first, f32 seconds, GrEffectBox * box) {
    for (u32 i = m_particles.Count(); i-- > first;) {
        GrCloudParticle & particle = m_particles.Data()[i];
        const Coord3f position = particle.position;
        const Coord3f velocity = particle.velocity;
        particle.age += seconds;
        bool isAlive = !(particle.lifetime < particle.age);
        if (isAlive) {
            const Coord3f change = (particle.acceleration - velocity * m_drag) * seconds;
            particle.position = position + (velocity + change * 0.5f) * seconds;
            particle.velocity = velocity + change;
            isAlive = obstacles.IsEmpty() || Collide(&particle, seconds, position, velocity);
        }
        if (isAlive)
            box->Add(particle.position);
        else
            m_particles.DeleteUnordered(i);  // the last one comes in its place, and has had its step
    }
}

static void RemovePart(Coord3f * v, const Coord3f & n, f32 times) { *v = *v - n * (MathDot3(n, *v) * times); }

bool GrCloud::Collide(GrCloudParticle * particle, f32 seconds, const Coord3f & oldPosition,
                      Coord3f oldVelocity) const {
    Coord3f & position = particle->position;
    Coord3f & velocity = particle->velocity;
    for (const GrCloudObstacle & obstacle : obstacles) {
        const Coord3f & n = obstacle.plane.n;
        const f32 now = MathDot3(n, position) + obstacle.plane.d;
        const f32 before = MathDot3(n, oldPosition) + obstacle.plane.d;
        if (now > 0 || !(before > 0)) continue;  // only the way out of the free side counts
        if (obstacle.type == GR_CLOUD_OBSTACLE_KILL) return false;

        const f32 share = before / (before - now);
        position = oldPosition * (1 - share) + position * share;
        velocity = oldVelocity * (1 - share) + velocity * share;
        if (MathDot3(n, position + velocity) + obstacle.plane.d > 0) {
            RemovePart(&velocity, n, 1);
            RemovePart(&particle->acceleration, n, 1);
            RemovePart(&oldVelocity, n, 1);
        }
        if (obstacle.type == GR_CLOUD_OBSTACLE_STICK) {
            velocity = particle->acceleration = oldVelocity = {};
            continue;
        }
        if (obstacle.type == GR_CLOUD_OBSTACLE_BOUNCE) {
            RemovePart(&velocity, n, 2);
            RemovePart(&oldVelocity, n, 2);
        }
        velocity = velocity * (1 - obstacle.friction);
        oldVelocity = oldVelocity * (1 - obstacle.friction);
        position = position + velocity * (seconds * (1 - share));
    }
    return true;
}

// --- Emitters -----------------------------------------------------------------------------------------

u32 GrCloud::AddEmitter(const GrCloudEmitterDef & def) {
    static constexpr f32 MOST_RESERVED = 128;
    if (!VERIFY(def.period > 0) || !VERIFY(def.mass[0] > 0) || !VERIFY(def.shape < GR_CLOUD_SHAPES))
        return GR_CLOUD_NO_EMITTER;
    // More than this could not be drawn.
    const f32 period = std::max(def.period, MaxLife() / MAX_PARTICLES);
    emitters.push_back({def.shape, period, period, GrRange(def.extent), def.velocity, GrRange(def.inherit),
                        GrRange(def.offsetSpeed), GrRange(def.randomVelocity), GrRange(def.mass)});
    f32 reserved = 0;
    for (const GrCloudEmitter & emitter : emitters)
        reserved += std::min(MOST_RESERVED, MaxLife() / emitter.period + 1);
    m_particles.Reserve(m_particles.Count() + static_cast<u32>(reserved));
    return static_cast<u32>(emitters.size() - 1);
}

struct GrCloudPoints {  // the vertices of a model's part, one at a time in its current pose
    struct Point {
        Coord3f at;
        Coord3f normal;
    };
    const GrGeoset * geoset = nullptr;
    TArray<GrMatrix> matrices;

    explicit GrCloudPoints(const GrCloudEmitter & emitter) {
        if (emitter.shape != GR_CLOUD_SHAPE_MODEL || !emitter.model || emitter.submodels.IsEmpty()) return;
        const u32 submodel = emitter.submodels[EffectRandom() % emitter.submodels.Count()];
        GrModel * model = emitter.model.Get();
        GrSubmodel * part = model->Submodel(submodel);
        if (!part || !part->geoset || !part->geoset->Data().vertexTotal) return;
        geoset = part->geoset.Get();
        model->UpdateCombiner().GetMatrices(submodel, &matrices);
    }
    Point Get(u32 index) const {
        const GrGeosetData & data = geoset->Data();
        Point point = {};
        ConvertFvf(&point, 0, GR_FVF_POSITION | GR_FVF_NORMAL,
                   data.vertices.Data() + usize{index} * data.stride, data.fvf, 1, matrices.Data(), true);
        return point;
    }
};

// Where a particle starts, as an offset from the emitter's way. `start` is that way's point.
static Coord3f PlaceParticle(const GrCloudEmitter & emitter, const GrCloudPoints & points, Coord3f * start) {
    const auto & m = emitter.transform.m;
    const Coord3f x = {m[0][0], m[0][1], m[0][2]};
    const Coord3f y = {m[1][0], m[1][1], m[1][2]};
    const bool isOff = emitter.extent.IsOff();
    if (points.geoset) {
        const GrCloudPoints::Point point = points.Get(EffectRandom() % points.geoset->Data().vertexTotal);
        *start = point.at;
        return isOff ? Coord3f{} : GrRangeRandomVectorHemisphere(emitter.extent, point.normal);
    }
    if (isOff) return {};
    switch (emitter.shape) {
    case GR_CLOUD_SHAPE_DISC: {
        const Coord2f offset = GrRangeRandomOnRing(emitter.extent);
        return x * offset.x + y * offset.y;
    }
    case GR_CLOUD_SHAPE_LINE: return x * GrRangeRandom(emitter.extent);
    case GR_CLOUD_SHAPE_MODEL: return {};
    case GR_CLOUD_SHAPE_RECT: {
        const f32 a = (EffectRandomUnit() - 0.5f) * 2;
        const f32 b = (EffectRandomUnit() - 0.5f) * 2;
        return x * ((emitter.extent.min + emitter.extent.span) * a) + y * (emitter.extent.min * b);
    }
    case GR_CLOUD_SHAPE_BALL: return GrRangeRandomVector(emitter.extent);
    default: ASSERT_NO_CASE(emitter.shape);
    }
}

// share: how much of the frame had passed at its birth. The order of the random draws is part of the picture.
GrCloudParticle GrCloud::Bear(const GrCloudEmitter & emitter, const GrCloudPoints & points,
                              const GrHermite & way, f32 share, f32 seconds) const {
    Coord3f start = way.At(share);
    const Coord3f offset = PlaceParticle(emitter, points, &start);
    Coord3f velocity = emitter.velocity;
    if (!emitter.inherit.IsOff())
        velocity = velocity + way.SpeedAt(share) * (GrRangeRandom(emitter.inherit) / seconds);
    if (!emitter.offsetSpeed.IsOff()) velocity = velocity + offset * GrRangeRandom(emitter.offsetSpeed);
    if (!emitter.randomVelocity.IsOff()) velocity = velocity + GrRangeRandomVector(emitter.randomVelocity);
    const Coord3f acceleration = m_force * (1 / GrRangeRandom(emitter.mass)) + m_acceleration;
    const f32 lifetime = GrRangeRandom(m_lifetime);
    return {start + offset, velocity, acceleration, 0, lifetime, EffectRandom() % GR_CLOUD_ROTATIONS};
}

void GrCloud::Emit(GrCloudEmitter * emitter, f32 seconds, GrEffectBox * box) {
    emitter->accumulator += seconds;
    if (emitter->period > emitter->accumulator) return;
    const Coord3f position = GrMatrixGetTranslation(emitter->transform);
    const Coord3f velocity = (position - emitter->formerPosition) * (1 / seconds);
    const GrCloudPoints points(*emitter);
    const GrHermite way(emitter->formerPosition, position, emitter->formerVelocity * seconds,
                        velocity * seconds);

    emitter->accumulator = GrEffectSkipUnborn(emitter->accumulator, MaxLife(), emitter->period);
    while (emitter->accumulator >= emitter->period) {
        emitter->accumulator -= emitter->period;
        const f32 age = emitter->accumulator;
        const GrCloudParticle particle = Bear(*emitter, points, way, (seconds - age) / seconds, seconds);
        if (m_particles.Count() < MAX_PARTICLES) Step(m_particles.Add(particle), age, box);
    }
}

// Also while it releases nothing: its way begins where it was a frame ago.
static void Move(GrCloudEmitter * emitter, f32 seconds) {
    const Coord3f position = GrMatrixGetTranslation(emitter->transform);
    emitter->formerVelocity = (position - emitter->formerPosition) * (1 / seconds);
    emitter->formerPosition = position;
}

bool GrCloud::Update(f32 seconds, u32 enableCount, const u32 * enable) {
    static constexpr f32 MARGIN = 1.5f;  // in particles
    isUpdated = true;
    GrPerfCount(GR_COUNTER_PARTICLES, m_particles.Count());
    if (!(seconds > 0)) return m_particles.Count();
    GrEffectBox box;
    Step(0, seconds, &box);
    for (u32 i = std::min(enableCount, static_cast<u32>(emitters.size())); i--;) {
        if (enable[i]) Emit(&emitters[i], seconds, &box);
    }
    for (GrCloudEmitter & emitter : emitters) Move(&emitter, seconds);
    const f32 grow = m_size * MARGIN;
    const Coord3f margin = {grow, grow, grow};
    if (box.IsEmpty())
        ClearBound();
    else
        SetBound(box.min - margin, box.max + margin);
    return m_particles.Count();
}

f32 GrCloud::Stop() {
    emitters.clear();
    f32 longest = 0;
    for (const GrCloudParticle & particle : m_particles)
        longest = std::max(longest, particle.lifetime - particle.age);
    return longest;
}

// --- For everybody --------------------------------------------------------------------------------------

static GrCloud * CloudFromHandle(HGrCloud handle) {
    return static_cast<GrCloud *>(GrIdDeref<GrDynamicGeometry>(handle));
}

HGrCloud GrCloudCreate(const GrCloudDef & def) {
    VERIFY(PropIsInteractive());
    GrCloud * rebirth = def.rebirthCloud ? CloudFromHandle(def.rebirthCloud) : nullptr;
    if (!VERIFY(rebirth || !def.rebirthProbability) || !VERIFY(def.lifetime[0] > 0)) return nullptr;
    return HandleCreate<HGrCloud>(new GrCloud(def, rebirth), GrCloud::ACCESS_KEY);
}

u32 GrCloudAddEmitter(HGrCloud handle, const GrCloudEmitterDef & def) {
    GrCloud * cloud = CloudFromHandle(handle);
    return cloud ? cloud->AddEmitter(def) : GR_CLOUD_NO_EMITTER;
}

void GrCloudSetEmitterTransform(HGrCloud handle, u32 index) {
    GrCloud * cloud = CloudFromHandle(handle);
    if (!cloud || index >= cloud->emitters.size()) return;
    GrCloudEmitter & emitter = cloud->emitters[index];
    emitter.transform = GrTransformGetMatrix(GR_TRANSFORM_MODEL);
    if (!cloud->isUpdated) emitter.formerPosition = GrMatrixGetTranslation(emitter.transform);
}

void GrCloudSetEmitterModel(HGrCloud handle, u32 index, HGrModel modelHandle, u32 submodelCount,
                            const u32 * submodels) {
    GrCloud * cloud = CloudFromHandle(handle);
    GrModel * model = modelHandle ? GrModelFromHandle(modelHandle) : nullptr;
    if (!cloud || (modelHandle && !model) || !VERIFY(submodelCount && submodels) ||
        index >= cloud->emitters.size())
        return;
    GrCloudEmitter & emitter = cloud->emitters[index];
    emitter.model.Set(model);
    emitter.submodels.Clear();
    emitter.submodels.AddArray(submodels, submodelCount);
}

void GrCloudSetObstacles(HGrCloud handle, u32 count, const GrCloudObstacle * obstacles) {
    GrCloud * cloud = CloudFromHandle(handle);
    if (!cloud) return;
    cloud->obstacles.Clear();
    for (u32 i = 0; i < count; ++i) {
        if (VERIFY(obstacles[i].type < GR_CLOUD_OBSTACLES)) cloud->obstacles.Add(obstacles[i]);
    }
}

void GrCloudSetColorRamp(HGrCloud handle, u32 keyCount, const f32 * times, const u32 * colors) {
    GrCloud * cloud = CloudFromHandle(handle);
    if (cloud && VERIFY(keyCount && times && colors)) cloud->SetColorRamp(keyCount, times, colors);
}

void GrCloudSetScaleRamp(HGrCloud handle, u32 keyCount, const f32 * times, const f32 * scales) {
    GrCloud * cloud = CloudFromHandle(handle);
    if (cloud && VERIFY(keyCount && times && scales)) cloud->SetScaleRamp(keyCount, times, scales);
}

void GrCloudSetFlipbook(HGrCloud handle, u32 columns, u32 rows, u32 first, u32 count, f32 fps) {
    static constexpr u32 MOST = 65536;  // pictures
    GrCloud * cloud = CloudFromHandle(handle);
    if (cloud && VERIFY(columns && rows && count && count <= MOST))
        cloud->SetFlipbook(columns, rows, first, count, fps);
}

bool GrCloudUpdate(HGrCloud handle, f32 seconds, u32 enableCount, const u32 * enable) {
    GrCloud * cloud = CloudFromHandle(handle);
    return cloud && cloud->Update(seconds, enableCount, enable);
}

f32 GrCloudStop(HGrCloud handle) {
    GrCloud * cloud = CloudFromHandle(handle);
    return cloud ? cloud->Stop() : 0;
}
