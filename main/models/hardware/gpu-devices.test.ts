/*
 * Follows GPU records from their raw form to the choice of the preferred one. The first test
 * parses printed nvidia-smi rows and normalizes what comes out; the table feeds hand-written
 * records straight into normalizing and then picks a GPU from the result. Expected objects name
 * just the fields that matter to a case, so a field that isn't named can change without failing
 * it.
 */
import { expect, test } from 'vitest'
import { normalizeGpuDevices, pickPrimaryGpu } from './gpu-devices.ts'
import { parseNvidiaSmiCsv } from './nvidia-smi.ts'
import type { RawGpuDevice } from './raw-gpu-device.ts'

/**
 * The memory size counts where a chip shares it: three quarters of 65,536 MB are the 49,152 MB
 * free in the arm64 case.
 */
const normalize = (devices: readonly RawGpuDevice[], arch = 'x64', platform = 'linux') =>
  normalizeGpuDevices({ devices, platform, arch, systemRamMB: 65_536, driverVersion: null })

test('what nvidia-smi prints', () => {
  const { devices, driverVersion } = parseNvidiaSmiCsv(
    [
      'Warning: something',
      '0, RTX 5090, Founders, 32607, 31000, 12.0, 565.10\r',
      '1, [N/A], [N/A], [Not Supported], 12.1, n/a',
      '2, Quadro, 1, 2, 3',
    ].join('\n'),
  )
  // Read from the first row although a carriage return follows it.
  expect(driverVersion).toBe('565.10')
  expect(devices).toMatchObject([
    {
      index: 0,
      name: 'RTX 5090, Founders',
      vramTotalMB: 32_607,
      vramFreeMB: 31_000,
      smMajor: 12,
      interconnectRank: 90,
    },
    { index: 1, name: 'N/A', vendor: 'nvidia', vramTotalMB: 0, smMinor: 1, driverVersion: null },
  ])
  // The second card has no memory, so it is dropped beside the first, whose driver is too old for
  // smMajor 12.
  expect(normalize(devices)).toMatchObject([{ diagnosticCode: 'driver_too_old', supportedByEngine: false }])
})

/**
 * Its smMajor gives the rank 80 + 8 = 88.
 */
const card = { vendor: 'nvidia', name: 'RTX 4060', vramTotalMB: 8192, vramFreeMB: 8000, smMajor: 8 }

test.each<[string, RawGpuDevice[], object[], string?]>([
  [
    'a card goes before the GPU of the processor',
    [{ vendor: '0x8086', name: 'Iris Xe', vramTotalMB: 4096 }, card],
    [
      { vendor: 'intel', integratedIgpu: true, diagnosticCode: null },
      { vendor: 'nvidia', memoryType: 'discrete', supportedByEngine: true, interconnectRank: 88 },
    ],
  ],
  [
    'one NVIDIA chip for everything shares the memory of the computer',
    [{ vendor: 'nvidia', name: 'NVIDIA GB10' }],
    [{ memoryType: 'unified', vramTotalMB: 65_536, vramFreeMB: 49_152, supportedByEngine: true }],
    'arm64',
  ],
  [
    'an AMD processor with much memory for its GPU',
    [{ vendor: '0x1002', vramTotalMB: 512, gttTotalMB: 49_152, gttFreeMB: 48_000 }],
    [{ memoryType: 'unified', vramTotalMB: 49_152, vramFreeMB: 48_000, diagnosticCode: 'amd_unified_apu_detected' }],
  ],
  [
    'an AMD card',
    [{ name: 'Radeon RX 7900', vramTotalMB: 24_576 }],
    [{ memoryType: 'discrete', diagnosticCode: 'amd_discrete_detected', supportedByEngine: false }],
  ],
  [
    'an Arc card',
    [{ vendor: 'intel', lmemTotalMB: 16_384 }],
    [{ memoryType: 'discrete', vramTotalMB: 16_384, diagnosticCode: 'intel_arc_detected' }],
  ],
  [
    'others use a large part of the memory, or a small one',
    [
      { ...card, vramTotalMB: 24_576, vramUsedByOthersMB: 5000 },
      { ...card, vramTotalMB: 24_576, vramUsedByOthersMB: 3000 },
    ],
    [{ contentionWarning: true }, { contentionWarning: false }],
  ],
  ['what has no memory is left out beside a card', [{ name: 'Matrox' }, card], [{ name: 'RTX 4060' }]],
])('%s', (_, devices, expected, arch) => {
  const found = normalize(devices, arch)
  expect(found).toHaveLength(expected.length)
  expect(found).toMatchObject(expected)
  // Two equal cards tie on everything but their index, and the lower index wins.
  expect(pickPrimaryGpu(found)).toBe(found.find(({ integratedIgpu }) => !integratedIgpu))
})
