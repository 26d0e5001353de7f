# Lets the generator make the C++ code of the schemas' types in `folder`, and gives the list of the
# source files. Every type that isn't nested in another one has files of its name. The generator leaves
# those alone that wouldn't change.
function(types_from_schemas result folder)
  set(released ${PROJECT_SOURCE_DIR}/types/released)
  list(TRANSFORM ARGN PREPEND ${PROJECT_SOURCE_DIR}/ OUTPUT_VARIABLE schemas)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${schemas})  # for new types
  set(files)
  foreach(schema IN LISTS schemas)
    get_filename_component(name ${schema} NAME)
    list(APPEND files types/${name})
    file(STRINGS ${schema} heads REGEX "^(base|entity|enum|value)[ \t]")
    foreach(head IN LISTS heads)
      if(head MATCHES "^[a-z]+[ \t]+([A-Za-z0-9]+)::([A-Za-z0-9]+)([ \t]|$)")
        list(APPEND files ${CMAKE_MATCH_1}/${CMAKE_MATCH_2})
      endif()
    endforeach()
  endforeach()

  file(MAKE_DIRECTORY ${folder})
  list(TRANSFORM files PREPEND ${folder}/)
  list(TRANSFORM files APPEND .h OUTPUT_VARIABLE headers)
  list(APPEND headers ${folder}/types/all.h)
  list(TRANSFORM files APPEND .cpp)
  # Those of a type that has gone would still be found, and installed.
  file(GLOB_RECURSE former ${folder}/*.h ${folder}/*.cpp)
  list(REMOVE_ITEM former ${files} ${headers})
  if(former)
    file(REMOVE ${former})
  endif()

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

# A word for all that schemas and C++ files say: it changes with any of it, but not with comments. The
# next build after an edit has the new one.
function(digest_of result)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${ARGN})
  set(said)
  foreach(file IN LISTS ARGN)
    file(READ ${file} text)
    string(REGEX REPLACE "(//|# )[^\n]*|/\\*[^*]*\\*/" "" text "${text}")
    string(REGEX REPLACE "[ \n]+" " " text "${text}")
    string(STRIP "${text}" text)  # what a comment at the top has left
    string(APPEND said "${text}")
  endforeach()
  string(SHA256 said "${said}")
  string(SUBSTRING ${said} 0 8 said)
  set(${result} ${said} PARENT_SCOPE)
endfunction()
