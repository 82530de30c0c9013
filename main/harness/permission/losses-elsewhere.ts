import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { quoteForPosixShell } from '../../base/processes/quote-for-posix-shell.ts'
import { sessionState } from '../../base/session-state.ts'
import type { Discarded, JudgedEffect } from '../../exec/effects/judged-effect.ts'
import { isPattern } from '../../exec/effects/key-places.ts'
import type { RemoteHostTailnetRpcClient } from '../../exec/remote/remote-host-client.ts'
import { isMadeAnew } from '../../exec/workspace/made-anew.ts'
import { isInside } from '../../exec/workspace/paths.ts'

/** Where a session works when that isn't this computer. */
export interface OtherComputer {
  readonly cwd: string
  /** Nothing where it can't be asked. */
  readonly client?: Pick<RemoteHostTailnetRpcClient, 'execStreaming'> | undefined
}

interface Call {
  readonly callID?: string | undefined
  /** Of the chat, not of a subagent. */
  readonly sessionId: string
}

const patienceMs = 10_000
/** A longer line may be too long for the other computer. */
const mostFiles = 300

/** What the agents of a chat may replace and delete there unasked. */
const ownPlaces = sessionState(() => new Set<string>())
/** What becomes the agents' own when a call ends, by its id. */
const openCalls = new Map<string, { readonly own: Set<string>; readonly files: readonly string[] }>()

/**
 * Adds "loses" where git on the other computer hasn't saved what a call replaces or deletes: nobody keeps copies there. What
 * was missing or saved when an agent first touched it, and what it has replaced with the person's leave, is the agent's own.
 */
export async function withLossesElsewhere(
  effects: readonly JudgedEffect[],
  { callID, sessionId }: Call,
  otherComputer: OtherComputer,
): Promise<readonly JudgedEffect[]> {
  const { cwd } = otherComputer
  const own = ownPlaces.of(sessionId)
  const isOwn = (file: string) => [...own].some((place) => isInside(place, file))
  const isWork = (file: string) =>
    isInside(cwd, file) && !file.includes('/.git/') && !isMadeAnew(file, cwd) && !isOwn(file)
  const files = [...new Set(effects.flatMap(({ endangers = [] }) => endangers.filter(isWork)))]
  if (files.length === 0) return effects

  const discarded = effects.flatMap(({ discards, endangers }) =>
    discards ? (endangers ?? [discards.folder]).filter(isWork) : [],
  )
  const found = await look([...files, ...discarded.map(fromWithin)], otherComputer)
  const isFolder = (file: string) => found.get(file)?.kind === 'folder'
  const changesAt = (file: string) => {
    const changes = found.get(file)?.changes ?? []
    return isFolder(file) ? changes.filter((change) => isWork(change.file)) : changes
  }
  const isUnsaved = (file: string) => changesAt(file).length > 0
  const holds = (file: string, { kinds }: Discarded) =>
    changesAt(file).some(({ state }) => state === 'unknown' || kinds.includes(state))
  const isLost = ({ discards, effect, endangers = [], isSparing }: JudgedEffect) => {
    if (isSparing) return false
    if (discards) return endangers.some((file) => holds(isFolder(fromWithin(file)) ? fromWithin(file) : file, discards))
    // A folder stays where only a file would be replaced.
    return endangers.some((file) => isUnsaved(file) && (effect === 'deletes' || !isFolder(file)))
  }

  /** `git reset --hard` where all is committed, unless another command of the line brings something first: `git stash pop`. */
  const isIdle = ({ command, discards, endangers }: JudgedEffect) => {
    if (!discards || endangers) return false
    const repository = fromWithin(discards.folder)
    const isAlone = effects.every((each) => !each.command || each.command === command)
    return isAlone && found.get(repository)?.isWhole && !holds(repository, discards)
  }

  const spared = effects.filter(({ endangers = [], isSparing }) => isSparing && endangers.some(isUnsaved))
  // What was only moved is still the person's, under whatever name, and so is what a line was added to.
  const isMoved = spared.some(({ isWriting }) => !isWriting)
  const isSpared = (file: string) => isUnsaved(file) && spared.some(({ endangers }) => endangers!.includes(file))
  const touched = files.filter((file) => !isFolder(file) && !isSpared(file))
  if (callID && !isMoved)
    openCalls.set(callID, { own, files: touched.map((file) => found.get(file)!.outermost ?? file) })
  const judged = effects.map((each) => (isIdle(each) ? { ...each, effect: 'changes' as const } : each))
  return effects.some(isLost) ? [...judged, { effect: 'loses' }] : judged
}

/** Where the person has refused a call, nothing has changed hands. */
export function noteEndElsewhere(callID: string, isRefused: boolean): void {
  const { files = [], own } = openCalls.get(callID) ?? {}
  if (!isRefused) for (const file of files) own?.add(file)
  openCalls.delete(callID)
}

/** What is known of a name on the other computer. */
interface Found {
  readonly kind: 'missing' | 'file' | 'folder'
  /** What git hasn't saved of it. */
  readonly changes: readonly Change[]
  /** It holds all that its repository has. */
  readonly isWhole?: boolean
  /** Of what is missing: the outermost folder that is missing, too. */
  readonly outermost?: string
}

interface Change {
  readonly file: string
  readonly state: Discarded['kinds'][number] | 'unknown'
}

/** A folder as the repository sees it that has its files: it may lie right there. For a file there is no such name. */
const fromWithin = (folder: string) => `${folder}/.`

/**
 * Git is asked in the file's own folder, which may belong to a repository within the project. It tells names from the top of
 * that, each with a zero behind it; line feeds are ours.
 */
const question = String.raw`for file do
  if [ ! -e "$file" ] && [ ! -L "$file" ]; then
    while folder=$(dirname "$file"); [ ! -e "$folder" ]; do file=$folder; done
    printf '@missing\n%s\n' "$file"
    continue
  fi
  if [ -d "$file" ]; then echo @folder; else echo @file; fi
  folder=$(dirname "$file")
  top=$(git -C "$folder" rev-parse --show-prefix) || { echo failed; continue; }
  printf '/%s\n' "$top"
  { git --literal-pathspecs -C "$folder" -c core.fsmonitor=false -c status.renames=false \
    status --porcelain -z --ignored --untracked-files=normal -- "$file" || printf failed; } | tr '\n\0' '?\n'
done`

async function look(files: readonly string[], { client, cwd }: OtherComputer): Promise<ReadonlyMap<string, Found>> {
  const named = files.filter((file) => !isPattern(file)).slice(0, mostFiles)
  const command = ['sh', '-c', question, 'sh', ...named].map(quoteForPosixShell).join(' ')
  const asked = named.length > 0 ? client?.execStreaming(command, { cwd, timeoutMs: patienceMs }) : undefined
  const answer = await Promise.race([asked, wait(patienceMs, undefined, { ref: false })]).catch(() => undefined)
  const told = answer?.stdout.split(/^@/m).slice(1) ?? []
  return new Map(files.map((file) => [file, readFound(file, told[named.indexOf(file)])]))
}

const untracked: Readonly<Record<string, Change['state']>> = { '??': 'new', '!!': 'ignored' }

/** What is only missing can't be lost. */
const holdsText = (entry: string) => !/^(?: D|D ) /.test(entry)

function readFound(file: string, told = ''): Found {
  const [kind, top = '', ...entries] = told.trimEnd().split('\n')
  if (kind === 'missing') return { kind, changes: [], outermost: top }
  const isKnown = top.startsWith('/') && entries.at(-1) !== 'failed'
  const folder = path.posix.dirname(file)
  const changes = entries.filter(holdsText).map((entry): Change => {
    const name = path.posix.relative(top, `/${entry.slice(3)}`)
    return { file: path.posix.join(folder, name), state: untracked[entry.slice(0, 2)] ?? 'changed' }
  })
  const kinds = { kind: kind === 'folder' ? kind : 'file', isWhole: top === '/' } as const
  return { ...kinds, changes: isKnown ? changes : [{ file, state: 'unknown' }] }
}
