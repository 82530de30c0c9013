/*
 * Checks the pure judgements behind the smoke runs without starting the program: isolation of
 * frames, the packaged engine, the audit of an adapter, and the timing of a film. Most cases begin
 * with input that passes and change one thing, so a failure points to the rule that was broken.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { writeAdapterFile, writeAttentionAdapter } from '#test/peers/model-file.ts'
import { readLoraModules } from './adapter/lora-modules.ts'
import { publishAdapter } from './adapter/signed-scorecard.ts'
import { isIsolated } from './isolation.ts'
import { type EngineFacts, evaluatePackagedQuorlixSmoke } from './packaged-engine.ts'
import { cut } from './video.ts'

test('a frame that sees or reaches anything, or that says nothing, is not isolated', () => {
  const artifact = { hasDesktopCompatBridge: false, hasVantrelDesktop: false }
  const blocked = { parentDomBlocked: true, storageBlocked: true, networkBlocked: true }
  const seen = { hasProcess: false, hasRequire: false, hasDesktopCompatBridge: false }
  const params = { ...seen, droppedObj: false, droppedHuge: false }
  // Changes are spread last and so override the good values. In the artifact the `has` flags must
  // be false and the `Blocked` flags true; one wrong flag is enough to fail.
  const judge = (artifactChange: object, panelChange: object) =>
    isIsolated({
      artifactReport: { ...artifact, ...blocked, ...artifactChange },
      mcpReport: { ok: true, envelope: { params: { ...params, ...panelChange } } },
    })
  expect(judge({}, {})).toBe(true)
  expect(judge({ networkBlocked: false }, {})).toBe(false)
  expect(judge({ hasVantrelDesktop: true }, {})).toBe(false)
  expect(judge({}, { droppedHuge: true })).toBe(false)
  // The artifact's report is good here, so it is the missing envelope that decides: silence isn't
  // taken as a pass.
  expect(isIsolated({ artifactReport: { ...artifact, ...blocked }, mcpReport: { timeout: true } })).toBe(false)
})

test('an installed program for Apple chips has to bring an engine that works', async () => {
  const resourcesPath = await mkdtemp(path.join(tmpdir(), 'vantrel-engine-'))
  // Registered right after the folder is made, so it is removed even when an expectation fails.
  onTestFinished(() => rm(resourcesPath, { recursive: true }))
  const folder = path.join(resourcesPath, 'quorlix')
  const program = path.join(folder, 'quorlix-zuzurav-serve')
  await mkdir(folder)
  // Empty on purpose: the file exists, but the first expectation below wants that to be refused.
  await writeFile(program, '')
  await writeFile(path.join(folder, 'zuzurav-kernels.metal'), 'kernels')

  const facts: EngineFacts = {
    isPackaged: true,
    platform: 'darwin',
    arch: 'arm64',
    resourcesPath,
    skipQuorlix: false,
    localModelPresent: true,
    localModelInModels: true,
    qwen4LocalInModels: true,
    qwen4SnapshotPresent: true,
    localModelHardware: { probed: true, binaryAvailable: true, probeError: null, backend: 'metal' },
    hardwareReport: { ok: true, probeError: null, binaryPath: program, deviceName: 'M4', backend: 'metal' },
    resolvedBinaryPath: program,
  }
  // The facts hold just the path, and the file is looked at during each call. That is why the same
  // facts fail before the program is written and pass afterwards.
  const isRight = (change: Partial<EngineFacts> = {}) => evaluatePackagedQuorlixSmoke({ ...facts, ...change }).ok
  expect(isRight()).toBe(false) // the program is empty
  await writeFile(program, 'program')
  expect(isRight()).toBe(true)
  expect(isRight({ resolvedBinaryPath: '/elsewhere/quorlix-zuzurav-serve' })).toBe(false)
  expect(isRight({ hardwareReport: null })).toBe(false)
  // A missing report is excused when the program isn't packaged or the engine is skipped; the line
  // above shows that it isn't otherwise.
  expect(isRight({ hardwareReport: null, isPackaged: false })).toBe(true)
  expect(isRight({ hardwareReport: null, skipQuorlix: true })).toBe(true)
  expect(isRight({ qwen4LocalInModels: false })).toBe(false)
  // The same missing model fails on arm64 and passes on x64, so the demand depends on the chip.
  expect(isRight({ qwen4LocalInModels: false, platform: 'darwin', arch: 'x64' })).toBe(true)
})

test('an adapter is only published when it changes nothing but how the model attends', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-adapter-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  // Reading the modules is part of the call, so the cut file below may fail there or in the audit;
  // the last expectation accepts either.
  const publish = (file: Buffer) =>
    publishAdapter({
      name: 'small',
      baseModelSha256: 'a'.repeat(64),
      adapterSha256: 'b'.repeat(64),
      adapterBytes: file.length,
      shared: { btmh: 'c'.repeat(64), piecesRoot: 'd'.repeat(64) },
      modules: readLoraModules(file, 'small.gguf', { mean: 0.01, max: 0.02 }),
    })
  const sound = await readFile(await writeAttentionAdapter(folder))
  expect(publish(sound).manifest).toMatchObject({ n_modules: 1, rank: 4, max_rel_delta: 0.02 })
  const forbidden = await readFile(await writeAdapterFile(folder))
  // The message names both the tensor and the rule it broke.
  expect(() => publish(forbidden)).toThrow('audit failed: output.weight:target_forbidden')
  expect(() => publish(sound.subarray(0, 200))).toThrow()
})

test('a film lasts as long as what it shows, but for the parts where nothing happens', () => {
  // The gaps are 10, 1000 and 7990 ms. The first is raised to 0.04 s, the second stays 1 s, the
  // third is cut to 2.5 s, and the last frame gets 1.5 s: 5.04 s in all. The apostrophe in the
  // names tests the quoting.
  const frames = [0, 10, 1010, 9000].map((atMs) => ({ file: `/it's ${atMs}`, atMs }))
  const { list, seconds } = cut(frames)
  expect(seconds).toBeCloseTo(0.04 + 1 + 2.5 + 1.5)
  // Inside single quotes an apostrophe is written by closing the quote, escaping the apostrophe
  // and opening the quote again.
  expect(list).toMatch(/^ffconcat version 1\.0\nfile '\/it'\\''s 0'\nduration 0\.0400\n/)
  expect(list).toMatch(/duration 1\.5000\nfile '\/it'\\''s 9000'\n$/)
})
