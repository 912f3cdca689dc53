/*
 * Draws the interface's skin art: whole images, regions, highlights, bands at a screen edge, and
 * cells from image lists. UiArtDraw chooses the engine call by how the art is cut and takes the
 * texture operation from MODES, a table that UiArtList::Open also uses. A UiArtList owns its image
 * list from Open to Close, and Draw needs it to be open. The free functions keep nothing between
 * calls.
 */
#include "qv/ui/uiart.h"
#include "base/archive/filepath.h"
#include "base/rtl/handle.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/model/grgeo.h"
#include <algorithm>
#include <utility>

// Indexed by UiArtMode, so the rows must stay in the order of that enumeration, and a new mode
// needs a row here.
static constexpr struct {
    GrTexOp texOp;
    u32 texFlags;
} MODES[] = {
    {GR_TEXOP_BLEND_ALPHA, 0},
    {GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_TINTED},
    {GR_TEXOP_ADD_BY_ALPHA, 0},
    {GR_TEXOP_MODULATE_2X, GR_TEXFLAG_DXTL},
};

void UiArtDrawPart(FrameId frame, const Rect2f & rect, const SkinArt & art, const FrameArtRegion & region,
                   FrameLayer layer, HGrModel * model) {
    const FilePath file(art.file);
    // Gives no texture operation or flags, so the modes of the table above do not apply to
    // regions.
    FrameContentAddArt(frame, rect, {file, art.dims}, region, layer, model);
}

void UiArtDraw(FrameId frame, const Rect2f & rect, const SkinArt & art, FrameLayer layer, UiArtMode mode,
               HGrModel * model) {
    const FilePath file(art.file);
    const FrameArt frameArt = {file, art.dims, MODES[mode].texOp, MODES[mode].texFlags};
    switch (art.cut) {
    case SkinCut::STRETCHED:
        FrameContentAddArt(frame, rect, frameArt, {{0, 0}, art.dims}, layer, model);
        return;
    case SkinCut::SLICED_THIRDS: FrameContentAddArtSlicedThirds(frame, rect, frameArt, layer, model); return;
    case SkinCut::SLICED_BORDERS: {
        // The size of a part serves as the border on both opposite sides: parts of 8 x 6 give
        // borders of 8, 6, 8 and 6.
        const f32 borderX = static_cast<f32>(art.partDims.x), borderY = static_cast<f32>(art.partDims.y);
        FrameContentAddArtSliced(frame, rect, frameArt, {borderX, borderY, borderX, borderY}, layer, model);
        return;
    }
    // These cuts draw nothing here. Cells are drawn through UiArtList, and a chosen region through
    // UiArtDrawPart.
    case SkinCut::CELLS:
    case SkinCut::CUSTOM: VERIFY(!"this art needs another function"); return;
    }
}

void UiArtDrawHighlight(FrameId frame, const Rect2f & rect, FrameLayer layer, const UiHighlight & highlight,
                        HGrModel * model) {
    constexpr f32 MARGIN = 2;
    // The binding goes by position, so swapping the two members of UiHighlight would silently swap
    // their meanings here.
    const auto & [isSelected, isHovered] = highlight;
    if (!isSelected && !isHovered) return;
    // At least one of the two is set at this point, so a row that is not hovered must be selected.
    const SkinArt & art = !isHovered   ? SKIN_ROW_SELECTED
                          : isSelected ? SKIN_ROW_HOVERED_SELECTED
                                       : SKIN_ROW_HOVERED;
    // The highlight extends past the row on every side: a row of 100 x 20 gets one of 104 x 24.
    UiArtDraw(frame, MathRectAdd(rect, {-MARGIN, -MARGIN, MARGIN, MARGIN}), art, layer, UI_ART_BLEND, model);
}

// --- bands at an edge of the screen

void UiArtDrawBottomBar(FrameId frame, f32 width, FrameLayer layer) {
    UiArtDraw(frame, {0, 0, width, static_cast<f32>(SKIN_BOTTOM_BAR.dims.y)}, SKIN_BOTTOM_BAR, layer);
}

// The image is the left end of the band. The right end mirrors it, and its last column is stretched between both.
void UiArtDrawGlow(FrameId frame, const Coord2f & size, FrameLayer layer) {
    constexpr f32 MAX_END_WIDTH = 384;
    const FilePath file(SKIN_GLOW_BAND.file);
    const HGrMaterial material = FrameArtMaterial({file, SKIN_GLOW_BAND.dims});
    if (!material) return;
    const f32 width = static_cast<f32>(SKIN_GLOW_BAND.dims.x),
              height = static_cast<f32>(SKIN_GLOW_BAND.dims.y);
    // A frame 1000 wide gets two ends of 384 and a middle of 232; one 600 wide gets two ends of
    // 300 that meet without a middle. The texture coordinates start half a texel inside the image,
    // so that filtering does not reach past its edge.
    const f32 endWidth = std::min(MAX_END_WIDTH, size.x / 2), uStart = 0.5f / width, uEnd = endWidth / width;
    // The band keeps the image's height and touches the edge at size.y.
    const f32 vStart = 0.5f / height, vSize = 1 - 2 * vStart, bottom = size.y - height;
    FrameContentAddMaterial(frame, {0, bottom, endWidth, size.y}, material,
                            {{uStart, vStart}, {uEnd - uStart, vSize}}, layer);
    // The middle stretches one column of the texture.
    if (size.x > 2 * endWidth)
        FrameContentAddMaterial(frame, {endWidth, bottom, size.x - endWidth, size.y}, material,
                                {{uEnd, vStart}, {0, vSize}}, layer);
    // The negative width mirrors the image: the coordinates run from uEnd back to uStart, so the
    // join matches the middle and the outer edge matches the left one.
    FrameContentAddMaterial(frame, {size.x - endWidth, bottom, size.x, size.y}, material,
                            {{uEnd, vStart}, {uStart - uEnd, vSize}}, layer);
    // The handle belongs to this function, so a return added between its creation and this line
    // would leak it.
    HandleClose(material);
}

// --- quads

HGrGeoset UiGeosetBuildQuad(const Coord2f & size, u32 uvSetCount, const FrameUvRect * uvRects) {
    constexpr u32 CORNERS = 4, MAX_UV_SETS = 8;
    static constexpr u16 INDICES[] = {0, 1, 2, 1, 3, 2};
    // Sized for the most sets: 4 corners of 3 + 2 * 8 = 19 values, 76 in all. With fewer sets the
    // corners are packed closer together and the rest stays unused.
    f32 vertices[CORNERS * (3 + 2 * MAX_UV_SETS)];
    if (!VERIFY(uvSetCount <= MAX_UV_SETS)) return nullptr;
    f32 * out = vertices;
    for (u32 corner = 0; corner < CORNERS; ++corner) {
        // Bit 0 of the corner means right and bit 1 means lower. Corner 0 is at (0, height) and
        // corner 3 at (width, 0), so the texture's vertical coordinate grows while y falls. Both
        // triangles in INDICES have the same winding.
        const f32 xFraction = corner & 1 ? 1.0f : 0.0f, yFraction = corner & 2 ? 1.0f : 0.0f;
        *out++ = size.x * xFraction;
        *out++ = size.y * (1 - yFraction);
        *out++ = 0;
        for (u32 i = 0; i < uvSetCount; ++i) {
            *out++ = uvRects[i].position.x + uvRects[i].size.x * xFraction;
            *out++ = uvRects[i].position.y + uvRects[i].size.y * yFraction;
        }
    }
    return GrGeosetCreate(
        {CORNERS, GR_FVF_POSITION | GR_FVF_TEXCOORDS(uvSetCount), vertices, ArrayLength(INDICES), INDICES});
}

SkinClose UiArtGetCloseCell(const FrameMsgDraw & draw) {
    // The pressed image needs the pointer over the button as well, so dragging away while holding
    // it shows the normal one.
    if (draw.hoveredElement != FRAME_ELEMENT_CLOSE) return SKIN_CLOSE_NORMAL;
    return draw.pressedElement == FRAME_ELEMENT_CLOSE ? SKIN_CLOSE_PRESSED : SKIN_CLOSE_HOVERED;
}

// --- images with cells

void UiArtList::Open() {
    // A second Open without Close would overwrite the handle and lose the first list.
    if (!VERIFY(!m_list)) return;
    FrameImageKind kind;
    // The blend mode keeps the defaults of FrameImageKind; the other modes take their values from
    // the table.
    if (m_mode != UI_ART_BLEND) kind = {.texOp = MODES[m_mode].texOp, .texFlags = MODES[m_mode].texFlags};
    m_list =
        FrameImageListCreateFromArt(kind, m_art.CellDims(), m_art.dims, FilePath(m_art.file), m_art.cells);
}

// Resetting the member allows the list to be opened again.
void UiArtList::Close() { HandleCloseSafe(std::exchange(m_list, nullptr)); }

void UiArtList::Draw(FrameId frame, const Rect2f & rect, u32 cell, FrameLayer layer, HGrModel * model) const {
    if (VERIFY(m_list)) FrameContentAddImage(frame, rect, m_list, cell, layer, model);
}
