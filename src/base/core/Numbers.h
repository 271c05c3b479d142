// Numbers as text, always with a decimal point. The host program may have chosen a locale with
// another one, so nothing in the library calls printf, strtod or their kin for numbers: it goes
// through these functions. They keep no state and are safe from any thread.
#pragma once

#include <cstdarg>

#include "base/core/Types.h"

// As snprintf: writes at most size - 1 characters and the closing 0, returns the full length.
i32 FormatText(char* buffer, size_t size, const char* format, ...) BV_PRINTF(3, 4);
i32 FormatTextV(char* buffer, size_t size, const char* format, va_list arguments) BV_PRINTF(3, 0);

// These skip white space, take an optional sign and then as much of the number as there is. `end`
// receives the first character behind it, or `text` itself when there is no number; the result is
// then 0. Numbers that are too big become the biggest of their type. Only decimal numbers count:
// "nan", "inf" and "0x10" are no numbers (the last one is 0, followed by "x10").
i32 ScanInt(const char* text, const char** end = nullptr);
i64 ScanInt64(const char* text, const char** end = nullptr);
double ScanDouble(const char* text, const char** end = nullptr);
float ScanFloat(const char* text, const char** end = nullptr);

// As sscanf with the conversions %d %u %x %f %lf %n and %%. Returns the number of fields that were
// read (%n does not count), 0 also at the end of the text. The time depends on what is read, not on
// the length of the text, so a long text can be read number by number with "%f%n".
i32 ScanString(const char* text, const char* format, ...) __attribute__((format(scanf, 2, 3)));
