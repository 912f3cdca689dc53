// pose.h - rotations, inverse kinematics, and animation sequences.
//
// At rest all bones have the model's axes (see mdlfile.h). A sequence stores each bone's rotation and translation
// relative to its parent, at regular intervals.
#pragma once
#include "engine/model/mdlfile.h"
#include "sandbox/builder/model/vec.h"
#include <vector>

struct Rotation {  // unit quaternion
    f32 x = 0, y = 0, z = 0, w = 1;
};
Rotation operator*(const Rotation & a, const Rotation & b);  // applies b first
Coord3f operator*(const Rotation & rotation, const Coord3f & v);
Rotation Inverse(const Rotation & rotation);
Rotation RotationAbout(const Coord3f & unitAxis, f32 degrees);
// interpolates between no rotation and this one
Rotation RotationFraction(const Rotation & rotation, f32 fraction);
// Rotates fromForward to toForward, and fromSide as near to toSide as possible.
Rotation RotationBetween(const Coord3f & fromForward, const Coord3f & fromSide, const Coord3f & toForward,
                         const Coord3f & toSide);
// degrees: pitch forward, roll to the right, yaw to the right
Rotation RotationFromEuler(const Coord3f & degrees);

// Returns the position of the joint between two bones that reach from `from` to `end`. The joint points in the
// `bendDirection`. If `end` is out of reach, it is moved closer.
Coord3f SolveJoint(const Coord3f & from, Coord3f * end, f32 firstLength, f32 secondLength,
                   const Coord3f & bendDirection);

struct BonePose {
    Rotation rotation;
    Coord3f translation = {};
};
// Poses the bones of a skeleton in model space, parents before children.
class PoseBuilder {
public:
    PoseBuilder(const Coord3f * rest, const u8 * parents, u32 count)
        : m_restPositions(rest), m_parents(parents), m_positions(count), m_rotations(count) {}

    const Coord3f & BonePosition(u8 bone) const { return m_positions[bone]; }
    const Rotation & BoneRotation(u8 bone) const { return m_rotations[bone]; }
    Coord3f RestOffset(u8 from, u8 to) const { return m_restPositions[to] - m_restPositions[from]; }

    // in model space; the position follows from the parent
    void SetRotation(u8 bone, const Rotation & rotation);
    void SetTransform(u8 bone, const Rotation & rotation, const Coord3f & position);
    // Bends a limb of two bones (`upper` must already be placed) so that it ends at `end`, or as near as possible.
    // restDirection: where the joint points at rest
    void SolveLimb(u8 upper, Coord3f * end, const Coord3f & bendDirection, const Coord3f & restDirection);

    std::vector<BonePose> BuildKeyFrame() const;

private:
    const Coord3f * m_restPositions;
    const u8 * m_parents;  // the root is its own parent
    std::vector<Coord3f> m_positions;
    std::vector<Rotation> m_rotations;
};

struct SequenceTrack {  // animates anything but bones: scales, mesh opacity, emitters
    MdlTrackType type;
    u32 target;
    std::vector<std::pair<f32, f32>> keys;  // seconds, value
};
struct Sequence {
    u32 id;
    f32 seconds;
    std::vector<ModelSeqEvent> events;
    std::vector<std::vector<BonePose>> keys;  // per frame, one pose per bone; frames are equally spaced
    u64 boneMask = ~0ull;                     // the animated bones, one bit each
    u32 value = 0;
    std::vector<SequenceTrack> tracks = {};
};

// Sorts the sequences by id. Call it once, with all of them.
void SequencesWrite(std::vector<Sequence> sequences, MdlFile * file);
