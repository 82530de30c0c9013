import { access, mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { Effect } from 'effect'
import { afterEach, expect, test, vi } from 'vitest'
import { modelIsAway } from '#shared/text/turn-refusals.ts'
import { heard, startTestHost } from '../engine-host.fixture.ts'
import { getSessionContext } from '../operations/session-context.ts'
import { compactSession } from '../operations/shown-session.ts'
import type { TavikUnavailableFallback } from '../options.ts'
import { startEngine } from '../start.ts'
import { upsertSubagentRecord } from '../work/subagents.ts'
import { emitTurnStatus } from './active-turn.ts'
import { interrupt } from './interrupt.ts'
import { storeUnanswered } from './keep-unanswered.ts'
import { sendPrompt } from './send-prompt.ts'
import { steer } from './steer.ts'

let host: Awaited<ReturnType<typeof startTestHost>>
afterEach(() => host.close())

const said = (request: { body: { messages: readonly { role: string; content: unknown }[] } }) =>
  request.body.messages.filter(({ role }) => role !== 'system').map(({ content }) => content)

test('a conversation goes on after a restart of the program, in the folder that is open now', async () => {
  host = await startTestHost({ answers: [['Hello.'], ['Here I am.']] })
  const first = await host.ask('Hi', { conversationId: 'one' })
  expect(first).toMatchObject({
    ending: 'finished',
    conversationId: 'one',
    stats: { model: 'test/small', outputTokens: 5 },
  })

  await host.restart()
  const cwd = join(host.folder, 'next')
  await mkdir(cwd)
  await host.ask('Where are you?', { conversationId: 'one', cwd })
  expect(said(await host.model.request(2))).toEqual(['Hi', 'Hello.', 'Where are you?'])
  expect((await host.model.request(2)).body.messages[0].content).toContain(cwd)
})

test('two first prompts at once share one session', async () => {
  host = await startTestHost({ answers: [['One.'], ['Two.'], ['Three.']] })
  const send = (text: string) => Effect.runPromise(sendPrompt(host.ctx, text, { conversationId: 'one' }))
  await Promise.all([send('1'), send('2')])
  expect([...host.ctx.sessions.values()].filter(({ managed }) => managed)).toHaveLength(1)
})

test('history from the cloud, notes and attachments reach the model', async () => {
  host = await startTestHost({ answers: [['Fine.'], ['Yes.']] })
  const recall = [{ task: 'Fix it', reply: ' Done. ' }]
  const png = { data: 'data:image/png;base64,aGk', mimeType: 'IMAGE/PNG' }
  await host.ask('Look', { conversationId: 'one', recall, attachments: [{ ...png, data: ' ' }, ...Array(7).fill(png)] })
  const [history, prompt] = said(await host.model.request(1))
  expect(history).toBe('Prior conversation history synced from Vantrel Cloud:\n\nUser: Fix it\n\nAssistant: Done.')
  expect(prompt).toHaveLength(7)

  host.ctx.conversations.get('one')!.notes.push('The folder has changed.')
  await host.ask('And now?', { conversationId: 'one', recall })
  expect(said(await host.model.request(2)).slice(3)).toEqual([
    '<system-reminder>\nThe folder has changed.\n</system-reminder>\n\nAnd now?',
  ])
})

test('a conversation that went on elsewhere is told from where it was left here, once', async () => {
  host = await startTestHost({ answers: [['One.'], ['Four.'], ['Five.']] })
  const turn = (task: string, reply: string) => ({ task, reply })
  await host.ask('Go on', { conversationId: 'one' })
  const recall = [turn('Go on', 'One.'), turn('Go on', 'Two.'), turn('And the roof?', 'Three.')]
  await host.ask('Paint it', { conversationId: 'one', recall })
  await host.ask('Thanks', { conversationId: 'one', recall })
  const [, , news, ...later] = said(await host.model.request(3))
  expect(news).toMatch(/:\n\nUser: Go on\n\nAssistant: Two\.\n\nUser: And the roof\?\n\nAssistant: Three\.$/)
  expect(later).toEqual(['Paint it', 'Four.', 'Thanks'])
})

test('when two computers speak at once, each agent hears the words of the other once', async () => {
  host = await startTestHost({ answers: [['One.'], ['Two.'], ['Three.'], ['Four.']] })
  const turn = (task: string, reply: string, pictures?: string[]) => ({ task, reply, pictures })
  await host.ask('Roof', { conversationId: 'one' })
  await host.ask('Door', { conversationId: 'one' })
  const recall = [
    turn('Long ago', 'So long that it was shortened away.'),
    turn('Roof', 'One.'),
    turn('Fence', 'Meanwhile.', ['fence.png']),
    turn('Door', 'Two.'),
  ]
  await host.ask('And now?', { conversationId: 'one', recall })
  await host.ask('Thanks', { conversationId: 'one', recall })
  const heard = said(await host.model.request(4))
  expect(heard).toHaveLength(8)
  expect(heard[4]).toMatch(/Cloud:\n\nUser: Fence\n\nAssistant: Meanwhile\.\n\n\(.*fence\.png.*\)$/)
})

test('history from the cloud also reaches the model when nobody has answered the first prompt', async () => {
  host = await startTestHost({ answers: [['Yes.']] })
  const recall = [{ task: 'Fix it', reply: 'Done.' }]
  const left = { text: 'Look', conversationId: 'one', model: 'test/small', recall }
  await Effect.runPromise(storeUnanswered(host.ctx, await Effect.runPromise(startEngine(host.ctx)), left, ''))
  await host.ask('And now?', { conversationId: 'one', recall })
  const [history, ...prompts] = said(await host.model.request(1))
  expect(history).toContain('Assistant: Done.')
  expect(prompts).toEqual(['Look', 'And now?'])
})

test('a prompt that a full disk has refused stands there once, before what was said since', async () => {
  const answers = ['Hello.', 'Pushed.', 'Yes.', 'Bye.'].map((answer) => [answer])
  host = await startTestHost({ answers, host: { readLeftPrompt: async (prompt) => JSON.parse(prompt) } })
  const conversationId = 'one'
  const ask = async (text: string, options = {}) => {
    const prompt = { text, conversationId, model: 'test/small' }
    const { id: accepted } = await Effect.runPromise((await startedEngine()).accepted.add({ prompt }))
    return host.ask(text, { conversationId, accepted, ...options })
  }
  await ask('Hi')
  const disk = new DatabaseSync(join(host.folder, 'engine.db'))
  disk.exec(`CREATE TRIGGER full BEFORE INSERT ON inbox BEGIN SELECT raise(ABORT, 'database or disk is full'); END`)
  expect(await ask('Push it')).toMatchObject({ ending: 'error' })
  disk.exec('DROP TRIGGER full')
  disk.close()
  await ask('Push it', { isRetry: true })
  await ask('Done?')
  await host.restart()
  await ask('Thanks')
  expect(said(await host.model.request(4))).toEqual(['Hi', 'Hello.', 'Push it', 'Pushed.', 'Done?', 'Yes.', 'Thanks'])
})

const startedEngine = () => Effect.runPromise(startEngine(host.ctx))

test('a prompt may answer any question of the last paragraph', async () => {
  const awaited: boolean[] = []
  const answers = [
    'Any wishes?\n\nWhat should it say? Any short word will do.',
    'Is it red? I looked.\n\nIt is: `a?.b`.',
    'Shall I **go on?**',
    '何色にしますか？赤か青です。',
    'I can do both. Tell me which one.',
  ]
  host = await startTestHost({
    providers: ['agent-tavik'],
    answers: [...answers, 'Fine.'].map((answer) => [answer]),
    host: {
      fastPath: {
        async run({ findStanding, text }) {
          awaited.push((await findStanding()).awaitsAnswer)
          return { promptForLlm: text }
        },
      },
    },
  })
  for (const text of ['Hi', 'Hello', 'Yes', 'Yes', 'Yes', 'Yes']) {
    await host.ask(text, { conversationId: 'one', model: 'agent-tavik/small' })
  }
  expect(awaited).toEqual([false, true, false, true, true, true])
})

test('the model is told what a command behind "/" stands for', async () => {
  host = await startTestHost({ answers: [['1. Look.'], ['Yes.']] })
  await host.ask('/plan mend the login', { conversationId: 'one' })
  await host.ask('/planes are late', { conversationId: 'one' })
  const [plan, , planes] = said(await host.model.request(2))
  expect(plan).toMatch(/^<system-reminder>\n.*change nothing.*\n<\/system-reminder>\n\n\/plan mend the login$/)
  expect(planes).toBe('/planes are late')
})

test('a command behind "/" means the same while the agent works', async () => {
  host = await startTestHost({ answers: [['I will ', { until: new Promise(() => {}) }], ['Kept.']] })
  const [begun, ended] = [heard(host.ctx, 'reply'), heard(host.ctx, 'ended')]
  await Effect.runPromise(sendPrompt(host.ctx, 'Do it', { conversationId: 'one' }))
  await begun
  await Effect.runPromise(steer(host.ctx, '/remember Use metres', { conversationId: 'one' }))
  await ended
  expect(said(await host.model.request(2)).at(-1)).toMatch(/standing instruction.*\/remember Use metres$/s)
})

test('a steer cuts the answer short and stays in the same turn', async () => {
  host = await startTestHost({ answers: [['I will ', { until: new Promise(() => {}) }], ['As you like.']] })
  const told: string[] = []
  host.ctx.listeners.add((event) => {
    if (event.kind === 'reply') told.push(event.text)
    if (event.kind === 'steered') told.push(`steered by ${event.turnId}`)
    if (event.kind === 'ended') told.push(event.kind)
  })
  const [begun, ended] = [heard(host.ctx, 'reply'), heard(host.ctx, 'ended')]
  await Effect.runPromise(sendPrompt(host.ctx, 'Do it', { conversationId: 'one' }))
  await begun
  await Effect.runPromise(
    steer(host.ctx, 'No, wait', {
      conversationId: 'one',
      turnId: 'turn',
      attachments: [{ data: 'aGk=', mimeType: 'image/png' }],
    }),
  )
  await ended
  expect(told).toEqual(['I will ', 'steered by turn', 'As you like.', 'ended'])
  expect(said(await host.model.request(2)).at(-1)).toMatchObject([{ text: 'No, wait' }, { type: 'image_url' }])

  const [session] = host.ctx.sessions.values()
  const transcript = await Effect.runPromise(getSessionContext(host.ctx, session!.id))
  expect(transcript.slice(0, 4).map(({ type }) => type)).toEqual(['user', 'assistant', 'user', 'assistant'])
  expect(transcript[1]).toMatchObject({ finish: 'interrupted' })
  expect(JSON.stringify(transcript)).not.toContain('steer_preempted')
})

test('an answer that was stopped bears the name of the model that gave it, and not of one that helps', async () => {
  host = await startTestHost({ answers: [['I think ', { until: new Promise(() => {}) }]] })
  const { ctx } = host
  const [begun, ended] = [heard(ctx, 'reply'), heard(ctx, 'ended')]
  const statuses = [heard(ctx, 'turn_status'), heard(ctx, 'turn_status', 2)]
  await Effect.runPromise(sendPrompt(ctx, 'Hi', { conversationId: 'one' }))
  const sessionId = ctx.activeSessionId!
  emitTurnStatus(ctx, { phase: 'Sending', servedName: 'qwen3-coder-30b', sessionId })
  upsertSubagentRecord(ctx, 'helper', { parentSessionId: sessionId, agent: 'general', description: 'Look' })
  emitTurnStatus(ctx, { phase: 'Sending', servedName: 'llama3', sessionId: 'helper' })
  await begun
  await Effect.runPromise(interrupt(ctx, 'one'))
  const names = (await Promise.all(statuses)).map(({ servedName }) => servedName)
  expect(names).toEqual(['qwen3-coder-30b', undefined])
  expect(await ended).toMatchObject({ ending: 'interrupted', stats: { servedName: 'qwen3-coder-30b' } })
})

test('what is typed beside a question answers it, and leaves a permission open', async () => {
  const question = { question: 'Which database?', options: ['MySQL'] }
  host = await startTestHost({
    answers: [[{ call: 'question', input: { questions: [question] } }], ['Postgres it is.']],
  })
  const asked = heard(host.ctx, 'question_asked')
  const ended = heard(host.ctx, 'ended')
  await Effect.runPromise(sendPrompt(host.ctx, 'Set it up', { conversationId: 'one' }))
  await asked
  const { openRequests } = host.ctx.sessions.get(host.ctx.activeSessionId!)!
  openRequests.add('per_1')
  await Effect.runPromise(steer(host.ctx, 'Postgres', { conversationId: 'one' }))
  expect(await ended).toMatchObject({ ending: 'finished' })
  expect(said(await host.model.request(2)).slice(-2)).toEqual(['Which database? (no answer)', 'Postgres'])
  expect([...openRequests]).toEqual(['per_1'])
})

test('what a person says while the agent still stops is answered in the same turn', async () => {
  const command = `trap 'sleep 0.3' TERM; touch ready; sleep 9`
  host = await startTestHost({ answers: [[{ call: 'shell', input: { command } }], ['Sure.']] })
  const ended = heard(host.ctx, 'ended')
  await Effect.runPromise(sendPrompt(host.ctx, 'Do it', { conversationId: 'one' }))
  await vi.waitFor(() => access(join(host.folder, 'ready')))
  const told: string[] = []
  host.ctx.listeners.add(({ kind }) => void told.push(kind))
  const stopped = Effect.runPromise(interrupt(host.ctx, 'one'))
  await Effect.runPromise(sendPrompt(host.ctx, 'Do that', { conversationId: 'one' }))
  await stopped
  expect(await ended).toMatchObject({ ending: 'finished' })
  expect(told).toEqual(['steered', 'answer_started', 'reply', 'usage', 'ended'])
})

test('a steer never lands in another conversation', async () => {
  host = await startTestHost({ answers: [['One.'], ['Two.']] })
  await host.ask('1', { conversationId: 'one' })
  const ended = heard(host.ctx, 'ended')
  await Effect.runPromise(steer(host.ctx, '2', { conversationId: 'two' }))
  expect(await ended).toMatchObject({ conversationId: 'two' })
  expect(said(await host.model.request(2))).toEqual(['2'])
})

test('a program can hear of the end of a turn before the person does', async () => {
  host = await startTestHost({ answers: [['Done.']] })
  await Effect.runPromise(sendPrompt(host.ctx, 'Practise', { conversationId: 'one', suppressEndedEvent: true }))
  const session = host.ctx.sessions.get(host.ctx.activeSessionId!)!
  await session.turn?.done
  expect(session.heldEnded).toMatchObject({ ending: 'finished' })
})

test('without an account, cloud models refuse before anything starts', async () => {
  host = await startTestHost({ host: { requireAuth: true } })
  expect(await host.ask('Hi', { model: 'auto' })).toMatchObject({
    ending: 'auth_required',
    text: 'Log in to Vantrel to send messages.',
  })
  expect(host.ctx.engine).toBeNull()
})

const tavik = 'agent-tavik/agent-tavik'

test('the person hears of a slow local server, and can stop waiting for it', async () => {
  const quorlix = {
    ensureQwen4ServerBaseUrl: () => new Promise<string>(() => {}),
    getQwen4StartupStatus: () => ({ phase: 'Loading' }),
  }
  host = await startTestHost({ host: { quorlix } })
  const ended = heard(host.ctx, 'ended')
  const status = heard(host.ctx, 'turn_status')
  const sending = Effect.runPromise(sendPrompt(host.ctx, 'Hi', { model: tavik, conversationId: 'one' }))
  expect(await status).toMatchObject({ phase: 'Loading', conversationId: 'one' })
  await Effect.runPromise(interrupt(host.ctx, 'one'))
  expect(await ended).toMatchObject({ ending: 'interrupted' })
  await sending
  expect(host.model.requests).toHaveLength(0)
  expect(await Effect.runPromise(getSessionContext(host.ctx))).toMatchObject([{ type: 'user', text: 'Hi' }])
})

test('what a model on this computer has been told goes to no other by itself', async () => {
  let server: () => Promise<string> = async () => ''
  host = await startTestHost({
    providers: ['agent-tavik', 'test'],
    answers: [['I am sorry.'], ['There it is.']],
    host: {
      quorlix: { ensureQwen4ServerBaseUrl: () => server() },
      resolveAgentTavikUnavailableFallback: async () => ({ fallbackModelId: 'test/small' }),
    },
  })
  const ask = (text: string, isRetry = false) => host.ask(text, { model: tavik, conversationId: 'one', isRetry })
  await ask('I am ill.')
  server = () => Promise.reject(new Error('No such file.'))
  const refused = { ending: 'error', text: `${modelIsAway}\nNo such file.` }
  expect(await ask('What now?')).toMatchObject(refused)
  await host.restart()
  expect(await ask('What now?', true)).toMatchObject(refused)
  expect(host.model.requests).toHaveLength(1)
  server = async () => ''
  expect(await ask('What now?', true)).toMatchObject({ ending: 'finished', stats: { model: tavik } })
})

test('a retry takes the place of the prompt, also after a summary', async () => {
  let isThere = true
  const ensureQwen4ServerBaseUrl = async () => (isThere ? '' : Promise.reject(new Error('No such file.')))
  host = await startTestHost({
    providers: ['agent-tavik'],
    answers: [['I am sorry.'], ['The person is ill.'], ['There it is.']],
    host: { quorlix: { ensureQwen4ServerBaseUrl } },
  })
  const ask = (text: string, isRetry = false) => host.ask(text, { model: tavik, conversationId: 'one', isRetry })
  await ask('I am ill.')
  isThere = false
  await ask('What now?')
  expect(await Effect.runPromise(compactSession(host.ctx, 'one'))).toMatchObject({ ok: true })
  isThere = true
  expect(await ask('What now?', true)).toMatchObject({ ending: 'finished' })
  const transcript = await Effect.runPromise(getSessionContext(host.ctx))
  expect(transcript.flatMap((message) => (message.type === 'user' ? message.text : []))).toEqual([
    'I am ill.',
    'What now?',
  ])
})

test('a retry sends all of a prompt of which the page has only a part, and what it has besides', async () => {
  const refused = { status: 400, error: 'No.' }
  host = await startTestHost({ answers: [['Hello.'], refused, refused, ['Trees.']] })
  const ask = (text: string, options = {}) => host.ask(text, { conversationId: 'one', ...options })
  await ask('Hi')
  host.ctx.conversations.get('one')!.notes.push('The folder has changed.')
  const document = '\n\n<attached_context>\nPlant trees.\n</attached_context>'
  const pictures = ['aGk', 'aGo'].map((data) => ({ data, mimeType: 'image/png' }))
  await ask(`What is it?${document}`, { attachments: pictures.slice(1) })
  await ask('What is it?', { isRetry: true })
  await ask('What is it?', { isRetry: true, attachments: pictures })
  const text = `<system-reminder>\nThe folder has changed.\n</system-reminder>\n\nWhat is it?${document}`
  const image = expect.objectContaining({ type: 'image_url' })
  const [third, fourth] = await Promise.all([3, 4].map((number) => host.model.request(number)))
  expect(said(third!).slice(2)).toEqual([[{ type: 'text', text }, image]])
  expect(said(fourth!).slice(2)).toEqual([[{ type: 'text', text }, image, image]])
})

test('another model steps in for a local server that fails, if there is one', async () => {
  let fallback: TavikUnavailableFallback | null = null
  host = await startTestHost({
    answers: [['Hello.']],
    host: {
      quorlix: { ensureQwen4ServerBaseUrl: () => Promise.reject(new Error('No model is installed.')) },
      resolveAgentTavikUnavailableFallback: async () => fallback,
    },
  })
  expect(await host.ask('Hi', { model: tavik })).toMatchObject({ ending: 'error', text: 'No model is installed.' })
  expect(await Effect.runPromise(getSessionContext(host.ctx))).toMatchObject([
    { type: 'user', text: 'Hi' },
    { type: 'idle', outcome: 'failed', error: { message: 'No model is installed.' } },
  ])

  fallback = { fallbackModelId: 'test/small', routeLabel: 'Spare' }
  const status = heard(host.ctx, 'turn_status')
  const again = await host.ask('Hi', { model: tavik, isRetry: true })
  expect(again).toMatchObject({ ending: 'finished', stats: { model: 'test/small' } })
  expect(await status).toMatchObject({ phase: 'Routed to Spare' })
  expect(said(await host.model.request(1))).toEqual(['Hi'])
})
