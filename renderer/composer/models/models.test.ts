/*
 * Covers the way from sources to an answerer: building the list of models, finding one row by its
 * id, and submitting a prompt with the chosen row's details. The first two tests call plain
 * functions on small records. The last one runs a submit message through `update` of the composer
 * and reads what it asks for in return.
 */
import { expect, test } from 'vitest'
import { update } from '#platform/page/testing.ts'
import { makeManagedProviderAccount, type ProviderAccount } from '../../cloud/records/provider-accounts.ts'
import { type ComposerProps, initialComposer, Msg } from '../model.ts'
import { VXComposer } from '../view/composer.tsx'
import { findComposerModel, isUnavailableModelOption } from './chosen-model.ts'
import type { ComposerRuntime } from './model-option.ts'
import { resolveComposerModels } from './resolve-models.ts'

/**
 * The blank label lets `optionOf` fall back to the provider's name, which is why 'claude' shows up
 * as 'Claude'. `more` is spread last and wins over the defaults.
 */
const account = (providerAccountId: string, more: Partial<ProviderAccount>): ProviderAccount => ({
  ...makeManagedProviderAccount('ada', 1),
  providerAccountId,
  provider: 'anthropic',
  label: ' ',
  availableModels: [],
  ...more,
})
const runtime = (runtimeId: string, more: Partial<ComposerRuntime> = {}): ComposerRuntime => ({
  runtimeId,
  displayName: runtimeId,
  kind: 'acp_local',
  hostScope: 'desktop',
  status: 'connected',
  ...more,
})

test('models come from accounts and connected agents, and only Agent Tavik can be chosen', () => {
  // 'gone' and 'never' are dropped by status, the second 'on' as a duplicate id, and 'own' because
  // it is native and its account 'claude' is listed already.
  const rows = resolveComposerModels({
    providerAccounts: [
      account('gone', { status: 'disconnected' }),
      account('late', { provider: 'openai', label: 'Work', status: 'needs_reauth' }),
      account('claude', { executionScope: 'local_only', hostOnline: false }),
    ],
    runtimes: [
      runtime('off', { status: 'offline', model: ' m ' }),
      ...[runtime('on'), runtime('on', { displayName: 'Twin' }), runtime('never', { status: 'disabled' })],
      runtime('own', { kind: 'native', providerAccountId: 'claude' }),
    ],
  })
  // One account brings several models with the same provider, badge and harness, so the Set below
  // reduces them to one line each, in list order.
  const shown = rows.map(({ provider, badge, harness }) => [provider, badge, harness].filter(Boolean).join(' | '))
  expect([...new Set(shown)]).toEqual([
    'Vantrel | Default | vx-worker',
    'Vantrel Managed | vx-worker',
    'Claude | Local · offline | claude-code',
    'Work | Reconnect | codex-app-server',
    ...['Connected Runtimes | Local', 'Connected Runtimes | Offline'],
  ])
  expect(rows.filter((row) => !isUnavailableModelOption(row)).map(({ label }) => label)).toEqual(['Agent Tavik'])
  // Connected agents come before the others. The id 'm' is the trimmed ' m ', while `runtimeId`
  // still says which agent it belongs to.
  expect(rows.slice(-2)).toMatchObject([
    { id: 'on' },
    { id: 'm', runtimeId: 'off', status: 'error', hostOnline: false },
  ])
})

test('a model is found by agent, by account, and by its bare name', () => {
  const rows = [
    { id: 'gemini', label: 'A', provider: '', providerAccountId: 'a' },
    { id: 'gemini', label: 'B', provider: '', providerAccountId: 'b' },
    { id: 'gemini', label: 'C', provider: '', runtimeId: 'c' },
  ]
  // An agent outranks an account, a vendor prefix and capitals don't matter, and an unknown id
  // ends at the first row.
  const labels = [['gemini'], ['gemini', 'b'], ['gemini', 'b', 'c'], ['google/GEMINI', 'b'], ['other']].map(
    ([id = '', ...from]) => findComposerModel(rows, id, ...from).label,
  )
  expect(labels).toEqual(['A', 'B', 'C', 'B', 'A'])
})

test('a prompt says which account, agent and program are to answer it, and how hard they think', () => {
  const tell = (prompt: string, props: ComposerProps, chips: typeof initialComposer.chips = []) =>
    update(VXComposer, { ...initialComposer, prompt, chips }, Msg.RequestedSubmit(), props).asked
  // Only the first thing asked for is compared; a submit may ask for more after it.
  const submit = (...told: Parameters<typeof tell>) => tell(...told).slice(0, 1)
  const models = [
    { id: 'claude', label: 'Claude', provider: '', providerAccountId: 'a', harness: 'claude-code' },
    { id: 'gpt', label: 'GPT', provider: '', providerAccountId: 'b', harness: 'codex-app-server' },
  ] as const
  const props = { models, runtimes: [runtime('r')], model: 'claude', providerAccountId: 'a', effort: 'max' }
  const event = (fields: object) => [{ event: fields }]
  expect(submit('Hi', props)).toMatchObject(
    event({ model: 'claude', providerAccountId: 'a', harness: 'claude-code', effort: 'max' }),
  )
  // The agent has no row in `models`, so its own id serves as the model. It doesn't declare
  // `supportsEffort`, and 'xhigh' goes out as 'low'.
  expect(submit('Hi', { ...props, selectedRuntimeId: 'r', providerAccountId: null, effort: 'xhigh' })).toMatchObject(
    event({ model: 'r', runtimeId: 'r', runtimeKind: 'acp_local', runtimeLabel: 'r', effort: 'low' }),
  )
  const unlisted = submit('Hi', { ...props, models: [], model: 'm', providerAccountId: 'late' })
  // `toEqual` also proves that no harness is made up for a model that isn't listed.
  expect(unlisted).toEqual([
    {
      event: { _tag: 'Submitted', prompt: 'Hi', attachments: [], model: 'm', providerAccountId: 'late', effort: 'max' },
    },
  ])
  // A mentioned model overrides the chosen one for this prompt and brings its own account along:
  // 'b' instead of 'a'.
  const mention = { id: 'm', kind: 'model', label: 'GPT', refId: 'gpt' } as const
  expect(submit('Hi', props, [mention])).toMatchObject(event({ model: 'gpt', providerAccountId: 'b' }))
  expect(tell('/model gpt', props)).toContainEqual({
    event: { _tag: 'ChangedModel', model: 'gpt', providerAccountId: 'b', harness: 'codex-app-server' },
  })
})
