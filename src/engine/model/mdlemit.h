// mdlemit.h - what streams out of an instance: clouds of particles, lightning, and the trails of blades.
#pragma once
#include "engine/model/mdldata.h"

class MdlEmission {
public:
    MdlEmission() = default;
    ~MdlEmission();
    MdlEmission(const MdlEmission &) = delete;

    void Create(const ModelData & data, f32 scale);  // scale: of what lives in the world
    void Clear();

    struct Part {  // to be drawn
        HGrGeoset geometry;
        u32 material;
    };
    const TArray<Part> & Parts() const { return m_parts; }
    bool IsEmpty() const { return m_parts.IsEmpty(); }

    // Meshes for emitters that spread over them: all parts of the model.
    bool WantsSource() const { return m_wantsSource; }
    void SetSource(HGrModel model, u32 submodels);

    struct Frame {
        f32 seconds;
        u32 switches;  // of the pose
        const GrMatrix * bones;
        Coord3f from;  // the ends of a beam
        Coord3f to;
        bool isQuiet;  // nothing new
    };
    void Update(const Frame & frame);
    f32 Stop(bool stop);  // seconds until all is gone
    bool IsAlive() const { return m_isAlive; }

private:
    bool IsOn(u32 toggle, const Frame & frame) const {
        return !frame.isQuiet && !m_isStopped && (toggle == MDL_NONE || frame.switches >> toggle & 1);
    }
    void CreateCloud(const MdlCloud & cloud, const MdlEmitter * emitters, f32 scale);
    void UpdateClouds(const Frame & frame);
    void UpdateBolts(const Frame & frame);
    void UpdateTrails(const Frame & frame);

    const ModelData * m_data = nullptr;
    TArray<Part> m_parts;  // clouds, then lightning, then trails
    bool m_isStopped = false;
    bool m_isAlive = false;
    bool m_wantsSource = false;
    HGrModel m_source = nullptr;  // what the emitters have now; not held
};
