#include "tools/compile/textcompile.h"
#include "base/crypt/cptapi.h"
#include "base/rtl/str.h"
#include "engine/text/textfixuprule.h"
#include <algorithm>
#include <bit>

// --- one sentence

static void AddCode(std::vector<u8> * out, u32 * bitAt, u32 code, u32 codeBits) {
    for (u32 i = 0; i < codeBits; ++i, ++*bitAt) {
        if (*bitAt % 8 == 0) out->push_back(0);
        out->back() |= static_cast<u8>((code >> i & 1) << *bitAt % 8);
    }
}

static bool IsCommon(char16_t c) {
    return std::find(TEXT_PACK_COMMON_CHARS + 1, TEXT_PACK_COMMON_CHARS + TEXT_PACK_COMMON_COUNT, c) !=
           TEXT_PACK_COMMON_CHARS + TEXT_PACK_COMMON_COUNT;
}

// Packs the characters as codes of equal length, unless these would be as long as UTF-16.
static std::vector<u8> PackText(const std::u16string & text, TextRecord * record) {
    char16_t lowest = 0xFFFF, highest = 0;
    for (const char16_t c : text)
        if (!IsCommon(c)) lowest = std::min(lowest, c), highest = std::max(highest, c);
    const u32 codeCount =
        lowest <= highest ? TEXT_PACK_COMMON_COUNT + highest - lowest + 1 : TEXT_PACK_COMMON_COUNT;
    const u32 codeBits = static_cast<u32>(std::bit_width(codeCount - 1));
    std::vector<u8> payload;
    if (codeBits >= 16) {
        record->bitsPerChar = 16;
        payload.resize(text.size() * 2);
        MemCopy(payload.data(), text.data(), payload.size());
        return payload;
    }
    record->bitsPerChar = static_cast<u8>(codeBits);
    record->base = lowest <= highest ? lowest : u'\0';
    u32 bitAt = 0;
    for (const char16_t c : text) {
        const auto * common =
            std::find(TEXT_PACK_COMMON_CHARS + 1, TEXT_PACK_COMMON_CHARS + TEXT_PACK_COMMON_COUNT, c);
        const u32 code = IsCommon(c) ? static_cast<u32>(common - TEXT_PACK_COMMON_CHARS)
                                     : c - lowest + TEXT_PACK_COMMON_COUNT;
        AddCode(&payload, &bitAt, code, codeBits);
    }
    return payload;
}

static std::vector<u8> Encrypt(const std::vector<u8> & data, u64 key) {
    TArray<u8> folded, output;
    CryptKeyFold(CRYPT_RC4, 0, sizeof(key), &key, &folded);
    const HCryptKey cipher = CryptKeyCreate(CRYPT_RC4, folded.Count(), folded.Data());
    CryptProcess(cipher, &output, static_cast<u32>(data.size()), data.data());
    HandleClose(cipher);
    return {output.begin(), output.end()};
}

static void AddSentence(std::vector<u8> * file, const TextSentence & sentence) {
    TextRecord record;
    std::vector<u8> payload;
    if (!sentence.text.empty()) payload = PackText(sentence.text, &record);
    if (sentence.key && !payload.empty()) payload = Encrypt(payload, sentence.key);
    record.bytes = static_cast<u16>(sizeof(record) + payload.size());
    const auto * header = reinterpret_cast<const u8 *>(&record);
    file->insert(file->end(), header, header + sizeof(record));
    file->insert(file->end(), payload.begin(), payload.end());
}

std::vector<u8> TextCompileFile(const TextSentences & sentences, u32 first, u32 count) {
    std::vector<u8> file;
    for (u32 id = first; id < first + count; ++id) {
        if (const auto sentence = sentences.find(id); sentence != sentences.end()) {
            AddSentence(&file, sentence->second);
            continue;
        }
        char16_t placeholder[16];
        StrPrintf(placeholder, ArrayLength(placeholder), u"#%u", id);
        AddSentence(&file, {placeholder});
    }
    return file;
}

// --- errors

static bool IsKnownRule(const std::u16string & name, TextLanguage language) {
    const u32 hash = StrHashI(name.c_str());
    return TextFixupFindRule(hash, language, TEXT_FIXUP_EITHER) ||
           TextFixupFindRule(hash, TEXT_ENGLISH, TEXT_FIXUP_EITHER);
}

static std::string ToUtf8(const std::u16string & text) {
    std::string utf8(StrUtf8Bytes(text.c_str()), 0);
    utf8.resize(StrToUtf8(utf8.data(), text.c_str(), static_cast<u32>(utf8.size())));
    return utf8;
}

static std::string CheckPlaceholder(const std::u16string & name) {
    const char16_t digit = name.size() == 4 ? name[3] : u'\0';
    if (name.empty() || (digit >= '1' && digit <= '6' && !StrCmpI(name.c_str(), u"num", 3)) ||
        (digit >= '1' && digit <= '3' && !StrCmpI(name.c_str(), u"str", 3)))
        return {};
    return "unknown placeholder %" + ToUtf8(name) + "%";
}

std::string TextFindError(const std::u16string & text, TextLanguage language) {
    constexpr usize MAX_CHARS = 32000;  // a record's size has 16 bits
    if (text.size() > MAX_CHARS) return "the text is too long";
    for (usize i = 0; i < text.size(); ++i) {
        if (text[i] < ' ' && text[i] != '\n') return "the text contains a control character";
        if (text[i] == '\\') {
            ++i;
        } else if (text[i] == '%') {
            const usize end = text.find('%', i + 1);
            if (end == text.npos) return "% without a placeholder must be written as %%";
            if (const std::string error = CheckPlaceholder(text.substr(i + 1, end - i - 1)); !error.empty())
                return error;
            i = end;
        } else if (text[i] == '[') {
            const usize end = text.find(']', i);
            if (end == text.npos) return "[ without a rule must be written as \\[";
            std::u16string name = text.substr(i + 1, end - i - 1);
            if (const usize quote = name.find('"'); quote != name.npos) name.resize(quote + 1);
            if (!IsKnownRule(name, language)) return "unknown rule [" + ToUtf8(name) + "]";
            i = end;
        }
    }
    return {};
}
