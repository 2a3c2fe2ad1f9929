// The calling thread's name, for the log, `top` and debuggers; the latter two show 15 letters of
// it. Without one a thread bears that of its maker. Not for the main thread: that is the process's.
#pragma once

void nameThisThread(const char* name);
