// effect.h - effects put together from a few parts: sparks that burst, sparks that rise, rings, lights, pillars.
//
// All of an effect plays in its sequence 0. Its origin is where it is shown: at the feet, on a blow, or in a hand. It stays
// with whoever it is shown on, but for what its file says otherwise.
#pragma once
#include "qv/agentview/avkeys.h"
#include "sandbox/builder/model/modelfile.h"

struct Glow {   // of what shines: when young, grown, and old
    u32 young;  // RRGGBB
    u32 grown;
    u32 old;
};

class Effect {
public:
    Effect(u32 fileId, f32 seconds, u32 attachKey = 0);

    struct Sparks {
        u32 count;
        f32 size;           // of each, in units
        f32 life;           // seconds
        f32 speed = 0;      // in any direction
        f32 radius = 0;     // of the place that they leave
        Coord3f way = {};   // units a second
        Coord3f pull = {};  // how that changes
        f32 from = 0;       // when the first leaves, and the last
        f32 to = 0.06f;
        Coord3f at = {};
        bool isFlat = false;  // from a disc, else from a ball
        u32 bone = 0;
        bool isDust = false;  // hides what lies behind it, and spreads; else it shines
    };
    void AddSparks(const Glow & glow, const Sparks & sparks);
    // On the ground, or looking along `out`; grows from one radius to the other while it fades.
    void AddRing(u32 color, f32 from, f32 to, f32 begin, f32 end, const Coord3f & at = At(0, 0, 1),
                 const Coord3f & out = VEC_UP);
    void AddLight(u32 color, f32 size, f32 begin, f32 top, f32 end, const Coord3f & at = {});
    // Springs up, and sinks back.
    void AddSolid(Mesh skin, f32 begin, f32 end);
    void AddPillar(u32 color, f32 width, f32 height, f32 begin, f32 top, f32 end);
    void Write(const SourceLocation & place = SourceLocation::current());

    ModelFile model;
    Sequence motion;

private:
    u32 AddBone(const Coord3f & at);
    void Fade(u32 mesh, f32 begin, f32 top, f32 end);

    u32 m_puff = MDL_NONE;
    u32 m_switches = 0;
};
