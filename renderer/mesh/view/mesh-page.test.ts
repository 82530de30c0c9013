/*
 * Feeds messages to the page's `update` without rendering anything, then checks the model that
 * comes out or the requests that were asked for. Each of these tests starts from the same
 * `initial` model, changed by spreading, so none depends on another. The last test needs no page
 * and calls `curlSample` directly.
 */
import { expect, test } from 'vitest'
import { update } from '#platform/page/testing.ts'
import { initialModel, Msg } from '../page-shape.ts'
import { curlSample } from '../playground/code-samples.ts'
import type { MeshForgeJob } from '../records.ts'
import { MeshPage } from './mesh-page.tsx'

const props = { account: 'ada' }
/**
 * Time zero instead of the clock, so that every run starts from the same model.
 */
const initial = initialModel(0)

test('only who pauses reads that earning is paused', () => {
  // Both cases get this same answer, with `enabled: false` in it. The two texts can therefore
  // differ only by what was changed, not by what the cloud holds.
  const preferences = { enabled: false, mode: 'only_me', classes: { stoba: true }, updatedAtMs: 0 } as const
  const answer = { value: { ok: true, preferences, syncedHostIds: [] } }
  const saved = (change: object) =>
    update(MeshPage, initial, Msg.SettledEarnPrefs({ change, answer }), props).model.notice?.text
  expect(saved({ classes: { stoba: true } })).toBe('Earn preferences saved.')
  expect(saved({ enabled: false })).toBe('Earn mode paused.')
})

// Cents and micros lead to the same kind of text: 125 cents read as $1.25, 5,000,000 micros as
// $5.00. An error inside a value that did arrive is shown in its own words.
test.each([
  [{ claimedCents: 125 }, 'Claimed $1.25 in credits.'],
  [{ grantedMicros: 5_000_000 }, 'Claimed $5.00 in credits.'],
  [{}, 'Rewards synced.'],
  [{ error: 'Monthly cap reached' }, 'Monthly cap reached'],
])('who claims rewards reads what came of it: %j', (value, text) => {
  expect(update(MeshPage, initial, Msg.SettledClaimRewards({ answer: { value } }), props).model.notice?.text).toBe(text)
})

test('a list that was asked for before a change does not undo it', () => {
  const key = { keyId: 'k', label: 'K', prefix: 'vx', minTier: 'auto', lastUsedAtMs: null, revokedAtMs: null } as const
  // Only the id is filled in. A handler that comes to read more of the job would find undefined
  // here.
  const job = { jobId: 'j' } as MeshForgeJob
  // Each of these messages already carries the changed record, yet the list has to be fetched
  // again, since an older answer may still arrive.
  const steps = [
    Msg.SettledCreateApiKey({ answer: { value: { key, secret: 's', rotatedKeyId: null } } }),
    Msg.SettledUpdateApiKey({ keyId: 'k', answer: { value: key }, done: { tone: 'info', text: 'API key revoked.' } }),
    Msg.SettledCreateForgeJob({ answer: { value: job } }),
  ]
  const asked = steps.flatMap((step) => update(MeshPage, initial, step, props).asked)
  // Anything asked for that has no `run` becomes false in this list, so an unexpected event fails
  // the test too.
  expect(asked.map((request) => 'run' in request && request.run)).toEqual([
    ...['mesh/FetchApiKeys', 'mesh/FetchApiKeys', 'mesh/FetchForgeJobs'],
  ])
})

test('a model that the network no longer offers is left for one that it does', () => {
  const model = { id: 'b', upstreamModel: 'b', label: 'B', minTier: 'auto', contextWindow: 1 } as const
  const told = { authenticated: true, onlineNodes: 1, hostedStobas: 0, seededModels: 0, account: null, updatedAtMs: 0 }
  // The model 'b' stands second on purpose: keeping it can't be mistaken for falling back to the
  // first, which is what 'gone' gets.
  const value = { ...told, supportedModels: [{ ...model, id: 'a' }, model] }
  const chosen = (id: string) => {
    const before = { ...initial, playground: { ...initial.playground, model: id } }
    return update(MeshPage, before, Msg.SettledOverview({ answer: { value } }), props).model.playground.model
  }
  expect(['b', 'gone'].map(chosen)).toEqual(['b', 'a'])
})

test('a run can be stopped, and what has come of its answer stays', () => {
  const asked = { ...initial, playground: { ...initial.playground, prompt: 'Hello' } }
  const steps = [
    Msg.ClickedRunPlayground(),
    Msg.Heard({ news: { _tag: 'ReceivedPgDelta', text: 'Good', tokensPerSecond: 1 } }),
    Msg.StoppedRun(),
  ]
  // Each step works on the model that the one before it left, so the text arrives while the run is
  // on, and stopping comes last.
  const { playground } = steps.reduce((model, step) => update(MeshPage, model, step, props).model, asked)
  expect(playground).toMatchObject({ run: null, output: 'Good', error: null })
})

test('a copied command ends where it should, whatever the prompt holds', () => {
  // Holds a single quote, double quotes, a line break and a shell substitution, each of which
  // could end or change the command.
  const prompt = `Don't "run"\n$(this)`
  const sample = curlSample('https://vantrel.example/api/v1', { ...initial.playground, tier: 'tee', prompt })
  expect(sample).toContain('"model": "vantrel@tier:tee"')
  // The single quote closes the shell string, adds an escaped quote and opens it again; double
  // quotes are escaped for JSON, and the line break has become a space. `String.raw` keeps the
  // backslashes as they are written.
  expect(sample).toContain(String.raw`"content": "Don'\''t \"run\" $(this)"}]`)
})
