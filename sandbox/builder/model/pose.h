// pose.h - turns, and limbs that reach for a place: what movements are made of.
//
// Bones at rest have the axes of the model (mdlfile.h). A motion keeps how each is turned against its parent, and
// how it is moved, at even steps of time.
#pragma once
#include "engine/model/mdlfile.h"
#include "sandbox/builder/model/vec.h"
#include <vector>

struct Rotation {  // a unit quaternion
    f32 x = 0, y = 0, z = 0, w = 1;
};
Rotation operator*(const Rotation & a, const Rotation & b);  // b first
Coord3f operator*(const Rotation & turn, const Coord3f & v);
Rotation Inverse(const Rotation & turn);
Rotation RotationAbout(const Coord3f & unitAxis, f32 degrees);
Rotation RotationFraction(const Rotation & turn, f32 share);  // of the way from rest
// Takes one direction to another, and what stands beside it as near as possible beside that.
Rotation RotationBetween(const Coord3f & fromAlong, const Coord3f & fromBeside, const Coord3f & along,
            const Coord3f & beside);
// degrees: {forward, to the right, facing right}
Rotation RotationFromEuler(const Coord3f & degrees);

// Where the joint between two bones comes to lie that reach from one place to another; it points `toward`. A
// target too far away is brought nearer.
Coord3f SolveJoint(const Coord3f & from, Coord3f * to, f32 first, f32 second, const Coord3f & toward);

struct BonePose {
    Rotation rotation;
    Coord3f translation = {};
};
// Puts bones into their places one after the other, parents first.
class PoseBuilder {
public:
    PoseBuilder(const Coord3f * rest, const u8 * parents, u32 count)
        : m_rest(rest), m_parents(parents), m_at(count), m_turn(count) {}

    const Coord3f & BonePosition(u8 bone) const { return m_at[bone]; }
    const Rotation & BoneRotation(u8 bone) const { return m_turn[bone]; }
    Coord3f RestOffset(u8 from, u8 to) const { return m_rest[to] - m_rest[from]; }

    void SetRotation(u8 bone, const Rotation & turn);  // where its parent takes it; turned in the model
    void SetTransform(u8 bone, const Rotation & turn, const Coord3f & at);
    // Two bones in a row, of which the first is placed, meet in a joint and reach `end`, or as near as they can.
    // atRest: which way the joint points then.
    void SolveLimb(u8 upper, Coord3f * end, const Coord3f & toward, const Coord3f & atRest);

    std::vector<BonePose> BuildKeys() const;

private:
    const Coord3f * m_rest;
    const u8 * m_parents;  // the first bone is its own
    std::vector<Coord3f> m_at;
    std::vector<Rotation> m_turn;
};

struct SequenceTrack {  // of something else than bones' turns: sizes, meshes' alpha, switches of emitters
    MdlTrackType type;
    u32 target;
    std::vector<std::pair<f32, f32>> keys;  // time, value
};
struct Sequence {
    u32 id;
    f32 seconds;
    std::vector<ModelSeqEvent> events;
    std::vector<std::vector<BonePose>> keys;  // evenly over the time; one a bone each
    u64 boneMask = ~0ull;                        // which ones it moves, one bit each
    u32 value = 0;
    std::vector<SequenceTrack> tracks = {};
};

// In the order of their ids. Call it once, with all.
void SequencesWrite(std::vector<Sequence> motions, MdlFile * file);
