/*
 * Ties texture objects to the data they own together, and counts the copies made of it.
 */
#include "engine/gr/tex/grtex.h"

u32 g_grTextureCopies;

void GrTextureCountCopy() { ++g_grTextureCopies; }

GrTexture::GrTexture(GrTextureData * data, GrTextureAccess access) : m_data(data) {
    data->AddOwner(this, access);
}

GrTexture::~GrTexture() {
    if (m_release) m_release(this, m_user);
    m_data->RemoveOwner(this);
}

void GrTexture::SetData(GrTextureData * data, GrTextureAccess access) {
    // The new reference comes first, so passing the present data again cannot release it in
    // between.
    data->AddOwner(this, access);
    std::exchange(m_data, data)->RemoveOwner(this);
}

GrTexture * GrTextureFromHandle(HGrTexture handle) {
    auto * texture = HandleGetObject<GrTexture>(handle, GrTexture::ACCESS_KEY);
    VERIFY(texture);
    return texture;
}
