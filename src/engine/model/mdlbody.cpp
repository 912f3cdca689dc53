#include "engine/model/mdlbody.h"
#include "base/archive/file.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/model/grmodelint.h"
#include "engine/gr/view/grtrans.h"
#include "engine/model/mdlcloth.h"
#include <cmath>

// --- What is worn -------------------------------------------------------------------------------------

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
    m_parts.Clear();
}

bool MdlBody::HasNewFiles() const {
    return std::any_of(m_dresses.begin(), m_dresses.end(), [](const std::unique_ptr<MdlDress> & dress) {
        return dress && !dress->isSeen && dress->data->IsLoaded();
    });
}

// --- The parts ----------------------------------------------------------------------------------------

static u32 Multiply(u32 a, u32 b) {  // each channel
    u32 out = 0;
    for (u32 shift = 0; shift < 32; shift += 8)
        out |= (a >> shift & 0xFF) * (b >> shift & 0xFF) / 255 << shift;
    return out;
}

void MdlBody::AddPart(u32 dressIndex, HGrGeoset geoset, HGrGeoset small, u32 materialIndex, u32 mesh,
                      u32 cloth) {
    const MdlDress & dress = *m_dresses[dressIndex];
    const u32 slot = dress.data->File().materials[materialIndex].color;
    const bool isColored = slot < dress.colors.Count();
    const u32 color = isColored ? Multiply(dress.colors[slot], m_tint) : m_tint;
    m_parts.Add({geoset, small, dressIndex, materialIndex, mesh, cloth, color & 0xFFFFFF,
                 isColored || m_tint != 0xFFFFFFFF});
}

void MdlBody::CollectParts() {
    m_parts.Clear();
    m_scrolls.Clear();
    for (u32 i = 0; i < m_dresses.size(); ++i) {
        MdlDress * dress = m_dresses[i].get();
        if (!dress || !dress->data->IsLoaded()) continue;
        const ModelData & data = *dress->data.Get();
        if (!std::exchange(dress->isSeen, true)) MdlClothsCreate(data, &dress->cloths);
        // Clothes that were made for another skeleton would hang from bones that are not there.
        if (i != OWN && data.BoneCount() > m_dresses[OWN]->data->BoneCount()) continue;
        const TArray<MdlMesh> & meshes = data.File().meshes;
        for (u32 mesh = 0; mesh < meshes.Count(); ++mesh) {
            if (!data.Geoset(mesh) || meshes[mesh].flags & MDL_MESH_SMALL) continue;
            const bool hasSmall = mesh + 1 < meshes.Count() && meshes[mesh + 1].flags & MDL_MESH_SMALL;
            const HGrGeoset small = hasSmall ? data.Geoset(mesh + 1) : nullptr;
            AddPart(i, data.Geoset(mesh), small ? small : data.Geoset(mesh), meshes[mesh].material,
                    i == OWN ? mesh : MDL_NONE, MDL_NONE);
        }
        for (u32 cloth = 0; cloth < dress->cloths.Count(); ++cloth) {
            if (const HGrCloth each = dress->cloths[cloth])
                AddPart(i, each, each, data.File().cloths[cloth].material, MDL_NONE, cloth);
        }
    }
}

// --- Their materials ----------------------------------------------------------------------------------

i32 MdlBody::ScrollTransform(const Coord2f & rate) {
    static constexpr u32 MOST = 16;
    if (!rate.x && !rate.y) return -1;
    for (u32 i = 0; i < m_scrolls.Count(); ++i) {
        if (m_scrolls[i].rate == rate) return static_cast<i32>(i);
    }
    return m_scrolls.Count() < MOST ? static_cast<i32>(m_scrolls.Add({rate, {}})) : -1;
}

HGrMaterial MdlBody::CreateMaterial(const MdlDress & dress, u32 index, bool isTinted, MdlLook look) {
    const ModelData & data = *dress.data.Get();
    MdlSurface surface = {&data.File().materials[index], data.File().layers.Data() + data.FirstLayer(index)};
    surface.isTinted = isTinted;
    surface.moves = data.BoneCount() > 1;
    TArray<HGrTexture> neutral;
    for (u32 i = 0; i < surface.material->layerCount; ++i) {
        const MdlLayer & layer = surface.layers[i];
        HGrTexture texture = layer.blit == MDL_NONE ? nullptr : dress.textures[layer.blit];
        if (!texture && layer.texture != MDL_NONE) texture = data.Texture(layer.texture);
        if (!texture || m_isPlain) neutral.Add(texture = MdlTextureCreateNeutral(layer));
        surface.textures[i] = texture;
        surface.transforms[i] = ScrollTransform(layer.scroll);
    }
    const HGrMaterial material = MdlMaterialCreate(surface, look);
    for (HGrTexture texture : neutral) HandleClose(texture);
    return material;
}

// --- The renderer's models ----------------------------------------------------------------------------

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
        geosets.Add(look == SMALL ? part.small : part.geoset);
        materials.Add(CreateMaterial(*m_dresses[part.dress], part.material, part.isTinted, as));
    };
    if (look <= FADED) {
        for (const Part & part : m_parts) add(part, look == FADED ? MDL_LOOK_DEPTH : MDL_LOOK_SOLID);
        for (u32 i = 0; look == FADED && i < m_parts.Count(); ++i) add(m_parts[i], MDL_LOOK_FADED);
    } else if (look == GLOW) {
        for (const Part & part : m_parts) {
            geosets.Add(part.geoset);
            materials.Add(MdlMaterialCreateGlow());
        }
    } else {
        for (const MdlEmission::Part & part : emission->Parts()) {
            geosets.Add(part.geometry);
            materials.Add(CreateMaterial(*m_dresses[OWN], part.material, false, MDL_LOOK_DUST));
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
    const u32 former = std::exchange(drawn->colors[submodel], color);
    if (former == color) return;
    GrModelSetSubmodelColor(drawn->model, submodel, color);
    if (!(former >> 24) != !(color >> 24)) GrModelSetSubmodelVisible(drawn->model, submodel, color >> 24);
}

void MdlBody::SetColors(Look look, Drawn * drawn, const Frame & frame) {
    const f32 whole = static_cast<f32>(look < FADED ? 255 : frame.alpha);
    for (u32 i = 0; i < m_parts.Count(); ++i) {
        const Part & part = m_parts[i];
        const bool isSolid = MdlIsSolid(m_dresses[part.dress]->data->File().materials[part.material]);
        const f32 share = part.mesh == MDL_NONE ? 1 : frame.pose->alphas[part.mesh];
        u32 alpha = static_cast<u32>(std::lround(whole * share));
        if (look == GLOW) {
            SetColor(drawn, i, isSolid && alpha ? frame.glow | 0xFF000000 : 0);
        } else if (look == FADED) {
            SetColor(drawn, i, isSolid && alpha ? 0xFFFFFFFF : 0);
            SetColor(drawn, m_parts.Count() + i, alpha << 24 | part.color);
        } else {
            SetColor(drawn, i, alpha << 24 | part.color);
        }
    }
}

static void SetTransforms(HGrModel handle, const TArray<GrMatrix> & matrices) {
    GrModel * model = GrModelOfHandle(handle);
    const u32 count = std::min(model->combiner.TransformCount(), matrices.Count());
    for (u32 i = 0; i < count; ++i) model->combiner.SetTransform(i, matrices.Data()[i], model->tag);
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

HGrModel MdlBody::Solid(u32 * submodels) {
    *submodels = m_parts.Count();
    return m_parts.IsEmpty() ? nullptr : m_drawn[m_solid].model;
}

void MdlBody::WaitForTextures() const {
    for (const auto & dress : m_dresses) {
        if (dress) dress->data->WaitForTextures();
    }
}

bool MdlBody::IsSettled() const {
    const auto isSeen = [](const std::unique_ptr<MdlDress> & dress) { return !dress || dress->isSeen; };
    const auto isCloth = [](const Part & part) { return part.cloth != MDL_NONE; };
    return m_scrolls.IsEmpty() && std::all_of(m_dresses.begin(), m_dresses.end(), isSeen) &&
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
    m_solid = frame.isSmall && !frame.glow ? SMALL : SOLID;
    const Look look = frame.isSolidOnly || (frame.alpha >= 255 && isWhole) ? m_solid : FADED;
    const auto draw = [&](Look as) {
        Drawn & drawn = Need(as, emission);
        if (!drawn.model) return;
        if (as != DUST) SetColors(as, &drawn, frame);
        SetTransforms(drawn.model, *frame.matrices);
        MoveTextures(drawn.model);
        if (as == look) MoveCloths(frame, drawn.model, as == FADED ? m_parts.Count() : 0);
        renderables->Add(drawn.model);
    };
    if (!m_parts.IsEmpty()) {
        draw(look);
        if (frame.glow && !frame.isSolidOnly) draw(GLOW);
    }
    if (!emission->IsEmpty() && !frame.isSolidOnly) draw(DUST);
}

// --- What waits to be closed --------------------------------------------------------------------------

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
