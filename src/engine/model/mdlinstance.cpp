#include "engine/model/mdlinstance.h"
#include "base/rtl/log.h"
#include <cmath>
#include <limits>

static constexpr u32 SHADED_TINT = 0xFFA8A8B4;

CModel::CModel(const char16_t * file, const Coord3f & position, u32 flags)
    : m_data(ModelDataFromFile(file)), m_position(position), m_isWhole(flags & MODEL_LOAD_FULL_DETAIL) {
    m_body.SetDress(MdlBody::OWN, std::make_unique<MdlDress>(m_data));
    if (flags & MODEL_LOAD_IN_SHADOW) m_body.SetTint(SHADED_TINT);
    Data();
}

CModel::~CModel() {
    while (!m_carried.IsEmpty()) RemoveCarried(m_carried.Count() - 1);
}

const ModelData * CModel::Data() {
    if (!m_isStarted && m_data->IsLoaded()) Start();
    return m_isStarted ? m_data.Get() : nullptr;
}

void CModel::Start() {
    m_isStarted = true;
    m_player.SetData(m_data.Get());
    m_matrices.SetCount(MdlBillboardTransform(m_data->BoneCount(), m_data->BillboardCount()));
    m_matrices[MdlWorldTransform(m_data->BoneCount())] = GR_MATRIX_IDENTITY;
    if (m_asked) PlaySequence(m_asked->id, m_asked->flags);
}

// --- Place and look ----------------------------------------------------------------------------------

void CModel::SetPlace(const Coord3f & position, const ModelRows & rows) {
    m_position = position;
    m_rows = rows;
    m_isMoved = true;
    m_still = nullptr;
}

void CModel::SetScale(f32 scale) {
    m_scale = scale;
    m_isMoved = true;
    m_still = nullptr;
}

void CModel::SetAlpha(u32 alpha) {
    m_alpha = alpha;
    m_still = nullptr;
}

void CModel::SetEffects(u32 effects) {
    m_effects = effects;
    m_still = nullptr;
}

static u32 ToByte(f32 share) { return static_cast<u32>(std::lround(std::clamp(share, 0.0f, 1.0f) * 255)); }

void CModel::SetParam(u32 param, const GrFloat4 & value) {
    const f32 * v = value.v;
    if (param == MODEL_PARAM_COLOR)
        m_color = ToByte(v[0]) << 16 | ToByte(v[1]) << 8 | ToByte(v[2]);
    else
        m_beam[param - MODEL_PARAM_BEAM_START] = {v[0], v[1], v[2]};
    m_still = nullptr;
}

static u32 Add(u32 a, u32 b) {  // each channel, as far as it goes
    u32 out = 0;
    for (u32 shift = 0; shift < 24; shift += 8)
        out |= std::min(255u, (a >> shift & 0xFF) + (b >> shift & 0xFF)) << shift;
    return out;
}

u32 CModel::Glow() const {
    static constexpr struct {
        u32 effect;
        u32 color;
    } LIGHTS[] = {{MODEL_EFFECT_STATUS, 0x182C18},
                  {MODEL_EFFECT_PREVIEW, 0x302C20},
                  {MODEL_EFFECT_HOVER, 0x161614},
                  {MODEL_EFFECT_HIT, 0x1A0A04}};
    static constexpr u32 COLOR_SHARE = 3;  // of the full colour, so that the body stays to be seen
    u32 sum = 0;
    for (const auto & light : LIGHTS) {
        if (m_effects >> light.effect & 1) sum = Add(sum, light.color);
    }
    if (!(m_effects >> MODEL_EFFECT_COLOR & 1)) return sum;
    u32 color = 0;
    for (u32 shift = 0; shift < 24; shift += 8) color |= (m_color >> shift & 0xFF) / COLOR_SHARE << shift;
    return Add(sum, color);
}

// --- Matrices ----------------------------------------------------------------------------------------

GrMatrix CModel::FindPlace() {
    if (!m_parent) {
        f32 rows[3][4];
        ModelBuildTransform(m_position, m_rows.forward, m_rows.up, m_scale, rows);
        return GrMatrixFromRows(rows);
    }
    GrMatrix place = m_parent->FindAttachment(m_parentKey);
    for (auto & row : place.m) {
        for (u32 i = 0; i < 3; ++i) row[i] *= m_scale;
    }
    if (m_scale != 1) place.flags |= GR_MATRIX_SCALE;
    return place;
}

// The shortest way from the y axis to a direction.
static GrMatrix TurnTo(const Coord3f & d) {
    if (d.y < -0.9999f) return {{{-1, 0, 0, 0}, {0, -1, 0, 0}, {0, 0, 1, 0}}, GR_MATRIX_ROTATION};
    const f32 share = 1 / (1 + d.y);
    return {{{1 - d.x * d.x * share, d.x, -d.x * d.z * share, 0},
             {-d.x, d.y, -d.z, 0},
             {-d.x * d.z * share, d.z, 1 - d.z * d.z * share, 0}},
            GR_MATRIX_ROTATION};
}

GrMatrix CModel::FindAttachment(u32 key) {
    if (!Data()) return FindPlace();
    UpdateMatrices(0);
    const TArray<MdlAttachPoint> & points = m_data->File().attachPoints;
    const auto find = [&](u32 wanted) {
        return std::find_if(points.begin(), points.end(),
                            [=](const MdlAttachPoint & point) { return point.key == wanted; });
    };
    const MdlAttachPoint * point = find(key);
    if (point == points.end()) point = find(MODEL_ATTACH_CHEST);
    if (point == points.end()) return m_matrices[0];
    const GrMatrix at = GrMatrixTranslateLocal(m_matrices[point->bone], point->position);
    return GrMatrixMultiply(at, TurnTo(point->direction));
}

// What is far away is sampled less often: nobody sees it.
static f32 SampleInterval(f32 distanceSq) {
    static constexpr f32 FAR = 2500, FARTHER = 5000;
    if (distanceSq < FAR * FAR) return 0;
    return distanceSq < FARTHER * FARTHER ? 1.0f / 30 : 1.0f / 15;
}

void CModel::UpdateMatrices(u32 flags) {
    const CModel * root = this;
    while (root->m_parent) root = root->m_parent;
    const bool canWait = m_hasPose && !(flags & MODEL_ANIMATE_SECOND_VIEW) && !g_modelWorld.animLodSuppressed;
    const bool isDue =
        !canWait || m_sinceSample >= SampleInterval(MathLengthSq3(root->m_position - g_modelWorld.eye));
    if (m_player.IsDirty() && isDue) {
        m_player.Sample();
        m_sinceSample = 0;
        m_isMoved = true;
    }
    if (m_isMoved || m_parent) {
        MdlPoseBuildMatrices(m_data->File().bones.Data(), m_player.Pose(), FindPlace(), m_matrices.Data());
        m_isMoved = false;
    }
    TurnBillboards();
}

const GrMatrix * CModel::Matrices() {
    if (!Data()) return nullptr;
    UpdateMatrices(MODEL_ANIMATE_SECOND_VIEW);
    return m_matrices.Data();
}

void CModel::TurnBillboards() {
    const MdlFile & file = m_data->File();
    for (u32 i = 0; i < m_data->BillboardCount(); ++i) {
        const MdlMesh & mesh = file.meshes[m_data->Billboard(i)];
        u32 group = 0;
        for (u32 before = 0; before < m_data->Billboard(i); ++before) group += file.meshes[before].groupCount;
        const u32 bone = file.groups[group].bones[0];
        const GrMatrix & matrix = m_matrices[bone];
        const Coord3f place = file.bones[bone].position;
        Coord3f y = -g_modelWorld.direction;
        if (mesh.flags & MDL_MESH_UPRIGHT) y.z = 0;
        Coord3f x = {y.y, -y.x, 0};  // level
        if (!MathLengthSq3(x)) x = {1, 0, 0};
        MathNormalize(&x);
        MathNormalize(&y);
        const Coord3f z = MathVecCross(x, y);
        const f32 s = GrMatrixMaxScale(matrix);
        GrMatrix m = {
            {{x.x * s, y.x * s, z.x * s, 0}, {x.y * s, y.y * s, z.y * s, 0}, {x.z * s, y.z * s, z.z * s, 0}},
            GR_MATRIX_ROTATION | GR_MATRIX_SCALE};
        GrMatrixSetTranslation(&m, GrMatrixTransformPoint(matrix, place) - GrMatrixTransformVector(m, place));
        m_matrices[MdlBillboardTransform(m_data->BoneCount(), i)] = m;
    }
}

// --- What it carries ---------------------------------------------------------------------------------

bool CModel::Link(u32 key, CModel * child, u32 flags) {
    for (const CModel * above = this; above; above = above->m_parent) {
        if (above == child) return false;
    }
    // While nothing is drawn nothing passes, either: the oldest makes room.
    constexpr usize MOST_PASSING = 32;
    const auto isPassing = [](const Carried & each) { return each.flags & MODEL_LINK_AUTO_UNLINK; };
    if (flags & MODEL_LINK_AUTO_UNLINK &&
        std::count_if(m_carried.begin(), m_carried.end(), isPassing) >= iptr{MOST_PASSING})
        RemoveCarried(static_cast<u32>(std::find_if(m_carried.begin(), m_carried.end(), isPassing) -
                                       m_carried.begin()));
    child->AddRef();
    child->m_parent = this;
    child->m_parentKey = key;
    child->m_still = m_still = nullptr;
    m_carried.Add({key, flags, child, 0, std::numeric_limits<f32>::infinity()});
    return true;
}

bool CModel::Unlink(u32 key, CModel * child) {
    for (u32 i = 0; i < m_carried.Count(); ++i) {
        if (m_carried[i].child != child || m_carried[i].key != key) continue;
        RemoveCarried(i);
        return true;
    }
    return false;
}

// It stays where it was let go: a blade that is put away in the middle of a blow still has its streak behind it.
void CModel::RemoveCarried(u32 index) {
    CModel * child = m_carried[index].child;
    const GrMatrix place = child->FindPlace();
    const f32 scale = GrMatrixMaxScale(place);
    m_carried.Delete(index);
    child->m_parent = nullptr;
    child->m_isMoved = true;
    const auto axis = [&](u32 row) {
        return Coord3f{-place.m[row][0], place.m[row][1], -place.m[row][2]} * (1 / scale);
    };
    if (scale > 0) child->SetPlace(GrMatrixGetTranslation(place), {axis(1), axis(2)});
    child->Release();
}

f32 CModel::StopEmitters(bool stop) {
    f32 longest = m_emission.Stop(stop);
    for (const Carried & carried : m_carried) longest = std::max(longest, carried.child->StopEmitters(stop));
    return longest;
}

// What only passes plays its sequence once; then its particles fade, and it goes.
void CModel::MoveCarried(f32 seconds, TArray<HGrModel> * renderables, u32 flags,
                         const Inherited & inherited) {
    for (u32 i = 0; i < m_carried.Count();) {
        Carried & carried = m_carried[i];
        CModel * child = carried.child;
        carried.age += seconds;
        if (carried.flags & MODEL_LINK_AUTO_UNLINK &&
            carried.leavesAt == std::numeric_limits<f32>::infinity() &&
            carried.age >= child->m_player.Length())
            carried.leavesAt = carried.age + child->StopEmitters(true);
        if (carried.age >= carried.leavesAt) {
            RemoveCarried(i);
            continue;
        }
        child->Move(seconds, renderables, flags, inherited);
        ++i;
    }
}

// --- A frame -----------------------------------------------------------------------------------------

// 0 up to some times its own size away; each further level twice as far.
u32 CModel::FindLevel(u32 flags) const {
    static constexpr f32 SIZES = 6;
    if (flags & MODEL_ANIMATE_SECOND_VIEW) return m_level;
    if (g_modelWorld.impostorsSuppressed || m_isWhole) return 0;
    const CModel * root = this;
    while (root->m_parent) root = root->m_parent;
    const ModelCylinder & bounds = m_data->File().header.cylinders[0];
    const f32 size = SIZES * m_scale * std::max(bounds.radius, bounds.top - bounds.bottom);
    const f32 distanceSq = MathLengthSq3(root->m_position - g_modelWorld.eye);
    u32 level = 0;
    for (f32 farSq = size * size; level < MDL_LOD_LEVELS - 1 && distanceSq > farSq; farSq *= 4) ++level;
    return level;
}

f32 CModel::Reach() const {
    const ModelCylinder & all = m_data->File().header.cylinders[0];
    // Whether it will give off anything is known once it has been drawn.
    if (m_data->Emits() && (m_emission.IsEmpty() || m_emission.IsAlive()))
        return std::numeric_limits<f32>::infinity();
    const f32 own = std::hypot(all.radius, std::max(all.top, -all.bottom));
    f32 reach = own;
    for (const Carried & carried : m_carried) reach = std::max(reach, own + carried.child->Reach());
    return m_scale * reach;
}

void CModel::Animate(f32 seconds, TArray<HGrModel> * renderables, u32 flags) {
    if (m_still && renderables && FindLevel(flags) == m_level) {
        renderables->Add(m_still);
        return;
    }
    Move(g_modelWorld.isFrozen ? 0 : std::max(seconds, 0.0f), renderables, flags, {});
}

void CModel::Move(f32 seconds, TArray<HGrModel> * renderables, u32 flags, const Inherited & inherited) {
    const Inherited own = {inherited.alpha * m_alpha / 255, Add(inherited.glow, Glow())};
    if (Data()) {
        m_player.Advance(seconds);
        m_sinceSample += seconds;
        m_toDraw += seconds;
        if (renderables && own.alpha) Draw(renderables, flags, own);
        m_hasPose = true;
    }
    MoveCarried(seconds, renderables, flags, own);
}

void CModel::Draw(TArray<HGrModel> * renderables, u32 flags, const Inherited & inherited) {
    UpdateMatrices(flags);
    if (g_modelWorld.asyncLoadSuppressed) m_body.WaitForTextures();
    if (m_emission.IsEmpty() && m_data->Emits()) m_emission.Create(*m_data.Get(), m_scale);
    if (!m_emission.IsEmpty() && m_toDraw > 0) {
        u32 parts;
        const HGrModel source =
            m_emission.WantsSource() ? (m_parent ? m_parent : this)->m_body.Shown(&parts) : nullptr;
        if (source) m_emission.SetSource(source, parts);
        m_emission.Update({m_toDraw, m_player.Pose().switches, m_matrices.Data(), m_beam[0], m_beam[1],
                           (flags & MODEL_ANIMATE_NO_PARTICLES) != 0});
    }
    m_level = FindLevel(flags);
    const u32 first = renderables->Count();
    m_body.Draw({&m_matrices, &m_player.Pose(), m_toDraw, inherited.alpha, inherited.glow, g_modelWorld.wind,
                 (flags & MODEL_ANIMATE_SOLID_ONLY) != 0, m_level},
                &m_emission, renderables);
    m_toDraw = 0;
    const bool isStill = m_player.IsStill() && !m_parent && m_carried.IsEmpty() && m_emission.IsEmpty() &&
                         !m_data->BillboardCount() && m_body.IsSettled() && inherited.alpha == 255 &&
                         !inherited.glow && renderables->Count() == first + 1;
    m_still = isStill ? renderables->Top() : nullptr;
}
