/** For the few things that systems do differently and a page can't ask for. */

interface AgentData {
  readonly userAgentData?: { readonly platform?: string }
}

const agent = (): Partial<Navigator> & AgentData => globalThis.navigator ?? {}

export const isAndroid = (): boolean =>
  agent().userAgentData?.platform === 'Android' || /android/i.test(agent().userAgent ?? '')

export function isMacPlatform(): boolean {
  const { userAgentData, platform, maxTouchPoints = 0 } = agent()
  // A tablet may say that it is a Mac.
  return userAgentData?.platform === 'macOS' || (/^mac/i.test(platform ?? '') && maxTouchPoints <= 1)
}

/** True in browsers of the WebKit family. */
export const supportsBackdropFilter = (): boolean =>
  globalThis.CSS?.supports?.('-webkit-backdrop-filter', 'none') ?? false
