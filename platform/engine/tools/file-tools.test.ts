/*
 * Runs the real file tools on a temporary home folder with a project in it, and compares what the
 * model reads, what lands on the disk and which permissions are asked for. Before each test the
 * folders, the list of requests and the hooks are made anew. A test sets up its files with
 * `files`, then goes through `call` for the text of an answer, or through `run` where it needs the
 * metadata or an interrupt. `whileAsked` lets a test act in the middle of a permission request.
 */
import { execFileSync } from 'node:child_process'
import {
  appendFile,
  chmod,
  chown,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  rename,
  rm,
  stat,
  symlink,
  utimes,
  writeFile,
} from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { Effect, Schema } from 'effect'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { EngineToolResult, PermissionRequest, ToolContext } from '../contract/plugin.ts'
import { makeHooks } from '../hooks/hooks.ts'
import type { Hooks } from '../parts.ts'
import { fileTools } from './file-tools.ts'
import { encode } from './text-encoding.ts'

let home: string
let folder: string
let asked: PermissionRequest[]
let hooks: Hooks
/** What happens while the person is asked. */
let whileAsked: (request: PermissionRequest) => Promise<unknown>

beforeEach(async () => {
  // The tools work with paths behind all links. If the system's temporary folder were itself
  // behind one, expectations built from `home` would not match without `realpath`.
  home = await realpath(await mkdtemp(join(tmpdir(), 'file-tools-')))
  folder = join(home, 'project')
  asked = []
  hooks = makeHooks()
  whileAsked = async () => {}
  // This also makes the project folder. The file shows up in later listings and in searches that
  // match `dist`, so a change here changes their expected results.
  await files({ 'project/.gitignore': 'dist\n' })
})
afterEach(() => rm(home, { recursive: true }))

const files = async (texts: Record<string, string | Buffer>) => {
  for (const [path, text] of Object.entries(texts)) {
    await mkdir(dirname(join(home, path)), { recursive: true })
    await writeFile(join(home, path), text)
  }
}
const text = (path: string) => readFile(join(folder, path), 'utf8')

const permission = {
  // Grants whatever is asked, once `whileAsked` has settled. The request is noted before that, so
  // `asked` keeps the order of the questions.
  assert: (request: PermissionRequest) =>
    Effect.promise(async () => {
      asked.push(request)
      await whileAsked(request)
    }),
}

/** Runs a tool with arguments as a model writes them. */
async function run(name: string, input: unknown, signal?: AbortSignal): Promise<EngineToolResult> {
  // The tools are made anew for each call, while `hooks` is shared by the calls of a test.
  // `around` just runs the change.
  const tools = fileTools({
    permission,
    paths: { config: home, shells: join(home, 'shell'), toolOutput: join(home, 'tool-output') },
    files: { around: (_call, _paths, change) => change() },
    hooks,
  })
  const tool = tools.find((tool) => tool.name === name)!
  // Input that doesn't fit the tool's schema throws here and rejects the promise, instead of
  // coming back as an `Error:` text. Arguments need their proper names, as no aliases are folded
  // on this way.
  const decoded = Schema.decodeUnknownSync(tool.input as Schema.Decoder<unknown>)(input)
  // The rules about a session's own folders depend on `ses_1`: the test of those rules puts files
  // under that name and under `ses_2`.
  const context = { sessionID: 'ses_1', messageID: 'msg_1', location: { directory: folder } } as ToolContext
  // A failure that the tool reports becomes text with `Error: ` in front. Defects and interrupts
  // still reject, which the test with the endless pattern relies on.
  return Effect.runPromise(
    tool
      .execute(decoded, context)
      .pipe(Effect.catch(({ message }) => Effect.succeed({ content: `Error: ${message}` }))),
    { signal },
  )
}

/** Gives the text or the error that the model reads. */
async function call(name: string, input: unknown): Promise<string> {
  const { content } = await run(name, input)
  // An answer in parts, such as an image, comes out as JSON, which the test can parse again.
  return typeof content === 'string' ? content : JSON.stringify(content)
}

test('read shows numbered lines, window by window', async () => {
  // The byte order mark and the carriage return must not reach the model, and the empty third line
  // must still count, or later offsets would be off by one.
  await files({ 'project/a.txt': '\uFEFFone\r\ntwo\n\nfour', 'project/sub/b': 'x', 'project/empty': '' })
  expect(await call('read', { path: 'a.txt' })).toBe('1| one\n2| two\n3| \n4| four')
  expect(await call('read', { path: 'a.txt', offset: 2, limit: 1 })).toBe(
    '2| two\n(More lines follow. Go on with offset 3.)',
  )
  expect(await call('read', { path: 'a.txt', offset: 9 })).toBe('(There are only 4 lines.)')
  expect(await call('read', { path: 'empty' })).toBe('(Empty.)')
  // The same file again in UTF-16, which is told by its mark: `é` and `b` must come out as two
  // lines without stray null characters.
  await files({ 'project/a.txt': Buffer.from('\uFEFFé\r\nb', 'utf16le') })
  expect(await call('read', { path: 'a.txt' })).toBe('1| é\n2| b')
  expect(await call('read', { path: '.' })).toBe('.gitignore\na.txt\nempty\nsub/')
  expect(await call('read', { path: 'missing' })).toBe('Error: File not found: missing')
})

test('read attaches images by what they are, not by their name', async () => {
  // The first eight bytes of photo.txt are the signature of a PNG, so it is attached in spite of
  // its name. photo.png has two bytes without any signature and is refused as binary.
  await files({
    'project/photo.txt': Buffer.from('89504e470d0a1a0a00', 'hex'),
    'project/photo.png': Buffer.from([0, 1]),
  })
  expect(JSON.parse(await call('read', { path: 'photo.txt' }))[1]).toEqual({
    type: 'file',
    uri: 'data:image/png;base64,iVBORw0KGgoA',
    mime: 'image/png',
    name: 'photo.txt',
  })
  expect(await call('read', { path: 'photo.png' })).toBe('Error: photo.png is a binary file.')
})

test('a paragraph is read to its end, and code and what is longer still are cut where a note says so', async () => {
  // 3999 times five characters are 19,995, just under the 20,000 at which the third line is cut.
  // The picture's line has only 3,030 but is cut at 2,000, as its data has no blanks.
  const paragraph = 'word '.repeat(3999)
  const picture = `![](data:image/png;base64,${'A'.repeat(3000)}) Me`
  await files({ 'project/a.md': `${paragraph}\n${picture}\n${'x '.repeat(100_000)}end\nlast` })
  const [whole, cut, long, last, note] = (await call('read', { path: 'a.md' })).split('\n')
  expect([whole, last]).toEqual([`1| ${paragraph}`, '4| last'])
  expect(cut).toBe(`2| ${picture.slice(0, 2000)}...`)
  expect(long).toBe(`3| ${'x '.repeat(10_000)}...`)
  expect(note).toBe('(Lines 2, 3 are longer than shown. A command can show their ends.)')
})

test.each(['utf-8', 'utf-16le', 'utf-16be', 'windows-1252'] as const)(
  '%s is read, found and kept',
  async (encoding) => {
    // The three Unicode encodings are marked at the start of the file. windows-1252 has no such
    // mark and must be recognised by its bytes alone.
    const mark = encoding === 'windows-1252' ? '' : '\uFEFF'
    // Old spreadsheets are long, and their first letter beyond ASCII may come late.
    const start = 'Nr;Name\r\n'.repeat(60_000)
    // Compares whole files byte by byte, so a lost mark, a changed line end or a single letter in
    // another encoding fails the test.
    const holds = async (end: string) =>
      expect((await readFile(join(folder, 'a.csv'))).equals(encode(mark + start + end, encoding))).toBe(true)
    await files({ 'project/a.csv': Buffer.from(encode(`${mark}${start}Jäger, 12 €`, encoding)) })
    // The 60,000 lines before it have nine characters each, so in windows-1252 the first byte
    // beyond ASCII comes after 540,000 others. A guess from the beginning of the file would miss
    // it.
    expect(await call('read', { path: 'a.csv', offset: 60_001 })).toBe('60001| Jäger, 12 €')
    expect(await call('grep', { pattern: 'Jäger, 12 €$' })).toBe('a.csv:60001:Jäger, 12 €')
    await call('edit', { path: 'a.csv', oldString: 'Jäger, 12', newString: 'Jägerin, 13' })
    await holds('Jägerin, 13 €')
    // The new content comes with bare line feeds, yet `start` is expected with its `\r\n`: the
    // file's own line ends and encoding win over what the model sends.
    await call('write', { path: 'a.csv', content: `${start.replaceAll('\r', '')}Grün` })
    await holds('Grün')
    const arrow = await call('edit', { path: 'a.csv', oldString: 'Grün', newString: '→' })
    // `mark` tells the two cases apart: the Unicode encodings have an arrow, windows-1252 has
    // none, and there the edit must be refused rather than write a substitute.
    expect(arrow).toMatch(mark ? 'Applied 1' : 'windows-1252, has no "→"')
  },
)

test('prose is changed also where it has signs that no model writes, and keeps them', async () => {
  const text = '„Już w\u00A0domu?” – spytała\u00A0… – „Poszłem z\u00A0nią.”\r\nI\u00A0tak.\r\n'
  await files({ 'project/a.txt': text, 'project/a.js': "const a = 'b'" })
  // Quotation marks, blanks, dashes and the line end all differ from the file, so the exact search
  // finds nothing and the one for signs that look alike has to.
  const oldString = '"Już w domu?" - spytała … - "Poszłem z nią."\nI tak.'
  const newString = '"Już w domu?" — spytała … - "Poszedłem z nią."\nI tak.'
  expect(await call('edit', { path: 'a.txt', oldString, newString })).toMatch('Applied 1')
  // `replace` with a string changes the first match alone. So the first dash becomes long as the
  // model asked, while the second, which it left as it was, stays the file's own.
  const after = text.replace('–', '—').replace('Poszłem', 'Poszedłem')
  expect(await readFile(join(folder, 'a.txt'), 'utf8')).toBe(after)
  // Here the file has keyboard signs and the model the curly ones. That way round nothing may
  // match, or curly quotes would get into code.
  expect(await call('edit', { path: 'a.js', oldString: '‘b’', newString: '‘c’' })).toMatch('not found')
})

test('old files are found by words of their own country, and those of today by no half letter', async () => {
  await files({
    'project/jp.csv': Buffer.from(encode('試薬,12', 'shift_jis')),
    'project/pl.txt': Buffer.from(encode('Była to Łucja, książę', 'windows-1250')),
    'project/today.txt': 'Łucja, 試薬, kóń',
  })
  expect(await call('grep', { pattern: 'Łucja' })).toBe('pl.txt:1:Była to Łucja, książę\ntoday.txt:1:Łucja, 試薬, kóń')
  expect(await call('grep', { pattern: '試薬' })).toBe('jp.csv:1:試薬,12\ntoday.txt:1:Łucja, 試薬, kóń')
  // In windows-1250 `ł` is the byte B3, which is also the second half of `ó` (C3 B3) in the UTF-8
  // of today.txt. Such a short pattern therefore finds nothing, not even the `ł` in pl.txt.
  expect(await call('grep', { pattern: 'ł' })).toBe('No matches found.')
})

test('a page gets new letters as it says that it is written', async () => {
  // The page is pure ASCII, so its bytes fit many encodings and the charset it declares has to
  // decide how new letters are written.
  const page =
    '<html><head><meta http-equiv="Content-Type" content="text/html; charset=iso-8859-1"></head>\nB&auml;cker'
  await files({ 'project/old.html': page, 'project/now.html': page.replace('iso-8859-1', 'utf-8') })
  for (const path of ['old.html', 'now.html'])
    await call('edit', { path, oldString: 'B&auml;cker', newString: 'Für 5 €' })
  await call('write', { path: 'new.html', content: page.replace('&auml;', 'ä') })
  // Read as latin1, each byte becomes one character. That makes the bytes themselves visible: `ü`
  // as FC, and `€` as 80, its place in windows-1252, as which browsers read iso-8859-1 too.
  const endOf = async (name: string) => (await readFile(join(folder, name))).toString('latin1').split('\n')[1]
  expect(await Promise.all(['old.html', 'now.html', 'new.html'].map(endOf))).toEqual([
    'F\xFCr 5 \x80',
    Buffer.from('Für 5 €').toString('latin1'),
    'B\xE4cker',
  ])
})

test('a file that a Mac has named stays one file', async () => {
  // In this form `ü` is two characters, a `u` and a combining mark, while the paths and patterns
  // below have it as one. On a drive that compares names exactly these are different names.
  const name = 'Müller'.normalize('NFD')
  await files({ [`project/${name}/${name}.txt`]: 'Grün'.normalize('NFD'), 'other/secret': 's' })
  await symlink(join(home, 'other'), join(folder, name, 'link'))
  const path = 'Müller/Müller.txt'
  expect(await call('read', { path })).toBe(`1| ${'Grün'.normalize('NFD')}`)
  const found = `${name}/${name}.txt`
  expect(await call('glob', { pattern: 'Mül*.txt' })).toBe(found)
  for (const where of [{}, { include: 'Müller.txt' }, { path: 'Müller' }]) {
    expect(await call('grep', { pattern: 'Grün', ...where })).toMatch(`${found}:1:`)
  }
  // An exclusion has to know both forms as well. Otherwise the file would be searched although the
  // call leaves it out.
  expect(await call('grep', { pattern: 'Grün', include: '!Müller.txt' })).toBe('No matches found.')
  await call('write', { path, content: 'Rot' })
  expect(await text(found)).toBe('Rot')
  // Writing by the composed name must not have put a second file beside the first.
  expect(await readdir(join(folder, name))).toEqual([`${name}.txt`, 'link'])
  asked = []
  // The composed folder name must first be matched to the one on the disk, and only then can the
  // link in it be followed. If the link were missed, the rules would take the secret for a file of
  // the project.
  await call('read', { path: 'Müller/link/secret' })
  expect(asked[0]).toMatchObject({ action: 'external_directory' })
})

test('a name is found by what it looks like, unless two do', async () => {
  // The blank before `PM` is a narrow no-break one, which looks like the plain blank in the calls
  // below.
  const shot = 'Screenshot 9.41.07\u202FPM.txt'
  await files({ [`project/${shot}`]: 'a', 'project/it’s.txt': 'b', 'project/it‘s.txt': 'c' })
  expect(await call('read', { path: shot.replace('\u202F', ' ') })).toBe('1| a')
  await call('write', { path: shot.replace('\u202F', ' '), content: 'new' })
  // Both it’s.txt and it‘s.txt look like this name. As neither can be preferred, the write makes a
  // third file, and the listing has four names in all.
  await call('write', { path: "it's.txt", content: 'd' })
  expect((await readdir(folder)).filter((name) => name !== '.gitignore').toSorted()).toEqual(
    [shot, "it's.txt", 'it‘s.txt', 'it’s.txt'].toSorted(),
  )
  expect(await text(shot)).toBe('new')
})

test('write and edit keep the mode, the line ends and everything else', async () => {
  expect(await call('write', { path: 'new/run.sh', content: 'é' })).toBe('Wrote 2 bytes to new/run.sh.')
  await files({ 'project/run.sh': '\uFEFFecho 1\r\necho 2\r\necho 1\r\n' })
  await chmod(join(folder, 'run.sh'), 0o755)
  // The `1` alone occurs twice, but only the first is followed by `echo 2`. `$&` must land as it
  // is, not as the pattern that `String.replace` makes of it. The size is 3 bytes for the mark, 7
  // and 2 for the first line, 2 for the empty one and 8 for the last: 22.
  expect(await call('edit', { path: 'run.sh', oldString: '1\necho 2\n', newString: '$&\n\n' })).toBe(
    'Applied 1 edit(s) to run.sh (22 bytes).',
  )
  expect(await text('run.sh')).toBe('\uFEFFecho $&\r\n\r\necho 1\r\n')
  expect((await stat(join(folder, 'run.sh'))).mode & 0o777).toBe(0o755)
  await call('write', { path: 'run.sh', content: 'echo 3\necho 4\n' })
  expect(await text('run.sh')).toBe('\uFEFFecho 3\r\necho 4\r\n')
  // 350,000 characters as one `oldString`, the whole file, must still be found, and replaced by
  // nothing.
  const long = 'echo 1\n'.repeat(50_000)
  await files({ 'project/run.sh': long })
  expect(await call('edit', { path: 'run.sh', oldString: long, newString: '' })).toMatch('Applied 1 edit(s)')
})

// Only root may give a file to somebody else, so for other users the test can't even be set up.
test.skipIf(process.getuid?.() !== 0)('an edited file still belongs to whom it belonged', async () => {
  await files({ 'project/run.sh': 'one' })
  const place = join(folder, 'run.sh')
  await chown(place, 1234, 2345)
  // The mode is set after the owner, since a change of owner may clear the set-user-ID bit. That
  // bit must survive the edit too: 0o104750 below is 0o4750 plus the type of a regular file.
  await chmod(place, 0o4750)
  await call('edit', { path: 'run.sh', oldString: 'one', newString: 'two' })
  expect(await stat(place)).toMatchObject({ uid: 1234, gid: 2345, mode: 0o104750 })
})

test('a working folder that was moved is not begun anew', async () => {
  await rename(folder, join(home, 'moved'))
  expect(await call('write', { path: 'new/a.txt', content: '' })).toMatch(`${folder} isn't there any more`)
  // Only paths inside the lost folder are refused. A file elsewhere can still be written, as that
  // doesn't bring the folder back.
  expect(await call('write', { path: join(home, 'a.txt'), content: '' })).toMatch('Wrote 0 bytes')
})

test('edit refuses what is not clear', async () => {
  // `mixed` has a lone E9, which is `é` in windows-1252, and then C3 A9, which is `é` in UTF-8. No
  // single encoding explains both.
  await files({ 'project/a.txt': 'x x', 'project/mixed': Buffer.of(0xe9, 0xc3, 0xa9), 'project/fixed': 'x' })
  await chmod(join(folder, 'fixed'), 0o444)
  // Nobody writes to this pipe, so a tool that opened it to read would wait without end. The
  // answers below must come from a look at its type.
  execFileSync('mkfifo', [join(folder, 'pipe')])
  const edit = (path: string, oldString: string, more = {}) =>
    call('edit', { path, oldString, newString: 'y', ...more })
  expect(await edit('a.txt', 'z')).toMatch('Error: oldString not found in a.txt.')
  expect(await edit('a.txt', 'x')).toMatch('Error: oldString matched 2 times in a.txt.')
  expect(await edit('a.txt', '')).toMatch('Error: oldString must be non-empty')
  expect(await edit('mixed', 'e')).toMatch('is no text in a known encoding')
  expect(await call('write', { path: 'mixed', content: '\uFFFD' })).toMatch('is no text in a known encoding')
  expect(await edit('fixed', 'x')).toMatch('fixed is read-only.')
  expect(await edit('pipe', 'x')).toMatch('pipe is no regular file.')
  expect(await call('grep', { pattern: 'x', path: 'pipe' })).toMatch('pipe is no regular file.')
  // With an empty `oldString` this would otherwise make a file in a folder named `~` inside the
  // project.
  expect(await edit('~/a.txt', '')).toMatch('"~" has no meaning in ~/a.txt.')
  expect(await text('a.txt')).toBe('x x')
  await edit('a.txt', 'x', { replaceAll: true })
  expect(await text('a.txt')).toBe('y y')
})

// If two of the calls worked from the same old text, the later write would undo the earlier one
// and a letter would stay single.
test('edits that run side by side all stay', async () => {
  await files({ 'project/a.txt': 'a b c d' })
  await Promise.all(
    ['a', 'b', 'c', 'd'].map((old) => call('edit', { path: 'a.txt', oldString: old, newString: `${old}${old}` })),
  )
  expect(await text('a.txt')).toBe('aa bb cc dd')
})

test('patch changes all files or none', async () => {
  await files({ 'project/a.ts': 'one\ntwo\n', 'project/b.ts': 'b\n', 'project/c.ts': 'c\n' })
  const patch = (...lines: string[]) =>
    call('patch', { patchText: ['*** Begin Patch', ...lines, '*** End Patch'].join('\n') })
  // Both changes fit, and they come before the ones that fail below, so a.ts shows whether
  // anything was applied, or left applied, too early.
  const good = ['*** Add File: new/n.ts', '+n', '*** Update File: a.ts', '@@', ' one', '-two', '+2']
  expect(await patch(...good, '*** Update File: b.ts', '-not there')).toMatch("Error: The patch doesn't fit b.ts")
  expect(await text('a.ts')).toBe('one\ntwo\n')
  // Only the disk knows that this can't be written.
  expect(await patch(...good, '*** Add File: c.ts/n.ts', '+n')).toMatch(`Error: ${folder}/c.ts/n.ts: EEXIST`)
  // Here the text fits everywhere and the failure comes from making a folder where the file c.ts
  // is. What had been written before that must be taken back.
  expect(await text('a.ts')).toBe('one\ntwo\n')

  asked = []
  expect(await patch(...good, '*** Update File: b.ts', '*** Move to: d.ts', '-b', '+d', '*** Delete File: c.ts')).toBe(
    'Added new/n.ts\nUpdated a.ts\nMoved b.ts to d.ts\nDeleted c.ts',
  )
  // The pattern matches each line that isn't empty, so this one search proves the new contents and
  // that b.ts and c.ts are gone.
  expect(await call('grep', { pattern: '.' })).toBe('.gitignore:1:dist\na.ts:1:one\na.ts:2:2\nd.ts:1:d\nnew/n.ts:1:n')
  const resources = ['new/n.ts', 'a.ts', 'b.ts', 'd.ts', 'c.ts']
  // A patch is asked about under its own name and as an edit, so a rule for `edit` covers it too.
  // A move counts with both of its places, b.ts and d.ts.
  expect(asked).toMatchObject([{ action: 'patch', resources }, { action: 'edit', resources }, { action: 'grep' }])
})

test('a diff shows people what has changed', async () => {
  await files({ 'project/a.ts': 'one\ntwo\n', 'project/b.ts': 'b\n', 'project/data': Buffer.of(0xe9, 0) })
  const diff = async (name: string, input: unknown) => (await run(name, input)).metadata?.diff
  expect(await diff('edit', { path: 'a.ts', oldString: 'two', newString: '2' })).toBe(
    'diff --git a/a.ts b/a.ts\n--- a/a.ts\n+++ b/a.ts\n@@ -1,2 +1,2 @@\n one\n-two\n+2\n',
  )
  // The edit above has already left a.ts with this very text, so there is nothing to show.
  expect(await diff('write', { path: 'a.ts', content: 'one\n2\n' })).toBeUndefined()
  expect(await diff('write', { path: 'data', content: 'text' })).toBeUndefined()
  const patchText = `*** Begin Patch
*** Update File: b.ts
*** Move to: c.ts
-b
+c
*** Delete File: a.ts
*** End Patch`
  expect(await diff('patch', { patchText })).toBe(
    `${'diff --git a/b.ts b/c.ts\n--- a/b.ts\n+++ b/c.ts\n@@ -1 +1 @@\n-b\n+c\n'}diff --git a/a.ts b/a.ts
deleted file mode 100644\n--- a/a.ts\n+++ /dev/null\n@@ -1,2 +0,0 @@\n-one\n-2\n`,
  )
  const line = 'x'.repeat(99)
  const long = await diff('write', { path: 'new.txt', content: `${line}\n`.repeat(1000) })
  expect(String(long).split('\n').slice(-3)).toEqual([`+${line}`, '\\ 704 more lines: +704 −0', ''])
})

test('what somebody saves while the person is asked is neither replaced nor deleted', async () => {
  await files({ 'project/notes.md': 'one\n', 'project/data': Buffer.of(0xe9, 0) })
  whileAsked = async ({ diff }) => {
    // The person looks at the diff first and the colleague saves afterwards. In the other order
    // the diff would already hold the new lines and nothing would have to be refused.
    await diff?.()
    await appendFile(join(folder, 'notes.md'), 'two\n')
    await appendFile(join(folder, 'data'), Buffer.of(1))
  }
  const refused = (path: string) => `Error: ${path} has changed since the person was asked. Read it again`
  const remove = (path: string) =>
    call('patch', { patchText: `*** Begin Patch\n*** Delete File: ${path}\n*** End Patch` })
  // The two files take different ways: notes.md is compared by its text, `data`, which is none, by
  // the time of its last change.
  for (const path of ['notes.md', 'data']) {
    expect(await call('write', { path, content: 'three' })).toMatch(refused(path))
    expect(await remove(path)).toMatch(refused(path))
  }
  // An edit is worked out again after the question, so it needs no refusal and the colleague's
  // lines stay. One is added per request, hence the open number in the pattern.
  expect(await call('edit', { path: 'notes.md', oldString: 'one', newString: '1' })).toMatch('Applied 1')
  expect(await text('notes.md')).toMatch(/^1\n(two\n)+$/)
})

test('in large files and long lines, too, the diff shows the place that differs', async () => {
  // Old and new text together have well over 500,000 characters, so this diff is made in the
  // worker thread. The SQL file below stays at about 400,000 and is compared in place.
  const lines = Array.from({ length: 30_000 }, (_, number) => `  total += weights[${number}];`)
  const values = 'one, '.repeat(10_000)
  const line = `${values}two, ${values}`
  await files({ 'project/a.cpp': lines.join('\n'), 'project/a.sql': `${values}\n${line}\n${values}` })
  const diff = async (path: string, oldString: string, newString: string) =>
    String((await run('edit', { path, oldString, newString })).metadata?.diff).split('\n')
  expect(await diff('a.cpp', '[20000];', '[0];')).toContain('+  total += weights[0];')
  const some = 'one, '.repeat(20)
  const few = 'one, '.repeat(6)
  // The first four lines are headers. Context lines are cut after 100 characters, while changed
  // ones start 30 characters before the difference, which lies 50,000 characters into the line.
  expect((await diff('a.sql', 'two', '2')).slice(4, 8)).toEqual([
    ` ${some}…`,
    `-…${few}two, ${some.slice(0, -2)}…`,
    `+…${few}2, ${some.slice(0, -2)}…`,
    ` ${some}…`,
  ])
})

// Results are read line by line, so such a name is quoted and its line feed escaped. Windows
// allows no such names.
test.skipIf(process.platform === 'win32')('a file name with a line feed counts as one', async () => {
  await files({ 'project/a\nb.ts': 'one\n' })
  expect(await call('glob', { pattern: '*.ts' })).toBe('"a\\nb.ts"')
  expect(await call('grep', { pattern: 'one', include: '*.ts' })).toBe('"a\\nb.ts":1:one')
})

test('glob and grep leave out what the project ignores', async () => {
  await files({
    'project/src/a.ts': 'const a = 1\r\n',
    'project/src/b.js': 'const b = 1',
    'project/dist/a.ts': 'const a = 1',
    'project/.ci/[id]/c.yml': 'a:\n  - b',
  })
  // This makes a.ts by far the oldest. glob lists the newest first and so puts b.js ahead of it,
  // while grep goes by path and starts with a.ts.
  await utimes(join(folder, 'src/a.ts'), 0, 0)
  expect(await call('glob', { pattern: '*.ts' })).toBe('src/a.ts')
  expect(await call('glob', { pattern: '**/*.{ts,js}', path: 'src' })).toBe('src/b.js\nsrc/a.ts')
  expect(await call('glob', { pattern: '*.yml' })).toBe('.ci/[id]/c.yml')
  // As a pattern `[id]` means one letter, `i` or `d`, but a folder that is really called that must
  // be found as well.
  expect(await call('glob', { pattern: '.ci/[id]/*' })).toBe('.ci/[id]/c.yml')
  expect(await call('glob', { pattern: '../*' })).toMatch('Error: "../*" leads out of')
  expect(await call('glob', { pattern: '*.css' })).toBe('No files match "*.css".')
  expect(await call('glob', { pattern: '*', path: 'nowhere' })).toBe('Error: File not found: nowhere')
  expect(await call('grep', { pattern: 'const \\w' })).toBe('src/a.ts:1:const a = 1\nsrc/b.js:1:const b = 1')
  // A pattern with a leading hyphen must be searched for and not be taken for an option of the
  // search program.
  expect(await call('grep', { pattern: '-a', path: 'src/a.ts' })).toBe('No matches found.')
  expect(await call('grep', { pattern: 'const', path: 'src', include: '*.js' })).toBe('src/b.js:1:const b = 1')
  // An `include` that matches everything must not bring back the ignored dist/a.ts, which has the
  // same text.
  expect(await call('grep', { pattern: 'const a', include: '*' })).toBe('src/a.ts:1:const a = 1')
  expect(await call('grep', { pattern: 'const', include: 'src/**/*.js' })).toBe('src/b.js:1:const b = 1')
  expect(await call('grep', { pattern: 'a:\\n' })).toBe('.ci/[id]/c.yml:1:a:')
  await files({ 'project/photo.png': 'const\n\0' })
  expect(await call('grep', { pattern: 'const', path: 'photo.png' })).toMatch('photo.png: binary file matches')
  // The null byte comes so late that the match has already been given out when the file turns out
  // to be binary. The notice must stand between the results, and 2.log must still be searched.
  await files({ 'project/log/1.log': `const\n${'\n'.repeat(200_000)}\0`, 'project/log/2.log': 'const' })
  const [first, notice, second] = (await call('grep', { pattern: 'const', path: 'log', include: '*.log' })).split('\n')
  expect([first, second]).toEqual(['log/1.log:1:const', 'log/2.log:1:const'])
  expect(notice).toMatch('log/1.log: WARNING: stopped searching')
  expect(await call('grep', { pattern: 'a', path: 'nowhere' })).toBe('Error: File not found: nowhere')
  expect(await call('grep', { pattern: '(' })).toMatch('Error: The search failed:')
})

test('what a hook takes out of the files with matches is never shown, whatever their names hold', async () => {
  // The same late null byte, now in a file with a line feed in its name, so both the match and the
  // warning have to be assigned to the right file. The key's name has one too.
  const binary = `KEY ${'\n'.repeat(200_000)}\0`
  await files({ 'project/a\nb.log': binary, 'project/keys/id\nrsa': 'KEY', 'project/notes.txt': 'KEY' })
  let searched = ''
  hooks.register('guard', 'matches.found', (event) => {
    searched = event.searched
    // The hook gets whole paths, one per file, and what it takes out must vanish from the answer.
    // Its note becomes the last line.
    event.files = event.files.filter((file) => !file.startsWith(join(folder, 'keys/')))
    event.note = '(Some are left out.)'
  })
  const found = await run('grep', { pattern: 'KEY' })
  expect(found.content).toMatch(
    /^"a\\nb.log":1:KEY \n"a\\nb.log": WARNING: .*\nnotes.txt:1:KEY\n\(Some are left out.\)$/,
  )
  // The unfiltered result must not slip out through another field either.
  expect(found.output).toBeUndefined()
  expect(searched).toBe(folder)
  hooks.register('guard', 'matches.found', () => {
    throw new Error('The list of keys is away.')
  })
  // A hook that fails stops the answer: the model gets its error and none of the matches.
  expect(await call('grep', { pattern: 'KEY', path: 'keys' })).toBe('Error: The list of keys is away.')
})

test('a pattern that would take for ever holds nothing up, and an interrupt ends it', async () => {
  await files({ [`project/${'a'.repeat(200)}`]: 'a' })
  // The name of 200 letters never ends in `b`, and forty stars leave a matcher that backtracks a
  // hopeless number of ways to try.
  const endless = `${'*a'.repeat(40)}*[b]`
  const inputs = { glob: { pattern: endless }, grep: { pattern: 'a', include: endless } }
  for (const [name, input] of Object.entries(inputs)) {
    // The signal's timer can fire only if the event loop is free, so matching that blocked this
    // thread would hang here instead of rejecting after 300 milliseconds.
    await expect(run(name, input, AbortSignal.timeout(300))).rejects.toThrow()
  }
})

test('a search works after a long pause as before', async () => {
  // Only these two functions are faked, so files and processes go on in real time. Whatever the
  // first search has timed for the next minute happens at once, and the second must still give the
  // same answer.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const search = () => call('grep', { pattern: 'dist' })
  const found = await search()
  expect(found).toBe('.gitignore:1:dist')
  vi.advanceTimersByTime(60_000)
  expect(await search()).toBe(found)
})

test('rules are asked about the place that a path leads to', async () => {
  await files({ 'other/secret': 's', 'shell/ses_1/sh_1.out': 'o', 'shell/ses_2/sh_2.out': 'o' })
  // One link leads out of the project and the other, under a harmless name, to a file within it.
  // Rules asked about the names as given would miss both.
  await symlink(join(home, 'other'), join(folder, 'link'))
  await symlink(join(folder, '.gitignore'), join(folder, 'innocent'))
  const requests = async (name: string, input: unknown) => {
    asked = []
    await call(name, input)
    return asked.map(({ action, resources }) => `${action} ${resources}`)
  }
  expect(await requests('read', { path: 'link/secret' })).toEqual([
    `external_directory ${home}/other/*`,
    `read ${home}/other/secret`,
  ])
  // Neither `new` nor the file exists yet. The request names the folder the file would go to,
  // beyond the link.
  expect(await requests('write', { path: 'link/new/file', content: '' })).toEqual([
    `external_directory ${home}/other/new/*`,
    `write ${home}/other/new/file`,
  ])
  expect(await requests('edit', { path: 'innocent', oldString: 'dist', newString: '' })).toEqual(['edit .gitignore'])
  // What the session's own commands have put out needs no leave to go outside, so one request
  // remains. The same in `ses_2` needs two.
  expect(await requests('read', { path: join(home, 'shell/ses_1/sh_1.out') })).toHaveLength(1)
  expect(await requests('read', { path: join(home, 'shell/ses_2/sh_2.out') })).toHaveLength(2)
  expect(await requests('read', { path: join(home, 'tool-output/ses_1/call.txt') })).toHaveLength(1)
  expect(await requests('read', { path: join(home, 'tool-output/ses_2/call.txt') })).toHaveLength(2)
  // The exception holds for looking alone: to write into the session's own output takes both
  // requests again.
  expect(await requests('write', { path: join(home, 'shell/ses_1/sh_1.out'), content: '' })).toHaveLength(2)
})
