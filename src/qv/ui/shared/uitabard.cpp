/*
 * Draws a guild's tabard in a frame and lets frames with equal keys share one material. Setting a
 * tabard builds a key from the team, the tabard's data and the frame's styles, then looks it up in
 * a static list of weak references. The material is built from that key at the first draw, not
 * when the tabard is set. Frames own the shared entries: when the last one lets go, the entry
 * expires, and the next lookup removes it from the list.
 */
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

// --- shared materials ---------------------------------------------------------------------------------

namespace {

// Holds everything CreateMaterial depends on. An option that changes the picture has to be added
// here and to the comparison, or frames would share a material that is wrong for one of them.
struct TabardKey {
    u32 team;
    bool hasTabard;
    bool isSmall;
    bool hasClothTexture;
    GuildTabard tabard;

    bool operator==(const TabardKey & other) const {
        return team == other.team && hasTabard == other.hasTabard && isSmall == other.isSmall &&
               hasClothTexture == other.hasClothTexture && !MemCmp(&tabard, &other.tabard, sizeof tabard);
    }
};

struct TabardMaterial {
    TabardKey key;
    HandleOwner<HGrMaterial> material;  // created when it is first drawn
};
using SharedMaterial = std::shared_ptr<TabardMaterial>;

}  // namespace

static SharedMaterial GetSharedMaterial(const TabardKey & key) {
    static std::vector<std::weak_ptr<TabardMaterial>> s_materials;
    // With the expired entries gone first, the result of lock() below can be dereferenced without
    // a check.
    std::erase_if(s_materials, [](const auto & entry) { return entry.expired(); });
    for (const auto & entry : s_materials) {
        SharedMaterial material = entry.lock();
        if (material->key == key) return material;
    }
    SharedMaterial newMaterial(new TabardMaterial{key, {}});
    s_materials.push_back(newMaterial);
    return newMaterial;
}

// The cloth's texture is multiplied with the emblem in the same pass: its folds darken the emblem, its alpha clips
// it.
static HGrMaterial CreateMaterial(const TabardKey & key) {
    constexpr u32 FILE_FLAGS = GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS;
    constexpr u32 TEXTURE_INPUTS = GR_STAGE_TEXTURE_COLOR | GR_STAGE_TEXTURE_ALPHA;

    const bool isHighResolution = !key.isSmall;
    const HandleOwner<HGrTexture> emblem = CpsCreateEmblemTexture(isHighResolution);
    CpsPaintEmblem(emblem, key.team, key.hasTabard ? &key.tabard : nullptr, isHighResolution);
    HandleOwner<HGrTexture> cloth;
    if (key.hasClothTexture) cloth = GrTextureCreateFromFile(FilePath(SKIN_TABARD_CLOTH.file), FILE_FLAGS);
    // MODULATE_2X doubles the product: a cloth value of 0.5 leaves the emblem's colour as it is,
    // 0.25 halves it. Without the cloth only the first stage is passed on, so the empty handle in
    // the second is not used.
    const GrMaterialStage stages[] = {
        {TEXTURE_INPUTS | GR_STAGE_CONSTANT_ALPHA_2, emblem, GR_TEXOP_LOAD, GR_TEXOP_MODULATE,
         GR_TEXFLAG_TRANSFORM},
        {TEXTURE_INPUTS, cloth, GR_TEXOP_MODULATE_2X, GR_TEXOP_MODULATE, GR_TEXFLAG_TRANSFORM}};
    return GrMaterialCreateStages({stages, key.hasClothTexture ? 2u : 1u}, GR_TEXOP_BLEND_ALPHA,
                                  FRAME_MATERIAL_FLAGS, GR_SORT_DEFAULT);
}

// --- frame --------------------------------------------------------------------------------------------

namespace {

class TabardFrame final : public CtlInstance {
public:
    void OnMessage(const FrameMsg & msg);
    void SetTabard(const UiTabard & source);

private:
    void OnCreate(FrameParam param);
    void ShowOwnGuild();
    void Draw(const Coord2f & size);

    SharedMaterial m_sharedMaterial;
};

}  // namespace

void TabardFrame::SetTabard(const UiTabard & source) {
    TabardKey key = {.team = source.team,
                     .hasTabard = source.tabard != nullptr,
                     .isSmall = FrameTestStyles(Id(), UI_TABARD_SMALL) != 0,
                     .hasClothTexture = FrameTestStyles(Id(), UI_TABARD_CLOTH) != 0,
                     .tabard = {}};
    // The key holds a copy, so the caller's tabard need not outlive this call.
    if (source.tabard) key.tabard = *source.tabard;
    // The lookup runs before the old pointer is released, so setting an equal tabard again finds
    // the existing material instead of building another.
    m_sharedMaterial = GetSharedMaterial(key);
    FrameContentClear(Id());  // causes a redraw
}

// Without a tabard for the guild the frame keeps what it showed before, which right after creation
// is nothing.
void TabardFrame::ShowOwnGuild() {
    if (const GuildTabard * tabard = GuildCliGetTabard(OWN_GUILD)) SetTabard({.team = 0, .tabard = tabard});
}

void TabardFrame::OnCreate(FrameParam param) {
    FrameIgnoreMouse(Id());
    if (FrameTestStyles(Id(), UI_TABARD_OWN)) {
        FrameSubscribe<GuildLoaded>(Id());
        FrameSubscribe<GuildTabardChanged>(Id());
        ShowOwnGuild();
    } else if (param) {
        SetTabard(*param.As<UiTabard>());
    }
}

void UiTabardDrawUpright(FrameId frame, const Rect2f & rect, HGrMaterial material, FrameLayer layer) {
    constexpr f32 ROTATE_90[3][4] = {{0, -1, 0, 0}, {1, 0, 0, 0}, {0, 0, 1, 0}};
    HGrModel model;
    FrameContentAddMaterial(frame, rect, material, {}, layer, &model);
    if (!model) return;
    GrTransformPush(GR_TRANSFORM_TEXTURE);
    // Starts from identity so that the matrix already on the stack does not mix with the rotation;
    // the pop brings it back.
    GrTransformIdentity(GR_TRANSFORM_TEXTURE);
    GrTransformMultiply(GR_TRANSFORM_TEXTURE, ROTATE_90);
    GrModelSetTexTransform(model);
    GrTransformPop(GR_TRANSFORM_TEXTURE);
    HandleClose(model);
}

void TabardFrame::Draw(const Coord2f & size) {  // centred, twice as high as wide
    if (!m_sharedMaterial->material) m_sharedMaterial->material = CreateMaterial(m_sharedMaterial->key);
    // For 100 x 100 the width is 50, with left 25 and bottom 0; for 40 x 100 it is 40, with left 0
    // and bottom 10.
    const f32 width = std::min(size.x, size.y / 2);
    const f32 left = (size.x - width) / 2, bottom = (size.y - 2 * width) / 2;
    UiTabardDrawUpright(Id(), {left, bottom, left + width, bottom + 2 * width}, m_sharedMaterial->material);
}

void TabardFrame::OnMessage(const FrameMsg & msg) {
    constexpr f32 MAX_WIDTH = 64;
    switch (msg.id) {
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param); break;
    case FrameMsgDraw::ID:
        if (m_sharedMaterial && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_IMAGE))
            Draw(msg.Data<FrameMsgDraw>().size);
        break;
    case FrameMsgMeasure::ID: {
        auto & measure = msg.Data<FrameMsgMeasure>();
        // A limit of 100 x 100 gives 50 x 100; with 300 x 300 the maximum applies and gives 64 x
        // 128.
        const f32 width = std::min({measure.limit.x, measure.limit.y / 2, MAX_WIDTH});
        measure.size = {width, 2 * width};
        break;
    }
    case FRAME_MSG_EVENT:
        // Just frames with UI_TABARD_OWN subscribe to these two in OnCreate, so a tabard passed in
        // by a caller is not replaced here.
        if (msg.Is<GuildLoaded>() || msg.Is<GuildTabardChanged>()) ShowOwnGuild();
        break;
    }
    FrameCallBaseProc(msg);
}

void UiCtlTabardProc(const FrameMsg & msg) { CtlInstanceProc<TabardFrame>(msg); }
void UiCtlTabardSet(FrameId frame, const UiTabard & tabard) {
    CtlCall(frame, &TabardFrame::SetTabard, tabard);
}
