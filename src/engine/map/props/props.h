// props.h - the things that stand on a map: houses, walls, bridges, gates.
//
// A prop is known by its index, in the order of the file. Those that the game changes have an id too. Their models are
// loaded as they come into view, and fade where they stand between the camera and what it looks at.
//
// While a map is prepared, props give their outlines to the paths and their places to the line of sight. They then
// have no models.
#pragma once
#include "engine/gr/tex/grtex2d.h"
#include "engine/map/mapint.h"
#include "engine/map/path/pathpoint.h"
#include "engine/model/model.h"

constexpr u32 PROP_NONE = ~0u;

constexpr u32 PROP_FLAG_NO_COLLISION = 0x1;   // one walks through it, unless it has an outline of its own
constexpr u32 PROP_FLAG_ALWAYS_LISTED = 0x2;  // drawn from wherever one looks: a mountain beyond the map
constexpr u32 PROP_FLAG_ID_NO_DETAIL = 0x4;   // its id does not make it whole
constexpr u32 PROP_FLAG_IN_SHADOW = 0x8;      // MODEL_LOAD_IN_SHADOW
constexpr u32 PROP_FLAG_FULL_DETAIL = 0x10;   // MODEL_LOAD_FULL_DETAIL
constexpr u32 PROP_FLAG_CUBE_MAP = 0x20;      // what is around it
constexpr u32 PROP_FLAG_POST_TARGET = 0x40;   // behind it, as glass does
constexpr u32 PROP_FLAG_SEE_THROUGH = 0x80;   // one sees and shoots through it

PropsLayer * PropsCreate(const Rect2f & mapRect);
PropsLayer * PropsImport(const Rect2f & mapRect, MsReader data, const MapFileNames & names, bool isForBloat);
void PropsDestroy(PropsLayer * props);
bool PropsBloat(MsReader data, const MapFileNames & names, MapProgress * progress, TArray<u8> * output);

// --- A frame ----------------------------------------------------------------------------------------

void PropsUpdate(PropsLayer * props, const Coord3f & eye, const Coord3f & target, f32 farDistance);
void PropsAnimate(PropsLayer * props, MapView view, f32 seconds, u32 frame, TArray<HGrModel> * models,
                  TArray<HGrModel> * extraModels);
void PropsEnableFading(PropsLayer * props, bool isEnabled);
void PropsSetLodFactor(u32 factor);  // of all maps made from now on; 0 means 1

// --- One prop ---------------------------------------------------------------------------------------

u32 PropsFindById(const PropsLayer * props, u32 id);  // PROP_NONE: there is none
u32 PropsGetCount(const PropsLayer * props);
const char16_t * PropsGetModelName(const PropsLayer * props, u32 prop);  // null: not loaded
HModel PropsGetModel(const PropsLayer * props, u32 prop);                // a new handle, or null
void PropsRestoreBlit(PropsLayer * props, u32 prop, u32 blit);
void PropsPlayAnim(PropsLayer * props, u32 prop, u32 sequence, u32 flags);
void PropsSetColor(PropsLayer * props, u32 prop, const GrColorAdjustment & color);
void PropsSetTeamColor(PropsLayer * props, u32 prop, u32 team, MapTeamColorProc painter);
void PropsCycleVisMode(PropsLayer * props);

// --- Queries ----------------------------------------------------------------------------------------

bool PropsQueryAltitude(const PropsLayer * props, u32 prop, u32 layer, const Coord3f & point, f32 radius,
                        f32 * altitude);
// Along a unit direction: quickly, whether it may meet the prop within the distance; and then, whether it meets what was
// last drawn of it within *distance, which becomes less.
bool PropsIntersectBounds(const PropsLayer * props, u32 prop, const Coord3f & origin,
                          const Coord3f & direction, f32 distance);
bool PropsIntersectModels(const PropsLayer * props, u32 prop, const Coord3f & origin,
                          const Coord3f & direction, f32 * distance);
// The nearest of all; layers count from 1.
bool PropsPickLayer(const PropsLayer * props, const Coord3f & origin, const Coord3f & direction,
                    f32 * distance, u32 * prop, u32 * layer);

// --- While a map is prepared ------------------------------------------------------------------------

struct PropPlacement {
    const char16_t * file;  // one pointer a model
    Coord3f position;
    Coord3f forward;
    Coord3f up;
    f32 scale;
    u32 id;     // PROP_NONE: it has none
    u32 flags;  // PROP_FLAG_...
    u32 prop;
};
void PropsGetPlacements(const PropsLayer * props, TArray<PropPlacement> * placements);  // appends
void PropsGetModelFiles(const PropsLayer * props, TArray<u32> * files);  // appends; some come again
// Outlines, the edges of portals (two points each), and whose prop each plane is; entry 0 is nobody's.
void PropsGetPathData(const PropsLayer * props, TArray<PathPoint> * outlines, TArray<Coord2f> * portals);
const u16 * PropsGetPolygonOwners(const PropsLayer * props, u32 * count);
