pkg_check_modules(GLIB REQUIRED IMPORTED_TARGET glib-2.0)
target_link_libraries(bench.base PRIVATE z deflate crypto gmp sqlite3 uv PkgConfig::GLIB)
