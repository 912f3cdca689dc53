// grcloud.h - particle clouds: smoke, dust, spray, sparks.
//
// Emitters release particles at a constant rate, independent of the frame rate. Forces and drag move the particles,
// planes stop or deflect them, until their lifetime ends. Their colour and size depend on their age. Each particle is
// drawn as a quad that faces the camera, a horizontal quad, or a triangle. The cloud is used as geometry of a model,
// whose material has the texture.
//
// Each frame, call GrCloudSetEmitterTransform for each emitter, then GrCloudUpdate. Before you destroy a cloud, call
// GrCloudStop, and continue the updates until no particles are left.
//
// Only for the rendering thread. Ranges are {min, max}.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

constexpr u32 GR_CLOUD_QUAD_GEOMETRY = 0x1;  // draws particles as quads instead of triangles
constexpr u32 GR_CLOUD_FLAT_QUADS = 0x2;     // horizontal quads, in the world's x-y plane

struct GrCloudDef {
    u32 transform;  // index of the model's transform for the cloud
    f32 size;       // size of a particle
    Coord3f force;  // force on each particle, divided by the particle's mass
    Coord3f acceleration;
    f32 drag;         // fraction of the velocity lost per second
    f32 lifetime[2];  // range of lifetimes in seconds, above 0
    u32 flags;
    // rebirthCloud is kept alive by this cloud. Rebirth is not implemented.
    f32 rebirthProbability = 0;
    HGrCloud rebirthCloud = nullptr;
};
HGrCloud GrCloudCreate(const GrCloudDef & def);  // returns null if the definition is invalid

// Where particles start, relative to the emitter's path.
enum GrCloudShape : u32 {
    GR_CLOUD_SHAPE_DISC,
    GR_CLOUD_SHAPE_LINE,
    GR_CLOUD_SHAPE_MODEL,  // particles start at random vertices of a model
    GR_CLOUD_SHAPE_RECT,
    GR_CLOUD_SHAPE_BALL,
    GR_CLOUD_SHAPES,
};
struct GrCloudEmitterDef {
    GrCloudShape shape;
    f32 period;             // seconds between particles
    f32 extent[2];          // size of the shape; {0, 0}: one point
    Coord3f velocity;       // initial velocity of every particle, to which the next three fields add
    f32 inherit[2];         // adds this fraction of the emitter's velocity
    f32 offsetSpeed[2];     // adds the particle's offset from the emitter times this factor
    f32 randomVelocity[2];  // adds this speed in a random direction
    f32 mass[2];            // range of particle masses, above 0
};
constexpr u32 GR_CLOUD_NO_EMITTER = ~0u;
// Returns its index, or GR_CLOUD_NO_EMITTER.
u32 GrCloudAddEmitter(HGrCloud cloud, const GrCloudEmitterDef & def);
void GrCloudSetEmitterTransform(HGrCloud cloud, u32 emitter);  // sets it to the current model transform
void GrCloudSetEmitterModel(HGrCloud cloud, u32 emitter, HGrModel model, u32 submodelCount,
                            const u32 * submodels);

// What happens to a particle that crosses the plane from its free side.
enum GrCloudObstacleType : u32 {
    GR_CLOUD_OBSTACLE_BOUNCE,
    GR_CLOUD_OBSTACLE_SLIDE,
    GR_CLOUD_OBSTACLE_STICK,
    GR_CLOUD_OBSTACLE_KILL,
    GR_CLOUD_OBSTACLES,
};
struct GrCloudObstacle {
    GrPlane plane;  // the normal points to the free side
    GrCloudObstacleType type;
    f32 friction;  // fraction of the velocity lost on contact
};
void GrCloudSetObstacles(HGrCloud cloud, u32 count, const GrCloudObstacle * obstacles);

// Keys over the age in seconds, in ascending order.
void GrCloudSetColorRamp(HGrCloud cloud, u32 keyCount, const f32 * times, const u32 * colors);  // ARGB
void GrCloudSetScaleRamp(HGrCloud cloud, u32 keyCount, const f32 * times, const f32 * scales);
// The texture has columns * rows images. `count` of them, starting at `first`, are shown in sequence.
void GrCloudSetFlipbook(HGrCloud cloud, u32 columns, u32 rows, u32 first, u32 count, f32 fps);

// enabledFlags: one flag per emitter; emitters without a flag are off. Returns true while there are particles.
bool GrCloudUpdate(HGrCloud cloud, f32 seconds, u32 enableCount, const u32 * enabledFlags);
f32 GrCloudStop(HGrCloud cloud);  // stops all emitters; returns the seconds until the last particle vanishes
