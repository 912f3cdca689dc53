// textcontext.h - the text system's state in a property context. Internal to src/engine/text.
//
// It is created on first use, and destroyed with the property context.
#pragma once
#include "base/rtl/hash.h"
#include "engine/text/textcache.h"
#include "engine/text/textfixup.h"
#include <vector>

class CTextPool {  // stores the coded strings that were created in this frame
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
    u32 m_usedWords = 0;          // in the last block
};

struct TextCallback {
    TextProc proc;
    void * param;
    bool operator==(const TextCallback &) const = default;
};
inline u32 HashKey(const TextCallback & callback) {
    return HashU64(reinterpret_cast<uptr>(callback.proc) * 31 + reinterpret_cast<uptr>(callback.param));
}

struct TextRequest : TextWaiter {  // a text that waits for a string file
    TextCallback callback;
    THashLink link;
    TextBuffer text;
    TextLanguage language;
    bool isFeminine;
};

struct TextContext {
    ~TextContext();

    TextLanguage language = TEXT_ENGLISH;
    bool isFeminine = false;
    u32 stringCount = 0;  // number of ids in securityBits
    const u32 * securityBits = nullptr;

    CTextPool pool;
    CTextCache cache;
    THash<TextRequest, &TextRequest::link, &TextRequest::callback> requests;

    // Reused buffers. Code that uses one during a callback must swap it out first.
    TextBuffer buildBuffer;
    TArray<char16_t> sentence;       // unpacked, from its file
    TArray<char16_t> filledText;     // with parameters inserted
    TArray<char16_t> correctedText;  // with corrected grammar
    TArray<u8> decryptedPayload;
    CTextFixup fixup;
};

TextContext * TextGetContext();
bool TextIsProtected(const TextContext * context, TextId id);  // only servers know its key
