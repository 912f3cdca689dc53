#include "qv/ui/game/controls/gmcolorpick.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctlinstance.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/const/constcolor.h"
#include "qv/const/constitem.h"
#include "qv/const/constpregame.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlselection.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include <algorithm>
#include <cmath>

namespace {

// --- swatch

class CSwatch final : public GmBareBtn {
public:
    ~CSwatch() noexcept override {}
    static void OnClass(FrameMsgClassQuery & query) {
        GmBareBtn::OnClass(query);
        *query.styles |= CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_RADIO | CTLBTN_STYLE_ON_PRESS;
    }
    static void OnClassInit() { s_frameArt.Open(); }
    static void OnClassShutdown() { s_frameArt.Close(); }

    void SetTint(const GrColorAdjustment * tint);  // null: blank

private:
    enum Cell : u32 {
        CELL_FRAME = 0,
        CELL_FRAME_HOVERED = 2,
    };
    static constexpr u32 CHILD_SELECTION = 100;  // above the codes of the button's own children
    static constexpr f32 SMALL_SCALE = 0.85f;
    static inline UiArtList s_frameArt{GM_SWATCH_RIMS};

    void OnCreate(FrameParam) override { FrameSubscribe<FrameMsgTime>(Id()); }
    void OnTime(const FrameMsgTime & time) override {
        constexpr f32 MIN_DIFFERENCE = 0.001f;
        const bool isLarge = CtlBtnIsChecked(Id()) || FrameHasMouseFocus(Id()) || FrameHasFocus(Id());
        m_scale.target = isLarge ? 1 : SMALL_SCALE;
        if (CtlBtnIsChecked(Id()) != (Child(CHILD_SELECTION) != FRAME_NONE)) ToggleSelectionFrame();
        if (std::abs(m_scale.value - m_scale.target) < MIN_DIFFERENCE && isLarge == m_isLarge) return;
        m_isLarge = isLarge;
        MathSmoothDamp(&m_scale, time.seconds);
        FrameContentClear(Id());
    }
    void ToggleSelectionFrame() {
        if (const FrameId previous = Child(CHILD_SELECTION)) return FrameDestroy(previous);
        const FrameId selection =
            FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_SELECTION, UiCtlAnimSelectionProc);
        FrameSetDepth(selection, FRAME_DEPTH_ABOVE);
        FrameIgnoreMouse(selection);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        const f32 x = draw.size.x * (1 - m_scale.value) / 2, y = draw.size.y * (1 - m_scale.value) / 2;
        const Rect2f rect = {x, y, draw.size.x - x, draw.size.y - y};
        if (draw.Has(FRAME_LAYER_BACKGROUND) && m_material)
            FrameContentAddMaterial(Id(), rect, m_material, {}, FRAME_LAYER_BACKGROUND);
        if (draw.Has(FRAME_LAYER_BACKGROUND_2))
            s_frameArt.Draw(Id(), rect, m_isLarge ? CELL_FRAME_HOVERED : CELL_FRAME,
                            FRAME_LAYER_BACKGROUND_2);
    }

    HandleOwner<HGrMaterial> m_material;
    MathSpring m_scale = {.smoothTime = 0.075f, .value = SMALL_SCALE, .target = SMALL_SCALE};
    bool m_isLarge = false;
};

void CSwatch::SetTint(const GrColorAdjustment * tint) {
    constexpr u32 NO_TEXTURE_FLAGS = 0;
    m_material.Close();
    if (tint) {
        const HandleOwner<HGrTexture> texture = GrTextureCreateFromFile(
            FilePath(GM_SWATCH.file), GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_ENABLE_MODIFICATION);
        GrTextureAdjustColor(texture, *tint);
        m_material = FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, NO_TEXTURE_FLAGS);
    }
    FrameContentClear(Id());
}

// --- swatches

class CColorPick final : public UiCtlInstance {
public:
    u32 GetSelected() const { return m_params.selectedIndex; }
    void ClickSwatch(u32 index) {
        if (VERIFY(index < m_params.count)) CtlBtnClick(Child(index));
    }
    void SetColors(const u32 * colors, u32 selectedIndex) {
        constexpr u32 DYE_COLOR_MASK = 15;
        for (u32 i = 0; i < m_params.count; ++i) {
            const GrColorAdjustment tint = m_params.areGuildColors
                                               ? ConstColorGuildGetAdjust(ConstColorGuildUnpack(colors[i]))
                                               : ConstItemColorGetShift(colors[i], ITEM_DYEABLE);
            CtlCall(Child(i), &CSwatch::SetTint, m_params.isFirstBlank && !i ? nullptr : &tint);
            CtlBtnSetChecked(Child(i), i == selectedIndex);
            if (!m_params.areGuildColors)
                UiTipSet(Child(i), TextEncode(ConstItemColorGet(colors[i] & DYE_COLOR_MASK).nameText));
        }
        m_params.selectedIndex = selectedIndex;
    }

private:
    void OnCreate(FrameParam createParam) override {
        if (!VERIFY(createParam.Is<GmColorPick>())) return;
        m_params = *createParam.As<GmColorPick>();
        for (u32 i = 0; i < m_params.count; ++i)
            FrameCreate(Id(), FRAME_STYLE_NONE, i, UiCtlInstanceProc<CSwatch>);
        SetColors(m_params.colors, m_params.selectedIndex);
    }
    void OnSize(const FrameMsgSize & msg) override {
        if (!(msg.size.x > 0) || !(msg.size.y > 0) || !m_params.count) return;
        const u32 columns = CountColumns();
        const f32 cellSize =
            std::min(msg.size.x / static_cast<f32>(columns), msg.size.y / static_cast<f32>(m_params.rows));
        for (u32 i = 0; i < m_params.count; ++i)
            FrameSetRect(Child(i),
                         {static_cast<f32>(i % columns) * cellSize,
                          msg.size.y - static_cast<f32>(i / columns + 1) * cellSize},
                         {cellSize, cellSize});
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 PREFERRED_SIZE = 32;
        msg.size = {PREFERRED_SIZE * static_cast<f32>(CountColumns()),
                    PREFERRED_SIZE * static_cast<f32>(m_params.rows)};
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (!notify.Is<BtnClicked>()) return;
        // The child codes are indices of colours.
        m_params.selectedIndex = notify.childCode;
        Notify(ColorPicked{notify.childCode});
    }
    u32 CountColumns() const {
        const u32 rows = std::max(m_params.rows, 1u);
        return std::max((m_params.count + rows - 1) / rows, 1u);
    }

    GmColorPick m_params = {};
};

}  // namespace

void GmColorPickProc(const FrameMsg & msg) { UiCtlInstanceProc<CColorPick>(msg); }
u32 GmColorPickGetSelected(FrameId pick) { return CtlCall(pick, &CColorPick::GetSelected); }
void GmColorPickSelect(FrameId pick, u32 index) { CtlCall(pick, &CColorPick::ClickSwatch, index); }
void GmColorPickSetColors(FrameId pick, const u32 * colors, u32 selected) {
    CtlCall(pick, &CColorPick::SetColors, colors, selected);
}
