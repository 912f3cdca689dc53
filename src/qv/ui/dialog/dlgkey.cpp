// The key bindings. Each change is applied and stored immediately.
#include "engine/controls/list/ctlframelist.h"
#include "qv/const/constkey.h"
#include "qv/const/consttext.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/dialog/dlgpages.h"
#include <algorithm>
#include <utility>

namespace {

constexpr u32 KEY_NONE = ~0u;
struct KeyCaptured {
    u32 key;  // the pressed key, or KEY_NONE after the field was cleared
};

// --- a field that captures any key and shows its name

class CKeyCapture : public UiCtlInstance {  // subclasses an edit
public:
    void OnCreate(FrameParam) override { Handle<FrameMsgFocus>(&CKeyCapture::OnFocus); }
    void OnKeyDown(const FrameMsgKeyDown & msg) override {
        const u32 pressedKey = msg.key.key;
        const bool hasText = CtlEditGetTextLength(Id()) != 0;
        if (hasText &&
            (pressedKey == OS_KEY_ESCAPE || pressedKey == OS_KEY_ENTER || pressedKey == OS_KEY_TAB))
            return;
        SkipBaseProc();
        if (pressedKey == OS_KEY_UNKNOWN) return;
        if (hasText && pressedKey == OS_KEY_BACKSPACE) {
            CtlEditSetText(Id(), u"");
            return Notify(KeyCaptured{KEY_NONE});
        }
        FrameDecodeText(Id(), ConstKeyGetName(pressedKey), TEXT_PARAM_KEY_NAME);
        Notify(KeyCaptured{pressedKey});
    }
    void OnChar(const FrameMsgChar &) override { SkipBaseProc(); }
    void OnDecodedText(const FrameMsgDecodedText & msg) override {
        if (msg.param != TEXT_PARAM_KEY_NAME) return;
        SkipBaseProc();
        CtlEditSetText(Id(), msg.text);
    }

private:
    static constexpr uptr TEXT_PARAM_KEY_NAME = 0x4B657920;  // identifies the decoded text

    // While it has the focus, it receives all keys before other frames do.
    void OnFocus(FrameMsgFocus & msg) {
        const auto RegisterOrUnregister = msg.hasFocus ? FrameRegisterKey : FrameUnregisterKey;
        for (u32 key = 0; key < OS_KEY_UNKNOWN; ++key)
            if (key != OS_KEY_ENTER && key != OS_KEY_PAD_ENTER && key != OS_KEY_TAB)
                RegisterOrUnregister(Id(), key, FRAME_KEY_ANY_MODIFIERS | FRAME_KEY_PRIORITY);
    }
};

// --- page

enum ChildCode : u32 {
    CHILD_HEADER,
    CHILD_ACTIONS_LABEL,
    CHILD_ACTIONS,
    CHILD_DESCRIPTION,
    CHILD_KEYS_LABEL,
    CHILD_KEYS,
    CHILD_CAPTURE_LABEL,
    CHILD_STATUS,
    CHILD_CAPTURE,
    CHILD_ASSIGN,
    CHILD_REMOVE,
    CHILD_DEFAULTS,
    CHILD_UNDO,
};

class CKeyPage : public UiCtlLayoutPanel {
public:
    void OnCreate(FrameParam) override;
    void OnTimer(const FrameMsgTimer &) override;
    void OnShow(const FrameMsgShow & msg) override {
        if (msg.isShown) StartScrollTimer();
    }

private:
    void BuildLayout();
    void FillActionList();
    void OnActionDecoded(const ItemNotified & action) {
        if (!action.notification.Is<TextDecoded>()) return;
        CtlFrameListResortItem(GetActionList(), action.item);
        StartScrollTimer();
    }
    void OnActionSelected(const ListSelected & action) { SelectAction(action.item); }
    void OnKeySelected(const ListSelected & key) {
        FrameEnable(Child(CHILD_REMOVE), key.item != CTLLIST_NONE);
    }
    void OnCaptured(const KeyCaptured & captured) { SetCapturedKey(captured.key); }
    static constexpr u32 TIMER_SCROLL = 0;
    static constexpr f32 SCROLL_DELAY_SECONDS = 0.1f;
    void StartScrollTimer() { FrameSetTimer(Id(), TIMER_SCROLL, SCROLL_DELAY_SECONDS); }
    void SelectAction(u32 action);
    void FillKeyList();
    void AddKeyToList(u32 key) {
        const CtlListCell cell = {.text = ConstKeyGetName(key), .value = key};
        CtlListInsertRow(Child(CHILD_KEYS), &cell);
    }
    void SetCapturedKey(u32 key);
    void StoreKeyMap();

    void AssignKey();
    void RemoveKey();
    void SetKeyMap(const u32 * map);
    void RestoreDefaults() { SetKeyMap(ConstKeyGetDefaultMap()); }
    void RestorePreviousKeyMap() { SetKeyMap(m_previousActionByKey); }

    FrameId GetActionList() const { return CtlViewGetPage(Child(CHILD_ACTIONS)); }
    bool IsCurrentKeyMap(const u32 * map) const {
        return std::equal(m_actionByKey, m_actionByKey + OS_KEYS, map);
    }

    u32 m_actionByKey[OS_KEYS];
    u32 m_previousActionByKey[OS_KEYS];  // from before the page was opened
    u32 m_selectedAction = CONST_KEY_FIRST;
    u32 m_capturedKey = KEY_NONE;
};

void CKeyPage::OnCreate(FrameParam) {
    constexpr u32 BTN_STYLES = CTLBTN_STYLE_PLAIN | CTL_STYLE_TAB_STOP;
    constexpr CtlViewPage ACTIONS = {CTLFRAMELIST_STYLE_AUTO_SELECT, CtlFrameListSelProc};
    const UiChild CHILDREN[] = {
        {CHILD_HEADER, nullptr, CtlTextProc, TextId{38703}},
        {CHILD_ACTIONS_LABEL, nullptr, CtlTextProc, TextId{167}},
        {CHILD_ACTIONS, nullptr, UiCtlViewProc, TEXT_EMPTY, CTLVIEW_STYLE_SCROLL_RIGHT, 0, &ACTIONS},
        {CHILD_DESCRIPTION, nullptr, CtlTextProc},
        {CHILD_KEYS_LABEL, nullptr, CtlTextProc, TextId{169}},
        {CHILD_KEYS, nullptr, UiCtlListProc, TEXT_EMPTY, CTL_STYLE_TAB_STOP},
        {CHILD_CAPTURE_LABEL, nullptr, CtlTextProc, TextId{168}},
        {CHILD_STATUS, nullptr, CtlTextProc},
        {CHILD_CAPTURE, u"EdtKey", UiCtlEditProc, TEXT_EMPTY, CTL_STYLE_TAB_STOP},
        {CHILD_ASSIGN, nullptr, UiCtlBtnProc, TextId{20}, BTN_STYLES},
        {CHILD_REMOVE, nullptr, UiCtlBtnProc, TextId{21}, BTN_STYLES},
        {CHILD_DEFAULTS, nullptr, UiCtlBtnProc, TextId{41930}, BTN_STYLES},
        {CHILD_UNDO, nullptr, UiCtlBtnProc, TextId{41982}, BTN_STYLES}};
    HandleChild(CHILD_ACTIONS, &CKeyPage::OnActionSelected);
    HandleChild(CHILD_ACTIONS, &CKeyPage::OnActionDecoded);
    HandleChild(CHILD_KEYS, &CKeyPage::OnKeySelected);
    HandleChild(CHILD_CAPTURE, &CKeyPage::OnCaptured);
    HandleChild(CHILD_ASSIGN, &CKeyPage::AssignKey);
    HandleChild(CHILD_REMOVE, &CKeyPage::RemoveKey);
    HandleChild(CHILD_DEFAULTS, &CKeyPage::RestoreDefaults);
    HandleChild(CHILD_UNDO, &CKeyPage::RestorePreviousKeyMap);
    std::copy_n(PrefGetKeyMap(), OS_KEYS, m_actionByKey);
    std::copy_n(m_actionByKey, OS_KEYS, m_previousActionByKey);
    if (!CreateChildren(CHILDREN)) return;
    FrameSubclass(Child(CHILD_CAPTURE), UiCtlInstanceProc<CKeyCapture>);
    FrameSetTextStyle(Child(CHILD_HEADER), CONST_STYLE_HEADER_2);
    for (const u32 text : {CHILD_ACTIONS_LABEL, CHILD_KEYS_LABEL, CHILD_CAPTURE_LABEL, CHILD_STATUS})
        CtlTextSetColor(Child(text), UI_CREAM);
    BuildLayout();
    FillActionList();
    SelectAction(CONST_KEY_FIRST);
    SetCapturedKey(KEY_NONE);
}

void CKeyPage::BuildLayout() {
    constexpr f32 GAP = 8, RIGHT_WIDTH = 280, MIN_KEYS_HEIGHT = 90, DESCRIPTION_HEIGHT = 54,
                  STATUS_HEIGHT = 36;
    m_layout.BeginColumn().SetMargins({GAP, GAP, GAP, GAP});
    m_layout.AddFrame(CHILD_HEADER, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({.bottom = GAP});
    m_layout.BeginRow();
    m_layout.BeginColumn(CTLLAYOUT_RIGHT, CTLLAYOUT_FILL_HEIGHT).SetExactSize({.x = RIGHT_WIDTH});
    m_layout.AddFrame(CHILD_KEYS_LABEL, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
    m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_BOTTOM);
    m_layout.AddFrame(CHILD_UNDO, CTLLAYOUT_RIGHT, CTLLAYOUT_TOP)
        .SetExactSize({.x = RIGHT_WIDTH / 2 - GAP / 2});
    m_layout.AddFrame(CHILD_DEFAULTS, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({.right = GAP});
    m_layout.End();
    m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_BOTTOM).SetMargins({.bottom = GAP});
    m_layout.AddFrame(CHILD_REMOVE, CTLLAYOUT_RIGHT, CTLLAYOUT_TOP)
        .SetExactSize({.x = RIGHT_WIDTH / 2 - GAP / 2});
    m_layout.AddFrame(CHILD_ASSIGN, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({.right = GAP});
    m_layout.End();
    m_layout.AddFrame(CHILD_STATUS, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_BOTTOM)
        .SetExactSize({.y = STATUS_HEIGHT});
    m_layout.AddFrame(CHILD_CAPTURE, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_BOTTOM).SetMargins({.bottom = GAP});
    m_layout.AddFrame(CHILD_CAPTURE_LABEL, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_BOTTOM);
    m_layout.AddFrame(CHILD_KEYS, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_FILL_HEIGHT)
        .SetMinSize({.y = MIN_KEYS_HEIGHT});
    m_layout.End();
    m_layout.BeginColumn().SetMargins({.right = 2 * GAP});
    m_layout.AddFrame(CHILD_ACTIONS_LABEL, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP)
        .SetMargins({.bottom = GAP / 2});
    m_layout.AddFrame(CHILD_DESCRIPTION, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_BOTTOM)
        .SetExactSize({.y = DESCRIPTION_HEIGHT})
        .SetMargins({.top = GAP});
    m_layout.AddFrame(CHILD_ACTIONS, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_FILL_HEIGHT);
    m_layout.End();
    m_layout.End();
    m_layout.End();
}

void CKeyPage::FillActionList() {
    const FrameId list = GetActionList();
    CtlFrameListSetSortHandler(list, CtlTextSelectableSortProc);
    for (u32 action = CONST_KEY_FIRST; action < CONST_KEY_TERM; ++action)
        CtlFrameListAddItem(list, FRAME_STYLE_NONE, action, UiCtlTextSelectableProc, ConstKeyGetName(action));
    CtlFrameListSetSelection(list, CONST_KEY_FIRST);
    StartScrollTimer();
}

// Scrolls to the selected action, after the names have been decoded and the actions sorted by them.
void CKeyPage::OnTimer(const FrameMsgTimer &) {
    const FrameGeometry actionGeometry =
        FrameGetGeometry(CtlFrameListGetItemFrameId(GetActionList(), m_selectedAction));
    CtlViewMakeVisible(Child(CHILD_ACTIONS), {actionGeometry.position.x, actionGeometry.position.y,
                                              actionGeometry.position.x + actionGeometry.size.x,
                                              actionGeometry.position.y + actionGeometry.size.y});
}

void CKeyPage::SelectAction(u32 action) {
    m_selectedAction = action;
    CtlTextSetCodedText(Child(CHILD_DESCRIPTION), ConstKeyGetDescription(action));
    FillKeyList();
    SetCapturedKey(m_capturedKey);
}

void CKeyPage::FillKeyList() {
    CtlListClear(Child(CHILD_KEYS));
    FrameEnable(Child(CHILD_REMOVE), false);
    for (u32 key = 0; key < OS_KEYS; ++key)
        if (m_actionByKey[key] == m_selectedAction) AddKeyToList(key);
}

// Shows the current action of the captured key.
void CKeyPage::SetCapturedKey(u32 key) {
    constexpr TextId TEXT_CURRENT_ACTION{164}, TEXT_NO_ACTION{165};
    m_capturedKey = key;
    const bool isKeyCaptured = key < OS_KEY_UNKNOWN;
    FrameEnable(Child(CHILD_ASSIGN), isKeyCaptured && m_actionByKey[key] != m_selectedAction);
    FrameEnable(Child(CHILD_DEFAULTS), !IsCurrentKeyMap(ConstKeyGetDefaultMap()));
    FrameEnable(Child(CHILD_UNDO), !IsCurrentKeyMap(m_previousActionByKey));
    if (!isKeyCaptured) return CtlTextSetCodedText(Child(CHILD_STATUS), nullptr);
    const bool hasAction = m_actionByKey[key] >= CONST_KEY_FIRST && m_actionByKey[key] < CONST_KEY_TERM;
    CtlTextSetCodedText(
        Child(CHILD_STATUS),
        TextEncode(TEXT_CURRENT_ACTION, {{TEXT_CODED1, hasAction ? ConstKeyGetName(m_actionByKey[key])
                                                                 : TextEncode(TEXT_NO_ACTION)}}));
}

void CKeyPage::StoreKeyMap() {
    SetCapturedKey(m_capturedKey);
    PrefSetKeyMap(OS_KEYS, m_actionByKey);
}

void CKeyPage::AssignKey() {
    if (m_capturedKey >= OS_KEY_UNKNOWN) return;
    m_actionByKey[m_capturedKey] = m_selectedAction;
    AddKeyToList(std::exchange(m_capturedKey, KEY_NONE));
    CtlEditSetText(Child(CHILD_CAPTURE), u"");
    StoreKeyMap();
}

void CKeyPage::RemoveKey() {
    const u32 selectedRow = CtlListGetSelection(Child(CHILD_KEYS));
    if (selectedRow == CTLLIST_NONE) return;
    const uptr key = CtlListGetCell(Child(CHILD_KEYS), selectedRow).value;
    if (!VERIFY(key < OS_KEYS)) return;
    m_actionByKey[key] = static_cast<u32>(key);  // a key without an action is mapped to itself
    CtlListDeleteRow(Child(CHILD_KEYS), selectedRow);
    StoreKeyMap();
}

void CKeyPage::SetKeyMap(const u32 * keyMap) {
    std::copy_n(keyMap, OS_KEYS, m_actionByKey);
    FillKeyList();
    StoreKeyMap();
}

}  // namespace

void DlgKeyProc(const FrameMsg & msg) { UiCtlInstanceProc<CKeyPage>(msg); }
