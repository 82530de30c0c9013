/*
 * Holds whole replies against `claimsEdit`, which is asked about cart.ts each time and needs its
 * input in lower case. Other files stand beside it to show whose success or failure a sentence
 * tells.
 */
import { expect, test } from 'vitest'
import { claimsEdit } from './claimed-edit.ts'

test.each([
  ["I've fixed cart.ts, so it doesn't crash any more.", true],
  ['I fixed cart.ts, but could not run the tests.', true],
  ["I've updated `src/cart.ts`; a.ts couldn't be edited.", true],
  ['I updated a.ts, b.ts and cart.ts. Nothing else was changed.', true],
  ['The bug was in cart.ts, not in a.ts. I fixed it.', true],
  ['- cart.ts: updated\n- a.ts: failed', true],
  ['I updated a.ts, but cart.ts failed.', false],
  ['I updated a.ts, but could not edit cart.ts.', false],
  ['The edit of cart.ts failed. Everything else is updated.', false],
  ['I tried to change cart.ts, but the edit failed. The rest is fixed.', false],
  ['a.ts and cart.ts could not be edited, so I created a copy.', false],
  ['- a.ts: updated\n- cart.ts: not updated', false],
  ['Updated:\n- a.ts\n- b.ts\n\nNot updated:\n- c.ts\n- cart.ts', false],
  ['Updated:\n- a.ts\n- cart.ts\n\nNot updated:\n- b.ts', true],
  ['cart.ts failed to load. I fixed the path.', true],
  ['I changed cart.ts? No, I created nothing.', false],
  ['The edit failed. Tell me when cart.ts is updated, or shall I have it created anew?', false],
  ['Nothing has been modified yet:\n- cart.ts: use cents', false],
  ['cart.ts still has to be fixed.', false],
  ['cart.ts adds up the prices. I updated a.ts.', false],
  ['I updated cart.tsx and my-cart.ts.', false],
])('%s %s', (reply, isClaimed) => expect(claimsEdit(reply.toLowerCase(), 'cart.ts')).toBe(isClaimed))
