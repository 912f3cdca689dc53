// Deals with a slow server that may refuse: in the end both have the same gold and things, and no tab waits for ever.
#include "engine/controls/ctlbtn.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctlpage.h"
#include "qv/char/chcli.h"
#include "qv/char/chclivendor.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/vendor/vnitem.h"
#include "qv/ui/game/vendor/vntab.h"
#include "qv/ui/game/view/gmwindows.h"
#include "sandbox/peer/game/gameitems.h"
#include "testlib/player/gamebench.h"
#include "testlib/test.h"

namespace {

class CView final : public UiCtlInstance {  // opens the window as the game view does
    void OnCreate(const void *) override {
        FrameSetMouseFlags(Id(), FRAME_MOUSE_NONE, FRAME_MOUSE_ALL);
        Listen<ServiceOffered>(&CView::OnOffer);
    }
    void OnOffer(const ServiceOffered & offered) {
        if (offered.offer->isNew && Child(WINDOW)) FrameDestroy(Child(WINDOW));
        if (!Child(WINDOW)) {
            FrameSubclass(FrameCreate(Id(), FRAME_STYLE_POPUP, WINDOW, VendorProc), UiCtlDlgProc,
                          UI_DLG_TITLE);
            FrameSetRect(Child(WINDOW), {100, 100}, {420, 520});
        }
        FrameSend(Child(WINDOW), GmVendorOffer{offered.offer});
    }

public:
    static constexpr u32 WINDOW = 1;
};

class Deals : public testing::Test {
protected:
    Deals() : bench({TOPIC_ITCLI, TOPIC_ITCLIINV, TOPIC_CHCLIVENDOR}) {
        view = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, UiCtlInstanceProc<CView>);
    }
    void Call(const char * merchant) {
        for (const GameCommand & command : PEER_CHCLIVENDOR.commands)
            if (command.name == std::string("merchant")) command.call(bench.Player(), merchant);
        bench.Answer();
        bench.Settle();
    }
    FrameId Window() const { return FrameGetChild(view, CView::WINDOW); }
    FrameId Tab(i32 page) const { return CtlPageGetPageFrame(FrameGetChild(Window(), 0), page); }

    void ExpectSame() {
        const GameBelongings & has = GameGetBelongings(bench.Player());
        EXPECT_EQ(ItemCliGetGold(), has.gold);
        u32 carried = 0;
        for (const GameThing & thing : has.things) {
            if (thing.bag >= ITEM_BAGS) continue;
            ++carried;
            EXPECT_EQ(ItemCliGetQuantity(thing.id), thing.quantity);
        }
        EXPECT_EQ(ItemCliInventoryListItems(ItemCliInventoryGetPlayer(), 1000).size(), carried);
    }

    // Children of a tab, as its own code names them.
    enum : u32 {
        DEAL,
        EXIT,
        SOURCE,
        PANE,
    };
    GameBench bench;
    FrameId   view;
};

}  // namespace

TEST_F(Deals, BuysAndSellsWhileTheServerIsSlow) {
    TestRandom random;
    Call("0");
    ASSERT_TRUE(Window());
    bench.Picture("vendor-buy");
    const FrameId buy = Tab(0), sell = Tab(1);
    for (u32 i = 0; i < 200; ++i) {
        const bool    buys = random.Below(2);
        const FrameId tab = buys ? buy : sell, pane = FrameGetChild(tab, PANE),
                      deal = FrameGetChild(tab, DEAL);
        if (buys) {
            const u32        steps = random.Below(8);
            CtlFrameListItem row = CtlFrameListGetItem(FrameGetChild(tab, SOURCE), CTLFRAMELIST_FIRST);
            for (u32 step = 0; step < steps; ++step) {
                const CtlFrameListItem next =
                    CtlFrameListGetItem(FrameGetChild(tab, SOURCE), CTLFRAMELIST_AFTER, row.code);
                if (next.frame) row = next;
            }
            CtlFrameListSetSelection(FrameGetChild(tab, SOURCE), row.code);
        }
        VnItemSetQuantity(pane, 1 + random.Below(5));
        CtlBtnClick(deal);
        if (random.Below(3) == 0) bench.Answer();
    }
    bench.Answer();
    ExpectSame();
}

TEST_F(Deals, CraftsWhatTheMaterialsGive) {
    Call("1");
    const FrameId craft = Tab(0);
    bench.Settle();
    bench.Picture("vendor-craft");
    const u32 gold = ItemCliGetGold();
    for (u32 i = 0; i < 10; ++i) {
        CtlBtnClick(FrameGetChild(craft, DEAL));
        bench.Answer();
    }
    ExpectSame();
    EXPECT_LT(ItemCliGetGold(), gold);
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(craft, DEAL))) << "the materials are used up";
}

TEST_F(Deals, ATradersQuoteHolds) {
    Call("4");
    const FrameId buy = Tab(0);
    enum : u32 {
        ASK = 7
    };
    const u32 gold = ItemCliGetGold();
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(buy, DEAL)));
    CtlBtnClick(FrameGetChild(buy, ASK));
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(buy, ASK)));
    bench.Answer();
    EXPECT_TRUE(FrameIsEnabled(FrameGetChild(buy, DEAL)));
    bench.Settle();
    bench.Picture("vendor-quote");
    CtlBtnClick(FrameGetChild(buy, DEAL));
    bench.Answer();
    ExpectSame();
    EXPECT_LT(ItemCliGetGold(), gold);
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(buy, DEAL)));
    EXPECT_TRUE(FrameIsEnabled(FrameGetChild(buy, ASK)));

    // Whoever leaves gives the quote back, and everything with it.
    CtlBtnClick(FrameGetChild(buy, ASK));
    CtlBtnClick(FrameGetChild(buy, EXIT));
    EXPECT_FALSE(Window());
    bench.Answer();
    ExpectSame();
}
