#pragma once

// Whether we run in a phone's shell: it shows one program at a time, over the whole screen, and switches and closes
// them itself.
bool isInPhoneShell();
