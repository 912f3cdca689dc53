// props.h - the placed models of a map: houses, walls, bridges, gates.
//
// A prop is identified by its index in the map file. Props that the game changes also have an id. Models are loaded
// when a prop first becomes visible. Props between the camera and its target fade out.
//
// While a map is converted, props have no models. They provide their outlines for the path planes, and their
// placements for the line of sight.
#pragma once
#include "engine/gr/tex/grtex2d.h"
#include "engine/map/mapint.h"
#include "engine/map/path/pathpoint.h"
#include "engine/model/model.h"

constexpr u32 PROP_NONE = ~0u;

constexpr u32 PROP_FLAG_NO_COLLISION = 0x1;   // walkable, unless the prop has its own footprint
constexpr u32 PROP_FLAG_ALWAYS_LISTED = 0x2;  // visible at any distance, like mountains beyond the map
constexpr u32 PROP_FLAG_ID_NO_DETAIL = 0x4;   // an id does not imply PROP_FLAG_FULL_DETAIL
constexpr u32 PROP_FLAG_IN_SHADOW = 0x8;      // MODEL_LOAD_IN_SHADOW
constexpr u32 PROP_FLAG_FULL_DETAIL = 0x10;   // MODEL_LOAD_FULL_DETAIL
constexpr u32 PROP_FLAG_CUBE_MAP = 0x20;      // reflects the nearest cube map
constexpr u32 PROP_FLAG_POST_TARGET = 0x40;   // shows the rendered scene behind it, like glass
constexpr u32 PROP_FLAG_SEE_THROUGH = 0x80;   // blocks neither sight nor projectiles

PropsLayer * PropsCreate(const Rect2f & mapRect);
PropsLayer * PropsImport(const Rect2f & mapRect, MsReader data, const MapFileNames & names,
                         MapPurpose purpose);
void PropsDestroy(PropsLayer * props);
bool PropsBloat(MsReader data, const MapFileNames & names, MapProgress * progress, TArray<u8> * output);

// --- Frame ------------------------------------------------------------------------------------------

void PropsUpdate(PropsLayer * props, const Coord3f & eye, const Coord3f & target, f32 farDistance);
void PropsAnimate(PropsLayer * props, MapView view, f32 seconds, u32 frame, TArray<HGrModel> * models,
                  TArray<HGrModel> * extraModels);
void PropsEnableFading(PropsLayer * props, bool isEnabled);
void PropsSetLodFactor(u32 factor);  // multiplies the view distance on maps created from now on; 0 means 1

// --- Single props -----------------------------------------------------------------------------------

u32 PropsFindById(const PropsLayer * props, u32 id);  // returns an index; PROP_NONE: not found
u32 PropsGetCount(const PropsLayer * props);
const char16_t * PropsGetModelName(const PropsLayer * props, u32 prop);  // null: not loaded
HModel PropsGetModel(const PropsLayer * props, u32 prop);                // returns a new handle, or null
void PropsRestoreBlit(PropsLayer * props, u32 prop, u32 blit);
void PropsPlayAnim(PropsLayer * props, u32 prop, u32 sequence, u32 flags);
void PropsSetColor(PropsLayer * props, u32 prop, const GrColorAdjustment & color);
void PropsSetTeamColor(PropsLayer * props, u32 prop, u32 team, MapTeamColorProc painter);
void PropsCycleVisMode(PropsLayer * props);

// --- Queries ----------------------------------------------------------------------------------------

bool PropsQueryAltitude(const PropsLayer * props, u32 prop, u32 layer, const Coord3f & point, f32 radius,
                        f32 * altitude);
// Both tests take a unit direction. The first one is a fast test of the prop's bounds. The second one tests what was
// last drawn of the prop, and reduces *distance to the hit.
bool PropsIntersectBounds(const PropsLayer * props, u32 prop, const Coord3f & origin,
                          const Coord3f & direction, f32 distance);
bool PropsIntersectModels(const PropsLayer * props, u32 prop, const Coord3f & origin,
                          const Coord3f & direction, f32 * distance);
// Finds the nearest walkable surface of all visible props. Layers start at 1.
bool PropsPickLayer(const PropsLayer * props, const Coord3f & origin, const Coord3f & direction,
                    f32 * distance, u32 * prop, u32 * layer);

// --- Map conversion ---------------------------------------------------------------------------------

struct PropPlacement {
    const char16_t * file;  // the same pointer for all props with this model
    Coord3f position;
    Coord3f forward;
    Coord3f up;
    f32 scale;
    u32 id;     // PROP_NONE: no id
    u32 flags;  // PROP_FLAG_...
    u32 prop;
};
void PropsGetPlacements(const PropsLayer * props, TArray<PropPlacement> * placements);  // appends
void PropsGetModelFiles(const PropsLayer * props, TArray<u32> * files);  // appends; may contain duplicates
// outlines: see pathpoint.h. portalLines: two points per portal edge on the ground.
void PropsGetPathData(const PropsLayer * props, TArray<PathPoint> * outlines, TArray<Coord2f> * portalLines);
// Returns the prop of each plane; entry 0 is the ground.
const u16 * PropsGetPolygonOwners(const PropsLayer * props, u32 * count);
