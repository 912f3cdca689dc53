// photomodel.h - models as their topics wrote them, to stand before a camera (photo.h).
#pragma once
#include "engine/gr/tex/grtex2d.h"
#include "engine/model/mdlpose.h"
#include "sandbox/builder/model/pose.h"
#include "sandbox/builder/picture.h"
#include <vector>

struct RenderTexture {  // a picture with all its levels, repeated on all sides
    Coord2u dims = {};
    std::vector<std::vector<u32>> levels;  // ARGB, from the largest

    Color Sample(const Coord3f & place, u32 level) const;  // x, y: 0 to 1
};
RenderTexture RenderTextureFromImage(u8 ** image, GrFormat format, Coord2u dims, u32 levels);
RenderTexture RenderTextureRead(u32 fileId);

struct RenderBodyColors {  // what people choose
    u32 skin = ~0u;        // ARGB
    u32 hair = ~0u;
    GrColorAdjustment dye = {};
};
struct RenderMaterial {  // one of a model's materials, its layers laid over each other
    RenderTexture texture;
    RenderTexture emissive;  // what shines by itself; may be empty
    bool isVisible = true;
    bool isAlphaTested;  // has holes, and two sides
    bool isLit;
};

struct RenderVertex {
    Coord3f position;
    Coord3f normal;
    Coord2f uv;
    u32 group;
};
struct RenderMesh {
    u32 material;
    std::vector<RenderVertex> vertices;
    std::vector<u32> indices;
    std::vector<MdlGroup> groups;
};
struct RenderModel {
    MdlFile file;
    f32 radius = 0;  // around its place
    std::vector<RenderMesh> meshes;
    std::vector<RenderMaterial> materials;  // undyed, one a material
};
const RenderModel & RenderGetModel(u32 fileId);  // read once; any thread
std::vector<RenderMaterial> RenderDyedMaterials(const RenderModel & model, const RenderBodyColors & dress);

GrMatrix MakeTransform(const Coord3f & at, const Rotation & turn = {}, f32 size = 1);
// A matrix a bone, at a moment of a sequence.
std::vector<GrMatrix> RenderModelPose(const RenderModel & body, u32 sequence, f32 seconds,
                                      const GrMatrix & place);
// Where another model hangs that belongs there.
GrMatrix RenderAttachTransform(const RenderModel & body, const std::vector<GrMatrix> & bones, u32 key);
