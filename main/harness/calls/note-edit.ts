import { resolveLinks } from '#platform/engine/index.ts'
import type { JsonRecord } from '#shared/json/fields.ts'
import { isInside } from '../../exec/workspace/paths.ts'
import { findFile, recordTrackedFile } from '../core/tracked-files.ts'
import { type CallScene, helping, placeOf } from './call-scene.ts'
import { scanConsumerImpact } from './consumer-impact.ts'
import { checkEditIntegrity } from './edit-integrity.ts'

/** Looks at a file that the agent has just changed. Gives what the agent should know of it. */
export async function noteEdit(
  scene: CallScene,
  tool: string,
  input: JsonRecord,
  named: string,
): Promise<readonly string[]> {
  const { harness, state } = scene
  const { cfg, diag } = harness
  const file = placeOf(scene, named)
  const { absPath } = await findFile(state.cwd, file)
  // Of a new file there was nothing to read.
  const isBlind = cfg.toolPulse && tool === 'edit' && input.oldString !== '' && !state.viewedAbsPaths.has(absPath)
  const stored = await reconcileStore(scene, file)
  // Others that the agent has edited know of the change.
  await recordTrackedFile(state, file, true)
  const fault = cfg.editGround ? await checkEditIntegrity(state.cwd, named, file) : undefined
  if (isBlind) diag.toolPulseCues += 1
  if (fault) diag.editGroundWarnings += 1

  if (cfg.pmCoder) {
    state.sameFileChurn = state.lastEditedPath === file ? state.sameFileChurn + 1 : 1
    state.lastEditedPath = file
  }
  const blind = `[ToolPulse: Blind Edit — you edited ${named} without reading it first in this session. Verify surrounding context and coupled invariants.]`
  return [stored, isBlind && blind, fault].filter((note) => typeof note === 'string')
}

/** Tells of other files what a call that has edited these means for them. */
export async function noteConsumers(
  { harness, state }: CallScene,
  targets: readonly string[],
  diff: string,
): Promise<readonly string[]> {
  if (!harness.cfg.depSync) return []
  const impact = await helping('scanConsumerImpact', async () =>
    scanConsumerImpact(await resolveLinks(state.cwd), targets, diff, state.editedAbsPaths),
  )
  if (!impact) return []
  harness.diag.depSyncHints += 1
  return [impact]
}

/** Tells a store of a file that was written into it. */
async function reconcileStore({ harness, sessionId }: CallScene, file: string): Promise<string | undefined> {
  const { diag, folders, neighbours, options } = harness
  const { openStore } = neighbours
  const { personalStore, store } = folders.ofSession(sessionId)
  const place = [store, personalStore].find(({ files }) => isInside(files, file))
  if (!place || !openStore) return
  const change = await helping('reconcileDiskMutation', async () => {
    const opened = await openStore({ storeRoot: place.root, quotaBytes: options.storeQuotaBytes })
    return opened.reconcileDiskMutation(file).finally(() => opened.close())
  })
  if (change?.ok && change.syncBlockedSecret) {
    return `[Store Security Gate] Detected ${change.syncBlockedSecret} in '${change.relPath}' — kept local-only and blocked from off-device cloud sync.`
  }
  if (change?.ok === false && change.reason === 'quota_exceeded') {
    diag.storeQuotaRejections += 1
    return `[Store Quota] ${change.message}`
  }
}
