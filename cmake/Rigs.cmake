# The system's own USB and Bluetooth hosts are tested behind rigs, which play the kernel and BlueZ.
pkg_check_modules(UMOCKDEV REQUIRED IMPORTED_TARGET umockdev-1.0)

# A rig is never sanitized, so it takes from the platform the one file that its devices need.
foreach(rig usb_rig bluez_rig)
  add_executable(${rig} tests/rigs/${rig}.cpp src/platform/Clock.cpp)
  target_include_directories(${rig} PRIVATE ${PROJECT_SOURCE_DIR})
  target_compile_options(${rig} PRIVATE ${test_options} -fno-sanitize=all)
  target_link_options(${rig} PRIVATE -fno-sanitize=all)
  add_dependencies(tests ${rig})
endforeach()
target_link_libraries(usb_rig PRIVATE PkgConfig::UMOCKDEV Threads::Threads)
target_link_libraries(bluez_rig PRIVATE PkgConfig::HARDWARE)

add_executable(bench_bluez bench/bluez/crowd.cpp)
target_link_libraries(bench_bluez PRIVATE qor_platform)
add_dependencies(benches bench_bluez bluez_rig)

qor_test_program(hardware platform)
add_test(NAME hardware.usb COMMAND usb_rig $<TARGET_FILE:test_hardware> --gtest_filter=Usb*)
add_test(NAME hardware.bluetooth
         COMMAND bluez_rig $<TARGET_FILE:test_hardware> --gtest_filter=Bluetooth*)

if(TARGET qor_native)
  node_addon(hardware_in_node tests/hardware/node/addon.cpp qor_platform GTest::gmock)
  target_sources(hardware_in_node PRIVATE tests/hardware/usb_test.cpp)
  target_compile_options(hardware_in_node PRIVATE ${test_options})
  add_dependencies(tests hardware_in_node)
  add_test(NAME hardware.usb_in_node
           COMMAND usb_rig node -e
                   "process.exitCode = require('$<TARGET_FILE:hardware_in_node>')('*StreamsInOrder*')")

  set(collect node ${PROJECT_SOURCE_DIR}/tests/hardware/node/collect.js)
  add_test(NAME hardware.hid_device COMMAND usb_rig ${collect} newer-hid)
  add_test(NAME hardware.bulk_device COMMAND usb_rig ${collect} newer-bulk)
  # The module searches USB too, so both rigs stand around it.
  add_test(NAME hardware.wireless_device COMMAND usb_rig $<TARGET_FILE:bluez_rig> ${collect} wireless)
  set_tests_properties(hardware.hid_device hardware.bulk_device hardware.wireless_device
                       PROPERTIES ENVIRONMENT QOR_BUILD=${build})
endif()
