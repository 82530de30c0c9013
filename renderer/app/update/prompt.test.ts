/*
 * Follows prompts from the composer to the host and, when refused or taken back, into the composer
 * again. Each case sends messages through tell, which gives the next model and the commands asked
 * for, so no host or account is needed. Later steps usually go on from the model of an earlier
 * one, with flags such as submitting reset by hand where the host would have answered. The cases
 * cover first prompts, running turns, the queue, refusals, the text made of attachments, undo and
 * retry.
 */
import { expect, test } from 'vitest'
import type { FileAttachment } from '#shared/contracts/composer-payload.ts'
import { decodeLocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { ERGO_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { type Draft, nothingWritten } from '../../session/drafts.ts'
import type { AppModel } from '../model/app-model.ts'
import { AppMsg } from '../model/messages.ts'
import { unsentIn } from '../model/unsent.ts'
import { composePromptText, readSentPrompt } from './compose-prompt.ts'
import { atStart, desktop, local, message, namesOf, signedIn, tell, web } from './tell.fixture.ts'

/**
 * Long enough to be taken for an invite: the first prompt below expects it masked wherever it is
 * shown or saved.
 */
const invite = `vxt1_${'a'.repeat(20)}`
const image = { id: 'i', name: 'shot.png', mimeType: 'image/png' as const, data: 'AAAA' }
const document: FileAttachment = {
  id: 'f',
  name: 'a.txt',
  mimeType: 'text/plain',
  sizeBytes: 4,
  category: 'text',
  status: 'ready',
  extractedText: 'Text of the file',
}

/** Without an account, with what a server here tells of its model. */
function withModel(qwen4: object): AppModel {
  // The fields of qwen4 come after the empty server, so a case can replace the server as a whole.
  return {
    ...local,
    localModel: decodeLocalModelSnapshot({ hardware: {}, variants: [], qwen4: { server: {}, ...qwen4 } }),
  }
}

/**
 * With no arguments this is a plain "Hi" from somebody signed in at the desktop. Fields in prompt
 * replace the text and the attachments.
 */
const submit = (model = signedIn, prompt: object = {}, at = desktop) =>
  tell(model, AppMsg.SubmittedRichComposer({ prompt: 'Hi', attachments: [], ...prompt }), at)

test('tasks to practise are asked for once, where their command begins, and a mention joins what is typed', () => {
  const type = (prompt: string, model = local) =>
    namesOf(tell(model, AppMsg.DraftChanged({ draft: { ...nothingWritten, prompt } })))
  // The space after the command is what asks for the tasks. The bare word comes too early, and
  // with a letter behind the space the request is expected to have been made already.
  expect(['/tbench', '/tbench ', '/tbench f'].map((value) => type(value))).toEqual([[], ['FetchPracticeTasks'], []])
  const task = { slug: 'a', suite: 'tb2', suiteLabel: 'TB 2.0' } as const
  // With tasks in the model, the same text that asked before asks for nothing.
  expect(type('/tbench ', tell(local, AppMsg.TBenchCatalogReceived({ tasks: [task] })).model)).toEqual([])
  expect(tell(local, AppMsg.InsertedMentionText({ text: '@claude' })).asked).toEqual([
    ['PrefillComposer', { text: '@claude', append: true }],
    ['FocusComposer', { force: true }],
  ])
})

test('the first prompt makes a conversation, in the project where it was begun', () => {
  // The draft and the sent prompt differ on purpose: the draft must be emptied, while the words
  // come from the message. The project is taken from newChatProjectId, which is used up by this.
  const first = submit({ ...signedIn, newChatProjectId: 'p', draft: 'Hi' }, { prompt: ` Use ${invite} ` })
  expect(first.model).toMatchObject({
    conversationId: 'id-1',
    activeTurnId: 'id-2',
    conversations: [{ id: 'id-1', title: 'Use [REDACTED_CLOUD_INVITE]', workspace: '/p', projectId: 'p' }],
    messages: [
      { id: 'msg-1', role: 'user', text: 'Use [REDACTED_CLOUD_INVITE]' },
      { id: 'msg-2', role: 'assistant', statusPhase: 'Sending', startedAtMs: 1000, streaming: true },
    ],
    submitting: true,
    streaming: true,
    draft: '',
    newChatProjectId: null,
  })
  // The host gets the invite itself, since the command needs it. The account gets the masked
  // words, as text and as title.
  expect(first.asked).toMatchObject([
    ['SubmitAppPrompt', { conversationId: 'id-1', text: `Use ${invite}` }],
    [
      'SaveAppUserMessage',
      { text: 'Use [REDACTED_CLOUD_INVITE]', title: 'Use [REDACTED_CLOUD_INVITE]', projectId: 'p' },
    ],
    ['FollowThread', undefined],
    ['FocusComposer', { force: true }],
  ])

  // Without words the title counts the pictures. Nothing is saved to an account, as there is none.
  const images = submit(local, { prompt: '', attachments: [image, image] })
  expect(images.model.conversations[0]?.title).toBe('2 images')
  expect(namesOf(images)).not.toContain('SaveAppUserMessage')
})

test('the cloud gets the title that the list shows, also of a conversation that began without an account', () => {
  // Finds the save among the commands and reads its title. A file goes along, so a title made from
  // the composed text instead of the typed words would show up.
  const titleOf = (model = signedIn) => {
    const { asked } = submit(model, { fileAttachments: [document] })
    const [, saved] = asked.find(([name]) => name === 'SaveAppUserMessage') ?? []
    return (saved as { title?: string }).title
  }
  const roof = { id: 'c', title: 'Roof', workspace: '', sourceDevice: '', updatedMs: 1 }
  const begun = { conversationId: 'c', conversations: [roof], messages: [message('msg-1', 'user', 'Mend the roof')] }
  expect(titleOf()).toBe('Hi')
  expect(titleOf({ ...signedIn, ...begun })).toBe('Roof')
  // With lastSyncedSeq at 2 the title is left out of the save, so the cloud keeps the one it has.
  expect(titleOf({ ...signedIn, ...begun, lastSyncedSeq: 2 })).toBeUndefined()
})

test('a conversation from the cloud tells the agent here what was said', () => {
  // The ids begin with c, unlike the msg- ids given to what is said here. Three messages make two
  // entries: the second answer has no prompt of its own and gets an empty task.
  const seen = message('c1', 'user', 'One', { attachments: [image] })
  const loaded = [seen, message('c2', 'assistant', 'Two'), message('c3', 'assistant', 'Three')]
  const first = submit({ ...signedIn, conversationId: 'c', messages: loaded })
  const recall = [
    { task: 'One', reply: 'Two', pictures: ['shot.png'] },
    { task: '', reply: 'Three' },
  ]
  expect(first.asked[0]).toMatchObject(['SubmitAppPrompt', { recall }])
  // The turn counts as over, with its messages kept. The agent has now been told of the earlier
  // ones, so the next prompt carries no recall.
  const idle = { ...first.model, submitting: false, streaming: false }
  expect(submit(idle).asked[0]?.[1]).toMatchObject({ conversationId: 'c', recall: undefined })
  // These two came from elsewhere after that, and they alone are recalled.
  const elsewhere = [message('c6', 'user', 'Four'), message('c7', 'assistant', 'Five')]
  const later = submit({ ...idle, messages: [...idle.messages, ...elsewhere] })
  expect(later.asked[0]?.[1]).toMatchObject({ recall: [{ task: 'Four', reply: 'Five' }] })

  // Both have spoken at once. The agent finds out what it knows.
  const recallWith = (streaming: boolean) => {
    // Messages said here now stand behind foreign ones, so the order no longer shows what the
    // agent knows. All finished pairs are expected in the recall, its own included.
    const own = [message('msg-1', 'user', 'Hi'), message('msg-2', 'assistant', 'Hello')]
    const messages = [...loaded, elsewhere[0]!, { ...elsewhere[1]!, streaming }, ...own]
    return submit({ ...idle, messages }).asked[0]?.[1]
  }
  const [four, own] = [
    { task: 'Four', reply: 'Five' },
    { task: 'Hi', reply: 'Hello' },
  ]
  expect(recallWith(false)).toMatchObject({ recall: [...recall, four, own] })
  // While the answer "Five" is still being written, its pair is left out: three entries instead of
  // four.
  expect(recallWith(true)).toMatchObject({ recall: [...recall, own] })
})

test('while a turn runs, a prompt goes into it or waits', () => {
  // As if the host had accepted the prompt: the turn runs on, but the submission is over. With
  // submitting still set, the next prompt would be refused.
  const running = { ...submit().model, submitting: false }
  const reply = message('msg-2', 'assistant', 'So far', { rawText: 'So far and', streaming: true })
  // The last message is replaced by a half-written answer. The new prompt and its empty answer are
  // put behind it, and both answers go on streaming, which gives four messages.
  const steered = submit({ ...running, messages: running.messages.with(-1, reply) }, { attachments: [image] })
  expect(steered.model.messages.map(({ text, streaming }) => [text, streaming])).toEqual([
    ['Hi', false],
    ['So far', true],
    ['Hi', false],
    ['', true],
  ])
  expect(steered.asked[0]).toMatchObject(['SubmitAppPrompt', { delivery: 'steer', attachments: [image] }])
  expect(namesOf(steered)).toEqual(['SubmitAppPrompt', 'NotePartlyHere', 'FollowThread', 'FocusComposer'])

  // Queued, the prompt asks for nothing but the focus. It waits in the model with its conversation
  // and its file.
  const queued = submit(running, { prompt: 'Later', action: 'queue', fileAttachments: [document] })
  expect(namesOf(queued)).toEqual(['FocusComposer'])
  expect(queued.model.queuedFollowUps).toMatchObject([{ id: 'q-id-1', conversationId: 'id-1', text: 'Later' }])
  // The turn itself waits for an answer.
  const answered = submit({ ...running, chatStates: { 'id-1': 'waiting' } }, { prompt: 'Postgres', action: 'queue' })
  // Queueing the answer would block the turn, which waits for just that; so it is sent into the
  // turn although the action says queue.
  expect(answered.asked[0]).toMatchObject(['SubmitAppPrompt', { text: 'Postgres', delivery: 'steer' }])

  const sendNow = (model: typeof running) => tell(model, AppMsg.RequestedSendQueuedNow({ id: 'q-id-1' }))
  // What is being typed meanwhile must survive the sending of a queued prompt.
  const sent = sendNow({ ...queued.model, draft: 'Something else' })
  expect(sent.model).toMatchObject({ queuedFollowUps: [], draft: 'Something else' })
  // The file's text is joined to the prompt when it is sent, not when it is queued.
  expect(sent.asked[0]).toMatchObject([
    'SubmitAppPrompt',
    { text: 'Later\n\n[Attached file: a.txt]\nText of the file', fileAttachments: [document] },
  ])
  // While another prompt is being submitted, the queued one stays where it is and isn't lost.
  expect(sendNow({ ...queued.model, submitting: true }).model.queuedFollowUps).toHaveLength(1)
})

test('an edited follow-up keeps what it has, and goes when nothing is left', () => {
  const queued = { id: 'q', conversationId: '', text: 'Look', attachments: [image], createdAtMs: 1 }
  const model = { ...signedIn, queuedFollowUps: [queued] }
  // A field that the edit doesn't mention keeps its value. An empty text with the picture left is
  // still a prompt; an empty text with an empty list of attachments removes it.
  const save = (edit: object) => tell(model, AppMsg.SavedQueuedEdit({ id: 'q', text: '', ...edit }))
  expect(save({}).model.queuedFollowUps).toEqual([{ ...queued, text: '' }])
  expect(save({ attachments: [] }).model.queuedFollowUps).toEqual([])
  expect(namesOf(save({ sendNow: true }))).toContain('SubmitAppPrompt')
  // This follow-up is no longer in the queue. The edited words can't be saved there, so they go
  // back to the composer.
  expect(namesOf(save({ id: 'sent', text: 'Look' }))).toEqual(['ReturnSubmittedDraft'])
})

test.each(['saved', 'cancelled'])(
  'a follow-up waits while it is edited, and the queue goes on once that is %s',
  (how) => {
    // Reports the end of the turn in conversation id-1, by default as finished.
    const ended = (model: AppModel, ending = 'finished') =>
      tell(model, AppMsg.WorkerEvent({ event: { kind: 'ended', ending, text: '', conversationId: 'id-1' }, at: 2 }))
    const running = { ...submit().model, submitting: false }
    const queue = (model: AppModel, prompt: string) => submit(model, { prompt, action: 'queue' }).model
    const first = queue(running, 'Delete the invoices')
    // The first follow-up gets the fixed id q, so that the edit below can name it. A second one is
    // put behind it to show that just one is sent at a time.
    const queued = queue(
      { ...first, queuedFollowUps: first.queuedFollowUps.map((one) => ({ ...one, id: 'q' })) },
      'Then rest',
    )
    // The composer tells with each draft which follow-up is being edited; null means that the edit
    // is over.
    const write = (model: AppModel, editing: AppModel['editing']) =>
      tell(model, AppMsg.DraftChanged({ draft: { ...nothingWritten, editing } }))
    const editing = { id: 'q', sessionId: 'id-1', before: nothingWritten }
    const edited = write(queued, editing).model
    // An edit that changed nothing yet must not be listed as unsent words.
    expect(unsentIn(edited).some((unsent) => 'isEdited' in unsent)).toBe(false)

    // Leaving the conversation and writing elsewhere with no edit open doesn't end the edit of q.
    // The turn ends in the background, and the follow-up still has to wait.
    const elsewhere = tell(edited, AppMsg.SelectedConversation({ id: 'other' })).model
    const typed = write(elsewhere, null).model
    expect(namesOf(ended(typed))).not.toContain('SubmitAppPrompt')
    const back = write(tell(ended(typed).model, AppMsg.SelectedConversation({ id: 'id-1' })).model, editing).model
    // Both ways lead to the same state: the turn is over and two follow-ups wait, whether the
    // person stayed or went away and came back.
    for (const model of [ended(edited).model, back]) {
      expect([model.streaming, model.queuedFollowUps.length]).toEqual([false, 2])
      const words = how === 'saved' ? 'Delete the invoices of 2019 only' : 'Delete the invoices'
      const settled = how === 'saved' ? tell(model, AppMsg.SavedQueuedEdit({ id: 'q', text: words })).model : model
      // The end of the edit sets the queue going. Saved, the new words are sent; cancelled, the
      // old ones. The second follow-up waits for that turn.
      const sent = write(settled, null)
      expect(sent.asked[0]).toMatchObject(['SubmitAppPrompt', { conversationId: 'id-1', text: words }])
      expect(sent.model.queuedFollowUps).toMatchObject([{ text: 'Then rest' }])
    }
    // After an interrupted turn the queue stays put, even when the edit ends.
    expect(namesOf(write(ended(edited, 'interrupted').model, null))).toEqual([])
    // Passing from one edit straight to another isn't an end of editing, so nothing is sent.
    expect(namesOf(write(ended(edited).model, { ...editing, id: 'another' }))).toEqual([])
  },
)

// Each row has a prompt, where it is sent from, the model and the expected reason. Null means that
// no reason is checked, for a prompt sent while another is on its way or before the app is ready.
test.each([
  ['/claude fix it', desktop, signedIn, 'Only Agent Tavik is enabled.'],
  ['/infer list', web, signedIn, 'Cloud GPU E2EE tunnel commands (/infer) are only available in Vantrel Desktop.'],
  ['/tbench', web, signedIn, 'Terminal-Bench container practice (/tbench) is only available in Vantrel Desktop.'],
  ['/rsi status', desktop, { ...local, streaming: true }, 'Improvement loops run in the cloud. Log in first.'],
  ['/remember Use metres', desktop, withModel({ server: { takesTools: false } }), /^This model can't remember/],
  ['/remember Use metres', desktop, withModel({ effectiveContextTokens: 16_384 }), /^This model can't remember/],
  ['Hi', desktop, { ...local, streaming: true, selectedModel: 'google/x' }, /^Log in for cloud models/],
  ['Hi', desktop, { ...signedIn, submitting: true }, null],
  ['Hi', desktop, atStart, null],
])('a refused prompt comes back: %s %#', (prompt, at, model, reason) => {
  const refused = submit(model, { prompt }, at)
  // One command and no messages: a refused prompt leaves no trace in the transcript and reaches no
  // host.
  expect(namesOf(refused)).toEqual(['ReturnSubmittedDraft'])
  expect(refused.model.messages).toEqual([])
  if (reason) expect(refused.model.attachmentError).toMatch(reason)
})

test('what is to be remembered goes to every model that can do so', () => {
  const remember = (model: AppModel) => namesOf(submit(model, { prompt: '/remember Use metres' }))
  // The second server can't take tools either, but it is marked as elsewhere, and there the prompt
  // goes through.
  for (const qwen4 of [{}, { isElsewhere: true, server: { takesTools: false } }])
    expect(remember(withModel(qwen4))).toContain('SubmitAppPrompt')
  // The small context belongs to the local model. It must not count when a cloud model is selected
  // by somebody signed in.
  const small = { ...withModel({ effectiveContextTokens: 4096 }), ...signedIn, selectedModel: 'google/x' }
  expect(remember(small)).toContain('SubmitAppPrompt')
})

test('whoever is mentioned helps, if switched on', () => {
  // The commands are compared as JSON, where a line break is written as a backslash and n; the
  // patterns escape that once more.
  const send = (prompt: string) => JSON.stringify(submit({ ...signedIn, delegates: ['antigravity'] }, { prompt }).asked)
  expect(send('@agy mend it')).toMatch(/"<delegation_hint>[^<]*antigravity[^<]*<\/delegation_hint>\\n\\n@agy mend it"/)
  expect(send('/agy mend it')).toMatch(/"<delegation_hint>[^<]*antigravity[^<]*<\/delegation_hint>\\n\\n\/agy mend it"/)
  // Claude isn't among the delegates, so the mention stays plain text without a hint.
  expect(send('Ask @claude to mend it')).toContain('"Ask @claude to mend it"')
})

test('commands of the page are no prompts', () => {
  // Capitals make no difference to the command, and no message is added.
  expect(submit(signedIn, { prompt: '/MODEL' }).model).toMatchObject({ modelPickerOpen: true, messages: [] })
  // The picker is part of the composer, which the settings hide.
  const picking = tell({ ...signedIn, settingsOpen: true }, AppMsg.OpenedModelPicker())
  expect(picking.model).toMatchObject({ modelPickerOpen: true, settingsOpen: false })
  expect(submit(signedIn, { prompt: '/settings' }).model).toMatchObject({ settingsOpen: true, messages: [] })
  const tbench = submit(signedIn, { prompt: '/tbench list git' })
  // The command is handed over as typed, and its answer stands in the transcript with the filter
  // taken from it.
  expect(tbench.asked[0]).toMatchObject(['RunTBenchSlash', { commandText: '/tbench list git' }])
  expect(tbench.model.messages.at(-1)).toMatchObject({ statusDetail: 'Filter: git' })
})

test('a prompt that the host refuses comes back, and stays in sight in the background', () => {
  const { model } = submit()
  const { messages, conversationId } = model
  // The host's refusal, applied to whichever model is given, so the same answer can be tried in
  // front and in the background.
  const ack = (on: typeof model) => tell(on, AppMsg.SubmitAck({ accepted: false, conversationId }))
  const gone = { submitting: false, streaming: false, activeTurnId: '' }
  const refused = ack(model)
  // In the shown conversation both messages go and the words are kept in found, from where they
  // can return to the composer.
  expect(refused.model).toMatchObject({ ...gone, messages: [], found: { prompt: 'Hi' }, sentPrompts: [] })
  // The account has it, and waits for an answer.
  const end = ['SaveAppAssistantTurn', { conversationId, turnId: model.activeTurnId, ending: 'interrupted' }]
  expect(refused.asked[0]).toMatchObject(end)
  const thread = { conversationId, activeTurnId: 't', submitting: true, streaming: true, cwd: '', lastSyncedSeq: 0 }
  const elsewhere = {
    ...signedIn,
    conversationId: 'other',
    backgroundThreads: { [conversationId]: { ...thread, messages } },
  }
  // In the background the prompt's message stays and just the empty answer goes, because the
  // composer in view belongs to another conversation.
  const left = ack(elsewhere).model.backgroundThreads[conversationId]
  expect(left).toMatchObject({ ...gone, messages: [{ role: 'user' }] })

  // The turn that it was said into goes on.
  const running = { submitting: false, streaming: true, activeTurnId: 'id-2', messages: [{}, { id: 'msg-2' }] }
  // The second prompt went into a running turn. Its refusal removes its own two messages, while
  // the first pair, the turn id and the streaming stay. The account isn't told of an end, since
  // the turn has none yet.
  const steered = ack(submit({ ...model, submitting: false }).model)
  expect(steered.model).toMatchObject(running)
  expect(namesOf(steered)).not.toContain('SaveAppAssistantTurn')
})

test('a chat whose first prompt is refused is a new one again', () => {
  const { model } = submit(local)
  const { conversationId, messages } = model
  const ack = (on: typeof model) => tell(on, AppMsg.SubmitAck({ accepted: false, conversationId }))
  // With its one prompt gone the chat has nothing left, so its id and its entry in the list go
  // too.
  const anew = { conversationId: '', conversations: [], sentPrompts: [] }
  const refused = ack(model)
  expect(refused.model).toMatchObject({ ...anew, streaming: false, messages: [], found: { prompt: 'Hi' } })
  expect(refused.asked[0]).toEqual(['SetAppConversation', { conversationId: '' }])

  const thread = { conversationId, activeTurnId: 't', submitting: true, streaming: true, cwd: '', lastSyncedSeq: 0 }
  // The person has already begun another new chat. The refused words must not appear there as
  // found, so they are stored as an unsent draft without a conversation.
  const left = ack({
    ...model,
    conversationId: '',
    messages: [],
    backgroundThreads: { [conversationId]: { ...thread, messages } },
  })
  expect(left.model).toMatchObject({ ...anew, found: null, backgroundThreads: {} })
  expect(left.asked).toMatchObject([['StoreUnsent', { state: 'draft', conversationId: '', text: 'Hi' }]])
})

test('documents and references follow the prompt, once', () => {
  const chip = { id: 'c', kind: 'file' as const, label: ' src ', detail: '' }
  const web = { ...chip, kind: 'citation' as const, meta: { source: 'web-reader', text: 'News' } }
  const failed = { ...document, status: 'error' as const }
  const chat = { ...chip, kind: 'thread' as const, label: 'Fence', detail: 'Conversation thread', refId: 'c1' }
  // The id of the thread is added to the detail, so that the agent can tell which conversation is
  // meant.
  expect(composePromptText({ text: 'Look', chips: [chat] })).toBe('Look\n\n[Context: Fence]\nConversation thread c1')
  // The failed file is expected to be left out, files stand before references, and spaces around
  // the text and the label are trimmed. Text read from the web is set between marks of its own.
  const parts = { text: ' Look ', fileAttachments: [document, failed], chips: [chip, web] }
  const text = composePromptText(parts)
  expect(text).toMatch(/^Look\n\n\[Attached file: a.txt\]\nText of the file\n\n\[Context: src\]\n\n<untrusted_web/)
  // Composing again with a text that already has the file's part adds nothing, so a prompt may
  // pass through here twice.
  expect(composePromptText({ text, fileAttachments: [document] })).toBe(text)

  // The host adds the text of a PDF.
  const pdf = { ...document, name: 'a.pdf', mimeType: 'application/pdf', extractedText: undefined, truncated: true }
  expect(composePromptText({ text: '', fileAttachments: [pdf] })).toBe('[Attached file: a.pdf (application/pdf)]')

  // Two files of 50,000 characters exceed what fits. The first is cut and marked, the second keeps
  // its heading with a note, and the whole stays below 48,200.
  const large = { ...document, extractedText: 'x'.repeat(50_000) }
  const limited = composePromptText({ text: '', fileAttachments: [large, { ...large, name: 'b.txt' }] })
  expect(limited.length).toBeLessThan(48_200)
  expect(limited).toMatch(/x\n\[Truncated\]\n\n\[Attached file: b.txt \(text\/plain\)\]\n\[Omitted/)
})

test('a prompt that is taken back is whole again, also when only its text was kept', () => {
  const chips = [{ id: 'c', kind: 'thread' as const, label: 'Fence', refId: 'c1' }]
  const text = composePromptText({ text: 'Read', fileAttachments: [document], chips })
  // The message has nothing but its text, without lists of files or references; these have to be
  // read out of the text.
  const undone = AppMsg.SettledUndoTurn({ conversationId: 'c', prompt: message('a', 'user', text), error: null })
  const [[name, given] = []] = tell({ ...signedIn, conversationId: 'c' }, undone).asked
  expect(name).toBe('ReturnSubmittedDraft')
  const { prompt, ...parts } = (given as { prompt: Draft }).prompt
  // Composing the returned parts must give the very text that was sent, which shows that nothing
  // was lost or doubled.
  expect([prompt, composePromptText({ text: prompt, ...parts })]).toEqual(['Read', text])
  expect(tell({ ...signedIn, conversationId: 'elsewhere' }, undone).asked).toEqual([])
  // The host has words of the program's for a picture alone.
  const alone = message('a', 'user', 'Analyze the attached image.', { attachments: [image] })
  // Those words weren't typed by anybody, so the prompt comes back empty with its picture.
  expect(readSentPrompt(alone)).toMatchObject({ prompt: '', attachments: [image] })
})

test('who takes a turn back hears what stays', () => {
  const [prompt, answer] = [message('a', 'user', 'Push it'), message('b', 'assistant', 'Done')]
  const shown = { ...local, conversationId: 'c', cwd: '/p', messages: [prompt, answer] }
  // The first name hides U+202E, which turns the direction of the text after it; the notice must
  // not contain it. The second file lies outside the working folder /p and is told by its name
  // alone.
  const skippedFiles = ['/p/lib/\u202ea.ts', '/q/b.ts']
  const settled = { conversationId: 'c', prompt, error: null, skippedFiles, commands: ['git push'] }
  expect(tell(shown, AppMsg.SettledUndoTurn(settled)).model.toastNotice).toBe(
    'Not undone: lib/a.ts, b.ts. Perhaps not undone in full: git push',
  )
})

test('the message field has the prompt that was taken back last, until that is put back or somebody changes it', () => {
  // The second prompt has a scan and no words, so a field without text may still hold something
  // that was taken back.
  const scan = { ...document, name: 'bird.pdf' }
  const [first, second] = [
    { text: 'Look', fileAttachments: [document] },
    { text: '', fileAttachments: [scan] },
  ]
  const page = { ...image, name: 'bird-page-1.jpg' }
  const said = [
    message('a', 'user', composePromptText(first)),
    message('b', 'assistant', 'Yes'),
    message('c', 'user', composePromptText(second), { attachments: [page] }),
    message('d', 'assistant', 'A bird'),
  ]
  /** Also does what the composer is asked to. */
  const hear = (model: AppModel, event: AppMsg) => {
    const next = tell(model, event)
    const [, given] = next.asked.find(([name]) => name === 'ReturnSubmittedDraft') ?? []
    const { prompt, replace } = (given ?? {}) as { prompt?: Draft; replace?: boolean }
    // Whenever a prompt comes back it must replace the draft, not be added to it.
    expect(replace).toBe(prompt && true)
    return prompt ? write(next.model, prompt) : next.model
  }
  const write = (model: AppModel, draft: Partial<Draft>) =>
    tell(model, AppMsg.DraftChanged({ draft: { ...nothingWritten, ...draft } })).model
  // Stands for the host loading the conversation with its first messages. Fewer than all four
  // means that something was undone and can be put back.
  const load = (model: AppModel, length: number) => {
    const result = { accountId: '', conversationId: 'c', gen: 0, ok: true, messages: said.slice(0, length) }
    const canPutBack = length < said.length
    return hear(
      { ...model, loadingConversationId: 'c' },
      AppMsg.ConversationLoaded({ result: { ...result, canPutBack } }),
    )
  }
  const undo = (model: AppModel) => {
    // The last turn is a prompt and an answer, so its prompt is the last but one: of four messages
    // the one at 2, and then two are loaded.
    const place = model.messages.length - 2
    const settled = { conversationId: 'c', prompt: model.messages[place]!, error: null }
    return load(hear(model, AppMsg.SettledUndoTurn(settled)), place)
  }
  const namesIn = ({ draft, fileAttachments }: AppModel) => [draft, ...fileAttachments.map(({ name }) => name)]

  // The second undo replaces the scan by the first prompt, because the field still holds just what
  // the first undo had put there.
  const once = undo({ ...local, conversationId: 'c', messages: said })
  const twice = undo(once)
  expect([once, twice].map(namesIn)).toEqual([
    ['', 'bird.pdf'],
    ['Look', 'a.txt'],
  ])
  // Each loads one turn more than before, as putting back does. The prompt is in the conversation
  // again, so the field is emptied.
  expect([load(twice, 2), load(once, 4)].map(namesIn)).toEqual([[''], ['']])
  // Now the field holds something the person chose. Neither a further undo nor putting back may
  // touch it.
  const changed = write(once, { fileAttachments: [document] })
  expect([undo(changed), load(changed, 4)].map(namesIn)).toEqual([
    ['', 'a.txt'],
    ['', 'a.txt'],
  ])
})

test('two clicks take back one turn', () => {
  const model = {
    ...local,
    conversationId: 'c',
    messages: [message('a', 'user', 'Hi'), message('b', 'assistant', 'Yes')],
  }
  // The first click marks the conversation as loading, and the second finds that mark and asks for
  // nothing.
  const first = tell(model, AppMsg.RequestedUndoTurn())
  expect(namesOf(first)).toEqual(['UndoTurn'])
  expect(tell(first.model, AppMsg.RequestedUndoTurn()).asked).toEqual([])
  // A refusal must take the mark away, or no turn could be taken back afterwards.
  const refused = { conversationId: 'c', prompt: model.messages[0]!, error: 'A subagent is running.' }
  expect(tell(first.model, AppMsg.SettledUndoTurn(refused)).model).toMatchObject({
    loadingConversationId: '',
    toastNotice: refused.error,
  })
})

test('a failed turn is tried again with all that belonged to its prompt, and the draft stays', () => {
  const text = composePromptText({ text: 'Read', fileAttachments: [document] })
  const prompt = { text, attachments: [image], fileAttachments: [document] }
  // The failed answer stands behind its prompt. A retry uses this pair again, so two messages
  // remain and the error is cleared.
  const messages = [message('a', 'user', text, prompt), message('b', 'assistant', '', { errorText: 'Out of luck' })]
  const again = tell({ ...signedIn, draft: 'Next', messages }, AppMsg.RetriedReply({ messageId: 'b' }))
  expect(again.model.draft).toBe('Next')
  expect(again.model.messages).toMatchObject([{ text }, { errorText: '' }])
  expect(again.asked[0]).toMatchObject(['SubmitAppPrompt', { ...prompt, isRetry: true }])

  const [asked, refused] = messages
  // The failed answer came from another model than usual. The retry names that model as long as
  // the usual one is still selected; after a change of the selection it is left out and the new
  // choice counts.
  const meant = { ...signedIn, messages: [asked!, { ...refused!, model: 'home', usualModel: signedIn.selectedModel }] }
  const retried = (model: typeof meant) => tell(model, AppMsg.RetriedReply({ messageId: 'b' })).asked[0]?.[1]
  expect(retried(meant)).toMatchObject({ model: 'home' })
  expect(retried({ ...meant, selectedModel: 'other' })).toMatchObject({ model: undefined })

  // Of a scan, the host tells only the pictures that it has made.
  const scan = (name: string) => {
    const attachments = [{ ...image, name }]
    const asked = message('a', 'user', 'Read\n\n[Attached file: bird.pdf (application/pdf)]', { attachments })
    return { ...signedIn, selectedModel: ERGO_MODEL_OPTION_ID, messages: [asked, refused!] }
  }
  // The picture's name begins with that of the PDF, so it counts as a page of it and isn't sent as
  // an attachment of its own. A cat.jpg doesn't belong to the PDF, and with this model no retry is
  // sent.
  expect(retried(scan('bird-page-1.jpg'))).toMatchObject({ attachments: [], isRetry: true })
  expect(retried(scan('cat.jpg'))).toBeUndefined()
})

test('what was undone can be put back until something else is said', () => {
  const said = [message('a', 'user', 'Hi'), message('b', 'assistant', 'Yes')]
  const model = { ...local, conversationId: 'c', loadingConversationId: 'c', conversationLoadGen: 1 }
  // The result bears the number 1 like conversationLoadGen, as the answer to the load that is
  // being waited for.
  const result = { accountId: '', conversationId: 'c', gen: 1, ok: true, messages: said, canPutBack: true }
  const undone = tell(model, AppMsg.ConversationLoaded({ result })).model
  expect(namesOf(tell(undone, AppMsg.RequestedPutBack()))).toEqual(['PutBackTurn'])
  // Both flags are reset, so that the refusal below comes from the new prompt and not from a turn
  // that is still running.
  const next = { ...submit(undone).model, submitting: false, streaming: false }
  expect(namesOf(tell(next, AppMsg.RequestedPutBack()))).toEqual([])
})
