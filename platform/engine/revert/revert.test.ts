/*
 * Plays scripted conversations against a test engine and compares the files on disk, the
 * transcript and the published events before and after turns are taken back. The lists in
 * `answers` are used up in order: a list with a tool call is followed by a further one within the
 * same turn, and a list of plain text ends it. `revert.stage` takes back everything from the given
 * message on, `revert.undo` puts the latest such step back, and the next prompt makes it final. So
 * the order of `ask`, `stage`, `undo` and the writes that stand for a person decides what a test
 * proves. Waiting is done by events, polling or `sessions.wait`, and each test closes its engine
 * at the end.
 */
import { existsSync } from 'node:fs'
import { chmod, mkdtemp, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { type PluginHandle, slashed } from '../index.ts'
import { startTestEngine } from '../test-engine.ts'

const write = (path: string, content: string) => ({ call: 'write', input: { path, content } })

/**
 * Grants whatever permission is asked for. The test that uses it writes into a folder that it has
 * made itself, not into the one that the test engine gives to the session.
 */
const allowAll = ({ permission }: PluginHandle) =>
  permission.hook('evaluate', (event) => {
    event.effect = 'allow'
  })

test('a turn that was taken back comes again as it was, with what somebody else has written since', async () => {
  const { engine, event, sessionID, folder, ask, transcript, close } = await startTestEngine({
    answers: [
      [write('a.txt', 'first\n'), write('b.txt', 'first\n')],
      ['Done.'],
      [write('a.txt', 'second\n'), write('b.txt', 'second\n'), write('new.txt', 'second')],
      [write('a.txt', '1\n2\n3\n')],
      ['Done.'],
      ['Hello.'],
    ],
  })
  const at = (name: string) => slashed(join(folder, name))
  const read = (name: string) => readFile(at(name), 'utf8')
  const { revert } = engine.sessions
  await writeFile(at('a.txt'), 'mine', { mode: 0o640 })
  await ask('Write')
  await ask('Write again')
  // The agent left "second" here, so the content no longer matches what its turn wrote. Going back
  // to "first" would destroy this text, which is why the file has to be reported as skipped.
  await writeFile(at('b.txt'), 'also mine')

  const before = await transcript()
  // Staging hides this message and all after it, so the transcript must afterwards equal the part
  // before this index.
  const place = before.findLastIndex(({ type }) => type === 'user')
  const messageID = before[place]!.id
  const skipped = { skippedFiles: [at('b.txt')], unclearFiles: [] }
  expect(await Effect.runPromise(revert.stage({ sessionID, messageID, files: true }))).toEqual(skipped)
  expect(await event('session.reverted')).toEqual({ sessionID, messageID, files: true, ...skipped })
  // The turn wrote a.txt twice, "second" and then the three numbers. Going back passes over both
  // changes to "first", what the earlier turn had left, and not on to "mine", which was there
  // before that one.
  expect(await Promise.all(['a.txt', 'b.txt'].map(read))).toEqual(['first\n', 'also mine'])
  // The turn created this file, so there is no former content to restore and it has to disappear.
  await expect(stat(at('new.txt'))).rejects.toThrow('ENOENT')
  expect(await transcript()).toEqual(before.slice(0, place))

  // Somebody takes the free place while the turn is undone. Putting back would overwrite this
  // text, so new.txt now becomes the skipped one.
  await writeFile(at('new.txt'), 'mine')
  const taken = { skippedFiles: [at('new.txt')], unclearFiles: [] }
  // b.txt isn't named again: what was skipped when staging is not led forth by `undoRevert`, so it
  // can't fail there either.
  expect(await Effect.runPromise(revert.undo({ sessionID }))).toEqual(taken)
  // The first event came from staging, this is the second. It also carries `putBack`, so it is
  // matched by part and not as a whole.
  expect(await event('session.reverted', 2)).toMatchObject(taken)
  expect(await Promise.all(['a.txt', 'b.txt', 'new.txt'].map(read))).toEqual(['1\n2\n3\n', 'also mine', 'mine'])
  expect(await transcript()).toEqual(before)
  // Nothing was staged before this turn, so putting it back has left the session without a staged
  // step, and `stagedIn` throws.
  await expect(Effect.runPromise(revert.undo({ sessionID }))).rejects.toThrow('Nothing was taken back')
  await close()
})

test('what is said next makes it final, and the model hears nothing of the turn', async () => {
  const { engine, model, sessionID, ask, transcript, close } = await startTestEngine({
    answers: [['Hello.'], ['Done.'], ['As you like.']],
  })
  const { get, revert } = engine.sessions
  await ask('Hi')
  await ask('Paint it red')
  // A turn without tools leaves three messages: the prompt, the answer and an idle mark. The
  // second prompt is therefore the fourth.
  const [first, , , second] = await transcript()
  await Effect.runPromise(revert.stage({ sessionID, messageID: second!.id, files: true }))
  expect(await Effect.runPromise(get({ sessionID }))).toMatchObject({ canPutBack: true })
  await ask('Paint it blue')
  // The first message of a request is no part of the conversation and is cut off. What remains
  // must hold no trace of "Paint it red" or its answer.
  const said = model.requests
    .at(-1)!
    .body.messages.slice(1)
    .map(({ content }) => content)
  expect(said).toEqual(['Hi', 'Hello.', 'Paint it blue'])
  await expect(Effect.runPromise(revert.undo({ sessionID }))).rejects.toThrow('Nothing was taken back')

  // Also with `files: false` the words go: from the first prompt on nothing is left to show.
  await Effect.runPromise(revert.stage({ sessionID, messageID: first!.id, files: false }))
  expect(await transcript()).toEqual([])
  await close()
})

test('the end of a job makes nothing final: the agent reads of it once all turns are put back', async () => {
  const home = await mkdtemp(join(tmpdir(), 'revert-test-'))
  const database = join(home, 'engine.db')
  // The job runs until a file named `go` appears, so the test decides when it ends: after both
  // later turns have been taken back.
  const job = { call: 'shell', input: { command: 'until [ -e go ]; do sleep 0.05; done', background: true } }
  const { engine, event, sessionID, folder, ask, transcript, close } = await startTestEngine({
    answers: [[job], ['I wait.'], ['Red.'], ['Blue.'], ['It has ended.']],
    database,
  })
  for (const prompt of ['Run it', 'Paint it red', 'Paint it blue']) await ask(prompt)
  const before = await transcript()
  // Goes from the newest prompt to the oldest and leaves out the very first message, the prompt
  // that began the job. So "blue" is staged first, then "red" on top of it, with "blue" kept as
  // its `later`.
  for (const { id, type } of before.toReversed().slice(0, -1)) {
    if (type === 'user')
      await Effect.runPromise(engine.sessions.revert.stage({ sessionID, messageID: id, files: true }))
  }
  await writeFile(join(folder, 'go'), '')
  // A second connection looks into the engine's database from outside. The news of the job has to
  // wait in the inbox: entering the transcript now would make the undone turns final.
  const disk = new DatabaseSync(database, { readOnly: true })
  await expect.poll(() => disk.prepare('SELECT type FROM inbox').all()).toEqual([{ type: 'synthetic' }])
  disk.close()

  // Puts back the step that was staged last, "red". "Blue" stays undone, so the transcript must
  // end just before its prompt.
  await Effect.runPromise(engine.sessions.revert.undo({ sessionID }))
  expect(await transcript()).toEqual(
    before.slice(
      0,
      before.findLastIndex(({ type }) => type === 'user'),
    ),
  )
  await Effect.runPromise(engine.sessions.revert.undo({ sessionID }))
  // Three prompts have succeeded before. The fourth success is the agent's answer to the news that
  // had been waiting, which is delivered once nothing is staged any more.
  await event('session.execution.succeeded', 4)
  const after = await transcript()
  expect(after.slice(0, before.length)).toEqual(before)
  expect(after[before.length]).toMatchObject({ type: 'synthetic', metadata: { source: 'shell' } })
  await close()
  await rm(home, { recursive: true })
})

test('the end of a job goes with the turn that began it', async () => {
  // `exec` puts `sleep` in the place of the shell, so there is one process to cancel.
  const job = { call: 'shell', input: { command: 'exec sleep 60', background: true } }
  const { engine, model, sessionID, ask, transcript, close } = await startTestEngine({
    answers: [[job], ['I wait.'], ['Red.'], ['Hello.']],
  })
  const undo = async () => {
    const messageID = (await transcript()).findLast(({ type }) => type === 'user')!.id
    await Effect.runPromise(engine.sessions.revert.stage({ sessionID, messageID, files: true }))
  }
  await ask('Run it')
  await ask('Paint it red')
  await undo()
  const [running] = await Effect.runPromise(engine.experimental.job.list({ sessionID }))
  // The job ends while its own turn still stands and only the later one is undone. Its news
  // therefore waits in the inbox when the next undo reaches the turn that began it.
  await Effect.runPromise(engine.experimental.job.cancel({ id: running!.id }))
  await undo()
  await ask('Hi')
  // The prompt commits the revert, and `forgetWords` removes waiting news of jobs newer than the
  // undone message. Without that, the model would hear of a job that it never began.
  expect(model.requests.at(-1)!.body.messages.slice(1)).toEqual([{ role: 'user', content: 'Hi' }])
  await close()
})

test('what is said while files are led back comes after that', async () => {
  const { engine, model, sessionID, folder, ask, transcript, close } = await startTestEngine({
    answers: [[write('a.txt', '1'), write('b.txt', '1')], ['Done.'], ['As you like.']],
  })
  await ask('Write')
  const [first] = await transcript()
  // Not awaited on purpose: the prompt below has to arrive while the files are still on their way
  // back.
  const undoing = Effect.runPromise(engine.sessions.revert.stage({ sessionID, messageID: first!.id, files: true }))
  await ask('Paint')
  expect(await undoing).toEqual({ skippedFiles: [], unclearFiles: [] })
  expect(model.requests.at(-1)!.body.messages.slice(1)).toEqual([{ role: 'user', content: 'Paint' }])
  expect((await transcript())[0]).toMatchObject({ text: 'Paint' })
  expect(['a.txt', 'b.txt'].filter((name) => existsSync(join(folder, name)))).toEqual([])
  await close()
})

test('with the words kept, only the files are taken back, and come again', async () => {
  const { engine, event, sessionID, folder, ask, transcript, close } = await startTestEngine({
    answers: [[write('a.txt', '1')], ['Done.'], [write('b.txt', '1')], ['Done.']],
  })
  const { get, revert } = engine.sessions
  const isThere = (name: string) => existsSync(join(folder, name))
  await ask('Write')
  const before = await transcript()
  const stage = { messageID: before[0]!.id, files: true, keepsWords: true } as const
  // Takes the same turn back, puts it back and takes it back once more. The events are numbered
  // across the rounds: staging gives 1, putting back 2, and staging again 3.
  for (const again of [false, true]) {
    await Effect.runPromise(revert.stage({ sessionID, ...stage }))
    expect(await event('session.reverted', again ? 3 : 1)).toEqual({
      sessionID,
      ...stage,
      skippedFiles: [],
      unclearFiles: [],
    })
    expect(isThere('a.txt')).toBe(false)
    expect(await transcript()).toEqual(before)
    expect(await Effect.runPromise(get({ sessionID }))).toMatchObject({ canPutBack: true, undone: {} })
    // The second round stays staged, so that the prompt after the loop has something to make
    // final.
    if (!again) await Effect.runPromise(revert.undo({ sessionID }))
    expect(isThere('a.txt')).toBe(!again)
  }
  await ask('Write on')
  // The step becomes final, but no words go with it: `commitRevert` deletes messages from a step
  // without `keepsWords`, and there is none here.
  expect((await transcript()).slice(0, before.length)).toEqual(before)
  await expect(Effect.runPromise(revert.undo({ sessionID }))).rejects.toThrow('Nothing was taken back')
  await close()
})

test('a read-only file comes back, but no marks of a merge that has ended', async () => {
  const { engine, sessionID, folder, ask, transcript, close } = await startTestEngine({
    answers: [[write('closed.txt', '2'), write('merged.ts', 'both\n')], ['Done.']],
  })
  const [closed, merged] = [join(folder, 'closed.txt'), slashed(join(folder, 'merged.ts'))]
  await writeFile(closed, '1')
  // What the file held before the agent solved the conflict. Bringing these marks back when no
  // merge is under way would only break the file, so it keeps "both" and is named as skipped.
  await writeFile(merged, '<<<<<<< HEAD\nmine\n=======\ntheirs\n>>>>>>> branch\n')
  await ask('Solve it')
  // The mode changes after the agent's write, so the undo meets a file that can't be opened for
  // writing by its owner.
  await chmod(closed, 0o444)
  const [{ id: messageID } = { id: '' }] = await transcript()
  const undone = await Effect.runPromise(engine.sessions.revert.stage({ sessionID, messageID, files: true }))
  expect(undone.skippedFiles).toEqual([merged])
  expect(await Promise.all([closed, merged].map((path) => readFile(path, 'utf8')))).toEqual(['1', 'both\n'])
  // The mode found on disk stays, and of the former one just the right to run is added: 0o444 with
  // nothing from 0o644 gives 0o444. The mask cuts off the bits that tell the type of file.
  expect((await stat(closed)).mode & 0o777).toBe(0o444)
  await close()
})

test('what somebody else had changed since goes back when that is undone', async () => {
  const names = ['letter.txt', 'note.txt', 'memo.txt']
  const { engine, sessionID, folder, ask, close } = await startTestEngine({
    answers: [
      ['Good morning.'],
      names.map((name) => write(name, 'Morning')),
      ['Done.'],
      [write('letter.txt', 'Noon'), write('memo.txt', 'Mine')],
      ['Done.'],
    ],
  })
  const { sessions } = engine
  const paths = names.map((name) => join(folder, name))
  const note = join(folder, 'note.txt')
  for (const path of paths) await writeFile(path, 'Mine')
  // A turn without files. It leaves one more message to take back at the end, after the turn that
  // writes is already undone.
  await ask('Hello')
  await ask('Write')
  const other = await Effect.runPromise(sessions.create({ location: { directory: folder }, title: 'Other' }))
  await Effect.runPromise(sessions.prompt({ sessionID: other.id, text: 'Write' }))
  await Effect.runPromise(sessions.wait({ sessionID: other.id }))

  const undo = async (sessionID: string) => {
    const messages = await Effect.runPromise(sessions.context({ sessionID }))
    const messageID = messages.findLast(({ type }) => type === 'user')!.id
    const { skippedFiles } = await Effect.runPromise(sessions.revert.stage({ sessionID, messageID, files: true }))
    // The three contents in the order of `names`, then the number of skipped files.
    return [...(await Promise.all(paths.map((path) => readFile(path, 'utf8')))), skippedFiles.length]
  }
  await writeFile(note, "The person's")
  // The letter holds the other session's "Noon" and the note a person's text, so two files are
  // skipped. The memo already reads "Mine", as the first session would have it, and doesn't count.
  expect(await undo(sessionID)).toEqual(['Noon', "The person's", 'Mine', 2])
  // The note again holds what the first session wrote, so nothing stands in the way of its undo
  // any more. That is tried at that session's next step, not at the other's.
  await writeFile(note, 'Morning')
  // Of what the first one has left, the other's undo touches only its own file. The memo doesn't come again with it.
  expect(await undo(other.id)).toEqual(['Mine', 'Morning', 'Mine', 0])
  // This takes back "Hello", which changed no file. Staging first retries what the step before had
  // left, and so the note goes from "Morning" to "Mine".
  expect(await undo(sessionID)).toEqual(['Mine', 'Mine', 'Mine', 0])
  await close()
})

test('what a person has typed since an undo stays when others undo their work, also if it is the same', async () => {
  const { engine, sessionID, folder, ask, close } = await startTestEngine({
    answers: [
      [write('page.md', '# New\n')],
      ['Done.'],
      [write('b.txt', '1')],
      ['Done.'],
      [write('page.md', '# New\nMore\n')],
      ['Done.'],
    ],
  })
  const { sessions } = engine
  const page = join(folder, 'page.md')
  await writeFile(page, '# Old\n')
  const other = await Effect.runPromise(sessions.create({ location: { directory: folder }, title: 'Other' }))
  const askOther = async () => {
    await Effect.runPromise(sessions.prompt({ sessionID: other.id, text: 'Write' }))
    await Effect.runPromise(sessions.wait({ sessionID: other.id }))
  }
  const undo = async (sessionID: string) => {
    const messageID = (await Effect.runPromise(sessions.context({ sessionID })))[0]!.id
    await Effect.runPromise(sessions.revert.stage({ sessionID, messageID, files: true }))
  }
  await ask('Change the heading')
  await askOther()
  await undo(sessionID)
  // Nobody remembers this one when the next is made.
  await undo(other.id)
  // A person types the very text that the first session had written and taken back. It now belongs
  // to the person, though the bytes are the same.
  await writeFile(page, '# New\n')
  await askOther()
  // Goes from "# New, More" to "# New" and must stop there. Taking that for a remainder of the
  // first session's work would lead on to "# Old" and lose what the person typed.
  await undo(other.id)
  expect(await readFile(page, 'utf8')).toBe('# New\n')
  await close()
})

test('in the place of a folder that was renamed, no second one is made', async () => {
  const { engine, sessionID, folder, ask, transcript, close } = await startTestEngine({
    answers: [[write('a.txt', '2'), write('new.txt', '2')], ['Done.'], ['As you like.']],
  })
  const { move, revert } = engine.sessions
  const renamed = `${folder}-renamed`
  await writeFile(join(folder, 'a.txt'), '1')
  await ask('Write')
  const [{ id: messageID } = { id: '' }] = await transcript()
  const undo = () => Effect.runPromise(revert.stage({ sessionID, messageID, files: true }))
  const putBack = () => Effect.runPromise(revert.undo({ sessionID }))
  const refusal = `The working folder ${slashed(folder)} isn't there any more`

  await rename(folder, renamed)
  await expect(undo()).rejects.toThrow(refusal)
  // Moving the session doesn't help, since its changes are noted under the old paths. Writing
  // there would create the folder anew beside the renamed one.
  await Effect.runPromise(move({ sessionID, location: { directory: renamed } }))
  await expect(undo()).rejects.toThrow(refusal)
  await rename(renamed, folder)
  await undo()
  await rename(folder, renamed)
  await expect(putBack()).rejects.toThrow(refusal)
  // A refusal has to come before any write, because writing a file also makes its missing folders.
  expect(existsSync(folder)).toBe(false)
  await rename(renamed, folder)
  await putBack()
  expect(await readFile(join(folder, 'new.txt'), 'utf8')).toBe('2')

  // A foreign text makes the undo skip this file, so there is a former content that `saveFormers`
  // would lay beside it at the next prompt. With the folder gone, it must not make one for that.
  await writeFile(join(folder, 'a.txt'), '3')
  expect((await undo()).skippedFiles).toHaveLength(1)
  await rename(folder, renamed)
  await ask('Something else')
  expect(existsSync(folder)).toBe(false)
  await rename(renamed, folder)
  await close()
})

test("what others did to a file between the agent's edits stays, or the file is left alone", async () => {
  const edit = (path: string, oldString: string, newString: string) => ({
    call: 'edit',
    input: { path, oldString, newString },
  })
  const person = { call: 'shell', input: { command: 'sed -i s/3/three/ a.txt b.txt; sed -i s/5/five/ a.txt' } }
  const { engine, sessionID, folder, ask, transcript, close } = await startTestEngine({
    answers: [
      [edit('a.txt', '1', 'one'), edit('b.txt', '3', '33')],
      [person],
      [edit('a.txt', '7', 'seven'), edit('b.txt', '7', 'seven')],
      ['Done.'],
      ...Array.from({ length: 21 }, () => ['Noted.']),
    ],
  })
  const [a, b] = [join(folder, 'a.txt'), slashed(join(folder, 'b.txt'))]
  for (const path of [a, b]) await writeFile(path, '1\n2\n3\n4\n5\n6\n7\n')
  // The 21 rounds are one more than the 20 turns whose changes are kept, as the test on old
  // changes shows. If being woken counted as a turn, the first one would be forgotten by now.
  await ask('Write')
  // What wakes the agent up doesn't make it forget the turn that a person began.
  for (let round = 0; round < 21; round++) {
    await Effect.runPromise(engine.sessions.synthetic({ sessionID, text: 'News', resume: true }))
    await Effect.runPromise(engine.sessions.wait({ sessionID }))
  }
  // A line on top shifts all others down by one, so the agent's edits have to be found by their
  // content and not by line number.
  await writeFile(a, `0\n${await readFile(a, 'utf8')}`)

  const messageID = (await transcript())[0]!.id
  const { revert } = engine.sessions
  const left = await Promise.all([a, b].map((path) => readFile(path, 'utf8')))
  expect(await Effect.runPromise(revert.stage({ sessionID, messageID, files: true }))).toEqual({
    skippedFiles: [b],
    unclearFiles: [],
  })
  // "one" and "seven" have gone back to 1 and 7, while the foreign "three", "five" and the new 0
  // remain.
  expect(await readFile(a, 'utf8')).toBe('0\n1\n2\nthree\n4\nfive\n6\n7\n')
  // The agent's "33" can't be found any more, so the file is left as a whole. "seven" stays too,
  // though it could have been taken back alone.
  expect(await readFile(b, 'utf8')).toBe('1\n2\nthree3\n4\n5\n6\nseven\n')
  expect(await Effect.runPromise(revert.undo({ sessionID }))).toEqual({ skippedFiles: [], unclearFiles: [] })
  expect(await Promise.all([a, b].map((path) => readFile(path, 'utf8')))).toEqual(left)
  await close()
})

test('files whose changes are too old, or those of the original session, are named', async () => {
  const keptTurns = 20
  const { engine, sessionID, folder, ask, close } = await startTestEngine({
    answers: [
      [write('old.txt', '1')],
      ['Done.'],
      ...Array.from({ length: keptTurns }, (_, turn) => [[write('new.txt', `${turn}`)], ['Done.']]).flat(),
    ],
  })
  const { sessions } = engine
  // Runs 21 turns: the first writes old.txt, the other 20 write "0" to "19" into new.txt. The
  // first is thus just beyond what is kept.
  for (let turn = 0; turn <= keptTurns; turn++) await ask('Write')
  const revertAll = async (sessionID: string) => {
    const [first] = await Effect.runPromise(sessions.context({ sessionID }))
    const undone = await Effect.runPromise(sessions.revert.stage({ sessionID, messageID: first!.id, files: true }))
    return undone.skippedFiles
  }
  const fork = await Effect.runPromise(sessions.fork({ sessionID }))
  const [old, recent] = [slashed(join(folder, 'old.txt')), slashed(join(folder, 'new.txt'))]
  // The fork knows the files by name alone, because the changes belong to the original session. It
  // names both and touches neither, so new.txt still holds "19".
  expect(await revertAll(fork.id)).toEqual([old, recent])
  expect(await readFile(recent, 'utf8')).toBe('19')
  // The original can go back through the 20 turns it has kept, to the time before new.txt existed.
  // Of old.txt just the name is left.
  expect(await revertAll(sessionID)).toEqual([old])
  await expect(stat(recent)).rejects.toThrow('ENOENT')
  await close()
})

test('after a month only the names are known, but for what may be put back', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-month-'))
  const database = join(folder, 'engine.db')
  const paths = [slashed(join(folder, 'left.txt')), join(folder, 'undone.txt')] as const
  const stageAll = async ({
    engine,
    sessionID,
  }: Pick<Awaited<ReturnType<typeof startTestEngine>>, 'engine' | 'sessionID'>) => {
    const [first] = await Effect.runPromise(engine.sessions.context({ sessionID }))
    return Effect.runPromise(engine.sessions.revert.stage({ sessionID, messageID: first!.id, files: true }))
  }
  const ids: string[] = []
  for (const path of paths) {
    const engine = await startTestEngine({ database, answers: [[write(path, 'x')], ['Done.']], plugin: allowAll })
    await engine.ask('Write')
    ids.push(engine.sessionID)
    // The second session ends with its turn taken back, the first with its turn in place. That is
    // the one difference between them when the engine starts again.
    if (path === paths[1]) await stageAll(engine)
    await engine.close()
  }
  const file = new DatabaseSync(database)
  // Makes all messages look far older than a month, so that the engine started next has something
  // to forget.
  file.exec('UPDATE message SET created = 1')

  const { engine, close } = await startTestEngine({ database })
  const kept = () => file.prepare('SELECT count(*) AS count FROM file_change WHERE NOT forgotten').get()?.count
  // Forgetting isn't finished when the engine has started, hence the polling. The one change that
  // remains is that of undone.txt, which putting back still needs.
  await expect.poll(kept).toBe(1)
  expect(await stageAll({ engine, sessionID: ids[0]! })).toEqual({ skippedFiles: [paths[0]], unclearFiles: [] })
  expect(await Effect.runPromise(engine.sessions.revert.undo({ sessionID: ids[1]! }))).toEqual({
    skippedFiles: [],
    unclearFiles: [],
  })
  expect(await readFile(paths[1], 'utf8')).toBe('x')
  file.close()
  await close()
  await rm(folder, { recursive: true })
})

test('a fork of the beginning knows nothing of what came later', async () => {
  const { engine, sessionID, folder, ask, close, transcript } = await startTestEngine({
    answers: [[write('a.txt', '1')], ['One.'], [write('b.txt', '1')], ['Two.']],
  })
  const { sessions } = engine
  await ask('First')
  await ask('Second')
  const before = (await transcript()).findLast(({ type }) => type === 'user')!.id
  const { id } = await Effect.runPromise(sessions.fork({ sessionID, before }))
  const [first, ...rest] = await Effect.runPromise(sessions.context({ sessionID: id }))
  expect([first, ...rest.slice(-2)]).toMatchObject([{ text: 'First' }, { parts: [{ text: 'One.' }] }, { type: 'idle' }])
  const undone = await Effect.runPromise(sessions.revert.stage({ sessionID: id, messageID: first!.id, files: true }))
  // The fork ends before the second prompt, so b.txt must not be named, though the original
  // session has written it.
  expect(undone.skippedFiles).toEqual([slashed(join(folder, 'a.txt'))])
  await close()
})

test('what was taken back can still be put back after a fork, which knows nothing of it', async () => {
  const { engine, sessionID, folder, ask, close, transcript } = await startTestEngine({
    answers: [[write('a.txt', '1')], ['One.'], [write('b.txt', '1')], ['Two.']],
  })
  const { fork, revert } = engine.sessions
  await ask('First')
  await ask('Second')
  const [first, ...rest] = (await transcript()).filter(({ type }) => type === 'user')
  await Effect.runPromise(revert.stage({ sessionID, messageID: rest[0]!.id, files: true }))
  // Forked while "Second" is taken back, so the copy begins and ends with the first turn. The
  // staged step stays with the original, which can still put it back below.
  const { id } = await Effect.runPromise(fork({ sessionID }))
  const [beginning] = await Effect.runPromise(engine.sessions.context({ sessionID: id }))
  const undone = await Effect.runPromise(revert.stage({ sessionID: id, messageID: beginning!.id, files: true }))
  expect(undone.skippedFiles).toEqual([slashed(join(folder, 'a.txt'))])

  await Effect.runPromise(revert.undo({ sessionID }))
  expect(await readFile(join(folder, 'b.txt'), 'utf8')).toBe('1')
  expect((await transcript()).filter(({ type }) => type === 'user')).toEqual([first, ...rest])
  await close()
})

test('a fork has the same past and is the newest session', async () => {
  const forked: string[] = []
  // The second answer never ends, so the fork is made in the middle of it. The compaction hook
  // supplies its own summary and uses up none of these answers.
  const { engine, sessionID, ask, prompt, event, model, transcript, close } = await startTestEngine({
    answers: [['One.'], ['Two ', { until: new Promise(() => {}) }], ['Three.']],
    plugin: ({ session }) => {
      session.hook('fork', (event) => void forked.push(event.sessionID))
      session.hook('compaction', (event) => {
        event.result = { summary: 'Once upon a time' }
      })
    },
  })
  const { sessions } = engine
  await ask('First')
  await Effect.runPromise(sessions.compact({ sessionID }))
  await prompt('Second')
  // The first piece of text was "One.", the second is "Two ". From here on the unfinished answer
  // has something that the fork can take over.
  await event('session.text.delta', 2)
  const fork = await Effect.runPromise(sessions.fork({ sessionID }))
  expect(forked).toEqual([fork.id])
  expect((await Effect.runPromise(sessions.list({ limit: 1 }))).data).toEqual([fork])

  await Effect.runPromise(sessions.prompt({ sessionID: fork.id, text: 'Third' }))
  await Effect.runPromise(sessions.wait({ sessionID: fork.id }))
  expect(
    model.requests
      .at(-1)!
      .body.messages.slice(-3)
      .map(({ content }) => content),
  ).toEqual(['Second', 'Two ', 'Third'])
  // The original is still at its answer: neither the fork nor the fork's own turn has ended it.
  expect((await transcript()).at(-1)).not.toHaveProperty('finish')
  await close()
})
