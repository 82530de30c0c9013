import type { IdeEvent } from '#shared/ipc/events.ts'
import { type JsonRecord, listOf, recordOf, textOf } from '#shared/json/fields.ts'
import { untilLeft } from '../../base/person.ts'
import type { CloudSession } from './cloud-account.ts'
import { CloudApi, isGood } from './cloud-api.ts'

const requestLimit = 10_000
const ownHarness = 'vantrel-desktop'
const emptyQueue = { items: [], autoInjectCount: 0, confirmReadyCount: 0 }

export interface CloudInteractionsOptions {
  /** Its token must still be good. */
  readonly getAuthSession: () => Promise<CloudSession | null>
  readonly getActiveCwd: () => string
  readonly getActiveConversationId: () => string
  /** True when the prompt was run. */
  readonly injectPromptIntoSession: (resumption: Resumption) => Promise<boolean>
  readonly emitIdeEvent?: (event: IdeEvent) => void
}

/** How an agent's session goes on with a person's answer. */
export interface Resumption {
  readonly conversationId: string
  readonly prompt: string
  /** What the answer forbids the agent from now on. */
  readonly constraintRule: string
}

/** What the caller knows of a session. */
interface SessionPlace {
  readonly cwd?: string
  readonly localSessionId?: string
  /** The kind of program that runs it. */
  readonly harness?: string
}

/**
 * Questions that agents have put to people through the cloud. For each that was answered, the cloud has a prompt with
 * which the agent's session goes on here.
 */
export class CloudInteractionsClient {
  readonly #options: CloudInteractionsOptions
  /**
   * Sessions that go on or have gone on, by interaction. The cloud offers one until it's told, so it may come again while
   * the turn runs, or when the word got lost.
   */
  readonly #resumed = new Map<string, Promise<boolean>>()

  constructor(options: CloudInteractionsOptions) {
    this.#options = options
  }

  /** What the cloud knows that helps at the beginning of a session. */
  async hydrateSessionContext({ cwd, harness, localSessionId, projectId }: SessionPlace & { projectId?: string } = {}) {
    const query = {
      cwd: cwd || this.#options.getActiveCwd(),
      projectId,
      localSessionId: localSessionId || this.#options.getActiveConversationId(),
      harness: harness || ownHarness,
    }
    const { json } = await this.#request('GET', `/api/context/session-start${queryOf(query)}`)
    const count = (facts: unknown) => listOf(facts, (fact) => fact).length
    return {
      ok: json !== null,
      matchedProjectId: textOf(recordOf(json?.matchedProject)?.id) ?? null,
      userFactCount: count(json?.userFacts),
      projectFactCount: count(json?.projectFacts),
      teamFactCount: count(json?.teamFacts),
      renderedContextMarkdown: textOf(json?.renderedContextMarkdown) ?? '',
      resumeQueue: recordOf(json?.resumeQueue) ?? emptyQueue,
    }
  }

  /** Lets the sessions go on whose answers have come, and gives the ones that wait for the person's word. */
  async syncResumeQueueOnce({ cwd, harness, localSessionId }: SessionPlace = {}) {
    const left = untilLeft()
    const query = queryOf({ harness: harness || ownHarness, localSessionId, cwd })
    const { json } = await this.#request('GET', `/api/interactions/resume-queue${query}`)
    const autoInjectedIds: string[] = []
    const confirmReadyItems: JsonRecord[] = []
    for (const item of listOf(json?.items, recordOf)) {
      if (left.aborted) break
      const { id, boundSessionId } = readInteraction(item)
      const resumption = this.#resumptionOf(item, boundSessionId || localSessionId)
      const { conversationId, constraintRule: appliedConstraintRule } = resumption
      if (item.deliveryMode !== 'auto_inject' || !conversationId) {
        const respondentLabel = textOf(item.respondentLabel) ?? ''
        const event = { interactionId: id, conversationId, respondentLabel, appliedConstraintRule }
        this.#options.emitIdeEvent?.({ kind: 'pro_interaction_confirm_ready', ...event })
        confirmReadyItems.push(item)
      } else if (await this.#resume(id, resumption, 'auto')) {
        await this.#request('POST', ackPath(id), {})
        autoInjectedIds.push(id)
      }
    }
    return { ok: json !== null, autoInjectedIds, confirmReadyItems }
  }

  /** The person has said that the session shall go on, perhaps with a choice of their own. */
  async confirmAndFeedSession(confirmed: {
    readonly interactionId: string
    readonly conversationId?: string
    readonly choiceId?: string
    readonly freeformText?: string
  }) {
    const { interactionId, choiceId, conversationId, freeformText } = confirmed
    const { json, error } = await this.#request('POST', ackPath(interactionId), {
      confirmPending: true,
      ...(choiceId && { choiceId }),
      ...(freeformText && { freeformText }),
    })
    if (!json) return { ok: false, injected: false, resumePrompt: '', ...(error && { error }) }
    const resumption = this.#resumptionOf(json, conversationId || readInteraction(json).boundSessionId)
    const injected = resumption.conversationId !== '' && (await this.#resume(interactionId, resumption, 'confirm'))
    return { ok: true, injected, resumePrompt: resumption.prompt }
  }

  #resumptionOf(answered: JsonRecord, conversationId?: string): Resumption {
    return {
      conversationId: conversationId || this.#options.getActiveConversationId(),
      prompt: textOf(answered.resumePrompt) ?? '',
      constraintRule: textOf(answered.appliedConstraintRule) ?? '',
    }
  }

  /** Once for each interaction. One that couldn't go on may try again. */
  #resume(interactionId: string, resumption: Resumption, mode: 'auto' | 'confirm'): Promise<boolean> {
    const run = async () => {
      const isDone = await this.#options.injectPromptIntoSession(resumption).catch(() => false)
      const { conversationId } = resumption
      if (isDone) this.#options.emitIdeEvent?.({ kind: 'pro_interaction_resumed', interactionId, conversationId, mode })
      else this.#resumed.delete(interactionId)
      return isDone
    }
    const resumed = this.#resumed.get(interactionId) ?? run()
    this.#resumed.set(interactionId, resumed)
    return resumed
  }

  /** Without `json` there's a reason, unless the cloud said nothing that can be read. */
  async #request(
    method: string,
    path: string,
    body?: JsonRecord,
  ): Promise<{ json: JsonRecord | null; error?: string }> {
    const left = untilLeft()
    const session = await this.#options.getAuthSession()
    if (!session) return { json: null, error: 'Not logged in to Vantrel Cloud' }
    const api = new CloudApi(session.origin)
    const answer = await api.request(method, path, { body, token: session.accessToken, limit: requestLimit })
    if (left.aborted) return { json: null, error: 'The account has changed meanwhile.' }
    if (isGood(answer)) return { json: answer.json }
    return { json: null, error: api.reasonOf(answer, `HTTP ${answer.status}`) }
  }
}

/** Which session an interaction belongs to, as far as it says. */
function readInteraction(answered: JsonRecord) {
  const interaction = recordOf(answered.interaction)
  const binding = recordOf(interaction?.localSessionBinding)
  return {
    id: textOf(interaction?.interactionId) ?? '',
    boundSessionId: textOf(binding?.localSessionId),
  }
}

const ackPath = (interactionId: string) => `/api/interactions/${encodeURIComponent(interactionId)}/ack-resume`

function queryOf(fields: Readonly<Record<string, string | undefined>>): string {
  const query = new URLSearchParams()
  for (const [name, value] of Object.entries(fields)) if (value) query.set(name, value)
  return `?${query}`
}
