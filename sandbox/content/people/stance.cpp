#include "sandbox/content/people/stance.h"
#include <algorithm>
#include <array>
#include <bit>

static_assert(sizeof(Stance) % sizeof(f32) == 0);

Stance StanceMix(const Stance & a, const Stance & b, f32 share) {
    using Values = std::array<f32, sizeof(Stance) / sizeof(f32)>;
    Values       mixed = std::bit_cast<Values>(a);
    const Values to = std::bit_cast<Values>(b);
    for (usize i = 0; i < mixed.size(); ++i) mixed[i] += (to[i] - mixed[i]) * share;
    return std::bit_cast<Stance>(mixed);
}

Stance StanceMirrored(const Stance & s) {
    Stance     m = s;
    const auto flip = [](Coord3f * degrees) { degrees->y = -degrees->y, degrees->z = -degrees->z; };
    m.pelvis.x = -s.pelvis.x;
    flip(&m.hips), flip(&m.chest), flip(&m.head);
    std::swap(m.arms[0], m.arms[1]);
    std::swap(m.legs[0], m.legs[1]);
    return m;
}

namespace {

class Solver {
public:
    Solver(const Rig & rig, const Stance & stance) : m_rig(rig), m_stance(stance) {}

    void Solve(std::vector<MotionBone> * bones) {
        const Stance & s = m_stance;
        m_at[BONE_ROOT] = {};
        m_at[BONE_PELVIS] = m_rig.at[BONE_PELVIS] + At(s.pelvis.x, s.pelvis.y, s.pelvis.z);
        m_turn[BONE_PELVIS] = TurnBody(s.hips);
        Place(BONE_SPINE, m_turn[BONE_PELVIS] * TurnBody(s.chest * 0.45f));
        Place(BONE_CHEST, m_turn[BONE_PELVIS] * TurnBody(s.chest));
        Place(BONE_NECK, m_turn[BONE_CHEST] * TurnBody(s.head * 0.4f));
        Place(BONE_HEAD, m_turn[BONE_CHEST] * TurnBody(s.head));
        Place(BONE_JAW, m_turn[BONE_HEAD] * TurnAbout({1, 0, 0}, s.jaw));
        Place(BONE_CAPE, m_turn[BONE_CHEST] * TurnAbout({1, 0, 0}, s.cape));
        for (u32 side = 0; side < 2; ++side) {
            SolveArm(side ? -1 : 1, s.arms[side], static_cast<u8>(BONE_COLLAR_R + side * BONES_OF_SIDE));
            SolveLeg(side ? -1 : 1, s.legs[side], static_cast<u8>(BONE_THIGH_R + side * BONES_OF_SIDE));
        }
        bones->assign(BONES, {});
        for (u32 i = 1; i < BONES; ++i) (*bones)[i].turn = Inverse(m_turn[BONE_PARENTS[i]]) * m_turn[i];
        (*bones)[BONE_PELVIS].move = m_at[BONE_PELVIS] - m_rig.at[BONE_PELVIS];
    }

private:
    void Place(u8 bone, const Turn & turn) {
        const u8 parent = BONE_PARENTS[bone];
        m_at[bone] = m_at[parent] + m_turn[parent] * (m_rig.at[bone] - m_rig.at[parent]);
        m_turn[bone] = turn;
    }
    Coord3f Rest(u8 from, u8 to) const { return m_rig.at[to] - m_rig.at[from]; }

    // Turns both bones of a limb so that they meet in the joint. `hinge` stands across the limb at rest.
    void Bend(u8 upper, const Coord3f & joint, const Coord3f & end, const Coord3f & hingeAtRest,
              const Coord3f & hinge) {
        const u8 lower = static_cast<u8>(upper + 1), last = static_cast<u8>(upper + 2);
        m_turn[upper] = TurnTo(Rest(upper, lower), hingeAtRest, joint - m_at[upper], hinge);
        Place(lower, TurnTo(Rest(lower, last), hingeAtRest, end - joint, hinge));
    }

    void SolveArm(f32 side, const ArmStance & arm, u8 collar) {
        const u8 upper = static_cast<u8>(collar + 1), lower = static_cast<u8>(collar + 2),
                 hand = static_cast<u8>(collar + 3);
        const Turn chest = m_turn[BONE_CHEST];
        const f32  lift = 26 * Clamp(arm.hand.z + 0.3f, 0, 1), ahead = 16 * Clamp(arm.hand.y, -0.6f, 1);
        Place(collar, chest * TurnAbout({0, 1, 0}, lift * side) * TurnAbout({0, 0, 1}, ahead * side));
        Place(upper, {});
        const auto    turned = [&](const Coord3f & v) { return chest * At(v.x * side, v.y, v.z); };
        const f32     first = Length(Rest(upper, lower)), second = Length(Rest(lower, hand));
        Coord3f       end = m_at[upper] + turned(arm.hand) * (first + second);
        const Coord3f toward = turned(arm.elbow),
                      elbow = ReachJoint(m_at[upper], &end, first, second, toward);
        Bend(upper, elbow, end, Cross(Rest(upper, hand), {0, -1, 0}), Cross(end - m_at[upper], toward));
        // The hand goes on along the forearm as far as the thumb lets it; half its twist is the forearm's.
        const Coord3f along = Unit(end - elbow), thumb = Unit(turned(arm.thumb)),
                      restAlong = Unit(Rest(lower, hand));
        const Coord3f thumbAtRest = VEC_FRONT - restAlong * restAlong.y;
        const Turn    turn = TurnTo(thumbAtRest, restAlong, thumb, along);
        const Coord3f now = m_turn[lower] * thumbAtRest, wanted = turn * thumbAtRest;
        const Coord3f a = now - along * MathDot3(now, along), b = wanted - along * MathDot3(wanted, along);
        const f32     twist = std::atan2(MathDot3(Cross(a, b), along), MathDot3(a, b)) / 0.017453293f;
        m_turn[lower] = TurnAbout(along, twist * 0.5f) * m_turn[lower];
        Place(hand, turn);
    }

    void SolveLeg(f32 side, const LegStance & leg, u8 thigh) {
        const u8 shin = static_cast<u8>(thigh + 1), foot = static_cast<u8>(thigh + 2),
                 toes = static_cast<u8>(thigh + 3);
        const Turn out = TurnAbout({0, 0, 1}, -leg.out * side), turn = out * TurnAbout({1, 0, 0}, leg.pitch);
        Place(thigh, {});
        const Coord3f ball = m_rig.at[toes] + At(leg.foot.x * side, leg.foot.y, leg.foot.z);
        Coord3f       ankle = ball - turn * Rest(foot, toes);
        const f32     knee = (leg.knee + leg.out * 0.5f) * side * 0.017453293f;
        const Coord3f toward =
            TurnPart(m_turn[BONE_PELVIS], 0.5f) * Coord3f{std::sin(knee), std::cos(knee), 0};
        const Coord3f joint =
            ReachJoint(m_at[thigh], &ankle, Length(Rest(thigh, shin)), Length(Rest(shin, foot)), toward);
        Bend(thigh, joint, ankle, Cross(Rest(thigh, foot), VEC_FRONT), Cross(ankle - m_at[thigh], toward));
        Place(foot, turn);
        Place(toes, turn * TurnAbout({1, 0, 0}, -leg.bend));
    }

    const Rig &    m_rig;
    const Stance & m_stance;
    Coord3f        m_at[BONES];
    Turn           m_turn[BONES];
};

}  // namespace

void StanceSolve(const Rig & rig, const Stance & stance, std::vector<MotionBone> * bones) {
    Solver(rig, stance).Solve(bones);
}
