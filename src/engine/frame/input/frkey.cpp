// Whom a key is for. One frame has the focus; others may have registered for a key. The best of them gets the press,
// and also its release, wherever the focus has gone meanwhile.
#include "engine/event/event.h"
#include "engine/frame/frameint.h"
#include "engine/frame/input/frheld.h"
#include "engine/frame/input/frunused.h"
#include <algorithm>
#include <utility>

static constexpr u32 KEY_CHARS = ~0u;        // registered for all text
static constexpr u32 KEY_REGISTERED = 0x40;  // beside the FrameKeyBits, when it is not the focus alone
static constexpr u32 FIRST_F_KEY = 32, LAST_F_KEY = 43;
static constexpr u32 FIRST_MOUSE_KEY = 110, LAST_MOUSE_KEY = 111;  // the thumb's buttons

struct Registration {
    Frame * frame;
    u32 key;
    u32 flags;
};
struct Held {  // a press that a frame has got
    Frame * frame;
    u32 key;
    u32 sent;  // what it got
};
struct Modal {
    Frame * frame;
    Frame * focus;  // who had it before
};

struct KeyMap {
    u32 keys[OS_KEYS];
    KeyMap() {
        for (u32 key = 0; key < OS_KEYS; ++key) keys[key] = key;
    }
};

static std::vector<Registration> s_registrations;  // in the order in which they came
static std::vector<Held> s_held;
static std::vector<Modal> s_modals;  // the upper one is the last
static bool s_isDown[OS_KEYS];
static Frame * s_focus;
static KeyMap s_map;
static u32 s_language;  // of the input method

static struct {  // where the last key went, and with it the text that it makes
    u32 key = OS_KEYS;
    const Frame * frame = nullptr;
} s_last;

// --- the focus

// A hidden one does not count, or the player would be left without keys.
static bool IsOutsideOfModal(const Frame * frame) {
    for (auto modal = s_modals.rbegin(); modal != s_modals.rend(); ++modal)
        if (FrameIsVisible(modal->frame)) return !FrameIsDescendant(modal->frame, frame);
    return false;
}

bool FrameIsCovered(Frame * frame) {
    return std::any_of(s_modals.begin(), s_modals.end(), [&](const Modal & modal) {
        return FrameIsVisible(modal.frame) && !FrameIsDescendant(modal.frame, frame) &&
               FrameCacheGetDrawOrder(modal.frame) >= FrameCacheGetDrawOrder(frame);
    });
}

static bool CanHaveKeys(const Frame * frame, u32 flags = 0) {
    return frame && FrameIsVisible(frame) && FrameIsEnabledInTree(frame) &&
           (frame == s_focus || (flags & FRAME_KEY_DURING_MODAL) || !IsOutsideOfModal(frame));
}

bool FrameGiveFocus(Frame * frame) {
    return (!frame || FrameIsVisible(frame)) &&
           FrameTransferFocus<FrameMsgFocus>(&s_focus, frame, FRAME_STATE_FOCUS);
}

bool FrameSetFocus(FrameId id) {
    Frame * frame = id ? FrameFromId(id) : nullptr;
    return (frame || !id) && FrameGiveFocus(frame);
}

FrameId FrameGetFocus() { return s_focus ? s_focus->id : FRAME_NONE; }

// --- registrations

void FrameRegisterKey(FrameId id, u32 key, FrameKeyBits flags) {
    Frame * frame = FrameFromId(id);
    if (!frame || frame->isDying) return;
    const auto isMine = [&](const Registration & entry) { return entry.frame == frame && entry.key == key; };
    for (const Registration & entry : s_registrations)
        if (isMine(entry) &&
            (entry.flags == (flags | KEY_REGISTERED) || (entry.flags & FRAME_KEY_ANY_MODIFIERS)))
            return;
    if (flags & FRAME_KEY_ANY_MODIFIERS) std::erase_if(s_registrations, isMine);
    s_registrations.push_back({frame, key, flags | KEY_REGISTERED});
}

void FrameUnregisterKey(FrameId id, u32 key, FrameKeyBits flags) {
    const Frame * frame = FrameFromId(id);
    std::erase_if(s_registrations, [&](const Registration & entry) {
        return entry.frame == frame && entry.key == key && entry.flags == (flags | KEY_REGISTERED);
    });
}

void FrameUnregisterKeys(FrameId id) {
    const Frame * frame = FrameFromId(id);
    std::erase_if(s_registrations,
                  [&](const Registration & entry) { return entry.frame == frame && entry.key != KEY_CHARS; });
}

void FrameUnregisterChars(FrameId id) {
    const Frame * frame = FrameFromId(id);
    std::erase_if(s_registrations,
                  [&](const Registration & entry) { return entry.frame == frame && entry.key == KEY_CHARS; });
}

void FrameRegisterChars(FrameId id, FrameKeyBits flags) {
    Frame * frame = FrameFromId(id);
    if (!frame || frame->isDying) return;
    FrameUnregisterChars(id);
    s_registrations.push_back({frame, KEY_CHARS, flags});
}

// --- the best of those who want a key

struct Target {
    Frame * frame = nullptr;
    u32 flags = 0;
    u32 sent = 0;
    u32 modifiers = 0;  // that come with it
};

static Frame * WindowOf(Frame * frame) {
    while (frame->parent && !frame->IsOnTop()) frame = frame->parent;
    return frame;
}

// Who writes has no use for these.
static bool WritesNothing(u32 key) {
    return (key >= FIRST_F_KEY && key <= LAST_F_KEY) || (key >= FIRST_MOUSE_KEY && key <= LAST_MOUSE_KEY);
}

static bool IsBetter(const Target & current, const Target & other, u32 key) {
    if (!CanHaveKeys(other.frame, other.flags)) return false;
    if (!CanHaveKeys(current.frame, current.flags)) return true;
    // Escape closes what lies uppermost, also before a button below that asks to be told first.
    if (key == OS_KEY_ESCAPE && current.flags & other.flags & KEY_REGISTERED) {
        Frame *ours = WindowOf(current.frame), *theirs = WindowOf(other.frame);
        if (ours != theirs) return FrameCacheGetDrawOrder(theirs) > FrameCacheGetDrawOrder(ours);
    }
    const u32 differ = current.flags ^ other.flags;
    if (WritesNothing(key) && (differ & KEY_REGISTERED)) return other.flags & KEY_REGISTERED;
    if (differ & FRAME_KEY_PRIORITY) return other.flags & FRAME_KEY_PRIORITY;
    if (current.frame == s_focus) return false;
    if (other.frame == s_focus) return true;
    if (differ & FRAME_KEY_ANY_MODIFIERS) return current.flags & FRAME_KEY_ANY_MODIFIERS;
    return FrameCacheGetDrawOrder(other.frame) > FrameCacheGetDrawOrder(current.frame);
}

static bool FitsModifiers(const Registration & entry, u32 modifiers) {
    if (entry.flags & FRAME_KEY_ANY_MODIFIERS) return true;
    const u32 wanted =
        (entry.flags & FRAME_KEY_ALT || entry.key == OS_KEY_ALT ? FRAME_MODIFIER_ALT : 0) |
        (entry.flags & FRAME_KEY_CTRL || entry.key == OS_KEY_CTRL || entry.key == OS_KEY_RIGHT_CTRL
             ? FRAME_MODIFIER_CTRL
             : 0) |
        (entry.flags & FRAME_KEY_SHIFT || entry.key == OS_KEY_SHIFT ? FRAME_MODIFIER_SHIFT : 0);
    return wanted == modifiers;
}

// Enter presses a window's button before it reaches a field there, but not while the player writes in another one. An open
// list gets it all the same, as it gets the arrows.
static bool IsForElsewhere(const Registration & entry) {
    return (entry.key == OS_KEY_ENTER || entry.key == OS_KEY_PAD_ENTER) && s_focus &&
           WindowOf(entry.frame) != WindowOf(s_focus) && !entry.frame->Has(FRAME_STYLE_EPHEMERAL);
}

// `wanted` is what frames registered for, `key` the one that went down.
static Target BestOf(u32 wanted, u32 key, u32 modifiers) {
    Target best;
    for (const Registration & entry : s_registrations) {
        if (entry.key != wanted || (wanted != KEY_CHARS && !FitsModifiers(entry, modifiers))) continue;
        const u32 without = IsForElsewhere(entry) ? u32{FRAME_KEY_PRIORITY} : 0;
        const Target target = {entry.frame, entry.flags & ~without, wanted, modifiers};
        if (IsBetter(best, target, key)) best = target;
    }
    return best;
}

// Ctrl that the player has given to an action is not held for it.
static u32 OwnModifier(u32 key) {
    return key <= OS_KEY_SHIFT ? 1u << key : key == OS_KEY_RIGHT_CTRL ? u32{FRAME_MODIFIER_CTRL} : 0;
}

static Target FindTarget(const EventKey & event, Frame * focus) {
    Target target = {focus, 0, event.key, event.modifiers};
    const Target registered = BestOf(event.key, event.key, event.modifiers);
    if (IsBetter(target, registered, event.key)) target = registered;
    const u32 action = event.key < OS_KEYS ? s_map.keys[event.key] : event.key;
    if (action != event.key) {
        Target bound = BestOf(action, event.key, event.modifiers & ~OwnModifier(event.key));
        // Else nobody could write a letter, or delete one, with a key that the player has given to such an action.
        const bool isForText = event.key >= OS_KEY_BACKSPACE && event.key <= OS_KEY_UP;
        if (isForText || OsKeyToChar(event.key) >= u' ') bound.flags &= ~u32{FRAME_KEY_PRIORITY};
        if (IsBetter(target, bound, event.key)) target = bound;
    }
    return target;
}

// --- presses and releases

static void Press(const EventKey & event, const Target & target) {
    if (!event.repeat) s_last = {event.key, target.frame};
    if (!CanHaveKeys(target.frame, target.flags)) return;
    if (event.repeat && target.frame != s_focus && !(target.flags & FRAME_KEY_REPEAT)) return;
    if (!event.repeat) s_held.push_back({target.frame, event.key, target.sent});
    FrameSend<FrameMsgKeyDown>(target.frame, {{target.sent, event.repeat != 0, target.modifiers}});
}

bool FrameOwnsKeyPress(FrameId id, u32 key) {
    return std::any_of(s_held.begin(), s_held.end(),
                       [&](const Held & held) { return held.frame->id == id && held.sent == key; });
}

bool FrameIsKeyDown(u32 key) { return VERIFY(key < OS_KEYS) && s_isDown[key]; }

bool FrameTakeOverKeyPress(FrameId id, u32 action) {
    Frame * frame = FrameFind(id);
    for (u32 key = 0; frame && key < OS_KEYS; ++key) {
        const auto isHeld = [=](const Held & held) { return held.key == key; };
        if (s_isDown[key] && s_map.keys[key] == action && std::ranges::none_of(s_held, isHeld))
            s_held.push_back({frame, key, action});
    }
    return FrameOwnsKeyPress(id, action);
}

void FramePressKey(const EventKey & event) {
    if (event.key >= OS_KEYS) return;
    if (event.key == OS_KEY_ESCAPE && FrameMouseEscape()) return;
    if (!event.repeat && std::exchange(s_isDown[event.key], true)) return;
    Press(event, FindTarget(event, s_focus));
}

void FrameForwardKey(FrameId id, const FrameKey & key) {
    if (!id || id != FrameGetFocus() || key.key >= OS_KEYS || key.key == OS_KEY_TAB) return;
    const EventKey event = {key.key, key.isRepeat, key.modifiers};
    const Target target = FindTarget(event, nullptr);
    if (target.frame && target.frame != s_focus) Press(event, target);
}

template <class Predicate>
static void Release(Predicate isMeant, u32 modifiers) {
    for (;;) {  // a handler may press and release others
        const auto at = std::find_if(s_held.begin(), s_held.end(), isMeant);
        if (at == s_held.end()) return;
        const Held held = *at;
        s_held.erase(at);
        FrameSend<FrameMsgKeyUp>(held.frame, {{held.sent, false, modifiers}});
    }
}

void FrameReleaseKey(const EventKey & event) {
    if (event.key >= OS_KEYS || !std::exchange(s_isDown[event.key], false)) return;
    Release([&](const Held & held) { return held.key == event.key; }, event.modifiers);
}

static void OnKeyDown(const EventHdr *, const void * data) {
    FramePressKey(*static_cast<const EventKey *>(data));
}
static void OnKeyUp(const EventHdr *, const void * data) {
    FrameReleaseKey(*static_cast<const EventKey *>(data));
}

// --- text

static void TellChar(Frame * frame, const EventChar & event) {
    FrameSend<FrameMsgChar>(frame,
                            {static_cast<char16_t>(event.character), event.repeat != 0, event.modifiers});
}

// The key that opened the chat does not also write into it.
static bool WentElsewhere() {
    return s_last.key < OS_KEYS && s_isDown[s_last.key] && s_last.frame != s_focus;
}

static void OnChar(const EventHdr *, const void * data) {
    const auto & event = *static_cast<const EventChar *>(data);
    const Target target = BestOf(KEY_CHARS, KEY_CHARS, 0);
    if (target.frame) {
        if (!event.repeat || (target.flags & FRAME_KEY_REPEAT)) TellChar(target.frame, event);
        return;
    }
    if (CanHaveKeys(s_focus) && !WentElsewhere()) TellChar(s_focus, event);
}

// --- the input method speaks to the focus

template <class M>
static void TellFocus(M msg = {}) {
    if (CanHaveKeys(s_focus)) FrameSend<M>(s_focus, msg);
}

static void OnImeChar(const EventHdr *, const void * data) {
    if (CanHaveKeys(s_focus)) TellChar(s_focus, *static_cast<const EventChar *>(data));
}
static void OnImeStatus(const EventHdr *, const void * data) {
    const auto & event = *static_cast<const EventWords *>(data);
    TellFocus<FrameMsgInputLanguage>({{event.words[1], event.words[2]}});
    const u32 before = std::exchange(s_language, event.words[2]);
    if (before != s_language) FrameBroadcastSystem<FrameMsgImeStatus>({before, event.words[2]});
}
static void OnCandidates(const EventHdr * hdr, const void * data) {
    const auto * list = static_cast<const ImeCandidateList *>(data);
    if (hdr->id == EVENT_IME_CANDIDATES_OPEN)
        TellFocus<FrameMsgCandidatesOpen>({list});
    else
        TellFocus<FrameMsgCandidates>({list});
}
static void OnCandidatesClose(const EventHdr *, const void *) { TellFocus<FrameMsgCandidatesClose>(); }
static void OnReading(const EventHdr *, const void * data) {
    const auto * reading = static_cast<const ImeReadingString *>(data);
    if (reading->characters)
        TellFocus<FrameMsgReading>({reading});
    else
        TellFocus<FrameMsgReadingClose>();
}
static void OnReadingClose(const EventHdr *, const void *) { TellFocus<FrameMsgReadingClose>(); }
static void OnImeReserved(const EventHdr *, const void * data) {
    TellFocus<FrameMsgImeReserved>({*static_cast<const EventWords *>(data)});
}
static void OnComposition(const EventHdr *, const void * data) {
    const auto * event = static_cast<const EventComposition *>(data);
    const ImeComposition & composition = event->composition;
    const auto * text = reinterpret_cast<const char16_t *>(event + 1);
    const u8 * runs = reinterpret_cast<const u8 *>(text) + composition.textBytes;
    TellFocus<FrameMsgComposition>({composition, text, composition.textBytes / u32{sizeof(char16_t)},
                                    composition.runBytes ? runs : nullptr, composition.runBytes});
}

static constexpr struct {
    u32 id;
    EventHandlerProc handler;
} HANDLERS[] = {
    {EVENT_CHAR, OnChar},
    {EVENT_IME_CANDIDATES_CHANGE, OnCandidates},
    {EVENT_IME_CANDIDATES_CLOSE, OnCandidatesClose},
    {EVENT_IME_CANDIDATES_OPEN, OnCandidates},
    {EVENT_IME_CHAR, OnImeChar},
    {EVENT_IME_STATUS, OnImeStatus},
    {EVENT_IME_READING, OnReading},
    {EVENT_IME_READING_CLOSE, OnReadingClose},
    {EVENT_IME_RESERVED, OnImeReserved},
    {EVENT_IME_COMPOSITION, OnComposition},
    {EVENT_KEY_DOWN, OnKeyDown},
    {EVENT_KEY_UP, OnKeyUp},
};

void FrameInputInit() {
    for (const auto & entry : HANDLERS) EventSetHandler(entry.id, entry.handler);
    std::fill(std::begin(s_isDown), std::end(s_isDown), false);
    s_last = {};
    FrameMouseInit();
}

void FrameInputShutdown() {
    for (const auto & entry : HANDLERS) EventRemoveHandler(entry.id, entry.handler);
    FrameMouseShutdown();
}

// --- the player's key map

void FrameSetKeyRemap(u32 count, const u32 * keyMap) {
    if (!VERIFY(count == OS_KEYS && keyMap)) return;
    std::copy_n(keyMap, OS_KEYS, s_map.keys);
    FrameBroadcastSystem<FrameMsgKeyRemap>();
}

void FrameGetKeyRemap(u32 count, u32 * keyMap) {
    if (VERIFY(count == OS_KEYS && keyMap)) std::copy_n(s_map.keys, OS_KEYS, keyMap);
}

bool FrameKeyRemapEnum(u32 key, u32 * enumIndex, u32 * osKey) {
    if (!VERIFY(enumIndex && osKey)) return false;
    while (*enumIndex < OS_KEYS) {
        *osKey = (*enumIndex)++;
        if (s_map.keys[*osKey] == key) return true;
    }
    return false;
}

// --- what becomes of a frame

void FrameKeyOnClassStack(Frame * frame) {
    if (!frame->Has(FRAME_STYLE_MODAL)) return;
    s_modals.push_back({frame, s_focus});
    FrameGiveFocus(nullptr);
    FrameBroadcast(ModalOpened{});
}

void FrameKeyOnState(Frame * frame, u32 changed) {
    if ((changed & FRAME_STATES_INVISIBLE) && s_focus && !FrameIsVisible(s_focus)) FrameGiveFocus(nullptr);
    if ((changed & FRAME_STATE_DISABLED) && frame->Is(FRAME_STATE_DISABLED))
        Release([&](const Held & held) { return held.frame == frame; }, 0);
}

// The modal frame above gets what this one kept: it had taken the focus out of this one. Who took the focus meanwhile,
// as a screen that opens at this one's answer, keeps it.
static void EndModal(const Frame * frame) {
    const auto at = std::find_if(s_modals.begin(), s_modals.end(),
                                 [&](const Modal & modal) { return modal.frame == frame; });
    if (!VERIFY(at != s_modals.end())) return;
    Frame * focus = at->focus;
    const auto above = s_modals.erase(at);
    if (above != s_modals.end())
        above->focus = focus;
    else if (!s_focus)
        FrameGiveFocus(focus);
}

void FrameKeyOnDestroy(Frame * frame) {
    for (Modal & modal : s_modals)
        if (modal.focus == frame) modal.focus = nullptr;
    std::erase_if(s_registrations, [&](const Registration & entry) { return entry.frame == frame; });
    std::erase_if(s_held, [&](const Held & held) { return held.frame == frame; });
    if (s_last.frame == frame) s_last.frame = nullptr;
    if (s_focus == frame) s_focus = nullptr;
    if (frame->Has(FRAME_STYLE_MODAL)) EndModal(frame);
}
