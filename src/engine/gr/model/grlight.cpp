#include "engine/gr/model/grlight.h"
#include "base/rtl/prop.h"
#include "engine/gr/core/grdevint.h"
#include "engine/gr/math/grbound.h"
#include "engine/gr/view/grtrans.h"
#include "engine/services/partition.h"
#include <limits>
#include <smmintrin.h>

static constexpr f32 UNATTENUATING = std::numeric_limits<f32>::infinity();

struct GrLightValues {  // what the device is told
    GrLightType type;
    GrColorBgr color;
    GrColorBgr secondary = {};
    Coord3f place = {};  // direction or position
    f32 nearDistance = UNATTENUATING;
    f32 farDistance = UNATTENUATING;
};

struct GrLightBox {  // the last lane holds for all that is anywhere
    __m128 low;
    __m128 high;
    GrLightBox() : low(_mm_setzero_ps()), high(_mm_setzero_ps()) {}
    GrLightBox(const Coord3f & a, const Coord3f & b, bool isAnywhere)
        : low(_mm_setr_ps(a.x, a.y, a.z, 0)), high(_mm_setr_ps(b.x, b.y, b.z, isAnywhere)) {}
};

class GrLight : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("grlt");

    GrLight(GrLightZone * zone, const GrLightValues & start, bool isOfZone);
    ~GrLight() override;

    bool IsOmni() const { return values.type == GR_LIGHT_OMNI; }
    bool IsEndless() const { return values.farDistance == UNATTENUATING; }
    void Changed();  // the device must hear of it again
    void Place();    // where the zone finds it

    GrLightValues values;
    bool isEnabled = true;
    u32 slot = 0;          // the last one it had
    GrLightBox box;        // that it reaches
    TLink link;            // of the zone's list
    PartitionEntry entry;  // ... or of its grid

private:
    GrLightZone * m_zone;
    bool m_isOfZone;  // belongs to the zone, and so does not hold it
};

class GrLightZone : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("grlz");

    explicit GrLightZone(u32 zoneFlags) : flags(zoneFlags) {}
    ~GrLightZone() override;

    bool IsExclusive() const { return flags & GR_LIGHT_ZONE_EXCLUSIVE; }
    bool HasPartition() const { return partition.columns; }
    void SetPartition(const Rect2f & rect, u32 tiles);
    template <class F>
    void ForLights(const F & visit) {
        for (GrLight * light : lights) visit(light);
        if (!HasPartition()) return;
        PartitionQueryCells(partition, {0, 0, partition.columns, partition.rows},
                            [&](PartitionEntry * entry) { visit(PartitionOwner(entry, &GrLight::entry)); });
    }

    u32 flags;
    u32 tilesPerCell = 0;
    TList<GrLight, &GrLight::link> lights;  // enabled and not on the grid: directional ones first
    Partition partition;
    TArray<GrLight *> own;  // copies that came with a clone
};

static GrLightZone * s_default;  // stays once it is there
static GrLightZone * s_current;

// --- Slots -------------------------------------------------------------------------------------------

struct GrLightSlot {
    GrLight * owner = nullptr;
    TLink link;
};

struct GrLightSlots {
    GrLightSlot slot[GR_LIGHT_SLOTS];
    TList<GrLightSlot, &GrLightSlot::link> byUse;  // longest unused first
    const GrDevice * device = nullptr;

    GrLightSlots() {
        for (GrLightSlot & each : slot) byUse.LinkTail(&each);
    }
};
static GrLightSlots s_slots;
static u32 s_mostLights;  // of one thing, since the last end of frame

void GrLightResetSlots() {
    for (GrLightSlot & slot : s_slots.slot) slot.owner = nullptr;
}

void GrLightFrameStats() { GrPerfCount(GR_COUNTER_LIGHTS, std::exchange(s_mostLights, 0)); }

static void Upload(GrDevice * device, u32 slot, const GrLightValues & values) {
    auto * record = GrDeviceAllocCommand<DdiCmdLight>(device);
    record->slot = slot;
    record->light = values.type;
    record->color = values.color;
    record->ambient = values.secondary;
    record->positionOrDirection = values.place;
    record->nearDistance = values.nearDistance;
    record->farDistance = values.farDistance;
}

// The slot's bit, or 0 when all are taken.
static u32 TakeSlot(GrDevice * device, GrLight * light, u32 usedSlots) {
    GrLightSlot * slot = &s_slots.slot[light->slot];
    if (slot->owner == light && usedSlots >> light->slot & 1) return 1u << light->slot;
    if (slot->owner != light) {
        for (slot = slot->owner ? s_slots.byUse.Head() : slot; slot; slot = s_slots.byUse.Next(slot)) {
            if (!(usedSlots >> (slot - s_slots.slot) & 1)) break;
        }
        if (!slot) return 0;
        slot->owner = light;
        light->slot = static_cast<u32>(slot - s_slots.slot);
        Upload(device, light->slot, light->values);
    }
    s_slots.byUse.LinkTail(slot);
    return 1u << light->slot;
}

// --- Gathering ---------------------------------------------------------------------------------------

struct GrLightReceiver {  // what is to be lit
    explicit GrLightReceiver(const GrBound & itsBound) : bound(itsBound) {
        const Coord3f & e = bound.boxExtent;
        box = {bound.center - e, bound.center + e, e.x > 0 && e.y > 0 && e.z > 0};
    }
    const GrBound & bound;
    GrLightBox box;
};

inline bool Reaches(const GrLight & light, const GrLightReceiver & item) {
    const __m128 meets =
        _mm_and_ps(_mm_cmplt_ps(light.box.low, item.box.high), _mm_cmplt_ps(item.box.low, light.box.high));
    return _mm_movemask_ps(meets) == 0xF || light.values.nearDistance == UNATTENUATING;
}

static bool GatherZone(GrDevice * device, GrLightZone * zone, const GrLightReceiver & item, u32 * mask,
                       u32 * usedSlots) {
    bool isComplete = true;
    const auto take = [&](GrLight * light) {
        if (!isComplete || !Reaches(*light, item)) return;
        const u32 slot = TakeSlot(device, light, *usedSlots);
        isComplete = slot;
        *mask |= slot;
        *usedSlots |= slot;
    };
    for (GrLight * light : zone->lights) take(light);
    if (zone->HasPartition() && isComplete) {
        const Coord3f & center = item.bound.center;
        const f32 radius = item.bound.sphereRadius;
        const Rect2f square = {center.x - radius, center.y - radius, center.x + radius, center.y + radius};
        PartitionQueryCells(zone->partition, PartitionGetCellRect(zone->partition, square),
                            [&](PartitionEntry * entry) { take(PartitionOwner(entry, &GrLight::entry)); });
    }
    return isComplete;
}

bool GrLightGather(GrDevice * device, GrLightZone * shared, GrLightZone * own, const GrBound & bound,
                   u32 * mask, u32 * usedSlots) {
    // What one device knows tells nothing about another.
    if (std::exchange(s_slots.device, device) != device) GrLightResetSlots();
    *mask = 0;
    const GrLightReceiver item(bound);
    bool isComplete = !own || GatherZone(device, own, item, mask, usedSlots);
    if (!shared) shared = s_current;
    isComplete = isComplete && (!shared || GatherZone(device, shared, item, mask, usedSlots));
    if (isComplete && shared && shared != s_default && !shared->IsExclusive() && s_default)
        isComplete = GatherZone(device, s_default, item, mask, usedSlots);
    s_mostLights = std::max(s_mostLights, MathBitCount(*mask));
    return isComplete;
}

// --- Lights ------------------------------------------------------------------------------------------

GrLight::GrLight(GrLightZone * zone, const GrLightValues & start, bool isOfZone)
    : values(start), m_zone(zone), m_isOfZone(isOfZone) {
    if (!m_isOfZone) zone->AddRef();
    Place();
}

GrLight::~GrLight() {
    Changed();
    link.Unlink();
    if (entry.partition) PartitionRemove(entry.partition, &entry);
    if (!m_isOfZone) m_zone->Release();
}

void GrLight::Changed() {
    GrLightSlot & held = s_slots.slot[slot];
    if (held.owner != this) return;
    held.owner = nullptr;
    s_slots.byUse.LinkHead(&held);
}

void GrLight::Place() {
    const Coord3f reach = {values.farDistance, values.farDistance, values.farDistance};
    box = {values.place - reach, values.place + reach, values.farDistance > 0};
    if (isEnabled && IsOmni() && !IsEndless() && m_zone->HasPartition())
        PartitionUpdateCircle(&m_zone->partition, &entry, {values.place.x, values.place.y},
                              values.farDistance);
    else if (entry.partition)
        PartitionRemove(entry.partition, &entry);

    const bool isOnGrid = entry.partition;  // not when it lies outside
    if (!isEnabled || isOnGrid)
        link.Unlink();
    else if (!link.IsLinked())
        IsOmni() ? m_zone->lights.LinkTail(this) : m_zone->lights.LinkHead(this);
}

static GrColorBgr ToColor(u32 color, f32 intensity) {
    const f32 scale = intensity / 255;
    const auto channel = [&](u32 shift) { return static_cast<f32>(color >> shift & 0xFF) * scale; };
    return {channel(0), channel(8), channel(16)};
}

static GrLightZone * DefaultZone() {
    if (!s_default) {
        s_default = new GrLightZone(0);
        s_default->AddRef();
        if (!s_current) s_current = s_default;
    }
    return s_default;
}

static HGrLight Create(GrLightZone * zone, GrLightType type, u32 color, f32 intensity) {
    VERIFY(PropIsInteractive());
    if (!VERIFY(type < GR_LIGHTTYPES) || !zone) return nullptr;
    return HandleCreate<HGrLight>(new GrLight(zone, {type, ToColor(color, intensity)}, false),
                                  GrLight::ACCESS_KEY);
}

HGrLight GrLightCreate(GrLightType type, u32 color, f32 intensity) {
    return Create(DefaultZone(), type, color, intensity);
}

HGrLight GrLightCreateInZone(HGrLightZone zone, GrLightType type, u32 color, f32 intensity) {
    return Create(GrLightZoneFromHandle(zone), type, color, intensity);
}

// `change` gives whether anything became different.
template <class F>
static void Change(HGrLight handle, const F & change) {
    auto * light = HandleGetObject<GrLight>(handle, GrLight::ACCESS_KEY);
    if (!VERIFY(light) || !change(*light)) return;
    light->Changed();
    light->Place();
}

static void SetColor(HGrLight handle, GrColorBgr GrLightValues::* which, u32 color, f32 intensity) {
    Change(handle, [=](GrLight & light) {
        light.values.*which = ToColor(color, intensity);
        return true;
    });
}
void GrLightSetColor(HGrLight handle, u32 color, f32 intensity) {
    SetColor(handle, &GrLightValues::color, color, intensity);
}
void GrLightSetColorSecondary(HGrLight handle, u32 color, f32 intensity) {
    SetColor(handle, &GrLightValues::secondary, color, intensity);
}

void GrLightSetDirection(HGrLight handle, const Coord3f & direction, bool throughModelTransform) {
    Change(handle, [&](GrLight & light) {
        if (!VERIFY(!light.IsOmni())) return false;
        Coord3f value = direction;
        if (throughModelTransform) GrTransformVectors(GR_TRANSFORM_MODEL, false, 1, &value);
        light.values.place = MathNormalizeCopy(value);
        return true;
    });
}

void GrLightSetPosition(HGrLight handle, const Coord3f & position, bool throughModelTransform) {
    Change(handle, [&](GrLight & light) {
        if (!VERIFY(light.IsOmni())) return false;
        Coord3f value = position;
        if (throughModelTransform) GrTransformPoints(GR_TRANSFORM_MODEL, false, 1, &value);
        return !(std::exchange(light.values.place, value) == value);
    });
}

void GrLightSetRange(HGrLight handle, f32 nearDistance, f32 farDistance) {
    Change(handle, [=](GrLight & light) {
        if (!VERIFY(light.IsOmni())) return false;
        const bool isNear = std::exchange(light.values.nearDistance, nearDistance) != nearDistance;
        const bool isFar = std::exchange(light.values.farDistance, farDistance) != farDistance;
        return isNear || isFar;
    });
}

static void SetEnabled(HGrLight handle, bool isEnabled) {
    Change(handle, [=](GrLight & light) { return std::exchange(light.isEnabled, isEnabled) != isEnabled; });
}
void GrLightEnable(HGrLight handle) { SetEnabled(handle, true); }
void GrLightDisable(HGrLight handle) { SetEnabled(handle, false); }

// --- Zones -------------------------------------------------------------------------------------------

GrLightZone::~GrLightZone() {
    for (GrLight * light : own) light->Release();
    if (s_current == this) s_current = s_default;
}

void GrLightZone::SetPartition(const Rect2f & rect, u32 tiles) {
    TArray<GrLight *> all;
    ForLights([&](GrLight * light) { all.Add(light); });
    tilesPerCell = tiles;
    PartitionCreate(&partition, rect, tiles);
    for (GrLight * light : all) light->Place();
}

GrLightZone * GrLightZoneFromHandle(HGrLightZone handle) {
    auto * zone = HandleGetObject<GrLightZone>(handle, GrLightZone::ACCESS_KEY);
    VERIFY(zone);
    return zone;
}

GrLightZone * GrLightZoneGetCurrent() { return s_current; }

void GrLightZoneAddRef(GrLightZone * zone) {
    if (zone) zone->AddRef();
}
void GrLightZoneRelease(GrLightZone * zone) {
    if (zone) zone->Release();
}

HGrLightZone GrLightZoneCreate(u32 flags) {
    VERIFY(PropIsInteractive());
    return HandleCreate<HGrLightZone>(new GrLightZone(flags), GrLightZone::ACCESS_KEY);
}

void GrLightZoneSetCurrent(HGrLightZone handle) {
    if (GrLightZone * zone = GrLightZoneFromHandle(handle)) s_current = zone;
}

void GrLightZoneResetCurrent() { s_current = s_default; }

void GrLightZoneSetPartition(HGrLightZone handle, const Rect2f & rect, u32 tilesPerCell) {
    GrLightZone * zone = handle ? GrLightZoneFromHandle(handle) : DefaultZone();
    if (zone) zone->SetPartition(rect, tilesPerCell);
}

GrLightZone * GrLightZoneClone(const GrLightZone & source) {
    auto * zone = new GrLightZone(source.flags);
    zone->AddRef();
    if (source.HasPartition()) zone->SetPartition(source.partition.rect, source.tilesPerCell);
    const_cast<GrLightZone &>(source).ForLights([&](GrLight * light) {
        auto * copy = new GrLight(zone, light->values, true);
        copy->AddRef();
        zone->own.Add(copy);
    });
    return zone;
}
