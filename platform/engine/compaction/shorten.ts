import { Predicate } from 'effect'
import type { ModelMessage } from '../contract/records.ts'
import { estimateTokens } from '../model/usage.ts'
import { withoutMiddle } from '../model/without-middle.ts'

/** In tokens. Names and ids are shorter. */
const shortestCut = 125

/**
 * The messages in about `room` tokens: the longest texts in them lose their middle, as much of it as is needed. None
 * keeps more than a quarter of the room.
 */
export function shortened(messages: readonly ModelMessage[], room: number): readonly ModelMessage[] {
  let fitting = messages
  for (let longest = room / 4; estimateTokens(fitting) > room && longest >= shortestCut; longest /= 2) {
    fitting = JSON.parse(
      JSON.stringify(messages, (_, value) => (isText(value) ? withoutMiddle(value, longest) : value)),
    )
  }
  return fitting
}

const isText = (value: unknown): value is string => Predicate.isString(value) && !value.startsWith('data:')
