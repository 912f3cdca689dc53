// Giant spiders.
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/model/fur.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/content/creatures/creatures.h"
#include "sandbox/content/creatures/files.h"
#include "sandbox/content/creatures/gait.h"
#include <algorithm>

namespace {

constexpr u32 LEGS = 8;  // four on the right side from the front, then four on the left
enum SpiderBone : u8 {
    ROOT,
    BODY,
    ABDOMEN,
    JAWS,
    FIRST_LEG,
    SPIDER_BONES = FIRST_LEG + LEGS * 3
};

constexpr u8 LegBone(u32 leg) { return static_cast<u8>(FIRST_LEG + leg * 3); }

struct Skeleton {
    Coord3f restPositions[SPIDER_BONES];
    u8 parents[SPIDER_BONES] = {ROOT, ROOT, BODY, BODY};
    u8 mirrorBones[32];
    Coord3f feet[LEGS];

    Skeleton() {
        restPositions[ROOT] = {}, restPositions[BODY] = ZUp(0, 4, 17),
        restPositions[ABDOMEN] = ZUp(0, -4, 18), restPositions[JAWS] = ZUp(0, 14, 15);
        for (u8 i = 0; i < 32; ++i) mirrorBones[i] = i;
        for (u32 i = 0; i < LEGS; ++i) {
            const f32 side = i < 4 ? 1.0f : -1.0f, row = static_cast<f32>(i % 4), angle = 0.5f + 0.68f * row;
            const Coord3f outwards = {std::sin(angle) * side, std::cos(angle), 0};
            const u8 firstBone = LegBone(i);
            restPositions[firstBone] = ZUp(0, 5, 17) + Coord3f{outwards.x * 6, outwards.y * 7, 0};
            restPositions[firstBone + 1] = restPositions[firstBone] + outwards * 15 + ZUp(0, 0, 15);
            restPositions[firstBone + 2] = restPositions[firstBone + 1] + outwards * 13 + ZUp(0, 0, -20);
            feet[i] = restPositions[firstBone + 2] + outwards * 4 + ZUp(0, 0, -12);
            parents[firstBone] = BODY, parents[firstBone + 1] = firstBone,
            parents[firstBone + 2] = static_cast<u8>(firstBone + 1);
            for (u8 segment = 0; segment < 3; ++segment)
                mirrorBones[firstBone + segment] = static_cast<u8>(LegBone((i + 4) % 8) + segment);
        }
    }
};
const Skeleton & GetSkeleton() {
    static const Skeleton skeleton;
    return skeleton;
}

SdfModel MakeSpiderBody() {
    const Skeleton & skeleton = GetSkeleton();
    SdfModel spider;
    spider.Add(SdfEllipsoid(ZUp(0, 6, 17), {7.4f, 9.4f, 5.2f}), 0, BODY);
    spider.Add(SdfEllipsoid(ZUp(0, -14, 22), {11.5f, 14.5f, 10.5f}, {0.25f, 0, 0}), 1, ABDOMEN);
    spider.Add(SdfRoundCone(ZUp(0, -27, 20), ZUp(0, -31, 17), 2.4f, 1), 1, ABDOMEN);
    for (const f32 side : {1.0f, -1.0f}) {
        spider.Add(SdfRoundCone(ZUp(side * 2.6f, 14, 15.5f), ZUp(side * 2.4f, 17.5f, 11), 2.5f, 1.5f), 0.6f,
                   JAWS);
        spider.Add(SdfRoundCone(ZUp(side * 2.4f, 17.8f, 10.6f), ZUp(side * 1.2f, 17.2f, 5.5f), 0.95f, 0.2f),
                   0.3f, JAWS);
        spider.Add(SdfRoundCone(ZUp(side * 5, 13, 15), ZUp(side * 6.5f, 22, 14), 1.2f, 0.8f), 0.5f, JAWS);
        for (const Coord2f & eye : {Coord2f{1.3f, 19.7f}, {3.4f, 19.2f}})
            spider.Add(SdfSphere(ZUp(side * eye.x, 13.8f - eye.x * 0.35f, eye.y), eye.x < 2 ? 1.15f : 0.85f),
                       0.15f, BODY);
    }
    for (u32 i = 0; i < LEGS; ++i) {
        const u8 firstBone = LegBone(i);
        spider.Add(SdfRoundCone(skeleton.restPositions[firstBone], skeleton.restPositions[firstBone + 1],
                                2.1f, 1.9f),
                   1, firstBone);
        spider.Add(SdfRoundCone(skeleton.restPositions[firstBone + 1], skeleton.restPositions[firstBone + 2],
                                1.9f, 1.25f),
                   0.3f, static_cast<u8>(firstBone + 1));
        spider.Add(SdfRoundCone(skeleton.restPositions[firstBone + 2], skeleton.feet[i], 1.25f, 0.6f), 0.3f,
                   static_cast<u8>(firstBone + 2));
    }
    spider.Displace([](const Coord3f & p) { return 0.5f * (Noise(p * 0.55f) - 0.4f); });
    return spider;
}

struct Shell {
    u32 fileId;
    Color light, dark, pattern, legStripes, eyes;
};
constexpr Shell SHELLS[] = {{CREATURE_SPIDER,
                             {0.46f, 0.35f, 0.26f},
                             {0.27f, 0.20f, 0.16f},
                             {0.72f, 0.34f, 0.12f},
                             {0.58f, 0.38f, 0.20f},
                             {0.75f, 0.10f, 0.06f}},
                            {CREATURE_BLUE_SPIDER,
                             {0.17f, 0.22f, 0.31f},
                             {0.08f, 0.10f, 0.16f},
                             {0.62f, 0.72f, 0.80f},
                             {0.42f, 0.52f, 0.62f},
                             {0.15f, 0.60f, 0.75f}},
                            {CREATURE_PALE_SPIDER,
                             {0.74f, 0.68f, 0.46f},
                             {0.55f, 0.50f, 0.28f},
                             {0.24f, 0.30f, 0.12f},
                             {0.30f, 0.28f, 0.14f},
                             {0.70f, 0.45f, 0.05f}}};

LayerColors PaintShell(const Shell & shell, const SurfacePoint & point) {
    const Coord3f & p = point.position;
    const f32 height = -p.z, x = std::fabs(p.x), distance = Length(p - ZUp(0, 5, 17));
    const bool isLeg = x > 12;
    // Bristles point away from the body, on the abdomen to the back.
    const f32 along = isLeg ? distance : p.y,
              around = isLeg ? std::atan2(p.y - 5, x) * 40 : std::atan2(x, height - 21) * 14;
    const f32 bristles =
        0.5f * Noise({around * 1.1f, along * 0.35f, 0}) + 0.5f * Noise({around * 2.7f, along * 0.6f, 5});
    const f32 hair = 0.55f + 0.9f * bristles;
    Color color = Mix(shell.light, shell.dark, SmoothStep(0.35f, 0.65f, Noise(p * 0.22f)));
    Color overlay = {0, 0, 0, 1};
    if (p.y < -2 && x < 13 && height > 10) {  // a pattern on the back
        const f32 lineDistance = std::fabs(x - 2.6f - 2 * std::sin(p.y * 0.42f)),
                  bandDistance = std::fabs(std::remainder(p.y + 3, 7.5f));
        color =
            Mix(color, shell.pattern,
                point.normal.z < -0.2f ? std::max(SmoothStep(1.3f, 0.7f, lineDistance),
                                                  SmoothStep(0.9f, 0.4f, bandDistance) * SmoothStep(7, 5, x))
                                       : 0);
    } else if (isLeg) {  // stripes
        color = Mix(color, shell.legStripes,
                    SmoothStep(2.6f, 1.6f, std::fabs(std::remainder(distance, 11.0f))) * 0.9f);
    }
    if (p.y > 11.3f && height > 17.8f) {
        const f32 eye = std::min(Length(Coord3f{x, p.y, p.z} - ZUp(1.3f, 13.35f, 19.7f)),
                                 Length(Coord3f{x, p.y, p.z} - ZUp(3.4f, 12.6f, 19.2f)) + 0.3f);
        if (eye < 1.3f)
            color = {0.07f, 0.02f, 0.02f},
            overlay = shell.eyes * SmoothStep(-0.3f, 0.8f, point.normal.y - point.normal.z * 0.6f);
    }
    if (p.y > 15.5f && height < 10.6f && x < 4) color = {0.09f, 0.07f, 0.07f};
    return {color * (hair * (0.45f + 0.55f * point.ambientOcclusion) * point.detailLight), overlay};
}

// Bristles that stand out from the legs and the abdomen.
Mesh MakeBristles(const SdfModel & spider, const Shell & shell, const Mesh & body) {
    Fur fur(spider, body, {shell.dark * 0.9f, shell.light * 0.9f},
            {.contrast = 0.3f, .tipBrightness = 0.1f, .taper = 0.95f});
    const Skeleton & skeleton = GetSkeleton();
    for (u32 leg = 0; leg < LEGS; ++leg) {
        const Coord3f *joints = &skeleton.restPositions[LegBone(leg)],
                      ends[] = {joints[1], joints[2], skeleton.feet[leg]};
        for (u32 i = 0; i < 6; ++i) {
            const Coord3f &from = ends[i / 3], &to = ends[i / 3 + 1], along = Normalize(to - from);
            const Coord3f upper = Normalize(VEC_UP - along * MathDot3(VEC_UP, along));
            fur.AddTuft(
                {Mix(from, to, 0.1f + 0.3f * static_cast<f32>(i % 3)), upper, along, 6, 0.4f, i % 2, 0.6f});
        }
    }
    for (u32 i = 0; i < 24; ++i) {  // below the pattern of the abdomen
        const f32 row = static_cast<f32>(i / 4), side = i % 2 ? 1.0f : -1.0f,
                  angle = side * (i % 4 < 2 ? 0.95f : 1.5f);
        fur.AddTuft({ZUp(0, -5 - 3.6f * row, 22),
                     {std::sin(angle), 0, -std::cos(angle)},
                     ZUp(0, -1, 0),
                     6,
                     0.35f,
                     i / 2 % 2});
    }
    return fur.mesh;
}

struct SpiderPose {
    Coord3f body = {};
    f32 pitch = 0, roll = 0, abdomen = 0, jaws = 0;
    Coord3f feet[LEGS] = {};  // {outwards, forward, up}
    f32 curl = 0;             // 1: legs drawn in, as when dead
};

std::vector<BonePose> SolvePose(const SpiderPose & pose) {
    const Skeleton & skeleton = GetSkeleton();
    PoseBuilder spider(skeleton.restPositions, skeleton.parents, SPIDER_BONES);
    const Rotation body = RotationFromEuler({pose.pitch, pose.roll, 0});
    const Coord3f bodyPosition = skeleton.restPositions[BODY] + ZUp(pose.body.x, pose.body.y, pose.body.z);
    spider.SetTransform(BODY, body, bodyPosition);
    spider.SetRotation(ABDOMEN, body * RotationAbout(VEC_RIGHT, pose.abdomen)),
        spider.SetRotation(JAWS, body * RotationAbout(VEC_RIGHT, -pose.jaws));
    for (u32 i = 0; i < LEGS; ++i) {
        const u8 firstBone = LegBone(i);
        const Coord3f outwards = Normalize(Coord3f{skeleton.feet[i].x, skeleton.feet[i].y - 5, 0});
        const Coord3f standingFoot =
            skeleton.feet[i] + outwards * pose.feet[i].x + ZUp(0, pose.feet[i].y, pose.feet[i].z);
        const Coord3f curledFoot = bodyPosition + body * (outwards * 4 + ZUp(0, 0, -17));
        const Coord3f foot = Mix(standingFoot, curledFoot, pose.curl),
                      up = Normalize(Mix(VEC_UP, body * (outwards - VEC_UP * 0.4f), pose.curl));
        const Rotation footRotation = RotationFraction(body, pose.curl);
        Coord3f ankle = foot + footRotation * (skeleton.restPositions[firstBone + 2] - skeleton.feet[i]);
        spider.SetRotation(firstBone, {});
        spider.SolveLimb(firstBone, &ankle, up, VEC_UP);
        spider.SetRotation(static_cast<u8>(firstBone + 2), footRotation);
    }
    return spider.BuildKeyFrame();
}

Sequence SampleSequence(u32 id, f32 seconds, const std::function<SpiderPose(f32)> & poseAt) {
    Sequence sequence = {id, seconds};
    constexpr f32 KEYS_PER_SECOND = 20;
    const u32 steps = static_cast<u32>(std::ceil(seconds * KEYS_PER_SECOND));
    for (u32 i = 0; i <= steps; ++i)
        sequence.keys.push_back(SolvePose(poseAt(static_cast<f32>(i) / static_cast<f32>(steps))));
    return sequence;
}

SpiderPose CrawlPose(f32 t, f32 speed, f32 seconds) {
    constexpr f32 DUTY_FACTOR = 0.56f, STEP_HEIGHT = 7;
    SpiderPose pose;
    for (u32 i = 0; i < LEGS; ++i) {  // alternating legs, each slightly later than the one in front of it
        const FootStep step = StepAt(t + ((i + i / 4) % 2 ? 0.5f : 0) - 0.04f * static_cast<f32>(i % 4),
                                     DUTY_FACTOR, speed * seconds * DUTY_FACTOR, STEP_HEIGHT);
        pose.feet[i] = {0, step.forward, step.up};
    }
    pose.body.z = 0.7f * std::sin(2 * TWO_PI * t), pose.roll = 2 * std::sin(t * TWO_PI),
    pose.abdomen = 3 * std::sin(2 * TWO_PI * t);
    return pose;
}

f32 Pulse(f32 t, f32 begin, f32 peak, f32 end) {
    return SmoothStep(begin, peak, t) * SmoothStep(end, peak, t);
}

SpiderPose IdlePose(f32 t) {
    SpiderPose pose;
    const f32 breath = std::sin(2 * TWO_PI * t);
    pose.body.z = -1.5f + 0.5f * breath, pose.abdomen = 2 * breath, pose.jaws = 5 * std::sin(4 * TWO_PI * t);
    pose.feet[0].z = 5 * Pulse(t, 0.1f, 0.2f, 0.3f), pose.feet[4].z = 5 * Pulse(t, 0.6f, 0.7f, 0.8f);
    return pose;
}

SpiderPose CombatPose(f32 t) {
    SpiderPose pose;
    const f32 breath = std::sin(t * TWO_PI);
    pose.body = {0, -2, 1 + 0.8f * breath}, pose.pitch = -13, pose.abdomen = -8 + 2 * breath,
    pose.jaws = 16 + 6 * breath;
    // raises the front legs
    for (const u32 i : {0u, 4u}) pose.feet[i] = {-2, 5, 18 + 3 * breath * (i ? 1 : -1)};
    return pose;
}

SpiderPose AttackPose(f32 t) {  // rears up, then strikes
    SpiderPose pose = CombatPose(0);
    const f32 rear = Pulse(t, 0, 0.28f, 0.46f), strike = Pulse(t, 0.32f, 0.45f, 0.9f);
    pose.body = {0, -2 - 5 * rear + 13 * strike, 1 + 8 * rear - 3 * strike},
    pose.pitch = -13 - 24 * rear + 26 * strike, pose.jaws = 16 + 34 * rear - 20 * strike,
    pose.abdomen = -8 + 20 * rear;
    for (const u32 i : {0u, 4u})  // the front legs
        pose.feet[i] = {-2, 5 - 4 * rear + 12 * strike, 18 + 16 * rear - 17 * strike};
    return pose;
}

SpiderPose FlinchPose(f32 t) {
    SpiderPose pose = CombatPose(0);
    const f32 hit = Pulse(t, 0, 0.25f, 1);
    pose.body = {2 * hit, -2 - 5 * hit, 1 - 5 * hit}, pose.roll = 10 * hit, pose.pitch = -13 + 16 * hit;
    pose.abdomen = -8 + 30 * hit, pose.jaws = 16 + 30 * hit;
    return pose;
}

SpiderPose FallingPose(f32 t) {  // falls onto its back and draws in its legs
    SpiderPose pose = CombatPose(0);
    const f32 leap = Pulse(t, 0.05f, 0.3f, 0.6f), flip = SmoothStep(0.15f, 0.6f, t);
    pose.body = {0, -2 * (1 - flip), Mix(1.0f, -5.0f, flip) + 14 * leap}, pose.roll = 178 * flip,
    pose.pitch = -13 * (1 - flip), pose.abdomen = -8 * (1 - flip), pose.curl = SmoothStep(0.2f, 0.85f, t);
    return pose;
}

std::vector<Sequence> MakeSequences() {
    std::vector<Sequence> sequences;
    const auto add = [&](u32 base, f32 seconds, const std::function<SpiderPose(f32)> & poseAt) -> Sequence & {
        sequences.push_back(SampleSequence(AvSeqKey(base, 'u'), seconds, poseAt));
        return sequences.back();
    };
    const auto addGait = [&](u32 base, f32 seconds, const std::function<SpiderPose(f32)> & poseAt) {
        add(base, seconds, poseAt).events = {{AV_EVENT_FOOT_RIGHT, 0.02f},
                                             {AV_EVENT_FOOT_LEFT, seconds * 0.5f}};
    };
    add(AV_SEQ_IDLE, 3.6f, IdlePose);
    sequences.push_back(SampleSequence(AV_SEQ_FIRST, 3.6f, IdlePose));
    add(AV_SEQ_COMBAT_IDLE, 1.3f, CombatPose);
    addGait(AV_SEQ_WALK, 0.5f, [](f32 t) { return CrawlPose(t, 80, 0.5f); });
    addGait(AV_SEQ_RUN, 0.26f, [](f32 t) { return CrawlPose(t, 200, 0.26f); });
    add(AV_SEQ_ATTACK, 1, AttackPose).events = {{AV_EVENT_EXECUTE, 0.45f}};
    add(AV_SEQ_FLINCH, 0.45f, FlinchPose).boneMask =
        1u << ABDOMEN | 1u << JAWS;  // other bones continue to run or attack
    add(AV_SEQ_DIE, 1.5f, FallingPose), add(AV_SEQ_KNOCKED_DOWN, 0.7f, FallingPose);
    add(AV_SEQ_LIE, 1, [](f32) { return FallingPose(1); });
    add(AV_SEQ_GET_UP, 1, [](f32 t) { return FallingPose(1 - t); });
    return sequences;
}

}  // namespace

static void WriteSpider(const Shell & shell) {
    const Skeleton & skeleton = GetSkeleton();
    const SdfModel body = MakeSpiderBody();
    TriangleMesh triangleMesh =
        TriangleMeshMake(body, {{-1, -48, -37}, {46, 48, 2}}, 0.8f, {MESH_MIRROR_PLANE});
    TriangleMeshSimplify(&triangleMesh, 640,
                         [](const Coord3f & p) { return p.y > 9 && p.x < 6 ? 2.5f : 1.0f; });
    MeshParams params = {};
    params.model = params.boneModel = &body, params.mirrorBones = skeleton.mirrorBones,
    params.jointSoftness = 0.5f, params.normalStep = 0.35f, params.occlusionRange = 4, params.width = 512,
    params.painter = [&](const SurfacePoint & point) { return PaintShell(shell, point); };
    std::vector<MdlBone> bones;
    for (u32 i = 0; i < SPIDER_BONES; ++i)
        bones.push_back({i ? skeleton.parents[i] : MDL_NONE, skeleton.restPositions[i]});
    ModelFile model(shell.fileId, bones);
    const Mesh shellMesh = MeshMake(triangleMesh, params);
    model.AddTexturedMesh(shellMesh, FINISH_GLOWING);
    model.AddTexturedMesh(MakeBristles(body, shell, shellMesh), FINISH_ALPHA_TEST, MDL_MESH_NEAR_ONLY);
    model.file.header.fileFlags = MDL_FILE_PITCHES_ON_SLOPES;
    model.file.header.cylinders[1] = {.radius = 44, .top = 32};
    model.file.header.framingRadius = 22;
    model.AddAttachPoint(AV_ATTACH_CHEST, BODY, ZUp(0, 0, 20)),
        model.AddAttachPoint(AV_ATTACH_HEAD, BODY, ZUp(0, 12, 18));
    model.AddAttachPoint(AV_ATTACH_GROUND, ROOT, {}),
        model.AddAttachPoint(AV_ATTACH_PORTRAIT, BODY, ZUp(0, 6, 18)),
        model.AddAttachPoint(AV_ATTACH_LAUNCH, JAWS, ZUp(0, 19, 12));
    model.AddAttachPoint(AV_ATTACH_FOOT_RIGHT, LegBone(0) + 2u, skeleton.feet[0]),
        model.AddAttachPoint(AV_ATTACH_FOOT_LEFT, LegBone(4) + 2u, skeleton.feet[4]);
    for (const f32 x : {2.0f, -2.0f}) model.AddAttachPoint(AV_ATTACH_STREAK, JAWS, ZUp(x, 17, 8));
    CreatureAddSounds(&model, 1);
    SequencesWrite(MakeSequences(), &model.file);
    model.Write();
}

void WriteSpiderModels() {
    for (const Shell & shell : SHELLS) WriteSpider(shell);
}
