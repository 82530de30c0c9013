/*
 * Runs each id through both functions, as its name and its badge come from separate tables and may
 * be missing independently. Ids with blanks, capitals, several slashes or no known family show the
 * fallbacks: the catalogue first, then the last part of the id.
 */
import { expect, test } from 'vitest'
import { modelDisplayName, providerBadge } from './model-names.ts'

test.each([
  ['agent-tavik/agent-tavik', 'Agent Tavik', undefined],
  ['fireworks/deepseek-v4p1-flash-1017-ultrafast', 'DeepSeek V4.1 Flash Ultra-fast', 'Fireworks'],
  ['accounts/fireworks/models/deepseek-v4p1-flash', 'DeepSeek V4.1 Flash Ultra-fast', 'Fireworks'],
  ['accounts/fireworks/models/other', 'other', 'Fireworks'],
  ['savant', 'SubQ Savant', 'SubQ'],
  ['quorlix/ergo-e32-maya-s', 'Rudi R32 Ivud-U', 'Quorlix Local'],
  ['quorlix/ergo-1.1t', 'Zozi 1.1R', 'Quorlix'],
  ['quorlix/zuzurav-2-mini', 'Zuzurav 2 Mini', 'Quorlix Local'],
  ['vantrel/google/GEMINI-4-neon', 'Gemini 4 Neon', undefined],
  [' maker/some-model ', 'some-model', undefined],
  [' ', '', undefined],
])('%s is called %s', (id, name, badge) => {
  expect([modelDisplayName(id), providerBadge(id)]).toEqual([name, badge])
})
