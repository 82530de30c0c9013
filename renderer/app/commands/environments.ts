/*
 * Loads the lists of environments and desktop hosts from the cloud, probes whether a host answers
 * at a given origin, and stores environment preferences. The first two end in a message for the
 * app and turn failures into data in it, so a handler sees a missing list, an error text or
 * `reachable: false`.
 */
import { Effect, Layer } from 'effect'
import { listOf, trimmedTextOf } from '#shared/json/fields.ts'
import { normalizeEnvironment } from '../../cloud/records/environments.ts'
import { FetchAppEnvironments, ProbeAppLocalHost, SaveEnvironmentPrefs } from '../model/commands/environments.ts'
import { normalizeDesktopHostRecord } from '../model/desktop-hosts.ts'
import { writeEnvironmentPrefs } from '../model/environment-prefs.ts'
import { AppMsg } from '../model/messages.ts'
import { askCloud } from './ask-cloud.ts'

/**
 * On timeout the fetch is interrupted, which aborts it through `signal`. A timeout, a network
 * error and an answer with a failing status all come out as not reachable.
 */
const PROBE_WITHIN_MS = 3500

/** Where chats can run. */
export const environmentCommands = Layer.mergeAll(
  FetchAppEnvironments.layer(() =>
    Effect.gen(function* () {
      const [environments, hosts] = yield* Effect.all(
        [askCloud('GET', '/api/environments'), askCloud('GET', '/api/desktop/hosts')],
        {
          concurrency: 'unbounded',
        },
      )
      // Each list stands for itself: if one request has no data, the other's list is still given.
      // An error is told only when neither has data, and that of the environments goes first.
      return AppMsg.EnvDataLoaded({
        environments: environments.data && listOf(environments.data.environments, normalizeEnvironment),
        hosts: hosts.data && listOf(hosts.data.hosts, normalizeDesktopHostRecord),
        cachedRepos: listOf(environments.data?.cachedRepos, trimmedTextOf),
        error: environments.data || hosts.data ? null : (environments.error ?? hosts.error),
      })
    }),
  ),
  ProbeAppLocalHost.layer(({ origin }) =>
    Effect.tryPromise((signal) => fetch(`${origin}/health`, { signal })).pipe(
      Effect.timeout(PROBE_WITHIN_MS),
      Effect.match({ onSuccess: ({ ok }) => ok, onFailure: () => false }),
      Effect.map((reachable) => AppMsg.EnvLocalHostProbed({ origin, reachable })),
    ),
  ),
  SaveEnvironmentPrefs.layer((prefs) => Effect.sync(() => writeEnvironmentPrefs(prefs))),
)
