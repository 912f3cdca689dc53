// uichmodel.h - the model of a character in the pre-game: on the stage, on its card, and during the character
// creation.
//
// The screens share it by shared pointers. It plays an idle animation, which may start at a random time, so that
// several characters do not move in sync, and which continues when the appearance changes.
//
//     auto model = std::make_shared<UiCharPreviewModel>();
//     model->SetAppearance(summary.appearance);
//     model->EquipItem(item);
//
//     model->Update(seconds);    // once per frame
//     ... model->Renderables()   // the models to draw
#pragma once
#include "base/rtl/owner.h"
#include "qv/composite/cps.h"
#include <memory>

struct UiHeightRange {  // body heights; all 0 while the model is loading
    f32 current = 0;
    f32 min = 0;
    f32 max = 0;
};

class UiCharPreviewModel {
public:
    UiCharPreviewModel() = default;
    ~UiCharPreviewModel();
    UiCharPreviewModel(const UiCharPreviewModel &) = delete;

    void SetAppearance(u32 appearance);  // CharAppearance. The first call creates the model
    void SetPlacement(const Coord3f & position, const Coord3f & forward);
    void MakeDefaultPlayer();  // for CpsSetDefaultPlayer
    void StartAtRandomTime();  // restarts the animation at the next update

    // Equipment by composite ids; SetSlotItem uses an item of the item client.
    void EquipStarterItems(u32 chapter, u32 color);  // an invalid colour: a random one
    void EquipItem(const CpsSummaryItem & item);
    void ClearItems();
    void SetSlotItem(u32 item, u32 slot);

    void Update(f32 seconds);
    const TArray<HGrModel> & Renderables() const { return m_renderables; }  // until the next update

    bool GetAttachPoint(u32 key, Coord3f * position, Coord3f * direction) const;  // false: no such point
    f32 GetScale() const { return m_model ? ModelGetScale(m_model) : 1; }
    f32 GetHeight() const;  // 0 while the model is loading
    UiHeightRange GetHeights() const;

private:
    void PlayIdleAnimation(u32 flags);
    void ReleaseRenderables();

    u32 m_appearance = 0;
    HandleOwner<HCompositePlayer> m_composite;
    HandleOwner<HModel> m_model;
    TArray<HGrModel> m_renderables;
    u32 m_items[CPS_SLOTS] = {};
    Coord3f m_position = {};
    Coord3f m_forward = {0, 1, 0};
    f32 m_animationElapsedSeconds = 0;
    f32 m_animationDurationSeconds = 0;
    bool m_startsAtRandomTime = false;
};
using UiCharModelRef = std::shared_ptr<UiCharPreviewModel>;
