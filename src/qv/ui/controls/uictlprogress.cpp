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

// --- what the four have in common

namespace {

class CBar : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlProgressProc; }

protected:
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 ROOM = 2;
        msg.size = {msg.limit.x, FrameGetFontHeight(Id()) + ROOM};
        SkipBase();
    }
    void Clear(u32 layers) { FrameContentClearLayers(Id(), layers); }
    bool HasTextRoom(const Rect2f & client) const {
        constexpr f32 SHARE_OF_LINE = 0.85f;
        return !CtlProgressRectIsVertical(client) &&
               client.y1 - client.y0 >= SHARE_OF_LINE * FrameGetFontHeight(Id());
    }
    void DrawText(const char16_t * text, const Rect2f & client, f32 overhang, u32 fontFlags, FrameLayer layer,
                  UiModels * models) {
        TArray<HGrModel> made;
        FrameContentAddText(
            Id(),
            {.text = text,
             .rect = {client.x0 - overhang, client.y0 - 1, client.x1 + overhang, client.y1 - 1},
             .layout = FRAME_TEXT_CENTRE | FRAME_TEXT_MIDDLE | FRAME_TEXT_SINGLE_LINE,
             .fontFlags = fontFlags,
             .color = UI_OFF_WHITE},
            layer, &made);
        for (const HGrModel model : made) models->Add(model);
    }

    static constexpr u32 FILLS = FrameLayerBit(FRAME_LAYER_FACE) | FrameLayerBit(FRAME_LAYER_IMAGE);
};

}  // namespace

static Rect2f Around(const Rect2f & rect, f32 left, f32 bottom, f32 right, f32 top) {
    return MathRectAdd(rect, {-left, -bottom, right, top});
}

// --- actions

static UiBarFill s_actions[SKIN_ACTIONS] = {{SKIN_ACTION_BARS[0], SKIN_ACTION_FILL},
                                            {SKIN_ACTION_BARS[1], SKIN_ACTION_FILL},
                                            {SKIN_ACTION_BARS[2], SKIN_ACTION_FILL},
                                            {SKIN_ACTION_BARS[3], SKIN_ACTION_FILL}};

namespace {

class CAction final : public CBar {
public:
    static void OnClassInit() {
        for (UiBarFill & fill : s_actions) fill.Open();
    }
    static void OnClassShutdown() {
        for (UiBarFill & fill : s_actions) fill.Close();
    }

    void SetSkin(UiActionSkin skin);
    void Flash(bool isDone);

private:
    void OnCreate(FrameParam) override;
    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {4, 2, 4, 2}; }
    void OnTime(const FrameMsgTime & time) override;

    void OnBar(const CtlProgressMsgDraw & bar);
    void OnClear(const CtlProgressMsgClear & clear);
    void OnOpacity(const FrameMsgOpacity & msg);

    void DrawFill(const CtlProgressMsgDraw & bar, UiActionSkin skin, FrameLayer layer, UiModels * models);
    void ShowOpacity();

    static constexpr f32 FADE = 0.3f, FLASH_RISE = 0.2f, FLASH_SECONDS = 1.2f;

    UiActionSkin m_skin = UI_ACTION_PLAIN;
    UiActionSkin m_previous = UI_ACTION_PLAIN;
    f32 m_fade = 0;               // seconds that `m_previous` is still seen
    f32 m_flash = FLASH_SECONDS;  // seconds since it began
    bool m_isFlashDone = false;
    f32 m_opacity = 1;
    UiModels m_fill, m_fillBefore, m_text, m_rim, m_flashModels;
};

}  // namespace

void CAction::OnCreate(FrameParam) {
    FrameSetHandlesOpacity(Id(), true);
    Handle<CtlProgressMsgDraw>(&CAction::OnBar);
    Handle<CtlProgressMsgClear>(&CAction::OnClear);
    Handle<FrameMsgOpacity>(&CAction::OnOpacity);
}

void CAction::OnClear(const CtlProgressMsgClear & clear) {
    if (clear.parts & CTLPROGRESS_CLEAR_FILL) Clear(FILLS);
    if (clear.parts & CTLPROGRESS_CLEAR_TEXT) Clear(FrameLayerBit(FRAME_LAYER_TEXT));
}

void CAction::OnOpacity(const FrameMsgOpacity & msg) {
    m_opacity = msg.opacity;
    ShowOpacity();
}

void CAction::SetSkin(UiActionSkin skin) {
    if (!VERIFY(skin <= UI_ACTION_PLAIN) || skin == m_skin) return;
    m_previous = std::exchange(m_skin, skin);
    m_fade = m_previous == UI_ACTION_PLAIN || m_skin == UI_ACTION_PLAIN ? 0 : FADE;
    if (m_fade > 0) FrameSubscribe<FrameMsgTime>(Id());
    Clear(FILLS);
}

void CAction::Flash(bool isDone) {
    m_isFlashDone = isDone;
    m_flash = 0;
    FrameSubscribe<FrameMsgTime>(Id());
    Clear(FrameLayerBit(FRAME_LAYER_TOP));
}

void CAction::OnTime(const FrameMsgTime & time) {
    if (m_fade <= 0 && m_flash >= FLASH_SECONDS) return;
    if (m_fade > 0) {
        m_fade = std::max(0.0f, m_fade - time.seconds);
        if (m_fade == 0) Clear(FILLS);
    }
    if (m_flash < FLASH_SECONDS) {
        m_flash += time.seconds;
        if (m_flash >= FLASH_SECONDS) Clear(FrameLayerBit(FRAME_LAYER_TOP));
    }
    ShowOpacity();
}

void CAction::ShowOpacity() {
    const f32 flash = m_flash < FLASH_RISE ? UiSmoothStep(FLASH_RISE - m_flash, FLASH_RISE)
                                           : UiSmoothStep(m_flash - FLASH_RISE, FLASH_SECONDS - FLASH_RISE);
    for (const UiModels * models : {&m_fill, &m_text, &m_rim}) models->SetAlpha(m_opacity);
    m_fillBefore.SetAlpha(m_opacity * (1 - UiSmoothStep(m_fade, FADE)));
    m_flashModels.SetAlpha(m_opacity * flash);
}

void CAction::DrawFill(const CtlProgressMsgDraw & bar, UiActionSkin skin, FrameLayer layer,
                       UiModels * models) {
    const f32 share = UiBarFraction(bar.value, bar.max);
    if (skin == UI_ACTION_PLAIN)
        UiBarDrawPlain(Id(), bar.draw.client, share, layer, models);
    else
        s_actions[skin].Draw(Id(), bar.draw.client, share, layer, models);
}

void CAction::OnBar(const CtlProgressMsgDraw & bar) {
    const Rect2f & client = bar.draw.client;
    const Rect2f rim = Around(client, 3, 3, 4, 2);
    const auto art = [&](const SkinArt & drawn, UiArtMode mode, FrameLayer layer, UiModels * models) {
        HGrModel model;
        UiArtDraw(Id(), rim, drawn, layer, mode, &model);
        models->Add(model);
    };
    if (bar.draw.Has(FRAME_LAYER_FACE)) {
        m_fill.Clear();
        DrawFill(bar, m_skin, FRAME_LAYER_FACE, &m_fill);
    }
    if (bar.draw.Has(FRAME_LAYER_IMAGE)) {
        m_fillBefore.Clear();
        if (m_fade > 0) DrawFill(bar, m_previous, FRAME_LAYER_IMAGE, &m_fillBefore);
    }
    if (bar.draw.Has(FRAME_LAYER_TEXT)) {
        m_text.Clear();
        if (bar.text && HasTextRoom(client))
            DrawText(bar.text, client, 0, GR_FONT_GLOW, FRAME_LAYER_TEXT, &m_text);
    }
    if (bar.draw.Has(FRAME_LAYER_OVERLAY)) {
        m_rim.Clear();
        art(SKIN_ACTION_RIM, UI_ART_COLORED, FRAME_LAYER_OVERLAY, &m_rim);
    }
    if (bar.draw.Has(FRAME_LAYER_TOP)) {
        m_flashModels.Clear();
        if (m_flash < FLASH_SECONDS)
            art(m_isFlashDone ? SKIN_ACTION_FLASH_DONE : SKIN_ACTION_FLASH_INTERRUPTED, UI_ART_ADD,
                FRAME_LAYER_TOP, &m_flashModels);
    }
    ShowOpacity();
}

void UiCtlProgressActionProc(const FrameMsg & msg) { UiCtlInstanceProc<CAction>(msg); }
void UiCtlProgressActionSetSkin(FrameId bar, UiActionSkin skin) { CtlCall(bar, &CAction::SetSkin, skin); }
void UiCtlProgressActionFlash(FrameId bar, bool isDone) { CtlCall(bar, &CAction::Flash, isDone); }

// --- missions

static UiBarFill s_mission(SKIN_MISSION_BAR, SKIN_MISSION_FILL),
    s_missionMarker(SKIN_MISSION_MARKER, SKIN_MISSION_FILL);
static UiArtList s_missionRates(SKIN_RATE_ARROWS);

namespace {

class CMarker final : public CBar {
public:
    static void OnClassInit() {
        s_mission.Open();
        s_missionMarker.Open();
        s_missionRates.Open();
    }
    static void OnClassShutdown() {
        s_mission.Close();
        s_missionMarker.Close();
        s_missionRates.Close();
    }

    void SetBorderColor(u32 color) { m_rimColor.Set(color); }
    void SetFillColor(u32 color) { m_fillColor.Set(color); }
    void SetRate(i32 rate) {
        if (CtlSetIfChanged(&m_rate, rate)) Clear(FrameLayerBit(FRAME_LAYER_TEXT));
    }

private:
    void OnCreate(FrameParam) override {
        Handle<CtlProgressMsgDraw>(&CMarker::OnBar);
        Handle<CtlProgressMsgClear>(&CMarker::OnClear);
        FrameSubscribe<FrameMsgTime>(Id());
    }
    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {2, 2, 2, 2}; }
    void OnTime(const FrameMsgTime & time) override {
        if (m_rimColor.Advance(time.seconds)) m_rim.SetColor(m_rimColor.Now());
        if (m_fillColor.Advance(time.seconds)) m_fill.SetColor(m_fillColor.Now());
    }
    void OnClear(const CtlProgressMsgClear & clear) {
        if (clear.parts & CTLPROGRESS_CLEAR_FILL) Clear(FILLS);
    }
    void OnBar(const CtlProgressMsgDraw & bar);

    i32 m_rate = 0;
    UiFadingColor m_rimColor, m_fillColor;
    UiModels m_rim, m_fill;
};

}  // namespace

void CMarker::OnBar(const CtlProgressMsgDraw & bar) {
    const Rect2f & client = bar.draw.client;
    const f32 share = UiBarFraction(bar.value, bar.max);
    UiModels others;
    if (bar.draw.Has(FRAME_LAYER_FACE)) {
        m_fill.Clear();
        s_mission.Draw(Id(), client, share, FRAME_LAYER_FACE, &m_fill);
        m_fill.SetColor(m_fillColor.Now());
    }
    if (bar.draw.Has(FRAME_LAYER_IMAGE))
        s_missionMarker.Draw(Id(), client, share, FRAME_LAYER_IMAGE, &others);
    if (bar.draw.Has(FRAME_LAYER_TEXT))
        UiBarDrawRates(Id(), client, s_missionRates, m_rate, FrameGetFontHeight(Id()), 0, FRAME_LAYER_TEXT,
                       &others);
    if (bar.draw.Has(FRAME_LAYER_OVERLAY)) {
        HGrModel model;
        m_rim.Clear();
        UiArtDraw(Id(), Around(client, 3, 3, 3, 3), SKIN_MISSION_RIM, FRAME_LAYER_OVERLAY, UI_ART_COLORED,
                  &model);
        m_rim.Add(model);
        m_rim.SetColor(m_rimColor.Now());
    }
}

void UiCtlProgressMarkerProc(const FrameMsg & msg) { UiCtlInstanceProc<CMarker>(msg); }
void UiCtlProgressMarkerSetBorderColor(FrameId bar, u32 color) {
    CtlCall(bar, &CMarker::SetBorderColor, color);
}
void UiCtlProgressMarkerSetFillColor(FrameId bar, u32 color) { CtlCall(bar, &CMarker::SetFillColor, color); }
void UiCtlProgressMarkerSetRate(FrameId bar, i32 rate) { CtlCall(bar, &CMarker::SetRate, rate); }

// --- effects: two rectangles that are moved, never painted anew

static HGrModel s_white;  // a square of one unit

namespace {

class CSmooth final : public CBar {
public:
    static void OnClassInit() {
        const HGrTexture texture = GrTextureCreateSolid(0xFFFFFFFF);
        const HGrMaterial white = FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_TINTED);
        s_white = GrBuildQuad({0, 0, 1, 1}, 0, GR_BUILD_UV_COVER, white);
        HandleClose(white);
        HandleClose(texture);
    }
    static void OnClassShutdown() { HandleCloseSafe(std::exchange(s_white, nullptr)); }

    ~CSmooth() override {
        HandleCloseSafe(m_ground);
        HandleCloseSafe(m_bar);
    }

    void Flash() {
        m_flash.value = 1;
        m_flash.velocity = 0;
        ShowColors();
        FrameSubscribe<FrameMsgTime>(Id());
    }
    void SetColor(u32 color) {
        m_color = color;
        ShowColors();
    }

private:
    void OnCreate(FrameParam) override {
        m_ground = GrModelClone(s_white);
        m_bar = GrModelClone(s_white);
        FrameSetHandlesOpacity(Id(), true);
        Handle<CtlProgressMsgDraw>(&CSmooth::OnBar);
        Handle<CtlProgressMsgClear>(&CSmooth::OnClear);
        Handle<FrameMsgOpacity>(&CSmooth::OnOpacity);
        ShowColors();
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 PIXELS = 3;
        msg.size = {msg.limit.x, PIXELS * FrameGetPixelSize()};
        SkipBase();
    }
    void OnSize(const FrameMsgSize & msg) override {
        m_size = msg.size;
        ShowValue();
    }
    void OnTime(const FrameMsgTime & time) override;
    void OnClear(const CtlProgressMsgClear &) { ShowValue(); }
    void OnOpacity(const FrameMsgOpacity & msg) {
        m_opacity = msg.opacity;
        ShowColors();
    }
    void OnBar(const CtlProgressMsgDraw & bar) {
        if (bar.draw.Has(FRAME_LAYER_BACKGROUND))
            FrameContentAddModels(Id(), 1, &m_ground, FRAME_LAYER_BACKGROUND);
        if (bar.draw.Has(FRAME_LAYER_BACKGROUND_2))
            FrameContentAddModels(Id(), 1, &m_bar, FRAME_LAYER_BACKGROUND_2);
    }
    void ShowColors();
    void ShowValue();

    HGrModel m_ground = nullptr;
    HGrModel m_bar = nullptr;
    Coord2f m_size = {0, 0};
    u32 m_color = 0xFFFFFFFF;
    f32 m_opacity = 1;
    MathSpring m_flash = {0.5f, 0, 0, 0};  // how white it is
};

}  // namespace

void CSmooth::OnTime(const FrameMsgTime & time) {
    constexpr f32 UNSEEN = 0.002f;
    if (m_flash.value == 0) return;
    MathSmoothDamp(&m_flash, time.seconds);
    if (std::abs(m_flash.value) < UNSEEN) m_flash.value = 0;
    ShowColors();
}

void CSmooth::ShowColors() {
    const u32 alpha = static_cast<u32>(m_opacity * m_opacity * 255) << 24;
    u32 color = alpha;
    for (u32 shift = 0; shift < 24; shift += 8) {
        const f32 channel = static_cast<f32>(m_color >> shift & 0xFF),
                  flash = std::clamp(m_flash.value, 0.0f, 1.0f);
        color |= static_cast<u32>(channel + (255 - channel) * flash + 0.5f) << shift;
    }
    GrModelSetColor(m_ground, alpha);
    GrModelSetColor(m_bar, color);
}

void CSmooth::ShowValue() {
    static constexpr f32 NOTHING = 0.001f;  // no transform may have a side of 0
    const f32 pixel = FrameGetPixelSize(),
              share = UiBarFraction(CtlProgressGetValue(Id()), CtlProgressGetMax(Id()));
    const f32 width = std::nearbyint(m_size.x / pixel) * pixel,
              height = std::nearbyint(m_size.y / pixel) * pixel;
    const auto place = [](HGrModel model, const Rect2f & rect) {
        const GrTransformScope<GR_TRANSFORM_MODEL> scope;
        GrTransformTranslate(GR_TRANSFORM_MODEL, {rect.x0, rect.y0, 0});
        GrTransformScale(GR_TRANSFORM_MODEL,
                         {std::max(rect.x1 - rect.x0, NOTHING), std::max(rect.y1 - rect.y0, NOTHING), 1});
        GrModelSetTransform(model, 0);
    };
    const f32 filled = std::nearbyint((width - 2 * pixel) * share / pixel) * pixel;
    place(m_ground, {0, 0, width, height});
    place(m_bar, {pixel, pixel, pixel + filled, height - pixel});
}

void UiCtlProgressSmoothProc(const FrameMsg & msg) { UiCtlInstanceProc<CSmooth>(msg); }
void UiCtlProgressSmoothSetColor(FrameId bar, u32 color) { CtlCall(bar, &CSmooth::SetColor, color); }
void UiCtlProgressSmoothFlash(FrameId bar) { CtlCall(bar, &CSmooth::Flash); }

// --- health and its like

static constexpr u32 FILL_TEAM_FIRST = SKIN_STATS, FILLS_OF_STATS = FILL_TEAM_FIRST + UI_STAT_NO_TEAM,
                     FILL_PLAIN = FILLS_OF_STATS;

static std::vector<UiBarFill> s_stats;
static UiArtList s_statRates(SKIN_RATE_ARROWS);

static u32 StatFill(UiStatSkin skin, u32 team) {
    if (team != UI_STAT_NO_TEAM) return skin == UI_STAT_HEALTH ? FILL_TEAM_FIRST + team : FILL_PLAIN;
    switch (skin) {
    case UI_STAT_HEALTH_BLEEDING: return SKIN_STAT_HEALTH_BLEEDING;
    case UI_STAT_UNKNOWN: return SKIN_STAT_UNKNOWN;
    case UI_STAT_PLAIN: return FILL_PLAIN;
    default: return skin;
    }
}

namespace {

class CStat final : public CBar {
public:
    static void OnClassInit();
    static void OnClassShutdown() {
        for (UiBarFill & fill : s_stats) fill.Close();
        s_stats.clear();
        s_statRates.Close();
    }

    void SetHovered(bool isHovered) { Change(&m_isHovered, isHovered, FRAME_LAYER_TOP); }
    void SetSelected(bool isSelected) { Change(&m_isSelected, isSelected, FRAME_LAYER_TOP); }
    void SetAvailable(u32 value) { Change(&m_available, value, FRAME_LAYER_IMAGE); }
    void SetRate(i32 rate) { Change(&m_rate, rate, FRAME_LAYER_OVERLAY); }
    void SetSkin(UiStatSkin skin) {
        if (!VERIFY(skin <= UI_STAT_PLAIN)) return;
        m_skin = skin;
        ChooseFill();
    }
    void SetTeam(u32 team) {
        if (!VERIFY(team <= UI_STAT_NO_TEAM)) return;
        m_team = team;
        ChooseFill();
    }

private:
    void OnCreate(FrameParam) override;
    void OnInsets(FrameMsgInsets & msg) override {
        if (!FrameTestStyles(Id(), UI_STAT_WIDE)) msg.insets = {2, 2, 2, 2};
    }
    void OnTime(const FrameMsgTime & time) override;

    void OnBar(const CtlProgressMsgDraw & bar);
    void OnClear(const CtlProgressMsgClear & clear);

    template <class T>
    void Change(T * stored, T value, FrameLayer layer) {
        if (CtlSetIfChanged(stored, value)) Clear(FrameLayerBit(layer));
    }
    void ChooseFill();
    void DrawFill(const CtlProgressMsgDraw & bar, u32 value, u32 fill, FrameLayer layer, UiModels * models);
    void DrawOver(const CtlProgressMsgDraw & bar, UiModels * models);
    void DrawArt(const Rect2f & rect, const SkinArt & art, FrameLayer layer, UiModels * models);

    static constexpr f32 FADE = 0.2f;

    UiStatSkin m_skin = UI_STAT_PLAIN;
    u32 m_team = UI_STAT_NO_TEAM;
    u32 m_fill = FILL_PLAIN;
    u32 m_fillBefore = FILL_PLAIN;
    f32 m_fade = 0;
    u32 m_available = ~0u;
    i32 m_rate = 0;
    f32 m_widestText = 0;  // so that the arrows stand still
    bool m_isHovered = false;
    bool m_isSelected = false;
    UiModels m_previous;
};

}  // namespace

void CStat::OnClassInit() {
    for (const SkinArt & art : SKIN_STAT_BARS) {
        s_stats.emplace_back(art, SKIN_STAT_FILL);
        s_stats.back().Open();
    }
    for (u32 team = 0; team < UI_STAT_NO_TEAM; ++team) {
        s_stats.emplace_back(SKIN_STAT_TEAM, SKIN_STAT_FILL);
        s_stats.back().Open(FilePath(SKIN_STAT_TEAM.file),
                            &ConstColorGetTeamShift(team ? team : CONST_TEAMS));
    }
    s_statRates.Open();
}

void CStat::OnCreate(FrameParam) {
    Handle<CtlProgressMsgDraw>(&CStat::OnBar);
    Handle<CtlProgressMsgClear>(&CStat::OnClear);
}

void CStat::OnClear(const CtlProgressMsgClear & clear) {
    if (clear.parts & CTLPROGRESS_CLEAR_FILL) Clear(FILLS);
    if (clear.parts & CTLPROGRESS_CLEAR_TEXT) Clear(FrameLayerBit(FRAME_LAYER_OVERLAY));
}

void CStat::ChooseFill() {
    const u32 fill = StatFill(m_skin, m_team);
    if (fill == m_fill) return;
    m_fillBefore = std::exchange(m_fill, fill);
    const bool fades =
        m_fill != FILL_PLAIN && m_fillBefore != FILL_PLAIN && !FrameTestStyles(Id(), UI_STAT_GHOST);
    m_fade = fades ? FADE : 0;
    if (fades) FrameSubscribe<FrameMsgTime>(Id());
    Clear(FILLS);
}

void CStat::OnTime(const FrameMsgTime & time) {
    if (m_fade <= 0) return;
    m_fade = std::max(0.0f, m_fade - time.seconds);
    if (m_fade > 0)
        m_previous.SetAlpha(1 - UiSmoothStep(m_fade, FADE));
    else
        Clear(FILLS);
}

void CStat::DrawFill(const CtlProgressMsgDraw & bar, u32 value, u32 fill, FrameLayer layer,
                     UiModels * models) {
    const f32 share = UiBarFraction(value, bar.max);
    if (fill == FILL_PLAIN)
        UiBarDrawPlain(Id(), bar.draw.client, share, layer, models);
    else
        s_stats[fill].Draw(Id(), bar.draw.client, share, layer, models);
}

void CStat::DrawArt(const Rect2f & rect, const SkinArt & art, FrameLayer layer, UiModels * models) {
    HGrModel model;
    UiArtDraw(Id(), rect, art, layer, UI_ART_COLORED, &model);
    models->Add(model);
}

void CStat::DrawOver(const CtlProgressMsgDraw & bar, UiModels * models) {
    constexpr f32 ANYWHERE = 5000;
    const Rect2f & client = bar.draw.client;
    const bool always = FrameTestStyles(Id(), UI_STAT_TEXT_ALWAYS);
    if (bar.text && (always || HasTextRoom(client))) {
        DrawText(bar.text, client, always ? ANYWHERE : 0, GR_FONT_SHADOW, FRAME_LAYER_OVERLAY, models);
        const Rect2f free = {0, 0, ANYWHERE, ANYWHERE};
        const f32 width =
            FrameMeasureText(Id(), {.text = bar.text, .rect = free, .layout = FRAME_TEXT_SINGLE_LINE}).x;
        m_widestText = std::max(m_widestText, width);
    }
    UiBarDrawRates(Id(), client, s_statRates, m_rate, FrameGetFontHeight(Id()), bar.text ? m_widestText : 0,
                   FRAME_LAYER_OVERLAY, models);
}

void CStat::OnBar(const CtlProgressMsgDraw & bar) {
    constexpr f32 GHOST = 60 / 255.0f;
    const Rect2f & client = bar.draw.client;
    UiModels others;
    if (bar.draw.Has(FRAME_LAYER_FACE)) DrawFill(bar, bar.value, m_fill, FRAME_LAYER_FACE, &others);
    if (bar.draw.Has(FRAME_LAYER_IMAGE)) {
        m_previous.Clear();
        if (m_available < bar.max) {
            DrawFill(bar, m_available, SKIN_STAT_UNAVAILABLE, FRAME_LAYER_IMAGE, &others);
        } else if (m_fade > 0) {
            DrawFill(bar, bar.value, m_fillBefore, FRAME_LAYER_IMAGE, &m_previous);
            m_previous.SetAlpha(1 - UiSmoothStep(m_fade, FADE));
        }
    }
    if (bar.draw.Has(FRAME_LAYER_TEXT)) {
        if (FrameTestStyles(Id(), UI_STAT_WIDE))
            DrawArt(Around(client, 7, 2, 7, 2), SKIN_STAT_RIM_WIDE, FRAME_LAYER_TEXT, &others);
        else
            DrawArt(Around(client, 2, 2, 2, 2), SKIN_STAT_RIM, FRAME_LAYER_TEXT, &others);
    }
    if (bar.draw.Has(FRAME_LAYER_OVERLAY)) DrawOver(bar, &others);
    if (bar.draw.Has(FRAME_LAYER_TOP) && (m_isHovered || m_isSelected))
        DrawArt(Around(client, 2, 2, 2, 2),
                !m_isSelected ? SKIN_STAT_HOVERED
                : m_isHovered ? SKIN_STAT_HOVERED_SELECTED
                              : SKIN_STAT_SELECTED,
                FRAME_LAYER_TOP, &others);
    if (FrameTestStyles(Id(), UI_STAT_GHOST)) others.SetAlpha(GHOST);
}

void UiCtlProgressStatProc(const FrameMsg & msg) { UiCtlInstanceProc<CStat>(msg); }
void UiCtlProgressStatSetSkin(FrameId bar, UiStatSkin skin) { CtlCall(bar, &CStat::SetSkin, skin); }
void UiCtlProgressStatSetTeam(FrameId bar, u32 team) { CtlCall(bar, &CStat::SetTeam, team); }
void UiCtlProgressStatSetAvailable(FrameId bar, u32 value) { CtlCall(bar, &CStat::SetAvailable, value); }
void UiCtlProgressStatSetRate(FrameId bar, i32 rate) { CtlCall(bar, &CStat::SetRate, rate); }
void UiCtlProgressStatSetHovered(FrameId bar, bool isHovered) { CtlCall(bar, &CStat::SetHovered, isHovered); }
void UiCtlProgressStatSetSelected(FrameId bar, bool isSelected) {
    CtlCall(bar, &CStat::SetSelected, isSelected);
}
