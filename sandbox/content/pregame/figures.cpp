#include "sandbox/content/pregame/figures.h"
#include "qv/agentview/avkeys.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/const/constcomposite.h"
#include "qv/const/constitem.h"
#include "sandbox/builder/render/renderer.h"
#include <algorithm>
#include <list>

namespace {

struct FigureParams {
    u32 profession;
    bool isWoman;
    u32 face, hair, hairColor, skinColor;
    u32 sequence;
    f32 sequenceSeconds;  // time within the sequence
    f32 turnDegrees;      // degrees, to the figure's left
};
constexpr u32 IDLE = AV_SEQ_COMBAT_IDLE, ATTACK = AV_SEQ_ATTACK;
constexpr FigureParams FIGURES[] = {
    // one for each profession
    {PROFESSION_SHIELDSWORN, false, 0, 0, 2, 1, AvSeqKey(ATTACK, 's'), 0.22f, -8},
    {PROFESSION_THORNWALKER, true, 1, 1, 4, 2, AvSeqKey(IDLE, 'b'), 0, 14},
    {PROFESSION_LAMPBEARER, true, 2, 2, 1, 0, AvSeqKey(IDLE, 'c'), 0, -20},
    {PROFESSION_ASHREADER, false, 3, 1, 6, 3, AvSeqKey(AV_SEQ_CAST_SELF_LOOP, 'u'), 0, 0},
    {PROFESSION_MIRRORWRIGHT, true, 4, 3, 0, 1, AvSeqKey(AV_SEQ_CAST_SELF_LOOP, 'u'), 0, -10},
    {PROFESSION_STORMCALLER, false, 2, 2, 0, 1, AvSeqKey(AV_SEQ_CAST_OTHER_LOOP, 'u'), 0, -30},
    {PROFESSION_DUSKHAND, true, 0, 4, 3, 2, AvSeqKey(IDLE, 'u'), 0, -34},
    {PROFESSION_KITHSINGER, true, 1, 3, 5, 3, AvSeqKey(IDLE, 'c'), 0, -16},
    {PROFESSION_BANNERLING, false, 4, 4, 1, 2, AvSeqKey(IDLE, 'c'), 0, -30},
    {PROFESSION_REEDKEEPER, false, 1, 0, 2, 2, AvSeqKey(ATTACK, 'c'), 0.15f, 0},
};

// Assembles a character as the game does (qv/composite).
class Figure {
public:
    Figure(SoftwareRenderer * renderer, const FigureParams & params)
        : m_renderer(*renderer), m_bodyFiles(ConstBodyGet(params.isWoman)),
          m_body(RenderGetModel(m_bodyFiles.file)),
          m_bones(RenderCalcBoneTransforms(m_body, params.sequence, params.sequenceSeconds,
                                           MakeTransform({}, RotationAbout(VEC_UP, params.turnDegrees)))) {
        const auto getColor = [](const ConstBodyColors & colors, u32 i) {
            return colors.colors[i % colors.count].argb;
        };
        m_colors.skin = getColor(ConstColorSkinGetChoices(0), params.skinColor);
        m_colors.hair = getColor(ConstColorHairGetChoices(0), params.hairColor);
        bool isCovered[CPS_SLOTS] = {};
        u32 hairFile = m_bodyFiles.hairStyles[params.hair];
        for (u32 i = 0; i < STARTERS; ++i) {
            u32 color;
            const ConstComposite & composite = ConstCompositeGet(
                ConstItemGetStarter(1, params.profession, static_cast<ConstStarterType>(i), &color));
            if (composite.kind == COMPOSITE_NONE) continue;
            m_colors.dye = ConstItemColorGetShift(color, ITEM_DYEABLE);
            const ConstCompositeFiles & files = params.isWoman ? composite.women : composite.men;
            if (composite.kind == COMPOSITE_WEAPON)
                for (const u32 fileId : composite.men.pieces) AddWeapon(fileId);
            else
                AddClothes(files.pieces[0]);
            isCovered[composite.slot] = true;
            if (composite.hidesHair)
                hairFile = ConstCompositeGetHairFile(composite, params.isWoman, params.hair);
        }
        constexpr CpsSlot SLOTS[] = {CPS_SLOT_TORSO, CPS_SLOT_LEGS, CPS_SLOT_FEET, CPS_SLOT_HANDS};
        for (u32 i = 0; i < std::size(SLOTS); ++i)
            if (!isCovered[SLOTS[i]]) AddClothes(m_bodyFiles.skin.pieces[i]);
        AddClothes(m_bodyFiles.faces[params.face]);
        if (hairFile) AddClothes(hairFile);
    }

private:
    void AddClothes(u32 fileId) {
        const RenderModel & model = RenderGetModel(fileId);
        m_renderer.Add(model, m_bones, m_materials.emplace_back(RenderBuildMaterials(model, m_colors)));
    }
    void AddWeapon(u32 fileId) {
        if (!fileId) return;
        const RenderModel & weapon = RenderGetModel(fileId);
        const GrMatrix handTransform = RenderAttachTransform(m_body, m_bones, weapon.file.header.attachKey);
        m_renderer.Add(weapon, std::vector<GrMatrix>(weapon.file.bones.Count(), handTransform),
                       m_materials.emplace_back(RenderBuildMaterials(weapon, m_colors)));
    }

    SoftwareRenderer & m_renderer;
    const ConstBody & m_bodyFiles;
    const RenderModel & m_body;
    std::vector<GrMatrix> m_bones;
    RenderBodyColors m_colors;
    std::list<std::vector<RenderMaterial>> m_materials;
};

// centre: the image's centre, in units to the right and upwards; visibleHeight: units from bottom to top
Image RenderFigure(const FigureParams & params, u32 width, u32 height, const Coord2f & centre,
                   f32 visibleHeight) {
    constexpr f32 CAMERA_DISTANCE = 420;
    SoftwareRenderer renderer({.eye = ZUp(-centre.x, CAMERA_DISTANCE, centre.y + 24),
                               .target = ZUp(-centre.x, 0, centre.y),
                               .fovDegrees = 2 * std::atan(visibleHeight / 2 / CAMERA_DISTANCE) * 57.29578f,
                               .samplesPerSide = 4},
                              width, height);
    const Figure figure(&renderer, params);
    return renderer.Render({.sunDirection = Normalize(ZUp(0.75f, 0.9f, 0.8f)),
                            .sunColor = {0.95f, 0.86f, 0.72f},
                            .ambient = {0.46f, 0.50f, 0.60f},
                            .rimLight = {0.50f, 0.42f, 0.32f},
                            .shadowDistance = 400});
}

}  // namespace

Image FigurePaint(u32 profession) { return RenderFigure(FIGURES[profession - 1], 128, 512, {-4, 50}, 124); }

std::vector<Image> RenderDuelFighters() {
    constexpr char SPEAR_ANIMATIONS = 'a';
    constexpr u32 SIDE = 256;
    constexpr f32 VISIBLE_HEIGHT = 100;
    FigureParams left = FIGURES[PROFESSION_SHIELDSWORN - 1], right = FIGURES[PROFESSION_BANNERLING - 1];
    left.turnDegrees = -60, right.turnDegrees = 60;
    left.sequenceSeconds = 0.3f, right.sequence = AvSeqKey(ATTACK, SPEAR_ANIMATIONS);
    right.sequenceSeconds = 0.5f;
    return {RenderFigure(left, SIDE, SIDE, {24, 40}, VISIBLE_HEIGHT),
            RenderFigure(right, SIDE, SIDE, {-24, 40}, VISIBLE_HEIGHT)};
}
