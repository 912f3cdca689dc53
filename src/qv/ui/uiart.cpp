#include "qv/ui/uiart.h"
#include "base/archive/file.h"
#include "base/rtl/handle.h"
#include "engine/gr/grtypes.h"
#include <utility>

static constexpr u32 COLORED =
    GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_CONSTANT_COLOR | GR_TEXFLAG_CONSTANT_ALPHA;

static constexpr struct {
    u32 texOp;
    u32 texFlags;
} MODES[] = {
    {GR_TEXOP_BLEND_ALPHA, 0},
    {GR_TEXOP_BLEND_ALPHA, COLORED},
    {GR_TEXOP_ADD_BY_ALPHA, 0},
    {GR_TEXOP_MODULATE_2X, GR_TEXFLAG_DXTL},
};

UiArtFile::UiArtFile(u32 file) { FileIdToPath(file, m_name); }

void UiArtDrawPart(FrameId frame, const Rect2f & rect, const SkinArt & art, const FrameArtRegion & part,
                   FrameLayer layer, HGrModel * model) {
    const UiArtFile file(art.file);
    FrameContentAddArt(frame, rect, {file, art.dims}, part, layer, model);
}

void UiArtDraw(FrameId frame, const Rect2f & rect, const SkinArt & art, FrameLayer layer, UiArtMode mode,
               HGrModel * model) {
    const UiArtFile file(art.file);
    const FrameArt  drawn = {file, art.dims, MODES[mode].texOp, MODES[mode].texFlags};
    switch (art.cut) {
    case SkinCut::WHOLE: FrameContentAddArt(frame, rect, drawn, {{0, 0}, art.dims}, layer, model); return;
    case SkinCut::THIRDS: FrameContentAddArtSlicedThirds(frame, rect, drawn, layer, model); return;
    case SkinCut::BORDERS: {
        const f32 x = static_cast<f32>(art.part.x), y = static_cast<f32>(art.part.y);
        FrameContentAddArtSliced(frame, rect, drawn, {x, y, x, y}, layer, model);
        return;
    }
    case SkinCut::CELLS:
    case SkinCut::OWN: VERIFY(!"art that is drawn in another way"); return;
    }
}

void UiArtDrawHighlight(FrameId frame, const Rect2f & rect, FrameLayer layer, bool isSelected, bool isHot,
                        HGrModel * model) {
    constexpr f32 AROUND = 2;
    if (!isSelected && !isHot) return;
    const SkinArt & art = !isHot ? SKIN_ROW_SELECTED : isSelected ? SKIN_ROW_HOT_SELECTED : SKIN_ROW_HOT;
    UiArtDraw(frame, MathRectAdd(rect, {-AROUND, -AROUND, AROUND, AROUND}), art, layer, UI_ART_BLEND, model);
}

SkinClose UiArtCloseCell(const FrameMsgDraw & draw) {
    if (draw.track != FRAME_ELEMENT_CLOSE) return SKIN_CLOSE_NORMAL;
    return draw.click == FRAME_ELEMENT_CLOSE ? SKIN_CLOSE_PRESSED : SKIN_CLOSE_HOT;
}

// --- lists of cells

void UiArtList::Open() {
    if (!VERIFY(!m_list)) return;
    FrameImageKind kind;
    if (m_mode == UI_ART_COLORED) kind.texFlags = COLORED;
    m_list =
        FrameImageListCreateFromArt(kind, m_art.CellDims(), m_art.dims, UiArtFile(m_art.file), m_art.cells);
}

void UiArtList::Close() { HandleCloseSafe(std::exchange(m_list, nullptr)); }

void UiArtList::Draw(FrameId frame, const Rect2f & rect, u32 cell, FrameLayer layer, HGrModel * model) const {
    if (VERIFY(m_list)) FrameContentAddImage(frame, rect, m_list, cell, layer, model);
}
