# The Node-API module, build/PRESET/qor_native.node. Its headers come from the npm packages.
set(packages ${PROJECT_SOURCE_DIR}/node_modules)
if(NOT EXISTS ${packages}/node-addon-api/napi.h)
  message(WARNING "node-addon-api is missing: run script/setup; the module is left out")
  return()
endif()
add_library(qor_native MODULE Node/Module.cpp)
set_target_properties(qor_native PROPERTIES PREFIX "" SUFFIX ".node")
target_include_directories(qor_native SYSTEM PRIVATE ${packages}/node-addon-api
                                                     ${packages}/node-api-headers/include)
target_compile_definitions(qor_native PRIVATE NAPI_VERSION=8 NODE_ADDON_API_CPP_EXCEPTIONS
                                              NAPI_CPP_EXCEPTIONS)
target_link_libraries(qor_native PRIVATE qor_module)
if(APPLE)
  target_link_options(qor_native PRIVATE -undefined dynamic_lookup)
endif()
