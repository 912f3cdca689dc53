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
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/panels/gmtipitem.h"
#include "qv/ui/shared/uiicon.h"
#include "qv/ui/uiart.h"
#include <algorithm>

// --- what is shown: its file, and what its flags say

namespace {

struct Source {
    u32 file = 0;
    u32 flags = 0;
};

Source SourceOf(const GmItemImage & item) {
    Source source;
    switch (item.type) {
    case GM_ITEM_IMAGE_ITEM: {
        const ItemData data = ItemCliGetData(item.item);
        source = {data.file, data.flags};
        break;
    }
    case GM_ITEM_IMAGE_PVP_ITEM: {
        const ConstPvpItem & row = ConstItemPvpGetItem(item.item);
        source = {row.file, row.flags};
        break;
    }
    case GM_ITEM_IMAGE_PVP_UNLOCK: {
        const ConstPvpUnlock & row = ConstItemPvpGetUnlock(item.item);
        source = {row.file, row.flags};
        break;
    }
    case GM_ITEM_IMAGE_TYPES: break;
    }
    if (source.flags & ITEM_COMPOSITE) source.file = CpsGetCompositeFile(source.file);
    return source;
}

bool IsThere(const GmItemImage & item) {
    const u32 file = SourceOf(item).file;
    return file && FileExists(nullptr, file, CPS_ICON_STREAM);
}

HGrTexture TextureOf(const GmItemImage & item) {
    switch (item.type) {
    case GM_ITEM_IMAGE_ITEM: return UiIconGetItemTexture(item.item);
    case GM_ITEM_IMAGE_PVP_ITEM: return UiIconGetPvpTexture(item.item, item.color);
    case GM_ITEM_IMAGE_PVP_UNLOCK: return UiIconGetUnlockTexture(item.item);
    case GM_ITEM_IMAGE_TYPES: break;
    }
    return nullptr;
}

u32 RarityColor(u32 flags) {
    constexpr u32 PLAIN = 0xFFFFFFFF;
    constexpr struct {
        u32 all, color;
    } COLORS[] = {
        {0x10000010, 0xFFED1C24}, {0x10, 0xFF00FF00}, {0x400000, 0xFFAF78FF}, {0x20000, 0xFFFFD232}};
    if (!PrefGetFlag(PREF_FLAG_BAGS_RARITY)) return PLAIN;
    for (const auto & row : COLORS)
        if ((flags & row.all) == row.all) return row.color;
    return PLAIN;
}

// --- while its file is on the way

struct HasCome {};

class CWaiting final : public UiCtlInstance {
private:
    static constexpr f32 LOOK_SECONDS = 0.1f, FADE_SECONDS = 0.75f;

    void OnCreate(FrameParam item) override {
        if (!VERIFY(item.Is<GmItemImage>())) return;
        m_item = *item.As<GmItemImage>();
        FrameIgnoreMouse(Id());
        FrameSetTimer(Id(), 0, LOOK_SECONDS);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.client, GM_ART_ITEM_LOADING, FRAME_LAYER_BACKGROUND);
    }
    void OnTimer(const FrameMsgTimer &) override {
        if (!IsThere(m_item)) return FrameSetTimer(Id(), 0, LOOK_SECONDS);
        if (m_item.type == GM_ITEM_IMAGE_ITEM) UiIconInvalidateItem(m_item.item);
        FrameFadeOpacity(Id(), 1, 0, FADE_SECONDS);
        Notify(HasCome{});
    }

    GmItemImage m_item;
};

// --- the image

class CItemImage final : public UiCtlInstance {
public:
    static void OnClassInit() {
        for (UiArtList * list : LISTS) list->Open();
    }
    static void OnClassShutdown() {
        for (UiArtList * list : LISTS) list->Close();
    }

    void SetItem(u32 item, GmItemImageType type, u32 color);
    u32 Item() const { return m_shown.item; }
    void SetCount(u32 count) {
        m_count = count;
        FrameContentClear(Id());
    }
    u32 Count() const {
        return m_count != GM_ITEM_IMAGE_STACK_COUNT                 ? m_count
               : m_shown.item && m_shown.type == GM_ITEM_IMAGE_ITEM ? ItemCliGetQuantity(m_shown.item)
                                                                    : 0;
    }
    void SetFlags(GmItemImageFlags flags) {
        constexpr u32 TIP = GM_ITEM_IMAGE_FADED | GM_ITEM_IMAGE_NO_TIP | GM_ITEM_IMAGE_TIP_BESIDE;
        const u32 changed = std::exchange(m_shown.flags, flags) ^ flags;
        if (changed & TIP) ShowTip();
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
    static constexpr u32 CHILD_WAITING = 0x20000;  // beside those of classes above this one
    static constexpr f32 HEIGHT = 57.6f;           // of the whole, as its parts are counted

    static inline UiArtList s_grounds{GM_ART_ITEM_BACKGROUND, UI_ART_COLORED}, s_overs{GM_ART_ITEM_OVERLAY},
        s_digits{GM_ART_ITEM_DIGITS}, s_keys{GM_ART_KEYS};
    static constexpr UiArtList * LISTS[] = {&s_grounds, &s_overs, &s_digits, &s_keys};

    void OnCreate(FrameParam param) override;
    void OnMeasure(FrameMsgMeasure & msg) override {
        if (CallBase()) msg.size = m_size;
    }
    void OnSize(const FrameMsgSize & msg) override {
        if (Child(CHILD_WAITING)) FrameSetRect(Child(CHILD_WAITING), {0, 0}, msg.size);
        FrameContentClear(Id());
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.Is<HasCome>()) FrameContentClear(Id());
    }
    void OnDraw(const FrameMsgDraw & draw) override;
    void DrawGround(const Rect2f & rect);
    void DrawIcon(const Rect2f & rect);
    void DrawCount(const FrameMsgDraw & draw, u32 count);
    Rect2f Part(const FrameMsgDraw & draw, const Rect2f & rect) const {
        const f32 k = draw.size.y / HEIGHT;
        return {rect.x0 * k, rect.y0 * k, rect.x1 * k, rect.y1 * k};
    }
    void ShowTip();
    void SetTip();

    GmItemImage m_shown;
    u32 m_count = GM_ITEM_IMAGE_STACK_COUNT;
    u32 m_key = 0;
    Coord2f m_size = {1, 1};
};

}  // namespace

void CItemImage::OnCreate(FrameParam param) {
    if (const auto * first = param.As<GmItemImage>()) m_shown = *first;
}

void CItemImage::SetItem(u32 item, GmItemImageType type, u32 color) {
    m_shown = {m_shown.flags, color, item, type};
    if (item && type == GM_ITEM_IMAGE_PVP_ITEM && !SourceOf(m_shown).file) m_shown.item = 0;
    DestroyChild(CHILD_WAITING);
    FrameContentClear(Id());
    ShowTip();
}

void CItemImage::ShowTip() {
    if (m_shown.flags & (GM_ITEM_IMAGE_FADED | GM_ITEM_IMAGE_NO_TIP)) return;
    if (!m_shown.item) return FrameClearTip(Id());
    SetTip();
    if (m_shown.flags & GM_ITEM_IMAGE_TIP_BESIDE)
        FrameSetTipPlacement(Id(), FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_RIGHT | FRAME_TIP_BOTTOM);
    else
        FrameSetTipPlacement(Id(), FRAME_TIP_TOP | FRAME_TIP_RIGHT, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM);
}

void CItemImage::SetTip() {
    constexpr FrameProc PROCS[] = {GmTipItemProc, GmTipItemPvpProc, GmTipItemUnlockProc};
    const GmTipItem tip = {m_shown.item};
    if (m_shown.type >= GM_ITEM_IMAGE_TYPES) return;
    FrameSetTip(Id(), 0, PROCS[m_shown.type], &tip, sizeof tip);
}

// --- painting

void CItemImage::OnDraw(const FrameMsgDraw & draw) {
    constexpr Rect2f KEY = {22, -2, 54, 30}, SMALL_BADGE = {28, 4, 48, 24}, LARGE_BADGE = {20, 0, 52, 32};
    constexpr u32 BADGE = 11;
    const Rect2f & whole = draw.client;
    if (draw.Has(FRAME_LAYER_BACKGROUND_2) && !(m_shown.flags & GM_ITEM_IMAGE_NO_BACKGROUND))
        DrawGround(whole);
    if (draw.Has(FRAME_LAYER_FACE)) {
        const u32 over = m_shown.flags & GM_ITEM_IMAGE_INACTIVE    ? GM_ITEM_OVERLAY_INACTIVE
                         : m_shown.flags & GM_ITEM_IMAGE_FADED     ? GM_ITEM_OVERLAY_FADED
                         : m_shown.flags & GM_ITEM_IMAGE_HIGHLIGHT ? GM_ITEM_OVERLAY_HIGHLIGHT
                                                                   : GM_ITEM_OVERLAY;
        s_overs.Draw(Id(), whole, over, FRAME_LAYER_FACE);
    }
    if (!m_shown.item) return;
    if (draw.Has(FRAME_LAYER_BACKGROUND_3)) DrawIcon(whole);
    if (draw.Has(FRAME_LAYER_IMAGE)) {
        if (m_shown.flags & GM_ITEM_IMAGE_LARGE_BADGE)
            UiArtDraw(Id(), Part(draw, LARGE_BADGE), GM_ART_ITEM_BADGE, FRAME_LAYER_IMAGE);
        else if (m_shown.flags & GM_ITEM_IMAGE_BADGE)
            s_digits.Draw(Id(), Part(draw, SMALL_BADGE), BADGE, FRAME_LAYER_IMAGE);
        if (const u32 label = m_key ? GmKeyGetLabel(m_key) : GM_KEY_NO_LABEL; label != GM_KEY_NO_LABEL)
            s_keys.Draw(Id(), Part(draw, KEY), label, FRAME_LAYER_IMAGE);
    }
    if (draw.Has(FRAME_LAYER_TEXT) && m_shown.flags & GM_ITEM_IMAGE_COUNT) DrawCount(draw, Count());
    if (Child(CHILD_WAITING) || IsThere(m_shown)) return;
    FrameSetDepth(
        FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_WAITING, UiCtlInstanceProc<CWaiting>, &m_shown), 1);
}

void CItemImage::DrawGround(const Rect2f & rect) {
    const u32 ground = m_shown.flags & GM_ITEM_IMAGE_TAKEN      ? GM_ITEM_BACKGROUND_TAKEN
                       : m_shown.flags & GM_ITEM_IMAGE_INACTIVE ? GM_ITEM_BACKGROUND_INACTIVE
                                                                : GM_ITEM_BACKGROUND;
    HGrModel model = nullptr;
    s_grounds.Draw(Id(), rect, ground, FRAME_LAYER_BACKGROUND_2, &model);
    if (!model) return;
    if (m_shown.item && ground == GM_ITEM_BACKGROUND)
        GrModelSetColor(model, RarityColor(SourceOf(m_shown).flags));
    HandleClose(model);
}

void CItemImage::DrawIcon(const Rect2f & rect) {
    constexpr FrameUvRect LEFT_COLUMNS = {{0, 0}, {52.0f / 64, 1}};
    constexpr u32 FADED = 0xC0FFFFFF;
    if (m_shown.flags & GM_ITEM_IMAGE_GENERIC)
        return UiArtDraw(Id(), rect, GM_ART_ITEM_GENERIC, FRAME_LAYER_BACKGROUND_3);
    const HandleOwner<HGrTexture> texture(TextureOf(m_shown));
    if (!texture) return;
    const HandleOwner<HGrMaterial> material(
        FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_TINTED));
    HGrModel model = nullptr;
    FrameContentAddMaterial(Id(), rect, material, LEFT_COLUMNS, FRAME_LAYER_BACKGROUND_3, &model);
    if (!model) return;
    if (m_shown.flags & GM_ITEM_IMAGE_FADED) GrModelSetColor(model, FADED);
    HandleClose(model);
}

void CItemImage::DrawCount(const FrameMsgDraw & draw, u32 count) {
    constexpr u32 MOST = 9999;
    constexpr f32 STEP = 12, SIDE = 20, BOTTOM = 40;
    if (count < 2) return;
    count = std::min(count, MOST);
    f32 x = 0;
    for (u32 unit = 1000; unit; unit /= 10) {
        if (count < unit) continue;
        s_digits.Draw(Id(), Part(draw, {x, BOTTOM, x + SIDE, BOTTOM + SIDE}), count / unit % 10,
                      FRAME_LAYER_TEXT);
        x += STEP;
    }
}

void GmItemImageProc(const FrameMsg & msg) { UiCtlInstanceProc<CItemImage>(msg); }

void GmItemImageSetItem(FrameId image, u32 item, GmItemImageType type, u32 color) {
    CtlCall(image, &CItemImage::SetItem, item, type, color);
}
u32 GmItemImageGetItem(FrameId image) { return CtlCall(image, &CItemImage::Item); }
void GmItemImageSetFlags(FrameId image, GmItemImageFlags flags) {
    CtlCall(image, &CItemImage::SetFlags, flags);
}
void GmItemImageSetKey(FrameId image, u32 key) { CtlCall(image, &CItemImage::SetKey, key); }
void GmItemImageSetSize(FrameId image, const Coord2f & size) { CtlCall(image, &CItemImage::SetSize, size); }
void GmItemImageSetCount(FrameId image, u32 count) { CtlCall(image, &CItemImage::SetCount, count); }
u32 GmItemImageGetCount(FrameId image) { return CtlCall(image, &CItemImage::Count); }
