// @ts-nocheck AssemblyScript, which has a compiler of its own

const SCRATCH_BYTES: i32 = 4096

/** Where the host writes the texts of a call, one after the other. */
export const SCRATCH: usize = memory.data(4096, 8)
/** Whole numbers of 64 bits. */
const NUMBERS: usize = memory.data(64, 8)
export const BYTES: usize = memory.data(64, 8)

/** Raised with every change that a host would notice. */
export function vx_wallet_core_version(): i32 {
  return 1
}

export function vx_wasm_scratch_ptr(): usize {
  return SCRATCH
}

export function vx_wasm_scratch_cap(): i32 {
  return SCRATCH_BYTES
}

export function vx_wasm_out_s64_ptr(): usize {
  return NUMBERS
}

export function vx_wasm_out_u8_ptr(): usize {
  return BYTES
}

export function putNumber(slot: i32, value: i64): void {
  store<i64>(NUMBERS + ((<usize>slot) << 3), value)
}
