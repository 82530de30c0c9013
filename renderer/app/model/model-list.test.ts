/*
 * Checks how the host's model list is decoded, how the models of this machine and of the person's
 * own servers join it, and what the picker rows then say of them. Snapshots and statuses pass
 * through the real decoders, so a case tells only the fields it is about and the decoders settle
 * the rest. `buildModelList` gives the entries, `buildModelPickerRows` turns them into rows, and
 * the `chosen…` functions and `onlyTalks` answer for the selected model. Several cases compare
 * with `toBe`, since keeping the same record is part of what is promised.
 */
import { expect, test } from 'vitest'
import { decodeLocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { decodeErgoStatus, decodeFireworksStatus } from '#shared/contracts/status.ts'
import { decodeModelList, pickerModels } from '#shared/models/picker-models.ts'
import { onlyTalks } from './local-model.ts'
import { buildModelList, type ModelSources } from './model-list.ts'
import { buildModelPickerRows, chosenContextLimit, chosenName, modelPickerRows, type RowSources } from './model-rows.ts'

/**
 * Nobody has told anything yet. Each case spreads this and replaces only the sources it needs.
 */
const nothing: ModelSources = { localModel: null, ergoStatus: null, subqStatus: null, fireworksStatus: null }

/**
 * `told` is spread last, so a case may also replace the hardware or the variants given here.
 */
const localModel = (told: object) =>
  decodeLocalModelSnapshot({
    hardware: { supported: true, backend: 'cuda', gpuVramTotalGB: 24 },
    variants: [],
    ...told,
  })

const zuzurav = { id: 'zuzurav-2-mini', name: 'Zuzurav 2 Mini', installed: true, expectedBytes: 17e9 }

// The id is trimmed, a name that is no string gives way to the id, and `local: 'yes'` is dropped
// as it is no boolean. Entries with a numeric id, a blank id or no record at all vanish, and
// anything but an array gives an empty list.
test('the list of the host', () => {
  const sent = [{ id: ' a ', name: 5, contextLimit: 1, local: 'yes' }, { id: 7 }, { id: ' ' }, ['a']]
  expect(decodeModelList(sent)).toEqual([{ id: 'a', name: 'a', contextLimit: 1 }])
  expect(decodeModelList(sent[0])).toEqual([])
})

test('models of this machine and of the person join the list, each in its place', () => {
  const ids = (sources: Partial<ModelSources>, models = [{ id: 'google/gemini-4-neon', name: 'Neon' }]) =>
    buildModelList(models, { ...nothing, ...sources }).map(({ id }) => id)
  // An empty list stands for the default one: the agent and the first three cloud models.
  expect(ids({}, [])).toHaveLength(4)
  // A list that came without the agent gets it at the front.
  expect(ids({})).toEqual(['agent-tavik/agent-tavik', 'google/gemini-4-neon'])
  // Zuzurav and Ergo are appended, while Qwen4 is put right behind Zuzurav, before Ergo.
  expect(
    ids({ localModel: localModel({ qwen4: {} }), ergoStatus: decodeErgoStatus({ url: 'http://127.0.0.1:8091' }) }),
  ).toEqual([
    'agent-tavik/agent-tavik',
    'google/gemini-4-neon',
    'quorlix/zuzurav-2-mini',
    'quorlix/qwen4-35b-a3b',
    'quorlix/ergo-1.1t',
  ])
})

test('limits follow the servers', () => {
  const fireworks = (maxCtx: number) =>
    buildModelList([], { ...nothing, fireworksStatus: decodeFireworksStatus({ hasApiKey: true, maxCtx }) }).at(-1)
  // 2048 is below the least context of 4096, so the model's usual limit stands; 500_000 is taken
  // as told.
  expect([2048, 500_000].map((maxCtx) => fireworks(maxCtx)?.contextLimit)).toEqual([1_048_576, 500_000])
  // A key that was never checked counts as ready, even when the limit told is 0.
  expect(fireworks(0)?.ready).toBe(true)
  const local = buildModelList([], {
    ...nothing,
    localModel: localModel({ effectiveContextTokens: 100_000, qwen4: { effectiveContextTokens: 40_000 } }),
  })
  // The last two entries are Zuzurav and Qwen4. The output limit follows the context: 10_000 is a
  // quarter of 40_000, while Zuzurav stays at 8192 in spite of its 100_000.
  expect(local.slice(-2).map(({ outputLimit }) => outputLimit)).toEqual([8192, 10_000])
})

// The first result is fed back in, as `merge` can only keep a list whose entries already hold the
// same values. Progress of a download is no part of an entry, so the very same list must come
// back.
test('a snapshot that changes nothing in the list leaves it as it is', () => {
  const before = { ...nothing, localModel: localModel({ variants: [zuzurav] }) }
  const list = buildModelList([], before)
  const later = localModel({ variants: [zuzurav], download: { phase: 'downloading', pct: 12 } })
  expect(buildModelList(list, { ...before, localModel: later })).toBe(list)
})

/**
 * Signed in and without a local model, so the agent has no row unless a case gives it something to
 * run on.
 */
const shown: RowSources = { ...nothing, availableModels: [], authState: 'signed_in' }

// `local_only` makes sure that the agent's row is there and comes first. The configured Fireworks
// key answers when Qwen4 isn't installed or its server has failed, and then no price of zero may
// be shown.
test('the agent is free only where a model of this machine answers', () => {
  const fireworksStatus = decodeFireworksStatus({ hasApiKey: true, configured: true })
  const note = (qwen4: object) =>
    buildModelPickerRows({ ...shown, authState: 'local_only', fireworksStatus, localModel: localModel({ qwen4 }) })[0]
      ?.detailNote
  const elsewhere = 'Local-first coding agent · Your own server or key'
  expect(note({ installed: true })).toContain('($0.00)')
  expect(note({})).toBe(elsewhere)
  expect(note({ installed: true, server: { state: 'failed' } })).toBe(elsewhere)
})

// Ergo's usual name means the program's own model and is shown in its short form. Any other name
// is that of a foreign model and is shown as it is.
test('a server of another make answers under its own name', () => {
  const selectedModel = pickerModels.ergo.id
  const names = [pickerModels.ergo.name, 'mistral-large'].map((name) =>
    chosenName({ ...shown, selectedModel, availableModels: [{ ...pickerModels.ergo, name }] }),
  )
  expect(names).toEqual(['Zozi 1.1R', 'mistral-large'])
})

test('beside another name than that of Qwen4 stands only what its server has told', () => {
  const rowOf = (modelName: string, server: object, more = { installed: true, supported: true }) => {
    const sources = { ...shown, localModel: localModel({ qwen4: { modelName, server, ...more } }) }
    expect(chosenName({ ...sources, selectedModel: pickerModels.qwen4.id })).toBe(modelName)
    return buildModelPickerRows(sources).find(({ id }) => id === pickerModels.qwen4.id)!
  }
  // `contextLimit: undefined` is deliberate here: the row must not fall back on the limit of
  // Qwen4.
  const untold = { supportsTools: false, supportsReasoning: false, contextLimit: undefined }
  const file = rowOf('tiny', { state: 'idle' })
  expect(file).toMatchObject({ name: 'tiny', local: true, statusBadge: 'Ready', ...untold })
  // `contextTokens` is worked out apart from the row and comes from the snapshot, so it is known
  // even where `contextLimit` is not.
  expect(file.contextTokens).toBe(32_768)
  // Neither the search words nor the hardware summary of Qwen4 may slip into the row of another
  // model.
  expect(JSON.stringify(file)).not.toMatch(/35b-a3b moe|gpu|nvidia/i)
  expect(rowOf('tiny', { state: 'failed' }).statusBadge).toBe('Could not start')

  const ready = { state: 'ready', baseUrl: 'http://127.0.0.1:11434', ctx: 8192, takesTools: true }
  const own = { name: 'qwen3-coder-30b', local: false, providerName: 'Your own server' }
  expect(rowOf('qwen3-coder-30b', ready)).toMatchObject({
    ...own,
    statusBadge: 'Running',
    supportsTools: true,
    contextTokens: 8192,
  })
  // The person's own server is known by its address but doesn't answer: the row still bears its
  // name, yet claims no abilities and no context.
  const away = rowOf(
    'qwen3-coder-30b',
    { state: 'idle', baseUrl: ready.baseUrl },
    { installed: false, supported: true },
  )
  expect(away).toMatchObject({ ...own, ...untold, statusBadge: 'Offline', ready: false, contextTokens: undefined })
  expect(rowOf(pickerModels.qwen4.name, { state: 'ready' })).toMatchObject({
    supportsTools: true,
    contextLimit: 32_768,
  })
})

// Qwen4 isn't installed in the first snapshot, so Ergo answers for the agent and the agent only
// talks as well. Once a Qwen4 with tools is ready, it answers instead.
test('a model that only talks is known, also when it stands in for the agent', () => {
  const talks = { configured: true, reachable: true, takesTools: false }
  const model = { ...shown, ergoStatus: decodeErgoStatus(talks), localModel: localModel({ qwen4: {} }) }
  const chosen = [pickerModels.ergo.id, pickerModels.agentTavik.id, 'google/gemini-4-neon']
  expect(chosen.map((selectedModel) => onlyTalks({ ...model, selectedModel }))).toEqual([true, true, false])
  const qwen4 = { installed: true, server: { state: 'ready', takesTools: true } }
  expect(onlyTalks({ ...model, localModel: localModel({ qwen4 }), selectedModel: pickerModels.agentTavik.id })).toBe(
    false,
  )
})

test('the agent remembers as much as the model that answers it', () => {
  const ergoStatus = decodeErgoStatus({ configured: true, maxCtx: 400_000 })
  const limit = (qwen4: object) => {
    const sources = {
      ...shown,
      ergoStatus,
      localModel: localModel({ qwen4 }),
      selectedModel: 'agent-tavik/agent-tavik',
    }
    return chosenContextLimit({ ...sources, availableModels: buildModelList([], sources) })
  }
  // Without an installed Qwen4 the agent runs on Ergo and has its 400_000; with one it has the
  // 65_536 of Qwen4, though Ergo could hold more.
  expect([limit({}), limit({ installed: true, effectiveContextTokens: 65_536 })]).toEqual([400_000, 65_536])
})

test('the agent is offered where it can work', () => {
  const first = (sources: Partial<RowSources>) => buildModelPickerRows({ ...shown, ...sources })[0]?.name
  expect(first({})).toBe('Gemini 4 Neon')
  expect(first({ authState: 'local_only' })).toBe('Agent Tavik')
  const ready = { installed: true, supported: true, server: { state: 'ready' } }
  expect(first({ localModel: localModel({ qwen4: ready }) })).toBe('Agent Tavik')
})

test('rows tell how far a model is on its way', () => {
  const badges = (told: object) =>
    buildModelPickerRows({ ...shown, localModel: localModel({ variants: [zuzurav], ...told }) })
      .slice(-2)
      .map(({ statusBadge }) => statusBadge)
  const download = { phase: 'downloading', variantId: 'qwen4-35b-a3b-q4km', pct: 42.6 }
  // The last two rows are Zuzurav and Qwen4. The variant's id begins with `qwen4-`, so only the
  // second row shows the download, with 42.6 rounded to 43.
  expect(badges({ qwen4: { supported: true }, download })).toEqual(['Ready', 'Downloading 43%'])
  // The server at the top of the snapshot is Zuzurav's; Qwen4 has its own within `qwen4`.
  expect(badges({ qwen4: {}, server: { state: 'starting' } })).toEqual(['Starting', 'Unsupported'])
  const ergoStatus = decodeErgoStatus({ configured: true, reachable: true, gpus: 8 })
  expect(buildModelPickerRows({ ...shown, ergoStatus }).at(-1)?.statusBadge).toBe('Connected · 8× GPU')
  const availableModels = decodeModelList([{ id: 'quorlix/ergo-1.1t', name: 'llama3.2:3b' }])
  const foreign = { name: 'llama3.2:3b', statusBadge: 'Connected' }
  // The number of GPUs is told only of the program's own model, not of a foreign one on the same
  // server.
  expect(buildModelPickerRows({ ...shown, availableModels, ergoStatus }).at(-1)).toMatchObject(foreign)
  const asked = { configured: true, checkedAtMs: 1, hasApiKey: true }
  const failed = [{}, { refusesKey: true }].map((told) => decodeErgoStatus({ ...asked, ...told }))
  const shownBadges = failed.map((ergoStatus) => buildModelPickerRows({ ...shown, ergoStatus }).at(-1))
  expect(shownBadges).toMatchObject([
    { statusBadge: 'Offline', costBadge: 'BYOK' },
    { statusBadge: 'Auth error', costBadge: 'BYOK' },
  ])
})

test('rows that look as before stay the same records', () => {
  const rows = modelPickerRows()
  const before = rows({ ...shown, localModel: localModel({ variants: [zuzurav], logPath: 'a' }) })
  // No row shows the path of the log, so even the list stays the same.
  expect(rows({ ...shown, localModel: localModel({ variants: [zuzurav], logPath: 'b' }) })).toBe(before)
  const after = rows({ ...shown, localModel: localModel({ variants: [{ ...zuzurav, installed: false }] }) })
  // The rows are three cloud models and Zuzurav; only the last one has changed.
  expect(after.map((row, index) => row === before[index])).toEqual([true, true, true, false])
})
