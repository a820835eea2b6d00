// What happens when the library is closed, and where it finds its companions.
#include <dlfcn.h>
#include <pthread.h>

#include <filesystem>
#include <string>

#include "ozr/serv.h"
#include "platform/modules.h"
#include "service/unload.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using service::unload_callback_table;

TEST(Unload, NewestFirstAndEachOnce) {
  // The lambda captures nothing and gets only its argument, so the text it appends to has to be
  // static.
  static std::string order;
  unload_callback_table callbacks;
  for (const char* name : {"a", "b", "c"})
    callbacks.add(
        [](void* argument) {
          order += static_cast<const char*>(argument);
          return 0;
        },
        const_cast<char*>(name));
  callbacks.run();
  // The second run must add nothing: if the callbacks stayed in the table, the text would be
  // "cbacba".
  callbacks.run();
  EXPECT_EQ(order, "cba");
}

TEST(Unload, TheNinthCallbackEndsTheProcess) {
  unload_callback_table callbacks;
  const auto add = [&] { callbacks.add([](void*) { return 0; }, nullptr); };
  for (int i = 0; i < 8; ++i) add();
  // Eight callbacks fit. The ninth is added in the child process of the death test, so that its
  // exit with status 3 doesn't end the tests.
  EXPECT_EXIT(add(), ::testing::ExitedWithCode(3), "");
}

// Tells which key the next pthread_key_create would get. glibc hands out the first free slot, so a
// changed answer means that a slot was taken or given back.
uint32_t next_free_key() {
  pthread_key_t key;
  pthread_key_create(&key, nullptr);
  pthread_key_delete(key);
  return key;
}

// A second copy of the library, so that closing it really unloads it. Its callback frees the thread slot.
TEST(Unload, ClosingTheLibraryFreesItsThreadSlot) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "the sanitizers refuse a library that is bound to itself";
#endif
  Dl_info library;
  ASSERT_TRUE(dladdr(reinterpret_cast<void*>(&ozr_serv_get_thread_layer), &library));
  const auto copy = std::filesystem::temp_directory_path() / ("ozr_copy_" + std::to_string(getpid()) + ".so");
  std::filesystem::copy_file(library.dli_fname, copy);
  // RTLD_DEEPBIND makes the copy prefer its own symbols; otherwise its calls could end up in the
  // library that is already loaded, and so in the state of that one.
  void* opened = dlopen(copy.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_DEEPBIND);
  // A mapped library outlives its name in the folder, so the file can go before the checks, and a
  // failed check leaves none behind.
  std::filesystem::remove(copy);
  ASSERT_TRUE(opened) << dlerror();
  const auto set_own_count = reinterpret_cast<int32_t (*)(int32_t)>(dlsym(opened, "ozr_serv_set_num_threads_local"));
  const uint32_t before = next_free_key();
  // The setter returns the former count: 0 as this copy has none yet, then the 5 just set.
  EXPECT_EQ(set_own_count(5), 0);
  EXPECT_EQ(set_own_count(5), 5);
  // The first call of the setter took the slot that was free before, so the next key is another
  // one.
  EXPECT_NE(next_free_key(), before);
  dlclose(opened);
  EXPECT_EQ(next_free_key(), before);
}

TEST(Modules, ProductLibrariesAreFoundBesideTheCaller) {
  using Paths = std::vector<std::string>;
  // Asks for candidates by index, starting at 0, until module_path has no more; the order of the
  // list is the order of the search.
  const auto paths = [](const char* name, const char* directory = "/opt/lib/") {
    Paths found;
    platform::ModulePath path;
    while (platform::module_path(name, directory, found.size(), path)) found.push_back(path);
    return found;
  };
  EXPECT_EQ(paths("libozr_core.so"), Paths{"/opt/lib/libozr_core.so"});
  EXPECT_EQ(paths("libwvq.so.2"), (Paths{"/opt/lib/../wvq/vc_mt/libwvq.so.2", "/opt/lib/libwvq.so.2"}));
  EXPECT_EQ(paths("libzarn5md.so"), (Paths{"/opt/lib/../compiler/libzarn5md.so", "/opt/lib/libzarn5md.so"}));
  // A library of the system gives no candidates of its own, and yet load_module finds it below.
  EXPECT_EQ(paths("libm.so.6"), Paths{});
  EXPECT_EQ(paths("libozr_core.so", ""), Paths{});

  const void* inside = reinterpret_cast<void*>(&ozr_serv_get_thread_layer);
  void* core = platform::load_module("libozr_core.so", inside);
  // Equal addresses show that this is the library already in use, not a second copy with its own
  // state.
  EXPECT_EQ(platform::module_symbol(core, "ozr_serv_lock"), reinterpret_cast<void*>(&ozr_serv_lock));
  EXPECT_TRUE(platform::load_module("libm.so.6", inside));
  EXPECT_FALSE(platform::load_module("libozr_missing.so", inside));
}

}  // namespace
}  // namespace ozr::test
