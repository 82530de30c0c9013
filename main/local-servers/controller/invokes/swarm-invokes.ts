/*
 * Controls sharing and fetching of model files between computers, and searches and feeds the
 * catalogue. Handlers check the payload and mostly pass it on to the swarm. Actions on single
 * transfers run through the actions table, whose result says whether anything was known by the
 * key. Two stores of state are asked there: transfers for downloads and seeding for files being
 * shared.
 */
import { existsSync } from 'node:fs'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { ModelSwarmCalls } from '#shared/ipc/calls/local-models.ts'
import { trimmedTextOf } from '#shared/json/fields.ts'
import { invokeFamily } from '../../../host/ipc/invoke-family.ts'
import {
  validateSwarmActionPayload,
  validateSwarmAddTransferPayload,
  validateSwarmConfigPayload,
  validateSwarmRepoInfoPayload,
  validateSwarmSearchPayload,
  validateSwarmSubmitPayload,
} from '../../../host/ipc/payload-checks.ts'
import { answerWithPyramid } from '../../../models/swarm/driftmark-pyramid.ts'
import type { ModelSwarm } from '../../../models/swarm/model-swarm.ts'
import type { ModelDesk } from '../model-desk.ts'
import { checked } from './checked.ts'

/** Model files that come from other people's computers and go there. */
export const swarmInvokes = invokeFamily<ModelSwarmCalls, ModelDesk>({
  localModelSetSwarmConfig({ getPrefs, savePrefs, swarm }, params) {
    const { seedEnabled, maxUploadMbps, maxDownloadMbps, hfFirst } = checked(validateSwarmConfigPayload(params))
    const before = getPrefs()
    // Only null or undefined falls back to the stored value, so false and an upload limit of 0 are
    // kept as given.
    const patch: Partial<DesktopPrefs> = {
      localModelSeedSwarm: seedEnabled ?? before.localModelSeedSwarm,
      localModelMaxUploadMbps: maxUploadMbps ?? before.localModelMaxUploadMbps,
      localModelMaxDownloadMbps: maxDownloadMbps ?? before.localModelMaxDownloadMbps,
      localModelHfFirst: hfFirst ?? before.localModelHfFirst,
    }
    const prefs = savePrefs(patch)
    // Takes no arguments, so the new limits have to be in the prefs before this call.
    swarm.refresh()
    return { ok: true, prefs }
  },

  async localModelSwarmAction(desk, params) {
    const { action, torrentId, filePath } = checked(validateSwarmActionPayload(params))
    const { desktop, swarm, transfers } = desk
    // Needs the desktop rather than the swarm, so it is settled before the table. A path in the
    // payload wins over that of the torrent, and it must exist on disk.
    if (action === 'revealInFinder') {
      const shown = filePath ?? swarm.getSnapshot().torrents?.find(({ id }) => id === torrentId)?.filePath
      if (!shown || !existsSync(shown)) throw new Error('Target file does not exist on disk.')
      const revealed = await desktop.revealDir(shown)
      return { ok: revealed, revealed, filePath: shown }
    }
    // These are the desk's own model downloads, which the table doesn't reach: its actions see
    // only swarm.transfers.
    if (action === 'pauseAll') await transfers.pause()
    const isDone = await actions[action](swarm, torrentId ?? filePath ?? '', filePath)
    // Undefined counts as done too; only a plain false means that nothing was found by the key.
    if (isDone !== false) return { ok: true, action }
    throw new Error(
      action === 'verify'
        ? 'Cannot verify BEP 52 Merkle roots on an unseeded transfer.'
        : `Torrent not found: ${torrentId ?? filePath}`,
    )
  },

  localModelSwarmSearch: (desk, params) =>
    desk.swarm.catalogue.searchDriftmark(checked(validateSwarmSearchPayload(params))),
  localModelSwarmRepoInfo: (desk, params) =>
    desk.swarm.catalogue.getDriftmarkRepoInfo(checked(validateSwarmRepoInfoPayload(params)).repoId),

  async localModelSwarmPickTorrent(desk, { torrentPath }) {
    // A path in the payload goes straight to the inspection, without the file dialog.
    const file = trimmedTextOf(torrentPath) ?? (await desk.desktop.pickTorrentFile())
    return file ? desk.swarm.catalogue.inspectTorrentFile(file) : { ok: false, canceled: true }
  },
  async localModelSwarmPickPublishFiles({ desktop, store }) {
    const filePaths = await desktop.pickPublishFiles(store.rootDir)
    return { ok: filePaths.length > 0, canceled: filePaths.length === 0, filePaths }
  },

  localModelSwarmAddTransfer: (desk, params) =>
    desk.swarm.transfers.startTransfer(checked(validateSwarmAddTransferPayload(params))),

  async localModelSwarmSubmit(desk, params) {
    const publication = checked(validateSwarmSubmitPayload(params))
    const { catalogue, driftmarkKey } = desk.swarm
    // The key is loaded anew for each submission, so a key saved or cleared in the meantime takes
    // effect at once.
    const report = await catalogue.submitToDriftmark(publication, driftmarkKey.load())
    // Whoever finds them in the catalogue wants to get them.
    if (report.ok && report.submitted) desk.swarm.share(publication.filePaths)
    return report
  },

  localModelSwarmDriftmarkPyramid: answerWithPyramid,
})

/**
 * Follows the payload check: an action added there has to get an entry in the table below before
 * this compiles.
 */
type Action = Exclude<ReturnType<typeof checkedAction>, 'revealInFinder'>
const checkedAction = (params: object) => checked(validateSwarmActionPayload(params)).action

type Act = (swarm: ModelSwarm, key: string, file?: string) => boolean | undefined | Promise<boolean>

/** Downloads go before files that are shared. False when neither is known by the key. */
const actions: Readonly<Record<Action, Act>> = {
  pauseAll: (swarm) => pauseAll(swarm, true),
  resumeAll: (swarm) => pauseAll(swarm, false),
  reannounceAll({ seeding, transfers }) {
    seeding.reannounceAll()
    return transfers.reannounce()
  },
  // Seeding is asked only if no download has this key.
  pause: ({ seeding, transfers }, key) => transfers.pause(key, true) || seeding.order('PAUSE_TORRENT', key),
  // Last comes a file that neither side knows, which is added anew. Without a file the result is
  // false, and the caller reports that nothing was found.
  resume: async (swarm, key, file) =>
    swarm.transfers.pause(key, false) ||
    swarm.seeding.order('RESUME_TORRENT', key) ||
    (file !== undefined && (await swarm.addFile(file))),
  verify: ({ seeding }, key) => seeding.order('VERIFY', key),
  reannounce({ seeding, transfers }, key) {
    // Both are called before the results are looked at, as a file can be in both places. With
    // false and true the result is true; joining the calls by || would skip the second one.
    const known = [transfers.reannounce(key), seeding.order('REANNOUNCE', key)]
    return known.includes(true)
  },
  // The await matters: a bare promise is truthy, and unshare would never be reached.
  detach: async (swarm, key) => (await swarm.transfers.detach(key)) || swarm.unshare(key),
}

function pauseAll({ seeding, transfers }: ModelSwarm, isPaused: boolean): boolean {
  seeding.pauseAll(isPaused)
  transfers.pauseAll(isPaused)
  // Having nothing to pause or resume isn't an error, so this never counts as not found.
  return true
}
