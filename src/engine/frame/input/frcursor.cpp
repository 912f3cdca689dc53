// The pointer's picture: that of the frame under it, or one of the system's. The device draws it; where it cannot, a
// small model is drawn over everything. What is dragged is a frame that follows the pointer.
#include "engine/frame/draw/frmodel.h"
#include "engine/frame/frameint.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include <utility>

static constexpr u32 SIDE = 32;
static constexpr u32 HARDWARE_CURSOR = 0x40;  // of GR_METRIC_CAPS

struct FrameCursorArt {
    HGrTexture texture = nullptr;
    Coord2i hotSpot = {};

    FrameCursorArt() = default;
    FrameCursorArt(HGrTexture own, Coord2i point) : texture(own), hotSpot(point) {}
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

static FrameCursorArt s_system[FRAME_CURSORS];
static FrameCursor s_current = FRAME_CURSOR_ARROW;
static const Frame * s_owner;  // whose cursor is shown; none: the system's
static i32 s_shown;            // below 0: hidden
static bool s_isStale = true;  // another picture is to be shown
static bool s_isAwaited;       // it has still to come, or never will
static FrameCursorArt s_standIn;
static HGrModel s_model;  // where the device has no cursor of its own
static Frame * s_dragImage;
static Coord2f s_dragHotSpot;

// --- the built-in arrow

static constexpr const char * ARROW[] = {
    "#            ", "##           ", "#.#          ", "#..#         ", "#...#        ", "#....#       ",
    "#.....#      ", "#......#     ", "#.......#    ", "#........#   ", "#.........#  ", "#..........# ",
    "#......######", "#...#..#     ", "#..##..#     ", "#.#  #..#    ", "##   #..#    ", "#     #..#   ",
    "      #..#   ", "       #..#  ", "       ####  "};

static HGrTexture MakeArrow() {
    const ImgBits bits = GrImageAlloc(GR_FORMAT_ARGB8888, {SIDE, SIDE}, 1, nullptr);
    auto * pixels = reinterpret_cast<u32 *>(bits[0]);
    std::fill_n(pixels, SIDE * SIDE, 0u);
    for (u32 y = 0; y < ArrayLength(ARROW); ++y)
        for (u32 x = 0; ARROW[y][x]; ++x)
            if (ARROW[y][x] != ' ') pixels[y * SIDE + x] = ARROW[y][x] == '#' ? 0xFF000000 : 0xFFFFFFFF;
    return GrTextureCreate(bits, GR_FORMAT_ARGB8888, {SIDE, SIDE}, 1,
                           GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_ENABLE_MODIFICATION |
                               GR_TEXTURE_NO_MIPS);
}

static FrameCursorArt & SystemArt(FrameCursor cursor) {
    if (!s_system[cursor].texture) s_system[cursor] = {MakeArrow(), {0, 0}};
    return s_system[cursor];
}

static FrameCursorArt LoadArt(const char16_t * filename, Coord2i hotSpot) {
    return {GrTextureCreateFromFile(filename, GR_TEXTURE_ENABLE_MODIFICATION | GR_TEXTURE_NO_MIPS |
                                                  GR_TEXTURE_NO_DETAIL_REDUCTION),
            hotSpot};
}

// --- which one is shown

static FrameCursorArt & ShownArt() {
    if (!s_owner) return SystemArt(s_current);
    return s_owner->cursor ? *s_owner->cursor : SystemArt(FRAME_CURSOR_ARROW);
}

void FrameCursorShowOf(const Frame * frame) {
    if (std::exchange(s_owner, frame) != frame) s_isStale = true;
}

void FrameSelectSystemCursor(FrameCursor cursor) {
    if (std::exchange(s_current, cursor) != cursor && !s_owner) s_isStale = true;
}

static void GiveArt(Frame * frame, FrameCursorArt art) {
    if (frame->isDying) return;
    if (!frame->cursor) frame->cursor = new FrameCursorArt;
    *frame->cursor = std::move(art);
    if (frame == s_owner) s_isStale = true;
}

void FrameSetSystemCursorFile(FrameCursor cursor, const char16_t * filename, Coord2i hotSpot) {
    if (!VERIFY(cursor < FRAME_CURSORS && filename)) return;
    s_system[cursor] = LoadArt(filename, hotSpot);
    s_isStale = true;
}

void FrameSetCursor(FrameId id, FrameCursor cursor) {
    Frame * frame = FrameFromId(id);
    if (frame && VERIFY(cursor < FRAME_CURSORS)) GiveArt(frame, SystemArt(cursor));
}

void FrameSetCursorFile(FrameId id, const char16_t * filename, Coord2i hotSpot) {
    Frame * frame = FrameFromId(id);
    if (!frame || !VERIFY(filename)) return;
    GiveArt(frame, LoadArt(filename, hotSpot));
    FrameCursorShowOf(frame);
}

void FrameCursorBlendTexture(FrameId id, HGrTexture texture) {
    Frame * frame = FrameFromId(id);
    if (!frame || frame->isDying || !VERIFY(texture)) return;
    if (!frame->cursor) GiveArt(frame, SystemArt(FRAME_CURSOR_ARROW));
    GrTextureBlt(frame->cursor->texture, {0, 0}, texture, GR_BLT_ALPHA_BLEND);
    if (frame == s_owner) s_isStale = true;
}

void FrameCursorBlendFile(FrameId id, const char16_t * filename) {
    if (VERIFY(filename)) FrameCursorBlendTexture(id, LoadArt(filename, {}).texture);
}

static void DropArt(Frame * frame) {
    delete std::exchange(frame->cursor, nullptr);
    if (frame == s_owner) s_isStale = true;
}

void FrameClearCursor(FrameId id) {
    if (Frame * frame = FrameFromId(id)) DropArt(frame);
}

// --- showing it

void FrameShowCursor(bool show) {
    const bool wasShown = s_shown >= 0;
    s_shown += show ? 1 : -1;
    if (wasShown == (s_shown >= 0)) return;
    s_isStale = true;
    if (wasShown && !s_model && GrDeviceIsCreated()) GrDeviceSetCursor(nullptr, nullptr, {});
}

static HGrModel MakeModel(const FrameCursorArt & art) {
    const HGrMaterial material = FrameMaterialCreate(art.texture, GR_TEXOP_BLEND_ALPHA, 0);
    const f32 pixel = FrameGetPixelSize(), side = SIDE * pixel;
    const f32 x = -(static_cast<f32>(art.hotSpot.x) + 0.5f) * pixel;
    const f32 y = -(SIDE - 0.5f - static_cast<f32>(art.hotSpot.y)) * pixel;
    const HGrModel model = FrameModelQuad({x, y, x + side, y + side}, {}, material);
    HandleClose(material);
    return model;
}

void FrameCursorUpdate() {
    if (s_shown < 0 || (!s_isStale && !s_isAwaited)) return;
    const FrameCursorArt & wanted = ShownArt();
    const bool isThere = GrTextureHasImage(wanted.texture);
    if (!isThere && !s_isStale) return;
    s_isStale = false;
    s_isAwaited = !isThere;
    if (!isThere && !s_standIn.texture) s_standIn = {MakeArrow(), {0, 0}};
    const FrameCursorArt & art = isThere ? wanted : s_standIn;
    HandleCloseSafe(std::exchange(s_model, nullptr));
    if (GrDeviceGetMetric(nullptr, GR_METRIC_CAPS) & HARDWARE_CURSOR)
        GrDeviceSetCursor(nullptr, art.texture,
                          {static_cast<u32>(art.hotSpot.x), static_cast<u32>(art.hotSpot.y)});
    else
        s_model = MakeModel(art);
}

void FrameCursorDraw() {
    if (!s_model || s_shown < 0) return;
    const Coord2f at = FrameGetPointer();
    FramePushTransforms(FrameRoot(), FRAME_CLIP_OUTER);
    GrTransformTranslate(GR_TRANSFORM_VIEW, {at.x, at.y, 0});
    GrModelCaptureTransform(s_model);
    FramePopTransforms();
    GrDeviceDrawModels(nullptr, 1, &s_model, 0);
}

void FrameCursorOnScreenSize() { s_isStale = true; }

// --- what is dragged

bool FrameIsDragImage(const Frame * frame) {
    return frame->childCode == FRAME_CHILD_DRAG_IMAGE && frame->parent == FrameRoot();
}

void FrameCursorMove() {
    if (!s_dragImage) return;
    const Coord2f at = FrameGetPointer();
    FrameMove(s_dragImage->id, {at.x - s_dragHotSpot.x, at.y - s_dragHotSpot.y});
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
    const Coord2f at = FrameGetPointer();
    FrameSetRect(id, {at.x - hotSpot.x, at.y - hotSpot.y}, size);
    return id;
}

void FrameDragImageDestroy() {
    if (Frame * image = std::exchange(s_dragImage, nullptr)) FrameClose(image->id);
}

// --- what becomes of a frame

void FrameCursorOnDestroy(Frame * frame) {
    if (frame == s_dragImage) s_dragImage = nullptr;
    DropArt(frame);
    if (frame == s_owner) FrameCursorShowOf(nullptr);
    if (frame->parent) return;
    for (FrameCursorArt & art : s_system) art = {};  // the root went last
    s_standIn = {};
    HandleCloseSafe(std::exchange(s_model, nullptr));
    s_current = FRAME_CURSOR_ARROW;
    s_isStale = true;
}
