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

class Icons {
public:
    Icon & FindOrLoad(u32 file) {
        const auto found = m_byFile.find(file);
        if (found != m_byFile.end()) return *found->second;
        m_icons.push_back({.file = file, .texture = HandleOwner<HGrTexture>(Load(file, 0))});
        m_byFile[file] = std::prev(m_icons.end());
        return m_icons.back();
    }
    void MarkAsUsed(const Icon & icon) { m_icons.splice(m_icons.end(), m_icons, m_byFile[icon.file]); }
    void FreeUnused(usize maxCount) {
        for (auto icon = m_icons.begin(); icon != m_icons.end() && m_icons.size() > maxCount;) {
            const auto next = std::next(icon);
            if (!icon->userCount) {
                m_byFile.erase(icon->file);
                m_icons.erase(icon);
            }
            icon = next;
        }
    }
    static HGrTexture Load(u32 file, u32 flags) {
        return GrTextureCreateFromFile(FilePath(file),
                                       GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS | flags);
    }

private:
    std::list<Icon> m_icons;  // least recently used first
    std::unordered_map<u32, std::list<Icon>::iterator> m_byFile;
};

Icons s_icons;
u32 s_openCount;

}  // namespace

void GmSkillIconsOpen() { ++s_openCount; }
void GmSkillIconsClose() {
    if (!VERIFY(s_openCount) || --s_openCount) return;
    s_icons.FreeUnused(0);
}
void GmSkillIconsTrim() {
    constexpr usize MAX_UNUSED_ICONS = 100;
    s_icons.FreeUnused(MAX_UNUSED_ICONS);
}
void GmSkillIconsPrefetch(u32 count, const u32 * files) {
    if (!VERIFY(s_openCount)) return;
    for (u32 i = 0; i < count; ++i)
        if (files[i]) s_icons.FindOrLoad(files[i]);
}

void GmSkillIconAcquire(u32 file) {
    if (VERIFY(file && s_openCount)) ++s_icons.FindOrLoad(file).userCount;
}
void GmSkillIconRelease(u32 file) {
    if (!VERIFY(file)) return;
    Icon & icon = s_icons.FindOrLoad(file);
    if (VERIFY(icon.userCount)) --icon.userCount;
}

HGrTexture GmSkillIconGet(u32 file, bool isGrey) {
    constexpr GrColorAdjustment GREY = {.brightness = -0.12f, .saturation = 0.1f};
    if (!VERIFY(file && s_openCount)) return nullptr;
    Icon & icon = s_icons.FindOrLoad(file);
    s_icons.MarkAsUsed(icon);
    if (isGrey && !icon.grey) {
        icon.grey = Icons::Load(file, GR_TEXTURE_ENABLE_MODIFICATION);
        GrTextureAdjustColor(icon.grey, GREY);
    }
    const HGrTexture texture = isGrey ? icon.grey : icon.texture;
    return texture ? HandleDuplicate(texture) : nullptr;
}
