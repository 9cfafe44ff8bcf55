# qor_embed_texts(TARGET NAME PATTERN)
# Writes the text files that match PATTERN into NAME, which TARGET's sources can include: one
# {"file name without extension", "text"} for each. A change to a file configures again.
function(qor_embed_texts target name pattern)
  file(GLOB files CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${pattern})
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${files})
  set(rows "")
  foreach(file ${files})
    get_filename_component(key ${file} NAME_WE)
    file(READ ${file} text)
    string(APPEND rows "{\"${key}\", R\"embedded(${text})embedded\"},\n")
  endforeach()
  # Through a copy, so that nothing is compiled again when no text has changed.
  set(folder ${PROJECT_BINARY_DIR}/embedded)
  file(WRITE ${folder}/${name}.new "${rows}")
  configure_file(${folder}/${name}.new ${folder}/${name} COPYONLY)
  target_include_directories(${target} PRIVATE ${folder})
endfunction()
