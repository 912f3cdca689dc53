#include "sandbox/builder/model/pose.h"
#include <algorithm>

constexpr f32 DEGREE = 0.017453293f;

Rotation operator*(const Rotation & a, const Rotation & b) {
    return {a.w * b.x + a.x * b.w + a.y * b.z - a.z * b.y, a.w * b.y - a.x * b.z + a.y * b.w + a.z * b.x,
            a.w * b.z + a.x * b.y - a.y * b.x + a.z * b.w, a.w * b.w - a.x * b.x - a.y * b.y - a.z * b.z};
}
Coord3f operator*(const Rotation & t, const Coord3f & v) {
    const Coord3f axis = {t.x, t.y, t.z}, across = Cross(axis, v) * 2;
    return v + across * t.w + Cross(axis, across);
}
Rotation Inverse(const Rotation & t) { return {-t.x, -t.y, -t.z, t.w}; }

Rotation RotationAbout(const Coord3f & axis, f32 degrees) {
    const f32 half = degrees * DEGREE / 2, s = std::sin(half);
    return {axis.x * s, axis.y * s, axis.z * s, std::cos(half)};
}

Rotation RotationFraction(const Rotation & t, f32 share) {
    const f32 length = Length({t.x, t.y, t.z});
    if (length < 1e-6f) return {};
    const f32 half = std::atan2(length, t.w);
    return RotationAbout(Coord3f{t.x, t.y, t.z} * (1 / length),
                         (half > 1.5707963f ? half - 3.1415927f : half) * 2 / DEGREE * share);
}

Rotation RotationBetween(const Coord3f & fromAlong, const Coord3f & fromBeside, const Coord3f & along,
            const Coord3f & beside) {
    const Coord3f a0 = Normalize(fromAlong), c0 = Normalize(Cross(a0, fromBeside)), b0 = Cross(c0, a0);
    const Coord3f a1 = Normalize(along), c1 = Normalize(Cross(a1, beside)), b1 = Cross(c1, a1);
    const f32(&m)[3][3] = {{a1.x * a0.x + b1.x * b0.x + c1.x * c0.x, a1.x * a0.y + b1.x * b0.y + c1.x * c0.y,
                            a1.x * a0.z + b1.x * b0.z + c1.x * c0.z},
                           {a1.y * a0.x + b1.y * b0.x + c1.y * c0.x, a1.y * a0.y + b1.y * b0.y + c1.y * c0.y,
                            a1.y * a0.z + b1.y * b0.z + c1.y * c0.z},
                           {a1.z * a0.x + b1.z * b0.x + c1.z * c0.x, a1.z * a0.y + b1.z * b0.y + c1.z * c0.y,
                            a1.z * a0.z + b1.z * b0.z + c1.z * c0.z}};
    // The largest part first: it divides the others.
    const f32 squares[4] = {1 + m[0][0] - m[1][1] - m[2][2], 1 - m[0][0] + m[1][1] - m[2][2],
                            1 - m[0][0] - m[1][1] + m[2][2], 1 + m[0][0] + m[1][1] + m[2][2]};
    const u32 most = static_cast<u32>(std::max_element(squares, squares + 4) - squares);
    const f32 twice = std::sqrt(squares[most]), by = 0.5f / twice;
    const f32 xy = m[0][1] + m[1][0], yz = m[1][2] + m[2][1], zx = m[2][0] + m[0][2];
    const f32 wx = m[2][1] - m[1][2], wy = m[0][2] - m[2][0], wz = m[1][0] - m[0][1];
    switch (most) {
    case 0: return {twice / 2, xy * by, zx * by, wx * by};
    case 1: return {xy * by, twice / 2, yz * by, wy * by};
    case 2: return {zx * by, yz * by, twice / 2, wz * by};
    default: return {wx * by, wy * by, wz * by, twice / 2};
    }
}

Rotation RotationFromEuler(const Coord3f & degrees) {
    return RotationAbout({0, 0, 1}, -degrees.z) * RotationAbout({0, 1, 0}, -degrees.y) *
           RotationAbout({1, 0, 0}, degrees.x);
}

Coord3f SolveJoint(const Coord3f & from, Coord3f * to, f32 first, f32 second, const Coord3f & toward) {
    const Coord3f way = *to - from, along = Normalize(way);
    const f32 reach = Clamp(Length(way), std::fabs(first - second) + 0.05f, (first + second) * 0.9985f);
    *to = from + along * reach;
    const f32 down = (first * first - second * second + reach * reach) / (2 * reach);
    const Coord3f out = Normalize(toward - along * MathDot3(toward, along));
    return from + along * down + out * std::sqrt(std::max(first * first - down * down, 0.0f));
}

void PoseBuilder::SetRotation(u8 bone, const Rotation & turn) {
    const u8 parent = m_parents[bone];
    m_at[bone] = m_at[parent] + m_turn[parent] * (m_rest[bone] - m_rest[parent]);
    m_turn[bone] = turn;
}

void PoseBuilder::SetTransform(u8 bone, const Rotation & turn, const Coord3f & at) {
    m_at[bone] = at, m_turn[bone] = turn;
}

void PoseBuilder::SolveLimb(u8 upper, Coord3f * end, const Coord3f & toward, const Coord3f & atRest) {
    const u8 lower = static_cast<u8>(upper + 1), last = static_cast<u8>(upper + 2);
    const Coord3f joint =
        SolveJoint(m_at[upper], end, Length(RestOffset(upper, lower)), Length(RestOffset(lower, last)), toward);
    const Coord3f hingeAtRest = Cross(RestOffset(upper, last), atRest), hinge = Cross(*end - m_at[upper], toward);
    m_turn[upper] = RotationBetween(RestOffset(upper, lower), hingeAtRest, joint - m_at[upper], hinge);
    SetRotation(lower, RotationBetween(RestOffset(lower, last), hingeAtRest, *end - joint, hinge));
}

std::vector<BonePose> PoseBuilder::BuildKeys() const {
    std::vector<BonePose> keys(m_at.size());
    for (usize i = 1; i < keys.size(); ++i) {
        const u8 parent = m_parents[i];
        const Coord3f carried = m_at[parent] + m_turn[parent] * (m_rest[i] - m_rest[parent]);
        keys[i] = {Inverse(m_turn[parent]) * m_turn[i], Inverse(m_turn[parent]) * (m_at[i] - carried)};
    }
    return keys;
}

void SequencesWrite(std::vector<Sequence> motions, MdlFile * file) {
    std::stable_sort(motions.begin(), motions.end(),
                     [](const Sequence & a, const Sequence & b) { return a.id < b.id; });
    for (const Sequence & motion : motions) {
        const u32 first = file->times.Count(), keys = static_cast<u32>(motion.keys.size()),
                  tracks = file->tracks.Count();
        for (u32 i = 0; i < keys; ++i)
            file->times.Add(keys > 1 ? motion.seconds * static_cast<f32>(i) / static_cast<f32>(keys - 1) : 0);
        const auto track = [&](u32 type, u32 bone, const auto & value, const auto & isSame) {
            bool isStill = true;
            for (const auto & key : motion.keys) isStill = isStill && isSame(key[bone], motion.keys[0][bone]);
            const u32 count = isStill ? 1 : keys;
            file->tracks.Add({type, bone, first, count});
            for (u32 i = 0; i < count; ++i) file->values.Add(value(motion.keys[i][bone]));
        };
        for (u32 bone = 0; keys && bone < motion.keys[0].size(); ++bone) {
            if (!(motion.boneMask >> bone & 1)) continue;
            track(
                MDL_TRACK_ROTATION, bone,
                [](const BonePose & b) { return MdlValue{{b.rotation.x, b.rotation.y, b.rotation.z, b.rotation.w}}; },
                [](const BonePose & a, const BonePose & b) {
                    return std::fabs(a.rotation.x * b.rotation.x + a.rotation.y * b.rotation.y + a.rotation.z * b.rotation.z +
                                     a.rotation.w * b.rotation.w) > 0.9999999f;
                });
            bool isMoved = false;
            for (const auto & key : motion.keys) isMoved = isMoved || Length(key[bone].translation) > 1e-3f;
            if (isMoved)
                track(
                    MDL_TRACK_TRANSLATION, bone,
                    [](const BonePose & b) { return MdlValue{{b.translation.x, b.translation.y, b.translation.z, 0}}; },
                    [](const BonePose & a, const BonePose & b) { return Length(a.translation - b.translation) < 1e-3f; });
        }
        for (const SequenceTrack & extra : motion.tracks) {
            file->tracks.Add(
                {extra.type, extra.target, file->times.Count(), static_cast<u32>(extra.keys.size())});
            for (const auto & [time, value] : extra.keys)
                file->times.Add(time), file->values.Add({{value, 0, 0, 0}});
        }
        for (const ModelSeqEvent & event : motion.events) file->events.Add(event);
        file->sequences.Add({motion.id, motion.seconds, motion.value, static_cast<u32>(motion.events.size()),
                             file->tracks.Count() - tracks});
    }
}
