// UiCtlInstance: which handlers receive a message, in which order, and whether a handler may destroy its window.
#include "qv/ui/controls/uictlinstance.h"
#include "engine/controls/view/ctlview.h"
#include "testlib/frameharness.h"
#include <string>
#include <utility>

// Checks how UiCtlInstance hands messages to an object's handlers, to OnNotify and to the base
// class. CWindow and BaseProc append a word to s_received for most messages they get, so one
// string shows the receivers and their order. The destructor writes as well, which makes the
// moment visible when the object is freed. Messages arrive by forwarding, as notifications of the
// two children, as broadcasts, and through CtlCall.
static std::string s_received;

// Has the same ID as MsgOther, so the number alone can't decide whether the handler for this
// message is the right one. The type has to match too.
struct MsgQuery {
    static constexpr u32 ID = FRAME_MSG_EX;
    u32 answer = 0;
};
struct MsgOther {  // of another control, with the same id
    static constexpr u32 ID = FRAME_MSG_EX;
};
struct GoldChanged {
    u32 gold = 0;
};

// Goes by the ID only, and so writes "base asked" for MsgOther as well.
static void BaseProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = {100, 50}; break;
    case FrameMsgTimer::ID: s_received += "base timer, "; break;
    case MsgQuery::ID: s_received += "base asked, "; break;
    case FRAME_MSG_EVENT: s_received += "base gold, "; break;
    }
}
static void ChildProc(const FrameMsg &) {}

enum Child : u32 {
    CHILD_OK = 3,
    // Becomes 4, the number in the text "4 chose 8" that a test expects.
    CHILD_CANCEL
};
static constexpr UiChild CHILDREN[] = {
    {CHILD_OK, u"BtnOk", ChildProc},
    {CHILD_CANCEL, u"BtnCancel", ChildProc},
};

class CWindow : public UiCtlInstance {
public:
    ~CWindow() { s_received += "freed"; }

    // Static, so the question for the base class can be answered without an object.
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = BaseProc; }
    void OnCreate(FrameParam param) override {
        // SetUp passes a parameter, the last test does not. That is why "created" is missing from
        // the text there.
        if (param) s_received += "created, ";
        EXPECT_TRUE(CreateChildren(CHILDREN));
        HandleChild(CHILD_OK, &CWindow::OnOk);
        HandleChild(CHILD_CANCEL, &CWindow::OnCancel);
        // Two handlers for one child: the type of the notification picks between them. A click
        // reaches OnCancel, and a ListSelected reaches OnChosen.
        HandleChild(CHILD_CANCEL, &CWindow::OnChosen);
        Handle<MsgQuery>(&CWindow::OnQuery);
        Listen<GoldChanged>(&CWindow::OnGold);
    }
    void OnDestroy() override { s_received += "destroyed, "; }
    void OnMeasure(FrameMsgMeasure & measure) override {
        // The base class has to fill in its 100 by 50 first, because 20 is added to its result. It
        // must not run once more afterwards, or the width of 120 would be overwritten.
        EXPECT_TRUE(CallBaseProc());
        measure.size.x += 20;
    }
    void OnTimer(const FrameMsgTimer & timer) override {
        s_received += "timer, ";
        if (timer.code) SkipBaseProc();
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        // Notifications from the system are left out, so that only those sent by the tests appear
        // in the text.
        if (!notify.isFromSystem) s_received += "notified, ";
    }
    void OnOk() { s_received += "ok, "; }
    void OnChosen(u32 child, const ListSelected & selected) {
        s_received += std::to_string(child) + " chose " + std::to_string(selected.item) + ", ";
    }
    void OnCancel() {
        // Destroys the window at once, so "destroyed" is written before the text that follows
        // here.
        Close();
        EXPECT_TRUE(IsDestroyed());
        m_text += "still here, ";  // but the object exists until this handler returns
        s_received += m_text;
    }
    void OnQuery(MsgQuery & query) { query.answer = 42; }
    u32 Count(const std::string & text) { return static_cast<u32>((m_text + text).size()); }
    void OnGold(const GoldChanged & event) { s_received += std::to_string(event.gold) + " gold, "; }

private:
    std::string m_text = "the object is ";
};

class UiCtlInstanceTest : public testing::Test {
protected:
    void SetUp() override {
        m_window = FrameCreate(FRAME_ROOT, 0, 1, UiCtlInstanceProc<CWindow>, this);
        EXPECT_EQ(TakeReceived(), "created, ");
    }
    static std::string TakeReceived() { return std::exchange(s_received, {}); }
    // Works on a copy of the message, so whatever a handler writes into it is lost. The test that
    // needs the measured size therefore forwards its own message.
    template <class M>
    void ForwardToWindow(M msg) {
        FrameForward(m_window, {m_window, M::ID, 0, 0, 0, nullptr, &msg, &FRAME_MSG_TYPE<M>});
    }

    FrameHarness m_harness;
    FrameId m_window = FRAME_NONE;
};

TEST_F(UiCtlInstanceTest, WindowReceivesMessagesBeforeBaseClass) {
    ForwardToWindow(FrameMsgTimer{0, 0});
    EXPECT_EQ(TakeReceived(), "timer, base timer, ");
    // A code other than zero makes OnTimer call SkipBaseProc, so the base class must not appear
    // this time.
    ForwardToWindow(FrameMsgTimer{1, 0});
    EXPECT_EQ(TakeReceived(), "timer, ");
    FrameMsgMeasure measure = {};
    FrameForward(m_window,
                 {m_window, measure.ID, 0, 0, 0, nullptr, &measure, &FRAME_MSG_TYPE<FrameMsgMeasure>});
    EXPECT_EQ(measure.size, (Coord2f{120, 50}));
}

TEST_F(UiCtlInstanceTest, RegisteredHandlersReceiveTheirMessages) {
    EXPECT_EQ(FrameQuery<MsgQuery>(m_window).answer, 42u);
    EXPECT_EQ(TakeReceived(), "");  // the base class does not receive it
    FrameSend(m_window, MsgOther{});
    // The ID matches the registered handler but the type does not, so the message goes on to the
    // base class.
    EXPECT_EQ(TakeReceived(), "base asked, ");
    FrameBroadcast(GoldChanged{30});
    // An event is not used up by its handler, unlike the query above: the base class hears of it
    // too.
    EXPECT_EQ(TakeReceived(), "30 gold, base gold, ");

    FrameNotify(FrameGetChild(m_window, CHILD_OK), BtnClicked{});
    EXPECT_EQ(TakeReceived(), "ok, ");
    FrameNotify(FrameGetChild(m_window, CHILD_OK), BtnChecked{true});
    // No handler of this child takes BtnChecked, so the notification ends in OnNotify. The click
    // before had one and did not get there.
    EXPECT_EQ(TakeReceived(), "notified, ");
    FrameNotify(FrameGetChild(m_window, CHILD_CANCEL), ListSelected{8});
    EXPECT_EQ(TakeReceived(), "4 chose 8, ");
}

TEST_F(UiCtlInstanceTest, CtlCallFindsObjectInClassStackAndView) {
    constexpr u32 DEFAULT_ANSWER = 7;
    // 14 characters of the object's own text plus 4 for "here" make 18. This can only come out if
    // the call has reached a live object.
    const u32 all = static_cast<u32>(std::string("the object is here").size());
    EXPECT_EQ(CtlCall(m_window, &CWindow::Count, "here"), all);
    // Puts a class on top that passes everything on, so the object is no longer in the uppermost
    // one.
    FrameSubclass(m_window, [](const FrameMsg & msg) { FrameCallBaseProc(msg); });
    EXPECT_EQ(CtlCall(m_window, &CWindow::Count, "here"), all) << "below another class";
    const CtlViewPage page = {0, UiCtlInstanceProc<CWindow>};
    const FrameId view = FrameCreate(FRAME_ROOT, 0, 2, CtlViewProc, &page);
    EXPECT_EQ(CtlCall(view, &CWindow::Count, "here"), all) << "the page of a view";

    const FrameId button = FrameGetChild(m_window, CHILD_OK);
    // The button has no CWindow object. CtlCall then returns zero, and CtlCallOr returns the value
    // given by the caller.
    EXPECT_EQ(CtlCall(button, &CWindow::Count, "here"), 0u);
    EXPECT_EQ(CtlCallOr(DEFAULT_ANSWER, button, &CWindow::Count, "here"), DEFAULT_ANSWER);
    FrameDestroy(view);
    TakeReceived();
}

TEST_F(UiCtlInstanceTest, HandlerMayDestroyItsWindow) {
    FrameNotify(FrameGetChild(m_window, CHILD_CANCEL), BtnClicked{});
    EXPECT_EQ(TakeReceived(), "destroyed, the object is still here, freed");
    EXPECT_FALSE(FrameIsValid(m_window));

    m_window = FrameCreate(FRAME_ROOT, 0, 1, UiCtlInstanceProc<CWindow>);
    // Here the handler is entered by a direct call instead of a message. The object must survive
    // until the call returns in this case too.
    CtlCall(m_window, &CWindow::OnCancel);
    EXPECT_EQ(TakeReceived(), "destroyed, the object is still here, freed");
}
