#include "qv/ui/game/book/bkbook.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"

static BkBook s_book;

const BkBook & BkGetBook() { return s_book; }
void BkSetView(FrameId view) { s_book.view = view; }

void BkSetOpenItem(u32 item) {
    const FrameId view = s_book.view;
    s_book = {.view = view, .item = item, .bookId = item ? ItemCliGetBook(item) : BK_NO_BOOK};
    if (s_book.bookId == BK_NO_BOOK) return;
    const ConstBook & definition = ItemBookDefGet(s_book.bookId);
    s_book.type = static_cast<BookType>(definition.type);
    // Page 0 is the contents.
    s_book.pageCount = std::min<u32>(definition.endPage - definition.firstPage, ITEM_BOOK_PAGES) + 1;
    s_book.foundPageMask = ItemCliGetBookPages(item) & ((1u << (s_book.pageCount - 1)) - 1);
}

// --- pages

BkPage BkGetPage(u32 page) {
    if (page == BK_CONTENTS || !VERIFY(page < s_book.pageCount))
        return {.index = BK_CONTENTS, .isFound = true, .insertableItem = 0, .definition = nullptr};
    // Page 0 is the contents.
    const ConstBookPage * const definition = ItemBookPageGet(s_book.bookId, page - 1);
    constexpr u32 NO_ITEM_DEF = ~0u, NO_PREVIOUS_ITEM = 0;
    const bool isItem = definition && definition->itemDef != NO_ITEM_DEF;
    return {.index = page,
            .isFound = (s_book.foundPageMask >> (page - 1) & 1) != 0,
            .insertableItem = isItem ? ItemCliFindNextItemOfDef(definition->itemDef, NO_PREVIOUS_ITEM) : 0,
            .definition = definition};
}

static const CodedChar * EncodeOrNull(TextId text) { return text == TEXT_EMPTY ? nullptr : TextEncode(text); }

const CodedChar * BkGetTitle(const BkPage & page) {
    constexpr TextId TEXT_CONTENTS{71972};
    if (page.index == BK_CONTENTS) return TextEncode(TEXT_CONTENTS);
    if (!page.definition) return nullptr;
    const bool isMissing = !page.isFound && page.definition->missingTitleText != TEXT_EMPTY;
    return EncodeOrNull(isMissing ? page.definition->missingTitleText : page.definition->titleText);
}
const CodedChar * BkGetBody(const BkPage & page) {
    return page.definition ? EncodeOrNull(page.definition->bodyText) : nullptr;
}
const CodedChar * BkGetNote(const BkPage & page) {
    return page.definition ? EncodeOrNull(page.definition->noteText) : nullptr;
}
const CodedChar * BkGetName() { return ItemCliGetName(s_book.item); }

// Several pages may need the same kind of item.
u32 BkFindPageForItem(u32 item) {
    const u32 itemDef = ItemCliGetItemDef(item);
    for (u32 page = 1; itemDef && page < s_book.pageCount; ++page) {
        const ConstBookPage * const definition = ItemBookPageGet(s_book.bookId, page - 1);
        if (definition && definition->itemDef == itemDef) return page;
    }
    return BK_NO_PAGE;
}

// --- requests

void BkSendRequest(BkRequest::Kind kind, u32 page) {
    if (FrameIsValid(s_book.view)) CtlCall(s_book.view, &BkView::OnRequest, BkRequest{kind, page});
}
