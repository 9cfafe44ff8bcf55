# qor_storey(NAME FOLDERS... [ON STOREYS...] [USES LIBRARIES...] [EXCLUDE FILES...])
# Makes the static library qor_NAME from the sources in its folders. It stands ON storeys that were
# declared before it, and may include only those and what they stand on; tests/storeys.cmake holds
# every file to that. A folder inside another storey's folder belongs to the storey that names it.
function(qor_storey name)
  cmake_parse_arguments(ARG "" "" "ON;USES;EXCLUDE" ${ARGN})
  set(sources)
  foreach(folder ${ARG_UNPARSED_ARGUMENTS})
    file(GLOB_RECURSE found CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR} ${folder}/*.cpp)
    list(APPEND sources ${found})
    set_property(GLOBAL APPEND_STRING PROPERTY QOR_STOREYS "set(storey_of_${folder} ${name})\n")
  endforeach()
  foreach(excluded ${ARG_EXCLUDE})
    list(FILTER sources EXCLUDE REGEX "^${excluded}")
  endforeach()

  add_library(qor_${name} STATIC ${sources})
  target_precompile_headers(qor_${name} REUSE_FROM qor_standard_headers)
  target_include_directories(qor_${name} PUBLIC ${PROJECT_SOURCE_DIR})
  target_link_libraries(qor_${name} PUBLIC ${ARG_USES})

  set(reach ${name})
  foreach(lower ${ARG_ON})
    get_property(its_reach GLOBAL PROPERTY QOR_REACH_${lower})
    if(NOT its_reach)
      message(FATAL_ERROR "The storey ${name} stands on ${lower}, which is not below it")
    endif()
    list(APPEND reach ${its_reach})
    target_link_libraries(qor_${name} PUBLIC qor_${lower})
  endforeach()
  list(REMOVE_DUPLICATES reach)
  set_property(GLOBAL PROPERTY QOR_REACH_${name} ${reach})
  set_property(GLOBAL APPEND_STRING PROPERTY QOR_STOREYS "set(reach_of_${name} ${reach})\n")
endfunction()

# The standard headers that nearly every file needs, compiled once. The `clang` preset does without
# them, so a forgotten include shows there.
set(QOR_STANDARD_HEADERS
    <algorithm> <array> <atomic> <chrono> <cmath> <condition_variable> <deque> <functional> <map>
    <memory> <mutex> <optional> <set> <span> <string> <thread> <unordered_map> <variant> <vector>)
file(CONFIGURE OUTPUT nothing.cpp CONTENT "")
add_library(qor_standard_headers OBJECT ${PROJECT_BINARY_DIR}/nothing.cpp)
target_precompile_headers(qor_standard_headers PRIVATE ${QOR_STANDARD_HEADERS})
