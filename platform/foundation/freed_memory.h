#pragma once

// The heap keeps what large pictures have used, for each thread that ever had one. This hands it back to the system. It
// takes milliseconds: not for the main thread.
void giveBackFreedMemory();
