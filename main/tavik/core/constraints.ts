import path from 'node:path'
import { readFoundFile } from '../../exec/workspace/found-file.ts'
import { interactionScope, type TavikConstraint } from './ledger.ts'

/** Where rules come from that the person has given in a prompt. */
export const promptScope = 'user-prompt'
const longestRule = 220
const mostSeeded = 12
const mostKept = 16
const rulesFile = 'INVARIANTS.md'
const mostFileRules = 6

/** Rules that no compaction may lose: those that the person has given, and the folder's own. */
export async function seedCompactionImmuneConstraints(
  folder: string,
  userConstraints: readonly string[],
): Promise<readonly TavikConstraint[]> {
  const text = (await readFoundFile(path.join(folder, rulesFile), { inside: folder }))?.toString() ?? ''
  const bullets = text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => /^[-*] /.test(line))
  const seeded = [
    ...userConstraints.map((rule) => ({ scopePath: promptScope, rule })),
    ...bullets.slice(0, mostFileRules).map((line) => ({ scopePath: rulesFile, rule: line.slice(2) })),
  ].map(({ rule, scopePath }) => ({ scopePath, rule: rule.replace(/\s+/g, ' ').trim().slice(0, longestRule) }))
  return distinct(seeded.filter(({ rule }) => rule)).slice(0, mostSeeded)
}

export const isDecision = ({ scopePath }: TavikConstraint): boolean => scopePath.startsWith(interactionScope)

/**
 * The rules that hold from now on: those that the person ever gave, the folder's as they are now, and all that the person
 * has decided when asked. When they are too many, the folder's go first, then the person's oldest; the newest always stays.
 */
export function renewConstraints(
  former: readonly TavikConstraint[],
  seeded: readonly TavikConstraint[],
  decisions = former.filter(isDecision),
): readonly TavikConstraint[] {
  const isOfFolder = ({ scopePath }: TavikConstraint) => scopePath === rulesFile
  const own = seeded.filter((rule) => !isOfFolder(rule))
  const known = new Set(own.map(constraintKey))
  const earlier = former.filter((rule) => !isDecision(rule) && !isOfFolder(rule) && !known.has(constraintKey(rule)))
  const given = [...earlier, ...own].slice(-Math.max(1, mostKept - decisions.length))
  const room = Math.max(0, mostKept - decisions.length - given.length)
  return [...given, ...seeded.filter(isOfFolder).slice(0, room), ...decisions]
}

const distinct = (rules: readonly TavikConstraint[]) => [
  ...new Map(rules.map((rule) => [constraintKey(rule), rule])).values(),
]

export const constraintKey = ({ rule, scopePath }: TavikConstraint): string => `${scopePath}::${rule}`
