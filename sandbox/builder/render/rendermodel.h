// rendermodel.h - reads models written by other topics, for the software renderer (renderer.h).
#pragma once
#include "engine/gr/tex/grtex2d.h"
#include "engine/model/mdlpose.h"
#include "sandbox/builder/image.h"
#include "sandbox/builder/model/pose.h"
#include <vector>

struct RenderTexture {  // with all mipmaps; repeats in both directions
    Coord2u dims = {};
    std::vector<std::vector<u32>> levels;  // ARGB, largest first

    Color Sample(const Coord3f & uv, u32 level) const;  // x, y: 0 to 1
};
RenderTexture RenderTextureFromImage(u8 ** image, GrFormat format, Coord2u dims, u32 levels);
RenderTexture RenderTextureRead(u32 fileId);

struct RenderBodyColors {  // colours chosen for a character
    u32 skin = ~0u;        // ARGB
    u32 hair = ~0u;
    GrColorAdjustment dye = {};
};
struct RenderMaterial {  // one material of a model, with its layers combined
    RenderTexture texture;
    RenderTexture emissive;  // may be empty
    bool isVisible = true;
    bool isAlphaTested;  // has holes, and is visible from both sides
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
    f32 radius = 0;  // around the origin
    std::vector<RenderMesh> meshes;
    std::vector<RenderMaterial> materials;  // without dyes, one per material
};
const RenderModel & RenderGetModel(u32 fileId);  // Loads each model once. Thread-safe.
std::vector<RenderMaterial> RenderBuildMaterials(const RenderModel & model, const RenderBodyColors & colors);

GrMatrix MakeTransform(const Coord3f & position, const Rotation & rotation = {}, f32 scale = 1);
// Returns the matrix of each bone at a time of a sequence.
std::vector<GrMatrix> RenderCalcBoneTransforms(const RenderModel & body, u32 sequenceId, f32 seconds,
                                               const GrMatrix & transform);
// Returns the transform of a model that is attached at this point, such as a weapon.
GrMatrix RenderAttachTransform(const RenderModel & body, const std::vector<GrMatrix> & bones, u32 key);
