// face.h - heads: what makes one somebody's, and how it is painted.
#pragma once
#include "sandbox/content/people/body.h"
#include "sandbox/content/people/files.h"

struct Face {  // factors and offsets around an even face
    f32 jaw = 1;
    f32 chin = 0;
    f32 cheek = 0;
    f32 nose = 1;
    f32 noseTip = 0;  // up
    f32 brow = 1;
    f32 eyes = 1;
    f32 lips = 1;
    f32 browWidth = 1;
    Color iris = {0.30f, 0.42f, 0.55f};
    f32 beard = 0;  // 0 shaven, 1 full
};

Mesh FaceMake(Sex sex, u32 face, Mesh * beard);  // which stays empty for who has none

void FaceAdd(SdfModel * model, Sex sex, const Face & face);  // without ears: hair lies on it
LayerColors FacePaint(Sex sex, const Face & face,
                      const SurfacePoint & point);  // the skin is grey, the rest in colour
