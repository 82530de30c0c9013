/*
 * Makes the engine plugin for the cloud's models. When it starts, it registers the provider and
 * its default model, adds a system notice to the conversation unless that is switched off, and
 * hands requests and answers to one `CloudRequests`, which keeps what it learns for as long as the
 * plugin runs. Failures which that object can't repair come back through `decideRetry`, which
 * waits, asks again, gives up or leaves the decision to the engine.
 */
import { Effect } from 'effect'
import { defaultModel, define, type EnginePlugin, type SessionHooks } from '#platform/engine/index.ts'
import { cloudModelCatalog, cloudProviderId, defaultCloudModelId } from '#shared/models/cloud-models.ts'
import type { ProviderCallbacks } from '../kit/callbacks.ts'
import { handleRequests } from '../kit/hooks.ts'
import { buildProviderInfo } from '../kit/provider-records.ts'
import { countFailures, isConnectionLost, isUnreachable, retryLater, retryWhenReachable } from '../retry-later.ts'
import { type CloudRequestOptions, CloudRequests } from './cloud-requests.ts'
import { resolveCloudInferenceUrl } from './inference-url.ts'
import { isTransientProviderFailure } from './transient-failure.ts'

export interface CloudProviderOptions extends CloudRequestOptions, Pick<ProviderCallbacks, 'onTurnStatus'> {
  /** What the person wants every conversation to know. */
  readonly getPinnedContext?: () => string
  /** False when somebody else tells the model where it is. */
  readonly includeDefaultSystemNotice?: boolean
}

/** The models of the cloud, for whoever is signed in. */
export function createNeonCloudProvider(options: CloudProviderOptions): EnginePlugin {
  return define({
    id: 'vantrel.provider.neon',
    effect: Effect.fnUntraced(function* (engine) {
      const requests = new CloudRequests(options)
      yield* engine.provider.transform((providers) => {
        // The address for the provider's record. `CloudRequests.prepare` works it out again for
        // each request, so a change of origin takes effect without a new registration.
        const url = resolveCloudInferenceUrl(options.getApiOrigin(), options.getInferenceUrl?.())
        providers.add(buildProviderInfo(cloudProviderId, 'Vantrel Cloud', url, 'vantrel-session-managed', models))
      })
      yield* engine.model.transform((defaults) => defaults.set(cloudProviderId, defaultCloudModelId))

      // Left out means wanted; only an explicit false turns the notice off.
      if (options.includeDefaultSystemNotice !== false) {
        const addNotice = ({ system }: SessionHooks['context']) => {
          // The pinned text is fetched each time the hook runs, so an edit reaches conversations
          // that are already going.
          system.push({ type: 'text', text: buildRuntimeSystemPrompt(options.getPinnedContext?.() ?? '') })
        }
        engine.session.hook('context', addNotice, { providerID: cloudProviderId })
      }
      handleRequests(engine, cloudProviderId, {
        prepare: (event) => requests.prepare(event),
        receive: (event) => requests.receive(event),
        decideRetry: (failure) => decideRetry(failure, options),
      })
    }),
  })
}

const models = cloudModelCatalog.map(({ id, name, contextLimit, outputLimit }) => ({
  ...defaultModel(cloudProviderId, id),
  name,
  capabilities: { tools: true, temperature: true, input: ['text', 'image', 'pdf'], output: ['text'] } as const,
  limit: { context: contextLimit, output: outputLimit },
}))

/**
 * Blank pinned text leaves out its heading as well, so the model doesn't see an empty section.
 */
function buildRuntimeSystemPrompt(pinnedContext: string): string {
  const pinned = pinnedContext.trim()
  return [
    '# Vantrel Runtime',
    'You are running inside Vantrel powered by Gemini 4 Neon.',
    '- Answer conversational greetings or general questions directly without tools unless workspace inspection is needed.',
    '- Keep exploration tightly bounded to the target files and direct callers/tests needed for the task.',
    '- Never display third-party or retired product branding; refer to the workspace as Vantrel.',
    ...(pinned ? ['', '# Pinned Workspace Context', pinned] : []),
  ].join('\n')
}

/**
 * Attempts 1 to 3 may be followed by another, the fourth failure is final.
 */
const mostAttempts = 3
/** The account has to change before these pass. */
const accountStatuses: readonly (number | undefined)[] = [401, 402, 403]

/** What isn't decided here is left to the engine. */
function decideRetry(failure: SessionHooks['retry'], options: CloudProviderOptions): void {
  const { error } = failure
  // Comes before the count, so waiting for a cloud that can't be reached isn't cut off by
  // `mostAttempts`.
  if (isUnreachable(error.message)) {
    failure.decision = retryWhenReachable(failure, 'The cloud', options)
    return
  }
  const attempt = countFailures(failure, 'answered')
  // Has to come before the texts are looked at: a 402 whose message sounds temporary must not be
  // asked again.
  if (accountStatuses.includes(error.status) || attempt > mostAttempts) {
    failure.decision = { retry: false, delayMs: 0 }
  } else if (
    isConnectionLost(error.message) ||
    isTransientProviderFailure(error.status, `${error.message}\n${error.response?.body ?? ''}`)
  ) {
    // The delay doubles: 500 ms for attempt 1, then 1000 and 2000.
    failure.decision = retryLater(failure, 500 * 2 ** (attempt - 1), options)
  }
}
