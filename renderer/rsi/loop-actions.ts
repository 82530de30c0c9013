import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import { extractErrorText } from '../base/error-text.ts'
import { cloudRequest, type HttpJsonError } from '../cloud/http-json.ts'
import { foldRsiLoopRecord, knownLoop, statusIn } from './fold-loop.ts'
import { type RsiCardAction, rsiLoopOverrides, setRsiLoopOverride } from './loop-overrides.ts'
import { type RsiLoop, type RsiLoopStatus, rsiMoney } from './records.ts'

interface AboutLoop {
  readonly loopId: string
  /** As the conversation tells it; what the cloud's answer leaves out stays. */
  readonly loop: RsiLoop | null
}

export interface RsiLoopAction extends AboutLoop {
  readonly kind: RsiCardAction
  /** The monthly cap to set. */
  readonly capMicros?: number
  /** Where the loop reports; empty for none. */
  readonly conversationId: string
}

/** Gives the reason when the cloud hasn't done it. What it answers is kept for the whole page. */
export const ActOnRsiLoop = command(
  'vantrel/ActOnRsiLoop',
  (action: RsiLoopAction): Effect.Effect<string | null> => {
    const cap = action.capMicros === undefined ? undefined : sentCap(action.capMicros)
    const ended = { busyAction: null, selectingCapMicros: null }
    setRsiLoopOverride(action.loopId, { busyAction: action.kind, selectingCapMicros: cap ?? null })
    return Effect.match(answerTo(action, cap), {
      onSuccess(answer) {
        const { kind, loopId } = action
        const known = rsiLoopOverrides()[loopId]?.loop ?? action.loop
        const loop = settled({ loopId, loop: known }, answer, cap, statusWhenDone[kind])
        setRsiLoopOverride(loopId, { loop, ...ended })
        return null
      },
      onFailure(error) {
        setRsiLoopOverride(action.loopId, ended)
        return reasonOf(error)
      },
    })
  },
  { mode: 'queue' },
)

/** A conversation tells how a loop was when somebody last spoke of it. Without an answer, that has to do. */
export const LoadRsiLoopStatus = command(
  'vantrel/LoadRsiLoopStatus',
  (about: AboutLoop): Effect.Effect<void> => {
    const { loopId } = about
    const before = rsiLoopOverrides()[loopId]
    return Effect.match(invoke('status', { loop_id: loopId }), {
      onSuccess(answer) {
        // What the person has done meanwhile is newer.
        if (rsiLoopOverrides()[loopId] !== before) return
        setRsiLoopOverride(loopId, { loop: settled({ loopId, loop: before?.loop ?? about.loop }, answer) })
      },
      onFailure: () => undefined,
    })
  },
  { mode: 'switch' },
)

const sentCap = (micros: number) => Math.max(rsiMoney.smallestCap, Math.trunc(micros))

/** For answers that name no status. */
const statusWhenDone: Readonly<Record<RsiCardAction, RsiLoopStatus | undefined>> = {
  select_cap: undefined,
  start: 'active',
  pause: 'paused_user',
  resume: 'active',
  raise_cap: 'active',
}

function answerTo(action: RsiLoopAction, cap: number | undefined): Effect.Effect<JsonRecord, HttpJsonError> {
  const { kind, loopId: loop_id } = action
  const conversationId = action.conversationId.trim()
  const place = { loop_id, ...(conversationId && { conversation_id: conversationId }) }
  const setCap = (auto_resume: boolean) =>
    invoke('guard.configure_cutoff', { loop_id, monthly_cap_usd_micros: cap, auto_resume })
  switch (kind) {
    case 'select_cap':
      return setCap(false)
    case 'raise_cap':
      return setCap(true)
    case 'pause':
      return invoke('pause', { loop_id })
    case 'resume':
      return invoke('resume', place)
    case 'start':
      return Effect.gen(function* () {
        if (cap !== undefined) yield* setCap(false)
        const started = yield* invoke('start', place)
        // It runs, whether or not the cloud can say more about it.
        const status = yield* Effect.orElseSucceed(invoke('status', { loop_id }), () => ({}))
        return { ...started, ...status }
      })
  }
}

const invoke = (action: string, input: object): Effect.Effect<JsonRecord, HttpJsonError> =>
  Effect.map(
    cloudRequest('POST', '/api/v1/invoke', { action: `vantrel.rsi.${action}`, input, options: { version: 1 } }),
    (answer) => recordOf(recordOf(answer)?.result) ?? {},
  )

/** The loop after an answer. The id stays the one that was asked about, whatever the answer leaves out. */
function settled(
  { loopId, loop: before }: AboutLoop,
  answer: JsonRecord,
  cap?: number,
  usualStatus?: RsiLoopStatus,
): RsiLoop | null {
  const loop = foldRsiLoopRecord(before && knownLoop(before), { record: answer, action: 'vantrel.rsi.status' })?.loop
  if (!loop) return before
  const status = statusIn(answer) ?? usualStatus ?? loop.status
  const rests = status === 'paused_user' || status === 'paused_cutoff'
  return {
    ...loop,
    loopId,
    status,
    monthlyCapUsdMicros: cap ?? loop.monthlyCapUsdMicros,
    ...(rests && { activeShift: null }),
  }
}

/** The cloud's own words, where it has any. */
function reasonOf({ body = '', message }: HttpJsonError): string {
  const told = extractErrorText(body)
  return told && told !== body.trim() ? told : extractErrorText(message)
}
