/*
 * Reads, watches and changes the documents of one team, by HTTP below `/api/teams/` and by the
 * realtime backend when there is a connection. A watch starts on the connection and turns to
 * polling when it has none or loses it; a single read tries the connection first and then HTTP.
 * Pushing steps, creating and updating go by HTTP alone, while an image takes one way or the
 * other. Failures come out as errors with a message for people, and `TeamDocRejectedError` marks
 * those where trying again is no use.
 */
import { Data, Effect } from 'effect'
import { type JsonRecord, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { base64Encode } from '#shared/text/base64.ts'
import type { ConvexAccess } from '../convex-browser-client.ts'
import { cloudRequest, type HttpJsonError, type HttpMethod } from '../http-json.ts'
import { type BackendCall, type ConvexSyncError, callBackend } from '../sync/call-backend.ts'
import { isSealedText } from '../sync/sealed-texts.ts'
import { pollWithBackoff } from './poll-with-backoff.ts'
import {
  decodeTeamDoc,
  decodeTeamDocList,
  decodeTeamDocMembers,
  decodeTeamDocSteps,
  type TeamDoc,
  type TeamDocImage,
  type TeamDocMembers,
  type TeamDocSteps,
  type TeamDocSummary,
} from './team-doc.ts'

/** The cloud doesn't take the change, now or later. */
export class TeamDocRejectedError extends Data.TaggedError('TeamDocRejectedError')<{ message: string }> {}

/**
 * The usual pause between polls. With this value failures stretch it to 4000 and then 8000, where
 * it stays until an answer comes.
 */
const POLL_MS = 2000
/**
 * Bounds a single call to the realtime backend. A followed query isn't bound by it.
 */
const LIVE_WITHIN_MS = 8000

/** By which the realtime backend says that asking again is no use. */
const refusals: readonly string[] = ['TeamDocNotFoundError', 'TeamDocAccessDeniedError', 'InvalidTeamDocError']

export type TeamDocAccess = Pick<TeamDoc, 'title' | 'access' | 'memberAccountIds'>

export interface TeamDocPush {
  readonly docId: string
  /** On which the steps were made. */
  readonly version: number
  /**
   * Each is the JSON of one step.
   */
  readonly steps: readonly string[]
  readonly clientId: string
}

/** The documents of one team. With access to the realtime backend changes come by themselves, else they are asked for. */
export class TeamDocsClient {
  readonly #path: string
  readonly #teamId: string
  readonly #access: ConvexAccess | null
  readonly #pollMs: number

  constructor(teamId: string, access: ConvexAccess | null, { pollMs = POLL_MS } = {}) {
    // Encoded, so that an id with a slash stays one segment: `a/b` becomes `a%2Fb`.
    this.#path = `/api/teams/${encodeURIComponent(teamId)}`
    this.#teamId = teamId
    this.#access = access
    this.#pollMs = pollMs
  }

  /** Call the result to end it, here and below. */
  watchList(hear: (docs: readonly TeamDocSummary[]) => void): () => void {
    return this.#watch<readonly TeamDocSummary[]>(
      {
        live: { path: 'teamDocs:list', args: { teamId: this.#teamId } },
        ask: async () => decodeTeamDocList(await this.#ask('GET', '/docs')),
        read: decodeTeamDocList,
        // One sealed title is enough to have the whole list asked for by HTTP.
        isSealedText: (docs) => docs.some(({ title }) => isSealedText(title)),
        // The decoder builds each summary with its keys in the same order, so equal lists give
        // equal JSON. A list in another order counts as changed.
        isSame: (a, b) => JSON.stringify(a) === JSON.stringify(b),
      },
      hear,
    )
  }

  /**
   * `version` stays fixed for the whole watch. Each request starts from it again, so `hear` must
   * expect steps that it has heard before, not only the new ones.
   */
  watchSteps(docId: string, version: number, hear: (steps: TeamDocSteps) => void): () => void {
    const path = `${docPath(docId)}/steps?since=${version}`
    return this.#watch<TeamDocSteps>(
      {
        live: { path: 'teamDocs:stepsSince', args: { docId, version } },
        ask: async () => decodeTeamDocSteps(await this.#ask('GET', path)),
        read: decodeTeamDocSteps,
        isSealedText: ({ steps }) => steps.some(({ stepJson }) => isSealedText(stepJson)),
        // With a fixed start, the version and the number of steps stand for the content, which
        // spares comparing the steps themselves.
        isSame: (a, b) => a.version === b.version && a.steps.length === b.steps.length,
      },
      hear,
    )
  }

  /** Null when there is none. */
  async get(docId: string): Promise<TeamDoc | null> {
    // No connection, a failed call and an unreadable answer all end as null here, and the read
    // goes on by HTTP.
    const live = await this.#callLive('query', 'get', { docId }).catch(() => null)
    const doc = decodeTeamDoc(live)
    if (doc && !isSealedText(doc.title) && !isSealedText(doc.docJson)) return doc
    const answer = await this.#ask('GET', docPath(docId)).catch((error: HttpJsonError) => {
      // The decoder turns this null into the result null. Any other status rejects, so a document
      // that is gone differs from one that couldn't be loaded.
      if (error.status === 404) return null
      throw new Error(reasonOf(error, "Couldn't load the doc."))
    })
    return decodeTeamDoc(answer)
  }

  /**
   * Resolves with `ok: false` when the cloud has answered well but hasn't confirmed the steps, so
   * callers must look at `ok` as well as catch.
   */
  async pushSteps({ docId, ...push }: TeamDocPush): Promise<{ ok: boolean; version: number }> {
    const answer = await this.#ask('POST', `${docPath(docId)}/steps`, push).catch((error: HttpJsonError) => {
      // Most 4xx statuses are final, but 408 (timeout) and 429 (too many requests) pass with time.
      // So 409 rejects with `TeamDocRejectedError`, and 429 or 503 with a plain error.
      const isRefused = error.status >= 400 && error.status < 500 && error.status !== 408 && error.status !== 429
      if (isRefused) throw new TeamDocRejectedError({ message: reasonOf(error, 'Not saved') })
      throw new Error(reasonOf(error, 'Offline'))
    })
    const told = recordOf(answer)
    // Without a version in the answer, the one on which the steps were made is given back.
    return { ok: told?.ok === true, version: numberOf(told?.version) ?? push.version }
  }

  async create(doc: TeamDocAccess): Promise<string> {
    const answer = await this.#ask('POST', '/docs', doc).catch(failWith("Couldn't create the doc."))
    const docId = textOf(recordOf(answer)?.docId)
    // A good status without an id is a failure too, since the caller could not open the document.
    if (!docId) throw new Error("Couldn't create the doc.")
    return docId
  }

  async update(docId: string, changes: Partial<TeamDocAccess & Pick<TeamDoc, 'archived'>>): Promise<void> {
    await this.#ask('PATCH', docPath(docId), changes).catch(failWith("Couldn't save the change."))
  }

  async uploadImage(docId: string, file: Blob): Promise<TeamDocImage> {
    const failure = "Couldn't upload."
    // The way is chosen once. When the upload over the connection fails, its error goes to the
    // caller and HTTP isn't tried.
    const answer = (await this.#access?.getClient())
      ? await this.#uploadLive(docId, file)
      : await this.#ask('POST', `${docPath(docId)}/images`, {
          mimeType: file.type,
          dataBase64: base64Encode(new Uint8Array(await file.arrayBuffer())),
        }).catch(failWith(failure))
    const { imageId, url } = recordOf(answer) ?? {}
    // Also catches the null by which `#uploadLive` says that one of its steps gave nothing.
    if (typeof imageId !== 'string' || typeof url !== 'string') throw new Error(failure)
    return { imageId, url, mimeType: file.type }
  }

  /**
   * Three steps that need each other in this order: the backend names a place, the bytes go there
   * and yield a storage id, and that id ties the image to the document.
   */
  async #uploadLive(docId: string, file: Blob): Promise<unknown> {
    const place = textOf(recordOf(await this.#callLive('mutation', 'generateImageUploadUrl', { docId }))?.uploadUrl)
    if (!place) return null
    const response = await fetch(place, { method: 'POST', headers: { 'content-type': file.type }, body: file })
    const storageId = response.ok ? textOf(recordOf(await response.json())?.storageId) : undefined
    if (!storageId) return null
    const image = { docId, storageId, mimeType: file.type, byteLength: file.size }
    return this.#callLive('mutation', 'attachImage', image)
  }

  team(): Promise<TeamDocMembers> {
    // A failed request gives an empty team instead of rejecting, so the caller can't tell the two
    // apart.
    return this.#ask('GET', '').then(decodeTeamDocMembers, () => ({ members: [], viewer: false }))
  }

  /** Rejects with an `HttpJsonError`. */
  #ask(method: HttpMethod, path: string, body?: object): Promise<unknown> {
    return Effect.runPromise(cloudRequest(method, this.#path + path, body))
  }

  async #callLive(kind: BackendCall['kind'], name: string, args: JsonRecord): Promise<unknown> {
    // Null means that there is no connection, not that the backend has found nothing.
    if (!this.#access || !(await this.#access.getClient())) return null
    // The clock starts once the client is there, so connecting doesn't count. Losing the race
    // doesn't cancel the call: after 'Offline' a mutation may still have taken effect.
    const late = new Promise<never>((_, reject) => setTimeout(reject, LIVE_WITHIN_MS, new Error('Offline')))
    const call = callBackend(this.#access, { kind, path: `teamDocs:${name}`, args }, { retries: 0 })
    return Promise.race([call, late]).catch((error: Error | ConvexSyncError) => {
      // Only the tag in the error data tells a refusal. Without one of the known tags the failure
      // counts as a lost connection, with the first error as its cause.
      const tag = 'errorData' in error ? textOf(error.errorData?._tag) : undefined
      throw tag && refusals.includes(tag)
        ? new TeamDocRejectedError({ message: 'Not saved' })
        : new Error('Offline', { cause: error })
    })
  }

  /** Leaves the connection once it fails, and never comes back to it. */
  #watch<Value>({ live, ask, read, isSealedText, isSame }: Watched<Value>, hear: (value: Value) => void): () => void {
    let isStopped = false
    // Ends whatever runs at the moment: nothing yet, the followed query or the polling.
    let end = () => {}
    const poll = () => {
      // Ends the followed query before polling starts. The polling doesn't know what was heard
      // before, so its first value may repeat the last one.
      end()
      if (!isStopped) end = pollWithBackoff({ ask, isSame, everyMs: this.#pollMs }, hear)
    }
    const take = async (told: unknown) => {
      const value = read(told)
      // Only the cloud itself says what sealed texts mean.
      const plain = value !== null && isSealedText(value) ? await ask().catch(() => null) : value
      // Looks at `isStopped` after the wait, because the watch may have ended while the plain text
      // was asked for. An unreadable value is passed over in silence.
      if (plain !== null && !isStopped) hear(plain)
    }
    void (async () => {
      const connection = await this.#access?.getClient()
      // When the watch was ended during the wait for the client, nothing has been opened and
      // nothing may be opened any more.
      if (isStopped) return
      if (connection) end = connection.client.follow(live.path, live.args, take, poll)
      else poll()
    })()
    return () => {
      isStopped = true
      end()
    }
  }
}

interface Watched<Value> {
  readonly live: { readonly path: string; readonly args: JsonRecord }
  readonly ask: () => Promise<Value | null>
  readonly read: (told: unknown) => Value | null
  readonly isSealedText: (value: Value) => boolean
  readonly isSame: (a: Value, b: Value) => boolean
}

const docPath = (docId: string) => `/docs/${encodeURIComponent(docId)}`

/** The sentence of the cloud, if it has sent one. */
const reasonOf = ({ body = '', message, status }: HttpJsonError, fallback: string): string =>
  status === 0 ? message : (trimmedTextOf(parsedError(body)) ?? fallback)

/**
 * Made for `catch`: it always throws, so the awaited result keeps the type of the good answer.
 */
const failWith = (fallback: string) => (error: HttpJsonError) => {
  throw new Error(reasonOf(error, fallback))
}

/**
 * A body that isn't JSON gives undefined, and the fallback is shown. `{"error":"Too old"}` gives
 * `Too old`.
 */
function parsedError(body: string): unknown {
  try {
    return recordOf(JSON.parse(body))?.error
  } catch {
    return undefined
  }
}
