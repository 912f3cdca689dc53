// payform.h - the forms in which a player says who he is and how he pays: a row a field, its name at the left.
//
// A form describes its rows once, in the order in which they stand. A hidden row takes no room. What is typed here is
// secret: it is read when it is sent, and Forget wipes it.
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
        u32 chars;  // that can be typed
        u32 styles = 0;
    };
    static constexpr u32 ROW_OF_ITS_OWN = ~0u;
    enum TextKind : u32 {
        HEADING,
        NOTE,
    };

    void AddText(u32 code, TextId text, TextKind kind = NOTE);
    void AddField(const Field & field);
    FrameId AddList(u32 code, const char16_t * name, TextId label);
    // That are there, side by side.
    void AddRow(std::initializer_list<u32> children, TextId label = TEXT_EMPTY);
    void AddImage(u32 code, const SkinArt & art, const Coord2u & part, u32 beside = ROW_OF_ITS_OWN);
    void PutBefore(u32 row, u32 child);  // at the left of its label
    // A line that says whether a rule holds. From the first on at the right.
    void AddMark(u32 code, TextId text);
    void ShowRow(u32 code, bool isShown);  // the one of this child
    bool IsRowShown(u32 code) const;

    bool Has(u32 field) const;  // something is typed there
    template <usize N>
    void Read(u32 field, char16_t (&text)[N]) const {
        ReadField(field, text, N);
    }
    void Forget(std::initializer_list<u32> fields);

    virtual void OnInput(u32 child) = 0;  // the player has typed, chosen or pressed something there

    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & size) override;

private:
    static constexpr u32 LABELS = 1000;  // child codes: of the label beside a child
    struct Row {
        u32 code;  // the first child's
        std::vector<u32> children;
        bool hasLabel;
        bool isMark;
        bool isShown = true;
        FrameId before = FRAME_NONE;
    };

    void ReadField(u32 field, char16_t * text, u32 chars) const;
    void Add(Row row, TextId label);
    f32 BeforeWidth() const;
    f32 LabelWidth() const;
    f32 RowHeight(const Row & row, f32 width) const;
    f32 Place(const Coord2f & size, bool isMeasuring) const;  // gives the height

    std::vector<Row> m_rows;
};

// --- what can be chosen

void PayFillStates(FrameId list);
void PayFillMonths(FrameId list);
void PayFillNumbers(FrameId list, u32 first, u32 last);  // their data

// Its data, or `none` when nothing is chosen.
uptr PayGetChosen(FrameId list, uptr none);

class PayPlace {  // country and state, as two lists, and what they ask for
public:
    PayPlace(FrameId countries, FrameId states) : m_countries(countries), m_states(states) {}

    bool HasCountry() const { return PayGetChosen(m_countries, UI_NO_COUNTRY) != UI_NO_COUNTRY; }
    bool IsInUs() const;
    bool IsOtherState() const;            // one that is not in the list
    const char16_t * GetCountry() const;  // two letters, or nothing
    const char16_t * GetState() const;

private:
    FrameId m_countries;
    FrameId m_states;
};
