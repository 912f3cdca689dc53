// The window with all bags, and the window with items that did not fit into them.
#include "engine/controls/ctlbtn.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctlview.h"
#include "qv/item/itcliinv.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/inventory/invbag.h"
#include "qv/ui/game/inventory/inventory.h"
#include "qv/ui/game/inventory/invslot.h"
#include <algorithm>
#include <vector>

namespace {

// --- all bags

void LayOutBags(GmDockLayout & layout, u32 count, const FrameId * bags) {
    constexpr f32 SPACING = 4;
    const bool areJoined = PrefGetFlag(PREF_FLAG_BAGS_COLLAPSED) != 0;  // all slots in one grid
    for (u32 i = 0; i < count; ++i) {
        if (i && !areJoined) layout.AddSpace(SPACING, FRAME_MARGIN_TOP);
        const f32 top = layout.FreeArea().y1;
        layout.Add(bags[i], GM_DOCK_TOP_LEFT);
        // A joined bag without a row of its own is 1 high, which would leave a gap.
        if (areJoined && !layout.IsMeasuring() && top - layout.FreeArea().y1 < 2)
            layout.AddSpace(-1, FRAME_MARGIN_TOP);
    }
}

class CInvAllBags final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_VIEW
    };

    void OnCreate(FrameParam) override {
        constexpr Coord2f MIN_SIZE = {270, 200}, MAX_SIZE = {665, 765};
        static const CtlViewPage PAGE = {FRAME_STYLE_NONE, CtlFrameListProc};
        const FrameId view = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | CTLVIEW_STYLE_SCROLL_RIGHT,
                                         CHILD_VIEW, UiCtlViewProc, &PAGE);
        CtlFrameListSetLayoutHandler(view, [](u32 count, const FrameId * bags, const FrameMsgSize & msg) {
            GmDockLayout layout(msg);
            LayOutBags(layout, count, bags);
        });
        CtlFrameListSetMeasureHandler(view, [](u32 count, const FrameId * bags, FrameMsgMeasure * measure) {
            GmDockLayout layout(measure);
            LayOutBags(layout, count, bags);
        });
        // Accepts drops between the slots, which would otherwise reach the world.
        FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
        FrameSetMinSize(Id(), MIN_SIZE);
        FrameSetMaxSize(Id(), MAX_SIZE);
        Listen<BagPlaced>(&CInvAllBags::CreateBags);
        Listen<BagsSwapped>(&CInvAllBags::CreateBags);
        Listen<BagRemoved>(&CInvAllBags::CreateBags);
        Listen<BagResized>(&CInvAllBags::CreateBags);  // moves the slots of later bags
        Listen<BagsChanged>(&CInvAllBags::CreateBags);
        Listen<PrefMsgFlag>(&CInvAllBags::OnPrefFlag);
        CreateBags();
    }
    void OnPrefFlag(const PrefMsgFlag & changed) {
        if (changed.pref == PREF_FLAG_BAGS_COLLAPSED) CreateBags();
    }
    void OnSize(const FrameMsgSize & msg) override {
        const u32 columns = static_cast<u32>(msg.size.x / (INV_SLOT_SIZE.x + 2));
        if (std::exchange(m_columns, columns) != columns) FrameRecalcSize(CtlViewGetPage(Child(CHILD_VIEW)));
    }
    void CreateBags() {
        const u32 joinedStyles = INV_BAG_CONTINUES | INV_BAG_NO_FRAME;
        CtlFrameListClear(Child(CHILD_VIEW));
        for (u32 bag = 0; bag < BAG_EQUIPMENT; ++bag)
            if (ItemCliGetBagId(bag))
                CtlFrameListAddItem(Child(CHILD_VIEW),
                                    INV_BAG_FITS_WIDTH |
                                        (PrefGetFlag(PREF_FLAG_BAGS_COLLAPSED) ? joinedStyles : 0),
                                    bag, InvBagProc, &bag);
    }

    u32 m_columns = 0;
};

// --- items that did not fit

class CInvExtraBag final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_TAKE_ALL,
        CHILD_FIRST_SLOT
    };
    static constexpr u32 COLUMNS = 4;
    static constexpr Coord2f SLOT_SPACING = {41, 50};
    static constexpr f32 BTN_HEIGHT = 24;

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_TAKE_ALL{803};
        for (const u32 item : ItemCliGetBagItems(BAG_AUXILIARY)) {
            const FrameId slot = FrameCreate(
                Id(), FRAME_STYLE_NONE, CHILD_FIRST_SLOT + static_cast<u32>(m_slots.size()), InvSlotProc);
            InvSlotSetItem(slot, item);
            InvSlotSetFlags(slot, INV_SLOT_SHOWS_COUNT);
            m_slots.push_back(slot);
            if (item) ++m_itemCount;
        }
        FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_TAKE_ALL, UiCtlBtnProc, TextEncode(TEXT_TAKE_ALL));
        HandleChild(CHILD_TAKE_ALL, &CInvExtraBag::TakeAllItems);
        Listen<ItemRemoved>(&CInvExtraBag::OnItemRemoved);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        const usize rows = std::max<usize>(1, (m_slots.size() + COLUMNS - 1) / COLUMNS);
        msg.size = {SLOT_SPACING.x * COLUMNS, SLOT_SPACING.y * static_cast<f32>(rows) + BTN_HEIGHT};
    }
    void OnSize(const FrameMsgSize & msg) override {
        for (usize i = 0; i < m_slots.size(); ++i)
            FrameSetRect(m_slots[i],
                         {SLOT_SPACING.x * static_cast<f32>(i % COLUMNS),
                          msg.size.y - INV_SLOT_SIZE.y - SLOT_SPACING.y * static_cast<f32>(i / COLUMNS)},
                         INV_SLOT_SIZE);
        FrameSetRect(Child(CHILD_TAKE_ALL), {0, 0}, {msg.size.x, BTN_HEIGHT});
    }
    void TakeAllItems() {
        if (m_itemCount) ItemCliAcceptAuxItems();
    }
    void OnItemRemoved(const ItemRemoved & removed) {
        for (const FrameId slot : m_slots)
            if (removed.item && InvSlotGetItem(slot) == removed.item) {
                InvSlotSetItem(slot, 0);
                --m_itemCount;
            }
        if (!m_itemCount) FrameDestroy(Id());
    }

    std::vector<FrameId> m_slots;
    u32 m_itemCount = 0;
};

}  // namespace

void InvAllBagsProc(const FrameMsg & msg) { UiCtlInstanceProc<CInvAllBags>(msg); }
void InvExtraBagProc(const FrameMsg & msg) { UiCtlInstanceProc<CInvExtraBag>(msg); }
