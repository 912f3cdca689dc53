target_sources(bench.engine PRIVATE tests/testlib/devicerecord.cpp) # a device that draws nothing
pkg_check_modules(PIXMAN REQUIRED IMPORTED_TARGET pixman-1)
pkg_check_modules(PANGO REQUIRED IMPORTED_TARGET pangocairo)
pkg_check_modules(ICU REQUIRED IMPORTED_TARGET icu-i18n)
target_link_libraries(bench.engine PRIVATE
  PkgConfig::PIXMAN PkgConfig::PANGO PkgConfig::ICU PkgConfig::HOST yuv squish lz4 mp3lame mpg123)
