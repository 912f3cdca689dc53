/*
 * Keeps loaded icon textures in a list ordered by use, with a map from file id to list position
 * for quick lookup. Acquire and release only count users; memory is given back by a trim or by the
 * last close, which both skip icons that still have users. Callers must open the cache before they
 * acquire or get an icon.
 */
#include "qv/ui/game/skill/gmskillicons.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/ui/uiart.h"
#include <list>
#include <unordered_map>

namespace {

struct Icon {
    u32 file;
    u32 userCount = 0;
    HandleOwner<HGrTexture> texture;
    HandleOwner<HGrTexture> grey;  // created on first use
};

// List iterators stay valid while other icons are added, moved or erased, so the map can store
// them and a returned Icon reference holds until that icon itself is erased.
class IconCache {
public:
    Icon & FindOrLoadIcon(u32 file) {
        constexpr u32 NO_EXTRA_FLAGS = 0;
        const auto cachedIcon = m_iconByFile.find(file);
        if (cachedIcon != m_iconByFile.end()) return *cachedIcon->second;
        m_icons.push_back(
            {.file = file, .texture = HandleOwner<HGrTexture>(LoadTexture(file, NO_EXTRA_FLAGS))});
        m_iconByFile[file] = std::prev(m_icons.end());
        return m_icons.back();
    }
    // Moves the existing node to the end without copying, so its map entry stays correct.
    void MarkAsUsed(const Icon & icon) { m_icons.splice(m_icons.end(), m_icons, m_iconByFile[icon.file]); }
    // Starts with the least recently used icon and stops once maxCount is reached. The limit
    // counts icons with users too, although these are never freed: if all 103 are in use, 103
    // remain.
    void FreeUnusedIcons(usize maxCount) {
        for (auto icon = m_icons.begin(); icon != m_icons.end() && m_icons.size() > maxCount;) {
            const auto next = std::next(icon);
            if (!icon->userCount) {
                // The map entry goes first, since the key is read from the list node.
                m_iconByFile.erase(icon->file);
                m_icons.erase(icon);
            }
            icon = next;
        }
    }
    static HGrTexture LoadTexture(u32 file, u32 extraFlags) {
        return GrTextureCreateFromFile(FilePath(file),
                                       GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS | extraFlags);
    }

private:
    std::list<Icon> m_icons;  // least recently used first
    std::unordered_map<u32, std::list<Icon>::iterator> m_iconByFile;
};

IconCache s_iconCache;
u32 s_openCount;

}  // namespace

void GmSkillIconsOpen() { ++s_openCount; }
void GmSkillIconsClose() {
    // Only the close that brings the count to 0 goes on to free icons.
    if (!VERIFY(s_openCount) || --s_openCount) return;
    s_iconCache.FreeUnusedIcons(0);
}
void GmSkillIconsTrim() {
    constexpr usize MAX_UNUSED_ICONS = 100;
    s_iconCache.FreeUnusedIcons(MAX_UNUSED_ICONS);
}
void GmSkillIconsPrefetch(u32 count, const u32 * files) {
    if (!VERIFY(s_openCount)) return;
    for (u32 i = 0; i < count; ++i)
        if (files[i]) s_iconCache.FindOrLoadIcon(files[i]);
}

void GmSkillIconAcquire(u32 file) {
    if (VERIFY(file && s_openCount)) ++s_iconCache.FindOrLoadIcon(file).userCount;
}
void GmSkillIconRelease(u32 file) {
    if (!VERIFY(file)) return;
    Icon & icon = s_iconCache.FindOrLoadIcon(file);
    if (VERIFY(icon.userCount)) --icon.userCount;
}

HGrTexture GmSkillIconGet(u32 file, bool isGrey) {
    constexpr GrColorAdjustment GREY_ADJUSTMENT = {.brightness = -0.12f, .saturation = 0.1f};
    if (!VERIFY(file && s_openCount)) return nullptr;
    Icon & icon = s_iconCache.FindOrLoadIcon(file);
    s_iconCache.MarkAsUsed(icon);
    if (isGrey && !icon.grey) {
        // The adjustment changes the texture itself, so grey is a second copy loaded from the file
        // and the coloured one stays intact.
        icon.grey = IconCache::LoadTexture(file, GR_TEXTURE_ENABLE_MODIFICATION);
        GrTextureAdjustColor(icon.grey, GREY_ADJUSTMENT);
    }
    const HGrTexture texture = isGrey ? icon.grey : icon.texture;
    // The duplicate lets the caller close its handle while the cache keeps its own.
    return texture ? HandleDuplicate(texture) : nullptr;
}
