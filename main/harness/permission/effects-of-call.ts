import path from 'node:path'
import { Effect } from 'effect'
import type { PermissionEvaluateEvent } from '#platform/engine/index.ts'
import { EXTERNAL_AGENTS } from '#shared/contracts/external-agents.ts'
import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { runGit } from '../../base/git/git.ts'
import { effectsOfCommand } from '../../exec/sandbox/call-effects.ts'
import type { JudgedEffect } from '../../exec/sandbox/judged-effect.ts'
import { holdsKeys, kindOfPlace, type Places } from '../../exec/sandbox/places.ts'
import { isInside } from '../../exec/workspace/paths.ts'
import type { HarnessPluginContext } from '../context.ts'
import { isShellTool } from '../core/tool-calls.ts'
import { isLocalProvider } from '../prompt/model-label.ts'

export interface EffectOfCall extends JudgedEffect {
  /** For the person, where the effect alone doesn't say it. */
  readonly reason?: string
  /** A saved answer could cover more than it was given for. */
  readonly eachTime?: true
}

/** Where the session works. */
export interface CallPlace {
  readonly cwd: string
  readonly places: Places
  /** Its files lie on this computer, where git can be asked about them. */
  readonly isHere: boolean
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
  if (isShellTool(action)) {
    const cwd = path.resolve(place.cwd, textOf(metadata.cwd) ?? '.')
    const effects = resources.flatMap((command) => effectsOfCommand(command, cwd, place.places))
    if (!place.isHere) return effects
    return withLosses(harness.host.asksBeforeActions() ? await withLooks(effects) : effects, cwd, place.places)
  }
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
      return resources.flatMap((file) => changing(file, place))
    case 'webfetch':
      return [{ effect: 'changes' }]
    case 'subagent':
      return ofSubagent(harness, event)
    case 'delegate_agent': {
      const { mode, verifyCommand } = recordOf(metadata.input) ?? {}
      const line = trimmedTextOf(verifyCommand)
      const effects = line ? effectsOfCommand(line, place.cwd, place.places) : []
      const checks = await withLosses(effects, place.cwd, place.places)
      return [
        mode === 'in_place' ? inProject : handsOver,
        ...checks.map((check) => ({ ...check, eachTime: true }) as const),
      ]
    }
  }
  if (action.startsWith(`mcp.${EXTERNAL_AGENTS}.`)) return [ofOutsideAgent(recordOf(metadata.input) ?? {})]
  if (action.startsWith('mcp.')) return [await ofServer(harness, action)]
  if (metadata.readOnly === true) return looks
  return [{ effect: action.startsWith('rsi_') ? 'spends' : 'leaves' }]
}

const looking = (file: string, { cwd, places }: CallPlace): readonly EffectOfCall[] => {
  const kind = kindOfPlace(places, path.resolve(cwd, file))
  if (kind === 'private') return [readsKeys]
  return kind === 'outside' ? [{ effect: 'looksOutside' }] : looks
}

const changing = (file: string, { cwd, places }: CallPlace): readonly EffectOfCall[] => {
  const kind = kindOfPlace(places, path.resolve(cwd, file))
  if (kind === 'private') return [{ effect: 'changesOutside' }, readsKeys]
  return [{ effect: kind === 'outside' ? 'changesOutside' : 'changes' }]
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

/** By them a repository, or one within it, makes git run programs while it only looks. */
const programSettings = String.raw`^(core\.fsmonitor|diff\.(external|.*\.(command|textconv))|(filter|submodule|gpg|include.*)\..*|log\.showsignature|extensions\.worktreeconfig)$`

async function withLooks(effects: readonly JudgedEffect[]): Promise<readonly JudgedEffect[]> {
  const folders = [...new Set(effects.flatMap(({ looksByGit = [] }) => looksByGit))]
  const question = ['config', '--local', '--name-only', '--get-regexp', programSettings]
  const answers = await Promise.all(folders.map((folder) => runGit(folder, question)))
  // Git says by this code that there are none.
  const harmless = folders.filter((_, index) => answers[index]!.code === 1)
  return effects.map((judged) =>
    judged.looksByGit && harmless.includes(judged.looksByGit) ? { effect: 'looks' } : judged,
  )
}

/** Of what a command would delete or replace, git has only what is committed. */
async function withLosses(
  effects: readonly JudgedEffect[],
  cwd: string,
  { follow }: Places,
): Promise<readonly EffectOfCall[]> {
  const files = [...new Set(effects.flatMap(({ endangers = [] }) => endangers))]
  if (files.length === 0) return effects
  const isWhole = files.some((file) => isInside(file, cwd)) && effects.some(({ effect }) => effect === 'deletes')
  if (isWhole) return [...effects, { effect: 'loses' }]
  const root = (await runGit(cwd, ['rev-parse', '--show-toplevel'])).stdout.trim()
  // Asked about a file outside as well, git would answer nothing.
  const isKnown = (file: string) => isInside(root, path.join(follow(path.dirname(file)), path.basename(file)))
  const known = root ? files.filter(isKnown) : []
  if (known.length === 0) return effects
  const question = ['--no-optional-locks', 'status', '--porcelain', '--untracked-files=no', '--', ...known]
  const isLoss = (await runGit(cwd, question)).stdout.trim() !== ''
  return isLoss ? [...effects, { effect: 'loses' }] : effects
}
