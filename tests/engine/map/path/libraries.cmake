target_link_libraries(tests.${name} PRIVATE geos_c)
