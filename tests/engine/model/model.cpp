// Model instances: position, animation, skins and linked models.
#include "engine/gr/model/grmodelint.h"
#include "files.h"
#include "samples.h"
#include "testlib/logcapture.h"

// Checks model instances without rendering: a test loads a small figure from a file, changes it
// through the Model functions, and reads back attach points, the renderables that ModelAnimate
// returns, or log messages. Many checks use the position of the hand, which moves in the wave
// sequence and stays near its place otherwise, so one distance tells which pose is active.
// ModelAnimate advances the time and appends to the given list, so lists are cleared or read from
// the end. The view, the fallback table and similar settings are shared by all models, and tests
// put the view back when they are done. Handles are closed by the test that opened them.
class ModelInstanceTest : public ModelTest {
protected:
    // Runs before each test body, so Load finds the file.
    ModelInstanceTest() { ModelFiles::Write(FILE_FIGURE, WavingFigure().Bytes()); }

    HModel Load(const Coord3f & position = {}) {
        return ModelLoad(ModelFiles::ToPath(FILE_FIGURE).c_str(), position);
    }
    static Coord3f GetHandPosition(HModel model) {
        TArray<Coord3f> positions;
        ModelGetAttachPoints(model, KEY_HAND, &positions, nullptr);
        EXPECT_EQ(positions.Count(), 1u);
        // A failed EXPECT does not end the test, so an empty list must not be indexed.
        return positions.IsEmpty() ? Coord3f{} : positions[0];
    }
    static f32 Distance(const Coord3f & a, const Coord3f & b) { return std::sqrt(MathLengthSq3(a - b)); }

    static constexpr u32 KEY_HAND = 0x5F19EA9B;
};

// A tilted model: the drawn geometry and `ModelBuildTransform` use the same transform.
TEST_F(ModelInstanceTest, UsesGivenPositionAndOrientation) {
    const HModel model = Load();
    const Coord3f forward = MathNormalizeCopy({0.3f, 0.9f, 0.2f});
    // The second vector points roughly down, as z does, and is slightly tilted. The cross product
    // makes `right` perpendicular to `forward`, and `up` then has length 1 without normalizing.
    const Coord3f right = MathNormalizeCopy(MathVecCross(forward, {0.1f, 0, 1}));
    const Coord3f up = MathVecCross(forward, right);
    const auto rows = ModelOrientationFromAxes(forward, up);
    ModelSetPosition(model, {100, 200, -5}, rows.forward, rows.up);
    ModelSetScale(model, 2);

    f32 matrix[3][4];
    ModelBuildTransform({100, 200, -5}, rows.forward, rows.up, 2, matrix);
    // The columns are the model's axes times the scale of 2: x is right, y is forward, and z is
    // the negated up vector.
    for (u32 row = 0; row < 3; ++row) {
        EXPECT_NEAR(matrix[row][1], 2 * (&forward.x)[row], 1e-5f);
        EXPECT_NEAR(matrix[row][2], -2 * (&up.x)[row], 1e-5f);
        EXPECT_NEAR(matrix[row][0], 2 * (&right.x)[row], 1e-5f);
    }
    TArray<HGrModel> renderables;
    ModelAnimate(model, 0, &renderables);
    ASSERT_EQ(renderables.Count(), 1u);
    // The first transform belongs to a bone that this sequence does not move.
    const GrMatrix & drawn = GrModelFromHandle(renderables[0])->combiner.Transform(0);
    // Compares a transformed point instead of matrix elements, so that rotation, scale and
    // translation are covered at once.
    EXPECT_LT(Distance(GrMatrixTransformPoint(drawn, {3, 4, -5}),
                       GrMatrixTransformPoint(GrMatrixFromRows(matrix), {3, 4, -5})),
              0.001f);

    LogCapture log;
    // A forward vector of length 5 with a zero up vector is no valid orientation and must be
    // reported.
    ModelSetPosition(model, {}, {0, 5, 0}, {});
    EXPECT_NE(log.Take(), "");
    EXPECT_LT(Distance(GrMatrixGetTranslation(GrMatrixFromRows(matrix)), {100, 200, -5}), 0.001f);
    HandleClose(model);
}

TEST_F(ModelInstanceTest, FollowsPlaybackFlags) {
    const HModel still = Load(), model = Load();
    u32 count, wave;
    ASSERT_TRUE(ModelSeqGetRange(model, SEQ_WAVE, &count, &wave));
    // Uses a fresh model each time, so its time starts at 0 and no blending or earlier sequence
    // affects the result. This makes it the reference for `model`.
    const auto handAt = [&](f32 seconds) {  // the hand's position in a wave that is played alone
        const HModel other = Load();
        ModelSeqPlayIndex(other, wave, MODEL_PLAY_NO_BLEND);
        ModelAnimate(other, seconds);
        const Coord3f hand = GetHandPosition(other);
        HandleClose(other);
        return hand;
    };
    const Coord3f rest = GetHandPosition(still);

    // A new sequence blends in from the last pose.
    GetHandPosition(model);
    // The result of the call above is not needed; the call gives the model a pose to blend from.
    ModelSeqPlay(model, SEQ_WAVE, 0);
    EXPECT_LT(Distance(GetHandPosition(model), rest), 0.01f);
    ModelAnimate(model, 0.07f);
    // After 0.07 seconds the blend is under way: the hand has left the rest pose but is not yet
    // where the wave alone would put it.
    EXPECT_GT(Distance(GetHandPosition(model), rest), 2);
    EXPECT_GT(Distance(GetHandPosition(model), handAt(0.07f)), 2);
    ModelAnimate(model, 0.13f);
    // 0.07 + 0.13 = 0.2 seconds after the start the blend is over, and just the wave is left.
    EXPECT_LT(Distance(GetHandPosition(model), handAt(0.2f)), 0.01f);

    // A sequence loops; NO_RESTART keeps it running; ONCE holds its last frame.
    ModelAnimate(model, 1.2f);
    // The wave has run for 0.2 + 1.2 = 1.4 seconds. It lasts one second, so it is at 0.4 again.
    EXPECT_LT(Distance(GetHandPosition(model), handAt(0.4f)), 0.01f);
    ModelSeqPlay(model, SEQ_WAVE, MODEL_PLAY_NO_RESTART | MODEL_PLAY_NO_BLEND);
    EXPECT_LT(Distance(GetHandPosition(model), handAt(0.4f)), 0.01f);
    // Without NO_RESTART the sequence begins anew. If it looped, 7.4 seconds would lead to 0.4 and
    // not to the last frame.
    ModelSeqPlay(model, SEQ_WAVE, MODEL_PLAY_ONCE | MODEL_PLAY_NO_BLEND);
    ModelAnimate(model, 7.4f);
    EXPECT_LT(Distance(GetHandPosition(model), handAt(0)), 0.01f);  // its last frame equals its first
    ModelSeqPlay(model, SEQ_WAVE, MODEL_PLAY_AT_END | MODEL_PLAY_ONCE | MODEL_PLAY_NO_BLEND);
    // There is no ModelAnimate in between: AT_END must take effect at once.
    EXPECT_LT(Distance(GetHandPosition(model), handAt(0)), 0.01f);

    // A layered sequence ends by itself and only affects the bones it animates.
    ModelSeqPlayLayered(still, wave, 0.1f, 0.2f, 0.3f);
    ModelAnimate(still, 0.2f);
    EXPECT_GT(Distance(GetHandPosition(still), rest), 5);
    // Together with the 0.2 seconds above this is one full idle loop, so the idle pose is back at
    // its start and can be compared with `rest`.
    ModelAnimate(still, 1.8f);  // the idle sequence takes 2 seconds
    EXPECT_LT(Distance(GetHandPosition(still), rest), 0.01f);

    // Layers, such as lip movement, are blended in by their weight.
    ModelSeqLayerAdd(still, SEQ_WAVE, 0, 0);
    EXPECT_LT(Distance(GetHandPosition(still), rest), 0.01f);
    ModelSeqLayerSet(still, SEQ_WAVE, 0.5f);
    const f32 half = Distance(GetHandPosition(still), rest);
    ModelSeqLayerSet(still, SEQ_WAVE, 1);
    EXPECT_GT(half, 1);
    EXPECT_GT(Distance(GetHandPosition(still), rest), half + 1);
    ModelSeqLayerRemove(still, SEQ_WAVE);
    EXPECT_LT(Distance(GetHandPosition(still), rest), 0.01f);

    // Created here, so that it does not hold messages of the steps above.
    LogCapture log;
    ModelSeqLayerAdd(still, 0x777, 1, 0);
    EXPECT_NE(log.Take().find("no deformers"), std::string::npos);
    HandleClose(still);
    HandleClose(model);
}

// Distant models keep a pose for several frames, even if another sequence starts in the meantime.
TEST_F(ModelInstanceTest, KeepsPoseBetweenSamples) {
    // So far away that the model does not get a new pose in every frame.
    ModelViewSet({10000, 0, 0}, {-1, 0, 0});
    const HModel model = Load();
    TArray<HGrModel> renderables;
    ModelAnimate(model, 0.1f, &renderables);
    ModelSeqPlay(model, SEQ_WAVE, 0);
    ModelSetPositionForward(model, {0, 50, 0}, {0, 1, 0});
    // Too short a step for a new pose. The list now holds one entry for each call, and the second
    // shows whether the kept pose was moved to the new position.
    ModelAnimate(model, 0.001f, &renderables);
    ASSERT_EQ(renderables.Count(), 2u);
    const GrMatrix & drawn = GrModelFromHandle(renderables[1])->combiner.Transform(0);
    EXPECT_LT(Distance(GrMatrixGetTranslation(drawn), {0, 50, 0}), 1);
    // Resets the view for the tests that follow.
    ModelViewSet({}, {0, 1, 0});
    HandleClose(model);
}

// Models that are small on the screen use fewer triangles. A second view, such as a mirror, keeps the detail level of
// the main view.
TEST_F(ModelInstanceTest, UsesLowerDetailAtDistance) {
    Figure figure;
    const u32 bone = figure.Bone(MDL_NONE, {}), skin = figure.Material();
    figure.Box({-8, -5, -70}, {8, 5, 0}, bone, bone, skin);
    // Cards returns the index of its mesh, whose flags make it detail level 1. The box stays level
    // 0.
    figure.file.meshes[figure.Cards(8, 70, skin)].flags = MDL_MESH_LOD_UNIT;
    ModelFiles::Write(FILE_FIGURE + 1, figure.Bytes());
    const HModel model = ModelLoad(ModelFiles::ToPath(FILE_FIGURE + 1).c_str(), {});
    // Returns 0 if anything but one model with one submodel is drawn, which none of the checks
    // accept.
    const auto countFrom = [&](f32 distance, u32 flags) {
        ModelViewSet({0, distance, 0}, {0, -1, 0});
        TArray<HGrModel> renderables;
        ModelAnimate(model, 0.1f, &renderables, flags);
        GrModel * drawn = renderables.Count() == 1 ? GrModelFromHandle(renderables[0]) : nullptr;
        return drawn && drawn->SubmodelCount() == 1 ? drawn->Submodel(0)->TriangleCount() : 0;
    };
    // The order of these four calls matters. The box has 12 triangles and the cards have 4; a
    // second view repeats what the main view before it has chosen, whatever its own distance.
    EXPECT_EQ(countFrom(100, 0), 12u);
    EXPECT_EQ(countFrom(3000, MODEL_ANIMATE_SECOND_VIEW), 12u);
    EXPECT_EQ(countFrom(3000, 0), 4u);
    EXPECT_EQ(countFrom(100, MODEL_ANIMATE_SECOND_VIEW), 4u);
    // Size counts, not distance alone: at scale 20 and distance 3000 the model looks as large as
    // at distance 150 unscaled.
    ModelSetScale(model, 20);
    EXPECT_EQ(countFrom(3000, 0), 12u);
    ModelSetScale(model, 1);
    // Full detail is used at any distance while this is on. It applies to all models, so it is
    // switched off again below.
    ModelSuppressImpostors(true);
    EXPECT_EQ(countFrom(3000, 0), 12u);
    ModelSuppressImpostors(false);
    ModelViewSet({}, {0, 1, 0});
    HandleClose(model);
}

TEST_F(ModelInstanceTest, PlaysFallbackForMissingSequence) {
    static constexpr u32 SEQ_BOW = 0x900, SEQ_SALUTE = 0x901;
    // Each pair names a sequence and its replacement. SEQ_SALUTE leads to SEQ_BOW and from there
    // to SEQ_WAVE, so two steps are needed. The last two entries point at each other.
    const ModelSeqFallback table[] = {
        {SEQ_SALUTE, SEQ_BOW}, {SEQ_BOW, SEQ_WAVE}, {0x902, 0x903}, {0x903, 0x902}};
    ModelSeqSetFallbackTable(ArrayLength(table), table);
    const HModel model = Load();
    const Coord3f rest = GetHandPosition(model);
    // The search has to end, and the model keeps its rest pose.
    ModelSeqPlay(model, 0x902, MODEL_PLAY_NO_BLEND);  // its fallbacks form a cycle
    EXPECT_LT(Distance(GetHandPosition(model), rest), 0.01f);
    ModelSeqPlay(model, SEQ_SALUTE, MODEL_PLAY_NO_BLEND);
    EXPECT_GT(Distance(GetHandPosition(model), rest), 5);
    HandleClose(model);
}

TEST_F(ModelInstanceTest, UpdatesLinkedModels) {
    const HModel parent = Load({100, 0, 0}), child = Load(), grandchild = Load();
    ModelLink(parent, KEY_HAND, child);
    ModelLink(child, KEY_HAND, grandchild);
    LogCapture log;
    ModelLink(parent, KEY_HAND, child);
    EXPECT_NE(log.Take().find("already linked"), std::string::npos);
    // Would make the parent a descendant of itself, and walking the links would not end.
    ModelLink(grandchild, KEY_HAND, parent);
    EXPECT_NE(log.Take().find("below itself"), std::string::npos);

    // The linked model's y axis follows the direction of the attach point: upwards from the hand, so its feet are at
    // the hand.
    TArray<Coord3f> positions, directions;
    ModelGetAttachPoints(child, KEY_HAND, &positions, &directions);
    // The child stands on the parent's hand, so its own hand is less than a figure's height away.
    EXPECT_LT(Distance(positions[0], GetHandPosition(parent)), 70);
    EXPECT_NEAR(std::sqrt(MathLengthSq3(directions[0])), 1, 0.001f);
    TArray<HGrModel> renderables;
    ModelAnimate(parent, 0.1f, &renderables);
    // Animating the parent also updates and returns the child and the grandchild.
    EXPECT_EQ(renderables.Count(), 3u);
    renderables.Clear();
    // An invisible parent hides the models linked to it as well.
    ModelSetAlpha(parent, 0);
    ModelAnimate(parent, 0.1f, &renderables);
    EXPECT_EQ(renderables.Count(), 0u);

    const Coord3f oldHand = GetHandPosition(child);
    HandleClose(parent);  // unlinks its children, which stay in place
    // The child's handle is still open, so closing the parent does not destroy it.
    EXPECT_LT(Distance(GetHandPosition(child), oldHand), 0.01f);

    // MODEL_LINK_AUTO_UNLINK removes the child when its sequence ends.
    const HModel bearer = Load();
    ModelLink(bearer, KEY_HAND, child, MODEL_LINK_AUTO_UNLINK);
    ModelAnimate(bearer, 1.9f);
    // Drops older messages, so that the next check sees those of the following ModelLink alone. A
    // complaint proves that the child is still linked after 1.9 of the 2 seconds.
    log.Take();
    ModelLink(bearer, KEY_HAND, child);
    EXPECT_NE(log.Take(), "");
    // Now 2.1 seconds have passed and the link is gone, so linking again succeeds without a
    // message.
    ModelAnimate(bearer, 0.2f);
    ModelLink(bearer, KEY_HAND, child);
    EXPECT_EQ(log.Take(), "");
    // Their number stays limited even if the parent is not drawn.
    for (u32 i = 0; i < 100; ++i) {
        const HModel spell = Load();
        ModelLink(bearer, KEY_HAND, spell, MODEL_LINK_AUTO_UNLINK);
        // The link is now the sole owner, so a model that is dropped from the list is also
        // released.
        HandleClose(spell);
    }
    renderables.Clear();
    ModelAnimate(bearer, 0, &renderables);
    // Bearer, child and grandchild, plus at most 32 models that unlink themselves.
    EXPECT_EQ(renderables.Count(), 3 + 32u);
    for (const HModel model : {bearer, child, grandchild}) HandleClose(model);
}

// A figure without a mesh that has one cloud with one emitter. The shortest and the longest
// lifetime are both 0.4 seconds, so tests can tell exactly when a particle is gone. With
// GR_CLOUD_SHAPE_MODEL it has to be linked to a model that has a mesh.
static Figure Smoke(GrCloudShape shape) {
    Figure figure;
    MdlCloud cloud = {figure.Material(GR_TEXOP_ADD), MDL_NONE, 5, {}, {}, 0, {0.4f, 0.4f},
                      GR_CLOUD_QUAD_GEOMETRY};
    cloud.emitterCount = 1;
    figure.file.clouds.Add(cloud);
    figure.file.emitters.Add({figure.Bone(MDL_NONE, {}),
                              {},
                              MDL_NONE,
                              {shape, 0.01f, {0, 1}, {}, {0, 0}, {0, 0}, {0, 0}, {1, 1}}});
    return figure;
}

TEST_F(ModelInstanceTest, StopsParticlesAfterTheirLifetime) {
    ModelFiles::Write(FILE_FIGURE + 3, Smoke(GR_CLOUD_SHAPE_BALL).Bytes());
    const HModel smoke = ModelLoad(ModelFiles::ToPath(FILE_FIGURE + 3).c_str(), {}), parent = Load();
    ModelLink(parent, KEY_HAND, smoke);
    TArray<HGrModel> renderables;
    // No particle exists yet, so no time is left. With false the emitter must keep running,
    // because the loop below needs its particles.
    EXPECT_EQ(ModelStopEmitters(parent, false), 0);
    // Half a second is longer than one lifetime, so old particles expire while new ones are born.
    for (u32 i = 0; i < 10; ++i) ModelAnimate(parent, 0.05f, &renderables);
    const f32 left = ModelStopEmitters(parent, true);
    // The youngest particle has just been emitted and has almost its full 0.4 seconds left.
    EXPECT_GT(left, 0.3f);
    EXPECT_LE(left, 0.4f);
    // Slightly more than the reported time, after which nothing may remain.
    ModelAnimate(parent, left + 0.01f, &renderables);
    EXPECT_EQ(ModelStopEmitters(parent, true), 0);
    HandleClose(smoke);
    HandleClose(parent);
}

// Two scale keys, because clouds without a scale ramp take another code path.
TEST_F(ModelInstanceTest, ScalesParticles) {
    Figure smoke = Smoke(GR_CLOUD_SHAPE_DISC);
    // Lower and upper limit are equal, which puts all particles on a ring of radius 10 and gives
    // the cloud a predictable size.
    smoke.file.emitters[0].def.extent[0] = smoke.file.emitters[0].def.extent[1] = 10;
    smoke.file.clouds[0].scaleCount = 2;
    // Both keys have the same value, so the size stays 5 while the scale ramp is in use.
    smoke.file.scales.Add({0, 5});
    smoke.file.scales.Add({1, 5});
    ModelFiles::Write(FILE_FIGURE + 3, smoke.Bytes());
    f32 radii[2];
    for (const f32 scale : {1.0f, 3.0f}) {
        const HModel model = ModelLoad(ModelFiles::ToPath(FILE_FIGURE + 3).c_str(), {});
        ModelSetScale(model, scale);
        TArray<HGrModel> renderables;
        for (u32 i = 0; i < 10; ++i) ModelAnimate(model, 0.05f, &renderables);
        // The list has grown by ten frames; the last entry is the current one.
        GrModel * const drawn = GrModelFromHandle(renderables.Top());
        ASSERT_TRUE(drawn && drawn->SubmodelCount() == 1 && drawn->Submodel(0)->dynaset);
        // The comparison gives index 0 for scale 1 and index 1 for scale 3.
        radii[scale == 3] = drawn->Submodel(0)->dynaset->Bound().sphereRadius;
        HandleClose(model);
    }
    // Not exact, because the particles lie at random places on the ring.
    EXPECT_NEAR(radii[1] / radii[0], 3, 0.3f);
}

// Particles emitted by the parent's mesh follow the parent while it is translucent, and their texture keeps
// scrolling.
TEST_F(ModelInstanceTest, MovesParticles) {
    Figure figure = Smoke(GR_CLOUD_SHAPE_MODEL);
    figure.file.layers[0].scroll = {1, 0};
    ModelFiles::Write(FILE_FIGURE + 3, figure.Bytes());
    const HModel smoke = ModelLoad(ModelFiles::ToPath(FILE_FIGURE + 3).c_str(), {}), parent = Load();
    ModelLink(parent, KEY_HAND, smoke);
    TArray<HGrModel> renderables;
    // Emits the first particles while the parent is still opaque and at the origin.
    ModelAnimate(parent, 0.1f, &renderables);
    ModelSetAlpha(parent, 100);
    ModelSetPositionForward(parent, {1000, 0, 0}, {0, 1, 0});
    // The first particles have expired.
    for (u32 i = 0; i < 5; ++i) ModelAnimate(parent, 0.1f, &renderables);

    // The smoke is appended after its parent, so it is the last entry.
    GrModel * drawn = GrModelFromHandle(renderables.Top());
    ASSERT_TRUE(drawn && drawn->SubmodelCount() == 1 && drawn->Submodel(0)->dynaset);
    // Particles that ignored the move would be centred near 0. The tolerance leaves room for the
    // size of the figure.
    EXPECT_NEAR(drawn->Submodel(0)->dynaset->Bound().center.x, 1000, 50);
    const TArray<GrMatrix> & texTransforms = drawn->TexTransforms(GR_TEX_TRANSFORMS_MAIN);
    ASSERT_EQ(texTransforms.Count(), 1u);
    EXPECT_NEAR(GrMatrixGetTranslation(texTransforms[0]).x, 0.5f, 0.001f);
    HandleClose(smoke);
    HandleClose(parent);
}

// Random skins, links, sequences and closes must leave no handle open.
TEST_F(ModelInstanceTest, ReleasesAllResources) {
    // Taken before the first model is loaded. The count at the end has to match it.
    const u32 oldHandleCount = HandleCount();
    TestRandom random;
    ModelFiles::Write(FILE_FIGURE + 1, EverythingAtOnce().Bytes());
    std::vector<HModel> models;
    TArray<HGrModel> renderables;
    // Needs a list that is not empty. The first line of the loop sees to that: it refills the list
    // below 3 models, and a step closes at most one.
    const auto anyModel = [&] { return models[random.Below(static_cast<u32>(models.size()))]; };
    // One of the three files is missing.
    const auto path = [&] { return ModelFiles::ToPath(FILE_FIGURE + random.Below(3)); };
    for (u32 step = 0; step < 2000; ++step) {
        if (models.size() < 3) models.push_back(ModelLoad(path().c_str(), {}));
        const HModel model = anyModel();
        const u32 skin = random.Below(4), color = 0xFF00FF00;
        switch (random.Below(12)) {
        case 0:
            if (models.size() < 12) models.push_back(ModelLoad(path().c_str(), {}));
            break;
        case 1:
            // Moves the chosen handle to the end, so that it leaves the list as it is closed and
            // is not closed twice. The model may still be linked to others.
            std::swap(models[random.Below(static_cast<u32>(models.size()))], models.back());
            HandleClose(models.back());
            models.pop_back();
            break;
        // Both models may be the same, or the link may form a cycle; such calls must be refused
        // without leaking.
        case 2: ModelLink(model, random.OneIn(2) ? KEY_HAND : 5, anyModel(), random.Below(4)); break;
        case 3: ModelUnlink(model, KEY_HAND, anyModel()); break;
        case 4: ModelSetSkin(model, skin, random.OneIn(3) ? nullptr : path().c_str(), 1, &color); break;
        case 5: {
            // The handles are set only on success, so a failed call must skip the two closes.
            HGrTexture own, file;
            if (!ModelGetBlitTexture(model, MODEL_BLIT_DYE, &own, &file,
                                     random.OneIn(2) ? skin : MODEL_NO_SKIN))
                break;
            HandleClose(own);
            HandleClose(file);
            break;
        }
        // Gives 0, 127 or 254: hidden, translucent and nearly opaque.
        case 6: ModelSetAlpha(model, random.Below(3) * 127); break;
        case 7: ModelEffectAdd(model, MODEL_EFFECT_HOVER); break;
        // Combines the playback flags at random, including mixes that no other test uses.
        case 8: ModelSeqPlayIndex(model, random.Below(3), random.Below(32)); break;
        case 9: ModelTick(random.Unit()); break;
        default:
            // Taken for 10 and 11, so about one step in six. A third of these calls pass no list,
            // as if the model were not drawn.
            ModelAnimate(model, random.Unit() * 0.2f, random.OneIn(3) ? nullptr : &renderables,
                         random.Below(32));
            // The returned handles must still be valid, even after skins and links have changed in
            // between.
            for (HGrModel each : renderables) ASSERT_TRUE(GrModelFromHandle(each));
            renderables.Clear();
        }
    }
    for (const HModel model : models) HandleClose(model);
    // Must come before the count, because it frees what the model code still holds after the last
    // model is closed.
    ModelShutdown();
    EXPECT_EQ(HandleCount(), oldHandleCount);
}
