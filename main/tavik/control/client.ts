/*
 * Speaks to the control API over HTTP. Plain calls build a path and a JSON body and hand them to
 * `requestJson`, which sets a time limit and throws on a failed status. The two streaming methods
 * take the response from `#send` themselves and read it as server-sent events through `eventsOf`.
 * A turn first settles its conversation, creating a session when the request names none. The
 * instance holds just its address, token and manifest, so calls share no changing state.
 */
import { type JsonRecord, listOf, parseRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { type DesktopControlManifest, readDesktopControlManifest } from './manifest.ts'
import type { AgentTavikTurnRequest } from './records.ts'

export interface ClientOptions {
  readonly baseUrl: string
  readonly bearerToken: string
  readonly manifest?: DesktopControlManifest
  readonly manifestSourcePath?: string
}

type TurnRequest = Omit<AgentTavikTurnRequest, 'onEvent'>
type ManifestPlaces = Parameters<typeof readDesktopControlManifest>[0]

const tavik = '/v1/agent-tavik'
/**
 * Limits in milliseconds for a whole request, reading the answer included, as the same signal
 * covers the body.
 */
const quick = 10_000
const patient = 15_000
const usualTurnMs = 180_000
/** For what the server says after a turn's time is up. */
const lastWordsMs = 5000

/** Lets a program on this computer drive the running one. */
export class AgentTavikClient {
  readonly baseUrl: string
  readonly bearerToken: string
  readonly manifest: DesktopControlManifest | undefined
  readonly manifestSourcePath: string | undefined

  constructor({ baseUrl, bearerToken, manifest, manifestSourcePath }: ClientOptions) {
    this.baseUrl = baseUrl.replace(/\/+$/, '')
    this.bearerToken = bearerToken.trim()
    this.manifest = manifest
    this.manifestSourcePath = manifestSourcePath
  }

  static connectDesktop(places?: ManifestPlaces): AgentTavikClient {
    const client = AgentTavikClient.tryConnectDesktop(places)
    if (client) return client
    throw new Error(
      'Vantrel Desktop control endpoint not found. Start Vantrel Desktop or use createProgrammaticAgentTavik().',
    )
  }

  /** Null when none runs. */
  static tryConnectDesktop(places?: ManifestPlaces): AgentTavikClient | null {
    const found = readDesktopControlManifest(places)
    if (!found) return null
    const { manifest, sourcePath: manifestSourcePath } = found
    // The spread brings `baseUrl` and `bearerToken` out of the manifest; the constructor ignores
    // its other members.
    return new AgentTavikClient({ ...manifest, manifest, manifestSourcePath })
  }

  status = () => this.requestJson('GET', '/v1/status', undefined, quick)

  async listModels(): Promise<readonly JsonRecord[]> {
    return listOf((await this.requestJson('GET', '/v1/models', undefined, quick)).models, recordOf)
  }

  uiControl = (action: JsonRecord) => this.requestJson('POST', '/v1/ui/control', action, patient)

  async listSessions(): Promise<readonly JsonRecord[]> {
    return listOf((await this.requestJson('GET', `${tavik}/sessions`, undefined, quick)).sessions, recordOf)
  }

  async createSession(options: JsonRecord = {}): Promise<JsonRecord> {
    // An answer without a session gives an empty record and no error, so `#conversationOf` has to
    // cope with a missing id.
    return recordOf((await this.requestJson('POST', `${tavik}/sessions`, options, patient)).session) ?? {}
  }

  async getSession(id: string): Promise<JsonRecord | undefined> {
    return recordOf((await this.requestJson('GET', sessionPath(id), undefined, quick)).session)
  }

  getLedger(id = '') {
    const path = id.trim() ? sessionPath(id.trim(), 'ledger') : `${tavik}/ledger`
    return this.requestJson('GET', path, undefined, quick)
  }

  hosts = ({ refresh = false } = {}) =>
    this.requestJson('GET', `${tavik}/hosts${refresh ? '?refresh=1' : ''}`, undefined, quick)

  qualifyHost = (host?: string) => this.requestJson('POST', `${tavik}/hosts/qualify`, { host }, 60_000)

  /**
   * The same endpoint as `uiControl`, but with 10 seconds of patience instead of 15.
   */
  setInferenceTarget = (target: string, conversationId?: string) =>
    this.requestJson('POST', '/v1/ui/control', { action: 'set_inference_target', target, conversationId }, quick)

  setExecutionTarget = (target: string, cwd?: string, conversationId?: string) =>
    this.uiControl({ action: 'set_execution_target', target, cwd, conversationId })

  /** In a new conversation when none is named. */
  async runTurn(request: TurnRequest): Promise<JsonRecord> {
    // Creating the session is a request with a limit of its own, so it takes nothing from the
    // turn's time.
    const path = sessionPath(await this.#conversationOf(request), 'turns')
    return this.requestJson('POST', path, turnBody(request, false), turnPatience(request))
  }

  /** Gives what happens in the turn, and at last its result; null when the server ended without one. */
  async *streamTurn(request: TurnRequest): AsyncGenerator<JsonRecord, JsonRecord | null> {
    // Nothing is sent before the caller's first `next()`, since a generator's body starts only
    // then.
    const path = sessionPath(await this.#conversationOf(request), 'turns')
    // The signal stays in force while the stream is read, so the limit holds for the whole turn
    // and not just for the wait for its first event.
    const response = await this.#send('POST', path, {
      body: turnBody(request, true),
      accept: 'text/event-stream',
      signal: AbortSignal.timeout(turnPatience(request)),
    })
    let result: JsonRecord | null = null
    for await (const event of eventsOf(response, 'Agent Tavik streamTurn failed')) {
      // The completed event is given out like the others, and reading goes on until the stream
      // ends. The result is the generator's return value, which `for await` drops; who wants it
      // has to call `next()` until `done`.
      yield event
      if (event.type === 'turn_completed') result = recordOf(event.result) ?? null
    }
    return result
  }

  /** Until the signal comes. */
  async *watchSessionEvents(id: string, signal?: AbortSignal): AsyncGenerator<JsonRecord> {
    // No time limit: the watch lasts until the server ends it, the caller leaves the loop or the
    // signal aborts, which surfaces as an error in that loop.
    const response = await this.#send('GET', sessionPath(id, 'events'), { accept: 'text/event-stream', signal })
    yield* eventsOf(response, 'watchSessionEvents failed')
  }

  steer = ({ sessionId, ...said }: { sessionId: string; message: string; model?: string; syncUi?: boolean }) =>
    this.requestJson('POST', sessionPath(sessionId, 'steer'), said, patient)

  interrupt = (id: string) => this.requestJson('POST', sessionPath(id, 'interrupt'), {}, quick)

  replyPermission = (id: string, decision: 'once' | 'always' | 'reject', sessionId?: string, message?: string) =>
    this.requestJson('POST', `${tavik}/permissions/${encodeURIComponent(id)}`, { decision, sessionId, message }, quick)

  delegatesStatus = () => this.requestJson('GET', `${tavik}/delegates`, undefined, 25_000)

  delegate(request: JsonRecord, timeoutMs = 300_000) {
    const conversationId = textOf(request.conversationId)
    const path = conversationId ? sessionPath(conversationId, 'delegate') : `${tavik}/delegate`
    return this.requestJson('POST', path, request, timeoutMs)
  }

  chatCompletion(request: {
    readonly messages: readonly JsonRecord[]
    readonly model?: string
    readonly conversationId?: string
    readonly cwd?: string
    readonly syncUi?: boolean
    readonly bypass_fastpath?: boolean
  }) {
    const { bypass_fastpath, conversationId, cwd, messages, model = AGENT_TAVIK_MODEL_OPTION_ID, syncUi } = request
    // The server's names differ from the ones used here. `stream: false` asks for a single JSON
    // answer, as `requestJson` parses the body as a whole.
    const asked = { model, messages, conversation_id: conversationId, cwd, sync_ui: syncUi, stream: false }
    const body = { ...asked, ...(bypass_fastpath && { bypass_fastpath }) }
    return this.requestJson('POST', '/v1/chat/completions', body, usualTurnMs)
  }

  /** Rules that answer simple prompts without a model. */
  readonly fastPath = {
    // No limit is given for these calls, so the 120 seconds of `requestJson` hold.
    list: () => this.requestJson('GET', `${tavik}/fastpath/rules`),
    test: (prompt: string, place: { cwd?: string; conversationId?: string } = {}) =>
      this.requestJson('POST', `${tavik}/fastpath/test`, { prompt, ...place }),
    register: (rule: JsonRecord) => this.requestJson('POST', `${tavik}/fastpath/rules`, { rule }),
    update: (id: string, changes: { mode?: string; priority?: number }) =>
      this.requestJson('PATCH', `${tavik}/fastpath/rules/${encodeURIComponent(id)}`, changes),
    remove: (id: string) => this.requestJson('DELETE', `${tavik}/fastpath/rules/${encodeURIComponent(id)}`),
    stats: () => this.requestJson('GET', `${tavik}/fastpath/telemetry`),
    verify: () => this.requestJson('POST', `${tavik}/fastpath/verify`, {}),
    mine: (options: { minTtftMs?: number; minCount?: number } = {}) =>
      this.requestJson('POST', `${tavik}/fastpath/mine`, options),
  }

  /** Fails with what the server said. */
  async requestJson(method: string, path: string, body?: object, timeoutMs = 120_000): Promise<JsonRecord> {
    const response = await this.#send(method, path, { body, signal: AbortSignal.timeout(timeoutMs) })
    // Read as text first, so that a failure whose body isn't a JSON record still ends in a message
    // with its status.
    const answer = parseRecord(await response.text()) ?? {}
    if (response.ok) return answer
    // Takes both `{ error: 'x' }` and `{ error: { message: 'x' } }`. When neither says anything,
    // the error reads like `HTTP 500 on GET /v1/status`.
    const reason = trimmedTextOf(answer.error) ?? trimmedTextOf(recordOf(answer.error)?.message)
    throw new Error(reason ?? `HTTP ${response.status} on ${method} ${path}`)
  }

  /**
   * Doesn't look at the status; `requestJson` and `eventsOf` each do that for themselves.
   */
  #send(
    method: string,
    path: string,
    { accept, body, signal }: { readonly body?: object; readonly accept?: string; readonly signal?: AbortSignal },
  ): Promise<Response> {
    const headers = {
      authorization: `Bearer ${this.bearerToken}`,
      'content-type': 'application/json',
      ...(accept && { accept }),
    }
    // `fetch` refuses a GET with a body, so the member is left out when there is none. An empty
    // object counts as a body and is sent as `{}`.
    return fetch(`${this.baseUrl}${path}`, { method, headers, signal, ...(body && { body: JSON.stringify(body) }) })
  }

  async #conversationOf({ conversationId, cwd, model, syncUi, title }: TurnRequest): Promise<string> {
    // A blank id counts as none. The turn's model, directory and title then go into the new
    // session too.
    const named = conversationId?.trim()
    return named || (textOf((await this.createSession({ model, cwd, title, syncUi })).id) ?? '')
  }
}

/**
 * Encoding keeps a slash in an id from splitting the path: `a/b` with the part `turns` ends in
 * `/sessions/a%2Fb/turns`. An empty part leaves no trailing slash.
 */
const sessionPath = (id: string, part = '') =>
  [`${tavik}/sessions`, encodeURIComponent(id), part].filter(Boolean).join('/')

/**
 * Longer than the turn itself may take, so the server's own timeout comes first and its report
 * still arrives: 1500 ms for the turn make 6500 ms here.
 */
const turnPatience = ({ timeoutMs = usualTurnMs }: TurnRequest) => timeoutMs + lastWordsMs

/** Members that are undefined aren't sent. */
const turnBody = ({ bypassFastPath, conversationId: _, ...request }: TurnRequest, stream: boolean) => ({
  ...request,
  ...(bypassFastPath && { bypassFastPath }),
  stream,
})

/** What a server tells until it says that it is done. */
export async function* eventsOf(response: Response, failure: string): AsyncGenerator<JsonRecord> {
  if (!response.ok || !response.body) throw new Error(`${failure}: HTTP ${response.status}`)
  for await (const line of readSseDataLines(response.body)) {
    // The end marker isn't JSON and has to be caught before the parse. Other data that doesn't
    // parse throws.
    if (line === '[DONE]') return
    yield JSON.parse(line)
  }
}

/** The data of an event stream; leaving the loop hangs up. */
async function* readSseDataLines(body: ReadableStream<Uint8Array>): AsyncGenerator<string> {
  // A chunk can stop in the middle of a line, so its last piece waits for the next one: `data:
  // {"a"` and then `:1}` with a line break give one line. The decoder does the same for characters
  // of several bytes.
  let rest = ''
  for await (const text of body.pipeThrough(new TextDecoderStream())) {
    const lines = (rest + text).split(/\r?\n/)
    rest = lines.pop() ?? ''
    // Each `data:` line counts as an event of its own and isn't joined with the next, so the
    // server has to write an event's JSON on one line. Other fields and blank lines are dropped.
    const data = lines.filter((line) => line.startsWith('data:')).map((line) => line.slice('data:'.length).trim())
    yield* data.filter(Boolean)
  }
}
