// wheels.h - what turns behind the shop's pages.
#pragma once

void WheelsWrite();
