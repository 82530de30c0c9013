/*
 * Asks filesToKeep and withLosses about shell lines, with real files and real git repositories in
 * temporary folders. effectsOfCommand judges a line first; its effects then go to filesToKeep,
 * which says what to copy before the command and what to look up afterwards, or to withLosses,
 * which adds 'loses' where neither git nor a copy could bring work back. Judging runs nothing:
 * where a test needs the outcome, it runs the line itself or imitates it before findOthers. Many
 * tests go on in one folder, so an earlier commit or written file decides what later expectations
 * mean.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, realpath, rename, rm, symlink, truncate, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { slashed } from '#platform/engine/index.ts'
import { effectsOfCommand } from '../../exec/effects/effects-of-command.ts'
import { placesHere } from '../../exec/effects/places.ts'
import type { CommandChanges } from '../../exec/workspace/command-changes.ts'
import { filesToKeep, withLosses } from './kept-files.ts'

/**
 * In bytes. Too large for a copy of its own, yet far below the 100 MiB that a command may have
 * copied in all, so it is the single file that fails.
 */
const large = 11_000_000

// On a busy machine a look may take longer than a command waits for it.
beforeAll(() => void vi.useFakeTimers({ toFake: ['setTimeout'] }))
afterAll(() => void vi.useRealTimers())

/**
 * The folder is no repository until a test calls git init, so the same lines can be asked with and
 * without git. Its path is resolved first, because the helpers cut names relative to cwd.
 */
async function project(files: readonly string[]) {
  const cwd = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-kept-')))
  onTestFinished(() => rm(cwd, { recursive: true }))
  const write = async (names: readonly string[], size?: number) => {
    for (const name of names) {
      await mkdir(path.dirname(path.join(cwd, name)), { recursive: true })
      await writeFile(path.join(cwd, name), name)
      if (size) await truncate(path.join(cwd, name), size)
    }
  }
  await write(files)
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.example', ...args], { cwd, stdio: 'pipe' })
  // What the chat's agents have made, by names relative to cwd. As note does nothing, a file
  // counts as made just when a test adds it here.
  const made = new Set<string>()
  const place = {
    cwd,
    places: placesHere([cwd], []),
    made: { note: async () => {}, has: async (file: string) => made.has(path.relative(cwd, file)) },
  }
  const judged = (line: string) => effectsOfCommand(line, cwd, place.places)
  const kept = (line: string, changes?: CommandChanges) => filesToKeep(line, judged(line), place, changes)
  /** The files that a line names. Behind a `+` stand the others that are kept before it runs. */
  const keep = async (line: string) => {
    const { paths, unnamed } = await kept(line)
    const shown = (names: readonly string[]) => names.map((file) => slashed(path.relative(cwd, file))).toSorted()
    return [...shown(paths), ...(unnamed ? ['+', ...shown(unnamed)] : [])].join(' ')
  }
  /** Of these lines, those by which something is lost for good. */
  const losing = async (lines: readonly string[], keeps = true) => {
    const effects = await Promise.all(lines.map((line) => withLosses(judged(line), place, keeps)))
    return lines.filter((_, index) => effects[index]!.some(({ effect }) => effect === 'loses'))
  }
  return { cwd, git, keep, kept, losing, made, place, write }
}

test('what a line names is kept before it starts, and all that git lacks if it may change more', async () => {
  const { cwd, git, keep, write } = await project(['draft', 'notes', '.env', 'src/a.ts', 'src/log', 'dist/a.js'])
  await symlink('draft', path.join(cwd, 'link'))
  // Targets that don't exist yet, such as new, are among the kept, so that they can be noted as
  // made afterwards. {c..e}raft stands for craft, draft and eraft, of which draft alone is there.
  // Writing through the link keeps both it and the file behind it. Names below .git are passed
  // over.
  const expected = {
    'echo short > draft': 'draft',
    'echo more >> link; cat notes': 'draft link',
    'cp notes draft': 'draft',
    'cp notes src': 'src/notes',
    "sed -i s/a/b/ draft 'src/a.ts'": 'draft src/a.ts',
    'rm -r src dist .env': '.env dist/a.js src/a.ts src/log',
    'find . -name "*.ts" -delete': 'src/a.ts',
    'find . -name "a.*" -delete': 'dist/a.js src/a.ts',
    'find s*/ -name "*.ts" -delete': 'src/a.ts',
    'for d in */; do find "$d" -name "a.*" -delete; done': 'dist/a.js src/a.ts',
    'for f in draft notes src/a.ts; do rm "$f"; done': 'draft notes src/a.ts',
    'mv draft new': 'draft new',
    'mv draft src; touch made': 'draft made src/draft',
    'tar -cf a.tar notes --remove-files': 'a.tar notes',
    'rm {c..e}raft *ote[[:alpha:]]': 'draft notes',
    'mkdir new && mv s* d* new/': 'dist/a.js draft new src/a.ts src/log',
    'rm .git/index.lock': '',
    'wc notes': '',
  }
  const found = await Promise.all(Object.keys(expected).map(async (line) => [line, await keep(line)]))
  expect(Object.fromEntries(found)).toEqual(expected)
  await rm(path.join(cwd, 'link'))
  git('init', '-q')
  git('add', 'notes', 'src')
  git('commit', '-qm', 'first')
  await write(['other'])
  await writeFile(path.join(cwd, 'notes'), 'more')
  // What git couldn't give back: src is committed and unchanged, notes has changed since, and the
  // others were never added.
  const all = '.env dist/a.js draft notes other'
  expect(await keep('sh a.sh')).toBe(`+ ${all}`)
  // Names that come from another command can't be known, so all unsaved files move before the plus
  // and none is left behind it.
  expect(await keep('rm $(cat list)')).toBe(`${all} +`)
  expect(await keep('sed -i.bak s/a/b/ src/a.ts')).toBe(`src/a.ts + ${all}`)
  expect(await keep("awk '{print > $1}' draft")).toBe(`+ ${all}`)
  expect(await keep('mv src source')).toBe(`source src/a.ts src/log + ${all}`)
  expect(await keep('make > other')).toBe('other + .env dist/a.js draft notes')
  // It may change others than we take it for.
  for (const line of ['cp -pl notes new', 'D=src; cd "$D"; touch new', 'cd src 2>&1 || exit 1; touch new'])
    expect(await keep(line), line).toMatch(/new \+ .*draft/)
  // The cd is text for cat and isn't run, so the line stays in its folder and new is all that it
  // touches.
  expect(await keep("cat > new <<'END'\ncd $D || exit\nEND")).toBe('new')
  // Of the tracked files, notes alone differs from the commit, so it is what the checkout throws
  // away.
  expect(await keep('git checkout -f')).toBe('notes + .env dist/a.js draft other')
})

test('what a line makes under a name with stars or in a new folder is found afterwards', async () => {
  const { cwd, kept } = await project(['a.md', 'b.md'])
  const lines = [`for f in *.md; do mv "$f" "\${f%.md}.txt"; done`, 'mkdir new && mv *.txt new']
  for (const [index, line] of lines.entries()) {
    // Has to be asked before the line runs, because findOthers compares with what was known then.
    const { findOthers } = await kept(line)
    execFileSync('sh', ['-c', line], { cwd })
    const made = ['a.txt', 'b.txt'].map((name) => path.join(cwd, index ? 'new' : '', name))
    const found = (await findOthers?.()) ?? []
    expect(found.map((file) => file.path).toSorted()).toEqual(made.map(slashed))
  }
})

test('all that a line makes is found afterwards, also if it is more than can be kept', async () => {
  const { cwd, kept } = await project(Array.from({ length: 1001 }, (_, index) => `${index}.txt`))
  const line = 'mkdir a b && cp *.txt a && cp *.txt b'
  // 1001 copies in each of two folders make 2002. The later look is bound by mostListed instead of
  // mostKept, so the list isn't cut.
  const { findOthers } = await kept(line)
  execFileSync('sh', ['-c', line], { cwd })
  expect(await findOthers?.()).toHaveLength(2002)
})

test('in a folder with more files than are looked through, new is only what a line names', async () => {
  const pictures = Array.from({ length: 1001 }, (_, index) => `pictures/${index}`)
  const { cwd, git, keep, kept } = await project(['draft', 'src/a.ts', 'dist/a.js', ...pictures])
  await writeFile(path.join(cwd, '.gitignore'), 'pictures\ndist')
  git('init', '-q')
  const line = 'cd src || exit 1; touch new'
  expect(await keep(line)).toBe('src/new + .gitignore dist/a.js draft src/a.ts')
  // isPartial is undefined because this is the answer for a line that names all it changes. The
  // listing was cut off, so a second look could take a picture that merely wasn't listed for a new
  // one.
  const { isNobodys, isPartial } = await kept(line)
  expect([isPartial, isNobodys?.(path.join(cwd, 'dist/a.js'))]).toEqual([undefined, true])
})

test('only what neither git nor the copies have is lost', async () => {
  const { git, losing, made, write } = await project(['a.txt', 'src/a.ts', 'data/a.csv', '.gitignore'])
  await write(['disc.iso', 'data/b.iso', 'dist/c.iso', 'made.iso', 'known.iso'], large)
  made.add('made.iso')
  // Each of these replaces or deletes a large file that nobody has a copy of. {a..e}isc.iso runs
  // from aisc to eisc and so meets disc.iso. Pipes, arrays and subshells between find and rm must
  // not hide the names. Copying data/b.iso into data would aim at that very file.
  const ofLarge = [
    'rm disc.iso',
    'rm {disc,none}.iso',
    'rm {a..e}isc.iso',
    'rm *.iso',
    'rm -r data',
    "find . -name 'b.*' -delete",
    'cp a.txt disc.iso',
    "find . -name 'b.iso' -exec cp {} data ';'",
    "(set -e; find . -name 'b.*') | xargs rm",
    `all=($(find . -name 'b.*')); rm "\${all[@]}"`,
    "{ git diff --name-only; find . -name 'b.*'; } | xargs rm",
    "(cd data && find . -name 'b.*') | sed 's#^#data/#' | xargs rm",
  ]
  // Small files are copied, and what lies in dist can be built again. Moving and appending keep
  // the content. As a.txt is a file, nothing can lie at a.txt/new. dist/c.iso would become
  // data/c.iso, which doesn't exist yet, so nothing is overwritten.
  const ofNone = [
    'rm a.txt',
    'rm -r src dist',
    'rm made.iso',
    'mv disc.iso new',
    'echo >> disc.iso',
    'rm none',
    'echo > a.txt/new',
    "find dist -name '*.iso' -exec cp {} data ';'",
  ]
  // The last two reach known.iso, which is lost now but no longer once it is committed. disc.iso
  // stays outside git throughout.
  const lines = [...ofLarge, ...ofNone, 'sort -o disc.iso a.txt', 'rm known.iso', 'sed -i s/a/b/ {known,none}.iso']
  expect(await losing(lines)).toEqual(lines.filter((line) => !ofNone.includes(line)))
  git('init', '-q')
  git('add', 'known.iso', 'a.txt')
  git('commit', '-qm', 'first')
  expect(await losing(lines)).toEqual([...ofLarge, 'sort -o disc.iso a.txt'])
  // As of another agent's command.
  expect(await losing(['rm a.txt', 'rm src/a.ts', 'rm -r dist'], false)).toEqual(['rm src/a.ts'])
  expect(await losing(['rm -rf .git', 'git stash drop'])).toHaveLength(2)
})

test("git's own ways to throw work away follow the same rule", async () => {
  const { cwd, git, losing, write } = await project(['inner/a', 'b.iso'])
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'first')
  await write(['new'])
  await writeFile(path.join(cwd, 'inner/a'), 'more')
  // These throw away changes to tracked files, here to inner/a, while git clean removes new files.
  // There is no branch a, nor need there be. With -C inner, the reset still concerns the whole
  // repository.
  const changing = [
    'git reset --hard',
    'git checkout -f',
    'git switch -f a',
    'git rebase --abort',
    'git -C inner reset --hard',
  ]
  const lines = [...changing, 'git clean -fd', 'git clean -fdx']
  expect(await losing(lines)).toEqual([])
  expect(await losing(lines, false)).toEqual(lines)
  await write(['c.iso'], large)
  // Git leaves new files alone there.
  const restoring = ['git restore .', 'git checkout -- b.iso']
  expect(await losing([...lines, ...restoring])).toEqual(['git clean -fd', 'git clean -fdx'])
  // b.iso is committed, so now it is a changed file that is too large to copy. The last line, git
  // restore inner, reaches inner/a alone, which is small.
  await write(['b.iso'], large)
  expect(await losing([...lines, ...restoring, 'git restore inner'])).toEqual([...lines, ...restoring])
})

test('a history and the data of a database go only after a question, also by git', async () => {
  const { cwd, git, losing, made, write } = await project(['.hg/a', 'data/pg/PG_VERSION', 'tmp/pg/PG_VERSION', 'a.txt'])
  git('init', '-q', '--bare', '.dotfiles')
  const ofAll = ['mv .hg/a b; rm -rf .*', 'shopt -s dotglob; rm -rf *', 'ls -A | xargs rm -rf']
  const lines = ['rm -rf .hg', 'rm -rf .dotfiles', 'rm -r data', ...ofAll]
  const cleaning = ['git clean -fd', 'git clean -fdx']
  expect(await losing([...lines, 'rm -r tmp a.txt'])).toEqual(lines)
  git('init', '-q')
  expect(await losing([...lines, ...cleaning, 'rm -r tmp a.txt', 'git clean -fdX'])).toEqual([...lines, ...cleaning])
  await write(['.gitignore'])
  await writeFile(path.join(cwd, '.gitignore'), 'data\n.*')
  // data, .hg and .dotfiles are ignored by now, so git clean -fd spares them and -fdx doesn't. The
  // two histories count as the agents' own from here on, which leaves data as the reason for a
  // loss.
  for (const name of ['.hg', '.dotfiles']) made.add(name)
  expect(await losing(cleaning)).toEqual(['git clean -fdx'])

  // A server goes on in what somebody has committed.
  git('add', '-f', 'data')
  git('commit', '-qm', 'first')
  expect(await losing(['git reset --hard', 'git clean -fd'])).toEqual([])
  // The reset would undo a change inside the database, and git clean -fdx would remove base, which
  // is ignored. Such files only hold together, so being small doesn't help them.
  await writeFile(path.join(cwd, 'data/pg/PG_VERSION'), '17')
  await write(['data/pg/base'])
  expect(await losing(['git reset --hard', 'git clean -fdx'])).toEqual(['git reset --hard', 'git clean -fdx'])
})

test('the whole project goes only after a question, also where it stands behind a star', async () => {
  const { cwd, place } = await project(['shop/a.txt', 'shop/dist/a.js'])
  const shop = path.join(cwd, 'shop')
  const judge = async (line: string) => {
    const around = { ...place, cwd: shop, places: placesHere([shop], []) }
    const judged = await withLosses(effectsOfCommand(line, shop, around.places), around)
    return judged.some(({ effect }) => effect === 'loses')
  }
  const lines = ['rm -rf ../*', 'cd .. && rm -rf ./s*', 'for d in ../*; do rm -rf "$d"; done']
  expect(await Promise.all(lines.map(judge))).toEqual([true, true, true])
  expect(await Promise.all(['rm -rf *', 'rm -rf ../*/dist'].map(judge))).toEqual([false, false])
})

test('what goes with a working tree beside the project is lost where nobody can keep it', async () => {
  const { cwd, git, place, write } = await project(['shop/a.txt', 'shop/.gitignore'])
  const shop = path.join(cwd, 'shop')
  await writeFile(path.join(shop, '.gitignore'), '.env\n*.iso')
  for (const args of [
    ['init', '-q'],
    ['add', '.'],
    ['commit', '-qm', 'first'],
    ['worktree', 'add', '-q', '../feature'],
  ])
    git('-C', shop, ...args)
  // The effect is written by hand. withLosses turns 'loses' into 'deletes' when all that is
  // discarded can be copied. A path that is no folder, such as shop/feature, is matched by its
  // last name with the tree at ../feature.
  const judge = async (tree = path.join(cwd, 'feature')) => {
    const discards = { folder: tree, kinds: ['ignored'] } as const
    const judged = await withLosses([{ effect: 'loses', discards }], { ...place, cwd: shop })
    return judged.map(({ effect }) => effect)
  }
  await write(['feature/.env'])
  expect(await judge()).toEqual(['deletes'])
  await write(['feature/disc.iso'], large)
  expect(await judge()).toEqual(['loses'])
  // By `git worktree remove feature`.
  expect(await judge(path.join(shop, 'feature'))).toEqual(['loses'])
})

test('where there is room for a part only, what a command names is kept first', async () => {
  const { cwd, kept } = await project(['a/1', 'b/1', 'c/d/1', 'e'])
  const first = async (line: string) =>
    (await kept(line)).unnamed!.slice(0, 2).map((file) => slashed(path.relative(cwd, file)))
  expect(await first('tidy --write "c/**/*.ts" ./b/')).toEqual(['b/1', 'c/d/1'])
  // Behind c/d/1 the rest keep the order of the listing, which begins with e.
  expect(await first('cd c && tidy')).toEqual(['c/d/1', 'e'])
})

test('a hidden folder with many files may be a person’s own, a build may not', async () => {
  const { kept } = await project(
    ['.notes', '.next', 'dist'].flatMap((folder) => Array.from({ length: 60 }, (_, n) => `${folder}/${n}`)),
  )
  expect((await kept('rm -r .notes')).paths).toHaveLength(60)
  for (const build of ['.next', 'dist']) expect((await kept(`rm -r ${build}`)).paths).toEqual([])
})

test('where git ignores more files than are looked through, "Undo" names their folder', async () => {
  const { cwd, git, kept } = await project(Array.from({ length: 2001 }, (_, index) => `pictures/${index}.png`))
  await writeFile(path.join(cwd, '.gitignore'), 'pictures')
  git('init', '-q')
  const { findOthers } = await kept('rm pictures/*.png')
  const pictures = { path: slashed(path.join(cwd, 'pictures')), before: 'not covered' }
  expect(await findOthers!()).toEqual([pictures])
})

test('what is more than can be kept is lost without git', async () => {
  // Even numbers from 0 to 2000 put 1001 files into 0, and odd ones put 1000 into 1. One folder
  // still fits, both together don't.
  const { git, losing } = await project(Array.from({ length: 2001 }, (_, index) => `${index % 2}/${index}.png`))
  const lines = ['rm 0/*.png 1/*.png', 'rm -r 0 1']
  expect(await losing(['rm 0/*.png', ...lines])).toEqual(lines)
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'first')
  expect(await losing(['rm -r 0 1'])).toEqual([])
})

test.runIf(process.platform === 'linux')("nobody keeps a file whose name isn't UTF-8", async () => {
  const { cwd, kept, losing } = await project(['1.srt'])
  // In Latin-1, ä is the single byte 0xE4, which isn't valid UTF-8 before a 2. Read as a string it
  // becomes U+FFFD, and by that name the file can't be opened.
  const at = (name: string) => Buffer.from(path.join(cwd, name), 'latin1')
  await writeFile(at('ä2.srt'), '')
  await mkdir(at('ö'))
  const lines = ['rm *2*.srt', 'rm -r .', 'rm */*.srt', 'find . -name "*2.srt" -delete']
  expect(await losing([...lines, 'rm 1.srt', 'mv *2*.srt 2.srt'])).toEqual(lines)
  const { findOthers, paths } = await kept('mv *2*.srt 2.srt')
  await rename(at('ä2.srt'), path.join(cwd, '2.srt'))
  expect(paths).toEqual([slashed(path.join(cwd, '2.srt'))])
  expect(await findOthers?.()).toContainEqual({ path: slashed(path.join(cwd, '\uFFFD2.srt')), before: 'not covered' })
})

test("what a build writes into caches and ignored folders is nobody's work", async () => {
  const { cwd, git, kept, write } = await project(['.idea/a', 'src/a.ts', '__pycache__/a.pyc', 'dist/a.js'])
  // isNobodys consults the latest listing, so findOthers has to run after the writes and before
  // the question.
  const ask = async () => {
    const { findOthers, isNobodys } = await kept('npm test')
    await write(['dist/new.js', 'notes.md'])
    await findOthers!()
    const files = ['.idea/a', 'src/a.ts', 'notes.md', '__pycache__/a.pyc', 'dist/a.js', 'dist/new.js']
    return files.filter((file) => isNobodys!(`${slashed(cwd)}/${file}`))
  }
  expect(await ask()).toEqual(['__pycache__/a.pyc'])
  git('init', '-q')
  await writeFile(path.join(cwd, '.gitignore'), 'dist\n.idea\nnotes.md')
  // .idea and notes.md are ignored too, but they aren't places that a build writes to, so they
  // remain somebody's. For dist the name alone wasn't enough above; being ignored makes the
  // difference.
  expect(await ask()).toEqual(['__pycache__/a.pyc', 'dist/a.js', 'dist/new.js'])
})

test('of what a command has changed, its edits are noted, but nothing that is built or ignored', async () => {
  const { cwd, git, kept, write } = await project(['a.ts', 'b.ts'])
  const changes = { files: [], hasMovedGit: false }
  const files = ['a.ts', 'dist/a.js', 'notes'].map((name) => `${slashed(cwd)}/${name}`)
  const named = await kept('sed -i s/a/b/ a.ts dist/a.js', changes)
  named.hearOf!(files.slice(0, 2))
  expect(changes).toEqual({ files: [files[0]], hasMovedGit: false })

  git('init', '-q')
  await writeFile(path.join(cwd, '.gitignore'), 'notes')
  git('add', '.')
  git('commit', '-qm', 'first')
  // The reset below brings b.ts back, which is git's doing. a.ts is the same in both commits, so
  // what is written there belongs to the command.
  git('rm', '-q', 'b.ts')
  git('commit', '-qm', 'second')
  const { findOthers, hearOf, isLooking, isOfGit } = await kept('sh a.sh', changes)
  git('reset', '-q', '--hard', 'HEAD~1')
  await write(['a.ts', 'dist/a.js', 'notes'])
  await findOthers!()
  hearOf!(files)
  expect(changes).toEqual({ files: [files[0]], hasMovedGit: true })
  expect(['a.ts', 'b.ts'].map((name) => isOfGit!(`${slashed(cwd)}/${name}`))).toEqual([false, true])
  expect([isLooking, (await kept('npm test')).isLooking]).toEqual([false, true])

  // A new repository stays, though the command names its folder.
  changes.hasMovedGit = false
  const cloning = await kept('git clone . copy', changes)
  git('clone', '-q', '.', 'copy')
  // hasMovedGit is set in here; without this call it would stay false.
  await cloning.findOthers!()
  expect(changes.hasMovedGit).toBe(true)
})
