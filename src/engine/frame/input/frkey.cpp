// Finds the frame for each key press: the one with the keyboard focus, or one that has registered for the key. This
// frame also receives the release, even if the focus has changed.
#include "engine/event/event.h"
#include "engine/frame/frameint.h"
#include "engine/frame/input/frheld.h"
#include "engine/frame/input/frunused.h"
#include <algorithm>
#include <utility>

static constexpr u32 KEY_ANY_CHAR = ~0u;  // key of registrations for all typed characters
// Extra flag beside the FrameKeyBits; the focused frame alone does not have it.
static constexpr u32 KEY_REGISTERED = 0x40;
static constexpr u32 FIRST_F_KEY = 32, LAST_F_KEY = 43;
static constexpr u32 FIRST_MOUSE_KEY = 110, LAST_MOUSE_KEY = 111;  // the thumb buttons

struct Registration {
    Frame * frame;
    u32 key;
    u32 flags;
};
struct KeyPress {  // a press that a frame has received
    Frame * frame;
    u32 key;
    u32 sentKey;  // what the frame received: the key, or the action that is bound to it
};
struct ModalEntry {
    Frame * frame;
    Frame * previousFocus;  // keyboard focus before the modal frame opened
};

struct KeyMap {
    u32 keys[OS_KEYS];
    KeyMap() {
        for (u32 key = 0; key < OS_KEYS; ++key) keys[key] = key;
    }
};

static std::vector<Registration> s_registrations;  // oldest first
static std::vector<KeyPress> s_heldKeys;
static std::vector<ModalEntry> s_modals;  // topmost last
static bool s_isKeyDown[OS_KEYS];
static Frame * s_focus;
static KeyMap s_keyMap;
static u32 s_inputLanguage;  // flags of the input method

static struct {  // the last pressed key and its receiver, which also gets the typed character
    u32 key = OS_KEYS;
    const Frame * frame = nullptr;
} s_lastPress;

// --- keyboard focus

// Only the topmost visible modal frame counts. If a hidden one did, the player could not press any key.
static bool IsBlockedByTopModal(const Frame * frame) {
    for (auto modal = s_modals.rbegin(); modal != s_modals.rend(); ++modal)
        if (FrameIsVisible(modal->frame)) return !FrameIsDescendant(modal->frame, frame);
    return false;
}

bool FrameIsBlockedByModal(Frame * frame) {
    return std::any_of(s_modals.begin(), s_modals.end(), [&](const ModalEntry & modal) {
        return FrameIsVisible(modal.frame) && !FrameIsDescendant(modal.frame, frame) &&
               FrameCacheGetDrawOrder(modal.frame) >= FrameCacheGetDrawOrder(frame);
    });
}

static bool CanReceiveKeys(const Frame * frame, u32 flags = 0) {
    return frame && FrameIsVisible(frame) && FrameIsEnabledInTree(frame) &&
           (frame == s_focus || (flags & FRAME_KEY_DURING_MODAL) || !IsBlockedByTopModal(frame));
}

bool FrameSetFocus(Frame * frame) {
    return (!frame || FrameIsVisible(frame)) &&
           FrameTransferFocus<FrameMsgFocus>(&s_focus, frame, FRAME_STATE_FOCUS);
}

bool FrameSetFocus(FrameId id) {
    Frame * frame = id ? FrameFromId(id) : nullptr;
    return (frame || !id) && FrameSetFocus(frame);
}

FrameId FrameGetFocus() { return s_focus ? s_focus->id : FRAME_NONE; }

// --- registrations

void FrameRegisterKey(FrameId id, u32 key, FrameKeyBits flags) {
    Frame * frame = FrameFromId(id);
    if (!frame || frame->isTearingDown) return;
    const auto isSameKey = [&](const Registration & entry) {
        return entry.frame == frame && entry.key == key;
    };
    for (const Registration & entry : s_registrations)
        if (isSameKey(entry) &&
            (entry.flags == (flags | KEY_REGISTERED) || (entry.flags & FRAME_KEY_ANY_MODIFIERS)))
            return;
    if (flags & FRAME_KEY_ANY_MODIFIERS) std::erase_if(s_registrations, isSameKey);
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
    std::erase_if(s_registrations, [&](const Registration & entry) {
        return entry.frame == frame && entry.key != KEY_ANY_CHAR;
    });
}

void FrameUnregisterChars(FrameId id) {
    const Frame * frame = FrameFromId(id);
    std::erase_if(s_registrations, [&](const Registration & entry) {
        return entry.frame == frame && entry.key == KEY_ANY_CHAR;
    });
}

void FrameRegisterChars(FrameId id, FrameKeyBits flags) {
    Frame * frame = FrameFromId(id);
    if (!frame || frame->isTearingDown) return;
    FrameUnregisterChars(id);
    s_registrations.push_back({frame, KEY_ANY_CHAR, flags});
}

// --- the best receiver of a key

struct KeyTarget {
    Frame * frame = nullptr;
    u32 flags = 0;
    u32 sentKey = 0;
    u32 modifiers = 0;  // modifiers that are sent with the key
};

static Frame * GetWindow(Frame * frame) {
    while (frame->parent && !frame->IsPopupOrOverlay()) frame = frame->parent;
    return frame;
}

// Keys that are never needed for typing.
static bool IsNonTypingKey(u32 key) {
    return (key >= FIRST_F_KEY && key <= LAST_F_KEY) || (key >= FIRST_MOUSE_KEY && key <= LAST_MOUSE_KEY);
}

static bool IsBetterTarget(const KeyTarget & current, const KeyTarget & candidate, u32 key) {
    if (!CanReceiveKeys(candidate.frame, candidate.flags)) return false;
    if (!CanReceiveKeys(current.frame, current.flags)) return true;
    // Escape closes the topmost window, even if a button below has priority.
    if (key == OS_KEY_ESCAPE && current.flags & candidate.flags & KEY_REGISTERED) {
        Frame *currentWindow = GetWindow(current.frame), *candidateWindow = GetWindow(candidate.frame);
        if (currentWindow != candidateWindow)
            return FrameCacheGetDrawOrder(candidateWindow) > FrameCacheGetDrawOrder(currentWindow);
    }
    const u32 differentFlags = current.flags ^ candidate.flags;
    if (IsNonTypingKey(key) && (differentFlags & KEY_REGISTERED)) return candidate.flags & KEY_REGISTERED;
    if (differentFlags & FRAME_KEY_PRIORITY) return candidate.flags & FRAME_KEY_PRIORITY;
    if (current.frame == s_focus) return false;
    if (candidate.frame == s_focus) return true;
    if (differentFlags & FRAME_KEY_ANY_MODIFIERS) return current.flags & FRAME_KEY_ANY_MODIFIERS;
    return FrameCacheGetDrawOrder(candidate.frame) > FrameCacheGetDrawOrder(current.frame);
}

static bool MatchesModifiers(const Registration & entry, u32 modifiers) {
    if (entry.flags & FRAME_KEY_ANY_MODIFIERS) return true;
    const u32 requiredModifiers =
        (entry.flags & FRAME_KEY_ALT || entry.key == OS_KEY_ALT ? FRAME_MODIFIER_ALT : 0) |
        (entry.flags & FRAME_KEY_CTRL || entry.key == OS_KEY_CTRL || entry.key == OS_KEY_RIGHT_CTRL
             ? FRAME_MODIFIER_CTRL
             : 0) |
        (entry.flags & FRAME_KEY_SHIFT || entry.key == OS_KEY_SHIFT ? FRAME_MODIFIER_SHIFT : 0);
    return requiredModifiers == modifiers;
}

// A window's button can take Enter from the text fields of its window, but not while the player types in another
// window. Open lists always keep their priority, because they also receive the arrow keys.
static bool IsEnterForOtherWindow(const Registration & entry) {
    return (entry.key == OS_KEY_ENTER || entry.key == OS_KEY_PAD_ENTER) && s_focus &&
           GetWindow(entry.frame) != GetWindow(s_focus) && !entry.frame->Has(FRAME_STYLE_EPHEMERAL);
}

// registeredKey: the key or action of the registrations. pressedKey: the physical key.
static KeyTarget FindRegisteredTarget(u32 registeredKey, u32 pressedKey, u32 modifiers = 0) {
    KeyTarget best;
    for (const Registration & entry : s_registrations) {
        if (entry.key != registeredKey ||
            (registeredKey != KEY_ANY_CHAR && !MatchesModifiers(entry, modifiers)))
            continue;
        const u32 removedFlags = IsEnterForOtherWindow(entry) ? u32{FRAME_KEY_PRIORITY} : 0;
        const KeyTarget candidate = {entry.frame, entry.flags & ~removedFlags, registeredKey, modifiers};
        if (IsBetterTarget(best, candidate, pressedKey)) best = candidate;
    }
    return best;
}

// If the player has bound Ctrl to an action, its own press does not count as a modifier.
static u32 KeyToModifier(u32 key) {
    return key <= OS_KEY_SHIFT ? 1u << key : key == OS_KEY_RIGHT_CTRL ? u32{FRAME_MODIFIER_CTRL} : 0;
}

// Without a focus, only finds frames that have registered for the key.
static KeyTarget FindKeyTarget(const EventKey & event, Frame * focus = nullptr) {
    KeyTarget target = {focus, 0, event.key, event.modifiers};
    const KeyTarget registered = FindRegisteredTarget(event.key, event.key, event.modifiers);
    if (IsBetterTarget(target, registered, event.key)) target = registered;
    const u32 action = event.key < OS_KEYS ? s_keyMap.keys[event.key] : event.key;
    if (action != event.key) {
        KeyTarget actionTarget =
            FindRegisteredTarget(action, event.key, event.modifiers & ~KeyToModifier(event.key));
        // Keys that are needed for typing go to text fields first, even if an action with priority is bound to them.
        const bool isEditingKey = event.key >= OS_KEY_BACKSPACE && event.key <= OS_KEY_UP;
        if (isEditingKey || OsKeyToChar(event.key) >= u' ') actionTarget.flags &= ~u32{FRAME_KEY_PRIORITY};
        if (IsBetterTarget(target, actionTarget, event.key)) target = actionTarget;
    }
    return target;
}

// --- presses and releases

static void SendKeyDown(const EventKey & event, const KeyTarget & target) {
    if (!event.repeat) s_lastPress = {event.key, target.frame};
    if (!CanReceiveKeys(target.frame, target.flags)) return;
    if (event.repeat && target.frame != s_focus && !(target.flags & FRAME_KEY_REPEAT)) return;
    if (!event.repeat) s_heldKeys.push_back({target.frame, event.key, target.sentKey});
    FrameSend<FrameMsgKeyDown>(target.frame, {{target.sentKey, event.repeat != 0, target.modifiers}});
}

bool FrameOwnsKeyPress(FrameId id, u32 key) {
    return std::any_of(s_heldKeys.begin(), s_heldKeys.end(),
                       [&](const KeyPress & held) { return held.frame->id == id && held.sentKey == key; });
}

bool FrameIsKeyDown(u32 key) { return VERIFY(key < OS_KEYS) && s_isKeyDown[key]; }

bool FrameTakeOverKeyPress(FrameId id, u32 action) {
    Frame * frame = FrameFind(id);
    for (u32 key = 0; frame && key < OS_KEYS; ++key) {
        const auto isHeld = [=](const KeyPress & held) { return held.key == key; };
        if (s_isKeyDown[key] && s_keyMap.keys[key] == action && std::ranges::none_of(s_heldKeys, isHeld))
            s_heldKeys.push_back({frame, key, action});
    }
    return FrameOwnsKeyPress(id, action);
}

void FramePressKey(const EventKey & event) {
    if (event.key >= OS_KEYS) return;
    if (event.key == OS_KEY_ESCAPE && FrameCancelDragOrMenu()) return;
    if (!event.repeat && std::exchange(s_isKeyDown[event.key], true)) return;
    SendKeyDown(event, FindKeyTarget(event, s_focus));
}

void FrameForwardKey(FrameId id, const FrameKey & key) {
    if (!id || id != FrameGetFocus() || key.key >= OS_KEYS || key.key == OS_KEY_TAB) return;
    const EventKey event = {key.key, key.isRepeat, key.modifiers};
    const KeyTarget target = FindKeyTarget(event);
    if (target.frame && target.frame != s_focus) SendKeyDown(event, target);
}

template <class Predicate>
static void ReleaseKeys(Predicate isReleased, u32 modifiers = 0) {
    for (;;) {  // handlers may press and release other keys
        const auto match = std::find_if(s_heldKeys.begin(), s_heldKeys.end(), isReleased);
        if (match == s_heldKeys.end()) return;
        const KeyPress held = *match;
        s_heldKeys.erase(match);
        FrameSend<FrameMsgKeyUp>(held.frame, {{held.sentKey, false, modifiers}});
    }
}

void FrameReleaseKey(const EventKey & event) {
    if (event.key >= OS_KEYS || !std::exchange(s_isKeyDown[event.key], false)) return;
    ReleaseKeys([&](const KeyPress & held) { return held.key == event.key; }, event.modifiers);
}

static void OnKeyDown(const EventHdr *, const void * data) {
    FramePressKey(*static_cast<const EventKey *>(data));
}
static void OnKeyUp(const EventHdr *, const void * data) {
    FrameReleaseKey(*static_cast<const EventKey *>(data));
}

// --- text

static void SendTypedChar(Frame * frame, const EventChar & event) {
    FrameSend<FrameMsgChar>(frame,
                            {static_cast<char16_t>(event.character), event.repeat != 0, event.modifiers});
}

// True if the key that typed this character was sent to another frame. So the key that opens the chat does not type
// into it.
static bool WasKeySentElsewhere() {
    return s_lastPress.key < OS_KEYS && s_isKeyDown[s_lastPress.key] && s_lastPress.frame != s_focus;
}

static void OnChar(const EventHdr *, const void * data) {
    const auto & event = *static_cast<const EventChar *>(data);
    const KeyTarget target = FindRegisteredTarget(KEY_ANY_CHAR, KEY_ANY_CHAR);
    if (target.frame) {
        if (!event.repeat || (target.flags & FRAME_KEY_REPEAT)) SendTypedChar(target.frame, event);
        return;
    }
    if (CanReceiveKeys(s_focus) && !WasKeySentElsewhere()) SendTypedChar(s_focus, event);
}

// --- events of the input method: sent to the focused frame

template <class M>
static void SendToFocus(M msg = {}) {
    if (CanReceiveKeys(s_focus)) FrameSend<M>(s_focus, msg);
}

static void OnImeChar(const EventHdr *, const void * data) {
    if (CanReceiveKeys(s_focus)) SendTypedChar(s_focus, *static_cast<const EventChar *>(data));
}
static void OnImeStatus(const EventHdr *, const void * data) {
    const auto & event = *static_cast<const EventWords *>(data);  // words: 0, status, language
    SendToFocus<FrameMsgInputLanguage>({{event.words[1], event.words[2]}});
    const u32 oldLanguage = std::exchange(s_inputLanguage, event.words[2]);
    if (oldLanguage != s_inputLanguage)
        FrameBroadcastSystem<FrameMsgImeStatus>({oldLanguage, event.words[2]});
}
static void OnCandidates(const EventHdr * hdr, const void * data) {
    const auto * list = static_cast<const ImeCandidateList *>(data);
    if (hdr->id == EVENT_IME_CANDIDATES_OPEN)
        SendToFocus<FrameMsgCandidatesOpen>({list});
    else
        SendToFocus<FrameMsgCandidates>({list});
}
static void OnCandidatesClose(const EventHdr *, const void *) { SendToFocus<FrameMsgCandidatesClose>(); }
static void OnReading(const EventHdr *, const void * data) {
    const auto * reading = static_cast<const ImeReadingString *>(data);
    if (reading->characters)
        SendToFocus<FrameMsgReading>({reading});
    else
        SendToFocus<FrameMsgReadingClose>();
}
static void OnReadingClose(const EventHdr *, const void *) { SendToFocus<FrameMsgReadingClose>(); }
static void OnImeReserved(const EventHdr *, const void * data) {
    SendToFocus<FrameMsgImeReserved>({*static_cast<const EventWords *>(data)});
}
static void OnComposition(const EventHdr *, const void * data) {
    const auto * event = static_cast<const EventComposition *>(data);
    const ImeComposition & composition = event->composition;
    const auto * text = reinterpret_cast<const char16_t *>(event + 1);
    const u8 * runs = reinterpret_cast<const u8 *>(text) + composition.textBytes;
    SendToFocus<FrameMsgComposition>({composition, text, composition.textBytes / u32{sizeof(char16_t)},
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
    std::fill(std::begin(s_isKeyDown), std::end(s_isKeyDown), false);
    s_lastPress = {};
    FrameMouseInit();
}

void FrameInputShutdown() {
    for (const auto & entry : HANDLERS) EventRemoveHandler(entry.id, entry.handler);
    FrameMouseShutdown();
}

// --- key bindings

void FrameSetKeyRemap(u32 count, const u32 * keyMap) {
    if (!VERIFY(count == OS_KEYS && keyMap)) return;
    std::copy_n(keyMap, OS_KEYS, s_keyMap.keys);
    FrameBroadcastSystem<FrameMsgKeyRemap>();
}

void FrameGetKeyRemap(u32 count, u32 * keyMap) {
    if (VERIFY(count == OS_KEYS && keyMap)) std::copy_n(s_keyMap.keys, OS_KEYS, keyMap);
}

bool FrameKeyRemapEnum(u32 key, u32 * enumIndex, u32 * osKey) {
    if (!VERIFY(enumIndex && osKey)) return false;
    while (*enumIndex < OS_KEYS) {
        *osKey = (*enumIndex)++;
        if (s_keyMap.keys[*osKey] == key) return true;
    }
    return false;
}

// --- creation, state changes and destruction

void FrameKeyOnClassStackBuilt(Frame * frame) {
    if (!frame->Has(FRAME_STYLE_MODAL)) return;
    s_modals.push_back({frame, s_focus});
    FrameSetFocus(nullptr);
    FrameBroadcast(ModalOpened{});
}

void FrameKeyOnStateChange(Frame * frame, u32 changedStates) {
    if ((changedStates & FRAME_STATES_INVISIBLE) && s_focus && !FrameIsVisible(s_focus))
        FrameSetFocus(nullptr);
    if ((changedStates & FRAME_STATE_DISABLED) && frame->Is(FRAME_STATE_DISABLED))
        ReleaseKeys([&](const KeyPress & held) { return held.frame == frame; });
}

// Restores the previous focus, unless a handler has set another one. If another modal frame is above this one, that
// frame will restore it: its own previous focus was inside of this one.
static void EndModal(const Frame * frame) {
    const auto match = std::find_if(s_modals.begin(), s_modals.end(),
                                    [&](const ModalEntry & modal) { return modal.frame == frame; });
    if (!VERIFY(match != s_modals.end())) return;
    Frame * previousFocus = match->previousFocus;
    const auto above = s_modals.erase(match);
    if (above != s_modals.end())
        above->previousFocus = previousFocus;
    else if (!s_focus)
        FrameSetFocus(previousFocus);
}

void FrameKeyOnDestroy(Frame * frame) {
    for (ModalEntry & modal : s_modals)
        if (modal.previousFocus == frame) modal.previousFocus = nullptr;
    std::erase_if(s_registrations, [&](const Registration & entry) { return entry.frame == frame; });
    std::erase_if(s_heldKeys, [&](const KeyPress & held) { return held.frame == frame; });
    if (s_lastPress.frame == frame) s_lastPress.frame = nullptr;
    if (s_focus == frame) s_focus = nullptr;
    if (frame->Has(FRAME_STYLE_MODAL)) EndModal(frame);
}
