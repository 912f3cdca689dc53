// grcloudint.h - the cloud object. Internal to the renderer.
#pragma once
#include "engine/gr/fx/grcloud.h"
#include "engine/gr/fx/greffect.h"
#include "engine/gr/model/grdynint.h"
#include "engine/gr/model/grmodelint.h"
#include "engine/services/range.h"
#include <vector>

struct GrCloudMeshSampler;
struct GrHermite;

constexpr u32 GR_CLOUD_ROTATIONS = 16;  // number of possible rotations of a flat quad

struct GrCloudParticle {
    Coord3f position;  // particle position in the space of the emitters
    Coord3f velocity;
    Coord3f acceleration;
    f32 age;
    f32 lifetime;
    u32 rotation;  // rotation of a flat quad
};

struct GrCloudEmitter {
    GrCloudShape shape;
    f32 secondsSinceParticle;
    f32 period;
    GrRange extent;
    Coord3f velocity;
    GrRange inherit;
    GrRange offsetSpeed;
    GrRange randomVelocity;
    GrRange mass;
    Coord3f previousPosition = {};  // position of the emitter in the previous frame
    Coord3f previousVelocity = {};
    GrMatrix transform = GR_MATRIX_IDENTITY;
    GrRef<GrModel> model;
    TArray<u32> submodels;
};

struct GrCloudFlipbook {
    u32 first = 0;
    u32 count = 0;
    f32 fps = 0;
    TArray<Coord2f> corners;  // four texture coordinates per flipbook image
};

class GrCloud final : public GrDynamicGeometry {
public:
    explicit GrCloud(const GrCloudDef & def, GrCloud * rebirthCloud = nullptr);

    GrFvf GetFvf() const override { return GrEffectVertex::FVF; }
    u32 GetIndexCount() const override { return IsQuads() ? m_particles.Count() * 6 : 0; }
    u32 GetVertexCount() const override { return m_particles.Count() * (IsQuads() ? 4 : 3); }
    bool OutputVertices(GrDynasetOutput * out) override;

    u32 AddEmitter(const GrCloudEmitterDef & def);
    bool Update(f32 seconds, u32 enableCount, const u32 * enabledFlags);
    f32 Stop();
    void SetColorRamp(u32 keyCount, const f32 * times, const u32 * colors);
    void SetScaleRamp(u32 keyCount, const f32 * times, const f32 * scales);
    void SetFlipbook(u32 columns, u32 rows, u32 first, u32 count, f32 fps);

    std::vector<GrCloudEmitter> emitters;
    TArray<GrCloudObstacle> obstacles;
    bool isUpdated = false;
    const TArray<GrCloudParticle> & Particles() const { return m_particles; }

private:
    bool IsQuads() const { return m_flags & GR_CLOUD_QUAD_GEOMETRY; }
    f32 GetMaxLifetime() const { return m_lifetime.min + m_lifetime.span; }
    u32 UpdateRampSampleRate();  // returns the number of ramp samples

    void SimulateParticles(u32 firstIndex, f32 seconds, GrEffectBox * box);
    bool CollideWithObstacles(GrCloudParticle * particle, f32 seconds, const Coord3f & oldPosition,
                              Coord3f oldVelocity) const;
    GrCloudParticle CreateParticle(const GrCloudEmitter & emitter, const GrCloudMeshSampler & sampler,
                                   const GrHermite & path, f32 t, f32 seconds) const;
    void EmitParticles(GrCloudEmitter * emitter, f32 seconds, GrEffectBox * box);

    void WriteQuads(const GrDynasetOutput & out, const u32 * sortedIndices) const;
    void WriteTriangles(const GrDynasetOutput & out, const u32 * sortedIndices) const;
    u32 GetColor(const GrCloudParticle & particle, u32 drawFlags) const;
    f32 GetScale(const GrCloudParticle & particle) const;

    Coord3f m_force;
    Coord3f m_acceleration;
    f32 m_drag;
    GrRange m_lifetime;
    u32 m_flags;
    f32 m_size;
    GrRef<GrCloud> m_rebirthCloud;
    f32 m_rampSamplesPerSecond = 0;  // ramp samples per second of a particle's age
    TArray<u32> m_colors;            // colour ramp with at least one sample
    TArray<f32> m_scales;            // scale ramp; if empty, all particles have m_size
    TArray<GrCloudParticle> m_particles;
    GrCloudFlipbook m_flipbook;
};
