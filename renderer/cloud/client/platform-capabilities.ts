/*
 * Works out what shows the page, a desktop program, a phone app or a plain browser, and which
 * abilities follow from that. detectPlatform looks for the bridges, takes the system and version
 * from the one it finds, and lets abilities turn the two name lists into tables of booleans.
 * Nothing is kept between calls, so the query gives what the bridges say at that moment. The
 * second query passes on the state of the desktop program.
 */
import { Effect } from 'effect'
import { query } from '#platform/page/index.ts'
import { readDesktopHostState } from '../../host-bridge/desktop-calls.ts'
import { type DesktopHostState, desktopHostState } from '../../host-bridge/desktop-host-state.ts'
import { hasDesktopBridge } from '../../host-bridge/host-kind.ts'
import { hasMobileBridge, readMobileInit } from '../../host-bridge/phone-bridge.ts'

const localAbilities = [
  ...['localVxWorker', 'localWorktrees', 'localFilesystem', 'quorlix', 'openInEditor', 'ptyTerminal'],
  ...['nativeDesktopBridge', 'nativeWindowChrome', 'offlineLocalChat', 'nativeExternalLinks'],
  ...['nativeMobileBridge', 'haptics'],
] as const
const cloudAbilities = [
  ...['projectsV2', 'teams', 'environments', 'cloudSandboxes', 'remoteDesktopHosts'],
  ...['convexRealtimeSync', 'cloudControlPlane', 'providerAccounts'],
] as const

/** What a page can offer, by whatever shows it. */
export interface PlatformCapabilities {
  readonly surface: 'web' | 'desktop' | 'mobile'
  readonly os: 'macos' | 'linux' | 'windows' | 'ios' | 'android' | 'web'
  readonly appVersion: string
  /** On the machine itself. */
  readonly local: Readonly<Record<(typeof localAbilities)[number], boolean>>
  readonly cloud: Readonly<Record<(typeof cloudAbilities)[number], boolean>>
}

/**
 * Three of the twelve local abilities are true on a phone. External links are also true on a
 * desktop, so they are missing from the list below.
 */
const phoneAbilities = ['nativeMobileBridge', 'haptics', 'nativeExternalLinks']
const onlyOnPhones = ['nativeMobileBridge', 'haptics']

export function detectPlatform(): PlatformCapabilities {
  // The desktop bridge is asked first, so a page that had both bridges would count as a desktop.
  if (hasDesktopBridge()) {
    const { os, appVersion } = desktopHostState({})
    return { surface: 'desktop', os, appVersion, ...abilities((name) => !onlyOnPhones.includes(name)) }
  }
  if (hasMobileBridge()) {
    // The defaults fill in when there is no init at all and also when one of its fields is
    // undefined.
    const { os = 'ios', appVersion = 'mobile' } = readMobileInit() ?? {}
    return { surface: 'mobile', os, appVersion, ...abilities((name) => phoneAbilities.includes(name)) }
  }
  return { surface: 'web', os: 'web', appVersion: 'web', ...abilities(() => false) }
}

/** The cloud is the same for all. */
const abilities = (isLocal: (name: string) => boolean) => ({
  local: flags(localAbilities, isLocal),
  cloud: flags(cloudAbilities, () => true),
})

/**
 * Object.fromEntries forgets the names in its type, hence the cast. It holds because each name of
 * the list gets an entry.
 */
const flags = <Name extends string>(names: readonly Name[], has: (name: Name) => boolean) =>
  Object.fromEntries(names.map((name) => [name, has(name)])) as Record<Name, boolean>

/** Asked anew each time: a host may put its bridge on the page late. */
export const PlatformCapabilitiesQuery = query<{}, PlatformCapabilities>('vantrel/PlatformCapabilitiesQuery').hosts({
  layerAuto: () => Effect.sync(detectPlatform),
})

/** The desktop program around the page; null without one. */
export const DesktopHostStateQuery = query<{ readonly refresh: number }, DesktopHostState | null>(
  'vantrel/DesktopHostStateQuery',
).hosts({
  layerAuto: () => Effect.suspend(() => (hasDesktopBridge() ? readDesktopHostState : Effect.succeed(null))),
})
