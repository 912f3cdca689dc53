// Models on the real device, to be looked at.
#include "scene.h"

// Draws a jointed figure twice and saves a picture for a person to judge. Waver builds the body
// from boxes that hang on bones and gives it two sequences. The test writes the texture and the
// model before loading them, then starts the wave on the left figure only.
class ModelPictures : public ModelScene {};

static constexpr u32 SEQ_WAVE = 0x100;
static constexpr u32 FILE_FIGURE = 100, FILE_CHECKERS = 200;

static u32 Checkers(f32 u, f32 v) {
    // Makes 8 by 8 squares. For u = 0.3 and v = 0.1 the sum is 2 + 0, which is even and gives the
    // darker colour.
    return (static_cast<u32>(u * 8) + static_cast<u32>(v * 8)) % 2 ? 0xFFD8C8A8 : 0xFF907048;
}

static Figure Waver() {  // a trunk, a head, and two arms
    Figure    figure;
    // Positions are in model space and not relative to the parent: the lower arm's bone is at x =
    // 22, where its box begins.
    const u32 root = figure.Bone(MDL_NONE, {0, 0, -30});
    const u32 chest = figure.Bone(root, {0, 0, -48});
    const u32 head = figure.Bone(chest, {0, 0, -60});
    const u32 left = figure.Bone(chest, {-10, 0, -56}), right = figure.Bone(chest, {10, 0, -56});
    const u32 rightLow = figure.Bone(right, {22, 0, -56});
    figure.file.textures.Add(FILE_CHECKERS);
    const u32 skin = figure.Material(GR_TEXOP_LOAD, 0);
    figure.Box({-8, -5, -48}, {8, 5, -2}, root, root, skin);
    figure.Box({-10, -6, -60}, {10, 6, -46}, chest, chest, skin);
    figure.Box({-5, -5, -74}, {5, 6, -62}, head, head, skin);
    figure.Box({-34, -3, -59}, {-10, 3, -53}, left, left, skin);
    figure.Box({10, -3, -59}, {22, 3, -53}, right, right, skin);
    figure.Box({22, -3, -59}, {34, 3, -53}, rightLow, rightLow, skin);
    figure.file.points.Add({0x5F19EA9B, rightLow, {34, 0, -56}, {0, 0, -1}});
    figure.Sequence(0, 2);
    figure.Track(MDL_TRACK_TURN, chest,
                 {{0, Turn({0, 0, 1}, -0.2f)}, {1, Turn({0, 0, 1}, 0.2f)}, {2, Turn({0, 0, 1}, -0.2f)}});
    figure.Sequence(SEQ_WAVE, 1);
    // Two equal keys hold the upper arm raised for the whole sequence while the lower arm swings.
    figure.Track(MDL_TRACK_TURN, right, {{0, Turn({0, 1, 0}, -0.9f)}, {1, Turn({0, 1, 0}, -0.9f)}});
    figure.Track(MDL_TRACK_TURN, rightLow,
                 {{0, Turn({0, 1, 0}, -1.2f)}, {0.5f, Turn({0, 1, 0}, 0.2f)}, {1, Turn({0, 1, 0}, -1.2f)}});
    return figure;
}

TEST_F(ModelPictures, AFigureWaves) {
    WriteTexture(FILE_CHECKERS, Checkers);
    Write(FILE_FIGURE, Waver().Bytes());
    const HModel left = Load(FILE_FIGURE, {-50, 0, 0}), right = Load(FILE_FIGURE, {50, 0, 0});
    ModelSetPositionForward(right, {50, 0, 0}, {1, 0, 0});
    ModelSeqPlay(left, SEQ_WAVE, MODEL_PLAY_CUT);
    Look({0, 190, -70}, {0, 0, -40});
    // Stops halfway between the lower arm's keys at 0 and 0.5 seconds, so the picture shows it in
    // mid-swing.
    Animate(0.25f);
    Picture("model_waves");
}
