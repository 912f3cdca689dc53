#include "qv/ui/store/checkout/payform.h"
#include "base/rtl/str.h"
#include "engine/controls/ctldef.h"
#include "qv/const/constaccount.h"
#include "qv/const/consttext.h"
#include "qv/const/consttime.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/store/storecontrols.h"
#include <algorithm>

void PayForm::OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }

// --- rows

void PayForm::AppendRow(Row row, TextId label) {
    row.hasLabel = label != TEXT_EMPTY;
    if (row.hasLabel)
        FrameCreate(Id(), CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_MIDDLE, CHILD_LABELS + row.code, CtlTextProc,
                    TextEncode(label));
    m_rows.push_back(std::move(row));
}

void PayForm::AddText(u32 code, TextId text, TextKind kind) {
    const FrameId line = FrameCreate(Id(), CTLTEXT_STYLE_MIDDLE, code, CtlTextProc, TextEncode(text));
    if (kind == KIND_HEADING) FrameSetTextStyle(line, CONST_STYLE_HEADER_1);
    AppendRow({.code = code}, TEXT_EMPTY);
}

void PayForm::AddField(const Field & field) {
    const FrameId edit = FrameCreate(Id(), field.styles, field.code, UiCtlEditProc, nullptr, field.name);
    FrameSubclass(edit, StoreEditFilterProc);
    CtlEditSetMaxChars(edit, field.maxChars + 1);
    AppendRow({.code = field.code, .children = {field.code}}, field.label);
}

FrameId PayForm::AddList(u32 code, const char16_t * name, TextId label) {
    constexpr f32 LIST_HEIGHT = 160;
    const FrameId list = FrameCreate(Id(), CTL_STYLE_TAB_STOP, code, UiCtlDropListProc, nullptr, name);
    CtlDropListSetListExtent(list, LIST_HEIGHT);
    if (label != TEXT_NONE) AppendRow({.code = code, .children = {code}}, label);
    return list;
}

void PayForm::AddRow(std::initializer_list<u32> children, TextId label) {
    AppendRow({.code = *children.begin(), .children = children}, label);
}

void PayForm::AddImage(u32 code, const SkinArt & art, const Coord2u & visibleDims, u32 besideRow) {
    StoreCroppedImageCreate(Id(), code, art, visibleDims);
    const auto row = std::find_if(m_rows.begin(), m_rows.end(),
                                  [=](const Row & candidate) { return candidate.code == besideRow; });
    if (row != m_rows.end())
        row->children.push_back(code);
    else
        AppendRow({.code = code}, TEXT_EMPTY);
}

void PayForm::PlaceBeforeLabel(u32 rowCode, u32 child) {
    for (Row & row : m_rows)
        if (row.code == rowCode) row.prefixControl = Child(child);
}

void PayForm::AddRule(u32 code, TextId text) {
    FrameCreate(Id(), FRAME_STYLE_NONE, code, StoreErrorLineProc, TextEncode(text));
    StoreErrorLineSetError(Child(code), true);
    AppendRow({.code = code, .isRule = true}, TEXT_EMPTY);
}

void PayForm::ShowRow(u32 rowCode, bool isShown) {
    const auto row = std::find_if(m_rows.begin(), m_rows.end(),
                                  [=](const Row & candidate) { return candidate.code == rowCode; });
    if (!VERIFY(row != m_rows.end()) || row->isShown == isShown) return;
    row->isShown = isShown;
    if (row->children.empty()) FrameShow(Child(rowCode), isShown);
    for (const u32 child : row->children) FrameShow(Child(child), isShown);
    if (row->hasLabel) FrameShow(Child(CHILD_LABELS + rowCode), isShown);
    FrameRelayout(Id());
}

bool PayForm::IsRowShown(u32 rowCode) const {
    return std::any_of(m_rows.begin(), m_rows.end(),
                       [=](const Row & row) { return row.code == rowCode && row.isShown; });
}

// --- text fields

bool PayForm::HasText(u32 field) const { return CtlEditGetTextLength(Child(field)) != 0; }

void PayForm::ReadField(u32 field, char16_t * text, u32 chars) const {
    text[0] = 0;
    if (IsRowShown(field)) CtlEditGetText(Child(field), text, chars);
}

void PayForm::ClearFields(std::initializer_list<u32> fields) {
    for (const u32 field : fields) CtlEditSetText(Child(field), u"");
}

// A text that was decoded later can change the height of its row.
void PayForm::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.Is<TextDecoded>()) return FrameRelayout(Id());
    if (notify.Is<EditChanged>() || notify.Is<ListSelected>() || notify.Is<BtnClicked>())
        OnFieldInput(notify.childCode);
}

// --- layout

static constexpr f32 MIN_ROW_HEIGHT = 24, GAP = 6, RULE_WIDTH = 270, COLUMN_SPACING = 16;
static constexpr f32 LIST_BORDER = 4;  // transparent border of drop lists

f32 PayForm::GetPrefixControlWidth() const {
    f32 width = 0;
    for (const Row & row : m_rows)
        if (row.prefixControl) width = std::max(width, FrameCalcSize(row.prefixControl, {}).x + GAP);
    return width;
}

f32 PayForm::GetLabelWidth() const {
    f32 width = 0;
    for (const Row & row : m_rows)
        if (row.hasLabel && row.isShown)
            width = std::max(width, FrameCalcSize(Child(CHILD_LABELS + row.code), {}).x);
    return width;
}

f32 PayForm::GetRowHeight(const Row & row, f32 width) const {
    return row.children.empty() ? std::max(MIN_ROW_HEIGHT, FrameCalcSize(Child(row.code), {.x = width}).y)
                                : MIN_ROW_HEIGHT;
}

f32 PayForm::LayOut(const Coord2f & size, FrameLayoutMode mode) const {
    const bool hasRules =
        std::any_of(m_rows.begin(), m_rows.end(), [](const Row & row) { return row.isRule; });
    const f32 prefixWidth = GetPrefixControlWidth(), fieldLeft = prefixWidth + GetLabelWidth() + GAP,
              width = std::max(1.0f, size.x - (hasRules ? RULE_WIDTH + COLUMN_SPACING : 0));
    f32 rowsHeight = 0, rulesHeight = MIN_ROW_HEIGHT + GAP;
    for (const Row & row : m_rows) {
        if (!row.isShown) continue;
        f32 & usedHeight = row.isRule ? rulesHeight : rowsHeight;
        const f32 height = GetRowHeight(row, row.isRule ? RULE_WIDTH : width),
                  bottom = size.y - usedHeight - height;
        usedHeight += height + GAP;
        if (mode == FRAME_MEASURE) continue;
        if (row.isRule) {
            FrameSetRect(Child(row.code), {size.x - RULE_WIDTH, bottom}, {RULE_WIDTH, height});
        } else if (row.children.empty()) {
            FrameSetRect(Child(row.code), {0, bottom}, {width, height});
        } else {
            if (row.prefixControl) FrameSetRect(row.prefixControl, {0, bottom}, {prefixWidth - GAP, height});
            if (row.hasLabel)
                FrameSetRect(Child(CHILD_LABELS + row.code), {prefixWidth, bottom},
                             {fieldLeft - prefixWidth - GAP, height});
            const f32 count = static_cast<f32>(row.children.size());
            const f32 childWidth = std::max(1.0f, (width - fieldLeft - GAP * (count - 1)) / count);
            f32 left = fieldLeft;
            for (const u32 child : row.children) {
                const f32 border = FrameHasClass(Child(child), UiCtlDropListProc) ? LIST_BORDER : 0;
                FrameSetRect(Child(child), {left - border, bottom - border},
                             {childWidth + 2 * border, height + 2 * border});
                left += childWidth + GAP;
            }
        }
    }
    return std::max(rowsHeight, hasRules ? rulesHeight : 0) - GAP;
}

void PayForm::OnMeasure(FrameMsgMeasure & measure) {
    constexpr f32 DEFAULT_WIDTH = 360;
    const f32 width = measure.limit.x ? measure.limit.x : DEFAULT_WIDTH;
    measure.size = {width, LayOut({width, 0}, FRAME_MEASURE)};
    SkipBaseProc();
}

void PayForm::OnSize(const FrameMsgSize & msg) { LayOut(msg.size, FRAME_PLACE); }

// --- drop lists

uptr PayGetSelectedData(FrameId list, uptr noSelection) {
    const u32 selectedIndex = CtlDropListGetSelection(list);
    return selectedIndex == CTLDROPLIST_NONE ? noSelection : CtlDropListGetItemData(list, selectedIndex);
}

void PayFillUsStates(FrameId list) {
    constexpr u32 DEFAULT_STATE = 1;
    for (u32 i = 0; i < US_STATES; ++i)
        CtlDropListAddItem(list, TextEncode(TEXT_PLAIN, {{TEXT_STR1, ConstUsStateGetName(i)}}), i);
    CtlDropListSetSelection(list, DEFAULT_STATE);
}

void PayFillMonths(FrameId list) {
    constexpr u32 MONTHS = 12;
    for (u32 month = 1; month <= MONTHS; ++month)
        CtlDropListAddItem(list, TextEncode(ConstMonthGetName(month)), month);
}

void PayFillNumbers(FrameId list, u32 first, u32 last) {
    for (u32 number = first; number <= last; ++number) {
        char16_t text[12];
        StrPrintf(text, ArrayLength(text), u"%u", number);
        CtlDropListAddItem(list, TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}), number);
    }
}

const char16_t * PayRegionLists::GetCountry() const {
    const uptr country = PayGetSelectedData(m_countries, UI_NO_COUNTRY);
    return country == UI_NO_COUNTRY ? u"" : ConstCountryGetCode(static_cast<u32>(country));
}

bool PayRegionLists::IsInUs() const { return !StrCmp(GetCountry(), u"US"); }

const char16_t * PayRegionLists::GetState() const {
    return IsInUs() ? ConstUsStateGetCode(static_cast<u32>(PayGetSelectedData(m_states, US_STATES - 1)))
                    : PAY_REGION_OTHER;
}

bool PayRegionLists::IsOtherStateSelected() const {
    return IsInUs() && !StrCmp(GetState(), PAY_REGION_OTHER);
}
