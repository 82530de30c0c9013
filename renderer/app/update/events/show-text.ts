import { set } from '#platform/page/index.ts'
import { stableStreamingPrefix } from '../../../session/stable-text.ts'
import type { AppModel } from '../../model/app-model.ts'
import type { AppStep } from '../../model/app-shape.ts'
import { ScheduleAppStreamFlush } from '../../model/commands/turns.ts'
import { growingReply } from './turn.ts'

/** Text shows at most once in this time, however fast it comes. */
const FRAME_MS = 48
/** After so long without new text, all that has arrived is shown. */
const IDLE_FLUSH_MS = 120

/** No text of the reply is held back, and no timer for an older one counts. */
export const noHeldText = ({ flushGen }: AppModel) => ({
  lastDeliveryAt: -1,
  idleTimerArmed: false,
  idleFlushDueAt: 0,
  flushGen: flushGen + 1,
})

/** Shows what has arrived of the growing reply, as far as it's time for that. A timer takes care of the rest. */
export function showText(model: AppModel, at: number): AppStep {
  const { idleTimerArmed, lastDeliveryAt, messages } = model
  const place = growingReply(model)
  const reply = messages[place]!
  const { text, rawText } = reply
  if (!rawText) return [set(model, { lastDeliveryAt: -1, idleFlushDueAt: 0 })]

  const stableText = stableStreamingPrefix(rawText)
  const isLonger = stableText.length > text.length
  const isTooSoon = isLonger && lastDeliveryAt >= 0 && at - lastDeliveryAt < FRAME_MS
  const shownText = isLonger && !isTooSoon ? stableText : text
  const shown =
    shownText === text
      ? model
      : set(model, { messages: messages.with(place, { ...reply, text: shownText }), lastDeliveryAt: at })
  if (shownText === rawText) return [set(shown, { idleFlushDueAt: 0 })]

  const wakeAt = isTooSoon ? lastDeliveryAt + FRAME_MS : at + IDLE_FLUSH_MS
  if (idleTimerArmed) return [set(shown, { idleFlushDueAt: wakeAt })]
  const gen = model.flushGen + 1
  return [
    set(shown, { idleFlushDueAt: wakeAt, idleTimerArmed: true, flushGen: gen }),
    ScheduleAppStreamFlush({ gen, delayMs: Math.max(1, wakeAt - at), wakeAt }),
  ]
}

/** Shows what was held back: first the text without a lone marker at its end, and then that too. */
export function flushText(model: AppModel, at: number): AppStep {
  const { flushGen: gen, idleFlushDueAt, messages, streaming } = model
  const disarmed = set(model, { idleTimerArmed: false, idleFlushDueAt: 0 })
  if (!streaming || idleFlushDueAt <= 0) return [disarmed]
  if (idleFlushDueAt > at) {
    return [model, ScheduleAppStreamFlush({ gen, delayMs: idleFlushDueAt - at, wakeAt: idleFlushDueAt })]
  }
  const place = growingReply(model)
  const reply = messages[place]
  if (!reply || reply.text === reply.rawText) return [disarmed]

  const stableText = stableStreamingPrefix(reply.rawText)
  const holdsBack = stableText.length > reply.text.length && stableText !== reply.rawText
  const text = holdsBack ? stableText : reply.rawText
  const shown = set(holdsBack ? model : disarmed, {
    messages: messages.with(place, { ...reply, text }),
    lastDeliveryAt: at,
  })
  if (!holdsBack) return [shown]
  const wakeAt = at + IDLE_FLUSH_MS
  return [set(shown, { idleFlushDueAt: wakeAt }), ScheduleAppStreamFlush({ gen, delayMs: IDLE_FLUSH_MS, wakeAt })]
}
