/*
 * Reads the loosely typed arguments that pages send, hands them to SplitRouting and returns its
 * answer. Settings take a detour through readSettings, which checks each value and renames it to
 * its DesktopPrefs key, so that the patch holds just what may be saved.
 */
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { SplitRoutingCalls } from '#shared/ipc/calls/split-routing.ts'
import { booleanOf, type JsonRecord, listOf, numberOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import { summarizeHost } from './hosts.ts'
import type { SplitRouting } from './split-routing.ts'

/** What pages ask of other computers. */
export const routingInvokes = invokeFamily<SplitRoutingCalls, SplitRouting>({
  async splitRoutingListHosts(routing, { conversationId, force }) {
    // Nothing but a literal true skips the ten seconds for which refreshHosts reuses its last
    // list.
    const hosts = await routing.router.refreshHosts({ force: force === true })
    return { hosts: hosts.map(summarizeHost), routing: routing.describeSplitRoutingTargets(textOf(conversationId)) }
  },
  // Doesn't look for hosts: it shows what the last refreshHosts found, which is an empty list
  // before the first one.
  splitRoutingGetState: (routing, { conversationId }) => ({
    hosts: routing.router.getCachedHosts().map(summarizeHost),
    routing: routing.describeSplitRoutingTargets(textOf(conversationId)),
  }),
  // A missing target becomes "", which applyInferenceTarget takes for `local`.
  splitRoutingSetInferenceTarget: async (routing, { conversationId, target }) => ({
    routing: await routing.applyInferenceTarget(textOf(target) ?? '', textOf(conversationId)),
  }),
  // Without a cwd, a remote host falls back to its first workspace root or `/home`, while `local`
  // leaves the open folder as it is.
  splitRoutingSetExecutionTarget: async (routing, { conversationId, cwd, target }) => ({
    routing: await routing.applyExecutionTarget(textOf(target) ?? '', textOf(cwd), textOf(conversationId)),
  }),
  splitRoutingQualifyHost: (routing, { host, hostId }) => routing.qualifyInferenceHost(textOf(host) ?? textOf(hostId)),
  splitRoutingRevokeHost(routing, { baseUrl, conversationId, hostId }) {
    // The id wins over the address when both are given.
    const key = trimmedTextOf(hostId) ?? trimmedTextOf(baseUrl)
    return key ? routing.revoke(key, textOf(conversationId)) : { ok: false, error: 'No host is named.' }
  },
  splitRoutingUpdateShareSettings: (routing, { conversationId, ...settings }) =>
    routing.updateSettings(readSettings(settings), textOf(conversationId)),
})

const longestIdleMin = 24 * 60

/** What isn't valid changes nothing. */
function readSettings(said: JsonRecord): Partial<DesktopPrefs> {
  const share = booleanOf(said.shareInferenceOverTailnet)
  // Rounded, then clamped to 0 through 1440 when the patch is built: 2000 gives 1440, -5 gives 0.
  // Zero is a valid value, hence the check against undefined.
  const idleMin = numberOf(said.idleUnloadMin)
  const egress = (['scrub_secrets', 'raw_owner_only'] as const).find((policy) => policy === said.secretEgressPolicy)
  const failover = (['ask', 'fallback_local', 'fail_closed'] as const).find((policy) => policy === said.failoverPolicy)
  // Anything but an array leaves the saved addresses alone. An empty array is truthy, so it
  // replaces them.
  const urls = Array.isArray(said.manualInferenceUrls) ? listOf(said.manualInferenceUrls, trimmedTextOf) : undefined
  return {
    ...(share !== undefined && { tailnetInferenceShareEnabled: share }),
    ...(idleMin !== undefined && {
      tailnetInferenceIdleUnloadMin: Math.min(Math.max(Math.round(idleMin), 0), longestIdleMin),
    }),
    ...(egress && { agentTavikSecretEgressPolicy: egress }),
    ...(failover && { agentTavikFailoverPolicy: failover }),
    ...(urls && { agentTavikManualInferenceUrls: urls }),
  }
}
