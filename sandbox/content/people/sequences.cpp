#include "sandbox/content/people/sequences.h"
#include "qv/agentview/avkeys.h"
#include <algorithm>
#include <array>
#include <bit>
#include <functional>

namespace {

constexpr f32 PI = 3.1415927f;

// letters of the animation classes (AvSeqKey)
constexpr char ANIM_UNARMED = 'u', ANIM_SHIELD = 's', ANIM_SWORD = 'w', ANIM_HAMMER = 'h', ANIM_BOW = 'b',
               ANIM_STAFF = 'c', ANIM_ROD = 'r', ANIM_SPEAR = 'a';

// --- sequences from key poses with smooth interpolation

struct Key {
    f32 seconds;
    PersonPose pose;
};

Sequence SampleSequence(u32 id, f32 seconds, const Rig & rig, const std::function<PersonPose(f32)> & poseAt,
                        f32 keysPerSecond = 20) {
    Sequence sequence = {id, seconds};
    const u32 steps = static_cast<u32>(std::ceil(seconds * keysPerSecond));
    for (u32 i = 0; i <= steps; ++i) {
        sequence.keys.emplace_back();
        SolvePersonPose(rig, poseAt(seconds * static_cast<f32>(i) / static_cast<f32>(steps)),
                        &sequence.keys.back());
    }
    return sequence;
}

enum Repetition {
    PLAY_ONCE,
    LOOP
};
// Interpolates between the keys with a smooth curve; a loop continues from its last key to the first.
PersonPose InterpolatePose(const std::vector<Key> & keys, f32 seconds, Repetition repetition, f32 time) {
    const bool isLoop = repetition == LOOP;
    const i32 count = static_cast<i32>(keys.size());
    const auto keyAt = [&](i32 i) {
        if (!isLoop) return keys[static_cast<usize>(std::clamp(i, 0, count - 1))];
        Key key = keys[static_cast<usize>((i % count + count) % count)];
        const i32 laps = (i - (i % count + count) % count) / count;
        key.seconds += static_cast<f32>(laps) * seconds;
        return key;
    };
    i32 i = isLoop ? -1 : 0;
    while (i + 1 < count + (isLoop ? 1 : 0) && keyAt(i + 1).seconds <= time) ++i;
    const Key a = keyAt(i), b = keyAt(i + 1);
    if (b.seconds <= a.seconds) return a.pose;
    const Key previousKey = keyAt(i - 1), nextKey = keyAt(i + 2);
    const f32 t = (time - a.seconds) / (b.seconds - a.seconds), t2 = t * t, t3 = t2 * t;
    // Scales the difference of two keys to the duration of this segment.
    const auto slope = [&](const Key & from, const Key & to) {
        return to.seconds > from.seconds ? (b.seconds - a.seconds) / (to.seconds - from.seconds) : 0.0f;
    };
    // Hermite interpolation. The tangents are reduced to limit overshooting.
    const f32 startSlope = slope(previousKey, b) * 0.8f, endSlope = slope(a, nextKey) * 0.8f;
    const f32 h1 = t3 - 2 * t2 + t, h2 = 3 * t2 - 2 * t3, h3 = t3 - t2;
    using Values = std::array<f32, sizeof(PersonPose) / sizeof(f32)>;
    const Values p = std::bit_cast<Values>(previousKey.pose), q = std::bit_cast<Values>(a.pose);
    const Values r = std::bit_cast<Values>(b.pose), v = std::bit_cast<Values>(nextKey.pose);
    Values sum;
    for (usize k = 0; k < sum.size(); ++k)
        sum[k] = q[k] + h2 * (r[k] - q[k]) + h1 * startSlope * (r[k] - p[k]) + h3 * endSlope * (v[k] - q[k]);
    return std::bit_cast<PersonPose>(sum);
}

// --- standing

// The weight is on the right leg; the left foot is beside and ahead of the right one. The hips are lower on
// the free side, and the shoulders compensate for that.
PersonPose GetRelaxedPose(Sex sex) {
    const bool isMan = sex == MALE;
    PersonPose pose;
    pose.hipOffset = {1.4f, 0.2f, -0.7f};
    pose.hips = {-1, isMan ? -2.5f : -4.5f, 6};
    pose.chest = {2, isMan ? 4.0f : 7.0f, -9};
    pose.head = {2, -2.5f, 4};
    const f32 hipDistance = isMan ? 0.16f : 0.24f;  // of the hands, which must clear long skirts
    pose.arms[0].hand = {hipDistance, 0.10f, -0.955f}, pose.arms[1].hand = {hipDistance, 0.15f, -0.93f};
    for (ArmPose & arm : pose.arms) arm.elbow = {0.45f, -1, 0}, arm.thumb = {-0.35f, 1, -0.1f};
    pose.legs[0].foot = {isMan ? -1.4f : -2.4f, -0.8f, 0},
    pose.legs[1].foot = {isMan ? 0.4f : -0.8f, 2.2f, 0};
    pose.legs[0].toesOut = 12, pose.legs[1].toesOut = 24, pose.legs[1].kneeOut = isMan ? 14 : 6;
    return pose;
}
// The same with the weight on the left leg; the feet stay in place.
PersonPose GetShiftedWeightPose(Sex sex) {
    PersonPose pose = GetRelaxedPose(sex);
    pose.hipOffset = {-1.2f, 0.5f, -0.8f};
    for (Coord3f * angles : {&pose.hips, &pose.chest, &pose.head}) angles->y = -angles->y;
    pose.hips.z = -4, pose.chest.z = 3, pose.head.z = -9;
    return pose;
}

// Combat stance; the position of the hands depends on the weapon.
PersonPose GetCombatPose(Sex sex, char weaponClass) {
    PersonPose pose;
    pose.hipOffset = {0, 0.3f, -2.6f};
    pose.hips = {4, 0, 24}, pose.chest = {6, 0, -10}, pose.head = {-7, 0, -12};
    pose.legs[0].foot = {0.2f, -5, 0}, pose.legs[0].toesOut = 34, pose.legs[0].kneeOut = 14;
    pose.legs[1].foot = {-0.3f, 4.2f, 0}, pose.legs[1].toesOut = 2;
    ArmPose &right = pose.arms[0], &left = pose.arms[1];
    right = {{0.02f, 0.40f, -0.42f}, {0.7f, -0.7f, -0.8f}, {-0.2f, 0.5f, 0.9f}};
    left = {{-0.02f, 0.52f, -0.32f}, {0.7f, -0.6f, -0.8f}, {-0.2f, 0.4f, 0.9f}};
    switch (weaponClass) {
    case ANIM_SHIELD:
    case ANIM_SWORD:
        right = {{0.16f, 0.42f, -0.50f}, {0.8f, -0.7f, -0.6f}, {-0.25f, 0.62f, 0.75f}};
        left = {{0.20f, 0.28f, -0.62f}, {0.7f, -0.8f, -0.5f}, {-0.2f, 0.8f, 0.4f}};
        break;
    case ANIM_HAMMER:
        right = {{0.02f, 0.34f, -0.66f}, {0.9f, -0.7f, -0.3f}, {-0.62f, 0.25f, 0.70f}};
        left = {{-0.10f, 0.52f, -0.40f}, {0.9f, -0.4f, -0.6f}, {0.62f, 0.25f, 0.70f}};
        break;
    case ANIM_BOW:
        right = {{0.18f, 0.28f, -0.66f}, {0.8f, -0.9f, -0.2f}, {-0.3f, 0.9f, 0.2f}};
        left = {{0.05f, 0.62f, -0.55f}, {0.9f, -0.3f, -0.4f}, {0.25f, 0.1f, 1}};
        break;
    case ANIM_STAFF:
    case ANIM_ROD:
        right = {{0.22f, 0.46f, -0.42f}, {0.8f, -0.6f, -0.8f}, {-0.08f, 0.12f, 1}};
        left = {{0.10f, 0.42f, -0.60f}, {0.8f, -0.7f, -0.4f}, {-0.3f, 0.6f, 0.6f}};
        break;
    case ANIM_SPEAR:
        right = {{0.20f, 0.02f, -0.62f}, {0.6f, -1, 0.2f}, {-0.12f, 1, 0.22f}};
        left = {{-0.02f, 0.58f, -0.46f}, {0.9f, -0.3f, -0.5f}, {0.3f, 0.5f, 0.7f}};
        break;
    default: break;
    }
    return pose;
}

// --- gaits: functions of the phase

struct Gait {
    f32 speed;    // ground speed, units per second
    f32 seconds;  // duration of two steps
    f32 duty;     // fraction of the cycle in which a foot is on the ground
    f32 ahead;    // how far ahead of the hips the foot lands, relative to its path on the ground
    f32 heading;  // degrees to the right of the direction the face points
    f32 twist;    // the part of `heading` by which the hips rotate, degrees
    f32 lift;     // height of a foot in the air
    f32 sink;     // how far the hips are lowered
    f32 bob;
    f32 lean;
    f32 swing;  // amplitude of the arms
    f32 bent;   // 0: hanging arms, 1: bent elbows
    f32 roll;   // factor of the foot's pitch from heel to toe
};

constexpr Gait WALK = {SPEED_WALK, 0.94f, 0.60f, 0.47f, 0, 0, 2.4f, 1.5f, 0.5f, 2, 0.24f, 0.06f, 1};
constexpr Gait PROWL = {80, 0.84f, 0.57f, 0.47f, 0, 0, 2.6f, 2.2f, 0.6f, 3, 0.26f, 0.12f, 1};  // of monsters
constexpr Gait RUN = {SPEED_RUN, 0.54f, 0.25f, 0.40f, 0, 0, 9, 4.2f, 1.5f, 13, 0.36f, 1, 1};
constexpr Gait BACK = {-SPEED_BACK, 0.50f, 0.34f, 0.62f, 0, 0, 4, 4.4f, 0.9f, 5, 0.16f, 0.8f, 0.4f};
constexpr Gait SIDE = {SPEED_SIDE, 0.50f, 0.30f, 0.42f, 90, 62, 6, 4.6f, 1.2f, 8, 0.22f, 0.9f, 0.7f};

PersonPose CalcGaitPose(const Gait & gait, Sex sex, f32 phase) {
    PersonPose pose;
    const f32 groundPath = std::fabs(gait.speed) * gait.seconds * gait.duty,
              sign = gait.speed < 0 ? -1.0f : 1.0f;
    const f32 angle = gait.heading * PI / 180, twistAngle = gait.twist * PI / 180;
    const f32 beat = std::sin((phase * 2 + (gait.duty > 0.5f ? 0.10f : -0.02f)) * 2 * PI);
    pose.hipOffset = {std::cos((phase - gait.duty / 2) * 2 * PI) * (gait.duty > 0.5f ? 0.8f : 0.3f), 0.3f,
                      -gait.sink + (gait.duty > 0.5f ? -beat : beat) * gait.bob};
    const f32 stride = std::cos((phase - 0.02f) * 2 * PI);  // 1: the right foot lands ahead
    const f32 sway = std::cos((phase - gait.duty / 2) * 2 * PI) * (sex == MALE ? 2.5f : 5.0f);
    pose.hips = {gait.lean * 0.35f, -sway * (gait.duty > 0.5f ? 1 : 0.6f), gait.twist - 7 * stride * sign};
    pose.chest = {gait.lean * 0.65f, sway, -gait.twist * 0.92f + 13 * stride * sign};
    pose.head = {-gait.lean * 0.8f, 0, -gait.twist * 0.08f - 6 * stride * sign};
    pose.cape = 8 + 30 * gait.bent;
    for (u32 side = 0; side < 2; ++side) {
        const f32 p = phase + 0.5f * static_cast<f32>(side), t = p - std::floor(p),
                  hand = side ? -1.0f : 1.0f;
        LegPose & leg = pose.legs[side];
        f32 along, up = 0, pitch;
        if (t < gait.duty) {  // on the ground, at a constant speed
            const f32 u = t / gait.duty;
            along = groundPath * (gait.ahead - u);
            pitch = -14 * gait.roll * SmoothStep(0.18f, 0, u) +
                    52 * gait.roll * SmoothStep(0.5f, 1.05f, u) * SmoothStep(0.5f, 1.05f, u);
            leg.toesBend = pitch > 0 ? pitch * 0.8f : 0;
        } else {  // in the air; leaves and meets the ground at its speed
            const f32 u = (t - gait.duty) / (1 - gait.duty), u2 = u * u, u3 = u2 * u;
            const f32 slope = -groundPath * (1 - gait.duty) / gait.duty;
            along = groundPath * (gait.ahead - 1) + groundPath * (3 * u2 - 2 * u3) +
                    slope * (u3 - 2 * u2 + u) * 0.55f + slope * (u3 - u2) * 0.55f;
            up = gait.lift * std::pow(std::sin(PI * std::pow(u, 0.8f)), 1.3f);
            pitch = gait.roll * (Mix(50, -14, SmoothStep(0.1f, 1, u)) +
                                 (gait.bent > 0.5f ? 42 : 14) * std::sin(PI * std::min(u * 1.5f, 1.0f)));
        }
        along *= sign;
        // The direction of movement, relative to the direction the face points
        const f32 x = std::sin(angle) * along, y = std::cos(angle) * along;
        // Distance of the foot from the middle, rotated with the hips. If it were less, boots would intersect
        // the other side of a gown.
        const f32 middleDistance = 3.4f;
        leg.foot = {hand * x - 5.5f + middleDistance * std::cos(twistAngle),
                    y - hand * middleDistance * std::sin(twistAngle) + 1.2f, up};
        leg.pitch = pitch;
        leg.toesOut = 3 + hand * gait.twist;
        leg.kneeOut = 3;
        // Arms swing opposite to the legs
        const f32 forth = -hand * stride * sign;
        ArmPose & arm = pose.arms[side];
        const Coord3f hang = {sex == MALE ? 0.15f : 0.23f, 0.06f + gait.swing * 1.25f * forth,
                              -0.95f + 0.07f * std::fabs(forth)};
        const Coord3f tucked = {(sex == MALE ? 0.14f : 0.20f) - 0.16f * std::max(forth, 0.0f),
                                0.16f + gait.swing * 1.05f * forth, -0.56f + 0.18f * forth};
        arm.hand = Mix(hang, tucked, gait.bent);
        arm.elbow = {Mix(0.2f, 0.5f, gait.bent), -1, -0.1f};
        arm.thumb = Mix(Coord3f{-0.1f, 1, 0}, Coord3f{-0.3f, 0.6f, 0.8f}, gait.bent);
    }
    return pose;
}

Sequence MakeGaitSequence(u32 base, const Gait & gait, Sex sex) {
    Sequence sequence = SampleSequence(AvSeqKey(base, ANIM_UNARMED), gait.seconds, RIGS[sex],
                                       [&](f32 t) { return CalcGaitPose(gait, sex, t / gait.seconds); });
    sequence.events = {{AV_EVENT_FOOT_RIGHT, 0.02f}, {AV_EVENT_FOOT_LEFT, gait.seconds / 2 + 0.02f}};
    return sequence;
}

// --- other sequences

class SequenceMaker {
public:
    SequenceMaker(Sex sex, std::vector<Sequence> * sequences) : m_sex(sex), m_sequences(*sequences) {}

    Sequence & Add(u32 id, f32 seconds, Repetition repetition, const std::vector<Key> & keys) {
        m_sequences.push_back(SampleSequence(id, seconds, RIGS[m_sex], [&](f32 t) {
            return InterpolatePose(keys, seconds, repetition, repetition == LOOP ? std::fmod(t, seconds) : t);
        }));
        return m_sequences.back();
    }
    Sequence & AddLoop(u32 id, f32 seconds, const std::vector<Key> & keys) {
        return Add(id, seconds, LOOP, keys);
    }
    Sequence & AddOneShot(u32 id, f32 seconds, const std::vector<Key> & keys) {
        return Add(id, seconds, PLAY_ONCE, keys);
    }

    void AddStanding() {
        const PersonPose pose = GetRelaxedPose(m_sex);
        AddIdle(ANIM_UNARMED, 6, pose);
        // Looks around, and rolls a shoulder
        PersonPose turn = pose, roll = pose, back = pose;
        turn.head = {2, 2, 34}, turn.chest.z += 8, turn.hipOffset.x -= 0.5f;
        roll.head = {-4, -4, -26}, roll.chest = {-3, 2, -12}, roll.arms[0].hand = {0.06f, 0.30f, -0.70f},
        roll.arms[0].thumb = {-0.5f, 0.7f, 0.5f};
        back.arms[0].hand = {0.20f, 0.02f, -0.88f};
        AddOneShot(
            AvSeqKey(AV_SEQ_IDLE_FIDGET, ANIM_UNARMED), 4,
            {{0, pose}, {0.8f, turn}, {1.5f, turn}, {2.2f, roll}, {2.8f, roll}, {3.4f, back}, {4, pose}});
        AddLoop(AV_SEQ_FIRST, 4, {{0, pose}, {2, BreatheIn(pose)}});
    }

    // Idle sequences of one kind play in random order, so each begins and ends with the same pose. The right
    // hand needs space for the object it holds.
    void AddIdles() {
        const PersonPose pose = GetRelaxedPose(m_sex), left = GetShiftedWeightPose(m_sex);
        PersonPose lookAside = left;
        lookAside.head.z = 16, lookAside.head.x = 4;
        AddIdle(ANIM_UNARMED, 11, lookAside);
        PersonPose hip = pose;  // a hand on the hip
        hip.arms[1] = {{m_sex == MALE ? 0.06f : 0.10f, 0.04f, -0.60f}, {1, -0.45f, 0}, {-0.3f, -0.7f, 0.6f}};
        hip.head.z = -8;
        AddIdle(ANIM_UNARMED, 13, hip);
        PersonPose belt = left;  // both hands on the belt
        for (ArmPose & arm : belt.arms) arm = {{-0.01f, 0.25f, -0.55f}, {1, -0.6f, 0}, {-0.4f, 0.2f, 0.8f}};
        belt.chest.x = 4, belt.head = {5, 2, 6};
        AddIdle(ANIM_UNARMED, 12, belt);

        // Short weapons hang beside the leg; long ones stand on the ground.
        PersonPose low = pose, away = left, upright = pose, other = left;
        for (PersonPose * each : {&low, &away}) each->arms[0].thumb = {0.1f, 0.85f, -0.55f};
        const Coord3f * joints = RIGS[m_sex].joints;
        const f32 reach = Length(joints[BONE_FOREARM_R] - joints[BONE_ARM_R]) +
                          Length(joints[BONE_HAND_R] - joints[BONE_FOREARM_R]);
        for (PersonPose * each : {&upright, &other})
            each->arms[0] = {{0.26f, 0.40f, (-joints[BONE_ARM_R].z - RESTING_HAND_HEIGHT) / -reach},
                             {0.7f, -1, -0.2f},
                             {0, 0.06f, 1}};
        other.head.z = 14;
        for (const char weaponClass : {ANIM_SHIELD, ANIM_STAFF, ANIM_SPEAR}) {
            const bool isLong = weaponClass != ANIM_SHIELD;
            AddIdle(weaponClass, 14, isLong ? other : away, isLong ? upright : low);
            PersonPose around = isLong ? upright : low;
            around.head = {0, 0, 30}, around.chest.z += 6;
            AddOneShot(
                AvSeqKey(AV_SEQ_IDLE_FIDGET, weaponClass), 3,
                {{0, isLong ? upright : low}, {0.9f, around}, {1.8f, around}, {3, isLong ? upright : low}});
        }
    }
    void AddIdle(char weaponClass, f32 seconds, const PersonPose & pose) {
        AddIdle(weaponClass, seconds, pose, GetRelaxedPose(m_sex));
    }
    void AddIdle(char weaponClass, f32 seconds, const PersonPose & pose, const PersonPose & firstPose) {
        constexpr f32 SHIFT_SECONDS = 1.1f, BREATH_SECONDS = 2.1f, KEYS_PER_SECOND = 6;
        std::vector<Key> keys = {{0, firstPose}, {0.3f, firstPose}};
        bool isInhaling = false;
        for (f32 time = SHIFT_SECONDS + 0.3f; time < seconds - SHIFT_SECONDS;
             time += BREATH_SECONDS, isInhaling = !isInhaling)
            keys.push_back({time, isInhaling ? BreatheIn(pose) : pose});
        m_sequences.push_back(SampleSequence(
            AvSeqKey(AV_SEQ_IDLE, weaponClass), seconds, RIGS[m_sex],
            [&](f32 t) { return InterpolatePose(keys, seconds, LOOP, std::fmod(t, seconds)); },
            KEYS_PER_SECOND));
    }
    static PersonPose BreatheIn(PersonPose pose) {
        pose.chest.x -= 1.6f, pose.head.x += 1.2f, pose.hipOffset.z += 0.06f;
        for (ArmPose & arm : pose.arms) arm.hand.x += 0.012f;
        return pose;
    }

    void AddCombat(char weaponClass) {
        const PersonPose pose = GetCombatPose(m_sex, weaponClass);
        PersonPose dip = pose;
        dip.hipOffset.z -= 0.45f, dip.hipOffset.y += 0.3f, dip.chest.x += 1.5f;
        dip.arms[0].hand.z -= 0.02f, dip.arms[1].hand.z -= 0.025f;
        AddLoop(AvSeqKey(AV_SEQ_COMBAT_IDLE, weaponClass), 1.5f, {{0, pose}, {0.75f, dip}});
        if (weaponClass == ANIM_BOW) return AddBowShot(pose);
        const Strike strike = GetStrike(pose, weaponClass);
        AddOneShot(
            AvSeqKey(AV_SEQ_ATTACK, weaponClass), 1.0f,
            {{0, pose}, {0.28f, strike.wind}, {0.45f, strike.hit}, {0.58f, strike.through}, {1.0f, pose}})
            .events = {{AV_EVENT_EXECUTE, 0.45f}, {AV_EVENT_RECOVER, 0.8f}};
    }
    struct Strike {
        PersonPose wind, hit, through;  // draws back, hits, follows through
    };
    static Strike GetStrike(const PersonPose & pose, char weaponClass) {
        PersonPose wind = pose, hit = pose;
        wind.hipOffset = {0.2f, -1.4f, -2.9f}, wind.hips.z = 40, wind.chest = {0, 4, 22},
        wind.head = {-3, 0, -50};
        hit.hipOffset = {-0.4f, 2.6f, -3.6f}, hit.hips = {9, 0, -4}, hit.chest = {13, -3, -24},
        hit.head = {-15, 0, 22};
        hit.legs[0].pitch = 30, hit.legs[0].toesBend = 24;
        PersonPose through = hit;
        ArmPose &back = wind.arms[0], &strike = hit.arms[0], &followThrough = through.arms[0];
        switch (weaponClass) {
        case ANIM_SHIELD:
        case ANIM_SWORD:  // a diagonal cut from above the shoulder
            back = {{0.34f, -0.10f, 0.52f}, {1, -0.6f, 0.2f}, {0.1f, -0.75f, 0.75f}};
            strike = {{-0.06f, 0.84f, -0.12f}, {0.9f, -0.4f, -0.5f}, {-0.25f, 0.95f, -0.05f}};
            followThrough = {{-0.34f, 0.52f, -0.58f}, {0.9f, -0.2f, -0.4f}, {-0.85f, 0.35f, -0.45f}};
            wind.arms[1].hand = {0.12f, 0.62f, -0.3f}, hit.arms[1].hand = {0.42f, -0.10f, -0.6f};
            break;
        case ANIM_HAMMER:  // with both hands, from above
            back = {{0.02f, 0.10f, 0.62f}, {1, 0, 0.5f}, {0.25f, -0.85f, 0.35f}};
            wind.arms[1] = {{-0.34f, 0.28f, 0.50f}, {1, 0.2f, 0.2f}, {0.2f, -0.85f, 0.35f}};
            strike = {{-0.22f, 0.74f, -0.44f}, {0.9f, -0.2f, -0.4f}, {-0.2f, 0.92f, -0.28f}};
            hit.arms[1] = {{-0.24f, 0.56f, -0.62f}, {0.9f, -0.2f, -0.3f}, {0.2f, 0.92f, -0.28f}};
            followThrough = {{-0.20f, 0.60f, -0.66f}, {0.9f, -0.3f, -0.3f}, {-0.15f, 0.75f, -0.65f}};
            hit.chest.x = 24, through = hit, through.arms[0] = followThrough,
            through.arms[1].hand = {-0.22f, 0.42f, -0.78f}, through.chest.x = 28;
            wind.chest.x = -14, wind.chest.z = 6, wind.hips.z = 26, wind.head.z = -30;
            break;
        case ANIM_SPEAR:  // a thrust
            back = {{0.30f, -0.48f, -0.40f}, {0.6f, -1, 0.5f}, {-0.10f, 1, 0.14f}};
            strike = {{-0.02f, 0.86f, -0.22f}, {0.7f, -0.7f, -0.5f}, {-0.06f, 1, 0.02f}};
            followThrough = {{0.02f, 0.70f, -0.34f}, {0.7f, -0.7f, -0.4f}, {-0.06f, 1, 0.05f}};
            break;
        case ANIM_STAFF:
        case ANIM_ROD:  // thrusts the staff or wand forward to release a projectile
            back = {{0.26f, 0.14f, -0.36f}, {0.9f, -0.8f, -0.4f}, {0.1f, -0.35f, 0.95f}};
            strike = {{0.04f, 0.84f, 0.02f}, {0.9f, -0.2f, -0.6f}, {-0.05f, 0.72f, 0.65f}};
            followThrough = {{0.08f, 0.76f, -0.06f}, {0.9f, -0.2f, -0.6f}, {-0.05f, 0.55f, 0.8f}};
            wind.arms[1].hand = {0.05f, 0.5f, -0.2f}, hit.arms[1].hand = {0.5f, -0.1f, -0.5f};
            break;
        default:  // a punch
            back = {{0.30f, -0.22f, -0.30f}, {0.8f, -1, -0.2f}, {-0.3f, 0.4f, 0.8f}};
            strike = {{-0.10f, 0.90f, 0.04f}, {0.9f, -0.3f, -0.5f}, {-0.7f, 0.1f, 0.6f}};
            followThrough = {{-0.16f, 0.66f, -0.08f}, {0.9f, -0.3f, -0.5f}, {-0.7f, 0.1f, 0.6f}};
        }
        return {wind, hit, through};
    }
    // The left side faces the target; the right hand draws the string.
    void AddBowShot(const PersonPose & pose) {
        PersonPose aim = pose;
        aim.hips.z = 66, aim.chest = {0, 0, 12}, aim.head = {0, 0, -74}, aim.hipOffset = {0, 0, -1.6f};
        aim.arms[1] = {{0.94f, -0.18f, 0.02f}, {0.2f, 0.2f, -1}, {0.1f, 0, 1}};
        aim.arms[0] = {{-0.34f, 0.30f, 0.06f}, {1, 0.1f, 0.25f}, {0.3f, 0.2f, 0.9f}};
        PersonPose reach = aim, loose = aim;
        reach.arms[0] = {{0.04f, -0.10f, 0.30f}, {1, -0.2f, 0.6f}, {0.2f, -0.4f, 0.8f}};
        PersonPose notch = aim;
        notch.arms[0] = {{-0.97f, 0, -0.07f}, {0.9f, 0.5f, 0.2f}, {0.3f, 0.2f, 0.9f}};
        loose.arms[0].hand = {0.02f, 0.20f, 0.04f}, loose.arms[0].elbow = {1, -0.3f, 0.2f};
        AddOneShot(AvSeqKey(AV_SEQ_ATTACK, ANIM_BOW), 1.3f,
                   {{0, pose},
                    {0.14f, reach},
                    {0.28f, notch},
                    {0.50f, aim},
                    {0.58f, aim},
                    {0.68f, loose},
                    {0.9f, loose},
                    {1.3f, pose}})
            .events = {{AV_EVENT_ARROW, 0.20f}, {AV_EVENT_EXECUTE, 0.60f}, {AV_EVENT_RECOVER, 1.05f}};
    }

    void AddGaits(const Gait & walk) {
        const auto addGait = [&](u32 base, Gait gait, f32 heading = 0, f32 twist = 0) {  // degrees
            if (heading != 0) gait.heading = heading, gait.twist = twist;
            m_sequences.push_back(MakeGaitSequence(base, gait, m_sex));
        };
        addGait(AV_SEQ_WALK, walk), addGait(AV_SEQ_RUN, RUN), addGait(AV_SEQ_BACK, BACK);
        addGait(AV_SEQ_SIDE_RIGHT, SIDE, 90, 62), addGait(AV_SEQ_SIDE_LEFT, SIDE, -90, -62);
        addGait(AV_SEQ_RUN_RIGHT, RUN, 45, 40), addGait(AV_SEQ_RUN_LEFT, RUN, -45, -40);
        addGait(AV_SEQ_BACK_RIGHT, BACK, -45, -38), addGait(AV_SEQ_BACK_LEFT, BACK, 45, 38);
        for (const f32 side : {1.0f, -1.0f}) {  // steps in place
            const PersonPose pose = GetRelaxedPose(m_sex);
            PersonPose first = pose, second = pose;
            first.legs[side > 0 ? 0 : 1].foot.z = 2, first.legs[side > 0 ? 0 : 1].toesOut += 14,
                                      first.hipOffset.x = -0.9f * side, first.head.z = 14 * side,
                                      first.chest.z = 4 * side;
            second.legs[side > 0 ? 1 : 0].foot.z = 2, second.legs[side > 0 ? 1 : 0].toesOut -= 6,
                                       second.hipOffset.x = 0.9f * side, second.head.z = 14 * side,
                                       second.chest.z = 4 * side;
            AddLoop(AvSeqKey(side > 0 ? AV_SEQ_TURN_RIGHT : AV_SEQ_TURN_LEFT, ANIM_UNARMED), 0.8f,
                    {{0, pose}, {0.2f, first}, {0.4f, pose}, {0.6f, second}})
                .events = {{side > 0 ? AV_EVENT_FOOT_RIGHT : AV_EVENT_FOOT_LEFT, 0.36f},
                           {side > 0 ? AV_EVENT_FOOT_LEFT : AV_EVENT_FOOT_RIGHT, 0.76f}};
        }
    }

    void AddCasting() {
        PersonPose low = GetCombatPose(m_sex, ANIM_UNARMED), high = low;
        low.hips = {2, 0, 6}, low.chest = {-2, 0, -3}, low.head = {4, 0, -3}, low.hipOffset.z = -1.6f;
        low.legs[0].foot = {0, -2.4f, 0}, low.legs[1].foot = {0, 1.8f, 0}, low.legs[0].toesOut = 16;
        // On oneself: the hands circle in front of the chest
        low.arms[0] = {{0.02f, 0.56f, -0.24f}, {1, -0.2f, -0.6f}, {0.2f, -0.3f, 0.9f}};
        low.arms[1] = {{-0.10f, 0.50f, -0.02f}, {1, -0.1f, -0.5f}, {0.1f, -0.3f, 0.9f}};
        high = low;
        std::swap(high.arms[0].hand, high.arms[1].hand), high.hipOffset.z += 0.4f, high.chest.x -= 4;
        AddLoop(AvSeqKey(AV_SEQ_CAST_SELF_LOOP, ANIM_UNARMED), 1.2f, {{0, low}, {0.6f, high}});
        PersonPose gather = low, rise = low;
        gather.arms[0].hand = {-0.24f, 0.42f, -0.34f}, gather.arms[1].hand = {-0.24f, 0.42f, -0.34f},
        gather.chest.x = 12, gather.head.x = 14;
        rise.arms[0] = {{0.52f, 0.24f, 0.72f}, {1, 0, 0}, {0, -0.6f, 0.8f}},
        rise.arms[1] = {{0.52f, 0.24f, 0.72f}, {1, 0, 0}, {0, -0.6f, 0.8f}};
        rise.chest.x = -14, rise.head.x = -10, rise.hipOffset.z = -0.6f;
        AddOneShot(AvSeqKey(AV_SEQ_CAST_SELF, ANIM_UNARMED), 1.1f,
                   {{0, low},
                    {0.25f, gather},
                    {0.5f, rise},
                    {0.7f, rise},
                    {1.1f, GetCombatPose(m_sex, ANIM_UNARMED)}})
            .events = {{AV_EVENT_EXECUTE, 0.5f}};
        // On others: one hand draws back, then both push forward
        PersonPose draw = low, more = low, push = low;
        draw.hips.z = 24, draw.chest.z = 12, draw.head.z = -34;
        draw.arms[0] = {{0.34f, -0.02f, -0.12f}, {1, -0.7f, -0.2f}, {0.1f, -0.2f, 1}},
        draw.arms[1] = {{0.02f, 0.80f, -0.06f}, {1, 0, -0.6f}, {0.2f, -0.2f, 0.9f}};
        more = draw, more.arms[0].hand = {0.40f, -0.10f, 0.06f}, more.arms[1].hand.z += 0.1f,
        more.chest.x -= 3;
        AddLoop(AvSeqKey(AV_SEQ_CAST_OTHER_LOOP, ANIM_UNARMED), 1.0f, {{0, draw}, {0.5f, more}});
        push.hipOffset = {0, 2.4f, -2.6f}, push.hips = {8, 0, -4}, push.chest = {8, 0, -16},
        push.head = {-8, 0, 14};
        push.arms[0] = {{-0.10f, 0.92f, 0.06f}, {1, 0, -0.5f}, {-0.2f, -0.3f, 0.9f}},
        push.arms[1] = {{0.30f, 0.20f, -0.5f}, {0.8f, -0.8f, 0}, {0, 0.6f, 0.7f}};
        push.legs[0].pitch = 22, push.legs[0].toesBend = 18;
        AddOneShot(AvSeqKey(AV_SEQ_CAST_OTHER, ANIM_UNARMED), 1.1f,
                   {{0, draw},
                    {0.25f, more},
                    {0.42f, push},
                    {0.65f, push},
                    {1.1f, GetCombatPose(m_sex, ANIM_UNARMED)}})
            .events = {{AV_EVENT_EXECUTE, 0.42f}};
    }

    void AddFlinching() {
        const PersonPose pose = GetCombatPose(m_sex, ANIM_UNARMED);
        PersonPose struck = pose;
        struck.chest = {-16, 6, 10}, struck.head = {-14, 8, 12}, struck.hipOffset.y -= 1,
        struck.hipOffset.z -= 0.8f;
        struck.arms[0].hand = {0.34f, 0.30f, -0.40f}, struck.arms[1].hand = {0.30f, 0.36f, -0.36f};
        PersonPose aiming = pose, struckWhileAiming = struck;
        aiming.chest.z = 2, struckWhileAiming.chest.z = 8;
        constexpr u32 TRUNK = 1u << BONE_SPINE | 1u << BONE_CHEST,
                      TRUNK_AND_HEAD = TRUNK | 1u << BONE_NECK | 1u << BONE_HEAD;
        const auto addFlinch = [&](char weaponClass, const PersonPose & calm, const PersonPose & hit,
                                   u32 boneMask) {
            AddOneShot(AvSeqKey(AV_SEQ_FLINCH, weaponClass), 0.55f, {{0, calm}, {0.12f, hit}, {0.55f, calm}})
                .boneMask = boneMask;  // other bones continue their own sequence
        };
        addFlinch(ANIM_UNARMED, pose, struck, TRUNK_AND_HEAD);
        // Archers look over a shoulder while they aim, but not while they run.
        addFlinch(ANIM_BOW, aiming, struckWhileAiming, TRUNK);
        addFlinch(ANIM_HAMMER, pose, struck, TRUNK_AND_HEAD);  // otherwise hammers would use that of bows
    }

    void AddFalling() {  // on the back, flat on the ground
        const PersonPose pose = GetCombatPose(m_sex, ANIM_UNARMED);
        PersonPose reel = pose, sit = pose, flat = pose;
        reel.hipOffset = {0, -3, -3}, reel.hips = {-22, 4, 8}, reel.chest = {-12, 4, 0},
        reel.head = {10, 0, 0};
        reel.arms[0].hand = {0.66f, 0.36f, 0.2f}, reel.arms[1].hand = {0.7f, 0.3f, 0.12f};
        sit.hipOffset = {0, -13, -27}, sit.hips = {-42, 0, 4}, sit.chest = {8, 0, 0}, sit.head = {18, 0, 0};
        sit.arms[0].hand = {0.60f, -0.5f, -0.3f}, sit.arms[1].hand = {0.62f, -0.4f, -0.3f};
        for (LegPose & leg : sit.legs) leg.foot = {0.5f, 4, 0}, leg.toesOut = 14, leg.pitch = -18;
        flat.hipOffset = {0, -17, -34.3f}, flat.hips = {-88, 0, 0}, flat.chest = {-1, 2, 0},
        flat.head = {6, 0, 16};
        flat.arms[0] = {{0.74f, -0.10f, -0.56f}, {0.3f, -1, 0.3f}, {0.6f, 0.15f, 0.75f}},
        flat.arms[1] = {{0.82f, -0.12f, 0.20f}, {0.3f, -1, 0.2f}, {-0.25f, 0.15f, 1}};
        flat.legs[0] = {.foot = {0.6f, 14.5f, 4.2f},
                        .pitch = -78,
                        .toesOut = 20,
                        .toesBend = 0,
                        .kneeOut = 20},
        flat.legs[1] = {
            .foot = {1.4f, 12.5f, 4.0f}, .pitch = -74, .toesOut = 26, .toesBend = 0, .kneeOut = 34};
        AddOneShot(AvSeqKey(AV_SEQ_KNOCKED_DOWN, ANIM_UNARMED), 0.9f,
                   {{0, pose}, {0.18f, reel}, {0.48f, sit}, {0.72f, flat}, {0.9f, flat}});
        PersonPose breath = flat;
        breath.chest.x -= 2, breath.head.z -= 6;
        AddLoop(AvSeqKey(AV_SEQ_LIE, ANIM_UNARMED), 2.4f, {{0, flat}, {1.2f, breath}});
        PersonPose roll = sit, knee = pose;
        roll.hipOffset = {2, -8, -24}, roll.hips = {10, 16, 20}, roll.chest = {24, 0, 10},
        roll.arms[0].hand = {0.3f, 0.3f, -0.8f};
        knee.hipOffset = {0, -2, -16}, knee.hips = {24, 0, 10}, knee.chest = {18, 0, 0},
        knee.head = {-12, 0, 0}, knee.arms[0].hand = {0.1f, 0.5f, -0.7f},
        knee.arms[1].hand = {0.1f, 0.55f, -0.6f};
        knee.legs[0].pitch = 40, knee.legs[0].toesBend = 36;
        AddOneShot(AvSeqKey(AV_SEQ_GET_UP, ANIM_UNARMED), 1.7f,
                   {{0, flat}, {0.45f, sit}, {0.8f, roll}, {1.15f, knee}, {1.7f, pose}});

        // Death: bends over the wound, the knees give way, and the body falls on its back. The sequence to
        // get up begins in the same pose.
        PersonPose hurt = pose;
        hurt.hipOffset = {0, -1, -5}, hurt.hips = {14, 4, 10}, hurt.chest = {26, 0, 0},
        hurt.head = {20, 0, 0};
        hurt.arms[0] = {{-0.30f, 0.34f, -0.50f}, {0.8f, -0.5f, -0.4f}, {-0.5f, 0.2f, 0.7f}},
        hurt.arms[1] = {{-0.22f, 0.34f, -0.56f}, {0.8f, -0.5f, -0.4f}, {-0.5f, 0.2f, 0.7f}};
        AddOneShot(AvSeqKey(AV_SEQ_DIE, ANIM_UNARMED), 1.9f,
                   {{0, pose}, {0.35f, hurt}, {0.55f, hurt}, {1.1f, sit}, {1.5f, flat}, {1.9f, flat}});
    }

    void AddSitting() {  // on the heels, so that a gown covers the legs
        const PersonPose pose = GetRelaxedPose(m_sex);
        PersonPose low = pose, sit = pose;
        sit.hipOffset = {0, m_sex == MALE ? -4.4f : -6.3f, -28.5f};  // the knees touch the ground
        sit.hips = {2, 0, 0}, sit.chest = {2, 0, 0}, sit.head = {2, 0, 0};
        sit.skirtSpread = 1;
        sit.legs[0] = sit.legs[1] = {
            .foot = {-1.5f, -15.5f, 1.0f}, .pitch = 150, .toesOut = 4, .toesBend = 0, .kneeOut = 22};
        sit.arms[0] = {.hand = {0.02f, 0.42f, -0.74f},
                       .elbow = {0.9f, -0.6f, -0.2f},
                       .thumb = {-0.7f, 0.6f, 0}},
        sit.arms[1] = {
            .hand = {0.02f, 0.42f, -0.74f}, .elbow = {0.9f, -0.6f, -0.2f}, .thumb = {-0.7f, 0.6f, 0}};
        low.hipOffset = {0, -5, -18}, low.hips = {24, 0, 0}, low.chest = {18, 0, 0}, low.head = {-14, 0, 0};
        low.legs[0].foot = {-1.5f, 1, 0}, low.legs[1].foot = {-1.5f, 3, 0},
        low.arms[0].hand = {0.30f, 0.30f, -0.82f}, low.arms[1].hand = {0.30f, 0.35f, -0.82f};
        PersonPose kneel = low, breath = sit;  // on the toes
        kneel.hipOffset = {0, -5, -19}, kneel.hips.x = 10;
        kneel.legs[0] = kneel.legs[1] = {
            .foot = {-1.5f, -15, 0.5f}, .pitch = 80, .toesOut = 4, .toesBend = 70, .kneeOut = 6};
        breath.chest.x -= 2, breath.head.z = 5;
        AddLoop(AvSeqKey(AV_SEQ_SIT, ANIM_UNARMED), 4, {{0, sit}, {2, breath}});
        AddOneShot(AvSeqKey(AV_SEQ_SIT_DOWN, ANIM_UNARMED), 1.3f,
                   {{0, pose}, {0.4f, low}, {0.8f, kneel}, {1.2f, sit}, {1.3f, sit}});
        AddOneShot(AvSeqKey(AV_SEQ_STAND_UP, ANIM_UNARMED), 1.2f,
                   {{0, sit}, {0.35f, kneel}, {0.7f, low}, {1.2f, pose}});
        PersonPose stoop = low;
        stoop.hipOffset = {0, -3, -15}, stoop.hips = {38, 0, 6}, stoop.chest = {28, 0, 6},
        stoop.head = {-10, 0, 0};
        stoop.arms[0] = {.hand = {0.02f, 0.66f, -0.70f},
                         .elbow = {0.8f, -0.7f, 0},
                         .thumb = {-0.5f, 0.8f, 0.2f}},
        stoop.legs[0].pitch = 26, stoop.legs[0].foot = {-1, -4, 0}, stoop.legs[0].toesBend = 24;
        AddOneShot(AvSeqKey(AV_SEQ_PICK_UP, ANIM_UNARMED), 1.3f,
                   {{0, pose}, {0.5f, stoop}, {0.65f, stoop}, {1.3f, pose}})
            .events = {{AV_EVENT_EXECUTE, 0.55f}};
    }

    void AddGestures() {
        const PersonPose pose = GetRelaxedPose(m_sex);
        PersonPose up = pose, left = pose, right = pose;
        // Waving
        up.arms[0] = {{0.40f, 0.24f, 0.66f}, {1, -0.1f, -0.8f}, {-0.5f, -0.2f, 0.8f}}, up.chest.y -= 3,
        up.head.y += 5;
        left = right = up;
        left.arms[0].hand.x = 0.22f, left.arms[0].thumb.x = -0.8f, right.arms[0].hand.x = 0.58f,
        right.arms[0].thumb.x = 0;
        AddOneShot(AV_SEQ_EMOTE_WAVE, 2.2f,
                   {{0, pose},
                    {0.4f, up},
                    {0.62f, left},
                    {0.84f, right},
                    {1.06f, left},
                    {1.28f, right},
                    {1.5f, up},
                    {2.2f, pose}});
        // A bow
        PersonPose bow = pose;
        bow.hipOffset = {0, -2, -1.6f}, bow.hips = {26, 0, 0}, bow.chest = {28, 0, 0}, bow.head = {14, 0, 0},
        bow.legs[0].foot.y -= 4, bow.legs[1].foot.y += 1;
        bow.arms[0] = {{-0.36f, 0.42f, -0.42f}, {0.8f, -0.4f, -0.6f}, {-0.4f, 0, 0.9f}},
        bow.arms[1].hand = {0.55f, -0.35f, -0.62f};
        AddOneShot(AV_SEQ_EMOTE_BOW, 2.4f, {{0, pose}, {0.8f, bow}, {1.5f, bow}, {2.4f, pose}});
        // Cheering: two jumps
        PersonPose crouch = pose, leap = pose;
        crouch.hipOffset.z = -5, crouch.chest.x = 12, crouch.arms[0].hand = {0.2f, 0.3f, -0.5f},
        crouch.arms[1].hand = {0.2f, 0.3f, -0.5f};
        leap.hipOffset.z = 2.4f, leap.chest.x = -10, leap.head.x = -12;
        for (ArmPose & arm : leap.arms) arm = {{0.28f, 0.14f, 0.92f}, {1, 0, 0}, {0, -0.5f, 0.8f}};
        for (LegPose & leg : leap.legs) leg.pitch = 34, leg.toesBend = 30, leg.foot.z = 0.4f;
        AddOneShot(AV_SEQ_EMOTE_CHEER, 2.2f,
                   {{0, pose},
                    {0.3f, crouch},
                    {0.6f, leap},
                    {0.95f, crouch},
                    {1.25f, leap},
                    {1.5f, leap},
                    {2.2f, pose}});
        // A flourish, the default emote of professions
        PersonPose proud = pose;
        proud.arms[0] = {{0.44f, 0.36f, 0.60f}, {1, -0.2f, -0.4f}, {0, 0.2f, 1}},
        proud.arms[1] = {{0.26f, -0.02f, -0.60f}, {1, -0.7f, 0}, {-0.3f, 0.9f, 0}}, proud.chest.x = -8,
        proud.head.x = -4;
        AddOneShot(AV_SEQ_EMOTE_PROFESSION, 2.4f,
                   {{0, pose}, {0.3f, crouch}, {0.7f, proud}, {1.8f, proud}, {2.4f, pose}});
    }

    void AddDance() {  // four beats to each side
        const PersonPose pose = GetRelaxedPose(m_sex);
        std::vector<Key> steps;
        for (u32 beat = 0; beat < 8; ++beat) {
            const f32 side = beat < 4 ? 1.0f : -1.0f, off = beat % 2 ? 1.0f : 0.0f;
            PersonPose d = pose;
            d.hipOffset = {side * (2.0f - 1.2f * off), 0, off != 0 ? -3.2f : -1},
            d.hips = {0, side * 7 * (1 - 2 * off), side * 16},
            d.chest = {4, -side * 9 * (1 - 2 * off), -side * 22}, d.head = {0, side * 5, side * 8};
            const u32 lead = side > 0 ? 0 : 1;
            d.legs[lead].foot = {0.8f, 1, 0}, d.legs[1 - lead].foot = {-2.4f, -1, off != 0 ? 0 : 2.4f},
            d.legs[1 - lead].pitch = off != 0 ? 0 : 24.0f;
            d.arms[lead] = {{0.42f, 0.34f, off != 0 ? 0.06f : 0.52f}, {1, -0.4f, -0.5f}, {-0.3f, 0.2f, 0.9f}};
            d.arms[1 - lead] = {
                {0.26f, 0.42f, off != 0 ? -0.20f : -0.46f}, {1, -0.6f, -0.4f}, {-0.4f, 0.5f, 0.7f}};
            steps.push_back({static_cast<f32>(beat) * 0.45f, d});
        }
        for (const u32 dance : {AV_SEQ_EMOTE_DANCE, AV_SEQ_EMOTE_PARTNERS}) AddLoop(dance, 3.6f, steps);
    }

    void AddLipMovement() {  // only the jaw
        const PersonPose pose = GetRelaxedPose(m_sex);
        PersonPose open = pose;
        open.jaw = 13;
        AddLoop(AV_SEQ_LIP_SYNC, 0.6f, {{0, pose}, {0.15f, open}, {0.3f, pose}, {0.45f, open}}).boneMask =
            1u << BONE_JAW;
    }

private:
    Sex m_sex;
    std::vector<Sequence> & m_sequences;
};

}  // namespace

std::vector<Sequence> PeopleMakeSequences(Sex sex, bool isMonster) {
    std::vector<Sequence> sequences;
    SequenceMaker maker(sex, &sequences);
    maker.AddStanding();
    if (!isMonster) maker.AddIdles();
    for (const char weaponClass :
         {ANIM_UNARMED, ANIM_SHIELD, ANIM_SWORD, ANIM_HAMMER, ANIM_BOW, ANIM_STAFF, ANIM_ROD, ANIM_SPEAR})
        maker.AddCombat(weaponClass);
    maker.AddGaits(isMonster ? PROWL : WALK), maker.AddCasting(), maker.AddFlinching(), maker.AddFalling(),
        maker.AddSitting(), maker.AddGestures(), maker.AddDance(), maker.AddLipMovement();
    return sequences;
}
