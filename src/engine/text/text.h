// text.h - every sentence that a player reads, from its number to the words on the screen.
//
// The program holds no sentences, only coded strings: the number of a sentence and what belongs into it. So a
// text from a server, kept in a window or sent along with an event has no language. It gets one when it is
// shown:
//
//     const CodedChar * text = TextEncode(TEXT_TRADE_OFFER, {{TEXT_NUM1, gold}, {TEXT_STR1, playerName}});
//     TextDecode(text, OnText, this);   // OnText(this, u"Maren offers 1,200 gold.")
//
// In the sentence, %num1% to %num6% stand for numbers and %str1% to %str3% for texts: TEXT_STR... is what
// somebody typed, TEXT_CODED... another coded string. Articles, endings and the dots in numbers are put right
// afterwards (textfixup.h).
//
// A coded string is zero-terminated, and a type of its own: ordinary text is not taken for one by mistake.
// What these functions give lies in a pool until the frame ends; who keeps it longer copies it into a
// TextBuffer. Null is "no text" everywhere: it decodes to the empty text, and to join it changes nothing.
//
// All of this belongs to the calling thread's property context; nothing is locked.
#pragma once
#include "base/rtl/array.h"
#include <initializer_list>

// Names a sentence: constexpr TextId TEXT_SELL{1021};
enum TextId : u32 {
};

// What all windows build on, the same in every set of string files.
constexpr TextId TEXT_EMPTY{0};
constexpr TextId TEXT_LINE_BREAK{2};
constexpr TextId TEXT_UNKNOWN{3};
constexpr TextId TEXT_NUMBER{4};           // %num1%
constexpr TextId TEXT_NEGATIVE{5};         // -%num1%
constexpr TextId TEXT_PARAGRAPH{7};        // an empty line between two texts
constexpr TextId TEXT_PLAIN{8};            // %str1%
constexpr TextId TEXT_LIST_SEPARATOR{9};   // a comma and a space
constexpr TextId TEXT_SUBJECT_FEMALE{10};  // the text that it begins speaks of a woman,
constexpr TextId TEXT_SUBJECT_MALE{11};    // or of a man
constexpr TextId TEXT_OK{23}, TEXT_CANCEL{24}, TEXT_YES{25}, TEXT_NO{26};
constexpr TextId TEXT_NONE{100298};  // of names and titles that have no text; reads as the empty one

// --- coded strings ---

enum class CodedChar : char16_t {
};
using TextBuffer = TArray<CodedChar>;  // of whoever keeps a coded string; empty, or with its terminator

enum TextNumber : u8 {
    TEXT_NUM1 = 1,
    TEXT_NUM2,
    TEXT_NUM3,
    TEXT_NUM4,
    TEXT_NUM5,
    TEXT_NUM6,
    TEXT_AGENT1 = 13,  // the agent whose name belongs there; see TextSubstituteParams
    TEXT_AGENT2,
    TEXT_AGENT3,
};
enum TextString : u8 {
    TEXT_STR1 = 7,
    TEXT_STR2,
    TEXT_STR3,
};
enum TextCoded : u8 {
    TEXT_CODED1 = 10,
    TEXT_CODED2,
    TEXT_CODED3,
};

struct TextArg {
    constexpr TextArg(TextNumber which, u32 value) : type(which), number(value) {}
    constexpr TextArg(TextString which, const char16_t * value) : type(which), string(value) {}
    constexpr TextArg(TextCoded which, const CodedChar * value) : type(which), coded(value) {}

    u8 type;
    union {
        u32 number;
        const char16_t * string;  // its control characters are left out; null: empty
        const CodedChar * coded;
    };
};
using TextArgs = std::initializer_list<TextArg>;

const CodedChar * TextEncode(TextId id, TextArgs args = {});
// Its first sentence, with these.
const CodedChar * TextEncodeFromCoded(const CodedChar * text, TextArgs args);
const CodedChar * TextAppend(const CodedChar * text, TextId id, TextArgs args = {});
const CodedChar * TextConcat(const CodedChar * text, const CodedChar * more);

// The same into a buffer of the caller's.
const CodedChar * TextBufferSet(TextBuffer * buffer, const CodedChar * text);
const CodedChar * TextBufferEncode(TextBuffer * buffer, TextId id, TextArgs args = {});
const CodedChar * TextBufferAppend(TextBuffer * buffer, TextId id, TextArgs args = {});
const CodedChar * TextBufferAppendCoded(TextBuffer * buffer, const CodedChar * text);

// Text from outside (a server, a file) becomes a coded string here or nowhere: null when it is none.
const CodedChar * TextValidateCoded(const char16_t * text);

// Puts the text that `proc` gives for a number in the place of each parameter from `first` to `last`, at most three;
// without one (null) the place stays empty. So agents get their names.
using TextParamProc = const CodedChar * (*)(u32 number);
const CodedChar * TextSubstituteParams(const CodedChar * text, TextNumber first, TextNumber last,
                                       TextParamProc proc);

u32 TextCodedLen(const CodedChar * text);  // without the terminator; 0 for null
bool TextIsSame(const CodedChar * a, const CodedChar * b);

// --- reading ---

// Calls `proc` with the text in the language of now: at once when its sentences are at hand, else from a later
// TextUpdate. The text is valid during the call. A damaged one gives the empty text and a line in the log.
// Who dies or changes his mind cancels with the same pair.
using TextProc = void (*)(void * param, const char16_t * text);
void TextDecode(const CodedChar * text, TextProc proc, void * param);
void TextDecodeCancel(TextProc proc, void * param);

// --- for the frame system and the start of the program ---

enum TextLanguage : u32 {
    TEXT_ENGLISH,
    TEXT_KOREAN,
    TEXT_FRENCH,
    TEXT_GERMAN,
    TEXT_ITALIAN,
    TEXT_SPANISH,
    TEXT_CHINESE_TRADITIONAL,
    TEXT_CHINESE_SIMPLIFIED,
    TEXT_JAPANESE,
    TEXT_POLISH,
    TEXT_RUSSIAN,
    TEXT_LANGUAGE_17 = 17,  // those between have no texts
    TEXT_LANGUAGE_COUNT = 18,
};

void TextUpdate(u32 ms);   // once a frame: reads string files, and delivers what waited for them
void TextBufferRecycle();  // then: what was encoded is no longer valid

TextLanguage TextGetLanguage();
void TextSetLanguage(TextLanguage language);  // for what is decoded from now on
void TextSetFeminine(bool isFeminine);        // the player's character, where a sentence speaks of it

// Sentences that only a server may name: a bit each, bit i of word i / 32. They are stored enciphered, and come
// with their key.
void TextSetSecurity(u32 count, const u32 * bits);

// Each language has its own string files, with `stringsPerFile` sentences each. `download` is asked once for every
// file that is needed; a missing one is looked for until it is there.
using TextDownloadProc = void (*)(u32 fileId);
void TextSetDownloadFunc(TextDownloadProc download, u32 stringsPerFile);
void TextSetLanguageFiles(TextLanguage language, u32 count, const u32 * fileIds);
