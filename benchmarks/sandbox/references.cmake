target_sources(bench.sandbox PRIVATE tests/testlib/devicerecord.cpp) # a device that only records
target_link_libraries(bench.sandbox PRIVATE sandbox.session sandbox.scene)
add_dependencies(bench.sandbox Qv.exe sandbox)
