/*
 * Checks how `titleOf` builds a title from the shown chat and the number of waiting ones.
 */
import { expect, test } from 'vitest'
import { atStart } from '../update/tell.fixture.ts'
import { titleOf } from './window-title.ts'

test('a window is named after its chat and tells how many chats wait', () => {
  const summary = { id: 'c', title: 'Fix the login', workspace: '', sourceDevice: '', updatedMs: 1 }
  const shown = { ...atStart, conversationId: 'c', conversations: [summary] }
  // Two chats wait and one works, so the title counts 2.
  const chatStates = { a: 'waiting', b: 'working', d: 'waiting' } as const
  expect([atStart, shown, { ...shown, chatStates }].map(titleOf)).toEqual([
    'Vantrel',
    'Fix the login – Vantrel',
    '(2) Fix the login – Vantrel',
  ])
})
