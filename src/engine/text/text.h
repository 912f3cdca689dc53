// text.h - all texts that a player reads, translated into the player's language.
//
// The program contains no sentences, only coded strings: the id of a sentence, and its parameters. So a text from a
// server, in a window or in an event does not depend on the language. It is translated when it is displayed:
//
//     const CodedChar * text = TextEncode(TEXT_TRADE_OFFER, {{TEXT_NUM1, gold}, {TEXT_STR1, playerName}});
//     TextDecode(text, OnText, this);   // OnText(this, u"Maren offers 1,200 gold.")
//
// In a sentence, %num1% to %num6% are replaced by numbers, and %str1% to %str3% by texts: TEXT_STR... is text that a
// user has typed, TEXT_CODED... is another coded string. Afterwards, articles, endings and thousands separators are
// corrected (textfixup.h).
//
// Coded strings are zero-terminated. They have their own type, so that they cannot be confused with ordinary text.
// Returned strings are stored in a pool until the end of the frame; to keep one, copy it to a TextBuffer. Null always
// means no text: it decodes to the empty text, and can be appended without effect.
//
// All state belongs to the property context of the calling thread. There are no locks.
#pragma once
#include "base/rtl/array.h"
#include <initializer_list>

// The id of a sentence: constexpr TextId TEXT_SELL{1021};
enum TextId : u32 {
};

// Basic texts, which all string files contain.
constexpr TextId TEXT_EMPTY{0};
constexpr TextId TEXT_LINE_BREAK{2};
constexpr TextId TEXT_UNKNOWN{3};
constexpr TextId TEXT_NUMBER{4};           // %num1%
constexpr TextId TEXT_NEGATIVE{5};         // -%num1%
constexpr TextId TEXT_PARAGRAPH{7};        // an empty line between two texts
constexpr TextId TEXT_PLAIN{8};            // %str1%
constexpr TextId TEXT_LIST_SEPARATOR{9};   // a comma and a space
constexpr TextId TEXT_SUBJECT_FEMALE{10};  // prefix of a text about a woman
constexpr TextId TEXT_SUBJECT_MALE{11};    // prefix of a text about a man
constexpr TextId TEXT_OK{23}, TEXT_CANCEL{24}, TEXT_YES{25}, TEXT_NO{26};
constexpr TextId TEXT_NONE{100298};  // for names and titles without a text; an empty sentence

// --- coded strings ---

enum class CodedChar : char16_t {
};
using TextBuffer = TArray<CodedChar>;  // a coded string with its terminator, or empty

enum TextNumber : u8 {
    TEXT_NUM1 = 1,
    TEXT_NUM2,
    TEXT_NUM3,
    TEXT_NUM4,
    TEXT_NUM5,
    TEXT_NUM6,
    TEXT_AGENT1 = 13,  // ids of agents, which TextSubstituteParams replaces by their names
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
        const char16_t * string;  // control characters are removed; null: empty
        const CodedChar * coded;
    };
};
using TextArgs = std::initializer_list<TextArg>;

const CodedChar * TextEncode(TextId id, TextArgs args = {});
// The first sentence of `text`, with other parameters.
const CodedChar * TextEncodeFromCoded(const CodedChar * text, TextArgs args);
const CodedChar * TextAppend(const CodedChar * text, TextId id, TextArgs args = {});
const CodedChar * TextConcat(const CodedChar * text, const CodedChar * suffix);

// The same, but the result is stored in the caller's buffer.
const CodedChar * TextBufferSet(TextBuffer * buffer, const CodedChar * text);
const CodedChar * TextBufferEncode(TextBuffer * buffer, TextId id, TextArgs args = {});
const CodedChar * TextBufferAppend(TextBuffer * buffer, TextId id, TextArgs args = {});
const CodedChar * TextBufferAppendCoded(TextBuffer * buffer, const CodedChar * text);

// Checks text from a server or file. Returns it as a coded string; null: it is not a valid one.
const CodedChar * TextValidateCoded(const char16_t * text);

// Replaces the number parameters from `first` to `last` (at most three) by the texts that `proc` returns for them;
// null: by an empty text. Used for the names of agents.
using TextParamProc = const CodedChar * (*)(u32 number);
const CodedChar * TextSubstituteParams(const CodedChar * text, TextNumber first, TextNumber last,
                                       TextParamProc proc);

u32 TextCodedLen(const CodedChar * text);  // without the terminator; null: 0
bool TextIsSame(const CodedChar * a, const CodedChar * b);

// --- decoding ---

// Calls `proc` with the text in the current language: immediately if its sentences are loaded, else from a later
// TextUpdate. The text is only valid during the call. For a damaged string, it is empty, and the damage is logged.
// Receivers that no longer need the text call TextDecodeCancel with the same arguments.
using TextProc = void (*)(void * param, const char16_t * text);
void TextDecode(const CodedChar * text, TextProc proc, void * param);
void TextDecodeCancel(TextProc proc, void * param);

// --- updates and settings ---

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
    TEXT_LANGUAGE_17 = 17,  // 11 to 16 are unused
    TEXT_LANGUAGE_COUNT = 18,
};

void TextUpdate(u32 ms);   // call once per frame: loads string files, and delivers pending texts
void TextBufferRecycle();  // call afterwards: invalidates all strings in the pool

TextLanguage TextGetLanguage();
void TextSetLanguage(TextLanguage language);  // for texts that are decoded later
void TextSetFeminine(bool isFeminine);        // grammatical gender of the player's character

// Sentences that only a server may use, as their text is encrypted; the server sends the key. One bit per id: bit i %
// 32 of word i / 32. `bits` must remain valid.
void TextSetSecurity(u32 count, const u32 * bits);

// Each language has its own string files, with `stringsPerFile` sentences each. `download` is called once per file,
// when it is first needed. The text system then waits until the file exists.
using TextDownloadProc = void (*)(u32 fileId);
void TextSetDownloadFunc(TextDownloadProc download, u32 stringsPerFile);
void TextSetLanguageFiles(TextLanguage language, u32 count, const u32 * fileIds);
