// grlightning.h - lightning bolts between points.
//
// Each source fires bolts at a constant rate at random targets from its target mask. A bolt is a zigzag ribbon that
// faces the camera. All bolts change their shape together, strikeRate times per second. If a source or target moves,
// the ends of its existing bolts follow. The effect is used as geometry of a model, whose material has the texture.
//
// Only for the rendering thread. Ranges are {min, max}.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

constexpr u32 GR_LIGHTNING_RANDOM_PHASE = 0x1;  // each bolt starts at a random texture offset
constexpr u32 GR_LIGHTNING_MAX_TARGETS = 32;
constexpr u32 GR_LIGHTNING_NO_ENDPOINT = ~0u;

struct GrLightningDef {
    u32 transform;   // index of the model's transform for the effect
    f32 life[2];     // range of a bolt's lifetime in seconds
    f32 strikeRate;  // shape changes of a bolt per second, or 0 for none
    u32 numSegments;
    f32 scrollRate;     // texture lengths scrolled per second, or 0 for none
    f32 textureLength;  // length of a texture along the bolt, in world units
    f32 halfWidth;
    f32 amplitude;  // amplitude of the zigzag as a fraction of the bolt's length
    u32 flags;
};

// Random offset of a bolt's end from its source or target.
enum GrLightningShape : u32 {
    GR_LIGHTNING_EP_RING,        // random point on a horizontal ring
    GR_LIGHTNING_EP_HEMISPHERE,  // random point in the hemisphere towards the other end
    GR_LIGHTNING_EP_BALL,
    GR_LIGHTNING_EP_SHAPES,
};
struct GrLightningEndpoint {
    GrLightningShape shape;
    f32 range[2];
    Coord3f position;
};

HGrLightning GrLightningCreate(const GrLightningDef & def);  // returns null if numSegments is invalid
// period: seconds between bolts. targetMask: bit n for target n. Both return the new index, or
// GR_LIGHTNING_NO_ENDPOINT if the shape is invalid or there are too many targets.
u32 GrLightningAddSource(HGrLightning lightning, const GrLightningEndpoint & endpoint, f32 period,
                         u32 targetMask);
u32 GrLightningAddTarget(HGrLightning lightning, const GrLightningEndpoint & endpoint);
void GrLightningSetSource(HGrLightning lightning, u32 index, const GrLightningEndpoint & endpoint, f32 period,
                          u32 targetMask);
void GrLightningSetTarget(HGrLightning lightning, u32 index, const GrLightningEndpoint & endpoint);
// ARGB colours over the age of a bolt.
void GrLightningSetColorRamp(HGrLightning lightning, u32 keyCount, const f32 * times, const u32 * colors);

// sourceMask: sources that may fire; targetMask: targets that may be hit. Returns true while there are bolts.
bool GrLightningUpdate(HGrLightning lightning, f32 seconds, u32 sourceMask, u32 targetMask);
