// effect.h - effects made of a few components: bursts of sparks, rising sparks, rings, lights, pillars.
//
// An effect plays in its sequence 0. Its origin is the position where the game shows it: at the feet, at a
// hit, or in a hand. It follows the agent unless its file flags say otherwise.
#pragma once
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/model/modelfile.h"

struct Glow {        // colours over the lifetime of a particle
    u32 startColor;  // RRGGBB
    u32 middleColor;
    u32 endColor;
};

class Effect {
public:
    Effect(u32 fileId, f32 seconds, u32 attachKey = 0);

    struct Sparks {
        u32 count;
        f32 size;  // of each particle, in units
        f32 lifeSeconds;
        f32 speed = 0;          // in random directions
        f32 radius = 0;         // of the emitter
        Coord3f velocity = {};  // common direction, units per second
        Coord3f acceleration = {};
        f32 firstSeconds = 0;  // first and last emission
        f32 lastSeconds = 0.06f;
        Coord3f position = {};
        bool isFlat = false;  // emits from a disc, otherwise from a sphere
        u32 bone = 0;
        bool isDust = false;  // alpha-blended and growing; otherwise it glows
        f32 dustOpacity = 0.33f;
    };
    void AddSparks(const Glow & glow, const Sparks & sparks);
    // A ring that grows from one radius to the other while it fades. `normal`: perpendicular to the ring.
    // By default, it hovers above the feet, so that slopes do not hide one side of it.
    void AddRing(u32 color, f32 fromRadius, f32 toRadius, f32 beginSeconds, f32 endSeconds,
                 const Coord3f & position = ZUp(0, 0, 7), const Coord3f & normal = VEC_UP);
    // A sign on the ground: lines from the centre to a rim.
    struct Sign {
        u32 lines;
        f32 swirl = 0;      // turns of each line
        f32 zigzag = 0;     // turns by which it swings to both sides
        f32 rimHeight = 0;  // of waves in the rim, as a fraction of the radius
    };
    void AddSign(u32 color, const Sign & sign, f32 fromRadius, f32 toRadius, f32 beginSeconds,
                 f32 endSeconds);
    void AddLight(u32 color, f32 size, f32 beginSeconds, f32 fullSeconds, f32 endSeconds,
                  const Coord3f & position = {});
    // A solid object that pops up and shrinks away.
    void AddMesh(Mesh mesh, f32 beginSeconds, f32 endSeconds);
    void AddPillar(u32 color, f32 width, f32 height, f32 beginSeconds, f32 fullSeconds, f32 endSeconds);
    void Write(const SourceLocation & location = SourceLocation::current());

    ModelFile model;
    Sequence sequence;

private:
    void AddDisc(const Image & texture, f32 fromRadius, f32 toRadius, f32 beginSeconds, f32 endSeconds,
                 const Coord3f & position, const Coord3f & normal);
    u32 AddBone(const Coord3f & position);
    void AddFade(u32 mesh, f32 beginSeconds, f32 fullSeconds, f32 endSeconds);

    u32 m_sparkMaterial = MDL_NONE;
    u32 m_emitterCount = 0;
};
