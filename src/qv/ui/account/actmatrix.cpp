// Prompts for three codes of the matrix card that some players have. They are entered on a keypad on the screen,
// whose keys are shuffled each time, so that the code cannot be learned from recorded keys or mouse movements.
#include "base/rtl/random.h"
#include "base/rtl/str.h"
#include "engine/controls/ctldef.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/const/consttext.h"
#include "qv/ui/account/actsteps.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/shared/uirequestwindow.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <numeric>
#include <utility>

namespace {

// Shows which three cells are wanted and collects the answer without the keyboard. CMatrixDialog
// passes the cell indices on to CMatrixCard, which marks the cells 1 to 3 in the order of the
// request. CKeypad reports each press to the dialog as KeypadDigit or KeypadClear and stores no
// input itself. The dialog gathers the digits in m_answer, and its edit field is only a masked
// view of that array. The answer is sent once: a grant ends the step, and the other outcomes
// cancel.
constexpr u32 CELLS_PER_SIDE = 9;  // without the labels
constexpr SkinArt CELL_BORDER = SkinStretched(282827, {32, 32});

// --- card: the labels and the requested cells

class CMatrixCard final : public UiCtlInstance {
private:
    static constexpr u32 REQUESTED_CELL_COUNT = 3;

    void OnCreate(FrameParam cells) override {
        // The param must point to at least three indices. They are copied because drawing happens
        // long after creation. If the type is wrong, the array keeps its zeros.
        if (VERIFY(cells.Is<u32>())) std::copy_n(cells.As<u32>(), REQUESTED_CELL_COUNT, m_requestedCells);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {256, 256}; }
    void OnDraw(const FrameMsgDraw & draw) override {
        for (u32 row = 0; row <= CELLS_PER_SIDE; ++row)
            for (u32 column = 0; column <= CELLS_PER_SIDE; ++column) DrawCell(draw, row, column);
    }
    // Draws one square of a grid of 10 by 10, in which row 0 and column 0 are the labels. It runs
    // for each layer to be redrawn, so colour and border are separate from the text.
    void DrawCell(const FrameMsgDraw & draw, u32 row, u32 column) {
        constexpr u32 COLOR_LABEL = 0x7F0000FF, COLOR_REQUESTED = 0x7F00FF00;
        const f32 width = draw.size.x / (CELLS_PER_SIDE + 1), height = draw.size.y / (CELLS_PER_SIDE + 1);
        // The y axis points up, so row 0 is at the top edge. At 256 by 256 a square measures 25.6,
        // and row 1, column 2 covers x from 51.2 to 76.8 and y from 204.8 to 230.4.
        const f32 left = static_cast<f32>(column) * width, top = draw.size.y - static_cast<f32>(row) * height;
        const Rect2f cellRect = {left, top - height, left + width, top};
        // Cells are counted from 0 along the rows, without the labels. Row 3, column 2, which is
        // B3, gives 2 * 9 + 1 = 19. For labels the result is meaningless and may wrap around.
        const u32 cellIndex = (row - 1) * CELLS_PER_SIDE + column - 1;
        const u32 * const requestedEnd = m_requestedCells + REQUESTED_CELL_COUNT;
        // Labels must be left out of the search: row 2, column 0 would give 8, which is the index
        // of the real cell in row 1, column 9. A cell requested twice shows only its first number,
        // because std::find stops at the first match.
        const u32 requestIndex =
            row && column
                ? static_cast<u32>(std::find<const u32 *>(m_requestedCells, requestedEnd, cellIndex) -
                                   m_requestedCells)
                : REQUESTED_CELL_COUNT;
        // Row 0 and column 0 have the labels.
        const bool isLabel = !row != !column, isRequested = requestIndex < REQUESTED_CELL_COUNT;
        if (draw.Has(FRAME_LAYER_FACE)) {
            if (isLabel || isRequested)
                FrameContentAddColor(Id(), cellRect, isLabel ? COLOR_LABEL : COLOR_REQUESTED,
                                     FRAME_LAYER_FACE);
            UiArtDraw(Id(), cellRect, CELL_BORDER, FRAME_LAYER_FACE);
        }
        // Requested cells show their place in the request, rows show 1 to 9 and columns A to I. A
        // row label is a single character, so CELLS_PER_SIDE cannot exceed 9. For the corner and
        // ordinary cells the value is computed too, but not drawn.
        const char16_t text[] = {static_cast<char16_t>(isRequested ? u'1' + requestIndex
                                                       : row       ? u'0' + row
                                                                   : u'A' + column - 1),
                                 0};
        if (draw.Has(FRAME_LAYER_TEXT) && (isLabel || isRequested))
            FrameContentAddText(
                Id(), {.text = text, .rect = cellRect, .layout = FRAME_TEXT_CENTRE | FRAME_TEXT_MIDDLE});
    }

    u32 m_requestedCells[REQUESTED_CELL_COUNT] = {};
};

// --- keypad

struct KeypadDigit {
    // Value from 0 to 9, whatever place the key has on the keypad.
    u32 digit;
};
struct KeypadClear {};

class CKeypad final : public UiCtlInstance {
private:
    // Digits use the child codes 0 to 9, so 10 is the first free one for the clear key. Ten digits
    // and a clear key of double width fill the 3 * 4 places exactly.
    static constexpr u32 DIGITS = 10, COLUMNS = 3, ROWS = 4, CHILD_CLEAR = DIGITS;
    static constexpr f32 KEY_SIZE = 32;

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_CLEAR{61655};
        for (u32 digit = 0; digit < DIGITS; ++digit)
            FrameCreate(Id(), CTLBTN_STYLE_PLAIN, digit, UiCtlBtnProc,
                        TextEncode(TEXT_NUMBER, {{TEXT_NUM1, digit}}));
        FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_CLEAR, UiCtlBtnProc, TextEncode(TEXT_CLEAR));
        // The array has to contain each digit once before OnSize swaps its entries. Swapping keeps
        // that true, so no key is lost or placed twice.
        std::iota(m_shuffledDigits, m_shuffledDigits + DIGITS, 0);
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (!notify.Is<BtnClicked>()) return;
        if (notify.childCode == CHILD_CLEAR) return Notify(KeypadClear{});
        Notify(KeypadDigit{notify.childCode});  // a digit's child code is the digit
    }
    f32 GetKeyDistance() const { return KEY_SIZE + GetGap(); }
    f32 GetGap() const { return FrameGetFontHeight(Id()) / 2; }
    void OnMeasure(FrameMsgMeasure & msg) override {
        // One gap fewer than there are keys in each direction. With a gap of 8 the size is 112 by
        // 152.
        msg.size = {COLUMNS * KEY_SIZE + (COLUMNS - 1) * GetGap(), ROWS * KEY_SIZE + (ROWS - 1) * GetGap()};
    }
    // Shuffles on every size message, starting from the previous order. Only the positions change:
    // each button keeps its caption and child code, so OnNotify needs no knowledge of the order.
    void OnSize(const FrameMsgSize & msg) override {
        for (u32 i = 0; i < DIGITS; ++i)
            std::swap(m_shuffledDigits[i], m_shuffledDigits[RandomRange(0, DIGITS)]);
        // Slots run from left to right and from top to bottom. With a gap of 8 and a height of
        // 152, slot 7 is column 1, row 2, so its key is at x = 40 and y = 152 - 80 - 32 = 40.
        const auto PlaceKey = [&](u32 child, u32 slot, f32 width) {
            const f32 column = static_cast<f32>(slot % COLUMNS), row = static_cast<f32>(slot / COLUMNS);
            FrameSetRect(Child(child),
                         {column * GetKeyDistance(), msg.size.y - row * GetKeyDistance() - KEY_SIZE},
                         {width, KEY_SIZE});
        };
        for (u32 i = 0; i < DIGITS; ++i) PlaceKey(m_shuffledDigits[i], i, KEY_SIZE);
        // Slot 10 is the middle of the last row. The width of one key plus one key distance
        // reaches the right edge: with a gap of 8, from 40 to 40 + 72 = 112.
        PlaceKey(CHILD_CLEAR, DIGITS, KEY_SIZE + GetKeyDistance());
    }

    u32 m_shuffledDigits[DIGITS];  // digits by slot
};

// --- dialog

class CMatrixDialog final : public UiCtlLayoutPanelOn<UiRequestWindow> {
private:
    enum ChildCode : u32 {
        CHILD_TEXT,
        CHILD_CANCEL,
        CHILD_SEND,
        CHILD_ANSWER,
        CHILD_ANSWER_LABEL,
        CHILD_CARD,
        CHILD_KEYPAD,
    };
    static constexpr u32 ANSWER_CHARS = 32;  // with the terminator

    void OnCreate(FrameParam cells) override;

    // Must follow every change of m_answer, since the field and the send button take their state
    // from it only here.
    void ShowAnswer() {
        CtlEditSetText(Child(CHILD_ANSWER), m_answer);
        FrameEnable(Child(CHILD_SEND), *m_answer != 0);
    }
    // Writes no terminator. It relies on the rest of the array being zero, which the initializer
    // and the wipe of the whole array in ClearAnswer ensure.
    void AddDigit(const KeypadDigit & pressed) {
        const u32 length = StrLen(m_answer);
        // The last element stays reserved for the terminator: the 31st digit goes to index 30, and
        // further presses are ignored.
        if (length + 1 >= ANSWER_CHARS) return;
        m_answer[length] = static_cast<char16_t>(u'0' + pressed.digit);
        ShowAnswer();
    }
    void ClearAnswer() {
        MemWipe(m_answer, sizeof m_answer);
        ShowAnswer();
    }
    // The wait starts before the answer is sent. Clearing comes last because the call still needs
    // m_answer; it also disables the send button, so the same answer cannot be sent twice.
    void SendAnswer() {
        WaitForAnswer(GC_EVENT_MATRIX_CARD, GC_REQUEST_NONE);
        GcSendMatrixAnswer(m_answer);
        ClearAnswer();
    }
    void Cancel() { Notify(DlgCancel{}); }

    void OnGranted(const FrameMsgAppEvent &) override { Notify(LoginStepDone{}); }
    void OnResume() override { Cancel(); }  // the server accepts one answer per login
    // SendAnswer has already erased the digits, so there is nothing left to send again.
    void OnRetry() override { Cancel(); }

    char16_t m_answer[ANSWER_CHARS] = {};
};

}  // namespace

void CMatrixDialog::OnCreate(FrameParam cells) {
    const UiChild children[] = {
        {CHILD_TEXT, nullptr, CtlTextProc, TextId{58760}},
        {.code = CHILD_CARD, .proc = UiCtlInstanceProc<CMatrixCard>, .param = cells},
        {CHILD_KEYPAD, nullptr, UiCtlInstanceProc<CKeypad>},
        {CHILD_ANSWER_LABEL, nullptr, UiCtlSmallLabelProc, TextId{58761}, CTLTEXT_STYLE_MIDDLE},
        {CHILD_ANSWER, nullptr, UiCtlEditProc, {}, CTL_EDIT_STYLE_PASSWORD},
        {CHILD_SEND, nullptr, UiCtlBtnProc, TextId{31}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT},
        {CHILD_CANCEL, nullptr, UiCtlBtnProc, TEXT_CANCEL, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL},
    };
    if (!CreateChildren(children)) return;
    // AddDigit shows its message type by its parameter. ClearAnswer has none, so KeypadClear is
    // named explicitly in the next line.
    HandleChild(CHILD_KEYPAD, &CMatrixDialog::AddDigit);
    HandleChild<KeypadClear>(CHILD_KEYPAD, &CMatrixDialog::ClearAnswer);
    HandleChild(CHILD_SEND, &CMatrixDialog::SendAnswer);
    HandleChild(CHILD_CANCEL, &CMatrixDialog::Cancel);
    FrameSetTextStyle(Child(CHILD_TEXT), CONST_STYLE_HEADER_1);
    // Digits may come only from the keypad. Text typed into the field would not reach m_answer and
    // so would not be sent.
    CtlEditSetReadOnly(Child(CHILD_ANSWER), true);
    FrameEnable(Child(CHILD_SEND), false);

    constexpr f32 BTN_WIDTH = 120;
    const f32 gap = FrameGetFontHeight(Id()) / 2;
    m_layout.BeginColumn();
    m_layout.AddFrame(CHILD_TEXT, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
    m_layout.AddSpace(gap);
    // Card and keypad form one centred row, with the answer and its label in a second one below.
    // Each BeginRow needs its own End before the column can continue.
    m_layout.BeginRow(CTLLAYOUT_CENTRE, CTLLAYOUT_TOP);
    m_layout.AddFrame(CHILD_CARD, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE);
    m_layout.AddSpace(2 * gap);
    m_layout.AddFrame(CHILD_KEYPAD, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE);
    m_layout.End();
    m_layout.AddSpace(gap);
    m_layout.BeginRow(CTLLAYOUT_CENTRE, CTLLAYOUT_TOP);
    m_layout.AddFrame(CHILD_ANSWER_LABEL, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE);
    m_layout.AddSpace(gap);
    m_layout.AddFrame(CHILD_ANSWER, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetMinSize({.x = BTN_WIDTH});
    m_layout.End();
    m_layout.AddSpace(gap);
    m_layout.AddButtons({CHILD_SEND, CHILD_CANCEL}, BTN_WIDTH, gap, CTLLAYOUT_CENTRE, CTLLAYOUT_TOP);
    m_layout.End();
}

void ActDlgMatrixProc(const FrameMsg & msg) { UiCtlInstanceProc<CMatrixDialog>(msg); }
