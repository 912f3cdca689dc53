// vendorbench.h - a merchant's window over a server that answers when the test lets it.
#pragma once
#include "engine/controls/ctlbtn.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctlpage.h"
#include "qv/char/chclistate.h"
#include "qv/char/chclivendor.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/merchant/vntab.h"
#include "qv/ui/game/view/gmwindows.h"
#include "testlib/player/gameharness.h"
#include "testlib/test.h"

class VendorView final : public UiCtlInstance {  // opens the window as the game view does
    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        Listen<ServiceOffered>(&VendorView::OnOffer);
    }
    void OnOffer(const ServiceOffered & offered) {
        if (offered.offer->isNew && Child(WINDOW)) FrameDestroy(Child(WINDOW));
        if (!Child(WINDOW)) {
            FrameSubclass(FrameCreate(Id(), FRAME_STYLE_POPUP, WINDOW, VendorProc), UiCtlDlgProc,
                          UI_DLG_TITLE);
            FrameSetRect(Child(WINDOW), {100, 100}, {420, 520});
        }
        GmVendorOffer(Child(WINDOW), *offered.offer);
    }

public:
    static constexpr u32 WINDOW = 1;
};

class VendorTest : public testing::Test {
protected:
    explicit VendorTest(std::vector<Topic> topics) : harness(std::move(topics)) {
        CharGetState().controlled = 1;  // only the living deal, and learn
        view = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, UiCtlInstanceProc<VendorView>);
    }
    // Somebody's window opens, by the topic's last command.
    void Call(const PeerTopic & topic, const char * who) {
        Begin(topic, who);
        harness.WaitUntilStill();
    }
    void Begin(const PeerTopic & topic, const char * who) {  // somebody in it never stands still
        harness.SendCommand(std::string(topic.commands.back().name) + " " + who);
        harness.AnswerRequests();
    }
    FrameId Window() const { return FrameGetChild(view, VendorView::WINDOW); }
    FrameId Tab(i32 page) const { return CtlPageGetPageFrame(FrameGetChild(Window(), 0), page); }

    GameHarness harness;
    FrameId view;
};
