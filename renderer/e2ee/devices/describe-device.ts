/** How a device is called in the list of the account's devices. */
export interface DeviceLabel {
  readonly name: string
  readonly platform: string
}

/** The first that fits. */
const systems = [
  [/Macintosh|Mac OS X/i, 'macOS'],
  [/iPhone|iPad|iPod/i, 'iOS'],
  [/Android/i, 'Android'],
  [/Windows/i, 'Windows'],
  [/Linux/i, 'Linux'],
] as const
/**
 * Edge also names Chrome and Safari, and Chrome also names Safari, so the more particular sign has
 * to stand first.
 */
const browsers = [
  [/Edg\//i, 'Edge'],
  [/Chrome\//i, 'Chrome'],
  [/Firefox\//i, 'Firefox'],
  [/Safari\//i, 'Safari'],
] as const

export function describeThisDevice(isDesktop: boolean, userAgent = navigator.userAgent): DeviceLabel {
  // Order decides here: "Linux; Android 16" fits two systems and becomes Android, which stands
  // before Linux. Without a match it gives undefined, and the callers put in their fallback.
  const firstOf = (known: readonly (readonly [RegExp, string])[]) => known.find(([sign]) => sign.test(userAgent))?.[1]
  const system = firstOf(systems) ?? 'Web'
  const platform = system.toLowerCase()
  if (isDesktop) return { name: `Vantrel Desktop (${system})`, platform: `desktop-${platform}` }
  return { name: `${firstOf(browsers) ?? 'Browser'} on ${system}`, platform: `web-${platform}` }
}
