// Tests of adapters, known GPUs, and vertex formats.
#include "engine/gr/dx9/dx9adapter.h"
#include "dx9fixture.h"
#include "engine/gr/dx9/dx9fvf.h"

// Each component must have the offset at which the core writes it.
TEST(Dx9Fvf, DeclarationsMatchTheCoresLayout) {
    static const struct {
        GrFvf bit;
        u8 usage;
    } COMPONENTS[] = {{GR_FVF_POSITION, D3DDECLUSAGE_POSITION},   {GR_FVF_GROUP, D3DDECLUSAGE_BLENDINDICES},
                      {GR_FVF_NORMAL, D3DDECLUSAGE_NORMAL},       {GR_FVF_DIFFUSE, D3DDECLUSAGE_COLOR},
                      {GR_FVF_TANGENT, D3DDECLUSAGE_TANGENT},     {GR_FVF_BITANGENT, D3DDECLUSAGE_BINORMAL},
                      {GR_FVF_TANGENT_FRAME, D3DDECLUSAGE_NORMAL}};
    for (GrFvf bits = 1; bits < 0x80; bits += 2) {
        for (u32 sets = 0; sets <= 8; sets++) {
            const GrFvf fvf = bits | (sets ? GR_FVF_TEXCOORDS(sets) : 0);
            if (fvf & GR_FVF_TANGENT_FRAME && fvf & (GR_FVF_NORMAL | GR_FVF_TANGENT | GR_FVF_BITANGENT))
                continue;
            D3DVERTEXELEMENT9 elements[DX_FVF_MAX_ELEMENTS];
            const u32 count = DxFvfGetElements(DxFvfFromGr(fvf), elements);
            auto offset = [&](u8 usage, u8 index) {
                for (u32 i = 0; i + 1 < count; i++)
                    if (elements[i].Usage == usage && elements[i].UsageIndex == index)
                        return u32{elements[i].Offset};
                return ~0u;
            };
            for (const auto & component : COMPONENTS)
                if (fvf & component.bit)
                    EXPECT_EQ(offset(component.usage, 0), GrFvfGetStride(fvf & (component.bit - 1)))
                        << std::hex << fvf;
            for (u32 i = 0; i < sets; i++)
                EXPECT_EQ(offset(D3DDECLUSAGE_TEXCOORD, static_cast<u8>(i)),
                          GrFvfGetStride(fvf & ((0x100u << i) - 1)))
                    << std::hex << fvf;
        }
    }
}

TEST(Dx9Chips, TablesListKnownFaults) {
    const u64 newest = DxDriverVersion(32, 0, 0, 0);
    const struct {
        u32 vendor, device;
        u64 version;
        u32 flags;
        u32 vertexClass, pixelClass;
        const char16_t * name;
    } CASES[] = {
        {0x10DE, 0x0322, DxDriverVersion(6, 14, 10, 5670),
         DX_COMPAT_NO_HAZE | DX_COMPAT_NO_MULTISAMPLE | DX_COMPAT_OLD_DRIVER | 0x1000000, 0, 1, u"nvidia"},
        {0x10DE, 0x0322, DxDriverVersion(6, 14, 10, 5673), DX_COMPAT_OLD_DRIVER | 0x1000000, 0, 1, u"nvidia"},
        {0x10DE, 0x0324, newest, 0x1000000, 0, 1, u"nvidia"},
        {0x10DE, 0x2684, newest, 0x1000000, 2, 2, u"nvidia"},
        {0x1002, 0x4337, newest, 0, 2, 2, u"ati"},  // the first matching row applies
        {0x1002, 0x4237, newest, DX_COMPAT_NO_ANISOTROPY, 1, 0, u"ati"},
        {0x8086, 0x2772, newest,
         0x80 | DX_COMPAT_ASSUME_VERTEX_SHADERS | DX_COMPAT_DISABLE_HARDWARE_VERTEX_PROCESSING |
             DX_COMPAT_64_MB,
         1, 1, u"intel"},
        {0x1234, 0x5678, newest, 0, 2, 2, u""},
    };
    for (const auto & row : CASES) {
        const DxChip chip = DxChipFind(row.vendor, row.device, row.version);
        EXPECT_EQ(chip.compatFlags, row.flags) << std::hex << row.vendor << ' ' << row.device;
        EXPECT_EQ(chip.vertexClass, row.vertexClass) << std::hex << row.device;
        EXPECT_EQ(chip.pixelClass, row.pixelClass) << std::hex << row.device;
        EXPECT_EQ(std::u16string(chip.vendorName), row.name);
    }
}

// The capabilities for the core are derived from those that the adapter reports.
TEST(Dx9Adapters, CapabilitiesMatchTheAdaptersReport) {
    auto reportCaps = [](auto change) {
        DeviceRecordStart();
        change(DeviceRecordGetAdapter());
        FakeCore core;
        Commands commands;
        u32 reported = 0;
        DdiCmdAdapter * adapter = commands.Add<DdiCmdAdapter>();
        adapter->caps = &reported;
        EXPECT_TRUE(DxAcquireDirect3D());  // the last release has deleted the descriptions
        EXPECT_EQ(core.Execute(&commands), DDI_OK);
        DxReleaseDirect3D();
        DeviceRecordStop();
        return reported;
    };
    const u32 shaders = GR_CAP_VERTEX_SHADERS | GR_CAP_VERTEX_SHADER_1_1;
    EXPECT_EQ(reportCaps([](auto &) {}) & shaders, shaders);
    EXPECT_FALSE(reportCaps([](auto & a) { a.caps.PixelShaderVersion = 0; }) & shaders)
        << "never without pixel shaders";
    EXPECT_FALSE(reportCaps([](auto & a) { a.caps.MaxAnisotropy = 2; }) & GR_CAP_ANISOTROPY_4);
    const u32 anisotropicCaps = reportCaps([](auto & a) { a.caps.MaxAnisotropy = 8; });
    EXPECT_EQ(anisotropicCaps & (GR_CAP_ANISOTROPY_8 | GR_CAP_ANISOTROPY_16), u32{GR_CAP_ANISOTROPY_8});
    EXPECT_FALSE(reportCaps([](auto & a) { a.caps.TextureCaps = D3DPTEXTURECAPS_POW2; }) &
                 GR_CAP_ANY_TEXTURE_SIZE);
}
