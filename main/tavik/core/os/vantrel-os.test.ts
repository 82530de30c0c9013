/*
 * Exercises the appliance's calls against real Unix sockets and small shell scripts that stand in
 * a temporary folder. The helpers share that folder: one puts a service behind a socket in it, one
 * writes a program into it, and one makes a call whose paths and environment point there. Tests
 * therefore set up their services first, then call, then compare the answer with what the service
 * or script recorded.
 */
import { once } from 'node:events'
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import type { JsonRecord } from '#shared/json/fields.ts'
import { requestUnixSocketJson } from './socket-request.ts'
import { vantrelOs } from './vantrel-os.ts'

/**
 * Replaced before each test and read by the helpers at the moment they are used, so tests of this
 * file must not run at the same time.
 */
let folder: string
const at = (name: string) => path.join(folder, name)

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'vantrel-os-'))
  // The returned clean-up keeps its own copy of the path, so it removes the folder made for its
  // test even if the shared variable has changed by then.
  const made = folder
  return () => rmSync(made, { recursive: true })
})

/** A service behind a socket. Gives what it was asked. */
async function serve(name: string, answer: (request: JsonRecord) => string) {
  const asked: JsonRecord[] = []
  // The reply decides how the connection goes on: with a line feed at its end it stays open, so
  // the client must stop reading by itself; "silence" sends nothing; other text is sent and the
  // connection closed.
  const server = createServer((socket) => {
    // A client may drop the connection while a reply is still being written. Without a listener,
    // the error event would be thrown and end the test run.
    socket.on('error', () => {})
    socket.on('data', (line) => {
      const request = JSON.parse(line.toString())
      asked.push(request)
      const reply = answer(request)
      if (reply.endsWith('\n')) socket.write(reply)
      else if (reply !== 'silence') socket.end(reply)
    })
  }).listen(at(name))
  // The socket file has to exist before a client connects, or the connection is refused at once.
  await once(server, 'listening')
  onTestFinished(() => void server.close())
  return asked
}

const line = (reply: object) => `${JSON.stringify(reply)}\n`

/**
 * The script is started directly, so it needs the execute bit. Writing the same name again
 * replaces the program.
 */
function program(name: string, script: string): string {
  writeFileSync(at(name), `#!/bin/sh\n${script}\n`)
  chmodSync(at(name), 0o755)
  return at(name)
}

/** Calls as pages do, in a computer that consists of the test's folder. */
function call(method: string, said: JsonRecord = {}, env: Record<string, string> = {}) {
  const paths = { etcDir: folder, binarySearchDirs: [folder], updateStateDir: at('update') }
  // The environment is built from nothing, so variables of the machine that runs the tests do not
  // reach the calls. A test can override the signer's socket because its own values are spread
  // last.
  const { invokes = {} } = vantrelOs({ env: { VX_SIGNER_SOCKET: at('signer'), ...env }, paths, timeoutMs: 2000 })
  return invokes[`vantrel-os:${method}`]!(said)
}

test('On any other computer nothing is there, and nothing fails.', async () => {
  const absent = { path: null, exists: false }
  expect(await call('status')).toEqual({
    ok: true,
    status: {
      detected: false,
      checkedAtMs: expect.any(Number),
      detection: {
        detected: false,
        host: null,
        power: null,
        isolation: null,
        screens: null,
        updates: null,
        sockets: { signer: { path: at('signer'), exists: false }, compositor: absent },
        binaries: { vxVmm: { name: 'vx-vmm', ...absent }, vxUpdate: { name: 'vx-update', ...absent } },
      },
      signer: { reachable: false, socketPath: at('signer'), status: null, error: null },
      compositor: { reachable: false, socketPath: null, info: null, windows: [], error: null },
      vmm: { available: false, binaryPath: null, runs: [], error: null },
      updates: { available: false, binaryPath: null, grant: null, state: null },
    },
  })
  await expect(call('compositor-info')).rejects.toThrow('set VX_DESK_SOCKET or XDG_RUNTIME_DIR')
})

test('The status tells how the appliance is set up and what each service says, also that it has failed.', async () => {
  // 22 and 8080 are expected to remain; zero, a number beyond the port range, a fraction and a
  // string drop out of the list without spoiling the rest of the file.
  const ports = [22, 0, 8080, 70_000, 1.5, '443']
  writeFileSync(at('host.json'), line({ schema: 'v1', hostname: 'box', security: { allowed_tcp_ports: ports } }))
  // A zero that was really given is kept, while the missing idle time becomes 600 and "yes" does
  // not count as true.
  writeFileSync(at('power.json'), line({ schema: 'v1', stoba_rest_s: 0, stoba_enabled: 'yes' }))
  writeFileSync(at('screens.json'), line({ schema: 'v1', screens: [{ name: 'left', width: 1920 }, 'right'] }))
  // This file lacks the schema field, and the next one is longer than 262144 bytes. Both are
  // expected as null, while the other files are still read.
  writeFileSync(at('isolation.json'), line({ hostname: 'box' }))
  writeFileSync(at('updates.json'), line({ schema: 'v1', padding: ' '.repeat(262_144) }))
  mkdirSync(at('update'))
  writeFileSync(at('update/installed'), '\n abc \n')
  writeFileSync(at('update/rejected'), 'one\n\ntwo')
  writeFileSync(at('update/lock'), '')
  // The signer counts as reachable because it answered, yet the string "true" is not taken as ok
  // and an unknown verdict becomes "deny".
  await serve('signer', () => line({ ok: 'true', verdict: 'maybe', sealed: true, backend: 7 }))
  await serve('vx-desk-control.sock', ({ type }) =>
    line(type === 'info' ? { type: 'refused', xwayland_display: 0, head_details: [{}, {}] } : { windows: [{}] }),
  )
  // Nothing here is JSON, so the error is made from what the program wrote to its error stream.
  program('vx-vmm', 'echo No machines. >&2; exit 3')

  const { status } = await call('status', {}, { XDG_RUNTIME_DIR: folder })
  expect(status).toMatchObject({
    detected: true,
    detection: {
      host: { hostname: 'box', security: { wheel_needs_password: true, allowed_tcp_ports: [22, 8080] } },
      power: { stoba_enabled: false, stoba_idle_s: 600, stoba_rest_s: 0 },
      screens: { screens: [{ name: 'left', width: 1920, height: 0, refresh_hz: 0, rotation: 0 }] },
      isolation: null,
      updates: null,
    },
    signer: { reachable: true, status: { ok: false, verdict: 'deny', sealed: true }, error: null },
    compositor: {
      reachable: false,
      error: 'refused',
      info: { heads: 2, xwayland_display: 0 },
      windows: [{ handle: 0 }],
    },
    vmm: { available: true, runs: [], error: 'vx-vmm list-runs failed: No machines.' },
    updates: {
      state: { installedCommit: 'abc', rejectedCommits: ['one', 'two'], pinnedCommits: [], lockActive: true },
    },
  })

  // The service behind the link is running and would answer. That error stays null shows that a
  // link is treated as no socket and is not asked at all.
  symlinkSync(at('signer'), at('link'))
  expect(await call('status', {}, { VX_SIGNER_SOCKET: at('link') })).toMatchObject({
    status: { signer: { reachable: false, error: null } },
  })
})

test.each([
  ['{"ok":true}\nmore\n', { ok: true }],
  ['{"ok":true}', { ok: true }],
  ['{"ok":', 'closed before sending a complete JSON line'],
  ['[1]\n', 'was not a JSON object'],
  ['{"ok":\n', 'Invalid JSON reply from'],
  [`"${'x'.repeat(600_000)}"\n`, 'exceeded 524288 bytes'],
  ['silence', 'timed out after 50ms'],
])('A reply of a service is one line of JSON (%#).', async (reply, expected) => {
  await serve('signer', () => reply)
  // 10 lies below the lowest limit and is raised to 50, which is the number in the expected
  // message. The other replies get enough time for the limit to play no part.
  const limitMs = reply === 'silence' ? 10 : 5000
  const got = requestUnixSocketJson(at('signer'), {}, limitMs)
  if (typeof expected === 'string') await expect(got).rejects.toThrow(expected)
  else expect(await got).toEqual(expected)
})

test('A session token is asked for within limits, by default for the present epoch.', async () => {
  const asked = await serve('signer', ({ op }) =>
    line(
      op === 'pubkey' ? { ok: true, verdict: 'allow', current_epoch: 4 } : { ok: true, verdict: 'allow', token: 't' },
    ),
  )
  const mint = (said: JsonRecord) => call('signer-mint-session', said)
  // None of the three values fits: the domain differs in case and becomes host_session, the string
  // "60" gives way to 300 seconds, and 2.5 is no whole epoch, so the public key is asked for first
  // and supplies 4.
  expect(await mint({ domain: 'AGENT_VM', ttlSeconds: '60', grantEpoch: 2.5 })).toEqual({
    ok: true,
    verdict: 'allow',
    token: 't',
  })
  // A whole epoch saves the question for the key. 86400 seconds are cut to 3600, and in the next
  // call 0 is raised to 1.
  await mint({ domain: 'agent_vm', scope: ' files ', ttlSeconds: 86_400, grantEpoch: 2 })
  await mint({ ttlSeconds: 0, grantEpoch: 2 })
  expect(asked).toEqual([
    { op: 'pubkey' },
    { op: 'mint_token', domain: 'host_session', scope: 'desktop', ttl_s: 300, grant_epoch: 4 },
    { op: 'mint_token', domain: 'agent_vm', scope: 'files', ttl_s: 3600, grant_epoch: 2 },
    { op: 'mint_token', domain: 'host_session', scope: 'desktop', ttl_s: 1, grant_epoch: 2 },
  ])
  // One character over the limit of 128 is refused before a request goes out, so the count stays
  // at four.
  expect(await mint({ scope: 'x'.repeat(129) })).toEqual({ ok: false, error: 'Invalid session token scope.' })
  expect(asked).toHaveLength(4)
})

test('A run is ordered word for word, and its last line of JSON is the answer, also when it has failed.', async () => {
  // Puts brackets around each argument, which shows where one ends even if it holds spaces, quotes
  // or line breaks.
  const said = `for word; do printf '[%s]' "$word"; done > "$0.said"`
  program('vx-vmm', `${said}; echo '{"ok":true}'; echo '{"ok":false,"error":"full","knob":"max_vms"}'; echo; exit 1`)
  const order = {
    runId: ' r1 ',
    tool: 'shell',
    cmd: 'a "$b"\nc; d',
    content: '',
    cid: 3.7,
    port: '80',
    idempotent: true,
  }
  const env = { VX_VMM_BIN: at('vx-vmm'), VX_VMM_STATE_DIR: '/runs' }
  expect(await call('vmm-order-run', order, env)).toEqual({ ok: false, error: 'full', knob: 'max_vms' })
  // cid 3.7 is cut to 3, the port given as a string is left out, the empty content stays as an
  // empty argument, and the command arrives unchanged.
  expect(readFileSync(at('vx-vmm.said'), 'utf8')).toBe(
    '[order-run][--state-dir][/runs][--run-id][r1][--cid][3][--tool][shell][--cmd][a "$b"\nc; d][--content][][--idempotent]',
  )
  program('vx-vmm', 'echo fine')
  await expect(call('vmm-stop-run', { runId: 'r1' }, env)).rejects.toThrow('vx-vmm stop-run returned non-JSON output')
})

test.each([
  ['order-run', { runId: 'x'.repeat(65), tool: 'shell' }, 'vantrel-os:vmm-order-run requires a valid runId.'],
  ['order-run', { runId: 'r1', tool: 'a\nb' }, 'vantrel-os:vmm-order-run requires a valid tool.'],
  ['order-run', { runId: 'r1', tool: 'shell', host: 'a\nb' }, 'Invalid control characters in VMM run parameters.'],
  ['list-runs', { stateDir: 'a\0b' }, 'Invalid stateDir.'],
  ['read-run-events', { runId: ' ' }, 'vantrel-os:vmm-read-run-events requires a valid runId.'],
  ['stop-run', {}, 'vantrel-os:vmm-stop-run requires a valid runId.'],
])('%s refuses %o.', async (method, said, error) => {
  // No program is set up for these cases: the refusal is a value that comes back before anything
  // is started, not a rejected promise.
  expect(await call(`vmm-${method}`, said)).toEqual({ ok: false, error })
})
