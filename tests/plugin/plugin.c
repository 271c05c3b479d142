// A plug-in for tests: it registers a module, and has a few functions under the names of the
// library's own.
#include <stdint.h>
#include <stdlib.h>

typedef void (*Register)(void* (*create)(void*), void* (*call)(void*), const char* name,
                         const char* kind);

static void* Create(void* argument) {
  return calloc(1, 1);
}
static void* Call(void* argument) {
  return argument;
}

void RegisterModules(Register add) {
  add(Create, Call, "TestModule", "Test");
  add(Create, NULL, "OtherTestModule", "Test");
}

static int calls;

int32_t BVDoTrafo(void* trafo, const double* in, double* out) {
  *out = *in + ++calls;
  return 0;
}
uint32_t BVGetTrafoSrcDim(void* trafo) {
  return 7;
}
void* BVNewMemory(int32_t size) {
  return malloc(size);
}
void BVFreeMemory(void* block) {
  free(block);
}
int32_t BVLimitSlope(void* linearization, double lowest, double highest) {
  return (int32_t)(10 * lowest + highest);
}
