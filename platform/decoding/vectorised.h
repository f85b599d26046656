// VECTORISED in front of a function has it compiled twice, for every processor and for those with AVX2; the right one
// is chosen when the program starts. Put it on the plain function that holds the inner loop (a row, a block): what it
// calls gains only when it is inlined. Pointers that never overlap should be __restrict. Both give the same results.
#pragma once

// Sanitizers aren't ready yet when the choice is made.
#if defined(__x86_64__) && defined(__gnu_linux__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) && \
    !defined(__SANITIZE_THREAD__)
#define VECTORISED __attribute__((target_clones("avx2", "default")))
#else
#define VECTORISED
#endif
