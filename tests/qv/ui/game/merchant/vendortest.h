// vendortest.h - test fixture with a merchant window, and a server that only answers on request.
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

class VendorView final : public UiCtlInstance {  // replaces the game view, which opens the window
    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        Listen<ServiceOffered>(&VendorView::OnServiceOffered);
    }
    void OnServiceOffered(const ServiceOffered & offered) {
        if (offered.offer->isNew && Child(CHILD_WINDOW)) FrameDestroy(Child(CHILD_WINDOW));
        if (!Child(CHILD_WINDOW)) {
            FrameSubclass(FrameCreate(Id(), FRAME_STYLE_POPUP, CHILD_WINDOW, VendorProc), UiCtlDlgProc,
                          GM_DLG_PLAIN);
            FrameSetRect(Child(CHILD_WINDOW), {100, 100}, {420, 520});
        }
        GmVendorAddService(Child(CHILD_WINDOW), *offered.offer);
    }

public:
    static constexpr u32 CHILD_WINDOW = 1;
};

class VendorTest : public testing::Test {
protected:
    explicit VendorTest(std::vector<Topic> topics) : harness(std::move(topics)) {
        CharGetState().controlledAgent = 1;  // merchants need a living character
        view = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, UiCtlInstanceProc<VendorView>);
    }
    // Opens the window of a merchant, by the topic's last chat command.
    void OpenMerchant(const PeerTopic & topic, const char * merchant) {
        StartOpeningMerchant(topic, merchant);
        harness.WaitUntilStill();
    }
    // For windows with an endless animation, where WaitUntilStill would not return.
    void StartOpeningMerchant(const PeerTopic & topic, const char * merchant) {
        harness.SendCommand(std::string(topic.commands.back().name) + " " + merchant);
        harness.AnswerRequests();
    }
    FrameId GetVendorWindow() const { return FrameGetChild(view, VendorView::CHILD_WINDOW); }
    FrameId GetTab(i32 page) const { return CtlPageGetPageFrame(FrameGetChild(GetVendorWindow(), 0), page); }

    GameHarness harness;
    FrameId view;
};
