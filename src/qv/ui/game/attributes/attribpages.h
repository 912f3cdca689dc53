// attribpages.h - the pages of the character's window, and the rows that two of them are made of.
//
// A row is a mark, a name over a bar, and a line to the next row. The first one has no air above it, the last one no line
// below: whoever shows, hides or moves rows calls AttribRowsMarkEdges afterwards.
#pragma once
#include "engine/controls/list/ctlframelist.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlprogress.h"

void AttribStatsProc(const FrameMsg & msg);  // experience, level and skill points
void AttribFactionsPageProc(const FrameMsg & msg);
void AttribTitlesPageProc(const FrameMsg & msg);
void AttribAccountPageProc(const FrameMsg & msg);

FrameId AttribListCreate(FrameId page, u32 childCode, CtlFrameListSortProc sort = nullptr);  // a view of rows
void AttribRowsMarkEdges(FrameId list);

class AttribRow : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

    void SetEdges(bool isFirst, bool isLast);

protected:
    enum : u32 {
        CHILD_LINE,
        CHILD_MARK,  // the row's own; it keeps its room while it is hidden
        CHILD_BAR,
        CHILD_NAME,
        CHILD_EX,
    };
    void OnCreate(FrameParam) override;  // the bar and the name

private:
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & msg) override;
    f32 TextHeight(f32 width) const;

    bool m_isFirst = false;
    bool m_isLast = true;  // it has no line yet
};
