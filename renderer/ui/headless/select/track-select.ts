import { port, type Tagged } from '#platform/page/index.ts'
import { type AnchoredPopupArgs, type AnchoredPopupMessages, followAnchoredPopup } from '../overlay/anchored-popup.ts'

/** Everything that a select does with the page itself. */
export const TrackSelect = port<Tagged<AnchoredPopupMessages>, AnchoredPopupArgs>('ui/TrackSelect', followAnchoredPopup)
