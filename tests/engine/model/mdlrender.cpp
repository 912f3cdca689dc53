// Models drawn by the real device. The captured images are also meant to be looked at.
#include "engine/gr/model/grmodelint.h"
#include "samples.h"
#include "scene.h"

// Builds small models in memory, writes them and their textures to numbered files, loads them and
// renders them to named images. Some tests then check single pixels, compare whole images or count
// the submodels drawn; others just produce images to look at. The order of calls matters: files
// are written before the models that use them are loaded, and the camera is set before Animate
// prepares what RenderImage draws. Pixel checks refer to the image rendered last. Upwards is
// negative z, so a box from -62 to -20 stands above the ground.
class ModelDrawTest : public ModelSceneTest {};

// Eight by eight squares: the parity of column plus row picks the colour. At u = 0.3, v = 0.1 this
// is 2 + 0, which is even and gives the darker one.
static u32 Checkers(f32 u, f32 v) {
    return (static_cast<u32>(u * 8) + static_cast<u32>(v * 8)) % 2 ? 0xFFD8C8A8 : 0xFF907048;
}

TEST_F(ModelDrawTest, AnimatesCharacter) {
    WriteTexture(FILE_CHECKERS, Checkers);
    Write(FILE_FIGURE, WavingFigure().Bytes());
    const HModel left = Load(FILE_FIGURE, {-50, 0, 0}), right = Load(FILE_FIGURE, {50, 0, 0});
    ModelSetPositionForward(right, {50, 0, 0}, {1, 0, 0});
    // Without NO_BLEND the wave would still be fading in from the rest pose when the image is
    // taken.
    ModelSeqPlay(left, SEQ_WAVE, MODEL_PLAY_NO_BLEND);
    SetCamera({0, 190, -70}, {0, 0, -40});
    Animate(0.25f);
    RenderImage("model_waves");
    // The middle of the image falls into the gap between the two models, so a different colour at
    // 0.85 shows that something was drawn there.
    EXPECT_NE(PixelAt(0.85f, 0.6f), PixelAt(0.5f, 0.6f));
}

// A model whose textures are still loading is drawn in grey, not in a glaring colour.
TEST_F(ModelDrawTest, LateTextureIsGreyAtFirst) {
    // Unlike in the other tests, no texture is written first, as the model has to be drawn without
    // it.
    Write(FILE_FIGURE, WavingFigure().Bytes());
    Load(FILE_FIGURE);
    SetCamera({0, 190, -70}, {0, 0, -40});
    Animate(0.1f);
    RenderImage("model_late");
    const u32 color = PixelAt(0.5f, 0.5f);
    // Green must not be dark, and red and blue must be close together. A magenta of 0xFF00FF would
    // fail on its green of 0.
    EXPECT_GT(color >> 8 & 0xFF, 60u);
    EXPECT_NEAR(color >> 16 & 0xFF, color & 0xFF, 30);
}

// --- Skins, transparency and effects -----------------------------------------------------------------

// A translucent model shows the backdrop behind it, but not its own inner faces.
TEST_F(ModelDrawTest, Looks) {
    static constexpr u32 FILE_COAT = 101, FILE_BACKDROP = 102, FILE_GREY = 201;
    WriteTexture(FILE_CHECKERS, Checkers);
    // Opaque in the middle, with alpha 0 around it. Blended over the cloth by alpha, just the
    // middle square covers the dyed colour.
    WriteTexture(FILE_GREY, [](f32 u, f32 v) {
        const bool isFeature = u > 0.3f && u < 0.7f && v > 0.3f && v < 0.7f;
        return isFeature ? 0xFF2040C0 : 0x00B0B0B0;
    });
    Write(FILE_FIGURE, WavingFigure().Bytes());

    Figure coat = WavingFigure();  // the same skeleton with other meshes
    // Meshes refer to the other three lists, so all four are emptied together before Box fills
    // them again. Textures and materials stay.
    coat.file.meshes.Clear();
    coat.file.groups.Clear();
    coat.file.vertices.Clear();
    coat.file.indices.Clear();
    coat.file.textures.Add(FILE_GREY);
    // Texture 1 is FILE_GREY as long as WavingFigure brings exactly one texture of its own.
    const u32 cloth = coat.Material(GR_TEXOP_LOAD, 1, MODEL_BLIT_DYE);
    coat.file.materials[cloth].color = 0;
    coat.file.layers.Add({1, MDL_NONE, GR_TEXOP_BLEND_ALPHA, MDL_LAYER_UNTINTED, 0, 0, {}});
    // The count has to grow with the list. This works because `cloth` is the material made last,
    // so the new layer directly follows its first one.
    ++coat.file.materials[cloth].layerCount;
    coat.Box({-12, -8, -62}, {12, 8, -20}, 1, 1, cloth);
    Write(FILE_COAT, coat.Bytes());

    Figure backdrop;
    const u32 bone = backdrop.Bone(MDL_NONE, {});
    // Lies at y -60 to -50, behind the models as seen from the camera at y = 330.
    backdrop.Box({-200, -60, -30}, {200, -50, 0}, bone, bone, backdrop.Material());
    Write(FILE_BACKDROP, backdrop.Bytes());
    Load(FILE_BACKDROP);

    HModel models[7];
    // A row from x = 150 down to -150. Model 0 stays unchanged for comparison, and the others each
    // get their own look.
    for (u32 i = 0; i < 7; ++i) models[i] = Load(FILE_FIGURE, {150 - 50 * static_cast<f32>(i), 0, 0});
    const u32 red = 0xFFE03020, green = 0xFF40D050;
    ModelSetSkin(models[1], 3, ToPath(FILE_COAT).c_str(), 1, &red);
    ModelSetSkin(models[2], 3, ToPath(FILE_COAT).c_str(), 1, &green);
    ModelSetAlpha(models[2], 110);
    ModelSetAlpha(models[3], 60);
    ModelEffectAdd(models[4], MODEL_EFFECT_HIT);
    ModelEffectAdd(models[5], MODEL_EFFECT_COLOR);
    ModelSetParam(models[5], MODEL_PARAM_COLOR, {{0, 0.4f, 1, 1}});
    ModelSetDisplayMode(models[6], 2);
    SetCamera({0, 330, -80}, {0, 0, -36});
    Animate(0.1f);
    RenderImage("model_looks");

    HGrTexture own, file;
    // On success the caller owns both handles and closes them. The second image is rendered after
    // that, so the model must hold the adjusted texture itself.
    ASSERT_TRUE(ModelGetBlitTexture(models[1], MODEL_BLIT_DYE, &own, &file, 3));
    GrTextureAdjustColor(own, {.brightness = -0.4f});
    HandleClose(own);
    HandleClose(file);
    // The coat has no layer of this kind, so the call must fail, and there are no new handles to
    // close.
    EXPECT_FALSE(ModelGetBlitTexture(models[1], MODEL_BLIT_TABARD, &own, &file, 3));
    // No time passes, so both images show the same pose and differ by the dye.
    Animate(0);
    RenderImage("model_dyed");
}

// A lamp keeps its light while another mesh is translucent. When the whole lamp fades, the light dims gradually, and
// faster than its surface.
TEST_F(ModelDrawTest, LightFadesWithItsModel) {
    static constexpr u32 FILE_LAMP = 103, FILE_LIGHT = 202, BLACK = 0xFF000000;
    // The surface is 0x40 = 64 and the emissive layer 0x80 = 128. Together they give the 192
    // expected at full alpha.
    WriteTexture(FILE_CHECKERS, [](f32, f32) { return 0xFF404040; });
    WriteTexture(FILE_LIGHT, [](f32, f32) { return 0xFF808080; });
    Figure lamp;
    const u32 root = lamp.Bone(MDL_NONE, {});
    lamp.file.textures.Add(FILE_CHECKERS);
    lamp.file.textures.Add(FILE_LIGHT);
    const u32 shade = lamp.Material(GR_TEXOP_LOAD, 0, MDL_NONE, false);
    lamp.file.layers.Add({1, MDL_NONE, GR_TEXOP_ADD, MDL_LAYER_EMISSIVE, 0, 0, {}});
    ++lamp.file.materials[shade].layerCount;
    lamp.Box({-20, -5, -40}, {20, 5, 0}, root, root, shade);
    const u32 glass = lamp.Box({-20, -5, -60}, {20, 5, -45}, root, root, lamp.Material(GR_TEXOP_LOAD, 0));
    lamp.Sequence(0, 1);
    // Half transparent for the whole sequence. The camera looks at z = -20, which is on the shade
    // and not on the glass, so the first case proves that the shade keeps its light.
    lamp.Track(MDL_TRACK_ALPHA, glass, {{0, {{0.5f}}}});
    Write(FILE_LAMP, lamp.Bytes());
    const HModel model = Load(FILE_LAMP);
    SetCamera({0, 190, -20}, {0, 0, -20});
    // With a = alpha / 255 the surface fades by a and the light by a squared: 64a + 128a². For
    // alpha 128 this is about 32 + 32 = 64, for alpha 51 about 13 + 5 = 18.
    const struct {
        u32 alpha, brightness;
    } CASES[] = {{255, 192}, {240, 173}, {128, 64}, {51, 18}};
    for (const auto & testCase : CASES) {
        ModelSetAlpha(model, testCase.alpha);
        Animate(0.1f);
        // On black, nothing shines through the faded lamp and adds to the measured brightness.
        RenderImage("model_lamp", BLACK);
        EXPECT_NEAR(PixelAt(0.5f, 0.5f) & 0xFF, testCase.brightness, 4) << "alpha " << testCase.alpha;
    }
}

// A distant character's skins are merged into one mesh with one texture, and keep the colours they have up close.
TEST_F(ModelDrawTest, DistantSkinsAreMerged) {
    static constexpr u32 FILE_BODY = 120, FILE_COAT = 121, FILE_HAT = 122, FILE_SCARF = 123, FILE_BADGE = 220;
    WriteTexture(FILE_CHECKERS, Checkers, 128);
    WriteTexture(FILE_BADGE,
                 [](f32 u, f32 v) { return std::hypot(u - 0.5f, v - 0.5f) < 0.3f ? 0xFF2040C0 : 0; });
    // Writes a model with one box between two heights, given as positive numbers. With `top` 0 it
    // has bones but no mesh, so such a body adds no submodel and the skins are all that is drawn.
    const auto write = [](u32 file, f32 top, f32 bottom, u32 overFlags) {
        Figure figure;
        const u32 root = figure.Bone(MDL_NONE, {}), chest = figure.Bone(root, {0, 0, -40});
        figure.file.textures.Add(FILE_CHECKERS);
        figure.file.textures.Add(FILE_BADGE);
        const u32 cloth = figure.Material(GR_TEXOP_LOAD, 0);
        figure.file.materials[cloth].color = 0;
        // Material has added the first layer; the badge appended next is the second.
        figure.file.materials[cloth].layerCount = 2;
        figure.file.layers.Add({1, MODEL_BLIT_DYE, GR_TEXOP_BLEND_ALPHA, overFlags, 0, 0, {}});
        if (top) figure.Box({-20, -8, -top}, {20, 8, -bottom}, root, chest, cloth);
        figure.Sequence(0, 1);
        figure.Track(MDL_TRACK_ROTATION, chest, {{0, Turn({0, 1, 0}, 0.3f)}});
        Write(file, figure.Bytes());
    };
    write(FILE_BODY, 0, 0, 0), write(FILE_COAT, 40, 0, 0), write(FILE_HAT, 70, 45, MDL_LAYER_UNTINTED);
    const HModel model = Load(FILE_BODY);
    const u32 red = 0xFFE05030, green = 0xFF40D050;
    ModelSetSkin(model, 1, ToPath(FILE_COAT).c_str(), 1, &red);
    ModelSetSkin(model, 2, ToPath(FILE_HAT).c_str(), 1, &green);
    // Holds the last frame, as a corpse does.
    ModelSeqPlayIndex(model, 0, MODEL_PLAY_AT_END | MODEL_PLAY_ONCE);
    // The camera stays where it is, and `distance` goes only to ModelViewSet. The model thus
    // believes to be far away while its image keeps its size, which allows comparing near and far
    // pixel by pixel.
    const auto draw = [&](const char * name, f32 distance, u32 submodels) {
        const auto isDone = [&] {
            return renderables.Count() == 1 &&
                   GrModelFromHandle(renderables[0])->SubmodelCount() == submodels;
        };
        SetCamera({0, 150, -60}, {0, 0, -36});
        ModelViewSet({0, distance, 0}, {0, -1, 0});
        // The limit turns a merge that never finishes into a failed check instead of an endless
        // loop.
        for (u32 i = 0; i < 20 && !isDone(); ++i) {  // the merged texture is built over several frames
            Animate(0);
            DrawFrame();
            GrDeviceEndFrame(device);
        }
        EXPECT_TRUE(isDone()) << name;
        RenderImage(name);
        // Returns a copy, because the next call renders into `pixels` again.
        return pixels;
    };
    const std::vector<u32> near = draw("model_clothes_near", 150, 2),
                           far = draw("model_clothes_far", 3000, 1);
    // Counts colour channels, not pixels, that differ by more than 40 of 255; one pixel can add up
    // to 3. Alpha is left out. An image of 10000 pixels may have up to 199 such channels.
    u32 different = 0;
    for (usize i = 0; i < near.size(); ++i)
        for (u32 shift = 0; shift < 24; shift += 8)
            different += std::abs(static_cast<i32>(near[i] >> shift & 0xFF) -
                                  static_cast<i32>(far[i] >> shift & 0xFF)) > 40;
    EXPECT_LT(different, near.size() / 50) << "more than the edges of the textures differ";

    Figure scarf;  // its lowest detail level is empty, so it disappears at a distance
    scarf.file.textures.Add(FILE_CHECKERS);
    const u32 neck = scarf.Bone(MDL_NONE, {}), wool = scarf.Material(GR_TEXOP_LOAD, 0);
    // Boxes for detail levels 0 and 1. Level 2 is added by hand below, since Box would give it
    // triangles.
    for (const u32 level : {0, 1}) {
        const u32 mesh = scarf.Box({-9, -9, -45}, {9, 9, -40}, neck, neck, wool);
        scarf.file.meshes[mesh].flags = level * MDL_MESH_LOD_UNIT;
    }
    scarf.file.groups.Add({1, {neck}});
    scarf.file.meshes.Add({wool, 2 * MDL_MESH_LOD_UNIT, Figure::FVF, 0, 0, 1});
    Write(FILE_SCARF, scarf.Bytes());
    ModelSetSkin(model, 3, ToPath(FILE_SCARF).c_str(), 0, nullptr);
    draw("model_clothes_scarf", 3000, 2);

    // Without a path the skin is removed. Just the coat remains, and the next Animate must already
    // show a single submodel.
    for (const u32 skin : {2, 3}) ModelSetSkin(model, skin, nullptr, 0, nullptr);
    Animate(0);
    ASSERT_EQ(renderables.Count(), 1u);
    EXPECT_EQ(GrModelFromHandle(renderables[0])->SubmodelCount(), 1u);
}

// --- Effects -----------------------------------------------------------------------------------------

static u32 GetGlowColor(f32 u, f32 v) {
    const f32 distance = std::hypot(u - 0.5f, v - 0.5f) * 2;
    // Falls from the centre to the edge by the square: at distance 0.5 it is 255 * 0.25, cut to
    // 63. The corners lie beyond distance 1, where max keeps the base from becoming negative.
    const u32 light = static_cast<u32>(255 * std::pow(std::max(0.0f, 1 - distance), 2.0f));
    return light << 24 | 0xFFFFFF;
}

// A sword with a trail, a cape, sparks that stay behind at the feet, a lightning beam, and a sign that faces the
// camera.
TEST_F(ModelDrawTest, Effects) {
    static constexpr u32 FILE_SWORD = 110, FILE_AURA = 111, FILE_BEAM = 112, FILE_SIGN = 113, FILE_GLOW = 210;
    static constexpr u32 SEQ_STRIKE = 0x200;
    WriteTexture(FILE_CHECKERS, Checkers);
    WriteTexture(FILE_GLOW, GetGlowColor);

    Figure figure = WavingFigure();
    AddCape(&figure, 1, figure.Material(GR_TEXOP_LOAD, 0));
    figure.Sequence(SEQ_STRIKE, 0.5f);
    // Belongs to the sequence added just before. Turning by 2.2 radians in half a second gives the
    // trail a wide arc.
    figure.Track(MDL_TRACK_ROTATION, 4, {{0, Turn({0, 1, 0}, -1.2f)}, {0.5f, Turn({0, 1, 0}, 1)}});
    Write(FILE_FIGURE, figure.Bytes());

    Figure sword;
    const u32 grip = sword.Bone(MDL_NONE, {});
    sword.file.textures.Add(FILE_GLOW);
    sword.Box({-1, -6, -2}, {1, 34, 2}, grip, grip, sword.Material());
    sword.file.trails.Add(
        {sword.Material(GR_TEXOP_ADD), MDL_NONE, grip, {0, 4, 0}, {0, 34, 0}, 0.3f, 0.01f, 1, 0, 0xFF80C0FF});
    // The trail's material is the last one made, so Top() is the right one here and not that of
    // the blade.
    sword.file.materials.Top().flags = GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_DEPTH_WRITE;
    Write(FILE_SWORD, sword.Bytes());

    Figure aura;
    const u32 middle = aura.Bone(MDL_NONE, {});
    aura.file.textures.Add(FILE_GLOW);
    const u32 shine = aura.Material(GR_TEXOP_ADD_BY_ALPHA, 0);
    aura.file.materials[shine].flags = GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_DEPTH_WRITE;
    MdlCloud cloud = {shine, MDL_NONE, 5, {}, {0, 0, -40}, 0.2f, {0.5f, 1}, GR_CLOUD_QUAD_GEOMETRY};
    cloud.emitterCount = 1;
    cloud.colorCount = 2;
    aura.file.clouds.Add(cloud);
    // Must match the number of emitters added below.
    aura.file.clouds.Top().emitterCount = 2;
    // This shape emits from the mesh of the model that the aura is linked to, as the aura has
    // none. The disc after it sits 30 units lower, at the feet.
    aura.file.emitters.Add(
        {middle,
         {},
         MDL_NONE,
         {GR_CLOUD_SHAPE_MODEL, 0.01f, {0, 1}, {0, 0, -9}, {0, 0}, {0, 0}, {0, 2}, {1, 1}}});
    aura.file.emitters.Add({middle,
                            {0, 0, 30},
                            MDL_NONE,
                            {GR_CLOUD_SHAPE_DISC, 0.005f, {8, 12}, {}, {0, 0}, {0, 0}, {0, 4}, {1, 1}}});
    // From opaque orange to a red with alpha 0, so particles fade out instead of vanishing at
    // once.
    aura.file.colors.Add({0, 0xFFFFC040});
    aura.file.colors.Add({1, 0x00C02000});
    Write(FILE_AURA, aura.Bytes());

    Figure beam;
    beam.Bone(MDL_NONE, {});
    beam.file.header.flags = MDL_FLAG_BEAM;
    beam.file.textures.Add(FILE_GLOW);
    const u32 bolt = beam.Material(GR_TEXOP_ADD_BY_ALPHA, 0);
    beam.file.materials[bolt].flags = GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_DEPTH_WRITE;
    const MdlLightningEndpoint end = {MDL_NONE, {GR_LIGHTNING_EP_BALL, {0, 1}, {}}};
    beam.file.lightnings.Add(
        {bolt, MDL_NONE, {0, {0.1f, 0.2f}, 20, 20, 0, 40, 1.5f, 0.1f, 0}, 0.03f, end, end, 0});
    Write(FILE_BEAM, beam.Bytes());

    Figure sign;
    const u32 board = sign.Bone(MDL_NONE, {0, 0, -20});
    sign.file.textures.Add(FILE_CHECKERS);
    sign.Box({-10, -1, -30}, {10, 1, -10}, board, board, sign.Material(GR_TEXOP_LOAD, 0, MDL_NONE, false));
    sign.file.meshes[0].flags = MDL_MESH_BILLBOARD;
    Write(FILE_SIGN, sign.Bytes());

    const HModel fencer = Load(FILE_FIGURE, {40, 0, 0});
    ModelSeqPlay(fencer, SEQ_STRIKE, MODEL_PLAY_NO_BLEND);
    // Loaded with ModelLoad and not Load, because these two are drawn through the fencer. The link
    // keeps them alive after their handles are closed.
    const HModel blade = ModelLoad(ToPath(FILE_SWORD).c_str(), {});
    const HModel sparks = ModelLoad(ToPath(FILE_AURA).c_str(), {});
    ModelLink(fencer, 0x5F19EA9B, blade);
    ModelLink(fencer, MODEL_ATTACH_CHEST, sparks);
    HandleClose(blade);
    HandleClose(sparks);
    const HModel thunder = Load(FILE_BEAM);
    ModelSetParam(thunder, MODEL_PARAM_BEAM_START, {{-40, 0, -70, 0}});
    ModelSetParam(thunder, MODEL_PARAM_BEAM_END, {{-100, 0, -10, 0}});
    // Deliberately turned away from the camera, which the billboard has to make up for.
    ModelSetPositionForward(Load(FILE_SIGN), {-60, 0, 0}, {0.8f, 0.6f, 0});

    SetCamera({-60, 190, -90}, {-20, 0, -40});
    ModelSetWind({0, -8, 0});
    // Trail, cape and sparks depend on earlier frames, so the movement is made in small steps. 24
    // steps of 0.015 seconds stop at 0.36 of the 0.5 second strike, with the fencer at x = 17.
    for (u32 frame = 0; frame < 24; ++frame) {
        ModelSetPositionForward(fencer, {40 - static_cast<f32>(frame), 0, 0}, {0, 1, 0});
        Animate(0.015f);
        GrModelsCaptureTransform(renderables.Count(), renderables.Data());
    }
    RenderImage("model_effects");
    SetCamera({120, -130, -80}, {16, 0, -36});
    // Prepares the same moment for the new camera, which looks from behind, where the cape hangs.
    Animate(0);
    RenderImage("model_cape");
    // The wind is shared by all models and would otherwise carry over into later tests.
    ModelSetWind({});
}
