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
    f32 beard = 0;        // from 0, shaven, to 1, full
    f32 eyeTilt = 0.06f;  // positive: the outer corners are higher
    f32 age = 0;          // 1: with wrinkles
};

struct FacialHair {  // in grey, because it gets the colour of the hair
    Mesh brows;
    Mesh beard;  // empty if there is none
};
Mesh FaceMake(Sex sex, u32 face, FacialHair * facialHair);

// without ears, which hair would collide with
void FaceAdd(SdfModel * model, Sex sex, const Face & face);
