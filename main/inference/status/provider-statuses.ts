import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { FireworksStatus, SubqStatus } from '#shared/contracts/status.ts'
import { readDesktopEnvConfig } from '../../base/env/provider-env.ts'
import type { SecretSlot } from '../../base/settings/secret-slot.ts'
import {
  FIREWORKS_API_KEY_SECRET_NAME,
  resolveEffectiveErgoEndpointUrl,
  resolveErgoApiKey,
  resolveFireworksApiKey,
  resolveSubqApiKey,
} from '../provider-keys.ts'
import { type ErgoServer, makeDefaultErgoEndpointStatus, probeErgoEndpoint } from './ergo-status.ts'
import { makeDefaultFireworksEndpointStatus, probeFireworksEndpoint } from './fireworks-status.ts'
import { makeDefaultSubqEndpointStatus, probeSubqEndpoint } from './subq-status.ts'

/** How a provider stood when it was last asked. */
export interface WatchedStatus<Status> {
  readonly current: Status
  /** Asks it now. Who has asked before gets the answer to the latest question, too. */
  refresh(): Promise<Status>
}

/** The providers that a person uses with a server or a key of their own. */
export interface ProviderStatuses {
  readonly ergo: WatchedStatus<ErgoServer>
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
    ergo: watch<ErgoServer>(
      () => makeDefaultErgoEndpointStatus(ergoUrl(), Boolean(ergoKey())),
      (known) => probeErgoEndpoint(ergoUrl(), ergoKey(), known),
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
export function watch<Status>(
  readDefault: () => Status,
  probe: (known: Status) => Promise<Status>,
): WatchedStatus<Status> {
  let current: Status | undefined
  let latest: Promise<Status> | undefined
  return {
    get current() {
      current ??= readDefault()
      return current
    },
    refresh() {
      const asked: Promise<Status> = probe(this.current).then((status) => {
        if (latest !== asked) return latest!
        current = status
        return status
      })
      latest = asked
      return asked
    },
  }
}
