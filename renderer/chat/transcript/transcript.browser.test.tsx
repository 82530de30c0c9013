/*
 * Draws transcripts and some of their parts in a real browser, and checks what a person sees,
 * opens, selects and copies. Most tests describe their states as scenes: partial app models that
 * showTranscript lays over a common start. The messages the view sends are collected and not acted
 * on, so the picture changes with the next scene or with what the view does by itself. Elements
 * are found by test id, and several tests keep the nodes themselves to prove that a later scene
 * did not replace them.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { drawn, play, Stage, show } from '#platform/page/stage.fixture.tsx'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import type { GoalVerificationReceipt } from '#shared/contracts/goal-verification.ts'
import { chatReference } from '#shared/text/prompt-context.ts'
import { type AppModel, initAppModel } from '../../app/model/app-model.ts'
import type { AppMsg } from '../../app/model/messages.ts'
import { type AppMessage, undoneBehind } from '../../app/model/transcript.ts'
import '../../ui/kit.css'
import { ActivityGroup } from '../activity/activity-group.tsx'
import { ActivityToolRow } from '../activity/tool-row.tsx'
import { answerHtml } from './copy-selection.ts'
import { MarkdownMessage } from './markdown/markdown-message.tsx'
import { MessageInfoToggle } from './message-info-toggle.tsx'
import { Transcript } from './transcript.tsx'

/**
 * Signed in by default; scenes that need a conversation without the cloud set authState to
 * "local_only".
 */
const start: AppModel = {
  ...initAppModel({ desktop: true, narrow: () => false }),
  authState: 'signed_in',
  conversationId: 'c',
  chatStates: { c: 'working' },
}
const message = (role: AppMessage['role'], text: string, more: Partial<AppMessage> = {}): AppMessage => ({
  id: `${role}-${text.slice(0, 4)}`,
  role,
  text,
  rawText: text,
  activity: [],
  errorText: '',
  startedAtMs: 0,
  durationMs: null,
  streaming: false,
  fadeActive: false,
  ...more,
})

/** Shows the first scene; `to` shows another one. */
function showTranscript(scenes: Readonly<Record<string, Partial<AppModel>>>) {
  // Keeps the messages in the order sent. No update runs on them, so a click alone doesn't change
  // the app model.
  const sent: AppMsg[] = []
  const send = (told: AppMsg) => void sent.push(told)
  // An empty scene name falls back to this one. Keys keep the order they were written in, except
  // names that are whole numbers, which JavaScript puts first.
  const [first = ''] = Object.keys(scenes)
  const { send: tell } = show(Stage, {
    draw: (scene) => (
      <div class="vx-app-thread">
        <Transcript model={{ ...start, ...scenes[scene || first] }} desktop send={send} />
      </div>
    ),
  })
  // Has to be awaited: the document shows the new scene only after it is drawn.
  const to = (scene: string) => {
    tell(play(scene))
    return drawn()
  }
  return { sent, to }
}

/**
 * The exclamation mark is for the type checker alone. The result is still null when nothing
 * matches, and tests rely on that to show that something is gone.
 */
const byId = (testId: string) => document.querySelector<HTMLElement>(`[data-testid="${testId}"]`)!
/**
 * Runs of white space become one space, but nothing is put between neighbouring blocks, hence
 * expected texts such as "OneTwo is bo".
 */
const textOf = (testId: string) => byId(testId)?.textContent.replace(/\s+/g, ' ').trim()

test('what was read and opened stays in its place while a reply grows, ends and is followed by others', async () => {
  const ran = (id: string): ActivityItem => ({ id, kind: 'command', command: `make ${id}`, output: 'done', exit: 0 })
  const activity = [ran('a'), { id: 'b', kind: 'said', text: 'So far so good.' } as const]
  // The text ends inside a bold mark, as it can while a reply is streaming; the stars must not be
  // seen.
  const reply = message('assistant', 'One\n\nTwo is **bo', { activity, streaming: true, fadeActive: true })
  const ended = { ...reply, text: 'One\n\nTwo is **bold**.\n\nThree', streaming: false, fadeActive: false }
  const more = [...activity, ran('d'), { id: 'e', kind: 'thought', text: 'Hm' } as const, ran('f')]
  const { to } = showTranscript({
    growing: { messages: [reply], streaming: true },
    ended: { messages: [ended] },
    followed: { messages: [{ ...ended, activity: more }, message('user', 'And now?')] },
  })
  expect(textOf('app-reply')).toBe('OneTwo is bo')
  expect(textOf('working-row')).toBe('Responding. Gemini 4 Neon')
  expect(textOf('act-said-b')).toBe('So far so good.')
  // Opened by hand before the nodes are collected, so that the detail of the command is among
  // them.
  await userEvent.click(byId('act-rail-head-a'))
  // Holds the elements and not their text: one that was replaced by an equal copy would count as
  // lost.
  const kept = [...document.querySelectorAll('p, strong, [data-testid="act-tool-detail-a"]')]
  expect(kept).toHaveLength(5)

  await to('ended')
  expect(textOf('app-reply')).toBe('OneTwo is bold.Three')
  // With the reply ended the working row is gone, and the footer has taken its place.
  expect([byId('working-row'), textOf('app-msg-footer')]).toEqual([null, 'Fork from here'])
  await to('followed')
  // A node that was taken out of the document is no longer connected, so an empty list means that
  // all five survived both changes.
  expect(kept.filter(({ isConnected }) => !isConnected)).toEqual([])
})

test('what is said while the agent waits for an answer is told once that it waits', () => {
  // The first reply still streams with a running subagent while a later one streams too. Both
  // could tell what they wait for, but one row is expected.
  const working = { streaming: true, activity: [{ id: 'a', kind: 'subagent', running: true }] } as const
  const later = [message('user', 'And the tests.'), message('assistant', '', { streaming: true })]
  showTranscript({
    asked: {
      messages: [message('user', 'Go on.'), message('assistant', 'Well', working), ...later],
      pendingQuestions: [{ id: 'q', sessionId: 's', title: '', fields: [] }],
      streaming: true,
    },
  })
  const rows = [...document.querySelectorAll('[data-testid="working-row"]')]
  expect(rows.map(({ textContent }) => textContent)).toEqual(['Waits for your answer below'])
})

test('what one reads of a command stays open when others join its step', async () => {
  // Twenty lines are more than a row shows at first, so there is a fold to open.
  const output = Array.from({ length: 20 }, (_, line) => `Line ${line}`).join('\n')
  const ran = (id: string, more = {}): ActivityItem => ({ id, kind: 'command', command: `make ${id}`, output, ...more })
  const scene = (...activity: ActivityItem[]) => ({
    messages: [message('assistant', '', { activity, streaming: true })],
  })
  // The commands join one by one, and "c" comes in twice: first running, then done.
  const { to } = showTranscript({
    one: scene(ran('a')),
    two: scene(ran('a'), ran('b')),
    running: scene(ran('a'), ran('b'), ran('c', { running: true })),
    three: scene(ran('a'), ran('b'), ran('c')),
  })
  const isOpen = (id: string) => byId(`act-tool-detail-${id}`) !== null
  await userEvent.click(byId('act-rail-head-a'))
  await userEvent.click(byId('act-output-fold-a'))
  const read = byId('act-tool-detail-a')
  await to('two')
  // The detail must be the same element as before, still open, while "b" joins closed under the
  // common title.
  expect([byId('act-tool-detail-a') === read, isOpen('b'), textOf('act-rail-title-a')]).toEqual([
    true,
    false,
    'Ran 2 commands',
  ])
  // Also what joins a closed one.
  await userEvent.click(byId('act-rail-head-a'))
  await to('running')
  // Opened while it runs beside the closed step; it must stay open when it has ended and joined
  // the others.
  await userEvent.click(byId('act-rail-head-c'))
  await to('three')
  expect(['a', 'b', 'c'].map(isOpen)).toEqual([false, false, true])
  // The head of "a" now stands for the whole step, so a click on it closes "c" too.
  await userEvent.click(byId('act-rail-head-a'))
  expect(isOpen('c')).toBe(false)
})

test('what one has closed stays so when others join it, also where all is open by itself', async () => {
  const ran = (id: string): ActivityItem => ({ id, kind: 'command', command: `make ${id}`, output: 'done' })
  // Draws the group without a transcript. The scene name serves as a switch: empty for one
  // command, anything else for two.
  const draw = (scene: string) => (
    <ActivityGroup items={scene ? [ran('a'), ran('b')] : [ran('a')]} streaming defaultOpen />
  )
  const { send } = show(Stage, { draw })
  expect(byId('act-tool-detail-a')).not.toBeNull()
  await userEvent.click(byId('act-rail-head-a'))
  send(play('two'))
  await drawn()
  // Closing by hand outweighs defaultOpen, even though the single command has become a batch of
  // two.
  expect([textOf('act-rail-title-a'), byId('act-batch-children-a')]).toEqual(['Ran 2 commands', null])
})

test('what one selects in the output of a running command stays until it is selected no more', async () => {
  const printed = (output: string): Partial<AppModel> => {
    const activity: ActivityItem[] = [{ id: 'a', kind: 'command', command: 'make', running: true, output }]
    return { messages: [message('assistant', '', { activity, streaming: true })] }
  }
  // The output moves on, so that "One" is no longer in the second scene.
  const { to } = showTranscript({ first: printed('One\nTwo'), next: printed('Two\nThree') })
  getSelection()!.selectAllChildren(byId('act-live-output'))
  await to('next')
  // The selected text is still the old one, though the new output has been handed over.
  expect(String(getSelection())).toBe('One\nTwo')
  getSelection()!.removeAllRanges()
  // No new scene is played here. The held back output appears by itself once nothing is selected,
  // at a moment the test can't know, so it asks repeatedly.
  await expect.poll(() => textOf('act-live-output')).toBe('Two Three')
})

test('a long conversation begins with its end, and is whole soon', async () => {
  const texts = Array.from({ length: 200 }, (_, index) => `Line ${index}`)
  // The text is the id as well, which keeps ids apart and lets the order be compared with the list
  // of texts.
  const messages = texts.map((text, index) => message(index % 2 ? 'assistant' : 'user', text, { id: text }))
  showTranscript({ long: { messages } })
  const shown = () =>
    [...document.querySelectorAll<HTMLElement>('[data-message-id]')].map((row) => row.dataset.messageId)
  // Read right after the first draw, before the rest has been added: fewer than 50 of 200 rows,
  // the newest among them.
  expect([shown().length < 50, shown().at(-1)]).toEqual([true, 'Line 199'])
  await vi.waitFor(() => expect(shown()).toEqual(texts))
})

test('messages that come in front leave the others as they are', async () => {
  const texts = Array.from({ length: 47 }, (_, index) => `Line ${index}`)
  const messages = texts.map((text) => message('assistant', text, { id: text }))
  // First the messages 27 to 46 with a mark that there are earlier ones, then all 47, with
  // messagesInFront telling how many were added before those already shown.
  const { sent, to } = showTranscript({
    end: { messages: messages.slice(27), earlier: 'Line 27' },
    whole: { messages, messagesInFront: 27 },
  })
  // The view asks for earlier messages itself; the test answers by playing the next scene.
  await vi.waitFor(() => expect(sent).toContainEqual({ _tag: 'ReachedBeginning' }))
  const shown = () => [...document.querySelectorAll<HTMLElement>('[data-message-id]')]
  // All 20 must be there before they are noted, since a transcript may be drawn in steps.
  await vi.waitFor(() => expect(shown()).toHaveLength(20))
  const before = shown()
  await to('whole')
  expect(byId('app-earlier-messages')).toBeNull()
  await vi.waitFor(() => expect(shown().map(({ dataset }) => dataset.messageId)).toEqual(texts))
  // The 27 new rows take the places 0 to 26, so the known ones begin at 27.
  expect(shown().slice(27)).toEqual(before)
})

test('the steps of a past turn are one line', async () => {
  const activity = ['a', 'b', 'c', 'd'].map((id): ActivityItem => ({ id, kind: 'thought', text: id }))
  const reply = message('assistant', 'Done', { activity, durationMs: 65_000 })
  // The same reply twice: as the last message its steps are listed, with a prompt after it they
  // fold into a summary. 65,000 ms are told as 1m 5s.
  const { to } = showTranscript({ last: { messages: [reply] }, past: { messages: [reply, message('user', 'Next')] } })
  expect(byId('act-rail')).not.toBeNull()
  await to('past')
  expect([byId('act-rail'), textOf('act-summary')]).toEqual([null, 'Worked for 1m 5s'])
  await userEvent.click(byId('act-summary'))
  expect(byId('act-rail').children).toHaveLength(4)
})

test('a reply loads nothing, runs nothing, and tells where its links lead', () => {
  // Mixes Markdown links and an image with raw HTML, a script address, a path to a file, and links
  // whose words name another host than they lead to.
  const text = `![chart](https://a.b/c.png) [code](src/a.ts) <img src=x onerror="window.bad = 1"> [x](javascript:alert)
<script>window.bad = 1</script> <svg onload="window.bad = 1"> <iframe src="https://a.b"></iframe>
[https://bank.example](https://a.b) http://bank.example@a.b [www.a.b](https://a.b/c)`
  // Taken before drawing, so that the difference at the end counts just what the reply has loaded.
  const seen = performance.getEntriesByType('resource').length
  showTranscript({ only: { messages: [message('assistant', text)] } })
  const reply = byId('app-reply')
  // A list of the element names in use, each once and sorted: no img, script, svg or iframe was
  // made from the text.
  expect([...new Set([...reply.querySelectorAll('*')].map(({ localName }) => localName))].sort()).toEqual([
    'a',
    'code',
    'div',
    'p',
    'span',
  ])
  expect(textOf('app-reply')).toBe(
    'chart code <img src=x onerror="window.bad = 1"> x (javascript:alert) <script>window.bad = 1</script> ' +
      '<svg onload="window.bad = 1"> <iframe src="https://a.b"></iframe> ' +
      'https://bank.example (a.b) http://bank.example@a.b (a.b) www.a.b',
  )
  // A link to a file has no href for the browser to follow; the path is in data-file, and the role
  // and tabindex keep it reachable by keyboard.
  expect(reply.querySelector('a:not([href])')!.outerHTML).toBe(
    '<a role="link" tabindex="0" data-file="src/a.ts" title="src/a.ts">code</a>',
  )
  const links = [...reply.querySelectorAll<HTMLAnchorElement>('a[href]')].map(
    ({ href, target, rel }) => `${href} ${target} ${rel}`,
  )
  // The image has become a link to its address, and the script address is missing because no link
  // was made of it.
  expect(links).toEqual(
    ['https://a.b/c.png', 'https://a.b/', 'https://a.b/', 'http://bank.example@a.b/', 'https://a.b/c'].map(
      (address) => `${address} _blank noreferrer`,
    ),
  )
  expect([performance.getEntriesByType('resource').length - seen, 'bad' in window]).toEqual([0, false])
})

test('a passage of a reply can be cited, one of a prompt not', async () => {
  showTranscript({ only: { messages: [message('user', 'Why?'), message('assistant', 'Because it **is**.')] } })
  // Looked up anew at each call, as the toolbar comes and goes with the selection.
  const toolbar = () => byId('assistant-selection-toolbar')
  getSelection()!.selectAllChildren(byId('app-reply'))
  // Its offset parent is the element its position is measured from, which has to be the
  // transcript.
  await vi.waitFor(() => expect(toolbar()?.offsetParent?.className).toBe('vx-transcript'))
  getSelection()!.selectAllChildren(byId('app-user-msg'))
  await vi.waitFor(() => expect(toolbar()).toBeNull())
})

test('what is looked for is marked, and counted through the whole text', () => {
  // The word stands in bold, in code, in a link and in a code block, once with a capital.
  const content = 'Use **it**.\n\n`it(1)` [It](https://a.b)\n\n```\nit\n```'
  const { element } = show(Stage, {
    draw: () => <MarkdownMessage content={content} copyableCode highlightQuery="it" activeHighlightIndex={2} />,
  })
  expect([...element.querySelectorAll('mark')].map(({ textContent }) => textContent)).toEqual(['it', 'it', 'It', 'it'])
  // The active index counts from 0 over all matches, whatever element they are in: index 2 is the
  // "It" of the link.
  expect(element.querySelector('a [data-find-active]')).not.toBeNull()
})

test('a failed turn can be tried again, unless another one runs', async () => {
  // The error is JSON, of which the person should see just the words inside.
  const failed = message('assistant', '', { errorText: '{"error":"Out of luck"}' })
  const messages = [message('user', 'Go'), failed]
  const silent = [message('user', 'Go'), message('assistant', '')]
  const { sent, to } = showTranscript({
    idle: { messages },
    busy: { messages, submitting: true },
    silent: { messages: silent },
  })
  // Only the beginning is compared, as more text can follow the button.
  expect(textOf('app-error')).toMatch(/^Out of luckRetry/)
  await userEvent.click(byId('app-error-retry'))
  expect(sent).toEqual([{ _tag: 'RetriedReply', messageId: failed.id }])
  await to('busy')
  expect(byId('app-error-retry')).toBeNull()
  await to('silent')
  // An ended reply without text, steps or an error is a failure too, with words of its own and a
  // way to try again.
  expect(textOf('app-error')).toBe('The model gave no answer.Retry')
})

test('the last turn can be taken back, also one that was stopped before a word was said', async () => {
  const messages = [message('user', 'Write'), message('assistant', '', { stopped: true })]
  // The same two messages in four surroundings: kept locally, while a turn runs, in the cloud, and
  // after the undo, whose record undoneBehind builds from the messages.
  const { sent, to } = showTranscript({
    stopped: { messages, authState: 'local_only' },
    running: { messages, authState: 'local_only', streaming: true },
    inCloud: { messages },
    undone: { messages, undone: undoneBehind(messages) },
  })
  // The undo button is inside this menu, which has to be opened first.
  await userEvent.click(document.querySelector('[data-slot=message-actions-more]')!)
  await userEvent.click(byId('app-undo-turn'))
  expect(sent).toEqual([{ _tag: 'RequestedUndoTurn' }])
  await to('running')
  expect(byId('app-undo-turn')).toBeNull()
  // The cloud keeps the words, so that the turn still stands there.
  await to('inCloud')
  expect(byId('app-undo-turn').title).toBe('Take back what it did to files')
  await to('undone')
  // The offer to undo gives way to a notice with the way back.
  expect([byId('app-undo-turn'), textOf('app-undone-turn')]).toEqual([null, 'Files are as before this turnPut back'])
})

test('a reply that was stopped in the middle of a mark is drawn without it', () => {
  // In Markdown a lone dash below a line makes that line a heading. Here it is just the start of
  // something unfinished, so a paragraph is expected, with the bold mark closed.
  showTranscript({ only: { messages: [message('assistant', 'Steps **in short\n-', { stopped: true })] } })
  expect(byId('app-reply').querySelector('p')?.innerHTML).toBe('Steps <strong>in short</strong>')
})

test('of a long output one sees the beginning, but of a failed command the end', () => {
  const lines = Array.from({ length: 20 }, (_, index) => `line ${index + 1}`)
  const shownOf = (exit: number) => {
    const item = { id: `exit-${exit}`, kind: 'command', command: 'make', output: lines.join('\n'), exit } as const
    // Drawn anew for both exit codes; the code is part of the id, so the lookup below can't find
    // the row of the other.
    show(ActivityToolRow, { item, hasBelow: false, defaultOpen: true })
    return byId(`act-tool-detail-${item.id}`).querySelector('pre')!.textContent.split('\n')
  }
  // Ten of twenty lines are shown: 1 to 10 for exit code 0, and 11 to 20 for exit code 1, as an
  // error tends to be told last.
  expect([shownOf(0), shownOf(1)]).toEqual([lines.slice(0, 10), lines.slice(10)])
})

test('what is copied of a conversation keeps its meaning, and not its looks', () => {
  const table = '| Part | Price |\n|---|--:|\n| Slates | 900 |\n| Nails | 12 |'
  const reply = `See **this** [page](https://example.org):\n\nRoses\nare red\n\n${table}\n\n\`\`\`ts\nlet a = 1\nlet b\n\`\`\``
  showTranscript({ only: { messages: [message('user', 'Prices?'), message('assistant', reply)] } })
  const copy = (from: Node, to: Node) => {
    // For an element the end of a range counts child nodes, for a text node characters; a node
    // without children therefore falls back to the length of its text.
    getSelection()!.setBaseAndExtent(from, 0, to, to.childNodes.length || to.textContent!.length)
    const clipboardData = new DataTransfer()
    // A made-up copy event carries its own DataTransfer, so what the page writes can be read back
    // without touching the real clipboard. It must bubble to reach listeners further up.
    byId('app-reply').dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
    return ['text/plain', 'text/html'].map((type) => clipboardData.getData(type))
  }
  const [first, last] = byId('app-reply').querySelectorAll('tbody tr')
  const cells = (name: string, price: number) => `<tr><td>${name}</td><td align="right">${price}</td></tr>`
  // Only body rows are selected, yet the HTML has its table and tbody around them again, and
  // prices stay aligned right. The plain text puts tabs between cells and a line break after each
  // row.
  expect(copy(first!, last!)).toEqual([
    'Slates\t900\nNails\t12\n',
    `<div class="vx-transcript"><div dir="auto"><table><tbody>${cells('Slates', 900)}${cells('Nails', 12)}</tbody></table></div></div>`,
  ])
  const poem = byId('app-reply').querySelector('p + p')!
  // A single line break within a paragraph is kept, as a br in the HTML and as a new line in the
  // plain text.
  expect(copy(poem, poem)).toEqual(['Roses\nare red', '<div class="vx-transcript">Roses<br>are red</div>'])
  const code = byId('app-reply').querySelector('code')!
  // The selection begins inside the text of the code, and the copy must still be wrapped in pre.
  expect(copy(code.firstChild!, code)[1]).toMatch(/^<div class="vx-transcript"><pre>/)
  const passage = document.querySelector('.vx-passage')!
  // Buttons, icons, styles and data attributes serve the page alone and must not go along.
  expect(copy(passage, passage)[1]).not.toMatch(/<(?:button|svg|summary)|style=|data-/)
})

test('"Copy" gives other programs the drawn answer, with the boxes of its tasks', () => {
  const reply = '**£279.00**, see [the list](list.xlsx)\n\n- [x] Slates\n- [ ] Nails'
  showTranscript({ only: { messages: [message('user', 'Prices?'), message('assistant', reply)] } })
  const button = document.querySelector<HTMLElement>('[aria-label="Copy response"]')!
  // The link keeps its words but loses its address, a path that means nothing in another program.
  // The boxes of tasks become characters, since form controls would not survive in a text.
  expect(answerHtml(button)).toBe(
    '<div class="vx-transcript"><div><p><strong>£279.00</strong>, see <a>the list</a></p>' +
      '<ul dir="auto"><li>☑ Slates</li><li>☐ Nails</li></ul></div></div>',
  )
})

test('what is copied in Hebrew says that it begins at the right', () => {
  const reply = '```\nקוד\n```\n\n**שלום** עולם.\n\nHello.\n\n- אחד\n\n| פריט |\n|---|\n| 12 |\n\n> שלום\n>\n> Hello.'
  showTranscript({ only: { messages: [message('user', 'מה?'), message('assistant', reply)] } })
  const copied = answerHtml(document.querySelector<HTMLElement>('[aria-label="Copy response"]')!)
  const { body } = new DOMParser().parseFromString(copied, 'text/html')
  const parts = [...body.querySelectorAll<HTMLElement>('.vx-transcript, p, ul, table')]
  // Each part gets the direction of its own words. The table is right-to-left because of its
  // Hebrew heading, though its cell is a number, and in the mixed quote the English paragraph is
  // marked "ltr" against the Hebrew one before it.
  expect(parts.map(({ localName, dir }) => [localName, dir])).toEqual([
    ['div', ''],
    ['p', 'rtl'],
    ['p', ''],
    ['ul', 'rtl'],
    ['table', 'rtl'],
    ['p', 'rtl'],
    ['p', 'ltr'],
  ])
})

test('a Hebrew table shows its first column, at the side where its text begins', () => {
  // Repeats one cell per row, so table(2) gives "|שם|שם|", "|---|---|" and "|א|א|". With 90
  // columns the table is meant to be far wider than the page.
  const table = (columns: number) => ['שם', '---', 'א'].map((cell) => `|${`${cell}|`.repeat(columns)}`).join('\n')
  const reply = `${table(2)}\n\nעוד\n\n${table(90)}`
  showTranscript({ only: { messages: [message('user', 'מה?'), message('assistant', reply)] } })
  // Rounded, because the browser may place boxes at fractions of a pixel.
  const edgeOf = (element: Element | null) => Math.round(element!.getBoundingClientRect().right)
  const text = edgeOf(byId('app-reply').querySelector('.vx-markdown > p'))
  const columns = [...byId('app-reply').querySelectorAll('th:first-child')]
  // The first column of both tables must end where the paragraph ends at the right; a wide table
  // that showed its left side first would fail.
  expect(columns.map(edgeOf)).toEqual([text, text])
})

test('a Hebrew sentence that begins with code begins at the right, and so do the boxes of tasks', () => {
  const reply = '`npm start` מפעיל את השרת.\n\n- [x] לבדוק\n\n- [ ] `.env` לשמור'
  showTranscript({ only: { messages: [message('user', 'מה?'), message('assistant', reply)] } })
  const edgeOf = (element: Element) => Math.round(element.getBoundingClientRect().right)
  // Matches come in document order: the paragraph, the code it begins with, then two boxes. The
  // code inside the list doesn't match, as its paragraph is no direct child of the Markdown
  // element, which leaves three parts to compare.
  const [text, ...parts] = byId('app-reply').querySelectorAll('.vx-markdown > p, .vx-markdown > p > code, input')
  expect(parts.map(edgeOf)).toEqual(Array(3).fill(edgeOf(text!)))
})

test('what was attached unfolds, unless only the agent needs what is in it', () => {
  const notes = '[Context: notes.md]\nTiles first'
  // Two entries of the same form: notes whose text the person may want to read, and a reference to
  // a chat whose text is for the agent.
  const prompt = `Compare them\n\n${notes}\n\n${chatReference('The roof', '9086')}`
  showTranscript({ only: { messages: [message('user', prompt)] } })
  const attached = [...document.querySelectorAll('.vx-attached')]
  // The notes can be unfolded; of the chat just the title is in the document, not even a hidden
  // text.
  expect(attached.map(({ localName, textContent }) => `${localName}: ${textContent}`)).toEqual([
    'details: notes.mdTiles first',
    'div: The roof',
  ])
})

test('an image opens as large as the window, and Escape closes only that', async () => {
  // A data URL has its type before the comma and the base64 data after it; the attachment wants
  // the data alone.
  const [, data = ''] = document.createElement('canvas').toDataURL().split(',')
  const image = { id: 'i', name: 'shot.png', mimeType: 'image/png', data } as const
  showTranscript({ only: { messages: [message('user', 'Analyze the attached image.', { attachments: [image] })] } })
  const thumb = byId('message-attachment-thumb')
  // The sentence that stands for an image sent without words isn't shown as if the person had
  // typed it.
  expect(textOf('app-user-msg')).toBe('')
  const heard = vi.fn()
  // The window hears the key after the elements inside it, so defaultPrevented tells whether the
  // lightbox has claimed it. Without that, Escape could act on something else as well.
  window.addEventListener('keydown', (event) => heard(event.defaultPrevented), { once: true })
  await userEvent.click(thumb)
  await vi.waitFor(() => expect(byId('attachment-lightbox').querySelector('img')).not.toBeNull())
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(byId('attachment-lightbox')).toBeNull())
  // The focus has to return to the thumbnail, so that keyboard users go on where they were.
  expect([heard.mock.lastCall, document.activeElement === thumb]).toEqual([[true], true])
})

test('a receipt tells how a goal was verified', async () => {
  const check = { kind: 'verify_command', passed: true, summary: 'All pass' } as const
  const stageA = { passed: true, failureChecklist: [], durationMs: 1, checkedAt: 1 }
  // The second check has no exit code and tells of a branch instead, to cover both forms of a
  // line.
  const checks = [
    { ...check, receiptId: 'r1', label: 'Tests', command: 'npm test', exitCode: 0 },
    { ...check, receiptId: 'r2', label: 'Pushed', command: 'git push', exitCode: null, branch: 'main', pushed: false },
  ]
  const verification: GoalVerificationReceipt = {
    kind: 'goal_verification_receipt',
    goalId: 'g',
    iteration: 1,
    maxIterations: 3,
    status: 'complete',
    stageA: { ...stageA, checks },
    failureChecklist: ['Push it'],
    verifiedAt: 1,
  }
  show(MessageInfoToggle, { infoText: 'Neon', verification })
  // The receipts are absent until the info is opened.
  expect(byId('message-verification-receipts')).toBeNull()
  await userEvent.click(document.querySelector('[aria-label="Model info"]')!)
  // The parts run together because textOf adds nothing between elements. A null exit code leaves
  // out the "(exit …)" part, and the line about git appears just for the check that names a
  // branch.
  expect(textOf('message-verification-receipts')).toBe(
    'Verification · complete · iter 1/3gStage A — Deterministic Oracles (passed)' +
      'PASS · Tests r1All pass$ npm test (exit 0)' +
      'PASS · Pushed r2All pass$ git pushgit: main · pushed=noFailure checklistPush it',
  )
})
