/*
 * Simulates clouds of particles that emitters create and obstacle planes stop, deflect or remove.
 * Update first moves the existing particles, then lets the enabled emitters emit along a curve
 * from their previous position to the current one; each new particle is simulated at once for the
 * part of the frame that remains to it. Both passes extend one box, which becomes the bound.
 * Emitter transforms have to be set before the Update that uses them. The functions at the end
 * look up the cloud of a handle and do nothing without one.
 */
#include "engine/gr/fx/grcloud.h"
#include "base/rtl/prop.h"
#include "engine/gr/core/grperf.h"
#include "engine/gr/fx/grcloudint.h"
#include "engine/gr/math/grfvf.h"
#include "engine/gr/view/grtrans.h"

// Allows four vertices per particle within GR_MAX_VERTICES.
static constexpr u32 MAX_PARTICLES = GR_MAX_VERTICES / 4;

// --- The path of an emitter between two frames -------------------------------------------------------

// A curve between two points, with given velocities at both.
struct GrHermite {
    // Coefficients of the cubic c0 + c1 * s + c2 * s^2 + c3 * s^3, with s from 0 to 1.
    Coord3f c0, c1, c2, c3;

    // t0 and t1 are movements per unit of s, so a velocity per second must first be multiplied by
    // the frame time. From 0 to 10 with both tangents 10, c2 is 30 - 20 - 10 = 0 and c3 is -20 +
    // 20 = 0: a straight line at constant speed.
    GrHermite(const Coord3f & p0, const Coord3f & p1, const Coord3f & t0, const Coord3f & t1)
        : c0(p0), c1(t0), c2((p1 - p0) * 3 - t0 * 2 - t1), c3((p0 - p1) * 2 + t0 + t1) {}
    Coord3f At(f32 s) const { return ((c3 * s + c2) * s + c1) * s + c0; }
    // The derivative by s: movement per frame, not per second.
    Coord3f SpeedAt(f32 s) const { return (c3 * (3 * s) + c2 * 2) * s + c1; }
};

// --- Particles ---------------------------------------------------------------------------------------

GrCloud::GrCloud(const GrCloudDef & def, GrCloud * rebirthCloud)
    : GrDynamicGeometry(def.transform), m_force(def.force), m_acceleration(def.acceleration),
      m_drag(def.drag), m_lifetime(def.lifetime), m_flags(def.flags), m_size(def.size),
      m_rebirthCloud(rebirthCloud) {
    if (m_flags & GR_CLOUD_FLAT_QUADS) m_flags |= GR_CLOUD_QUAD_GEOMETRY;
    m_colors.Add(0xFFFFFFFF);
}

// Runs from the last index down to firstIndex. Update passes 0 for the whole cloud; EmitParticles
// passes the index of the particle it has just added, so that no other one moves twice in a frame.
// Only survivors extend the box.
void GrCloud::SimulateParticles(u32 firstIndex, f32 seconds, GrEffectBox * box) {
    for (u32 i = m_particles.Count(); i-- > firstIndex;) {
        GrCloudParticle & particle = m_particles.Data()[i];
        const Coord3f position = particle.position;
        const Coord3f velocity = particle.velocity;
        particle.age += seconds;
        bool isAlive = !(particle.lifetime < particle.age);
        if (isAlive) {
            // Drag grows with the velocity at the start of the step, and the position uses the
            // mean of the old and new velocity. With velocity 10, drag 0.5, no acceleration and
            // 0.1 s, the velocity falls by 0.5 and the particle moves 9.75 * 0.1 = 0.975.
            const Coord3f velocityChange = (particle.acceleration - velocity * m_drag) * seconds;
            particle.position = position + (velocity + velocityChange * 0.5f) * seconds;
            particle.velocity = velocity + velocityChange;
            isAlive = obstacles.IsEmpty() || CollideWithObstacles(&particle, seconds, position, velocity);
        }
        if (isAlive)
            box->Add(particle.position);
        else
            m_particles.DeleteUnordered(i);  // replaced by the last one, which was already simulated
    }
}

// Removes the part of v along n, which must have length 1. Factor 1 leaves the part along the
// plane, factor 2 mirrors v: with n = (0, 1, 0), (3, -4, 0) becomes (3, 0, 0) or (3, 4, 0).
static void RemoveComponent(Coord3f * v, const Coord3f & n, f32 factor) {
    *v = *v - n * (MathDot3(n, *v) * factor);
}

// Returns false if the particle must be removed. The obstacles are handled in order, each one
// starting from the position and velocity that the one before has left, while oldPosition stays
// the start of the step. oldVelocity is a copy that gets the same changes as the velocity, because
// the next obstacle interpolates between the two.
bool GrCloud::CollideWithObstacles(GrCloudParticle * particle, f32 seconds, const Coord3f & oldPosition,
                                   Coord3f oldVelocity) const {
    Coord3f & position = particle->position;
    Coord3f & velocity = particle->velocity;
    for (const GrCloudObstacle & obstacle : obstacles) {
        const Coord3f & n = obstacle.plane.n;
        const f32 distance = MathDot3(n, position) + obstacle.plane.d;
        const f32 oldDistance = MathDot3(n, oldPosition) + obstacle.plane.d;
        if (distance > 0 || !(oldDistance > 0)) continue;  // only particles that leave the free side collide
        if (obstacle.type == GR_CLOUD_OBSTACLE_KILL) return false;

        // The test above keeps the divisor positive and t above 0 and at most 1. From 3 in front
        // of the plane to 1 behind it, t is 3 / 4 = 0.75. Position and velocity then go back to
        // the moment of contact.
        const f32 t = oldDistance / (oldDistance - distance);
        position = oldPosition * (1 - t) + position * t;
        velocity = oldVelocity * (1 - t) + velocity * t;
        if (MathDot3(n, position + velocity) + obstacle.plane.d > 0) {
            RemoveComponent(&velocity, n, 1);
            RemoveComponent(&particle->acceleration, n, 1);
            RemoveComponent(&oldVelocity, n, 1);
        }
        if (obstacle.type == GR_CLOUD_OBSTACLE_STICK) {
            // The acceleration must be cleared too, or the particle would start to move again in
            // the next frame.
            velocity = particle->acceleration = oldVelocity = {};
            continue;
        }
        if (obstacle.type == GR_CLOUD_OBSTACLE_BOUNCE) {
            RemoveComponent(&velocity, n, 2);
            RemoveComponent(&oldVelocity, n, 2);
        }
        // Friction scales the whole velocity, not only the part along the plane: 0.25 also takes a
        // quarter of the speed of a bounce.
        velocity = velocity * (1 - obstacle.friction);
        oldVelocity = oldVelocity * (1 - obstacle.friction);
        // Spends the rest of the step with the new velocity: for t = 0.75 and a step of 0.1 s,
        // that is 0.025 s.
        position = position + velocity * (seconds * (1 - t));
    }
    return true;
}

// --- Emitters ----------------------------------------------------------------------------------------

u32 GrCloud::AddEmitter(const GrCloudEmitterDef & def) {
    static constexpr f32 MAX_RESERVED_PER_EMITTER = 128;
    // CreateParticle divides by a mass drawn from this range.
    if (!VERIFY(def.period > 0) || !VERIFY(def.mass[0] > 0) || !VERIFY(def.shape < GR_CLOUD_SHAPES))
        return GR_CLOUD_NO_EMITTER;
    // Limits the rate, because more particles could not be drawn.
    const f32 minPeriod = std::max(def.period, GetMaxLifetime() / MAX_PARTICLES);
    // A full period is already saved up, so the emitter emits in the first Update that enables it
    // instead of waiting.
    emitters.push_back({.shape = def.shape,
                        .secondsSinceParticle = minPeriod,
                        .period = minPeriod,
                        .extent = GrRange(def.extent),
                        .velocity = def.velocity,
                        .inherit = GrRange(def.inherit),
                        .offsetSpeed = GrRange(def.offsetSpeed),
                        .randomVelocity = GrRange(def.randomVelocity),
                        .mass = GrRange(def.mass),
                        .model = {},
                        .submodels = {}});
    // Estimates how many particles are alive at once: a lifetime of 2 s and a period of 0.1 s give
    // 21. The cap limits only the memory reserved ahead, not what an emitter may emit.
    f32 reservedParticles = 0;
    for (const GrCloudEmitter & emitter : emitters)
        reservedParticles += std::min(MAX_RESERVED_PER_EMITTER, GetMaxLifetime() / emitter.period + 1);
    m_particles.Reserve(m_particles.Count() + static_cast<u32>(reservedParticles));
    return static_cast<u32>(emitters.size() - 1);
}

// Returns vertices of a random submodel in its current pose.
struct GrCloudMeshSampler {
    // ConvertFvf writes this as a vertex, so the members must stay in the order of the format that
    // GetPoint asks for.
    struct Point {
        Coord3f position;
        Coord3f normal;
    };
    // Null if there is no mesh to start from; test it before calling GetPoint.
    const GrGeoset * geoset = nullptr;
    TArray<GrMatrix> matrices;

    // Picks the submodel once, so all particles that an emitter creates in one frame start on the
    // same one. A geoset without vertices is refused, because PickOffset takes a random number
    // modulo the vertex count.
    explicit GrCloudMeshSampler(const GrCloudEmitter & emitter) {
        if (emitter.shape != GR_CLOUD_SHAPE_MODEL || !emitter.model || emitter.submodels.IsEmpty()) return;
        const u32 submodelIndex = emitter.submodels[EffectRandom() % emitter.submodels.Count()];
        GrModel * model = emitter.model.Get();
        GrSubmodel * submodel = model->Submodel(submodelIndex);
        if (!submodel || !submodel->geoset || !submodel->geoset->Data().storedVertexCount) return;
        geoset = submodel->geoset.Get();
        model->UpdateCombiner().GetMatrices(submodelIndex, &matrices);
    }
    Point GetPoint(u32 index) const {
        const GrGeosetData & data = geoset->Data();
        Point point = {};
        constexpr u32 FIRST_VERTEX = 0;
        ConvertFvf(&point, FIRST_VERTEX, GR_FVF_POSITION | GR_FVF_NORMAL,
                   data.vertices.Data() + usize{index} * data.stride, data.fvf, 1, matrices.Data(),
                   GR_APPLY_MATRICES);
        return point;
    }
};

// Picks where a particle starts, as an offset from *start. *start is the position on the emitter's path; emitters on
// a mesh replace it by a vertex.
static Coord3f PickOffset(const GrCloudEmitter & emitter, const GrCloudMeshSampler & sampler,
                          Coord3f * start) {
    // The first two rows are the emitter's own axes, so discs, lines and rectangles turn and scale
    // with it.
    const auto & m = emitter.transform.m;
    const Coord3f x = {m[0][0], m[0][1], m[0][2]};
    const Coord3f y = {m[1][0], m[1][1], m[1][2]};
    const bool isPoint = emitter.extent.IsZero();
    if (sampler.geoset) {
        const GrCloudMeshSampler::Point point =
            sampler.GetPoint(EffectRandom() % sampler.geoset->Data().storedVertexCount);
        *start = point.position;
        return isPoint ? Coord3f{} : GrRangeRandomVectorHemisphere(emitter.extent, point.normal);
    }
    if (isPoint) return {};
    switch (emitter.shape) {
    case GR_CLOUD_SHAPE_DISC: {
        const Coord2f offset = GrRangeRandomOnRing(emitter.extent);
        return x * offset.x + y * offset.y;
    }
    case GR_CLOUD_SHAPE_LINE: return x * GrRangeRandom(emitter.extent);
    // Reached if the sampler has found no mesh: the particle starts on the path itself.
    case GR_CLOUD_SHAPE_MODEL: return {};
    case GR_CLOUD_SHAPE_RECT: {
        const f32 a = (EffectRandomFraction() - 0.5f) * 2;
        const f32 b = (EffectRandomFraction() - 0.5f) * 2;
        // Here the extent holds two half sizes rather than a range: min 2 and span 3 reach 5 to
        // either side along x, and 2 along y.
        return x * ((emitter.extent.min + emitter.extent.span) * a) + y * (emitter.extent.min * b);
    }
    case GR_CLOUD_SHAPE_BALL: return GrRangeRandomVector(emitter.extent);
    default: ASSERT_NO_CASE(emitter.shape);
    }
}

// t: when in the frame the particle is emitted, from 0 to 1. Keep the order of the random calls: the effect's
// appearance depends on it.
GrCloudParticle GrCloud::CreateParticle(const GrCloudEmitter & emitter, const GrCloudMeshSampler & sampler,
                                        const GrHermite & path, f32 t, f32 seconds) const {
    Coord3f start = path.At(t);
    const Coord3f offset = PickOffset(emitter, sampler, &start);
    Coord3f velocity = emitter.velocity;
    // SpeedAt is per frame, hence the division. A range of zero skips its random call, so making
    // it nonzero also changes the numbers that all later calls get.
    if (!emitter.inherit.IsZero())
        velocity = velocity + path.SpeedAt(t) * (GrRangeRandom(emitter.inherit) / seconds);
    // The offset is not normalized: particles that start farther out fly away faster. An offset of
    // 3 and a factor of 2 add a speed of 6.
    if (!emitter.offsetSpeed.IsZero()) velocity = velocity + offset * GrRangeRandom(emitter.offsetSpeed);
    if (!emitter.randomVelocity.IsZero()) velocity = velocity + GrRangeRandomVector(emitter.randomVelocity);
    // Heavy particles react less to m_force, but equally to m_acceleration: a force of 6 on a mass
    // of 3 adds 2.
    const Coord3f acceleration = m_force * (1 / GrRangeRandom(emitter.mass)) + m_acceleration;
    const f32 lifetime = GrRangeRandom(m_lifetime);
    return {.position = start + offset,
            .velocity = velocity,
            .acceleration = acceleration,
            .age = 0,
            .lifetime = lifetime,
            .rotation = EffectRandom() % GR_CLOUD_ROTATIONS};
}

// seconds must be above 0, because it is a divisor here and in CreateParticle; Update returns
// early otherwise.
void GrCloud::EmitParticles(GrCloudEmitter * emitter, f32 seconds, GrEffectBox * box) {
    emitter->secondsSinceParticle += seconds;
    if (emitter->period > emitter->secondsSinceParticle) return;
    const Coord3f position = GrMatrixGetTranslation(emitter->transform);
    const Coord3f velocity = (position - emitter->previousPosition) * (1 / seconds);
    const GrCloudMeshSampler sampler(*emitter);
    const GrHermite path(emitter->previousPosition, position, emitter->previousVelocity * seconds,
                         velocity * seconds);

    emitter->secondsSinceParticle =
        GrEffectSkipExpired(emitter->secondsSinceParticle, GetMaxLifetime(), emitter->period);
    // Each pass emits the oldest particle that is still due. With 0.1 s saved up, a period of 0.04
    // s and a frame of 0.1 s, the ages are 0.06 and 0.02 s, so t is 0.4 and 0.8, and 0.02 s are
    // kept for the next frame.
    while (emitter->secondsSinceParticle >= emitter->period) {
        emitter->secondsSinceParticle -= emitter->period;
        const f32 age = emitter->secondsSinceParticle;
        const GrCloudParticle particle =
            CreateParticle(*emitter, sampler, path, (seconds - age) / seconds, seconds);
        // Moving the particle by its age spreads those of one frame along their flight instead of
        // leaving them in a clump. It may already expire or hit an obstacle here. A full cloud
        // drops the particle, but its random numbers have been drawn.
        if (m_particles.Count() < MAX_PARTICLES) SimulateParticles(m_particles.Add(particle), age, box);
    }
}

// Called for idle emitters, too: the next path begins at the previous position.
static void StorePreviousState(GrCloudEmitter * emitter, f32 seconds) {
    const Coord3f position = GrMatrixGetTranslation(emitter->transform);
    // Must come before previousPosition is overwritten, or the velocity would be zero.
    emitter->previousVelocity = (position - emitter->previousPosition) * (1 / seconds);
    emitter->previousPosition = position;
}

bool GrCloud::Update(f32 seconds, u32 enableCount, const u32 * enabledFlags) {
    static constexpr f32 MARGIN_SIZES = 1.5f;  // margin of the bound in particle sizes
    // From now on, GrCloudSetEmitterTransform no longer touches previousPosition.
    isUpdated = true;
    GrPerfAddToCounter(GR_COUNTER_PARTICLES, m_particles.Count());
    // Without elapsed time the velocities of the emitters could not be computed. The bound stays
    // as it was.
    if (!(seconds > 0)) return m_particles.Count();
    GrEffectBox box;
    // Must run before the emitters, whose new particles have already been moved up to the end of
    // this frame.
    SimulateParticles(0, seconds, &box);
    // Emitters at or beyond enableCount do not emit. The order, last to first, also decides which
    // emitter draws its random numbers first.
    for (u32 i = std::min(enableCount, static_cast<u32>(emitters.size())); i--;) {
        if (enabledFlags[i]) EmitParticles(&emitters[i], seconds, &box);
    }
    for (GrCloudEmitter & emitter : emitters) StorePreviousState(&emitter, seconds);
    // The box encloses only the centers of the particles: a size of 2 widens it by 3 on each side.
    const f32 marginSize = m_size * MARGIN_SIZES;
    const Coord3f margin = {marginSize, marginSize, marginSize};
    if (box.IsEmpty())
        ClearBound();
    else
        SetBound(box.min - margin, box.max + margin);
    return m_particles.Count();
}

// Ends emission but keeps the living particles, and returns how long the last of them still needs,
// or 0 if there are none. They age only in Update, so it must still be called. Indices from
// AddEmitter are no longer valid afterwards.
f32 GrCloud::Stop() {
    emitters.clear();
    f32 maxRemainingSeconds = 0;
    for (const GrCloudParticle & particle : m_particles)
        maxRemainingSeconds = std::max(maxRemainingSeconds, particle.lifetime - particle.age);
    return maxRemainingSeconds;
}

// --- Interface ---------------------------------------------------------------------------------------

static GrCloud * CloudFromHandle(HGrCloud handle) {
    return static_cast<GrCloud *>(GrIdDeref<GrDynamicGeometry>(handle));
}

HGrCloud GrCloudCreate(const GrCloudDef & def) {
    VERIFY(PropIsInteractive());
    GrCloud * rebirthCloud = def.rebirthCloud ? CloudFromHandle(def.rebirthCloud) : nullptr;
    // A probability of rebirth makes sense only with a cloud that receives the particles.
    if (!VERIFY(rebirthCloud || !def.rebirthProbability) || !VERIFY(def.lifetime[0] > 0)) return nullptr;
    return HandleCreate<HGrCloud>(new GrCloud(def, rebirthCloud), GrCloud::ACCESS_KEY);
}

u32 GrCloudAddEmitter(HGrCloud handle, const GrCloudEmitterDef & def) {
    GrCloud * cloud = CloudFromHandle(handle);
    return cloud ? cloud->AddEmitter(def) : GR_CLOUD_NO_EMITTER;
}

void GrCloudSetEmitterTransform(HGrCloud handle, u32 index) {
    GrCloud * cloud = CloudFromHandle(handle);
    if (!cloud || index >= cloud->emitters.size()) return;
    GrCloudEmitter & emitter = cloud->emitters[index];
    // Reads the current model transform, so the caller must set that first.
    emitter.transform = GrTransformGetMatrix(GR_TRANSFORM_MODEL);
    // Before the first Update there is no movement yet: without this, the first particles would be
    // strewn along a path to the emitter's place.
    if (!cloud->isUpdated) emitter.previousPosition = GrMatrixGetTranslation(emitter.transform);
}

void GrCloudSetEmitterModel(HGrCloud handle, u32 index, HGrModel modelHandle, u32 submodelCount,
                            const u32 * submodels) {
    GrCloud * cloud = CloudFromHandle(handle);
    GrModel * model = modelHandle ? GrModelFromHandle(modelHandle) : nullptr;
    // A null modelHandle is accepted and removes the model, but still needs a list of submodels. A
    // handle that yields no model changes nothing.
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
    // The new list replaces the old one, so a count of 0 removes all obstacles.
    cloud->obstacles.Clear();
    for (u32 i = 0; i < count; ++i) {
        // An entry of unknown type is left out; the others still count.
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
    static constexpr u32 MAX_FRAMES = 65536;
    GrCloud * cloud = CloudFromHandle(handle);
    if (cloud && VERIFY(columns && rows && count && count <= MAX_FRAMES))
        cloud->SetFlipbook(columns, rows, first, count, fps);
}

// False means that no particle is alive or that there is no cloud. A cloud with idle emitters can
// return false and fill again later. enabledFlags needs an entry for each emitter index below
// enableCount.
bool GrCloudUpdate(HGrCloud handle, f32 seconds, u32 enableCount, const u32 * enabledFlags) {
    GrCloud * cloud = CloudFromHandle(handle);
    return cloud && cloud->Update(seconds, enableCount, enabledFlags);
}

f32 GrCloudStop(HGrCloud handle) {
    GrCloud * cloud = CloudFromHandle(handle);
    return cloud ? cloud->Stop() : 0;
}
