/*
 * Feeds messages to the composer's update and checks the model and the requests that come out.
 * `tell` gives each message the model left by the one before, under the same props, and gathers
 * what was asked for: events unwrapped, commands by their `run` and `args`. A test goes on by
 * passing one result's model to the next call, often with other props, as when the page has
 * changed in between. `tell` leaves out draft changes, so the test of their order calls `update`
 * itself.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { update } from '#platform/page/testing.ts'
import type { ContextChip } from '#shared/contracts/composer-payload.ts'
import { emptyDraft, nothingWritten } from '../session/drafts.ts'
import { type ComposerModel, type ComposerMsg, type ComposerProps, initialComposer, Msg } from './model.ts'
import { openPopover } from './update/popover.ts'
import { VXComposer } from './view/composer.tsx'

const image = { id: 'i', name: 'shot.png', mimeType: 'image/png' as const, data: 'AAAA' }
const chip: ContextChip = { id: 'c', kind: 'file', label: 'notes.md' }
const queued = (id: string, text: string) => ({ id, text, createdAtMs: 0, updatedAtMs: 0 })

/**
 * `more` is spread last, so it wins over the empty composer and over `prompt`.
 */
const written = (prompt: string, more: Partial<ComposerModel> = {}): ComposerModel => ({
  ...initialComposer,
  prompt,
  ...more,
})

/** What one message after another makes of a composer, and the events of all. */
function tell(model: ComposerModel, messages: readonly ComposerMsg[], props: ComposerProps = {}) {
  const events: object[] = []
  for (const message of messages) {
    const step = update(VXComposer, model, message, props)
    model = step.model
    // Commands have no `event` and stay as they are, which lets tests match their `run` and `args`
    // in the same list.
    events.push(...step.asked.map((asked) => ('event' in asked ? asked.event : asked)))
  }
  // Draft changes would otherwise stand between the events a test is about. The check for `_tag`
  // lets requests without one through.
  return { model, events: events.filter((event) => !('_tag' in event && event._tag === 'ChangedDraft')) }
}

const submit = Msg.RequestedSubmit()

test('a prompt goes out with all that belongs to it, and comes back when it is refused', () => {
  // The spaces around the prompt tell the two forms apart: it is sent trimmed, but comes back
  // exactly as it was written.
  const model = written(' Look ', { chips: [chip], attachments: [image] })
  const sent = tell(model, [submit])
  expect(sent.events).toEqual([{ _tag: 'Submitted', prompt: 'Look', chips: [chip], attachments: [image] }])
  expect(sent.model).toMatchObject({ prompt: '', chips: [], attachments: [], promptSyncVersion: 1 })
  // With a null draft the text can only come from what the composer itself kept when it sent the
  // prompt.
  expect(tell(sent.model, [Msg.ReturnedDraft({ draft: null })]).model).toMatchObject({
    prompt: ' Look ',
    chips: [chip],
  })
  // What was typed since the sending wins over the draft that comes back.
  const typed = tell(sent.model, [Msg.UpdatedPrompt({ value: 'Next' }), Msg.ReturnedDraft({ draft: null })])
  expect(typed.model.prompt).toBe('Next')
  // With `replace` the given draft wins instead, even an empty one over "Next".
  const emptied = tell(typed.model, [Msg.ReturnedDraft({ draft: emptyDraft, replace: true })])
  expect(emptied.model.prompt).toBe('')
  // Nothing covers the reason, until the person types on.
  const refused = tell(written('/rsi'), [submit, Msg.ReturnedDraft({ draft: null })]).model
  const isOpen = (model: ComposerModel) => openPopover(model, {}) !== null
  expect([refused, tell(refused, [Msg.UpdatedPrompt({ value: '/rs' })]).model].map(isOpen)).toEqual([false, true])
})

test.each<[string, ComposerModel, ComposerProps]>([
  ['nothing is written', written(' '), {}],
  ['another one is on its way', written('Hi'), { submitting: true }],
  ['sending is off', written('Hi'), { sendDisabled: true }],
  ['images are being read', written('Hi', { imagesInWork: [{ chatId: '', files: [] }] }), {}],
])('no prompt goes out while %s', (_, model, props) => {
  // The model must equal the one that went in, so a submit that is held back loses no text and
  // tells the page nothing.
  expect(tell(model, [submit], props)).toEqual({ model, events: [] })
})

test('while a turn runs, a prompt says what is to happen with it', () => {
  // The pairs come in the order queue/false, queue/true, steer/false, steer/true. `otherWay` turns
  // the mode round, which gives queue, steer, steer, queue.
  const actions = (['queue', 'steer'] as const).flatMap((dispatchMode) =>
    [false, true].map((otherWay) =>
      tell(written('Hi'), [Msg.RequestedSubmit({ otherWay })], { running: true, dispatchMode }).events.at(0),
    ),
  )
  expect(actions).toMatchObject(['queue', 'steer', 'steer', 'queue'].map((action) => ({ action })))
})

test('follow-ups are edited in place of the draft', () => {
  // Only the second follow-up has an image, so the attachments show which of the two is in the
  // field.
  const props = { queuedTurns: [queued('a', 'One'), { ...queued('b', 'Two'), attachments: [image] }] }
  const editing = tell(
    written('Draft'),
    [Msg.StartedEditingQueued({ id: 'a' }), Msg.UpdatedPrompt({ value: 'One more' }), Msg.StartedEditingLatestQueued()],
    props,
  )
  // Going from one follow-up to another saves the first with its changes, without sending it.
  expect(editing.events.at(-1)).toMatchObject({ _tag: 'SavedQueuedEdit', id: 'a', prompt: 'One more', sendNow: false })
  expect(editing.model).toMatchObject({ prompt: 'Two', attachments: [image] })
  // The latest follow-up is already being edited, so asking for it again must not put "Two" back
  // over "Three".
  const again = tell(editing.model, [Msg.UpdatedPrompt({ value: 'Three' }), Msg.StartedEditingLatestQueued()], props)
  expect(again.model.prompt).toBe('Three')
  // The draft set aside at the first edit outlives the move from "a" to "b". Escape brings it back
  // and takes the image of "b" out of the field.
  expect(tell(editing.model, [Msg.PressedEscape()], props).model).toMatchObject({ prompt: 'Draft', attachments: [] })

  const typed = Msg.UpdatedPrompt({ value: '/clear' })
  // In a follow-up "/clear" is text like any other: it is saved, not carried out. `otherWay` here
  // means that it is to be sent at once.
  const saved = tell(editing.model, [typed, Msg.RequestedSubmit({ otherWay: true })], props)
  expect(saved.events.at(0)).toMatchObject({ _tag: 'SavedQueuedEdit', id: 'b', prompt: '/clear', sendNow: true })
  expect(saved.model).toMatchObject({ prompt: 'Draft', editing: null })

  // From another conversation, it can only be saved.
  const elsewhere = tell(editing.model, [typed, Msg.RequestedSubmit({ otherWay: true })], { sessionId: 'other' })
  expect(elsewhere.events.at(0)).toMatchObject({ _tag: 'SavedQueuedEdit', id: 'b', sendNow: false })
  // A refused edit goes before the draft with an empty line between them, so neither text is lost.
  expect(tell(elsewhere.model, [Msg.ReturnedDraft({ draft: null })]).model.prompt).toBe('/clear\n\nDraft')

  // The follow-up was sent while it was edited.
  const late = tell(editing.model, [typed, submit])
  expect(late.events).toMatchObject([{ _tag: 'Submitted', prompt: '/clear', attachments: [image] }])
  expect(late.model.prompt).toBe('Draft')
})

/**
 * The first model is disabled, so naming it must not choose it.
 */
const models = [
  { id: 'a/one', label: 'One', provider: 'A', disabled: true },
  { id: 'b/gemini', label: 'Gemini', provider: 'B' },
]

// Each row has the prompt, the event it leads to and the text left in the field. Case does not
// matter in a command's name or a model's: "GEM" finds "Gemini". Arguments keep their case and
// line breaks. "one" names a disabled model, so the words go to the page as a command instead of
// changing the model. "/planx" only begins like a command and is sent as text.
test.each<[string, object, string]>([
  ['/clear', { _tag: 'ExecutedSlashCommand', command: 'clear', args: '' }, ''],
  ['/Side why?\nTell me', { _tag: 'ExecutedSlashCommand', command: 'side', args: 'why?\nTell me' }, ''],
  ['/model GEM', { _tag: 'ChangedModel', model: 'b/gemini' }, ''],
  ['/model one', { _tag: 'ExecutedSlashCommand', command: 'model', args: 'one' }, ''],
  ['/plan fix it', { _tag: 'Submitted', prompt: '/plan fix it' }, ''],
  ['/planx', { _tag: 'Submitted', prompt: '/planx' }, ''],
  // What it means may be attached.
  ['/remember', { _tag: 'Submitted', prompt: '/remember' }, ''],
])('%s is carried out or sent', (prompt, event, left) => {
  const { model, events } = tell(written(prompt), [submit], { models })
  expect(events).toMatchObject([event])
  expect(model.prompt).toBe(left)
})

test('a command that needs more words waits for them', () => {
  for (const command of ['/plan', '/btw']) {
    // The added space leaves the field ready for the missing words, and nothing is sent yet.
    expect(tell(written(command), [submit])).toMatchObject({ model: { prompt: `${command} ` }, events: [] })
  }
  // A command picked at the end of a text moves to its front, with the words after it. The popover
  // is marked as dismissed for exactly this new text, so it does not open again over it.
  const picked = tell(written('fix it /plan'), [Msg.PickedMentionIndex()])
  expect(picked.model).toMatchObject({ prompt: '/plan fix it', mentionDismissedForPrompt: '/plan fix it' })
  // This command needs no more words, so picking it carries it out at once under its full name.
  expect(tell(written('/compa'), [Msg.PickedMentionIndex()]).events).toMatchObject([{ command: 'compact' }])

  const agy = { id: 'antigravity', label: '@agy', detail: '', mention: '@agy', slashCommand: 'agy' } as const
  const delegated = tell(written('/dele'), [Msg.PickedMentionIndex()], { externalDelegates: [agy] })
  expect(delegated.model.prompt).toBe('/delegate agy ')
})

test.each([
  ['/inf', true],
  ['/infer', false],
  ['/Comp', true],
  ['/context', false],
  ['/ask', false],
  ['/tbench', true],
  ['/tbench verify', false],
])('Enter completes %s: %s', (prompt, picks) => {
  // Without a popover the result would be undefined, which `toBe(false)` rejects. So the rows with
  // false also demand an open popover, one in which Enter does not pick.
  expect(openPopover(written(prompt), {})?.enterPicks).toBe(picks)
})

test('a mention becomes a chip in the place of its word', () => {
  const props = { models, textareaTestId: 'field' }
  const { model, events } = tell(written('ask @gem'), [Msg.PickedMentionIndex()], props)
  expect(events).toMatchObject([{ args: { editor: 'field', from: 4, to: 8, chip: { label: 'Gemini' } } }])
  // No editor runs here to take the word out and report the new text, so the test writes "ask "
  // itself. The chip in the model then decides which model the prompt goes to.
  const sent = tell({ ...model, prompt: 'ask ' }, [submit], props)
  expect(sent.events).toMatchObject([{ prompt: 'ask', model: 'b/gemini', chips: [{ kind: 'model' }] }])
})

test('the highlight goes round, and Escape closes the popover for this word', () => {
  const props = { models: [...models, { id: 'c', label: 'C', provider: 'C' }] }
  // Up from the first entry lands on 1, and down from there on 0. The list thus has two entries,
  // although three models are given, one of them disabled.
  const up = tell(written('@model'), [Msg.MovedMentionHighlight({ delta: -1 })], props)
  expect(up.model.mentionIndex).toBe(1)
  expect(tell(up.model, [Msg.MovedMentionHighlight({ delta: 1 })], props).model.mentionIndex).toBe(0)

  const closed = tell(written('see @ge'), [Msg.PressedEscape(), Msg.UpdatedPrompt({ value: 'see @gem' })], props)
  expect(tell(closed.model, [Msg.PickedMentionIndex()], props).model).toBe(closed.model)
  const next = tell(closed.model, [Msg.UpdatedPrompt({ value: 'see @gem @gem' }), Msg.PickedMentionIndex()], props)
  expect(next.model.chips).toHaveLength(1)
})

test('earlier prompts come back one after another, unless something is written', () => {
  const promptHistory = ['a', 'b', 'c'].map((prompt) => ({ id: prompt, prompt, chips: [] }))
  const [back, forward] = (['backward', 'forward'] as const).map((direction) => Msg.SteppedHistory({ direction }))
  // Each step starts from the model the last one left, and the result lists the prompt after every
  // step.
  const walk = (model: ComposerModel, ...steps: ComposerMsg[]) =>
    steps.map((step) => {
      model = tell(model, [step], { promptHistory }).model
      return model.prompt
    })
  // The fourth step back finds nothing before "a" and stays there. Forward goes over "b" and "c"
  // and ends in the empty field where the walk began.
  expect(walk(written(''), back!, back!, back!, back!, forward!, forward!, forward!)).toEqual([
    ...['c', 'b', 'a', 'a', 'b', 'c', ''],
  ])
  expect(walk(written('Hi'), back!)).toEqual(['Hi'])
  // A chip alone counts as something written, so history must not replace it.
  expect(tell(written('', { chips: [chip] }), [back!], { promptHistory }).model.chips).toEqual([chip])
  // Changing a recalled prompt makes it the person's own text: from "c2" neither direction moves
  // on.
  expect(walk(written(''), back!, Msg.UpdatedPrompt({ value: 'c2' }), back!, forward!)).toEqual(['c', 'c2', 'c2', 'c2'])
})

test('a walk through a long conversation goes on when its earlier messages have come', () => {
  const back = Msg.SteppedHistory({ direction: 'backward' })
  const entry = (prompt: string) => ({ id: prompt, prompt, chips: [] })
  // The first step shows "b", the oldest entry there is. The second finds none before it, but
  // `earlierHistory` says that there are more, so the composer asks for them and remembers "m9" as
  // what it waits for.
  const asked = tell(written(''), [back, back], { promptHistory: [entry('b')], earlierHistory: 'm9' })
  expect(asked).toMatchObject({
    model: { prompt: 'b', awaitedHistory: 'm9' },
    events: [{ _tag: 'RequestedEarlierHistory' }],
  })
  const come = { promptHistory: [entry('a'), entry('b')] }
  // "b" was at index 0 and is now at 1, since "a" came in before it. The walk goes on from the
  // entry shown, not from its old index, and no longer waits.
  expect(tell(asked.model, [back], come).model).toMatchObject({ prompt: 'a', awaitedHistory: '' })
  // Text changed during the wait ends the walk, as it does in a short history.
  expect(tell(asked.model, [Msg.UpdatedPrompt({ value: 'b2' }), back], come).model.prompt).toBe('b2')
})

test('files are read beside each other, and a prompt waits for all of them', () => {
  // The files differ only in name and have no MIME type, so the ending is what tells an image from
  // a document.
  const files = (...names: string[]) => Msg.ChoseFiles({ files: names.map((name) => new File(['x'], name)) })
  const reading = tell(written('Hi'), [files('a.png', 'a.txt'), files('b.png')])
  // One choice of two kinds starts a run for each kind. The second choice starts its own run and
  // does not join the first.
  expect(reading.events).toMatchObject([
    { run: 'vx-composer/ProcessImages', args: { files: [{ name: 'a.png' }] } },
    { run: 'vx-composer/ProcessDocuments', args: { files: [{ name: 'a.txt' }] } },
    { run: 'vx-composer/FocusEditor' },
    { run: 'vx-composer/ProcessImages' },
    { run: 'vx-composer/FocusEditor' },
  ])
  const images = Msg.CompletedProcessImages({ attachments: [image], error: null })
  const documents = Msg.CompletedProcessDocuments({ attachments: [], error: 'Empty.' })
  // Whoever opens the settings meanwhile finds them when they come back.
  expect(tell(reading.model, [Msg.Appeared()]).events).toMatchObject([
    { run: 'vx-composer/ProcessImages', args: { files: [{ name: 'a.png' }] } },
    { run: 'vx-composer/ProcessImages', args: { files: [{ name: 'b.png' }] } },
    { run: 'vx-composer/ProcessDocuments' },
  ])
  // Two image runs were started and one has finished, so the submit is still held back, although
  // the documents are done. Their error is shown without discarding the text.
  const early = tell(reading.model, [images, documents, submit])
  expect(early).toMatchObject({ model: { prompt: 'Hi', attachmentError: 'Empty.' }, events: [] })
  // The second completion ends the wait, and the prompt takes the images of both runs along.
  expect(tell(early.model, [images, submit]).events).toMatchObject([{ _tag: 'Submitted', attachments: [image, image] }])

  // Where images are not accepted they are turned away before a run starts, so nothing is left to
  // wait for.
  const blind = tell(written(''), [files('a.png')], { attachDisabledReason: 'Text only.' })
  expect(blind).toMatchObject({ model: { attachmentError: 'Text only.', imagesInWork: [] }, events: [] })
  // A later error is added to the reason already shown and does not replace it.
  const besides = tell(blind.model, [documents], { attachDisabledReason: 'Text only.' })
  expect(besides.model.attachmentError).toBe('Text only. Empty.')
})

test('a prompt waits for the page that is being read, and no other prompt gets it', () => {
  const url = 'https://a.b'
  const read = Msg.CompletedIngestUrl({ url, chip, error: null })
  const reading = tell(written('See https://a.b'), [Msg.ClickedIngestUrl({ url })])
  expect(tell(reading.model, [read]).model.chips).toEqual([chip])
  // While the page is being read a submit returns the same model object, so it changes nothing at
  // all.
  expect(tell(reading.model, [submit]).model).toBe(reading.model)
  // A command is carried out even during the reading. It also ends the wait for the page, so the
  // result that comes afterwards finds no draft to join.
  const cleared = [Msg.UpdatedPrompt({ value: '/clear' }), submit, read]
  expect(tell(reading.model, cleared).model.chips).toEqual([])
})

test('long texts become files, up to twenty', () => {
  // The notice names a keyboard shortcut that depends on the platform, so the test fixes one. The
  // real navigator comes back even when an expectation fails.
  vi.stubGlobal('navigator', { platform: 'Win32' })
  onTestFinished(() => void vi.unstubAllGlobals())
  // "é" takes two bytes in UTF-8: 20,000 of them are 40,000 bytes, which divided by 1024 gives the
  // 39 KB of the notice. Counting characters would give about 20.
  const paste = Msg.HandledLargePaste({ text: 'é'.repeat(20_000) })
  const { model } = tell(written('Hi'), [paste, paste])
  expect(model.fileAttachments.map(({ name }) => name)).toEqual(['pasted-text-1.txt', 'pasted-text-2.txt'])
  expect(model.pasteNotice).toBe('Pasted 39 KB converted to pasted-text-2.txt (Ctrl+Shift+V pastes inline)')
  // The limit counts entries, so the same file twenty times over fills it.
  const full = written('', { fileAttachments: Array(20).fill(model.fileAttachments[0]) })
  expect(tell(full, [paste]).model.attachmentError).toBe('Maximum 20 files attached.')
})

test('other parts of the page hand over texts, images and references', () => {
  const prefill = (text: string, append: boolean) => Msg.AppliedExternalPrefill({ text, append })
  // The spaces where the two texts meet shrink to one, and those at the end go.
  expect(tell(written('One  '), [prefill(' two ', true)]).model.prompt).toBe('One two')
  expect(tell(written('One'), [prefill('Two', false)]).model.prompt).toBe('Two')

  const images = [1, 2, 3, 4, 5].map((id) => ({ ...image, id: String(id) }))
  const received = tell(written(''), [Msg.ReceivedExternalAttachments({ attachments: images, replace: false })])
  // Four images are the most a draft takes: of the five handed over, the last gets no place.
  expect(received.model.attachments).toHaveLength(4)

  const comment = { id: 'r', path: 'a.ts', startLine: 3, endLine: 5, side: 'new' as const, comment: 'Why? ' }
  const cited = tell(written(''), [
    Msg.AddedDiffReviewChip({ comment }),
    Msg.ReceivedPreviewChip({ pick: { id: 'p', kind: 'region', label: 'Area', url: 'https://a.b', image } }),
    Msg.ReceivedCitation({ messageId: 'm', text: ' a\n b ' }),
  ])
  expect(cited.model.chips).toMatchObject([
    { label: 'a.ts:L3-L5', meta: { promptBlock: '[Diff Review a.ts:L3-L5] (new) Why?' } },
    { kind: 'preview-region', meta: { attachmentId: 'i' } },
    { label: '“a b”', refId: 'm', meta: { citationText: 'a\n b' } },
  ])
  // The preview chip points to its picture by `attachmentId`, so taking out the chip takes the
  // picture along.
  expect(tell(cited.model, [Msg.RemovedChip({ id: 'p' })]).model.attachments).toEqual([])
})

test('the page tells what is written in the conversation that is shown, and what was found there', () => {
  const half = { ...nothingWritten, prompt: 'Half', attachments: [image] }
  const go = (model: ComposerModel, props: ComposerProps) => tell(model, [Msg.ChangedChat()], props)
  // The run notes the conversation it was started in, here the one with an empty id.
  const imagesInWork = [{ chatId: '', files: [] }]
  // The half-written draft of conversation "a" takes the place of the text that belonged to the
  // new chat.
  const begun = go(written('For the new chat', { imagesInWork }), { chatGen: 1, sessionId: 'a', begun: half })
  expect(begun.model).toMatchObject(half)

  // It was being read when the person left.
  const read = Msg.CompletedProcessImages({ attachments: [{ ...image, id: 'j' }], error: null })
  // The image goes out in an event for the conversation it was chosen in, and the draft now shown
  // stays as it is.
  expect(tell(begun.model, [read])).toMatchObject({
    model: half,
    events: [{ _tag: 'ReadForOther', sessionId: '', attachments: [{ id: 'j' }] }],
  })

  // The conversation is the same as before, but its stored draft arrives only after the person has
  // begun to type. The stored text goes first, then an empty line and the new thought.
  const typed = { ...begun.model, prompt: 'a thought' }
  const found = { chatGen: 1, sessionId: 'a', found: { ...half, prompt: 'First' } }
  const joined = go(typed, found).model
  expect(joined).toMatchObject({ prompt: 'First\n\na thought', attachments: [image] })
  // Hearing of the same found draft again must not join it twice, or "First" would stand there two
  // times.
  expect(go(joined, found).model.prompt).toBe(joined.prompt)
})

test('the page hears of a prompt that is sent before it hears of the empty draft, and of a cleared one first', () => {
  const toldBy = (prompt: string) =>
    update(VXComposer, written(prompt), submit, {}).asked.map((asked) => ('event' in asked ? asked.event : asked))
  // Matching arrays also compares their lengths, so each submit asks for exactly these two things
  // in this order.
  expect([toldBy('Hi'), toldBy('/clear')]).toMatchObject([
    [{ _tag: 'Submitted' }, { _tag: 'ChangedDraft' }],
    [{ _tag: 'ChangedDraft' }, { _tag: 'ExecutedSlashCommand' }],
  ])
})
