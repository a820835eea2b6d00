/* Distances, ranks and a search in a small network of one-way roads, all by products of a vector and a matrix. */
#include <math.h>
#include <stdio.h>
#include <string.h>

#include "ozr/graph.h"

/* The roads that leave each town, in compressed rows. None leaves the last one. */
enum { towns = 5 };
static int32_t start[] = {0, 2, 4, 5, 6, 6}, to[] = {1, 2, 2, 3, 3, 4}, length[] = {4, 1, 2, 5, 8, 3};

/* Arrays that these are given must outlive them, and so are static below. */
static graph_matrix_handle* roads;
static graph_vector_handle *x, *y, *found, *visited;
static graph_descriptor* elsewhere;

/* Each round allows one road more: distance[j] = min(distance[j], before[i] + length of the road from i to j). */
static int find_distances(int32_t* distance) {
  static int32_t before[towns];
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
    static float leaving[towns];
    float anywhere = 0.15f;
    for (int i = 0; i < towns; ++i) {
      const int ways = start[i + 1] - start[i];
      leaving[i] = ways ? 0.85f * rank[i] / (float)ways : 0;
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

/* The fewest roads to each town. x holds the towns that were just reached, and their roads lead to those found: the
 * mask keeps the product to places where `seen` is 0. */
static int search(int32_t* steps) {
  static uint8_t seen[towns], ones[towns];
  static int32_t reached[towns];
  int32_t index_type, value_type;
  int64_t count = 1, all;
  void *indices, *values;
  for (int i = 0; i < towns; ++i) {
    seen[i] = i == 0;
    ones[i] = 1;
  }
  reached[0] = 0;
  for (int32_t step = 1; count > 0; ++step) {
    if (ozr_graph_vector_set_sparse_internal(x, towns, count, reached, OZR_GRAPH_INDEX32, ones, OZR_GRAPH_BOOL) ||
        ozr_graph_vector_set_dense_internal(visited, towns, seen, OZR_GRAPH_BOOL) ||
        ozr_graph_vxm_internal(found, visited, OZR_GRAPH_REPLACE, OZR_GRAPH_ANY_PAIR_BOOL, x, roads, elsewhere, 0, 0) ||
        ozr_graph_vector_get_sparse_internal(found, &all, &count, &indices, &index_type, &values, &value_type))
      return 1;
    if (count > 0) memcpy(reached, indices, (size_t)count * sizeof *reached); /* of the type that x has */
    for (int64_t i = 0; i < count; ++i) {
      seen[reached[i]] = 1;
      steps[reached[i]] = step;
    }
  }
  return 0;
}

int main(void) {
  int32_t distance[towns] = {0, INT32_MAX, INT32_MAX, INT32_MAX, INT32_MAX}, steps[towns] = {0};
  float rank[towns] = {0.2f, 0.2f, 0.2f, 0.2f, 0.2f}, sum = 0;
  const int failed = ozr_graph_matrix_create_internal(&roads) || ozr_graph_vector_create_internal(&x) ||
                     ozr_graph_vector_create_internal(&y) || ozr_graph_vector_create_internal(&found) ||
                     ozr_graph_vector_create_internal(&visited) || ozr_graph_descriptor_create_internal(&elsewhere) ||
                     ozr_graph_descriptor_set_field_internal(elsewhere, OZR_GRAPH_MASK, OZR_GRAPH_COMPLEMENT) ||
                     ozr_graph_matrix_set_csr_internal(roads, towns, towns, start, OZR_GRAPH_INDEX32, to,
                                                       OZR_GRAPH_INDEX32, length, OZR_GRAPH_INT32) ||
                     find_distances(distance) || find_ranks(rank) || search(steps);
  ozr_graph_descriptor_destroy_internal(&elsewhere);
  ozr_graph_vector_destroy_internal(&visited);
  ozr_graph_vector_destroy_internal(&found);
  ozr_graph_vector_destroy_internal(&y);
  ozr_graph_vector_destroy_internal(&x);
  ozr_graph_matrix_destroy_internal(&roads);
  for (int i = 0; i < towns; ++i)
    printf("town %d: %d roads, distance %d, rank %.3f\n", i, steps[i], distance[i], rank[i]);
  for (int i = 0; i < towns; ++i) sum += rank[i];
  return failed || distance[towns - 1] != 12 || steps[towns - 1] != 3 || fabsf(sum - 1) > 1e-5f;
}
