// Images of the checkout, and of payments by phone.
#include "qv/ui/store/storebackdrop.h"
#include "qv/ui/store/storeheadart.h"
#include "sandbox/builder/brush.h"

namespace {

void PaintPhone(const Brush & brush, const Box & box, const Gradient & face) {
    brush.Shadow(box, 6, 0.6);
    brush.FillRect(box, Gradient{Hex(0x2A313B), Hex(0x12161C)}, box.w * 0.12);
    brush.FillRect({box.x + box.w * 0.1, box.y + box.h * 0.1, box.w * 0.8, box.h * 0.72}, face, 2);
    brush.FillCircle({box.x + box.w / 2, box.y + box.h * 0.91}, box.w * 0.07, GOLD_RIM);
}

// two plain colours, unlike any real flag
void WriteFlag(u32 fileId, const Gradient & top, const Gradient & bottom) {
    SpriteWrite(SkinStretched(fileId, {128, 128}), [&](const Brush & brush, u32) {
        brush.Shadow({14, 30, 100, 66}, 6, 0.6);
        brush.FillRect({14, 30, 100, 33}, top, 3);
        brush.FillRect({14, 63, 100, 33}, bottom, 3);
        brush.StrokeRect({14, 30, 100, 66}, GOLD_RIM, 3, 2);
        PaintPhone(brush, {50, 40, 28, 50}, Gradient{Hex(0xFFE9B0), Hex(0xD09A45)});
    });
}

void WritePaymentSteps() {  // six images of 83 x 60, side by side
    constexpr u32 STEPS_FILE = 327195;
    constexpr f64 WIDTH = 83, HEIGHT = 60;
    SpriteWrite(SkinStretched(STEPS_FILE, {512, 64}), [](const Brush & brush, u32) {
        for (u32 i = 0; i < 6; ++i) {
            const f64 x = WIDTH * i;
            brush.FillRect({x + 2, 2, WIDTH - 4, HEIGHT - 4}, Gradient{Hex(0x39424F), Hex(0x1B2028)}, 4);
            PaintPhone(brush, {x + 28, 8, 26, 44},
                       i % 2 ? Gradient{Hex(0x9FD6E8), Hex(0x3E7C96)}
                             : Gradient{Hex(0xFFE9B0), Hex(0xD09A45)});
            for (u32 dot = 0; dot <= i; ++dot) brush.FillCircle({x + 10, 10 + 7.0 * dot}, 2, GOLD_RIM);
        }
    });
}

void PaintCard(const Brush & brush, const Box & box) {
    brush.Shadow(box, 3, 0.5);
    brush.FillRect(box, Gradient{Hex(0x4A6C84), Hex(0x27404F)}, box.h * 0.12);
    brush.StrokeRect(box, BRONZE_RIM, box.h * 0.12);
}

void WriteCards() {
    const Gradient paper = {Hex(0xF0E6CC), Hex(0xCFC3A2)}, highlight = {Hex(0xD8563A), Hex(0xA6361F)};
    SpriteWrite(STORE_ART_ACCOUNT, [&](const Brush & brush, u32) {  // a card with chip, number and name
        brush.FillGlow({128, 64}, 62, Hex(0xFFC766, 0.4f));
        PaintCard(brush, {70, 28, 116, 74});
        brush.FillRect({82, 42, 22, 16}, GOLD_RIM, 3);
        for (u32 i = 0; i < 4; ++i) brush.FillRect({82.0 + 24 * i, 70, 18, 6}, paper, 2);
        brush.FillRect({82, 84, 54, 5}, paper, 2);
    });
    SpriteWrite(STORE_ART_CARD_CODE, [&](const Brush & brush, u32) {  // on a card's back, and on its front
        PaintCard(brush, {8, 3, 42, 26});
        brush.FillRect({8, 7, 42, 6}, Gradient{Hex(0x14181E), Hex(0x0B0E13)});
        brush.FillRect({12, 17, 22, 7}, paper, 1);
        brush.FillRect({36, 17, 10, 7}, highlight, 1);
        PaintCard(brush, {70, 3, 42, 26});
        brush.FillRect({75, 18, 30, 4}, paper, 1);
        brush.FillRect({95, 8, 12, 7}, highlight, 1);
    });
    SpriteWrite(STORE_ART_CARD_ISSUE, [&](const Brush & brush, u32) {  // highlights the issue number
        PaintCard(brush, {3, 2, 42, 25});
        brush.FillRect({8, 8, 30, 4}, paper, 1);
        brush.FillRect({8, 17, 9, 6}, highlight, 1);
    });
}

void WriteImages() {
    constexpr u32 FLAG_FILES[] = {329731, 329733}, PHONE_FILE = 329739, COINS_FILE = 329737,
                  SIGNAL_FILE = 329735;
    SpriteWrite(STORE_ART_TOP_BAR,
                [](const Brush & brush, u32) { brush.FillRect({0, 0, 256, 8}, BRONZE_RIM); });
    SpriteWrite(SkinStretched(STORE_PAPER_FILE, {256, 256}), [](const Brush & brush, u32) {
        brush.FillRect(brush.Bounds(), Fade(Gradient{Hex(0x0B0E13), Hex(0x06080B)}, 0.62f));
    });
    WriteFlag(FLAG_FILES[0], Gradient{Hex(0x3E7C96), Hex(0x2B5A70)}, Gradient{Hex(0xD8CBA6), Hex(0xB5A47A)});
    WriteFlag(FLAG_FILES[1], Gradient{Hex(0xA6482A), Hex(0x7A2F1A)}, Gradient{Hex(0xE0A94A), Hex(0xB57F2C)});
    SpriteWrite(SkinStretched(PHONE_FILE, {128, 128}), [](const Brush & brush, u32) {
        brush.FillGlow({64, 64}, 60, Hex(0xFFC766, 0.5f));
        PaintPhone(brush, {36, 14, 56, 100}, Gradient{Hex(0x9FD6E8), Hex(0x3E7C96)});
    });
    SpriteWrite(SkinStretched(COINS_FILE, {256, 32}), [](const Brush & brush, u32) {
        for (u32 i = 0; i < 5; ++i) brush.FillCircle({20.0 + 45 * i, 14}, 9, i % 2 ? BRONZE_RIM : GOLD_RIM);
    });
    SpriteWrite(SkinStretched(SIGNAL_FILE, {128, 64}), [](const Brush & brush, u32) {
        brush.FillRect({4, 4, 120, 36}, Gradient{Hex(0x39424F), Hex(0x1B2028)}, 6);
        brush.StrokeRect({4, 4, 120, 36}, GOLD_RIM, 6, 2);
        for (u32 i = 0; i < 4; ++i)  // bars that grow to the right
            brush.FillRect({40.0 + 13 * i, 30.0 - 5 * i, 8, 5.0 + 5 * i}, GOLD_RIM, 1);
    });
    WritePaymentSteps();
    WriteCards();
}

}  // namespace

void ContentWriteAll() { WriteImages(); }
