// avview.h - what all views of agents have in common, and the manager that owns them.
//
// A view is one model that follows its agent: it stands on the ground, turns, fades with its distance, and has a name,
// a ring at its feet and a place under the mouse. Characters, gadgets and items derive from it. The manager finds views
// by agent, by mask, by place and along a ray, lets them live once a frame, and draws them.
//
// Models never go in the middle of a frame: what a view lets go of closes when the next one begins.
//
// Only the views themselves include this; the rest of the game asks avapi.h. Event thread.
#pragma once
#include "base/rtl/list.h"
#include "engine/model/model.h"
#include "engine/services/partition.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avkeys.h"
#include "qv/agentview/fx/avtrigger.h"

// --- A view -----------------------------------------------------------------------------------------

enum AvViewFlag : u32 {
    AV_FLAG_ALT_FAILED = 0x1,  // the ground was not found
    AV_FLAG_POSED = 0x2,       // it was animated: its attach points are good
    AV_FLAG_KEEP_ALPHA = 0x4,  // translucent in scenes too
    AV_FLAG_UNDER_CURSOR = 0x8,
    AV_FLAG_HOVER = 0x10,
    AV_FLAG_NEAR = 0x20,
    AV_FLAG_GROUND_ALIGN = 0x40,  // lies along the ground
    AV_FLAG_TARGET = 0x80,
    AV_FLAG_SECONDARY_TARGET = 0x100,
    AV_FLAG_HIDDEN = 0x200,
    AV_FLAG_NAMED = 0x400,
    AV_FLAG_NO_TAG = 0x800,
    AV_FLAG_NAMED_NEAR = 0x1000,
    AV_FLAG_TURN_POS = 0x2000,  // toward a greater angle
    AV_FLAG_TURN_NEG = 0x4000,
    AV_FLAG_OWN = 0x8000,  // the first one that derived views may use
    AV_FLAGS_SELECTED = AV_FLAG_HOVER | AV_FLAG_TARGET | AV_FLAG_SECONDARY_TARGET,
};

struct AvSelectInfo {
    u32 color = 0;  // ARGB
    u32 style = 2;  // of the ring
};
struct AvLabel {                       // a line of the name
    const CodedChar * text = nullptr;  // null: none
    bool isAlwaysShown = false;
    u32 color = 0;
    u32 nearColor = 0;  // while nothing singles it out
    u32 extra = 0;
};
struct AvRay {
    Coord3f origin;
    Coord3f direction;  // of length 1
};

class CAvView {
public:
    CAvView(u32 agent, AvType type);  // agent 0: a view of nobody
    virtual ~CAvView();
    CAvView(const CAvView &) = delete;

    u32 Agent() const { return m_agent; }
    AvType Type() const { return m_type; }
    HModel Model() const { return m_model; }  // stays the view's; may be null
    const Coord3f & Position() const { return m_position; }
    const Coord2f & Facing() const { return m_facing; }
    u32 Plane() const { return m_plane; }
    f32 Radius() const { return m_body.radius; }
    f32 Height() const { return m_body.top - m_body.bottom; }
    u32 Flags() const { return m_flags; }
    u32 FadeAlpha() const { return m_fadeAlpha; }
    bool IsPosed() const { return m_flags & AV_FLAG_POSED; }
    MapPos MapPosition() const { return {m_position.x, m_position.y, m_plane}; }
    Coord3f Middle() const { return {m_position.x, m_position.y, m_position.z - Height() * 0.5f}; }
    Coord3f GetVelocity();
    // Of an attach point, or the middle while there is none.
    Coord3f GetActionPoint(u32 key);

    void SetFlags(u32 mask, bool isOn);  // the name follows
    void RefreshNamePlate();             // its text or its colour has changed
    bool HasNamePlate() const { return m_hasNamePlate; }
    void SetHover(bool isOn);
    void SetTarget(bool isOn);
    void SetSecondaryTarget(bool isOn);
    void SetBaseAlpha(u32 alpha);

    virtual AvSelectInfo GetSelectInfo(bool isTarget);
    virtual void GetLabels(AvLabel * first, AvLabel * second);  // second may be null
    virtual void Update(f32 seconds);
    virtual void OnModelCame() {}  // each new one, as soon as its file is there
    virtual void OnRemove() {}     // it leaves the manager; or all that waits must be shown at last
    virtual bool Intersect(const AvRay & ray, f32 * distance);
    // Appends handles that stay the view's own. isCulled: nobody can see it. False: nothing was drawn.
    virtual bool Animate(bool isCulled, f32 seconds, TArray<HGrModel> * shapes) = 0;
    virtual bool Filter(AvMask mask, f32 * penalty);  // 1: others are preferred
    virtual void OnAction(AvTrigger *) {}             // its time has come

    // For the manager and the choice of targets.
    PartitionEntry partitionEntry;
    TLink typeLink;
    bool isSeen = false;  // when the last picture was drawn, it could be in it
    u32 firstShape = 0;   // its part of what was drawn last
    u32 shapeCount = 0;

protected:
    void SetModel(HModel model);  // takes a handle of its own
    void ReleaseModel();
    void SetScale(f32 scale, bool isApplied);  // isApplied: to the model too
    void SetGroundAlign(bool isOn);
    void UpdateFade(f32 opacity = 1);
    f32 OpacityNearCamera() const;  // 0 to 1

    // Floating texts, for who is near enough to read them.
    void ShowSpeech(u32 kind, const CodedChar * text, u32 color, u32 style, u32 variant);
    void ShowNumber(i32 number, u32 source, bool isPlain);
    void ShowSkillText(u32 skill, i32 number, u32 source);
    void ShowText(const CodedChar * text, u32 color, u32 style, u32 kind);

    u32 m_agent;
    AvType m_type;
    u32 m_flags = 0;
    u32 m_plane = 0;
    HModel m_model = nullptr;
    Coord3f m_position = {};
    Coord2f m_facing = {1, 0};
    f32 m_facingAngle = 0;
    Coord3f m_velocity = {};
    Coord3f m_forward = {1, 0, 0};
    Coord3f m_up = {0, 0, -1};
    f32 m_scale = 1;
    ModelCylinder m_outline = {};  // these two as the model's file has them, times the scale
    ModelCylinder m_body = {};
    u8 m_fadeAlpha = 255;
    u8 m_baseAlpha = 255;

private:
    f32 QueryAltitude(const MapPos & pos, Coord3f * normal);
    void UpdateFacing(f32 seconds);
    void UpdateLie(f32 seconds);
    bool Orient(const Coord3f & normal);
    void ShowRing(bool isTarget);
    void HideRing();
    void ReportFlags(u32 before, bool isForced);

    Coord3f m_groundNormal = {0, 0, -1};
    bool m_hasCome = true;        // else the model's file is still on its way
    bool m_hasNamePlate = false;  // its name is written over it
    f32 m_lie = 0;                // 0: upright, 1: along the ground
    f32 m_groundZ = 0;
    MapPos m_groundAt;  // of the last query that found the ground
    HMapOverlay m_ring = nullptr;
};

// The first attach point with the key, or the first ones. False: there are not as many.
bool AvGetAttachPoint(HModel model, u32 key, Coord3f * point);
bool AvGetActionPoints(HModel model, u32 key, u32 count, Coord3f * points);
f32 AvWrapAngle(f32 angle);  // once around, into -pi to pi
// An upright cylinder around the point; up is -z. distance: at most, and then where it was hit.
bool AvRayCylinder(const Coord2f & center, f32 radius, f32 top, f32 bottom, const AvRay & ray,
                   f32 * distance);

// --- The manager ------------------------------------------------------------------------------------

void ManagerInit();
void ManagerShutdown();
void ManagerAddView(CAvView * view);  // it belongs to the manager from here on
void ManagerDestroyView(CAvView * view);
void ManagerUpdate(f32 seconds);
void ManagerAnimate(f32 seconds, TArray<HGrModel> * renderables);

CAvView * ManagerFindAgent(u32 agent);        // null: it has none
u32 ManagerGetAgentEnd();                     // all agents with views have smaller numbers
void ManagerEnumChars(TArray<u32> * agents);  // appends all of them, also those whom AvEnumAgents passes over
HGrModel ManagerGetShape(u32 index);          // of what was drawn last; stays the manager's
template <class T>
T * ManagerFind(u32 agent) {  // of one type: ManagerFind<CAvChar>(agent)
    CAvView * view = ManagerFindAgent(agent);
    return view && view->Type() == T::TYPE ? static_cast<T *>(view) : nullptr;
}
void ManagerRefreshMasks(CAvView * view);  // Filter may answer otherwise now
void ManagerSetFocusPoint(const Coord3f & point);
Coord3f ManagerGetFocusPoint();
bool ManagerIsObservingOther();
bool ManagerGetSkillTextFlag();
void ManagerDeferRelease(HModel model);  // takes the handle

void ManagerAlertRaise();  // counts fighters of the player's side
void ManagerAlertLower();
bool ManagerIsAlert();

const Coord3f & AvGetCameraEye();
const Coord3f & AvGetCameraForward();  // of length 1
const Coord2f & AvGetCameraDir2d();
void AvLogCoded(const CodedChar * name, const char * text);  // of somebody

bool ManagerIsForceOpaque();  // a scene plays
void ManagerSetForceOpaque(bool isOn);
void ManagerSetFocus(u32 agent, u32 marker, bool isOther);  // isOther: not the player's own
void ManagerRefreshAllMasks();

// --- What the choice of targets must hear (avselect.cpp, avtarget.cpp) ------------------------------

void AvSelectInit();
void AvSelectShutdown();
void AvSelectUpdate(f32 seconds);
void AvSelectOnViewCreated(u32 agent);
void AvSelectOnViewRemoved(u32 agent, bool isRemembered);  // or it cannot be chosen any more
void AvSelectRefresh(u32 agent);                           // dead, risen, or of another team
void AvSelectSuspend(bool isSuspended);                    // views are hidden
HMapOverlay AvSelectCreateRing(f32 radius, u32 style);
void AvTargetReset();  // who was chosen before may come first again
void AvTargetForget(u32 agent);

// --- Things (avthing.h), and flags ------------------------------------------------------------------

constexpr AvSelectInfo AvThingSelectInfo(bool isTarget) { return {isTarget ? 0xFF00FF00 : 0x6000FF00, 1}; }
void AvItemPickup(u32 agent);       // he has it now
void AvItemRevealBound(u32 agent);  // what he held back is seen
void AvItemRefreshLabels();         // the focus has changed
void AvMannequinAnimateAll(TArray<HGrModel> * shapes);
void AvThingShutdown();  // before all views
void AvFlagShutdown();

// --- Sequences of models (avseq.cpp) ----------------------------------------------------------------

constexpr i32 SEQ_INDEX_UNDEFINED = -1;
constexpr u32 SEQ_FALLBACKS = 2;
constexpr u32 SEQ_NONE = ~0u;

u32 AvSeqFallback(u32 sequence, u32 attempt);                 // 0: itself; SEQ_NONE: nothing stands in for it
i32 AvSeqPickIndex(HModel model, u32 sequence, u32 variant);  // variant 0: any; SEQ_INDEX_UNDEFINED
f32 AvSeqGetDuration(HModel model, i32 index);                // 1 for SEQ_INDEX_UNDEFINED
f32 AvSeqGetEventTime(HModel model, i32 index, AvEventKey event);  // infinity: it has none
void AvSeqInit();                                                  // once: what models fall back to
