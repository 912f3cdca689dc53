// mdlplay.h - plays the animations of an instance: one sequence, the blend from the previous pose, and layers.
#pragma once
#include "engine/model/mdldata.h"
#include <vector>

class MdlPlayer {
public:
    void OnFileLoaded(const ModelData * data);  // call when the file is loaded: starts its default sequence

    void Play(u32 sequenceIndex, u32 flags);  // MODEL_PLAY_...
    void PlayLayered(u32 sequenceIndex, f32 fadeInSeconds, f32 holdSeconds, f32 fadeOutSeconds);
    void AddLayer(u32 sequenceIndex, f32 weight, u32 flags);
    void SetLayerWeight(u32 sequenceId, f32 weight);
    void RemoveLayer(u32 sequenceId);

    void Advance(f32 seconds);
    bool IsDirty() const { return m_isDirty; }  // the next sample will differ
    const MdlPose & SamplePose();
    const MdlPose & Pose() const { return m_pose; }
    bool HasEnded() const { return m_playsOnce && m_sequenceSeconds >= GetLength(); }
    bool IsStatic() const;  // true if no future sample will differ
    f32 GetLength() const;  // returns seconds, or 0 if there is no sequence

private:
    struct Layer {
        u32 sequenceIndex;
        f32 seconds;
        f32 weight;
        u32 flags;
        bool isTimed;  // fades in and out automatically
        f32 fadeInSeconds;
        f32 holdSeconds;
        f32 fadeOutSeconds;

        f32 CalcWeight() const;
    };

    f32 GetLength(u32 sequenceIndex) const { return m_data->File().sequences[sequenceIndex].seconds; }
    bool HasSequence(u32 sequenceIndex) const {
        return m_data && sequenceIndex < m_data->File().sequences.Count();
    }

    const ModelData * m_data = nullptr;
    u32 m_sequenceIndex = MDL_NONE;
    f32 m_sequenceSeconds = 0;
    bool m_playsOnce = false;
    f32 m_blendSeconds = 0;  // remaining seconds of the blend from m_previousPose
    std::vector<Layer> m_layers;
    MdlPose m_pose = {};
    MdlPose m_previousPose = {};  // the pose that is blended out
    bool m_isSampled = false;     // true if a pose was sampled since the current sequence began
    bool m_isDirty = true;
};
