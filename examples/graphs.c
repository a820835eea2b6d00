/* Distances and ranks in a small network of one-way roads, both by products of a vector and a matrix. */
#include <math.h>
#include <stdio.h>
#include <string.h>

#include "ozr/graph.h"

/* The roads that leave each town, in compressed rows. None leaves the last one. */
enum { towns = 5 };
static int32_t start[] = {0, 2, 4, 5, 6, 6}, to[] = {1, 2, 2, 3, 3, 4}, length[] = {4, 1, 2, 5, 8, 3};

static graph_matrix_handle* roads;
static graph_vector_handle *x, *y;

/* Each round allows one road more: distance[j] = min(distance[j], before[i] + length of the road from i to j). */
static int find_distances(int32_t* distance) {
  int32_t before[towns];
  do {
    memcpy(before, distance, sizeof before);
    if (ozr_graph_vector_set_dense_internal(x, towns, before, OZR_GRAPH_INT32) ||
        ozr_graph_vector_set_dense_internal(y, towns, distance, OZR_GRAPH_INT32) ||
        ozr_graph_vxm_internal(y, NULL, OZR_GRAPH_MINIMUM, OZR_GRAPH_MIN_PLUS_INT32, x, roads, NULL, 0, 0))
      return 1;
  } while (memcmp(before, distance, sizeof before));
  return 0;
}

/* Travellers take any road with the same chance, but 15 % of them, and all in the last town, start anew anywhere. */
static int find_ranks(float* rank) {
  for (int round = 0; round < 50; ++round) {
    float leaving[towns], anywhere = 0.15f;
    for (int i = 0; i < towns; ++i) {
      const int ways = start[i + 1] - start[i];
      leaving[i] = ways ? 0.85f * rank[i] / ways : 0;
      if (!ways) anywhere += 0.85f * rank[i];
    }
    for (int i = 0; i < towns; ++i) rank[i] = anywhere / towns;
    /* The product is added to rank, and only asks where the roads lead, not how long they are. */
    if (ozr_graph_vector_set_dense_internal(x, towns, leaving, OZR_GRAPH_FP32) ||
        ozr_graph_vector_set_dense_internal(y, towns, rank, OZR_GRAPH_FP32) ||
        ozr_graph_vxm_internal(y, NULL, OZR_GRAPH_ADD, OZR_GRAPH_PLUS_SECOND_FP32, x, roads, NULL, 0, 0))
      return 1;
  }
  return 0;
}

int main(void) {
  int32_t distance[towns] = {0, INT32_MAX, INT32_MAX, INT32_MAX, INT32_MAX};
  float rank[towns] = {0.2f, 0.2f, 0.2f, 0.2f, 0.2f}, sum = 0;
  const int failed = ozr_graph_matrix_create_internal(&roads) || ozr_graph_vector_create_internal(&x) ||
                     ozr_graph_vector_create_internal(&y) ||
                     ozr_graph_matrix_set_csr_internal(roads, towns, towns, start, OZR_GRAPH_INDEX32, to,
                                                       OZR_GRAPH_INDEX32, length, OZR_GRAPH_INT32) ||
                     find_distances(distance) || find_ranks(rank);
  ozr_graph_vector_destroy_internal(&y);
  ozr_graph_vector_destroy_internal(&x);
  ozr_graph_matrix_destroy_internal(&roads);
  for (int i = 0; i < towns; ++i) printf("town %d: distance %d, rank %.3f\n", i, distance[i], rank[i]);
  for (int i = 0; i < towns; ++i) sum += rank[i];
  return failed || distance[towns - 1] != 12 || fabsf(sum - 1) > 1e-5f;
}
