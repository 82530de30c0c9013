/*
 * Calls the host's tools by name with raw arguments, as an agent would, and checks both the answer
 * and what reached the services behind it. Stubs take the place of the swarm models, the
 * confirmation and the Tavik control, and note the requests they get. A test host is started anew
 * in each test that needs one, so no noted request carries over to another test.
 */
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, test } from 'vitest'
import type { SwarmSeedingStatus, SwarmTransfer } from '#shared/contracts/swarm.ts'
import type { JsonRecord } from '#shared/json/fields.ts'
import type { ConfirmCommand } from './confirm-command.ts'
import { startTestHost } from './host-backend.fixture.ts'
import type { SwarmNeighbours } from './swarm-operations.ts'
import { handleTavikContextToolCall } from './tavik-context-tools.ts'
import type { TavikControl } from './tavik-operations.ts'
import { vantrelMcpTools } from './vantrel-tools.ts'

test('the catalogue', () => {
  const names = vantrelMcpTools.map(({ name }) => name)
  // Pins the number of tools and both ends of the list, so adding or removing a tool means
  // changing the count here.
  expect([names.length, names[0], names.at(-1)]).toEqual([41, 'WhoAmI', 'SwarmGetGlobalPyramid'])
  expect(vantrelMcpTools.find(({ name }) => name === 'SetTargetBranch')?.inputSchema).toEqual({
    type: 'object',
    required: ['targetBranch'],
    additionalProperties: false,
    properties: { workspacePath: { type: 'string' }, targetBranch: { type: 'string' } },
  })
})

/**
 * Tool, arguments and a part of the expected message. `toThrow` looks for the text anywhere in the
 * message, which is why some rows leave out the tool's name. The 161 characters and the 17 files
 * each lie one above the limit.
 */
const refusals = [
  ['CreateWorkspace', { name: 'a' }, 'CreateWorkspace requires repoRoot and name'],
  ['SendSessionMessage', ['x'], 'SendSessionMessage requires sessionId and message'],
  [
    'DelegateToExternalAgent',
    { target: 'other', prompt: 'a' },
    "requires target ('antigravity' | 'claude') and prompt",
  ],
  ['VantrelOsVmmControl', { action: 'run' }, 'requires action in {list_runs, order_run, read_run_events, stop_run}'],
  ['SwarmSearchDriftmark', { query: 'a'.repeat(161) }, 'requires a non-empty query (<= 160 printable characters)'],
  ['SwarmGetRepoInfo', { repoId: 'a/b/c' }, 'requires repoId in ORG/MODEL format'],
  ['SwarmDownload', { magnet: 'http://a' }, 'SwarmDownload magnet must start with magnet:?'],
  ['SwarmControl', { action: 'pause' }, 'SwarmControl action "pause" requires torrentId or filePath'],
  ['SwarmSetConfig', { maxUploadMbps: null }, 'SwarmSetConfig maxUploadMbps must be a finite number >= 0'],
  ['SwarmPublish', { repo: 'a/b', files: Array(17).fill('f') }, 'SwarmPublish requires 1 to 16 valid local file paths'],
  ['Fly', {}, 'Unknown Vantrel host control MCP tool: Fly'],
] as const

test('arguments that no tool takes', async () => {
  const { call } = await startTestHost()
  for (const [tool, args, message] of refusals) await expect(call(tool, args)).rejects.toThrow(message)
})

// The host starts without optional services. A missing service gives an answer with `ok: false`,
// whereas a list of hosts is simply empty.
test('what this computer does not offer says so', async () => {
  const { call } = await startTestHost()
  expect(await call('GetVantrelOsStatus')).toEqual({
    ok: false,
    error: 'GetVantrelOsStatus is not configured on this host.',
  })
  expect(await call('ListConnectedHosts')).toEqual({ ok: true, hosts: [] })
  // The backend has no ledger method and the arguments name no session, so the id comes from the
  // address and the list is empty.
  expect(await handleTavikContextToolCall({}, 'ListFalsifiedDeadEnds', {}, 'ses_1')).toEqual({
    ok: true,
    sessionId: 'ses_1',
    falsifiedDeadEnds: [],
  })
})

/** Models that answer each call with a fixed record, and note what they were asked. */
function modelsThatAnswer(
  answers: Readonly<Record<string, JsonRecord>>,
  torrents: readonly Partial<SwarmTransfer>[] = [],
) {
  // Shared by all methods of one stub, so its order shows which was called first.
  const asked: [string, JsonRecord][] = []
  const invokes = Object.entries(answers).map(([method, answer]) => {
    const invoke = async (said: JsonRecord) => {
      asked.push([method, said])
      // Each answer carries a snapshot that agents shouldn't get. The exact comparison in the
      // download test fails if it comes through.
      return { ok: true, ...answer, snapshot: { secret: 'large' } }
    }
    return [method, invoke] as const
  })
  // Cast because only the fields that these tests need are filled in. The one peer belongs to the
  // torrent with the id `t1`.
  const swarmSeeding = { enabled: true, torrents, peers: [{ torrentId: 't1' }] } as unknown as SwarmSeedingStatus
  const swarm: SwarmNeighbours = {
    models: { invokes: Object.fromEntries(invokes), buildSnapshot: () => ({ swarmSeeding }) },
    redactText: (text) => text.replaceAll('5ecr3t', '<redacted>'),
  }
  return { swarm, asked }
}

test('a download finds its magnet link, and the agent never reads the secret in it', async () => {
  const magnet = 'magnet:?tr=5ecr3t'
  const { swarm, asked } = modelsThatAnswer({
    localModelSwarmRepoInfo: { magnet, files: [{ path: 'a.gguf', sha256: 'AB'.repeat(32) }] },
    localModelSwarmAddTransfer: { added: [magnet] },
  })
  const { call } = await startTestHost({ swarm })
  // With a repoId and no magnet, the repository info is asked first and the transfer is added
  // second.
  expect(await call('SwarmDownload', { repoId: 'org/model', pathInRepo: 'a.gguf' })).toEqual({
    ok: true,
    added: ['magnet:?tr=<redacted>'],
    resolvedFromRepoInfo: true,
  })
  // The second request holds the real magnet link, since only the agent's answer is redacted. The
  // checksum comes from the entry for `a.gguf` and arrives in lower case.
  expect(asked[1]?.[1]).toMatchObject({ magnet, repoId: 'org/model', sha256: 'ab'.repeat(32) })
  // The stub has no answer for this method, which gives a record with an error instead of a
  // rejection.
  expect(await call('SwarmGetGlobalPyramid')).toMatchObject({ error: expect.stringContaining('returned no response.') })
})

test('files are shared with everyone only after the person has seen which', async () => {
  const asked: Parameters<ConfirmCommand>[0][] = []
  // `push` returns the new length, so the first question is declined (1 > 1 is false) and the
  // second is allowed (2 > 1).
  const confirmCommand: ConfirmCommand = async (request) => asked.push(request) > 1
  const models = modelsThatAnswer({ localModelSwarmSubmit: {} })
  const { call, folder } = await startTestHost({ swarm: models.swarm, confirmCommand })
  const file = path.join(folder, 'model.gguf')
  await writeFile(file, '')
  const publish = (more?: object) => call('SwarmPublish', { repo: 'org/model', files: ['model.gguf'], ...more })
  // Without `dryRun` this is a preview, so the person isn't asked.
  await publish()
  expect(asked).toEqual([])
  await expect(publish({ dryRun: false })).rejects.toThrow('declined')
  await publish({ dryRun: false })
  expect(asked[0]?.command).toBe(`Publish for everyone as org/model:\n${file}`)
  // Three calls were made but two arrived: the preview and the allowed publication. The relative
  // name has become a full path in both.
  expect(models.asked.map(([, said]) => said)).toEqual([
    { repoId: 'org/model', filePaths: [file], dryRun: true },
    { repoId: 'org/model', filePaths: [file], dryRun: false },
  ])
})

test('the command that proves a delegated task runs only when the person allows it', async () => {
  const delegated: object[] = []
  const tavik = {
    // The length after `push` is at least 1, so this notes the request and answers `ok: true` in
    // one step.
    delegate: async (request: object) => ({ ok: delegated.push(request) > 0 }),
  } as unknown as TavikControl
  const { call } = await startTestHost({ tavik, confirmCommand: async ({ command }) => command !== 'rm -r ~' })
  const task = { target: 'claude', prompt: 'Tidy up.' }
  await expect(call('DelegateToExternalAgent', { ...task, verifyCommand: 'rm -r ~' })).rejects.toThrow('declined')
  await call('DelegateToExternalAgent', { ...task, verifyCommand: 'npm test' })
  // The lengths must match as well, so this also proves that the declined task never reached the
  // control.
  expect(delegated).toMatchObject([{ verifyCommand: 'npm test' }])
})

test('a torrent is found by its file, and what it has fetched is told in percent', async () => {
  // The empty hashes leave the id as the only link between the torrent and its peer.
  const names = { btmh: '', btih: '', piecesRoot: '', sha256: '', displayName: 'Model', magnet: 'magnet:?' }
  const torrent = { ...names, id: 't1', filePath: '/models/Model-Q4.gguf', totalBytes: 3, verifiedBytes: 2 }
  const { call } = await startTestHost(modelsThatAnswer({}, [torrent]))
  // 2 of 3 bytes is 66.7 percent, rounded to 67.
  expect(await call('SwarmStatus', { includePeers: false })).toMatchObject({ torrents: [{ progressPct: 67 }] })
  // Matches the bare file name whatever its case. `[{}]` stands for exactly one peer with any
  // content.
  expect(await call('SwarmInspectTorrent', { query: 'model-q4.gguf' })).toMatchObject({ found: true, peers: [{}] })
  // No name of the torrent contains an `x`, so the search by parts fails too and the answer lists
  // what there is.
  expect(await call('SwarmInspectTorrent', { query: 'x' })).toMatchObject({
    ok: false,
    availableTorrents: [{ id: 't1' }],
  })
})
