// The table of open sessions. Scripts refer to a session by a number, which is never reused.
#pragma once

#include "partners/libquern.h"
#include "python/objects.h"

// Enters `session` into the table and returns its number.
PyHandle addSession(VxqSession* session);
void removeSession(VxqSession* session);

// A converter for the format "O&" that stores the VxqSession* of `number` in `*session`. Raises
// ValueError when no such session is open.
int toSession(PyObject* number, void* session);
