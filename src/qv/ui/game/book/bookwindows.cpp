// The book window. It sends the player's requests to the server, and follows changes of the book.
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "engine/sound/sound.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/book/bkbook.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uiart.h"

namespace {

class CBookWindow final : public UiCtlInstance {
public:
    void ToggleBook(u32 item, u32 sound);

private:
    static constexpr u32 CHILD_VIEW = 0;

    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        HandleChild(CHILD_VIEW, &CBookWindow::HandleRequest);
        Listen<BookClosed>(&CBookWindow::OnBookClosed);
        Listen<ItemChanged>(&CBookWindow::OnItemChanged);
        Listen<ItemPlaced>(&CBookWindow::OnInventoryChanged);
        Listen<ItemRemoved>(&CBookWindow::OnItemRemoved);
        Listen<PrefMsgFlag>(&CBookWindow::OnPrefFlag);
        UpdateEscapeKey();
    }
    void OnDestroy() override {
        BkSetView(FRAME_NONE);
        BkSetOpenItem(0);
    }
    void OnInsets(FrameMsgInsets & msg) override {  // space for the buttons at the sides of the pages
        constexpr f32 BUTTON_SPACE = 58;
        msg.insets = {BUTTON_SPACE, 0, BUTTON_SPACE, 0};
    }
    void OnSize(const FrameMsgSize & msg) override {
        if (Child(CHILD_VIEW)) FrameSetRect(Child(CHILD_VIEW), {0, 0}, msg.size);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        if (Child(CHILD_VIEW)) msg.size = FrameCalcSize(Child(CHILD_VIEW), msg.limit);
    }
    void OnKeyDown(const FrameMsgKeyDown & key) override {
        if (key.key.key == OS_KEY_ESCAPE) Close();
    }

    void OnBookClosed(const BookClosed & closed) {
        PlaySound(closed.soundFile);
        Close();
    }
    void OnItemChanged(const ItemChanged & changed) {
        if (changed.item == BkGetBook().item) ShowBook(changed.item, BkChange::PAGES);
    }
    void OnInventoryChanged() { CtlCall(Child(CHILD_VIEW), &BkView::OnBookChanged, BkChange::INVENTORY); }
    void OnItemRemoved(const ItemRemoved & removed) {
        if (removed.item == BkGetBook().item) return Close();
        OnInventoryChanged();
    }
    void OnPrefFlag(const PrefMsgFlag & changed) {
        if (changed.pref == PREF_FLAG_ESCAPE_KEEPS_WINDOWS) UpdateEscapeKey();
    }
    void UpdateEscapeKey() {
        FrameUnregisterKey(Id(), OS_KEY_ESCAPE);
        if (!PrefGetFlag(PREF_FLAG_ESCAPE_KEEPS_WINDOWS)) FrameRegisterKey(Id(), OS_KEY_ESCAPE);
    }

    void HandleRequest(const BkRequest & request);
    void ShowBook(u32 item, BkChange change);
    static void PlaySound(u32 sound) {  // plays at the character's position
        if (sound) AvCharPlayVoice(CharCliAgentGetControlled(), FilePath(sound), SND_TYPE_DIALOG);
    }
};

// Opening the open book again closes it.
void CBookWindow::ToggleBook(u32 item, u32 sound) {
    if (item == BkGetBook().item || ItemCliGetBook(item) == BK_NO_BOOK) return Close();
    PlaySound(sound);
    ShowBook(item, BkChange::OPENED);
}

void CBookWindow::ShowBook(u32 item, BkChange change) {
    constexpr FrameProc VIEW_PROCS[BOOK_TYPES] = {BkTurningProc, BkScrollProc, BkAlbumProc, BkLetterProc};
    BkSetOpenItem(item);
    if (BkGetBook().bookId == BK_NO_BOOK) return Close();
    const FrameProc proc = VIEW_PROCS[BkGetBook().type];
    FrameId view = Child(CHILD_VIEW);
    if (view && !FrameHasClass(view, proc)) {
        FrameDestroy(view);
        view = FRAME_NONE;
    }
    if (!view) view = FrameCreate(Id(), FRAME_STYLE_SIZE_PARENT, CHILD_VIEW, proc);
    CtlCall(view, &BkView::OnBookChanged, change);
    FrameRecalcSize(Id());
}

void CBookWindow::HandleRequest(const BkRequest & request) {
    const BkBook & book = BkGetBook();
    const bool isValidPage = request.page != BK_CONTENTS && request.page < book.pageCount;
    switch (request.kind) {
    case BkRequest::CLOSE: return Close();
    case BkRequest::PERFORM_ACTION: ItemCliBookAction(book.item); return;
    case BkRequest::INSERT:
        if (const u32 insertableItem = isValidPage ? BkGetPage(request.page).insertableItem : 0)
            ItemCliBookInsertPage(book.item, insertableItem, request.page - 1);
        return;
    case BkRequest::TAKE_OUT:
        if (isValidPage) ItemCliBookRemovePage(book.item, request.page - 1);
        return;
    case BkRequest::GO_TO: return;  // handled by the view
    }
}

}  // namespace

void BookProc(const FrameMsg & msg) { UiCtlInstanceProc<CBookWindow>(msg); }
void GmBookShow(FrameId window, u32 item, u32 sound) {
    CtlCall(window, &CBookWindow::ToggleBook, item, sound);
}
