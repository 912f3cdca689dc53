#include "qv/const/constemb.h"
#include "base/rtl/product.h"

struct ConstTextRow {
    u32 text;
    const char * english;
};

static constexpr ConstTextRow TEXTS[] = {
    {CONST_TEXT_STILL_RUNNING,
     PRODUCT_NAME " is still running and does not end. Please end it, or restart the machine."},
    {27, PRODUCT_NAME},
    {28, "&Location"},
    {29, "&Folders"},
    {30, "Select installation folder"},
    {31, "Invalid folder name"},
    {32, "Error: unable to create folder."},
    {33, "OK"},
    {34, "Cancel"},
    {35, "C:\\Program Files"},
    {36, PRODUCT_NAME " Web Site"},
    {37, PRODUCT_NAME " Support Web Site"},
    {38, PRODUCT_HOME "/"},
    {39, PRODUCT_HOME "/support/support.html"},
    {40, "The location you've chosen to install " PRODUCT_NAME
         " is on a disk that doesn't have enough free space.\n"
         "    Required:  %u MB\n    Available: %u MB\n\n"
         "Please choose an alternate location or free additional disk space to proceed with installation."},
    {41, "Uninstall Successful"},
    {CONST_TEXT_PRODUCT, PRODUCT_NAME},
    {CONST_TEXT_YES, "Yes"},
    {CONST_TEXT_NO, "No"},
    {CONST_TEXT_OK, "OK"},
    {CONST_TEXT_CONTINUE, "Do you want to continue?"},
    {CONST_TEXT_VIDEO_CARD, PRODUCT_NAME
     " has detected that your System\u2019s Video Card is an unsupported hardware device. Please be "
     "certain "
     "that your Video Card meets the minimum system requirements to play " PRODUCT_NAME " as intended."},
    {CONST_TEXT_DRIVER_ERROR,
     PRODUCT_NAME " has encountered an unrecoverable graphics driver error and must terminate.\n\n"
                  "Clicking on the URL below will open a web page with more information."},
    {CONST_TEXT_NO_DISPLAY,
     "Unable to initialize 3D output. Please verify that you have installed DirectX 8 and an "
     "updated video driver.\n\nClick the URL below to open a web page with more information."},
    {CONST_TEXT_NO_DISPLAY_MODE, PRODUCT_NAME " has found no way to show pictures on this display."},
};

const char * ConstTextEmbGet(u32 text) {
    for (const ConstTextRow & row : TEXTS)
        if (row.text == text) return row.english;
    return "";
}
