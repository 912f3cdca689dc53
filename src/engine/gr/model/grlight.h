// grlight.h - lights, and the zones that say what they shine on.
//
// A light belongs to a zone. A model takes the lights of its own zone, or of the current one when it has
// none, and those of the default zone too unless its zone is exclusive. A zone with many lamps keeps them
// on a grid, so that only those near a model are looked at.
//
// A device knows 32 lights at a time. Lights take its slots as models are drawn, and are sent only when
// they take a slot that they did not have.
//
// One thread, the one that draws.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

// Colours are ARGB; their alpha says nothing.
HGrLight GrLightCreate(GrLightType type, u32 color, f32 intensity);  // in the default zone
HGrLight GrLightCreateInZone(HGrLightZone zone, GrLightType type, u32 color, f32 intensity);

void GrLightSetColor(HGrLight light, u32 color, f32 intensity);
void GrLightSetColorSecondary(HGrLight light, u32 color, f32 intensity);  // reaches every side
// throughModelTransform: the vector is one of the current model's space.
void GrLightSetDirection(HGrLight light, const Coord3f & direction, bool throughModelTransform);
void GrLightSetPosition(HGrLight light, const Coord3f & position, bool throughModelTransform);
void GrLightSetRange(HGrLight light, f32 nearDistance, f32 farDistance);  // endless until it is set
void GrLightEnable(HGrLight light);
void GrLightDisable(HGrLight light);

constexpr u32 GR_LIGHT_ZONE_EXCLUSIVE = 1;  // its models do not get the default zone's lights
HGrLightZone GrLightZoneCreate(u32 flags);
void GrLightZoneSetCurrent(HGrLightZone zone);
void GrLightZoneResetCurrent();  // to the default one
// Lays the grid, or lays it anew. Null: of the default zone.
void GrLightZoneSetPartition(HGrLightZone zone, const Rect2f & rect, u32 tilesPerCell);

// --- For the renderer's own modules ------------------------------------------------------------------

class GrDevice;
class GrLightZone;

GrLightZone * GrLightZoneFromHandle(HGrLightZone zone);    // null is reported
GrLightZone * GrLightZoneGetCurrent();                     // or null
GrLightZone * GrLightZoneClone(const GrLightZone & zone);  // with copies of its lights
void GrLightZoneAddRef(GrLightZone * zone);                // both ignore null
void GrLightZoneRelease(GrLightZone * zone);

// Finds slots for the lights that reach a thing. mask: the slots of its lights; usedSlots: those of all
// things since it was empty, which keep theirs. False: there were not enough.
bool GrLightGather(GrDevice * device, GrLightZone * shared, GrLightZone * own, const GrBound & bound,
                   u32 * mask, u32 * usedSlots);
void GrLightResetSlots();  // a sub-frame ends
void GrLightFrameStats();  // once a frame
