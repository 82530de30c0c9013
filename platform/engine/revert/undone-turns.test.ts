/*
 * Runs an engine on scripted answers and checks what undoing turns, and then putting them back,
 * does to the files, the conversation and the files that wait for a second press. States are
 * recorded while the turns run and serve later as the expected results, first backwards and then
 * forwards. The first test names its own database and keeps a copy of the project, so that a
 * second engine can go on with the same session.
 */
import { cp, mkdir, mkdtemp, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { nothingLeft, shell, startWithCommands, waits } from './test-commands.ts'

test('turns that were taken back come back one by one, the last one first, also after a restart', async () => {
  const home = await mkdtemp(join(tmpdir(), 'undone-turns-'))
  const [database, project] = [join(home, 'engine.db'), join(home, 'project')]
  await mkdir(project)
  const write = (content: string) => ({ call: 'write', input: { path: 'list.md', content } })
  const answers = [
    [write('Milk\nEggs\n'), shell('mv plan.md idea.md')],
    ['Done.'],
    [shell('rm idea.md; echo new > new.md')],
    ['Done.'],
    [shell('mv new.md plan.md; echo Bread > list.md')],
    ['Done.'],
  ]
  const first = await startWithCommands([], { answers, database, folder: project })
  const { sessionID } = first
  const names = ['list.md', 'plan.md', 'idea.md', 'new.md']
  // Only the first two exist at the start. `idea.md` and `new.md` arise in the first and second
  // turn, so the comparison also shows whether an undo removes what a turn has made.
  for (const name of names.slice(0, 2)) await writeFile(first.at(name), `${name}\n`)
  const look = async ({ engine, readAll }: typeof first) => ({
    files: await readAll(names),
    words: await Effect.runPromise(engine.sessions.context({ sessionID })),
    canPutBack: (await Effect.runPromise(engine.sessions.get({ sessionID }))).canPutBack ?? false,
  })
  const seen = [await look(first)]
  for (const prompt of ['One', 'Two', 'Three']) {
    await first.ask(prompt)
    seen.push(await look(first))
  }
  // `seen` holds four states, from before the first turn to after the third. Without the last and
  // reversed, they are what the three undos must lead to.
  for (const before of seen.slice(0, -1).toReversed()) {
    expect(await first.undo()).toEqual(nothingLeft)
    expect(await look(first)).toEqual({ ...before, canPutBack: true })
  }
  // Closing removes the project folder, so the copy has to be made before it.
  await cp(project, `${project}-kept`, { recursive: true })
  await first.close()

  await rename(`${project}-kept`, project)
  const next = await startWithCommands([], { answers: [['As you like.']], database, folder: project })
  const { revert } = next.engine.sessions
  for (const [turn, after] of seen.slice(1).entries()) {
    expect(await Effect.runPromise(revert.undo({ sessionID }))).toEqual({ skippedFiles: [], unclearFiles: [] })
    // `turn` runs from 0 to 2, and after the third nothing is left to put back.
    expect(await look(next)).toEqual({ ...after, canPutBack: turn < 2 })
  }
  await next.close()
  await rm(home, { recursive: true })
})

test('what waits for the second press goes on waiting, and waits again once the turn before is back', async () => {
  const answers = [[shell('echo one >> list.md')], ['Done.'], [shell(waits)], ['Done.'], ['As you like.']]
  const { at, ask, askAndWork, close, engine, putBack, readAll, sessionID, undo, undoUnclear } =
    await startWithCommands([], { answers })
  const names = ['list.md', 'draft.md', 'list (before).md', 'draft (before).md']
  for (const name of names.slice(0, 2)) await writeFile(at(name), 'old\n')
  await ask('Add one')
  await askAndWork(async () => {
    await writeFile(at('list.md'), 'old\none\nmine\n')
    await writeFile(at('draft.md'), 'mine\n')
  })
  const waiting = { left: [], unclear: expect.arrayContaining(names.slice(0, 2)) }
  expect(await undo()).toEqual(waiting)
  const before = await readAll(names)
  // This takes back the first turn, whose line `one` stands in a file that already waits.
  expect(await undo()).toEqual(waiting)
  expect(await undoUnclear()).toEqual(nothingLeft)
  expect(await readAll(names.slice(0, 2))).toEqual(['old\n', 'old\n'])
  expect(await putBack()).toEqual(nothingLeft)
  expect(await readAll(names)).toEqual(before)
  const { unclearFiles } = await Effect.runPromise(engine.sessions.get({ sessionID }))
  expect(unclearFiles).toHaveLength(2)

  await undo()
  await ask('Something else')
  // `one` is gone from `list.md` while `mine` stays, and no copy lies beside it. What `draft.md`
  // held before is in `draft (before).md`.
  expect(await readAll(names)).toEqual(['old\nmine\n', 'mine\n', 'ENOENT', 'old\n'])
  await close()
})
