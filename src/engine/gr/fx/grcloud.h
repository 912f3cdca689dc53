// grcloud.h - clouds of particles: smoke, dust, spray, sparks.
//
// A cloud has emitters, which release particles at a steady rate however the frames fall; forces and drag
// move them, planes stop or turn them, and in the end they vanish. Colour and size follow their age; each is
// drawn as a quad that faces the eye, a quad that lies flat, or a triangle. The cloud stands as geometry in a
// model, whose material gives the texture.
//
// A frame: GrCloudSetEmitterTransform for each emitter, then GrCloudUpdate. When its owner goes away,
// GrCloudStop, and updates until no particle is left.
//
// One thread, the one that draws. Ranges are {least, most}.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"

constexpr u32 GR_CLOUD_QUAD_GEOMETRY = 0x1;  // quads in place of triangles
constexpr u32 GR_CLOUD_FLAT_QUADS = 0x2;     // ... that lie in the world's x-y plane

struct GrCloudDef {
    u32 transform;  // of the model, which places the cloud
    f32 size;       // of a particle, in world units
    Coord3f force;  // moves light particles more
    Coord3f acceleration;
    f32 drag;         // share of the velocity lost in a second
    f32 lifetime[2];  // seconds, above 0
    u32 flags;
    // A probability needs a cloud, which then lives as long as this one. No particle is reborn into it.
    f32 rebirthProbability = 0;
    HGrCloud rebirthCloud = nullptr;
};
HGrCloud GrCloudCreate(const GrCloudDef & def);  // null when it breaks these rules

enum GrCloudShape : u32 {  // where particles start, around the emitter's way
    GR_CLOUD_SHAPE_DISC,
    GR_CLOUD_SHAPE_LINE,
    GR_CLOUD_SHAPE_MODEL,  // at random vertices of a model
    GR_CLOUD_SHAPE_RECT,
    GR_CLOUD_SHAPE_BALL,
    GR_CLOUD_SHAPES,
};
struct GrCloudEmitterDef {
    GrCloudShape shape;
    f32 period;             // seconds from one particle to the next
    f32 extent[2];          // size of the shape; {0, 0}: a point
    Coord3f velocity;       // of every particle at its start
    f32 inherit[2];         // ... with so much of the emitter's own
    f32 offsetSpeed[2];     // ... and so much of the offset
    f32 randomVelocity[2];  // ... and so fast in any direction
    f32 mass[2];            // above 0
};
constexpr u32 GR_CLOUD_NO_EMITTER = ~0u;
u32 GrCloudAddEmitter(HGrCloud cloud, const GrCloudEmitterDef & def);  // its index, or NO_EMITTER
void GrCloudSetEmitterTransform(HGrCloud cloud, u32 emitter);          // the current model transform
void GrCloudSetEmitterModel(HGrCloud cloud, u32 emitter, HGrModel model, u32 submodelCount,
                            const u32 * submodels);

enum GrCloudObstacleType : u32 {  // what a plane does to a particle that comes from its free side
    GR_CLOUD_OBSTACLE_BOUNCE,
    GR_CLOUD_OBSTACLE_SLIDE,
    GR_CLOUD_OBSTACLE_STICK,
    GR_CLOUD_OBSTACLE_KILL,
    GR_CLOUD_OBSTACLES,
};
struct GrCloudObstacle {
    GrPlane plane;  // the normal points to the free side
    GrCloudObstacleType type;
    f32 friction;  // share of the velocity lost
};
void GrCloudSetObstacles(HGrCloud cloud, u32 count, const GrCloudObstacle * obstacles);

// Over the age in seconds, keys in the order of their times.
void GrCloudSetColorRamp(HGrCloud cloud, u32 keyCount, const f32 * times, const u32 * colors);  // ARGB
void GrCloudSetScaleRamp(HGrCloud cloud, u32 keyCount, const f32 * times, const f32 * scales);
// The texture holds columns * rows pictures; `count` of them from `first` on are shown in turn.
void GrCloudSetFlipbook(HGrCloud cloud, u32 columns, u32 rows, u32 first, u32 count, f32 fps);

// enable: one flag an emitter; those behind the end are idle. True while there are particles.
bool GrCloudUpdate(HGrCloud cloud, f32 seconds, u32 enableCount, const u32 * enable);
f32 GrCloudStop(HGrCloud cloud);  // no more particles; seconds until the last one is gone
