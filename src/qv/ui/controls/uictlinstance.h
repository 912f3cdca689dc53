// uictlinstance.h - the base class of all game windows, and of many controls.
//
// A window is a class. The frame creates the object and destroys it. Common messages arrive in virtual functions; for
// all others the window registers handlers.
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
//             HandleChild<EditChanged>(CHILD_AMOUNT, &CInvDropGold::Refresh);
//             HandleChild(CHILD_DROP, &CInvDropGold::Drop);  // for a click on the button
//             HandleChild(CHILD_CANCEL, &CInvDropGold::Close);
//             Listen<GoldChanged>(&CInvDropGold::Refresh);  // an event of the game
//             Refresh();
//         }
//         ...
//     };
//     FrameCreate(parent, FRAME_STYLE_NONE, CHILD_DROP_GOLD, UiCtlInstanceProc<CInvDropGold>);
//
// The window's function runs first, then the base class receives the message. CallBaseProc calls the base class
// earlier, SkipBaseProc not at all.
//
// Other code calls methods of the window by CtlCall (ctlinstance.h). Messages, structs with a number, are only for
// what several classes of frames answer. The base class never receives those that the window has a handler for,
// because its own messages may have the same numbers.
//
// A handler may destroy its own window, and so may any function that it calls. The object exists until its functions
// have returned, but its frame does not: after such a call, check IsDestroyed.
#pragma once
#include "engine/controls/ctlinstance.h"
#include "engine/controls/ctlnotify.h"
#include "engine/text/text.h"
#include <cstring>
#include <vector>

struct UiChild {
    u32 code;
    const char16_t * name;  // in the form that defines the layout
    FrameProc proc;
    TextId text = TEXT_EMPTY;  // createParam
    u32 styles = 0;
    u32 classFlags = 0;          // of `proc`
    FrameParam param = nullptr;  // createParam if there is no text
};

template <class... M>
struct UiEvents {};  // several events with the same handler, for Listen

class UiCtlInstance : public CtlInstance {
public:
    // Resources that all windows of a class share. A derived class hides these functions by its own, as it does
    // OnClass.
    static void OnClassInit() {}
    static void OnClassShutdown() {}

    void OnMessage(const FrameMsg & msg);  // for UiCtlInstanceProc

protected:
    // --- Messages to the window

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
    virtual void OnContentRequest(const FrameMsgContentRequest &) {}
    virtual void OnRender(const FrameMsgRender &) {}
    virtual void OnDecodedText(const FrameMsgDecodedText &) {}

    virtual void OnKeyDown(const FrameMsgKeyDown &) {}
    virtual void OnChar(const FrameMsgChar &) {}
    virtual void OnMouseDown(const FrameMsgMouseDown &) {}
    virtual void OnMouseUp(const FrameMsgMouseUp &) {}
    virtual void OnMouseMove(const FrameMsgMouseMove &) {}
    virtual void OnMouseFocus(const FrameMsgMouseFocus &) {}

    virtual void OnNotify(const FrameNotifyMsg &) {
    }  // from a child, if HandleChild has not registered a handler
    virtual void OnNotifyParent(FrameMsgNotify &) {
    }  // the window's own notification, before its parent receives it
    virtual void OnTimer(const FrameMsgTimer &) {}

    // --- Messages that require FrameSubscribe
    virtual void OnTick(const FrameMsgTick &) {}
    virtual void OnTime(const FrameMsgTime &) {}
    virtual void OnBeforeRender(const FrameMsgBeforeRender &) {}
    virtual void OnKeyRemap() {}
    virtual void OnLanguage(const FrameMsgLanguage &) {}
    virtual void OnAppEvent(const FrameMsgAppEvent &) {}

    // --- While a message is handled

    // Calls the base class now instead of afterwards. False: the window has been destroyed.
    bool CallBaseProc();
    void SkipBaseProc();  // the base class does not receive the message

    // --- Services for windows

    // Creates the children in this order, and applies the form's layout. False: the window has been destroyed.
    template <usize N>
    bool CreateChildren(const UiChild (&children)[N], const char16_t * form = nullptr) {
        return CreateChildren(children, N, form);
    }
    bool CreateChildren(const UiChild * children, usize count, const char16_t * form);
    FrameId Child(u32 code) const { return FrameGetChild(Id(), code); }
    FrameId LiveChild(u32 code) const {  // FRAME_NONE for a child that is being destroyed
        const FrameId child = Child(code);
        return child && !FrameIsDestroying(child) ? child : FRAME_NONE;
    }
    void DestroyChild(u32 code) {  // does nothing if there is no such child
        if (const FrameId child = Child(code)) FrameDestroy(child);
    }
    template <class N>
    void Notify(N && notification) {
        CtlInstance::Notify(notification);
    }
    void Forward(const FrameNotifyMsg & notify) { CtlInstance::Forward(notify); }  // to the parent
    void Close() { FrameClose(Id()); }

    // `handler` is a member function of the window. Its parameter is the message's struct, or it has none. A later
    // handler for the same message replaces the previous one.
    template <class M, class T, class... Args>
    void Listen(void (T::*handler)(Args...)) {  // for a broadcast
        Handle<M>(handler);
        FrameSubscribe<M>(Id());
    }
    template <class... M, class T>
    void Listen(UiEvents<M...>, void (T::*handler)()) {
        (Listen<M>(handler), ...);
    }
    template <class M, class T, class... Args>
    void Handle(void (T::*handler)(Args...)) {  // for a message that is sent to this window
        AddHandler({FrameMsgId<M>(), CHILD_NONE, &FRAME_MSG_TYPE<M>, Call<M, T, Args...>}, &handler,
                   sizeof handler);
    }
    // For a notification by a child, selected by the handler's parameter. Without a parameter, the template argument
    // selects it: by default a click. A handler for several children receives the child's code first.
    template <class T, class N>
    void HandleChild(u32 childCode, void (T::*handler)(N &)) {
        using Notification = std::remove_const_t<N>;
        AddHandler({NOTIFICATION, childCode, &FRAME_MSG_TYPE<Notification>, Call<Notification, T, N &>},
                   &handler, sizeof handler);
    }
    template <class T, class N>
    void HandleChild(u32 childCode, void (T::*handler)(u32 childCode, N &)) {
        using Notification = std::remove_const_t<N>;
        AddHandler({NOTIFICATION, childCode, &FRAME_MSG_TYPE<Notification>, Call<Notification, T, u32, N &>},
                   &handler, sizeof handler);
    }
    template <class N = BtnClicked, class T>
    void HandleChild(u32 childCode, void (T::*handler)()) {
        AddHandler({NOTIFICATION, childCode, &FRAME_MSG_TYPE<N>, Call<N, T>}, &handler, sizeof handler);
    }

private:
    static constexpr u32 CHILD_NONE = ~0u;
    static constexpr u32 NOTIFICATION = 0;  // message id of handlers for notifications

    struct Handler {
        u32 messageId;
        u32 childCode;
        const void * msgType;
        void (*call)(UiCtlInstance * self, const Handler & handler, void * data);
        alignas(void *) char methodBytes[2 * sizeof(void *)] = {};
    };
    struct HandledMsg {  // the message that is being handled
        const FrameMsg & msg;
        HandledMsg * outer;      // while which this one was sent
        bool skipsBase = false;  // the base class has been called, or must not be
    };

    template <class M, class T, class... Args>
    static void Call(UiCtlInstance * self, const Handler & handler, void * data) {
        void (T::*method)(Args...);
        static_assert(sizeof method <= sizeof handler.methodBytes);
        std::memcpy(&method, handler.methodBytes, sizeof method);
        if constexpr (sizeof...(Args) == 0)
            (static_cast<T *>(self)->*method)();
        else if constexpr (sizeof...(Args) == 2)
            (static_cast<T *>(self)->*method)(handler.childCode, *static_cast<M *>(data));
        else
            (static_cast<T *>(self)->*method)(*static_cast<M *>(data));
    }

    void AddHandler(Handler handler, const void * method, usize methodSize);
    bool CallHandler(u32 messageId, u32 childCode, const void * msgType, void * data);
    void DispatchMessage(const FrameMsg & msg);

    HandledMsg * m_handledMsg = nullptr;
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
