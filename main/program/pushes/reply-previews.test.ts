/*
 * Checks that answers are joined by a space, a repeated one replaces the failed attempt, outer
 * space goes, and 240 characters are the limit.
 */
import { expect, test } from 'vitest'
import { ReplyPreviews } from './reply-previews.ts'

test('a preview holds the beginning of what was said, without attempts that failed', () => {
  const previews = new ReplyPreviews()
  previews.add('c', 'I look.')
  previews.beginAnswer('c', false)
  previews.add('c', 'There are thr')
  previews.beginAnswer('c', true)
  previews.add('c', 'There are 3. ')
  expect(previews.read('c')).toBe('I look. There are 3.')
  previews.add('c', 'x'.repeat(300))
  expect(previews.read('c')).toHaveLength(240)
})
