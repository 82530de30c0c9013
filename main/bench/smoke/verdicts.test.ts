import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { isIsolated } from './isolation.ts'
import { type EngineFacts, evaluatePackagedQuorlixSmoke } from './packaged-engine.ts'

test('a frame that sees or reaches anything, or that says nothing, is not isolated', () => {
  const artifact = { hasDesktopCompatBridge: false, hasVantrelDesktop: false }
  const blocked = { parentDomBlocked: true, storageBlocked: true, networkBlocked: true }
  const seen = { hasProcess: false, hasRequire: false, hasDesktopCompatBridge: false }
  const params = { ...seen, droppedObj: false, droppedHuge: false }
  const judge = (artifactChange: object, panelChange: object) =>
    isIsolated({
      artifactReport: { ...artifact, ...blocked, ...artifactChange },
      mcpReport: { ok: true, envelope: { params: { ...params, ...panelChange } } },
    })
  expect(judge({}, {})).toBe(true)
  expect(judge({ networkBlocked: false }, {})).toBe(false)
  expect(judge({ hasVantrelDesktop: true }, {})).toBe(false)
  expect(judge({}, { droppedHuge: true })).toBe(false)
  expect(isIsolated({ artifactReport: { ...artifact, ...blocked }, mcpReport: { timeout: true } })).toBe(false)
})

test('an installed program for Apple chips has to bring an engine that works', async () => {
  const resourcesPath = await mkdtemp(path.join(tmpdir(), 'vantrel-engine-'))
  onTestFinished(() => rm(resourcesPath, { recursive: true }))
  const folder = path.join(resourcesPath, 'quorlix')
  const program = path.join(folder, 'quorlix-zuzurav-serve')
  await mkdir(folder)
  await writeFile(program, '')
  await writeFile(path.join(folder, 'zuzurav-kernels.metal'), 'kernels')

  const facts: EngineFacts = {
    ...{ isPackaged: true, platform: 'darwin', arch: 'arm64', resourcesPath, skipQuorlix: false },
    ...{ localModelPresent: true, localModelInModels: true, qwen4LocalInModels: true, qwen4SnapshotPresent: true },
    localModelHardware: { probed: true, binaryAvailable: true, probeError: null, backend: 'metal' },
    hardwareReport: { ok: true, probeError: null, binaryPath: program, deviceName: 'M4', backend: 'metal' },
    resolvedBinaryPath: program,
  }
  const isRight = (change: Partial<EngineFacts> = {}) => evaluatePackagedQuorlixSmoke({ ...facts, ...change }).ok
  expect(isRight()).toBe(false) // the program is empty
  await writeFile(program, 'program')
  expect(isRight()).toBe(true)
  expect(isRight({ resolvedBinaryPath: '/elsewhere/quorlix-zuzurav-serve' })).toBe(false)
  expect(isRight({ hardwareReport: null })).toBe(false)
  expect(isRight({ hardwareReport: null, isPackaged: false })).toBe(true)
  expect(isRight({ hardwareReport: null, skipQuorlix: true })).toBe(true)
  expect(isRight({ qwen4LocalInModels: false })).toBe(false)
  expect(isRight({ qwen4LocalInModels: false, platform: 'darwin', arch: 'x64' })).toBe(true)
})
