#include "qv/ui/game/merchant/vnmaterials.h"
#include "engine/controls/ctltext.h"
#include "engine/text/text.h"
#include "qv/char/chclistat.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/merchant/vnart.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include <algorithm>

// --- the player's materials

constexpr u32 MAX_ITEMS = 1000;

u32 VnMaterialsGetCount(u32 element) {
    u32 count = 0;
    for (const u32 item : VnMaterialsGetStacks(element)) count += ItemCliGetQuantity(item);
    return count;
}

std::vector<u32> VnMaterialsGetStacks(u32 element) {
    std::vector<u32> items = ItemCliInventoryListItems(ItemCliInventoryGetPlayer(), MAX_ITEMS);
    std::erase_if(items, [=](u32 item) {
        return ItemCliGetData(item).type != ITEM_TYPE_MATERIAL || ItemCliGetElement(item) != element;
    });
    std::ranges::stable_sort(items, {}, ItemCliGetQuantity);
    return items;
}

// --- costs: icons with numbers, right-aligned. Red if the player lacks the material

namespace {

UiArtList s_materialIcons(VN_ART_MATERIALS);

constexpr u32 SKILL_POINT = ITEM_ELEMENTS;

struct Cost {
    u32 element;  // material, or SKILL_POINT
    u32 needed;
    u32 owned;
    TextId name;
};

class CCost final : public UiCtlInstance {  // createParam: a Cost
public:
    static void OnClassInit() { s_materialIcons.Open(); }
    static void OnClassShutdown() { s_materialIcons.Close(); }

private:
    static constexpr u32 CHILD_NUMBER = 0;
    static constexpr f32 ICON_SIZE = 16, GAP = 2;

    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_COST{2506}, TEXT_ENOUGH{973}, TEXT_MISSING{974};
        constexpr u32 PURE_RED = 0xFFFF0000;
        // [isSkillPoint][isEnough]
        constexpr u32 COLORS[2][2] = {{UI_RED, UI_CREAM}, {PURE_RED, UI_WHITE}};
        if (!VERIFY(param.Is<Cost>())) return;
        const Cost & cost = *param.As<Cost>();
        m_element = cost.element;
        const bool isEnough = cost.owned >= cost.needed;
        const FrameId number = FrameCreate(Id(), FRAME_STYLE_SIZE_PARENT, CHILD_NUMBER, CtlTextProc,
                                           TextEncode(TEXT_NUMBER, {{TEXT_NUM1, cost.needed}}));
        CtlTextSetColor(number, COLORS[m_element == SKILL_POINT][isEnough]);
        FrameIgnoreMouse(number);
        FrameSetMouseFlags(Id(), FRAME_MOUSE_HOVER, FRAME_MOUSE_ALL);  // clicks reach the row behind
        const CodedChar * text =
            TextEncode(TEXT_COST, {{TEXT_NUM1, cost.needed}, {TEXT_CODED1, TextEncode(cost.name)}});
        text = isEnough
                   ? TextEncode(TEXT_ENOUGH, {{TEXT_CODED1, text}})
                   : TextEncode(TEXT_MISSING, {{TEXT_CODED1, text}, {TEXT_NUM1, cost.needed - cost.owned}});
        UiTipSet(Id(), text, UI_TIP_NARROW);
        FrameSetTipPlacement(Id(), FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        const Coord2f numberSize = FrameCalcSize(Child(CHILD_NUMBER));
        msg.size = {numberSize.x + GAP + ICON_SIZE, std::max(numberSize.y, ICON_SIZE)};
    }
    void OnSize(const FrameMsgSize & msg) override {
        const Coord2f numberSize = FrameCalcSize(Child(CHILD_NUMBER));
        FrameSetRect(Child(CHILD_NUMBER), {0, (msg.size.y - numberSize.y) / 2}, numberSize);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (!draw.Has(FRAME_LAYER_IMAGE)) return;
        const f32 y = (draw.size.y - ICON_SIZE) / 2;
        const Rect2f rect = {draw.size.x - ICON_SIZE, y, draw.size.x, y + ICON_SIZE};
        if (m_element == SKILL_POINT)
            UiArtDraw(Id(), rect, VN_ART_SKILL_POINT, FRAME_LAYER_IMAGE);
        else
            s_materialIcons.Draw(Id(), rect, VnGetElementCell(m_element), FRAME_LAYER_IMAGE);
    }

    u32 m_element = SKILL_POINT;
};

class CFormula final : public UiCtlInstance {
public:
    void ShowFormula(u32 item, u32 quantity) {
        constexpr TextId TEXT_SKILL_POINTS{69952};
        FrameDestroyChildren(Id());
        const u32 formulaId = ItemCliGetFormula(item);
        if (!item || formulaId >= ITEM_FORMULAS) return;
        const ConstFormula & formula = ConstItemGetFormula(formulaId);
        const u32 elementScale = ItemCliGetFormulaScale(item) * quantity;
        u32 childCode = 0;
        for (const ConstFormulaPart & formulaPart : formula.parts)
            if (formulaPart.count)
                AddCost(childCode++, {.element = formulaPart.element,
                                      .needed = formulaPart.count * elementScale,
                                      .owned = VnMaterialsGetCount(formulaPart.element),
                                      .name = ConstItemGetElement(formulaPart.element).nameText});
        if (formula.skillPoints)
            AddCost(childCode, {.element = SKILL_POINT,
                                .needed = formula.skillPoints * quantity,
                                .owned = CharCliStatGet(CHAR_STAT_SKILL_POINTS),
                                .name = TEXT_SKILL_POINTS});
    }

private:
    void OnCreate(FrameParam) override { FrameIgnoreMouse(Id()); }
    void AddCost(u32 childCode, const Cost & cost) {
        FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, childCode, UiCtlInstanceProc<CCost>, &cost);
    }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 GAP = 6;
        f32 x = msg.size.x;
        for (const FrameId cost : FrameGetChildren(Id())) {
            const Coord2f size = FrameCalcSize(cost);
            x -= size.x;
            FrameSetRect(cost, {x, (msg.size.y - size.y) / 2}, size);
            x -= GAP;
        }
    }
};

}  // namespace

void VnFormulaProc(const FrameMsg & msg) { UiCtlInstanceProc<CFormula>(msg); }
void VnFormulaShow(FrameId formula, u32 item, u32 quantity) {
    CtlCall(formula, &CFormula::ShowFormula, item, quantity);
}
