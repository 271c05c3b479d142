// A program may end while other threads still convert. `exit` would destroy the static objects that
// they use, so none of the library is ever destroyed: the linker brings all their destructors here.
extern "C" int __wrap___cxa_atexit(void (* /*destroy*/)(void*), void* /*object*/,
                                   void* /*library*/) {
  return 0;
}
