// The functions of the two libraries that drive RDMA devices. The library isn't linked with them:
// they are looked up when the process asks for RDMA, and null until then. The header's inline
// functions, for posting and polling, go through the device itself and need no look-up.
#pragma once

#include <infiniband/verbs.h>
#include <rdma/rdma_cma.h>

namespace vexa::fs {

#define VEXA_RDMA_FUNCTIONS(X) \
  X(ibv_reg_mr)                \
  X(ibv_dereg_mr)              \
  X(ibv_get_device_list)       \
  X(ibv_free_device_list)      \
  X(ibv_create_comp_channel)   \
  X(ibv_destroy_comp_channel)  \
  X(ibv_create_cq)             \
  X(ibv_resize_cq)             \
  X(ibv_get_cq_event)          \
  X(ibv_ack_cq_events)         \
  X(ibv_query_device)          \
  X(rdma_create_id)            \
  X(rdma_destroy_id)           \
  X(rdma_bind_addr)            \
  X(rdma_listen)               \
  X(rdma_resolve_addr)         \
  X(rdma_resolve_route)        \
  X(rdma_connect)              \
  X(rdma_disconnect)           \
  X(rdma_accept)               \
  X(rdma_reject)               \
  X(rdma_create_qp)            \
  X(rdma_destroy_qp)           \
  X(rdma_get_cm_event)         \
  X(rdma_ack_cm_event)         \
  X(rdma_create_event_channel) \
  X(rdma_get_dst_port)

#define VEXA_RDMA_DECLARE(name) extern decltype(&::name) _##name;
VEXA_RDMA_FUNCTIONS(VEXA_RDMA_DECLARE)
#undef VEXA_RDMA_DECLARE

// Loads the libraries. False, after a line on standard error, when one is missing or lacks a
// function.
bool BindRdmaLibraries();

}  // namespace vexa::fs
