/*
 * Holds the state of the swarm screen and the rules by which messages change it. A handler gives
 * back the next model alone, or an array with the model first and effects after it: a move of the
 * focus, a command, or an `Event.Told` that carries a message for the app. Commands come back as
 * `SwarmActionSettled` or `SavedSettings`, and a snapshot in such an answer goes on to the app
 * through `tellSnapshot` instead of into the model. `ScreenView` draws the result.
 */
import { component, every, focus, set } from '#platform/page/index.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { ChangeSwarmSettings, RunSwarmTorrentAction } from '../commands.ts'
import { actionNotice, catalogueMessage, isCatalogueDownload } from '../transfer-actions.ts'
import {
  Event,
  Msg,
  rowOf,
  type Steering,
  type SwarmScreenHandlers,
  type SwarmScreenModel,
  type SwarmScreenShape,
} from './screen-shape.ts'
import { ScreenView } from './screen-view.tsx'

/**
 * In milliseconds. An error has no such clock: it stays until it is dismissed or something else
 * clears it.
 */
const NOTICE_MS = 5000

const update: SwarmScreenHandlers = {
  Arranged: (model, { arrangement }) => set(model, arrangement),
  // A second press on the same transfer closes the inspector. Only the id decides that, not the
  // path.
  SwarmSelectedTorrent: (model, { transfer: { id, filePath } }) =>
    set(model, { inspected: model.inspected?.id === id ? null : { id, filePath } }),
  // What had the focus may have gone with it. The keyboard goes on in the list, if the file is still there.
  SwarmClosedInspector: (model) => [
    set(model, { inspected: null }),
    focus('screen'),
    model.inspected && focus(rowOf(model.inspected.id)),
  ],
  // Without transfers the whole screen is another one then, and the button that was pressed is gone.
  ChoseView: (model, { view }, { models }) => [
    set(model, { view }),
    !models?.swarmSeeding?.torrents?.length && focus('screen'),
  ],
  // Unlike a press in the list this does not toggle, so a transfer that was already inspected
  // stays open. The message is read for its id alone, hence the empty path.
  SwarmGraphOpenedTransfer: (model, { id }) => set(model, { view: 'list', inspected: { id, filePath: '' } }),
  SwarmToggledBundle: (model, { key }) => {
    // The length tells whether the key was there. With ['a', 'b'], pressing 'a' leaves ['b'], 1 <
    // 2, so it unfolds; pressing 'c' leaves both, 2 < 2 is false, and 'c' is added.
    const others = model.foldedBundles.filter((folded) => folded !== key)
    const isFolded = others.length < model.foldedBundles.length
    return set(model, { foldedBundles: isFolded ? others : [...others, key] })
  },
  // A message may name just one of the two; the other keeps its value from the model.
  Unfolded: (model, { advancedOpen = model.advancedOpen, detailsOpen = model.detailsOpen }) =>
    set(model, { advancedOpen, detailsOpen }),

  SwarmOpenedModal: (model, { sheet }) => set(model, { sheet, notice: null, error: null }),
  // A sheet closes only if it is still the one on show, so a late answer from one sheet leaves
  // another open.
  SwarmClosedModal: (model, { notice = null, sheet }) =>
    set(model, {
      sheet: model.sheet === sheet ? null : model.sheet,
      notice,
      // A download that has just begun is to be seen.
      ...(notice && sheet !== 'publish' && { filter: 'all', query: '' }),
    }),
  GotSnapshot: (model, { snapshot }) => [model, tellSnapshot(snapshot)],

  // `busy` stays untouched for a catalogue download, because no `SwarmActionSettled` follows that
  // would clear it. Where `catalogueMessage` has nothing for the action, the command runs as for
  // other transfers.
  SwarmClickedAction: (model, { transfer, action }, { models }) => {
    const message = isCatalogueDownload(transfer, models) && catalogueMessage(action, transfer.id)
    if (message) return [model, Event.Told({ message })]
    const { id: torrentId, filePath } = transfer
    return steer(model, { action, torrentId, filePath }, actionNotice(action, transfer))
  },
  PickedActionOnAll: (model, { action }) => steer(model, { action }),
  // An error displaces the notice of success, but a snapshot is passed on in either case.
  SwarmActionSettled: (model, { done: { error, snapshot }, notice = null }) => [
    set(model, { busy: false, error, notice: error ? null : notice }),
    snapshot && tellSnapshot(snapshot),
  ],

  ChangedSettings: (model, { settings }) => [
    set(model, { error: null }),
    ChangeSwarmSettings(settings).as((done) => Msg.SavedSettings({ done })),
  ],
  SavedSettings: (model, { done: { error, snapshot } }) => [set(model, { error }), snapshot && tellSnapshot(snapshot)],

  NoticeEnded: (model) => set(model, { notice: null }),
  // `modelError` isn't part of this model, so the app has to be told to clear it.
  SwarmDismissedBanner: (model, _, { modelError }) => [
    set(model, { notice: null, error: null }),
    modelError !== null && Event.Told({ message: AppMsg.LocalModelDismissedError() }),
  ],
  WantedSignIn: (model) => [model, Event.Told({ message: AppMsg.RequestedSignInFromLocalOnly() })],
  Left: (model) => [model, Event.Told({ message: AppMsg.SwarmClosedView() })],
}

/**
 * The notice waits in the callback and is shown only once the action has settled without an error.
 */
const steer = (model: SwarmScreenModel, steering: Steering, notice?: string) =>
  [
    set(model, { busy: true, notice: null, error: null }),
    RunSwarmTorrentAction(steering).as((done) => Msg.SwarmActionSettled({ done, notice })),
  ] as const

const tellSnapshot = (snapshot: Parameters<typeof AppMsg.LocalModelSnapshotReceived>[0]['snapshot']) =>
  Event.Told({ message: AppMsg.LocalModelSnapshotReceived({ snapshot }) })

/** The model files that this computer gets from others and gives to them. */
export const SwarmScreen = component<SwarmScreenShape>('SwarmScreen', {
  init: () => ({
    filter: 'all',
    query: '',
    sortBy: 'name',
    isDescending: false,
    view: 'list',
    inspected: null,
    foldedBundles: [],
    detailsOpen: false,
    advancedOpen: false,
    sheet: null,
    busy: false,
    notice: null,
    error: null,
  }),
  // Answers don't reach a screen that has been left.
  keep: { as: () => '', restore: (model) => set(model, { busy: false, sheet: null, notice: null, error: null }) },
  // The key changes with the text, which tells the timer of one notice from that of the next.
  // `NoticeEnded` empties the notice and so takes the timer off this list after its first tick.
  subscriptions: ({ notice }) => [
    notice !== null && every(`swarm/Notice:${notice}`, NOTICE_MS, () => Msg.NoticeEnded()),
  ],
  update,
  view: ScreenView,
})
