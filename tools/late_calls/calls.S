// For each function of the late libraries, one of the same name that goes on to the real one. The way there is looked up
// by find_late_call() when it is first needed; arguments pass through untouched.

    .data
    .balign 8
    .globl late_calls
    .hidden late_calls
late_calls:

#if defined(__x86_64__)

    .macro late_call name
    .text
    .globl \name
    .hidden \name
    .type \name, %function
\name:
    jmp *late_calls+8*\@(%rip)
1:  pushq $\@
    jmp find
    .data
    .quad 1b
    .endm

    .text
find:
    pushq %rbp
    movq %rsp, %rbp
    pushq %rax
    pushq %rdi
    pushq %rsi
    pushq %rdx
    pushq %rcx
    pushq %r8
    pushq %r9
    pushq %r10
    subq $128, %rsp
    andq $-16, %rsp
    movaps %xmm0, (%rsp)
    movaps %xmm1, 16(%rsp)
    movaps %xmm2, 32(%rsp)
    movaps %xmm3, 48(%rsp)
    movaps %xmm4, 64(%rsp)
    movaps %xmm5, 80(%rsp)
    movaps %xmm6, 96(%rsp)
    movaps %xmm7, 112(%rsp)
    movq 8(%rbp), %rdi
    call find_late_call
    movq %rax, %r11
    movaps (%rsp), %xmm0
    movaps 16(%rsp), %xmm1
    movaps 32(%rsp), %xmm2
    movaps 48(%rsp), %xmm3
    movaps 64(%rsp), %xmm4
    movaps 80(%rsp), %xmm5
    movaps 96(%rsp), %xmm6
    movaps 112(%rsp), %xmm7
    leaq -64(%rbp), %rsp
    popq %r10
    popq %r9
    popq %r8
    popq %rcx
    popq %rdx
    popq %rsi
    popq %rdi
    popq %rax
    popq %rbp
    addq $8, %rsp
    jmp *%r11

#elif defined(__aarch64__)

    .macro late_call name
    .text
    .globl \name
    .hidden \name
    .type \name, %function
\name:
    adrp x16, late_calls+8*\@
    ldr x16, [x16, :lo12:late_calls+8*\@]
    br x16
1:  mov w17, #\@
    b find
    .data
    .quad 1b
    .endm

    .text
find:
    stp x29, x30, [sp, -16]!
    mov x29, sp
    stp x0, x1, [sp, -16]!
    stp x2, x3, [sp, -16]!
    stp x4, x5, [sp, -16]!
    stp x6, x7, [sp, -16]!
    stp x8, x9, [sp, -16]!
    stp q0, q1, [sp, -32]!
    stp q2, q3, [sp, -32]!
    stp q4, q5, [sp, -32]!
    stp q6, q7, [sp, -32]!
    mov x0, x17
    bl find_late_call
    mov x16, x0
    ldp q6, q7, [sp], 32
    ldp q4, q5, [sp], 32
    ldp q2, q3, [sp], 32
    ldp q0, q1, [sp], 32
    ldp x8, x9, [sp], 16
    ldp x6, x7, [sp], 16
    ldp x4, x5, [sp], 16
    ldp x2, x3, [sp], 16
    ldp x0, x1, [sp], 16
    ldp x29, x30, [sp], 16
    br x16

#endif

#define LATE_CALL(name) late_call name
#include "late_calls.inc"

    .section .note.GNU-stack, "", %progbits
