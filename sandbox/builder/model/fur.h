// fur.h - tufts of fur: small alpha-tested quads with strands on them, which break up a model's smooth outline.
#pragma once
#include "sandbox/builder/model/mesh.h"

struct FurStrands {
    f32 contrast = 0.4f;        // brightness differences between strands
    f32 tipBrightness = 0.35f;  // how much brighter the tips are than the roots
    f32 taper = 0.8f;  // how much narrower the tips are than the roots; lower values leave fewer gaps
    u32 count = 13;    // per tuft
};

class Fur {
public:
    // colors: available tuft colours; coat: the model's mesh, for bone weights
    Fur(const SdfModel & model, const Mesh & coat, const std::vector<Color> & colors,
        const FurStrands & strands = {});

    struct Tuft {
        Coord3f origin;  // the tuft grows where a ray from here along `normal` leaves the model
        Coord3f normal;  // unit vector
        Coord3f strandDirection;
        f32 length;
        f32 tipHeight = 0.24f;  // height of the tips above the surface, relative to the length
        u32 colorIndex = 0;
        f32 width = 0.84f;  // relative to the length
    };
    void AddTuft(const Tuft & tuft);
    // Finds the point where a ray from inside leaves the model. Returns false if there is none.
    bool FindSurface(const Coord3f & origin, const Coord3f & normal, Coord3f * position) const;

    Mesh mesh;  // use with FINISH_ALPHA_TEST or FINISH_HAIR_ALPHA_TEST

private:
    const SdfModel & m_model;
    const Mesh & m_coat;
    const f32 m_colorCount;
};
