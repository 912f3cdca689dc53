/*
 * Keeps the clocks of a main sequence and its layers, and turns them into a pose on demand. Play,
 * the layer methods and Advance only change times, weights and flags; the pose itself is computed
 * by SamplePose, which then clears m_isDirty. After a change of sequence, the last sampled pose
 * becomes the start of a short blend. Sequences are rejected until OnFileLoaded has provided the
 * data, and SamplePose must not be called before that.
 */
#include "engine/model/mdlplay.h"
#include <cmath>

static constexpr f32 BLEND_SECONDS = 0.15f;

// Eases in and out: 0, 0.5 and 1 stay the same, while 0.25 becomes 0.0625 * 2.5 = 0.156.
static f32 SmoothStep(f32 t) { return t * t * (3 - 2 * t); }

f32 MdlPlayer::GetLength() const { return HasSequence(m_sequenceIndex) ? GetLength(m_sequenceIndex) : 0; }

void MdlPlayer::OnFileLoaded(const ModelData * data) {
    m_data = data;
    m_isSampled = false;
    MdlPoseReset(data->BoneCount(), data->File().meshes.Count(), &m_pose);
    constexpr u32 DEFAULT_SEQUENCE_ID = 0;
    u32 firstIndex;
    // Falls back to the first sequence. If the file has none, Play rejects the index and the model
    // stays in its rest pose.
    if (!data->FindSequences(DEFAULT_SEQUENCE_ID, &firstIndex)) firstIndex = 0;
    Play(firstIndex, MODEL_PLAY_NO_BLEND);
}

void MdlPlayer::Play(u32 sequenceIndex, u32 flags) {
    // With MODEL_PLAY_NO_RESTART, the current sequence is left alone even if it has already ended.
    if (!HasSequence(sequenceIndex) || (flags & MODEL_PLAY_NO_RESTART && sequenceIndex == m_sequenceIndex))
        return;
    // If nothing was sampled since the last Play, m_blendSeconds keeps its value. A sequence that
    // is started right after loading therefore does not blend from the rest pose, since the
    // default sequence has set the value to 0.
    if (flags & MODEL_PLAY_NO_BLEND) {
        m_blendSeconds = 0;
    } else if (m_isSampled) {  // otherwise it continues to blend from the same pose
        m_blendSeconds = BLEND_SECONDS;
    }
    m_sequenceIndex = sequenceIndex;
    m_playsOnce = flags & MODEL_PLAY_ONCE;
    // GetLength refers to m_sequenceIndex, so the index has to be set first.
    m_sequenceSeconds = flags & MODEL_PLAY_AT_END ? GetLength() : 0;
    m_isSampled = false;
    m_isDirty = true;
}

bool MdlPlayer::IsStatic() const {
    // Any layer counts as motion, even one that holds its last key.
    return !m_isDirty && m_blendSeconds <= 0 && m_layers.empty() &&
           (!HasSequence(m_sequenceIndex) || HasEnded() || !m_data->Clip(m_sequenceIndex).trackCount);
}

// --- Layers ------------------------------------------------------------------------------------------

void MdlPlayer::PlayLayered(u32 sequenceIndex, f32 fadeInSeconds, f32 holdSeconds, f32 fadeOutSeconds) {
    if (HasSequence(sequenceIndex))
        m_layers.push_back({.sequenceIndex = sequenceIndex,
                            .seconds = 0,
                            .weight = 1,
                            .flags = MODEL_PLAY_ONCE,
                            .isTimed = true,
                            .fadeInSeconds = fadeInSeconds,
                            .holdSeconds = holdSeconds,
                            .fadeOutSeconds = fadeOutSeconds});
}

void MdlPlayer::AddLayer(u32 sequenceIndex, f32 weight, u32 flags) {
    if (HasSequence(sequenceIndex))
        m_layers.push_back({.sequenceIndex = sequenceIndex,
                            .seconds = 0,
                            .weight = weight,
                            .flags = flags,
                            .isTimed = false,
                            .fadeInSeconds = 0,
                            .holdSeconds = 0,
                            .fadeOutSeconds = 0});
    m_isDirty = true;
}

void MdlPlayer::SetLayerWeight(u32 sequenceId, f32 weight) {
    for (Layer & layer : m_layers) {
        // Layers are added by index but addressed by id, so this affects all untimed layers whose
        // sequences share the id.
        if (!layer.isTimed && m_data->File().sequences[layer.sequenceIndex].id == sequenceId)
            layer.weight = weight;
    }
    m_isDirty = true;
}

void MdlPlayer::RemoveLayer(u32 sequenceId) {
    const auto matches = [&](const Layer & layer) {
        return !layer.isTimed && m_data->File().sequences[layer.sequenceIndex].id == sequenceId;
    };
    if (std::erase_if(m_layers, matches)) m_isDirty = true;
}

f32 MdlPlayer::Layer::CalcWeight() const {
    if (!isTimed) return std::clamp(weight, 0.0f, 1.0f);
    if (seconds < fadeInSeconds) return SmoothStep(seconds / fadeInSeconds);
    // With 0.2 s fade-in, 1 s hold and 0.4 s fade-out, 0.2 s remain at 1.4 s, so the weight is
    // SmoothStep(0.5) = 0.5. Fades of length 0 never reach a division.
    const f32 remainingSeconds = fadeInSeconds + holdSeconds + fadeOutSeconds - seconds;
    return remainingSeconds >= fadeOutSeconds ? 1
           : remainingSeconds > 0             ? SmoothStep(remainingSeconds / fadeOutSeconds)
                                              : 0;
}

// --- Time --------------------------------------------------------------------------------------------

static f32 WrapTime(f32 time, f32 length) { return time < length ? time : std::fmod(time, length); }

void MdlPlayer::Advance(f32 seconds) {
    // Written as a negation so that NaN is rejected too.
    if (!m_data || !(seconds > 0)) return;
    if (HasSequence(m_sequenceIndex) && !HasEnded()) {
        m_sequenceSeconds = m_playsOnce ? std::min(m_sequenceSeconds + seconds, GetLength())
                                        : WrapTime(m_sequenceSeconds + seconds, GetLength());
        // Without tracks the time still passes, so that HasEnded works, but the pose does not
        // change.
        if (m_data->Clip(m_sequenceIndex).trackCount) m_isDirty = true;
    }
    if (m_blendSeconds > 0) {
        // May fall below 0, which counts as finished. The pose is marked dirty in that step too,
        // so that it is sampled once more without the blend.
        m_blendSeconds -= seconds;
        m_isDirty = true;
    }
    if (m_layers.empty()) return;
    // Set before layers are removed, because the pose also changes when the last one disappears.
    m_isDirty = true;
    std::erase_if(m_layers, [&](Layer & layer) {
        layer.seconds += seconds;
        // Timed layers end by their fades, not by the length of the sequence, and their time does
        // not wrap.
        if (layer.isTimed)
            return layer.seconds >= layer.fadeInSeconds + layer.holdSeconds + layer.fadeOutSeconds;
        if (!(layer.flags & MODEL_PLAY_ONCE))
            layer.seconds = WrapTime(layer.seconds, GetLength(layer.sequenceIndex));
        // Only MODEL_PLAY_ONCE without MODEL_PLAY_HOLD removes a layer at its end; with both, it
        // stays on the last key.
        return (layer.flags & (MODEL_PLAY_ONCE | MODEL_PLAY_HOLD)) == MODEL_PLAY_ONCE &&
               layer.seconds >= GetLength(layer.sequenceIndex);
    });
}

const MdlPose & MdlPlayer::SamplePose() {
    // On the first sample after Play, m_pose still has the last pose of the old sequence, which
    // becomes the start of the blend.
    if (!m_isSampled)
        // Not earlier: distant models are sampled less often, and keep their old pose until then.
        std::swap(m_pose, m_previousPose);
    // Clips only write what they have tracks for and only switch things on, so each sample has to
    // start from the rest pose.
    MdlPoseReset(m_data->BoneCount(), m_data->File().meshes.Count(), &m_pose);
    if (HasSequence(m_sequenceIndex))
        MdlPoseApply(m_data->Clip(m_sequenceIndex), m_sequenceSeconds, 1, &m_pose);
    // Just after Play the weight is 1 - 0.15 / 0.15 = 0, which shows only the previous pose; after
    // 0.075 s it is 0.5.
    if (m_blendSeconds > 0)
        MdlPoseBlend(m_previousPose, SmoothStep(1 - m_blendSeconds / BLEND_SECONDS), &m_pose);
    // Layers come after the blend so that it does not weaken them. Later layers are applied over
    // earlier ones.
    for (const Layer & layer : m_layers)
        MdlPoseApply(m_data->Clip(layer.sequenceIndex), layer.seconds, layer.CalcWeight(), &m_pose);
    m_isSampled = true;
    m_isDirty = false;
    return m_pose;
}
