#include "qv/ui/shared/uitabard.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/controls/ctlinstance.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/ddi.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "qv/composite/cps.h"
#include "qv/guild/gldcli.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <memory>
#include <vector>

// --- pictures that frames share -------------------------------------------------------------------------

namespace {

struct Key {
    u32 team;
    bool hasTabard;
    bool isSmall;
    bool isCloth;
    GuildTabard tabard;

    bool operator==(const Key & other) const {
        return team == other.team && hasTabard == other.hasTabard && isSmall == other.isSmall &&
               isCloth == other.isCloth && !MemCmp(&tabard, &other.tabard, sizeof tabard);
    }
};

struct Picture {
    Key key;
    HandleOwner<HGrMaterial> material;  // made when it is first drawn
};
using SharedPicture = std::shared_ptr<Picture>;

}  // namespace

static SharedPicture FindPicture(const Key & key) {
    static std::vector<std::weak_ptr<Picture>> s_pictures;
    std::erase_if(s_pictures, [](const auto & picture) { return picture.expired(); });
    for (const auto & each : s_pictures) {
        SharedPicture picture = each.lock();
        if (picture->key == key) return picture;
    }
    SharedPicture made(new Picture{key, {}});
    s_pictures.push_back(made);
    return made;
}

// The cloth lies over the emblem in the same pass: its folds darken it, and its outline cuts it.
static HGrMaterial Paint(const Key & key) {
    constexpr u32 FILE_FLAGS = GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS;
    constexpr u32 TEXTURE = GR_STAGE_TEXTURE_COLOR | GR_STAGE_TEXTURE_ALPHA;

    const HandleOwner<HGrTexture> emblem = CpsCreateEmblemTexture(!key.isSmall);
    CpsPaintEmblem(emblem, !key.isSmall, key.team, key.hasTabard ? &key.tabard : nullptr);
    HandleOwner<HGrTexture> cloth;
    if (key.isCloth) cloth = GrTextureCreateFromFile(FilePath(SKIN_TABARD_CLOTH.file), FILE_FLAGS);
    const GrMaterialStage stages[] = {
        {TEXTURE | GR_STAGE_CONSTANT_ALPHA_2, emblem, GR_TEXOP_LOAD, GR_TEXOP_MODULATE, GR_TEXFLAG_TRANSFORM},
        {TEXTURE, cloth, GR_TEXOP_MODULATE_2X, GR_TEXOP_MODULATE, GR_TEXFLAG_TRANSFORM}};
    return GrMaterialCreateStages({stages, key.isCloth ? 2u : 1u}, GR_TEXOP_BLEND_ALPHA, FRAME_MATERIAL_FLAGS,
                                  GR_SORT_DEFAULT);
}

// --- the frame ------------------------------------------------------------------------------------------

namespace {

class TabardFrame final : public CtlInstance {
public:
    void OnMessage(const FrameMsg & msg);
    void Set(const UiTabard & tabard);

private:
    void OnCreate(FrameParam param);
    void ShowOwn();
    void Draw(const Coord2f & size);

    SharedPicture m_picture;
};

}  // namespace

void TabardFrame::Set(const UiTabard & tabard) {
    Key key = {tabard.team,
               tabard.tabard != nullptr,
               FrameTestStyles(Id(), UI_TABARD_SMALL) != 0,
               FrameTestStyles(Id(), UI_TABARD_CLOTH) != 0,
               {}};
    if (tabard.tabard) key.tabard = *tabard.tabard;
    m_picture = FindPicture(key);
    FrameContentClear(Id());
}

void TabardFrame::ShowOwn() {
    constexpr u32 OWN_GUILD = 0;
    if (const GuildTabard * tabard = GuildCliGetTabard(OWN_GUILD)) Set({0, tabard});
}

void TabardFrame::OnCreate(FrameParam param) {
    FrameIgnoreMouse(Id());
    if (FrameTestStyles(Id(), UI_TABARD_OWN)) {
        FrameSubscribe<GuildLoaded>(Id());
        FrameSubscribe<GuildTabardChanged>(Id());
        ShowOwn();
    } else if (param) {
        Set(*param.As<UiTabard>());
    }
}

void UiTabardDrawUpright(FrameId frame, const Rect2f & rect, HGrMaterial picture, FrameLayer layer) {
    constexpr f32 UPRIGHT[3][4] = {{0, -1, 0, 0}, {1, 0, 0, 0}, {0, 0, 1, 0}};
    HGrModel model;
    FrameContentAddMaterial(frame, rect, picture, {}, layer, &model);
    if (!model) return;
    GrTransformPush(GR_TRANSFORM_TEXTURE);
    GrTransformIdentity(GR_TRANSFORM_TEXTURE);
    GrTransformMultiply(GR_TRANSFORM_TEXTURE, UPRIGHT);
    GrModelSetTexTransform(model, 0);
    GrTransformPop(GR_TRANSFORM_TEXTURE);
    HandleClose(model);
}

void TabardFrame::Draw(const Coord2f & size) {  // twice as high as wide, in the middle
    if (!m_picture->material) m_picture->material = Paint(m_picture->key);
    const f32 width = std::min(size.x, size.y / 2);
    const f32 left = (size.x - width) / 2, bottom = (size.y - 2 * width) / 2;
    UiTabardDrawUpright(Id(), {left, bottom, left + width, bottom + 2 * width}, m_picture->material);
}

void TabardFrame::OnMessage(const FrameMsg & msg) {
    constexpr f32 WIDEST = 64;
    switch (msg.id) {
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param); break;
    case FrameMsgDraw::ID:
        if (m_picture && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_IMAGE)) Draw(msg.Data<FrameMsgDraw>().size);
        break;
    case FrameMsgMeasure::ID: {
        auto & measure = msg.Data<FrameMsgMeasure>();
        const f32 width = std::min({measure.limit.x, measure.limit.y / 2, WIDEST});
        measure.size = {width, 2 * width};
        break;
    }
    case FRAME_MSG_EVENT:
        if (msg.Is<GuildLoaded>() || msg.Is<GuildTabardChanged>()) ShowOwn();
        break;
    }
    FrameCallBaseProc(msg);
}

void UiCtlTabardProc(const FrameMsg & msg) { CtlInstanceProc<TabardFrame>(msg); }
void UiCtlTabardSet(FrameId frame, const UiTabard & tabard) { CtlCall(frame, &TabardFrame::Set, tabard); }
