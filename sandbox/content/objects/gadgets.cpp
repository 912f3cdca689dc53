// Objects that players can use. Sequences move them between their open and closed states.
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/objects/objects.h"
#include "sandbox/content/sounds/files.h"
#include <algorithm>

namespace {

constexpr Color IRON = {0.27f, 0.27f, 0.30f};
constexpr u8 MOVING_BONE = 1;  // of lids, levers and the like

struct KeyFrame {  // key frame of MOVING_BONE
    f32 seconds;
    BonePose pose;
};

// Samples a smooth animation between the given key frames.
Sequence MakeSequence(u32 id, f32 seconds, const std::vector<KeyFrame> & keyFrames, f32 executeSeconds = -1) {
    Sequence sequence = {id, seconds};
    constexpr f32 KEYS_PER_SECOND = 15;
    const u32 keyCount = static_cast<u32>(std::ceil(seconds * KEYS_PER_SECOND));
    for (u32 i = 0; i <= keyCount; ++i) {
        const f32 time = seconds * static_cast<f32>(i) / static_cast<f32>(keyCount);
        usize nextIndex = 0;
        while (nextIndex < keyFrames.size() && keyFrames[nextIndex].seconds < time) ++nextIndex;
        const KeyFrame &previousKey = keyFrames[nextIndex ? nextIndex - 1 : 0],
                       &nextKey = keyFrames[std::min(nextIndex, keyFrames.size() - 1)];
        const f32 fraction = nextKey.seconds > previousKey.seconds
                                 ? SmoothStep(previousKey.seconds, nextKey.seconds, time)
                                 : 0;
        sequence.keys.push_back(
            {{},
             {previousKey.pose.rotation *
                  RotationFraction(Inverse(previousKey.pose.rotation) * nextKey.pose.rotation, fraction),
              Mix(previousKey.pose.translation, nextKey.pose.translation, fraction)}});
    }
    if (executeSeconds >= 0) sequence.events = {{AV_EVENT_EXECUTE, executeSeconds}};
    return sequence;
}

void WriteOpeningSequences(ModelFile * model, const BonePose & open, f32 seconds, f32 executeSeconds,
                           bool startsOpen = false) {
    const BonePose closed = {};
    SequencesWrite(
        {MakeSequence(AV_SEQ_FIRST, 1, {{0, startsOpen ? open : closed}}),
         MakeSequence(AV_SEQ_GADGET_IDLE, seconds, {{0, open}, {seconds * 0.8f, closed}}),  // closes again
         MakeSequence(AV_SEQ_GADGET_ACTIVATE, seconds,
                      {{0, closed}, {seconds * 0.15f, closed}, {seconds * 0.9f, open}}, executeSeconds)},
        &model->file);
}

void WriteChest() {
    const Coord3f hinge = ZUp(0, -12, 17);
    SdfModel box, lid;
    box.Add(SdfBox(ZUp(0, 0, 8.5f), {20, 12.5f, 8.5f}, 0.6f));
    box.Subtract(SdfBox(ZUp(0, 0, 15), {17.5f, 10, 11}, 0.4f));
    const Sdf lidCylinder = SdfInfiniteCylinder(ZUp(0, 0, 14.5f), VEC_RIGHT, 12.8f);
    lid.Add(SdfIntersect(lidCylinder, SdfBox(ZUp(0, 0, 24), {20.6f, 13.2f, 7.4f}, 0.4f)));
    lid.Subtract(SdfIntersect(SdfInfiniteCylinder(ZUp(0, 0, 13), VEC_RIGHT, 10.4f),
                              SdfBox(ZUp(0, 0, 20), {18, 11, 8}, 0.2f)));
    lid.Add(SdfBox(ZUp(0, 13, 16.5f), {3, 1.4f, 3.6f}, 0.5f));
    const auto paint = [](const SurfacePoint & point) {
        const f32 x = std::fabs(point.position.x), y = point.position.y, height = -point.position.z;
        const bool isEnd = x > 19 && std::fabs(point.normal.x) > 0.8f;
        if (y > 12.7f && x < 3.3f && height > 12)  // the lock
            return LayerColors{MetalColor(point, GOLD)};
        f32 iron = std::fabs(point.normal.z) < 0.5f ? SmoothBand(height, -1, 1.8f) : 0;
        if (isEnd) {  // a rim, and a handle that hangs from a plate
            constexpr f32 HANDLE_HEIGHT = 11, HANDLE_RADIUS = 3.6f;
            const f32 rimDistance =
                          height < 17 ? 12.5f - std::fabs(y) : 12.8f - std::hypot(y, height - 14.5f),
                      handleDistance = std::fabs(std::hypot(y, height - HANDLE_HEIGHT) - HANDLE_RADIUS);
            iron = std::max({iron, SmoothStep(2.6f, 2.2f, rimDistance),
                             height < HANDLE_HEIGHT ? SmoothStep(0.8f, 0.5f, handleDistance) : 0,
                             SmoothStep(5.2f, 4.8f, std::fabs(y)) *
                                 SmoothStep(1.3f, 1, std::fabs(height - HANDLE_HEIGHT))});
        } else {
            iron = std::max({iron, SmoothBand(x, 17.6f, 21), SmoothBand(x, 7.6f, 10)});
        }
        return LayerColors{Mix(WoodColor(point, {0.40f, 0.24f, 0.14f}, isEnd ? VEC_FRONT : VEC_RIGHT),
                               MetalColor(point, IRON), iron)};
    };
    ModelFile model(GADGET_CHEST, {{MDL_NONE, {}}, {0, hinge}});
    model.AddTexturedMesh(MeshMakeRigid(box, {{-22, -15, -19}, {22, 15, 2}},
                                        {.cellSize = 1.2f, .maxTriangles = 170, .painter = paint}),
                          FINISH_PLAIN);
    Mesh top = MeshMakeRigid(lid, {{-23, -16, -33}, {23, 17, -10}},
                             {.cellSize = 1.2f, .maxTriangles = 200, .painter = paint});
    MeshTransform(&top, {}, UNROTATED, UNSCALED, MOVING_BONE);
    model.AddTexturedMesh(top, FINISH_PLAIN);
    model.AddAttachPoint(AV_ATTACH_CHEST, 0, ZUp(0, 0, 18));
    model.AddSound(AV_SOUND_IMPACT, SOUND_KNOCK);
    WriteOpeningSequences(&model, {RotationAbout(VEC_RIGHT, -102)}, 1.1f, 0.55f);
    model.AddObstacle({{-22, -14}, {22, -14}, {22, 14}, {-22, 14}});
    model.file.radii.Add({.key = 0, .radius = 24});
    model.AddSilhouette(22, 30);
    model.file.header.cylinders[1] = {.radius = 28, .top = 28};  // its ring shows at both ends
    model.Write();
}

constexpr f32 GATE_HALF_WIDTH = 96, GATEWAY_HALF_WIDTH = 45;
// What characters cannot enter is larger than the pillars, by half a character.
constexpr f32 PASSAGE_HALF_WIDTH = 35, OBSTACLE_HALF_DEPTH = 28;

enum GateStart {
    STARTS_CLOSED,
    STARTS_OPEN
};

constexpr f32 ARCH_HEIGHT = 62, ARCH_RADIUS = 44;  // of the arch's centre, and of its opening

// Masonry, with a ring of wedge-shaped stones around the arch.
LayerColors GatewayColors(const SurfacePoint & point) {
    constexpr f32 RING_RADIUS = 58, WEDGE_RADIANS = 0.2618f, COURSE_HEIGHT = 16;
    const f32 x = point.position.x, y = -point.position.z - ARCH_HEIGHT, radius = std::hypot(x, y);
    if (y < 0 || radius > RING_RADIUS) return LayerColors{MasonryColor(point, STONE, COURSE_HEIGHT)};
    const f32 jointDistance = radius * std::fabs(std::remainder(std::atan2(y, x), WEDGE_RADIANS)),
              edgeDistance = std::min(jointDistance, RING_RADIUS - radius);
    return LayerColors{Color{0.66f, 0.63f, 0.58f} *
                       (SurfaceLight(point) * (0.75f + 0.4f * Noise(point.position * 0.25f)) *
                        (0.45f + 0.55f * SmoothStep(0.2f, 1.3f, edgeDistance)))};
}

void AddGateway(ModelFile * model) {  // two pillars and an arch
    SdfModel frame;
    frame.Add(SdfBox(ZUp(0, 0, 62), {96, 15, 74}, 0.4f));
    frame.Subtract(
        SdfIntersect(SdfInfiniteCylinder(ZUp(0, 0, ARCH_HEIGHT), VEC_FRONT, ARCH_RADIUS), SdfSlab(60, 140)));
    frame.Subtract(SdfBox(ZUp(0, 0, 20), {44, 40, 42}, 0.2f));
    // No battlements: while the gate fades in front of the camera, they would look like boxes in the grass behind it.
    frame.Add(SdfBox(ZUp(0, 0, 139), {96, 18, 4}, 0.5f));
    model->AddTexturedMesh(
        MeshMakeRigid(
            frame, {{-98, -20, -146}, {98, 20, 13}},
            {.cellSize = 3, .maxTriangles = 260, .width = 512, .height = 512, .painter = GatewayColors}),
        FINISH_PLAIN);
    model->file.radii.Add({.key = 0, .radius = GATE_HALF_WIDTH + 2});
    for (const f32 side : {1.0f, -1.0f}) model->AddCollisionBox(ZUp(side * 70, 0, 68), {25, 15, 68});
    model->AddSilhouette(GATE_HALF_WIDTH, 148);
}

// A flat, alpha-tested texture, which sinks into the ground when the gate opens.
void AddPortcullis(ModelFile * model, GateStart start) {
    Mesh bars = MeshGrid(1, 1, [](f32 u, f32 v) { return ZUp((0.5f - u) * 92, 0, 106 * (1 - v)); });
    bars.baseImage = ImagePaint(
        128, 128,
        [](f32 u, f32 v) {
            const f32 x = std::fabs(std::remainder((u - 0.5f) * 92, 10.0f)),
                      y = std::fabs(std::remainder((1 - v) * 106 - 12, 12.5f));
            const f32 rivet = std::hypot(x, y) < 1.1f ? 1.5f : 1,
                      light = 0.62f + 0.5f * (1 - std::min(x, y) / 1.8f) * rivet * 0.7f;
            Color iron = Color{0.23f, 0.21f, 0.20f} * (light * (0.8f + 0.4f * Noise({u * 50, v * 50, 0})));
            const f32 barHalfWidth = v > 0.94f ? 1.7f * (1 - v) / 0.06f : 1.7f;
            iron.a = x < barHalfWidth || (y < 1.6f && v < 0.94f) ? 1 : 0;
            return iron;
        },
        IMAGE_NOT_DITHERED);
    MeshTransform(&bars, {}, UNROTATED, UNSCALED, MOVING_BONE);
    model->AddTexturedMesh(bars, FINISH_ALPHA_TEST);
    // More than the height of the portcullis: on a slope, the ground is lower on one side.
    constexpr f32 OPEN_DEPTH = 130;
    WriteOpeningSequences(model, {{}, ZUp(0, 0, -OPEN_DEPTH)}, 2.6f, 1.3f, start == STARTS_OPEN);
}

// A free-standing gate. Only its portcullis is a gadget: gadgets do not fade out if they block the view.
void WriteLoneGate() {
    ModelFile gateway(PROP_GATEWAY);
    AddGateway(&gateway);
    for (const f32 centre : {72.0f, -72.0f}) {
        constexpr f32 HALF_WIDTH = 37;
        gateway.AddObstacle({{centre - HALF_WIDTH, -OBSTACLE_HALF_DEPTH},
                             {centre + HALF_WIDTH, -OBSTACLE_HALF_DEPTH},
                             {centre + HALF_WIDTH, OBSTACLE_HALF_DEPTH},
                             {centre - HALF_WIDTH, OBSTACLE_HALF_DEPTH}});
    }
    gateway.Write();
    ModelFile portcullis(GADGET_PORTCULLIS, {{MDL_NONE, {}}, {0, {}}});
    AddPortcullis(&portcullis, STARTS_CLOSED);
    portcullis.AddAttachPoint(AV_ATTACH_CHEST, 0, ZUp(0, 0, 60));
    portcullis.AddSound(AV_SOUND_IMPACT, SOUND_THUD);
    portcullis.Write();
}

// Part of a town wall. The gateway is polygon 1 with a portal on each side. The game server closes the
// portals with the gate.
void WriteTownGate() {
    ModelFile model(PROP_GATE, {{MDL_NONE, {}}, {0, {}}});
    MdlFile & file = model.file;
    AddGateway(&model);
    AddPortcullis(&model, STARTS_OPEN);
    model.AddCollisionBox(ZUp(0, 0, 53), {GATEWAY_HALF_WIDTH, 2, 53}, MDL_SOLID_WHEN_CLOSED);
    constexpr f32 OUTER_X = GATE_HALF_WIDTH, PASSAGE_X = PASSAGE_HALF_WIDTH, WALL_Y = OBSTACLE_HALF_DEPTH,
                  FLOOR_HEIGHT = 1;
    struct Corner {
        f32 x, y;
        u8 flags, portal;  // to the next corner
    };
    constexpr Corner WALLS[] = {
        {-OUTER_X, WALL_Y, 0, 0},    {-PASSAGE_X, WALL_Y, 0, 1}, {PASSAGE_X, WALL_Y, 0, 0},
        {OUTER_X, WALL_Y, 0, 0},     {OUTER_X, -WALL_Y, 0, 0},   {PASSAGE_X, -WALL_Y, 0, 2},
        {-PASSAGE_X, -WALL_Y, 0, 0}, {-OUTER_X, -WALL_Y, 0, 0},  {-OUTER_X, WALL_Y, MDL_OUTLINE_LOOP_END, 0}};
    constexpr Corner GATEWAY[] = {
        {0, 0, MDL_OUTLINE_START, 0}, {-PASSAGE_X, WALL_Y, 0, 1},
        {PASSAGE_X, WALL_Y, 0, 0},    {PASSAGE_X, -WALL_Y, 0, 2},
        {-PASSAGE_X, -WALL_Y, 0, 0},  {-PASSAGE_X, WALL_Y, MDL_OUTLINE_LOOP_END, 0}};
    for (const Corner & corner : WALLS)
        file.outline.Add({0, corner.flags, corner.portal, static_cast<u8>(corner.portal ? 1 : 0),
                          ZUp(corner.x, corner.y, 0)});
    for (const Corner & corner : GATEWAY)
        file.outline.Add({1, corner.flags, corner.portal, 0, ZUp(corner.x, corner.y, FLOOR_HEIGHT)});
    file.triangles.Add({{ZUp(-PASSAGE_X, -WALL_Y, FLOOR_HEIGHT), ZUp(-PASSAGE_X, WALL_Y, FLOOR_HEIGHT),
                         ZUp(PASSAGE_X, -WALL_Y, FLOOR_HEIGHT)}});
    file.triangles.Add({{ZUp(PASSAGE_X, -WALL_Y, FLOOR_HEIGHT), ZUp(-PASSAGE_X, WALL_Y, FLOOR_HEIGHT),
                         ZUp(PASSAGE_X, WALL_Y, FLOOR_HEIGHT)}});
    file.floors.Add({2});
    file.header.flags |= MDL_FLAG_STONE;
    model.Write();
}

void WriteLever() {
    const Coord3f hinge = ZUp(0, 0, 16);
    SdfModel foot, handle;
    foot.Add(SdfBox(ZUp(0, 0, 8), {8, 11, 9}, 1.2f));
    foot.Subtract(SdfBox(ZUp(0, 0, 19), {2.4f, 9, 6}, 0.3f));
    handle.Add(SdfRoundCone(hinge, ZUp(0, 0, 44), 1.5f, 1.2f));
    handle.Add(SdfSphere(ZUp(0, 0, 46), 2.7f), 0.2f);
    const auto paint = [](const SurfacePoint & point) {
        // a red knob, an iron rod, and a stone base
        return LayerColors{-point.position.z > 42.5f   ? MetalColor(point, {0.62f, 0.22f, 0.16f})
                           : -point.position.z > 17.5f ? MetalColor(point, IRON)
                                                       : MasonryColor(point, STONE, 9)};
    };
    ModelFile model(GADGET_LEVER, {{MDL_NONE, {}}, {0, hinge}});
    model.AddTexturedMesh(
        MeshMakeRigid(foot, {{-10, -13, -19}, {10, 13, 3}},
                      {.cellSize = 1, .maxTriangles = 110, .width = 64, .height = 64, .painter = paint}),
        FINISH_PLAIN);
    Mesh rod =
        MeshMakeRigid(handle, {{-4, -4, -50}, {4, 4, -13}},
                      {.cellSize = 0.7f, .maxTriangles = 70, .width = 32, .height = 64, .painter = paint});
    MeshTransform(&rod, {}, UNROTATED, UNSCALED, MOVING_BONE);
    model.AddTexturedMesh(rod, FINISH_PLAIN);
    model.AddAttachPoint(AV_ATTACH_CHEST, 0, ZUp(0, 0, 30));
    model.AddSound(AV_SOUND_IMPACT, SOUND_KNOCK);
    // leans back when closed
    const BonePose closed = {RotationAbout(VEC_RIGHT, -38)}, open = {RotationAbout(VEC_RIGHT, 38)};
    SequencesWrite({MakeSequence(AV_SEQ_FIRST, 1, {{0, closed}}),
                    MakeSequence(AV_SEQ_GADGET_IDLE, 0.7f, {{0, open}, {0.6f, closed}}),
                    MakeSequence(AV_SEQ_GADGET_ACTIVATE, 0.7f, {{0, closed}, {0.5f, open}}, 0.45f)},
                   &model.file);
    model.AddRoundObstacle(12, 6);
    model.AddSilhouette(10, 46);
    model.Write();
}

LayerColors PaintCatapult(const SurfacePoint & point) {
    const f32 x = std::fabs(point.position.x),
              radius = std::hypot(std::fabs(point.position.y) - 44, -point.position.z - 12);
    if (x > 27.6f && radius < 14)  // a wheel
        return LayerColors{Mix(WoodColor(point, WOOD * 0.8f, VEC_UP), MetalColor(point, IRON),
                               std::max(SmoothStep(11.4f, 11.8f, radius), SmoothStep(3.4f, 3, radius)))};
    if (x < 20 && std::hypot(point.position.y - 8, -point.position.z - 34) < 6.5f)  // ropes on the axle
        return LayerColors{
            LINEN * (SurfaceLight(point) * (0.55f + 0.5f * std::fabs(std::sin(point.position.x * 2.4f))))};
    return LayerColors{
        WoodColor(point, WOOD, std::fabs(point.position.y) > 20 && x > 18 ? VEC_FRONT : VEC_UP)};
}

SdfModel MakeCatapultFrame() {
    SdfModel frame;
    for (const f32 side : {1.0f, -1.0f}) {
        frame.Add(SdfBox(ZUp(side * 24, 0, 14), {4, 62, 4.5f}, 0.7f));
        frame.Add(SdfBox(ZUp(side * 24, 8, 38), {3.6f, 5, 26}, 0.7f));
        frame.Add(SdfRoundCone(ZUp(side * 24, 11, 60), ZUp(side * 24, 48, 17), 3, 3));
        for (const f32 y : {44.0f, -44.0f})
            frame.Add(SdfIntersect(SdfInfiniteCylinder(ZUp(side * 31, y, 12), VEC_RIGHT, 13),
                                   SdfBox(ZUp(side * 31, y, 12), {3, 15, 15}, 0.2f)));
    }
    for (const f32 y : {56.0f, -56.0f}) frame.Add(SdfBox(ZUp(0, y, 14), {27, 3.6f, 4}, 0.7f));
    frame.Add(SdfBox(ZUp(0, 9, 62), {28, 6, 4.5f}, 0.7f));
    frame.Add(SdfRoundCone(ZUp(-26, 8, 34), ZUp(26, 8, 34), 5, 5));
    return frame;
}

void WriteCatapult() {
    const Coord3f axle = ZUp(0, 8, 34);
    SdfModel arm;
    arm.Add(SdfBox(ZUp(0, -24, 34), {2.8f, 36, 2.8f}, 0.6f));
    arm.Add(SdfEllipsoid(ZUp(0, -64, 37), {9.5f, 10, 6}));
    arm.Subtract(SdfEllipsoid(ZUp(0, -64, 43), {8, 8.5f, 7.5f}));
    ModelFile model(GADGET_CATAPULT, {{MDL_NONE, {}}, {0, axle}});
    model.AddTexturedMesh(
        MeshMakeRigid(
            MakeCatapultFrame(), {{-36, -64, -70}, {36, 64, 3}},
            {.cellSize = 2.2f, .maxTriangles = 640, .width = 256, .height = 256, .painter = PaintCatapult}),
        FINISH_PLAIN);
    Mesh beam = MeshMakeRigid(
        arm, {{-11, -76, -45}, {11, 14, -28}},
        {.cellSize = 1.5f, .maxTriangles = 150, .width = 64, .height = 128, .painter = PaintCatapult});
    MeshTransform(&beam, {}, UNROTATED, UNSCALED, MOVING_BONE);
    model.AddTexturedMesh(beam, FINISH_PLAIN);
    model.AddAttachPoint(AV_ATTACH_CHEST, 0, ZUp(0, 0, 40));
    model.AddSound(AV_SOUND_IMPACT, SOUND_EARTH);
    model.AddAttachPoint(AV_ATTACH_GADGET_LAUNCH, 1, ZUp(0, -64, 42));
    const BonePose down = {RotationAbout(VEC_RIGHT, -11)}, up = {RotationAbout(VEC_RIGHT, 84)};
    SequencesWrite({MakeSequence(AV_SEQ_FIRST, 1, {{0, down}}),
                    MakeSequence(AV_SEQ_GADGET_IDLE, 1, {{0, down}}),
                    MakeSequence(AV_SEQ_GADGET_ACTIVATE, 1.6f, {{0, up}, {1.5f, down}}, 1.5f),
                    MakeSequence(AV_SEQ_GADGET_LAUNCH, 2.6f,
                                 {{0, down},
                                  {0.15f, down},
                                  {0.36f, up},
                                  {0.5f, {RotationAbout(VEC_RIGHT, 72)}},
                                  {0.62f, up},
                                  {0.9f, up},
                                  {2.5f, down}},
                                 0.34f)},
                   &model.file);
    model.AddObstacle({{-36, -66}, {36, -66}, {36, 66}, {-36, 66}});
    model.file.radii.Add({.key = 0, .radius = 74});
    model.AddSilhouette(66, 68);
    model.Write();
}

}  // namespace

void WriteGadgetModels() { WriteChest(), WriteLoneGate(), WriteTownGate(), WriteLever(), WriteCatapult(); }
