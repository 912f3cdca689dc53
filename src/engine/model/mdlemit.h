// mdlemit.h - the effects of a model instance: particle clouds, lightning, and trails of blades.
#pragma once
#include "engine/model/mdldata.h"

class MdlEmission {
public:
    MdlEmission() = default;
    ~MdlEmission();
    MdlEmission(const MdlEmission &) = delete;

    // scale: the instance's; applied to effects in world space.
    void Create(const ModelData & data, f32 scale);
    void Clear();

    // Geometry to draw, and its material in the file.
    struct Part {
        HGrGeoset geometry;
        u32 material;
    };
    const TArray<Part> & Parts() const { return m_parts; }
    bool IsEmpty() const { return m_parts.IsEmpty(); }

    // Some emitters release particles from the meshes of a model: all of its submodels.
    bool NeedsSourceModel() const { return m_needsSourceModel; }
    void SetSourceModel(HGrModel model, u32 submodelCount);

    struct Frame {
        f32 seconds;
        u32 switches;  // switches of the current pose
        const GrMatrix * boneMatrices;
        Coord3f beamStart;  // ends of a beam in world space
        Coord3f beamEnd;
        bool isPaused;  // true if no new particles may start
    };
    void Update(const Frame & frame);
    // Returns the seconds until all particles have vanished. endsEmission = false: only returns them.
    f32 StopEmitters(bool endsEmission = true);
    bool HasParticles() const { return m_hasParticles; }

private:
    bool IsEmitting(u32 switchIndex, const Frame & frame) const {
        return !frame.isPaused && !m_isStopped &&
               (switchIndex == MDL_NONE || frame.switches >> switchIndex & 1);
    }
    void CreateCloud(const MdlCloud & cloud, const MdlEmitter * emitters, f32 scale);
    void UpdateClouds(const Frame & frame);
    void UpdateLightnings(const Frame & frame);
    void UpdateTrails(const Frame & frame);

    const ModelData * m_data = nullptr;
    TArray<Part> m_parts;  // submodels in this order: clouds, lightnings, trails
    bool m_isStopped = false;
    bool m_hasParticles = false;
    bool m_needsSourceModel = false;
    HGrModel m_sourceModel = nullptr;  // the model that the emitters use now; no reference
};
