// textcontext.h - what the text system keeps for one property context. For src/engine/text alone.
//
// It is made when it is first needed, and goes with the property context.
#pragma once
#include "base/rtl/hash.h"
#include "engine/text/textcache.h"
#include "engine/text/textfixup.h"
#include <vector>

class CTextPool {  // finished coded strings of this frame, one behind the other
public:
    CTextPool() = default;
    CTextPool(const CTextPool &) = delete;
    ~CTextPool();
    const CodedChar * Add(const TextBuffer & text);
    void Recycle();

private:
    struct Block {
        CodedChar * words;
        u32 count;
    };
    std::vector<Block> m_blocks;  // the last one is being filled
    u32 m_used = 0;
};

struct TextRequestKey {
    TextProc proc;
    void * param;
    bool operator==(const TextRequestKey &) const = default;
};
inline u32 HashKey(const TextRequestKey & key) {
    return HashU64(reinterpret_cast<uptr>(key.proc) * 31 + reinterpret_cast<uptr>(key.param));
}

struct TextRequest : TextWaiter {  // a text whose sentences are not all there
    TextRequestKey key;
    THashLink link;
    TextBuffer text;
    TextLanguage language;
    bool isFeminine;
};

struct TextContext {
    ~TextContext();

    TextLanguage language = TEXT_ENGLISH;
    bool isFeminine = false;
    u32 stringCount = 0;  // of the security table
    const u32 * securityBits = nullptr;

    CTextPool pool;
    CTextCache cache;
    THash<TextRequest, &TextRequest::link, &TextRequest::key> requests;

    // Memory that is used again. Whoever calls back while he needs his takes it out.
    TextBuffer building;
    TArray<char16_t> sentence;  // as its file has it, unpacked
    TArray<char16_t> filled;    // with its parameters
    TArray<char16_t> finished;  // with its grammar
    TArray<u8> deciphered;
    CTextFixup fixup;
};

TextContext * TextGetContext();
bool TextIsProtected(const TextContext * context, TextId id);  // only servers know its key
