# Columns of this library for the suite that measures what users would pick instead of it:
#     cmake -S ../shared/peers -B build/peers -DOWN=$PWD/bench/peers && cmake --build build/peers
get_filename_component(vxlan ${CMAKE_CURRENT_LIST_DIR}/../.. ABSOLUTE)
set(BUILD_TESTING OFF)
add_subdirectory(${vxlan} vxlan EXCLUDE_FROM_ALL)
target_link_libraries(peers PRIVATE Vxlan::Vxlan)
