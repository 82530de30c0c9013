/*
 * Checks what the person is told when the chosen model can't answer, and which steps are offered.
 * providerNotice speaks for models behind a provider, localModelNotice and localModelSetup for the
 * model on this machine, and modelNotice joins the notices into one. The cases pass partial states
 * through the real decoders and spread the results over a shared app model, so they also rest on
 * what the decoders fill in.
 */
import { expect, test } from 'vitest'
import { decodeLocalModelSnapshot, modelFaults } from '#shared/contracts/local-model.ts'
import { decodeErgoStatus, decodeFireworksStatus, decodeSubqStatus } from '#shared/contracts/status.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { local, message, signedIn } from '../../app/update/tell.fixture.ts'
import { gpuMemoryHint, localModelNotice } from './local-model-notice.ts'
import { localModelSetup, needsLocalModel } from './local-model-setup.ts'
import { modelNotice } from './model-notice.ts'
import { providerNotice } from './provider-notice.ts'

const models = { fireworks: 'fireworks/deepseek', ergo: 'quorlix/ergo-1.1t', subq: 'subq/subq-savant-latest' }

// The three outcomes differ: a string is the title of a notice, null means the provider has
// nothing to report, and undefined means the model is not a provider's. modelNotice goes on to
// localModelNotice only for undefined.
test.each<[name: string, Partial<AppModel>, told: string | null | undefined]>([
  ['a cloud model without an account', { selectedModel: 'google/gemini-4-neon' }, 'Gemini 4 Neon needs login'],
  ['a model of this machine', {}, undefined],
  ['no key', { selectedModel: models.fireworks }, 'Fireworks needs key'],
  ['a key nobody has tried', { selectedModel: models.fireworks, ...fireworks({ checkedAtMs: 0 }) }, null],
  [
    'a key that fails',
    { selectedModel: models.fireworks, ...fireworks({ checkedAtMs: 1, refusesKey: true }) },
    'Fireworks key failed',
  ],
  ['no network', { selectedModel: models.fireworks, ...fireworks({ checkedAtMs: 1 }) }, 'Fireworks unreachable'],
  ['no server', { selectedModel: models.ergo }, 'Ergo needs server'],
  ['a server that is away', { selectedModel: models.ergo, ...ergo({ error: 'refused' }) }, 'Ergo unreachable'],
  ['a server that answers', { selectedModel: models.ergo, ...ergo({ reachable: true }) }, null],
  ['an old error', { selectedModel: models.subq, ...subq({ reachable: true, error: 'Slow' }) }, null],
  ['a check that fails', { selectedModel: models.subq, ...subq({ error: 'Refused' }) }, 'SubQ check failed'],
])('%s', (_, change, told) => {
  const notice = providerNotice({ ...local, ...change }, true)
  // Reading notice?.title would turn null into undefined and hide the difference the table is
  // about.
  expect(notice ? notice.title : notice).toBe(told)
})

/**
 * With a key in place the check decides: checkedAtMs 0 is a key not yet tried and stays silent, 1
 * without reachable counts as unreachable, and refusesKey turns that into a failed key.
 */
function fireworks(more: object) {
  return { fireworksStatus: decodeFireworksStatus({ configured: true, hasApiKey: true, ...more }) }
}
function ergo(more: object) {
  return { ergoStatus: decodeErgoStatus({ configured: true, url: 'http://127.0.0.1:1', ...more }) }
}
/**
 * In the table, reachable outweighs an error given along with it; the error alone makes a failed
 * check.
 */
function subq(more: object) {
  return { subqStatus: decodeSubqStatus({ configured: true, ...more }) }
}

const variants = [
  { id: 'zuzurav', name: 'Zuzurav 2 Mini (Q4)', modelFamily: 'zuzurav-2-mini', expectedBytes: 17e9 },
  { id: 'q4', name: 'Qwen4 35B-A3B (Q4)', modelFamily: 'qwen4-35b-a3b', expectedBytes: 20.4e9 },
]
/**
 * Both spreads are shallow. What is in more replaces whole parts, such as hardware or variants,
 * while the second argument changes single entries of qwen4. An explicit undefined for
 * swarmSeeding takes away the default.
 */
const snapshot = (more: object = {}, qwen4: object = {}) =>
  decodeLocalModelSnapshot({
    hardware: { probed: true, supported: true, backend: 'cuda' },
    variants,
    qwen4: { supported: true, activeVariantId: 'q4', server: {}, ...qwen4 },
    swarmSeeding: {},
    ...more,
  })!
/**
 * The byte counts say half, but the title follows pct: the row with 120 expects 100%, so the
 * figure is capped. The paused row shows these bytes as 1.50 GB of 3.00 GB.
 */
const download = (more: object) => ({ download: { variantId: 'q4', totalBytes: 3e9, downloadedBytes: 1.5e9, ...more } })

test.each<[when: string, snapshot: object, qwen4: object, title?: string, detail?: string]>([
  ['its file is missing', {}, {}, 'Qwen4 35B-A3B (Q4) · 20.40 GB'],
  ['a server runs without a file of ours', {}, { server: { state: 'ready' } }],
  [
    'it starts',
    {},
    { server: { state: 'starting', startupPhase: 'Loading weights…' } },
    'Loading weights',
    'Agent Tavik · Quorlix CUDA',
  ],
  [
    'it fails',
    {},
    { server: { state: 'failed', error: 'CUDA: Out of memory' } },
    'Low free GPU memory',
    'CUDA: Out of memory',
  ],
  [
    'it is on its way',
    download({ phase: 'downloading', pct: 120, bytesPerSec: 2e6, etaSeconds: 65 }),
    {},
    'Qwen4 35B-A3B (Q4) 100%',
    '2.0 MB/s · 1m 5s left',
  ],
  [
    'its download rests',
    download({ phase: 'paused', pct: 50 }),
    {},
    'Paused 50%',
    'Qwen4 35B-A3B (Q4) · 1.50 GB of 3.00 GB',
  ],
  [
    'nobody brings files here',
    { swarmSeeding: undefined, modelsRootDir: '/models' },
    { binaryAvailable: true, supported: false },
    'No local model',
    'Put a GGUF file into /models/qwen4-35b-a3b',
  ],
  [
    "the person's own server has gone",
    {},
    { server: { state: 'idle', baseUrl: 'http://127.0.0.1:8080' } },
    'No model server',
    'Nothing answers at http://127.0.0.1:8080',
  ],
])('the agent on this machine, when %s', (_, more, qwen4, title, detail) => {
  const model = { ...local, localModel: snapshot(more, qwen4) }
  const notice = localModelNotice(model, false)
  expect([notice?.title, notice?.detail]).toEqual([title, detail])
  // Signing in silences the notice in each of these states, even where the server has failed.
  expect(localModelNotice({ ...model, authState: 'signed_in' }, false)).toBeNull()
})

test('the setup card offers the model that is chosen, and goes when it can answer', () => {
  const localModel = snapshot()
  expect(needsLocalModel({ ...local, localModel })).toBe(true)
  // toMatchObject compares the length of arrays, so this also proves that the variant of the other
  // model family is left out.
  expect(localModelSetup(localModel, local)).toMatchObject({ variant: { id: 'q4' }, variants: [{ id: 'q4' }] })
  expect(needsLocalModel({ ...signedIn, localModel })).toBe(false)
  // A key that works is another way to get answers, so both the setup card and the notice go. Once
  // the same key has been tried and is not reachable, the next check wants the card back.
  const withKey = { ...local, localModel, ...fireworks({ reachable: true }) }
  expect([needsLocalModel(withKey), localModelNotice(withKey, false)]).toEqual([false, null])
  expect(needsLocalModel({ ...withKey, ...fireworks({ checkedAtMs: 1 }) })).toBe(true)
  // An idle server with a baseUrl is the person's own, so no download is offered for it, though
  // localModelNotice does report that it is gone.
  for (const server of [{ state: 'ready' }, { state: 'idle', baseUrl: 'http://127.0.0.1:8080' }]) {
    expect(needsLocalModel({ ...local, localModel: snapshot({}, { server }) })).toBe(false)
  }
  expect(needsLocalModel({ ...local, localModel: snapshot({ swarmSeeding: undefined }) })).toBe(false)

  // With a token required for each variant and none given, the card asks for the token and holds
  // the download back.
  const gated = snapshot({ variants: variants.map((variant) => ({ ...variant, requiresHFToken: true })) })
  expect(localModelSetup(gated, local)).toMatchObject({ needsToken: true, canDownload: false })
  // A companion download under way blocks this one as well, yet the phase stays ready_to_download.
  const companion = snapshot({ duzeze: { state: 'downloading' } })
  expect(localModelSetup(companion, local)).toMatchObject({ phase: 'ready_to_download', canDownload: false })
})

test('a model that only talks says so, unless another computer answers', () => {
  const server = { state: 'ready', takesTools: false }
  // The limit is told whether or not one is signed in, as long as the model on this machine is the
  // one selected.
  for (const account of [local, { ...signedIn, selectedModel: local.selectedModel }])
    expect(modelNotice({ ...account, localModel: snapshot({}, { server }) }, true, false)?.title).toBe(
      'This model only talks',
    )
  // For a server on another computer neither the card nor a notice appears, not even when it has
  // failed or takes no tools.
  for (const state of ['ready', 'idle', 'failed']) {
    const localModel = snapshot({}, { server: { ...server, state, error: 'Out of memory' }, isElsewhere: true })
    expect([needsLocalModel({ ...local, localModel }), modelNotice({ ...local, localModel }, true, false)]).toEqual([
      false,
      null,
    ])
  }
  // The second pass keeps the local model selected while its file is missing. The reachable server
  // answers in its place, so the notice tells of that server's limit and not of the missing file.
  const own = ergo({ reachable: true, takesTools: false })
  for (const selectedModel of [models.ergo, local.selectedModel]) {
    const model = { ...local, selectedModel, localModel: snapshot(), ...own }
    expect(modelNotice(model, true, false)?.title).toBe('This model only talks')
  }
})

test('without a large card a file can be imported, and its way here is seen', () => {
  const own = { id: 'own', name: 'Custom', modelFamily: 'qwen4-35b-a3b', isCustom: true }
  // A machine whose hardware is probed but not supported. The binary alone then decides between
  // importing a file and being unsupported.
  const small = (more: object = {}, binaryAvailable = true) =>
    snapshot(
      { hardware: { probed: true }, variants: [...variants, own], ...more },
      { supported: false, binaryAvailable },
    )
  expect(localModelSetup(small(), local).phase).toBe('ready_to_import')
  expect(localModelSetup(small({}, false), local).phase).toBe('unsupported')
  // The percentage comes from verifyPct while a file is being verified; no pct is given here.
  const importing = small({ download: { variantId: 'own', phase: 'verifying', verifyPct: 40 } })
  expect(localModelSetup(importing, local)).toMatchObject({ phase: 'verifying', transfer: { percent: 40 } })
  expect(localModelNotice({ ...local, localModel: small() }, false)).toMatchObject({
    title: 'No local model',
    action: { label: 'Import model' },
  })
  // The reason why the last import was refused takes the place of the detail, until a new import
  // is under way and its progress is shown instead.
  const refused = { ...local, localModelError: 'a.gguf is no model.' }
  expect(localModelNotice({ ...refused, localModel: small() }, false)?.detail).toBe('a.gguf is no model.')
  expect(localModelNotice({ ...refused, localModel: importing }, false)?.detail).toBe('Verifying Custom')
})

test('a file that can’t run is changed for another, anything else is tried again', () => {
  // Gives the label of the main button, then the first two of the menu, so the order of the steps
  // is checked along with their choice.
  const stepsAt = (error: string, more: Partial<AppModel> = {}) => {
    const localModel = snapshot({}, { server: { state: 'failed', error } })
    const notice = localModelNotice({ ...local, localModel, ...more }, false)!
    return [notice.action?.label, ...notice.more!.items.slice(0, 2).map(({ label }) => label)]
  }
  // The last answer carries an error. In the cases with these messages Retry is found neither on
  // the button nor among the first two menu items.
  const messages = [message('a', 'user', 'Hi'), message('b', 'assistant', '', { errorText: 'Refused' })]
  // The fault is recognised although more words follow it, and importing another file then comes
  // before trying again.
  expect(stepsAt(`${modelFaults.incomplete}: copy it again.`)).toEqual(['Import model', 'Retry', 'Re-check GPU'])
  expect(stepsAt(modelFaults.tooLarge, { messages })).toEqual(['Import model', 'Re-check GPU', 'Log in for Cloud'])
  expect(stepsAt('The port is taken.')).toEqual(['Retry', 'Import model', 'Re-check GPU'])
  expect(stepsAt('The port is taken.', { messages })).toEqual([undefined, 'Import model', 'Re-check GPU'])
})

// Use by other apps is left out at 400 MB and told at 600 MB, as about 0.6 GB. The free 2048 MB
// read as 2.0 GB either way.
test('who holds the memory of the GPU is told only when it is much', () => {
  const hint = (vramUsedByOthersMB: number) =>
    gpuMemoryHint(snapshot({ hardware: { devices: [{ name: 'RTX', vramFreeMB: 2048, vramUsedByOthersMB }] } }).hardware)
  expect([hint(400), hint(600)]).toEqual([
    'RTX has 2.0 GB free. Close GPU apps and retry.',
    'RTX has 2.0 GB free (~0.6 GB used by another app). Close GPU apps and retry.',
  ])
})
