/*
 * Answers messages from a page by their method name. Handlers in a table pick their fields out of
 * the untyped message, call the runtime and give an object with `ok`; `ask` puts a sign-in check
 * and error handling around most of them. Methods of local models are told by their prefix and
 * passed on.
 */
import type { AgentMessage } from '#shared/ipc/events.ts'
import { listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { isSignedInOrLocal } from './is-signed-in-or-local.ts'

type Answer = { readonly ok: boolean; readonly [field: string]: unknown }
type Ask = (runtime: DesktopRuntime, message: AgentMessage) => Promise<Answer>

/** What a page asks, mostly of subagents and jobs. */
export const answeredMessages: Readonly<Record<string, Ask>> = {
  // Not wrapped in `ask`, so a model can be chosen without signing in. A missing id becomes blank,
  // and the answer names the model that was really saved.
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
    return { ok: job !== null, job }
  }),
  stopJob: ask({}, ({ engine }, { jobId }) => engine.stopJob(textOf(jobId) ?? '')),
}

/** Methods of the models on this computer, which know them by themselves. Null when none of them is meant. */
export async function askLocalModels({ localModels }: DesktopRuntime, message: AgentMessage): Promise<Answer | null> {
  // Null means "not mine", so the caller can look elsewhere; a failure gives an answer with `ok:
  // false`.
  if (!localModels || !message.method.startsWith('localModel')) return null
  try {
    return await localModels.handleInvoke(message.method, recordOf(message.params) ?? message)
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}

/** `nothing` stands in the answer when there is none. */
function ask(nothing: object, asked: Ask): Ask {
  return async (runtime, message) => {
    if (!isSignedInOrLocal(runtime)) return { ok: false, error: 'Not logged in.', ...nothing }
    try {
      // The `await` matters: without it a rejected promise would get past this `catch`. A failed
      // `getJobs` thus still answers with `jobs: []`, which the page can read as usual.
      return await asked(runtime, message)
    } catch (error) {
      return { ok: false, error: messageOf(error), ...nothing }
    }
  }
}
