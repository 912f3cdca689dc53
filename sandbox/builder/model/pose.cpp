#include "sandbox/builder/model/pose.h"
#include <algorithm>

Rotation operator*(const Rotation & a, const Rotation & b) {
    return {a.w * b.x + a.x * b.w + a.y * b.z - a.z * b.y, a.w * b.y - a.x * b.z + a.y * b.w + a.z * b.x,
            a.w * b.z + a.x * b.y - a.y * b.x + a.z * b.w, a.w * b.w - a.x * b.x - a.y * b.y - a.z * b.z};
}
Coord3f operator*(const Rotation & t, const Coord3f & v) {
    const Coord3f axis = {t.x, t.y, t.z}, cross = Cross(axis, v) * 2;
    return v + cross * t.w + Cross(axis, cross);
}
Rotation Inverse(const Rotation & rotation) { return {-rotation.x, -rotation.y, -rotation.z, rotation.w}; }

Rotation RotationAbout(const Coord3f & unitAxis, f32 degrees) {
    const f32 halfAngle = degrees * RADIANS_PER_DEGREE / 2, sine = std::sin(halfAngle);
    return {unitAxis.x * sine, unitAxis.y * sine, unitAxis.z * sine, std::cos(halfAngle)};
}

Rotation RotationFraction(const Rotation & rotation, f32 fraction) {
    const f32 length = Length({rotation.x, rotation.y, rotation.z});
    if (length < 1e-6f) return {};
    const f32 halfAngle = std::atan2(length, rotation.w);
    return RotationAbout(Coord3f{rotation.x, rotation.y, rotation.z} * (1 / length),
                         (halfAngle > 1.5707963f ? halfAngle - 3.1415927f : halfAngle) * 2 /
                             RADIANS_PER_DEGREE * fraction);
}

Rotation RotationBetween(const Coord3f & fromForward, const Coord3f & fromSide, const Coord3f & toForward,
                         const Coord3f & toSide) {
    // a, b, c: orthogonal axes before (0) and after (1) the rotation; m is the rotation's matrix.
    const Coord3f a0 = Normalize(fromForward), c0 = Normalize(Cross(a0, fromSide)), b0 = Cross(c0, a0);
    const Coord3f a1 = Normalize(toForward), c1 = Normalize(Cross(a1, toSide)), b1 = Cross(c1, a1);
    const f32(&m)[3][3] = {{a1.x * a0.x + b1.x * b0.x + c1.x * c0.x, a1.x * a0.y + b1.x * b0.y + c1.x * c0.y,
                            a1.x * a0.z + b1.x * b0.z + c1.x * c0.z},
                           {a1.y * a0.x + b1.y * b0.x + c1.y * c0.x, a1.y * a0.y + b1.y * b0.y + c1.y * c0.y,
                            a1.y * a0.z + b1.y * b0.z + c1.y * c0.z},
                           {a1.z * a0.x + b1.z * b0.x + c1.z * c0.x, a1.z * a0.y + b1.z * b0.y + c1.z * c0.y,
                            a1.z * a0.z + b1.z * b0.z + c1.z * c0.z}};
    // Divides by the largest component, for precision.
    const f32 squares[4] = {1 + m[0][0] - m[1][1] - m[2][2], 1 - m[0][0] + m[1][1] - m[2][2],
                            1 - m[0][0] - m[1][1] + m[2][2], 1 + m[0][0] + m[1][1] + m[2][2]};
    const u32 largest = static_cast<u32>(std::max_element(squares, squares + 4) - squares);
    const f32 twiceLargest = std::sqrt(squares[largest]), scale = 0.5f / twiceLargest;
    const f32 xy = m[0][1] + m[1][0], yz = m[1][2] + m[2][1], zx = m[2][0] + m[0][2];
    const f32 wx = m[2][1] - m[1][2], wy = m[0][2] - m[2][0], wz = m[1][0] - m[0][1];
    switch (largest) {
    case 0: return {twiceLargest / 2, xy * scale, zx * scale, wx * scale};
    case 1: return {xy * scale, twiceLargest / 2, yz * scale, wy * scale};
    case 2: return {zx * scale, yz * scale, twiceLargest / 2, wz * scale};
    default: return {wx * scale, wy * scale, wz * scale, twiceLargest / 2};
    }
}

Rotation RotationFromEuler(const Coord3f & degrees) {
    return RotationAbout({0, 0, 1}, -degrees.z) * RotationAbout({0, 1, 0}, -degrees.y) *
           RotationAbout({1, 0, 0}, degrees.x);
}

Coord3f SolveJoint(const Coord3f & from, Coord3f * end, f32 firstLength, f32 secondLength,
                   const Coord3f & bendDirection) {
    const Coord3f offset = *end - from, direction = Normalize(offset);
    const f32 reach = Clamp(Length(offset), std::fabs(firstLength - secondLength) + 0.05f,
                            (firstLength + secondLength) * 0.9985f);
    *end = from + direction * reach;
    const f32 distanceAlong =  // by the law of cosines
        (firstLength * firstLength - secondLength * secondLength + reach * reach) / (2 * reach);
    const Coord3f sideways = Normalize(bendDirection - direction * MathDot3(bendDirection, direction));
    return from + direction * distanceAlong +
           sideways * std::sqrt(std::max(firstLength * firstLength - distanceAlong * distanceAlong, 0.0f));
}

void PoseBuilder::SetRotation(u8 bone, const Rotation & rotation) {
    const u8 parent = m_parents[bone];  // its pose determines the bone's position
    m_positions[bone] =
        m_positions[parent] + m_rotations[parent] * (m_restPositions[bone] - m_restPositions[parent]);
    m_rotations[bone] = rotation;
}

void PoseBuilder::SetTransform(u8 bone, const Rotation & rotation, const Coord3f & position) {
    m_positions[bone] = position, m_rotations[bone] = rotation;
}

void PoseBuilder::SolveLimb(u8 upper, Coord3f * end, const Coord3f & bendDirection,
                            const Coord3f & restDirection) {
    const u8 lower = static_cast<u8>(upper + 1), last = static_cast<u8>(upper + 2);
    const Coord3f joint = SolveJoint(m_positions[upper], end, Length(RestOffset(upper, lower)),
                                     Length(RestOffset(lower, last)), bendDirection);
    const Coord3f restHingeAxis = Cross(RestOffset(upper, last), restDirection),
                  hingeAxis = Cross(*end - m_positions[upper], bendDirection);
    m_rotations[upper] =
        RotationBetween(RestOffset(upper, lower), restHingeAxis, joint - m_positions[upper], hingeAxis);
    SetRotation(lower, RotationBetween(RestOffset(lower, last), restHingeAxis, *end - joint, hingeAxis));
}

std::vector<BonePose> PoseBuilder::BuildKeyFrame() const {
    std::vector<BonePose> bonePoses(m_positions.size());
    for (usize i = 1; i < bonePoses.size(); ++i) {
        const u8 parent = m_parents[i];
        const Coord3f inheritedPosition =
            m_positions[parent] + m_rotations[parent] * (m_restPositions[i] - m_restPositions[parent]);
        bonePoses[i] = {Inverse(m_rotations[parent]) * m_rotations[i],
                        Inverse(m_rotations[parent]) * (m_positions[i] - inheritedPosition)};
    }
    return bonePoses;
}

void SequencesWrite(std::vector<Sequence> sequences, MdlFile * file) {
    std::stable_sort(sequences.begin(), sequences.end(),
                     [](const Sequence & a, const Sequence & b) { return a.id < b.id; });
    for (const Sequence & sequence : sequences) {
        const u32 firstTime = file->times.Count(), keyCount = static_cast<u32>(sequence.keys.size()),
                  firstTrack = file->tracks.Count();
        for (u32 i = 0; i < keyCount; ++i)
            file->times.Add(
                keyCount > 1 ? sequence.seconds * static_cast<f32>(i) / static_cast<f32>(keyCount - 1) : 0);
        const auto addTrack = [&](u32 type, u32 bone, const auto & getValue, const auto & isSame) {
            bool isConstant = true;
            for (const auto & key : sequence.keys)
                isConstant = isConstant && isSame(key[bone], sequence.keys[0][bone]);
            const u32 trackKeyCount = isConstant ? 1 : keyCount;
            file->tracks.Add({type, bone, firstTime, trackKeyCount});
            for (u32 i = 0; i < trackKeyCount; ++i) file->values.Add(getValue(sequence.keys[i][bone]));
        };
        for (u32 bone = 0; keyCount && bone < sequence.keys[0].size(); ++bone) {
            if (!(sequence.boneMask >> bone & 1)) continue;
            addTrack(
                MDL_TRACK_ROTATION, bone,
                [](const BonePose & b) {
                    return MdlValue{{b.rotation.x, b.rotation.y, b.rotation.z, b.rotation.w}};
                },
                [](const BonePose & a, const BonePose & b) {
                    return std::fabs(a.rotation.x * b.rotation.x + a.rotation.y * b.rotation.y +
                                     a.rotation.z * b.rotation.z + a.rotation.w * b.rotation.w) > 0.9999999f;
                });
            bool isMoved = false;
            for (const auto & key : sequence.keys) isMoved = isMoved || Length(key[bone].translation) > 1e-3f;
            if (isMoved)
                addTrack(
                    MDL_TRACK_TRANSLATION, bone,
                    [](const BonePose & b) {
                        return MdlValue{{b.translation.x, b.translation.y, b.translation.z, 0}};
                    },
                    [](const BonePose & a, const BonePose & b) {
                        return Length(a.translation - b.translation) < 1e-3f;
                    });
        }
        for (const SequenceTrack & track : sequence.tracks) {
            file->tracks.Add(
                {track.type, track.target, file->times.Count(), static_cast<u32>(track.keys.size())});
            for (const auto & [time, value] : track.keys)
                file->times.Add(time), file->values.Add({{value, 0, 0, 0}});
        }
        for (const ModelSeqEvent & event : sequence.events) file->events.Add(event);
        file->sequences.Add({sequence.id, sequence.seconds, sequence.value,
                             static_cast<u32>(sequence.events.size()), file->tracks.Count() - firstTrack});
    }
}
