#include "engine/gr/tex/grtexdecode.h"
#include "base/os/exe/worker.h"
#include "base/rtl/mem.h"
#include "host/system/thread.h"

GrFilePicture GrFileDecode(HFile file, GrFileDecodeProc decode) {
    GrFilePicture picture;
    const void * data = FileLock(file, &picture.fileBytes);
    decode(data, picture.fileBytes, &picture);
    FileUnlock(file, data);
    return picture;
}

class GrFileDecoding : public WorkQueue {  // of one item, so that pictures do not wait for each other
public:
    GrFileDecoding(HFile file, GrFileDecodeProc decode) : m_file(file), m_decode(decode) {
        perform = [](WorkQueue * queue, WorkItem *) {
            auto * self = static_cast<GrFileDecoding *>(queue);
            self->m_picture = GrFileDecode(self->m_file, self->m_decode);
        };
        notify = [](WorkQueue *, WorkItem *) {};
        destroy = [](WorkQueue * queue) { delete static_cast<GrFileDecoding *>(queue); };
        m_item = WorkPost(this, new (MemAlloc(sizeof(WorkItem), 0)) WorkItem);
    }

    GrFilePicture Take() {
        WorkWait(m_item, HOST_INFINITE);
        const GrFilePicture picture = m_picture;
        WorkRelease(this);
        return picture;
    }

private:
    HFile m_file;
    GrFileDecodeProc m_decode;
    GrFilePicture m_picture;
    u32 m_item;
};

GrFileDecoding * GrFileDecodingStart(HFile file, GrFileDecodeProc decode) {
    return new GrFileDecoding(file, decode);
}
GrFilePicture GrFileDecodingTake(GrFileDecoding * decoding) { return decoding->Take(); }
