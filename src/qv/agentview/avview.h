// avview.h - the base class of agent views, and the manager that owns them.
//
// A view shows one agent as a model: on the ground, turned to its facing, faded with distance, with a name plate, a
// selection ring, and a hit test for the mouse. Characters, gadgets and items derive from it. The manager finds views
// by agent, mask or area, and updates and draws them once per frame.
//
// Models stay open until the end of the frame: a view hands them to ManagerDeferRelease.
//
// Only the views themselves include this header; the rest of the game uses avapi.h. Event thread only.
#pragma once
#include "base/rtl/list.h"
#include "base/rtl/log.h"
#include "engine/model/model.h"
#include "engine/services/partition.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avkeys.h"
#include "qv/agentview/fx/avtrigger.h"

// --- View -------------------------------------------------------------------------------------------

enum AvViewFlag : u32 {
    AV_FLAG_ALT_FAILED = 0x1,  // the last query found no ground
    AV_FLAG_POSED = 0x2,       // has been animated: its attach points are valid
    AV_FLAG_KEEP_ALPHA = 0x4,  // may be translucent in cinematics, too
    AV_FLAG_UNDER_CURSOR = 0x8,
    AV_FLAG_HOVER = 0x10,
    AV_FLAG_NEAR = 0x20,
    AV_FLAG_GROUND_ALIGN = 0x40,  // lies along the ground
    AV_FLAG_TARGET = 0x80,
    AV_FLAG_SECONDARY_TARGET = 0x100,
    AV_FLAG_HIDDEN = 0x200,
    AV_FLAG_NAME_ALWAYS = 0x400,
    AV_FLAG_NO_TAG = 0x800,
    AV_FLAG_NAME_NEAR = 0x1000,
    AV_FLAG_TURN_POS = 0x2000,  // turning towards a greater angle
    AV_FLAG_TURN_NEG = 0x4000,
    AV_FLAG_FIRST_DERIVED = 0x8000,  // the first bit for derived classes
    AV_FLAGS_SELECTED = AV_FLAG_HOVER | AV_FLAG_TARGET | AV_FLAG_SECONDARY_TARGET,
};

enum AvCylinder : u32 {  // bounds of a model, for ModelGetAxisBounds
    AV_CYLINDER_OUTLINE,
    AV_CYLINDER_BODY,
};

enum AvRingStyle : u32 {
    AV_RING_DASHED,
    AV_RING_PULSING,
    AV_RING_PLAIN,
};
struct AvSelectInfo {
    u32 color = 0;  // ARGB
    u32 style = AV_RING_PLAIN;
};
struct AvLabel {                       // a line of the name plate
    const CodedChar * text = nullptr;  // null: none
    bool isAlwaysShown = false;
    u32 color = 0;
    u32 nearColor = 0;  // if the name is shown only because the agent is near
    u32 textStyle = 0;
};
struct AvRay {
    Coord3f origin;
    Coord3f direction;  // of length 1
};

class CAvView {
public:
    CAvView(u32 agent, AvType type);  // agent 0: the null view
    virtual ~CAvView();
    CAvView(const CAvView &) = delete;

    u32 Agent() const { return m_agent; }
    AvType Type() const { return m_type; }
    HModel Model() const { return m_model; }  // not a new handle; may be null
    const Coord3f & Position() const { return m_position; }
    const Coord2f & Facing() const { return m_facing; }
    u32 Plane() const { return m_plane; }
    f32 Radius() const { return m_body.radius; }
    f32 Height() const { return m_body.top - m_body.bottom; }
    u32 Flags() const { return m_flags; }
    u32 FadeAlpha() const { return m_fadeAlpha; }
    bool IsPosed() const { return m_flags & AV_FLAG_POSED; }
    MapPos MapPosition() const { return {m_position.x, m_position.y, m_plane}; }
    Coord3f Centre() const { return {m_position.x, m_position.y, m_position.z - Height() * 0.5f}; }
    Coord3f GetVelocity();
    // Position of an attach point, or the middle of the body if there is none.
    Coord3f GetActionPoint(u32 key);

    void SetFlags(u32 mask, bool isOn);  // updates the name plate
    void RefreshNamePlate();             // after a change of its text or colour
    bool HasNamePlate() const { return m_hasNamePlate; }
    void SetHover(bool isOn);
    void SetTarget(bool isOn);
    void SetSecondaryTarget(bool isOn);
    void SetBaseAlpha(u32 alpha);

    virtual AvSelectInfo GetSelectInfo(bool isTarget);
    virtual void GetLabels(AvLabel * first, AvLabel * second);  // second may be null
    virtual void Update(f32 seconds);
    virtual void OnModelLoaded() {}  // called for each new model
    virtual void OnRemove() {}       // before removal: shows everything that is still queued
    virtual bool Intersect(const AvRay & ray, f32 * distance);
    // Appends the models to draw, not as new handles. isCulled: hidden by the map. Returns false if it drew nothing.
    virtual bool Animate(bool isCulled, f32 seconds, TArray<HGrModel> * renderables) = 0;
    virtual bool Filter(AvMask mask, f32 * penalty);  // penalty 1: other agents are preferred
    virtual void OnAction(AvTrigger *) {}             // a trigger of the agent fires

    // Used by the manager and by target selection
    PartitionEntry partitionEntry;
    TLink typeLink;
    bool isVisible = false;   // in the last frame, the map did not hide it
    u32 firstRenderable = 0;  // its range of ManagerGetRenderable
    u32 renderableCount = 0;

protected:
    void SetModel(HModel model);  // duplicates the handle
    void ReleaseModel();
    enum ScaleTarget : bool {
        SCALE_BOUNDS,  // the model already has this scale
        SCALE_MODEL,
    };
    void SetScale(f32 scale, ScaleTarget target);
    void SetGroundAlign(bool isOn);
    void UpdateFade(f32 opacity = 1);
    f32 OpacityNearCamera() const;  // 0 to 1

    // Floating texts. Not shown if the agent is too far away or hidden.
    void ShowSpeech(u32 kind, const CodedChar * text, u32 color, u32 style, u32 variant);
    enum NumberKind : bool {
        COLORED_NUMBER,  // damage or healing
        PLAIN_NUMBER,
    };
    void ShowNumber(i32 number, u32 source, NumberKind kind);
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
    ModelCylinder m_outline = {};  // both in world units, including the scale
    ModelCylinder m_body = {};
    u8 m_fadeAlpha = 255;
    u8 m_baseAlpha = 255;

private:
    f32 QueryAltitude(const MapPos & pos, Coord3f * normal);
    void UpdateFacing(f32 seconds);
    void UpdateGroundAlignment(f32 seconds);
    bool UpdateOrientation(const Coord3f & normal);
    void ShowRing(bool isTarget = false);
    void HideRing();
    void ReportFlags(u32 oldFlags, bool isForced = false);

    Coord3f m_groundNormal = {0, 0, -1};
    bool m_isModelLoaded = true;  // false: the file is still being loaded
    bool m_hasNamePlate = false;
    f32 m_groundAlignment = 0;  // 0: upright, 1: along the ground
    f32 m_groundZ = 0;
    MapPos m_groundQueryPos;  // of the last successful query
    HMapOverlay m_ring = nullptr;
};

// Positions of the first attach points with the key. Returns false if there are fewer.
bool AvGetAttachPoint(HModel model, u32 key, Coord3f * point);
bool AvGetActionPoints(HModel model, u32 key, u32 count, Coord3f * points);
f32 AvWrapAngle(f32 angle);  // to -pi to pi; the angle may be one turn off
// An upright cylinder; up is -z. distance: in: the maximum, out: the distance to the hit, negative if the ray begins
// inside.
bool AvRayCylinder(const Coord2f & center, f32 radius, f32 top, f32 bottom, const AvRay & ray,
                   f32 * distance);

// --- Manager ----------------------------------------------------------------------------------------

void ManagerInit();
void ManagerShutdown();
void ManagerAddView(CAvView * view);  // the manager takes ownership
void ManagerDestroyView(CAvView * view);
void ManagerUpdate(f32 seconds);
void ManagerAnimate(f32 seconds, TArray<HGrModel> * renderables);

CAvView * ManagerFindAgent(u32 agent);        // null: the agent has no view
u32 ManagerGetAgentEnd();                     // upper limit for loops over all agents with views
void ManagerEnumChars(TArray<u32> * agents);  // appends all characters, without any filter
HGrModel ManagerGetRenderable(u32 index);     // a model drawn in the last frame; not a new handle
template <class T>
T * ManagerFind(u32 agent) {  // null if the view has another type
    CAvView * view = ManagerFindAgent(agent);
    return view && view->Type() == T::TYPE ? static_cast<T *>(view) : nullptr;
}
void ManagerRefreshMasks(CAvView * view);  // after a change that affects Filter
void ManagerSetFocusPoint(const Coord3f & point);
Coord3f ManagerGetFocusPoint();
bool ManagerIsObservingOther();
bool ManagerGetSkillTextFlag();
void ManagerDeferRelease(HModel model);  // takes ownership of the handle

void ManagerAlertRaise();  // counts the members of the player's party in combat
void ManagerAlertLower();
bool ManagerIsAlert();

const Coord3f & AvGetCameraEye();
const Coord3f & AvGetCameraForward();  // of length 1
const Coord2f & AvGetCameraDir2d();
// Logs the text with an agent's name.
void AvLogCoded(u32 severity, const CodedChar * name, const char * text);

bool ManagerIsForceOpaque();  // during cinematics
void ManagerSetForceOpaque(bool isOn);
struct AvFocus {
    u32 agent = 0, marker = 0;      // 0: none
    bool isObservingOther = false;  // other than the player's own character
};
void ManagerSetFocus(const AvFocus & focus);
void ManagerRefreshAllMasks();

// --- Target selection (avselect.cpp, avtarget.cpp) --------------------------------------------------

void AvSelectInit();
void AvSelectShutdown();
void AvSelectUpdate(f32 seconds);
void AvSelectOnViewCreated(u32 agent);
void AvSelectOnViewRemoved(u32 agent, bool isRemembered = false);  // or is no longer selectable
void AvSelectRefresh(u32 agent);         // after death, resurrection or a change of team
void AvSelectSuspend(bool isSuspended);  // while the views are hidden
HMapOverlay AvSelectCreateRing(f32 radius, u32 style);
void AvTargetReset();  // restarts the cycle through targets
void AvTargetForget(u32 agent);

// --- Items, gadgets and flags -----------------------------------------------------------

constexpr AvSelectInfo AvObjectSelectInfo(bool isTarget) {
    return {isTarget ? 0xFF00FF00 : 0x6000FF00, AV_RING_PULSING};
}
void AvItemPickup(u32 agent);       // the character picks up the items bound to it
void AvItemRevealBound(u32 agent);  // shows the items that were bound to the agent
void AvItemRefreshLabels();         // after a change of the focus
void AvMannequinAnimateAll(TArray<HGrModel> * renderables);
void AvItemShutdown();  // before the views are destroyed
void AvFlagShutdown();

// --- Model sequences (avseq.cpp) --------------------------------------------------------------------

constexpr i32 SEQ_INDEX_UNDEFINED = -1;
constexpr u32 SEQ_FALLBACKS = 2;
constexpr u32 SEQ_NONE = ~0u;

u32 AvSeqFallback(u32 sequence, u32 attempt);  // attempt 0: the sequence itself; SEQ_NONE: no fallback
// variant 0: random. Returns SEQ_INDEX_UNDEFINED if the model lacks the sequence.
i32 AvSeqPickIndex(HModel model, u32 sequence, u32 variant = 0);
f32 AvSeqGetDuration(HModel model, i32 index);                     // 1 for SEQ_INDEX_UNDEFINED
f32 AvSeqGetEventTime(HModel model, i32 index, AvEventKey event);  // seconds; infinity: none
void AvSeqInit();                                                  // once, sets the fallbacks for all models
