// Poses compared with a reference calculation in double precision.
#include "engine/model/mdlpose.h"
#include "figure.h"
#include <array>

using Quaternion = std::array<f64, 4>;

// The defaults describe a bone at rest: no turn (w is stored last), no move, size 1. Apply leaves
// values without a track untouched, so MdlPoseReset has to start from the same ones.
struct ReferenceBone {
    Quaternion turn = {0, 0, 0, 1};
    f64 move[3] = {};
    f64 size = 1;
};

static f64 Dot(const Quaternion & a, const Quaternion & b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3];
}

// The smallest |cosine| between any two interpolated rotations of a run. Near 0 both directions are equally short,
// and rounding decides which one the tested code takes: such runs are skipped.
static f64 s_smallestCosine;

// Takes the shorter way from `a` (fraction 0) to `b` (fraction 1); both must have length 1. `b` is
// passed by value because it may be negated.
static Quaternion Slerp(const Quaternion & a, Quaternion b, f64 fraction) {
    f64 cosine = Dot(a, b);
    s_smallestCosine = std::min(s_smallestCosine, std::fabs(cosine));
    if (cosine < 0) {
        // q and -q are the same rotation. After the flip the angle is at most 90 degrees, so a
        // tiny sine below means that both are nearly equal and `a` will do.
        for (f64 & each : b) each = -each;
        cosine = -cosine;
    }
    // Rounding can push the cosine of two equal rotations slightly above 1, where acos returns
    // NaN.
    const f64 angle = std::acos(std::min(cosine, 1.0)), sine = std::sin(angle);
    Quaternion out;
    for (u32 i = 0; i < 4; ++i)
        out[i] = sine < 1e-6
                     ? a[i]
                     : (a[i] * std::sin((1 - fraction) * angle) + b[i] * std::sin(fraction * angle)) / sine;
    return out;
}

static Quaternion MakeRandomRotation(TestRandom * random) {
    Quaternion q;
    f64 length;
    // Short vectors are drawn again, since dividing by a length near 0 magnifies rounding errors.
    do {
        for (f64 & each : q) each = random->Unit() * 2 - 1;
        length = std::sqrt(Dot(q, q));
    } while (length < 0.1);
    for (f64 & each : q) each /= length;
    return q;
}

// Both matrices have an implied fourth row 0 0 0 1, so column 3 starts with a's translation. The
// product applies `b` first, then `a`. `out` must not be one of the inputs, which are still read
// while it is written.
static void Multiply(const f64 (&a)[3][4], const f64 (&b)[3][4], f64 (&out)[3][4]) {
    for (u32 row = 0; row < 3; ++row) {
        for (u32 column = 0; column < 4; ++column) {
            out[row][column] = column == 3 ? a[row][3] : 0;
            for (u32 i = 0; i < 3; ++i) out[row][column] += a[row][i] * b[i][column];
        }
    }
}

// With u as the first three elements of a unit q, this is v + 2u x (u x v + wv). For q = (0, 0,
// 0.707, 0.707), the vector (1, 0, 0) becomes (0, 1, 0).
static void Rotate(const Quaternion & q, const f64 (&v)[3], f64 (&out)[3]) {  // the quaternion product q v q*
    const f64 w = q[3];
    for (u32 i = 0; i < 3; ++i) {
        const u32 j = (i + 1) % 3, k = (i + 2) % 3;
        const f64 crossJ = q[k] * v[i] - q[i] * v[k] + w * v[j],
                  crossK = q[i] * v[j] - q[j] * v[i] + w * v[k];
        out[i] = v[i] + 2 * (q[j] * crossK - q[k] * crossJ);
    }
}

static void CalcBoneMatrix(const ReferenceBone & bone, const Coord3f & origin, f64 (&m)[3][4]) {
    for (u32 column = 0; column < 3; ++column) {
        f64 axis[3] = {}, rotatedAxis[3];
        axis[column] = bone.size;
        Rotate(bone.turn, axis, rotatedAxis);
        for (u32 row = 0; row < 3; ++row) m[row][column] = rotatedAxis[row];
    }
    const f64 pivot[3] = {origin.x, origin.y, origin.z};
    // Makes the bone turn and scale about its origin, which ends up at origin + move. For origin z
    // = -40, size 2 and no turn or move, the translation is -40 + 80 = 40, and -40 maps to -80 +
    // 40 = -40.
    for (u32 row = 0; row < 3; ++row)
        m[row][3] = pivot[row] + bone.move[row] -
                    (m[row][0] * pivot[0] + m[row][1] * pivot[1] + m[row][2] * pivot[2]);
}

// A clip with one key before and one after the sampled time; all tracks share these two times.
struct ReferenceClip {
    std::vector<ReferenceBone> keys[2];
    MdlFile file;  // stores the keys that `tracks` points at
    TArray<MdlClip::Track> tracks;

    ReferenceClip(u32 bones, TestRandom * random) {
        file.times.Add(0.25f);
        file.times.Add(1.75f);
        for (auto & key : keys) key.resize(bones);
        TArray<MdlTrack> order;
        for (u32 bone = 0; bone < bones; ++bone) {
            for (const u32 type :
                 {u32{MDL_TRACK_ROTATION}, u32{MDL_TRACK_TRANSLATION}, u32{MDL_TRACK_SCALE}}) {
                if (random->OneIn(4)) continue;
                order.Add({type, bone, 0, 2});
                // The two keys of a track become neighbours, the earlier one first; the loop over
                // `order` steps by 2 for this reason.
                for (auto & key : keys) file.values.Add(MakeRandomKey(type, &key[bone], random));
            }
        }
        // Pointers are taken after the last value is added, because a growing array may move its
        // elements.
        const MdlValue * value = file.values.Data();
        for (const MdlTrack & track : order) {
            tracks.Add({track.type, track.target, 2, file.times.Data(), value});
            value += 2;
        }
    }
    // The result points into this object and must not outlive it.
    MdlClip Get() const { return {tracks.Data(), tracks.Count()}; }

    // Blends the sampled keys into the bones that have tracks.
    void Apply(f64 fraction, f64 weight, std::vector<ReferenceBone> * bones) const {
        // Interpolates the keys by `fraction`, then moves the bone from its current value towards
        // the result by `weight`; weight 1 replaces it. Each track type changes its own field, so
        // their order does not matter.
        for (const MdlClip::Track & track : tracks) {
            ReferenceBone & out = (*bones)[track.target];
            const ReferenceBone & a = keys[0][track.target];
            const ReferenceBone & b = keys[1][track.target];
            if (track.type == MDL_TRACK_ROTATION)
                out.turn = Slerp(out.turn, Slerp(a.turn, b.turn, fraction), weight);
            if (track.type == MDL_TRACK_SCALE)
                out.size += (a.size + (b.size - a.size) * fraction - out.size) * weight;
            for (u32 i = 0; track.type == MDL_TRACK_TRANSLATION && i < 3; ++i)
                out.move[i] += (a.move[i] + (b.move[i] - a.move[i]) * fraction - out.move[i]) * weight;
        }
    }

private:
    // Fills the reference key and returns the same key in the form that the tested code reads.
    // Scale and translation are rounded to f32 before both sides get them; a rotation is rounded
    // only in the returned value.
    static MdlValue MakeRandomKey(u32 type, ReferenceBone * bone, TestRandom * random) {
        if (type == MDL_TRACK_ROTATION) {
            bone->turn = MakeRandomRotation(random);
            MdlValue value;
            for (u32 i = 0; i < 4; ++i) value.v[i] = static_cast<f32>(bone->turn[i]);
            return value;
        }
        if (type == MDL_TRACK_SCALE) {
            const f32 size = 0.8f + random->Unit() * 0.4f;
            bone->size = size;
            return {{size}};
        }
        MdlValue value = {};
        for (u32 i = 0; i < 3; ++i) bone->move[i] = value.v[i] = random->Unit() * 10 - 5;
        return value;
    }
};

TEST(MdlPose, MatchesScalarReference) {
    TestRandom random;
    for (u32 run = 0; run < 60; ++run) {
        const u32 count = 1 + random.Below(24);
        TArray<MdlBone> bones;
        // A parent has a lower index than its child, so one pass upwards finds the parent's matrix
        // finished. Bone 0 has no parent, and some others start a tree of their own.
        for (u32 i = 0; i < count; ++i)
            bones.Add({i && !random.OneIn(6) ? random.Below(i) : MDL_NONE,
                       {random.Unit() * 20, random.Unit() * 20, -random.Unit() * 72}});
        const ReferenceClip first(count, &random), second(count, &random), layer(count, &random);
        const f32 fraction = random.Unit(), fade = random.Unit(), weight = random.Unit();
        const f32 time = 0.25f + 1.5f * fraction;

        MdlPose previous, pose;
        MdlPoseReset(count, 0, &previous);
        MdlPoseReset(count, 0, &pose);
        MdlPoseApply(first.Get(), time, 1, &previous);
        MdlPoseApply(second.Get(), time, 1, &pose);
        // The order counts: fade from `previous` to `pose` first, then put the layer on top. The
        // reference below repeats these steps.
        MdlPoseBlend(previous, fade, &pose);
        MdlPoseApply(layer.Get(), time, weight, &pose);
        // A quarter turn about z, scale 2 and an offset: (1, 0, 0) goes to (100, -48, 7).
        const f32 worldMatrix[3][4] = {{0, -2, 0, 100}, {2, 0, 0, -50}, {0, 0, 2, 7}};
        GrMatrix matrices[24];
        MdlPoseBuildMatrices(bones.Data(), pose, GrMatrixFromRows(worldMatrix), matrices);

        // Slerp only ever lowers this value, so each run has to reset it before its first call.
        s_smallestCosine = 1;
        std::vector<ReferenceBone> previousReference(count), reference(count);
        first.Apply(fraction, 1, &previousReference);
        second.Apply(fraction, 1, &reference);
        for (u32 i = 0; i < count; ++i) {
            reference[i].turn = Slerp(previousReference[i].turn, reference[i].turn, fade);
            reference[i].size =
                previousReference[i].size + (reference[i].size - previousReference[i].size) * fade;
            for (u32 axis = 0; axis < 3; ++axis)
                reference[i].move[axis] = previousReference[i].move[axis] +
                                          (reference[i].move[axis] - previousReference[i].move[axis]) * fade;
        }
        layer.Apply(fraction, weight, &reference);
        if (s_smallestCosine < 1e-3) continue;

        f64 expected[24][3][4], root[3][4], turns[24];  // the number of bones from the root to each bone
        std::copy(&worldMatrix[0][0], &worldMatrix[0][0] + 12, &root[0][0]);
        for (u32 i = 0; i < count; ++i) {
            f64 own[3][4];
            CalcBoneMatrix(reference[i], bones[i].position, own);
            Multiply(bones[i].parent == MDL_NONE ? root : expected[bones[i].parent], own, expected[i]);
            turns[i] = 1 + (bones[i].parent == MDL_NONE ? 0 : turns[bones[i].parent]);
            // Independent errors along a chain grow with the root of its length. At the fourth
            // bone `off` is 2, which allows 0.5 for positions and 0.006 for the other elements.
            const f64 off = std::sqrt(turns[i]);  // the interpolation is off by about 0.001 radians per bone
            for (u32 element = 0; element < 12; ++element)
                ASSERT_NEAR(matrices[i].m[element / 4][element % 4], expected[i][element / 4][element % 4],
                            off * (element % 4 == 3 ? 0.25 : 0.003))
                    << "run " << run << ", bone " << i;
        }
    }
}

TEST(MdlPose, ClampsOutsideOfKeys) {
    const f32 times[] = {1, 2, 4};
    const MdlValue values[] = {{{10}}, {{20}}, {{0}}};
    const MdlClip::Track track = {MDL_TRACK_TRANSLATION, 0, 3, times, values};
    // Keys are 10, 20 and 0 at times 1, 2 and 4. Time 3 is halfway through the longer gap, giving
    // 10; times before the first or after the last key hold that key's value.
    const struct {
        f32 time, x;
    } cases[] = {{0, 10}, {1, 10}, {1.5f, 15}, {2, 20}, {3, 10}, {4, 0}, {9, 0}};
    for (const auto & each : cases) {
        MdlPose pose;
        MdlPoseReset(1, 0, &pose);
        MdlPoseApply({&track, 1}, each.time, 1, &pose);
        EXPECT_FLOAT_EQ(pose.bones[0].translation[0], each.x) << each.time;
        // The scale follows the translation in memory and must not be overwritten.
        EXPECT_EQ(pose.bones[0].scale, 1);
    }
}
