// The open sessions. Scripts know them by numbers, which are never used again.
#pragma once

#include "partners/libquern.h"
#include "python/objects.h"

PyHandle addSession(VxqSession* session);
void removeSession(VxqSession* session);

// For "O&": the session of a number. Raises ValueError when it is not open.
int toSession(PyObject* number, void* session);
