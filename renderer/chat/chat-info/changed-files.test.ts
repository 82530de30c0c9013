/*
 * Checks how the file list of a chat is built from two sources: the diff entries of the working
 * folder and the paths that messages name. Messages go through `collectMessageOutputs`, and in two
 * cases its result goes on to `listedFiles` beside changed files. The cases share no state, just
 * the small builders `change` and `did`.
 */
import { expect, test } from 'vitest'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { message } from '../../app/update/tell.fixture.ts'
import { listedFiles, sumOfChanges } from './changed-files.ts'
import { collectMessageOutputs } from './message-outputs.ts'

const change = (path: string, additions = 1) => ({ path, additions, deletions: 0, patch: null })
/**
 * `more` is spread last, so a case can override the successful `exit: 0`, as the failed edit of
 * `gone.md` does.
 */
const did = (command: string, more: Partial<ActivityItem> = {}): ActivityItem => ({
  id: command,
  kind: 'command',
  command,
  exit: 0,
  ...more,
})

test('the changed files are listed, then others that were named last, each once', () => {
  const image = { id: 'i', name: 'Shot.png', mimeType: 'image/png' as const, data: '' }
  const messages = [
    message('1', 'user', 'See', { attachments: [image] }),
    message('2', 'assistant', '', { activity: [did('Write old/plan.md'), did('Read .env'), did('npm test -- a.b')] }),
    message('3', 'assistant', '', {
      activity: [
        did('Edit /work/site/new/plan.md'),
        did('Edit gone.md', { exit: 1 }),
        { id: 'v', kind: 'view', path: 'missing.md', found: false },
        { id: 'w', kind: 'view', path: 'src/A.ts', found: true },
      ],
    }),
  ]
  const files = listedFiles(
    [change('src/a.ts'), change('lib/'), change('b/a.TS')],
    collectMessageOutputs(messages),
    '/work/site',
  )
  // `lib/` drops out as a folder, and `src/A.ts` because its name matches the changed `a.ts` when
  // case is ignored. Of the two `plan.md` files the later one stays, cut to its path within
  // `/work/site`. The read, the test run, the failed edit and the view that found nothing add no
  // entry.
  expect(files.map(({ path, kind }) => `${path} ${kind}`)).toEqual([
    'src/a.ts code',
    'b/a.TS code',
    'new/plan.md doc',
    'Shot.png image',
  ])
})

test('changed files that share a name are told apart by their folders', () => {
  const paths = ['index.ts', 'api/src/index.ts', 'web/src/Index.ts', 'web/main.ts']
  expect(
    listedFiles(
      paths.map((path) => change(path)),
      [],
      '',
    ).map(({ name }) => name),
  ).toEqual(['index.ts', 'api/src/index.ts', 'web/src/Index.ts', 'main.ts'])
})

test('files that share a name count too', () => {
  const changed = [change('a/x.md', 2), change('b/X.md', 3), change('lib/', 7)]
  // The 7 lines of `lib/` stay out of the sum, 2 + 3 = 5, yet the folder counts among the 3
  // changed entries.
  expect(sumOfChanges(changed)).toEqual({ additions: 5, deletions: 0, changedFileCount: 3 })
})

test('what a finished answer links to is listed if it is made for people', () => {
  const text =
    '| Letter |\n|---|\n| [Bob](</work/My letter.docx>) |\n\n![x](x.png#1) [y](y.ts:3) [z](https://a.b/z.pdf) see w.pdf\n\n[v](Size (1).png)'
  const pathsIn = (more: object) =>
    collectMessageOutputs([message('1', 'assistant', text, more)]).map(({ path }) => path)
  // Left out are the code file `y.ts:3`, the web address and `w.pdf`, which is named without a
  // link. The `#1` is cut from `x.png`, and the brackets in `Size (1).png` survive.
  expect(pathsIn({ activity: [did('Write plan.md')] })).toEqual([
    'plan.md',
    '/work/My letter.docx',
    'x.png',
    'Size (1).png',
  ])
  // While the answer is still streaming, its links yield nothing.
  expect(pathsIn({ streaming: true })).toEqual([])
})

test('a file is listed once, also where its name is written by other characters', () => {
  // NFD splits the Ü into a U and a combining mark, so the two strings look alike but aren't
  // equal.
  const [oneSign, twoSigns] = ['Übersicht.pdf', 'Übersicht.pdf'.normalize('NFD')]
  const answer = message('1', 'assistant', `[It](${oneSign})`, { activity: [did(`Write ${twoSigns}`)] })
  const outputs = collectMessageOutputs([answer])
  expect(outputs.map(({ path }) => path)).toEqual([twoSigns])
  expect(listedFiles([change(oneSign)], outputs, '')).toHaveLength(1)
})

test('a patch names all the files that it leaves', () => {
  const diff = (path: string) => `diff --git a/${path} b/${path}\n--- /dev/null\n+++ b/${path}\n@@ -0,0 +1 @@\n+New\n`
  // The command itself names no file here, so both paths have to come from the diff in its output.
  const patch = did('Apply patch', { output: diff('pier.md') + diff('tide.md') })
  const outputs = collectMessageOutputs([message('1', 'assistant', '', { activity: [patch] })])
  expect(outputs.map(({ path }) => path)).toEqual(['pier.md', 'tide.md'])
})
