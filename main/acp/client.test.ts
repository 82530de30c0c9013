/*
 * Runs `AcpClient` against real child processes: either a scripted peer that records what it is
 * sent, or a one-line shell program that plays a single situation. Each test gets a fresh
 * temporary folder, which is the program's working directory and where shell programs leave files
 * for the test to read. Tests put the client they start in the shared `client`, so that
 * `afterEach` can end it even when an expectation fails.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Schema } from 'effect'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type AcpPeerOptions, makeAcpPeer } from '#test/peers/acp-agent.ts'
import { AcpClient, type AcpClientOptions } from './client.ts'
import * as v1 from './schema/v1.ts'
import * as v2 from './schema/v2.ts'
import type { Update } from './translate.ts'

let folder: string
let client: AcpClient | undefined
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'vantrel-acp-'))
})
// The agent ends first, because it runs in the folder and may still write there.
afterEach(async () => {
  await client?.close()
  rmSync(folder, { recursive: true })
})

/**
 * `options` comes last, so an `onUpdate` given there replaces the collecting one and `updates`
 * stays empty.
 */
async function start(peer: AcpPeerOptions, options?: AcpClientOptions) {
  const { program, received } = makeAcpPeer(folder, peer)
  const updates: Update[] = []
  const launch = { command: program, args: ['acp', '--stdio'], cwd: folder, env: { WORD: 'own' } }
  client = await AcpClient.start(launch, { onUpdate: ({ update }) => updates.push(update), ...options })
  return { client, received, updates }
}
const text = (said: string) => [{ type: 'text' as const, text: said }]

test.each([1, 2] as const)('talks to an agent of generation %d', async (generation) => {
  const ask = vi.fn((_: unknown) => ({ outcome: { outcome: 'selected', optionId: 'yes' } }))
  const options = { handlers: { 'session/request_permission': ask } }
  const { client, received, updates } = await start({ generation }, options)
  expect(client.agent.generation).toBe(generation)
  // `supports` goes to `map` without its object, so it has to work without `this`.
  const abilities = ['session.resume', 'session.additionalDirectories', 'prompt.image'] as const
  expect(abilities.map(client.agent.supports)).toEqual([true, true, false])
  const [{ env }] = received('acp')
  expect(env).toMatchObject({ WORD: 'own' })
  // The agent gets just the variables of its launch, nothing from the process that runs the tests.
  expect(env.HOME).toBeUndefined()

  // It has no `args` and its `env` is a record: the client must send an empty list and name-value
  // pairs in both generations.
  const server = { type: 'stdio', name: 'tools', command: '/bin/tools', env: { KEY: 'a' } } as const
  const { sessionId } = await client.newSession({ cwd: folder, mcpServers: [server] })
  const env_ = [{ name: 'KEY', value: 'a' }]
  expect(received('session/new')[0].mcpServers).toMatchObject([{ name: 'tools', args: [], env: env_ }])

  const end = await client.prompt(sessionId, text('think Hm.\nrun make clean\nDone.'))
  expect(end.stopReason).toBe('end_turn')
  expect(ask.mock.calls[0]?.[0]).toMatchObject({ toolCall: { rawInput: expect.anything() }, options: [{}, {}, {}] })
  // The peer would have refused it otherwise. This holds our own description of the protocol to it.
  for (const [method, { params }] of Object.entries(generation === 1 ? v1.agentMethods : v2.agentMethods)) {
    // Comparing pairs makes a failure name the method. A method that was never sent passes.
    for (const sent of received(method)) expect([method, Schema.is(params)(sent)]).toEqual([method, true])
  }
  const kinds = updates.map(({ sessionUpdate }) => sessionUpdate).filter((kind) => kind !== 'state_update')
  expect([kinds[0], kinds[1], kinds.at(-1)]).toEqual(['agent_thought_chunk', 'tool_call', 'agent_message_chunk'])
})

test.each([1, 2] as const)('keeps the sessions of an agent of generation %d', async (generation) => {
  const { client } = await start({ generation })
  const { sessionId } = await client.newSession({ cwd: folder })
  expect(await client.ask('session/set_title', { sessionId, title: 'First' })).toEqual({ title: 'First' })
  const { sessionId: copy } = await client.ask('session/fork', { sessionId, cwd: folder })
  const list = async () => (await client.ask('session/list', {})).sessions
  // The arrays must be equally long, so this also proves that there is no third session.
  expect(await list()).toMatchObject([{ sessionId, title: 'First' }, { sessionId: copy }])
  await client.ask('session/close', { sessionId })
  expect(await list()).toMatchObject([{ sessionId: copy, cwd: folder }])
  await expect(client.ask('session/status', { sessionId })).rejects.toThrow('(session/status)')
})

test('says what the agent has said last', async () => {
  const lost = Promise.withResolvers<Error>()
  const { client } = await start({}, { onLost: lost.resolve })
  const { sessionId } = await client.newSession({ cwd: folder })
  // One reason, with the exit code and the last of stderr, reaches the waiting prompt, `onLost`
  // and requests made afterwards.
  const end = '[acp:stdio] exit: ACP child process exited unexpectedly (exit 3)\nOut of ideas.'
  await expect(client.prompt(sessionId, text('die'))).rejects.toThrow(end)
  expect((await lost.promise).message).toBe(end)
  await expect(client.newSession({ cwd: folder })).rejects.toThrow(end)
})

/** A program of one line in place of an agent. */
const program = (line: string) => ({ command: '/bin/sh', args: ['-c', line], cwd: folder, env: {} })
/**
 * Swallows the `initialize` line and answers it as id 1, so the client must number its requests
 * from 1. The next one is then 2.
 */
const ready = `read x; echo '{"jsonrpc":"2.0","id":1,"result":{"protocolVersion":1}}'`

// The launches are functions because this table is built before `beforeEach` has set `folder`. In
// the second case the program lives on with its output closed, which counts as an exit but has no
// code to tell. `cat` keeps the later ones alive, so that the bad line or the silence is the
// reason, not an exit.
test.each([
  [() => program('echo Broken >&2; exit 1'), 'ACP agent exited before initialize completed (exit 1)\nBroken'],
  [() => program('exec >&-; sleep 60'), 'ACP agent exited before initialize completed'],
  [() => ({ ...program(''), command: '/no/agent' }), "Failed to spawn ACP command '/no/agent'"],
  [() => ({ ...program(''), cwd: '/no/folder' }), "The folder /no/folder doesn't exist."],
  [() => program(`echo '[1]'; cat`), 'disallowed JSON-RPC batch'],
  [() => program(`echo '{"id"'; cat`), 'Malformed JSON-RPC frame'],
  [() => program('cat >/dev/null'), "ACP operation for 'initialize' timed out after 300ms", 300],
])('tells why an agent does not start (%#)', async (launch, reason, timeoutMs = 30_000) => {
  await expect(AcpClient.start(launch(), { timeoutMs })).rejects.toThrow(reason)
})

test('does not wait for an agent that has closed its output', async () => {
  client = await AcpClient.start(program(`${ready}; exec >&-; sleep 60`))
  const begun = Date.now()
  await expect(client.prompt('s', text('Hi.'))).rejects.toThrow('stream closed before response arrived')
  // The client gives up about a second after the output closes, far sooner than the `sleep` ends.
  expect(Date.now() - begun).toBeLessThan(5000)
})

test('takes back what takes too long', async () => {
  // Neither greeting may break the connection: `Hello` doesn't begin like JSON, and `[note]`
  // begins like a batch but doesn't parse.
  client = await AcpClient.start(program(`echo Hello; echo '[note]'; ${ready}; cat > heard`))
  const stop = new AbortController()
  const prompt = client.prompt('s', text('Hi.'), { signal: stop.signal })
  stop.abort(new Error('Never mind.'))
  await expect(prompt).rejects.toThrow('Never mind.')
  await expect(client.prompt('s', text('Hi.'), { timeoutMs: 50 })).rejects.toThrow('timed out')
  const heard = () => readFileSync(path.join(folder, 'heard'), 'utf8').trim().split('\n')
  // `cat` writes in its own time. Until then the file may be missing or short, and `waitFor` tries
  // again on either.
  await vi.waitFor(() => expect(heard()).toHaveLength(4))
  expect(heard().map((line) => JSON.parse(line))).toMatchObject([
    { id: 2, method: 'session/prompt' },
    { method: '$/cancel_request', params: { requestId: 2 } },
    { id: 3 },
    { params: { requestId: 3 } },
  ])
})

test('an agent can take back its own question, and ask for what nobody offers', async () => {
  // Its promise never settles, so the answer to `a` can come only from the cancellation.
  const asked = vi.fn((_: unknown, signal: AbortSignal) => new Promise(() => signal.addEventListener('abort', gone)))
  const gone = vi.fn()
  const requests = [
    { id: 'a', method: 'session/request_permission' },
    { method: '$/cancel_request', params: { requestId: 'a' } },
    { id: 7, method: 'terminal/create' },
  ].map((frame) => JSON.stringify({ jsonrpc: '2.0', ...frame }))
  writeFileSync(path.join(folder, 'requests'), `${requests.join('\n')}\n`)
  const handlers = { 'session/request_permission': asked }
  client = await AcpClient.start(program(`${ready}; cat requests; cat > heard`), { handlers })
  const heard = () => readFileSync(path.join(folder, 'heard'), 'utf8').trim().split('\n')
  // Three frames go in but two answers come out, since a notification gets none. Their order is
  // left open.
  await vi.waitFor(() => expect(heard()).toHaveLength(2))
  expect(heard().map((line) => JSON.parse(line).error)).toEqual(
    expect.arrayContaining([
      { code: -32800, message: 'Request cancelled' },
      { code: -32601, message: 'Method not found: terminal/create' },
    ]),
  )
  expect(gone).toHaveBeenCalled()
})

test('leaves nothing behind that the agent has started', async () => {
  // The ignored TERM passes on to `sleep`, so only the KILL sent to the whole group after the
  // grace period ends both. The child's number is written before the answer to `initialize`, so
  // the file exists once `start` resolves.
  client = await AcpClient.start(program(`trap '' TERM; sleep 60 & echo $! > child; ${ready}; wait`))
  const child = Number(readFileSync(path.join(folder, 'child'), 'utf8'))
  await client.close()
  // Signal 0 only asks whether the process exists.
  await vi.waitFor(() => expect(() => process.kill(child, 0)).toThrow('ESRCH'))
})

test('on Windows it is ended before it could go by itself and leave others behind', async () => {
  // Stands in for the system's command and leaves `taskkill.met` only if the process is still
  // alive after 0.2 seconds. Had the client closed stdin first, `cat` would have ended by then and
  // there would be no file.
  writeFileSync(path.join(folder, 'taskkill'), '#!/bin/sh\nsleep 0.2; kill -0 "$2" && touch "$0.met"\n', {
    mode: 0o755,
  })
  client = await AcpClient.start(program(`${ready}; cat >/dev/null`))
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  // Changed only after the start, so the program is spawned as on the real platform and just the
  // closing takes the Windows path.
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32')
  onTestFinished(() => {
    platform.mockRestore()
    vi.unstubAllEnvs()
  })
  await client.close()
  expect(existsSync(path.join(folder, 'taskkill.met'))).toBe(true)
})
