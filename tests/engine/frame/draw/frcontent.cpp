// Redrawing of frames, and changes that need no redraw.
#include "base/rtl/owner.h"
#include "drawnframes.h"
#include "engine/frame/frstack.h"
#include "engine/gr/tex/grtex2d.h"
#include "testlib/path.h"

static constexpr u32 WIDTH = 1024, HEIGHT = 768;

class FrameContentTest : public DrawnFrameTest {
protected:
    FrameContentTest() : DrawnFrameTest({WIDTH, HEIGHT}) {}

    // The lambda copies the colour and layer, so the returned object does not depend on this call.
    static DrawnFrame Color(u32 color, FrameLayer layer = FRAME_LAYER_BACKGROUND) {
        DrawnFrame drawn;
        drawn.draw = [=](FrameId frame, const FrameMsgDraw & draw) {
            if (draw.Has(layer)) FrameContentAddColor(frame, draw.outerRect, color, layer);
        };
        return drawn;
    }
    // Takes a new capture of what the last Tick drew, and drops the alpha.
    u32 PixelAt(u32 x, u32 y) {  // from the bottom left, like interface coordinates
        Capture("frames-content");
        return pixels[(HEIGHT - 1 - y) * WIDTH + x] & 0xFFFFFF;
    }
    u32 RedAt(u32 x, u32 y) { return PixelAt(x, y) >> 16; }
};

TEST_F(FrameContentTest, SeveralChangesCauseOneRedraw) {
    DrawnFrame a, b;
    const FrameId first = Make(FRAME_ROOT, &a, {10, 10, 100, 100});
    Make(first, &b, {0, 0, 50, 50});
    Tick();
    EXPECT_EQ(a.drawCount, 1u);
    EXPECT_EQ(a.layers, FRAME_LAYERS_ALL);
    FrameContentClearLayers(first, 0x10);
    FrameContentClearLayers(first, 0x20);
    // Both requests are still open here and must be merged: 0x10 | 0x20 gives the 0x30 expected
    // below.
    Tick();
    EXPECT_EQ(a.drawCount, 2u);
    EXPECT_EQ(a.layers, 0x30u);
    FrameMove(first, {200, 200});  // only updates the transforms of its models, and of its children's
    Tick();
    Tick();
    // Two redraws of a and one of b, as before the move.
    EXPECT_EQ(a.drawCount + b.drawCount, 3u);
    FrameShow(first, false);
    // The request made while hidden is kept until the frame is shown again.
    FrameContentClear(first);
    Tick();
    EXPECT_EQ(a.drawCount + b.drawCount, 3u);  // invisible frames are not redrawn
    FrameShow(first, true);
    Tick();
    // Two more than before: one redraw each for a and b.
    EXPECT_EQ(a.drawCount + b.drawCount, 5u);
    // Only allowed in FrameMsgDraw.
    EXPECT_VERIFY(FrameContentAddColor(first, {0, 0, 9, 9}, ~0u, FRAME_LAYER_FACE));
}

TEST_F(FrameContentTest, FramesCanChangeDuringRedraw) {
    DrawnFrame drawn[3];
    FrameId frames[3];
    for (u32 i = 0; i < 3; ++i) frames[i] = Make(FRAME_ROOT, &drawn[i], {0, 0, 50, 50});
    drawn[0].draw = [&](FrameId frame, const FrameMsgDraw &) {
        FrameContentClear(frame);      // redrawn in the next tick
        FrameContentClear(frames[1]);  // redrawn in this tick
    };
    // The first call destroys frames[2] while the tick is still going through the frames. The
    // fourth destroys the frame that is being drawn; the function itself lives on in drawn[1].
    drawn[1].draw = [&](FrameId frame, const FrameMsgDraw &) {
        if (FrameIsValid(frames[2])) FrameDestroy(frames[2]);
        if (drawn[1].drawCount == 4) FrameDestroy(frame);
    };
    Tick();
    EXPECT_EQ(drawn[0].drawCount, 1u);
    // The request from frames[0] is met by the redraw that was due anyway, so there is no second
    // one.
    EXPECT_EQ(drawn[1].drawCount, 1u);
    // With the tick above this makes four, the count at which frames[1] destroys itself.
    for (u32 i = 0; i < 3; ++i) Tick();
    EXPECT_EQ(drawn[0].drawCount, 4u);
    EXPECT_FALSE(FrameIsValid(frames[1]));
}

TEST_F(FrameContentTest, DrawingOrderFollowsDepthPopupsAndOverlays) {
    DrawnFrame low = Color(0xFFFF0000), high = Color(0xFF00FF00), popup = Color(0xFF0000FF),
               overlay = Color(0xFFFFFFFF);
    DrawnFrame face = Color(0xFF808080, FRAME_LAYER_FACE);
    const Rect2f rect = {100, 100, 200, 200};
    Make(FRAME_ROOT, &face, rect);
    const FrameId first = Make(FRAME_ROOT, &low, rect);
    Tick();
    EXPECT_EQ(PixelAt(150, 150), 0x808080u);  // with the same depth, the layers decide
    // A higher depth lifts the whole frame, so its background now covers the face layer of the
    // other one.
    FrameSetDepth(first, 1);
    const FrameId second = Make(FRAME_ROOT, &high, rect);
    Tick();
    EXPECT_EQ(PixelAt(150, 150), 0xFF0000u);
    FrameSetDepth(second, 2);
    Tick();
    EXPECT_EQ(PixelAt(150, 150), 0x00FF00u);
    // In the screen this covers x from 100 to 150 and y from 100 to 200, and the overlay below its
    // lower half. So (140, 190) shows the popup and (140, 140) the overlay. Both must cover the
    // second frame although their parent has a lower depth.
    const FrameId top = Make(first, &popup, {0, 0, 50, 100}, FRAME_STYLE_POPUP);
    Make(first, &overlay, {0, 0, 50, 50}, FRAME_STYLE_OVERLAY);
    Tick();
    EXPECT_EQ(PixelAt(140, 190), 0x0000FFu);
    EXPECT_EQ(PixelAt(140, 140), 0xFFFFFFu);
    FrameDestroy(top);
    Tick();
    EXPECT_EQ(PixelAt(140, 190), 0x00FF00u);
    // As an overlay, the second frame must also cover a popup that is made after it.
    FrameMakeOverlay(second);
    Make(first, &popup, {0, 0, 50, 100}, FRAME_STYLE_POPUP);
    Tick();
    EXPECT_EQ(PixelAt(140, 190), 0x00FF00u);
}

TEST_F(FrameContentTest, OpacityAppliesToChildrenAndFades) {
    DrawnFrame outer = Color(0xFFFF0000), inner = Color(0xFF00FF00);
    const FrameId frame = Make(FRAME_ROOT, &outer, {0, 0, 100, 100});
    const FrameId child = Make(frame, &inner, {50, 0, 100, 100});
    FrameSetOpacity(frame, 0.5f);
    FrameSetOpacity(child, 0.5f);
    Tick();
    EXPECT_NEAR(RedAt(10, 10), 128, 2);
    // The opacities multiply: 0.5 * 0.5 * 255 is about 64.
    EXPECT_NEAR(PixelAt(75, 10) >> 8 & 0xFF, 64, 2);
    FrameSetOpacity(frame, 0);
    // Visibility follows the opacity of the parents at once, without a tick.
    EXPECT_FALSE(FrameIsVisible(child));
    FrameSetOpacity(frame, 1);
    EXPECT_TRUE(FrameIsVisible(child));

    // From 1 to 0 in 2 seconds: after half a second, 1 - 0.5 / 2 = 0.75.
    FrameFadeOpacity(frame, 1, 0, 2, FRAME_FADE_DESTROY);
    Tick(0.5f);
    EXPECT_FLOAT_EQ(FrameGetOpacity(frame), 0.75f);
    // Goes on from 0.75 instead of jumping to the given start of 0: 0.75 + 0.5 / 4 = 0.875.
    // Without FRAME_FADE_DESTROY, this fade would leave the frame alive.
    FrameFadeOpacity(frame, 0, 1, 4);  // reverses the running fade
    Tick(0.5f);
    EXPECT_FLOAT_EQ(FrameGetOpacity(frame), 0.875f);
    FrameFadeOpacity(frame, 1, 0, 1, FRAME_FADE_DESTROY | FRAME_FADE_FROM_SOURCE);
    Tick(1);
    EXPECT_EQ(FrameGetOpacity(frame), 0);
    // The frame is still asked for its opacity after the tick that ends the fade, and must be gone
    // after this one.
    Tick();
    EXPECT_FALSE(FrameIsValid(frame));
}

TEST_F(FrameContentTest, ReusedModelsAreOpaqueAfterFade) {
    constexpr u32 RED = 0xFFFF0000;
    HandleOwner<HGrModel> kept;
    DrawnFrame drawn;
    drawn.draw = [&](FrameId frame, const FrameMsgDraw & draw) {
        // The first redraw creates the model and keeps a handle to it; later ones add that same
        // model again.
        if (!kept)
            return FrameContentAddColor(frame, draw.outerRect, RED, FRAME_LAYER_BACKGROUND, kept.Out());
        const HGrModel model = kept;
        FrameContentAddModels(frame, 1, &model, FRAME_LAYER_BACKGROUND);
    };
    const FrameId frame = Make(FRAME_ROOT, &drawn, {0, 0, 100, 100});
    Tick();
    for (const f32 faded : {0.5f, 0.0f}) {
        FrameSetOpacity(frame, faded);
        Tick();
        EXPECT_NEAR(RedAt(10, 10), faded * 255, 2);
        // If the model kept the faded value, the exact check below would read about 128 or 0
        // instead of 255.
        FrameSetOpacity(frame, 1);
        Tick();
        EXPECT_EQ(RedAt(10, 10), 255u);
    }
}

TEST_F(FrameContentTest, CaretBlinksAndModalFrameDarkensRest) {
    DrawnFrame field = Color(0xFFFFFFFF, FRAME_LAYER_CARET), background = Color(0xFFFFFFFF), box;
    const FrameId edit = Make(FRAME_ROOT, &field, {0, 0, 10, 10});
    Make(FRAME_ROOT, &background, {500, 500, 600, 600});
    Tick();
    EXPECT_EQ(RedAt(5, 5), 0u);
    // The second argument holds the states to set, the third those to clear.
    FrameChangeState(FrameFind(edit), FRAME_STATE_FOCUS, 0);
    // The caret is lit after 0.3 seconds, dark at 0.6 and 0.9, and lit again at 1.2 and 1.5.
    for (const u32 expected : {255u, 0u, 0u, 255u, 255u}) {
        Tick(0.3f);
        EXPECT_EQ(RedAt(5, 5), expected);
    }
    FrameChangeState(FrameFind(edit), 0, FRAME_STATE_FOCUS);
    Tick();
    EXPECT_EQ(RedAt(5, 5), 0u);

    Make(FRAME_ROOT, &box, {0, 0, 100, 100}, FRAME_STYLE_MODAL | FRAME_STYLE_POPUP);
    // No time passes, so the darkening has not begun. It reaches 15 % after 0.125 seconds and ends
    // at 20 %, which is 51 of 255.
    Tick(0);
    EXPECT_EQ(RedAt(550, 550), 255u);
    Tick(0.125f);
    EXPECT_NEAR(RedAt(550, 550), 255 * (1 - 0.15), 2);
    Tick(1);
    EXPECT_NEAR(RedAt(550, 550), 255 - 51, 2);
    EXPECT_NEAR(RedAt(501, 501), 255 - 51, 2);
}

// FrameMsgRender can destroy any frame.
TEST_F(FrameContentTest, SceneCanDestroyOtherFrames) {
    DrawnFrame scene, other = Color(0xFFFF0000);
    Make(FRAME_ROOT, &scene, {0, 0, 100, 100}, FRAME_STYLE_VIEWPORT);
    const FrameId victim = Make(FRAME_ROOT, &other, {200, 200, 300, 300});
    scene.render = [&](FrameId) {
        FrameDestroy(victim);
        // Comes last because it destroys the lambda that is running, and its captures with it. The
        // second tick then draws the scene without a render function.
        scene.render = {};
    };
    Tick();
    Tick();
    EXPECT_FALSE(FrameIsValid(victim));
}

TEST_F(FrameContentTest, ArtImagesAndTextAreRendered) {
    TestFolder folder;
    const std::u16string file = ToProgramPath(folder.File("panel.dds"));
    u32 panel[32][32];  // red corners, green edges, blue centre
    for (u32 y = 0; y < 32; ++y) {
        for (u32 x = 0; x < 32; ++x) {
            // Borders of 8 pixels on all sides: a pixel in both a side and an end is a corner, one
            // in just one of them an edge.
            const bool isSide = x < 8 || x >= 24, isEnd = y < 8 || y >= 24;
            panel[y][x] = isSide && isEnd ? 0xFFFF0000 : isSide || isEnd ? 0xFF00FF00 : 0xFF0000FF;
        }
    }
    u8 * levels[] = {reinterpret_cast<u8 *>(panel), nullptr};
    const HGrTexture texture = GrTextureCreate(levels, GR_FORMAT_ARGB8888, {32, 32}, 1, GR_TEXTURE_NO_MIPS);
    // Saved because FrameArt names its image by file, while the image list takes the texture
    // directly.
    ASSERT_TRUE(GrTextureSave(texture, file.c_str()));

    const FrameArt art = {file.c_str(), {32, 32}};
    const HFrameImageList list = FrameImageListCreate({}, {40, 20});
    const u32 first = FrameImageListAlloc(list), icon = FrameImageListAlloc(list);
    // The 32 by 32 texture is not scaled to the 40 by 20 cell but placed at its top left. Pixel
    // (404, 27) is in the third row and red, (416, 15) is blue, and (435, 15) is right of the
    // texture and stays empty.
    FrameImageListBlt(list, icon, texture);
    DrawnFrame drawn;
    drawn.draw = [&](FrameId frame, const FrameMsgDraw &) {
        FrameContentAddArtSliced(frame, {10, 10, 110, 60}, art, {8, 8, 8, 8}, FRAME_LAYER_FACE);
        // Cuts out the 16 by 16 centre of the art, so this whole rectangle is blue.
        FrameContentAddArt(frame, {200, 10, 216, 26}, art, {{8, 8}, {16, 16}}, FRAME_LAYER_FACE);
        FrameContentAddOutline(frame, {300, 10, 364, 60}, 0xFFFFFF00, 0xFF00FF, FRAME_LAYER_FACE);
        FrameContentAddImage(frame, {400, 10, 440, 30}, list, icon, FRAME_LAYER_IMAGE);
        // Nothing was copied into this image, so it must draw nothing at (470, 20).
        FrameContentAddImage(frame, {450, 10, 490, 30}, list, first, FRAME_LAYER_IMAGE);
        FrameContentAddText(frame,
                            {.text = u"Sharp letters, and some that glow", .rect = {10, 100, 400, 130}});
        FrameContentAddText(frame, {.text = u"A longer text that needs more than one line, set in the middle "
                                            u"of its box and with a shadow.",
                                    .rect = {10, 140, 260, 240},
                                    .layout = FRAME_TEXT_CENTRE | FRAME_TEXT_MIDDLE,
                                    .fontFlags = 0x10,
                                    .color = 0xFFFFEAB8});
    };
    Make(FRAME_ROOT, &drawn, {0, 0, 600, 300});
    Tick();
    struct {
        // Measured from the bottom left. The texts start at y = 100, above all these points, so
        // they appear in the captured image but no colour is checked in them.
        u32 x, y, color;
    } const CASES[] = {
        {12, 12, 0xFF0000},  {108, 58, 0xFF0000}, {60, 12, 0x00FF00},  {12, 35, 0x00FF00},
        {60, 35, 0x0000FF},  {208, 18, 0x0000FF}, {300, 30, 0xFFFF00}, {301, 30, 0x000000},
        {302, 10, 0xFFFF00}, {310, 10, 0},        {404, 27, 0xFF0000}, {416, 27, 0x00FF00},
        {416, 15, 0x0000FF}, {435, 15, 0},        {470, 20, 0},
    };
    Capture("frames-art");
    for (const auto & pixel : CASES)
        EXPECT_EQ(pixels[(HEIGHT - 1 - pixel.y) * WIDTH + pixel.x] & 0xFFFFFF, pixel.color)
            << pixel.x << ' ' << pixel.y;

    FrameImageListFreeImage(list, first);
    // Freeing an image twice must fail a verification; the index is then handed out again just
    // once by the next line's allocation.
    EXPECT_VERIFY(FrameImageListFreeImage(list, first));
    EXPECT_EQ(FrameImageListAlloc(list), first);
    // Widths of 0 and 600 are both refused, with a failed verification and a null handle.
    EXPECT_VERIFY(EXPECT_EQ(FrameImageListCreate({}, {0, 9}), nullptr));
    EXPECT_VERIFY(EXPECT_EQ(FrameImageListCreate({}, {600, 9}), nullptr));
    HandleClose(list);
    HandleClose(texture);
}
