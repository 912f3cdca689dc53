// The account's storage: panes for items, one for materials, and gold. Items can be dropped on a pane or on its tab.
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "engine/gr/model/grmodel.h"
#include "qv/account/acctcli.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclistorage.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/inventory/gmgold.h"
#include "qv/ui/game/inventory/gmsplit.h"
#include "qv/ui/game/inventory/invbag.h"
#include "qv/ui/game/item/itemart.h"
#include "qv/ui/game/item/itemwindows.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include <algorithm>
#include <bit>

namespace {

constexpr u32 PAGES = ITEM_BAGS - BAG_STORAGE;  // item panes; also the page number of the materials

// One pane per campaign, up to four, and those that the account has bought.
u32 CountOwnPages() {
    constexpr u32 NO_CHAPTER_BIT = 1, MAX_FREE_PAGES = 4, FEATURE_EXTRA_PAGES = 100, MAX_BOUGHT_PAGES = 9;
    // Bit 0 doesn't count as a campaign, but one pane is always added. A mask of 7 leaves two bits
    // and gives 3 panes; with 2 bought ones the account has 5.
    const u32 chapterMask = MissionCliGetChapterMask() & ~NO_CHAPTER_BIT;
    // The two caps allow 4 + 9 = 13 own panes, so one temporary pane still fits into the 14 of
    // PAGES.
    return std::min(static_cast<u32>(std::popcount(chapterMask)) + 1, MAX_FREE_PAGES) +
           std::min(AcctCliGetFeatureCount(FEATURE_EXTRA_PAGES), MAX_BOUGHT_PAGES);
}

// --- tab with an icon (subclasses the button of the page control)

constexpr TextId TAB_TIPS[] = {TextId{47760},  TextId{47761},  TextId{47762},  TextId{47763},  TextId{87534},
                               TextId{87535},  TextId{87536},  TextId{87537},  TextId{87538},  TextId{100282},
                               TextId{100283}, TextId{100284}, TextId{100285}, TextId{100279}, TextId{18435}};
constexpr Coord2f TAB_SIZE = {43, 32};
// Each page, including the one for materials, needs a tip and an icon. A further storage bag won't
// compile until both tables are extended.
static_assert(ArrayLength(TAB_TIPS) == PAGES + 1 && ArrayLength(STORAGE_TAB_ICONS) == PAGES + 1);

// Runs on top of the page control's own button: it replaces size and picture, and takes item drops
// on behalf of the page behind the tab, which need not be the visible one.
class CStorageTab final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery &) {}
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

    // The icon is set from outside, because it can differ from the page number when there is a
    // temporary pane. It must be at most PAGES, as it indexes both tables.
    void SetIcon(u32 icon) {
        m_icon = icon;
        UiTipSet(Id(), TextEncode(TAB_TIPS[icon]));
    }

private:
    void OnCreate(FrameParam) override {
        FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
        FrameSetTipPlacement(Id(), FRAME_TIP_TOP | FRAME_TIP_LEFT, FRAME_TIP_BOTTOM | FRAME_TIP_RIGHT);
        Handle<FrameMsgDragOver>(&CStorageTab::OnDragOver);
        Handle<FrameMsgDragTarget>(&CStorageTab::OnDragTarget);
        Handle<FrameMsgDrop>(&CStorageTab::OnDrop);
    }
    // The page control gives a tab the complement of its page number as child code: page 0 has ~0.
    // AddPages finds the tabs by the same rule.
    u32 GetPage() const { return ~FrameGetChildId(Id()); }
    void OnInsets(FrameMsgInsets & msg) override {
        msg.insets = {0, 0, 0, 0};
        SkipBaseProc();
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        // Without SkipBaseProc the button would go on to measure itself and replace this size; the
        // insets above work the same way.
        msg.size = TAB_SIZE;
        SkipBaseProc();
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr u32 DIMMED_COLOR = 0x80FFFFFF;
        constexpr Rect2f ICON_RECT = {10, -4, 42, 28};
        if (!draw.Has(FRAME_LAYER_IMAGE)) return;
        // Draw hands out the model so that a disabled tab can be dimmed. The handle must be closed
        // here, dimmed or not.
        HGrModel model = nullptr;
        s_icons.Draw(Id(), ICON_RECT, STORAGE_TAB_ICONS[m_icon], FRAME_LAYER_IMAGE, &model);
        if (!model) return;
        if (!FrameIsEnabled(Id())) GrModelSetColor(model, DIMMED_COLOR);
        HandleClose(model);
    }

    bool CanAcceptDrop(const FrameDrag & drag) const {
        if (drag.type != GM_DRAG_ITEM || !FrameIsEnabled(Id())) return false;
        // The materials tab takes only items that are a material. The pane itself decides in
        // OnAddItem whether that material can be stored.
        return GetPage() != PAGES || ItemCliGetElement(static_cast<u32>(drag.data)) < ITEM_ELEMENTS;
    }
    void OnDragOver(FrameMsgDragOver & drag) {
        drag.result = CanAcceptDrop(drag) ? GM_DROP_TAKE : GM_DROP_REFUSED;
    }
    // Holding an item over an enabled tab for half a second opens its page, so the player can go
    // on to drop it in a certain slot. The timer is killed first, so leaving the tab stops it and
    // entering again starts the full time.
    void OnDragTarget(const FrameMsgDragTarget & target) {
        constexpr f32 HOLD_SECONDS = 0.5f;
        constexpr u32 TIMER_SELECT = 0;
        FrameKillTimer(Id(), TIMER_SELECT);
        if (target.isTarget && FrameIsEnabled(Id())) FrameSetTimer(Id(), TIMER_SELECT, HOLD_SECONDS);
    }
    void OnTimer(const FrameMsgTimer &) override { CtlBtnClick(Id()); }
    void OnDrop(const FrameMsgDrop & drop) {
        if (!CanAcceptDrop(drop)) return;
        const InvBagAddItem request = {.item = static_cast<u32>(drop.data),
                                       .isSplit = (drop.modifiers & FRAME_MODIFIER_CTRL) != 0};
        if (request.isSplit) CtlBtnClick(Id());  // shows the pane that will receive the items
        // The request goes to the page even while it is hidden. Item panes and the materials pane
        // both get the same message, so the tab needn't know which one it has.
        if (const FrameId page = CtlPageGetPageFrame(FrameGetParent(Id()), static_cast<i32>(GetPage())))
            FrameSend(page, request);
    }

    static inline UiArtList s_icons{ITEM_ART_TABS, UI_ART_COLORED};
    u32 m_icon = 0;  // index into STORAGE_TAB_ICONS and TAB_TIPS
};

// The base procedure must run first, as it fills in the metrics; the height is then replaced to
// suit the larger tabs.
void PageControlProc(const FrameMsg & msg) {
    FrameCallBaseProc(msg);
    if (msg.Is<CtlPageMsgMetrics>()) msg.Data<CtlPageMsgMetrics>().height = TAB_SIZE.y;
}
// Stands in for InvBagProc on pages whose bag isn't there, so that they still have a frame and a
// tab, only without slots.
void LockedPageProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }

// --- window

class CStorageWindow final : public GmDockPanel {  // createParam: a StorageOpened
    enum ChildCode : u32 {
        CHILD_PAGES,
        CHILD_GOLD,
        CHILD_DEPOSIT,
        CHILD_WITHDRAW,
        CHILD_PROMPT_DEPOSIT,
        CHILD_PROMPT_WITHDRAW,
    };
    static constexpr f32 BTN_WIDTH = 120;
    enum GoldTransfer {
        DEPOSIT,
        WITHDRAW
    };

    void OnCreate(FrameParam param) override;
    void AddPages(const StorageOpened & opened);
    // Remembers the page for the next time the window opens, when AddPages reads it.
    void OnPageSelected(const PageSelected & selected) {
        PrefSetValue(PREF_VALUE_STORAGE_BAG_PAGE, static_cast<u32>(selected.page));
    }
    void RefreshGold() {
        constexpr TextId TEXT_PURSE_IS_FULL{27323};
        FrameEnable(Child(CHILD_DEPOSIT), GmGoldGetMaxDeposit() != 0);
        const bool canWithdraw = GmGoldGetMaxWithdraw() != 0;
        FrameEnable(Child(CHILD_WITHDRAW), canWithdraw);
        // The tip explains a disabled button only if there is gold that the purse can't take. With
        // an empty storage there is no tip.
        UiTipSet(Child(CHILD_WITHDRAW),
                 canWithdraw || !ItemCliGetStorageGold() ? nullptr : TextEncode(TEXT_PURSE_IS_FULL));
    }
    void PromptDeposit() { MoveOrPromptGold(GmGoldGetMaxDeposit(), DEPOSIT); }
    void PromptWithdraw() { MoveOrPromptGold(GmGoldGetMaxWithdraw(), WITHDRAW); }
    void MoveOrPromptGold(u32 maxAmount, GoldTransfer transfer);
    void DepositGold(const SplitDone & split) { MoveGold(split.amount, DEPOSIT); }
    void WithdrawGold(const SplitDone & split) { MoveGold(split.amount, WITHDRAW); }
    // The limit is tested again, because the gold may have changed while the prompt was open; an
    // amount over the limit does nothing. The call takes both new totals: depositing 200 with 500
    // in the purse and 1000 stored sends 300 and 1200.
    void MoveGold(u32 amount, GoldTransfer transfer) {
        const u32 gold = ItemCliGetGold(), stored = ItemCliGetStorageGold();
        if (transfer == DEPOSIT && amount <= GmGoldGetMaxDeposit())
            ItemCliChangeGold(gold - amount, stored + amount);
        if (transfer == WITHDRAW && amount <= GmGoldGetMaxWithdraw())
            ItemCliChangeGold(gold + amount, stored - amount);
    }
    // Gold dragged out of the storage and accepted by a target acts like a click on the withdraw
    // button, prompt included.
    void OnGoldDragEnded(const DragEnded & ended) {
        if (ended.drag.result) CtlBtnClick(Child(CHILD_WITHDRAW));
    }
    void OnDragOver(FrameMsgDragOver & drag) {
        drag.result = drag.type == GM_DRAG_GOLD && GmGoldGetMaxDeposit() ? GM_DROP_TAKE : GM_DROP_REFUSED;
    }
    void OnDrop(const FrameMsgDrop & drop) {
        if (drop.type == GM_DRAG_GOLD && GmGoldGetMaxDeposit()) PromptDeposit();
    }

    void OnLayout(GmDockLayout & layout) override {
        constexpr Coord2f BTN_SIZE = {BTN_WIDTH, 26};
        constexpr f32 GOLD_HEIGHT = 24;
        const f32 lineHeight = FrameGetFontHeight(Id());
        layout.Add(Child(CHILD_GOLD), GM_DOCK_TOP_ROW, GmDockLayout::Height(GOLD_HEIGHT));
        layout.AddSpace(lineHeight / 2, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_DEPOSIT), FRAME_MARGIN_LEFT | FRAME_MARGIN_TOP, BTN_SIZE);
        // Only the second button consumes the height, which keeps both on one line. Together they
        // fill the window's width of 240 exactly.
        layout.Add(Child(CHILD_WITHDRAW), FRAME_MARGIN_RIGHT | FRAME_MARGIN_TOP | FRAME_MARGIN_CONSUME_HEIGHT,
                   BTN_SIZE);
        layout.AddSpace(lineHeight, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_PAGES), GM_DOCK_TOP_ROW);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 WIDTH = 2 * BTN_WIDTH;
        msg.limit = {WIDTH, 0};
        GmDockPanel::OnMeasure(msg);
        msg.size.x = WIDTH;
    }
};

void CStorageWindow::OnCreate(FrameParam param) {
    constexpr TextId TEXT_DEPOSIT{796}, TEXT_WITHDRAW{799};
    // Without the right parameter or any storage bag the window stays empty, and none of the
    // handlers below is set.
    if (!VERIFY(param.Is<StorageOpened>()) || !VERIFY(ItemCliGetStorageBagCount())) return;
    FrameSubclass(FrameCreate(Id(), CTLPAGE_STYLE_MULTI_ROW | FRAME_STYLE_SIZED, CHILD_PAGES, UiCtlPageProc),
                  PageControlProc);
    // Comes before OnPageSelected is registered below, since restoring the saved page isn't a
    // choice by the player.
    AddPages(*param.As<StorageOpened>());
    FrameCreate(Id(), GM_GOLD_OF_STORAGE, CHILD_GOLD, GmGoldProc);
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_DEPOSIT, UiCtlBtnProc, TextEncode(TEXT_DEPOSIT));
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_WITHDRAW, UiCtlBtnProc, TextEncode(TEXT_WITHDRAW));
    HandleChild(CHILD_PAGES, &CStorageWindow::OnPageSelected);
    HandleChild(CHILD_GOLD, &CStorageWindow::OnGoldDragEnded);
    HandleChild(CHILD_DEPOSIT, &CStorageWindow::PromptDeposit);
    HandleChild(CHILD_WITHDRAW, &CStorageWindow::PromptWithdraw);
    HandleChild(CHILD_PROMPT_DEPOSIT, &CStorageWindow::DepositGold);
    HandleChild(CHILD_PROMPT_WITHDRAW, &CStorageWindow::WithdrawGold);
    Listen<GoldChanged>(&CStorageWindow::RefreshGold);
    Listen<StorageGoldChanged>(&CStorageWindow::RefreshGold);
    Handle<FrameMsgDragOver>(&CStorageWindow::OnDragOver);
    Handle<FrameMsgDrop>(&CStorageWindow::OnDrop);
    FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
    // Must come after both buttons exist, as it sets their state and tip.
    RefreshGold();
}

void CStorageWindow::AddPages(const StorageOpened & opened) {
    const FrameId pages = Child(CHILD_PAGES);
    const u32 ownPages = CountOwnPages(), usablePages = ownPages + opened.hasMorePages,
              lastPage = PrefGetValue(PREF_VALUE_STORAGE_BAG_PAGE);
    // Each storage page gets a tab, even if it is locked, so the player sees what could be added.
    for (u32 page = 0; page < PAGES; ++page) {
        const u32 bag = BAG_STORAGE + page;
        const i32 code = static_cast<i32>(page);
        const bool isAvailable = ItemCliBagSlotHolds(bag);
        CtlPageAddPage(pages, nullptr, isAvailable ? INV_BAG_NO_FRAME : 0, code,
                       isAvailable ? InvBagProc : LockedPageProc, &bag);
        // A page needs its bag and must be within the usable count. A saved page that fails this
        // is disabled and not selected, which leaves the choice to the page control.
        if (!isAvailable || page >= usablePages)
            CtlPageDisablePage(pages, code);
        else if (page == lastPage)
            CtlPageSelectPage(pages, code);
    }
    if (opened.hasMaterials) {
        CtlPageAddPage(pages, nullptr, FRAME_STYLE_NONE, PAGES, StorageMaterialsProc);
        if (lastPage == PAGES) CtlPageSelectPage(pages, PAGES);
    }
    // A temporary pane comes after the account's own ones, but has the last icon.
    const auto getIcon = [&](u32 page) {
        // With 5 own pages of 14, page 4 keeps icon 4, the temporary page 5 gets 13, pages 6 to 13
        // move down to 5 to 12, and the materials keep 14. So no icon appears twice.
        if (!opened.hasMorePages || page < ownPages || page == PAGES) return page;
        return page == ownPages ? PAGES - 1 : page - 1;
    };
    // Runs once all pages are there and includes the materials, whose tab may be absent. The tab
    // must be subclassed before SetIcon, which needs the CStorageTab instance.
    for (u32 page = 0; page <= PAGES; ++page) {
        const FrameId tab = FrameGetChild(pages, ~page);
        if (!tab) continue;
        FrameSubclass(tab, UiCtlInstanceProc<CStorageTab>);
        CtlCall(tab, &CStorageTab::SetIcon, getIcon(page));
    }
}

void CStorageWindow::MoveOrPromptGold(u32 maxAmount, GoldTransfer transfer) {
    const bool isDeposit = transfer == DEPOSIT;
    constexpr TextId TEXT_PROMPT_DEPOSIT{797}, TEXT_DEPOSIT_NOW{798}, TEXT_PROMPT_WITHDRAW{800},
        TEXT_WITHDRAW_NOW{801};
    const u32 code = isDeposit ? CHILD_PROMPT_DEPOSIT : CHILD_PROMPT_WITHDRAW;
    // With a maximum of 1 there is no amount to choose, so it is moved without a prompt.
    if (maxAmount < 2) return MoveGold(maxAmount, transfer);
    // Removes an earlier prompt with the same code, so that only one exists and its answer is
    // clear.
    DestroyChild(code);
    const GmSplit split = {.item = 0,
                           .title = TextEncode(isDeposit ? TEXT_PROMPT_DEPOSIT : TEXT_PROMPT_WITHDRAW),
                           .button = TextEncode(isDeposit ? TEXT_DEPOSIT_NOW : TEXT_WITHDRAW_NOW)};
    // The child code decides where the answer goes: SplitDone reaches DepositGold or WithdrawGold
    // through the handlers set in OnCreate.
    FrameSubclass(FrameCreate(Id(),
                              FRAME_STYLE_POPUP | FRAME_STYLE_MODAL |
                                  (isDeposit ? GM_GOLD_SPLIT_DEPOSIT : GM_GOLD_SPLIT_WITHDRAW),
                              code, GmGoldSplitProc, &split),
                  UiCtlDlgProc);
}

}  // namespace

void StorageProc(const FrameMsg & msg) { UiCtlInstanceProc<CStorageWindow>(msg); }
