// The frame tree: parents, children, and their order.
#include "base/rtl/str.h"
#include "engine/frame/frameint.h"
#include "engine/frame/frstack.h"

// Several children can have the same code or name. The oldest one is found.
static THash<Frame, &Frame::codeLink, &Frame::codeKey> s_byCode;
static THash<Frame, &Frame::nameLink, &Frame::nameKey> s_byName;
static TList<Frame, &Frame::popupLink> s_popups;  // last one on top
static TList<Frame, &Frame::overlayLink> s_overlays;

static u64 MakeChildKey(const Frame * parent, u32 codeOrHash) {
    return u64{parent ? u32{parent->id} : 0} << 32 | codeOrHash;
}

// --- queries

Frame * FrameFindChild(const Frame * parent, u32 childCode) {
    return s_byCode.Find(MakeChildKey(parent, childCode));
}
Frame * FrameFindNamedChild(const Frame * parent, u32 nameHash) {
    return s_byName.Find(MakeChildKey(parent, nameHash));
}

FrameList FrameGetChildren(const Frame * frame) {
    FrameList children;
    for (Frame * child : frame->children) children.push_back(child);
    return children;
}

void FrameGetPopups(FrameList * list) {
    for (Frame * frame : s_popups) list->push_back(frame);
}
void FrameGetOverlays(FrameList * list) {
    for (Frame * frame : s_overlays) list->push_back(frame);
}

bool FrameIsDescendant(const Frame * ancestor, const Frame * frame) {
    while (frame && frame != ancestor) frame = frame->parent;
    return frame != nullptr;
}

static FrameId GetIdOrNone(const Frame * frame) { return frame ? frame->id : FRAME_NONE; }

FrameId FrameGetChild(FrameId parentId, u32 childCode) {
    const Frame * parent = FrameFromIdOrRoot(parentId);
    return parent ? GetIdOrNone(FrameFindChild(parent, childCode)) : FRAME_NONE;
}

FrameId FrameGetParent(FrameId id) {
    const Frame * frame = FrameFromId(id);
    return frame ? GetIdOrNone(frame->parent) : FRAME_NONE;
}

u32 FrameGetChildId(FrameId id) {
    const Frame * frame = FrameFromId(id);
    return frame ? frame->childCode : 0;
}

bool FrameIsDescendant(FrameId ancestorId, FrameId id) {
    if (!id) return false;
    const Frame * ancestor = FrameFromIdOrRoot(ancestorId);
    const Frame * frame = FrameFromId(id);
    return ancestor && frame && FrameIsDescendant(ancestor, frame);
}

FrameId FrameGetRelative(FrameId parentId, FrameRelative relative, FrameId childId) {
    const Frame * parent = FrameFromIdOrRoot(parentId);
    if (!parent) return FRAME_NONE;
    switch (relative) {
    case FRAME_FIRST_BY_DEPTH: return GetIdOrNone(parent->childrenByDepth.Head());
    case FRAME_LAST_BY_DEPTH: return GetIdOrNone(parent->childrenByDepth.Tail());
    case FRAME_FIRST: return GetIdOrNone(parent->children.Head());
    case FRAME_LAST: return GetIdOrNone(parent->children.Tail());
    default: break;
    }
    const Frame * child = FrameFromId(childId);
    if (!child || !VERIFY(child->parent == parent)) return FRAME_NONE;
    switch (relative) {
    case FRAME_NEXT_BY_DEPTH: return GetIdOrNone(parent->childrenByDepth.Next(child));
    case FRAME_PREV_BY_DEPTH: return GetIdOrNone(parent->childrenByDepth.Prev(child));
    case FRAME_NEXT: return GetIdOrNone(parent->children.Next(child));
    case FRAME_PREV: return GetIdOrNone(parent->children.Prev(child));
    default: VERIFY(!"a relative"); return FRAME_NONE;
    }
}

std::vector<FrameId> FrameGetChildren(FrameId parentId) {
    std::vector<FrameId> children;
    if (const Frame * parent = FrameFromIdOrRoot(parentId))
        for (const Frame * child : parent->children) children.push_back(child->id);
    return children;
}

// --- order

static void LinkByDepth(Frame * frame) {  // above siblings with the same depth
    auto & siblings = frame->parent->childrenByDepth;
    Frame * below = siblings.Tail();
    while (below && below->depth > frame->depth) below = siblings.Prev(below);
    siblings.Link(frame, LIST_LINK_AFTER, below);
}

void FrameSetDepth(FrameId id, i32 depth) {
    Frame * frame = FrameFromId(id);
    if (!frame || frame->depth == depth) return;
    frame->depth = depth;
    if (!frame->parent) return;
    frame->depthLink.Unlink();
    LinkByDepth(frame);
    FrameCacheInvalidate();
}

void FrameSetSiblingOrder(FrameId id, FrameOrder order, FrameId siblingId) {
    Frame * frame = FrameFromId(id);
    Frame * sibling = siblingId ? FrameFromId(siblingId) : nullptr;
    if (!frame || !VERIFY(frame->parent) || !VERIFY(frame != sibling)) return;
    if (sibling && !VERIFY(sibling->parent == frame->parent)) return;
    if (siblingId && !sibling) return;
    frame->parent->children.Link(frame, order == FRAME_ORDER_AFTER ? LIST_LINK_AFTER : LIST_LINK_BEFORE,
                                 sibling);
    FrameMouseInvalidateHover();
}

// --- popups

// The tip and the drag image stay above all windows.
static bool IsSystemPopup(const Frame * frame) { return FrameIsTip(frame) || FrameIsDragImage(frame); }

// Returns true if the order has changed.
static bool MoveToFront(Frame * frame) {
    if (IsSystemPopup(frame)) {
        if (s_popups.Tail() == frame) return false;
        s_popups.LinkTail(frame);
        return true;
    }
    Frame * top = s_popups.Tail();  // system popups stay in front of all others
    while (top && (top == frame || IsSystemPopup(top))) top = s_popups.Prev(top);
    if (top) s_popups.Link(frame, LIST_LINK_AFTER, top);
    return top != nullptr;
}

static void ActivatePopup(Frame * frame) {
    if (!s_popups.IsEmpty()) FrameSend<FrameMsgActivate>(s_popups.Tail(), {.isActive = false});
    if (!frame->popupLink.IsLinked()) return;
    if (MoveToFront(frame)) FrameCacheInvalidate();
    FrameSend<FrameMsgActivate>(frame, {.isActive = true});
}

void FrameActivate(Frame * frame) {
    while (frame->parent && !frame->Has(FRAME_STYLE_POPUP)) frame = frame->parent;
    ActivatePopup(frame);
}

void FrameActivate(FrameId id) {
    if (Frame * frame = FrameFromId(id)) FrameActivate(frame);
}

void FrameLowerBelow(FrameId id, FrameId otherId) {
    Frame * frame = FrameFromId(id);
    Frame * other = FrameFromId(otherId);
    if (!frame || !other || !frame->popupLink.IsLinked()) return;
    Frame * below = s_popups.Prev(frame);
    while (below && below != other) below = s_popups.Prev(below);
    if (!below) return;  // it is already lower
    s_popups.Link(frame, LIST_LINK_BEFORE, other);
    FrameCacheInvalidate();
}

void FrameMakeOverlay(FrameId id) {
    Frame * frame = FrameFromId(id);
    if (!frame || !VERIFY(!frame->IsPopupOrOverlay())) return;
    frame->styles |= FRAME_STYLE_OVERLAY;
    s_overlays.LinkTail(frame);
    FrameCacheInvalidate();
}

void FrameAddPopup(Frame * frame) {
    const bool isPopup = frame->Has(FRAME_STYLE_POPUP);
    const bool isOverlay = frame->Has(FRAME_STYLE_OVERLAY);
    if (!VERIFY(!(isPopup && isOverlay))) return;
    if (isOverlay) s_overlays.LinkTail(frame);
    if (!isPopup) return;
    s_popups.LinkTail(frame);
    ActivatePopup(frame);
}

void FrameRemovePopup(Frame * frame) {
    if (frame->popupLink.IsLinked() && s_popups.Tail() == frame) {
        Frame * below = s_popups.Prev(frame);
        if (below)
            ActivatePopup(below);
        else
            FrameSend<FrameMsgActivate>(frame, {.isActive = false});
    }
    frame->popupLink.Unlink();
    frame->overlayLink.Unlink();
}

// --- creation and destruction

void FrameLinkIntoTree(Frame * frame, Frame * parent, u32 childCode, const char16_t * name) {
    frame->parent = parent;
    frame->childCode = childCode;
    if (!parent) return;
    parent->children.LinkTail(frame);
    LinkByDepth(frame);
    frame->codeKey = MakeChildKey(parent, childCode);
    s_byCode.Add(frame);
    if (!name || !*name) return;
    frame->nameKey = MakeChildKey(parent, StrHashI(name));
    s_byName.Add(frame);
}

void FrameUnlinkFromTree(Frame * frame) {
    if (frame->codeLink.IsLinked()) s_byCode.Remove(frame);
    if (frame->nameLink.IsLinked()) s_byName.Remove(frame);
    frame->childLink.Unlink();
    frame->depthLink.Unlink();
}
