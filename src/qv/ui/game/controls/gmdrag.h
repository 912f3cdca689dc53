// gmdrag.h - drag and drop between the game's windows.
//
// The source names the type of drag and its data. While the pointer is over a frame, that frame returns the effect of
// a drop (FrameDrag::result); on a drop it applies the effect. The source's cursor shows whether the drop is
// accepted:
//
//     void OnMouseDown(const FrameMsgMouseDown & mouse) { m_drag.Press(mouse); }
//     void OnMouseUp(const FrameMsgMouseUp &) { if (m_drag.Release()) Use(); }       // a click
//     void OnMouseMove(const FrameMsgMouseMove & mouse) { if (m_drag.TryBeginDrag(mouse)) ... GmDragStart(...); }
//     Handle<FrameMsgDragMove>(...)   UiDragShowTarget(Id(), drag.result);
//     Handle<FrameMsgDragEnd>(...)    GmDragEnd(Id());
#pragma once
#include "engine/frame/frame.h"

enum GmDrag : u32 {            // FrameDrag::type. The data is an item, unless stated otherwise
    GM_DRAG_PAGE = 1,          // GmDragPage
    GM_DRAG_DYE = 2,           // a dye in the mixing window
    GM_DRAG_GOLD = 3,          // the character's gold; no data
    GM_DRAG_STORAGE_GOLD = 4,  // the storage's gold; no data
    GM_DRAG_ITEM = 5,
    GM_DRAG_BAG = 6,
    GM_DRAG_OFFER = 7,  // an item that is removed from a trade offer
    GM_DRAG_SKILL = 8,  // GmDragSkill
    // The following ones use the dragged item on another: it stays at the pointer until the next click.
    GM_DRAG_UPGRADE = 11,
    GM_DRAG_USE_DYE = 12,
    GM_DRAG_KIT = 13,
    GM_DRAG_SALVAGE = 14,
    GM_DRAG_TARGET = 15,
};
struct GmDragPage {
    u32 item;
    u32 page;
};
constexpr u32 GM_DRAG_FROM_LIST = 8;  // GmDragSkill::slot
struct GmDragSkill {
    u32 skill;
    u32 agent;
    u32 slot;  // slot of the agent's skill bar; GM_DRAG_FROM_LIST: not on the bar
};

enum GmDrop : u32 {  // FrameDrag::result
    GM_DROP_REFUSED,
    GM_DROP_UPGRADE = 2,
    GM_DROP_PLACE,  // moves to this slot
    GM_DROP_DESTROY,
    GM_DROP_TAKE,  // moves to any free slot of the target, or off the skill bar
    GM_DROP_EQUIP,
    GM_DROP_DYE,
    GM_DROP_OPEN_BAG,  // no effect; the bag opens while the pointer stays there
    GM_DROP_SALVAGE = 11,
    GM_DROP_SALVAGE_MATERIALS,
    GM_DROP_KIT,
};

class GmDragSource {  // Distinguishes drags from clicks.
public:
    void Press(const FrameMouse & mouse);
    bool TryBeginDrag(const FrameMouse & mouse);  // true once, when the pointer has moved far enough
    bool Release();                               // true: the press was a click

private:
    Coord2f m_pressPoint = {0, 0};
    bool m_isPressed = false;
};

// The drag image is centred on the pointer.
void GmDragStart(FrameId source, const FrameDragDesc & drag, const Coord2f & imageSize, FrameProc imageProc,
                 FrameParam imageParam = nullptr);
void GmDragEnd(FrameId source);  // removes the drag image and resets the cursor
