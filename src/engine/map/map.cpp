// Creation and destruction of the current map, and map settings.
#include "engine/map/map.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "base/rtl/prop.h"
#include "base/rtl/str.h"
#include "engine/event/event.h"
#include "engine/map/environment/env.h"
#include "engine/map/mapfile.h"
#include "engine/map/mapoverlay.h"
#include "engine/map/mapvisdebug.h"
#include "engine/map/props/props.h"
#include "engine/map/sound/mapsound.h"
#include "engine/map/terrain/terrain.h"
#include "engine/map/zones/zones.h"
#include "engine/model/model.h"
#include "engine/sound/sound.h"

MapRecord * MapGetRecord() { return PropGetPtr<MapRecord>(PROP_MAP); }
bool MapIsPlayback() { return PropGet(PROP_EVENT) && EventIsPlayback(); }

// --- Conversion -------------------------------------------------------------------------------------

namespace {
class LockedFile {
public:
    explicit LockedFile(HFile file) : m_file(file) {
        if (m_file) m_data = FileLock(m_file, &m_bytes);
    }
    ~LockedFile() {
        if (m_data) FileUnlock(m_file, m_data);
    }
    HFile File() const { return m_file; }
    const void * Data() const { return m_data; }
    u32 Bytes() const { return m_bytes; }

private:
    HandleOwner<HFile> m_file;
    const void * m_data = nullptr;
    u32 m_bytes = 0;
};
struct DisplayName {  // for log messages
    char16_t text[HOST_PATH_CHARS];
    explicit DisplayName(const char16_t * path) { FileRefGetName(path, text, HOST_PATH_CHARS); }
};
}  // namespace

// Appends the converted data, and stores it in the map's file unless the file was replaced meanwhile. Failing to
// store it is not an error: *isStored is false then.
static bool BloatAndStoreMap(u32 fileId, HFile source, u32 bytes, const void * data, MapProgress * progress,
                             TArray<u8> * output, bool * isStored) {
    char16_t path[FILE_ID_MAX_PATH];
    FileIdToPath(fileId, path);
    const u32 firstByte = output->Count();
    if (!MapDataBloat(path, bytes, data, progress, output)) return false;
    *isStored = false;
    if (source && FileIsDeleted(source)) return true;
    const HandleOwner<HFile> file =
        FileOpenArchiveId(nullptr, fileId, MAP_STREAM_BLOATED, FILE_OPEN_WRITE | FILE_OPEN_RAW);
    *isStored = file && FileWrite(file, output->Data() + firstByte, output->Count() - firstByte);
    if (!*isStored && !MapIsPlayback())
        LogMsgW(LOG_ERROR, u"Map '%s' could not be opened for writing", DisplayName(path).text);
    return true;
}

bool MapBloatFile(u32 fileId, u32 bytes, const void * data, TArray<u8> * output, MapProgressProc progress,
                  uptr user) {
    TArray<u8> unusedOutput;
    MapProgress tracker(progress, user);
    bool isStored;
    return BloatAndStoreMap(fileId, nullptr, bytes, data, &tracker, output ? output : &unusedOutput,
                            &isStored) &&
           isStored;
}

bool MapBloatTerrainTexture(u32 bytes, const void * data, TArray<u8> * output) {
    return TrnBloatTileFile(bytes, data, output);
}

// --- Loading ----------------------------------------------------------------------------------------

constexpr Coord2f EMPTY_MAP = {2 * MAP_CHUNK_SIZE, 2 * MAP_CHUNK_SIZE};

static MapRecord * LoadConverted(const char16_t * name, u32 fileId, MapProgress * progress) {
    const LockedFile file(fileId ? FileOpenArchiveId(nullptr, fileId, MAP_STREAM_BLOATED, FILE_OPEN_READ)
                                 : FileOpen(name, FILE_OPEN_READ));
    if (!file.Bytes()) return nullptr;  // not converted yet
    const bool isCurrent = !fileId || MapDataIsCurrent(file.Bytes(), file.Data());
    MapRecord * map = isCurrent ? MapDataLoad(name, file.Bytes(), file.Data(), progress) : nullptr;
    if (!map && fileId)
        LogMsgW(LOG_NOTICE, u"Map file '%s' failed to load.  Attempting to re-bloat.",
                DisplayName(name).text);
    return map;
}

static MapRecord * ConvertAndLoad(const char16_t * name, u32 fileId, MapProgress * progress) {
    TArray<u8> converted;
    {
        const LockedFile file(FileOpenId(fileId, FILE_OPEN_READ));
        MapProgress silentProgress;
        bool isStored;
        if (!file.Bytes() || !BloatAndStoreMap(fileId, file.File(), file.Bytes(), file.Data(),
                                               &silentProgress, &converted, &isStored))
            return nullptr;
    }
    return MapDataLoad(name, converted.Count(), converted.Data(), progress);
}

static MapRecord * LoadOrCreateMap(const char16_t * name, MapProgress * progress) {
    if (!StrCmp(name, u"(null)")) return MapDataCreate(EMPTY_MAP, progress);
    const u32 fileId = ExtractArchiveFileId(name);
    MapRecord * map = LoadConverted(name, fileId, progress);
    if (!map && fileId) map = ConvertAndLoad(name, fileId, progress);
    if (map) return map;
    if (!MapIsPlayback()) {
        LogMsgW(LOG_ERROR, u"Map '%s' failed to load", DisplayName(name).text);
        LogMsg(LOG_ERROR, "Creating default map");
    }
    progress->Set(progress->Get());  // reports it once more
    MapVisReset();
    return MapDataCreate(EMPTY_MAP, progress);
}

static void FreeCurrentMap() {
    MapRecord * map = MapGetRecord();
    if (!map) return;
    MapVisFreeDebug();
    MapOverlaysDestroy(map);
    MapDataFree(map);
    PropSet(PROP_MAP, 0);
}

bool MapCreate(const char16_t * file, MapProgressProc progress, uptr user) {
    if (!VERIFY(file)) return false;
    FreeCurrentMap();  // before loading: the new map sets fog and materials
    MapVisReset();
    MapProgress tracker(progress, user);
    PropRegisterDestroy(PROP_MAP, [](uptr) { FreeCurrentMap(); });
    PropSet(PROP_MAP, reinterpret_cast<uptr>(LoadOrCreateMap(file, &tracker)));
    return true;
}

void MapDestroy() {
    constexpr u32 FADE_MS = 500;
    SndStopAll(FADE_MS);
    FreeCurrentMap();
}

bool MapIsCreated() { return MapGetRecord(); }
void MapSetId(u32 id) {
    if (VERIFY(MapGetRecord())) MapGetRecord()->mapId = id;
}
u32 MapGetId() { return MapGetRecord() ? MapGetRecord()->mapId : 0; }

// --- Settings ---------------------------------------------------------------------------------------

static u32 s_visDebug = 0;
static u32 s_reflections = 2;
static bool s_isHighDetail = false;

static void SetHighDetail(bool isHigh) {
    if (std::exchange(s_isHighDetail, isHigh) == isHigh) return;
    const u32 detailFactor = isHigh ? 2 : 1;
    EnvSetDistanceScale(isHigh ? 1.55f : 1.0f);
    ZonesSetDetail(detailFactor);
    PropsSetLodFactor(detailFactor);
    TrnSetDetailFactor(detailFactor);
    TrnSetLodDistance(MapGetRecord() ? MapGetRecord()->terrain : nullptr, isHigh ? 10.0f : 1.0f);
    ModelSuppressAnimLod(isHigh);
    ModelSuppressImpostors(isHigh);
}

void MapSetPref(MapPref pref, u32 value) {
    switch (pref) {
    case MAP_PREF_VIS_DEBUG: s_visDebug = value; return;
    case MAP_PREF_REFLECTIONS:
        if (VERIFY(value < MAP_PREF_REFLECTIONS_TERM)) s_reflections = value;
        return;
    case MAP_PREF_TEX_QUALITY: return TrnPrefSet(pref, value);
    case MAP_PREF_HIGH_DETAIL: return SetHighDetail(value);
    }
    VERIFY(!"invalid map preference");
}

u32 MapGetPref(MapPref pref) {
    switch (pref) {
    case MAP_PREF_VIS_DEBUG: return s_visDebug;
    case MAP_PREF_REFLECTIONS: return s_reflections;
    case MAP_PREF_TEX_QUALITY: return TrnPrefGet(pref);
    case MAP_PREF_HIGH_DETAIL: return s_isHighDetail;
    }
    VERIFY(!"invalid map preference");
    return 0;
}

void MapApplyTerrainPrefs() {
    if (const MapRecord * map = MapGetRecord()) TrnApplyPrefs(map->terrain);
}
void MapSetTerrainBudget(MapTerrainBudget budget) { TrnSetBudget(budget); }
void MapSetTerrainUpdating(bool isEnabled) {
    if (const MapRecord * map = MapGetRecord(); VERIFY(map)) TrnSetUpdatesEnabled(map->terrain, isEnabled);
}

// During cinematics no objects fade out near the camera, and only the cinematic's own music plays.
static void SetCinematic(MapRecord * map, bool isActive) {
    map->isCinematic = isActive;
    TrnSetBudget(isActive ? MAP_BUDGET_INCREASED : MAP_BUDGET_NORMAL);
    PropsEnableFading(map->props, !isActive);
    ZonesSetViewFade(map->zones, !isActive);
    MapSoundEnable(map->sound, !isActive);
}
void MapCinematicBegin() {
    if (VERIFY(MapGetRecord())) SetCinematic(MapGetRecord(), true);
}
void MapCinematicEnd() {
    MapRecord * map = MapGetRecord();
    if (!map) return;
    TrnSetUpdatesEnabled(map->terrain, true);
    SetCinematic(map, false);
}
