/*
 * Compresses a picture with libjpeg and passes the file to a callback in parts. HostJpegEncode
 * connects the library to two structs on its own stack: Output gathers bytes in a buffer for the
 * callback, and Failure turns the library's fatal errors into a jump back to a false result. After
 * such a failure the callback may already have received some parts.
 */
#include "host/media/jpeg.h"
#include <csetjmp>
#include <cstdio>
#include <jpeglib.h>

namespace {

struct Output {  // the library only knows the first member
    jpeg_destination_mgr manager;
    HostJpegWriteProc write;
    void * userData;
    u8 buffer[16384];
};

struct Failure {
    jpeg_error_mgr manager;
    std::jmp_buf returnPoint;
};

void ResetBuffer(Output * output) {
    output->manager.next_output_byte = output->buffer;
    output->manager.free_in_buffer = sizeof output->buffer;
}

Output * GetOutput(j_compress_ptr jpeg) { return reinterpret_cast<Output *>(jpeg->dest); }

void BeginOutput(j_compress_ptr jpeg) { ResetBuffer(GetOutput(jpeg)); }

boolean FlushOutput(j_compress_ptr jpeg) {
    Output * output = GetOutput(jpeg);
    // The library expects the whole buffer to be taken here, whatever free_in_buffer says at this
    // moment.
    output->write(output->userData, output->buffer, sizeof output->buffer);
    ResetBuffer(output);
    return TRUE;  // the library continues immediately
}

void FinishOutput(j_compress_ptr jpeg) {
    Output * output = GetOutput(jpeg);
    // Only the filled bytes: with 9152 of 16384 free, the last part has 7232.
    output->write(output->userData, output->buffer, sizeof output->buffer - output->manager.free_in_buffer);
}

// Error handler of the library; must not return.
[[noreturn]] void OnError(j_common_ptr jpeg) {
    std::longjmp(reinterpret_cast<Failure *>(jpeg->err)->returnPoint, 1);
}

void IgnoreMessage(j_common_ptr) {}

}  // namespace

bool HostJpegEncode(const u8 * pixels, Coord2u dims, u32 quality, HostJpegWriteProc write, void * userData) {
    jpeg_compress_struct jpeg = {};
    Failure failure = {};
    Output output;
    output.manager = {};
    output.manager.init_destination = BeginOutput;
    output.manager.empty_output_buffer = FlushOutput;
    output.manager.term_destination = FinishOutput;
    output.write = write;
    output.userData = userData;

    jpeg.err = jpeg_std_error(&failure.manager);
    failure.manager.error_exit = OnError;
    failure.manager.output_message = IgnoreMessage;
    if (setjmp(failure.returnPoint)) {  // safe, because no object with a destructor is skipped
        jpeg_destroy_compress(&jpeg);
        return false;
    }
    jpeg_create_compress(&jpeg);
    // Must follow jpeg_create_compress, which clears dest with the rest of the struct.
    jpeg.dest = &output.manager;
    jpeg.image_width = dims.x;
    jpeg.image_height = dims.y;
    jpeg.input_components = 4;
    jpeg.in_color_space = JCS_EXT_BGRX;
    // Derives the defaults from in_color_space, which must be set before.
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, static_cast<int>(quality), TRUE);
    jpeg_start_compress(&jpeg, TRUE);
    while (jpeg.next_scanline < jpeg.image_height) {
        // usize keeps the offset in large images from overflowing 32 bits.
        JSAMPROW row = const_cast<u8 *>(pixels) + usize{jpeg.next_scanline} * dims.x * 4;
        jpeg_write_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    return true;
}
