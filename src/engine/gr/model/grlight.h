// grlight.h - lights, and the zones that determine what they illuminate.
//
// Each light belongs to a zone. A model is lit by its own zone, or by the current zone if it has none, and also by
// the default zone, unless its zone is exclusive. Zones with many lights store them in a grid, so that only those
// near a model are checked.
//
// A device supports 32 lights at once. Lights are assigned to its slots while models are drawn, and are only sent
// when they get a new slot.
//
// Only for the rendering thread.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

// Colours are ARGB; alpha is ignored.
HGrLight GrLightCreate(GrLightType type, u32 color, f32 intensity);  // creates a light in the default zone
HGrLight GrLightCreateInZone(HGrLightZone zone, GrLightType type, u32 color, f32 intensity);

void GrLightSetColor(HGrLight light, u32 color, f32 intensity);
// Ambient part: independent of the direction.
void GrLightSetColorSecondary(HGrLight light, u32 color, f32 intensity);
enum GrLightSpace : bool {
    GR_WORLD_SPACE,
    GR_MODEL_SPACE,  // the current model transform is applied
};
void GrLightSetDirection(HGrLight light, const Coord3f & direction, GrLightSpace space);
void GrLightSetPosition(HGrLight light, const Coord3f & position, GrLightSpace space);
// Lights reach infinitely far by default.
void GrLightSetRange(HGrLight light, f32 nearDistance, f32 farDistance);
void GrLightEnable(HGrLight light);
void GrLightDisable(HGrLight light);

constexpr u32 GR_LIGHT_ZONE_EXCLUSIVE = 1;  // models in this zone are not lit by the default zone
HGrLightZone GrLightZoneCreate(u32 flags);
void GrLightZoneSetCurrent(HGrLightZone zone);
void GrLightZoneResetCurrent();  // makes the default zone current
// Creates or replaces the zone's grid. zone null: the default zone.
void GrLightZoneSetPartition(HGrLightZone zone, const Rect2f & rect, u32 tilesPerCell);

// --- For the renderer's own modules ------------------------------------------------------------------

class GrDevice;
class GrLightZone;

GrLightZone * GrLightZoneFromHandle(HGrLightZone zone);    // a null handle fails a VERIFY
GrLightZone * GrLightZoneGetCurrent();                     // returns null if there is no current zone
GrLightZone * GrLightZoneClone(const GrLightZone & zone);  // copies the zone and its lights
void GrLightZoneAddRef(GrLightZone * zone);                // both functions ignore null
void GrLightZoneRelease(GrLightZone * zone);

// Assigns slots to all lights that reach a bound. lightMask: slots of these lights. usedSlotMask: slots that are in
// use since the caller cleared it, and must not change. Returns false if there were not enough slots.
bool GrLightGather(GrDevice * device, GrLightZone * zone, GrLightZone * privateLights, const GrBound & bound,
                   u32 * lightMask, u32 * usedSlotMask);
void GrLightResetSlots();  // call at the end of a sub-frame
void GrLightFrameStats();  // updates the statistics; call once per frame
