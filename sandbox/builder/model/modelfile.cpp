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

static u32 GetFirstTextureId(u32 fileId) {
    constexpr u32 BUILT_IN_IDS = 3000000, TEXTURE_IDS = 10000000;
    return fileId < BUILT_IN_IDS ? TEXTURE_IDS + fileId * 10 : fileId + 1;
}

u32 ModelFile::AddTexture(const Image & image, ImageKind kind) {
    file.textures.Add(GetFirstTextureId(m_fileId) + file.textures.Count());
    ImageWrite(file.textures[file.textures.Count() - 1], image, kind);
    return file.textures.Count() - 1;
}

u32 ModelFile::AddMaterial(const MdlMaterial & material, const std::vector<MdlLayer> & layers) {
    file.materials.Add(material);
    file.materials[file.materials.Count() - 1].layerCount = static_cast<u32>(layers.size());
    for (const MdlLayer & layer : layers) file.layers.Add(layer);
    return file.materials.Count() - 1;
}

void ModelFile::AddAttachPoint(u32 key, u32 bone, const Coord3f & position, const Coord3f & direction) {
    file.attachPoints.Add({key, bone, position, Normalize(direction)});
}

void ModelFile::SetDetailTexture(const Image & image, f32 size) {
    m_detailTexture = AddTexture(image);
    m_detailTextureSize = size;
}

void ModelFile::AddTexturedMesh(const Mesh & mesh, Finish finish, u32 meshFlags, const Mesh & lodMesh) {
    std::vector<MdlLayer> layers = {
        {.texture = AddTexture(mesh.baseImage), .blit = MDL_NONE, .op = GR_TEXOP_LOAD}};
    if (m_detailTexture != MDL_NONE)
        layers.push_back(
            {.texture = m_detailTexture, .blit = MDL_NONE, .op = GR_TEXOP_MODULATE_2X, .coords = 1});
    const bool isTinted = finish == FINISH_SKIN || finish == FINISH_HAIR_ALPHA_TEST;
    if (mesh.overlayImage.width) {
        const u32 blit = finish == FINISH_DYED ? u32{MODEL_BLIT_DYE} : MDL_NONE;
        const u32 flags = finish == FINISH_GLOWING ? MDL_LAYER_EMISSIVE : isTinted ? MDL_LAYER_UNTINTED : 0;
        layers.push_back({AddTexture(mesh.overlayImage),
                          blit,
                          finish == FINISH_GLOWING ? GR_TEXOP_ADD : GR_TEXOP_BLEND_ALPHA,
                          flags,
                          0,
                          0,
                          {}});
    }
    const u32 color = finish == FINISH_SKIN              ? u32{MODEL_COLOR_SKIN}
                      : finish == FINISH_HAIR_ALPHA_TEST ? u32{MODEL_COLOR_HAIR}
                                                         : MDL_NONE;
    const bool isAlphaTested = finish == FINISH_ALPHA_TEST || finish == FINISH_HAIR_ALPHA_TEST;
    const u32 material = AddMaterial({isAlphaTested ? GR_TEXOP_LOAD_IF_ALPHA : GR_TEXOP_LOAD,
                                      isAlphaTested ? GR_MATERIAL_DISABLE_CULLING : 0, GR_SORT_DEFAULT,
                                      finish != FINISH_BAKED_LIGHT, color, 0},
                                     layers);
    AddMesh(mesh, material, meshFlags);
    if (!lodMesh.indices.empty())
        AddMesh(lodMesh, material, MDL_MESH_LOD_UNIT);
    else if (!isAlphaTested && !meshFlags)
        AddLods(mesh, material);
}

// Adds simplified meshes for greater distances, unless they save too few triangles.
void ModelFile::AddLods(const Mesh & mesh, u32 material) {
    constexpr f32 MAX_ERROR =
        0.007f;  // relative to the model's size: half a pixel at the distance where the mesh is used
    constexpr f32 MAX_TRIANGLE_FRACTION = 0.7f;
    f32 size = 0;
    for (const MeshVertex & vertex : mesh.vertices) size = std::max(size, Length(vertex.position));
    for (const MdlBone & bone : file.bones) size = std::max(size, Length(bone.position));
    usize indexCount = mesh.indices.size();
    for (u32 level = 1; level < MDL_LOD_LEVELS; ++level) {
        const Mesh simplified = MeshSimplify(mesh, size * MAX_ERROR * static_cast<f32>(1 << (level - 1)));
        if (static_cast<f32>(simplified.indices.size()) >=
            MAX_TRIANGLE_FRACTION * static_cast<f32>(indexCount))
            continue;
        AddMesh(simplified, material, level * MDL_MESH_LOD_UNIT);
        indexCount = simplified.indices.size();
    }
}

using Bones = std::array<u8, 4>;
using Groups = std::map<Bones, std::vector<u32>>;  // vertices by the bones that they follow

// A device has no room for the matrices of more bone groups: the CPU would have to transform the mesh in each frame. So
// the smallest groups are merged into those with the most bones in common.
static void MergeBoneGroups(Groups * groups) {
    constexpr usize MAX_GROUPS = 67;
    while (groups->size() > MAX_GROUPS) {
        const auto removed = groups->extract(std::ranges::min_element(
            *groups, {}, [](const Groups::value_type & group) { return group.second.size(); }));
        const auto countSharedBones = [&](const Groups::value_type & group) {
            Bones shared;
            return std::ranges::set_intersection(group.first, removed.key(), shared.begin()).out -
                   shared.begin();
        };
        std::vector<u32> & members = std::ranges::max_element(*groups, {}, countSharedBones)->second;
        members.insert(members.end(), removed.mapped().begin(), removed.mapped().end());
    }
}

void ModelFile::AddMesh(const Mesh & mesh, u32 material, u32 meshFlags) {
    u32 firstLayer = 0, setCount = 1;
    for (u32 i = 0; i < material; ++i) firstLayer += file.materials[i].layerCount;
    for (u32 i = 0; i < file.materials[material].layerCount; ++i)
        setCount = std::max(setCount, static_cast<u32>(std::max(file.layers[firstLayer + i].coords, 0)) + 1);
    // Vertices are sorted by bone group.
    Groups groups;
    for (u32 i = 0; i < mesh.vertices.size(); ++i) groups[std::to_array(mesh.vertices[i].bones)].push_back(i);
    MergeBoneGroups(&groups);
    std::vector<u16> newIndex(mesh.vertices.size());
    u32 group = 0, count = 0;
    for (const auto & [bones, members] : groups) {
        const bool hasTwoBones = bones[0] == bones[1] && bones[2] == bones[3];
        MdlGroup groupRecord = {bones[0] == bones[3] ? 1u
                                : hasTwoBones        ? 2u
                                                     : 4u,
                                {bones[0], hasTwoBones ? bones[2] : bones[1], bones[2], bones[3]}};
        std::fill(groupRecord.bones + groupRecord.boneCount, groupRecord.bones + 4, 0u);
        file.groups.Add(groupRecord);
        for (const u32 i : members) {
            const MeshVertex & v = mesh.vertices[i];
            const Coord2f uvs[2] = {v.uv,
                                    {v.tilingUv.x / m_detailTextureSize, v.tilingUv.y / m_detailTextureSize}};
            const auto store = [&](const auto & value) {
                file.vertices.AddArray(reinterpret_cast<const u8 *>(&value), sizeof(value));
            };
            store(v.position);
            if (groups.size() > 1) store(group);
            store(v.normal);
            for (u32 set = 0; set < setCount; ++set) store(uvs[set]);
            newIndex[i] = static_cast<u16>(count++);
        }
        ++group;
    }
    for (const u16 index : mesh.indices) file.indices.Add(newIndex[index]);
    file.meshes.Add(
        {material, meshFlags,
         GR_FVF_POSITION | (group > 1 ? GR_FVF_GROUP : 0) | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(setCount), count,
         static_cast<u32>(mesh.indices.size()), group});
}

void ModelFile::AddCloth(const ClothParams & params) {
    constexpr f32 MASS = 4;  // heavy enough not to flutter in light wind
    const u32 columns = params.columns, rows = params.rows, firstVertex = file.clothVertices.Count();
    const u32 firstIndex = file.clothIndices.Count(), firstConstraint = file.constraints.Count();
    const auto addConstraint = [&](u32 a, u32 b) {
        file.constraints.Add({a, b,
                              Length(file.clothVertices[firstVertex + a].position -
                                     file.clothVertices[firstVertex + b].position)});
    };
    for (u32 i = 0; i < columns * rows; ++i) {
        const f32 u = static_cast<f32>(i % columns) / static_cast<f32>(columns - 1);
        const f32 v = static_cast<f32>(i / columns) / static_cast<f32>(rows - 1);
        file.clothVertices.Add({params.position(u, v), params.uv(u, v), params.bone});
    }
    for (u32 i = 0; i < columns * rows; ++i) {
        const bool hasRight = i % columns + 1 < columns, hasBelow = i / columns + 1 < rows;
        if (hasRight) addConstraint(i, i + 1);
        if (hasBelow) addConstraint(i, i + columns);
        if (!hasRight || !hasBelow) continue;
        addConstraint(i, i + columns + 1), addConstraint(i + 1, i + columns);
        for (const u32 corner : {i, i + 1, i + columns, i + 1, i + columns + 1, i + columns})
            file.clothIndices.Add(static_cast<u16>(corner));
    }
    for (const GrClothCollider & collider : params.colliders) file.colliders.Add(collider);
    file.cloths.Add({params.material, GR_CLOTH_TWO_SIDED | GR_CLOTH_UNIT_NORMALS, columns * rows, columns,
                     file.clothIndices.Count() - firstIndex, file.constraints.Count() - firstConstraint,
                     static_cast<u32>(params.colliders.size()), params.stiffness, MASS});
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

u32 ModelFile::AddGlowMaterial(const Image & image) {
    const u32 flags = GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_DEPTH_WRITE;
    return AddMaterial(
        {.blend = GR_TEXOP_ADD_BY_ALPHA, .flags = flags, .sortOrder = GR_SORT_DEFAULT, .color = MDL_NONE},
        {{.texture = AddTexture(image, IMAGE_MIPMAPPED), .blit = MDL_NONE, .op = GR_TEXOP_LOAD}});
}

void ModelFile::AddObstacle(std::vector<Coord2f> corners) {
    corners.push_back(corners[0]);  // closes the outline
    for (usize i = 0; i < corners.size(); ++i)
        file.outline.Add({.polygon = 0,
                          .flags = i + 1 == corners.size() ? MDL_OUTLINE_LOOP_END : u8{0},
                          .portal = 0,
                          .farPolygon = 0,
                          .position = {corners[i].x, corners[i].y, 0}});
}

void ModelFile::AddRoundObstacle(f32 radius, u32 corners) {
    std::vector<Coord2f> circle;
    for (u32 i = 0; i < corners; ++i) {
        const f32 angle = (static_cast<f32>(i) + 0.5f) * TWO_PI / static_cast<f32>(corners);
        circle.push_back({std::sin(angle) * radius, std::cos(angle) * radius});
    }
    AddObstacle(circle);
    file.radii.Add({.key = 0, .radius = radius});
}

void ModelFile::AddSilhouette(f32 halfWidth, f32 height) {
    file.shapes.Add({MDL_SHAPE_SILHOUETTE, halfWidth, height});
}
void ModelFile::AddTrunk(f32 radius, f32 height) { file.shapes.Add({MDL_SHAPE_TRUNK, radius, height}); }

void ModelFile::AddCollisionBox(const Coord3f & center, const Coord3f & halfSize, MdlSolidType type) {
    file.solids.Add({.type = type, .planeCount = 6});
    for (const f32 side : {1.0f, -1.0f}) {
        file.planes.Add({{side, 0, 0}, -halfSize.x - side * center.x});
        file.planes.Add({{0, side, 0}, -halfSize.y - side * center.y});
        file.planes.Add({{0, 0, side}, -halfSize.z - side * center.z});
    }
}

void ModelFile::AddCollisionRoof(const Coord2f & centre, const Coord2f & down, f32 halfLength, f32 halfSpan,
                                 f32 eavesHeight, f32 ridgeHeight) {
    file.solids.Add({.type = MDL_SOLID_SHOTS_ONLY, .planeCount = 5});
    file.planes.Add({{0, 0, 1}, eavesHeight});
    const f32 rise = ridgeHeight - eavesHeight, slant = std::hypot(rise, halfSpan);
    const Coord3f ridge = ZUp(centre.x, centre.y, ridgeHeight);
    for (const f32 side : {1.0f, -1.0f}) {
        const Coord3f end = {side * down.y, -side * down.x, 0},
                      slope = {side * down.x * rise / slant, side * down.y * rise / slant, -halfSpan / slant};
        file.planes.Add({end, -halfLength - MathDot3(end, ridge)});
        file.planes.Add({slope, -MathDot3(slope, ridge)});
    }
}

void ModelFile::AddCollisionPillar(const Coord3f & foot, f32 radius, f32 height) {
    constexpr u32 SIDES = 6;
    file.solids.Add({.type = MDL_SOLID_SHOTS_ONLY, .planeCount = SIDES + 2});
    file.planes.Add({{0, 0, 1}, -foot.z});
    file.planes.Add({{0, 0, -1}, foot.z - height});
    for (u32 i = 0; i < SIDES; ++i) {
        const f32 angle = static_cast<f32>(i) * TWO_PI / SIDES;
        const Coord3f normal = {std::sin(angle), std::cos(angle), 0};
        file.planes.Add({normal, -radius - MathDot3(normal, foot)});
    }
}

static ModelCylinder MeasureCylinder(const MdlFile & file) {
    ModelCylinder cylinder = {};
    const u8 * vertex = file.vertices.Data();
    for (const MdlMesh & mesh : file.meshes)
        for (u32 i = 0; i < mesh.vertexCount; ++i, vertex += GrFvfGetStride(mesh.fvf)) {
            const Coord3f position = MemLoad<Coord3f>(vertex);
            cylinder.radius = std::max(cylinder.radius, std::hypot(position.x, position.y));
            cylinder.top = std::max(cylinder.top, -position.z);
            cylinder.bottom = std::min(cylinder.bottom, -position.z);
        }
    return cylinder;
}

void ModelFile::Write(const SourceLocation & location) {
    for (ModelCylinder & cylinder : file.header.cylinders)
        if (cylinder.radius == 0) cylinder = MeasureCylinder(file);
    TArray<u8> bytes;
    if (const char * error = MdlFileWrite(file, &bytes))
        ContentFail(location.file, location.line, "model %u: %s", m_fileId, error);
    ContentWrite(m_fileId, bytes.Data(), bytes.Count(), location);
}

void RunInParallel(const std::vector<std::function<void()>> & jobs) {
    constexpr u32 MAX_THREADS = 4;  // other topics are built in parallel
    std::atomic<u32> next = 0;
    std::vector<std::thread> workers;
    for (u32 i = 0; i < std::min(MAX_THREADS, std::max(1u, std::thread::hardware_concurrency())); ++i)
        workers.emplace_back([&] {
            for (u32 job; (job = next++) < jobs.size();) jobs[job]();
        });
    for (std::thread & worker : workers) worker.join();
}
