/*
 * Drives the local model controller as a page would, by calling its invoke methods, and checks the
 * settings, server states and pushed snapshots that result. Most tests start a controller of their
 * own from the fixture, put model files in its folder and then act, so order matters within a test
 * but not between them. Work that no answer waits for is polled for, not read once. The progress
 * view and the push throttle are tested alone, without a controller.
 */
import { existsSync, mkdirSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { defaultCloudModelId } from '#shared/models/cloud-models.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID, LOCAL_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { writeModelFile } from '#test/peers/model-file.ts'
import { startController } from './controller.fixture.ts'
import { buildDownloadProgressView } from './snapshot/download-view.ts'
import { ThrottledPush } from './throttled-push.ts'

const qwen4Folder = '.vantrel/models/qwen4-35b-a3b'
/**
 * Two variants of one model. Their files share a folder and are told apart by file name, Q8_0 and
 * Q4_K_M.
 */
const q8 = 'qwen4-35b-a3b-q8_0'
const q4 = 'qwen4-35b-a3b-q4km'

test('a model is there once its file is, and one server runs at a time', async () => {
  const { models, invoke, putFile, putZuzurav, pushed, settings, states } = await startController()
  expect(models.buildSnapshot()).toMatchObject({
    hardware: { probed: false, verdict: 'LM_HW_NO_GPU', recommendedCtx: 32_768 },
    qwen4: { installed: false },
  })
  // The first look has to be over, because lookAgain returns at once, without a push, while there
  // is no hardware report.
  await models.ensureProbed()
  putFile(`${qwen4Folder}/anything.gguf`)
  await models.lookAgain()
  expect(pushed.at(-1)).toMatchObject({ qwen4: { installed: true, server: { state: 'idle' } } })
  await putZuzurav()
  const { snapshot } = await invoke('localModelServerStart')
  // The file is called anything.gguf, which is no catalogue variant's file name, so it counts as
  // the person's own and the custom variant is active.
  expect(snapshot).toMatchObject({
    hardware: { probed: true, supported: true, backend: 'cuda' },
    qwen4: { installed: true, activeVariantId: 'qwen4-35b-a3b-custom', server: { state: 'ready' } },
    variants: expect.arrayContaining([expect.objectContaining({ id: 'zuzurav-2-mini', state: 'ready' })]),
  })

  // Saving the setting moves no server yet. The endpoint stays null until the restart, which
  // serves the model that is selected by then.
  settings.savePrefs({ selectedModel: 'quorlix/zuzurav-2-mini' })
  expect(models.getLocalQuorlixEndpoint()).toBeNull()
  expect(await invoke('localModelServerRestart')).toMatchObject({ ok: true })
  // The first state is the Qwen4 server's, the second Zuzurav's. Starting the one has stopped the
  // other.
  expect(states()).toEqual(['idle', 'ready'])
  expect(models.getLocalQuorlixEndpoint()).toMatchObject({
    baseUrl: expect.stringMatching(/^http:/),
    modelLabel: expect.stringContaining('Zuzurav 2 Mini (Local · '),
    gpuLabel: expect.stringMatching(/./),
  })
  const localQuorlixEndpoint = models.getLocalQuorlixEndpoint()
  expect(await models.diagnostics()).toMatchObject({ quorlix: { telemetry: null, localQuorlixEndpoint } })
  // The desk throws for an id that the catalogue lacks, and the controller turns that into an
  // answer with ok false, so the call doesn't reject.
  expect(await invoke('localModelSelectVariant', { variantId: 'zuzurav-3' })).toMatchObject({
    ok: false,
    error: 'Unknown local model variant: zuzurav-3',
  })
})

test('an opening page hears whether there is a model before the hardware is known', async () => {
  // Keeps the look at the hardware open until the test resolves it, while the look for a running
  // server can finish.
  const probing = Promise.withResolvers<void>()
  const { models, pushed } = await startController({ probing: probing.promise })
  // Not awaited here: state() ends only after the hardware is known, so waiting now would hang the
  // test.
  const state = models.state()
  await vi.waitFor(() => expect(pushed.at(-1)).toMatchObject({ hardware: { probed: false } }))
  probing.resolve()
  expect(await state).toMatchObject({ localModel: { hardware: { probed: true } } })
  expect(pushed.at(-1)).toMatchObject({ hardware: { probed: true } })
})

test('a variant that fails its test makes way for the last one that passed', async () => {
  const { models, invoke, putFile, qwen4, settings } = await startController()
  putFile(`${qwen4Folder}/Qwen4-35B-A3B-Q8_0.gguf`)
  putFile(`${qwen4Folder}/Qwen4-35B-A3B-Q4_K_M.gguf`)
  const choose = (variantId: string) => invoke('localModelSelectVariant', { variantId, verifyOnActivate: true })
  // Q8 passes and is stored as the last verified selection. That entry is what the failing Q4 goes
  // back to in the next step.
  expect(await choose(q8)).toMatchObject({ ok: true, prefs: { localModelLastVerifiedSelection: { variantId: q8 } } })
  expect(await choose(q4)).toMatchObject({
    ok: false,
    error: 'Post-load qualification failed (qualify_failed).',
    rolledBack: true,
    prefs: { localModelQwen4VariantId: q8 },
    snapshot: { rollbackNotice: { failedVariantId: q4, restoredVariantId: q8 }, qwen4: { activeVariantId: q8 } },
  })
  expect(qwen4.getServerSnapshot()).toMatchObject({ state: 'ready', modelFile: 'Qwen4-35B-A3B-Q8_0.gguf' })
  // Variants that were never tested have no qualificationPassed at all, so the filter leaves just
  // the two that were tried.
  const rows = models.buildSnapshot().variants.filter(({ qualificationPassed }) => qualificationPassed !== undefined)
  // Rows come in the snapshot's order, not in the order of testing: Q4 stands first although Q8
  // was tried before it.
  expect(rows.map(({ id, qualificationPassed }) => [id, qualificationPassed])).toEqual([
    [q4, false],
    [q8, true],
  ])
  // A receipt must not say of one model what another has shown.
  expect((await invoke('localModelQualify', { variantId: q4 })).error).toContain('another model is in use')

  // With no verified selection left there is nothing to go back to, so the failed Q4 stays the
  // chosen variant and rolledBack is false.
  settings.savePrefs({ localModelLastVerifiedSelection: null })
  expect(await choose(q4)).toMatchObject({ ok: false, rolledBack: false, prefs: { localModelQwen4VariantId: q4 } })
})

test('a running server follows the settings, and an idle one stays idle', async () => {
  const { models, invoke, putFile, pushed, qwen4, settings, states } = await startController({ vramGB: 4 })
  putFile(`${qwen4Folder}/anything.gguf`)
  // Plays the part of the settings: the old preferences are read before saving, since
  // onPrefsChange finds out what to do by comparing both.
  const change = (patch: object) => {
    const before = settings.getPrefs()
    models.onPrefsChange(settings.savePrefs(patch), before)
  }
  change({ localModelQwen4ContextTokens: 8192 })
  // Read at once, on purpose. The changed setting gives one push, and the background work gives
  // another when it ends, even though it had no running server to restart.
  expect([pushed.length, states()[0]]).toEqual([1, 'idle'])

  const { snapshot } = await invoke('localModelServerStart')
  const supported = (snapshot as LocalModelSnapshot).variants.filter(({ supportedOnHardware }) => supportedOnHardware)
  // With 4 GB no catalogue variant fits, but a person's own file is still allowed to run.
  expect(supported.map(({ id }) => id)).toEqual(['qwen4-35b-a3b-custom'])
  change({ localModelQwen4ContextTokens: 16_384 })
  // Polled because onPrefsChange starts the restart in the background and returns before the
  // server is up.
  await expect.poll(() => qwen4.getServerSnapshot()).toMatchObject({ state: 'ready', ctx: 16_384 })
  // Through the invoke method the restart is part of the answer, so the snapshot already shows
  // 4096 in the setting and in the server. The stored entry also holds mtpEnabled, which the
  // request doesn't name.
  const config = { modelId: 'qwen4-35b-a3b', contextTokens: 4096 }
  expect(await invoke('localModelSetEntryConfig', config)).toMatchObject({
    prefs: { localModelQwen4ContextTokens: 4096, localModelConfigs: { 'qwen4-35b-a3b': { mtpEnabled: true } } },
    snapshot: { qwen4: { effectiveContextTokens: 4096, server: { ctx: 4096 } } },
  })
})

test('the chosen model is warmed unless a turn runs', async () => {
  // The model file and the prewarm setting are there throughout. What differs between the three
  // calls is whether a turn runs and whether localOnlyMode is on, and one obstacle is enough to
  // keep the server idle.
  const { models, putFile, settings, states, turn } = await startController({ prefs: { localModelPrewarm: true } })
  putFile(`${qwen4Folder}/anything.gguf`)
  turn.isActive = true
  await models.probeAndPrewarmIfConfigured()
  expect(states()[0]).toBe('idle')
  turn.isActive = false
  settings.savePrefs({ localOnlyMode: false })
  await models.probeAndPrewarmIfConfigured()
  expect(states()[0]).toBe('idle') // the agent works in the cloud
  settings.savePrefs({ localOnlyMode: true })
  await models.probeAndPrewarmIfConfigured()
  expect(states()[0]).toBe('ready')
})

test('a download is refused in words for people', async () => {
  const fetched: string[] = []
  // The transfer only notes the id, and the store counts as busy from the first note on. So the
  // first accepted download makes the next request meet a busy store.
  const { invoke, settings } = await startController({
    vramGB: 60,
    prefs: { localModelBootstrapEnabled: false },
    transfers: { isBusy: () => fetched.length > 0, download: async (id) => void fetched.push(id) },
  })
  const download = (variantId: string) => invoke('localModelStartDownload', { variantId })
  expect((await download('qwen4-35b-a3b-custom')).error).toContain('must be imported')
  expect((await download('zuzurav-2-mini-abliterated-mix16g')).error).toContain('requires a Hugging Face token')
  expect(await download(q8)).toMatchObject({ ok: true, started: true, variantId: q8 })
  // Asking for a download also chooses the variant, before its file has come.
  expect(settings.getPrefs().localModelQwen4VariantId).toBe(q8)
  expect((await download(q4)).error).toBe('A local model download or verification is already in progress.')
  // The refused requests never got as far as the transfer: of four, only Q8 was fetched.
  expect(fetched).toEqual([q8])
  // The wish is kept, and the page that had it learns so.
  const small = await startController({ vramGB: 1 })
  const wish = { companionId: 'qwen4-mtp-q4km', enabled: true }
  expect(await small.invoke('localModelToggleCompanion', wish)).toMatchObject({
    ok: false,
    error: expect.stringMatching(/GiB|GB/),
    prefs: { localModelQwen4MtpEnabled: true },
  })
})

test('a file that somebody has put there keeps its name, and goes only when they agree', async () => {
  const { choose, invoke, models } = await startController()
  const folder = path.join(models.buildSnapshot().modelsRootDir, 'qwen4-35b-a3b')
  const file = await writeModelFile(folder, { fileName: 'my-model.gguf' })
  // Two levels above the model's folder, so beside the models root. It has to survive a delete
  // that was declined and go with one that was agreed to.
  const read = path.join(folder, '../../cache/quorlix/conversations')
  mkdirSync(read, { recursive: true })
  // The name shown is the file's name without its extension, as no catalogue variant gives it one.
  expect(models.buildSnapshot().qwen4).toMatchObject({ installed: true, modelName: 'my-model' })
  // Swarm can share it without a restart.
  await invoke('localModelGetState')
  const shareable = () => models.buildSnapshot().swarmSeeding?.torrents?.map(({ filePath }) => filePath)
  // Polled because the swarm takes up the file on its own, after the answer has been given.
  await expect.poll(shareable).toEqual([file])
  const own = { variantId: 'qwen4-35b-a3b-custom' }
  expect(await invoke('localModelVerify', own)).toMatchObject({ ok: true })
  // The fixture's person says no until choose.deletes is set, so this ends as canceled and both
  // paths remain.
  expect(await invoke('localModelDelete', own)).toMatchObject({ canceled: true })
  expect([file, read].map(existsSync)).toEqual([true, true])
  choose.deletes = true
  expect(await invoke('localModelDelete', own)).toMatchObject({ ok: true, snapshot: { qwen4: { installed: false } } })
  expect([file, read].map(existsSync)).toEqual([false, false])
})

test('a model goes without disturbing another one that is in use', async () => {
  // Both files will be there, so the setting decides which is served: Q8.
  const { choose, invoke, putFile, states } = await startController({ prefs: { localModelQwen4VariantId: q8 } })
  choose.deletes = true
  putFile(`${qwen4Folder}/Qwen4-35B-A3B-Q8_0.gguf`)
  putFile(`${qwen4Folder}/Qwen4-35B-A3B-Q4_K_M.gguf`)
  await invoke('localModelServerStart')
  // Q4 isn't the one being served, so its file can go while the server runs on. Deleting Q8 below
  // has to stop the server.
  await invoke('localModelDelete', { variantId: q4 })
  expect(states()[0]).toBe('ready')
  await invoke('localModelDelete', { variantId: q8 })
  expect(states()[0]).toBe('idle')
})

test('any file that chats can be imported, and an adapter that is none is refused', async () => {
  const { invoke, models, choose, states, settings } = await startController({ vramGB: 4 })
  // Written outside the Qwen4 folder, so the model isn't installed until it is imported. The
  // picker will hand out this path.
  choose.file = await writeModelFile(path.join(models.buildSnapshot().modelsRootDir, 'swarm'))
  await invoke('localModelServerStart')
  const slot = models.buildSnapshot().variants.find(({ id }) => id === 'qwen4-35b-a3b-custom')
  // An empty slot keeps its general name. It takes the file's name, test-model, once something is
  // imported.
  expect(slot).toMatchObject({ name: 'Your own model file', installed: false, supportedOnHardware: true })
  expect(await invoke('localModelImportGguf')).toMatchObject({
    ok: true,
    prefs: { localModelQwen4VariantId: 'qwen4-35b-a3b-custom' },
    snapshot: { qwen4: { installed: true, supported: true, modelName: 'test-model' } },
  })
  expect(await invoke('localModelImportGguf')).toMatchObject({ canceled: true }) // the first one is to stay
  expect(await invoke('localModelDelete', { variantId: slot!.id })).toMatchObject({ canceled: true })
  // The chosen file is a whole model, not an adapter. It is refused before anything is saved,
  // which the check of activeLoraId below confirms.
  expect(await invoke('localModelSetLora', { loraPath: choose.file })).toMatchObject({
    ok: false,
    error: expect.stringContaining('does not appear to be a GGUF LoRA adapter'),
  })
  expect(settings.getPrefs().localModelConfigs['qwen4-35b-a3b']?.activeLoraId ?? null).toBeNull()
  expect(states()).toHaveLength(2)
  // Null is what the picker gives when the person chooses nothing. That counts as canceled, not as
  // an error.
  choose.file = null
  expect(await invoke('localModelImportGguf')).toMatchObject({ ok: false, canceled: true })
})

test('a model that was imported answers, also when another was just being loaded', async () => {
  const { choose, invoke, models, putFile, qwen4, states } = await startController()
  putFile(`${qwen4Folder}/Custom-Qwen4-35B-A3B.gguf`, 1)
  // Not awaited, so that the import arrives while the first model is still loading.
  const started = invoke('localModelServerStart')
  await expect.poll(states).toEqual(['starting', 'idle'])
  choose.file = await writeModelFile(path.join(models.buildSnapshot().modelsRootDir, 'swarm'))
  expect(await invoke('localModelImportGguf')).toMatchObject({ ok: true })
  await expect.poll(() => qwen4.getServerSnapshot()).toMatchObject({ state: 'ready', takesTools: true })
  // The first start must still settle, and with ok, although another model has taken its place.
  // Otherwise its caller would wait forever or see a failure.
  expect(await started).toMatchObject({ ok: true })
})

test('who shares models is told from the settings, and a swarm that has no helper says so', async () => {
  const { invoke } = await startController()
  expect(await invoke('localModelSetSwarmConfig', { seedEnabled: false, maxUploadMbps: 5 })).toMatchObject({
    prefs: { localModelSeedSwarm: false },
    snapshot: { swarmSeeding: { enabled: false, maxUploadMbps: 5, hfFirst: false, binaryAvailable: false } },
  })
  // No call rejects, so Promise.all gets five answers. A path that belongs to no transfer is
  // answered like an unknown id, while verifying has a message of its own.
  const failures = await Promise.all([
    invoke('localModelSwarmAction', { action: 'pause', torrentId: 'none' }),
    invoke('localModelSwarmAction', { action: 'verify', torrentId: 'none' }),
    invoke('localModelSwarmAction', { action: 'resume', filePath: '/etc/passwd' }),
    invoke('localModelSwarmAddTransfer', { magnet: 'magnet:?xt=urn:btih:1' }),
    invoke('localModelSwarmDriftmarkPyramid'),
  ])
  expect(failures.map(({ ok, error }) => [ok, error])).toEqual([
    [false, 'Torrent not found: none'],
    [false, 'Cannot verify BEP 52 Merkle roots on an unseeded transfer.'],
    [false, 'Torrent not found: /etc/passwd'],
    [false, 'Native vantrel-swarm helper binary is unavailable.'],
    [false, 'No Driftmark catalogue is set. DRIFTMARK_URL gives its address.'],
  ])
})

test('of all files people see the one that moves, else one that waits', () => {
  const file = { downloadedBytes: 333, expectedBytes: 1000, verifyPct: 0 }
  const [here, waiting] = [
    { ...file, id: 'here', state: 'ready' } as const,
    { ...file, id: 'waiting', state: 'paused' } as const,
  ]
  const coming = { ...file, id: 'coming', state: 'downloading' } as const
  // These figures differ from the file's own on purpose: 500 of 1000 gives 50 percent, 333 of 1000
  // gives 33, so the result shows which source was used.
  const progress = {
    ...file,
    variantId: 'coming',
    downloadedBytes: 500,
    totalBytes: 1000,
    bytesPerSec: 7,
    etaSeconds: 71,
  }
  const download = (...files: (typeof here | typeof waiting | typeof coming)[]) =>
    buildDownloadProgressView(files, progress, 100)
  expect(download(waiting, coming)).toMatchObject({ active: true, variantId: 'coming', pct: 50, bytesPerSec: 7 })
  // Nothing is moving, so the progress record, which is about another file, is left out: the
  // percentage comes from the paused file and the speed is 0, not 7.
  expect(download(here, waiting)).toMatchObject({ active: false, phase: 'paused', pct: 33, bytesPerSec: 0 })
  // A file that is ready neither moves nor waits. The view is idle and names no variant, although
  // the file has 333 bytes to show.
  expect(download(here)).toMatchObject({ phase: 'idle', variantId: null, pct: 0, verifyPct: 100 })
})

test('a companion goes while its server is stopped', async () => {
  const steps: string[] = []
  const { invoke, putFile, states } = await startController({
    transfers: {
      // Notes the server's state before and after stopServer, to prove that the server is still up
      // when the deletion begins and down once the callback has ended.
      async deleteCompanion(_, { stopServer }) {
        steps.push(states()[0]!)
        await stopServer()
        steps.push(states()[0]!)
      },
    },
  })
  putFile(`${qwen4Folder}/anything.gguf`)
  await invoke('localModelServerStart')
  await invoke('localModelDeleteCompanion', { companionId: 'qwen4-mtp-q4km' })
  expect(steps).toEqual(['ready', 'idle'])
  // The server comes back without being asked. This is polled, as it may still be loading when the
  // answer arrives.
  await expect.poll(() => states()[0]).toBe('ready')
  expect((await invoke('localModelDeleteCompanion', { companionId: 'other' })).error).toContain(
    'Invalid Qwen4 companion',
  )
})

test('a small model answers until the large one is here and nobody is disturbed', async () => {
  const large = Promise.withResolvers<void>()
  // A variable, read anew at each call by the wrapper below, so that later steps can swap in
  // another outcome without a new controller.
  let download = () => large.promise
  const { invoke, models, putFile, putZuzurav, pushed, qwen4, settings, states, turn } = await startController({
    transfers: { download: () => download() },
  })
  await putZuzurav()
  // Answers while the download is still open. The small model's file is there already, so it can
  // serve in the meantime.
  await invoke('localModelStartDownload', { variantId: q8 })
  const text = () => models.buildSnapshot().bootstrap?.statusText
  await expect.poll(text).toBe('Ready now (Starter) · Upgrading to Qwen4 35B-A3B…')
  expect((await invoke('localModelStartBootstrap')).error).toContain('already in progress')
  expect(settings.getPrefs().selectedModel).toBe(LOCAL_MODEL_OPTION_ID)

  turn.isActive = true
  // The file has to be there before the download resolves, because the upgrade goes on from that
  // moment.
  putFile(`${qwen4Folder}/Qwen4-35B-A3B-Q8_0.gguf`)
  large.resolve()
  // A turn is running on the small model, so the switch waits. Until then the states stay idle for
  // Qwen4 and ready for Zuzurav.
  await expect.poll(text).toContain('Waiting for active turn')
  expect(states()).toEqual(['idle', 'ready'])
  turn.isActive = false
  // No call sets this off: the upgrade notices by itself that the turn is over, and then changes
  // servers and the selected model.
  await expect.poll(text).toBe('Qwen4 35B-A3B active')
  expect(states()).toEqual(['ready', 'idle'])
  expect(settings.getPrefs().selectedModel).toBe(AGENT_TAVIK_MODEL_OPTION_ID)
  expect(pushed.at(-1)?.qwen4?.activeVariantId).toBe(q8)

  // The next large one comes while this one goes on answering.
  const next = Promise.withResolvers<void>()
  download = () => next.promise
  await invoke('localModelStartDownload', { variantId: q4 })
  turn.isActive = true
  putFile(`${qwen4Folder}/Qwen4-35B-A3B-Q4_K_M.gguf`)
  // A push beyond this count shows that the end of the download has been noticed. Without that
  // wait the next check could pass merely because nothing had happened yet.
  const told = pushed.length
  next.resolve()
  await expect.poll(() => pushed.length).toBeGreaterThan(told)
  const served = () => qwen4.getServerSnapshot().modelFile
  expect([served(), ...states()]).toEqual(['Qwen4-35B-A3B-Q8_0.gguf', 'ready', 'idle'])
  turn.isActive = false
  await expect.poll(served).toBe('Qwen4-35B-A3B-Q4_K_M.gguf')
  expect(settings.getPrefs().selectedModel).toBe(AGENT_TAVIK_MODEL_OPTION_ID)

  // With awaitCompletion the answer comes after the upgrade has ended, so its snapshot can be
  // checked without polling.
  const upgrade = () => invoke('localModelStartBootstrap', { targetVariantId: q4, awaitCompletion: true })
  // A paused download is no failure: the answer is ok and the phase returns to idle. The error
  // "Disk full." further down gives ok false and keeps its message.
  download = () => Promise.reject(new Error('Download paused for "x".'))
  // Whoever works with a model elsewhere stays there.
  settings.savePrefs({ selectedModel: defaultCloudModelId })
  expect(await upgrade()).toMatchObject({ ok: true, snapshot: { bootstrap: { phase: 'idle' } } })
  expect(settings.getPrefs().selectedModel).toBe(defaultCloudModelId)
  download = () => Promise.reject(new Error('Disk full.'))
  expect(await upgrade()).toMatchObject({
    ok: false,
    snapshot: { bootstrap: { phase: 'failed', error: 'Disk full.' } },
  })
})

test('progress is told now and then, a change at once, and nothing after the end', () => {
  vi.useFakeTimers()
  const push = vi.fn()
  const pages = new ThrottledPush(push, 250)
  // Asks at 0, 100, 200, 300, 400 and 500 ms. The first goes out at once, the others are gathered
  // into one push per 250 ms, and the request at 500 ms is still waiting when the loop ends at
  // 600.
  for (const _ of Array.from({ length: 6 })) {
    pages.soon()
    vi.advanceTimersByTime(100)
  }
  expect(push).toHaveBeenCalledTimes(3) // at 0, 250 and 500 ms
  pages.soon()
  // Pushes at 600 ms and takes the waiting request along. That one was due at 750, so at 800 the
  // count would be 5 if it had been kept.
  pages.now()
  vi.advanceTimersByTime(200)
  expect(push).toHaveBeenCalledTimes(4)
  pages.soon()
  // The request made at 800 ms is still waiting, as the last push was at 600. Disposing drops it,
  // so a further second brings nothing.
  pages.dispose()
  vi.advanceTimersByTime(1000)
  expect(push).toHaveBeenCalledTimes(4)
  vi.useRealTimers()
})
