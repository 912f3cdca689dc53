// Keys: scan codes, virtual keys, labels and dead keys, and which keys are down.
#include "host/window/windowhost.h"
#include "host/window/windowx11.h"
#include <cstdlib>
#include <iterator>
#include <string_view>
#include <xkbcommon/xkbcommon-compose.h>

namespace {
struct KeyEntry {
    SDL_Scancode sdlCode;
    u8 scanCode;
    u8 virtualKey;  // 0: depends on the layout
    bool extended;
};
}  // namespace

static constexpr KeyEntry s_keys[] = {
    {SDL_SCANCODE_ESCAPE, 0x01, VK_ESCAPE, false},
    {SDL_SCANCODE_1, 0x02, '1', false},
    {SDL_SCANCODE_2, 0x03, '2', false},
    {SDL_SCANCODE_3, 0x04, '3', false},
    {SDL_SCANCODE_4, 0x05, '4', false},
    {SDL_SCANCODE_5, 0x06, '5', false},
    {SDL_SCANCODE_6, 0x07, '6', false},
    {SDL_SCANCODE_7, 0x08, '7', false},
    {SDL_SCANCODE_8, 0x09, '8', false},
    {SDL_SCANCODE_9, 0x0A, '9', false},
    {SDL_SCANCODE_0, 0x0B, '0', false},
    {SDL_SCANCODE_MINUS, 0x0C, 0, false},
    {SDL_SCANCODE_EQUALS, 0x0D, 0, false},
    {SDL_SCANCODE_BACKSPACE, 0x0E, VK_BACK, false},
    {SDL_SCANCODE_TAB, 0x0F, VK_TAB, false},
    {SDL_SCANCODE_Q, 0x10, 0, false},
    {SDL_SCANCODE_W, 0x11, 0, false},
    {SDL_SCANCODE_E, 0x12, 0, false},
    {SDL_SCANCODE_R, 0x13, 0, false},
    {SDL_SCANCODE_T, 0x14, 0, false},
    {SDL_SCANCODE_Y, 0x15, 0, false},
    {SDL_SCANCODE_U, 0x16, 0, false},
    {SDL_SCANCODE_I, 0x17, 0, false},
    {SDL_SCANCODE_O, 0x18, 0, false},
    {SDL_SCANCODE_P, 0x19, 0, false},
    {SDL_SCANCODE_LEFTBRACKET, 0x1A, 0, false},
    {SDL_SCANCODE_RIGHTBRACKET, 0x1B, 0, false},
    {SDL_SCANCODE_RETURN, 0x1C, VK_RETURN, false},
    {SDL_SCANCODE_LCTRL, 0x1D, VK_CONTROL, false},
    {SDL_SCANCODE_A, 0x1E, 0, false},
    {SDL_SCANCODE_S, 0x1F, 0, false},
    {SDL_SCANCODE_D, 0x20, 0, false},
    {SDL_SCANCODE_F, 0x21, 0, false},
    {SDL_SCANCODE_G, 0x22, 0, false},
    {SDL_SCANCODE_H, 0x23, 0, false},
    {SDL_SCANCODE_J, 0x24, 0, false},
    {SDL_SCANCODE_K, 0x25, 0, false},
    {SDL_SCANCODE_L, 0x26, 0, false},
    {SDL_SCANCODE_SEMICOLON, 0x27, 0, false},
    {SDL_SCANCODE_APOSTROPHE, 0x28, 0, false},
    {SDL_SCANCODE_GRAVE, 0x29, 0, false},
    {SDL_SCANCODE_LSHIFT, 0x2A, VK_SHIFT, false},
    {SDL_SCANCODE_BACKSLASH, 0x2B, 0, false},
    {SDL_SCANCODE_NONUSHASH, 0x2B, 0, false},
    {SDL_SCANCODE_Z, 0x2C, 0, false},
    {SDL_SCANCODE_X, 0x2D, 0, false},
    {SDL_SCANCODE_C, 0x2E, 0, false},
    {SDL_SCANCODE_V, 0x2F, 0, false},
    {SDL_SCANCODE_B, 0x30, 0, false},
    {SDL_SCANCODE_N, 0x31, 0, false},
    {SDL_SCANCODE_M, 0x32, 0, false},
    {SDL_SCANCODE_COMMA, 0x33, 0, false},
    {SDL_SCANCODE_PERIOD, 0x34, 0, false},
    {SDL_SCANCODE_SLASH, 0x35, 0, false},
    {SDL_SCANCODE_RSHIFT, 0x36, VK_SHIFT, false},
    {SDL_SCANCODE_KP_MULTIPLY, 0x37, VK_MULTIPLY, false},
    {SDL_SCANCODE_LALT, 0x38, VK_MENU, false},
    {SDL_SCANCODE_SPACE, 0x39, VK_SPACE, false},
    {SDL_SCANCODE_CAPSLOCK, 0x3A, VK_CAPITAL, false},
    {SDL_SCANCODE_F1, 0x3B, VK_F1, false},
    {SDL_SCANCODE_F2, 0x3C, VK_F1 + 1, false},
    {SDL_SCANCODE_F3, 0x3D, VK_F1 + 2, false},
    {SDL_SCANCODE_F4, 0x3E, VK_F1 + 3, false},
    {SDL_SCANCODE_F5, 0x3F, VK_F1 + 4, false},
    {SDL_SCANCODE_F6, 0x40, VK_F1 + 5, false},
    {SDL_SCANCODE_F7, 0x41, VK_F1 + 6, false},
    {SDL_SCANCODE_F8, 0x42, VK_F1 + 7, false},
    {SDL_SCANCODE_F9, 0x43, VK_F1 + 8, false},
    {SDL_SCANCODE_F10, 0x44, VK_F1 + 9, false},
    {SDL_SCANCODE_NUMLOCKCLEAR, 0x45, VK_NUMLOCK, true},
    {SDL_SCANCODE_PAUSE, 0x45, VK_PAUSE, false},
    {SDL_SCANCODE_SCROLLLOCK, 0x46, VK_SCROLL, false},
    {SDL_SCANCODE_KP_7, 0x47, VK_HOME, false},
    {SDL_SCANCODE_KP_8, 0x48, VK_UP, false},
    {SDL_SCANCODE_KP_9, 0x49, VK_PRIOR, false},
    {SDL_SCANCODE_KP_MINUS, 0x4A, VK_SUBTRACT, false},
    {SDL_SCANCODE_KP_4, 0x4B, VK_LEFT, false},
    {SDL_SCANCODE_KP_5, 0x4C, VK_CLEAR, false},
    {SDL_SCANCODE_KP_6, 0x4D, VK_RIGHT, false},
    {SDL_SCANCODE_KP_PLUS, 0x4E, VK_ADD, false},
    {SDL_SCANCODE_KP_1, 0x4F, VK_END, false},
    {SDL_SCANCODE_KP_2, 0x50, VK_DOWN, false},
    {SDL_SCANCODE_KP_3, 0x51, VK_NEXT, false},
    {SDL_SCANCODE_KP_0, 0x52, VK_INSERT, false},
    {SDL_SCANCODE_KP_PERIOD, 0x53, VK_DELETE, false},
    {SDL_SCANCODE_NONUSBACKSLASH, 0x56, VK_OEM_102, false},
    {SDL_SCANCODE_F11, 0x57, VK_F1 + 10, false},
    {SDL_SCANCODE_F12, 0x58, VK_F1 + 11, false},
    {SDL_SCANCODE_LANG2, 0x71, 0x19, false},  // next to the space bar of Korean keyboards
    {SDL_SCANCODE_LANG1, 0x72, 0x15, false},
    {SDL_SCANCODE_KP_ENTER, 0x1C, VK_RETURN, true},
    {SDL_SCANCODE_RCTRL, 0x1D, VK_CONTROL, true},
    {SDL_SCANCODE_KP_DIVIDE, 0x35, VK_DIVIDE, true},
    {SDL_SCANCODE_PRINTSCREEN, 0x37, VK_SNAPSHOT, true},
    {SDL_SCANCODE_RALT, 0x38, VK_MENU, true},
    {SDL_SCANCODE_HOME, 0x47, VK_HOME, true},
    {SDL_SCANCODE_UP, 0x48, VK_UP, true},
    {SDL_SCANCODE_PAGEUP, 0x49, VK_PRIOR, true},
    {SDL_SCANCODE_LEFT, 0x4B, VK_LEFT, true},
    {SDL_SCANCODE_RIGHT, 0x4D, VK_RIGHT, true},
    {SDL_SCANCODE_END, 0x4F, VK_END, true},
    {SDL_SCANCODE_DOWN, 0x50, VK_DOWN, true},
    {SDL_SCANCODE_PAGEDOWN, 0x51, VK_NEXT, true},
    {SDL_SCANCODE_INSERT, 0x52, VK_INSERT, true},
    {SDL_SCANCODE_DELETE, 0x53, VK_DELETE, true},
    {SDL_SCANCODE_LGUI, 0x5B, VK_LWIN, true},
    {SDL_SCANCODE_RGUI, 0x5C, VK_RWIN, true},
    {SDL_SCANCODE_APPLICATION, 0x5D, VK_APPS, true},
};

static const KeyEntry * FindKey(SDL_Scancode code) {
    for (const KeyEntry & entry : s_keys) {
        if (entry.sdlCode == code) return &entry;
    }
    return nullptr;
}

KeyScanCode ToKeyScanCode(SDL_Scancode code) {
    const KeyEntry * entry = FindKey(code);
    return entry ? KeyScanCode{entry->scanCode, entry->extended} : KeyScanCode{0, false};
}

SDL_Scancode KeyFromScanCode(u32 scanCode) {
    for (const KeyEntry & entry : s_keys) {
        if (entry.scanCode == scanCode) return entry.sdlCode;
    }
    return SDL_SCANCODE_UNKNOWN;
}

SDL_Scancode KeyFromVirtualKey(u32 key) {
    for (const KeyEntry & entry : s_keys) {
        // Prefers the navigation keys over the same keys on the number pad.
        if (entry.virtualKey == key && (entry.extended || key < VK_PRIOR || key > VK_DELETE))
            return entry.sdlCode;
    }
    return SDL_SCANCODE_UNKNOWN;
}

// Virtual key for the character that the key types without Shift.
static u32 VirtualKeyFromCharacter(SDL_Keycode character) {
    if (character >= 'a' && character <= 'z') return character - 'a' + 'A';
    switch (character) {
    case ';': return VK_OEM_1;
    case '=': return VK_OEM_PLUS;
    case ',': return VK_OEM_COMMA;
    case '-': return VK_OEM_MINUS;
    case '.': return VK_OEM_PERIOD;
    case '/': return VK_OEM_2;
    case '`': return VK_OEM_3;
    case '[': return VK_OEM_4;
    case '\\': return VK_OEM_5;
    case ']': return VK_OEM_6;
    case '\'': return VK_OEM_7;
    default: return 0;
    }
}

// In layouts without the characters above, the key has its virtual key of the US layout.
static u32 VirtualKeyFromUsLayout(SDL_Scancode code) {
    if (code >= SDL_SCANCODE_A && code <= SDL_SCANCODE_Z) return code - SDL_SCANCODE_A + 'A';
    switch (code) {
    case SDL_SCANCODE_SEMICOLON: return VK_OEM_1;
    case SDL_SCANCODE_EQUALS: return VK_OEM_PLUS;
    case SDL_SCANCODE_COMMA: return VK_OEM_COMMA;
    case SDL_SCANCODE_MINUS: return VK_OEM_MINUS;
    case SDL_SCANCODE_PERIOD: return VK_OEM_PERIOD;
    case SDL_SCANCODE_SLASH: return VK_OEM_2;
    case SDL_SCANCODE_GRAVE: return VK_OEM_3;
    case SDL_SCANCODE_LEFTBRACKET: return VK_OEM_4;
    case SDL_SCANCODE_RIGHTBRACKET: return VK_OEM_6;
    case SDL_SCANCODE_APOSTROPHE: return VK_OEM_7;
    default: return VK_OEM_5;
    }
}

u32 KeyGetVirtualKey(const SDL_Keysym & key) {
    const bool hasNumLock = key.mod & KMOD_NUM;
    if (hasNumLock && key.scancode == SDL_SCANCODE_KP_0) return VK_NUMPAD0;
    if (hasNumLock && key.scancode == SDL_SCANCODE_KP_PERIOD) return VK_DECIMAL;
    if (hasNumLock && key.scancode >= SDL_SCANCODE_KP_1 && key.scancode <= SDL_SCANCODE_KP_9) {
        return VK_NUMPAD0 + 1 + key.scancode - SDL_SCANCODE_KP_1;
    }
    const KeyEntry * entry = FindKey(key.scancode);
    if (!entry) return 0;
    if (entry->virtualKey) return entry->virtualKey;
    const u32 characterKey = VirtualKeyFromCharacter(key.sym);
    return characterKey ? characterKey : VirtualKeyFromUsLayout(key.scancode);
}

// The label as printed on keys. Accented letters stay lower case, because on many keyboards they share keys with
// digits.
static char16_t ToUpperKeyLabel(char16_t letter) {
    constexpr std::u16string_view LETTERS_WITH_OWN_KEY = u"\u00E4\u00E5\u00E6\u00F1\u00F6\u00F8\u00FC";
    constexpr char16_t CASE_DISTANCE = 32;  // also valid for Greek and Cyrillic
    const auto isInRange = [&](char16_t first, char16_t last) { return letter >= first && letter <= last; };
    const bool isLowercase = isInRange('a', 'z') ||
                             LETTERS_WITH_OWN_KEY.find(letter) != LETTERS_WITH_OWN_KEY.npos ||
                             isInRange(0x3B1, 0x3C1) || isInRange(0x3C3, 0x3C9) || isInRange(0x430, 0x44F);
    return static_cast<char16_t>(isLowercase ? letter - CASE_DISTANCE : letter);
}

char16_t HostKeyChar(u32 scanCode) {
    constexpr char US_LAYOUT[] = "\0\0"
                                 "1234567890-="
                                 "\0\0"
                                 "QWERTYUIOP[]"
                                 "\0\0"
                                 "ASDFGHJKL;'`"
                                 "\0"
                                 "\\ZXCVBNM,./";
    SDL_Keycode key = 0;
    WindowThreadRun([&] { key = SDL_GetKeyFromScancode(KeyFromScanCode(scanCode)); });
    switch (key) {
    case SDLK_KP_MULTIPLY: return '*';
    case SDLK_KP_MINUS: return '-';
    case SDLK_KP_PLUS: return '+';
    }
    if (key > 0 && key <= UINT16_MAX) return ToUpperKeyLabel(static_cast<char16_t>(key));
    if (const char16_t accent = WindowX11GetDeadKey(scanCode)) return accent;
    return scanCode < std::size(US_LAYOUT) ? static_cast<char16_t>(US_LAYOUT[scanCode]) : u'\0';
}

// Combines dead keys with the next letter, by the rules of the player's locale.
static xkb_compose_state * CreateComposer() {
    xkb_context * context = xkb_context_new(XKB_CONTEXT_NO_DEFAULT_INCLUDES);
    for (const char * name : {"LC_ALL", "LC_CTYPE", "LANG", ""}) {
        const char * locale = *name ? std::getenv(name) : "C.UTF-8";
        if (!locale || !*locale) continue;
        xkb_compose_table * table =
            xkb_compose_table_new_from_locale(context, locale, XKB_COMPOSE_COMPILE_NO_FLAGS);
        if (table) return xkb_compose_state_new(table, XKB_COMPOSE_STATE_NO_FLAGS);
    }
    return nullptr;
}

// Converts to the X server's key number, which differs from the scan code for keys that the first PC keyboards did
// not have.
static u32 ToX11ScanCode(SDL_Scancode code) {
    switch (code) {
    // Left of the right Shift on Japanese and Brazilian keyboards.
    case SDL_SCANCODE_INTERNATIONAL1: return 89;
    case SDL_SCANCODE_KP_DIVIDE: return 98;
    case SDL_SCANCODE_KP_COMMA: return 121;
    case SDL_SCANCODE_INTERNATIONAL3: return 124;  // the yen key
    default: break;
    }
    const KeyScanCode pcKey = ToKeyScanCode(code);
    return pcKey.extended ? 0 : pcKey.scanCode;
}

static xkb_compose_state * GetComposer() {  // null: the locale has no compose table
    static xkb_compose_state * const s_composer = CreateComposer();
    return s_composer;
}

void KeyClearDeadKey() {
    if (GetComposer()) xkb_compose_state_reset(GetComposer());
}

std::string KeyGetTypedText(const SDL_Keysym & key) {
    const u32 symbol = WindowX11GetSymbol(ToX11ScanCode(key.scancode), key.mod);
    if (!symbol) return {};
    char text[64] = {};
    xkb_compose_status status = XKB_COMPOSE_NOTHING;
    if (GetComposer()) {
        if (xkb_compose_state_feed(GetComposer(), symbol) == XKB_COMPOSE_FEED_IGNORED) return {};
        status = xkb_compose_state_get_status(GetComposer());
    }
    switch (status) {
    case XKB_COMPOSE_NOTHING: xkb_keysym_to_utf8(symbol, text, sizeof text); break;
    case XKB_COMPOSE_COMPOSED: xkb_compose_state_get_utf8(GetComposer(), text, sizeof text); break;
    default: break;
    }
    return static_cast<u8>(*text) < ' ' || *text == 0x7F ? "" : text;
}

char16_t KeyGetControlCharacter(u32 key, bool isCtrlHeld) {
    if (isCtrlHeld && key >= 'A' && key <= 'Z') return static_cast<char16_t>(key - 'A' + 1);
    switch (key) {
    case VK_BACK: return isCtrlHeld ? 0x7F : '\b';
    case VK_TAB: return isCtrlHeld ? 0 : '\t';
    case VK_RETURN: return isCtrlHeld ? '\n' : '\r';
    case VK_ESCAPE: return 0x1B;
    default: return 0;
    }
}

// Held keys, readable by any thread.
static std::atomic<u64> s_heldKeys[4];

void KeySetDown(u32 key, bool isDown) {
    const u64 bit = u64{1} << (key & 63);  // each word has 64 keys
    if (isDown) {
        s_heldKeys[key >> 6 & 3].fetch_or(bit, std::memory_order_relaxed);
    } else {
        s_heldKeys[key >> 6 & 3].fetch_and(~bit, std::memory_order_relaxed);
    }
}

bool HostKeyIsDown(u32 key) {
    if (!WindowGetFocus()) return WindowX11IsModifierDown(key);
    return key < 256 && (s_heldKeys[key >> 6].load(std::memory_order_relaxed) >> (key & 63) & 1);
}

static std::atomic<u32> s_toggles;

void KeySetToggles(u32 modifiers) { s_toggles.store(modifiers, std::memory_order_relaxed); }

bool HostKeyIsToggled(u32 key) {
    const u32 toggles = s_toggles.load(std::memory_order_relaxed);
    switch (key) {
    case VK_CAPITAL: return toggles & KMOD_CAPS;
    case VK_NUMLOCK: return toggles & KMOD_NUM;
    case VK_SCROLL: return toggles & KMOD_SCROLL;
    default: return false;
    }
}
