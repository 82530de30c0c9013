/*
 * Fills one in-memory store with a chat of two turns, then asks the function that spokenOf returns
 * about single paths. The call in the first turn names old.md; the second turn, msg_2, is followed
 * by the calls that the questions are about. One table holds paths that must be found, the other
 * paths that must not, and both rely on the transcript being written in this order before the
 * cases run. The last case asks about a turn that the transcript doesn't hold.
 */
import { afterAll, expect, test } from 'vitest'
import { openStore } from '../store/store.ts'
import { spokenOf } from './spoken-of.ts'

const store = openStore(':memory:')
afterAll(store.close)

/** Nobody finds it any more: the command has taken it away. */
const folder = '/shop'
const time = { created: 1, updated: 1 }
const [sessionID, turnID] = ['ses_1', 'msg_2']
/**
 * The braces in `*.{scss,less}` are read as ` .scss .less`, so assets/page.less is found by
 * `.less`. `*.test.js` covers page.test.js but not page.js, as a letter stands right before its
 * `.js`.
 */
const inputs = [
  { path: 'src/page.ts', content: 'import "./load.ts"\nideas.txt = load().json // Release notes come from plans/' },
  { path: 'app/(shop)/item.tsx', content: 'import "$lib/item.css"' },
  {
    command: `prettier --write docs/ 'assets/*.{scss,less}' *.test.js; for name in one two; do sort "$name.csv"; done; sh ./tidy`,
  },
  { path: 'C:\\shop\\lib\\start.ts' },
  { command: 'grep -rn total .; git apply <<E\n--- a/src/sums.ts\n+++ b/src/sums.ts\n@@ -1 +1 @@\n-1\n+2\nE' },
  { cwd: folder, path: 'Übersicht', content: "folder = path.join(root, 'data', day)" },
]

store.sessions.add({ id: sessionID, title: '', agent: 'build', location: { directory: folder }, metadata: {}, time })
/**
 * Names letter.md on purpose: readWords looks into assistant messages only, so a person's words
 * don't count.
 */
const say = (id: string) => store.transcript.append(sessionID, { type: 'user', id, text: 'Tidy letter.md up', time })
const work = (id: string, inputs: readonly Record<string, unknown>[], name = 'any') =>
  store.transcript.append(sessionID, {
    type: 'assistant',
    id,
    agent: 'build',
    model: { providerID: 'test', id: 'small' },
    content: inputs.map((input, index) => {
      return { type: 'tool', id: `${id}-${index}`, name, state: { status: 'running', input }, time }
    }),
    time,
  })
say('msg_0')
work('msg_1', [{ path: 'old.md' }])
say(turnID)
work('msg_3', inputs)
// Calls of looking tools are skipped by the tool's name. If they counted, open.md would be a text
// of one word, thus an order, and be found.
work('msg_4', [{ path: 'open.md' }, { path: 'plans' }], 'read')
// The path of an edit is dropped unless a command names the file. `sh ./tidy` does, so that edit
// counts as a script and its `rm -r cache` speaks of the folder cache. `total` stands in the grep
// command, too, but as a text that an edit writes, not as its path, so renamed.ts isn't taken for
// a script.
work(
  'msg_5',
  [
    { path: 'edited.md', oldString: 'a', newString: 'b' },
    { path: 'renamed.ts', oldString: 'sum', newString: 'total' },
    { path: 'tidy', oldString: '', newString: 'rm -r cache' },
  ],
  'edit',
)
work('msg_6', [{ patchText: '*** Begin Patch\n*** Update File: patched.md\n-a\n+b\n*** End Patch' }], 'patch')

test.each([
  ['src/page.ts', 'its name'],
  ['load.ts', 'its name in a text'],
  ['ideas.txt', 'its name on a new line'],
  ['Übersicht'.normalize('NFD'), 'its name, as a Mac writes it'],
  ['docs/plans/letter.md', 'a folder around it'],
  ['data/1.bin', 'a folder in quotes'],
  ['plans/1.bin', 'a folder with a slash'],
  ['cache/1.bin', 'a folder in a script that its command runs'],
  ['ui/item.css', 'its name in any folder'],
  ['assets/page.less', 'its ending among others'],
  ['page.test.js', 'the whole of its ending'],
  ['src/sums.ts', 'its name in a diff'],
  ['one.csv', 'its ending behind a variable'],
])('the agent has spoken of %s: %s', async (path) => {
  expect(await spokenOf(store, { sessionID, turnID })(`${folder}/${path}`)).toBe(true)
})

test.each([
  ['letter.md', 'only the person has'],
  ['old.md', 'only in an earlier turn'],
  ['src/letter.md', 'only of a file beside it'],
  ['lib/letter.md', 'only of a file beside it, as Windows writes it'],
  ['my-page.ts', 'only of a longer name'],
  ['shop.json', 'only of a value in its script'],
  ['page.js', 'only of longer endings'],
  ['app/(about)/item.tsx', 'only of its name in another folder'],
  ['notes/letter.md', 'only by a word that has other meanings'],
  ['content/letter.md', 'only by the name of an argument'],
  ['open.md', 'only to read it'],
  ['edited.md', 'only to edit it'],
  ['renamed.ts', 'only to edit it, though it searches for the new word'],
  ['patched.md', 'only to patch it'],
])("the agent hasn't spoken of %s: %s", async (path) => {
  expect(await spokenOf(store, { sessionID, turnID })(`${folder}/${path}`)).toBe(false)
})

test('where the turn was taken back meanwhile, nothing was spoken of', async () => {
  expect(await spokenOf(store, { sessionID, turnID: 'gone' })(`${folder}/src/page.ts`)).toBe(false)
})
