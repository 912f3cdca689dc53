// Shows which clothes of the character are still being downloaded.
#include "base/archive/file.h"
#include "engine/controls/ctltext.h"
#include "engine/text/text.h"
#include "qv/const/constcomposite.h"
#include "qv/download/dn.h"
#include "qv/item/itcli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/charcreate/crpages.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include <algorithm>
#include <cmath>

namespace {

// Works by polling: each frame RefreshItems compares the equipped items with the files on disk and
// records in m_shownItems which ones are incomplete, then MoveIcons moves their icons towards
// their places in the row. The context is only read.
class CDownloadStatus final : public UiCtlInstance {
    // Codes below are the items' icons, by equipment slot.
    static constexpr u32 CHILD_TEXT = ITEM_EQUIP_SLOTS;
    static constexpr f32 FADE_SECONDS = 0.5f;

    void OnCreate(FrameParam createParam) override {
        constexpr TextId TEXT_ALMOST_DONE{684};
        // Without a context the method returns before subscribing to time, so OnTime does not run
        // with a null m_context.
        if (!VERIFY(createParam)) return;
        m_context = createParam.As<CrContext>();
        FrameIgnoreMouse(Id());
        FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_TEXT, CtlTextProc, TextEncode(TEXT_ALMOST_DONE));
        // Starts invisible, since nothing is known to be missing yet. RefreshItems fades it in
        // with the first icon.
        FrameSetOpacity(Child(CHILD_TEXT), 0);
        FrameSubscribe<FrameMsgTime>(Id());
    }
    void OnTime(const FrameMsgTime & time) override {
        // While hidden, no files are looked up or requested, but icons already shown still finish
        // their movement.
        if (FrameIsVisible(Id())) RefreshItems();
        MoveIcons(time.seconds);
    }

    // Requests missing files of the item for the character's sex. True: all exist.
    bool FindOrRequestFiles(u32 item) const {
        const ConstComposite & composite = ConstCompositeGet(ItemCliGetData(item).file);
        bool hasAllFiles = true;
        // Goes through all pieces instead of stopping at the first missing one, so that all of
        // them are requested at once. A piece of 0 means no file and is skipped. The next visible
        // frame checks again, which is how the end of a download is noticed.
        for (const u32 file : (m_context->Sex() ? composite.women : composite.men).pieces) {
            if (!file || FileExists(nullptr, file)) continue;
            DnRequestFiles(1, &file, DN_REQUEST_HIGH_PRIORITY);
            hasAllFiles = false;
        }
        return hasAllFiles;
    }
    void RefreshItems() {
        const bool wasDownloading = IsDownloading();
        for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
            // In the condition below, the file check must stand before the slot test: the other
            // way round, weapon files would never be requested.
            const u32 item = m_context->GetEquippedItem(slot);
            // An icon is shown while its files are being downloaded. Weapons are requested, but not shown.
            const bool isShown = item && !FindOrRequestFiles(item) && slot > EQUIP_OFF_HAND;
            const u32 shownItem = isShown ? item : 0;
            // Stores the new state before ShowIcon, which reads the item from m_shownItems. An
            // unchanged slot is skipped, as otherwise its fade would start again in every frame.
            if (std::exchange(m_shownItems[slot], shownItem) == shownItem) continue;
            shownItem ? ShowIcon(slot)
                      : FrameFadeOpacity(Child(slot), 1, 0, FADE_SECONDS, FRAME_FADE_DESTROY);
        }
        // The text fades only when the first icon comes or the last one goes. The flags serve as
        // opacities: from 0 to 1 when downloads begin, from 1 to 0 when they end.
        if (IsDownloading() != wasDownloading)
            FrameFadeOpacity(Child(CHILD_TEXT), wasDownloading, !wasDownloading, FADE_SECONDS);
    }
    bool IsDownloading() const {
        return std::any_of(m_shownItems, std::end(m_shownItems), [](u32 item) { return item != 0; });
    }
    void ShowIcon(u32 slot) {
        const GmItemImage image = {.flags = GM_ITEM_IMAGE_NO_TIP, .item = m_shownItems[slot]};
        // The slot may still hold the icon of another item, or one that is fading out, and the new
        // icon needs the same child code.
        DestroyChild(slot);
        FrameCreate(Id(), FRAME_STYLE_NONE, slot, GmItemImageProc, &image);
        FrameIgnoreMouse(Child(slot));
        FrameFadeOpacity(Child(slot), 0, 1, FADE_SECONDS, FRAME_FADE_FROM_SOURCE);
        // startX is 0 and elapsedSeconds 1 by default, so GetX gives targetX at once: a new icon
        // appears in its place and does not slide in.
        m_positions[slot] = {.targetX = GetTargetX(slot)};
    }

    // Icons form a row. When one disappears, the following ones slide to the left.
    f32 GetTargetX(u32 slot) const {
        constexpr f32 GAP = 4;
        // The row begins after the text, and each icon shown in an earlier slot takes 28 units.
        // With a text 100 wide and two such icons, x is 104 + 56 = 160.
        f32 x = FrameGetGeometry(Child(CHILD_TEXT)).size.x + GAP;
        for (u32 other = 0; other < slot; ++other)
            if (m_shownItems[other]) x += SLOT_WIDTH + GAP;
        return x;
    }
    void MoveIcons(f32 seconds) {
        for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
            // An icon that fades out is already 0 here, so it stays where it was while the others
            // move up.
            if (!m_shownItems[slot]) continue;
            SlidingPosition & position = m_positions[slot];
            // A new movement starts from where the icon is now, even in the middle of an earlier
            // one, so it does not jump. If the target changes from 132 to 104, the icon is at 118
            // after half a second.
            if (const f32 targetX = GetTargetX(slot); targetX != position.targetX)
                position = {.startX = position.GetX(), .targetX = targetX, .elapsedSeconds = 0};
            // Limited to 1, because std::lerp would carry the icon past its target.
            position.elapsedSeconds = std::min(1.0f, position.elapsedSeconds + seconds);
            FrameSetRect(Child(slot), {position.GetX() + (SLOT_WIDTH - ICON_WIDTH) / 2, 0},
                         {ICON_WIDTH, ICON_HEIGHT});
        }
    }
    void OnSize(const FrameMsgSize & msg) override {
        // The icons need no layout here: their targets depend on the text's width, and MoveIcons
        // computes them again each frame.
        const Coord2f textSize = FrameCalcSize(Child(CHILD_TEXT));
        FrameSetRect(Child(CHILD_TEXT), {0, (msg.size.y - textSize.y) / 2}, textSize);
    }

    struct SlidingPosition {
        f32 startX = 0, targetX = 0;
        f32 elapsedSeconds = 1;  // since the movement started; it takes 1 s
        f32 GetX() const { return std::lerp(startX, targetX, elapsedSeconds); }
    };
    static constexpr f32 SLOT_WIDTH = 24, ICON_WIDTH = 19.5f, ICON_HEIGHT = 24;  // icons are centred in slots
    const CrContext * m_context = nullptr;
    u32 m_shownItems[ITEM_EQUIP_SLOTS] = {};  // items whose icons are shown
    SlidingPosition m_positions[ITEM_EQUIP_SLOTS];
};

}  // namespace

void CrDownloadProc(const FrameMsg & msg) { UiCtlInstanceProc<CDownloadStatus>(msg); }
