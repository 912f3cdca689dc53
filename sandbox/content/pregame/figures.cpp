#include "sandbox/content/pregame/figures.h"
#include "qv/agentview/avkeys.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/const/constcomposite.h"
#include "qv/const/constitem.h"
#include "sandbox/builder/photo/photo.h"
#include <algorithm>
#include <list>

namespace {

struct Person {
    u32 profession;
    bool isWoman;
    u32 face, hair, hairColor, skinColor;
    u32 sequence;  // what he does,
    f32 seconds;   // when he is seen,
    f32 turn;      // and how far he has turned to his left: degrees
};
constexpr u32 READY = AV_SEQ_COMBAT_IDLE, STRIKES = AV_SEQ_ATTACK;
constexpr Person PEOPLE[] = {
    {PROFESSION_SHIELDSWORN, false, 0, 0, 2, 1, AvSeqKey(STRIKES, 's'), 0.22f, -8},
    {PROFESSION_THORNWALKER, true, 1, 1, 4, 2, AvSeqKey(READY, 'b'), 0, 14},
    {PROFESSION_LAMPBEARER, true, 2, 2, 1, 0, AvSeqKey(READY, 'c'), 0, -20},
    {PROFESSION_ASHREADER, false, 3, 1, 6, 3, AvSeqKey(AV_SEQ_CAST_SELF_LOOP, 'u'), 0, 0},
    {PROFESSION_MIRRORWRIGHT, true, 4, 3, 0, 1, AvSeqKey(AV_SEQ_CAST_SELF_LOOP, 'u'), 0, -10},
    {PROFESSION_STORMCALLER, false, 2, 2, 0, 1, AvSeqKey(AV_SEQ_CAST_OTHER_LOOP, 'u'), 0, -30},
    {PROFESSION_DUSKHAND, true, 0, 4, 3, 2, AvSeqKey(READY, 'u'), 0, -34},
    {PROFESSION_KITHSINGER, true, 1, 3, 5, 3, AvSeqKey(READY, 'c'), 0, -16},
    {PROFESSION_BANNERLING, false, 4, 4, 1, 2, AvSeqKey(READY, 'c'), 0, -30},
    {PROFESSION_REEDKEEPER, false, 1, 0, 2, 2, AvSeqKey(STRIKES, 'c'), 0.15f, 0},
};

// As the game puts people together (qv/composite).
class Figure {
public:
    Figure(SoftwareRenderer * photo, const Person & who)
        : m_photo(*photo), m_files(ConstBodyGet(who.isWoman)), m_body(RenderGetModel(m_files.file)),
          m_bones(RenderModelPose(m_body, who.sequence, who.seconds,
                                  MakeTransform({}, RotationAbout(VEC_UP, who.turn)))) {
        const auto colorOf = [](const ConstBodyColors & colors, u32 i) {
            return colors.colors[i % colors.count].argb;
        };
        m_dress.skin = colorOf(ConstColorSkinGetChoices(0), who.skinColor);
        m_dress.hair = colorOf(ConstColorHairGetChoices(0), who.hairColor);
        bool isCovered[CPS_SLOTS] = {}, hidesHair = false;
        for (u32 i = 0; i < STARTERS; ++i) {
            u32 color;
            const ConstComposite & row = ConstCompositeGet(
                ConstItemGetStarter(1, who.profession, static_cast<ConstStarterType>(i), &color));
            if (row.kind == COMPOSITE_NONE) continue;
            m_dress.dye = ConstItemColorGetShift(color, ITEM_FLAG_DYEABLE);
            const ConstCompositeFiles & files = who.isWoman ? row.women : row.men;
            if (row.kind == COMPOSITE_WEAPON)
                for (const u32 file : row.men.pieces) Hold(file);
            else
                Wear(files.pieces[0]);
            isCovered[row.slot] = true, hidesHair |= row.hidesHair;
        }
        constexpr CpsSlot SLOTS[] = {CPS_SLOT_TORSO, CPS_SLOT_LEGS, CPS_SLOT_FEET, CPS_SLOT_HANDS};
        for (u32 i = 0; i < std::size(SLOTS); ++i)
            if (!isCovered[SLOTS[i]]) Wear(m_files.skin.pieces[i]);
        Wear(m_files.faces[who.face]);
        if (!hidesHair) Wear(m_files.hairStyles[who.hair]);
    }

private:
    void Wear(u32 file) {
        const RenderModel & piece = RenderGetModel(file);
        m_photo.Add(piece, m_bones, m_clothes.emplace_back(RenderDyedMaterials(piece, m_dress)));
    }
    void Hold(u32 file) {
        if (!file) return;
        const RenderModel & thing = RenderGetModel(file);
        const GrMatrix hand = RenderAttachTransform(m_body, m_bones, thing.file.header.attachKey);
        m_photo.Add(thing, std::vector<GrMatrix>(thing.file.bones.Count(), hand),
                    m_clothes.emplace_back(RenderDyedMaterials(thing, m_dress)));
    }

    SoftwareRenderer & m_photo;
    const ConstBody & m_files;
    const RenderModel & m_body;
    std::vector<GrMatrix> m_bones;
    RenderBodyColors m_dress;
    std::list<std::vector<RenderMaterial>> m_clothes;
};

// middle: what lies there, to the right and upward; high: units from the lower edge to the upper one.
Image Taken(const Person & who, u32 width, u32 height, const Coord2f & middle, f32 high) {
    constexpr f32 FAR = 420;
    SoftwareRenderer photo({At(-middle.x, FAR, middle.y + 24), At(-middle.x, 0, middle.y),
                            2 * std::atan(high / 2 / FAR) * 57.29578f, 0, 4},
                           width, height);
    const Figure figure(&photo, who);
    return photo.Render({.sunDirection = Normalize(At(0.75f, 0.9f, 0.8f)),
                       .sunColor = {0.95f, 0.86f, 0.72f},
                       .ambient = {0.46f, 0.50f, 0.60f},
                       .rimLight = {0.50f, 0.42f, 0.32f},
                       .shadowDistance = 400});
}

}  // namespace

Image FigurePaint(u32 profession) { return Taken(PEOPLE[profession - 1], 128, 512, {-4, 50}, 124); }

std::vector<Image> DuelPaint() {
    Person left = PEOPLE[0], right = PEOPLE[8];
    left.turn = -60, right.turn = 60;
    left.seconds = 0.3f, right.sequence = AvSeqKey(READY, 'a');
    return {Taken(left, 256, 256, {24, 40}, 100), Taken(right, 256, 256, {-24, 40}, 100)};
}
