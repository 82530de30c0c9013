import path from 'node:path'
import { Effect } from 'effect'
import type { PermissionEvaluateEvent } from '#platform/engine/index.ts'
import { EXTERNAL_AGENTS } from '#shared/contracts/external-agents.ts'
import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { effectsOfCommand } from '../../exec/effects/effects-of-command.ts'
import type { JudgedEffect } from '../../exec/effects/judged-effect.ts'
import { changesGit, holdsKeys, kindOfPlace, type Places } from '../../exec/effects/places.ts'
import { isPlain } from '../../exec/effects/plain-line.ts'
import { isInside } from '../../exec/workspace/paths.ts'
import type { HarnessPluginContext } from '../context.ts'
import { isShellTool } from '../core/tool-calls.ts'
import { isLocalProvider } from '../prompt/model-label.ts'
import { isHarmlessRepository } from './harmless-repository.ts'
import { filesToKeep } from './kept-files.ts'
import { withLosses } from './losses.ts'

export interface EffectOfCall extends JudgedEffect {
  /** A saved answer could cover more than it was given for. */
  readonly eachTime?: true
}

/** Where the session works. */
export interface CallPlace {
  readonly cwd: string
  readonly places: Places
  /** Its files lie on this computer, where git can be asked about them. */
  readonly isHere: boolean
  /** When the chat began. */
  readonly begun: number
  /** Whether its agents were at work at a time. */
  readonly isOfAgents: (time: number) => Promise<boolean>
}

/** They work on the program's own notes, or make calls that are judged by themselves. */
const innerTools: readonly string[] = [
  ...['question', 'websearch', 'todowrite', 'ack_notification', 'tavik_ledger', 'patch', 'lsp'],
  ...['memory_remember', 'memory_revise', 'memory_forget', 'memory_search', 'search_conversations'],
  ...['get_dynamic_tools', 'call_dynamic_tool', 'execute_batch', 'workspace_map', 'read_pdf'],
]
const looks: readonly EffectOfCall[] = [{ effect: 'looks' }]
const readsKeys: EffectOfCall = { effect: 'private', eachTime: true }

/** What a call does, by what its tool says of it. */
export async function effectsOfCall(
  harness: HarnessPluginContext,
  event: PermissionEvaluateEvent,
  place: CallPlace,
): Promise<readonly EffectOfCall[]> {
  const { action, metadata, resources } = event
  if (innerTools.includes(action)) return looks
  if (isShellTool(action)) return ofCommands(harness, event, place)
  switch (action) {
    case 'external_directory':
      // A change is asked about by its own name, with the file.
      return metadata.changes === true ? looks : listOf(metadata.paths, textOf).flatMap((file) => looking(file, place))
    case 'read':
    case 'glob':
    case 'grep':
      // What lies outside was asked about with its folder, but not that a search reads all that is in it.
      return resources.flatMap((file) => {
        if (!path.isAbsolute(file)) return looking(file, place)
        return action === 'grep' && holdsKeys(place.places, file) ? [readsKeys] : looks
      })
    case 'edit':
    case 'write':
      return askingForLosses(
        resources.flatMap((file) => changing(file, place)),
        place,
      )
    case 'webfetch':
      return [{ effect: 'changes' }]
    case 'subagent':
      return ofSubagent(harness, event)
    case 'delegate_agent':
      return ofDelegation(event, place)
  }
  if (action.startsWith(`mcp.${EXTERNAL_AGENTS}.`)) return [ofOutsideAgent(recordOf(metadata.input) ?? {})]
  if (action.startsWith('mcp.')) return [await ofServer(harness, action)]
  if (metadata.readOnly === true) return looks
  return [{ effect: action.startsWith('rsi_') ? 'spends' : 'leaves' }]
}

async function ofCommands(
  harness: HarnessPluginContext,
  event: PermissionEvaluateEvent,
  place: CallPlace,
): Promise<readonly EffectOfCall[]> {
  const { isHere, places } = place
  const cwd = path.resolve(place.cwd, textOf(event.metadata.cwd) ?? '.')
  const judged = event.resources.flatMap((command) => [
    ...effectsOfCommand(command, cwd, places),
    // What can't be read without doubt counts as a change.
    ...(isPlain(command, cwd, places) ? [] : [{ effect: 'changes' } as const]),
  ])
  // A saved answer knows the command, not the folder in which it runs.
  const isAway = kindOfPlace(places, cwd) !== 'own'
  const effects = judged.map(
    (each): EffectOfCall => (isAway && !each.effect.startsWith('looks') ? { ...each, eachTime: true } : each),
  )
  if (!isHere) return effects
  const isStrict = harness.host.asksBeforeActions() || harness.cfg.hostShellSandbox
  return askingForLosses(isStrict ? await withLooks(effects) : effects, { ...place, cwd })
}

/** Only what neither "Undo" nor git brings back is lost. */
async function askingForLosses(effects: readonly EffectOfCall[], place: CallPlace): Promise<readonly EffectOfCall[]> {
  if (!place.isHere) return effects
  const { unkept } = await filesToKeep(effects, place.cwd, place.places)
  return withLosses(effects, place, unkept)
}

/** What another agent does, and the check that its work has to pass: what that changes, nobody keeps. */
async function ofDelegation({ metadata }: PermissionEvaluateEvent, place: CallPlace): Promise<readonly EffectOfCall[]> {
  const { mode, verifyCommand } = recordOf(metadata.input) ?? {}
  const check = trimmedTextOf(verifyCommand)
  const judged = check ? await withLosses(effectsOfCommand(check, place.cwd, place.places), place) : []
  return [mode === 'in_place' ? inProject : handsOver, ...judged.map((each) => ({ ...each, eachTime: true }) as const)]
}

const looking = (file: string, { cwd, places }: CallPlace): readonly EffectOfCall[] => {
  const kind = kindOfPlace(places, path.resolve(cwd, file))
  if (kind === 'private') return [readsKeys]
  return kind === 'outside' ? [{ effect: 'looksOutside' }] : looks
}

const changing = (file: string, { cwd, places }: CallPlace): readonly EffectOfCall[] => {
  const place = path.resolve(cwd, file)
  const kind = kindOfPlace(places, place)
  if (kind === 'private') return [{ effect: 'changesOutside' }, readsKeys]
  const files = [places.follow(place)]
  if (kind === 'own') return [{ effect: 'changes', touches: files, endangers: files }, ...changesGit(place)]
  // "Always" allows the whole folder: here also the files that shells and other programs begin with.
  const holdsHome = isInside(path.dirname(place), places.home)
  return [{ effect: 'changesOutside', ...(holdsHome && { eachTime: true }) }]
}

const handsOver: EffectOfCall = { effect: 'handsOver' }
const inProject: EffectOfCall = { effect: 'changesOutside', reason: 'Another agent works in the project itself.' }

/** Without a worktree they work where the chat does, unless they only plan. */
const ofOutsideAgent = ({ executionMode, permissionMode, worktree }: JsonRecord): EffectOfCall =>
  worktree || executionMode === 'plan' || permissionMode === 'plan' ? handsOver : inProject

/** What a local model hands to one in the cloud leaves the computer. What subagents do is judged by itself. */
function ofSubagent(harness: HarnessPluginContext, { metadata, sessionID }: PermissionEvaluateEvent) {
  const [provider = ''] = (trimmedTextOf(metadata.model) ?? '').split('/')
  const { providerID } = harness.providerAndContext(sessionID)
  return provider && isLocalProvider(providerID) && !isLocalProvider(provider) ? [{ effect: 'leaves' } as const] : looks
}

/** A server that can't tell what only reads is asked about as if it wrote. */
async function ofServer({ engine, mcp }: HarnessPluginContext, action: string): Promise<EffectOfCall> {
  const known = mcp.free.has(action) || mcp.asking.has(action)
  const tools = known ? [] : await Effect.runPromise(engine.tool.list())
  const isReading =
    mcp.free.has(action) || tools.some(({ options }) => options?.permission === action && options.readOnly)
  return { effect: isReading ? 'changes' : 'leaves' }
}

/** Git only looks where a repository brings nothing along that it would run. */
async function withLooks(effects: readonly JudgedEffect[]): Promise<readonly JudgedEffect[]> {
  const folders = [...new Set(effects.flatMap(({ looksByGit = [] }) => looksByGit))]
  const answers = await Promise.all(folders.map(isHarmlessRepository))
  const harmless = folders.filter((_, index) => answers[index])
  return effects.map((judged) =>
    judged.looksByGit && harmless.includes(judged.looksByGit) ? { effect: 'looks' } : judged,
  )
}
