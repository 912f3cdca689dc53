#include "engine/model/mdlbody.h"
#include "base/archive/file.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/model/grmodelint.h"
#include "engine/gr/view/grtrans.h"
#include "engine/model/mdlcloth.h"
#include <cmath>

// --- What is worn ------------------------------------------------------------------------------------

MdlDress::~MdlDress() {
    for (HGrTexture texture : textures) HandleCloseSafe(texture);
    for (HGrCloth cloth : cloths) HandleCloseSafe(cloth);
}

void MdlDress::SetTexture(u32 blit, HGrTexture texture) {
    HandleCloseSafe(std::exchange(textures[blit], texture));
}

void MdlBody::SetDress(u32 index, std::unique_ptr<MdlDress> dress) {
    m_dresses[index] = std::move(dress);
    Forget();
}

void MdlBody::SetTint(u32 color) {
    if (std::exchange(m_tint, color) != color) Forget();
}
void MdlBody::SetPlain(bool isPlain) {
    if (std::exchange(m_isPlain, isPlain) != isPlain) Forget();
}

void MdlBody::SetRenderGroup(u32 group) {
    m_renderGroup = group;
    for (const Drawn & drawn : m_drawn) {
        if (drawn.model) GrModelSetRenderGroup(drawn.model, group);
    }
}

void MdlBody::Forget() {
    for (Drawn & drawn : m_drawn) {
        if (drawn.model) ModelRetire(std::exchange(drawn.model, nullptr));
    }
    m_joined = {};
    m_parts.Clear();
    m_scrolls.Clear();
}

bool MdlBody::HasNewFiles() const {
    return std::any_of(m_dresses.begin(), m_dresses.end(), [](const std::unique_ptr<MdlDress> & dress) {
        return dress && !dress->isSeen && dress->data->IsLoaded();
    });
}

// --- The parts ---------------------------------------------------------------------------------------

static u32 Multiply(u32 a, u32 b) {  // each channel
    u32 out = 0;
    for (u32 shift = 0; shift < 32; shift += 8)
        out |= (a >> shift & 0xFF) * (b >> shift & 0xFF) / 255 << shift;
    return out;
}

void MdlBody::AddPart(u32 dressIndex, u32 materialIndex, u32 mesh, u32 cloth) {
    const MdlDress & dress = *m_dresses[dressIndex];
    const ModelData & data = *dress.data.Get();
    const u32 slot = data.File().materials[materialIndex].color;
    const bool isColored = slot < dress.colors.Count();
    Part part = {.dress = dressIndex, .material = materialIndex, .mesh = mesh, .cloth = cloth};
    part.color = (isColored ? Multiply(dress.colors[slot], m_tint) : m_tint) & 0xFFFFFF;
    part.isTinted = isColored || m_tint != 0xFFFFFFFF;
    if (cloth == MDL_NONE)
        data.GetGeosets(mesh, part.geosets);
    else
        std::fill_n(part.geosets, MDL_LOD_LEVELS, dress.cloths[cloth]);
    m_parts.Add(part);
}

bool MdlBody::CanJoin(const Part & part) {
    const bool isSeenFromAfar = !std::count(part.geosets, std::end(part.geosets), nullptr);
    return part.dress != OWN && part.cloth == MDL_NONE && isSeenFromAfar &&
           MdlCanJoin(BuildSurface(part), part.geosets[1]);
}

// What can be one mesh comes last.
void MdlBody::SortParts() {
    const auto stays = [this](const Part & part) { return !CanJoin(part); };
    const u32 count =
        static_cast<u32>(m_parts.end() - std::stable_partition(m_parts.begin(), m_parts.end(), stays));
    m_firstJoined = m_parts.Count() - (count > 1 ? std::min(count, MDL_JOIN_PARTS) : 0);
}

void MdlBody::CollectParts() {
    m_parts.Clear();
    for (u32 i = 0; i < m_dresses.size(); ++i) {
        MdlDress * dress = m_dresses[i].get();
        if (!dress || !dress->data->IsLoaded()) continue;
        const ModelData & data = *dress->data.Get();
        if (!std::exchange(dress->isSeen, true)) MdlClothsCreate(data, &dress->cloths);
        // Clothes that were made for another skeleton would hang from bones that are not there.
        if (i != OWN && data.BoneCount() > m_dresses[OWN]->data->BoneCount()) continue;
        const TArray<MdlMesh> & meshes = data.File().meshes;
        for (u32 mesh = 0; mesh < meshes.Count(); ++mesh) {
            if (data.Geoset(mesh) && meshes[mesh].flags < MDL_MESH_LOD_UNIT)
                AddPart(i, meshes[mesh].material, mesh, MDL_NONE);
        }
        for (u32 cloth = 0; cloth < dress->cloths.Count(); ++cloth) {
            if (dress->cloths[cloth]) AddPart(i, data.File().cloths[cloth].material, MDL_NONE, cloth);
        }
    }
    SortParts();
}

// --- Their materials ---------------------------------------------------------------------------------

i32 MdlBody::ScrollTransform(const Coord2f & rate) {
    static constexpr u32 MOST = 16;
    if (!rate.x && !rate.y) return -1;
    for (u32 i = 0; i < m_scrolls.Count(); ++i) {
        if (m_scrolls[i].rate == rate) return static_cast<i32>(i);
    }
    return m_scrolls.Count() < MOST ? static_cast<i32>(m_scrolls.Add({rate, {}})) : -1;
}

MdlSurface MdlBody::BuildSurface(const Part & part) {
    const MdlDress & dress = *m_dresses[part.dress];
    const ModelData & data = *dress.data.Get();
    MdlSurface surface = {&data.File().materials[part.material],
                          data.File().layers.Data() + data.FirstLayer(part.material)};
    surface.isTinted = part.isTinted;
    surface.moves = data.BoneCount() > 1;
    for (u32 i = 0; i < surface.material->layerCount; ++i) {
        const MdlLayer & layer = surface.layers[i];
        HGrTexture & texture = surface.textures[i];
        texture = layer.blit == MDL_NONE ? nullptr : dress.textures[layer.blit];
        if (!texture && layer.texture != MDL_NONE) texture = data.Texture(layer.texture);
        surface.transforms[i] = ScrollTransform(layer.scroll);
    }
    return surface;
}

HGrMaterial MdlBody::CreateMaterial(MdlSurface surface, MdlLook look) {
    TArray<HGrTexture> neutral;
    for (u32 i = 0; i < surface.material->layerCount; ++i) {
        if (!surface.textures[i] || m_isPlain)
            neutral.Add(surface.textures[i] = MdlTextureCreateNeutral(surface.layers[i]));
    }
    const HGrMaterial material = MdlMaterialCreate(surface, look);
    for (HGrTexture texture : neutral) HandleClose(texture);
    return material;
}

// From another distance some parts have other triangles.
void MdlBody::SetLevel(u32 level) {
    const u32 previous = std::exchange(m_level, level);
    const auto isSame = [=](const Part & part) { return part.geosets[previous] == part.geosets[level]; };
    if (std::all_of(m_parts.begin(), m_parts.end(), isSame)) return;
    for (const Look look : {SMALL, JOINED}) {
        if (m_drawn[look].model) ModelRetire(std::exchange(m_drawn[look].model, nullptr));
    }
    m_joined.mesh.Close();
}

// Whether what can be one mesh can be drawn as one by now.
bool MdlBody::IsJoined() {
    if (m_firstJoined == m_parts.Count() || m_isPlain) return false;
    if (m_joined.mesh) return true;
    if (m_joined.IsAwaited()) return false;
    MdlJoinPart all[MDL_JOIN_PARTS];
    const std::span parts(all, m_parts.Count() - m_firstJoined);
    for (u32 i = 0; i < parts.size(); ++i) {
        const Part & part = m_parts[m_firstJoined + i];
        parts[i] = {part.geosets[m_level], BuildSurface(part), part.color};
    }
    if (!m_joined.Paint(parts)) return false;
    m_joined.Join(parts);
    if (!m_joined.mesh) m_firstJoined = m_parts.Count();  // too much for one
    return m_joined.mesh;
}

// --- The renderer's models ---------------------------------------------------------------------------

MdlBody::Drawn & MdlBody::Need(Look look, const MdlEmission * emission) {
    Drawn & drawn = m_drawn[look];
    if (!drawn.model) Create(look, emission, &drawn);
    return drawn;
}

// A faded body is drawn twice: its depth, then its colours.
void MdlBody::Create(Look look, const MdlEmission * emission, Drawn * drawn) {
    TArray<HGrGeoset> geosets;
    TArray<HGrMaterial> materials;
    const auto add = [&](const Part & part, MdlLook as) {
        const HGrGeoset small = look == SMALL || look == JOINED ? part.geosets[m_level] : nullptr;
        geosets.Add(small ? small : part.geosets[0]);
        materials.Add(CreateMaterial(BuildSurface(part), as));
    };
    if (look <= FADED) {
        const u32 count = look == JOINED ? m_firstJoined : m_parts.Count();
        for (u32 i = 0; i < count; ++i) add(m_parts[i], look == FADED ? MDL_LOOK_DEPTH : MDL_LOOK_SOLID);
        for (u32 i = 0; look == FADED && i < count; ++i) add(m_parts[i], MDL_LOOK_FADED);
        if (look == JOINED) {
            geosets.Add(m_joined.mesh);
            materials.Add(m_joined.CreateMaterial());
        }
    } else if (look == GLOW) {
        for (const Part & part : m_parts) {
            geosets.Add(part.geosets[0]);
            materials.Add(MdlMaterialCreateGlow());
        }
    } else {
        for (const MdlEmission::Part & part : emission->Parts()) {
            geosets.Add(part.geometry);
            materials.Add(
                CreateMaterial(BuildSurface({.dress = OWN, .material = part.material}), MDL_LOOK_DUST));
        }
    }
    drawn->model = GrModelCreate(geosets.Count(), geosets.Data(), materials.Data());
    drawn->colors.Clear();
    for (HGrMaterial material : materials) {
        drawn->colors.Add(0xFFFFFFFF);
        HandleCloseSafe(material);
    }
    if (!drawn->model) return;
    GrModelSetRenderGroup(drawn->model, m_renderGroup);
    GrModelSetTag(drawn->model, ExtractArchiveFileId(m_dresses[OWN]->data->name));
}

void MdlBody::SetColor(Drawn * drawn, u32 submodel, u32 color) {
    const u32 previous = std::exchange(drawn->colors[submodel], color);
    if (previous == color) return;
    GrModelSetSubmodelColor(drawn->model, submodel, color);
    if (!(previous >> 24) != !(color >> 24)) GrModelSetSubmodelVisible(drawn->model, submodel, color >> 24);
}

void MdlBody::SetColors(Look look, Drawn * drawn, const Frame & frame) {
    const f32 whole = static_cast<f32>(look < FADED ? 255 : frame.alpha);
    const u32 count = look == JOINED ? m_firstJoined : m_parts.Count();
    for (u32 i = 0; i < count; ++i) {
        const Part & part = m_parts[i];
        const bool isSolid = MdlIsSolid(m_dresses[part.dress]->data->File().materials[part.material]);
        const f32 share = part.dress == OWN && part.mesh != MDL_NONE ? frame.pose->alphas[part.mesh] : 1;
        u32 alpha = static_cast<u32>(std::lround(whole * share));
        if (look == GLOW) {
            SetColor(drawn, i, isSolid && alpha ? frame.glow | 0xFF000000 : 0);
        } else if (look == FADED) {
            SetColor(drawn, i, isSolid && alpha ? 0xFFFFFFFF : 0);
            SetColor(drawn, m_parts.Count() + i, alpha << 24 | part.color);
        } else {
            const bool isSeen = look == SOLID || part.geosets[m_level];
            SetColor(drawn, i, isSeen ? alpha << 24 | part.color : 0);
        }
    }
}

static void SetTransforms(HGrModel handle, const TArray<GrMatrix> & matrices) {
    GrModel * model = GrModelFromHandle(handle);
    model->combiner.SetTransforms(matrices.Count(), matrices.Data(), model->tag);
}

void MdlBody::MoveTextures(HGrModel model) {
    if (m_scrolls.IsEmpty()) return;
    GrTransformPush(GR_TRANSFORM_TEXTURE);
    for (u32 i = 0; i < m_scrolls.Count(); ++i) {
        GrTransformIdentity(GR_TRANSFORM_TEXTURE);
        GrTransformTranslate(GR_TRANSFORM_TEXTURE, {m_scrolls[i].at.x, m_scrolls[i].at.y, 0});
        GrModelSetTexTransform(model, i);
    }
    GrTransformPop(GR_TRANSFORM_TEXTURE);
}

void MdlBody::MoveCloths(const Frame & frame, HGrModel model, u32 first) {
    for (u32 i = 0; i < m_parts.Count(); ++i) {
        const Part & part = m_parts[i];
        if (part.cloth == MDL_NONE) continue;
        const MdlDress & dress = *m_dresses[part.dress];
        MdlClothSimulate(dress.data->File().cloths[part.cloth], dress.cloths[part.cloth], frame.seconds,
                         model, first + i, frame.wind);
    }
}

HGrModel MdlBody::Shown(u32 * submodels) {
    *submodels = m_drawn[m_look].colors.Count();
    return m_parts.IsEmpty() ? nullptr : m_drawn[m_look].model;
}

void MdlBody::WaitForTextures() const {
    for (const auto & dress : m_dresses) {
        if (dress) dress->data->WaitForTextures();
    }
    if (m_joined.picture) GrTextureFromHandle(m_joined.picture)->Data()->Update();
}

bool MdlBody::IsSettled() const {
    const auto isSeen = [](const std::unique_ptr<MdlDress> & dress) { return !dress || dress->isSeen; };
    const auto isCloth = [](const Part & part) { return part.cloth != MDL_NONE; };
    const bool isToBeJoined = m_look == SMALL && m_firstJoined < m_parts.Count();
    return m_scrolls.IsEmpty() && !isToBeJoined && std::all_of(m_dresses.begin(), m_dresses.end(), isSeen) &&
           std::none_of(m_parts.begin(), m_parts.end(), isCloth);
}

static f32 Wrap(f32 at) { return at - std::floor(at); }

void MdlBody::Draw(const Frame & frame, MdlEmission * emission, TArray<HGrModel> * renderables) {
    if (HasNewFiles()) Forget();
    if (m_parts.IsEmpty()) CollectParts();
    for (Scroll & scroll : m_scrolls)
        scroll.at = {Wrap(scroll.at.x + scroll.rate.x * frame.seconds),
                     Wrap(scroll.at.y + scroll.rate.y * frame.seconds)};

    const bool isWhole = std::all_of(frame.pose->alphas.begin(), frame.pose->alphas.end(),
                                     [](f32 alpha) { return alpha <= 0 || alpha >= 1; });
    // Light that is laid over it fits the fine triangles alone.
    const bool isSmall = frame.level && !frame.glow;
    if (isSmall && frame.level != m_level) SetLevel(frame.level);
    const Look solid = !isSmall ? SOLID : IsJoined() ? JOINED : SMALL;
    m_look = frame.isSolidOnly || (frame.alpha >= 255 && isWhole) ? solid : FADED;
    const auto draw = [&](Look as) {
        Drawn & drawn = Need(as, emission);
        if (!drawn.model) return;
        if (as != DUST) SetColors(as, &drawn, frame);
        SetTransforms(drawn.model, *frame.matrices);
        MoveTextures(drawn.model);
        if (as == m_look) MoveCloths(frame, drawn.model, as == FADED ? m_parts.Count() : 0);
        renderables->Add(drawn.model);
    };
    if (!m_parts.IsEmpty()) {
        draw(m_look);
        if (frame.glow && !frame.isSolidOnly) draw(GLOW);
    }
    if (!emission->IsEmpty() && !frame.isSolidOnly) draw(DUST);
}

// --- What waits to be closed -------------------------------------------------------------------------

static TArray<HandleRec *> s_retired[2];  // the older ones last

void ModelRetire(HandleRec * handle) { s_retired[0].Add(handle); }

void ModelRetireTick() {
    for (HandleRec * handle : s_retired[1]) HandleClose(handle);
    s_retired[1].Clear();
    s_retired[1].Swap(s_retired[0]);
}

void ModelRetireAll() {
    ModelRetireTick();
    ModelRetireTick();
}
