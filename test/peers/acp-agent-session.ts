/*
 * Plays a scripted agent for one client. `speakAcp` joins the streams and hands them, with one
 * `Agent`, to the handlers of the first or second generation, which share its sessions, sign-in
 * and settings. A prompt goes to `Session.play`, which reads it line by line and drives a `Stage`,
 * and the stage puts each step into the messages of its generation. A session must be opened,
 * resumed or forked before a prompt can name it. In the first generation the reply to a prompt
 * waits for the play to end; in the second it comes at once, and state updates tell the rest.
 */
import { randomUUID } from 'node:crypto'
import { appendFileSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { Readable, Writable } from 'node:stream'
import * as second from '@agentclientprotocol/sdk/experimental/v2/unstable'
import * as first from '@agentclientprotocol/sdk/unstable'
import type { AcpPeerOptions } from './acp-agent.ts'

/** The part of `acp-agent.ts` that speaks the protocol, over standard input and output. `note` hears what it's asked. */
export function speakAcp(options: AcpPeerOptions, note: (method: string, params: unknown) => void): void {
  const { readable, writable } = first.ndJsonStream(Writable.toWeb(process.stdout), Readable.toWeb(process.stdin))
  // Taps what comes in on its way to the library and passes it on unchanged. A message without
  // `method` is the client's reply to a request of this agent, and is noted whole.
  const heard = new TransformStream<first.AnyMessage, first.AnyMessage>({
    transform(message, controller) {
      if ('method' in message) note(message.method, message.params)
      else note('answer', message)
      controller.enqueue(message)
    },
  })
  const stream = { readable: readable.pipeThrough(heard), writable }
  const agent = new Agent(options)
  if (options.generation === 2) speakSecond(agent, stream)
  else speakFirst(agent, stream, options)
}

/** How a generation of the protocol says what the agent does. */
interface Stage {
  say(said: string): Promise<void>
  think(thought: string): Promise<void>
  /** The command goes on until `end`. */
  run(command: string, end?: Promise<unknown>): Promise<void>
  edit(file: string): Promise<void>
  ask(): Promise<unknown>
}

class Session {
  readonly id: string
  readonly cwd: string
  readonly #script?: string
  title?: string
  /**
   * Shared by all that wait at the moment. Each interrupt settles it and puts a new one in its
   * place, so a step hears only an interrupt that comes after it began to wait.
   */
  #next = Promise.withResolvers<'message' | 'cancelled'>()

  constructor(id: string, cwd: string, script?: string) {
    this.id = id
    this.cwd = cwd
    this.#script = script
  }

  /** Ends `wait`. */
  interrupt(reason: 'message' | 'cancelled') {
    this.#next.resolve(reason)
    this.#next = Promise.withResolvers()
  }

  /** Does what a prompt says, and gives why it has stopped. */
  async play(prompt: readonly object[], stage: Stage): Promise<'end_turn' | 'cancelled'> {
    // Lets go of an earlier prompt that still waits or watches in this session. It must come
    // before this prompt's own steps, or it would end their waiting instead.
    this.interrupt('message')
    // Without a script only the last block counts: if it has no text, the result is empty even
    // when earlier blocks have some.
    const text = this.#script ?? prompt.map((block) => ('text' in block ? String(block.text) : '')).at(-1) ?? ''
    for (const line of text.split('\n')) {
      // `run make clean` gives `run` and `make clean`; a bare `wait` gives an empty `about`. Steps
      // that take nothing are compared by the whole line, so `ask me` is simply said.
      const [word = '', about = ''] = line.split(/ (.*)/)
      if (word === 'think') await stage.think(about)
      else if (word === 'run') await stage.run(about)
      else if (word === 'watch') await stage.run(about, this.#next.promise)
      else if (word === 'later') setImmediate(() => void stage.run(about))
      else if (word === 'edit') await stage.edit(path.join(this.cwd, about))
      else if (line === 'ask') await stage.say(JSON.stringify(await stage.ask()))
      else if (line === 'lose') throw new first.RequestError(-32002, 'Session not found')
      else if (line === 'die') {
        console.error('Out of ideas.')
        process.exit(3)
      } else if (line !== 'wait') await stage.say(line)
      else if ((await this.#next.promise) === 'cancelled') return 'cancelled'
    }
    // Only `wait` can report a cancel. One that comes during `watch` ends the command, and the
    // play goes on with the next line.
    return 'end_turn'
  }
}

/** What both generations have in common. */
class Agent {
  readonly #options: AcpPeerOptions
  readonly #sessions = new Map<string, Session>()
  /**
   * Kept by setting and not by session, so a choice holds for all sessions.
   */
  readonly #chosen = new Map<string, string>()
  #isSignedIn = false

  constructor(options: AcpPeerOptions) {
    this.#options = options
  }

  /**
   * A wrong method isn't refused here: the reply is the same, and the failure shows when `open`
   * throws. It also undoes an earlier sign-in.
   */
  signIn(methodId: string) {
    this.#isSignedIn = methodId === this.#options.signIn
    return {}
  }

  /**
   * Without an id it makes a new session; with one it resumes. The id needn't be known, and a
   * known one gets a fresh `Session` without its title.
   */
  open(cwd: string, sessionId: string = randomUUID()) {
    if (this.#options.signIn && !this.#isSignedIn) throw new first.RequestError(-32000, 'Sign in first.')
    this.#sessions.set(sessionId, new Session(sessionId, cwd, this.#options.script))
    return { sessionId }
  }

  session(id: string) {
    const session = this.#sessions.get(id)
    if (!session) throw new first.RequestError(-32002, 'Session not found')
    return session
  }

  list() {
    const sessions = [...this.#sessions.values()].map(({ cwd, id: sessionId, title }) => ({ sessionId, cwd, title }))
    return { sessions }
  }

  name(id: string, title: string) {
    this.session(id).title = title
    return { title }
  }

  /** A copy has a name of its own. */
  fork(id: string, cwd: string) {
    // Called for its error alone: an unknown session can't be forked.
    this.session(id)
    return this.open(cwd)
  }

  close(id: string) {
    this.#sessions.delete(id)
    return {}
  }

  choose(id: string, value: unknown) {
    this.#chosen.set(id, String(value))
  }

  /** Only the name of their id differs between the generations. */
  settings<Name extends string>(idName: Name) {
    // The first value of each list holds until another is chosen: `model` is `fast`, and `deep`
    // after `choose('model', 'deep')`.
    const all = { model: ['fast', 'deep'], thought_level: ['low', 'high'], mode: ['default', 'plan', 'auto'] }
    return Object.entries(all).map(([id, values]) => {
      const currentValue = this.#chosen.get(id) ?? values[0]!
      const options = values.map((value) => ({ value, name: value }))
      return { ...({ [idName]: id } as Record<Name, string>), name: id, type: 'select' as const, currentValue, options }
    })
  }
}

const text = (said: string) => ({ type: 'text' as const, text: said })

const permissions = [
  { optionId: 'yes', name: 'Allow', kind: 'allow_once' as const },
  { optionId: 'always', name: 'Always allow', kind: 'allow_always' as const },
  { optionId: 'no', name: 'Deny', kind: 'reject_once' as const },
]

const form = {
  mode: 'form' as const,
  message: 'Before I paint:',
  requestedSchema: {
    type: 'object' as const,
    required: ['colour'],
    properties: {
      colour: { type: 'string' as const, title: 'Which colour?', enum: ['red', 'Other'] },
      colour_other: { type: 'string' as const },
    },
  },
}

/**
 * An outcome without `optionId`, such as a cancelled question, counts as a refusal. `always` is
 * treated like `yes`: the next command asks again.
 */
const isAllowed = (answer: { outcome: object }) => 'optionId' in answer.outcome && answer.outcome.optionId !== 'no'

function firstStage(client: first.AgentContext, sessionId: string): Stage {
  const tell = (update: first.SessionUpdate) => client.notify('session/update', { sessionId, update })
  return {
    say: (said) => tell({ sessionUpdate: 'agent_message_chunk', content: text(said) }),
    think: (thought) => tell({ sessionUpdate: 'agent_thought_chunk', content: text(thought) }),
    async run(command, end) {
      const toolCallId = randomUUID()
      const call = { toolCallId, title: command, name: 'run_command', rawInput: { CommandLine: command } }
      await tell({ sessionUpdate: 'tool_call', kind: 'execute', ...call })
      const request: first.RequestPermissionRequest = { sessionId, toolCall: call, options: permissions }
      const answer = await client.request('session/request_permission', request)
      const isDone = isAllowed(answer)
      const content = [{ type: 'content' as const, content: text(isDone ? `ran ${command}` : 'denied') }]
      // A command with an `end` shows its output while it still runs; one without goes straight to
      // the final update. After a denial nothing is waited for.
      if (isDone && end) await tell({ sessionUpdate: 'tool_call_update', toolCallId, status: 'in_progress', content })
      if (isDone) await end
      await tell({ sessionUpdate: 'tool_call_update', toolCallId, status: isDone ? 'completed' : 'failed', content })
    },
    async edit(file) {
      const toolCallId = randomUUID()
      await tell({ sessionUpdate: 'tool_call', toolCallId, title: 'Edit', kind: 'edit', rawInput: { path: file } })
      // Reads and writes through the client, which has to serve both file methods. A file with
      // `oak\n` becomes `oak\nedited\n`.
      const { content } = await client.request('fs/read_text_file', { sessionId, path: file })
      await client.request('fs/write_text_file', { sessionId, path: file, content: `${content}edited\n` })
      await tell({ sessionUpdate: 'tool_call_update', toolCallId, status: 'completed' })
    },
    ask: () => client.request('elicitation/create', { sessionId, ...form }),
  }
}

/**
 * `forgetful` changes only what is announced: the handlers for resuming and forking stay in place.
 */
function speakFirst(agent: Agent, stream: first.Stream, { forgetful }: AcpPeerOptions) {
  first
    .agent({ name: 'peer' })
    .onRequest('initialize', () => ({
      protocolVersion: 1,
      agentCapabilities: {
        promptCapabilities: { embeddedContext: true },
        sessionCapabilities: forgetful ? {} : { resume: {}, additionalDirectories: {}, fork: {} },
      },
    }))
    .onRequest('authenticate', ({ params }) => agent.signIn(params.methodId))
    .onRequest('session/new', ({ params }) => ({ ...agent.open(params.cwd), configOptions: agent.settings('id') }))
    .onRequest('session/resume', ({ params: { cwd, sessionId } }) => {
      agent.open(cwd, sessionId)
      return { configOptions: agent.settings('id') }
    })
    .onRequest('session/list', () => agent.list())
    .onRequest('session/fork', ({ params }) => agent.fork(params.sessionId, params.cwd))
    .onRequest('session/set_title', ({ params }) => agent.name(params.sessionId, params.title))
    .onRequest('session/close', ({ params }) => agent.close(params.sessionId))
    .onRequest('session/set_config_option', ({ params }) => {
      agent.choose(params.configId, params.value)
      return { configOptions: agent.settings('id') }
    })
    .onRequest('session/prompt', async ({ client, params: { prompt, sessionId } }) => ({
      stopReason: await agent.session(sessionId).play(prompt, firstStage(client, sessionId)),
    }))
    .onNotification('session/cancel', ({ params }) => agent.session(params.sessionId).interrupt('cancelled'))
    .connect(stream)
}

function secondStage(client: second.AgentContext, sessionId: string): Stage {
  // One id for the whole stage, so all that a prompt's steps say or think goes out under the same
  // message.
  const messageId = randomUUID()
  const tell = (update: second.SessionUpdate) => client.notify('session/update', { sessionId, update })
  return {
    say: (said) => tell({ sessionUpdate: 'agent_message_chunk', messageId, content: text(said) }),
    think: (thought) => tell({ sessionUpdate: 'agent_thought_chunk', messageId, content: text(thought) }),
    async run(command, end) {
      const [toolCallId, terminalId] = [randomUUID(), randomUUID()]
      const call = { toolCallId, title: 'Command', kind: 'execute', rawInput: { CommandLine: command } }
      await tell({ sessionUpdate: 'tool_call_update', ...call, status: 'pending' })
      const subject = { type: 'command' as const, command, cwd: '/', toolCallId }
      const question = { title: `Run ${command}?`, subject, options: permissions }
      if (!isAllowed(await client.request('session/request_permission', { sessionId, ...question }))) {
        const denied = [{ type: 'content' as const, content: text('denied') }]
        return tell({ sessionUpdate: 'tool_call_update', toolCallId, status: 'failed', content: denied })
      }
      // The call names the terminal before any output is sent for it, so the client can tell where
      // the chunks belong.
      const content = [{ type: 'terminal' as const, terminalId }]
      await tell({ sessionUpdate: 'tool_call_update', toolCallId, status: 'in_progress', content })
      // The chunk carries base64: `ran ls` goes out as `cmFuIGxz`.
      const data = Buffer.from(`ran ${command}`).toString('base64')
      await tell({ sessionUpdate: 'terminal_output_chunk', terminalId, data })
      await end
      await tell({ sessionUpdate: 'terminal_update', terminalId, exitStatus: { exitCode: 0 } })
      await tell({ sessionUpdate: 'tool_call_update', toolCallId, status: 'completed' })
    },
    async edit(file) {
      // Counted before the append, for a file that ends in a newline: `a\nb\n` splits into three
      // parts, so `lines` is 2 and the hunk reads `@@ -2,0 +3 @@`, one line added after the
      // second.
      const lines = readFileSync(file, 'utf8').split('\n').length - 1
      appendFileSync(file, 'edited\n')
      const hunk = `@@ -${lines},0 +${lines + 1} @@\n+edited`
      const patch = { format: 'git_patch', text: `--- a${file}\n+++ b${file}\n${hunk}` }
      const content = [{ type: 'diff' as const, changes: [{ operation: 'modify' as const, path: file }], patch }]
      const call = { toolCallId: randomUUID(), title: 'Edit', kind: 'edit', status: 'completed', content }
      await tell({ sessionUpdate: 'tool_call_update', ...call })
    },
    ask: () => client.request('elicitation/create', { sessionId, ...form }),
  }
}

function speakSecond(agent: Agent, stream: second.Stream) {
  second
    .agent({ name: 'peer' })
    .onRequest('initialize', () => ({
      protocolVersion: 2,
      info: { name: 'peer', version: '2' },
      capabilities: { session: { prompt: { embeddedContext: {} }, additionalDirectories: {}, fork: {} } },
    }))
    .onRequest('auth/login', ({ params }) => agent.signIn(params.methodId))
    .onRequest('session/new', ({ params }) => ({
      ...agent.open(params.cwd),
      configOptions: agent.settings('configId'),
    }))
    .onRequest('session/resume', ({ params: { cwd, sessionId } }) => {
      agent.open(cwd, sessionId)
      return { configOptions: agent.settings('configId') }
    })
    .onRequest('session/list', () => agent.list())
    .onRequest('session/fork', ({ params }) => agent.fork(params.sessionId, params.cwd))
    .onRequest('session/set_title', ({ params }) => agent.name(params.sessionId, params.title))
    .onRequest('session/close', ({ params }) => agent.close(params.sessionId))
    .onRequest('session/set_config_option', ({ params }) => {
      agent.choose(params.configId, params.value)
      return { configOptions: agent.settings('configId') }
    })
    .onRequest('session/prompt', ({ client, params: { prompt, sessionId } }) => {
      // Not awaited, so the reply goes out while the play goes on. An unknown session still fails
      // the request, since `session` throws before `work` starts.
      void work(agent.session(sessionId), prompt, client)
      return { messageId: randomUUID() }
    })
    .onNotification('session/cancel', ({ params }) => agent.session(params.sessionId).interrupt('cancelled'))
    .connect(stream)
}

/** Several prompts can be in work; the session rests when the last is done. */
let working = 0

async function work(session: Session, prompt: readonly object[], client: second.AgentContext) {
  const tell = (update: second.SessionUpdate) => client.notify('session/update', { sessionId: session.id, update })
  // Counted before the first `await`, so prompts that overlap see each other. With two in work the
  // count is 2: the first to end leaves 1 and stays silent, the other reaches 0 and reports
  // `idle`.
  working++
  await tell({ sessionUpdate: 'state_update', state: 'running' })
  const stopReason = await session.play(prompt, secondStage(client, session.id))
  const rest = { sessionUpdate: 'state_update', state: 'idle' } as const
  // Both branches build the same object; the comparison only narrows `stopReason` to a single
  // literal for the type checker.
  if (--working === 0) await tell(stopReason === 'end_turn' ? { ...rest, stopReason } : { ...rest, stopReason })
}
