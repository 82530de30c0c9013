/*
 * Checks which tool results are shortened, and that a second pass changes nothing.
 */
import { expect, test } from 'vitest'
import type { ModelMessage } from '#platform/engine/index.ts'
import { toolResultPruner } from './prune-results.ts'

/**
 * 411 characters, just above the default threshold of 400.
 */
const long = `first line\n${'x'.repeat(400)}`
const result = (value: string, type: 'text' | 'error' = 'text'): ModelMessage => ({
  role: 'tool',
  content: [{ type: 'tool-result', id: 'c', name: 'read', result: { type, value } }],
})

test('old, long results become a line, once', () => {
  const messages = [
    { role: 'user', content: long } as const,
    result(long),
    result('short'),
    result(long, 'error'),
    result(long),
  ]
  // 0 is raised to 1, so the newest result stays; of the three older ones, one is short and one is
  // an error.
  const pruned = toolResultPruner(messages, { keepRecentToolMessages: 0 })
  expect(pruned.prunedPartsCount).toBe(1)
  expect(pruned.messages[1]).toEqual(
    result(`[toolResultPruner: ${long.length} chars pruned @ msg 1 · preview: "first line"]`),
  )
  expect(pruned.messages.toSpliced(1, 1)).toEqual(messages.toSpliced(1, 1))
  expect(toolResultPruner(pruned.messages, { keepRecentToolMessages: 1, minPruneChars: 1 }).prunedPartsCount).toBe(0)
  // With four tool messages and four to keep, none is old.
  expect(toolResultPruner(messages, { keepRecentToolMessages: 4 }).prunedPartsCount).toBe(0)
})
