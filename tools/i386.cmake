# Builds 32-bit programs, and runs them in an emulator where the kernel refuses them: it can have been
# built or started without that ability.
set(CMAKE_CXX_FLAGS_INIT "-m32")
execute_process(COMMAND /lib/ld-linux.so.2 --version RESULT_VARIABLE refusal OUTPUT_QUIET ERROR_QUIET)
if(NOT refusal EQUAL 0)
  set(CMAKE_SYSTEM_NAME Linux)
  set(CMAKE_SYSTEM_PROCESSOR i686)
  set(CMAKE_CROSSCOMPILING_EMULATOR qemu-i386)
endif()
