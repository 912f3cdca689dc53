/*
 * Draws progress bars in four forms on top of CtlProgressProc, whose CtlProgressMsgDraw supplies
 * the value, the maximum and the text. A clear message or a setter marks layers for redrawing, and
 * OnDrawBar then rebuilds the layers that the draw message names. Models whose colour or opacity
 * is animated stay in members, so that OnTime can alter them between redraws; the effect bar goes
 * further and just rescales and tints two permanent models. Fills, arrows and the white square are
 * static and shared by the bars of a class, so OnClassInit has to run before the first bar is
 * created or drawn.
 */
#include "qv/ui/controls/uictlprogress.h"
#include "base/archive/filepath.h"
#include "base/rtl/handle.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "qv/const/constcolor.h"
#include "qv/ui/controls/uibarfill.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include <algorithm>
#include <cmath>
#include <utility>

// --- common base class

namespace {

// Connects a bar to CtlProgressProc as its base procedure and holds the measuring, text and layer
// helpers. The derived classes register their own handlers for drawing and clearing in OnCreate.
class CBar : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlProgressProc; }

protected:
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 PADDING = 2;
        // Takes the full width on offer and one line of text in height. With a font height of 16
        // the frame is 18 high; insets of 2 at the top and bottom leave 14, which still passes
        // CanFitText (0.85 * 16 = 13.6).
        msg.size = {msg.limit.x, FrameGetFontHeight(Id()) + PADDING};
        // Without this the base procedure would handle the measuring as well.
        SkipBaseProc();
    }
    void RedrawLayers(u32 layers) { FrameContentClearLayers(Id(), layers); }
    // The text may lose up to 15 % of the font's height before it is left out: a font height of 20
    // needs a client height of at least 17. Vertical bars get no text, whatever their size.
    bool CanFitText(const Rect2f & client) const {
        constexpr f32 MIN_LINE_HEIGHT = 0.85f;  // of the font's height
        return !CtlProgressRectIsVertical(client) &&
               client.y1 - client.y0 >= MIN_LINE_HEIGHT * FrameGetFontHeight(Id());
    }
    // Adds one centred line of text and appends its models to models, so that the caller can set
    // their alpha later. overhangX widens the rectangle equally on both sides, which leaves the
    // centre where it was but gives long text more room. The rectangle is moved down by 1 unit, as
    // y grows upwards here.
    void DrawText(const char16_t * text, const Rect2f & client, f32 overhangX, u32 fontFlags,
                  FrameLayer layer, UiModels * models) {
        TArray<HGrModel> textModels;
        FrameContentAddText(
            Id(),
            {.text = text,
             .rect = {client.x0 - overhangX, client.y0 - 1, client.x1 + overhangX, client.y1 - 1},
             .layout = FRAME_TEXT_CENTRE | FRAME_TEXT_MIDDLE | FRAME_TEXT_SINGLE_LINE,
             .fontFlags = fontFlags,
             .color = UI_OFF_WHITE},
            layer, &textModels);
        for (const HGrModel model : textModels) models->Add(model);
    }

    // The face layer holds the current fill; the image layer holds what depends on the same value,
    // such as a fill that is fading out or a marker. A new value therefore has to redraw both.
    static constexpr u32 FILL_LAYERS = FrameLayerBit(FRAME_LAYER_FACE) | FrameLayerBit(FRAME_LAYER_IMAGE);
};

}  // namespace

// Moves each edge outwards by its own amount; art such as a rim extends beyond the client area
// this way. The order is left, bottom, right, top, as in Rect2f.
static Rect2f Enlarge(const Rect2f & rect, f32 left, f32 bottom, f32 right, f32 top) {
    return MathRectAdd(rect, {-left, -bottom, right, top});
}

// --- actions

static UiBarFill s_actionFills[SKIN_ACTIONS] = {{SKIN_ACTION_BARS[0], SKIN_ACTION_FILL},
                                                {SKIN_ACTION_BARS[1], SKIN_ACTION_FILL},
                                                {SKIN_ACTION_BARS[2], SKIN_ACTION_FILL},
                                                {SKIN_ACTION_BARS[3], SKIN_ACTION_FILL}};

namespace {

// Runs two independent animations: a cross-fade between two skins, timed by m_fadeSecondsLeft,
// which counts down, and a flash, timed by m_secondsSinceFlash, which counts up. OnTime advances
// both, and UpdateOpacity turns them into alpha values.
class CActionBar final : public CBar {
public:
    static void OnClassInit() {
        // The fills are shared by all action bars and are indexed by UiActionSkin, so their order
        // in s_actionFills must follow the enum.
        for (UiBarFill & fill : s_actionFills) fill.Open();
    }
    static void OnClassShutdown() {
        for (UiBarFill & fill : s_actionFills) fill.Close();
    }

    void SetSkin(UiActionSkin skin);
    void Flash(UiActionEnd actionEnd);

private:
    void OnCreate(FrameParam) override;
    void OnInsets(FrameMsgInsets & msg) override {
        msg.insets = {.left = 4, .bottom = 2, .right = 4, .top = 2};
    }
    void OnTime(const FrameMsgTime & time) override;

    void OnDrawBar(const CtlProgressMsgDraw & bar);
    void OnClear(const CtlProgressMsgClear & clear);
    void OnOpacity(const FrameMsgOpacity & msg);

    void DrawFill(const CtlProgressMsgDraw & bar, UiActionSkin skin, FrameLayer layer, UiModels * models);
    void UpdateOpacity();

    static constexpr f32 FADE_SECONDS = 0.3f, FLASH_RISE_SECONDS = 0.2f, FLASH_SECONDS = 1.2f;

    UiActionSkin m_skin = UI_ACTION_PLAIN;
    UiActionSkin m_previousSkin = UI_ACTION_PLAIN;
    f32 m_fadeSecondsLeft = 0;  // until m_previousSkin has faded out
    // Starting at the full duration means that no flash is running; 0 would make a new bar flash.
    f32 m_secondsSinceFlash = FLASH_SECONDS;
    bool m_isActionDone = false;
    f32 m_opacity = 1;
    // One list per layer, because each layer is rebuilt separately and its models must be replaced
    // without touching the others.
    UiModels m_fill, m_previousFill, m_text, m_rim, m_flashModels;
};

}  // namespace

void CActionBar::OnCreate(FrameParam) {
    // The bar applies its frame's opacity itself, since UpdateOpacity has to multiply it with the
    // alpha of the fade and of the flash.
    FrameSetHandlesOpacity(Id(), true);
    Handle<CtlProgressMsgDraw>(&CActionBar::OnDrawBar);
    Handle<CtlProgressMsgClear>(&CActionBar::OnClear);
    Handle<FrameMsgOpacity>(&CActionBar::OnOpacity);
}

void CActionBar::OnClear(const CtlProgressMsgClear & clear) {
    if (clear.parts & CTLPROGRESS_CLEAR_FILL) RedrawLayers(FILL_LAYERS);
    if (clear.parts & CTLPROGRESS_CLEAR_TEXT) RedrawLayers(FrameLayerBit(FRAME_LAYER_TEXT));
}

void CActionBar::OnOpacity(const FrameMsgOpacity & msg) {
    m_opacity = msg.opacity;
    UpdateOpacity();
}

// Keeps the old skin as m_previousSkin and fades it out over the new one. A change from or to
// UI_ACTION_PLAIN takes effect at once. A change during a fade starts again at 0.3 seconds with
// the skin that was current until then; the older one disappears.
void CActionBar::SetSkin(UiActionSkin skin) {
    if (!VERIFY(skin <= UI_ACTION_PLAIN) || skin == m_skin) return;
    m_previousSkin = std::exchange(m_skin, skin);
    m_fadeSecondsLeft = m_previousSkin == UI_ACTION_PLAIN || m_skin == UI_ACTION_PLAIN ? 0 : FADE_SECONDS;
    if (m_fadeSecondsLeft > 0) FrameSubscribe<FrameMsgTime>(Id());
    RedrawLayers(FILL_LAYERS);
}

// Restarts the flash even if one is still running. The top layer must be redrawn because its art
// depends on m_isActionDone and because the layer is empty while no flash runs.
void CActionBar::Flash(UiActionEnd actionEnd) {
    m_isActionDone = actionEnd == UI_ACTION_WAS_DONE;
    m_secondsSinceFlash = 0;
    FrameSubscribe<FrameMsgTime>(Id());
    RedrawLayers(FrameLayerBit(FRAME_LAYER_TOP));
}

void CActionBar::OnTime(const FrameMsgTime & time) {
    // Time messages go on arriving after both animations have ended; this avoids setting the same
    // alpha values every time.
    if (m_fadeSecondsLeft <= 0 && m_secondsSinceFlash >= FLASH_SECONDS) return;
    if (m_fadeSecondsLeft > 0) {
        m_fadeSecondsLeft = std::max(0.0f, m_fadeSecondsLeft - time.seconds);
        // One last redraw at the end: DrawFill is no longer called for the previous skin, so its
        // models leave the image layer. The top layer is emptied in the same way below.
        if (m_fadeSecondsLeft == 0) RedrawLayers(FILL_LAYERS);
    }
    if (m_secondsSinceFlash < FLASH_SECONDS) {
        m_secondsSinceFlash += time.seconds;
        if (m_secondsSinceFlash >= FLASH_SECONDS) RedrawLayers(FrameLayerBit(FRAME_LAYER_TOP));
    }
    UpdateOpacity();
}

// Sets absolute alpha values, so it may be called any number of times. Every factor has to be part
// of each product: leaving out m_opacity for one list would keep those models visible while the
// frame fades.
void CActionBar::UpdateOpacity() {
    // The first branch passes the time left until the peak, the second the time since the peak. At
    // 0.2 seconds both pass 0, so the rise meets the fall without a jump. The fall then takes the
    // remaining 1.0 second.
    const f32 flashOpacity =
        m_secondsSinceFlash < FLASH_RISE_SECONDS
            ? UiSmoothStep(FLASH_RISE_SECONDS - m_secondsSinceFlash, FLASH_RISE_SECONDS)
            : UiSmoothStep(m_secondsSinceFlash - FLASH_RISE_SECONDS, FLASH_SECONDS - FLASH_RISE_SECONDS);
    for (const UiModels * models : {&m_fill, &m_text, &m_rim}) models->SetAlpha(m_opacity);
    m_previousFill.SetAlpha(m_opacity * (1 - UiSmoothStep(m_fadeSecondsLeft, FADE_SECONDS)));
    m_flashModels.SetAlpha(m_opacity * flashOpacity);
}

void CActionBar::DrawFill(const CtlProgressMsgDraw & bar, UiActionSkin skin, FrameLayer layer,
                          UiModels * models) {
    const f32 fraction = UiBarFraction(bar.value, bar.max);
    // UI_ACTION_PLAIN is the number after the last skin and has no entry in s_actionFills, so it
    // must be handled before the array is indexed.
    if (skin == UI_ACTION_PLAIN)
        UiBarDrawPlain(Id(), bar.draw.clientRect, fraction, layer, models);
    else
        s_actionFills[skin].Draw(Id(), bar.draw.clientRect, fraction, layer, models);
}

// Rebuilds just the layers named in the message. Each list is cleared first, even if nothing is
// added afterwards, so that it does not keep models of an earlier drawing.
void CActionBar::OnDrawBar(const CtlProgressMsgDraw & bar) {
    const Rect2f & client = bar.draw.clientRect;
    const Rect2f rimRect = Enlarge(client, 3, 3, 4, 2);  // left, bottom, right, top
    const auto drawArt = [&](const SkinArt & art, UiArtMode mode, FrameLayer layer, UiModels * models) {
        HGrModel model;
        UiArtDraw(Id(), rimRect, art, layer, mode, &model);
        models->Add(model);
    };
    if (bar.draw.Has(FRAME_LAYER_FACE)) {
        m_fill.Clear();
        DrawFill(bar, m_skin, FRAME_LAYER_FACE, &m_fill);
    }
    if (bar.draw.Has(FRAME_LAYER_IMAGE)) {
        m_previousFill.Clear();
        if (m_fadeSecondsLeft > 0) DrawFill(bar, m_previousSkin, FRAME_LAYER_IMAGE, &m_previousFill);
    }
    if (bar.draw.Has(FRAME_LAYER_TEXT)) {
        m_text.Clear();
        if (bar.text && CanFitText(client))
            DrawText(bar.text, client, 0, GR_FONT_GLOW, FRAME_LAYER_TEXT, &m_text);
    }
    if (bar.draw.Has(FRAME_LAYER_OVERLAY)) {
        m_rim.Clear();
        drawArt(SKIN_ACTION_RIM, UI_ART_COLORED, FRAME_LAYER_OVERLAY, &m_rim);
    }
    if (bar.draw.Has(FRAME_LAYER_TOP)) {
        m_flashModels.Clear();
        if (m_secondsSinceFlash < FLASH_SECONDS)
            drawArt(m_isActionDone ? SKIN_ACTION_FLASH_DONE : SKIN_ACTION_FLASH_INTERRUPTED, UI_ART_ADD,
                    FRAME_LAYER_TOP, &m_flashModels);
    }
    // New models do not have the current opacity yet. Without this call, a bar redrawn in the
    // middle of a fade would show them with the wrong alpha until the next time or opacity
    // message.
    UpdateOpacity();
}

void UiCtlProgressActionProc(const FrameMsg & msg) { UiCtlInstanceProc<CActionBar>(msg); }
void UiCtlProgressActionSetSkin(FrameId bar, UiActionSkin skin) { CtlCall(bar, &CActionBar::SetSkin, skin); }
void UiCtlProgressActionFlash(FrameId bar, UiActionEnd actionEnd) {
    CtlCall(bar, &CActionBar::Flash, actionEnd);
}

// --- missions

static UiBarFill s_missionFill(SKIN_MISSION_BAR, SKIN_MISSION_FILL),
    s_missionMarker(SKIN_MISSION_MARKER, SKIN_MISSION_FILL);
// Separate from s_statRateArrows although both use the same art, so each class opens and closes
// its own list.
static UiArtList s_missionRateArrows(SKIN_RATE_ARROWS);

namespace {

// Lets the rim and the fill change colour gradually. The setters just give a target colour; OnTime
// moves towards it and recolours the existing models, so a colour change needs no redraw.
class CMissionBar final : public CBar {
public:
    static void OnClassInit() {
        s_missionFill.Open();
        s_missionMarker.Open();
        s_missionRateArrows.Open();
    }
    static void OnClassShutdown() {
        s_missionFill.Close();
        s_missionMarker.Close();
        s_missionRateArrows.Close();
    }

    void SetBorderColor(u32 color) { m_rimColor.FadeTo(color); }
    void SetFillColor(u32 color) { m_fillColor.FadeTo(color); }
    void SetRate(i32 rate) {
        if (CtlSetIfChanged(&m_rate, rate)) RedrawLayers(FrameLayerBit(FRAME_LAYER_TEXT));
    }

private:
    void OnCreate(FrameParam) override {
        Handle<CtlProgressMsgDraw>(&CMissionBar::OnDrawBar);
        Handle<CtlProgressMsgClear>(&CMissionBar::OnClear);
        // Subscribed from the start and not in the setters, as a colour may be set at any time.
        FrameSubscribe<FrameMsgTime>(Id());
    }
    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {2, 2, 2, 2}; }
    void OnTime(const FrameMsgTime & time) override {
        if (m_rimColor.Advance(time.seconds)) m_rim.SetColor(m_rimColor.GetCurrent());
        if (m_fillColor.Advance(time.seconds)) m_fill.SetColor(m_fillColor.GetCurrent());
    }
    void OnClear(const CtlProgressMsgClear & clear) {
        // CTLPROGRESS_CLEAR_TEXT is ignored because this bar draws no text; its text layer holds
        // the rate arrows, which are redrawn when SetRate stores a different rate.
        if (clear.parts & CTLPROGRESS_CLEAR_FILL) RedrawLayers(FILL_LAYERS);
    }
    void OnDrawBar(const CtlProgressMsgDraw & bar);

    i32 m_rate = 0;
    UiFadingColor m_rimColor, m_fillColor;
    UiModels m_rim, m_fill;
};

}  // namespace

void CMissionBar::OnDrawBar(const CtlProgressMsgDraw & bar) {
    constexpr f32 NO_TEXT_WIDTH = 0;
    const Rect2f & client = bar.draw.clientRect;
    const f32 fraction = UiBarFraction(bar.value, bar.max);
    // Collects the marker and the arrows, which keep their own colours. m_fill and m_rim are
    // members because OnTime recolours them.
    UiModels otherModels;
    if (bar.draw.Has(FRAME_LAYER_FACE)) {
        m_fill.Clear();
        s_missionFill.Draw(Id(), client, fraction, FRAME_LAYER_FACE, &m_fill);
        // A redraw creates new models, which need the colour that the fade has reached by now, not
        // its target.
        m_fill.SetColor(m_fillColor.GetCurrent());
    }
    if (bar.draw.Has(FRAME_LAYER_IMAGE))
        s_missionMarker.Draw(Id(), client, fraction, FRAME_LAYER_IMAGE, &otherModels);
    if (bar.draw.Has(FRAME_LAYER_TEXT))
        UiBarDrawRateArrows(Id(), client, s_missionRateArrows, m_rate, FrameGetFontHeight(Id()),
                            NO_TEXT_WIDTH, FRAME_LAYER_TEXT, &otherModels);
    if (bar.draw.Has(FRAME_LAYER_OVERLAY)) {
        HGrModel model;
        m_rim.Clear();
        // Enlarged by: left, bottom, right, top
        UiArtDraw(Id(), Enlarge(client, 3, 3, 3, 3), SKIN_MISSION_RIM, FRAME_LAYER_OVERLAY, UI_ART_COLORED,
                  &model);
        m_rim.Add(model);
        m_rim.SetColor(m_rimColor.GetCurrent());
    }
}

void UiCtlProgressMarkerProc(const FrameMsg & msg) { UiCtlInstanceProc<CMissionBar>(msg); }
void UiCtlProgressMarkerSetBorderColor(FrameId bar, u32 color) {
    CtlCall(bar, &CMissionBar::SetBorderColor, color);
}
void UiCtlProgressMarkerSetFillColor(FrameId bar, u32 color) {
    CtlCall(bar, &CMissionBar::SetFillColor, color);
}
// The count arrives in SetRate, where its sign is kept; 0 is a valid rate.
void UiCtlProgressMarkerSetArrows(FrameId bar, i32 arrowCount) {
    CtlCall(bar, &CMissionBar::SetRate, arrowCount);
}

// --- effects: two rectangles that are only scaled, never redrawn

static HGrModel s_whiteSquare;  // 1 x 1

namespace {

// A black background with a coloured fill on top, both clones of one white square. Size and value
// change just their transforms, opacity and flash just their colours, so the layers' contents stay
// as they are.
class CEffectBar final : public CBar {
public:
    static void OnClassInit() {
        const HGrTexture texture = GrTextureCreateSolid(0xFFFFFFFF);
        // The white texture is tinted, so GrModelSetColor can give the square any colour. The side
        // length of 1 makes a scale equal to the size of the rectangle wanted.
        const HGrMaterial whiteMaterial =
            FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_TINTED);
        s_whiteSquare = GrBuildQuad({0, 0, 1, 1}, 0, GR_BUILD_UV_COVER, whiteMaterial);
        // The square still needs its material after this; the two handles closed here were only
        // needed to build it.
        HandleClose(whiteMaterial);
        HandleClose(texture);
    }
    static void OnClassShutdown() { HandleCloseSafe(std::exchange(s_whiteSquare, nullptr)); }

    ~CEffectBar() override {
        HandleCloseSafe(m_backgroundModel);
        HandleCloseSafe(m_fillModel);
    }

    void Flash() {
        m_flash.value = 1;
        // A flash that is restarted while it fades would otherwise keep the speed of its decline.
        m_flash.velocity = 0;
        UpdateColors();
        FrameSubscribe<FrameMsgTime>(Id());
    }
    void SetColor(u32 color) {
        m_color = color;
        UpdateColors();
    }

private:
    void OnCreate(FrameParam) override {
        // Each bar needs models of its own, since transform and colour are stored in the model.
        // They must exist before UpdateColors and UpdateRects write to them.
        m_backgroundModel = GrModelClone(s_whiteSquare);
        m_fillModel = GrModelClone(s_whiteSquare);
        FrameSetHandlesOpacity(Id(), true);
        Handle<CtlProgressMsgDraw>(&CEffectBar::OnDrawBar);
        Handle<CtlProgressMsgClear>(&CEffectBar::OnClear);
        Handle<FrameMsgOpacity>(&CEffectBar::OnOpacity);
        UpdateColors();
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        // One pixel for each border and one for the fill between them.
        constexpr f32 HEIGHT_PIXELS = 3;
        msg.size = {msg.limit.x, HEIGHT_PIXELS * FrameGetPixelSize()};
        SkipBaseProc();
    }
    void OnSize(const FrameMsgSize & msg) override {
        m_size = msg.size;
        UpdateRects();
    }
    void OnTime(const FrameMsgTime & time) override;
    // A new value arrives as a clear message. Moving the fill's right edge is enough, so no layer
    // is cleared here.
    void OnClear(const CtlProgressMsgClear &) { UpdateRects(); }
    void OnOpacity(const FrameMsgOpacity & msg) {
        m_opacity = msg.opacity;
        UpdateColors();
    }
    void OnDrawBar(const CtlProgressMsgDraw & bar) {
        if (bar.draw.Has(FRAME_LAYER_BACKGROUND))
            FrameContentAddModels(Id(), 1, &m_backgroundModel, FRAME_LAYER_BACKGROUND);
        if (bar.draw.Has(FRAME_LAYER_BACKGROUND_2))
            FrameContentAddModels(Id(), 1, &m_fillModel, FRAME_LAYER_BACKGROUND_2);
    }
    void UpdateColors();
    void UpdateRects();

    HGrModel m_backgroundModel = nullptr;
    HGrModel m_fillModel = nullptr;
    Coord2f m_size = {0, 0};
    u32 m_color = 0xFFFFFFFF;
    f32 m_opacity = 1;
    MathSpring m_flash = {0.5f, 0, 0, 0};  // 0: the bar's colour, 1: white
};

}  // namespace

// Lets the flash decline from 1 towards 0. A damped value merely approaches its target, so below
// 0.002 it is set to exactly 0, which lets the next call return at once.
void CEffectBar::OnTime(const FrameMsgTime & time) {
    constexpr f32 MIN_FLASH = 0.002f;
    if (m_flash.value == 0) return;
    MathSmoothDamp(&m_flash, time.seconds);
    if (std::abs(m_flash.value) < MIN_FLASH) m_flash.value = 0;
    UpdateColors();
}

// Computes both colours from scratch from m_color, m_opacity and m_flash. The alpha in m_color is
// ignored; the frame's opacity is squared instead, so 0.5 gives 0.25 * 255, cut off to 63.
void CEffectBar::UpdateColors() {
    const u32 alpha = static_cast<u32>(m_opacity * m_opacity * 255) << 24;
    u32 color = alpha;
    // Goes through the blue, green and red bytes and moves each towards 255 by the flash. A
    // channel of 100 with a flash of 0.5 becomes 100 + 77.5, rounded to 178. The clamp keeps each
    // result within its byte; a larger one would spill into the next channel.
    for (u32 shift = 0; shift < 24; shift += 8) {
        const f32 channel = static_cast<f32>(m_color >> shift & 0xFF),
                  flash = std::clamp(m_flash.value, 0.0f, 1.0f);
        color |= static_cast<u32>(channel + (255 - channel) * flash + 0.5f) << shift;
    }
    GrModelSetColor(m_backgroundModel, alpha);
    GrModelSetColor(m_fillModel, color);
}

// Places the background over the whole frame and the fill one pixel inside it, with all sizes
// rounded to whole pixels so that the thin edges stay sharp. It reads the value from the control
// itself, as OnSize comes without one.
void CEffectBar::UpdateRects() {
    static constexpr f32 MIN_SCALE = 0.001f;  // transforms do not allow a scale of 0
    const f32 pixel = FrameGetPixelSize(),
              fraction = UiBarFraction(CtlProgressGetValue(Id()), CtlProgressGetMax(Id()));
    const f32 width = std::nearbyint(m_size.x / pixel) * pixel,
              height = std::nearbyint(m_size.y / pixel) * pixel;
    const auto setRect = [](HGrModel model, const Rect2f & rect) {
        // Each rectangle gets its own scope, so that the translation and scale of the first do not
        // carry over to the second.
        const GrTransformScope<GR_TRANSFORM_MODEL> scope;
        GrTransformTranslate(GR_TRANSFORM_MODEL, {rect.x0, rect.y0, 0});
        GrTransformScale(GR_TRANSFORM_MODEL,
                         {std::max(rect.x1 - rect.x0, MIN_SCALE), std::max(rect.y1 - rect.y0, MIN_SCALE), 1});
        GrModelSetTransform(model);
    };
    // With a pixel size of 1, a width of 100 and a fraction of 0.5, the fill is 49 wide and
    // reaches from 1 to 50. At a fraction of 1 it ends at 99, which leaves the right border
    // visible.
    const f32 fillWidth = std::nearbyint((width - 2 * pixel) * fraction / pixel) * pixel;
    setRect(m_backgroundModel, {0, 0, width, height});
    setRect(m_fillModel, {pixel, pixel, pixel + fillWidth, height - pixel});
}

void UiCtlProgressSmoothProc(const FrameMsg & msg) { UiCtlInstanceProc<CEffectBar>(msg); }
void UiCtlProgressSmoothSetColor(FrameId bar, u32 color) { CtlCall(bar, &CEffectBar::SetColor, color); }
void UiCtlProgressSmoothFlash(FrameId bar) { CtlCall(bar, &CEffectBar::Flash); }

// --- health, energy, experience

// Indices of s_statFills. FILL_PLAIN has no entry.
static constexpr u32 FILL_FIRST_TEAM = SKIN_STATS, FILL_PLAIN = FILL_FIRST_TEAM + UI_STAT_NO_TEAM;

static std::vector<UiBarFill> s_statFills;
static UiArtList s_statRateArrows(SKIN_RATE_ARROWS);

// Combines skin and team into one index. With a team, UI_STAT_HEALTH gives that team's fill and
// every other skin gives FILL_PLAIN. Without one, the skin alone decides.
static u32 GetFillIndex(UiStatSkin skin, u32 team) {
    if (team != UI_STAT_NO_TEAM) return skin == UI_STAT_HEALTH ? FILL_FIRST_TEAM + team : FILL_PLAIN;
    switch (skin) {
    case UI_STAT_HEALTH_BLEEDING: return SKIN_STAT_HEALTH_BLEEDING;
    case UI_STAT_UNKNOWN: return SKIN_STAT_UNKNOWN;
    case UI_STAT_PLAIN: return FILL_PLAIN;
    default: return skin;  // has the same number as its fill
    }
}

namespace {

// Draws a fill chosen by skin and team, with rim, text, rate arrows and a highlight. The rim uses
// the text layer and the text uses the overlay layer, so the text lies with the arrows and not
// with the rim.
class CStatBar final : public CBar {
public:
    static void OnClassInit();
    static void OnClassShutdown() {
        for (UiBarFill & fill : s_statFills) fill.Close();
        // The indices count from the start of the list, so it must be empty before OnClassInit
        // fills it again.
        s_statFills.clear();
        s_statRateArrows.Close();
    }

    void SetHovered(bool isHovered) { SetAndRedraw(&m_isHovered, isHovered, FRAME_LAYER_TOP); }
    void SetSelected(bool isSelected) { SetAndRedraw(&m_isSelected, isSelected, FRAME_LAYER_TOP); }
    void SetAvailable(u32 value) { SetAndRedraw(&m_availableValue, value, FRAME_LAYER_IMAGE); }
    void SetRate(i32 rate) { SetAndRedraw(&m_rate, rate, FRAME_LAYER_OVERLAY); }
    void SetSkin(UiStatSkin skin) {
        if (!VERIFY(skin <= UI_STAT_PLAIN)) return;
        m_skin = skin;
        UpdateFill();
    }
    void SetTeam(u32 team) {
        if (!VERIFY(team <= UI_STAT_NO_TEAM)) return;
        m_team = team;
        UpdateFill();
    }

private:
    void OnCreate(FrameParam) override;
    void OnInsets(FrameMsgInsets & msg) override {
        if (!FrameTestStyles(Id(), UI_STAT_WIDE)) msg.insets = {2, 2, 2, 2};
    }
    void OnTime(const FrameMsgTime & time) override;

    void OnDrawBar(const CtlProgressMsgDraw & bar);
    void OnClear(const CtlProgressMsgClear & clear);

    template <class T>
    void SetAndRedraw(T * stored, T value, FrameLayer layer) {
        if (CtlSetIfChanged(stored, value)) RedrawLayers(FrameLayerBit(layer));
    }
    void UpdateFill();
    void DrawFill(const CtlProgressMsgDraw & bar, u32 value, u32 fillIndex, FrameLayer layer,
                  UiModels * models);
    void DrawTextAndRate(const CtlProgressMsgDraw & bar, UiModels * models);
    void DrawArt(const Rect2f & rect, const SkinArt & art, FrameLayer layer, UiModels * models);

    static constexpr f32 FADE_SECONDS = 0.2f;

    UiStatSkin m_skin = UI_STAT_PLAIN;
    u32 m_team = UI_STAT_NO_TEAM;
    u32 m_fillIndex = FILL_PLAIN;
    u32 m_previousFillIndex = FILL_PLAIN;
    f32 m_fadeSecondsLeft = 0;  // until m_previousFillIndex has faded out
    // No maximum is greater than this, so by default nothing is marked as unavailable.
    u32 m_availableValue = ~0u;
    i32 m_rate = 0;
    f32 m_maxTextWidth = 0;  // so far, so that the arrows do not move with the text
    bool m_isHovered = false;
    bool m_isSelected = false;
    UiModels m_previousFillModels;
};

}  // namespace

// The order matters: first the entries of SKIN_STAT_BARS, then the teams from 0 to 7, as
// GetFillIndex expects. All team fills use the same art and differ in the colour shift given to
// Open.
void CStatBar::OnClassInit() {
    for (const SkinArt & art : SKIN_STAT_BARS) {
        s_statFills.emplace_back(art, SKIN_STAT_FILL);
        s_statFills.back().Open();
    }
    for (u32 team = 0; team < UI_STAT_NO_TEAM; ++team) {  // 0 has the colours of the last team
        s_statFills.emplace_back(SKIN_STAT_TEAM, SKIN_STAT_FILL);
        s_statFills.back().Open(FilePath(SKIN_STAT_TEAM.file),
                                &ConstColorGetTeamShift(team ? team : TEAM_COUNT));
    }
    s_statRateArrows.Open();
}

void CStatBar::OnCreate(FrameParam) {
    Handle<CtlProgressMsgDraw>(&CStatBar::OnDrawBar);
    Handle<CtlProgressMsgClear>(&CStatBar::OnClear);
}

void CStatBar::OnClear(const CtlProgressMsgClear & clear) {
    if (clear.parts & CTLPROGRESS_CLEAR_FILL) RedrawLayers(FILL_LAYERS);
    // The text is in the overlay layer here, together with the arrows, whose position depends on
    // its width.
    if (clear.parts & CTLPROGRESS_CLEAR_TEXT) RedrawLayers(FrameLayerBit(FRAME_LAYER_OVERLAY));
}

// Called after each change of skin or team. It compares the resulting fill, because different
// combinations can lead to the same one; energy with team 2 and energy with team 3 are both
// FILL_PLAIN, so nothing is redrawn.
void CStatBar::UpdateFill() {
    const u32 fillIndex = GetFillIndex(m_skin, m_team);
    if (fillIndex == m_fillIndex) return;
    m_previousFillIndex = std::exchange(m_fillIndex, fillIndex);
    // Transparent bars switch at once: the fading fill has its own alpha, which OnTime overwrites,
    // and does not get the reduced opacity set at the end of OnDrawBar.
    const bool fades = m_fillIndex != FILL_PLAIN && m_previousFillIndex != FILL_PLAIN &&
                       !FrameTestStyles(Id(), UI_STAT_TRANSPARENT);
    m_fadeSecondsLeft = fades ? FADE_SECONDS : 0;
    if (fades) FrameSubscribe<FrameMsgTime>(Id());
    RedrawLayers(FILL_LAYERS);
}

void CStatBar::OnTime(const FrameMsgTime & time) {
    if (m_fadeSecondsLeft <= 0) return;
    m_fadeSecondsLeft = std::max(0.0f, m_fadeSecondsLeft - time.seconds);
    // During the fade, changing the alpha is enough. At its end a redraw removes the old fill from
    // the image layer.
    if (m_fadeSecondsLeft > 0)
        m_previousFillModels.SetAlpha(1 - UiSmoothStep(m_fadeSecondsLeft, FADE_SECONDS));
    else
        RedrawLayers(FILL_LAYERS);
}

void CStatBar::DrawFill(const CtlProgressMsgDraw & bar, u32 value, u32 fillIndex, FrameLayer layer,
                        UiModels * models) {
    const f32 fraction = UiBarFraction(value, bar.max);
    if (fillIndex == FILL_PLAIN)
        UiBarDrawPlain(Id(), bar.draw.clientRect, fraction, layer, models);
    else
        s_statFills[fillIndex].Draw(Id(), bar.draw.clientRect, fraction, layer, models);
}

void CStatBar::DrawArt(const Rect2f & rect, const SkinArt & art, FrameLayer layer, UiModels * models) {
    HGrModel model;
    UiArtDraw(Id(), rect, art, layer, UI_ART_COLORED, &model);
    models->Add(model);
}

// Draws the text if it fits or is always shown, then the arrows. If the text is left out for lack
// of space, the arrows still use the greatest width measured so far, which is 0 if none was drawn
// before.
void CStatBar::DrawTextAndRate(const CtlProgressMsgDraw & bar, UiModels * models) {
    constexpr f32 UNLIMITED = 5000;
    const Rect2f & client = bar.draw.clientRect;
    const bool isAlwaysShown = FrameTestStyles(Id(), UI_STAT_TEXT_ALWAYS);
    if (bar.text && (isAlwaysShown || CanFitText(client))) {
        // The overhang of 5000 on both sides lets the text run past the bar's ends: a client area
        // from 0 to 100 becomes -5000 to 5100, and the centre stays at 50.
        DrawText(bar.text, client, isAlwaysShown ? UNLIMITED : 0, GR_FONT_SHADOW, FRAME_LAYER_OVERLAY,
                 models);
        const Rect2f maxTextRect = {0, 0, UNLIMITED, UNLIMITED};
        const f32 width =
            FrameMeasureText(Id(), {.text = bar.text, .rect = maxTextRect, .layout = FRAME_TEXT_SINGLE_LINE})
                .x;
        // The width never shrinks. If a text 30 wide is followed by one 22 wide, the arrows stay
        // where 30 put them.
        m_maxTextWidth = std::max(m_maxTextWidth, width);
    }
    UiBarDrawRateArrows(Id(), client, s_statRateArrows, m_rate, FrameGetFontHeight(Id()),
                        bar.text ? m_maxTextWidth : 0, FRAME_LAYER_OVERLAY, models);
}

void CStatBar::OnDrawBar(const CtlProgressMsgDraw & bar) {
    constexpr f32 TRANSPARENT_OPACITY = 60 / 255.0f;
    const Rect2f & client = bar.draw.clientRect;
    // Gathers the models of this drawing for the common opacity at the end. The fading fill is
    // kept in a member instead, because OnTime needs it later.
    UiModels otherModels;
    if (bar.draw.Has(FRAME_LAYER_FACE)) DrawFill(bar, bar.value, m_fillIndex, FRAME_LAYER_FACE, &otherModels);
    if (bar.draw.Has(FRAME_LAYER_IMAGE)) {
        m_previousFillModels.Clear();
        // The unavailable part and the fading fill share the image layer, and the unavailable part
        // takes precedence. A change of fill is then shown without a fade.
        if (m_availableValue < bar.max) {
            DrawFill(bar, m_availableValue, SKIN_STAT_UNAVAILABLE, FRAME_LAYER_IMAGE, &otherModels);
        } else if (m_fadeSecondsLeft > 0) {
            DrawFill(bar, bar.value, m_previousFillIndex, FRAME_LAYER_IMAGE, &m_previousFillModels);
            m_previousFillModels.SetAlpha(1 - UiSmoothStep(m_fadeSecondsLeft, FADE_SECONDS));
        }
    }
    if (bar.draw.Has(FRAME_LAYER_TEXT)) {
        // Enlarged by: left, bottom, right, top
        if (FrameTestStyles(Id(), UI_STAT_WIDE))
            DrawArt(Enlarge(client, 7, 2, 7, 2), SKIN_STAT_RIM_WIDE, FRAME_LAYER_TEXT, &otherModels);
        else
            DrawArt(Enlarge(client, 2, 2, 2, 2), SKIN_STAT_RIM, FRAME_LAYER_TEXT, &otherModels);
    }
    if (bar.draw.Has(FRAME_LAYER_OVERLAY)) DrawTextAndRate(bar, &otherModels);
    // The layer stays empty if the bar is neither hovered nor selected. Both states together have
    // their own art, so a single model is enough in each case.
    if (bar.draw.Has(FRAME_LAYER_TOP) && (m_isHovered || m_isSelected))
        DrawArt(Enlarge(client, 2, 2, 2, 2),
                !m_isSelected ? SKIN_STAT_HOVERED
                : m_isHovered ? SKIN_STAT_HOVERED_SELECTED
                              : SKIN_STAT_SELECTED,
                FRAME_LAYER_TOP, &otherModels);
    if (FrameTestStyles(Id(), UI_STAT_TRANSPARENT)) otherModels.SetAlpha(TRANSPARENT_OPACITY);
}

void UiCtlProgressStatProc(const FrameMsg & msg) { UiCtlInstanceProc<CStatBar>(msg); }
void UiCtlProgressStatSetSkin(FrameId bar, UiStatSkin skin) { CtlCall(bar, &CStatBar::SetSkin, skin); }
void UiCtlProgressStatSetTeam(FrameId bar, u32 team) { CtlCall(bar, &CStatBar::SetTeam, team); }
void UiCtlProgressStatSetAvailable(FrameId bar, u32 value) { CtlCall(bar, &CStatBar::SetAvailable, value); }
void UiCtlProgressStatSetRate(FrameId bar, i32 rate) { CtlCall(bar, &CStatBar::SetRate, rate); }
void UiCtlProgressStatSetHovered(FrameId bar, bool isHovered) {
    CtlCall(bar, &CStatBar::SetHovered, isHovered);
}
void UiCtlProgressStatSetSelected(FrameId bar, bool isSelected) {
    CtlCall(bar, &CStatBar::SetSelected, isSelected);
}
