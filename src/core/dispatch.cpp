// The dispatched functions: for each a table of its five implementations and a stub that jumps to the chosen
// one. Both have sections of their own, so that the linker can leave out what a program doesn't call.
//
// A stub must pass on every argument, whatever the signature. A jump through registers that carry no argument
// in either calling convention does that, without a frame and without knowing the signature.

#ifdef _WIN32
#define TABLE_SECTION(name) ".section .rdata,\"dr\"\n"
#define CODE_SECTION(name) ".text\n"
#define FUNCTION_TYPE(name) ".def " #name "; .scl 2; .type 32; .endef\n"
#define FUNCTION_SIZE(name)
#else
#define TABLE_SECTION(name) ".section .data.rel.ro." #name ",\"aw\"\n"
#define CODE_SECTION(name) ".section .text." #name ",\"ax\"\n"
// Without its type an export's address, taken by a host that isn't position-independent, would lead to data.
#define FUNCTION_TYPE(name) ".type " #name ", @function\n"
#define FUNCTION_SIZE(name) ".size " #name ", . - " #name "\n"
#endif

// clang-format off
#define STUB(name, go)                                                                                       \
    asm(TABLE_SECTION(name)                                                                                  \
        ".balign 8\n"                                                                                        \
        #name "_table:\n"                                                                                    \
        ".quad mx_" #name ", m7_" #name ", u8_" #name ", y8_" #name ", e9_" #name "\n"                       \
        CODE_SECTION(name)                                                                                   \
        ".balign 16\n"                                                                                       \
        ".globl " #name "\n"                                                                                 \
        FUNCTION_TYPE(name)                                                                                  \
        #name ":\n"                                                                                          \
        "movslq gDispatchLevel(%rip), %rax\n"                                                                \
        "leaq " #name "_table(%rip), %r11\n"                                                                 \
        go                                                                                                   \
        FUNCTION_SIZE(name)                                                                                  \
        ".text\n");
// clang-format on

// Levels have pointers to their entry points...
#define PLAIN(name)
#define DISPATCHED(name) STUB(name, "movq (%r11,%rax,8), %r11\njmp *(%r11)\n")
#include "core/exports.inc"

// ... but the functions for the library's own code themselves.
#ifndef ONLY_EXPORTS
#define INTERNAL(name)                                                                                       \
    asm(".hidden " #name "\n");                                                                              \
    STUB(name, "jmp *(%r11,%rax,8)\n")
#include "core/internals.inc"
#endif
