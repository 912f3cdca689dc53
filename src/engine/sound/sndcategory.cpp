#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "base/rtl/str.h"
#include "base/services/profile.h"
#include "engine/sound/sndint.h"
#include "engine/sound/sndopcode.h"
#include <algorithm>
#include <cstdlib>

constexpr u32 NAME_CHARS = 7;

static_assert(SndPackName("default") == SND_CATEGORY_DEFAULT && SndPackName("music") == SND_CATEGORY_MUSIC);

static THash<SndCategory, &SndCategory::link, &SndCategory::id> s_categories;
static bool s_hasSolo;
static bool s_hasFile;

static SndCategory * FindOrCreate(u32 id) {
    constexpr i32 LEAST = 4, MOST = 12, USUAL = 8;  // without a file
    if (SndCategory * const found = s_categories.Find(id)) return found;
    SndCategory * const category = new SndCategory;
    category->id = id;
    if (!s_hasFile) {
        category->minSounds = LEAST;
        category->maxSounds = MOST;
        category->limit = USUAL;
    }
    s_categories.Add(category);
    return category;
}

SndCategory * SndCategoryGet(u32 id) {
    SndCategory * const category = s_categories.Find(id);
    return category ? category : FindOrCreate(SND_CATEGORY_DEFAULT);
}

static void UpdateLimit(SndCategory * category) {
    if ((s_hasSolo && !category->isSolo) || category->isMuted) {
        category->limit = 0;
        return;
    }
    const f32 room = static_cast<f32>(category->maxSounds - category->minSounds) * SndGetFreeVoices();
    const i32 limit = category->minSounds + MathRoundToInt(room);
    if (std::abs(limit - category->limit) > 1) category->limit = limit;
}
void SndCategoriesUpdateLimits() {
    for (SndCategory * const category : s_categories) UpdateLimit(category);
}

static void Read(HProfile profile, const char16_t * name) {
    static constexpr u32 FLAGS_3D[] = {0, SND_FLAG_3D | SND_FLAG_SCALE,
                                       SND_FLAG_3D | SND_FLAG_SCALE | SND_FLAG_MOVING};
    constexpr i32 LEAST = 4, MOST = 8, SOUNDS = 1024;
    const auto read = [&](const char16_t * key, i32 usual, i32 low, i32 high) {
        return std::clamp(ProfileGetInt(profile, name, key, usual), low, high);
    };
    SndCategory * const category = FindOrCreate(SndPackName(name));
    category->volume = read(u"Volume", 0, SND_SILENT, -SND_SILENT);
    category->effects = read(u"Effects", SND_SILENT, SND_SILENT, 0);
    category->minSounds = read(u"MinSounds", LEAST, 0, SOUNDS);
    category->limit = category->maxSounds = read(u"MaxSounds", MOST, 0, SOUNDS);
    category->type = static_cast<SndType>(read(u"SoundType", 0, 0, SND_TYPES - 1));
    category->flags3d = FLAGS_3D[read(u"3DMode", 0, 0, 2)];
    category->isSolo = ProfileGetInt(profile, name, u"Solo", 0);
    category->isMuted = ProfileGetInt(profile, name, u"Mute", 0);
    s_hasSolo |= category->isSolo;
    UpdateLimit(category);
}

void SndLoadCategories(const char16_t * path) {
    s_hasFile = path && path[0];
    if (!s_hasFile) return;
    const HandleOwner<HProfile> profile = ProfileCreate();
    if (!ProfileAddFile(profile, path)) {
        char16_t name[MAX_PATH];
        FileRefGetName(path, name, MAX_PATH);
        LogMsgW(LOG_ERROR, u"Sound: Failed to load category init file %s", name);
        s_hasFile = false;
        return;
    }
    const HandleOwner<HProfSectionEnum> sections = ProfileEnumSections(profile);
    while (const char16_t * const name = ProfileEnumNext(sections)) {
        if (StrLen(name) <= NAME_CHARS)
            Read(profile, name);
        else
            LogMsgW(LOG_ERROR, u"Sound: Category name '%s' is longer than seven characters", name);
    }
}

void SndCategoriesDestroy() {
    for (SndCategory * const category : s_categories) {
        s_categories.Remove(category);
        delete category;
    }
    s_hasSolo = s_hasFile = false;
}
