#include "qv/ui/dialog/dlgpages.h"
#include <algorithm>

void COptionPage::OnSize(const FrameMsgSize & msg) {
    m_layout.Clear();
    BuildLayout();
    m_layout.Apply(Id(), msg.size);
}

void COptionPage::OnMeasure(FrameMsgMeasure & msg) {
    m_layout.Clear();
    BuildLayout();
    m_layout.Measure(Id(), &msg);
    if (msg.limit.x > 0) msg.size.x = msg.limit.x;  // texts wrap, and controls fill the width
}

void COptionPage::AddRows(std::span<const Row> rows) {
    constexpr f32 LABEL_GAP = 12;
    f32 labelWidth = 0;
    for (const Row & row : rows)
        if (Child(row.label)) labelWidth = std::max(labelWidth, FrameCalcSize(Child(row.label), {}).x);
    for (const Row & row : rows) {
        m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({.top = GAP});
        m_layout.AddFrame(row.label, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE)
            .SetExactSize({.x = labelWidth + LABEL_GAP});
        m_layout.AddFrame(row.control, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
        m_layout.End();
    }
}

void COptionPage::AddLine(u32 child, f32 gap) {
    m_layout.AddFrame(child, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetMargins({.top = gap});
}

void COptionPage::AddLeftAligned(u32 child, f32 gap) {
    m_layout.AddFrame(child, CTLLAYOUT_LEFT, CTLLAYOUT_TOP).SetMargins({.top = gap});
}
