#include "engine/model/mdlpose.h"
#include <smmintrin.h>

// --- Mixing ------------------------------------------------------------------------------------------

static __m128 Dot(__m128 a, __m128 b) {  // in every lane
    const __m128 all = _mm_mul_ps(a, b);
    const __m128 pairs = _mm_add_ps(all, _mm_shuffle_ps(all, all, _MM_SHUFFLE(2, 3, 0, 1)));
    return _mm_add_ps(pairs, _mm_shuffle_ps(pairs, pairs, _MM_SHUFFLE(1, 0, 3, 2)));
}

static __m128 Lerp(__m128 a, __m128 b, f32 share) {
    return _mm_add_ps(a, _mm_mul_ps(_mm_sub_ps(b, a), _mm_set1_ps(share)));
}

// The straight way between two turns is too fast in its middle. The share is bent beforehand by a polynomial of
// the angle, so that the speed is even to a thousandth of a radian.
static f32 EvenShare(f32 share, f32 cosine) {
    const f32 a = 1.0904f + cosine * (-3.2452f + cosine * (3.55645f - cosine * 1.43519f));
    const f32 b = 0.848013f + cosine * (-1.06021f + cosine * 0.215638f);
    const f32 off = share - 0.5f;
    return share + share * off * (share - 1) * (a * off * off + b);
}

static __m128 MixTurns(__m128 a, __m128 b, f32 share) {
    const f32 cosine = _mm_cvtss_f32(Dot(a, b));
    const f32 even = EvenShare(share, cosine < 0 ? -cosine : cosine);
    const __m128 sum = _mm_add_ps(_mm_mul_ps(a, _mm_set1_ps(1 - even)),
                                  _mm_mul_ps(b, _mm_set1_ps(cosine < 0 ? -even : even)));
    return _mm_div_ps(sum, _mm_sqrt_ps(Dot(sum, sum)));
}

void MdlPoseBlend(const MdlPose & from, f32 share, MdlPose * to) {
    const MdlBonePose * source = from.bones.Data();
    for (MdlBonePose & bone : to->bones) {
        _mm_store_ps(bone.turn, MixTurns(_mm_load_ps(source->turn), _mm_load_ps(bone.turn), share));
        _mm_store_ps(bone.move, Lerp(_mm_load_ps(source->move), _mm_load_ps(bone.move), share));
        ++source;
    }
    const f32 * alpha = from.alphas.Data();
    for (f32 & each : to->alphas) {
        each = *alpha + (each - *alpha) * share;
        ++alpha;
    }
}

// --- Sampling ----------------------------------------------------------------------------------------

struct Moment {  // between two keys
    u32 key;
    f32 share;  // of the next one; 0 at the ends
};

static Moment FindMoment(const f32 * times, u32 count, f32 time) {
    const u32 next = static_cast<u32>(std::upper_bound(times, times + count, time) - times);
    if (!next) return {0, 0};
    if (next == count) return {count - 1, 0};
    return {next - 1, (time - times[next - 1]) / (times[next] - times[next - 1])};
}

void MdlPoseReset(u32 boneCount, u32 meshCount, MdlPose * pose) {
    pose->bones.SetCount(boneCount);
    pose->alphas.SetCount(meshCount);
    std::fill(pose->bones.begin(), pose->bones.end(), MDL_AT_REST);
    std::fill(pose->alphas.begin(), pose->alphas.end(), 1.0f);
    pose->switches = 0;
}

void MdlPoseApply(const MdlClip & clip, f32 time, f32 weight, MdlPose * pose) {
    const MdlClip::Track * previous = nullptr;  // most share their times
    Moment at = {};
    for (const MdlClip::Track * track = clip.tracks; track < clip.tracks + clip.trackCount; ++track) {
        if (!previous || track->times != previous->times || track->keyCount != previous->keyCount)
            at = FindMoment(track->times, track->keyCount, time);
        previous = track;
        const __m128 before = _mm_loadu_ps(track->values[at.key].v);
        const __m128 after = _mm_loadu_ps(track->values[at.key + (at.share > 0)].v);
        if (track->type == MDL_TRACK_ROTATION) {
            f32 * turn = pose->bones.Data()[track->target].turn;
            __m128 value = at.share > 0 ? MixTurns(before, after, at.share) : before;
            if (weight < 1) value = MixTurns(_mm_load_ps(turn), value, weight);
            _mm_store_ps(turn, value);
            continue;
        }
        const __m128 value = Lerp(before, after, at.share);
        const f32 first = _mm_cvtss_f32(value);
        switch (track->type) {
        case MDL_TRACK_TRANSLATION: {
            f32 * move = pose->bones.Data()[track->target].move;
            const __m128 previous = _mm_load_ps(move);
            // The last lane is the size, which another track gives.
            _mm_store_ps(move, _mm_blend_ps(Lerp(previous, value, weight), previous, 8));
            break;
        }
        case MDL_TRACK_SCALE: {
            f32 & size = pose->bones.Data()[track->target].size;
            size += (first - size) * weight;
            break;
        }
        case MDL_TRACK_ALPHA: {
            f32 & alpha = pose->alphas.Data()[track->target];
            alpha += (first - alpha) * weight;
            break;
        }
        default:
            if (_mm_cvtss_f32(before) > 0) pose->switches |= 1u << track->target;
        }
    }
}

// --- Matrices ----------------------------------------------------------------------------------------

namespace {
struct Rows {
    __m128 x, y, z;
};
}  // namespace

template <int X, int Y, int Z>
static __m128 Pick(__m128 v) {
    return _mm_shuffle_ps(v, v, _MM_SHUFFLE(3, Z, Y, X));
}

// Turns and sizes around the bone's place at rest, then moves.
static Rows RowsOfBone(const MdlBonePose & pose, const MdlBone & bone) {
    const __m128 q = _mm_load_ps(pose.turn), move = _mm_load_ps(pose.move);  // with the size behind it
    const __m128 size =
        _mm_blend_ps(_mm_shuffle_ps(move, move, _MM_SHUFFLE(3, 3, 3, 3)), _mm_setzero_ps(), 8);
    const __m128 twice = _mm_add_ps(size, size);
    // A row is the size on the diagonal, and twice a sum of two products; some of these count as negative.
    const auto row = [=](__m128 sum, __m128 sign) {
        const __m128 isDiagonal = _mm_castsi128_ps(_mm_srai_epi32(_mm_castps_si128(sign), 31));
        return _mm_add_ps(_mm_and_ps(size, isDiagonal), _mm_mul_ps(_mm_xor_ps(twice, sign), sum));
    };
    const __m128 minusX = _mm_setr_ps(-0.0f, 0, 0, 0), minusY = _mm_setr_ps(0, -0.0f, 0, 0),
                 minusZ = _mm_setr_ps(0, 0, -0.0f, 0);
    Rows m = {row(_mm_add_ps(_mm_mul_ps(Pick<1, 0, 0>(q), Pick<1, 1, 2>(q)),
                             _mm_xor_ps(_mm_mul_ps(Pick<2, 3, 3>(q), Pick<2, 2, 1>(q)), minusY)),
                  minusX),
              row(_mm_add_ps(_mm_mul_ps(Pick<0, 0, 1>(q), Pick<1, 0, 2>(q)),
                             _mm_xor_ps(_mm_mul_ps(Pick<3, 2, 3>(q), Pick<2, 2, 0>(q)), minusZ)),
                  minusY),
              row(_mm_add_ps(_mm_mul_ps(Pick<0, 1, 0>(q), Pick<2, 2, 0>(q)),
                             _mm_xor_ps(_mm_mul_ps(Pick<3, 3, 1>(q), Pick<1, 0, 1>(q)), minusX)),
                  minusZ)};
    // The place, behind the number of the parent
    const __m128 place =
        _mm_castsi128_ps(_mm_srli_si128(_mm_loadu_si128(reinterpret_cast<const __m128i *>(&bone)), 4));
    __m128 x = _mm_mul_ps(m.x, place), y = _mm_mul_ps(m.y, place), z = _mm_mul_ps(m.z, place),
           none = _mm_setzero_ps();
    _MM_TRANSPOSE4_PS(x, y, z, none);
    const __m128 at = _mm_sub_ps(_mm_add_ps(place, move), _mm_add_ps(_mm_add_ps(x, y), z));
    return {_mm_insert_ps(m.x, at, 0x30), _mm_insert_ps(m.y, at, 0x70), _mm_insert_ps(m.z, at, 0xB0)};
}

static void Multiply(const GrMatrix & a, const Rows & b, GrMatrix * out) {  // b first
    for (u32 row = 0; row < 3; ++row) {
        const __m128 left = _mm_loadu_ps(a.m[row]);
        __m128 sum = _mm_mul_ps(_mm_shuffle_ps(left, left, _MM_SHUFFLE(0, 0, 0, 0)), b.x);
        sum = _mm_add_ps(sum, _mm_mul_ps(_mm_shuffle_ps(left, left, _MM_SHUFFLE(1, 1, 1, 1)), b.y));
        sum = _mm_add_ps(sum, _mm_mul_ps(_mm_shuffle_ps(left, left, _MM_SHUFFLE(2, 2, 2, 2)), b.z));
        _mm_storeu_ps(out->m[row], _mm_add_ps(sum, _mm_blend_ps(_mm_setzero_ps(), left, 8)));
    }
}

void MdlPoseBuildMatrices(const MdlBone * bones, const MdlPose & pose, const GrMatrix & place,
                          GrMatrix * matrices) {
    for (u32 i = 0; i < pose.bones.Count(); ++i) {
        const GrMatrix & parent = bones[i].parent == MDL_NONE ? place : matrices[bones[i].parent];
        const MdlBonePose & bone = pose.bones.Data()[i];
        Multiply(parent, RowsOfBone(bone, bones[i]), &matrices[i]);
        matrices[i].flags = parent.flags | GR_MATRIX_ROTATION | (bone.size == 1 ? 0 : GR_MATRIX_SCALE);
    }
}
