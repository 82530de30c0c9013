import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import type { IdeInvokeResult } from '#shared/ipc/invoke.ts'
import { trimmedTextOf } from '#shared/json/fields.ts'
import { getIdeBridge } from '../../host-bridge/ide-bridge.ts'

/** What came of it, or why nothing did. */
export interface AsideAnswer {
  readonly answer: string | null
  readonly error: string | null
}

/** Asks the model something beside the conversation. */
export const AskAside = command(
  'chat/AskAside',
  ({ question }: { question: string }) =>
    Effect.map(
      askHost('ideAskBtw', { question }),
      (reply): AsideAnswer => ({ answer: trimmedTextOf(reply.answer) ?? null, error: errorOf(reply) }),
    ),
  { mode: 'switch' },
)

/** Puts a summary in the place of what was said so far. Answers why that failed. */
export const CompactSession = command('chat/CompactSession', (session: { conversationId: string }) =>
  Effect.map(askHost('ideCompactSession', session), errorOf),
)

const errorOf = ({ ok, error }: IdeInvokeResult): string | null =>
  ok ? null : (trimmedTextOf(error) ?? 'That failed.')

const askHost = (method: string, params = {}): Effect.Effect<IdeInvokeResult> =>
  Effect.tryPromise(async () => {
    const reply = await getIdeBridge()?.invokeIde(method, params)
    return reply ?? { ok: false, error: 'Only Vantrel Desktop can do that.' }
  }).pipe(Effect.catch(({ cause }) => Effect.succeed({ ok: false, error: String(cause) })))
