/*
 * Makes the tip of an item out of a single integer. GmItemTipSet packs the item and its type into
 * the value of a UiTipSource, from which the source's callback makes an ItemTip that unpacks both
 * again. The text is looked up only when asked for, in a place that depends on the type, and an
 * ItemChanged for the same item number is what the tip reacts to.
 */
#include "qv/ui/game/controls/gmitemtip.h"
#include "qv/const/constitem.h"
#include "qv/item/itcli.h"
#include "qv/item/itclipvp.h"
#include "qv/ui/uitip.h"

namespace {

class ItemTip final : public UiTipContent {
public:
    explicit ItemTip(uptr value)
        : m_item(static_cast<u32>(value)), m_type(static_cast<GmItemImageType>(value >> TYPE_SHIFT)) {}

    // The type sits above the 32 bits of the item: item 7 of type GM_ITEM_IMAGE_PVP_UNLOCK (2)
    // becomes 0x200000007. This relies on a uptr of 64 bits.
    static constexpr u32 TYPE_SHIFT = 32;

private:
    const CodedChar * GetCodedText() override {
        constexpr u32     ALL = 255;
        constexpr TextId  TEXT_TIP{26223}, TEXT_TIP_NAME{26224};
        const CodedChar * title = nullptr;
        const CodedChar * text = nullptr;
        switch (m_type) {
        case GM_ITEM_IMAGE_ITEM:
            ItemCliGetDescription(m_item, ALL | ITEM_TEXT_COUNT, 0, 0, &title, &text);
            break;
        case GM_ITEM_IMAGE_PVP_ITEM: ItemCliGetPvpDescription(m_item, ALL, &title, &text); break;
        case GM_ITEM_IMAGE_PVP_UNLOCK: {
            const ConstPvpUnlock & row = ConstItemPvpGetUnlock(m_item);
            title = TextEncode(row.nameText);
            text = TextEncode(row.descriptionText);
            break;
        }
        case GM_ITEM_IMAGE_TYPES: break;
        }
        // Without a description, the tip uses a text that takes the title alone.
        return text ? TextEncode(TEXT_TIP, {{TEXT_CODED1, title}, {TEXT_CODED2, text}})
                    : TextEncode(TEXT_TIP_NAME, {{TEXT_CODED1, title}});
    }
    void Subscribe(FrameId tip) override { FrameSubscribe<ItemChanged>(tip); }
    bool OnMsg(const FrameMsg & msg) override {
        return msg.Is<ItemChanged>() && msg.Data<ItemChanged>().item == m_item;
    }

    u32             m_item;
    GmItemImageType m_type;
};

}  // namespace

void GmItemTipSet(FrameId owner, const GmItemImageSetItem & item) {
    // An empty slot loses the tip of the item that was there before.
    if (!item.item) return FrameClearTip(owner);
    const UiTipSource source = {
        [](uptr value) -> std::unique_ptr<UiTipContent> { return std::make_unique<ItemTip>(value); },
        item.item | static_cast<uptr>(item.type) << ItemTip::TYPE_SHIFT};
    FrameSetTip(owner, 0, UiTipFactoryProc, &source, sizeof source);
}
