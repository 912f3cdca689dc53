// The cursor: either the one of the frame under the pointer, or a system cursor. The device shows it. Without a
// hardware cursor, it is a model that is drawn on top of everything. The drag image is a frame that follows the
// pointer.
#include "engine/frame/draw/frmodel.h"
#include "engine/frame/frameint.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include <utility>

static constexpr u32 CURSOR_SIZE = 32;

struct FrameCursorArt {
    HGrTexture texture = nullptr;
    Coord2i hotSpot = {};

    FrameCursorArt() = default;
    FrameCursorArt(HGrTexture cursorTexture, Coord2i point) : texture(cursorTexture), hotSpot(point) {}
    FrameCursorArt(const FrameCursorArt & other)
        : texture(other.texture ? GrTextureDuplicate(other.texture) : nullptr), hotSpot(other.hotSpot) {}
    FrameCursorArt(FrameCursorArt && other) noexcept
        : texture(std::exchange(other.texture, nullptr)), hotSpot(other.hotSpot) {}
    FrameCursorArt & operator=(FrameCursorArt other) noexcept {
        std::swap(texture, other.texture);
        hotSpot = other.hotSpot;
        return *this;
    }
    ~FrameCursorArt() { HandleCloseSafe(texture); }
};

static FrameCursorArt s_systemCursors[FRAME_CURSORS];
static FrameCursor s_currentSystemCursor = FRAME_CURSOR_ARROW;
static const Frame * s_cursorFrame;  // the frame whose cursor is shown; null: a system cursor
static i32 s_cursorShowCount;        // the cursor is hidden while this is negative
static bool s_isCursorDirty = true;  // the cursor has changed
static bool s_isImageLoading;        // the file is still loading, or could not be loaded
static FrameCursorArt s_placeholder;
static HGrModel s_softwareCursor;  // null if the device has a hardware cursor
static Frame * s_dragImage;
static Coord2f s_dragHotSpot;

// --- default arrow

static constexpr const char * ARROW[] = {
    "#            ", "##           ", "#.#          ", "#..#         ", "#...#        ", "#....#       ",
    "#.....#      ", "#......#     ", "#.......#    ", "#........#   ", "#.........#  ", "#..........# ",
    "#......######", "#...#..#     ", "#..##..#     ", "#.#  #..#    ", "##   #..#    ", "#     #..#   ",
    "      #..#   ", "       #..#  ", "       ####  "};

static HGrTexture CreateArrowTexture() {
    const ImgBits bits = GrImageAlloc(GR_FORMAT_ARGB8888, {CURSOR_SIZE, CURSOR_SIZE}, 1);
    auto * pixels = reinterpret_cast<u32 *>(bits[0]);
    std::fill_n(pixels, CURSOR_SIZE * CURSOR_SIZE, 0u);
    for (u32 y = 0; y < ArrayLength(ARROW); ++y)
        for (u32 x = 0; ARROW[y][x]; ++x)
            if (ARROW[y][x] != ' ') pixels[y * CURSOR_SIZE + x] = ARROW[y][x] == '#' ? GR_BLACK : GR_WHITE;
    return GrTextureCreate(bits, GR_FORMAT_ARGB8888, {CURSOR_SIZE, CURSOR_SIZE}, 1,
                           GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_ENABLE_MODIFICATION |
                               GR_TEXTURE_NO_MIPS);
}

static FrameCursorArt & GetSystemCursorArt(FrameCursor cursor) {
    if (!s_systemCursors[cursor].texture) s_systemCursors[cursor] = {CreateArrowTexture(), {0, 0}};
    return s_systemCursors[cursor];
}

static FrameCursorArt LoadCursorArt(const char16_t * filename, Coord2i hotSpot) {
    return {GrTextureCreateFromFile(filename, GR_TEXTURE_ENABLE_MODIFICATION | GR_TEXTURE_NO_MIPS |
                                                  GR_TEXTURE_NO_DETAIL_REDUCTION),
            hotSpot};
}

// --- selection of the cursor

static FrameCursorArt & GetShownCursorArt() {
    if (!s_cursorFrame) return GetSystemCursorArt(s_currentSystemCursor);
    return s_cursorFrame->cursor ? *s_cursorFrame->cursor : GetSystemCursorArt(FRAME_CURSOR_ARROW);
}

void FrameCursorShowFor(const Frame * frame) {
    if (std::exchange(s_cursorFrame, frame) != frame) s_isCursorDirty = true;
}

void FrameSelectSystemCursor(FrameCursor cursor) {
    if (std::exchange(s_currentSystemCursor, cursor) != cursor && !s_cursorFrame) s_isCursorDirty = true;
}

static void SetCursorArt(Frame * frame, FrameCursorArt art) {
    if (frame->isTearingDown) return;
    if (!frame->cursor) frame->cursor = new FrameCursorArt;
    *frame->cursor = std::move(art);
    if (frame == s_cursorFrame) s_isCursorDirty = true;
}

void FrameSetSystemCursorFile(FrameCursor cursor, const char16_t * filename, Coord2i hotSpot) {
    if (!VERIFY(cursor < FRAME_CURSORS && filename)) return;
    s_systemCursors[cursor] = LoadCursorArt(filename, hotSpot);
    s_isCursorDirty = true;
}

void FrameSetCursor(FrameId id, FrameCursor cursor) {
    Frame * frame = FrameFromId(id);
    if (frame && VERIFY(cursor < FRAME_CURSORS)) SetCursorArt(frame, GetSystemCursorArt(cursor));
}

void FrameSetCursorFile(FrameId id, const char16_t * filename, Coord2i hotSpot) {
    Frame * frame = FrameFromId(id);
    if (!frame || !VERIFY(filename)) return;
    SetCursorArt(frame, LoadCursorArt(filename, hotSpot));
    FrameCursorShowFor(frame);
}

void FrameCursorBlendTexture(FrameId id, HGrTexture texture) {
    Frame * frame = FrameFromId(id);
    if (!frame || frame->isTearingDown || !VERIFY(texture)) return;
    if (!frame->cursor) SetCursorArt(frame, GetSystemCursorArt(FRAME_CURSOR_ARROW));
    GrTextureBlt(frame->cursor->texture, {0, 0}, texture, GR_BLT_ALPHA_BLEND);
    if (frame == s_cursorFrame) s_isCursorDirty = true;
}

void FrameCursorBlendFile(FrameId id, const char16_t * filename) {
    if (VERIFY(filename)) FrameCursorBlendTexture(id, LoadCursorArt(filename, {}).texture);
}

static void RemoveCursorArt(Frame * frame) {
    delete std::exchange(frame->cursor, nullptr);
    if (frame == s_cursorFrame) s_isCursorDirty = true;
}

void FrameClearCursor(FrameId id) {
    if (Frame * frame = FrameFromId(id)) RemoveCursorArt(frame);
}

// --- display

void FrameShowCursor(bool show) {
    const bool wasShown = s_cursorShowCount >= 0;
    s_cursorShowCount += show ? 1 : -1;
    if (wasShown == (s_cursorShowCount >= 0)) return;
    s_isCursorDirty = true;
    if (wasShown && !s_softwareCursor && GrDeviceIsCreated())
        GrDeviceSetCursor(GR_DEFAULT_DEVICE, nullptr, {});
}

static HGrModel CreateCursorModel(const FrameCursorArt & art) {
    const HGrMaterial material = FrameMaterialCreate(art.texture, GR_TEXOP_BLEND_ALPHA);
    const f32 pixelSize = FrameGetPixelSize(), size = CURSOR_SIZE * pixelSize;
    const f32 x = -(static_cast<f32>(art.hotSpot.x) + 0.5f) * pixelSize;
    const f32 y = -(CURSOR_SIZE - 0.5f - static_cast<f32>(art.hotSpot.y)) * pixelSize;
    const HGrModel model = FrameModelCreateQuad({x, y, x + size, y + size}, {}, material);
    HandleClose(material);
    return model;
}

void FrameCursorUpdate() {
    if (s_cursorShowCount < 0 || (!s_isCursorDirty && !s_isImageLoading)) return;
    const FrameCursorArt & requestedArt = GetShownCursorArt();
    const bool isLoaded = GrTextureHasImage(requestedArt.texture);
    if (!isLoaded && !s_isCursorDirty) return;
    s_isCursorDirty = false;
    s_isImageLoading = !isLoaded;
    if (!isLoaded && !s_placeholder.texture) s_placeholder = {CreateArrowTexture(), {0, 0}};
    const FrameCursorArt & art = isLoaded ? requestedArt : s_placeholder;
    HandleCloseSafe(std::exchange(s_softwareCursor, nullptr));
    if (GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CAPS) & GR_CAP_HARDWARE_CURSOR)
        GrDeviceSetCursor(GR_DEFAULT_DEVICE, art.texture,
                          {static_cast<u32>(art.hotSpot.x), static_cast<u32>(art.hotSpot.y)});
    else
        s_softwareCursor = CreateCursorModel(art);
}

void FrameCursorDraw() {
    if (!s_softwareCursor || s_cursorShowCount < 0) return;
    const Coord2f pointer = FrameGetPointer();
    FramePushTransforms(FrameRoot(), FRAME_CLIP_OUTER);
    GrTransformTranslate(GR_TRANSFORM_VIEW, {pointer.x, pointer.y, 0});
    GrModelCaptureTransform(s_softwareCursor);
    FramePopTransforms();
    GrDeviceDrawModels(GR_DEFAULT_DEVICE, 1, &s_softwareCursor);
}

void FrameCursorOnScreenSizeChange() { s_isCursorDirty = true; }

// --- drag image

bool FrameIsDragImage(const Frame * frame) {
    return frame->childCode == FRAME_CHILD_DRAG_IMAGE && frame->parent == FrameRoot();
}

void FrameDragImageMove() {
    if (!s_dragImage) return;
    const Coord2f pointer = FrameGetPointer();
    FrameMove(s_dragImage->id, {pointer.x - s_dragHotSpot.x, pointer.y - s_dragHotSpot.y});
}

FrameId FrameDragImageCreate(u32 styles, FrameProc proc, FrameParam createParam, const Coord2f & size,
                             const Coord2f & hotSpot) {
    if (!VERIFY(proc && !s_dragImage)) return FRAME_NONE;
    const FrameId id =
        FrameCreate(FRAME_ROOT, styles | FRAME_STYLE_POPUP, FRAME_CHILD_DRAG_IMAGE, proc, createParam);
    if (!id) return FRAME_NONE;
    FrameIgnoreMouse(id);
    s_dragImage = FrameFind(id);
    s_dragHotSpot = hotSpot;
    const Coord2f pointer = FrameGetPointer();
    FrameSetRect(id, {pointer.x - hotSpot.x, pointer.y - hotSpot.y}, size);
    return id;
}

void FrameDragImageDestroy() {
    if (Frame * image = std::exchange(s_dragImage, nullptr)) FrameClose(image->id);
}

// --- destruction

void FrameCursorOnDestroy(Frame * frame) {
    if (frame == s_dragImage) s_dragImage = nullptr;
    RemoveCursorArt(frame);
    if (frame == s_cursorFrame) FrameCursorShowFor(nullptr);
    if (frame->parent) return;
    for (FrameCursorArt & art : s_systemCursors) art = {};  // the root is destroyed last
    s_placeholder = {};
    HandleCloseSafe(std::exchange(s_softwareCursor, nullptr));
    s_currentSystemCursor = FRAME_CURSOR_ARROW;
    s_isCursorDirty = true;
}
