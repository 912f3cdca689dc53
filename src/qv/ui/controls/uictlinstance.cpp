/*
 * Routes each message of a frame to the object behind it. A registered handler has precedence;
 * without one, the message goes to the virtual function for its id, and afterwards to the base
 * class unless that was called early or skipped. Handlers can send further messages to the same
 * window, so the messages in progress form a chain of records on the stack, with m_handledMsg
 * pointing to the innermost.
 */
#include "qv/ui/controls/uictlinstance.h"

void UiCtlInstance::OnMessage(const FrameMsg & msg) {
    // The record lives as long as this call. CallBaseProc and SkipBaseProc act on it, and so never
    // affect an outer message that is still being handled.
    HandledMsg current = {msg, m_handledMsg};
    m_handledMsg = &current;
    DispatchMessage(msg);
    if (!current.skipsBase && !IsDestroyed() && msg.id != FrameMsgDestroy::ID) FrameCallBaseProc(msg);
    // Also done when the window has been destroyed, as the object outlives its frame until its
    // functions have returned.
    m_handledMsg = current.outer;
}

bool UiCtlInstance::CallBaseProc() {
    HandledMsg * current = m_handledMsg;
    // The base class receives a message at most once, so a second call, or one after SkipBaseProc,
    // does nothing.
    if (!VERIFY(current) || current->skipsBase) return true;
    // Tells OnMessage not to call the base class again.
    current->skipsBase = true;
    FrameCallBaseProc(current->msg);
    return !IsDestroyed();  // false: the caller must not use its members any more
}

void UiCtlInstance::SkipBaseProc() {
    if (VERIFY(m_handledMsg)) m_handledMsg->skipsBase = true;
}

// --- registered handlers

void UiCtlInstance::AddHandler(Handler handler, const void * method, usize methodSize) {
    // Each class's pointers to methods have their own type, so that only the bytes can be stored.
    std::memcpy(handler.methodBytes, method, methodSize);
    // Message id, child code and type together identify a handler. An existing one is overwritten
    // in place, so there is never more than one match and CallHandler can stop at the first.
    for (Handler & existing : m_handlers)
        if (existing.messageId == handler.messageId && existing.childCode == handler.childCode &&
            existing.msgType == handler.msgType) {
            existing = handler;
            return;
        }
    m_handlers.push_back(handler);
}

bool UiCtlInstance::CallHandler(u32 messageId, u32 childCode, const void * msgType, void * data) {
    // The type is compared by address, as each message struct has its own FRAME_MSG_TYPE. Two
    // structs with the same number therefore stay apart, and Call can cast the data to the right
    // one.
    for (const Handler & handler : m_handlers)
        if (handler.messageId == messageId && handler.childCode == childCode && handler.msgType == msgType) {
            const Handler copy = handler;  // the call may change m_handlers
            copy.call(this, copy, data);
            // Leaves the loop without another step: if the handler has registered a new one,
            // push_back may have moved the vector and invalidated the iterators.
            return true;
        }
    return false;
}

// --- dispatching messages

void UiCtlInstance::DispatchMessage(const FrameMsg & msg) {
    HandledMsg * current = m_handledMsg;
    if (CallHandler(msg.id, CHILD_NONE, msg.type, msg.data)) {
        // Broadcasts also reach the base class, because it may listen to them, too.
        if (msg.id >= FRAME_MSG_EX && msg.id < FRAME_MSG_EVENT) current->skipsBase = true;
        // A registered handler replaces the virtual function: with a handler for FrameMsgSize,
        // OnSize is not called.
        return;
    }
    // An id that is not listed does nothing here, and still reaches the base class.
    switch (msg.id) {
    case FrameMsgCreate::ID: return OnCreate(msg.Data<FrameMsgCreate>().param);
    case FrameMsgDestroy::ID: return OnDestroy();
    case FrameMsgClose::ID: return OnClose(msg.Data<FrameMsgClose>());
    case FrameMsgEnable::ID: return OnEnable(msg.Data<FrameMsgEnable>());
    case FrameMsgShow::ID: return OnShow(msg.Data<FrameMsgShow>());
    case FrameMsgInsets::ID: return OnInsets(msg.Data<FrameMsgInsets>());
    case FrameMsgMeasure::ID: return OnMeasure(msg.Data<FrameMsgMeasure>());
    case FrameMsgSize::ID: return OnSize(msg.Data<FrameMsgSize>());
    case FrameMsgMoved::ID: return OnMoved(msg.Data<FrameMsgMoved>());
    case FrameMsgDraw::ID: return OnDraw(msg.Data<FrameMsgDraw>());
    case FrameMsgContentRequest::ID: return OnContentRequest(msg.Data<FrameMsgContentRequest>());
    case FrameMsgRender::ID: return OnRender(msg.Data<FrameMsgRender>());
    case FrameMsgDecodedText::ID: return OnDecodedText(msg.Data<FrameMsgDecodedText>());
    case FrameMsgKeyDown::ID: return OnKeyDown(msg.Data<FrameMsgKeyDown>());
    case FrameMsgChar::ID: return OnChar(msg.Data<FrameMsgChar>());
    case FrameMsgMouseDown::ID: return OnMouseDown(msg.Data<FrameMsgMouseDown>());
    case FrameMsgMouseUp::ID: return OnMouseUp(msg.Data<FrameMsgMouseUp>());
    case FrameMsgMouseMove::ID: return OnMouseMove(msg.Data<FrameMsgMouseMove>());
    case FrameMsgMouseFocus::ID: return OnMouseFocus(msg.Data<FrameMsgMouseFocus>());
    case FrameMsgNotify::ID: return OnNotifyParent(msg.Data<FrameMsgNotify>());
    case FrameMsgTimer::ID: return OnTimer(msg.Data<FrameMsgTimer>());
    case FrameMsgTick::ID: return OnTick(msg.Data<FrameMsgTick>());
    case FrameMsgTime::ID: return OnTime(msg.Data<FrameMsgTime>());
    case FrameMsgBeforeRender::ID: return OnBeforeRender(msg.Data<FrameMsgBeforeRender>());
    case FrameMsgKeyRemap::ID: return OnKeyRemap();
    case FrameMsgLanguage::ID: return OnLanguage(msg.Data<FrameMsgLanguage>());
    case FrameMsgAppEvent::ID: return OnAppEvent(msg.Data<FrameMsgAppEvent>());
    case FrameMsgChildNotify::ID: {
        const FrameNotifyMsg notify = msg.Data<FrameMsgChildNotify>().notify;
        // Looks for a handler for this child and this type of notification; OnNotify gets only
        // what is left over. In both cases the base class receives the message, too, unless the
        // handler skips it.
        if (!CallHandler(NOTIFICATION, notify.childCode, notify.type, notify.data)) OnNotify(notify);
        return;
    }
    }
}

// --- children

bool UiCtlInstance::CreateChildren(const UiChild * children, usize count, const char16_t * form) {
    // Kept in a local variable, because the checks below have to work after the window has been
    // destroyed.
    const FrameId frame = Id();
    for (usize i = 0; i < count; ++i) {
        const UiChild & child = children[i];
        // A text has precedence over `param`, which is used only if the text is TEXT_EMPTY.
        const FrameParam param = child.text == TEXT_EMPTY ? child.param : TextEncode(child.text);
        const FrameId newChild = FrameCreate(frame, child.styles, child.code, child.proc, param, child.name);
        // Creating a child runs its code, which may destroy this window. The remaining children
        // are then not created.
        if (!FrameIsValid(frame)) return false;
        // The flags are set only after FrameCreate has returned.
        if (newChild && child.classFlags) FrameSubclassFlags(newChild, child.proc, child.classFlags);
    }
    // The layout comes last, when all the children that it can place exist. It may run code of the
    // frames as well, hence the second check.
    if (form) FrameSetForm(frame, form);
    return FrameIsValid(frame);
}
