// face.h - heads: the parameters of a face, its model and its texture.
#pragma once
#include "sandbox/content/people/body.h"
#include "sandbox/content/people/files.h"

struct Face {  // factors and offsets relative to an average face
    f32 jaw = 1;
    f32 chin = 0;
    f32 cheek = 0;
    f32 nose = 1;
    f32 noseTip = 0;  // upward
    f32 brow = 1;
    f32 eyes = 1;
    f32 lips = 1;
    f32 browWidth = 1;
    Color iris = {0.30f, 0.42f, 0.55f};
    f32 beard = 0;  // from 0, shaven, to 1, full
};

Mesh FaceMake(Sex sex, u32 face, Mesh * beard);  // `beard` stays empty if there is none

// without ears, which hair would collide with
void FaceAdd(SdfModel * model, Sex sex, const Face & face);
// The skin is grey, everything else in colour.
LayerColors FacePaint(Sex sex, const Face & face, const SurfacePoint & point);
