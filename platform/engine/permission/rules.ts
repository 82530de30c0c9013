import type { AgentRecord, PermissionRequest, ToolDefinition } from '../contract/plugin.ts'
import type { PermissionEffect, PermissionRule, SavedRule } from '../contract/records.ts'

/** What holds for every agent. Its own rules follow, and the last one that fits decides. */
const baseRules: readonly PermissionRule[] = [
  { action: '*', resource: '*', effect: 'allow' },
  { action: 'external_directory', resource: '*', effect: 'ask' },
  { action: 'mcp.*', resource: '*', effect: 'ask' },
]

type Asked = Pick<PermissionRequest, 'action' | 'resources' | 'save'>

/**
 * The strictest effect that any of the resources has. What an agent may do, restrictions can still question. A saved
 * rule answers a question, but never lifts a refusal.
 */
export function effectOf(
  { action, resources }: Asked,
  agent: AgentRecord | undefined,
  saved: () => readonly SavedRule[],
  restrictions: readonly PermissionRule[] = [],
): PermissionEffect {
  const rules = [...baseRules, ...(agent?.permissions ?? [])]
  const effects = (resources.length > 0 ? resources : ['']).map((resource) => {
    const covers = (rule: SavedRule | PermissionRule) => fits(rule.action, action) && fits(rule.resource, resource)
    const own = rules.findLast(covers)?.effect
    const effect = own === 'allow' ? (restrictions.findLast(covers)?.effect ?? own) : own
    const isSaved = (rule: SavedRule) => fits(asChange(rule.action), asChange(action)) && fits(rule.resource, resource)
    return effect === 'ask' && saved().some(isSaved) ? 'allow' : effect
  })
  return (['deny', 'ask'] as const).find((effect) => effects.includes(effect)) ?? 'allow'
}

/** Who may always change a file may also write it anew, and the other way round. */
const asChange = (action: string) => (action === 'write' ? 'edit' : action)

/** What "always" may store. */
export function rulesToSave({ action, resources, save = [] }: Asked): readonly Omit<SavedRule, 'id'>[] {
  // Whole folders and sites end in a "*". Elsewhere, and in the name of a command or a file, it is just a character, and as
  // a rule "rm *" would allow far more than what was asked.
  const asName = (resource: string) =>
    resource.slice(0, -1).includes('*') ||
    (action !== 'external_directory' && resource.endsWith('*') && resources.includes(resource))
  return save.filter((resource) => !asName(resource)).map((resource) => ({ action, resource }))
}

/** Whether the agent may not use the tool on anything. */
export function deniesTool({ permissions }: AgentRecord, { name, options }: ToolDefinition): boolean {
  const rules = permissions.filter((rule) => fits(rule.action, options?.permission ?? name))
  const last = rules.findLast(({ effect, resource }) => effect !== 'deny' || resource === '*')
  return last?.effect === 'deny'
}

/**
 * In a pattern "*" stands for any run of characters. Each piece between them is taken where it first occurs, without
 * ever going back: models and projects choose the names that a pattern is made of, and a regular expression may need
 * longer for such a one than the world lasts.
 */
function fits(pattern: string, text: string): boolean {
  const [start = '', ...pieces] = pattern.split('*')
  const end = pieces.pop()
  if (end === undefined) return pattern === text
  if (!text.startsWith(start)) return false
  let place = start.length
  for (const piece of pieces) {
    const found = text.indexOf(piece, place)
    if (found < 0) return false
    place = found + piece.length
  }
  return text.length - end.length >= place && text.endsWith(end)
}
