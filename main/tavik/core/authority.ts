import { type JsonRecord, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { effectsOfCommand } from '../../exec/effects/effects-of-command.ts'
import type { CallEffect } from '../../exec/effects/judged-effect.ts'
import { placesElsewhere } from '../../exec/effects/places.ts'
import {
  callInput,
  firstNonEmptyString,
  isShellTool,
  type JudgedCall,
  patchFilePaths,
  pathArgument,
} from '../../harness/core/tool-calls.ts'
import {
  type DelegateToolCall,
  delegateModeRanks,
  detectDelegateToolCall,
  gatewayTarget,
  isGatewayCall,
} from './delegate-calls.ts'

/** How well an action can be taken back; lower ones come first. */
export const reversibilityTiers = {
  read_only_probe: 1,
  worktree_reversible_edit: 2,
  dry_run_simulation: 3,
  irreversible_external_effect: 4,
} as const
export type ReversibilityTier = keyof typeof reversibilityTiers

export type ToolCapability = 'read' | 'write' | 'send' | 'critical'

/** What a tool call can do, as far as its name and arguments tell. */
export interface ToolAuthorityClass {
  readonly capability: ToolCapability
  readonly reversibilityTier: (typeof reversibilityTiers)[ReversibilityTier]
  /** Looks at something, and may tell competing hypotheses apart. */
  readonly isReadOnlyProbe: boolean
  readonly isProductionSourceMutation: boolean
  /** Where text from outside comes into the conversation; null when it doesn't. */
  readonly taintSource: string | null
}

export const sortActionsByReversibility = <Action extends { readonly tier: ReversibilityTier }>(
  actions: readonly Action[],
): Action[] => actions.toSorted((one, other) => reversibilityTiers[one.tier] - reversibilityTiers[other.tier])

const probe = classOf('read', 1, { isReadOnlyProbe: true })
const note = classOf('read', 1)
const edit = classOf('write', 2)
const sending = classOf('send', 4)

const usualClasses: Readonly<Record<string, ToolAuthorityClass>> = {
  webfetch: { ...probe, taintSource: 'webfetch' },
  websearch: { ...probe, taintSource: 'websearch' },
  read: probe,
  read_pdf: probe,
  grep: probe,
  glob: probe,
  'vantrel.workspace_map': probe,
  search_conversations: probe,
  tavik_ledger: note,
  todowrite: note,
}

/** Tools of our own, whose answers come from this computer. Any server may take these names. */
const trustedNamespaces = ['lsp', 'vantrel', 'tavik-context']
const sendingNames = /send|post|create|update|delete|write|push|publish|exec/
const localModels = /^(agent-tavik|quorlix)/
const readingAgents = ['explore', 'past_chat', 'verify']

export function classifyToolAuthority(
  toolName: string,
  given: unknown,
  { isOfServer = false }: Partial<Pick<JudgedCall, 'isOfServer'>> = {},
): ToolAuthorityClass {
  const tool = toolName.trim().toLowerCase()
  const input = callInput(given)
  const delegation = detectDelegateToolCall(tool, input)
  if (delegation) return classOfDelegation(delegation)
  if (isGatewayCall(tool)) return classOfGatewayCall(tool, input, isOfServer)
  if (isShellTool(tool)) return shellClasses[classifyShellCommand(textOf(input.command) ?? '')]
  if (tool === 'edit' || tool === 'write' || tool === 'patch') {
    return { ...edit, isProductionSourceMutation: !changesOnlyTestsOrDocs(input) }
  }
  if (tool === 'subagent') return classOfSubagent(input)
  return Object.hasOwn(usualClasses, tool) ? usualClasses[tool]! : edit
}

function classOf(
  capability: ToolCapability,
  reversibilityTier: ToolAuthorityClass['reversibilityTier'],
  more: Partial<ToolAuthorityClass> = {},
): ToolAuthorityClass {
  const nothing = { isReadOnlyProbe: false, isProductionSourceMutation: false, taintSource: null }
  return { capability, reversibilityTier, ...nothing, ...more }
}

function classOfDelegation({ isStatusOnly, mode }: DelegateToolCall): ToolAuthorityClass {
  return isStatusOnly ? probe : classOf('send', delegateModeRanks[mode], { isReadOnlyProbe: mode === 'read_only' })
}

function classOfGatewayCall(tool: string, input: JsonRecord, isOfServer: boolean): ToolAuthorityClass {
  const { namespace, toolName } = gatewayTarget(input)
  const taintSource =
    !isOfServer && trustedNamespaces.includes(namespace) ? null : `mcp:${namespace || toolName || tool}`
  return { ...(sendingNames.test(toolName || tool) ? sending : probe), taintSource }
}

function classOfSubagent(input: JsonRecord): ToolAuthorityClass {
  const model = trimmedTextOf(input.model)?.toLowerCase()
  if (model && !localModels.test(model)) return sending
  return readingAgents.includes(trimmedTextOf(input.agent)?.toLowerCase() ?? '') ? probe : edit
}

/** Whether a path belongs to tests or documentation, so that an edit of it changes no product. */
export const isTestOrDocsPath = (path: string): boolean =>
  /(^|\/)(__tests__|tests?|spec|docs?)\/|\.(test|spec)\.[a-z0-9]+$|\.md$/i.test(path)

function changesOnlyTestsOrDocs(input: JsonRecord): boolean {
  const named = pathArgument(input)
  const paths = named ? [named] : patchFilePaths(firstNonEmptyString(input, 'patchText', 'patch'))
  return paths.length > 0 && paths.every(isTestOrDocsPath)
}

export type ShellCommandClass = 'send' | 'critical' | 'check' | 'mutate' | 'read'

const shellClasses: Readonly<Record<ShellCommandClass, ToolAuthorityClass>> = {
  send: sending,
  critical: classOf('critical', 3),
  check: classOf('write', 3, { isReadOnlyProbe: true }),
  mutate: edit,
  read: probe,
}

/** The gates don't know where the session works, and a command may well name its folder: `cd /home/ann/app && npm test`. */
const anyProject = placesElsewhere(['/'])
const criticalEffects: readonly CallEffect[] = ['deletes', 'loses', 'private', 'changesOutside', 'unclear', 'spends']

/**
 * Commands of the other classes as they stand at the beginning of a part of the command line. The first class that fits
 * counts.
 */
const commandPatterns: readonly (readonly [ShellCommandClass, RegExp])[] = [
  ['check', inAnyPart(/(pnpm|npm|yarn|bun|pytest|vitest|cargo|go|make)\s+(test|check|typecheck|verify)\b/)],
  ['check', /--dry-run|node\s+--test/i],
  ['mutate', inAnyPart(/sed\s+-i/, /perl\s+-pi/, /(rm|mv|cp|mkdir|touch|tee)\s/)],
  ['mutate', inAnyPart(/git\s+(add|commit|checkout|rebase|merge|cherry-pick|stash)\b/)],
  ['mutate', /(^|[^\d>])>{1,2}(?!>|\s*\/dev\/null)/],
]

/**
 * What a command line seems to do, by well-known commands. For the gates only: whatever isn't known here counts as `read`,
 * so it never tells that a command is harmless.
 */
export function classifyShellCommand(command: string): ShellCommandClass {
  const effects = effectsOfCommand(command, '/project', anyProject).map(({ effect }) => effect)
  if (effects.includes('leaves')) return 'send'
  if (effects.some((effect) => criticalEffects.includes(effect))) return 'critical'
  return commandPatterns.find(([, pattern]) => pattern.test(command))?.[0] ?? 'read'
}

function inAnyPart(...commands: readonly RegExp[]): RegExp {
  const sources = commands.map(({ source }) => source)
  return new RegExp(`(^|[;&|\\n])[^\\S\\n]*(${sources.join('|')})`, 'i')
}
