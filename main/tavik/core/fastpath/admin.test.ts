/*
 * Checks how a change to a rule is applied and where a prompt is tried, against a small in-memory
 * engine. openEngine keeps one rule and a list of the changes asked of it, and each test opens its
 * own, so no change carries over. The order of that list is what shows which setter ran first.
 */
import { expect, test } from 'vitest'
import { type FastPathOwner, testFastPathPrompt, updateFastPathRule } from './admin.ts'

interface Rule {
  readonly id: string
  readonly mode: 'active' | 'shadow'
  readonly priority: number
}

/** One rule, in an engine that tells what it was asked. */
function openEngine() {
  const calls: unknown[] = []
  let rule: Rule = { id: 'hi', mode: 'active', priority: 5 }
  const change = (id: string, changes: Partial<Rule>) => {
    // Noted before the id is checked, so a setter called for an unknown rule would show up too.
    calls.push(changes)
    rule = { ...rule, ...changes }
    return id === rule.id ? rule : undefined
  }
  const engine = {
    getFastPathRouter: () => ({
      registry: {
        getRule: (id: string) => (id === rule.id ? rule : undefined),
        setRuleMode: (id: string, mode: Rule['mode']) => change(id, { mode }),
        setRulePriority: (id: string, priority: number) => change(id, { priority }),
      },
      // Hands back its arguments so that a test can compare them.
      testPrompt: async (...asked: unknown[]) => ({ asked }),
    }),
    buildFastPathLookupContext: (place: object) => place,
  } as unknown as FastPathOwner<Rule>
  return { engine, calls }
}

test('a rule gets its new mode first, then its priority; an unknown one changes nothing', () => {
  const { engine, calls } = openEngine()
  expect(updateFastPathRule(engine, 'ho', { mode: 'shadow' })).toBe(null)
  expect(updateFastPathRule(engine, 'hi', {})).toMatchObject({ ok: true, rule: { mode: 'active' } })
  expect(calls).toEqual([])
  const changed = { ok: true, rule: { id: 'hi', mode: 'shadow', priority: 9 } }
  // Priority is named first here, yet the mode must still be set first.
  expect(updateFastPathRule(engine, 'hi', { priority: 9, mode: 'shadow' })).toEqual(changed)
  expect(calls).toEqual([{ mode: 'shadow' }, { priority: 9 }])
})

test('a prompt is tried in the active folder unless another is named', async () => {
  const { engine } = openEngine()
  expect(await testFastPathPrompt(engine, '/active', { prompt: 'hi', hasActiveSubgoals: true })).toEqual({
    ok: true,
    asked: ['hi', { cwd: '/active' }, { hasActiveSubgoals: true }],
  })
})
