// mdlinstance.h - what stands behind an HModel.
#pragma once
#include "engine/model/mdlbody.h"
#include "engine/model/mdlplay.h"
#include <optional>

class CModel final : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("modl");

    CModel(const char16_t * file, const Coord3f & position, u32 flags);
    ~CModel() override;

    const ModelData * Data();  // null while the file is missing
    const char16_t * FileName() const { return m_data->name; }

    void SetPlace(const Coord3f & position, const ModelRows & rows);
    void SetScale(f32 scale);
    f32 Scale() const { return m_scale; }
    void SetAlpha(u32 alpha);
    void SetEffects(u32 effects);
    u32 Effects() const { return m_effects; }
    void SetParam(u32 param, const GrFloat4 & value);

    void PlaySequence(u32 id, u32 flags);  // while the file is missing: when it has come
    MdlPlayer & Player() {                 // for a change of what plays
        m_still = nullptr;
        return m_player;
    }
    MdlBody & Body() {  // for a change of what it looks like
        m_still = nullptr;
        return m_body;
    }

    // What it carries
    bool Link(u32 key, CModel * child, u32 flags);
    bool Unlink(u32 key, CModel * child);
    bool IsLinked() const { return m_parent; }
    f32 StopEmitters(bool stop);

    void Animate(f32 seconds, TArray<HGrModel> * renderables, u32 flags);
    f32 Reach() const;
    bool HasPose() const { return m_hasPose; }
    GrMatrix FindPlace();         // of the whole, at rest
    const GrMatrix * Matrices();  // one a bone, up to date; null while the file is missing

private:
    struct Inherited {
        u32 alpha = 255;
        u32 glow = 0;
    };
    struct Carried {
        u32 key;
        u32 flags;  // MODEL_LINK_...
        CModel * child;
        f32 age;
        f32 leavesAt;
    };

    struct Asked {
        u32 id;
        u32 flags;
    };

    void Start();
    u32 FindLevel(u32 flags) const;
    GrMatrix FindAttachment(u32 key);
    void UpdateMatrices(u32 flags);
    void TurnBillboards();
    u32 Glow() const;
    void Move(f32 seconds, TArray<HGrModel> * renderables, u32 flags, const Inherited & inherited);
    void Draw(TArray<HGrModel> * renderables, u32 flags, const Inherited & inherited);
    void MoveCarried(f32 seconds, TArray<HGrModel> * renderables, u32 flags, const Inherited & inherited);
    void RemoveCarried(u32 index);

    GrRef<ModelData> m_data;
    bool m_isStarted = false;      // the file has come
    std::optional<Asked> m_asked;  // for a sequence, before that
    MdlPlayer m_player;
    MdlBody m_body;
    MdlEmission m_emission;
    TArray<GrMatrix> m_matrices;

    Coord3f m_position;
    bool m_isWhole;  // MODEL_LOAD_FULL_DETAIL
    ModelRows m_rows = MODEL_ROWS_DEFAULT;
    f32 m_scale = 1;
    u32 m_alpha = 255;
    u32 m_effects = 0;  // one bit each
    u32 m_color = 0;    // MODEL_PARAM_COLOR
    Coord3f m_beam[2] = {};
    bool m_isMoved = true;  // since the matrices were computed
    bool m_hasPose = false;
    u32 m_level = 0;  // of detail
    f32 m_sinceSample = 0;
    f32 m_toDraw = 0;            // seconds that what is drawn has not moved yet
    HGrModel m_still = nullptr;  // all that there is to draw, when nothing changes

    CModel * m_parent = nullptr;
    u32 m_parentKey = 0;
    TArray<Carried> m_carried;
};

CModel * ModelFromHandle(HModel handle);  // null is reported

struct ModelWorld {  // what all instances share
    Coord3f eye = {};
    Coord3f direction = {0, 1, 0};
    Coord3f wind = {};
    bool isFrozen = false;
    // Requests
    u32 animLodSuppressed = 0;
    u32 asyncLoadSuppressed = 0;
    u32 impostorsSuppressed = 0;  // also what is small in the picture has all its triangles
};
extern ModelWorld g_modelWorld;
void ModelCount(u32 * requests, bool isOn);
