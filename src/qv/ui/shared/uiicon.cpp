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

// --- what was asked for of late -------------------------------------------------------------------------

namespace {

class IconCache {
public:
    explicit IconCache(usize most) : m_most(most) {}

    template <class Make>
    HGrTexture Get(u64 key, const Make & make) {  // a handle of the caller's own
        const auto at = Find(key);
        if (at == m_icons.end()) {
            if (m_icons.size() == m_most) m_icons.erase(m_icons.begin());
            m_icons.push_back({key, HandleOwner<HGrTexture>(make())});
        } else {
            std::rotate(at, at + 1, m_icons.end());  // the last one was used last
        }
        const HGrTexture texture = m_icons.back().texture;
        return texture ? HandleDuplicate(texture) : nullptr;
    }
    void Forget(u64 key) {
        const auto at = Find(key);
        if (at != m_icons.end()) m_icons.erase(at);
    }
    void Clear() { m_icons.clear(); }

private:
    struct Icon {
        u64 key;
        HandleOwner<HGrTexture> texture;
    };
    std::vector<Icon>::iterator Find(u64 key) { return std::ranges::find(m_icons, key, &Icon::key); }

    usize m_most;
    std::vector<Icon> m_icons;
};

IconCache s_items(54), s_pvpItems(54), s_unlocks(54), s_skills(64);
UiArtList s_frames(SKIN_SKILL_FRAMES);
HandleOwner<HGrTexture> s_lock;

}  // namespace

static HGrTexture LoadIcon(const char16_t * filename) {
    constexpr u32 FLAGS = GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS;
    return GrTextureCreateFromFile(filename, FLAGS);
}

HGrTexture UiIconGetItemTexture(u32 item) {
    return VERIFY(item) ? s_items.Get(item, [=] { return CpsCreateItemIcon(item); }) : nullptr;
}
HGrTexture UiIconGetPvpTexture(u32 pvpItem, u32 color) {
    if (!VERIFY(pvpItem)) return nullptr;
    return s_pvpItems.Get(u64{pvpItem} << 32 | color,
                          [=] { return CpsCreatePvpItemIcon(ConstItemPvpGetItem(pvpItem), color); });
}
HGrTexture UiIconGetUnlockTexture(u32 unlock) {
    if (!VERIFY(unlock)) return nullptr;
    return s_unlocks.Get(unlock, [=] { return CpsCreateUnlockIcon(ConstItemPvpGetUnlock(unlock)); });
}
static HGrTexture GetSkillTexture(u32 skill) {
    return s_skills.Get(skill, [=] { return LoadIcon(FilePath(UiSkillGetIconFileId(skill))); });
}

void UiIconForgetItem(u32 item) { s_items.Forget(item); }
void UiIconInvalidateItem(u32 item) {
    s_items.Forget(item);
    FrameBroadcast(ItemIconChanged{item});
}

void UiIconCreateOverlays() { s_frames.Open(); }
void UiIconClearAll() {
    s_frames.Close();
    s_lock = nullptr;
    for (IconCache * cache : {&s_items, &s_pvpItems, &s_unlocks, &s_skills}) cache->Clear();
}

// --- icons of skills ------------------------------------------------------------------------------------

HFrameImageList UiIconCreate(u32 images) {
    const FrameImageKind kind;
    const HFrameImageList list = FrameImageListCreate(kind, {UI_ICON_SIZE, UI_ICON_SIZE});
    FrameImageListAddLayer(list, kind);  // its frames
    for (u32 i = 0; i < images; ++i) FrameImageListAlloc(list);
    return list;
}

static void Grey(HFrameImageList list, u32 image) {
    constexpr f32 SATURATION = 0.25f;
    FrameUvRect texels;
    const HandleOwner<HGrTexture> copy = FrameImageListCopyToTexture(list, image, &texels);
    GrTextureAdjustColor(copy, {.saturation = SATURATION});
    FrameImageListBlt(list, image, copy);
}

void UiIconDrawSkill(HFrameImageList list, u32 image, u32 skill, UiIconFlags flags) {
    constexpr u32 EDGE = 4;  // of the file: what is within it shows
    constexpr auto ON_TOP = FRAME_IMAGE_BLT_LAYER_2 | FRAME_IMAGE_BLT_BLEND;
    if (!VERIFY(s_frames.Get())) return;
    const auto frame = [&](SkinSkillFrame which, FrameImageBlt how) {
        FrameImageListCopy(list, image, s_frames.Get(), which, how);
    };
    if (flags & UI_ICON_LOCKED) {
        if (!s_lock) s_lock = LoadIcon(FilePath(SKIN_SKILL_LOCK.file));
        FrameImageListBlt(list, image, s_lock);
        frame(SKIN_SKILL_FRAME, FRAME_IMAGE_BLT_LAYER_2);
    } else if (skill) {
        const HandleOwner<HGrTexture> icon = GetSkillTexture(skill);
        if (icon) FrameImageListBlt(list, image, icon, {EDGE, EDGE});
        frame(SKIN_SKILL_FRAME, FRAME_IMAGE_BLT_LAYER_2);
        if (ConstSkillGet(skill).flags & SKILL_ELITE) frame(SKIN_SKILL_FRAME_ELITE, ON_TOP);
    } else {
        frame(SKIN_SKILL_FRAME_EMPTY, FRAME_IMAGE_BLT_LAYER_2);
    }
    if (flags & UI_ICON_OVERLAY_B) frame(SKIN_SKILL_OVERLAY_B, ON_TOP);
    if (flags & UI_ICON_OVERLAY_A) frame(SKIN_SKILL_OVERLAY_A, ON_TOP);
    if (flags & UI_ICON_GREY) Grey(list, image);
}

void UiIconDrawFile(HFrameImageList list, u32 image, const char16_t * filename) {
    if (!VERIFY(filename && *filename) || !VERIFY(s_frames.Get())) return;
    const HandleOwner<HGrTexture> icon = LoadIcon(filename);
    FrameImageListBlt(list, image, icon);
    FrameImageListCopy(list, image, s_frames.Get(), SKIN_SKILL_FRAME, FRAME_IMAGE_BLT_LAYER_2);
}
