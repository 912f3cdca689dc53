pkg_check_modules(PIXMAN REQUIRED IMPORTED_TARGET pixman-1)
target_link_libraries(bench.engine PRIVATE PkgConfig::PIXMAN PkgConfig::HOST yuv squish lz4)
