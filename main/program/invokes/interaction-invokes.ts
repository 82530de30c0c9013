import type { InteractionCalls } from '#shared/ipc/calls/interactions.ts'
import { textOf } from '#shared/json/fields.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { CloudInteractionsClient, type Resumption } from '../../host/account/cloud-interactions-client.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'

/** Questions that agents have put to people through the cloud, and the sessions that go on with the answers. */
export const interactionInvokes = invokeFamily<InteractionCalls, DesktopRuntime>({
  proHydrateSession: (runtime, { cwd, localSessionId, projectId }) =>
    clientOf(runtime).hydrateSessionContext({
      cwd: textOf(cwd),
      projectId: textOf(projectId),
      localSessionId: textOf(localSessionId),
    }),
  proSyncResumeQueue: (runtime, { cwd, localSessionId }) =>
    clientOf(runtime).syncResumeQueueOnce({ cwd: textOf(cwd), localSessionId: textOf(localSessionId) }),
  proConfirmInteractionResume: (runtime, { choiceId, conversationId, cwd, freeformText, interactionId }) =>
    clientOf(runtime).confirmAndFeedSession({
      interactionId: textOf(interactionId) ?? '',
      conversationId: textOf(conversationId),
      cwd: textOf(cwd),
      choiceId: textOf(choiceId),
      freeformText: textOf(freeformText),
    }),
})

let client: CloudInteractionsClient | undefined

/** One for the life of the program: it remembers which sessions have gone on. */
function clientOf(runtime: DesktopRuntime): CloudInteractionsClient {
  client ??= new CloudInteractionsClient({
    async getAuthSession() {
      const { authManager, authVerified, localOnlyMode } = runtime
      if (!authVerified || localOnlyMode) return null
      await authManager.getFreshAuthHeader() // renews a token that ends soon
      return authManager.currentSession
    },
    getActiveCwd: () => runtime.activeCwd,
    getActiveConversationId: () => runtime.engine.getActiveConversationId(),
    injectPromptIntoSession: (resumption) => runTurn(runtime, resumption),
    emitIdeEvent: runtime.windowBus.pushIdeEventToWeb,
  })
  return client
}

/** Lets Agent Tavik answer in the conversation. True when the turn came to its end. */
async function runTurn({ engine }: DesktopRuntime, { conversationId, cwd, prompt }: Resumption): Promise<boolean> {
  if (!prompt.trim()) return false
  const { promise: ended, resolve } = Promise.withResolvers<boolean>()
  const stopListening = engine.addEventListener((event) => {
    if (event.kind !== 'ended' || event.conversationId !== conversationId) return
    resolve(event.ending === 'finished' || event.ending === 'acknowledged')
  })
  try {
    await engine.sendPrompt(prompt, { conversationId, cwd, model: AGENT_TAVIK_MODEL_OPTION_ID })
    return await ended
  } finally {
    stopListening()
  }
}
