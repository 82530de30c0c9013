/*
 * Drives a test runtime to check that an outside agent, once enabled through an IDE invoke, can be
 * called by the model and that the outcome comes back to the conversation. Scripted answers make
 * the model call a tool first; the agent behind it is a peer program whose path goes in as
 * `binaryPath`. The model's second request then shows what it was told of the run.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { makeAcpPeer } from '#test/peers/acp-agent.ts'
import { startClaudePeer } from '#test/peers/claude-sdk.ts'
import { runGit } from '../base/git/git.ts'
import { dispatchIdeInvoke } from './invokes/dispatch-ide-invoke.ts'
import { startTestRuntime } from './runtime.fixture.ts'

/** Claude Code is there, but can't do anything: nobody plays the library that talks to it. */
async function startWithClaude(...calls: readonly { readonly call: string; readonly input: object }[]) {
  // The generator yields nothing, so a run gets no result from the library. The first test counts
  // on this when it waits for the status `failed`.
  const peer = await startClaudePeer(async function* () {})
  onTestFinished(peer.close)
  // A call takes up a whole model answer. With one call, `requests[0]` is answered by the call and
  // `requests[1]`, which carries the tool's result, by the closing text.
  const answers = [...calls.map((call) => [call]), ['It does not work.']]
  const started = await startTestRuntime({ answers, routes: { 'POST /v1/prefix/prewarm': {} } })
  const invoke = (method: string, params = {}) => dispatchIdeInvoke(started.runtime, { method, params })
  return { ...started, invoke, program: peer.program }
}

test('an agent that is switched on becomes a tool, and its run shows in the conversation', async () => {
  const task = { description: 'Tidy up', prompt: 'Tidy up the tests' }
  const input = {
    namespace: 'external_agents',
    toolName: 'delegate_claude',
    arguments: { ...task, permissionMode: 'plan' },
  }
  const { invoke, model, page, program, say } = await startWithClaude({ call: 'call_dynamic_tool', input })
  expect(await invoke('ideGetState')).toMatchObject({ claudeDelegateStatus: { enabled: false } })
  // The invoke is given `all`, yet the prefs must come back with `default`: this mode is not
  // stored as sent.
  const set = await invoke('delegateClaudeSetConfig', { enabled: true, binaryPath: program, permissionMode: 'all' })
  expect(set).toMatchObject({
    claudeDelegateStatus: { enabled: true, binaryPath: program, detectedVersion: '2.1.400' },
    prefs: { claudeDelegateEnabled: true, claudeDelegatePermissionMode: 'default' },
  })

  say({ method: 'submit', conversationId: 'c1', text: 'Tidy up.' })
  await page.hears({ kind: 'ended', conversationId: 'c1' })
  await page.hears({ kind: 'subagent_spawned', conversationId: 'c1', agent: 'claude', description: 'Tidy up' })
  await page.hears({ kind: 'subagent_activity', delta: expect.objectContaining({ kind: 'status', status: 'failed' }) })
  const [{ content }] = model.requests[1]!.body.messages.slice(-1)
  expect(JSON.stringify(content)).toMatch(/ext_claude_.*failed/)
})

test('what another agent has done in a copy of the project lands in it', async () => {
  const programs = await mkdtemp(path.join(tmpdir(), 'vantrel-agy-'))
  onTestFinished(() => rm(programs, { recursive: true }))
  const input = { target: 'antigravity', description: 'Note it', prompt: 'edit notes.txt\nNoted.' }
  const { invoke, model, page, runtime, say } = await startWithClaude({ call: 'delegate_agent', input })
  await invoke('delegateAntigravitySetConfig', { enabled: true, binaryPath: makeAcpPeer(programs).program })
  const notes = path.join(runtime.activeCwd, 'notes.txt')
  await runGit(runtime.activeCwd, ['init', '-q'])
  await runGit(runtime.activeCwd, [...identity, 'commit', '--allow-empty', '-qm', 'first'])
  // Written after the commit, so git doesn't track it. The landing must keep this line and add the
  // agent's, which gives `first\nedited\n`.
  await writeFile(notes, 'first\n')

  say({ method: 'submit', conversationId: 'c1', text: 'Note it.' })
  await page.hears({ kind: 'ended', conversationId: 'c1' })
  expect(model.requests[1]?.body.messages.at(-1).content).toContain('landing="applied_cleanly"')
  expect(await readFile(notes, 'utf8')).toBe('first\nedited\n')
  const offered = { id: expect.any(String), label: expect.any(String) }
  expect(runtime.outsideAgents.runners.antigravity?.listModels?.()).toContainEqual(offered)
})

/**
 * Lets git commit on a machine where no user is configured, and keeps a global signing setting
 * from asking for a key.
 */
const identity = ['-c', 'user.name=a', '-c', 'user.email=a@b.test', '-c', 'commit.gpgSign=false']
