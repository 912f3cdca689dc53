/*
 * Keeps one placed model up to date and adds what is drawn of it to the caller's list. Animate
 * either reuses a cached static model or walks the tree of linked models from parent to child: it
 * advances the clocks, samples the pose, builds the matrices, then feeds the particles and the
 * body from them. A model can be used before its file has loaded, because GetLoadedData notices
 * the end of loading and sets up what depends on the file. Changes mark the matrices dirty or drop
 * the cached static model, and the next draw rebuilds them.
 */
#include "engine/model/mdlinstance.h"
#include "base/rtl/log.h"
#include <cmath>
#include <limits>

static constexpr u32 SHADED_TINT = 0xFFA8A8B4;

CModel::CModel(const char16_t * file, const Coord3f & position, u32 flags)
    : m_data(ModelDataFromFile(file)), m_position(position), m_isFullDetail(flags & MODEL_LOAD_FULL_DETAIL) {
    m_body.SetMeshSet(MdlBody::OWN_MESHES, std::make_unique<MdlMeshSet>(m_data));
    if (flags & MODEL_LOAD_IN_SHADOW) m_body.SetTint(SHADED_TINT);
    GetLoadedData();  // prepares the instance if its file is already loaded
}

// Children can outlive this model through other references, so each one is detached and gets its
// last world placement while this model can still calculate it.
CModel::~CModel() {
    while (!m_linked.IsEmpty()) RemoveLinked(m_linked.Count() - 1);
}

// Loading is noticed here, not by a callback. Code that needs the file's contents or m_matrices
// must call this first and cope with null.
const ModelData * CModel::GetLoadedData() {
    if (!m_isFileLoaded && m_data->IsLoaded()) OnFileLoaded();
    return m_isFileLoaded ? m_data.Get() : nullptr;
}

void CModel::OnFileLoaded() {
    // Set before the rest, so that a nested GetLoadedData cannot start this function again.
    m_isFileLoaded = true;
    m_player.OnFileLoaded(m_data.Get());
    // The index just past the last billboard is also the number of matrices: bones, the world
    // transform and billboards share one array.
    m_matrices.SetCount(MdlBillboardTransformIndex(m_data->BoneCount(), m_data->BillboardCount()));
    m_matrices[MdlWorldTransformIndex(m_data->BoneCount())] = GR_MATRIX_IDENTITY;
    // Repeats the request that was stored while the length and tracks of the sequence were still
    // unknown.
    if (m_pendingSequence) PlaySequence(m_pendingSequence->id, m_pendingSequence->flags);
}

// --- Position and appearance -------------------------------------------------------------------------

void CModel::SetPlacement(const Coord3f & position, const ModelOrientation & orientation) {
    m_position = position;
    m_orientation = orientation;
    m_areMatricesDirty = true;
    // The cached model was built for the old placement. While it is set, Animate adds it without
    // looking at the matrices.
    m_staticModel = nullptr;
}

void CModel::SetScale(f32 scale) {
    m_scale = scale;
    m_areMatricesDirty = true;
    m_staticModel = nullptr;
}

void CModel::SetAlpha(u32 alpha) {
    m_alpha = alpha;
    m_staticModel = nullptr;
}

void CModel::SetEffects(u32 effects) {
    m_effects = effects;
    m_staticModel = nullptr;
}

// Rounds to the nearest byte: 0.5 gives 127.5 and thus 128. Values outside 0 to 1 are clamped, so
// they cannot spill into the neighbouring channel.
static u32 ToColorByte(f32 channel) {
    return static_cast<u32>(std::lround(std::clamp(channel, 0.0f, 1.0f) * 255));
}

// A colour of (1, 0.5, 0) is stored as 0xFF8000. Any other param is used as an index into m_beam,
// so it must be one of the two beam points.
void CModel::SetParam(u32 param, const GrFloat4 & value) {
    const f32 * v = value.v;
    if (param == MODEL_PARAM_COLOR)
        m_color = ToColorByte(v[0]) << 16 | ToColorByte(v[1]) << 8 | ToColorByte(v[2]);
    else
        m_beam[param - MODEL_PARAM_BEAM_START] = {v[0], v[1], v[2]};
    m_staticModel = nullptr;
}

// Adds each channel, clamped to 255.
static u32 AddColors(u32 a, u32 b) {
    u32 sum = 0;
    // Channels are added separately because a plain sum would carry into the next one: 0x182C18 +
    // 0x302C20 gives 0x485838, and 0xF0 + 0x20 stays at 0xFF. The top byte of the result is 0.
    for (u32 shift = 0; shift < 24; shift += 8)
        sum |= std::min(255u, (a >> shift & 0xFF) + (b >> shift & 0xFF)) << shift;
    return sum;
}

// MODEL_EFFECT_... values are bit numbers in m_effects, not masks. Several active effects add up,
// and the colour set by SetParam comes on top, with 0xFF reduced to 0x55.
u32 CModel::GetGlowColor() const {
    static constexpr struct {
        u32 effect;
        u32 color;
    } EFFECT_COLORS[] = {{MODEL_EFFECT_STATUS, 0x182C18},
                         {MODEL_EFFECT_PREVIEW, 0x302C20},
                         {MODEL_EFFECT_HOVER, 0x161614},
                         {MODEL_EFFECT_HIT, 0x1A0A04}};
    // A third of the full colour, so that the model remains recognisable.
    static constexpr u32 COLOR_DIVISOR = 3;
    u32 sum = 0;
    for (const auto & effectColor : EFFECT_COLORS) {
        if (m_effects >> effectColor.effect & 1) sum = AddColors(sum, effectColor.color);
    }
    if (!(m_effects >> MODEL_EFFECT_COLOR & 1)) return sum;
    u32 color = 0;
    for (u32 shift = 0; shift < 24; shift += 8) color |= (m_color >> shift & 0xFF) / COLOR_DIVISOR << shift;
    return AddColors(sum, color);
}

// --- Matrices ----------------------------------------------------------------------------------------

GrMatrix CModel::CalcWorldMatrix() {
    if (!m_parent) {
        f32 rows[3][4];
        ModelBuildTransform(m_position, m_orientation.forward, m_orientation.up, m_scale, rows);
        return GrMatrixFromRows(rows);
    }
    // While linked, the model's own position and orientation are ignored; only its scale counts.
    // The parent brings its own matrices up to date first, so this recursion runs up to the root.
    GrMatrix matrix = m_parent->CalcAttachMatrix(m_attachKey);
    for (auto & row : matrix.m) {
        // Only the three axis columns are scaled. The fourth is the translation, which must stay
        // at the attach point.
        for (u32 i = 0; i < 3; ++i) row[i] *= m_scale;
    }
    if (m_scale != 1) matrix.flags |= GR_MATRIX_SCALE;
    return matrix;
}

// The shortest rotation from the y axis to a direction.
static GrMatrix RotateFromYAxis(const Coord3f & direction) {
    // The general formula divides by 1 + y, which approaches 0 here. A half turn around z is used
    // instead.
    if (direction.y < -0.9999f) return {{{-1, 0, 0, 0}, {0, -1, 0, 0}, {0, 0, 1, 0}}, GR_MATRIX_ROTATION};
    // The middle column of the result is the direction itself. For (1, 0, 0) the factor is 1 and
    // the rows become (0, 1, 0), (-1, 0, 0), (0, 0, 1), which turn y into x.
    const f32 factor = 1 / (1 + direction.y);
    return {{{1 - direction.x * direction.x * factor, direction.x, -direction.x * direction.z * factor, 0},
             {-direction.x, direction.y, -direction.z, 0},
             {-direction.x * direction.z * factor, direction.z, 1 - direction.z * direction.z * factor, 0}},
            GR_MATRIX_ROTATION};
}

// Tries the requested key, then the chest, then the first matrix, so a linked model has a place
// even if the file lacks the point. Before loading, it sits at the model's origin.
GrMatrix CModel::CalcAttachMatrix(u32 attachKey) {
    if (!GetLoadedData()) return CalcWorldMatrix();
    UpdateMatrices();
    const TArray<MdlAttachPoint> & points = m_data->File().attachPoints;
    const auto findPoint = [&](u32 requestedKey) {
        return std::find_if(points.begin(), points.end(),
                            [=](const MdlAttachPoint & point) { return point.key == requestedKey; });
    };
    const MdlAttachPoint * point = findPoint(attachKey);
    if (point == points.end()) point = findPoint(MODEL_ATTACH_CHEST);
    if (point == points.end()) return m_matrices[0];
    // The bone matrix maps rest pose positions to the world, so the point can be applied as
    // stored. The rotation is the right factor and therefore acts first, around the linked model's
    // origin.
    const GrMatrix attachMatrix = GrMatrixTranslateLocal(m_matrices[point->bone], point->position);
    return GrMatrixMultiply(attachMatrix, RotateFromYAxis(point->direction));
}

// Distant models are animated less often, because it is not visible.
static f32 GetSampleInterval(f32 distanceSq) {
    static constexpr f32 FULL_RATE_DISTANCE = 2500, REDUCED_RATE_DISTANCE = 5000;
    // Squared distances avoid a square root. At 3000 units, 9,000,000 lies between 6,250,000 and
    // 25,000,000, so the pose is sampled 30 times per second.
    if (distanceSq < FULL_RATE_DISTANCE * FULL_RATE_DISTANCE) return 0;
    return distanceSq < REDUCED_RATE_DISTANCE * REDUCED_RATE_DISTANCE ? 1.0f / 30 : 1.0f / 15;
}

void CModel::UpdateMatrices(u32 flags) {
    // A linked model's own position is not where it is drawn, so the distance is measured to the
    // root. This also gives the whole tree the same interval.
    const CModel * root = this;
    while (root->m_parent) root = root->m_parent;
    // The first pose may not wait, or the model would be drawn without a valid one.
    const bool canWait = m_hasPose && !(flags & MODEL_ANIMATE_SECOND_VIEW) && !g_modelWorld.animLodSuppressed;
    const bool isDue = !canWait || m_secondsSinceSample >=
                                       GetSampleInterval(MathLengthSq3(root->m_position - g_modelWorld.eye));
    if (m_player.IsDirty() && isDue) {
        m_player.SamplePose();
        m_secondsSinceSample = 0;
        m_areMatricesDirty = true;
    }
    // A parent can move without telling its children, so linked models rebuild their matrices
    // every time.
    if (m_areMatricesDirty || m_parent) {
        MdlPoseBuildMatrices(m_data->File().bones.Data(), m_player.Pose(), CalcWorldMatrix(),
                             m_matrices.Data());
        m_areMatricesDirty = false;
    }
    // Needed even if no bone has moved, because billboards depend on the direction of the camera.
    UpdateBillboards();
}

// The second view flag bypasses the reduced sampling rate, so the caller gets the current pose at
// any distance. The pointer refers to the model's own array, which later updates overwrite.
const GrMatrix * CModel::GetUpdatedMatrices() {
    if (!GetLoadedData()) return nullptr;
    UpdateMatrices(MODEL_ANIMATE_SECOND_VIEW);
    return m_matrices.Data();
}

void CModel::UpdateBillboards() {
    const MdlFile & file = m_data->File();
    for (u32 i = 0; i < m_data->BillboardCount(); ++i) {
        const MdlMesh & mesh = file.meshes[m_data->BillboardMesh(i)];
        // Groups are stored in mesh order without a start index. If the meshes before this one
        // have 2 and 3 groups, its first group is 5.
        u32 firstGroup = 0;
        for (u32 previous = 0; previous < m_data->BillboardMesh(i); ++previous)
            firstGroup += file.meshes[previous].groupCount;
        const u32 bone = file.groups[firstGroup].bones[0];
        const GrMatrix & boneMatrix = m_matrices[bone];
        const Coord3f position = file.bones[bone].position;
        Coord3f y = -g_modelWorld.direction;  // towards the viewer
        if (mesh.flags & MDL_MESH_UPRIGHT) y.z = 0;
        Coord3f x = {y.y, -y.x, 0};  // horizontal
        // When looking straight up or down, y has no horizontal part and x would be zero, which
        // cannot be normalised.
        if (!MathLengthSq3(x)) x = {1, 0, 0};
        MathNormalize(&x);
        MathNormalize(&y);
        const Coord3f z = MathVecCross(x, y);
        // The bone's rotation is replaced, but its scale must be kept.
        const f32 scale = GrMatrixMaxScale(boneMatrix);
        GrMatrix billboard = {{{x.x * scale, y.x * scale, z.x * scale, 0},
                               {x.y * scale, y.y * scale, z.y * scale, 0},
                               {x.z * scale, y.z * scale, z.z * scale, 0}},
                              GR_MATRIX_ROTATION | GR_MATRIX_SCALE};
        // Makes the billboard matrix map the bone's rest position to the same world point as the
        // bone matrix does, so the mesh turns around the bone and not around the model's origin.
        GrMatrixSetTranslation(&billboard, GrMatrixTransformPoint(boneMatrix, position) -
                                               GrMatrixTransformVector(billboard, position));
        m_matrices[MdlBillboardTransformIndex(m_data->BoneCount(), i)] = billboard;
    }
}

// --- Linked models -----------------------------------------------------------------------------------

bool CModel::Link(u32 attachKey, CModel * child, u32 flags) {
    // A model linked below itself would make the walks to the root and the matrix recursion
    // endless.
    for (const CModel * ancestor = this; ancestor; ancestor = ancestor->m_parent) {
        if (ancestor == child) return false;
    }
    // Temporary links only end while the model is drawn. Limit their number by removing the oldest one.
    constexpr usize MAX_TEMPORARY_LINKS = 32;
    const auto isTemporary = [](const LinkedModel & linked) { return linked.flags & MODEL_LINK_AUTO_UNLINK; };
    if (flags & MODEL_LINK_AUTO_UNLINK &&
        std::count_if(m_linked.begin(), m_linked.end(), isTemporary) >= iptr{MAX_TEMPORARY_LINKS})
        RemoveLinked(
            static_cast<u32>(std::find_if(m_linked.begin(), m_linked.end(), isTemporary) - m_linked.begin()));
    // This reference belongs to the entry in m_linked; RemoveLinked releases it.
    child->AddRef();
    child->m_parent = this;
    child->m_attachKey = attachKey;
    // Neither model is static any more: the child now moves with its parent, and the parent has
    // more to draw than itself.
    child->m_staticModel = m_staticModel = nullptr;
    // An infinite unlinkAge means that the end is not yet known. UpdateLinked sets it for
    // temporary links; others keep it until they are unlinked.
    m_linked.Add({.attachKey = attachKey,
                  .flags = flags,
                  .child = child,
                  .age = 0,
                  .unlinkAge = std::numeric_limits<f32>::infinity()});
    return true;
}

bool CModel::Unlink(u32 attachKey, CModel * child) {
    for (u32 i = 0; i < m_linked.Count(); ++i) {
        if (m_linked[i].child != child || m_linked[i].attachKey != attachKey) continue;
        RemoveLinked(i);
        return true;
    }
    return false;
}

// The model stays where it was: if a weapon is unlinked in the middle of an attack, its trail remains visible.
void CModel::RemoveLinked(u32 index) {
    CModel * child = m_linked[index].child;
    // Must come before m_parent is cleared, since the world matrix of a linked model is derived
    // from its parent.
    const GrMatrix matrix = child->CalcWorldMatrix();
    const f32 scale = GrMatrixMaxScale(matrix);
    m_linked.Delete(index);
    child->m_parent = nullptr;
    child->m_areMatricesDirty = true;
    const auto axis = [&](u32 row) {
        return Coord3f{-matrix.m[row][0], matrix.m[row][1], -matrix.m[row][2]} * (1 / scale);
    };
    // A scale of 0 leaves no axes to recover, and the division would fail, so the model then keeps
    // its former placement.
    if (scale > 0) child->SetPlacement(GrMatrixGetTranslation(matrix), {axis(1), axis(2)});
    // Comes last, as it may destroy the child.
    child->Release();
}

// Includes all linked models, at any depth, and returns the longest time among them.
f32 CModel::StopEmitters(bool endsEmission) {
    // Without endsEmission, this only returns the seconds until all particles have vanished.
    f32 maxRemainingSeconds = m_emission.StopEmitters(endsEmission);
    for (const LinkedModel & linked : m_linked)
        maxRemainingSeconds = std::max(maxRemainingSeconds, linked.child->StopEmitters(endsEmission));
    return maxRemainingSeconds;
}

// Temporary links play their sequence once, then are removed when their particles have vanished.
void CModel::UpdateLinked(f32 seconds, TArray<HGrModel> * renderables, u32 flags,
                          const Inherited & inherited) {
    for (u32 i = 0; i < m_linked.Count();) {
        LinkedModel & linked = m_linked[i];
        CModel * child = linked.child;
        linked.age += seconds;
        // Runs once per link, as unlinkAge is finite afterwards. With a sequence of 2 seconds and
        // particles that last another 1.5, the link ends at about 3.5. Without particles, it is
        // removed in this same pass.
        if (linked.flags & MODEL_LINK_AUTO_UNLINK &&
            linked.unlinkAge == std::numeric_limits<f32>::infinity() &&
            linked.age >= child->m_player.GetLength())
            linked.unlinkAge = linked.age + child->StopEmitters();
        if (linked.age >= linked.unlinkAge) {
            // The next link moves to this index, so i must not be increased.
            RemoveLinked(i);
            continue;
        }
        child->UpdateAndAddRenderables(seconds, renderables, flags, inherited);
        ++i;
    }
}

// --- Updates and drawing -----------------------------------------------------------------------------

// Level 0 up to FULL_DETAIL_SIZES times the model's size away; the distance doubles with each further level.
u32 CModel::CalcDetailLevel(u32 flags) const {
    static constexpr f32 FULL_DETAIL_SIZES = 6;  // distance relative to the size of the model
    // A second view reuses the level of the last regular draw, since the distance below is
    // measured from the main eye.
    if (flags & MODEL_ANIMATE_SECOND_VIEW) return m_detailLevel;
    if (g_modelWorld.impostorsSuppressed || m_isFullDetail) return 0;
    const CModel * root = this;
    while (root->m_parent) root = root->m_parent;
    const ModelCylinder & bounds = m_data->File().header.cylinders[0];
    const f32 fullDetailDistance =
        FULL_DETAIL_SIZES * m_scale * std::max(bounds.radius, bounds.top - bounds.bottom);
    const f32 distanceSq = MathLengthSq3(root->m_position - g_modelWorld.eye);
    u32 level = 0;
    // Limits are squared, so a factor of 4 doubles the distance. A model 72 units high has limits
    // of 432, 864 and 1728; at a distance of 1000 it gets level 2.
    for (f32 limitSq = fullDetailDistance * fullDetailDistance;
         level < MDL_LOD_LEVELS - 1 && distanceSq > limitSq; limitSq *= 4)
        ++level;
    return level;
}

// Infinity means that no bound is known, as particles can drift anywhere. It passes through the
// maximum below, so one such linked model makes the whole tree unbounded.
f32 CModel::GetDrawRadius() const {
    const ModelCylinder & bounds = m_data->File().header.cylinders[0];
    // Before it was drawn once, it is unknown whether it will have particles.
    if (m_data->HasEmitters() && (m_emission.IsEmpty() || m_emission.HasParticles()))
        return std::numeric_limits<f32>::infinity();
    // Distance from the origin to the farthest edge of the cylinder: a radius of 30 and a top of
    // 72 give 78.
    const f32 ownRadius = std::hypot(bounds.radius, std::max(bounds.top, -bounds.bottom));
    f32 radius = ownRadius;
    for (const LinkedModel & linked : m_linked)
        radius = std::max(radius, ownRadius + linked.child->GetDrawRadius());
    return m_scale * radius;
}

void CModel::Animate(f32 seconds, TArray<HGrModel> * renderables, u32 flags) {
    // The file is surely loaded if there is a static model, so its bounds can be read. If the
    // detail level has changed, the cached model has the wrong meshes and the full path replaces
    // it.
    if (m_staticModel && renderables && CalcDetailLevel(flags) == m_detailLevel) {
        renderables->Add(m_staticModel);
        return;
    }
    UpdateAndAddRenderables(g_modelWorld.isFrozen ? 0 : std::max(seconds, 0.0f), renderables, flags, {});
}

void CModel::UpdateAndAddRenderables(f32 seconds, TArray<HGrModel> * renderables, u32 flags,
                                     const Inherited & inherited) {
    // Opacities multiply and glows add up on the way down the tree: 128 below 128 gives 64. Linked
    // models therefore fade and light up with their parent.
    const Inherited combined = {inherited.alpha * m_alpha / 255, AddColors(inherited.glow, GetGlowColor())};
    if (GetLoadedData()) {
        m_player.Advance(seconds);
        m_secondsSinceSample += seconds;
        // Time also passes while the model is not drawn. It is collected here, and the next draw
        // hands it to particles and body in one step.
        m_undrawnSeconds += seconds;
        if (renderables && combined.alpha) AddRenderables(renderables, flags, combined);
        m_hasPose = true;
    }
    UpdateLinked(seconds, renderables, flags, combined);
}

void CModel::AddRenderables(TArray<HGrModel> * renderables, u32 flags, const Inherited & inherited) {
    // Comes first, because the emitters and the body below read the pose and the matrices.
    UpdateMatrices(flags);
    if (g_modelWorld.asyncLoadSuppressed) m_body.WaitForTextures();
    if (m_emission.IsEmpty() && m_data->HasEmitters()) m_emission.Create(*m_data.Get(), m_scale);
    // No time has passed if the model is drawn again in the same frame, so its particles must not
    // advance twice.
    if (!m_emission.IsEmpty() && m_undrawnSeconds > 0) {
        u32 submodelCount;
        const HGrModel sourceModel = m_emission.NeedsSourceModel()
                                         ? (m_parent ? m_parent : this)->m_body.GetDrawnModel(&submodelCount)
                                         : nullptr;
        if (sourceModel) m_emission.SetSourceModel(sourceModel, submodelCount);
        m_emission.Update({.seconds = m_undrawnSeconds,
                           .switches = m_player.Pose().switches,
                           .boneMatrices = m_matrices.Data(),
                           .beamStart = m_beam[0],
                           .beamEnd = m_beam[1],
                           .isPaused = (flags & MODEL_ANIMATE_NO_PARTICLES) != 0});
    }
    m_detailLevel = CalcDetailLevel(flags);
    const u32 firstRenderable = renderables->Count();
    m_body.AddRenderables({.matrices = &m_matrices,
                           .pose = &m_player.Pose(),
                           .seconds = m_undrawnSeconds,
                           .alpha = inherited.alpha,
                           .glow = inherited.glow,
                           .wind = g_modelWorld.wind,
                           .isSolidOnly = (flags & MODEL_ANIMATE_SOLID_ONLY) != 0,
                           .detailLevel = m_detailLevel},
                          &m_emission, renderables);
    m_undrawnSeconds = 0;
    // Only a model whose next draw would be identical may be cached: no animation, links,
    // particles, billboards, fading or glow. It must also have added exactly one renderable, since
    // m_staticModel holds just one.
    const bool isStatic = m_player.IsStatic() && !m_parent && m_linked.IsEmpty() && m_emission.IsEmpty() &&
                          !m_data->BillboardCount() && m_body.IsStatic() && inherited.alpha == 255 &&
                          !inherited.glow && renderables->Count() == firstRenderable + 1;
    m_staticModel = isStatic ? renderables->Top() : nullptr;
}
