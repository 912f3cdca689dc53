// dlgpages.h - what the window of options (dlgoptions.h) is made of: its pages, and how a page lies.
//
// Nothing there takes the keyboard but the field for a key: the player walks, fights and writes on beside it.
#pragma once
#include "engine/controls/ctllayout.h"
#include "qv/ui/controls/uictlinstance.h"
#include <initializer_list>
#include <span>

void DlgOptGeneralProc(const FrameMsg & msg);  // createParam: const bool *, whether it is before the game
void DlgOptGraphicsProc(const FrameMsg & msg);
void DlgOptAudioProc(const FrameMsg & msg);
void DlgKeyProc(const FrameMsg & msg);
void DlgCustomizeProc(const FrameMsg & msg);

void DlgOptDetailsProc(const FrameMsg & msg);  // within the graphics page
struct DetailsChanged {};
void DlgOptDetailsRefresh(FrameId details);  // somebody else has changed them

// A page in one column, laid out anew when anything in it changes its size.
class COptionPage : public UiCtlInstance {
public:
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & msg) override;

protected:
    static constexpr u32 PART = FRAME_STYLE_SIZED;  // of all that lies in it
    static constexpr f32 GAP = 6;

    virtual void Describe() = 0;  // calls what stands below

    struct Row {
        u32 label;
        u32 control;
    };
    void AddRows(std::span<const Row> rows);  // the controls begin at one place
    void AddRows(std::initializer_list<Row> rows) { AddRows(std::span(rows.begin(), rows.size())); }
    void AddLine(u32 child, f32 gap = GAP);  // as wide as the page
    void AddLeft(u32 child, f32 gap = GAP);

    CtlLayout m_layout;
};
