// grlightning.h - electric bolts between points.
//
// Each source fires bolts at a steady rate towards a random one of the targets that it may reach. A bolt is a
// ribbon that faces the eye, broken into segments that zigzag; all take new shapes together, some times a
// second. Ends of living bolts follow when their source or target is moved. The effect stands as geometry in
// a model, whose material gives the texture.
//
// One thread, the one that draws. Ranges are {least, most}.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

constexpr u32 GR_LIGHTNING_RANDOM_PHASE = 0x1;  // each bolt shows another piece of the texture
constexpr u32 GR_LIGHTNING_MAX_TARGETS = 32;
constexpr u32 GR_LIGHTNING_NO_ENDPOINT = ~0u;

struct GrLightningDef {
    u32 transform;   // of the model, which places the effect
    f32 life[2];     // seconds of a bolt
    f32 strikeRate;  // new shapes a second; 0: never
    u32 numSegments;
    f32 scrollRate;     // textures a second; 0: none
    f32 textureLength;  // world units along the bolt
    f32 halfWidth;
    f32 amplitude;  // of the zigzag, as a share of the bolt's length
    u32 flags;
};

enum GrLightningShape : u32 {    // how the end of a bolt strays from its source or target
    GR_LIGHTNING_EP_RING,        // on a level ring
    GR_LIGHTNING_EP_HEMISPHERE,  // on the side of the other end
    GR_LIGHTNING_EP_BALL,
    GR_LIGHTNING_EP_SHAPES,
};
struct GrLightningEndpoint {
    GrLightningShape shape;
    f32 range[2];
    Coord3f position;
};

HGrLightning GrLightningCreate(const GrLightningDef & def);  // null with no segments or far too many
// period: seconds from bolt to bolt. targetMask: bit n for target n. Both give the new one's index,
// or NO_ENDPOINT for a shape that is none and for a target too many.
u32 GrLightningAddSource(HGrLightning lightning, const GrLightningEndpoint & place, f32 period,
                         u32 targetMask);
u32 GrLightningAddTarget(HGrLightning lightning, const GrLightningEndpoint & place);
void GrLightningSetSource(HGrLightning lightning, u32 index, const GrLightningEndpoint & place, f32 period,
                          u32 targetMask);
void GrLightningSetTarget(HGrLightning lightning, u32 index, const GrLightningEndpoint & place);
// ARGB over age.
void GrLightningSetColorRamp(HGrLightning lightning, u32 keyCount, const f32 * times, const u32 * colors);

// The masks say which sources fire and which targets may be hit. True while there are bolts.
bool GrLightningUpdate(HGrLightning lightning, f32 seconds, u32 sourceMask, u32 targetMask);
