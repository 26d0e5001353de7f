# Lets the generator make the C++ code of the schemas' types in `folder`, after it has compared their
# numbers with the released ones, and gives the list of the source files. Every type that isn't nested
# in another one has files of its name. The generator leaves those alone that wouldn't change.
function(types_from_schemas result folder)
  set(imported ${PROJECT_SOURCE_DIR}/types/imported)
  set(released ${PROJECT_SOURCE_DIR}/types/released)
  list(TRANSFORM ARGN PREPEND ${PROJECT_SOURCE_DIR}/ OUTPUT_VARIABLE schemas)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${schemas})  # for new types
  set(files types/imported)
  foreach(schema IN LISTS schemas)
    get_filename_component(name ${schema} NAME)
    list(APPEND files types/${name})
    file(STRINGS ${schema} heads REGEX "^(base|entity|enum|value) ")
    foreach(head IN LISTS heads)
      if(head MATCHES "^[a-z]+ +([A-Za-z0-9]+)::([A-Za-z0-9]+)( |$)")
        list(APPEND files ${CMAKE_MATCH_1}/${CMAKE_MATCH_2})
      endif()
    endforeach()
  endforeach()
  file(MAKE_DIRECTORY ${folder})
  list(TRANSFORM files PREPEND ${folder}/)
  list(TRANSFORM files APPEND .h OUTPUT_VARIABLE headers)
  list(TRANSFORM files APPEND .cpp)
  add_custom_command(
    OUTPUT ${files}
    BYPRODUCTS ${headers}  # so that the same build compiles what includes them
    COMMAND generator records ${released} ${imported} ${schemas} > ${folder}/records
    COMMAND generator emit ${folder} ${imported} ${schemas}
    DEPENDS generator ${released} ${imported} ${schemas}
    COMMENT "Making the types from their schemas")
  set(${result} ${files} PARENT_SCOPE)
endfunction()
