#include "engine/model/mdlplay.h"
#include <cmath>

static constexpr f32 BLEND_SECONDS = 0.15f;

static f32 SmoothStep(f32 t) { return t * t * (3 - 2 * t); }

f32 MdlPlayer::GetLength() const { return HasSequence(m_sequenceIndex) ? GetLength(m_sequenceIndex) : 0; }

void MdlPlayer::OnFileLoaded(const ModelData * data) {
    m_data = data;
    m_isSampled = false;
    MdlPoseReset(data->BoneCount(), data->File().meshes.Count(), &m_pose);
    constexpr u32 DEFAULT_SEQUENCE_ID = 0;
    u32 first;
    if (!data->FindSequences(DEFAULT_SEQUENCE_ID, &first)) first = 0;
    Play(first, MODEL_PLAY_NO_BLEND);
}

void MdlPlayer::Play(u32 index, u32 flags) {
    if (!HasSequence(index) || (flags & MODEL_PLAY_NO_RESTART && index == m_sequenceIndex)) return;
    if (flags & MODEL_PLAY_NO_BLEND) {
        m_fadeSeconds = 0;
    } else if (m_isSampled) {  // otherwise it continues to blend from the same pose
        m_fadeSeconds = BLEND_SECONDS;
    }
    m_sequenceIndex = index;
    m_playsOnce = flags & MODEL_PLAY_ONCE;
    m_time = flags & MODEL_PLAY_AT_END ? GetLength() : 0;
    m_isSampled = false;
    m_isDirty = true;
}

bool MdlPlayer::IsStatic() const {
    return !m_isDirty && m_fadeSeconds <= 0 && m_layers.empty() &&
           (!HasSequence(m_sequenceIndex) || HasEnded() || !m_data->Clip(m_sequenceIndex).trackCount);
}

// --- Layers ------------------------------------------------------------------------------------------

void MdlPlayer::PlayLayered(u32 index, f32 fadeIn, f32 hold, f32 fadeOut) {
    if (HasSequence(index)) m_layers.push_back({index, 0, 1, MODEL_PLAY_ONCE, true, fadeIn, hold, fadeOut});
}

void MdlPlayer::AddLayer(u32 index, f32 weight, u32 flags) {
    if (HasSequence(index)) m_layers.push_back({index, 0, weight, flags, false, 0, 0, 0});
    m_isDirty = true;
}

void MdlPlayer::SetLayerWeight(u32 id, f32 weight) {
    for (Layer & layer : m_layers) {
        if (!layer.isTimed && m_data->File().sequences[layer.index].id == id) layer.weight = weight;
    }
    m_isDirty = true;
}

void MdlPlayer::RemoveLayer(u32 id) {
    const auto matches = [&](const Layer & layer) {
        return !layer.isTimed && m_data->File().sequences[layer.index].id == id;
    };
    if (std::erase_if(m_layers, matches)) m_isDirty = true;
}

f32 MdlPlayer::Layer::CalcWeight() const {
    if (!isTimed) return std::clamp(weight, 0.0f, 1.0f);
    if (time < fadeIn) return SmoothStep(time / fadeIn);
    const f32 remainingSeconds = fadeIn + hold + fadeOut - time;
    return remainingSeconds >= fadeOut ? 1
           : remainingSeconds > 0      ? SmoothStep(remainingSeconds / fadeOut)
                                       : 0;
}

// --- Time --------------------------------------------------------------------------------------------

static f32 WrapTime(f32 time, f32 length) { return time < length ? time : std::fmod(time, length); }

void MdlPlayer::Advance(f32 seconds) {
    if (!m_data || !(seconds > 0)) return;
    if (HasSequence(m_sequenceIndex) && !HasEnded()) {
        m_time =
            m_playsOnce ? std::min(m_time + seconds, GetLength()) : WrapTime(m_time + seconds, GetLength());
        if (m_data->Clip(m_sequenceIndex).trackCount) m_isDirty = true;
    }
    if (m_fadeSeconds > 0) {
        m_fadeSeconds -= seconds;
        m_isDirty = true;
    }
    if (m_layers.empty()) return;
    m_isDirty = true;
    std::erase_if(m_layers, [&](Layer & layer) {
        layer.time += seconds;
        if (layer.isTimed) return layer.time >= layer.fadeIn + layer.hold + layer.fadeOut;
        if (!(layer.flags & MODEL_PLAY_ONCE)) layer.time = WrapTime(layer.time, GetLength(layer.index));
        return (layer.flags & (MODEL_PLAY_ONCE | MODEL_PLAY_HOLD)) == MODEL_PLAY_ONCE &&
               layer.time >= GetLength(layer.index);
    });
}

const MdlPose & MdlPlayer::SamplePose() {
    if (!m_isSampled)
        // Not earlier: distant models are sampled less often, and keep their old pose until then.
        std::swap(m_pose, m_previousPose);
    MdlPoseReset(m_data->BoneCount(), m_data->File().meshes.Count(), &m_pose);
    if (HasSequence(m_sequenceIndex)) MdlPoseApply(m_data->Clip(m_sequenceIndex), m_time, 1, &m_pose);
    if (m_fadeSeconds > 0)
        MdlPoseBlend(m_previousPose, SmoothStep(1 - m_fadeSeconds / BLEND_SECONDS), &m_pose);
    for (const Layer & layer : m_layers)
        MdlPoseApply(m_data->Clip(layer.index), layer.time, layer.CalcWeight(), &m_pose);
    m_isSampled = true;
    m_isDirty = false;
    return m_pose;
}
