// attribpages.h - the pages of the character window, and the list rows that factions and titles share.
//
// A row has an icon, a name above a progress bar, and a separator below. The first row has no padding above it, and
// the last one no separator: call AttribListUpdateSeparators after rows are added, moved, shown or hidden.
#pragma once
#include "engine/controls/list/ctlframelist.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlprogress.h"

void AttribStatsProc(const FrameMsg & msg);  // experience, level and skill points
void AttribFactionsPageProc(const FrameMsg & msg);
void AttribTitlesPageProc(const FrameMsg & msg);
void AttribAccountPageProc(const FrameMsg & msg);

// a scrolling list of rows
FrameId AttribListCreate(FrameId page, u32 childCode, CtlFrameListSortProc sort = nullptr);
void AttribListUpdateSeparators(FrameId list);

class AttribRow : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

    void SetPositionInList(bool isFirst, bool isLast);

protected:
    enum : u32 {
        CHILD_SEPARATOR,
        CHILD_ICON,  // created by the derived class; takes up space even while hidden
        CHILD_BAR,
        CHILD_NAME,
        CHILD_EX,
    };
    void OnCreate(FrameParam) override;  // creates the bar and the name

private:
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & msg) override;
    f32 CalcTextHeight(f32 width) const;

    bool m_isFirst = false;
    bool m_isLast = true;  // the separator does not exist yet
};
