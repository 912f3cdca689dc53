// atbase.h - base class of texts over agents. A text follows its agent on the screen, and is hidden while the agent
// is not visible.
//
// Names, party texts and speech bubbles avoid each other (AtResolveOverlaps); floating numbers and texts do not.
#pragma once
#include "engine/gr/fnt/grfont.h"
#include "qv/ui/controls/uictlinstance.h"
#include <vector>

class CAgentText : public UiCtlInstance {
public:
    CAgentText();
    ~CAgentText() override;

    // --- for AgentTextUpdate
    virtual bool AvoidsOverlap() const { return true; }
    virtual bool UpdatePlacement();  // calculates the rectangle; false: not visible
    virtual void ApplyPlacement();   // moves the frame to the rectangle
    Rect2f & Rect() { return m_rect; }

protected:
    enum AnchorHeight : u8 {
        AT_FEET,
        AT_CHEST,
        AT_ABOVE_HEAD,
    };
    virtual Coord2f GetBoxSize() = 0;  // {0, 0}: not known yet

    // True once after font glyphs have been loaded: texts must be measured again.
    bool ConsumeGlyphChange() { return CtlSetIfChanged(&m_loadedGlyphRanges, GrFontCountLateRanges()); }
    bool ProjectAnchor();  // sets m_anchor to the agent's position on the screen; false: not visible
    void UpdateRect(const Coord2f & size);
    void SetVisible(bool isVisible);
    f32 CameraDistanceSquared() const;

    u32 m_agent = 0;
    AnchorHeight m_anchorHeight = AT_FEET;
    Coord2f m_anchor = {};  // in the view
    Coord2f m_offset = {};  // from m_anchor to the rectangle's centre
    Rect2f m_rect = {};

private:
    u32 m_loadedGlyphRanges = GrFontCountLateRanges();
};

// Moves each rectangle above the previous ones that it would overlap. They must be sorted by their centres, lowest
// first.
void AtResolveOverlaps(u32 count, Rect2f * const * rects);
