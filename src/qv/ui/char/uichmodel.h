// uichmodel.h - one character as the screens before the game show him: on the stage, on his card, and while he is
// made.
//
// Whoever shows him keeps him by a shared pointer. He stands and breathes, each at a moment of his own, so that
// several never move in step. A change of looks keeps him where he is in his movement.
//
//     auto model = std::make_shared<UiCharPreviewModel>();
//     model->SetAppearance(summary.appearance);
//     model->EquipItem(item);
//     ...                                  // each frame, once:
//     model->Update(seconds);
//     ... model->Renderables()             // to be bound to a camera, and drawn
#pragma once
#include "base/rtl/owner.h"
#include "qv/composite/cps.h"
#include <memory>

struct UiHeightRange {  // of a body; all 0: it is not there yet
    f32 now = 0;
    f32 smallest = 0;
    f32 largest = 0;
};

class UiCharPreviewModel {
public:
    UiCharPreviewModel() = default;
    ~UiCharPreviewModel();
    UiCharPreviewModel(const UiCharPreviewModel &) = delete;

    void SetAppearance(u32 appearance);  // CharAppearance. The first one makes him
    void SetPlacement(const Coord3f & position, const Coord3f & forward);
    void MakeDefaultPlayer();  // whom CpsSetDefaultPlayer means
    void StartAnywhere();      // in his movement, at the next update

    // What he wears: things that everybody knows, or those that the item client has.
    void EquipStarterItems(u32 chapter, u32 color);  // a color that no new character gets: any
    void EquipItem(const CpsSummaryItem & item);
    void ClearItems();
    void SetPart(u32 item, u32 slot);

    void Update(f32 seconds);
    const TArray<HGrModel> & Renderables() const { return m_renderables; }  // until the next update

    bool GetAttachPoint(u32 key, Coord3f * place, Coord3f * direction) const;  // false: he has none
    f32 GetScale() const { return m_model ? ModelGetScale(m_model) : 1; }
    f32 GetHeight() const;  // 0: he is not there yet
    UiHeightRange GetHeights() const;

private:
    void Play(u32 flags);
    void DropRenderables();

    u32 m_appearance = 0;
    HandleOwner<HCompositePlayer> m_composite;
    HandleOwner<HModel> m_model;
    TArray<HGrModel> m_renderables;
    u32 m_items[CPS_SLOTS] = {};
    Coord3f m_position = {};
    Coord3f m_forward = {0, 1, 0};
    f32 m_time = 0;  // since the sequence began
    f32 m_sequenceSeconds = 0;
    bool m_startsAnywhere = false;
};
using UiCharModelRef = std::shared_ptr<UiCharPreviewModel>;
