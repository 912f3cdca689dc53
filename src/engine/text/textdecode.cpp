// Makes a coded string into the text of a language: finds its sentences, fills in what belongs there, puts the
// grammar right. While a string file is missing, the text waits for it and then begins anew.
#include "base/crypt/cptapi.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "engine/text/textcontext.h"
#include "engine/text/textpack.h"
#include "engine/text/textwords.h"

// Texts within texts may use their parameters more than once, so that a short string of a server's could grow
// without end.
static constexpr u32 MAX_WRITTEN = 4 * TEXT_MAX_WORDS;

static void LogDamage(const char16_t * words, const char * why) {
    LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "Text %u %s", static_cast<u32>(TextReadValue(&words)), why);
}

class CTextReader {
public:
    CTextReader(TextContext * context, TextLanguage language) : m_context(context), m_language(language) {
        context->filled.Clear();
    }

    void Read(const char16_t * words);                // a sound string, into context->filled
    TextFile * Missing() const { return m_missing; }  // what was read is of no use without it
    const char * Damage() const { return m_damage; }

private:
    struct Piece {  // of a coded string, or of what was written
        const char16_t * coded = nullptr;
        u32 start = 0;
        u32 count = 0;
    };
    struct Params {  // of each the first counts
        bool hasNumber[6] = {};
        bool hasPiece[3] = {};
        u32 numbers[6] = {};
        Piece pieces[3] = {};
    };

    void String(char16_t end);  // WORD_CLOSE: its sentences follow each other without a mark
    void Sentence();
    void Param(Params * params);
    void Unpack(TextId id, u64 key);
    void Fill(const Params & params);
    void Placeholder(const char16_t * name, u32 chars, const Params & params);
    void Number(u32 number);

    void Write(const char16_t * text, u32 count);
    void Write(char16_t character) { Write(&character, 1); }
    u32 Length() const { return m_context->filled.Count(); }

    TextContext * m_context;
    TextLanguage m_language;
    const char16_t * m_at = nullptr;
    TextFile * m_missing = nullptr;
    const char * m_damage = nullptr;
    u32 m_written = 0;
};

void CTextReader::Write(const char16_t * text, u32 count) {
    if (m_written + count > MAX_WRITTEN) {
        m_damage = "has no end";
        return;
    }
    m_written += count;
    m_context->filled.AddArray(text, count);
}

void CTextReader::Read(const char16_t * words) {
    m_at = words;
    String(WORD_END);
    m_context->filled.Add(0);
}

void CTextReader::String(char16_t end) {
    while (*m_at != end) {
        if (!end) Write(WORD_LITERAL);
        if (*m_at == WORD_LITERAL) {
            const char16_t * from = ++m_at;
            const char16_t * to = TextReadLiteral(&m_at);
            Write(from, static_cast<u32>(to - from));
        } else {
            Sentence();
        }
        if (!end) Write(WORD_CLOSE);
    }
    ++m_at;
}

// Its nested strings are written first; the sentence then takes their place.
void CTextReader::Sentence() {
    if (*m_at == WORD_JOIN) ++m_at;
    const TextId id{static_cast<u32>(TextReadValue(&m_at))};
    const u64 key = *m_at & VALUE_MORE ? TextReadValue(&m_at) : 0;
    const u32 start = Length();
    Params params;
    while (*m_at > WORD_LITERAL) Param(&params);
    const u32 nested = Length() - start;
    Unpack(id, key);
    Fill(params);
    if (nested) m_context->filled.Delete(start, nested);
}

void CTextReader::Param(Params * params) {
    const u32 type = *m_at++ - u32{VALUE_BASE};
    switch (TextParamGetKind(type)) {
    case TEXT_PARAM_STRING: {
        const char16_t * from = m_at;
        const char16_t * to = TextReadLiteral(&m_at);
        if (!std::exchange(params->hasPiece[type - TEXT_STR1], true))
            params->pieces[type - TEXT_STR1] = {from, 0, static_cast<u32>(to - from)};
        return;
    }
    case TEXT_PARAM_CODED: {
        const u32 start = Length();
        String(WORD_CLOSE);
        if (!std::exchange(params->hasPiece[type - TEXT_CODED1], true))
            params->pieces[type - TEXT_CODED1] = {nullptr, start, Length() - start};
        return;
    }
    default: {
        const u32 number = static_cast<u32>(TextReadValue(&m_at));
        if (type <= TEXT_NUM6 && !std::exchange(params->hasNumber[type - TEXT_NUM1], true))
            params->numbers[type - TEXT_NUM1] = number;
        return;
    }
    }
}

// --- sentences from their files ---

static void Decipher(u64 key, const u8 * payload, u32 bytes, TArray<u8> * out) {
    TArray<u8> folded;
    CryptKeyFold(CRYPT_RC4, 0, sizeof(key), &key, &folded);
    const HCryptKey cipher = CryptKeyCreate(CRYPT_RC4, folded.Count(), folded.Data());
    out->Clear();
    CryptProcess(cipher, out, bytes, payload);
    HandleClose(cipher);
}

void CTextReader::Unpack(TextId id, u64 key) {
    m_context->sentence.Clear();
    TextFile * file = m_context->cache.Find(m_language, id);
    if (!file) {
        m_damage = "names a sentence that does not exist";
        return;
    }
    m_context->cache.Need(file);
    if (!file->isLoaded) {
        m_missing = file;
        return;
    }
    const TextStored stored = file->Get(id);
    if (!stored.Bytes()) return;
    const u8 * payload = stored.payload;
    if (key) {
        Decipher(key, payload, stored.Bytes(), &m_context->deciphered);
        payload = m_context->deciphered.Data();
    } else if (TextIsProtected(m_context, id)) {
        m_damage = "names a protected sentence without its key";
        return;
    }
    TextUnpack(stored.record, payload, stored.Bytes(), &m_context->sentence);
}

// --- what belongs into a sentence ---

void CTextReader::Fill(const Params & params) {
    const char16_t * at = m_context->sentence.begin();
    const char16_t * const end = m_context->sentence.end();
    while (at != end) {
        const char16_t * run = at;
        while (at != end && *at != '%' && *at >= WORD_FIRST_CHAR) ++at;
        Write(run, static_cast<u32>(at - run));
        if (at == end) return;
        if (*at != '%') {  // so reads a sentence that was deciphered with a wrong key
            m_damage = "holds control characters";
            return;
        }
        const char16_t * name = ++at;
        while (at != end && *at != '%') ++at;
        if (at == end) return;
        if (at == name)
            Write('%');
        else
            Placeholder(name, static_cast<u32>(at - name), params);
        ++at;
    }
}

void CTextReader::Placeholder(const char16_t * name, u32 chars, const Params & params) {
    if (chars != 4) return;
    const u32 index = name[3] - u32{'1'};
    if (index < 6 && params.hasNumber[index] && !StrCmpI(name, u"num", 3))
        return Number(params.numbers[index]);
    if (index >= 3 || StrCmpI(name, u"str", 3)) return;
    const Piece & piece = params.pieces[index];
    if (piece.coded) return Write(piece.coded, piece.count);
    m_context->filled.Reserve(Length() + piece.count);  // it is copied within this array
    Write(m_context->filled.Data() + piece.start, piece.count);
}

// The marks between the digits and behind them tell the grammar what the language makes of them.
void CTextReader::Number(u32 number) {
    char16_t text[64];
    u32 length = 0;
    char16_t digits[12];
    const u32 count = StrPrintf(digits, ArrayLength(digits), u"%u", number);
    for (u32 i = 0; i < count; ++i) {
        text[length++] = digits[i];
        if (const u32 left = count - 1 - i; left && left % 3 == 0)
            length += StrCopyLen(text + length, u"[sep]", ArrayLength(text) - length);
    }
    length += StrCopyLen(text + length, number == 1 ? u"[sing]" : u"[plur]", ArrayLength(text) - length);
    Write(text, length);
}

// --- requests ---

// Into context->finished; or gives the file without which the text cannot be read.
static TextFile * Read(TextContext * context, const char16_t * words, TextLanguage language,
                       bool isFeminine) {
    CTextReader reader(context, language);
    reader.Read(words);
    if (reader.Missing()) return reader.Missing();
    TArray<char16_t> & finished = context->finished;
    finished.Clear();
    const char * damage = reader.Damage();
    if (!damage) {
        if (!context->fixup.Apply(context->filled.Data(), language, isFeminine, &finished))
            damage = "holds control characters";
        else if (finished.Count() > TEXT_MAX_WORDS)
            damage = "has no end";
    }
    if (damage) {
        LogDamage(words, damage);
        finished.Clear();
        finished.Add(0);
    }
    return nullptr;
}

// Who gets a text may ask for others.
static void Deliver(TextContext * context, const TextRequestKey & to) {
    TArray<char16_t> text;
    text.Swap(context->finished);
    to.proc(to.param, text.Data());
    text.Swap(context->finished);
}

void TextDecode(const CodedChar * text, TextProc proc, void * param) {
    if (!VERIFY(proc)) return;
    if (!text || *text == CodedChar{}) return proc(param, u"");
    const auto * words = reinterpret_cast<const char16_t *>(text);
    if (!TextWordsAreSound(words)) {
        LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "Text: a coded string is damaged (%04x %04x)", u32{words[0]},
                 u32{words[1]});
        return proc(param, u"");
    }
    TextContext * context = TextGetContext();
    TextFile * missing = Read(context, words, context->language, context->isFeminine);
    if (!missing) return Deliver(context, {proc, param});
    auto * request = new TextRequest;
    request->key = {proc, param};
    request->language = context->language;
    request->isFeminine = context->isFeminine;
    TextBufferSet(&request->text, text);
    context->requests.Add(request);
    missing->waiters.LinkTail(request);
}

static void Forget(TextContext * context, TextRequest * request) {
    context->requests.Remove(request);
    delete request;
}

void TextDecodeCancel(TextProc proc, void * param) {
    TextContext * context = TextGetContext();
    while (TextRequest * request = context->requests.Find(TextRequestKey{proc, param}))
        Forget(context, request);
}

void TextUpdate(u32 ms) {
    TextContext * context = TextGetContext();
    TextWaiters served;  // outside the files: whoever gets his text may cancel or ask for any other
    context->cache.Update(ms, &served);
    while (auto * request = static_cast<TextRequest *>(served.PopHead())) {
        const auto * words = reinterpret_cast<const char16_t *>(request->text.Data());
        TextFile * missing = Read(context, words, request->language, request->isFeminine);
        if (missing) {
            missing->waiters.LinkTail(request);
            continue;
        }
        const TextRequestKey to = request->key;
        Forget(context, request);
        Deliver(context, to);
    }
}
