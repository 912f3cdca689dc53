// atbase.h - a text over an agent: it follows him over the screen, and is hidden while he is not seen.
//
// Names, parties and bubbles make room for each other (AtResolveOverlaps); numbers and words that rise do not.
#pragma once
#include "engine/gr/fnt/grfont.h"
#include "qv/ui/controls/uictlinstance.h"
#include <vector>

class CAgentText : public UiCtlInstance {
public:
    CAgentText();
    ~CAgentText() override;

    // These are for AgentTextUpdate.
    virtual bool MakesRoom() const { return true; }
    virtual bool Place();  // finds its rectangle; false: it is not seen
    virtual void Apply();  // moves the frame there
    Rect2f & Rect() { return m_rect; }

protected:
    enum Height : u8 {
        AT_FEET,
        AT_BREAST,
        ABOVE_HEAD,
    };
    virtual Coord2f BoxSize() = 0;  // {0, 0}: not known yet

    bool HaveLettersCome() {
        return CtlSetIfChanged(&m_lateRanges, GrFontCountLateRanges());
    }  // texts are wider then
    bool Project();  // the agent's point on the screen: m_anchor
    void PlaceBox(const Coord2f & size);
    void SetSeen(bool isSeen);
    f32 CameraDistanceSquared() const;

    u32 m_agent = 0;
    Height m_height = AT_FEET;
    Coord2f m_anchor = {}, m_offset = {};  // in the view; from there to the middle of the rectangle
    Rect2f m_rect = {};

private:
    u32 m_lateRanges = GrFontCountLateRanges();
};

// Each rectangle is lifted above those before it that it would cover. They come sorted by their middles, the lowest first.
void AtResolveOverlaps(u32 count, Rect2f * const * rects);
