/*
 * Sends page messages to a runtime, as a window would, and checks what the page is told, what the
 * model is asked and what the engine keeps. Most tests start a runtime whose model answers from a
 * script, speak through say, wait with page.hears and then look at model.requests. Where timing
 * matters, a promise that the test resolves itself holds up the reading of a document, the storing
 * of a prompt or the model's answer, so that other messages can arrive in between. The table at
 * the end calls readPrompt directly and needs no runtime.
 */
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { chatReference } from '#shared/text/prompt-context.ts'
import { personLeaves } from '../../base/person.ts'
import { withoutOpening } from '../../harness/prompt/local-prompt.ts'
import { conversationArchive } from '../../memory/transcripts/conversation-archive.ts'
import { startTestRuntime, TestPage } from '../runtime.fixture.ts'
import { readPrompt } from './read-prompt.ts'

/**
 * Where a test passes its own readPdf, what is read from this file is planText, whatever its data
 * holds.
 */
const pdf = { id: 'f1', name: 'plan.pdf', mimeType: 'application/pdf', dataBase64: 'JVBERi0=', status: 'ready' }
/**
 * The text is 12 characters long, which is the extractedChars that the measuring test expects.
 */
const planText = { text: 'Plant trees.', truncated: false, pageCount: 1, likelyVisualOrScanned: false }
const cloudModel = 'google/gemini-4-neon'

test('a prompt whose document takes its time comes before what was said after it', async () => {
  const reading = Promise.withResolvers<typeof planText>()
  // There is one scripted answer for two prompts, since both have to reach the model in a single
  // request.
  const { model, page, say } = await startTestRuntime({ answers: [['Done.']], readPdf: () => reading.promise })
  say({ method: 'submit', id: 'a', conversationId: 'c1', fileAttachments: [pdf] })
  say({ method: 'steer', id: 'b', conversationId: 'c1', text: 'And a fence.' })
  await page.hears({ id: 'b', accepted: true })
  // The page is told other things as well, so only acknowledgements are kept. Their order counts:
  // the prompt with the document is accepted first, although its text is still unread.
  expect(page.told.filter((said) => 'accepted' in said)).toEqual([
    { id: 'a', accepted: true },
    { id: 'b', accepted: true },
  ])
  // Accepted does not mean sent. The later prompt needs no reading, yet it must not overtake the
  // one that waits, so the model has heard nothing so far.
  expect(model.requests).toEqual([])

  reading.resolve(planText)
  await page.hears({ kind: 'ended', ending: 'finished', conversationId: 'c1' })
  // Both prompts stand in the first request as separate user messages, in the order in which they
  // were said.
  const [first, second] = model.requests[0]!.body.messages.filter(({ role }) => role === 'user')
  // The submit had no text of its own, so the message starts with the sentence that stands in for
  // it, followed by the file's name and what was read from it.
  expect(withoutOpening(first.content)).toMatch(/^Analyze the attached files\.[\s\S]*plan\.pdf[\s\S]*Plant trees\./)
  expect(second.content).toBe('And a fence.')
})

test('while a prompt is on its way, its chat is neither copied nor taken back', async () => {
  const reading = Promise.withResolvers<typeof planText>()
  const { page, runtime, say } = await startTestRuntime({ answers: [['Hello.']], readPdf: () => reading.promise })
  // A first turn has to be finished, or there would be nothing to copy or take back and the
  // refusals below would prove little.
  say({ method: 'submit', conversationId: 'c1', text: 'Hello' })
  await page.hears({ kind: 'ended', ending: 'finished' })
  say({ method: 'submit', id: 'a', conversationId: 'c1', text: 'Read this.', fileAttachments: [pdf] })
  await page.hears({ id: 'a', accepted: true })
  const { engine } = runtime
  // The calls run one after another while the document is still unread. The model is not at work
  // then, but the waiting prompt already counts as a running turn, so each call has to be refused.
  expect([
    await engine.forkSession({ conversationId: 'c2', originalId: 'c1', promptsBelow: 1 }),
    await engine.revertLastTurn({ conversationId: 'c1' }),
    await engine.putBackTurn('c1'),
  ]).toMatchObject([
    { ok: false, error: 'Cannot fork while a turn is running.' },
    { ok: false, error: 'Cannot revert while a turn is running.' },
    { ok: false, error: 'Cannot revert while a turn is running.' },
  ])
  // Resolved only after the refusals, so that none of them can be due to a turn that had already
  // begun in the engine.
  reading.resolve(planText)
})

test('Stop also stops a prompt that the engine does not have yet, which stays in its conversation', async () => {
  const reading = Promise.withResolvers<typeof planText>()
  const { model, page, runtime, say } = await startTestRuntime({
    answers: [['Hello.']],
    readPdf: () => reading.promise,
  })
  say({ method: 'submit', conversationId: 'c1', turnId: 't1', text: 'Read this.', fileAttachments: [pdf] })
  // Sent without waiting for anything, so Stop arrives while the document is being read. The
  // interrupt handler cancels waiting prompts before it interrupts the engine, which does not know
  // this one yet.
  say({ method: 'interrupt', conversationId: 'c1' })
  await page.hears({ kind: 'ended', ending: 'interrupted', turnId: 't1', conversationId: 'c1' })
  // The stopped prompt is kept, followed by an answer that is marked as interrupted and no longer
  // streaming. Otherwise the chat would seem to be working for good.
  const { messages } = await runtime.features.invokes.ideLoadLocalConversation!({ id: 'c1' })
  expect(messages).toMatchObject([{ text: 'Read this.' }, { ending: 'interrupted', streaming: false }])

  // The document is ready only after Stop. That must not start the stopped turn after all, which
  // is why a single request is expected below, the one for the next prompt.
  reading.resolve(planText)
  say({ method: 'submit', conversationId: 'c1', text: 'Plant a tree.' })
  await page.hears({ kind: 'ended', ending: 'finished' })
  expect(model.requests).toHaveLength(1)
  // The one request carries both prompts, so the model still learns what was asked before Stop.
  const said = model.requests[0]!.body.messages.filter(({ role }) => role === 'user')
  expect(said.map(({ content }) => withoutOpening(content))).toEqual([
    expect.stringMatching(/^Read this\./),
    'Plant a tree.',
  ])
})

test('what is stored only after Stop has ended the turn begins nothing, and ends by itself', async () => {
  // The answer waits for a promise that never resolves, so the first turn can end only by being
  // interrupted.
  const { model, page, runtime, say } = await startTestRuntime({ answers: [[{ until: new Promise(() => {}) }]] })
  say({ method: 'submit', conversationId: 'c1', turnId: 't1', text: 'Plant a tree.' })
  // Makes sure that the first turn has reached the model before the second prompt is sent.
  await model.request(1)
  const storing = Promise.withResolvers<void>()
  // Puts a promise of the test in place of folderHearing, so that the steer below is still on its
  // way when Stop comes. Set any earlier, it would hold up the first prompt too.
  Object.assign(runtime, { folderHearing: () => storing.promise })
  say({ method: 'steer', id: 'b', conversationId: 'c1', turnId: 't2', text: 'Read this.' })
  say({ method: 'interrupt', conversationId: 'c1' })
  // This is the end of the turn that was running. The steered prompt is let go only after it.
  await page.hears({ kind: 'ended', ending: 'interrupted' })
  storing.resolve()
  // The late prompt gets an end under its own turnId, so a page that shows t2 is not left waiting
  // for an answer.
  await page.hears({ kind: 'ended', ending: 'interrupted', turnId: 't2' })
  expect(page.told).toContainEqual({ id: 'b', accepted: true })
  // No chat may still be marked as working once both turns have ended.
  expect(runtime.chatStates.current).toEqual({})
})

test('a prompt that waits stands in its chat, which is on the list and can be stopped', async () => {
  const reading = Promise.withResolvers<typeof planText>()
  const loading = Promise.withResolvers<void>()
  // The document and the answer are held up separately, so the chat can be looked at both while
  // the prompt waits and while the model is at work.
  const { page, runtime, say } = await startTestRuntime({
    answers: [[{ until: loading.promise }, 'Hello.']],
    readPdf: () => reading.promise,
  })
  const { ideListLocalConversations, ideLoadLocalConversation } = runtime.features.invokes
  // Reads the list and the chat afresh at each call, as a page does that opens them.
  const find = async () => [
    (await ideListLocalConversations!({})).conversations,
    (await ideLoadLocalConversation!({ id: 'c1' })).messages,
  ]
  // The same value is expected before and after the engine takes over the prompt, so the person
  // sees no change at that moment: the title comes from the prompt, and an empty answer is already
  // streaming.
  const shown = [
    [expect.objectContaining({ id: 'c1', title: 'Read this.', workspace: runtime.activeCwd })],
    [
      expect.objectContaining({ role: 'user', text: 'Read this.' }),
      expect.objectContaining({ role: 'assistant', text: '', streaming: true }),
    ],
  ]
  say({ method: 'submit', id: 'a', conversationId: 'c1', text: 'Read this.', fileAttachments: [pdf] })
  await page.hears({ id: 'a', accepted: true })
  expect(await find()).toEqual(shown)
  await page.hears({ kind: 'chat_states', chatStates: { c1: 'working' } })

  reading.resolve(planText)
  // Once isWaiting is false the prompt has left the intake. What the engine shows may take a
  // moment longer, hence the second wait.
  await vi.waitFor(() => expect(runtime.prompts.isWaiting('c1')).toBe(false))
  await vi.waitFor(async () => expect(await find()).toEqual(shown))
  say({ method: 'interrupt', conversationId: 'c1' })
  await page.hears({ kind: 'ended', ending: 'interrupted', conversationId: 'c1' })
  await page.hears({ kind: 'chat_states', chatStates: {} })
  // The answer is released only after the chat was stopped, so its text could not have ended the
  // turn.
  loading.resolve()
})

test('a prompt whose person leaves is answered for nobody, and stands in its conversation', async () => {
  const reading = Promise.withResolvers<typeof planText>()
  // No answers are scripted, because the model must not be asked at all.
  const { model, page, runtime, say } = await startTestRuntime({ readPdf: () => reading.promise })
  say({ method: 'submit', id: 'a', conversationId: 'c1', text: 'Read this.', fileAttachments: [pdf] })
  await page.hears({ id: 'a', accepted: true })
  // The person leaves between the acknowledgement and the end of the reading, so the prompt was
  // accepted but has not become a turn.
  personLeaves()
  reading.resolve(planText)
  await runtime.engine.start()
  const { messages = [] } = (await runtime.engine.readConversation('c1')) ?? {}
  // What was read after the person left is stored with the prompt, so the conversation is complete
  // when it is opened again.
  expect(messages[0]).toMatchObject({ type: 'user', text: expect.stringMatching(/^Read this\.[\s\S]*Plant trees\./) })
  expect([model.requests, runtime.engine.isTurnActive()]).toEqual([[], false])
})

test('a typed "no" refuses what the agent wants to do, and reaches it with the refusal', async () => {
  const command = { call: 'shell', input: { command: 'mkdir old' } }
  // One command is asked about in the first turn step and two at once in the second. The last
  // answer is reached only when all three have been refused.
  const { model, page, runtime, say } = await startTestRuntime({
    answers: [[command], [command, command], ['All right.']],
  })
  runtime.applyPrefs({ interactiveApprovals: true })
  say({ method: 'submit', conversationId: 'c1', text: 'Tidy up.' })
  const isAsked = (times: number) =>
    vi.waitFor(() => expect(runtime.openRequests.list().permissions).toHaveLength(times))
  await isAsked(1)
  // Begins with "No" but is no refusal: it is accepted as an ordinary message and the request
  // stays open. The model gets no second request until the next steer refuses.
  say({ method: 'steer', id: 'a', conversationId: 'c1', text: 'No problem' })
  await page.hears({ id: 'a', accepted: true })
  say({ method: 'steer', id: 'b', conversationId: 'c1', text: 'No, only look' })
  await model.request(2)
  const { messages } = model.requests[1]!.body
  // The refusal comes first as the tool's result, then both steered messages in the order they
  // were typed.
  expect(messages.slice(-3).map(({ role }) => role)).toEqual(['tool', 'user', 'user'])
  expect(messages.at(-1).content).toBe('No, only look')
  await isAsked(2)
  // A single "no!" has to refuse both open commands, or the turn would never come to its third
  // answer.
  say({ method: 'steer', conversationId: 'c1', text: 'no!' })
  await page.hears({ kind: 'ended', ending: 'finished' })
})

test('the page hears how much there is to read in a PDF, which is read once', async () => {
  const readPdf = vi.fn(async () => planText)
  const { page, runtime, say } = await startTestRuntime({ answers: [['I see.']], readPdf })
  const { ideMeasurePdf } = runtime.features.invokes
  // Measured before the prompt is sent, as when a file is attached. The submit below carries the
  // same data, so it has to use this result instead of reading again.
  const told = await ideMeasurePdf!({ dataBase64: pdf.dataBase64 })
  expect(told).toEqual({ ok: true, pageCount: 1, extractedChars: 12, extractedTokens: 4, truncated: false })
  say({ method: 'submit', conversationId: 'c1', fileAttachments: [pdf] })
  await page.hears({ kind: 'ended', ending: 'finished' })
  expect(readPdf).toHaveBeenCalledTimes(1)
})

test('a text that comes with a document is no command, and whoever follows the chat sees both', async () => {
  const { model, page, runtime, say } = await startTestRuntime({ answers: [['I see.']], readPdf: async () => planText })
  const text = '/infer help'
  say({ method: 'submit', conversationId: 'c1', text, fileAttachments: [pdf] })
  await page.hears({ kind: 'reply', text: 'I see.' })
  await page.hears({ kind: 'ended', ending: 'finished' })
  // The same text without a document is taken as a command and answered without the model. That is
  // why two chats lead to only one request. The wait names c2, since the end of c1 has been heard
  // already.
  say({ method: 'submit', conversationId: 'c2', text })
  await page.hears({ kind: 'ended', ending: 'finished', conversationId: 'c2' })
  expect(model.requests).toHaveLength(1)
  const chats = await Promise.all(['c1', 'c2'].map((id) => runtime.tavikControl.getSession(id)))
  expect(chats.map((chat) => chat?.messages[0])).toMatchObject([{ text }, { text }])
})

test('a command shows in all windows, but not the invite in it', async () => {
  const { page, say } = await startTestRuntime()
  say({ method: 'submit', conversationId: 'c1', turnId: 't1', text: '/infer connect vxt1_abcdefghijkl' })
  // The invite is replaced before the prompt is pushed, while the rest of the command stays
  // readable.
  await page.hears({ kind: 'prompted', turnId: 't1', text: '/infer connect [REDACTED_CLOUD_INVITE]' })
  // No particular ending is asked for, as the test is only about what is shown until then.
  await page.hears({ kind: 'ended', conversationId: 'c1' })
  // Looks through everything the page was told, so an invite repeated in a reply or an error would
  // fail the test as well.
  expect(JSON.stringify(page.told)).not.toContain('abcdefghijkl')
})

test('what cannot be stored is not accepted, and the person reads why', async () => {
  const { page, runtime, say } = await startTestRuntime()
  // A closed engine can store nothing, so the prompt fails before it could be accepted.
  await runtime.engine.close()
  say({ method: 'submit', id: 'a', conversationId: 'c1', text: 'Plant a tree.' })
  await page.hears({ id: 'a', accepted: false })
  expect(page.told).toContainEqual({ kind: 'error', message: 'VantrelEngine is closed.', conversationId: 'c1' })
})

test('the agent hears why it has no text of a document', async () => {
  // Passes no readPdf, so the real reader runs and turns down data that does not start like a PDF.
  const { model, page, say } = await startTestRuntime({ answers: [['I see.']] })
  say({ method: 'submit', conversationId: 'c1', text: 'Read.', fileAttachments: [{ ...pdf, dataBase64: 'AAAA' }] })
  await page.hears({ kind: 'ended', ending: 'finished' })
  // The reason stands where the document's text would have been, and the turn still finishes. The
  // agent can therefore tell the person why it knows nothing of the content.
  expect(model.requests[0]!.body.messages.at(-1).content).toMatch(
    /\n\[The text could not be read: Invalid PDF file: missing %PDF- header\.]\n<\/attached_context>$/,
  )
})

test('an agent reads how a chat ended that the person refers to, also when a newer one has its title', async () => {
  // Used up in this order by the four calls of ask: c1, c2, c3 and c4.
  const answers = [['It is **green**.'], ['It is blue.'], ['Green.'], ['Blue.']]
  const { model, page, say } = await startTestRuntime({ answers })
  const ask = async (conversationId: string, text: string) => {
    say({ method: 'submit', conversationId, text })
    await page.hears({ kind: 'ended', ending: 'finished', conversationId })
    // References are looked up in the archive, so the chat that just ended has to be written there
    // before another one refers to it.
    await conversationArchive.settled()
    return withoutOpening(model.requests.at(-1)!.body.messages.at(-1).content)
  }
  await ask('c1', 'Paint the fence')
  await ask('c2', 'Paint the fence')
  // With an id the older chat c1 is found although c2 has the same title. Without one the newer
  // chat is taken.
  for (const [asking, id, said] of [
    ['c3', 'c1', 'It is **green**.'],
    ['c4', undefined, 'It is blue.'],
  ] as const) {
    const reference = chatReference('Paint the fence', id)
    // The ending is inserted directly after the reference, so the context line that the page added
    // stays last.
    expect(await ask(asking, `Which colour?\n\n${reference}\n\n[Context: src]`)).toBe(
      `Which colour?\n\n${reference}. It ended so:\nUser: Paint the fence\nAssistant: ${said}\n\n[Context: src]`,
    )
  }
})

test('a conversation goes on in its own folder, and the page shows that', async () => {
  const answers = [['One.'], ['Two.'], ['Three.'], ['Four.'], ['Five.']]
  const routes = { 'POST /v1/prefix/prewarm': {} }
  const { model, page, runtime, say } = await startTestRuntime({ answers, routes })
  const ask = async (conversationId: string) => {
    // hears also finds messages from earlier, so the end of a former turn in the same conversation
    // would count for this one if the list were not emptied.
    page.told.length = 0
    say({ method: 'submit', conversationId, text: 'Where are you?' })
    await page.hears({ kind: 'ended', conversationId })
    // The first message of the request names the folder in which the agent works.
    return model.requests.at(-1)!.body.messages[0].content as string
  }
  const first = runtime.activeCwd
  const [second, third] = [path.join(first, 'second'), path.join(first, 'third')]
  for (const folder of [second, third]) mkdirSync(folder)
  say({ method: 'setConversation', conversationId: 'c1' })
  await ask('c1')

  say({ method: 'setConversation', conversationId: '' })
  runtime.applyWorkingDirectory(second)
  expect(await ask('c2')).toContain(second)
  // The id differs from the active c2, so isBack does not cut the switch short, and c1 brings its
  // own folder back.
  say({ method: 'setConversation', conversationId: 'c1', isBack: true })
  await page.hears({ kind: 'cwd', cwd: first })
  // The first folder's path is also the beginning of the second's, so finding it would prove
  // nothing. Only the absence of the second one does.
  expect(await ask('c1')).not.toContain(second)

  // Chosen while c1 is open, so c1 moves to the third folder and c2 stays where it was. The loop
  // visits both to show this.
  runtime.applyWorkingDirectory(third)
  for (const [conversationId, cwd] of [
    ['c2', second],
    ['c1', third],
  ]) {
    page.told.length = 0
    say({ method: 'setConversation', conversationId })
    await page.hears({ kind: 'cwd', cwd })
  }
  expect(await ask('c1')).toContain(third)

  // Back in the window where another folder was chosen for a new chat.
  runtime.windowBus.attachWindowListeners(new TestPage().window)
  // There is no conversation yet and the active folder is the third, so naming the second counts
  // as a move. isBack alone would otherwise leave things as they are.
  say({ method: 'setConversation', conversationId: '', cwd: second, isBack: true })
  expect(await ask('c3')).toContain(second)
  // The new chat changes the active folder, but c1 keeps the place it was moved to.
  expect([runtime.activeCwd, (await runtime.engine.findPlace('c1')).folder]).toEqual([second, third])
})

test('a cloud model needs an account, and the person reads why', async () => {
  const { page, runtime, say } = await startTestRuntime()
  say({ method: 'submit', id: 'a', conversationId: 'c1', text: 'Plant a tree.', model: cloudModel })
  const message = 'Log in for cloud models, or pick a local model.'
  // Checked without waiting, so the refusal has to come within the call itself, with the reason
  // ahead of the acknowledgement.
  expect(page.told).toEqual([
    { kind: 'error', message, conversationId: 'c1' },
    { id: 'a', accepted: false },
  ])

  // With local-only mode off the person could sign in, so the page is told that nobody has,
  // instead of getting the advice above.
  runtime.localOnlyMode = false
  say({ method: 'steer', id: 'b', text: 'Plant a tree.', model: cloudModel })
  expect(page.told.at(-2)).toMatchObject({ kind: 'auth', state: 'signed_out' })

  // Both are answered under their ids. A cloud model may be chosen without an account, whereas
  // stopping a job needs one.
  say({ method: 'setModel', id: 'c', model: cloudModel })
  say({ method: 'stopJob', id: 'd', jobId: 'job_1' })
  await page.hears({ id: 'c', result: { ok: true, selectedModel: cloudModel } })
  await page.hears({ id: 'd', result: { ok: false, error: 'Not logged in.' } })
})

/**
 * The type is written in an unusual way and the data is a whole data URL. The last check expects
 * image/jpeg and the bare base64 part.
 */
const image = { name: 'a.png', mimeType: 'image/JPG', data: 'data:image/jpeg;base64,AAAA' }
// Where says is undefined there is nothing to send: the text is blank, the image type is not taken
// or the document failed. Text is trimmed, so " Look. " becomes "Look.", and it takes the place of
// the standard sentence.
test.each([
  { attachments: [image], says: 'Analyze the attached image.' },
  { attachments: [image, image], says: 'Analyze the attached images.' },
  { attachments: [{ ...image, mimeType: 'image/svg+xml' }], says: undefined },
  { fileAttachments: [pdf], says: 'Analyze the attached files.' },
  { fileAttachments: [{ ...pdf, status: 'error' }], says: undefined },
  { text: ' ', says: undefined },
  { text: ' Look. ', attachments: [image], says: 'Look.' },
  {
    text: '/infer connect vxt1_abcdefghijkl',
    fileAttachments: [{ ...pdf, extractedText: 'vxt1_abcdefghijkl' }],
    says: '/infer connect [REDACTED_CLOUD_INVITE]',
  },
])('a prompt says what is wanted: $says', ({ says, ...sent }) => {
  const prompt = readPrompt({ method: 'submit', ...sent }, cloudModel)
  expect(prompt?.text).toBe(says)
  // The last row has the invite in the document's text too, so the whole prompt is searched and
  // not just its text.
  expect(JSON.stringify(prompt)).not.toContain('vxt1_')
  if (prompt?.images[0]) expect(prompt.images[0]).toEqual({ name: 'a.png', mimeType: 'image/jpeg', data: 'AAAA' })
})
