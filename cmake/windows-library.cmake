# Links OBJECTS to ZELTO.dll and its import library. The only library it needs is the C runtime that is part of
# Windows.

# An export's ordinal is its place in the list.
set(EXPORT_LIST ${PROJECT_SOURCE_DIR}/src/core/exports.inc)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${EXPORT_LIST})
file(STRINGS ${EXPORT_LIST} exports REGEX "^[A-Z]+\\(")
set(definitions "EXPORTS\n")
set(ordinal 0)
foreach(export IN LISTS exports)
    math(EXPR ordinal "${ordinal} + 1")
    string(REGEX REPLACE ".*\\((.+)\\)" "\\1 @${ordinal}\n" definition ${export})
    string(APPEND definitions ${definition})
endforeach()
file(GENERATE OUTPUT ZELTO.def CONTENT "${definitions}")

# The compiler's import library offers these functions only as data.
file(GENERATE OUTPUT math.def CONTENT "LIBRARY msvcrt.dll\nEXPORTS\nsin\ncos\nfloor\nceil\n")
add_custom_command(OUTPUT libmath.a DEPENDS ${PROJECT_BINARY_DIR}/math.def
    COMMAND ${CMAKE_DLLTOOL} -d math.def -l libmath.a)

# There is no start-up code that would run constructors. Their list is empty if it holds only its two end marks.
file(GENERATE OUTPUT no-constructors.ld CONTENT
    "ASSERT(__DTOR_LIST__ - __CTOR_LIST__ == 16, \"A static object has a constructor, which would never run\")\n")

# Windows aligns the stack to 16 bytes, yet some versions of GCC save AVX registers there as if it were 32.
target_compile_options(zelto_e9 PRIVATE -Wa,-muse-unaligned-vector-move)

add_library(zelto SHARED ${OBJECTS} ${PROJECT_BINARY_DIR}/ZELTO.def ${PROJECT_BINARY_DIR}/libmath.a)
add_library(zelto_shared ALIAS zelto)
set_target_properties(zelto PROPERTIES PREFIX "" OUTPUT_NAME ZELTO)
target_link_options(zelto PRIVATE -nostdlib -Wl,-e,DllMain,--no-insert-timestamp)
target_link_libraries(zelto PRIVATE ${PROJECT_BINARY_DIR}/no-constructors.ld ${PROJECT_BINARY_DIR}/libmath.a
    msvcrt gcc)
