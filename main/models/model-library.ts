/*
 * Builds the store of model files and the swarm that shares them, and ties them together. Each
 * needs the other: the swarm is given the store, and the store calls the swarm before it deletes
 * files. Preferences and secrets are handed over as functions, to be looked up on use.
 */
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { SecretSlot } from '../base/settings/secret-slot.ts'
import type { SearchPlaces } from './search-places.ts'
import { QuorlixModelStore } from './store/model-store.ts'
import { locateSwarmBinary } from './swarm/locate-helper.ts'
import { ModelSwarm } from './swarm/model-swarm.ts'
import { limitOf } from './swarm/swarm-seeding.ts'

export interface ModelLibraryOptions {
  readonly places: SearchPlaces
  readonly getPrefs: () => Readonly<DesktopPrefs>
  /** Asked only when a secret is needed. */
  readonly secret: (name: string) => SecretSlot
  readonly warn: (message: string) => void
}

export interface ModelLibrary {
  readonly store: QuorlixModelStore
  readonly swarm: ModelSwarm
}

/** The model files on this computer, and the exchange of them with others. */
export function openModelLibrary({ places, getPrefs, secret, warn }: ModelLibraryOptions): ModelLibrary {
  const helper = locateSwarmBinary(places)
  const store = new QuorlixModelStore({
    homeDir: places.homeDir,
    env: places.env,
    swarmHelper: helper,
    hfToken: lazySlot(() => secret('quorlix.hf_token')),
    getHfFirst: () => getPrefs().localModelHfFirst,
    getLimit: () => limitOf(getPrefs().localModelMaxDownloadMbps),
    // `swarm` is declared further down, so this may only run once it has been built; a call from
    // the store's constructor would throw a ReferenceError.
    beforeDelete: (paths) => swarm.seeding.detachUserTorrent(paths),
  })
  const driftmarkKey = lazySlot(() => secret('quorlix.driftmark_key'))
  const seederKey = lazySlot(() => secret('quorlix.swarm_seeder_nsec'))
  const transfers = lazySlot(() => secret('quorlix.swarm_transfers'))
  const swarm: ModelSwarm = new ModelSwarm({ helper, store, getPrefs, driftmarkKey, transfers, seederKey, warn })
  return { store, swarm }
}

/**
 * Looks the slot up again on every call and keeps nothing, so making one doesn't ask for the
 * secret.
 */
const lazySlot = (slot: () => SecretSlot): SecretSlot => ({
  load: () => slot().load(),
  save: (secret) => slot().save(secret),
  clear: () => slot().clear(),
})
