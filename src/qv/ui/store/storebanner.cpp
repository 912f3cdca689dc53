/*
 * Shows an advertising banner: an image of fixed size, side strips that fill the rest of the
 * width, up to two texts and sometimes a button. The creation parameter is an index that selects
 * both the image file and the entry in BANNERS. OnCreate makes only the child frames this entry
 * needs, and OnSize later places those that exist, stacking them downwards from the top of the
 * text area. A left click is reported to the owner as BtnClicked.
 */
#include "qv/ui/store/storebanner.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/controls/ctlimg.h"
#include "engine/controls/ctltext.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/store/storeart.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/uiart.h"
#include <algorithm>

namespace {
// Where the texts of a banner are, as fractions of its size. `top` is measured from the bottom edge.
struct TextArea {
    // Relative to the image, not to the whole frame, which can be wider.
    f32 left;
    f32 width;
    // Upper edge of the first text. Since y grows upwards, 0.5 puts it 128 above the bottom of the
    // 256 high banner.
    f32 top;
};
}  // namespace
// The defaults suit a banner with a single text in its right part: from 0.625 * 1024 = 640, about
// 358 wide.
struct Banner {
    TextId headline = TEXT_NONE;
    TextId subheading = TEXT_NONE;
    TextArea textArea = {0.625f, 0.35f, 0.5f};
    bool isHeadlineLarge = false;
    bool isHeadlineOrange = false;
    bool hasButton = false;
};
static constexpr TextArea AREA_RIGHT = {0.575f, 0.4f, 0.47f}, AREA_FAR_RIGHT = {0.66667f, 0.28333f, 0.6f};

// Shares its index with STORE_BANNER_FILES, so an entry must be added or moved in both tables at
// the same position.
static constexpr Banner BANNERS[STORE_BANNERS] = {
    {},
    {.headline = TextId{78771}, .subheading = TextId{78769}, .textArea = {0.05f, 0.375f, 0.85f}},
    {.headline = TextId{80949}, .subheading = TextId{80948}, .textArea = AREA_FAR_RIGHT, .hasButton = true},
    {.headline = TextId{78772}, .subheading = TextId{78770}, .textArea = AREA_FAR_RIGHT, .hasButton = true},
    {.headline = TextId{88095}, .textArea = {0, 0.6f, 0.6f}, .isHeadlineLarge = true},
    {.headline = TextId{88928}, .textArea = {0.625f, 0.35f, 0.37f}},
    {.headline = TextId{89037}, .textArea = {0.625f, 0.35f, 0.47f}},
    {.headline = TextId{90035}},
    {.headline = TextId{92286}},
    {.headline = TextId{92295}},
    {.headline = TextId{92304},
     .subheading = TextId{93367},
     .textArea = {0.41f, 0.75f, 0.45f},
     .isHeadlineLarge = true},
    {.headline = TextId{93056}},
    {.headline = TextId{94066}},
    {.headline = TextId{94706}, .textArea = AREA_RIGHT, .isHeadlineOrange = true},
    {.headline = TextId{94706}, .textArea = AREA_RIGHT, .isHeadlineOrange = true},
    {.headline = TextId{94706}, .textArea = AREA_RIGHT, .isHeadlineOrange = true},
    {.headline = TextId{94699},
     .subheading = TextId{94703},
     .textArea = AREA_RIGHT,
     .isHeadlineOrange = true},
    {.headline = TextId{94699},
     .subheading = TextId{94704},
     .textArea = AREA_RIGHT,
     .isHeadlineOrange = true},
    {.headline = TextId{94699},
     .subheading = TextId{94705},
     .textArea = AREA_RIGHT,
     .isHeadlineOrange = true},
    {.headline = TextId{96305}},
    {.headline = TextId{97690}},
    {.headline = TextId{97841}},
};

// --- the banner's button (decorative: a click anywhere on the banner counts) -------------------------------------

namespace {
class CBannerBtn final : public UiCtlInstance {
private:
    static constexpr u32 CHILD_CAPTION = 0;
    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_VIEW{80950};
        // Hovering matters for the choice of texture in OnDraw. This class has no handler for
        // clicks; CBanner::OnMouseDown reports them.
        FrameSetMouseFlags(Id(), FRAME_MOUSE_HOVER, FRAME_MOUSE_LEFT);
        FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE,
                    CHILD_CAPTION, CtlTextProc, TextEncode(TEXT_VIEW));
    }
    void OnMeasure(FrameMsgMeasure & measure) override {
        constexpr f32 MIN_TEXT_WIDTH = 120;
        const f32 fontHeight = FrameGetFontHeight(Id());
        const Coord2f textSize = FrameCalcSize(Child(CHILD_CAPTION), {});
        // The font height serves as padding, half of it on each side of the centred caption. With
        // a font height of 16, a caption of 90 x 16 gives a button of 136 x 32.
        measure.size = {std::max(textSize.x, MIN_TEXT_WIDTH) + fontHeight, textSize.y + fontHeight};
        SkipBaseProc();
    }
    // OnDraw chooses the texture by mouse focus, so what was drawn before must be discarded
    // whenever the focus changes.
    void OnMouseFocus(const FrameMsgMouseFocus &) override { FrameContentClear(Id()); }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr Rect2f SHADOW_OVERHANG = {-9, -22, 25, 12};  // beyond the button's edges
        constexpr FrameInsets SLICED_BORDERS = {.left = 16.6667f, .bottom = 12, .right = 34.3333f, .top = 12};
        if (!draw.Has(FRAME_LAYER_BACKGROUND)) return;
        const SkinArt & art = FrameHasMouseFocus(Id()) ? STORE_ART_BANNER_BTN_HOVERED : STORE_ART_BANNER_BTN;
        // The texture includes the shadow and is drawn larger than the button: 136 x 32 becomes
        // 170 x 66.
        FrameContentAddArtSliced(Id(), MathRectAdd(draw.clientRect, SHADOW_OVERHANG),
                                 {FilePath(art.file), art.dims}, SLICED_BORDERS, FRAME_LAYER_BACKGROUND);
    }
};
}  // namespace

// --- the banner ---------------------------------------------------------------------------------------------------

namespace {
class CBanner final : public UiCtlInstance {
private:
    enum ChildCode : u32 {
        CHILD_IMAGE,
        CHILD_BUTTON,
        CHILD_LEFT_SIDE,
        CHILD_RIGHT_SIDE,
        CHILD_SUBHEADING,
        CHILD_HEADLINE,
    };

    // The side strips lie behind the image because they overlap it by one unit when the banner has
    // no spare width.
    static constexpr i32 BACKGROUND_DEPTH = -1, IMAGE_DEPTH = 0, FOREGROUND_DEPTH = 1;

    void OnCreate(FrameParam bannerIndex) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void AddImage(u32 childCode, u32 file, Coord2u dims, i32 depth);
    void AddText(u32 childCode, TextId text, u32 style, u32 color);

    const Banner & GetBanner() const { return BANNERS[m_bannerIndex]; }

    // Always a valid index into BANNERS: OnCreate assigns it only after checking the range, and
    // the initial 0 is the entry without texts.
    u32 m_bannerIndex = 0;
};
}  // namespace

void CBanner::OnCreate(FrameParam bannerIndex) {
    constexpr u32 ORANGE = 0xFFFFBA00;
    if (!VERIFY(bannerIndex.Is<u32>() && *bannerIndex.As<u32>() < STORE_BANNERS)) return;
    m_bannerIndex = *bannerIndex.As<u32>();
    AddImage(CHILD_IMAGE, STORE_BANNER_FILES[m_bannerIndex], STORE_BANNER_DIMS, IMAGE_DEPTH);
    AddImage(CHILD_LEFT_SIDE, STORE_ART_BANNER_SIDE.file, STORE_ART_BANNER_SIDE.dims, BACKGROUND_DEPTH);
    AddImage(CHILD_RIGHT_SIDE, STORE_ART_BANNER_SIDE.file, STORE_ART_BANNER_SIDE.dims, BACKGROUND_DEPTH);
    AddText(CHILD_HEADLINE, GetBanner().headline,
            GetBanner().isHeadlineLarge ? CONST_STYLE_BANNER : CONST_STYLE_BANNER_SUB,
            GetBanner().isHeadlineOrange ? ORANGE : UI_WHITE);
    AddText(CHILD_SUBHEADING, GetBanner().subheading, CONST_STYLE_BANNER_SUB, UI_WHITE);
    if (GetBanner().hasButton)
        FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_BUTTON, UiCtlInstanceProc<CBannerBtn>),
                      FOREGROUND_DEPTH);
}

void CBanner::AddImage(u32 childCode, u32 file, Coord2u dims, i32 depth) {
    const Coord2f size = {static_cast<f32>(dims.x), static_cast<f32>(dims.y)};
    FrameSetDepth(StoreImageCreate(Id(), childCode, file, size), depth);
}

// Without a text no frame is created. OnSize relies on this: it tests for the child to find out
// whether to reserve room.
void CBanner::AddText(u32 childCode, TextId text, u32 style, u32 color) {
    if (text == TEXT_NONE) return;
    const FrameId frame = FrameCreate(Id(), CTLTEXT_STYLE_CENTRE, childCode, CtlTextProc, TextEncode(text));
    FrameSetTextStyle(frame, style);
    FrameSetDepth(frame, FOREGROUND_DEPTH);
    CtlTextSetColor(frame, color);
    CtlTextSetTextFlags(frame, GR_FONT_SHADOW);
}

static constexpr f32 BANNER_WIDTH = static_cast<f32>(STORE_BANNER_DIMS.x),
                     BANNER_HEIGHT = static_cast<f32>(STORE_BANNER_DIMS.y);

// Takes the full width offered, but at least that of the image: a limit of 1400 gives 1400 x 256,
// a limit of 800 gives 1024 x 256.
void CBanner::OnMeasure(FrameMsgMeasure & measure) {
    measure.size = {std::max(measure.limit.x, BANNER_WIDTH), BANNER_HEIGHT};
    SkipBaseProc();
}

void CBanner::OnSize(const FrameMsgSize & msg) {
    constexpr f32 TEXT_OVERLAP = 10;
    // The image is centred and never scaled. At a width of 1400, left is 188 and each strip is 188
    // wide. At 1024, left is 0 and the strips keep a width of 1 instead of becoming empty. In a
    // narrower frame left is negative, and the image is cut equally on both sides.
    const f32 left = (msg.size.x - BANNER_WIDTH) / 2, sideWidth = std::max(1.0f, left);
    FrameSetRect(Child(CHILD_IMAGE), {left, 0}, {BANNER_WIDTH, BANNER_HEIGHT});
    FrameSetRect(Child(CHILD_LEFT_SIDE), {0, 0}, {sideWidth, BANNER_HEIGHT});
    FrameSetRect(Child(CHILD_RIGHT_SIDE), {msg.size.x - sideWidth, 0}, {sideWidth, BANNER_HEIGHT});
    const TextArea & textArea = GetBanner().textArea;
    // A text area may reach beyond the image, so its width is limited to the frame. With left 0.41
    // and width 0.75, the text starts at 419.84 in a frame of 1024 and gets 604.16 instead of 768;
    // in a frame of 1424 it gets the full 768.
    const f32 textLeft = left + textArea.left * BANNER_WIDTH,
              textWidth = std::min(textArea.width * BANNER_WIDTH, msg.size.x - textLeft);
    f32 textTop = textArea.top * BANNER_HEIGHT;
    // The order matters: textTop moves down with each text, so the headline comes first. If it is
    // missing, the subheading takes its place without a gap.
    for (const u32 child : {CHILD_HEADLINE, CHILD_SUBHEADING}) {
        if (!Child(child)) continue;
        // The height depends on the width because the text may wrap.
        const f32 height = FrameCalcSize(Child(child), {.x = textWidth}).y;
        textTop -= height;
        FrameSetRect(Child(child), {textLeft, textTop}, {textWidth, height});
        // The gap to the next element is the font height less TEXT_OVERLAP: 6 with a font height
        // of 16.
        textTop -= FrameGetFontHeight(Id()) - TEXT_OVERLAP;
    }
    if (!Child(CHILD_BUTTON)) return;
    const Coord2f buttonSize = FrameCalcSize(Child(CHILD_BUTTON), {});
    // Centred below the texts. If they leave too little room, the button stops at the bottom edge
    // and may overlap them: with textTop at 20 and a height of 32, it is placed at 0 rather than
    // -12.
    FrameSetRect(Child(CHILD_BUTTON),
                 {textLeft + (textWidth - buttonSize.x) / 2, std::max(0.0f, textTop - buttonSize.y)},
                 buttonSize);
}

// Reacts to the press, not the release. The notification does not tell which banner was clicked;
// the owner has to know that.
void CBanner::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    StorePlayClick();
    Notify(BtnClicked{});
}

// The creation parameter must be a u32 below STORE_BANNERS; otherwise the banner gets no children.
void StoreBannerProc(const FrameMsg & msg) { UiCtlInstanceProc<CBanner>(msg); }
