/*
 * Shows a row of toggle buttons, one per carried bag slot and one for the equipped items, and
 * notifies the parent when the choice changes. A button's child code is its bag number, which
 * links drawing, preferences, tips and clicks. Choices for real bags are kept in preferences and
 * copied to the buttons by RefreshBagButtons(), while the choice for equipped items exists only in
 * its button. Queries from outside read the buttons, not the preferences.
 */
#include "qv/ui/game/merchant/vnbagselect.h"
#include "engine/controls/ctlbtn.h"
#include "qv/item/itcli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/merchant/vnart.h"
#include "qv/ui/game/merchant/vnbag.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"

namespace {

constexpr Coord2f BTN_SIZE = {32, 32};
// Shared by the buttons: opened when their frame class is initialized and closed when it shuts
// down.
UiArtList s_bagIcons(VN_ART_BAGS);

// Each bag has four consecutive cells, one per button state. Bag 2 starts at cell 8 and the
// equipped items at 4 * 4 = 16, the last group of the 20 cells.
u32 GetFirstIconCell(u32 bag) {  // index into VN_ART_BAGS
    constexpr u32 CELLS_PER_BAG = 4, EQUIPPED_ROW = 4;
    return CELLS_PER_BAG * (bag == VN_BAG_EQUIPPED ? EQUIPPED_ROW
                            : bag == BAG_EQUIPMENT ? u32{BAG_BACKPACK}  // looks like a backpack
                                                   : bag);
}

// The button's child code is the bag.
void BagButtonProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlBtnProc; return;
    case FrameMsgClassInit::ID: s_bagIcons.Open(); return;
    case FrameMsgClassShutdown::ID: s_bagIcons.Close(); return;
    case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = BTN_SIZE; return;
    case FrameMsgContentRequest::ID: {
        const auto & request = msg.Data<FrameMsgContentRequest>();
        // Other parts of the button are left to the base procedure after the switch.
        if (request.part != CTLBTN_PART_FACE) break;
        // 0: normal, 1: pushed or disabled, 2: checked, 3: checked and pushed
        const u32 stateCell =
            !FrameIsEnabled(msg.frame) ? 1 : 2 * CtlBtnIsChecked(msg.frame) + CtlBtnIsPushed(msg.frame);
        // Bag 2 checked and pushed is cell 8 + 2 + 1 = 11. When disabled it is cell 9, whether
        // checked or not.
        s_bagIcons.Draw(msg.frame, request.rect, GetFirstIconCell(FrameGetChildId(msg.frame)) + stateCell,
                        request.layer, request.model);
        if (FrameHasMouseFocus(msg.frame))
            UiArtDraw(msg.frame, request.rect, SKIN_HOVER, request.layer, UI_ART_MODULATE);
        return;
    }
    }
    FrameCallBaseProc(msg);
}

class CBagSelect final : public UiCtlInstance {
    void OnCreate(FrameParam) override {
        // Created first because OnSize() places the buttons in the order of the children.
        AddBagButton(VN_BAG_EQUIPPED);
        CtlBtnSetChecked(Child(VN_BAG_EQUIPPED), FrameTestStyles(Id(), VN_BAGS_SHOW_EQUIPPED) != 0);
        // The carried slots are numbered from 0 without gaps, so the first slot that isn't carried
        // ends the loop.
        for (u32 bag = 0; ItemCliBagSlotIsCarried(bag); ++bag) AddBagButton(bag);
        Listen<BagPlaced>(&CBagSelect::OnBagPlaced);
        Listen<BagRemoved>(&CBagSelect::OnBagRemoved);
        RefreshBagButtons();
    }
    void AddBagButton(u32 bag) {
        FrameCreate(Id(), CTLBTN_STYLE_TOGGLE | CTLBTN_STYLE_PLAIN, bag, BagButtonProc);
    }
    // A slot without a bag gets a disabled, unchecked button without a tip. Its preference is only
    // read here, not overwritten.
    void RefreshBagButtons() {
        constexpr TextId TEXT_EQUIPPED{1042};
        SetTip(VN_BAG_EQUIPPED, TextEncode(TEXT_EQUIPPED));
        for (u32 bag = 0; ItemCliBagSlotIsCarried(bag); ++bag) {
            const u32 container = ItemCliGetBagContainer(bag);
            SetTip(bag, container ? ItemCliGetName(container) : nullptr);
            FrameEnable(Child(bag), container != 0);
            CtlBtnSetChecked(Child(bag), container && PrefGetFlag(VnBagGetPrefFlag(bag)));
        }
    }
    void SetTip(u32 bag, const CodedChar * text) {
        if (!text) return FrameClearTip(Child(bag));
        UiTipSet(Child(bag), text);
        FrameSetTipPlacement(Child(bag), FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM);
    }
    void OnBagPlaced(const BagPlaced & placed) {  // new bags are shown by default
        // Bags of other inventories don't concern the player's buttons, and a slot that isn't
        // carried has no button to update.
        if (placed.inventory != ItemCliInventoryGetPlayer() || !ItemCliBagSlotIsCarried(placed.bag)) return;
        // Must precede the refresh, which reads this flag to check the button.
        PrefSetFlag(VnBagGetPrefFlag(placed.bag), true);
        RefreshBagButtons();
        Notify(VnBagsChanged{});
    }
    void OnBagRemoved(const BagRemoved & removed) {
        if (removed.inventory != ItemCliInventoryGetPlayer()) return;
        RefreshBagButtons();
        Notify(VnBagsChanged{});
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (!notify.Is<BtnClicked>()) return;
        // The equipped items have no preference flag here, so their button alone holds the choice.
        // The parent is notified in both cases.
        if (notify.childCode != VN_BAG_EQUIPPED)
            PrefSetFlag(VnBagGetPrefFlag(notify.childCode), CtlBtnIsChecked(notify.frame));
        Notify(VnBagsChanged{});
    }
    // Lines the buttons up from the left at x = 0, 32, 64 and so on, against the top edge, as y
    // counts from the bottom.
    void OnSize(const FrameMsgSize & msg) override {
        f32 x = 0;
        for (const FrameId bag : FrameGetChildren(Id())) {
            FrameSetRect(bag, {x, msg.size.y - BTN_SIZE.y}, BTN_SIZE);
            x += BTN_SIZE.x;
        }
    }
};

}  // namespace

void VnBagSelectProc(const FrameMsg & msg) { UiCtlInstanceProc<CBagSelect>(msg); }
// Reads the button instead of the preference, so an empty slot counts as not shown even if its
// flag is set, and VN_BAG_EQUIPPED works like a bag.
bool VnBagSelectIsShown(FrameId select, u32 bag) { return CtlBtnIsChecked(FrameGetChild(select, bag)); }
