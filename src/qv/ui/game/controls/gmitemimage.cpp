/*
 * Draws an item slot in layers: background in the rarity's colour, icon, badge, key label, count
 * and an overlay for its state. CItemImage holds what to show, and its setters clear the content
 * so that OnDraw runs again. If the icon's file is not there yet, OnDraw places a CDownloading
 * child on top, which polls for the file, fades out and notifies the control to redraw. The
 * helpers at the top hide whether the item is a real one or a row of a PvP table. The exported
 * functions only pass calls on to the control.
 */
#include "qv/ui/game/controls/gmitemimage.h"
#include "base/archive/file.h"
#include "base/rtl/owner.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grmodel.h"
#include "qv/composite/cps.h"
#include "qv/const/constitem.h"
#include "qv/item/itcli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/panels/gmtipitem.h"
#include "qv/ui/shared/uiicon.h"
#include "qv/ui/uiart.h"
#include <algorithm>

// --- data of the item

namespace {

struct ItemIcon {
    u32 file = 0;
    u32 flags = 0;
};

ItemIcon GetItemIcon(const GmItemImage & image) {
    ItemIcon icon;
    // For the PvP types, image.item is the number of a row in their table.
    switch (image.type) {
    case GM_ITEM_IMAGE_ITEM: {
        const ItemData itemData = ItemCliGetData(image.item);
        icon = {itemData.file, itemData.flags};
        break;
    }
    case GM_ITEM_IMAGE_PVP_ITEM: {
        const ConstPvpItem & pvpItem = ConstItemPvpGetItem(image.item);
        icon = {pvpItem.file, pvpItem.flags};
        break;
    }
    case GM_ITEM_IMAGE_PVP_UNLOCK: {
        const ConstPvpUnlock & unlock = ConstItemPvpGetUnlock(image.item);
        icon = {unlock.file, unlock.flags};
        break;
    }
    case GM_ITEM_IMAGE_TYPES: break;
    }
    // For composite items the data does not name the icon's own file, so it is translated before
    // the file is looked up.
    if (icon.flags & ITEM_COMPOSITE) icon.file = CpsGetCompositeFile(icon.file);
    return icon;
}

bool IsIconDownloaded(const GmItemImage & image) {
    const u32 file = GetItemIcon(image).file;
    // An item without a file counts as not downloaded, which also keeps file 0 from being looked
    // up.
    return file && FileExists(nullptr, file, CPS_ICON_STREAM);
}

// The caller owns the returned texture and must close it; DrawIcon does so through HandleOwner.
// Null means that there is nothing to draw.
HGrTexture GetIconTexture(const GmItemImage & image) {
    switch (image.type) {
    case GM_ITEM_IMAGE_ITEM: return UiIconGetItemTexture(image.item);
    case GM_ITEM_IMAGE_PVP_ITEM: return UiIconGetPvpTexture(image.item, image.color);
    case GM_ITEM_IMAGE_PVP_UNLOCK: return UiIconGetUnlockTexture(image.item);
    case GM_ITEM_IMAGE_TYPES: break;
    }
    return nullptr;
}

// The first entry whose flags are all set wins, so the order of the table is the priority. A
// protected PvP item is red, a protected one without the PvP flag is green, and a rare item that
// is also uncommon is purple. White leaves the background untinted and is also used when the
// player has turned rarity colours off.
u32 GetRarityColor(u32 flags) {
    constexpr u32 RED = 0xFFED1C24, GREEN = 0xFF00FF00, PURPLE = 0xFFAF78FF, GOLD = 0xFFFFD232;
    constexpr struct {
        u32 requiredFlags, color;
    } COLORS[] = {{ITEM_IS_PVP | ITEM_IS_PROTECTED, RED},
                  {ITEM_IS_PROTECTED, GREEN},
                  {ITEM_IS_UNCOMMON, PURPLE},
                  {ITEM_IS_RARE, GOLD}};
    if (!PrefGetFlag(PREF_FLAG_BAGS_RARITY)) return UI_WHITE;
    for (const auto & rarity : COLORS)
        if ((flags & rarity.requiredFlags) == rarity.requiredFlags) return rarity.color;
    return UI_WHITE;
}

// --- download of the icon

struct IconDownloaded {};

// Covers the slot while the icon is missing. After fading out it stays as a transparent child,
// until SetItem destroys it.
class CDownloading final : public UiCtlInstance {
private:
    static constexpr f32 CHECK_SECONDS = 0.1f, FADE_SECONDS = 0.75f;
    static constexpr u32 TIMER_CHECK = 0;

    void OnCreate(FrameParam image) override {
        if (!VERIFY(image.Is<GmItemImage>())) return;
        // Keeps its own copy, because the timer needs the image long after creation.
        m_image = *image.As<GmItemImage>();
        // The cover lies above the slot and would otherwise take the mouse from it.
        FrameIgnoreMouse(Id());
        FrameSetTimer(Id(), TIMER_CHECK, CHECK_SECONDS);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.clientRect, GM_ART_ITEM_LOADING, FRAME_LAYER_BACKGROUND);
    }
    void OnTimer(const FrameMsgTimer &) override {
        // The timer is set again only after a failed check, so polling ends as soon as the file
        // exists.
        if (!IsIconDownloaded(m_image)) return FrameSetTimer(Id(), TIMER_CHECK, CHECK_SECONDS);
        // Must come before the notification: the parent then redraws and asks for the texture
        // again, and an outdated cached one would be drawn once more.
        if (m_image.type == GM_ITEM_IMAGE_ITEM) UiIconInvalidateItem(m_image.item);
        FrameFadeOpacity(Id(), 1, 0, FADE_SECONDS);
        Notify(IconDownloaded{});
    }

    GmItemImage m_image;
};

// --- control

class CItemImage final : public UiCtlInstance {
public:
    static void OnClassInit() {
        for (UiArtList * list : ART_LISTS) list->Open();
    }
    static void OnClassShutdown() {
        for (UiArtList * list : ART_LISTS) list->Close();
    }

    void SetItem(u32 item, GmItemImageType type, u32 color);
    u32 GetItem() const { return m_image.item; }
    void SetCount(u32 count) {
        m_count = count;
        FrameContentClear(Id());
    }
    u32 GetCount() const {
        // A count that was set explicitly has priority. Otherwise the quantity comes from the
        // inventory at the time of the call, which works only for real items; PvP types and empty
        // slots give 0.
        return m_count != GM_ITEM_IMAGE_STACK_COUNT                 ? m_count
               : m_image.item && m_image.type == GM_ITEM_IMAGE_ITEM ? ItemCliGetQuantity(m_image.item)
                                                                    : 0;
    }
    void SetFlags(GmItemImageFlags flags) {
        constexpr u32 TIP_FLAGS = GM_ITEM_IMAGE_FADED | GM_ITEM_IMAGE_NO_TIP | GM_ITEM_IMAGE_TIP_BESIDE;
        // The exclusive or leaves just the bits that differ, so switching the highlight, for
        // instance, redraws the slot without setting up the tip again.
        const u32 changed = std::exchange(m_image.flags, flags) ^ flags;
        if (changed & TIP_FLAGS) RefreshTip();
        FrameContentClear(Id());
    }
    void SetKey(u32 key) {
        m_key = key;
        FrameContentClear(Id());
    }
    void SetSize(const Coord2f & size) {
        m_size = size;
        FrameRecalcSize(Id());
    }

private:
    // Must stay clear of the codes that derived classes give their own children.
    static constexpr u32 CHILD_DOWNLOADING = 0x20000;  // above the child codes of derived classes
    // reference height for the rectangles of badges, digits and keys
    static constexpr f32 REFERENCE_HEIGHT = 57.6f;

    static inline UiArtList s_backgrounds{GM_ART_ITEM_BACKGROUND, UI_ART_COLORED},
        s_overlays{GM_ART_ITEM_OVERLAY}, s_digits{GM_ART_ITEM_DIGITS}, s_keys{GM_ART_KEYS};
    static constexpr UiArtList * ART_LISTS[] = {&s_backgrounds, &s_overlays, &s_digits, &s_keys};

    void OnCreate(FrameParam param) override;
    void OnMeasure(FrameMsgMeasure & msg) override {
        if (CallBaseProc()) msg.size = m_size;
    }
    void OnSize(const FrameMsgSize & msg) override {
        // The cover has been given the slot's size and must follow when the slot changes.
        if (Child(CHILD_DOWNLOADING)) FrameSetRect(Child(CHILD_DOWNLOADING), {0, 0}, msg.size);
        FrameContentClear(Id());
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.Is<IconDownloaded>()) FrameContentClear(Id());
    }
    void OnDraw(const FrameMsgDraw & draw) override;
    void DrawBackground(const Rect2f & rect);
    void DrawIcon(const Rect2f & rect);
    void DrawCount(const FrameMsgDraw & draw, u32 count);
    Rect2f ScaleRect(const FrameMsgDraw & draw, const Rect2f & rect) const {
        // Both axes are scaled by the height, so badges and digits keep their proportions in a
        // slot of another shape. At a height of 28.8 the scale is 0.5, and {22, -2, 54, 30}
        // becomes {11, -1, 27, 15}.
        const f32 scale = draw.size.y / REFERENCE_HEIGHT;
        return {rect.x0 * scale, rect.y0 * scale, rect.x1 * scale, rect.y1 * scale};
    }
    void RefreshTip();
    void SetTip();

    GmItemImage m_image;
    u32 m_count = GM_ITEM_IMAGE_STACK_COUNT;
    u32 m_key = 0;
    Coord2f m_size = {1, 1};
};

}  // namespace

void CItemImage::OnCreate(FrameParam param) {
    // The parameter is optional; without it the defaults of GmItemImage apply and the slot is
    // empty.
    if (const auto * params = param.As<GmItemImage>()) m_image = *params;
}

void CItemImage::SetItem(u32 item, GmItemImageType type, u32 color) {
    // The flags survive a change of item, as do count and key, which are stored outside m_image.
    m_image = {.flags = m_image.flags, .color = color, .item = item, .type = type};
    // A PvP row without an icon file is shown as an empty slot. Otherwise the cover would wait for
    // a file that cannot arrive.
    if (item && type == GM_ITEM_IMAGE_PVP_ITEM && !GetItemIcon(m_image).file) m_image.item = 0;
    // An existing cover polls for the previous item; without it, the next OnDraw can create one
    // for the new item.
    DestroyChild(CHILD_DOWNLOADING);
    FrameContentClear(Id());
    RefreshTip();
}

void CItemImage::RefreshTip() {
    if (m_image.flags & (GM_ITEM_IMAGE_FADED | GM_ITEM_IMAGE_NO_TIP)) return;
    if (!m_image.item) return FrameClearTip(Id());
    SetTip();
    if (m_image.flags & GM_ITEM_IMAGE_TIP_BESIDE)
        FrameSetTipPlacement(Id(), FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_RIGHT | FRAME_TIP_BOTTOM);
    else
        FrameSetTipPlacement(Id(), FRAME_TIP_TOP | FRAME_TIP_RIGHT, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM);
}

void CItemImage::SetTip() {
    // Indexed by the image type, so the order must match GmItemImageType.
    constexpr FrameProc TIP_PROCS[] = {GmTipItemProc, GmTipItemPvpProc, GmTipItemUnlockProc};
    const GmTipItem tip = {m_image.item};
    // Keeps GM_ITEM_IMAGE_TYPES, which is a count and not a type, from reading past the end of the
    // table.
    if (m_image.type >= GM_ITEM_IMAGE_TYPES) return;
    FrameSetTip(Id(), FRAME_STYLE_NONE, TIP_PROCS[m_image.type], &tip, sizeof tip);
}

// --- drawing

void CItemImage::OnDraw(const FrameMsgDraw & draw) {
    // Rectangles in units of REFERENCE_HEIGHT, converted by ScaleRect. The key label reaches 2
    // units beyond the lower edge.
    constexpr Rect2f KEY_RECT = {22, -2, 54, 30}, SMALL_BADGE_RECT = {28, 4, 48, 24},
                     LARGE_BADGE_RECT = {20, 0, 52, 32};
    constexpr u32 BADGE_CELL = 11;
    const Rect2f & slotRect = draw.clientRect;
    // A request can cover some layers only, so every part checks for its own layer before it
    // draws.
    if (draw.Has(FRAME_LAYER_BACKGROUND_2) && !(m_image.flags & GM_ITEM_IMAGE_NO_BACKGROUND))
        DrawBackground(slotRect);
    if (draw.Has(FRAME_LAYER_FACE)) {
        // Several flags can be set at once; inactive hides faded, and faded hides the highlight.
        const u32 overlay = m_image.flags & GM_ITEM_IMAGE_INACTIVE    ? GM_ITEM_OVERLAY_INACTIVE
                            : m_image.flags & GM_ITEM_IMAGE_FADED     ? GM_ITEM_OVERLAY_FADED
                            : m_image.flags & GM_ITEM_IMAGE_HIGHLIGHT ? GM_ITEM_OVERLAY_HIGHLIGHT
                                                                      : GM_ITEM_OVERLAY;
        s_overlays.Draw(Id(), slotRect, overlay, FRAME_LAYER_FACE);
    }
    // An empty slot consists of background and overlay only; everything below needs an item.
    if (!m_image.item) return;
    if (draw.Has(FRAME_LAYER_BACKGROUND_3)) DrawIcon(slotRect);
    if (draw.Has(FRAME_LAYER_IMAGE)) {
        if (m_image.flags & GM_ITEM_IMAGE_LARGE_BADGE)
            UiArtDraw(Id(), ScaleRect(draw, LARGE_BADGE_RECT), GM_ART_ITEM_BADGE, FRAME_LAYER_IMAGE);
        else if (m_image.flags & GM_ITEM_IMAGE_BADGE)
            s_digits.Draw(Id(), ScaleRect(draw, SMALL_BADGE_RECT), BADGE_CELL, FRAME_LAYER_IMAGE);
        // Key 0 means that none was set. Keys without a cell in the label art are not drawn
        // either.
        if (const u32 label = m_key ? GmKeyGetLabelCell(m_key) : GM_KEY_NO_LABEL; label != GM_KEY_NO_LABEL)
            s_keys.Draw(Id(), ScaleRect(draw, KEY_RECT), label, FRAME_LAYER_IMAGE);
    }
    if (draw.Has(FRAME_LAYER_TEXT) && m_image.flags & GM_ITEM_IMAGE_COUNT) DrawCount(draw, GetCount());
    // The check runs on drawing, so only slots that are actually drawn start to poll. An existing
    // cover, even a faded one, prevents a second.
    if (Child(CHILD_DOWNLOADING) || IsIconDownloaded(m_image)) return;
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_DOWNLOADING,
                              UiCtlInstanceProc<CDownloading>, &m_image),
                  FRAME_DEPTH_ABOVE);
}

void CItemImage::DrawBackground(const Rect2f & rect) {
    // Dragged takes priority over inactive. Only the plain background is tinted by rarity below,
    // so these two states keep their own look.
    const u32 background = m_image.flags & GM_ITEM_IMAGE_DRAGGED    ? GM_ITEM_BACKGROUND_DRAGGED
                           : m_image.flags & GM_ITEM_IMAGE_INACTIVE ? GM_ITEM_BACKGROUND_INACTIVE
                                                                    : GM_ITEM_BACKGROUND;
    HGrModel model = nullptr;
    // Drawing hands back a model so that its colour can be changed. The handle belongs to this
    // function, hence the HandleClose at the end; it stays null if nothing was drawn.
    s_backgrounds.Draw(Id(), rect, background, FRAME_LAYER_BACKGROUND_2, &model);
    if (!model) return;
    if (m_image.item && background == GM_ITEM_BACKGROUND)
        GrModelSetColor(model, GetRarityColor(GetItemIcon(m_image).flags));
    HandleClose(model);
}

void CItemImage::DrawIcon(const Rect2f & rect) {
    // Only the left 52 of 64 parts of the texture's width are used, about 81 percent.
    constexpr FrameUvRect USED_UV_RECT = {{0, 0}, {52.0f / 64, 1}};
    // The alpha of 0xC0 leaves the icon about 75 percent opaque.
    constexpr u32 FADED_COLOR = 0xC0FFFFFF;
    // The generic picture needs no texture of the item, so none is requested.
    if (m_image.flags & GM_ITEM_IMAGE_GENERIC)
        return UiArtDraw(Id(), rect, GM_ART_ITEM_GENERIC, FRAME_LAYER_BACKGROUND_3);
    // The owners close texture and material on every way out, including the early returns; the
    // model has no owner and is closed by hand.
    const HandleOwner<HGrTexture> texture(GetIconTexture(m_image));
    if (!texture) return;
    const HandleOwner<HGrMaterial> material(
        FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_TINTED));
    HGrModel model = nullptr;
    FrameContentAddMaterial(Id(), rect, material, USED_UV_RECT, FRAME_LAYER_BACKGROUND_3, &model);
    if (!model) return;
    if (m_image.flags & GM_ITEM_IMAGE_FADED) GrModelSetColor(model, FADED_COLOR);
    HandleClose(model);
}

void CItemImage::DrawCount(const FrameMsgDraw & draw, u32 count) {
    constexpr u32 MAX_COUNT = 9999;
    constexpr f32 DIGIT_ADVANCE = 12, DIGIT_SIZE = 20, BOTTOM_Y = 40;
    // A single item shows no number.
    if (count < 2) return;
    // The loop below starts at the thousands, so larger counts are shown as 9999.
    count = std::min(count, MAX_COUNT);
    f32 x = 0;
    // Places above the number's first digit are skipped, while zeros inside it are kept, because
    // the whole count is compared. For 105, the 1000 is skipped, then 1, 0 and 5 are drawn at x =
    // 0, 12 and 24.
    for (u32 placeValue = 1000; placeValue; placeValue /= 10) {
        if (count < placeValue) continue;
        s_digits.Draw(Id(), ScaleRect(draw, {x, BOTTOM_Y, x + DIGIT_SIZE, BOTTOM_Y + DIGIT_SIZE}),
                      count / placeValue % 10, FRAME_LAYER_TEXT);
        // The advance is smaller than the digit's size, so neighbouring cells overlap by 8 units.
        x += DIGIT_ADVANCE;
    }
}

void GmItemImageProc(const FrameMsg & msg) { UiCtlInstanceProc<CItemImage>(msg); }

void GmItemImageSetItem(FrameId image, u32 item, GmItemImageType type, u32 color) {
    CtlCall(image, &CItemImage::SetItem, item, type, color);
}
u32 GmItemImageGetItem(FrameId image) { return CtlCall(image, &CItemImage::GetItem); }
void GmItemImageSetFlags(FrameId image, GmItemImageFlags flags) {
    CtlCall(image, &CItemImage::SetFlags, flags);
}
void GmItemImageSetKey(FrameId image, u32 key) { CtlCall(image, &CItemImage::SetKey, key); }
void GmItemImageSetSize(FrameId image, const Coord2f & size) { CtlCall(image, &CItemImage::SetSize, size); }
// Passing GM_ITEM_IMAGE_STACK_COUNT returns to the quantity of the item itself. The number appears
// only with the flag GM_ITEM_IMAGE_COUNT.
void GmItemImageSetCount(FrameId image, u32 count) { CtlCall(image, &CItemImage::SetCount, count); }
u32 GmItemImageGetCount(FrameId image) { return CtlCall(image, &CItemImage::GetCount); }
