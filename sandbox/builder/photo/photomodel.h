// photomodel.h - models as their topics wrote them, to stand before a camera (photo.h).
#pragma once
#include "engine/gr/tex/grtex2d.h"
#include "engine/model/mdlpose.h"
#include "sandbox/builder/model/pose.h"
#include "sandbox/builder/picture.h"
#include <vector>

struct PhotoArt {  // a picture with all its levels, repeated on all sides
    Coord2u dims = {};
    std::vector<std::vector<u32>> levels;  // ARGB, from the largest

    Paint At(const Coord3f & place, u32 level) const;  // x, y: 0 to 1
};
PhotoArt PhotoArtOf(u8 ** image, GrFormat format, Coord2u dims, u32 levels);
PhotoArt PhotoArtRead(u32 fileId);

struct PhotoDress {  // what people choose
    u32 skin = ~0u;  // ARGB
    u32 hair = ~0u;
    GrColorAdjustment dye = {};
};
struct PhotoSurface {  // one of a model's materials, its layers laid over each other
    PhotoArt art;
    PhotoArt light;  // what shines by itself; may be empty
    bool isShown = true;
    bool isCut;  // has holes, and two sides
    bool isLit;
};

struct PhotoVertex {
    Coord3f at;
    Coord3f normal;
    Coord2f art;
    u32 group;
};
struct PhotoMesh {
    u32 material;
    std::vector<PhotoVertex> vertices;
    std::vector<u32> indices;
    std::vector<MdlGroup> groups;
};
struct PhotoModel {
    MdlFile file;
    f32 radius = 0;  // around its place
    std::vector<PhotoMesh> meshes;
    std::vector<PhotoSurface> surfaces;  // undyed, one a material
};
const PhotoModel & PhotoModelOf(u32 fileId);  // read once; any thread
std::vector<PhotoSurface> PhotoDressed(const PhotoModel & model, const PhotoDress & dress);

GrMatrix PhotoPlace(const Coord3f & at, const Turn & turn = {}, f32 size = 1);
// A matrix a bone, at a moment of a sequence.
std::vector<GrMatrix> PhotoPose(const PhotoModel & body, u32 sequence, f32 seconds, const GrMatrix & place);
// Where another model hangs that belongs there.
GrMatrix PhotoPoint(const PhotoModel & body, const std::vector<GrMatrix> & bones, u32 key);
