// ctlinstance.h - base class for controls: an object that belongs to a frame.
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
// Each setter and getter is a method, and a wrapper for callers that only know the frame:
//
//     void CtlLampSetColor(FrameId lamp, u32 color) { CtlCall(lamp, &CtlLamp::SetColor, color); }
//     u32  CtlLampGetColor(FrameId lamp) { return CtlCall(lamp, &CtlLamp::Color); }
//
// The object is created before FrameMsgCreate, and destroyed after FrameMsgDestroy.
//
// A parent may destroy the control in any of its notifications. The object then stays alive until its methods have
// returned, but its frame does not exist any more. So check the result of Notify, and IsDestroyed after other
// messages.
#pragma once
#include "engine/frame/frame.h"
#include <functional>
#include <utility>

// For methods that change a value: whether the parent is notified.
enum CtlNotification : bool {
    CTL_SILENT,
    CTL_NOTIFY,
};

class CtlInstance {
public:
    CtlInstance() = default;
    virtual ~CtlInstance() noexcept(false) {}  // handles in derived classes may throw in their destructors
    CtlInstance(const CtlInstance &) = delete;
    CtlInstance & operator=(const CtlInstance &) = delete;

    FrameId Id() const { return m_frame; }
    bool IsDestroyed() const { return m_isDestroyed || !FrameIsValid(m_frame); }

    static void OnClass(FrameMsgClassQuery &) {}  // sets the base class

protected:
    template <class N>
        requires std::is_class_v<std::remove_cvref_t<N>>
    bool Notify(N && notification) {  // returns false if the frame has been destroyed
        FrameNotify(m_frame, notification);
        return !IsDestroyed();
    }
    bool Forward(const FrameNotifyMsg & notify) {  // passes on a child's notification; result as above
        FrameForwardNotify(m_frame, notify);
        return !IsDestroyed();
    }

private:
    template <class T>
    friend void CtlInstanceProc(const FrameMsg & msg);

    FrameId m_frame = FRAME_NONE;
    u32 m_calls = 0;  // running calls of OnMessage
    bool m_isDestroyed = false;
};

// Returns whether the value has changed.
template <class T>
bool CtlSetIfChanged(T * stored, const std::type_identity_t<T> & value) {
    if (*stored == value) return false;
    *stored = value;
    return true;
}

struct CtlCallMsg {
    static constexpr u32 ID = FRAME_MSG_EVENT - 1;  // never used by a control's own messages
    // Returns false if the control has another class.
    bool (*apply)(CtlInstance & control, const void * function);
    const void * function;
};

// Calls function(T &) with the control of this frame. The control can belong to any class of the frame's stack, or to the
// page of a view. Does nothing if there is no such control.
template <class T, class Function>
void CtlApply(FrameId frame, const Function & function) {
    constexpr auto apply = [](CtlInstance & control, const void * untypedFunction) {
        T * const self = dynamic_cast<T *>(&control);
        if (self) (*static_cast<const Function *>(untypedFunction))(*self);
        return self != nullptr;
    };
    if (frame) FrameSend(frame, CtlCallMsg{apply, &function});
}

template <class Answer, class T, class Method, class... Args>
Answer CtlCallOr(Answer answer, FrameId frame, Method T::* method, Args &&... args) {
    CtlApply<T>(frame, [&](T & self) { answer = std::invoke(method, self, std::forward<Args>(args)...); });
    return answer;
}

// Without a control of this class, the result is 0, false or empty.
template <class T, class Method, class... Args>
auto CtlCall(FrameId frame, Method T::* method, Args &&... args) {
    using Answer = std::decay_t<std::invoke_result_t<Method T::*, T &, Args...>>;
    if constexpr (std::is_void_v<Answer>)
        CtlApply<T>(frame, [&](T & self) { std::invoke(method, self, std::forward<Args>(args)...); });
    else
        return CtlCallOr(Answer{}, frame, method, std::forward<Args>(args)...);
}

template <class T>
void CtlInstanceProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID) return T::OnClass(msg.Data<FrameMsgClassQuery>());
    if (!msg.param) return;  // sent before the frame exists, or after its end
    T *& self = reinterpret_cast<T *&>(*msg.param);
    if (msg.id == FrameMsgCreate::ID && VERIFY(!self)) {
        self = new T();
        static_cast<CtlInstance *>(self)->m_frame = msg.frame;
    }
    if (!self) return FrameCallBaseProc(msg);
    T * object = self;             // the message may destroy the frame
    CtlInstance & base = *object;  // derived classes may use the same member names
    // Messages during the destruction go to the base class.
    if (msg.id == FrameMsgDestroy::ID) self = nullptr;
    ++base.m_calls;
    const auto * call = msg.As<CtlCallMsg>();
    if (!call || !call->apply(base, call->function)) object->OnMessage(msg);
    if (msg.id == FrameMsgDestroy::ID) base.m_isDestroyed = true;
    if (!--base.m_calls && base.m_isDestroyed) delete object;
}
