/*
 * Runs the hardware check on made-up computers and compares the verdict together with the exact
 * sentence that the person reads. Small builders turn a few numbers into a full report, passing a
 * raw GPU through the real normalizing where a case has one. A changed word, rounding or threshold
 * in the check therefore shows up here as a changed reason.
 */
import { expect, test } from 'vitest'
import { findModelVariant } from '../catalogue/catalogue.ts'
import { normalizeGpuDevices } from './gpu-devices.ts'
import { checkModelHardwareSupport } from './hardware-fit.ts'
import { type HardwareReport, hardwareReport } from './hardware-report.ts'
import type { RawGpuDevice } from './raw-gpu-device.ts'

/**
 * `found` is used twice: its memory and driver go into normalizing the GPU, and at the end its
 * fields are spread over the report's input, so that a case can override what was derived here.
 */
function computer(platform: NodeJS.Platform, arch: string, found: Partial<HardwareReport>, gpu?: RawGpuDevice) {
  const machine = { places: { platform, arch, env: {}, homeDir: '/' }, binaryPath: null, freeDiskBytes: 0 }
  // 32 GB unless a case says otherwise, which is enough for the 18 GB of host memory that the
  // larger Qwen4 variant needs beside a card.
  const systemRamMB = found.systemRamMB ?? 32_768
  const sources = { platform, arch, systemRamMB, driverVersion: found.driverVersion ?? null }
  const devices = normalizeGpuDevices({ devices: gpu ? [gpu] : [], ...sources })
  return hardwareReport({ ...machine, systemRamMB }, { probeError: null, devices, ...found })
}

/**
 * 768 MB for each GB is three quarters of the memory: 36 GB give a working set of 27,648 MB.
 */
const mac = (systemRamGB: number) =>
  computer('darwin', 'arm64', { backend: 'metal', systemRamMB: systemRamGB * 1024, workingSetMB: systemRamGB * 768 })
/**
 * No raw GPU is passed, so the list of devices is empty and the name and sizes come from the
 * report's own fields.
 */
const card = (gpuVramTotalMB: number, gpuVramFreeMB: number, more: Partial<HardwareReport> = {}) =>
  computer('linux', 'x64', { backend: 'cuda', deviceName: 'RTX', gpuVramTotalMB, gpuVramFreeMB, ...more })

const [q4km, iq2xs] = ['qwen4-35b-a3b-q4km', 'qwen4-35b-a3b-iq2xs'].map((id) => findModelVariant(id))

// In the contention case of the 8 GB card, the model needs 8 - 1 = 7 GiB, or 7168 MB. With 7000 MB
// free, 168 MB are missing, which is 0.16 GiB and is rounded up to 0.2. The Strix Halo gets 98,304
// MB from its gttTotalMB, which is below the computer's 131,072 MB and is shown as 96 GB.
test.each([
  [
    mac(36),
    q4km,
    { verdict: 'LM_HW_OK', recommendedCtx: 262_144, kvCacheMode: 'kv_q8', estimatedTotalGpuBytes: 22_655_197_512 },
    'Apple Silicon Metal ready (36 GB unified memory, ~21.1 GiB wired @ 256K kv_q8 + 13.1 GiB PLE mmap (0 MiB PLE VRAM)).',
  ],
  [
    mac(32),
    q4km,
    { verdict: 'LM_HW_LOW_RAM_MAC', supported: false, recommendedCtx: 8192 },
    'Qwen4 35B-A3B (Q4_K_M) requires at least 36 GB unified memory (detected 32 GB).',
  ],
  [
    computer('darwin', 'x64', {}),
    undefined,
    { verdict: 'LM_HW_INTEL_MAC', usableDeviceBytes: 0 },
    'Zuzurav 2 Mini requires Apple Silicon (M-series) with Metal; Intel Macs are not supported.',
  ],
  [
    card(24_564, 23_000),
    q4km,
    { verdict: 'LM_HW_OK', recommendedCtx: 262_144, displayMarginBytes: 772_716_626 },
    'NVIDIA CUDA ready (RTX, 24 GB VRAM, ~22.4 GiB VRAM @ 256K kv_q8 + 13.1 GiB host PLE mmap).',
  ],
  [
    card(24_564, 4564),
    q4km,
    { verdict: 'LM_HW_VRAM_CONTENTION', supported: true, temporarilyBlocked: true },
    'RTX has 19.5 GB of 24 GB VRAM in use by other apps (4.5 GB free). Close other GPU apps to free at least 17.2 GB VRAM before starting Qwen4 35B-A3B (Q4_K_M).',
  ],
  [
    card(16_384, 16_000),
    iq2xs,
    { verdict: 'LM_HW_OK', kvCacheMode: 'kv_q4' },
    'NVIDIA CUDA ready (RTX, 16 GB VRAM, ~15.1 GiB VRAM @ 256K Hadamard q4_0 KV + 10.7 GiB host PLE mmap).',
  ],
  [
    card(24_564, 24_000, { systemRamMB: 16_384 }),
    q4km,
    { verdict: 'LM_HW_LOW_VRAM_CUDA' },
    'Qwen4 35B-A3B (Q4_K_M) requires at least 18 GB host RAM to mmap 13.1 GiB PLE tables alongside CUDA (detected 16 GB).',
  ],
  [
    card(16_384, 16_000),
    q4km,
    { verdict: 'LM_HW_LOW_VRAM_CUDA' },
    'Qwen4 35B-A3B (Q4_K_M) requires at least 24 GB NVIDIA CUDA VRAM for GPU-resident weights (detected 16 GB).',
  ],
  [card(8192, 7800), undefined, { recommendedCtx: 16_384 }, 'NVIDIA CUDA ready (RTX, 8 GB VRAM).'],
  [
    card(8192, 7000),
    undefined,
    { verdict: 'LM_HW_VRAM_CONTENTION' },
    'RTX has 1.2 GB of 8 GB VRAM in use by other apps (6.8 GB free). Close other GPU apps to free at least 0.2 GB VRAM before starting Zuzurav 2 Mini.',
  ],
  [
    card(16_384, 16_000, { driverVersion: '560.94', smMajor: 12 }),
    undefined,
    { verdict: 'LM_HW_DRIVER_TOO_OLD', diagnosticCode: 'driver_too_old' },
    'RTX has NVIDIA driver 560.94, but Zuzurav 2 Mini requires driver 570+ for Blackwell (SM 12.0+). Update your NVIDIA driver and re-probe hardware.',
  ],
  [
    computer('linux', 'arm64', { backend: 'cuda', systemRamMB: 131_072 }, { vendor: 'nvidia', name: 'GB10' }),
    q4km,
    { verdict: 'LM_HW_OK', recommendedCtx: 262_144 },
    'NVIDIA CUDA unified memory ready (GB10, 128 GB unified memory, 96 GB working set, 23.1 GiB GPU + 13.1 GiB PLE mmap).',
  ],
  [
    computer('linux', 'x64', { systemRamMB: 131_072 }, { vendor: 'amd', name: 'Strix Halo', gttTotalMB: 98_304 }),
    undefined,
    { verdict: 'LM_HW_UNSUPPORTED_GPU_VENDOR', diagnosticCode: 'amd_unified_apu_detected' },
    'Detected Strix Halo (96 GB unified memory). AMD unified APU inference is not yet supported by the local Quorlix engine; Zuzurav 2 Mini requires Apple Silicon Metal or NVIDIA CUDA.',
  ],
  [
    computer('linux', 'x64', {}),
    undefined,
    { verdict: 'LM_HW_NO_GPU' },
    'Zuzurav 2 Mini requires an Apple Silicon Mac (Metal) or an NVIDIA CUDA GPU with at least 8 GB VRAM.',
  ],
])('$3', (report, variant, verdict, reason) => {
  // The reason is compared in full and also serves as the test's title; of the verdict, just the
  // fields named in the case count.
  expect(checkModelHardwareSupport(report, variant)).toMatchObject({ ...verdict, reason })
})
