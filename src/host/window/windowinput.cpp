// Converts events of keyboard, text input and mouse to messages.
#include "host/system/text.h"
#include "host/window/windowhost.h"
#include "host/window/windowx11.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>
#include <vector>

constexpr i32 WHEEL_STEP = 120;

// Modifiers and buttons at the time of the event, not at the time of its handling: fast input may be ahead. Used by
// the window thread only.
static u32 s_modifiers;             // KMOD_... after the last key event
static u32 s_heldButtons;           // MK_... of the held mouse buttons
static iptr s_lastKeyLParam = 1;    // lparam of the last key press; its characters get the same
static bool s_isImeEnabled = true;  // the input method is enabled
static u32 s_stickyModifiers;       // KMOD_... of sticky keys, for the next press

static HostComposition s_endedComposition;  // the composition that the program has just ended

namespace {

void EndComposition(Window & window) {
    {
        const std::lock_guard guard(WindowLock());
        if (!window.isComposing) return;
        window.isComposing = false;
        window.composition = {};
    }
    window.Post(WM_IME_ENDCOMPOSITION);
}

u32 GetHeldKeyFlags() {
    return s_heldButtons | (s_modifiers & KMOD_SHIFT ? MK_SHIFT : 0) |
           (s_modifiers & KMOD_CTRL ? MK_CONTROL : 0);
}

// Left Alt without Ctrl makes a system key. Right Alt types characters on many layouts.
bool IsSystemKey(u32 modifiers) { return (modifiers & KMOD_LALT) && !(modifiers & KMOD_CTRL); }

// Ctrl without Alt makes a command. The windowing system still reports text for it in non-Latin layouts.
bool IsCommandKey(u32 modifiers) { return (modifiers & KMOD_CTRL) && !(modifiers & (KMOD_ALT | KMOD_MODE)); }

// The character of a key without a text event: control characters, and Alt with a letter.
char16_t GetCharacter(u32 key, const SDL_Keysym & symbol) {
    if (const char16_t control = KeyGetControlCharacter(key, symbol.mod & KMOD_CTRL)) return control;
    const bool isPrintable = IsSystemKey(symbol.mod) && symbol.sym >= ' ' && symbol.sym < 0x7F;
    return isPrintable ? static_cast<char16_t>(symbol.sym) : 0;
}

bool ProducesText(const SDL_Keysym & key) {
    if (key.mod & KMOD_CTRL) return false;
    if (key.scancode >= SDL_SCANCODE_KP_DIVIDE && key.scancode <= SDL_SCANCODE_KP_PERIOD)
        return key.scancode < SDL_SCANCODE_KP_ENTER ||
               (key.scancode > SDL_SCANCODE_KP_ENTER && key.mod & KMOD_NUM);
    return key.sym >= ' ' && key.sym != SDLK_DELETE && !(key.sym & SDLK_SCANCODE_MASK);
}

// With the accessibility feature "sticky keys", a tapped modifier applies to the next key press. The program receives
// it as held until that press ends.
constexpr struct {
    u32 key;
    u32 sdlModifiers;  // KMOD_...
} STICKY_KEYS[] = {{VK_SHIFT, KMOD_SHIFT}, {VK_CONTROL, KMOD_CTRL}, {VK_MENU, KMOD_ALT}};
std::vector<u32> s_heldStickyKeys;  // modifiers reported as held

iptr ToKeyLParam(u32 key) {
    const KeyScanCode pcKey = ToKeyScanCode(KeyFromVirtualKey(key));
    return 1 | iptr{pcKey.scanCode} << KEY_SCAN_SHIFT | (pcKey.extended ? KEY_EXTENDED : 0);
}

void PressStickyKeys(const Window & window, u32 modifiers) {
    for (const auto & entry : STICKY_KEYS) {
        if (!(modifiers & entry.sdlModifiers) || HostKeyIsDown(entry.key)) continue;
        KeySetDown(entry.key, true);
        s_heldStickyKeys.push_back(entry.key);
        window.Post(WM_KEYDOWN, entry.key, ToKeyLParam(entry.key));
    }
}
void ReleaseStickyKeys(const Window & window) {
    for (const u32 key : std::exchange(s_heldStickyKeys, {})) {
        KeySetDown(key, false);
        window.Post(WM_KEYUP, key, ToKeyLParam(key) | KEY_WAS_DOWN | KEY_RELEASED);
    }
}

// Shift, Ctrl and Alt exist twice: the released one may still be held on the other side.
bool IsOtherSideHeld(u32 key, u32 modifiers) {
    switch (key) {
    case VK_SHIFT: return modifiers & KMOD_SHIFT;
    case VK_CONTROL: return modifiers & KMOD_CTRL;
    case VK_MENU: return modifiers & KMOD_ALT;
    default: return false;
    }
}

u32 TakeStickyModifiers(bool isPress) {
    const u32 stickyModifiers = std::exchange(s_stickyModifiers, isPress ? 0 : WindowX11GetSticky());
    return isPress ? stickyModifiers : 0;
}

void OnText(Window & window, const char * text);

void TypeWithoutTextInput(Window & window, const SDL_Keysym & key) {
    if (!SDL_IsTextInputActive()) OnText(window, KeyGetTypedText(key).c_str());
}

void OnKey(Window & window, SDL_KeyboardEvent event) {
    const bool isDown = event.type == SDL_KEYDOWN;
    event.keysym.mod |= static_cast<u16>(TakeStickyModifiers(isDown));
    const u32 key = KeyGetVirtualKey(event.keysym);
    const KeyScanCode pcKey = ToKeyScanCode(event.keysym.scancode);
    if (isDown) s_endedComposition.length = 0;
    const u32 modifiers = event.keysym.mod;
    KeySetToggles(modifiers);
    s_modifiers = modifiers;
    if (!key) {  // keys without a virtual key only type text
        if (isDown) TypeWithoutTextInput(window, event.keysym);
        return;
    }
    KeySetDown(key, isDown || IsOtherSideHeld(key, modifiers));
    if (isDown) PressStickyKeys(window, modifiers);
    const bool isSystemKey =
        IsSystemKey(modifiers) || key == VK_F1 + 9 || (key == VK_MENU && !(modifiers & KMOD_CTRL));
    iptr lparam = 1 | iptr{pcKey.scanCode} << KEY_SCAN_SHIFT;
    if (pcKey.extended) lparam |= KEY_EXTENDED;
    if (modifiers & KMOD_SHIFT) lparam |= KEY_SHIFT_HELD;
    if (modifiers & KMOD_ALT) lparam |= KEY_ALT_HELD;
    if (event.repeat || !isDown) lparam |= KEY_WAS_DOWN;
    if (!isDown) lparam |= KEY_RELEASED;
    const u32 message =
        isDown ? (isSystemKey ? WM_SYSKEYDOWN : WM_KEYDOWN) : (isSystemKey ? WM_SYSKEYUP : WM_KEYUP);
    window.Post(message, key, lparam);
    s_lastKeyLParam = isDown ? lparam : 1;  // 1: a repeat count of 1
    if (!isDown) return ReleaseStickyKeys(window);

    if (const char16_t character = GetCharacter(key, event.keysym)) {
        KeyClearDeadKey();  // a pending dead key does not apply to control characters
        window.Post(IsSystemKey(modifiers) ? WM_SYSCHAR : WM_CHAR, character, lparam);
    } else {
        TypeWithoutTextInput(window, event.keysym);
    }
}

bool IsComposing(const Window & window) {
    const std::lock_guard guard(WindowLock());
    return window.isComposing;
}

// Some input methods still type the text of a cancelled composition. This detects it.
bool IsEndedComposition(const char * text) {
    char16_t textUtf16[ArrayLength(s_endedComposition.text)];
    const u32 length = TextFromUtf8(textUtf16, ArrayLength(textUtf16), text);
    return length && std::equal(textUtf16, textUtf16 + length, s_endedComposition.text,
                                s_endedComposition.text + s_endedComposition.length);
}

void OnText(Window & window, const char * text) {
    const bool isEndedComposition = IsEndedComposition(text);
    s_endedComposition.length = 0;
    if (isEndedComposition) return;
    if (IsSystemKey(s_modifiers)) return;  // already sent as WM_SYSCHAR with its key
    const bool isComposed = IsComposing(window);
    if (!isComposed && IsCommandKey(s_modifiers)) return;
    if (isComposed) window.Post(WM_IME_COMPOSITION, 0, GCS_RESULTSTR);
    const char * end = text + std::strlen(text);
    while (text < end) {
        char16_t units[2];
        const u32 count = TextWriteCodePoint(units, TextReadCodePoint(&text, end));
        // An lparam of 1 is a repeat count of 1, without a key.
        for (u32 i = 0; i < count; ++i) window.Post(WM_CHAR, units[i], isComposed ? 1 : s_lastKeyLParam);
    }
    EndComposition(window);
}

// Converts a count of code points, as used by SDL, to UTF-16 units.
u32 CountUtf16Units(const char * text, i32 codePoints) {
    const char * end = text + std::strlen(text);
    u32 units = 0;
    for (; codePoints > 0 && text < end; --codePoints)
        units += TextReadCodePoint(&text, end) >= 0x10000 ? 2 : 1;
    return units;
}

// start, length: the clause being converted. Without one, length is negative, and start is the cursor position; if
// that is negative, too, the cursor is at the end.
void OnComposition(Window & window, const char * text, i32 start, i32 length) {
    if (!*text) {
        EndComposition(window);
        return;
    }
    s_endedComposition.length = 0;
    bool isNewComposition;
    {
        const std::lock_guard guard(WindowLock());
        HostComposition & composition = window.composition;
        isNewComposition = !window.isComposing;
        window.isComposing = true;
        composition.length = TextFromUtf8(composition.text, ArrayLength(composition.text), text);
        const u32 end = composition.length;
        composition.targetStart = start < 0 ? end : std::min(CountUtf16Units(text, start), end);
        composition.cursor =
            length < 0 ? composition.targetStart : std::min(CountUtf16Units(text, start + length), end);
        composition.targetLength = composition.cursor - composition.targetStart;
    }
    if (isNewComposition) window.Post(WM_IME_STARTCOMPOSITION);
    window.Post(WM_IME_COMPOSITION, 0, GCS_COMPSTR | GCS_COMPATTR | GCS_COMPCLAUSE | GCS_CURSORPOS);
}

bool TakeEvent(SDL_Event * event, u32 first, u32 last) {
    return SDL_PeepEvents(event, 1, SDL_GETEVENT, first, last) == 1;
}

// Space or Enter ends the composition, and is typed, too. The composed text arrives after the key event, but must be
// handled first: otherwise Enter would send a chat message without its last syllable.
void OnKeyWhileComposing(Window & window, const SDL_KeyboardEvent & key) {
    SDL_Event typedText, event;
    const bool hasText = ProducesText(key.keysym) && TakeEvent(&typedText, SDL_TEXTINPUT, SDL_TEXTINPUT);
    while (IsComposing(window) && (TakeEvent(&event, SDL_TEXTINPUT, SDL_TEXTINPUT) ||
                                   TakeEvent(&event, SDL_TEXTEDITING, SDL_TEXTEDITING_EXT)))
        WindowHandleInput(window, event);
    OnKey(window, key);
    if (hasText) OnText(window, typedText.text.text);
}

struct MouseButton {
    u32 down, up, doubleClick;
    u32 heldFlag;
    u32 extraButton;
};

void OnButton(Window & window, const SDL_MouseButtonEvent & event) {
    static constexpr MouseButton BUTTONS[] = {
        // down, up, double click, flag while held, number of the extra button
        {WM_LBUTTONDOWN, WM_LBUTTONUP, WM_LBUTTONDBLCLK, MK_LBUTTON, 0},
        {WM_MBUTTONDOWN, WM_MBUTTONUP, WM_MBUTTONDBLCLK, MK_MBUTTON, 0},
        {WM_RBUTTONDOWN, WM_RBUTTONUP, WM_RBUTTONDBLCLK, MK_RBUTTON, 0},
        {WM_XBUTTONDOWN, WM_XBUTTONUP, WM_XBUTTONDBLCLK, MK_XBUTTON1, 1},
        {WM_XBUTTONDOWN, WM_XBUTTONUP, WM_XBUTTONDBLCLK, MK_XBUTTON2, 2},
    };
    const u32 index = event.button - SDL_BUTTON_LEFT;
    if (index >= ArrayLength(BUTTONS)) return;
    const MouseButton & button = BUTTONS[index];
    const bool isDown = event.state == SDL_PRESSED;
    const bool isDoubleClick = isDown && event.clicks && event.clicks % 2 == 0;
    s_heldButtons = isDown ? s_heldButtons | button.heldFlag : s_heldButtons & ~button.heldFlag;
    if (const u32 stickyModifiers = TakeStickyModifiers(isDown)) PressStickyKeys(window, stickyModifiers);
    if (isDown) KeyClearDeadKey();  // the next letter may be typed into another field
    const u32 message = !isDown ? button.up : isDoubleClick ? button.doubleClick : button.down;
    window.Post(message, button.extraButton << 16 | GetHeldKeyFlags(), MessagePoint(event.x, event.y));
    if (!isDown) ReleaseStickyKeys(window);
}

void OnMotion(Window & window, const SDL_MouseMotionEvent & event) {
    if (SDL_GetRelativeMouseMode())
        window.Post(WM_MOTION, 0, MessagePoint(event.xrel, event.yrel));
    else
        window.Post(WM_MOUSEMOVE, GetHeldKeyFlags(), MessagePoint(event.x, event.y));
}

void OnWheel(Window & window, const SDL_MouseWheelEvent & event) {
    // Fractions of a step, from high-resolution wheels; each complete step is one message.
    static f32 s_pendingSteps;
    s_pendingSteps += event.preciseY * (event.direction == SDL_MOUSEWHEEL_FLIPPED ? -1.0f : 1.0f);
    // Uses the window position that the program knows, because the program subtracts it again.
    const iptr point =
        MessagePoint(window.placement.client.left + event.mouseX, window.placement.client.top + event.mouseY);
    for (; std::abs(s_pendingSteps) >= 1; s_pendingSteps -= std::copysign(1.0f, s_pendingSteps)) {
        const u32 wheelDelta = static_cast<u32>(s_pendingSteps > 0 ? WHEEL_STEP : -WHEEL_STEP) << 16;
        window.Post(WM_MOUSEWHEEL, wheelDelta | GetHeldKeyFlags(), point);
    }
}

}  // namespace

void WindowInputOnFocusLost(Window & window) {
    s_stickyModifiers = 0;
    EndComposition(window);
}

void WindowHandleInput(Window & window, const SDL_Event & event) {
    switch (event.type) {
    case SDL_KEYDOWN:
        if (IsComposing(window)) return OnKeyWhileComposing(window, event.key);
        [[fallthrough]];
    case SDL_KEYUP: OnKey(window, event.key); break;
    case SDL_TEXTINPUT: OnText(window, event.text.text); break;
    case SDL_TEXTEDITING: OnComposition(window, event.edit.text, event.edit.start, event.edit.length); break;
    case SDL_TEXTEDITING_EXT:
        OnComposition(window, event.editExt.text, event.editExt.start, event.editExt.length);
        SDL_free(event.editExt.text);
        break;
    case SDL_MOUSEMOTION: OnMotion(window, event.motion); break;
    case SDL_MOUSEBUTTONDOWN:
    case SDL_MOUSEBUTTONUP: OnButton(window, event.button); break;
    case SDL_MOUSEWHEEL: OnWheel(window, event.wheel); break;
    default: break;
    }
}

// Keys.

void HostKeyPress(u32 key) {
    WindowThreadPost([=] {
        const WindowRef window = WindowFind(WindowGetFocus());
        if (window) window->Post(WM_KEYDOWN, key, ToKeyLParam(key));
    });
}

// The input method.

// SDL can only enable text input and the input method together. While they are off, the host converts keys to text
// itself. On Wayland without an X server it cannot read the keyboard layout, so SDL's text input stays on there.
static void SetTextInput(bool isEnabled) {
    const bool knowsLayout = WindowX11IsUsed() || !WindowThreadHasEvents();
    isEnabled || !knowsLayout ? SDL_StartTextInput() : SDL_StopTextInput();
}

void HostImeEnable(HWindow, bool enable) {
    WindowThreadPost([=] {
        WindowThreadHandleEvents();  // handle pending text first: SDL would discard it
        s_isImeEnabled = enable;
        SetTextInput(enable);
    });
}

void HostImeSetCaret(HWindow, const HostRect & rect) {
    WindowThreadPost([=] {
        const SDL_Rect area = {rect.left, rect.top, rect.Width(), rect.Height()};
        SDL_SetTextInputRect(&area);
    });
}

void HostImeGetComposition(HWindow handle, HostComposition * composition) {
    const WindowRef window = WindowFind(handle);
    const std::lock_guard guard(WindowLock());
    *composition = window ? window->composition : HostComposition{};
}

void HostImeFinish(HWindow handle, HostImeText text) {
    WindowThreadPost([=] {
        const WindowRef window = WindowFind(handle);
        if (!window) return;
        WindowThreadHandleEvents();
        HostComposition composition;
        HostImeGetComposition(handle, &composition);
        s_endedComposition = composition;
        SDL_StopTextInput();  // also resets the input method
        SetTextInput(s_isImeEnabled);
        if (text == HOST_IME_COMMIT_TEXT && composition.length) {
            window->Post(WM_IME_COMPOSITION, 0, GCS_RESULTSTR);
            // An lparam of 1 is a repeat count of 1, without a key.
            for (u32 i = 0; i < composition.length; ++i) window->Post(WM_CHAR, composition.text[i], 1);
        }
        EndComposition(*window);
    });
}
