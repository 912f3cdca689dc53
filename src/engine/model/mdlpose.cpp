/*
 * Samples animation clips into poses, blends poses, and converts them to matrices, with SSE4.1
 * instructions. MdlPoseReset comes first: it sets the size of the arrays that MdlPoseApply indexes
 * by track target without checking. Further clips can then be applied over the result, or
 * MdlPoseBlend can mix in another pose. MdlPoseBuildMatrices finally combines each bone with its
 * parent. Translation and scale share one vector throughout, with the scale in the fourth lane.
 */
#include "engine/model/mdlpose.h"
#include <smmintrin.h>

// --- Blending ----------------------------------------------------------------------------------------

// Returns the dot product in every lane.
static __m128 Dot(__m128 a, __m128 b) {
    // Adds neighbours, then the two halves: lanes p0 to p3 become p0 + p1 and p2 + p3, each twice,
    // and then the full sum in all four.
    const __m128 products = _mm_mul_ps(a, b);
    const __m128 pairs = _mm_add_ps(products, _mm_shuffle_ps(products, products, _MM_SHUFFLE(2, 3, 0, 1)));
    return _mm_add_ps(pairs, _mm_shuffle_ps(pairs, pairs, _MM_SHUFFLE(1, 0, 3, 2)));
}

static __m128 Lerp(__m128 a, __m128 b, f32 weight) {
    return _mm_add_ps(a, _mm_mul_ps(_mm_sub_ps(b, a), _mm_set1_ps(weight)));
}

static f32 CorrectSlerpWeight(f32 weight, f32 cosine) {
    // Normalised linear interpolation of quaternions is too fast in the middle. A polynomial of the angle corrects
    // the weight, so that the angular velocity is constant to a thousandth of a radian.
    const f32 quadraticFactor = 1.0904f + cosine * (-3.2452f + cosine * (3.55645f - cosine * 1.43519f));
    // Both factors are close to 0 for a cosine of 1, as small angles need no correction. The
    // cosine must be from 0 to 1.
    const f32 constantFactor = 0.848013f + cosine * (-1.06021f + cosine * 0.215638f);
    const f32 centered = weight - 0.5f;
    // The product is 0 at weights 0, 0.5 and 1, which therefore stay exact. For a cosine of 0, a
    // weight of 0.25 becomes 0.25 + 0.0469 * 0.916 = 0.293.
    return weight +
           weight * centered * (weight - 1) * (quadraticFactor * centered * centered + constantFactor);
}

static __m128 Slerp(__m128 a, __m128 b, f32 weight) {
    // A quaternion and its negative are the same rotation. If the cosine is negative, b is
    // subtracted instead of added, which takes the shorter way and keeps the sum of two unit
    // quaternions away from zero length.
    const f32 cosine = _mm_cvtss_f32(Dot(a, b));
    const f32 corrected = CorrectSlerpWeight(weight, cosine < 0 ? -cosine : cosine);
    const __m128 sum = _mm_add_ps(_mm_mul_ps(a, _mm_set1_ps(1 - corrected)),
                                  _mm_mul_ps(b, _mm_set1_ps(cosine < 0 ? -corrected : corrected)));
    return _mm_div_ps(sum, _mm_sqrt_ps(Dot(sum, sum)));
}

// The result replaces the target pose: weight 0 gives the source and 1 the target. The arrays of
// the source are read in step without a check of their length. The switches are not blended, so
// those of the target remain.
void MdlPoseBlend(const MdlPose & from, f32 weight, MdlPose * to) {
    const MdlBonePose * source = from.bones.Data();
    for (MdlBonePose & bone : to->bones) {
        _mm_store_ps(bone.rotation, Slerp(_mm_load_ps(source->rotation), _mm_load_ps(bone.rotation), weight));
        // Loads and stores four floats, so the scale behind the translation is blended as well.
        // The alignment of MdlBonePose permits the aligned access.
        _mm_store_ps(bone.translation,
                     Lerp(_mm_load_ps(source->translation), _mm_load_ps(bone.translation), weight));
        ++source;
    }
    const f32 * fromAlpha = from.alphas.Data();
    for (f32 & toAlpha : to->alphas) {
        toAlpha = *fromAlpha + (toAlpha - *fromAlpha) * weight;
        ++fromAlpha;
    }
}

// --- Sampling ----------------------------------------------------------------------------------------

// A position between two keys.
struct KeyPosition {
    u32 key;
    f32 weight;  // weight of the next key; 0 before the first and after the last key
};

static KeyPosition FindKeyPosition(const f32 * times, u32 count, f32 time) {
    // The first key later than the time. With keys at 0, 1 and 3, time 2 gives next = 2, so key 1
    // with weight (2 - 1) / (3 - 1) = 0.5. Exactly on a key, the weight is 0.
    const u32 next = static_cast<u32>(std::upper_bound(times, times + count, time) - times);
    if (!next) return {.key = 0, .weight = 0};
    if (next == count) return {.key = count - 1, .weight = 0};
    // The divisor is positive, because the next key is later than the time and the previous one is
    // not.
    return {.key = next - 1, .weight = (time - times[next - 1]) / (times[next] - times[next - 1])};
}

void MdlPoseReset(u32 boneCount, u32 meshCount, MdlPose * pose) {
    pose->bones.SetCount(boneCount);
    pose->alphas.SetCount(meshCount);
    std::fill(pose->bones.begin(), pose->bones.end(), MDL_REST_POSE);
    std::fill(pose->alphas.begin(), pose->alphas.end(), 1.0f);
    // MdlPoseApply only adds bits, so they have to be cleared here.
    pose->switches = 0;
}

void MdlPoseApply(const MdlClip & clip, f32 time, f32 weight, MdlPose * pose) {
    const MdlClip::Track * previous = nullptr;  // most tracks use the same times, so the search is skipped
    KeyPosition keyPosition = {};
    for (const MdlClip::Track * track = clip.tracks; track < clip.tracks + clip.trackCount; ++track) {
        // Compares the pointers, not the times themselves: tracks that share an array also share
        // the position.
        if (!previous || track->times != previous->times || track->keyCount != previous->keyCount)
            keyPosition = FindKeyPosition(track->times, track->keyCount, time);
        previous = track;
        const __m128 valueBefore = _mm_loadu_ps(track->values[keyPosition.key].v);
        // The next key is only read if it has a weight. At the last key there is none, so the same
        // key is loaded twice.
        const __m128 valueAfter = _mm_loadu_ps(track->values[keyPosition.key + (keyPosition.weight > 0)].v);
        if (track->type == MDL_TRACK_ROTATION) {
            f32 * rotation = pose->bones.Data()[track->target].rotation;
            __m128 value =
                keyPosition.weight > 0 ? Slerp(valueBefore, valueAfter, keyPosition.weight) : valueBefore;
            // At full weight the sampled rotation simply replaces the old one, which saves an
            // interpolation.
            if (weight < 1) value = Slerp(_mm_load_ps(rotation), value, weight);
            _mm_store_ps(rotation, value);
            continue;
        }
        // Interpolates all four lanes, although scale and alpha tracks only use the first.
        const __m128 value = Lerp(valueBefore, valueAfter, keyPosition.weight);
        const f32 firstComponent = _mm_cvtss_f32(value);
        switch (track->type) {
        case MDL_TRACK_TRANSLATION: {
            f32 * translation = pose->bones.Data()[track->target].translation;
            const __m128 oldTranslation = _mm_load_ps(translation);
            // The fourth lane is the scale, which has its own track.
            _mm_store_ps(translation, _mm_blend_ps(Lerp(oldTranslation, value, weight), oldTranslation, 8));
            break;
        }
        case MDL_TRACK_SCALE: {
            f32 & scale = pose->bones.Data()[track->target].scale;
            scale += (firstComponent - scale) * weight;
            break;
        }
        case MDL_TRACK_ALPHA: {
            f32 & alpha = pose->alphas.Data()[track->target];
            alpha += (firstComponent - alpha) * weight;
            break;
        }
        default:
            // Switches cannot be interpolated: the key before the time applies until the next one.
            // The weight of the clip is ignored, and a value of 0 does not clear a bit that
            // another clip has set.
            if (_mm_cvtss_f32(valueBefore) > 0) pose->switches |= 1u << track->target;
        }
    }
}

// --- Matrices ----------------------------------------------------------------------------------------

namespace {
// The upper three rows of an affine matrix, with the translation in the fourth lane.
struct Rows {
    __m128 x, y, z;
};
}  // namespace

template <int X, int Y, int Z>
static __m128 Shuffle(__m128 v) {
    // Picks the lanes for x, y and z and leaves w in place: Shuffle<1, 0, 0> turns x, y, z, w into
    // y, x, x, w.
    return _mm_shuffle_ps(v, v, _MM_SHUFFLE(3, Z, Y, X));
}

// Rotates and scales around the bone's rest position, then translates.
static Rows CalcBoneRows(const MdlBonePose & pose, const MdlBone & bone) {
    // The fourth lane of the translation is the scale.
    const __m128 q = _mm_load_ps(pose.rotation), translation = _mm_load_ps(pose.translation);
    // Copies the scale to three lanes and clears the fourth, so that the rows contain no
    // translation until it is inserted at the end.
    const __m128 scale =
        _mm_blend_ps(_mm_shuffle_ps(translation, translation, _MM_SHUFFLE(3, 3, 3, 3)), _mm_setzero_ps(), 8);
    const __m128 doubleScale = _mm_add_ps(scale, scale);
    // Each row is the scale on the diagonal, plus twice the scale times a sum of two products, some of them negative.
    const auto row = [=](__m128 sum, __m128 sign) {
        // The only set bit of sign is the sign bit of the diagonal lane. The arithmetic shift
        // spreads it over the lane as a mask, and the xor below negates the doubled scale there.
        const __m128 isDiagonal = _mm_castsi128_ps(_mm_srai_epi32(_mm_castps_si128(sign), 31));
        return _mm_add_ps(_mm_and_ps(scale, isDiagonal), _mm_mul_ps(_mm_xor_ps(doubleScale, sign), sum));
    };
    const __m128 minusX = _mm_setr_ps(-0.0f, 0, 0, 0), minusY = _mm_setr_ps(0, -0.0f, 0, 0),
                 minusZ = _mm_setr_ps(0, 0, -0.0f, 0);
    // The first row is the scale times 1 - 2(yy + zz), 2(xy - wz), 2(xz + wy). The others follow
    // the same pattern.
    Rows rows = {row(_mm_add_ps(_mm_mul_ps(Shuffle<1, 0, 0>(q), Shuffle<1, 1, 2>(q)),
                                _mm_xor_ps(_mm_mul_ps(Shuffle<2, 3, 3>(q), Shuffle<2, 2, 1>(q)), minusY)),
                     minusX),
                 row(_mm_add_ps(_mm_mul_ps(Shuffle<0, 0, 1>(q), Shuffle<1, 0, 2>(q)),
                                _mm_xor_ps(_mm_mul_ps(Shuffle<3, 2, 3>(q), Shuffle<2, 2, 0>(q)), minusZ)),
                     minusY),
                 row(_mm_add_ps(_mm_mul_ps(Shuffle<0, 1, 0>(q), Shuffle<2, 2, 0>(q)),
                                _mm_xor_ps(_mm_mul_ps(Shuffle<3, 3, 1>(q), Shuffle<1, 0, 1>(q)), minusX)),
                     minusZ)};
    // The rest position, which follows the parent's index in MdlBone.
    const __m128 restPosition =
        _mm_castsi128_ps(_mm_srli_si128(_mm_loadu_si128(reinterpret_cast<const __m128i *>(&bone)), 4));
    // Multiplies the rest position by the three rows. After transposing, adding the vectors gives
    // all three dot products at once.
    __m128 x = _mm_mul_ps(rows.x, restPosition), y = _mm_mul_ps(rows.y, restPosition),
           z = _mm_mul_ps(rows.z, restPosition), zero = _mm_setzero_ps();
    _MM_TRANSPOSE4_PS(x, y, z, zero);
    // Moves the rest position to itself plus the translation. With a rest position of (1, 0, 0)
    // and a quarter turn around z, the rotated position is (0, 1, 0) and the column (1, -1, 0), so
    // the bone's origin stays in place.
    const __m128 column = _mm_sub_ps(_mm_add_ps(restPosition, translation), _mm_add_ps(_mm_add_ps(x, y), z));
    // The constants copy lanes 0, 1 and 2 of the column into the fourth lane of the respective
    // row.
    return {_mm_insert_ps(rows.x, column, 0x30), _mm_insert_ps(rows.y, column, 0x70),
            _mm_insert_ps(rows.z, column, 0xB0)};
}

// Applies b first.
static void MultiplyRows(const GrMatrix & a, const Rows & b, GrMatrix * out) {
    constexpr i32 TRANSLATION_LANE = 1 << 3;
    // Each row of the product is a combination of the rows of b, weighted by the first three lanes
    // of a's row. The implied last row of b is 0, 0, 0, 1, so a's translation is added unchanged.
    for (u32 row = 0; row < 3; ++row) {
        const __m128 leftRow = _mm_loadu_ps(a.m[row]);
        __m128 sum = _mm_mul_ps(_mm_shuffle_ps(leftRow, leftRow, _MM_SHUFFLE(0, 0, 0, 0)), b.x);
        sum = _mm_add_ps(sum, _mm_mul_ps(_mm_shuffle_ps(leftRow, leftRow, _MM_SHUFFLE(1, 1, 1, 1)), b.y));
        sum = _mm_add_ps(sum, _mm_mul_ps(_mm_shuffle_ps(leftRow, leftRow, _MM_SHUFFLE(2, 2, 2, 2)), b.z));
        _mm_storeu_ps(out->m[row],
                      _mm_add_ps(sum, _mm_blend_ps(_mm_setzero_ps(), leftRow, TRANSLATION_LANE)));
    }
}

void MdlPoseBuildMatrices(const MdlBone * bones, const MdlPose & pose, const GrMatrix & worldMatrix,
                          GrMatrix * matrices) {
    // A parent has to precede its children in the array, because its finished matrix is read here.
    // Bones without a parent start from the world matrix.
    for (u32 i = 0; i < pose.bones.Count(); ++i) {
        const GrMatrix & parent = bones[i].parent == MDL_NONE ? worldMatrix : matrices[bones[i].parent];
        const MdlBonePose & bone = pose.bones.Data()[i];
        MultiplyRows(parent, CalcBoneRows(bone, bones[i]), &matrices[i]);
        // The flags accumulate down the hierarchy: if a parent is scaled, its children are marked
        // as scaled too, even if their own scale is 1.
        matrices[i].flags = parent.flags | GR_MATRIX_ROTATION | (bone.scale == 1 ? 0 : GR_MATRIX_SCALE);
    }
}
