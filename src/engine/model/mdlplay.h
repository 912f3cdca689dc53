// mdlplay.h - what an instance plays: one sequence, the fade from what came before it, and layers over both.
#pragma once
#include "engine/model/mdldata.h"
#include <vector>

class MdlPlayer {
public:
    void SetData(const ModelData * data);  // the file is there: starts its first sequence

    void Play(u32 index, u32 flags);  // MODEL_PLAY_...
    void PlayLayered(u32 index, f32 fadeIn, f32 hold, f32 fadeOut);
    void AddLayer(u32 index, f32 weight, u32 flags);
    void SetLayerWeight(u32 id, f32 weight);
    void RemoveLayer(u32 id);

    void Advance(f32 seconds);
    bool IsDirty() const { return m_isDirty; }  // the next sample differs
    const MdlPose & Sample();
    const MdlPose & Pose() const { return m_pose; }
    bool HasEnded() const { return m_isOnce && m_time >= Length(); }
    bool IsStill() const;  // ... and no later one will either
    f32 Length() const;    // seconds of the sequence; 0: there is none

private:
    struct Layer {
        u32 index;
        f32 time;
        f32 weight;
        u32 flags;
        bool isTimed;  // fades by itself
        f32 fadeIn;
        f32 hold;
        f32 fadeOut;

        f32 Weight() const;
    };

    f32 Length(u32 index) const { return m_data->File().sequences[index].seconds; }
    bool HasSequence(u32 index) const { return m_data && index < m_data->File().sequences.Count(); }

    const ModelData * m_data = nullptr;
    u32 m_index = MDL_NONE;
    f32 m_time = 0;
    bool m_isOnce = false;
    f32 m_fade = 0;  // seconds left
    std::vector<Layer> m_layers;
    MdlPose m_pose = {};
    MdlPose m_previous = {};   // what fades away
    bool m_isSampled = false;  // since the sequence began
    bool m_isDirty = true;
};
