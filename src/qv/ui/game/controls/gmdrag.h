// gmdrag.h - what the player can drag from one window of the game to another, and what becomes of it there.
//
// The source names the kind and the data below. While the pointer is over a frame, that one answers with what a drop
// would do (FrameDrag::result), and does it when it is dropped. The source shows by the cursor whether it is taken:
//
//     void OnMouseDown(const FrameMsgMouseDown & mouse) { m_drag.Press(mouse); }
//     void OnMouseUp(const FrameMsgMouseUp &) { if (m_drag.Release()) Use(); }       // it was a click
//     void OnMouseMove(const FrameMsgMouseMove & mouse) { if (m_drag.Begins(mouse)) ... GmDragStart(...); }
//     Handle<FrameMsgDragMove>(...)   UiDragSetDropCursor(Id(), drag.result);
//     Handle<FrameMsgDragEnd>(...)    GmDragEnd(Id());
#pragma once
#include "engine/frame/frame.h"

enum GmDrag : u32 {            // FrameDrag::type. Where nothing else is said, the data is an item
    GM_DRAG_PAGE = 1,          // of a book: a GmDragPage
    GM_DRAG_DYE = 2,           // from the dyes that were mixed
    GM_DRAG_GOLD = 3,          // the character's; no data, as the next one
    GM_DRAG_STORAGE_GOLD = 4,  //
    GM_DRAG_ITEM = 5,
    GM_DRAG_BAG = 6,
    GM_DRAG_OFFER = 7,  // taken out of a trade
    GM_DRAG_SKILL = 8,  // a GmDragSkill
    // From here on an item that is used on another: it hangs at the pointer until a click.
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
    u32 slot;  // of his bar
};

enum GmDrop : u32 {  // FrameDrag::result
    GM_DROP_REFUSED,
    GM_DROP_UPGRADE = 2,
    GM_DROP_PLACE,  // it lies there then
    GM_DROP_DESTROY,
    GM_DROP_TAKE,  // into the storage or out of it, or off the skill bar: wherever there is a place
    GM_DROP_EQUIP,
    GM_DROP_DYE,
    GM_DROP_OPEN_BAG,  // nothing: held there, the bag opens
    GM_DROP_SALVAGE = 11,
    GM_DROP_SALVAGE_MATERIALS,
    GM_DROP_KIT,
};

class GmDragSource {  // tells a drag from a click
public:
    void Press(const FrameMouse & mouse);
    bool Begins(const FrameMouse & mouse);  // once, when the pointer has gone far enough
    bool Release();                         // true: it has not

private:
    Coord2f m_point = {0, 0};
    bool m_isPressed = false;
};

// The image hangs at the pointer by its middle.
void GmDragStart(FrameId source, const FrameDragDesc & drag, const Coord2f & imageSize, FrameProc image,
                 FrameParam imageParam = nullptr);
void GmDragEnd(FrameId source);  // the image goes, and the cursor is as before
