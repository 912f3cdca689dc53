// Frames come and go, and their stacks of classes.
#include "base/rtl/str.h"
#include "engine/frame/frameint.h"
#include <algorithm>
#include <utility>

static constexpr u32 MOST_CLASSES = 64;  // a longer chain of bases goes in a circle

static TArray<Frame *> s_frames;  // by id; null where none is
static TArray<FrameId> s_freeIds;
static std::vector<Frame *> s_dead;     // since the last step
static u32 s_liveCount;                 // frames whose classes may still be called
static std::vector<FrameProc> s_procs;  // every procedure that a frame ever had, sorted
static Frame * s_root;

FrameClass & FrameClasses::Push() {
    Block * block = &m_first;
    for (u32 index = m_count; index >= BLOCK; index -= BLOCK) {
        if (!block->next) block->next = std::make_unique<Block>();
        block = block->next.get();
    }
    return block->classes[m_count++ % BLOCK];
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

bool FrameIsValid(FrameId frame) { return FrameFind(frame) != nullptr; }

static void TakeId(Frame * frame) {
    if (s_frames.IsEmpty()) s_frames.Add(nullptr);  // FRAME_NONE
    frame->id = s_freeIds.IsEmpty() ? static_cast<FrameId>(s_frames.Add(nullptr)) : s_freeIds.Pop();
    s_frames[frame->id] = frame;
}

void FrameRecycleIds() {
    for (Frame * frame : s_dead) {
        s_freeIds.Add(frame->id);
        delete frame;
    }
    s_dead.clear();
}

// --- classes

static void CallClass(Frame * frame, u32 index, u32 id, void * data, const void * type) {
    FrameClass & entry = frame->classes[index];
    entry.proc({frame->id, id, frame->styles, entry.flags, index, &entry.param, data, type});
}

template <class M>
static void TellClass(Frame * frame, u32 index, M msg) {
    CallClass(frame, index, M::ID, &msg, &FRAME_MSG_TYPE<M>);
}

template <class M>
static void TellProc(FrameProc proc, M * msg) {  // there is no frame, or not yet
    proc({FRAME_NONE, M::ID, 0, 0, 0, nullptr, msg, &FRAME_MSG_TYPE<M>});
}

static void RegisterProc(FrameProc proc) {
    const auto at = std::lower_bound(s_procs.begin(), s_procs.end(), proc, std::less<>());
    if (at != s_procs.end() && *at == proc) return;
    s_procs.insert(at, proc);
    FrameMsgClassInit msg;
    TellProc(proc, &msg);
}

static void ShutDownProcs() {
    while (!s_procs.empty()) {
        const FrameProc proc = s_procs.back();
        s_procs.pop_back();
        FrameMsgClassShutdown msg;
        TellProc(proc, &msg);
    }
}

static void BuildStack(Frame * frame, FrameProc proc, FrameParam createParam,
                       std::vector<FrameParam> * params) {
    std::vector<FrameClass> stack;  // the top class first
    u32 flags = 0;
    while (proc && VERIFY(stack.size() < MOST_CLASSES)) {
        RegisterProc(proc);
        stack.push_back({proc, 0, flags});
        params->push_back(createParam);
        FrameMsgClassQuery query = {frame->parent ? frame->parent->id : FRAME_NONE,
                                    &frame->styles,
                                    createParam,
                                    nullptr,
                                    0,
                                    createParam};
        TellProc(proc, &query);
        if (!VERIFY(query.baseProc != proc)) break;
        proc = query.baseProc;
        createParam = query.baseParam;
        flags = VERIFY(!(query.baseFlags & FRAME_CLASS_DISPATCHABLE)) ? query.baseFlags : 0;
    }
    for (auto entry = stack.rbegin(); entry != stack.rend(); ++entry) frame->classes.Push() = *entry;
    std::reverse(params->begin(), params->end());
}

// Each class is complete before the next one is made. One of them may put further classes on top, which are then
// complete already.
static void CreateClasses(Frame * frame, const std::vector<FrameParam> & params) {
    for (u32 index = 0; index < params.size() && index < frame->classes.Count(); ++index) {
        if (!frame->classes[index].proc) continue;
        frame->classes[index].flags |= FRAME_CLASS_DISPATCHABLE;
        TellClass(frame, index, FrameMsgCreate{params[index]});
    }
}

static void DestroyClass(Frame * frame, u32 index) {
    FrameClass & entry = frame->classes[index];
    if (!entry.proc || entry.isEnding) return;
    entry.isEnding = true;
    TellClass(frame, index, FrameMsgDestroy{});
    entry = {nullptr, entry.param, 0, false};
}

static void InstallClass(Frame * frame, u32 index, FrameProc proc, u32 flags) {
    DestroyClass(frame, index);
    FrameClass & entry = frame->classes[index];
    if (frame->isDying || !VERIFY(!entry.param) || !proc) return;
    RegisterProc(proc);
    if (frame->isDying) return;
    entry.proc = proc;
    entry.flags = (flags & ~FRAME_CLASS_DISPATCHABLE) | FRAME_CLASS_DISPATCHABLE;
    TellClass(frame, index, FrameMsgCreate{nullptr});
}

u32 FrameSubclass(FrameId id, FrameProc proc, u32 classFlags) {
    Frame * frame = FrameFromId(id);
    if (!frame || frame->isDying) return 0;
    const u32 index = frame->classes.Count();
    frame->classes.Push();
    InstallClass(frame, index, proc, classFlags);
    return index;
}

void FrameSetClassProc(FrameId id, u32 classIndex, FrameProc proc, u32 classFlags) {
    Frame * frame = FrameFromId(id);
    if (!frame || frame->isDying || !VERIFY(classIndex < frame->classes.Count())) return;
    InstallClass(frame, classIndex, proc, classFlags);
}

void FrameUnsubclass(FrameId id, u32 classIndex) {
    Frame * frame = FrameFromId(id);
    if (!frame || frame->isDying || !VERIFY(classIndex + 1 == frame->classes.Count())) return;
    frame->classes.Pop();
}

void FrameSubclassFlags(FrameId id, FrameProc proc, u32 set, u32 clear) {
    Frame * frame = FrameFromId(id);
    if (!frame || !VERIFY(proc) || !VERIFY(!((set | clear) & FRAME_CLASS_DISPATCHABLE))) return;
    for (u32 index = 0; index < frame->classes.Count(); ++index) {
        FrameClass & entry = frame->classes[index];
        if (entry.proc == proc) entry.flags = set | (entry.flags & ~clear);
    }
}

bool FrameHasClass(FrameId id, FrameProc proc) {
    Frame * frame = FrameFromId(id);
    if (!frame || !proc) return false;
    for (u32 index = 0; index < frame->classes.Count(); ++index)
        if (frame->classes[index].proc == proc) return true;
    return false;
}

// --- messages within a frame

void FrameDispatch(Frame * frame, u32 id, void * data, const void * type) {
    for (u32 index = frame->classes.Count(); index--;)
        if (frame->classes[index].flags & FRAME_CLASS_DISPATCHABLE) {
            CallClass(frame, index, id, data, type);
            return;
        }
}

void FrameCallBaseProc(const FrameMsg & msg) {
    Frame * frame = FrameFind(msg.frame);
    if (!frame || msg.id == FrameMsgCreate::ID || msg.id == FrameMsgDestroy::ID) return;
    for (u32 index = std::min(msg.classIndex, frame->classes.Count()); index--;)
        if (frame->classes[index].flags & FRAME_CLASS_DISPATCHABLE) {
            CallClass(frame, index, msg.id, msg.data, msg.type);
            return;
        }
}

// --- birth

static Frame * MakeRecord(Frame * parent, u32 styles, u32 childCode, const char16_t * name) {
    auto * frame = new Frame;
    frame->styles = styles;
    FrameCacheOnCreate(frame);
    FrameContentOnCreate(frame);
    TakeId(frame);
    ++s_liveCount;
    FrameLinkIntoTree(frame, parent, childCode, name);
    FrameTextOnCreate(frame);
    FrameQueueLayout(frame);
    return frame;
}

// The parts learn what the classes made of the styles.
static void ClassesAreKnown(Frame * frame) {
    FrameContentOnClassStack(frame);
    FrameKeyOnClassStack(frame);
    FrameMouseOnClassStack(frame);
    FrameQueueParent(frame);
    FrameRaiseNew(frame);
    const u32 states = (frame->Has(FRAME_STYLE_HIDDEN) ? u32{FRAME_STATE_HIDDEN} : 0) |
                       (frame->Has(FRAME_STYLE_DISABLED) ? u32{FRAME_STATE_DISABLED} : 0);
    FrameChangeState(frame, states, 0);
}

FrameId FrameCreate(FrameId parentId, u32 styles, u32 childCode, FrameProc proc, FrameParam createParam,
                    const char16_t * name) {
    Frame * parent = FrameFromIdOrRoot(parentId);
    if (!parent || !VERIFY(proc) || parent->Is(FRAME_STATE_DESTROYING)) return FRAME_NONE;
    Frame * frame = MakeRecord(parent, styles, childCode, name);
    std::vector<FrameParam> params;
    BuildStack(frame, proc, createParam, &params);
    ClassesAreKnown(frame);
    CreateClasses(frame, params);
    FrameChangeState(frame, FRAME_STATE_CREATED, 0);
    FrameNotify<ChildCreated>(frame);
    if (!frame->IsDead()) FrameSend<FrameMsgCreated>(frame);
    if (frame->isDoomed) FrameDestroyRecord(frame);
    return frame->IsDead() ? FRAME_NONE : frame->id;
}

void FrameMakeRoot() {
    s_root = MakeRecord(nullptr, 0, 0, nullptr);
    FrameChangeState(s_root, FRAME_STATE_CREATED, 0);
}

// --- death

static void DestroyChildren(Frame * frame) {
    const FrameList children = FrameGetChildren(frame);
    for (auto child = children.rbegin(); child != children.rend(); ++child) FrameDestroyRecord(*child);
}

static void Kill(Frame * frame) {
    frame->isDying = true;
    FrameLower(frame);
    for (u32 index = frame->classes.Count(); index--;) DestroyClass(frame, index);

    frame->isDead = true;
    s_frames[frame->id] = nullptr;
    s_dead.push_back(frame);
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
    if (!--s_liveCount) ShutDownProcs();
}

// A frame that is being created cannot go before its classes are complete, and those around it wait for it.
void FrameDestroyRecord(Frame * frame) {
    if (frame->isDying) return;
    if (!frame->Is(FRAME_STATE_CREATED)) {
        frame->isDoomed = true;
        return;
    }
    if (!frame->Is(FRAME_STATE_DESTROYING)) {
        FrameChangeState(frame, FRAME_STATE_DESTROYING, 0);
        FrameNotify<ChildDestroying>(frame);
        if (frame->isDying) return;
    }
    DestroyChildren(frame);
    if (frame->isDying) return;
    if (!frame->children.IsEmpty()) {
        frame->isDoomed = true;
        return;
    }
    Frame * parent = frame->parent;
    Kill(frame);
    if (parent && parent->isDoomed)
        FrameDestroyRecord(parent);
    else if (parent && !parent->Is(FRAME_STATE_DESTROYING))
        FrameQueueParent(frame);
}

void FrameDestroy(FrameId id) {
    if (!VERIFY(id)) return;
    if (Frame * frame = FrameFind(id)) FrameDestroyRecord(frame);
}

void FrameDestroyChildren(FrameId id) {
    if (Frame * frame = FrameFromId(id)) DestroyChildren(frame);
}

bool FrameClose(FrameId id) {
    Frame * frame = FrameFromId(id);
    if (!frame) return true;
    bool isRefused = FrameSend<FrameMsgClose>(frame).isRefused;
    if (!isRefused && !frame->IsDead()) isRefused = FrameNotify<ChildClosing>(frame).isRefused;
    if (!isRefused && !frame->IsDead()) FrameDestroyRecord(frame);
    return frame->IsDead();
}

bool FrameIsDestroying(FrameId id) {
    const Frame * frame = FrameFromId(id);
    return frame && frame->Is(FRAME_STATE_DESTROYING);
}
