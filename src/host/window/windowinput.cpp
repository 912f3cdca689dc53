// Keys, text and the mouse as messages.
#include "host/system/text.h"
#include "host/window/windowhost.h"
#include "host/window/windowx11.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>
#include <vector>

constexpr i32 WHEEL_STEP = 120;

// What was held when the event happened, not when it is looked at: quick fingers are ahead. Only the
// host's thread uses these.
static u32 s_modifiers;          // KMOD_... after the last key
static u32 s_buttons;            // MK_... of the mouse
static iptr s_keyWords = 1;      // of the key that is down last: its characters carry the same
static bool s_isEditing = true;  // the input method may compose
static u32 s_sticky;             // KMOD_... that hold for the next press

static HostComposition s_finished;  // what the program has just ended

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

u32 HeldKeys() {
    return s_buttons | (s_modifiers & KMOD_SHIFT ? MK_SHIFT : 0) | (s_modifiers & KMOD_CTRL ? MK_CONTROL : 0);
}

// Alt alone makes a system key. The right one types characters on many layouts.
bool IsSystemKey(u32 modifiers) { return (modifiers & KMOD_LALT) && !(modifiers & KMOD_CTRL); }

// Ctrl alone makes a command. The windowing system types other alphabets' letters all the same.
bool IsCommandKey(u32 modifiers) { return (modifiers & KMOD_CTRL) && !(modifiers & (KMOD_ALT | KMOD_MODE)); }

// What a key types that brings no text event: control characters, and Alt with a letter.
char16_t CharacterOf(u32 key, const SDL_Keysym & symbol) {
    if (const char16_t control = KeyControlCharacter(key, symbol.mod & KMOD_CTRL)) return control;
    const bool printed = IsSystemKey(symbol.mod) && symbol.sym >= ' ' && symbol.sym < 0x7F;
    return printed ? static_cast<char16_t>(symbol.sym) : 0;
}

bool BringsText(const SDL_Keysym & key) {
    if (key.mod & KMOD_CTRL) return false;
    if (key.scancode >= SDL_SCANCODE_KP_DIVIDE && key.scancode <= SDL_SCANCODE_KP_PERIOD)
        return key.scancode < SDL_SCANCODE_KP_ENTER ||
               (key.scancode > SDL_SCANCODE_KP_ENTER && key.mod & KMOD_NUM);
    return key.sym >= ' ' && key.sym != SDLK_DELETE && !(key.sym & SDLK_SCANCODE_MASK);
}

// A desktop may have sticky keys, for who has one hand or one finger: tapped, they hold for the next press. The program is
// told that they are down, until the press is over.
constexpr struct {
    u32 key;
    u32 both;  // KMOD_...
} STICKY[] = {{VK_SHIFT, KMOD_SHIFT}, {VK_CONTROL, KMOD_CTRL}, {VK_MENU, KMOD_ALT}};
std::vector<u32> s_stuck;  // that were told

iptr PlaceWords(u32 key) {
    const KeyPlace place = KeyPlaceOf(KeyFromVirtual(key));
    return 1 | iptr{place.scanCode} << KEY_SCAN_SHIFT | (place.extended ? KEY_EXTENDED : 0);
}

void PressSticky(const Window & window, u32 modifiers) {
    for (const auto & row : STICKY) {
        if (!(modifiers & row.both) || HostKeyIsDown(row.key)) continue;
        KeySetDown(row.key, true);
        s_stuck.push_back(row.key);
        window.Post(WM_KEYDOWN, row.key, PlaceWords(row.key));
    }
}
void ReleaseSticky(const Window & window) {
    for (const u32 key : std::exchange(s_stuck, {})) {
        KeySetDown(key, false);
        window.Post(WM_KEYUP, key, PlaceWords(key) | KEY_WAS_DOWN | KEY_RELEASED);
    }
}

// Shift, Ctrl and Alt stand for two keys each.
bool IsTwinHeld(u32 key, u32 modifiers) {
    switch (key) {
    case VK_SHIFT: return modifiers & KMOD_SHIFT;
    case VK_CONTROL: return modifiers & KMOD_CTRL;
    case VK_MENU: return modifiers & KMOD_ALT;
    default: return false;
    }
}

u32 TakeSticky(bool isPress) {
    const u32 sticky = std::exchange(s_sticky, isPress ? 0 : WindowX11GetSticky());
    return isPress ? sticky : 0;
}

void OnText(Window & window, const char * text);

void TypeWithoutSdl(Window & window, const SDL_Keysym & key) {
    if (!SDL_IsTextInputActive()) OnText(window, KeyText(key).c_str());
}

void OnKey(Window & window, SDL_KeyboardEvent event) {
    const bool down = event.type == SDL_KEYDOWN;
    event.keysym.mod |= static_cast<u16>(TakeSticky(down));
    const u32 key = KeyVirtual(event.keysym);
    const KeyPlace place = KeyPlaceOf(event.keysym.scancode);
    if (down) s_finished.length = 0;
    const u32 modifiers = event.keysym.mod;
    KeySetToggles(modifiers);
    s_modifiers = modifiers;
    if (!key) {  // it is there to write with, and for nothing else
        if (down) TypeWithoutSdl(window, event.keysym);
        return;
    }
    KeySetDown(key, down || IsTwinHeld(key, modifiers));
    if (down) PressSticky(window, modifiers);
    const bool system =
        IsSystemKey(modifiers) || key == VK_F1 + 9 || (key == VK_MENU && !(modifiers & KMOD_CTRL));
    iptr lparam = 1 | iptr{place.scanCode} << KEY_SCAN_SHIFT;
    if (place.extended) lparam |= KEY_EXTENDED;
    if (modifiers & KMOD_SHIFT) lparam |= KEY_SHIFT_HELD;
    if (modifiers & KMOD_ALT) lparam |= KEY_ALT_HELD;
    if (event.repeat || !down) lparam |= KEY_WAS_DOWN;
    if (!down) lparam |= KEY_RELEASED;
    const u32 message = down ? (system ? WM_SYSKEYDOWN : WM_KEYDOWN) : (system ? WM_SYSKEYUP : WM_KEYUP);
    window.Post(message, key, lparam);
    s_keyWords = down ? lparam : 1;
    if (!down) return ReleaseSticky(window);

    if (const char16_t character = CharacterOf(key, event.keysym)) {
        KeyForgetAccent();  // it was called off, or was for another field
        window.Post(IsSystemKey(modifiers) ? WM_SYSCHAR : WM_CHAR, character, lparam);
    } else {
        TypeWithoutSdl(window, event.keysym);
    }
}

bool IsComposing(const Window & window) {
    const std::lock_guard guard(WindowLock());
    return window.isComposing;
}

// Some input methods type what they are to forget.
bool IsFinished(const char * text) {
    char16_t wide[ArrayLength(s_finished.text)];
    const u32 length = TextFromUtf8(wide, ArrayLength(wide), text);
    return length && std::equal(wide, wide + length, s_finished.text, s_finished.text + s_finished.length);
}

void OnText(Window & window, const char * text) {
    const bool isFinished = IsFinished(text);
    s_finished.length = 0;
    if (isFinished) return;
    if (IsSystemKey(s_modifiers)) return;  // came as WM_SYSCHAR with its key
    const bool composed = IsComposing(window);
    if (!composed && IsCommandKey(s_modifiers)) return;
    if (composed) window.Post(WM_IME_COMPOSITION, 0, GCS_RESULTSTR);
    const char * end = text + std::strlen(text);
    while (text < end) {
        char16_t units[2];
        const u32 count = TextPut(units, TextNext(&text, end));
        for (u32 i = 0; i < count; ++i) window.Post(WM_CHAR, units[i], composed ? 1 : s_keyWords);
    }
    EndComposition(window);
}

// SDL counts in code points, the program in UTF-16 units.
u32 UnitsOf(const char * text, i32 points) {
    const char * end = text + std::strlen(text);
    u32 units = 0;
    for (; points > 0 && text < end; --points) units += TextNext(&text, end) >= 0x10000 ? 2 : 1;
    return units;
}

// start, length: the clause that is being converted. Without one the length is negative and the start that of
// the cursor, or negative too: then the cursor is behind the text.
void OnComposition(Window & window, const char * text, i32 start, i32 length) {
    if (!*text) {
        EndComposition(window);
        return;
    }
    s_finished.length = 0;
    bool begins;
    {
        const std::lock_guard guard(WindowLock());
        HostComposition & composition = window.composition;
        begins = !window.isComposing;
        window.isComposing = true;
        composition.length = TextFromUtf8(composition.text, ArrayLength(composition.text), text);
        const u32 end = composition.length;
        composition.targetStart = start < 0 ? end : std::min(UnitsOf(text, start), end);
        composition.cursor =
            length < 0 ? composition.targetStart : std::min(UnitsOf(text, start + length), end);
        composition.targetLength = composition.cursor - composition.targetStart;
    }
    if (begins) window.Post(WM_IME_STARTCOMPOSITION);
    window.Post(WM_IME_COMPOSITION, 0, GCS_COMPSTR | GCS_COMPATTR | GCS_COMPCLAUSE | GCS_CURSORPOS);
}

bool TakeEvent(SDL_Event * event, u32 first, u32 last) {
    return SDL_PeepEvents(event, 1, SDL_GETEVENT, first, last) == 1;
}

// A space or Enter ends the composition and is itself. What was composed arrives behind the key then, though it
// was there before: a message would go out without its last syllable.
void OnKeyWhileComposing(Window & window, const SDL_KeyboardEvent & key) {
    SDL_Event typed, event;
    const bool hasText = BringsText(key.keysym) && TakeEvent(&typed, SDL_TEXTINPUT, SDL_TEXTINPUT);
    while (IsComposing(window) && (TakeEvent(&event, SDL_TEXTINPUT, SDL_TEXTINPUT) ||
                                   TakeEvent(&event, SDL_TEXTEDITING, SDL_TEXTEDITING_EXT)))
        WindowInput(window, event);
    OnKey(window, key);
    if (hasText) OnText(window, typed.text.text);
}

struct MouseButton {
    u32 down, up, again;  // its messages
    u32 held;
    u32 extra;
};

void OnButton(Window & window, const SDL_MouseButtonEvent & event) {
    static constexpr MouseButton BUTTONS[] = {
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
    const bool isAgain = isDown && event.clicks && event.clicks % 2 == 0;
    s_buttons = isDown ? s_buttons | button.held : s_buttons & ~button.held;
    if (const u32 sticky = TakeSticky(isDown)) PressSticky(window, sticky);
    if (isDown) KeyForgetAccent();  // the next letter may be for another field
    const u32 message = !isDown ? button.up : isAgain ? button.again : button.down;
    window.Post(message, button.extra << 16 | HeldKeys(), MessagePoint(event.x, event.y));
    if (!isDown) ReleaseSticky(window);
}

void OnMotion(Window & window, const SDL_MouseMotionEvent & event) {
    if (SDL_GetRelativeMouseMode())
        window.Post(WM_MOTION, 0, MessagePoint(event.xrel, event.yrel));
    else
        window.Post(WM_MOUSEMOVE, HeldKeys(), MessagePoint(event.x, event.y));
}

void OnWheel(Window & window, const SDL_MouseWheelEvent & event) {
    static f32 s_turned;  // fine wheels turn by parts of a step, fast ones by several: each step is a message
    s_turned += event.preciseY * (event.direction == SDL_MOUSEWHEEL_FLIPPED ? -1.0f : 1.0f);
    // By where the program has the window: it takes that off again, right or not.
    const iptr point =
        MessagePoint(window.place.client.left + event.mouseX, window.place.client.top + event.mouseY);
    for (; std::abs(s_turned) >= 1; s_turned -= std::copysign(1.0f, s_turned)) {
        const u32 step = static_cast<u32>(s_turned > 0 ? WHEEL_STEP : -WHEEL_STEP) << 16;
        window.Post(WM_MOUSEWHEEL, step | HeldKeys(), point);
    }
}

}  // namespace

void WindowInputEnd(Window & window) {
    s_sticky = 0;
    EndComposition(window);
}

void WindowInput(Window & window, const SDL_Event & event) {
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
    WindowHostPost([=] {
        const WindowRef window = WindowFind(WindowFocus());
        if (window) window->Post(WM_KEYDOWN, key, PlaceWords(key));
    });
}

// The input method.

// SDL has text and the input method on together, or neither. While the input method rests, the host itself knows what keys
// type. A Wayland without an X server does not tell it the layout: there SDL goes on, and so does the input method.
static void SetTextInput(bool on) {
    const bool knowsLayout = WindowX11Works() || !WindowHostHasEvents();
    on || !knowsLayout ? SDL_StartTextInput() : SDL_StopTextInput();
}

void HostImeEnable(HWindow, bool enable) {
    WindowHostPost([=] {
        WindowHostTakeEvents();  // what is typed already comes as it was typed; SDL would drop it
        s_isEditing = enable;
        SetTextInput(enable);
    });
}

void HostImeSetCaret(HWindow, const HostRect & rect) {
    WindowHostPost([=] {
        const SDL_Rect area = {rect.left, rect.top, rect.Width(), rect.Height()};
        SDL_SetTextInputRect(&area);
    });
}

void HostImeGetComposition(HWindow handle, HostComposition * composition) {
    const WindowRef window = WindowFind(handle);
    const std::lock_guard guard(WindowLock());
    *composition = window ? window->composition : HostComposition{};
}

void HostImeFinish(HWindow handle, bool keep) {
    WindowHostPost([=] {
        const WindowRef window = WindowFind(handle);
        if (!window) return;
        WindowHostTakeEvents();
        HostComposition composition;
        HostImeGetComposition(handle, &composition);
        s_finished = composition;
        SDL_StopTextInput();  // the input method forgets it too
        SetTextInput(s_isEditing);
        if (keep && composition.length) {
            window->Post(WM_IME_COMPOSITION, 0, GCS_RESULTSTR);
            for (u32 i = 0; i < composition.length; ++i) window->Post(WM_CHAR, composition.text[i], 1);
        }
        EndComposition(*window);
    });
}
