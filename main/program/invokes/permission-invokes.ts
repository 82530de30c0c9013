/*
 * Turns loosely typed calls from pages into replies to agents, panel registrations and verdicts on
 * computer use. A reply first finds the session that has asked, then goes to the engine, and the
 * request is closed in `openRequests` once the engine has taken it. Single fields are read with
 * readers such as `textOf`, and required ones that are missing become empty text or a refusal.
 */
import type { PermissionCalls } from '#shared/ipc/calls/permissions.ts'
import { booleanOf, type JsonRecord, listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import type { QuestionAnswers } from '../../engine/operations/answer-requests.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import { validateComputerUseEvaluatePayload } from '../../host/ipc/payload-checks.ts'
import { getMcpPanelRegistry } from '../../host/schemes/mcp-app-panel.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import type { OpenRequests } from '../pushes/open-requests.ts'
import { evaluateComputerUseAction } from './computer-use.ts'

/** What a person allows agents and their panels to do, and what they answer them. */
export const permissionInvokes = invokeFamily<PermissionCalls, DesktopRuntime>({
  async ideReplyPermission({ engine, openRequests }, { decision, ...params }) {
    const { id, message, sessionId } = requestOf(openRequests, params)
    // Nothing but a clear yes is one.
    const reply = decision === 'once' || decision === 'always' ? decision : 'reject'
    const ok = await engine.replyPermission(id, reply, sessionId, message)
    // A reply that the engine doesn't take leaves the request open, so it isn't lost from the list
    // that pages get.
    if (ok) openRequests.resolve(id, reply)
    return { ok }
  },
  async ideReplyQuestion({ engine, openRequests }, { answer, cancel, ...params }) {
    const { id, message, sessionId } = requestOf(openRequests, params)
    // Cancelling takes a literal `true`; the text `'true'` or a 1 still sends an answer. The
    // message goes along with a cancellation alone.
    const ok = await (cancel === true
      ? engine.cancelQuestion(id, sessionId, message)
      : engine.replyQuestion(id, answersOf(answer), sessionId))
    if (ok) openRequests.resolve(id, cancel === true ? 'cancelled' : 'replied')
    return { ok }
  },
  ideSavedPermissions: async ({ engine }) => ({ ok: true, permissions: await engine.listSavedPermissions() }),
  async ideRemovePermission({ engine }, { id }) {
    const ok = await engine.removeSavedPermission(textOf(id) ?? '')
    return { ok, permissions: await engine.listSavedPermissions() }
  },

  mcpPanelRegister(_, params) {
    const [namespace, panelId] = [textOf(params.namespace) ?? '', textOf(params.panelId) ?? '']
    // Trimming serves this test alone: names that pass go to the registry with the spaces they
    // came with.
    if (!namespace.trim() || !panelId.trim()) return { ok: false, error: 'namespace and panelId are required.' }
    const [title, htmlBody] = [textOf(params.title) ?? panelId, textOf(params.htmlBody) ?? '']
    return { ok: true, frameUrl: getMcpPanelRegistry().registerPanel({ namespace, panelId, title, htmlBody }) }
  },
  mcpPanelValidatePostMessage(_, { origin, payload, verifiedFrameSource }) {
    // A missing or merely truthy flag counts as a message from elsewhere.
    const isFromFrame = verifiedFrameSource === true
    const verdict = getMcpPanelRegistry().receivePostMessage(textOf(origin) ?? '', payload, isFromFrame)
    return { ok: verdict.ok, verdict }
  },
  computerUseEvaluate(_, params) {
    // A failed check is itself the answer, so the page gets its reason and nothing is evaluated.
    const request = validateComputerUseEvaluatePayload(params)
    return request.ok ? { ok: true, decision: evaluateComputerUseAction(request.value) } : request
  },
})

/** The agent that has asked need not be the one whose conversation is shown. */
const requestOf = (openRequests: OpenRequests, { id: givenId, message, sessionId }: JsonRecord) => {
  const id = textOf(givenId) ?? ''
  return { id, message: textOf(message), sessionId: textOf(sessionId) ?? openRequests.sessionOf(id) }
}

/**
 * Keeps the fields whose value is a text, a number, a boolean or a list of texts: `{ size: 'L',
 * count: 2, tags: ['a'], other: null }` loses just `other`. An answer that is no record gives no
 * fields.
 */
function answersOf(answer: unknown): QuestionAnswers {
  const answers: Record<string, QuestionAnswers[string]> = {}
  for (const [field, value] of Object.entries(recordOf(answer) ?? {})) {
    // Stays undefined for anything but an array, so that an object or null is dropped below
    // instead of passing for a list.
    const texts = Array.isArray(value) ? listOf(value, textOf) : undefined
    // Joined by `??` and not `||`, because `0` and `false` are answers too.
    const given = textOf(value) ?? numberOf(value) ?? booleanOf(value) ?? texts
    if (given !== undefined) answers[field] = given
  }
  return answers
}
