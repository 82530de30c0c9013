import { hostCommand } from '#platform/page/index.ts'
import type { EnvironmentPrefs } from '../environments.ts'
import type { AppMsg } from '../messages.ts'

/** Where chats can run. */

export const FetchAppEnvironments = hostCommand<{}, AppMsg<'EnvDataLoaded'>>('vantrel/FetchAppEnvironments', {
  mode: 'switch',
})

/** Asks a host on this machine whether it is there. */
export const ProbeAppLocalHost = hostCommand<{ origin: string }, AppMsg<'EnvLocalHostProbed'>>(
  'vantrel/ProbeAppLocalHost',
  { mode: 'switch' },
)

/** Remembers what is given in this browser. */
export const SaveEnvironmentPrefs = hostCommand<Partial<EnvironmentPrefs>>('vantrel/SaveEnvironmentPrefs', {
  mode: 'queue',
})
