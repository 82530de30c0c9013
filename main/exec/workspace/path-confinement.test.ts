// biome-ignore-all lint/suspicious/noTemplateCurlyInString: so command lines name the home folder
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { type ConfinementLimits, checkToolPathConfinement } from './path-confinement.ts'

/**
 * The private folders of macOS are guarded here on whatever system the tests run, since empty
 * limits leave `guardsPrivateFolders` at its default, true.
 */
const check = (tool: string, input: unknown, limits: ConfinementLimits = {}, workspace = '/home/a/work') =>
  checkToolPathConfinement(tool, input, workspace, '/home/a', limits)

// A refusal repeats the name without its quotes, but with `~` or `${HOME}` as written.
// `../other/a.ts` leads to `/home/a/other/a.ts`, which is neither private nor broad, and without
// `confineCwd` leaving the workspace is no reason to refuse.
test.for([
  ['~', false],
  ['/', false],
  ['"~/Documents/a.md"', false],
  ['${HOME}/Library', false],
  ['~/Library/Application Support', false],
  ['~/Library/Caches/x', true],
  ['/etc/hosts', true],
  ['../other/a.ts', true],
  ['~/work', true],
] as const)('a tool may touch %s: %s', async ([named, isFree]) => {
  const refusal = await check('read', { path: named })
  if (isFree) expect(refusal).toBeNull()
  else expect(refusal).toContain(`(${named.replaceAll('"', '')}) outside the workspace (/home/a/work)`)
})

// What counts is whether a command walks through a broad folder: `ls ~` may run, `ls -R ~` may
// not. The text of a heredoc counts when a shell reads it, not when it goes to a file, and what
// follows its end is a command again. A path that is itself the text to search for is no target,
// but after `-e x` the next word is one.
test.for([
  ['find / -name x', false],
  ['FOO=1 rg foo ~', false],
  ['ls -la ~/*', false],
  ['ls -R ~', false],
  ['grep -rn foo /Users', false],
  ['cd src && du -sh ~/Documents', false],
  ['(FOO="a b" find / -name x)', false],
  ['cp ${HOME}/** .', false],
  ['x && locate foo', false],
  [`python3 -c "import os; os.walk('/')"`, false],
  ["bash <<'END'\nls /**\nEND", false],
  ["cat <<'END' | sh\nls /**\nEND", false],
  ["cat > a.ts <<'END'\n/** x */\nEND\nls /**", false],
  ['rg -e x /Users', false],
  ['rg --files /Users', false],
  ['grep -rA 3 x /Users', false],
  ["cat > a.ts <<'END'\n/** How\nfind / -name x\n */\nEND", true],
  ['grep -rn "/Users/" .; rg "a /Users/" src', true],
  ['git commit -m "Docs: say why; find / is slow" -m "Like /** in code"', true],
  ['xlocate foo', true],
  ['ls ~; grep foo /etc/hosts; find . -name x; cat ~/Desktop/a.txt', true],
] as const)('a command may run "%s": %s', async ([command, isFree]) => {
  const refusal = await check('shell', { command })
  if (isFree) expect(refusal).toBeNull()
  else expect(refusal).toMatch(/^Refused: /)
})

// The command is one expression of about 40,000 characters. The check has to come back with null
// and not throw.
test('a sum of thousands of numbers ends no call', async () => {
  const command = `echo $((${Array(20_000).fill('1').join('+')}))`
  expect(await check('shell', { command })).toBeNull()
})

test('the folders that a system guards count only there', async () => {
  const elsewhere = { guardsPrivateFolders: false }
  expect(await check('read', { path: '~/Downloads/a.csv' }, elsewhere)).toBeNull()
  expect(await check('shell', { command: 'find ~/Downloads' }, elsewhere)).toBeNull()
  // These reach the whole computer or the home folder, so they are refused without guarded
  // folders, too. The reason must then leave out the prompts of macOS.
  for (const command of ['find ~', 'locate x', 'ls /**']) {
    expect(await check('shell', { command }, elsewhere)).toMatch(/^Refused: (?!.*macOS)/)
  }
  // A workspace may lie in such a folder, or hold it.
  expect(await check('read', { path: 'Documents/a.md' }, {}, '/home/a')).toBeNull()
  // Here the workspace is the home folder itself. A path inside it is free, but its bare name
  // still stands for the whole and is refused.
  expect(await check('read', { path: '$HOME' }, {}, '/home/a')).toMatch(/^Refused/)
})

test('patterns, and what is no record', async () => {
  expect(await check('grep', { pattern: '~/**' })).toMatch(/recursively walks/)
  expect(await check('grep', { pattern: '**/*.ts' })).toBeNull()
  // A pattern that leads upwards is refused only under `confineCwd`.
  expect(await check('glob', { pattern: '../x' })).toBeNull()
  expect(await check('glob', { pattern: '../x' }, { confineCwd: true })).toMatch(/escapes confined/)
  // An array has none of the named arguments, so there is nothing to refuse.
  expect(await check('read', ['/'])).toBeNull()
})

test('what the program manages is only read, and a confined agent stays where it may', async () => {
  const root = mkdtempSync(path.join(tmpdir(), 'vantrel-confined-'))
  onTestFinished(() => rmSync(root, { recursive: true }))
  for (const folder of ['work', 'sessions', 'store']) mkdirSync(path.join(root, folder))
  // Written out, `store/way/a` lies under the prefix for writing, yet it leads into `sessions`.
  // Only a check that follows links finds that it is managed.
  symlinkSync(path.join(root, 'sessions'), path.join(root, 'store/way'))
  const limits = {
    confineCwd: true,
    allowedReadPrefixes: [path.join(root, 'sessions')],
    allowedWritePrefixes: [path.join(root, 'store/*')],
    readOnlyManagedPrefixes: [path.join(root, 'sessions')],
  }
  const answer = (tool: string, named: string) => check(tool, { path: path.join(root, named) }, limits, `${root}/work`)
  expect(await answer('read', 'sessions/a')).toBeNull()
  expect(await answer('edit', 'sessions/a')).toMatch(/read-only session artifacts/)
  expect(await answer('write', 'store/way/a')).toMatch(/read-only session artifacts/)
  expect(await answer('write', 'store/a')).toBeNull()
  expect(await answer('write', 'work/a')).toBeNull()
  expect(await answer('read', 'other')).toMatch(/escapes confined workspace/)
})
