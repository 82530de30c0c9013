/*
 * Asks the engine and the operating system for graphics and main memory and reports both in MB,
 * with the name of the first graphics device.
 */
import { totalmem } from 'node:os'
import { openLlama } from './llama.ts'

const MB = 2 ** 20

/** What the engine can use of this machine. */
export async function describeHardware() {
  const llama = await openLlama()
  const { total, free, unifiedSize } = await llama.getVramState()
  const [name = ''] = await llama.getGpuDeviceNames()
  // Unified means that all graphics memory is shared with the system. Without the check for `total
  // > 0`, a machine with no graphics memory would count as unified, since 0 equals 0.
  const isUnified = total > 0 && unifiedSize === total
  return {
    schema_version: 2,
    ok: llama.gpu !== false,
    backend: llama.gpu || 'none',
    device_name: name,
    unified_memory: isUnified,
    system_ram_mb: Math.round(totalmem() / MB),
    working_set_mb: isUnified ? Math.round(total / MB) : 0,
    gpu_vram_total_mb: Math.round(total / MB),
    gpu_vram_free_mb: Math.round(free / MB),
  }
}
