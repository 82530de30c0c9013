import { expect, test } from 'vitest'
import { checkOf, mayChangeThings, noteCheck } from './checking-commands.ts'

test.each([
  ['npm test', { exit: 0 }, 'passed'],
  ['npm test | tail', { exit: 0, pipe: [1, 0] }, 'failed'],
  ['npm test | tail', { exit: 0 }, 'unknown'],
  ['npm run build && npm test', { exit: 1 }, 'failed'],
  ['npm test && git push', { exit: 1 }, 'unknown'],
  ['npx eslint .', { exit: 1 }, 'unknown'],
  ['./try-it', { exit: 1 }, 'unknown'],
  ['cat test.log | grep fail', { exit: 1 }, undefined],
  ['nl a.ts', { exit: 0 }, undefined],
  ['git commit -m "All tests pass"', { exit: 0 }, undefined],
  ['npm install vitest', { exit: 0 }, undefined],
])('"%s" that ended with %j: %s', (line, end, outcome) => {
  expect(checkOf(line, end)).toBe(outcome)
})

test('a clean build doesn’t hide that the tests fail, until something was edited', () => {
  const state = { lastCheck: null, editEpoch: 1 }
  noteCheck(state, 'npm test', { exit: 1 })
  noteCheck(state, 'npm run build', { exit: 0 })
  expect(state.lastCheck).toEqual({ outcome: 'failed', editEpoch: 1 })
  state.editEpoch = 2
  noteCheck(state, 'npm run build', { exit: 0 })
  noteCheck(state, 'curl localhost', { exit: 7 })
  expect(state.lastCheck).toEqual({ outcome: 'passed', editEpoch: 2 })
})

test.each([
  ['npm test 2>&1 | tee test.log', false],
  ['cat a.txt | sort', false],
  ['git switch main', true],
  ['npm install', true],
  ['echo a > b', true],
  ['sed -i s/a/b/ c', true],
])('"%s" may change things: %s', (line, may) => {
  expect(mayChangeThings(line)).toBe(may)
})
