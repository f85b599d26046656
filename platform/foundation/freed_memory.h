#pragma once

// The heap keeps what large pictures have used, for each thread that ever had one. This hands it back to the system. It
// takes milliseconds: not for the main thread.
void giveBackFreedMemory();

// For main(), before there are threads. Each film starts a few dozen, and every heap that they get keeps its largest
// size for good, which the above can't change. Two are enough.
void limitHeaps();
