import { Effect } from 'effect'
import type { AccountCalls } from '#shared/ipc/calls/account.ts'
import type { AgentWorkCalls } from '#shared/ipc/calls/agent-work.ts'
import type { AllCalls } from '#shared/ipc/calls/all.ts'
import type { Reply, Said } from '#shared/ipc/calls/call.ts'
import type { IdeInvokeResult } from '#shared/ipc/invoke.ts'
import { isIn, type JsonRecord } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { callDesktopRpc } from './channel.ts'
import { hostGlobals } from './host-globals.ts'
import { getIdeBridge } from './ide-bridge.ts'

export type CallName = keyof AllCalls
/** What goes with a call; nothing for most. */
export type CallFields<Name extends CallName> = unknown extends Said<AllCalls[Name]> ? {} : Said<AllCalls[Name]>

/**
 * Asks the host for something. A host that is missing, fails or takes too long is an answer too. Fields of the answer are
 * read with care: not every host is of the same age as the page.
 */
export const askHost = <Name extends CallName>(
  name: Name,
  ...[said, limits]: {} extends CallFields<Name>
    ? [said?: CallFields<Name>, limits?: Limits]
    : [said: CallFields<Name>, limits?: Limits]
): Effect.Effect<Reply<AllCalls[Name]> & JsonRecord> =>
  callByName(name, { ...(said as JsonRecord | undefined) }, limits?.withinMs) as Effect.Effect<
    Reply<AllCalls[Name]> & JsonRecord
  >

interface Limits {
  readonly withinMs?: number
}

/** Programs that show the page in a web view answer these as messages, if at all. */
const answeredAsMessages: Readonly<Record<keyof AccountCalls | keyof AgentWorkCalls, true>> = {
  enterLocalOnly: true,
  exitLocalOnly: true,
  authMagicStart: true,
  authMagicVerify: true,
  authOAuth: true,
  authLogout: true,
  authSyncToken: true,
  creditsStatus: true,
  connectGitHub: true,
  cloudApi: true,
  setModel: true,
  getSubagents: true,
  getSubagentDetail: true,
  stopSubagent: true,
  sendSubagentMessage: true,
  getJobs: true,
  getJobDetail: true,
  stopJob: true,
}

/** For names that no table has. */
export const callByName = (name: string, said: JsonRecord, withinMs?: number): Effect.Effect<IdeInvokeResult> =>
  Effect.promise(() => call(name, said, withinMs))

async function call(name: string, said: JsonRecord, withinMs?: number): Promise<IdeInvokeResult> {
  if (!hostGlobals.VantrelDesktop && isIn(answeredAsMessages, name)) {
    const answer = await callDesktopRpc(name, said, withinMs)
    return answer ? { ok: true, ...answer } : { ok: false, error: NO_ANSWER }
  }
  const bridge = getIdeBridge()
  if (!bridge) return { ok: false, error: NO_HOST }
  const answer = bridge.invokeIde(name, said).catch((error) => ({ ok: false, error: messageOf(error) }))
  return withinMs === undefined ? answer : Promise.race([answer, afterwards(withinMs)])
}

const NO_HOST = 'Vantrel desktop bridge is not available.'
const NO_ANSWER = 'Vantrel Desktop does not answer.'

const afterwards = (withinMs: number) =>
  new Promise<IdeInvokeResult>((resolve) => setTimeout(resolve, withinMs, { ok: false, error: NO_ANSWER }))
