/*
 * Loads or composes icon textures on demand and draws skill icons into image lists. Four caches,
 * one for each kind of icon, hold the textures; the getters hand out duplicates, so a cache may
 * drop an icon that a caller still uses. Drawing a skill takes the picture from its cache and the
 * frames from s_skillFrames, which UiIconCreateOverlays must have opened. UiIconClearAll closes
 * these frames too, so they must be opened again before the next drawing.
 */
#include "qv/ui/shared/uiicon.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/composite/cps.h"
#include "qv/const/constitem.h"
#include "qv/const/constskill.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <vector>

// --- cache of the icons used last ---------------------------------------------------------------------

namespace {

// The icon unused for longest is at the front, the latest at the back. A full cache erases its
// first icon, so maxIcons must be at least 1.
class IconCache {
public:
    explicit IconCache(usize maxIcons) : m_maxIcons(maxIcons) {}

    // Either way the wanted icon ends up at the back: a hit on B turns A B C D into A C D B, and a
    // miss appends. A null texture from `create` is stored as well, so creation is not tried again
    // until that entry is dropped.
    template <class Make>
    HGrTexture GetOrCreate(u64 key, const Make & create) {  // the caller must close the handle
        const auto icon = Find(key);
        if (icon == m_icons.end()) {
            if (m_icons.size() == m_maxIcons) m_icons.erase(m_icons.begin());
            m_icons.push_back({key, HandleOwner<HGrTexture>(create())});
        } else {
            std::rotate(icon, icon + 1, m_icons.end());  // sorted by last use
        }
        const HGrTexture texture = m_icons.back().texture;
        return texture ? HandleDuplicate(texture) : nullptr;
    }
    void Forget(u64 key) {
        const auto icon = Find(key);
        if (icon != m_icons.end()) m_icons.erase(icon);
    }
    void Clear() { m_icons.clear(); }

private:
    struct Icon {
        u64 key;
        HandleOwner<HGrTexture> texture;
    };
    std::vector<Icon>::iterator Find(u64 key) { return std::ranges::find(m_icons, key, &Icon::key); }

    usize m_maxIcons;
    std::vector<Icon> m_icons;
};

IconCache s_itemIcons(54), s_pvpItemIcons(54), s_unlockIcons(54), s_skillIcons(64);
UiArtList s_skillFrames(SKIN_SKILL_FRAMES);
HandleOwner<HGrTexture> s_lockTexture;

}  // namespace

static HGrTexture LoadIcon(const char16_t * filename) {
    constexpr u32 FLAGS = GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS;
    return GrTextureCreateFromFile(filename, FLAGS);
}

HGrTexture UiIconGetItemTexture(u32 item) {
    return VERIFY(item) ? s_itemIcons.GetOrCreate(item, [=] { return CpsCreateItemIcon(item); }) : nullptr;
}
HGrTexture UiIconGetPvpTexture(u32 pvpItem, u32 color) {
    if (!VERIFY(pvpItem)) return nullptr;
    // The item is in the upper half of the key and the color in the lower: item 3 with color 5
    // gives 0x300000005. The item must be widened before the shift, as shifting a 32-bit value by
    // 32 is undefined.
    return s_pvpItemIcons.GetOrCreate(u64{pvpItem} << 32 | color, [=] {
        return CpsCreatePvpItemIcon(ConstItemPvpGetItem(pvpItem), color);
    });
}
HGrTexture UiIconGetUnlockTexture(u32 unlock) {
    if (!VERIFY(unlock)) return nullptr;
    return s_unlockIcons.GetOrCreate(unlock,
                                     [=] { return CpsCreateUnlockIcon(ConstItemPvpGetUnlock(unlock)); });
}
static HGrTexture GetSkillTexture(u32 skill) {
    return s_skillIcons.GetOrCreate(skill, [=] { return LoadIcon(FilePath(UiSkillGetIconFileId(skill))); });
}

void UiIconForgetItem(u32 item) { s_itemIcons.Forget(item); }
// The icon is forgotten first, so that a listener that fetches it during the broadcast gets a new
// one.
void UiIconInvalidateItem(u32 item) {
    s_itemIcons.Forget(item);
    FrameBroadcast(ItemIconChanged{item});
}

void UiIconCreateOverlays() { s_skillFrames.Open(); }
void UiIconClearAll() {
    s_skillFrames.Close();
    // It is loaded again when the next locked skill is drawn.
    s_lockTexture = nullptr;
    for (IconCache * cache : {&s_itemIcons, &s_pvpItemIcons, &s_unlockIcons, &s_skillIcons}) cache->Clear();
}

// --- skill icons --------------------------------------------------------------------------------------

HFrameImageList UiIconCreate(u32 imageCount) {
    const FrameImageKind kind;
    const HFrameImageList iconList = FrameImageListCreate(kind, {UI_ICON_SIZE, UI_ICON_SIZE});
    FrameImageListAddLayer(iconList, kind);  // for the frames around the icons
    for (u32 i = 0; i < imageCount; ++i) FrameImageListAlloc(iconList);
    return iconList;
}

// Works on what the list already contains, so it must run after the icon has been drawn.
static void DesaturateIcon(HFrameImageList list, u32 imageIndex) {
    constexpr f32 SATURATION = 0.25f;
    FrameUvRect uvRect;
    const HandleOwner<HGrTexture> copy = FrameImageListCopyToTexture(list, imageIndex, &uvRect);
    GrTextureAdjustColor(copy, {.saturation = SATURATION});
    FrameImageListBlt(list, imageIndex, copy);
}

// A locked slot shows the lock, whatever `skill` is. The basic frame is drawn without blending and
// the others are blended over it, so the order counts: elite frame, then overlay B, then overlay A
// on top. Greying comes last.
void UiIconDrawSkill(HFrameImageList list, u32 imageIndex, u32 skill, UiIconFlags flags) {
    constexpr u32 BORDER = 4;  // border of the image file that is cut off
    constexpr auto BLEND_OVER_FRAME = FRAME_IMAGE_BLT_LAYER_2 | FRAME_IMAGE_BLT_BLEND;
    if (!VERIFY(s_skillFrames.Get())) return;
    const auto drawFrame = [&](SkinSkillFrame frame, FrameImageBlt bltMode) {
        FrameImageListCopy(list, imageIndex, s_skillFrames.Get(), frame, bltMode);
    };
    if (flags & UI_ICON_LOCKED) {
        if (!s_lockTexture) s_lockTexture = LoadIcon(FilePath(SKIN_SKILL_LOCK.file));
        FrameImageListBlt(list, imageIndex, s_lockTexture);
        drawFrame(SKIN_SKILL_FRAME, FRAME_IMAGE_BLT_LAYER_2);
    } else if (skill) {
        const HandleOwner<HGrTexture> icon = GetSkillTexture(skill);
        // If the icon could not be loaded, the slot still gets its frame.
        if (icon) FrameImageListBlt(list, imageIndex, icon, {BORDER, BORDER});
        drawFrame(SKIN_SKILL_FRAME, FRAME_IMAGE_BLT_LAYER_2);
        if (ConstSkillGet(skill).flags & SKILL_ELITE) drawFrame(SKIN_SKILL_FRAME_ELITE, BLEND_OVER_FRAME);
    } else {
        drawFrame(SKIN_SKILL_FRAME_EMPTY, FRAME_IMAGE_BLT_LAYER_2);
    }
    if (flags & UI_ICON_OVERLAY_B) drawFrame(SKIN_SKILL_OVERLAY_B, BLEND_OVER_FRAME);
    if (flags & UI_ICON_OVERLAY_A) drawFrame(SKIN_SKILL_OVERLAY_A, BLEND_OVER_FRAME);
    if (flags & UI_ICON_GREY) DesaturateIcon(list, imageIndex);
}

// Nothing is cached here: each call loads the file and closes the texture at the end.
void UiIconDrawFile(HFrameImageList list, u32 imageIndex, const char16_t * filename) {
    if (!VERIFY(filename && *filename) || !VERIFY(s_skillFrames.Get())) return;
    const HandleOwner<HGrTexture> icon = LoadIcon(filename);
    FrameImageListBlt(list, imageIndex, icon);
    FrameImageListCopy(list, imageIndex, s_skillFrames.Get(), SKIN_SKILL_FRAME, FRAME_IMAGE_BLT_LAYER_2);
}
