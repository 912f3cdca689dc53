#include "sandbox/content/people/personpose.h"
#include <algorithm>

namespace {

class Solver : public PoseBuilder {
public:
    explicit Solver(const Rig & rig) : PoseBuilder(rig.joints, BONE_PARENTS, BONE_COUNT), m_rig(rig) {}

    void Solve(const PersonPose & pose) {
        SetTransform(BONE_PELVIS, RotationFromEuler(pose.hips),
                     m_rig.joints[BONE_PELVIS] + ZUp(pose.hipOffset.x, pose.hipOffset.y, pose.hipOffset.z));
        const Rotation pelvis = BoneRotation(BONE_PELVIS), chest = pelvis * RotationFromEuler(pose.chest);
        SetRotation(BONE_SPINE, pelvis * RotationFromEuler(pose.chest * 0.45f));
        SetRotation(BONE_CHEST, chest);
        SetRotation(BONE_NECK, chest * RotationFromEuler(pose.head * 0.4f));
        SetRotation(BONE_HEAD, chest * RotationFromEuler(pose.head));
        SetRotation(BONE_JAW, BoneRotation(BONE_HEAD) * RotationAbout(VEC_RIGHT, pose.jaw));
        SetRotation(BONE_CAPE, chest * RotationAbout(VEC_RIGHT, pose.cape));
        for (u32 side = 0; side < 2; ++side) {
            SolveArm(side ? -1 : 1, pose.arms[side], static_cast<u8>(BONE_COLLAR_R + side * BONES_PER_SIDE));
            SolveLeg(side ? -1 : 1, pose.legs[side], static_cast<u8>(BONE_THIGH_R + side * BONES_PER_SIDE));
        }
        constexpr f32 FORWARD = 1, BACKWARD = -1;
        SwingSkirtPanels(BONE_SKIRT_FRONT_R, BONE_SHIN_R, FORWARD);
        SwingSkirtPanels(BONE_SKIRT_FRONT_LOW_R, BONE_FOOT_R, FORWARD);
        SwingSkirtPanels(BONE_SKIRT_BACK_R, BONE_SHIN_R, BACKWARD, pose.skirtSpread);
        SwingSkirtPanels(BONE_SKIRT_BACK_LOW_R, BONE_FOOT_R, BACKWARD);
        SpreadHem(pose.skirtSpread);
    }

private:
    void SolveArm(f32 side, const ArmPose & arm, u8 collar) {
        const u8 upper = static_cast<u8>(collar + 1), lower = static_cast<u8>(collar + 2),
                 hand = static_cast<u8>(collar + 3);
        const Rotation chest = BoneRotation(BONE_CHEST);
        const f32 lift = 26 * Clamp(arm.hand.z + 0.3f, 0, 1), ahead = 16 * Clamp(arm.hand.y, -0.6f, 1);
        SetRotation(collar,
                    chest * RotationAbout(VEC_FRONT, lift * side) * RotationAbout({0, 0, 1}, ahead * side));
        SetRotation(upper, {});
        const auto turned = [&](const Coord3f & v) { return chest * ZUp(v.x * side, v.y, v.z); };
        Coord3f end = BonePosition(upper) +
                      turned(arm.hand) * (Length(RestOffset(upper, lower)) + Length(RestOffset(lower, hand)));
        SolveLimb(upper, &end, turned(arm.elbow), {0, -1, 0});
        // The hand continues the direction of the forearm as far as the thumb allows; the forearm takes half
        // of its twist.
        const Coord3f forearmDirection = Normalize(end - BonePosition(lower)),
                      restDirection = Normalize(RestOffset(lower, hand));
        const Coord3f thumbAtRest = VEC_FRONT - restDirection * restDirection.y;
        const Rotation rotation =
                           RotationBetween(thumbAtRest, restDirection, turned(arm.thumb), forearmDirection),
                       forearm = BoneRotation(lower);
        const Coord3f currentThumb = forearm * thumbAtRest, targetThumb = rotation * thumbAtRest;
        const Coord3f currentNormal =
                          currentThumb - forearmDirection * MathDot3(currentThumb, forearmDirection),
                      targetNormal = targetThumb - forearmDirection * MathDot3(targetThumb, forearmDirection);
        const f32 twist = std::atan2(MathDot3(Cross(currentNormal, targetNormal), forearmDirection),
                                     MathDot3(currentNormal, targetNormal)) /
                          RADIANS_PER_DEGREE;
        SetRotation(lower, RotationAbout(forearmDirection, twist * 0.5f) * forearm);
        SetRotation(hand, rotation);
    }

    void SolveLeg(f32 side, const LegPose & leg, u8 thigh) {
        const u8 foot = static_cast<u8>(thigh + 2), toes = static_cast<u8>(thigh + 3);
        const Rotation rotation =
            RotationAbout({0, 0, 1}, -leg.toesOut * side) * RotationAbout(VEC_RIGHT, leg.pitch);
        SetRotation(thigh, {});
        const Coord3f ballOfFoot = m_rig.joints[toes] + ZUp(leg.foot.x * side, leg.foot.y, leg.foot.z);
        Coord3f ankle = ballOfFoot - rotation * RestOffset(foot, toes);
        const f32 kneeAngle = (leg.kneeOut + leg.toesOut * 0.5f) * side * RADIANS_PER_DEGREE;
        SolveLimb(thigh, &ankle,
                  RotationFraction(BoneRotation(BONE_PELVIS), 0.5f) *
                      Coord3f{std::sin(kneeAngle), std::cos(kneeAngle), 0},
                  VEC_FRONT);
        SetRotation(foot, rotation);
        SetRotation(toes, rotation * RotationAbout(VEC_RIGHT, -leg.toesBend));
    }

    // Rotates the panels of both sides until each is clear of this joint of its leg. The other leg pulls it along.
    // overHeels: 1 covers the heels of somebody who sits on them.
    void SwingSkirtPanels(u8 rightPanel, u8 rightJoint, f32 direction, f32 overHeels = 0) {
        constexpr f32 PULL = 0.75f,  // less, and boots would pierce the middle of the hem
            OVER_HEELS = 10;         // degrees
        const Rotation pelvis = BoneRotation(BONE_PELVIS);
        const auto degrees = [](const Coord3f & v) { return std::atan2(v.y, v.z) / RADIANS_PER_DEGREE; };
        f32 swings[2];  // right, left
        for (u8 side = 0; side < 2; ++side) {
            const u8 panel = static_cast<u8>(rightPanel + side * SKIRT_BONES_PER_SIDE);
            SetRotation(panel, pelvis);
            const Coord3f toJoint =
                Inverse(pelvis) *
                (BonePosition(static_cast<u8>(rightJoint + side * BONES_PER_SIDE)) - BonePosition(panel));
            swings[side] = direction * (degrees(toJoint) - degrees(RestOffset(panel, rightJoint)));
        }
        for (u8 side = 0; side < 2; ++side) {
            const f32 swing =
                Mix(std::max(swings[side], Mix(swings[side], swings[1 - side], PULL)), OVER_HEELS, overHeels);
            SetRotation(static_cast<u8>(rightPanel + side * SKIRT_BONES_PER_SIDE),
                        pelvis * RotationAbout(VEC_RIGHT, -swing * direction));
        }
    }

    // Lays the hem on the ground around somebody who sits. amount: 0 to 1
    void SpreadHem(f32 amount) {
        constexpr f32 DEGREES = 58;
        constexpr Coord3f CENTRE = ZUp(0, 0, 3.8f);
        const auto spread = [&](u8 panel, f32 toRight, f32 toFront) {
            const Rotation current = BoneRotation(panel),
                           target = RotationAbout(Normalize({-toFront, toRight, 0}), DEGREES);
            SetTransform(panel, current * RotationFraction(Inverse(current) * target, amount),
                         Mix(BonePosition(panel), CENTRE, amount));
        };
        spread(BONE_SKIRT_FRONT_LOW_R, 1, 1), spread(BONE_SKIRT_FRONT_LOW_L, -1, 1);
        spread(BONE_SKIRT_BACK_LOW_R, 1, -1), spread(BONE_SKIRT_BACK_LOW_L, -1, -1);
    }

    const Rig & m_rig;
};

}  // namespace

void SolvePersonPose(const Rig & rig, const PersonPose & pose, std::vector<BonePose> * bones) {
    Solver solver(rig);
    solver.Solve(pose);
    *bones = solver.BuildKeyFrame();
}
