import type { InteractionCalls } from '#shared/ipc/calls/interactions.ts'
import { textOf } from '#shared/json/fields.ts'
import { CloudInteractionsClient } from '../../host/account/cloud-interactions-client.ts'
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
  proConfirmInteractionResume: (runtime, { choiceId, conversationId, freeformText, interactionId }) =>
    clientOf(runtime).confirmAndFeedSession({
      interactionId: textOf(interactionId) ?? '',
      conversationId: textOf(conversationId),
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
    injectPromptIntoSession: (resumption) => runtime.tavikControl.goOnWithAnswer(resumption),
    emitIdeEvent: runtime.windowBus.pushIdeEventToWeb,
  })
  return client
}
