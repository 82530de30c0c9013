/*
 * Drives permission questions end to end: a test engine plays scripted model answers while the
 * tests wait for numbered events, reply, and check what the tools returned. Each test starts its
 * own engine into the shared `engine` variable, which the helpers read, so they work only after
 * that. In `answers`, each inner list is one model turn: calls lead to another turn, plain text
 * ends the prompt. A call that asks stays blocked until it is answered or interrupted, so a test
 * must do one of these before it waits for the end.
 */
import { mkdir, mkdtemp, readdir, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import type { PermissionRequest, PluginHandle } from '../contract/plugin.ts'
import type { PermissionReply } from '../contract/records.ts'
import { startTestEngine } from '../test-engine.ts'

let engine: Awaited<ReturnType<typeof startTestEngine>>
afterEach(() => engine.close())

/**
 * `Effect.result` turns a failed reply into a value, so a test can look at `failure` instead of
 * catching a rejection.
 */
const reply = (requestID: string, decision: PermissionReply, message?: string) =>
  Effect.runPromise(
    engine.engine.permission.reply({ sessionID: engine.sessionID, requestID, decision, message }).pipe(Effect.result),
  )
const count = (type: string) => engine.events.filter((event) => event.type === type).length
/**
 * Gathers tool results in transcript order and drops the text parts, so `.at(-1)` is the outcome
 * of the newest call.
 */
const results = async () =>
  (await engine.transcript())
    .flatMap((message) => (message.type === 'assistant' ? message.content : []))
    .flatMap((part) => (part.type === 'tool-result' ? part.result.value : []))

test('the user answers once, for always, with a refusal, or not at all', async () => {
  const outside = await mkdtemp(join(tmpdir(), 'outside-'))
  await writeFile(join(outside, 'a'), 'A')
  const read = { call: 'read', input: { path: join(outside, 'a') } }
  engine = await startTestEngine({ answers: [[read], [read, read], ['Yes.'], [read], [read], ['No.'], [read]] })

  await engine.prompt('Look')
  const first = await engine.event('permission.asked')
  expect(first).toMatchObject({ action: 'external_directory', resources: [`${outside}/*`] })
  expect(first.always).toEqual(first.resources)
  await reply(first.id, 'once')
  // Both reads of the second turn must be open before the reply, so that one "always" has to
  // settle the other question as well.
  await engine.event('permission.asked', 3)
  await reply((await engine.event('permission.asked', 2)).id, 'always')
  await engine.wait()
  expect(await results()).toEqual(['1| A', '1| A', '1| A'])

  const { saved } = engine.engine.permission
  await engine.prompt('Once more')
  // The fourth success comes without a question: the stored rule allowed it, and the count stays
  // at 3.
  await engine.event('session.tool.success', 4)
  expect(count('permission.asked')).toBe(3)
  // With the saved rules gone, the next read of the same file asks again, as question 4.
  for (const { id } of await Effect.runPromise(saved.list())) await Effect.runPromise(saved.remove({ id }))
  await reply((await engine.event('permission.asked', 4)).id, 'reject', 'Those are private.')
  await engine.wait()
  expect((await results()).at(-1)).toBe('The user rejected this action. Those are private.')

  await engine.prompt('Please')
  const last = await engine.event('permission.asked', 5)
  await engine.interrupt()
  expect(await engine.event('permission.replied', 5)).toMatchObject({ requestID: last.id, reply: 'reject' })
  expect(await reply(last.id, 'once')).toMatchObject({ failure: { code: 'not_found' } })
  await engine.wait()
  expect((await results()).at(-1)).toBe('Stopped before it was allowed.')
  await rm(outside, { recursive: true })
})

test('who is asked about a change sees it, and nobody is asked about one that does not fit', async () => {
  const patchText = '*** Begin Patch\n*** Update File: a\n-one\n+1\n*** End Patch'
  const edit = { path: 'a', oldString: 'one', newString: '1' }
  engine = await startTestEngine({
    answers: [
      [{ call: 'patch', input: { patchText } }],
      [{ call: 'edit', input: edit }],
      [{ call: 'edit', input: { ...edit, oldString: 'two' } }],
      [{ call: 'write', input: { path: 'b', content: 'new' } }],
      ['Done.'],
    ],
    plugin: ({ permission }) =>
      permission.hook('evaluate', (event) => {
        event.effect = 'ask'
      }),
  })
  await writeFile(join(engine.folder, 'a'), 'one\n')
  await engine.prompt('Go')
  const diffs: (string | undefined)[] = []
  // Four questions come up, none from the edit that looks for `two`, which the file doesn't hold.
  // The first three show the same change, so `a` must still hold `one` when each diff is made.
  for (let number = 1; number <= 4; number++) {
    const { id, diff } = await engine.event('permission.asked', number)
    diffs.push(diff?.slice(diff.indexOf('@@')))
    await reply(id, number > 1 && number < 4 ? 'reject' : 'once')
  }
  await engine.wait()
  const change = '@@ -1 +1 @@\n-one\n+1\n'
  expect(diffs).toEqual([change, change, change, expect.stringContaining('+new')])
})

test('a patch into a protected folder writes nothing', async () => {
  const patchText = `*** Begin Patch
*** Add File: mine
+1
*** Add File: link/new
+2
*** End Patch`
  engine = await startTestEngine({
    answers: [[{ call: 'patch', input: { patchText } }], ['Sorry.']],
    plugin: (plugin) =>
      plugin.permission.hook('evaluate', (event) => {
        // Resources arrive as real paths: `link/new` is seen as `managed/new`, or this prefix
        // check would miss it. Other requests keep the effect from the rules.
        if (event.action !== 'edit' || !event.resources.some((path) => path.startsWith('managed/'))) return
        event.effect = 'deny'
        event.message = 'That folder is managed.'
      }),
  })
  await mkdir(join(engine.folder, 'managed'))
  await symlink('managed', join(engine.folder, 'link'))
  await engine.ask('Go')
  expect(await results()).toEqual(['That folder is managed.'])
  // `mine` is not in the denied folder, yet it is missing too: one denied path keeps the whole
  // patch from being applied.
  expect(await readdir(engine.folder)).toEqual(['link', 'managed'])
})

test('the tool of a plugin asks for a path as the own ones do', async () => {
  const outside = await mkdtemp(join(tmpdir(), 'outside-'))
  engine = await startTestEngine({
    answers: [[{ call: 'peek', input: { path: 'link/a.pdf' } }], ['Done.']],
    plugin: ({ permission, tool }) =>
      tool.transform((tools) =>
        tools.add({
          name: 'peek',
          description: '',
          input: {},
          // `openPath` asks by itself where needed and yields the resolved path, which this tool
          // returns as its content. `a.pdf` needn't exist.
          execute: ({ path }, context) =>
            Effect.map(permission.openPath(context, 'read', path), (content) => ({ content })),
        }),
      ),
  })
  await symlink(outside, join(engine.folder, 'link'))
  await engine.prompt('Go')
  const asked = await engine.event('permission.asked')
  expect(asked).toMatchObject({ action: 'external_directory', resources: [`${outside}/*`] })
  await reply(asked.id, 'once')
  await engine.wait()
  expect(await results()).toEqual([join(outside, 'a.pdf')])
  await rm(outside, { recursive: true })
})

test('plugins ask too: hooks can refuse, and ask in spite of a saved answer', async () => {
  let plugin!: PluginHandle
  engine = await startTestEngine({
    plugin: (handle) => {
      plugin = handle
      plugin.permission.hook('evaluate', (event) => {
        if (event.action === 'broken') return Effect.fail(new Error('Out of order.'))
        // The lookup gives `undefined` for other actions, so `external_directory`, which the rules
        // would ask about, becomes `allow`.
        event.effect = ({ forbidden: 'deny', pay: 'ask' } as const)[event.action] ?? 'allow'
        event.reasons = ['It costs money.']
        event.eachTime = true
      })
    },
  })
  const assert = (request: Partial<PermissionRequest>) =>
    Effect.runPromise(
      plugin.permission
        .assert({ sessionID: engine.sessionID, action: 'pay', resources: ['10'], message: 'Pay?', ...request })
        .pipe(Effect.match({ onSuccess: () => 'allowed', onFailure: ({ message }) => message })),
    )
  expect(await assert({ action: 'external_directory' })).toBe('allowed')
  expect(await assert({ action: 'broken' })).toBe('Out of order.')
  // The hook leaves the message at `Pay?`, which is the request's question and no reason, so the
  // general text is used.
  expect(await assert({ action: 'forbidden' })).toBe('Permission denied: forbidden.')

  for (const number of [1, 2]) {
    // Not awaited yet, as it stays pending until the reply below.
    const paying = assert({ save: ['10'] })
    const asked = await engine.event('permission.asked', number)
    // `eachTime` empties `always` in spite of `save`, so the first "always" stores nothing and the
    // second round asks again.
    expect(asked).toMatchObject({ message: 'Pay?', reasons: ['It costs money.'], always: [] })
    await reply(asked.id, 'always')
    expect(await paying).toBe('allowed')
  }
})
