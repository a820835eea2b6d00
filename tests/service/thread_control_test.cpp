// The thread settings under every kind of environment.
#include <omp.h>

#include <thread>

#include "common/team.h"
#include "support/child.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Asks the question under the given environment and reads the printed number back. Without any
// output the answer is -999, which no test expects, so the check fails with its text instead of an
// exception from stoi.
int ask(const Environment& environment, const std::function<int()>& question) {
  const std::string answer = output_of(environment, [&] { std::printf("%d", question()); });
  return answer.empty() ? -999 : std::stoi(answer);
}

int all() { return ozr_serv_get_max_threads(); }
// With the domain as a template argument, of<1> is a function without parameters, as the table of
// questions needs it.
template <int domain>
int of() {
  return ozr_serv_domain_get_max_threads(domain);
}

TEST(ThreadControl, Environment) {
  struct Case {
    Environment environment;
    std::function<int()> question;
    int answer;
  };
  // Switches the dynamic adjustment off right before the question, within the same run.
  const auto without_dynamic = [](auto ask_this) {
    return [=] {
      ozr_serv_set_dynamic(0);
      return ask_this();
    };
  };
  // Pairs are separated by commas, and a name from its number by "=" or a space. A known name with
  // a bad number or none gives 1, while an entry whose name isn't recognized leaves the general
  // count, 5 in these cases.
  const char* domains = "OZR_DOMAIN_NUM_THREADS";
  // A count with a space or sign around it isn't accepted and gives 1. The last rows set the
  // machine at 2 processors of 8 cores, so 64 threads are cut to 16 while the adjustment is on,
  // and stay 64 when it is off.
  const Case cases[] = {
      {{{"OZR_NUM_THREADS", "4"}}, all, 4},
      {{{"OZR_NUM_THREADS", "4 "}}, all, 1},
      {{{"OZR_NUM_THREADS", "+4"}}, all, 1},
      {{{"OZR_NUM_THREADS", "64"}}, all, 16},
      {{{"OZR_NUM_THREADS", "64"}}, without_dynamic(all), 64},
      {{{"OZR_NUM_THREADS", "2"}},
       [] {
         // A call wins over the environment: 8, not 2.
         ozr_serv_set_num_threads(8);
         return all();
       },
       8},
      {{{domains, "OZR_DOMAIN_BLAS=4,OZR_DOMAIN_FFT 2"}}, of<1>, 4},
      {{{domains, "OZR_DOMAIN_BLAS=4,OZR_DOMAIN_FFT 2"}}, of<2>, 2},
      {{{domains, "OZR_DOMAIN_BLAS=x"}}, of<1>, 1},
      {{{domains, "OZR_DOMAIN_BLAS"}}, of<1>, 1},
      {{{domains, "=OZR_DOMAIN_BLAS=3"}, {"OZR_NUM_THREADS", "5"}}, of<1>, 5},
      {{{domains, "ozr_domain_blas=3"}, {"OZR_NUM_THREADS", "5"}}, of<1>, 5},
      {{{domains, "OZR_DOMAIN_ALL=3"}, {"OZR_NUM_THREADS", "5"}}, all, 5},
      {{{"OZR_DYNAMIC", "\"FALSE\""}}, ozr_serv_get_dynamic, 0},
      {{{"OZR_DYNAMIC", "False"}}, ozr_serv_get_dynamic, 1},
      {{{"OZR_DYNAMIC", "0"}}, ozr_serv_get_dynamic, 1},
      {{{"OZR_DYNAMIC", "FALSE"}},
       [] {
         // The call wins again; the variable alone would give 0, as the word is spelled in
         // capitals.
         ozr_serv_set_dynamic(1);
         return ozr_serv_get_dynamic();
       },
       1},
      {{{"OZR_NUM_STRIPES", "0"}}, ozr_serv_get_num_stripes, 0},
      {{{"OZR_NUM_STRIPES", "-1"}}, ozr_serv_get_num_stripes, -1},
      {{{"OZR_MPI_PPN", "4"}, {"Q_MPI_THREAD_LEVEL", "3"}},
       [] {
         // The 32 threads are cut to 4, which is the share of each of 4 processes on 16 cores.
         omp_set_num_threads(32);
         return all();
       },
       4},
      {{{"OZR_MPI_PPN", "4"}}, all, 1},
      {{{"OZR_MPI_PPN", "32"}, {"Q_MPI_THREAD_LEVEL", "1"}}, all, 1},
      {{{"OZR_MPI_PPN", "4"}, {"OMP_NUM_THREADS", "8"}},
       [] {
         // With OMP_NUM_THREADS in the environment, the count of 8 stands although four processes
         // would leave 4 each.
         omp_set_num_threads(8);
         return all();
       },
       8},
      {{{"Q_MPI_PIN_MAPPING", "2:0,1"}}, ozr_serv_mpi_get_ppn, 2},
      {{{"Q_MPI_PIN_MAPPING", "2"}, {"MPI_LOCALNRANKS", "3"}}, ozr_serv_mpi_get_ppn, 3},
      {{}, ozr_serv_mpi_get_ppn, -1},
      {{}, ozr_serv_get_ncpus, 2},
      {{}, ozr_serv_get_ncorespercpu, 8},
      {{}, ozr_serv_get_ht, 1},
  };
  for (const Case& c : cases) {
    std::string text;
    for (const auto& [name, value] : c.environment) text += std::string(name) + "=" + value + " ";
    EXPECT_EQ(ask(c.environment, c.question), c.answer) << text;
  }
}

TEST(ThreadControl, Setters) {
  const auto answer = [](auto question) { return ask({}, question); };
  EXPECT_EQ(answer([] {
              ozr_serv_set_num_threads(6);
              // The count comes first and the domain second: two threads for domain 1.
              ozr_serv_domain_set_num_threads(2, 1);
              return of<1>();
            }),
            2);
  EXPECT_EQ(answer([] {
              ozr_serv_set_num_threads(6);
              ozr_serv_domain_set_num_threads(2, 1);
              // Domain 7 has no count of its own and falls back to the general 6.
              return of<7>();
            }),
            6);
  EXPECT_EQ(answer([] {
              ozr_serv_set_num_threads(6);
              // A negative count is ignored and the former one stays.
              ozr_serv_set_num_threads(-3);
              return all();
            }),
            6);
  // A domain of 5 and a count of -1 are both answered with 0.
  EXPECT_EQ(answer([] { return ozr_serv_domain_set_num_threads(4, 5) + ozr_serv_domain_set_num_threads(-1, 1); }), 0);
}

TEST(ThreadControl, OwnCountHoldsInsideRegionsAndOnItsThreadOnly) {
  EXPECT_EQ(ozr_serv_set_num_threads_local(3), 0);
  EXPECT_EQ(ozr_serv_set_num_threads_local(3), 3);
  int other = 0;
  // A new thread starts without a count of its own, whatever its creator has set.
  std::thread([&] { other = ozr_serv_set_num_threads_local(0); }).join();
  EXPECT_EQ(other, 0);
  std::atomic<int> own = 0, others = 0;
  // The calling thread is the master and keeps its 3 inside the region; the other one has no count
  // of its own and gets 1.
  run_team(2, [&](Team team) { (team.master() ? own : others) = ozr_serv_get_max_threads(); });
  EXPECT_EQ(own, 3);
  EXPECT_EQ(others, 1);
  // The count belongs to the thread that runs all tests, so it is withdrawn for those that follow.
  ozr_serv_set_num_threads_local(0);
}

}  // namespace
}  // namespace ozr::test
