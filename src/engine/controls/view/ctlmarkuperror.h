// ctlmarkuperror.h - log messages for errors in marked-up texts.
#pragma once
#include "host/types.h"

enum MarkupError : u32 {
    MARKUP_HEX_DIGITS,
    MARKUP_PAIR_BEGIN,
    MARKUP_PAIR_SHORT,
    MARKUP_PAIR_COMMA,
    MARKUP_PAIR_END,
    MARKUP_SIDE_NAME,
    MARKUP_PAIR_VALUE,
    MARKUP_COLOR_VALUE,
    MARKUP_NUMBER_VALUE,
    MARKUP_NUMBER_SEPARATOR,
    MARKUP_PARAM_TWICE,
    MARKUP_PARAM_NAME,
    MARKUP_IMAGE_TWICE,
    MARKUP_IMAGE_INDEX,
    MARKUP_IMAGE_NONE,
    MARKUP_IMAGE_FILE,
    MARKUP_IMAGE_VIEW,
    MARKUP_IMAGE_SIZE,
    MARKUP_IMAGE_EMPTY,
    MARKUP_TAG_NAME,
    MARKUP_ERROR_COUNT,
};
constexpr const char16_t * MARKUP_ERROR_TEXTS[MARKUP_ERROR_COUNT] = {
    u"CtlTextMl::ConvertParamUnsigned() ERROR: A non-hex character was found in some text that should be a "
    u"set of six hex digits. Both upper and lower case letters are accepted. Example of a correct number: "
    u"\"#32F00d\".",
    u"CtlTextMl::ConvertParamCoordinateFloat() ERROR: Coordinates must begin with a left parenthesis. "
    u"Example: \"(200, 100)\"",
    u"CtlTextMl::ConvertParamCoordinateFloat() ERROR: 2 dimensions were expected, but fewer could be parsed "
    u"out.",
    u"CtlTextMl::ConvertParamCoordinateFloat() ERROR: A dimension delimeter was expected, but could not be "
    u"found.",
    u"CtlTextMl::ConvertParamCoordinateFloat() ERROR: 2 dimensions were expected, but the coordinate's end "
    u"was not found after 2 dimensions were parsed out.",
    u"CtlTextMl::ConvertParamSeries() ERROR: Unknown alignment name detected.",
    u"CtlTextMl::ConvertParamSeries() ERROR: Invalid coordinate format detected.",
    u"CtlTextMl::ConvertParamSeries() ERROR: Invalid color detected.",
    u"CtlTextMl::ConvertParamSeries() ERROR: Invalid unsigned integer detected.",
    u"CtlTextMl::ConvertParamUnsigned() WARNING: An unexpected digit separator was found inside of text for "
    u"an unsigned integer. If this is because of a numerical substitution being made during text decoding, "
    u"please use \"[nosep]\" to remove these digit serperators.",
    u"CtlTextMl::ConvertParamSeries() WARNING: Redundant tag parameter found and ignored. Full",
    u"CtlTextMl::ConvertParamSeries() ERROR: Invalid parameter name detected.",
    u"CtlTextMl::MarkupTagImage() WARNING: It does not make sense to specify both an image index and a file "
    u"ID. Only one will be used.",
    u"CtlTextMl::MarkupTagImage() ERROR: The image index of an image tag is %u, but only %u image filenames "
    u"have been specified (max image index = %u).",
    u"CtlTextMl::MarkupTagImage() ERROR: Either the image index or file ID of an image tag must be "
    u"specified. Examples: \"img=3\" or \"img fileId=1337\".",
    u"CtlTextMl::MarkupTagImage() ERROR: The image file specified using file ID %u does not exist in this "
    u"client's archive.",
    u"CtlTextMl::MarkupTagImage() WARNING: It does not make sense to specify a view size without also "
    u"specifying the artwork size.",
    u"CtlTextMl::MarkupTagImage() ERROR: The placement size of an image tag must be specified. Example: "
    u"\"size=(32,32)\"",
    u"CtlTextMl::MarkupTagImage() ERROR: All size parameters must have dimensions greater than zero.",
    u"CtlTextMl::Markup() ERROR: Invalid tag name detected.",
};
