#include "engine/model/mdlpose.h"
#include <smmintrin.h>

// --- Mixing -------------------------------------------------------------------------------------------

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
    const f32 cosine = _mm_cvtss_f32(_mm_dp_ps(a, b, 0xFF));
    const f32 even = EvenShare(share, cosine < 0 ? -cosine : cosine);
    const __m128 sum = _mm_add_ps(_mm_mul_ps(a, _mm_set1_ps(1 - even)),
                                  _mm_mul_ps(b, _mm_set1_ps(cosine < 0 ? -even : even)));
    return _mm_div_ps(sum, _mm_sqrt_ps(_mm_dp_ps(sum, sum, 0xFF)));
}

void MdlPoseMix(const MdlPose & from, f32 share, MdlPose * to) {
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

// --- Sampling -----------------------------------------------------------------------------------------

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
    const MdlClip::Track * former = nullptr;  // most share their times
    Moment at = {};
    for (const MdlClip::Track * track = clip.tracks; track < clip.tracks + clip.trackCount; ++track) {
        if (!former || track->times != former->times || track->keyCount != former->keyCount)
            at = FindMoment(track->times, track->keyCount, time);
        former = track;
        const __m128 before = _mm_loadu_ps(track->values[at.key].v);
        const __m128 after = _mm_loadu_ps(track->values[at.key + (at.share > 0)].v);
        if (track->type == MDL_TRACK_TURN) {
            f32 * turn = pose->bones.Data()[track->target].turn;
            __m128 value = at.share > 0 ? MixTurns(before, after, at.share) : before;
            if (weight < 1) value = MixTurns(_mm_load_ps(turn), value, weight);
            _mm_store_ps(turn, value);
            continue;
        }
        const __m128 value = Lerp(before, after, at.share);
        const f32 first = _mm_cvtss_f32(value);
        switch (track->type) {
        case MDL_TRACK_MOVE: {
            f32 * move = pose->bones.Data()[track->target].move;
            const __m128 former = _mm_load_ps(move);
            // The last lane is the size, which another track gives.
            _mm_store_ps(move, _mm_blend_ps(Lerp(former, value, weight), former, 8));
            break;
        }
        case MDL_TRACK_SIZE: {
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

// --- Matrices -----------------------------------------------------------------------------------------

// Turns and sizes around the bone's place at rest, then moves.
static GrMatrix MatrixOfBone(const MdlBonePose & pose, const Coord3f & place) {
    const f32 x = pose.turn[0], y = pose.turn[1], z = pose.turn[2], w = pose.turn[3], s = pose.size;
    const f32 twice = 2 * s;
    GrMatrix m;
    m.m[0][0] = s - twice * (y * y + z * z);
    m.m[0][1] = twice * (x * y - w * z);
    m.m[0][2] = twice * (x * z + w * y);
    m.m[1][0] = twice * (x * y + w * z);
    m.m[1][1] = s - twice * (x * x + z * z);
    m.m[1][2] = twice * (y * z - w * x);
    m.m[2][0] = twice * (x * z - w * y);
    m.m[2][1] = twice * (y * z + w * x);
    m.m[2][2] = s - twice * (x * x + y * y);
    const Coord3f turned = GrMatrixVector(m, place);
    m.m[0][3] = place.x + pose.move[0] - turned.x;
    m.m[1][3] = place.y + pose.move[1] - turned.y;
    m.m[2][3] = place.z + pose.move[2] - turned.z;
    m.flags = GR_MATRIX_ROTATION | (s == 1 ? 0 : GR_MATRIX_SCALE);
    return m;
}

static void Multiply(const GrMatrix & a, const GrMatrix & b, GrMatrix * out) {  // b first
    const __m128 b0 = _mm_loadu_ps(b.m[0]), b1 = _mm_loadu_ps(b.m[1]), b2 = _mm_loadu_ps(b.m[2]);
    for (u32 row = 0; row < 3; ++row) {
        const __m128 left = _mm_loadu_ps(a.m[row]);
        __m128 sum = _mm_mul_ps(_mm_shuffle_ps(left, left, _MM_SHUFFLE(0, 0, 0, 0)), b0);
        sum = _mm_add_ps(sum, _mm_mul_ps(_mm_shuffle_ps(left, left, _MM_SHUFFLE(1, 1, 1, 1)), b1));
        sum = _mm_add_ps(sum, _mm_mul_ps(_mm_shuffle_ps(left, left, _MM_SHUFFLE(2, 2, 2, 2)), b2));
        _mm_storeu_ps(out->m[row], _mm_add_ps(sum, _mm_blend_ps(_mm_setzero_ps(), left, 8)));
    }
    out->flags = a.flags | b.flags;
}

void MdlPoseBuild(const MdlBone * bones, const MdlPose & pose, const GrMatrix & place, GrMatrix * matrices) {
    for (u32 i = 0; i < pose.bones.Count(); ++i) {
        const GrMatrix & parent = bones[i].parent == MDL_NONE ? place : matrices[bones[i].parent];
        Multiply(parent, MatrixOfBone(pose.bones.Data()[i], bones[i].place), &matrices[i]);
    }
}
