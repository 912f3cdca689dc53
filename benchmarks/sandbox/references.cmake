target_link_libraries(bench.sandbox PRIVATE sandbox.session sandbox.scene)
add_dependencies(bench.sandbox Qv.exe sandbox)
