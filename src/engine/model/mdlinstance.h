// mdlinstance.h - the object of an HModel.
#pragma once
#include "engine/model/mdlbody.h"
#include "engine/model/mdlplay.h"
#include <optional>

class CModel final : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("modl");

    CModel(const char16_t * file, const Coord3f & position, u32 flags);
    ~CModel() override;

    const ModelData * GetLoadedData();  // returns null while the file is missing
    const char16_t * FileName() const { return m_data->name; }

    void SetPlacement(const Coord3f & position, const ModelOrientation & orientation);
    void SetScale(f32 scale);
    f32 Scale() const { return m_scale; }
    void SetAlpha(u32 alpha);
    void SetEffects(u32 effects);
    u32 Effects() const { return m_effects; }
    void SetParam(u32 param, const GrFloat4 & value);

    void PlaySequence(u32 id, u32 flags);  // starts the sequence later if the file is not loaded yet
    // For changes of the animation.
    MdlPlayer & ModifyPlayer() {
        m_staticModel = nullptr;
        return m_player;
    }
    // For changes of the appearance.
    MdlBody & ModifyBody() {
        m_staticModel = nullptr;
        return m_body;
    }

    // Linked models.
    bool Link(u32 attachKey, CModel * child, u32 flags);
    bool Unlink(u32 attachKey, CModel * child);
    bool IsLinked() const { return m_parent; }
    f32 StopEmitters(bool endsEmission = true);

    void Animate(f32 seconds, TArray<HGrModel> * renderables, u32 flags);
    f32 GetDrawRadius() const;
    bool HasPose() const { return m_hasPose; }
    GrMatrix CalcWorldMatrix();             // model space to world space, without animation
    const GrMatrix * GetUpdatedMatrices();  // one per bone; null while the file is missing

private:
    struct Inherited {
        u32 alpha = 255;
        u32 glow = 0;
    };
    struct LinkedModel {
        u32 attachKey;
        u32 flags;  // MODEL_LINK_...
        CModel * child;
        f32 age;
        f32 unlinkAge;
    };

    struct PendingSequence {
        u32 id;
        u32 flags;
    };

    void OnFileLoaded();
    u32 CalcDetailLevel(u32 flags) const;
    GrMatrix CalcAttachMatrix(u32 attachKey);
    void UpdateMatrices(u32 flags = 0);
    void UpdateBillboards();
    u32 GetGlowColor() const;
    void UpdateAndAddRenderables(f32 seconds, TArray<HGrModel> * renderables, u32 flags,
                                 const Inherited & inherited);
    void AddRenderables(TArray<HGrModel> * renderables, u32 flags, const Inherited & inherited);
    void UpdateLinked(f32 seconds, TArray<HGrModel> * renderables, u32 flags, const Inherited & inherited);
    void RemoveLinked(u32 index);

    GrRef<ModelData> m_data;
    bool m_isFileLoaded = false;                       // the file was loaded, and OnFileLoaded called
    std::optional<PendingSequence> m_pendingSequence;  // requested before the file was loaded
    MdlPlayer m_player;
    MdlBody m_body;
    MdlEmission m_emission;
    TArray<GrMatrix> m_matrices;

    Coord3f m_position;
    bool m_isFullDetail;  // MODEL_LOAD_FULL_DETAIL
    ModelOrientation m_orientation = MODEL_ORIENTATION_DEFAULT;
    f32 m_scale = 1;
    u32 m_alpha = 255;
    u32 m_effects = 0;  // one bit per ModelEffect
    u32 m_color = 0;    // MODEL_PARAM_COLOR
    Coord3f m_beam[2] = {};
    bool m_areMatricesDirty = true;
    bool m_hasPose = false;
    u32 m_detailLevel = 0;
    f32 m_secondsSinceSample = 0;
    f32 m_undrawnSeconds = 0;          // time since the last drawn frame
    HGrModel m_staticModel = nullptr;  // the only render model if nothing can change, else null

    CModel * m_parent = nullptr;
    u32 m_attachKey = 0;
    TArray<LinkedModel> m_linked;
};

CModel * ModelFromHandle(HModel handle);  // an invalid handle fails a VERIFY

// Settings of all instances.
struct ModelWorld {
    Coord3f eye = {};
    Coord3f direction = {0, 1, 0};
    Coord3f wind = {};
    bool isFrozen = false;
    // Numbers of callers that currently suppress these features.
    u32 animLodSuppressed = 0;
    u32 asyncLoadSuppressed = 0;
    u32 impostorsSuppressed = 0;  // distant models have full detail, too
};
extern ModelWorld g_modelWorld;
void ModelUpdateSuppressCount(u32 * suppressCount, bool isSuppressed);
