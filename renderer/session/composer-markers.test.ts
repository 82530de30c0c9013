/*
 * Pins the line that both decoders draw between arguments that say nothing, which give empty
 * lists, and a foreign tool name or unreadable arguments, which give null.
 */
import { expect, test } from 'vitest'
import { decodeComposerContext, decodeQueuedTurnsMarker } from './composer-markers.ts'

test('what came with a prompt, without what cannot be read', () => {
  const chip = { id: 'c', kind: 'file', label: '@a.ts' }
  const author = { accountId: 'a1', name: 'Ada' }
  // The chip of kind 'odd' is dropped by itself, and the blanks around ' env ' are trimmed.
  const args = JSON.stringify({ contextChips: [chip, { ...chip, kind: 'odd' }], environmentId: ' env ', author })
  const nothing = { attachments: [], fileAttachments: [], contextChips: [] }
  expect(decodeComposerContext('__vx_composer_context__', args)).toEqual({
    ...nothing,
    contextChips: [chip],
    environmentId: 'env',
    author,
  })
  expect(decodeComposerContext('__vx_composer_context__', '{}')).toEqual(nothing)
  // Valid JSON is not enough: the arguments have to be a record.
  expect(decodeComposerContext('__vx_composer_context__', '[]')).toBeNull()
  expect(decodeComposerContext('Bash', args)).toBeNull()
})

test('an empty queue is not an unreadable one', () => {
  expect(decodeQueuedTurnsMarker('__vx_queued_turns__', '{}')).toEqual([])
  expect(decodeQueuedTurnsMarker('__vx_queued_turns__', ' ')).toBeNull()
})
