// Messages to a frame, notifications to its parent, and broadcasts to its subscribers.
#include "engine/frame/frameint.h"

// Hands messages to FrameDispatch together with a type pointer, which is also the key for
// broadcasts. A notification goes to the frame itself first and reaches the parent only if the
// frame leaves it unhandled. For broadcasts, each type has one list of subscriptions, made at the
// first subscription; a subscription is linked there and in its frame's own list. Handlers run
// inside these calls and may destroy frames or change the lists, which the notification and
// broadcast code allows for.
struct Subscribers {
    const void * type;
    THashLink link;
    TList<FrameSubscription, &FrameSubscription::typeLink> list;
};
static std::vector<std::unique_ptr<Subscribers>> s_allSubscribers;  // never freed
// Links into the objects of s_allSubscribers, which keep their address when the vector grows.
static THash<Subscribers, &Subscribers::link, &Subscribers::type> s_subscribersByType;

void FrameSendRaw(FrameId id, u32 msgId, void * data, const void * type) {
    if (Frame * frame = FrameFromId(id)) FrameDispatch(frame, msgId, data, type);
}

void FrameForward(FrameId id, const FrameMsg & msg) {
    if (!VERIFY(msg.id != FrameMsgCreate::ID && msg.id != FrameMsgDestroy::ID)) return;
    if (Frame * frame = FrameFromId(id)) FrameDispatch(frame, msg.id, msg.data, msg.type);
}

// --- notifications

void FrameNotifyParent(Frame * frame, FrameNotifyMsg notify) {
    Frame * parent = frame->parent;
    if (!parent) return;
    // notify is a copy, so the caller's message stays as it is. When a notification is forwarded,
    // the parent sees the forwarding frame as the sender.
    notify.frame = frame->id;
    notify.childCode = frame->childCode;
    const bool isHandled = FrameSend<FrameMsgNotify>(frame, {.notify = notify, .isHandled = false}).isHandled;
    if (!isHandled && !frame->IsDestroyed()) FrameSend<FrameMsgChildNotify>(parent, {notify});
}

void FrameNotifyRaw(FrameId id, void * data, const void * type) {
    if (Frame * frame = FrameFromId(id)) FrameNotifyParent(frame, {FRAME_NONE, 0, type, data});
}

void FrameForwardNotify(FrameId id, const FrameNotifyMsg & notify) {
    Frame * frame = notify.isFromSystem ? nullptr : FrameFromId(id);
    if (frame) FrameNotifyParent(frame, notify);
}

// --- broadcasts

static FrameSubscription * FindSubscription(const Frame * frame, const void * type) {
    for (FrameSubscription * subscription : frame->subscriptions)
        if (subscription->type == type) return subscription;
    return nullptr;
}

void FrameSubscribeType(FrameId id, const void * type) {
    Frame * frame = FrameFromId(id);
    // A second subscription to the same type would deliver each broadcast twice.
    if (!frame || frame->isTearingDown || FindSubscription(frame, type)) return;
    Subscribers * subscribers = s_subscribersByType.Find(type);
    if (!subscribers) {
        subscribers =
            s_allSubscribers.emplace_back(new Subscribers{.type = type, .link = {}, .list = {}}).get();
        s_subscribersByType.Add(subscribers);
    }
    auto * subscription =
        new FrameSubscription{.frame = frame, .type = type, .typeLink = {}, .frameLink = {}};
    subscribers->list.LinkTail(subscription);
    frame->subscriptions.LinkTail(subscription);
}

void FrameUnsubscribeType(FrameId id, const void * type) {
    if (Frame * frame = FrameFromId(id)) delete FindSubscription(frame, type);
}

void FrameBroadcastRaw(u32 msgId, void * data, const void * type) {
    Subscribers * subscribers = s_subscribersByType.Find(type);
    if (!subscribers || subscribers->list.IsEmpty()) return;
    auto & list = subscribers->list;
    // Handlers may subscribe, unsubscribe, destroy frames, and broadcast the same message again. Two markers in the
    // list make this safe: one follows the current subscription, the other excludes frames that subscribe meanwhile.
    FrameSubscription positionMarker, endMarker;
    // New subscriptions are linked at the tail, behind this marker, so the walk does not reach
    // them.
    list.LinkTail(&endMarker);
    for (FrameSubscription * subscription = list.Head(); subscription != &endMarker;
         subscription = list.Next(&positionMarker)) {
        // If the handler deletes this subscription, the marker still leads to the next one.
        list.Link(&positionMarker, LIST_LINK_AFTER, subscription);
        // Markers of an outer broadcast of the same type have no frame and are skipped.
        if (subscription->frame) FrameDispatch(subscription->frame, msgId, data, type);
    }
}
