/*
 * Starts whole engines with scripted answers and small plugins to check the order of stopping, the
 * errors of a failed start and the filters of the session list.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { startTestEngine } from './test-engine.ts'

// The tool never ends by itself, so only closing the engine can end its call. Both the hook and
// the finalizer write to one list, which shows their order.
test('stopping ends what runs before the plugins go, and nothing starts any more', async () => {
  const ended: string[] = []
  const engine = await startTestEngine({
    answers: [[{ call: 'hang', input: {} }]],
    plugin: (plugin) => {
      plugin.tool.hook('execute.after', ({ error }) => void ended.push(`call: ${error?.message}`))
      return Effect.andThen(
        plugin.tool.transform((tools) =>
          tools.add({ name: 'hang', description: '', input: {}, execute: () => Effect.never }),
        ),
        Effect.addFinalizer(() => {
          ended.push('plugin')
          // Asks for another turn while the engine is closing. Were it to start, the last event
          // below would be a different one.
          return Effect.ignore(plugin.session.synthetic({ sessionID: engine.sessionID, text: 'Done.', resume: true }))
        }),
      )
    },
  })
  await engine.prompt('Go')
  // Closing any earlier might find no call to interrupt, and the hook would have nothing to tell.
  await engine.event('session.tool.called')
  await engine.close()
  // The hook of the plugin still hears of the interrupted call, so the plugin must outlive the
  // sessions.
  expect(ended).toEqual(['call: Interrupted.', 'plugin'])
  expect(engine.events.at(-1)).toMatchObject({ type: 'session.execution.interrupted' })
})

test('what keeps the engine from starting is named', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-start-'))
  const newer = join(folder, 'newer.db')
  const db = new DatabaseSync(newer)
  // A schema version far above the engine's own makes this database look like the work of a later
  // engine.
  db.exec('CREATE TABLE engine_schema (version INTEGER); INSERT INTO engine_schema VALUES (99)')
  db.close()

  const broken = { plugin: () => Effect.fail(new Error('No key.')) }
  await expect(startTestEngine(broken)).rejects.toThrow('Plugin test.plugin failed to start: No key.')
  await expect(startTestEngine({ database: newer })).rejects.toThrow('written by a newer version')
  // The folder "none" doesn't exist, and the error has to say so.
  await expect(startTestEngine({ database: join(folder, 'none', 'engine.db') })).rejects.toThrow('no such file')
  await rm(folder, { recursive: true })
})

test('sessions are found by what the host noted in them', async () => {
  const { engine, folder, sessionID, close } = await startTestEngine({})
  const { sessions } = engine
  const create = (metadata: Record<string, string>) =>
    Effect.runPromise(sessions.create({ location: { directory: folder }, metadata }))
  const first = await create({ conversation: '1', mode: 'a' })
  await create({ conversation: '2', mode: 'a' })
  const ids = async (filter: Parameters<typeof sessions.list>[0]) =>
    (await Effect.runPromise(sessions.list(filter))).data.map(({ id }) => id)

  expect(await ids({ metadata: { conversation: '1', mode: 'a' } })).toEqual([first.id])
  // All entries of the filter must match: conversation 1 exists, but its mode is "a".
  expect(await ids({ metadata: { conversation: '1', mode: 'b' } })).toEqual([])
  // The session that came with the test engine is older than the two made here and stands last.
  expect((await ids({ directory: folder })).at(-1)).toBe(sessionID)
  // A session without children gives an empty list, whereas asking for an unknown session, as
  // below, is an error.
  expect(await ids({ parentID: first.id })).toEqual([])
  await expect(Effect.runPromise(sessions.get({ sessionID: 'ses_none' }))).rejects.toMatchObject({ code: 'not_found' })
  await close()
})
