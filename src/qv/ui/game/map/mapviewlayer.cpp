// Map layer: the world around the player, and the quest marker.
#include "qv/char/chclimap.h"
#include "qv/char/chcliquest.h"
#include "qv/guild/gldclitown.h"
#include "qv/ui/game/map/maplayers.h"
#include "qv/ui/game/map/mapview.h"

namespace {

// Connects a CGmMapView to the camera and to the game's messages. It holds no state of its own
// besides the view.
class CGmMapViewLayer final : public CGmMapLayer {
public:
    explicit CGmMapViewLayer(CGmMapCamera * camera);
    void Update(f32 seconds) override;
    void OnEvent(const FrameMsg & msg) override;
    void Draw(const Rect2f & visibleRect) override { m_view.SetViewRect(visibleRect), m_view.Draw(); }
    // Overlays are drawn after the Draw of all layers, which puts the quest marker on top and
    // meets the view's rule that Draw comes first.
    void DrawOverlay(const Rect2f &) override { m_view.DrawMarker(); }

private:
    void ShowQuestMarker(const QuestMarker & marker);

    CGmMapView m_view;
};

}  // namespace

// The view is created with its default, without clouds.
CGmMapViewLayer::CGmMapViewLayer(CGmMapCamera * camera) : CGmMapLayer(camera), m_view(camera->World()) {
    m_view.SetMapRect(camera->MissionRect());
    m_view.SetBounds(camera->Bounds());
    m_view.SetTrailVisible(GmMapShowsTrail());
    // A new view has opacity 0 and would be invisible.
    m_view.SetOpacity(1);
    QuestMarker marker;
    // The messages below only report changes, so a quest that is already active has to be fetched
    // here.
    if (CharCliQuestGetActive(&marker)) ShowQuestMarker(marker);
    const FrameId frame = camera->Frame();
    FrameSubscribe<ExploredChanged>(frame), FrameSubscribe<TownControlChanged>(frame);
    FrameSubscribe<QuestAdded>(frame), FrameSubscribe<QuestMarkerChanged>(frame);
    FrameSubscribe<QuestActivated>(frame), FrameSubscribe<QuestDone>(frame);
    FrameSubscribe<QuestRemoved>(frame), FrameSubscribe<ActiveQuestCleared>(frame);
}

void CGmMapViewLayer::Update(f32 seconds) {
    // Without a size the camera has no useful view rectangle for choosing which chunks to load.
    if (Camera().Size().x <= 0) return;  // before the first layout
    m_view.SetChunkWindow(Camera().ViewRect());
    m_view.SetPlayerPoint(Camera().GetFocusPoint());
    m_view.Update(seconds);
}

void CGmMapViewLayer::ShowQuestMarker(const QuestMarker & marker) {
    QuestMarker activeQuest;
    // Messages can concern any quest, so those about a quest other than the active one are
    // ignored. If no quest is active, the marker is shown.
    if (CharCliQuestGetActive(&activeQuest) && activeQuest.quest != marker.quest) return;
    const Coord2f worldPosition = {marker.point.x, marker.point.y};
    // The quest's arrow is hidden, its star is on the marker.
    m_view.SetMarkers(marker.quest, GM_MAP_NOWHERE,
                      GmMapIsValidPoint(worldPosition) ? Camera().WorldToMap(worldPosition) : GM_MAP_NOWHERE);
}

void CGmMapViewLayer::OnEvent(const FrameMsg & msg) {
    // Exploration happens around the player, so the focus point tells which part to refresh.
    if (msg.Is<ExploredChanged>()) m_view.UpdateExplored(Camera().GetFocusPoint());
    if (msg.Is<TownControlChanged>()) m_view.RebuildFrontier();
    if (msg.Is<QuestAdded>()) ShowQuestMarker(msg.Data<QuestAdded>().marker);
    if (msg.Is<QuestMarkerChanged>()) ShowQuestMarker(msg.Data<QuestMarkerChanged>().marker);
    if (msg.Is<QuestActivated>()) ShowQuestMarker(msg.Data<QuestActivated>().marker);
    if (msg.Is<QuestDone>()) ShowQuestMarker(msg.Data<QuestDone>().marker);
    // Removing a quest clears the marker only if it is the one shown; otherwise the star of the
    // active quest would disappear.
    if (msg.Is<ActiveQuestCleared>() ||
        (msg.Is<QuestRemoved>() && msg.Data<QuestRemoved>().quest == m_view.MarkerQuest()))
        m_view.ClearMarkers();
}

GmMapLayerOwner GmMapCreateViewLayer(CGmMapCamera * camera) {
    return std::make_unique<CGmMapViewLayer>(camera);
}
