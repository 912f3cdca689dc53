target_link_libraries(bench.host PRIVATE PkgConfig::HOST)
