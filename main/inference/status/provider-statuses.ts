import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { ErgoStatus, FireworksStatus, SubqStatus } from '#shared/contracts/status.ts'
import { readDesktopEnvConfig } from '../../base/env/provider-env.ts'
import type { SecretSlot } from '../../base/settings/secret-slot.ts'
import {
  FIREWORKS_API_KEY_SECRET_NAME,
  resolveEffectiveErgoEndpointUrl,
  resolveErgoApiKey,
  resolveFireworksApiKey,
  resolveSubqApiKey,
} from '../provider-keys.ts'
import { makeDefaultErgoEndpointStatus, probeErgoEndpoint } from './ergo-status.ts'
import { makeDefaultFireworksEndpointStatus, probeFireworksEndpoint } from './fireworks-status.ts'
import { makeDefaultSubqEndpointStatus, probeSubqEndpoint } from './subq-status.ts'

/** How a provider stood when it was last asked. */
export interface WatchedStatus<Status> {
  readonly current: Status
  /** Asks it now. */
  refresh(): Promise<Status>
}

/** The providers that a person uses with a server or a key of their own. */
export interface ProviderStatuses {
  readonly ergo: WatchedStatus<ErgoStatus>
  readonly subq: WatchedStatus<SubqStatus>
  readonly fireworks: WatchedStatus<FireworksStatus>
}

export interface ProviderSettings {
  readonly getPrefs: () => Pick<DesktopPrefs, 'ergoEndpointUrl'>
  readonly secret: (name: string) => SecretSlot
}

export function watchProviders({ getPrefs, secret }: ProviderSettings): ProviderStatuses {
  const ergoUrl = () => resolveEffectiveErgoEndpointUrl(getPrefs())
  const ergoKey = () => resolveErgoApiKey(secret)
  const subqKey = () => resolveSubqApiKey(secret)
  const subqUrl = () => readDesktopEnvConfig().subqBaseUrl
  const fireworksKey = () => resolveFireworksApiKey(secret(FIREWORKS_API_KEY_SECRET_NAME))
  return {
    ergo: watch(
      () => makeDefaultErgoEndpointStatus(ergoUrl(), Boolean(ergoKey())),
      () => probeErgoEndpoint(ergoUrl(), ergoKey()),
    ),
    subq: watch(
      () => makeDefaultSubqEndpointStatus(Boolean(subqKey()), subqUrl()),
      () => probeSubqEndpoint(subqKey(), subqUrl()),
    ),
    fireworks: watch(
      () => makeDefaultFireworksEndpointStatus(fireworksKey()),
      () => probeFireworksEndpoint(fireworksKey()),
    ),
  }
}

/** A slow answer to an earlier question doesn't replace the one to a later: the key may be another one by then. */
export function watch<Status>(readDefault: () => Status, probe: () => Promise<Status>): WatchedStatus<Status> {
  let current: Status | undefined
  let latest: Promise<Status> | undefined
  return {
    get current() {
      current ??= readDefault()
      return current
    },
    async refresh() {
      const asked = probe()
      latest = asked
      const status = await asked
      if (latest === asked) current = status
      return this.current
    },
  }
}
