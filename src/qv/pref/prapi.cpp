#include "qv/pref/prapi.h"
#include "base/archive/file.h"
#include "base/os/system/sysinfo.h"
#include "base/rtl/log.h"
#include "base/rtl/mem.h"
#include "base/rtl/rtlmath.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "engine/event/event.h"
#include "engine/gr/core/grdev.h"
#include "net/gamelib/gmterritory.h"
#include "qv/const/constkey.h"
#include "qv/lang/lang.h"
#include "qv/param/param.h"
#include "qv/pref/prdata.h"
#include "qv/pref/prstore.h"
#include <algorithm>
#include <utility>

static bool s_initialized;
static PrefCallbacks s_callbacks;
static u32 s_enums[PREF_ENUMS];  // option indexes
static u32 s_flags[PREF_FLAGS];
static char16_t s_strings[PREF_STRINGS][PREF_STRING_CHARS];
static u32 s_values[PREF_VALUES];
static PrefPlacement s_windows[PREF_WINDOWS];
static u32 s_keyMap[OS_KEYS];

// --- Saving changes
//
// The first change sets a deadline; later changes can only make it earlier.

enum SavePriority : u32 {
    SAVE_SOON,
    SAVE_LATER,  // windows are moved often
};
static constexpr u32 SAVE_DELAY_MS[] = {3000, 30000};

static struct {
    bool isDirty;
    u32 deadlineMs;
} s_saveStates[PREF_LOCATION_COUNT];

static bool s_hasCharacter;  // the character preferences belong to the current character
// The record is from a newer version of the program: do not overwrite it, because data would be lost.
static bool s_isFromNewerVersion[PREF_LOCATION_COUNT];

static void PrefMarkDirty(PrefLocation location, SavePriority priority);

static void PrefFlush(PrefLocation location) {
    s_saveStates[location].isDirty = false;
    if (location == PREF_LOCATION_LOCAL) {
        if (!PrefSaveLocal()) PrefMarkDirty(location, SAVE_LATER);  // retry later
        return;
    }
    if (s_isFromNewerVersion[location]) return;
    TArray<u8> record;
    PrefDataBuild(location, &record);
    const auto save = location == PREF_LOCATION_ACCT ? s_callbacks.saveAccount : s_callbacks.saveCharacter;
    if (!save(record.Count(), record.Data()))
        // The character is being created, or there is no connection.
        PrefMarkDirty(location, SAVE_LATER);
}

static void PrefFlushTimer(const EventHdr *, const void * data) {
    const auto * timer = static_cast<const EventTimerData *>(data);
    const auto location = static_cast<PrefLocation>(reinterpret_cast<uptr>(timer->param));
    ASSERT(location < PREF_LOCATION_COUNT);
    if (s_saveStates[location].isDirty) PrefFlush(location);
}

static void * ToTimerParam(PrefLocation location) { return reinterpret_cast<void *>(uptr{location}); }

static void PrefMarkDirty(PrefLocation location, SavePriority priority) {
    ASSERT(location < PREF_LOCATION_COUNT);
    if (EventIsPlayback()) return;
    auto & saveState = s_saveStates[location];
    const u32 delayMs = SAVE_DELAY_MS[priority], deadlineMs = TimeGetMs() + delayMs;
    if (saveState.isDirty && !TimeIsBefore(deadlineMs, saveState.deadlineMs)) return;
    saveState = {.isDirty = true, .deadlineMs = deadlineMs};
    EventKillTimer(PrefFlushTimer, ToTimerParam(location));
    EventSetTimer(static_cast<f32>(delayMs) / 1000, PrefFlushTimer, ToTimerParam(location));
}

void PrefFlushNow() {
    // Rollback count of the archive at the last call: after a rollback, saved preferences may be lost.
    static u32 s_rollbackCount;
    if (!s_initialized || EventIsPlayback()) return;
    const u32 rollbackCount = FileGetRollbackCount(nullptr);
    s_saveStates[PREF_LOCATION_LOCAL].isDirty |=
        std::exchange(s_rollbackCount, rollbackCount) != rollbackCount;
    for (const PrefLocation location : {PREF_LOCATION_ACCT, PREF_LOCATION_CHAR, PREF_LOCATION_LOCAL})
        if (s_saveStates[location].isDirty) PrefFlush(location);
}

// --- Storing values. The functions return whether the value has changed.

bool PrefStoreEnumIndex(PrefEnum pref, u32 index) {
    if (index >= PrefInfo(pref).optionCount || index == s_enums[pref]) return false;
    s_enums[pref] = index;
    FrameBroadcast(PrefMsgEnum{pref, index});
    return true;
}

bool PrefStoreFlag(PrefFlag pref, u32 value) {
    ASSERT(pref < PREF_FLAGS);
    if (!value == !s_flags[pref]) return false;
    s_flags[pref] = value;
    FrameBroadcast(PrefMsgFlag{pref, value});
    return true;
}

bool PrefStoreString(PrefString pref, const char16_t * text) {
    ASSERT(text);
    const bool isExact = PrefInfo(pref).isExact;
    char16_t * currentText = s_strings[pref];
    if (isExact ? !StrCmp(currentText, text) : !StrCmpI(currentText, text)) return false;
    StrCopy(currentText, text, PREF_STRING_CHARS);
    return true;
}

static u32 ClampValue(const PrefValueInfo & info, u32 value) {
    const auto & [minimum, maximum, clampProc] = info.range;
    if (clampProc) return clampProc(value);
    return value < minimum || value > maximum ? minimum : value;
}

namespace {
struct ValueMapping {  // maps values in memory to stored values
    const PrefMapping * entries = nullptr;
    u32 count = 0;

    explicit ValueMapping(PrefValue pref) {
        UiPrefGetValueMap(pref, &entries, &count);
        ASSERT(entries);
        ASSERT(count);
    }
    // Every value in memory needs a stored value, or it would be lost.
    const PrefMapping & Find(u32 value) const {
        u32 i = 0;
        while (i < count && entries[i].value != value) ++i;
        ASSERT(i < count);
        return entries[i];
    }
};
}  // namespace

static bool StoreValue(PrefValue pref, u32 value) {
    const PrefValueInfo & info = PrefInfo(pref);
    value = ClampValue(info, value);
    if (value == s_values[pref]) return false;
    if (info.flags & PREF_VALUE_MAPPED) ValueMapping(pref).Find(value);  // asserts that it can be saved
    s_values[pref] = value;
    FrameBroadcast(PrefMsgValue{pref, value});
    return true;
}

static bool ArePlacementsEqual(const PrefPlacement & a, const PrefPlacement & b) {
    const auto round = MathRoundToInt;
    return a.flags == b.flags && round(a.x1) == round(b.x1) && round(a.y1) == round(b.y1) &&
           round(a.x2) == round(b.x2) && round(a.y2) == round(b.y2);
}

static PrefPlacement GetDefaultPlacement(PrefWindow pref) {
    return {PREF_PLACEMENT_DEFAULT | (PrefInfo(pref).isShown ? PREF_PLACEMENT_SHOWN : 0), 0, 0, 0, 0};
}

bool PrefStoreWindow(PrefWindow pref, const PrefPlacement & placement) {
    ASSERT(pref < PREF_WINDOWS);
    if (ArePlacementsEqual(s_windows[pref], placement)) return false;
    s_windows[pref] = placement;
    FrameBroadcast(PrefMsgWindow{pref, &s_windows[pref]});
    return true;
}
void PrefStoreDefaultWindow(PrefWindow pref) { PrefStoreWindow(pref, GetDefaultPlacement(pref)); }

bool PrefStoreKeyMap(const u32 * keyMap) {
    if (!MemCmp(s_keyMap, keyMap, sizeof(s_keyMap))) return false;
    MemCopy(s_keyMap, keyMap, sizeof(s_keyMap));
    FrameSetKeyRemap(OS_KEYS, s_keyMap);
    return true;
}

// --- Mapped values

u32 PrefGetValueStored(PrefValue pref) {
    const u32 value = PrefGetValue(pref);
    return PrefInfo(pref).flags & PREF_VALUE_MAPPED ? ValueMapping(pref).Find(value).storedValue : value;
}

void PrefLoadValue(PrefValue pref, u32 storedValue) {
    u32 value = storedValue;
    if (PrefInfo(pref).flags & PREF_VALUE_MAPPED) {
        const ValueMapping mapping(pref);
        value = mapping.entries[0].value;
        for (u32 i = 0; i < mapping.count; ++i)
            if (mapping.entries[i].storedValue == storedValue) value = mapping.entries[i].value;
    }
    StoreValue(pref, value);
}

u32 PrefClampLanguage(u32 language) {
    constexpr u32 LANGUAGE_COUNT = 11, LANGUAGE_DEBUG = 17;
    if (language >= LANGUAGE_COUNT && language != LANGUAGE_DEBUG) language = OsGetUserLanguage();
    return LangIsTextLanguage(language) ? language : 0;
}

u32 PrefClampLanguageAudio(u32 language) {
    return LangIsAudioLanguage(language) ? language : LangDefaultAudioLanguage(OsGetUserLanguage());
}

// --- Access to preferences

i32 PrefGetEnum(PrefEnum pref) {
    ASSERT(s_initialized);
    const u32 index = PrefGetEnumIndex(pref);
    return PrefInfo(pref).firstOption + static_cast<i32>(index);
}

u32 PrefGetEnumIndex(PrefEnum pref) {
    ASSERT(pref < PREF_ENUMS);
    return s_enums[pref];
}

static u32 ToOptionIndex(PrefEnum pref, i32 option) {
    const PrefEnumInfo & info = PrefInfo(pref);
    const u32 index = static_cast<u32>(option - info.firstOption);
    return index < info.optionCount ? index : 0;
}

void PrefSetEnum(PrefEnum pref, i32 option) {
    ASSERT(s_initialized);
    if (PrefStoreEnumIndex(pref, ToOptionIndex(pref, option)))
        PrefMarkDirty(PrefInfo(pref).location, SAVE_SOON);
}

u32 PrefGetFlag(PrefFlag pref) {
    ASSERT(s_initialized);
    ASSERT(pref < PREF_FLAGS);
    return s_flags[pref];
}

void PrefSetFlag(PrefFlag pref, u32 value) {
    ASSERT(s_initialized);
    if (PrefStoreFlag(pref, value)) PrefMarkDirty(PrefInfo(pref).location, SAVE_SOON);
}

const char16_t * PrefGetString(PrefString pref) {
    ASSERT(s_initialized);
    ASSERT(pref < PREF_STRINGS);
    return s_strings[pref];
}

void PrefSetString(PrefString pref, const char16_t * text) {
    ASSERT(s_initialized);
    if (PrefStoreString(pref, text)) PrefMarkDirty(PrefInfo(pref).location, SAVE_SOON);
}

u32 PrefGetValue(PrefValue pref) {
    ASSERT(s_initialized);
    ASSERT(pref < PREF_VALUES);
    return s_values[pref];
}

void PrefSetValue(PrefValue pref, u32 clientValue) {
    ASSERT(s_initialized);
    const PrefValueInfo & info = PrefInfo(pref);
    if (info.flags & PREF_VALUE_CHECKED) {
        const u32 clampedValue = ClampValue(info, clientValue);
        if (clampedValue != clientValue)
            LogMsg(LOG_ERROR, "Pref: Client value out of range (pref: %u, value: %u, clamped: %u)", pref,
                   clientValue, clampedValue);
        ASSERT(clampedValue == clientValue);
    }
    if (StoreValue(pref, clientValue)) PrefMarkDirty(info.location, SAVE_SOON);
}

enum ChatFilterLevel : u32 {
    FILTER_NONE,
    FILTER_DEFAULT,
    FILTER_ALL,
    FILTER_REQUIRED_BY_TERRITORY,
};

u32 PrefGetChatFilter() {
    const i32 territory = s_callbacks.getAccountTerritory();
    if (territory == TERRITORY_CHINA || territory == TERRITORY_CHINA_2) return FILTER_REQUIRED_BY_TERRITORY;
    if (PrefGetFlag(PREF_FLAG_CENSOR_ALL)) return FILTER_ALL;
    return PrefGetFlag(PREF_FLAG_CENSOR_NONE) ? FILTER_NONE : FILTER_DEFAULT;
}

void PrefSetChatFilter(u32 level) {
    PrefSetFlag(PREF_FLAG_CENSOR_ALL, level == FILTER_ALL);
    PrefSetFlag(PREF_FLAG_CENSOR_NONE, level == FILTER_NONE);
}

const u32 * PrefGetKeyMap() {
    ASSERT(s_initialized);
    return s_keyMap;
}

void PrefSetKeyMap(u32 count, const u32 * keyMap) {
    ASSERT(s_initialized);
    ASSERT(count == OS_KEYS);
    if (PrefStoreKeyMap(keyMap)) PrefMarkDirty(PREF_LOCATION_ACCT, SAVE_SOON);
}

// --- Windows

void PrefGetWindow(PrefWindow pref, PrefPlacement * placement) {
    ASSERT(s_initialized);
    ASSERT(pref < PREF_WINDOWS);
    *placement = s_windows[pref];
}

bool PrefGetWindowVisible(PrefWindow pref) {
    ASSERT(s_initialized);
    ASSERT(pref < PREF_WINDOWS);
    return s_windows[pref].flags & PREF_PLACEMENT_SHOWN;
}

bool PrefIsWindowDefault(PrefWindow pref) {
    ASSERT(s_initialized);
    const PrefPlacement defaultPlacement = GetDefaultPlacement(pref);
    return ArePlacementsEqual(s_windows[pref], defaultPlacement);
}

static void SetWindow(PrefWindow pref, const PrefPlacement & placement) {
    if (PrefStoreWindow(pref, placement)) PrefMarkDirty(PrefInfo(pref).location, SAVE_LATER);
}

void PrefSetWindow(PrefWindow pref, const PrefPlacement & placement) {
    ASSERT(s_initialized);
    SetWindow(pref, placement);
}

void PrefSetWindowVisible(PrefWindow pref, bool isShown) {
    ASSERT(pref < PREF_WINDOWS);
    PrefPlacement placement = s_windows[pref];
    placement.flags = (placement.flags & ~PREF_PLACEMENT_SHOWN) | (isShown ? PREF_PLACEMENT_SHOWN : 0);
    SetWindow(pref, placement);
}

void PrefResetWindow(PrefWindow pref) { PrefSetWindow(pref, GetDefaultPlacement(pref)); }

// Indexed by the bit number in FramePlacement::anchors.
static constexpr u32 PLACEMENT_FLAGS[] = {PREF_PLACEMENT_DEFAULT, PREF_PLACEMENT_LEFT, PREF_PLACEMENT_BOTTOM,
                                          PREF_PLACEMENT_RIGHT, PREF_PLACEMENT_TOP};

void PrefWindowFromPlacement(PrefWindow pref, const FramePlacement & framePlacement,
                             PrefPlacement * placement) {
    PrefGetWindow(pref, placement);
    for (u32 bit = 0; bit < ArrayLength(PLACEMENT_FLAGS); ++bit) {
        placement->flags &= ~PLACEMENT_FLAGS[bit];
        if (framePlacement.anchors >> bit & 1) placement->flags |= PLACEMENT_FLAGS[bit];
    }
    placement->x1 = framePlacement.x0;  // y1 is the upper edge of both
    placement->y1 = framePlacement.y1;
    placement->x2 = framePlacement.x1;
    placement->y2 = framePlacement.y0;
}

void PrefWindowToPlacement(const PrefPlacement & placement, FramePlacement * framePlacement) {
    *framePlacement = {.anchors = 0,
                       .x0 = placement.x1,
                       .y0 = placement.y2,  // the lower edge
                       .x1 = placement.x2,
                       .y1 = placement.y1};
    for (u32 bit = 0; bit < ArrayLength(PLACEMENT_FLAGS); ++bit)
        if (placement.flags & PLACEMENT_FLAGS[bit]) framePlacement->anchors |= 1u << bit;
}

// --- Defaults

void PrefDetectGraphicsDefaults(PrefGraphicsSource source, PrefGraphics * graphics) {
    u32 caps = 0, videoBytes = 0, vertexClass = 1, pixelClass = 1;
    if (source == PREF_FROM_DEVICE) {
        caps = GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CAPS);
        vertexClass = GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CLASS_VERTEX);
        pixelClass = GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CLASS_PIXEL);
        videoBytes = GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_VIDEO_MEMORY);
    } else {
        constexpr u32 FIRST_ADAPTER = 0;
        GrDeviceGetAdapter(GR_INTERFACE_BEST, FIRST_ADAPTER, 0, nullptr, &caps, &videoBytes);  // no name
    }
    constexpr u64 BYTES_PER_MIB = 1 << 20;
    const u64 videoMiB = (videoBytes + BYTES_PER_MIB / 2) / BYTES_PER_MIB;
    const bool canReflect = caps & GR_CAP_HARDWARE_TRANSFORM,
               hasPixelShaders = caps & GR_CAP_PIXEL_SHADER_1_1,
               hasVertexShaders = caps & GR_CAP_VERTEX_SHADER_1_1;

    graphics->hasBestEffects = hasPixelShaders && hasVertexShaders && vertexClass >= 2;
    graphics->postProcess = hasPixelShaders && hasVertexShaders && videoMiB >= 64 && vertexClass >= 1;
    graphics->reflections = canReflect && videoMiB >= 32 ? 1 + std::min(pixelClass, 2u) : 0;
    graphics->shadowQuality = videoMiB > 32 && pixelClass >= 1 ? 2 : 1;
    graphics->terrainQuality = 1;
    if (videoMiB >= 16 && canReflect && (vertexClass || pixelClass))
        graphics->terrainQuality = videoMiB > 32 && hasPixelShaders ? 3 : 2;
    graphics->textureLod = videoMiB <= 8 ? 2 : videoMiB <= 16 ? 1 : 0;
}

static void ResetGraphics() {
    PrefGraphics graphics;
    PrefDetectGraphicsDefaults(PREF_FROM_ADAPTER, &graphics);
    const auto storeOption = [](PrefEnum pref, u32 option) {
        PrefStoreEnumIndex(pref, ToOptionIndex(pref, static_cast<i32>(option)));
    };
    storeOption(PREF_ENUM_REFLECTIONS, graphics.reflections);
    storeOption(PREF_ENUM_TERRAIN_QUALITY, graphics.terrainQuality);
    storeOption(PREF_ENUM_SHADOW_QUALITY, graphics.shadowQuality);
    PrefStoreFlag(PREF_FLAG_POST_PROCESS, graphics.postProcess);
    StoreValue(PREF_VALUE_TEXTURE_LOD, graphics.textureLod);
}

static void ResetLocation(PrefLocation location) {
    PrefForEachIn<PrefEnum>(location, [](PrefEnum pref, const PrefEnumInfo & info) {
        if (info.defaultIndex != PREF_KEEP) PrefStoreEnumIndex(pref, info.defaultIndex);
    });
    PrefForEachIn<PrefFlag>(location, [](PrefFlag pref, const PrefFlagInfo & info) {
        if (info.defaultValue != PREF_KEEP) PrefStoreFlag(pref, info.defaultValue);
    });
    PrefForEachIn<PrefValue>(location, [](PrefValue pref, const PrefValueInfo & info) {
        if (info.flags & PREF_VALUE_MAPPED)
            StoreValue(pref, ValueMapping(pref).entries[0].value);
        else if (info.defaultValue != PREF_KEEP)
            StoreValue(pref, info.defaultValue);
    });
    if (location == PREF_LOCATION_ACCT) {
        PrefStoreString(PREF_STRING_SLOT_ORDER, u"");
        PrefStoreKeyMap(ConstKeyGetDefaultMap());
    }
    if (location == PREF_LOCATION_LOCAL) ResetGraphics();
}

static void ResetServerLocations() {
    PrefForEach<PrefWindow>([](PrefWindow pref, const auto &) { PrefStoreDefaultWindow(pref); });
    ResetLocation(PREF_LOCATION_ACCT);
    ResetLocation(PREF_LOCATION_CHAR);
}

void PrefInit(const PrefCallbacks & callbacks) {
    if (s_initialized) return;
    s_initialized = true;
    s_callbacks = callbacks;
    ResetServerLocations();
    FrameSetKeyRemap(OS_KEYS, s_keyMap);
    ResetLocation(PREF_LOCATION_LOCAL);
    if (!ParamGetFlag(PARAM_FLAG_PREF_RESET_LOCAL)) PrefLoadLocal();
}

// --- Records of the servers

void PrefResetServerPrefs() {
    for (const PrefLocation location : {PREF_LOCATION_ACCT, PREF_LOCATION_CHAR}) {
        s_saveStates[location].isDirty = false;
        EventKillTimer(PrefFlushTimer, ToTimerParam(location));
    }
    ResetServerLocations();
    s_hasCharacter = false;
}

void PrefLoadAccountRecord(u32 bytes, const void * data) {
    ASSERT(bytes || !data);
    s_isFromNewerVersion[PREF_LOCATION_ACCT] = !PrefDataLoad(PREF_LOCATION_ACCT, bytes, data);
    FrameSetKeyRemap(OS_KEYS, s_keyMap);
}

void PrefForgetCharacter() {
    s_hasCharacter = false;
    ResetLocation(PREF_LOCATION_CHAR);
    s_saveStates[PREF_LOCATION_CHAR].isDirty = false;
}

// A new character has an empty record, and keeps the preferences chosen during its creation. After a lost connection,
// unsaved changes take priority over the record.
void PrefLoadCharacterRecord(u32 bytes, const void * data) {
    ASSERT(bytes || !data);
    if (std::exchange(s_hasCharacter, true) && s_saveStates[PREF_LOCATION_CHAR].isDirty)
        return PrefMarkDirty(PREF_LOCATION_CHAR, SAVE_SOON);
    if (bytes) s_saveStates[PREF_LOCATION_CHAR].isDirty = false;
    PrefForEachIn<PrefWindow>(PREF_LOCATION_CHAR, [](PrefWindow pref, const auto &) {
        PrefStoreDefaultWindow(pref);  // discard the placement of the previous character
    });
    s_isFromNewerVersion[PREF_LOCATION_CHAR] = !PrefDataLoad(PREF_LOCATION_CHAR, bytes, data);
}
