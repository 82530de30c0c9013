/*
 * Searches a catalogue of shared models and starts downloads from what it finds. Opening the sheet
 * starts a first search by itself; later ones come from the form or from updating the offline
 * index, and all pass through the same message. Selecting a result reads the files of its repo,
 * which then appear below it. A download of a whole repo or of one file goes to the same command,
 * and the owner hears of the outcome through the Changed and Closed events.
 */
import { component, once, set, tagged } from '#platform/page/index.ts'
import type { DriftmarkRepoInfo, DriftmarkSearchHit, DriftmarkSearchResult } from '#shared/contracts/driftmark.ts'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { countOf } from '../../base/format.ts'
import { Input } from '../../ui/controls/input.tsx'
import { ModalDialog } from '../../ui/controls/modal-dialog.tsx'
import { Advanced } from '../../ui/controls/rows/advanced.tsx'
import { Row, RowList } from '../../ui/controls/rows/row.tsx'
import { SwitchControl } from '../../ui/controls/switch-control.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { LoadingRing } from '../../ui/primitives/status-ring.tsx'
import { type NewTransfer, RunSwarmAddTransfer, RunSwarmRepoInfo, RunSwarmSearch } from '../commands.ts'
import { lastPart, SheetError } from './sheet.tsx'

/**
 * The part of a repo's answer that the file list needs. It has the error as well, so a failed
 * reading shows up in the list and not at the top of the sheet.
 */
type Repo = Pick<DriftmarkRepoInfo, 'files' | 'magnet' | 'error'>

interface FindSheetShape {
  props: { open: boolean }
  model: {
    readonly query: string
    readonly isOffline: boolean
    readonly isSearching: boolean
    /**
     * The last answer, which may also be a failed one with ok false. Null means that no search has
     * settled yet, or that a failed one was dropped on closing.
     */
    readonly found: DriftmarkSearchResult | null
    /**
     * At most one repo is open at a time, and repo belongs to it, so the two are reset together.
     */
    readonly openRepoId: string | null
    /** Null while it is being read. */
    readonly repo: Repo | null
    /**
     * True while a download is being started; it disables all the download buttons but not the
     * search.
     */
    readonly busy: boolean
    /**
     * Shared by search and download, so beginning either one clears what the other left.
     */
    readonly error: string | null
    readonly advancedOpen: boolean
  }
  messages: {
    SwarmDmQueryChanged: { query: string }
    SwarmDmToggledOffline: { isOffline: boolean }
    SwarmToggledSheetAdvanced: { open: boolean }
    /**
     * Asks for the offline index to be updated along with the search; without it the index is only
     * read.
     */
    SwarmDmSubmittedSearch: { syncIndex?: boolean }
    SwarmDmSearchSettled: { found: DriftmarkSearchResult }
    SwarmDmClickedInspectRepo: { repoId: string }
    SwarmDmRepoInfoSettled: { repo: Repo }
    /**
     * The button that was pressed has already put the whole request together; the update passes it
     * on as it is.
     */
    SwarmDmClickedDownload: { transfer: NewTransfer }
    SwarmAddTransferSettled: { error: string | null; snapshot: LocalModelSnapshot | null }
    SwarmClosedModal: {}
  }
  events: { Closed: { notice?: string }; Changed: { snapshot: LocalModelSnapshot } }
}
const Msg = tagged<FindSheetShape['messages']>()
const Event = tagged<FindSheetShape['events']>()

/** What is looked for before the person has said anything. */
const FIRST_QUERY = 'qwen'

/** Finds models that people share, and fetches them. */
export const FindSheet = component<FindSheetShape>('SwarmFindSheet', {
  init: () => ({
    query: '',
    isOffline: false,
    isSearching: false,
    found: null,
    openRepoId: null,
    repo: null,
    busy: false,
    error: null,
    advancedOpen: false,
  }),
  // Runs the first search only while the sheet is open with nothing found and nothing under way.
  // Starting sets isSearching and the answer sets found, so it doesn't repeat. A failed answer is
  // not null either, which keeps an open sheet from searching over and over.
  subscriptions: ({ found, isSearching }, { open }) => [
    open && !found && !isSearching && once('swarm/FirstSearch', Msg.SwarmDmSubmittedSearch()),
  ],
  update: {
    // Typing alone starts no search; that waits for the form to be sent.
    SwarmDmQueryChanged: (model, { query }) => set(model, { query }),
    // The results in view stay as they are; the switch counts from the next search on.
    SwarmDmToggledOffline: (model, { isOffline }) => set(model, { isOffline }),
    SwarmToggledSheetAdvanced: (model, { open }) => set(model, { advancedOpen: open }),
    SwarmDmSubmittedSearch: (model, { syncIndex = false }) => {
      // A blank field means "qwen" only while nothing has been found yet. After that it is sent as
      // blank, so the person can clear the field on purpose. " llama " goes out as "llama".
      const query = model.query.trim() || (model.found ? '' : FIRST_QUERY)
      const search = RunSwarmSearch({ query, offline: model.isOffline, syncIndex })
      // The old results stay in view until the new ones arrive; only the error goes at once.
      return [set(model, { isSearching: true, error: null }), search.as((found) => Msg.SwarmDmSearchSettled({ found }))]
    },
    // The open repo is closed, because it may not be in the new list. A failure arrives as a value
    // inside found, and its text is copied to the sheet's error.
    SwarmDmSearchSettled: (model, { found }) =>
      set(model, { isSearching: false, found, openRepoId: null, repo: null, error: found.error ?? null }),
    // A second press on the open result closes it and asks for nothing. Opening another sets repo
    // to null first, so the files of the previous one don't show under the new one.
    SwarmDmClickedInspectRepo: (model, { repoId }) =>
      model.openRepoId === repoId
        ? set(model, { openRepoId: null, repo: null })
        : [
            set(model, { openRepoId: repoId, repo: null }),
            RunSwarmRepoInfo({ repoId }).as((repo) => Msg.SwarmDmRepoInfoSettled({ repo })),
          ],
    // If the result was closed before its files arrived, the answer is dropped.
    SwarmDmRepoInfoSettled: (model, { repo }) => (model.openRepoId === null ? model : set(model, { repo })),
    // Query and results stay as they are while the download starts.
    SwarmDmClickedDownload: (model, { transfer }) => [
      set(model, { busy: true, error: null }),
      RunSwarmAddTransfer(transfer).as(({ error, snapshot }) => Msg.SwarmAddTransferSettled({ error, snapshot })),
    ],
    // Search and results stay after a success, too, so the next visit can go on from the same
    // list. A snapshot is passed on even beside an error; the sheet closes only without one.
    SwarmAddTransferSettled: (model, { error, snapshot }) => [
      set(model, { busy: false, error }),
      snapshot && Event.Changed({ snapshot }),
      !error && Event.Closed({ notice: 'Download started.' }),
    ],
    // After a failure, the next visit begins with another try.
    SwarmClosedModal: (model) => [
      set(model, { error: null, found: model.found?.ok ? model.found : null }),
      Event.Closed(),
    ],
  },
  view: ({ model, props, send }) => {
    // The view tells three poor outcomes apart. A failed search shows the error with a hint to use
    // "Add"; a failed download after a good search shows the error alone. If the search worked but
    // the online catalogue did not, a note explains where the results come from, unless offline
    // was chosen. "No results" waits until no search is running and there is no error.
    const { busy, found, isOffline, isSearching, openRepoId } = model
    // Shared by the results and by the files below them, so both kinds of download take the same
    // path.
    const download = (transfer: NewTransfer) => send(Msg.SwarmDmClickedDownload({ transfer }))
    return (
      <ModalDialog
        open={props.open}
        title="Find models"
        size="lg"
        placement="top"
        testId="swarm-modal-search"
        onClose={() => send(Msg.SwarmClosedModal())}
      >
        <div class="vx-swarm-sheet">
          <form
            class="vx-swarm-search"
            onSubmit={(event) => {
              // Keeps the browser from sending the form and leaving the page. The message then
              // goes out without syncIndex, which counts as false.
              event.preventDefault()
              send(Msg.SwarmDmSubmittedSearch({}))
            }}
          >
            <Input
              type="search"
              size="sm"
              value={model.query}
              placeholder="qwen, llama, gguf"
              ariaLabel="Search models"
              startAdornment={<Icon name="search" size={14} />}
              testId="swarm-dm-search-input"
              attrs={{ autofocus: true }}
              onInput={(query) => send(Msg.SwarmDmQueryChanged({ query }))}
            />
            <Button type="submit" size="sm" loading={isSearching} testId="swarm-dm-search-submit">
              Search
            </Button>
          </form>
          <SheetError error={model.error} />
          {model.error && !found?.ok && (
            <p class="vx-swarm-none">If you have the link of a model, use "Add" instead.</p>
          )}
          {found?.ok && found.onlineOutcome !== 'ok' && !isOffline && (
            <p class="vx-swarm-none" role="status" data-testid="swarm-dm-online-outcome">
              The online catalogue did not answer. This is what the offline index knows.
            </p>
          )}
          {found && found.results.length === 0 && !isSearching && !model.error && (
            <p class="vx-swarm-none" role="status">
              No results
            </p>
          )}
          {found && found.results.length > 0 && (
            <RowList label="Results" dividers={false} className="vx-swarm-results">
              {found.results.flatMap((hit) => [
                <Hit
                  key={hit.repoId}
                  hit={hit}
                  busy={busy}
                  isOpen={hit.repoId === openRepoId}
                  onSelect={() => send(Msg.SwarmDmClickedInspectRepo({ repoId: hit.repoId }))}
                  onDownload={download}
                />,
                hit.repoId === openRepoId && (
                  <RepoFiles key={`${hit.repoId}/`} hit={hit} busy={busy} repo={model.repo} onDownload={download} />
                ),
              ])}
            </RowList>
          )}
          <Advanced
            open={model.advancedOpen}
            testId="swarm-sheet-advanced"
            onOpenChange={(open) => send(Msg.SwarmToggledSheetAdvanced({ open }))}
          >
            <RowList label="Search settings">
              <Row
                size="settings"
                label="Offline only"
                subtitle="Search the index on this computer."
                control={
                  <SwitchControl
                    checked={isOffline}
                    ariaLabel="Offline only"
                    description="Search the index on this computer."
                    testId="swarm-dm-offline-switch"
                    onCheckedChange={(checked) => send(Msg.SwarmDmToggledOffline({ isOffline: checked }))}
                  />
                }
              />
              <Row
                size="settings"
                label="Offline index"
                subtitle={found ? `${found.offlineEntries} models` : undefined}
                control={
                  <Button
                    color="secondary"
                    variant="outline"
                    size="sm"
                    disabled={isSearching}
                    testId="swarm-dm-sync-index-btn"
                    onClick={() => send(Msg.SwarmDmSubmittedSearch({ syncIndex: true }))}
                  >
                    Update
                  </Button>
                }
              />
            </RowList>
          </Advanced>
        </div>
      </ModalDialog>
    )
  },
})

/**
 * What a result and its list of files have in common: both need the hit, and both can start a
 * download.
 */
interface HitProps {
  readonly hit: DriftmarkSearchHit
  readonly busy: boolean
  readonly onDownload: (transfer: NewTransfer) => void
}

/**
 * Its own button fetches by repo, with the magnet link and web seed of the hit where there are
 * any, and names no file. Selecting the row only opens or closes the file list.
 */
const Hit = ({ hit, busy, isOpen, onSelect, onDownload }: HitProps & { isOpen: boolean; onSelect: () => void }) => {
  const { magnet, repoId, seeders, sizeLabel, source, webseed } = hit
  // False for other sources. The subtitle filters out empty parts before joining, so no stray dot
  // is left where the origin or the size is missing.
  const origin = source === 'offline_index' && 'from the offline index'
  return (
    <Row
      size="settings"
      title={repoId}
      ring={seeders > 0 ? { state: 'semantic', tone: 'ok' } : { state: 'idle' }}
      subtitle={[sizeLabel, countOf(seeders, 'seeder'), origin].filter((part) => part).join(' · ')}
      expanded={isOpen}
      testId={`swarm-dm-result-${repoId}`}
      control={
        <DownloadButton
          name={repoId}
          busy={busy}
          testId={`swarm-dm-download-${repoId}`}
          onClick={() => onDownload({ repoId, ...(magnet && { magnet }), ...(webseed && { webseedUrl: webseed }) })}
        />
      }
      onSelect={onSelect}
    />
  )
}

/**
 * Stands right below its result as a further entry of the same list. Each file asks for its path
 * within the repo and, if known, its sha256, which a download of the whole repo does not carry.
 */
const RepoFiles = ({ hit, busy, repo, onDownload }: HitProps & { repo: Repo | null }) => {
  // Null is still loading; an answer without files is handled next and is not the same thing.
  if (!repo) return <p class="vx-swarm-shard">{<LoadingRing label="Loading files" />}</p>
  // A failed reading ends up here if it brings no files, and then its error is shown in place of
  // "No files".
  if (repo.files.length === 0) return <p class="vx-swarm-shard vx-swarm-none">{repo.error ?? 'No files'}</p>
  // The repo's own magnet link goes first. With || an empty one falls back to that of the search
  // hit, too; if neither has one, the field is left out of the request.
  const magnet = repo.magnet || hit.magnet
  return (
    <>
      {repo.files.map(({ path, sha256 }) => (
        <Row
          key={path}
          className="vx-swarm-shard"
          title={lastPart(path)}
          testId="swarm-dm-repo-file"
          control={
            <DownloadButton
              name={lastPart(path)}
              busy={busy}
              testId="swarm-dm-download-file-btn"
              onClick={() =>
                onDownload({
                  repoId: hit.repoId,
                  pathInRepo: path,
                  displayName: lastPart(path),
                  ...(magnet && { magnet }),
                  ...(sha256 && { sha256 }),
                })
              }
            />
          }
        />
      ))}
    </>
  )
}

/**
 * Every such button reads "Download", so the label for screen readers adds what it fetches.
 */
const DownloadButton = ({
  name,
  busy,
  ...props
}: {
  name: string
  /**
   * Passed in from the sheet, so one starting download disables the buttons of all results and
   * files.
   */
  busy: boolean
  testId: string
  onClick: () => void
}) => (
  <Button
    color="secondary"
    variant="outline"
    size="xs"
    disabled={busy}
    attrs={{ 'aria-label': `Download ${name}` }}
    {...props}
  >
    Download
  </Button>
)
