/*
 * Holds the text system's settings, waiting requests and coded strings, with one TextContext per
 * property context. TextGetContext creates it on first use, and the setters and the pool are
 * reached through it. CTextPool hands out consecutive pieces of large blocks, which stay in place
 * until TextBufferRecycle makes the space available again.
 */
#include "engine/text/textcontext.h"
#include "base/rtl/prop.h"

static void ContextDestroy(uptr value) { delete reinterpret_cast<TextContext *>(value); }

TextContext * TextGetContext() {
    if (auto * context = PropGetPtr<TextContext>(PROP_TEXT)) [[likely]]
        return context;
    auto * context = new TextContext;
    PropRegisterDestroy(PROP_TEXT, ContextDestroy);
    PropSet(PROP_TEXT, reinterpret_cast<uptr>(context));
    return context;
}

// Texts that are still waiting are dropped without a call to their receivers.
TextContext::~TextContext() {
    while (TextRequest * request = requests.Head()) {
        requests.Remove(request);
        delete request;
    }
}

bool TextIsProtected(const TextContext * context, TextId id) {
    // Id 70 is bit 6 of word 2. Ids beyond the table count as unprotected.
    return id < context->stringCount && context->securityBits[id / 32] >> id % 32 & 1;
}

// --- settings ---

TextLanguage TextGetLanguage() { return TextGetContext()->language; }
void TextSetLanguage(TextLanguage language) {
    if (VERIFY(language < TEXT_LANGUAGE_COUNT)) TextGetContext()->language = language;
}
void TextSetFeminine(bool isFeminine) { TextGetContext()->isFeminine = isFeminine; }

void TextSetSecurity(u32 stringCount, const u32 * securityBits) {
    TextContext * context = TextGetContext();
    // A null table gets count 0, so TextIsProtected never reads it.
    context->stringCount = securityBits ? stringCount : 0;
    context->securityBits = securityBits;
}

void TextSetDownloadFunc(TextDownloadProc download, u32 stringsPerFile) {
    TextGetContext()->cache.SetDownloadFunc(download, stringsPerFile);
}
void TextSetLanguageFiles(TextLanguage language, u32 count, const u32 * fileIds) {
    TextGetContext()->cache.SetFiles(language, count, fileIds);
}

// --- pool ---

CTextPool::~CTextPool() {
    for (const Block & block : m_blocks) MemFree(block.words);
}

const CodedChar * CTextPool::Add(const TextBuffer & text) {
    constexpr u32 BLOCK_WORDS = 16384;
    const u32 count = text.Count();
    // With 16,000 words used, a string of 500 does not fit into the remaining 384: it starts a new
    // block, and the rest stays unused. Existing blocks are not resized, as callers hold pointers
    // into them.
    if (m_blocks.empty() || count > m_blocks.back().count - m_usedWords) {
        const u32 capacity = std::max(count, BLOCK_WORDS);
        m_blocks.push_back(
            {static_cast<CodedChar *>(MemAlloc(usize{capacity} * sizeof(CodedChar))), capacity});
        m_usedWords = 0;
    }
    CodedChar * copy = m_blocks.back().words + m_usedWords;
    MemCopy(copy, text.Data(), usize{count} * sizeof(CodedChar));
    m_usedWords += count;
    return copy;
}

// Keeps the first block, which is enough for most frames.
void CTextPool::Recycle() {
    while (m_blocks.size() > 1) {
        MemFree(m_blocks.back().words);
        m_blocks.pop_back();
    }
    m_usedWords = 0;
}

void TextBufferRecycle() { TextGetContext()->pool.Recycle(); }
