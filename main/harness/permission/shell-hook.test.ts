/*
 * Runs real shell commands through a test harness whose model answers are scripted, and checks
 * what is left on the disk, what the agent reads and whether the person is asked. `startWorking`
 * fills a folder with `files`, queues one shell call per command and returns `undo`, `read` and
 * `git` for that folder. The undo tests follow one pattern: ask, so that the next queued command
 * runs, then `undo`, then compare. The last two tests cover the settings passed to git and a
 * sandbox that fails.
 */
import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { link, mkdir, readdir, readFile, truncate, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Effect } from 'effect'
import { expect, onTestFinished, test, vi } from 'vitest'
import { slashed } from '#platform/engine/index.ts'
import { startTestHarness } from '../harness.fixture.ts'

/**
 * The order of the keys matters: `read` returns the texts in this order, and the tests compare
 * them with `Object.values(files)`. `tidy.sh` and `Makefile` are here for the silent lines, which
 * run them.
 */
const files = {
  'draft.md': 'one\ntwo\nthree\n',
  notes: 'notes\n',
  'list.txt': 'b\na\nb\n',
  '.env': 'KEY=1\n',
  'data/a/b.rtf': 'text\n',
  'data/b.rtf': 'more text\n',
  'src/a.ts': 'let a\n',
  'tidy.sh': 'for f in draft.md src/a.ts; do echo "// tidy" > $f; done; rm list.txt',
  Makefile: 'letters:\n\techo new > draft.md\n',
}

/** What they do stands elsewhere, and the agent hasn't spoken of it. */
const silentLines = [
  'sh tidy.sh',
  'make letters',
  "node -e \"for (const f of fs.readdirSync('.')) if (!f.startsWith('.')) fs.renameSync(f, f + '.old')\"",
]
/** It stands for a file that comes, and for others that go. */
const manifold = 'mv notes [ls]*'
/**
 * Each line starts from the restored `files` and has to change at least one of them. `[ls]*` in
 * `manifold` matches `list.txt` and `src`, so the shell runs `mv notes list.txt src` and both
 * files land in `src`. In the loop with `%%s*`, `list.txt` gives `li`, so the file ends up as
 * `li/list.txt`. Writing to `twin` after `cp -l` changes `notes` too, as both names share one
 * file.
 */
const lines = [
  'echo short > draft.md; echo KEY=2 > .env',
  'cp notes draft.md; sed -i s/n/m/ notes',
  'mv notes draft.md',
  'rm -r draft.md data .env',
  'find . -name "*.rtf" -delete; cat notes > new',
  'cat data/a/* > all; rm -r data',
  'mv notes kept; mv data moved',
  'mkdir old && mv d* old/',
  manifold,
  "mkdir 'a[b]'; cp -r data/* 'a[b]'; rm notes",
  'cp -l notes twin; echo new > twin',
  'rm "$(date +draft).md"',
  'for d in . src; do for f in a.ts draft.md; do echo x > $d/$f; done; done',
  "find data/a -name '*.rtf' -exec cp {} data ';'",
  "find data/a -name '*.rtf' -exec mv {} data ';'",
  `for f in *.txt; do mv "$f" "\${f%.txt}.md"; done`,
  'for d in data/*/; do cp data/*.rtf "$d"; done',
  `for f in *otes*; do mv "$f" "\${f/notes/draft.md}"; done`,
  'for x in {data,src}; do cp notes "$x/b.rtf"; done',
  `for f in *.txt; do d="\${f%%s*}"; mkdir -p "$d"; cp "$f" "$d/"; rm "$f"; done`,
  `find . -name notes -exec sh -c 'mv "$1" "\${1%notes}list.txt"' _ {} ';'`,
  'cd */; rm -r src',
  'F=notes; [ -f none ] && F=none; echo x > "$F"',
  'iconv -f latin1 -t utf16 -o notes notes; sort -u -o list.txt list.txt',
  ...silentLines,
]

/** A harness in a folder with these files, and what takes its last turn back. */
async function startWorking(commands: readonly string[]) {
  // Each command takes two answers, the call and the closing word. The queue decides which command
  // a turn runs, not the text of the prompt, so tests must ask in the order of `commands`.
  const answers = commands.flatMap((command) => [[{ call: 'shell', input: { command } }], ['Done.']])
  // On a busy machine any command may take long.
  const started = await startTestHarness({ answers, whenLong: () => {} })
  const { engine, folder, sessionID, transcript } = started
  for (const [name, text] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(folder, name)), { recursive: true })
    await writeFile(path.join(folder, name), text)
  }
  // The identity comes with each call, so a commit works on a machine where git has no user set. A
  // git command that fails throws and ends the test.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b.example', ...args], { cwd: folder, stdio: 'pipe' })
  /** The second press also takes back what may be somebody else's work. */
  const undo = async () => {
    // Needs at least one turn before it, since the last message of the user marks where to go back
    // to.
    const messageID = (await transcript()).findLast(({ type }) => type === 'user')!.id
    const { revert } = engine.sessions
    const { skippedFiles, unclearFiles } = await Effect.runPromise(revert.stage({ sessionID, messageID, files: true }))
    const isUnclear = unclearFiles.length > 0
    const second = isUnclear ? await Effect.runPromise(revert.unclear({ sessionID, except: [] })) : undefined
    // Files skipped at either press count, so a test sees all that stayed behind.
    return { isUnclear, skippedFiles: [...skippedFiles, ...(second?.skippedFiles ?? [])] }
  }
  // A missing file reads as `gone`, so that deletions and changed texts show up in the same
  // comparison. Files beyond the known names go unnoticed here; the count of `list` is there for
  // them.
  const read = () =>
    Promise.all(Object.keys(files).map((name) => readFile(path.join(folder, name), 'utf8').catch(() => 'gone')))
  return { ...started, git, read, undo }
}

test.each(['without git', 'with git'])(
  '"Undo" brings back what commands have done, and nobody was asked: %s',
  async (how) => {
    const { ask, events, folder, git, read, undo } = await startWorking(lines)
    if (how === 'with git') {
      git('init', '-q')
      // `draft.md`, `notes`, `list.txt`, `.env` and `Makefile` stay untracked, so this run covers
      // files that git knows and files that it doesn't.
      git('add', 'src', 'data', 'tidy.sh')
      git('commit', '-qm', 'first')
      // The same text again, but with a new modification time: the file looks touched although its
      // content equals the commit.
      await writeFile(path.join(folder, 'src/a.ts'), files['src/a.ts'])
    }
    // Counts files at any depth, those in `.git` included, but no folders, so an empty folder left
    // behind doesn't fail the test.
    const list = async () =>
      (await readdir(folder, { recursive: true, withFileTypes: true })).filter((one) => one.isFile())
    const before = await list()
    const unclear: string[] = []
    for (const line of lines) {
      await ask(line)
      // Without this check, a command that did nothing would pass as undone.
      expect(await read()).not.toEqual(Object.values(files))
      if ((await undo()).isUnclear) unclear.push(line)
      // The line stands in both arrays only so that a failure shows which command it was.
      expect([line, ...(await read())]).toEqual([line, ...Object.values(files)])
    }
    // Just these four may need the second press, and they come in the order they have in `lines`.
    expect(unclear).toEqual([manifold, ...silentLines])
    expect(await list()).toHaveLength(before.length)
    expect(events.filter(({ type }) => type === 'permission.asked')).toEqual([])
  },
)

test('a file that also has another name comes back at both', async () => {
  const { ask, folder, undo } = await startWorking(['echo four >> draft.md'])
  const names = ['draft.md', 'kept.md'].map((name) => path.join(folder, name))
  // A hard link: the appended line shows under both names, and undo has to set both right.
  await link(names[0]!, names[1]!)
  await ask('Add a line.')
  await undo()
  const texts = await Promise.all(names.map((name) => readFile(name, 'utf8')))
  expect(texts).toEqual([files['draft.md'], files['draft.md']])
})

test('a deleted file that is too large to be kept is named, and only one of the person needs a question', async () => {
  const lines = ['rm photo.jpg', 'truncate -s 11M made', 'rm made', 'rm mine']
  const { ask, engine, event, folder, git, prompt, results, sessionID, undo, wait } = await startWorking(lines)
  const photo = path.join(folder, 'photo.jpg')
  await writeFile(photo, '')
  // Sets the size without writing the bytes, so the test gets a large file quickly. `truncate`
  // needs the file to exist, hence the empty write before it.
  await truncate(photo, 11_000_000)
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'first')
  await ask('Delete the photo.')
  expect((await undo()).skippedFiles).toEqual([slashed(photo)])
  await ask('Work.')
  await ask('Tidy up.')
  // Sets the end of `rm made` apart from the writing of `mine`, which no command of the agent has
  // made.
  await sleep(100)
  await writeFile(path.join(folder, 'mine'), '')
  await truncate(path.join(folder, 'mine'), 11_000_000)
  // `prompt` instead of `ask`, because the turn stops at a question that the test itself must
  // answer before `wait` can finish.
  await prompt('Tidy up.')
  const { id, resources } = await event('permission.asked')
  expect(resources).toEqual(['rm mine'])
  await Effect.runPromise(engine.permission.reply({ sessionID, requestID: id, decision: 'reject' }))
  await wait()
  expect((await results()).at(-1)).toBe('The user rejected this action.')
})

test('"Undo" leaves what may be the only copy, and leads back what was only moved', async () => {
  const lines = ['gzip -c scan.tif > scan.gz', 'rm scan.tif', 'mv old new', 'sh rename.sh']
  const { ask, engine, event, folder, prompt, sessionID, undo, wait } = await startWorking(lines)
  const at = (name: string) => path.join(folder, name)
  const isThere = (...names: string[]) => names.map((name) => existsSync(at(name)))
  for (const name of ['scan.tif', 'old/film.mov']) {
    await mkdir(path.dirname(at(name)), { recursive: true })
    await writeFile(at(name), '')
    await truncate(at(name), 12_000_000)
  }
  await ask('Pack the scan.')
  await prompt('Now delete the original.')
  const { id } = await event('permission.asked')
  await Effect.runPromise(engine.permission.reply({ sessionID, requestID: id, decision: 'once' }))
  await wait()
  // One call for each of the two turns. With `scan.tif` deleted, `scan.gz` may hold the only copy,
  // so it has to outlast both.
  await undo()
  await undo()
  expect(isThere('scan.gz')).toEqual([true])

  await ask('Rename the folder.')
  await undo()
  expect(isThere('old/film.mov', 'new/film.mov')).toEqual([true, false])

  // More than are copied.
  const names = Array.from({ length: 4000 }, (_, index) => `${index}.txt`)
  await mkdir(at('letters'))
  for (const name of names) await writeFile(at(`letters/${name}`), name)
  // For `i` from 1 to 30 this moves `100.txt` to `invoice-1`, up to `3000.txt` to `invoice-30`;
  // `invoice-7` was `700.txt`. The command line says only `sh rename.sh`, so it doesn't give these
  // names away.
  await writeFile(at('rename.sh'), 'for i in $(seq 30); do mv letters/$i"00.txt" letters/invoice-$i; done')
  await ask('Rename the invoices.')
  expect(isThere('letters/invoice-7')).toEqual([true])
  await undo()
  expect((await readdir(at('letters'))).toSorted()).toEqual(names.toSorted())
})

test.runIf(process.platform === 'linux')("what was moved from a name that isn't UTF-8 stays", async () => {
  const { ask, folder, undo } = await startWorking(['mv *1*.srt one.srt', 'sh move.sh', 'sh make.sh'])
  const at = (name: string) => path.join(folder, name)
  const left = async () => (await undo()).skippedFiles.map((file) => path.basename(file))
  // In Latin-1 `ä` is the single byte E4, which isn't valid UTF-8 before a `1`. A path given as a
  // string would be encoded as UTF-8, so the name has to go in as a `Buffer`.
  for (const name of ['ä1.srt', 'ä2.srt']) await writeFile(Buffer.from(at(name), 'latin1'), name)
  await writeFile(at('move.sh'), 'mv *2*.srt two.srt')
  await writeFile(at('make.sh'), `touch new.srt "$(printf '\\344').srt"`)
  for (const name of ['one.srt', 'two.srt']) {
    await ask('Rename it.')
    expect(await left()).toContain(name)
    expect(existsSync(at(name))).toBe(true)
  }
  await ask('Make another.')
  // `\344` is octal for the same byte E4, which turns into U+FFFD when read as UTF-8. That file is
  // reported as skipped, while `new.srt` from the same command is removed.
  expect(await left()).toEqual(['\uFFFD.srt'])
  expect(existsSync(at('new.srt'))).toBe(false)
})

test('git tells an agent names as they are, and keeps what the person has set', async () => {
  // Stands for a setting of the person's own at index 0. The hook has to add its settings after
  // it; if it wrote over index 0, `status.short` would be lost.
  const own = { GIT_CONFIG_COUNT: '1', GIT_CONFIG_KEY_0: 'status.short', GIT_CONFIG_VALUE_0: 'true' }
  for (const [name, value] of Object.entries(own)) vi.stubEnv(name, value)
  onTestFinished(() => void vi.unstubAllEnvs())
  const { ask, folder, git, results } = await startWorking(['git add draft.md; git status'])
  git('init', '-q')
  await writeFile(path.join(folder, '报告.md'), '')
  await ask('What is new?')
  // The short form `A  draft.md` shows that the person's setting still holds, and the plain
  // `报告.md` that git doesn't escape the name. The middle group lets the other untracked files
  // pass.
  expect(await results()).toEqual([expect.stringMatching(/^A {2}draft\.md\n(?:\?\? .+\n)*\?\? 报告\.md/)])
})

test("a command for which the sandbox doesn't work isn't run, and the agent hears why", async () => {
  const { ask, folder, results } = await startTestHarness({
    config: { hostShellSandbox: true },
    neighbours: { prepareHostShellSandbox: () => Promise.reject(new Error('bwrap: Permission denied')) },
    answers: [[{ call: 'shell', input: { command: 'touch made' } }], ['It failed.']],
  })
  // The prompt doesn't name the command: what the person has ordered runs outside the sandbox, and
  // the failing stub would then not be reached.
  await ask('Make it.')
  expect(await results()).toEqual(['bwrap: Permission denied'])
  expect(existsSync(path.join(folder, 'made'))).toBe(false)
})
