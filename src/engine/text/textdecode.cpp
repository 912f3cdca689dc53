// Decodes a coded string into the text of a language: loads its sentences, inserts the parameters, and corrects the
// grammar. If a string file is missing, the text waits for it, and is then decoded from the beginning.
#include "base/crypt/cptapi.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "engine/text/textcontext.h"
#include "engine/text/textpack.h"
#include "engine/text/textwords.h"

// Limits the output: nested texts can use their parameters repeatedly, so a short string from a server could expand
// endlessly.
static constexpr u32 MAX_WRITTEN_CHARS = 4 * TEXT_MAX_WORDS;

// Logs the id at the start of the string, even if the error is in a later or nested sentence.
static void LogError(const char16_t * words, const char * error) {
    LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "Text %u %s", static_cast<u32>(TextReadValue(&words)), error);
}

// Decodes one string in a single pass. Neither an error nor a missing file stops the pass, so
// every file that the text lacks is requested at once. The caller checks MissingFile first, then
// Error.
class CTextDecoder {
public:
    CTextDecoder(TextContext * context, TextLanguage language) : m_context(context), m_language(language) {
        context->filledText.Clear();
    }

    void Decode(const char16_t * words);  // `words` must be valid; the result is in context->filledText
    // If not null, the result is incomplete without this file.
    TextFile * MissingFile() const { return m_missingFile; }
    const char * Error() const { return m_error; }

private:
    // Output is noted by position instead of pointer, because filledText can move when it grows.
    struct Range {  // part of the coded string if `coded` is set, else of context->filledText
        const char16_t * coded = nullptr;
        u32 start = 0;
        u32 count = 0;
    };
    static constexpr u32 MAX_NUMBERS = 6, MAX_TEXTS = 3;
    struct Params {  // if a parameter is repeated, the first one counts
        bool hasNumber[MAX_NUMBERS] = {};
        bool hasText[MAX_TEXTS] = {};
        u32 numbers[MAX_NUMBERS] = {};
        Range texts[MAX_TEXTS] = {};
    };

    // endWord: WORD_CLOSE for a nested string, whose sentences are joined without separators
    void DecodeString(char16_t endWord);
    void DecodeSentence();
    void DecodeParam(Params * params);
    void LoadSentence(TextId id, u64 key);
    void InsertParams(const Params & params);
    void WriteParam(const char16_t * name, u32 chars, const Params & params);
    void WriteNumber(u32 number);

    void Write(const char16_t * text, u32 count);
    void Write(char16_t character) { Write(&character, 1); }
    u32 OutputLength() const { return m_context->filledText.Count(); }

    TextContext * m_context;
    TextLanguage m_language;
    const char16_t * m_cursor = nullptr;
    TextFile * m_missingFile = nullptr;
    const char * m_error = nullptr;
    // Includes nested texts that are removed again, so it bounds the work and not only the result.
    u32 m_writtenChars = 0;
};

void CTextDecoder::Write(const char16_t * text, u32 count) {
    if (m_writtenChars + count > MAX_WRITTEN_CHARS) {
        m_error = "is too long";
        return;
    }
    m_writtenChars += count;
    m_context->filledText.AddArray(text, count);
}

void CTextDecoder::Decode(const char16_t * words) {
    m_cursor = words;
    DecodeString(WORD_END);
    m_context->filledText.Add(0);
}

// At the top level, each part is enclosed in WORD_LITERAL and WORD_CLOSE in the output too, and
// these marks are still there when CTextFixup gets the text. Nested parts are written without
// them, since they are inserted into a sentence.
void CTextDecoder::DecodeString(char16_t endWord) {
    while (*m_cursor != endWord) {
        if (endWord == WORD_END) Write(WORD_LITERAL);
        if (*m_cursor == WORD_LITERAL) {
            const char16_t * literalStart = ++m_cursor;
            const char16_t * literalEnd = TextReadLiteral(&m_cursor);
            // Literal text is copied as it is: a percent sign in it does not start a parameter.
            Write(literalStart, static_cast<u32>(literalEnd - literalStart));
        } else {
            DecodeSentence();
        }
        if (endWord == WORD_END) Write(WORD_CLOSE);
    }
    ++m_cursor;
}

// Writes nested strings first, then the sentence, and removes the nested ones again.
void CTextDecoder::DecodeSentence() {
    if (*m_cursor == WORD_JOIN) ++m_cursor;
    const TextId id{static_cast<u32>(TextReadValue(&m_cursor))};
    const u64 key = *m_cursor & VALUE_CONTINUES ? TextReadValue(&m_cursor) : 0;
    const u32 outputStart = OutputLength();
    Params params;
    while (*m_cursor > WORD_LITERAL) DecodeParam(&params);
    const u32 nestedChars = OutputLength() - outputStart;
    // Must follow the parameters, as nested sentences use the same context->sentence buffer and
    // would overwrite this one.
    LoadSentence(id, key);
    InsertParams(params);
    // If the output starts at 1 and the nested texts have 5 characters, they occupy 1 to 5, the
    // sentence is written from 6, and this deletion moves it to 1. The ranges in `params` are
    // invalid afterwards.
    if (nestedChars) m_context->filledText.Delete(outputStart, nestedChars);
}

void CTextDecoder::DecodeParam(Params * params) {
    const u32 type = *m_cursor++ - u32{VALUE_BASE};
    switch (TextParamGetKind(type)) {
    case TEXT_PARAM_STRING: {
        const char16_t * textStart = m_cursor;
        const char16_t * textEnd = TextReadLiteral(&m_cursor);
        // A repeated parameter is still read, so that the cursor reaches the next one, but it is
        // not stored.
        if (!std::exchange(params->hasText[type - TEXT_STR1], true))
            params->texts[type - TEXT_STR1] = {
                .coded = textStart, .start = 0, .count = static_cast<u32>(textEnd - textStart)};
        return;
    }
    case TEXT_PARAM_CODED: {
        const u32 outputStart = OutputLength();
        DecodeString(WORD_CLOSE);
        // Typed and coded texts share the three slots: TEXT_CODED2 gives 11 - 10 = 1 and TEXT_STR2
        // gives 8 - 7 = 1, so both fill %str2%, and the first one wins.
        if (!std::exchange(params->hasText[type - TEXT_CODED1], true))
            params->texts[type - TEXT_CODED1] = {
                .coded = nullptr, .start = outputStart, .count = OutputLength() - outputStart};
        return;
    }
    default: {
        const u32 number = static_cast<u32>(TextReadValue(&m_cursor));
        // Agent ids that are still in the string are read but dropped; only TextSubstituteParams
        // can turn them into texts beforehand.
        if (type <= TEXT_NUM6 && !std::exchange(params->hasNumber[type - TEXT_NUM1], true))
            params->numbers[type - TEXT_NUM1] = number;
        return;
    }
    }
}

// --- sentences ---

static void DecryptSentence(u64 key, const u8 * payload, u32 bytes, TArray<u8> * decryptedPayload) {
    // RC4 is a stream cipher whose state advances with the data, so each sentence gets a fresh
    // cipher. A wrong key is not noticed here, but yields garbage.
    TArray<u8> foldedKey;
    constexpr u32 FOLD_FLAGS = 0;
    CryptKeyFold(CRYPT_RC4, FOLD_FLAGS, sizeof(key), &key, &foldedKey);
    const HCryptKey cipher = CryptKeyCreate(CRYPT_RC4, foldedKey.Count(), foldedKey.Data());
    decryptedPayload->Clear();
    CryptProcess(cipher, decryptedPayload, bytes, payload);
    HandleClose(cipher);
}

void CTextDecoder::LoadSentence(TextId id, u64 key) {
    // Cleared first, so that each early return leaves an empty sentence.
    m_context->sentence.Clear();
    TextFile * file = m_context->cache.FindFile(m_language, id);
    if (!file) {
        m_error = "uses a sentence that does not exist";
        return;
    }
    // Also needed for a loaded file, as it renews the time of last use. It may load the file at
    // once, so isLoaded is tested afterwards.
    m_context->cache.RequestFile(file);
    if (!file->isLoaded) {
        m_missingFile = file;
        return;
    }
    const TextPackedSentence packed = file->GetSentence(id);
    if (!packed.PayloadBytes()) return;
    const u8 * payload = packed.payload;
    // A key is applied whether or not the sentence is protected. Without one, a protected sentence
    // is an error, as its text would be unreadable.
    if (key) {
        DecryptSentence(key, payload, packed.PayloadBytes(), &m_context->decryptedPayload);
        payload = m_context->decryptedPayload.Data();
    } else if (TextIsProtected(m_context, id)) {
        m_error = "uses a protected sentence without its key";
        return;
    }
    TextUnpack(packed.record, payload, packed.PayloadBytes(), &m_context->sentence);
}

// --- parameters ---

void CTextDecoder::InsertParams(const Params & params) {
    const char16_t * cursor = m_context->sentence.begin();
    const char16_t * const end = m_context->sentence.end();
    while (cursor != end) {
        const char16_t * plainStart = cursor;
        while (cursor != end && *cursor != '%' && *cursor >= WORD_FIRST_CHAR) ++cursor;
        Write(plainStart, static_cast<u32>(cursor - plainStart));
        if (cursor == end) return;
        if (*cursor != '%') {  // usually a sentence that was decrypted with a wrong key
            m_error = "contains control characters";
            return;
        }
        const char16_t * name = ++cursor;
        while (cursor != end && *cursor != '%') ++cursor;
        // Without a closing percent sign, the rest is dropped: "50% off" gives "50".
        if (cursor == end) return;
        if (cursor == name)
            Write('%');
        else
            WriteParam(name, static_cast<u32>(cursor - name), params);
        ++cursor;
    }
}

void CTextDecoder::WriteParam(const char16_t * name, u32 nameChars, const Params & params) {
    constexpr u32 KIND_CHARS = 3;  // "num" or "str", then a digit
    // Names of another length, unknown names and missing parameters write nothing.
    if (nameChars != KIND_CHARS + 1) return;
    // '1' gives 0, while '0' wraps to a huge value that fails both range checks.
    const u32 index = name[KIND_CHARS] - u32{'1'};
    if (index < MAX_NUMBERS && params.hasNumber[index] && !StrCmpI(name, u"num", KIND_CHARS))
        return WriteNumber(params.numbers[index]);
    if (index >= MAX_TEXTS || StrCmpI(name, u"str", KIND_CHARS)) return;
    const Range & text = params.texts[index];
    if (text.coded) return Write(text.coded, text.count);
    // Without this, Write could reallocate the array while copying from it.
    m_context->filledText.Reserve(OutputLength() + text.count);  // the source is in the same array
    Write(m_context->filledText.Data() + text.start, text.count);
}

// The marks between and after the digits are replaced by CTextFixup, depending on the language.
void CTextDecoder::WriteNumber(u32 number) {
    // 1200 becomes 1[sep]200[plur], 1 becomes 1[sing], and 0 becomes 0[plur]. The longest result
    // has ten digits, three separators and [plur], which is 31 characters.
    char16_t text[64];
    u32 textLength = 0;
    char16_t digits[12];
    const u32 digitCount = StrPrintf(digits, ArrayLength(digits), u"%u", number);
    for (u32 i = 0; i < digitCount; ++i) {
        text[textLength++] = digits[i];
        if (const u32 digitsLeft = digitCount - 1 - i; digitsLeft && digitsLeft % 3 == 0)
            textLength += StrCopyLen(text + textLength, u"[sep]", ArrayLength(text) - textLength);
    }
    textLength +=
        StrCopyLen(text + textLength, number == 1 ? u"[sing]" : u"[plur]", ArrayLength(text) - textLength);
    Write(text, textLength);
}

// --- requests ---

// Decodes into context->correctedText. Returns null, or a file that must be loaded first.
static TextFile * DecodeText(TextContext * context, const char16_t * words, TextLanguage language,
                             bool isFeminine) {
    CTextDecoder decoder(context, language);
    decoder.Decode(words);
    // Comes before the error check: errors of an incomplete pass are not logged, as the text is
    // decoded again from the beginning.
    if (decoder.MissingFile()) return decoder.MissingFile();
    TArray<char16_t> & correctedText = context->correctedText;
    correctedText.Clear();
    const char * error = decoder.Error();
    if (!error) {
        if (!context->fixup.Apply(context->filledText.Data(), language, isFeminine, &correctedText))
            error = "contains control characters";
        else if (correctedText.Count() > TEXT_MAX_WORDS)
            error = "is too long";
    }
    if (error) {
        LogError(words, error);
        // An error replaces the whole text, so that receivers do not get a partial one.
        correctedText.Clear();
        correctedText.Add(0);
    }
    return nullptr;
}

// The callback may decode other texts, so the buffer is swapped out during the call.
static void DeliverText(TextContext * context, const TextCallback & callback) {
    TArray<char16_t> text;
    text.Swap(context->correctedText);
    callback.proc(callback.param, text.Data());
    // Gives the allocated memory back for reuse; what the callback's own decoding left in
    // correctedText is freed.
    text.Swap(context->correctedText);
}

void TextDecode(const CodedChar * text, TextProc proc, void * param) {
    if (!VERIFY(proc)) return;
    if (!text || *text == CodedChar{}) return proc(param, u"");
    const auto * words = reinterpret_cast<const char16_t *>(text);
    // The decoder follows the words without bounds checks, and relies on this test.
    if (!TextWordsAreValid(words)) {
        LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "Text: invalid coded string (%04x %04x)", u32{words[0]},
                 u32{words[1]});
        return proc(param, u"");
    }
    TextContext * context = TextGetContext();
    TextFile * missingFile = DecodeText(context, words, context->language, context->isFeminine);
    if (!missingFile) return DeliverText(context, {proc, param});
    // The request keeps its own copy, as pool strings end with the frame, and the present
    // settings, so that later changes do not affect it. It waits for one missing file at a time.
    auto * request = new TextRequest;
    request->callback = {proc, param};
    request->language = context->language;
    request->isFeminine = context->isFeminine;
    TextBufferSet(&request->text, text);
    context->requests.Add(request);
    missingFile->waiters.LinkTail(request);
}

static void DeleteRequest(TextContext * context, TextRequest * request) {
    context->requests.Remove(request);
    delete request;
}

void TextDecodeCancel(TextProc proc, void * param) {
    TextContext * context = TextGetContext();
    // The same pair can wait for several texts; all of them are cancelled.
    while (TextRequest * request = context->requests.Find(TextCallback{proc, param}))
        DeleteRequest(context, request);
}

void TextUpdate(u32 ms) {
    TextContext * context = TextGetContext();
    TextWaiters readyWaiters;  // a separate list, as callbacks may cancel or add requests
    context->cache.Update(ms, &readyWaiters);
    while (auto * request = static_cast<TextRequest *>(readyWaiters.PopHead())) {
        const auto * words = reinterpret_cast<const char16_t *>(request->text.Data());
        TextFile * missingFile = DecodeText(context, words, request->language, request->isFeminine);
        if (missingFile) {
            // A further file is missing. The text joins that file's queue and not readyWaiters, so
            // this loop comes to an end.
            missingFile->waiters.LinkTail(request);
            continue;
        }
        // The request is deleted before the call, since the callback may cancel the same pair or
        // start a new request with it.
        const TextCallback callback = request->callback;
        DeleteRequest(context, request);
        DeliverText(context, callback);
    }
}
