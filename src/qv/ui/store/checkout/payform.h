// payform.h - base class of the payment forms: rows of a label and one or more fields.
//
// A form adds its rows once, from top to bottom. Hidden rows take no space. The typed data is sensitive: it is read
// only to send it, and ClearFields erases it.
#pragma once
#include "qv/const/constskin.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/shared/uicountries.h"
#include <initializer_list>

class PayForm : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query);

protected:
    struct Field {
        u32 code;
        const char16_t * name;
        TextId label;
        u32 maxChars;
        u32 styles = 0;
    };
    static constexpr u32 SEPARATE_ROW = ~0u;
    enum TextKind : u32 {
        KIND_HEADING,
        KIND_NOTE,
    };

    void AddText(u32 code, TextId text, TextKind kind = KIND_NOTE);
    void AddField(const Field & field);
    FrameId AddList(u32 code, const char16_t * name, TextId label);
    // Arranges existing children side by side.
    void AddRow(std::initializer_list<u32> children, TextId label = TEXT_EMPTY);
    void AddImage(u32 code, const SkinArt & art, const Coord2u & visibleDims, u32 besideRow = SEPARATE_ROW);
    void PlaceBeforeLabel(u32 rowCode, u32 child);  // at the left of the row's label
    // A rule, with a tick or a cross (StoreErrorLineProc). Rules form a column at the right.
    void AddRule(u32 code, TextId text);
    void ShowRow(u32 rowCode, bool isShown);  // rowCode: child code of the row's first child
    bool IsRowShown(u32 rowCode) const;

    bool HasText(u32 field) const;
    template <usize N>
    void ReadField(u32 field, char16_t (&text)[N]) const {
        ReadField(field, text, N);
    }
    void ClearFields(std::initializer_list<u32> fields);

    virtual void OnFieldInput(u32 child) = 0;  // after typing, selecting or clicking in a child

    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & msg) override;

private:
    static constexpr u32 CHILD_LABELS = 1000;  // child code of a row's label: CHILD_LABELS + the row's code
    struct Row {
        u32 code;  // of its first child
        std::vector<u32> children = {};
        bool hasLabel = false;
        bool isRule = false;
        bool isShown = true;
        FrameId prefixControl = FRAME_NONE;
    };

    void ReadField(u32 field, char16_t * text, u32 chars) const;
    void AppendRow(Row row, TextId label);
    f32 GetPrefixControlWidth() const;
    f32 GetLabelWidth() const;
    f32 GetRowHeight(const Row & row, f32 width) const;
    f32 LayOut(const Coord2f & size, FrameLayoutMode mode) const;  // returns the height

    std::vector<Row> m_rows;
};

// --- drop lists

void PayFillUsStates(FrameId list);
void PayFillMonths(FrameId list);
void PayFillNumbers(FrameId list, u32 first, u32 last);

// Returns the data of the selected item (month or number), or `noSelection`.
uptr PayGetSelectedData(FrameId list, uptr noSelection = 0);

constexpr const char16_t * PAY_REGION_OTHER = u"Ot";  // code of the items "other"

class PayRegionLists {  // reads the lists of countries and US states
public:
    PayRegionLists(FrameId countries, FrameId states) : m_countries(countries), m_states(states) {}

    bool HasCountry() const { return PayGetSelectedData(m_countries, UI_NO_COUNTRY) != UI_NO_COUNTRY; }
    bool IsInUs() const;
    bool IsOtherStateSelected() const;    // "other" is selected: the state must be typed
    const char16_t * GetCountry() const;  // two-letter code, or empty
    const char16_t * GetState() const;

private:
    FrameId m_countries;
    FrameId m_states;
};
