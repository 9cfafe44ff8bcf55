# Fails with the name of every file that includes from a storey that is not below its own.
# Run from the project's root; TABLE is the file in which the build has listed the storeys.
cmake_minimum_required(VERSION 3.21)
include(${TABLE})

# The storey of the innermost folder around `path` that has one.
function(find_storey path result)
  while(path AND NOT DEFINED storey_of_${path})
    get_filename_component(path ${path} DIRECTORY)
  endwhile()
  set(${result} "${storey_of_${path}}" PARENT_SCOPE)
endfunction()

foreach(folder Node src document analysis)
  file(GLOB_RECURSE files RELATIVE ${CMAKE_CURRENT_SOURCE_DIR}
       ${folder}/*.h ${folder}/*.cpp ${folder}/*.inc)
  foreach(file ${files})
    find_storey(${file} own)
    if(NOT own)
      message(SEND_ERROR "${file} belongs to no storey of CMakeLists.txt")
      continue()
    endif()
    file(STRINGS ${file} lines REGEX "^ *# *include *(\"|<(Node|src|document|analysis|tests)/)")
    foreach(line ${lines})
      string(REGEX REPLACE "^[^\"<]*[\"<]([^\">]*).*" "\\1" included "${line}")
      find_storey(${included} other)
      if(included MATCHES "\\.\\./" OR NOT other IN_LIST reach_of_${own})
        message(SEND_ERROR "${file} includes ${included}, which is not below the storey ${own}")
      endif()
    endforeach()
  endforeach()
endforeach()
