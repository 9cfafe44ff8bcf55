find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
enable_testing()

# The tests' own code is not what is shipped or timed, and optimising it takes longer than running it.
set(test_options -O0)

# The main function of every test program, with the headers that all of them need compiled once.
add_library(qor_test_main OBJECT tests/support/main.cpp)
target_compile_options(qor_test_main PUBLIC ${test_options})
target_include_directories(qor_test_main PUBLIC ${PROJECT_SOURCE_DIR})
target_link_libraries(qor_test_main PUBLIC GTest::gmock)
target_precompile_headers(qor_test_main PRIVATE ${QOR_STANDARD_HEADERS} <gmock/gmock.h>)

# What several test programs share: scripted devices and hosts. A program takes what it uses.
file(GLOB support CONFIGURE_DEPENDS tests/support/*.cpp)
list(FILTER support EXCLUDE REGEX "/main.cpp$")
add_library(qor_test_support STATIC ${support})
target_compile_options(qor_test_support PRIVATE ${test_options})
target_include_directories(qor_test_support PUBLIC ${PROJECT_SOURCE_DIR})
target_link_libraries(qor_test_support PUBLIC GTest::gmock PRIVATE LibXml2::LibXml2)
target_precompile_headers(qor_test_support REUSE_FROM qor_test_main)

add_custom_target(tests)

# Makes the program test_FOLDER from tests/FOLDER/*.cpp, linked with the storey and all below it.
function(qor_test_program folder storey)
  file(GLOB sources CONFIGURE_DEPENDS tests/${folder}/*.cpp)
  add_executable(test_${folder} ${sources})
  # As libraries are compiled, or their precompiled headers wouldn't fit.
  set_target_properties(test_${folder} PROPERTIES POSITION_INDEPENDENT_CODE OFF)
  target_compile_options(test_${folder} PRIVATE -fPIC)
  target_link_libraries(test_${folder} PRIVATE qor_test_main qor_test_support qor_${storey})
  target_precompile_headers(test_${folder} REUSE_FROM qor_test_main)
  add_dependencies(tests test_${folder})
endfunction()

# qor_test(FOLDER STOREY [SHARDS N])
# Makes that program a test. A long one is run as N processes side by side.
function(qor_test folder storey)
  cmake_parse_arguments(ARG "" "SHARDS" "" ${ARGN})
  qor_test_program(${folder} ${storey})
  if(NOT ARG_SHARDS)
    add_test(NAME ${folder} COMMAND test_${folder})
    return()
  endif()
  foreach(shard RANGE 1 ${ARG_SHARDS})
    math(EXPR index "${shard} - 1")
    add_test(NAME ${folder}.${shard} COMMAND test_${folder})
    set_tests_properties(${folder}.${shard} PROPERTIES
                         ENVIRONMENT "GTEST_TOTAL_SHARDS=${ARG_SHARDS};GTEST_SHARD_INDEX=${index}")
  endforeach()
endfunction()

# The module as the application sees it: each file of tests/node/ is a process of its own.
if(TARGET qor_native)
  add_dependencies(tests qor_native qor-console)
  get_filename_component(build ${PROJECT_BINARY_DIR} NAME)
  file(GLOB scripts CONFIGURE_DEPENDS tests/node/*.test.js)
  foreach(script ${scripts})
    get_filename_component(name ${script} NAME_WE)
    add_test(NAME node.${name} COMMAND node --test ${script} WORKING_DIRECTORY ${PROJECT_SOURCE_DIR})
    set_tests_properties(node.${name} PROPERTIES ENVIRONMENT QOR_BUILD=${build})
  endforeach()
endif()

get_property(storeys GLOBAL PROPERTY QOR_STOREYS)
file(CONFIGURE OUTPUT storeys.cmake CONTENT "${storeys}")
add_test(NAME storeys COMMAND ${CMAKE_COMMAND} -DTABLE=${PROJECT_BINARY_DIR}/storeys.cmake
                              -P tests/storeys.cmake WORKING_DIRECTORY ${PROJECT_SOURCE_DIR})

# bench/NAME.cpp becomes the program bench_NAME.
add_custom_target(benches)
if(NOT QOR_SANITIZE)
  file(GLOB sources CONFIGURE_DEPENDS bench/*.cpp)
  foreach(source ${sources})
    get_filename_component(name ${source} NAME_WE)
    add_executable(bench_${name} ${source})
    target_link_libraries(bench_${name} PRIVATE qor_test_support qor_module benchmark::benchmark)
    add_dependencies(benches bench_${name})
  endforeach()
endif()
if(TARGET qor_native)
  # What bench/echo.js measures the module against.
  node_addon(bench_bare_echo bench/echo/bare.cpp PkgConfig::JSONCPP)
  add_dependencies(benches bench_bare_echo)
endif()
