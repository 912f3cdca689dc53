#include "base/os/input/ime.h"
#include "base/os/input/imeevent.h"
#include "base/os/input/textclient.h"
#include "base/os/system/splice.h"
#include "base/os/system/sysinfo.h"
#include "base/rtl/str.h"
#include <span>

namespace {

// The focused edit field, with what the host composes mixed in.
struct Mirror {
    TArray<char16_t> text;
    u32 start = 0;  // of the composition, or of the selection
    u32 end = 0;
    u32 caret = 0;
    bool isComposing = false;
    TArray<ImeRun> runs;
};

struct Ime {
    HWindow window = nullptr;
    bool isEnabled = false;
    bool hasServices = false;
    ImeLanguage language = IME_LANG_NONE;
    bool isOpen = false;       // the player composes; else letters come as they are
    bool takesResult = false;  // the characters that come now are a finished composition
    Mirror mirror;
};

Ime & State() {
    static Ime & s_ime = *new Ime;
    return s_ime;
}

// --- composing on the host's text ---

// Players also write other languages than their desktop's: the script tells.
ImeLanguage LanguageOf(const HostComposition & composition, ImeLanguage previous) {
    static constexpr struct {
        char16_t first, last;
        ImeLanguage language;
    } SCRIPTS[] = {
        {0x1100, 0x11FF, IME_LANG_KOR},  // the letters of Korean
        {0x3130, 0x318F, IME_LANG_KOR},  // the same, standing alone
        {0xAC00, 0xD7AF, IME_LANG_KOR},  // its syllables
        {0x3040, 0x30FF, IME_LANG_JPN},  // kana
        {0x3100, 0x312F, IME_LANG_CHT},  // bopomofo
    };
    constexpr char16_t FIRST_IDEOGRAPH = 0x3400, LAST_IDEOGRAPH = 0x9FFF;  // all four have these
    for (const char16_t character : std::span(composition.text, composition.length)) {
        for (const auto & script : SCRIPTS)
            if (character >= script.first && character <= script.last) return script.language;
        if (!previous && character >= FIRST_IDEOGRAPH && character <= LAST_IDEOGRAPH) previous = IME_LANG_CHS;
    }
    return previous;
}

void PostStatus() { ImePostStatus(State().isOpen, State().language); }

// Whether it is switched on shows in what the player types.
void SetStatus(bool isOpen, ImeLanguage language) {
    Ime & ime = State();
    if (ime.isOpen == isOpen && ime.language == language) return;
    ime.isOpen = isOpen;
    ime.language = language;
    PostStatus();
}

void PostMirror() {
    const Ime & ime = State();
    const Mirror & mirror = ime.mirror;
    ImePostComposition({mirror.text.Data(), mirror.text.Count(), mirror.start, mirror.end, mirror.caret,
                        mirror.isComposing, mirror.isComposing && ime.language == IME_LANG_KOR,
                        mirror.runs.Data(), mirror.runs.Count()});
}

// Puts text in the place of the composition or the selection.
void ReplaceMarked(const char16_t * text, u32 chars) {
    Mirror & mirror = State().mirror;
    ArraySplice(&mirror.text, mirror.start, mirror.end - mirror.start, text, chars);
    mirror.end = mirror.start + chars;
}

// The clause that is being converted, and what lies on both sides of it.
void ReadClauses(const HostComposition & composition) {
    Mirror & mirror = State().mirror;
    const u32 target = std::min(composition.targetStart, composition.length);
    const u32 targetEnd = target + std::min(composition.targetLength, composition.length - target);
    const u32 others = target < targetEnd ? ATTR_CONVERTED : ATTR_INPUT;
    for (const ImeRun & run : {ImeRun{0, target, others}, ImeRun{target, targetEnd, ATTR_TARGET_CONVERTED},
                               ImeRun{targetEnd, composition.length, others}}) {
        if (run.start < run.end)
            mirror.runs.Add({mirror.start + run.start, mirror.start + run.end, run.attribute});
    }
}

void ShowComposition() {
    HostComposition composition;
    HostImeGetComposition(State().window, &composition);
    if (!composition.length) return;  // it has ended meanwhile, and the message for that follows
    const ImeLanguage language = LanguageOf(composition, State().language);
    // A field takes compositions only with a language. What accents lead to, for example, comes as typed.
    if (!language) return;
    SetStatus(true, language);
    Mirror & mirror = State().mirror;
    ReplaceMarked(composition.text, composition.length);
    mirror.caret = mirror.start + std::min(composition.cursor, composition.length);
    mirror.isComposing = true;
    mirror.runs.Clear();
    ReadClauses(composition);
    PostMirror();
}

void EndComposition() {
    Mirror & mirror = State().mirror;
    if (!mirror.isComposing && !State().takesResult) return;  // another field's, which has ended it itself
    // What has no result yet is given up, or comes as typed characters: the field adds those itself.
    if (mirror.isComposing && !State().takesResult) ReplaceMarked(u"", 0);
    mirror.start = mirror.caret = mirror.end;
    mirror.isComposing = State().takesResult = false;
    mirror.runs.Clear();
    PostMirror();
}

bool IsLetter(uptr character) { return (character | 0x20) >= 'a' && (character | 0x20) <= 'z'; }

// The result takes the composition's place, character by character, and is not typed a second time.
void TakeCharacter(HostMessage * message) {
    Ime & ime = State();
    if (!ime.takesResult) {
        if (IsLetter(message->wparam)) SetStatus(false, ime.language);
        return;
    }
    const char16_t character = static_cast<char16_t>(std::exchange(message->wparam, 0));
    ReplaceMarked(&character, 1);
    ime.mirror.start = ime.mirror.end;
}

bool Filter(HostMessage * message) {
    Ime & ime = State();
    if (message->window != ime.window || ime.hasServices) return false;
    if (message->message == WM_INPUTLANGCHANGE) PostStatus();
    if (!ime.isEnabled) return false;
    switch (message->message) {
    case WM_CHAR: TakeCharacter(message); return false;
    case WM_IME_STARTCOMPOSITION: return true;
    case WM_IME_COMPOSITION:
        if (!(message->lparam & GCS_RESULTSTR)) {
            ShowComposition();
        } else if (ime.mirror.isComposing) {
            ReplaceMarked(u"", 0);
            ime.takesResult = true;
        }
        return true;
    case WM_IME_ENDCOMPOSITION: EndComposition(); return true;
    default: return false;
    }
}

bool ConsumeKey(const HostMessage & message) {
    const Ime & ime = State();
    return ime.hasServices && message.window == ime.window && TextClientConsumeKey(message);
}

void OnFocus(HWindow window, bool hasFocus) {
    const Ime & ime = State();
    if (window != ime.window || !hasFocus) return;
    if (ime.hasServices)
        TextClientRefocus();
    else
        PostStatus();
}

constexpr OsInputMethod METHOD = {ConsumeKey, Filter, OnFocus, ImeSetText, ImeSetTextExt, ImeSetSelection};

}  // namespace

// --- the device window's life ---

ImeLanguage ImeGetUserLanguage() {
    constexpr u32 KOREAN = 1, TRADITIONAL_CHINESE = 6, SIMPLIFIED_CHINESE = 7, JAPANESE = 8;
    switch (OsGetUserLanguage()) {
    case KOREAN: return IME_LANG_KOR;
    case TRADITIONAL_CHINESE: return IME_LANG_CHT;
    case SIMPLIFIED_CHINESE: return IME_LANG_CHS;
    case JAPANESE: return IME_LANG_JPN;
    default: return IME_LANG_NONE;
    }
}

void ImeInitialize() {
    State() = {};
    State().language = ImeGetUserLanguage();  // the host does not tell which input method is in use
}

void ImeAttachWindow(HWindow window) {
    Ime & ime = State();
    ime.window = window;
    ime.hasServices = TextClientStart(window);
    HostImeEnable(window, false);  // until a field has the focus: keys are keys
    OsInputSetMethod(&METHOD);
}

void ImeShutdown(HWindow window) {
    Ime & ime = State();
    if (window != ime.window) return;
    OsInputSetMethod(nullptr);
    HostImeEnable(window, true);  // native dialogs have fields too
    if (ime.hasServices) TextClientStop();
    ime = {};
}

void ImeSetSystemUi(bool on) {
    if (State().hasServices) TextClientSetSystemUi(on);
}

// --- the focused field ---

void ImeEnable(HWindow window) {
    State().isEnabled = true;
    if (State().hasServices) return TextClientFocus(true);
    HostImeEnable(window, true);
    PostStatus();  // each field learns it anew
}

void ImeDisable(HWindow window) {
    ImeCancelComposition();
    EndComposition();  // the host's word comes too late for this field
    State().isEnabled = false;
    if (State().hasServices)
        TextClientFocus(false);
    else
        HostImeEnable(window, false);
}

void ImeSetText(const char16_t * text, u32 chars) {
    Mirror & mirror = State().mirror;
    const auto * end = StrChr(text, 0, chars);
    const u32 length = end ? static_cast<u32>(end - text) : chars;
    if (State().hasServices) return TextClientSetText(text, length);
    mirror.text.Clear();
    mirror.text.AddArray(text, length);
    ImeSetSelection(mirror.caret, mirror.start, mirror.end);
}

u32 ImeSetSelection(u32 caret, u32 start, u32 end) {
    Mirror & mirror = State().mirror;
    if (State().hasServices) {
        TextClientSetSelection(caret, start, end);
        return end;
    }
    const u32 length = mirror.text.Count();
    mirror.caret = std::min(caret, length);
    mirror.start = std::min(std::min(start, end), length);
    mirror.end = std::min(std::max(start, end), length);
    return end;
}

void ImeSetTextExt(const HostRect & rect) {
    if (State().hasServices)
        TextClientSetRect(rect);
    else
        HostImeSetCaret(State().window, rect);
}

// --- candidates ---

// Only text services give the game candidates to draw; they have one list.
void ImeCloseCandidates(u32) {
    if (State().hasServices) TextClientCloseCandidates();
}
void ImeSelectCandidate(u32, u32 candidate) {
    if (State().hasServices) TextClientSelectCandidate(candidate);
}
void ImeSelectCandidatePage(u32 list, u32 candidate) { ImeSelectCandidate(list, candidate); }

void ImePageDown() { OsSendPageDown(); }
void ImePageUp() { OsSendPageUp(); }

static void Finish(bool keep) {
    if (State().hasServices)
        TextClientEndComposition();
    else if (State().window)
        HostImeFinish(State().window, keep);
}
void ImeCancelComposition() { Finish(false); }
void ImeCompleteComposition() { Finish(true); }
