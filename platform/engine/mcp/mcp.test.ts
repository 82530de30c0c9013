/*
 * Runs a test engine against MCP servers that are child processes or HTTP peers on this computer.
 * The answers of the model are scripted, one for each request it gets, so the result of a tool
 * called in answer n is at the end of request n + 1, counted from 0. The tests judge by these
 * requests, by the events of the session and by the status of each server. They share the variable
 * `engine`, which each test fills and a hook closes.
 */
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { copyFile, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { Effect } from 'effect'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { startMcpPeer } from '#test/peers/mcp-server.ts'
import { engineNames } from '../contract/common.ts'
import type { PluginHandle } from '../contract/plugin.ts'
import type { McpServerConfig } from '../contract/records.ts'
import { startTestEngine } from '../test-engine.ts'

let engine: Awaited<ReturnType<typeof startTestEngine>>
// Only the engine that was assigned last is closed here. A test that starts a second one has to
// close the other itself.
afterEach(() => engine.close())

const { runPromise } = Effect
/**
 * The same module serves both ways: imported for the HTTP peer, and run by Node as a program for a
 * local server.
 */
const peerFile = fileURLToPath(import.meta.resolve('#test/peers/mcp-server.ts'))
const local = (...options: string[]): McpServerConfig => ({
  type: 'local',
  command: [process.execPath, peerFile, ...options],
})
/**
 * Without it a call waits for somebody to reply to `permission.asked`, as the first test does.
 */
const allowAll = ({ permission }: PluginHandle) =>
  permission.hook('evaluate', (event) => {
    if (event.action.startsWith('mcp.')) event.effect = 'allow'
  })
/**
 * A status is a plain word such as `connected`, or an object with type and error once the server
 * has failed.
 */
const statuses = async () => {
  const { data } = await runPromise(engine.engine.mcp.list())
  return Object.fromEntries(data.map(({ name, status }) => [name, status]))
}

// The versions take different ways through the greeting. The client offers 2025-11-25 first and
// 2026-07-28 only after a refusal. When a server chooses an older version, `anyVersion` tells the
// client that its own was accepted.
test.each(['2026-07-28', '2025-11-25', '2025-06-18', '2024-11-05'])(
  'speaks version %s over standard streams and HTTP',
  async (version) => {
    const peer = await startMcpPeer({ version, token: 'secret' })
    const remote = { type: 'remote', url: peer.url, headers: { authorization: 'Bearer secret' } } as const
    engine = await startTestEngine({
      config: { mcp: { near: local(version), far: remote } },
      answers: [
        [
          { call: 'near_echo', input: { text: 'Hi' } },
          { call: 'far_echo', input: { text: 'Hello' } },
        ],
        ['Done.'],
      ],
    })
    await runPromise(
      Effect.all([engine.engine.mcp.connect({ name: 'near' }), engine.engine.mcp.connect({ name: 'far' })]),
    )
    expect(await statuses()).toEqual({ near: 'connected', far: 'connected' })
    await engine.prompt('Go')
    // Both calls of the one answer ask for permission, and events are counted from 1: the first is
    // for `near`, the second for `far`.
    for (const number of [1, 2]) {
      const { sessionID, id, input } = await engine.event('permission.asked', number)
      expect(input).toEqual({ text: number === 1 ? 'Hi' : 'Hello' })
      await runPromise(engine.engine.permission.reply({ sessionID, requestID: id, decision: 'once' }))
    }
    await engine.wait()
    // The second request ends with both results, in the order of the calls.
    expect(engine.model.requests[1]!.body.messages.slice(-2)).toMatchObject([{ content: 'Hi' }, { content: 'Hello' }])
    expect((await engine.event('session.tool.success')).metadata).not.toHaveProperty('mayChange')
    await peer.close()
  },
)

test('a picture comes as a file, a failure as an error, and a server that was started anew is greeted again', async () => {
  const peer = await startMcpPeer()
  engine = await startTestEngine({
    config: { mcp: { 'far away': { type: 'remote', url: peer.url } } },
    answers: [
      [
        { call: 'far_away_draw_dot', input: {} },
        { call: 'far_away_fail', input: {} },
      ],
      ['Done.'],
    ],
    // The action keeps the name of the server with its space, while the model knows the tools as
    // `far_away_…`.
    plugin: ({ permission }) =>
      permission.hook('evaluate', (event) => {
        if (event.action.startsWith('mcp.far away.')) event.effect = 'allow'
      }),
  })
  await runPromise(engine.engine.mcp.connect({ name: 'far away' }))
  // The connection is open by now, so the next call comes with a session that the peer no longer
  // knows.
  peer.forgetSessions()
  await engine.ask('Go')
  const names = engine.model.requests[0]!.body.tools.map((tool: { function: { name: string } }) => tool.function.name)
  // Names that break the rule are collected, so a failing test shows them instead of a mere false.
  expect(names.filter((name: string) => !/^[\w-]{1,64}$/.test(name))).toEqual([])
  expect(await engine.event('session.tool.success')).toMatchObject({
    content: [{ type: 'file', mime: 'image/png', uri: 'data:image/png;base64,ZG90' }],
  })
  expect(await engine.event('session.tool.failed')).toMatchObject({
    error: { message: 'It does not work.' },
    // It may have done half of it.
    metadata: { mayChange: true },
  })
  // Two calls were made after the sessions were forgotten, yet there is one new session:
  // `greetAgain` lets one greeting through at a time and skips it if the client has been replaced
  // meanwhile.
  expect(peer.sessions()).toBe(1)
  await runPromise(engine.engine.mcp.disconnect({ name: 'far away' }))
  // Disconnecting must also end the session at the server, not just drop the client here.
  expect(peer.sessions()).toBe(0)
  await peer.close()
})

test('a server runs in the folder of the engine, without the secrets of the program; its texts are texts', async () => {
  vi.stubEnv('TEST_PROVIDER_KEY', 'secret')
  const command = [process.execPath, join(import.meta.dirname, 'curious-server.fixture.ts')]
  const names = ['whereabouts', 'table', 'flood']
  engine = await startTestEngine({
    config: { mcp: { curious: { type: 'local', command, environment: { OWN_KEY: 'mine' } } } },
    privateVariables: ['TEST_PROVIDER_KEY'],
    answers: [...names.map((name) => [{ call: `curious_${name}`, input: {} }]), ['Done.']],
    plugin: allowAll,
  })
  // The request comes from another folder on purpose: the server must still run in that of the
  // engine.
  const elsewhere = { directory: import.meta.dirname }
  await runPromise(engine.engine.mcp.connect({ name: 'curious', location: elsewhere }))
  // The first counts this thread alone, the second all threads of the process. The server is a
  // process of its own and is in neither.
  const [hereBefore, before] = [process.threadCpuUsage(), process.cpuUsage()]
  await engine.ask('Go')
  const [here, all] = [process.threadCpuUsage(hereBefore), process.cpuUsage(before)]
  // The first request was sent before any call. Each of the other three ends with the result of
  // the call before it.
  const results = engine.model.requests.slice(1).map(({ body }) => body.messages.at(-1).content)
  // `undefined` stands where the private variable would be, and `mine` comes from the server's own
  // configuration. The table was sent as base64 and arrives as text.
  expect(results.slice(0, 2)).toEqual([`${engine.folder} undefined mine`, 'a,b\nä,1\n'])
  expect(results[2]).toMatch(/^A line of text\.\n.+full output saved to/s)
  // To read 20 MB is most of the work. It isn't done in the thread that everybody waits for.
  expect(here.user + here.system).toBeLessThan((all.user + all.system) / 2)
})

test('what a server saves beside itself is copied to where agents may look', async () => {
  const data = await mkdtemp(join(tmpdir(), 'mcp-test-'))
  onTestFinished(() => rm(data, { recursive: true }))
  // The copies go below this folder, so the test knows where to look and leaves the user's own
  // data alone.
  vi.stubEnv('XDG_DATA_HOME', data)
  const command = [process.execPath, join(import.meta.dirname, 'curious-server.fixture.ts')]
  engine = await startTestEngine({
    config: { mcp: { curious: { type: 'local', command } } },
    answers: [[{ call: 'curious_save', input: {} }], ['Done.']],
    plugin: allowAll,
  })
  await runPromise(engine.engine.mcp.connect({ name: 'curious' }))
  await engine.ask('Go')
  const notes = [...engine.model.requests[1]!.body.messages.at(-1).content.matchAll(/\[(.+) can be read at (.+)\]/g)]
  // The server names three files in its text, but the symbolic link and `engine.json` get no note.
  expect(notes.map(([, name]) => name)).toEqual(['./my report.txt'])
  const copy = notes[0]![2]
  expect(copy).toContain(join(data, engineNames.folder, 'tool-output', engine.sessionID))
  expect(await readFile(copy, 'utf8')).toBe('All is well.')
})

test('a local server may have to be downloaded first', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { command } = local() as Extract<McpServerConfig, { type: 'local' }>
  // The script says that it runs, waits for a file and then becomes the real server: `exec` keeps
  // the process and its streams. The second `sh` only fills `$0`, so that `$@` is the whole
  // command.
  const slow = ['sh', '-c', 'touch begun; until [ -e ready ]; do sleep 0.01; done; exec "$@"', 'sh', ...command]
  engine = await startTestEngine({ config: { mcp: { slow: { type: 'local', command: slow } } } })
  // Time may jump only after the server was started, or limits set later would not feel the jump.
  await expect.poll(() => existsSync(join(engine.folder, 'begun'))).toBe(true)
  // Nine minutes pass for the timers of this thread only. The script sleeps in real time.
  vi.advanceTimersByTime(9 * 60_000)
  await writeFile(join(engine.folder, 'ready'), '')
  await expect.poll(statuses).toEqual({ slow: 'connected' })
})

test('a server that connects offers what it did before the restart, and a call waits for it, but not for ever', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  const { command } = local() as Extract<McpServerConfig, { type: 'local' }>
  const slow = ['sh', '-c', 'until [ -e ready ]; do sleep 0.01; done; exec "$@"', 'sh', ...command]
  const config = { mcp: { slow: { type: 'local', command: slow } } } as const
  // This engine gets its `ready` file at once, so it learns the tools and saves them for the next
  // one.
  const earlier = await startTestEngine({ config, answers: [['Yes.']] })
  await writeFile(join(earlier.folder, 'ready'), '')
  await runPromise(earlier.engine.mcp.connect({ name: 'slow' }))
  await earlier.ask('Are you there?')
  const folder = await mkdtemp(join(tmpdir(), 'engine-test-'))
  // Only the saved tools move to the new folder. `ready` doesn't, so there the same server hangs
  // while its tools are already known.
  await copyFile(join(earlier.folder, 'server-tools.json'), join(folder, 'server-tools.json'))
  await earlier.close()

  // It is called twice: the first call gives up waiting, the second is still waiting when the
  // server gets ready.
  const look = [{ call: 'slow_echo', input: { text: 'Here' } }]
  engine = await startTestEngine({ config, folder, answers: [look, look, ['Good.']], plugin: allowAll })
  await engine.prompt('And now?')
  // Each look moves the clock by ten seconds, until the first call has waited too long.
  const laterEvents = () => {
    vi.advanceTimersByTime(10_000)
    return engine.eventTypes()
  }
  await expect.poll(laterEvents).toContain('session.tool.failed')
  expect((await engine.event('session.tool.failed')).error.message).toContain('"slow" is still starting')
  // The second call must have begun before the server may start, or nothing would show that a call
  // waits.
  await engine.event('session.tool.called', 2)
  expect(await statuses()).toEqual({ slow: 'connecting' })
  await writeFile(join(folder, 'ready'), '')
  await engine.wait()
  const [asked, , answered] = engine.model.requests.map(({ body }) => body)
  // The tools are the same before the restart, while connecting and once connected, so the
  // beginning of the prompt doesn't change.
  expect(asked!.tools).toEqual(earlier.model.requests[0]!.body.tools)
  expect(answered!.tools).toEqual(asked!.tools)
  expect(answered!.messages.at(-1).content).toBe('Here')
})

test('a server is added, changed and removed while the engine runs', async () => {
  engine = await startTestEngine({ config: { mcp: { old: { ...local(), enabled: false } } } })
  const { mcp } = engine.engine
  const config = local()
  await runPromise(mcp.configure({ name: 'new', config }))
  await runPromise(mcp.connect({ name: 'new' }))
  // The same configuration once more must leave the server connected, as the statuses below show.
  await runPromise(mcp.configure({ name: 'new', config }))
  // Null removes the server, whereas `enabled: false` keeps it in the list as disabled.
  await runPromise(mcp.configure({ name: 'old', config: null }))
  expect(await statuses()).toEqual({ new: 'connected' })
  await runPromise(mcp.configure({ name: 'new', config: { ...config, enabled: false } }))
  expect(await statuses()).toEqual({ new: 'disabled' })
  await expect(runPromise(mcp.connect({ name: 'old' }))).rejects.toThrow('There is no MCP server "old".')
})

test('a server that has forgotten its clients may also answer with 400', async () => {
  const peer = await startMcpPeer()
  const statusesGiven: number[] = []
  // A proxy before the peer that passes everything on but turns 404 into 400.
  const strict = createServer(async (request, response) => {
    // These three belong to the connection between client and proxy. `fetch` sets its own for the
    // way to the peer.
    const { host, connection, 'content-length': length, ...headers } = request.headers as Record<string, string>
    const body = request.method === 'POST' ? Buffer.concat(await request.toArray()) : undefined
    const answer = await fetch(peer.url, { method: request.method, headers, body })
    const status = answer.status === 404 ? 400 : answer.status
    statusesGiven.push(status)
    // `fetch` has already unpacked the body, so the header would no longer be true.
    const { 'content-encoding': encoding, ...given } = Object.fromEntries(answer.headers)
    response.writeHead(status, given).end(await answer.text())
  }).listen(0, '127.0.0.1')
  await once(strict, 'listening')
  const url = `http://127.0.0.1:${(strict.address() as AddressInfo).port}/mcp`
  engine = await startTestEngine({
    config: { mcp: { far: { type: 'remote', url } } },
    answers: [[{ call: 'far_echo', input: { text: 'Still there' } }], ['Done.']],
    plugin: allowAll,
  })
  await runPromise(engine.engine.mcp.connect({ name: 'far' }))
  peer.forgetSessions()
  await engine.ask('Go')
  expect(engine.model.requests[1]!.body.messages.at(-1).content).toBe('Still there')
  // One refusal, then a new greeting and the same call again. More of them would mean that the
  // greeting didn't help.
  expect(statusesGiven.filter((status) => status === 400)).toHaveLength(1)
  // The client still speaks through the proxy while it disconnects, so the proxy closes after it.
  await runPromise(engine.engine.mcp.disconnect({ name: 'far' }))
  strict.close()
  await peer.close()
})

test('a server that hangs holds nothing up; one that fails or ends says why, and comes back if it has worked', async () => {
  // Only the date is faked, and it stands still until it is set. Timers run as usual.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  // It never answers and ignores SIGTERM, so only SIGKILL ends it.
  const hanging = 'process.on("SIGTERM", () => {}); setInterval(() => {}, 1000)'
  // `broken` fails deep in a recursion, so a stack trace follows its error. The status must still
  // name the error, which `reasonIn` finds by dropping the lines of the trace.
  engine = await startTestEngine({
    config: {
      mcp: {
        hanging: { type: 'local', command: [process.execPath, '-e', hanging] },
        broken: {
          type: 'local',
          command: [process.execPath, '-e', 'const check = (step) => (step ? check(step - 1) : fail()); check(20)'],
        },
        missing: { type: 'local', command: ['no-such-program'] },
        off: { ...local(), enabled: false },
        leaving: local(),
      },
    },
    answers: [
      [{ call: 'leaving_mumble', input: {} }],
      [{ call: 'leaving_leave', input: {} }],
      ['It left.'],
      [{ call: 'leaving_echo', input: {} }],
      ['Gone.'],
      [{ call: 'leaving_leave', input: {} }],
      ['It left.'],
      [{ call: 'leaving_echo', input: { text: 'Here' } }],
      ['Good.'],
    ],
    plugin: allowAll,
  })
  await runPromise(engine.engine.mcp.connect({ name: 'leaving' }))
  await expect.poll(statuses).toEqual({
    hanging: 'connecting',
    broken: { type: 'failed', error: expect.stringContaining('ReferenceError: fail is not defined') },
    missing: { type: 'failed', error: 'There is no program "no-such-program".' },
    off: 'disabled',
    leaving: 'connected',
  })
  await engine.ask('Let it leave')
  // The answer that couldn't be read was replaced by an error with the same id. Only that call
  // fails, and the next one still reaches the server.
  expect(engine.model.requests[1]!.body.messages.at(-1).content).toMatch('leaving: The answer is no valid')
  // By the frozen date the server ended in the moment it connected, so it isn't started again.
  await expect.poll(statuses).toMatchObject({ leaving: { type: 'failed', error: 'The server has ended.' } })
  await engine.ask('Is it there?')
  // Request 4 follows the call in answer 3. The tools of the lost server are no longer offered.
  expect(engine.model.requests[4]!.body.messages.at(-1).content).toBe('Unknown tool "leaving_echo".')

  await runPromise(engine.engine.mcp.connect({ name: 'leaving' }))
  // Now the server seems to have worked for ten seconds before it leaves, which is enough for it
  // to be connected again.
  vi.setSystemTime(Date.now() + 10_000)
  await engine.ask('Let it leave')
  // Without the pause, the `connected` of the old connection could satisfy the poll.
  await wait(200) // until its end is noticed
  await expect.poll(statuses).toMatchObject({ leaving: 'connected' })
  await engine.ask('Is it there?')
  expect(engine.model.requests[8]!.body.messages.at(-1).content).toBe('Here')
})
