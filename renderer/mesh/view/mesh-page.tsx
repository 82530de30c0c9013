/*
 * Joins the handlers of all tabs into one component and handles what concerns the page as a whole:
 * loading, notices, checkout and coming back to a page left earlier. Entering a tab or changing
 * the account sends `SyncedProps`, which marks the needed loads and starts their requests. The
 * overview and the credits return as settled messages, pass through `loaded` into the model, and
 * `PageView` draws the result. A tab given in the props goes before the one in the model.
 */
import { component, every, mergeHandlers, once, onWindow, set } from '#platform/page/index.ts'
import { CreateCreditsCheckout } from '../commands.ts'
import { completion } from '../completion.ts'
import { earnHandlers } from '../earn/earn.ts'
import { forgeHandlers } from '../forge/forge.ts'
import { keyHandlers } from '../keys/keys.ts'
import { networkHandlers } from '../network/network.ts'
import {
  Event,
  initialModel,
  type LoadName,
  type MeshHandlers,
  type MeshNotice,
  type MeshPageModel,
  type MeshPageShape,
  Msg,
  type PageMessages,
} from '../page-shape.ts'
import { playgroundHandlers, playgroundModelOptions } from '../playground/playground.ts'
import { begin, end, failure, goTo, info, load, loaded } from '../steps.ts'
import type { MeshPageTab } from '../tabs.ts'
import { PageView } from './page-view.tsx'

/** What each tab shows besides the overview. */
const shownOn: Readonly<Record<MeshPageTab, readonly LoadName[]>> = {
  earn: ['credits', 'earn'],
  network: ['topology'],
  playground: ['credits'],
  forge: ['jobs'],
  api: ['keys'],
  credits: ['credits'],
  wallet: [],
}

const pageHandlers: MeshHandlers<PageMessages> = {
  // Without an account only the overview is asked for, and a notice left from before goes. With
  // one, the tab's own loads are added: on 'earn' that makes overview, credits and earn.
  SyncedProps: (model, _, { account, tab = model.tab }, { now }) =>
    account === null
      ? load(set(model, { now, notice: null }), 'overview')
      : load(set(model, { now }), 'overview', ...shownOn[tab]),
  ClickedTab: (model, { tab }) => goTo(model, tab),
  ClickedBackToChat: (model) => [model, Event.WentBack()],
  WantedSignIn: (model) => [model, Event.WantedSignIn()],
  DismissedNotice: (model) => set(model, { notice: null }),
  MinutePassed: (model, _, __, { now }) => set(model, { now }),
  LoadedAgain: (model, { name }) => load(set(model, { notice: null }), name, 'overview'),
  CameBack: (model) => load(model, 'credits'),

  // The page has other things to show than why this didn't come.
  SettledOverview: (model, { answer }) => {
    // On a failure with no overview known yet, `loaded` would put the reason in the notice.
    // Putting the earlier notice back prevents that, while the reason still stands in `failures`.
    const { notice } = model
    return set(
      loaded(model, 'overview', answer, (overview) => withModelsOf(model, overview)),
      { notice },
    )
  },

  SettledCredits: (model, { answer }) => loaded(model, 'credits', answer, (credits) => ({ credits })),
  // The amount is part of the work's name, as in `pay:500`, and travels with the answer, because
  // `end` removes only exactly the same name.
  ClickedAddCredits: (model, { cents }) => [
    begin(model, `pay:${cents}`),
    CreateCreditsCheckout({ cents }).as((error) => Msg.SettledAddCredits({ cents, error })),
  ],
  SettledAddCredits: (model, { cents, error }) =>
    end(model, `pay:${cents}`, error === null ? info('Opening checkout.') : failure(error, 'warning')),
}

/** Models that the network no longer has can't be chosen any more. */
function withModelsOf({ playground, forge }: MeshPageModel, overview: NonNullable<MeshPageModel['overview']>) {
  const items = playgroundModelOptions(overview)
  // Keeps a choice that is still on offer and otherwise takes the first one: with a and b offered,
  // b stays and an unknown id becomes a. With nothing on offer the old id stays, so the choice is
  // never undefined.
  const offered = (id: string) => (items.some(({ value }) => value === id) ? id : (items[0]?.value ?? id))
  return {
    overview,
    playground: set(playground, { model: offered(playground.model) }),
    forge: set(forge, { baseModel: offered(forge.baseModel) }),
  }
}

const NOTICE_MS = 5000
const endNotice = () => Msg.DismissedNotice()
/**
 * Only these two tones pass by themselves after `NOTICE_MS`. A danger or warning stays until it is
 * dismissed or something else replaces it.
 */
const isGoodNews = ({ tone }: MeshNotice) => tone === 'success' || tone === 'info'

/**
 * What must not outlive a visit. A name left in `loading` would keep `Awaited` on its working
 * ring, without a button to try again, if no answer came.
 */
const idle = { notice: null, loading: [], working: [] }

/** The person's part in the network of computers that lend each other their power. */
export const MeshPage = component<MeshPageShape>('MeshPage', {
  init: () => initialModel(Date.now()),
  // A look at the conversations costs nobody an answer, or a key that they haven't copied.
  keep: {
    as: ({ account }) => account ?? '',
    restore(model) {
      const { playground } = model
      // Null when nothing was running, and then the playground is put back as it was. A run that
      // was on gets an end and a reason, and its output so far stays.
      const interrupted =
        playground.run && set(playground, { run: null, telemetry: null, error: 'Ended when you left.' })
      return set(model, { ...idle, playground: interrupted ?? playground })
    },
  },
  // Entries whose condition fails are falsy and start nothing. The names carry what they depend
  // on: another tab or account gives another `Entered`, and a notice with another text gets a
  // timer of its own.
  subscriptions: (model, { account, tab = model.tab }) => [
    once(`mesh/Entered:${tab}:${account}`, Msg.SyncedProps()),
    every('mesh/Minute', 60_000, () => Msg.MinutePassed()),
    model.notice && isGoodNews(model.notice) && every(`mesh/Notice:${model.notice.text}`, NOTICE_MS, endNotice),
    // Back from the page where one pays.
    account !== null && tab === 'credits' && onWindow('focus', () => Msg.CameBack()),
    model.playground.run && completion(model.playground.run).as((news) => Msg.Heard({ news })),
  ],
  update: mergeHandlers(pageHandlers, earnHandlers, networkHandlers, playgroundHandlers, forgeHandlers, keyHandlers),
  view: PageView,
})
