/*
 * Turns on seeding, resumes files that aren't shared yet, and then works the swarm pane as a
 * person would: opens a transfer, pauses and resumes it, changes the upload limit, and opens and
 * closes the model search. The seeding status is polled from the host, while the page is asked
 * through expressions that run inside it. Each helper returns flags that are merged into one
 * object, and the run is ok only if all of them hold and neither the status nor the markup shows a
 * tracker secret. The earlier seeding settings are put back at the end.
 */
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { SwarmSeedingStatus, SwarmTransfer } from '#shared/contracts/swarm.ts'
import { locateSwarmBinary } from '../../../models/swarm/locate-helper.ts'
import { redactTrackerCredentials } from '../../../models/swarm/redact-swarm.ts'
import { Screenshots } from '../screenshots.ts'
import type { SmokeHost } from '../smoke-host.ts'
import { element, patienceMs, type SmokePage } from '../smoke-page.ts'
import { hasBannedCryptoTerms } from '../wallet-words.ts'

const pane = 'app-swarm-client-pane'
const steer = 'swarm-inspector-steer'
const searchModal = 'swarm-modal-search'
/** The larger files of a model have to be read before anybody can get them. */
const longestCheckMs = 60_000

/** This computer shares a model, and a person looks at it, stops it, and finds no secrets there. */
export async function runSwarmLiveSmoke(host: SmokeHost, page: SmokePage, screenshotDir?: string) {
  const screenshots = new Screenshots(page, screenshotDir)
  // A function and not a value, because waitFor needs a new snapshot at each look.
  const seeding = () => host.localModels.buildSnapshot().swarmSeeding
  const before = seeding()
  try {
    await page.invoke('localModelSetSwarmConfig', { seedEnabled: true })
    // Ends as soon as there is something to resume or sharing is already under way. If neither
    // comes within a minute, the loop below has nothing to do and the run goes on.
    const offered = await waitFor(seeding, ({ torrents }) => torrents?.some(isUnshared) || isSharing(seeding()))
    for (const { filePath, id } of offered?.torrents?.filter(isUnshared) ?? []) {
      await page.invoke('localModelSwarmAction', { action: 'resume', torrentId: id, filePath })
    }
    // May take another minute. If it stays undefined, the page is still examined, but
    // activeTorrents becomes 0 and the run isn't ok.
    const shared = await waitFor(seeding, isSharing)
    const helper = locateSwarmBinary(host.localServers.places)?.binaryPath ?? null
    await page.enterChatView()
    const entryFound = await page.click('app-sidebar-swarm')
    const paneOpened = await page.has(pane, patienceMs)
    const overview = await openTransfer(page)
    await screenshots.take('swarm-live-01-overview-general.png')
    const details = await lookAtDetails(page, shared)
    await screenshots.take('swarm-live-02-inspector-details.png')
    const controls = { ...(await pauseAndResume(page)), ...(await changeLimit(page)) }
    await page.pick('swarm-pane-more', 'Find models')
    const searchModalOpened = await page.has(searchModal, patienceMs)
    await screenshots.take('swarm-live-03-driftmark-modal.png')
    // Taken while the pane is still open; Escape closes it a few lines below. Banned words are
    // looked for in the pane alone, secrets in the markup of the whole document.
    const shown = await page.run<string>(`${element(pane)}?.innerText ?? ''`)
    const markup = await page.run<string>('document.documentElement.outerHTML')
    const searchModalOpenedAndClosed = searchModalOpened && (await closeSearch(page))
    await page.press('Escape', pane)

    // All values in here have to be truthy, not only the booleans: a transferRowCount of 0 or a
    // firstRowId of null fails the run. A field added to what a helper returns thereby becomes a
    // condition of ok.
    const seen = { entryFound, paneOpened, ...overview, ...details, ...controls, searchModalOpenedAndClosed }
    const snapshotSecretClean = !hasTrackerSecret(JSON.stringify(shared ?? {}))
    // The markup writes angle brackets in text as entities. They are turned back so that the check
    // sees tracker addresses in the same form as in the snapshot.
    const domSecretClean = !hasTrackerSecret(markup.replaceAll('&lt;', '<').replaceAll('&gt;', '>'))
    const bannedCryptoTermsPresent = hasBannedCryptoTerms(shown)
    const bundledSwarmBinaryExists = isBundled(host, helper)
    const activeTorrents = shared?.activeTorrents ?? 0
    return {
      ok:
        bundledSwarmBinaryExists &&
        activeTorrents > 0 &&
        Object.values(seen).every((isRight) => isRight) &&
        snapshotSecretClean &&
        domSecretClean &&
        !bannedCryptoTermsPresent,
      swarmBinaryPath: helper,
      bundledSwarmBinaryExists,
      activeTorrents,
      listenPort: shared?.listenPort ?? 0,
      torrentRowsCount: shared?.torrents?.length ?? 0,
      trackersCount: shared?.trackers?.length ?? 0,
      redactedPrivateTrackerPresent:
        shared?.trackers?.some(({ url }) => url.includes(':6970/<redacted>/announce')) ?? false,
      snapshotSecretClean,
      ui: { ...seen, domSecretClean, bannedCryptoTermsPresent },
      screenshots: screenshots.files,
    }
  } finally {
    if (before) {
      // The status calls the switch "enabled" and the config calls it "seedEnabled", hence the
      // renaming. The limits go back as well, since changeLimit has altered one.
      const { enabled: seedEnabled, maxDownloadMbps, maxUploadMbps } = before
      await page.invoke('localModelSetSwarmConfig', { seedEnabled, maxDownloadMbps, maxUploadMbps })
    }
  }
}

/** Undefined when it doesn't come in time. */
async function waitFor(
  seeding: () => SwarmSeedingStatus | undefined,
  isThere: (status: SwarmSeedingStatus) => unknown,
): Promise<SwarmSeedingStatus | undefined> {
  // Looks at once and then every 100 ms, so a condition that already holds costs no wait. A minute
  // allows for about 600 looks.
  for (const end = Date.now() + longestCheckMs; Date.now() < end; await wait(100)) {
    const status = seeding()
    if (status && isThere(status)) return status
  }
  return undefined
}

/** Files that aren't the catalogue's wait until the person lets others have them. */
const isUnshared = ({ state }: Pick<SwarmTransfer, 'state'>) => state === 'unshared'
/**
 * Needs both a count above zero and at least one listed torrent; a count of 2 with an empty list
 * isn't sharing yet.
 */
const isSharing = (status: SwarmSeedingStatus | undefined) => Boolean(status?.activeTorrents && status.torrents?.length)

/** Opens the first one, with all that there is to know of it. */
async function openTransfer(page: SmokePage) {
  // Source text that the page evaluates anew at each use, so rows drawn later are found too.
  // Elements with the same prefix but no main part are left out, since the click below needs that
  // part.
  const rows = `[...document.querySelectorAll('[data-testid^="swarm-row-"]:has(.vx-row-main)')]`
  const transferRowCount = await page.until<number>(`${rows}.length`, patienceMs)
  const firstRowId = await page.run<string | null>(`${rows}[0]?.dataset.testid.replace('swarm-row-', '') ?? null`)
  const isOpen = `${element('swarm-detail-inspector')} !== null`
  // The void makes a click count as "not yet". Each poll therefore either finds the inspector open
  // or clicks once more, and after it has opened there is no further click.
  const press = `void ${rows}[0]?.querySelector('.vx-row-main').click()`
  const inspectorOpened = (await page.until(`${isOpen} || ${press}`, patienceMs)) !== null
  // The folded parts have to be opened before the checks below and those in lookAtDetails, most of
  // which don't wait.
  await page.unfold('swarm-advanced')
  await page.unfold('swarm-inspector-details')
  return {
    transferRowCount,
    firstRowId,
    inspectorOpened,
    sparklineRendered: await page.has('swarm-hud-sparkline', patienceMs),
    generalOk: await page.has('swarm-inspector-general', patienceMs),
    pieceMapRendered: await page.has('swarm-inspector-piece-map'),
  }
}

async function lookAtDetails(page: SmokePage, shared: SwarmSeedingStatus | undefined) {
  await page.run(`void ${element('swarm-inspector-files')}?.scrollIntoView()`)
  return {
    peersOk: await page.has('swarm-inspector-peers'),
    trackersOk: await page.has('swarm-inspector-trackers'),
    filesOk: (await page.text('swarm-inspector-files'))?.includes(shared?.torrents?.[0]?.displayName ?? '') === true,
  }
}

/** In whichever state it is, it comes back to that. */
async function pauseAndResume(page: SmokePage) {
  // The button names the next action, not the state: after a click on "Pause" it must read
  // "Resume". The label is awaited so that the second click doesn't come before the first has
  // taken effect.
  const turnsTo = async (label: string) =>
    (await page.click(steer)) && (await page.until(`${element(steer)}?.innerText === '${label}'`, patienceMs)) !== null
  if ((await page.text(steer, patienceMs)) === 'Pause') {
    return { pauseTransitioned: await turnsTo('Resume'), resumeTransitioned: await turnsTo('Pause') }
  }
  // The order of the fields is the order of the clicks. A paused transfer must be resumed first,
  // or the wait for "Resume" would follow a click that leads to "Pause".
  return { resumeTransitioned: await turnsTo('Pause'), pauseTransitioned: await turnsTo('Resume') }
}

async function changeLimit(page: SmokePage) {
  const limit = 'swarm-hud-upload-limit'
  // Picks a value that isn't shown at the moment: 10 MB/s becomes 50, anything else becomes 10.
  // Picking the present one would pass without any change.
  const wanted = (await page.text(limit))?.includes('10 MB/s') ? '50 MB/s' : '10 MB/s'
  await page.pick(limit, wanted)
  const isChanged = `${element(limit)}?.textContent.includes('${wanted}')`
  return { uploadLimitUpdated: (await page.until(isChanged, patienceMs)) !== null }
}

async function closeSearch(page: SmokePage): Promise<boolean> {
  await page.click('vx-dialog-close-btn')
  return (await page.until(`${element(searchModal)} === null`, patienceMs)) !== null
}

/**
 * With a repository root the helper's path isn't looked at. Otherwise it must begin with the
 * quorlix folder among the resources, and a helper that wasn't found gives false.
 */
const isBundled = ({ localServers: { places } }: SmokeHost, helper: string | null): boolean =>
  places.repoRoot !== undefined || helper?.startsWith(path.join(places.resourcesPath ?? '', 'quorlix')) === true

/**
 * A text holds a secret if redacting would still change it. This relies on text that is already
 * redacted passing through unaltered.
 */
const hasTrackerSecret = (text: string) => redactTrackerCredentials(text) !== text
