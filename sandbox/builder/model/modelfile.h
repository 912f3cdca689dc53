// modelfile.h - writes a model file from meshes, bones and sequences, together with its textures.
//
//     ModelFile file(3000000);
//     file.AddTexturedMesh(mesh, FINISH_PLAIN);
//     file.AddAttachPoint(AV_ATTACH_CHEST, 0, ZUp(0, 0, 52));
//     file.Write();
//
// Textures get the nine ids after the model's own: leave them free. Ids below three million are built into the client
// and adjacent, so the textures of those models are stored under much higher ids.
#pragma once
#include "sandbox/builder/content.h"
#include "sandbox/builder/model/mesh.h"
#include "sandbox/builder/model/pose.h"

enum Finish : u32 {
    FINISH_PLAIN,
    FINISH_DYED,             // the overlay layer takes the dye's colour
    FINISH_SKIN,             // the base layer is tinted with MODEL_COLOR_SKIN, the overlay keeps its colour
    FINISH_GLOWING,          // the overlay layer is emissive
    FINISH_ALPHA_TEST,       // with holes where the texture is transparent, and visible from both sides
    FINISH_HAIR_ALPHA_TEST,  // the same, but MODEL_COLOR_HAIR tints the base layer
    FINISH_BAKED_LIGHT,      // the texture contains light and shadow
};
enum ModelColor : u32 {  // colours set by ModelSetSkin
    MODEL_COLOR_SKIN,
    MODEL_COLOR_HAIR,
};

class ModelFile {
public:
    // By default, the model has a single bone.
    explicit ModelFile(u32 fileId, const std::vector<MdlBone> & bones = {{MDL_NONE, {}}});

    // lodMesh: replaces the mesh at a distance. Without it, opaque meshes get simplified versions automatically.
    void AddTexturedMesh(const Mesh & mesh, Finish finish, u32 meshFlags = 0, const Mesh & lodMesh = {});
    void AddMesh(const Mesh & mesh, u32 material, u32 meshFlags = 0);  // does not add the mesh's textures
    // Multiplies the base layer of all meshes added later by a texture that repeats every `size` units. Half grey
    // leaves a colour unchanged.
    void SetDetailTexture(const Image & image, f32 size);
    // For materials with other textures. Returns the material's index.
    u32 AddMaterial(const MdlMaterial & material, const std::vector<MdlLayer> & layers);
    // returns the texture's index
    u32 AddTexture(const Image & image, ImageKind kind = IMAGE_COMPRESSED);
    void AddAttachPoint(u32 key, u32 bone, const Coord3f & position, const Coord3f & direction = VEC_FRONT);
    void AddSound(u32 key, u32 soundFile) { file.sounds.Add({key, soundFile}); }

    // A cloth that hangs from its first row. position: from u and v, both 0 to 1, v downwards
    struct ClothParams {
        u32 columns;
        u32 rows;
        u32 bone;
        u32 material;
        std::function<Coord3f(f32, f32)> position;
        std::function<Coord2f(f32, f32)> uv = [](f32 u, f32 v) { return Coord2f{u, v}; };
        std::vector<GrClothCollider> colliders = {};
        u32 stiffness = 8;  // 1 to 31
    };
    void AddCloth(const ClothParams & params);

    // Colours and sizes over a particle's lifetime, which may be empty. Sizes are in units and replace the cloud's own.
    void AddCloud(MdlCloud cloud, const std::vector<MdlEmitter> & emitters,
                  const std::vector<MdlColorKey> & colors = {}, const std::vector<MdlScaleKey> & sizes = {});
    // Adds a material with additive blending, for lights and particles.
    u32 AddGlowMaterial(const Image & image);

    // --- collision. Heights are relative to the ground.
    void AddObstacle(std::vector<Coord2f> corners);      // characters cannot walk inside
    void AddRoundObstacle(f32 radius, u32 corners = 8);  // the same, around the origin
    // size of the model's silhouette, for hiding distant props
    void AddSilhouette(f32 halfWidth, f32 height);
    void AddTrunk(f32 radius, f32 height);  // the solid part of a tree
    // These only block projectiles: the camera passes them, and props fade out if they block the view.
    void AddCollisionBox(const Coord3f & center, const Coord3f & halfSize,
                         MdlSolidType type = MDL_SOLID_SHOTS_ONLY);
    // A gable roof. down: horizontal unit vector from the ridge to an eave
    void AddCollisionRoof(const Coord2f & centre, const Coord2f & down, f32 halfLength, f32 halfSpan,
                          f32 eavesHeight, f32 ridgeHeight);
    void AddCollisionPillar(const Coord3f & foot, f32 radius, f32 height);

    // Computes the bounding cylinders, unless set.
    void Write(const SourceLocation & location = SourceLocation::current());

    MdlFile file;

private:
    void AddLods(const Mesh & mesh, u32 material);

    u32 m_fileId;
    u32 m_detailTexture = MDL_NONE;  // its texture
    f32 m_detailTextureSize = 1;
};

// Runs the jobs on several threads. Each job must write to its own result.
void RunInParallel(const std::vector<std::function<void()>> & jobs);
