import { copyFile, mkdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import type { ModelMessage } from '#platform/engine/index.ts'
import { noteForModel } from '#shared/text/prompt-context.ts'
import { writeFileAtomic } from '../../base/files/atomic-file.ts'
import type { PlacedBriefing, SymbolicLedgerRuntime } from '../../tavik/core/runtimes.ts'
import type { HarnessPluginContext } from '../context.ts'
import type { HarnessSessionState } from '../core/harness-session.ts'
import { allSeen } from '../core/seen-lines.ts'
import { unread } from '../core/tracked-files.ts'
import { agentTavikProvider } from '../prompt/model-label.ts'
import { messageDigest, shortDigest } from '../prompt/prefix-digest.ts'
import { shortened } from '../prompt/short-text.ts'
import { captureGitSnapshotSection } from '../prompt/workspace-sections.ts'
import { tavikSession } from '../tools/tavik-session.ts'
import { localRules } from './prompt-prefix.ts'
import { type FrozenOpening, turnMemory } from './turn-memory.ts'
import type { TurnRequest } from './turn-request.ts'

/**
 * How the prompt of a chat with a model on this computer began, and what was told in it since. After a restart, date,
 * repository and briefing would be others, and the model would read the whole chat once more: minutes, without a graphics
 * card. So all of it lies in the session's folder, and the chat goes on from there.
 */
interface KeptPrompt {
  readonly layout: typeof layout
  /** Of whoever was here, also in a chat that is everybody's: the opening tells what that person's agents remember. */
  readonly accountId?: string
  /** The system text, without what lies in the folder. */
  readonly rules: string
  /** Digest of the first message. After a compaction it is another one. */
  readonly first: string
  readonly frozen: FrozenOpening
  readonly state: Pick<HarnessSessionState, (typeof ofSession)[number]>
  readonly masked: readonly (readonly [string, string])[]
  readonly tavik?: Pick<SymbolicLedgerRuntime, (typeof ofTavik)[number]>
}

/** Another one when the record changes. */
const layout = 2

const ofSession = [
  'frozenSessionDate',
  'staticGitSnapshotSection',
  'lastEmittedContextState',
  'lastEmittedDelegatesKey',
  'stickyContextDeltas',
  'activeSpeculativeCutover',
] as const satisfies readonly (keyof HarnessSessionState)[]

const ofTavik = [
  'budgetMode',
  'lastEmittedBudgetMode',
  'epochRecompiles',
  'stage1PrunedRawCount',
  'briefing',
] as const satisfies readonly (keyof SymbolicLedgerRuntime)[]

/** In bytes: what a chat is told of a repository that has changed while it rested. */
const longestNews = 240

const fileOf = ({ folders }: HarnessPluginContext, sessionID: string) =>
  path.join(folders.ofSession(sessionID).root, 'prompt.json')

/** Undefined when there is none that this version of the program could read. */
export async function readKeptPrompt(
  harness: HarnessPluginContext,
  sessionID: string,
): Promise<KeptPrompt | undefined> {
  try {
    const kept: KeptPrompt = JSON.parse(await readFile(fileOf(harness, sessionID), 'utf8'))
    return kept.layout === layout ? kept : undefined
  } catch {
    return // a cloud's model, an older chat, or half a file: the prompt begins anew
  }
}

/** A person may go on in the copy of a chat as they would in the original. */
export async function copyKeptPrompt(harness: HarnessPluginContext, original: string, copy: string): Promise<void> {
  const file = fileOf(harness, copy)
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 })
  await copyFile(fileOf(harness, original), file).catch(() => {}) // there may be none
}

/** The first request of a chat that isn't in memory goes on from the last one, if nothing stands against it. */
export async function takeUpPrompt(
  harness: HarnessPluginContext,
  turn: TurnRequest,
  messages: readonly ModelMessage[],
  kept: KeptPrompt,
): Promise<void> {
  const { cwd, model, sessionID } = turn
  const [first] = messages
  const isSame =
    isKept(harness, turn) &&
    kept.accountId === harness.options.whoIsHere?.() &&
    kept.rules === localRules(harness, turn) &&
    first !== undefined &&
    kept.first === messageDigest(first)
  if (!isSame) return
  const state = harness.sessionState(sessionID)
  const memory = turnMemory.of(sessionID)
  Object.assign(state, kept.state)
  state.maskedCallStubs = new Map(kept.masked)
  memory.frozen = kept.frozen
  state.frozenPrefixBaseline = kept.frozen.baseline
  if (state.staticGitSnapshotSection) {
    const now = await captureGitSnapshotSection(cwd)
    if (now !== state.staticGitSnapshotSection) memory.repositoryNews = newsOf(now)
    state.staticGitSnapshotSection = now
  }
  const { tavik } = harness.neighbours
  if (!tavik || !kept.tavik || model.providerID !== agentTavikProvider) return
  const runtime = await tavik.runtimes.of(tavikSession(harness, sessionID))
  const { briefing } = kept.tavik
  // The first message of a copied chat is the same, and has another id.
  Object.assign(runtime, { ...kept.tavik, briefing: briefing && { ...briefing, promptId: first.id } })
}

/** The newest commit comes before what has changed since, of which there may be much. */
function newsOf(repository: string): string {
  const [state = '', commits = ''] = repository.split('\nRecent commits:\n')
  const [, branch = '', ...changes] = state.split('\n')
  const [commit = ''] = commits.split('\n')
  const lines = ['The repository has changed.', branch, commit && `Last commit: ${commit}`, ...changes]
  return noteForModel(shortened(lines.filter(Boolean).join('\n'), longestNews - noteForModel('').length))
}

/** `first` is the first message as the transcript has it. */
export async function keepPrompt(
  harness: HarnessPluginContext,
  turn: TurnRequest,
  first: ModelMessage | undefined,
): Promise<void> {
  const { model, sessionID } = turn
  const memory = turnMemory.of(sessionID)
  if (!isKept(harness, turn) || !memory.frozen || !first) return
  const state = harness.sessionState(sessionID)
  const runtime =
    model.providerID === agentTavikProvider ? harness.neighbours.tavik?.runtimes.peek(sessionID) : undefined
  const kept: KeptPrompt = {
    layout,
    accountId: harness.options.whoIsHere?.(),
    rules: localRules(harness, turn),
    first: messageDigest(first),
    frozen: memory.frozen,
    state: pick(state, ofSession),
    masked: [...state.maskedCallStubs],
    ...(runtime && {
      tavik: { ...pick(runtime, ofTavik), briefing: runtime.briefing && asKnown(runtime.briefing, state) },
    }),
  }
  const text = JSON.stringify(kept)
  const digest = shortDigest(text)
  if (memory.keptPrompt === digest) return
  memory.keptPrompt = digest
  await writeFileAtomic(fileOf(harness, sessionID), text)
}

/** What has changed later than this was told to nobody. Who has read only a part of it since doesn't know it either. */
const asKnown = (briefing: PlacedBriefing, { trackedFiles }: HarnessSessionState): PlacedBriefing => ({
  ...briefing,
  files: briefing.files.map((file) => {
    const { diskHash = file.diskHash, seen = allSeen } = trackedFiles.get(file.absPath) ?? {}
    return { ...file, diskHash: seen === allSeen ? diskHash : unread }
  }),
})

/** Specialists begin anew each time, and the cloud remembers no prompt for days. */
const isKept = ({ cfg }: HarnessPluginContext, { isAuxiliary, isLocal, isSpecialist }: TurnRequest) =>
  cfg.prefixFreeze && isLocal && !isSpecialist && !isAuxiliary

const pick = <Whole extends object, Name extends keyof Whole>(whole: Whole, names: readonly Name[]) =>
  Object.fromEntries(names.map((name) => [name, whole[name]])) as Pick<Whole, Name>
