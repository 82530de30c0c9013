import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { Effect } from 'effect'
import { EngineToolError, type ToolCallEvent } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { checkToolPathConfinement } from '../../exec/workspace/path-confinement.ts'
import { realPathOf } from '../../exec/workspace/paths.ts'
import { allSeen, firstLostLine, readPlainText } from '../core/seen-lines.ts'
import { editTargets, pathArgument } from '../core/tool-calls.ts'
import { type FilePlace, findFile, fingerprintFile, noteHash, unread } from '../core/tracked-files.ts'
import { isLocalProvider } from '../prompt/model-label.ts'
import { subagentBinding } from '../session/subagents.ts'
import { checkStoreQuotaForWrite } from '../tools/store-quota.ts'
import { type CallScene, placeOf } from './call-scene.ts'
import { hasChangedSince } from './known-by-transcript.ts'

/** Their models read no PDFs. */
const withoutPdf = ['agent-tavik', 'quorlix', 'fireworks', 'subq']
/** In bytes. Beyond this no model takes it. */
const largestPdf = 19 * 1024 * 1024
/** Of a PDF, for models that read slowly. */
const localPdfChars = 12_000

/** Why a call may not touch what it names. For files on this computer. */
export async function fileRefusal(scene: CallScene, event: ToolCallEvent): Promise<string | undefined> {
  const { harness, sessionId } = scene
  const outside = await confinementRefusal(scene, event)
  if (outside) {
    harness.diag.tccBlocks += 1
    return outside
  }
  const overfull = await checkStoreQuotaForWrite(harness, sessionId, event.tool, event.input)
  if (overfull) harness.diag.storeQuotaRejections += 1
  return overfull
}

async function confinementRefusal({ harness, sessionId }: CallScene, { tool, input }: ToolCallEvent) {
  const { cfg, folders, sessionCwd } = harness
  const confineCwd = process.env.VX_AGENT_CONFINE_CWD === '1'
  if (!cfg.tccGuard && !confineCwd) return
  const { mcps, personalStore, printed, store } = folders.ofSession(sessionId)
  const { engineOutput, projectsRoot, sessionsRoot } = folders
  const { spawn, childWorktrees } = subagentBinding.of(sessionId)
  const worktree = spawn?.worktree ? [spawn.worktree.worktreeCwd] : []
  return checkToolPathConfinement(tool, input, sessionCwd(sessionId), homedir(), {
    confineCwd,
    guardsPrivateFolders: process.platform === 'darwin',
    allowedReadPrefixes: [...printed, mcps, projectsRoot, ...worktree, ...childWorktrees],
    allowedWritePrefixes: [store.files, personalStore.files, ...worktree],
    readOnlyManagedPrefixes: [sessionsRoot, projectsRoot, store.sync, personalStore.sync, engineOutput],
  })
}

/** To replace a file would undo what others have changed since the model has seen it, and delete what it has never seen. */
export async function staleRefusal(scene: CallScene, { input, tool }: ToolCallEvent): Promise<string | undefined> {
  const named = tool === 'write' ? pathArgument(input) : ''
  if (!named) return
  const place = await findFile(scene.state.cwd, named)
  const { absPath } = place
  if (await hasNews(scene, place)) {
    return `${named} has changed on disk since you last saw it. Read it again before you replace it.`
  }
  const seen = scene.state.trackedFiles.get(absPath)?.seen
  const text = seen && (await readPlainText(absPath))
  const lost = seen && text ? await firstLostLine(text, seen, textOf(input.content) ?? '') : 0
  if (lost === 0) return
  return `Your text lacks line ${lost} of ${named}, which you haven't seen as a whole. Read on from there before you replace the file, or use \`edit\`.`
}

/** An edit may change a line of a file that somebody else has changed. What they have written stays unread. */
export async function noteNews(scene: CallScene, { input, tool }: ToolCallEvent): Promise<void> {
  if (tool === 'write') return
  for (const named of editTargets(tool, input)) {
    const place = await findFile(scene.state.cwd, named)
    if (await hasNews(scene, place)) noteHash(scene.state, place, unread)
  }
}

/** Whether a file isn't as the agent has last read or written it. */
async function hasNews(scene: CallScene, place: FilePlace): Promise<boolean> {
  const { diskHash, exists } = await fingerprintFile(place.absPath)
  const known = scene.state.trackedFiles.get(place.absPath)?.diskHash
  return exists && (known ? known !== diskHash : hasChangedSince(scene, place))
}

/**
 * What a call has written is no news to the next one of the same answer, which may wait for the file already. False when
 * the agent still doesn't know all that a file holds.
 */
export async function knowWritten(scene: CallScene, { input, tool }: ToolCallEvent): Promise<boolean> {
  const { state } = scene
  let isAllKnown = true
  for (const named of scene.isRemote ? [] : editTargets(tool, input)) {
    const place = await findFile(state.cwd, placeOf(scene, named))
    const isWhole = tool === 'write'
    const { diskHash, seen = allSeen } = state.trackedFiles.get(place.absPath) ?? {}
    const isUnread = !isWhole && diskHash === unread
    if (!isUnread) noteHash(state, place, (await fingerprintFile(place.absPath)).diskHash, isWhole)
    if (isUnread || (!isWhole && seen !== allSeen)) isAllKnown = false
  }
  return isAllKnown
}

/** A PDF that the model can't take is read as text. */
export async function readPdfAsText(scene: CallScene, event: ToolCallEvent): Promise<void> {
  const named = event.tool === 'read' ? pathArgument(event.input) : ''
  if (!scene.harness.neighbours.pdf || !/\.pdf$/i.test(named)) return
  const file = placeOf(scene, named)
  const stats = await stat(file).catch(() => undefined)
  if (!stats?.isFile() || (!withoutPdf.includes(scene.providerID) && stats.size <= largestPdf)) return
  event.tool = 'read_pdf'
  event.input = { path: file, mode: 'text', ...(isLocalProvider(scene.providerID) && { maxChars: localPdfChars }) }
}

/**
 * Waits until nobody else writes the files that the call writes. In sorted order, so that two calls never wait for each
 * other. The end of the call gives the locks back, also when it is stopped while it waits.
 */
export const lockFiles = Effect.fnUntraced(function* (scene: CallScene, { input, tool }: ToolCallEvent) {
  const { facts, harness } = scene
  const { cfg, diag, fileLocks } = harness
  if (!cfg.fileOperationLocks) return
  const named = editTargets(tool, input)
  const files = yield* Effect.promise(() => Promise.all(named.map((name) => realPathOf(placeOf(scene, name)))))
  for (const file of [...new Set(files)].sort()) {
    yield* Effect.tryPromise({
      async try(signal) {
        const waitsBefore = fileLocks.contentionWaits
        const acquiring = fileLocks.acquireFileLock(file, signal)
        diag.fileLockContentionWaits += fileLocks.contentionWaits - waitsBefore
        const release = await acquiring
        // Stopped meanwhile, the call has ended and gives nothing back any more.
        if (signal.aborted) release()
        else facts.locks.push(release)
      },
      catch: (error) => new EngineToolError({ message: messageOf(error) }),
    })
  }
})
