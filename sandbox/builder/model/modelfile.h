// modelfile.h - puts skins, bones and motions together to a model file, with the textures that belong to it.
//
//     ModelFile file(3000000, {{MDL_NONE, {}}});
//     file.AddTexturedMesh(skin, FINISH_PLAIN);
//     file.AddPoint(AV_ATTACH_CHEST, 0, At(0, 0, 52));
//     file.Write();
//
// A model's textures have the ids behind its own; leave nine free. Ids below three million stand in the program and lie
// side by side, so the textures of those models have ids far behind.
#pragma once
#include "sandbox/builder/content.h"
#include "sandbox/builder/model/pose.h"
#include "sandbox/builder/model/skin.h"

enum Finish : u32 {
    FINISH_PLAIN,
    FINISH_DYED,     // the second layer takes the dye
    FINISH_SKIN,     // the first layer takes the colour of the skin, MODEL_COLOR_SKIN; the second one its own
    FINISH_GLOWING,  // the second layer shines by itself
    FINISH_ALPHA_TEST,       // has holes where the picture is clear, and two sides
    FINISH_HAIR_ALPHA_TEST,  // the same in the colour of the hair, MODEL_COLOR_HAIR
    FINISH_BAKED_LIGHT,      // light and shadow are in the picture
};
enum ModelColor : u32 {  // of those that ModelSetSkin is given
    MODEL_COLOR_SKIN,
    MODEL_COLOR_HAIR,
};

class ModelFile {
public:
    ModelFile(u32 fileId, const std::vector<MdlBone> & bones);

    // small: takes its place where the model is small in the picture. What has no holes gets some by itself.
    void AddTexturedMesh(const Mesh & skin, Finish finish, u32 meshFlags = 0, const Mesh & small = {});
    void AddMesh(const Mesh & skin, u32 material, u32 meshFlags = 0);  // its pictures stay unused
    // From here on a picture that repeats every so many units lies over the first layer of all skins, twice as
    // bright as it is.
    void SetDetailTexture(const Image & picture, f32 size);
    // For what takes its texture from elsewhere; gives the material's index.
    u32 AddMaterial(const MdlMaterial & material, const std::vector<MdlLayer> & layers);
    u32 AddTexture(const Image & picture, ImageKind kind = IMAGE_COMPRESSED);  // gives its index
    void AddAttachPoint(u32 key, u32 bone, const Coord3f & place, const Coord3f & direction = VEC_FRONT);
    void AddSound(u32 key, u32 soundFile) { file.sounds.Add({key, soundFile}); }

    // Hangs from its first row. place: of u from side to side and v downward, both 0 to 1.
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
    void AddCloth(const ClothParams & plan);

    // Colours and sizes (in units, in the place of the cloud's own) over the age of a particle; both may be empty.
    void AddCloud(MdlCloud cloud, const std::vector<MdlEmitter> & emitters,
                  const std::vector<MdlColorKey> & colors = {}, const std::vector<MdlScaleKey> & sizes = {});
    // A material that is added to what lies behind it, for lights and particles.
    u32 AddGlowMaterial(const Image & picture);

    // --- what one runs into; heights count from the ground
    void AddObstacle(std::vector<Coord2f> corners);      // nobody walks inside
    void AddRoundObstacle(f32 radius, u32 corners = 8);  // the same around the middle
    void AddSilhouette(f32 halfWidth, f32 height);             // how it is seen from afar
    void AddTrunk(f32 radius, f32 height);               // the part of a tree that stands in the way
    void AddCollisionBox(const Coord3f & center, const Coord3f & halfSides, MdlSolidType type = MDL_SOLID_WALL);
    void AddCollisionRoof(const Coord2f & half, f32 eaves, f32 ridge);  // a roof whose ridge lies along x
    void AddCollisionPillar(const Coord3f & foot, f32 radius, f32 height, MdlSolidType type = MDL_SOLID_WALL);

    // The cylinders are measured when they are still empty.
    void Write(const SourceLocation & place = SourceLocation::current());

    MdlFile file;

private:
    void AddLods(const Mesh & skin, u32 material);

    u32 m_fileId;
    u32 m_detailTexture = MDL_NONE;  // its texture
    f32 m_detailTextureSize = 1;
};

// Runs them on several processors; each fills a place of its own.
void ModelMakeParallel(const std::vector<std::function<void()>> & jobs);
