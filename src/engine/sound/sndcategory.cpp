#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "base/rtl/str.h"
#include "base/services/profile.h"
#include "engine/sound/sndint.h"
#include "engine/sound/sndopcode.h"
#include <algorithm>
#include <cstdlib>

constexpr u32 MAX_NAME_CHARS = 7;

static_assert(SndNameToId("default") == SND_CATEGORY_DEFAULT && SndNameToId("music") == SND_CATEGORY_MUSIC);

static THash<SndCategory, &SndCategory::link, &SndCategory::id> s_categories;
static bool s_hasSoloCategory;
static bool s_hasCategoryFile;

static SndCategory * FindOrCreateCategory(u32 id) {
    constexpr i32 DEFAULT_MIN_SOUNDS = 4, DEFAULT_MAX_SOUNDS = 12, DEFAULT_SOUND_LIMIT = 8;
    if (SndCategory * const existingCategory = s_categories.Find(id)) return existingCategory;
    SndCategory * const category = new SndCategory;
    category->id = id;
    // If there is a category file, the categories that it lacks are limited to 0 sounds.
    if (!s_hasCategoryFile) {
        category->minSounds = DEFAULT_MIN_SOUNDS;
        category->maxSounds = DEFAULT_MAX_SOUNDS;
        category->soundLimit = DEFAULT_SOUND_LIMIT;
    }
    s_categories.Add(category);
    return category;
}

SndCategory * SndCategoryGet(u32 id) {
    SndCategory * const category = s_categories.Find(id);
    return category ? category : FindOrCreateCategory(SND_CATEGORY_DEFAULT);
}

static void UpdateSoundLimit(SndCategory * category) {
    if ((s_hasSoloCategory && !category->isSolo) || category->isMuted) {
        category->soundLimit = 0;
        return;
    }
    const f32 extraSounds =
        static_cast<f32>(category->maxSounds - category->minSounds) * SndGetFreeVoiceFactor();
    const i32 newLimit = category->minSounds + MathRoundToInt(extraSounds);
    if (std::abs(newLimit - category->soundLimit) > 1) category->soundLimit = newLimit;  // hysteresis
}
void SndCategoriesUpdateLimits() {
    for (SndCategory * const category : s_categories) UpdateSoundLimit(category);
}

static void ReadCategory(HProfile profile, const char16_t * name) {
    static constexpr u32 MODE_3D_FLAGS[] = {0, SND_FLAG_3D | SND_FLAG_SCALE,
                                            SND_FLAG_3D | SND_FLAG_SCALE | SND_FLAG_MOVING};
    constexpr i32 DEFAULT_MIN_SOUNDS = 4, DEFAULT_MAX_SOUNDS = 8, MAX_SOUNDS = 1024;
    const auto readInt = [&](const char16_t * key, i32 defaultValue, i32 min, i32 max) {
        return std::clamp(ProfileGetInt(profile, name, key, defaultValue), min, max);
    };
    SndCategory * const category = FindOrCreateCategory(SndNameToId(name));
    category->volume = readInt(u"Volume", 0, SND_SILENT, -SND_SILENT);
    category->reverbLevel = readInt(u"Effects", SND_SILENT, SND_SILENT, 0);
    category->minSounds = readInt(u"MinSounds", DEFAULT_MIN_SOUNDS, 0, MAX_SOUNDS);
    category->soundLimit = category->maxSounds = readInt(u"MaxSounds", DEFAULT_MAX_SOUNDS, 0, MAX_SOUNDS);
    category->type = static_cast<SndType>(readInt(u"SoundType", 0, 0, SND_NUM_TYPES - 1));
    category->flags3d = MODE_3D_FLAGS[readInt(u"3DMode", 0, 0, 2)];
    category->isSolo = ProfileGetInt(profile, name, u"Solo", 0);
    category->isMuted = ProfileGetInt(profile, name, u"Mute", 0);
    s_hasSoloCategory |= category->isSolo;
    UpdateSoundLimit(category);
}

void SndLoadCategories(const char16_t * path) {
    s_hasCategoryFile = path && path[0];
    if (!s_hasCategoryFile) return;
    const HandleOwner<HProfile> profile = ProfileCreate();
    if (!ProfileAddFile(profile, path)) {
        char16_t name[MAX_PATH];
        FileRefGetName(path, name, MAX_PATH);
        LogMsgW(LOG_ERROR, u"Sound: Failed to load category init file %s", name);
        s_hasCategoryFile = false;
        return;
    }
    const HandleOwner<HProfSectionEnum> sections = ProfileEnumSections(profile);
    while (const char16_t * const name = ProfileEnumNext(sections)) {
        if (StrLen(name) <= MAX_NAME_CHARS)
            ReadCategory(profile, name);
        else
            LogMsgW(LOG_ERROR, u"Sound: Category name '%s' is longer than seven characters", name);
    }
}

void SndCategoriesDestroy() {
    for (SndCategory * const category : s_categories) {
        s_categories.Remove(category);
        delete category;
    }
    s_hasSoloCategory = s_hasCategoryFile = false;
}
