# The Node-API module, build/PRESET/qor_native.node. Its headers come from the npm packages.
set(packages ${PROJECT_SOURCE_DIR}/node_modules)
if(NOT EXISTS ${packages}/node-addon-api/napi.h)
  message(WARNING "node-addon-api is missing: run script/setup; the module is left out")
  return()
endif()

function(node_addon name source)
  add_library(${name} MODULE ${source})
  set_target_properties(${name} PROPERTIES PREFIX "" SUFFIX ".node")
  target_include_directories(${name} SYSTEM PRIVATE ${packages}/node-addon-api
                                                    ${packages}/node-api-headers/include)
  target_compile_definitions(${name} PRIVATE NAPI_VERSION=8 NODE_ADDON_API_CPP_EXCEPTIONS
                                             NAPI_CPP_EXCEPTIONS)
  target_link_libraries(${name} PRIVATE ${ARGN})
  if(APPLE)
    target_link_options(${name} PRIVATE -undefined dynamic_lookup)
  endif()
endfunction()

node_addon(qor_native Node/Module.cpp qor_module)
# The module exports the libraries' flat functions, also those that it doesn't call itself.
foreach(library qor_document qor_analysis qor_rq7io qor_fenio)
  target_sources(qor_native PRIVATE $<TARGET_OBJECTS:${library}>)
endforeach()
