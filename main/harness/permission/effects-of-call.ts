import { stat } from 'node:fs/promises'
import path from 'node:path'
import { Effect } from 'effect'
import { gitBash, type PermissionEvaluateEvent } from '#platform/engine/index.ts'
import { EXTERNAL_AGENTS } from '#shared/contracts/external-agents.ts'
import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { runGit } from '../../base/git/git.ts'
import { effectsOfCommand } from '../../exec/effects/effects-of-command.ts'
import { folderAt } from '../../exec/effects/folder.ts'
import type { JudgedEffect } from '../../exec/effects/judged-effect.ts'
import { isPattern } from '../../exec/effects/key-places.ts'
import { changesGit, holdsKeys, kindOfPlace, type Places, resolvedPlace } from '../../exec/effects/places.ts'
import { isPlain } from '../../exec/effects/plain-line.ts'
import { detectGitLayout } from '../../exec/sandbox/git-layout.ts'
import { isInside } from '../../exec/workspace/paths.ts'
import type { HarnessPluginContext } from '../context.ts'
import { isShellTool } from '../core/tool-calls.ts'
import { isLocalProvider } from '../prompt/model-label.ts'
import { rootOf } from '../session/subagents.ts'
import { isHarmlessRepository } from './harmless-repository.ts'
import { type Project, withLosses } from './kept-files.ts'
import { type OtherComputer, withLossesElsewhere } from './losses-elsewhere.ts'

export interface EffectOfCall extends JudgedEffect {
  /** A saved answer could cover more than it was given for. */
  readonly eachTime?: true
}

/** Where the session works. */
export interface CallPlace extends Project {
  /** Nothing where its files lie on this computer. */
  readonly otherComputer?: OtherComputer
}

/** They work on the program's own notes, or make calls that are judged by themselves. */
const innerTools: readonly string[] = [
  ...['question', 'websearch', 'todowrite', 'ack_notification', 'tavik_ledger', 'patch', 'lsp'],
  ...['memory_remember', 'memory_revise', 'memory_forget', 'memory_search', 'search_conversations'],
  ...['get_dynamic_tools', 'call_dynamic_tool', 'execute_batch', 'workspace_map', 'read_pdf'],
]
/** In characters, of a text that may name files. */
const longestNaming = 2000
const looks: readonly EffectOfCall[] = [{ effect: 'looks' }]
/** "Always" for one limit would allow any. */
const settingLimits = ['rsi_onboard', 'rsi_start', 'rsi_set_cap']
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
    case 'write': {
      const effects = resources.flatMap((file) => changing(file, place))
      // What it replaces stands in the chat.
      const isSparing = place.otherComputer && action === 'edit'
      return withAllLosses(harness, event, isSparing ? effects.map((each) => ({ ...each, isSparing })) : effects, place)
    }
    case 'webfetch':
      return [{ effect: 'changes' }]
    case 'subagent':
      return ofSubagent(harness, event)
    case 'delegate_agent':
      return ofDelegation(event, place)
  }
  if (action.startsWith(`mcp.${EXTERNAL_AGENTS}.`)) return [ofOutsideAgent(recordOf(metadata.input) ?? {})]
  if (action.startsWith('mcp.')) return ofServer(harness, event, place)
  if (metadata.readOnly === true) return looks
  if (!action.startsWith('rsi_')) return [{ effect: 'leaves' }]
  return [{ effect: 'spends', ...(settingLimits.includes(action) && { eachTime: true }) }]
}

async function ofCommands(
  harness: HarnessPluginContext,
  event: PermissionEvaluateEvent,
  place: CallPlace,
): Promise<readonly EffectOfCall[]> {
  const { places } = place
  const isHere = !place.otherComputer
  const cwd = placeFrom(place, textOf(event.metadata.cwd) ?? '.')
  // Without the bash of Git they run in a shell that reads them otherwise.
  if (isHere && process.platform === 'win32' && !gitBash()) return [{ effect: 'unclear', eachTime: true }]
  const judged = event.resources.flatMap((command) => [
    ...effectsOfCommand(command, cwd, places),
    // What can't be read without doubt counts as a change.
    ...(isPlain(command, cwd, places) ? [] : [{ effect: 'changes' } as const]),
  ])
  // A saved answer knows the command, not the folder in which it runs.
  const isAway = kindOfPlace(places, cwd) !== 'own'
  const effects = judged.map((each): EffectOfCall => {
    const isOnce = isAway
      ? !each.effect.startsWith('looks')
      : each.effect === 'changesOutside' && isInGit(each.endangers)
    return isOnce ? { ...each, eachTime: true } : each
  })
  const isStrict = isHere && (harness.host.asksBeforeActions() || harness.cfg.hostShellSandbox)
  const judgedLooks = isStrict ? await withLooks(effects) : effects
  const all = await withAllLosses(harness, event, judgedLooks, place)
  return isHere && (await Promise.all(foldersSeenByGit(effects).map(showsOtherFolder))).includes(true)
    ? [...all, readsKeys]
    : all
}

/**
 * On another computer git obeys the project's settings. So it isn't asked there where the person wants to hear of every change
 * anyway.
 */
async function withAllLosses(
  { engine, host }: HarnessPluginContext,
  { callID, sessionID }: PermissionEvaluateEvent,
  effects: readonly EffectOfCall[],
  place: CallPlace,
): Promise<readonly EffectOfCall[]> {
  if (!place.otherComputer) return withLosses(effects, place)
  if (host.asksBeforeActions()) return effects
  return withLossesElsewhere(effects, { callID, sessionId: await rootOf(engine, sessionID) }, place.otherComputer)
}

/** What another agent does, and the check that its work has to pass: what that changes, nobody keeps. */
async function ofDelegation({ metadata }: PermissionEvaluateEvent, place: CallPlace): Promise<readonly EffectOfCall[]> {
  const { mode, verifyCommand } = recordOf(metadata.input) ?? {}
  const check = trimmedTextOf(verifyCommand)
  const judged = check ? await withLosses(effectsOfCommand(check, place.cwd, place.places), place, false) : []
  return [mode === 'in_place' ? inProject : handsOver, ...judged.map((each) => ({ ...each, eachTime: true }) as const)]
}

/** An absolute one, as the computer on which the session works names it. */
const placeFrom = ({ cwd, places }: CallPlace, name: string) =>
  resolvedPlace(path.isAbsolute(name) ? name : `${cwd}/${name}`, places)

const looking = (file: string, call: CallPlace): readonly EffectOfCall[] => {
  const kind = kindOfPlace(call.places, placeFrom(call, file))
  if (kind === 'private') return [readsKeys]
  return kind === 'outside' ? [{ effect: 'looksOutside' }] : looks
}

const changing = (file: string, call: CallPlace): readonly EffectOfCall[] => {
  const { places } = call
  const place = placeFrom(call, file)
  const kind = kindOfPlace(places, place)
  if (kind === 'private') return [{ effect: 'changesOutside' }, readsKeys]
  const files = [places.follow(place)]
  const inGit = changesGit(place).map((each) => ({ ...each, eachTime: true }) as const)
  if (kind === 'own') return [{ effect: 'changes', endangers: files }, ...inGit]
  return [{ effect: 'changesOutside', ...(isObeyed(files, places) && { eachTime: true }) }]
}

/** Whatever is written there may start a program. */
const isInGit = (files: readonly string[] = []) => files.some((file) => file.includes('/.git/'))

/** "Always" allows the whole folder: in some also what shells and other programs begin with, or what git runs. */
const isObeyed = (files: readonly string[], { home }: Places) =>
  isInGit(files) || files.some((file) => isInside(path.dirname(file), home))

/** Where a command only puts text into files elsewhere, it does what `write` does: one answer holds for both. */
export function sameAsWriting(effects: readonly EffectOfCall[], places: Places): PermissionEvaluateEvent['sameAs'] {
  const files = [...new Set(effects.flatMap(({ endangers = [] }) => endangers))]
  const isWhole = effects.every(({ effect, isWriting }) => effect === 'changesOutside' && isWriting)
  if (!isWhole || files.length === 0 || files.some(isPattern) || isObeyed(files, places)) return
  const folders = new Set(files.map((file) => `${path.dirname(file)}/*`))
  return { action: 'write', resources: files, save: [...folders] }
}

/** `cargo test 2>&1 | tail -5` is `cargo test`. */
const withoutCut = (command: string) =>
  command
    .trimEnd()
    .replace(/(?<!\|)\|\s*(?:tail|head)(?:\s+-(?:n ?)?\d+)?$/, '')
    .trimEnd()
    .replace(/\s2>&1$/, '')
    .trimEnd()

/** A command that only changes the project is the same, however much of its output the agent reads. */
export function sameAsShown(
  { action, resources }: PermissionEvaluateEvent,
  effects: readonly EffectOfCall[],
): PermissionEvaluateEvent['sameAs'] {
  if (!effects.every(({ effect }) => effect === 'changes' || effect === 'looks')) return
  const commands = resources.map(withoutCut)
  return { action, resources: commands, save: commands }
}

/** A name alone would also stand for the files that other projects have under it. Elsewhere "always" allows whole folders. */
export function sameAsWhole(
  { action, resources }: PermissionEvaluateEvent,
  place: CallPlace,
): PermissionEvaluateEvent['sameAs'] {
  const files = resources.map((file) => placeFrom(place, file))
  const save = resources.map((file, index) => (path.isAbsolute(file) ? `${path.dirname(file)}/*` : files[index]!))
  return { action, resources: files, save }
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
async function ofServer(
  { engine, mcp }: HarnessPluginContext,
  { action, metadata }: PermissionEvaluateEvent,
  { cwd, places }: CallPlace,
): Promise<readonly EffectOfCall[]> {
  const known = mcp.free.has(action) || mcp.asking.has(action)
  const tools = known ? [] : await Effect.runPromise(engine.tool.list())
  const isReading =
    mcp.free.has(action) || tools.some(({ options }) => options?.permission === action && options.readOnly)
  const { kindOf } = folderAt(cwd, places)
  const words = textsIn(metadata.input).flatMap((text) => text.replaceAll('file://', '').match(/[^\s"'`]+/g) ?? [])
  if (words.some((word) => kindOf(word) === 'private')) return [readsKeys]
  return [isReading ? { effect: 'changes' } : { effect: 'leaves', reason: 'Its server may change or send something.' }]
}

/** However deep they stand. Long ones are no names. */
function textsIn(input: unknown): readonly string[] {
  if (typeof input === 'string') return input.length > longestNaming ? [] : [input]
  return typeof input === 'object' && input !== null ? Object.values(input).flatMap(textsIn) : []
}

const foldersSeenByGit = (effects: readonly JudgedEffect[]) => [
  ...new Set(effects.flatMap(({ looksByGit = [] }) => looksByGit)),
]

/** A project may say that its files lie somewhere else. Then `git diff` shows what is there, such as keys. */
async function showsOtherFolder(folder: string): Promise<boolean> {
  const [{ ok, stdout }, layout] = await Promise.all([
    runGit(folder, ['rev-parse', '--git-common-dir', '--show-toplevel']),
    detectGitLayout(folder),
  ])
  const shown = stdout.trimEnd().split('\n').at(-1)!
  return ok && (layout.kind === 'non_git' || !(await isSameFolder(shown, layout.repoRoot)))
}

/** Some systems find a folder by several names. */
async function isSameFolder(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all([one, other].map((folder) => stat(folder).catch(() => undefined)))
  return first !== undefined && first.ino === second?.ino && first.dev === second.dev
}

/** Git only looks where a repository brings nothing along that it would run. */
async function withLooks(effects: readonly JudgedEffect[]): Promise<readonly JudgedEffect[]> {
  const folders = foldersSeenByGit(effects)
  const answers = await Promise.all(folders.map(isHarmlessRepository))
  const harmless = folders.filter((_, index) => answers[index])
  return effects.map((judged) =>
    judged.looksByGit && harmless.includes(judged.looksByGit) ? { effect: 'looks' } : judged,
  )
}
