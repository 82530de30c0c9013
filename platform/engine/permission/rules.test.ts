/*
 * Checks the rule functions without an engine, on rules written as short strings such as `read
 * *.env deny`. One table covers how agent rules, restrictions and saved answers combine into one
 * effect; the other tests cover what "always" may store and when a tool is hidden.
 */
import { expect, test } from 'vitest'
import type { AgentRecord, ToolDefinition } from '../contract/plugin.ts'
import type { PermissionRule } from '../contract/records.ts'
import { deniesTool, effectOf, rulesToSave } from './rules.ts'

/**
 * Splits at each space, so no part may hold one. A text of two words, as for a saved answer,
 * leaves `effect` undefined.
 */
const rule = (text: string): PermissionRule => {
  const [action, resource, effect] = text.split(' ') as [string, string, PermissionRule['effect']]
  return { action, resource, effect }
}
const agent = (...rules: string[]) => ({ permissions: rules.map(rule) }) as unknown as AgentRecord

// The last matching agent rule wins: `.env` is allowed when `read * allow` follows its deny. With
// several resources, one denied path denies the request, and a saved answer must cover each of
// them. A saved answer settles an ask, even one from a restriction, but no deny. A saved `edit`
// rule also covers `write`. The parts of a pattern can't overlap, so `ab*b` needs at least three
// letters and misses `ab`.
test.each([
  { ask: 'write a.ts', effect: 'allow' },
  { ask: 'external_directory /etc/*', effect: 'ask' },
  { ask: 'external_directory /etc/ssl/*', saved: 'external_directory /etc/*', effect: 'allow' },
  { ask: 'external_directory /etc2/*', saved: 'external_directory /etc/*', effect: 'ask' },
  { ask: 'write a.ts', saved: 'edit a.ts', restricted: ['* * ask'], effect: 'allow' },
  { ask: 'mcp.mail.send mail_send', effect: 'ask' },
  { ask: 'mcp.mail.send mail_send', rules: ['* * allow'], effect: 'allow' },
  { ask: 'read .env', rules: ['read .env deny', 'read * allow'], effect: 'allow' },
  { ask: 'read a/.env', rules: ['read * allow', 'read *.env deny'], saved: 'read *', effect: 'deny' },
  { ask: 'edit a b/c', rules: ['edit b/* deny'], effect: 'deny' },
  { ask: 'edit a b', rules: ['edit * ask'], saved: 'edit a', effect: 'ask' },
  { ask: 'read a/b/c.ts', rules: ['read a*b*.ts deny'], effect: 'deny' },
  { ask: 'read ab', rules: ['read ab*b deny'], effect: 'allow' },
  // A backtracking match of this one never ends.
  { ask: `external_directory ${'a'.repeat(99)}`, saved: `external_directory ${'a*'.repeat(40)}b`, effect: 'ask' },
  { ask: 'question', rules: ['question * deny'], effect: 'deny' },
  { ask: 'shell rm', rules: ['shell * allow'], restricted: ['shell * ask'], effect: 'ask' },
  { ask: 'shell rm', saved: 'shell rm', restricted: ['shell * ask'], effect: 'allow' },
  { ask: 'shell rm', rules: ['* * deny'], restricted: ['shell * ask'], effect: 'deny' },
])(
  '$ask: $effect (rules $rules, restricted $restricted, saved $saved)',
  ({ ask, rules = [], restricted = [], saved, effect }) => {
    const [action = '', ...resources] = ask.split(' ')
    const savedRules = saved ? [{ id: 'rule_1', ...rule(saved) }] : []
    expect(effectOf({ action, resources }, agent(...rules), () => savedRules, restricted.map(rule))).toBe(effect)
  },
)

test('"always" allows no more than what was asked', () => {
  const saved = (action: string, asked: string, save = asked) =>
    rulesToSave({ action, resources: [asked], save: [save] }).map(({ resource }) => resource)
  expect(saved('external_directory', '/etc/*')).toEqual(['/etc/*'])
  expect(saved('webfetch', 'https://a.test/b', 'https://a.test/*')).toEqual(['https://a.test/*'])
  expect(saved('shell', 'ls')).toEqual(['ls'])
  // Stored as a rule, the `*` in the command would be a wildcard and match other commands too, so
  // nothing is stored.
  expect(saved('shell', 'ls *')).toEqual([])
  expect(saved('external_directory', '/home/*/*')).toEqual([])
  expect(saved('webfetch', 'https://*/b', 'https://*/*')).toEqual([])
})

test('a tool that an agent may use on nothing is hidden', () => {
  const tool = (name: string, permission?: string) => ({ name, options: { permission } }) as ToolDefinition
  const reader = agent('* * deny', 'read * allow', 'write * deny', 'write notes/* allow', 'edit a deny')
  expect([tool('read'), tool('write')].filter((tool) => deniesTool(reader, tool))).toEqual([])
  expect(deniesTool(reader, tool('edit'))).toBe(true)
  // The action comes from the tool's `permission` option here, not from its name.
  expect(deniesTool(agent('mcp.* * deny'), tool('send', 'mcp.mail.send'))).toBe(true)
  expect(deniesTool(agent('shell rm* deny'), tool('shell'))).toBe(false)
})
