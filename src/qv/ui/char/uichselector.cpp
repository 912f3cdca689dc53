#include "qv/ui/char/uichselector.h"
#include "engine/controls/ctlinstance.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/ddi.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "qv/agentview/avkeys.h"
#include "qv/char/chsummary.h"
#include "qv/const/constmission.h"
#include "qv/const/constpregame.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/shared/uicardselect.h"
#include "qv/ui/uiart.h"
#include <array>
#include <cmath>
#include <vector>

namespace {

constexpr u32 PORTRAITS = 8;  // as many as are seen at a time

// --- textures that portraits are drawn into ---------------------------------------------------------------

// The texture covers what lies below: its alpha says nothing.
HGrMaterial MaterialOf(HGrTexture texture) {
    constexpr u32 OP = GR_TEXOP_LOAD, FLAGS = GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V;
    return GrMaterialCreate(1, &texture, &OP, &FLAGS, nullptr, nullptr, FRAME_MATERIAL_FLAGS,
                            GR_SORT_DEFAULT);
}
HGrMaterial LoadMaterial(u32 file) {
    const HandleOwner<HGrTexture> texture =
        GrTextureCreateFromFile(UiArtFile(file), GR_TEXTURE_NO_DETAIL_REDUCTION);
    return MaterialOf(texture);
}

struct Portrait {
    HandleOwner<HGrTexture>  texture;
    HandleOwner<HGrMaterial> material;
};

bool MakePortraits(std::array<Portrait, PORTRAITS> * portraits) {
    constexpr u32 HAS_TARGETS = 0x80000, SIDE = 256;
    if (!(GrDeviceGetMetric(nullptr, GR_METRIC_CAPS) & HAS_TARGETS)) return false;
    bool isDone = true;
    for (Portrait & portrait : *portraits) {
        portrait.texture = GrTextureCreateRenderTarget({SIDE, SIDE}, false);
        GrDeviceSetRenderTarget(nullptr, portrait.texture, true);
        isDone = isDone && GrDeviceEndSubFrame(nullptr);
        portrait.material = MaterialOf(portrait.texture);
    }
    GrDeviceSetRenderTarget(nullptr, nullptr, true);
    GrDeviceEndSubFrame(nullptr);
    return isDone;
}

// --- cards ------------------------------------------------------------------------------------------------

struct Card {
    UiCharModelRef        figure;  // null: nobody stands there
    HandleOwner<HGrModel> land;
};

HGrModel MakeLand(const CharacterSummary & character) {
    CharSummary summary;
    u32         region = PREGAME_REGION_UNKNOWN;
    if (CharSummaryRead(character.summaryBytes, character.summary, &summary) && summary.map < MISSIONS)
        region = ConstMissionGet(summary.map).region;
    if (region >= ArrayLength(PREGAME_REGIONS)) region = PREGAME_REGION_UNKNOWN;
    const HandleOwner<HGrMaterial> material = LoadMaterial(PREGAME_REGIONS[region]);
    return FrameModelQuad({-1, -1, 1, 1}, {}, material);
}

// The land first, then who stands before it.
void DrawPortrait(const Card & card, HGrTexture target) {
    constexpr Coord3f UP = {0, 0, -1}, USUAL_HEAD = {0, 0, -60};
    constexpr Coord3f FROM_HEAD = {0, 77.07708f, 27.727728f};
    constexpr f32     HALF_ANGLE = 0.105275f, DEPTH = 1000;
    const f32         half = std::tan(HALF_ANGLE) * DEPTH;
    Coord3f           head = USUAL_HEAD;
    card.figure->GetAttachPoint(AV_ATTACH_HEAD, &head, nullptr);
    const Coord3f eye = {head.x + FROM_HEAD.x, head.y + FROM_HEAD.y, head.z + FROM_HEAD.z};

    GrDeviceSetRenderTarget(nullptr, target, true);
    for (const u32 transform : {GR_TRANSFORM_CAMERA, GR_TRANSFORM_VIEW, GR_TRANSFORM_MODEL}) {
        GrTransformPush(transform);
        GrTransformIdentity(transform);
    }
    GrDeviceClear(nullptr, DDI_CLEAR_DEPTH, 0);
    if (card.land) {
        const HGrModel land = card.land;
        GrTransformOrtho(GR_TRANSFORM_CAMERA, {-1, -1, 1, 1}, 1);
        GrModelSetTransform(land, 0);
        GrModelCaptureTransform(land);
        GrDeviceDrawModels(nullptr, 1, &land, 0);
        GrDeviceEndSubFrame(nullptr);
    }
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformMapRect(GR_TRANSFORM_CAMERA, {-half, -half, half, half}, DEPTH);
    GrTransformLookAt(GR_TRANSFORM_VIEW, eye, head, UP);
    const TArray<HGrModel> & models = card.figure->Renderables();
    GrModelsCaptureTransform(models.Count(), models.Data());
    GrDeviceDrawModels(nullptr, models.Count(), models.Data(), 0);
    GrDeviceEndSubFrame(nullptr);
    for (const u32 transform : {GR_TRANSFORM_CAMERA, GR_TRANSFORM_VIEW, GR_TRANSFORM_MODEL})
        GrTransformPop(transform);
}

// --- the row ------------------------------------------------------------------------------------------------

class CSelector;
struct NewCard {
    const CharacterSummary * character;
    const UiCharModelRef *   figure;
};
using AddCard = CtlMsg<CSelector, 70, NewCard>;
using ClearCards = CtlMsg<CSelector, 71, u32>;
using SelectCard = CtlMsg<CSelector, 72, u32>;

class CSelector final : public UiCtlInstance {
public:
    ~CSelector() noexcept override = default;

private:
    enum ChildCode : u32 {
        CHILD_CARDS,
    };

    void OnCreate(const void *) override;
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 BELOW = 64;  // the buttons of the screen
        if (draw.Has(FRAME_LAYER_GROUND_2))
            UiArtDraw(Id(), {0, -BELOW, draw.size.x, draw.size.y}, PREGAME_BAND, FRAME_LAYER_GROUND_2);
    }
    void OnBeforeRender(const FrameMsgBeforeRender & msg) override;

    void OnAdd(const AddCard & msg);
    void OnClear() {
        UiCardSelectClear(Child(CHILD_CARDS));
        m_cards.clear();
    }
    void OnSelect(const SelectCard & msg) { UiCardSelectSelect(Child(CHILD_CARDS), msg.value); }
    void OnChosen(const FrameNotifyMsg & notify) {
        Notify(UI_CHAR_SELECTOR_NOTIFY_CHOSEN, notify.param1, notify.param2);
    }

    std::array<Portrait, PORTRAITS> m_portraits;
    std::vector<Card>               m_cards;
    bool                            m_hasPortraits = false;
};

void CSelector::OnCreate(const void *) {
    static constexpr UiCardSelectParams TRACK = {{0.4f, 0.4f}, 0, 1, PORTRAITS};
    FrameSetMouseFlags(Id(), FRAME_MOUSE_NONE, FRAME_MOUSE_ALL);
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_CARDS, UiCardSelectProc, &TRACK, u"Cards");
    m_hasPortraits = MakePortraits(&m_portraits);
    Handle<AddCard>(&CSelector::OnAdd);
    Handle<ClearCards>(&CSelector::OnClear);
    Handle<SelectCard>(&CSelector::OnSelect);
    When(CHILD_CARDS, UI_CARD_SELECT_NOTIFY_CHOSEN, &CSelector::OnChosen);
    FrameSubscribe<FrameMsgBeforeRender>(Id());
}

void CSelector::OnAdd(const AddCard & msg) {
    Card & card = m_cards.emplace_back();
    if (msg.value.character) {
        card.figure = *msg.value.figure;
        card.land = MakeLand(*msg.value.character);
    }
    const HandleOwner<HGrMaterial> empty = LoadMaterial(PREGAME_CARD_EMPTY.file);
    UiCardSelectAdd(Child(CHILD_CARDS), true, empty);
}

void CSelector::OnBeforeRender(const FrameMsgBeforeRender &) {
    if (!m_hasPortraits || !FrameIsVisible(Id())) return;
    u32 used = 0;
    for (u32 i = 0; i < m_cards.size() && used < PORTRAITS; ++i) {
        if (!m_cards[i].figure || !UiCardSelectIsVisible(Child(CHILD_CARDS), i)) continue;
        const Portrait & portrait = m_portraits[used++];
        DrawPortrait(m_cards[i], portrait.texture);
        UiCardSelectSetMaterial(Child(CHILD_CARDS), i, portrait.material);
    }
    if (!used) return;
    GrDeviceSetRenderTarget(nullptr, nullptr, true);
    GrDeviceEndSubFrame(nullptr);
}

}  // namespace

void UiCharSelectorProc(const FrameMsg & msg) { UiCtlInstanceProc<CSelector>(msg); }
void UiCharSelectorAdd(FrameId selector, const CharacterSummary * character, const UiCharModelRef & figure) {
    FrameSend(selector, AddCard{{character, &figure}});
}
void UiCharSelectorClear(FrameId selector) { FrameSend(selector, ClearCards{}); }
void UiCharSelectorSelect(FrameId selector, u32 place) { FrameSend(selector, SelectCard{place}); }
