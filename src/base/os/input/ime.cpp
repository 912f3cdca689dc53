#include "base/os/input/ime.h"
#include "base/os/input/imeevent.h"
#include "base/os/input/textclient.h"
#include "base/os/system/splice.h"
#include "base/os/system/sysinfo.h"
#include "base/rtl/str.h"
#include <span>

namespace {

// A copy of the focused edit field's text, including the current composition.
struct FieldState {
    TArray<char16_t> text;
    u32 start = 0;  // start of the composition, or of the selection
    u32 end = 0;
    u32 caret = 0;
    bool isComposing = false;
    TArray<ImeRun> runs;
};

struct Ime {
    HWindow window = nullptr;
    bool isEnabled = false;
    bool usesTextServices = false;
    ImeLanguage language = IME_LANG_NONE;
    bool isOpen = false;             // the player is composing; false: letters are typed directly
    bool isReceivingResult = false;  // the following WM_CHAR messages are the result of a composition
    FieldState field;
};

Ime & GetIme() {
    static Ime & s_ime = *new Ime;
    return s_ime;
}

// --- composing on the host's text ---

// Detects the language from the script, since players may use another language than that of their desktop.
ImeLanguage DetectLanguage(const HostComposition & composition, ImeLanguage previous) {
    static constexpr struct {
        char16_t first, last;
        ImeLanguage language;
    } SCRIPTS[] = {
        {0x1100, 0x11FF, IME_LANG_KOR},  // Hangul jamo
        {0x3130, 0x318F, IME_LANG_KOR},  // Hangul compatibility jamo
        {0xAC00, 0xD7AF, IME_LANG_KOR},  // Hangul syllables
        {0x3040, 0x30FF, IME_LANG_JPN},  // kana
        {0x3100, 0x312F, IME_LANG_CHT},  // bopomofo
    };
    constexpr char16_t FIRST_IDEOGRAPH = 0x3400, LAST_IDEOGRAPH = 0x9FFF;  // used by all four languages
    for (const char16_t character : std::span(composition.text, composition.length)) {
        for (const auto & script : SCRIPTS)
            if (character >= script.first && character <= script.last) return script.language;
        if (!previous && character >= FIRST_IDEOGRAPH && character <= LAST_IDEOGRAPH) previous = IME_LANG_CHS;
    }
    return previous;
}

void PostStatus() { ImePostStatus(GetIme().isOpen, GetIme().language); }

// Whether the input method is on is derived from what the player types, since the host does not report it.
void SetOpen(bool isOpen, ImeLanguage language) {
    Ime & ime = GetIme();
    if (ime.isOpen == isOpen && ime.language == language) return;
    ime.isOpen = isOpen;
    ime.language = language;
    PostStatus();
}

void PostComposition() {
    const Ime & ime = GetIme();
    const FieldState & field = ime.field;
    ImePostComposition({field.text.Data(), field.text.Count(), field.start, field.end, field.caret,
                        field.isComposing, field.isComposing && ime.language == IME_LANG_KOR,
                        field.runs.Data(), field.runs.Count()});
}

// Replaces the composition, or the selection if there is none.
void ReplaceActiveRange(const char16_t * text, u32 chars) {
    FieldState & field = GetIme().field;
    ArraySplice(&field.text, field.start, field.end - field.start, text, chars);
    field.end = field.start + chars;
}
void DeleteActiveRange() { ReplaceActiveRange(u"", 0); }

// Adds attribute runs for the clause being converted, and for the text before and after it.
void AddClauseRuns(const HostComposition & composition) {
    FieldState & field = GetIme().field;
    const u32 targetStart = std::min(composition.targetStart, composition.length);
    const u32 targetEnd = targetStart + std::min(composition.targetLength, composition.length - targetStart);
    const u32 otherAttribute = targetStart < targetEnd ? ATTR_CONVERTED : ATTR_INPUT;
    for (const ImeRun & run :
         {ImeRun{0, targetStart, otherAttribute}, ImeRun{targetStart, targetEnd, ATTR_TARGET_CONVERTED},
          ImeRun{targetEnd, composition.length, otherAttribute}}) {
        if (run.start < run.end)
            field.runs.Add({field.start + run.start, field.start + run.end, run.attribute});
    }
}

void ShowComposition() {
    HostComposition composition;
    HostImeGetComposition(GetIme().window, &composition);
    if (!composition.length) return;  // the composition has ended meanwhile; its message follows
    const ImeLanguage language = DetectLanguage(composition, GetIme().language);
    // Edit fields accept compositions only with a language. Without one, for instance with dead keys, the result
    // arrives as typed characters.
    if (!language) return;
    SetOpen(true, language);
    FieldState & field = GetIme().field;
    ReplaceActiveRange(composition.text, composition.length);
    field.caret = field.start + std::min(composition.cursor, composition.length);
    field.isComposing = true;
    field.runs.Clear();
    AddClauseRuns(composition);
    PostComposition();
}

void EndComposition() {
    FieldState & field = GetIme().field;
    // The composition of another field, which has already ended it.
    if (!field.isComposing && !GetIme().isReceivingResult) return;
    // Without a result the composition is removed. Typed characters may follow, which the field inserts itself.
    if (field.isComposing && !GetIme().isReceivingResult) DeleteActiveRange();
    field.start = field.caret = field.end;
    field.isComposing = GetIme().isReceivingResult = false;
    field.runs.Clear();
    PostComposition();
}

bool IsLetter(uptr character) {
    constexpr uptr LOWERCASE_BIT = 0x20;
    return (character | LOWERCASE_BIT) >= 'a' && (character | LOWERCASE_BIT) <= 'z';
}

// Characters of a composition's result are inserted here, and not sent to the field a second time.
void HandleCharacter(HostMessage * message) {
    Ime & ime = GetIme();
    if (!ime.isReceivingResult) {
        if (IsLetter(message->wparam)) SetOpen(false, ime.language);
        return;
    }
    const char16_t character = static_cast<char16_t>(std::exchange(message->wparam, 0));
    ReplaceActiveRange(&character, 1);
    ime.field.start = ime.field.end;
}

bool FilterMessage(HostMessage * message) {
    Ime & ime = GetIme();
    if (message->window != ime.window || ime.usesTextServices) return false;
    if (message->message == WM_INPUTLANGCHANGE) PostStatus();
    if (!ime.isEnabled) return false;
    switch (message->message) {
    case WM_CHAR: HandleCharacter(message); return false;
    case WM_IME_STARTCOMPOSITION: return true;
    case WM_IME_COMPOSITION:
        if (!(message->lparam & GCS_RESULTSTR)) {
            ShowComposition();
        } else if (ime.field.isComposing) {
            DeleteActiveRange();
            ime.isReceivingResult = true;
        }
        return true;
    case WM_IME_ENDCOMPOSITION: EndComposition(); return true;
    default: return false;
    }
}

bool ConsumeKey(const HostMessage & message) {
    const Ime & ime = GetIme();
    return ime.usesTextServices && message.window == ime.window && TextClientConsumeKey(message);
}

void OnFocus(HWindow window, bool hasFocus) {
    const Ime & ime = GetIme();
    if (window != ime.window || !hasFocus) return;
    if (ime.usesTextServices)
        TextClientRefocus();
    else
        PostStatus();
}

constexpr OsInputMethod INPUT_METHOD = {ConsumeKey, FilterMessage, OnFocus,
                                        ImeSetText, ImeSetTextExt, ImeSetSelection};

}  // namespace

// --- window ---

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
    GetIme() = {};
    GetIme().language = ImeGetUserLanguage();  // the host does not report the active input method
}

void ImeAttachWindow(HWindow window) {
    Ime & ime = GetIme();
    ime.window = window;
    ime.usesTextServices = TextClientStart(window);
    // Enabled when an edit field gets the focus, so that other keys work as usual.
    HostImeEnable(window, false);
    OsInputSetMethod(&INPUT_METHOD);
}

void ImeShutdown(HWindow window) {
    Ime & ime = GetIme();
    if (window != ime.window) return;
    OsInputSetMethod(nullptr);
    HostImeEnable(window, true);  // for the edit fields of native dialogs
    if (ime.usesTextServices) TextClientStop();
    ime = {};
}

void ImeSetSystemUi(bool isEnabled) {
    if (GetIme().usesTextServices) TextClientSetSystemUi(isEnabled);
}

// --- the focused field ---

void ImeEnable(HWindow window) {
    GetIme().isEnabled = true;
    if (GetIme().usesTextServices) return TextClientSetFocused(true);
    HostImeEnable(window, true);
    PostStatus();  // each field expects the status when it gets the focus
}

void ImeDisable(HWindow window) {
    ImeCancelComposition();
    EndComposition();  // now, because the host's message would arrive after the field has lost the focus
    GetIme().isEnabled = false;
    if (GetIme().usesTextServices)
        TextClientSetFocused(false);
    else
        HostImeEnable(window, false);
}

void ImeSetText(const char16_t * text, u32 chars) {
    FieldState & field = GetIme().field;
    const auto * end = StrChr(text, u'\0', chars);
    const u32 length = end ? static_cast<u32>(end - text) : chars;
    if (GetIme().usesTextServices) return TextClientSetText(text, length);
    field.text.Clear();
    field.text.AddArray(text, length);
    ImeSetSelection(field.caret, field.start, field.end);
}

u32 ImeSetSelection(u32 caret, u32 start, u32 end) {
    FieldState & field = GetIme().field;
    if (GetIme().usesTextServices) {
        TextClientSetSelection(caret, start, end);
        return end;
    }
    const u32 length = field.text.Count();
    field.caret = std::min(caret, length);
    field.start = std::min(std::min(start, end), length);
    field.end = std::min(std::max(start, end), length);
    return end;
}

void ImeSetTextExt(const HostRect & rect) {
    if (GetIme().usesTextServices)
        TextClientSetRect(rect);
    else
        HostImeSetCaret(GetIme().window, rect);
}

// --- candidates ---

// Only text services report candidates to the game, and they have a single list.
void ImeCloseCandidates(u32) {
    if (GetIme().usesTextServices) TextClientCloseCandidates();
}
void ImeSelectCandidate(u32, u32 candidate) {
    if (GetIme().usesTextServices) TextClientSelectCandidate(candidate);
}
void ImeSelectCandidatePage(u32 list, u32 candidate) { ImeSelectCandidate(list, candidate); }

void ImePageDown() { OsSendPageDown(); }
void ImePageUp() { OsSendPageUp(); }

static void FinishComposition(HostImeText text) {
    if (GetIme().usesTextServices)
        TextClientEndComposition();
    else if (GetIme().window)
        HostImeFinish(GetIme().window, text);
}
void ImeCancelComposition() { FinishComposition(HOST_IME_DISCARD_TEXT); }
void ImeCompleteComposition() { FinishComposition(HOST_IME_COMMIT_TEXT); }
