/*
 * Collects what a download needs, from a pasted link, a torrent file or a mirror, and hands it to
 * the host. Typing goes through one message that merges into the draft, while picking a torrent
 * and starting the transfer are commands whose answers come back as messages. While either runs,
 * busy blocks another start. Then transferOf turns the draft into the request, and the owner
 * learns of the result through the Changed and Closed events.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import type { InspectedTorrent } from '#shared/contracts/driftmark.ts'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import { formatBytes } from '../../base/format.ts'
import { ModalDialog } from '../../ui/controls/modal-dialog.tsx'
import { Advanced } from '../../ui/controls/rows/advanced.tsx'
import { Row, RowList } from '../../ui/controls/rows/row.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { type NewTransfer, type PickedTorrent, RunSwarmAddTransfer, RunSwarmPickTorrent } from '../commands.ts'
import { Field, lastPart, SheetActions, SheetError } from './sheet.tsx'

interface AddSheetShape {
  props: { open: boolean }
  /**
   * One busy flag serves both picking a torrent and starting the transfer, so the two can't
   * overlap from this sheet.
   */
  model: AddDraft & { readonly busy: boolean; readonly error: string | null; readonly advancedOpen: boolean }
  messages: {
    /**
     * The torrent itself can't be changed this way; it comes only from the picker. Choosing a file
     * in the list sends file and name together, and since that carries no magnet, the torrent
     * stays.
     */
    SwarmAddDraftChanged: Partial<Pick<AddDraft, 'magnet' | 'mirror' | 'name' | 'file'>>
    SwarmToggledSheetAdvanced: { open: boolean }
    SwarmAddClickedPickTorrent: {}
    SwarmAddPickedTorrentSettled: PickedTorrent
    SwarmAddSubmittedTransfer: {}
    SwarmAddTransferSettled: { error: string | null; snapshot: LocalModelSnapshot | null }
    SwarmClosedModal: {}
  }
  /**
   * Changed carries a new snapshot of the models; Closed asks the owner to close, since open is a
   * prop and not held here.
   */
  events: { Closed: { notice?: string }; Changed: { snapshot: LocalModelSnapshot } }
}
const Msg = tagged<AddSheetShape['messages']>()
const Event = tagged<AddSheetShape['events']>()

export interface AddDraft {
  /** Or the address of a file on the web: people paste what they have. */
  readonly magnet: string
  /** A plain download address, for what no peer has. */
  readonly mirror: string
  /**
   * Filled in from the torrent until the person types another; an empty one is left out of the
   * request.
   */
  readonly name: string
  readonly torrent: InspectedTorrent | null
  /** Which file of the torrent is wanted. */
  readonly file: string
}

/**
 * Serves as the first draft and as the clean slate after a download has started.
 */
const emptyDraft: AddDraft = { magnet: '', mirror: '', name: '', torrent: null, file: '' }

/** Starts a download from a link or a torrent file. */
export const AddSheet = component<AddSheetShape>('SwarmAddSheet', {
  init: () => ({ ...emptyDraft, busy: false, error: null, advancedOpen: false }),
  update: {
    // A new link is another wish, and so is a torrent: with both, neither file might come.
    SwarmAddDraftChanged: (model, typed) =>
      set(model, { ...(typed.magnet && withoutTorrent(model)), ...typed, error: null }),
    SwarmToggledSheetAdvanced: (model, { open }) => set(model, { advancedOpen: open }),
    // Leaves the draft alone until the picker has answered, so backing out loses nothing.
    SwarmAddClickedPickTorrent: (model) => [
      set(model, { busy: true, error: null }),
      RunSwarmPickTorrent().as(Msg.SwarmAddPickedTorrentSettled),
    ],
    SwarmAddPickedTorrentSettled: (model, { torrent, error }) => {
      // No torrent means that nothing was chosen or that it could not be read. The old draft
      // stays, with the error that came along, if there was one.
      if (!torrent) return set(model, { busy: false, error })
      // The model. What lies beside it is small.
      const file = torrent.files.toSorted((a, b) => b.bytes - a.bytes)[0]?.path ?? ''
      // A name that came with the previous torrent is dropped first, so it doesn't stick to the
      // new one. With "a.gguf" filled in from the old torrent the new name is taken; a typed
      // "mine" is kept.
      const name = withoutTorrent(model).name || nameIn(torrent, file)
      // The link goes because the torrent replaces it. The mirror stays, as it can serve the same
      // file.
      return set(model, { busy: false, magnet: '', torrent, file, name })
    },
    // The form can also be sent with the Enter key, so the rules of the button are checked here
    // again. If they don't hold, nothing changes.
    SwarmAddSubmittedTransfer: (model) =>
      model.busy || !hasSource(model)
        ? model
        : [
            set(model, { busy: true, error: null }),
            RunSwarmAddTransfer(transferOf(model)).as(({ error, snapshot }) =>
              Msg.SwarmAddTransferSettled({ error, snapshot }),
            ),
          ],
    // Only a success empties the draft and closes the sheet; after a failure all that was typed
    // stays for another try. A snapshot is passed on even beside an error.
    SwarmAddTransferSettled: (model, { error, snapshot }) => [
      set(model, { busy: false, error, ...(!error && emptyDraft) }),
      snapshot && Event.Changed({ snapshot }),
      !error && Event.Closed({ notice: 'Download started.' }),
    ],
    // Closing drops the error but keeps the draft, so the person finds it again when the sheet is
    // opened the next time.
    SwarmClosedModal: (model) => [set(model, { error: null }), Event.Closed()],
  },
  view: ({ model, props, send }) => {
    const { busy, torrent } = model
    return (
      <ModalDialog open={props.open} title="Add" testId="swarm-modal-add" onClose={() => send(Msg.SwarmClosedModal())}>
        <form
          class="vx-swarm-sheet"
          onSubmit={(event) => {
            // Without this the browser would send the form itself and load the page anew.
            event.preventDefault()
            send(Msg.SwarmAddSubmittedTransfer())
          }}
        >
          <Field
            label="Link"
            value={model.magnet}
            placeholder="magnet:?xt=… or https://…"
            testId="swarm-add-magnet-input"
            attrs={{ autofocus: true }}
            onInput={(magnet) => send(Msg.SwarmAddDraftChanged({ magnet }))}
          />
          <Row
            isInItem
            size="settings"
            className="vx-swarm-flush"
            title={torrent?.name ?? 'Torrent file'}
            subtitle={torrent ? formatBytes(torrent.totalBytes) : undefined}
            testId="swarm-add-inspected-card"
            control={
              <Button
                color="secondary"
                variant="outline"
                size="sm"
                disabled={busy}
                testId="swarm-add-pick-torrent-btn"
                onClick={() => send(Msg.SwarmAddClickedPickTorrent())}
              >
                Choose file
              </Button>
            }
          />
          {torrent && torrent.files.length > 1 && (
            <RowList label="Files in torrent" dividers={false} className="vx-swarm-choices">
              {torrent.files.map(({ path, bytes }) => (
                <Row
                  key={path}
                  title={lastPart(path)}
                  control={formatBytes(bytes)}
                  selected={path === model.file}
                  onSelect={() => send(Msg.SwarmAddDraftChanged({ file: path, name: lastPart(path) }))}
                />
              ))}
            </RowList>
          )}
          <Advanced
            open={model.advancedOpen}
            testId="swarm-sheet-advanced"
            onOpenChange={(open) => send(Msg.SwarmToggledSheetAdvanced({ open }))}
          >
            <div class="vx-swarm-sheet">
              <Field
                label="Mirror URL"
                value={model.mirror}
                placeholder="https://…"
                testId="swarm-add-webseed-input"
                onInput={(mirror) => send(Msg.SwarmAddDraftChanged({ mirror }))}
              />
              <Field
                label="File name"
                value={model.name}
                placeholder="model.gguf"
                testId="swarm-add-name-input"
                onInput={(name) => send(Msg.SwarmAddDraftChanged({ name }))}
              />
            </div>
          </Advanced>
          <SheetError error={model.error} />
          <SheetActions>
            <Button color="secondary" variant="ghost" size="sm" onClick={() => send(Msg.SwarmClosedModal())}>
              Cancel
            </Button>
            <Button type="submit" size="sm" loading={busy} disabled={!hasSource(model)} testId="swarm-add-submit-btn">
              Download
            </Button>
          </SheetActions>
        </form>
      </ModalDialog>
    )
  },
})

/**
 * The name that would be filled in by itself. It serves both to fill in a name and to recognise
 * one later, so the two must go by the same rule, or a filled-in name would pass for a typed one.
 */
const nameIn = (torrent: InspectedTorrent | null, file: string) => lastPart(file) || (torrent?.name ?? '')

/** The name that came with it goes, too. */
const withoutTorrent = ({ file, name, torrent }: AddDraft) => ({
  torrent: null,
  file: '',
  name: name === nameIn(torrent, file) ? '' : name,
})

/**
 * Spaces alone don't count. The name and the chosen file are no source, as neither says where to
 * get anything.
 */
const hasSource = ({ magnet, mirror, torrent }: AddDraft) => Boolean(magnet.trim() || mirror.trim() || torrent)

/** What the host is asked for. */
export function transferOf({ file: wanted, magnet, mirror, name, torrent }: AddDraft): NewTransfer {
  // Falls back to the first file if the chosen path isn't in the torrent, and is undefined without
  // a torrent.
  const file = torrent?.files.find(({ path }) => path === wanted) ?? torrent?.files[0]
  const link = magnet.trim()
  // Upper or lower case doesn't matter. Whatever doesn't begin with http: or https: is passed on
  // as a magnet link.
  const isAddress = /^https?:/i.test(link)
  // A web address in the link field takes the place of the mirror; the mirror counts only beside a
  // magnet link or a torrent, or alone.
  const webseedUrl = isAddress ? link : mirror.trim()
  // Fields without a value are left out rather than sent empty. A magnet link with a mirror and no
  // name gives just { magnet, webseedUrl }; a pasted web address alone gives just { webseedUrl }.
  // A file size of 0 is left out, too.
  return {
    ...(link && !isAddress && { magnet: link }),
    ...(torrent?.torrentPath && { torrentPath: torrent.torrentPath }),
    ...(webseedUrl && { webseedUrl }),
    ...(file?.path && { pathInRepo: file.path }),
    ...(file?.bytes && { expectedBytes: file.bytes }),
    ...(name.trim() && { displayName: name.trim() }),
  }
}
