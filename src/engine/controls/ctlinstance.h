// ctlinstance.h - what a control is written on: an object behind its frame.
//
//     class CtlLamp : public CtlInstance {
//     public:
//         static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
//         void        OnMessage(const FrameMsg & msg) {
//             switch (msg.id) {
//             case FrameMsgDraw::ID: Draw(msg.Data<FrameMsgDraw>()); break;
//             case FrameMsgMouseDown::ID: Toggle(); break;
//             }
//             FrameCallBaseProc(msg);
//         }
//         ...
//     };
//     void CtlLampProc(const FrameMsg & msg) { CtlInstanceProc<CtlLamp>(msg); }
//
// What its owner tells it, and asks, is a method, and a line for whoever knows the frame alone:
//
//     void CtlLampSetColor(FrameId lamp, u32 color) { CtlCall(lamp, &CtlLamp::SetColor, color); }
//     u32  CtlLampGetColor(FrameId lamp) { return CtlCall(lamp, &CtlLamp::Color); }
//
// The object is made with the frame, before FrameMsgCreate, and goes with it, after FrameMsgDestroy.
//
// A parent may destroy its control whenever the control tells it something. The object then stays until its functions
// have returned, but its frame is gone: whoever goes on after Notify, or after a message to anybody, looks at the
// answer, or asks IsDestroyed.
#pragma once
#include "engine/frame/frame.h"
#include <functional>
#include <utility>

class CtlInstance {
public:
    CtlInstance() = default;
    virtual ~CtlInstance() noexcept(false) {}  // as handles are that it may hold
    CtlInstance(const CtlInstance &) = delete;
    CtlInstance & operator=(const CtlInstance &) = delete;

    FrameId Id() const { return m_frame; }
    bool IsDestroyed() const { return m_isOver || !FrameIsValid(m_frame); }

    static void OnClass(FrameMsgClassQuery &) {}  // names the class that it stands on

protected:
    template <class N>
        requires std::is_class_v<std::remove_cvref_t<N>>
    bool Notify(N && notification) {  // false: the frame is gone
        FrameNotify(m_frame, notification);
        return !IsDestroyed();
    }
    bool Forward(const FrameNotifyMsg & notify) {  // what a child tells; likewise
        FrameForwardNotify(m_frame, notify);
        return !IsDestroyed();
    }

private:
    template <class T>
    friend void CtlInstanceProc(const FrameMsg & msg);

    FrameId m_frame = FRAME_NONE;
    u32 m_calls = 0;  // that have not returned
    bool m_isOver = false;
};

template <class T>
bool CtlSetIfChanged(T * stored, const std::type_identity_t<T> & value) {  // false: it is the same
    if (*stored == value) return false;
    *stored = value;
    return true;
}

struct CtlCallMsg {
    static constexpr u32 ID = FRAME_MSG_EVENT - 1;           // no control has so many messages of its own
    bool (*call)(CtlInstance & control, const void * what);  // false: it is of another class
    const void * what;
};

// The object of class T behind a frame, whichever class of its stack that is, or behind the page of a view.
template <class T, class What>
void CtlReach(FrameId frame, const What & what) {  // what(T &), unless there is none
    constexpr auto call = [](CtlInstance & control, const void * given) {
        T * const self = dynamic_cast<T *>(&control);
        if (self) (*static_cast<const What *>(given))(*self);
        return self != nullptr;
    };
    if (frame) FrameSend(frame, CtlCallMsg{call, &what});
}

template <class Answer, class T, class Method, class... Args>
Answer CtlCallOr(Answer nobody, FrameId frame, Method T::* method, Args &&... args) {
    CtlReach<T>(frame, [&](T & self) { nobody = std::invoke(method, self, std::forward<Args>(args)...); });
    return nobody;
}

// Nobody there: 0, false, nothing.
template <class T, class Method, class... Args>
auto CtlCall(FrameId frame, Method T::* method, Args &&... args) {
    using Answer = std::decay_t<std::invoke_result_t<Method T::*, T &, Args...>>;
    if constexpr (std::is_void_v<Answer>)
        CtlReach<T>(frame, [&](T & self) { std::invoke(method, self, std::forward<Args>(args)...); });
    else
        return CtlCallOr(Answer{}, frame, method, std::forward<Args>(args)...);
}

template <class T>
void CtlInstanceProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID) return T::OnClass(msg.Data<FrameMsgClassQuery>());
    if (!msg.param) return;  // no frame is there yet, or any more
    T *& self = reinterpret_cast<T *&>(*msg.param);
    if (msg.id == FrameMsgCreate::ID && VERIFY(!self)) {
        self = new T();
        static_cast<CtlInstance *>(self)->m_frame = msg.frame;
    }
    if (!self) return FrameCallBaseProc(msg);
    T * object = self;                                  // a message to it may end it
    CtlInstance & base = *object;                       // whose names a control may use for others
    if (msg.id == FrameMsgDestroy::ID) self = nullptr;  // what comes of its end is not for it
    ++base.m_calls;
    const auto * call = msg.As<CtlCallMsg>();
    if (!call || !call->call(base, call->what)) object->OnMessage(msg);
    if (msg.id == FrameMsgDestroy::ID) base.m_isOver = true;
    if (!--base.m_calls && base.m_isOver) delete object;
}
