/*
 * Runs scripted tool calls through a test host and watches which of them lead to a question. A
 * listener notes each permission request and answers it by its resource, so the list of questions
 * shows what was allowed silently, by a rule, a saved reply or the setting. The last test looks at
 * the environment that commands get.
 */
import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Effect } from 'effect'
import { afterEach, expect, test, vi } from 'vitest'
import { heard, startTestHost } from './engine-host.fixture.ts'
import { listSavedPermissions, removeSavedPermission, replyPermission } from './operations/answer-requests.ts'

let host: Awaited<ReturnType<typeof startTestHost>>
afterEach(() => host.close())

const run = (command: string, workdir?: string) => ({ call: 'shell', input: { command, workdir } })

test('a person who wants to be asked is, but not about commands that only look', async () => {
  // Read through a function, so that the test can change the setting while the host runs.
  let asks = true
  const patch = '*** Begin Patch\n*** Add File: b.txt\n+B\n*** End Patch'
  host = await startTestHost({
    host: { asksBeforeActions: () => asks },
    answers: [
      [run('ls; cat a.txt'), run('cat a.txt', 'sub')],
      [run('touch made')],
      [run('touch made')],
      [{ call: 'patch', input: { patchText: patch } }],
      [run('ls', '/')],
      ['Done.'],
      [run('touch made')],
      ['Done.'],
      [run('touch more')],
      ['Done.'],
    ],
  })
  await writeFile(join(host.folder, 'a.txt'), 'A')
  await mkdir(join(host.folder, 'sub'))
  const asked: string[] = []
  // The second `touch made` isn't asked about because "always" was saved. `ls` only looks, but it
  // runs in `/`, outside the session's folder, so it is asked about.
  const reply = { 'touch made': 'always', 'b.txt': 'reject', ls: 'once' } as const
  host.ctx.listeners.add((event) => {
    if (event.kind !== 'permission_asked') return
    const resource = event.resources[0] as keyof typeof reply
    asked.push(`${event.action} ${resource}`)
    // Listeners are called synchronously, so the reply is started here and not awaited; the tool
    // call waits for it.
    void Effect.runPromise(replyPermission(host.ctx, event.id, reply[resource], event.sessionId))
  })
  await host.ask('Go', { conversationId: 'one' })
  expect(asked).toEqual(['shell touch made', 'edit b.txt', 'shell ls'])
  expect(existsSync(join(host.folder, 'b.txt'))).toBe(false)

  const [saved] = await Effect.runPromise(listSavedPermissions(host.ctx))
  expect(saved).toMatchObject({ action: 'shell', resource: 'touch made' })
  // Without the saved permission the same command has to be asked about again, as the fourth
  // question.
  await Effect.runPromise(removeSavedPermission(host.ctx, saved!.id))
  await host.ask('Again', { conversationId: 'one' })
  expect(asked.slice(3)).toEqual(['shell touch made'])

  asks = false
  await host.ask('More', { conversationId: 'one' })
  expect(asked).toHaveLength(4)
})

test('commands of agents do not inherit the keys of the program', async () => {
  vi.stubEnv('SUBQ_API_KEY', 'secret')
  host = await startTestHost({ answers: [[run('echo "<$SUBQ_API_KEY>"')], ['Done.']] })
  // Listening begins before the prompt, else the event could pass unheard.
  const ended = heard(host.ctx, 'command')
  await host.ask('Go')
  expect((await ended).output).toBe('<>')
  vi.unstubAllEnvs()
})
