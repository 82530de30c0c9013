import { mkdir, symlink, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, test, vi } from 'vitest'
import type { PermissionRequest } from '#platform/engine/index.ts'
import { approvalKey } from '../context.ts'
import { startTestHarness } from '../harness.fixture.ts'

/** Asks as a tool does, and tells what came of it: the question, the refusal or "allowed". */
async function startAsking(options?: Parameters<typeof startTestHarness>[0]) {
  const started = await startTestHarness(options)
  const { engine, events, harness, sessionID } = started
  const ask = async (action: string, resources: string[], request: Partial<PermissionRequest> = {}) => {
    const before = events.length
    const asserted = Effect.runPromise(
      harness.engine.permission
        .assert({ sessionID, action, resources, ...request })
        .pipe(Effect.match({ onSuccess: () => 'allowed', onFailure: ({ message }) => message })),
    )
    const isAsked = vi.waitFor(() => {
      const asked = events.slice(before).find(({ type }) => type === 'permission.asked')
      if (asked?.type !== 'permission.asked') throw new Error('Nobody is asked.')
      return asked.data
    })
    const first = await Promise.race([asserted, isAsked])
    if (typeof first === 'string') return first
    await Effect.runPromise(engine.permission.reply({ sessionID, requestID: first.id, decision: 'reject' }))
    await asserted
    return `asked: ${first.message}`
  }
  return { ...started, ask }
}

test('an agent reads what is kept for its session, and writes into its stores', async () => {
  const { ask, harness, home, sessionID, folder } = await startAsking()
  const { toolOutputs, store, personalStore } = harness.folders.ofSession(sessionID)
  const other = harness.folders.ofSession('ses_other')
  const outside = (place: string) => ask('external_directory', [`${place}/*`])

  expect(await outside(toolOutputs)).toBe('allowed')
  expect(await outside(harness.folders.projectsRoot)).toBe('allowed')
  expect(await outside(other.toolOutputs)).toBe('asked: ')
  expect(await outside(harness.folders.worktreesOf(sessionID))).toBe('allowed')
  expect(await outside(home)).toBe('asked: ')
  expect(await outside(store.files)).toBe('allowed')
  for (const hidden of [other.store.files, store.sync, personalStore.sync]) {
    expect(await outside(hidden)).toBe(
      `Refused: path (${hidden}) targets cross-session store or internal .sync metadata.`,
    )
  }

  const note = path.join(personalStore.files, 'note')
  expect(await ask('write', [note])).toBe('allowed')
  const transcript = path.join(harness.folders.projectsRoot, 'a.jsonl')
  await mkdir(harness.folders.projectsRoot)
  await writeFile(transcript, '')
  await symlink(transcript, path.join(folder, 'link'))
  const refusal = `Refused: cannot modify system-managed read-only artifacts (${transcript}).`
  expect(await ask('edit', [note, 'link'])).toBe(refusal)
})

test('with confinement an agent stays in its folder', async () => {
  vi.stubEnv('VX_AGENT_CONFINE_CWD', '1')
  const { ask, folder, home } = await startAsking()
  expect(await ask('write', ['a'])).toBe('allowed')
  expect(await ask('external_directory', [`${home}/*`])).toBe(
    `Refused: path (${home}) escapes confined workspace (${folder}) under VX_AGENT_CONFINE_CWD=1.`,
  )
  vi.unstubAllEnvs()
})

test('tools of MCP servers go on asking, unless they are known to need no approval', async () => {
  let asksForEach = false
  const { ask, harness, sessionID } = await startAsking({ asksForEveryMcpTool: () => asksForEach })
  const { mcp } = harness
  mcp.denied.add('mcp.docs.delete')
  mcp.free.add('mcp.docs.search')
  mcp.reasons.set(approvalKey(sessionID, 'mcp.docs.write'), 'Saves the page.')

  expect(await ask('mcp.unknown.tool', [])).toBe('asked: ')
  expect(await ask('mcp.docs.search', [])).toBe('allowed')
  expect(await ask('mcp.docs.write', [])).toBe('asked: [mcp.docs.write] Saves the page.')
  const metadata = { approvalReason: ' Mends a word. ' }
  expect(await ask('mcp.docs.write', [], { metadata })).toBe('asked: [mcp.docs.write] Mends a word.')
  expect(await ask('mcp.docs.delete', [])).toContain('explicitly denied by policy')
  asksForEach = true
  expect(await ask('mcp.docs.search', [])).toBe('asked: ')
})
