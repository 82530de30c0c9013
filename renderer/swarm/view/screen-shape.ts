import { type Handlers, tagged } from '#platform/page/index.ts'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import type { SwarmTransfer } from '#shared/contracts/swarm.ts'
import type { AppMsg } from '../../app/model/messages.ts'
import type { SwarmSpeed } from '../../app/model/swarm-speeds.ts'
import type { ChangeSwarmSettings, Done, RunSwarmTorrentAction } from '../commands.ts'
import type { TransferAction } from '../transfer-actions.ts'
import type { Arrangement } from './arrange-transfers.ts'

export interface SwarmScreenShape {
  props: {
    /** The models on this machine; null until the host has told of them. */
    readonly models: LocalModelSnapshot | null
    /** Why the last thing that the page's program did with a model failed. */
    readonly modelError: string | null
    readonly speeds: readonly SwarmSpeed[]
    /** Whose rewards there are; null while nobody is signed in. */
    readonly account: string | null
  }
  model: SwarmScreenModel
  messages: {
    Arranged: { readonly arrangement: Partial<Arrangement> }
    /** Again on the same one closes it. */
    SwarmSelectedTorrent: { readonly transfer: SwarmTransfer }
    SwarmClosedInspector: {}
    ChoseView: { readonly view: SwarmScreenModel['view'] }
    /** In the graph, which knows it by its id only. */
    SwarmGraphOpenedTransfer: { readonly id: string }
    SwarmToggledBundle: { readonly key: string }
    Unfolded: Partial<Pick<SwarmScreenModel, 'advancedOpen' | 'detailsOpen'>>
    SwarmOpenedModal: { readonly sheet: SheetName }
    /** With a notice when what it is for has been done. By then the person may have opened another one. */
    SwarmClosedModal: { readonly sheet: SheetName; readonly notice?: string }
    /** The host has answered with the state after something that was done. */
    GotSnapshot: { readonly snapshot: LocalModelSnapshot }
    SwarmClickedAction: { readonly transfer: SwarmTransfer; readonly action: TransferAction }
    PickedActionOnAll: { readonly action: 'pauseAll' | 'resumeAll' }
    ChangedSettings: { readonly settings: Parameters<typeof ChangeSwarmSettings>[0] }
    SwarmActionSettled: { readonly done: Done; readonly notice?: string }
    SavedSettings: { readonly done: Done }
    NoticeEnded: {}
    SwarmDismissedBanner: {}
    WantedSignIn: {}
    Left: {}
  }
  events: {
    /** For the page's program. */
    Told: { readonly message: AppMsg }
  }
}

export type SheetName = 'find' | 'add' | 'publish'

export interface SwarmScreenModel extends Arrangement {
  readonly view: 'list' | 'graph' | 'rewards'
  /** A file keeps its path when its download has ended and others get it from here; its id is another then. */
  readonly inspected: Pick<SwarmTransfer, 'id' | 'filePath'> | null
  /** Keys of bundles whose files are hidden. */
  readonly foldedBundles: readonly string[]
  readonly detailsOpen: boolean
  readonly advancedOpen: boolean
  readonly sheet: SheetName | null
  /** The host is doing something with a transfer. */
  readonly busy: boolean
  readonly notice: string | null
  readonly error: string | null
}

/** What takes the focus for a transfer in the list. */
export const rowOf = (transferId: string) => `row ${transferId}`

export const Msg = tagged<SwarmScreenShape['messages']>()
export const Event = tagged<SwarmScreenShape['events']>()
export type SwarmScreenHandlers = Handlers<SwarmScreenShape>
export type Steering = Parameters<typeof RunSwarmTorrentAction>[0]
