/*
 * Checks with `Schema.is` that stand-by values and hand-written records fit the schemas of the
 * cloud's answers, and that records with one wrong or missing field don't. `Schema.is` gives a
 * guard that returns true or false and doesn't throw, so refusals are compared as plain booleans.
 * The test of browser actions instead pins down which kinds agents may use without asking. No test
 * relies on another or needs a connection.
 */
import { Schema } from 'effect'
import { expect, test } from 'vitest'
import { AgentRuntimeRegistrySnapshot, noRuntimes, RuntimeTransportConfig } from './agent-runtimes.ts'
import { BrowserActionKind, needsApproval } from './browser-actions.ts'
import { BrowserSessionsSnapshot, noBrowserSessions } from './browser-sessions.ts'
import { CapabilityGrant } from './capability-grants.ts'
import { CONNECTOR_PROVIDERS, ConnectorsSnapshot, defaultConnectors } from './connectors.ts'
import { DiagnosticsReport, emptyDiagnosticsReport } from './diagnostics.ts'
import { ProjectAnswer, WorkspaceAnswer } from './projects.ts'
import { emptyWorkflowsView, ProjectWorkflowsView } from './workflows.ts'

// The page shows these values until an answer comes, so a field added to a schema but not to its
// stand-by value fails here.
test('what is known before the cloud answers has the form of its answers', () => {
  expect(Schema.is(AgentRuntimeRegistrySnapshot)(noRuntimes)).toBe(true)
  expect(Schema.is(BrowserSessionsSnapshot)(noBrowserSessions())).toBe(true)
  expect(Schema.is(ConnectorsSnapshot)(defaultConnectors())).toBe(true)
  expect(Schema.is(DiagnosticsReport)(emptyDiagnosticsReport)).toBe(true)
  expect(Schema.is(ProjectWorkflowsView)(emptyWorkflowsView('p'))).toBe(true)
  // `toBe` compares identity, so this holds only while every call copies the provider table. With
  // a shared array, one caller's change to its scopes would reach all others.
  expect(defaultConnectors().providers[0]?.defaultScopes).not.toBe(CONNECTOR_PROVIDERS[0]?.defaultScopes)
})

test('a transport is told by its own kinds, not by those of runtimes', () => {
  const isTransport = Schema.is(RuntimeTransportConfig)
  // This value and the next differ in `kind` alone, so the kind must be what gets the second
  // refused.
  expect(isTransport({ kind: 'acp_stdio', command: 'agent', args: [] })).toBe(true)
  expect(isTransport({ kind: 'acp_local', command: 'agent', args: [] })).toBe(false)
  expect(isTransport({ kind: 'native', provider: 'elsewhere' })).toBe(false)
})

// `toEqual` also compares order, so `free` follows the order of the literals in
// `BrowserActionKind`. A new kind that needs no approval fails here until it is listed.
test('agents only look around without approval', () => {
  const free = ['navigate_granted', 'scroll', 'screenshot', 'extract_dom', 'snapshot_a11y', 'read_console', 'wait']
  expect(BrowserActionKind.literals.filter((kind) => !needsApproval(kind))).toEqual(free)
  // A kind that isn't known needs approval too, so an unforeseen action can't slip through.
  expect(needsApproval('something new')).toBe(true)
})

test('a grant says all that it allows, and whether it was taken back', () => {
  const effects = { reads: true, writes: false, network: false, process: false, delegates: false }
  const grant = {
    schema: 'vantrel.grant.v1',
    grantId: 'g',
    issuerAccountId: 'a',
    principalId: 'p',
    capabilityId: 'c',
    purpose: 'operational',
    effects,
    scope: {},
    basisEvalRunId: null,
    expiresAtMs: 2,
    revokedAtMs: null,
    createdAtMs: 1,
  }
  // Taking `delegates` out leaves an object without that key, which is not the same as one where
  // it is false.
  const { delegates: _, ...fewerEffects } = effects
  const isGrant = Schema.is(CapabilityGrant)
  expect(isGrant(grant)).toBe(true)
  const others = [{ schema: 'vantrel.grant.v2' }, { revokedAtMs: undefined }, { effects: fewerEffects }]
  // The later spread wins, so each case spoils one field of a valid grant. `revokedAtMs` may be
  // null or a number but not undefined: a grant has to say that it wasn't taken back.
  expect(others.map((changes) => isGrant({ ...grant, ...changes }))).toEqual([false, false, false])
})

test('a project tells its team, even if it has none', () => {
  const texts = ['id', 'accountId', 'name', 'slug', 'description', 'githubRepo', 'instructions', 'createdByAccountId']
  const project = {
    ...Object.fromEntries(texts.map((name) => [name, 'x'])),
    teamId: null,
    defaultEnvironmentId: null,
    defaultModel: null,
    repos: [],
    defaultTools: [],
    visibility: 'private',
    pinned: false,
    archived: false,
    createdAtMs: 1,
    updatedAtMs: 1,
  }
  const { teamId: _, ...withoutTeam } = project
  const isAnswer = Schema.is(ProjectAnswer)
  // A null team passes and a missing `teamId` doesn't, while an answer with no project at all is
  // still valid.
  expect([{ project }, { project: withoutTeam }, {}].map((answer) => isAnswer(answer))).toEqual([true, false, true])
  expect(Schema.is(WorkspaceAnswer)({ workspace: null })).toBe(true)
})
