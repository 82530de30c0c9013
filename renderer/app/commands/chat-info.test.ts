/*
 * Checks what the file preview ends with for text, for binary files and for patches. The fake host
 * gives one and the same answer to every method, so a single object serves as the reply about the
 * patch and as the reply about the file.
 */
import { Effect } from 'effect'
import { beforeAll, expect, test } from 'vitest'
import type { Run } from '#platform/page/index.ts'
import type { DesktopBridge, HostGlobals } from '../../host-bridge/host-globals.ts'
import { LoadAppChatInfoFile } from '../model/commands/chat-info.ts'
import { chatInfoCommands } from './chat-info.ts'

/** The desktop, which answers as a test says. */
let answer: object = {}
beforeAll(() => {
  const ide = {
    invoke: async () => answer,
  }
  const desktop = { ide, agent: {}, window: {}, navigation: {} }
  ;(globalThis as HostGlobals).VantrelDesktop = desktop as unknown as DesktopBridge
})

const run = <Answer>({ work }: Run<Answer>, answered: object) => {
  answer = answered
  return Effect.runPromise(Effect.provide(work as Effect.Effect<Answer>, chatInfoCommands))
}

test('a preview shows text, or why there is none', async () => {
  const load = (answered: object) => run(LoadAppChatInfoFile({ path: 'a', mode: 'file', hasChanges: false }), answered)
  const text = await load({ ok: true, relPath: 'a', content: 'Hi', truncated: true })
  expect(text).toMatchObject({ ok: true, content: 'Hi', truncated: true })
  const letter = await load({ ok: true, binary: true, absPath: '/p/a' })
  expect(letter).toMatchObject({ ok: false, error: 'This file is not text.', canReveal: true })
  // An empty `absPath` counts as no file, so the result has no `canReveal` at all.
  const gone = await load({ ok: false, error: 'Gone.', absPath: '' })
  expect(gone).toMatchObject({ ok: false, path: 'a', error: 'Gone.' })
  expect(gone).not.toHaveProperty('canReveal')
})

test('a letter that has changed is shown as one that has not', async () => {
  // The answer holds a patch and a binary file at once. `ok: true` therefore means that the patch
  // was shown, and `ok: false` that it was dropped and the file was read.
  const load = (patch: string) =>
    run(LoadAppChatInfoFile({ path: 'a', mode: 'diff', hasChanges: true }), {
      ok: true,
      patch,
      binary: true,
      absPath: '/p/a',
    })
  expect(await load('Binary files /dev/null and b/a differ\n')).toMatchObject({ ok: false, canReveal: true })
  // A deleted file has nothing left to read, so git's line is kept as the patch.
  expect(await load('Binary files a/a and /dev/null differ\n')).toMatchObject({ ok: true })
  // The leading plus sign makes this an added line of text, not git's own remark.
  expect(await load('@@ -0,0 +1 @@\n+Binary files a and b differ\n')).toMatchObject({ ok: true })
})
