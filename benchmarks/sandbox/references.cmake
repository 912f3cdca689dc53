target_link_libraries(bench.sandbox PRIVATE sandbox.game)
add_dependencies(bench.sandbox sandbox.archive)
