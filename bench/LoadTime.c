// Prints how large a shared library is, and how long a program waits until it has loaded it.
//   load_time <library>

#include <dlfcn.h>
#include <stdio.h>
#include <sys/stat.h>
#include <sys/utsname.h>
#include <time.h>

int main(int argc, char** argv) {
  struct stat file;
  if (argc != 2 || stat(argv[1], &file) != 0) {
    fprintf(stderr, "usage: load_time <library>\n");
    return 2;
  }
  struct timespec start, end;
  timespec_get(&start, TIME_UTC);
  void* library = dlopen(argv[1], RTLD_NOW);
  timespec_get(&end, TIME_UTC);
  if (!library) {
    fprintf(stderr, "%s\n", dlerror());
    return 1;
  }
  const double milliseconds =
      (end.tv_sec - start.tv_sec) * 1e3 + (end.tv_nsec - start.tv_nsec) / 1e6;
  struct utsname machine;
  uname(&machine);
  printf("libquiren.so for %s: %.2f MB stripped, loaded in %.1f ms\n", machine.machine,
         file.st_size / 1e6, milliseconds);
  return 0;
}
