# The program that takes part in runs over partitions. The library looks for it in its own folder, under this name.
add_executable(worker worker/main.cpp)
target_link_libraries(worker PRIVATE qiroframework)
set_target_properties(worker PROPERTIES OUTPUT_NAME svc.exe RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/lib)
qiro_finds_libraries_beside_it(worker)
install(TARGETS worker RUNTIME DESTINATION ${CMAKE_INSTALL_LIBDIR}/qiro)
