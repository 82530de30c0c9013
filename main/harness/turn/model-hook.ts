/*
 * Takes a request for a model, lets `chooseTieredModel` pick another id and writes it back into
 * the request, counting each change for diagnostics. Without a pick the request stays as it came.
 */
import type { SessionHooks } from '#platform/engine/index.ts'
import type { HarnessPluginContext } from '../context.ts'
import { chooseTieredModel } from '../prompt/tiered-model.ts'
import { subagentBinding } from '../session/subagents.ts'

/** Gives titles and scouts a faster model of the same provider. */
export function resolveModel(harness: HarnessPluginContext, request: SessionHooks['experimental.model.resolve']): void {
  const { cfg, diag, providers } = harness
  const { agent, kind, model, sessionID } = request
  if (!providers.isAllowed(model.providerID)) return
  // A session without a subagent binding counts as one without a model of its own.
  const { nextModelId, reason } = chooseTieredModel({
    enabled: cfg.tieredModelRouting,
    providerID: model.providerID,
    currentModelId: model.id,
    agent,
    kind,
    hasExplicitSubagentModelOverride: subagentBinding.peek(sessionID)?.explicitModel ?? false,
    fastModelOverride: cfg.fastModelId,
  })
  if (!nextModelId) return
  request.model = { providerID: model.providerID, id: nextModelId }
  diag.tieredModelRoutes++
  // Every reason other than `title` is counted as a subagent's.
  if (reason === 'title') diag.tieredTitleRoutes++
  else diag.tieredSubagentFastRoutes++
}
