# Gives the target `peers` this library, for the columns in own_*.hpp. A project elsewhere can take them
# too: they include what they need of it with <>, so that they don't find the files beside them.
get_filename_component(vxlan ${CMAKE_CURRENT_LIST_DIR}/../.. ABSOLUTE)
set(BUILD_TESTING OFF)
add_subdirectory(${vxlan} vxlan EXCLUDE_FROM_ALL)
target_link_libraries(peers PRIVATE Vxlan::Vxlan)
