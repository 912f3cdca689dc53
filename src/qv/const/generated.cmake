# Converts the CSV files in each table's folder to rows for `#include <table/NAME.inc>`.
file(GLOB tables CONFIGURE_DEPENDS LIST_DIRECTORIES true src/${layer}/${folder}/*)
foreach(table_folder ${tables})
  file(GLOB rows CONFIGURE_DEPENDS ${table_folder}/*.csv)
  if(rows)
    get_filename_component(table_name ${table_folder} NAME)
    set(table_rows ${CMAKE_BINARY_DIR}/rows/table/${table_name}.inc)
    add_custom_command(
      OUTPUT ${table_rows}
      COMMAND table src/${layer}/${folder}/${table_name} ${table_rows}
      DEPENDS table ${rows}
      WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
      COMMENT "Reading the rows of ${table_name}"
      VERBATIM)
    target_sources(${name} PRIVATE ${table_rows})
  endif()
endforeach()
file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/rows/table)
target_include_directories(${name} PRIVATE ${CMAKE_BINARY_DIR}/rows)
