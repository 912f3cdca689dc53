// uictlinstance.h - what every window of the game is written on, and many of its controls.
//
// A window is a class. Its frame makes the object when it is created and frees it when it goes. What windows
// commonly care for reaches a virtual function each; for everything else the window names a function of its own.
//
//     enum Child : u32 { CHILD_AMOUNT, CHILD_DROP, CHILD_CANCEL };
//     constexpr TextId TEXT_DROP{1021};
//
//     static constexpr UiChild CHILDREN[] = {
//         {CHILD_AMOUNT, u"EdtAmount", UiCtlEditProc},
//         {CHILD_DROP, u"BtnDrop", UiCtlBtnProc, TEXT_DROP},
//         {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, TEXT_CANCEL},
//     };
//
//     class CInvDropGold : public UiCtlInstance {
//     public:
//         static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiCtlDlgProc; }
//         void        OnCreate(FrameParam) override {
//             CreateChildren(CHILDREN, u"InvDropGold");
//             When<EditChanged>(CHILD_AMOUNT, &CInvDropGold::Refresh);
//             When(CHILD_DROP, &CInvDropGold::Drop);  // the button is pressed
//             When(CHILD_CANCEL, &CInvDropGold::Close);
//             Listen<GoldChanged>(&CInvDropGold::Refresh);  // an event of the game
//             Refresh();
//         }
//         ...
//     };
//     FrameCreate(parent, 0, CHILD_DROP_GOLD, UiCtlInstanceProc<CInvDropGold>);
//
// The window's function runs first; then the message goes on to the class that the window stands on. Who needs its
// answer first, or does not want it to hear of the message, says so with CallBase and SkipBase.
//
// What others tell it and ask it is a method, which they call by CtlCall (ctlinstance.h). A message, a struct with a
// number, is for what several kinds of frames answer. One that the window handles with Handle ends there, as the class
// below has others of the same number.
//
// Any handler may destroy its own window, and whoever it calls may. The object stays until its functions have returned,
// but its frame is gone: who goes on asks IsDestroyed.
#pragma once
#include "engine/controls/ctlinstance.h"
#include "engine/controls/ctlnotify.h"
#include "engine/text/text.h"
#include <cstring>
#include <vector>

struct UiChild {
    u32 code;
    const char16_t * name;  // by which the form places it
    FrameProc proc;
    TextId text = TEXT_EMPTY;  // what it shows
    u32 styles = 0;
    u32 classFlags = 0;          // of `proc`
    FrameParam param = nullptr;  // in place of a text
};

template <class... M>
struct UiEvents {};  // that one function hears

class UiCtlInstance : public CtlInstance {
public:
    // For all windows of a class; a class that has its own hides these, as it does OnClass.
    static void OnClassInit() {}  // makes what all of them share
    static void OnClassShutdown() {}

    void OnMessage(const FrameMsg & msg);  // for UiCtlInstanceProc

protected:
    // --- What happens to the window

    virtual void OnCreate(FrameParam /*createParam*/) {}
    virtual void OnDestroy() {}
    virtual void OnClose(FrameMsgClose &) {}
    virtual void OnEnable(const FrameMsgEnable &) {}
    virtual void OnShow(const FrameMsgShow &) {}

    virtual void OnInsets(FrameMsgInsets &) {}
    virtual void OnMeasure(FrameMsgMeasure &) {}
    virtual void OnSize(const FrameMsgSize &) {}
    virtual void OnMoved(const FrameMsgMoved &) {}

    virtual void OnDraw(const FrameMsgDraw &) {}
    virtual void OnContent(const FrameMsgContentRequest &) {}
    virtual void OnRender(const FrameMsgRender &) {}
    virtual void OnText(const FrameMsgDecodedText &) {}

    virtual void OnKeyDown(const FrameMsgKeyDown &) {}
    virtual void OnChar(const FrameMsgChar &) {}
    virtual void OnMouseDown(const FrameMsgMouseDown &) {}
    virtual void OnMouseUp(const FrameMsgMouseUp &) {}
    virtual void OnMouseMove(const FrameMsgMouseMove &) {}
    virtual void OnMouseFocus(const FrameMsgMouseFocus &) {}

    virtual void OnNotify(const FrameNotifyMsg &) {}  // from a child: what When has no handler for
    virtual void OnNotifyParent(FrameMsgNotify &) {}  // before the parent hears of it
    virtual void OnTimer(const FrameMsgTimer &) {}

    // These after FrameSubscribe alone.
    virtual void OnTick(const FrameMsgTick &) {}
    virtual void OnTime(const FrameMsgTime &) {}
    virtual void OnBeforeRender(const FrameMsgBeforeRender &) {}
    virtual void OnKeyRemap() {}
    virtual void OnLanguage(const FrameMsgLanguage &) {}
    virtual void OnAppEvent(const FrameMsgAppEvent &) {}

    // --- What it does with the message at hand

    bool CallBase();  // now, and not afterwards; false: the window is gone
    void SkipBase();  // the class below does not hear of it

    // --- What many windows do

    // Creates the children in this order, and places them by the form. False: the window is gone.
    template <usize N>
    bool CreateChildren(const UiChild (&children)[N], const char16_t * form = nullptr) {
        return CreateChildren(children, N, form);
    }
    bool CreateChildren(const UiChild * children, usize count, const char16_t * form);
    FrameId Child(u32 code) const { return FrameGetChild(Id(), code); }
    FrameId LiveChild(u32 code) const {  // none that is on its way out
        const FrameId child = Child(code);
        return child && !FrameIsDestroying(child) ? child : FRAME_NONE;
    }
    void Drop(u32 code) {  // if it is there
        if (const FrameId child = Child(code)) FrameDestroy(child);
    }
    template <class N>
    void Notify(N && notification) {
        CtlInstance::Notify(notification);
    }
    void Forward(const FrameNotifyMsg & notify) { CtlInstance::Forward(notify); }  // what a child tells
    void Close() { FrameClose(Id()); }

    // `handler` is a member function of the window that takes the struct, or nothing. A later one for the same takes
    // the place of the previous.
    template <class M, class T, class... Args>
    void Listen(void (T::*handler)(Args...)) {  // to a broadcast
        Handle<M>(handler);
        FrameSubscribe<M>(Id());
    }
    template <class... M, class T>
    void Listen(UiEvents<M...>, void (T::*handler)()) {
        (Listen<M>(handler), ...);
    }
    template <class M, class T, class... Args>
    void Handle(void (T::*handler)(Args...)) {  // a message that is sent to this window
        AddHandler({FrameMsgId<M>(), CHILD_NONE, &FRAME_MSG_TYPE<M>, Call<M, T, Args...>}, &handler,
                   sizeof handler);
    }
    // A child tells something. A handler without a parameter names the struct, or is for a click; one for several
    // children gets the child's code first.
    template <class T, class N>
    void When(u32 childCode, void (T::*handler)(N &)) {
        using Notification = std::remove_const_t<N>;
        AddHandler({NOTIFICATION, childCode, &FRAME_MSG_TYPE<Notification>, Call<Notification, T, N &>},
                   &handler, sizeof handler);
    }
    template <class T, class N>
    void When(u32 childCode, void (T::*handler)(u32 childCode, N &)) {
        using Notification = std::remove_const_t<N>;
        AddHandler({NOTIFICATION, childCode, &FRAME_MSG_TYPE<Notification>, Call<Notification, T, u32, N &>},
                   &handler, sizeof handler);
    }
    template <class N = BtnClicked, class T>
    void When(u32 childCode, void (T::*handler)()) {
        AddHandler({NOTIFICATION, childCode, &FRAME_MSG_TYPE<N>, Call<N, T>}, &handler, sizeof handler);
    }

private:
    static constexpr u32 CHILD_NONE = ~0u;
    static constexpr u32 NOTIFICATION = 0;  // in place of a message's number

    struct Handler {
        u32 id;  // of the message
        u32 childCode;
        const void * type;
        void (*call)(UiCtlInstance * self, const Handler & handler, void * data);
        alignas(void *) char member[2 * sizeof(void *)] = {};
    };
    struct Current {  // a message that is being handled
        const FrameMsg & msg;
        Current * outer;
        bool isDone = false;  // the class below knows, or shall not
    };

    template <class M, class T, class... Args>
    static void Call(UiCtlInstance * self, const Handler & handler, void * data) {
        void (T::*member)(Args...);
        static_assert(sizeof member <= sizeof handler.member);
        std::memcpy(&member, handler.member, sizeof member);
        if constexpr (sizeof...(Args) == 0)
            (static_cast<T *>(self)->*member)();
        else if constexpr (sizeof...(Args) == 2)
            (static_cast<T *>(self)->*member)(handler.childCode, *static_cast<M *>(data));
        else
            (static_cast<T *>(self)->*member)(*static_cast<M *>(data));
    }

    void AddHandler(Handler handler, const void * member, usize bytes);
    bool CallHandler(u32 id, u32 childCode, const void * type, void * data);
    void Route(const FrameMsg & msg);

    Current * m_current = nullptr;
    std::vector<Handler> m_handlers;
};

// The object behind a message to a frame of class T.
template <class T>
T * UiCtlInstanceGet(const FrameMsg & msg) {
    return VERIFY(msg.param && *msg.param) ? reinterpret_cast<T *>(*msg.param) : nullptr;
}

template <class T>
void UiCtlInstanceProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassInit::ID) return T::OnClassInit();
    if (msg.id == FrameMsgClassShutdown::ID) return T::OnClassShutdown();
    CtlInstanceProc<T>(msg);
}
