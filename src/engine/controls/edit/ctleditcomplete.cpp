/*
 * Completes the text of an edit field from a set of candidates, shown in a popup list. A change by
 * the player arrives as the field's own EditChanged; OnChanged then stores the typed text, opens
 * the list if necessary, filters its items and writes the first match into the field. Arrow keys
 * and clicks put other candidates there. The field can thus hold more than was typed, so filtering
 * and the way back from the arrow keys use m_typedText. The list is destroyed whenever it is not
 * needed; m_candidates outlives it and fills the next one.
 */
#include "engine/controls/edit/ctleditcomplete.h"
#include "base/rtl/str.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/ctlpopup.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctlview.h"
#include "engine/text/text.h"
#include <map>
#include <string>

namespace {

class CtlEditComplete : public CtlInstance {
public:
    // The class sits on top of the edit control: both share one frame, so Id() works with the
    // CtlEdit functions.
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlEditProc; }
    void OnMessage(const FrameMsg & msg);
    void SetCandidates(u32 count, const CodedChar * const * texts);

private:
    static constexpr u32 CHILD_LIST = 10;  // the child codes of the edit control are lower

    struct Candidate {
        u32 code;     // item code in the list
        bool isKept;  // still a candidate (only used by Set)
    };
    // Texts that differ only in case are one candidate, and the spelling that was added first
    // stays.
    struct CaseInsensitiveLess {
        bool operator()(const std::u16string & a, const std::u16string & b) const {
            return StrCmpI(a.c_str(), b.c_str()) < 0;
        }
    };
    using Candidates = std::map<std::u16string, Candidate, CaseInsensitiveLess>;  // the key is the coded text

    FrameId GetList() const { return FrameGetChild(Id(), CHILD_LIST); }
    CtlEditAutoCompleteMsgList QueryListParams() const;
    std::u16string GetText() const;
    bool ShowsAll() const { return FrameTestStyles(Id(), CTL_EDITAUTOCOMPLETE_STYLE_SHOW_ALL) != 0; }

    void AddItem(const Candidates::value_type & candidate) const;
    void OpenList();
    void CloseList() const;
    void LayOutList(const Rect2f & field) const;

    void OnChanged();
    void FilterItems(const std::u16string & typed) const;
    void UpdateItemVisibility(const CtlFrameListItem & item, const std::u16string & typed) const;
    void UpdateListVisibility() const;
    void CompleteText() const;
    void MoveSelection(bool isForward);
    void OnListNotify(const FrameNotifyMsg & notify);
    void AcceptCandidate(const char16_t * text);

    Candidates m_candidates;
    // Increases with each new candidate, so one that is removed and added again gets a new code.
    u32 m_nextCode = 0;
    std::u16string m_typedText;   // typed text, without the completion
    bool m_isCompleting = false;  // completes the text, also when candidates are decoded later
    bool m_isAcceptingCandidate = false;
};

}  // namespace

CtlEditAutoCompleteMsgList CtlEditComplete::QueryListParams() const {
    // These defaults apply if no skin answers the message, because OnMessage returns from it
    // without a change.
    return FrameQuery(Id(), CtlEditAutoCompleteMsgList{CtlTextSelectableProc, CtlViewProc});
}

std::u16string CtlEditComplete::GetText() const {
    // One more character for the terminator, which is removed again below.
    std::u16string text(CtlEditGetTextLength(Id()) + 1, u'\0');
    CtlEditGetText(Id(), text.data(), static_cast<u32>(text.size()));
    text.pop_back();
    return text;
}

// --- the candidates -----------------------------------------------------------------------------------

void CtlEditComplete::SetCandidates(u32 count, const CodedChar * const * texts) {
    // Marks all candidates as obsolete, confirms the given ones, then erases the rest. From {a, b}
    // to {b, c}, b keeps its code and list item, a disappears and c is new.
    for (auto & [text, candidate] : m_candidates) candidate.isKept = false;
    for (u32 i = 0; i < count; ++i) {
        if (!VERIFY(texts[i]) || *texts[i] == CodedChar{0}) continue;
        const auto * text = reinterpret_cast<const char16_t *>(texts[i]);
        const auto [entry, isNew] = m_candidates.try_emplace(text, Candidate{m_nextCode, true});
        entry->second.isKept = true;
        // A text that occurs twice in the array ends here the second time, without using up a
        // code.
        if (!isNew) continue;
        ++m_nextCode;
        if (GetList()) AddItem(*entry);
    }
    std::erase_if(m_candidates, [this](const Candidates::value_type & candidate) {
        // The list item must go first: its code is stored in the entry that is about to be erased.
        if (!candidate.second.isKept && GetList()) CtlFrameListRemoveItem(GetList(), candidate.second.code);
        return !candidate.second.isKept;
    });
    if (GetList()) UpdateListVisibility();
}

void CtlEditComplete::AddItem(const Candidates::value_type & candidate) const {
    // Items start hidden. FilterItems shows them if they match, or OnListNotify once their text is
    // decoded.
    constexpr u32 STYLES = CTLTEXTSELECTABLE_STYLE_ON_RELEASE | CTLTEXTSELECTABLE_STYLE_SINGLE_LINE |
                           CTLTEXTSELECTABLE_STYLE_HOVER | FRAME_STYLE_HIDDEN;
    CtlFrameListAddItem(GetList(), STYLES, candidate.second.code, QueryListParams().item,
                        reinterpret_cast<const CodedChar *>(candidate.first.c_str()));
}

void CtlEditComplete::OpenList() {
    constexpr u32 STYLES =
        FRAME_STYLE_POPUP | FRAME_STYLE_EPHEMERAL | FRAME_STYLE_RELAYOUT_PARENT | CTLVIEW_STYLE_SCROLL_RIGHT;
    static constexpr CtlViewPage PAGE = {.styles = FRAME_STYLE_NONE, .proc = CtlFrameListSelProc};
    if (!VERIFY(!GetList())) return;
    const FrameId list = FrameCreate(Id(), STYLES, CHILD_LIST, QueryListParams().list, &PAGE);
    // Callers must check GetList() again after this method, since the creation can fail.
    if (!list) return;
    FrameSetDepth(list, FRAME_DEPTH_BELOW);
    CtlFrameListSetSortHandler(list, CtlTextSelectableSortProc);
    for (const auto & candidate : m_candidates) AddItem(candidate);
}

void CtlEditComplete::CloseList() const {
    if (const FrameId list = GetList()) FrameDestroy(list);
}

void CtlEditComplete::LayOutList(const Rect2f & field) const {
    if (!GetList()) return;
    const CtlEditAutoCompleteMsgList params = QueryListParams();
    // The width is reduced by the left offset, so that the right edges line up: a field of 200
    // with left = 10 and width = 0 gives a list of 190.
    CtlPopupSetPlacement(GetList(),
                         {.controlRect = field,
                          .leftOffset = params.left,
                          .belowOffset = params.below,
                          .aboveOffset = params.above,
                          .width = std::max(1.0f, field.x1 - field.x0 - params.left + params.width),
                          .maxHeight = params.maxHeight});
}

// --- typing -------------------------------------------------------------------------------------------

void CtlEditComplete::UpdateItemVisibility(const CtlFrameListItem & item,
                                           const std::u16string & typed) const {
    const char16_t * text = CtlTextSelectableGetText(item.frame);
    // An item without a text, such as one not decoded yet, does not match. An empty typed text
    // matches all others.
    const bool matches = *text && !StrCmpI(text, typed.c_str(), static_cast<u32>(typed.size()));
    CtlFrameListShowItem(GetList(), item.code, matches);
}

void CtlEditComplete::UpdateListVisibility() const {
    // Hides the list instead of closing it, because an item decoded later may still match.
    FrameShow(GetList(), CtlFrameListGetShownItem(GetList(), CTLFRAMELIST_FIRST).frame != FRAME_NONE);
}

void CtlEditComplete::FilterItems(const std::u16string & typed) const {
    // Goes through the hidden items too, since they can match again after characters were deleted.
    for (CtlFrameListItem item = CtlFrameListGetItem(GetList(), CTLFRAMELIST_FIRST); item.frame;
         item = CtlFrameListGetItem(GetList(), CTLFRAMELIST_AFTER, item.code))
        UpdateItemVisibility(item, typed);
    UpdateListVisibility();
}

void CtlEditComplete::CompleteText() const {
    const CtlFrameListItem first = CtlFrameListGetShownItem(GetList(), CTLFRAMELIST_FIRST);
    if (!first.frame || CtlEditIsComposing(Id())) return;
    // With "ma" typed and "Market" as the first match, the field contains "Market" with the caret
    // at 6 and the anchor at 2. The next key therefore replaces "rket". As a change by the
    // program, this causes no EditChanged, and m_typedText remains "ma".
    CtlEditSetText(Id(), CtlTextSelectableGetText(first.frame));
    const u32 chars = CtlEditGetTextLength(Id());
    CtlEditSetSelection(Id(), chars, std::min(chars, static_cast<u32>(m_typedText.size())));
}

void CtlEditComplete::OnChanged() {
    const std::u16string typed = GetText();
    // Completes only if the text became longer. When Backspace deletes the selected "rket" of
    // "Market", "Ma" is no longer than the typed "ma"; completing it would bring back what was
    // just deleted.
    m_isCompleting = typed.size() > m_typedText.size();
    m_typedText = typed;
    if (typed.empty() && !ShowsAll()) return CloseList();
    if (!FrameHasFocus(Id())) return;
    if (!GetList()) OpenList();
    if (!GetList()) return;
    // Must precede CompleteText, which takes the first item still shown.
    FilterItems(typed);
    if (m_isCompleting)
        CompleteText();
    else
        CtlFrameListClearSelection(GetList());
}

// Before the first and after the last candidate, the selection returns to the typed text.
void CtlEditComplete::MoveSelection(bool isForward) {
    const FrameId list = GetList();
    // Otherwise, a candidate decoded later would overwrite the one chosen with the keys.
    m_isCompleting = false;
    if (!list) return;
    u32 code;
    const bool hasSelection = CtlFrameListGetSelection(list, &code);
    // Without a selection, Down starts at the first shown item and Up at the last one.
    const CtlFrameListItem item =
        hasSelection
            ? CtlFrameListGetShownItem(list, isForward ? CTLFRAMELIST_AFTER : CTLFRAMELIST_BEFORE, code)
            : CtlFrameListGetShownItem(list, isForward ? CTLFRAMELIST_FIRST : CTLFRAMELIST_LAST);
    if (!item.frame) {
        if (!hasSelection) return;
        CtlFrameListClearSelection(list);
        return CtlEditSetText(Id(), m_typedText.c_str());
    }
    CtlFrameListSetSelection(list, item.code);
    CtlEditSetText(Id(), CtlTextSelectableGetText(item.frame));
    const FrameId page = CtlViewGetPage(list);
    const Rect2f rect = CtlFrameListGetItemRect(list, item.code);
    // The item's rectangle is in root coordinates, and is converted to those of the page for the
    // view.
    const Coord2f bottomLeft = FrameMapPoint(FRAME_ROOT, {rect.x0, rect.y0}, page);
    const Coord2f topRight = FrameMapPoint(FRAME_ROOT, {rect.x1, rect.y1}, page);
    CtlViewMakeVisible(list, {bottomLeft.x, bottomLeft.y, topRight.x, topRight.y});
}

// --- selection of a candidate -------------------------------------------------------------------------

void CtlEditComplete::AcceptCandidate(const char16_t * text) {
    CtlEditSetText(Id(), text);
    CtlEditSetSelection(Id(), CtlEditGetTextLength(Id()), 0);  // all
    m_typedText = GetText();
    CloseList();
    // OnMessage also receives this EditChanged. Without the flag, OnChanged would open the list
    // again that was just closed.
    m_isAcceptingCandidate = true;
    Notify(EditChanged{});
    // A receiver of the notification may have destroyed the field; its members must not be touched
    // then.
    if (IsDestroyed()) return;
    m_isAcceptingCandidate = false;
    Notify(EditCandidateSelected{});
}

void CtlEditComplete::OnListNotify(const FrameNotifyMsg & notify) {
    if (const auto * activated = notify.As<ListActivated>()) {
        // A copy, because AcceptCandidate destroys the list and its items.
        const std::u16string text =
            CtlTextSelectableGetText(CtlFrameListGetItemFrameId(GetList(), activated->item));
        return AcceptCandidate(text.c_str());
    }
    const auto * itemNotify = notify.As<ItemNotified>();
    const auto * decoded = itemNotify ? itemNotify->notification.As<TextDecoded>() : nullptr;
    if (!decoded || decoded->isTemporary) return;
    // The item was sorted before its text was known. Its place must be right before CompleteText
    // looks for the first match.
    CtlFrameListResortItem(GetList(), itemNotify->item);
    // Compares with the typed text, not with the field: if "ma" was completed to "Market", "Mast"
    // must still match.
    UpdateItemVisibility({itemNotify->notification.frame, itemNotify->item}, m_typedText);
    UpdateListVisibility();
    if (m_isCompleting) CompleteText();
}

void CtlEditComplete::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgKeyDown::ID: {
        const u32 key = msg.Data<FrameMsgKeyDown>().key.key;
        // Returns before the base class sees the key, so the edit control does not handle Up and
        // Down itself.
        if (key == OS_KEY_DOWN || key == OS_KEY_UP) return MoveSelection(key == OS_KEY_DOWN);
        break;
    }
    case FrameMsgFocus::ID:
        if (!msg.Data<FrameMsgFocus>().hasFocus) {
            CloseList();
        } else if (ShowsAll() && !GetList()) {
            m_typedText = GetText(), m_isCompleting = false;  // the program may have set the text
            OpenList();
            if (GetList()) FilterItems(GetText());
        }
        break;
    case FrameMsgChildNotify::ID: {
        const FrameNotifyMsg & notify = msg.Data<FrameMsgChildNotify>().notify;
        if (notify.childCode == CHILD_LIST) OnListNotify(notify);
        break;
    }
    case FrameMsgNotify::ID:
        // The field is completed before the base class gets the notification.
        if (msg.Data<FrameMsgNotify>().notify.Is<EditChanged>() && !m_isAcceptingCandidate) OnChanged();
        break;
    case FrameMsgSize::ID: LayOutList(msg.Data<FrameMsgSize>().outerRect); break;
    case CtlEditAutoCompleteMsgList::ID: return;
    }
    FrameCallBaseProc(msg);
}

void CtlEditAutoCompleteProc(const FrameMsg & msg) { CtlInstanceProc<CtlEditComplete>(msg); }

void CtlEditAutoCompleteSetCandidates(FrameId edit, u32 count, const CodedChar * const * texts) {
    // A count of 0 needs no array, and removes all candidates.
    if (VERIFY(!count || texts)) CtlCall(edit, &CtlEditComplete::SetCandidates, count, texts);
}
