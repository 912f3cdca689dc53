// grmodelint.h - model objects. Internal to the renderer.
#pragma once
#include "engine/gr/mat/grmatint.h"
#include "engine/gr/model/grcombiner.h"
#include "engine/gr/model/grlight.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtransstate.h"
#include <memory>

class GrModel;

enum : u32 {  // sets of texture transforms
    GR_TEX_TRANSFORMS_MAIN,
    GR_TEX_TRANSFORMS_BUMP,
    GR_TEX_TRANSFORM_SETS,
};

struct GrSubmodel {
    // Copied from the material, so that sorting and drawing need not access it.
    u32 sortOrder = 0;
    f32 depth = 0;  // depth when the submodel was last visible
    u32 shaderId = DDI_INVALID_ID;
    u32 collageId = DDI_INVALID_ID;
    u32 shaderFlags = 0;
    u32 materialFlags = 0;
    u32 color = 0xFFFFFFFF;
    u32 lightMask = 0;  // slots of its lights in the current batch
    u32 index = 0;
    bool isVisible = true;
    bool isResolved = false;  // the material's file has loaded, so the copies are final
    GrBound bound = {};       // bounding volume in world space

    GrModel * model = nullptr;
    GrRef<GrMaterial> material;
    GrRef<GrGeoset> geoset;            // either geoset ...
    GrRef<GrDynamicGeometry> dynaset;  // ... or dynaset is set
    TArray<DdiConstant> constants;     // shader constants, sorted by index

    void SetGeometry(GrIdObject * geometry);
    void SetMaterial(GrMaterial * newMaterial);
    void CopyMaterial(GrFileWait wait);
    u32 TriangleCount() const;
    u32 VertexCount() const { return dynaset ? dynaset->GetVertexCount() : geoset->Data().vertexCount; }
};

// A visible submodel, with the values that sorting needs.
struct GrDrawable {
    f32 depth;
    u32 shader;
    u32 collage;
    u32 transformId;
    GrSubmodel * submodel;
};

class GrModel : public GrIdObject {
public:
    static constexpr DdiIdType ID_TYPE = DDI_ID_MODEL;
    static constexpr u32 ACCESS_KEY = HandleKey("grmd");

    // geometry: geosets or dynamic geometry. visible, colors: may be null.
    GrModel(u32 count, GrIdObject * const * geometry, GrMaterial * const * materials,
            const bool * visible = nullptr, const u32 * colors = nullptr);
    GrModel(const GrModel & source);
    ~GrModel() override;

    u32 SubmodelCount() const { return m_submodelCount; }
    GrSubmodel * Submodel(u32 index) {
        return VERIFY(index < m_submodelCount) ? &m_submodels[index] : nullptr;
    }
    void SetMaterial(GrSubmodel * submodel, GrMaterial * material);
    void SetGeometry(u32 first, u32 count, GrIdObject * const * geometry);
    void SetTexTransform(u32 set, u32 index, const GrMatrix & matrix);
    void CaptureTransform();
    void SetLightZone(GrLightZone * zone);

    const GrCombiner & UpdateCombiner();  // returns the updated combiner
    const TArray<GrMatrix> & TexTransforms(u32 set) const { return m_texTransforms[set]; }

    // Queued for drawing: geometry, materials, light zone and camera must not change.
    bool IsQueued() const { return m_renderRefCount; }
    // Adds visible submodels to the lists of their sort groups. groupMask: render groups to draw.
    void AddToRender(GrDevice * device, u32 shaderLevel, u32 groupMask, u32 drawFlags,
                     TArray<GrDrawable> * groups);
    void EndRender();

    u32 tag = 0;
    u32 renderGroup = 0;
    u32 cachedCount = 0;
    GrCombiner combiner;
    GrRef<GrTransformState> transformState;
    GrLightZone * lightZone = nullptr;
    GrLightZone * privateLights = nullptr;

private:
    void BuildCombiner();
    enum BumpTransforms : bool {
        BUMP_IF_USED,
        BUMP_ALWAYS,  // even if the material has no bump map
    };
    void GrowTexTransforms(const GrMaterial & material, BumpTransforms bumpTransforms = BUMP_IF_USED);
    bool TryCompleteMaterial(GrSubmodel * submodel);

    std::unique_ptr<GrSubmodel[]> m_submodels;
    u32 m_submodelCount;
    u32 m_renderRefCount = 0;
    TArray<GrMatrix> m_texTransforms[GR_TEX_TRANSFORM_SETS];
};

inline GrModel * GrModelFromHandle(HGrModel handle) { return GrIdDeref<GrModel>(handle); }
HGrModel GrModelMakeHandle(GrModel * model);

void GrModelsReleaseRender(GrDevice * device);  // call when the sub-frame was sent

u32 DdiModelGetTag(u32 model);
const GrMatrix3x4 * DdiGetGroupMatrices3x4(u32 model, u32 submodel, u32 * count);
const GrFloat4 * DdiGetGroupDepthRows(u32 transformId, u32 model, u32 submodel);
const GrMatrix * DdiGetGroupMatrixArray(u32 model, u32 submodel);
const GrMatrix4x4 * DdiGetGroupMatrices4x4(u32 model, u32 submodel, u32 * count);
const GrFloat4 * DdiGetTexTransforms2x2(u32 model, u32 count, const u32 * indices);
const GrMatrix4x4 * DdiGetTexTransformMatrices(u32 model, u32 count, const u32 * indices,
                                               const u32 * isFullMatrix);
