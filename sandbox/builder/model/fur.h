// fur.h - tufts that stand out from a skin: small cards with strands on them, so that its outline is not smooth.
#pragma once
#include "sandbox/builder/model/skin.h"

struct FurStrands {
    f32 spread = 0.4f;  // how much lighter one is than another
    f32 rise = 0.35f;   // how much lighter the tips are than the roots
    f32 taper = 0.8f;   // how much thinner they become: the less, the fewer gaps
};

class Fur {
public:
    // colors: of the tufts that can be grown; coat: the solid's skin, which gives the bones; ground: what the strands
    // lie on where they reach beyond the solid
    Fur(const SdfModel & solid, const Mesh & coat, const std::vector<Color> & colors,
        const SdfModel * ground = nullptr, const FurStrands & strands = {});

    struct Tuft {
        Coord3f origin;  // it grows where the way outwards from here leaves the solid
        Coord3f normal;     // of length 1
        Coord3f strandDirection;   // where the strands lie
        f32 length;
        f32 lift = 0.24f;  // of the tips, as a share of the length
        u32 color = 0;
        f32 width = 0.84f;  // a share, too
    };
    void AddTuft(const Tuft & tuft);
    // Where the way outwards leaves the solid; false: it meets nothing.
    bool FindSurface(const Coord3f & middle, const Coord3f & out, Coord3f * at) const;

    Mesh mesh;  // for FINISH_ALPHA_TEST or FINISH_HAIR_ALPHA_TEST

private:
    const SdfModel & m_solid;
    const SdfModel & m_ground;
    const Mesh & m_coat;
    const f32 m_colors;
};
