import { expect, test } from 'vitest'
import { isCheckpoint, isCompactedContextText, stripCheckpointWrapper, wrapCheckpoint } from './checkpoint.ts'

test('a checkpoint is known by its wrapper, its summary by its headings', () => {
  const summary = '## Active User Goal (Immutable)\nCurrent user request:\nMend the fence.'
  const twice = `<conversation-checkpoint epoch="2">\n${wrapCheckpoint(summary)}\n</conversation-checkpoint>`
  expect(isCheckpoint(twice)).toBe(true)
  expect(stripCheckpointWrapper(twice)).toBe(summary)
  expect(isCompactedContextText(twice)).toBe(true)
  expect(isCompactedContextText('What does "## Active User Goal (Immutable)" mean?')).toBe(false)
  expect(isCompactedContextText('')).toBe(false)
})
