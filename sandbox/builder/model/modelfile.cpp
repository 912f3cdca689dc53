#include "sandbox/builder/model/modelfile.h"
#include "tools/compile/mdlwrite.h"
#include <algorithm>
#include <array>
#include <atomic>
#include <map>
#include <thread>

ModelFile::ModelFile(u32 fileId, const std::vector<MdlBone> & bones) : m_fileId(fileId) {
    file.header.linkScale = 1;
    for (const MdlBone & bone : bones) file.bones.Add(bone);
}

static u32 FirstTexture(u32 fileId) {
    constexpr u32 NAMED = 3000000, BEHIND = 10000000;
    return fileId < NAMED ? BEHIND + fileId * 10 : fileId + 1;
}

u32 ModelFile::AddTexture(const Image & picture, ImageKind kind) {
    file.textures.Add(FirstTexture(m_fileId) + file.textures.Count());
    ImageWrite(file.textures[file.textures.Count() - 1], picture, kind);
    return file.textures.Count() - 1;
}

u32 ModelFile::AddMaterial(const MdlMaterial & material, const std::vector<MdlLayer> & layers) {
    file.materials.Add(material);
    file.materials[file.materials.Count() - 1].layerCount = static_cast<u32>(layers.size());
    for (const MdlLayer & layer : layers) file.layers.Add(layer);
    return file.materials.Count() - 1;
}

void ModelFile::AddAttachPoint(u32 key, u32 bone, const Coord3f & place, const Coord3f & direction) {
    file.attachPoints.Add({key, bone, place, Normalize(direction)});
}

void ModelFile::SetDetailTexture(const Image & picture, f32 size) {
    m_detailTexture = AddTexture(picture);
    m_detailTextureSize = size;
}

void ModelFile::AddTexturedMesh(const Mesh & skin, Finish finish, u32 meshFlags, const Mesh & small) {
    std::vector<MdlLayer> layers = {{AddTexture(skin.baseImage), MDL_NONE, GR_TEXOP_LOAD, 0, 0, 0, {}}};
    if (m_detailTexture != MDL_NONE) layers.push_back({m_detailTexture, MDL_NONE, GR_TEXOP_MODULATE_2X, 0, 0, 1, {}});
    const bool shines = finish == FINISH_GLOWING, isTinted = finish == FINISH_SKIN;
    if (skin.overlayImage.width) {
        const u32 blit = finish == FINISH_DYED ? u32{MODEL_BLIT_DYE} : MDL_NONE;
        const u32 flags = shines ? MDL_LAYER_EMISSIVE : isTinted ? MDL_LAYER_UNTINTED : 0;
        layers.push_back(
            {AddTexture(skin.overlayImage), blit, shines ? GR_TEXOP_ADD : GR_TEXOP_BLEND_ALPHA, flags, 0, 0, {}});
    }
    const u32 color = finish == FINISH_SKIN              ? u32{MODEL_COLOR_SKIN}
                      : finish == FINISH_HAIR_ALPHA_TEST ? u32{MODEL_COLOR_HAIR}
                                                         : MDL_NONE;
    const bool isAlphaTested = finish == FINISH_ALPHA_TEST || finish == FINISH_HAIR_ALPHA_TEST;
    const u32 material =
        AddMaterial({isAlphaTested ? GR_TEXOP_LOAD_IF_ALPHA : GR_TEXOP_LOAD, isAlphaTested ? GR_MATERIAL_DISABLE_CULLING : 0,
                     GR_SORT_DEFAULT, finish != FINISH_BAKED_LIGHT, color, 0},
                    layers);
    AddMesh(skin, material, meshFlags);
    if (!small.indices.empty())
        AddMesh(small, material, MDL_MESH_LOD_UNIT);
    else if (!isAlphaTested && !meshFlags)
        AddLods(skin, material);
}

// For where the model is small in the picture, as far as it saves much.
void ModelFile::AddLods(const Mesh & skin, u32 material) {
    constexpr f32 LOSS = 0.007f, WORTH = 0.7f;  // of the size: half a pixel there; of the triangles
    f32 size = 0;
    for (const MeshVertex & vertex : skin.vertices) size = std::max(size, Length(vertex.position));
    for (const MdlBone & bone : file.bones) size = std::max(size, Length(bone.position));
    usize indices = skin.indices.size();
    for (u32 level = 1; level < MDL_LOD_LEVELS; ++level) {
        const Mesh small = MeshSimplify(skin, size * LOSS * static_cast<f32>(1 << (level - 1)));
        if (static_cast<f32>(small.indices.size()) >= WORTH * static_cast<f32>(indices)) continue;
        AddMesh(small, material, level * MDL_MESH_LOD_UNIT);
        indices = small.indices.size();
    }
}

using Bones = std::array<u8, 4>;
using Groups = std::map<Bones, std::vector<u32>>;  // vertices by the bones that they follow

// A mesh that has more is placed by the processor in each frame: a device has no room for their matrices. The smallest
// groups go over to those that follow most of their bones.
static void Unite(Groups * groups) {
    constexpr usize MOST = 67;
    while (groups->size() > MOST) {
        const auto gone = groups->extract(std::ranges::min_element(
            *groups, {}, [](const Groups::value_type & group) { return group.second.size(); }));
        const auto likeness = [&](const Groups::value_type & group) {
            Bones both;
            return std::ranges::set_intersection(group.first, gone.key(), both.begin()).out - both.begin();
        };
        std::vector<u32> & members = std::ranges::max_element(*groups, {}, likeness)->second;
        members.insert(members.end(), gone.mapped().begin(), gone.mapped().end());
    }
}

void ModelFile::AddMesh(const Mesh & skin, u32 material, u32 meshFlags) {
    u32 firstLayer = 0, setCount = 1;
    for (u32 i = 0; i < material; ++i) firstLayer += file.materials[i].layerCount;
    for (u32 i = 0; i < file.materials[material].layerCount; ++i)
        setCount = std::max(setCount, static_cast<u32>(std::max(file.layers[firstLayer + i].coords, 0)) + 1);
    // Vertices lie sorted by the bones that they follow.
    Groups groups;
    for (u32 i = 0; i < skin.vertices.size(); ++i) groups[std::to_array(skin.vertices[i].bones)].push_back(i);
    Unite(&groups);
    std::vector<u16> place(skin.vertices.size());
    u32 group = 0, count = 0;
    for (const auto & [bones, members] : groups) {
        const bool isHalved = bones[0] == bones[1] && bones[2] == bones[3];
        MdlGroup record = {bones[0] == bones[3] ? 1u
                           : isHalved           ? 2u
                                                : 4u,
                           {bones[0], isHalved ? bones[2] : bones[1], bones[2], bones[3]}};
        std::fill(record.bones + record.boneCount, record.bones + 4, 0u);
        file.groups.Add(record);
        for (const u32 i : members) {
            const MeshVertex & v = skin.vertices[i];
            const Coord2f sets[2] = {v.uv, {v.tilingUv.x / m_detailTextureSize, v.tilingUv.y / m_detailTextureSize}};
            const auto store = [&](const auto & value) {
                file.vertices.AddArray(reinterpret_cast<const u8 *>(&value), sizeof(value));
            };
            store(v.position);
            if (groups.size() > 1) store(group);
            store(v.normal);
            for (u32 set = 0; set < setCount; ++set) store(sets[set]);
            place[i] = static_cast<u16>(count++);
        }
        ++group;
    }
    for (const u16 index : skin.indices) file.indices.Add(place[index]);
    file.meshes.Add(
        {material, meshFlags,
         GR_FVF_POSITION | (group > 1 ? GR_FVF_GROUP : 0) | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(setCount), count,
         static_cast<u32>(skin.indices.size()), group});
}

void ModelFile::AddCloth(const ClothParams & plan) {
    constexpr f32 MASS = 4;  // it hangs, and does not fly at every breath of wind
    const u32 columns = plan.columns, rows = plan.rows, first = file.clothVertices.Count();
    const u32 indices = file.clothIndices.Count(), constraints = file.constraints.Count();
    const auto join = [&](u32 a, u32 b) {
        file.constraints.Add(
            {a, b, Length(file.clothVertices[first + a].position - file.clothVertices[first + b].position)});
    };
    for (u32 i = 0; i < columns * rows; ++i) {
        const f32 u = static_cast<f32>(i % columns) / static_cast<f32>(columns - 1);
        const f32 v = static_cast<f32>(i / columns) / static_cast<f32>(rows - 1);
        file.clothVertices.Add({plan.position(u, v), plan.uv(u, v), plan.bone});
    }
    for (u32 i = 0; i < columns * rows; ++i) {
        const bool hasRight = i % columns + 1 < columns, hasBelow = i / columns + 1 < rows;
        if (hasRight) join(i, i + 1);
        if (hasBelow) join(i, i + columns);
        if (!hasRight || !hasBelow) continue;
        join(i, i + columns + 1), join(i + 1, i + columns);
        for (const u32 corner : {i, i + 1, i + columns, i + 1, i + columns + 1, i + columns})
            file.clothIndices.Add(static_cast<u16>(corner));
    }
    for (const GrClothCollider & collider : plan.colliders) file.colliders.Add(collider);
    file.cloths.Add({plan.material, GR_CLOTH_TWO_SIDED | GR_CLOTH_UNIT_NORMALS, columns * rows, columns,
                     file.clothIndices.Count() - indices, file.constraints.Count() - constraints,
                     static_cast<u32>(plan.colliders.size()), plan.stiffness, MASS});
}

void ModelFile::AddCloud(MdlCloud cloud, const std::vector<MdlEmitter> & emitters,
                         const std::vector<MdlColorKey> & colors, const std::vector<MdlScaleKey> & sizes) {
    cloud.emitterCount = static_cast<u32>(emitters.size());
    cloud.colorCount = static_cast<u32>(colors.size());
    cloud.scaleCount = static_cast<u32>(sizes.size());
    file.clouds.Add(cloud);
    for (const MdlEmitter & emitter : emitters) file.emitters.Add(emitter);
    for (const MdlColorKey & key : colors) file.colors.Add(key);
    for (const MdlScaleKey & key : sizes) file.scales.Add(key);
}

u32 ModelFile::AddGlowMaterial(const Image & picture) {
    const u32 flags = GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_DEPTH_WRITE;
    return AddMaterial({GR_TEXOP_ADD_BY_ALPHA, flags, GR_SORT_DEFAULT, false, MDL_NONE, 0},
                       {{AddTexture(picture, IMAGE_MIPMAPPED), MDL_NONE, GR_TEXOP_LOAD, 0, 0, 0, {}}});
}

void ModelFile::AddObstacle(std::vector<Coord2f> corners) {
    corners.push_back(corners[0]);  // nobody closes it for us
    for (usize i = 0; i < corners.size(); ++i)
        file.outline.Add({0,
                          i + 1 == corners.size() ? MDL_OUTLINE_LOOP_END : u8{0},
                          0,
                          0,
                          {corners[i].x, corners[i].y, 0}});
}

void ModelFile::AddRoundObstacle(f32 radius, u32 corners) {
    std::vector<Coord2f> loop;
    for (u32 i = 0; i < corners; ++i) {
        const f32 turn = (static_cast<f32>(i) + 0.5f) * 6.2831853f / static_cast<f32>(corners);
        loop.push_back({std::sin(turn) * radius, std::cos(turn) * radius});
    }
    AddObstacle(loop);
    file.radii.Add({0, radius});
}

void ModelFile::AddSilhouette(f32 halfWidth, f32 height) {
    file.shapes.Add({MDL_SHAPE_SILHOUETTE, halfWidth, height});
}
void ModelFile::AddTrunk(f32 radius, f32 height) { file.shapes.Add({MDL_SHAPE_TRUNK, radius, height}); }

void ModelFile::AddCollisionBox(const Coord3f & center, const Coord3f & half, MdlSolidType type) {
    file.solids.Add({type, 6});
    for (const f32 side : {1.0f, -1.0f}) {
        file.planes.Add({{side, 0, 0}, -half.x - side * center.x});
        file.planes.Add({{0, side, 0}, -half.y - side * center.y});
        file.planes.Add({{0, 0, side}, -half.z - side * center.z});
    }
}

void ModelFile::AddCollisionRoof(const Coord2f & half, f32 eaves, f32 ridge) {
    file.solids.Add({MDL_SOLID_WALL, 5});
    file.planes.Add({{0, 0, 1}, eaves});
    for (const f32 side : {1.0f, -1.0f}) {
        const f32 rise = ridge - eaves, length = std::hypot(rise, half.y);
        file.planes.Add({{side, 0, 0}, -half.x});
        file.planes.Add({{0, side * rise / length, -half.y / length}, -half.y * ridge / length});
    }
}

void ModelFile::AddCollisionPillar(const Coord3f & foot, f32 radius, f32 height, MdlSolidType type) {
    constexpr u32 SIDES = 6;
    file.solids.Add({type, SIDES + 2});
    file.planes.Add({{0, 0, 1}, -foot.z});
    file.planes.Add({{0, 0, -1}, foot.z - height});
    for (u32 i = 0; i < SIDES; ++i) {
        const f32 turn = static_cast<f32>(i) * 6.2831853f / SIDES;
        const Coord3f out = {std::sin(turn), std::cos(turn), 0};
        file.planes.Add({out, -radius - MathDot3(out, foot)});
    }
}

static ModelCylinder Measured(const MdlFile & file) {
    ModelCylinder cylinder = {};
    const u8 * vertex = file.vertices.Data();
    for (const MdlMesh & mesh : file.meshes)
        for (u32 i = 0; i < mesh.vertexCount; ++i, vertex += GrFvfGetStride(mesh.fvf)) {
            const Coord3f at = MemLoad<Coord3f>(vertex);
            cylinder.radius = std::max(cylinder.radius, std::hypot(at.x, at.y));
            cylinder.top = std::max(cylinder.top, -at.z);
            cylinder.bottom = std::min(cylinder.bottom, -at.z);
        }
    return cylinder;
}

void ModelFile::Write(const SourceLocation & place) {
    for (ModelCylinder & cylinder : file.header.cylinders)
        if (cylinder.radius == 0) cylinder = Measured(file);
    TArray<u8> bytes;
    if (const char * error = MdlFileWrite(file, &bytes))
        ContentFail(place.file, place.line, "model %u: %s", m_fileId, error);
    ContentWrite(m_fileId, bytes.Data(), bytes.Count(), place);
}

void ModelMakeParallel(const std::vector<std::function<void()>> & jobs) {
    constexpr u32 MOST = 4;  // topics are made side by side
    std::atomic<u32> next = 0;
    std::vector<std::thread> workers;
    for (u32 i = 0; i < std::min(MOST, std::max(1u, std::thread::hardware_concurrency())); ++i)
        workers.emplace_back([&] {
            for (u32 job; (job = next++) < jobs.size();) jobs[job]();
        });
    for (std::thread & worker : workers) worker.join();
}
