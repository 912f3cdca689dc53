#include "engine/text/textfixup.h"
#include <algorithm>
#include <iterator>

static constexpr u8 ANY = TEXT_FIXUP_ANY_LANGUAGE;

static constexpr TextFixupRule s_rules[] = {
    // by name; of one name, the first that fits counts
    {0x0477E01A, ANY, 4, TEXT_FIXUP_STANDALONE}, {0x0B81B762, ANY, 4, TEXT_FIXUP_STANDALONE},
    {0x0C5AEFEC, ANY, 4, TEXT_FIXUP_STANDALONE}, {0x0EE05402, ANY, 4, TEXT_FIXUP_STANDALONE},
    {0x0EE05432, 4, 3, TEXT_FIXUP_ATTACHED},     {0x0EE05432, 3, 3, TEXT_FIXUP_ATTACHED},
    {0x0F42F2A2, 1, 6, TEXT_FIXUP_EITHER},       {0x16B35BF5, 3, 5, TEXT_FIXUP_EITHER},
    {0x1BFFDE88, ANY, 4, TEXT_FIXUP_STANDALONE}, {0x25A194EB, ANY, 4, TEXT_FIXUP_STANDALONE},
    {0x2BF9BD5E, 3, 5, TEXT_FIXUP_EITHER},       {0x2D1887E4, 0, 5, TEXT_FIXUP_EITHER},
    {0x2F8DE7BE, ANY, 4, TEXT_FIXUP_STANDALONE}, {0x33A5EAC2, 5, 3, TEXT_FIXUP_ATTACHED},
    {0x33A5EAC2, 0, 3, TEXT_FIXUP_ATTACHED},     {0x33A5EAC2, 2, 3, TEXT_FIXUP_ATTACHED},
    {0x33A5EAC2, 3, 3, TEXT_FIXUP_ATTACHED},     {0x37CA9163, 4, 3, TEXT_FIXUP_ATTACHED},
    {0x41CD9892, ANY, 4, TEXT_FIXUP_STANDALONE}, {0x45FB21B0, ANY, 1, TEXT_FIXUP_EITHER},
    {0x46E6B73D, 1, 6, TEXT_FIXUP_EITHER},       {0x47988030, 3, 3, TEXT_FIXUP_ATTACHED},
    {0x47988080, 5, 5, TEXT_FIXUP_EITHER},       {0x47988080, 2, 5, TEXT_FIXUP_EITHER},
    {0x47988080, 4, 5, TEXT_FIXUP_EITHER},       {0x48D633B8, ANY, 4, TEXT_FIXUP_EITHER},
    {0x5B0236BF, 4, 3, TEXT_FIXUP_ATTACHED},     {0x5EAF9055, 3, 5, TEXT_FIXUP_EITHER},
    {0x66DDF346, 5, 5, TEXT_FIXUP_EITHER},       {0x69D5F712, ANY, 1, TEXT_FIXUP_EITHER},
    {0x6E0D3F25, 4, 3, TEXT_FIXUP_ATTACHED},     {0x6F0D9D1D, 4, 3, TEXT_FIXUP_ATTACHED},
    {0x733972C1, 1, 6, TEXT_FIXUP_EITHER},       {0x7754090C, 3, 3, TEXT_FIXUP_ATTACHED},
    {0x782D2CF2, ANY, 1, TEXT_FIXUP_EITHER},     {0x7A253792, 3, 5, TEXT_FIXUP_EITHER},
    {0x7E23DCAA, ANY, 4, TEXT_FIXUP_STANDALONE}, {0x81FF8DB2, ANY, 2, TEXT_FIXUP_ATTACHED},
    {0x820B988D, 3, 5, TEXT_FIXUP_EITHER},       {0x86A175A2, 3, 5, TEXT_FIXUP_EITHER},
    {0x9439A742, ANY, 1, TEXT_FIXUP_EITHER},     {0x9BB7CEB3, 3, 3, TEXT_FIXUP_ATTACHED},
    {0x9BB7CEB3, ANY, 4, TEXT_FIXUP_STANDALONE}, {0x9F439ECD, ANY, 4, TEXT_FIXUP_EITHER},
    {0x9FAFBBCC, 2, 5, TEXT_FIXUP_EITHER},       {0x9FFDDB59, ANY, 4, TEXT_FIXUP_STANDALONE},
    {0xAF66AC63, 5, 3, TEXT_FIXUP_ATTACHED},     {0xB3910700, 3, 5, TEXT_FIXUP_EITHER},
    {0xC067241E, 0, 5, TEXT_FIXUP_EITHER},       {0xCFDDB272, 2, 3, TEXT_FIXUP_ATTACHED},
    {0xD2D31168, ANY, 4, TEXT_FIXUP_STANDALONE}, {0xDBEFE72D, 3, 5, TEXT_FIXUP_EITHER},
    {0xE55CD33A, 1, 6, TEXT_FIXUP_EITHER},       {0xE7DD7DAA, 4, 5, TEXT_FIXUP_EITHER},
    {0xE87B47C7, ANY, 3, TEXT_FIXUP_ATTACHED},   {0xE87B47E7, ANY, 0, TEXT_FIXUP_EITHER},
    {0xF29C088E, 1, 6, TEXT_FIXUP_EITHER},       {0xF327AD12, ANY, 3, TEXT_FIXUP_ATTACHED},
    {0xF86832CC, 2, 3, TEXT_FIXUP_ATTACHED},
};

static bool Fits(u32 a, u32 b, u32 any) { return a == b || a == any || b == any; }

const TextFixupRule * TextFixupFindRule(u32 nameHash, u32 language, u32 position) {
    const auto * rule =
        std::lower_bound(std::begin(s_rules), std::end(s_rules), nameHash,
                         [](const TextFixupRule & each, u32 wanted) { return each.nameHash < wanted; });
    for (; rule != std::end(s_rules) && rule->nameHash == nameHash; ++rule) {
        if (Fits(rule->language, language, ANY) && Fits(rule->position, position, TEXT_FIXUP_EITHER))
            return rule;
    }
    return nullptr;
}
