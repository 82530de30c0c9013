/*
 * Runs `probeGpuHardware` on a made-up computer: shell scripts play the engine and the system's
 * tools, and plain files play the folder of graphics cards. `probe` writes them into a fresh home
 * folder for each call and fixes the memory at 32,768 MB, so figures worked out from it are the
 * same wherever the tests run.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { probeGpuHardware } from './probe-hardware.ts'

const root = mkdtempSync(path.join(tmpdir(), 'probe-'))
afterAll(() => rmSync(root, { recursive: true }))

/** A computer with these files; programs are given by what they print. */
async function probe(files: Record<string, string>, platform: NodeJS.Platform = 'linux') {
  const homeDir = mkdtempSync(path.join(root, 'home-'))
  for (const [name, content] of Object.entries(files)) {
    const file = path.join(homeDir, name)
    mkdirSync(path.dirname(file), { recursive: true })
    // The test on `bin/` covers the engine's folder as well as the tools on the PATH.
    writeFileSync(file, name.includes('bin/') ? `#!/bin/sh\n${content}\n` : content)
    chmodSync(file, 0o755)
  }
  const drmFolder = path.join(homeDir, 'drm')
  const arch = platform === 'darwin' ? 'arm64' : 'x64'
  // With only this folder on the PATH, scripts must get by with what the shell has built in, such
  // as `echo` and `exit`.
  const places = { platform, arch, homeDir, env: { PATH: path.join(homeDir, 'bin') } }
  return probeGpuHardware({ places, drmFolder, systemRamMB: 32_768 })
}

const engine = '.vantrel/bin/quorlix-qwen4-serve'
const amdCard = { 'drm/card1/device/vendor': '0x1002\n', 'drm/card1/device/mem_info_vram_total': `${16 * 1024 ** 3}` }

test('the engine tells', async () => {
  // No `devices` are told here, so the one in the report is made from the name and figures. 24,564
  // MB / 1024 is 23.99, hence 24 GB.
  const told = { ok: true, backend: 'quorlix-cuda', device_name: 'RTX 4090', gpu_vram_total_mb: 24_564, sm_major: 8 }
  const report = await probe({ [engine]: `echo '${JSON.stringify(told)}'` })
  expect(report).toMatchObject({ ok: true, backend: 'cuda', gpuVramTotalGB: 24, recommendedCtx: 32_768 })
  expect(report).toMatchObject({ devices: [{ name: 'RTX 4090', vendor: 'nvidia' }], probeError: null })
  expect(report.freeDiskBytes).toBeGreaterThan(0)
})

test('else the system does, with the reason why the engine has not', async () => {
  // Two NVIDIA cards are printed but only one has a PCI id in the folder, so the second keeps
  // none. The entry `card0-DP-1` must not add a device.
  const smi = 'echo "0, RTX 4090, 24564, 24000, 8.9, 550.1"; echo "1, RTX 4060, 8188, 8000, 8.9, 550.1"'
  const report = await probe({
    [engine]: 'exit 3',
    'bin/nvidia-smi': smi,
    ...amdCard,
    'drm/card0/device/vendor': '0x10de',
    'drm/card0/device/device': '0x2684',
    'drm/card0-DP-1/device/vendor': '0x10de',
  })
  expect(report.probeError).toMatch(/^quorlix-qwen4-serve --probe-hw failed: /)
  expect(report).toMatchObject({ ok: true, backend: 'cuda', deviceName: 'RTX 4090', hasPtx: true })
  expect(report.devices.map(({ name, pciDeviceId }) => [name, pciDeviceId])).toEqual([
    ['RTX 4090', '0x2684'],
    ['RTX 4060', undefined],
    ['AMD Radeon GPU', undefined],
  ])
})

test('a card that the engine can not use is listed all the same', async () => {
  // `{}` is valid JSON that names no GPU: the system is asked, yet there is no error to report.
  const report = await probe({ [engine]: 'echo "{}"', ...amdCard })
  expect(report).toMatchObject({ ok: false, backend: 'none', gpuVramTotalGB: 16, probeError: null })
  expect(report.devices).toMatchObject([{ diagnosticCode: 'amd_discrete_detected' }])
})

test('a Mac', async () => {
  // `oops` can't be parsed, so the system answers; 24,576 MB is three quarters of the 32,768
  // given.
  const report = await probe({ [engine]: 'echo oops', 'bin/sysctl': 'echo "Apple M2 Pro"' }, 'darwin')
  expect(report).toMatchObject({ ok: true, backend: 'metal', deviceName: 'Apple M2 Pro', appleFamily: 8 })
  expect(report).toMatchObject({
    workingSetMB: 24_576,
    probeError: 'quorlix-qwen4-serve --probe-hw returned invalid JSON',
  })
})
