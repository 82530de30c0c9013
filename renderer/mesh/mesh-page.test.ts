/*
 * Checks the rules of the mesh page by passing messages to its update function and reading the
 * model that comes out. Nothing is drawn and no request is awaited: answers are handed in as
 * ready-made messages. The tests share one starting model at time 0, and each spreads it into a
 * new object where it needs other values.
 */
import { expect, test } from 'vitest'
import { update } from '#platform/page/testing.ts'
import { MeshPage } from './mesh-page.tsx'
import { initialModel, Msg } from './page-shape.ts'
import { curlSample } from './playground/code-samples.ts'

const props = { account: 'ada' }
const initial = initialModel(0)

test('only who pauses reads that earning is paused', () => {
  // The answer says `enabled: false` in both cases, so the two notices can differ only through the
  // change that was sent.
  const preferences = { enabled: false, mode: 'only_me', classes: { stoba: true }, updatedAtMs: 0 } as const
  const answer = { value: { ok: true, preferences, syncedHostIds: [] } }
  const saved = (change: object) =>
    update(MeshPage, initial, Msg.SavedPreferences({ change, answer }), props).model.notice?.text
  expect(saved({ classes: { stoba: true } })).toBe('Earn preferences saved.')
  expect(saved({ enabled: false })).toBe('Earn mode paused.')
})

test('a model that the network no longer offers is left for one that it does', () => {
  const model = { id: 'b', upstreamModel: 'b', label: 'B', minTier: 'auto', contextWindow: 1 } as const
  const told = { authenticated: true, onlineNodes: 1, hostedStobas: 0, seededModels: 0, account: null, updatedAtMs: 0 }
  // The order matters: 'a' comes first and is the one expected to step in for a model that is
  // gone.
  const value = { ...told, supportedModels: [{ ...model, id: 'a' }, model] }
  const chosen = (id: string) => {
    const before = { ...initial, playground: { ...initial.playground, model: id } }
    return update(MeshPage, before, Msg.GotOverview({ answer: { value } }), props).model.playground.model
  }
  // 'b' is still offered and stays, although it isn't first; 'gone' is not offered and gives way
  // to 'a'.
  expect(['b', 'gone'].map(chosen)).toEqual(['b', 'a'])
})

test('a run can be stopped, and what has come of its answer stays', () => {
  const asked = { ...initial, playground: { ...initial.playground, prompt: 'Hello' } }
  // The text has to arrive between start and stop, for the test is about output that exists when
  // the run ends.
  const steps = [
    Msg.StartedRun(),
    Msg.Heard({ news: { _tag: 'Grew', text: 'Good', tokensPerSecond: 1 } }),
    Msg.StoppedRun(),
  ]
  // Each step gets the model left by the one before; whatever else `update` returns is dropped.
  const { playground } = steps.reduce((model, step) => update(MeshPage, model, step, props).model, asked)
  expect(playground).toMatchObject({ run: null, output: 'Good', error: null })
})

test('a copied command ends where it should, whatever the prompt holds', () => {
  // Holds what could end or alter a quoted shell argument: both kinds of quotes, a real line break
  // and a command substitution.
  const prompt = `Don't "run"\n$(this)`
  const sample = curlSample('https://vantrel.example/api/v1', { ...initial.playground, tier: 'tee', prompt })
  expect(sample).toContain('"model": "vantrel@tier:tee"')
  // `String.raw` keeps the backslashes as written. `'\''` closes the shell's single quotes, adds
  // an escaped one and opens them again, `\"` is the escape inside JSON, and the line break is
  // expected as a space.
  expect(sample).toContain(String.raw`"content": "Don'\''t \"run\" $(this)"}]`)
})
