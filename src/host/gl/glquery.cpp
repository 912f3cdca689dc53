// Occlusion queries, for software rendering only: there they save much work. A GPU finishes the draws before the
// result would arrive.
#include "host/gl/gldevice.h"

class GlQuery final : public IDirect3DQuery9, public DeviceObject {
public:
    explicit GlQuery(GlDevice * device)
        : DeviceObject(device, DeviceObjectKind::Query, D3DPOOL_MANAGED), m_device(device) {}
    u32 Release() override { return RemoveReference(); }

    HRESULT Issue(u32 flags) override {
        m_device->m_context.EnsureCurrent();
        if (!native[NATIVE_OBJECT_ID])
            glGenQueries(1, &native[NATIVE_OBJECT_ID]);  // new, or lost with its context
        if (flags & D3DISSUE_BEGIN) glBeginQuery(GL_SAMPLES_PASSED, native[NATIVE_OBJECT_ID]);
        if (flags & D3DISSUE_END) glEndQuery(GL_SAMPLES_PASSED);
        return D3D_OK;
    }
    HRESULT GetData(u32 * visiblePixelCount) override {
        if (!native[NATIVE_OBJECT_ID]) return D3DERR_DEVICELOST;
        m_device->m_context.EnsureCurrent();
        GLuint isAvailable = 0;
        glGetQueryObjectuiv(native[NATIVE_OBJECT_ID], GL_QUERY_RESULT_AVAILABLE, &isAvailable);
        if (!isAvailable) return S_FALSE;
        glGetQueryObjectuiv(native[NATIVE_OBJECT_ID], GL_QUERY_RESULT, visiblePixelCount);
        return D3D_OK;
    }

private:
    GlDevice * m_device;
};

HRESULT GlDevice::CreateQuery(u32 type, IDirect3DQuery9 ** query) {
    *query = nullptr;
    // A GPU finishes the draws before the result would arrive, so queries would save nothing.
    if (m_hasGpu || type != D3DQUERYTYPE_OCCLUSION) return D3DERR_NOTAVAILABLE;
    *query = new GlQuery(this);
    return D3D_OK;
}
