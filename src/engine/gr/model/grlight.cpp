#include "engine/gr/model/grlight.h"
#include "base/rtl/prop.h"
#include "engine/gr/core/grdevint.h"
#include "engine/gr/math/grbound.h"
#include "engine/gr/view/grtrans.h"
#include "engine/services/partition.h"
#include <limits>
#include <smmintrin.h>

static constexpr f32 NO_ATTENUATION = std::numeric_limits<f32>::infinity();

// The values that are sent to the device.
struct GrLightValues {
    GrLightType type;
    GrColorBgr color;
    GrColorBgr secondary = {};
    Coord3f positionOrDirection = {};  // position of an omni light, direction of a directional one
    f32 nearDistance = NO_ATTENUATION;
    f32 farDistance = NO_ATTENUATION;
};

// The fourth lane is only set for valid boxes, so that empty ones never overlap.
struct GrLightBox {
    __m128 low;
    __m128 high;
    GrLightBox() : low(_mm_setzero_ps()), high(_mm_setzero_ps()) {}
    GrLightBox(const Coord3f & a, const Coord3f & b, bool isAnywhere)
        : low(_mm_setr_ps(a.x, a.y, a.z, 0)), high(_mm_setr_ps(b.x, b.y, b.z, isAnywhere)) {}
};

class GrLight : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("grlt");

    enum Ownership : bool {
        OWNED_BY_HANDLE,
        OWNED_BY_ZONE,
    };
    GrLight(GrLightZone * zone, const GrLightValues & initialValues, Ownership ownership);
    ~GrLight() override;

    bool IsOmni() const { return values.type == GR_LIGHT_OMNI; }
    bool HasInfiniteRange() const { return values.farDistance == NO_ATTENUATION; }
    void InvalidateSlot();  // the device must receive the values again
    void UpdateInZone();    // updates the light's entry in the zone

    GrLightValues values;
    bool isEnabled = true;
    u32 slot = 0;          // last assigned slot
    GrLightBox box;        // region that the light reaches
    TLink link;            // links the lights of a zone
    PartitionEntry entry;  // the light's entry in the zone's grid

private:
    GrLightZone * m_zone;
    bool m_isOwnedByZone;  // owned by the zone, so it has no reference to the zone
};

class GrLightZone : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("grlz");

    explicit GrLightZone(u32 zoneFlags = 0) : flags(zoneFlags) {}
    ~GrLightZone() override;

    bool IsExclusive() const { return flags & GR_LIGHT_ZONE_EXCLUSIVE; }
    bool HasPartition() const { return partition.columns; }
    void SetPartition(const Rect2f & rect, u32 tiles);
    template <class F>
    void ForEachLight(const F & visit) {
        for (GrLight * light : lights) visit(light);
        if (!HasPartition()) return;
        PartitionQueryCells(partition, {0, 0, partition.columns, partition.rows},
                            [&](PartitionEntry * entry) { visit(PartitionOwner(entry, &GrLight::entry)); });
    }

    u32 flags;
    u32 tilesPerCell = 0;
    TList<GrLight, &GrLight::link> lights;  // enabled lights that are not in the grid; directional ones first
    Partition partition;
    TArray<GrLight *> ownedLights;  // copies that were created with a cloned zone
};

static GrLightZone * s_defaultZone;  // created on first use, never destroyed
static GrLightZone * s_currentZone;

// --- Slots -------------------------------------------------------------------------------------------

struct GrLightSlot {
    GrLight * owner = nullptr;
    TLink link;
};

struct GrLightSlots {
    GrLightSlot slots[GR_LIGHT_SLOTS];
    TList<GrLightSlot, &GrLightSlot::link> leastRecentlyUsed;  // ordered by last use
    const GrDevice * device = nullptr;

    GrLightSlots() {
        for (GrLightSlot & slot : slots) leastRecentlyUsed.LinkTail(&slot);
    }
};
static GrLightSlots s_slots;
static u32 s_maxLightsPerModel;  // largest number of lights on a model since the last frame

void GrLightResetSlots() {
    for (GrLightSlot & slot : s_slots.slots) slot.owner = nullptr;
}

void GrLightFrameStats() { GrPerfAddToCounter(GR_COUNTER_LIGHTS, std::exchange(s_maxLightsPerModel, 0)); }

static void SendLight(GrDevice * device, u32 slot, const GrLightValues & values) {
    auto * command = GrDeviceAllocCommand<DdiCmdLight>(device);
    command->slot = slot;
    command->light = values.type;
    command->color = values.color;
    command->ambient = values.secondary;
    command->positionOrDirection = values.positionOrDirection;
    command->nearDistance = values.nearDistance;
    command->farDistance = values.farDistance;
}

// Returns the bit of the light's slot, or 0 if all slots are in use.
static u32 AssignSlotBit(GrDevice * device, GrLight * light, u32 usedSlotMask) {
    GrLightSlot * slot = &s_slots.slots[light->slot];
    if (slot->owner == light && usedSlotMask >> light->slot & 1) return 1u << light->slot;
    if (slot->owner != light) {
        for (slot = slot->owner ? s_slots.leastRecentlyUsed.Head() : slot; slot;
             slot = s_slots.leastRecentlyUsed.Next(slot)) {
            if (!(usedSlotMask >> (slot - s_slots.slots) & 1)) break;
        }
        if (!slot) return 0;
        slot->owner = light;
        light->slot = static_cast<u32>(slot - s_slots.slots);
        SendLight(device, light->slot, light->values);
    }
    s_slots.leastRecentlyUsed.LinkTail(slot);
    return 1u << light->slot;
}

// --- Gathering ---------------------------------------------------------------------------------------

// An object to be lit.
struct GrLightReceiver {
    explicit GrLightReceiver(const GrBound & receiverBound) : bound(receiverBound) {
        const Coord3f & extent = bound.boxExtent;
        box = {bound.center - extent, bound.center + extent, extent.x > 0 && extent.y > 0 && extent.z > 0};
    }
    const GrBound & bound;
    GrLightBox box;
};

inline bool IsInRange(const GrLight & light, const GrLightReceiver & receiver) {
    const __m128 overlaps = _mm_and_ps(_mm_cmplt_ps(light.box.low, receiver.box.high),
                                       _mm_cmplt_ps(receiver.box.low, light.box.high));
    return _mm_movemask_ps(overlaps) == 0xF || light.values.nearDistance == NO_ATTENUATION;
}

static bool GatherZoneLights(GrDevice * device, GrLightZone * zone, const GrLightReceiver & receiver,
                             u32 * lightMask, u32 * usedSlotMask) {
    bool hasEnoughSlots = true;
    const auto addLight = [&](GrLight * light) {
        if (!hasEnoughSlots || !IsInRange(*light, receiver)) return;
        const u32 slotBit = AssignSlotBit(device, light, *usedSlotMask);
        hasEnoughSlots = slotBit;
        *lightMask |= slotBit;
        *usedSlotMask |= slotBit;
    };
    for (GrLight * light : zone->lights) addLight(light);
    if (zone->HasPartition() && hasEnoughSlots) {
        const Coord3f & center = receiver.bound.center;
        const f32 radius = receiver.bound.sphereRadius;
        const Rect2f square = {center.x - radius, center.y - radius, center.x + radius, center.y + radius};
        PartitionQueryCells(
            zone->partition, PartitionGetCellRect(zone->partition, square),
            [&](PartitionEntry * entry) { addLight(PartitionOwner(entry, &GrLight::entry)); });
    }
    return hasEnoughSlots;
}

bool GrLightGather(GrDevice * device, GrLightZone * zone, GrLightZone * privateLights, const GrBound & bound,
                   u32 * lightMask, u32 * usedSlotMask) {
    // Another device has none of these lights.
    if (std::exchange(s_slots.device, device) != device) GrLightResetSlots();
    *lightMask = 0;
    const GrLightReceiver receiver(bound);
    bool hasEnoughSlots =
        !privateLights || GatherZoneLights(device, privateLights, receiver, lightMask, usedSlotMask);
    if (!zone) zone = s_currentZone;
    hasEnoughSlots =
        hasEnoughSlots && (!zone || GatherZoneLights(device, zone, receiver, lightMask, usedSlotMask));
    if (hasEnoughSlots && zone && zone != s_defaultZone && !zone->IsExclusive() && s_defaultZone)
        hasEnoughSlots = GatherZoneLights(device, s_defaultZone, receiver, lightMask, usedSlotMask);
    s_maxLightsPerModel = std::max(s_maxLightsPerModel, MathBitCount(*lightMask));
    return hasEnoughSlots;
}

// --- Lights ------------------------------------------------------------------------------------------

GrLight::GrLight(GrLightZone * zone, const GrLightValues & initialValues, Ownership ownership)
    : values(initialValues), m_zone(zone), m_isOwnedByZone(ownership == OWNED_BY_ZONE) {
    if (!m_isOwnedByZone) zone->AddRef();
    UpdateInZone();
}

GrLight::~GrLight() {
    InvalidateSlot();
    link.Unlink();
    if (entry.partition) PartitionRemove(entry.partition, &entry);
    if (!m_isOwnedByZone) m_zone->Release();
}

void GrLight::InvalidateSlot() {
    GrLightSlot & assignedSlot = s_slots.slots[slot];
    if (assignedSlot.owner != this) return;
    assignedSlot.owner = nullptr;
    s_slots.leastRecentlyUsed.LinkHead(&assignedSlot);
}

void GrLight::UpdateInZone() {
    const Coord3f range = {values.farDistance, values.farDistance, values.farDistance};
    box = {values.positionOrDirection - range, values.positionOrDirection + range, values.farDistance > 0};
    if (isEnabled && IsOmni() && !HasInfiniteRange() && m_zone->HasPartition())
        PartitionUpdateCircle(&m_zone->partition, &entry,
                              {values.positionOrDirection.x, values.positionOrDirection.y},
                              values.farDistance);
    else if (entry.partition)
        PartitionRemove(entry.partition, &entry);

    const bool isOnGrid = entry.partition;  // false if the light is outside of the grid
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

static GrLightZone * GetDefaultZone() {
    if (!s_defaultZone) {
        s_defaultZone = new GrLightZone;
        s_defaultZone->AddRef();
        if (!s_currentZone) s_currentZone = s_defaultZone;
    }
    return s_defaultZone;
}

static HGrLight CreateLight(GrLightZone * zone, GrLightType type, u32 color, f32 intensity) {
    VERIFY(PropIsInteractive());
    if (!VERIFY(type < GR_LIGHTTYPES) || !zone) return nullptr;
    return HandleCreate<HGrLight>(
        new GrLight(zone, {type, ToColor(color, intensity)}, GrLight::OWNED_BY_HANDLE), GrLight::ACCESS_KEY);
}

HGrLight GrLightCreate(GrLightType type, u32 color, f32 intensity) {
    return CreateLight(GetDefaultZone(), type, color, intensity);
}

HGrLight GrLightCreateInZone(HGrLightZone zone, GrLightType type, u32 color, f32 intensity) {
    return CreateLight(GrLightZoneFromHandle(zone), type, color, intensity);
}

// modify(light) returns whether it has changed anything.
template <class F>
static void ModifyLight(HGrLight handle, const F & modify) {
    auto * light = HandleGetObject<GrLight>(handle, GrLight::ACCESS_KEY);
    if (!VERIFY(light) || !modify(*light)) return;
    light->InvalidateSlot();
    light->UpdateInZone();
}

static void SetLightColor(HGrLight handle, GrColorBgr GrLightValues::* colorMember, u32 color,
                          f32 intensity) {
    ModifyLight(handle, [=](GrLight & light) {
        light.values.*colorMember = ToColor(color, intensity);
        return true;  // changed
    });
}
void GrLightSetColor(HGrLight handle, u32 color, f32 intensity) {
    SetLightColor(handle, &GrLightValues::color, color, intensity);
}
void GrLightSetColorSecondary(HGrLight handle, u32 color, f32 intensity) {
    SetLightColor(handle, &GrLightValues::secondary, color, intensity);
}

void GrLightSetDirection(HGrLight handle, const Coord3f & direction, GrLightSpace space) {
    ModifyLight(handle, [&](GrLight & light) {
        if (!VERIFY(!light.IsOmni())) return false;
        Coord3f worldDirection = direction;
        if (space == GR_MODEL_SPACE) GrTransformVectors(GR_TRANSFORM_MODEL, GR_FORWARD, 1, &worldDirection);
        light.values.positionOrDirection = MathNormalizeCopy(worldDirection);
        return true;  // changed
    });
}

void GrLightSetPosition(HGrLight handle, const Coord3f & position, GrLightSpace space) {
    ModifyLight(handle, [&](GrLight & light) {
        if (!VERIFY(light.IsOmni())) return false;
        Coord3f worldPosition = position;
        if (space == GR_MODEL_SPACE) GrTransformPoints(GR_TRANSFORM_MODEL, GR_FORWARD, 1, &worldPosition);
        return !(std::exchange(light.values.positionOrDirection, worldPosition) == worldPosition);
    });
}

void GrLightSetRange(HGrLight handle, f32 nearDistance, f32 farDistance) {
    ModifyLight(handle, [=](GrLight & light) {
        if (!VERIFY(light.IsOmni())) return false;
        const bool isNearChanged = std::exchange(light.values.nearDistance, nearDistance) != nearDistance;
        const bool isFarChanged = std::exchange(light.values.farDistance, farDistance) != farDistance;
        return isNearChanged || isFarChanged;
    });
}

static void SetLightEnabled(HGrLight handle, bool isEnabled) {
    ModifyLight(handle,
                [=](GrLight & light) { return std::exchange(light.isEnabled, isEnabled) != isEnabled; });
}
void GrLightEnable(HGrLight handle) { SetLightEnabled(handle, true); }
void GrLightDisable(HGrLight handle) { SetLightEnabled(handle, false); }

// --- Zones -------------------------------------------------------------------------------------------

GrLightZone::~GrLightZone() {
    for (GrLight * light : ownedLights) light->Release();
    if (s_currentZone == this) s_currentZone = s_defaultZone;
}

void GrLightZone::SetPartition(const Rect2f & rect, u32 newTilesPerCell) {
    TArray<GrLight *> zoneLights;
    ForEachLight([&](GrLight * light) { zoneLights.Add(light); });
    tilesPerCell = newTilesPerCell;
    PartitionCreate(&partition, rect, newTilesPerCell);
    for (GrLight * light : zoneLights) light->UpdateInZone();
}

GrLightZone * GrLightZoneFromHandle(HGrLightZone handle) {
    auto * zone = HandleGetObject<GrLightZone>(handle, GrLightZone::ACCESS_KEY);
    VERIFY(zone);
    return zone;
}

GrLightZone * GrLightZoneGetCurrent() { return s_currentZone; }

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
    if (GrLightZone * zone = GrLightZoneFromHandle(handle)) s_currentZone = zone;
}

void GrLightZoneResetCurrent() { s_currentZone = s_defaultZone; }

void GrLightZoneSetPartition(HGrLightZone handle, const Rect2f & rect, u32 tilesPerCell) {
    GrLightZone * zone = handle ? GrLightZoneFromHandle(handle) : GetDefaultZone();
    if (zone) zone->SetPartition(rect, tilesPerCell);
}

GrLightZone * GrLightZoneClone(const GrLightZone & source) {
    auto * zone = new GrLightZone(source.flags);
    zone->AddRef();
    if (source.HasPartition()) zone->SetPartition(source.partition.rect, source.tilesPerCell);
    const_cast<GrLightZone &>(source).ForEachLight([&](GrLight * light) {
        auto * copy = new GrLight(zone, light->values, GrLight::OWNED_BY_ZONE);
        copy->AddRef();
        zone->ownedLights.Add(copy);
    });
    return zone;
}
