# Lets the generator make the C++ code of the schemas' types in `folder`, and gives the list of the
# source files. Every type that isn't nested in another one has files of its name. The generator leaves
# those alone that wouldn't change.
#
# `digest` is a word for all that the schemas declare: it changes with any of it, but not with comments.
function(types_from_schemas result digest folder)
  set(imported ${PROJECT_SOURCE_DIR}/types/imported)
  set(released ${PROJECT_SOURCE_DIR}/types/released)
  list(TRANSFORM ARGN PREPEND ${PROJECT_SOURCE_DIR}/ OUTPUT_VARIABLE schemas)
  list(PREPEND schemas ${imported})
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${schemas})  # for new types
  set(files)
  set(declared)
  foreach(schema IN LISTS schemas)
    file(READ ${schema} text)
    string(REGEX REPLACE "#[^\n]*" "" text "${text}")
    string(REGEX REPLACE "[ \n]+" " " text "${text}")
    string(APPEND declared "${text}")
    get_filename_component(name ${schema} NAME)
    list(APPEND files types/${name})
    file(STRINGS ${schema} heads REGEX "^(base|entity|enum|value) ")
    foreach(head IN LISTS heads)
      if(head MATCHES "^[a-z]+ +([A-Za-z0-9]+)::([A-Za-z0-9]+)( |$)")
        list(APPEND files ${CMAKE_MATCH_1}/${CMAKE_MATCH_2})
      endif()
    endforeach()
  endforeach()
  string(SHA256 declared "${declared}")
  string(SUBSTRING ${declared} 0 8 declared)
  set(${digest} ${declared} PARENT_SCOPE)

  file(MAKE_DIRECTORY ${folder})
  list(TRANSFORM files PREPEND ${folder}/)
  list(TRANSFORM files APPEND .h OUTPUT_VARIABLE headers)
  list(TRANSFORM files APPEND .cpp)
  # What is wrong with a schema is said by a step with one result, so that it isn't lost behind the
  # names of all the files.
  add_custom_command(
    OUTPUT ${folder}/records
    COMMAND generator check ${released} ${folder}/records ${schemas}
    DEPENDS generator ${released} ${schemas}
    COMMENT "Checking the schemas")
  add_custom_command(
    OUTPUT ${files}
    BYPRODUCTS ${headers}  # so that the same build compiles what includes them
    COMMAND generator emit ${folder} ${schemas}
    DEPENDS ${folder}/records
    COMMENT "Making the types from their schemas")
  set(${result} ${files} PARENT_SCOPE)
endfunction()
