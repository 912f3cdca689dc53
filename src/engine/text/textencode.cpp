// Creates coded strings. Each is built in a reused buffer, validated, and copied to its destination.
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "engine/text/textcontext.h"
#include "engine/text/textwords.h"

// AddValue writes 0 as the same single word. This string replaces one that fails validation, so a
// failed build still returns a terminated string, not null.
static constexpr CodedChar s_emptyText[] = {CodedChar{VALUE_BASE}, CodedChar{WORD_END}};  // sentence 0

static const char16_t * ToWords(const CodedChar * text) { return reinterpret_cast<const char16_t *>(text); }

static bool IsNullOrEmpty(const CodedChar * text) { return !text || *text == CodedChar{}; }

u32 TextCodedLen(const CodedChar * text) { return text ? StrLen(ToWords(text)) : 0; }

// Null and an empty string are the same here, as both have length 0. The contents are compared
// only when the lengths match, so neither string is read past its end.
bool TextIsSame(const CodedChar * a, const CodedChar * b) {
    const u32 length = TextCodedLen(a);
    return length == TextCodedLen(b) && !MemCmp(a, b, usize{length} * sizeof(*a));
}

const CodedChar * TextValidateCoded(const char16_t * text) {
    return TextWordsAreValid(text) ? reinterpret_cast<const CodedChar *>(text) : nullptr;
}

// --- elements of strings ---

static void AddWord(TextBuffer * out, u32 word) { out->Add(CodedChar{static_cast<char16_t>(word)}); }

// Writes the digits to base VALUE_RADIX, highest first. Each but the last carries VALUE_CONTINUES,
// which tells a reader where the value ends. For 2 * VALUE_RADIX + 5, power becomes VALUE_RADIX,
// and the two words hold the digits 2 (marked) and 5. The loop condition divides value instead of
// multiplying power, so power can't overflow.
static void AddValue(TextBuffer * out, u32 value) {
    u32 power = 1;
    while (value / power >= VALUE_RADIX) power *= VALUE_RADIX;
    for (; power > 1; power /= VALUE_RADIX)
        AddWord(out, (value / power % VALUE_RADIX + VALUE_BASE) | VALUE_CONTINUES);
    AddWord(out, value % VALUE_RADIX + VALUE_BASE);
}

// Escapes typed text, so that it can neither end the literal nor contain grammar rules.
static void AddTypedText(TextBuffer * out, const char16_t * text) {
    for (; text && *text; ++text) {
        if (*text < ' ' && *text != '\n') continue;
        // These three characters are neighbours in ASCII, so one range check finds them. Typed
        // "[a]" is stored as "\[a\]".
        if (*text >= '[' && *text <= ']') AddWord(out, '\\');  // escapes brackets and backslashes
        AddWord(out, *text);
    }
    AddWord(out, WORD_CLOSE);
}

static void AddCodedText(TextBuffer * out, const CodedChar * text) {
    out->AddArray(text, TextCodedLen(text));
}

// Writes a type word before each argument. Text is ended by WORD_CLOSE; a number needs no end
// mark, as its last digit lacks VALUE_CONTINUES. SubstituteString reads this same layout, so both
// must change together.
static void AddArgs(TextBuffer * out, TextArgs args) {
    for (const TextArg & arg : args) {
        AddWord(out, u32{VALUE_BASE} + arg.type);
        switch (TextParamGetKind(arg.type)) {
        case TEXT_PARAM_STRING: AddTypedText(out, arg.string); break;
        case TEXT_PARAM_CODED:
            AddCodedText(out, arg.coded);
            AddWord(out, WORD_CLOSE);
            break;
        default: AddValue(out, arg.number); break;
        }
    }
}

static void AddSentence(TextBuffer * out, TextId id, TextArgs args) {
    if (TextIsProtected(TextGetContext(), id)) {
        LogMsg(LOG_ERROR, "Text: Encoding encrypted string (%u). Check this string's security field.",
               u32{id});
        id = TEXT_EMPTY;
    }
    AddValue(out, id);
    AddArgs(out, args);
}

// --- complete strings ---

class CTextBuilder {  // starts with a copy of `text`, if any
public:
    // Takes the context's buffer for the lifetime of the builder, so its memory is reused from
    // string to string. `text` is copied here, so it may belong to the buffer that FinishInBuffer
    // overwrites later.
    explicit CTextBuilder(const CodedChar * text) : m_context(TextGetContext()) {
        m_words.Swap(m_context->buildBuffer);
        m_words.Clear();
        if (!IsNullOrEmpty(text)) AddCodedText(&m_words, text);
    }
    // Gives the memory back on every way out, so the result must have been copied before, as both
    // Finish methods do.
    ~CTextBuilder() { m_words.Swap(m_context->buildBuffer); }
    CTextBuilder(const CTextBuilder &) = delete;

    TextBuffer * BeginSentence() {  // separates it from the previous one
        if (!m_words.IsEmpty()) AddWord(&m_words, WORD_JOIN);
        return &m_words;
    }
    TextBuffer * Words() { return &m_words; }
    const CodedChar * FinishInPool() {
        return TerminateAndValidate() ? m_context->pool.Add(m_words) : s_emptyText;
    }
    const CodedChar * FinishInBuffer(TextBuffer * buffer) {
        return TextBufferSet(buffer, TerminateAndValidate() ? m_words.Data() : s_emptyText);
    }
    // The terminator comes first because the check gets only a pointer and no length.
    bool TerminateAndValidate() {
        AddWord(&m_words, WORD_END);
        return VERIFY(TextValidateCoded(ToWords(m_words.Data())));
    }

private:
    TextContext * m_context;
    TextBuffer m_words;
};

const CodedChar * TextEncode(TextId id, TextArgs args) { return TextAppend(nullptr, id, args); }

const CodedChar * TextAppend(const CodedChar * text, TextId id, TextArgs args) {
    CTextBuilder builder(text);
    AddSentence(builder.BeginSentence(), id, args);
    return builder.FinishInPool();
}

// Null only if both are empty. If just one is, the result holds the other without a WORD_JOIN.
const CodedChar * TextConcat(const CodedChar * text, const CodedChar * suffix) {
    if (IsNullOrEmpty(text) && IsNullOrEmpty(suffix)) return nullptr;
    CTextBuilder builder(text);
    if (!IsNullOrEmpty(suffix)) AddCodedText(builder.BeginSentence(), suffix);
    return builder.FinishInPool();
}

// Keeps the head of `text`, its id and optional key, and replaces whatever parameters follow by
// `args`.
const CodedChar * TextEncodeFromCoded(const CodedChar * text, TextArgs args) {
    if (!VERIFY(!IsNullOrEmpty(text))) return s_emptyText;
    const char16_t * cursor = ToWords(text);
    TextReadValue(&cursor);
    if (*cursor & VALUE_CONTINUES) TextReadValue(&cursor);  // the key
    CTextBuilder builder(nullptr);
    builder.Words()->AddArray(text, static_cast<u32>(cursor - ToWords(text)));
    AddArgs(builder.Words(), args);
    return builder.FinishInPool();
}

const CodedChar * TextBufferSet(TextBuffer * buffer, const CodedChar * text) {
    if (IsNullOrEmpty(text)) {
        buffer->Clear();
        return nullptr;
    }
    // `text` may be the buffer's own content. Resizing first could move the memory it points to.
    if (text == buffer->Data()) return text;
    const u32 count = TextCodedLen(text) + 1;
    buffer->SetCount(count);
    MemCopy(buffer->Data(), text, usize{count} * sizeof(*text));
    return buffer->Data();
}

static const CodedChar * GetContentOrNull(const TextBuffer & buffer) {
    return buffer.IsEmpty() ? nullptr : buffer.Data();
}

const CodedChar * TextBufferEncode(TextBuffer * buffer, TextId id, TextArgs args) {
    CTextBuilder builder(nullptr);
    AddSentence(builder.BeginSentence(), id, args);
    return builder.FinishInBuffer(buffer);
}

const CodedChar * TextBufferAppend(TextBuffer * buffer, TextId id, TextArgs args) {
    CTextBuilder builder(GetContentOrNull(*buffer));
    AddSentence(builder.BeginSentence(), id, args);
    return builder.FinishInBuffer(buffer);
}

const CodedChar * TextBufferAppendCoded(TextBuffer * buffer, const CodedChar * text) {
    // Returns before a builder exists, as BeginSentence would add a WORD_JOIN with no sentence
    // behind it.
    if (IsNullOrEmpty(text)) return GetContentOrNull(*buffer);
    CTextBuilder builder(GetContentOrNull(*buffer));
    AddCodedText(builder.BeginSentence(), text);
    return builder.FinishInBuffer(buffer);
}

// --- replacing parameters ---

struct TextSubstitution {
    u32 firstType;
    u32 lastType;
    TextParamProc getText;
    TextBuffer * out;
};

static void CopyWords(const TextSubstitution & substitution, const char16_t * from, const char16_t * to) {
    substitution.out->AddArray(reinterpret_cast<const CodedChar *>(from), static_cast<u32>(to - from));
}

// Turns a number into a coded parameter, or into an empty typed string if getText returns null.
// The slot is counted from firstType: firstType + 1 becomes TEXT_CODED1 + 1 or TEXT_STR1 + 1.
static void SubstituteNumber(const TextSubstitution & substitution, u32 type, u32 value) {
    const CodedChar * text = substitution.getText(value);
    AddWord(substitution.out,
            VALUE_BASE + (text ? u32{TEXT_CODED1} : u32{TEXT_STR1}) + type - substitution.firstType);
    if (text) AddCodedText(substitution.out, text);
    AddWord(substitution.out, WORD_CLOSE);
}

// Copies sentences until endWord and replaces the numbers in range on the way. It calls itself for
// coded parameters, so numbers in nested sentences are replaced too. The text must be well formed,
// as the outer loop looks for endWord only between sentences and literals.
static void SubstituteString(const TextSubstitution & substitution, const char16_t ** cursor,
                             char16_t endWord) {
    while (**cursor != endWord) {
        const char16_t * copyStart = *cursor;
        if (**cursor == WORD_LITERAL) {
            TextReadLiteral(cursor);
            CopyWords(substitution, copyStart, *cursor);
            continue;
        }
        if (**cursor == WORD_JOIN) ++*cursor;
        TextReadValue(cursor);
        if (**cursor & VALUE_CONTINUES) TextReadValue(cursor);
        CopyWords(substitution, copyStart, *cursor);
        while (**cursor > WORD_LITERAL) {
            copyStart = *cursor;
            const u32 type = *(*cursor)++ - u32{VALUE_BASE};
            const bool isReplaced = type >= substitution.firstType && type <= substitution.lastType;
            switch (TextParamGetKind(type)) {
            case TEXT_PARAM_STRING: TextReadLiteral(cursor); break;
            case TEXT_PARAM_CODED:
                CopyWords(substitution, copyStart, *cursor);
                SubstituteString(substitution, cursor, WORD_CLOSE);
                // The nested call has stepped over this word without copying it.
                AddWord(substitution.out, WORD_CLOSE);
                continue;
            default: {
                const u32 value = static_cast<u32>(TextReadValue(cursor));
                if (!isReplaced) break;
                SubstituteNumber(substitution, type, value);
                continue;
            }
            }
            CopyWords(substitution, copyStart, *cursor);
        }
    }
    ++*cursor;
}

const CodedChar * TextSubstituteParams(const CodedChar * text, TextNumber first, TextNumber last,
                                       TextParamProc proc) {
    constexpr i32 MAX_PARAMS = 3;
    if (IsNullOrEmpty(text)) return nullptr;
    // Allows at most three types: last = first + 2 passes, while first + 3 does not and returns
    // the text as it came.
    if (!VERIFY(first <= last && last - first < MAX_PARAMS)) return text;
    CTextBuilder builder(nullptr);
    const char16_t * cursor = ToWords(text);
    SubstituteString({first, last, proc, builder.Words()}, &cursor, WORD_END);
    // Adds the terminator itself instead of calling TerminateAndValidate, as a failed check is an
    // expected case here and not one for VERIFY.
    AddWord(builder.Words(), WORD_END);
    // The inserted names may exceed the limits on length and depth.
    const bool isValid = TextValidateCoded(ToWords(builder.Words()->Data()));
    return isValid ? TextGetContext()->pool.Add(*builder.Words()) : s_emptyText;
}
