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

static void LogError(const char16_t * words, const char * error) {
    LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "Text %u %s", static_cast<u32>(TextReadValue(&words)), error);
}

class CTextReader {
public:
    CTextReader(TextContext * context, TextLanguage language) : m_context(context), m_language(language) {
        context->filled.Clear();
    }

    void Read(const char16_t * words);  // `words` must be valid; the result is in context->filled
    // If not null, the result is incomplete without this file.
    TextFile * MissingFile() const { return m_missingFile; }
    const char * Error() const { return m_error; }

private:
    struct Range {  // part of the coded string if `coded` is set, else of context->filled
        const char16_t * coded = nullptr;
        u32 start = 0;
        u32 count = 0;
    };
    struct Params {  // if a parameter is repeated, the first one counts
        bool hasNumber[6] = {};
        bool hasText[3] = {};
        u32 numbers[6] = {};
        Range texts[3] = {};
    };

    // end: WORD_CLOSE for a nested string, whose sentences are joined without separators
    void ReadString(char16_t end);
    void ReadSentence();
    void ReadParam(Params * params);
    void LoadSentence(TextId id, u64 key);
    void InsertParams(const Params & params);
    void WriteParam(const char16_t * name, u32 chars, const Params & params);
    void WriteNumber(u32 number);

    void Write(const char16_t * text, u32 count);
    void Write(char16_t character) { Write(&character, 1); }
    u32 Length() const { return m_context->filled.Count(); }

    TextContext * m_context;
    TextLanguage m_language;
    const char16_t * m_cursor = nullptr;
    TextFile * m_missingFile = nullptr;
    const char * m_error = nullptr;
    u32 m_writtenChars = 0;
};

void CTextReader::Write(const char16_t * text, u32 count) {
    if (m_writtenChars + count > MAX_WRITTEN_CHARS) {
        m_error = "is too long";
        return;
    }
    m_writtenChars += count;
    m_context->filled.AddArray(text, count);
}

void CTextReader::Read(const char16_t * words) {
    m_cursor = words;
    ReadString(WORD_END);
    m_context->filled.Add(0);
}

void CTextReader::ReadString(char16_t end) {
    while (*m_cursor != end) {
        if (!end) Write(WORD_LITERAL);
        if (*m_cursor == WORD_LITERAL) {
            const char16_t * literalStart = ++m_cursor;
            const char16_t * literalEnd = TextReadLiteral(&m_cursor);
            Write(literalStart, static_cast<u32>(literalEnd - literalStart));
        } else {
            ReadSentence();
        }
        if (!end) Write(WORD_CLOSE);
    }
    ++m_cursor;
}

// Writes nested strings first, then the sentence, and removes the nested ones again.
void CTextReader::ReadSentence() {
    if (*m_cursor == WORD_JOIN) ++m_cursor;
    const TextId id{static_cast<u32>(TextReadValue(&m_cursor))};
    const u64 key = *m_cursor & VALUE_MORE ? TextReadValue(&m_cursor) : 0;
    const u32 start = Length();
    Params params;
    while (*m_cursor > WORD_LITERAL) ReadParam(&params);
    const u32 nestedChars = Length() - start;
    LoadSentence(id, key);
    InsertParams(params);
    if (nestedChars) m_context->filled.Delete(start, nestedChars);
}

void CTextReader::ReadParam(Params * params) {
    const u32 type = *m_cursor++ - u32{VALUE_BASE};
    switch (TextParamGetKind(type)) {
    case TEXT_PARAM_STRING: {
        const char16_t * textStart = m_cursor;
        const char16_t * textEnd = TextReadLiteral(&m_cursor);
        if (!std::exchange(params->hasText[type - TEXT_STR1], true))
            params->texts[type - TEXT_STR1] = {textStart, 0, static_cast<u32>(textEnd - textStart)};
        return;
    }
    case TEXT_PARAM_CODED: {
        const u32 start = Length();
        ReadString(WORD_CLOSE);
        if (!std::exchange(params->hasText[type - TEXT_CODED1], true))
            params->texts[type - TEXT_CODED1] = {nullptr, start, Length() - start};
        return;
    }
    default: {
        const u32 number = static_cast<u32>(TextReadValue(&m_cursor));
        if (type <= TEXT_NUM6 && !std::exchange(params->hasNumber[type - TEXT_NUM1], true))
            params->numbers[type - TEXT_NUM1] = number;
        return;
    }
    }
}

// --- sentences ---

static void DecryptSentence(u64 key, const u8 * payload, u32 bytes, TArray<u8> * out) {
    TArray<u8> folded;
    CryptKeyFold(CRYPT_RC4, 0, sizeof(key), &key, &folded);
    const HCryptKey cipher = CryptKeyCreate(CRYPT_RC4, folded.Count(), folded.Data());
    out->Clear();
    CryptProcess(cipher, out, bytes, payload);
    HandleClose(cipher);
}

void CTextReader::LoadSentence(TextId id, u64 key) {
    m_context->sentence.Clear();
    TextFile * file = m_context->cache.Find(m_language, id);
    if (!file) {
        m_error = "uses a sentence that does not exist";
        return;
    }
    m_context->cache.Require(file);
    if (!file->isLoaded) {
        m_missingFile = file;
        return;
    }
    const TextStored stored = file->Get(id);
    if (!stored.Bytes()) return;
    const u8 * payload = stored.payload;
    if (key) {
        DecryptSentence(key, payload, stored.Bytes(), &m_context->decrypted);
        payload = m_context->decrypted.Data();
    } else if (TextIsProtected(m_context, id)) {
        m_error = "uses a protected sentence without its key";
        return;
    }
    TextUnpack(stored.record, payload, stored.Bytes(), &m_context->sentence);
}

// --- parameters ---

void CTextReader::InsertParams(const Params & params) {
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
        if (cursor == end) return;
        if (cursor == name)
            Write('%');
        else
            WriteParam(name, static_cast<u32>(cursor - name), params);
        ++cursor;
    }
}

void CTextReader::WriteParam(const char16_t * name, u32 chars, const Params & params) {
    if (chars != 4) return;
    const u32 index = name[3] - u32{'1'};
    if (index < 6 && params.hasNumber[index] && !StrCmpI(name, u"num", 3))
        return WriteNumber(params.numbers[index]);
    if (index >= 3 || StrCmpI(name, u"str", 3)) return;
    const Range & text = params.texts[index];
    if (text.coded) return Write(text.coded, text.count);
    m_context->filled.Reserve(Length() + text.count);  // the source is in the same array
    Write(m_context->filled.Data() + text.start, text.count);
}

// The marks between and after the digits are replaced by CTextFixup, depending on the language.
void CTextReader::WriteNumber(u32 number) {
    char16_t text[64];
    u32 length = 0;
    char16_t digits[12];
    const u32 count = StrPrintf(digits, ArrayLength(digits), u"%u", number);
    for (u32 i = 0; i < count; ++i) {
        text[length++] = digits[i];
        if (const u32 digitsLeft = count - 1 - i; digitsLeft && digitsLeft % 3 == 0)
            length += StrCopyLen(text + length, u"[sep]", ArrayLength(text) - length);
    }
    length += StrCopyLen(text + length, number == 1 ? u"[sing]" : u"[plur]", ArrayLength(text) - length);
    Write(text, length);
}

// --- requests ---

// Decodes into context->finished. Returns null, or a file that must be loaded first.
static TextFile * DecodeText(TextContext * context, const char16_t * words, TextLanguage language,
                             bool isFeminine) {
    CTextReader reader(context, language);
    reader.Read(words);
    if (reader.MissingFile()) return reader.MissingFile();
    TArray<char16_t> & finished = context->finished;
    finished.Clear();
    const char * error = reader.Error();
    if (!error) {
        if (!context->fixup.Apply(context->filled.Data(), language, isFeminine, &finished))
            error = "contains control characters";
        else if (finished.Count() > TEXT_MAX_WORDS)
            error = "is too long";
    }
    if (error) {
        LogError(words, error);
        finished.Clear();
        finished.Add(0);
    }
    return nullptr;
}

// The receiver may decode other texts, so the buffer is swapped out during the call.
static void DeliverText(TextContext * context, const TextRequestKey & to) {
    TArray<char16_t> text;
    text.Swap(context->finished);
    to.proc(to.param, text.Data());
    text.Swap(context->finished);
}

void TextDecode(const CodedChar * text, TextProc proc, void * param) {
    if (!VERIFY(proc)) return;
    if (!text || *text == CodedChar{}) return proc(param, u"");
    const auto * words = reinterpret_cast<const char16_t *>(text);
    if (!TextWordsAreValid(words)) {
        LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "Text: invalid coded string (%04x %04x)", u32{words[0]},
                 u32{words[1]});
        return proc(param, u"");
    }
    TextContext * context = TextGetContext();
    TextFile * missingFile = DecodeText(context, words, context->language, context->isFeminine);
    if (!missingFile) return DeliverText(context, {proc, param});
    auto * request = new TextRequest;
    request->key = {proc, param};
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
    while (TextRequest * request = context->requests.Find(TextRequestKey{proc, param}))
        DeleteRequest(context, request);
}

void TextUpdate(u32 ms) {
    TextContext * context = TextGetContext();
    TextWaiters ready;  // a separate list, as receivers may cancel or add requests
    context->cache.Update(ms, &ready);
    while (auto * request = static_cast<TextRequest *>(ready.PopHead())) {
        const auto * words = reinterpret_cast<const char16_t *>(request->text.Data());
        TextFile * missingFile = DecodeText(context, words, request->language, request->isFeminine);
        if (missingFile) {
            missingFile->waiters.LinkTail(request);
            continue;
        }
        const TextRequestKey to = request->key;
        DeleteRequest(context, request);
        DeliverText(context, to);
    }
}
