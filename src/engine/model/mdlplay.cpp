#include "engine/model/mdlplay.h"
#include <cmath>

static constexpr f32 FADE_SECONDS = 0.15f;

static f32 Ease(f32 share) { return share * share * (3 - 2 * share); }

f32 MdlPlayer::Length() const { return HasSequence(m_index) ? Length(m_index) : 0; }

void MdlPlayer::SetData(const ModelData * data) {
    m_data = data;
    m_isSampled = false;
    MdlPoseReset(data->BoneCount(), data->File().meshes.Count(), &m_pose);
    u32 first;
    if (!data->FindSequences(0, &first)) first = 0;
    Play(first, MODEL_PLAY_NO_BLEND);
}

void MdlPlayer::Play(u32 index, u32 flags) {
    if (!HasSequence(index) || (flags & MODEL_PLAY_NO_RESTART && index == m_index)) return;
    if (flags & MODEL_PLAY_NO_BLEND) {
        m_fade = 0;
    } else if (m_isSampled) {  // else it still fades from the same pose
        m_fade = FADE_SECONDS;
    }
    m_index = index;
    m_isOnce = flags & MODEL_PLAY_ONCE;
    m_time = flags & MODEL_PLAY_AT_END ? Length() : 0;
    m_isSampled = false;
    m_isDirty = true;
}

bool MdlPlayer::IsStill() const {
    return !m_isDirty && m_fade <= 0 && m_layers.empty() &&
           (!HasSequence(m_index) || HasEnded() || !m_data->Clip(m_index).trackCount);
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
    const auto isMeant = [&](const Layer & layer) {
        return !layer.isTimed && m_data->File().sequences[layer.index].id == id;
    };
    if (std::erase_if(m_layers, isMeant)) m_isDirty = true;
}

f32 MdlPlayer::Layer::Weight() const {
    if (!isTimed) return std::clamp(weight, 0.0f, 1.0f);
    if (time < fadeIn) return Ease(time / fadeIn);
    const f32 left = fadeIn + hold + fadeOut - time;
    return left >= fadeOut ? 1 : left > 0 ? Ease(left / fadeOut) : 0;
}

// --- Time --------------------------------------------------------------------------------------------

static f32 Wrap(f32 time, f32 length) { return time < length ? time : std::fmod(time, length); }

void MdlPlayer::Advance(f32 seconds) {
    if (!m_data || !(seconds > 0)) return;
    if (HasSequence(m_index) && !HasEnded()) {
        m_time = m_isOnce ? std::min(m_time + seconds, Length()) : Wrap(m_time + seconds, Length());
        if (m_data->Clip(m_index).trackCount) m_isDirty = true;
    }
    if (m_fade > 0) {
        m_fade -= seconds;
        m_isDirty = true;
    }
    if (m_layers.empty()) return;
    m_isDirty = true;
    std::erase_if(m_layers, [&](Layer & layer) {
        layer.time += seconds;
        if (layer.isTimed) return layer.time >= layer.fadeIn + layer.hold + layer.fadeOut;
        if (!(layer.flags & MODEL_PLAY_ONCE)) layer.time = Wrap(layer.time, Length(layer.index));
        return (layer.flags & (MODEL_PLAY_ONCE | MODEL_PLAY_HOLD)) == MODEL_PLAY_ONCE &&
               layer.time >= Length(layer.index);
    });
}

const MdlPose & MdlPlayer::Sample() {
    if (!m_isSampled)
        std::swap(m_pose, m_previous);  // not earlier: what is far away is drawn in its old pose meanwhile
    MdlPoseReset(m_data->BoneCount(), m_data->File().meshes.Count(), &m_pose);
    if (HasSequence(m_index)) MdlPoseApply(m_data->Clip(m_index), m_time, 1, &m_pose);
    if (m_fade > 0) MdlPoseBlend(m_previous, Ease(1 - m_fade / FADE_SECONDS), &m_pose);
    for (const Layer & layer : m_layers)
        MdlPoseApply(m_data->Clip(layer.index), layer.time, layer.Weight(), &m_pose);
    m_isSampled = true;
    m_isDirty = false;
    return m_pose;
}
