// Creation and destruction of frames, and their class stacks.
#include "base/rtl/str.h"
#include "engine/frame/frameint.h"
#include <algorithm>
#include <utility>

// Builds the stack of classes that gives a frame its behaviour, routes messages through it and
// takes frames down again. Creation has a fixed order: a bare frame, a query down the chain of
// base classes, a setup with the styles they chose, then FrameMsgCreate from the base upwards.
// Class procedures may destroy the very frame being worked on, so isTearingDown and isDestroyed
// are checked again after many such calls. A destroyed frame keeps its memory and id until
// FrameRecycleIds, so that pointers further up the call stack can still be asked whether it is
// gone.
static constexpr u32 MAX_CLASSES = 64;  // more are an endless chain of base classes

static TArray<Frame *> s_frames;  // by FrameId; null: no frame
static TArray<FrameId> s_freeIds;
static std::vector<Frame *> s_destroyedFrames;  // freed by the next FrameRecycleIds
static u32 s_liveFrameCount;
static std::vector<FrameProc> s_registeredProcs;  // every procedure that any frame has ever used, sorted
static Frame * s_root;

// Entries stay at their address when the stack grows, because a full block gets a successor
// instead of being copied. CallClass depends on this: it hands out the address of a class's param
// while the procedure may push further classes.
FrameClass & FrameClasses::Push() {
    Block * block = &m_first;
    // With m_count equal to CLASSES_PER_BLOCK the loop steps once, and the new entry is slot 0 of
    // the second block.
    for (u32 index = m_count; index >= CLASSES_PER_BLOCK; index -= CLASSES_PER_BLOCK) {
        if (!block->next) block->next = std::make_unique<Block>();
        block = block->next.get();
    }
    return block->classes[m_count++ % CLASSES_PER_BLOCK];
}

// --- ids

Frame * FrameFind(FrameId frame) { return frame < s_frames.Count() ? s_frames.Data()[frame] : nullptr; }

Frame * FrameFromId(FrameId id) {
    Frame * frame = FrameFind(id);
    return VERIFY(frame) ? frame : nullptr;
}

Frame * FrameRoot() { return s_root; }

Frame * FrameFromIdOrRoot(FrameId id) {
    if (id) return FrameFromId(id);
    return VERIFY(s_root) ? s_root : nullptr;
}

// False from the moment TearDown clears the entry, although the memory still exists then.
bool FrameIsValid(FrameId frame) { return FrameFind(frame) != nullptr; }

static void AssignId(Frame * frame) {
    if (s_frames.IsEmpty()) s_frames.Add(nullptr);  // FRAME_NONE
    frame->id = s_freeIds.IsEmpty() ? static_cast<FrameId>(s_frames.Add(nullptr)) : s_freeIds.Pop();
    s_frames[frame->id] = frame;
}

// Must run when no caller still holds a pointer to a destroyed frame: FrameCreate and FrameClose,
// for example, read IsDestroyed() after the teardown. Ids become free here and not earlier, so
// until then an old id can't lead to a new frame.
void FrameRecycleIds() {
    for (Frame * frame : s_destroyedFrames) {
        s_freeIds.Add(frame->id);
        delete frame;
    }
    s_destroyedFrames.clear();
}

// --- classes

static void CallClass(Frame * frame, u32 index, u32 id, void * data, const void * type) {
    FrameClass & frameClass = frame->classes[index];
    frameClass.proc({frame->id, id, frame->styles, frameClass.flags, index, &frameClass.param, data, type});
}

template <class M>
static void SendToClass(Frame * frame, u32 index, M msg) {
    CallClass(frame, index, M::ID, &msg, &FRAME_MSG_TYPE<M>);
}

// The message goes in by pointer, so the caller can read answers from it, as BuildClassStack does
// with its query. There is no class entry behind the call, hence the null param.
template <class M>
static void SendToProc(FrameProc proc, M * msg) {  // sends a message that concerns no frame
    proc({.frame = FRAME_NONE,
          .id = M::ID,
          .styles = 0,
          .classFlags = 0,
          .classIndex = 0,
          .param = nullptr,
          .data = msg,
          .type = &FRAME_MSG_TYPE<M>});
}

static void RegisterProc(FrameProc proc) {
    const auto position =
        std::lower_bound(s_registeredProcs.begin(), s_registeredProcs.end(), proc, std::less<>());
    if (position != s_registeredProcs.end() && *position == proc) return;
    // Inserted before the message is sent: if the procedure creates frames of its own class while
    // it initialises, it is found here and not initialised twice.
    s_registeredProcs.insert(position, proc);
    FrameMsgClassInit msg;
    SendToProc(proc, &msg);
}

static void ShutDownProcs() {
    while (!s_registeredProcs.empty()) {
        const FrameProc proc = s_registeredProcs.back();
        // Removed before the call, and the loop looks at the vector afresh each time, so
        // procedures registered during a shutdown are shut down too.
        s_registeredProcs.pop_back();
        FrameMsgClassShutdown msg;
        SendToProc(proc, &msg);
    }
}

// Walks from the top class to the most basic one, asking each procedure for its base. If C names B
// as its base with flags 2, the walk collects C with flags 0 and B with flags 2, and the frame
// ends up with B at index 0 and C at index 1. Nothing is dispatchable yet, so messages to the
// frame reach none of these classes before CreateClasses.
static void BuildClassStack(Frame * frame, FrameProc proc, FrameParam createParam,
                            std::vector<FrameParam> * params) {
    std::vector<FrameClass> stack;  // the top class first
    u32 flags = 0;
    while (proc && VERIFY(stack.size() < MAX_CLASSES)) {
        RegisterProc(proc);
        stack.push_back({.proc = proc, .param = 0, .flags = flags, .isDestroying = false});
        params->push_back(createParam);
        // A class that leaves baseParam alone passes its own creation parameter on to its base.
        // Through the styles pointer it can still change the frame's styles, which
        // OnClassStackBuilt then uses.
        FrameMsgClassQuery query = {.parent = frame->parent ? frame->parent->id : FRAME_NONE,
                                    .styles = &frame->styles,
                                    .createParam = createParam,
                                    .baseProc = nullptr,
                                    .baseFlags = 0,
                                    .baseParam = createParam};
        SendToProc(proc, &query);
        // Catches a class that names itself; longer cycles end at MAX_CLASSES.
        if (!VERIFY(query.baseProc != proc)) break;
        proc = query.baseProc;
        createParam = query.baseParam;
        flags = VERIFY(!(query.baseFlags & FRAME_CLASS_DISPATCHABLE)) ? query.baseFlags : 0;
    }
    for (auto frameClass = stack.rbegin(); frameClass != stack.rend(); ++frameClass)
        frame->classes.Push() = *frameClass;
    // Keeps params[i] matched to classes[i], which CreateClasses relies on.
    std::reverse(params->begin(), params->end());
}

// Completes one class after the other, the most basic first. A class may add further classes on top during its
// creation; those are complete already.
static void CreateClasses(Frame * frame, const std::vector<FrameParam> & params) {
    for (u32 index = 0; index < params.size() && index < frame->classes.Count(); ++index) {
        if (!frame->classes[index].proc) continue;
        // Set before the message, so the class can already receive messages during its own
        // creation. Classes above it in the built stack stay silent until their turn.
        frame->classes[index].flags |= FRAME_CLASS_DISPATCHABLE;
        SendToClass(frame, index, FrameMsgCreate{params[index]});
    }
}

static void DestroyClass(Frame * frame, u32 index) {
    FrameClass & frameClass = frame->classes[index];
    // isDestroying stops a second FrameMsgDestroy if the handler destroys or replaces its own
    // class.
    if (!frameClass.proc || frameClass.isDestroying) return;
    frameClass.isDestroying = true;
    SendToClass(frame, index, FrameMsgDestroy{});
    // The slot stays, so the indexes of the other classes don't shift. param is kept for
    // InstallClass, which refuses the slot unless the old class has reset it to null.
    frameClass = {.proc = nullptr, .param = frameClass.param, .flags = 0, .isDestroying = false};
}

static void InstallClass(Frame * frame, u32 index, FrameProc proc, u32 flags) {
    DestroyClass(frame, index);
    FrameClass & frameClass = frame->classes[index];
    if (frame->isTearingDown || !VERIFY(!frameClass.param) || !proc) return;
    RegisterProc(proc);
    // RegisterProc may have sent FrameMsgClassInit, whose handler can destroy the frame.
    if (frame->isTearingDown) return;
    frameClass.proc = proc;
    frameClass.flags = (flags & ~FRAME_CLASS_DISPATCHABLE) | FRAME_CLASS_DISPATCHABLE;
    SendToClass(frame, index, FrameMsgCreate{nullptr});
}

u32 FrameSubclass(FrameId id, FrameProc proc, u32 classFlags) {
    Frame * frame = FrameFromId(id);
    if (!frame || frame->isTearingDown) return 0;
    const u32 index = frame->classes.Count();
    frame->classes.Push();
    InstallClass(frame, index, proc, classFlags);
    return index;
}

// A null proc empties the slot but keeps its index, which is the way to drop a class in the middle
// of the stack.
void FrameSetClassProc(FrameId id, u32 classIndex, FrameProc proc, u32 classFlags) {
    Frame * frame = FrameFromId(id);
    if (!frame || frame->isTearingDown || !VERIFY(classIndex < frame->classes.Count())) return;
    InstallClass(frame, classIndex, proc, classFlags);
}

void FrameUnsubclass(FrameId id, u32 classIndex) {
    Frame * frame = FrameFromId(id);
    // Just the top slot can go: callers hold class indexes, and removing a lower one would shift
    // those above it.
    if (!frame || frame->isTearingDown || !VERIFY(classIndex + 1 == frame->classes.Count())) return;
    frame->classes.Pop();
}

void FrameSubclassFlags(FrameId id, FrameProc proc, u32 set, u32 clear) {
    Frame * frame = FrameFromId(id);
    if (!frame || !VERIFY(proc) || !VERIFY(!((set | clear) & FRAME_CLASS_DISPATCHABLE))) return;
    for (u32 index = 0; index < frame->classes.Count(); ++index) {
        FrameClass & frameClass = frame->classes[index];
        // A bit in both masks ends up set. With flags 6, clear 2 and set 8 the result is 12.
        if (frameClass.proc == proc) frameClass.flags = set | (frameClass.flags & ~clear);
    }
}

bool FrameHasClass(FrameId id, FrameProc proc) {
    Frame * frame = FrameFromId(id);
    if (!frame || !proc) return false;
    for (u32 index = 0; index < frame->classes.Count(); ++index)
        if (frame->classes[index].proc == proc) return true;
    return false;
}

// --- dispatch

void FrameDispatch(Frame * frame, u32 id, void * data, const void * type) {
    // One class gets the message, the topmost dispatchable one. Lower classes see it if that class
    // passes it on with FrameCallBaseProc.
    for (u32 index = frame->classes.Count(); index--;)
        if (frame->classes[index].flags & FRAME_CLASS_DISPATCHABLE) {
            CallClass(frame, index, id, data, type);
            return;
        }
}

void FrameCallBaseProc(const FrameMsg & msg) {
    // Also ends calls for messages from SendToProc: their frame is FRAME_NONE, which has no entry.
    Frame * frame = FrameFind(msg.frame);
    // Creation and destruction are sent to every class separately, so passing them on would
    // deliver them twice.
    if (!frame || msg.id == FrameMsgCreate::ID || msg.id == FrameMsgDestroy::ID) return;
    // The stack may have shrunk while the message was handled. From classIndex 2 the search tries
    // 1, then 0.
    for (u32 index = std::min(msg.classIndex, frame->classes.Count()); index--;)
        if (frame->classes[index].flags & FRAME_CLASS_DISPATCHABLE) {
            CallClass(frame, index, msg.id, msg.data, msg.type);
            return;
        }
}

// --- creation

static Frame * CreateWithoutClasses(Frame * parent = nullptr, u32 styles = 0, u32 childCode = 0,
                                    const char16_t * name = nullptr) {
    auto * frame = new Frame;
    frame->styles = styles;
    FrameCacheOnCreate(frame);
    FrameContentOnCreate(frame);
    AssignId(frame);
    ++s_liveFrameCount;
    FrameLinkIntoTree(frame, parent, childCode, name);
    FrameTextOnCreate(frame);
    FrameQueueLayout(frame);
    return frame;
}

// Called when the classes have set the final styles.
static void OnClassStackBuilt(Frame * frame) {
    FrameContentOnClassStackBuilt(frame);
    FrameKeyOnClassStackBuilt(frame);
    FrameMouseOnClassStackBuilt(frame);
    FrameInvalidateParentLayout(frame);
    FrameAddPopup(frame);
    const u32 states = (frame->Has(FRAME_STYLE_HIDDEN) ? u32{FRAME_STATE_HIDDEN} : 0) |
                       (frame->Has(FRAME_STYLE_DISABLED) ? u32{FRAME_STATE_DISABLED} : 0);
    FrameSetStates(frame, states);
}

FrameId FrameCreate(FrameId parentId, u32 styles, u32 childCode, FrameProc proc, FrameParam createParam,
                    const char16_t * name) {
    Frame * parent = FrameFromIdOrRoot(parentId);
    // A parent that is being destroyed gets no new children, as they would hold up its teardown.
    if (!parent || !VERIFY(proc) || parent->Is(FRAME_STATE_DESTROYING)) return FRAME_NONE;
    Frame * frame = CreateWithoutClasses(parent, styles, childCode, name);
    std::vector<FrameParam> params;
    BuildClassStack(frame, proc, createParam, &params);
    // Needs the styles left by the queries, and must come before the classes are created in the
    // frame.
    OnClassStackBuilt(frame);
    CreateClasses(frame, params);
    // From here on FrameDestroy really destroys; requests made earlier were just noted and are
    // carried out below.
    FrameSetStates(frame, FRAME_STATE_CREATED);
    FrameNotify<ChildCreated>(frame);
    if (!frame->IsDestroyed()) FrameSend<FrameMsgCreated>(frame);
    if (frame->isDestroyPending) FrameDestroy(frame);
    return frame->IsDestroyed() ? FRAME_NONE : frame->id;
}

void FrameMakeRoot() {
    s_root = CreateWithoutClasses();
    FrameSetStates(s_root, FRAME_STATE_CREATED);
}

// --- destruction

static void DestroyChildren(Frame * frame) {
    // The list is fetched beforehand because destroying a child changes the tree. A child that is
    // already gone when its turn comes is skipped by FrameDestroy.
    const FrameList children = FrameGetChildren(frame);
    for (auto child = children.rbegin(); child != children.rend(); ++child) FrameDestroy(*child);
}

static void TearDown(Frame * frame) {
    frame->isTearingDown = true;
    FrameRemovePopup(frame);
    // From the top down, while the id is still valid, so that a class can use the frame and the
    // classes below it as it goes.
    for (u32 index = frame->classes.Count(); index--;) DestroyClass(frame, index);

    frame->isDestroyed = true;
    s_frames[frame->id] = nullptr;
    s_destroyedFrames.push_back(frame);
    FrameUnlinkFromTree(frame);
    while (FrameSubscription * subscription = frame->subscriptions.Head()) delete subscription;
    FrameKeyOnDestroy(frame);
    FrameMouseOnDestroy(frame);
    FrameTextOnDestroy(frame);
    FrameTipOnDestroy(frame);
    FrameTimerOnDestroy(frame);
    frame->layoutLink.Unlink();
    FrameTitleOnDestroy(frame);
    FrameCursorOnDestroy(frame);
    FrameContentOnDestroy(frame);
    FrameCacheOnDestroy(frame);
    if (frame == s_root) s_root = nullptr;
    if (!--s_liveFrameCount) ShutDownProcs();
}

// If the frame, or a frame in it, is still being created, this only sets isDestroyPending: the classes must be
// complete before they can be destroyed.
void FrameDestroy(Frame * frame) {
    if (frame->isTearingDown) return;
    if (!frame->Is(FRAME_STATE_CREATED)) {
        frame->isDestroyPending = true;
        return;
    }
    if (!frame->Is(FRAME_STATE_DESTROYING)) {
        // This state also ensures that the parent is notified once, even if a pending destruction
        // calls this function again.
        FrameSetStates(frame, FRAME_STATE_DESTROYING);
        FrameNotify<ChildDestroying>(frame);
        if (frame->isTearingDown) return;
    }
    DestroyChildren(frame);
    if (frame->isTearingDown) return;
    // A child still in creation holds the frame back. When FrameCreate finishes that child, it
    // destroys it, and the code below then calls FrameDestroy for this waiting parent.
    if (!frame->children.IsEmpty()) {
        frame->isDestroyPending = true;
        return;
    }
    // Read first, since TearDown unlinks the frame from the tree.
    Frame * parent = frame->parent;
    TearDown(frame);
    if (parent && parent->isDestroyPending)
        FrameDestroy(parent);
    else if (parent && !parent->Is(FRAME_STATE_DESTROYING))
        FrameInvalidateParentLayout(frame);
}

// An id whose frame is already gone is accepted silently, so destroying twice does no harm.
void FrameDestroy(FrameId id) {
    if (!VERIFY(id)) return;
    if (Frame * frame = FrameFind(id)) FrameDestroy(frame);
}

void FrameDestroyChildren(FrameId id) {
    if (Frame * frame = FrameFromId(id)) DestroyChildren(frame);
}

// The frame is asked first, then ChildClosing is sent, and either answer can refuse. The result is
// whether the frame is gone: true for an unknown id, false if the destruction had to be put off.
bool FrameClose(FrameId id) {
    Frame * frame = FrameFromId(id);
    if (!frame) return true;
    bool isRefused = FrameSend<FrameMsgClose>(frame).isRefused;
    if (!isRefused && !frame->IsDestroyed()) isRefused = FrameNotify<ChildClosing>(frame).isRefused;
    if (!isRefused && !frame->IsDestroyed()) FrameDestroy(frame);
    return frame->IsDestroyed();
}

bool FrameIsDestroying(FrameId id) {
    const Frame * frame = FrameFromId(id);
    return frame && frame->Is(FRAME_STATE_DESTROYING);
}
