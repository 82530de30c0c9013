/*
 * Lets pages choose the model and look at, message or stop subagents and jobs, all by way of the
 * engine. Apart from the choice of a model, each call goes through `ask`, which wants a signed-in
 * person or local mode and turns a failure into an answer. Such an answer still carries the field
 * that the page reads, empty or null.
 */
import type { AgentWorkCalls } from '#shared/ipc/calls/agent-work.ts'
import { type JsonRecord, listOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { isSignedInOrLocal } from '../prompts/is-signed-in-or-local.ts'

type Answer = { readonly ok: boolean; readonly error?: string } & JsonRecord
type Ask = (runtime: DesktopRuntime, said: JsonRecord) => Promise<Answer>

/** What works beside the turn of a conversation: subagents and jobs. */
export const agentWorkInvokes = invokeFamily<AgentWorkCalls, DesktopRuntime>({
  // Not wrapped in `ask`: it works without an account, and an error from the runtime goes on to
  // the caller.
  async setModel(runtime, { model }) {
    const { selectedModel } = runtime.selectModel(textOf(model) ?? '')
    return { ok: true, selectedModel }
  },
  getSubagents: ask({ subagents: [] }, async ({ engine }, { conversationId, knownChildIds }) => ({
    ok: true,
    subagents: await engine.hydrateSubagentsForConversation(
      textOf(conversationId),
      listOf(knownChildIds, trimmedTextOf),
    ),
  })),
  getSubagentDetail: ask({ subagent: null }, async ({ engine }, { subagentId }) => {
    const subagent = await engine.getSubagentDetail(textOf(subagentId) ?? '')
    // An unknown subagent is no failure of the call: the answer is `ok: false` with a null
    // `subagent` and no `error`.
    return { ok: subagent !== null, subagent }
  }),
  stopSubagent: ask({}, ({ engine }, { subagentId }) => engine.stopSubagent(textOf(subagentId) ?? '')),
  sendSubagentMessage: ask({}, ({ engine }, { subagentId, text }) =>
    engine.sendSubagentMessage(textOf(subagentId) ?? '', textOf(text) ?? ''),
  ),
  getJobs: ask({ jobs: [] }, async ({ engine }, { conversationId }) => ({
    ok: true,
    jobs: await engine.hydrateJobsForConversation(textOf(conversationId)),
  })),
  getJobDetail: ask({ job: null }, async ({ engine }, { jobId }) => {
    const job = await engine.getJobDetail(textOf(jobId) ?? '')
    // The same rule as for subagents, with `job` as the field.
    return { ok: job !== null, job }
  }),
  stopJob: ask({}, ({ engine }, { jobId }) => engine.stopJob(textOf(jobId) ?? '')),
})

/** `nothing` stands in the answer when there is none. */
function ask(nothing: object, asked: Ask): Ask {
  return async (runtime, said) => {
    // Signed out, `getSubagents` gives { ok: false, error: 'Not logged in.', subagents: [] }, so a
    // page can go through the list without checking first. `nothing` is spread last and must not
    // hold `ok` or `error`, or it would replace them.
    if (!isSignedInOrLocal(runtime)) return { ok: false, error: 'Not logged in.', ...nothing }
    try {
      // Without the `await` a rejection would pass by the `catch`.
      return await asked(runtime, said)
    } catch (error) {
      return { ok: false, error: messageOf(error), ...nothing }
    }
  }
}
