// Messages between frames: sent to one, raised to the parent, broadcast to who subscribed.
#include "engine/frame/frameint.h"

struct Listeners {
    const void * type;
    THashLink link;
    TList<FrameSubscription, &FrameSubscription::typeLink> list;
};
static std::vector<std::unique_ptr<Listeners>> s_all;  // they stay
static THash<Listeners, &Listeners::link, &Listeners::type> s_listeners;

void FrameSendRaw(FrameId id, u32 msgId, void * data, const void * type) {
    if (Frame * frame = FrameFromId(id)) FrameDispatch(frame, msgId, data, type);
}

void FrameForward(FrameId id, const FrameMsg & msg) {
    if (!VERIFY(msg.id != FrameMsgCreate::ID && msg.id != FrameMsgDestroy::ID)) return;
    if (Frame * frame = FrameFromId(id)) FrameDispatch(frame, msg.id, msg.data, msg.type);
}

// --- notifications

void FrameNotifyFrom(Frame * frame, FrameNotifyMsg notify) {
    Frame * parent = frame->parent;
    if (!parent) return;
    notify.frame = frame->id;
    notify.childCode = frame->childCode;
    const bool isHandled = FrameSend<FrameMsgNotify>(frame, {notify, false}).isHandled;
    if (!isHandled && !frame->IsDead()) FrameSend<FrameMsgChildNotify>(parent, {notify});
}

void FrameNotifyRaw(FrameId id, void * data, const void * type) {
    if (Frame * frame = FrameFromId(id)) FrameNotifyFrom(frame, {FRAME_NONE, 0, type, data});
}

void FrameForwardNotify(FrameId id, const FrameNotifyMsg & notify) {
    Frame * frame = notify.isFromSystem ? nullptr : FrameFromId(id);
    if (frame) FrameNotifyFrom(frame, notify);
}

// --- broadcasts

static FrameSubscription * FindSubscription(const Frame * frame, const void * type) {
    for (FrameSubscription * subscription : frame->subscriptions)
        if (subscription->type == type) return subscription;
    return nullptr;
}

void FrameSubscribeType(FrameId id, const void * type) {
    Frame * frame = FrameFromId(id);
    if (!frame || frame->isDying || FindSubscription(frame, type)) return;
    Listeners * listeners = s_listeners.Find(type);
    if (!listeners) {
        listeners = s_all.emplace_back(new Listeners{type, {}, {}}).get();
        s_listeners.Add(listeners);
    }
    auto * subscription = new FrameSubscription{frame, type, {}, {}};
    listeners->list.LinkTail(subscription);
    frame->subscriptions.LinkTail(subscription);
}

void FrameUnsubscribeType(FrameId id, const void * type) {
    if (Frame * frame = FrameFromId(id)) delete FindSubscription(frame, type);
}

// Handlers may subscribe, leave, die, and broadcast the same message again. One mark goes through the list, another
// one stands behind those who were there at the start.
void FrameBroadcastRaw(u32 msgId, void * data, const void * type) {
    Listeners * listeners = s_listeners.Find(type);
    if (!listeners || listeners->list.IsEmpty()) return;
    auto & list = listeners->list;
    FrameSubscription here, end;
    list.LinkTail(&end);
    for (FrameSubscription * next = list.Head(); next != &end; next = list.Next(&here)) {
        list.Link(&here, LIST_LINK_AFTER, next);
        if (next->frame) FrameDispatch(next->frame, msgId, data, type);
    }
}
