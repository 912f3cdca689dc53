#include "qv/pref/prapi.h"
#include "base/os/system/sysinfo.h"
#include "base/rtl/log.h"
#include "base/rtl/mem.h"
#include "base/rtl/rtlmath.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "engine/event/event.h"
#include "engine/gr/core/grdev.h"
#include "qv/char/chcli.h"
#include "qv/const/constkey.h"
#include "qv/lang/lang.h"
#include "qv/net/cli/gc.h"
#include "qv/param/param.h"
#include "qv/pref/prdata.h"
#include "qv/pref/prstore.h"

static bool s_initialized;
static u32 s_enums[PREF_ENUMS];  // indexes of options
static u32 s_flags[PREF_FLAGS];
static char16_t s_strings[PREF_STRINGS][PREF_STRING_CHARS];
static u32 s_values[PREF_VALUES];
static PrefWindow s_windows[PREF_WINDOWS];
static u32 s_keyMap[OS_KEYS];

// --- Writing changes to where they live
//
// The first change sets a deadline, and later ones can only bring it forward.

enum Volatility : u32 {
    VOLATILITY_CHOICE,
    VOLATILITY_WINDOW,  // moves all the time
};
static constexpr u32 FLUSH_DELAY_MS[] = {3000, 30000};

static struct {
    bool isDirty;
    u32 deadlineMs;
} s_flush[PREF_LOCATION_COUNT];

static bool s_hasCharacter;  // the preferences are those of him who plays

static void PrefMarkDirty(u32 location, Volatility volatility);

static void PrefFlush(u32 location) {
    s_flush[location].isDirty = false;
    if (location == PREF_LOCATION_LOCAL) {
        if (!PrefSaveLocal()) PrefMarkDirty(location, VOLATILITY_WINDOW);  // tries again later
        return;
    }
    TArray<u8> record;
    PrefDataBuild(location, &record);
    if (location == PREF_LOCATION_ACCT)
        GcSendAccountPrefs(record.Count(), record.Data());
    else if (!CharSendPrefs(record.Count(), record.Data()))
        PrefMarkDirty(location, VOLATILITY_WINDOW);  // somebody who is just being made, maybe
}

static void PrefFlushTimer(const EventHdr *, const void * data) {
    const auto * timer = static_cast<const EventTimerData *>(data);
    const u32 location = static_cast<u32>(reinterpret_cast<uptr>(timer->param));
    ASSERT(location < PREF_LOCATION_COUNT);
    if (s_flush[location].isDirty) PrefFlush(location);
}

static void * TimerParam(u32 location) { return reinterpret_cast<void *>(uptr{location}); }

static void PrefMarkDirty(u32 location, Volatility volatility) {
    ASSERT(location < PREF_LOCATION_COUNT);
    if (EventIsPlayback()) return;
    auto & flush = s_flush[location];
    const u32 delayMs = FLUSH_DELAY_MS[volatility], deadlineMs = TimeGetMs() + delayMs;
    if (flush.isDirty && !TimeIsBefore(deadlineMs, flush.deadlineMs)) return;
    flush = {true, deadlineMs};
    EventKillTimer(PrefFlushTimer, TimerParam(location));
    EventSetTimer(static_cast<f32>(delayMs) / 1000, PrefFlushTimer, TimerParam(location));
}

void PrefFlushNow() {
    if (!s_initialized || EventIsPlayback()) return;
    for (u32 location = 0; location < PREF_LOCATION_COUNT; ++location)
        if (s_flush[location].isDirty) PrefFlush(location);
}

// --- Storing; each tells whether it made a difference

static bool StoreEnum(u32 pref, u32 index) {
    ASSERT(pref < PREF_ENUMS);
    if (index == s_enums[pref]) return false;
    s_enums[pref] = index;
    FrameBroadcast(PrefMsgEnum{{pref, index}});
    return true;
}

static bool StoreFlag(u32 pref, u32 value) {
    ASSERT(pref < PREF_FLAGS);
    if (!value == !s_flags[pref]) return false;
    s_flags[pref] = value;
    FrameBroadcast(PrefMsgFlag{{pref, value}});
    return true;
}

static bool StoreString(u32 pref, const char16_t * text) {
    ASSERT(pref < PREF_STRINGS);
    ASSERT(text);
    char16_t * stored = s_strings[pref];
    if (s_stringInfo[pref].isExact ? !StrCmp(stored, text) : !StrCmpI(stored, text)) return false;
    StrCopy(stored, text, PREF_STRING_CHARS);
    return true;
}

static u32 Clamp(const PrefValueInfo & info, u32 value) {
    if (info.clampProc) return info.clampProc(value);
    return value < info.range.minimum || value > info.range.maximum ? info.range.minimum : value;
}

struct Mapping {  // of a value that is stored as another number
    const PrefMapping * entries = nullptr;
    u32 count = 0;

    explicit Mapping(u32 pref) {
        UiPrefGetValueMap(pref, &entries, &count);
        ASSERT(entries);
        ASSERT(count);
    }
    const PrefMapping & Find(u32 value) const {  // one without a number to store it as would be lost
        u32 i = 0;
        while (i < count && entries[i].value != value) ++i;
        ASSERT(i < count);
        return entries[i];
    }
};

static bool StoreValue(u32 pref, u32 value) {
    ASSERT(pref < PREF_VALUES);
    value = Clamp(s_valueInfo[pref], value);
    if (value == s_values[pref]) return false;
    if (s_valueInfo[pref].flags & PREF_VALUE_MAPPED) Mapping(pref).Find(value);
    s_values[pref] = value;
    return true;
}

static bool WindowsEqual(const PrefWindow & a, const PrefWindow & b) {
    const auto round = MathRoundToInt;
    return a.flags == b.flags && round(a.x1) == round(b.x1) && round(a.y1) == round(b.y1) &&
           round(a.x2) == round(b.x2) && round(a.y2) == round(b.y2);
}

static PrefWindow DefaultWindow(u32 pref) {
    ASSERT(pref < PREF_WINDOWS);
    return {PREF_WINDOW_DEFAULT | (s_windowInfo[pref].isShown ? PREF_WINDOW_SHOWN : 0), 0, 0, 0, 0};
}

static bool StoreWindow(u32 pref, const PrefWindow & window) {
    ASSERT(pref < PREF_WINDOWS);
    if (WindowsEqual(s_windows[pref], window)) return false;
    s_windows[pref] = window;
    FrameBroadcast(PrefMsgWindow{{pref, reinterpret_cast<uptr>(&s_windows[pref])}});
    return true;
}

static bool StoreKeyMap(const u32 * keyMap) {
    if (!MemCmp(s_keyMap, keyMap, sizeof(s_keyMap))) return false;
    MemCopy(s_keyMap, keyMap, sizeof(s_keyMap));
    FrameSetKeyRemap(OS_KEYS, s_keyMap);
    return true;
}

void PrefStoreEnumIndex(u32 pref, u32 index) {
    ASSERT(pref < PREF_ENUMS);
    if (index < s_enumInfo[pref].optionCount) StoreEnum(pref, index);
}
void PrefStoreFlag(u32 pref, u32 value) { StoreFlag(pref, value); }
void PrefStoreString(u32 pref, const char16_t * text) { StoreString(pref, text); }
void PrefStoreWindow(u32 pref, const PrefWindow & window) { StoreWindow(pref, window); }
void PrefStoreDefaultWindow(u32 pref) { StoreWindow(pref, DefaultWindow(pref)); }
void PrefStoreKeyMap(const u32 * keyMap) { StoreKeyMap(keyMap); }

// --- Values that are stored as other numbers

u32 PrefGetValueStored(u32 pref) {
    const u32 value = PrefGetValue(pref);
    return s_valueInfo[pref].flags & PREF_VALUE_MAPPED ? Mapping(pref).Find(value).stored : value;
}

void PrefLoadValue(u32 pref, u32 stored) {
    ASSERT(pref < PREF_VALUES);
    u32 value = stored;
    if (s_valueInfo[pref].flags & PREF_VALUE_MAPPED) {
        const Mapping mapping(pref);
        value = mapping.entries[0].value;
        for (u32 i = 0; i < mapping.count; ++i)
            if (mapping.entries[i].stored == stored) value = mapping.entries[i].value;
    }
    StoreValue(pref, value);
}

u32 PrefClampLanguage(u32 value) {
    constexpr u32 LANGUAGES = 11, LANGUAGE_DEBUG = 17;
    if (value >= LANGUAGES && value != LANGUAGE_DEBUG) value = OsGetUserLanguage();
    return LangIsTextLanguage(value) ? value : 0;
}

u32 PrefClampLanguageAudio(u32 value) {
    return LangIsAudioLanguage(value) ? value : LangDefaultAudioLanguage(OsGetUserLanguage());
}

// --- Choices

i32 PrefGetEnum(u32 pref) {
    ASSERT(s_initialized);
    const u32 index = PrefGetEnumIndex(pref);
    return s_enumInfo[pref].firstOption + static_cast<i32>(index);
}

u32 PrefGetEnumIndex(u32 pref) {
    ASSERT(pref < PREF_ENUMS);
    return s_enums[pref];
}

static u32 OptionIndex(u32 pref, i32 option) {
    ASSERT(pref < PREF_ENUMS);
    const u32 index = static_cast<u32>(option - s_enumInfo[pref].firstOption);
    return index < s_enumInfo[pref].optionCount ? index : 0;
}

void PrefSetEnum(u32 pref, i32 option) {
    ASSERT(s_initialized);
    if (StoreEnum(pref, OptionIndex(pref, option)))
        PrefMarkDirty(s_enumInfo[pref].location, VOLATILITY_CHOICE);
}

u32 PrefGetFlag(u32 pref) {
    ASSERT(s_initialized);
    ASSERT(pref < PREF_FLAGS);
    return s_flags[pref];
}

void PrefSetFlag(u32 pref, u32 value) {
    ASSERT(s_initialized);
    if (StoreFlag(pref, value)) PrefMarkDirty(s_flagInfo[pref].location, VOLATILITY_CHOICE);
}

const char16_t * PrefGetString(u32 pref) {
    ASSERT(s_initialized);
    ASSERT(pref < PREF_STRINGS);
    return s_strings[pref];
}

void PrefSetString(u32 pref, const char16_t * text) {
    ASSERT(s_initialized);
    if (StoreString(pref, text)) PrefMarkDirty(s_stringInfo[pref].location, VOLATILITY_CHOICE);
}

u32 PrefGetValue(u32 pref) {
    ASSERT(s_initialized);
    ASSERT(pref < PREF_VALUES);
    return s_values[pref];
}

void PrefSetValue(u32 pref, u32 clientValue) {
    ASSERT(s_initialized);
    ASSERT(pref < PREF_VALUES);
    const PrefValueInfo & info = s_valueInfo[pref];
    if (info.flags & PREF_VALUE_CHECKED) {
        const u32 clampedValue = Clamp(info, clientValue);
        if (clampedValue != clientValue)
            LogMsg(LOG_ERROR, "Pref: Client value out of range (pref: %u, value: %u, clamped: %u)", pref,
                   clientValue, clampedValue);
        ASSERT(clampedValue == clientValue);
    }
    if (!StoreValue(pref, clientValue)) return;
    PrefMarkDirty(info.location, VOLATILITY_CHOICE);
    FrameBroadcast(PrefMsgValue{{pref, s_values[pref]}});
}

u32 PrefGetChatFilter() {
    const i32 territory = GcGetAccountTerritory();
    if (territory == 5 || territory == 6) return 3;
    if (PrefGetFlag(PREF_FLAG_CENSOR_ALL)) return 2;
    return PrefGetFlag(PREF_FLAG_CENSOR_NONE) ? 0 : 1;
}

void PrefSetChatFilter(u32 level) {
    PrefSetFlag(PREF_FLAG_CENSOR_ALL, level == 2);
    PrefSetFlag(PREF_FLAG_CENSOR_NONE, level == 0);
}

const u32 * PrefGetKeyMap() {
    ASSERT(s_initialized);
    return s_keyMap;
}

void PrefSetKeyMap(u32 count, const u32 * keyMap) {
    ASSERT(s_initialized);
    ASSERT(count == OS_KEYS);
    if (StoreKeyMap(keyMap)) PrefMarkDirty(PREF_LOCATION_ACCT, VOLATILITY_CHOICE);
}

// --- Windows

void PrefGetWindow(u32 pref, PrefWindow * window) {
    ASSERT(s_initialized);
    ASSERT(pref < PREF_WINDOWS);
    *window = s_windows[pref];
}

bool PrefGetWindowVisible(u32 pref) {
    ASSERT(s_initialized);
    ASSERT(pref < PREF_WINDOWS);
    return s_windows[pref].flags & PREF_WINDOW_SHOWN;
}

bool PrefIsWindowDefault(u32 pref) {
    ASSERT(s_initialized);
    const PrefWindow usual = DefaultWindow(pref);
    return WindowsEqual(s_windows[pref], usual);
}

static void SetWindow(u32 pref, const PrefWindow & window) {
    if (StoreWindow(pref, window)) PrefMarkDirty(s_windowInfo[pref].location, VOLATILITY_WINDOW);
}

void PrefSetWindow(u32 pref, const PrefWindow & window) {
    ASSERT(s_initialized);
    SetWindow(pref, window);
}

void PrefSetWindowVisible(u32 pref, bool isShown) {
    ASSERT(pref < PREF_WINDOWS);
    PrefWindow window = s_windows[pref];
    window.flags = (window.flags & ~PREF_WINDOW_SHOWN) | (isShown ? PREF_WINDOW_SHOWN : 0);
    SetWindow(pref, window);
}

void PrefResetWindow(u32 pref) { PrefSetWindow(pref, DefaultWindow(pref)); }

// By the bit of the frame's flags.
static constexpr u32 PLACEMENT_FLAGS[] = {PREF_WINDOW_DEFAULT, PREF_WINDOW_LEFT, PREF_WINDOW_BOTTOM,
                                          PREF_WINDOW_RIGHT, PREF_WINDOW_TOP};

void PrefWindowFromPlacement(u32 pref, const FramePlacement & placement, PrefWindow * window) {
    PrefGetWindow(pref, window);
    for (u32 bit = 0; bit < ArrayLength(PLACEMENT_FLAGS); ++bit) {
        window->flags &= ~PLACEMENT_FLAGS[bit];
        if (placement.anchors >> bit & 1) window->flags |= PLACEMENT_FLAGS[bit];
    }
    window->x1 = placement.x0;
    window->y1 = placement.y1;
    window->x2 = placement.x1;
    window->y2 = placement.y0;
}

void PrefWindowToPlacement(const PrefWindow & window, FramePlacement * placement) {
    *placement = {0, window.x1, window.y2, window.x2, window.y1};
    for (u32 bit = 0; bit < ArrayLength(PLACEMENT_FLAGS); ++bit)
        if (window.flags & PLACEMENT_FLAGS[bit]) placement->anchors |= 1u << bit;
}

// --- Defaults

void PrefDetectGraphicsDefaults(bool fromDevice, PrefGraphics * graphics) {
    constexpr u32 CAPS_REFLECTIONS = 0x100, CAPS_PIXEL_SHADERS = 0x8000, CAPS_VERTEX_SHADERS = 0x800000;

    u32 caps = 0, videoBytes = 0, vertexClass = 1, pixelClass = 1;
    if (fromDevice) {
        caps = GrDeviceGetMetric(nullptr, GR_METRIC_CAPS);
        vertexClass = GrDeviceGetMetric(nullptr, GR_METRIC_CLASS_VERTEX);
        pixelClass = GrDeviceGetMetric(nullptr, GR_METRIC_CLASS_PIXEL);
        videoBytes = GrDeviceGetMetric(nullptr, GR_METRIC_VIDEO_MEMORY);
    } else {
        GrDeviceGetAdapter(0, 0, 0, nullptr, &caps, &videoBytes);
    }
    const u64 memory = (u64{videoBytes} + (1 << 19)) >> 20;  // MiB
    const bool canReflect = caps & CAPS_REFLECTIONS, hasPixelShaders = caps & CAPS_PIXEL_SHADERS,
               hasVertexShaders = caps & CAPS_VERTEX_SHADERS;

    graphics->hasBestEffects = hasPixelShaders && hasVertexShaders && vertexClass >= 2;
    graphics->postProcess = hasPixelShaders && hasVertexShaders && memory >= 64 && vertexClass >= 1;
    graphics->reflections = canReflect && memory >= 32 ? 1 + std::min(pixelClass, 2u) : 0;
    graphics->shadowQuality = memory > 32 && pixelClass >= 1 ? 2 : 1;
    graphics->terrainQuality = 1;
    if (memory >= 16 && canReflect && (vertexClass || pixelClass))
        graphics->terrainQuality = memory > 32 && hasPixelShaders ? 3 : 2;
    graphics->textureLod = memory <= 8 ? 2 : memory <= 16 ? 1 : 0;
}

static void ResetGraphics() {
    PrefGraphics graphics;
    PrefDetectGraphicsDefaults(false, &graphics);
    StoreEnum(PREF_ENUM_REFLECTIONS,
              OptionIndex(PREF_ENUM_REFLECTIONS, static_cast<i32>(graphics.reflections)));
    StoreEnum(PREF_ENUM_TERRAIN_QUALITY,
              OptionIndex(PREF_ENUM_TERRAIN_QUALITY, static_cast<i32>(graphics.terrainQuality)));
    StoreEnum(PREF_ENUM_SHADOW_QUALITY,
              OptionIndex(PREF_ENUM_SHADOW_QUALITY, static_cast<i32>(graphics.shadowQuality)));
    StoreFlag(PREF_FLAG_POST_PROCESS, graphics.postProcess);
    StoreValue(PREF_VALUE_TEXTURE_LOD, graphics.textureLod);
}

static void ResetLocation(u32 location) {
    for (u32 pref = 0; pref < PREF_ENUMS; ++pref)
        if (s_enumInfo[pref].location == location && s_enumInfo[pref].defaultIndex != PREF_KEEP)
            StoreEnum(pref, s_enumInfo[pref].defaultIndex);
    for (u32 pref = 0; pref < PREF_FLAGS; ++pref)
        if (s_flagInfo[pref].location == location && s_flagInfo[pref].defaultValue != PREF_KEEP)
            StoreFlag(pref, s_flagInfo[pref].defaultValue);
    for (u32 pref = 0; pref < PREF_VALUES; ++pref) {
        const PrefValueInfo & info = s_valueInfo[pref];
        if (info.location != location) continue;
        if (info.flags & PREF_VALUE_MAPPED)
            StoreValue(pref, Mapping(pref).entries[0].value);
        else if (info.defaultValue != PREF_KEEP)
            StoreValue(pref, info.defaultValue);
    }
    if (location == PREF_LOCATION_ACCT) {
        StoreString(PREF_STRING_SLOT_ORDER, u"");
        StoreKeyMap(ConstKeyGetDefaultMap());
    }
    if (location == PREF_LOCATION_LOCAL) ResetGraphics();
}

static void ResetServerLocations() {
    for (u32 pref = 0; pref < PREF_WINDOWS; ++pref) PrefStoreDefaultWindow(pref);
    ResetLocation(PREF_LOCATION_ACCT);
    ResetLocation(PREF_LOCATION_CHAR);
}

void PrefInit() {
    if (s_initialized) return;
    s_initialized = true;
    ResetServerLocations();
    FrameSetKeyRemap(OS_KEYS, s_keyMap);
    ResetLocation(PREF_LOCATION_LOCAL);
    if (!ParamGetFlag(PARAM_FLAG_PREF_RESET_LOCAL)) PrefLoadLocal();
}

// --- Records of the servers

void PrefResetServerPrefs() {
    for (const u32 location : {PREF_LOCATION_ACCT, PREF_LOCATION_CHAR}) {
        s_flush[location].isDirty = false;
        EventKillTimer(PrefFlushTimer, TimerParam(location));
    }
    ResetServerLocations();
    s_hasCharacter = false;
}

void PrefLoadAccountRecord(u32 bytes, const void * data) {
    ASSERT(bytes || !data);
    PrefDataLoad(PREF_LOCATION_ACCT, bytes, data);
    FrameSetKeyRemap(OS_KEYS, s_keyMap);
}

void PrefForgetCharacter() { s_hasCharacter = false; }

// A new character has none, and keeps what was chosen when he was made. Who was cut off before his last choices were sent
// comes back with them.
void PrefLoadCharacterRecord(u32 bytes, const void * data) {
    ASSERT(bytes || !data);
    if (std::exchange(s_hasCharacter, true) && s_flush[PREF_LOCATION_CHAR].isDirty)
        return PrefMarkDirty(PREF_LOCATION_CHAR, VOLATILITY_CHOICE);
    if (bytes) s_flush[PREF_LOCATION_CHAR].isDirty = false;
    PrefStoreDefaultWindow(PREF_WINDOW_OF_CHARACTER);  // not the one of the character before
    PrefDataLoad(PREF_LOCATION_CHAR, bytes, data);
}
