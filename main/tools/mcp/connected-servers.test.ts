/*
 * Checks when ConnectedServers tries a failed tool server again, with a test engine, a real child
 * process and a clock set by hand. The server fails at first and can start once a file exists;
 * counting its starts shows which events led to a try.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { Effect } from 'effect'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startTestEngine } from '#platform/engine/test-engine.ts'
import { ConnectedServers } from './connected-servers.ts'
import { testServicesOptions } from './mcp-services.fixture.ts'

test('a server that has failed is tried again with an answer, at most once a minute', async () => {
  const { folder, options } = testServicesOptions()
  const { close, engine } = await startTestEngine({})
  const servers = new ConnectedServers({
    services: () => options,
    activeFolder: () => folder,
    email: () => null,
    engine: async () => engine,
  })
  onTestFinished(async () => {
    await servers.close()
    await close()
  })
  const [ready, tries] = ['ready', 'tries'].map((name) => path.join(folder, name)) as [string, string]
  const peer = fileURLToPath(import.meta.resolve('#test/peers/mcp-server.ts'))
  // Each start adds a line to `tries`. Until `ready` exists the shell then ends without serving,
  // which the engine reports as failed.
  const script = `echo x >> '${tries}'; [ -e '${ready}' ] && exec '${process.execPath}' '${peer}'`
  const { store } = await servers.open()
  store.upsertServer({ name: 'late', displayName: 'Late', transport: 'stdio', command: 'sh', args: ['-c', script] })
  const status = async () => (await Effect.runPromise(engine.mcp.list())).data[0]?.status
  const clock = vi.spyOn(performance, 'now')
  onTestFinished(() => clock.mockRestore())
  clock.mockReturnValue(1_000_000)

  servers.onEngineEvent({ kind: 'ready' })
  await expect.poll(status).toMatchObject({ type: 'failed' })
  const answer = { kind: 'ended', ending: 'finished', text: 'Done.' } as const
  // No time has passed since the first try, so this answer must not start the server.
  servers.onEngineEvent(answer)
  writeFileSync(ready, '')
  // 1,060,000 − 1,000,000 = 60,000 ms, exactly the rest period, which is already enough.
  clock.mockReturnValue(1_060_000)
  servers.onEngineEvent(answer)
  await expect.poll(status).toBe('connected')
  // One line from the engine's start and one from the second answer.
  expect(readFileSync(tries, 'utf8')).toBe('x\nx\n')
})
